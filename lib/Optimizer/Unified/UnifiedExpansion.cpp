//===- UnifiedExpansion.cpp - One call becomes several --------------------===//
//
// Finds the intrinsics that the GPU has no instruction for, and lets an Expander put the
// steps in their place: asin as a polynomial, a ballot as a branch, a 64-bit bit field as
// shifts. It also writes down how large a work group is.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Meetings.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/StageRecords.h"
#include "Optimizer/Unified/Expander.h"
#include "Optimizer/Unified/Passes.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

// A module pass walks each defined function, gathers its GPU intrinsic calls and hands them to one
// Expander per function. The Expander's expand() asks expandCall() for a value, puts it in place
// of the call and erases the call; a null value leaves the call as it is. Calls are gathered
// before the first one is expanded, since expansions split blocks and erase instructions.
// Whole-subgroup sums go first, then single calls, then atomicrmw instructions, and marked
// derivatives last, with a fresh uniformity analysis. The Uniformity pointer is shared by these
// steps and is null when nothing in the function asks for it.
Expander::Expander(Function &F, const UnifiedExpansionOptions &Options, bool PacksWorkGroups,
                   UniformityAnalysis *Uniformity)
    : F(F), M(*F.getParent()), Options(Options), PacksWorkGroups(PacksWorkGroups),
      Uniformity(Uniformity), IsCompute(getShaderLangFirstElement(&M) == ShaderType::Compute) {}

// Gives the value that stands for Call, built in front of it, or null when Call shall stay.
// Erasing is left to expand(), so the helpers can still use Call as their insertion point.
Value *Expander::expandCall(CallInst &Call, unsigned ID) {
  // Looks at the result alone and is true for a scalar i64 only. A 32-bit bit field operation thus
  // gets null below and stays.
  const bool Is64Bit = Call.getType()->isIntegerTy(64);
  switch (ID) {
  case Intrinsic::zgpu_hsin:
  case Intrinsic::zgpu_hcos:
  case Intrinsic::zgpu_htan:
    return expandHyperbolic(Call);
  case Intrinsic::zgpu_asin:
    return expandAsin(Call);
  case Intrinsic::zgpu_acos:
    return expandAcos(Call);
  case Intrinsic::zgpu_atan:
    return expandAtan(Call);

  case Intrinsic::zgpu_bfi:
    return Is64Bit ? expandBitfieldInsert64(Call) : nullptr;
  case Intrinsic::zgpu_ubfe:
  case Intrinsic::zgpu_ibfe:
    return Is64Bit ? expandBitfieldExtract64(Call, ID == Intrinsic::zgpu_ubfe) : nullptr;
  case Intrinsic::zgpu_bfrev:
    return Is64Bit ? expandBitfieldReverse64(Call) : nullptr;
  case Intrinsic::zgpu_flush_denorm:
    return expandFlushDenorm(Call);
  case Intrinsic::zgpu_msad:
    return getTargetFeatureFlag(ChipFlag::ZF_EXPANDS_MSAD) ? expandMaskedSad(Call) : nullptr;
  case Intrinsic::zgpu_dot_product_acc:
    return expandDotProductAccumulate(Call);
  case Intrinsic::zgpu_pack_v4i16_to_i32:
  case Intrinsic::zgpu_pack_v4i32_to_i32:
    return expandPack4x8(Call);
  case Intrinsic::zgpu_unpack_i32_to_v4i16:
  case Intrinsic::zgpu_unpack_i32_to_v4i32:
    return expandUnpack4x8(Call);

  case Intrinsic::zgpu_atomic_op_uav:
    return canAggregate(Call) ? aggregate(Call) : nullptr;
  case Intrinsic::zgpu_atomic64_op_uav:
    // Unlike the 32-bit case above, a 64-bit atomic that can't be aggregated still has a second
    // way to be expanded.
    return canAggregate(Call) ? aggregate(Call) : expandBufferAtomic64(Call);
  case Intrinsic::zgpu_isam_ext:
    return expandIsamExt(Call);
  case Intrinsic::zgpu_read_shader_clock:
    return expandReadShaderClock(Call);
  case Intrinsic::zgpu_get_packed_group_id:
    return expandPackedGroupId(Call);
  case Intrinsic::zgpu_get_packed_local_id:
    return expandPackedLocalId(Call);
  case Intrinsic::zgpu_get_packed_relative_group_id:
    return expandPackedRelativeGroupId(Call);
  case Intrinsic::zgpu_get_physical_resource_addr:
    return expandPhysicalResourceAddr(Call);
  case Intrinsic::zgpu_get_physical_resource_numelements:
    return expandPhysicalResourceNumElements(Call);
  default:
    return expandSubgroupCall(Call, ID);
  }
}

// Takes what the switch in expandCall() doesn't name. An ID that is unknown here too ends in null,
// so expand() reports no change for it.
Value *Expander::expandSubgroupCall(CallInst &Call, unsigned ID) {
  switch (ID) {
  case Intrinsic::zgpu_subgroup_wavematch_int:
  case Intrinsic::zgpu_subgroup_wavematch_float:
    return expandWaveMatch(Call);
  case Intrinsic::zgpu_subgroup_wavemulti_prefix:
    return expandWaveMultiPrefix(Call);
  case Intrinsic::zgpu_subgroup_exclusive_int:
  case Intrinsic::zgpu_subgroup_inclusive_int:
  case Intrinsic::zgpu_subgroup_reduce_int:
    return widenByteSubgroupScan(Call);

  case Intrinsic::zgpu_sub_group_ballot_lsb:
  case Intrinsic::zgpu_sub_group_ballot_msb:
    return expandBallotLsbMsb(Call, ID == Intrinsic::zgpu_sub_group_ballot_lsb);
  case Intrinsic::zgpu_sub_group_ballot_bit_count:
    return expandBallotBitCount(Call);
  case Intrinsic::zgpu_sub_group_ballot_bit_extract:
  case Intrinsic::zgpu_sub_group_inverse_ballot:
    return expandBallotBitTest(Call);
  case Intrinsic::zgpu_subgroup_builtin_eqmask:
    return expandSubgroupEqMask(Call);
  case Intrinsic::zgpu_subgroup_builtin_Gemask:
  case Intrinsic::zgpu_subgroup_builtin_Gtmask:
    // Four masks share one method: the first flag gives the direction, the second parts Gemask
    // from Gtmask, and Lemask from Ltmask below.
    return expandSubgroupRelativeMask(Call, /*IsGreater=*/true,
                                      ID == Intrinsic::zgpu_subgroup_builtin_Gemask);
  case Intrinsic::zgpu_subgroup_builtin_Lemask:
  case Intrinsic::zgpu_subgroup_builtin_Ltmask:
    return expandSubgroupRelativeMask(Call, /*IsGreater=*/false,
                                      ID == Intrinsic::zgpu_subgroup_builtin_Lemask);

  case Intrinsic::zgpu_subgroup_ball:
    // The predicate goes in by itself, because expandSubgroupAllEqual() votes on values that have
    // no call of their own. A constant predicate comes back unchanged; otherwise the block is
    // split in front of Call and the answer is a PHI.
    return expandSubgroupVote(Call.getArgOperand(0), Intrinsic::zgpu_ball, Call);
  case Intrinsic::zgpu_subgroup_bany:
    return isWayOut(Call) ? nullptr // selection wants to see it
                          : expandSubgroupVote(Call.getArgOperand(0), Intrinsic::zgpu_bany, Call);
  case Intrinsic::zgpu_subgroup_getone:
    return expandSubgroupGetOne(Call);
  case Intrinsic::zgpu_subgroup_iallequal:
  case Intrinsic::zgpu_subgroup_fallequal:
    return expandSubgroupAllEqual(Call);
  case Intrinsic::zgpu_subgroup_ballot:
    return expandSubgroupBallot(Call);

  case Intrinsic::zgpu_subgroup_ishuffle:
  case Intrinsic::zgpu_subgroup_fshuffle:
    return expandSubgroupShuffle(Call);
  case Intrinsic::zgpu_subgroup_iquadshuffle:
  case Intrinsic::zgpu_subgroup_fquadshuffle:
    return expandQuadShuffle(Call);

  case Intrinsic::zgpu_get_fiber_index_in_wg:
  case Intrinsic::zgpu_get_max_sub_group_size:
  case Intrinsic::zgpu_get_subgroup_size:
  case Intrinsic::zgpu_get_sub_group_id:
  case Intrinsic::zgpu_get_num_sub_groups:
  case Intrinsic::zgpu_get_enqueued_num_sub_groups:
    return expandSubgroupValue(Call, ID);
  default:
    return nullptr;
  }
}

// Returns true when Call was replaced. The caller must not touch Call after that.
bool Expander::expand(CallInst &Call) {
  // Comes before the switch, so an oversized access is emulated whatever its ID is. This way
  // replaces no uses and erases nothing here; both are left to the emulation.
  if (isOversizedAccess(Call)) {
    if (Uniformity)
      Uniformity->forget(&Call);
    emulateOversizedAsTexture(Call);
    return true;
  }
  Value *Result = expandCall(Call, getIntrinsicID(&Call));
  if (!Result)
    return false;
  // The result must have exactly the type of Call, as LLVM demands of a replacement.
  Call.replaceAllUsesWith(Result);
  if (Uniformity)
    Uniformity->forget(&Call); // a new call can get its address
  Call.eraseFromParent();
  return true;
}

namespace {

class UnifiedExpansion : public ModulePass {
public:
  // The legacy pass manager knows a pass by the address of this variable, not by its value.
  static char ID;
  explicit UnifiedExpansion(const UnifiedExpansionOptions &Options = {})
      : ModulePass(ID), Options(Options) {}
  StringRef getPassName() const override { return "Unified Expansion Pass"; }
  bool runOnModule(Module &M) override;

private:
  bool expandFunction(Function &F, bool PacksWorkGroups);

  // A copy, since the pass runs long after the constructor's reference may have ended.
  UnifiedExpansionOptions Options;
};

} // namespace

/// Reductions ask whether all lanes are there, shuffles who shares a value. So do atomics, when one
/// lane may count for all.
static bool needsUniformity(unsigned ID, const UnifiedExpansionOptions &Options) {
  // An ID that is missing here can leave the Expander with a null Uniformity, and
  // expandWholeSubgroups() then gives up at once.
  switch (ID) {
  case Intrinsic::zgpu_atomic_op_uav:
    return Options.AggregateAtomics32;
  case Intrinsic::zgpu_atomic64_op_uav:
    return Options.AggregateAtomics64;
  case Intrinsic::zgpu_subgroup_ishuffle:
  case Intrinsic::zgpu_subgroup_fshuffle:
  case Intrinsic::zgpu_subgroup_iquadshuffle:
  case Intrinsic::zgpu_subgroup_fquadshuffle:
    return true;
  default:
    return Expander::isReductionOrScan(ID);
  }
}

/// For the driver: the size that the shader demands. Returns false when it is known already.
static bool noteWorkGroupSize(Module &M, const CallInst &Demand) {
  NamedMDNode *List = M.getOrInsertNamedMetadata(ModuleName::WorkgroupNumThreads);
  // The first demand wins. With two calls, (8, 8, 1) and then (4, 4, 1), the list keeps the one
  // node with 8, 8, 1.
  if (List->getNumOperands())
    return false;
  SmallVector<Metadata *, 3> Sizes;
  for (const Use &Size : Demand.args())
    Sizes.push_back(ConstantAsMetadata::get(cast<ConstantInt>(Size.get())));
  List->addOperand(MDNode::get(M.getContext(), Sizes));
  return true;
}

/// For the driver: pixels that help their neighbours must run as long as these do.
static void noteSubgroupsInFragments(Module &M) {
  // The record may have internal linkage, and without the second argument the lookup would not
  // return it then.
  GlobalVariable *Record = M.getGlobalVariable(ModuleName::PSMetaInfo, /*AllowInternal=*/true);
  if (!Record || !Record->hasInitializer())
    return;
  PixelStageRecord Stage = {};
  readMetaRecord(Record->getInitializer(), Stage);
  // The other flags stay, and a second function with subgroups changes nothing more. The whole
  // record is then written back, and its array must keep the type of the global, so the number of
  // words may not change.
  Stage.flags |= PixelNeedsFineDerivatives;
  Record->setInitializer(ConstantDataArray::get(M.getContext(), getMetaWords(Stage)));
}

/// Has a front end marked Call as one whose derivative may be worth moving?
static bool isHoistCandidate(const CallInst &Call, unsigned ID) {
  switch (ID) {
  case Intrinsic::zgpu_fsample: {
    constexpr unsigned ModeOperand = 4, Bias = 1; // 0 and 1 find the level by derivatives
    // The mark is tested first, so only marked samples need a constant mode; the cast would fail
    // on any other. Modes 0 and 1 pass, 2 and above don't.
    return Call.getMetadata(ModuleName::MightHoist) &&
           cast<ConstantInt>(Call.getArgOperand(ModeOperand))->getValue().ule(Bias);
  }
  case Intrinsic::zgpu_dsx:
  case Intrinsic::zgpu_dsxpp:
  case Intrinsic::zgpu_dsy:
  case Intrinsic::zgpu_dsypp:
  case Intrinsic::zgpu_texture_getlod:
    return Call.getMetadata(ModuleName::MightHoist);
  default:
    return false;
  }
}

bool UnifiedExpansion::expandFunction(Function &F, bool PacksWorkGroups) {
  // It counts that the flag is there, not what its value is.
  const bool HasCandidates = F.getParent()->getModuleFlag(ModuleName::HasPotentialGradientsInFlow);
  // Each GPU intrinsic call lands in exactly one of these lists, in the order of the function's
  // blocks.
  SmallVector<CallInst *, 32> Calls, HoistCandidates;
  const bool IsFragment = getShaderLangFirstElement(F.getParent()) == ShaderType::Fragment;
  bool NeedsUniformity = false, UsesSubgroups = false;
  bool Changed = remapLocalIds(F); // before the expansions ask for ids of their own
  SmallVector<AtomicRMWInst *, 4> Atomics;
  for (Instruction &I : instructions(F)) {
    if (auto *Atomic = dyn_cast<AtomicRMWInst>(&I)) {
      // Either option is enough, as the width of the atomic isn't looked at here.
      NeedsUniformity |= Options.AggregateAtomics32 || Options.AggregateAtomics64;
      Atomics.push_back(Atomic);
    }
    const unsigned ID = getIntrinsicID(&I);
    if (!Intrinsic::isGpuIntrinsic(ID))
      continue;
    NeedsUniformity |= needsUniformity(ID, Options);
    // A call that isWayOut() accepts doesn't count; expandSubgroupCall() likewise leaves such a
    // bany alone.
    UsesSubgroups |= IsFragment && isSubgroupIntrinsicCall(&I) && !isWayOut(I);
    auto *Call = cast<CallInst>(&I);
    // Candidates are not given to the Expander, so their pointers can be used after the
    // expansions.
    if (HasCandidates && isHoistCandidate(*Call, ID))
      HoistCandidates.push_back(Call);
    else
      Calls.push_back(Call);
  }
  if (UsesSubgroups)
    noteSubgroupsInFragments(*F.getParent());
  // Must outlive E, which keeps a pointer to the analysis that this object hands out.
  UniformityOnDemand Uniformity;
  Expander E(F, Options, PacksWorkGroups, NeedsUniformity ? &Uniformity.analyse(F) : nullptr);
  // First, since others make new blocks, which the analysis doesn't know.
  Changed |= E.expandWholeSubgroups(Calls);
  // Calls that expandWholeSubgroups() took are erased and already gone from the list. An expansion
  // must not erase another call that still waits here: expandWaveMatch() only replaces the uses of
  // the prefixes it serves, and each of them later gets an undef value and is erased in its own
  // turn. The |= matters too, since a short-circuiting || would skip expansions after the first
  // success.
  for (CallInst *Call : Calls)
    Changed |= E.expand(*Call);
  for (AtomicRMWInst *Atomic : Atomics)
    Changed |= E.expand(*Atomic);
  // Runs the analysis even if no expansion needed it.
  if (!HoistCandidates.empty()) // the expansions have made new blocks
    Changed |= hoistDerivatives(F, HoistCandidates, Uniformity.analyse(F));
  return Changed;
}

bool UnifiedExpansion::runOnModule(Module &M) {
  bool Changed = false;
  // Kernels get no such note. The demand itself stays in the function, where fillsSubgroups()
  // looks for it in the entry block.
  if (!isKernelModule(&M))
    if (const Function *Demand = M.getFunction("llvm.opencl.reqd.work.group.size"))
      for (const User *U : Demand->users())
        Changed |= noteWorkGroupSize(M, *cast<CallInst>(U));
  // Decided once and before the first expansion, so that all functions of the module work with the
  // same answer.
  const bool PacksWorkGroups = decideWorkGroupPacking(M, Options);
  // Intrinsics that an expansion declares can join the module while this loop walks it; as
  // declarations without a body they are skipped.
  for (Function &F : M)
    if (!F.isDeclaration())
      Changed |= expandFunction(F, PacksWorkGroups);
  return Changed;
}

char UnifiedExpansion::ID = 0;
static PassEntry<UnifiedExpansion> Entry("UnifiedExpansion", "Unified Expansion");

// The caller gets a raw pointer; a legacy pass manager that the pass is added to takes ownership
// of it.
ModulePass *createUnifiedExpansionPass(const UnifiedExpansionOptions &Options) {
  return new UnifiedExpansion(Options);
}

} // namespace zgpu
