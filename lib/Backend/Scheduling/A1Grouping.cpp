/*
 * Turns the value of a1 that a sample carries as an immediate into a move in front of it, and
 * picks the blocks where that happens early. groupA1Samples() collects the blocks with several
 * opcodes of such samples, weighs their register pressure and their loops, and hands the chosen
 * ones to rewriteA1Block(). The rewrite walks a block once from the top and tracks what a1 holds,
 * so that neighbours with the same value share a move. A sample that is done has the immediate
 * ~0u, which lets a later run over the same block pass over it.
 */
#include "Backend/Scheduling/A1Grouping.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool>
    SimpleA1Grouping("simple-a1-grouping",
                     cl::desc("Only use register pressure of BB to control A1 grouping heuristic"),
                     cl::init(false), cl::Hidden);

namespace {

/// A block whose samples with a1 are of several kinds.
struct MixedBlock {
  MachineBasicBlock *MBB;
  unsigned Pressure;
  unsigned NumInstrs = 0, NumTextures = 0, NumLoadStores = 0;
  bool IsSelected = false;
};

} // namespace

static bool isMixed(const MachineBasicBlock &MBB) {
  // Zero stands for no sample yet. Two samples with the same opcode but different values don't
  // make a block mixed.
  unsigned First = 0;
  for (const MachineInstr &MI : MBB) {
    if (!TEXInstrInfo::isA1Form(MI))
      continue;
    if (First && First != MI.getOpcode())
      return true;
    First = MI.getOpcode();
  }
  return false;
}

/// Others than samples have a move of their own. When a sample has come between, it is repeated.
bool rewriteA1Block(MachineBasicBlock &MBB) {
  std::optional<uint32_t> Current;  // what a sample has left in a1
  MachineInstr *LastMove = nullptr; // that was there before
  bool IsChanged = false;
  MachineFunction &MF = *MBB.getParent();
  const ZGPUInstrInfo &TII = *MF.getSubtarget<ZGPUSubtarget>().getInstrInfo();
  for (MachineInstr &MI : make_early_inc_range(MBB)) {
    if (Current && LastMove && MI.readsRegister(ZGPU::HW_A1) &&
        !ZGPUInstrInfo::isExtendRegUseInstruction(MI)) {
      // The copy reads the sources of the old move further down, so a kill flag in between would
      // end their life too early.
      for (const MachineOperand &Op : LastMove->uses())
        if (Op.isReg() && Op.getReg().isVirtual())
          MF.getRegInfo().clearKillFlags(Op.getReg());
      MBB.insert(MI, MF.CloneMachineInstr(LastMove));
      Current = std::nullopt;
    }
    // Moves inserted below don't come by here, because the range has already stepped past MI.
    // Another writer of a1 makes the value unknown, and the next sample gets a move even for an
    // equal number.
    if (MI.modifiesRegister(ZGPU::HW_A1, &TII.getRegisterInfo())) {
      Current = std::nullopt;
      LastMove = &MI;
    }
    if (!TEXInstrInfo::isA1Form(MI))
      continue;
    unsigned TypeField = TEXInstrInfo::getTexTypeField(MI);
    if (TypeField != 1 && TypeField != 3 && TypeField != 7)
      continue;
    MachineOperand &A1 = MI.getOperand(MI.getNumOperands() - (LDSTInstrInfo::isStore(MI) ? 3 : 2));
    const uint32_t Value = A1.getImm();
    if (Value == ~0u)
      continue; // it has its move
    // Values 5, 5, 7 in a row give two moves, before the first and the third sample.
    if (Current != Value)
      BuildMI(MBB, MI, MI.getDebugLoc(), TII.get(ZGPU::IMOVA1i), ZGPU::HW_A1)
          .addImm(Value)
          .addImm(0);
    Current = Value;
    IsChanged = true;
    A1.setImm(-1);
    // The sample's own operand is just an immediate, so this use right behind it keeps a1 live
    // across the sample.
    BuildMI(MBB, std::next(MI.getIterator()), MI.getDebugLoc(), TII.get(ZGPU::EXTENDREGUSE))
        .addReg(ZGPU::HW_A1)
        .addImm(0);
  }
  return IsChanged;
}

/// Does the block do about the same as a selected one, with registers to spare?
static bool isSpared(const MixedBlock &Block, ArrayRef<MixedBlock> Blocks, unsigned Threshold) {
  // The counts have to fit all selected blocks, not just one. The margin is added on both sides
  // because the numbers are unsigned: 100 instructions match 114, but not 115.
  constexpr unsigned MostDifference = 14;
  return !Block.IsSelected && all_of(Blocks, [&](const MixedBlock &Selected) {
    return !Selected.IsSelected ||
           (Block.Pressure < Threshold && Block.NumLoadStores == Selected.NumLoadStores &&
            Block.NumTextures == Selected.NumTextures &&
            Block.NumInstrs + MostDifference >= Selected.NumInstrs &&
            Selected.NumInstrs + MostDifference >= Block.NumInstrs);
  });
}

void groupA1Samples(MachineFunction &MF, const MachineLoopInfo *MLI, const LivenessMap &Pressures,
                    unsigned FunctionPressure) {
  if (Pressures.empty() || !(MLI || SimpleA1Grouping))
    return;
  // The fraction is cut off, so 40 registers give a threshold of 26.
  const unsigned Threshold = 0.66 * FunctionPressure;
  std::vector<MixedBlock> Mixed;
  SmallPtrSet<const MachineLoop *, 8> HotLoops;
  for (MachineBasicBlock &MBB : MF) {
    auto Found = Pressures.find(MBB.getNumber());
    MixedBlock Block = {&MBB, Found == Pressures.end() ? 0 : Found->second.PeakPressure};
    // With 50 registers in the function a block is hot from 48 on. It needn't be mixed itself: its
    // innermost loop is marked, and mixed blocks directly in that loop are selected.
    if (MLI && 0.95 * FunctionPressure < Block.Pressure)
      if (const MachineLoop *Loop = MLI->getLoopFor(&MBB))
        HotLoops.insert(Loop);
    if (isMixed(MBB))
      Mixed.push_back(Block);
  }
  if (SimpleA1Grouping) {
    for (const MixedBlock &Block : Mixed)
      if (Block.Pressure > Threshold)
        rewriteA1Block(*Block.MBB);
    return;
  }
  for (MixedBlock &Block : Mixed) {
    // Outside of loops getLoopFor() gives null, which is never in the set.
    Block.IsSelected = HotLoops.count(MLI->getLoopFor(Block.MBB));
    Block.NumInstrs = Block.MBB->size();
    for (const MachineInstr &MI : *Block.MBB)
      if (MI.getOpcode() == ZGPU::ITEX || MI.getOpcode() == ZGPU::ITEXMUL ||
          ZGPUInstrInfo::isTextureInstruction(MI))
        ++Block.NumTextures;
      else
        Block.NumLoadStores += ZGPUInstrInfo::isLoadStoreInstruction(MI);
  }
  if (none_of(Mixed, [](const MixedBlock &Block) { return Block.IsSelected; }))
    return;
  std::vector<MachineBasicBlock *> Rewritten;
  // A selected block is never spared. Another mixed block goes along unless its pressure is below
  // the threshold and its counts resemble the selected ones.
  for (const MixedBlock &Block : Mixed)
    if (!isSpared(Block, Mixed, Threshold))
      Rewritten.push_back(Block.MBB);
  for (MachineBasicBlock *MBB : Rewritten)
    rewriteA1Block(*MBB);
}

} // namespace zgpu
