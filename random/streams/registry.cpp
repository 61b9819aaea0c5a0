// The generators by their identifiers: the built-in ones and those that callers register.

#include <array>
#include <atomic>

#include "core/services.h"
#include "random/generators/abstract.h"
#include "random/streams/stream.h"

namespace rud {
namespace {

// Splits a generator identifier into table, row and parameter set, and adds rows for callers' own
// generators. Identifiers from 1 << 20 up hold row + 1 from bit 20 on and the set below it, and
// index the current table; smaller ones index the legacy table. The split checks nothing, so
// __nepIsBrngValid has to accept its result before a row is read. Registration changes the current
// table alone.
constexpr int RngBrngIdShift = 20;
constexpr std::int32_t RngBrngIdSetMask = 0xFFFFF;
constexpr std::int32_t kBuiltInRows = 16;
constexpr std::int32_t RngLegacyRowCount = 279;

#define RUD_ROW(NAME, ...) \
  { __VA_ARGS__, __nepBRng##NAME##InitStream, __nepsBRng##NAME, __nepdBRng##NAME, __nepiBRng##NAME }

// stateSize, seedCount, zeroPossible, wordBytes, bitCount
constexpr BrngProperties kBuiltIn[kBuiltInRows] = {
    RUD_ROW(MCG31M1, 24, 1, 0, 4, 31),
    RUD_ROW(R250, 1024, 252, 1, 4, 32),
    RUD_ROW(MRG32K3A, 40, 6, 1, 4, 32),
    RUD_ROW(MCG59, 32, 1, 0, 8, 59),
    RUD_ROW(WH, 48, 4, 1, 16, 24),
    RUD_ROW(Sobol, 11712, 2604, 0, 4, 32),
    RUD_ROW(Niederr, 84288, 10498, 0, 4, 32),
    RUD_ROW(MT19937, 2520, 625, 1, 4, 32),
    RUD_ROW(MT2203, 312, 70, 1, 4, 32),
    RUD_ROW(iAbstract, sizeof(IAbstractState), 0, 1, 4, 32),
    RUD_ROW(dAbstract, sizeof(DAbstractState), 0, 1, 4, 32),
    RUD_ROW(sAbstract, sizeof(SAbstractState), 0, 1, 4, 32),
    RUD_ROW(SFMT19937, 2536, 625, 1, 4, 32),
    RUD_ROW(TRNG, 24, 1, 0, 4, 32),
    RUD_ROW(ARS5, 72, 8, 1, 4, 32),
    RUD_ROW(PHILOX4X32X10, 64, 8, 1, 4, 32),
};
// Positions in kBuiltIn, counted from 0. They also make the identifiers: MT19937 in row 7 answers
// to 8 << 20, so moving a row changes public numbers as well as these constants.
constexpr std::int32_t kWhRow = 4, kSobolRow = 5, kNiederrRow = 6, kMt2203Row = 8;

using Table = std::array<BrngProperties, RngBrngTableRows>;

constexpr Table currentTable() {
  Table table{};
  std::copy(std::begin(kBuiltIn), std::end(kBuiltIn), table.begin());
  return table;
}

// The older numbers gave each parameter set of WH a row of its own.
constexpr Table legacyTable() {
  Table table{};
  std::copy_n(kBuiltIn, kWhRow, table.begin());
  std::fill_n(table.begin() + RngLegacyIdWh, RngWhSetCount, kBuiltIn[kWhRow]);
  table[RngLegacyIdSobol] = kBuiltIn[kSobolRow];
  table[RngLegacyIdNiederr] = kBuiltIn[kNiederrRow];
  return table;
}

// A row is written before the count that makes it valid.
constinit std::atomic<std::int32_t> RngBrngRowCount{kBuiltInRows};
constinit std::int32_t registryLock = 0;

constexpr std::int32_t setsOf(std::int32_t row) {
  return row == kWhRow ? RngWhSetCount : row == kMt2203Row ? RngMt2203SetCount : 1;
}

}  // namespace
}  // namespace rud

using namespace rud;

// The tables as C arrays; an array has no constant expression that could fill it.
extern "C" {
// An alias names its target by symbol, hence the unmangled names. constinit has the tables filled
// before any dynamic initialiser can look up or register a generator.
constinit Table rudCurrentGenerators = currentTable();
constinit Table rudLegacyGenerators = legacyTable();
extern BrngProperties __RegBrngsNew[RngBrngTableRows]
    __attribute__((alias("rudCurrentGenerators")));
extern BrngProperties __RegBrngs[RngBrngTableRows] __attribute__((alias("rudLegacyGenerators")));
}

const BrngProperties* __nepGetBrngBaseOffset(int32_t brngId, int32_t* row, int32_t* set) {
  if (brngId >= 1 << RngBrngIdShift) {
    *row = (brngId >> RngBrngIdShift) - 1;
    *set = brngId & RngBrngIdSetMask;
    return __RegBrngsNew;
  }
  // All legacy WH numbers fold onto the first WH row, with the offset as the set: RngLegacyIdWh +
  // 3 gives row RngLegacyIdWh, set 3.
  const bool wh = brngId >= RngLegacyIdWh && brngId < RngLegacyIdWh + RngWhSetCount;
  *row = wh ? RngLegacyIdWh : brngId;
  *set = wh ? brngId - RngLegacyIdWh : 0;
  return __RegBrngs;
}

int32_t __nepIsBrngValid(const BrngProperties* table, int32_t row, int32_t set) {
  // The legacy split yields only sets in range, so just the row is checked there. In the current
  // table (8 << 20) + 1 gives row 7, set 1, and fails because setsOf(7) is 1.
  const bool valid = table == __RegBrngs ? row >= 0 && row < RngLegacyRowCount
                                         : row < RngBrngRowCount.load(std::memory_order_acquire) &&
                                               set < setsOf(row);
  return valid ? RngStatusOk : RngStatusBadBrngId;
}

int32_t __nepGetBrngProperties(int32_t brngId, BrngProperties* out) {
  std::int32_t row, set;
  const BrngProperties* table = __nepGetBrngBaseOffset(brngId, &row, &set);
  const std::int32_t status = __nepIsBrngValid(table, row, set);
  if (status == RngStatusOk) *out = table[row];
  return status;
}

int32_t __nepGetNumRegBrngs() { return RngBrngRowCount.load(std::memory_order_acquire); }

int32_t __nepRegisterBrng(const BrngProperties* p) {
  if (p->stateSize < 0) return RngStatusStateSizeInvalid;
  if (p->wordBytes != 4 && p->wordBytes != 8 && p->wordBytes != 16)
    return RngStatusWordBytesInvalid;
  if (p->seedCount < 1) return RngStatusSeedCountInvalid;
  if (p->bitCount < 1) return RngStatusBitCountInvalid;
  if (!p->dBRng || !p->sBRng || !p->iBRng || !p->initStream) return RngStatusNullArgument;
  const LockScope lock(registryLock);
  // Relaxed is enough here: the count changes only under this lock.
  const std::int32_t row = RngBrngRowCount.load(std::memory_order_relaxed);
  if (row == RngBrngTableRows) return RngStatusRegistryFull;
  __RegBrngsNew[row] = *p;
  // Pairs with the acquire loads: a reader that sees the new count also sees the whole row.
  RngBrngRowCount.store(row + 1, std::memory_order_release);
  // The first registered generator lands in row 16 and gets 17 << 20, which is 17825792.
  return (row + 1) << RngBrngIdShift;
}
