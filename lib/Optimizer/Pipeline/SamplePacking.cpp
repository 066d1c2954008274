//===- SamplePacking.cpp - Two texture samples in one instruction ---------===//
//
// A blur takes many samples of a texture and adds them up with weights. The GPU has an instruction
// that does it with two at once:
//
//   %a = fsample(t, uv - d)   %b = fsample(t, uv + d)
//   %r = a * w0 + b * w1 + c                             =>  %r = fsample16.packed(t, ..., w0, w1)
//   + c
//
// Samples go together when all of these hold:
//   1. they read the same texture in the same way, two coordinates each, in half precision;
//   2. for each component the same sum has them, each with the same weight;
//   3. that weight is the same for all fibers of a wave;
//   4. the sums needn't be precise. Other passes leave halves in their order, but who enables packed
//      samples wants this one.
// Samples of neighbouring places share an instruction, since they share texels.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Transforms/Utils/Local.h"
#include <array>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

/// Operands of a sample.
enum : unsigned { Flags, Texture = 3, Mode, Coordinates, Level };
/// Operand 4. The level comes from derivatives, or it is operand 6.
enum : uint64_t { ImplicitLevel = 0, ExplicitLevel = 2 };

/// A value for each component of a colour; null for those that the shader doesn't read.
using Colour = std::array<Instruction *, 4>;

/// A coordinate as Base + Steps * Unit. Without a base or a unit they are null.
struct Place {
  Value *Base = nullptr, *Unit = nullptr;
  double Steps = 0;
  bool isComparable(const Place &Other) const {
    return Base == Other.Base && (Unit == Other.Unit || Steps == 0 || Other.Steps == 0);
  }
};

struct SampleRecord {
  CallInst *Sample = nullptr;
  Colour Components = {};
  Value *Factor = nullptr; ///< null for 1
  Place Places[2];
};

/// A sum of samples and other values, the same for each component.
struct WeightedSum {
  SmallVector<SampleRecord, 8> Samples;
  SmallVector<std::array<Value *, 4>, 4> Others;
  Colour Results = {};
  FastMathFlags Flags = FastMathFlags::getFast();
};

class SamplePacking : public FunctionPass {
public:
  static char ID;
  explicit SamplePacking(bool AllowsHalfCoordinates = false)
      : FunctionPass(ID), AllowsHalfCoordinates(AllowsHalfCoordinates) {}
  StringRef getPassName() const override { return "Sample Packing Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool isUniform(const Value *V) {
    return isa<Constant>(V) || !getAnalysis<LazyUniformityAnalysis>().isNotUniform(V);
  }
  bool hasPackableCoordinates(const Value *Pair) const;
  Optional<SampleRecord> matchSample(Value *Component);
  Optional<Colour> matchTerm(Value *V, SmallVectorImpl<SampleRecord> &Samples);
  Optional<Colour> findWholeTerm(Instruction &Component, SmallVectorImpl<SampleRecord> &Samples);
  WeightedSum climb(Instruction &Component);
  void pack(WeightedSum &Sum);
  CallInst *createPackedSample(const SampleRecord &A, const SampleRecord &B, Instruction &Before);

  bool AllowsHalfCoordinates;
  SmallPtrSet<const CallInst *, 16> Visited;
  SmallVector<WeakTrackingVH, 16> Replaced;
};

} // namespace

//===----------------------------------------------------------------------===//
// Coordinates
//===----------------------------------------------------------------------===//

/// One of two coordinates; null when they aren't made of single values.
static Value *getCoordinate(const Value *Pair, unsigned Index) {
  if (getIntrinsicID(Pair) == Intrinsic::zgpu_fcreate_map2)
    return cast<CallInst>(Pair)->getArgOperand(Index);
  while (auto *Insert = dyn_cast<InsertElementInst>(Pair)) {
    if (match(Insert->getOperand(2), m_SpecificInt(Index)))
      return Insert->getOperand(1);
    Pair = Insert->getOperand(0);
  }
  return nullptr;
}

static Place findPlace(Value *V) {
  Value *Base, *Unit;
  const APFloat *Number;
  auto GetSteps = [&](double Sign) {
    APFloat Wide = *Number;
    bool LosesInfo;
    Wide.convert(APFloat::IEEEdouble(), APFloat::rmNearestTiesToEven, &LosesInfo);
    return Sign * Wide.convertToDouble();
  };
  while (match(V, m_FPExt(m_Value(Base))) || match(V, m_FPTrunc(m_Value(Base))))
    V = Base;
  if (match(V, m_APFloat(Number)))
    return {nullptr, nullptr, GetSteps(1)};
  for (const double Sign : {1.0, -1.0}) {
    const unsigned Opcode = Sign > 0 ? Instruction::FAdd : Instruction::FSub;
    auto *I = dyn_cast<Instruction>(V);
    if (!I || I->getOpcode() != Opcode)
      continue;
    if (match(I->getOperand(1), m_APFloat(Number)))
      return {I->getOperand(0), nullptr, GetSteps(Sign)};
    if (match(I->getOperand(1), m_FMul(m_Value(Unit), m_APFloat(Number))))
      return {I->getOperand(0), Unit, GetSteps(Sign)};
    return {I->getOperand(0), I->getOperand(1), Sign};
  }
  if (match(V, m_FMul(m_Value(Unit), m_APFloat(Number))))
    return {nullptr, Unit, GetSteps(1)};
  return {V, nullptr, 0};
}

/// Coordinates in half precision can be computed again as floats, when nobody else needs them.
bool SamplePacking::hasPackableCoordinates(const Value *Pair) const {
  for (unsigned Index : {0, 1}) {
    const Value *V = getCoordinate(Pair, Index);
    if (!V || !V->getType()->isFloatTy())
      return false;
    if (auto *Extension = dyn_cast<FPExtInst>(V)) {
      auto *Half = dyn_cast<BinaryOperator>(Extension->getOperand(0));
      if (!AllowsHalfCoordinates || !Half || !Half->hasOneUse() || !Half->hasAllowContract() ||
          !Pair->hasOneUse())
        return false;
    } else if (!isa<LoadInst, Constant, BinaryOperator>(V) && !getIntrinsicID(V)) {
      return false;
    }
  }
  return true;
}

/// The hardware takes such samples before the shader starts, which is better still.
static bool isFetchedEarly(const CallInst &Sample) {
  if (!isa<Constant>(Sample.getArgOperand(1)) || !isa<Constant>(Sample.getArgOperand(2)))
    return false;
  if (match(Sample.getArgOperand(Mode), m_SpecificInt(ExplicitLevel))) {
    Value *Operand = Sample.getArgOperand(Level), *Vector;
    if (match(Operand, m_ExtractElt(m_Value(Vector), m_Value())))
      Operand = Vector;
    if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_INITIAL_THIRD_COORDINATE) ||
        (!isa<Constant>(Operand) && getIntrinsicID(Operand) != Intrinsic::zgpu_ldc))
      return false;
  }
  return all_of(ArrayRef<unsigned>{0, 1}, [&](unsigned Index) {
    const unsigned ID = getIntrinsicID(getCoordinate(Sample.getArgOperand(Coordinates), Index));
    return ID == Intrinsic::zgpu_interpolate || ID == Intrinsic::zgpu_interp;
  });
}

//===----------------------------------------------------------------------===//
// Samples and terms
//===----------------------------------------------------------------------===//

/// The sample that Component is read from, when it can be packed.
Optional<SampleRecord> SamplePacking::matchSample(Value *Component) {
  auto *Extract = dyn_cast<ExtractElementInst>(Component);
  auto *Sample = Extract ? dyn_cast<CallInst>(Extract->getVectorOperand()) : nullptr;
  if (getIntrinsicID(Sample) != Intrinsic::zgpu_fsample || Visited.count(Sample) ||
      Sample->getParent() != Extract->getParent() ||
      !Sample->getType()->getScalarType()->isHalfTy())
    return None;
  // Two dimensions, no offset, no array, and none that a weight of 0 makes superfluous.
  constexpr uint64_t KindMask = 0xE70, Plain2D = 0x20;
  const uint64_t Kind = cast<ConstantInt>(Sample->getArgOperand(Flags))->getZExtValue();
  const uint64_t Way = cast<ConstantInt>(Sample->getArgOperand(Mode))->getZExtValue();
  if ((Kind & KindMask) != Plain2D || (Way != ImplicitLevel && Way != ExplicitLevel) ||
      !hasPackableCoordinates(Sample->getArgOperand(Coordinates)) ||
      (Way == ExplicitLevel && !isUniform(Sample->getArgOperand(Level))) || isFetchedEarly(*Sample))
    return None;
  SampleRecord Record;
  Record.Sample = Sample;
  for (User *U : Sample->users()) {
    auto *Read = dyn_cast<ExtractElementInst>(U);
    auto *Index = Read ? dyn_cast<ConstantInt>(Read->getIndexOperand()) : nullptr;
    if (!Index || !Index->getValue().ult(4) || !Read->hasOneUse() ||
        std::exchange(Record.Components[Index->getZExtValue()], Read))
      return None;
  }
  for (unsigned I : {0, 1})
    Record.Places[I] = findPlace(getCoordinate(Sample->getArgOperand(Coordinates), I));
  return Record;
}

static bool areCompatible(const SampleRecord &A, const SampleRecord &B) {
  const unsigned Last =
      match(A.Sample->getArgOperand(Mode), m_SpecificInt(ExplicitLevel)) ? Level : unsigned(Mode);
  for (unsigned I = 0; I <= Last; ++I)
    if (I != Coordinates && A.Sample->getArgOperand(I) != B.Sample->getArgOperand(I))
      return false;
  for (unsigned C = 0; C != 4; ++C)
    if (!A.Components[C] != !B.Components[C])
      return false;
  return A.Sample != B.Sample && A.Sample->getParent() == B.Sample->getParent() &&
         A.Sample->getMetadata(ModuleName::ResourceUsage) ==
             B.Sample->getMetadata(ModuleName::ResourceUsage);
}

/// The other operand of I.
static Value *getOther(const Instruction &I, const Value *V) {
  return I.getOperand(I.getOperand(0) == V ? 1 : 0);
}

/// The only users of the components, all with this operation and the same other operand, which is
/// returned. Null when they differ.
static Value *getCommonFactor(const Colour &Components, Colour &Products) {
  Value *Factor = nullptr;
  for (unsigned C = 0; C != 4; ++C) {
    if (!Components[C])
      continue;
    auto *Product =
        Components[C]->hasOneUse() ? dyn_cast<BinaryOperator>(Components[C]->user_back()) : nullptr;
    if (!Product || Product->getOpcode() != Instruction::FMul)
      return nullptr;
    Value *Other = getOther(*Product, Components[C]);
    if ((Factor && Factor != Other) || Other == Components[C])
      return nullptr;
    Factor = Other;
    Products[C] = Product;
  }
  return Factor;
}

/// V is a component of a sample, that times a weight, or the sum of two samples times a weight.
/// Adds the samples and returns the same for all components.
Optional<Colour> SamplePacking::matchTerm(Value *V, SmallVectorImpl<SampleRecord> &Samples) {
  auto IsNew = [&](const Optional<SampleRecord> &Record) {
    return Record && (Samples.empty() || areCompatible(Samples.front(), *Record));
  };
  Optional<SampleRecord> First = matchSample(V);
  if (IsNew(First)) {
    Samples.push_back(*First);
    return First->Components;
  }
  Value *X, *Y;
  if (!match(V, m_FMul(m_Value(X), m_Value(Y))))
    return None;
  Colour Products = {};
  for (Value *Component : {X, Y}) {
    First = matchSample(Component);
    if (!IsNew(First))
      continue;
    First->Factor = getCommonFactor(First->Components, Products);
    if (!First->Factor || !isUniform(First->Factor))
      return None;
    Samples.push_back(*First);
    return Products;
  }

  Value *A, *B;
  if (!match(X, m_FAdd(m_Value(A), m_Value(B))))
    return None;
  First = matchSample(A);
  Optional<SampleRecord> Second = matchSample(B);
  if (!IsNew(First) || !Second || !areCompatible(*First, *Second))
    return None;
  Colour Sums = {};
  for (unsigned C = 0; C != 4; ++C) {
    if (!First->Components[C])
      continue;
    auto *Sum = cast<Instruction>(First->Components[C]->user_back());
    if (Sum->getOpcode() != Instruction::FAdd || !Sum->hasAllowContract() ||
        getOther(*Sum, First->Components[C]) != Second->Components[C])
      return None;
    Sums[C] = Sum;
  }
  First->Factor = Second->Factor = getCommonFactor(Sums, Products);
  if (!First->Factor || !isUniform(First->Factor))
    return None;
  Samples.append({*First, *Second});
  return Products;
}

/// The largest term that begins with this component of a sample.
Optional<Colour> SamplePacking::findWholeTerm(Instruction &Component,
                                              SmallVectorImpl<SampleRecord> &Samples) {
  auto *User = cast<Instruction>(Component.user_back());
  if (User->getOpcode() == Instruction::FMul)
    return matchTerm(User, Samples);
  if (User->getOpcode() == Instruction::FAdd && User->hasOneUse())
    if (Optional<Colour> Pair = matchTerm(User->user_back(), Samples))
      return Pair;
  return matchTerm(&Component, Samples);
}

//===----------------------------------------------------------------------===//
// Sums
//===----------------------------------------------------------------------===//

/// Follows the additions from a sample upwards, as far as they are the same for all components.
WeightedSum SamplePacking::climb(Instruction &Component) {
  WeightedSum Sum;
  Optional<Colour> Head = findWholeTerm(Component, Sum.Samples);
  if (!Head)
    return Sum;
  Sum.Results = *Head;
  constexpr unsigned FarthestSample = 64;         // additions
  SmallVector<std::array<Value *, 4>, 4> Pending; // others since the last sample
  FastMathFlags Flags = Sum.Flags;
  while (Pending.size() < FarthestSample) {
    Colour Next = {};
    std::array<Value *, 4> Addends = {};
    Value *Any = nullptr;
    for (unsigned C = 0; C != 4; ++C) {
      Instruction *I = (*Head)[C];
      if (!I)
        continue;
      auto *Addition = I->hasOneUse() ? dyn_cast<BinaryOperator>(I->user_back()) : nullptr;
      if (!Addition || Addition->getOpcode() != Instruction::FAdd || !Addition->hasAllowContract() ||
          Addition->getParent() != I->getParent())
        return Sum;
      Next[C] = Addition;
      Any = Addends[C] = getOther(*Addition, I);
      Flags &= Addition->getFastMathFlags();
    }
    const unsigned Known = Sum.Samples.size();
    Optional<Colour> Term = matchTerm(Any, Sum.Samples);
    const bool IsTerm = Term && all_of(seq(0, 4), [&](int C) { return (*Term)[C] == Addends[C]; });
    Head = Next;
    if (!IsTerm) {
      Sum.Samples.resize(Known);
      Pending.push_back(Addends);
      continue;
    }
    Sum.Others.append(Pending.begin(), Pending.end());
    Pending.clear();
    Sum.Results = Next;
    Sum.Flags = Flags;
  }
  return Sum;
}

/// Both samples at once, each times its factor.
CallInst *SamplePacking::createPackedSample(const SampleRecord &A, const SampleRecord &B,
                                            Instruction &Before) {
  IRBuilder<> Builder(&Before);
  Builder.SetCurrentDebugLocation(A.Sample->getDebugLoc());
  Module *M = Before.getModule();
  Type *Float = Builder.getFloatTy();
  auto Widen = [&](Value *V) -> Value * {
    Value *Source;
    if (V->getType()->isFloatTy())
      return V;
    return match(V, m_FPTrunc(m_Value(Source))) && Source->getType()->isFloatTy()
               ? Source
               : Builder.CreateFPExt(V, Float);
  };
  SmallVector<Value *, 4> Places, Weights;
  for (const SampleRecord *Record : {&A, &B}) {
    for (unsigned Index : {0, 1}) {
      Value *Coordinate = getCoordinate(Record->Sample->getArgOperand(Coordinates), Index);
      if (auto *Extension = dyn_cast<FPExtInst>(Coordinate)) { // the same in full precision
        auto *Half = cast<BinaryOperator>(Extension->getOperand(0));
        Coordinate = Builder.CreateBinOp(Half->getOpcode(), Widen(Half->getOperand(0)),
                                         Widen(Half->getOperand(1)));
        if (auto *Operation = dyn_cast<Instruction>(Coordinate))
          Operation->copyFastMathFlags(Half);
      }
      Places.push_back(Coordinate);
    }
    Weights.push_back(Record->Factor ? Widen(Record->Factor) : ConstantFP::get(Float, 1.0));
  }
  const bool HasLevel = match(A.Sample->getArgOperand(Mode), m_SpecificInt(ExplicitLevel));
  if (HasLevel)
    Weights.push_back(Builder.CreateBitCast(A.Sample->getArgOperand(Level), Float));
  Value *Weight = UndefValue::get(FixedVectorType::get(Float, Weights.size()));
  for (unsigned I = 0; I != Weights.size(); ++I)
    Weight = Builder.CreateInsertElement(Weight, Weights[I], I);
  Value *Place = Builder.CreateCall(getCreateMapDeclaration(4, Float, M), Places);

  Function *Packed = Intrinsic::getDeclaration(M, Intrinsic::zgpu_fsample16_packed,
                                               {Place->getType(), Weight->getType()});
  SmallVector<Value *, 7> Operands(B.Sample->arg_begin(), B.Sample->arg_begin() + Mode);
  Operands.append({Builder.getInt32(HasLevel ? 3 : 2), Place, Weight});
  CallInst *Call = Builder.CreateCall(Packed, Operands);
  Call->setMetadata(ModuleName::ResourceUsage, A.Sample->getMetadata(ModuleName::ResourceUsage));
  return Call;
}

/// Neighbours in the texture come to stand side by side.
static void sortByPlace(SmallVectorImpl<SampleRecord> &Samples) {
  auto IsNear = [First = Samples.front()](const SampleRecord &Record) {
    return Record.Places[0].isComparable(First.Places[0]) &&
           Record.Places[1].isComparable(First.Places[1]);
  };
  auto Far = std::stable_partition(Samples.begin(), Samples.end(), IsNear);
  std::stable_sort(Samples.begin(), Far, [](const SampleRecord &A, const SampleRecord &B) {
    return std::make_pair(A.Places[0].Steps, A.Places[1].Steps) <
           std::make_pair(B.Places[0].Steps, B.Places[1].Steps);
  });
}

void SamplePacking::pack(WeightedSum &Sum) {
  if (Sum.Samples.size() > 2)
    sortByPlace(Sum.Samples);
  Instruction *First = nullptr; // all samples and weights stand in front of every result
  for (Instruction *Result : Sum.Results)
    if (Result && (!First || Result->comesBefore(First)))
      First = Result;
  SmallVector<Instruction *, 8> Parts; // what gives the colours, and its factor
  for (unsigned I = 0; I + 1 < Sum.Samples.size(); I += 2)
    Parts.push_back(createPackedSample(Sum.Samples[I], Sum.Samples[I + 1], *First));

  for (unsigned C = 0; C != 4; ++C) {
    Instruction *Result = Sum.Results[C];
    if (!Result)
      continue;
    IRBuilder<> Builder(Result);
    Builder.setFastMathFlags(Sum.Flags);
    Value *Total = nullptr;
    auto Add = [&](Value *V) { Total = Total ? Builder.CreateFAdd(Total, V) : V; };
    for (const std::array<Value *, 4> &Other : Sum.Others)
      if (!match(Other[C], m_AnyZeroFP()))
        Add(Other[C]);
    if (Sum.Samples.size() % 2) {
      const SampleRecord &Single = Sum.Samples.back();
      Value *Component = Builder.CreateExtractElement(Single.Sample, C);
      Add(Single.Factor ? Builder.CreateFMul(Component, Single.Factor) : Component);
    }
    for (Instruction *Packed : Parts)
      Add(Builder.CreateExtractElement(Packed, C));
    Result->replaceAllUsesWith(Total);
    Replaced.push_back(Result);
  }
}

bool SamplePacking::runOnFunction(Function &F) {
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PACKED_SAMPLE))
    return false;
  SmallVector<CallInst *, 16> Samples;
  for (Instruction &I : instructions(F))
    if (getIntrinsicID(&I) == Intrinsic::zgpu_fsample)
      Samples.push_back(cast<CallInst>(&I));
  Visited.clear();
  for (CallInst *Sample : Samples) {
    auto *Component =
        Sample->use_empty() ? nullptr : dyn_cast<ExtractElementInst>(Sample->user_back());
    if (!Component || !matchSample(Component))
      continue;
    WeightedSum Sum = climb(*Component);
    for (const SampleRecord &Record : Sum.Samples)
      Visited.insert(Record.Sample);
    if (Sum.Samples.size() > 1)
      pack(Sum);
  }
  const bool Changed = !Replaced.empty();
  SmallVector<WeakVH, 16> Left(Samples.begin(), Samples.end());
  for (WeakTrackingVH &Old : Replaced)
    if (auto *Result = dyn_cast_or_null<Instruction>(Old))
      RecursivelyDeleteTriviallyDeadInstructions(Result);
  Replaced.clear();
  for (WeakVH &Sample : Left) // LLVM doesn't dare, but for some
    if (Sample && Visited.count(cast<CallInst>(Sample)) && Sample->use_empty())
      cast<CallInst>(Sample)->eraseFromParent();
  Visited.clear();
  return Changed;
}

char SamplePacking::ID = 0;
static PassEntry<SamplePacking> Entry("SamplePacking", "Sample Packing Pass");

FunctionPass *createSamplePackingPass(bool AllowsHalfCoordinates) {
  return new SamplePacking(AllowsHalfCoordinates);
}

} // namespace zgpu
