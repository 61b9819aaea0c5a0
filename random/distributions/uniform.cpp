// Numbers straight from a stream's generator. All other laws draw through these.

#include <algorithm>

#include "random/distributions/frame.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

// Raw outputs are asked for in blocks of at most this many; the sequence doesn't depend on it.
constexpr std::int64_t kMostWords = 1 << 30;

template <class T>
std::int32_t clamped(std::int32_t method, std::int32_t status, std::int32_t n, T* r, T a, T b) {
  if (status < 0 || !(method & RngClampToRange)) return status;
  for (std::ptrdiff_t i = 0; i < n; ++i) {
    const T low = r[i] < a ? a : r[i];  // a NaN stays one
    r[i] = low > b ? b : low;
  }
  return status;
}

// How a generator gives uniform words.
enum class Words {
  none,
  direct,  // one an output
  from59,  // bits 27 to 58 of an output of 59 bits
};

Words wordsOf(const StreamState* stream) {
  std::int32_t row, set;
  if (__nepGetBrngBaseOffset(static_cast<std::int32_t>(stream->brngId), &row, &set) == __RegBrngs) {
    return row == RngLegacyIdMcg59 ? Words::from59 : Words::none;
  }
  switch ((row + 1) << 20) {
    case RngIdMcg59:
      return Words::from59;
    case RngIdMt19937:
    case RngIdMt2203:
    case RngIdSfmt19937:
    case RngIdTrng:
    case RngIdArs5:
    case RngIdPhilox4x32x10:
      return Words::direct;
    default:
      return Words::none;
  }
}

// n uniform words of 32 bits.
std::int32_t drawWords(StreamState* stream, std::int64_t n, std::uint32_t* r) {
  const Words kind = wordsOf(stream);
  if (kind == Words::none) return RngStatusNoWordOutput;
  const auto draw = rowOf(stream).iBRng;
  constexpr std::int64_t kBlock = 2048;
  alignas(16) std::uint32_t outputs[2 * kBlock];
  const std::int64_t most = kind == Words::direct ? kMostWords : kBlock;
  // Always at least one call: a generator that cannot deliver says so, also for nothing.
  for (;;) {
    const auto count = static_cast<std::int32_t>(std::clamp<std::int64_t>(n, 0, most));
    const std::int32_t status = draw(stream, count, kind == Words::direct ? r : outputs);
    if (status < 0) return status;
    if (kind == Words::from59) {
      for (std::int32_t i = 0; i < count; ++i) {
        r[i] = outputs[2 * i] >> 27 | outputs[2 * i + 1] << 5;
      }
    }
    n -= count;
    r += count;
    if (n <= 0) return status;
  }
}

}  // namespace
}  // namespace rud

using namespace rud;

int32_t _nepdRngUniform(int32_t method, StreamState* stream, int32_t n, double* r, double a,
                        double b) {
  return clamped(method, rowOf(stream).dBRng(stream, n, r, a, b), n, r, a, b);
}
int32_t _nepsRngUniform(int32_t method, StreamState* stream, int32_t n, float* r, float a,
                        float b) {
  return clamped(method, rowOf(stream).sBRng(stream, n, r, a, b), n, r, a, b);
}

int32_t _nepiRngUniform(int32_t, StreamState* stream, int32_t n, int32_t* r, int32_t a, int32_t b) {
  constexpr std::int32_t kBlock = 1024;
  double u[kBlock];
  std::int32_t status = RngStatusOk;
  const std::int32_t last = b == INT32_MIN ? b : b - 1;  // a generator may round up to b
  for (std::int32_t count; n > 0; n -= count, r += count) {
    count = std::min(n, kBlock);
    status = _nepdRngUniform(0, stream, count, u, a, b);
    if (status < 0) break;
    for (std::int32_t i = 0; i < count; ++i) r[i] = std::min(truncI32(__nepdFloor(u[i])), last);
  }
  return status;
}

int32_t _nepiRngUniformBits(int32_t, StreamState* stream, int32_t n, uint32_t* r) {
  return rowOf(stream).iBRng(stream, n, r);
}
int32_t _nepiRngUniformBits32(int32_t, StreamState* stream, int32_t n, uint32_t* r) {
  return drawWords(stream, n, r);
}
int32_t _nepiRngUniformBits64(int32_t, StreamState* stream, int32_t n, uint64_t* r) {
  return drawWords(stream, std::int64_t{2} * n, reinterpret_cast<std::uint32_t*>(r));
}
