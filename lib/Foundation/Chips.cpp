#include "Foundation/Chips.h"
#include "Foundation/TargetTriple.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zgpu {

constexpr unsigned NumProfiles = 41; // 0 is the one without a chip

#define VALUES(...)                                                                                \
  { __VA_ARGS__ }

/// One row of the table of values: the value's number and what it is in each profile.
struct ValueRow {
  unsigned Number;
  int32_t Values[NumProfiles];
};
constexpr ValueRow ValueRows[] = {
#define CHIP_VALUE(Number, Name, Values) {Number, VALUES Values},
#include "Foundation/Chips.def"
};

struct ProfileTable {
  ChipProfile Profiles[NumProfiles];
};

static constexpr ProfileTable buildProfiles() {
  ProfileTable Table = {{
#define CHIP_PROFILE(Number, F0, F1, F2, F3, W0, W1, W2) {{F0, F1, F2, F3}, {W0, W1, W2}, {}},
#include "Foundation/Chips.def"
  }};
  for (unsigned P = 0; P < NumProfiles; ++P) {
    for (int32_t &Value : Table.Profiles[P].Values)
      Value = -1;
    for (const ValueRow &Row : ValueRows)
      Table.Profiles[P].Values[Row.Number] = Row.Values[P];
  }
  return Table;
}
static constexpr ProfileTable Profiles = buildProfiles();

static constexpr GpuCapabilities Chips[] = {
#define CHIP(Id, Profile) {Id, Profiles.Profiles[Profile]},
#include "Foundation/Chips.def"
};
static constexpr GpuCapabilities WithoutChip = {GpuCapabilities::NoChip, Profiles.Profiles[0]};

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
