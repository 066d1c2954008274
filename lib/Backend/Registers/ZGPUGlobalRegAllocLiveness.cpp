//===- ZGPUGlobalRegAllocLiveness.cpp - Where each value is alive ---------===//
//
// A backward scan of each block finds the registers that are alive at its start,
// and adds the slots in which they are to their intervals. What is alive at the head
// of a loop is alive in all of it, so a block is scanned once. Only in reverse
// post-order the scans are repeated until nothing changes.
//
// Constant and hardware registers aren't allocated and have no liveness here.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Intervals
//===----------------------------------------------------------------------===//

const TargetRegisterClass *ZGPUGlobalRegAlloc::getRegClassOf(Register Reg) const {
  return Reg.isVirtual() ? MRI->getRegClass(Reg) : ZRI->getPhysRegClass(Reg);
}

unsigned ZGPUGlobalRegAlloc::getRCIDOfReg(Register Reg) const {
  return getAllocClassID(getRegClassOf(Reg));
}

GRALiveInterval *ZGPUGlobalRegAlloc::findPiece(GRALiveInterval *Root, GRASlot Slot) const {
  if (!HasPieces)
    return Root->Segments.empty() || Root->endSlotIdx() < Slot ? nullptr : Root;
  // Most questions go up in slots. The piece of the last one is a good place to start from.
  GRALiveInterval *LI = Root;
  if (Root->LastFound && Root->LastFound->beginSlotIdx() <= Slot)
    LI = Root->LastFound;
  for (; LI; LI = LI->Child) {
    if (LI->Segments.empty() || LI->endSlotIdx() < Slot)
      continue;
    // At the slot of a cut the later piece wins.
    if (LI->endSlotIdx() == Slot && LI->Child && !LI->Child->Segments.empty() &&
        LI->Child->beginSlotIdx() == Slot)
      LI = LI->Child;
    Root->LastFound = LI;
    return LI;
  }
  return nullptr;
}

unsigned ZGPUGlobalRegAlloc::getHardwiredReg(Register VReg) const {
  if (hintType(VReg) != ZGPURI::RegConst)
    return 0;
  return ZRI->getRegForRegFileMode(ZGPU::fromStableReg(hintWord(VReg)), *ZTM, /*AllowVGPR=*/false);
}

GRALiveInterval *ZGPUGlobalRegAlloc::createInterval(Register Reg) {
  auto *LI = new (Arena.Allocate()) GRALiveInterval(Reg);
  LI->IsUniform = isUniform(Reg);
  if (!Reg.isVirtual()) {
    PhysRegIntervals[Reg] = LI;
    FixedIntervals.push_back(LI);
    LI->AssignedPhyReg = Reg;
    LI->NeverSpill = true;
    return LI;
  }

  VRegToInterval[Register::virtReg2Index(Reg)] = LI;
  auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
  switch (Type) {
  case ZGPURI::RegAgg:
    if (StraightLineMode && (Word + (Word >> 8) + 1) % 4 == 0)
      AggIntervals.insert(AggIntervals.begin(), LI);
    else
      AggIntervals.push_back(LI);
    return LI;
  case ZGPURI::RegConst:
    if (unsigned Fixed = getHardwiredReg(Reg); isAllocClass(getRegClassOf(Fixed))) {
      LI->NeverSpill = true;
      LI->AssignedPhyReg = Fixed;
      if (ZGPURegisterInfo::isVRegDefinedBySymbolMove(Reg, *MRI, *ZTM))
        FixedIntervals.push_back(LI);
      else
        Unions->reserve(Unions->decompose(Fixed));
    }
    return LI;
  case ZGPURI::RegOpMustVec:
    OutputIntervals.push_back(LI);
    break;
  case ZGPURI::RegIpMustVec:
    InputIntervals.push_back(LI);
    break;
  }
  AllIntervals.push_back(LI);
  if (LI->IsUniform)
    UniformIntervals.push_back(LI);
  return LI;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// Is the operand accessed together with others of its group, which must then be in consecutive
/// registers?
bool ZGPUGlobalRegAlloc::getVectorOperandInfo(const MachineInstr &MI, unsigned OpIdx) const {
  const MachineOperand &MO = MI.getOperand(OpIdx);
  if (!MO.isReg() || !MO.getReg().isVirtual())
    return false;
  Register Reg = MO.getReg();
  unsigned Type = hintType(Reg);
  if (Type != ZGPURI::RegMustVec && Type != ZGPURI::RegOpMustVec && Type != ZGPURI::RegIpMustVec)
    return false;
  if (ZGPUInstrInfo::isIndexedOperand(MI, OpIdx))
    return true;
  // Of the arithmetic, only interpolations read a pair: the place of the pixel in its triangle.
  unsigned Class = ZGPUInstrInfo::getInstrClass(MI.getOpcode());
  const bool IsArithmetic =
      Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3 || Class == ZGPU::ZIC_EFU;
  if ((IsArithmetic && !ZGPUInstrInfo::isInterpolationInstr(MI)) ||
      (MO.isUse() && ZGPUInstrInfo::isMultiCopy(MI)))
    return false;
  if (ZGPUInstrInfo::isAtomicInstruction(MI))
    return true;

  auto IsNeighbour = [&](unsigned Idx, Register Expected) {
    const MachineOperand &Other = MI.getOperand(Idx);
    return Other.isReg() && Other.isDef() == MO.isDef() && Other.getReg() == Expected;
  };
  ZGPURI::VecRegHint Hint = vectorHint(Reg);
  return (OpIdx > 0 && Hint.VecHeadDistance() && IsNeighbour(OpIdx - 1, Reg - 1)) ||
         (OpIdx + 1 < MI.getNumOperands() && Hint.VecTailDistance() &&
          IsNeighbour(OpIdx + 1, Reg + 1));
}

/// A copy costs nothing when its destination gets the register of its source.
void ZGPUGlobalRegAlloc::setCopyPrefHint(const MachineInstr &MI) {
  Register Dst = MI.getOperand(0).getReg(), Src = MI.getOperand(1).getReg();
  if (!Dst.isVirtual() || !Src.isVirtual() || MRI->getRegClass(Dst) != MRI->getRegClass(Src))
    return;
  unsigned DstHint = hintType(Dst);
  if (ZGPURI::isMustVecHint(DstHint) || ZGPURI::isMustVecHint(hintType(Src)) ||
      DstHint == ZGPURI::RegConst || ZGPURI::hasRegAliasHint(*MF, Dst))
    return;
  ZGPURI::setRegAllocationHint(*MF, Dst, ZGPURI::RegPref, Src);
}

//===----------------------------------------------------------------------===//
// The scan of a block
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::computeBlockLiveness(MachineBasicBlock &MBB, bool IsEarlyPreamble) {
  GRABlockInfo &Info = getBlockInfo(MBB);
  SparseBitVector<> LiveOut;
  for (MachineBasicBlock *Succ : MBB.successors())
    LiveOut |= getBlockInfo(*Succ).LiveSet;
  for (auto [PHI, Operand] : Info.PHIInputs) {
    const MachineOperand &Input = PHI->getOperand(Operand);
    if (Input.isReg() && Input.getReg().isVirtual() && isAllocatable(Input.getReg()))
      LiveOut.set(Register::virtReg2Index(Input.getReg()));
  }
  Info.LiveSet = std::move(LiveOut);
  Info.IsScanned = true;

  for (unsigned Index : Info.LiveSet) {
    GRALiveInterval *LI = getOrCreateInterval(Register::index2VirtReg(Index));
    LI->addRange(Info.StartSlot, Info.EndSlot);
    LI->IsAliveBetweenBlocks = true;
    noteUniformBlock(*LI, MBB);
  }

  unsigned PreambleKind = IsEarlyPreamble     ? GRALiveInterval::InEarlyPreamble
                          : isInPreamble(MBB) ? GRALiveInterval::InPreamble
                                              : GRALiveInterval::NotInPreamble;
  GRASlot InPlaceMark = 0, Slot = Info.EndSlot;
  SmallDenseSet<unsigned, 8> ReadFromBefore; // physical registers
  for (MachineInstr &MI : reverse(MBB)) {
    if (MI.isPHI())
      break;
    if (MI.isDebugInstr())
      continue;
    Slot -= 2;
    SmallVector<unsigned, 8> Uses;
    bool WritesEarly = false;
    for (unsigned I = 0, E = MI.getNumOperands(); I != E; ++I) {
      const MachineOperand &MO = MI.getOperand(I);
      if (!MO.isReg() || !MO.getReg())
        continue;
      WritesEarly |= MO.isEarlyClobber();
      if (!isAllocatable(MO.getReg())) {
        if (MO.isDef() && ZGPURegisterInfo::isNullRegister(MO.getReg()))
          keepGap(MI, I, Slot);
        continue;
      }
      if (!MO.isDef() || ZGPUInstrInfo::isIndexedOperand(MI, I)) {
        Uses.push_back(I);
        continue;
      }
      scanDefinition(MI, I, Slot, Info, InPlaceMark, PreambleKind);
      if (MO.getReg().isPhysical())
        ReadFromBefore.erase(MO.getReg());
    }
    for (unsigned I : Uses) {
      scanUse(MI, I, Slot, Info, WritesEarly);
      if (Register Reg = MI.getOperand(I).getReg(); Reg.isPhysical())
        ReadFromBefore.insert(Reg);
    }
    if (2 * Uses.size() > MostHalvesRead)
      noteReads(MI, Uses);
    noteDiscardedAtomic(MI);
    if (isPlainCopy(MI))
      setCopyPrefHint(MI);
  }
  for (unsigned Reg : ReadFromBefore)
    extendPhysRegOverLoops(*getOrCreateInterval(Reg), MBB);

  unsigned NumPHIs = 0;
  for (MachineInstr &PHI : MBB.phis()) {
    const unsigned Place = NumPHIs++;
    Register Result = PHI.getOperand(0).getReg();
    if (!Result.isVirtual())
      continue;
    Info.LiveSet.reset(Register::virtReg2Index(Result));
    GRALiveInterval *LI = getOrCreateInterval(Result);
    // A result that nobody reads is gone before the first instruction.
    if (!LI->covers(Info.StartSlot))
      LI->addRange(Info.StartSlot, Info.StartSlot + 1);
    LI->addUse(Info.StartSlot, GRAUse::Def);
    LI->IsAliveBetweenBlocks = true;
    if (LI->IsUniform)
      UniformPHIs.push_back({&PHI, Place});
  }
  // After early SSA destruction a scan until nothing changes is exact, so the loops add nothing.
  if (!IsReversePostOrder || !IsPreRASSAD)
    extendOverLoop(MBB, Info);
}

/// computeCopyHint looks for these.
static uint32_t getMoveFlag(const MachineInstr &MI) {
  return isPlainCopy(MI) || ZGPUInstrInfo::isInsert(MI) ? GRAUse::Move : 0;
}

/// A vector whose middle nobody wants is written around it. The register there stays a member of
/// the group, or the rest would move up.
void ZGPUGlobalRegAlloc::keepGap(const MachineInstr &MI, unsigned OpIdx, GRASlot Slot) {
  const Register Before = OpIdx ? MI.getOperand(OpIdx - 1).getReg() : Register();
  if (!Before.isVirtual() || !ZGPURI::isMustVecHint(hintType(Before)))
    return;
  const ZGPURI::VecRegHint Place = vectorHint(Before);
  const unsigned NumLeft = Place.getNumRegs() - Place.VecHeadDistance() - 1;
  for (unsigned I = 1;
       I < NumLeft && ZGPURegisterInfo::isNullRegister(MI.getOperand(OpIdx).getReg());
       ++I, ++OpIdx) {
    GRALiveInterval &Gap = *getOrCreateInterval(Before + I);
    Gap.addRange(Slot, Slot + 1);
    Gap.addUse(Slot, GRAUse::Def | GRAUse::Vector);
  }
}

void ZGPUGlobalRegAlloc::scanDefinition(MachineInstr &MI, unsigned OpIdx, GRASlot Slot,
                                        GRABlockInfo &Info, GRASlot &InPlaceMark,
                                        unsigned PreambleKind) {
  Register Reg = MI.getOperand(OpIdx).getReg();
  GRALiveInterval &LI = *getOrCreateInterval(Reg);
  noteUniformBlock(LI, *MI.getParent());
  LI.IsComputed |= !ZGPUInstrInfo::isPseudoInstruction(MI);
  if (!Reg.isVirtual()) {
    // What was found so far began at the block's start. A register that is written again before it
    // is read is free until then.
    GRASlot End = Info.EndSlot;
    auto Next = find_if(LI.Segments, [Slot](GRASegment G) { return G.End > Slot; });
    if (Next != LI.Segments.end() && Next->Begin < End)
      End = Next->Begin <= Slot ? std::min(End, Next->End) : Slot + 1;
    LI.removeRange(Info.StartSlot, Slot);
    LI.addRange(Slot, std::max(End, Slot + 1));
    return;
  }

  // A fetch of a single component writes the register as if it were in its place of a vector.
  const unsigned Written = Mod::Components.get(ZGPUInstrInfo::getInstrModifiers(MI));
  if (ZGPUInstrInfo::getLatencyInstrClass(MI) == ZGPU::ZIC_TEX && !(Written & Mod::ComponentX))
    LI.MinOrderPos = Written ? countTrailingZeros(Written) : 0;
  if ((PreambleKind == GRALiveInterval::InEarlyPreamble && isUniform(Reg)) ||
      MI.getOpcode() == ZGPU::CREATE_REGi || MI.getOpcode() == ZGPU::CREATE_REGr ||
      MI.getOpcode() == ZGPU::MOVMSK || ZGPUInstrInfo::isGetCycle(MI) || takesOneLane(MI, *MRI))
    LI.IsMustUGPR = true;

  // The vector's copy is where the new value is written through a0.
  LI.IsDstRelAddr |= ZGPUInstrInfo::isInsert(MI);

  unsigned Hint = hintType(Reg);
  bool IsInput = Hint == ZGPURI::RegIpMustVec;
  if (LI.covers(Slot) && !LI.covers(Slot - 1)) {
    // The range begins here already: the instruction defines the register twice.
  } else if (LI.covers(Slot)) {
    LI.removeRange(Info.StartSlot, Slot);
  } else {
    // Nobody reads the value, but the instruction writes it. Inputs arrive together, so the early
    // ones must stay until the last one of their group is there.
    GRASlot End = IsInput ? std::max(InPlaceMark, Slot) : Slot;
    assert(isInstSlot(End) && "Split slot must be calculated from an instruciton slot");
    LI.addRange(Slot, End + 1);
  }
  Info.LiveSet.reset(Register::virtReg2Index(Reg));

  bool IsInitial = ZGPUInstrInfo::isInitialInstruction(MI.getOpcode());
  LI.IsLowRange = IsInitial;
  if (IsInput || IsInitial)
    InPlaceMark = std::max(InPlaceMark, Slot);
  LI.addUse(Slot, GRAUse::Def | getMoveFlag(MI) |
                      (IsInput || isInitialOrSymbolMove(MI) ? GRAUse::Input : 0) |
                      (Hint == ZGPURI::RegOpMustVec ? GRAUse::Output : 0) |
                      (Hint && getVectorOperandInfo(MI, OpIdx) ? GRAUse::Vector : 0));
  if (PreambleKind)
    LI.UniformState = PreambleKind;
}

void ZGPUGlobalRegAlloc::scanUse(MachineInstr &MI, unsigned OpIdx, GRASlot Slot, GRABlockInfo &Info,
                                 bool WritesEarly) {
  Register Reg = MI.getOperand(OpIdx).getReg();
  GRALiveInterval &LI = *getOrCreateInterval(Reg);
  if (ZGPUInstrInfo::isIndexedOperand(MI, OpIdx) && Reg.isVirtual())
    scanIndexedAccess(MI, OpIdx, Slot, Info);

  const bool IsInsert = ZGPUInstrInfo::isInsert(MI);
  const unsigned InsertedValue = IsInsert ? MI.getNumExplicitOperands() - 3 : 0;
  if (Reg.isVirtual()) {
    if (IsInsert && OpIdx < InsertedValue)
      LI.IsDstRelAddr = true;
    const GRAUse *First = LI.firstUse();
    if (First && First->has(GRAUse::Def) && First->slot() > Slot) {
      if (ZGPUInstrInfo::isCombineInstruction(MI))
        return; // it only suggests a vector, and doesn't need the value
      assert((IsPreRASSAD ||
              any_of(MRI->def_instructions(Reg),
                     [&](MachineInstr &Def) { return Def.isPHI() || getSlot(Def) < Slot; })) &&
             "Use is before Def");
    }
  }

  // The value that goes into a vector is read after the vector has been written, and so is
  // everything that an instruction reads when it writes early.
  const bool IsReadLate =
      WritesEarly || (IsInsert && OpIdx == InsertedValue) || MI.getOperand(OpIdx).isDef();
  LI.addRange(Info.StartSlot, IsReadLate ? Slot + 1 : Slot);
  LI.IsComputed |= MI.getOperand(OpIdx).isDef() && !ZGPUInstrInfo::isPseudoInstruction(MI);
  noteUniformBlock(LI, *MI.getParent());
  if (!Reg.isVirtual())
    return;

  unsigned Hint = hintType(Reg);
  Info.LiveSet.set(Register::virtReg2Index(Reg));
  uint32_t MoveFlag = getMoveFlag(MI);
  if (isOutputInstruction(MI.getOpcode())) {
    const MachineInstr &Place = *getPlaceBeforeOutputs(*MI.getParent(), MI);
    Slot = getSlot(Place);
    MoveFlag = getMoveFlag(Place);
  }
  LI.addUse(Slot,
            MoveFlag |
                (Hint == ZGPURI::RegIpMustVec || isInitialOrSymbolMove(MI) ? GRAUse::Input : 0) |
                (Hint == ZGPURI::RegOpMustVec ? GRAUse::Output : 0) |
                (Hint && getVectorOperandInfo(MI, OpIdx) ? GRAUse::Vector : 0));
}

/// Counts the general-purpose registers that an instruction needs at once.
void ZGPUGlobalRegAlloc::noteReads(const MachineInstr &MI, ArrayRef<unsigned> Operands) {
  if (ZGPUInstrInfo::isPseudoInstruction(MI))
    return;
  SmallSet<unsigned, 16> Seen;
  unsigned Halves = 0;
  for (unsigned I : Operands) {
    const MachineOperand &MO = MI.getOperand(I);
    const RegClass *RC = getRegClassOf(MO.getReg());
    if (MO.readsReg() && (RC == FullGPRC || RC == HalfGPRC) && Seen.insert(MO.getReg()).second)
      Halves += RC == FullGPRC ? 2 : 1;
  }
  MostHalvesRead = std::max(MostHalvesRead, Halves);
}

/// An access through a0 touches one member of the group, but nobody knows which.
void ZGPUGlobalRegAlloc::scanIndexedAccess(MachineInstr &MI, unsigned OpIdx, GRASlot Slot,
                                           GRABlockInfo &Info) {
  Register Reg = MI.getOperand(OpIdx).getReg();
  ZGPURI::VecRegHint Hint = vectorHint(Reg);
  LargestRegisterArray = std::max(LargestRegisterArray, Hint.getNumRegs());
  bool IsWritten = MI.getOpcode() == ZGPU::IMOVar || MI.getOpcode() == ZGPU::HIMOVar ||
                   MI.getOperand(OpIdx).isDef();
  for (unsigned I = 0; I < Hint.getNumRegs(); ++I) {
    Register Member = Reg - Hint.VecHeadDistance() + I;
    GRALiveInterval &LI = *getOrCreateInterval(Member);
    LI.IsDstRelAddr |= IsWritten;
    if (Member == Reg)
      continue;
    LI.addRange(Info.StartSlot, IsWritten ? Slot + 1 : Slot);
    LI.addUse(Slot, GRAUse::Vector | getMoveFlag(MI));
    Info.LiveSet.set(Register::virtReg2Index(Member));
  }
}

/// A global atomic that returns nothing still writes as many registers as its result has.
void ZGPUGlobalRegAlloc::noteDiscardedAtomic(MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::ADECBAs32i:
  case ZGPU::ADECBAs64i:
  case ZGPU::AINCBAs32i:
  case ZGPU::AINCBAs64i:
    return;
  }
  constexpr unsigned GlobalMemory = 1;
  unsigned Kind;
  if (!ZGPUInstrInfo::isAtomicWithAddrSpace(MI, Kind) || Kind != GlobalMemory ||
      !ZGPUInstrInfo::isBufferMemoryInstruction(MI) || !MI.getOperand(0).isReg() ||
      MI.getOperand(0).getReg() != ZGPU::HW_R63)
    return;
  unsigned ResultSize = ZGPUInstrInfo::getDstOprnd(MI, 0).size();
  unsigned NumSources = ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode());
  const MachineOperand &MO = MI.getOperand(ZGPUInstrInfo::getSrcOprnd(MI, NumSources - 1).First);
  if (MO.isReg() && MO.getReg().isVirtual() && isAllocatable(MO.getReg()))
    getOrCreateInterval(MO.getReg())->MinOrderPos = ResultSize % 4;
}

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::extendOverLoop(MachineBasicBlock &Header, GRABlockInfo &Info) {
  RALoopInfo *RLI = findLoopInfo(&Header);
  if (!RLI || Info.LiveSet.empty())
    return;
  assert(RLI->Bottom != nullptr && "All RA loops should have found a bottom exit block.");
  for (MachineBasicBlock *MBB : RLI->Loop->blocks()) {
    GRABlockInfo &Member = getBlockInfo(*MBB);
    Member.LiveSet |= Info.LiveSet;
    for (unsigned Index : Info.LiveSet)
      getOrCreateInterval(Register::index2VirtReg(Index))
          ->addRange(Member.StartSlot, Member.EndSlot);
  }
  for (unsigned Index : Info.LiveSet)
    noteUniformBlock(*getOrCreateInterval(Register::index2VirtReg(Index)), *RLI->Bottom);
}

/// MBB reads a physical register that was written before it. Around the loops of MBB the register
/// must keep its value.
void ZGPUGlobalRegAlloc::extendPhysRegOverLoops(GRALiveInterval &LI, MachineBasicBlock &MBB) {
  if (&MBB != &MF->front())
    LI.IsReadInOtherBlock = true;
  MachineLoop *L = Loops ? Loops->getLoopFor(&MBB) : nullptr;
  if (!L)
    return;
  while (L->getParentLoop())
    L = L->getParentLoop();
  for (MachineBasicBlock *Member : L->blocks())
    LI.addRange(getBlockInfo(*Member).StartSlot, getBlockInfo(*Member).EndSlot);
}

/// Scans MBB, and again whatever it changes. Blocks that haven't been scanned yet are left to the
/// caller, who goes through all of them.
void ZGPUGlobalRegAlloc::propagateLiveness(
    MachineBasicBlock &MBB, const SmallPtrSetImpl<MachineBasicBlock *> &EarlyPreamble) {
  SetVector<MachineBasicBlock *> Work;
  Work.insert(&MBB);
  while (!Work.empty()) {
    MachineBasicBlock *Current = Work.pop_back_val();
    GRABlockInfo &Info = getBlockInfo(*Current);
    SparseBitVector<> Before = Info.LiveSet;
    computeBlockLiveness(*Current, EarlyPreamble.count(Current));
    if (Info.LiveSet == Before)
      continue;
    for (MachineBasicBlock *Pred : Current->predecessors())
      if (getBlockInfo(*Pred).IsScanned)
        Work.insert(Pred);
  }
}

//===----------------------------------------------------------------------===//
// Uniform registers
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::extendUniformBlocks(GRALiveInterval &LI, const MachineBasicBlock &MBB) {
  unsigned Number = MBB.getNumber();
  auto [It, IsNew] = ExtendBlockMap.try_emplace(&LI, Number, Number);
  It->second = {std::min(It->second.first, Number), std::max(It->second.second, Number)};
}

/// A uniform register holds one value for all fibers of a wave, and they take different paths. So
/// it stays in place over all blocks that lie, in the layout, between those in which it matters.
void ZGPUGlobalRegAlloc::extendUniformRanges() {
  constexpr unsigned ManyPHIs = 33;
  for (auto [PHI, Place] : UniformPHIs) {
    const MachineBasicBlock &MBB = *PHI->getParent();
    for (unsigned I = 1; I + 1 < PHI->getNumOperands(); I += 2) {
      const MachineOperand &Input = PHI->getOperand(I);
      MachineBasicBlock *From = PHI->getOperand(I + 1).getMBB();
      if (!Input.isReg())
        continue;
      bool IsConst = ZGPURegisterInfo::isConstRegisterClass(getRegClassOf(Input.getReg()));
      if (!IsConst && !isUniform(Input.getReg()))
        break;
      if (From->getNumber() + 1 >= MBB.getNumber() && Place < ManyPHIs)
        continue;
      if (!IsConst)
        noteUniformBlock(*getOrCreateInterval(Input.getReg()), MBB);
      noteUniformBlock(*getOrCreateInterval(PHI->getOperand(0).getReg()), *From);
    }
  }

  for (GRALiveInterval *LI : UniformIntervals) {
    auto It = ExtendBlockMap.find(LI);
    if (It == ExtendBlockMap.end() || LI->Segments.empty())
      continue;
    GRASlot First = LI->beginSlotIdx(), Last = LI->endSlotIdx();
    MachineInstr *Definition = getInstr(advanceToInstSlot(First));
    unsigned DefinedIn = Definition->getParent()->getNumber();
    unsigned Lo = std::min(It->second.first, DefinedIn),
             Hi = std::max(It->second.second, DefinedIn);
    if (Hi - Lo < 2)
      continue;
    auto IsConstInputFromLo = [&] {
      if (!Definition->isPHI())
        return false;
      for (unsigned I = 1; I + 1 < Definition->getNumOperands(); I += 2) {
        const MachineOperand &Input = Definition->getOperand(I);
        if (Definition->getOperand(I + 1).getMBB()->getNumber() == int(Lo) && Input.isReg() &&
            ZGPURegisterInfo::isConstRegisterClass(getRegClassOf(Input.getReg())))
          return true;
      }
      return false;
    };
    for (unsigned Number = Lo; Number <= Hi; ++Number) {
      GRASlot Begin = BlockInfos[Number].StartSlot, End = BlockInfos[Number].EndSlot;
      if (Number == Lo && Begin < First && First < End)
        Begin = First;
      if (Number == Hi && Begin < Last && Last <= End)
        End = Last;
      if (Number == Lo && IsConstInputFromLo())
        Begin = End;
      if (Begin < End)
        LI->addRange(Begin, End);
    }
  }
}

} // namespace zgpu
