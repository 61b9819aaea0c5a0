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

// Complex numbers: on a branch cut the sign of a zero chooses the side.
void complexNumbers() {
  std::puts("Complex numbers");
  const VecComplexDouble z[] = {{0, std::acos(-1.0) / 3}, {-4, 0.0}, {-4, -0.0}};
  VecComplexDouble w[3];
  _qorzExp(1, z, w);
  _qorzSqrt(2, z + 1, w + 1);
  std::printf("  e^(i pi/3)    = %g%+gi\n", w[0].re, w[0].im);
  std::printf("  sqrt(-4 + 0i) = %g%+gi\n", w[1].re, w[1].im);
  std::printf("  sqrt(-4 - 0i) = %g%+gi\n", w[2].re, w[2].im);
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

// Summary statistics: one task holds the observations, and answers many questions about them.
void summaryStatistics() {
  std::puts("Height and weight of 200 people; for number 77 the height was entered in feet");
  const int variables = 2, count = 200, storage = SsStorageColumns, full = SsMatrixStorage0;
  const double centre[] = {1.75, 72}, spread[] = {0.09, 0, 8, 6};
  double people[count][2];
  StreamState* stream;
  __nepNewStreamEx(&stream, RngIdMt19937, 0, nullptr);
  _nepdRngGaussianMV(0, stream, count, people[0], variables, RngMatrixStorageFull, centre, spread);
  __nepDeleteStream(&stream);
  people[77][0] /= 0.3048;

  // The last argument of a method would lend it threads: see covariance.cpp.
  SSTask* task;
  __nepdSSNewTask(&task, &variables, &count, &storage, people[0], nullptr, nullptr, 0);
  const int three = 3;
  const double orders[] = {0.25, 0.5, 0.75};
  double quartiles[2][3];
  __nepdSSEditQuantiles(task, &three, orders, quartiles[0], nullptr, nullptr);
  _nepdSSQuantiles(task, SsEstimateQuantiles, 0, SsMethodPlain, 0, nullptr);
  std::printf("  median height %.2f m, quartiles %.2f and %.2f\n", quartiles[0][1], quartiles[0][0],
              quartiles[0][2]);

  const double search[] = {SsOutlierInitMedian, 0.05 / count, 0};
  double weights[count];
  __nepdSSEditOutDetect(task, &three, search, weights);
  _nepdSSOutliersDetection(task, 0, 0, SsMethodOutlierSubset, 0, nullptr);
  for (int i = 0; i < count; ++i) {
    if (weights[i] == 0) std::printf("  outlier: number %d, %.2f m\n", i, people[i][0]);
  }

  // The diagonal of the correlation matrix holds the variances.
  double mean[2], correlation[2][2];
  __nepdSSEditTask(task, SsEditWeights, weights);
  __nepdSSEditCovCor(task, mean, nullptr, nullptr, correlation[0], &full);
  _nepdSSBasic(task, SsEstimateCorrelation, 0, SsMethodRunning, 0, nullptr);
  std::printf("  the others: %.2f +- %.2f m, %.1f +- %.1f kg, correlation %.2f\n", mean[0],
              std::sqrt(correlation[0][0]), mean[1], std::sqrt(correlation[1][1]),
              correlation[0][1]);
  __nepSSDeleteTask(&task);
}

// Data fitting: a spline through a few points, and what it is between them.
void dataFitting() {
  std::puts("A cubic spline through the squares of 0, 1, 2, 4 and 7");
  const double x[] = {0, 1, 2, 4, 7}, y[] = {0, 1, 4, 16, 49};
  double coeffs[4 * 4];  // four for each interval
  DFTask* task;
  rud_df_kernel_dNewTask1D(&task, 5, x, DfPartitionHintNone, 1, y, DfStorageDefault, 0);
  rud_df_kernel_dEditPPSpline1D(task, DfOrderCubic, DfTypeDefault, DfBoundaryNotAKnot, nullptr, 0,
                                nullptr, coeffs, DfStorageDefault);
  rud_df_kernel_dDFNaturalCubicSpline1D(task, 0, 0, nullptr);

  const double sites[] = {0.5, 3, 6};
  const int valueAndSlope[] = {1, 1};
  double results[3][2];
  rud_df_kernel_dDFInterpolate1D(task, 0, 0, 3, sites, DfSitesSorted, 2, valueAndSlope, nullptr,
                                 results[0], DfStorageRows, nullptr, nullptr, nullptr, nullptr,
                                 nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
  for (int i = 0; i < 3; ++i) {
    std::printf("  at %-3g  %-5g slope %g\n", sites[i], results[i][0], results[i][1]);
  }

  const double from = 0, to = 6;
  double integral;
  rud_df_kernel_dDFIntegrate1D(task, 0, 1, &from, 0, &to, 0, nullptr, nullptr, &integral,
                               DfStorageDefault, nullptr, nullptr, nullptr, nullptr, nullptr,
                               nullptr, nullptr, nullptr, nullptr);
  std::printf("  its integral from 0 to 6 is %g\n", integral);
  rud_df_kernel_DeleteTask(&task);
}

}  // namespace

int main() {
  vectorMathematics();
  complexNumbers();
  randomStreams();
  summaryStatistics();
  dataFitting();
}
