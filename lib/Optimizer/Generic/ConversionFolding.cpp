//===- ConversionFolding.cpp - Conversions in fewer steps -----------------===//
//
// One instruction rounds or clamps a float while it makes an integer of it:
//
//   fptosi(floor x)                   =>  f322s32(x, saturate, round down)
//   fptoui(min(max(x, 0.0), 2^32))    =>  f322u32(x, saturate, round toward zero)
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

#include "Foundation/Intrinsics.h"
#include "Foundation/MathEmulation.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"
#include <cmath>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static bool mayFold(const Instruction &I) {
  return I.hasMetadataOtherThanDebugLoc() && I.getMetadata(ConversionMark);
}

/// The value or the new conversion that stands for Outer; null when both conversions are needed.
static Value *foldPair(CastInst &Outer) {
  auto *Inner = dyn_cast<CastInst>(Outer.getOperand(0));
  if (!Inner || !mayFold(*Inner)) // LLVM moves widenings, and leaves their marks behind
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

//===----------------------------------------------------------------------===//
// To integers
//===----------------------------------------------------------------------===//

/// The value that V clamps to what an integer of Width bits can hold; else null.
static Value *getClamped(Value *V, unsigned Width, bool IsSigned) {
  const double Low = IsSigned ? -std::ldexp(1.0, Width - 1) : 0.0;
  const double High = std::ldexp(1.0, IsSigned ? Width - 1 : Width);
  const std::pair<unsigned, double> Bounds[] = {{Intrinsic::zgpu_min, High},
                                                {Intrinsic::zgpu_max, Low}};
  for (unsigned Outer : {0, 1}) {
    Value *Inner = V;
    for (unsigned Which : {Outer, 1 - Outer}) {
      auto [ID, Bound] = Bounds[Which];
      auto *Call = dyn_cast_or_null<CallInst>(Inner);
      Inner = getIntrinsicID(Call) == ID && match(Call->getArgOperand(1), m_SpecificFP(Bound))
                  ? Call->getArgOperand(0)
                  : nullptr;
    }
    if (Inner)
      return Inner;
  }
  return nullptr;
}

/// The conversion from float or half to an integer of Width bits.
static unsigned getSaturatingConversion(bool FromFloat, unsigned Width, bool IsSigned) {
  if (Width == 32)
    return FromFloat ? (IsSigned ? Intrinsic::tessaly_f322s32 : Intrinsic::tessaly_f322u32)
                     : (IsSigned ? Intrinsic::tessaly_f162s32 : Intrinsic::tessaly_f162u32);
  return FromFloat ? (IsSigned ? Intrinsic::tessaly_f322s16 : Intrinsic::tessaly_f322u16)
                   : (IsSigned ? Intrinsic::tessaly_f162s16 : Intrinsic::tessaly_f162u16);
}

/// A conversion that rounds or clamps as well; null when nothing is rounded or clamped before.
static Value *foldRounding(CastInst &Cast) {
  if (!isa<FPToUIInst, FPToSIInst>(Cast) || !isa<CallInst>(Cast.getOperand(0)))
    return nullptr;
  const unsigned Width = Cast.getType()->getScalarSizeInBits();
  const bool IsSigned = isa<FPToSIInst>(Cast);
  if (Cast.getType()->isVectorTy() || (Width != 16 && Width != 32))
    return nullptr;
  uint8_t Rounding = RoundTowardZero;
  Value *Source = getClamped(Cast.getOperand(0), Width, IsSigned);
  if (!Source && getIntrinsicID(Cast.getOperand(0)) == Intrinsic::zgpu_floor) {
    Source = cast<CallInst>(Cast.getOperand(0))->getArgOperand(0);
    Rounding = RoundDown;
  }
  if (!Source)
    return nullptr;
  IRBuilder<> Builder(&Cast);
  const unsigned ID =
      getSaturatingConversion(Source->getType()->getScalarSizeInBits() == 32, Width, IsSigned);
  return createCall(Builder, ID, {Cast.getType(), Source->getType()},
                    {Source, Builder.getTrue(), Builder.getInt8(Rounding)});
}

namespace {

class ConversionFolding : public FunctionPass {
public:
  static char ID;
  ConversionFolding() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Fold conversions"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool ConversionFolding::runOnFunction(Function &F) {
  const bool MaySkipHalf = F.getParent()->getNamedMetadata(ModuleName::AllowFpConvFolding);
  SmallVector<WeakTrackingVH, 16> Replaced;
  for (Instruction &I : instructions(F))
    if (auto *Outer = dyn_cast<CastInst>(&I)) {
      Value *Direct = foldRounding(*Outer);
      if (!Direct && MaySkipHalf)
        Direct = foldPair(*Outer);
      if (Direct) {
        Outer->replaceAllUsesWith(Direct);
        Replaced.push_back(Outer);
      }
    }
  RecursivelyDeleteTriviallyDeadInstructions(Replaced);
  return !Replaced.empty();
}

char ConversionFolding::ID = 0;
static PassEntry<ConversionFolding> Entry("fold-conversions", "Fold conversions");

FunctionPass *createConversionFoldingPass() { return new ConversionFolding(); }

} // namespace zgpu
