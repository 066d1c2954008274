//===- CollectWaveSizeStats.cpp - Counts for the choice of the wave size --===//
//
// Counts, in the finished code, what the cost model of WaveSizeStats.h wants to know.
// A block in a loop counts four times. The pass also notes which registers the
// function uses.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;

namespace zgpu {

using Stats = WaveSizeStats;

/// These counters say something about places, not about amounts.
static constexpr Stats::Counter NotWeighted[] = {Stats::BaryExtent, Stats::Branches,
                                                 Stats::LastEndOfInput};

namespace {

class CollectWaveSizeStats : public MachineFunctionPass {
public:
  static char ID;
  CollectWaveSizeStats() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Wavesize stats collection pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<MachineLoopInfo>();
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    const ZGPUTargetMachine &TM = getTargetMachine(MF);
    if (TM.getCompileOptions().DisableOptForLargeShader)
      return false;

    const MachineLoopInfo &Loops = getAnalysis<MachineLoopInfo>();
    const auto &FakePreamble = MF.getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs;
    Stats Total;
    LastTexture = NoTexture;
    for (const MachineBasicBlock &MBB : MF) {
      if ((isInPreamble(MBB) && &MBB != &MF.front()) || FakePreamble.count(&MBB))
        continue;
      Stats Block = collect(MBB);
      const MachineLoop *Loop = Loops.getLoopFor(&MBB);
      bool InLoop = Loop && Loop->getHeader() != &MBB;
      constexpr unsigned Iterations = 4;
      for (unsigned I = 0; InLoop && I < Stats::NumCounters; ++I)
        if (!is_contained(NotWeighted, Stats::Counter(I)))
          Block.Counters[I] *= Iterations;
      Total = addWaveSizeStats(Total, Block);
    }
    TM.Waves.recordFunctionWaveStats(Total);
    return false;
  }

private:
  Stats collect(const MachineBasicBlock &MBB) {
    Stats S;
    for (const MachineInstr &MI : MBB) {
      ++S[Stats::Instructions];
      bool IsPseudo = ZGPUInstrInfo::isPseudoInstruction(MI);
      if (!IsPseudo && ZGPUInstrInfo::hasInstrModifiers(MI))
        countWaits(MI, S);
      if (TEXInstrInfo::isSampleInst(MI))
        countSample(MI, S);
      else if (MI.getOpcode() == ZGPU::ITEX || MI.getOpcode() == ZGPU::ITEXMUL)
        ++S[Stats::InitialFetches];
      else if (ZGPUInstrInfo::isMovOrALUInstruction(MI) && !IsPseudo)
        countALU(MI, S);
      else
        countOther(MI, S);
    }
    return S;
  }

  static void countWaits(const MachineInstr &MI, Stats &S) {
    uint64_t Word = ZGPUInstrInfo::getInstrModifiers(MI);
    if (Word & Mod::EndOfInput)
      S[Stats::LastEndOfInput] = S[Stats::Instructions];
    if (Word & Mod::LongSync)
      ++S[Stats::LongSyncs];
    else if (Word & Mod::ShortSync)
      ++S[Stats::ShortSyncs];
  }

  void countSample(const MachineInstr &MI, Stats &S) {
    ++S[Stats::Samples];
    const MachineOperand *Texture = ZGPUInstrInfo::getTexIDOperand(MI);
    int64_t ID = Texture && Texture->isImm() ? Texture->getImm() : NoTexture;
    if (ID != NoTexture && ID == LastTexture)
      ++S[Stats::RepeatedSamples];
    LastTexture = ID;
  }

  static unsigned getExecutions(const MachineInstr &MI) {
    return Mod::RepeatCount.get(ZGPUInstrInfo::getInstrModifiers(MI)) + 1;
  }

  static void countOther(const MachineInstr &MI, Stats &S) {
    if (ZGPUInstrInfo::isEFUInstruction(MI)) {
      unsigned Opcode = MI.getOpcode();
      bool IsHalfRate =
          Opcode == ZGPU::HEXP2Hr || Opcode == ZGPU::HRSQHr || Opcode == ZGPU::HLOG2Hr;
      ++S[IsHalfRate ? Stats::HalfSingles : Stats::EFUs];
    } else if (MI.getOpcode() == ZGPU::NOP) {
      S[Stats::NopCycles] += MI.getOperand(0).getImm() + 1; // it repeats by an operand of its own
    } else if (ZGPUInstrInfo::isGlobalMemoryRead(MI)) {
      ++S[Stats::GlobalReads];
    } else if (FLOWInstrInfo::isBranch(MI) && MI.getOpcode() != ZGPU::SHPS) {
      ++S[Stats::Branches];
    }
  }

  /// Two executions of one instruction share a cycle.
  static void countALU(const MachineInstr &MI, Stats &S) {
    unsigned Executions = getExecutions(MI);
    const MachineOperand &Result = MI.getOperand(0);
    bool IsHalf = Result.isReg() && Result.isDef() && ZGPUInstrInfo::isHalfPrecisionDst(MI);
    S[IsHalf ? Stats::HalfPairs : Stats::FullPairs] += Executions / 2;
    S[IsHalf ? Stats::HalfSingles : Stats::FullSingles] += Executions % 2;
    if (Executions == 1)
      S[Stats::NopCycles] += Mod::NopCount.get(ZGPUInstrInfo::getInstrModifiers(MI));
    if (MI.getOpcode() == ZGPU::BARYi && MI.getOperand(1).isImm())
      S[Stats::BaryExtent] =
          std::max(S[Stats::BaryExtent], uint32_t(Executions - 1 + MI.getOperand(1).getImm()));
  }

  static constexpr int64_t NoTexture = -1;
  int64_t LastTexture = NoTexture; ///< in this function
};

} // namespace

char CollectWaveSizeStats::ID = 0;

static PassEntry<CollectWaveSizeStats> Entry("zgpu-wavesize-stats",
                                             "ZGPU Wavesize stats collection pass");

FunctionPass *createCollectWaveSizeStats() { return new CollectWaveSizeStats; }

} // namespace zgpu
