//===- SymbolDeclarations.cpp - dcl_symbol and dcl_stream_output ----------===//
//
// They tell the driver what the shader reads and writes, and in which registers.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"
#include "ShaderObject/Records.h"
#include "llvm/ADT/StringExtras.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Turns dcl_symbol and dcl_stream_output statements into records in the program's addedRecords.
// One SymbolReader serves one statement: its read functions take the operands from left to right,
// fill the shared Symbol, and return false to end the chain at the first failure. A symbol record
// is appended last, after the checks. dcl_symbol picks the list from the symbol type and the
// shader mode and diverts constants into the constant table, while dcl_stream_output goes to the
// output symbols and keeps its stream number in arraySize.
enum SymbolType {
  Input,
  Output,
  Constant,
  Attribute,
  Varying,
  Uniform,
  BuiltinInput,
  BuiltinOutput,
  Internal
};
constexpr uint32_t IsBuiltin = 1;
// Swizzle slots count x to w as 0 to 3, so 4 is the first value that can mark a slot as unused.
constexpr uint32_t NoComponent = 4;

/// Reads one declaration into a symbol.
class SymbolReader {
public:
  SymbolReader(SemanticAnalyzer &A, const AsmInstruction &Instruction)
      : A(A), Instruction(Instruction), Operands(Instruction.operands),
        StatementName(MnemonicTable[Instruction.mnemonic].name) {
    // Symbol starts zeroed, and 0 in a swizzle slot means x, so the four slots need the explicit
    // mark.
    std::fill_n(Symbol.swizzle, 4, NoComponent);
    // Holds unless readModes finds an interpolation mode among the trailing operands.
    Symbol.interpolation = 2;
  }

  bool readSymbol();
  bool readStreamOutput();

private:
  bool readName();
  // TrimSuffix also cuts the name at an inner underscore. readName asks for that only when the
  // name carries a swizzle.
  bool trimName(StringRef Source, bool TrimSuffix);
  bool storeName();
  bool readArraySize();
  // Letters lists the prefixes of identifiers that may stand for a register, such as the v of v3.
  // TakesUniform admits SR registers 48 to 55 and turns on the wrap test.
  bool readRegister(ArrayRef<StringRef> Letters, bool TakesUniform, const std::string &Message);
  bool readRegisterName(StringRef Text, ArrayRef<StringRef> Letters, const std::string &Message);
  bool readDatatype();
  bool readModes(unsigned First, bool TakesBuiltin);
  void readSwizzle(const AsmSwizzle &Swizzle);
  // Sets Refusal exactly when it returns nothing, so the caller may use the text only then.
  std::optional<SectionType> chooseSection(uint32_t Type, const char *&Refusal) const;
  bool declareConstant();

  bool checkFlags(unsigned Index) {
    return checkIndexedOperandHasNoFlags(A, Operands[Index], StatementName, Index);
  }

  SemanticAnalyzer &A;
  const AsmInstruction &Instruction;
  ArrayRef<AsmOperand> Operands;
  const char *StatementName;
  std::string Name;
  // Zeroed first, so what no operand sets, such as location or componentMask, stays 0.
  ZGPUObjSymbol Symbol = {};
};

} // namespace

//===----------------------------------------------------------------------===//
// Name
//===----------------------------------------------------------------------===//

bool SymbolReader::trimName(StringRef Source, bool TrimSuffix) {
  // Leading underscores go first, then the suffix: with TrimSuffix, _pos_1 becomes pos_1 and then
  // pos.
  StringRef Trimmed = Source.ltrim('_');
  // A name made only of underscores would vanish here, so it falls back to the source text.
  if (Trimmed.empty())
    Trimmed = Source;
  if (TrimSuffix)
    Trimmed = Trimmed.take_until([](char C) { return C == '_'; });
  Name = Trimmed.str();
  // An unchanged name passes silently. For a changed one the result of the report decides whether
  // the caller goes on, and Name already holds the trimmed text by then.
  return Trimmed == Source || A.report(DiagnosticKind::TrimmedSymbolName, Operands[0].location,
                                       "For compatibility with old assembler, symbol name '",
                                       Source, "' will be trimmed to '", Name, "'");
}

// A register operand counts as a name too, taken by its text, so a symbol may be called r0. Only
// the form with a swizzle fills location and componentMask.
bool SymbolReader::readName() {
  const AsmOperand &Operand = Operands[0];
  if (!checkFlags(0))
    return false;
  if (const auto *Register = Operand.getAs<AsmRegister>())
    return trimName(Register->text, false);
  if (const auto *Word = Operand.getAs<AsmName>())
    return trimName(Word->text, false);
  const auto *Swizzled = Operand.getAs<AsmSwizzledName>();
  if (!Swizzled)
    return A.error(DiagnosticKind::IllegalSymbolName, Operand.location, "Operand 0 of ",
                   StatementName, " must be a symbol name");
  if (!trimName(Swizzled->text, true))
    return false;
  // The digits left after trimming join into one decimal number, wherever they stand: TEXCOORD12
  // gives 1 and then 12, and a1b2 gives 12 as well. Digits behind an inner underscore are already
  // cut off and do not count.
  for (char C : Name)
    if (isDigit(C))
      Symbol.location = Symbol.location * 10 + (C - '0');
  // Added after the trimming, so the stored name shows the swizzle and the length limit in
  // storeName counts it.
  Name += "." + Swizzled->swizzle.text.str();
  // Each component sets its own bit, so .xz gives 1 | 4 = 5, and a repeated component changes
  // nothing.
  for (std::optional<uint8_t> Component : Swizzled->swizzle.components)
    if (Component)
      Symbol.componentMask |= 1 << *Component;
  return true;
}

bool SymbolReader::storeName() {
  constexpr size_t MaxLength = sizeof(Symbol.name) - 1;
  std::string Stored = Name.substr(0, MaxLength);
  // No terminator is copied. It comes from the zeroed Symbol, whose last name byte is out of reach
  // because Stored is one shorter than the array.
  llvm::copy(Stored, Symbol.name);
  return Stored == Name || A.report(DiagnosticKind::SymbolNameTooLong, Operands[0].location,
                                    "Symbol name must be less than ", sizeof(Symbol.name),
                                    " characters long(will be truncated to \"", Stored, "\")");
}

//===----------------------------------------------------------------------===//
// Register and datatype
//===----------------------------------------------------------------------===//

void SymbolReader::readSwizzle(const AsmSwizzle &Swizzle) {
  // Components that the swizzle leaves empty become 4, so x and y alone give 0, 1, 4, 4.
  for (unsigned I = 0; I < 4; ++I)
    Symbol.swizzle[I] = Swizzle.components[I].value_or(NoComponent);
}

/// v3, t2: what the driver numbers itself.
bool SymbolReader::readRegisterName(StringRef Text, ArrayRef<StringRef> Letters,
                                    const std::string &Message) {
  for (StringRef Letter : Letters) {
    StringRef Number = Text;
    // A prefix counts only when digits and nothing else follow it: with the letter t, T12 gives
    // register 12, while t alone or t1x moves on to the next prefix. getAsInteger returns true on
    // failure, so a number too large to hold is turned down as well.
    if (!Number.consume_front_insensitive(Letter) || Number.empty() || !all_of(Number, isDigit) ||
        Number.getAsInteger(10, Symbol.firstRegister) || Symbol.firstRegister > INT32_MAX)
      continue;
    constexpr uint32_t IsVaryingOrSampler = 4;
    // The class follows the prefix from the list and not the text as typed, so T3 and t3 get the
    // same one. v and s share the last class.
    Symbol.registerClass = Letter == "t"       ? uint32_t(SymbolIsResource)
                           : Letter == "memid" ? uint32_t(SymbolIsInterpolated)
                                               : IsVaryingOrSampler;
    return true;
  }
  return A.error(DiagnosticKind::IllegalSymbolRegister, Operands[2].location, Message);
}

// Identifiers are resolved by their prefix and return early. Only real registers reach the
// footprint tracking at the end.
bool SymbolReader::readRegister(ArrayRef<StringRef> Letters, bool TakesUniform,
                                const std::string &Message) {
  const AsmOperand &Operand = Operands[2];
  if (!checkFlags(2))
    return false;
  if (const auto *Word = Operand.getAs<AsmName>())
    return readRegisterName(Word->text, Letters, Message);
  if (const auto *Swizzled = Operand.getAs<AsmSwizzledName>()) {
    readSwizzle(Swizzled->swizzle);
    return readRegisterName(Swizzled->text, Letters, Message);
  }
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(DiagnosticKind::IllegalSymbolRegister, Operand.location, Message);

  Symbol.firstRegister = Register->number;
  // A single component fills slot 0 alone, so r1.y gives 1, 4, 4, 4.
  if (Register->component)
    Symbol.swizzle[0] = Register->component->component;
  else if (Register->swizzle)
    readSwizzle(*Register->swizzle);
  // Other kinds are refused or have returned by the end of the switch, so registerFile below is
  // read only for R, HR, C and HC.
  switch (Register->kind) {
  case RegisterKind::R:
    Symbol.registerClass = SymbolInGPR;
    break;
  case RegisterKind::HR:
    Symbol.registerClass = SymbolInHalfGPR;
    break;
  case RegisterKind::C:
    Symbol.registerClass = SymbolInConst;
    break;
  case RegisterKind::HC:
    Symbol.registerClass = SymbolInHalfConst;
    break;
  case RegisterKind::SR:
    // Returns before a footprint is tracked. 47 and 56 are both refused. Without TakesUniform the
    // kind falls through to the general message.
    if (TakesUniform)
      return (Register->number >= 48 && Register->number < 56) ||
             A.error(DiagnosticKind::IllegalSymbolRegister, Operand.location,
                     "uGPR vector index must be in range [48,56)");
    LLVM_FALLTHROUGH;
  default:
    return A.error(DiagnosticKind::IllegalSymbolRegister, Operand.location, Message);
  }

  // A symbol whose components go on from w to x reaches into the next register.
  bool Wraps = false;
  for (unsigned I = 0; TakesUniform && I < 3; ++I)
    Wraps |= Symbol.swizzle[I] == 3 && Symbol.swizzle[I + 1] == 0;
  const RegisterKindInfo &Info = getKindInfo(Register->kind);
  // Counted in components: r2 starts at 8, and a step from w to x moves the start to 9. The sum is
  // done in 64 bits because four times a large register number would overflow 32, and it is then
  // capped at UINT32_MAX.
  const uint64_t First = 4 * uint64_t(Symbol.firstRegister) + Wraps;
  return trackRegisterFootprint(
      A, {uint32_t(std::min<uint64_t>(First, UINT32_MAX)), *Info.registerFile},
      Info.precision.value_or(Precision::Full), Operand.location, 3);
}

bool SymbolReader::readDatatype() {
  if (!checkFlags(3))
    return false;
  std::optional<uint32_t> Datatype = getKeywordValue(Operands[3], ValueKind::SymbolDatatype);
  if (!Datatype)
    return A.error(DiagnosticKind::IllegalSymbolDatatype, Operands[3].location, "Operand 3 of ",
                   StatementName, " must be a symbol datatype");
  // The keyword's value is not what the record holds; getDatatypeCode translates it first.
  Symbol.dataFormat = getDatatypeCode(*Datatype);
  return true;
}

//===----------------------------------------------------------------------===//
// Modes
//===----------------------------------------------------------------------===//

bool SymbolReader::readModes(unsigned First, bool TakesBuiltin) {
  // Each trailing operand is tried against the keyword kinds in turn, so the modes may come in any
  // order. A later mode of the same kind replaces the earlier one without a report.
  for (unsigned I = First; I < Operands.size(); ++I) {
    const AsmOperand &Operand = Operands[I];
    std::optional<uint32_t> Type = getKeywordValue(Operand, ValueKind::SymbolType);
    if (auto Semantic = getKeywordValue(Operand, ValueKind::SemanticMode)) {
      Symbol.type = *Semantic;
    } else if (auto Interpolation = getKeywordValue(Operand, ValueKind::InterpolationMode)) {
      Symbol.interpolation = *Interpolation;
    } else if (auto Sampling = getKeywordValue(Operand, ValueKind::SamplingMode)) {
      Symbol.reserved31 = *Sampling; // only written by hand
    } else if (Type != uint32_t(BuiltinInput) && Type != uint32_t(BuiltinOutput)) {
      // An operand that is no symbol type leaves Type empty, and an empty optional differs from
      // both built-in values. So it lands here, together with the remaining symbol types.
      return A.error(DiagnosticKind::IllegalSymbolMode, Operand.location, "Operand ", I, " of ",
                     StatementName,
                     " must be a Semantic Mode, Interpolation Mode, or Sampling Mode");
    } else if (TakesBuiltin) {
      // Reached only from dcl_stream_output, which has no symbol type operand that could say this.
      Symbol.flags |= IsBuiltin;
    } else {
      const char *Direction = Type == uint32_t(BuiltinInput) ? "INPUT" : "OUTPUT";
      const char *Word = Type == uint32_t(BuiltinInput) ? "input" : "output";
      // dcl_symbol takes the flag from operand 4 instead, so the word is only reported here and
      // the loop goes on if the report allows it.
      if (!A.report(DiagnosticKind::IgnoredOperand, Operand.location,
                    "Operand has no effect but is accepted for backwards compatibility; use "
                    "BUILTIN_",
                    Direction, " symbol type (operand 4) to get a built-in ", Word))
        return false;
    }
  }
  return true;
}

//===----------------------------------------------------------------------===//
// dcl_symbol
//===----------------------------------------------------------------------===//

bool SymbolReader::readArraySize() {
  auto Refuse = [&](const auto &...Texts) {
    return A.error(DiagnosticKind::IllegalArraySize, Operands[1].location, Texts...);
  };
  if (!checkFlags(1))
    return false;
  const auto *Size = Operands[1].getAs<AsmMemoryAddress>();
  if (!Size)
    return Refuse("Operand 1 of ", StatementName, " must be an array size (e.g. [0])");
  if (Size->kind)
    return Refuse("Array size operand of ", StatementName, " cannot have an explicit memory type");
  if (!Size->offset || Size->base || Size->offsetRegister || Size->shift)
    return Refuse("Array size operand of ", StatementName,
                  " must be an immediate index (e.g. [0])");
  // Zero passes, so [0] is accepted. The test before this one has made sure that there is an
  // offset to read.
  if (Size->offset->value < 0)
    return Refuse("Array size operand of ", StatementName, " must be positive");
  Symbol.arraySize = Size->offset->value;
  // [3] gives 12 components, four for each element. For [0] and [1] numComponents keeps its 0.
  if (Symbol.arraySize >= 2)
    Symbol.numComponents = 4 * Symbol.arraySize; // else the driver delivers only the first element
  return true;
}

/// The list that a symbol belongs to, or why this shader has none for it.
std::optional<SectionType> SymbolReader::chooseSection(uint32_t Type, const char *&Refusal) const {
  // While no shader mode is set this is empty and equals neither VS nor FS, so attribute and
  // varying symbols are refused.
  std::optional<ShaderMode> Mode = A.program.shaderMode;
  switch (Type) {
  case Output:
  case BuiltinOutput:
    return SECT_OUTPUT_SYMBOLS;
  case Uniform:
    return SECT_UNIFORM_SYMBOLS;
  case Internal:
    return SECT_SPECIAL_INPUT_SYMBOLS;
  case Attribute:
    if (Mode == ShaderMode::VS)
      return SECT_INPUT_SYMBOLS;
    Refusal = "Attribute symbols are only supported in vertex shaders (symbol declaration will be "
              "ignored)";
    return std::nullopt;
  case Varying:
    // A varying leaves the vertex shader and enters the fragment shader, so the same type lands in
    // opposite lists.
    if (Mode == ShaderMode::VS)
      return SECT_OUTPUT_SYMBOLS;
    if (Mode == ShaderMode::FS)
      return SECT_INPUT_SYMBOLS;
    Refusal = "Varying symbols are only supported in vertex and fragment (pixel) shaders (symbol "
              "declaration will be ignored)";
    return std::nullopt;
  // Input and BuiltinInput end here. Constant does not, because readSymbol handles it before the
  // call.
  default:
    return SECT_INPUT_SYMBOLS;
  }
}

// The entry is appended before the report, so the constant is declared whatever the report
// returns. Only the register number and the data format are carried over; the name, array size and
// swizzle are dropped.
bool SymbolReader::declareConstant() {
  ConstTableEntry Entry = {};
  Entry.RegIdx = Symbol.firstRegister;
  Entry.DataFormatType = Symbol.dataFormat;
  A.program.addedRecords.appendRecord(SECT_CONST_TAB, Entry);
  return A.report(DiagnosticKind::DclSymbolUsedForConst, getInstructionRange(Instruction),
                  StatementName, " should not be used for constant sybmols; use dcl_const instead");
}

bool SymbolReader::readSymbol() {
  // The operand count has to be checked first, because the reads after it index operands 0 to 4
  // without a test of their own. The datatype must be read before the type is acted on, since a
  // constant's entry takes its format from Symbol.
  if (!checkListShape(A, Instruction, Operands.size() >= 5 && Operands.size() <= 8,
                      "5 to 8 operands") ||
      !readName() || !readArraySize() ||
      !readRegister({"v", "s", "t", "memid"}, true,
                    formatMessage("Operand 2 of ", StatementName,
                                  " must be a full uGPR, half or full GPR, half or full constant "
                                  "register, v-register (for varying ID), s-register (for sampler "
                                  "ID), t-register (for image ID), or memid register")) ||
      !readDatatype() || !checkFlags(4))
    return false;

  const SourceLocation &TypeLocation = Operands[4].location;
  std::optional<uint32_t> Type = getKeywordValue(Operands[4], ValueKind::SymbolType);
  if (!Type)
    return A.error(DiagnosticKind::IllegalSymbolType, TypeLocation, "Operand 4 of ", StatementName,
                   " must be a symbol type");
  if (*Type == Constant)
    return declareConstant();
  const char *Refusal = nullptr;
  std::optional<SectionType> Section = chooseSection(*Type, Refusal);
  // Such a symbol gets no record, even when the report lets the assembly go on.
  if (!Section)
    return A.report(DiagnosticKind::UnsupportedSymbolType, TypeLocation, Refusal);
  if (*Type == BuiltinInput || *Type == BuiltinOutput)
    Symbol.flags |= IsBuiltin;
  // Left until the symbol has a list, so a constant or a refused symbol draws no message about a
  // long name and its mode operands are not looked at.
  if (!storeName() || !readModes(5, false))
    return false;
  A.program.addedRecords.appendRecord(*Section, Symbol);
  return true;
}

// The checked instruction stays untouched, since the result goes into addedRecords.
bool checkSymbolDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                            const AsmInstruction &Instruction) {
  return SymbolReader(A, Instruction).readSymbol();
}

//===----------------------------------------------------------------------===//
// dcl_stream_output
//===----------------------------------------------------------------------===//

bool SymbolReader::readStreamOutput() {
  // One operand fewer than dcl_symbol, as there is no symbol type: the modes start at operand 4,
  // and up to three fit.
  if (!checkListShape(A, Instruction, Operands.size() >= 4 && Operands.size() <= 7,
                      "4 to 7 operands") ||
      !readName() || !storeName() || !checkFlags(1))
    return false;
  const auto *Stream = Operands[1].getAs<AsmRegister>();
  if (!Stream || Stream->kind != RegisterKind::M)
    return A.error(DiagnosticKind::IllegalArraySize, Operands[1].location, "Operand 1 of ",
                   StatementName, " must be of the form  m0, m1, etc.");
  // m1 stores 1. Unlike a real array size, this leaves numComponents at 0.
  Symbol.arraySize = Stream->number;
  if (!readRegister({"v"}, false,
                    formatMessage("Operand 2 of ", StatementName,
                                  " must be a half or full GPR, half or full constant register, or "
                                  "an identifier with an optional swizzle")) ||
      !readDatatype() || !readModes(4, true))
    return false;
  // The list is fixed, so the shader mode is not consulted as it is for dcl_symbol.
  A.program.addedRecords.appendRecord(SECT_OUTPUT_SYMBOLS, Symbol);
  return true;
}

bool checkStreamOutputDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                  const AsmInstruction &Instruction) {
  return SymbolReader(A, Instruction).readStreamOutput();
}

} // namespace zgpu::assembly
