//===- ExpandAtomics.cpp - Atomics that the GPU has no instruction for ----===//
//
// They become loops: compute the new value, write it if nobody has changed the old one,
// else begin again with the value that is there now.
//
//   %old = atomicrmw fadd float* %p, float %x   =>   %first = load float, float* %p
//                                                    loop:
//                                                      %old = phi [%first], [%seen]
//                                                      %new = fadd float %old, %x
//                                                      %seen, %done = cmpxchg %p, %old, %new
//                                                      br i1 %done, label %end, label %loop
//
// These are nand, sums and differences of floats, and most operations on 64 bits.
//
// A load of 64 bits reads one word after the other, and would see halves of two numbers. An
// exchange of 0 for 0 sees both words at once, and changes nothing.
//
// Nobody else sees private memory, so its atomics are a load and a store.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/AtomicExpandUtils.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

/// Numbers of 64 bits are counted and compared on some chips only, and never added.
static bool hasLongInstruction(const AtomicRMWInst &I) {
  auto *Number = dyn_cast<ConstantInt>(I.getValOperand());
  switch (I.getOperation()) {
  case AtomicRMWInst::Add:
  case AtomicRMWInst::Sub:
    return Number && (Number->isOne() || Number->isMinusOne());
  case AtomicRMWInst::Min:
  case AtomicRMWInst::Max:
  case AtomicRMWInst::UMin:
  case AtomicRMWInst::UMax:
    return true;
  default:
    return false;
  }
}

bool needsExchangeLoop(const AtomicRMWInst &I) {
  if (I.getOperation() == AtomicRMWInst::Xchg)
    return false; // without an instruction for it there is none for a loop either
  if (!I.getType()->isIntegerTy(64))
    return I.getOperation() == AtomicRMWInst::Nand || I.isFloatingPointOperation();
  const bool HasLongAtomics = getTargetFeatureFlag(ChipFlag::SupportRowanAtomic64);
  return !(HasLongAtomics && hasLongInstruction(I)) &&
         (HasLongAtomics || I.getPointerAddressSpace() == AddressSpace::Global);
}

/// Compares bits: a NaN must be found again, and -0 isn't 0.
static void createExchange(IRBuilder<> &B, Value *Address, Value *Old, Value *New, Align Alignment,
                           AtomicOrdering Ordering, SyncScope::ID Scope, Value *&Success,
                           Value *&Seen) {
  Type *Ty = Old->getType(), *BitsTy = B.getIntNTy(Ty->getPrimitiveSizeInBits());
  Address =
      B.CreateBitCast(Address, BitsTy->getPointerTo(Address->getType()->getPointerAddressSpace()));
  Value *Pair = B.CreateAtomicCmpXchg(
      Address, B.CreateBitCast(Old, BitsTy), B.CreateBitCast(New, BitsTy), Alignment, Ordering,
      AtomicCmpXchgInst::getStrongestFailureOrdering(Ordering), Scope);
  Success = B.CreateExtractValue(Pair, 1);
  Seen = B.CreateBitCast(B.CreateExtractValue(Pair, 0), Ty);
}

static void changePrivate(IRBuilder<> &B, Value *Address, Value *Old, Value *New, Align Alignment,
                          AtomicOrdering, SyncScope::ID, Value *&Success, Value *&Seen) {
  B.CreateAlignedStore(New, Address, Alignment);
  Success = B.getTrue();
  Seen = Old;
}

static void exchangePrivate(AtomicCmpXchgInst &I) {
  IRBuilder<> B(&I);
  Value *Address = I.getPointerOperand(), *New = I.getNewValOperand();
  Value *Old = B.CreateAlignedLoad(New->getType(), Address, I.getAlign());
  Value *Success = B.CreateICmpEQ(Old, I.getCompareOperand());
  B.CreateAlignedStore(B.CreateSelect(Success, New, Old), Address, I.getAlign());
  Value *Pair = B.CreateInsertValue(UndefValue::get(I.getType()), Old, 0);
  I.replaceAllUsesWith(B.CreateInsertValue(Pair, Success, 1));
  I.eraseFromParent();
}

static bool isTornLoad(const Instruction &I) {
  auto *Load = dyn_cast<LoadInst>(&I);
  return Load && Load->isAtomic() && I.getType()->isIntegerTy(64) &&
         (Load->getPointerAddressSpace() == AddressSpace::Global ||
          (Load->getPointerAddressSpace() == AddressSpace::Local &&
           getTargetFeatureFlag(ChipFlag::SupportRowanAtomic64)));
}

static void loadByExchange(LoadInst &Load) {
  IRBuilder<> B(&Load);
  const AtomicOrdering Ordering =
      isStrongerThanUnordered(Load.getOrdering()) ? Load.getOrdering() : AtomicOrdering::Monotonic;
  AtomicCmpXchgInst *Pair =
      B.CreateAtomicCmpXchg(Load.getPointerOperand(), B.getInt64(0), B.getInt64(0), Load.getAlign(),
                            Ordering, Ordering, Load.getSyncScopeID());
  Pair->setVolatile(Load.isVolatile());
  Load.replaceAllUsesWith(B.CreateExtractValue(Pair, 0));
  Load.eraseFromParent();
}

namespace {

class ExpandAtomics : public FunctionPass {
public:
  static char ID;
  ExpandAtomics() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    SmallVector<AtomicRMWInst *, 4> Atomics, PrivateAtomics;
    SmallVector<AtomicCmpXchgInst *, 4> PrivateExchanges;
    SmallVector<LoadInst *, 4> Loads;
    for (Instruction &I : instructions(F))
      if (auto *Atomic = dyn_cast<AtomicRMWInst>(&I);
          Atomic && Atomic->getPointerAddressSpace() == AddressSpace::Private)
        PrivateAtomics.push_back(Atomic);
      else if (Atomic && needsExchangeLoop(*Atomic))
        Atomics.push_back(Atomic);
      else if (auto *Exchange = dyn_cast<AtomicCmpXchgInst>(&I);
               Exchange && Exchange->getPointerAddressSpace() == AddressSpace::Private)
        PrivateExchanges.push_back(Exchange);
      else if (isTornLoad(I))
        Loads.push_back(cast<LoadInst>(&I));
    for (AtomicRMWInst *Atomic : Atomics)
      expandAtomicRMWToCmpXchg(Atomic, createExchange);
    for (AtomicRMWInst *Atomic : PrivateAtomics)
      expandAtomicRMWToCmpXchg(Atomic, changePrivate);
    for (AtomicCmpXchgInst *Exchange : PrivateExchanges)
      exchangePrivate(*Exchange);
    for (LoadInst *Load : Loads)
      loadByExchange(*Load);
    return !Atomics.empty() || !PrivateAtomics.empty() || !PrivateExchanges.empty() ||
           !Loads.empty();
  }
};

} // namespace

char ExpandAtomics::ID = 0;

static PassEntry<ExpandAtomics> Entry("ExpandAtomics", "Loops for atomics without instructions");

FunctionPass *createExpandAtomics() { return new ExpandAtomics; }

} // namespace zgpu
