//===- UniformCopies.cpp - Uniforms are read where they are ---------------===//
//
// A uniform never changes. What a variable has from one is read there, when all elements that a
// read may mean are equally far apart there:
//
//   vec4 parameter[8] = colours;      =>
//   x = parameter[i]                      x = colours[i]
//
// The elements may be copied one by one or in a loop. Where a matrix lies by rows, the components
// of its columns are read singly. `PrivateCopies.cpp` asks for this.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Scalar/UniformCopies.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Scalar/VariableUses.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"
#include <map>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Elements that are written down or looked at, for all variables of a function.
static constexpr unsigned MostElements = 1 << 21;

namespace {
/// Where an element of a variable comes from.
struct UniformElement {
  Type *T = nullptr; ///< null when it has nothing from a uniform
  unsigned Space = 0;
  int64_t Address = 0;
  int64_t Distance = 0; ///< between components that are read singly

  UniformElement moveBy(int64_t Bytes) const { return {T, Space, Address + Bytes, Distance}; }
  bool operator==(const UniformElement &Other) const {
    return T == Other.T && Space == Other.Space && Address == Other.Address &&
           Distance == Other.Distance;
  }
};

/// What a variable has from uniforms, by the distance from its start.
class UniformElements {
public:
  explicit UniformElements(unsigned &Seen) : Seen(Seen) {}
  /// False when a read may find something else, too.
  bool find(const AllocaInst &Variable, const VariableUses &Uses,
            const SmallSet<unsigned, 8> &Uniforms);
  UniformElement lookup(int64_t Place) {
    auto Element = Elements.find(Place);
    return ++Seen > MostElements || Element == Elements.end() ? UniformElement() : Element->second;
  }
  bool HasLoop = false;

private:
  bool addWrite(const AllocaInst &Variable, StoreInst &Store,
                const SmallSet<unsigned, 8> &Uniforms);
  bool add(int64_t Place, const UniformElement &From);
  std::map<int64_t, UniformElement> Elements;
  unsigned &Seen;
};

/// What a read finds: the first element, or others whose indices move it by so many bytes each.
struct UniformRow {
  UniformElement First;
  SmallVector<std::pair<Value *, int64_t>, 2> Steps;
};
} // namespace

bool UniformElements::add(int64_t Place, const UniformElement &From) {
  UniformElement &Element = Elements[Place];
  if (Element.T && !(Element == From))
    return false;
  Element = From;
  return ++Seen <= MostElements;
}

/// What brings V from uniforms: one load, or one for each component. Empty when there is more to
/// it.
static SmallVector<LoadInst *, 4> findLoads(Value *V, const SmallSet<unsigned, 8> &Uniforms) {
  auto IsFromUniform = [&](const LoadInst *Load) {
    return Load && Load->isSimple() && !Load->hasMetadataOtherThanDebugLoc() &&
           Uniforms.contains(Load->getPointerAddressSpace());
  };
  auto *Vector = dyn_cast<FixedVectorType>(V->getType());
  SmallVector<LoadInst *, 4> Loads = {dyn_cast<LoadInst>(V)};
  if (isa<InsertElementInst>(V))
    Loads.assign(Vector->getNumElements(), nullptr);
  for (unsigned I = Loads.size(); I-- && isa<InsertElementInst>(V);) { // as front ends write them
    auto *Insert = cast<InsertElementInst>(V);
    if (!match(Insert->getOperand(2), m_SpecificInt(I)))
      return {};
    Loads[I] = dyn_cast<LoadInst>(Insert->getOperand(1));
    V = Insert->getOperand(0);
  }
  return all_of(Loads, IsFromUniform) ? Loads : SmallVector<LoadInst *, 4>();
}

bool UniformElements::addWrite(const AllocaInst &Variable, StoreInst &Store,
                               const SmallSet<unsigned, 8> &Uniforms) {
  const DataLayout &DL = Variable.getModule()->getDataLayout();
  const auto Loads = findLoads(Store.getValueOperand(), Uniforms);
  if (Loads.empty())
    return false;
  const Place To(Store.getPointerOperand(), DL);
  const AddressTerms Target = To.getTerms(DL),
                     Origin = decomposeAddressTerms(Loads[0]->getPointerOperand(), DL);
  UniformElement From = {Store.getValueOperand()->getType(), Loads[0]->getPointerAddressSpace(),
                         int64_t(Origin.Offset)};
  for (unsigned I = 1; I != Loads.size(); ++I) {
    const AddressTerms Next = decomposeAddressTerms(Loads[I]->getPointerOperand(), DL);
    if (I == 1)
      From.Distance = Next.Offset - Origin.Offset;
    if (!From.Distance || Next.Terms != Origin.Terms ||
        Next.Offset != Origin.Offset + I * From.Distance ||
        Loads[I]->getPointerAddressSpace() != From.Space)
      return false;
  }
  if (To.Variable != &Variable || Target.Terms.size() > 1 ||
      Target.Terms.size() != Origin.Terms.size())
    return false;
  if (Target.isConstant())
    return add(Target.Offset, From);
  const auto [Index, Distance] = Target.Terms.front();
  const auto [SameIndex, Step] = Origin.Terms.front();
  const Optional<Counted> Count = getCounted(Index, *Store.getParent());
  if (!Count || SameIndex != Index)
    return false;
  for (int64_t I = 0; I < Count->End; I += Count->Step)
    if (!add(Target.Offset + I * Distance, From.moveBy(I * Step)))
      return false;
  HasLoop = true;
  return true;
}

/// Is the same place always written again before anybody reads the variable? Front ends clear
/// numbers of structures before they are copied.
static bool isOverwritten(const StoreInst &Store, const VariableUses &Uses) {
  constexpr unsigned MostBlocks = 16; // such as loops that copy arrays
  const DataLayout &DL = Store.getModule()->getDataLayout();
  auto GetPlace = [&](const StoreInst &S) {
    return Place(const_cast<Value *>(S.getPointerOperand()), DL).getTerms(DL);
  };
  const AddressTerms There = GetPlace(Store);
  auto WritesThere = [&](const Instruction &I) {
    auto *Other = dyn_cast<StoreInst>(&I);
    if (!Other || Other->getValueOperand()->getType() != Store.getValueOperand()->getType())
      return false;
    const AddressTerms Here = GetPlace(*Other);
    return Here.isConstant() && Here.Offset == There.Offset;
  };
  if (!There.isConstant())
    return false;

  // What comes first in each block, or behind Store in its own.
  DenseMap<const BasicBlock *, const Instruction *> FirstRead, FirstWrite;
  auto Add = [&](auto &First, const Instruction &I) {
    if (I.getParent() == Store.getParent() && !Store.comesBefore(&I))
      return;
    const Instruction *&Known = First[I.getParent()];
    if (!Known || I.comesBefore(Known))
      Known = &I;
  };
  for (const Instruction *Read : Uses.Reads)
    Add(FirstRead, *Read);
  for (const Instruction *Write : Uses.Writes)
    if (WritesThere(*Write))
      Add(FirstWrite, *Write);
  SmallSetVector<const BasicBlock *, MostBlocks> Reached;
  Reached.insert(Store.getParent());
  for (unsigned N = 0; N != Reached.size(); ++N) {
    const Instruction *Read = FirstRead.lookup(Reached[N]), *Write = FirstWrite.lookup(Reached[N]);
    if (N == MostBlocks || (Read && (!Write || Read->comesBefore(Write))))
      return false;
    if (!Write)
      Reached.insert(succ_begin(Reached[N]), succ_end(Reached[N]));
  }
  // In a loop, somebody may read in front of Store.
  return none_of(predecessors(Store.getParent()),
                 [&](const BasicBlock *Before) { return Reached.count(Before); });
}

bool UniformElements::find(const AllocaInst &Variable, const VariableUses &Uses,
                           const SmallSet<unsigned, 8> &Uniforms) {
  constexpr unsigned MostOthers = 16;
  unsigned Others = 0;
  for (Instruction *Write : Uses.Writes) {
    if (Write->isLifetimeStartOrEnd())
      continue;
    auto *Store = dyn_cast<StoreInst>(Write);
    if (!Store || !Store->isSimple())
      return false;
    if (isa<Constant>(Store->getValueOperand())
            ? ++Others > MostOthers || !isOverwritten(*Store, Uses)
            : !addWrite(Variable, *Store, Uniforms))
      return false;
  }
  // A part of an element may come from elsewhere.
  const DataLayout &DL = Variable.getModule()->getDataLayout();
  int64_t End = INT64_MIN;
  for (const auto &[Place, Element] : Elements) {
    if (Place < End)
      return false;
    End = Place + DL.getTypeStoreSize(Element.T).getFixedSize();
  }
  return !Elements.empty();
}

/// Does each element that the indices may mean lie as far from the first as Steps say?
static bool isRegular(ArrayRef<ArrayIndex> Indices, ArrayRef<std::pair<Value *, int64_t>> Steps,
                      int64_t Place, const UniformElement &From, UniformElements &Elements) {
  if (Indices.empty())
    return Elements.lookup(Place) == From;
  const ArrayIndex &I = Indices.front();
  for (uint64_t N = 0; N != I.Count; ++N)
    if (!isRegular(Indices.drop_front(), Steps.drop_front(), Place + N * I.Bytes,
                   From.moveBy(N * Steps.front().second), Elements))
      return false;
  return I.Count != 0;
}

static Optional<UniformRow> findRow(const LoadInst &Read, UniformElements &Elements) {
  const Place At(const_cast<Value *>(Read.getPointerOperand()), Read.getModule()->getDataLayout());
  UniformRow Row = {Elements.lookup(At.Start), {}};
  if (!Row.First.T || Row.First.T != Read.getType())
    return None;
  for (const ArrayIndex &I : At.Indices)
    Row.Steps.push_back(
        {I.Index,
         I.Count > 1 ? Elements.lookup(At.Start + I.Bytes).Address - Row.First.Address : 0});
  if (!isRegular(At.Indices, Row.Steps, At.Start, Row.First, Elements))
    return None;
  return Row;
}

static Value *readUniform(LoadInst &Read, const UniformRow &Row) {
  IRBuilder<> Builder(&Read);
  Value *Distance = nullptr;
  for (auto [Index, Step] : Row.Steps) {
    // It wraps before it is multiplied, as in all that reads uniforms.
    Function *Min =
        Intrinsic::getDeclaration(Read.getModule(), Intrinsic::zgpu_imin, {Builder.getInt32Ty()});
    Index = Builder.CreateCall(
        Min, {Builder.CreateSExtOrTrunc(Index, Builder.getInt32Ty()), Builder.getInt32(INT32_MAX)});
    Value *Moved = Builder.CreateMul(Index, Builder.getInt32(Step));
    Distance = Distance ? Builder.CreateAdd(Distance, Moved) : Moved;
  }
  auto Load = [&](Type *T, int64_t Address) {
    Value *Place = Builder.getInt32(Address);
    if (Distance)
      Place = Builder.CreateAdd(Distance, Place);
    return Builder.CreateAlignedLoad(
        T, Builder.CreateIntToPtr(Place, T->getPointerTo(Row.First.Space)),
        std::min(Read.getAlign(), Align(4)));
  };
  if (!Row.First.Distance)
    return Load(Read.getType(), Row.First.Address);
  Value *Vector = UndefValue::get(Read.getType());
  for (unsigned I = 0; I != cast<FixedVectorType>(Read.getType())->getNumElements(); ++I)
    Vector = Builder.CreateInsertElement(
        Vector, Load(Read.getType()->getScalarType(), Row.First.Address + I * Row.First.Distance),
        I);
  return Vector;
}

bool replaceByUniform(AllocaInst &Variable, const SmallSet<unsigned, 8> &Uniforms, unsigned &Seen) {
  const VariableUses Uses(Variable);
  UniformElements Elements(Seen);
  if (Seen > MostElements || !Uses.IsKnown || !Elements.find(Variable, Uses, Uniforms))
    return false;
  SmallVector<UniformRow, 16> Rows;
  for (Instruction *Read : Uses.Reads) {
    auto *Load = dyn_cast<LoadInst>(Read);
    const Optional<UniformRow> Row = Load && Load->isSimple() ? findRow(*Load, Elements) : None;
    if (!Row)
      return false;
    Rows.push_back(*Row);
  }
  // Without an index it becomes values anyway.
  if (!Elements.HasLoop && none_of(Rows, [](const UniformRow &Row) { return !Row.Steps.empty(); }))
    return false;
  for (auto [Read, Row] : zip(Uses.Reads, Rows))
    Read->replaceAllUsesWith(readUniform(cast<LoadInst>(*Read), Row));
  SmallVector<WeakTrackingVH, 64> Unused(Uses.Reads.begin(), Uses.Reads.end());
  eraseWrites(Uses.Writes);
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unused);
  return true;
}

} // namespace zgpu
