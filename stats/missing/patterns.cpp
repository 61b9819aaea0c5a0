// Observations grouped by the variables that they lack.
//
// A hash table over the lists of missing variables keeps the time linear, also when nearly every
// observation has a pattern of its own.

#include <algorithm>

#include "stats/missing/missing.h"

namespace rud::missing {
namespace {

// The high bits are the well mixed ones.
std::uint64_t hashOf(const std::int32_t* variables, Index count) {
  constexpr std::uint64_t kGoldenRatio = 0x9E3779B97F4A7C15;
  std::uint64_t hash = 0;
  for (Index r = 0; r < count; ++r) hash = (std::rotl(hash, 29) + variables[r] + 1) * kGoldenRatio;
  return hash;
}

}  // namespace

template <class T>
bool Patterns::group(const Data<T>& data, Index holes) {
  struct Incomplete {
    Member member;
    Pattern* pattern;
  };
  const Index most = std::min(data.n, holes);
  const int slotBits = std::bit_width(static_cast<std::uint64_t>(most)) + 1;
  const std::uint64_t slotCount = std::uint64_t{1} << slotBits;
  const auto slots = Block<Pattern*>::takeZeroed(slotCount);
  const auto incomplete = Block<Incomplete>::take(most);
  patterns_ = Block<Pattern>::take(most);
  variables_ = Block<std::int32_t>::take(holes + std::int64_t{1});
  members_ = Block<Member>::take(most);
  if (!slots || !incomplete || !patterns_ || !variables_ || !members_) return false;

  std::int32_t* lacking = variables_.get();  // behind the lists of the patterns so far
  std::int32_t offset = 0;
  Index found = 0;
  for (std::int32_t i = 0; i < data.n; ++i) {
    std::int32_t count = 0;
    for (std::int32_t j = 0; j < data.p; ++j) {
      lacking[count] = j;  // without a branch, hence the spare element
      count += isMissing(data.at(i, j));
    }
    if (count == 0) continue;
    const auto differs = [&](const Pattern* known) {
      return known->variableCount != count ||
             !std::equal(lacking, lacking + count, known->variables);
    };
    Index slot = static_cast<Index>(hashOf(lacking, count) >> (64 - slotBits));
    while (slots[slot] && differs(slots[slot])) slot = (slot + 1) & (slotCount - 1);
    if (!slots[slot]) {
      slots[slot] = &(patterns_[count_++] = {lacking, nullptr, count, 0});
      lacking += count;
    }
    ++slots[slot]->memberCount;
    incomplete[found++] = {{i, offset}, slots[slot]};
    offset += count;
  }

  // Each pattern's stretch of the members is filled from its end.
  Member* end = members_.get();
  for (std::size_t k = 0; k < count_; ++k) patterns_[k].members = end += patterns_[k].memberCount;
  for (Index k = found; k-- > 0;) *--incomplete[k].pattern->members = incomplete[k].member;
  return true;
}

template bool Patterns::group(const Data<float>&, Index);
template bool Patterns::group(const Data<double>&, Index);

}  // namespace rud::missing
