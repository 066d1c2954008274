//===- UniformCopies.cpp - Uniforms are read where they are ---------------===//
//
// A uniform never changes. What a variable has from one is read there, when all elements that a
// read may mean are equally far apart there:
//
//   vec4 parameter[8] = colours;      =>
//   x = parameter[i]                      x = colours[i]
//
// The elements may be copied one by one or in a loop. `PrivateCopies.cpp` asks for this.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Optimizer/Scalar/VariableUses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Transforms/Utils/Local.h"
#include <map>

using namespace llvm;

namespace zgpu {

/// Elements that a variable has, and how many its reads may look at.
static constexpr unsigned MostElements = 8192, MostCompared = 1 << 18;

namespace {
/// Where an element of a variable comes from.
struct UniformElement {
  int64_t Address = 0;
  Type *Pointer = nullptr; ///< null when it has nothing from a uniform
};

/// What a variable has from uniforms, by the distance from its start.
class UniformElements {
public:
  /// False when the variable has something else, too.
  bool find(const AllocaInst &Variable, ArrayRef<Instruction *> Writes,
            const SmallSet<unsigned, 8> &Uniforms);
  UniformElement lookup(int64_t Place) const {
    auto Element = Elements.find(Place);
    return Element == Elements.end() ? UniformElement() : Element->second;
  }
  bool HasLoop = false;

private:
  bool add(int64_t Place, const UniformElement &From);
  std::map<int64_t, UniformElement> Elements;
};

/// What a read finds: the first element, or others whose indices move it by so many bytes each.
struct UniformRow {
  UniformElement First;
  SmallVector<std::pair<Value *, int64_t>, 2> Steps;
};
} // namespace

bool UniformElements::add(int64_t Place, const UniformElement &From) {
  UniformElement &Element = Elements[Place];
  if (Element.Pointer && (Element.Address != From.Address || Element.Pointer != From.Pointer))
    return false;
  Element = From;
  return Elements.size() <= MostElements;
}

bool UniformElements::find(const AllocaInst &Variable, ArrayRef<Instruction *> Writes,
                           const SmallSet<unsigned, 8> &Uniforms) {
  const DataLayout &DL = Variable.getModule()->getDataLayout();
  for (Instruction *Write : Writes) {
    if (Write->isLifetimeStartOrEnd())
      continue;
    auto *Store = dyn_cast<StoreInst>(Write);
    auto *Load = Store ? dyn_cast<LoadInst>(Store->getValueOperand()) : nullptr;
    if (!Load || !Store->isSimple() || !Load->isSimple() || Load->hasMetadataOtherThanDebugLoc() ||
        !Uniforms.contains(Load->getPointerAddressSpace()))
      return false;
    const Place To(Store->getPointerOperand(), DL);
    const AddressTerms Target = To.getTerms(DL),
                       Origin = decomposeAddressTerms(Load->getPointerOperand(), DL);
    UniformElement From = {int64_t(Origin.Offset), Load->getPointerOperandType()};
    if (To.Variable != &Variable || Target.Terms.size() > 1 ||
        Target.Terms.size() != Origin.Terms.size())
      return false;
    if (Target.isConstant()) {
      if (!add(Target.Offset, From))
        return false;
      continue;
    }
    const auto [Index, Distance] = Target.Terms.front();
    const auto [SameIndex, Step] = Origin.Terms.front();
    const Optional<Counted> Count = getCounted(Index, *Store->getParent());
    if (!Count || SameIndex != Index)
      return false;
    for (int64_t I = 0; I < Count->End; I += Count->Step)
      if (!add(Target.Offset + I * Distance, {int64_t(From.Address + I * Step), From.Pointer}))
        return false;
    HasLoop = true;
  }
  // A part of an element may come from elsewhere.
  int64_t End = INT64_MIN;
  for (const auto &[Place, Element] : Elements) {
    if (Place < End)
      return false;
    End = Place + DL.getTypeStoreSize(Element.Pointer->getPointerElementType()).getFixedSize();
  }
  return !Elements.empty();
}

/// Does each element that the indices may mean lie as far from the first as Steps say?
static bool isRegular(ArrayRef<ArrayIndex> Indices, ArrayRef<std::pair<Value *, int64_t>> Steps,
                      int64_t Place, const UniformElement &From, const UniformElements &Elements,
                      unsigned &Compared) {
  if (Indices.empty()) {
    const UniformElement Element = Elements.lookup(Place);
    return ++Compared <= MostCompared && Element.Pointer == From.Pointer &&
           Element.Address == From.Address;
  }
  const ArrayIndex &I = Indices.front();
  for (uint64_t N = 0; N != I.Count; ++N)
    if (!isRegular(Indices.drop_front(), Steps.drop_front(), Place + N * I.Bytes,
                   {int64_t(From.Address + N * Steps.front().second), From.Pointer}, Elements,
                   Compared))
      return false;
  return I.Count != 0;
}

static Optional<UniformRow> findRow(const LoadInst &Read, const UniformElements &Elements,
                                    unsigned &Compared) {
  const Place At(const_cast<Value *>(Read.getPointerOperand()), Read.getModule()->getDataLayout());
  UniformRow Row = {Elements.lookup(At.Start), {}};
  if (!Row.First.Pointer || Row.First.Pointer->getPointerElementType() != Read.getType())
    return None;
  for (const ArrayIndex &I : At.Indices)
    Row.Steps.push_back(
        {I.Index,
         I.Count > 1 ? Elements.lookup(At.Start + I.Bytes).Address - Row.First.Address : 0});
  if (!isRegular(At.Indices, Row.Steps, At.Start, Row.First, Elements, Compared))
    return None;
  return Row;
}

bool replaceByUniform(AllocaInst &Variable, const SmallSet<unsigned, 8> &Uniforms) {
  const VariableUses Uses(Variable);
  UniformElements Elements;
  if (!Uses.IsKnown || !Elements.find(Variable, Uses.Writes, Uniforms))
    return false;
  SmallVector<UniformRow, 16> Rows;
  unsigned Compared = 0;
  for (Instruction *Read : Uses.Reads) {
    auto *Load = dyn_cast<LoadInst>(Read);
    const Optional<UniformRow> Row =
        Load && Load->isSimple() ? findRow(*Load, Elements, Compared) : None;
    if (!Row)
      return false;
    Rows.push_back(*Row);
  }
  // Without an index it becomes values anyway.
  if (!Elements.HasLoop && none_of(Rows, [](const UniformRow &Row) { return !Row.Steps.empty(); }))
    return false;
  for (auto [Read, Row] : zip(Uses.Reads, Rows)) {
    IRBuilder<> Builder(Read);
    Value *Address = Builder.getInt32(Row.First.Address);
    for (auto [Index, Step] : Row.Steps) {
      // It wraps before it is multiplied, as in all that reads uniforms.
      Function *Min = Intrinsic::getDeclaration(Variable.getModule(), Intrinsic::zgpu_imin,
                                                {Builder.getInt32Ty()});
      Index = Builder.CreateCall(Min, {Builder.CreateSExtOrTrunc(Index, Builder.getInt32Ty()),
                                       Builder.getInt32(INT32_MAX)});
      Address = Builder.CreateAdd(Address, Builder.CreateMul(Index, Builder.getInt32(Step)));
    }
    Read->replaceAllUsesWith(Builder.CreateAlignedLoad(
        Read->getType(), Builder.CreateIntToPtr(Address, Row.First.Pointer),
        std::min(cast<LoadInst>(Read)->getAlign(), Align(4))));
  }
  SmallVector<WeakTrackingVH, 64> Unused(Uses.Reads.begin(), Uses.Reads.end());
  eraseWrites(Uses.Writes);
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Unused);
  return true;
}

} // namespace zgpu
