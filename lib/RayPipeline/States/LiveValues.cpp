//===- LiveValues.cpp - What a shader still needs when it goes on ----------===//

#include "RayPipeline/States/LiveValues.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Generic/PassRunner.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Utils/SSAUpdater.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

//===----------------------------------------------------------------------===//
// Local arrays
//===----------------------------------------------------------------------===//

/// What accesses the variable. Others that a PHI or select joins with it must lie in the same
/// memory, and come along.
static void collectAccesses(AllocaInst *Variable, SetVector<AllocaInst *> &Joined,
                            SmallPtrSetImpl<Instruction *> &Accesses) {
  // Walks the pointers in both directions: down to whatever is derived from the variable, and from
  // a PHI or select back up to the other variables that feed it.
  SmallVector<Instruction *, 16> Pointers = {Variable};
  SmallPtrSet<Instruction *, 16> Seen;
  while (!Pointers.empty()) {
    Instruction *Pointer = Pointers.pop_back_val();
    // PHIs in loops can lead back to a pointer that was already visited, and without this check
    // the walk would not end.
    if (!Seen.insert(Pointer).second)
      continue;
    if (auto *Other = dyn_cast<AllocaInst>(Pointer))
      Joined.insert(Other);
    for (User *U : Pointer->users()) {
      auto *I = cast<Instruction>(U);
      Accesses.insert(I);
      if (isa<GetElementPtrInst>(I) || isa<CastInst>(I))
        Pointers.push_back(I);
      if (isa<PHINode>(I) || isa<SelectInst>(I)) {
        Pointers.push_back(I);
        // stripInBoundsOffsets() looks through casts and in-bounds GEPs, so this usually lands on
        // the other variable at once. The type check leaves out a select's condition.
        for (Value *Operand : I->operands())
          if (auto *From = dyn_cast<Instruction>(Operand->stripInBoundsOffsets());
              From && From->getType()->isPointerTy())
            Pointers.push_back(From);
      }
    }
  }
}

void moveVariablesToFrame(Function &Main, ArrayRef<RayWait> Waits, RayFrame &Frame) {
  const DataLayout &DL = Main.getParent()->getDataLayout();
  SmallVector<AllocaInst *, 8> Variables;
  for (Instruction &I : instructions(Main))
    if (auto *Variable = dyn_cast<AllocaInst>(&I))
      Variables.push_back(Variable);
  SetVector<AllocaInst *> Moved;
  for (AllocaInst *Variable : Variables) {
    SetVector<AllocaInst *> Joined;
    SmallPtrSet<Instruction *, 32> Accesses;
    collectAccesses(Variable, Joined, Accesses);
    // A variable survives when one access can run before the wait and one can run behind it. An
    // array that is filled and read before a trace stays where it is; one that is filled before
    // and read behind it moves.
    const bool Survives = any_of(Waits, [&](const RayWait &Wait) {
      return any_of(Accesses,
                    [&](Instruction *I) { return isPotentiallyReachable(I, Wait.Call); }) &&
             any_of(Accesses, [&](Instruction *I) {
               return isPotentiallyReachable(&Wait.After->front(), I);
             });
    });
    // The set drops duplicates when joined variables are met again, and it keeps insertion order,
    // so the offsets in the frame are the same in each compilation.
    if (Survives)
      Moved.insert(Joined.begin(), Joined.end());
  }

  for (AllocaInst *Variable : Moved) {
    // Lifetime markers describe a stack variable. They go before the replacement, which would
    // otherwise leave them pointing into the frame.
    for (User *U : make_early_inc_range(Variable->users()))
      if (auto *Cast = dyn_cast<CastInst>(U))
        for (User *Marker : make_early_inc_range(Cast->users()))
          if (auto *Call = dyn_cast<IntrinsicInst>(Marker); Call && Call->isLifetimeStartOrEnd())
            Call->eraseFromParent();
    IRBuilder<> Builder(Variable);
    Type *Ty = Variable->getAllocatedType();
    Value *Place = getFramePointer(Builder, Frame.allocate(DL.getTypeAllocSize(Ty), *Variable), Ty);
    // The cast back to the variable's own address space keeps the types equal, which
    // replaceAllUsesWith() demands. The pass at the end then carries the frame's address space
    // through to the accesses.
    Variable->replaceAllUsesWith(Builder.CreateAddrSpaceCast(Place, Variable->getType()));
    Variable->eraseFromParent();
  }

  // A pointer to an element can be among the values that the shader keeps while it waits. In the
  // generic space nobody could tell behind the wait where it leads.
  if (Moved.empty())
    return;
  GpuPassManager PM;
  PM.add(createInferAddressSpacesPass(AddressSpace::Private));
  runPasses(PM, *Main.getParent());
}

//===----------------------------------------------------------------------===//
// Values
//===----------------------------------------------------------------------===//

void findLiveValues(Function &Main, MutableArrayRef<RayWait> Waits) {
  // Walks backwards from the uses of V to its definition and collects the blocks at whose start V
  // is needed. If V is defined in A, the wait leads from A to B and the use is in C, then C and B
  // are collected and the walk stops at A.
  for (Instruction &V : instructions(Main)) {
    // An alloca is not carried as a value; moveVariablesToFrame() is what gives a surviving
    // variable its memory.
    if (isa<AllocaInst>(V))
      continue;
    SmallPtrSet<BasicBlock *, 16> LiveIn;
    SmallVector<BasicBlock *, 16> Worklist;
    // V's own block ends the walk because the definition dominates its uses. The insertion check
    // ends it in loops.
    auto Reach = [&](BasicBlock *Block) {
      if (Block != V.getParent() && LiveIn.insert(Block).second)
        Worklist.push_back(Block);
    };
    for (Use &U : V.uses()) {
      auto *I = cast<Instruction>(U.getUser());
      auto *Phi = dyn_cast<PHINode>(I);
      // A PHI uses its operand at the end of the incoming block, so the value need not be live
      // where the PHI stands.
      Reach(Phi ? Phi->getIncomingBlock(U) : I->getParent());
    }
    while (!Worklist.empty())
      for (BasicBlock *Before : predecessors(Worklist.pop_back_val()))
        Reach(Before);
    // After begins right behind the wait, so being live at its start means having to cross that
    // wait.
    for (RayWait &Wait : Waits)
      if (LiveIn.count(Wait.After))
        Wait.Live.insert(&V);
  }
}

/// The same for the ray wherever it is asked, and cheaper than memory.
static bool canComputeAgain(const Instruction &I) {
  // The result of these depends on nothing but their operands. Loads are not listed, as the memory
  // may have changed behind the wait, nor are PHIs, which have no meaning outside their block.
  if (I.isBinaryOp() || I.isUnaryOp() || isa<CastInst>(I) || isa<CmpInst>(I) ||
      isa<GetElementPtrInst>(I) || isa<SelectInst>(I) || isa<ExtractElementInst>(I) ||
      isa<InsertElementInst>(I) || isa<ShuffleVectorInst>(I) || isa<ExtractValueInst>(I) ||
      isa<InsertValueInst>(I))
    return true;
  auto *Call = dyn_cast<CallInst>(&I);
  const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
  if (!Callee)
    return false;
  switch (getIntrinsicID(Call)) {
  case zgpu::Intrinsic::zgpu_rp_launchid:
  case zgpu::Intrinsic::zgpu_rp_launchsize:
  case zgpu::Intrinsic::zgpu_global_iget_reg:
  case zgpu::Intrinsic::zgpu_get_resbase:
  case zgpu::Intrinsic::zgpu_umul24:
  case zgpu::Intrinsic::zgpu_icreate_map3:
    return true;
  default:
    break;
  }
  static constexpr StringRef Places[] = {"dummyRayId",    "getRayData",     "getRayStack",
                                         "getRayAddress", "getRayNumber",   "getTableStride",
                                         "getFrameSize",  "getRayDataSize", "currStackFrameBase"};
  return is_contained(Places, Callee->getName());
}

uint32_t ValueKeeper::getPlace(const Instruction &V, Type *Stored) {
  // The place belongs to the value and not to the wait: a value that crosses two waits is stored
  // at the same offset both times and takes up space once.
  auto [Known, IsNew] = Places.try_emplace(&V);
  if (IsNew)
    Known->second = Frame.allocate(V.getModule()->getDataLayout().getTypeStoreSize(Stored), V);
  return Known->second;
}

/// Makes the values behind one wait.
class ValueKeeper::Resumption {
public:
  // New code goes behind the PHIs of After and before its first other instruction, in the order in
  // which it is made.
  Resumption(ValueKeeper &Keeper, RayWait &Wait)
      : Keeper(Keeper), Wait(Wait), Builder(&*Wait.After->getFirstInsertionPt()) {}

  Value *get(Instruction *V) {
    if (Value *Known = Values.lookup(V))
      return Known;
    // The right side is evaluated before Values[V] is looked up, as C++17 guarantees. That matters
    // because computeAgain() calls get() for operands and can make the map grow.
    return Values[V] = isComputable(V) ? computeAgain(V) : reload(V);
  }

private:
  /// All that it needs must be there: live itself, or computable again.
  bool isComputable(Instruction *V) {
    if (auto Known = Computable.find(V); Known != Computable.end())
      return Known->second;
    // A sum of a live load and a constant can be computed again, since the load is reloaded first.
    // If the load isn't live itself, the sum goes through the frame. Constants and arguments are
    // there anyway.
    const bool Result = canComputeAgain(*V) && all_of(V->operands(), [&](Value *Operand) {
                          auto *I = dyn_cast<Instruction>(Operand);
                          return !I || Wait.Live.count(I) || isComputable(I);
                        });
    return Computable[V] = Result;
  }

  Value *computeAgain(Instruction *V) {
    Instruction *Clone = V->clone();
    // get() inserts the operands' new versions at the same point, so the clone must be inserted
    // after this loop to stand behind them.
    for (Use &Operand : Clone->operands())
      if (auto *I = dyn_cast<Instruction>(Operand))
        Operand = get(I);
    Builder.Insert(Clone, V->getName());
    return Clone;
  }

  Value *reload(Instruction *V) {
    // A single bit has no place of its own in memory.
    Type *Ty = V->getType(), *Stored = Ty;
    // Bits are widened to words for the store and cut back behind the load; this holds for
    // vectors, too, so <4 x i1> lies in the frame as <4 x i32>.
    if (Ty->isIntOrIntVectorTy(1))
      Stored = Ty->getWithNewBitWidth(32);
    const uint32_t Place = Keeper.getPlace(*V, Stored);
    // The store names V itself. If an earlier wait lies between V and this one, fixUses() later
    // puts in the version that is valid here.
    IRBuilder<> Before(Wait.Call);
    Before.CreateAlignedStore(Stored == Ty ? V : Before.CreateZExt(V, Stored),
                              getFramePointer(Before, Place, Stored), Align(4));
    Value *Loaded = Builder.CreateAlignedLoad(Stored, getFramePointer(Builder, Place, Stored),
                                              Align(4), V->getName());
    return Stored == Ty ? Loaded : Builder.CreateTrunc(Loaded, Ty);
  }

  ValueKeeper &Keeper;
  RayWait &Wait;
  IRBuilder<> Builder;
  DenseMap<Instruction *, Value *> Values;
  DenseMap<Instruction *, bool> Computable;
};

// Merely records the new versions; the old uses still name V. So this has to run for all waits
// before fixUses().
void ValueKeeper::keep(RayWait &Wait) {
  Resumption Values(*this, Wait);
  for (Instruction *V : Wait.Live)
    Versions[V][Wait.After] = Values.get(V);
}

void ValueKeeper::fixUses() {
  for (auto &[V, Blocks] : Versions) {
    SSAUpdater Updater;
    Updater.Initialize(V->getType(), V->getName());
    // V is valid at the end of its own block and each version at the end of its block. From these
    // SSAUpdater finds the value for other blocks and adds PHIs where several meet.
    Updater.AddAvailableValue(V->getParent(), V);
    for (auto [Block, Version] : Blocks)
      Updater.AddAvailableValue(Block, Version);
    SmallVector<Use *, 16> Uses;
    for (Use &U : V->uses())
      Uses.push_back(&U);
    for (Use *U : Uses) {
      auto *I = cast<Instruction>(U->getUser());
      // An ordinary use in V's own block stands behind V and keeps it.
      if (!isa<PHINode>(I) && I->getParent() == V->getParent())
        continue;
      // SSAUpdater takes an available value to be defined at the end of its block, so for a use
      // within After it would look at the predecessors. The version stands at the start of the
      // block and is set directly.
      if (Value *Version = isa<PHINode>(I) ? nullptr : Blocks.lookup(I->getParent()))
        U->set(Version);
      else
        Updater.RewriteUse(*U);
    }
  }
}

} // namespace zcc
