//===- CarriedElements.cpp - Elements stay in registers during a loop -----===//
//
//   for (i = 0; i < n; ++i) {              x = a[0]; y = a[1];
//     a[0] += f(i);                        for (i = 0; i < n; ++i) {
//     a[1] += g(i);                  =>      x += f(i);
//   }                                        y += g(i);
//                                          }
//                                          a[0] = x; a[1] = y;
//
// An array that the shader reaches by computed indices may lie in memory. Loops that know all their
// indices needn't go there in each round. Most of them know these since a loop inside was unrolled,
// which is too late for LLVM's LICM.
//
// An array gets registers for a loop when
//
// 1. all accesses in the loop have constant places, which are the same ones or apart,
// 2. nobody else has its address, and the loop calls none of the shader's functions,
// 3. it takes no more registers than a few waves can have.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Meetings.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/SSAUpdater.h"

using namespace llvm;

namespace zgpu {

/// For all arrays and all loops of a nest together.
static constexpr uint64_t MostBytes = 512;

namespace {

struct ElementAccess {
  Instruction *I; ///< a load or store
  Optional<int64_t> Place;

  Type *getType() const { return getLoadStoreType(I); }
};

class CarriedElements : public FunctionPass {
public:
  static char ID;
  CarriedElements() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  bool maySpend(Loop &L, uint64_t Bytes);
  bool carry(Loop &L, AllocaInst &Array, ArrayRef<ElementAccess> Accesses);
  bool carryInside(Loop &L, AllocaInst &Array, ArrayRef<ElementAccess> Accesses);

  /// What is left for a nest of loops, by the outermost one; nothing for one that calls functions.
  DenseMap<const Loop *, uint64_t> BytesLeft;
};

/// Puts the values of one place into registers.
class PlacePromoter : public LoadAndStorePromoter {
public:
  PlacePromoter(ArrayRef<const Instruction *> Accesses, SSAUpdater &Values,
                ArrayRef<BasicBlock *> Exits, Value &Address, Align Alignment, bool IsWritten)
      : LoadAndStorePromoter(Accesses, Values), Values(Values), Exits(Exits), Address(Address),
        Alignment(Alignment), IsWritten(IsWritten) {}

  void doExtraRewritesBeforeFinalDeletion() override {
    if (IsWritten)
      for (BasicBlock *Exit : Exits)
        new StoreInst(Values.GetValueInMiddleOfBlock(Exit), &Address, /*isVolatile=*/false,
                      Alignment, &*Exit->getFirstInsertionPt());
  }

private:
  SSAUpdater &Values;
  ArrayRef<BasicBlock *> Exits;
  Value &Address;
  const Align Alignment;
  const bool IsWritten;
};

} // namespace

static Loop *getOutermost(Loop *L) {
  while (Loop *Around = L->getParentLoop())
    L = Around;
  return L;
}

/// All loads and stores of an array; none when its address goes elsewhere.
static SmallVector<ElementAccess, 32> findAccesses(AllocaInst &Array) {
  const DataLayout &DL = Array.getModule()->getDataLayout();
  SmallVector<ElementAccess, 32> Accesses;
  SmallVector<std::pair<Value *, Optional<int64_t>>, 16> Addresses = {{&Array, 0}};
  while (!Addresses.empty()) {
    const auto [Address, Place] = Addresses.pop_back_val();
    for (User *U : Address->users()) {
      auto *I = dyn_cast<Instruction>(U);
      if (!I)
        return {};
      if (getLoadStorePointerOperand(I) == Address) {
        const bool IsValue = isa<StoreInst>(I) && I->getOperand(0) == Address;
        if (IsValue || I->isVolatile() || I->isAtomic())
          return {};
        Accesses.push_back({I, Place});
      } else if (auto *Element = dyn_cast<GetElementPtrInst>(I)) {
        APInt Offset(DL.getIndexTypeSizeInBits(Element->getType()), 0);
        const bool IsKnown = Place && Element->accumulateConstantOffset(DL, Offset);
        Addresses.push_back(
            {I, IsKnown ? Optional<int64_t>(*Place + Offset.getSExtValue()) : None});
      } else if (isa<BitCastInst>(I)) {
        Addresses.push_back({I, Place});
      } else if (!I->isLifetimeStartOrEnd()) {
        return {};
      }
    }
  }
  return Accesses;
}

/// The accesses by their places. None when one of them may go anywhere, or two overlap.
static MapVector<int64_t, SmallVector<Instruction *, 4>>
groupByPlace(ArrayRef<ElementAccess> Accesses) {
  MapVector<int64_t, SmallVector<Instruction *, 4>> Groups;
  for (const ElementAccess &Access : Accesses) {
    if (!Access.Place)
      return {};
    auto &Group = Groups[*Access.Place];
    if (!Group.empty() && getLoadStoreType(Group.front()) != Access.getType())
      return {};
    Group.push_back(Access.I);
  }
  SmallVector<std::pair<int64_t, int64_t>, 16> Ranges;
  for (const auto &[Place, Group] : Groups) {
    const DataLayout &DL = Group.front()->getModule()->getDataLayout();
    Ranges.push_back({Place, Place + DL.getTypeStoreSize(getLoadStoreType(Group.front()))});
  }
  llvm::sort(Ranges);
  for (unsigned I = 1; I < Ranges.size(); ++I)
    if (Ranges[I].first < Ranges[I - 1].second)
      return {};
  return Groups;
}

bool CarriedElements::maySpend(Loop &L, uint64_t Bytes) {
  const Loop *Nest = getOutermost(&L);
  const auto [Left, IsNew] = BytesLeft.insert({Nest, MostBytes});
  if (IsNew &&
      any_of(Nest->blocks(), [](const BasicBlock *Block) { return any_of(*Block, callsFunction); }))
    Left->second = 0;
  if (Bytes > Left->second)
    return false;
  Left->second -= Bytes;
  return true;
}

/// Accesses: those in L.
bool CarriedElements::carry(Loop &L, AllocaInst &Array, ArrayRef<ElementAccess> Accesses) {
  const auto Groups = groupByPlace(Accesses);
  const DataLayout &DL = Array.getModule()->getDataLayout();
  uint64_t Bytes = 0;
  for (const auto &Group : Groups)
    Bytes += DL.getTypeStoreSize(getLoadStoreType(Group.second.front()));
  if (Groups.empty() || !L.isLoopSimplifyForm() || !maySpend(L, Bytes))
    return false;

  SmallVector<BasicBlock *, 4> Exits;
  L.getUniqueExitBlocks(Exits);
  IRBuilder<> Before(L.getLoopPreheader()->getTerminator());
  for (const auto &[Place, Group] : Groups) {
    Type *Ty = getLoadStoreType(Group.front());
    Value *Address = Before.CreateBitCast(&Array, Before.getInt8PtrTy(Array.getAddressSpace()));
    Address = Before.CreateConstInBoundsGEP1_32(Before.getInt8Ty(), Address, Place);
    Address = Before.CreateBitCast(Address, Ty->getPointerTo(Array.getAddressSpace()));
    const Align Alignment = commonAlignment(Array.getAlign(), Place);
    SSAUpdater Values;
    Values.Initialize(Ty, "carried");
    PlacePromoter Promoter(SmallVector<const Instruction *, 4>(Group.begin(), Group.end()), Values,
                           Exits, *Address, Alignment,
                           any_of(Group, [](const Instruction *I) { return isa<StoreInst>(I); }));
    Values.AddAvailableValue(L.getLoopPreheader(),
                             Before.CreateAlignedLoad(Ty, Address, Alignment));
    Promoter.run(Group);
  }
  return true;
}

/// Tries L first, and then the loops in it.
bool CarriedElements::carryInside(Loop &L, AllocaInst &Array, ArrayRef<ElementAccess> Accesses) {
  if (carry(L, Array, Accesses))
    return true;
  // All at once: what a loop carries is gone then.
  SmallVector<std::pair<Loop *, SmallVector<ElementAccess, 32>>, 4> Inside;
  for (Loop *Inner : L) {
    Inside.push_back({Inner, {}});
    copy_if(Accesses, std::back_inserter(Inside.back().second),
            [&](const ElementAccess &Access) { return Inner->contains(Access.I); });
  }
  bool Changed = false;
  for (const auto &[Inner, Own] : Inside)
    Changed |= !Own.empty() && carryInside(*Inner, Array, Own);
  return Changed;
}

bool CarriedElements::runOnFunction(Function &F) {
  SmallVector<AllocaInst *, 8> Arrays;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Array = dyn_cast<AllocaInst>(&I); Array && Array->isStaticAlloca())
      Arrays.push_back(Array);
  if (Arrays.empty())
    return false;
  const DominatorTree Dominators(F);
  const LoopInfo Loops(Dominators);
  bool Changed = false;
  for (AllocaInst *Array : Arrays) {
    MapVector<Loop *, SmallVector<ElementAccess, 32>> ByNest;
    for (const ElementAccess &Access : findAccesses(*Array))
      if (Loop *L = Loops.getLoopFor(Access.I->getParent()))
        ByNest[getOutermost(L)].push_back(Access);
    for (auto &[Nest, Accesses] : ByNest)
      Changed |= carryInside(*Nest, *Array, Accesses);
  }
  BytesLeft.clear();
  return Changed;
}

char CarriedElements::ID = 0;

static PassEntry<CarriedElements> Entry("carried-elements", "Elements in registers during loops");

FunctionPass *createCarriedElementsPass() { return new CarriedElements; }

} // namespace zgpu
