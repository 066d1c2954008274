#include "Backend/Preparation/ConstantExpressions.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/GlobalValue.h"

using namespace llvm;

namespace zgpu {

/// Several instructions of a block often use the same address. It moves to the block's start then.
static Instruction *convertGEPConstantExpr(ConstantExpr &CE, Instruction *Before) {
  BasicBlock *BB = Before->getParent();
  for (User *U : CE.getOperand(0)->users()) {
    auto *Known = dyn_cast<GetElementPtrInst>(U);
    if (!Known || Known->getParent() != BB || Known->getType() != CE.getType() ||
        !equal(Known->operands(), CE.operands()))
      continue;
    Instruction *First = BB->getFirstNonPHI();
    if (Known != First)
      Known->moveBefore(First);
    return Known;
  }
  return CE.getAsInstruction(Before);
}

/// Null for what stays an operand.
static Instruction *convertConstantExprToInstruction(Value *V, Instruction *Before) {
  auto *CE = dyn_cast<ConstantExpr>(V);
  if (!CE)
    return nullptr;
  switch (CE->getOpcode()) {
  case Instruction::GetElementPtr:
    return convertGEPConstantExpr(*CE, Before);
  case Instruction::InsertElement:
  case Instruction::ShuffleVector:
  case Instruction::InsertValue:
  case Instruction::ExtractValue:
    return nullptr;
  default:
    return CE->getAsInstruction(Before);
  }
}

static bool breakIncomingValues(PHINode &P, function_ref<void(Instruction *)> Queue) {
  DenseMap<BasicBlock *, Instruction *> Known; // a switch can come from one block several times
  bool Changed = false;
  for (unsigned In = 0; In != P.getNumIncomingValues(); ++In) {
    BasicBlock *From = P.getIncomingBlock(In);
    Value *V = P.getIncomingValue(In);
    Instruction *&New = Known[From];
    if (!New) {
      New = convertConstantExprToInstruction(V, From->getTerminator());
      if (!New)
        continue;
      Queue(New);
    }
    P.setIncomingValue(In, New);
    Changed = true;
  }
  return Changed;
}

/// The elements of a vector that are expressions become instructions, and the vector is put
/// together from them.
static Instruction *breakVector(ConstantVector &Vector, Instruction &I,
                                function_ref<void(Instruction *)> Queue) {
  Instruction *Built = nullptr;
  for (unsigned E = 0; E != Vector.getNumOperands(); ++E) {
    Instruction *New = convertConstantExprToInstruction(Vector.getOperand(E), &I);
    if (!New)
      continue;
    Queue(New);
    Value *Rest = Built;
    if (!Rest) { // the other elements stay constants
      SmallVector<Constant *, 16> Elements;
      for (Value *Element : Vector.operands())
        Elements.push_back(isa<ConstantExpr>(Element) ? UndefValue::get(Element->getType())
                                                      : cast<Constant>(Element));
      Rest = ConstantVector::get(Elements);
    }
    Built = InsertElementInst::Create(
        Rest, New, ConstantInt::get(Type::getInt32Ty(I.getContext()), E), "", &I);
  }
  if (Built)
    Queue(Built);
  return Built;
}

bool breakConstantExprOperands(Instruction &I, function_ref<void(Instruction *)> Queue) {
  if (getIntrinsicID(&I) == Intrinsic::zgpu_global_fget_reg)
    return false;
  if (auto *P = dyn_cast<PHINode>(&I))
    return breakIncomingValues(*P, Queue);
  bool Changed = false;
  for (Use &U : I.operands()) {
    Instruction *New = nullptr;
    if (auto *Vector = dyn_cast<ConstantVector>(U)) {
      New = breakVector(*Vector, I, Queue);
    } else if ((New = convertConstantExprToInstruction(U, &I))) {
      Queue(New);
    }
    if (!New)
      continue;
    I.replaceUsesOfWith(U, New);
    Changed = true;
  }
  return Changed;
}

} // namespace zgpu
