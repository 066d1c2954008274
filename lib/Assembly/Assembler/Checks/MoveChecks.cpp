//===- MoveChecks.cpp - Moves and conversions -----------------------------===//

#include "Assembly/Assembler/Checks/AluFlags.h"
#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/MemoryOperands.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

// The default makes every other type half precision, the 8-bit types included. A new type of full
// precision must be listed here, or its operands would be measured as half registers.
static Precision getDatatypePrecision(Datatype Type) {
  switch (Type) {
  case Datatype::F32:
  case Datatype::U32:
  case Datatype::S8_32:
  case Datatype::S32:
    return Precision::Full;
  default:
    return Precision::Half;
  }
}

/// The same type in the other precision.
static std::optional<Datatype> getOtherPrecisionType(Datatype Type) {
  // Each row holds the half type first and the full type second, and the lookup goes both ways:
  // F16 gives F32 and F32 gives F16. Types without a row, such as U8, give nullopt, which compares
  // unequal to any datatype in checkMovs.
  static constexpr Datatype Twins[][2] = {{Datatype::F16, Datatype::F32},
                                          {Datatype::U16, Datatype::U32},
                                          {Datatype::S16, Datatype::S32},
                                          {Datatype::S8_16, Datatype::S8_32}};
  for (auto &[Half, Full] : Twins) {
    if (Type == Half)
      return Full;
    if (Type == Full)
      return Half;
  }
  return std::nullopt;
}

namespace {

// Checks one instruction and fills in its MovFields on the way. An object is good for one call of
// checkMove, checkMovs or checkShuffle, because the destinations are appended to Fields and the
// flags found so far are kept there. The steps hand each other results through Fields, so their
// order matters.
class MoveCheck {
public:
  MoveCheck(SemanticAnalyzer &A, CheckedInstruction &Checked, MovFields &Fields,
            const AsmInstruction &Instruction)
      : A(A), Checked(Checked), Fields(Fields), Instruction(Instruction),
        Operands(Instruction.operands), Mnemonic(getMnemonic(Checked.opcode)),
        Attributes(getInstructionDescriptor(Checked.opcode).get<MOVAttributes>()) {}

  /// Moves of one register or value.
  bool checkMove();
  /// swz, gat and sct
  bool checkShuffle();
  bool checkMovs();

private:
  bool checkFlags();
  bool checkDatatypes();
  bool checkMaskWidth(const AsmInstructionModifier &Modifier);
  bool checkSourceDatatype(const AsmInstructionModifier &Modifier);
  bool checkDatatypePair(const AsmInstructionModifier &Modifier);
  bool completeDatatypes();

  bool checkOperandCount();
  bool checkDestination(const AsmOperand &Operand);
  bool checkDestinationFlag(const AsmOperandModifier &Flag);
  bool checkDestinationPrecision(const AsmOperand &Operand, RegisterKind Kind);
  bool checkRelativeDestination(const AsmRelativeAddress &Address, const AsmOperand &Operand);
  bool checkDestinationFile(const AsmOperand &Operand);

  bool checkSource(const AsmOperand &Operand);
  bool checkSourceFlags(const AsmOperand &Operand);
  bool checkSourcePrecision(const AsmOperand &Operand, std::optional<Precision> Given);
  bool checkImmediate(const AsmOperand &Operand, const AsmImmediate &Immediate);
  template <typename T>
  bool checkInteger(const AsmOperand &Operand, const AsmImmediate &Immediate, T Value);
  template <typename T> bool checkWidth(const AsmOperand &Operand, T Value);
  bool checkNamedFloat(const AsmOperand &Operand, const AsmImmediate &Immediate);

  bool checkRangeBound(std::optional<uint32_t> &Bound, const AsmOperand &Operand);
  bool checkLaneId(const AsmOperand &Operand);
  bool trackFootprint();
  bool checkShuffleOperand(RegisterRef &Register, const AsmOperand &Operand, Datatype Type,
                           uint32_t AdditionalComponents);

  // Every wrong count is reported at the range of the whole instruction with the mnemonic in
  // front, so the texts passed in must begin with a space.
  template <typename... Pieces> bool countError(const Pieces &...Texts) {
    return A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction),
                   Mnemonic, Texts...);
  }

  SemanticAnalyzer &A;
  CheckedInstruction &Checked;
  MovFields &Fields;
  const AsmInstruction &Instruction;
  // A view of the instruction's operands, not a copy; the instruction must outlive this object.
  ArrayRef<AsmOperand> Operands;
  const char *Mnemonic;
  const MOVAttributes &Attributes;

  // Kept apart from Fields so that completeDatatypes can tell a type that was written from one
  // that the mnemonic implies.
  std::optional<Datatype> SourceType, DestinationType; ///< as far as they are written
  // Where the last datatype modifier stands, for errors that concern the two types together and
  // are found after the modifiers have been read.
  SourceLocation DatatypeLocation;
};

} // namespace

bool MoveCheck::checkMove() {
  // The order is needed. The flags give the repeat count, which the source's (r) flag and the
  // footprint use; the datatypes give the precision that the operands are held to; and the operand
  // count must be right before Operands is indexed, here and below.
  if (!checkFlags() || !checkDatatypes() || !checkOperandCount() || !checkDestination(Operands[0]))
    return false;
  if (Attributes.destinationOnly)
    return true;
  if (!checkSource(Operands[1]))
    return false;
  // The count check has made sure of four operands where the instruction has bounds, so indexes 2
  // and 3 exist.
  if (Attributes.hasRangeBounds && (!checkRangeBound(Fields.lowerBound, Operands[2]) ||
                                    !checkRangeBound(Fields.upperBound, Operands[3])))
    return false;
  // The lane ID may be left out, so its presence shows only in the number of operands.
  if (Attributes.allowsLaneId && Operands.size() == 3 && !checkLaneId(Operands[2]))
    return false;
  return trackFootprint();
}

//===----------------------------------------------------------------------===//
// Flags and datatypes
//===----------------------------------------------------------------------===//

bool MoveCheck::checkFlags() {
  for (const AsmPrefix &Flag : Instruction.prefixes) {
    bool IsFine = true;
    switch (Flag.kind) {
    case Prefix::SS:
      // Flags that have a field in MovFields are handled in this switch. All others go to
      // applyInstructionFlag, which works on the instruction as a whole.
      IsFine = setInstructionFlag(A, Fields.ss, Flag, "(ss)");
      break;
    case Prefix::UL:
      IsFine = setInstructionFlag(A, Fields.ul, Flag, "(ul)");
      break;
    case Prefix::RPT:
    case Prefix::RPT1:
    case Prefix::RPT2:
    case Prefix::RPT3:
      // The spelling of the flag is judged before the question whether this instruction may repeat
      // at all.
      if (!checkOldRepeatFlag(A, Flag))
        return false;
      if (!Attributes.allowsRepeat)
        return A.error(DiagnosticKind::IllegalRepeat, Flag.location, Mnemonic,
                       " does not support (rpt*) flags");
      // The count doubles as the mark that a repeat flag was seen: a count other than zero means
      // that one came before.
      IsFine = checkSpecifiedOnce(A, Fields.repeatCount, DiagnosticKind::OverridingFlag,
                                  Flag.location, "(rpt*)", " flag");
      // The prefix table gives the count for each spelling, so the four cases need no code of
      // their own.
      Fields.repeatCount = PrefixTable[unsigned(Flag.kind)].repeatCount;
      break;
    default:
      IsFine = applyInstructionFlag(A, Checked, Flag);
    }
    if (!IsFine)
      return false;
  }
  return true;
}

bool MoveCheck::checkDatatypes() {
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers) {
    bool IsFine;
    // The suffix table sorts the modifiers into classes, and its value column is read according to
    // the class: as a width for a mask width, as a Datatype for the other two.
    switch (SuffixTable[unsigned(Modifier.kind)].kind) {
    case SuffixKind::MaskWidth:
      IsFine = checkMaskWidth(Modifier);
      break;
    case SuffixKind::Datatype:
      IsFine = checkSourceDatatype(Modifier);
      break;
    case SuffixKind::DatatypePair:
      IsFine = checkDatatypePair(Modifier);
      break;
    default:
      IsFine = A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                       " does not support given modifier");
    }
    if (!IsFine)
      return false;
  }
  // What is missing can be told only after the last modifier, so defaults and required modifiers
  // wait until here.
  return completeDatatypes();
}

bool MoveCheck::checkMaskWidth(const AsmInstructionModifier &Modifier) {
  if (!Attributes.requiresMaskWidth)
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not support mask width modifiers");
  if (!checkSpecifiedOnce(A, Fields.maskWidth.has_value(), DiagnosticKind::OverridingModifier,
                          Modifier.location, "Mask width"))
    return false;
  // The table's value is the width itself and needs no conversion.
  Fields.maskWidth = SuffixTable[unsigned(Modifier.kind)].value;
  return true;
}

bool MoveCheck::checkSourceDatatype(const AsmInstructionModifier &Modifier) {
  auto Type = Datatype(SuffixTable[unsigned(Modifier.kind)].value);
  // A type that the architecture or the instruction doesn't have is refused before the test for a
  // second one, so the first complaint is about the type itself.
  if (!A.errorUnlessSupported(Attributes.sourceDatatypeArchitectures.get(Type),
                              DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                              " does not support source datatype") ||
      !checkSpecifiedOnce(A, SourceType.has_value(), DiagnosticKind::OverridingModifier,
                          Modifier.location, "Source data type"))
    return false;
  // A single datatype names the source only. DestinationType stays empty and must come from the
  // mnemonic's defaults in completeDatatypes.
  SourceType = Type;
  DatatypeLocation = Modifier.location;
  return true;
}

bool MoveCheck::checkDatatypePair(const AsmInstructionModifier &Modifier) {
  if (!Attributes.allowsDatatypePair)
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not have source and destination datatypes");
  // A pair written over the mnemonic's defaults is reported, but if A.report lets the check go on,
  // the written pair is what counts.
  if (Attributes.defaultDatatypes &&
      !A.report(DiagnosticKind::OverridingModifier, Modifier.location,
                "Source and destination datatype modifier overrides defaults for ", Mnemonic))
    return false;
  // SourceType is set by a single datatype as well as by a pair, so testing it alone finds both
  // kinds of repetition. When the check goes on, the later pair replaces what was there.
  if (SourceType && !A.report(DiagnosticKind::OverridingModifier, Modifier.location,
                              "Source and destination data types should only be specified once"))
    return false;
  const SuffixEntry &Pair = SuffixTable[unsigned(Modifier.kind)];
  SourceType = Datatype(Pair.value);
  DestinationType = Datatype(Pair.second);
  DatatypeLocation = Modifier.location;
  return true;
}

/// Every move needs both types: from the text or as the mnemonic implies them.
bool MoveCheck::completeDatatypes() {
  // Both types are present only when a pair was written, as a single datatype sets just the
  // source. The rules on conversions therefore apply to written pairs and not to the defaults.
  if (SourceType && DestinationType) {
    const char *Text = " does not support type conversions";
    if (*SourceType == Datatype::U8 || *SourceType == Datatype::S8) // no move reads these
      return A.error(DiagnosticKind::UnsupportedConversion, DatatypeLocation, Mnemonic, Text);
    // Under the SameType rule, a pair such as F32 to F32 passes, while F16 to F32 is reported.
    if (Attributes.conversionRule == ConversionRule::SameType && *SourceType != *DestinationType &&
        !A.report(DiagnosticKind::UnsupportedConversion, DatatypeLocation, Mnemonic, Text))
      return false;
  } else if (Attributes.defaultDatatypes) {
    // The source may have been written as a single datatype, which then goes before the default.
    // The destination can't have been written alone, so it is taken from the defaults.
    SourceType = SourceType.value_or(Attributes.defaultDatatypes->source);
    DestinationType = Attributes.defaultDatatypes->destination;
  } else {
    return A.error(DiagnosticKind::MissingDataTypeModifier, getInstructionRange(Instruction),
                   Mnemonic, " requires source and destination data types to be specified");
  }
  // From here on the two types in Fields are valid, and every check of an operand's precision or
  // width reads them from there.
  Fields.sourceDatatype = *SourceType;
  Fields.destinationDatatype = *DestinationType;
  return !Attributes.requiresMaskWidth || Fields.maskWidth ||
         A.error(DiagnosticKind::MissingMaskWidthModifier, getInstructionRange(Instruction),
                 Mnemonic, " requires a mask width modifier to be specified");
}

// Makes indexing the operands possible for the code in checkMove. The attributes are tested in
// order and the first that applies decides, so an instruction with range bounds has exactly four
// operands whatever the later attributes say.
bool MoveCheck::checkOperandCount() {
  size_t Count = Operands.size();
  if (Attributes.destinationOnly)
    return Count == 1 || countError(" expects 1 operand but ", Count, " were provided");
  if (Attributes.hasRangeBounds)
    return Count == 4 || countError(" expects 4 operands but ", Count,
                                    " were provided (expecting one destination, one source, a "
                                    "lower bound, and an upper bound)");
  if (Attributes.allowsLaneId)
    return Count == 2 || Count == 3 ||
           countError(" expects 2 or 3 operands but", Count, " were provided");
  return Count == 2 || countError(" expects 2 operands but ", Count,
                                  " were provided (expecting one destination and one source)");
}

//===----------------------------------------------------------------------===//
// Destination
//===----------------------------------------------------------------------===//

bool MoveCheck::checkDestinationFlag(const AsmOperandModifier &Flag) {
  // Set by each of the three rounding cases. The other cases return from within the switch, so
  // Mode has a value wherever it is read below.
  RoundingMode Mode;
  switch (Flag.kind) {
  case OperandFlag::SAT:
    if (!checkSpecifiedOnce(A, Fields.saturate, DiagnosticKind::OverridingDestinationFlag,
                            Flag.location, "(sat)", " destination flag"))
      return false;
    Fields.saturate = true;
    return Attributes.allowsSaturate || A.error(DiagnosticKind::IllegalDestinationFlag,
                                                Flag.location, Mnemonic, " does not support (sat)");
  case OperandFlag::EVEN:
    Mode = RoundingMode::Even;
    break;
  case OperandFlag::POS_INFINITY:
    Mode = RoundingMode::PositiveInfinity;
    break;
  case OperandFlag::NEG_INFINITY:
    Mode = RoundingMode::NegativeInfinity;
    break;
  default:
    return A.error(DiagnosticKind::IllegalDestinationFlag, Flag.location,
                   "MOVE instructions only support (sat), (even), (pos_infinity), and "
                   "(neg_infinity) destination flags");
  }
  // None means that no rounding mode was given yet. Two different modes and the same mode twice
  // are therefore treated alike.
  if (!checkSpecifiedOnce(A, Fields.roundingMode != RoundingMode::None,
                          DiagnosticKind::OverridingDestinationFlag, Flag.location, "Rounding mode",
                          " destination flag"))
    return false;
  Fields.roundingMode = Mode;
  return Attributes.allowsRounding || A.error(DiagnosticKind::IllegalDestinationFlag, Flag.location,
                                              Mnemonic, " does not support rounding flag");
}

bool MoveCheck::checkDestination(const AsmOperand &Operand) {
  for (const AsmOperandModifier &Flag : Operand.modifiers)
    if (!checkDestinationFlag(Flag))
      return false;

  // The flags above are kept in Fields itself, but the register goes into a new entry, which
  // checkRelativeDestination and checkDestinationFile read as the front one. The list must be
  // empty before this line.
  RegisterRef &Destination = Fields.destinations.emplace_back();
  // Named registers are tried first and skip the test of precision. Whether the register is right
  // for this instruction is left to checkDestinationFile at the end, as for all other
  // destinations.
  if (std::optional<RegisterRef> Named = getNamedRegister(Operand)) {
    Destination = *Named;
  } else if (const auto *Register = Operand.getAs<AsmRegister>()) {
    // Where only one register is right, a wrong precision says too little.
    bool IsFixed = Attributes.a0Destination || Attributes.a1Destination ||
                   Attributes.pcRegDestination || Attributes.dr63Destination;
    // The address registers and dr63 aren't held to the datatype's precision, nor is any
    // destination of an instruction that takes just one register. If the register is the wrong
    // one, checkDestinationFile says which is expected.
    bool HasPrecision =
        !IsFixed && Register->kind != RegisterKind::A && Register->kind != RegisterKind::DR;
    if ((HasPrecision && !checkDestinationPrecision(Operand, Register->kind)) ||
        !resolveRegisterOperand(A, Destination, *Register, Operand.location))
      return false;
  } else if (const auto *Relative = Operand.getAs<AsmRelativeAddress>()) {
    if (!checkRelativeDestination(*Relative, Operand))
      return false;
  } else {
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, "Destination of ",
                   Mnemonic, " must be a register");
  }
  return checkDestinationFile(Operand);
}

bool MoveCheck::checkDestinationPrecision(const AsmOperand &Operand, RegisterKind Kind) {
  // Relies on completeDatatypes having set the destination's type: F32 asks for a full register,
  // F16 for a half one.
  Precision Needed = getDatatypePrecision(Fields.destinationDatatype);
  return getKindInfo(Kind).precision == Needed ||
         A.report(DiagnosticKind::UnexpectedOperandPrecision, Operand.location, "Destination of ",
                  Mnemonic, " must be ", getPrecisionName(Needed), " precision");
}

/// The word has eight bits for the distance from a0. Since Oriole one distance means a0 itself.
bool MoveCheck::checkRelativeDestination(const AsmRelativeAddress &Address,
                                         const AsmOperand &Operand) {
  RegisterRef &Destination = Fields.destinations.front();
  if (!checkDestinationPrecision(Operand, Address.kind) ||
      !checkRelativeAddressing(A, Destination, Address, Operand.location))
    return false;
  if (Destination.file != RegisterFile::GPR)
    return A.error(DiagnosticKind::IllegalDestination, Operand.location,
                   "Relatively addressed destination must be a GPR");

  constexpr uint32_t CodeOfA0 = 244;
  // The resolved number is the distance from a0 here and not a register's index. It is read back
  // as signed because a distance may be negative.
  int32_t Offset = Destination.number;
  // Needs a test of its own because 244 lies within [0, 255] and would pass the range test that
  // follows.
  if (A.isSince(Oriole) && Offset == CodeOfA0)
    return A.error(DiagnosticKind::IllegalRelativeOffset, Address.offset->location,
                   "The offset of a relatively addressed destination cannot be 244 on Oriole and "
                   "later");
  // The same eight bits are unsigned since Loon and signed before. A distance of 200 fits only the
  // first reading and -5 only the second, since a negative number taken as unsigned is far above
  // 255.
  bool Fits = A.isSince(Loon) ? isUInt<8>(Destination.number) : isInt<8>(Offset);
  return Fits || A.error(DiagnosticKind::IllegalRelativeOffset, Address.offset->location,
                         "The offset of a relatively addressed destination must be in the range ",
                         A.isSince(Loon) ? "[0, 255]" : "[-128, 127]");
}

bool MoveCheck::checkDestinationFile(const AsmOperand &Operand) {
  const RegisterRef &Destination = Fields.destinations.front();
  // File and number must both match: the number alone would also accept another file's register 0
  // or 1, and the file alone would take a1 for a0.
  auto IsAddress = [&](uint32_t Number) {
    return Destination.file == RegisterFile::Address && Destination.number == Number;
  };
  auto Require = [&](bool IsRight, const char *Text) {
    return IsRight || A.error(DiagnosticKind::IllegalDestination, Operand.location,
                              "Destination of ", Mnemonic, Text);
  };
  // The attributes for one kind of destination are tested in turn and the first that is set
  // decides. Only a move with none of them reaches the general rule at the end.
  if (Attributes.uGprDestination)
    return Require(Destination.file == RegisterFile::UniformGPR, " must be a uGPR");
  if (Attributes.pcRegDestination)
    return Require(Destination.file == RegisterFile::FunctionPointer, " must be PCReg");
  if (Attributes.dr63Destination)
    return Require(Destination.file == RegisterFile::Dummy, " must be dr63.x");
  if (Attributes.a0Destination)
    return Require(IsAddress(0), " must be a0");
  if (Attributes.a1Destination)
    return Require(IsAddress(1), " must be a1");
  // The general rule. Special registers such as a0 are refused here, so an instruction that writes
  // one needs its attribute set.
  return Require(Destination.file == RegisterFile::GPR ||
                     Destination.file == RegisterFile::UniformGPR ||
                     Destination.file == RegisterFile::Mbreg,
                 " must be a GPR, uGPR, or mbreg");
}

//===----------------------------------------------------------------------===//
// Source
//===----------------------------------------------------------------------===//

bool MoveCheck::checkSourceFlags(const AsmOperand &Operand) {
  // Lives for this one operand and is handed to checkRepeatSourceFlag with each (r). That call
  // also gets the repeat count, which is why the instruction's flags must have been read before
  // its source.
  bool HasRepeatFlag = false;
  for (const AsmOperandModifier &Flag : Operand.modifiers) {
    bool IsFine;
    // Once (last) has been accepted, the left side is true and a further (last) changes nothing.
    if (Flag.kind == OperandFlag::LAST)
      IsFine = Fields.last || checkLastSourceFlag(A, Fields.last, Operand, Flag.location);
    else if (Flag.kind == OperandFlag::R)
      IsFine = checkRepeatSourceFlag(A, HasRepeatFlag, Fields.sourceRepeat, Fields.repeatCount,
                                     Flag.location, "(r) source flag");
    else
      IsFine = A.error(DiagnosticKind::IllegalSourceFlag, Flag.location,
                       "MOVE source 0 only supports (r) and (last) flags");
    if (!IsFine)
      return false;
  }
  return true;
}

/// Registers that have no precision are refused as what they are.
bool MoveCheck::checkSourcePrecision(const AsmOperand &Operand, std::optional<Precision> Given) {
  // Takes the precision as an optional because the callers pass on what the register kind or the
  // immediate says, and some kinds say nothing.
  Precision Needed = getDatatypePrecision(Fields.sourceDatatype);
  return !Given || Given == Needed ||
         A.report(DiagnosticKind::UnexpectedOperandPrecision, Operand.location, "Source 0 of ",
                  Mnemonic, " must be ", getPrecisionName(Needed), " precision");
}

bool MoveCheck::checkSource(const AsmOperand &Operand) {
  if (!checkSourceFlags(Operand))
    return false;
  // Immediates leave here, so the tests on register files below see registers only.
  if (const auto *Immediate = Operand.getAs<AsmImmediate>())
    return checkImmediate(Operand, *Immediate);
  std::optional<RegisterRef> Named = getNamedRegister(Operand);
  // mbreg is accepted at once. Any other named register goes on and must still pass as a plain or
  // relative register.
  if (Named && Named->file == RegisterFile::Mbreg) {
    Fields.source = *Named;
    return true;
  }

  RegisterRef Register;
  if (const auto *Plain = Operand.getAs<AsmRegister>()) {
    // The precision is compared before the register is resolved, from its kind alone. The file is
    // known afterwards and is judged once for both plain and relative registers at the end.
    if (!checkSourcePrecision(Operand, getKindInfo(Plain->kind).precision) ||
        !resolveRegisterOperand(A, Register, *Plain, Operand.location))
      return false;
  } else if (const auto *Relative = Operand.getAs<AsmRelativeAddress>()) {
    if (!checkSourcePrecision(Operand, getKindInfo(Relative->kind).precision) ||
        !checkRelativeAddressing(A, Register, *Relative, Operand.location))
      return false;
  } else {
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source of ", Mnemonic,
                   " must be a register or immediate");
  }
  // Stores the register before its file is judged. Fields.source holds either a register or the
  // bits of an immediate, and trackFootprint tells by this which one it has.
  Fields.source = Register;
  return checkSourceFile(A, Register.file, Operand.location,
                         "MOV source operand must be GPR, uGPR, constant register" +
                             describeOptionalSources(A) + ", mbreg, or immediate");
}

bool MoveCheck::checkImmediate(const AsmOperand &Operand, const AsmImmediate &Immediate) {
  // Decimal and hexadecimal integers are kept apart by type, int64_t and uint64_t, and
  // checkInteger keeps that type. checkWidth needs it to know whether a value can be negative.
  if (const auto *Decimal = std::get_if<int64_t>(&Immediate.value))
    return checkInteger(Operand, Immediate, *Decimal);
  if (const auto *Hexadecimal = std::get_if<uint64_t>(&Immediate.value))
    return checkInteger(Operand, Immediate, *Hexadecimal);
  // An integer of the wrong precision is merely read in the source's precision, but the bits of a
  // float depend on its precision, so for floats and named constants a mismatch is reported as
  // such.
  if (!checkSourcePrecision(Operand, Immediate.precision))
    return false;
  if (const auto *Float = std::get_if<FloatBits>(&Immediate.value))
    Fields.source = uint32_t(Float->bits);
  else if (!checkNamedFloat(Operand, Immediate))
    return false;
  // Both branches above leave a uint32_t in Fields.source, so std::get can't fail here. Widening
  // it to uint64_t makes checkWidth treat the bits as unsigned: 0x3C00, which is 1.0 in half
  // precision, fits the 16 bits of F16.
  return checkWidth(Operand, uint64_t(std::get<uint32_t>(Fields.source)));
}

template <typename T>
bool MoveCheck::checkInteger(const AsmOperand &Operand, const AsmImmediate &Immediate, T Value) {
  Precision Needed = getDatatypePrecision(Fields.sourceDatatype);
  if (Immediate.precision != Needed &&
      !A.report(DiagnosticKind::IgnoredOperandPrecision, Operand.location, "Source 0 of ", Mnemonic,
                " will be interpreted as ", getPrecisionName(Needed), " precision"))
    return false;
  // Keeps the low 32 bits, so -1 is stored as 0xFFFFFFFF. The width is tested on the untruncated
  // Value, or a number too large for 32 bits would seem to fit after the cut.
  Fields.source = uint32_t(Value);
  return checkWidth(Operand, Value);
}

/// A value fits when the source's type holds it, signed or unsigned. Bounds leave fewer bits, which
/// are read as the type says.
template <typename T> bool MoveCheck::checkWidth(const AsmOperand &Operand, T Value) {
  constexpr unsigned BitsWithBounds = 14;
  Datatype Type = Fields.sourceDatatype;
  bool IsByte = Type == Datatype::S8_16 || Type == Datatype::S8_32;
  // Bounds go first, whatever the type. Otherwise the two byte types have 8 bits, and the rest 16
  // or 32 by their precision.
  unsigned Bits = Attributes.hasRangeBounds                       ? BitsWithBounds
                  : IsByte                                        ? 8
                  : getDatatypePrecision(Type) == Precision::Half ? 16
                                                                  : 32;
  bool FitsUnsigned = Value >= 0 && isUIntN(Bits, uint64_t(Value));
  // A hexadecimal value has no sign, so it fits a signed type only if the top bit stays clear.
  // With 14 bits the limit is 0x1FFF, because the test is made with 13.
  bool FitsSigned =
      std::is_signed_v<T> ? isIntN(Bits, int64_t(Value)) : isUIntN(Bits - 1, uint64_t(Value));
  // Without bounds either reading will do: for 16 bits, 65535 fits as unsigned and -32768 as
  // signed, while 65536 and -32769 fit neither way.
  bool Fits = FitsUnsigned || FitsSigned;
  // With bounds the type picks the reading. U32 takes 0 to 16383, and S32 takes -8192 to 8191, so
  // 8192 is right for the one and out of range for the other.
  if (Attributes.hasRangeBounds)
    Fits = Type == Datatype::U16 || Type == Datatype::U32 ? FitsUnsigned : FitsSigned;
  return Fits || A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location, "Source 0 of ",
                          Mnemonic, " must fit in ", Bits, " bits (", Value, " does not)");
}

bool MoveCheck::checkNamedFloat(const AsmOperand &Operand, const AsmImmediate &Immediate) {
  // The source's datatype picks the bit pattern, not the precision of the constant as written,
  // since the instruction reads the bits in that type.
  bool IsHalf = getDatatypePrecision(Fields.sourceDatatype) == Precision::Half;
  const auto *Special = std::get_if<SpecialConstant>(&Immediate.value);
  const auto *Named = std::get_if<NamedConstant>(&Immediate.value);
  // Value holds one alternative at a time, so at most one of the two pointers is set. Constants
  // other than these three end in the error below.
  if (Special && *Special == SpecialConstant::MinusInfinity)
    Fields.source = IsHalf ? 0xFC00u : 0xFF800000u;
  else if (Named && *Named == NamedConstant::Infinity)
    Fields.source = IsHalf ? 0x7C00u : 0x7F800000u;
  else if (Named && *Named == NamedConstant::NaN)
    Fields.source = IsHalf ? 0x7FFFu : 0x7FFFFFFFu;
  else
    return A.error(DiagnosticKind::UnsupportedFloatImmediate, Operand.location,
                   "Special immediate cannot be used with ", Mnemonic);
  return true;
}

//===----------------------------------------------------------------------===//
// Bounds and lanes
//===----------------------------------------------------------------------===//

bool MoveCheck::checkRangeBound(std::optional<uint32_t> &Bound, const AsmOperand &Operand) {
  if (!checkOperandHasNoFlags(A, Operand, Mnemonic, "Range bound operand"))
    return false;
  // Takes decimal integers of full precision only. A bound written in hexadecimal gives null and
  // is refused.
  const int64_t *Value = getDecimalImmediate(Operand);
  if (!Value)
    return A.error(DiagnosticKind::IllegalSource, Operand.location,
                   "Range bound operand must be an integer immediate");
  // Written before the range test, so the bound is set even when A.report lets a value outside 0
  // to 511 pass.
  Bound = uint32_t(*Value);
  return (0 <= *Value && *Value <= 511) ||
         A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location,
                  "Range bound operand must be in the range [0, 511]");
}

bool MoveCheck::checkLaneId(const AsmOperand &Operand) {
  if (!checkOperandHasNoFlags(A, Operand, Mnemonic, "Lane ID"))
    return false;
  if (const auto *Register = Operand.getAs<AsmRegister>()) {
    if (!checkRegister(A, *Register, Operand.location))
      return false;
    // Any register but a0 leaves this false, and the return at the end then refuses it.
    Fields.laneIdIsA0 = Register->kind == RegisterKind::A && Register->number == 0;
  } else if (const int64_t *Value = getDecimalImmediate(Operand)) {
    Fields.laneId = uint32_t(*Value);
    return (0 <= *Value && *Value <= 127) ||
           A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location,
                    "Lane ID must be in the range [0, 127]");
  }
  // Reached with a register or with an operand that is neither register nor decimal integer. An
  // integer has already returned above, so laneIdIsA0 alone decides.
  return Fields.laneIdIsA0 || A.error(DiagnosticKind::IllegalSource, Operand.location,
                                      "Lane ID must be an integer immediate or a0");
}

bool MoveCheck::trackFootprint() {
  // Null for an immediate, which occupies no registers; then the destination alone is tracked.
  const auto *Source = std::get_if<RegisterRef>(&Fields.source);
  // The destination moves on with every repetition, so the repeat count is added to its footprint.
  // The source does so only with (r): a repeat count of 2 adds two registers to a source with the
  // flag and none to one without.
  return trackRegisterFootprint(A, Fields.destinations.front(),
                                getDatatypePrecision(Fields.destinationDatatype),
                                Operands[0].location, Fields.repeatCount, "repeat") &&
         (!Source ||
          trackRegisterFootprint(A, *Source, getDatatypePrecision(Fields.sourceDatatype),
                                 Operands[1].location, Fields.sourceRepeat ? Fields.repeatCount : 0,
                                 "repeat"));
}

//===----------------------------------------------------------------------===//
// Moves with rules of their own
//===----------------------------------------------------------------------===//

/// movs takes a value from a lane to the uniform registers. Old texts use it for other moves too.
bool MoveCheck::checkMovs() {
  // All the general rules of moves come first. Only then do Fields.source and the front
  // destination hold what the rules below look at.
  if (!checkMove())
    return false;
  const auto *Source = std::get_if<RegisterRef>(&Fields.source);
  bool IsFromGpr = Source && Source->file == RegisterFile::GPR;
  bool IsToUniform = Fields.destinations.front().file == RegisterFile::UniformGPR;
  // At least one side must be uniform. A move from one GPR to another fails here, while one from a
  // uGPR to a GPR goes on to the deprecated uses below.
  if (!IsToUniform && !(Source && Source->file == RegisterFile::UniformGPR))
    return A.error(DiagnosticKind::IllegalOperand, Operands[0].location,
                   "Destination of movs must be a uGPR");
  // Everything but GPR to uGPR is an ordinary move that has nothing to do with lanes. A lane ID is
  // an error for it, and without one the old spelling is reported as deprecated. Past this block
  // Source is a GPR, so the pointer can't be null.
  if (!IsToUniform || !IsFromGpr) {
    if (Operands.size() == 3)
      return A.error(DiagnosticKind::IllegalOperand, Operands[2].location,
                     "A lane ID needs a GPR as source and a uGPR as destination");
    return A.report(DiagnosticKind::DeprecatedSyntax, Instruction.location,
                    IsToUniform
                        ? "Use of movs for SALU moves is deprecated (use mov/cov instead)"
                        : "Use of movs to move from a uGPR to a GPR is deprecated (use mov/cov "
                          "instead)");
  }

  // Equal types and twins of different precision pass: F32 to F32 and F16 to F32 are fine, F16 to
  // U32 is reported. A type without a twin passes only when both sides are the same.
  if (Fields.sourceDatatype != Fields.destinationDatatype &&
      getOtherPrecisionType(Fields.sourceDatatype) != Fields.destinationDatatype &&
      !A.report(DiagnosticKind::UnsupportedMovsConversion, DatatypeLocation,
                "movs only supports precision conversions, not type conversions"))
    return false;
  // A relative source already takes its distance from a0, so the same register can't hold the lane
  // ID as well.
  return !Source->relative || !Fields.laneIdIsA0 ||
         A.error(DiagnosticKind::IllegalOperand, getInstructionRange(Instruction),
                 "a0 can only be used for relatively addressing src0 or for lane ID, not both");
}

bool MoveCheck::checkShuffle() {
  // The general checks of source and destination aren't used here. These instructions take plain
  // registers only, and checkShuffleOperand has their rules.
  if (!checkFlags() || !checkDatatypes())
    return false;
  constexpr uint32_t WholeVector = 3; // further components
  // Dereferenced without a test, so an opcode sent here must have a swizzle mode among its
  // attributes.
  SwizzleMode Mode = *Attributes.swizzleMode;
  size_t Needed = Mode == SwizzleMode::Swizzle ? 4 : 5;
  if (Operands.size() != Needed)
    return countError(" expects ", Needed, " operands but ", Operands.size(), " were provided");

  // Swizzle has 2 destinations and 2 sources, gather 1 and 4, scatter 4 and 1, which gives the
  // counts of 4, 5 and 5 tested above. Destinations are written first, so this number splits the
  // list.
  size_t NumDestinations = Mode == SwizzleMode::Swizzle ? 2 : Mode == SwizzleMode::Gather ? 1 : 4;
  // The one destination of a gather is a vector: the operand names its first component, and the
  // three behind it are tracked with it. In the other modes each destination is a single
  // component.
  for (const AsmOperand &Operand : Operands.take_front(NumDestinations))
    if (!checkShuffleOperand(Fields.destinations.emplace_back(), Operand,
                             Fields.destinationDatatype,
                             Mode == SwizzleMode::Gather ? WholeVector : 0))
      return false;
  SmallVector<RegisterRef, 4> Sources;
  for (const AsmOperand &Operand : Operands.drop_front(NumDestinations))
    if (!checkShuffleOperand(Sources.emplace_back(), Operand, Fields.sourceDatatype,
                             Mode == SwizzleMode::Scatter ? WholeVector : 0))
      return false;
  // The first source shares the field with ordinary moves and the others follow in order. A
  // scatter has one source, so nothing is appended for it. The count check guarantees that Sources
  // isn't empty.
  Fields.source = Sources.front();
  Fields.furtherSources.append(Sources.begin() + 1, Sources.end());
  return true;
}

bool MoveCheck::checkShuffleOperand(RegisterRef &Register, const AsmOperand &Operand, Datatype Type,
                                    uint32_t AdditionalComponents) {
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalFlag, Operand.modifiers.front().location,
                   "Swizzle operand of ", Mnemonic, " does not support any flags");
  Precision Needed = getDatatypePrecision(Type);
  const auto *Plain = Operand.getAs<AsmRegister>();
  // An immediate or a relative operand gives no plain register, and a kind without precision is
  // unequal to Needed, so both end here. Unlike the other moves, a wrong precision is always an
  // error and never just a report.
  if (!Plain || getKindInfo(Plain->kind).precision != Needed)
    return A.error(DiagnosticKind::IllegalOperand, Operand.location, Mnemonic,
                   " operand must be a ", getPrecisionName(Needed),
                   " GPR or uGPR and cannot be relatively addressed");
  if (!resolveRegisterOperand(A, Register, *Plain, Operand.location))
    return false;
  // Kinds of the right precision may still belong to another file, such as the constants. The file
  // is known only after resolving, hence this second test.
  if (Register.file != RegisterFile::GPR && Register.file != RegisterFile::UniformGPR)
    return A.error(DiagnosticKind::IllegalOperand, Operand.location, Mnemonic,
                   " operand must be a ", getPrecisionName(Needed), " GPR or uGPR");
  return trackRegisterFootprint(A, Register, Needed, Operand.location, AdditionalComponents,
                                "additional component count");
}

//===----------------------------------------------------------------------===//
// The checks
//===----------------------------------------------------------------------===//

bool checkMoveInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                          const AsmInstruction &Instruction) {
  // A null result means that the instruction can't be checked further. Otherwise Fields is where
  // the MoveCheck below writes its results, here and in the other entry points.
  auto *Fields = beginCheck<MovFields>(A, Checked, Instruction);
  return Fields && MoveCheck(A, Checked, *Fields, Instruction).checkMove();
}

bool checkMovsInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                          const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<MovFields>(A, Checked, Instruction);
  return Fields && MoveCheck(A, Checked, *Fields, Instruction).checkMovs();
}

bool checkShuffleMoveInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                 const AsmInstruction &Instruction) {
  // The opcode must be one with a swizzle mode, as checkShuffle reads that attribute
  // unconditionally.
  auto *Fields = beginCheck<MovFields>(A, Checked, Instruction);
  return Fields && MoveCheck(A, Checked, *Fields, Instruction).checkShuffle();
}

/// The source isn't written: it is the cycle counter.
bool checkGetcycleInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                              const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<MovFields>(A, Checked, Instruction);
  if (!Fields || !MoveCheck(A, Checked, *Fields, Instruction).checkMove())
    return false;
  // Set after checkMove has succeeded, so nothing in the general check can overwrite it.
  Fields->source = RegisterRef{0, RegisterFile::CycleCounter, false};
  if (Fields->repeatCount <= 1)
    return true;
  // The count in Fields was copied from the table entry of one of these prefixes, so a count above
  // 1 means that the search finds a prefix and Repeat can be dereferenced.
  auto Repeat = find_if(Instruction.prefixes, [](const AsmPrefix &Flag) {
    return PrefixTable[unsigned(Flag.kind)].repeatCount > 1;
  });
  return A.error(DiagnosticKind::IllegalRepeat, Repeat->location, getMnemonic(Checked.opcode),
                 " only supports repeat up to 1");
}

} // namespace zgpu::assembly
