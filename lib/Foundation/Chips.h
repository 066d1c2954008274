//===- Chips.h - What the selected chip can do ----------------------------===//
//
// Every chip is a constant record of flags, values and workarounds for hardware
// faults. ChipFeatures.def says what each one means, Chips.def which chip has it.
//
// Each thread has a selection of its own, so compiles for different chips can run
// at the same time. A question costs a few loads:
//
//   if (getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC)) ...
//   unsigned Waves = getChipValue(ChipValue::MaxWaves);
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_CHIPS_H
#define ZGPU_FOUNDATION_CHIPS_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <algorithm>
#include <cstdint>

namespace zgpu {

enum class ChipFlag : unsigned {
#define CHIP_FLAG(Number, Name) Name = Number,
#include "Foundation/ChipFeatures.def"
};
constexpr unsigned NumChipFlags = 256;

/// Limits, sizes and costs. -1 means that the chip has no such thing.
enum class ChipValue : unsigned {
#define CHIP_VALUE(Number, Name, Usual) Name = Number,
#include "Foundation/ChipFeatures.def"
};
constexpr unsigned NumChipValues = std::max({
#define CHIP_VALUE(Number, Name, Usual) Number + 1,
#include "Foundation/ChipFeatures.def"
});

enum class Workaround : unsigned {
#define CHIP_WORKAROUND(Number, Name) Name = Number,
#include "Foundation/ChipFeatures.def"
};
constexpr unsigned NumWorkarounds = 192;

/// What a chip has, without its id.
struct ChipRecord {
  uint64_t Flags[NumChipFlags / 64];
  uint64_t Workarounds[NumWorkarounds / 64];
  int32_t Values[NumChipValues];
};

/// The faults of a chip that the compiler must avoid. Where two lines of chips have the same fault
/// under two numbers, a function asks for both.
class Workarounds {
public:
  explicit Workarounds(const ChipRecord &Record) : Words(Record.Workarounds) {}

  bool has(Workaround W) const { return Words[unsigned(W) / 64] >> (unsigned(W) % 64) & 1; }
  template <typename... Ts> bool hasAny(Ts... Ws) const { return (has(Ws) || ...); }

  bool InsertICINV() const {
    return hasAny(Workaround::InsertICINVKite, Workaround::InsertICINVLoon);
  }
  bool SerializeFlaggedLoads() const {
    return hasAny(Workaround::SerializeFlaggedLoadsKite, Workaround::SerializeFlaggedLoadsLoon);
  }
  bool AliasOffsetSampler() const {
    return hasAny(Workaround::AliasOffsetSamplerLoon, Workaround::AliasOffsetSamplerOriole);
  }
  bool EnhancedPredicationAllowed() const {
    return hasAny(Workaround::EnhancedPredicationAllowedLoon,
                  Workaround::EnhancedPredicationAllowedOriole);
  }
  bool PostSchedA0Workaround() const {
    return hasAny(Workaround::SamLockRegionWorkaroundA, Workaround::SamLockRegionWorkaroundB);
  }
  bool VertexConstLimit508() const {
    return hasAny(Workaround::VertexConstLimit508Loon, Workaround::VertexConstLimit508Oriole);
  }
  bool PGPRRemapBlock() const {
    return hasAny(Workaround::PGPRRemapBlockA, Workaround::PGPRRemapBlockB);
  }
  bool SerializeGenericAtomics() const {
    return hasAny(Workaround::SerializeGenericAtomicsLoon,
                  Workaround::SerializeGenericAtomicsOriole);
  }
  bool GetGprBaseRepeatsSource() const {
    return hasAny(Workaround::GetGprBaseRepeatsSourceLoon,
                  Workaround::GetGprBaseRepeatsSourceOriole);
  }
  bool PadHullData() const {
    return hasAny(Workaround::PadHullDataLoon, Workaround::PadHullDataOriole);
  }

private:
  const uint64_t *Words;
};

class GpuCapabilities {
public:
  constexpr GpuCapabilities(uint32_t ChipId, const ChipRecord &Record)
      : ChipId(ChipId), Record(&Record) {}

  /// NoChip when none is selected; the record then holds defaults.
  uint32_t getChipId() const { return ChipId; }
  bool hasChip() const { return ChipId != NoChip; }

  bool getFlag(ChipFlag F) const {
    return Record->Flags[unsigned(F) / 64] >> (unsigned(F) % 64) & 1;
  }
  int32_t getValue(ChipValue V) const { return Record->Values[unsigned(V)]; }
  uint32_t getUnsignedValue(ChipValue V) const { return getValue(V); }
  Workarounds getWorkarounds() const { return Workarounds(*Record); }

  static constexpr uint32_t NoChip = 0xFFFFFFFF;

private:
  uint32_t ChipId;
  const ChipRecord *Record;
};

/// All chips, by their ids.
llvm::ArrayRef<GpuCapabilities> getAllChips();

/// The chip that a name or a target triple denotes, "q100v1" for example. Null when there is none.
const GpuCapabilities *findChip(llvm::StringRef Name);

/// Selects a chip for the calling thread. Returns false when no chip has this id; then none is
/// selected. An unknown revision of an Oriole or Quail chip stands for the latest known one.
bool selectChip(uint32_t ChipId);

/// The calling thread's chip.
const GpuCapabilities &getTargetFeatures();
inline bool getTargetFeatureFlag(ChipFlag F) { return getTargetFeatures().getFlag(F); }
inline uint32_t getChipValue(ChipValue V) { return getTargetFeatures().getUnsignedValue(V); }
/// Can a uniform register have half precision?
inline bool hasHalfUniformRegisters() {
  return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_HALF_UGPRS) &&
         !getTargetFeatures().getWorkarounds().has(Workaround::KiteErrata268AllowHugprsInMovsDst);
}

/// Gives the thread its former chip back at the end of a step that selects one.
class ChipSelectionScope {
public:
  ChipSelectionScope();
  ~ChipSelectionScope();
  ChipSelectionScope(const ChipSelectionScope &) = delete;
  ChipSelectionScope &operator=(const ChipSelectionScope &) = delete;

private:
  const GpuCapabilities &Saved;
};

} // namespace zgpu

#endif
