//===- LibraryBlending.cpp - Blending for fragment shaders that have their code ===//
//
// The fragment shader comes out of a pipeline library, and nobody knows any more what it was made
// of. So its code stays, and more of it begins and ends the program:
//
//   the preamble                       as it was
//   r20 = place, r22 = sample          the fragment shader may take their registers for others
//   the fragment shader                without its end
//   r23 = depth, r0 = colour ...       other outputs wait behind all registers that both use
//   the blend shader                   without its end
//   colour = result, depth = r23
//   end
//
//===----------------------------------------------------------------------===//

#include "Metadata/Containers/LibraryBlending.h"
#include "Foundation/Chips.h"
#include "Foundation/Crc32.h"
#include "Foundation/LocationField.h"
#include "ShaderObject/InstructionWord.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"
#include "ShaderObject/StageRecords.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/Support/MathExtras.h"
#include <array>
#include <cstring>
#include <functional>

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

namespace flow = isa::flow;
namespace mov = isa::mov;

/// What moves do with a register. Formats of symbols have the same codes.
enum MoveType : uint32_t { HalfFloat, Float, HalfUInt, UInt, HalfInt, Int };

/// An InstructionCountRecord.
using InstructionCounts = std::array<uint32_t, sizeof(InstructionCountRecord) / sizeof(uint32_t)>;

constexpr uint32_t MaxRegisters = 192;
/// Cycles until a move's result can be read, and until everything else is done.
constexpr uint32_t MoveLatency = 4, AnyLatency = 8;

/// A register, or a half one, and what it holds.
struct Place {
  uint32_t Register;
  MoveType Type;
  bool isHalf() const { return !(Type & 1); }
};

uint64_t makeMove(Place To, Place From, uint32_t Count) {
  return isa::CategoryCode.put(uint64_t(isa::Category::Mov)) | mov::Dst.put(To.Register) |
         mov::DstType.put(To.Type) | mov::Src.put(From.Register) | mov::SrcType.put(From.Type) |
         mov::Repeat.put(Count - 1) | mov::SrcRepeat.put(Count > 1);
}

enum FlowOpcode : uint32_t { Nop = 0, End = 6, PreambleStart = 23, PreambleEnd = 24 };

bool isFlow(uint64_t Word, FlowOpcode Opcode) {
  return isa::getCategory(Word) == isa::Category::Flow &&
         (flow::OpcodeHigh.get(Word) << 4 | flow::OpcodeLow.get(Word)) == Opcode;
}

/// In full registers. Halves may be parts of them.
uint32_t countRegisters(const ZGPUShaderInfo &Info) {
  const bool IsExact = Info.flags & ShaderReportsMinimumOfRegisters;
  const uint32_t Full = IsExact ? Info.fullComponents : 4 * Info.fullRegs;
  const uint32_t Halves = ((IsExact ? Info.halfComponents : 4 * Info.halfRegs) + 1) / 2;
  return Info.flags & ShaderHasSingleRegisterPool ? std::max(Full, Halves) : Full + Halves;
}

Place getPlace(const ZGPUObjSymbol &Symbol) {
  return {Symbol.firstRegister * 4 + Symbol.swizzle[0], MoveType(Symbol.dataFormat & 7)};
}

void setRegister(ZGPUObjSymbol &Symbol, uint32_t Register, uint32_t Count) {
  Symbol.firstRegister = Register / 4;
  for (uint32_t I = 0; I != 4; ++I)
    Symbol.swizzle[I] = I < Count ? (Register + I) % 4 : 4;
}

uint32_t countComponents(const ZGPUObjSymbol &Symbol) {
  return std::find(Symbol.swizzle, Symbol.swizzle + 4, 4u) - Symbol.swizzle;
}

class Blender {
public:
  Blender(ShaderObject &Fragment, const ShaderObject &Blending, bool PerSample)
      : Fragment(Fragment), Blending(Blending), PerSample(PerSample),
        Info(Fragment.firstRecord<ZGPUShaderInfo>(SECT_SHADER_INFO)) {}

  /// Returns what is in the way.
  const char *run();

private:
  uint32_t reserve(uint32_t Count) { return std::exchange(Next, Next + Count); }
  ZGPUObjSymbol *findInput(uint32_t Semantic);
  void keepSample();
  void keepPosition();
  const char *findOutputs();
  void copyColor(Place To, Place From);
  bool updateRecords();

  void move(Place To, Place From, uint32_t Count = 1) { Code.push_back(makeMove(To, From, Count)); }
  void wait(uint32_t Cycles) { Code.push_back(flow::Repeat.put(Cycles - 1)); }
  void waitForAll() {
    Code.push_back(flow::Repeat.put(AnyLatency - 1) | isa::Sy.put(1) | isa::Ss.put(1));
  }

  ShaderObject &Fragment;
  const ShaderObject &Blending;
  const bool PerSample;
  ZGPUShaderInfo &Info;
  uint32_t Next = 0; ///< the first register that nobody uses
  std::vector<uint64_t> Code;

  struct Kept {
    Place Own, Safe;
    uint32_t Count;
  };
  SmallVector<Kept, 4> Others; ///< outputs that aren't the colour
  Place Color = {}, Sample = {}, Position = {};
};

} // namespace

//===----------------------------------------------------------------------===//
// What the blend shader wants to know of the pixel
//===----------------------------------------------------------------------===//

ZGPUObjSymbol *Blender::findInput(uint32_t Semantic) {
  for (SectionType Section : {SECT_INPUT_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS})
    for (ZGPUObjSymbol &Input : Fragment.records<ZGPUObjSymbol>(Section))
      if (Input.type == Semantic)
        return &Input;
  return nullptr;
}

void Blender::keepSample() {
  const uint32_t Register = reserve(1);
  Sample = {Register, Int};
  if (const ZGPUObjSymbol *Known = findInput(Semantic::SampleId))
    return move(Sample, getPlace(*Known));
  constexpr uint64_t BuiltIn = 0x3D;
  Sample = {2 * Register, HalfInt}; // its lower half
  ZGPUObjSymbol Input = {};
  std::strcpy(Input.name, "$sampleIndex");
  setRegister(Input, Sample.Register, 1);
  Input.location = Input.firstRegister | BuiltIn << LocationField::Qualifier |
                   uint64_t(Input.swizzle[0]) << LocationField::Component;
  Input.registerClass = SymbolInHalfGPR;
  Input.dataFormat = FormatInt16;
  Input.type = Semantic::SampleId;
  Input.componentMask = Input.flags = 1;
  Fragment.appendRecord(SECT_INPUT_SYMBOLS, Input);
  Info.halfComponents = std::max(Info.halfComponents, Sample.Register + 1);
  Info.halfRegs = std::max(Info.halfRegs, Sample.Register / 4 + 1);
}

/// The hardware writes column and row into neighbouring registers, or into none.
void Blender::keepPosition() {
  constexpr uint32_t ColumnAndRow = 3;
  Position = {reserve(2), Int};
  ZGPUObjSymbol *Known = findInput(Semantic::Position);
  const uint32_t Read = Known ? Known->componentMask & ColumnAndRow : 0;
  if (Read == ColumnAndRow)
    return move(Position, {getPlace(*Known).Register, Int}, 2);

  // The shader gets the one that it reads from us.
  if (Known) {
    const uint32_t X = getPlace(*Known).Register - countTrailingZeros(Known->componentMask);
    if (Read) {
      const uint32_t Component = countTrailingZeros(Read);
      move({X + Component, Int}, {Position.Register + Component, Int});
      wait(MoveLatency);
    }
    Known->componentMask &= ~ColumnAndRow;
    const uint32_t Mask = Known->componentMask;
    if (Mask)
      setRegister(*Known, X + countTrailingZeros(Mask), countPopulation(Mask));
  }
  constexpr uint64_t AtCenter = 4, AtSample = 7;
  ZGPUObjSymbol Input = {};
  std::strcpy(Input.name, "$unpatchedFragCoord");
  setRegister(Input, Position.Register, 2);
  Input.interpolation = PerSample ? AtSample : AtCenter;
  Input.location = Input.firstRegister |
                   uint64_t(Input.interpolation) << LocationField::Interpolation |
                   uint64_t(Input.swizzle[0]) << LocationField::Component;
  Input.dataFormat = FormatFloat;
  Input.type = Known ? Semantic::FragmentXY : Semantic::Position;
  Input.componentMask = ColumnAndRow;
  Input.flags = 1;
  Fragment.appendRecord(Known ? SECT_SPECIAL_INPUT_SYMBOLS : SECT_INPUT_SYMBOLS, Input);
}

//===----------------------------------------------------------------------===//
// Outputs
//===----------------------------------------------------------------------===//

const char *Blender::findOutputs() {
  uint32_t NumColors = 0;
  for (const ZGPUObjSymbol &Output : Fragment.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS)) {
    const Place Own = getPlace(Output);
    const uint32_t Count = countComponents(Output);
    if (Output.type != Semantic::User) {
      if (Count)
        Others.push_back({Own, {reserve(Count), MoveType(Own.Type | 1)}, Count});
      continue;
    }
    if (++NumColors > 1 || Count != 4 || Output.registerClass > SymbolInHalfGPR)
      return "Advanced blending wants one colour with four components.\n";
    Color = Own;
  }
  return NumColors ? nullptr : "Advanced blending wants a colour.\n";
}

/// Registers overlap, also full ones with halves. Then nothing may be written in front of a read.
void Blender::copyColor(Place To, Place From) {
  if (To.Register == From.Register && To.Type == From.Type)
    return;
  if (To.isHalf() || From.isHalf() || To.Register - From.Register - 1 < 3) {
    const Place Between = {reserve(4), Float};
    move(Between, From, 4);
    wait(MoveLatency);
    From = Between;
  }
  move(To, From, 4);
}

//===----------------------------------------------------------------------===//
// Everything together
//===----------------------------------------------------------------------===//

const char *Blender::run() {
  const std::vector<uint64_t> Shader = Fragment.records<uint64_t>(SECT_SHADER_CODE).vec();
  const ArrayRef<uint64_t> Blend = Blending.records<uint64_t>(SECT_SHADER_CODE);
  const ArrayRef<ZGPUObjSymbol> Results = Blending.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS);
  const ArrayRef<ZGPUShaderInfo> BlendInfo = Blending.records<ZGPUShaderInfo>(SECT_SHADER_INFO);
  assert(Results.size() == 1 && BlendInfo.size() == 1 && !Blend.empty() &&
         isFlow(Blend.back(), End) && !isFlow(Blend.front(), PreambleStart) &&
         "a blend shader has one result, and one end");
  if (Shader.empty() || !isFlow(Shader.back(), End))
    return "The fragment shader's code has no end.\n";
  auto Main = Shader.begin();
  if (isFlow(*Main, PreambleStart))
    while (!isFlow(*Main++, PreambleEnd))
      if (Main == Shader.end())
        return "The fragment shader's preamble has no end.\n";

  Next =
      std::max({countRegisters(Info), countRegisters(BlendInfo[0]), uint32_t(NumBlendRegisters)});
  if (const char *Problem = findOutputs())
    return Problem;
  Code.assign(Shader.begin(), Main);
  if (PerSample)
    keepSample();
  keepPosition();
  Code.insert(Code.end(), Main, Shader.end() - 1);
  for (uint64_t &Word : Code) // more accesses to memory follow
    if (isFlow(Word, Nop))
      flow::Eogm.set(Word, 0);

  waitForAll();
  for (const Kept &Output : Others)
    move(Output.Safe, Output.Own, Output.Count);
  copyColor({BlendColor, Float}, Color);
  if (PerSample)
    move({BlendSample, Int}, Sample);
  move({BlendPlace, Int}, Position, 2);
  wait(MoveLatency);
  Code.insert(Code.end(), Blend.begin(), Blend.end() - 1);
  waitForAll();
  copyColor(Color, getPlace(Results[0]));
  for (const Kept &Output : Others)
    move(Output.Own, Output.Safe, Output.Count);
  Code.push_back(Shader.back());
  return updateRecords() ? nullptr : "Advanced blending needs more registers than are left.\n";
}

bool Blender::updateRecords() {
  const uint32_t Quads = divideCeil(Next, 4), Modes = std::max(Info.waveSize >> 16, 1u);
  const uint32_t Waves = getChipValue(ChipValue::ZV_REGISTER_CAPACITY) / (Quads * Modes);
  if (Next > MaxRegisters || !Waves)
    return false;
  Info.fullComponents = Next;
  Info.fullRegs = Quads;
  Info.maxWaves = std::min(Info.maxWaves, Waves * getChipValue(ChipValue::ProcessorCount));
  const ZGPUShaderInfo &Other = Blending.records<ZGPUShaderInfo>(SECT_SHADER_INFO).front();
  Info.halfComponents = std::max(Info.halfComponents, Other.halfComponents);
  Info.halfRegs = std::max(Info.halfRegs, Other.halfRegs);

  auto &Counts = Fragment.firstRecord<InstructionCounts>(SECT_STATISTICS);
  for (const InstructionCounts &More : Blending.records<InstructionCounts>(SECT_STATISTICS))
    std::transform(Counts.begin(), Counts.end(), More.begin(), Counts.begin(), std::plus<>());

  Fragment.setCode(Code);
  auto &Stage = Fragment.firstRecord<StageSummary>(SECT_STAGE_META_INFO);
  for (const StageSummary &More : Blending.records<StageSummary>(SECT_STAGE_META_INFO))
    Stage.flags |= More.flags; // it reads a texture
  Stage.codeBytes = Code.size() * sizeof(uint64_t);
  Stage.codeChecksum = getShaderCodeChecksum(Fragment.sections[SECT_SHADER_CODE].bytes);
  return true;
}

bool runsPerSample(const ShaderObject &Fragment) {
  const ArrayRef<StageSummary> Stage = Fragment.records<StageSummary>(SECT_STAGE_META_INFO);
  return !Stage.empty() && Stage.front().flags & StageFlag::RunsPerSample;
}

bool appendBlending(ShaderObject &Fragment, const ShaderObject &Blending, bool PerSample,
                    std::string &Log) {
  const char *Problem = Blender(Fragment, Blending, PerSample).run();
  Log += Problem ? Problem : "";
  return !Problem;
}

} // namespace zcc
