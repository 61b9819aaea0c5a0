#include "tests/support/reports.h"

#include <utility>

namespace rud {

thread_local Reports* Reports::current_ = nullptr;

Reports::Reports(Answer answer)
    : answer_(std::move(answer)),
      mode_(rud_qor_kernel_GetMode()),
      callback_(rud_qor_kernel_SetErrorCallBack(record)),
      outer_(std::exchange(current_, this)) {}

Reports::~Reports() {
  rud_qor_kernel_SetErrorCallBack(callback_);
  // A mode without a denormal field can't be set again; to keep subnormal numbers is the same.
  rud_qor_kernel_SetMode(mode_ & VecModeDenormalMask ? mode_ : mode_ | VecModeDenormalsKept);
  rud_qor_kernel_ClearErrStatus();
  current_ = outer_;
}

std::int32_t Reports::record(ErrorContext* context) {
  current_->list.push_back(*context);
  return current_->answer_(*context);
}

}  // namespace rud
