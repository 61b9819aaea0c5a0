// sqrt(a^2 + b^2): hypot.h has the formulas.
//
// Worst error measured: double 0.502 ulp, single 0.501 ulp.

#include "vecmath/real/hypot.h"

#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/kernel.h"
#include "vecmath/lanes/blocks.h"

namespace rud {
namespace {

// hypotFast returns a mask of the lanes it can't serve, and hypotCareful is the formula for those,
// one pair of numbers at a time.
RUD_LOOP void hypotLoop(std::int32_t n, const double* a, const double* b, double* r) {
  binaryBlocks(
      n, a, b, r, "vdHypot", [](Doubles a, Doubles b, Doubles& y) { return hypotFast(a, b, y); },
      hypotCareful);
}

RUD_LOOP void hypotLoop(std::int32_t n, const float* a, const float* b, float* r) {
  binaryBlocks(
      n, a, b, r, "vsHypot", [](Floats a, Floats b, Floats& y) { return hypotFast(a, b, y); },
      [](float a, float b) -> Outcome<float> {
        // Flagged lanes have an infinite or NaN result. Infinity wins over a NaN, and finite pairs
        // such as 3e38 and 3e38 give infinity too. magnitudeBits drops the sign a NaN may bring.
        return {fromBits<float>(magnitudeBits(infiniteHypot(a, b)))};
      });
}

void dHypotKernel(std::int32_t n, const double* a, const double* b, double* r) {
  const MxcsrScope control(Denormals::kept);
  hypotLoop(n, a, b, r);
}
void sHypotKernel(std::int32_t n, const float* a, const float* b, float* r) {
  // Subnormal numbers matter only in the conversions: even 2^-149 squared is 2^-298, a normal
  // double.
  const MxcsrScope control(Denormals::fromMode);
  hypotLoop(n, a, b, r);
}

}  // namespace

RUD_BINARY(d, Hypot, dHypotKernel, 58.02f);
RUD_BINARY(s, Hypot, sHypotKernel, 24.95f);

}  // namespace rud
