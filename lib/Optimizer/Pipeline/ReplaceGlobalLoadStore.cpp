//===- ReplaceGlobalLoadStore.cpp - Globals become locals -----------------===//
//
// Front ends keep the variables of a shader in globals of the module. All its functions
// are inlined by now, so such a global is a local of `main`, and LLVM's passes are better
// at those:
//
//   @colour = global <4 x float> zeroinitializer
//   store <4 x float> %c, <4 x float>* @colour
// =>
//   %slot = alloca <4 x float>
//   store <4 x float> zeroinitializer, <4 x float>* %slot
//   store <4 x float> %c, <4 x float>* %slot
//
// These globals stay as they are:
//   1. those without uses, outside of private memory, or for resources;
//   2. those whose elements go to `llvm.zgpu.set.mesh.attr`;
//   3. those that another function uses, too, or the initial value of another global;
//   4. what says whether a pixel is a helper, until dropped pixels have been looked after.
// Calls of intrinsics, which read and write registers by a global's name, keep the name, also
// with the place of an element.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/PassTuning.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/ConstantExpressions.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ValueHandle.h"

using namespace llvm;

namespace zgpu {

namespace {

class ReplaceGlobalLoadStore : public ModulePass {
public:
  static char ID;
  explicit ReplaceGlobalLoadStore(bool KeepsHelperFlag = false)
      : ModulePass(ID), KeepsHelperFlag(KeepsHelperFlag) {}
  StringRef getPassName() const override { return "Replace global load/store BC instructions"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnModule(Module &M) override;

private:
  bool replace(GlobalVariable &G, bool KeepsOwnAddresses);
  void storeInitializer(Value *Pointer, Constant *Value);

  const bool KeepsHelperFlag;
  Function *Entry = nullptr;
  Instruction *InsertPoint = nullptr; ///< slots and their first values go before it
};

} // namespace

/// Does a call use the memory behind the global, not its name?
static bool accessesMemory(const CallInst &Call) {
  const Function *Callee = Call.getCalledFunction();
  return !Callee || !Callee->isIntrinsic() || isa<MemIntrinsic>(Call) ||
         Call.isLifetimeStartOrEnd();
}

/// Is the address only part of a name: the place in a global that an intrinsic reads or writes?
static bool isNameOnly(const Instruction &Address) {
  return isa<GetElementPtrInst, BitCastInst>(Address) && !Address.use_empty() &&
         all_of(Address.users(), [](const User *Reader) {
           auto *Call = dyn_cast<CallInst>(Reader);
           return Call ? !accessesMemory(*Call) : isNameOnly(*cast<Instruction>(Reader));
         });
}

/// The first instruction of F's entry that can use the memory behind a global.
static Instruction *findInsertPoint(Function &F) {
  for (Instruction &I : F.getEntryBlock())
    if (auto *Call = dyn_cast<CallInst>(&I); !Call || accessesMemory(*Call))
      return &I;
  return nullptr;
}

static Function *findEntry(Module &M) {
  if (Function *Main = M.getFunction(ModuleName::Main); Main && !Main->isDeclaration())
    return Main;
  for (Function &F : M)
    if (!F.isDeclaration())
      return &F;
  return nullptr;
}

void ReplaceGlobalLoadStore::storeInitializer(Value *Pointer, Constant *Value) {
  Type *Ty = Value->getType();
  if (isa<UndefValue>(Value))
    return;
  IRBuilder<> Builder(InsertPoint);
  if (!Ty->isAggregateType()) {
    Builder.CreateStore(Value, Pointer);
    return;
  }
  // A store for each element of a large array would take the compiler minutes.
  constexpr uint64_t MostBytesOfStores = 4096;
  const DataLayout &Layout = InsertPoint->getModule()->getDataLayout();
  const uint64_t Bytes = Layout.getTypeAllocSize(Ty);
  if (Value->isNullValue() && Bytes > MostBytesOfStores) {
    Builder.CreateMemSet(Pointer, Builder.getInt8(0), Bytes, Layout.getABITypeAlign(Ty));
    return;
  }
  const uint64_t Count =
      Ty->isArrayTy() ? Ty->getArrayNumElements() : uint64_t(Ty->getStructNumElements());
  for (uint64_t I = 0; I != Count; ++I)
    storeInitializer(Builder.CreateConstInBoundsGEP2_32(Ty, Pointer, 0, I),
                     Value->getAggregateElement(I));
}

/// Whether an output of a mesh shader is written there; the call names the variable.
static bool isMeshOutputAddress(const Instruction &Address) {
  return any_of(Address.users(), [](const User *Reader) {
    if (isa<GetElementPtrInst, BitCastInst>(Reader))
      return isMeshOutputAddress(*cast<Instruction>(Reader));
    auto *Call = dyn_cast<CallInst>(Reader);
    return Call && getIntrinsicID(Call) == Intrinsic::zgpu_set_mesh_attr;
  });
}

bool ReplaceGlobalLoadStore::replace(GlobalVariable &G, bool KeepsOwnAddresses) {
  const bool IsArray = G.getValueType()->isArrayTy();
  SmallVector<Use *, 16> Uses;
  SmallVector<Instruction *, 8> Elements; // accesses that get an address of their own
  bool HoldsConstants = true;
  for (Use &U : G.uses()) {
    auto *User = cast<Instruction>(U.getUser());
    if (auto *Call = dyn_cast<CallInst>(User); Call && !accessesMemory(*Call))
      continue;
    if (isNameOnly(*User) || (KeepsOwnAddresses && isa<BitCastInst>(User)))
      continue;
    if (User->getFunction() != Entry)
      return false;
    Uses.push_back(&U);
    if (auto *Store = dyn_cast<StoreInst>(User))
      HoldsConstants &= isa<Constant>(Store->getValueOperand());
    auto *Address = dyn_cast<GetElementPtrInst>(User);
    if (!Address)
      continue;
    if (isMeshOutputAddress(*Address))
      return false;
    for (llvm::User *Reader : User->users()) {
      if (auto *Store = dyn_cast<StoreInst>(Reader))
        HoldsConstants &= isa<Constant>(Store->getValueOperand());
      if (KeepsOwnAddresses && IsArray && isa<LoadInst, StoreInst>(Reader))
        Elements.push_back(cast<Instruction>(Reader));
    }
  }
  if (Uses.empty())
    return false;

  if (G.getValueType()->isAggregateType())
    setScalarReplHasAggregateAlloca(*G.getParent(), 1);
  auto *Slot = new AllocaInst(G.getValueType(), 0, "", InsertPoint);
  Slot->setAlignment(std::max(Slot->getAlign(), G.getAlign().valueOrOne()));
  if (G.hasInitializer())
    storeInitializer(Slot, G.getInitializer());
  for (Use *U : Uses)
    U->set(Slot);
  for (Instruction *Access : Elements) {
    Use &Pointer = Access->getOperandUse(isa<StoreInst>(Access) ? 1 : 0);
    Instruction *Address = cast<Instruction>(Pointer.get())->clone();
    Address->insertBefore(Access);
    Pointer.set(Address);
  }
  if (HoldsConstants) {
    LLVMContext &Context = G.getContext();
    auto *One = ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), 1));
    Slot->setMetadata("SROA_IsConstant", MDNode::get(Context, One));
  }
  return true;
}

bool ReplaceGlobalLoadStore::runOnModule(Module &M) {
  Entry = findEntry(M);
  if (!Entry)
    return false;

  DenseMap<const GlobalVariable *, uint32_t> Categories;
  if (const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsConst))
    for (const MDNode *Node : List->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      if (Info.Category == LGT_SAMPLER || Info.Category == LGT_TEXTURE ||
          Info.Category == LGT_CONST_27 || Info.Category == LGT_ACCELERATION_STRUCTURE)
        Categories.insert({Info.Var, Info.Category});
    }

  SmallVector<std::pair<GlobalVariable *, bool>, 16> Candidates;
  for (GlobalVariable &G : M.globals()) {
    if (G.use_empty() || G.getAddressSpace() != 0 ||
        (KeepsHelperFlag && G.getName() == ModuleName::IsHelperInvocation))
      continue;
    auto Category = Categories.find(&G);
    const bool IsResource = Category != Categories.end();
    if ((!IsResource || Category->second == LGT_ACCELERATION_STRUCTURE) &&
        materializeConstantUsers(G))
      Candidates.push_back({&G, IsResource});
  }
  InsertPoint = findInsertPoint(*Entry); // now also before what was a constant expression
  bool Changed = false;
  for (auto [G, IsResource] : Candidates)
    Changed |= replace(*G, /*KeepsOwnAddresses=*/IsResource);
  return Changed;
}

char ReplaceGlobalLoadStore::ID = 0;
static PassEntry<ReplaceGlobalLoadStore>
    Entry("ReplaceGlobalLoadStore", "RODeza - replace global load/store BC instructions");

ModulePass *createReplaceGlobalLoadStorePass(bool KeepsHelperFlag) {
  return new ReplaceGlobalLoadStore(KeepsHelperFlag);
}

} // namespace zgpu
