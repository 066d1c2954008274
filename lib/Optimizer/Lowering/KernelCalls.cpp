//===- KernelCalls.cpp - Calls of the kernels' library that are cheap here ===//
//
//   pown(x, 2)                        =>   x * x
//   pown(x, -1)                       =>   rcp(x)
//   convert_short4_rtz(read_imagei)   =>   a read that gives numbers of 16 bits
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Lowering/Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class KernelCalls : public FunctionPass {
public:
  static char ID;
  KernelCalls() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Calls of the kernels' library"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// Null for other powers.
static Value *simplifyPower(CallInst &Call) {
  const APInt *Power;
  if (Call.arg_size() != 2 || !match(Call.getArgOperand(1), m_APInt(Power)) ||
      Power->getMinSignedBits() > 32)
    return nullptr;
  IRBuilder<> Builder(&Call);
  Builder.setFastMathFlags(Call.getFastMathFlags());
  Value *X = Call.getArgOperand(0);
  const int64_t N = Power->getSExtValue();
  if (N != 2 && N != -1 && N != -2)
    return nullptr;
  if (N != -1)
    X = Builder.CreateFMul(X, X);
  if (N > 0)
    return X;
  CallInst *Reciprocal = Builder.CreateCall(
      Intrinsic::getDeclaration(Call.getModule(), Intrinsic::zgpu_rcp, {X->getType()}), {X});
  Reciprocal->copyMetadata(Call);
  return Reciprocal;
}

/// The bit that says what an image's elements are converted to; 0 for other functions.
static uint32_t getShortType(StringRef Name) {
  enum : uint32_t { SignedShort = 16, UnsignedShort = 32 };
  for (StringRef Source : {"Dv4_i", "Dv4_j"}) {
    if (Name == ("_Z18convert_short4_rtz" + Source).str())
      return SignedShort;
    if (Name == ("_Z18convert_ushort4_rtz" + Source).str())
      return UnsignedShort;
  }
  return 0;
}

/// Null when the value doesn't come from an image, or others want it with 32 bits.
static Value *narrowImageRead(CallInst &Convert, uint32_t ShortType) {
  constexpr uint32_t FirstInteger = 2, SecondInteger = 4;
  auto *Read = Convert.arg_size() == 1 ? dyn_cast<CallInst>(Convert.getArgOperand(0)) : nullptr;
  if (!Read || getIntrinsicID(Read) != Intrinsic::zgpu_opencl_image_load || !Read->hasOneUse())
    return nullptr;
  auto *Info = dyn_cast<ConstantDataVector>(Read->getArgOperand(3));
  uint32_t Flags = Info ? Info->getElementAsInteger(1) : 0;
  const uint32_t Old = Flags & FirstInteger ? FirstInteger : Flags & SecondInteger;
  if (!Old)
    return nullptr;
  Flags = (Flags & ~Old) | ShortType;

  SmallVector<Value *, 6> Operands(Read->args());
  Operands[3] = ConstantDataVector::get(
      Read->getContext(), ArrayRef<uint32_t>{uint32_t(Info->getElementAsInteger(0)), Flags});
  Function *Narrow =
      Intrinsic::getDeclaration(Read->getModule(), Intrinsic::zgpu_opencl_image_load,
                                {Convert.getType(), Operands[0]->getType(), Operands[1]->getType(),
                                 Operands[4]->getType(), Operands[5]->getType()});
  CallInst *New = IRBuilder<>(Read).CreateCall(Narrow, Operands);
  New->copyMetadata(*Read);
  return New;
}

bool KernelCalls::runOnFunction(Function &F) {
  if (!isKernelModule(F.getParent()))
    return false;
  bool HasChanged = false;
  SmallVector<Instruction *, 4> OldReads;
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    auto *Call = dyn_cast<CallInst>(&I);
    const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
    if (!Callee || !Callee->isDeclaration() || Callee->isIntrinsic())
      continue;
    const StringRef Name = Callee->getName();
    const uint32_t ShortType = getShortType(Name);
    Value *New = ShortType                    ? narrowImageRead(*Call, ShortType)
                 : Name.startswith("_Z4pown") ? simplifyPower(*Call)
                                              : nullptr;
    if (!New)
      continue;
    if (ShortType)
      OldReads.push_back(cast<Instruction>(Call->getArgOperand(0)));
    Call->replaceAllUsesWith(New);
    Call->eraseFromParent();
    HasChanged = true;
  }
  for (Instruction *Read : OldReads)
    Read->eraseFromParent();
  return HasChanged;
}

char KernelCalls::ID = 0;
static PassEntry<KernelCalls> Entry("KernelCalls", "Calls of the kernels' library");

FunctionPass *createKernelCallsPass() { return new KernelCalls; }

} // namespace zgpu
