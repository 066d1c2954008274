//===- ZGPULocalityAnalysis.cpp - Do samples share lines of the cache? ----===//
//
//   sam t, x, y          Accesses that are on their way together form a group. It is good when its
//   sam t, x + 1, y      samples follow a row of their texture, and bad when they follow a column.
//   use of a result
//
// The driver's statistics have a verdict for each group. Nothing in the code changes.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/Passes.h"
#include "Backend/Scheduling/ZGPUScalarEvolution.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {

/// What the statistics call it.
enum class Locality : uint32_t { Unknown, Good, Bad };

/// The samples of an access group, in their order. Reads of memory belong to it, too, but nobody
/// judges them.
using SampleGroup = SmallVector<const MachineInstr *, 8>;

class ZGPULocalityAnalysis : public MachineFunctionPass {
public:
  static char ID;
  ZGPULocalityAnalysis() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU locality analysis pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesAll();
    AU.addRequired<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;
  void print(raw_ostream &OS, const Module *) const override;

private:
  Locality judge(const SampleGroup &Group, ZGPUScalarEvolution &Coordinates) const;
  Locality judgeOneTexture(ArrayRef<const MachineInstr *> Samples,
                           ZGPUScalarEvolution &Coordinates) const;

  const MachineLoopInfo *Loops = nullptr;
  std::vector<Locality> Verdicts; ///< one for each group
};

} // namespace

/// A group ends where somebody waits for one of its results.
static std::vector<SampleGroup> collectLongSyncGroups(const MachineBasicBlock &MBB) {
  std::vector<SampleGroup> Groups;
  DenseSet<Register> Results;
  bool IsOpen = false;
  for (const MachineInstr &MI : MBB) {
    const bool IsSample = TEXInstrInfo::isSampleInst(MI);
    if (IsSample || ZGPUInstrInfo::isGlobalMemoryRead(MI)) {
      if (!std::exchange(IsOpen, true))
        Groups.emplace_back();
      if (IsSample)
        Groups.back().push_back(&MI);
      for (const MachineOperand &Result : MI.defs())
        if (Result.getReg().isVirtual()) // others stand for components that nobody wants
          Results.insert(Result.getReg());
    } else if (!ZGPUInstrInfo::isExtendRegUseInstruction(MI) &&
               any_of(MI.uses(), [&](const MachineOperand &Source) {
                 return Source.isReg() && Results.count(Source.getReg());
               })) {
      IsOpen = false;
      Results.clear();
    }
  }
  return Groups;
}

static bool readSameTexture(const MachineInstr &A, const MachineInstr &B) {
  const MachineOperand *TextureA = ZGPUInstrInfo::getTexIDOperand(A);
  const MachineOperand *TextureB = ZGPUInstrInfo::getTexIDOperand(B);
  return TextureA && TextureB && TextureA->isIdenticalTo(*TextureB);
}

/// What some fetches add to their place themselves.
static Optional<int64_t> getOffset(const MachineInstr &Sample) {
  if (!ZGPUInstrInfo::isISamWithImmOffset(Sample.getOpcode()))
    return None;
  return Sample.getOperand(TEXInstrInfo::getISamImmOffsetOpIdx(Sample.getOpcode())).getImm();
}

Locality ZGPULocalityAnalysis::judgeOneTexture(ArrayRef<const MachineInstr *> Samples,
                                               ZGPUScalarEvolution &Coordinates) const {
  if (Samples.size() == 1)
    return Loops->getLoopFor(Samples[0]->getParent()) ? Locality::Unknown : Locality::Good;
  bool FollowsRow = true, FollowsColumn = true;
  for (size_t I = 1; I != Samples.size(); ++I) {
    Optional<double> X = Coordinates.getConstantDifference(*Samples[I], *Samples[I - 1], 0);
    Optional<double> Y = Coordinates.getConstantDifference(*Samples[I], *Samples[I - 1], 1);
    if (const auto From = getOffset(*Samples[I - 1]), To = getOffset(*Samples[I]); From && To) {
      X = X ? Optional<double>(*X + *To - *From) : None;
      Y = 0; // only buffers have them
    }
    const bool StaysInColumn = X && *X == 0, StaysInRow = Y && *Y == 0;
    FollowsRow &= StaysInRow && !StaysInColumn;
    FollowsColumn &= StaysInColumn && !StaysInRow;
  }
  return FollowsRow ? Locality::Good : FollowsColumn ? Locality::Bad : Locality::Unknown;
}

/// More than half of the textures must agree.
Locality ZGPULocalityAnalysis::judge(const SampleGroup &Group,
                                     ZGPUScalarEvolution &Coordinates) const {
  size_t Textures = 0, Good = 0, Bad = 0;
  for (ArrayRef<const MachineInstr *> Rest = Group; !Rest.empty(); ++Textures) {
    size_t Count = 1;
    while (Count != Rest.size() && readSameTexture(*Rest[Count - 1], *Rest[Count]))
      ++Count;
    const Locality Verdict = judgeOneTexture(Rest.take_front(Count), Coordinates);
    Good += Verdict == Locality::Good;
    Bad += Verdict == Locality::Bad;
    Rest = Rest.drop_front(Count);
  }
  return Good > Textures / 2  ? Locality::Good
         : Bad > Textures / 2 ? Locality::Bad
                              : Locality::Unknown;
}

bool ZGPULocalityAnalysis::runOnMachineFunction(MachineFunction &MF) {
  Loops = &getAnalysis<MachineLoopInfo>();
  ZGPUScalarEvolution Coordinates(MF.getRegInfo());
  Verdicts.clear();
  for (const MachineBasicBlock &MBB : MF)
    if (!isInPreamble(MBB))
      for (const SampleGroup &Group : collectLongSyncGroups(MBB))
        Verdicts.push_back(judge(Group, Coordinates));

  // The module is the only place for what the object's writer shall know.
  Module &M = const_cast<Module &>(*MF.getFunction().getParent());
  for (Locality Verdict : Verdicts) {
    Constant *Number = ConstantInt::get(Type::getInt32Ty(M.getContext()), uint32_t(Verdict));
    M.getOrInsertNamedMetadata(ModuleName::LongSyncGroupLocality)
        ->addOperand(MDNode::get(M.getContext(), ConstantAsMetadata::get(Number)));
  }
  return false;
}

void ZGPULocalityAnalysis::print(raw_ostream &OS, const Module *) const {
  static constexpr const char *Names[] = {"unknown", "good", "bad"};
  for (Locality Verdict : Verdicts)
    OS << Names[uint32_t(Verdict)] << '\n';
}

char ZGPULocalityAnalysis::ID = 0;
static PassEntry<ZGPULocalityAnalysis> Entry("zgpu-mapa", "ZGPU Locality analysis",
                                             /*CFGOnly=*/false, /*IsAnalysis=*/true);

FunctionPass *createZGPULocalityAnalysis() { return new ZGPULocalityAnalysis; }

} // namespace zgpu
