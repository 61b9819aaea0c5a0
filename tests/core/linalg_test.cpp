/*
 * Checks the dense products, factorisations and eigenvalue routines in float and double against
 * references worked out by plain loops. Inputs are column-major matrices whose padding, and
 * whichever triangle a call has to leave alone, hold NaNs: a stray read spoils the result, and a
 * stray write into a triangle shows when it is compared. Random inputs come from fixed seeds. One
 * counter of malloc calls serves the whole program; the test that reads it sets it to zero first.
 */
#include "core/linalg.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>
#include <vector>

// The linker sends this program's calls of malloc here, and so Eigen's.
static int mallocCalls = 0;
extern "C" void* __real_malloc(std::size_t size);
extern "C" void* __wrap_malloc(std::size_t size) {
  // The count goes up before the real call, so a request that fails is counted too. It is a plain
  // int, which suits allocations from one thread.
  ++mallocCalls;
  return __real_malloc(size);
}

namespace rud {
namespace {

constexpr double kNan = std::numeric_limits<double>::quiet_NaN();
// The sizes lie on both sides of a tile's edge of 128: 130 and 200 need a second tile.
constexpr Index kSizes[] = {1, 3, 10, 64, 130, 200};

// A small dense matrix with a leading dimension above its height; the rest of each column holds
// NaNs, which spoil every result that touches them.
template <class T>
struct Dense {
  // Element (i, j) is at i + j * stride. With 2 rows and 2 columns the stride is 5: (1, 1) is
  // data[6], and data[2] to data[4] are padding. The stride has to be declared before data, whose
  // initialiser reads it.
  Index rows, columns, stride;
  std::vector<T> data;

  // A new matrix is NaN throughout, its elements as well as its padding, so it can serve as an
  // output that must not be read.
  Dense(Index rows, Index columns)
      : rows(rows), columns(columns), stride(rows + 3), data(stride * columns, T(kNan)) {}

  static Dense random(Index rows, Index columns, unsigned seed) {
    Dense m(rows, columns);
    std::mt19937 generator(seed);
    std::uniform_real_distribution<T> distribution(-1, 1);
    for (Index j = 0; j < columns; ++j) {
      for (Index i = 0; i < rows; ++i) m(i, j) = distribution(generator);
    }
    return m;
  }

  T& operator()(Index i, Index j) { return data[i + j * stride]; }
  T operator()(Index i, Index j) const { return data[i + j * stride]; }
  T* get() { return data.data(); }
  const T* get() const { return data.data(); }

  Dense transposed() const {
    Dense m(columns, rows);
    for (Index j = 0; j < columns; ++j) {
      for (Index i = 0; i < rows; ++i) m(j, i) = (*this)(i, j);
    }
    return m;
  }
  // The sum runs in double for float matrices too, and is rounded to T once at the end, so the
  // reference errs less than what it judges.
  Dense operator*(const Dense& other) const {
    Dense m(rows, other.columns);
    for (Index j = 0; j < other.columns; ++j) {
      for (Index i = 0; i < rows; ++i) {
        double sum = 0;
        for (Index k = 0; k < columns; ++k) sum += double((*this)(i, k)) * other(k, j);
        m(i, j) = T(sum);
      }
    }
    return m;
  }
  // The elements of one triangle; what fills the other.
  Dense triangle(Triangle t, T filler) const {
    Dense m = *this;
    for (Index j = 0; j < columns; ++j) {
      for (Index i = 0; i < rows; ++i) {
        // The diagonal belongs to both triangles and is kept. A NaN filler marks elements that a
        // routine must leave alone; a filler of 0 gives the true triangular matrix for reference
        // products.
        if (t == Triangle::upper ? i > j : i < j) m(i, j) = filler;
      }
    }
    return m;
  }
};

// A NaN in the expected matrix says that the element must still be a NaN. A NaN where a number is
// due fails as well, since no comparison with it holds. Tolerance 0 asks for equality. A failed
// assertion leaves this function only, and the calling test goes on.
template <class T>
void expectNear(const Dense<T>& expected, const Dense<T>& actual, double tolerance,
                const char* what) {
  for (Index j = 0; j < expected.columns; ++j) {
    for (Index i = 0; i < expected.rows; ++i) {
      if (std::isnan(expected(i, j))) {
        ASSERT_TRUE(std::isnan(actual(i, j))) << what << " wrote " << i << ", " << j;
      } else {
        ASSERT_NEAR(expected(i, j), actual(i, j), tolerance) << what << " at " << i << ", " << j;
      }
    }
  }
}

template <class T>
class Linalg : public testing::Test {
 protected:
  static constexpr double kTolerance = std::is_same_v<T, double> ? 1e-12 : 2e-4;

  // A product of a matrix with its own transpose has no negative eigenvalue. Adding n / 4 + 1 to
  // the diagonal lifts them all by that much, 26 for n = 100, which keeps the pivots well away
  // from 0.
  static Dense<T> positive(Index n) {
    const auto a = Dense<T>::random(n, n, 5);
    Dense<T> m = a * a.transposed();
    for (Index i = 0; i < n; ++i) m(i, i) += T(n) / 4 + 1;
    return m;
  }
};
using Types = testing::Types<float, double>;
TYPED_TEST_SUITE(Linalg, Types);

TYPED_TEST(Linalg, ProductsMatchTheirDefinition) {
  using T = TypeParam;
  for (const Index m : kSizes) {
    // Beyond the smallest size the three dimensions differ, which exposes a mix-up: m = 130 gives
    // n = 66 and k = 135.
    const Index n = m / 2 + 1, k = m + 5;
    const auto a = Dense<T>::random(m, k, 1), b = Dense<T>::random(k, n, 2);
    const auto at = a.transposed(), bt = b.transposed();
    const auto ab = a * b;
    for (const bool transposed : {false, true}) {
      Dense<T> c(m, n);  // beta 0 does not read the NaNs
      // Transposed operands with transposed ops stand for the same product, so both rounds share
      // one reference.
      gemm(transposed ? Op::transposed : Op::none, transposed ? Op::transposed : Op::none, m, n, k,
           T(1), transposed ? at.get() : a.get(), transposed ? at.stride : a.stride,
           transposed ? bt.get() : b.get(), transposed ? bt.stride : b.stride, T(0), c.get(),
           c.stride);
      expectNear(ab, c, this->kTolerance, "gemm");
    }
    for (const Triangle t : {Triangle::upper, Triangle::lower}) {
      const auto square = a * at;
      Dense<T> c(m, m);
      syrk(t, Op::none, m, k, T(1), a.get(), a.stride, T(0), c.get(), c.stride);
      expectNear(square.triangle(t, T(kNan)), c, this->kTolerance, "syrk");
      // This call builds on the result S of the one before: 2 * S - S is S again, so the same
      // reference holds, and the NaNs in the other triangle must have outlived both calls.
      syrk(t, Op::transposed, m, k, T(-1), at.get(), at.stride, T(2), c.get(), c.stride);
      expectNear(square.triangle(t, T(kNan)), c, this->kTolerance, "syrk of the transposed");

      const auto half = square.triangle(t, T(kNan));
      const auto x = Dense<T>::random(m, n, 3), y = x.transposed();

      for (const Op op : {Op::none, Op::transposed}) {
        // The reference needs zeros in the other triangle, while trmm gets the same triangle with
        // NaNs there.
        const auto factor = square.triangle(t, 0);
        const auto applied = op == Op::none ? factor : factor.transposed();
        Dense<T> z = x, w = y;
        trmm(Side::left, t, op, m, n, T(1), half.get(), half.stride, z.get(), z.stride);
        expectNear(applied * x, z, 20 * this->kTolerance, "trmm from the left");
        trmm(Side::right, t, op, n, m, T(1), half.get(), half.stride, w.get(), w.stride);
        expectNear(y * applied, w, 20 * this->kTolerance, "trmm from the right");
      }
      std::vector<T> packed;
      // Packs the triangle column by column without gaps. For m = 3 the upper one is (0, 0), (0,
      // 1), (1, 1), (0, 2), (1, 2), (2, 2).
      for (Index j = 0; j < m; ++j) {
        for (Index i = 0; i < m; ++i) {
          if (t == Triangle::upper ? i <= j : i >= j) packed.push_back(square(i, j));
        }
      }
      Dense<T> z = x, expected = x;
      trmmPacked(t, m, n, T(1), packed.data(), z.get(), z.stride);
      trmm(Side::left, t, Op::none, m, n, T(1), half.get(), half.stride, expected.get(),
           expected.stride);
      // Packed and full storage must give equal numbers, not just close ones.
      expectNear(expected, z, 0, "trmmPacked");
    }
  }
}

// They have no way to report short memory.
TYPED_TEST(Linalg, ProductsTakeNoHeap) {
  using T = TypeParam;
  // Tiles are 128 by 128, and 64 deep.
  constexpr Index kEdges[] = {1, 2, 10, 21, 65, 129};
  // Both matrices are allocated before counting starts, and are as large as the largest edge, so
  // that each combination below fits in them.
  auto a = Dense<T>::random(129, 129, 1), c = a;
  for (const Op op : {Op::none, Op::transposed}) {
    for (const Index m : kEdges) {
      for (const Index k : kEdges) {
        SCOPED_TRACE(testing::Message() << "op " << int(op) << ", m " << m << ", k " << k);
        // Set to zero only after the trace message is built, since that may allocate by itself.
        mallocCalls = 0;
        for (const Index n : kEdges) {
          for (const Op opB : {Op::none, Op::transposed}) {
            // T is named explicitly because the plain -1 and 0 would otherwise be deduced as int.
            gemm<T>(op, opB, m, n, k, -1, a.get(), a.stride, a.get(), a.stride, 0, c.get(),
                    c.stride);
          }
        }
        for (const Triangle t : {Triangle::upper, Triangle::lower}) {
          syrk<T>(t, op, m, k, -1, a.get(), a.stride, 0, c.get(), c.stride);
        }
        ASSERT_EQ(mallocCalls, 0);
      }
    }
  }
  // What Eigen does take is counted.
  ASSERT_EQ(syev(false, Triangle::lower, 2, a.get(), a.stride, c.get()), 0);
  // The counter stood at 0 after the last round. If it didn't rise here, the wrapper would not be
  // at work and the zeros above would prove nothing.
  EXPECT_GT(mallocCalls, 0);
}

// Multiplies 19 columns in one call and then one by one, and asks for equal results: how columns
// are grouped must not change the rounding. Heights 7 and 300 lie below and above a tile's edge.
TYPED_TEST(Linalg, ColumnsDoNotDependOnTheirNumber) {
  using T = TypeParam;
  for (const Index m : {7, 300}) {
    const auto a = Dense<T>::random(m, m, 1);
    const auto x = Dense<T>::random(m, 19, 2);
    Dense<T> together = x, alone = x;
    trmm(Side::left, Triangle::upper, Op::transposed, m, 19, T(1), a.get(), a.stride,
         together.get(), together.stride);
    for (Index j = 0; j < 19; ++j) {
      trmm(Side::left, Triangle::upper, Op::transposed, m, 1, T(1), a.get(), a.stride, &alone(0, j),
           alone.stride);
    }
    expectNear(together, alone, 0, "trmm");
  }
}

TYPED_TEST(Linalg, VectorProducts) {
  using T = TypeParam;
  const T x[] = {1, 2};
  T a[] = {1, T(kNan), 3, 4}, y[] = {T(kNan), T(kNan)};
  // Adds 2 * x * x' to the upper triangle: 1 + 2 * 1 = 3, 3 + 2 * 2 = 7 and 4 + 2 * 4 = 12. The
  // NaN in a[1] is below the diagonal.
  syr(Triangle::upper, 2, T(2), x, a, 2);
  EXPECT_EQ(a[0], 3);
  EXPECT_EQ(a[2], 7);
  EXPECT_EQ(a[3], 12);
  const T nan[] = {T(kNan), T(kNan)};
  // With a factor of 0 the vector must not be read, as 0 times NaN would still be NaN.
  syr(Triangle::upper, 2, T(0), nan, a, 2);
  EXPECT_EQ(a[3], 12);
  // The matrix is now (3, 7; 1, 12), so the product is 3 + 14 = 17 and 1 + 24 = 25. The NaNs in y
  // must be ignored because beta is 0.
  a[1] = 1;
  gemv(2, 2, T(1), a, 2, x, T(0), y);
  EXPECT_EQ(y[0], 17);
  EXPECT_EQ(y[1], 25);
}

TYPED_TEST(Linalg, FactorsAndInverses) {
  using T = TypeParam;
  for (const Index n : kSizes) {
    const auto a = this->positive(n);
    Dense<T> identity(n, n);
    for (Index j = 0; j < n; ++j) {
      for (Index i = 0; i < n; ++i) identity(i, j) = i == j;
    }
    for (const Triangle t : {Triangle::upper, Triangle::lower}) {
      Dense<T> f = a.triangle(t, T(kNan));
      ASSERT_EQ(potrf(t, n, f.get(), f.stride), 0);
      const auto factor = f.triangle(t, 0);
      expectNear(a,
                 t == Triangle::upper ? factor.transposed() * factor : factor * factor.transposed(),
                 20 * this->kTolerance, "potrf");

      // Inverted in a copy, since potri below needs the factor itself.
      Dense<T> inverse = f;
      ASSERT_EQ(trtri(t, n, inverse.get(), inverse.stride), 0);
      expectNear(identity, factor * inverse.triangle(t, 0), this->kTolerance, "trtri");

      ASSERT_EQ(potri(t, n, f.get(), f.stride), 0);
      Dense<T> whole = f;
      for (Index j = 0; j < n; ++j) {
        for (Index i = 0; i < n; ++i) {
          // Only one triangle is returned. Its mirror image replaces the NaNs of the other before
          // the full product.
          if (std::isnan(whole(i, j))) whole(i, j) = f(j, i);
        }
      }
      expectNear(identity, a * whole, this->kTolerance, "potri");
    }
  }
}

TYPED_TEST(Linalg, PivotsAreTested) {
  using T = TypeParam;
  const T bad[] = {0, -1, T(kNan)};
  for (const T pivot : bad) {
    auto a = this->positive(100);
    a(70, 70) = pivot;
    // The result counts pivots from 1, so a bad element at index 70 is reported as 71.
    EXPECT_EQ(potrf(Triangle::lower, 100, a.get(), a.stride), 71) << pivot;
  }
  // Only the elimination shows what is wrong with these.
  for (const Triangle t : {Triangle::upper, Triangle::lower}) {
    for (const T off : {1, 2}) {
      // The diagonal looks sound, but the second pivot is 1 - off * off: 0 for 1, and -3 for 2.
      T a[] = {1, off, off, 1};
      EXPECT_EQ(potrf(t, 2, a, 2), 2) << off;
    }
  }
  // By columns, the upper triangle has the diagonal 1, 0, so its second element is the one
  // reported. potri gets the array as trtri left it.
  T singular[] = {1, 0, 5, 0};
  EXPECT_EQ(trtri(Triangle::upper, 2, singular, 2), 2);
  EXPECT_EQ(potri(Triangle::upper, 2, singular, 2), 2);
}

TYPED_TEST(Linalg, Eigenvectors) {
  using T = TypeParam;
  for (const Index n : {1, 2, 9, 60}) {
    const auto a = this->positive(n);
    for (const Triangle t : {Triangle::upper, Triangle::lower}) {
      // On entry v holds one triangle of the matrix, on return the eigenvectors in its columns.
      Dense<T> v = a.triangle(t, T(kNan)), w(n, n);
      std::vector<T> values(n), same(n), packed;
      for (Index j = 0; j < n; ++j) {
        for (Index i = 0; i < n; ++i) {
          if (t == Triangle::upper ? i <= j : i >= j) packed.push_back(a(i, j));
        }
      }
      ASSERT_EQ(syev(true, t, n, v.get(), v.stride, values.data()), 0);
      ASSERT_EQ(spevd(t, n, packed.data(), same.data(), w.get(), w.stride), 0);
      const auto av = a * v;
      for (Index j = 0; j < n; ++j) {
        // Values must ascend; the first is compared with itself.
        EXPECT_LE(values[std::max<Index>(j - 1, 0)], values[j]);
        EXPECT_EQ(values[j], same[j]);
        for (Index i = 0; i < n; ++i) {
          // Column j has to satisfy a * v = value * v. The packed routine must agree with the full
          // one exactly, in values and in vectors.
          ASSERT_NEAR(av(i, j), values[j] * v(i, j), 100 * this->kTolerance) << n;
          ASSERT_EQ(v(i, j), w(i, j)) << n;
        }
      }
    }
  }
  Dense<T> nan(5, 5);
  std::vector<T> values(5);
  EXPECT_GT(syev(true, Triangle::upper, 5, nan.get(), nan.stride, values.data()), 0);
  // A single NaN on the diagonal must be reported too, also when no vectors are wanted.
  T diagonal[] = {1, 0, 0, T(kNan)};
  EXPECT_GT(syev(false, Triangle::lower, 2, diagonal, 2, values.data()), 0);
}

}  // namespace
}  // namespace rud
