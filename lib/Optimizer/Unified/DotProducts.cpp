//===- DotProducts.cpp - Dot products and scans of bytes ------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

enum Mode : uint64_t {
  FirstSigned = 1,
  SecondSigned = 2,
  ResultSigned = 4,
  Saturating = 8,
  Subtracting = 16 ///< product less accumulator
};

/// Does Call add its last operand, with a sum that wraps?
static bool addsPlainly(const CallInst &Call) {
  return getIntrinsicID(&Call) == Intrinsic::zgpu_dot_product_acc &&
         !(cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue() & (Saturating | Subtracting));
}

/// The sum that a product goes into begins with what it is added to:
///
///   %p = dot.product.acc(%a, %b, 0); %s = add %p, %x     =>     %s = dot.product.acc(%a, %b, %x)
///
/// Other products may stand between the two.
static void takeSumAlong(CallInst &Call) {
  constexpr unsigned Accumulator = 3;
  if (!addsPlainly(Call) || !match(Call.getArgOperand(Accumulator), m_Zero()))
    return;
  SmallVector<CallInst *, 8> Chain = {&Call};
  const BasicBlock *Block = Call.getParent();
  while (Chain.back()->hasOneUse()) {
    auto *User = cast<Instruction>(Chain.back()->user_back());
    if (User->getParent() != Block)
      return;
    if (User->getOpcode() == Instruction::Add) {
      Value *Other = User->getOperand(User->getOperand(0) == Chain.back());
      for (CallInst *Step : Chain)
        Step->moveBefore(User);
      Call.setArgOperand(Accumulator, Other);
      User->replaceAllUsesWith(Chain.back());
      User->eraseFromParent();
      return;
    }
    auto *Next = dyn_cast<CallInst>(User);
    if (!Next || !addsPlainly(*Next) || Next->getArgOperand(Accumulator) != Chain.back())
      return;
    Chain.push_back(Next);
  }
}

/// Operands: mode, two words of four bytes each, what is added to their dot product.
///
/// A signed byte is its low seven bits less 128 when its highest bit is set. So where the second
/// factor can't be signed, the product of the highest bits is subtracted.
Value *Expander::expandDotProductAccumulate(CallInst &Call) {
  takeSumAlong(Call);
  const uint64_t Bits = cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue();
  Value *A = Call.getArgOperand(1), *B = Call.getArgOperand(2), *Start = Call.getArgOperand(3);
  IRBuilder<> Builder(&Call);
  Type *Word = Builder.getInt32Ty();
  auto CreateProduct = [&](uint64_t ModeBits, Value *Second, Value *Addend) {
    return createCall(Builder, Intrinsic::zgpu_dot_product_acc, {},
                      {Builder.getInt32(ModeBits), A, Second, Addend});
  };

  if (Bits & SecondSigned) {
    if (Options.SignedDotProductWeights && getTargetFeatureFlag(ChipFlag::ZF_DP4ACC_SIGNED_WEIGHTS))
      return nullptr;
    const uint64_t Step = (Bits & ~SecondSigned & ~Saturating) | Subtracting;
    Value *Low = Builder.CreateAnd(B, 0x7F7F7F7F), *High = Builder.CreateAnd(B, 0x80808080);
    if (!(Bits & Saturating))
      return CreateProduct(Step, Low, CreateProduct(Step, High, Start));
    Value *Negative = CreateProduct(Step, High, CreateProduct(Step, Low, Builder.getInt32(0)));
    return createCallOrFold(Builder, Intrinsic::zgpu_isub_sat, {Word}, {Start, Negative});
  }

  // Where the product wraps or saturates in another way than the sum has to, the sum is a step of
  // its own.
  const bool IsOtherSum = getTargetFeatureFlag(ChipFlag::ZF_DP4ACC_SATURATES)
                              ? Bits & ResultSigned
                              : !(Bits & ResultSigned);
  auto *Fixed = dyn_cast<ConstantInt>(Start);
  if (Bits & FirstSigned || !(Bits & Saturating) || !IsOtherSum || (Fixed && Fixed->isZero()))
    return nullptr;
  Value *Product = CreateProduct(Bits, B, Builder.getInt32(0));
  return createCallOrFold(Builder,
                          Bits & ResultSigned ? Intrinsic::zgpu_iadd_sat : Intrinsic::zgpu_uadd_sat,
                          {Word}, {Product, Start});
}

/// Kernels have scans of bytes, the GPU only wider ones. Operands: operation, identity, value.
Value *Expander::widenByteSubgroupScan(CallInst &Call) {
  enum Operation : uint64_t { SignedMin = 2, SignedMax = 4 };
  if (!Call.getType()->isIntegerTy(8) || !M.getNamedMetadata(ModuleName::OpenclKernels))
    return nullptr;
  IRBuilder<> Builder(&Call);
  Type *Wide = Builder.getInt16Ty();
  auto *Code = cast<ConstantInt>(Call.getArgOperand(0));
  const bool IsSigned = Code->equalsInt(SignedMin) || Code->equalsInt(SignedMax);
  Value *Result = createCall(
      Builder, getIntrinsicID(&Call), {Wide},
      {Code, Builder.CreateIntCast(cast<ConstantInt>(Call.getArgOperand(1)), Wide, IsSigned),
       Builder.CreateIntCast(Call.getArgOperand(2), Wide, IsSigned)});
  return Builder.CreateTrunc(Result, Call.getType());
}

} // namespace zgpu
