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

namespace {

class ExpandAtomics : public FunctionPass {
public:
  static char ID;
  ExpandAtomics() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    SmallVector<AtomicRMWInst *, 4> Atomics;
    for (Instruction &I : instructions(F))
      if (auto *Atomic = dyn_cast<AtomicRMWInst>(&I); Atomic && needsExchangeLoop(*Atomic))
        Atomics.push_back(Atomic);
    for (AtomicRMWInst *Atomic : Atomics)
      expandAtomicRMWToCmpXchg(Atomic, createExchange);
    return !Atomics.empty();
  }
};

} // namespace

char ExpandAtomics::ID = 0;

static PassEntry<ExpandAtomics> Entry("ExpandAtomics", "Loops for atomics without instructions");

FunctionPass *createExpandAtomics() { return new ExpandAtomics; }

} // namespace zgpu
