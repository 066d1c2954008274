//===- WaitingHalves.cpp - Medium precision waits in half registers -------===//
//
// `mediump` allows 16 bits, and the optimiser has used 32, which needs no conversions. Where a
// function then holds so much that waves are missing, or that some of it must go to memory, values
// of medium precision wait in half registers:
//
//     %x = fmul float %a, %b, !medium           %x = fmul float %a, %b
//     ... (52 registers)                  =>    %h = fptrunc float %x to half
//     %y = fadd float %x, %c                    ... (48 registers: one wave more)
//                                               %w = fpext half %h to float
//                                               %y = fadd float %w, %c
//
// All values stay as they are
//
//   1. when the function has as many waves as it needs, and all fits into the registers
//   2. when it would have no more waves
//   3. when the conversions take more than a thirty-second of its time; memory is always slower
//
// The instruction before it mostly does the first conversion, and a texture unit always does.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/MediumValues.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Preparation/RegisterRoom.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Converts the values that were chosen.
class HalfWriter {
public:
  explicit HalfWriter(ArrayRef<MediumValue> Values) : Values(Values) {}
  void run();

private:
  Value *createHalf(Instruction &I);
  void convertForReaders(const MediumValue &V);
  void completePhi(PHINode &Wide, PHINode &Half);

  ArrayRef<MediumValue> Values;
  DenseMap<const Value *, Value *> Halves;
  ShortSamples Samples;
};

class WaitingHalves : public FunctionPass {
public:
  static char ID;
  explicit WaitingHalves(const ZGPUTargetMachine *TM = nullptr) : FunctionPass(ID), TM(TM) {}
  StringRef getPassName() const override { return "Medium precision waits in half registers"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  unsigned countWaves(unsigned Quads) const;
  bool mayNeedRoom(const Function &F) const;
  bool makeRoom(RegisterRoom &Room, const Module &M) const;

  const ZGPUTargetMachine *TM;
};

} // namespace

bool WaitingHalves::runOnFunction(Function &F) {
  if (!mayNeedRoom(F))
    return false;
  RegisterRoom Room(F);
  if (!makeRoom(Room, *F.getParent()))
    return false;
  HalfWriter(Room.getValues()).run();
  F.addFnAttr(WaitingHalvesAttribute);
  return true;
}

//===----------------------------------------------------------------------===//
// When it pays
//===----------------------------------------------------------------------===//

/// Those that are needed, at most.
unsigned WaitingHalves::countWaves(unsigned Quads) const {
  const unsigned Mode = TM ? getExpectedWaveMode(*TM, /*GroupItems=*/0) : 0;
  return std::min(getNumWaves(Quads, Mode), FewestNeededWaves);
}

/// Most functions have nothing of medium precision, or so few values that all fit.
bool WaitingHalves::mayNeedRoom(const Function &F) const {
  unsigned NumRegisters = 0;
  bool HasMedium = false;
  for (const Instruction &I : instructions(F)) {
    auto *Vector = dyn_cast<FixedVectorType>(I.getType());
    NumRegisters += Vector ? Vector->getNumElements() : !I.getType()->isVoidTy();
    HasMedium = HasMedium || isMedium(I);
  }
  return HasMedium && countWaves(divideCeil(NumRegisters, 4)) < FewestNeededWaves;
}

/// Chooses what gives the most waves that are worth it.
bool WaitingHalves::makeRoom(RegisterRoom &Room, const Module &M) const {
  // The allocator doesn't fill every gap, and needs some where all registers are in use.
  constexpr unsigned AllQuads = 48, Gaps = 1, GapsOfAll = 4, DearShare = 32;
  const unsigned Available =
      std::max(TM ? getAvailableQuads(*TM, M) : AllQuads, GapsOfAll) - GapsOfAll;
  const unsigned Waves = countWaves(Room.getQuads());
  const bool IsTooLarge = Room.getQuads() > Available;
  if (Waves == FewestNeededWaves && !IsTooLarge)
    return false;
  Room.choose(0);
  if (IsTooLarge && Room.getQuads() > Available)
    return true;
  const unsigned Fewest = Room.getQuads();
  for (unsigned Wanted = countWaves(Fewest + Gaps); Wanted + IsTooLarge > Waves; --Wanted) {
    unsigned Quads = Fewest;
    while (Quads < Available && countWaves(Quads + 1 + Gaps) >= Wanted)
      ++Quads;
    Room.forget();
    const bool IsEnough = Room.choose(Quads);
    if (IsTooLarge || (IsEnough && Room.getCost() * DearShare <= Room.getWork()))
      return true;
  }
  return false;
}

//===----------------------------------------------------------------------===//
// Conversions
//===----------------------------------------------------------------------===//

void HalfWriter::run() {
  for (const MediumValue &V : Values)
    if (V.Waits)
      Halves[V.I] = createHalf(*V.I);
  for (const MediumValue &V : Values)
    if (V.Waits)
      convertForReaders(V);
  for (const MediumValue &V : Values)
    if (auto *Phi = dyn_cast<PHINode>(V.I); Phi && V.Waits)
      completePhi(*Phi, *cast<PHINode>(Halves[Phi]));
  for (const MediumValue &V : Values)
    if (V.Waits && isa<PHINode, ExtractElementInst>(V.I)) { // only PHIs like it still read it
      V.I->replaceAllUsesWith(UndefValue::get(V.I->getType()));
      V.I->eraseFromParent();
    }
  Samples.finish();
}

Value *HalfWriter::createHalf(Instruction &I) {
  if (auto *Phi = dyn_cast<PHINode>(&I))
    return PHINode::Create(getHalfType(I.getType()), Phi->getNumIncomingValues(), "", Phi);
  if (getMediumSample(&I))
    return Samples.createHalf(cast<ExtractElementInst>(I));
  return CastInst::Create(Instruction::FPTrunc, &I, getHalfType(I.getType()), "", I.getNextNode());
}

void HalfWriter::convertForReaders(const MediumValue &V) {
  for (const ReaderGroup &Group : V.Far) {
    Instruction *Wide = nullptr;
    for (Use *U : Group.Readers) {
      auto *Reader = cast<Instruction>(U->getUser());
      auto *Phi = dyn_cast<PHINode>(Reader);
      if (Phi && Halves.count(Phi))
        continue;
      if (!Wide)
        Wide = CastInst::Create(Instruction::FPExt, Halves[V.I], V.I->getType(), "",
                                Phi ? Phi->getIncomingBlock(*U)->getTerminator() : Reader);
      U->set(Wide);
    }
  }
}

void HalfWriter::completePhi(PHINode &Wide, PHINode &Half) {
  for (unsigned N = 0; N != Wide.getNumIncomingValues(); ++N) {
    Value *V = Wide.getIncomingValue(N), *Short = Halves.lookup(V);
    BasicBlock *From = Wide.getIncomingBlock(N);
    if (const int Same = Half.getBasicBlockIndex(From); Same >= 0) { // several cases of a switch
      Half.addIncoming(Half.getIncomingValue(Same), From);
      continue;
    }
    if (auto *Number = dyn_cast<Constant>(V))
      Short = ConstantExpr::getFPTrunc(Number, Half.getType());
    if (!Short) {
      auto *I = dyn_cast<Instruction>(V);
      const bool IsOnlyForPhi = I && !isa<PHINode>(I) && I->hasOneUse();
      Short = CastInst::Create(Instruction::FPTrunc, V, Half.getType(), "",
                               IsOnlyForPhi ? I->getNextNode() : From->getTerminator());
    }
    Half.addIncoming(Short, From);
  }
}

char WaitingHalves::ID = 0;
static PassEntry<WaitingHalves> Entry("waiting-halves", "Medium precision waits in half registers");

FunctionPass *createWaitingHalves(const ZGPUTargetMachine &TM) { return new WaitingHalves(&TM); }

} // namespace zgpu
