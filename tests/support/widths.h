// The library at a narrower width than the processor allows. For programs that are linked with its
// objects: the shared library doesn't show the choice.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/processor.h"

namespace rud {

// Those that this processor has, 16 first.
inline std::vector<int> widths() {
  std::vector<int> all;
  for (int bytes = 16; bytes <= vectorBytes; bytes *= 2) all.push_back(bytes);
  return all;
}

// All threads work with registers of at most so many bytes for as long as this lives.
class LimitedWidth {
 public:
  explicit LimitedWidth(int bytes)
      : before_(std::exchange(vectorBytes, std::min(bytes, vectorBytes))) {}
  ~LimitedWidth() { vectorBytes = before_; }

 private:
  int before_;
};

}  // namespace rud
