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

  Value *convert(Value *V, Instruction *Before);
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

/// An element of a vector that is computed from addresses, without the vector: one of flags, which
/// has no registers, can stand between them. Null where elements aren't computed one by one.
static Constant *getElement(Constant &Vector, unsigned Index,
                            SmallDenseMap<Constant *, Constant *> &Known) {
  if (Constant *Element = Vector.getAggregateElement(Index))
    return Element;
  auto *CE = dyn_cast<ConstantExpr>(&Vector);
  if (!CE || !(CE->isCast() || CE->isCompare() || Instruction::isBinaryOp(CE->getOpcode()) ||
               Instruction::isUnaryOp(CE->getOpcode()) || CE->getOpcode() == Instruction::Select))
    return nullptr;
  if (auto It = Known.find(CE); It != Known.end())
    return It->second;
  SmallVector<Constant *, 3> Operands;
  for (Value *V : CE->operands()) {
    auto *Operand = cast<Constant>(V);
    if (auto *Ty = dyn_cast<FixedVectorType>(V->getType()))
      Operand = Ty->getElementCount() == cast<VectorType>(Vector.getType())->getElementCount()
                    ? getElement(*Operand, Index, Known)
                    : nullptr;
    else if (CE->isCast())
      Operand = nullptr;
    if (!Operand)
      return Known[CE] = nullptr;
    Operands.push_back(Operand);
  }
  return Known[CE] = CE->getWithOperands(Operands, Vector.getType()->getScalarType());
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
Value *OperandBreaker::convert(Value *V, Instruction *Before) {
  if (!isBreakable(V))
    return nullptr;
  auto *CE = cast<ConstantExpr>(V);
  if (CE->getOpcode() == Instruction::ExtractElement) {
    SmallDenseMap<Constant *, Constant *> Known;
    auto *Index = dyn_cast<ConstantInt>(CE->getOperand(1));
    if (Constant *Element =
            Index ? getElement(*CE->getOperand(0), Index->getLimitedValue(), Known) : nullptr) {
      Value *New = convert(Element, Before);
      return New ? New : Element;
    }
  }
  Instruction *New = CE->getOpcode() == Instruction::GetElementPtr ? convertAddress(*CE, Before)
                                                                   : CE->getAsInstruction(Before);
  if (Promoted && New->getType()->isPointerTy())
    New->setMetadata(PromotedMark, Promoted); // an offset, not an address
  Queue(New);
  return New;
}

bool OperandBreaker::breakIncomingValues(PHINode &P) {
  DenseMap<BasicBlock *, Value *> OfBlock; // a switch can come from one block several times
  bool Changed = false;
  for (unsigned In = 0; In != P.getNumIncomingValues(); ++In) {
    BasicBlock *From = P.getIncomingBlock(In);
    Value *&New = OfBlock[From];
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
    if (Value *New = convert(Vector.getOperand(E), &I))
      Built = InsertElementInst::Create(
          Built, New, ConstantInt::get(Type::getInt32Ty(I.getContext()), E), "", &I);
  Queue(cast<Instruction>(Built));
  return cast<Instruction>(Built);
}

bool OperandBreaker::breakOperands() {
  bool Changed = false;
  for (Use &U : I.operands()) {
    auto *Vector = dyn_cast<ConstantVector>(U);
    Value *New = Vector ? breakVector(*Vector) : convert(U, &I);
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

/// Makes the constant expression in an operand an instruction of its own right before the user; for
/// a PHI at the end of the block from which the value comes, one for all its edges from there.
static void materialize(Use &U) {
  auto *Expression = cast<ConstantExpr>(U.get());
  auto *User = cast<Instruction>(U.getUser());
  Instruction *New = Expression->getAsInstruction();
  auto *Phi = dyn_cast<PHINode>(User);
  if (!Phi) {
    New->insertBefore(User);
    U.set(New);
    return;
  }
  BasicBlock *From = Phi->getIncomingBlock(U);
  New->insertBefore(From->getTerminator());
  for (unsigned I = 0; I != Phi->getNumIncomingValues(); ++I)
    if (Phi->getIncomingBlock(I) == From)
      Phi->setIncomingValue(I, New);
}

bool materializeConstantUsers(Constant &C) {
  SmallVector<WeakVH, 8> Constants; // one can be gone with another that it uses, too
  for (User *U : C.users())
    if (!isa<Instruction>(U))
      Constants.push_back(U);
  for (const WeakVH &Constant : Constants) {
    if (!Constant)
      continue;
    auto *Expression = dyn_cast<ConstantExpr>(Constant);
    if (!Expression || !materializeConstantUsers(*Expression))
      return false;
    while (!Expression->use_empty())
      materialize(*Expression->use_begin());
    Expression->destroyConstant();
  }
  return true;
}

} // namespace zgpu
