//===- HalfPrecisionNarrowing.cpp - Colours need 16 bits only -------------===//
//
// For drivers that allow it, a fragment shader computes in half precision what ends in a colour:
//
//     %p = fmul float %a, %b                 %h = fmul half (fptrunc %a), (fptrunc %b)
//     %s = fadd float %p, %c           =>    %t = fadd half %h, (fptrunc %c)
//     store float %s                         store float (fpext %t)
//
// All 32 bits stay where a small error would grow or change a decision: in whatever comparisons,
// conversions to integers, transcendental functions and texture coordinates depend on, and next to
// constants that `half` has no number for.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

static bool needsPreciseArguments(unsigned ID) {
  switch (ID) {
  case Intrinsic::cos:
  case Intrinsic::sin:
  case Intrinsic::exp:
  case Intrinsic::exp2:
  case Intrinsic::log2:
  case Intrinsic::sqrt:
  case Intrinsic::fptosi_sat:
  case Intrinsic::fptoui_sat:
  case Intrinsic::zgpu_rcp:
  case Intrinsic::zgpu_rsq:
  case Intrinsic::zgpu_dp2:
  case Intrinsic::zgpu_dp3:
  case Intrinsic::zgpu_dp4:
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_fsample16_packed:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_image_atomics:
  case Intrinsic::zgpu_image_atomics64:
  case Intrinsic::zgpu_image_load:
  case Intrinsic::zgpu_image_store:
  case Intrinsic::zgpu_texture_getlod:
  case Intrinsic::zgpu_texture_img:
    return true;
  default:
    return false;
  }
}

/// Arithmetic that the GPU also has for `half`.
static bool hasHalfForm(unsigned ID) {
  return ID == Intrinsic::zgpu_clamp || ID == Intrinsic::zgpu_fceil ||
         ID == Intrinsic::zgpu_floor || ID == Intrinsic::zgpu_mad || ID == Intrinsic::zgpu_max ||
         ID == Intrinsic::zgpu_min;
}

static bool needsPreciseOperands(const Instruction &I) {
  return isa<FCmpInst, FPToSIInst, FPToUIInst>(I) ||
         (isa<BitCastInst>(I) && I.getOperand(0)->getType()->isFPOrFPVectorTy()) ||
         needsPreciseArguments(getIntrinsicID(&I));
}

static bool isFloat(const Value *V) { return V->getType()->getScalarType()->isFloatTy(); }

/// Is V a number of type `half`, too, when it's a constant?
static bool fitsIntoHalf(const Value *V) {
  if (!isFloat(V))
    return false;
  if (auto *Number = dyn_cast<ConstantFP>(V)) {
    APFloat Half = Number->getValueAPF();
    bool LosesInfo;
    Half.convert(APFloat::IEEEhalf(), APFloat::rmNearestTiesToEven, &LosesInfo);
    return Half.isFinite();
  }
  auto *Fixed = dyn_cast<Constant>(V);
  auto *Type = dyn_cast<FixedVectorType>(V->getType());
  for (unsigned I = 0; Fixed && Type && I < Type->getNumElements(); ++I)
    if (Constant *Element = Fixed->getAggregateElement(I); !Element || !fitsIntoHalf(Element))
      return false;
  return true;
}

namespace {

class HalfPrecisionNarrowing : public FunctionPass {
public:
  static char ID;
  HalfPrecisionNarrowing() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "FS Out Fullp To Halfp Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  void collectPreciseValues(Function &F);
  Value *buildNarrow(Instruction &I);
  PHINode *buildNarrowPhi(PHINode &Phi);
  bool narrow(Function &F);

  SmallPtrSet<Instruction *, 16> Precise;
};

} // namespace

void HalfPrecisionNarrowing::collectPreciseValues(Function &F) {
  SmallVector<Instruction *, 32> Pending;
  for (Instruction &I : instructions(F))
    if (needsPreciseOperands(I) && Precise.insert(&I).second)
      Pending.push_back(&I);
  while (!Pending.empty())
    for (Value *Operand : Pending.pop_back_val()->operands())
      if (auto *I = dyn_cast<Instruction>(Operand); I && Precise.insert(I).second)
        Pending.push_back(I);
}

/// An incoming value is converted where it comes from.
PHINode *HalfPrecisionNarrowing::buildNarrowPhi(PHINode &Phi) {
  PHINode *Narrow =
      PHINode::Create(getHalfType(Phi.getType()), Phi.getNumIncomingValues(), "", &Phi);
  for (unsigned I = 0; I < Phi.getNumIncomingValues(); ++I) {
    BasicBlock *From = Phi.getIncomingBlock(I);
    const int Known = Narrow->getBasicBlockIndex(From); // a switch can come here by several cases
    IRBuilder<> Builder(From->getTerminator());
    Narrow->addIncoming(Known >= 0
                            ? Narrow->getIncomingValue(Known)
                            : Builder.CreateFPTrunc(Phi.getIncomingValue(I), Narrow->getType()),
                        From);
  }
  return Narrow;
}

/// What I computes, in half precision; null when it has to stay.
Value *HalfPrecisionNarrowing::buildNarrow(Instruction &I) {
  IRBuilder<> Builder(&I);
  auto Half = [&](Value *V) { return Builder.CreateFPTrunc(V, getHalfType(V->getType())); };
  if (auto *Phi = dyn_cast<PHINode>(&I))
    return all_of(Phi->incoming_values(), fitsIntoHalf) ? buildNarrowPhi(*Phi) : nullptr;
  if (auto *Select = dyn_cast<SelectInst>(&I)) {
    Value *A = Select->getTrueValue(), *B = Select->getFalseValue();
    return fitsIntoHalf(A) && fitsIntoHalf(B)
               ? Builder.CreateSelect(Select->getCondition(), Half(A), Half(B))
               : nullptr;
  }
  if (auto *Extract = dyn_cast<ExtractElementInst>(&I)) {
    // A vector that comes as `float` is converted element by element, where somebody needs one.
    auto *Vector = dyn_cast<Instruction>(Extract->getVectorOperand());
    return Vector && isa<FPExtInst>(Vector) && !Precise.contains(Vector)
               ? Builder.CreateExtractElement(Half(Vector), Extract->getIndexOperand())
               : nullptr;
  }
  const bool IsCall = hasHalfForm(getIntrinsicID(&I));
  if (!IsCall && !isa<BinaryOperator, UnaryOperator, InsertElementInst, ShuffleVectorInst>(I))
    return nullptr;
  SmallVector<Value *, 3> Operands;
  for (Value *V : IsCall ? cast<CallInst>(I).args() : I.operands()) {
    const bool IsIndex = V->getType()->isIntegerTy();
    if (!IsIndex && !fitsIntoHalf(V))
      return nullptr;
    Operands.push_back(V);
  }
  for (Value *&V : Operands)
    if (!V->getType()->isIntegerTy())
      V = Half(V);
  if (IsCall)
    return createCall(Builder, getIntrinsicID(&I), {getHalfType(I.getType())}, Operands);
  if (isa<InsertElementInst>(I))
    return Builder.CreateInsertElement(Operands[0], Operands[1], Operands[2]);
  if (auto *Shuffle = dyn_cast<ShuffleVectorInst>(&I))
    return Builder.CreateShuffleVector(Operands[0], Operands[1], Shuffle->getShuffleMask());
  return Builder.CreateNAryOp(I.getOpcode(), Operands);
}

bool HalfPrecisionNarrowing::narrow(Function &F) {
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    if (!isFloat(&I) || Precise.contains(&I))
      continue;
    Value *Narrow = buildNarrow(I);
    if (!Narrow)
      continue;
    if (auto *New = dyn_cast<Instruction>(Narrow); New && isa<FPMathOperator>(New))
      New->copyFastMathFlags(&I);
    IRBuilder<> Builder(&I);
    if (isa<PHINode>(I))
      Builder.SetInsertPoint(&*I.getParent()->getFirstInsertionPt());
    I.replaceAllUsesWith(Builder.CreateFPExt(Narrow, I.getType()));
    I.eraseFromParent();
    Changed = true;
  }
  return Changed;
}

/// A value that was widened and is narrowed again has never changed.
static void removeRoundTrips(Function &F) {
  SmallVector<FPExtInst *, 16> Widened;
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    auto *Wide = isa<FPTruncInst>(I) ? dyn_cast<FPExtInst>(I.getOperand(0)) : nullptr;
    if (!Wide || Wide->getOperand(0)->getType() != I.getType())
      continue;
    I.replaceAllUsesWith(Wide->getOperand(0));
    I.eraseFromParent();
    Widened.push_back(Wide);
  }
  SmallPtrSet<FPExtInst *, 16> Seen;
  for (FPExtInst *Wide : Widened)
    if (Seen.insert(Wide).second && Wide->use_empty())
      Wide->eraseFromParent();
}

bool HalfPrecisionNarrowing::runOnFunction(Function &F) {
  Precise.clear();
  collectPreciseValues(F);
  if (!narrow(F))
    return false;
  removeRoundTrips(F);
  return true;
}

char HalfPrecisionNarrowing::ID = 0;
static PassEntry<HalfPrecisionNarrowing> Entry("FSOutFullpToHalfpPass",
                                               "FS Out Fullp To Halfp Pass");

FunctionPass *createFSOutFullpToHalfpPass() { return new HalfPrecisionNarrowing(); }

} // namespace zgpu
