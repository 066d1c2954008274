#include "Foundation/Chips.h"
#include "Foundation/TargetTriple.h"
#include "zcc/ChipIds.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zgpu {
namespace ChipId = zcc::ChipId;

/// What the rows of Chips.def are made of.
namespace chip_rows {

/// One thing that a chip has of its own.
struct Difference {
  enum { Flag, Fault, AllFaults, Value } Of;
  unsigned Number;
  int32_t New;
};

/// A flag or a workaround: + says that a chip has it, - that it hasn't.
struct Bit {
  decltype(Difference::Of) Of;
  unsigned Number;
  constexpr Difference operator+() const { return {Of, Number, true}; }
  constexpr Difference operator-() const { return {Of, Number, false}; }
};
constexpr Bit Flag(unsigned Number) { return {Difference::Flag, Number}; }
constexpr Bit Fault(unsigned Number) { return {Difference::Fault, Number}; }
inline constexpr Bit AllFaults = {Difference::AllFaults, 0};

struct Figure {
  unsigned Number;
  constexpr Difference operator=(int32_t New) const { return {Difference::Value, Number, New}; }
};

#define CHIP_FLAG(Number, Name) inline constexpr Bit Name = Flag(Number);
#define CHIP_WORKAROUND(Number, Name) inline constexpr Bit Name = Fault(Number);
#define CHIP_VALUE(Number, Name, Usual) inline constexpr Figure Name = {Number};
#include "Foundation/ChipFeatures.def"

/// Two words with one number don't compile: a switch has each case once.
[[maybe_unused]] constexpr void checkNumbers(unsigned Number) {
  switch (Number) {
#define CHIP_FLAG(Number, Name) case Number:
#include "Foundation/ChipFeatures.def"
    break;
  }
  switch (Number) {
#define CHIP_WORKAROUND(Number, Name) case Number:
#include "Foundation/ChipFeatures.def"
    break;
  }
  switch (Number) {
#define CHIP_VALUE(Number, Name, Usual) case Number:
#include "Foundation/ChipFeatures.def"
    break;
  }
}

constexpr int32_t None = -1, Needed = -2;

/// What the table says of each value for all chips.
constexpr struct {
  ChipValue Value;
  int32_t Usual;
} UsualValues[] = {
#define CHIP_VALUE(Number, Name, Usual) {ChipValue::Name, Usual},
#include "Foundation/ChipFeatures.def"
};

constexpr void setBit(uint64_t *Words, unsigned Number, bool Set) {
  const uint64_t Mask = uint64_t(1) << (Number % 64);
  Words[Number / 64] = Set ? Words[Number / 64] | Mask : Words[Number / 64] & ~Mask;
}

constexpr void apply(ChipRecord &Chip, Difference D) {
  switch (D.Of) {
  case Difference::Flag:
    return setBit(Chip.Flags, D.Number, D.New);
  case Difference::Fault:
    return setBit(Chip.Workarounds, D.Number, D.New);
  case Difference::AllFaults:
    for (uint64_t &Word : Chip.Workarounds)
      Word = 0;
    return;
  case Difference::Value:
    Chip.Values[D.Number] = D.New;
  }
}

template <typename... Ts> constexpr ChipRecord like(ChipRecord Chip, Ts... Differences) {
  (apply(Chip, Differences), ...);
  return Chip;
}

/// A record that has no flags yet.
constexpr ChipRecord makeUsualRecord() {
  ChipRecord Record = {};
  for (int32_t &Value : Record.Values)
    Value = None;
  for (const auto &Row : UsualValues)
    Record.Values[unsigned(Row.Value)] = Row.Usual == Needed ? None : Row.Usual;
  return Record;
}

constexpr auto Nothing = ChipValue(NumChipValues);

/// The first value that every chip must have and this one hasn't.
constexpr ChipValue findForgotten(const ChipRecord &Chip) {
  for (const auto &Row : UsualValues)
    if (Row.Usual == Needed && Chip.Values[unsigned(Row.Value)] == None)
      return Row.Value;
  return Nothing;
}
template <ChipValue Forgotten> constexpr bool isWhole() {
  static_assert(Forgotten == Nothing, "this chip needs a value that its row doesn't give");
  return true;
}

#define WITHOUT_CHIP(...) constexpr ChipRecord NoChip = like(makeUsualRecord(), __VA_ARGS__);
#define CHIP(Name, ...)                                                                            \
  constexpr ChipRecord Name = like(__VA_ARGS__);                                                   \
  static_assert(isWhole<findForgotten(Name)>());
#include "Foundation/Chips.def"

} // namespace chip_rows

static constexpr GpuCapabilities Chips[] = {
#define CHIP(Name, ...) {ChipId::Name, chip_rows::Name},
#include "Foundation/Chips.def"
};
static constexpr GpuCapabilities WithoutChip = {GpuCapabilities::NoChip, chip_rows::NoChip};

static thread_local const GpuCapabilities *Selected = &WithoutChip;

ArrayRef<GpuCapabilities> getAllChips() { return Chips; }

const GpuCapabilities &getTargetFeatures() { return *Selected; }

const GpuCapabilities *findChip(StringRef Name) {
  Name = Name.split('-').first;
  Name.consume_back("_64"); // the same chip with wider pointers
  const GpuCapabilities *Chip = find_if(Chips, [&](const GpuCapabilities &Chip) {
    return Name == formatChipName(Chip.getChipId(), /*Pointers64=*/false);
  });
  return Chip == std::end(Chips) ? nullptr : Chip;
}

/// The chip with this id; for a revision that came after this table, the latest one that is known.
static const GpuCapabilities *findChip(uint32_t ChipId) {
  const GpuCapabilities *Latest = nullptr;
  for (const GpuCapabilities &Chip : Chips) {
    if (Chip.getChipId() == ChipId)
      return &Chip;
    if (Chip.getChipId() >> 8 == ChipId >> 8 && (!Latest || Latest->getChipId() < Chip.getChipId()))
      Latest = &Chip;
  }
  auto Family = ChipFamily(ChipId >> 24);
  return Family == ChipFamily::Oriole || Family == ChipFamily::Quail ? Latest : nullptr;
}

bool selectChip(uint32_t ChipId) {
  if (Selected->hasChip() && Selected->getChipId() == ChipId)
    return true;
  const GpuCapabilities *Chip = findChip(ChipId);
  Selected = Chip ? Chip : &WithoutChip;
  return Chip;
}

ChipSelectionScope::ChipSelectionScope() : Saved(*Selected) {}

ChipSelectionScope::~ChipSelectionScope() { Selected = &Saved; }

} // namespace zgpu
