//===- ScalarSizeReduction.cpp - Integers as narrow as their values -------===//
//
// Where the values of a computation fit into fewer bits, it is done in fewer bits:
//
//   zext(a) / zext(b)  =>  zext(a / b)
//
// Instructions that use each other form a group. Values that enter or leave a group need
// conversions, so only groups that gain more than these cost are rewritten. The pipelines take only
// groups that divide: all others save next to nothing, and the ranges of their values take time.
//
// The ranges of all values are looked up before anything is rewritten, for what is put in has none.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/ZGPUInstMap.h"
#include "llvm/ADT/EquivalenceClasses.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/LazyValueInfo.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/IR/ConstantRange.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> Disable("disable-ssr", cl::init(false),
                             cl::desc("disable scalar size reduction"));

namespace {

/// How the upper bits of a value follow from the lower ones. Small values fit both ways.
enum Window : unsigned { Neither = 0, Unsigned = 1, Signed = 2, Either = 3 };

struct Candidate {
  unsigned Width;   // of the result; of the operands when this is a compare
  unsigned Windows; // in which the result, or the operands of a compare, fit into Width
  bool StaysWide;   // others take its result and truncate it
};

class ScalarSizeReduction : public FunctionPass {
public:
  static char ID;
  explicit ScalarSizeReduction(bool DivisionsOnly = false)
      : FunctionPass(ID), DivisionsOnly(DivisionsOnly) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  using Group = SmallVector<Instruction *, 8>;

  // What fits.
  ConstantRange getRange(Value *V, Instruction &User) const;
  unsigned getWindows(Value *V, Instruction &User, unsigned Width) const;
  unsigned getOperandWindows(Instruction &I, unsigned Width) const;
  unsigned getResultWindows(Instruction &I, unsigned Width) const;
  bool mayOverflow(Instruction &Division, unsigned Width) const;
  bool canRebuild(Instruction &I, unsigned Width) const;
  bool hasNarrowSource(Instruction &I, unsigned Width) const;
  void collectCandidate(Instruction &I, bool Has64Bits);

  // What pays.
  std::vector<Group> buildGroups() const;
  bool isProfitable(const Group &Members) const;

  // What changes.
  Value *getNarrow(Value *V, unsigned Width);
  Value *rebuild(Instruction &I, IRBuilder<> &B, unsigned Width);
  void reduce(Instruction &I);

  bool isCandidate(const Value *V) const {
    return Candidates.count(const_cast<Instruction *>(dyn_cast<Instruction>(V)));
  }

  const bool DivisionsOnly;
  LazyValueInfo *Ranges = nullptr;
  MapVector<Instruction *, Candidate> Candidates; // each one behind its operands
  DenseMap<Instruction *, Value *> Reduced;
  DenseMap<std::pair<Value *, unsigned>, Value *> Conversions;
};

} // namespace

static bool isDivision(const Instruction &I) { return I.isIntDivRem(); }

/// The GPU has no instruction for it. By a constant it is a multiplication.
static bool isSlow(const Instruction &I) {
  return isDivision(I) && !isa<Constant>(I.getOperand(1)) && !I.getType()->isIntegerTy(16);
}

/// The type whose width is to shrink.
static Type *getWideType(const Instruction &I) {
  return isa<ICmpInst>(I) ? I.getOperand(0)->getType() : I.getType();
}

ConstantRange ScalarSizeReduction::getRange(Value *V, Instruction &User) const {
  return Ranges->getConstantRange(V, &User, /*UndefAllowed=*/false);
}

/// The windows of Width bits that hold V whenever User runs.
unsigned ScalarSizeReduction::getWindows(Value *V, Instruction &User, unsigned Width) const {
  if (!V->getType()->isIntegerTy() || V->getType()->getIntegerBitWidth() <= Width)
    return Neither;
  unsigned Found = Neither;
  auto Known = Candidates.find(dyn_cast<Instruction>(V));
  if (Known != Candidates.end() && Known->second.Width <= Width) {
    Found = Known->second.Windows;
    if (Known->second.Width < Width && (Found & Unsigned))
      Found = Either;
  }
  const ConstantRange Range = getRange(V, User);
  if (Range.isFullSet())
    return Found;
  const unsigned Wide = Range.getBitWidth();
  const APInt Lowest = APInt::getSignedMinValue(Width).sext(Wide);
  const APInt Highest = APInt::getSignedMaxValue(Width).sext(Wide);
  if (Range.getUnsignedMax().isIntN(Width))
    Found |= Unsigned;
  if (ConstantRange(Lowest, Highest).contains(Range))
    Found |= Signed;
  return Found;
}

/// The windows that both operands share.
unsigned ScalarSizeReduction::getOperandWindows(Instruction &I, unsigned Width) const {
  const unsigned First = getWindows(I.getOperand(0), I, Width);
  return First ? First & getWindows(I.getOperand(1), I, Width) : First;
}

/// The lowest number by -1 has no quotient.
bool ScalarSizeReduction::mayOverflow(Instruction &Division, unsigned Width) const {
  const ConstantRange Dividend = getRange(Division.getOperand(0), Division);
  const unsigned Wide = Dividend.getBitWidth();
  return Dividend.contains(APInt::getSignedMinValue(Width).sext(Wide)) &&
         getRange(Division.getOperand(1), Division).contains(APInt::getAllOnes(Wide));
}

/// The windows of Width bits that hold the result of I, or that a compare can be done in.
unsigned ScalarSizeReduction::getResultWindows(Instruction &I, unsigned Width) const {
  if (auto *Compare = dyn_cast<ICmpInst>(&I))
    return getOperandWindows(I, Width) & (Compare->isEquality() ? Either
                                          : Compare->isSigned() ? Signed
                                                                : Unsigned);
  if (const unsigned Own = getWindows(&I, I, Width))
    return Own;
  switch (I.getOpcode()) {
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return getOperandWindows(I, Width);
  case Instruction::UDiv:
  case Instruction::URem:
    return getOperandWindows(I, Width) & Unsigned;
  case Instruction::SDiv:
  case Instruction::SRem:
    return mayOverflow(I, Width) ? Neither : getOperandWindows(I, Width) & Signed;
  case Instruction::LShr:
  case Instruction::ZExt:
    return getWindows(I.getOperand(0), I, Width) & Unsigned;
  case Instruction::AShr:
    return getWindows(I.getOperand(0), I, Width) & Signed;
  default:
    return Neither;
  }
}

/// Do Width bits of its operands suffice to compute Width bits of I?
bool ScalarSizeReduction::canRebuild(Instruction &I, unsigned Width) const {
  auto *Call = dyn_cast<CallInst>(&I);
  for (Value *Operand : Call ? Call->args() : I.operands())
    if (!Operand->getType()->isIntegerTy() ||
        (isa<Constant>(Operand) && !isa<ConstantInt>(Operand)))
      return false;

  const auto IsShiftInRange = [&] {
    return getRange(I.getOperand(1), I).getUnsignedMax().ult(Width);
  };
  const auto Fits = [&](Window W) { return (getWindows(I.getOperand(0), I, Width) & W) != 0; };
  switch (I.getOpcode()) {
  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::Mul:
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
  case Instruction::Select:
  case Instruction::Trunc:
  case Instruction::ZExt:
  case Instruction::SExt:
  case Instruction::ICmp: // it wouldn't be a candidate
    return true;
  case Instruction::Shl:
    return IsShiftInRange();
  case Instruction::LShr:
    return IsShiftInRange() && Fits(Unsigned);
  case Instruction::AShr:
    return IsShiftInRange() && Fits(Signed);
  case Instruction::UDiv:
  case Instruction::URem:
    return getOperandWindows(I, Width) & Unsigned;
  case Instruction::SDiv:
  case Instruction::SRem:
    return (getOperandWindows(I, Width) & Signed) && !mayOverflow(I, Width);
  default:
    break;
  }
  switch (getIntrinsicID(&I)) {
  case Intrinsic::ctlz:
  case Intrinsic::ctpop:
    return Fits(Unsigned);
  case Intrinsic::cttz:
  case Intrinsic::zgpu_ctz: {
    const ConstantRange Range = getRange(I.getOperand(0), I);
    return Fits(Unsigned) && !Range.contains(APInt::getZero(Range.getBitWidth()));
  }
  case Intrinsic::zgpu_imax:
  case Intrinsic::zgpu_imin:
    return getOperandWindows(I, Width) & Signed;
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
    return getOperandWindows(I, Width) & Unsigned;
  default:
    return false;
  }
}

/// Does enough of what I reads come out of the group, so that a narrow I saves something?
bool ScalarSizeReduction::hasNarrowSource(Instruction &I, unsigned Width) const {
  const auto Qualifies = [&](Value *V) {
    return isCandidate(V) || (isa<ConstantInt>(V) && getWindows(V, I, Width));
  };
  if (isDivision(I))
    return Qualifies(I.getOperand(0)) && Qualifies(I.getOperand(1));
  if (I.getOpcode() == Instruction::Sub)
    return Qualifies(I.getOperand(0));
  return any_of(I.operands(), [&](Value *V) { return isCandidate(V); });
}

void ScalarSizeReduction::collectCandidate(Instruction &I, bool Has64Bits) {
  if (!I.getType()->isIntegerTy() || isa<PHINode>(I) || I.isTerminator() ||
      !getWideType(I)->isIntegerTy() || getIntrinsicID(&I) == Intrinsic::zgpu_clz ||
      any_of(I.operands(), [](Value *V) { return isa<UndefValue>(V); }))
    return;
  const unsigned Wide = getWideType(I)->getIntegerBitWidth();
  if (Wide == 64 && !Has64Bits)
    return;
  for (unsigned Width = 16; Width < Wide; Width *= 2)
    if (const unsigned Windows = getResultWindows(I, Width)) {
      const bool StaysWide = !canRebuild(I, Width) || !hasNarrowSource(I, Width);
      Candidates.insert({&I, {Width, Windows, StaysWide}});
      return;
    }
}

/// Candidates that use each other, in their order. One alone is no group.
std::vector<ScalarSizeReduction::Group> ScalarSizeReduction::buildGroups() const {
  EquivalenceClasses<Instruction *> Neighbours;
  for (const auto &[I, Info] : Candidates)
    for (Value *Operand : I->operands())
      if (isCandidate(Operand))
        Neighbours.unionSets(I, cast<Instruction>(Operand));

  MapVector<Instruction *, Group> Groups;
  for (const auto &[I, Info] : Candidates)
    if (Neighbours.findValue(I) != Neighbours.end())
      Groups[Neighbours.getLeaderValue(I)].push_back(I);
  std::vector<Group> Result;
  for (auto &[Leader, Members] : Groups)
    Result.push_back(std::move(Members));
  return Result;
}

static float getGain(const Instruction &I) {
  const bool Is64 = I.getType()->isIntegerTy(64);
  switch (I.getOpcode()) {
  case Instruction::UDiv:
  case Instruction::URem:
  case Instruction::SRem:
    return 30;
  case Instruction::Add:
  case Instruction::Sub:
    return Is64 ? 2 : 0.5;
  case Instruction::Mul:
    return 0.5;
  default:
    return Is64 ? 1 : 0.5;
  }
}

bool ScalarSizeReduction::isProfitable(const Group &Members) const {
  constexpr float ConversionCost = 1.25;
  const auto IsExtension = [](const Value *V) { return isa<ZExtInst, SExtInst>(V); };
  // A compare has a result of one bit, so all that it reads counts.
  const auto GetWidth = [&](Instruction *I) {
    return isa<ICmpInst>(I) ? 1 : Candidates.find(I)->second.Width;
  };

  float Gain = 0;
  unsigned Exits = 0;
  SmallPtrSet<Value *, 16> Entries;
  for (Instruction *I : Members) {
    if (Candidates.find(I)->second.StaysWide) {
      if (!IsExtension(I))
        Entries.insert(I);
      continue;
    }
    for (Value *Operand : I->operands()) {
      auto *Source = dyn_cast<Instruction>(Operand);
      const bool IsFree =
          Source ? IsExtension(Source) || (isCandidate(Source) && GetWidth(Source) <= GetWidth(I))
                 : !isa<Argument>(Operand);
      if (!IsFree)
        Entries.insert(Operand);
    }
    Gain += getGain(*I);
    if (none_of(I->users(), [&](User *U) { return isCandidate(U); }))
      Exits += isa<ICmpInst>(I) ? any_of(I->users(),
                                         [&](User *U) {
                                           auto *Choice = dyn_cast<SelectInst>(U);
                                           return Choice && Choice->getCondition() == I;
                                         })
                                : !I->use_empty();
  }
  return Gain >= ConversionCost * (Entries.size() + Exits);
}

/// The lowest Width bits of V.
Value *ScalarSizeReduction::getNarrow(Value *V, unsigned Width) {
  if (auto *Constant = dyn_cast<ConstantInt>(V))
    return ConstantInt::get(V->getContext(), Constant->getValue().zextOrTrunc(Width));
  Value *&Result = Conversions[{V, Width}];
  if (Result)
    return Result;

  auto *I = dyn_cast<Instruction>(V);
  Value *Source = Reduced.lookup(I);
  if (!Source)
    Source = V;
  Function &F = I ? *I->getFunction() : *cast<Argument>(V)->getParent();
  IRBuilder<> B(getPlaceBehind(Source, F));
  Type *Narrow = B.getIntNTy(Width);
  auto *Choice = dyn_cast<SelectInst>(Source);
  if (Source != V && !(Candidates.find(I)->second.Windows & Unsigned))
    Result = B.CreateSExtOrTrunc(Source, Narrow);
  else if (Choice && isa<ConstantInt>(Choice->getTrueValue()) &&
           isa<ConstantInt>(Choice->getFalseValue()) && Source == V)
    Result = B.CreateSelect(Choice->getCondition(), B.CreateTrunc(Choice->getTrueValue(), Narrow),
                            B.CreateTrunc(Choice->getFalseValue(), Narrow), "reductionRoot");
  else
    Result = B.CreateZExtOrTrunc(Source, Narrow, Source == V ? "reductionRoot" : "");
  return Result;
}

/// Computes the lowest Width bits of I. A compare stays, with other operands.
Value *ScalarSizeReduction::rebuild(Instruction &I, IRBuilder<> &B, unsigned Width) {
  const auto Narrow = [&](unsigned Operand) { return getNarrow(I.getOperand(Operand), Width); };
  if (auto *Operation = dyn_cast<BinaryOperator>(&I)) {
    Value *Left = Narrow(0), *Right = Narrow(1);
    return B.CreateBinOp(Operation->getOpcode(), Left, Right);
  }
  if (isa<CastInst>(I)) {
    Value *Source = I.getOperand(0);
    if (Source->getType()->getIntegerBitWidth() > Width)
      return getNarrow(Source, Width);
    return B.CreateIntCast(Source, B.getIntNTy(Width), isa<SExtInst>(I));
  }
  if (isa<ICmpInst>(I)) {
    Value *Left = Narrow(0), *Right = Narrow(1);
    I.setOperand(0, Left);
    I.setOperand(1, Right);
    return &I;
  }
  if (isa<SelectInst>(I)) {
    Value *True = Narrow(1), *False = Narrow(2);
    return B.CreateSelect(I.getOperand(0), True, False);
  }

  const unsigned ID = getIntrinsicID(&I);
  SmallVector<Value *, 2> Arguments;
  for (Value *Argument : cast<CallInst>(I).args())
    // What a count says of 0 is a flag.
    Arguments.push_back(Argument->getType()->isIntegerTy(1) ? Argument
                                                            : getNarrow(Argument, Width));
  Value *Result =
      B.CreateCall(Intrinsic::getDeclaration(I.getModule(), ID, B.getIntNTy(Width)), Arguments);
  if (ID != Intrinsic::ctlz)
    return Result;
  return B.CreateAdd(Result, B.getIntN(Width, I.getType()->getIntegerBitWidth() - Width));
}

/// Everybody who goes on with the wide I gets an extension of the narrow one.
void ScalarSizeReduction::reduce(Instruction &I) {
  const Candidate Info = Candidates.find(&I)->second;
  if (Info.StaysWide)
    return;
  IRBuilder<> B(I.getNextNode());
  B.SetCurrentDebugLocation(I.getDebugLoc());
  Value *Narrow = rebuild(I, B, Info.Width);
  if (Narrow == &I)
    return;
  Reduced[&I] = Narrow;

  const auto TakesWide = [&](Use &U) {
    auto Found = Candidates.find(cast<Instruction>(U.getUser()));
    return Found == Candidates.end() || Found->second.StaysWide;
  };
  if (none_of(I.uses(), TakesWide))
    return;
  const bool IsUnsigned = Info.Windows & Unsigned;
  Value *Wide = B.CreateIntCast(Narrow, I.getType(), !IsUnsigned,
                                IsUnsigned ? "NormalSetReductionLeaf" : "WrappedSetReductionLeaf");
  I.replaceUsesWithIf(Wide, TakesWide);
}

bool ScalarSizeReduction::runOnFunction(Function &F) {
  if (Disable || (DivisionsOnly && none_of(instructions(F), isSlow)))
    return false;
  // Few functions get here, and all would have to wait for an analysis that the pass requires.
  AssumptionCache Assumptions(F);
  const TargetLibraryInfoImpl LibraryOfTarget(Triple(F.getParent()->getTargetTriple()));
  TargetLibraryInfo Library(LibraryOfTarget);
  LazyValueInfo AllRanges(&Assumptions, &F.getParent()->getDataLayout(), &Library);
  Ranges = &AllRanges;
  Candidates.clear();
  Reduced.clear();
  Conversions.clear();

  const bool Has64Bits = F.getParent()->getModuleFlag(ModuleName::HasI64Capability);
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F))
    for (Instruction &I : *Block)
      collectCandidate(I, Has64Bits);

  bool Changed = false;
  for (const Group &Members : buildGroups())
    if (isProfitable(Members) &&
        (!DivisionsOnly || any_of(Members, [](const Instruction *I) { return isSlow(*I); }))) {
      for (Instruction *I : Members)
        reduce(*I);
      Changed = true;
    }
  // Only now: the maps go by address, which a new instruction could get again.
  for (const auto &[I, Info] : reverse(Candidates))
    if (Changed && isInstructionTriviallyDead(I))
      I->eraseFromParent();
  return Changed;
}

char ScalarSizeReduction::ID = 0;
static PassEntry<ScalarSizeReduction> Entry("ScalarSizeReduction", "Scalar Size Reduction");

FunctionPass *createScalarSizeReductionPass() {
  return new ScalarSizeReduction(/*DivisionsOnly=*/true);
}

} // namespace zgpu
