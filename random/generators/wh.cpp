// A family of combined generators: four components x <- a x mod m with moduli below 2^24, whose
// fractions x/m are added modulo 1.
//
// Products stay below 2^48, so that doubles hold them exactly. Four consecutive outputs run side by
// side, each a^4 times the one before it in its place.

#include "random/generators/modular.h"
#include "random/streams/stream.h"
#include "vecmath/lanes/lanes.h"

namespace rud {
namespace {

#include "tables/wh.inc"

struct WhState {
  StreamState header;
  std::uint32_t x[4];  // the next output is computed from these
  std::uint32_t a[4];
};
static_assert(sizeof(WhState) == 48);

constexpr int kComponents = 4, kAtOnce = 4;

// A whole number near x, whatever the rounding mode, for x below 2^51.
Doubles whole(Doubles x) { return (x + 0x1.8p52) - 0x1.8p52; }

// x[j][l] is component j of output l; two outputs share a register.
union Outputs {
  Doubles lanes[kComponents][kAtOnce / 2];
  double x[kComponents][kAtOnce];
};

// Calls take(outputs, count) for each four outputs. The last call has fewer.
template <class Take>
void produce(WhState* state, std::ptrdiff_t n, Take take) {
  const std::uint32_t* moduli = RngWhModuli[setOf(&state->header)];
  Outputs outputs;
  Doubles a4[kComponents], m[kComponents], inverse[kComponents];
  for (int j = 0; j < kComponents; ++j) {
    std::uint32_t factor = 1;
    for (int l = 0; l < kAtOnce; ++l) {
      outputs.x[j][l] = timesMod(factor, state->x[j], moduli[j]);
      factor = timesMod(factor, state->a[j], moduli[j]);
    }
    a4[j] = Doubles{} + factor;
    m[j] = Doubles{} + moduli[j];
    inverse[j] = 1 / m[j];
  }
  for (; n >= kAtOnce; n -= kAtOnce) {
    take(outputs, kAtOnce);
    for (int j = 0; j < kComponents; ++j) {
      for (Doubles& x : outputs.lanes[j]) {
        const Doubles product = a4[j] * x;
        const Doubles rest = product - whole(product * inverse[j]) * m[j];
        const Doubles positive = rest + where(rest < 0, m[j]);
        x = positive - where(positive >= m[j], m[j]);
      }
    }
  }
  take(outputs, n);
  for (int j = 0; j < kComponents; ++j) {
    state->x[j] = static_cast<std::uint32_t>(outputs.x[j][n]);
  }
}

template <class T>
std::int32_t draw(StreamState* stream, std::int32_t n, T* r, double a, double b) {
  if (n <= 0) return RngStatusOk;
  const double* inverse = RngWhReciprocals[setOf(stream)];
  const double width = b - a;
  produce(reinterpret_cast<WhState*>(stream), n, [&](const Outputs& outputs, std::ptrdiff_t count) {
    const auto& x = outputs.lanes;
    alignas(16) double results[kAtOnce];
    for (int l = 0; l < kAtOnce / 2; ++l) {
      const Doubles sum =
          x[0][l] * inverse[0] + x[1][l] * inverse[1] + x[2][l] * inverse[2] + x[3][l] * inverse[3];
      const Doubles near = whole(sum);
      const Doubles fraction = sum - (near - where(sum < near, Doubles{} + 1.0));
      store(results + 2 * l, fraction * width + a);
    }
    for (std::ptrdiff_t l = 0; l < count; ++l) *r++ = static_cast<T>(results[l]);
  });
  return RngStatusOk;
}

// Four words an output, the components.
std::int32_t draw(StreamState* stream, std::int32_t n, std::uint32_t* r) {
  if (n <= 0) return RngStatusOk;
  produce(reinterpret_cast<WhState*>(stream), n, [&](const Outputs& outputs, std::ptrdiff_t count) {
    for (std::ptrdiff_t l = 0; l < count; ++l) {
      for (const auto& x : outputs.x) *r++ = static_cast<std::uint32_t>(x[l]);
    }
  });
  return RngStatusOk;
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t __nepBRngWHInitStream(int32_t method, StreamState* stream, int32_t n,
                              const uint32_t* params) {
  auto* state = reinterpret_cast<WhState*>(stream);
  const std::int32_t set = setOf(stream);
  const std::uint32_t* moduli = RngWhModuli[set];
  const auto advance = [&](std::uint64_t steps) {
    for (int j = 0; j < kComponents; ++j) {
      const std::uint32_t m = moduli[j];
      state->x[j] = timesMod(__nepiPowMod(state->a[j], steps, m), state->x[j], m);
    }
  };
  return initialise(
      method,
      [&] {
        for (int j = 0; j < kComponents; ++j) {
          const std::uint32_t x = j < n ? params[j] % moduli[j] : 1;
          state->x[j] = x ? x : 1;
          state->a[j] = RngWhMultipliers[set][j];
        }
        return RngStatusOk;
      },
      [&] {
        advance(params[0]);
        for (int j = 0; j < kComponents; ++j) {
          state->a[j] = __nepiPowMod(state->a[j], static_cast<std::int64_t>(n), moduli[j]);
        }
        return RngStatusOk;
      },
      [&] {
        advance(skipCount(params));
        return RngStatusOk;
      });
}

RUD_GENERATOR_OUTPUTS(WH, draw);
