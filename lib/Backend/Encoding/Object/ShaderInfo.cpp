//===- ShaderInfo.cpp - What the shader needs of the hardware -------------===//

#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/RegisterBudget.h"
#include "Foundation/Architecture.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "ShaderObject/StageRecords.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

// Condenses what the encoder learned about the code, the target's state and the module's metadata
// into the shader-info record that goes with the object. writeShaderInfo drives the rest: register
// counts come first, then constants, then a footprint in full registers, from which wave counts,
// branch distances and hints follow. The wave mode is settled before flags and waves are computed,
// because both read it. Stage and compute records are looked up in the object and patched or read
// in place, so they have to be there already; where a lookup finds none, that part is left out.
static constexpr uint32_t BeforeFirstConstant = 0x1FFFFFFF;

/// How the constant file and local memory share their place: more constants leave less memory.
uint32_t ZGPUMachineObjWriter::getConstantRamMode(uint32_t NumRegisters) const {
  // Metadata can overrule the thresholds. Its first node is a switch that has to be 1, its second
  // holds the mode to return. With any other value in the switch the thresholds below decide as
  // usual.
  if (const NamedMDNode *Forced = M.getNamedMetadata(ModuleName::UseConstantRamMode)) {
    assert(Forced->getNumOperands() == 2 && "a forced size of the constant file has two numbers");
    std::optional<uint32_t> IsForced = getIntOperand(Forced->getOperand(0), 0);
    assert(IsForced && "forceConstantRamModeNodeConst");
    if (*IsForced == 1) {
      std::optional<uint32_t> intVal = getIntOperand(Forced->getOperand(1), 0);
      assert(intVal && "intVal");
      return *intVal;
    }
  }
  // The limits are inclusive and have to be tested in rising order. A count equal to the CLASS0
  // value still gives mode 0, and one more moves on to the next test.
  if (NumRegisters <= getChipValue(ChipValue::ZV_CONST_REGS_CLASS0))
    return 0;
  if (NumRegisters <= getChipValue(ChipValue::ZV_CONST_REGS_CLASS1))
    return 1;
  // Above CLASS1 there are two modes left: up to and including CLASS2 gives 2, anything larger
  // gives 3.
  return NumRegisters > getChipValue(ChipValue::ZV_CONST_REGS_CLASS2) ? 3 : 2;
}

/// Hints for the driver's choice of clocks and wave counts, from the mix of instructions.
uint32_t ZGPUMachineObjWriter::computePerfHintMask(unsigned Footprint) const {
  const CodeFacts &Facts = Encoder.Facts;
  // Counts are measured against the ALU instructions. Without any ALU instruction the share is 0,
  // which avoids a division by zero and keeps the "greater than" hints below unset.
  auto ShareOfALU = [&](uint32_t Count) {
    return Facts.ALUOutside ? float(Count) / float(Facts.ALUOutside) : 0.0f;
  };
  constexpr unsigned SmallFootprint = 12, LargeFootprint = 19;
  const uint32_t Accesses = Facts.TexturesOutside + Facts.LoadsAndStoresOutside;
  const float HalfShare = ShareOfALU(Facts.HalfALUOutside);
  uint32_t Mask = 0;
  auto Set = [&Mask](unsigned Bit, bool Value) { Mask |= uint32_t(Value) << Bit; };
  // The explicit test of ALUOutside is needed here because a share of 0 would pass "less than a
  // half". On architectures before Oriole the footprint also has to exceed 12 registers.
  Set(8, Facts.ALUOutside && HalfShare < 0.5f &&
             (Object.header.architecture >= Oriole || Footprint > SmallFootprint));
  Set(9, ShareOfALU(Facts.EFUOutside) > 1.0f / 16);
  // A large footprint lowers the bar. With 100 ALU instructions and 3 accesses the share is 0.03:
  // below 1/32 (0.03125) at a footprint of 19, but above 1/48 (about 0.021) at 20.
  Set(10, ShareOfALU(Accesses) > (Footprint > LargeFootprint ? 1.0f / 48 : 1.0f / 32));
  Set(11, ShareOfALU(Facts.BranchCost) > 1.0f / 32);
  // This can hold together with bit 8, since a share between 1/16 and 1/2 satisfies both
  // comparisons.
  Set(12, HalfShare > 1.0f / 16);
  Set(13, ShareOfALU(Facts.InterpolationOutside) > 1.0f / 32);
  // The first operand guards the division. The comparison is strict: 3 such fetches among 4
  // textures make exactly 0.75 and leave the bit clear.
  Set(14, Facts.TexturesOutside &&
              float(Facts.TwoComponentFetches + Facts.Convolutions) / float(Facts.TexturesOutside) >
                  0.75f);
  Set(15, Facts.HasBackwardBranch);
  return Mask;
}

// Builds the word from nothing by joining the flags whose condition holds, so a caller that
// assigns the result drops whatever the field had before. ShaderJumpsFar isn't among them;
// writeBranchDistances adds it later. One condition reads the wave mode, which therefore has to be
// final before the call.
uint32_t ZGPUMachineObjWriter::getShaderFlags() {
  const CodeFacts &Facts = Encoder.Facts;
  const Function *Main = M.getFunction(ModuleName::Main);
  // A module may have no main function. The attribute then counts as unset instead of being looked
  // up on null.
  auto HasAttribute = [&](FunctionAttribute Kind) {
    return Main && TM.Functions.getFunctionAttribute(Main, Kind);
  };
  // The order of the entries has no effect on the result, because the loop below merely ORs them.
  // Some conditions join two sources: atomics count when the encoder saw them or when metadata
  // announces them.
  const std::pair<uint32_t, bool> Flags[] = {
      {ShaderNeedsHelperPixels, Facts.UsesDerivatives},
      {ShaderUsesA0, Facts.UsesA0},
      {ShaderHasCalls, Facts.HasCalls},
      {ShaderIsHalfDominated, Facts.HalfALU > Facts.FullALU},
      {ShaderStoresImages, Facts.StoresImages},
      {ShaderSupportsBinning, hasMetadata(ModuleName::Binning)},
      {ShaderHasSingleRegisterPool, TM.Waves.getRegFileMode() == RegFile_Merged},
      {ShaderReportsMinimumOfRegisters,
       getTargetFeatureFlag(ChipFlag::ZF_COMPUTE_NEEDS_3_REGISTERS)},
      {ShaderRunsDoubleWaves, Shader.HasMetaInfo && TM.Waves.getWaveMode() == Wavesize_Double},
      {ShaderPrivateMemoryIsPerFiber,
       Shader.HasMetaInfo && Main &&
           TM.Functions.getFunctionAttribute(Main, FuncPrivateLayout) == PrivatePerFiber},
      {ShaderUsesInstanceUniforms, hasMetadata(ModuleName::UseInstanceBasedPerwaveUniform)},
      {ShaderWritesA0, Facts.WritesA0},
      {ShaderHasEarlyPreamble, Facts.PreambleEnd != 0},
      {ShaderHasPrivateRegs, TM.usesPGPRs()},
      {ShaderHasAtomics, Facts.HasAtomics || hasMetadata(ModuleName::HasAtomic)},
      {ShaderBroadcastsLocalMemory,
       hasMetadata(ModuleName::HasLocalMemoryBroadcast) || HasAttribute(FuncBroadcastsLocalMem)},
      {ShaderIsNonCoherent, hasMetadata(ModuleName::NonCoherentMode)},
      {ShaderReadsPhysicalBuffers, hasMetadata(ModuleName::HasPhyssboread)},
      {ShaderWritesPhysicalBuffers, hasMetadata(ModuleName::HasPhyssbowrite)},
      {ShaderReadsPhysicalDescriptors, hasMetadata(ModuleName::HasPhyasharpread)},
      {ShaderHasDynamicOffsets, hasMetadata(ModuleName::HasDynamicOffsetUbo)},
      {ShaderHasCoherentBuffers, hasMetadata(ModuleName::HasCoherentBuffer)},
  };
  uint32_t Word = 0;
  for (auto [Flag, IsSet] : Flags)
    Word |= IsSet ? Flag : 0;
  return Word;
}

/// The stage's own record says which resources the code reaches without a binding.
void ZGPUMachineObjWriter::writeStageFlags() {
  // writeStageRecords creates this record for shaders with meta information. Without it there is
  // nothing to patch.
  auto *Stage = findRecord<StageSummary>(SECT_STAGE_META_INFO);
  if (!Stage)
    return;
  const CodeFacts &Facts = Encoder.Facts;
  // This refers to the word inside the object. Bits that came with the metadata stay unless they
  // are cleared here, since the table below can only add.
  uint32_t &Word = Stage->flags;
  // On chips with this feature the incoming bit is dropped, and the table sets it again only if
  // main is among the functions that share constants. On other chips the incoming bit is kept as
  // it is.
  if (getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC))
    Word &= ~StageFlag::SharesConstants;
  const std::pair<uint32_t, bool> Flags[] = {
      {StageFlag::SharesConstants,
       getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC) &&
           any_of(TM.Constants.SharedConstantFunctions,
                  [](const Function *F) { return F->getName() == ModuleName::Main; })},
      {StageFlag::IndexesConstantBuffers, Facts.ChoosesConstantBuffer},
      {StageFlag::IndexesSamplers, Facts.ChoosesSampler},
      {StageFlag::IndexesTextures, Facts.ChoosesTexture},
      {StageFlag::HasBuffers, Facts.AccessesResource},
      {StageFlag::HasConstantBuffers, Facts.LoadsConstants || Stage->uniformBlocks},
      {StageFlag::HasBindlessTextures,
       Facts.BindlessTexture || hasMetadata(ModuleName::HasPhySsboEmulationRead)},
      {StageFlag::HasBindlessSamplers, Facts.BindlessSample},
      {StageFlag::HasBindlessConstantBuffers, Facts.BindlessConstantLoad},
      {StageFlag::HasBindlessBuffers, Facts.BindlessResource},
      {StageFlag::ReadsBindlessImages, Facts.HullReadsImages},
      {StageFlag::WritesBindlessImages, Facts.HullWritesImages},
      {StageFlag::WritesBindlessBuffers,
       Facts.BindlessWrite || hasMetadata(ModuleName::HasPhySsboEmulationWrite)}};
  for (auto [Flag, IsSet] : Flags)
    Word |= IsSet ? Flag : 0;
  // The field is only ever raised to 1 here; in single mode it keeps the value that the metadata
  // gave it.
  if (TM.Waves.getWaveMode() == Wavesize_Double)
    Stage->doubleWaves = 1;
}

/// Waves share the registers. Between geometry stages they also share the memory for vertices.
void ZGPUMachineObjWriter::writeWaves(ZGPUShaderInfo &Info, unsigned Footprint) {
  // The wave size is the one for single waves even when the mode is double. The mode travels
  // separately, both to the wave counts and into the upper half of waveSize.
  const unsigned Mode = TM.Waves.getWaveMode(), WaveSize = getWaveSize(Wavesize_Single);
  Info.chipMaxWaves = getChipValue(ChipValue::MaxWaves);
  // A shader that takes no registers isn't limited by them, so a footprint of 0 yields the chip's
  // maximum.
  Info.maxWaves = Footprint ? getNumWaves(Footprint, Mode) : Info.chipMaxWaves;
  // For compute shaders the estimate above is replaced, not lowered: the size of the group, its
  // local memory and its barriers enter the calculation as well. If the compute record is missing,
  // the estimate from registers stands.
  if (auto *Compute = findRecord<ComputeStageRecord>(SECT_COMPUTE_STAGE);
      Compute && isKind(ObjectShaderType::Compute)) {
    const uint32_t *Size = Compute->workGroupSize;
    Info.maxWaves = getNumWavesForWorkGroup(
        Footprint, Size[0] * Size[1] * Size[2], Compute->localMemoryBytes,
        Compute->flags & ComputeHasBarrier, Mode, Compute->flags & ComputeSavesRegistersAtBarriers);
  }
  // The low 16 bits hold the size and the bits above them the mode. A size of 64 with mode 1 gives
  // 0x10040.
  Info.waveSize = WaveSize | Mode << 16;

  const uint32_t Limit = getChipValue(ChipValue::ZV_GEOMETRY_FIBER_LIMIT);
  if (isKind(ObjectShaderType::Geometry) || isKind(ObjectShaderType::Hull)) {
    // Memory for one wave is the size of a vertex times the wave size, and missing metadata counts
    // as size 1. With size 16 and 64 fibers a wave needs 1024 units, so a limit of 8192 allows 8
    // waves.
    uint32_t Unit = getNamedInt(M, ModuleName::PreviousVertexSize).value_or(1) * WaveSize;
    // A unit of 0 would divide by zero, and one above the limit would bring the maximum down to 0
    // waves. In both cases the count from registers stays.
    if (Unit && Unit <= Limit)
      Info.maxWaves = std::min(Info.maxWaves, Limit / Unit);
  } else if (isKind(ObjectShaderType::Vertex) || isKind(ObjectShaderType::Domain)) {
    auto *Stage = findRecord<StageSummary>(SECT_STAGE_META_INFO);
    uint32_t Unit = (Stage ? Stage->outputBytes : 1) * WaveSize;
    const NamedMDNode *Glue = M.getNamedMetadata(ModuleName::Gluecode);
    // The limit applies to these stages only if the Gluecode list exists and is empty. The guards
    // on the unit are the same as for geometry and hull shaders.
    if (Glue && !Glue->getNumOperands() && Unit && Unit <= Limit)
      Info.maxWaves = std::min(Info.maxWaves, Limit / Unit);
  }
  // Rounds up: 17 waves on 4 processors give 16 / 4 + 1 = 5. The test for zero waves matters
  // because the subtraction would wrap around.
  if (uint32_t Processors = getChipValue(ChipValue::ProcessorCount); Processors && Info.maxWaves)
    Info.wavesPerProcessor = (Info.maxWaves - 1) / Processors + 1;
}

// Expresses jumps as a percentage of all instructions, rounded down. A jump over 122 of 200
// instructions gives 61 and sets ShaderJumpsFar, one over 121 gives 60 and doesn't. The flag is
// ORed into Info.flags, so this has to run after getShaderFlags has been assigned there.
void ZGPUMachineObjWriter::writeBranchDistances(ZGPUShaderInfo &Info, unsigned Footprint) {
  constexpr unsigned SmallFootprint = 7, FarInPercent = 61;
  const CodeFacts &Facts = Encoder.Facts;
  // Besides limiting this to fragment shaders with at least 7 registers, the condition protects
  // the divisions from an instruction count of 0.
  if (!isKind(ObjectShaderType::Fragment) || Footprint < SmallFootprint || !Facts.Instructions)
    return;
  Info.branchDistance = uint32_t(Facts.LargestForwardJump) * 100 / Facts.Instructions;
  Info.branchInLoop = uint32_t(Facts.AlwaysExecutedJumps) * 100 / Facts.Instructions;
  if (std::max(Info.branchDistance, Info.branchInLoop) >= FarInPercent)
    Info.flags |= ShaderJumpsFar;
}

void ZGPUMachineObjWriter::writeShaderInfo() {
  const CodeFacts &Facts = Encoder.Facts;
  const RegisterFootprint &Use = Facts.Registers;
  const bool IsMerged = TM.Waves.getRegFileMode() == RegFile_Merged, IsPrivate = TM.usesPGPRs();
  auto &Info = getRecord<ZGPUShaderInfo>(SECT_SHADER_INFO);

  // Registers
  auto CountWithHalves = [](const RegisterUse &Full, const RegisterUse &Half) {
    // MaxVec4 is the number of the highest register, so adding 1 makes it a count. Two halves fit
    // in a full register: a highest half of 5 means 6 halves and needs (5 + 2) / 2 = 3 full ones.
    return std::max((Half.MaxVec4 + 2) / 2, Full.MaxVec4 + 1);
  };
  // With private registers the two fields change their meaning: fullRegs holds the private
  // registers and halfRegs the vector registers, each with its halves already folded in.
  Info.fullRegs =
      IsPrivate ? CountWithHalves(Use.PrivateFull, Use.PrivateHalf) : Use.Full.MaxVec4 + 1;
  Info.halfRegs =
      IsPrivate ? CountWithHalves(Use.VectorFull, Use.VectorHalf) : Use.Half.MaxVec4 + 1;
  // Rounds up, so 5 half registers occupy 3 full ones.
  const unsigned HalvesInFull = (Info.halfRegs + 1) / 2;
  constexpr unsigned MaxComponents = 192;
  // In a merged file halves overlay full registers and the larger need decides; otherwise both
  // needs add up. Merged, 48 full registers make 192 components and still pass, while 49 make 196
  // and fail.
  if ((IsMerged ? std::max(Info.fullRegs, HalvesInFull) * 4
                : Info.fullRegs * 4 + Info.halfRegs * 2) > MaxComponents)
    ENCODE_FATAL_ERROR("Exceeded limit of the number of GPR");
  if (IsPrivate) {
    auto Components = [](const RegisterUse &Full, const RegisterUse &Half) {
      return std::max(Full.Components, (Half.Components + 2) / 2);
    };
    Info.fullComponents = Components(Use.PrivateFull, Use.PrivateHalf);
    Info.halfComponents = Components(Use.VectorFull, Use.VectorHalf);
  } else {
    Info.fullComponents = Use.Full.Components;
    Info.halfComponents = Use.Half.Components;
  }
  // Chips with this flag get at least three components reported for compute shaders that use any.
  // A count of 0 stays 0.
  if (getTargetFeatureFlag(ChipFlag::ZF_COMPUTE_NEEDS_3_REGISTERS) &&
      isKind(ObjectShaderType::Compute) && Info.fullComponents)
    Info.fullComponents = std::max(Info.fullComponents, 3u);
  Info.uniformRegs = Use.UniformVec4;
  if (IsPrivate)
    Info.privateRegs = 1;
  if (TM.getCompileOptions().EnableBGPR) {
    Info.privateRegsForm = Info.privateRegsLayout = 1;
    // The forced layout applies to exact pairs of counts only. 6 and 8 registers give form 2 with
    // layout 2, 5 and 4 give form 2 with layout 3, and every other pair keeps the 1 and 1 set
    // above.
    auto Is = [&](unsigned Full, unsigned Half) {
      return TM.getCompileOptions().ForceKiteRegFileLayout && Info.fullRegs == Full &&
             Info.halfRegs == Half;
    };
    if (Is(6, 8) || Is(5, 4)) {
      Info.privateRegsForm = 2;
      Info.privateRegsLayout = Is(6, 8) ? 2 : 3;
    }
  }

  // Constants
  Info.constComponents = TM.Constants.getMaxConstRegUsed() - BeforeFirstConstant;
  // The chip's value counts registers of four components, so it is multiplied by 4 before the
  // comparison with components.
  if (const uint32_t Limit = getChipValue(ChipValue::ZV_CONST_REGS_CLASS3) * 4;
      Info.constComponents > Limit) {
    const Function *Entry = getComputeEntry();
    jumpToRecoveryPoint(("the shader '" + (Entry ? Entry->getName() : StringRef(ModuleName::Main)) +
                         "' needs " + Twine(Info.constComponents) +
                         " components of constant registers, and the chip has " + Twine(Limit))
                            .str()
                            .c_str());
  }
  // The unit depends on the kind of module. For 17 components a kernel module reports 17; a shader
  // with meta information needs 5 registers, aligned to 8; any other shader reports 17 / 4 + 1 =
  // 5.
  Info.constRegs = isKernelModule()     ? Info.constComponents
                   : Shader.HasMetaInfo ? alignTo(divideCeil(Info.constComponents, 4), 4)
                                        : Info.constComponents / 4 + 1;
  if (!Info.constRegs && isKind(ObjectShaderType::Fragment) &&
      getTargetFeatures().getWorkarounds().has(Workaround::ReserveConstRegister))
    Info.constRegs = 4;
  // The mode has to be derived after the workaround above has had its chance to raise the count,
  // or the two fields could disagree.
  Info.constRamMode = getConstantRamMode(Info.constRegs);
  // Every substate repeats the count and the mode of the whole shader. Its flags are ORed, so bits
  // set earlier survive.
  for (auto [F, Record] : Encoder.Substates) {
    Record->constRegs = Info.constRegs;
    Record->flags |=
        Info.constRamMode * SubstateConstRamMode | (IsMerged ? SubstateHasSinglePool : 0);
    if (getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC) &&
        is_contained(TM.Constants.SharedConstantFunctions, F))
      Record->flags |= SubstateUsesSharedConstants;
  }

  // Code
  if (Shader.Mode != 1 && !isKernelModule() && !isKind(ObjectShaderType::Stage12))
    Info.mainEntry = getLabelAddress(ModuleName::Main);
  Info.stackSize = TM.Facts.get_stack_size();
  Info.usesBarycentrics = Facts.Interpolations != 0;
  Info.killCount = Facts.Kills;
  Info.preambleEnd = Facts.PreambleEnd;
  Info.maluMemSize = getNamedInt(M, ModuleName::MaluMemSize).value_or(0);
  Info.singleWavePair = hasMetadata(ModuleName::ForceWavePairModeSingle);

  // Expressed in full registers. With 6 full and 8 half registers a merged file needs max(6, 4) =
  // 6 and separate files 6 + 4 = 10. Private registers need no addition, since fullRegs already
  // includes their halves.
  const unsigned Footprint = IsPrivate  ? Info.fullRegs
                             : IsMerged ? std::max(Info.fullRegs, HalvesInFull)
                                        : Info.fullRegs + HalvesInFull;
  if (Shader.HasMetaInfo) {
    // Needs the footprint, and therefore the register counts above. The flags, stage flags and
    // wave counts that follow read the mode from TM.Waves, so moving this below them would give
    // them a stale one.
    finalizeWaveSizeMode(TM, Footprint, M);
    if (!TM.getCompileOptions().EnableDynamicWaveSize) // a subgroup is a single wave then
      setWaveSize(0, Encoder.Words.size(), TM.Waves.getCurrentWaveSize());
  }
  Info.flags = getShaderFlags();
  writeStageFlags();
  writeWaves(Info, Footprint);
  writeBranchDistances(Info, Footprint);
  Info.perfHints = computePerfHintMask(Footprint);
}

} // namespace zgpu
