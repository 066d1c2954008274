//===- ConstantLimits.cpp - How the constant store is divided -------------===//
//
// Uniforms live in the constant store. Here it is decided how much of it each stage
// may use, and the driver's table learns where the loose uniforms lie.
//
//===----------------------------------------------------------------------===//

#include "Program/Link/ConstantLimits.h"
#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolLookups.h"
#include "Metadata/MetadataContext.h"
#include "Program/Link/Linker.h"
#include "Request/CompilerContext.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Takes the places of loose uniforms from the module's metadata into the symbol table. Uniforms
// come before their members, because a member's offset is built on that of its uniform. A second
// run would add the uniform's offset to the members again.
void Linker::applyConstantBufferLocations(uint32_t I) {
  constexpr uint32_t NoOffset = 0xFFFFFFFF;
  const Module &M = *stages[I].module;
  StageSymbolTable &Symbols = stages[I].symbols;

  DenseMap<int64_t, uint32_t> Offsets; // by the uniform's number
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::CbLocations))
    for (const MDNode *Node : List->operands()) {
      CBLocation Location;
      // Nodes that can't be decoded or belong to other blocks are passed over. If two nodes have
      // the same number, the later one counts.
      if (decodeCBLocation(Node, Location) && Location.getSlot() == UniformBlockSlot::DefaultBlock)
        Offsets[Location.MemberIndex] = Location.Offset;
    }
  SmallDenseSet<int64_t> Done;
  for (GL_SYMBOL &Uniform : Symbols[SymbolKind::Uniform]) {
    int64_t Number = Uniform.structMemberIndex;
    auto Found = Offsets.find(Number);
    // The insertion stands last, so a record without a place doesn't use up the number. Of several
    // records with one number, the first that has a place gets the offset.
    if (Found != Offsets.end() && Uniform.uboLocation && Done.insert(Number).second)
      Uniform.uboLocation->offsetInBytes = Found->second;
  }
  for (GL_SYMBOL &Member : Symbols[SymbolKind::UniformSubElement]) {
    const GL_SYMBOL *Uniform = Member.uboLocation ? Member.uboLocation->uniform : nullptr;
    if (!Uniform || !Uniform->uboLocation)
      continue;
    // A member at 16 in a uniform at 64 ends up at 80. NoOffset is handed on as it is, since
    // adding 16 to it would wrap around to 15, which looks like a real offset.
    uint32_t Offset = Uniform->uboLocation->offsetInBytes;
    Member.uboLocation->offsetInBytes =
        Offset == NoOffset ? NoOffset : Member.uboLocation->offsetInBytes + Offset;
  }

  const NamedMDNode *defaultUboSizeMD = M.getNamedMetadata(ModuleName::DefaultUboSize);
  assert((defaultUboSizeMD != NULL) && (defaultUboSizeMD->getNumOperands() > 0));
  std::optional<uint32_t> Size = getIntOperand(defaultUboSizeMD->getOperand(0), 0);
  for (GL_SYMBOL &Block : Symbols[SymbolKind::UniformBlock])
    if (Block.uboSlot == UniformBlockSlot::DefaultBlock && Block.uboLocation) {
      // A size that is no integer becomes 0. The first default block with a place takes the size,
      // and the search ends there.
      Block.uboLocation->sizeInBytes = Size.value_or(0);
      return;
    }
}

//===----------------------------------------------------------------------===//
// Shares of the store
//===----------------------------------------------------------------------===//

namespace {
// A range test, so it depends on the order of the Stage values.
bool isComputeKind(uint32_t Kind) { return Kind >= Stage::Compute && Kind <= Stage::Mesh; }

void addLimit(Module &M, uint32_t Limit) {
  addNamedInt(M, ModuleName::ConstantStoreRegIndexLimits, Limit);
}

// Sharing is noted twice, as named metadata and as a flag in the meta info. The summary is read,
// changed and written back so that its other contents survive.
void markSharedConstants(Module &M) {
  M.getOrInsertNamedMetadata(ModuleName::EnableSharedConstant);
  GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV bogus Null check");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  Info.flags |= StageFlag::SharesConstants;
  writeDXMetaInfoGlobal(*metaGV, Info);
}
} // namespace

void setConstantRamMode(Module &M, uint32_t Mode, bool IsForced) {
  // The order matters to readers: first whether the mode is forced, then the mode. Mode 2 that
  // isn't forced is written as 0, 2.
  for (uint32_t Number : {uint32_t(IsForced), Mode})
    addNamedInt(M, ModuleName::UseConstantRamMode, Number);
}

/// Push constants of all stages lie in one part of the store. Returns a bit for each entry that has
/// some, or nothing when they don't fit.
std::optional<uint32_t> Linker::layoutSharedConstants(ConstantBudgets &Budgets) {
  const StageOptions &First = mCompileData.stages[stages[0].stage];
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PUSH_CONSTANTS) ||
      !mCompileData.EnableSharedConstants ||
      (isComputeKind(stages[0].kind) && First.DisableSharedConstantForCS))
    return 0;
  // On such chips the blocks of stages that preload through the preamble lie behind each other.
  // Otherwise Base doesn't move.
  bool IsChained = getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC) &&
                   getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PREAMBLE);
  uint32_t Users = 0, Base = 0, Largest = 0;
  StringRef LargestName = "unknown";
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    // Stored before the stage's own block is added. With chained blocks of 16 and 32 bytes, the
    // first three entries get the bases 0, 16 and 48.
    Budgets.sharedBase[I] = Base;
    for (const GL_SYMBOL &Block : stages[I].symbols[SymbolKind::UniformBlock]) {
      if (Block.uboSlot != UniformBlockSlot::PushConstants || !Block.uboLocation)
        continue;
      uint32_t Size = Block.uboLocation->sizeInBytes;
      // The bit stands for the entry's index in this program, not for its stage kind.
      Users |= 1u << I;
      if (Size > Largest) {
        Largest = Size;
        LargestName = Block.getName();
      }
      if (IsChained && mCompileData.stages[stages[I].stage].EnableBindlessCBPreloadViaPreamble)
        Base += Size;
      // One push constant block is counted for a stage, the first that has a place.
      break;
    }
  }
  if (Largest <= getChipValue(ChipValue::ZV_MAX_HW_SHARED_CONSTANTS_SIZE_IN_BYTES))
    return Users;
  reportLinkError(LinkStatus::ExceedsMaximum, "PushConstant", LargestName);
  return std::nullopt;
}

// Sets up the budgets from which take() later subtracts, and writes the common limit into the
// modules. Fails when the push constants don't fit.
uint32_t Linker::computeConstantLimits(ConstantBudgets &Budgets) {
  Budgets.isLoneCompute = mNumInShaders == 1 && isComputeKind(stages[0].kind);
  std::optional<uint32_t> Users = layoutSharedConstants(Budgets);
  if (!Users)
    return LinkResult::Failure;

  bool HasMiddleStages =
      any_of(ArrayRef<LinkedStage>(stages).take_front(mNumInShaders), [](const LinkedStage &Entry) {
        return Entry.kind >= Stage::TessControl && Entry.kind <= Stage::Geometry;
      });
  // Without tessellation and geometry stages fewer stages divide the store, so the wide limit
  // applies, except to a lone compute stage.
  bool IsWide = !Budgets.isLoneCompute && !HasMiddleStages;
  uint32_t Limit =
      getChipValue(IsWide ? ChipValue::ZV_CONST_LIMIT_WIDE : ChipValue::ZV_CONST_LIMIT) -
      getChipValue(ChipValue::ZV_CONST_RESERVE);
  // Room can be kept even if no stage has push constants, when the driver asks for it and the chip
  // supports them. Chips with ZF_NEEDS_STSC give up nothing here.
  bool IsReserved = !getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC) &&
                    (*Users || (mCompileData.ReserveSharedConstant &&
                                getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PUSH_CONSTANTS)));
  if (IsReserved)
    Limit -= getChipValue(ChipValue::ZV_SHARED_CONST_RESERVE);

  for (uint32_t I = 0; I != mNumInShaders; ++I)
    for (bool IsBinning : {false, true})
      if (Module *M = mCompileData.slots[stageSlot(stages[I].stage, IsBinning)].module) {
        addLimit(*M, Limit);
        if (*Users >> I & 1)
          markSharedConstants(*M);
      }

  uint32_t SecondLimit = Limit;
  if (Budgets.isLoneCompute)
    limitLoneCompute(Limit, SecondLimit, IsReserved);
  // The whole, remaining and previous amounts start out equal. The store and the preload part
  // differ at most for a lone compute stage.
  Budgets.wholeStore = Budgets.store = Budgets.storeBefore = Limit;
  Budgets.wholePreload = Budgets.preload = Budgets.preloadBefore = SecondLimit;
  return 0;
}

/// The constants of a lone compute stage share their RAM with the memory of the work groups.
void Linker::limitLoneCompute(uint32_t &Limit, uint32_t &SecondLimit, bool IsReserved) {
  // The index is the RAM mode. Each row pairs the registers for constants with the local memory
  // that the mode leaves.
  struct {
    ChipValue Constants, LocalMemory;
  } static constexpr Classes[] = {
      {ChipValue::ZV_CONST_REGS_CLASS0, ChipValue::ZV_CONST_REGS_CLASS0}, // its memory has no limit
      {ChipValue::ZV_CONST_REGS_CLASS1, ChipValue::ZV_LOCAL_MEM_CLASS1},
      {ChipValue::ZV_CONST_REGS_CLASS2, ChipValue::ZV_LOCAL_MEM_CLASS2},
      {ChipValue::ZV_CONST_REGS_CLASS3, ChipValue::ZV_LOCAL_MEM_CLASS3}};
  uint32_t Most = getChipValue(ChipValue::ZV_CONST_LIMIT_COMPUTE);
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_RAM_MODES)) {
    const StageOptions &Options = mCompileData.stages[stages[0].stage];
    Module *currentModule = mCompileData.slots[stageSlot(stages[0].stage)].module;
    assert(currentModule != nullptr);
    uint32_t Mode = Options.ConstantRAMMode;
    if (!Options.ForceConstantRAMMode) {
      // Rounded up to units of 16, so 100 becomes 7. A module that doesn't state its use counts as
      // using none.
      uint32_t LocalMemory =
          divideCeil(getNamedInt(*currentModule, ModuleName::LocalScratchMemUsed).value_or(0), 16);
      // Starts at mode 3 and steps down until the local memory fits. Mode 0 is taken without a
      // test, so the loop ends there at the latest.
      for (Mode = 3; Mode && LocalMemory > getChipValue(Classes[Mode].LocalMemory);)
        --Mode;
    }
    // A forced mode can lie outside the table. Then the caller's limit stays.
    if (Mode < std::size(Classes))
      Limit = getChipValue(Classes[Mode].Constants);
    SecondLimit = std::min(Limit, Most);
    setConstantRamMode(*currentModule, Mode, Options.ForceConstantRAMMode);
  } else {
    Limit = isVulkan ? getChipValue(ChipValue::ZV_CONST_LIMIT_VULKAN_COMPUTE) : Most;
    SecondLimit = Most;
  }
  // The values from the table or the chip have replaced the caller's limit together with its
  // reserve, so room for shared constants is taken off here.
  if (IsReserved) {
    Limit -= 8;
    SecondLimit -= 8;
  }
}

// Reads from the finished object how many constant registers it uses and lowers both budgets by
// that number. The old budgets are kept first, so that another variant of the same stage can start
// from them.
void ConstantBudgets::take(StringRef Object) {
  constexpr uint32_t GeneralSection = 1, UsedConstants = 6;
  storeBefore = store;
  preloadBefore = preload;
  MetadataContext Metadata(Object);
  ObjectSection General;
  uint32_t Result = Metadata.getSection(GeneralSection, General);
  assert(!MetadataResult::failed(Result) && "ret == ReturnValue::Success");
  struct {
    uint32_t Words[UsedConstants + 1];
  } Record = General.get<decltype(Record)>();
  // Stops at 0. The numbers are unsigned, so 10 minus 12 would otherwise leave a huge budget.
  store -= std::min(store, Record.Words[UsedConstants]);
  preload -= std::min(preload, Record.Words[UsedConstants]);
}

} // namespace zcc
