// A first look at the library: every family once, the way a program would call it.
#include <rud/datafit.h>
#include <rud/random.h>
#include <rud/stats.h>
#include <rud/vecmath.h>

#include <cmath>
#include <cstdio>

namespace {

// Vector mathematics: one call for a whole array, and a word about every element that went wrong.
void vectorMathematics() {
  std::puts("Exponentials of an array");
  const double x[] = {0, 1, -1, 710};
  double y[4];
  _qordExp(4, x, y);
  for (int i = 0; i < 4; ++i) std::printf("  e^%-4g = %.17g\n", x[i], y[i]);

  std::puts("The last one is too large. A callback hears of it and may replace it:");
  rud_qor_kernel_SetErrorCallBack([](ErrorContext* error) {
    std::printf("  %s, element %d: status %d for argument %g\n", error->functionName, error->index,
                error->code, error->arg1);
    error->res1 = 1e308;
    return 0;
  });
  _qordExp(4, x, y);
  std::printf("  e^710  = %g\n", y[3]);
  rud_qor_kernel_ClearErrorCallBack();
}

// Random numbers: a stream that is saved, and goes on where it was.
void randomStreams() {
  std::puts("Random numbers on [0, 1)");
  StreamState* stream;
  const unsigned seed = 1;
  double x[3];
  __nepNewStreamEx(&stream, RngIdMt19937, 1, &seed);
  _nepdRngUniform(0, stream, 3, x, 0, 1);
  std::printf("  %.6f %.6f %.6f\n", x[0], x[1], x[2]);

  unsigned char image[4096];  // __nepGetStreamSize says how much is needed
  __nepSaveStreamM(stream, image);
  StreamState* copy;
  __nepLoadStreamM(&copy, image);
  __nepSkipAheadStream(copy, 1000000);
  _nepdRngUniform(0, stream, 1, x, 0, 1);
  _nepdRngUniform(0, copy, 1, x + 1, 0, 1);
  std::printf("  the next one: %.6f; after a million more: %.6f\n", x[0], x[1]);
  __nepDeleteStream(&copy);

  std::puts("From the same stream, heights around 1.75 m, and calls in three hours, 20 an hour");
  int calls[3];
  _nepdRngGaussian(RngGaussianBoxMullerBoth, stream, 3, x, 1.75, 0.09);
  _nepiRngPoisson(RngPoissonRejection, stream, 3, calls, 20);
  std::printf("  %.2f %.2f %.2f\n  %d %d %d\n", x[0], x[1], x[2], calls[0], calls[1], calls[2]);
  __nepDeleteStream(&stream);
}

// Summary statistics: observations of several variables, and what they have in common.
void summaryStatistics() {
  std::puts("Height and weight of six people");
  const double people[][2] = {{1.62, 55}, {1.70, 68}, {1.75, 66},
                              {1.81, 83}, {1.68, 61}, {1.88, 90}};
  const int variables = 2, observations = 6, storage = SsStorageColumns, full = SsMatrixStorage0;
  double mean[2], correlation[2][2];
  SSTask* task;
  __nepdSSNewTask(&task, &variables, &observations, &storage, people[0], nullptr, nullptr, 0);
  __nepdSSEditCovCor(task, mean, nullptr, nullptr, correlation[0], &full);

  // The library starts no threads. These functions lend it those of the program: here, this one.
  ThreadServices threads = {};
  threads.threadCount = [] { return 1; };
  threads.runBlocks = [](int count, void* context, BlockBody body) {
    for (int i = 0; i < count; ++i) body(i, i, count, context);
  };
  // The diagonal of the correlation matrix holds the variances.
  _nepdSSBasic(task, SsEstimateCorrelation, 0, SsMethodRunning, 0, &threads);
  std::printf("  %.2f +- %.2f m, %.1f +- %.1f kg, correlation %.3f\n", mean[0],
              std::sqrt(correlation[0][0]), mean[1], std::sqrt(correlation[1][1]),
              correlation[0][1]);
  __nepSSDeleteTask(&task);
}

// Data fitting: a spline through a few points, and what it is between them.
void dataFitting() {
  std::puts("A spline through the squares of 0, 1, 2, 4 and 7");
  const double x[] = {0, 1, 2, 4, 7}, y[] = {0, 1, 4, 16, 49};
  double coeffs[4 * 4];  // four for each interval
  DFTask* task;
  rud_df_kernel_dNewTask1D(&task, 5, x, DfPartitionHintNone, 1, y, DfStorageDefault, 0);
  rud_df_kernel_dEditPPSpline1D(task, DfOrderCubic, DfTypeDefault, DfBoundaryNotAKnot, nullptr, 0,
                                nullptr, coeffs, DfStorageDefault);
  rud_df_kernel_dDFBesselCubicSpline1D(task, 0, 0, nullptr);

  const double sites[] = {0.5, 3, 6};
  const int valueAndSlope[] = {1, 1};
  double results[3][2];
  rud_df_kernel_dDFInterpolate1D(task, 0, 0, 3, sites, DfSitesSorted, 2, valueAndSlope, nullptr,
                                 results[0], DfStorageRows, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  for (int i = 0; i < 3; ++i) {
    std::printf("  at %-3g  %-5g slope %g\n", sites[i], results[i][0], results[i][1]);
  }
  rud_df_kernel_DeleteTask(&task);
}

}  // namespace

int main() {
  vectorMathematics();
  randomStreams();
  summaryStatistics();
  dataFitting();
}
