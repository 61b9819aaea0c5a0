/*
 * Checks the imputation of missing values, first in its single steps and then as a whole call on a
 * task. The step tests drive patterns, regression, EM, random numbers and posterior draws
 * directly, and compare them with plain sums, closed forms or known moments. The later tests go
 * through Call, which owns the outputs and whose successful run fills the holes in x, so that it
 * cannot simply be run again. Models are bordered matrices: -1 in the corner, means along row and
 * column 0, covariances in the rest. Inside a Sample the means are relative to its centre, which
 * the tests add back before they compare.
 */
#include "stats/missing/missing.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <set>

#include "tests/stats/data_set.h"
#include "tests/support/allocation.h"
#include "tests/support/precisions.h"
#include "tests/support/reports.h"
#include "tests/support/streams.h"

namespace rud::missing {
namespace {

// The NaN that marks a hole. A plain NAN will not do: it is positive, and isMissing() takes it for
// data.
template <class T>
constexpr T kHole = kDefaultNan<T>;

// The count does not depend on how the values are laid out, so it also serves for the x of a task
// in either storage.
template <class T>
int holesOf(const Table<T>& table) {
  return std::ranges::count_if(table.x, [](T x) { return isMissing(x); });
}

// Each value takes one number from a generator with a fixed seed, whatever its type. Tables of
// equal size and share thus get their holes in the same places, also in different precisions. A
// share of 0.5 sets the limit at half of the 2^32 possible numbers.
template <class T>
Table<T> withHoles(Table<T> table, double share) {
  std::mt19937 random(5);
  for (T& x : table.x) x = random() < share * 0x1p32 ? kHole<T> : x;
  return table;
}

// The result points into the table, which must outlive it. The table is not const because
// imputation writes into its holes.
template <class T>
Data<T> dataOf(Table<T>& table) {
  return {table.x.data(), table.p, table.n(), stepsOf(false, table.p, table.n())};
}

// A task with both outputs.
template <class T>
struct Call : DataSet<T> {
  // The parameters are the limit of EM iterations, the iterations of each chain, the accuracy of
  // EM, the number of imputations and the number of holes; a 0 in the first or third asks for the
  // default. Each iteration of each chain yields a record of p means and p (p + 1) / 2
  // covariances, together p (p + 3) / 2, which is 9 for three variables. The task has the
  // addresses of the vectors, so they must not be resized later.
  Call(const Table<T>& table, int imputations, int iterations, Form form = {})
      : DataSet<T>(table, form),
        params{0, T(iterations), 0, T(imputations), T(holesOf(table))},
        simulations(imputations * holesOf(table), kUntouched),
        estimates(imputations * iterations * table.p * (table.p + 3) / 2, kUntouched) {
    byPrecision<T>(__nepdSSEditMissingVals, __nepsSSEditMissingVals)(
        this->task, this->integer(5), params.data(), nullptr, nullptr, nullptr, nullptr,
        this->integer(simulations.size()), simulations.data(), this->integer(estimates.size()),
        estimates.data());
  }
  // A record has the p means, then the upper triangle of the covariance row by row. It is copied
  // into the set, so a temporary may be passed.
  void setStart(const std::vector<T>& record) {
    this->task->initialEstimates = this->reals(record);
    this->task->initialEstimateCountPtr = this->integer(record.size());
  }
  // The order is the p means, their weight, the degrees of freedom, then the triangle of the scale
  // matrix: 7 numbers for two variables.
  void setPriors(const std::vector<T>& priors) {
    this->task->priors = this->reals(priors);
    this->task->priorCountPtr = this->integer(priors.size());
  }
  // Runs without thread services. After a success the holes in x are filled while params[4] still
  // counts them, so a second run is refused.
  int go() { return this->run(RUD_SS_ENTRY(T, MissingValues), 0, method, nullptr); }
  bool untouched() const {
    const auto same = [](T x) { return x == kUntouched; };
    return std::ranges::all_of(simulations, same) && std::ranges::all_of(estimates, same);
  }

  std::vector<T> params, simulations, estimates;
  std::uint32_t method = SsMethodImpute;
};

struct Spread {
  double mean = 0, variance = 0;

  // Of every step-th value.
  template <class T>
  Spread(const std::vector<T>& values, std::size_t first = 0, std::size_t step = 1) {
    // The division is one of integers and rounds up: of 10 values from index 1 in steps of 4 it
    // counts 3, those at 1, 5 and 9. Without values the loops do not run and both results stay 0.
    const double count = (values.size() - first + step - 1) / step;
    for (auto i = first; i < values.size(); i += step) mean += values[i] / count;
    for (auto i = first; i < values.size(); i += step) {
      variance += (values[i] - mean) * (values[i] - mean) / count;
    }
  }
};

// Means and covariance with divisor n, in two passes.
template <class T>
Bordered modelOf(const Table<T>& table) {
  // The table must be complete, since one NaN would spread through the sums. The mean of variable
  // j is set before its covariances, and those of smaller k were set in earlier rounds, so the
  // inner loop finds both.
  Bordered model;
  model.take(table.p);
  model[0][0] = -1;
  for (int j = 0; j < table.p; ++j) {
    model.setBoth(0, j + 1, Spread(table.valuesOf(j)).mean);
    for (int k = 0; k <= j; ++k) {
      double sum = 0;
      for (int i = 0; i < table.n(); ++i) {
        sum += (table.at(i, j) - model[0][j + 1]) * (table.at(i, k) - model[0][k + 1]);
      }
      model.setBoth(j + 1, k + 1, sum / table.n());
    }
  }
  return model;
}

// Just the diagonal is written here; the zeros beside it have to come from take().
Bordered identityModel(int p) {
  Bordered model;
  model.take(p);
  for (int k = 0; k <= p; ++k) model[k][k] = k ? 1 : -1;
  return model;
}

// ---- The steps ----

TEST(MissingPatterns, ComeInTheOrderOfTheirFirstObservations) {
  // The sizes go beyond 64 variables, and the shares vary how often patterns recur. With 65
  // variables and a share of 0.01 about half of the observations are complete, and many others
  // lack a single value; with 130 and 0.3 hardly two are alike.
  for (const auto& [p, share] : {std::pair{1, 0.5}, {4, 0.5}, {12, 0.4}, {65, 0.01}, {130, 0.3}}) {
    Table<float> table = withHoles(normalTable<float>(p, 700), share);
    using Members = std::vector<std::pair<int, int>>;
    std::vector<std::pair<std::vector<int>, Members>> expected, found;
    std::map<std::vector<int>, std::size_t> places;
    for (int i = 0, offset = 0; i < table.n(); ++i) {
      std::vector<int> lacking;
      for (int j = 0; j < p; ++j) {
        if (std::isnan(table.at(i, j))) lacking.push_back(j);
      }
      if (lacking.empty()) continue;
      // The emplacement succeeds for a new pattern alone, and the size before the push is then its
      // place in the list.
      if (places.emplace(lacking, expected.size()).second) expected.push_back({lacking, {}});
      expected[places[lacking]].second.push_back({i, offset});
      // Offsets count holes over the observations in their order, not within a pattern. If three
      // observations lack 2, 0 and 1 values, the first starts at 0 and the third at 2.
      offset += lacking.size();
    }
    Patterns patterns;
    ASSERT_TRUE(patterns.group(dataOf(table), holesOf(table)));
    for (const Pattern& pattern : patterns.list()) {
      found.push_back({{pattern.variables, pattern.variables + pattern.variableCount}, {}});
      for (const Member& member : std::span(pattern.members, pattern.memberCount)) {
        found.back().second.push_back({member.observation, member.offset});
      }
    }
    EXPECT_EQ(found, expected) << p;
  }
}

// The residual of a regression has mean 0 and no covariance with what was observed; its covariance
// with a missing variable is the residual one. That defines it also for a singular model.
TEST(MissingRegression, LeavesResidualsThatTheObservedCannotExplain) {
  // These replace the third variable: as it was, constant, twice the first, and a combination of
  // two others but for a tiny rest. The last one also changes the second variable, so it has to
  // keep the old value in step before it overwrites it.
  const std::function<double(Table<double>&, int)> thirdVariables[] = {
      [](auto& t, int i) { return t.at(i, 2); }, [](auto&, int) { return 0; },
      [](auto& t, int i) { return 2 * t.at(i, 0); },
      [](auto& t, int i) { return 0.3 * t.at(i, 0) - t.at(i, 4) + 1e-7 * t.at(i, 2); },
      // No pivot is very small, but little is left of the first variable by all others.
      [](auto& t, int i) {
        const double step = t.at(i, 1);
        t.at(i, 1) = t.at(i, 0) + 1e-3 * step;
        return step + 1e-3 * t.at(i, 2);
      }};
  constexpr int kP = 5;
  for (const auto& third : thirdVariables) {
    Table<double> table = normalTable<double>(kP, 50);
    for (int i = 0; i < table.n(); ++i) table.at(i, 2) = third(table, i);
    const Bordered model = modelOf(table);
    Regression regression;
    regression.take(kP);
    regression.setModel(model);
    // Bit j of the mask says that variable j is missing, which gives the 31 patterns that lack
    // something, up to all five. The same regression is swept from one to the next without a new
    // setModel(), so errors left by earlier sweeps would show.
    for (int mask = 1; mask < 1 << kP; ++mask) {
      SCOPED_TRACE(testing::Message() << "model " << &third - thirdVariables << ", mask " << mask);
      std::vector<std::int32_t> lacking;
      for (int j = 0; j < kP; ++j) {
        if (mask >> j & 1) lacking.push_back(j);
      }
      const int count = lacking.size();
      const Bordered& rows = regression.sweepToPattern({lacking.data(), nullptr, count, 0});
      for (int r = 0; r < count; ++r) {
        for (int k = 0; k <= kP; ++k) {
          // From a row of the model the part explained by the observed variables is taken away.
          // What is left must be the intercept for k = 0, the residual covariance for a missing k,
          // and 0 for an observed one. The sizes of the terms are summed too, since the rounding
          // error grows with them and not with their difference.
          double rest = model[lacking[r] + 1][k], size = 1;
          for (int j = 1; j <= kP; ++j) {
            if (mask >> (j - 1) & 1) continue;
            rest -= rows[r][j] * model[j][k];
            size += std::abs(rows[r][j] * model[j][k]);
          }
          EXPECT_NEAR(rest, k == 0 || mask >> (k - 1) & 1 ? rows[r][k] : 0, 1e-13 * size);
        }
      }
    }
  }
}

TEST(MissingEm, StopsAtTheLimitOrBelowTheAccuracy) {
  // From the identity, the hole is expected at 0 with variance 1; the largest change is 5.75.
  const struct {
    // After one iteration the mean is (0 + 5) / 2 = 2.5 and the variance 6.25 + 1 / 2 = 6.75. The
    // second has slope 2.5 and residual variance 0.5, expects the hole at 0 again and gives 6.25 +
    // 0.25 = 6.5. The change of 5.75 is below 5.76 and stops EM, but an accuracy of exactly 5.75
    // does not, nor does a NaN.
    int iterations;
    double accuracy, mean, variance;
  } cases[] = {{1, 1e-9, 2.5, 6.75}, {9, 5.76, 2.5, 6.75}, {2, 5.75, 2.5, 6.5}, {2, NAN, 2.5, 6.5}};
  for (const auto& c : cases) {
    Table<double> table = {2, {1, kHole<double>, 3, 5}};
    Sample<double> sample;
    ASSERT_TRUE(sample.prepare(dataOf(table), 1));
    Bordered model = identityModel(2);
    // The start shall have mean 0 in the units of the data, which is minus the centre inside the
    // sample.
    for (int j = 0; j < 2; ++j) model.setBoth(0, j + 1, -sample.centre()[j]);
    sample.maximiseLikelihood(model, c.iterations, c.accuracy);
    EXPECT_DOUBLE_EQ(model[0][2] + sample.centre()[1], c.mean) << c.accuracy;
    EXPECT_DOUBLE_EQ(model[2][2], c.variance) << c.accuracy;
  }
}

// Where the other variables are missing together and the first never is, the likelihood factors.
TEST(MissingEm, ReachesTheClosedForm) {
  Table<double> table = normalTable<double>(3, 2000), complete = {3, {}};
  const Bordered all = modelOf(table);
  for (int i = 0; i < table.n(); ++i) {
    // Observations whose first value exceeds 1 lose the other two, and the rest are collected as
    // complete ones. The gaps thus depend on a value that is always seen.
    if (table.at(i, 0) > 1) table.at(i, 1) = table.at(i, 2) = kHole<double>;
    for (int j = 0; j < 3 && table.at(i, 0) <= 1; ++j) complete.x.push_back(table.at(i, j));
  }
  const Bordered part = modelOf(complete);
  Sample<double> sample;
  ASSERT_TRUE(sample.prepare(dataOf(table), holesOf(table)));
  Bordered model = identityModel(3);
  sample.maximiseLikelihood(model, 1000, 1e-13);
  // The slope on the first variable comes from the complete part, and the mean and variance of
  // that variable from all observations. For j = 1 the slope is 1, and the formulas below reduce
  // to the mean and variance of all.
  const auto slope = [&](int j) { return part[1][j] / part[1][1]; };
  for (int j = 1; j <= 3; ++j) {
    EXPECT_NEAR(model[0][j] + sample.centre()[j - 1],
                part[0][j] + slope(j) * (all[0][1] - part[0][1]), 1e-11);
    for (int k = 1; k <= 3; ++k) {
      EXPECT_NEAR(model[j][k], part[j][k] + slope(j) * slope(k) * (all[1][1] - part[1][1]), 1e-11);
    }
  }
}

RUD_BOTH_PRECISIONS(Missing);

// The reference draws straight from the generator, with the same method and seeds that the
// imputation is expected to use.
template <class T>
std::vector<T> streamOfTheMethod(int count) {
  std::vector<T> z(count);
  byPrecision<T>(_nepdRngGaussian, _nepsRngGaussian)(
      RngGaussianErfInv, Stream(RngIdMcg59, {1, 0x40000}), count, z.data(), 0, 1);
  return z;
}

TYPED_TEST(Missing, NormalsFollowOneStreamThatDoesNotRepeat) {
  const std::vector<TypeParam> z = streamOfTheMethod<TypeParam>(5000);
  EXPECT_EQ(std::set(z.begin(), z.begin() + 1000).size(), 1000u);
  Normals<TypeParam> normals;
  ASSERT_EQ(normals.open(), 0);
  std::vector<double> drawn(1500);
  normals.fill(1500, drawn.data());
  EXPECT_TRUE(std::ranges::equal(drawn, std::span(z).first(1500)));
  double squares = 0;
  // The chi-square draw must be the sum of the next 2049 squares and consume exactly those, so the
  // value after it is number 1500 + 2049 = 3549. An extra or skipped number would shift all later
  // draws.
  for (const double value : std::span(z).subspan(1500, 2049)) squares += value * value;
  EXPECT_NEAR(normals.chiSquare(2049), squares, 1e-10);
  normals.fill(1, drawn.data());
  EXPECT_EQ(drawn[0], z[3549]);
}

TYPED_TEST(Missing, CompletedMomentsAreThoseOfTheDataAfterwards) {
  using T = TypeParam;
  constexpr int kP = 44;
  Table<T> table = normalTable<T>(kP, 500);
  const Bordered model = modelOf(table);
  for (int i = 0; i < table.n(); ++i) {
    // Observations lack 0, 11, 22, 33 or all 44 values in turn. As 7 and 44 have no common factor,
    // the places of one observation do not repeat.
    for (int r = 0; r < i % 5 * 11; ++r) table.at(i, (r * 7 + i % 5) % kP) = kHole<T>;
  }
  Sample<T> sample;
  Normals<T> normals;
  ASSERT_TRUE(sample.prepare(dataOf(table), holesOf(table)));
  ASSERT_EQ(normals.open(), 0);
  // The second pass has to replace the values of the first and rebuild the moments, not add to
  // them. It must also know the holes from prepare(), because the table has no NaNs left by then.
  for (int pass = 0; pass < 2; ++pass) ASSERT_EQ(sample.impute(model, normals, nullptr), 0);
  const Bordered expected = modelOf(table);
  for (int j = 1; j <= kP; ++j) {
    for (int k = 0; k <= kP; ++k) {
      // Column 0 holds the means, which are relative to the centre; covariances do not depend on
      // it.
      const double centre = k ? 0 : sample.centre()[j - 1];
      ASSERT_NEAR(sample.completed()[j][k] + centre, expected[j][k], 1e-11) << j << ", " << k;
    }
  }
}

TEST(MissingPosterior, HasTheMomentsOfItsLaw) {
  constexpr int kN = 12, kDraws = 20000;
  const Bordered completed = modelOf(normalTable<double>(3, kN));
  // The prior mean has the weight of 4 observations, and there are 8 degrees of freedom. Moving
  // one mean to -3 gives the gap between prior and data a clear part in the covariance.
  Prior prior = {modelOf(normalTable<double>(3, 5)), 4, 8};
  prior.parameters.setBoth(0, 1, -3);
  Posterior posterior;
  Normals<double> normals;
  ASSERT_TRUE(posterior.take(3));
  ASSERT_EQ(normals.open(), 0);
  Bordered model = identityModel(3);
  std::vector<double> models;
  Table<double> means = {3, {}};
  for (int k = 0; k < kDraws; ++k) {
    ASSERT_EQ(posterior.draw(prior, completed, kN, normals, model), 0);
    // The rows of a model follow one another in memory, so this takes 16 cells at once. Cell (j,
    // k) of each draw is later found at 4 j + k in steps of 16.
    models.insert(models.end(), model[0], model[4]);
    means.x.insert(means.x.end(), model[0] + 1, model[1]);
  }
  const Bordered ofMeans = modelOf(means);
  const auto gap = [&](int j) { return completed[0][j] - prior.parameters[0][j]; };
  const auto covariance = [&](int j, int k) {
    // The factor is 4 * 12 / 16 = 3. The sum is divided by 8 + 12 - 3 - 1 = 16, as the mean of an
    // inverse Wishart law requires. The completed covariance is multiplied by kN because its
    // divisor was n, while the prior's enters as a sum of squares.
    const double between = 4.0 * kN / (4 + kN) * gap(j) * gap(k);
    return (prior.parameters[j][k] + kN * completed[j][k] + between) / (8 + kN - 3 - 1);
  };
  for (int j = 1; j <= 3; ++j) {
    EXPECT_NEAR(ofMeans[0][j], (kN * completed[0][j] + 4 * prior.parameters[0][j]) / (4 + kN),
                0.02);
    for (int k = 1; k <= 3; ++k) {
      const double size = std::sqrt(covariance(j, j) * covariance(k, k));
      EXPECT_NEAR(Spread(models, 4 * j + k, 16).mean, covariance(j, k), 0.012 * size);
      // Given the covariance, a mean is drawn with that covariance divided by 4 + 12, so the
      // spread of the means is multiplied by 16 to compare.
      EXPECT_NEAR(ofMeans[j][k] * (4 + kN), covariance(j, k), 0.04 * size);
    }
  }
}

// ---- The method ----

// Variables 1 and 2 are 2 x and -x plus residuals of variances 1 and 2 and covariance 1. Every
// fourth observation lacks both, every other fourth one variable 2.
template <class T>
Table<T> linearTable(int n, double mean) {
  // All three numbers are drawn even where the value becomes a hole, so the observed values do not
  // depend on the gaps. Four observations have 3 holes: 20 of them have 15.
  std::mt19937 random(3);
  std::normal_distribution<double> normal;
  Table<T> table = {3, {}};
  for (int i = 0; i < n; ++i) {
    const double x = normal(random), e = normal(random), f = normal(random);
    table.x.insert(table.x.end(), {T(mean + x), i % 4 == 0 ? kHole<T> : T(mean + 2 * x + e),
                                   i % 2 == 0 ? kHole<T> : T(mean - x + e + f)});
  }
  return table;
}

TYPED_TEST(Missing, ImputationsSpreadAsTheConditionalLawSays) {
  using T = TypeParam;
  constexpr int kN = 8000;
  for (const double mean : {0.0, 1000.0, byPrecision<T>(1e9, 1e5)}) {
    SCOPED_TRACE(mean);
    const Table<T> table = linearTable<T>(kN, mean);
    Call<T> call(table, 2, 10);
    ASSERT_EQ(call.go(), 0);
    const int holes = holesOf(table);
    Table<double> residuals = {4, {}};  // e, f, f given e, and the e of the first imputation
    // Of four observations the first has two holes and the third one, so k advances by 3 and
    // points at variable 1 of observation i in the first imputation. The values in x are those of
    // the last imputation.
    for (int i = 0, k = 0; i < kN; i += 4, k += 3) {
      const auto at = [&](int row, int j) { return call.x[3 * row + j] - mean; };
      const double e = at(i, 1) - 2 * at(i, 0);
      // Solved for e and f, the residuals should be independent with mean 0 and variance 1. In
      // observation i + 2 variable 1 is seen, and adding 3 x and subtracting it leaves f. The
      // fourth column would correlate with the first if both imputations used the same draws.
      residuals.x.insert(residuals.x.end(), {e, at(i, 2) + at(i, 0) - e,
                                             at(i + 2, 2) + 3 * at(i + 2, 0) - at(i + 2, 1),
                                             call.simulations[k] - mean - 2 * at(i, 0)});
    }
    const Bordered found = modelOf(residuals);
    for (int j = 1; j <= 4; ++j) {
      for (int k = 0; k <= j; ++k) EXPECT_NEAR(found[j][k], j == k, 0.15) << j << ", " << k;
    }
    // The covariances follow from 2 x + e and -x + e + f: the variances are 1, 4 + 1 = 5 and 1 + 1
    // + 1 = 3, and the last two variables have -2 + 1 = -1. Two chains of 10 iterations give 20
    // records, so the last starts at 19 * 9.
    const double record[] = {mean, mean, mean, 1, 2, -1, 5, -1, 3};
    for (int k = 0; k < 9; ++k) EXPECT_NEAR(call.estimates[19 * 9 + k], record[k], 0.3) << k;

    // The last imputation stands in the holes, and nothing else has changed.
    int next = holes;
    // The second imputation starts after the holes of the first, and its values follow the order
    // of the observations.
    for (int k = 0; k < 3 * kN; ++k) {
      ASSERT_EQ(call.x[k], isMissing(table.x[k]) ? call.simulations[next++] : table.x[k]) << k;
    }
  }
}

TYPED_TEST(Missing, DataFarFromTheDefaultStartSpreadAsTheObservedOnes) {
  using T = TypeParam;
  const struct {
    double mean, deviation;
    int observedEvery;
  } cases[] = {{1e-9, 1e-10, 2}, {0, 0.01, 2}, {1.7e9, byPrecision<T>(10.0, 1e3), 4}};
  for (const auto& c : cases) {
    Table<T> table = tableOf<T>(200, [&](int i) {
      return std::array{c.mean + c.deviation * normalScore(2, i),
                        c.mean + c.deviation * normalScore(3, i)};
    });
    for (int i = 0; i < table.n(); ++i) {
      if (i % c.observedEvery) table.at(i, 1) = kHole<T>;
    }
    Call<T> call(table, 1, 30);
    ASSERT_EQ(call.go(), 0);
    // One imputation of many holes is enough to compare its mean and deviation with those of the
    // data, which a start at mean 0 and variance 1 would miss by far.
    const Spread imputed(call.simulations);
    EXPECT_NEAR(imputed.mean, c.mean, 0.5 * c.deviation);
    EXPECT_NEAR(std::sqrt(imputed.variance), c.deviation, 0.3 * c.deviation);

    // A start that the caller gives is kept.
    Call<T> started(table, 1, 1);
    started.setStart({0, 0, 1, 0, 1});
    ASSERT_EQ(started.go(), 0);
    // The wide start given above must show in the imputed values. The step visits just the
    // observed ones, since those between are NaNs.
    EXPECT_GT(Spread(started.simulations).variance,
              4 * Spread(table.valuesOf(1), 0, c.observedEvery).variance);
  }
}

// On this scale EM stops after its first iteration, and a chain of one shows where that was.
TYPED_TEST(Missing, TheSecondRunStartsFromTheCompleteObservations) {
  using T = TypeParam;
  // Four are too few for two variables. Others are hardly correlated, or collinear, or cover little
  // of the range of x, since the first observation lies far out.
  const struct {
    int complete;
    double slope, noise, first;
    bool usable;
  } cases[] = {{100, 0.6, 0.8, 0, true}, {5, 0.6, 0.08, 0, true}, {4, 0.6, 0.08, 0, false},
               {20, 0.6, 0.8, 0, false}, {100, 0.7, 0, 0, false}, {100, 0.6, 0.8, 10, false}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Table<T> table = tableOf<T>(200, [&](int i) {
      const double x = normalScore(2, i), y = c.slope * x + c.noise * normalScore(3, i);
      // In the last case the first observation has x = 10 while the others are near 0.001, which
      // stretches the range of x.
      return std::array{i || !c.first ? 0.001 * x : c.first, 0.001 * y};
    });
    const Bordered complete = modelOf(table.part(200 - c.complete, 200));
    // The observations before the complete ones lack one value each, the second variable where i
    // is even and the first where it is odd. The complete ones are at the end of the table.
    for (int i = 0; i < 200 - c.complete; ++i) table.at(i, 1 - i % 2) = kHole<T>;
    const auto observed = [&](int j) {
      std::vector<T> values = table.valuesOf(j);
      std::erase_if(values, [](const T& value) { return isMissing(value); });
      return Spread(values);
    };
    const Spread x = observed(0), y = observed(1);
    Call<T> byDefault(table, 1, 1), started(table, 1, 1);
    // The expected start is written out by hand: the model of the complete observations where they
    // are usable, else the mean and variance of what is seen of each variable, with covariance 0.
    // Equal imputations then show which of the two the default took.
    if (c.usable) {
      started.setStart({T(complete[0][1]), T(complete[0][2]), T(complete[1][1]), T(complete[1][2]),
                        T(complete[2][2])});
    } else {
      started.setStart({T(x.mean), T(y.mean), T(x.variance), 0, T(y.variance)});
    }
    ASSERT_EQ(byDefault.go(), 0);
    ASSERT_EQ(started.go(), 0);
    for (std::size_t k = 0; k < started.simulations.size(); ++k) {
      ASSERT_NEAR(byDefault.simulations[k], started.simulations[k], 1e-6) << k;
    }
  }
}

// Temperatures in two units, after a mark. Rounding errors about it would hide that they agree.
TYPED_TEST(Missing, AFarFirstObservationHidesNoCollinearity) {
  using T = TypeParam;
  const Table<T> table = tableOf<T>(100000, [](int i) {
    const double celsius = std::round(1000 * (20 + normalScore(2, i))) / 1000;
    // Both units are seen where the score exceeds 0.8, about a fifth of the observations. The
    // first has the mark -999 and a hole.
    return std::array{i ? celsius : -999, i && celsius > 20.8 ? celsius + 273.15 : kHole<double>};
  });
  EXPECT_EQ(Call<T>(table, 1, 3).go(), 0);
}

TYPED_TEST(Missing, GapsThatDependOnAnotherVariableLeaveTheCorrelation) {
  using T = TypeParam;
  Table<T> table = tableOf<T>(2000, [](int i) {
    const double x = normalScore(2, i), y = 0.99 * x + 0.14 * normalScore(3, i);
    // The second variable is missing for about four fifths of the observations, those with smaller
    // x. As 0.99 and 0.14 have squares that sum to nearly 1, the correlation is 0.99.
    return std::array{0.1 * x, x < 0.84 ? kHole<double> : 0.1 * y};
  });
  Call<T> call(table, 1, 30);
  ASSERT_EQ(call.go(), 0);
  const Bordered found = modelOf(Table<T>{2, call.x});
  EXPECT_NEAR(found[1][2] / std::sqrt(found[1][1] * found[2][2]), 0.99, 0.02);
}

TYPED_TEST(Missing, DrawnMeansKeepTheirSpreadAlongTheChain) {
  const Table<TypeParam> table = linearTable<TypeParam>(200, 0);
  Call<TypeParam> call(table, 40, 25);
  ASSERT_EQ(call.go(), 0);
  // The first variable has no holes, so its drawn mean should vary by the variance over the 200
  // observations. Every ninth estimate is such a mean, 40 * 25 = 1000 in all.
  const double expected = Spread(table.valuesOf(0)).variance / 200;
  EXPECT_NEAR(Spread(call.estimates, 0, 9).variance, expected, 0.15 * expected);
}

// One variable, so that each number can be followed by hand.
TYPED_TEST(Missing, TakesStartPriorAndDrawsInTheirOrder) {
  using T = TypeParam;
  const std::vector<T> z = streamOfTheMethod<T>(20);
  // The second case is used as given, with 7.9 degrees cut to 7. In the third both lists are too
  // short or too long for one variable, and the defaults apply. In the fourth the start is too
  // short, while the priors have one number more than needed and are taken, but with weight 0 and
  // 1 degree in place of the negative ones.
  const struct {
    std::vector<T> start, priors;
    double startMean, startVariance, priorMean, weight, degrees, scale;
  } cases[] = {{{}, {}, 0, 1, 0, 0, 1, 0},
               {{4, 9}, {10, 2, 7.9, 5}, 4, 9, 10, 2, 7, 5},
               {{4, 9, 0}, {10, 2, 7}, 0, 1, 0, 0, 1, 0},
               {{4}, {10, -3, -1, 5, 0}, 0, 1, 10, 0, 1, 5}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    Call<T> call({1, {1, kHole<T>, 5}}, 1, 1);
    call.params[0] = 1.9;
    call.setStart(c.start);
    call.setPriors(c.priors);
    ASSERT_EQ(call.go(), 0);
    // The limit of 1.9 means one iteration, which puts the start mean into the hole and adds a
    // third of the start variance. From 4 and 9 this gives a mean of 10 / 3 and a variance of
    // 2.889 + 3 = 5.889. The first normal value then draws the imputation.
    const Spread em(std::vector{1.0, c.startMean, 5.0});
    const double imputed = em.mean + std::sqrt(em.variance + c.startVariance / 3) * z[0];
    EXPECT_NEAR(call.simulations[0], imputed, 1e-5);
    const Spread full(std::vector{1.0, imputed, 5.0});
    const double weight = c.weight + 3, gap = full.mean - c.priorMean;
    double squares = 0;
    int next = 1;
    // The variance takes as many squares as there are degrees after the data: 7 + 3 = 10 in the
    // second case, z[1] to z[10]. The loop leaves next at 11, the value that draws the mean.
    for (; next <= c.degrees + 3; ++next) squares += z[next] * z[next];
    const double variance =
        (c.scale + 3 * full.variance + 3 * c.weight / weight * gap * gap) / squares;
    const double mean = (3 * full.mean + c.weight * c.priorMean) / weight;
    EXPECT_NEAR(call.estimates[0], mean + std::sqrt(variance / weight) * z[next], 1e-5);
    EXPECT_NEAR(call.estimates[1], variance, 1e-5 * variance);
  }
}

TYPED_TEST(Missing, EveryFormGivesTheSameResults) {
  using T = TypeParam;
  for (const int p : {6, 65}) {
    const Table<T> table = withHoles(normalTable<T>(p, 150), 1.0 / p);
    Call<T> first(table, 2, 2);
    first.params[0] = 3;
    ASSERT_EQ(first.go(), 0);
    for (const Form form : kForms) {
      Call<T> call(table, 2, 2, form);
      call.params[0] = 3;
      ASSERT_EQ(call.go(), 0);
      EXPECT_EQ(call.simulations, first.simulations) << form;
      EXPECT_EQ(call.estimates, first.estimates) << form;
      // The first run has filled the holes, so the count that the parameters still give no longer
      // fits.
      EXPECT_EQ(call.go(), SsStatusMissingCountMismatch) << "no hole is left; " << form;
    }
  }
}

TEST(MissingValues, SinglePrecisionFollowsDoubleAtALargeMean) {
  Table<float> table = normalTable<float>(4, 1000);
  for (float& x : table.x) x += 1000;
  // The double table is built from the float values, and both get the same holes, so the results
  // differ by the precision of the computation alone.
  Call<double> wide(withHoles(Table<double>{4, {table.x.begin(), table.x.end()}}, 0.1), 2, 5);
  Call<float> narrow(withHoles(table, 0.1), 2, 5);
  ASSERT_EQ(wide.go(), 0);
  ASSERT_EQ(narrow.go(), 0);
  for (std::size_t k = 0; k < wide.estimates.size(); ++k) {
    ASSERT_NEAR(narrow.estimates[k], wide.estimates[k], 1e-3) << k;
  }
}

TYPED_TEST(Missing, ParametersOutOfRangeMeanTheirDefaults) {
  using T = TypeParam;
  // So much is missing that EM still moves after 50 iterations, or stops by its accuracy.
  for (const double share : {0.1, 0.7}) {
    // The vectors were sized for 30 iterations. An iteration count out of range has to mean 30 as
    // well, or the number of estimates would not fit.
    const auto simulationsOf = [&](T emIterations, T iterations, T accuracy) {
      Call<T> call(withHoles(normalTable<T>(3, 100), share), 1, 30);
      std::ranges::copy(std::array{emIterations, iterations, accuracy}, call.params.begin());
      EXPECT_EQ(call.go(), 0);
      return call.estimates;
    };
    const std::vector<T> expected = simulationsOf(50, 30, 0.001);
    for (const T count : {T(0.5), T(-2), T(1e20), T(NAN)}) {
      EXPECT_EQ(simulationsOf(count, count, count < 0 ? -1 : 0), expected) << count;
    }
    // A change within the range must show, else the equalities above would prove nothing. With few
    // holes EM stops by its accuracy, so that is changed; with many it reaches the limit, so 49
    // iterations replace 50.
    EXPECT_NE(simulationsOf(share < 0.5 ? 50 : 49, 30, share < 0.5 ? 0.1 : 0.001), expected);
  }
}

TYPED_TEST(Missing, RefusesBadTasksAndWritesNothing) {
  using T = TypeParam;
  using C = Call<T>;
  // Each fault is found although all those below it are there too.
  const std::pair<int, std::function<void(C&)>> faults[] = {
      {SsStatusBadDimension, [](C& c) { c.task->dimensionPtr = nullptr; }},
      {SsStatusBadDimension, [](C& c) { c.task->dimensionPtr = c.integer(0); }},
      {SsStatusBadStorage, [](C& c) { c.task->observationStoragePtr = nullptr; }},
      {SsStatusBadStorage, [](C& c) { c.task->observationStoragePtr = c.integer(0x30000); }},
      {SsStatusNullMissingParams, [](C& c) { c.task->missingParams = nullptr; }},
      {SsStatusNullMissingParamCount, [](C& c) { c.task->missingParamCountPtr = nullptr; }},
      {SsStatusBadMissingParamCount, [](C& c) { c.task->missingParamCountPtr = c.integer(6); }},
      {SsStatusNullSimulationCount,
       [](C& c) {
         // The entry below, applied before this one, had cleared the pointer. It is set again so
         // that the missing count is what the call finds.
         c.task->simulations = c.simulations.data();
         c.task->simulationCountPtr = nullptr;
       }},
      {SsStatusNullSimulations, [](C& c) { c.task->simulations = nullptr; }},
      {SsStatusNoMissingOutput,
       [](C& c) {
         c.task->simulationCountPtr = c.integer(0);
         c.task->estimateCountPtr = nullptr;
       }},
      {SsStatusBadMethod, [](C& c) { c.method = ~SsMethodImpute; }},
      {SsStatusBadObservationCount, [](C& c) { c.task->observationCountPtr = nullptr; }},
      {SsStatusNullObservations,
       [](C& c) {
         c.task->observationCountPtr = c.integer(20);
         c.task->observations = nullptr;
       }},
      {SsStatusMissingCountMismatch, [](C& c) { c.params[4] = 16; }},
      {SsStatusBadImputeCount,
       [](C& c) {
         // Without observations no hole is counted, so 0 passes the comparison of counts, and the
         // refusal comes from the step after it.
         c.task->observationCountPtr = c.integer(-1);
         c.params[3] = 2;
         c.params[4] = 0;
       }},
      {SsStatusBadImputeCount, [](C& c) { c.params[3] = 0.9; }},
      {SsStatusBadSimulationCount, [](C& c) { c.task->simulationCountPtr = c.integer(31); }},
      {SsStatusBadEstimateCount, [](C& c) { c.task->estimateCountPtr = c.integer(55); }}};
  for (const Form form : kForms) {
    C call(linearTable<T>(20, 0), 2, 3, form);
    // The loop runs from the last entry to the first, which leaves the later checks failing while
    // each earlier one is tried.
    for (int k = std::ssize(faults); k-- > 0;) {
      faults[k].second(call);
      EXPECT_EQ(call.go(), faults[k].first) << "fault " << k << ", " << form;
    }
    EXPECT_TRUE(call.untouched());
    EXPECT_EQ(holesOf(Table<T>{3, call.x}), 15);
  }
}

TYPED_TEST(Missing, OutputsMayBeLeftOut) {
  using T = TypeParam;
  const Table<T> table = linearTable<T>(20, 0);
  Call<T> both(table, 2, 3), noEstimates(table, 2, 3), noSimulations(table, 2, 3),
      countless(table, 2, 3);
  ASSERT_EQ(both.go(), 0);

  noEstimates.task->estimateCountPtr = nullptr;
  EXPECT_EQ(noEstimates.go(), 0);
  EXPECT_EQ(noEstimates.simulations, both.simulations);
  EXPECT_EQ(noEstimates.estimates[0], kUntouched);

  // Double precision runs without simulations and gives the same estimates. Single precision
  // refuses, and its estimates stay untouched.
  noSimulations.task->simulationCountPtr = noSimulations.task->simulations = nullptr;
  EXPECT_EQ(noSimulations.go(), byPrecision<T>(SsStatusOk, SsStatusBadSimulationCount));
  EXPECT_EQ(noSimulations.estimates == both.estimates, byPrecision<T>(true, false));

  // Here the precisions change places: a count of 0 is refused in double, and in float it means
  // that no estimates are wanted.
  countless.task->estimateCountPtr = countless.integer(0);
  EXPECT_EQ(countless.go(), byPrecision<T>(SsStatusBadEstimateCount, SsStatusOk));
  EXPECT_EQ(countless.estimates[0], kUntouched);
}

TEST(MissingValues, LengthsDoNotWrap) {
  constexpr double kH = kHole<double>;
  Call<double> call({1, {1, kH, kH, 2, kH, kH}}, 1, 1);
  // Four holes times 2^30 + 1 is 2^32 + 4, which in 32 bits would be 4, exactly the count given.
  call.params[3] = 0x1p30 + 1;
  EXPECT_EQ(call.go(), SsStatusBadSimulationCount);
  call.task->simulationCountPtr = call.task->simulations = nullptr;
  call.task->estimateCountPtr = call.integer(0);
  // The iterations of all chains are 2^30; times p (p + 3) = 4 this is 2^32, which would wrap to
  // the given 0. Simulations are left out so that the check of the estimates is reached.
  call.params[1] = call.params[3] = 0x1p15;
  EXPECT_EQ(call.go(), SsStatusBadEstimateCount);
  EXPECT_TRUE(call.untouched());
}

TYPED_TEST(Missing, OnlyNegativeQuietNansAreMissing) {
  using T = TypeParam;
  EXPECT_TRUE(isMissing(std::copysign(T(NAN), T(-1))));
  EXPECT_TRUE(isMissing(fromBits<T>(bits(kHole<T>) + 5)));
  EXPECT_FALSE(isMissing(T(NAN)));
  EXPECT_FALSE(isMissing(-kInfinity<T>));
  // One below the default NaN ends the range of missing values, while a larger payload, as 5 above
  // it, still belongs to it.
  EXPECT_FALSE(isMissing(fromBits<T>(bits(kHole<T>) - 1)));
}

TYPED_TEST(Missing, DegenerateDataGiveAStatusOrFiniteValues) {
  using T = TypeParam;
  constexpr T kLargest = std::numeric_limits<T>::max();
  // A refused case must end in a status. Either allows a success too, but then with finite
  // imputations and no NaN among the estimates, which may overflow to infinity.
  enum Outcome { refused, either };
  const struct {
    const char* name;
    Outcome outcome;
    std::function<T(const Table<T>&, int)> lastVariable;
  } cases[] = {
      {"a NaN", refused, [](auto& t, int i) { return i == 7 ? T(NAN) : t.at(i, t.p - 1); }},
      {"infinite", refused, [](auto& t, int i) { return i ? t.at(i, t.p - 1) : -kInfinity<T>; }},
      {"huge", either, [](auto&, int i) { return i % 2 ? kLargest : -kLargest; }},
      {"constant", either, [](auto&, int) { return T(0.1); }},
      {"a copy", either, [](auto& t, int i) { return 3 * t.at(i, 0) + 1; }},
      {"never seen", either, [](auto&, int) { return kHole<T>; }}};
  for (const auto& c : cases) {
    for (const auto& [p, hole] : {std::pair{1, 0}, {3, 0}, {3, 2}}) {
      SCOPED_TRACE(testing::Message() << c.name << ", p = " << p << ", hole in " << hole);
      Table<T> table = normalTable<T>(p, 40);
      for (int i = 0; i < 40; ++i) table.at(i, p - 1) = c.lastVariable(table, i);
      // The hole is made after the last variable was replaced, so there is one in each case, also
      // within the odd variable itself.
      table.at(3, hole) = kHole<T>;
      Call<T> call(table, 2, 30);
      if (const int status = call.go()) {
        EXPECT_TRUE(status == SsStatusImputeFactorFailureA || status == SsStatusPosteriorFailureB);
        continue;
      }
      EXPECT_EQ(c.outcome, either);
      for (const T x : call.simulations) ASSERT_TRUE(std::isfinite(x));
      for (const T x : call.estimates) ASSERT_FALSE(std::isnan(x));
    }
  }
}

TYPED_TEST(Missing, AConstantVariableNeedsAPrior) {
  using T = TypeParam;
  Table<T> table = {2, {7, 1, 7, kHole<T>, 7, 2, 7, 6}};
  Call<T> bare(table, 1, 2), informed(table, 1, 2);
  for (Call<T>* call : {&bare, &informed}) call->params[2] = 1e-9;
  EXPECT_EQ(bare.go(), SsStatusPosteriorFailureB);
  // A failed draw still leaves the EM result in the first record: means 7 and 3, and a variance of
  // (4 + 1 + 9) / 3 for the values 1, 2 and 6. The second record is not reached.
  const double em[] = {7, 3, 0, 0, 14 / 3.0};
  for (int k = 0; k < 5; ++k) EXPECT_NEAR(bare.estimates[k], em[k], 1e-6) << k;
  EXPECT_EQ(bare.estimates[5], kUntouched);
  // The unit scale matrix with 2 degrees of freedom gives the constant variable a variance to draw
  // from.
  informed.setPriors({0, 0, 0, 2, 1, 0, 1});
  EXPECT_EQ(informed.go(), 0);

  Call<T> certain({1, {7, kHole<T>, 7}}, 1, 1);
  // With start variance 0 and equal observed values no variance is left for the hole, so the call
  // fails before it writes an imputation.
  certain.setStart({7, 0});
  EXPECT_EQ(certain.go(), SsStatusImputeFactorFailureA);
  EXPECT_EQ(certain.simulations[0], kUntouched);
}

TYPED_TEST(Missing, ShortMemoryChangesNothing) {
  using T = TypeParam;
  Call<T> call(linearTable<T>(20, 0), 2, 3);
  std::vector<int> statuses;
  forEachFailingAllocation([&](int) {
    // Checked before each new attempt, this covers the failures so far. The holes are still there
    // too, so the same call can be tried again.
    EXPECT_TRUE(call.untouched());
    statuses.push_back(call.go());
  });
  std::vector<int> expected = {RngStatusNoMemory};
  // The first allocation belongs to the random stream and fails with the stream's own status;
  // those after it give the status of the task, until the last attempt succeeds.
  expected.resize(statuses.size() - 1, SsStatusNoMemory);
  expected.push_back(SsStatusOk);
  EXPECT_EQ(statuses, expected);
}

TEST(MissingValues, LeavesTheCallersErrorHandlingAlone) {
  Reports reports;
  rud_qor_kernel_SetMode(ERRMODE_ERRNO | ERRMODE_CALLBACK);
  const auto state = [] {
    return std::tuple(rud_qor_kernel_GetMode(), rud_qor_kernel_GetErrorCallBack(),
                      rud_qor_kernel_GetErrStatus(), errno);
  };
  // So many degrees of freedom that their draws include the first uniform number of exactly -1.
  Call<float> call({1, {1, kHole<float>, 5}}, 1, 1);
  call.setPriors({0, 0, 18200000, 1});
  // A status other than success is set beforehand, since a call that merely cleared it would
  // otherwise go unnoticed.
  rud_qor_kernel_SetErrStatus(VecStatusOverflow);
  errno = 0;
  const auto before = state();
  EXPECT_EQ(call.go(), 0);
  EXPECT_EQ(state(), before);
  EXPECT_TRUE(reports.list.empty());
}

}  // namespace
}  // namespace rud::missing
