// Neither results nor reports show the width of the registers.
#include "tests/support/widths.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <tuple>

#include "tests/support/functions.h"
#include "tests/support/kernels.h"

namespace rud {
namespace {

template <class T>
struct Widths : testing::Test {};
using Precisions = testing::Types<float, double>;
TYPED_TEST_SUITE(Widths, Precisions);

// All that a call leaves behind, and what lies beyond the ends of its results.
template <class T>
struct Trace {
  // r1 starts as a copy of a and r2 as sevens, so a write past the results shows up as a
  // difference between two traces.
  std::vector<T> r1, r2;
  std::vector<std::tuple<std::int32_t, std::int32_t, std::string>> reports;
};

template <class T>
Trace<T> trace(const Function<T>& f, std::int32_t n, const T* a, const T* b, const T* numbers,
               bool inPlace) {
  // Enough for two parts per element and 16 numbers beyond. a must have that many to read: 90 for
  // the 37 elements used further down.
  const std::size_t room = 2 * n + 16;
  Trace<T> t = {{a, a + room}, std::vector<T>(room, 7), {}};
  const Reports reports;
  f.call(n, inPlace ? t.r1.data() : a, b, numbers, t.r1.data(), t.r2.data());
  // The reports are copied, names included, because the collector ends with this function; tuples
  // also compare as a whole.
  for (const ErrorContext& c : reports.list)
    t.reports.emplace_back(c.index, c.code, c.functionName);
  return t;
}

// Compares bits, not values: equal NaNs would otherwise differ, and 0 and -0 would pass as the
// same. Both vectors must have the same length.
template <class T>
testing::AssertionResult sameBits(const std::vector<T>& x, const std::vector<T>& y, const T* a,
                                  const T* b) {
  for (std::size_t i = 0; i < x.size(); ++i) {
    if (bits(x[i]) == bits(y[i])) continue;
    return testing::AssertionFailure() << "at " << i << ", of " << a[i] << " and " << b[i] << ": "
                                       << std::hex << bits(x[i]) << " for " << bits(y[i]);
  }
  return testing::AssertionSuccess();
}

template <class T>
void expectSameAtEveryWidth(const Function<T>& f) {
  constexpr std::int32_t kLong = 1657;
  // Made once for each precision and shared by its functions.
  static const auto as = numbersOfEveryKind<T>(3 * kLong, 1),
                    bs = numbersOfEveryKind<T>(3 * kLong, 2);
  // The exponents that have ways of their own, and factors of 0.
  const T numbers[][4] = {
      {2.5, 1, 3, -2}, {-3, 1, 0, 2}, {0, 1, 2, 3}, {2, 0, 1, 1}, {-0.5, 0, 1, 1}};
  // Two long calls, then every length of a tail.
  for (std::int32_t round = 0; round < 42; ++round) {
    // Rounds 2 to 41 give the lengths 12 to 51. 1657 is odd, so the long calls have a tail as
    // well.
    const std::int32_t n = round < 2 ? kLong : 10 + round;
    // The two offsets grow at different rates, so the rounds pair the numbers differently. The
    // largest, 37 * 41 = 1517 and 41 * 41 = 1681, stay well inside the 4971 numbers.
    const T *a = &as[37 * round], *b = &bs[round * round], *c = numbers[round % 5];
    // Odd rounds run in place, unless a result has more parts than an argument: it would then
    // overwrite arguments not yet read.
    const bool inPlace = round % 2 && f.resultParts() <= f.argumentParts();
    const auto at = [&](int bytes) {
      // Has to live until trace returns, as the limit is meant for that call alone.
      const LimitedWidth width(bytes);
      return trace(f, n, a, b, c, inPlace);
    };
    // The 16-byte run is the reference for the others, so the loop skips that width.
    const Trace<T> narrow = at(16);
    for (const int bytes : widths()) {
      if (bytes == 16) continue;
      SCOPED_TRACE(testing::Message() << f.name << '[' << f.accuracy << "], " << n << " elements, "
                                      << bytes << " bytes");
      const Trace<T> wide = at(bytes);
      ASSERT_TRUE(sameBits(wide.r1, narrow.r1, a, b));
      ASSERT_TRUE(sameBits(wide.r2, narrow.r2, a, b));
      ASSERT_EQ(wide.reports, narrow.reports);
    }
  }
}

TYPED_TEST(Widths, GiveTheSameBitsAndReports) {
  const auto all = allFunctions<TypeParam>();
  // With an empty list the loop would pass without having tested anything.
  ASSERT_FALSE(all.empty());
  for (const auto& f : all) expectSameAtEveryWidth(f);
}

TYPED_TEST(Widths, KeepTheSameOfSeveralNans) {
  using T = TypeParam;
  const auto nan = [](int payload) { return fromBits<T>(bits(kDefaultNan<T>) + payload); };
  const T kept = nan(7);  // the largest payload: an emulator goes by that, not by the order
  const T numbers[][4] = {{2, 1, 3, 4}, {nan(3), nan(4), nan(5), nan(6)}};
  for (const auto& f : allFunctions<T>()) {
    // Drops the letter for the type, so that one comparison covers each variant of a function.
    const std::string name = f.name.substr(1);
    if (name != "Add" && name != "Sub" && name != "LinearFrac") continue;
    std::vector<T> a(100, kept), b(100, nan(1));
    if (f.name == "sLinearFrac") std::swap(a, b);  // (1 / denominator) * numerator
    a[0] = kInfinity<T>;  // sends the complex sums beside it to their careful function
    b[0] = 1;
    for (const int bytes : widths()) {
      const LimitedWidth width(bytes);
      // The second row adds NaNs among the factors. Their payloads, 3 to 6, are below 7, so the
      // kept one stays the same.
      for (const T* c : numbers) {
        const std::vector<T> r = trace(f, 37, a.data(), b.data(), c, false).r1;
        // Starts at 1 because part 0 is made from infinity and 1, not from NaNs.
        for (int i = 1; i < 37 * f.resultParts(); ++i) {
          ASSERT_EQ(bits(r[i]), bits(kept)) << f.name << " at " << i << ", " << bytes << " bytes";
        }
      }
    }
  }
}

TYPED_TEST(Widths, GiveTheSameWhereSubnormalsAreFlushed) {
  // Covers the 16-byte reference runs too, so widths are compared within the flushing mode, not
  // one mode with the other.
  const FlushedDenormals flushed;
  for (const auto& f : allFunctions<TypeParam>()) expectSameAtEveryWidth(f);
}

}  // namespace
}  // namespace rud
