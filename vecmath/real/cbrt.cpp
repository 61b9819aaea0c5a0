// The thirds of a power: x^(1/3), x^(-1/3) and x^(2/3), all in the same way.
//
// x = 8^k * 2^i * m * (1 + t), m the middle of one of 64 parts of [1, 2), |t| < 2^-7. A table row
// for i and m has the power of 2^i * m as head * (1 + tail), a polynomial gives that of 1 + t, and
// k goes into the exponent. The last sum, head + head * (small), is the only rounding that counts.
// Single precision: the same in double, without the tail and with a shorter polynomial.
//
// Worst error measured: double 0.507 ulp for the roots and 0.516 for x^(2/3), single 0.502 ulp.

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/staged.h"
#include "vecmath/real/roots.h"

namespace rud {
namespace {

#include "tables/roots.inc"

// The powers by their thirds, with what each needs.
template <int kThirds>
struct Power;
template <>
struct Power<1> {
  static constexpr auto& kRows = kCbrtRows;
  static constexpr auto& kSeries = kCbrtSeries;
  static constexpr auto& kSingleSeries = kCbrtSingle;
};
template <>
struct Power<-1> {
  static constexpr auto& kRows = kInvCbrtRows;
  static constexpr auto& kSeries = kInvCbrtSeries;
  static constexpr auto& kSingleSeries = kInvCbrtSingle;
};
template <>
struct Power<2> {
  static constexpr auto& kRows = kPow2o3Rows;
  static constexpr auto& kSeries = kPow2o3Series;
  static constexpr auto& kSingleSeries = kPow2o3Single;
};

// |x|^(kThirds/3) = head * (1 + tail) * (1 + t)^(kThirds/3); the head has the result's sign.
struct Parts {
  Doubles head, tail, t;
};

template <int kThirds>
inline Parts partsOf(Doubles x) {
  // The exponent field is 3k + i: its bias is a multiple of 3 and stands in the table.
  const UnsignedLongs pattern = (UnsignedLongs)magnitude(x);
  const auto k = (UnsignedLongs)highProduct((UnsignedShorts)(pattern >> 52), 21846);  // a third
  const Longs row = (Longs)((pattern >> 46) - 3 * 64 * k);
  const Pairs power = lookUp(Power<kThirds>::kRows, Places<>(row, 0xFF));

  constexpr std::int64_t kOne = 0x3FF0000000000000, kWithinPart = (std::int64_t{1} << 46) - 1;
  const Doubles fromMiddle = fromBits((bits(x) & kWithinPart) | kOne) - (1 + 0x1p-7);
  const Doubles t = fromMiddle * pick<64>(kReciprocals, row);

  Longs head = bits(power.second) + kThirds * ((Longs)k << 52);
  if (kThirds % 2) head |= bits(x) & INT64_MIN;
  return {fromBits(head), power.first, t};
}

template <int kThirds>
inline Doubles powerOf(const Parts& p) {
  const auto& c = Power<kThirds>::kSeries;
  const Doubles t = p.t, t2 = t * t;
  const Doubles series =
      (c[0] + c[1] * t) + t2 * ((c[2] + c[3] * t) + t2 * ((c[4] + c[5] * t) + t2 * c[6]));
  return p.head + p.head * (p.tail + t * series);
}

// For subnormal numbers.
template <int kThirds>
double scaledPower(double x) {
  constexpr double kBack = kThirds == 1 ? 0x1p-18 : kThirds == -1 ? 0x1p18 : 0x1p-36;
  x *= 0x1p54;
  return powerOf<kThirds>(partsOf<kThirds>(splat(x)))[0] * kBack;
}

Outcome<double> cbrtCareful(double x) {
  if (isNan(x)) return {quieted(x)};
  if (isInfinite(x) || isZero(x)) return {x};
  return {scaledPower<1>(x)};
}
Outcome<double> invCbrtCareful(double x) {
  if (isNan(x)) return {x + x};  // raises "invalid" for a signalling one
  if (isInfinite(x)) return {copySign(0.0, x)};
  if (isZero(x)) return {copySign(kInfinity<double>, x), VecStatusSingularity};
  return {scaledPower<-1>(x)};
}
Outcome<double> pow2o3Careful(double x) {
  if (isNan(x)) return {quieted(x)};
  if (isInfinite(x)) return {kInfinity<double>};
  if (isZero(x)) return {x};
  if (isZero(flushedByMode(x))) return {0};
  return {scaledPower<2>(x)};
}

template <int kThirds, class Careful>
RUD_LOOP void loop(std::int32_t n, const double* a, double* r, const char* name, Careful careful) {
  const auto second = [](Doubles x, const Parts& parts, Doubles& y) {
    y = powerOf<kThirds>(parts);
    return outside(magnitude(x), 0x1p-1022, kInfinity<double>);
  };
  stagedUnary(n, a, r, name, partsOf<kThirds>, second, careful);
}

// ---- Single ----

template <int kThirds>
inline Doubles singlePower(const Parts& p) {
  const auto& c = Power<kThirds>::kSingleSeries;
  return p.head + p.head * (p.t * (c[0] + p.t * (c[1] + p.t * c[2])));
}

template <int kThirds>
Outcome<float> powerCareful(float x) {
  if (isNan(x)) return {quieted(x)};
  if (isZero(x)) return {copySign(kInfinity<float>, x), VecStatusSingularity};
  return {kThirds < 0 ? copySign(0.0f, x) : kThirds == 1 ? x : kInfinity<float>};
}

template <int kThirds>
RUD_LOOP void loop(std::int32_t n, const float* a, float* r, const char* name) {
  // A single 0 is taken as 2^-1023, whose positive powers become 0 again.
  const auto first = [](Floats x) {
    const int marked = setAside(x, beyond(x, kInfinity<float>) | (kThirds < 0 ? mask(x == 0) : 0));
    return std::pair{inHalves(x, partsOf<kThirds>), marked};
  };
  const auto second = [](Floats, const auto& halfway, Floats& y) {
    y = narrow(halfway.first, singlePower<kThirds>);
    return halfway.second;
  };
  stagedUnary(n, a, r, name, first, second, powerCareful<kThirds>);
}

void dCbrtKernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  loop<1>(n, a, r, "vdCbrt", cbrtCareful);
}
void dInvCbrtKernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  loop<-1>(n, a, r, "vdInvCbrt", invCbrtCareful);
}
void dPow2o3Kernel(std::int32_t n, const double* a, double* r) {
  const MxcsrScope control(Denormals::kept);
  loop<2>(n, a, r, "vdPow2o3", pow2o3Careful);
}
void sCbrtKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::kept);
  loop<1>(n, a, r, "vsCbrt");
}
void sInvCbrtKernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::kept);
  loop<-1>(n, a, r, "vsInvCbrt");
}
void sPow2o3Kernel(std::int32_t n, const float* a, float* r) {
  const MxcsrScope control(Denormals::fromMode);
  loop<2>(n, a, r, "vsPow2o3");
}

}  // namespace

RUD_UNARY(d, Cbrt, dCbrtKernel, 46.45f);
RUD_UNARY(s, Cbrt, sCbrtKernel, 18.91f);
RUD_UNARY(d, InvCbrt, dInvCbrtKernel, 36.12f);
RUD_UNARY(s, InvCbrt, sInvCbrtKernel, 18.3f);
RUD_UNARY(d, Pow2o3, dPow2o3Kernel, 44.21f);
RUD_UNARY(s, Pow2o3, sPow2o3Kernel, 16.19f);

}  // namespace rud
