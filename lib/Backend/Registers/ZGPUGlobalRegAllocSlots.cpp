//===- ZGPUGlobalRegAllocSlots.cpp - Slots, and how many registers there are ===//
//
// Before anything is assigned three things are fixed: the number of registers that
// the shader may use, the slot of each instruction, and the registers that nobody
// may have. A shader whose inputs or outputs alone don't fit ends here.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/GlobalAllocatorOptions.h"
#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

void ZGPUGlobalRegAlloc::computeRegisterBudget() {
  RegisterBudget = 4 * getAvailableQuads(*ZTM, *MF->getFunction().getParent());
}

unsigned ZGPUGlobalRegAlloc::getMaxPHIsPerBlock(bool &HasHalfPHI) const {
  unsigned Max = 0;
  for (MachineBasicBlock &MBB : *MF) {
    unsigned Count = 0;
    for (MachineInstr &PHI : MBB.phis()) {
      Register Result = PHI.getOperand(0).getReg();
      assert(Result.isVirtual() && "a PHI before allocation defines a virtual register");
      HasHalfPHI |= MRI->getRegClass(Result) == HalfGPRC;
      ++Count;
    }
    Max = std::max(Max, Count);
  }
  return Max;
}

MachineInstr *ZGPUGlobalRegAlloc::getInstr(GRASlot Slot) const {
  assert(isInstSlot(Slot) && "SlotIdx must be an instruction slot.");
  assert(Slot / 2 < SlotIdxToInstr.size() && "Out of index");
  return SlotIdxToInstr[Slot / 2];
}

GRASlot ZGPUGlobalRegAlloc::getSlot(const MachineInstr &MI) {
  if (MI.isPHI())
    return getBlockInfo(*MI.getParent()).StartSlot;
  if (InstrToSlot.empty())
    for (size_t I = 0; I != SlotIdxToInstr.size(); ++I)
      InstrToSlot[SlotIdxToInstr[I]] = 2 * I;
  return InstrToSlot.lookup(&MI);
}

void ZGPUGlobalRegAlloc::buildIntervals() {
  numberInstructions();
  VRegToInterval.assign(MRI->getNumVirtRegs() + 1, nullptr);
  MostHalvesRead = 0;

  SmallPtrSet<MachineBasicBlock *, 8> EarlyPreamble;
  if (options().EnableEarlyPreamble)
    for (MachineBasicBlock *MBB : BlockOrder)
      if (isInPreamble(*MBB))
        EarlyPreamble.insert(MBB);
  for (MachineBasicBlock *MBB : reverse(BlockOrder))
    if (IsReversePostOrder)
      propagateLiveness(*MBB, EarlyPreamble);
    else
      computeBlockLiveness(*MBB, EarlyPreamble.count(MBB));

  extendUniformRanges();
  reserveFixedRegisters();
  addCallClobbers();
}

void ZGPUGlobalRegAlloc::numberInstructions() {
  GRASlot Counter = 0;
  for (MachineBasicBlock *MBB : BlockOrder) {
    getBlockInfo(*MBB).StartSlot = Counter;
    if (MBB->empty() || !MBB->front().isPHI())
      insertBlockHeadMarker(*MBB);
    SlotIdxToInstr.push_back(&MBB->front());
    for (MachineInstr &PHI : MBB->phis())
      for (unsigned I = 1; I + 1 < PHI.getNumOperands(); I += 2)
        getBlockInfo(*PHI.getOperand(I + 1).getMBB()).PHIInputs.push_back({&PHI, I});
    Counter += 2;

    bool &HasLongLatency = getBlockInfo(*MBB).HasLongLatency;
    for (MachineInstr &MI : make_early_inc_range(make_range(MBB->getFirstNonPHI(), MBB->end()))) {
      if (MI.isDebugInstr())
        continue; // debug information must not change the numbering
      if (!IsPreRASSAD && AllowPHICoalescing && tryCoalesceCopy(MI)) {
        MI.eraseFromParent();
        continue;
      }
      SlotIdxToInstr.push_back(&MI);
      HasLongLatency |= isLongLatency(MI);
      if (MI.isCall())
        Calls.push_back(&MI);
      else if (MI.getOpcode() == ZGPU::EXTRACT_HALFREG)
        HalfExtractions.push_back(&MI);
      Counter += 2;
    }

    if (MBB->getFirstTerminator() == MBB->end() && !MBB->succ_empty()) {
      MachineBasicBlock *Next = MBB->getNextNode();
      assert(Next && MBB->isSuccessor(Next) && "Invalid control flow");
      insertJump(MBB, Next);
      SlotIdxToInstr.push_back(&MBB->back());
      Counter += 2;
    }
    getBlockInfo(*MBB).EndSlot = Counter;
  }
  FunctionEndSlot = Counter;
  const GRASlot EntryEnd = getBlockInfo(MF->front()).EndSlot;
  for (LastInputSlot = 0;
       LastInputSlot + 2 < EntryEnd && isInitialOrSymbolMove(*getInstr(LastInputSlot + 2));)
    LastInputSlot += 2;
  assert(FunctionEndSlot <= GRAUse::MaxSlot && "the function has too many instructions to number");
}

/// Takes registers that hold inputs out of allocation. The target reserves more; what this function
/// doesn't use of them is free.
void ZGPUGlobalRegAlloc::reserveFixedRegisters() {
  DenseSet<unsigned> Fixed;
  for (GRALiveInterval *LI : FixedIntervals) {
    assert(Register::isPhysicalRegister(LI->location()) &&
           "Fixed interval must be assigned a physical register");
    Fixed.insert(LI->location());
  }

  const Function &F = MF->getFunction();
  bool IsCalled = !isKernel(F) && F.getName() != ModuleName::Main;
  unsigned InputReg = 0;
  if (ZTM->Functions.CallReturnReg) // the stack pointer of functions that call others
    InputReg = ZRI->getRegForRegFileMode(ZTM->Functions.CallReturnReg, *ZTM, /*AllowVGPR=*/false);

  const BitVector Reserved = ZRI->getReservedRegs(*MF); // must outlive the loop
  for (unsigned Reg : Reserved.set_bits()) {
    if (Reg >= ZGPU::NUM_TABLE_REGS)
      break;
    // In a called function the reserved registers hold values of its callers.
    if (isAllocClass(ZRI->getPhysRegClass(Reg)) &&
        (IsCalled || Fixed.count(Reg) || (Reg && Reg == InputReg)))
      Unions->reserve(Unions->decompose(Reg));
  }
  if (!options().EnableBGPR)
    Unions->reserve({getAllocClassID(FullGPRC), FullGPRC->getNumRegs() - 1});
}

/// A call destroys the registers that its mask doesn't name. A value that lives on behind it can't
/// be in one of them; one that the call reads can.
void ZGPUGlobalRegAlloc::addCallClobbers() {
  SmallVector<std::pair<GRASlot, const uint32_t *>, 4> Masks;
  for (MachineInstr *Call : Calls)
    for (MachineOperand &MO : Call->operands())
      if (MO.isRegMask())
        Masks.push_back({getSlot(*Call), MO.getRegMask()});
  if (Masks.empty())
    return;

  for (auto [Slot, Mask] : Masks)
    CallSlots.push_back(Slot);
  for (unsigned ID = 0; ID < NumRCs; ++ID)
    for (MCPhysReg Reg : *getAllocClass(ID)) {
      auto *LI = new (Arena.Allocate()) GRALiveInterval(Reg);
      LI->AssignedPhyReg = Reg;
      LI->NeverSpill = true;
      for (auto [Slot, Mask] : Masks)
        if (MachineOperand::clobbersPhysReg(Mask, Reg))
          LI->addRange(Slot, Slot + 1);
      if (!LI->Segments.empty())
        ClobberIntervals.push_back(LI);
    }
}

static constexpr unsigned inQuads(unsigned Components) { return (Components + 3) / 4; }

template <typename Predicate>
ZGPUGlobalRegAlloc::GPRCount ZGPUGlobalRegAlloc::countGPRs(ArrayRef<GRALiveInterval *> Intervals,
                                                           Predicate IsCounted) const {
  GPRCount Count;
  for (const GRALiveInterval *LI : Intervals) {
    const RegClass *RC = getRegClassOf(LI->Reg);
    if ((RC == FullGPRC || RC == HalfGPRC) && IsCounted(*LI))
      ++(RC == FullGPRC ? Count.Full : Count.Half);
  }
  return Count;
}

void ZGPUGlobalRegAlloc::checkRegisterBudget() {
  const unsigned FullID = getAllocClassID(FullGPRC), HalfID = getAllocClassID(HalfGPRC);
  Usage = RegUsageRecord();
  Usage.Second[FullID] = 2;
  Usage.Second[HalfID] = options().DisableReserveHalfRegister ? 0 : 1;
  Usage.HalvesShareFullRegs = RegFileMode == RegFile_Merged;
  assert(RegFileMode == ZTM->Waves.getRegFileMode() && "Inconsistency in register file mode");

  // Files that share a budget both keep room for a first register. Whoever comes late would have to
  // move what lies on top of the other file, and groups that overlap there reach down to its start.
  if (RegFileMode != RegFile_Merged)
    for (const GRALiveInterval *LI : AllIntervals)
      if (unsigned ID = getRCIDOfReg(LI->Reg); ID == FullID || ID == HalfID)
        noteUsedReg({ID, 0});

  auto All = [](const GRALiveInterval &) { return true; };
  const GPRCount Arrays = countGPRs(AggIntervals, All), Inputs = countGPRs(InputIntervals, All),
                 Outputs = countGPRs(OutputIntervals, All);
  auto DoesNotFit = [&](GPRCount Count) {
    return RegisterBudget / 4 <=
           (Arrays.Full + 3 + Count.Full + (Arrays.Half + 1 + Count.Half) / 2) / 4;
  };
  if (DoesNotFit(Inputs))
    failOutOfRegisters("Too many input registers beyond register budget");
  if (DoesNotFit(Outputs))
    failOutOfRegisters("Too many output registers beyond register budget");

  const GPRCount InputsBehindOutputs = countGPRs(InputIntervals, [&](const GRALiveInterval &In) {
    return any_of(OutputIntervals, [&](GRALiveInterval *Out) {
      return getRegClassOf(In.Reg) == getRegClassOf(Out->Reg) && In.overlaps(*Out);
    });
  });
  // PHIs and copies mostly take the registers of their sources.
  const GPRCount BetweenBlocks = countGPRs(AllIntervals, [](const GRALiveInterval &LI) {
    return LI.IsAliveBetweenBlocks && LI.IsComputed;
  });
  const unsigned StillNeeded = InputsBehindOutputs.inFullRegs();
  const unsigned Reserved = GPRCount{Usage.Second[FullID], Usage.Second[HalfID]}.inFullRegs();
  const unsigned AtOnePlace = std::max((MostHalvesRead + 1) / 2, BetweenBlocks.inFullRegs());
  const unsigned Minimum =
      std::max(2u, inQuads(Reserved)) + inQuads(Arrays.inFullRegs()) +
      inQuads(
          std::max(std::max({Inputs.inFullRegs(), Outputs.inFullRegs(), StillNeeded}) + StillNeeded,
                   AtOnePlace));
  LargestBudget = RegisterBudget;
  if (StressTest)
    RegisterBudget = std::min(RegisterBudget, Minimum * 4);
  IsGenerousBudget = RegisterBudget >= Minimum * 8;
}

/// Ends the compile. The code generator reports the status word as running out of registers.
void ZGPUGlobalRegAlloc::failOutOfRegisters(StringRef Text) {
  ZTM->setCompileFailureKind(OutOfRegisters);
  jumpToRecoveryPoint((Text + ": the shader '" + MF->getName() + "' may use " +
                       Twine(RegisterBudget / 4) + " registers of four components")
                          .str()
                          .c_str());
}

} // namespace zgpu
