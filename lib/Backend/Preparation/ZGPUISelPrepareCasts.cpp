//===- ZGPUISelPrepareCasts.cpp - Casts, PHIs and addresses ---------------===//
//
// Casts that only change a type cost nothing where the value is in the same block, nor do
// negations that arithmetic reads. So each block that reads one gets its own:
//
//   %q = bitcast %p      entry                    entry
//   load %q              other       =>   %r = bitcast %p      other
//                                         load %r
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// All truncations of one value become one, right behind it.
bool ZGPUISelPrepare::mergeTruncations(CastInst &I) {
  auto *X = dyn_cast<Instruction>(I.getOperand(0));
  if (IsKernel || !X || isa<PHINode>(X) || X->isTerminator())
    return false;
  SmallVector<Instruction *, 4> Same;
  for (User *U : X->users()) {
    if (isCombineCall(U))
      continue;
    auto *Cast = dyn_cast<CastInst>(U);
    if (!Cast || Cast->getOpcode() != I.getOpcode() || Cast->getType() != I.getType() ||
        Cast->use_empty())
      return false;
    Same.push_back(Cast);
  }
  // What the preamble has computed doesn't leave it.
  auto IsElsewhere = [&](const Instruction *I) { return I->getParent() != X->getParent(); };
  if (Same.size() < 2 || (X->getParent() == PreambleBlock && any_of(Same, IsElsewhere)))
    return false;
  auto *Merged = CastInst::Create(I.getOpcode(), X, I.getType(), "", X->getNextNode());
  WL.push(Merged);
  for (Instruction *Cast : Same) {
    replaceUses(*Cast, Merged);
    eraseInstruction(*Cast);
  }
  return true;
}

/// Do both types stand in the same register? Pointers are integers there.
static bool isNoOpCast(const CastInst &I) {
  if (isa<AddrSpaceCastInst>(I)) // compares the address with the ends of a window
    return false;
  const DataLayout &DL = I.getModule()->getDataLayout();
  auto GetShape = [&](Type *Ty) -> std::pair<unsigned, uint64_t> {
    if (Ty->isPointerTy())
      return {Type::IntegerTyID, DL.getPointerTypeSizeInBits(Ty)};
    return {Ty->getTypeID(), Ty->isVectorTy() ? 0 : DL.getTypeSizeInBits(Ty).getFixedSize()};
  };
  auto From = GetShape(I.getSrcTy()), To = GetShape(I.getDestTy());
  return From == To && From.second != 0;
}

bool ZGPUISelPrepare::copyToReaders(Instruction &I) {
  DenseMap<BasicBlock *, Instruction *> Copies;
  for (Use &U : make_early_inc_range(I.uses())) {
    auto *User = cast<Instruction>(U.getUser());
    BasicBlock *BB = User->getParent();
    if (auto *P = dyn_cast<PHINode>(User))
      BB = P->getIncomingBlock(U);
    if (BB == I.getParent())
      continue;
    Instruction *&Copy = Copies[BB];
    if (!Copy) {
      Copy = I.clone();
      Copy->insertBefore(&*BB->getFirstInsertionPt());
    }
    U.set(Copy);
  }
  if (I.use_empty())
    eraseInstruction(I);
  return !Copies.empty();
}

bool ZGPUISelPrepare::visitCast(CastInst &I) {
  switch (I.getOpcode()) {
  case Instruction::SIToFP: {
    if (!isa<ZExtInst>(I.getOperand(0)))
      return false;
    auto *Unsigned =
        CastInst::Create(Instruction::UIToFP, I.getOperand(0), I.getType(), I.getName(), &I);
    Unsigned->copyMetadata(I);
    WL.push(Unsigned);
    replaceUses(I, Unsigned);
    eraseInstruction(I);
    return true;
  }
  case Instruction::UIToFP: {
    Value *X;
    if (!match(I.getOperand(0), m_ZExt(m_Value(X))) ||
        !(X->getType()->isIntegerTy(1) || X->getType()->isIntegerTy(8) ||
          X->getType()->isIntegerTy(16)) ||
        I.getType()->getScalarSizeInBits() <= X->getType()->getScalarSizeInBits())
      return false;
    auto *Extension = dyn_cast<Instruction>(I.getOperand(0));
    I.setOperand(0, X);
    if (Extension)
      eraseDeadCombineAware(*Extension);
    WL.push(&I);
    return true;
  }
  case Instruction::FPTrunc:
    return mergeTruncations(I);
  default:
    return isNoOpCast(I) && copyToReaders(I);
  }
}

/// The same value from everywhere
bool ZGPUISelPrepare::visitScalarPHI(PHINode &P) {
  Value *V = P.getNumIncomingValues() ? P.getIncomingValue(0) : nullptr;
  if (!V || V == &P || P.getType()->isVectorTy() ||
      any_of(P.incoming_values(), [V](const Use &U) { return U != V; }))
    return false;
  // In a loop that nothing leads to, the value can stand behind the PHI.
  if (auto *I = dyn_cast<Instruction>(V); I && !DT->dominates(I, &P))
    return false;
  replaceUses(P, V);
  eraseInstruction(P);
  return true;
}

} // namespace zgpu
