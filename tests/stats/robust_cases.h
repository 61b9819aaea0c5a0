// What the tests of outlier detection and of the robust covariance share.
#pragma once

#include <gtest/gtest.h>

#include <functional>

#include "tests/stats/data_set.h"
#include "tests/support/precisions.h"

namespace rud {

// A way to spoil a task, and the status for it.
template <class T>
struct Refusal {
  int status;
  std::function<void(DataSet<T>&)> spoil;
};

// Each refusal holds alone and against all that follow it.
template <class T>
void expectRefusalsInOrder(const std::vector<Refusal<T>>& refusals, auto makeRun) {
  for (std::size_t first = 0; first < refusals.size(); ++first) {
    for (const std::size_t last : {first, refusals.size() - 1}) {
      auto run = makeRun();
      for (std::size_t k = last + 1; k-- > first;) refusals[k].spoil(run.set);
      EXPECT_EQ(run(), refusals[first].status) << "refusals " << first << " to " << last;
      EXPECT_TRUE(run.isUntouched()) << "refusals " << first << " to " << last;
    }
  }
}

}  // namespace rud
