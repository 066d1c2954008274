//===- ZGPUISelPrepareVectors.cpp - Vectors are made of scalars -----------===//
//
// Each element has a register of its own, so a vector that is put together step by step
// would be copied at each step. Only vectors whose elements fill one register each and for
// whose size there is a create.map call are changed.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/IRBuilder.h"

using namespace llvm;

namespace zgpu {

/// The call that makes a vector of this type; 0 when there is none.
static unsigned getCreateMapIntrinsic(const Type *Ty) {
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  if (!Vector)
    return 0;
  const Type *Element = Vector->getElementType();
  const bool IsInteger = Element->isIntegerTy(32) || Element->isIntegerTy(16);
  if (!IsInteger && !Element->isFloatTy() && !Element->isHalfTy())
    return 0;
  switch (Vector->getNumElements()) {
  case 2:
    return IsInteger ? Intrinsic::zgpu_icreate_map2 : Intrinsic::zgpu_fcreate_map2;
  case 3:
    return IsInteger ? Intrinsic::zgpu_icreate_map3 : Intrinsic::zgpu_fcreate_map3;
  case 4:
    return IsInteger ? Intrinsic::zgpu_icreate_map4 : Intrinsic::zgpu_fcreate_map4;
  case 5:
    return IsInteger ? Intrinsic::zgpu_icreate_map5 : Intrinsic::zgpu_fcreate_map5;
  case 8:
    return IsInteger ? Intrinsic::zgpu_icreate_map8 : Intrinsic::zgpu_fcreate_map8;
  case 10:
    return IsInteger ? Intrinsic::zgpu_icreate_map10 : Intrinsic::zgpu_fcreate_map10;
  case 14:
    return IsInteger ? Intrinsic::zgpu_icreate_map14 : Intrinsic::zgpu_fcreate_map14;
  case 16:
    return IsInteger ? Intrinsic::zgpu_icreate_map16 : Intrinsic::zgpu_fcreate_map16;
  default:
    return 0;
  }
}

static unsigned getNumElements(const Value &V) {
  return cast<FixedVectorType>(V.getType())->getNumElements();
}

static Value *buildVectorFromElements(Type *Ty, ArrayRef<Value *> Elements, Instruction *Before) {
  Function *Map = Intrinsic::getDeclaration(Before->getModule(), getCreateMapIntrinsic(Ty),
                                            {Ty, Ty->getScalarType()});
  return IRBuilder<>(Before).CreateCall(Map, Elements);
}

Value *ZGPUISelPrepare::extract(Value *V, unsigned Index, Instruction *InsertBefore) {
  if (auto *C = dyn_cast<Constant>(V))
    if (Constant *Element = C->getAggregateElement(Index))
      return Element;
  if (isCreateMapCall(V))
    return cast<CallInst>(V)->getArgOperand(Index);
  IRBuilder<> B(InsertBefore);
  Value *New = B.CreateExtractElement(V, B.getInt32(Index), V->getName() + "_" + Twine(Index));
  for (Value *Visited : {New, V}) // V may become a create.map call now, as somebody reads it
    if (auto *I = dyn_cast<Instruction>(Visited))
      WL.push(I);
  return New;
}

void ZGPUISelPrepare::getVectorElements(Elements &L, Value *V, Instruction *InsertBefore) {
  for (unsigned E = 0, N = getNumElements(*V); E != N; ++E)
    L.push_back(extract(V, E, InsertBefore));
}

/// Starts at the last insertion, which is the one that somebody reads.
bool ZGPUISelPrepare::InputVecToChain(InsertElementInst &I) {
  if (!getCreateMapIntrinsic(I.getType()) ||
      all_of(I.users(), [](const User *U) { return isa<InsertElementInst>(U); }))
    return false;
  Elements L(getNumElements(I));
  SmallVector<InsertElementInst *, 16> Chain;
  Value *Base = &I;
  while (auto *Link = dyn_cast<InsertElementInst>(Base)) {
    auto *Index = dyn_cast<ConstantInt>(Link->getOperand(2));
    if (!Index || Index->getValue().uge(L.size()))
      return false;
    Value *&Element = L[Index->getZExtValue()];
    if (Element)
      break; // overwritten later; what is in front of it becomes a vector of its own
    Element = Link->getOperand(1);
    Chain.push_back(Link);
    Base = Link->getOperand(0);
  }
  for (unsigned E = 0; E != L.size(); ++E)
    if (!L[E])
      L[E] = extract(Base, E, &I);

  replaceUses(I, buildVectorFromElements(I.getType(), L, &I));
  for (InsertElementInst *Link : Chain)
    if (Link->use_empty())
      eraseInstruction(*Link);
  return true;
}

bool ZGPUISelPrepare::visitShuffle(ShuffleVectorInst &S) {
  if (!getCreateMapIntrinsic(S.getType()))
    return false;
  const int Width = getNumElements(*S.getOperand(0));
  Elements L;
  for (int Index : S.getShuffleMask()) {
    Index = std::max(Index, 0); // any element will do
    L.push_back(extract(S.getOperand(Index >= Width), Index % Width, &S));
  }
  Value *Sources[] = {S.getOperand(0), S.getOperand(1)};
  replaceUses(S, buildVectorFromElements(S.getType(), L, &S));
  eraseInstruction(S);
  for (Value *Source : Sources)
    if (auto *I = dyn_cast<Instruction>(Source))
      WL.push(I); // perhaps nobody reads it any more
  return true;
}

bool ZGPUISelPrepare::visitVectorSelect(SelectInst &S) {
  if (!getCreateMapIntrinsic(S.getType()))
    return false;
  Elements True, False, L;
  getVectorElements(True, S.getTrueValue(), &S);
  getVectorElements(False, S.getFalseValue(), &S);
  Value *Condition = S.getCondition();
  for (unsigned E = 0; E != True.size(); ++E) {
    Value *One = Condition->getType()->isVectorTy() ? extract(Condition, E, &S) : Condition;
    L.push_back(SelectInst::Create(One, True[E], False[E], S.getName() + "_" + Twine(E), &S, &S));
  }
  replaceUses(S, buildVectorFromElements(S.getType(), L, &S));
  eraseInstruction(S);
  return true;
}

/// A longer one is an array in registers. Its elements would live on beside the array that a branch
/// changes, and be copied there and back in each round.
bool ZGPUISelPrepare::visitVectorPHI(PHINode &P) {
  constexpr unsigned MaxElements = 4;
  if (!getCreateMapIntrinsic(P.getType()) || getNumElements(P) > MaxElements)
    return false;
  scalarizeVectorPHI(P);
  return true;
}

void ZGPUISelPrepare::scalarizeVectorPHI(PHINode &P) {
  Elements Scalars;
  for (unsigned E = 0, N = getNumElements(P); E != N; ++E)
    Scalars.push_back(PHINode::Create(P.getType()->getScalarType(), P.getNumIncomingValues(),
                                      P.getName() + "_" + Twine(E), &P));
  DenseMap<BasicBlock *, Elements> Known; // a switch can come from one block several times
  for (unsigned In = 0; In != P.getNumIncomingValues(); ++In) {
    BasicBlock *From = P.getIncomingBlock(In);
    Elements &L = Known[From];
    if (L.empty())
      getVectorElements(L, P.getIncomingValue(In), From->getTerminator());
    for (unsigned E = 0; E != L.size(); ++E)
      cast<PHINode>(Scalars[E])->addIncoming(L[E], From);
    if (auto *I = dyn_cast<Instruction>(P.getIncomingValue(In)); I && I != &P)
      WL.push(I);
  }
  Instruction *Before = P.getParent()->getFirstNonPHI();
  replaceUses(P, buildVectorFromElements(P.getType(), Scalars, Before));
  eraseInstruction(P);
}

bool ZGPUISelPrepare::visitExtract(ExtractElementInst &X) {
  auto *Index = dyn_cast<ConstantInt>(X.getIndexOperand());
  auto *Map = dyn_cast<CallInst>(X.getVectorOperand());
  if (!Index || !Map || !isCreateMapCall(Map) || Index->getValue().uge(Map->arg_size()))
    return false;
  Value *Element = Map->getArgOperand(Index->getZExtValue());
  if (Element->getType() != X.getType() || Element == &X)
    return false;
  replaceUses(X, Element);
  eraseInstruction(X);
  WL.push(Map); // perhaps nobody reads it any more
  return true;
}

bool ZGPUISelPrepare::visitCreateMap(CallInst &K) {
  SmallVector<Constant *, 16> Constants;
  for (Value *Argument : K.args())
    if (auto *C = dyn_cast<Constant>(Argument))
      Constants.push_back(C);
  if (Constants.size() != K.arg_size() || Constants.size() != getNumElements(K)) {
    noteRematCandidate(K);
    return false;
  }
  replaceUses(K, ConstantVector::get(Constants));
  eraseInstruction(K);
  return true;
}

} // namespace zgpu
