// Two recurrences of order 3, modulo m1 and m2, whose difference is the output.
//
// Each value hangs on the one before. So a long request is cut into eight pieces that run side by
// side, two to a register; the state at the start of each piece comes from the one before by a
// power of the step matrix.

#include <emmintrin.h>

#include "random/generators/chunked.h"
#include "random/generators/uniform.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

// Generates random words, and numbers converted from them, by two recurrences, each kept as its
// last three values. The init function seeds them or moves them ahead by a matrix power. draw
// passes each request to produce, which sends every full 1024 words through producePieces and the
// rest through next. Both routes give the same words in the same order and leave the same state.
// Every stored value must stay below its modulus, since next subtracts it from that modulus.
struct Mrg32k3aState {
  StreamState header;
  std::uint32_t x1[3];  // oldest value first
  std::uint32_t x2[3];
};
static_assert(sizeof(Mrg32k3aState) == 40);

constexpr std::uint32_t kM1 = 4294967087, kM2 = 4294944443;
constexpr std::uint32_t kFold1 = 209, kFold2 = 22853;  // 2^32 modulo each
// x1 = kA12 * (one but newest) - kA13 * oldest, x2 = kA21 * newest - kA23 * oldest
constexpr std::uint32_t kA12 = 1403580, kA13 = 810728, kA21 = 527612, kA23 = 1370589;
constexpr double kUnit = 0x1.000000d10000bp-32;  // 1 / m1

struct Matrix {
  std::uint32_t row[3][3];
};

// The bottom row makes the new value, the others shift. Entries are unsigned, so a negative
// coefficient is stored as its complement: -810728 becomes 4294156359 modulo m1.
constexpr Matrix kStep1 = {{{0, 1, 0}, {0, 0, 1}, {kM1 - kA13, kA12, 0}}};
constexpr Matrix kStep2 = {{{0, 1, 0}, {0, 0, 1}, {kM2 - kA23, 0, kA21}}};

constexpr std::uint32_t dot(const std::uint32_t* row, const std::uint32_t* v, std::uint32_t m) {
  std::uint64_t sum = 0;
  // A product of two factors below 2^32 fits 64 bits, but a sum of three may not, so each term is
  // reduced before it is added.
  for (int i = 0; i < 3; ++i) sum = (sum + std::uint64_t{row[i]} * v[i] % m) % m;
  return static_cast<std::uint32_t>(sum);
}

constexpr Matrix product(const Matrix& a, const Matrix& b, std::uint32_t m) {
  Matrix c{};
  for (int j = 0; j < 3; ++j) {
    const std::uint32_t column[3] = {b.row[0][j], b.row[1][j], b.row[2][j]};
    for (int i = 0; i < 3; ++i) c.row[i][j] = dot(a.row[i], column, m);
  }
  return c;
}

// Squares once per bit of the exponent, so a 64-bit count takes at most 64 rounds. Exponent 0
// gives the identity.
constexpr Matrix raised(Matrix a, std::uint64_t exponent, std::uint32_t m) {
  Matrix result = {{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
  for (; exponent; exponent >>= 1) {
    if (exponent & 1) result = product(a, result, m);
    a = product(a, a, m);
  }
  return result;
}

constexpr void apply(const Matrix& a, std::uint32_t* v, std::uint32_t m) {
  const std::uint32_t old[3] = {v[0], v[1], v[2]};
  for (int i = 0; i < 3; ++i) v[i] = dot(a.row[i], old, m);
}

std::uint32_t next(Mrg32k3aState& s) {
  const auto p1 = static_cast<std::uint32_t>(
      (std::uint64_t{kA12} * s.x1[1] + std::uint64_t{kA13} * (kM1 - s.x1[0])) % kM1);
  const auto p2 = static_cast<std::uint32_t>(
      (std::uint64_t{kA21} * s.x2[2] + std::uint64_t{kA23} * (kM2 - s.x2[0])) % kM2);
  s.x1[0] = s.x1[1], s.x1[1] = s.x1[2], s.x1[2] = p1;
  s.x2[0] = s.x2[1], s.x2[1] = s.x2[2], s.x2[2] = p2;
  // The output lies in 0 to m1 - 1: p1 = 5 and p2 = 7 give 4294967085.
  return p1 >= p2 ? p1 - p2 : p1 - p2 + kM1;
}

// ---- The same over two 64-bit lanes ----

__m128i both(std::uint32_t value) { return _mm_set1_epi64x(value); }

// v modulo 2^32 - fold, for v below 2^33.
__m128i reduce(__m128i v, std::uint32_t fold) {
  // above is 1 once v reaches the modulus; adding fold and dropping bit 32 then subtracts the
  // modulus. For m1, v = 4294967090 plus 209 is 2^32 + 3, so 3 remains.
  const __m128i above = _mm_srli_epi64(_mm_add_epi64(v, both(fold)), 32);
  return _mm_and_si128(_mm_add_epi64(v, _mm_mul_epu32(above, both(fold))), both(0xFFFFFFFF));
}
// Brings a value down by some 32 bits without changing its residue.
__m128i folded(__m128i v, std::uint32_t fold) {
  return _mm_add_epi64(_mm_mul_epu32(_mm_srli_epi64(v, 32), both(fold)),
                       _mm_and_si128(v, both(0xFFFFFFFF)));
}

struct Lanes {
  __m128i x1[3], x2[3];

  __m128i next() {
    const __m128i v1 = _mm_add_epi64(_mm_mul_epu32(both(kA12), x1[1]),
                                     _mm_mul_epu32(both(kA13), _mm_sub_epi64(both(kM1), x1[0])));
    const __m128i v2 = _mm_add_epi64(_mm_mul_epu32(both(kA21), x2[2]),
                                     _mm_mul_epu32(both(kA23), _mm_sub_epi64(both(kM2), x2[0])));
    // v1 is below 2^54, so one fold leaves less than 2^32 + 2^29. The larger fold of m2 leaves up
    // to about 2^36, so v2 needs a second one before reduce may take it.
    const __m128i p1 = reduce(folded(v1, kFold1), kFold1);
    const __m128i p2 = reduce(folded(folded(v2, kFold2), kFold2), kFold2);
    x1[0] = x1[1], x1[1] = x1[2], x1[2] = p1;
    x2[0] = x2[1], x2[1] = x2[2], x2[2] = p2;
    const __m128i difference = _mm_sub_epi64(p1, p2);
    // Bit 63 is set just where p1 < p2, so m1 is added in those lanes alone.
    return _mm_add_epi64(difference, _mm_mul_epu32(_mm_srli_epi64(difference, 63), both(kM1)));
  }
};

constexpr int kPieces = 8, kPiece = 128;
constexpr Matrix kJump1 = raised(kStep1, kPiece, kM1), kJump2 = raised(kStep2, kPiece, kM2);

void producePieces(Mrg32k3aState& state, std::uint32_t* r) {
  Lanes lanes[kPieces / 2];
  alignas(16) std::uint64_t pair[2];
  // Each register takes two neighbouring pieces, the earlier one in the lower lane. state moves
  // 256 steps a turn and so ends 1024 steps ahead, where the next request starts.
  for (Lanes& lane : lanes) {
    Mrg32k3aState second = state;
    apply(kJump1, second.x1, kM1);
    apply(kJump2, second.x2, kM2);
    for (int i = 0; i < 3; ++i) {
      lane.x1[i] = _mm_set_epi64x(second.x1[i], state.x1[i]);
      lane.x2[i] = _mm_set_epi64x(second.x2[i], state.x2[i]);
    }
    state = second;
    apply(kJump1, state.x1, kM1);
    apply(kJump2, state.x2, kM2);
  }
  for (int i = 0; i < kPiece; ++i) {
    for (int l = 0; l < kPieces / 2; ++l) {
      _mm_store_si128(reinterpret_cast<__m128i*>(pair), lanes[l].next());
      // Pieces lie 128 words apart, so that the array reads as one sequence: l = 1 fills r[256 +
      // i] and r[384 + i].
      r[2 * l * kPiece + i] = static_cast<std::uint32_t>(pair[0]);
      r[(2 * l + 1) * kPiece + i] = static_cast<std::uint32_t>(pair[1]);
    }
  }
}

void produce(Mrg32k3aState& state, std::ptrdiff_t n, std::uint32_t* r) {
  // 2500 words take two rounds of 1024 and 452 single steps. With n zero or negative neither loop
  // runs.
  for (; n >= kPieces * kPiece; n -= kPieces * kPiece, r += kPieces * kPiece)
    producePieces(state, r);
  for (std::ptrdiff_t i = 0; i < n; ++i) r[i] = next(state);
}

template <class T>
std::int32_t draw(StreamState* stream, std::int32_t n, T* r, double a, double b) {
  auto& state = *reinterpret_cast<Mrg32k3aState*>(stream);
  inChunks(
      n, r, [&](std::ptrdiff_t count, std::uint32_t* words) { produce(state, count, words); },
      FromLow(a, b, kUnit));
  return RngStatusOk;
}

void seedComponent(std::uint32_t* x, std::int32_t n, const std::uint32_t* params, std::uint32_t m) {
  for (int i = 0; i < 3; ++i) {
    // Words not given count as 1, and n may be negative here. One subtraction is enough, as any
    // 32-bit value is below twice the modulus.
    x[i] = i < n ? params[i] : 1;
    if (x[i] >= m) x[i] -= m;
  }
  // From three zeros the recurrence would yield zeros for ever.
  if (!(x[0] | x[1] | x[2])) x[0] = 1;
}

std::int32_t draw(StreamState* stream, std::int32_t n, std::uint32_t* r) {
  produce(*reinterpret_cast<Mrg32k3aState*>(stream), n, r);
  return RngStatusOk;
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t __nepBRngMRG32K3AInitStream(int32_t method, StreamState* stream, int32_t n,
                                    const uint32_t* params) {
  auto* state = reinterpret_cast<Mrg32k3aState*>(stream);
  return initialise(
      method,
      [&] {
        seedComponent(state->x1, n, params, kM1);
        seedComponent(state->x2, n - 3, params + 3, kM2);
        return RngStatusOk;
      },
      [] { return RngStatusNoLeapfrog; },
      [&] {
        apply(raised(kStep1, skipCount(params), kM1), state->x1, kM1);
        apply(raised(kStep2, skipCount(params), kM2), state->x2, kM2);
        return RngStatusOk;
      });
}

RUD_GENERATOR_OUTPUTS(MRG32K3A, draw);
