//===- SplitTableLoads.cpp - One table for each load ----------------------===//
//
// LLVM's combiner turns `c ? A[i] : B[j]` into one load whose address is chosen. Tables
// of constants have no addresses here, so each load must know its table:
//
//   %p = select i1 %c, &A[i], &B[j]         =>   %x = load A[c ? i : 0]
//   %r = load float, float* %p                   %y = load B[c ? 0 : j]
//                                                %r = select i1 %c, float %x, float %y
//
// Where blocks meet, each of them loads its own value:
//
//   %p = phi float* [&A[i], %left], [&B[j], %right]   =>   %r = phi float [%x, %left],
//   %r = load float, float* %p                                           [%y, %right]
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Backend/Preparation/TableAddresses.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Operator.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

namespace {

class SplitTableLoads : public FunctionPass {
public:
  static char ID;
  SplitTableLoads() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override;

private:
  bool mustSplit(const LoadInst &Load);
  bool canLoadBefore(const PHINode &Phi);
  void loadBefore(LoadInst &Load, PHINode &Phi);
  void loadFromEach(LoadInst &Load);
  Value *getAddressIn(Value &Object, LoadInst &Load);
  Value *comesFrom(Value *V, Value *Object);
  void replace(LoadInst &Load, Value *New);
  void eraseDead();

  TableAddresses Addresses;
  SmallVector<LoadInst *, 32> Worklist;
  /// For each address and object, whether the one leads into the other.
  DenseMap<std::pair<Value *, Value *>, Value *> Tests;
  SmallVector<LoadInst *, 32> Replaced;
};

} // namespace

static bool isConstantTable(const Value *V) {
  auto *G = dyn_cast<GlobalVariable>(V);
  return G && (G->isConstant() || G->getAddressSpace() == AddressSpace::Constant);
}

/// Is the object there whenever the function runs?
static bool isAlwaysThere(const Value *V) {
  auto *Slot = dyn_cast<AllocaInst>(V);
  return isa<GlobalVariable>(V) || (Slot && Slot->isStaticAlloca());
}

bool SplitTableLoads::mustSplit(const LoadInst &Load) {
  if (!Load.isSimple() ||
      getChoices(Addresses.getBase(const_cast<Value *>(Load.getPointerOperand()))).empty())
    return false;
  const auto &Objects = Addresses.getObjects(const_cast<Value *>(Load.getPointerOperand()));
  return Objects.size() > 1 && any_of(Objects, isConstantTable) && all_of(Objects, isAlwaysThere);
}

/// Tables don't change, so they can be read earlier; but a PHI that depends on itself would be read
/// again and again.
bool SplitTableLoads::canLoadBefore(const PHINode &Phi) {
  if (!all_of(Addresses.getObjects(const_cast<PHINode *>(&Phi)), isConstantTable))
    return false;
  SmallSetVector<Value *, 8> Seen;
  for (Value *In : Phi.incoming_values())
    Seen.insert(Addresses.getBase(In));
  for (unsigned I = 0; I != Seen.size(); ++I) {
    if (Seen[I] == &Phi)
      return false;
    for (Value *Choice : getChoices(Seen[I]))
      Seen.insert(Addresses.getBase(Choice));
  }
  return true;
}

void SplitTableLoads::replace(LoadInst &Load, Value *New) {
  New->takeName(&Load);
  Load.replaceAllUsesWith(New);
  Replaced.push_back(&Load);
}

/// An address that nobody reads would still look like one that is needed.
void SplitTableLoads::eraseDead() {
  SmallVector<WeakTrackingVH, 32> Pointers, Bases;
  for (LoadInst *Load : Replaced) {
    Pointers.push_back(Load->getPointerOperand());
    Bases.push_back(Addresses.getBase(Load->getPointerOperand()));
    Load->eraseFromParent();
  }
  Replaced.clear();
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Pointers);
  for (WeakTrackingVH &Base : Bases)
    if (auto *Phi = dyn_cast_or_null<PHINode>(Base))
      RecursivelyDeleteDeadPHINode(Phi); // one that only depends on itself
}

void SplitTableLoads::loadBefore(LoadInst &Load, PHINode &Phi) {
  auto *Result = PHINode::Create(Load.getType(), Phi.getNumIncomingValues(), "", &Phi);
  DenseMap<BasicBlock *, LoadInst *> LoadOfBlock; // a switch can come from one block twice
  for (unsigned I = 0; I != Phi.getNumIncomingValues(); ++I) {
    BasicBlock *From = Phi.getIncomingBlock(I);
    LoadInst *&New = LoadOfBlock[From];
    if (!New) {
      New = cast<LoadInst>(Load.clone());
      New->setOperand(0, Phi.getIncomingValue(I));
      New->insertBefore(From->getTerminator());
      Worklist.push_back(New);
    }
    Result->addIncoming(New, From);
  }
  replace(Load, Result);
}

/// What Load reads when its address leads into Object, and the start of Object otherwise.
Value *SplitTableLoads::getAddressIn(Value &Object, LoadInst &Load) {
  const DataLayout &DL = Load.getModule()->getDataLayout();
  Type *Scalar = Load.getType()->getScalarType();
  const unsigned Space = Load.getPointerAddressSpace();
  Value *Index =
      Addresses.getIndex(Load.getPointerOperand(), &Object, DL.getTypeAllocSize(Scalar), DL);
  IRBuilder<> B(&Load);
  Value *Start = B.CreateBitCast(&Object, Scalar->getPointerTo(Space));
  return B.CreateBitCast(B.CreateGEP(Scalar, Start, Index), Load.getPointerOperandType());
}

/// Whether V leads into Object.
Value *SplitTableLoads::comesFrom(Value *V, Value *Object) {
  V = Addresses.getBase(V);
  Type *BoolTy = Type::getInt1Ty(V->getContext());
  const auto &Objects = Addresses.getObjects(V);
  if (Objects.size() == 1 || !is_contained(Objects, Object))
    return ConstantInt::get(BoolTy, is_contained(Objects, Object));
  Value *&Known = Tests[{V, Object}];
  if (Known)
    return Known;
  if (auto *Select = dyn_cast<SelectInst>(V)) {
    Value *True = comesFrom(Select->getTrueValue(), Object);
    Value *False = comesFrom(Select->getFalseValue(), Object);
    if (True == ConstantInt::getTrue(BoolTy) && False == ConstantInt::getFalse(BoolTy))
      return Tests[{V, Object}] = Select->getCondition();
    return Tests[{V, Object}] = SelectInst::Create(Select->getCondition(), True, False, "", Select);
  }
  auto *Phi = cast<PHINode>(V);
  auto *Test = PHINode::Create(BoolTy, Phi->getNumIncomingValues(), "", Phi);
  Known = Test;
  for (unsigned I = 0; I != Phi->getNumIncomingValues(); ++I)
    Test->addIncoming(comesFrom(Phi->getIncomingValue(I), Object), Phi->getIncomingBlock(I));
  return Test;
}

void SplitTableLoads::loadFromEach(LoadInst &Load) {
  Value *Address = Load.getPointerOperand(), *Result = nullptr;
  const TableAddresses::Objects Objects = Addresses.getObjects(Address);
  for (Value *Object : reverse(Objects)) {
    auto *New = cast<LoadInst>(Load.clone());
    New->setOperand(0, getAddressIn(*Object, Load));
    New->insertBefore(&Load);
    Result = Result ? SelectInst::Create(comesFrom(Address, Object), New, Result, "", &Load)
                    : static_cast<Value *>(New);
  }
  replace(Load, Result);
}

bool SplitTableLoads::runOnFunction(Function &F) {
  Addresses = TableAddresses();
  Tests.clear();
  for (Instruction &I : instructions(F))
    if (auto *Load = dyn_cast<LoadInst>(&I))
      Worklist.push_back(Load);
  bool Changed = false;
  while (!Worklist.empty()) {
    LoadInst &Load = *Worklist.pop_back_val();
    if (!mustSplit(Load))
      continue;
    Changed = true;
    auto *Phi = dyn_cast<PHINode>(Load.getPointerOperand());
    if (Phi && canLoadBefore(*Phi))
      loadBefore(Load, *Phi);
    else
      loadFromEach(Load);
  }
  eraseDead();
  return Changed;
}

char SplitTableLoads::ID = 0;

static PassEntry<SplitTableLoads> Entry("SplitTableLoads",
                                        "Give each load a constant table of its own");

FunctionPass *createSplitTableLoads() { return new SplitTableLoads; }

} // namespace zgpu
