// Missing values in multivariate normal data: what the steps of the method share.
//
// The method is that of Schafer, "Analysis of Incomplete Multivariate Data" (1997), chapter 5.
// Whatever the caller's precision, all matrices are double, and they describe the data less a
// centre that lies among them: sums of products then lose no digits to a large mean.
#pragma once

#include <bit>
#include <cstdint>
#include <span>

#include "core/memory.h"
#include "include/rud/random.h"
#include "stats/task_access.h"

namespace rud::missing {

// A quiet NaN with the sign bit set, and any payload. By reference: on its way through the x87 unit
// a signalling NaN would become one.
inline bool isMissing(const double& x) {
  return std::bit_cast<std::uint64_t>(x) >= 0xFFF8000000000000;
}
inline bool isMissing(const float& x) { return std::bit_cast<std::uint32_t>(x) >= 0xFFC00000; }

// The caller's observations.
template <class T>
struct Data {
  T* x;
  Index p, n;
  Steps steps;

  T& at(Index i, Index j) const { return x[i * steps.observation + j * steps.variable]; }
};

// A matrix with a row and a column 0 for the constant 1, and j + 1 for variable j. A model is
//
//   -1     means
//   means  covariance
class Bordered {
 public:
  // All zeros; false when memory is short.
  bool take(Index p) {
    cells_ = Block<double>::takeZeroed(p + std::int64_t{1}, p + std::int64_t{1});
    if (cells_) order_ = p + 1;
    return order_ > 0;
  }

  Index order() const { return order_; }
  double* operator[](Index row) { return cells_.get() + row * order_; }
  const double* operator[](Index row) const { return cells_.get() + row * order_; }
  void setBoth(Index i, Index j, double value) { (*this)[i][j] = (*this)[j][i] = value; }

 private:
  Block<double> cells_;
  Index order_ = 0;
};

// ---- patterns.cpp ----

struct Member {
  std::int32_t observation;
  std::int32_t offset;  // how many values the observations before it lack
};

// The observations that lack the same variables. Both lists ascend.
struct Pattern {
  const std::int32_t* variables;
  Member* members;
  std::int32_t variableCount, memberCount;
};

// In the order of their first observations. Complete observations are in none.
class Patterns {
 public:
  // Of data with exactly so many holes, at least one. False when memory is short.
  template <class T>
  bool group(const Data<T>& data, Index holes);
  std::span<const Pattern> list() const { return {patterns_.get(), count_}; }

 private:
  Block<Pattern> patterns_;
  Block<std::int32_t> variables_;
  Block<Member> members_;
  std::size_t count_ = 0;
};

// ---- regression.cpp ----

// The law of the missing variables of a pattern, given the observed ones.
class Regression {
 public:
  bool take(Index p) { return start_.take(p) && rows_.take(p); }
  void setModel(const Bordered& model);
  // Row r is that of the pattern's missing variable r: the intercept, coefficients in the columns
  // of observed variables, residual covariances in those of missing ones.
  const Bordered& sweepToPattern(const Pattern& pattern);

 private:
  Bordered start_, rows_;
  bool inverted_ = false;  // whether start_ is swept on every variable, or on none
};

// ---- normals.cpp ----

// The standard normal numbers of one run, the same in every run.
template <class T>
class Normals {
 public:
  Normals();
  ~Normals();
  Normals(const Normals&) = delete;

  std::int32_t open();  // the status of creating the stream
  void fill(Index count, double* values);
  double chiSquare(std::int64_t degrees);
  // Whether any draw so far has failed.
  bool failed() const { return failed_; }

 private:
  static constexpr Index kBatch = 1024;
  std::span<const T> next(std::int64_t most);

  StreamState* stream_ = nullptr;
  std::int32_t callersStatus_;
  bool failed_ = false;
  Index used_ = kBatch;
  T batch_[kBatch] = {};
};

// ---- sample.cpp ----

// Incomplete data, and the two ways to complete them under a model.
template <class T>
class Sample {
 public:
  // Takes all memory and changes nothing; false when memory is short.
  bool prepare(const Data<T>& data, Index holes);
  const double* centre() const { return centre_.get(); }

  // Whether the model gives a variable more than four times the variance of its observed values.
  // Variables whose observed values are all equal don't count.
  bool spreadsTooWidely(const Bordered& model) const;
  // Makes it that of uncorrelated variables with the observed means and variances, 1 in place of 0.
  void fitObserved(Bordered& model) const;
  // Makes it that of the complete observations. False if these are too few or collinear, cover too
  // little of a variable's range, or show no clear correlation.
  bool fitComplete(Bordered& model);

  // Improves the model by EM, until no element changes by as much as the accuracy.
  void maximiseLikelihood(Bordered& model, std::int32_t iterations, double accuracy);

  // Draws every missing value into the data and, unless it is null, into simulation.
  std::int32_t impute(const Bordered& model, Normals<T>& normals, T* simulation);
  // After that, the means and the covariance (divisor n) of the data, in the form of a model.
  const Bordered& completed() const { return completed_; }

 private:
  struct Observed {
    Index count;
    double mean, variance;
  };

  void sumObserved();
  void describeObserved();
  template <class Begin, class Vary>
  std::int32_t complete(const Bordered& model, Begin begin, Vary vary);
  void predict(const Pattern& pattern, std::span<const Member> members, const Bordered& rows);
  void addProducts(const Pattern& pattern, Index count);

  Data<T> data_;
  Patterns patterns_;
  Regression regression_;
  Block<double> centre_;
  Block<Observed> observed_;  // of each variable
  // Sums of products: where both factors are observed, in the lower triangle; and of the others,
  // which are filledSums_ plus its transpose.
  Bordered observedSums_, filledSums_;
  Bordered completed_, factor_, products_;
  // For a chunk of observations, one after the other: 1 and all variables; the missing ones alone.
  Index chunkLength_;
  Block<double> chunk_, filled_, noise_;
};

// ---- posterior.cpp ----

// A normal-inverse-Wishart law of means and covariance.
struct Prior {
  Bordered parameters;  // the means in the border, the scale matrix inside
  double weight;        // of the means, in observations
  std::int32_t degrees;
};

class Posterior {
 public:
  bool take(Index p);
  // A new model, given the prior and the means and covariance of n complete observations.
  template <class T>
  std::int32_t draw(const Prior& prior, const Bordered& completed, Index n, Normals<T>& normals,
                    Bordered& model);

 private:
  Block<double> factor_, bartlett_, shift_;
};

}  // namespace rud::missing
