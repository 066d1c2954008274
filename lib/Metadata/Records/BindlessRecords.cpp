//===- BindlessRecords.cpp - Bindless groups and their hardware slots -----===//
//
// Groups of resources that the hardware doesn't know get slots. The driver learns which of a
// group's resources go where, in three levels: slot types, their groups, and the ranges of a group.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Records/Filling.h"
#include "ShaderObject/Records.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

/// SECT_48
struct MappingEntry {
  uint32_t stageMask, group, resourceType, numEntries, firstIndex, slotType, slot, reserved;
};

std::vector<MappingEntry> readMappings(const ObjectSection &Section) {
  std::vector<MappingEntry> Entries;
  for (uint32_t I = 0; I != Section.size(); ++I)
    Entries.push_back(Section.get<MappingEntry>(I));
  return Entries;
}

/// A type of slots for each set of stages. Sets of one type don't overlap.
std::vector<MappingEntry> collectTypes(ArrayRef<MappingEntry> Entries) {
  std::vector<MappingEntry> Types;
  for (MappingEntry Entry : Entries) {
    bool IsKnown = false;
    for (MappingEntry &Type : Types) {
      if (Type.slotType != Entry.slotType)
        continue;
      if (Type.stageMask == Entry.stageMask) {
        IsKnown = true;
        break;
      }
      if (!(Type.stageMask & Entry.stageMask))
        continue;
      uint32_t Difference = Type.stageMask ^ Entry.stageMask;
      (Difference & Type.stageMask ? Type : Entry).stageMask = Difference;
    }
    if (!IsKnown)
      Types.push_back(Entry);
  }
  return Types;
}

uint32_t fillBindlessGroupEmulationData(Filling &F,
                                        metadata::PAVONA_BINDLESS_GROUP_EMULATION_DATA &Record,
                                        ArrayRef<MappingEntry> Entries,
                                        const MappingEntry &Example) {
  std::vector<metadata::PAVONA_BINDLESS_EMULATION_MAPPING_RANGE> Ranges;
  for (const MappingEntry &Entry : Entries)
    if (Entry.stageMask == Example.stageMask && Entry.group == Example.group &&
        Entry.resourceType == Example.resourceType && Entry.slotType == Example.slotType)
      Ranges.push_back({Entry.firstIndex, Entry.slot, Entry.numEntries});
  Record.resourceType = Example.resourceType;
  Record.apiBindlessGroup = Example.group;
  Record.numMappings = Ranges.size();
  return F.copyRecords(makeArrayRef(Ranges), Record.mappings);
}

uint32_t fillBindlessMappingData(Filling &F, metadata::PAVONA_BINDLESS_MAPPING_DATA &Record,
                                 ArrayRef<MappingEntry> Entries, const MappingEntry &Example) {
  std::vector<MappingEntry> Groups;
  for (const MappingEntry &Entry : Entries) {
    if (Entry.slotType != Example.slotType || !(Entry.stageMask & Example.stageMask))
      continue;
    Record.numEmulationHWSlots = std::max(Record.numEmulationHWSlots, Entry.slot + 1);
    if (none_of(Groups, [&Entry](const MappingEntry &Group) {
          return Group.group == Entry.group && Group.resourceType == Entry.resourceType;
        }))
      Groups.push_back(Entry);
  }
  Record.slotType = Example.slotType;
  Record.shaderStageMask.word = Example.stageMask;
  Record.numEmulatedGroups = Groups.size();
  return F.fillArray(Groups.size(), Record.emulatedGroups,
                     [&](auto &Element, uint64_t I, Filling &Inner) {
                       return fillBindlessGroupEmulationData(Inner, Element, Entries, Groups[I]);
                     });
}

uint32_t failWithoutExample(Filling &F) {
  F.Context.report("No group example passed in, wrong function called?\n");
  return MetadataResult::Reported;
}

} // namespace

uint32_t fillBindlessData(Filling &F, metadata::PAVONA_BINDLESS_DATA &Record) {
  ObjectSection Section, Features;
  if (uint32_t Failure = F.Context.getSection(SECT_48, Section))
    return Failure;
  if (uint32_t Failure = F.Context.getSection(SECT_49, Features))
    return Failure;
  const uint32_t Support = Features.empty() ? 0 : Features.get<uint32_t>(); // few objects say it
  Record.bindlessTextureSupport = Support;
  Record.bindlessSamplerSupport = Support >> 1;
  Record.bindlessCBufferSupport = Support >> 2;
  Record.bindlessRWBufferSupport = Support >> 3;
  Record.bindlessVertexSupport = Support >> 4;
  Record.bindlessImageSupport = Support >> 5;
  Record.bindlessAccelerationStructureSupport = Support >> 7;

  std::vector<MappingEntry> Entries = readMappings(Section);
  std::vector<MappingEntry> Types = collectTypes(Entries);
  Record.numBindlessTypes = Types.size();
  return F.fillArray(Types.size(), Record.bindlessTypes,
                     [&](auto &Element, uint64_t I, Filling &Inner) {
                       return fillBindlessMappingData(Inner, Element, Entries, Types[I]);
                     });
}

// Both are known only within the structure around them.
uint32_t fillLoneMappingData(Filling &F, metadata::PAVONA_BINDLESS_MAPPING_DATA &) {
  return failWithoutExample(F);
}
uint32_t fillLoneGroupEmulationData(Filling &F, metadata::PAVONA_BINDLESS_GROUP_EMULATION_DATA &) {
  return failWithoutExample(F);
}

} // namespace zcc
