//===- AggressiveDemotion.cpp - Scale and shift texels in halves ----------===//
//
// A shader scales a texel, shifts it and rounds the result to a half. Where the scale may be
// imprecise, both steps are done in halves, and only the sample itself stays a float:
//
//   fptrunc(texel.x * scale + 0.5)  =>  fptrunc(texel.x) * fptrunc(scale) + 0.5
//
// No pipeline has this pass: the GPU halves the result of a multiply-add for nothing, while the
// operands need conversions of their own.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include <array>

using namespace llvm;

namespace zgpu {

namespace {

/// What happens to one component of a texel.
struct ScaledComponent {
  BinaryOperator *Product;
  BinaryOperator *Sum;
  FPTruncInst *Result;
  Value *HalfAddend;
};

using Components = std::array<ExtractElementInst *, 4>;

} // namespace

/// A plain sample of a 2D texture that returns floats.
static bool isPlainFloatSample(const Instruction &I) {
  constexpr uint64_t KindMask = 0xE70, Plain2D = 0x20;
  if (getIntrinsicID(&I) != Intrinsic::zgpu_fsample || !I.getType()->isVectorTy() ||
      !I.getType()->getScalarType()->isFloatTy())
    return false;
  const auto &Call = cast<CallInst>(I);
  return (cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue() & KindMask) == Plain2D &&
         cast<ConstantInt>(Call.getArgOperand(4))->isZero();
}

/// Returns false when anything but single components of the texel is used, or one of them is taken
/// twice.
static bool findComponents(const Instruction &Sample, Components &Found) {
  for (const User *U : Sample.users()) {
    auto *Component = dyn_cast<ExtractElementInst>(U);
    auto *Index = Component ? dyn_cast<ConstantInt>(Component->getIndexOperand()) : nullptr;
    if (!Index || Index->getValue().uge(Found.size()) || Found[Index->getZExtValue()])
      return false;
    Found[Index->getZExtValue()] = const_cast<ExtractElementInst *>(Component);
  }
  return true;
}

/// The only user of V when that is an operation of this kind.
template <typename T> static T *getOnlyUser(Value &V, unsigned Opcode) {
  auto *User = V.hasOneUse() ? cast<Instruction>(V.user_back()) : nullptr;
  return User && User->getOpcode() == Opcode ? cast<T>(User) : nullptr;
}

static Value *getOtherOperand(const BinaryOperator &I, const Value *Operand) {
  return I.getOperand(I.getOperand(0) == Operand ? 1 : 0);
}

/// V as a half, without a loss and without an instruction. Null when there is no such value.
static Value *getHalf(Value *V) {
  if (auto *Extension = dyn_cast<FPExtInst>(V))
    return Extension->getSrcTy()->isHalfTy() ? Extension->getOperand(0) : nullptr;
  auto *Constant = dyn_cast<ConstantFP>(V);
  if (!Constant)
    return nullptr;
  APFloat Number = Constant->getValueAPF();
  bool LosesBits;
  Number.convert(APFloat::IEEEhalf(), APFloat::rmNearestTiesToEven, &LosesBits);
  return LosesBits ? nullptr : ConstantFP::get(V->getContext(), Number);
}

static Optional<ScaledComponent> matchComponent(ExtractElementInst &Component) {
  auto *Product = getOnlyUser<BinaryOperator>(Component, Instruction::FMul);
  auto *Scale = Product ? dyn_cast<Instruction>(getOtherOperand(*Product, &Component)) : nullptr;
  if (!Scale || !Scale->getMetadata("relaxed"))
    return None;
  auto *Sum = getOnlyUser<BinaryOperator>(*Product, Instruction::FAdd);
  Value *HalfAddend = Sum ? getHalf(getOtherOperand(*Sum, Product)) : nullptr;
  auto *Result = HalfAddend ? getOnlyUser<FPTruncInst>(*Sum, Instruction::FPTrunc) : nullptr;
  if (!Result || !Result->getType()->isHalfTy())
    return None;
  return ScaledComponent{Product, Sum, Result, HalfAddend};
}

/// The components of Sample up to the first one that nobody uses: all of them or none.
static SmallVector<ScaledComponent, 4> matchSample(const Instruction &Sample) {
  Components Found = {};
  if (!findComponents(Sample, Found))
    return {};
  SmallVector<ScaledComponent, 4> Matches;
  for (ExtractElementInst *Component : Found) {
    if (!Component)
      break;
    Optional<ScaledComponent> Match = matchComponent(*Component);
    if (!Match)
      return {};
    // Two components that scale each other are one match.
    if (none_of(Matches, [&](const ScaledComponent &C) { return C.Product == Match->Product; }))
      Matches.push_back(*Match);
  }
  return Matches;
}

static void demote(const ScaledComponent &C) {
  IRBuilder<> B(C.Sum);
  B.setFastMathFlags(C.Product->getFastMathFlags());
  Value *Left = B.CreateFPTrunc(C.Product->getOperand(0), B.getHalfTy());
  Value *Right = B.CreateFPTrunc(C.Product->getOperand(1), B.getHalfTy());
  Value *Product = B.CreateFMul(Left, Right);
  B.setFastMathFlags(C.Sum->getFastMathFlags());
  C.Result->replaceAllUsesWith(B.CreateFAdd(Product, C.HalfAddend));
  for (Instruction *Old :
       {cast<Instruction>(C.Result), cast<Instruction>(C.Sum), cast<Instruction>(C.Product)})
    Old->eraseFromParent();
}

namespace {

class AggressiveDemotion : public FunctionPass {
public:
  static char ID;
  AggressiveDemotion() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Aggressive Demotion"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PACKED_SAMPLE))
      return false;
    bool Changed = false;
    for (const Instruction &I : instructions(F))
      if (isPlainFloatSample(I))
        // At once: the scale may be a component of another sample.
        for (const ScaledComponent &Match : matchSample(I)) {
          demote(Match);
          Changed = true;
        }
    return Changed;
  }
};

} // namespace

char AggressiveDemotion::ID = 0;
static PassEntry<AggressiveDemotion> Entry("aggressive-demotion", "Aggressive Demotion");

} // namespace zgpu
