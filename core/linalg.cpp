// Products and factorisations over Eigen, which this file alone knows.

#include "core/linalg.h"

#include <Eigen/Dense>
#include <algorithm>
#include <new>

namespace rud {
namespace {

template <class T>
using Matrix = Eigen::Matrix<T, Eigen::Dynamic, Eigen::Dynamic>;
// A view of the caller's memory that copies nothing. Columns are contiguous and lda apart, so
// element (i, j) is a[i + j * lda].
template <class T>
using View = Eigen::Map<Matrix<T>, 0, Eigen::OuterStride<>>;
template <class T>
using ConstView = Eigen::Map<const Matrix<T>, 0, Eigen::OuterStride<>>;

// Eigen copies what it multiplies. For tiles of this size the copies fit on the stack.
constexpr Index kTile = 128, kTileDepth = 64;

// A tile of op(a), from element (i, j) on.
template <class T>
const T* corner(Op op, const T* a, Index lda, Index i, Index j) {
  // With lda = 10, element (2, 3) is at 32 in a plain matrix and at 23 in a transposed one.
  return op == Op::none ? a + i + j * lda : a + j + i * lda;
}

// Calls f with the tile or its transpose, rows x columns after the transposition.
template <class T, class F>
void withTile(Op op, const T* a, Index lda, Index rows, Index columns, F f) {
  // The two calls pass different types, so f has to be generic. The map takes the shape as stored,
  // hence the swapped sizes when transposed.
  if (op == Op::none) {
    f(ConstView<T>(a, rows, columns, lda));
  } else {
    f(ConstView<T>(a, columns, rows, lda).transpose());
  }
}

template <class T>
void scale(Index m, T beta, T* c) {
  // A beta of 0 overwrites instead of multiplying, so a NaN or an unset value in c does not
  // survive.
  if (beta == 0) {
    std::fill_n(c, m, T{0});
  } else if (beta != 1) {
    for (Index i = 0; i < m; ++i) c[i] *= beta;
  }
}

// Calls f with the start and length of each tile; the last may be shorter. n = 300 and size = 128
// give (0, 128), (128, 128) and (256, 44), and n = 0 gives no call.
template <class F>
void tiles(Index n, Index size, F f) {
  for (Index i = 0; i < n; i += size) f(i, std::min(size, n - i));
}

constexpr Op other(Op op) { return op == Op::none ? Op::transposed : Op::none; }

// What op(a) is when a has this triangle.
constexpr Triangle effective(Triangle triangle, Op op) {
  // Transposing swaps the triangles: an upper one transposed compares true with false and comes
  // out lower.
  return (triangle == Triangle::upper) == (op == Op::none) ? Triangle::upper : Triangle::lower;
}

// Columns of b times a triangular matrix from the left. Several columns at a time fill the vector
// registers; each takes the same operations in the same order as it would alone.
template <class T, class Element>
void multiplyColumns(Triangle triangle, Index m, Index n, T alpha, Element element, T* b,
                     Index ldb) {
  // One row of kColumns fills 32 bytes, 8 floats or 4 doubles, so the buffer below takes 8 KiB of
  // stack.
  constexpr Index kColumns = 32 / sizeof(T), kRows = 256;
  // Visits only the k inside the triangle, so the other half of the matrix is never read.
  const auto rowSum = [&](Index i, auto add) {
    const Index first = triangle == Triangle::lower ? 0 : i;
    const Index last = triangle == Triangle::lower ? i : m - 1;
    for (Index k = first; k <= last; ++k) add(k, element(i, k));
  };
  Index j = 0;
  if (m <= kRows) {
    alignas(32) T rows[kRows][kColumns];
    for (; j + kColumns <= n; j += kColumns) {
      // The sums read this copy, so b can be overwritten row by row in any order.
      for (Index k = 0; k < m; ++k) {
        for (Index c = 0; c < kColumns; ++c) rows[k][c] = b[k + (j + c) * ldb];
      }
      for (Index i = 0; i < m; ++i) {
        T sum[kColumns] = {};
        rowSum(i, [&](Index k, T a) {
          for (Index c = 0; c < kColumns; ++c) sum[c] += a * rows[k][c];
        });
        for (Index c = 0; c < kColumns; ++c) b[i + (j + c) * ldb] = alpha * sum[c];
      }
    }
  }
  // Takes the columns left over from the groups, or all of them when m is above kRows.
  for (; j < n; ++j) {
    T* column = b + j * ldb;
    for (Index step = 0; step < m; ++step) {
      // Rows that later sums still need are replaced last.
      const Index i = triangle == Triangle::lower ? m - 1 - step : step;
      T sum = 0;
      rowSum(i, [&](Index k, T a) { sum += a * column[k]; });
      column[i] = alpha * sum;
    }
  }
}

template <class Work>
int withMemory(Work work) {
  // Keeps a failed allocation from leaving as an exception: the caller gets a return code instead.
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return kLinalgNoMemory;
  }
}

// Eigenvalues of a full symmetric matrix, of which Eigen reads the lower triangle.
template <class T>
int eigen(const Matrix<T>& matrix, bool vectors, T* values, T* result, Index ldr) {
  const Index n = matrix.rows();
  // Eigen notices a NaN only where it keeps the iteration from settling.
  for (Index j = 0; j < n; ++j) {
    // Checks the lower triangle alone, diagonal included, since the upper one may hold unset
    // values. Infinities are refused too.
    if (!matrix.col(j).tail(n - j).allFinite()) return 1;
  }
  const Eigen::SelfAdjointEigenSolver<Matrix<T>> solver(
      matrix, vectors ? Eigen::ComputeEigenvectors : Eigen::EigenvaluesOnly);
  if (solver.info() != Eigen::Success) return 1;
  // Nothing is written before the solver has succeeded. Eigen sorts the eigenvalues upwards, and
  // column j of the result belongs to value j.
  Eigen::Map<Eigen::Vector<T, Eigen::Dynamic>>(values, n) = solver.eigenvalues();
  if (vectors) View<T>(result, n, n, ldr) = solver.eigenvectors();
  return 0;
}

}  // namespace

// Adds alpha * op(a) * op(b) to beta * c, tile by tile. beta is applied to all of c beforehand,
// because each tile of c is visited once for every slice of k and must not be scaled again. c must
// not overlap a or b, as noalias writes straight into it.
template <class T>
void gemm(Op opA, Op opB, Index m, Index n, Index k, T alpha, const T* a, Index lda, const T* b,
          Index ldb, T beta, T* c, Index ldc) {
  for (Index j = 0; j < n; ++j) scale(m, beta, c + j * ldc);
  // With alpha 0, a and b are not read at all.
  if (alpha == 0) return;
  tiles(n, kTile, [&](Index j, Index columns) {
    tiles(k, kTileDepth, [&](Index l, Index depth) {
      tiles(m, kTile, [&](Index i, Index rows) {
        View<T> result(c + i + j * ldc, rows, columns, ldc);
        // The two callbacks are nested so that every combination of plain and transposed operands
        // gets its own types.
        withTile(opA, corner(opA, a, lda, i, l), lda, rows, depth, [&](const auto& left) {
          withTile(opB, corner(opB, b, ldb, l, j), ldb, depth, columns, [&](const auto& right) {
            // Eigen would copy a single row times alpha to the heap.
            if (rows == 1) {
              result.noalias() += left * (alpha * right);
            } else {
              result.noalias() += alpha * left * right;
            }
          });
        });
      });
    });
  });
}

// Goes through a by columns, adding a multiple of each to y, so that memory is read in order.
template <class T>
void gemv(Index m, Index n, T alpha, const T* a, Index lda, const T* x, T beta, T* y) {
  scale(m, beta, y);
  if (alpha == 0) return;
  for (Index j = 0; j < n; ++j) {
    const T factor = alpha * x[j];
    for (Index i = 0; i < m; ++i) y[i] += factor * a[i + j * lda];
  }
}

template <class T>
void syr(Triangle triangle, Index n, T alpha, const T* x, T* a, Index lda) {
  if (alpha == 0) return;
  for (Index j = 0; j < n; ++j) {
    const T factor = alpha * x[j];
    const Index first = triangle == Triangle::upper ? 0 : j;
    // For n = 3 and j = 1 the upper triangle takes rows 0 and 1, the lower one rows 1 and 2.
    const Index end = triangle == Triangle::upper ? j + 1 : n;
    for (Index i = first; i < end; ++i) a[i + j * lda] += factor * x[i];
  }
}

// Adds alpha * op(a) * op(a)^T to beta * c in one triangle and leaves the other untouched. Each
// block of columns is split into a rectangle, which gemm can do, and a square tile on the
// diagonal.
template <class T>
void syrk(Triangle triangle, Op opA, Index n, Index k, T alpha, const T* a, Index lda, T beta, T* c,
          Index ldc) {
  const bool upper = triangle == Triangle::upper;
  for (Index j = 0; j < n; ++j) {
    if (upper) {
      scale(j + 1, beta, c + j * ldc);
    } else {
      scale(n - j, beta, c + j + j * ldc);
    }
  }
  if (alpha == 0) return;
  tiles(n, kTile, [&](Index j, Index columns) {
    // The tiles beside the diagonal are whole ones.
    const Index first = upper ? 0 : j + columns;
    // The rectangle lies above the diagonal tile or below it: for n = 300 and j = 128 that is rows
    // 0 to 127, or the 44 rows from 256 on. beta is 1 here because c is already scaled.
    gemm(opA, other(opA), upper ? j : n - first, columns, k, alpha, corner(opA, a, lda, first, 0),
         lda, corner(opA, a, lda, j, 0), lda, T{1}, c + first + j * ldc, ldc);
    View<T> diagonal(c + j + j * ldc, columns, columns, ldc);
    tiles(k, kTileDepth, [&](Index l, Index depth) {
      withTile(opA, corner(opA, a, lda, j, l), lda, columns, depth, [&](const auto& factor) {
        if (upper) {
          // The triangular view keeps the product from writing across the diagonal.
          diagonal.template triangularView<Eigen::Upper>() += alpha * factor * factor.transpose();
        } else {
          diagonal.template triangularView<Eigen::Lower>() += alpha * factor * factor.transpose();
        }
      });
    });
  });
}

// Replaces b by alpha * op(a) * b, or by alpha * b * op(a) from the right, without a second
// matrix.
template <class T>
void trmm(Side side, Triangle triangle, Op opA, Index m, Index n, T alpha, const T* a, Index lda,
          T* b, Index ldb) {
  const Triangle shape = effective(triangle, opA);
  // Puts the transposition into the index: with lda = 10, element(2, 3) reads a[32] when plain and
  // a[23] when transposed.
  const Index step = opA == Op::none ? 1 : lda, stride = opA == Op::none ? lda : 1;
  const auto element = [=](Index i, Index k) { return a[i * step + k * stride]; };
  if (side == Side::left) return multiplyColumns(shape, m, n, alpha, element, b, ldb);
  for (Index count = 0; count < n; ++count) {
    // Columns that later sums still need are replaced last.
    const Index j = shape == Triangle::upper ? n - 1 - count : count;
    T* column = b + j * ldb;
    // The column's own share comes first, as a plain scaling; after the additions below it would
    // scale the other columns' shares too.
    const T pivot = alpha * element(j, j);
    for (Index i = 0; i < m; ++i) column[i] *= pivot;
    const Index first = shape == Triangle::upper ? 0 : j + 1,
                end = shape == Triangle::upper ? j : n;
    for (Index k = first; k < end; ++k) {
      const T factor = alpha * element(k, j);
      for (Index i = 0; i < m; ++i) column[i] += factor * b[i + k * ldb];
    }
  }
}

template <class T>
void trmmPacked(Triangle triangle, Index m, Index n, T alpha, const T* a, T* b, Index ldb) {
  if (triangle == Triangle::upper) {
    // Packed column k of an upper triangle starts after 1 + 2 + ... + k elements, so (1, 2) is at
    // 1 + 3 = 4.
    multiplyColumns(
        triangle, m, n, alpha, [=](Index i, Index k) { return a[i + k * (k + 1) / 2]; }, b, ldb);
  } else {
    // Lower columns shrink by one each time: with m = 4, (2, 1) is at 2 + 1 * 6 / 2 = 5.
    multiplyColumns(
        triangle, m, n, alpha, [=](Index i, Index k) { return a[i + k * (2 * m - k - 1) / 2]; }, b,
        ldb);
  }
}

// Replaces the triangle by its Cholesky factor. Returns 0, or the number of the first bad pivot
// counted from 1.
template <class T>
int potrf(Triangle triangle, Index n, T* a, Index lda) {
  return withMemory([&] {
    Eigen::Ref<Matrix<T>, 0, Eigen::OuterStride<>> view = View<T>(a, n, n, lda);
    using Eigen::internal::llt_inplace;
    // Works in the caller's memory and gives the index of the pivot where it stopped, or -1.
    const Index stop = triangle == Triangle::upper ? llt_inplace<T, Eigen::Upper>::blocked(view)
                                                   : llt_inplace<T, Eigen::Lower>::blocked(view);
    // Eigen stops at a pivot of 0 or less, and goes on after one that is not a number.
    for (Index i = 0; i < n; ++i) {
      // The entry at stop may still be the positive original, so it needs its own test. !(x > 0)
      // also catches a NaN, which x <= 0 would let through.
      if (i == stop || !(a[i + i * lda] > 0)) return static_cast<int>(i + 1);
    }
    return 0;
  });
}

template <class T>
int trtri(Triangle triangle, Index n, T* a, Index lda) {
  for (Index j = 0; j < n; ++j) {
    // All pivots are checked before anything is written, so a singular matrix is left unchanged.
    if (a[j + j * lda] == 0) return static_cast<int>(j + 1);
  }
  // The inverse of an upper triangle column by column; a lower one is the same seen from the other
  // corner.
  const auto at = [=](Index i, Index j) -> T& {
    // Turns a lower triangle by 180 degrees: for n = 3, at(0, 1) is element (2, 1).
    return triangle == Triangle::upper ? a[i + j * lda] : a[(n - 1 - i) + (n - 1 - j) * lda];
  };
  for (Index j = 0; j < n; ++j) {
    const T pivot = at(j, j) = 1 / at(j, j);
    // Column j becomes -pivot * (inverse so far) * column j.
    for (Index k = 0; k < j; ++k) {
      // Going upwards in k, row k still holds its original value here; the rounds before changed
      // only rows above it.
      const T factor = at(k, j);
      for (Index i = 0; i < k; ++i) at(i, j) += factor * at(i, k);
      at(k, j) = factor * at(k, k);
    }
    for (Index i = 0; i < j; ++i) at(i, j) *= -pivot;
  }
  return 0;
}

// Expects the factor that potrf leaves and replaces it by the inverse of the original matrix, in
// the same triangle. For n = 1 a factor of 2 becomes 0.5, then 0.25, the inverse of 4.
template <class T>
int potri(Triangle triangle, Index n, T* a, Index lda) {
  if (const int singular = trtri(triangle, n, a, lda)) return singular;
  // With w the inverse factor, the inverse is w * w^T (upper) or w^T * w (lower).
  const auto at = [=](Index i, Index j) -> T& {
    // Reads a lower triangle as its transpose, so one loop serves both products.
    return triangle == Triangle::upper ? a[i + j * lda] : a[j + i * lda];
  };
  for (Index j = 0; j < n; ++j) {
    for (Index i = 0; i <= j; ++i) {
      T sum = 0;
      // k starts at j because row j of w is zero before it. The sums need only columns from j on,
      // and at(j, j), which every sum of this column uses, is replaced last.
      for (Index k = j; k < n; ++k) sum += at(i, k) * at(j, k);
      at(i, j) = sum;
    }
  }
  return 0;
}

template <class T>
int syev(bool vectors, Triangle triangle, Index n, T* a, Index lda, T* values) {
  return withMemory([&] {
    const View<T> view(a, n, n, lda);
    // An upper triangle is transposed into the lower half, where eigen looks. The copy also frees
    // a to receive the vectors.
    const Matrix<T> lower =
        triangle == Triangle::lower ? Matrix<T>(view) : Matrix<T>(view.transpose());
    return eigen(lower, vectors, values, a, lda);
  });
}

template <class T>
int spevd(Triangle triangle, Index n, const T* packed, T* values, T* vectors, Index ldv) {
  return withMemory([&] {
    Matrix<T> lower(n, n);
    for (Index j = 0; j < n; ++j) {
      const Index first = triangle == Triangle::lower ? j : 0,
                  end = triangle == Triangle::lower ? n : j + 1;
      // packed runs down the columns of its own triangle; max and min send upper element (0, 2) to
      // (2, 0). The other half of the matrix stays unset and is not read.
      for (Index i = first; i < end; ++i) lower(std::max(i, j), std::min(i, j)) = *packed++;
    }
    return eigen(lower, true, values, vectors, ldv);
  });
}

// The templates are defined in this file, so other files can link only to the types instantiated
// here. A new function needs a line in this list.
#define RUD_LINALG(T)                                                                         \
  template void gemm(Op, Op, Index, Index, Index, T, const T*, Index, const T*, Index, T, T*, \
                     Index);                                                                  \
  template void gemv(Index, Index, T, const T*, Index, const T*, T, T*);                      \
  template void syr(Triangle, Index, T, const T*, T*, Index);                                 \
  template void syrk(Triangle, Op, Index, Index, T, const T*, Index, T, T*, Index);           \
  template void trmm(Side, Triangle, Op, Index, Index, T, const T*, Index, T*, Index);        \
  template void trmmPacked(Triangle, Index, Index, T, const T*, T*, Index);                   \
  template int potrf(Triangle, Index, T*, Index);                                             \
  template int potri(Triangle, Index, T*, Index);                                             \
  template int trtri(Triangle, Index, T*, Index);                                             \
  template int syev(bool, Triangle, Index, T*, Index, T*);                                    \
  template int spevd(Triangle, Index, const T*, T*, T*, Index);
RUD_LINALG(float)
RUD_LINALG(double)

}  // namespace rud
