// What element errors do to their surroundings: reports, status, errno.
#pragma once

#include <cerrno>
#include <functional>
#include <ostream>
#include <vector>

#include "include/rud/vecmath.h"
#include "tests/support/elements.h"

namespace rud {

// Records the reports of this thread for as long as it lives, and puts mode, callback and status
// back. The answer given to each report can be replaced. Of nested ones the innermost records.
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
  Reports* outer_;
};

// One element's result and the status reported for it. Results are equal when their bits are; NaNs
// are all alike.
template <class T>
struct Result {
  T value;
  std::int32_t status = VecStatusOk;

  bool operator==(const Result& other) const {
    return alike(value, other.value) && status == other.status;
  }
  friend std::ostream& operator<<(std::ostream& out, const Result& result) {
    return out << std::hexfloat << result.value << std::defaultfloat << " (" << result.value
               << "), status " << result.status;
  }
};

// What call(result) gives for one element.
template <class T, class Call>
Result<T> resultOf(Call call) {
  Reports reports;
  T result;
  call(&result);
  return {result, reports.list.empty() ? VecStatusOk : reports.list[0].code};
}

// run(_qordExp, 1.0), run(_qorzMul, {1, 2}, {3, 4}): the entry on an array of one element.
template <class T, class R>
Result<R> run(void (*entry)(std::int32_t, const T*, R*), std::type_identity_t<T> x) {
  return resultOf<R>([&](R* r) { entry(1, &x, r); });
}
template <class T>
Result<T> run(void (*entry)(std::int32_t, const T*, const T*, T*), std::type_identity_t<T> x,
              std::type_identity_t<T> y) {
  return resultOf<T>([&](T* r) { entry(1, &x, &y, r); });
}
template <class T>
Result<T> run(void (*entry)(std::int32_t, const T*, T, T*), std::type_identity_t<T> x,
              std::type_identity_t<T> y) {
  return resultOf<T>([&](T* r) { entry(1, &x, y, r); });
}

}  // namespace rud
