//===- ZGPURegAlloc.cpp - The greedy register allocator: driver -----------===//

#include "Backend/Registers/ZGPURegAlloc.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/ProfilingRegisters.h"
#include "Backend/Registers/GreedyAllocatorOptions.h"
#include "Backend/Registers/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/CodeGen/EdgeBundles.h"
#include "llvm/CodeGen/LiveStacks.h"
#include "llvm/CodeGen/MachineBlockFrequencyInfo.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/CodeGen/VirtRegMap.h"

using namespace llvm;

namespace zgpu {

char ZGPURegAlloc::ID = 0;

/// Components in a register of the hardware's count.
static constexpr unsigned QuadSize = 4;
/// The budget, in components, of a shader without a limit.
static constexpr unsigned WholeFile = 192;

void ZGPURegAlloc::getAnalysisUsage(AnalysisUsage &AU) const {
  preserveCFG(AU);
  AU.addRequired<AAResultsWrapperPass>();
  AU.addRequired<MachineBlockFrequencyInfo>();
  AU.addRequired<LiveIntervals>();
  AU.addRequired<SlotIndexes>();
  AU.addRequired<LiveStacks>();
  AU.addRequired<MachineDominatorTree>();
  AU.addRequired<MachineLoopInfo>();
  AU.addRequired<VirtRegMap>();
  AU.addRequired<LiveRegMatrix>();
  AU.addRequired<EdgeBundles>();
  AU.addPreserved<MachineBlockFrequencyInfo>();
  AU.addPreserved<LiveIntervals>();
  AU.addPreserved<SlotIndexes>();
  AU.addPreserved<LiveStacks>();
  AU.addPreserved<MachineDominatorTree>();
  AU.addPreserved<MachineLoopInfo>();
  AU.addPreserved<VirtRegMap>();
  AU.addPreserved<LiveRegMatrix>();
  MachineFunctionPass::getAnalysisUsage(AU);
}

bool ZGPURegAlloc::runOnMachineFunction(MachineFunction &Function) {
  constexpr unsigned NotAllocatedHere = 1;
  if (getZGPUFunctionMode(Function) == NotAllocatedHere)
    return false;
  assert(needsPreRASSADestruction(Function) && "ZGPU Greedy RA must enable Pre-RA SSAD");
  if (Function.getName() == ModuleName::PreallocRegisterFunc)
    return true;

  MF = &Function;
  // A kernel that waits at barriers may not use as many registers as those before it.
  const llvm::Function &F = Function.getFunction();
  const ZGPUTargetMachine &TM = getTargetMachine(*MF);
  const unsigned OthersFull = MaxFullReg, OthersHalf = MaxHalfReg;
  if (isKernel(F) && TM.Functions.isLeafFunction(F) &&
      TM.Functions.getFunctionAttribute(&F, FuncHasBarrier))
    MaxFullReg = MaxHalfReg = 0;
  verify("Before zgpu greedy register allocator");
  initializeFunction();
  collectSpecialValues();
  keepInputsApart();
  buildAliasTrees();
  allocatePhysRegs();
  TheSpiller->postOptimization();
  for (MachineInstr *MI : DeadRemats) {
    LIS->RemoveMachineInstrFromMaps(*MI);
    MI->eraseFromParent();
  }
  DeadRemats.clear();
  removeUnreadReloads();
  if (SpillHalfRegsToFull)
    spillHalfToFull();
  MaxFullReg = std::max(MaxFullReg, OthersFull);
  MaxHalfReg = std::max(MaxHalfReg, OthersHalf);
  releaseMemory();
  return true;
}

void ZGPURegAlloc::verify(const char *Banner) {
  if (verifiesRegAlloc())
    MF->verify(this, Banner);
}

void ZGPURegAlloc::initializeFunction() {
  ZTM = &getTargetMachine(*MF);
  ZII = ZTM->getInstrInfo();
  ZRI = ZTM->getRegisterInfo();
  MRI = &MF->getRegInfo();
  LIS = &getAnalysis<LiveIntervals>();
  Indexes = &getAnalysis<SlotIndexes>();
  Matrix = &getAnalysis<LiveRegMatrix>();
  VRM = &getAnalysis<VirtRegMap>();
  const Module &M = *MF->getFunction().getParent();
  CompileOptions &Options = ZTM->getCompileOptions();

  MergedRegFile = decideRegFileMode(*ZTM, M);
  Options.EnableVGPR = false;
  std::tie(FullClass, HalfClass) = ZGPURegisterInfo::getRFModeSpecificGPRC(*ZTM);
  ZRI->replaceRegInLiveIntervals(*MF, *ZTM, LIS);
  MRI->freezeReservedRegs(*MF);
  ClassInfo.runOnMachineFunction(*MF);

  updateRegisterBudgetFor(*MF);
  constexpr unsigned ReducedBudget = 24;
  unsigned Quads = Options.MinRegisterFootprint ? Options.MinRegisterFootprint
                   : Options.ReducedRegBudget   ? ReducedBudget
                                                : 0;
  // A local memory broadcast needs two waves at once.
  bool TwoWaves = M.getNamedMetadata(ModuleName::HasLocalMemoryBroadcast);
  RegisterBudget =
      Quads ? std::min(Quads * (TwoWaves ? QuadSize / 2 : QuadSize), WholeFile) : WholeFile;

  auto &Loops = getAnalysis<MachineLoopInfo>();
  auto &Frequencies = getAnalysis<MachineBlockFrequencyInfo>();
  Weights = std::make_unique<VirtRegAuxInfo>(*MF, *LIS, *VRM, Loops, Frequencies);
  Weights->calculateSpillWeightsAndHints();
  TheSpiller.reset(createInlineSpiller(*this, *MF, *VRM, *Weights));
  NextCascade = 1;
  RegionWork = 0;
  collectSplitLoops();
  Infos.clear();
  Infos.resize(MRI->getNumVirtRegs());
}

/// Finds the values that need a register of a special kind.
void ZGPURegAlloc::collectSpecialValues() {
  HasInserts = false;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      unsigned Opcode = MI.getOpcode();
      if (Opcode == ZGPU::EXTRACT_HALFREG) {
        HalfRegExtracts.insert({MI.getOperand(1).getReg(),
                                {MI.getOperand(0).getReg(), unsigned(MI.getOperand(2).getImm())}});
        continue;
      }
      if (Opcode != ZGPU::FMOVar && Opcode != ZGPU::HFMOVar && Opcode != ZGPU::HIMOVar &&
          Opcode != ZGPU::IMOVar && !ZGPUInstrInfo::isInsert(MI))
        continue;
      HasInserts |= ZGPUInstrInfo::isInsert(MI);
      Register Reg = MI.getOperand(0).getReg();
      if (!Reg.isVirtual())
        continue;
      auto Hint = ZGPURI::getRegAllocationHint(*MF, Reg);
      assert(ZGPURI::isMustVecHint(Hint.first) && "Invalid hint for vector write");
      ZGPURI::VecRegHint Place{Hint.second};
      for (unsigned I = 0; I < Place.getNumRegs(); ++I)
        VecWriteRegs.insert(Register(Reg - Place.VecHeadDistance() + I));
    }

  const Function &F = MF->getFunction();
  ZGPUSymbolRegInfo Symbol;
  if (!ZTM->Functions.getFunctionAttribute(&F, FuncReadsLocalId) ||
      ZTM->Functions.CallGraphMultiFunc ||
      !ZTM->Symbols.getSymbolRegByValue(F.getParent()->getNamedValue("_CL_local_id"), Symbol))
    return;
  constexpr uint32_t NotInARegister = 8;
  if (!(Symbol.flags & NotInARegister))
    for (unsigned I = 0; I < Symbol.numComponents; ++I)
      LocalIdRegs.insert(Register(Symbol.vreg + I));
}

/// The driver fills the registers of all inputs before the function begins, also those of
/// components that nobody reads.
void ZGPURegAlloc::keepInputsApart() {
  // They stand together, so that what is spilled can be stored behind the last one.
  MachineBasicBlock &Entry = MF->front();
  MachineBasicBlock::iterator Top = Entry.begin();
  for (MachineInstr &MI : make_early_inc_range(Entry)) {
    if (MI.getIterator() == Top && isInitialOrSymbolMove(MI)) {
      ++Top;
    } else if (isSymbolMove(MI)) {
      Entry.splice(Top, &Entry, MI);
      LIS->handleMove(MI);
    }
  }
  auto Inputs = make_filter_range(Entry, isInitialOrSymbolMove);
  SlotIndex AllAreThere;
  for (const MachineInstr &MI : Inputs)
    AllAreThere = Indexes->getInstructionIndex(MI).getDeadSlot();
  for (MachineInstr &MI : Inputs)
    for (MachineOperand &MO : MI.defs()) {
      if (!MO.getReg().isVirtual() || interval(MO.getReg()).endIndex() >= AllAreThere)
        continue;
      LiveInterval &LI = interval(MO.getReg());
      LI.addSegment({LI.endIndex(), AllAreThere, std::prev(LI.end())->valno});
      MO.setIsDead(false);
    }
}

//===----------------------------------------------------------------------===//
// Reserved registers and the budget
//===----------------------------------------------------------------------===//

bool ZGPURegAlloc::isFullClass(const RegClass *RC) {
  return ZGPURegisterInfo::classSupportsScalarType(RC, MVT::i32);
}
bool ZGPURegAlloc::isHalfClass(const RegClass *RC) {
  return ZGPURegisterInfo::classSupportsScalarType(RC, MVT::i16) ||
         ZGPURegisterInfo::classSupportsScalarType(RC, MVT::i8);
}

void ZGPURegAlloc::reserve(MCRegister Reg) {
  for (MCRegAliasIterator Alias(Reg, ZRI, /*IncludeSelf=*/true); Alias.isValid(); ++Alias)
    Reserved.set(*Alias);
}

void ZGPURegAlloc::reserveRegisters() {
  const Module &M = *MF->getFunction().getParent();
  const bool IsGraphics = isGraphicsModule(&M) || isLegacyGraphicsModule(&M) || isForeignModule(&M);
  for (unsigned Reg : getProfilingRegisters(*ZTM))
    reserve(ZRI->getRegForRegFileMode(Reg, *ZTM, /*AllowVGPR=*/false).asMCReg());
  for (unsigned Reg : MRI->getReservedRegs().set_bits())
    Reserved.set(Reg);
  reserve(FullClass->getRegister(FullClass->getNumRegs() - 1));

  ExtraFullRegs = ExtraHalfRegs = 0;
  if (IsGraphics) {
    ExtraFullRegs = 2;
  } else if (isKernelModule(&M)) {
    ExtraFullRegs = ZTM->Functions.CallReturnReg ? 1 : 2;
    ExtraHalfRegs = 2;
  }
  reserveSpecialRegs(FullClass, ExtraFullRegs, RegisterBudget);
  reserveSpecialRegs(HalfClass, ExtraHalfRegs, 2 * RegisterBudget);
  constexpr unsigned SmallMergedFile = 97;
  if (MergedRegFile && RegisterBudget < SmallMergedFile) {
    ExtraHalfRegs += 2 * ExtraFullRegs;
    ExtraFullRegs += 1;
  }

  bool HasFull = false, HasHalf = false;
  for (unsigned I = 0; I < MRI->getNumVirtRegs(); ++I)
    if (Register Reg = Register::index2VirtReg(I); LIS->hasInterval(Reg)) {
      HasFull |= isFullClass(classOf(Reg));
      HasHalf |= isHalfClass(classOf(Reg));
    }
  if (IsGraphics && HasHalf && !MergedRegFile)
    ExtraHalfRegs = 1; // for halves that change places
  const bool IsAlone = countDefinedFunctions(M) == 1;
  if (IsGraphics) {
    MinFullRegs = HasFull ? 8 : MinFullRegs;
    MinHalfRegs = HasHalf ? 4 : MinHalfRegs;
  } else {
    MinFullRegs = 8;
    MinHalfRegs = RegisterBudget == WholeFile ? (MergedRegFile ? 0 : MinNumHalfRegs.getValue())
                  : RegisterBudget < 32       ? 8
                                              : 12;
    // Nobody else needs the room when there is only one function.
    if (!HasHalf && IsAlone)
      MinHalfRegs = 0;
  }
  // A program has as many registers of each kind as the function that uses most of them. No
  // function may take what another one needs of the other kind.
  constexpr unsigned SharedHalfRegs = 64;
  if (!IsAlone && !MergedRegFile && RegisterBudget == WholeFile) {
    MinFullRegs = WholeFile - SharedHalfRegs / 2;
    MinHalfRegs = SharedHalfRegs;
  }
  leaveRoomForOperands();
}

/// No kind of register may take so much of the budget that the other one hasn't enough for the
/// operands of a single instruction, such as an array in which a0 chooses.
void ZGPURegAlloc::leaveRoomForOperands() {
  unsigned MostFull = 0, MostHalf = 0;
  for (const MachineBasicBlock &MBB : *MF)
    for (const MachineInstr &MI : MBB) {
      if (MI.isDebugInstr() || !ZGPUInstrInfo::isNotCombineOrExtendRegUse(MI))
        continue;
      SmallSet<Register, 32> Seen;
      unsigned Full[2] = {}, Half[2] = {}; // read, written
      for (const MachineOperand &MO : MI.operands()) {
        if (!MO.isReg() || !MO.getReg().isVirtual() || !Seen.insert(MO.getReg()).second)
          continue;
        Full[MO.isDef()] += isFullClass(classOf(MO.getReg()));
        Half[MO.isDef()] += isHalfClass(classOf(MO.getReg()));
      }
      MostFull = std::max({MostFull, Full[0], Full[1]});
      MostHalf = std::max({MostHalf, Half[0], Half[1]});
    }
  if (MostFull)
    MinFullRegs = std::max(MinFullRegs, MostFull + ExtraFullRegs);
  if (MostHalf)
    MinHalfRegs = std::max(MinHalfRegs, MostHalf + ExtraHalfRegs);
}

/// Takes the temporary registers of later passes from the top of what the budget allows.
void ZGPURegAlloc::reserveSpecialRegs(const RegClass *RC, unsigned Count, unsigned Limit) {
  int Next = std::min({Limit, RC->getNumRegs(), WholeFile}) - 1;
  for (; Count; --Count) {
    while (Next >= 0 && Reserved.test(RC->getRegister(Next)))
      --Next;
    assert(Next >= 0 && "Could not find space for reserving regs");
    reserve(RC->getRegister(Next));
  }
}

/// Would the function need more registers than it may have, if it used Reg?
bool ZGPURegAlloc::exceedsRegisterBudget(const RegClass *RC, MCRegister Reg) const {
  if (!isGPROrByteRegClass(*RC))
    return false;
  const unsigned FirstFull = FullClass->getRegister(0), FirstHalf = HalfClass->getRegister(0);
  unsigned Full, Half;
  if (isHalfClass(RC)) {
    if (Reg <= MaxHalfReg)
      return false;
    Half = Reg - FirstHalf + ExtraHalfRegs + 1;
    Full = MaxFullReg > FirstFull
               ? std::max(MaxFullReg - FirstFull + ExtraFullRegs + 1, MinFullRegs)
               : MinFullRegs;
  } else if (isFullClass(RC)) {
    if (Reg <= MaxFullReg)
      return false;
    Full = Reg - FirstFull + ExtraFullRegs + 1;
    Half = MaxHalfReg > FirstHalf
               ? std::max(MaxHalfReg - FirstHalf + ExtraHalfRegs + 1, MinHalfRegs)
               : MinHalfRegs;
  } else {
    return false;
  }
  unsigned FullQuads = divideCeil(Full, QuadSize);
  unsigned HalfQuads = divideCeil(divideCeil(Half, QuadSize), 2);
  unsigned Footprint = MergedRegFile ? std::max(FullQuads, HalfQuads) : FullQuads + HalfQuads;
  return Footprint > RegisterBudget / QuadSize;
}

void ZGPURegAlloc::notePlaced(const RegClass *RC, MCRegister PhysReg) {
  ++NumPlaced[PhysReg];
  if (!isGPROrByteRegClass(*RC))
    return;
  unsigned &Max = isFullClass(RC) ? MaxFullReg : MaxHalfReg;
  Max = std::max<unsigned>(Max, PhysReg);
}

/// The highest register falls by one at a time, because others below it are most often in use.
void ZGPURegAlloc::noteReleased(const RegClass *RC, MCRegister PhysReg) {
  bool IsEmpty = --NumPlaced[PhysReg] == 0;
  if (!isGPROrByteRegClass(*RC))
    return;
  unsigned &Max = isFullClass(RC) ? MaxFullReg : MaxHalfReg;
  if (PhysReg >= Max && IsEmpty)
    Max = PhysReg - 1;
}

//===----------------------------------------------------------------------===//
// The queue
//===----------------------------------------------------------------------===//

void ZGPURegAlloc::allocatePhysRegs() {
  Reserved.clear();
  Reserved.resize(ZRI->getNumRegs());
  for (unsigned I = 0, N = MRI->getNumVirtRegs(); I < N; ++I)
    if (Register Reg = Register::index2VirtReg(I);
        LIS->hasInterval(Reg) && !MRI->reg_nodbg_empty(Reg))
      resolveHints(Reg);
  reserveRegisters();
  AvoidsShortSyncs = AvoidShortSyncs && isForeignModule(MF->getFunction().getParent());
  if (AvoidsShortSyncs)
    collectHazards();

  {
    RegAllocTimer Timer("seed", "Seed Live Regs");
    for (unsigned I = 0, N = MRI->getNumVirtRegs(); I < N; ++I)
      if (Register Reg = Register::index2VirtReg(I);
          LIS->hasInterval(Reg) && !MRI->reg_nodbg_empty(Reg))
        enqueue(Reg);
  }
  while (Register Reg = dequeue())
    allocateOne(Reg);
}

void ZGPURegAlloc::allocateOne(Register Reg) {
  if (VRM->hasPhys(Reg))
    return;
  if (MRI->reg_nodbg_empty(Reg)) {
    if (VectorIntvInfo *Group = getLiveGroup(Reg)) // it stood in the queue for all of them
      for (Register Member : Group->Members)
        if (Member && Member != Reg)
          enqueue(Member);
    // The spiller still asks where a value that was split was alive.
    if (VRM->getPreSplitReg(Reg))
      LIS->removeInterval(Reg);
    return;
  }
  if (ZGPURI::hasRegAliasHint(*MF, Reg)) {
    MCRegister PhysReg = VRM->getPhys(getAliasRoot(Reg));
    assert(PhysReg != 0 && "No physical register allocated");
    assignAliased(Reg, PhysReg);
    return;
  }
  Matrix->invalidateVirtRegs();
  if (VectorIntvInfo *Group = getLiveGroup(Reg)) {
    for (Register Member : Group->Members)
      if (Member)
        keepInsertedValue(Member);
    allocateGroup(Reg);
    return;
  }
  keepInsertedValue(Reg);
  SmallVector<Register, 4> New;
  MCRegister PhysReg = selectOrSplit(Reg, New);
  if (PhysReg)
    assign(Reg, PhysReg);
  for (Register NewReg : New) {
    assert(!VRM->hasPhys(NewReg) && "Register already assigned");
    enqueue(NewReg);
  }
}

/// An insert writes its whole vector before it reads the new member.
void ZGPURegAlloc::keepInsertedValue(Register Reg) {
  if (!HasInserts)
    return;
  for (const MachineInstr &MI : MRI->use_nodbg_instructions(Reg)) {
    if (!ZGPUInstrInfo::isInsert(MI) ||
        MI.getOperand(2 * ZGPUInstrInfo::getInsertLength(MI) + 1).getReg() != Reg)
      continue;
    LiveInterval &LI = interval(Reg);
    SlotIndex At = Indexes->getInstructionIndex(MI);
    if (VNInfo *Value = LI.getVNInfoAt(At); Value && !LI.liveAt(At.getRegSlot()))
      LI.addSegment({At.getRegSlot(), At.getDeadSlot(), Value});
  }
}

void ZGPURegAlloc::enqueue(Register Reg) {
  assert(Reg.isVirtual() && "Can only enqueue virtual registers");
  if (VRM->hasPhys(Reg) || info(Reg).InQueue)
    return;
  normalizeDualHint(Reg);
  if (!getLiveGroup(Reg))
    formGroup(Reg);
  if (VectorIntvInfo *Group = getLiveGroup(Reg))
    if (any_of(Group->Members, [this](Register M) { return M && info(M).InQueue; }))
      return; // one member stands for all
  IntervalInfo &Info = info(Reg);
  if (Info.Stage == RS_New)
    Info.Stage = RS_Assign;
  Info.InQueue = true;
  Queue.push({getPriority(Reg), Reg});
}

Register ZGPURegAlloc::dequeue() {
  if (Queue.empty())
    return Register();
  Register Reg = Queue.top().second;
  Queue.pop();
  info(Reg).InQueue = false;
  return Reg;
}

/// Fixed registers come first, then groups, the large ones before the small ones, then all others
/// in the order of the code.
unsigned ZGPURegAlloc::getPriority(Register Reg) {
  constexpr unsigned Highest = 0xFFFFFFFF, VectorWrite = 0xF0000000, Placed = 0x80000000;
  constexpr unsigned MustGroup = 0x40000000, OutputGroup = 0x10000000, FreeGroup = 0x8000000;
  constexpr unsigned HasHint = 0x2000000, LastStart = 0x1000000, LastGroupStart = 0xFFFFF;

  VectorIntvInfo *Group = getLiveGroup(Reg);
  unsigned Type = Group ? Group->Type : hintType(Reg);
  unsigned NumRegs = Group                          ? std::min<unsigned>(Group->Members.size(), 16)
                     : Type == ZGPURI::RegIpMustVec ? 1
                                                    : 0;
  unsigned Size = 0, Start = ~0u;
  auto Measure = [&](Register Member) {
    const LiveInterval &LI = interval(Member);
    if (LI.empty())
      return;
    Size = std::max(Size, LI.getSize());
    Start = std::min<unsigned>(Start, Indexes->getZeroIndex().distance(LI.beginIndex()));
  };
  if (Group)
    for_each(make_filter_range(Group->Members, [](Register M) { return M.isValid(); }), Measure);
  else
    Measure(Reg);

  const unsigned BySize = Placed ^ Size, ByCount = 1u << (NumRegs + 10);
  if (Type == ZGPURI::RegConst || LocalIdRegs.count(Reg))
    return Highest;
  if (VecWriteRegs.count(Reg))
    return VectorWrite;
  if (ZGPURI::hasRegAliasHint(*MF, Reg))
    return 0;
  if (info(Reg).Stage == RS_Split)
    return Size;
  if (Type == ZGPURI::RegAgg || Type == ZGPURI::RegIpMustVec ||
      (Group && Type == ZGPURI::RegMustVec && Group->State == VectorIntvInfo::Must))
    return (ByCount + MustGroup) | BySize;
  if (Group && Type == ZGPURI::RegMustVec && Group->State == VectorIntvInfo::May)
    return (Placed | FreeGroup) | (LastGroupStart + 1 - std::min(Start, LastGroupStart));
  if (Type == ZGPURI::RegMustVec)
    return (ByCount + FreeGroup) | BySize;
  if (Type == ZGPURI::RegOpMustVec)
    return (ByCount + OutputGroup) | BySize;
  if (getHint(Reg))
    return BySize | HasHint;
  return Placed | (LastStart - std::min(Start, LastStart));
}

//===----------------------------------------------------------------------===//
// Placing values
//===----------------------------------------------------------------------===//

void ZGPURegAlloc::assign(Register Reg, MCRegister PhysReg) {
  Matrix->assign(interval(Reg), PhysReg);
  notePlaced(classOf(Reg), PhysReg);
  LatestPlaced[PhysReg] = Reg;
  if (AvoidsShortSyncs)
    passHazardsOn(Reg, PhysReg);
  for (Register Member : getAliasMembers(Reg))
    assignAliased(Member, PhysReg);
  auto [First, Last] = HalfRegExtracts.equal_range(Reg);
  for (auto &[Full, Extract] : make_range(First, Last))
    if (MCRegister Half =
            ZRI->getSubReg(PhysReg, Extract.second ? ZGPU::sub_half_hi : ZGPU::sub_half_lo))
      info(Extract.first).PreferredPhys = Half;
}

void ZGPURegAlloc::unassignAlone(Register Reg) {
  MCRegister PhysReg = VRM->getPhys(Reg);
  assert(PhysReg != 0 && "No physical register assigned?");
  if (AvoidsShortSyncs)
    clearHazards(PhysReg);
  Matrix->unassign(interval(Reg));
  noteReleased(classOf(Reg), PhysReg);
  info(Reg).PreferredPhys = 0;
  releaseAliased(Reg);
}

void ZGPURegAlloc::unassign(Register Reg) {
  VectorIntvInfo *Group = getLiveGroup(Reg);
  if (!Group)
    return unassignAlone(Reg);
  for (Register Member : Group->Members)
    if (Member)
      unassignAlone(Member);
}

bool ZGPURegAlloc::LRE_CanEraseVirtReg(Register Reg) {
  if (VectorIntvInfo *Group = getLiveGroup(Reg))
    std::replace(Group->Members.begin(), Group->Members.end(), Reg, Register());
  if (VRM->hasPhys(Reg)) {
    unassignAlone(Reg);
    return true;
  }
  interval(Reg).clear(); // it may still be in the queue
  return false;
}

void ZGPURegAlloc::LRE_WillShrinkVirtReg(Register Reg) {
  if (!VRM->hasPhys(Reg))
    return;
  VectorIntvInfo *Group = getLiveGroup(Reg);
  if (Group && Group->State == VectorIntvInfo::Must) {
    ShrunkMembers.push_back({Reg, VRM->getPhys(Reg)});
    Matrix->unassign(interval(Reg));
    return;
  }
  unassign(Reg);
  enqueue(Reg);
}

void ZGPURegAlloc::restoreShrunkMembers() {
  Matrix->invalidateVirtRegs();
  for (auto [Reg, PhysReg] : ShrunkMembers)
    if (LIS->hasInterval(Reg) && !MRI->reg_nodbg_empty(Reg)) {
      keepInsertedValue(Reg);
      Matrix->assign(interval(Reg), PhysReg);
    }
  ShrunkMembers.clear();
}

void ZGPURegAlloc::LRE_DidCloneVirtReg(Register New, Register Old) {
  info(New); // first, because it moves the records
  if (info(Old).Stage < RS_Split2)
    info(Old).Stage = RS_Assign;
  info(New).Stage = info(Old).Stage;
  info(New).Cascade = info(Old).Cascade;
  info(New).LoopDepth = info(Old).LoopDepth;
}

/// The spiller leaves loads that only a copy needed which is gone now.
void ZGPURegAlloc::removeUnreadReloads() {
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      int Slot;
      Register Reg = ZII->isLoadFromStackSlot(MI, Slot);
      if (!Reg.isVirtual() || !MRI->use_nodbg_empty(Reg) || !MRI->hasOneDef(Reg) ||
          getLiveGroup(Reg))
        continue;
      if (VRM->hasPhys(Reg))
        unassignAlone(Reg);
      LIS->RemoveMachineInstrFromMaps(MI);
      MI.eraseFromParent();
      LIS->removeInterval(Reg);
    }
}

void ZGPURegAlloc::releaseMemory() {
  TheSpiller.reset();
  Weights.reset();
  Infos.clear();
  Queue = {};
  VectorInfos.clear();
  VecWriteRegs.clear();
  LocalIdRegs.clear();
  HalfRegExtracts.clear();
  AliasMembers.clear();
  AliasedPhysMembers.clear();
  VirtHazards.clear();
  PhysHazards.clear();
  AcceptedHazards.clear();
  ShrunkMembers.clear();
  NumPlaced.clear();
  LatestPlaced.clear();
}

MachineFunctionPass *createZGPURegAlloc() { return new ZGPURegAlloc(); }

static PassEntry<ZGPURegAlloc> Entry("zgpu-regalloc", "zgpu greedy register allocator");

} // namespace zgpu
