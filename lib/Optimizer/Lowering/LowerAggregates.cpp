//===- LowerAggregates.cpp - No value is a structure or an array ----------===//
//
// Front ends load and store whole structures and arrays. The GPU has registers for
// scalars and vectors, and LLVM's passes see through memory only where accesses have
// such types. So each aggregate is taken apart, where it stands:
//
//   %v = load { float, i32 }, { float, i32 }* %p
//   %x = extractvalue { float, i32 } %v, 0
// =>
//   %0 = getelementptr inbounds { float, i32 }, { float, i32 }* %p, i32 0, i32 0
//   %x = load float, float* %0
//
// PHIs and selects of aggregates are split in the same way. Structures whose name begins
// with $ are addresses of resources and stay whole.
//
//===----------------------------------------------------------------------===//

#include "Foundation/KeptWork.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Lowering/Passes.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

static bool isAggregateToLower(Type *T) {
  auto *Struct = dyn_cast<StructType>(T);
  return T->isArrayTy() || (Struct && !(Struct->hasName() && Struct->getName().startswith("$")));
}

/// How many scalars, vectors and pointers a type has.
static uint64_t countLeaves(Type *T) {
  if (!isAggregateToLower(T))
    return 1;
  if (auto *Array = dyn_cast<ArrayType>(T))
    return Array->getNumElements() * countLeaves(Array->getElementType());
  uint64_t Count = 0;
  for (Type *Field : cast<StructType>(T)->elements())
    Count += countLeaves(Field);
  return Count;
}

namespace {

class LowerAggregates : public FunctionPass {
public:
  static char ID;
  LowerAggregates() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower Aggregates Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  using Leaves = SmallVector<Value *, 8>;

  const Leaves &split(Value *V);
  Leaves takeParts(Value *V);
  void appendLeaves(Value *V, IRBuilder<> &Builder, Leaves &Parts);
  void appendConstants(Constant *C, Leaves &Parts);
  void load(Value *Pointer, Type *T, LoadInst &Load, Align Alignment, IRBuilder<> &Builder,
            Leaves &Parts);
  void store(Value *Pointer, Type *T, StoreInst &Store, Align Alignment, IRBuilder<> &Builder,
             ArrayRef<Value *> &Parts);
  Value *rebuild(Type *T, ArrayRef<Value *> &Parts, IRBuilder<> &Builder);
  bool lower(Instruction &I);

  /// What each aggregate value consists of. Values of instructions are entered in the order in
  /// which they are computed; PHIs first, without their operands.
  DenseMap<Value *, Leaves> PartsOf;
  SmallVector<PHINode *, 8> Phis;
  SmallVector<Instruction *, 16> Dead;
};

} // namespace

/// Where the part of T at Indices begins among its leaves.
static uint64_t getFirstLeaf(Type *T, ArrayRef<unsigned> Indices, Type *&Part) {
  uint64_t First = 0;
  for (unsigned Index : Indices) {
    if (auto *Array = dyn_cast<ArrayType>(T)) {
      First += Index * countLeaves(Array->getElementType());
      T = Array->getElementType();
      continue;
    }
    for (unsigned I = 0; I != Index; ++I)
      First += countLeaves(cast<StructType>(T)->getElementType(I));
    T = cast<StructType>(T)->getElementType(Index);
  }
  Part = T;
  return First;
}

static Type *getElement(Type *T, uint64_t I) {
  return T->isArrayTy() ? T->getArrayElementType() : T->getStructElementType(I);
}

static uint64_t getNumElements(Type *T) {
  return T->isArrayTy() ? T->getArrayNumElements() : T->getStructNumElements();
}

void LowerAggregates::appendConstants(Constant *C, Leaves &Parts) {
  if (!isAggregateToLower(C->getType())) {
    Parts.push_back(C);
    return;
  }
  for (uint64_t I = 0, E = getNumElements(C->getType()); I != E; ++I)
    appendConstants(C->getAggregateElement(I), Parts);
}

/// Takes a value apart that no instruction of this pass has made: an argument or a call's result.
void LowerAggregates::appendLeaves(Value *V, IRBuilder<> &Builder, Leaves &Parts) {
  if (!isAggregateToLower(V->getType())) {
    Parts.push_back(V);
    return;
  }
  for (uint64_t I = 0, E = getNumElements(V->getType()); I != E; ++I)
    appendLeaves(Builder.CreateExtractValue(V, I), Builder, Parts);
}

const LowerAggregates::Leaves &LowerAggregates::split(Value *V) {
  auto Known = PartsOf.find(V);
  if (Known != PartsOf.end())
    return Known->second;
  Leaves Parts;
  if (auto *C = dyn_cast<Constant>(V); C && !isa<ConstantExpr>(C)) {
    appendConstants(C, Parts);
  } else {
    auto *I = dyn_cast<Instruction>(V);
    BasicBlock &Entry = I ? *I->getParent() : cast<Argument>(V)->getParent()->getEntryBlock();
    IRBuilder<> Builder(&Entry, !I                ? Entry.getFirstInsertionPt()
                                : isa<PHINode>(I) ? Entry.getFirstInsertionPt()
                                                  : std::next(I->getIterator()));
    appendLeaves(V, Builder, Parts);
  }
  return PartsOf[V] = std::move(Parts);
}

/// The parts of V for a value that differs in one of them. An array that is filled element by
/// element has as many values as elements, and all but the last are read once: so they hand on one
/// list.
LowerAggregates::Leaves LowerAggregates::takeParts(Value *V) {
  const Leaves &Parts = split(V);
  if (!isa<Instruction>(V) || isa<PHINode>(V) || !V->hasOneUse())
    return Parts;
  return std::move(PartsOf[V]);
}

void LowerAggregates::load(Value *Pointer, Type *T, LoadInst &Load, Align Alignment,
                           IRBuilder<> &Builder, Leaves &Parts) {
  if (!isAggregateToLower(T)) {
    Parts.push_back(Builder.CreateAlignedLoad(T, Pointer, Alignment, Load.isVolatile()));
    return;
  }
  const DataLayout &DL = Load.getModule()->getDataLayout();
  for (uint64_t I = 0, E = getNumElements(T); I != E; ++I) {
    Value *Element = Builder.CreateConstInBoundsGEP2_32(T, Pointer, 0, I);
    const uint64_t Offset = T->isArrayTy()
                                ? I * DL.getTypeAllocSize(T->getArrayElementType())
                                : DL.getStructLayout(cast<StructType>(T))->getElementOffset(I);
    load(Element, getElement(T, I), Load, commonAlignment(Alignment, Offset), Builder, Parts);
  }
}

void LowerAggregates::store(Value *Pointer, Type *T, StoreInst &Store, Align Alignment,
                            IRBuilder<> &Builder, ArrayRef<Value *> &Parts) {
  if (!isAggregateToLower(T)) {
    if (!isa<UndefValue>(Parts.front()) || Store.isVolatile())
      Builder.CreateAlignedStore(Parts.front(), Pointer, Alignment, Store.isVolatile());
    Parts = Parts.drop_front();
    return;
  }
  const DataLayout &DL = Store.getModule()->getDataLayout();
  for (uint64_t I = 0, E = getNumElements(T); I != E; ++I) {
    Value *Element = Builder.CreateConstInBoundsGEP2_32(T, Pointer, 0, I);
    const uint64_t Offset = T->isArrayTy()
                                ? I * DL.getTypeAllocSize(T->getArrayElementType())
                                : DL.getStructLayout(cast<StructType>(T))->getElementOffset(I);
    store(Element, getElement(T, I), Store, commonAlignment(Alignment, Offset), Builder, Parts);
  }
}

Value *LowerAggregates::rebuild(Type *T, ArrayRef<Value *> &Parts, IRBuilder<> &Builder) {
  if (!isAggregateToLower(T)) {
    Value *Part = Parts.front();
    Parts = Parts.drop_front();
    return Part;
  }
  Value *Whole = UndefValue::get(T);
  for (uint64_t I = 0, E = getNumElements(T); I != E; ++I)
    Whole = Builder.CreateInsertValue(Whole, rebuild(getElement(T, I), Parts, Builder), I);
  return Whole;
}

/// Replaces I by instructions on the parts of its operands. Returns false when I has nothing to do
/// with aggregates, or must keep them: calls and returns.
bool LowerAggregates::lower(Instruction &I) {
  IRBuilder<> Builder(&I);
  if (auto *Store = dyn_cast<StoreInst>(&I)) {
    Type *T = Store->getValueOperand()->getType();
    if (!isAggregateToLower(T))
      return false;
    Leaves Copy = split(Store->getValueOperand());
    ArrayRef<Value *> Parts = Copy;
    store(Store->getPointerOperand(), T, *Store, Store->getAlign(), Builder, Parts);
    Dead.push_back(&I);
    return true;
  }
  if (auto *Extract = dyn_cast<ExtractValueInst>(&I)) {
    Value *Whole = Extract->getAggregateOperand();
    if (!isAggregateToLower(Whole->getType()) || !PartsOf.count(Whole))
      return false; // the result of a call is taken apart by such instructions
    Type *Part;
    const uint64_t First = getFirstLeaf(Whole->getType(), Extract->getIndices(), Part);
    ArrayRef<Value *> Parts = ArrayRef<Value *>(PartsOf[Whole]).slice(First, countLeaves(Part));
    if (isAggregateToLower(Part))
      PartsOf[&I] = Leaves(Parts.begin(), Parts.end());
    else
      I.replaceAllUsesWith(Parts.front());
    Dead.push_back(&I);
    return true;
  }

  if (!isAggregateToLower(I.getType()))
    return false;
  Leaves Parts;
  if (auto *Load = dyn_cast<LoadInst>(&I)) {
    load(Load->getPointerOperand(), I.getType(), *Load, Load->getAlign(), Builder, Parts);
  } else if (auto *Insert = dyn_cast<InsertValueInst>(&I)) {
    Parts = takeParts(Insert->getAggregateOperand());
    Type *Part;
    const uint64_t First = getFirstLeaf(I.getType(), Insert->getIndices(), Part);
    Value *New = Insert->getInsertedValueOperand();
    if (isAggregateToLower(Part))
      copy(split(New), Parts.begin() + First);
    else
      Parts[First] = New;
  } else if (auto *Select = dyn_cast<SelectInst>(&I)) {
    const Leaves True = split(Select->getTrueValue()), False = split(Select->getFalseValue());
    for (auto [A, B] : zip(True, False))
      Parts.push_back(Builder.CreateSelect(Select->getCondition(), A, B));
  } else if (auto *Freeze = dyn_cast<FreezeInst>(&I)) {
    for (Value *Part : Leaves(split(Freeze->getOperand(0))))
      Parts.push_back(Builder.CreateFreeze(Part));
  } else {
    return false;
  }
  PartsOf[&I] = std::move(Parts);
  Dead.push_back(&I);
  return true;
}

bool LowerAggregates::runOnFunction(Function &F) {
  auto HasAggregates = [](Instruction &I) {
    return isAggregateToLower(I.getType()) ||
           (isa<StoreInst>(I) && isAggregateToLower(I.getOperand(0)->getType()));
  };
  if (none_of(F, [&](BasicBlock &B) { return any_of(B, HasAggregates); }))
    return false;

  // Values are met before their uses, but for those of PHIs.
  ReversePostOrderTraversal<Function *> Order(&F);
  for (BasicBlock *Block : Order)
    for (PHINode &Phi : Block->phis()) {
      if (!isAggregateToLower(Phi.getType()))
        continue;
      IRBuilder<> Builder(&Phi);
      SmallVector<Type *, 8> Types;
      Leaves Undefined;
      appendConstants(UndefValue::get(Phi.getType()), Undefined);
      Leaves Parts;
      for (Value *Part : Undefined)
        Parts.push_back(Builder.CreatePHI(Part->getType(), Phi.getNumIncomingValues()));
      PartsOf[&Phi] = std::move(Parts);
      Phis.push_back(&Phi);
    }
  for (BasicBlock *Block : Order)
    for (Instruction &I : make_early_inc_range(*Block))
      lower(I);
  for (PHINode *Phi : Phis)
    for (unsigned I = 0; I != Phi->getNumIncomingValues(); ++I) {
      const Leaves From = split(Phi->getIncomingValue(I));
      for (auto [Part, Value] : zip(PartsOf[Phi], From))
        cast<PHINode>(Part)->addIncoming(Value, Phi->getIncomingBlock(I));
    }
  Dead.append(Phis.begin(), Phis.end());

  // Who still needs a whole value, a call or a return, gets it put together again.
  const SmallPtrSet<const User *, 16> IsDead(Dead.begin(), Dead.end());
  for (Instruction *I : Dead) {
    if (!isAggregateToLower(I->getType()))
      continue;
    const bool IsNeeded = any_of(I->users(), [&](User *U) { return !IsDead.count(U); });
    if (!IsNeeded)
      continue;
    IRBuilder<> Builder(I->getParent(),
                        isa<PHINode>(I) ? I->getParent()->getFirstInsertionPt() : I->getIterator());
    ArrayRef<Value *> Parts = PartsOf[I];
    I->replaceAllUsesWith(rebuild(I->getType(), Parts, Builder));
  }
  for (Instruction *I : Dead)
    I->dropAllReferences();
  for (Instruction *I : Dead)
    I->eraseFromParent();
  release(PartsOf);
  Phis.clear();
  Dead.clear();
  return true;
}

char LowerAggregates::ID = 0;
static PassEntry<LowerAggregates> Entry("lower-aggregates", "Lower Aggregates Pass");

FunctionPass *createLowerAggregatesPass() { return new LowerAggregates(); }

} // namespace zgpu
