#include "Backend/Preparation/TableAddresses.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

/// The address that V is computed from without leaving its object; null when there is none.
static Value *getSource(Value *V) {
  if (auto *GEP = dyn_cast<GEPOperator>(V))
    return GEP->getPointerOperand();
  if (isa<BitCastOperator>(V) || isa<PtrToIntOperator>(V))
    return cast<Operator>(V)->getOperand(0);
  return nullptr;
}

SmallVector<Value *, 4> getChoices(Value *V) {
  if (auto *Select = dyn_cast<SelectInst>(V))
    return {Select->getTrueValue(), Select->getFalseValue()};
  if (auto *Phi = dyn_cast<PHINode>(V))
    return {Phi->value_op_begin(), Phi->value_op_end()};
  return {};
}

Value *TableAddresses::getBase(Value *V) {
  SmallVector<Value *, 8> Path;
  while (Value *Source = getSource(V)) {
    if (Value *Known = Bases.lookup(V)) {
      V = Known;
      break;
    }
    Path.push_back(V);
    V = Source;
  }
  for (Value *P : Path)
    Bases[P] = V;
  return V;
}

const TableAddresses::Objects &TableAddresses::getObjects(Value *V) {
  Value *Base = getBase(V);
  std::unique_ptr<Objects> &Result = ObjectsOfBase[Base];
  if (Result)
    return *Result;
  auto Found = std::make_unique<Objects>();
  SmallSetVector<Value *, 8> Seen;
  Seen.insert(Base);
  for (unsigned I = 0; I != Seen.size(); ++I) {
    const SmallVector<Value *, 4> Choices = getChoices(Seen[I]);
    if (Choices.empty())
      Found->insert(Seen[I]);
    for (Value *Choice : Choices)
      Seen.insert(getBase(Choice));
  }
  Result = std::move(Found);
  return *Result;
}

static Value *add(IRBuilderBase &B, Value *L, Value *R) {
  auto IsZero = [](Value *V) { return isa<Constant>(V) && cast<Constant>(V)->isNullValue(); };
  return IsZero(L) ? R : IsZero(R) ? L : B.CreateAdd(L, R);
}

/// A builder behind V, or for constants when V is one.
static IRBuilder<> getBuilderBehind(Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I)
    return IRBuilder<>(V->getContext());
  Instruction *Next = isa<PHINode>(I) ? &*I->getParent()->getFirstInsertionPt() : I->getNextNode();
  assert(Next && "Invalid insertPoint");
  return IRBuilder<>(Next);
}

/// Start plus the distance that GEP adds; null when that isn't a whole number of units.
static Value *computeComponentIndex(const GEPOperator &GEP, Value *Start, unsigned Bytes,
                                    const DataLayout &DL) {
  IRBuilder<> B = getBuilderBehind(const_cast<GEPOperator *>(&GEP));
  const unsigned Width = DL.getIndexTypeSizeInBits(GEP.getType());
  const int64_t Unit = Bytes;
  MapVector<Value *, APInt> Strides;
  APInt Constant(Width, 0);
  if (!GEP.collectOffset(DL, Width, Strides, Constant) || Constant.getSExtValue() % Unit ||
      any_of(Strides, [&](auto &S) { return S.second.getSExtValue() % Unit; }))
    return nullptr;
  Value *Result = Start;
  for (auto &[Index, Stride] : Strides) {
    const int64_t Units = Stride.getSExtValue() / Unit;
    Value *Word = B.CreateSExtOrTrunc(Index, B.getInt32Ty());
    if (isPowerOf2_64(Units))
      Word = Units == 1 ? Word : B.CreateShl(Word, Log2_64(Units));
    else
      Word = B.CreateMul(Word, B.getInt32(Units));
    Result = add(B, Result, Word);
  }
  return add(B, Result, B.getInt32(Constant.getSExtValue() / Unit));
}

/// From the base of V to V.
Value *TableAddresses::getDistance(Value *V, unsigned Bytes, const DataLayout &DL) {
  SmallVector<Value *, 8> Path;
  Value *Distance = nullptr;
  for (Value *P = V; P && !Distance; P = getSource(P))
    if (!(Distance = Distances.lookup({P, Bytes})))
      Path.push_back(P);
  for (Value *P : reverse(Path)) {
    if (!Distance)
      Distance = ConstantInt::get(Type::getInt32Ty(V->getContext()), 0);
    if (auto *GEP = dyn_cast<GEPOperator>(P))
      Distance = computeComponentIndex(*GEP, Distance, Bytes, DL);
    assert(Distance && "Unable to compute component index");
    Distances[{P, Bytes}] = Distance;
  }
  return Distance;
}

/// Chooses between indexes as Choice does between addresses.
Value *TableAddresses::chooseIndex(Instruction &Choice, Value *Object, unsigned Bytes,
                                   const DataLayout &DL) {
  Value *&Known = ChosenIndexes[{&Choice, Object, Bytes}];
  if (Known)
    return Known;
  if (auto *Phi = dyn_cast<PHINode>(&Choice)) {
    auto *Index =
        PHINode::Create(Type::getInt32Ty(Phi->getContext()), Phi->getNumIncomingValues(), "", Phi);
    Known = Index; // before its operands, which can depend on it
    for (unsigned I = 0; I != Phi->getNumIncomingValues(); ++I)
      Index->addIncoming(getIndex(Phi->getIncomingValue(I), Object, Bytes, DL),
                         Phi->getIncomingBlock(I));
    return Index;
  }
  auto &Select = cast<SelectInst>(Choice);
  Value *True = getIndex(Select.getTrueValue(), Object, Bytes, DL);
  Value *False = getIndex(Select.getFalseValue(), Object, Bytes, DL);
  if (True == False)
    return Known = True;
  return Known = getBuilderBehind(&Select).CreateSelect(Select.getCondition(), True, False);
}

Value *TableAddresses::getIndex(Value *V, Value *Object, unsigned Bytes, const DataLayout &DL) {
  Value *Base = getBase(V);
  if (!is_contained(getObjects(Base), Object))
    return ConstantInt::get(Type::getInt32Ty(V->getContext()), 0);
  Value *Distance = getDistance(V, Bytes, DL);
  if (Base == Object)
    return Distance;
  IRBuilder<> B = getBuilderBehind(V);
  return add(B, chooseIndex(*cast<Instruction>(Base), Object, Bytes, DL), Distance);
}

} // namespace zgpu
