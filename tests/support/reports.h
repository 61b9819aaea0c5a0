// What element errors do to their surroundings: reports, status, errno.
#pragma once

#include <cerrno>
#include <functional>
#include <ostream>
#include <vector>

#include "include/rud/vecmath.h"
#include "vecmath/lanes/bits.h"

namespace rud {

// Records the reports of this thread for as long as it lives, and puts mode, callback and status
// back. The answer given to each report can be replaced.
class Reports {
 public:
  using Answer = std::function<std::int32_t(ErrorContext&)>;

  explicit Reports(Answer answer = [](ErrorContext&) { return 0; });
  ~Reports();

  std::vector<ErrorContext> list;

 private:
  static std::int32_t record(ErrorContext* context);

  static thread_local Reports* current_;
  Answer answer_;
  std::uint32_t mode_;
  VecErrorCallback callback_;
};

// One element's result and the status reported for it. Results are equal when their bits are; NaNs
// are all alike.
template <class T>
struct Result {
  T value;
  std::int32_t status = VecStatusOk;

  bool operator==(const Result& other) const {
    const bool same = isNan(value) ? isNan(other.value) : bits(value) == bits(other.value);
    return same && status == other.status;
  }
  friend std::ostream& operator<<(std::ostream& out, const Result& result) {
    return out << std::hexfloat << result.value << std::defaultfloat << " (" << result.value
               << "), status " << result.status;
  }
};

// run(_qordExp, 1.0): the entry on an array of one element.
template <class T>
Result<T> run(void (*entry)(std::int32_t, const T*, T*), std::type_identity_t<T> x) {
  Reports reports;
  T result;
  entry(1, &x, &result);
  return {result, reports.list.empty() ? VecStatusOk : reports.list[0].code};
}
template <class T>
Result<T> run(void (*entry)(std::int32_t, const T*, const T*, T*), std::type_identity_t<T> x,
              std::type_identity_t<T> y) {
  Reports reports;
  T result;
  entry(1, &x, &y, &result);
  return {result, reports.list.empty() ? VecStatusOk : reports.list[0].code};
}

}  // namespace rud
