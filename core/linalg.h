// For random and stats: dense linear algebra, for float and double.
//
// Matrices stand column by column: element (i, j) of a is a[i + j * lda]. Everything here may be
// called from several threads at once. A result of 0 means success.
#pragma once

#include "core/index.h"

namespace rud {

enum class Triangle { upper, lower };
enum class Op { none, transposed };
enum class Side { left, right };

// What a factorisation or an eigenvalue search returns when memory is short. Other failures are
// positive.
constexpr int kLinalgNoMemory = -1;

// ---- Products. With beta = 0 the old values of the result are not read; alpha = 0 reads neither
// factor. None takes memory from the heap. ----

// c (m x n) = alpha * op(a) * op(b) + beta * c, op(a) having k columns.
template <class T>
void gemm(Op opA, Op opB, Index m, Index n, Index k, T alpha, const T* a, Index lda, const T* b,
          Index ldb, T beta, T* c, Index ldc);

// y (m) = alpha * a * x + beta * y
template <class T>
void gemv(Index m, Index n, T alpha, const T* a, Index lda, const T* x, T beta, T* y);

// One triangle of a (n x n) += alpha * x * x^T
template <class T>
void syr(Triangle triangle, Index n, T alpha, const T* x, T* a, Index lda);

// One triangle of c (n x n) = alpha * op(a) * op(a)^T + beta * c, op(a) having k columns.
template <class T>
void syrk(Triangle triangle, Op opA, Index n, Index k, T alpha, const T* a, Index lda, T beta, T* c,
          Index ldc);

// b (m x n) = alpha * op(a) * b, or alpha * b * op(a), a being triangular. From the left, each
// column of b is computed by itself and in one order of operations, whatever n is.
template <class T>
void trmm(Side side, Triangle triangle, Op opA, Index m, Index n, T alpha, const T* a, Index lda,
          T* b, Index ldb);

// b (m x n) = alpha * a * b, the triangle of a packed column by column in m(m + 1)/2 values.
template <class T>
void trmmPacked(Triangle triangle, Index m, Index n, T alpha, const T* a, T* b, Index ldb);

// ---- Factorisations, in place and in one triangle ----

// a = u^T * u or l * l^T. Returns the number, from 1, of the first pivot that is not positive.
template <class T>
int potrf(Triangle triangle, Index n, T* a, Index lda);

// The inverse, from the factor that potrf left.
template <class T>
int potri(Triangle triangle, Index n, T* a, Index lda);

// The inverse of a triangular matrix. Returns the number, from 1, of a zero on its diagonal.
template <class T>
int trtri(Triangle triangle, Index n, T* a, Index lda);

// ---- Eigenvalues of a symmetric matrix, ascending. A cell that is not finite is a failure. ----

// From one triangle of a, whose place the eigenvectors take, column by column, when they are
// wanted.
template <class T>
int syev(bool vectors, Triangle triangle, Index n, T* a, Index lda, T* values);

// The same from a packed triangle, the eigenvectors into their own matrix.
template <class T>
int spevd(Triangle triangle, Index n, const T* packed, T* values, T* vectors, Index ldv);

}  // namespace rud
