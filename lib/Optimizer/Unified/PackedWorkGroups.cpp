//===- PackedWorkGroups.cpp - Small work groups that share a wave ---------===//
//
// Work groups of 8 invocations would leave most lanes of a wave idle. When the driver
// allows it, one group of the hardware holds several of the shader's, and the hardware's
// ids count on through all of them:
//
//   packed.group.id(0, shift)  =>  (group.id(0) << shift) + (local.id(0) >> 3)
//   packed.local.id(0)         =>  local.id(0) & 7
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"

using namespace llvm;

namespace zgpu {

using WorkGroupSize = std::array<uint32_t, 3>;

/// The size that the shader demands; nothing when it demands none.
static std::optional<WorkGroupSize> getWorkGroupSize(const Module &M) {
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::WorkgroupNumThreads);
  if (!List || !List->getNumOperands())
    return std::nullopt;
  WorkGroupSize Size;
  for (unsigned I = 0; I != 3; ++I) {
    std::optional<uint32_t> Threads = getIntOperand(List->getOperand(0), I);
    assert(Threads && "Unable to find local group size metadata");
    Size[I] = *Threads;
  }
  return Size;
}

bool decideWorkGroupPacking(Module &M, const UnifiedExpansionOptions &Options) {
  if (!Options.PackSmallWorkGroups)
    return false;
  unsigned WaveSize;
  const bool IsFixed = getSubgroupSize(M, WaveSize);
  std::optional<WorkGroupSize> Size = getWorkGroupSize(M);
  auto FitsInWave = [&](uint32_t Threads) { return isPowerOf2_32(Threads) && Threads <= WaveSize; };
  if (!Size || !all_of(*Size, FitsInWave))
    return false;
  // Operations of subgroups would mix the invocations of several groups.
  if (M.getNamedMetadata(ModuleName::HasWaveOps) || M.getNamedMetadata(ModuleName::HasSubgroup) ||
      M.getNamedMetadata(ModuleName::NeedsTiling))
    return false;

  const uint64_t Threads = uint64_t((*Size)[0]) * (*Size)[1] * (*Size)[2];
  const uint64_t Groups = WaveSize / Threads;
  if (Groups < 2 || Groups * Threads != WaveSize)
    return false;
  const uint64_t SharedBytes = getNamedInt(M, ModuleName::LocalScratchMemUsed).value_or(0);
  if (SharedBytes * Groups > getChipValue(ChipValue::ZV_SHARED_MEM_BYTES) ||
      (SharedBytes && !Options.IsVulkan))
    return false;
  if (!IsFixed) {
    setNamedInt(M, ModuleName::Subgroupsize, WaveSize);
    setNamedInt(M, ModuleName::SubgroupsizeLog2, Log2_32(WaveSize));
  }
  return true;
}

static Value *createId(IRBuilder<> &Builder, unsigned ID, Value *Dimension) {
  return createCall(Builder, ID, {}, {Dimension});
}

/// Operands: dimension, how many bits of the result count the groups within one of the hardware.
Value *Expander::expandPackedGroupId(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *Dimension = Call.getArgOperand(0);
  Value *Group = createId(Builder, Intrinsic::opencl_get_group_id, Dimension);
  if (!PacksWorkGroups)
    return Group;
  auto *Fixed = dyn_cast<ConstantInt>(Dimension);
  assert(Fixed && Fixed->getValue().ult(3) && "Workgroup Size or component channel not found");
  M.getOrInsertNamedMetadata(ModuleName::EnableWgPacking);
  Value *Local = createId(Builder, Intrinsic::opencl_get_local_id, Dimension);
  const uint32_t Size = (*getWorkGroupSize(M))[Fixed->getZExtValue()];
  return Builder.CreateAdd(Builder.CreateShl(Group, Call.getArgOperand(1)),
                           Builder.CreateLShr(Local, Log2_32(Size)), "groupID");
}

Value *Expander::expandPackedLocalId(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *Dimension = Call.getArgOperand(0);
  auto *Local = cast<CallInst>(createId(Builder, Intrinsic::opencl_get_local_id, Dimension));
  if (!PacksWorkGroups) {
    Local->setMetadata(LLVMContext::MD_range, Call.getMetadata(LLVMContext::MD_range));
    return Local;
  }
  auto *Fixed = dyn_cast<ConstantInt>(Dimension);
  assert(Fixed && Fixed->getValue().ult(3) && "Workgroup Size not found");
  M.getOrInsertNamedMetadata(ModuleName::EnableWgPacking);
  return Builder.CreateAnd(Local, (*getWorkGroupSize(M))[Fixed->getZExtValue()] - 1, "LocalID");
}

/// Which of the groups within one of the hardware? Operand: the shifts of the three dimensions.
Value *Expander::expandPackedRelativeGroupId(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  std::optional<WorkGroupSize> Size = getWorkGroupSize(M);
  auto CreatePart = [&](unsigned Dimension, uint32_t Threads) {
    return Builder.CreateLShr(
        createId(Builder, Intrinsic::opencl_get_local_id, Builder.getInt32(Dimension)),
        Log2_32(Threads));
  };
  if (!Options.IsVulkan) // groups stand on one another
    return CreatePart(1, Size ? std::max(1u, (*Size)[1]) : 1);
  if (!PacksWorkGroups)
    return Builder.getInt32(0);

  M.getOrInsertNamedMetadata(ModuleName::EnableWgPacking);
  Value *Index = CreatePart(0, (*Size)[0]), *Shift = Builder.getInt32(0);
  for (unsigned Dimension : {1u, 2u}) {
    Shift = Builder.CreateAdd(
        Shift, Builder.CreateExtractElement(Call.getArgOperand(0), uint64_t(Dimension - 1)));
    Index = Builder.CreateAdd(Index,
                              Builder.CreateShl(CreatePart(Dimension, (*Size)[Dimension]), Shift));
  }
  return Index;
}

} // namespace zgpu
