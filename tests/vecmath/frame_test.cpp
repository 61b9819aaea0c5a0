// The rules that every function of vector mathematics follows, seen through a real one.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdlib>
#include <thread>

#include "tests/support/reports.h"
#include "vecmath/frame/report.h"
#include "vecmath/frame/state.h"

namespace rud {
namespace {

// Handlers read this record by offset, so a shifted field would give them wrong values. From 40 to
// 104 the name has 64 bytes: 63 characters and the closing zero.
static_assert(sizeof(ErrorContext) == 144);
static_assert(offsetof(ErrorContext, functionName) == 40);
static_assert(offsetof(ErrorContext, functionNameLength) == 104);
static_assert(offsetof(ErrorContext, arg1Im) == 112);

// The natural logarithm of the largest double is about 709.78, so exp of 710 overflows.
constexpr double kTooLarge = 710;
constexpr double kInf = kInfinity<double>;

// The mode that a new thread starts with under a value of the environment variable.
std::uint32_t modeOfNewThread(const char* value) {
  // A null pointer stands for a variable that is not set, which the tests keep apart from one set
  // to an empty string.
  if (value) {
    setenv("RUD_QOR_MODE", value, 1);
  } else {
    unsetenv("RUD_QOR_MODE");
  }
  std::uint32_t mode = 0;
  // A thread takes its mode from the environment when it starts using the library, so the caller's
  // own mode would not show the new value. The join makes the write to mode visible before it is
  // returned.
  std::thread([&] { mode = rud_qor_kernel_GetMode(); }).join();
  unsetenv("RUD_QOR_MODE");
  return mode;
}

TEST(Mode, ComesFromTheEnvironment) {
  // The table below stores only pointers, so this string has to stay alive until the loop has
  // ended.
  const std::string longest = std::string(248, 'x');
  // One bad part spoils the whole value: "QOR_HA," does not give HA but the default, and so do a
  // space after the comma, lower case or a missing prefix.
  const struct {
    const char* value;
    std::uint32_t mode;
  } cases[] = {
      {nullptr, VecModeDefault},
      {"", VecModeDefault},
      {"QOR_EP", EP},
      {"QOR_LA,QOR_HA", EP},  // fields are joined bit by bit
      {"QOR_HA,QOR_ERRMODE_IGNORE,QOR_DOUBLE_CONSISTEN", HA | ERRMODE_IGNORE | DOUBLE_CONSISTEN},
      {"QOR_ERRMODE_DEFAULT", ERRMODE_DEFAULT},
      {"QOR_DOUBLE_CONSISTENT", VecModeDefault},
      {"QOR_HA,", VecModeDefault},
      {"QOR_HA, QOR_LA", VecModeDefault},
      {"qor_HA", VecModeDefault},
      {"HA", VecModeDefault},
      {longest.c_str(), VecModeDefault},
  };
  for (const auto& c : cases)
    EXPECT_EQ(modeOfNewThread(c.value), c.mode) << (c.value ? c.value : "unset");
  // The value begins with a valid name but has 306 characters, and its length alone brings back
  // the default.
  const std::string tooLong = "QOR_HA" + std::string(300, ' ');
  EXPECT_EQ(modeOfNewThread(tooLong.c_str()), unsigned{VecModeDefault});
}

TEST(Mode, SetReplacesOnlyTheFieldsGiven) {
  // A new thread starts from the default mode and takes its changes with it when it ends. Each
  // call that sets a mode returns the one before it, which is how the first line sees the default.
  std::thread([] {
    EXPECT_EQ(rud_qor_kernel_SetMode(LA), unsigned{VecModeDefault});
    EXPECT_EQ(rud_qor_kernel_GetMode(), LA | ERRMODE_DEFAULT);
    EXPECT_EQ(rud_qor_kernel_GetTTableIndex(), 0);
    // RESTORE and the high bit do not show up in the mode read back, and LA stays because no
    // accuracy is given here.
    rud_qor_kernel_SetMode(VecModeDenormalsFlushed | ERRMODE_IGNORE | RESTORE | 0x1000000);
    EXPECT_EQ(_qorGetMode(), LA | ERRMODE_IGNORE | VecModeDenormalsFlushed);
    EXPECT_EQ(_qorSetMode(0), LA | ERRMODE_IGNORE | VecModeDenormalsFlushed);
    // With LA as first argument both times, the second one decides: EP gives index 2, and 0 gives
    // -1.
    EXPECT_EQ(rud_qor_kernel_GetTTableIndexM(LA, EP), 2);
    EXPECT_EQ(rud_qor_kernel_GetTTableIndexM(LA, 0), -1);
  }).join();
}

TEST(Mode, CallbackAsAThreadsFirstCallKeepsTheDefault) {
  std::thread([] {
    // Storing the callback touches the thread's state before any mode was read. The default must
    // still be filled in, and clearing the callback later removes just its own bit.
    EXPECT_EQ(rud_qor_kernel_SetErrorCallBack([](ErrorContext*) { return 0; }), nullptr);
    EXPECT_EQ(rud_qor_kernel_GetMode(), unsigned{VecModeDefault});
    EXPECT_NE(rud_qor_kernel_ClearErrorCallBack(), nullptr);
    EXPECT_EQ(rud_qor_kernel_GetMode(), VecModeDefault & ~ERRMODE_CALLBACK);
  }).join();
}

TEST(Report, CallbackSeesTheElementAndMayReplaceIt) {
  const double x[] = {1, 2, kTooLarge, 3};
  // An answer of 0 accepts the callback's res1 and sets errno; 1 leaves infinity in place and
  // errno alone.
  const struct {
    std::int32_t answer;
    double result;
  } cases[] = {{0, 5.0}, {1, kInf}};
  for (const auto& c : cases) {
    Reports reports([&](ErrorContext& context) {
      // Writing 6 here shows that res2 is not what gets stored, since y[2] must become 5.
      context.res2 = 6;
      context.res1 = 5;
      return c.answer;
    });
    errno = 0;
    double y[4];
    _qordExp(4, x, y);
    ASSERT_EQ(reports.list.size(), 1u);
    const ErrorContext& seen = reports.list[0];
    EXPECT_EQ(seen.code, VecStatusOverflow);
    EXPECT_EQ(seen.index, 2);
    EXPECT_EQ(seen.arg1, kTooLarge);
    // Exp has one argument and one result, so the second of each repeats the first.
    EXPECT_EQ(seen.arg2, kTooLarge);
    EXPECT_EQ(seen.res1, kInf);
    EXPECT_EQ(seen.res2, kInf);
    EXPECT_STREQ(seen.functionName, "vdExp");
    EXPECT_EQ(seen.functionNameLength, 5);
    EXPECT_EQ(y[2], c.result) << "answer " << c.answer;
    EXPECT_EQ(errno, c.answer ? 0 : 34) << "answer " << c.answer;
  }
}

TEST(Report, IndexCountsFromTheInputVectorPointer) {
  std::vector<float> x(104, 1.0f), y(104);
  x[103] = 100;
  // Indexes now count from x[0], not from the array passed: element 3 of a call that starts at 100
  // is reported as 103. Exp of 100 is about 2.7e43, too large for a float.
  rud_qor_kernel_SetInterfInputVectorPointer(x.data());
  Reports reports([](ErrorContext& context) {
    context.res1 = 5;
    return 0;
  });
  _qorsExp(4, &x[100], &y[100]);
  // The pointer outlives the call, so it is reset before x is freed and before later tests count
  // from it.
  rud_qor_kernel_SetInterfInputVectorPointer(nullptr);
  ASSERT_EQ(reports.list.size(), 1u);
  EXPECT_EQ(reports.list[0].index, 103);
  EXPECT_EQ(y[103], 5);
}

TEST(Report, InPlaceCallShowsTheStoredResult) {
  double x[] = {1, kTooLarge, 2};
  Reports reports;
  _qordExp(3, x, x);
  ASSERT_EQ(reports.list.size(), 1u);
  // The report is made after the results were written, and by then infinity has replaced the 710
  // in the shared array.
  EXPECT_EQ(reports.list[0].arg1, kInf);
  EXPECT_EQ(x[2], 7.38905609893065);
}

TEST(Report, SubnormalResultSurvivesFlushedMode) {
  rud_qor_kernel_SetMode(VecModeDenormalsFlushed);
  // Exp of -88 is about 6.05e-39, below the smallest normal float of about 1.18e-38. The status
  // says underflow, yet the value is not turned into zero.
  EXPECT_EQ(run(_qorsExp, -88.0f), (Result<float>{0x1.07b71p-127f, VecStatusUnderflow}));
  rud_qor_kernel_SetMode(VecModeDenormalsKept);
}

TEST(Report, IgnoreKeepsOnlyTheStatus) {
  Reports reports;
  rud_qor_kernel_SetMode(ERRMODE_IGNORE);
  const double x[] = {kTooLarge, -1000};
  double y[2];
  errno = 0;
  // The 7 must disappear: the overflow and then the underflow are recorded over it, and the later
  // one remains. Clearing returns that status and leaves VecStatusOk.
  rud_qor_kernel_SetErrStatus(7);
  _qordExp(2, x, y);
  EXPECT_EQ(rud_qor_kernel_ClearErrStatus(), VecStatusUnderflow);
  EXPECT_EQ(rud_qor_kernel_GetErrStatus(), VecStatusOk);
  EXPECT_EQ(errno, 0);
  EXPECT_TRUE(reports.list.empty());
}

// What a report prints, and the errno it sets.
struct Printed {
  std::string text;
  int error;
};

Printed printed(std::int32_t code, double a, double b, double r1, double r2) {
  Reports restore;
  rud_qor_kernel_SetMode(ERRMODE_STDERR | ERRMODE_ERRNO);
  // Starting from -1 shows that errno is written even for VecStatusOk, where 0 is expected.
  errno = -1;
  testing::internal::CaptureStderr();
  ReportError(code, 0, &a, &b, &r1, &r2, "vdName");
  // Read before the captured text is fetched, because that works with files and may change errno.
  const int error = errno;
  return {testing::internal::GetCapturedStderr(), error};
}

TEST(Report, PrintsOnlyTheValuesThatSaySomething) {
  // The lines are a headline plus the arguments and results, where an equal second value is
  // dropped. Overflow with 1, 3, 2, 2 gives 1 + 2 + 1 = 4, and code 99 with all values different
  // gives 5. Bad arguments and access errors print the headline alone.
  const struct {
    std::int32_t code;
    double a, b, r1, r2;
    int lines, error;
  } cases[] = {
      {VecStatusOk, 1, 1, 2, 2, 0, 0},
      {VecStatusDomain, 1, 1, 2, 2, 3, 33},
      {VecStatusSingularity, 1, 0, 2, 2, 3, 34},  // x/0: the divisor is left out
      {VecStatusOverflow, 1, 3, 2, 2, 4, 34},
      {VecStatusUnderflow, 1, 1, 2, 4, 4, 34},
      {99, 1, NAN, 2, 4, 5, 14},
      {VecStatusBadArgument, 1, 2, 3, 4, 1, 22},
      {VecStatusAccessError, 1, 2, 3, 4, 1, 13},
  };
  for (const auto& c : cases) {
    const Printed report = printed(c.code, c.a, c.b, c.r1, c.r2);
    EXPECT_EQ(std::count(report.text.begin(), report.text.end(), '\n'), c.lines) << report.text;
    EXPECT_EQ(report.error, c.error) << c.code;
  }
  EXPECT_EQ(printed(VecStatusDomain, -1, -1, 2.5, 2.5).text,
            "vdName: argument outside the function's domain\n"
            "  element 0: argument -1\n"
            "  element 0: result 2.5\n");
}

TEST(Report, LongNamesAreCut) {
  Reports reports;
  double x = 0;
  // The length reported is that of the cut name, 63, not the 80 characters passed.
  ReportError(VecStatusDomain, 0, &x, &x, &x, &x, std::string(80, 'n').c_str());
  EXPECT_EQ(reports.list[0].functionName, std::string(63, 'n'));
  EXPECT_EQ(reports.list[0].functionNameLength, 63);
}

TEST(Report, ComplexElementsKeepTheirImaginaryParts) {
  Reports reports([](ErrorContext& context) {
    context.res1Im = 9;
    return 0;
  });
  const Complex<float> a[] = {{0, 0}, {1, 2}};
  Complex<float> r[] = {{0, 0}, {3, 4}};
  // The arrays are passed whole and the index picks element 1. As the callback changes just the
  // imaginary part, the real part stays 3.
  ReportError(VecStatusOverflow, 1, a, a, r, r, "vcName");
  EXPECT_EQ(reports.list[0].arg1Im, 2);
  EXPECT_EQ(r[1].re, 3);
  EXPECT_EQ(r[1].im, 9);
}

TEST(Tables, EntriesCallTheirPlace) {
  EXPECT_EQ(_qordExp, _qordExp_HA);
  EXPECT_EQ(_qorsExp, _qorsExp_HA);
  const double x = 1;
  // Each entry of the table is called directly, whatever the current mode would select.
  for (const auto kernel : rud_qor_kernel_dExp_ttab) {
    double y = 0;
    kernel(1, &x, &y);
    EXPECT_EQ(y, 2.718281828459045);
  }
  EXPECT_EQ(rud_qor_kernel_dExp_ctab[1], 37.08f);
}

TEST(FrameThreads, EachHasItsOwnState) {
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([t] {
      const std::uint32_t mode = t % 2 ? LA : EP;
      rud_qor_kernel_SetMode(mode);
      for (int i = 0; i < 200; ++i) {
        Reports reports;
        // The second argument is at most 7 and cannot overflow, so one report a round is right.
        // More or fewer would mean that threads share their callbacks.
        const double x[] = {kTooLarge, double(t)};
        double y[2];
        _qordExp(2, x, y);
        EXPECT_EQ(reports.list.size(), 1u);
        EXPECT_EQ(rud_qor_kernel_GetMode() & VecModeAccuracyMask, mode);
      }
    });
  }
  // Destroying a thread that was not joined would end the program.
  for (std::thread& thread : threads) thread.join();
}

TEST(Frame, ComesUpAgainAfterUnloading) {
  rud_qor_kernel_SetMode(LA);
  // Reason 0 is the unloading of the library. With a null last argument the record is dropped, so
  // the LA set before is forgotten.
  EXPECT_EQ(DllMain(nullptr, 0, nullptr), 1);
  EXPECT_EQ(rud_qor_kernel_GetMode(), unsigned{VecModeDefault});
  EXPECT_EQ(DllMain(nullptr, 1, nullptr), 1);
  // At the end of the process the record stays.
  rud_qor_kernel_SetMode(LA);
  // Any pointer that is not null will do: it says that the process is ending. Index 0 shows that
  // LA is still set.
  DllMain(nullptr, 0, &errno);
  EXPECT_EQ(rud_qor_kernel_GetTTableIndex(), 0);
  // The end of a thread takes it.
  DllMain(nullptr, 3, nullptr);
  EXPECT_EQ(rud_qor_kernel_GetMode(), unsigned{VecModeDefault});
}

}  // namespace
}  // namespace rud
