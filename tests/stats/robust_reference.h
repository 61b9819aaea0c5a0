// Outlier detection and robust covariance written the plain way: the tests' reference and the
// benchmarks' peer. For finite data in general position, observation after observation.
#pragma once

#include <algorithm>
#include <cmath>
#include <numeric>
#include <tuple>
#include <vector>

#include "include/rud/stats.h"

namespace plain {

template <class T>
struct Estimate {
  std::vector<T> mean, covariance;
};

// Reorders values: afterwards none of the first k is larger than the one returned, which medianOf
// relies on.
template <class T>
T rankOf(std::vector<T>& values, int k) {
  std::nth_element(values.begin(), values.begin() + k, values.end());
  return values[k];
}

// Takes a copy because rankOf reorders. For {4, 1, 3, 2} the upper middle is 3, the largest of the
// two before it is 2, and the median is 2.5. The values must not be empty.
template <class T>
T medianOf(std::vector<T> values) {
  const int n = values.size();
  const T upper = rankOf(values, n / 2);
  return n % 2 ? upper : (*std::max_element(values.begin(), values.begin() + n / 2) + upper) / 2;
}

template <class T>
class Sample {
 public:
  using Vector = std::vector<T>;
  Sample(int p, const Vector& x) : p(p), n(x.size() / p), x(x) {}

  // The medians of the start are not weighted.
  Vector outlierMarks(const Vector& weights, bool fromMean, double alpha, double stop) const {
    // The marks returned are the given weights for observations that are kept and 0 for outliers.
    // The start takes the 5 * p nearest, so n must be at least that.
    Vector d(n), marks(n);
    if (fromMean) {
      d = distances(fit(weights));
    } else {
      for (int j = 0; j < p; ++j) {
        const T median = medianOf(each([&](const T* row) { return row[j]; }));
        // These stay squared, which is enough because the start needs just their order.
        for (int i = 0; i < n; ++i) d[i] += (x[i * p + j] - median) * (x[i * p + j] - median);
      }
    }
    std::vector<int> order(n);
    std::iota(order.begin(), order.end(), 0);
    std::partial_sort(order.begin(), order.begin() + 5 * p, order.end(),
                      [&](int a, int b) { return d[a] < d[b]; });
    for (int k = 0; k < 5 * p; ++k) marks[order[k]] = weights[order[k]];

    const double h = (n + p + 1) / 2.0, chi = std::sqrt(__nepdChi2ICDF(p, 1 - alpha));
    const double base = 1 + (p + 1.0) / (n - p) + 2.0 / (n - 1 - 3 * p);
    for (int r = 5 * p, size;; r = size) {
      // The cutoff is widened while the subset is smaller than h. With p = 2, n = 50 and r = 10,
      // base is 1.109 and h is 26.5, so the factor is 1.109 + 16.5 / 36.5 = 1.561.
      const double cutoff = (base + std::max(0.0, (h - r) / (h + r))) * chi;
      d = distances(fit(marks));
      size = 0;
      for (int i = 0; i < n; ++i) {
        // Every observation is judged anew, so one dropped earlier can return.
        marks[i] = d[i] < cutoff ? weights[i] : 0;
        size += d[i] < cutoff;
      }
      if (size == n || std::abs(size - r) / double(r) < stop) return marks;
    }
  }

  Estimate<T> robustEstimate(double M, double c, double accuracy, int mostIterations) const {
    Vector d = initialSquares(), w(n);
    // Scaling by the median of d makes the cutoff independent of the overall scale of the initial
    // squares.
    const double cutoff = medianOf(d) * __nepdChi2ICDF(p, 0.9) / __nepdChi2ICDF(p, 0.5);
    for (int i = 0; i < n; ++i) w[i] = d[i] < cutoff;
    Estimate<T> estimate = fit(w, std::count(w.begin(), w.end(), 1));

    const int h = (n + p + 1) / 2;
    const double q = std::sqrt(__nepdChi2ICDF(p, h / (n + 1.0)));
    w.assign(n, 1);
    for (int k = 0; k < mostIterations; ++k) {
      // rankOf reorders its argument, so it gets a copy; d must stay in step with the
      // observations.
      Vector ranked = d = distances(estimate);
      const double factor = q / rankOf(ranked, h - 1);
      double change = 0, squares = 0;
      for (int i = 0; i < n; ++i) {
        const double t = d[i] * factor, u = (t - M) / c;
        // The weight is 1 below M and falls smoothly to 0 at M + c. Halfway, u = 0.5 gives (1 -
        // 0.25)^2 = 0.5625.
        const T weight = t < M ? 1 : t < M + c ? (1 - u * u) * (1 - u * u) : 0;
        change += (weight - w[i]) * (weight - w[i]);
        squares += weight * t * t;
        w[i] = weight;
      }
      estimate = fit(w, squares / p);
      // Compares squares, which saves a root. The test follows the fit, so the estimate returned
      // already uses the latest weights.
      if (change <= accuracy * accuracy) break;
    }
    return estimate;
  }

  // In two passes. Without a divisor the covariance is unbiased.
  Estimate<T> fit(const Vector& w, double divisor = 0) const {
    std::vector<double> mean(p), d(p), products(p * p);
    double sum = 0, squares = 0;
    for (int i = 0; i < n; ++i) {
      sum += w[i];
      squares += w[i] * w[i];
      for (int j = 0; j < p; ++j) mean[j] += double{w[i]} * x[i * p + j];
    }
    for (double& m : mean) m /= sum;
    for (int i = 0; i < n; ++i) {
      if (w[i] == 0) continue;
      for (int j = 0; j < p; ++j) {
        d[j] = x[i * p + j] - mean[j];
        for (int k = 0; k <= j; ++k) products[j * p + k] += w[i] * d[j] * d[k];
      }
    }
    // For n weights of 1 this is n - n / n = n - 1.
    if (divisor == 0) divisor = sum - squares / sum;
    for (int j = 0; j < p; ++j) {
      for (int k = 0; k <= j; ++k) products[k * p + j] = products[j * p + k] /= divisor;
    }
    return {{mean.begin(), mean.end()}, {products.begin(), products.end()}};
  }

 private:
  Vector each(auto ofObservation) const {
    Vector values(n);
    for (int i = 0; i < n; ++i) values[i] = ofObservation(&x[i * p]);
    return values;
  }

  // By the inverse of the Cholesky factor.
  Vector distances(const Estimate<T>& estimate) const {
    Vector l = estimate.covariance, inverse(p * p), d(p);
    for (int j = 0; j < p; ++j) {
      for (int k = 0; k <= j; ++k) {
        T& cell = l[j * p + k];
        for (int m = 0; m < k; ++m) cell -= l[j * p + m] * l[k * p + m];
        cell = j == k ? std::sqrt(cell) : cell / l[k * p + k];
      }
      // Row j of the inverse needs the rows above it and the finished row j of the factor, so both
      // can grow in one loop.
      for (int k = 0; k <= j; ++k) {
        T cell = j == k;
        for (int m = k; m < j; ++m) cell -= l[j * p + m] * inverse[m * p + k];
        inverse[j * p + k] = cell / l[j * p + j];
      }
    }
    return each([&](const T* row) {
      T square = 0;
      for (int j = 0; j < p; ++j) {
        d[j] = row[j] - estimate.mean[j];
        // The row is zero beyond j, so the product ends there. The squares of all z add up to the
        // squared distance.
        const T z = std::inner_product(&d[0], &d[j] + 1, &inverse[j * p], T{0});
        square += z * z;
      }
      return std::sqrt(square);
    });
  }

  struct Tau {
    double location, scale;
  };
  Tau tauOf(const Vector& y) const {
    const T median = medianOf(y);
    Vector deviations(n);
    for (int i = 0; i < n; ++i) deviations[i] = std::abs(y[i] - median);
    const double mad = medianOf(std::move(deviations)), r = 1 / mad;
    double weights = 0, sum = 0, squares = 0;
    for (const T value : y) {
      // A value 4.5 or more median deviations from the median gets no weight. The median deviation
      // must not be 0.
      const double u = (value - median) * (r / 4.5), w = u * u < 1 ? (1 - u * u) * (1 - u * u) : 0;
      weights += w;
      sum += w * value;
    }
    const double location = sum / weights;
    // The cap of 9 lets no value count as more than 3 median deviations away.
    for (const T value : y) squares += std::min(std::pow((value - location) * r, 2), 9.0);
    return {location, mad * std::sqrt(squares / n)};
  }

  // By Jacobi's rotations, row by row.
  std::vector<double> eigenvectorsOf(std::vector<double> a) const {
    std::vector<double> vectors(p * p);
    for (int j = 0; j < p; ++j) vectors[j * p + j] = 1;
    for (int sweep = 0; sweep < 12; ++sweep) {
      for (int j = 0; j < p; ++j) {
        for (int k = 0; k < j; ++k) {
          if (a[j * p + k] == 0) continue;
          // Equal diagonal entries divide by zero, and the arctangent of infinity still gives the
          // right angle, 45 degrees. The skip above prevents 0 / 0.
          const double angle = std::atan(2 * a[j * p + k] / (a[j * p + j] - a[k * p + k])) / 2;
          const auto rotate = [c = std::cos(angle), s = std::sin(angle)](double& u, double& v) {
            // The pair is computed before either variable is assigned, so both results use the old
            // u and v.
            std::tie(u, v) = std::pair(c * u + s * v, c * v - s * u);
          };
          // Turning rows and then columns clears the entry and keeps the matrix symmetric. Turning
          // the same rows of vectors leaves one eigenvector per row.
          for (int m = 0; m < p; ++m) rotate(a[j * p + m], a[k * p + m]);
          for (int m = 0; m < p; ++m) rotate(a[m * p + j], a[m * p + k]);
          for (int m = 0; m < p; ++m) rotate(vectors[j * p + m], vectors[k * p + m]);
        }
      }
    }
    return vectors;
  }

  Vector initialSquares() const {
    std::vector<double> factors(p), pairs(p * p, 1);
    for (int j = 0; j < p; ++j) {
      factors[j] = 1 / tauOf(each([&](const T* row) { return row[j]; })).scale;
      for (int k = 0; k < j; ++k) {
        const auto variance = [&](double sign) {
          const double a = factors[j], b = sign * factors[k];
          return std::pow(tauOf(each([&](const T* row) { return a * row[j] + b * row[k]; })).scale,
                          2);
        };
        // For scaled variables, the variance of the sum less that of the difference is four times
        // the covariance. The diagonal stays at 1.
        pairs[j * p + k] = pairs[k * p + j] = (variance(1) - variance(-1)) / 4;
      }
    }
    std::vector<double> axes = eigenvectorsOf(pairs);
    Vector squares(n);
    for (int k = 0; k < p; ++k) {
      // Taking the scaling into the axes lets them be applied to raw observations.
      for (int j = 0; j < p; ++j) axes[k * p + j] *= factors[j];
      const Vector z =
          each([&](const T* row) { return std::inner_product(row, row + p, &axes[k * p], 0.0); });
      const Tau tau = tauOf(z);
      for (int i = 0; i < n; ++i) squares[i] += std::pow((z[i] - tau.location) / tau.scale, 2);
    }
    return squares;
  }

  int p, n;
  const Vector& x;
};

}  // namespace plain
