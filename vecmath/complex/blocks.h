// For the complex kernels: the loop around a formula.
//
// As for the real kernels there are two functions. The fast one computes registers of lanes, here
// one of real and one of imaginary parts, and answers which lanes it does not serve, as a mask. The
// careful one computes one such element from the caller's own bits. Reports come in ascending
// order, each after its result is stored, and what a callback put in place of the result stays.
//
//   const MxcsrScope control(Denormals::callers);
//   complexBlocks<expFast, expCareful>(n, a, r, "vzExp");
//
//   inline int expFast(ComplexDoubles z, ComplexDoubles& w);
//   Outcome<Complex<double>> expCareful(Complex<double> z);     or the value alone, and no name
//
// A real argument or result is a plain register and a plain number. A fast function for singles
// takes either Floats or Doubles; for Doubles the loop widens the arguments and rounds the results,
// those of marked lanes too. The loops are RUD_LOOPs: a kernel calls them right under its scopes.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <type_traits>

#include "vecmath/complex/elements.h"
#include "vecmath/frame/fpcontrol.h"
#include "vecmath/lanes/lanes.h"

namespace rud {

template <class V>
struct ComplexLanes {
  V re, im;
};
using ComplexFloats = ComplexLanes<Floats>;
using ComplexDoubles = ComplexLanes<Doubles>;

inline ComplexDoubles splat(Complex<double> z) { return {splat(z.re), splat(z.im)}; }
inline Complex<double> firstLane(ComplexDoubles z) { return {z.re[0], z.im[0]}; }

inline ComplexDoubles lowerHalf(ComplexFloats z) { return {lowerHalf(z.re), lowerHalf(z.im)}; }
inline ComplexDoubles upperHalf(ComplexFloats z) { return {upperHalf(z.re), upperHalf(z.im)}; }
inline ComplexFloats narrow(ComplexDoubles lower, ComplexDoubles upper) {
  return {narrow(lower.re, upper.re), narrow(lower.im, upper.im)};
}

// z where a flag is set, else 1 + i: a formula must not see the lanes that it doesn't serve, for
// the caller may have exceptions unmasked.
inline ComplexDoubles servedOnly(Longs flags, ComplexDoubles z) {
  return {select(flags, z.re, splat(1.0)), select(flags, z.im, splat(1.0))};
}

// Sets aside the elements that have a part whose magnitude is not in [low, high), and answers them
// as a mask.
template <class V>
inline int setAsideOutside(ComplexLanes<V>& z, LaneType<V> low, LaneType<V> high) {
  return setAside(z.re, z.im,
                  outside(magnitude(z.re), low, high) | outside(magnitude(z.im), low, high));
}

// As many elements as a register has lanes, the way they lie in memory.
template <class V>
struct Interleaved {
  V lower, upper;
};

namespace blocks {

template <class Element>
constexpr std::ptrdiff_t kLength = kLanes<PartOf<Element>>;

template <class Element>
inline auto loadBlock(const Element* p) {
  if constexpr (AnyComplex<Element>) {
    return Interleaved{load(&p->re), load(&p[kLength<Element> / 2].re)};
  } else {
    return load(p);
  }
}
template <class Element, class Block>
inline void storeBlock(Element* p, Block x) {
  if constexpr (AnyComplex<Element>) {
    store(&p->re, x.lower);
    store(&p[kLength<Element> / 2].re, x.upper);
  } else {
    store(p, x);
  }
}

// Between memory's order and a formula's; real numbers have only one.
inline auto separated(auto x) { return x; }
inline auto interleaved(auto x) { return x; }
template <class V>
inline ComplexLanes<V> separated(Interleaved<V> z) {
  return {shuffled(z.lower, z.upper, [](int lane) { return 2 * lane; }),
          shuffled(z.lower, z.upper, [](int lane) { return 2 * lane + 1; })};
}
template <class V>
inline Interleaved<V> interleaved(ComplexLanes<V> z) {
  constexpr int kCount = sizeof(V) / sizeof(z.re[0]);
  constexpr auto from = [](int lane) { return lane / 2 + lane % 2 * kCount; };
  return {shuffled(z.re, z.im, from),
          shuffled(z.re, z.im, [=](int lane) { return from(lane + kCount); })};
}

// Makes fast(x..., y&) a formula(y&, x...) on whole blocks.
template <class Fast>
inline auto onParts(Fast fast) {
  return [=](auto& y, auto... x) {
    decltype(separated(y)) result;
    int marked;
    if constexpr (std::is_invocable_v<Fast, decltype(separated(x))..., decltype(result)&>) {
      marked = fast(separated(x)..., result);
    } else {
      decltype(lowerHalf(result)) lower, upper;
      marked = fast(lowerHalf(separated(x))..., lower);
      marked |= fast(upperHalf(separated(x))..., upper) << kLanes<double>;
      result = narrow(lower, upper);
    }
    y = interleaved(result);
    return marked;
  };
}

// A function as a type, so that calls of it are inlined.
template <auto kFunction>
constexpr auto kCall = [](auto&&... x) -> decltype(kFunction(x...)) { return kFunction(x...); };

struct Stop {
  std::ptrdiff_t at;
  int marked;
};

// Goes through whole blocks until one has marked lanes. The results of that one are held back, so
// that its arguments are still there when a call works in place.
template <class R, class Formula, class... A>
[[gnu::noinline, gnu::flatten]] Stop untilMarked(std::ptrdiff_t i, std::ptrdiff_t end, R* r,
                                                 R* held, Formula formula, const A*... a) {
  for (; i + kLength<R> <= end; i += kLength<R>) {
    decltype(loadBlock(r)) y;
    if (const int marked = formula(y, loadBlock(a + i)...)) [[unlikely]] {
      storeBlock(held, y);
      return {i, marked};
    }
    storeBlock(r + i, y);
  }
  return {i, 0};
}

// Elements are copied as integers: an x87 register would change a signalling NaN.
template <class Element>
inline auto paddedWithLast(const Element* a, std::ptrdiff_t count) {
  std::array<Element, kLength<Element>> block;
  for (std::ptrdiff_t lane = 0; lane < kLength<Element>; ++lane) {
    std::memcpy(&block[lane], a + std::min(lane, count - 1), sizeof(Element));
  }
  return block;
}

// Element i by the careful function, with its report.
template <class R, class Careful, class... A>
[[gnu::noipa]] void finishElement(std::ptrdiff_t i, R* r, const char* name, Careful careful,
                                  const A*... a) {
  const Outcome<R> outcome{careful(a[i]...)};
  r[i] = outcome.value;
  if constexpr ((std::is_same_v<A, R> && ...)) {
    if (outcome.status == VecStatusOk) return;
    const std::array arguments = {a...};
    leaveWideRegisters();
    ReportError(outcome.status, static_cast<std::int32_t>(i), arguments.front(), arguments.back(),
                r, r, name);
  }
}

// The elements from i to before end.
template <class R, class Formula, class Careful, class... A>
RUD_LOOP void runComplex(std::ptrdiff_t i, std::ptrdiff_t end, R* r, const char* name,
                         Formula formula, Careful careful, const A*... a) {
  R held[kLength<R>];
  while (i < end) {
    Stop stop = {i, 0};
    if (end - i >= kLength<R>) stop = untilMarked(i, end, r, held, formula, a...);
    const std::ptrdiff_t count = std::min(end - stop.at, kLength<R>);
    if (count > 0 && !stop.marked) {
      stop.marked = untilMarked(0, kLength<R>, held, held, formula,
                                paddedWithLast(a + stop.at, count).data()...)
                        .marked;
    }
    i = stop.at;
    for (std::ptrdiff_t lane = 0; lane < count; ++lane, ++i) {
      if (stop.marked >> lane & 1) {
        finishElement(i, r, name, careful, a...);
      } else {
        std::memcpy(r + i, held + lane, sizeof(R));
      }
    }
  }
}

}  // namespace blocks

// fast(z, w&) -> mask; careful(z). Argument or result may be real.
template <auto kFast, auto kCareful, class A, class R>
inline void complexBlocks(std::int32_t n, const A* a, R* r, const char* name = nullptr) {
  using namespace blocks;
  runComplex(0, n, r, name, onParts(kCall<kFast>), kCall<kCareful>, a);
}

// fast(a, b, w&) -> mask; careful(a, b)
template <auto kFast, auto kCareful, AnyComplex C>
inline void complexBlocks(std::int32_t n, const C* a, const C* b, C* r, const char* name) {
  using namespace blocks;
  runComplex(0, n, r, name, onParts(kCall<kFast>), kCall<kCareful>, a, b);
}

// The same with one b for all elements, over Doubles. Reports show a twice.
template <auto kFast, auto kCareful, AnyComplex C>
inline void complexBlocks(std::int32_t n, const C* a, C b, C* r, const char* name) {
  const auto fast = [b](ComplexDoubles z, ComplexDoubles& w) {
    return kFast(z, splat(widened(b)), w);
  };
  const auto careful = [b](C z) { return kCareful(z, b); };
  blocks::runComplex(0, n, r, name, blocks::onParts(fast), careful, a);
}

// For a function without a formula over lanes.
template <auto kCareful, AnyComplex C>
inline void eachElement(std::int32_t n, const C* a, C* r, const char* name = nullptr) {
  for (std::int32_t i = 0; i < n; ++i)
    blocks::finishElement(i, r, name, blocks::kCall<kCareful>, a);
}

}  // namespace rud
