//===- WorkInVain.cpp - What a way costs those who don't need it ----------===//

#include "Optimizer/Generic/WorkInVain.h"
#include "Analysis/GpuPredicates.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/VectorLength.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

bool mayComputeAlways(const Instruction &I) {
  return !isSubgroupIntrinsicCall(&I) && !isDerivativeIntrinsicCall(&I) && !isa<PHINode>(I) &&
         isSafeToSpeculativelyExecute(&I);
}

/// What is no arithmetic takes another unit's time.
static unsigned getCallCost(unsigned ID) {
  switch (ID) {
  case Intrinsic::fabs: // these stand in the instruction that reads or writes the value
  case Intrinsic::zgpu_absneg:
  case Intrinsic::zgpu_iabsneg:
  case Intrinsic::zgpu_clamp:
    return 0;
  case Intrinsic::zgpu_fldlw:
  case Intrinsic::zgpu_ldlw:
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_umad:
    return 1;
  default:
    return Intrinsic::getPrice(ID) == Intrinsic::Price::Alu ? 1 : 4;
  }
}

unsigned getWork(const Instruction &I, unsigned ShuffleCost) {
  switch (I.getOpcode()) {
  case Instruction::ShuffleVector:
    return ShuffleCost;
  case Instruction::BitCast:
  case Instruction::FNeg:
  case Instruction::Freeze:
  case Instruction::IntToPtr:
  case Instruction::PtrToInt:
  case Instruction::ExtractValue:
    return 0;
  case Instruction::ExtractElement:
  case Instruction::InsertElement:
    return isa<Constant>(I.getOperand(I.getNumOperands() - 1)) ? 0 : TooExpensive;
  case Instruction::UDiv:
  case Instruction::SDiv:
  case Instruction::URem:
  case Instruction::SRem:
  case Instruction::FRem:
    return TooExpensive;
  case Instruction::Mul: // three instructions for the halves
    return 3 * getVectorLength(I.getType());
  case Instruction::FDiv: // a reciprocal and a product
    return 2 * getVectorLength(I.getType());
  case Instruction::Call:
    return getCallCost(getIntrinsicID(&I)) * getVectorLength(I.getType());
  default:
    return getVectorLength(I.getType());
  }
}

Value *chooseFor(const PHINode &Phi, IRBuilder<> &Builder, Value *Condition, Value *True,
                 Value *False) {
  Value *Chosen = Builder.CreateSelect(Condition, True, False);
  if (auto *Select = dyn_cast<SelectInst>(Chosen);
      Select && isa<FPMathOperator>(Select) && isa<FPMathOperator>(Phi))
    Select->copyFastMathFlags(&Phi);
  return Chosen;
}

/// The vector into which Insert puts an element whose place is known; null for anything else.
static const Value *getVectorBefore(const Value *Insert) {
  auto *I = dyn_cast<InsertElementInst>(Insert);
  auto *Place = I ? dyn_cast<ConstantInt>(I->getOperand(2)) : nullptr;
  return Place && Place->getValue().ult(getVectorLength(I->getType())) ? I->getOperand(0) : nullptr;
}

SmallBitVector findDifferences(const Value *L, const Value *R) {
  constexpr unsigned MostInserts = 64; // of each; thousands can stand in a row
  SmallBitVector Places(getVectorLength(L->getType()));
  SmallPtrSet<const Value *, 16> Before;
  for (const Value *V = L; V && Before.size() <= MostInserts; V = getVectorBefore(V))
    Before.insert(V);
  const Value *Common = R;
  for (unsigned I = 0; Common && !Before.count(Common); ++I)
    Common = I < MostInserts ? getVectorBefore(Common) : nullptr;
  if (!Common)
    return Places.set();
  for (const Value *V : {L, R})
    for (; V != Common; V = getVectorBefore(V))
      Places.set(cast<ConstantInt>(cast<User>(V)->getOperand(2))->getZExtValue());
  return Places;
}

} // namespace zgpu
