#include "Optimizer/Scalar/Expressions.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "llvm/ADT/SmallPtrSet.h"

using namespace llvm;

namespace zgpu {

bool isVariableRead(const Value *V) {
  if (auto *Element = dyn_cast<ExtractElementInst>(V))
    V = Element->getVectorOperand();
  auto *Load = dyn_cast<LoadInst>(V);
  return Load && isa<Constant>(Load->getPointerOperand()) &&
         isNamedAddressSpace(Load->getPointerAddressSpace());
}

bool isMultiplyAdd(const Value &V) { return getIntrinsicID(&V) == Intrinsic::zgpu_mad; }

bool isSum(const Instruction &I) {
  return I.getOpcode() == Instruction::FAdd || I.getOpcode() == Instruction::FSub ||
         isMultiplyAdd(I);
}

bool mayRegroup(const Instruction &I) {
  return (isSum(I) || I.getOpcode() == Instruction::FMul) && I.hasAllowReassoc() &&
         I.hasNoSignedZeros();
}

bool isPartOf(const Value *V, const Instruction &Outer) {
  auto *Inner = dyn_cast<Instruction>(V);
  return Inner && Inner->hasOneUse() && Inner->getParent() == Outer.getParent() &&
         mayRegroup(*Inner) && mayRegroup(Outer) && isSum(*Inner) == isSum(Outer) &&
         (!isMultiplyAdd(Outer) || Outer.getOperand(2) == V);
}

SmallVector<Part, 8> flatten(Instruction &Root, FastMathFlags &Flags) {
  SmallVector<Part, 8> Parts;
  SmallVector<std::pair<Part, Instruction *>, 8> Stack = {{{&Root, false}, nullptr}};
  Flags = Root.getFastMathFlags();
  while (!Stack.empty()) {
    const auto [P, Outer] = Stack.pop_back_val();
    if (Outer && (P.Factor || !isPartOf(P.V, *Outer))) {
      Parts.push_back(P);
      continue;
    }
    auto *I = cast<Instruction>(P.V);
    Flags &= I->getFastMathFlags();
    if (isMultiplyAdd(*I)) {
      Stack.push_back({{I->getOperand(0), P.IsNegated, I->getOperand(1)}, I});
      Stack.push_back({{I->getOperand(2), P.IsNegated}, I});
      continue;
    }
    const bool Subtracts = I->getOpcode() == Instruction::FSub;
    Stack.push_back({{I->getOperand(1), P.IsNegated != Subtracts}, I});
    Stack.push_back({{I->getOperand(0), P.IsNegated}, I});
  }
  return Parts;
}

void eraseExpression(Instruction &Root) {
  SmallVector<Instruction *, 8> Unused = {&Root};
  while (!Unused.empty()) {
    Instruction *I = Unused.pop_back_val();
    SmallVector<Value *, 3> Operands(I->operand_values());
    I->eraseFromParent();
    for (Value *V : SmallPtrSet<Value *, 3>(Operands.begin(), Operands.end()))
      if (auto *Operand = dyn_cast<Instruction>(V))
        if (Operand->use_empty() && mayRegroup(*Operand))
          Unused.push_back(Operand);
  }
}

} // namespace zgpu
