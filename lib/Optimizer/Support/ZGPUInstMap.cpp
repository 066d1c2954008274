#include "Optimizer/Support/ZGPUInstMap.h"
#include "Analysis/GpuPredicates.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned MaxGroup = 64; ///< the longest create.map and combine

/// Integers of 64 bits are split later, which only plain instructions allow.
static bool fitsRegister(const Value *V) { return V->getType()->getScalarSizeInBits() <= 32; }

Instruction *getPlaceBehind(Value *V, Function &F) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I)
    return &*F.getEntryBlock().getFirstInsertionPt();
  return isa<PHINode>(I) ? &*I->getParent()->getFirstInsertionPt() : I->getNextNode();
}

void ZGPUInstMap::setComponents(Value *V, ArrayRef<Value *> Components, Value *Whole) {
  Entries[V] = {SmallVector<Value *, 4>(Components.begin(), Components.end()), Whole};
}

void ZGPUInstMap::setVector(Value *V, Value *Vector) { Entries[V] = {{}, Vector}; }

bool ZGPUInstMap::isSplit(const Value *V) const {
  auto It = Entries.find(const_cast<Value *>(V));
  return It != Entries.end() && !It->second.components.empty();
}

static Function &getFunction(Value *V) {
  auto *I = dyn_cast<Instruction>(V);
  return I ? *I->getFunction() : *cast<Argument>(V)->getParent();
}

/// For a vector that an instruction makes as a whole.
void ZGPUInstMap::decomposeEntry(Value *V, ZGPUInstMapEntry &Entry) {
  auto *Ty = cast<FixedVectorType>(getVectorType(V));
  IRBuilder<> B(getPlaceBehind(Entry.vectorValue ? Entry.vectorValue : V, getFunction(V)));
  if (!Entry.vectorValue) {
    Value *Whole = V;
    if (Ty->getPrimitiveSizeInBits() != V->getType()->getPrimitiveSizeInBits()) // 33 to 63 bits
      Whole = B.CreateZExt(V, B.getInt64Ty());
    Entry.vectorValue = B.CreateBitCast(Whole, Ty);
  }
  for (unsigned I = 0, E = Ty->getNumElements(); I != E; ++I)
    Entry.components.push_back(
        B.CreateExtractElement(Entry.vectorValue, B.getInt32(I), V->getName() + "_" + Twine(I)));
}

Value *ZGPUInstMap::getComponent(Value *V, unsigned I) {
  if (!getVectorType(V)->isVectorTy())
    return V;
  if (auto *C = dyn_cast<Constant>(V)) {
    if (getVectorType(V) != V->getType())
      return getConstantWord(C, I);
    Constant *Element = C->getAggregateElement(I);
    if (!Element)
      Element = ConstantExpr::getExtractElement(
          C, ConstantInt::get(Type::getInt32Ty(C->getContext()), I));
    return isa<UndefValue>(Element) ? Constant::getNullValue(Element->getType()) : Element;
  }
  ZGPUInstMapEntry &Entry = Entries[V];
  if (Entry.components.empty())
    decomposeEntry(V, Entry);
  return Entry.components[I];
}

Value *ZGPUInstMap::composeEntry(Value *V, ArrayRef<Value *> Components) {
  if (all_of(Components, [](Value *C) { return isa<Constant>(C); })) {
    SmallVector<Constant *, 4> Constants;
    for (Value *C : Components)
      Constants.push_back(cast<Constant>(C));
    return ConstantVector::get(Constants);
  }
  Function &F = getFunction(V);
  IRBuilder<> B(getPlaceBehind(V, F));
  const unsigned Count = Components.size();
  if (Count > 1 && Count <= MaxGroup && fitsRegister(Components[0])) {
    CallInst *Map = B.CreateCall(
        getCreateMapDeclaration(Count, Components[0]->getType(), F.getParent()), Components);
    Map->setName(V->getName() + "_v");
    Map->setDoesNotThrow();
    return Map;
  }
  Value *Vector = UndefValue::get(getVectorType(V));
  for (unsigned I = 0; I != Count; ++I)
    Vector = B.CreateInsertElement(Vector, Components[I], B.getInt32(I));
  return Vector;
}

Value *ZGPUInstMap::getVector(Value *V) {
  if (auto *Ty = getVectorType(V); Ty != V->getType() && isa<Constant>(V)) {
    SmallVector<Constant *, 4> Words;
    for (unsigned I = 0; I != cast<FixedVectorType>(Ty)->getNumElements(); ++I)
      Words.push_back(getConstantWord(cast<Constant>(V), I));
    return ConstantVector::get(Words);
  } else if (Ty != V->getType()) {
    getComponent(V, 0); // makes an entry
  }
  auto It = Entries.find(V);
  if (It == Entries.end())
    return V;
  ZGPUInstMapEntry &Entry = It->second;
  if (!Entry.vectorValue)
    Entry.vectorValue = composeEntry(V, Entry.components);
  return Entry.vectorValue;
}

static void setMark(Instruction &I, StringRef Name, unsigned Number) {
  Type *Int = Type::getInt32Ty(I.getContext());
  I.setMetadata(
      Name, MDNode::get(I.getContext(), ConstantAsMetadata::get(ConstantInt::get(Int, Number))));
}

void combineComponents(IRBuilderBase &B, ArrayRef<Value *> Components, unsigned GroupSize,
                       bool ReadOnlyUniform) {
  Module *M = B.GetInsertBlock()->getModule();
  for (; !Components.empty(); Components = Components.drop_front(GroupSize)) {
    GroupSize = std::min<size_t>(GroupSize, Components.size());
    if (GroupSize == 5 || GroupSize == 7)
      GroupSize = 4; // selection has no groups of these sizes
    ArrayRef<Value *> Group = Components.take_front(GroupSize);
    // Numbers, truth values and wide integers have no registers that could be neighbours.
    if (GroupSize < 2 || Group[0]->getType()->isIntegerTy(1) || !fitsRegister(Group[0]) ||
        any_of(Group, [](Value *V) { return isa<Constant>(V); }))
      continue;
    Type *Element = Group[0]->getType();
    std::string Name = Element->isIntegerTy() ? "llvm.zgpu.icombine" : "llvm.zgpu.fcombine";
    const unsigned ID = Intrinsic::lookupIntrinsicID(Name + std::to_string(GroupSize) + ".");
    CallInst *Call = B.CreateCall(Intrinsic::getDeclaration(M, ID, {Element}), Group);
    Call->setDoesNotThrow();
    setMark(*Call, ModuleName::Preserve, 1);
    if (ReadOnlyUniform && Components.size() == GroupSize)
      setMark(*Call, ModuleName::ReadOnlyGlobalUniformLoad, 0);
  }
}

} // namespace zgpu
