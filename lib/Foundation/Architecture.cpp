//===- Architecture.cpp - Generations of the GPU and what each inherits ---===//
//
// The reasons behind isArchInRange, and the checked ways into the tables.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Architecture.h"
#include <cassert>

namespace zgpu {

const char *getArchitectureName(uint32_t Arch) {
  static constexpr const char *Names[] = {"Corvid", "Ibis",   "Jacana", "Kite",
                                          "Loon",   "Oriole", "Quail",  "Oriole1"};
  assert(Arch < NumArchitectures && "Unhandled architecture");
  return Names[Arch];
}

Architecture getArchitecture(const GpuCapabilities &Chip) {
  // A newer generation has the flags of its ancestors too.
  if (Chip.getFlag(ChipFlag::ZF_HAS_ORIOLE1_ENCODING))
    return Oriole1;
  if (Chip.getFlag(ChipFlag::ZF_HAS_QUAIL_ENCODING))
    return Quail;
  if (Chip.getFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING))
    return Oriole;
  if (Chip.getFlag(ChipFlag::ZF_SUPPORTS_IMG_BINDLESS))
    return Loon;
  if (!Chip.getFlag(ChipFlag::ZF_HAS_KITE_ENCODING))
    assert(false && "Unsupported architecture in encoding");
  return Kite;
}

ArchitectureMatch matchAnyTypeRange(llvm::ArrayRef<ArchitectureRange> Ranges, uint32_t Arch) {
  ArchitectureMatch Match;
  for (const ArchitectureRange &Range : Ranges) {
    if (isArchInRange(Range, Arch))
      return {true, {}, {}};
    if (Range.since)
      Match.sinceFailures.push_back(*Range.since);
    if (Range.until)
      Match.untilFailures.push_back(*Range.until);
  }
  return Match;
}

} // namespace zgpu
