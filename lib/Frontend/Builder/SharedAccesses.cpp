#include "Frontend/Builder/SharedAccesses.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Meetings.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

namespace {

/// What others may know. Each block and shared variable has an address space of its own, so the
/// types of pointers tell them and their parts apart. Only images are in the one that private
/// variables have, and go by their names.
class SharedVariables {
public:
  void insert(const Value *Address) {
    if (isPublic(Address))
      Types.insert(Address->getType());
    else
      Images.insert(getUnderlyingObject(Address));
  }
  bool contains(const Value *Address) const {
    return isPublic(Address) ? Types.count(Address->getType())
                             : Images.count(getUnderlyingObject(Address));
  }
  static bool isPublic(const Value *Address) {
    auto *Type = dyn_cast<PointerType>(Address->getType());
    return Type && Type->getAddressSpace() != zgpu::AddressSpace::Private;
  }

private:
  SmallPtrSet<const Type *, 4> Types;
  SmallPtrSet<const Value *, 4> Images;
};

} // namespace

/// What the shader writes for others.
static SharedVariables findWritten(const Module &M) {
  SharedVariables Written;
  for (const Function &F : M)
    for (const Instruction &I : instructions(F))
      if (I.mayWriteToMemory())
        for (const Value *V : I.operands())
          if (SharedVariables::isPublic(V))
            Written.insert(V);
  return Written;
}

/// A round that changes nothing is like the last one until others write something, and reads that
/// anew. It may note what it has read.
static void askOthers(const SourceLoop &L, const SharedVariables &Written) {
  auto Changes = [](const Instruction &I) {
    auto *Store = dyn_cast<StoreInst>(&I);
    auto *Read = Store ? dyn_cast<LoadInst>(Store->getValueOperand()) : nullptr;
    return isa<PHINode>(I) || (I.mayWriteToMemory() && !isa<FenceInst>(I) &&
                               !(Read && isa<Constant>(Read->getPointerOperand())));
  };
  SmallSetVector<BasicBlock *, 16> Round;
  Round.insert(cast<BasicBlock>(L.First));
  for (unsigned N = 0; N != Round.size(); ++N) {
    if (any_of(*Round[N], Changes))
      return;
    for (BasicBlock *Next : successors(Round[N]))
      if (Next != L.Behind && Next != L.End)
        Round.insert(Next);
  }
  for (BasicBlock *Block : Round)
    for (Instruction &I : *Block)
      if (auto *Load = dyn_cast<LoadInst>(&I); Load && Written.contains(Load->getPointerOperand()))
        Load->setVolatile(true);
}

/// A plain store may be what others wait for: `lock = 0u` gives a lock back, also where nobody has
/// said `coherent`. So what loops ask is written by volatile stores.
static void tellOthers(Module &M) {
  SharedVariables Asked;
  for (const Instruction *Question : zgpu::findRepeatedQuestions(M))
    Asked.insert(Question->getOperand(0));
  for (Function &F : M)
    for (Instruction &I : make_early_inc_range(instructions(F)))
      if (auto *Store = dyn_cast<StoreInst>(&I))
        Store->setVolatile(Store->isVolatile() || Asked.contains(Store->getPointerOperand()));
      else if (zgpu::getIntrinsicID(&I) == zgpu::Intrinsic::zgpu_image_store &&
               Asked.contains(I.getOperand(0)))
        zgpu::makeVolatile(cast<CallInst>(I));
}

void shareAccesses(Module &M, ArrayRef<SourceLoop> Loops) {
  const SharedVariables Written = findWritten(M);
  for (const SourceLoop &L : Loops)
    if (L.First)
      askOthers(L, Written);
  tellOthers(M);
}

} // namespace zcc
