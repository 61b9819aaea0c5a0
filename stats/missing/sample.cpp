// Completing the data under a model: by expected values in the EM algorithm (Dempster, Laird and
// Rubin, 1977), by drawn ones in the imputation step of data augmentation (Tanner and Wong, 1987).
//
// Products of observed values are summed once. A pass visits only the incomplete observations,
// pattern by pattern, and sums the products that a filled value takes part in.

#include <algorithm>
#include <cmath>

#include "core/linalg.h"
#include "stats/linalg_status.h"
#include "stats/missing/missing.h"

namespace rud::missing {
namespace {

// A chunk stays in the first cache, unless that would leave it too few observations for a fast
// matrix product.
constexpr Index kChunkValues = 2048, kShortestChunk = 32;
// EM may never leave a singular start. If the variables before one leave it a smaller share of its
// variance, the rest may be a rounding error.
constexpr double kLeastOwnShare = 1e-8;
// EM would follow an accidental slope far beyond the complete observations. So these must have this
// share of each variable's observed variance, and some variable must clearly depend on those before
// it: its regression must have an F statistic above this.
constexpr double kLeastSpreadShare = 1e-2, kClearDependence = 40;

// From the means of all products with i >= j, the constant 1 being variable 0.
void setMoments(Bordered& model, auto meanProduct) {
  const double* const means = model[0];
  model[0][0] = -1;
  for (Index i = 1; i < model.order(); ++i) {
    model.setBoth(i, 0, meanProduct(i, 0));
    for (Index j = 1; j <= i; ++j) model.setBoth(i, j, meanProduct(i, j) - means[i] * means[j]);
  }
}

}  // namespace

template <class T>
bool Sample<T>::prepare(const Data<T>& data, Index holes) {
  data_ = data;
  const Index p = data.p;
  for (Bordered* matrix : {&observedSums_, &filledSums_, &completed_, &factor_, &products_}) {
    if (!matrix->take(p)) return false;
  }
  chunkLength_ = std::max(kChunkValues / (p + 1), kShortestChunk);
  for (Block<double>* block : {&chunk_, &filled_, &noise_}) {
    if (!(*block = Block<double>::take(chunkLength_, p + 1))) return false;
  }
  centre_ = Block<double>::take(p);
  observed_ = Block<Observed>::takeZeroed(p);
  if (!centre_ || !observed_ || !regression_.take(p) || !patterns_.group(data, holes)) return false;

  // Any value of a variable is within sqrt(n) deviations of its mean, and makes a constant 0.
  for (Index j = 0; j < p; ++j) {
    Index i = 0;
    while (i < data.n && isMissing(data.at(i, j))) ++i;
    centre_[j] = i < data.n ? data.at(i, j) : 0;
  }
  sumObserved();
  describeObserved();
  return true;
}

template <class T>
void Sample<T>::sumObserved() {
  const Index order = data_.p + 1;
  for (Index first = 0, count; first < data_.n; first += count) {
    count = std::min(chunkLength_, data_.n - first);
    double* z = chunk_.get();
    for (Index i = first; i < first + count; ++i) {
      *z++ = 1;
      for (Index j = 0; j < data_.p; ++j) {
        const T& value = data_.at(i, j);
        *z++ = isMissing(value) ? 0 : value - centre_[j];
      }
    }
    // Column by column, this is the upper triangle.
    syrk(Triangle::upper, Op::none, order, count, 1.0, chunk_.get(), order, 1.0, observedSums_[0],
         order);
  }
}

template <class T>
void Sample<T>::describeObserved() {
  for (Index j = 0; j < data_.p; ++j) observed_[j].count = data_.n;
  for (const Pattern& pattern : patterns_.list()) {
    for (const Index j : std::span(pattern.variables, pattern.variableCount)) {
      observed_[j].count -= pattern.memberCount;
    }
  }
  for (Index j = 0; j < data_.p; ++j) {
    auto& [count, mean, variance] = observed_[j];
    if (count == 0) continue;
    mean = observedSums_[j + 1][0] / count;
    variance = observedSums_[j + 1][j + 1] / count - mean * mean;
  }
}

template <class T>
bool Sample<T>::spreadsTooWidely(const Bordered& model) const {
  for (Index j = 0; j < data_.p; ++j) {
    const double variance = observed_[j].variance;
    if (variance > 0 && !(model[j + 1][j + 1] <= 4 * variance)) return true;
  }
  return false;
}

template <class T>
void Sample<T>::fitObserved(Bordered& model) const {
  std::fill_n(model[0], model.order() * model.order(), 0.0);
  model[0][0] = -1;
  for (Index j = 0; j < data_.p; ++j) {
    model.setBoth(0, j + 1, observed_[j].mean);
    model[j + 1][j + 1] = observed_[j].variance > 0 ? observed_[j].variance : 1;
  }
}

template <class T>
bool Sample<T>::fitComplete(Bordered& model) {
  const Index p = data_.p, order = p + 1;
  Bordered& sums = products_;
  std::fill_n(sums[0], order * order, 0.0);
  double* const z = chunk_.get();
  z[0] = 1;
  // The products are about the first complete observation: the centre may lie far from them all.
  Index first = -1;
  for (Index i = 0; i < data_.n; ++i) {
    Index j = 0;
    while (j < p && !isMissing(data_.at(i, j))) ++j;
    if (j < p) continue;
    if (first < 0) first = i;
    for (j = 0; j < p; ++j) z[j + 1] = double{data_.at(i, j)} - data_.at(first, j);
    syr(Triangle::upper, order, 1.0, z, sums[0], order);
  }
  const double count = sums[0][0];
  if (count <= 2 * p) return false;
  setMoments(model, [&](Index i, Index j) { return sums[i][j] / count; });

  std::copy_n(model[0], order * order, factor_[0]);
  if (potrf(Triangle::upper, p, &factor_[1][1], order)) return false;
  bool dependent = false;
  for (Index j = 0; j < p; ++j) {
    const double variance = model[j + 1][j + 1], root = factor_[j + 1][j + 1], own = root * root;
    if (!(own > kLeastOwnShare * variance)) return false;
    if (!(variance > kLeastSpreadShare * observed_[j].variance)) return false;
    const double explained = (count - j - 1) * (variance - own);
    if (j > 0 && explained > kClearDependence * j * own) dependent = true;
    model.setBoth(0, j + 1, model[0][j + 1] + (data_.at(first, j) - centre_[j]));
  }
  return dependent;
}

// Gathers the members, and gives filled_ the expected values of what they lack.
template <class T>
void Sample<T>::predict(const Pattern& pattern, std::span<const Member> members,
                        const Bordered& rows) {
  const Index order = data_.p + 1, lacking = pattern.variableCount;
  double* z = chunk_.get();
  for (const Member& member : members) {
    z[0] = 1;
    for (Index j = 0; j < data_.p; ++j) z[j + 1] = data_.at(member.observation, j) - centre_[j];
    for (Index r = 0; r < lacking; ++r) z[pattern.variables[r] + 1] = 0;
    z += order;
  }
  gemm(Op::transposed, Op::none, lacking, std::ssize(members), order, 1.0, rows[0], order,
       chunk_.get(), order, 0.0, filled_.get(), lacking);
}

template <class T>
void Sample<T>::addProducts(const Pattern& pattern, Index count) {
  const Index order = data_.p + 1, lacking = pattern.variableCount;
  // A product of two filled values gets its other half from the transpose.
  for (Index t = 0; t < count; ++t) {
    for (Index r = 0; r < lacking; ++r) {
      chunk_[t * order + pattern.variables[r] + 1] = filled_[t * lacking + r] / 2;
    }
  }
  gemm(Op::none, Op::transposed, order, lacking, count, 1.0, chunk_.get(), order, filled_.get(),
       lacking, 0.0, products_[0], order);
  for (Index r = 0; r < lacking; ++r) {
    double* const sums = filledSums_[pattern.variables[r] + 1];
    for (Index j = 0; j < order; ++j) sums[j] += products_[r][j];
  }
}

// One pass, into completed_. begin(pattern, rows) sees each regression, vary(pattern, members) may
// change the expected values of a chunk. Either ends the pass by a status.
template <class T>
template <class Begin, class Vary>
std::int32_t Sample<T>::complete(const Bordered& model, Begin begin, Vary vary) {
  const Index order = data_.p + 1;
  regression_.setModel(model);
  std::fill_n(filledSums_[0], order * order, 0.0);
  for (const Pattern& pattern : patterns_.list()) {
    const Bordered& rows = regression_.sweepToPattern(pattern);
    if (const std::int32_t status = begin(pattern, rows)) return status;
    for (Index first = 0, count; first < pattern.memberCount; first += count) {
      count = std::min<Index>(chunkLength_, pattern.memberCount - first);
      const std::span<const Member> members(pattern.members + first, count);
      predict(pattern, members, rows);
      if (const std::int32_t status = vary(pattern, members)) return status;
      addProducts(pattern, count);
    }
  }

  const double share = 1.0 / data_.n;
  setMoments(completed_, [&](Index i, Index j) {
    return (observedSums_[i][j] + (filledSums_[i][j] + filledSums_[j][i])) * share;
  });
  return SsStatusOk;
}

template <class T>
void Sample<T>::maximiseLikelihood(Bordered& model, std::int32_t iterations, double accuracy) {
  // An expected product is that of the expected values plus the residual covariance.
  const auto addResiduals = [&](const Pattern& pattern, const Bordered& rows) {
    const double half = pattern.memberCount / 2.0;
    for (Index r = 0; r < pattern.variableCount; ++r) {
      double* const sums = filledSums_[pattern.variables[r] + 1];
      for (Index s = 0; s < pattern.variableCount; ++s) {
        const Index j = pattern.variables[s] + 1;
        sums[j] += half * rows[r][j];
      }
    }
    return SsStatusOk;
  };
  for (std::int32_t iteration = 0; iteration < iterations; ++iteration) {
    complete(model, addResiduals, [](const Pattern&, auto) { return SsStatusOk; });
    double change = 0;
    for (Index k = 1; k < model.order() * model.order(); ++k) {
      const double difference = std::abs(completed_[0][k] - model[0][k]);
      if (difference > change) change = difference;
    }
    std::swap(model, completed_);
    if (accuracy > change) return;
  }
}

template <class T>
std::int32_t Sample<T>::impute(const Bordered& model, Normals<T>& normals, T* simulation) {
  const Index order = data_.p + 1;
  const auto factorResiduals = [&](const Pattern& pattern, const Bordered& rows) {
    for (Index r = 0; r < pattern.variableCount; ++r) {
      for (Index s = 0; s <= r; ++s) factor_[r][s] = rows[r][pattern.variables[s] + 1];
    }
    const int failure = potrf(Triangle::upper, pattern.variableCount, factor_[0], order);
    return statusOf(failure, SsStatusImputeFactorFailureA);
  };
  const auto draw = [&](const Pattern& pattern, std::span<const Member> members) {
    const Index lacking = pattern.variableCount;
    normals.fill(lacking * std::ssize(members), noise_.get());
    if (normals.failed()) return SsStatusImputeDrawFailure;
    trmm(Side::left, Triangle::upper, Op::transposed, lacking, std::ssize(members), 1.0, factor_[0],
         order, noise_.get(), lacking);
    Index k = 0;
    for (const Member& member : members) {
      for (Index r = 0; r < lacking; ++r, ++k) {
        const Index j = pattern.variables[r];
        const T value = static_cast<T>(filled_[k] + noise_[k] + centre_[j]);
        data_.at(member.observation, j) = value;
        if (simulation) simulation[member.offset + r] = value;
        filled_[k] = value - centre_[j];  // the sums are those of what the caller gets
      }
    }
    return SsStatusOk;
  };
  return complete(model, factorResiduals, draw);
}

template class Sample<float>;
template class Sample<double>;

}  // namespace rud::missing
