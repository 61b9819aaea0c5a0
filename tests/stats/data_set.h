// Test data, and a task over them in each of the forms in which a caller may hand them over.
//
//   DataSet<T> set(normalTable<T>(3, 100), form);
//   std::vector<T> mean(3, kUntouched);
//   set.task->mean = mean.data();
//   EXPECT_EQ(set.run(RUD_SS_ENTRY(T, Basic), SsEstimateMean, SsMethodPlain), SsStatusOk);
#pragma once

#include <cmath>
#include <cstdint>
#include <list>
#include <ostream>
#include <random>
#include <type_traits>
#include <utility>
#include <vector>

#include "core/threads.h"
#include "include/rud/vecmath.h"
#include "stats/task_access.h"

// _nepdSS<name> or _nepsSS<name>
#define RUD_SS_ENTRY(T, name) rud::byPrecision<T>(_nepdSS##name, _nepsSS##name)

namespace rud {

template <class T>
auto byPrecision(auto forDouble, auto forFloat) {
  if constexpr (std::is_same_v<T, double>) {
    return forDouble;
  } else {
    return forFloat;
  }
}

// What an output holds before a call.
constexpr float kUntouched = 77;

template <class T>
struct Table {
  int p;
  std::vector<T> x;                // observation after observation
  std::vector<T> weights = {};     // empty: all are 1
  std::vector<int> included = {};  // empty: all are

  int n() const { return static_cast<int>(x.size()) / p; }
  T& at(int observation, int variable) { return x[observation * p + variable]; }
  T at(int observation, int variable) const { return x[observation * p + variable]; }
  T weight(int observation) const { return weights.empty() ? 1 : weights[observation]; }
  bool has(int variable) const { return included.empty() || included[variable]; }

  std::vector<T> valuesOf(int variable) const {
    std::vector<T> values(n());
    for (int i = 0; i < n(); ++i) values[i] = at(i, variable);
    return values;
  }
  // The observations from first to before end.
  Table part(int first, int end) const {
    Table result = {p, {x.begin() + first * p, x.begin() + end * p}, {}, included};
    if (!weights.empty()) result.weights = {weights.begin() + first, weights.begin() + end};
    return result;
  }
};

// Correlated normal variables of several means and variances. Every seventh weight is 0.
template <class T>
Table<T> normalTable(int p, int n, bool weighted = false) {
  std::mt19937 random(p * 1000 + n);
  std::normal_distribution<double> normal;
  std::uniform_real_distribution<double> uniform(0, 2);
  Table<T> table = {p, {}};
  for (int i = 0; i < n; ++i) {
    const double common = normal(random);
    for (int j = 0; j < p; ++j) {
      table.x.push_back(static_cast<T>(0.5 + j % 3 + common + normal(random) * (1 + j % 2)));
    }
    if (weighted) table.weights.push_back(i % 7 ? static_cast<T>(uniform(random)) : 0);
  }
  return table;
}

// The i-th of a sequence of evenly spread standard normal values, one sequence for each prime k.
inline double normalScore(int k, int i) {
  double z = std::fmod((i + 1) * std::sqrt(k), 1);
  _qordCdfNormInv(1, &z, &z);
  return z;
}

// observation(i) gives the p values of each.
template <class T>
Table<T> tableOf(int n, auto observation) {
  Table<T> table = {static_cast<int>(observation(0).size()), {}};
  for (int i = 0; i < n; ++i) {
    for (const double x : observation(i)) table.x.push_back(static_cast<T>(x));
  }
  return table;
}

// Of the normal table every observation whose number is a multiple of `every` is moved far away,
// against the correlation. Then all are shifted.
template <class T>
Table<T> contaminatedTable(int p, int n, int every, double shift = 0, bool weighted = false) {
  const Table<double> clean = normalTable<double>(p, n, weighted);
  Table<T> table = {p, {}, {clean.weights.begin(), clean.weights.end()}};
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < p; ++j) {
      table.x.push_back(static_cast<T>(clean.at(i, j) + shift +
                                       (i % every ? 0
                                        : j % 2   ? -25
                                                  : 25)));
    }
  }
  return table;
}

// How the caller hands things over.
struct Form {
  int storage = SsStorageColumns;
  bool wideIntegers = false;

  friend std::ostream& operator<<(std::ostream& out, Form form) {
    return out << (form.storage == SsStorageRows ? "rows, " : "columns, ")
               << (form.wideIntegers ? 64 : 32) << "-bit integers";
  }
};
constexpr Form kForms[] = {{SsStorageColumns, false},
                           {SsStorageRows, false},
                           {SsStorageColumns, true},
                           {SsStorageRows, true}};

// A task and all that it points to. Every array is a heap block of its exact size, so that the
// address sanitizer sees a step beyond it. Tests set further fields of the task directly.
template <class T>
class DataSet {
 public:
  // Without observations.
  explicit DataSet(int p, Form form = {}) : form_(form) {
    byPrecision<T>(__nepdSSNewTask, __nepsSSNewTask)(&task, integer(p), nullptr, nullptr, nullptr,
                                                     nullptr, nullptr, form.wideIntegers);
  }
  explicit DataSet(const Table<T>& table, Form form = {}) : DataSet(table.p, form) { load(table); }
  ~DataSet() { __nepSSDeleteTask(&task); }
  DataSet(const DataSet&) = delete;

  // Puts these observations, weights and indices in the place of those before.
  void load(const Table<T>& table) {
    const int n = table.n();
    const Steps steps = stepsOf(form_.storage == SsStorageRows, table.p, n);
    x = std::vector<T>(table.x.size());
    for (int i = 0; i < n; ++i) {
      for (int j = 0; j < table.p; ++j) {
        x[j * steps.variable + i * steps.observation] = table.at(i, j);
      }
    }
    weights = std::vector<T>(table.weights);
    task->dimensionPtr = integer(table.p);
    task->observationCountPtr = integer(n);
    task->observationStoragePtr = integer(form_.storage);
    task->observations = x.data();
    task->weights = weights.empty() ? nullptr : weights.data();
    task->indices = table.included.empty() ? nullptr : integers(table.included);
  }

  // Integers of the task's width, and reals, that live as long as the task.
  const void* integer(std::int64_t value) { return integers(std::vector{value}); }
  template <class Integer = int>
  const void* integers(const std::vector<Integer>& values) {
    if (form_.wideIntegers) return wide_.emplace_back(values.begin(), values.end()).data();
    return narrow_.emplace_back(values.begin(), values.end()).data();
  }
  const T* reals(const std::vector<T>& values) { return reals_.emplace_back(values).data(); }

  std::int32_t run(decltype(&_nepdSSBasic) entry, std::uint64_t estimates, std::uint32_t method,
                   const ThreadServices* services = &kSerialThreads) {
    return entry(task, static_cast<std::uint32_t>(estimates),
                 static_cast<std::uint32_t>(estimates >> 32), method, 0, services);
  }

  SSTask* task = nullptr;
  std::vector<T> x, weights;  // as the task has them

 private:
  Form form_;
  std::list<std::vector<std::int32_t>> narrow_;
  std::list<std::vector<std::int64_t>> wide_;
  std::list<std::vector<T>> reals_;
};

}  // namespace rud
