//===- Preamble.cpp - Moves work into the preamble ------------------------===//
//
// A fake preamble does for later blocks what the preamble does for the first one. It runs inside
// of the shader, once, and a constant says when that has happened:
//
//   begin:    read the flag; when it is set, go to end
//   getone:   all fibers but one go to end
//   compute:  ...; set the flag
//   end:
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Preload/Preamble.h"
#include "Backend/Preparation/Preload/PerDrawOffsets.h"
#include "Backend/Preparation/Preload/Steps.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/Hashing.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/ValueMapper.h"

using namespace llvm;

namespace zgpu {

namespace {

class PreambleBuilder {
public:
  PreambleBuilder(PreloadState &State, PreambleCandidates &Chosen) : State(State), Chosen(Chosen) {}

  bool build(bool Simplifies) {
    const std::vector<Instruction *> Candidates = Chosen.getInOrder();
    if (Candidates.empty())
      return false;
    BasicBlock *Entry = &State.F->getEntryBlock();
    BasicBlock *Preamble = BasicBlock::Create(State.M.getContext(), "preamble.bb", State.F, Entry);
    auto *End = BranchInst::Create(Entry, Preamble);
    copyCandidates(Candidates, *End);
    if (Simplifies)
      simplify(*Preamble);
    removeDeadCode();
    if (Chosen.wantsFakePreamble())
      buildFakePreamble(*Preamble, *Entry);
    End = cast<BranchInst>(Preamble->getTerminator());
    if (&Preamble->front() == End) {
      Preamble->eraseFromParent();
      return false;
    }
    addMarkers(*Preamble, *Entry);
    return true;
  }

private:
  /// Copies what was chosen before Place, and lets the shader read the results.
  void copyCandidates(ArrayRef<Instruction *> Candidates, Instruction &Place) {
    // Its keys follow the values that take their places, so a copy finds the copies of its
    // operands.
    ValueToValueMapTy Copies;
    DenseMap<hash_code, SmallVector<Instruction *, 1>> Known;
    DenseMap<Instruction *, GlobalVariable *> Stored;
    SmallVector<Instruction *, 16> Moved;
    for (Instruction *I : Candidates) {
      const bool IsExported = Chosen.isExported(I);
      if (State.PreambleInserts.remove(I) || getIntrinsicID(I) == Intrinsic::zgpu_ldthr)
        Moved.push_back(I);
      Instruction *Copy = I->clone();
      if (auto *Call = dyn_cast<CallInst>(Copy))
        Call->setTailCall(false);
      Copy->insertBefore(&Place);
      RemapInstruction(Copy, Copies, RF_NoModuleLevelChanges | RF_IgnoreMissingLocals);
      if (!Copy->getType()->isVoidTy()) {
        auto &Equal =
            Known[hash_combine(Copy->getOpcode(), Copy->getType(),
                               hash_combine_range(Copy->value_op_begin(), Copy->value_op_end()))];
        auto *Before = find_if(Equal, [&](Instruction *Old) { return Old->isIdenticalTo(Copy); });
        if (Before != Equal.end()) {
          Copy->eraseFromParent();
          Copy = *Before;
        } else {
          Equal.push_back(Copy);
        }
      }
      Copies[I] = Copy;
      if (!IsExported)
        continue;
      GlobalVariable *&G = Stored[Copy];
      if (!G)
        G = storeInConstants(State, *Copy);
      I->replaceAllUsesWith(readFromConstants(State, *G, I->getType(), *I));
    }
    for (Instruction *I : reverse(Moved)) {
      I->replaceAllUsesWith(UndefValue::get(I->getType()));
      State.erase(*I);
    }
  }

  void simplify(BasicBlock &BB) {
    const SimplifyQuery Query(State.M.getDataLayout());
    for (Instruction &I : make_early_inc_range(BB)) {
      if (any_of(I.users(), [](const User *U) { return ConstantLoad::isa(*cast<Instruction>(U)); }))
        continue;
      if (Value *Simple = defineResult(I, SimplifyInstruction(&I, Query.getWithInstruction(&I)))) {
        I.replaceAllUsesWith(Simple);
        if (isInstructionTriviallyDead(&I))
          I.eraseFromParent();
      }
    }
  }

  /// An unused read of a register says that it must keep its value. Constant ones do so anyway.
  bool isUnusedConstantRead(const Instruction &I) const {
    if (!I.use_empty() || !Intrinsic::isRegisterRead(getIntrinsicID(&I)))
      return false;
    auto *G = dyn_cast<GlobalVariable>(I.getOperand(0));
    return G && (State.ConstantSymbols.count(G) || G->getAddressSpace() == AddressSpace::Constant);
  }

  /// What the shader computed for values that it reads now.
  void removeDeadCode() {
    SmallVector<WeakTrackingVH, 32> Dead;
    for (Instruction &I : instructions(*State.F))
      if (isInstructionTriviallyDead(&I) || isUnusedConstantRead(I))
        Dead.push_back(&I);
    for (WeakTrackingVH &Handle : Dead) {
      auto *I = dyn_cast_or_null<Instruction>(Handle);
      if (I && isUnusedConstantRead(*I))
        State.erase(*I);
      else if (I)
        RecursivelyDeleteTriviallyDeadInstructions(
            I, nullptr, nullptr, [this](Value *V) { State.Uniformity->forget(V); });
    }
  }

  void addMarkers(BasicBlock &Preamble, BasicBlock &Entry) {
    IRBuilder<> Builder(&Preamble.front());
    CallInst *Begin = Builder.CreateCall(
        Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_preamble_begin), {}, "preamble_uid");
    Builder.SetInsertPoint(Preamble.getTerminator());
    Builder.CreateCall(Intrinsic::getDeclaration(&State.M, Intrinsic::zgpu_preamble_end), {Begin});
    for (Instruction &I : make_early_inc_range(Entry))
      if (isa<AllocaInst>(I))
        I.moveBefore(Begin);
  }

  CallInst *createMarker(IRBuilder<> &Builder, unsigned ID) {
    return Builder.CreateCall(Intrinsic::getDeclaration(&State.M, ID));
  }

  void buildFakePreamble(BasicBlock &Preamble, BasicBlock &Shader) {
    Chosen.selectForFakePreamble();
    if (!Chosen.hasExports())
      return;
    LLVMContext &Context = State.M.getContext();
    auto Create = [&](const char *Name) {
      return BasicBlock::Create(Context, Name, State.F, &Shader);
    };
    BasicBlock *Begin = Create("fake.preamble.begin.bb");
    BasicBlock *GetOne = Create("fake.preamble.getone.bb");
    BasicBlock *Compute = Create("fake.preamble.bb");
    BasicBlock *End = Create("fake.preamble.end.bb");
    GlobalVariable *Flag = createPreambleConstant(State, Type::getInt32Ty(Context), "FPFlag");

    IRBuilder<> Builder(Preamble.getTerminator());
    Builder.CreateStore(State.getInt(0), Flag);
    Preamble.getTerminator()->setSuccessor(0, Begin);

    Builder.SetInsertPoint(Begin);
    Instruction *Place = createMarker(Builder, Intrinsic::zgpu_fake_preamble_begin);
    CallInst *IsDone = createConstantRead(State, *Flag, State.getInt(0)->getType(),
                                          *State.getInt(0), /*Count=*/1, *Place);
    IsDone->moveAfter(Place);
    Builder.CreateCondBr(Builder.CreateICmpEQ(IsDone, State.getInt(0)), GetOne, End);

    Builder.SetInsertPoint(GetOne);
    Builder.CreateCondBr(createMarker(Builder, Intrinsic::zgpu_getone), Compute, End);

    Builder.SetInsertPoint(Compute);
    Instruction *Store = Builder.CreateStore(State.getInt(1), Flag);
    Builder.CreateBr(End);

    Builder.SetInsertPoint(End);
    createMarker(Builder, Intrinsic::zgpu_fake_preamble_end);
    if (getTargetFeatureFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING))
      createMarker(Builder, Intrinsic::zgpu_fake_preamble_rejoin);
    Builder.CreateBr(&Shader);

    copyCandidates(Chosen.getInOrder(), *Store);
    simplify(*Compute);
    removeDeadCode();
  }

  PreloadState &State;
  PreambleCandidates &Chosen;
};

} // namespace

bool buildPreamble(PreloadState &State, const PerDrawOffsets &PerDraw) {
  PreambleCandidates Chosen(State, PerDraw);
  Chosen.select();
  return PreambleBuilder(State, Chosen).build(/*Simplifies=*/PerDraw.empty());
}

} // namespace zgpu
