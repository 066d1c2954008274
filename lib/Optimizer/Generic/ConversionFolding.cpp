//===- ConversionFolding.cpp - Detours through half precision -------------===//
//
// `mediump` allows half precision, it doesn't ask for it. Where a value is only narrowed to be
// widened again, the conversions go:
//
//   fpext(fptrunc x)    =>  x              fptosi(fptrunc x)  =>  fptosi x
//   fpext(sitofp i)     =>  sitofp i       (and the same without a sign)
//
// Conversions that a shader asks for, and those of exact values, don't carry the mark that allows
// it.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Generic/ConversionFolding.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static bool mayFold(const Instruction &I) {
  return I.hasMetadataOtherThanDebugLoc() && I.getMetadata(ConversionMark);
}

/// The value or the new conversion that stands for Outer; null when both conversions are needed.
static Value *foldPair(CastInst &Outer) {
  auto *Inner = dyn_cast<CastInst>(Outer.getOperand(0));
  if (!Inner || !mayFold(*Inner) || (isa<FPExtInst>(Outer) && !mayFold(Outer)))
    return nullptr;
  // The root of a half is cheaper than the conversion.
  if (Outer.hasOneUse() && getIntrinsicID(Outer.user_back()) == Intrinsic::zgpu_rsq)
    return nullptr;
  Value *Source = Inner->getOperand(0);
  Instruction::CastOps Direct;
  if (isa<FPExtInst>(Outer) && isa<FPTruncInst>(Inner)) {
    return Source->getType() == Outer.getType() ? Source : nullptr;
  } else if (isa<FPExtInst>(Outer) && isa<UIToFPInst, SIToFPInst>(Inner)) {
    Direct = Inner->getOpcode();
  } else if (isa<FPToUIInst, FPToSIInst>(Outer) && isa<FPTruncInst>(Inner)) {
    Direct = Outer.getOpcode();
  } else {
    return nullptr;
  }
  CastInst *New = CastInst::Create(Direct, Source, Outer.getType(), "", &Outer);
  New->copyMetadata(Outer);
  New->takeName(&Outer);
  return New;
}

namespace {

class ConversionFolding : public FunctionPass {
public:
  static char ID;
  ConversionFolding() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Fold conversions through half precision"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesCFG(); }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool ConversionFolding::runOnFunction(Function &F) {
  if (!F.getParent()->getNamedMetadata(ModuleName::AllowFpConvFolding))
    return false;
  SmallVector<WeakTrackingVH, 16> Replaced;
  for (Instruction &I : instructions(F))
    if (auto *Outer = dyn_cast<CastInst>(&I))
      if (Value *Direct = foldPair(*Outer)) {
        Outer->replaceAllUsesWith(Direct);
        Replaced.push_back(Outer);
      }
  RecursivelyDeleteTriviallyDeadInstructions(Replaced);
  return !Replaced.empty();
}

char ConversionFolding::ID = 0;
static PassEntry<ConversionFolding> Entry("fold-conversions",
                                          "Fold conversions through half precision");

FunctionPass *createConversionFoldingPass() { return new ConversionFolding(); }

} // namespace zgpu
