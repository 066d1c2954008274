//===- RepeatMerging.cpp - One instruction for consecutive registers ------===//
//
// The ALUs can run an instruction up to four times, each time with the next registers:
//
//   FADDrr r0, r4, r8                (rpt2)FADDrr r0, (r)r4, r8
//   FADDrr r1, r5, r8        =>
//   FADDrr r2, r6, r8
//
// That takes a third of the words. It also takes the same time, since the waits are there already:
// only instructions that follow one another without any become one, so each run starts when its
// instruction did.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/Passes.h"
#include "Backend/Latency/ZGPUPostLatencyPass.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/Chips.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace zgpu {

/// What an instruction may carry for all of its runs: they come before the first.
static constexpr uint64_t BeforeFirstRun = Mod::LongSync | Mod::ShortSync | Mod::Jump;

static constexpr unsigned MaxRuns = 4, MaxSources = 3;

static unsigned countSources(const MachineInstr &MI) {
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_MOV:
    return 1;
  case ZGPU::ZIC_ALU2:
    return 2;
  case ZGPU::ZIC_ALU3:
    return 3;
  default:
    return 0;
  }
}

/// Where two runs with halves share a cycle, whoever reads the results would come too early.
static bool isFasterRepeated(const MachineInstr &MI) {
  return getTargetFeatureFlag(ChipFlag::ZF_PACKS_HALF_REPEATS) &&
         ZGPUInstrInfo::isHalfPrecisionDst(MI);
}

static bool isRepeated(const MachineInstr &MI) {
  uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  if (MI.getOpcode() == ZGPU::BARYi) // always reads a pair of coordinates
    Mods &= ~uint64_t(Mod::Source1Increments);
  return Mod::RepeatBits.get(Mods);
}

/// Has MI one result in a general register, plain sources behind it, and no repeat yet?
static bool isRepeatable(const MachineInstr &MI) {
  constexpr unsigned SpecialMove = 2;
  const unsigned NumSources = countSources(MI);
  if (!NumSources || MI.getNumOperands() != MI.getNumExplicitOperands() ||
      MI.getNumOperands() < NumSources + 2 || !ZGPUInstrInfo::hasInstrModifiers(MI) ||
      !ZGPUInstrInfo::getInstrModifiers(MI) || ZGPUInstrInfo::getNumDefs(MI) != 1 ||
      MI.hasUnmodeledSideEffects() || MI.mayLoadOrStore() || isRepeated(MI) ||
      ZGPUInstrInfo::isRelativeAddressing(MI) || ZGPUInstrInfo::hasLocalMemoryOperand(MI))
    return false;
  if (NumSources == 1 && (ZGPUInstrInfo::getISAOpcode(MI) == SpecialMove ||
                          ZGPUInstrInfo::isMOVS(MI) || ZGPUInstrInfo::isGetCycle(MI) ||
                          ZGPUInstrInfo::isGetFiberID(MI) || ZGPUInstrInfo::isMultiCopy(MI)))
    return false;
  if (NumSources == 3 && (ZGPUInstrInfo::isMMAD32Instruction(MI) || ZGPUInstrInfo::isWMM(MI)))
    return false;
  const MachineOperand &Result = MI.getOperand(0);
  return !isFasterRepeated(MI) && Result.isReg() && Result.isDef() && Result.getReg() &&
         ZGPURegisterInfo::isGeneralPurposeRegisterClass(
             ZGPURegisterInfo::getPhysRegClass(Result.getReg()));
}

/// Is B the register that lies Distance behind A?
static bool isBehind(Register A, Register B, unsigned Distance) {
  return B == A + Distance &&
         ZGPURegisterInfo::getPhysRegClass(A) == ZGPURegisterInfo::getPhysRegClass(B);
}

static bool canAdvance(Register Reg) {
  const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Reg);
  return ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC) ||
         ZGPURegisterInfo::isConstRegisterClass(RC);
}

/// Can Next be run number Step of First? Run 1 decides which sources advance.
static bool continues(const MachineInstr &First, const MachineInstr &Next, unsigned Step,
                      unsigned (&Advances)[MaxSources], const TargetRegisterInfo &TRI) {
  // The modifier word is the last operand.
  if (Next.getOpcode() != First.getOpcode() || Next.getNumOperands() != First.getNumOperands() ||
      !isRepeatable(Next) ||
      !isBehind(First.getOperand(0).getReg(), Next.getOperand(0).getReg(), Step))
    return false;
  const bool IsInterpolation = ZGPUInstrInfo::isInterpolationInstr(First);
  const unsigned NumSources = countSources(First);
  for (unsigned I = 1, E = First.getNumOperands(); I != E; ++I) {
    const MachineOperand &A = First.getOperand(I), &B = Next.getOperand(I);
    if (IsInterpolation && I == 1) { // the slot always advances
      if (!A.isImm() || !B.isImm() || B.getImm() != A.getImm() + Step)
        return false;
      continue;
    }
    if (I + 1 == E) {
      if (!A.isImm() || !B.isImm() || B.getImm() != int64_t(A.getImm() & ~BeforeFirstRun))
        return false;
      continue;
    }
    if (!A.isReg() || !B.isReg()) {
      if (!A.isIdenticalTo(B))
        return false;
      continue;
    }
    // All runs may read before the first one writes.
    const Register Old = A.getReg(), New = B.getReg();
    for (unsigned Run = 0; Run != Step; ++Run)
      if (New && TRI.regsOverlap(First.getOperand(0).getReg() + Run, New))
        return false;
    const bool IsSource = I <= NumSources && !IsInterpolation;
    if (Step == 1 && IsSource)
      Advances[I - 1] = Old != New;
    if (IsSource && Advances[I - 1] ? !canAdvance(Old) || !isBehind(Old, New, Step) : Old != New)
      return false;
  }
  return true;
}

/// The coordinates of an interpolation are two registers, of which only the first is named.
static bool overwritesCoordinates(const MachineInstr &MI, unsigned Runs,
                                  const TargetRegisterInfo &TRI) {
  if (MI.getOpcode() != ZGPU::BARYi || !MI.getOperand(2).isReg())
    return false;
  const Register Coordinates = MI.getOperand(2).getReg();
  for (unsigned Run = 0; Run != Runs; ++Run)
    for (unsigned I : {0, 1})
      if (TRI.regsOverlap(MI.getOperand(0).getReg() + Run, Coordinates + I))
        return true;
  return false;
}

bool canFormRepeat(const MachineInstr &First, const MachineInstr &Next) {
  const TargetRegisterInfo &TRI = *First.getMF()->getSubtarget().getRegisterInfo();
  unsigned Advances[MaxSources] = {};
  return isRepeatable(First) && continues(First, Next, 1, Advances, TRI) &&
         !overwritesCoordinates(First, 2, TRI);
}

/// Makes First do what the instructions behind it do, Runs - 1 in number, and erases them. The
/// registers that it doesn't name become implicit operands.
static void merge(MachineInstr &First, unsigned Runs, const unsigned (&Advances)[MaxSources]) {
  MachineInstrBuilder Builder(*First.getMF(), First);
  const unsigned NumOperands = First.getNumOperands();
  for (unsigned Run = 1; Run != Runs; ++Run) {
    MachineInstr &Next = *std::next(First.getIterator());
    for (unsigned I = 0; I != NumOperands; ++I) {
      const MachineOperand &Op = Next.getOperand(I);
      if (!Op.isReg() || !Op.getReg())
        continue;
      if (Op.isDef())
        Builder.addReg(Op.getReg(), RegState::ImplicitDefine | getDeadRegState(Op.isDead()));
      else if (I <= MaxSources && Advances[I - 1])
        Builder.addReg(Op.getReg(), RegState::Implicit | getKillRegState(Op.isKill()) |
                                        getUndefRegState(Op.isUndef()));
      else
        First.getOperand(I).setIsKill(Op.isKill());
    }
    Next.eraseFromParent();
  }
  ZGPUInstrInfo::setRepeat(First, Advances, Runs - 1);
}

void ZGPUPostLatencyPass::mergeRepeats() {
  if (TM->getCompileOptions().DisableRepeatMerging)
    return;
  SmallPtrSet<const MachineBasicBlock *, 8> Preamble; // the scalar ALU repeats nothing
  if (MachineBasicBlock *End = TM->getPreamble(*MF))
    Preamble.insert(idf_begin(End), idf_end(End));
  const TargetRegisterInfo &TRI = TII->getRegisterInfo();
  for (MachineBasicBlock &MBB : *MF) {
    if (Preamble.count(&MBB))
      continue;
    for (MachineInstr &First : MBB) {
      auto Next = std::next(First.getIterator());
      if (Next == MBB.end() || Next->getOpcode() != First.getOpcode() || !isRepeatable(First))
        continue;
      unsigned Runs = 1, Advances[MaxSources] = {};
      while (Runs != MaxRuns && Next != MBB.end() && continues(First, *Next, Runs, Advances, TRI) &&
             !overwritesCoordinates(First, Runs + 1, TRI)) {
        ++Runs;
        ++Next;
      }
      if (Runs == 1)
        continue;
      merge(First, Runs, Advances);
    }
  }
}

} // namespace zgpu
