//===- KernelMath.cpp - Functions of C that kernels call ------------------===//
//
// Clang makes intrinsics of calls such as exp(x), and an instruction of fmod(x, y). The GPU has no
// instruction for them, so they become code from runtime/kernel_math.cl:
//
//   call float @llvm.exp.f32(%x)         =>   the code of exp_f32
//   frem half %x, %y                     =>   the code of fmod_f32 between two conversions
//   call float @llvm.fmuladd(%x, %y, %z) =>   fadd contract (fmul contract %x, %y), %z
//   call i64 @llvm.lrint(%x)             =>   fptosi (call @llvm.rint(%x)) to i64
//
// Divisions of floats get the code when the divisor may be so large that its reciprocal is 0, and
// nothing allows to take one. Halves are divided as floats.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/MathEmulation.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Lowering/Passes.h"
#include "Optimizer/Support/RuntimeLibrary.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

class KernelMath : public ModulePass {
public:
  static char ID;
  KernelMath() : ModulePass(ID) {}
  StringRef getPassName() const override { return "Functions of C that kernels call"; }
  bool runOnModule(Module &M) override;

private:
  using Values = ArrayRef<Value *>;
  /// What the instruction gives for one element.
  Value *expand(IRBuilderBase &B, const Instruction &I, Values Operands);
  Value *callLibrary(IRBuilderBase &B, StringRef Name, Values Operands);

  std::vector<CallInst *> Calls; ///< of the library
};

} // namespace

/// May a reciprocal of V be taken? Integers that have become floats are never too large.
static bool hasReciprocal(const Value *V) {
  auto *Known = dyn_cast<ConstantFP>(V);
  return isa<UIToFPInst, SIToFPInst>(V) ||
         (Known && abs(Known->getValueAPF()).convertToDouble() <= 0x1p126);
}

/// The library's function, or nothing.
static StringRef getLibraryName(const Instruction &I) {
  switch (I.getOpcode()) {
  case Instruction::FRem:
    return "fmod_f32";
  case Instruction::FDiv:
    return I.hasAllowReciprocal() || I.hasApproxFunc() || hasReciprocal(I.getOperand(1)) ||
                   isa<Constant>(I.getOperand(0))
               ? ""
               : "divide_f32";
  case Instruction::Call:
    break;
  default:
    return {};
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::exp:
    return "exp_f32";
  case Intrinsic::log:
    return "log_f32";
  case Intrinsic::log10:
    return "log10_f32";
  case Intrinsic::pow:
    return "pow_f32";
  case Intrinsic::powi:
    return "powi_f32";
  case Intrinsic::minimum:
    return "minimum_f32";
  case Intrinsic::maximum:
    return "maximum_f32";
  default:
    return {};
  }
}

/// Rounds like a function that gives an integer; 0 for others.
static Intrinsic::ID getRounding(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::lround:
  case Intrinsic::llround:
    return Intrinsic::round;
  case Intrinsic::lrint:
  case Intrinsic::llrint:
    return Intrinsic::rint;
  default:
    return Intrinsic::not_intrinsic;
  }
}

static bool isExpanded(const Instruction &I) {
  const Type *T = I.getNumOperands() ? I.getOperand(0)->getType()->getScalarType() : nullptr;
  return T && (T->isFloatTy() || T->isHalfTy()) &&
         (!getLibraryName(I).empty() || getRounding(I) || getIntrinsicID(&I) == Intrinsic::fmuladd);
}

Value *KernelMath::callLibrary(IRBuilderBase &B, StringRef Name, Values Operands) {
  SmallVector<Value *, 2> Wide;
  SmallVector<Type *, 2> Types;
  for (Value *V : Operands) {
    Wide.push_back(V->getType()->isHalfTy() ? B.CreateFPExt(V, B.getFloatTy()) : V);
    Types.push_back(Wide.back()->getType());
  }
  Function *F =
      declareLibraryFunction(*B.GetInsertBlock()->getModule(), Name,
                             FunctionType::get(B.getFloatTy(), Types, /*isVarArg=*/false));
  Calls.push_back(B.CreateCall(F, Wide));
  return Calls.back();
}

Value *KernelMath::expand(IRBuilderBase &B, const Instruction &I, Values Operands) {
  if (getIntrinsicID(&I) == Intrinsic::fmuladd) {
    FastMathFlags Flags = I.getFastMathFlags();
    Flags.setAllowContract();
    B.setFastMathFlags(Flags);
    return B.CreateFAdd(B.CreateFMul(Operands[0], Operands[1]), Operands[2]);
  }
  if (const Intrinsic::ID Rounding = getRounding(I))
    return B.CreateFPToSI(B.CreateUnaryIntrinsic(Rounding, Operands[0]),
                          I.getType()->getScalarType());

  const bool IsHalf = Operands[0]->getType()->isHalfTy();
  if (!IsHalf || I.getOpcode() != Instruction::FDiv) {
    Value *Result = callLibrary(B, getLibraryName(I), Operands);
    return IsHalf ? B.CreateFPTrunc(Result, B.getHalfTy()) : Result;
  }
  // The quotient may be a little less than the number that it should be.
  Value *Quotient = B.CreateFDiv(B.CreateFPExt(Operands[0], B.getFloatTy()),
                                 B.CreateFPExt(Operands[1], B.getFloatTy()));
  return B.CreateCall(Intrinsic::getDeclaration(B.GetInsertBlock()->getModule(),
                                                Intrinsic::tessaly_f322f16,
                                                {B.getHalfTy(), B.getFloatTy()}),
                      {Quotient, B.getFalse(), B.getInt8(RoundNearestEven)});
}

bool KernelMath::runOnModule(Module &M) {
  std::vector<Instruction *> Replaced;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (isExpanded(I))
        Replaced.push_back(&I);

  for (Instruction *I : Replaced) {
    IRBuilder<> B(I);
    auto *Vector = dyn_cast<FixedVectorType>(I->getType());
    const unsigned NumOperands = isa<CallInst>(I) ? cast<CallInst>(I)->arg_size() : 2;
    Value *New = UndefValue::get(I->getType());
    for (unsigned Element = 0; Element != (Vector ? Vector->getNumElements() : 1); ++Element) {
      SmallVector<Value *, 3> Operands;
      for (Value *V : make_range(I->op_begin(), I->op_begin() + NumOperands))
        Operands.push_back(V->getType()->isVectorTy() ? B.CreateExtractElement(V, Element) : V);
      Value *Result = expand(B, *I, Operands);
      New = Vector ? B.CreateInsertElement(New, Result, Element) : Result;
    }
    I->replaceAllUsesWith(New);
    I->eraseFromParent();
  }
  if (!Calls.empty())
    inlineLibraryCalls(M, getKernelMathLibrary(), Calls);
  Calls.clear();
  return !Replaced.empty();
}

char KernelMath::ID = 0;
static PassEntry<KernelMath> Entry("KernelMath", "Functions of C that kernels call");

ModulePass *createKernelMathPass() { return new KernelMath; }

} // namespace zgpu
