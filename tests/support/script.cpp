/*
 * Feeds chosen uniform numbers to code that draws from a stream, by registering a generator of its
 * own. The generator's functions ignore the stream state and find the live script through a
 * file-wide pointer, set before the stream is opened and cleared after it is deleted. One shared
 * routine logs, fails or fills each request.
 */
#include "tests/support/script.h"

#include <algorithm>

namespace rud {
namespace {

Script* playing = nullptr;

template <class T, class Convert>
std::int32_t play(std::int32_t n, T* r, Convert convert) {
  Script& script = *playing;
  script.requests.push_back(n);
  // The request is already logged, so failingRequest counts from 0. A failed request leaves next
  // alone.
  if (static_cast<int>(script.requests.size()) - 1 == script.failingRequest)
    return Script::kFailure;
  for (std::int32_t i = 0; i < n; ++i, ++script.next) {
    // Past the end the last numbers come again, at most 64 of them.
    const std::size_t size = script.u.size(), tail = std::min<std::size_t>(size, 64);
    // With 100 numbers the tail is 64: next = 100 reads u[36], 163 reads u[99], 164 reads u[36]
    // again.
    const std::size_t at =
        script.next < size ? script.next : size - tail + (script.next - size) % tail;
    r[i] = convert(script.u[at]);
  }
  return RngStatusOk;
}

std::int32_t scriptId() {
  // Registered once, on first use; later scripts share the id.
  static const std::int32_t id = [] {
    const BrngProperties properties = {
        sizeof(StreamState),
        1,
        1,
        4,
        32,
        [](std::int32_t, StreamState*, std::int32_t, const std::uint32_t*) -> std::int32_t {
          return 0;
        },
        [](StreamState*, std::int32_t n, float* r, float a, float b) {
          return play(n, r, [=](double u) { return static_cast<float>(u) * (b - a) + a; });
        },
        [](StreamState*, std::int32_t n, double* r, double a, double b) {
          return play(n, r, [=](double u) { return u * (b - a) + a; });
        },
        [](StreamState*, std::int32_t n, std::uint32_t* r) {
          return play(n, r, [](double u) { return static_cast<std::uint32_t>(u * 0x1p32); });
        },
    };
    return __nepRegisterBrng(&properties);
  }();
  return id;
}

}  // namespace

Script::Script(std::vector<double> numbers) : u(std::move(numbers)) {
  playing = this;
  __nepNewStreamEx(&stream_, scriptId(), 0, nullptr);
}

Script::~Script() {
  __nepDeleteStream(&stream_);
  playing = nullptr;
}

}  // namespace rud
