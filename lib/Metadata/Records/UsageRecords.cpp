//===- UsageRecords.cpp - What a shader needs of the hardware -------------===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/ShaderRegisters.h"
#include "Metadata/Records/SystemValues.h"
#include "Request/CompileData.h"
#include "ShaderObject/StageRecords.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Describes what the current shader needs of the hardware: registers, constants, resources, modes
// and instruction counts. Most functions read the stage summary or the shader's info, return at
// once if that fails, and translate bits and counts into the fields of a record. Register usage
// instead grows by maxima, so that it can be gathered over a whole collection. Binning objects can
// share constants with the slot before them, which getSlotWithConstants decides for the functions
// about constants. For fragment shaders, buffer masks can also be held against the program's
// variables.
static cl::opt<bool> SkipUavValidation("zcc_skip_validate_uav_metadata",
                                       cl::desc("Compare UAV metadata against symbols"),
                                       cl::init(false));

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

RegisterCounts getRegisterCounts(const ZGPUShaderInfo &Info) {
  // Counts are in components, not registers: without the exact numbers, 3 full registers count as
  // 12.
  if (Info.flags & ShaderReportsMinimumOfRegisters)
    return {Info.fullComponents, Info.halfComponents};
  return {Info.fullRegs * 4, Info.halfRegs * 4};
}

/// Adds what the current object needs.
static uint32_t includeRegisterUsage(MetadataContext &Context,
                                     metadata::PAVONA_REGISTER_USAGE_PER_FIBER &Record) {
  ZGPUShaderInfo Info;
  ObjectSection Attributes;
  if (uint32_t Failure = Context.getRecord(SECT_SHADER_INFO, Info))
    return Failure;
  if (uint32_t Failure = Context.getSection(SECT_MESH_VERTEX_ATTRIBUTES, Attributes))
    return Failure;

  RegisterCounts Counts = getRegisterCounts(Info);
  // End is one past the last component, so it is directly a count: 3 components from 8 on need 11.
  auto mustHold = [&Counts](uint32_t End) { Counts.Full = std::max(Counts.Full, End); };
  for (uint32_t I = 0; I != Attributes.size(); ++I) {
    auto Attribute = Attributes.get<MeshVertexAttributeRecord>(I);
    mustHold(Attribute.numComponents + Attribute.registerId);
  }
  SystemValues Values(Context);
  // Only a binning shader reserves room for these two inputs. Their place comes from the virtual
  // register, not the physical one: register 2, component 1 with one component needs 2 * 4 + 1 + 1
  // = 10.
  if (Context.isBinning())
    for (uint32_t Input : {Semantic::PrimitiveBuffer, Semantic::SubDrawId})
      if (auto Symbol = Values.find(Input, {SECT_INPUT_SYMBOLS}))
        mustHold(getVirtualRegisterAndComponent(*Symbol) + Symbol->numComponents);
  // To the loop a failed search looks like a missing input, so only this test tells them apart. It
  // stands before the first write, so a failing object changes nothing in the record.
  if (Values.failed())
    return Values.getResult();

  // Maxima and or-ed flags keep what earlier objects of a collection have asked for. What the
  // record held at the start counts too.
  Record.numFullScalarRegsUsed = std::max(Record.numFullScalarRegsUsed, Counts.Full);
  Record.numHalfScalarRegsUsed = std::max(Record.numHalfScalarRegsUsed, Counts.Half);
  Record.scratchSizeInDWORDs = std::max(Record.scratchSizeInDWORDs, Info.stackSize / 4);
  Record.usesSingleRegisterPool |= bool(Info.flags & ShaderHasSingleRegisterPool);
  Record.preferPerFiberMode |= bool(Info.flags & ShaderPrivateMemoryIsPerFiber);
  if (Info.flags & ShaderHasPrivateRegs) {
    Record.vGPREn = 1;
    Record.minVGSv = Info.privateRegs;
    Record.minVGSTex = Info.privateRegsForm;
    Record.minVGSMem = Info.minVGSMem;
    Record.pvgprRatio = Info.privateRegsLayout;
  }
  return MetadataResult::Success;
}

uint32_t fillRegisterUsagePerFiber(Filling &F, metadata::PAVONA_REGISTER_USAGE_PER_FIBER &Record) {
  if (!F.Context.isAboutCollection())
    return includeRegisterUsage(F.Context, Record);
  return forEachShaderOfCollection(F.Context,
                                   [&] { return includeRegisterUsage(F.Context, Record); });
}

/// A binning object can share the constants of its rendering variant. Then this is that one's slot.
uint32_t getSlotWithConstants(const MetadataContext &Context) {
  std::optional<ShaderObjectHeader> Header = Context.getObjectHeader();
  uint32_t Slot = Context.getStage();
  // Binning variants have the odd slots and their rendering variants the even ones just below: 3
  // becomes 2. Testing for odd also keeps Slot - 1 from wrapping at 0. Without a header nothing is
  // shared.
  bool IsShared = Slot < StageSlot::NumSlots && Slot % 2 && Header &&
                  Header->flags & ObjectHasConstantBufferStates;
  return IsShared ? Slot - 1 : Slot;
}

/// Reads the shader's own record. With the constants of its rendering variant, a binning object
/// also needs their registers and the place for them.
static uint32_t getInfoWithConstants(MetadataContext &Context, ZGPUShaderInfo &Info) {
  if (uint32_t Failure = Context.getRecord(SECT_SHADER_INFO, Info))
    return Failure;
  uint32_t Slot = getSlotWithConstants(Context);
  if (Slot == Context.getStage())
    return MetadataResult::Success;
  ObjectSection Section;
  if (uint32_t Failure =
          Context.getSectionOfObject(SECT_SHADER_INFO, Context.getKey(), Slot, Section))
    return Failure;
  // A rendering variant without a record is no failure; the shader's own numbers then stand.
  if (!Section.empty()) {
    ZGPUShaderInfo Rendering = Section.get<ZGPUShaderInfo>();
    // The larger number covers both: 12 of its own and 20 of the rendering variant give 20.
    Info.constRegs = std::max(Info.constRegs, Rendering.constRegs);
    Info.constRamMode = std::max(Info.constRamMode, Rendering.constRamMode);
  }
  return MetadataResult::Success;
}

uint32_t fillCRegisterUsage(Filling &F, metadata::PAVONA_SHADER_CREGISTER_USAGE &Record) {
  ZGPUShaderInfo Info;
  if (uint32_t Failure = getInfoWithConstants(F.Context, Info))
    return Failure;
  Record.numFullConstRegistersUsed = Info.constRegs;
  return MetadataResult::Success;
}

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

/// The variables to check masks against; null when nobody wants that.
static const CompileSlot *getSlotToCheck(const MetadataContext &Context) {
  bool IsChecked = Context.Compile && Context.Compile->program.validatesLink &&
                   Context.getStage() == StageSlot::Fragment;
  return IsChecked ? &Context.Compile->slots[StageSlot::Fragment] : nullptr;
}

uint32_t fillCBufferUsage(Filling &F, metadata::PAVONA_SHADER_CBUFFER_USAGE &Record) {
  if (!F.Context.getObject())
    return MetadataResult::NoObject;
  ObjectSection Stage;
  if (uint32_t Failure = F.Context.getSectionOfObject(SECT_STAGE_META_INFO, F.Context.getKey(),
                                                      getSlotWithConstants(F.Context), Stage))
    return Failure;
  // The summary may come from the rendering variant, and exactly one is expected; none or several
  // are reported.
  if (Stage.size() != 1) {
    F.Context.report("Could not find necessary section in object binary.\n");
    return MetadataResult::Reported;
  }
  uint32_t Mask = Stage.get<StageSummary>().uniformBlocks;
  // Written before the check, so the record has the mask even when the result is OtherProgram.
  Record.constantBufferUsageMask.word = Mask;

  // Each block of the program strikes out its slot, and a bit that is left is a block the program
  // doesn't have. With mask 5 and a block only in slot 0, 4 is left and the result is
  // OtherProgram. An empty mask needs no symbols.
  if (const CompileSlot *Slot = getSlotToCheck(F.Context); Slot && Mask) {
    if (!Slot->symbols)
      return MetadataResult::OtherProgram;
    // Slots from 32 on have no bit in the mask, and shifting that far would be undefined.
    for (const GL_SYMBOL &Block : (*Slot->symbols)[SymbolKind::UniformBlock])
      if (Block.uboSlot < 32)
        Mask &= ~(1u << Block.uboSlot);
    if (Mask)
      return MetadataResult::OtherProgram;
  }
  return MetadataResult::Success;
}

uint32_t fillSamplerUsage(Filling &F, metadata::PAVONA_SHADER_SAMPLER_USAGE &Record) {
  StageSummary Stage;
  uint32_t Result = F.Context.getRecord(SECT_STAGE_META_INFO, Stage);
  Record.samplerUsageMask.word = Stage.samplers;
  return Result;
}

/// A mask ends with its last bit.
uint32_t fillBitmask(Filling &F, ArrayRef<uint32_t> Words, metadata::BITMASK &Mask) {
  // Only zero words at the end go: {0, 4, 0, 0} becomes two words, and a mask without bits becomes
  // none.
  while (!Words.empty() && !Words.back())
    Words = Words.drop_back();
  Mask.numWords = Words.size();
  return F.copyArray(Words, Mask.words);
}

uint32_t fillTextureUsage(Filling &F, metadata::PAVONA_SHADER_TEXTURE_USAGE &Record) {
  StageSummary Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  if (uint32_t Failure = fillBitmask(F, Stage.textures, Record.textureUsageMask))
    return Failure;
  return fillBitmask(F, Stage.fetchedTextures, Record.textureUsedInTexelFetchMask);
}

/// Every buffer and image that the shader uses must be a variable of the program.
static uint32_t validateUavUsage(const CompileSlot &Slot, uint64_t Used) {
  // A shader that uses none passes even without symbols, so this must come before the test for
  // them.
  if (!Used)
    return MetadataResult::Success;
  if (!Slot.symbols)
    return MetadataResult::OtherProgram;
  // A negative First removes nothing; it is tested before the bound, where it could turn into a
  // huge unsigned number. The end is cut to 64, the width of Used: 4 slots from 62 on clear only
  // bits 62 and 63.
  auto remove = [&Used](int First, uint64_t Count) {
    for (uint64_t I = First; First >= 0 && I < std::min<uint64_t>(First + Count, 64); ++I)
      Used &= ~(uint64_t(1) << I);
  };
  for (const GL_SYMBOL &Buffer : (*Slot.symbols)[SymbolKind::BufferBlock])
    remove(Buffer.UAVSlot, 1);
  for (const GL_SYMBOL &Image : (*Slot.symbols)[SymbolKind::Image]) {
    if (!Image.has(RecordFlag::UseUAVSlot))
      continue;
    // An array takes one slot for each element, over all dimensions: [2][3] takes 6. The product
    // is cut to 64 after each factor, which keeps it small, and more slots than that don't matter
    // to a mask of 64 bits.
    uint64_t Count = 1;
    for (unsigned I = 0; Image.arrayDimensions && I != Image.numDimensions; ++I)
      Count = std::min<uint64_t>(Count * Image.arrayDimensions[I], 64);
    remove(Image.UAVSlot, Count);
  }
  return Used ? MetadataResult::OtherProgram : MetadataResult::Success;
}

uint32_t fillUavUsage(Filling &F, metadata::PAVONA_SHADER_UAV_USAGE &Record) {
  StageSummary Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  const std::pair<ArrayRef<uint32_t>, metadata::BITMASK *> Masks[] = {
      {Stage.buffers, &Record.uavUsageMask},
      {Stage.imagesRead, &Record.nonBufferUavReadMask},
      {Stage.imagesWritten, &Record.nonBufferUavWriteMask},
      {Stage.imagesWithoutFormat, &Record.useWithoutFormatUAVMask},
      {Stage.buffersRead, &Record.uavReadMask},
      {Stage.buffersWritten, &Record.uavWriteMask}};
  for (auto [Words, Mask] : Masks)
    if (uint32_t Failure = fillBitmask(F, Words, *Mask))
      return Failure;
  const CompileSlot *Slot = getSlotToCheck(F.Context);
  // The cast must come before the shift, as a 32-bit word can't be shifted by 32. Slot 35 is bit 3
  // of the second word and bit 35 here.
  uint64_t Used = Stage.buffers[0] | uint64_t(Stage.buffers[1]) << 32;
  return Slot && !SkipUavValidation ? validateUavUsage(*Slot, Used)
                                    : uint32_t(MetadataResult::Success);
}

uint32_t fillBindlessUsageInfo(Filling &F, metadata::PAVONA_BINDLESS_USAGE_INFO &Record) {
  StageSummary Stage;
  if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  uint32_t Flags = Stage.flags;
  // The conversion to bool makes 1 of a flag wherever its bit lies, so a field doesn't depend on
  // the flag's position.
  Record.useBindlessTexture = bool(Flags & StageFlag::HasBindlessTextures);
  Record.useBindlessSampler = bool(Flags & StageFlag::HasBindlessSamplers);
  Record.useBindlessCBuffer = bool(Flags & StageFlag::HasBindlessConstantBuffers);
  Record.useBindlessUAV = bool(Flags & StageFlag::HasBindlessBuffers);
  Record.readBindlessNonBufferUAV = bool(Flags & StageFlag::ReadsBindlessImages);
  Record.writeBindlessNonBufferUAV = bool(Flags & StageFlag::WritesBindlessImages);
  Record.writeBindlessUAV = bool(Flags & StageFlag::WritesBindlessBuffers);
  Record.numUsedTextures = Stage.numUsedSamplers;
  return MetadataResult::Success;
}

//===----------------------------------------------------------------------===//
// Behaviour
//===----------------------------------------------------------------------===//

uint32_t fillShaderBehavior(Filling &F, metadata::PAVONA_SHADER_BEHAVIOR &Record) {
  StageSummary Stage;
  ZGPUShaderInfo Info;
  ObjectSection Statistics;
  if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  if (uint32_t Failure = F.Context.getRecord(SECT_SHADER_INFO, Info))
    return Failure;
  if (uint32_t Failure = F.Context.getSection(SECT_STATISTICS, Statistics))
    return Failure;
  std::optional<ShaderObjectHeader> Header = F.Context.getObjectHeader();
  // The header is needed for the mode and, further down, for the version of the counts. All
  // sections are fetched before the first field is written, so these failures leave the record as
  // it was.
  if (!Header)
    return MetadataResult::NoData;

  constexpr uint32_t ModeWithCalls = 4;
  Record.stackNestingLevel = Header->mode == ModeWithCalls && Info.flags & ShaderHasCalls;

  uint32_t Uses = Stage.flags;
  Record.dynamicallyIndexesConstantBuffers = bool(Uses & StageFlag::IndexesConstantBuffers);
  Record.dynamicallyIndexesTextures = bool(Uses & StageFlag::IndexesTextures);
  Record.dynamicallyIndexesSamplers = bool(Uses & StageFlag::IndexesSamplers);
  Record.usesPushConstants = bool(Uses & StageFlag::HasPushConstants);
  Record.useRasterizerAccessOrderUAV = bool(Uses & StageFlag::HasOrderedBuffers);
  Record.usesUAVs = bool(Uses & StageFlag::HasBuffers);
  Record.usesCBs = bool(Uses & StageFlag::HasConstantBuffers);
  Record.usesBlockMatchInst = bool(Uses & StageFlag::MatchesBlocks);
  Record.fetchFrameBuffer = bool(Uses & StageFlag::FetchesFramebuffer);
  Record.usesBlockMacroInst = bool(Stage.moreFlags & MoreStageFlag::HasBlockMacros);

  Record.usesKillInstruction = Info.killCount != 0;
  Record.fpDominate = !(Info.flags & ShaderIsHalfDominated);
  Record.usesRelativeAddressing = bool(Info.flags & ShaderWritesA0);
  Record.hasRelativeAddressingInBranch = bool(Info.flags & ShaderWritesA0InBranch);
  Record.hasAtomic = bool(Info.flags & ShaderHasAtomics);
  Record.nonCoherentMode = bool(Info.flags & ShaderIsNonCoherent);
  Record.readPhySSBO = bool(Info.flags & ShaderReadsPhysicalBuffers);
  Record.writePhySSBO = bool(Info.flags & ShaderWritesPhysicalBuffers);
  Record.readPhyAsharp = bool(Info.flags & ShaderReadsPhysicalDescriptors);
  Record.hasLargeDivergentBB = bool(Info.flags & ShaderJumpsFar);
  Record.hasUBODynamicOffsetPatching = bool(Info.flags & ShaderHasDynamicOffsets);
  Record.hasCoherentBuffer = bool(Info.flags & ShaderHasCoherentBuffers);

  // The low 8 bits are dropped. Bit 8 goes to fullAluDominate, bit 9 to nonTrivalEFU and so on up
  // to bit 15 for loopDetect. Nothing is masked, so the field types decide what stays of the
  // higher bits.
  uint32_t Hints = Info.perfHints >> 8;
  Record.fullAluDominate = Hints;
  Record.nonTrivalEFU = Hints >> 1;
  Record.nonTrivalSAMLDST = Hints >> 2;
  Record.nonTrivalFlow = Hints >> 3;
  Record.nonTrivalHPAlu = Hints >> 4;
  Record.nonTrivalBary = Hints >> 5;
  Record.texInstr2X = Hints >> 6;
  Record.loopDetect = Hints >> 7;
  Record.maxDivergentPathPercentage = Info.branchDistance;
  Record.maxDivergentOuterMostPathPercentage = Info.branchInLoop;

  // Counts are optional. Without exactly one record of them, the fields from numTexSamInst on stay
  // as they were and the function still succeeds.
  if (Statistics.size() != 1)
    return MetadataResult::Success;
  auto Counts = Statistics.get<InstructionCountRecord>();
  Record.numTexSamInst = Counts.textures;
  Record.numTexSamInLoop = Counts.texturesInLoops;
  Record.numFullALUInst = Counts.fullAlu;
  Record.numHalfALUInst = Counts.halfAlu;
  Record.numEFUInst = Counts.efu;
  Record.numLoadStoreInst = Counts.loadsAndStores;
  Record.numFlowInst = Counts.flow;
  // Older objects, which a driver can still have in its cache, lack these.
  constexpr uint32_t FirstVersion = 30;
  // The variant only matters within version 30: 31 has both counts whatever its variant, 30 with
  // variant 8 has the vector but not the scalar one, and 29 has neither.
  auto isSince = [&Header](uint32_t Variant) {
    return Header->version > FirstVersion ||
           (Header->version == FirstVersion && Header->variant >= Variant);
  };
  if (isSince(7))
    Record.numVectorALUInst = Counts.vectorAlu;
  if (isSince(9))
    Record.numScalarALUInst = Counts.scalarAlu;
  return MetadataResult::Success;
}

uint32_t fillHwSpecific(Filling &F, metadata::PAVONA_HW_SPECIFIC &Record) {
  StageSummary Stage;
  ZGPUShaderInfo Info;
  if (uint32_t Failure = F.Context.getRecord(SECT_STAGE_META_INFO, Stage))
    return Failure;
  // Of what is used here, the rendering variant can only raise constRamMode; the flags are the
  // shader's own.
  if (uint32_t Failure = getInfoWithConstants(F.Context, Info))
    return Failure;
  Record.disableInstancePacking = bool(Info.flags & ShaderUsesInstanceUniforms);
  Record.enableSharedConstant = bool(Stage.flags & StageFlag::SharesConstants);
  Record.constantRAMMode = Info.constRamMode;
  Record.hasEarlyPreamble = bool(Info.flags & ShaderHasEarlyPreamble);
  Record.enableSPMLMode = bool(Info.flags & ShaderBroadcastsLocalMemory);
  Record.hasDualPreamble = bool(Info.flags & ShaderHasTwoPreambles);
  Record.MALUMemSizeInDWord = Info.maluMemSize;
  Record.wavePairingMode = Info.singleWavePair;
  Record.SHPEOffset = Info.preambleEnd;
  Record.SHPESPOffset = Info.reserved28[0];
  return MetadataResult::Success;
}

/// How deeply branches nest whose ways fibers take apart.
uint32_t fillResumeCounterInfo(Filling &F, metadata::PAVONA_RESUMECOUNTER_INFO &Record) {
  ObjectSection Flow;
  // The failure keeps its own bits and gets Reported added, since the message is already out.
  if (uint32_t Failure = F.Context.getSection(SECT_CONST_REG_COUNT, Flow)) {
    F.Context.report("No Flow Meta desc\n");
    return Failure | MetadataResult::Reported;
  }
  constexpr uint32_t DeepestNesting = 64;
  // An empty section tells no depth, so a binning shader gets 1 and another one the deepest, 64.
  // Otherwise the second word of the record is the depth.
  if (Flow.empty())
    Record.maxRCLevel = F.Context.isBinning() ? 1 : DeepestNesting;
  else
    Record.maxRCLevel = Flow.get<std::array<uint32_t, 2>>()[1];
  return MetadataResult::Success;
}

} // namespace zcc
