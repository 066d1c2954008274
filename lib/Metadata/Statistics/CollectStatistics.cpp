//===- CollectStatistics.cpp - The statistics of a shader object ----------===//

#include "Metadata/MetadataContext.h"
#include "Metadata/Records/SystemValues.h"
#include "Metadata/Statistics/Classifier.h"
#include "ShaderObject/StageRecords.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

/// Truncates, and stays within the range.
uint32_t toUnsigned(double Value) {
  // The negated test also catches NaN, which 0.0 / 0 gives, and makes it 0.
  if (!(Value > 0))
    return 0;
  // UINT32_MAX is exact as a double. Converting a larger value or infinity to uint32_t would be
  // undefined, so those stop here.
  return Value >= UINT32_MAX ? UINT32_MAX : uint32_t(Value);
}

// Fills S for one object in a single run. Each add method turns one group of records into
// counters, and the classifier adds the instruction counts to the same S. The context and the
// header are held by reference, so both must outlive this.
class Collection {
public:
  Collection(MetadataContext &Context, const ShaderObjectHeader &Header)
      : Context(Context), Header(Header) {}

  uint32_t run();
  ShaderStatistics S;

private:
  bool isFragment() const { return Header.shaderType == uint32_t(ObjectShaderType::Fragment); }
  void addInfo(const ZGPUShaderInfo &Info);
  void addConstants(const ObjectSection &Ranges, const ObjectSection &Usage);
  void addInterface(const ObjectSection &Inputs, const ObjectSection &Outputs);
  void addInitialTextures(const ObjectSection &Loads);

  MetadataContext &Context;
  const ShaderObjectHeader &Header;
};

} // namespace

/// Registers, and how many waves they leave room for.
void Collection::addInfo(const ZGPUShaderInfo &Info) {
  bool HasSinglePool = Info.flags & ShaderHasSingleRegisterPool;
  // Two half registers take the room of a full one, and an odd one takes a whole: 5 halves give 3.
  uint32_t Halves = (Info.halfRegs + 1) / 2;
  S.reg_footprint = Info.fullRegs;
  S.half_reg_footprint = Info.halfRegs;
  S.ugpr_footprint = Info.uniformRegs;
  S.sgpr_footprint = Info.reserved13;
  // With a single pool the two kinds overlap, so the larger one decides. With 4 full and 10 half
  // registers that is max(4, 5) = 5, and with separate pools 4 + 5 = 9.
  S.unified_reg_footprint =
      HasSinglePool ? std::max(Info.fullRegs, Halves) : Info.fullRegs + Halves;
  S.scratch_footprint = Info.stackSize;
  S.total_footprint = Info.stackSize + 16 * S.unified_reg_footprint;
  S.single_gpr_pool = HasSinglePool;
  if (Info.flags & ShaderHasEarlyPreamble)
    S.EP = 2;

  S.max_number_of_waves = Info.maxWaves;
  S.max_number_of_waves_usptp = Info.wavesPerProcessor;
  // The low 16 bits hold the size of a wave and the high 16 bits the mode, which multiplies it.
  // From 0x20040 come size 64 and mode 2; with 16 waves fibcnt is 2 * 16 * 64 = 2048.
  S.wave_sizes = Info.waveSize & 0xFFFF;
  S.wave_size_mode = Info.waveSize >> 16;
  S.fibcnt = S.wave_size_mode * Info.maxWaves * S.wave_sizes;
  S.shader_utilization_percentage = toUnsigned(Info.maxWaves * 100.0 / Info.chipMaxWaves);
  bool CanDouble = isFragment() || Header.shaderType == uint32_t(ObjectShaderType::Compute);
  // The share of what the chip could hold, where fragment and compute shaders are measured against
  // twice as much. If the chip has 16 waves, 2048 is a share of 1.0 for them.
  float Share = float(S.fibcnt) / float(Info.chipMaxWaves * S.wave_sizes * (CanDouble ? 2 : 1));
  // Three grades: below a half is 1, from a half 2, from three quarters 3.
  S.fibcnt_pub = Share < 0.5f ? 1 : Share < 0.75f ? 2 : 3;
}

void Collection::addConstants(const ObjectSection &Ranges, const ObjectSection &Usage) {
  constexpr uint32_t FirstOfCompiler = 18, AllSlots = (1u << 20) - 1;
  constexpr uint32_t GraphicsMode = 6, LiteralsOfGraphics = 16;
  for (uint32_t I = 0; I != Ranges.size(); ++I) {
    auto Range = Ranges.get<ConstBufferDescriptor>(I);
    // Ranges are given in components, and constants are counted in registers of four, rounded up:
    // 5 components need 2.
    uint32_t Count = (Range.numComponents + 3) / 4;
    // The footprint is the furthest end of a range, not the sum of the ranges. 2 registers that
    // begin at component 8 end at 2 + 2 = 4.
    S.const_reg_footprint = std::max(S.const_reg_footprint, Count + (Range.firstRegister + 3) / 4);
    // Buffer 16 counts for the compiler in graphics mode alone; in other modes it is a mapped
    // buffer like those below it.
    const bool IsOfCompiler = Range.buffer >= FirstOfCompiler ||
                              (Header.mode == GraphicsMode && Range.buffer == LiteralsOfGraphics);
    (IsOfCompiler ? S.const_reg_compiler_def : S.const_reg_cbmapping) += Count;
  }
  for (uint32_t I = 0; I != Usage.size(); ++I) {
    auto Words = Usage.get<ConstBufferUsageRecord>(I);
    // Counts the slots whose bit is clear. The mask drops the upper 12 bits, which the complement
    // would otherwise turn into slots: 0xFFFFC gives 2.
    S.cb_with_ldc += countPopulation(~Words.fullyMappedSlots & AllSlots);
    S.cb_needed_registers += Words.neededRegisters;
  }
}

void Collection::addInterface(const ObjectSection &Inputs, const ObjectSection &Outputs) {
  for (uint32_t I = 0; I != Inputs.size(); ++I) {
    auto Input = Inputs.get<ZGPUObjSymbol>(I);
    S.num_of_input_components += countPopulation(Input.componentMask);
    // The components of each input are counted, but only interpolated inputs of a fragment shader
    // have a place to add to vpc_indices.
    if (!isFragment() || Input.registerClass != SymbolIsInterpolated)
      continue;
    constexpr uint32_t SystemPlaces = 8;
    // 32 minus the leading zeros is the place after the highest component used, so gaps count too:
    // mask 5 gives 3. At index 4 the end is 4 + 8 + 3 = 15, and the largest end stays.
    S.vpc_indices = std::max<uint32_t>(S.vpc_indices, getVPCIndex(Input) + SystemPlaces + 32 -
                                                          countLeadingZeros(Input.componentMask));
  }
  for (uint32_t I = 0; I != Outputs.size(); ++I) {
    auto Output = Outputs.get<ZGPUObjSymbol>(I);
    if (Output.registerClass > SymbolInHalfGPR)
      continue;
    uint32_t Count = countPopulation(Output.componentMask);
    // Odd formats up to 7 have 4 bytes a component and even ones 2. Higher formats add components
    // but no size.
    uint32_t Bytes = Output.dataFormat > 7 ? 0 : Output.dataFormat % 2 ? 4 : 2;
    S.num_of_output_components += Count;
    S.output_size += Count * Bytes;
  }
}

void Collection::addInitialTextures(const ObjectSection &Loads) {
  for (uint32_t I = 0; I != Loads.size(); ++I) {
    auto Load = Loads.get<ZGPU_PS_INITIAL_TEXTURE_ENTRY>(I);
    // Relies on the sampling opcodes being consecutive in the enumeration.
    if (Load.opcode >= InitialFetch::Sample && Load.opcode <= InitialFetch::Gather4A) {
      ++S.texld;
      ++S.texld_rpt;
      ++S.tex_inittex;
    } else if (Load.opcode == InitialFetch::PI2GPR) {
      ++S.initbary;
      // One instruction, repeated for each of the two low components that it writes.
      S.initbary_rpt += countPopulation(Load.destMask & 3);
    }
    S.tex_itexconst += Load.constMulTexEnable != 0;
  }
}

uint32_t Collection::run() {
  ZGPUShaderInfo Info;
  ObjectSection Code, Ranges, Usage, Inputs, Outputs, Stage, Loads, Rays, Substates;
  uint32_t Result = Context.getRecord(SECT_SHADER_INFO, Info);
  if (MetadataResult::failed(Result))
    return Result;
  struct {
    SectionType Type;
    ObjectSection *Section;
  } Wanted[] = {{SECT_CONST_BUF_DESCRIPTORS, &Ranges},
                {SECT_SHADER_CODE, &Code},
                {SECT_INPUT_SYMBOLS, &Inputs},
                {SECT_OUTPUT_SYMBOLS, &Outputs},
                {SECT_CONST_BUF_USAGE, &Usage},
                {SECT_STAGE_META_INFO, &Stage},
                {SECT_RAY_PIPELINE, &Rays},
                {SECT_SUBSTATES, &Substates}};
  for (auto &[Type, Section] : Wanted) {
    // Bits that aren't failures are gathered and reach the caller. The first failure ends the run.
    Result |= Context.getSection(Type, *Section);
    if (MetadataResult::failed(Result))
      return Result;
  }
  // A section can lack data without a failure, but without code there is nothing to classify.
  if (!Code.data) {
    Context.report("Unable to read Const, ConstDesc, CBMapsDesc, InputsDesc, OutputsDesc, "
                   "CBUsageDesc, DXMetaDesc or CBDynCacheDesc\n");
    return Result | MetadataResult::Reported;
  }

  ++S.num_runs;
  S.arch = Header.architecture;
  addInfo(Info);
  std::vector<uint64_t> Words;
  for (uint32_t I = 0; I != Code.size(); ++I)
    Words.push_back(Code.get<uint64_t>(I));
  // The classifier refers to Words and S, so it lives only for this statement. Its counters and
  // those of the add methods end up in one record.
  StatisticsClassifier(S, Header.architecture, Words)
      .run(Header.shaderType == uint32_t(ObjectShaderType::Vertex));
  addConstants(Ranges, Usage);
  addInterface(Inputs, Outputs);
  // Assigned rather than added, so the last record decides.
  for (uint32_t I = 0; I != Stage.size(); ++I)
    S.prim_size = Stage.get<StageSummary>(I).primitiveBytes;
  // Initial textures are asked for here and not in the table above, since only fragment shaders
  // need them.
  if (isFragment()) {
    Result |= Context.getSection(SECT_INITIAL_TEXTURES, Loads);
    if (MetadataResult::failed(Result))
      return Result;
    addInitialTextures(Loads);
  }
  if (!Rays.empty())
    S.rayStackSize = Rays.get<uint32_t>();
  S.numsubstates = Substates.size();
  return Result;
}

uint32_t collectShaderStatistics(MetadataContext &Context, ShaderStatistics *Statistics) {
  if (!Context.getObject())
    return MetadataResult::NoObject;
  std::optional<ShaderObjectHeader> Header = Context.getObjectHeader();
  if (!Header) {
    Context.report("Unable to read object header, compilation failed?\n");
    return MetadataResult::Reported;
  }
  assert(Header->architecture < 8 && "Unknown architecture");
  Collection C(Context, *Header);
  uint32_t Result = C.run();
  // Only a result of exactly 0 hands over the record. Any other bit leaves the caller's statistics
  // untouched, even one that didn't stop the run.
  if (!Result)
    *Statistics = C.S;
  return Result;
}

} // namespace zcc
