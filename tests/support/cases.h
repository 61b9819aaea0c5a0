// Tables of cases for the real functions of one argument.
#pragma once

#include <gtest/gtest.h>

#include <initializer_list>
#include <type_traits>

#include "tests/support/reports.h"

namespace rud {

constexpr double kInf = kInfinity<double>;
constexpr float kInfS = kInfinity<float>;

// An argument, and what up to three functions make of it.
template <class T>
struct Row {
  T x;
  Result<T> first, second = {}, third = {};
};

// expectResults({_qordSinh, _qordCosh}, {{0, {0}, {1}}, {kInf, {kInf}, {kInf}}});
template <class T>
void expectResults(std::initializer_list<void (*)(std::int32_t, const T*, T*)> entries,
                   std::initializer_list<Row<std::type_identity_t<T>>> rows) {
  for (const Row<T>& row : rows) {
    const Result<T> results[] = {row.first, row.second, row.third};
    for (std::size_t i = 0; i < entries.size(); ++i) {
      EXPECT_EQ(run(entries.begin()[i], row.x), results[i])
          << "function " << i + 1 << (sizeof(T) == 4 ? " of the float " : " of ") << row.x;
    }
  }
}

// The argument gives one report, which has this name.
template <class T>
void expectReportedAs(const char* name, void (*entry)(std::int32_t, const T*, T*),
                      std::type_identity_t<T> x) {
  const Reports reports;
  entry(1, &x, &x);
  ASSERT_EQ(reports.list.size(), 1u) << name;
  EXPECT_STREQ(reports.list[0].functionName, name);
}

}  // namespace rud
