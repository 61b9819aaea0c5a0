// Tests that run in both precisions.
#pragma once

#include <gtest/gtest.h>

// A suite of them that needs no fixture.
#define RUD_BOTH_PRECISIONS(Suite)       \
  template <class T>                     \
  class Suite : public testing::Test {}; \
  TYPED_TEST_SUITE(Suite, rud::Precisions)

namespace rud {

using Precisions = testing::Types<double, float>;

}  // namespace rud
