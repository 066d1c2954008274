//===- Vocabulary.h - The words of the assembly language ------------------===//
//
// Assembler and disassembler read the same words from the tables in Vocabulary/.
// Each word has a number: its row. The assembler's lexer tries the rows of a table
// in their order, so the row that a pattern matched is the number of the word.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_VOCABULARY_H
#define ZGPU_ASSEMBLY_VOCABULARY_H

#include <cstdint>
#include <optional>

namespace zgpu::assembly {

/// What an instruction does. The first NumInstructions are the rows of the assembler's instruction
/// table; the disassembler also prints the others.
enum class Opcode : uint32_t {
#define MNEMONIC(Name, Text, Class, Architectures) Name,
#include "Assembly/Vocabulary/Mnemonics.def"
};

constexpr unsigned NumInstructions = unsigned(Opcode::RAW_INSTRUCTION) + 1;

/// The mnemonic in lower case, such as "add.f"; "???" for a word that is no instruction.
const char *getMnemonic(Opcode Op);

/// Values of the operands and suffixes that more than one table names.
enum class Precision : uint32_t { Full, Half };
enum class Datatype : uint32_t {
  F16 = 0,
  F32 = 1,
  U8 = 2,
  U16 = 3,
  U32 = 5,
  S8 = 6,
  S8_16 = 7, ///< 8 bits, extended to 16
  S8_32 = 8, ///< 8 bits, extended to 32
  S16 = 9,
  S32 = 11
};
enum class RegisterFile : uint32_t {
  GPR = 0,
  UniformGPR = 1,
  Constant = 2,
  Predicate = 3,
  UniformPredicate = 4,
  Dummy = 5,
  FunctionPointer = 6, ///< the word pcreg
  Mbreg = 7,           ///< the word mbreg
  Address = 8,
  LocalBroadcast = 9,
  RenderTarget = 10,
  CycleCounter = 11, ///< only read, by getcycle
  EfuLocal = 12
};
enum class MemorySpace : uint32_t { Local, Global, Private, Constant, Generic, MALU };
/// The shader stage of dcl_sm
enum class ShaderMode : uint32_t { VS, FS, GS, HS, DS, TS, CL, CS };

//===----------------------------------------------------------------------===//
// Mnemonics, directives and other words
//===----------------------------------------------------------------------===//

/// The declarations, which stand behind the mnemonics in the lexer's pattern.
enum class Directive : uint16_t {
  BeforeFirst = 367,
#define DIRECTIVE_WORD(Name, Word) Name,
#include "Assembly/Vocabulary/Words.def"
};

/// A word that begins a statement. Its index is the mnemonic id of the parsed instruction.
struct MnemonicEntry {
  const char *name;             ///< as messages spell it: "ADD_F"
  std::optional<Opcode> opcode; ///< absent for a declaration
  bool isAlias;                 ///< another name of an instruction that has one of its own
};

constexpr unsigned NumMnemonics = 444;
extern const MnemonicEntry MnemonicTable[NumMnemonics];

/// A word that stands for a value of one of these kinds, or only for itself.
enum class ValueKind : uint32_t {
  None,
  Architecture,
  ShaderMode,
  RegisterFile,
  SymbolType,
  SymbolDatatype,
  SemanticMode,
  SamplingMode,
  InterpolationMode,
  ResourceReturnType,
  ResourceDimension,
  InputPrimitive,
  OutputTopology,
  TessellatorDomain,
  TessellatorOutputPrimitive,
  TessellatorPartitioning
};
struct KeywordValue {
  ValueKind kind;
  uint32_t value;
};

enum class Keyword : uint32_t {
#define VALUE_WORD(Name, Word, Kind, Value) Name,
#include "Assembly/Vocabulary/Words.def"
};

constexpr unsigned NumKeywords = 188;
extern const KeywordValue KeywordTable[NumKeywords];

//===----------------------------------------------------------------------===//
// Suffixes, flags and registers
//===----------------------------------------------------------------------===//

enum class Suffix : uint32_t {
#define SUFFIX(Name, Text, Kind, Value, Second, WmmaDatatype) Name,
#include "Assembly/Vocabulary/Suffixes.def"
};

enum class SuffixKind : uint32_t {
  None, ///< the suffix stands for itself
  Component,
  MaskWidth,
  ComparisonMode,
  Datatype,
  DatatypePair,
  Mode,
  Base
};
struct SuffixEntry {
  SuffixKind kind;
  uint32_t value;
  uint32_t second;                      ///< of a datatype pair
  std::optional<uint32_t> wmmaDatatype; ///< code of the combination in matrix products
};

constexpr unsigned NumSuffixes = 185;
extern const SuffixEntry SuffixTable[NumSuffixes];

enum class OperandFlag : uint32_t {
#define OPERAND_FLAG(Name, Text, Kind, Value) Name,
#include "Assembly/Vocabulary/OperandFlags.def"
};

enum class OperandFlagKind : uint32_t { None, SourceModifier, Datatype };
enum class SourceModifier : uint32_t { None, Negate, Absolute, AbsoluteNegate };
struct OperandFlagValue {
  OperandFlagKind kind;
  uint32_t value;
};

constexpr unsigned NumOperandFlags = 31;
extern const OperandFlagValue OperandFlagTable[NumOperandFlags];

enum class Prefix : uint32_t {
#define PREFIX(Name, Text, Nops, Repeats) Name,
#include "Assembly/Vocabulary/Prefixes.def"
};

struct PrefixCounts {
  uint8_t nopCount;
  uint8_t repeatCount;
};

constexpr unsigned NumPrefixes = 23;
extern const PrefixCounts PrefixTable[NumPrefixes];

enum class RegisterKind : uint32_t {
#define REGISTER_KIND(Name, Text, File, Space, Precision) Name,
#include "Assembly/Vocabulary/RegisterKinds.def"
};

/// What the letters in front of a register's number mean. What is absent they can't be used for.
struct RegisterKindInfo {
  const char *text;
  std::optional<RegisterFile> registerFile;
  std::optional<MemorySpace> memorySpace;
  std::optional<Precision> precision;
};

constexpr unsigned NumRegisterKinds = 19;
extern const RegisterKindInfo RegisterKindTable[NumRegisterKinds];

} // namespace zgpu::assembly

#endif
