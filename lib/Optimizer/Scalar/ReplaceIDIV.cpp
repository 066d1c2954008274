//===- ReplaceIDIV.cpp - Divisions of 64-bit integers ---------------------===//
//
//   %q = udiv i64 %a, %b   =>   the code of long_udiv_vk from runtime/int64.ll
//
// When both numbers are known to fit a word, the division is done there:
//
//   udiv i64 (zext %x), (zext %y)   =>   zext (udiv i32 %x, %y)
//
// Vectors are divided element by element. Shorter integers have instructions, or
// get into wider ones just before selection.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/RuntimeLibrary.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/KnownBits.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> DisableReplaceIDIV("disable-replaceidiv", cl::init(false),
                                        cl::desc("Disables replace idiv pass completely"));

namespace {

class ReplaceIDIV : public ModulePass {
public:
  static char ID;
  ReplaceIDIV() : ModulePass(ID) {}
  StringRef getPassName() const override { return "OpenCL IDIV Replacement Pass"; }
  bool runOnModule(Module &M) override;

private:
  Value *callLibrary(IRBuilderBase &B, StringRef Name, Value *X, Value *Y);
  std::vector<CallInst *> Calls; ///< of the library
};

} // namespace

/// The library's function for I, or nothing.
static StringRef getLibraryName(const Instruction &I) {
  if (!I.getType()->getScalarType()->isIntegerTy(64))
    return {};
  switch (I.getOpcode()) {
  case Instruction::UDiv:
    return "long_udiv_vk";
  case Instruction::SDiv:
    return "long_sdiv_vk";
  case Instruction::URem:
    return "long_umod_vk";
  case Instruction::SRem:
    return "long_smod_vk";
  case Instruction::Call:
    break;
  default:
    return {};
  }
  const unsigned ID = getIntrinsicID(&I);
  return ID == Intrinsic::zgpu_mulhi64    ? "long_mulhi_vk"
         : ID == Intrinsic::zgpu_mulshi64 ? "long_mulshi_vk"
                                          : "";
}

Value *ReplaceIDIV::callLibrary(IRBuilderBase &B, StringRef Name, Value *X, Value *Y) {
  if (auto *Vector = dyn_cast<FixedVectorType>(X->getType())) {
    Value *Result = UndefValue::get(Vector);
    for (unsigned E = 0; E != Vector->getNumElements(); ++E)
      Result = B.CreateInsertElement(
          Result, callLibrary(B, Name, B.CreateExtractElement(X, E), B.CreateExtractElement(Y, E)),
          E);
    return Result;
  }
  Type *Long = B.getInt64Ty();
  Function *F = declareLibraryFunction(*B.GetInsertBlock()->getModule(), Name,
                                       FunctionType::get(Long, {Long, Long}, false));
  Calls.push_back(B.CreateCall(F, {X, Y}));
  return Calls.back();
}

static bool fitsWord(const Value *V, const DataLayout &DL) {
  return computeKnownBits(V, DL).countMaxActiveBits() <= 32;
}

/// The operation on words, when it gives the same. Null otherwise.
static Value *divideWords(IRBuilderBase &B, Instruction &I) {
  const DataLayout &DL = I.getModule()->getDataLayout();
  const bool IsSigned = I.getOpcode() == Instruction::SDiv || I.getOpcode() == Instruction::SRem;
  if (!I.isIntDivRem() || IsSigned || !fitsWord(I.getOperand(0), DL) ||
      !fitsWord(I.getOperand(1), DL))
    return nullptr;
  Type *Word = I.getType()->getWithNewBitWidth(32);
  return B.CreateZExt(B.CreateBinOp(cast<BinaryOperator>(I).getOpcode(),
                                    B.CreateTrunc(I.getOperand(0), Word),
                                    B.CreateTrunc(I.getOperand(1), Word)),
                      I.getType());
}

bool ReplaceIDIV::runOnModule(Module &M) {
  if (DisableReplaceIDIV)
    return false;
  std::vector<Instruction *> Replaced;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (!getLibraryName(I).empty())
        Replaced.push_back(&I);

  for (Instruction *I : Replaced) {
    IRBuilder<> B(I);
    Value *New = divideWords(B, *I);
    if (!New)
      New = callLibrary(B, getLibraryName(*I), I->getOperand(0), I->getOperand(1));
    I->replaceAllUsesWith(New);
    I->eraseFromParent();
  }
  if (!Calls.empty())
    inlineLibraryCalls(M, getInt64Library(), Calls);
  Calls.clear();
  return !Replaced.empty();
}

char ReplaceIDIV::ID = 0;

static PassEntry<ReplaceIDIV> Entry("ReplaceIDIV", "Divisions of 64-bit integers");

ModulePass *createReplaceIDIVPass() { return new ReplaceIDIV; }

} // namespace zgpu
