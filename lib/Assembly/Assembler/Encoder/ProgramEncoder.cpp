//===- ProgramEncoder.cpp - From a checked program to a shader object -----===//
//
// With a base object, everything that the text doesn't declare stays as it is there. So
// a listing, which ends with the object that it shows, assembles to the same object.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Encoder/ProgramEncoder.h"
#include "Assembly/Assembler/Encoder/Encoder.h"
#include "Assembly/Assembler/Tables/InstructionTable.h"
#include "Assembly/Disassembler/Decoder.h"
#include "Foundation/Crc32.h"
#include "ShaderObject/KernelRecords.h"
#include "ShaderObject/Records.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

template <size_t NumWords> using Record = std::array<uint32_t, NumWords>;
using ShaderInfoRecord = Record<32>;
using StageRecord = Record<48>;

// Words of the stage record
constexpr uint32_t CodeSize = 2;
constexpr uint32_t CodeChecksum = 43;

/// Bits of ShaderObjectHeader::reserved and of the metadata flags
constexpr uint32_t RawInstructionsAllowed = 1 << 24;
constexpr uint32_t HasErratumWorkaround = 1 << 26;

} // namespace

/// The words at which functions and kernels can begin: the first one, and those behind an end.
static std::vector<uint32_t> findStarts(const ShaderObject &Object, uint32_t Arch) {
  std::vector<uint32_t> Starts = {0};
  uint32_t Place = 0;
  ISAInstruction Instruction;
  for (uint64_t Word : Object.records<uint64_t>(SECT_SHADER_CODE)) {
    decodeISAWord(Arch, Word, Instruction);
    ++Place;
    if (Instruction.opcode == Opcode::RET || Instruction.opcode == Opcode::END)
      Starts.push_back(Place);
  }
  return Starts;
}

/// Kernels stand behind the functions that they call. When those have been edited, kernels begin at
/// other words than in the base object.
static void moveKernels(ShaderObject &Object, ArrayRef<uint32_t> Before, ArrayRef<uint32_t> Now) {
  if (Before.size() != Now.size())
    return;
  for (size_t Place : findKernelRecords(Object)) {
    uint8_t *const Record = &Object.sections[SECT_KERNELS].bytes[Place];
    ZGPUObjKernelSymbol Kernel;
    std::memcpy(&Kernel, Record, sizeof(Kernel));
    if (const auto *Start = find(Before, Kernel.entry); Start != Before.end())
      Kernel.entry = Now[Start - Before.begin()];
    std::memcpy(Record, &Kernel, sizeof(Kernel));
  }
}

ShaderObject encodeProgram(const AsmProgram &Program) {
  ShaderObject Object;
  if (Program.baseObject)
    readShaderObject(*Program.baseObject, Object); // the declaration was refused if it is damaged
  const std::vector<uint32_t> Starts = findStarts(Object, Program.architecture);
  Object.setCode(encodeInstructions(Program));
  moveKernels(Object, Starts, findStarts(Object, Program.architecture));
  encodeMetadata(Object, Program);
  updateKernelChecksums(Object);
  return Object;
}

//===----------------------------------------------------------------------===//
// Header
//===----------------------------------------------------------------------===//

static void encodeHeader(ShaderObjectHeader &Header, const AsmProgram &Program) {
  struct Stage {
    ObjectShaderType Type;
    uint32_t Mode;
  };
  static constexpr Stage Stages[] = {
      {ObjectShaderType::Vertex, 1},   {ObjectShaderType::Fragment, 1},
      {ObjectShaderType::Geometry, 4}, {ObjectShaderType::Hull, 4},
      {ObjectShaderType::Domain, 4},   {ObjectShaderType(6), 4},
      {ObjectShaderType::Compute, 2},  {ObjectShaderType::Compute, 4}};
  bool HasBase = Program.baseObject && Header.magic == ObjectMagic;
  Stage Declared = {ObjectShaderType::Other, 1};
  if (Program.shaderMode)
    Declared = Stages[unsigned(*Program.shaderMode)];
  if (!HasBase || Program.shaderMode)
    Header.shaderType = uint32_t(Declared.Type);
  if (!HasBase) {
    Header.mode = Declared.Mode;
    Header.variant = 1;
  }
  if (!HasBase || Program.chipId)
    Header.chipId = Program.chipId.value_or(0);

  Header.version = ObjectFormatVersion;
  Header.magic = ObjectMagic;
  Header.architecture = Program.architecture;
  Header.sectionTableOffset = SectionTableOffset;
  Header.sectionCount = NumSections;
  if (Program.attributes64BitAddress)
    Header.flags |= ObjectIs64Bit;
  if (Program.uavAttributesPerPixel)
    Header.flags |= ObjectUavSizesInElements;
  if (Program.allowRawInstructions)
    Header.reserved |= RawInstructionsAllowed;
}

//===----------------------------------------------------------------------===//
// What follows from the code
//===----------------------------------------------------------------------===//

/// Adds an arithmetic instruction, which counts as often as it runs.
static void countArithmetic(InstructionCounts &Counts, bool IsFull, uint32_t Repeats) {
  Counts[IsFull ? 0 : 1] += Repeats + 1;
  ++Counts[Repeats ? 8 : 9];
}

static void countFlow(InstructionCounts &Counts, Opcode Op, uint32_t Repeats) {
  if (Op == Opcode::NOP) {
    Counts[2] += Repeats + 1;
    Counts[4] += Repeats;
  }
  ++Counts[4];
}

InstructionCounts countInstructions(const AsmProgram &Program) {
  InstructionCounts Counts = {};
  for (const CheckedInstruction &Instruction : Program.instructions) {
    const InstructionFields &Fields = Instruction.fields;
    if (const auto *Alu2 = std::get_if<Alu2Fields>(&Fields))
      countArithmetic(
          Counts, Alu2->src0.precision == Precision::Full && Alu2->dstPrecision == Precision::Full,
          Alu2->repeatCount);
    else if (const auto *Alu3 = std::get_if<Alu3Fields>(&Fields))
      countArithmetic(Counts,
                      Alu3->sources[0].precision == Precision::Full &&
                          Alu3->dstPrecision == Precision::Full,
                      Alu3->repeatCount);
    else if (const auto *Efu = std::get_if<EfuFields>(&Fields))
      Counts[3] += Efu->repeatCount + 1;
    else if (const auto *Flow = std::get_if<FlowFields>(&Fields))
      countFlow(Counts, Instruction.opcode, Flow->repeatCount);
    else if (std::holds_alternative<TexFields>(Fields))
      ++Counts[5];
    else if (std::holds_alternative<LdstFields>(Fields))
      ++Counts[7];
  }
  return Counts;
}

/// Words 5 and 6 are hints about textures in loops, which only the compiler knows.
static void encodeStatistics(ShaderObject &Object, const AsmProgram &Program) {
  InstructionCounts Counts = countInstructions(Program);
  bool HasHints = !Object.sections[SECT_STATISTICS].bytes.empty();
  auto &Stored = Object.firstRecord<InstructionCounts>(SECT_STATISTICS);
  if (HasHints)
    Counts[5] = Stored[5];
  Counts[6] = Stored[6];
  Stored = Counts;
}

/// Readers expect one record in some sections. Kernels have none, so a base object without it is
/// left as it is.
static bool needsRecord(const ShaderObject &Object, const AsmProgram &Program, SectionType Type) {
  return !Program.baseObject || !Object.sections[Type].bytes.empty();
}

static void encodeStageRecord(ShaderObject &Object, const AsmProgram &Program) {
  if (!needsRecord(Object, Program, SECT_STAGE_META_INFO))
    return;
  auto IsEnd = [](const CheckedInstruction &I) { return I.opcode == Opcode::END; };
  const auto &Instructions = Program.instructions;
  size_t End = find_if(Instructions, IsEnd) - Instructions.begin();
  size_t NumWords = std::min(End + 1, Instructions.size()); // what follows the end isn't code

  auto &Stage = Object.firstRecord<StageRecord>(SECT_STAGE_META_INFO);
  const std::vector<uint8_t> &Code = Object.sections[SECT_SHADER_CODE].bytes;
  Stage[CodeSize] = NumWords * sizeof(uint64_t);
  Stage[CodeChecksum] = Code.empty() ? 0 : getShaderCodeChecksum(Code);
}

static void encodeShaderInfo(ShaderObject &Object, const AsmProgram &Program) {
  using namespace shader_info;
  auto &Info = Object.firstRecord<ShaderInfoRecord>(SECT_SHADER_INFO);
  Info[FullVec4Regs] = divideCeil(Info[FullScalarRegs], 4);
  Info[HalfVec4Regs] = divideCeil(Info[HalfScalarRegs], 4);
  Info[KillCount] = count_if(Program.instructions, [](const CheckedInstruction &Instruction) {
    return Instruction.opcode == Opcode::KILL;
  });
  if (Program.erratumWorkaround)
    Info[MetadataFlags] |= HasErratumWorkaround;

  // Only the base object says that there is an early preamble; edited code can move its end.
  if (Info[PreambleEnd])
    for (size_t I = 0; I < Program.instructions.size(); ++I)
      if (Program.instructions[I].opcode == Opcode::SHPE)
        Info[PreambleEnd] = I;
}

//===----------------------------------------------------------------------===//
// What is declared
//===----------------------------------------------------------------------===//

/// What a new record has where nothing is declared.
static void setComputeDefaults(ShaderObject &Object, const AsmProgram &Program) {
  using namespace compute_stage;
  auto &Stage = Object.firstRecord<Record<23>>(SECT_COMPUTE_STAGE);
  Stage[LocalLinearIdRegister] = NoRegister;
  std::fill_n(&Stage[FirstPackFactor], 3, 1);
  // Without the flag the driver delivers no local id.
  for (const DeclaredWord &Declared : Program.declaredWords)
    if (Declared.section == SECT_COMPUTE_STAGE && Declared.word == LocalIdRegister)
      Stage[Flags] = std::get<uint32_t>(Declared.value) != NoRegister;
}

static void encodeDeclaredWords(ShaderObject &Object, const AsmProgram &Program) {
  // The texture that is declared word by word comes behind those of the base object. All other
  // sections have one record.
  const size_t NewTexture = Object.sections[SECT_INITIAL_TEXTURES].bytes.size();
  for (const DeclaredWord &Declared : Program.declaredWords) {
    std::vector<uint8_t> &Bytes = Object.sections[Declared.section].bytes;
    size_t Begin = Declared.section == SECT_INITIAL_TEXTURES ? NewTexture : 0;
    if (Bytes.size() == Begin) {
      Bytes.resize(Begin + getRecordSize(Declared.section));
      if (Declared.section == SECT_COMPUTE_STAGE)
        setComputeDefaults(Object, Program);
    }
    const auto *Label = std::get_if<std::string>(&Declared.value);
    uint32_t Value =
        Label ? uint32_t(Program.labels.lookup(*Label)) : std::get<uint32_t>(Declared.value);
    support::endian::write32le(&Bytes[Begin + Declared.word * sizeof(uint32_t)], Value);
  }
}

/// The buffer from which the driver fills the constant registers that have values.
static void encodeConstantValues(ShaderObject &Object, const AsmProgram &Program) {
  const std::map<uint32_t, uint32_t> &Values = Program.constantValues;
  if (Program.baseObject || Values.empty())
    return;
  constexpr uint32_t Block = 16;
  const uint32_t First = alignDown(Values.begin()->first, Block);
  std::vector<uint32_t> Words(alignTo(Values.rbegin()->first + 1 - First, Block));
  for (auto [Register, Value] : Values)
    Words[Register - First] = Value;
  for (size_t I = 0; I < Words.size(); I += 4)
    Object.appendRecord(SECT_DEF_CONST_BUF_TAB,
                        Record<4>{Words[I], Words[I + 1], Words[I + 2], Words[I + 3]});
  ConstBufferDescriptor Buffer = {};
  Buffer.firstRegister = First;
  Buffer.buffer = Object.header.mode == 4 ? 18 : 16;
  Buffer.reserved5 = 1;
  Buffer.numComponents = Words.size();
  Object.appendRecord(SECT_CONST_BUF_DESCRIPTORS, Buffer);
}

void encodeMetadata(ShaderObject &Object, const AsmProgram &Program) {
  encodeHeader(Object.header, Program);
  encodeDeclaredWords(Object, Program);
  encodeShaderInfo(Object, Program);
  encodeStageRecord(Object, Program);
  encodeStatistics(Object, Program);
  for (uint32_t Type = 0; Type < NumSections; ++Type) {
    const std::vector<uint8_t> &Added = Program.addedRecords.sections[Type].bytes;
    std::vector<uint8_t> &Bytes = Object.sections[Type].bytes;
    Bytes.insert(Bytes.end(), Added.begin(), Added.end());
  }
  encodeConstantValues(Object, Program);
  if (needsRecord(Object, Program, SECT_27) && Object.sections[SECT_27].bytes.empty())
    Object.sections[SECT_27].bytes.resize(getRecordSize(SECT_27));
}

} // namespace zgpu::assembly
