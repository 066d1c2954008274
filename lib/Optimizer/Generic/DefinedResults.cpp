//===- DefinedResults.cpp - What LLVM takes for undefined has a result ----===//
//
//   shl i32 %x, %n   =>   shl i32 %x, (and %n, 31)
//
// The GPU reads no more bits of the distance. LLVM takes a shift by 32 for undefined, and all that
// depends on it, when the distance turns out to be constant. So this comes before the inliner and
// the loop passes. The back end takes the masks away.
//
// A variable that nobody has written holds some number, too, here 0. To LLVM all that reads it is
// undefined: a comparison, then the branch on that, and in the end what the shader writes. As an
// index such a variable chooses the first element, for the same reason.
//
// The same walk freezes other results of that kind; see FrozenValues.cpp.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/ConstantFolding.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

bool limitShiftDistance(Instruction &Shift) {
  if (!Shift.isShift())
    return false;
  const unsigned Bits = Shift.getType()->getScalarSizeInBits();
  Value *Distance = Shift.getOperand(1);
  Constant *Mask = ConstantInt::get(Distance->getType(), Bits - 1);
  const APInt *Known;
  if (!isPowerOf2_32(Bits) || (match(Distance, m_APInt(Known)) && Known->ult(Bits)) ||
      match(Distance, m_And(m_Value(), m_Specific(Mask))))
    return false;
  Shift.setOperand(1, IRBuilder<>(&Shift).CreateAnd(Distance, Mask));
  return true;
}

static bool computesNumber(const Instruction &I) {
  return isa<BinaryOperator, UnaryOperator, CastInst, CmpInst>(I) &&
         !I.getType()->isPtrOrPtrVectorTy();
}

Constant *fillUndefined(Constant &Known, Constant &Number) {
  if (isa<ConstantExpr>(Known)) // LLVM expects that a vector has elements
    return &Known;
  auto *Vector = dyn_cast<VectorType>(Known.getType());
  const bool IsWhole = Vector && match(&Known, m_Undef()); // elements may be so in different ways
  return Constant::replaceUndefsWith(
      &Known, IsWhole ? ConstantVector::getSplat(Vector->getElementCount(), &Number) : &Number);
}

/// The number for each undefined element of an operand.
static Constant *getNumber(const Use &Operand) {
  auto *I = cast<Instruction>(Operand.getUser());
  Type *Scalar = Operand->getType()->getScalarType();
  return I->isIntDivRem() && Operand.getOperandNo() == 1 ? ConstantInt::get(Scalar, 1)
                                                         : Constant::getNullValue(Scalar);
}

/// Elements of an array are written one by one, perhaps. LLVM loses a choice between two arrays
/// that both lack one of them.
static bool isPartOfArray(const Instruction &Insertion) {
  return any_of(Insertion.users(), [](const User *U) { return isa<SelectInst>(U); });
}

/// The operands that have to be numbers. Others only hand on what they are given.
static MutableArrayRef<Use> getNumbers(Instruction &I) {
  MutableArrayRef<Use> Operands(I.op_begin(), I.op_end());
  if (computesNumber(I) || isa<BranchInst, SwitchInst, ExtractElementInst>(I))
    return Operands;
  if (auto *Call = dyn_cast<CallInst>(&I)) { // of a function like `min`, whose result is known, too
    const Function *Callee = Call->getCalledFunction();
    return Callee && canConstantFoldCallTo(*Callee, /*ExcludeCrossLane=*/true)
               ? Operands.take_front(Call->arg_size())
               : MutableArrayRef<Use>();
  }
  if (isa<SelectInst>(I)) // for the arms see shareArm
    return Operands.take_front(1);
  if (isa<InsertElementInst>(I)) // the index
    return isPartOfArray(I) ? Operands : Operands.take_back(1);
  if (isa<GetElementPtrInst>(I))
    return Operands.drop_front(1);
  return {};
}

/// Of two arms one stands for the other. LLVM would ask for each reader anew what the undefined one
/// is: `x > 3` and `x <= 3` may both be false.
static bool shareArm(Instruction &I) {
  auto *Choice = dyn_cast<SelectInst>(&I);
  if (!Choice || Choice->getTrueValue() == Choice->getFalseValue())
    return false;
  if (isa<UndefValue>(Choice->getFalseValue()))
    Choice->setFalseValue(Choice->getTrueValue());
  else if (isa<UndefValue>(Choice->getTrueValue()))
    Choice->setTrueValue(Choice->getFalseValue());
  else
    return false;
  return true;
}

/// LLVM looks at each element. Long tables are data, which has no such ones, and thousands of
/// instructions may read one.
static bool isPartlyUndefined(const Constant &C) {
  return isa<UndefValue>(C) || (isa<ConstantVector>(C) && C.containsUndefOrPoisonElement());
}

bool defineOperands(Instruction &I) {
  if (none_of(I.operand_values(), [](Value *V) { return isa<UndefValue, ConstantVector>(V); }))
    return false;
  bool Changed = shareArm(I);
  for (Use &Operand : getNumbers(I)) {
    auto *Known = dyn_cast<Constant>(Operand);
    if (!Known || !isPartlyUndefined(*Known))
      continue;
    Operand.set(fillUndefined(*Known, *getNumber(Operand)));
    Changed = true;
  }
  return Changed;
}

bool defineMissingValues(Function &F) {
  bool Changed = false;
  for (bool IsAgain = true; IsAgain; Changed |= IsAgain) {
    IsAgain = false;
    for (BasicBlock &Block : reverse(F)) // what inner loops hand on comes first
      for (PHINode &PHI : make_early_inc_range(Block.phis())) {
        Value *Same = PHI.hasConstantValue();
        if (!Same)
          continue;
        PHI.replaceAllUsesWith(isa<UndefValue>(Same) ? Constant::getNullValue(PHI.getType())
                                                     : Same);
        PHI.eraseFromParent();
        IsAgain = true;
      }
  }
  return Changed;
}

Value *defineResult(const Instruction &I, Value *Simple) {
  const bool IsLost = Simple && isa<UndefValue>(Simple) && computesNumber(I);
  return IsLost ? Constant::getNullValue(I.getType()) : Simple;
}

namespace {

class DefinedResults : public FunctionPass {
public:
  static char ID;
  explicit DefinedResults(bool OnlyOperands = false)
      : FunctionPass(ID), OnlyOperands(OnlyOperands) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override {
    bool Changed = false;
    const DataLayout &DL = F.getParent()->getDataLayout();
    for (Instruction &I : instructions(F)) {
      if (defineOperands(I)) {
        Changed = true;
        // Behind a loop, `x |= 0` in each round would hide that nobody has written x.
        if (Value *Simple = defineResult(I, SimplifyInstruction(&I, DL)))
          I.replaceAllUsesWith(Simple);
      }
      if (!OnlyOperands)
        Changed |= limitShiftDistance(I) || freezeValue(I, /*WithElements=*/true);
    }
    return Changed;
  }

private:
  const bool OnlyOperands;
};

} // namespace

char DefinedResults::ID = 0;
static PassEntry<DefinedResults> Entry("defined-results",
                                       "Shifts, quotients and conversions have a result");

FunctionPass *createDefinedResultsPass() { return new DefinedResults(); }
FunctionPass *createDefinedOperandsPass() { return new DefinedResults(/*OnlyOperands=*/true); }

} // namespace zgpu
