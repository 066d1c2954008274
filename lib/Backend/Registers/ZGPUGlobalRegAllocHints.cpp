//===- ZGPUGlobalRegAllocHints.cpp - What shapes the allocation beforehand ===//
//
// Before registers are given out:
//
//   arrays that would overflow the register file move to the stack
//   sources of long-latency instructions are protected until these have read them
//   PHIs get hints to share a register, halves are tied to their full registers
//   every interval gets its priority
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Register arrays
//===----------------------------------------------------------------------===//

/// Opcodes that can read an array's member when the array is on the stack.
static bool canReadFromStack(unsigned Opcode) {
  switch (Opcode) {
  case TargetOpcode::PHI:
  case TargetOpcode::COPY:
  case ZGPU::EXTENDREGUSE:
  case ZGPU::EXTENDREGUSE2:
  case ZGPU::EXTENDREGUSE3:
  case ZGPU::EXTENDREGUSE4:
  case ZGPU::FMOVrr:
  case ZGPU::HFMOVrr:
  case ZGPU::HIMOVrr:
  case ZGPU::IMOVrr:
  case ZGPU::HIMOVar:
  case ZGPU::IMOVar:
  case ZGPU::HIMOVra:
  case ZGPU::IMOVra:
    return true;
  }
  return false;
}

/// The operand that names the array of a move through a0, -1 for other instructions.
static int getArrayOperand(unsigned Opcode) {
  switch (Opcode) {
  case ZGPU::HIMOVar:
  case ZGPU::IMOVar:
    return 0;
  case ZGPU::HIMOVra:
  case ZGPU::IMOVra:
    return 1;
  }
  return -1;
}

void ZGPUGlobalRegAlloc::demoteRegisterArrays() {
  SetVector<unsigned> Seen;
  SmallVector<std::pair<Register, unsigned>, 4> Arrays;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      int Idx = getArrayOperand(MI.getOpcode());
      if (Idx < 0 || !MI.getOperand(Idx).isReg())
        continue;
      Register Reg = MI.getOperand(Idx).getReg();
      if (!Reg.isVirtual() || hintType(Reg) != ZGPURI::RegMustVec)
        continue;
      ZGPURI::VecRegHint Hint = vectorHint(Reg);
      Register First = Reg - Hint.VecHeadDistance();
      unsigned Count = Hint.getNumRegs();
      if (!Seen.insert(First))
        continue;
      LargestRegisterArray = std::max(LargestRegisterArray, Count);
      bool Qualifies = true;
      for (unsigned I = 0; I < Count; ++I)
        Qualifies &= all_of(MRI->use_nodbg_instructions(First + I),
                            [](MachineInstr &User) { return canReadFromStack(User.getOpcode()); });
      if (Qualifies)
        Arrays.push_back({First, Count});
    }
  for (auto [First, Count] : Arrays)
    demoteRegisterArray(First, Count);
}

void ZGPUGlobalRegAlloc::demoteRegisterArray(Register First, unsigned Count) {
  const RegClass *RC = MRI->getRegClass(First);
  SmallVector<GRALocation, 16> Slots;
  for (unsigned I = 0; I < Count; ++I) {
    ZGPURI::setRegAllocationHint(*MF, First + I, ZGPURI::RegNone, 0, /*Force=*/true);
    Slots.push_back(getSlotLocation(createSpillSlot(RC), RC));
  }

  auto CreateGroup = [&](unsigned Length) {
    Register New = MRI->createVirtualRegister(RC);
    for (unsigned I = 1; I < Length; ++I)
      MRI->createVirtualRegister(RC);
    ZGPURI::setVectorRegHints(*MF, New, ZGPURI::RegMustVec, Length);
    return New;
  };
  auto StoreGroupAfter = [&](MachineInstr &MI, Register Group, unsigned FirstMember,
                             unsigned Length) {
    MBBIter Next = std::next(MI.getIterator());
    for (unsigned I = 0; I < Length; ++I)
      insertSpill(*MI.getParent(), Next, Slots[FirstMember + I], Group + I);
  };
  auto LoadBefore = [&](MachineBasicBlock &MBB, MBBIter Pos, Register Reg, unsigned Member) {
    insertReload(MBB, Pos, Reg, Slots[Member]);
  };

  SetVector<MachineInstr *> Extensions;
  for (unsigned I = 0; I < Count; ++I) {
    SmallVector<MachineOperand *, 8> Operands;
    for (MachineOperand &MO : MRI->reg_nodbg_operands(First + I))
      Operands.push_back(&MO);
    for (MachineOperand *MO : Operands) {
      MachineInstr &MI = *MO->getParent();
      MachineBasicBlock &MBB = *MI.getParent();
      if (getArrayOperand(MI.getOpcode()) == int(MI.getOperandNo(MO))) {
        Register Group = CreateGroup(Count);
        for (unsigned M = 0; M < Count; ++M)
          LoadBefore(MBB, MI, Group + M, M);
        MO->setReg(Group + I);
        if (MI.getOpcode() == ZGPU::IMOVar || MI.getOpcode() == ZGPU::HIMOVar)
          StoreGroupAfter(MI, Group, 0, Count);
        continue;
      }
      if (MO->isDef() && MI.getNumExplicitDefs() > 1) {
        // Inserts and loads write several members, and these must stay together.
        const unsigned FirstDef = MI.getOperandNo(MO);
        unsigned Length = 1;
        while (FirstDef + Length < MI.getNumExplicitDefs() && I + Length < Count &&
               MI.getOperand(FirstDef + Length).getReg() == First + I + Length)
          ++Length;
        Register Group = CreateGroup(Length);
        for (unsigned M = 0; M < Length; ++M)
          MI.getOperand(FirstDef + M).setReg(Group + M);
        StoreGroupAfter(MI, Group, I, Length);
        continue;
      }
      if (MO->isDef()) {
        MBBIter Pos = MI.isPHI() ? MBB.getFirstNonPHI() : std::next(MI.getIterator());
        insertSpill(MBB, Pos, Slots[I], First + I);
        continue;
      }
      if (ZGPUInstrInfo::isExtendRegUseInstruction(MI)) {
        Extensions.insert(&MI);
        continue;
      }

      Register Loaded = MRI->createVirtualRegister(RC);
      if (MI.isPHI()) {
        assert(MI.getOperand(MI.getOperandNo(MO) + 1).isMBB() && "Unexpected PHI operand");
        MachineBasicBlock &From = *MI.getOperand(MI.getOperandNo(MO) + 1).getMBB();
        LoadBefore(From, From.getFirstTerminator(), Loaded, I);
      } else {
        assert(isPlainCopy(MI) && "Not expecting any other use");
        LoadBefore(MBB, MI, Loaded, I);
      }
      MO->setReg(Loaded);
    }
  }
  for (MachineInstr *MI : Extensions)
    MI->eraseFromParent();
}

//===----------------------------------------------------------------------===//
// Long-latency instructions
//===----------------------------------------------------------------------===//

/// Finds the groups of long-latency instructions that can be under way at the same time. A group
/// ends where somebody waits for one of its results, and when it is so long that its first
/// instruction has read its sources: each register is compared with all that may still read it.
void ZGPUGlobalRegAlloc::collectLatencyGroups() {
  constexpr unsigned MaxUniformRegs = 32, MostAtOnce = 512;
  if (LatencyGroupingMode == 1 && ExtendBlockMap.empty()) // no uniform registers
    return;
  for (MachineBasicBlock &MBB : *MF) {
    const GRABlockInfo &Info = getBlockInfo(MBB);
    if (!Info.HasLongLatency)
      continue;
    bool IsPreamble = options().EnableEarlyPreamble && isInPreamble(MBB);
    SmallVector<GRASlot, 16> Group;
    SmallPtrSet<const MachineInstr *, 16> Members;
    SmallDenseSet<unsigned, 32> UniformRegs;

    auto EndsGroup = [&](const MachineInstr &MI) {
      for (const MachineOperand &MO : MI.operands()) {
        if (!MO.isReg() || !MO.getReg().isVirtual())
          continue;
        bool IsUniformReg = isUniform(MO.getReg());
        if (LatencyGroupingMode == 1 && !IsUniformReg)
          continue;
        if (IsPreamble && IsUniformReg) {
          UniformRegs.insert(MO.getReg());
          if (UniformRegs.size() == MaxUniformRegs)
            return true;
          continue;
        }
        for (MachineInstr &Definition : MRI->def_instructions(MO.getReg()))
          if (Members.count(&Definition))
            return true;
      }
      return ZGPUInstrInfo::getInstrClass(MI.getOpcode()) == ZGPU::ZIC_SYNC;
    };

    GRASlot Slot = Info.StartSlot;
    for (MachineInstr &MI : MBB) {
      if (MI.isDebugInstr() || MI.isPHI())
        continue;
      Slot += 2;
      if (!Group.empty() && (Group.size() == MostAtOnce || EndsGroup(MI))) {
        Group.push_back(Slot);
        extendGroupSources(Group, IsPreamble);
        Group.clear();
        Members.clear();
        UniformRegs.clear();
      }
      if (isLongLatency(MI)) {
        Group.push_back(Slot);
        Members.insert(&MI);
      }
    }
    extendGroupSources(Group, IsPreamble);
  }
}

/// Such an instruction reads its sources some time after it was issued. Until the end of the window
/// nobody else may begin to use their registers. The windows jump ten instructions at a time.
void ZGPUGlobalRegAlloc::extendGroupSources(ArrayRef<GRASlot> Group, bool IsEarlyPreamble) {
  constexpr unsigned WindowStep = 10;
  if (Group.size() < 2)
    return;
  unsigned Last = Group.size() - 1;
  unsigned WindowEnd = IsEarlyPreamble ? std::min(Last, WindowStep - 1) : Last;
  for (unsigned K = 0; K < Last; ++K) {
    if (K == WindowEnd)
      WindowEnd = std::min(Last, K + WindowStep);
    GRASlot End = Group[WindowEnd], Begin = Group[K] + 2;
    if (Begin >= End)
      continue;
    const MachineInstr &MI = *getInstr(Group[K]);
    const bool HasSeveralResults = MI.getNumExplicitDefs() > 1;
    for (const MachineOperand &MO : MI.operands()) {
      if (!MO.isReg() || !MO.getReg().isVirtual() ||
          (LatencyGroupingMode == 1 && !isUniform(MO.getReg())))
        continue;
      GRALiveInterval *LI = findLiveInterval(MO.getReg(), FirstPiece);
      if (LI && !LI->covers(End))
        LatencyWindowsOf[LI].push_back({{Begin, End}, MO.isDef() && HasSeveralResults});
    }
  }
}

//===----------------------------------------------------------------------===//
// PHIs and halves
//===----------------------------------------------------------------------===//

/// All registers of a PHI prefer the register of the one that is alive first.
void ZGPUGlobalRegAlloc::hintPHIOperands() {
  if (MF->size() < 2)
    return;
  auto TakesHint = [this](Register Reg) {
    if (!Reg.isVirtual() || ZGPURI::hasRegAliasHint(*MF, Reg))
      return false;
    unsigned Type = hintType(Reg);
    return Type == ZGPURI::RegNone || Type == ZGPURI::RegMayVec || Type == ZGPURI::RegPref;
  };
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &PHI : MBB.phis()) {
      Register Result = PHI.getOperand(0).getReg();
      if (!TakesHint(Result))
        continue;
      GRALiveInterval *Best = findLiveInterval(Result, FirstPiece);
      assert(Best && "No live interval for PHI destination?");
      SmallVector<Register, 8> Regs = {Result};
      for (unsigned I = 1; I + 1 < PHI.getNumOperands(); I += 2) {
        const MachineOperand &Input = PHI.getOperand(I);
        if (!Input.isReg() || !TakesHint(Input.getReg()))
          continue;
        GRALiveInterval *LI = findLiveInterval(Input.getReg(), FirstPiece);
        assert(LI && "findLiveInterval fails");
        Regs.push_back(Input.getReg());
        if (LI->beginSlotIdx() < Best->beginSlotIdx())
          Best = LI;
      }
      for (Register Reg : Regs)
        if (Reg != Best->Reg)
          ZGPURI::setRegAllocationHint(*MF, Reg, ZGPURI::RegPref, Best->Reg);
    }
}

/// EXTRACT_HALFREG needs no code when its result lies in the register that it reads. The full
/// register then has to stay until the half isn't needed any more. Where that isn't safe the
/// instruction is left to become a real one.
void ZGPUGlobalRegAlloc::setupHalfRegAliases() {
  auto IsOrdinary = [this](Register Reg) {
    unsigned Type = Reg.isVirtual() ? hintType(Reg) : unsigned(ZGPURI::RegFixed);
    return (Type == ZGPURI::RegNone || Type == ZGPURI::RegMayVec || Type == ZGPURI::RegPref) &&
           !ZGPURI::hasRegAliasHint(*MF, Reg) && MRI->hasOneDef(Reg) && isAllocatable(Reg);
  };
  for (MachineInstr *MI : HalfExtractions) {
    Register Half = MI->getOperand(0).getReg(), Full = MI->getOperand(1).getReg();
    if (!IsOrdinary(Half) || !IsOrdinary(Full))
      continue;
    const RegClass *HalfRC = MRI->getRegClass(Half), *FullRC = MRI->getRegClass(Full);
    bool ShareStorage = (Unions->IsMode2 && FullRC == FullGPRC && HalfRC == HalfGPRC) ||
                        (FullRC == &ZGPU::UGPRCRegClass && HalfRC == &ZGPU::HUGPRCRegClass);
    if (!ShareStorage)
      continue;

    ZGPURI::setRegAllocationHint(*MF, Half, ZGPURI::RegNone, 0);
    ZGPURI::addRegAllocationHint(*MF, Half, Full);
    HalfRegAliases.push_back({Half, Full});
    GRALiveInterval *HalfLI = getOrCreateInterval(Half), *FullLI = getOrCreateInterval(Full);
    FullLI->IsSpillable = false;
    FullLI->IsSpillableKnown = true;
    FullLI->IsHalfRegAlias = true;
    for (GRASegment G : HalfLI->Segments)
      FullLI->addRange(G.Begin, G.End);
    FullLI->addUses(*HalfLI, ~0u, 0);
  }
}

/// Gives the halves registers of their own, so that the full ones can be spilled. Returns whether
/// there were any.
bool ZGPUGlobalRegAlloc::dissolveHalfRegAliases() {
  if (HalfRegAliases.empty())
    return false;
  for (auto [Half, Full] : HalfRegAliases) {
    ZGPURI::setRegAllocationHint(*MF, Half, ZGPURI::RegNone, 0, /*Force=*/true);
    GRALiveInterval *HalfLI = findLiveInterval(Half, FirstPiece);
    erase_value(AliasIntervals, HalfLI);
    HalfLI->IsAssigned = false;
    enqueue(*HalfLI, /*RelAddrBoost=*/false);
    for (GRALiveInterval *LI = findLiveInterval(Full, FirstPiece); LI; LI = LI->Child) {
      LI->IsHalfRegAlias = false;
      LI->IsSpillableKnown = false;
    }
  }
  HalfRegAliases.clear();
  return true;
}

//===----------------------------------------------------------------------===//
// Priorities
//===----------------------------------------------------------------------===//

/// Earlier intervals come first, and of those that begin together the lower register number. Above
/// that stand those that are hard to place.
void ZGPUGlobalRegAlloc::enqueue(GRALiveInterval &LI, bool RelAddrBoost) {
  constexpr unsigned BeginBits = 16, RegBits = 12;
  unsigned Shift =
      0; // only the order matters, so in a very long function several slots count as one
  while (FunctionEndSlot >> Shift >> BeginBits)
    ++Shift;
  unsigned Begin = LI.Segments.empty() ? 0 : LI.beginSlotIdx() >> Shift;
  unsigned Priority = ((1u << BeginBits) - 1 - Begin) << RegBits |
                      (~Register::virtReg2Index(LI.Reg) & ((1u << RegBits) - 1));

  bool IsEasyGroup = IsGenerousBudget && ZGPURI::isMustVecHint(hintType(LI.Reg));
  const RegClass *RC = MRI->getRegClass(LI.Reg);
  if (RC == &ZGPU::HUGPRCRegClass)
    Priority |= 1u << 30 | (IsEasyGroup ? 1u << 31 : 0);
  else if (RC == &ZGPU::UGPRCRegClass)
    Priority |= IsEasyGroup ? 1u << 29 : 0;
  else if (!StraightLineMode)
    Priority |= IsEasyGroup ? 1u << 31 : 0;
  if (LI.IsHalfRegAlias || (RelAddrBoost && LI.IsDstRelAddr &&
                            !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING)))
    Priority |= 1u << 30;
  LI.Priority = LI.IsDeferred ? Priority >> 1 : Priority;
  Unhandled.push(LI.Priority, &LI);
}

/// Outputs need a place in a row, and the values for them are best computed there. So they come
/// before anything but the inputs.
void ZGPUGlobalRegAlloc::preassignOutputPrefs() {
  if (StraightLineMode)
    return coalesceMovSources();
  stable_sort(InputIntervals, [](const GRALiveInterval *A, const GRALiveInterval *B) {
    return A->Priority > B->Priority;
  });
  for (IntervalList *List : {&InputIntervals, &OutputIntervals})
    for (GRALiveInterval *LI : *List)
      preassignVectorGroup(*LI);
  placePHIsOfOutputs();
}

} // namespace zgpu
