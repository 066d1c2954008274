//===- SharedCases.cpp - Switches of which many cases lead to one block ---===//
//
// Selection compares with one case after the other, and each comparison leaves a group of
// fibers waiting for the block. There can't be many of them. So the value becomes the
// number of the block first, by a mask for 32 values at a time:
//
//   switch x [0, 2, 4: a | 1, 3, 5: b]   =>   n = 010101 >> x & 1 ? 0 : 101010 >> x & 1 ? 1 : 2
//                                             switch n [0: a | 1: b]
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

/// So many more cases than blocks make masks worth while.
static constexpr unsigned MinSharedCases = 8;
static constexpr unsigned MaskBits = 32;

namespace {

struct Case {
  APInt Distance; ///< from the lowest value
  unsigned Target;
};

} // namespace

/// The number of the block for a value that lies Distance behind the lowest one; Otherwise when it
/// has no case. All cases lie in one stretch of values that has a mask.
static Value *testMasks(IRBuilder<> &B, Value *Distance, ArrayRef<Case> Cases, Value *Otherwise) {
  SmallMapVector<unsigned, uint32_t, 8> Masks;
  for (const Case &C : Cases)
    Masks[C.Target] |= 1u << C.Distance.urem(MaskBits);
  Value *Bit = B.CreateAnd(B.CreateZExtOrTrunc(Distance, B.getInt32Ty()), MaskBits - 1);
  Value *Number = Otherwise;
  for (auto [Target, Mask] : Masks) {
    Value *IsCase = B.CreateTrunc(B.CreateLShr(B.getInt32(Mask), Bit), B.getInt1Ty());
    Number = B.CreateSelect(IsCase, B.getInt32(Target), Number);
  }
  return Number;
}

/// The number of the block to which X leads, computed in front of Switch. The block of Switch is
/// split when its values need more than one mask.
static Value *computeTarget(SwitchInst &Switch, const APInt &First, ArrayRef<Case> Cases,
                            Value *Otherwise) {
  IRBuilder<> B(&Switch);
  Value *Distance = B.CreateSub(Switch.getCondition(), B.getInt(First));
  if (First.getBitWidth() <= Log2_32(MaskBits))
    return testMasks(B, Distance, Cases, Otherwise);
  Value *Stretch = B.CreateLShr(Distance, Log2_32(MaskBits));
  if (Cases.back().Distance.ult(MaskBits))
    return B.CreateSelect(B.CreateICmpEQ(Stretch, ConstantInt::get(Stretch->getType(), 0)),
                          testMasks(B, Distance, Cases, Otherwise), Otherwise);

  BasicBlock *Entry = Switch.getParent(), *Join = Entry->splitBasicBlock(&Switch);
  auto *Number = PHINode::Create(B.getInt32Ty(), 2, "", &Join->front());
  Number->addIncoming(Otherwise, Entry);
  Entry->getTerminator()->eraseFromParent();
  auto *Stretches = SwitchInst::Create(Stretch, Join, 2, Entry);
  while (!Cases.empty()) {
    const APInt At = Cases.front().Distance.lshr(Log2_32(MaskBits));
    const size_t Count =
        find_if(Cases, [&](const Case &C) { return C.Distance.lshr(Log2_32(MaskBits)) != At; }) -
        Cases.begin();
    auto *Block = BasicBlock::Create(B.getContext(), "", Entry->getParent(), Join);
    B.SetInsertPoint(Block);
    Number->addIncoming(testMasks(B, Distance, Cases.take_front(Count), Otherwise), Block);
    B.CreateBr(Join);
    Stretches->addCase(B.getInt(At), Block);
    Cases = Cases.drop_front(Count);
  }
  return Number;
}

static void numberTargets(SwitchInst &Switch, ArrayRef<BasicBlock *> Targets) {
  APInt First = Switch.case_begin()->getCaseValue()->getValue();
  for (auto C : Switch.cases())
    First = APIntOps::umin(First, C.getCaseValue()->getValue());
  SmallVector<Case, 64> Cases;
  for (auto C : Switch.cases())
    Cases.push_back({C.getCaseValue()->getValue() - First,
                     unsigned(find(Targets, C.getCaseSuccessor()) - Targets.begin())});
  sort(Cases, [](const Case &L, const Case &R) { return L.Distance.ult(R.Distance); });

  auto *I32 = Type::getInt32Ty(Switch.getContext());
  Value *Number = computeTarget(Switch, First, Cases, ConstantInt::get(I32, Targets.size()));
  BasicBlock *From = Switch.getParent();
  // One case for each block is left, and PHIs have an entry for each edge.
  for (BasicBlock *Target : Targets) {
    const unsigned Edges =
        count_if(Switch.cases(), [&](auto C) { return C.getCaseSuccessor() == Target; }) - 1;
    for (PHINode &Phi : Target->phis())
      for (unsigned I = 0; I != Edges; ++I)
        Phi.removeIncomingValue(From, /*DeletePHIIfEmpty=*/false);
  }
  auto *New = SwitchInst::Create(Number, Switch.getDefaultDest(), Targets.size(), &Switch);
  for (unsigned I = 0; I != Targets.size(); ++I)
    New->addCase(cast<ConstantInt>(ConstantInt::get(I32, I)), Targets[I]);
  Switch.eraseFromParent();
}

namespace {

class SharedCases : public FunctionPass {
public:
  static char ID;
  SharedCases() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    SmallVector<SwitchInst *, 4> Switches;
    for (BasicBlock &BB : F)
      if (auto *Switch = dyn_cast<SwitchInst>(BB.getTerminator());
          Switch && Switch->getNumCases() > MinSharedCases)
        Switches.push_back(Switch);
    bool Changed = false;
    for (SwitchInst *Switch : Switches) {
      SmallSetVector<BasicBlock *, 16> Targets;
      for (auto C : Switch->cases())
        Targets.insert(C.getCaseSuccessor());
      if (Switch->getNumCases() < Targets.size() + MinSharedCases)
        continue;
      numberTargets(*Switch, Targets.getArrayRef());
      Changed = true;
    }
    return Changed;
  }
};

} // namespace

char SharedCases::ID = 0;

static PassEntry<SharedCases> Entry("SharedCases", "Cases of a switch that share a block");

FunctionPass *createSharedCases() { return new SharedCases; }

} // namespace zgpu
