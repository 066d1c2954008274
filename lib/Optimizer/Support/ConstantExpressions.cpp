#include "Optimizer/Support/ConstantExpressions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Breaks the operands of one instruction.
class OperandBreaker {
public:
  OperandBreaker(Instruction &I, KnownAddresses &Known, function_ref<void(Instruction *)> Queue)
      : I(I), Known(Known), Queue(Queue), Promoted(I.getMetadata(PromotedMark)) {}
  bool breakIncomingValues(PHINode &P);
  bool breakOperands();

private:
  static constexpr StringRef PromotedMark = ModuleName::PromoteToBuffer;

  Instruction *convert(Value *V, Instruction *Before);
  Instruction *convertAddress(ConstantExpr &CE, Instruction *Before);
  Instruction *breakVector(ConstantVector &Vector);

  Instruction &I;
  KnownAddresses &Known;
  function_ref<void(Instruction *)> Queue;
  MDNode *Promoted; ///< where the data is that I reads, when constant registers have it
};

} // namespace

/// I with all that it is computed from: instructions that were constants.
static void moveToStart(Instruction &I) {
  BasicBlock *BB = I.getParent();
  Instruction *First = BB->getFirstNonPHI();
  if (&I != First)
    I.moveBefore(First);
  for (Value *V : I.operands())
    if (auto *Operand = dyn_cast<Instruction>(V); Operand && Operand->getParent() == BB)
      moveToStart(*Operand);
}

/// Several instructions of a block often use the same address. It moves to the block's start then.
Instruction *OperandBreaker::convertAddress(ConstantExpr &CE, Instruction *Before) {
  BasicBlock *BB = Before->getParent();
  WeakVH &Address = Known[{BB, &CE}];
  auto *Old = cast_or_null<Instruction>(static_cast<Value *>(Address));
  if (!Old || Old->getParent() != BB || Old->getMetadata(PromotedMark) != Promoted) {
    Instruction *New = CE.getAsInstruction(Before);
    Address = New;
    return New;
  }
  moveToStart(*Old);
  return Old;
}

/// Can an instruction take the place of V?
static bool isBreakable(const Value *V) {
  auto *CE = dyn_cast<ConstantExpr>(V);
  return CE && CE->getOpcode() != Instruction::InsertElement &&
         CE->getOpcode() != Instruction::ShuffleVector &&
         CE->getOpcode() != Instruction::InsertValue &&
         CE->getOpcode() != Instruction::ExtractValue;
}

/// Null for what stays an operand.
Instruction *OperandBreaker::convert(Value *V, Instruction *Before) {
  if (!isBreakable(V))
    return nullptr;
  auto *CE = cast<ConstantExpr>(V);
  Instruction *New = CE->getOpcode() == Instruction::GetElementPtr ? convertAddress(*CE, Before)
                                                                   : CE->getAsInstruction(Before);
  if (Promoted && New->getType()->isPointerTy())
    New->setMetadata(PromotedMark, Promoted); // an offset, not an address
  Queue(New);
  return New;
}

bool OperandBreaker::breakIncomingValues(PHINode &P) {
  DenseMap<BasicBlock *, Instruction *> OfBlock; // a switch can come from one block several times
  bool Changed = false;
  for (unsigned In = 0; In != P.getNumIncomingValues(); ++In) {
    BasicBlock *From = P.getIncomingBlock(In);
    Instruction *&New = OfBlock[From];
    if (!New)
      New = convert(P.getIncomingValue(In), From->getTerminator());
    if (!New)
      continue;
    P.setIncomingValue(In, New);
    Changed = true;
  }
  return Changed;
}

/// The elements of a vector that are expressions become instructions, and the vector is put
/// together from them.
Instruction *OperandBreaker::breakVector(ConstantVector &Vector) {
  if (none_of(Vector.operands(), isBreakable))
    return nullptr;
  SmallVector<Constant *, 16> Elements; // the other ones stay constants
  for (Value *Element : Vector.operands())
    Elements.push_back(isBreakable(Element) ? UndefValue::get(Element->getType())
                                            : cast<Constant>(Element));
  Value *Built = ConstantVector::get(Elements);
  for (unsigned E = 0; E != Vector.getNumOperands(); ++E)
    if (Instruction *New = convert(Vector.getOperand(E), &I))
      Built = InsertElementInst::Create(
          Built, New, ConstantInt::get(Type::getInt32Ty(I.getContext()), E), "", &I);
  Queue(cast<Instruction>(Built));
  return cast<Instruction>(Built);
}

bool OperandBreaker::breakOperands() {
  bool Changed = false;
  for (Use &U : I.operands()) {
    auto *Vector = dyn_cast<ConstantVector>(U);
    Instruction *New = Vector ? breakVector(*Vector) : convert(U, &I);
    if (!New)
      continue;
    I.replaceUsesOfWith(U, New);
    Changed = true;
  }
  return Changed;
}

bool breakConstantExprOperands(Instruction &I, KnownAddresses &Known,
                               function_ref<void(Instruction *)> Queue) {
  if (getIntrinsicID(&I) == Intrinsic::zgpu_global_fget_reg)
    return false;
  // Most instructions have nothing to break.
  if (none_of(I.operands(), [](const Use &U) { return isa<ConstantExpr, ConstantVector>(U); }))
    return false;
  OperandBreaker Breaker(I, Known, Queue);
  if (auto *P = dyn_cast<PHINode>(&I))
    return Breaker.breakIncomingValues(*P);
  return Breaker.breakOperands();
}

} // namespace zgpu
