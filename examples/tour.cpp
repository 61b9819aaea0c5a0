// A first look at the library: every family once, the way a program would call it.
#include <rud/vecmath.h>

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

}  // namespace

int main() { vectorMathematics(); }
