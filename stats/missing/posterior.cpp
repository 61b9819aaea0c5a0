// The posterior step of data augmentation (Tanner and Wong, 1987) for a normal model.
//
// The covariance is drawn from its inverse Wishart law by Bartlett's decomposition (Odell and
// Feiveson, 1966), then the means from their normal law given that covariance.

#include <algorithm>
#include <cmath>

#include "core/linalg.h"
#include "stats/linalg_status.h"
#include "stats/missing/missing.h"

namespace rud::missing {

bool Posterior::take(Index p) {
  factor_ = Block<double>::take(p, p);
  bartlett_ = Block<double>::take(p, p);
  shift_ = Block<double>::take(p);
  return factor_ && bartlett_ && shift_;
}

template <class T>
std::int32_t Posterior::draw(const Prior& prior, const Bordered& completed, Index n,
                             Normals<T>& normals, Bordered& model) {
  const Index order = model.order(), p = order - 1;
  double *const factor = factor_.get(), *const bartlett = bartlett_.get();

  // Q, upper triangular: Q^T Q is Wishart with the identity for its scale.
  const std::int64_t degrees = std::int64_t{prior.degrees} + n;
  for (Index i = 0; i < p; ++i) bartlett[i + i * p] = std::sqrt(normals.chiSquare(degrees - i));
  for (Index j = 1; j < p; ++j) normals.fill(j, bartlett + j * p);
  normals.fill(p, shift_.get());
  if (normals.failed()) return SsStatusPosteriorFailureA;

  // The posterior scale is L L^T, and the covariance F F^T with F = L / Q.
  const double weight = prior.weight + n, priorShare = prior.weight / weight;
  const auto gap = [&](Index j) { return completed[0][j + 1] - prior.parameters[0][j + 1]; };
  for (Index j = 0; j < p; ++j) {
    std::fill_n(factor + j * p, j, 0.0);
    for (Index i = j; i < p; ++i) {
      factor[i + j * p] = n * (completed[j + 1][i + 1] + priorShare * gap(i) * gap(j)) +
                          prior.parameters[j + 1][i + 1];
    }
  }
  if (const int failure = potrf(Triangle::lower, p, factor, p)) {
    return statusOf(failure, SsStatusPosteriorFailureB);
  }
  if (trtri(Triangle::upper, p, bartlett, p)) return SsStatusPosteriorFailureC;
  trmm(Side::right, Triangle::upper, Op::none, p, p, 1.0, bartlett, p, factor, p);

  model[0][0] = -1;
  for (Index j = 0; j < p; ++j) model[0][j + 1] = completed[0][j + 1] - priorShare * gap(j);
  gemv(p, p, 1 / std::sqrt(weight), factor, p, shift_.get(), 1.0, model[0] + 1);
  syrk(Triangle::lower, Op::none, p, p, 1.0, factor, p, 0.0, model[1] + 1, order);
  for (Index i = 0; i < order; ++i) {
    for (Index j = i; j < order; ++j) {
      // An infinite scale passes the factorisation.
      if (!std::isfinite(model[i][j])) return SsStatusPosteriorFailureB;
      model[j][i] = model[i][j];
    }
  }
  return SsStatusOk;
}

template std::int32_t Posterior::draw(const Prior&, const Bordered&, Index, Normals<float>&,
                                      Bordered&);
template std::int32_t Posterior::draw(const Prior&, const Bordered&, Index, Normals<double>&,
                                      Bordered&);

}  // namespace rud::missing
