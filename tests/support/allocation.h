// Short memory, one allocation after the other.
#pragma once

#include <gtest/gtest.h>

#include "core/memory.h"

namespace rud {

// Makes call(k) for k = 0, 1, ... while its allocation k fails, until it needs no more than k.
// Checks that none of these calls keeps memory. The last call, which succeeds, is left out of that.
template <class Call>
void forEachFailingAllocation(Call call) {
  for (int k = 0;; ++k) {
    const std::int64_t before = liveBlocks();
    failAllocation(k);
    call(k);
    if (failAllocation(-1)) return;
    EXPECT_EQ(liveBlocks(), before) << "after allocation " << k << " failed";
  }
}

}  // namespace rud
