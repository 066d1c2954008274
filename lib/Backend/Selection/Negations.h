//===- Negations.h - Signs that an instruction flips itself ---------------===//

#ifndef ZGPU_BACKEND_SELECTION_NEGATIONS_H
#define ZGPU_BACKEND_SELECTION_NEGATIONS_H

#include "Foundation/Intrinsics.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"

namespace zgpu {

/// V is an operand of I, an instruction with sign modifiers. When V only flips the sign of another
/// float, returns that one and flips Negates; else returns V.
inline const llvm::Value *takeNegation(const llvm::Instruction &I, const llvm::Value *V,
                                       bool &Negates) {
  using namespace llvm::PatternMatch;
  auto *Negation = llvm::dyn_cast<llvm::Instruction>(V);
  // A value of another block may have no register that lives on to this one.
  if (!Negation || Negation->getParent() != I.getParent())
    return V;
  const llvm::Value *X = nullptr;
  if (Negation->getOpcode() == llvm::Instruction::FNeg)
    X = Negation->getOperand(0);
  else if (getIntrinsicID(Negation) == Intrinsic::zgpu_absneg &&
           match(Negation->getOperand(1), m_One()))
    X = Negation->getOperand(0);
  if (!X || llvm::isa<llvm::Constant>(X))
    return V;
  Negates = !Negates;
  return X;
}

} // namespace zgpu

#endif
