// A generator that plays given uniform numbers, for the tests of what is drawn from them.
#pragma once

#include <cstdint>
#include <vector>

#include "include/rud/random.h"

namespace rud {

// A stream that delivers u[0], u[1], ... (on [0, 1), moved to the interval asked for), then repeats
// the last ones forever. Only one plays at a time.
class Script {
 public:
  explicit Script(std::vector<double> u);
  ~Script();
  Script(const Script&) = delete;
  Script& operator=(const Script&) = delete;

  operator StreamState*() const { return stream_; }

  std::vector<double> u;
  std::size_t next = 0;                // the number to deliver next
  std::vector<std::int32_t> requests;  // sizes, in order
  int failingRequest = -1;             // this one returns kFailure and delivers nothing

  static constexpr std::int32_t kFailure = -77;

 private:
  StreamState* stream_ = nullptr;
};

}  // namespace rud
