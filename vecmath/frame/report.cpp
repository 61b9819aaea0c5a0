/*
 * Records what went wrong with an element of a vector call and passes it on in the ways the
 * thread's mode selects. ReportError stores the status, copies the element into an ErrorContext as
 * doubles and offers that to the callback. Unless the callback claims the case, errno and standard
 * error follow, and the results are written back from the context. The exported functions below
 * work on the same thread record, so a status or callback set in one thread does not show in
 * another.
 */
#include "vecmath/frame/report.h"

#include <algorithm>
#include <cstring>

#include "core/services.h"
#include "platform/errno.h"
#include "vecmath/frame/fpcontrol.h"
#include "vecmath/frame/state.h"

namespace rud {
namespace {

// The two masks are tested apart. When a mode has bits in both, the callback comes first and can
// keep the errno and printed report from happening.
constexpr std::uint32_t VecModeErrorReportMask = 0x0F00;
constexpr std::uint32_t VecModeErrorCallbackMask = 0xF000;

// On Linux these are the numbers of EACCES, EFAULT, EINVAL, EDOM and ERANGE; DefaultErrorReport
// stores them through errnoAccessor.
enum {
  VecErrnoAccess = 13,
  VecErrnoFault = 14,
  VecErrnoInvalid = 22,
  VecErrnoDomain = 33,
  VecErrnoRange = 34,
};

struct StatusRow {
  int error;
  int message;
};

// Singularity, overflow and underflow share the range error and differ in their message alone. An
// unknown code still gets an error and a message, through the default row.
StatusRow rowOf(std::int32_t code) {
  switch (code) {
    case VecStatusOk:
      return {0, 0};
    case VecStatusDomain:
      return {VecErrnoDomain, VecMessageDomain};
    case VecStatusSingularity:
      return {VecErrnoRange, VecMessageSingularity};
    case VecStatusOverflow:
      return {VecErrnoRange, VecMessageOverflow};
    case VecStatusUnderflow:
      return {VecErrnoRange, VecMessageUnderflow};
    case VecStatusBadArgument:
      return {VecErrnoInvalid, VecMessageBadArgument};
    case VecStatusAccessError:
      return {VecErrnoAccess, VecMessageAccessError};
    default:
      return {VecErrnoFault, VecMessageOtherStatus};
  }
}

// A bad argument or an access error ends after one line, because ReportError leaves the values at
// 0 for them. The other codes go on to the lines of values.
void printReport(const ErrorContext& context) {
  const char* name = context.functionName;
  const int message = rowOf(context.code).message;
  switch (context.code) {
    case VecStatusOk:
      return;
    case VecStatusAccessError:
      // The third argument counts those that follow it, here and in the other calls, so it must
      // change along with them.
      return rud_serv_print(1, message, 1, name);
    case VecStatusBadArgument:
      return rud_serv_print(1, message, 2, name, context.index);
  }
  rud_serv_print(1, message, 1, name);
  // A function of one argument gives it twice, and the second line would say nothing new.
  const bool twoArguments = context.arg2 != context.arg1 && context.arg2 != 0;
  const bool twoResults = context.res2 != context.res1 && context.res2 != 0;
  // Each of the four cases has messages of its own: 742 on, 744 on, 747 on and 750 on.
  int line =
      VecMessageValueLines + (twoArguments ? 5 : 0) + (twoResults ? twoArguments ? 3 : 2 : 0);
  // Every call moves on to the next message, so the calls below must keep the order of arguments
  // before results. One argument and two results start at 742 + 2 = 744 and end at 746; two of
  // each start at 742 + 5 + 3 = 750 and end at 753.
  const auto print = [&](double value) { rud_serv_print(1, line++, 2, context.index, value); };
  print(context.arg1);
  if (twoArguments) print(context.arg2);
  print(context.res1);
  if (twoResults) print(context.res2);
}

void DefaultErrorReport(const ErrorContext& context) {
  const std::uint32_t mode = rud_qor_kernel_GetMode();
  if (mode & ERRMODE_ERRNO) *errnoAccessor() = rowOf(context.code).error;
  if (mode & ERRMODE_STDERR) printReport(context);
}

// Cuts a name that is too long, keeping one byte for the closing 0. The name must not be null, as
// strlen reads it.
void CopyFunctionName(const char* name, ErrorContext& context) {
  const std::size_t length = std::min(std::strlen(name), sizeof context.functionName - 1);
  std::memcpy(context.functionName, name, length);
  context.functionName[length] = 0;
  context.functionNameLength = static_cast<std::int32_t>(length);
}

// Conversions between float and double. A kernel may run with subnormals flushed; a result that is
// one must pass unharmed all the same.
template <class T>
RUD_LOOP void widen(const T& element, double& re, double&) {
  // The imaginary part is left alone; it reads 0 because ReportError clears the context first.
  re = element;
}
// For a complex element both templates fit, and the constraint makes this one win.
template <AnyComplex C>
RUD_LOOP void widen(const C& element, double& re, double& im) {
  re = element.re;
  im = element.im;
}
template <class T>
RUD_LOOP void narrow(double re, double, T& element) {
  // The scope in ReportError sets rounding to nearest, so a float that was widened and not changed
  // since comes back exactly.
  element = static_cast<T>(re);
}
template <AnyComplex C>
RUD_LOOP void narrow(double re, double im, C& element) {
  element = {static_cast<PartOf<C>>(re), static_cast<PartOf<C>>(im)};
}

}  // namespace

template <class T>
void ReportError(std::int32_t code, std::int32_t index, const T* a1, const T* a2, T* r1, T* r2,
                 const char* name) {
  ThreadState* state = GetThreadState();
  // Stored before the mode is looked at, so the status is kept even when errors are otherwise
  // ignored.
  state->status = code;
  if ((rud_qor_kernel_GetMode() & VecModeErrorMask) == ERRMODE_IGNORE) return;

  ErrorContext context = {};
  context.code = code;
  context.index = index;
  if (state->inputVectorPointer) {
    // The arrays are the caller's and may lie anywhere: a distance in bytes, not of elements.
    const auto distance = reinterpret_cast<std::intptr_t>(a1) -
                          reinterpret_cast<std::intptr_t>(state->inputVectorPointer);
    // If a1 lies 64 bytes past the input pointer and T is double, 8 is added, and index 3 is
    // reported as 11. The signed size matters: an a1 before the pointer must give a negative
    // shift. The reads and writes below still use the plain index.
    context.index += static_cast<std::int32_t>(distance / static_cast<std::intptr_t>(sizeof(T)));
  }
  CopyFunctionName(name, context);

  // For these two codes no element is read or written; a1 serves for its address at most.
  const bool hasElement = code != VecStatusBadArgument && code != VecStatusAccessError;
  if (hasElement) {
    // The block ends before the callback runs, so the callback sees the control that was in force
    // at the call.
    const MxcsrScope control(Denormals::kept);
    widen(a1[index], context.arg1, context.arg1Im);
    widen(a2[index], context.arg2, context.arg2Im);
    widen(r1[index], context.res1, context.res1Im);
    widen(r2[index], context.res2, context.res2Im);
  }
  if ((rud_qor_kernel_GetMode() & VecModeErrorCallbackMask) && state->errorCallback) {
    // A nonzero return skips the write-back too, so results replaced in the context reach the
    // arrays only when the callback returns 0.
    if (state->errorCallback(&context) != 0) return;
  }
  if (rud_qor_kernel_GetMode() & VecModeErrorReportMask) DefaultErrorReport(context);
  if (hasElement) {
    // The first result comes last: it stands when both are the same array.
    const MxcsrScope control(Denormals::kept);
    narrow(context.res2, context.res2Im, r2[index]);
    narrow(context.res1, context.res1Im, r1[index]);
  }
}

// The template's body is in this source alone, so an element type without an instance here would
// fail at link time.
#define RUD_REPORT_ERROR(T) \
  template void ReportError<T>(std::int32_t, std::int32_t, const T*, const T*, T*, T*, const char*);
RUD_REPORT_ERROR(float)
RUD_REPORT_ERROR(double)
RUD_REPORT_ERROR(Complex<float>)
RUD_REPORT_ERROR(Complex<double>)

// Setting a callback turns callback reports on, clearing it turns them off. The mode is read first:
// a new thread's still has to come from the environment.
static VecErrorCallback SetErrorCallBackImpl(VecErrorCallback callback) {
  const std::uint32_t mode = rud_qor_kernel_GetMode();
  ThreadState* state = GetThreadState();
  // Changes the callback bit alone. SetMode would replace the whole error field and lose the errno
  // and printing bits.
  state->mode = callback ? mode | ERRMODE_CALLBACK : mode & ~ERRMODE_CALLBACK;
  const VecErrorCallback old = state->errorCallback;
  state->errorCallback = callback;
  return old;
}

}  // namespace rud

int32_t rud_qor_kernel_SetErrStatus(int32_t status) {
  std::int32_t& held = rud::GetThreadState()->status;
  const std::int32_t old = held;
  held = status;
  return old;
}
int32_t rud_qor_kernel_GetErrStatus() { return rud::GetThreadState()->status; }
// Hands back the status it clears, so one call both reads and resets it.
int32_t rud_qor_kernel_ClearErrStatus() { return rud_qor_kernel_SetErrStatus(VecStatusOk); }

VecErrorCallback rud_qor_kernel_SetErrorCallBack(VecErrorCallback callback) {
  return rud::SetErrorCallBackImpl(callback);
}
VecErrorCallback rud_qor_kernel_GetErrorCallBack() { return rud::GetThreadState()->errorCallback; }
VecErrorCallback rud_qor_kernel_ClearErrorCallBack() { return rud::SetErrorCallBackImpl(nullptr); }

// The short names are second names of the same functions.
int32_t _qorSetErrStatus(int32_t) __attribute__((alias("rud_qor_kernel_SetErrStatus")));
// An alias must name a symbol defined in the same translation unit, so these have to stay in the
// source of their functions.
int32_t _qorGetErrStatus() __attribute__((alias("rud_qor_kernel_GetErrStatus")));
int32_t _qorClearErrStatus() __attribute__((alias("rud_qor_kernel_ClearErrStatus")));
VecErrorCallback _qorSetErrorCallBack(VecErrorCallback)
    __attribute__((alias("rud_qor_kernel_SetErrorCallBack")));
VecErrorCallback _qorGetErrorCallBack() __attribute__((alias("rud_qor_kernel_GetErrorCallBack")));
VecErrorCallback _qorClearErrorCallBack()
    __attribute__((alias("rud_qor_kernel_ClearErrorCallBack")));
