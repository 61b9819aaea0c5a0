/*
 * Checks the routines that gather scattered elements into a dense array and scatter them back,
 * chosen by stride, mask or index. A template runs the kernels for real and complex elements with
 * 32-bit and 64-bit masks and indices, and compares them with plain loops. Further tests call the
 * entries directly with small hand-worked arrays, with counts that must move nothing, and with
 * signalling NaNs that must arrive bit for bit.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "include/rud/vecmath.h"
#include "tests/support/elements.h"

namespace rud {
namespace {

// Maps an element type to its six kernel tables. The primary template has no definition, so a type
// without a RUD_KERNELS line fails to compile.
template <class T>
struct Kernels;
#define RUD_KERNELS(T, t)                                              \
  template <>                                                          \
  struct Kernels<T> {                                                  \
    static constexpr auto& packI = rud_qor_kernel_##t##PackI_ttab;     \
    static constexpr auto& packM = rud_qor_kernel_##t##PackM_ttab;     \
    static constexpr auto& packV = rud_qor_kernel_##t##PackV_ttab;     \
    static constexpr auto& unpackI = rud_qor_kernel_##t##UnpackI_ttab; \
    static constexpr auto& unpackM = rud_qor_kernel_##t##UnpackM_ttab; \
    static constexpr auto& unpackV = rud_qor_kernel_##t##UnpackV_ttab; \
  }
RUD_KERNELS(float, s);
RUD_KERNELS(double, d);
RUD_KERNELS(VecComplexSingle, c);
RUD_KERNELS(VecComplexDouble, z);

// Each element is built from its own position, so one that lands in the wrong place shows up. The
// values depend on the position alone, hence a shorter array equals the beginning of a longer one.
template <class T>
std::vector<T> numbered(std::size_t count) {
  std::vector<T> values(count);
  for (std::size_t i = 0; i < count; ++i) values[i] = elementOf<T>(i + 1, i + 0.5);
  return values;
}

// Arrays are just as long as a call needs them, so that a sanitizer sees one step too far.
template <class T, class Int>
void expectMoves() {
  // The flag is 1 for 32-bit masks and indices and 0 for 64-bit ones.
  constexpr std::int32_t kWidthFlag = sizeof(Int) == 4;
  // numbered() starts at 1 and counts up, so -7 can't be mistaken for a moved element.
  constexpr T kUntouched = elementOf<T>(-7, -7);
  std::mt19937 random(1);
  for (int n = 0; n <= 20; ++n) {
    SCOPED_TRACE(n);
    const std::vector<T> a = numbered<T>(n);
    for (const int stride : {-2, -1, 0, 1, 3}) {
      // With n = 4 and stride -2 the array has 3 * 2 + 1 = 7 elements and the walk starts at 6,
      // then goes to 4, 2 and 0. For n = 0 or stride 0 one element remains, so that the start is
      // still a valid place.
      const int length = std::max(n - 1, 0) * std::abs(stride) + 1;
      const int start = stride < 0 ? length - 1 : 0;
      std::vector<T> wide = numbered<T>(length), y(n), expected(n);
      for (int i = 0; i < n; ++i) expected[i] = wide[start + i * stride];
      Kernels<T>::packI[1](n, wide.data() + start, stride, y.data(), kWidthFlag);
      EXPECT_EQ(y, expected) << "stride " << stride;

      std::fill(wide.begin(), wide.end(), kUntouched);
      expected = wide;
      // With stride 0 all writes hit the same element and the last one stays. Comparing the whole
      // array also catches writes into the gaps between strides.
      for (int i = 0; i < n; ++i) expected[start + i * stride] = a[i];
      Kernels<T>::unpackI[1](n, a.data(), wide.data() + start, stride, kWidthFlag);
      EXPECT_EQ(wide, expected) << "stride " << stride;
    }
    for (const int percent : {0, 30, 100}) {
      std::vector<Int> mask(n);
      std::vector<T> packed, unpacked(n, kUntouched);
      for (int i = 0; i < n; ++i) {
        if (static_cast<int>(random() % 100) >= percent) continue;
        // A single random bit below the sign bit is set, so any nonzero mask must count as chosen.
        // With 64-bit masks the bit is often in the upper half, which a kernel looking at the low
        // 32 bits would miss.
        mask[i] = Int{1} << random() % (8 * sizeof(Int) - 1);
        packed.push_back(a[i]);
        // The next unused source element goes to each chosen place. If places 1 and 3 are chosen,
        // they receive a[0] and a[1], and the others keep kUntouched.
        unpacked[i] = a[packed.size() - 1];
      }
      std::vector<T> y(packed.size());
      Kernels<T>::packM[1](n, a.data(), mask.data(), y.data(), kWidthFlag);
      EXPECT_EQ(y, packed) << percent << "%";

      // Holds the same values as the start of a, from which unpacked was built, but ends where the
      // kernel must stop reading.
      const std::vector<T> few = numbered<T>(packed.size());
      y.assign(n, kUntouched);
      Kernels<T>::unpackM[1](n, few.data(), y.data(), mask.data(), kWidthFlag);
      EXPECT_EQ(y, unpacked) << percent << "%";
    }
    // Indices on both sides of the start, some of them twice: the later element stays.
    std::vector<Int> index(n);
    // Gives -10 to 10, which fits the 21 elements of around when counted from its middle, element
    // 10.
    for (Int& place : index) place = static_cast<Int>(random() % 21) - 10;
    std::vector<T> around = numbered<T>(21), y(n), expected(n);
    for (int i = 0; i < n; ++i) expected[i] = around[10 + index[i]];
    Kernels<T>::packV[1](n, around.data() + 10, index.data(), y.data(), kWidthFlag);
    EXPECT_EQ(y, expected);

    expected = around;
    for (int i = 0; i < n; ++i) expected[10 + index[i]] = a[i];
    Kernels<T>::unpackV[1](n, a.data(), around.data() + 10, index.data(), kWidthFlag);
    EXPECT_EQ(around, expected);
  }
}

TEST(Pack, MovesWhatStridesMasksAndIndicesChoose) {
  expectMoves<double, std::int32_t>();
  expectMoves<double, std::int64_t>();
  expectMoves<float, std::int32_t>();
  expectMoves<float, std::int64_t>();
  expectMoves<VecComplexDouble, std::int32_t>();
  expectMoves<VecComplexSingle, std::int64_t>();
}

TEST(Pack, EntriesReadMasksAndIndicesOf32Bits) {
  const double a[] = {1, 2, 3, 4};
  const std::int32_t places[] = {1, 0, 0, 3};
  double y[4] = {};
  // Clears y after each comparison, so the zeros expected next are places the next call must leave
  // alone.
  const auto expectResult = [&](double y0, double y1, double y2, double y3) {
    EXPECT_EQ(std::vector(y, y + 4), (std::vector{y0, y1, y2, y3}));
    std::fill(y, y + 4, 0);
  };
  _qordPackM(4, a, places, y);
  expectResult(1, 4, 0, 0);
  _qordPackV(4, a, places, y);
  expectResult(2, 1, 1, 4);
  _qordUnpackM(4, a, y, places);
  expectResult(1, 0, 0, 2);
  // Index 0 occurs twice: a[1] = 2 is written to y[0] first, then a[2] = 3 replaces it.
  _qordUnpackV(4, a, y, places);
  expectResult(3, 1, 0, 4);
  _qordPackI(2, a, 3, y);
  expectResult(1, 4, 0, 0);
  _qordUnpackI(2, a, y, 3);
  expectResult(1, 0, 0, 2);

  // The count 1 << 32 has only zeros in its low 32 bits and must move nothing, just like 0 and a
  // negative count.
  for (const std::int64_t n : {std::int64_t{0}, std::int64_t{-5}, std::int64_t{1} << 32}) {
    _qordPackI(n, a, 1, y);
    _qordPackM(n, a, places, y);
    expectResult(0, 0, 0, 0);
  }
}

TEST(Pack, ComplexEntriesIgnoreTheWidthFlag) {
  using List = std::vector<VecComplexDouble>;
  const List a = numbered<VecComplexDouble>(4);
  const std::int32_t places[] = {1, 0, 0, 3};
  List y(4);
  // The flag is 0, which goes with 64-bit indices in expectMoves, yet these 32-bit ones must be
  // read correctly.
  _qorzPackV(4, a.data(), places, y.data(), 0);
  EXPECT_EQ(y, (List{a[1], a[0], a[0], a[3]}));
  // Places 0 and 3 are written. The two in the middle still hold a[0] from the call before, so the
  // order of these calls matters.
  _qorzUnpackM_26(4, a.data(), y.data(), places, 0);
  EXPECT_EQ(y, (List{a[0], a[0], a[0], a[1]}));
  // As a signed 32-bit number the count is -5, so y must stay as it was.
  _qorzPackI(0xFFFFFFFB, a.data(), 1, y.data(), 0);
  EXPECT_EQ(y, (List{a[0], a[0], a[0], a[1]}));
}

// The patterns are kept and compared as integers: a NaN is unequal even to itself, and
// floating-point operations on a signalling NaN would set its quiet bit.
TEST(Pack, KeepsSignallingNans) {
  const std::uint64_t a = 0x7FF0000000000001;
  const std::uint32_t as = 0xFF800001;
  std::uint64_t y = 0;
  std::uint32_t ys = 0;
  _qordPackI(1, reinterpret_cast<const double*>(&a), 1, reinterpret_cast<double*>(&y));
  _qorsPackI(1, reinterpret_cast<const float*>(&as), 1, reinterpret_cast<float*>(&ys));
  EXPECT_EQ(y, a);
  EXPECT_EQ(ys, as);
}

}  // namespace
}  // namespace rud
