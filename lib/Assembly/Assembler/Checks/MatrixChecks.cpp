//===- MatrixChecks.cpp - Instructions of the matrix unit -----------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Checks one instruction of the matrix unit and fills its MatrixFields. Prefix flags and modifiers
// are read first and noted in the Has... members; then the modifiers that the architecture demands
// are looked for, and the operands come last. The attributes of the opcode hold the form, which
// sets the number and kind of operands, and the lists of architectures that accept each group of
// modifiers or flags. Errors end the check at once, so the fields are complete only when check()
// returns true. checkMatrixInstruction is the way in.
class MatrixCheck {
public:
  // The mnemonic and the attributes are looked up through Checked.opcode, so the opcode has to be
  // set before this runs. The arguments are held by reference and must outlive the checker.
  MatrixCheck(SemanticAnalyzer &A, CheckedInstruction &Checked, MatrixFields &Fields,
              const AsmInstruction &Instruction)
      : A(A), Checked(Checked), Fields(Fields), Instruction(Instruction),
        Operands(Instruction.operands), Mnemonic(getMnemonic(Checked.opcode)),
        Attributes(getInstructionDescriptor(Checked.opcode).get<MALUAttributes>()) {}

  // The order matters: checkRequired reads what checkModifiers noted, and checkOperands needs the
  // WMMA datatype from there to judge a (sat) flag.
  bool check() { return checkFlags() && checkModifiers() && checkRequired() && checkOperands(); }

private:
  bool checkFlags();
  bool checkModifiers();
  bool checkModifier(const AsmInstructionModifier &Modifier);
  bool checkShape(const AsmInstructionModifier &Modifier);
  bool checkWmmaDatatype(const AsmInstructionModifier &Modifier, uint32_t Datatype);
  bool checkRequired();
  bool checkOperands();
  bool checkDestinationFlags(const AsmOperand &Operand);
  bool checkGpr(MatrixOperand &Result, const AsmOperand &Operand, const std::string &Name,
                ArchitectureList LayoutArchitectures);
  bool checkMemory(MatrixOperand &Result, const AsmOperand &Operand, const char *Name);
  bool checkSourceMemory(MatrixOperand &Result, const AsmOperand &Operand, unsigned Number);

  bool allow(ArchitectureList Architectures, const AsmInstructionModifier &Modifier,
             const char *Text) {
    return A.errorUnlessSupported(Architectures, DiagnosticKind::IllegalModifier, Modifier.location,
                                  Mnemonic, " doesn't support matrix ", Text, " modifier");
  }
  bool once(bool &IsGiven, const AsmInstructionModifier &Modifier, const char *Name) {
    // std::exchange hands over the old value and leaves true behind, so the first modifier of a
    // group passes in false and the next one true.
    return checkSpecifiedOnce(A, std::exchange(IsGiven, true), DiagnosticKind::OverridingModifier,
                              Modifier.location, Name);
  }

  SemanticAnalyzer &A;
  CheckedInstruction &Checked;
  MatrixFields &Fields;
  const AsmInstruction &Instruction;
  ArrayRef<AsmOperand> Operands;
  const char *Mnemonic;
  const MALUAttributes &Attributes;
  // One for each group of modifiers and not for each modifier, so .u8 after .u16 counts as a
  // repeat. A checker serves a single instruction, so they are not reset.
  bool HasShape = false, HasLayout = false, HasDatatype = false, HasWmmaDatatype = false;
};

} // namespace

bool MatrixCheck::checkFlags() {
  // (ss) has its own field among the matrix fields; other flags take the path shared with other
  // instructions. The first flag that fails ends the loop.
  return all_of(Instruction.prefixes, [&](const AsmPrefix &Flag) {
    return Flag.kind == Prefix::SS ? setInstructionFlag(A, Fields.ss, Flag, "(ss)")
                                   : applyInstructionFlag(A, Checked, Flag);
  });
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

bool MatrixCheck::checkModifiers() {
  return all_of(Instruction.modifiers,
                [&](const AsmInstructionModifier &Modifier) { return checkModifier(Modifier); });
}

bool MatrixCheck::checkModifier(const AsmInstructionModifier &Modifier) {
  switch (Modifier.kind) {
  case Suffix::U8:
  case Suffix::U16:
  case Suffix::U32:
    // Support is tested before repetition, so on an architecture without the modifier even a
    // repeated one is reported as unsupported.
    if (!allow(Attributes.memoryDatatypeArchitectures, Modifier, "datatype") ||
        !once(HasDatatype, Modifier, "Matrix datatype modifier"))
      return false;
    // Stored as 0 for u8, 1 for u16 and 2 for u32.
    Fields.memoryDatatype = Modifier.kind == Suffix::U8 ? 0 : Modifier.kind == Suffix::U16 ? 1 : 2;
    return true;
  case Suffix::L:
  case Suffix::F:
    if (!allow(Attributes.layoutArchitectures, Modifier, "layout") ||
        !once(HasLayout, Modifier, "Matrix layout modifier"))
      return false;
    Fields.folded = Modifier.kind == Suffix::F;
    return true;
  // These are datatypes elsewhere, so they get a message that names the three allowed here instead
  // of the general one below.
  case Suffix::B16:
  case Suffix::B32:
  case Suffix::I16:
  case Suffix::I32:
  case Suffix::F16:
  case Suffix::F32:
  case Suffix::S16:
  case Suffix::S32:
  case Suffix::S64:
  case Suffix::U64:
  case Suffix::S8:
    return A.error(DiagnosticKind::IllegalMatrixMemType, Modifier.location,
                   "Only u8, u16, and u32 are allowed as matrix datatype modifiers");
  case Suffix::MATRIX_SHAPE:
    return checkShape(Modifier);
  default:
    // The suffix table tells whether a modifier is a WMMA datatype and gives its code; a suffix
    // without a code is not a matrix modifier.
    if (std::optional<uint32_t> Datatype = SuffixTable[unsigned(Modifier.kind)].wmmaDatatype)
      return checkWmmaDatatype(Modifier, *Datatype);
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not support given modifier");
  }
}

bool MatrixCheck::checkShape(const AsmInstructionModifier &Modifier) {
  if (!allow(Attributes.shapeArchitectures, Modifier, "shape") ||
      !once(HasShape, Modifier, "Matrix shape modifier"))
    return false;
  auto SetSize = [&](MatrixSize &Size, uint64_t Value, const char *Name) {
    // Any value other than 16 or 32 is stored as Size64, but the test below then fails unless it
    // really is 64.
    Size = Value == 16 ? MatrixSize::Size16 : Value == 32 ? MatrixSize::Size32 : MatrixSize::Size64;
    return Value == 16 || Value == 32 || Value == 64 ||
           A.error(DiagnosticKind::IllegalMatrixShape, Modifier.location, Name,
                   " component of matrix shape modifier must be one of 16, 32, or 64");
  };
  // The first number of the modifier is M and the second is N, so a shape of 64 by 32 gives Size64
  // for M and Size32 for N. N is not looked at when M fails.
  return SetSize(Fields.shapeM, Modifier.value, "M") &&
         SetSize(Fields.shapeN, Modifier.second, "N");
}

bool MatrixCheck::checkWmmaDatatype(const AsmInstructionModifier &Modifier, uint32_t Datatype) {
  if (!allow(Attributes.wmmaDatatypeArchitectures, Modifier, "WMMA datatype") ||
      !once(HasWmmaDatatype, Modifier, "WMMA datatype modifier"))
    return false;
  Fields.wmmaDatatype = Datatype;
  // Codes from 4 on are the two f8 datatypes, which need a later architecture than the rest; lower
  // codes pass here without a further test.
  const bool IsFloat8 = Datatype >= 4;
  return !IsFloat8 || A.errorUnlessSupported(
                          SinceQuail, DiagnosticKind::IllegalWMMADataTypeMod, Modifier.location,
                          "f8e5m2 and f2e4m3 are not supported WMMA data type modifiers");
}

/// Where a modifier is accepted it is required too.
bool MatrixCheck::checkRequired() {
  auto Require = [&](ArchitectureList Architectures, bool IsGiven, DiagnosticKind Kind,
                     const char *Text) {
    // Outside the listed architectures a missing modifier is right, since checkModifier has
    // refused it there if it was given.
    return IsGiven || !A.isSupported(Architectures) ||
           A.error(Kind, getInstructionRange(Instruction), Mnemonic, " requires a matrix ", Text);
  };
  return Require(Attributes.shapeArchitectures, HasShape, DiagnosticKind::MissingMatrixShapeMod,
                 "shape modifier") &&
         Require(Attributes.layoutArchitectures, HasLayout, DiagnosticKind::MissingMatrixLayoutMod,
                 "layout modifier (.linear or .tiled)") &&
         Require(Attributes.memoryDatatypeArchitectures, HasDatatype,
                 DiagnosticKind::MissingMatrixMemTypeMod, "memory datatype modifier") &&
         Require(Attributes.wmmaDatatypeArchitectures, HasWmmaDatatype,
                 DiagnosticKind::MissingMatrixWMMATypeMod, "WMMA datatype modifier");
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool MatrixCheck::checkOperands() {
  // The destination counts as an operand: accumulating takes two factors and an addend besides it,
  // multiplying only the factors, and the remaining forms a single source.
  const unsigned Expected = Attributes.form == MALUForm::MatrixMultiplyAccumulate ? 4
                            : Attributes.form == MALUForm::MatrixMultiply         ? 3
                                                                                  : 2;
  // Everything below indexes Operands by position, so the count has to be settled first.
  if (Operands.size() != Expected)
    return A.error(DiagnosticKind::IncorrectOperandCount, Instruction.location, Mnemonic,
                   " expects ", Expected, " operands but ", Operands.size(), " were provided");

  auto CheckSource = [&](MatrixOperand &Result, unsigned Number) {
    // Source 0 is operand 1, because the destination comes first. The name ends in "of " since
    // checkGpr puts the mnemonic right after it.
    return checkGpr(Result, Operands[Number + 1], formatMessage("Source ", Number, " of "),
                    Attributes.layoutOrderArchitectures);
  };
  // A load goes from the unit's memory to a GPR. The other forms go the opposite way round, with
  // the destination in memory and their factors in GPRs.
  if (Attributes.form == MALUForm::LoadMatrix)
    return checkGpr(Fields.dst, Operands[0], "Destination of ", Nowhere) &&
           checkSourceMemory(Fields.src0, Operands[1], 0);
  if (!checkDestinationFlags(Operands[0]) || !checkMemory(Fields.dst, Operands[0], "Destination") ||
      !CheckSource(Fields.src0, 0))
    return false;
  // src1 is created only for forms that have a second factor and stays empty otherwise.
  if (Expected > 2 && !CheckSource(Fields.src1.emplace(), 1))
    return false;
  if (Expected < 4)
    return true;
  // checkMemory fills a whole MatrixOperand, but the addend can only be in the unit's memory, so
  // just its index is kept.
  MatrixOperand Added;
  if (!checkSourceMemory(Added, Operands[3], 2))
    return false;
  Fields.src2 = Added.number;
  return true;
}

/// Of a destination in the unit's memory.
bool MatrixCheck::checkDestinationFlags(const AsmOperand &Operand) {
  constexpr uint32_t U8U32 = 2, S8S32 = 3;
  for (const AsmOperandModifier &Flag : Operand.modifiers) {
    auto Refuse = [&](const char *Text) {
      return A.error(DiagnosticKind::IllegalDestinationFlag, Flag.location, Mnemonic, Text);
    };
    // Tested inside the loop, so a destination without flags passes on every architecture.
    if (!A.isSupported(Attributes.destinationFlagArchitectures))
      return A.error(DiagnosticKind::IllegalDestinationFlag, Flag.location, "Destination of ",
                     Mnemonic, " does not support any flags");
    if (Flag.kind != OperandFlag::SAT)
      return Refuse(" does not support given destination flag");
    if (!checkSpecifiedOnce(A, Fields.saturate, DiagnosticKind::OverridingDestinationFlag,
                            Flag.location, "(sat)", " destination flag"))
      return false;
    // The datatype comes from the modifiers, which were read before the operands. An instruction
    // whose datatype is neither of the two cannot saturate.
    if (Fields.wmmaDatatype != U8U32 && Fields.wmmaDatatype != S8S32)
      return Refuse(" only supports (sat) destination flag when the WMMA datatype is u8u32 or "
                    "s8s32");
    Fields.saturate = true;
  }
  return true;
}

/// Layout flags are accepted, and required, on the architectures given.
bool MatrixCheck::checkGpr(MatrixOperand &Result, const AsmOperand &Operand,
                           const std::string &Name, ArchitectureList LayoutArchitectures) {
  // Order and folding are separate groups: a source may need one flag of each, while two from the
  // same group are a repeat.
  bool HasOrder = false, HasFolding = false;
  for (const AsmOperandModifier &Flag : Operand.modifiers) {
    const bool IsOrder = Flag.kind == OperandFlag::RMAJOR || Flag.kind == OperandFlag::CMAJOR;
    if (!IsOrder && Flag.kind != OperandFlag::LINEAR && Flag.kind != OperandFlag::FOLDED)
      return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location, Name, Mnemonic,
                     " does not support given operand flag");
    if (!IsOrder &&
        !A.errorUnlessSupported(LayoutArchitectures, DiagnosticKind::IllegalMatrixLayoutFlag,
                                Operand.location, Name, Mnemonic,
                                " doesn't support layout flags (linear)/(folded)"))
      return false;
    // The conditional picks one of the two variables itself and not a copy, so the exchange marks
    // the group that this flag belongs to.
    if (!checkSpecifiedOnce(A, std::exchange(IsOrder ? HasOrder : HasFolding, true),
                            DiagnosticKind::OverridingFlag, Flag.location,
                            IsOrder ? "Matrix layout order" : "Matrix layout", " flag"))
      return false;
    if (IsOrder)
      Result.columnMajor = Flag.kind == OperandFlag::CMAJOR;
    else
      Result.folded = Flag.kind == OperandFlag::FOLDED;
  }
  // The order flag is required on every architecture, the layout flag only where the list allows
  // it. Both tests wait until all flags were read, so the flags may come in either order.
  if (!HasOrder)
    return A.error(DiagnosticKind::MissingMatrixLayoutOrderFlag, Operand.location, Name, Mnemonic,
                   " requires a matrix layout order flag to be specified (one of (rmajor) or "
                   "(cmajor))");
  if (!HasFolding && A.isSupported(LayoutArchitectures))
    return A.error(DiagnosticKind::MissingMatrixLayoutFlag, Operand.location, Name, Mnemonic,
                   " requires a matrix layout flag to be specified (one of (linear) or (tiled))");

  const auto *Register = Operand.getAs<AsmRegister>();
  RegisterRef Gpr;
  // An operand that is no register skips the resolving and is refused by the next test, which
  // looks at the null pointer before it reads the kind.
  if (Register && !resolveRegisterOperand(A, Gpr, *Register, Operand.location))
    return false;
  // Both the written kind and the resolved file have to fit. The kind keeps out half registers,
  // the file an r register that does not resolve to a GPR.
  if (!Register || Register->kind != RegisterKind::R || Gpr.file != RegisterFile::GPR)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Name, Mnemonic,
                   " must be a full GPR");
  // Set here and not in checkMemory; this is what tells a register number from a memory index in
  // the shared number field.
  Result.isGpr = true;
  Result.number = Gpr.number;
  return trackRegisterFootprint(A, Gpr, Precision::Full, Operand.location);
}

bool MatrixCheck::checkSourceMemory(MatrixOperand &Result, const AsmOperand &Operand,
                                    unsigned Number) {
  // Kept in a local variable because checkMemory takes a plain pointer, which has to stay valid
  // through the call. It has no "of ", as checkMemory adds that itself.
  std::string Name = formatMessage("Source ", Number);
  return checkOperandHasNoFlags(A, Operand, Mnemonic, Name) &&
         checkMemory(Result, Operand, Name.c_str());
}

/// m[5]
bool MatrixCheck::checkMemory(MatrixOperand &Result, const AsmOperand &Operand, const char *Name) {
  constexpr int64_t Highest = 255;
  const auto *Address = Operand.getAs<AsmMemoryAddress>();
  // An address without any kind is refused here too, since an empty kind is not equal to M.
  if (!Address || Address->kind != RegisterKind::M)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Name, " of ", Mnemonic,
                   " must be MALU memory (e.g. m[0])");
  // Only a plain index is possible, so each other part of an address is turned down with its own
  // message before the index is read.
  if (Address->base)
    return A.error(DiagnosticKind::IllegalBaseRegister, Address->base->location,
                   "MALU memory access cannot have a base register (only an integer index; e.g. "
                   "m[0])");
  if (Address->offsetRegister)
    return A.error(DiagnosticKind::IllegalOffsetRegister, Address->offsetRegister->location,
                   "MALU memory access cannot have an offset register (only an integer index; "
                   "e.g. m[0])");
  if (Address->shift)
    return A.error(DiagnosticKind::UnsupportedMemoryOperand, Address->shift->location,
                   "MALU memory access cannot have an offset shift (only an integer index; e.g. "
                   "m[0])");
  if (!Address->offset)
    return A.error(DiagnosticKind::IllegalMatrixMemOperand, Operand.location,
                   "MALU memory access must have an integer index (e.g. m[0])");
  // The number is cut to 32 bits, but the range test uses the signed original, so -1 is refused as
  // it stands. Indexes 0 and 255 both pass.
  Result.number = uint32_t(Address->offset->value);
  return (0 <= Address->offset->value && Address->offset->value <= Highest) ||
         A.error(DiagnosticKind::OutOfRangeMemoryIndex, Operand.location,
                 "Index into MALU memory must be in the range [0, 255]");
}

bool checkMatrixInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                            const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<MatrixFields>(A, Checked, Instruction);
  // The checker exists only for this call and writes its results through Fields.
  return Fields && MatrixCheck(A, Checked, *Fields, Instruction).check();
}

} // namespace zgpu::assembly
