#include "Backend/Target/WaveModes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned MaxQuads = 48;

static unsigned divide(unsigned A, unsigned B) { return B ? A / B : 0; }
static float ratio(float A, float B) { return B ? A / B : 0; }

//===----------------------------------------------------------------------===//
// Register-file mode
//===----------------------------------------------------------------------===//

void WaveModes::setRegFileMode(unsigned M) {
  if (M != RegFile_NotDecided && RegFileMode != RegFile_NotDecided)
    assert(RegFileMode == M && "Inconsistency in register file mode");
  RegFileMode = M;
}

/// A kernel module can have a single pool when its kernels stand alone.
static bool allowsSinglePool(const ZGPUTargetMachine &TM, const Function &F) {
  SmallVector<const Function *, 4> Callers;
  TM.Functions.getCallers(F, Callers);
  return (isKernel(F) || F.getName() == ModuleName::PreallocRegisterFunc) && Callers.empty() &&
         !TM.Functions.getFunctionAttribute(&F, FuncIsEnqueuedBlock) &&
         !TM.Functions.getFunctionAttribute(&F, FuncUsesDeviceQueue);
}

bool decideRegFileMode(const ZGPUTargetMachine &TM, const Module &M) {
  if (TM.Waves.getRegFileMode() != RegFile_NotDecided)
    return TM.Waves.getRegFileMode() == RegFile_Merged;
  const CompileOptions &Opts = TM.getCompileOptions();
  bool Single = Opts.ForceSingleRegisterPool || Opts.EnableSingleRegisterPoolSingleBB;
  if (!Opts.ForceSingleRegisterPool && Single && isKernelModule(&M))
    Single =
        all_of(M, [&](const Function &F) { return F.isDeclaration() || allowsSinglePool(TM, F); });
  TM.Waves.setRegFileMode(Single ? RegFile_Merged : RegFile_Separate);
  return Single;
}

/// Large groups of full registers beside groups of halves fit badly into one pool.
static bool hasManyWideGroups(const MachineFunction &MF) {
  constexpr unsigned WideGroup = 24, ManyGroups = 8;
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  bool HasHalf = false, HasFull = false;
  SmallSet<unsigned, 16> WideGroups;
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      for (const MachineOperand &MO : MI.operands()) {
        if (!MO.isReg() || !MO.isDef() || !MO.getReg().isVirtual())
          continue;
        auto [Type, Word] = ZGPURI::getRegAllocationHint(MF, MO.getReg());
        if (!ZGPURI::isMustVecHint(Type))
          continue;
        unsigned Class = RegisterUsageRecord::getClassNumber(MRI.getRegClass(MO.getReg()));
        assert(Class != RegisterUsageRecord::NumClasses && "Invalid register class");
        HasFull |= Class == 0;
        HasHalf |= Class == 1;
        ZGPURI::VecRegHint Hint{Word};
        if (Hint.getNumRegs() >= WideGroup)
          WideGroups.insert(MO.getReg() - Hint.VecHeadDistance());
      }
  return HasHalf && HasFull && WideGroups.size() > ManyGroups;
}

static bool wantsSinglePool(const ZGPUTargetMachine &TM, const MachineFunction &MF) {
  const CompileOptions &Opts = TM.getCompileOptions();
  if (Opts.EnableBGPR) // private registers have halves
    return true;
  if (!Opts.EnableSingleRegisterPoolSingleBB)
    return false;
  unsigned Stage = getShaderLangFirstElement(MF.getFunction().getParent());
  if (TM.Waves.getRegFileMode() != RegFile_Separate &&
      !getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS) &&
      (Stage == ShaderType::Compute || Stage == ShaderType::Fragment) && hasManyWideGroups(MF))
    return false;
  unsigned BlocksOfSeveral = getPreamble(MF) ? 5 : 2;
  return MF.size() < BlocksOfSeveral || Opts.EnableSingleRegisterPoolMultipleBB;
}

bool decideRegFileModeForFunction(const MachineFunction &MF) {
  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  WaveModes &Modes = TM.Waves;
  // Functions that call each other have agreed before their selection.
  if (!Modes.SinglePoolVerdict)
    Modes.SinglePoolVerdict = Modes.getRegFileMode() != RegFile_NotDecided
                                  ? Modes.getRegFileMode() == RegFile_Merged
                                  : wantsSinglePool(TM, MF);
  return *Modes.SinglePoolVerdict;
}

//===----------------------------------------------------------------------===//
// Wave size
//===----------------------------------------------------------------------===//

namespace {

/// What the rules for the wave size look at.
struct WaveRuleInput {
  const ZGPUTargetMachine &TM;
  const CompileOptions &Opts;
  const Module &M;
  unsigned Stage;
  unsigned Registers;  ///< in quads, 0 while unknown
  unsigned Items;      ///< of a compute shader's work group
  unsigned GroupItems; ///< the same, whatever the stage
  unsigned Capacity = getChipValue(ChipValue::ZV_REGISTER_CAPACITY);
  unsigned WaveSize = getChipValue(ChipValue::FibersPerWave);
  unsigned MaxWaves = getChipValue(ChipValue::MaxWaves);
  unsigned Processors = getChipValue(ChipValue::ProcessorCount);

  bool isFragment() const { return Stage == ShaderType::Fragment; }
  bool isCompute() const { return Stage == ShaderType::Compute; }
  bool isComputeLike() const { return hasComputeRegisters(&M) || isKernelModule(&M); }
  bool fitsOneWave() const { return Items && Items <= WaveSize; }
  bool frontEndSetsWaveSize() const { return isForeignModule(&M); }
};

} // namespace

static WaveRuleInput getWaveRuleInput(const ZGPUTargetMachine &TM, unsigned Registers,
                                      const Module &M) {
  const unsigned Stage = getShaderLangFirstElement(&M);
  const auto [X, Y, Z] = TM.Waves.CurrentWorkGroup;
  const unsigned GroupItems = X * Y * Z, Items = Stage == ShaderType::Compute ? GroupItems : 0;
  return {TM, TM.getCompileOptions(), M, Stage, Registers, Items, GroupItems};
}

void loadWorkGroupSize(const MachineFunction &MF) {
  getTargetMachine(MF).Waves.CurrentWorkGroup =
      MF.getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
}

unsigned getWaveSize(unsigned Mode) {
  return getChipValue(ChipValue::FibersPerWave) << (Mode == Wavesize_Double);
}

unsigned getForcedWaveSize(unsigned Stage, unsigned Registers, unsigned Items, bool HasBarrier,
                           bool LowBudget) {
  if (Stage != ShaderType::Compute && Stage != ShaderType::Fragment)
    return Wavesize_Single;
  unsigned WaveSize = getChipValue(ChipValue::FibersPerWave);
  unsigned Processors = getChipValue(ChipValue::ProcessorCount);
  if (Registers > std::min(getChipValue(ChipValue::ZV_REGISTER_CAPACITY) / 2, MaxQuads))
    return Wavesize_Single;
  unsigned FibersOfLargestGroup = WaveSize * (Processors < 2 ? 8 : 4);
  unsigned FileSize = divide(getChipValue(ChipValue::ZV_REGISTER_FILE_SIZE), Processors);
  if (LowBudget && Registers && Registers > divide(FileSize, FibersOfLargestGroup))
    return Wavesize_Single;
  // A barrier needs the whole work group at once.
  bool FitsSingleWaves = Items <= getChipValue(ChipValue::MaxWaves) * WaveSize;
  return HasBarrier && !FitsSingleWaves ? Wavesize_Double : Wavesize_Unknown;
}

static void applyGraphicsRegCountWaveRule(const WaveRuleInput &In, unsigned &WaveMode) {
  if (WaveMode)
    return;
  unsigned Most = getTargetFeatureFlag(ChipFlag::ZF_ALLOWS_48_REGISTERS) ? MaxQuads : 32;
  if (In.fitsOneWave() || (!In.isCompute() && !In.isFragment()))
    WaveMode = Wavesize_Single;
  else if (In.Registers)
    WaveMode = In.Registers > std::min(In.Capacity / 4, Most) ? Wavesize_Single : Wavesize_Double;
}

static void applyGraphicsWorkGroupWaveRule(const WaveRuleInput &In, unsigned &WaveMode) {
  constexpr unsigned LargeGroup = 256, LargestGroupOfSingleWaves = 512;
  bool IsComputeLike = In.isComputeLike();
  if (!IsComputeLike && !In.isFragment()) {
    if (!WaveMode)
      WaveMode = Wavesize_Single;
  } else if (In.Registers > std::min(In.Capacity / 4, MaxQuads)) {
    WaveMode = Wavesize_Single;
  } else if (In.Registers && IsComputeLike && In.TM.Facts.HasBarrier &&
             In.GroupItems > LargestGroupOfSingleWaves) {
    WaveMode = Wavesize_Double;
  } else if (!WaveMode && IsComputeLike) {
    WaveMode = In.GroupItems > LargeGroup ? Wavesize_Double : Wavesize_Single;
  } else if (!WaveMode && In.Registers) {
    WaveMode = Wavesize_Double;
  }
}

static void applyFrontEndWaveRule(const WaveRuleInput &In, unsigned &WaveMode) {
  if (In.Opts.WaveSizeHint && WaveMode)
    return;
  constexpr unsigned LargestGroupOfSingleWaves = 512;
  bool TooManyRegisters = In.Registers > divide(In.Capacity, divide(In.MaxWaves, In.Processors));
  if (In.isFragment()) {
    if (TooManyRegisters)
      WaveMode = Wavesize_Single;
  } else if (!In.isComputeLike()) {
    [[maybe_unused]] unsigned ModeFromFE = WaveMode;
    assert(ModeFromFE != ZGPU::Wavesize_Unknown && "DX should have set wavesize already");
  } else if (In.fitsOneWave()) {
    WaveMode = Wavesize_Single;
  } else if (In.Items > LargestGroupOfSingleWaves && In.TM.Facts.HasBarrier) {
    WaveMode = Wavesize_Double;
  } else if (In.Registers) {
    WaveMode = TooManyRegisters ? Wavesize_Single : Wavesize_Double;
  }
}

//===----------------------------------------------------------------------===//
// Wave size by estimated cost
//===----------------------------------------------------------------------===//

/// Waves that fit on each processor with so many registers.
static unsigned countWaves(unsigned Registers, unsigned Capacity, unsigned MaxWaves,
                           unsigned Processors) {
  return divide(std::min(divide(Capacity, Registers) * Processors, MaxWaves), Processors);
}

/// Most of the time goes into interpolating the input, and the end of the input comes late.
static bool waitsForInterpolation(const WaveSizeStats &Stats, unsigned SingleWaves) {
  constexpr unsigned LongInterpolation = 151;
  constexpr double LateEnd = 0.04;
  int End = Stats[WaveSizeStats::LastEndOfInput];
  return Stats[WaveSizeStats::BaryExtent] * SingleWaves >= LongInterpolation && End > 0 &&
         double(End) / Stats[WaveSizeStats::Instructions] > LateEnd;
}

static void decideWaveSizeByCost(const WaveRuleInput &In, unsigned &WaveMode) {
  if (In.Opts.WaveSizeHint && WaveMode)
    return;
  if (In.isCompute() && In.Items <= In.WaveSize) { // also when the size isn't known
    WaveMode = Wavesize_Single;
    return;
  }
  unsigned SingleWaves = countWaves(In.Registers, In.Capacity, In.MaxWaves, In.Processors);
  unsigned DoubleWaves = countWaves(2 * In.Registers, In.Capacity, In.MaxWaves, In.Processors);
  if (SingleWaves < 2 * DoubleWaves) { // more fibers in flight
    WaveMode = Wavesize_Double;
    return;
  }

  const WaveSizeStats &Stats = In.TM.Waves.getWaveStats();
  if (waitsForInterpolation(Stats, SingleWaves)) {
    WaveMode = In.Registers <= In.Capacity / 4 ? Wavesize_Double : Wavesize_Single;
    return;
  }

  float WavesPerProcessor = divide(In.MaxWaves, In.Processors);
  if (In.Opts.EnableMultiView) {
    bool FrontEnd = In.frontEndSetsWaveSize();
    double Single = estimateWaveSizeTime(Stats, SingleWaves, Wavesize_Single, FrontEnd);
    double Double = estimateWaveSizeTime(Stats, DoubleWaves, Wavesize_Double, FrontEnd);
    if (DoubleWaves >= (FrontEnd ? WavesPerProcessor / 2 : 4))
      Single *= 1.2;
    WaveMode = Single >= Double ? Wavesize_Double : Wavesize_Single;
    return;
  }

  WaveSizeCost Single = estimateWaveSizeCost(Stats, SingleWaves, Wavesize_Single);
  WaveSizeCost Double = estimateWaveSizeCost(Stats, DoubleWaves, Wavesize_Double);
  float SingleTime = Single.TimePerFiber, DoubleTime = Double.TimePerFiber;
  constexpr float MostlyOneTexture = 0.8f;
  if (DoubleWaves >= ratio(WavesPerProcessor, In.frontEndSetsWaveSize() ? 2 : In.Processors))
    SingleTime *= ratio(DoubleWaves, WavesPerProcessor) + 1;
  else if (Single.RepeatedSampleShare > MostlyOneTexture &&
           Double.RepeatedSampleShare > MostlyOneTexture)
    SingleTime *= In.Opts.EnableStateCacheWarmInPreamble ? 1.5f : 1.6f;
  else if (Stats[WaveSizeStats::Samples] >= 4 && Single.ALUToMemory < 1 && Double.ALUToMemory < 1)
    DoubleTime *= ratio(SingleWaves, WavesPerProcessor) + 1;
  WaveMode = SingleTime >= DoubleTime ? Wavesize_Double : Wavesize_Single;
}

unsigned finalizeWaveSizeMode(const ZGPUTargetMachine &TM, unsigned Registers, const Module &M) {
  bool IsGraphics = isOwnGraphicsModule(&M);
  WaveRuleInput In = getWaveRuleInput(TM, Registers, M);
  unsigned WaveMode = TM.Waves.getWaveMode();
  if (!IsGraphics && !In.frontEndSetsWaveSize())
    return WaveMode;

  unsigned Forced =
      getForcedWaveSize(In.Stage, Registers, In.Items, TM.Facts.HasBarrier, TM.Waves.ShareMode);
  if (Registers && In.Opts.EnableWaveSizeStats) {
    if (Forced)
      WaveMode = Forced;
    else
      decideWaveSizeByCost(In, WaveMode);
  } else if (IsGraphics && !In.Opts.IsVulkan) {
    applyGraphicsWorkGroupWaveRule(In, WaveMode);
  } else if (Forced) {
    WaveMode = Forced;
  } else if (IsGraphics) {
    applyGraphicsRegCountWaveRule(In, WaveMode);
  } else {
    applyFrontEndWaveRule(In, WaveMode);
  }
  TM.Waves.setWaveMode(WaveMode);
  return WaveMode;
}

unsigned getNumWavesForWorkGroup(unsigned Registers, unsigned Items, unsigned LocalMemBytes,
                                 bool HasBarrier, unsigned Mode, bool SharesRegisters) {
  unsigned ByRegisters = getNumWaves(Registers, Mode);
  if (!Items || !HasBarrier || SharesRegisters)
    return ByRegisters;
  unsigned Most = getChipValue(ChipValue::MaxWaves), WaveSize = getWaveSize(Mode);
  unsigned GroupWaves = divide(Items + WaveSize - 1, WaveSize);
  if (!getTargetFeatureFlag(ChipFlag::ZF_COUNTS_WORK_GROUP_WAVES))
    return std::min(Most, GroupWaves);
  unsigned ByMemory =
      LocalMemBytes
          ? GroupWaves * (1 + getChipValue(ChipValue::ZV_SHARED_MEM_BYTES) / LocalMemBytes)
          : Most;
  return std::min({Most, ByRegisters, ByMemory});
}

//===----------------------------------------------------------------------===//
// Private memory by fiber
//===----------------------------------------------------------------------===//

void markPerFiberMode(const ZGPUTargetMachine &TM, const Function &F) {
  if (TM.Waves.IsPerFiber)
    return;
  TM.Functions.setFunctionAttribute(&F, FuncPrivateLayout, PrivatePerFiber);
  TM.Waves.IsPerFiber = true;
}

void applyPerFiberWaveSize(const ZGPUTargetMachine &TM, const Function &F) {
  if (TM.Waves.IsPerFiber)
    return;
  markPerFiberMode(TM, F);
  const unsigned WSizeModePerFiberMode = TM.Waves.WSizeModePerFiberMode;
  assert(WSizeModePerFiberMode == Wavesize_Single || WSizeModePerFiberMode == Wavesize_Double ||
         WSizeModePerFiberMode == Wavesize_Unknown);
  TM.Waves.setWaveMode(WSizeModePerFiberMode);
}

} // namespace zgpu
