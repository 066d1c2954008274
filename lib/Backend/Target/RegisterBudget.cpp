/*
 * Measures how many quads of registers a function needs, decides how many it may use, and works
 * out what that means for the number of waves. A quad is four full components, and a full one
 * takes the room of two halves. FootprintMeasure walks the machine code and turns operand counts,
 * values alive between blocks and allocation hints into one number, which decideRegisterBudget
 * takes as Footprint. The decision is left in the compile option MinRegisterFootprint, which
 * getAvailableQuads reads, so the budget has to be decided before that.
 */
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/GroupRegisters.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// The most quads that a fiber can use.
static constexpr unsigned MaxQuads = 48;

//===----------------------------------------------------------------------===//
// Footprint
//===----------------------------------------------------------------------===//

enum : unsigned {
  FullClass = 0,
  HalfClass = 1,
  DPFullClass = 2,
  DPHalfClass = 3,
  NotCounted = RegisterUsageRecord::NumClasses
};

// The numbers index RegisterUsageRecord::Classes. A null class becomes ~0u, which no case matches,
// so it gives NumClasses like a class that isn't listed. Byte registers count as halves.
unsigned RegisterUsageRecord::getClassNumber(const TargetRegisterClass *RC) {
  switch (RC ? RC->getID() : ~0u) {
  case ZGPU::FullRCRegClassID:
  case ZGPU::FullFRCRegClassID:
    return FullClass;
  case ZGPU::HalfRCRegClassID:
  case ZGPU::HalfFRCRegClassID:
  case ZGPU::ByteRCRegClassID:
    return HalfClass;
  case ZGPU::DPFullRCRegClassID:
    return DPFullClass;
  case ZGPU::DPHalfRCRegClassID:
    return DPHalfClass;
  case ZGPU::UGPRCRegClassID:
    return 4;
  case ZGPU::HUGPRCRegClassID:
    return 5;
  case ZGPU::PredRCRegClassID:
    return 6;
  case ZGPU::ELRCRegClassID:
    return 7;
  case ZGPU::HELRCRegClassID:
    return 8;
  case ZGPU::FVGPRRCRegClassID:
    return 9;
  case ZGPU::HVGPRRCRegClassID:
    return 10;
  case ZGPU::FPGPRRCRegClassID:
    return 11;
  case ZGPU::HPGPRRCRegClassID:
    return 12;
  default:
    return NumClasses;
  }
}

namespace {

using ClassUsage = RegisterUsageRecord::ClassUsage;

/// Distinct registers of each class.
class RegisterSets {
public:
  /// For registers that come only once.
  void add(unsigned Class) {
    if (Class != NotCounted)
      ++Sizes[Class];
  }
  void insert(unsigned Class, Register Reg) {
    if (Class != NotCounted && !is_contained(Registers, Reg)) {
      Registers.push_back(Reg);
      ++Sizes[Class];
    }
  }
  /// Is any size larger than in Most? Raises that one.
  bool grew(std::array<unsigned, RegisterUsageRecord::NumClasses> &Most) const {
    bool Grew = false;
    for (unsigned I = 0; I != Sizes.size(); ++I)
      if (Sizes[I] > Most[I]) {
        Most[I] = Sizes[I];
        Grew = true;
      }
    return Grew;
  }
  unsigned size(unsigned Class) const { return Sizes[Class]; }
  void clear() {
    // insert adds to Registers whenever it adds to Sizes, so an empty list means zero sizes and
    // the reset can be skipped. A set filled by add would keep its sizes, as add leaves the list
    // alone.
    if (!Registers.empty())
      Sizes = {};
    Registers.clear();
  }

private:
  std::array<unsigned, RegisterUsageRecord::NumClasses> Sizes{};
  SmallVector<Register, 16> Registers;
};

// One object measures one function: the constructor clears the old figures and run fills in the
// new ones. The results stand in Record, while Most, MostRoom and SeenPHIs only save needless
// calls of raise.
class FootprintMeasure {
public:
  FootprintMeasure(const ZGPUTargetMachine &TM, const MachineFunction &MF,
                   RegisterUsageRecord &Record)
      : MF(MF), MRI(MF.getRegInfo()), TRI(*TM.getRegisterInfo()), Record(Record) {
    bool Separate = ZGPURegisterInfo::getRFModeSpecificGPRC(TM).first == &ZGPU::DPFullRCRegClass;
    GPRCID = Separate ? DPFullClass : FullClass;
    HGPRCID = Separate ? DPHalfClass : HalfClass;
    // extra isn't cleared, since it is an input that getQuads reads from the record.
    for (ClassUsage &Class : Record.Classes)
      Class.maxRead = Class.maxLiveOut = Class.weight = 0;
    Record.Classes[GPRCID].weight = 2;
    Record.Classes[HGPRCID].weight = TM.getCompileOptions().DisableReserveHalfRegister ? 0 : 1;
  }

  unsigned run() {
    // With a single block Places stays empty, so that countLiveOut finds nothing. Otherwise
    // measure must have filled it before countLiveOut reads it, and getQuads comes last because it
    // needs all the counts.
    if (HasSeveralBlocks)
      Places.resize(MRI.getNumVirtRegs());
    for (const MachineBasicBlock &MBB : MF)
      for (const MachineInstr &MI : MBB)
        measure(MI);
    countLiveOut();
    countHints();
    return getQuads();
  }

private:
  /// Constants and registers that aren't there aren't counted.
  unsigned getClassNumber(Register Reg) const {
    if (!Reg || (Reg.isPhysical() && (ZGPU::isConstReg(Reg) || isNull(Reg))))
      return NotCounted;
    const TargetRegisterClass *RC =
        Reg.isVirtual() ? MRI.getRegClass(Reg) : TRI.getPhysRegClass(Reg);
    return RegisterUsageRecord::getClassNumber(RC);
  }

  static bool isNull(Register Reg) { return Reg >= ZGPU::HW_NULL0 && Reg <= ZGPU::HW_NULL3; }

  /// The blocks that write a virtual register and those that read it: the number of the only one,
  /// or one of these.
  enum : int { Nowhere = -1, Several = -2 };
  struct PlacesOfReg {
    int Written = Nowhere, Read = Nowhere;
    // A register written in block 3 and read only there stays local; read in 3 and 5, its Read is
    // Several, which differs from 3, and it counts. One written in several blocks counts as soon
    // as anything reads it, even if each block reads just its own value.
    bool isReadElsewhere() const {
      return Written != Nowhere && Read != Nowhere && (Written == Several || Read != Written);
    }
  };

  /// Counts the registers that are alive between blocks.
  void countLiveOut() {
    RegisterSets LiveOut;
    for (unsigned I = 0; I != Places.size(); ++I)
      if (Places[I].isReadElsewhere())
        LiveOut.add(getClassNumber(Register::index2VirtReg(I)));
    raise(&ClassUsage::maxLiveOut, [&](unsigned Class) { return LiveOut.size(Class); });
  }

  void notePlace(const MachineOperand &MO, int Block) {
    PlacesOfReg &Reg = Places[Register::virtReg2Index(MO.getReg())];
    int &Place = MO.isUse() ? Reg.Read : Reg.Written;
    Place = Place == Nowhere || Place == Block ? Block : int(Several);
  }

  void measure(const MachineInstr &MI) {
    if (MI.isDebugInstr())
      return;
    const int Block = MI.getParent()->getNumber();
    const bool IsReal = !MI.isPHI() && !ZGPUInstrInfo::isPseudoInstruction(MI);
    Read.clear();
    for (const MachineOperand &MO : MI.operands()) {
      if (!MO.isReg() || !MO.getReg())
        continue;
      // Reads by PHIs and pseudo instructions are noted, their writes aren't. So a register that
      // only a PHI writes keeps Written at Nowhere and isn't counted as alive between blocks.
      if (HasSeveralBlocks && MO.getReg().isVirtual() && (MO.isUse() || IsReal))
        notePlace(MO, Block);
      if (IsReal && MO.readsReg())
        Read.insert(getClassNumber(MO.getReg()), MO.getReg());
    }
    if (MI.isPHI()) {
      unsigned Class = getClassNumber(MI.getOperand(0).getReg());
      if (!(SeenPHIs >> Class & 1)) // others of the class change nothing
        raise(&ClassUsage::maxRead, [&](unsigned Other) { return Other == Class ? 2 : 0; });
      SeenPHIs |= 1u << Class;
    }
    if (!IsReal)
      return;
    // Room is in halves. It is checked besides the class sizes because a mix can need more than
    // any before it: after one instruction with 3 full (6) and one with 4 half (4), a third with 2
    // full and 3 half needs 7 though neither class grew.
    const unsigned Room = 2 * Read.size(GPRCID) + Read.size(HGPRCID);
    if (Read.grew(Most) || Room > MostRoom)
      raise(&ClassUsage::maxRead, [&](unsigned Class) { return Read.size(Class); });
    MostRoom = std::max(MostRoom, Room);
  }

  /// Raises one quantity of each class to the new sizes. Full and half registers share the budget,
  /// so they are replaced together, when the new pair needs more room than the old one.
  void raise(unsigned ClassUsage::*Quantity, function_ref<unsigned(unsigned)> NewSize) {
    for (unsigned Class = 0; Class < RegisterUsageRecord::NumClasses; ++Class) {
      unsigned &Old = Record.Classes[Class].*Quantity;
      if (Class != GPRCID && Class != HGPRCID)
        Old = std::max(Old, NewSize(Class));
    }
    unsigned &Full = Record.Classes[GPRCID].*Quantity, &Half = Record.Classes[HGPRCID].*Quantity;
    unsigned NewFull = NewSize(GPRCID), NewHalf = NewSize(HGPRCID);
    // Separate maxima would ask for too much: 3 full in one instruction and 4 half in another
    // would make 10 halves, while neither needs more than 6. Here the pair of 3 and 0 stays, as 4
    // isn't above 6.
    if (2 * NewFull + NewHalf > 2 * Full + Half) {
      Full = NewFull;
      Half = NewHalf;
    }
  }

  void countHints() {
    for (ClassUsage &Class : Record.Classes)
      Class.HintedAgg = Class.HintedInput = Class.HintedOutput = 0;
    for (unsigned I = 0, E = MRI.getNumVirtRegs(); I != E; ++I) {
      Register Reg = Register::index2VirtReg(I);
      unsigned Number = MRI.getRegClassOrNull(Reg) ? getClassNumber(Reg) : unsigned(NotCounted);
      if (Number == NotCounted)
        continue;
      ClassUsage &Class = Record.Classes[Number];
      unsigned Hint = ZGPURI::getRegAllocationHint(MF, Reg).first;
      Class.HintedAgg += Hint == ZGPURI::RegAgg;
      Class.HintedInput += Hint == ZGPURI::RegIpMustVec;
      Class.HintedOutput += Hint == ZGPURI::RegOpMustVec;
    }
  }

  /// Full components, a pair of halves being one.
  unsigned merged(unsigned ClassUsage::*Quantity) const {
    return Record.Classes[GPRCID].*Quantity + (Record.Classes[HGPRCID].*Quantity + 1) / 2;
  }

  // Adds a base, the aggregates and the larger of inputs and pressure, each rounded up to quads by
  // itself. The weights merge to at most 3 components, so the base is 2 quads. With 4 aggregate
  // components, 5 hinted inputs, an extra of 2 and a pressure of 9, Inputs is 5 + 2 = 7 and the
  // sum is 2 + 1 + 3 = 6.
  unsigned getQuads() const {
    constexpr unsigned MinQuads = 2;
    auto Quads = [](unsigned Components) { return (Components + 3) / 4; };
    unsigned Extra = merged(&ClassUsage::extra);
    unsigned Inputs = std::max(merged(&ClassUsage::HintedInput), Extra) + Extra;
    unsigned Pressure = std::max(merged(&ClassUsage::maxRead), merged(&ClassUsage::maxLiveOut));
    return std::max(Quads(merged(&ClassUsage::weight)), MinQuads) +
           Quads(merged(&ClassUsage::HintedAgg)) + Quads(std::max(Inputs, Pressure));
  }

  const MachineFunction &MF;
  const MachineRegisterInfo &MRI;
  const ZGPURegisterInfo &TRI;
  RegisterUsageRecord &Record;
  unsigned GPRCID, HGPRCID; ///< the general classes of the register-file mode
  std::array<unsigned, RegisterUsageRecord::NumClasses> Most{};
  unsigned MostRoom = 0;
  unsigned SeenPHIs = 0; ///< a bit for each class
  const bool HasSeveralBlocks = std::next(MF.begin()) != MF.end();
  RegisterSets Read;
  std::vector<PlacesOfReg> Places; ///< by index, when there are several blocks
};

} // namespace

unsigned computeRegisterFootprint(const MachineFunction &MF) {
  RegisterUsageRecord Record;
  return measureRegisterFootprint(MF, Record);
}

unsigned measureRegisterFootprint(const MachineFunction &MF, RegisterUsageRecord &Record) {
  return FootprintMeasure(getTargetMachine(MF), MF, Record).run();
}

//===----------------------------------------------------------------------===//
// Budget
//===----------------------------------------------------------------------===//

/// The smaller limit, where 0 is no limit.
static unsigned smallerLimit(unsigned A, unsigned B) { return A && B ? std::min(A, B) : A + B; }

/// Some front ends say themselves how many registers a work item gets.
static bool decideBudgetWithFrontEndLimits(const ZGPUTargetMachine &TM, const Function &F,
                                           unsigned Footprint, unsigned Extra) {
  const Module &M = *F.getParent();
  unsigned &Budget = TM.getCompileOptions().MinRegisterFootprint;
  unsigned Capacity = getChipValue(ChipValue::ZV_REGISTER_CAPACITY);
  // A double wave takes twice the registers, so a capacity of 64 gives a cap of 32 quads there and
  // 48 elsewhere.
  unsigned Cap =
      std::min(TM.Waves.getWaveMode() == Wavesize_Double ? Capacity / 2 : Capacity, MaxQuads);
  if (!TM.Functions.getFunctionAttribute(&F, FuncHasBarrier) || !hasComputeRegisters(&M)) {
    if (Budget == Cap)
      return false;
    Budget = smallerLimit(Cap, Budget);
    return true;
  }

  unsigned RegPerItem = TM.Functions.getFunctionAttribute(&F, zgpu::RegPerItem);
  assert(RegPerItem && "DX CS must have non-zero value for RegPerItem");
  unsigned Limit = smallerLimit(std::min(Cap, RegPerItem), Budget);
  // Stored before the group is looked at, as the returns below leave this limit in force.
  Budget = Limit;

  unsigned Items = TM.Functions.getFunctionAttribute(&F, FuncWorkGroupItems);
  if (!hasLowRegBudgetForWorkGroup(Items))
    return true;
  constexpr unsigned TooSmallToHelp = 5;
  unsigned GroupBudget = ZGPURegisterInfo::getRegisterBudget(TM, Items, false);
  if (GroupBudget < TooSmallToHelp || !Footprint || Footprint >= GroupBudget ||
      countDefinedFunctions(M) != 1)
    return true;

  // More than a fifth above what the group allows: the shader rather keeps its registers.
  bool Keep = Extra >= GroupBudget && 5 * uint64_t(Extra - GroupBudget) > GroupBudget;
  // With a group budget of 10, an Extra of 12 gives 5 * 2 = 10, which isn't above 10, so the group
  // budget can apply; 13 gives 15 and keeps the registers. SmallShader is written either way, so a
  // value set earlier doesn't survive.
  constexpr unsigned SmallRegisterFile = 6144, SmallBlock = 1024;
  TM.getCompileOptions().SmallShader =
      !Keep && getChipValue(ChipValue::ZV_REGISTER_FILE_SIZE) <= SmallRegisterFile &&
      all_of(F, [](const BasicBlock &BB) { return BB.size() <= SmallBlock; });
  if (!Keep)
    Budget = std::min(GroupBudget, Limit);
  return true;
}

bool updateRegisterBudget(const MachineFunction &MF) {
  return decideRegisterBudget(getTargetMachine(MF), MF.getFunction(), computeRegisterFootprint(MF),
                              0);
}

// Footprint and Extra matter only for foreign modules. Once the option is nonzero no path here
// raises it, so a later call can lower what an earlier one decided but not lift it.
bool decideRegisterBudget(const ZGPUTargetMachine &TM, const Function &F, unsigned Footprint,
                          unsigned Extra) {
  const Module &M = *F.getParent();
  if (isForeignModule(&M))
    return decideBudgetWithFrontEndLimits(TM, F, Footprint, Extra);

  bool IsCompute = isKernelModule(&M);
  bool HasBarrier = TM.Functions.getFunctionAttribute(&F, FuncHasBarrier);
  unsigned PerItem = TM.Functions.getFunctionAttribute(&F, RegPerItem);
  unsigned Items = TM.Functions.getFunctionAttribute(&F, FuncWorkGroupItems);
  if (IsCompute && !isKernel(F)) {
    // A subroutine must fit into the tightest of the kernels that call it.
    PerItem = Items = 0;
    SmallVector<const Function *, 8> Callers;
    TM.Functions.getCallers(F, Callers);
    for (const Function *Caller : Callers) {
      unsigned CallerItems = TM.Functions.getFunctionAttribute(Caller, FuncWorkGroupItems);
      unsigned CallerPerItem = TM.Functions.getFunctionAttribute(Caller, RegPerItem);
      if (Items == 0 && CallerItems == 0)
        continue;
      // Takes the smallest limit and the largest group, which may come from different kernels: 24
      // for 64 items and 16 for 128 give 16 and 128. The first limit is taken as it is, since
      // nothing is there to compare it with.
      PerItem = Items ? smallerLimit(PerItem, CallerPerItem) : CallerPerItem;
      Items = std::max(Items, CallerItems);
    }
  }

  unsigned &Budget = TM.getCompileOptions().MinRegisterFootprint;
  unsigned Default = MaxQuads;
  if (IsCompute && TM.Functions.getFunctionAttribute(&F, FuncBudgetMode) == 1) {
    Default = std::min(getChipValue(ChipValue::ZV_REGISTER_CAPACITY) / 2, MaxQuads);
    if (!PerItem)
      PerItem = Default;
  }

  if (isOwnGraphicsModule(&M)) {
    if (HasBarrier)
      Budget = smallerLimit(Budget, PerItem);
    else if (!Budget)
      Budget = Default;
  } else if (!HasBarrier && IsCompute && PerItem && PerItem < Default) {
    // Without a barrier the waves of a group needn't be there together, so a limit per item of 20
    // is passed over, and a Budget of 0 becomes the default, such as 48.
    Budget = smallerLimit(Default, Budget);
    return true;
  } else {
    Budget = smallerLimit(Budget, PerItem);
  }

  bool Fits = IsCompute || !hasLowRegBudgetForWorkGroup(Items);
  // Budget is 0 here only if PerItem is 0 too, since smallerLimit would have taken it. The zero
  // stays unless the module isn't compute, the group is short of registers and there is no
  // barrier; then the default takes its place. A zero also differs from Default, so the result is
  // true.
  if (!Budget)
    Budget = Fits ? PerItem : HasBarrier ? 0 : Default;
  return Budget != Default;
}

//===----------------------------------------------------------------------===//
// Waves
//===----------------------------------------------------------------------===//

bool hasLowRegBudgetForWorkGroup(unsigned Items) { return hasLowRegisterBudget(Items); }

unsigned getMaxGPRComponents() {
  return std::min(getChipValue(ChipValue::ZV_REGISTER_CAPACITY) / 2, MaxQuads) * 4;
}

unsigned getAvailableQuads(const ZGPUTargetMachine &TM, const Module &M) {
  constexpr unsigned ReducedQuads = 24;
  // Some chips have more registers than one shader can name.
  const unsigned Quads = TM.getCompileOptions().MinRegisterFootprint
                             ? std::min(TM.getCompileOptions().MinRegisterFootprint, MaxQuads)
                         : TM.getCompileOptions().ReducedRegBudget ? ReducedQuads
                                                                   : MaxQuads;
  // Foreign modules aren't narrowed here; decideBudgetWithFrontEndLimits halves the capacity for
  // double waves itself.
  return isForeignModule(&M) || TM.Waves.getWaveMode() != Wavesize_Double
             ? Quads
             : std::min(Quads, getMaxGPRComponents() / 4);
}

unsigned getExpectedWaveMode(const ZGPUTargetMachine &TM, uint64_t GroupItems) {
  constexpr unsigned LargeGroup = 256;
  const unsigned Mode =
      TM.Waves.IsPerFiber ? TM.Waves.getWaveMode() : unsigned(TM.Waves.WSizeModePerFiberMode);
  // A mode that is already settled wins. The guess below is for the rest: outside fragment shaders
  // a group of exactly 256 items still counts as single, one of 257 as double.
  if (Mode != Wavesize_Unknown)
    return Mode;
  const bool IsWide =
      TM.getCompileOptions().ShaderLangElement0 == ShaderType::Fragment || GroupItems > LargeGroup;
  return IsWide ? Wavesize_Double : Wavesize_Single;
}

unsigned getExpectedWaveMode(const MachineFunction &MF) {
  // Widened before multiplying, so that the product doesn't wrap at 32 bits. An unknown size is
  // all zeros and counts as a small group.
  auto [X, Y, Z] = MF.getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
  return getExpectedWaveMode(getTargetMachine(MF), uint64_t(X) * Y * Z);
}

// Takes 8 rounds for each loop and stops at four levels: depth 2 gives 64, depth 4 and more 4096.
unsigned estimateRuns(unsigned LoopDepth) {
  constexpr unsigned Rounds = 8, MostNested = 4;
  unsigned Runs = 1;
  for (unsigned N = std::min(LoopDepth, MostNested); N; --N)
    Runs *= Rounds;
  return Runs;
}

unsigned getNumWaves(unsigned Footprint, unsigned Mode) {
  unsigned Most = getChipValue(ChipValue::MaxWaves);
  if (!Footprint)
    return Most;
  if (Mode == Wavesize_Double)
    Footprint *= 2;
  // Divides before it multiplies, so that each processor holds whole waves: a capacity of 96 and a
  // footprint of 10 give 9 each, so 36 on 4 processors, or 16 in double mode (96 / 20 = 4).
  return std::min(Most, getChipValue(ChipValue::ZV_REGISTER_CAPACITY) / Footprint *
                            getChipValue(ChipValue::ProcessorCount));
}

unsigned getFreeQuads(const ZGPUTargetMachine &TM, unsigned UnifiedQuadCount, unsigned Mode) {
  assert(UnifiedQuadCount <= MaxQuads && "invalid quad count");
  if (!Mode || !UnifiedQuadCount)
    Mode = TM.Waves.getWaveMode();
  unsigned Used = std::max(UnifiedQuadCount, 1u); // the first quad costs no wave
  // Looks for the first size at which fewer waves fit. With a capacity of 96 in single mode and
  // MaxWaves out of reach, 17, 18 and 19 quads give 5 waves for each processor and 20 gives 4, so
  // 17 used quads leave 2 free. If the loop finds no change, the rest up to MaxQuads is free.
  for (unsigned Quads = Used + 1; Quads < MaxQuads; ++Quads)
    if (getNumWaves(Quads, Mode) != getNumWaves(Used, Mode))
      return Quads - 1 - UnifiedQuadCount;
  return MaxQuads - UnifiedQuadCount;
}

} // namespace zgpu
