// A Cholesky factorisation for each incomplete observation, and the standard library's normals.
#include "bench/stats/plain_missing.h"

#include <cmath>
#include <random>
#include <vector>

namespace plain {
namespace {

using Reals = std::vector<double>;

// In the lower triangle.
void cholesky(int p, Reals& a) {
  // Works in place, row after row, reading only the lower triangle; what stands above the diagonal
  // remains. The matrix must be positive definite, or a root is taken of a number that isn't
  // positive.
  for (int i = 0; i < p; ++i) {
    for (int j = 0; j <= i; ++j) {
      double sum = a[i * p + j];
      for (int k = 0; k < j; ++k) sum -= a[i * p + k] * a[j * p + k];
      a[i * p + j] = i == j ? std::sqrt(sum) : sum / a[j * p + j];
    }
  }
}

template <class T>
struct Imputer {
  // The order of the members counts: mean and covariance take their sizes from p, and impute fills
  // n, p and x by position.
  int n, p;
  T* x;
  std::vector<char> missing = {};
  Reals mean = Reals(p), covariance = Reals(p * p);
  std::mt19937_64 random{1};
  std::normal_distribution<double> normal{};

  // Fills the holes with draws or with expected values, and takes the moments of the result.
  void complete(bool draw) {
    Reals sums(p), products(p * p), factor(p * p), z(p);
    std::vector<int> order(p);
    for (int t = 0; t < n; ++t) {
      T* row = x + t * p;
      int seen = 0;
      // Observed variables fill the order from the front, missing ones from the back. With p = 5
      // and variables 1 and 3 missing, it becomes 0, 2, 4, 3, 1 and seen is 3.
      for (int j = 0, last = p; j < p; ++j) order[missing[t * p + j] ? --last : seen++] = j;
      if (seen < p) {
        // With the observed variables first, the factor holds regression and residuals.
        for (int i = 0; i < p; ++i) {
          // The new order can ask for elements on either side of the diagonal, so the covariance
          // must be kept complete, not as a triangle.
          for (int j = 0; j <= i; ++j) factor[i * p + j] = covariance[order[i] * p + order[j]];
        }
        cholesky(p, factor);
        for (int i = 0; i < p; ++i) {
          // The mean of this variable given those before it in the order. For an observed variable
          // z becomes its standardised residual, which then carries its information to the missing
          // ones.
          double expected = mean[order[i]];
          for (int k = 0; k < i; ++k) expected += factor[i * p + k] * z[k];
          if (i < seen) {
            z[i] = (row[order[i]] - expected) / factor[i * p + i];
            continue;
          }
          // Without a draw z is zero and the hole gets its conditional expectation; with one,
          // noise of the conditional spread is added.
          z[i] = draw ? normal(random) : 0;
          row[order[i]] = expected + factor[i * p + i] * z[i];
          // Expected values alone would make the variances too small, so EM adds the conditional
          // covariance of the missing variables. In the example above, j = 3 and i = 4 stand for
          // variables 3 and 1, which is an element of the lower triangle.
          for (int j = seen; j <= i && !draw; ++j) {
            // The missing variables descend.
            double& sum = products[order[j] * p + order[i]];
            for (int k = seen; k <= j; ++k) sum += factor[i * p + k] * factor[j * p + k];
          }
        }
      }
      for (int i = 0; i < p; ++i) {
        sums[i] += row[i];
        for (int j = 0; j <= i; ++j) products[i * p + j] += double{row[i]} * row[j];
      }
    }
    for (int i = 0; i < p; ++i) {
      mean[i] = sums[i] / n;
      for (int j = 0; j <= i; ++j) {
        // The moments are divided by n, the maximum likelihood estimate, and mirrored for the
        // reordering in the next call.
        covariance[i * p + j] = covariance[j * p + i] = products[i * p + j] / n - mean[i] * mean[j];
      }
    }
  }

  void drawModel() {
    // Draws a covariance from an inverse Wishart distribution around the current one, then a mean
    // given that covariance. With L the Cholesky factor and B the triangular matrix of Bartlett's
    // decomposition, it solves X B = sqrt(n) L and takes X times its transpose.
    Reals factor = covariance, bartlett(p * p), z(p);
    cholesky(p, factor);
    for (int j = 0; j < p; ++j) {
      double squares = 0;
      // A chi-square variable as a sum of squared normals: n + p of them for the first column, n +
      // 1 for the last.
      for (int k = 0; k < n + p - j; ++k) squares += std::pow(normal(random), 2);
      for (int i = 0; i < j; ++i) bartlett[i * p + j] = normal(random);
      bartlett[j * p + j] = std::sqrt(squares);
      z[j] = normal(random);
    }
    for (int i = 0; i < p; ++i) {
      for (int j = 0; j < p; ++j) {
        // The solution overwrites the factor from left to right. Above the diagonal the copy still
        // holds elements of the covariance, which count as zero here.
        double sum = j <= i ? factor[i * p + j] * std::sqrt(n) : 0;
        for (int k = 0; k < j; ++k) sum -= factor[i * p + k] * bartlett[k * p + j];
        factor[i * p + j] = sum / bartlett[j * p + j];
        // With X as a root of the new covariance, the mean gets a spread of that covariance
        // divided by n.
        mean[i] += factor[i * p + j] * z[j] / std::sqrt(n);
      }
      for (int j = 0; j <= i; ++j) {
        double sum = 0;
        for (int k = 0; k < p; ++k) sum += factor[i * p + k] * factor[j * p + k];
        covariance[i * p + j] = covariance[j * p + i] = sum;
      }
    }
  }
};

}  // namespace

template <class T>
void impute(int n, int p, T* x, int emIterations, int chainIterations) {
  Imputer<T> imputer = {n, p, x};
  // The holes must be noted before the first pass, which replaces the NaNs by numbers.
  for (int k = 0; k < n * p; ++k) imputer.missing.push_back(std::isnan(x[k]));
  // The iterations start from zero means and the identity matrix, which can be factorised.
  for (int j = 0; j < p; ++j) imputer.covariance[j * p + j] = 1;
  for (int k = 0; k < emIterations; ++k) imputer.complete(false);
  // Each step completes the data under the current model, then draws a model from the completed
  // data. The values left in x come from the last call of complete.
  for (int k = 0; k < chainIterations; ++k) {
    imputer.complete(true);
    imputer.drawModel();
  }
}

template void impute(int, int, float*, int, int);
template void impute(int, int, double*, int, int);

}  // namespace plain
