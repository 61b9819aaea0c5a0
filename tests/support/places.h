// A function gives the same values whatever the length and the alignment of its arrays, in place
// too, and writes nothing else.
#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "tests/support/reports.h"

namespace rud {

// call(n, a, b, r) fills r; expected(x, y) is one element of it.
template <class T, class Call, class Expected>
void expectEverywhere(const char* name, Call call, Expected expected) {
  constexpr int kOffsets = 16 / sizeof(T);
  constexpr T kUntouched = elementOf<T>(7, 7);
  for (int n = 0; n <= 21; ++n) {
    for (int offset = 0; offset < kOffsets; ++offset) {
      for (const int place : {0, 1, 2}) {
        // An array that is read ends with its last element, where a sanitizer guards it.
        std::vector<T> a(offset + n), b(kOffsets - offset + n), r((offset + n) % kOffsets + n + 1);
        T* const from[] = {r.data() + (offset + n) % kOffsets, a.data() + offset,
                           b.data() + kOffsets - offset};
        for (int i = 0; i < n; ++i) {
          from[1][i] = elementOf<T>(0.75 * i - 5, 2 - 0.25 * i);
          from[2][i] = elementOf<T>(1 + 0.5 * (i % 7), i % 5 - 1);
        }
        const std::vector<T> x(from[1], from[1] + n), y(from[2], from[2] + n);
        r.back() = kUntouched;
        call(n, from[1], from[2], from[place]);
        for (int i = 0; i < n; ++i) {
          EXPECT_EQ(Result<T>{from[place][i]}, Result<T>{expected(x[i], y[i])})
              << name << ", element " << i << " of " << n << ", offset " << offset << ", place "
              << place;
        }
        EXPECT_EQ(r.back(), kUntouched) << name << " wrote too much";
      }
    }
  }
}

}  // namespace rud
