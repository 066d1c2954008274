#include "Backend/Scheduling/ZGPUScheduleDAG.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineFrameInfo.h"

using namespace llvm;

namespace zgpu {

ZGPUScheduleDAG::ZGPUScheduleDAG(MachineFunction &MF, bool IsPostRA)
    : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), TII(*TM.getInstrInfo()),
      IsPostRA(IsPostRA), Live(MF), TracksRegs(!IsPostRA), Clock(MF, Live, IsPostRA),
      KeepsLockRegions(SchedulerOption::AvoidSamInLockRegion &&
                       getTargetFeatures().getWorkarounds().PostSchedA0Workaround()),
      // Where waves give up their registers at a barrier, nothing is computed early.
      PassesBarriers(!MF.getInfo<ZGPUMachineFunctionInfo>()->HasBarrierSaves),
      Builder(std::make_unique<SchedGraphBuilder>(MF, IsPostRA)) {}

ZGPUScheduleDAG::~ZGPUScheduleDAG() = default;

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

/// Does the instruction end a region?
bool ZGPUScheduleDAG::keepsPlace(const MachineInstr &MI) const {
  using namespace ZGPU;
  if (HasLockRegions && ZGPUInstrInfo::isRelativeAddressing(MI))
    return true;
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZIC_ALU2:
  case ZIC_ALU3:
  case ZIC_EFU:
  case ZIC_TEX:
    return false;
  case ZIC_MOV:
    return ZGPUInstrInfo::isGetCycle(MI) || (!IsPostRA && ZGPUInstrInfo::isMOVS(MI));
  case ZIC_LDST:
    // A packet of a pipe is written before it is committed, and read before it is given back.
    if (MI.getOpcode() == PIPCr || MI.getOpcode() == PIPCw)
      return true;
    // Others fill constant registers, which can be reached through a0.
    return LDSTInstrInfo::isNonGPRDestTransfer(MI) || LDSTInstrInfo::isSTOREsc(MI) ||
           LDSTInstrInfo::isSTOREc(MI);
  case ZIC_FLOW:
    return !ZGPUInstrInfo::isKill(MI);
  case ZIC_SYNC:
    return !PassesBarriers || !(SchedGraphBuilder::isFence(MI) || SchedGraphBuilder::isBarrier(MI));
  case ZIC_FAKE:
    return IsPostRA ||
           !(MI.isCopy() || MI.isImplicitDef() || ZGPUInstrInfo::isInsert(MI) ||
             ZGPUInstrInfo::isSubgroupArithPseudo(MI) || MI.getOpcode() == EXTRACT_HALFREG);
  default:
    return true;
  }
}

/// Finds the registers that the function needs in the order that it has. Those up to the number
/// that costs a wave are free, too, and all that only cost waves that aren't needed.
void ZGPUScheduleDAG::measurePressure(ArrayRef<MachineBasicBlock *> Order,
                                      const MachineLoopInfo &Loops) {
  constexpr unsigned HighPressure = 193;
  RegCount Peak;
  BlockPressure.assign(MF.getNumBlockIDs(), 0);
  for (MachineBasicBlock *MBB : Order) {
    unsigned &Highest = BlockPressure[MBB->getNumber()];
    Live.enterBlock(*MBB);
    for (MachineInstr &MI : reverse(*MBB)) {
      passBelow(MI);
      const unsigned Full = Live.getNumFull(), Half = Live.getNumHalf();
      Highest = std::max(Highest, Full + (Half + 1) / 2);
      Peak.Full = std::max(Peak.Full, int(Full));
      Peak.Half = std::max(Peak.Half, int(Half));
    }
    Live.leaveBlock(*MBB);
    NumHighPressureBlocks += Highest >= HighPressure;
  }
  // Private registers don't pay where many values are alive.
  constexpr unsigned ManyVirtRegs = 400;
  constexpr int ManyAlive = 64;
  if (MRI.getNumVirtRegs() > ManyVirtRegs && std::max(Peak.Full, Peak.Half) > ManyAlive)
    TM.getCompileOptions().EnableBGPR = false;
  // Halves take a file of their own, with room for eight in each quad. The allocator doesn't fill
  // every gap, and the stack pointer needs a register, too.
  const unsigned MostQuads = getAvailableQuads(TM, *MF.getFunction().getParent());
  int Gaps = MF.getFrameInfo().getObjectIndexEnd() > 0 ? 3 : 2;
  const unsigned Full = (Peak.Full + 3) / 4, Half = (Peak.Half + 7) / 8;
  const unsigned Quads = std::min(Full + Half, MostQuads);
  const unsigned Mode = getExpectedWaveMode(MF);
  unsigned Free = std::min(getFreeQuads(TM, Quads, Mode), MostQuads - Quads);
  // Waves that nobody needs are given away.
  while (Quads + Free < MostQuads &&
         getNumWaves(Quads + Free + 1, Mode) >= getNeededWaves(MF, Loops))
    ++Free;
  // At the limit a gap becomes a spill, and vectors leave gaps of a whole quad. Kernels have mostly
  // scalars.
  if (Quads + Free == MostQuads && !isKernel(MF.getFunction()))
    Gaps += 8;
  Registers = RegStore({int(4 * Full) - Gaps, int(8 * Half) - Gaps}, Free);
  FunctionPeakPressure = Peak.Full + (Peak.Half + 1) / 2;
  // What is computed early lives through the barrier. Calls want registers of their own, and large
  // functions spill around barriers.
  constexpr unsigned ManyRegs = 64;
  PassesBarriers &= !MF.getFrameInfo().hasCalls() && FunctionPeakPressure <= ManyRegs;
  FreeRegs = 4 * (Quads + Free);
}

void ZGPUScheduleDAG::passBelow(const MachineInstr &MI) {
  for (const MachineOperand &Op : MI.operands())
    if (Op.isReg() && Op.isDef() && Op.getReg().isVirtual())
      Live.erase(Op.getReg());
  for (unsigned Number = 0, End = MI.getNumOperands(); Number != End; ++Number) {
    const MachineOperand &Op = MI.getOperand(Number);
    if (!Op.isReg() || Op.isDef() || !Op.getReg().isVirtual())
      continue;
    if (MI.isPHI() && TracksRegs)
      Live.addPHIUse(*MI.getOperand(Number + 1).getMBB(), Op.getReg());
    else
      Live.insert(Op.getReg());
  }
}

void ZGPUScheduleDAG::scheduleBlock(MachineBasicBlock &MBB) {
  BB = &MBB;
  HasLockRegions =
      KeepsLockRegions && any_of(MBB, [](const MachineInstr &MI) {
        return ZGPUInstrInfo::isTextureInstruction(MI) || ZGPUInstrInfo::isLoadStoreInstruction(MI);
      });
  NumBlockInstrs = MBB.size();
  Graph.reserve(NumBlockInstrs);
  // A long block is cut into pieces: what is far apart doesn't wait for each other anyway.
  constexpr unsigned LongBlock = 6000, LongestPiece = 1000;
  const unsigned Longest = NumBlockInstrs > LongBlock ? LongestPiece : LongBlock;
  auto KeepLiveSets = [&](const MachineInstr &MI) {
    if (TracksRegs)
      passBelow(MI);
  };

  if (TracksRegs)
    Live.enterBlock(*BB);
  const MachineInstr *Prologue = findLastOfPrologue(*BB);
  auto IsTop = [&](Iterator I) {
    return I == BB->begin() || (Prologue && &*std::prev(I) == Prologue);
  };
  // The instruction before I, with what follows it.
  auto GetPrevious = [&](Iterator I) {
    do
      --I;
    while (SchedGraphBuilder::followsAnother(*I) && !IsTop(I));
    return I;
  };
  auto IsMovable = [&](const MachineInstr &MI) {
    return !SchedGraphBuilder::followsAnother(MI) && !keepsPlace(MI);
  };
  Iterator End = BB->end();
  while (!IsTop(End)) {
    const Iterator Last = GetPrevious(End);
    if (!IsMovable(*Last) || movesToOutput(*Last)) {
      while (End != Last)
        KeepLiveSets(*--End);
      continue;
    }
    RegionEnd = End;
    RegionBegin = Last;
    for (unsigned Length = 1; Length != Longest && !IsTop(RegionBegin); ++Length) {
      const Iterator Next = GetPrevious(RegionBegin);
      if (!IsMovable(*Next))
        break;
      RegionBegin = Next;
    }
    const bool IsAtStart = RegionBegin == BB->begin();
    const Iterator Before = IsAtStart ? BB->end() : std::prev(RegionBegin);
    scheduleRegion();
    End = IsAtStart ? BB->begin() : std::next(Before);
  }
  while (End != BB->begin())
    KeepLiveSets(*--End);
  if (TracksRegs)
    Live.leaveBlock(*BB);
}

/// What comes in at the start of a function stays at its start.
const MachineInstr *ZGPUScheduleDAG::findLastOfPrologue(const MachineBasicBlock &MBB) {
  const MachineInstr *Last = nullptr;
  for (const MachineInstr &MI : MBB)
    if (MI.isPHI() || ZGPUInstrInfo::isExtendRegUseInstruction(MI) || isInitialOrSymbolMove(MI))
      Last = &MI;
    else if (!MI.isCopy() && !MI.isDebugInstr())
      break;
  return Last;
}

/// Is the instruction one of the moves that stand right before the output that reads them?
bool ZGPUScheduleDAG::movesToOutput(const MachineInstr &MI) const {
  if (IsPostRA || !ZGPUInstrInfo::isMovInstruction(MI) || !MI.getOperand(0).isReg() ||
      !MI.getOperand(0).getReg().isVirtual())
    return false;
  return any_of(MRI.use_nodbg_instructions(MI.getOperand(0).getReg()),
                [](const MachineInstr &User) { return isOutputInstruction(User.getOpcode()); });
}

//===----------------------------------------------------------------------===//
// Regions
//===----------------------------------------------------------------------===//

void ZGPUScheduleDAG::scheduleRegion() {
  Builder->build(Graph, RegionBegin, RegionEnd);
  if (SchedulerOption::DotSched)
    Graph.writePicture(*BB);
  orderRegion();
}

void ZGPUScheduleDAG::orderRegion() {
  Clock.order(Graph, Order, Registers);
  std::sort(find_if(Order, [](unsigned) { return !mayMove(); }), Order.end(), std::greater<>());
  for (unsigned Node : Order) {
    place(*Graph.Nodes[Node].MI);
    Graph.forEachFollower(Node, [&](MachineInstr &MI) { place(MI); });
  }
}

/// Makes an instruction the last one of the region.
void ZGPUScheduleDAG::place(MachineInstr &MI) {
  if (IsPostRA) // the last reader may be another one now
    for (MachineOperand &Op : MI.operands())
      if (Op.isReg() && Op.isUse())
        Op.setIsKill(false);
  if (MI.getParent())
    BB->splice(RegionEnd, BB, &MI);
  else
    BB->insert(RegionEnd, &MI);
}

} // namespace zgpu
