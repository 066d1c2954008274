//===- WordDeclarations.cpp - Declarations of one value -------------------===//
//
// Most of them say one word of a record of the shader object: DeclaredWords.def has
// them. The others take an operand of their own kind, or belong to the header.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/Support/Endian.h"

using namespace llvm;

namespace zgpu::assembly {

// Checks declarations that carry at most one operand and stores what they say in the program held
// by the SemanticAnalyzer. A check first tests the form of the statement, then reads its operand,
// and only then records a result, so a refused operand adds no declared word. Most results become
// entries in declaredWords, addressed by section and word index; header declarations set fields of
// the program, and the immediate constant buffer is written straight into section bytes. Order in
// the source matters, because stage tests compare against the shader mode that DCL_SM has set so
// far.
static const char *getName(const AsmInstruction &Instruction) {
  return MnemonicTable[Instruction.mnemonic].name;
}

// Puts the error on the first operand and hands the result of error() back, so a check can return
// it directly. It reads operands.front() without a test, hence callers run checkDeclarationShape
// first. Text is appended right after the mnemonic and therefore starts with a space.
static bool refuseOperand(SemanticAnalyzer &A, const AsmInstruction &Instruction, StringRef Text,
                          DiagnosticKind Kind = DiagnosticKind::IllegalOperand) {
  return A.error(Kind, Instruction.operands.front().location, "Operand of ", getName(Instruction),
                 Text);
}

static constexpr char MustBeNumber[] = " must be a 32-bit unsigned integer";

// Accepts a full precision integer literal, decimal or hex, from 0 to 4294967295. Operands that
// are no immediate, and immediates of another kind such as floats, give nullopt.
std::optional<uint32_t> getUInt32Literal(const AsmOperand &Operand) {
  const auto *Immediate = Operand.getAs<AsmImmediate>();
  if (!Immediate || Immediate->precision != Precision::Full)
    return std::nullopt;
  // The start value lies above UINT32_MAX, so a literal that is neither decimal nor hex fails the
  // final range test. Negative decimals fail there too: -1 converts to 0xFFFFFFFFFFFFFFFF.
  uint64_t Value = UINT64_MAX;
  if (const auto *Decimal = std::get_if<int64_t>(&Immediate->value))
    Value = uint64_t(*Decimal);
  else if (const auto *Hex = std::get_if<uint64_t>(&Immediate->value))
    Value = *Hex;
  return Value <= UINT32_MAX ? std::optional<uint32_t>(Value) : std::nullopt;
}

// Takes only the int64_t alternative, so 2 passes and 0x2 does not. Precision and range are left
// to getUInt32Literal.
std::optional<uint32_t> getDecimalUInt32(const AsmOperand &Operand) {
  const auto *Immediate = Operand.getAs<AsmImmediate>();
  if (!Immediate || !std::holds_alternative<int64_t>(Immediate->value))
    return std::nullopt;
  return getUInt32Literal(Operand);
}

// Appends without looking for an earlier entry of the same word; the location of the instruction
// is kept with each entry. The value is a number or the text of a label.
static void declareWord(SemanticAnalyzer &A, const AsmInstruction &Instruction, SectionType Section,
                        uint32_t Word, std::variant<uint32_t, std::string> Value) {
  A.program.declaredWords.push_back({Section, Word, std::move(Value), Instruction.location});
}

//===----------------------------------------------------------------------===//
// One word
//===----------------------------------------------------------------------===//

namespace {

// The enumerators index Modes in isStage, so the order of both must match.
enum StageRule { Any, Geometry, Hull, Domain };

// One row of the table behind checkWordDeclaration. A directive may have two rows, which place its
// value in a different word depending on the stage. The operand is then read with Kind, Text and
// Error of the first row, so both rows have to agree in these.
struct WordDeclaration {
  Directive Name;
  StageRule Stage;
  SectionType Section;
  uint32_t Word;
  DiagnosticKind Error;
  ValueKind Kind; ///< None for a number
  const char *Text;
};

constexpr WordDeclaration Declarations[] = {
#define DECLARED_NUMBER(Name, Stage, Section, Word, Error)                                         \
  {Directive::Name, Stage, Section, Word, DiagnosticKind::Error, ValueKind::None, MustBeNumber},
#define DECLARED_KEYWORD(Name, Stage, Section, Word, Error, Kind, Text)                            \
  {Directive::Name, Stage, Section, Word, DiagnosticKind::Error, ValueKind::Kind, Text},
#include "Assembly/Assembler/Checks/DeclaredWords.def"
};

} // namespace

static bool isStage(const SemanticAnalyzer &A, StageRule Stage) {
  // Slot 0 only keeps the indices aligned: Any is answered before the array is read. Geometry is 1
  // and so finds GS.
  static constexpr ShaderMode Modes[] = {ShaderMode::VS, ShaderMode::GS, ShaderMode::HS,
                                         ShaderMode::DS};
  return Stage == Any || A.program.shaderMode == Modes[Stage];
}

// Whatever is not Geometry or Hull reads as DS. Any does not get here, since it fits each mode and
// callers ask for a name only after a mismatch.
static const char *getStageName(StageRule Stage) {
  return Stage == Geometry ? "GS" : Stage == Hull ? "HS" : "DS";
}

/// Declarations of one stage hold in others, too, because the stage may be declared later.
static bool checkOnlyStage(SemanticAnalyzer &A, const AsmInstruction &Instruction,
                           StageRule Stage) {
  // The report is made only on a mismatch, and its result then decides whether the caller goes on
  // to declare the word.
  return isStage(A, Stage) ||
         A.report(DiagnosticKind::DclInstrIgnoredForSM, getInstructionRange(Instruction),
                  getName(Instruction), " is only used for ", getStageName(Stage), " shader mode");
}

// Looks up the rows of the directive, reads the operand as a number or keyword, and declares the
// word of the row that fits the stage.
bool checkWordDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                          const AsmInstruction &Instruction) {
  if (!checkDeclarationShape(A, Instruction, getName(Instruction)))
    return false;
  SmallVector<const WordDeclaration *, 2> Rows;
  for (const WordDeclaration &Row : Declarations)
    if (Instruction.is(Row.Name))
      Rows.push_back(&Row);
  // Rows.front() below needs a row, so a directive sent to this check must have an entry in
  // DeclaredWords.def.
  assert(!Rows.empty() && "Unhandled DCL instruction mnemonic");
  const WordDeclaration *Row = Rows.front();
  // A single row can be tested for its stage at once. With two rows the choice waits until the
  // operand has been read, so a bad operand is reported before a wrong stage.
  if (Rows.size() == 1 && !checkOnlyStage(A, Instruction, Row->Stage))
    return false;

  const AsmOperand &Operand = Instruction.operands.front();
  std::optional<uint32_t> Value = Row->Kind == ValueKind::None
                                      ? getUInt32Literal(Operand)
                                      : getKeywordValue(Operand, Row->Kind);
  // This directive differs only in its wording, which numbers the operand.
  if (!Value && Instruction.is(Directive::DCL_TESSELLATOR_DOMAIN))
    return A.error(Row->Error, Operand.location, "Operand 0 of ", getName(Instruction), Row->Text);
  if (!Value)
    return refuseOperand(A, Instruction, Row->Text, Row->Error);

  // The first row whose stage matches wins. With rows for Geometry and Domain and a current mode
  // of DS, the second one is taken.
  if (Rows.size() == 2) {
    auto *Fitting = find_if(Rows, [&](auto *Each) { return isStage(A, Each->Stage); });
    // Without a fitting row there is no word to write to, so the check ends here whatever report()
    // returns, unlike the case of a single row.
    if (Fitting == Rows.end())
      return A.report(DiagnosticKind::DclInstrIgnoredForSM, getInstructionRange(Instruction),
                      getName(Instruction),
                      " is ignored for the current shader mode (only supported for ",
                      getStageName(Rows[0]->Stage), " and ", getStageName(Rows[1]->Stage), ")");
    Row = *Fitting;
  }
  declareWord(A, Instruction, Row->Section, Row->Word, *Value);
  return true;
}

//===----------------------------------------------------------------------===//
// One word that takes an operand of its own kind
//===----------------------------------------------------------------------===//

bool checkConstantRamModeDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                     const AsmInstruction &Instruction) {
  if (!checkDeclarationShape(A, Instruction, getName(Instruction)))
    return false;
  std::optional<uint32_t> Mode = getDecimalUInt32(Instruction.operands.front());
  // Mode is tested for presence before it is dereferenced. The values 0 to 3 pass if written in
  // decimal; 4 and 0x1 are refused.
  if (!Mode || *Mode > 3)
    return refuseOperand(A, Instruction, " must be 0, 1, 2, or 3");
  declareWord(A, Instruction, SECT_SHADER_INFO, shader_info::ConstantRamMode, *Mode);
  return true;
}

bool checkTextureDatatypeDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                     const AsmInstruction &Instruction) {
  if (!checkDeclarationShape(A, Instruction, getName(Instruction)))
    return false;
  // Hex is allowed here, so 5 and 0x5 mean the same, while 6 is refused.
  std::optional<uint32_t> Datatype = getUInt32Literal(Instruction.operands.front());
  if (!Datatype || *Datatype > 5)
    return refuseOperand(A, Instruction,
                         " must be one of: 0 (F16), 1 (F32), 2 (U16), 3 (U32), 4 (I16), or 5 (I32)",
                         DiagnosticKind::IllegalInitalTexDataType);
  // The literal 5 is the index of the word in the section and has nothing to do with the upper
  // limit of the datatype.
  declareWord(A, Instruction, SECT_INITIAL_TEXTURES, 5, *Datatype);
  return true;
}

bool checkMaxTessFactorDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                   const AsmInstruction &Instruction) {
  if (!checkDeclarationShape(A, Instruction, getName(Instruction)) ||
      !checkOnlyStage(A, Instruction, Hull))
    return false;
  const auto *Immediate = Instruction.operands.front().getAs<AsmImmediate>();
  // The factor has to be a float literal: an integer such as 4 is held as int64_t and is refused,
  // as is a float of another precision. A null Factor covers all of these cases.
  const FloatBits *Factor = Immediate && Immediate->precision == Precision::Full
                                ? std::get_if<FloatBits>(&Immediate->value)
                                : nullptr;
  if (!Factor)
    return refuseOperand(A, Instruction, " must be full precision floating point value",
                         DiagnosticKind::IllegalMaxTessFactor);
  // The bits of the float are stored as they are, without conversion to an integer.
  declareWord(A, Instruction, SECT_HULL_STAGE, 0, uint32_t(Factor->bits));
  return true;
}

bool checkGroupDimensionsDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                     const AsmInstruction &Instruction) {
  if (!checkDeclarationShape(A, Instruction, getName(Instruction)))
    return false;
  const auto *Name = Instruction.operands.front().getAs<AsmName>();
  // Stays empty until a keyword matches. The optional is needed because 0 is a real result, the
  // one for LOCALSIZEDIM_3D, and must differ from no match.
  std::optional<uint32_t> Count;
  if (Name && Name->keyword == Keyword::LOCALSIZEDIM_1D)
    Count = 1;
  else if (Name && Name->keyword == Keyword::LOCALSIZEDIM_2D)
    Count = 2;
  else if (Name && Name->keyword == Keyword::LOCALSIZEDIM_3D)
    Count = 0;
  if (!Count)
    return refuseOperand(A, Instruction,
                         " must be one of LocalSizeDim_1D, LocalSizeDim_2D, or LocalSizeDim_3D");
  declareWord(A, Instruction, SECT_COMPUTE_STAGE, compute_stage::LocalDimensionCount, *Count);
  return true;
}

/// An address, or the label of an instruction.
bool checkAddressDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                             const AsmInstruction &Instruction) {
  if (!checkDeclarationShape(A, Instruction, getName(Instruction)))
    return false;
  const AsmOperand &Operand = Instruction.operands.front();
  bool IsStart = Instruction.is(Directive::DCL_PROGRAM_START);
  std::variant<uint32_t, std::string> Address;
  if (const auto *Label = Operand.getAs<AsmName>()) {
    // The use is registered with the place of the operand, and the name goes into the declared
    // word instead of a number. str() makes a copy that the entry owns.
    A.useLabel(Label->text, Operand.location);
    Address = Label->text.str();
  } else if (std::optional<uint32_t> Number = getUInt32Literal(Operand)) {
    Address = *Number;
  } else {
    return refuseOperand(A, Instruction,
                         IsStart ? " must be a 32-bit unsigned integer or label" : MustBeNumber);
  }
  if (IsStart) {
    declareWord(A, Instruction, SECT_SHADER_INFO, shader_info::ProgramStart, std::move(Address));
    return true;
  }
  // A directive other than DCL_PROGRAM_START fills two words: a flag set to 1 that says the offset
  // is present, and the offset itself.
  declareWord(A, Instruction, SECT_COMPUTE_STAGE, compute_stage::HasOffsetYield, 1u);
  declareWord(A, Instruction, SECT_COMPUTE_STAGE, compute_stage::OffsetYield, std::move(Address));
  return true;
}

//===----------------------------------------------------------------------===//
// Header
//===----------------------------------------------------------------------===//

bool checkHeaderDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                            const AsmInstruction &Instruction) {
  if (!checkDeclarationShape(A, Instruction, getName(Instruction)))
    return false;
  const AsmOperand &Operand = Instruction.operands.front();
  if (Instruction.is(Directive::DCL_SM)) {
    std::optional<uint32_t> Mode = getKeywordValue(Operand, ValueKind::ShaderMode);
    if (!Mode)
      return refuseOperand(A, Instruction, " must be a shader mode");
    // Stage tests of later declarations see this mode; a further DCL_SM replaces it.
    A.program.shaderMode = ShaderMode(*Mode);
  } else if (Instruction.is(Directive::DCL_ATTRIBUTES_ADDR)) {
    std::optional<uint32_t> Bits = getDecimalUInt32(Operand);
    // An empty optional equals neither number, so this also refuses operands that are not decimal
    // integers, such as 0x40.
    if (Bits != 32u && Bits != 64u)
      return refuseOperand(A, Instruction, " must be 32 or 64");
    // The flag is only ever switched on here: 64 followed by 32 leaves it set.
    A.program.attributes64BitAddress |= Bits == 64u;
  } else if (Instruction.is(Directive::DCL_ATTRIBUTES_UAV)) {
    const auto *Unit = Operand.getAs<AsmName>();
    if (!Unit || (Unit->keyword != Keyword::PIXEL && Unit->keyword != Keyword::BYTE))
      return refuseOperand(A, Instruction, " must be 'byte' or 'pixel' keyword");
    // As with the address size, one declaration of pixel is enough, and a later byte does not undo
    // it.
    A.program.uavAttributesPerPixel |= Unit->keyword == Keyword::PIXEL;
  } else {
    // Remaining directives of this check set the chip id. The test below asks for presence, so 0
    // is a valid id, and a refused operand leaves the field empty.
    A.program.chipId = getUInt32Literal(Operand);
    if (!A.program.chipId)
      return refuseOperand(A, Instruction, MustBeNumber);
  }
  return true;
}

bool checkOperandlessDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                 const AsmInstruction &Instruction) {
  const char *Name = getName(Instruction);
  if (!checkPlainStatement(A, Instruction, Name))
    return false;
  // checkPlainStatement is followed by a separate operand test, so that the error can point at the
  // first surplus operand.
  if (!Instruction.operands.empty())
    return A.error(DiagnosticKind::IncorrectOperandCount, Instruction.operands.front().location,
                   Name, " does not have any operands");
  // Must return before the assignment below, which is meant for the other directive and would
  // otherwise switch on the workaround.
  if (Instruction.is(Directive::DCL_CONST_NUM_IN_VECTOR))
    return A.report(DiagnosticKind::DeprecatedSyntax, getInstructionRange(Instruction),
                    "DCL instruction ", Name,
                    " has no effect but is supported for backwards compatibility");
  A.program.erratumWorkaround = true;
  return true;
}

//===----------------------------------------------------------------------===//
// Immediate constant buffer
//===----------------------------------------------------------------------===//

bool checkIcbDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                         const AsmInstruction &Instruction) {
  if (!checkDeclarationShape(A, Instruction, getName(Instruction)))
    return false;
  const auto *Literal = Instruction.operands.front().getAs<AsmIcbLiteral>();
  if (!Literal)
    return refuseOperand(A, Instruction, " must be a set of literal values");

  // Four elements of four bytes each. Three sets take 48 bytes, and the second starts at byte 16.
  constexpr size_t EntrySize = 16;
  std::vector<uint8_t> &Bytes = A.program.addedRecords.sections[SECT_IMM_CONST_BUF_TAB].bytes;
  // Bytes added by resize are zero, which pads short sets: in an empty section, the set {1, 2}
  // becomes the words 1, 2, 0, 0.
  Bytes.resize(Literal->sets.size() * EntrySize);
  for (size_t I = 0; I < Literal->sets.size(); ++I) {
    const AsmIcbSet &Set = Literal->sets[I];
    // Has to come before the writes. A fifth element would land in the next entry or, in the last
    // set, beyond the end of the buffer.
    if (Set.elements.size() > 4)
      return A.error(DiagnosticKind::IllegalOperand, Set.location,
                     "Immediate constant buffer entry ", I, " cannot have more than 4 elements");
    uint8_t *Place = Bytes.data() + I * EntrySize;
    for (const AsmIcbElement &Element : Set.elements) {
      std::optional<uint32_t> Word = getLiteralWord(Element.value);
      if (!Word)
        return A.error(DiagnosticKind::IllegalOperand, Element.location,
                       "Immediate constant buffer entry does not support special and named floats");
      // Writes little-endian on any host, so the bytes of the section do not depend on where the
      // assembler runs.
      support::endian::write32le(Place, *Word);
      Place += sizeof(uint32_t);
    }
  }
  return true;
}

// Takes the low 32 bits of an integer without a range or precision test, in contrast to
// getUInt32Literal. Negative values are thus usable: -1 gives 0xFFFFFFFF.
std::optional<uint32_t> getLiteralWord(const AsmImmediate &Immediate) {
  if (const auto *Decimal = std::get_if<int64_t>(&Immediate.value))
    return uint32_t(*Decimal);
  if (const auto *Hex = std::get_if<uint64_t>(&Immediate.value))
    return uint32_t(*Hex);
  if (const auto *Float = std::get_if<FloatBits>(&Immediate.value))
    return uint32_t(Float->bits);
  // Immediates held in another alternative have no word here; checkIcbDeclaration turns this into
  // its error about special and named floats.
  return std::nullopt;
}

} // namespace zgpu::assembly
