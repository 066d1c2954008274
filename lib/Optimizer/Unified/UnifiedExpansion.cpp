//===- UnifiedExpansion.cpp - One call becomes several --------------------===//
//
// Finds the intrinsics that the GPU has no instruction for, and lets an Expander put the
// steps in their place: asin as a polynomial, a ballot as a branch, a 64-bit bit field as
// shifts. It also writes down how large a work group is.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Unified/Expander.h"
#include "Optimizer/Unified/Passes.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

Expander::Expander(Function &F, UniformityAnalysis *Uniformity)
    : F(F), M(*F.getParent()), Uniformity(Uniformity),
      IsCompute(getShaderLangElement0(&M) == ShaderType::Compute) {}

Value *Expander::expandCall(CallInst &Call, unsigned ID) {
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
  case Intrinsic::zgpu_mulhi64:
  case Intrinsic::zgpu_mulshi64:
    return expandMultiplyHigh64(Call, ID == Intrinsic::zgpu_mulshi64);
  case Intrinsic::zgpu_flush_denorm:
    return expandFlushDenorm(Call);
  case Intrinsic::zgpu_pack_v4i16_to_i32:
  case Intrinsic::zgpu_pack_v4i32_to_i32:
    return expandPack4x8(Call);
  case Intrinsic::zgpu_unpack_i32_to_v4i16:
  case Intrinsic::zgpu_unpack_i32_to_v4i32:
    return expandUnpack4x8(Call);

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
    return expandSubgroupRelativeMask(Call, /*IsGreater=*/true,
                                      ID == Intrinsic::zgpu_subgroup_builtin_Gemask);
  case Intrinsic::zgpu_subgroup_builtin_Lemask:
  case Intrinsic::zgpu_subgroup_builtin_Ltmask:
    return expandSubgroupRelativeMask(Call, /*IsGreater=*/false,
                                      ID == Intrinsic::zgpu_subgroup_builtin_Lemask);

  case Intrinsic::zgpu_subgroup_ball:
    return expandSubgroupVote(Call.getArgOperand(0), Intrinsic::zgpu_ball, Call);
  case Intrinsic::zgpu_subgroup_bany:
    return expandSubgroupVote(Call.getArgOperand(0), Intrinsic::zgpu_bany, Call);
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

bool Expander::expand(CallInst &Call) {
  Value *Result = expandCall(Call, getIntrinsicID(&Call));
  if (!Result)
    return false;
  Call.replaceAllUsesWith(Result);
  if (Uniformity)
    Uniformity->forget(&Call); // a new call can get its address
  Call.eraseFromParent();
  return true;
}

namespace {

class UnifiedExpansion : public ModulePass {
public:
  static char ID;
  UnifiedExpansion() : ModulePass(ID) {}
  StringRef getPassName() const override { return "Unified Expansion Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.addRequired<UniformityAnalysis>(); }
  bool runOnModule(Module &M) override;
};

} // namespace

/// Only shuffles ask who shares a value.
static bool needsUniformity(unsigned ID) {
  switch (ID) {
  case Intrinsic::zgpu_subgroup_ishuffle:
  case Intrinsic::zgpu_subgroup_fshuffle:
  case Intrinsic::zgpu_subgroup_iquadshuffle:
  case Intrinsic::zgpu_subgroup_fquadshuffle:
    return true;
  default:
    return false;
  }
}

/// For the driver: the size that the shader demands. Returns false when it is known already.
static bool noteWorkGroupSize(CallInst &Demand) {
  Module &M = *Demand.getModule();
  NamedMDNode *List = M.getOrInsertNamedMetadata(ModuleName::WorkgroupNumThreads);
  if (List->getNumOperands())
    return false;
  SmallVector<Metadata *, 3> Sizes;
  for (Value *Size : Demand.args())
    Sizes.push_back(ConstantAsMetadata::get(cast<ConstantInt>(Size)));
  List->addOperand(MDNode::get(M.getContext(), Sizes));
  return true;
}

bool UnifiedExpansion::runOnModule(Module &M) {
  bool Changed = false;
  for (Function &F : M) {
    if (F.isDeclaration())
      continue;
    SmallVector<CallInst *, 32> Calls;
    bool NeedsUniformity = false;
    for (Instruction &I : instructions(F)) {
      const unsigned ID = getIntrinsicID(&I);
      if (!Intrinsic::isGpuIntrinsic(ID))
        continue;
      if (ID == Intrinsic::opencl_reqd_work_group_size && !isShaderLangPair7(&M))
        Changed |= noteWorkGroupSize(cast<CallInst>(I));
      NeedsUniformity |= needsUniformity(ID);
      Calls.push_back(cast<CallInst>(&I));
    }
    Expander E(F, NeedsUniformity ? &getAnalysis<UniformityAnalysis>(F, &Changed) : nullptr);
    for (CallInst *Call : Calls)
      Changed |= E.expand(*Call);
  }
  return Changed;
}

char UnifiedExpansion::ID = 0;
static PassEntry<UnifiedExpansion> Entry("UnifiedExpansion", "Unified Expansion");

ModulePass *createUnifiedExpansionPass() { return new UnifiedExpansion(); }

} // namespace zgpu
