/*
 * Checks the square root, inverse root and 3/2 power kernels, in double and float, against
 * references computed in Quad and against fixed expectations. Error bounds come first, then exact
 * and special arguments, then the reports that negative numbers cause. Where a test declares
 * FlushedDenormals, its position matters: the calls above it run in the ordinary mode, those below
 * it in the flushing one.
 */
#include <gtest/gtest.h>

#include "tests/support/cases.h"
#include "tests/support/kernels.h"
#include "tests/support/reports.h"
#include "tests/support/ulp.h"

namespace rud {
namespace {

Quad inverseRoot(Quad x) { return 1 / sqrtq(x); }
Quad power3o2(Quad x) { return x * sqrtq(x); }

void expectErrorBounds(const std::vector<double>& x, const std::vector<float>& xs) {
  // Rounding to nearest can be off by half an ulp, so 0.5 demands correctly rounded roots. The
  // 0.501 below leaves room for the wrong one of two almost equally near neighbours.
  EXPECT_WITHIN(0.5, worstError<double>(_qordSqrt, sqrtq, x));
  EXPECT_WITHIN(0.5, worstError<float>(_qorsSqrt, sqrtq, xs));
  EXPECT_WITHIN(0.501, worstError<double>(_qordInvSqrt, inverseRoot, x));
  EXPECT_WITHIN(0.501, worstError<float>(_qorsInvSqrt, inverseRoot, xs));
}

TEST(Sqrt, StaysWithinItsErrorBounds) {
  expectErrorBounds(spread(1.0, 4.0, 50000), spread(1.0f, 4.0f, 50000));
  expectErrorBounds(spread(0x1p-1022, 0x1.fffffffffffffp1023, 50000),
                    spread(0x1p-126f, 0x1.fffffep127f, 50000));
  expectErrorBounds(spread(5e-324, 0x1p-1022, 10000), spread(1e-45f, 0x1p-126f, 10000));
  // The ranges take in powers that leave the format at both ends: a double result overflows from
  // about 2^682.7 on and is below the least subnormal under about 2^-716.
  EXPECT_WITHIN(0.501, worstError<double>(_qordPow3o2, power3o2, spread(5e-324, kInf, 100000)));
  EXPECT_WITHIN(0.501, worstError<float>(_qorsPow3o2, power3o2, spread(1e-45f, kInfS, 100000)));

  const FlushedDenormals flushed;
  expectErrorBounds(spread(0x1p-1022, 0x1.fffffffffffffp1023, 20000),
                    spread(0x1p-126f, 0x1.fffffep127f, 20000));
  // From the first normal power on.
  EXPECT_WITHIN(0.501, worstError<double>(_qordPow3o2, power3o2, spread(0x1p-681, kInf, 50000)));
  // (2^-84)^1.5 is 2^-126, the least normal float. For doubles 2^-681 gives 2^-1021.5, still
  // normal, whereas 2^-682 would give 2^-1023.
  EXPECT_WITHIN(0.501, worstError<float>(_qorsPow3o2, power3o2, spread(0x1p-84f, kInfS, 50000)));
}

TEST(Sqrt, PerfectSquaresAreExact) {
  for (int k = 1; k < 4000; ++k) {
    const double square = double(k) * k;
    EXPECT_EQ(run(_qordSqrt, square), Result<double>{double(k)});
    EXPECT_EQ(run(_qorsSqrt, float(square)), Result<float>{float(k)});
    EXPECT_EQ(run(_qordPow3o2, square), Result<double>{square * k});
    // The squares are exact floats, 3999^2 = 15992001 being below 2^24. Cubes stop being so after
    // 256^3 = 2^24: 257^3 = 16974593 is odd and lies between two floats.
    if (k < 256) {
      EXPECT_EQ(run(_qorsPow3o2, float(square)), Result<float>{float(square * k)});
    }
  }
}

TEST(Sqrt, SpecialArguments) {
  // A row is an argument and its results in the order of the functions. 5e-324 is 2^-1074, so its
  // root is exactly 2^-537, while its power 2^-1611 becomes 0. The power of 1e206 would be 1e309
  // and becomes infinity.
  expectResults(
      {_qordSqrt, _qordInvSqrt, _qordPow3o2},
      {
          {0, {0}, {kInf, VecStatusSingularity}, {0}},
          {-0.0, {-0.0}, {-kInf, VecStatusSingularity}, {-0.0}},
          {5e-324, {0x1p-537}, {0x1p537}, {0}},
          {kInf, {kInf}, {0}, {kInf}},
          {NAN, {NAN}, {NAN}, {NAN}},
          {-1, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}},
          {-5e-324, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}},
          {-kInf, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}},
          {1e206, {1e103}, {1e-103}, {kInf}},
      });

  // 2^-148 stands in for the least float, 2^-149, because only an even exponent gives an exact
  // root.
  expectResults(
      {_qorsSqrt, _qorsInvSqrt, _qorsPow3o2},
      {
          {0, {0}, {kInfS, VecStatusSingularity}, {0}},
          {-0.0f, {-0.0f}, {-kInfS, VecStatusSingularity}, {-0.0f}},
          {0x1p-148f, {0x1p-74f}, {0x1p74f}, {0}},
          {kInfS, {kInfS}, {0}, {kInfS}},
          {NAN, {NAN}, {NAN}, {NAN}},
          {-1, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}},
          {-0x1p-148f, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}},
          {-kInfS, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}, {NAN, VecStatusDomain}},
          {0x1p126f, {0x1p63f}, {0x1p-63f}, {kInfS}},
      });

  // Where the mode flushes subnormal numbers, they count as 0, but for the double roots.
  const FlushedDenormals flushed;
  EXPECT_EQ(run(_qordSqrt, 5e-324), Result<double>{0x1p-537});
  EXPECT_EQ(run(_qordSqrt, -5e-324), (Result<double>{NAN, VecStatusDomain}));
  // The double inverse root takes a positive subnormal for 0, but a negative one is still a domain
  // error and not -0.
  EXPECT_EQ(run(_qordInvSqrt, 5e-324), (Result<double>{kInf, VecStatusSingularity}));
  EXPECT_EQ(run(_qordInvSqrt, -5e-324), (Result<double>{NAN, VecStatusDomain}));
  EXPECT_EQ(run(_qordPow3o2, -5e-324), Result<double>{-0.0});
  // The argument is normal, but its power 2^-1035 is not, so the result is flushed. The last float
  // case does the same with 2^-135.
  EXPECT_EQ(run(_qordPow3o2, 0x1p-690), Result<double>{0});
  EXPECT_EQ(run(_qorsSqrt, 0x1p-148f), Result<float>{0});
  EXPECT_EQ(run(_qorsSqrt, -0x1p-148f), Result<float>{-0.0f});
  EXPECT_EQ(run(_qorsInvSqrt, 0x1p-148f), (Result<float>{kInfS, VecStatusSingularity}));
  EXPECT_EQ(run(_qorsInvSqrt, -0x1p-148f), (Result<float>{-kInfS, VecStatusSingularity}));
  EXPECT_EQ(run(_qorsPow3o2, -0x1p-148f), Result<float>{-0.0f});
  EXPECT_EQ(run(_qorsPow3o2, 0x1p-90f), Result<float>{0});
}

template <class T>
void expectReports(void (*entry)(std::int32_t, const T*, T*), const char* name, BitsOf<T> nan) {
  // The ones between and around the negative numbers show that a report neither ends the call nor
  // shifts the indices.
  const T x[] = {1, 1, -1, 1, -1};
  T y[5];
  const Reports reports;
  entry(5, x, y);
  ASSERT_EQ(reports.list.size(), 2u) << name;
  EXPECT_EQ(reports.list[0].index, 2);
  EXPECT_EQ(reports.list[1].index, 4);
  EXPECT_STREQ(reports.list[0].functionName, name);
  // Compared as bits: a NaN is unequal even to itself, and the expected pattern depends on the
  // entry.
  EXPECT_EQ(bits(y[2]), nan) << name;
  EXPECT_EQ(y[3], 1);
}

TEST(Sqrt, ReportsNegativeNumbers) {
  expectReports(_qordSqrt, "vdSqrt", 0x7FF8A5A55A5A5A5A);
  expectReports(_qordInvSqrt, "vdInvSqrt", 0x7FF8A5A55A5A5A5A);
  expectReports(_qordPow3o2, "vdPow3o2", 0xFFF8000000000000);
  expectReports(_qorsSqrt, "vsSqrt", 0xFFC00000);
  expectReports(_qorsInvSqrt, "vsInvSqrt", 0xFFC00000);
  expectReports(_qorsPow3o2, "vsPow3o2", 0xFFC00000);
}

TEST(Sqrt, CallersControlNeitherCountsNorChanges) {
  for (const auto entry : {_qordSqrt, _qordInvSqrt, _qordPow3o2}) {
    // 1e-210 is normal but its power, 1e-315, is subnormal, so flushing would show in the result
    // as well as in the argument.
    expectControlWithoutEffect(entry, {2, 5e-324, 1e-210, -1});
  }
  for (const auto entry : {_qorsSqrt, _qorsInvSqrt, _qorsPow3o2}) {
    expectControlWithoutEffect(entry, {2, 1e-45f, 1e-27f, -1});
  }
}

}  // namespace
}  // namespace rud
