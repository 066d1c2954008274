//===- ConstantRecords.cpp - What the driver puts into constant registers -===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/ShaderRegisters.h"
#include "ShaderObject/StageRecords.h"
#include "llvm/ADT/BitVector.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

using metadata::PAVONA_CBCACHE_ENTRY;

// Turns components and bytes into vec4 units, where a vec4 has 4 components or 16 bytes. 8
// components at register 20 from byte 32 become 2 registers at 5 from row 2.
PAVONA_CBCACHE_ENTRY makeCacheEntry(const ConstBufferDescriptor &From) {
  PAVONA_CBCACHE_ENTRY Entry = {From.numComponents / 4, From.firstRegister / 4, From.buffer,
                                From.byteOffset / 16};
  // Those that stages share have the end of the file to themselves, and are copied from row 0 on,
  // also when the shader only reads later ones.
  constexpr uint32_t First = 2016, Last = 2047;
  if (From.buffer == SlotOfPushConstants && From.firstRegister >= First &&
      From.firstRegister <= Last) {
    // Needs the old target, so it comes before the next line. 8 components at register 2024 start
    // as 2 registers at 506. They become 4 registers at 504, which cover the two rows in front as
    // well.
    Entry.numVec4Regs += Entry.targetVecReg - First / 4;
    Entry.targetVecReg = First / 4;
    Entry.sourceVec4Offset = 0;
  }
  return Entry;
}

uint32_t fillCBCache(Filling &F, metadata::PAVONA_CBCACHE &Record) {
  if (!F.Context.getObject())
    return MetadataResult::NoObject;
  uint32_t Key = F.Context.getKey(), Slot = getSlotWithConstants(F.Context);
  ObjectSection Mappings, Usage;
  if (uint32_t Failure =
          F.Context.getSectionOfObject(SECT_CONST_BUF_DESCRIPTORS, Key, Slot, Mappings))
    return Failure;
  if (uint32_t Failure = F.Context.getSectionOfObject(SECT_CONST_BUF_USAGE, Key, Slot, Usage))
    return Failure;
  // Without a usage element both fields stay 0, and the mappings are still told.
  if (Usage.size() == 1) {
    auto Words = Usage.get<ConstBufferUsageRecord>();
    Record.fullyMappedSlots.word = Words.fullyMappedSlots;
    Record.neededRegisters = Words.neededRegisters;
  }

  std::vector<PAVONA_CBCACHE_ENTRY> Entries;
  // One bit for each vec4 register that an earlier entry fills.
  BitVector Taken;
  for (uint32_t I = 0; I != Mappings.size(); ++I) {
    PAVONA_CBCACHE_ENTRY Entry = makeCacheEntry(Mappings.get<ConstBufferDescriptor>(I));
    constexpr uint64_t FileSize = 1 << 16; // more than any chip has
    // Added in 64 bits, as two large 32-bit numbers could wrap to a small end and pass the check
    // below.
    uint64_t End = uint64_t(Entry.targetVecReg) + Entry.numVec4Regs;
    // Checked before the bit vector grows, so a broken entry can't make it huge. Entries without
    // registers collide with nothing, but stay in the list.
    bool Collides = Entry.numVec4Regs && End > FileSize;
    if (!Collides && Entry.numVec4Regs) {
      if (Taken.size() < End)
        Taken.resize(End);
      // Looked up before the entry's own bits are set, or it would collide with itself. Targets 4
      // to 5 and then 5 to 6 share register 5 and are refused.
      Collides = Taken.find_first_in(Entry.targetVecReg, End) != -1;
      Taken.set(Entry.targetVecReg, End);
    }
    if (Collides) {
      F.Context.report("Collision found in constant buffer mapping data, error in "
                       "compiler-generated metadata.\n");
      return MetadataResult::Reported;
    }
    Entries.push_back(Entry);
  }
  Record.numConstantBufferCacheEntries = Entries.size();
  return F.copyRecords(makeArrayRef(Entries), Record.constantBufferCacheEntries);
}

uint32_t fillDynamicCBCache(Filling &F, metadata::PAVONA_DYNAMIC_CBCACHE &Record) {
  return copySection(F, SECT_DYNAMIC_CONST_BUF_CACHE, Record.numDynamicCBCacheEntries,
                     Record.dynamicCBCacheEntries);
}

uint32_t fillConstColorOutput(Filling &F, metadata::PAVONA_CONST_COLOR_OUTPUT &Record) {
  return copySection(F, SECT_CONST_COLOR_OUTPUTS, Record.numConstColorOutputEntries,
                     Record.constColorOutputEntries);
}

} // namespace zcc
