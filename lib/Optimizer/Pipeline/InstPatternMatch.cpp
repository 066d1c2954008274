//===- InstPatternMatch.cpp - What the GPU has an instruction for ---------===//
//
// Runs late, when the combiner has brought all that belongs together into one place:
//
//   min(max(x, 0.0), 1.0)         =>  clamp(x)             a modifier of the instruction with x
//   kill(a < b | c < d)           =>  kill(a < b)          no need to put conditions together
//                                     kill(c < d)
//   kill(x * y == 0)              =>  kill(x == 0)         no need to wait for the product
//                                     kill(y == 0)
//   exp2(log2(x) * 16)            =>  x2 = x * x, x4 = x2 * x2, ...
//   exp2(log2(x) * 1.5)           =>  x * sqrt(x)
//   x / z, y / z                  =>  x * (1 / z), y * (1 / z)
//   (x * y) << 16 >> 16           =>  sext(trunc(x) * trunc(y))
//   shuffle(x, lane ^ 8, by index) => shuffle(x, 8, by xor)
//   texture gradients of each fragment that a whole quad shares  =>  gradients of the quad
//   x * E0[i] + y * E1[i] + ...    =>  {x, y, ...}[i]      see OneHotSums.cpp
//   wavematch(x)[i] & wavematch(y)[i] =>  wavematch({x, y})[i]   see WaveMatches.cpp
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/KnownBits.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/OneHotSums.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Pipeline/ScreenPositions.h"
#include "Optimizer/Pipeline/WaveMatches.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class InstPatternMatch : public FunctionPass {
public:
  static char ID;
  InstPatternMatch() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Pattern Match Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool visit(CallInst &Call);
  bool isSharedByQuads(Value *Vector, unsigned First);
  bool shareGradients(CallInst &Sample);
  bool useShuffleDistance(CallInst &Shuffle);
};

} // namespace

//===----------------------------------------------------------------------===//
// Clamping
//===----------------------------------------------------------------------===//

/// Takes Call apart, a `min` or `max` of a value and a constant.
static Value *matchBound(Value *Call, unsigned ID, const APFloat *&Bound) {
  if (getIntrinsicID(Call) != ID)
    return nullptr;
  for (unsigned I = 0; I < 2; ++I)
    if (match(cast<CallInst>(Call)->getArgOperand(I), m_APFloat(Bound)))
      return cast<CallInst>(Call)->getArgOperand(1 - I);
  return nullptr;
}

/// A value between two constants, of which at least one is that of the GPU's own clamp.
static bool formSaturate(CallInst &Call) {
  const unsigned Outer = getIntrinsicID(&Call);
  const unsigned Inner = Outer == Intrinsic::zgpu_max ? Intrinsic::zgpu_min : Intrinsic::zgpu_max;
  const APFloat *OuterBound, *InnerBound;
  Value *Bounded = matchBound(&Call, Outer, OuterBound);
  if (!Bounded || !Bounded->hasOneUse())
    return false;
  Value *X = matchBound(Bounded, Inner, InnerBound);
  if (!X)
    return false;
  const APFloat &Lower = Outer == Intrinsic::zgpu_max ? *OuterBound : *InnerBound;
  const APFloat &Upper = Outer == Intrinsic::zgpu_max ? *InnerBound : *OuterBound;
  const APFloat One(Upper.getSemantics(), 1);
  // With the bounds crossed, the outer one would win.
  if (!(Lower <= Upper) || !(Upper <= One) || (Lower.isNegative() && !Lower.isZero()) ||
      (!Lower.isZero() && Upper < One))
    return false;

  IRBuilder<> Builder(&Call);
  Type *Ty = Call.getType();
  if (!Lower.isZero())
    X = createCall(Builder, Intrinsic::zgpu_max, {Ty}, {X, ConstantFP::get(Ty, Lower)});
  else if (Upper < One)
    X = createCall(Builder, Intrinsic::zgpu_min, {Ty}, {X, ConstantFP::get(Ty, Upper)});
  CallInst *Clamp = createCall(Builder, Intrinsic::zgpu_clamp, {Ty}, {X});
  Clamp->copyFastMathFlags(&Call);
  Call.replaceAllUsesWith(Clamp);
  return true;
}

//===----------------------------------------------------------------------===//
// Divisions and products
//===----------------------------------------------------------------------===//

static bool mayUseReciprocal(const User *U, const Value *Divisor) {
  return cast<Instruction>(U)->getOpcode() == Instruction::FDiv && U->getOperand(1) == Divisor &&
         cast<Instruction>(U)->hasAllowReciprocal();
}

/// The GPU divides by multiplying with the reciprocal. Several quotients can share it.
static bool shareReciprocal(Instruction &Quotient) {
  Value *Divisor = Quotient.getOperand(1);
  if (isa<Constant>(Divisor) || match(Quotient.getOperand(0), m_FPOne()) ||
      !mayUseReciprocal(&Quotient, Divisor) || none_of(Divisor->users(), [&](const User *U) {
        return U != &Quotient && isa<Instruction>(U) && mayUseReciprocal(U, Divisor);
      }))
    return false;
  IRBuilder<> Builder(&Quotient);
  Builder.setFastMathFlags(Quotient.getFastMathFlags());
  // The early-cse behind this pass leaves one of the reciprocals.
  Value *Reciprocal = Builder.CreateFDiv(ConstantFP::get(Quotient.getType(), 1.0), Divisor);
  Value *Product = Builder.CreateFMul(Quotient.getOperand(0), Reciprocal);
  Product->takeName(&Quotient);
  Quotient.replaceAllUsesWith(Product);
  Quotient.eraseFromParent();
  return true;
}

/// A few products are more exact than a logarithm and a power, and they are there sooner.
static bool raiseByProducts(CallInst &Power) {
  constexpr unsigned MostProducts = 6, HighestOfHalf = 16, Highest = 64;
  Value *Logarithm;
  const APFloat *Exponent;
  if (!Power.hasAllowReassoc() || !ignoresNaNs(Power) || Power.getType()->isVectorTy() ||
      !match(Power.getArgOperand(0), m_c_FMul(m_Value(Logarithm), m_APFloat(Exponent))) ||
      getIntrinsicID(Logarithm) != Intrinsic::log2)
    return false;
  APSInt Halves(8, /*isUnsigned=*/true);
  bool IsExact;
  if ((*Exponent + *Exponent).convertToInteger(Halves, APFloat::rmTowardZero, &IsExact) !=
      APFloat::opOK)
    return false;
  const bool HasRoot = Halves[0];
  unsigned Left = Halves.getZExtValue() / 2;
  if ((Left < 2 && !HasRoot) || Left > (Power.getType()->isHalfTy() ? HighestOfHalf : Highest) ||
      (Left && Log2_32(Left) + countPopulation(Left) - 1 + HasRoot > MostProducts))
    return false;
  IRBuilder<> Builder(&Power);
  Builder.setFastMathFlags(Power.getFastMathFlags());
  Value *Square = cast<CallInst>(Logarithm)->getArgOperand(0);
  Value *Product = HasRoot ? Builder.CreateUnaryIntrinsic(Intrinsic::sqrt, Square) : nullptr;
  for (;; Square = Builder.CreateFMul(Square, Square)) {
    if (Left & 1)
      Product = Product ? Builder.CreateFMul(Product, Square) : Square;
    if (!(Left >>= 1))
      break;
  }
  Power.replaceAllUsesWith(Product);
  return true;
}

/// LLVM multiplies `mediump` numbers in 32 bits, which takes the GPU three instructions, not one.
/// The shift that extends the sign has often gone to a factor.
static bool narrowProduct(Instruction &Extension) {
  Value *Product, *X, *Y;
  const APInt *Shift = nullptr;
  if (!Extension.getType()->isIntegerTy(32) ||
      !match(&Extension, m_AShr(m_Value(Product), m_SpecificInt(16))))
    return false;
  if (match(Product, m_OneUse(m_c_Mul(m_Shl(m_Value(X), m_APInt(Shift)), m_Value(Y))))) {
    if (Shift->ult(16) || Shift->uge(32))
      return false;
  } else if (!match(Product, m_Shl(m_OneUse(m_Mul(m_Value(X), m_Value(Y))), m_SpecificInt(16)))) {
    return false;
  }
  IRBuilder<> Builder(&Extension);
  auto Narrow = [&](Value *V) {
    Value *Source;
    return match(V, m_ZExtOrSExt(m_Value(Source))) && Source->getType()->isIntegerTy(16)
               ? Source
               : Builder.CreateTrunc(V, Builder.getInt16Ty());
  };
  X = Narrow(X);
  if (Shift && *Shift != 16)
    X = Builder.CreateShl(X, Shift->getZExtValue() - 16);
  Value *Short = Builder.CreateMul(X, Narrow(Y));
  Extension.replaceAllUsesWith(Builder.CreateSExt(Short, Extension.getType()));
  return true;
}

//===----------------------------------------------------------------------===//
// Kills
//===----------------------------------------------------------------------===//

/// Each kill needs its condition in the one register that it can read, so there is an end to it.
static constexpr unsigned MostKills = 6;
/// How far before the old kill a new one may stand, in instructions.
static constexpr unsigned FarthestKill = 64;

/// Can a kill stand behind Comparison in place of the old one?
static bool canKillEarly(const Instruction &Comparison, const CallInst &Kill) {
  if (Comparison.getParent() != Kill.getParent())
    return false;
  // Others must still see this fragment, and its writes must still count.
  unsigned Distance = 0;
  for (const Instruction *I = Comparison.getNextNode(); I != &Kill; I = I->getNextNode())
    if (++Distance > FarthestKill || writesGlobalMemory(I) || isDerivativeIntrinsicCall(I) ||
        isSubgroupIntrinsicCall(I) ||
        (I->mayWriteToMemory() && getIntrinsicID(I) != Intrinsic::zgpu_kill))
      return false;
  return true;
}

/// One kill for each comparison, next to it.
static bool splitKill(CallInst &Kill) {
  SmallVector<Instruction *, MostKills> Comparisons;
  SmallVector<Value *, MostKills> Worklist = {Kill.getArgOperand(0)};
  while (!Worklist.empty()) {
    Value *Condition = Worklist.pop_back_val(), *Left, *Right;
    if (match(Condition, m_LogicalOr(m_Value(Left), m_Value(Right))))
      Worklist.append({Right, Left});
    else if (isa<CmpInst>(Condition))
      Comparisons.push_back(cast<Instruction>(Condition));
    else
      return false;
    if (Worklist.size() + Comparisons.size() > MostKills)
      return false;
  }
  if (Comparisons.size() < 2)
    return false;
  for (Instruction *Comparison : Comparisons) {
    IRBuilder<> Builder(canKillEarly(*Comparison, Kill) ? Comparison->getNextNode() : &Kill);
    createCall(Builder, Intrinsic::zgpu_kill, {}, {Comparison});
  }
  Kill.eraseFromParent();
  return true;
}

/// A product is 0 when a factor is.
static bool splitKillOfProduct(CallInst &Kill) {
  constexpr unsigned MostFactors = 4;
  CmpInst::Predicate Predicate;
  Value *Product, *X, *Y;
  if (!match(Kill.getArgOperand(0), m_FCmp(Predicate, m_Value(Product), m_AnyZeroFP())) ||
      Predicate != CmpInst::FCMP_OEQ)
    return false;
  SmallVector<Value *, MostFactors> Factors, Worklist = {Product};
  while (!Worklist.empty()) {
    Value *V = Worklist.pop_back_val();
    if (match(V, m_FMul(m_Value(X), m_Value(Y))) && cast<FPMathOperator>(V)->hasAllowReassoc())
      Worklist.append({Y, X});
    else if (!match(V, m_FiniteNonZero()))
      Factors.push_back(V);
    if (Worklist.size() > MostFactors || Factors.size() > MostFactors)
      return false;
  }
  if (Factors.size() < 2)
    return false;
  IRBuilder<> Builder(&Kill);
  for (Value *Factor : Factors)
    createCall(Builder, Intrinsic::zgpu_kill, {},
               {Builder.CreateFCmpOEQ(Factor, ConstantFP::getNullValue(Factor->getType()))});
  Kill.eraseFromParent();
  return true;
}

/// Kills that never happen, and those of fragments that are killed already.
static bool removeIdleKills(Function &F) {
  bool Changed = false;
  SmallPtrSet<Value *, 8> Killed;
  for (BasicBlock &Block : F) {
    Killed.clear();
    for (Instruction &I : make_early_inc_range(Block)) {
      if (getIntrinsicID(&I) != Intrinsic::zgpu_kill)
        continue;
      Value *Condition = cast<CallInst>(I).getArgOperand(0);
      if (!match(Condition, m_Zero()) && Killed.insert(Condition).second)
        continue;
      I.eraseFromParent();
      Changed = true;
    }
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Values that need uniformity
//===----------------------------------------------------------------------===//

/// Are the elements from First on the same for all fragments of a quad?
bool InstPatternMatch::isSharedByQuads(Value *Vector, unsigned First) {
  auto &Uniformity = getAnalysis<LazyUniformityAnalysis>();
  const unsigned Count = cast<FixedVectorType>(Vector->getType())->getNumElements();
  const bool IsMap = isCreateMapCall(Vector);
  for (unsigned I = First; I < Count; ++I) {
    Value *Element =
        IsMap ? cast<CallInst>(Vector)->getArgOperand(I) : findScalarElement(Vector, I);
    if (!Element || !Uniformity.isQuadUniform(Element))
      return false;
  }
  return true;
}

/// Gradients come behind the four places of the coordinate.
bool InstPatternMatch::shareGradients(CallInst &Sample) {
  constexpr unsigned LevelMode = 4, Coordinate = 5, FirstGradient = 4;
  constexpr uint64_t OfQuad = 3, OfFragment = 4, Cube = 4;
  Value *Where = Sample.getArgOperand(Coordinate);
  auto *Attributes = dyn_cast<ConstantInt>(Sample.getArgOperand(0));
  if (!match(Sample.getArgOperand(LevelMode), m_SpecificInt(OfFragment)) || !Attributes ||
      (Attributes->getZExtValue() >> 4 & 7) == Cube || !Where->getType()->isVectorTy() ||
      !isSharedByQuads(Where, FirstGradient))
    return false;
  Sample.setArgOperand(LevelMode,
                       ConstantInt::get(Sample.getArgOperand(LevelMode)->getType(), OfQuad));
  return true;
}

/// From now on the shader runs with subgroups of this size.
static void setSubgroupSize(Module &M, unsigned Size) {
  addNamedInt(M, ModuleName::Subgroupsize, Size);
  addNamedInt(M, ModuleName::SubgroupsizeLog2, Log2_32(Size));
}

/// The distance that Index is away from Lane, the same for all fibers.
bool InstPatternMatch::useShuffleDistance(CallInst &Shuffle) {
  enum ShuffleMode : uint32_t { Up, Down, UpAround, Rotate, Xor, Indexed };
  constexpr unsigned IndexOperand = 1, ModeOperand = 4;
  Value *Lane = Shuffle.getArgOperand(5), *Index = Shuffle.getArgOperand(IndexOperand);
  if (!match(Shuffle.getArgOperand(ModeOperand), m_SpecificInt(Indexed)) ||
      !match(Shuffle.getArgOperand(2), m_Zero()) ||
      Shuffle.getArgOperand(3) != Shuffle.getArgOperand(0) || isa<Constant>(Lane))
    return false;

  Value *Distance;
  const APInt *Mask;
  uint32_t Mode;
  unsigned Size;
  const bool HasSize = getSubgroupSize(*Shuffle.getModule(), Size);
  if (match(Index, m_c_Xor(m_Specific(Lane), m_Value(Distance))))
    Mode = Xor;
  else if (match(Index, m_And(m_c_Add(m_Specific(Lane), m_Value(Distance)), m_APInt(Mask))))
    Mode = Rotate;
  else if (match(Index, m_And(m_Sub(m_Specific(Lane), m_Value(Distance)), m_APInt(Mask))))
    Mode = UpAround;
  else if (!HasSize)
    return false;
  else if (match(Index, m_c_Add(m_Specific(Lane), m_Value(Distance))))
    Mode = Down;
  else if (match(Index, m_Sub(m_Specific(Lane), m_Value(Distance))))
    Mode = Up;
  else
    return false;
  // Without a size, Size is that of two waves, and the mask may mean one.
  const bool GoesAround = Mode == Rotate || Mode == UpAround;
  if (GoesAround && !HasSize && *Mask + 1 == Size / 2)
    Size /= 2;
  if (GoesAround && *Mask + 1 != Size)
    return false;
  if (!isa<Constant>(Distance) && getAnalysis<LazyUniformityAnalysis>().isNotUniform(Distance))
    return false;
  if (auto *Fixed = dyn_cast<ConstantInt>(Distance); Fixed && Mode != Xor && Fixed->isNegative()) {
    if (Fixed->getValue().abs().uge(Size))
      return false;
    Distance = ConstantInt::get(Fixed->getType(), Fixed->getValue().abs());
    Mode ^= 1;
  }
  if (GoesAround && !HasSize)
    setSubgroupSize(*Shuffle.getModule(), Size);
  Shuffle.setArgOperand(IndexOperand, Distance);
  Shuffle.setArgOperand(ModeOperand,
                        ConstantInt::get(Shuffle.getArgOperand(ModeOperand)->getType(), Mode));
  return true;
}

//===----------------------------------------------------------------------===//

bool InstPatternMatch::visit(CallInst &Call) {
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::exp2:
    return raiseByProducts(Call);
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_min:
    return formSaturate(Call);
  case Intrinsic::zgpu_kill:
    return splitKill(Call) || splitKillOfProduct(Call);
  case Intrinsic::zgpu_fsample:
    return shareGradients(Call);
  case Intrinsic::zgpu_subgroup_ishuffle:
  case Intrinsic::zgpu_subgroup_fshuffle:
    return useShuffleDistance(Call);
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_gather_4x:
    return isScreenPositionFetch(Call) && checkScreenPositionFetch(Call);
  default:
    return false;
  }
}

bool InstPatternMatch::runOnFunction(Function &F) {
  bool Changed = removeIdleKills(F);
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    if (auto *Call = dyn_cast<CallInst>(&I))
      Changed |= visit(*Call);
    else if (I.getOpcode() == Instruction::FDiv)
      Changed |= shareReciprocal(I);
    else if (I.getOpcode() == Instruction::AShr)
      Changed |= narrowProduct(I);
  }
  Changed |= joinWaveMatches(F);
  Changed |= selectOneHotSums(F, getAnalysis<LazyUniformityAnalysis>());
  return Changed;
}

char InstPatternMatch::ID = 0;
static PassEntry<InstPatternMatch> Entry("InstPatternMatch", "Pattern Match Pass");

FunctionPass *createInstPatternMatchPass() { return new InstPatternMatch(); }

} // namespace zgpu
