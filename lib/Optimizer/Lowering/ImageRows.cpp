//===- ImageRows.cpp - Four neighbours in a row, read at once -------------===//
//
// Filters read texels that stand side by side, one component of each. A driver can have a
// sampler for them whose coordinates count texels:
//
//   isample(..., %slot, 0, <%x, %y>, 0)[c]        %row = gather.4x(..., <%slot, sampler>, c,
//   isample(..., %slot, 0, <%x + 1, %y>, 0)[c]                     <%x, %y>, 0)
//   isample(..., %slot, 0, <%x + 2, %y>, 0)[c] => %row[0], %row[1], %row[2], %row[3]
//   isample(..., %slot, 0, <%x + 3, %y>, 0)[c]
//
// The order of the four doesn't matter, and they may stand in several blocks, as long as one
// place comes before all of them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"
#include "Optimizer/Lowering/ImageLowering.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/PatternMatch.h"
#include <map>
#include <optional>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

/// A constant, and pairs of the number of a value and its factor.
using Sum = std::vector<int32_t>;

/// The operands of isample and gather.4x.
enum SampleOperand : unsigned {
  Attributes,
  TextureSet,
  SamplerSet,
  Slots,
  Mode,
  Coordinate,
  Extra
};

constexpr unsigned RowLength = 4;

struct Fetch {
  CallInst *Sample;
  int32_t Offset; ///< of x, from what the texels of a row have in common
};

class RowFinder {
public:
  RowFinder(Function &F, ImageLowering::DriverSampler Sampler)
      : M(*F.getParent()), Sampler(Sampler), DT(F) {}
  bool run(ArrayRef<CallInst *> Samples);

private:
  /// What the texels of a row have in common: operands, x without a constant, and y.
  using Row = std::array<std::vector<int32_t>, 3>;

  int32_t getNumber(const Value *V) { return Numbers.insert({V, Numbers.size()}).first->second; }
  Sum getSum(Value *V);
  void add(CallInst &Sample);
  void gatherRuns(std::vector<Fetch> &Texels);
  bool gather(ArrayRef<Fetch> Texels);
  CallInst *createGather(const Fetch &From, int32_t FirstOffset, Instruction *Place) const;

  Module &M;
  const ImageLowering::DriverSampler Sampler;
  DominatorTree DT;
  DenseMap<const Value *, int32_t> Numbers;
  std::map<Row, std::vector<Fetch>> Rows;
  bool HasGathers = false;
};

} // namespace

static Value *getCoordinate(const CallInst &Sample, unsigned Index) {
  Value *Vector = Sample.getArgOperand(Coordinate);
  auto *Map = dyn_cast<CallInst>(Vector);
  return Map && isCreateMapCall(Map) ? Map->getArgOperand(Index) : findScalarElement(Vector, Index);
}

/// The only component that anyone reads.
static std::optional<unsigned> getOnlyComponent(const CallInst &Sample) {
  const unsigned Size = cast<FixedVectorType>(Sample.getType())->getNumElements();
  uint32_t Components = 0;
  for (const Use &U : Sample.uses()) {
    uint64_t Index;
    if (match(U.getUser(), m_ExtractElt(m_Value(), m_ConstantInt(Index))) && Index < Size) {
      Components |= 1u << Index;
    } else if (auto *Shuffle = dyn_cast<ShuffleVectorInst>(U.getUser())) {
      for (int Lane : Shuffle->getShuffleMask())
        if (Lane >= 0 && Lane / Size == U.getOperandNo())
          Components |= 1u << Lane % Size;
    } else {
      return std::nullopt;
    }
  }
  return isPowerOf2_32(Components) ? std::optional(Log2_32(Components)) : std::nullopt;
}

Sum RowFinder::getSum(Value *V) {
  constexpr size_t MaxTerms = 32;
  uint32_t Constant = 0;
  std::map<int32_t, int32_t> Factors;
  SmallVector<std::pair<Value *, int32_t>, 8> Terms = {{V, 1}};
  for (size_t I = 0; I != Terms.size(); ++I) {
    const auto [Term, Sign] = Terms[I];
    Value *A, *B;
    const APInt *Number;
    if (match(Term, m_APInt(Number))) {
      Constant += Sign * uint32_t(Number->getZExtValue());
    } else if (Terms.size() < MaxTerms && (match(Term, m_Add(m_Value(A), m_Value(B))) ||
                                           (match(Term, m_Or(m_Value(A), m_Value(B))) &&
                                            haveNoCommonBitsSet(A, B, M.getDataLayout())))) {
      Terms.append({{A, Sign}, {B, Sign}});
    } else if (Terms.size() < MaxTerms && match(Term, m_Sub(m_Value(A), m_Value(B)))) {
      Terms.append({{A, Sign}, {B, -Sign}});
    } else {
      Factors[getNumber(Term)] += Sign;
    }
  }
  Sum Result = {int32_t(Constant)};
  for (const auto &[Term, Factor] : Factors)
    if (Factor)
      Result.insert(Result.end(), {Term, Factor});
  return Result;
}

void RowFinder::add(CallInst &Sample) {
  const std::optional<unsigned> Component = getOnlyComponent(Sample);
  Value *X = getCoordinate(Sample, 0), *Y = getCoordinate(Sample, 1);
  if (!Component || cast<FixedVectorType>(Sample.getType())->getNumElements() != RowLength || !X ||
      !Y || !X->getType()->isIntegerTy(32) || !isa<ConstantInt>(Sample.getArgOperand(Slots)) ||
      !match(Sample.getArgOperand(Extra), m_CombineOr(m_Zero(), m_Undef())) ||
      !DT.isReachableFromEntry(Sample.getParent()))
    return;
  Row Common = {
      {{int32_t(*Component), getNumber(UndefValue::get(Sample.getType()))}, getSum(X), getSum(Y)}};
  for (unsigned Operand : {Attributes, TextureSet, SamplerSet, Slots, Mode})
    Common[0].push_back(getNumber(Sample.getArgOperand(Operand)));
  const int32_t Offset = std::exchange(Common[1][0], 0);
  Rows[std::move(Common)].push_back({&Sample, Offset});
}

/// The gather reads where From does, but begins with the texel at FirstOffset.
CallInst *RowFinder::createGather(const Fetch &From, int32_t FirstOffset,
                                  Instruction *Place) const {
  constexpr uint64_t InOneRow = 1 << 14; // not two by two
  const CallInst &Sample = *From.Sample;
  IRBuilder<> Builder(Place);
  Builder.SetCurrentDebugLocation(Sample.getDebugLoc());
  Value *X = getCoordinate(Sample, 0), *Y = getCoordinate(Sample, 1);
  if (From.Offset != FirstOffset)
    X = Builder.CreateSub(X, Builder.getInt32(From.Offset - FirstOffset));

  Type *Float = Builder.getFloatTy();
  Value *At = UndefValue::get(FixedVectorType::get(Float, 2));
  At = Builder.CreateInsertElement(At, Builder.CreateSIToFP(X, Float), uint64_t(0));
  At = Builder.CreateInsertElement(At, Builder.CreateSIToFP(Y, Float), 1);
  const uint64_t Word = cast<ConstantInt>(Sample.getArgOperand(Attributes))->getZExtValue();
  const uint32_t Slot = cast<ConstantInt>(Sample.getArgOperand(Slots))->getZExtValue();
  Value *Operands[] = {
      Builder.getInt32(Word | InOneRow),
      Sample.getArgOperand(TextureSet),
      Builder.getInt32(Sampler.Set),
      ConstantDataVector::get(M.getContext(), ArrayRef<uint32_t>{Slot, Sampler.Number}),
      Builder.getInt32(*getOnlyComponent(Sample)),
      At,
      Builder.getInt32(0)};
  CallInst *Gather = Builder.CreateCall(
      Intrinsic::getDeclaration(&M, Intrinsic::zgpu_gather_4x,
                                {Sample.getType(), At->getType(), Builder.getInt32Ty()}),
      Operands);
  Gather->addFnAttr(Attribute::NoUnwind);
  copyResourceUsageMetadata(Sample, *Gather);
  return Gather;
}

/// Texels go from left to right.
bool RowFinder::gather(ArrayRef<Fetch> Texels) {
  BasicBlock *Common = Texels[0].Sample->getParent();
  for (const Fetch &Texel : Texels)
    Common = DT.findNearestCommonDominator(Common, Texel.Sample->getParent());

  // The first sample in that block; or the branch right before them.
  const Fetch *From = nullptr;
  for (const Fetch &Texel : Texels)
    if (Texel.Sample->getParent() == Common && (!From || Texel.Sample->comesBefore(From->Sample)))
      From = &Texel;
  Instruction *Place = From ? From->Sample : Common->getTerminator();
  if (!From) {
    if (!is_contained(predecessors(Texels[0].Sample->getParent()), Common))
      return false;
    From = find_if(Texels, [&](const Fetch &Texel) {
      return DT.dominates(getCoordinate(*Texel.Sample, 0), Place) &&
             DT.dominates(getCoordinate(*Texel.Sample, 1), Place);
    });
    if (From == Texels.end())
      return false;
  }

  CallInst *Gather = createGather(*From, Texels[0].Offset, Place);
  const unsigned Component = *getOnlyComponent(*From->Sample);
  for (unsigned I = 0; I != RowLength; ++I) {
    CallInst *Sample = Texels[I].Sample;
    IRBuilder<> Builder(Sample);
    Sample->replaceAllUsesWith(Builder.CreateInsertElement(
        UndefValue::get(Sample->getType()), Builder.CreateExtractElement(Gather, I), Component));
    Sample->eraseFromParent();
  }
  HasGathers = true;
  return true;
}

/// Texels of one row. Keeps those that have no three neighbours.
void RowFinder::gatherRuns(std::vector<Fetch> &Texels) {
  stable_sort(Texels, [](const Fetch &A, const Fetch &B) { return A.Offset < B.Offset; });
  std::vector<Fetch> Left;
  SmallVector<Fetch, RowLength> Run;
  auto LeaveRun = [&] {
    Left.insert(Left.end(), Run.begin(), Run.end());
    Run.clear();
  };
  for (const Fetch &Texel : Texels) {
    const int64_t Way = Run.empty() ? 1 : int64_t(Texel.Offset) - Run.back().Offset;
    if (Way == 0) { // the same texel, read in another place
      Left.push_back(Texel);
      continue;
    }
    if (Way != 1)
      LeaveRun();
    Run.push_back(Texel);
    if (Run.size() != RowLength)
      continue;
    if (gather(Run))
      Run.clear();
    else
      LeaveRun();
  }
  LeaveRun();
  Texels = std::move(Left);
}

bool RowFinder::run(ArrayRef<CallInst *> Samples) {
  for (CallInst *Sample : Samples)
    add(*Sample);
  for (auto &[Common, Texels] : Rows) {
    if (Texels.size() < RowLength)
      continue;
    // Those of one block first: the others are read earlier than they have to be.
    MapVector<BasicBlock *, std::vector<Fetch>> Blocks;
    for (const Fetch &Texel : Texels)
      Blocks[Texel.Sample->getParent()].push_back(Texel);
    std::vector<Fetch> Left;
    for (auto &[Block, Own] : Blocks) {
      gatherRuns(Own);
      Left.insert(Left.end(), Own.begin(), Own.end());
    }
    gatherRuns(Left);
  }
  return HasGathers;
}

void ImageLowering::gatherRows(Function &F) {
  if (PlainFetches.size() >= RowLength && RowFinder(F, *RowSampler).run(PlainFetches))
    M.getOrInsertNamedMetadata(ModuleName::HasImageVectorizationViaGather4x);
  PlainFetches.clear();
}

} // namespace zgpu
