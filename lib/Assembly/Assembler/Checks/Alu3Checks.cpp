//===- Alu3Checks.cpp - Arithmetic with three sources ---------------------===//

#include "Assembly/Assembler/Checks/AluFlags.h"
#include "Assembly/Assembler/Checks/Checks.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

/// Precisions of the sources for each datatype triple.
constexpr std::array<Precision, 3> TriplePrecisions[] = {
    {Precision::Half, Precision::Half, Precision::Full},
    {Precision::Full, Precision::Full, Precision::Half},
    {Precision::Full, Precision::Half, Precision::Full},
    {Precision::Full, Precision::Half, Precision::Half}};

// The result is an index into TriplePrecisions and is also what Fields.datatypeTriple stores, so
// the numbers and the rows must stay in step. F32F16F32 gives 2, and row 2 is full, half, full.
// Since 0 is a valid result, callers must test whether there is a value, not whether it is zero.
std::optional<uint32_t> getDatatypeTriple(Suffix Kind) {
  switch (Kind) {
  case Suffix::F16F16F32:
    return 0;
  case Suffix::F32F32F16:
    return 1;
  case Suffix::F32F16F32:
    return 2;
  case Suffix::F32F16F16:
    return 3;
  default:
    return std::nullopt;
  }
}

bool isFloat(Datatype Type) { return Type == Datatype::F16 || Type == Datatype::F32; }
// Everything but F16 counts as full. That fits the stored pairs, because checkModifier() keeps a
// pair only if both of its types pass isFloat().
Precision getFloatPrecision(Datatype Type) {
  return Type == Datatype::F16 ? Precision::Half : Precision::Full;
}

/// The flags of one source that the encoder doesn't need as they were written.
struct WrittenFlags {
  bool modifier = false; ///< (neg), (not) or (abs)
  // Says that a flag was given, not which one: (unsigned) leaves the modifier of the source false
  // and couldn't be told from a missing flag otherwise.
  bool signedness = false;
  bool repeat = false;
  // Empty if neither (high) nor (low) was given. For SignednessAndHalf this is the one place that
  // keeps the half, since the modifier of the source then holds the signedness.
  std::optional<bool> high;
  // Where the last (high) or (low) stood, for the report of halves that don't match.
  SourceLocation halfLocation;
  SourceLocation repeatLocation;
};

/// Checks one instruction, in the order of check().
class Alu3Check {
public:
  // As with two sources, Checked.opcode must be set beforehand, because the mnemonic and the
  // attributes are looked up from it here.
  Alu3Check(SemanticAnalyzer &A, CheckedInstruction &Checked, Alu3Fields &Fields,
            const AsmInstruction &Instruction)
      : A(A), Checked(Checked), Fields(Fields), Instruction(Instruction),
        Mnemonic(getMnemonic(Checked.opcode)),
        Attributes(getInstructionDescriptor(Checked.opcode).get<ALU3Attributes>()) {}

  // Stops at the first step that returns false. The operand count guards all indexing of operands.
  // checkMiddleSource() makes sure that source 1 is a register before checkMatrixRow()
  // dereferences it, and checkMatrixRow() makes sure that source 2 is an integer before
  // trackFootprint() takes it apart. Moving one of these steps would break the one that relies on
  // it.
  bool check() {
    return checkFlags() && checkModifiers() && checkOperandCount() && checkDestination() &&
           checkSource(0) && checkSource(1) && checkSource(2) && checkMiddleSource() &&
           checkPrecisions() && checkMatchingHalves() && checkMatrixRow() && trackFootprint();
  }

private:
  bool checkFlags();
  bool checkMergedNops(const AsmPrefix &Flag);
  bool checkModifiers();
  bool checkModifier(const AsmInstructionModifier &Modifier);
  bool checkOperandCount();
  bool checkDestination();
  bool checkDestinationFlags(const AsmOperand &Operand);
  bool checkSource(unsigned Index);
  bool checkSourceFlag(unsigned Index, const AsmOperand &Operand, const AsmOperandModifier &Flag);
  bool checkModifierFlag(unsigned Index, const AsmOperandModifier &Flag);
  bool checkSignednessFlag(unsigned Index, const AsmOperandModifier &Flag);
  bool checkHalfFlag(unsigned Index, const AsmOperandModifier &Flag);
  bool checkSourceValue(unsigned Index, const AsmOperand &Operand);
  bool checkWideImmediate(unsigned Index, const AsmImmediate &Immediate);
  bool checkRequiredFlags(unsigned Index);
  bool checkMiddleSource();
  bool checkPrecisions();
  bool checkSourcePrecision(unsigned Index, Precision Needed);
  bool checkDestinationPrecision();
  bool checkMatchingHalves();
  bool checkMatrixRow();
  bool trackFootprint();

  // Name is the flag as written, and the rest of the text is added here. The result tells the
  // caller whether to go on and let the later flag win.
  bool reportRepeatedSourceFlag(bool GivenBefore, const AsmOperandModifier &Flag, StringRef Name) {
    return checkSpecifiedOnce(A, GivenBefore, DiagnosticKind::OverridingSourceFlag, Flag.location,
                              Name, " source flag");
  }

  SemanticAnalyzer &A;
  CheckedInstruction &Checked;
  Alu3Fields &Fields;
  const AsmInstruction &Instruction;
  const char *Mnemonic;
  const ALU3Attributes &Attributes;
  // One entry for each source, with the same index as Fields.sources.
  std::array<WrittenFlags, 3> Written;
};

} // namespace

//===----------------------------------------------------------------------===//
// Flags and suffixes
//===----------------------------------------------------------------------===//

bool Alu3Check::checkFlags() {
  // Prefixes are handled in the order they are written, which matters for the mix of (nop*) and
  // (rpt*). The test after the loop sees the final repeat count wherever its prefix stood.
  for (const AsmPrefix &Flag : Instruction.prefixes) {
    bool IsFine;
    switch (Flag.kind) {
    case Prefix::SS:
      IsFine = setInstructionFlag(A, Fields.ss, Flag, "(ss)");
      break;
    case Prefix::UL:
      IsFine = setInstructionFlag(A, Fields.ul, Flag, "(ul)");
      break;
    case Prefix::NOP1:
    case Prefix::NOP2:
    case Prefix::NOP3:
      IsFine = checkMergedNops(Flag);
      break;
    case Prefix::RPT:
    case Prefix::RPT1:
    case Prefix::RPT2:
    case Prefix::RPT3:
      IsFine = checkRepeatFlag(A, Fields, Flag);
      break;
    default:
      // Prefixes without a case of their own are left to the shared handling.
      IsFine = applyInstructionFlag(A, Checked, Flag);
    }
    if (!IsFine)
      return false;
  }
  // The bits of the repeat count hold the triple.
  return !Attributes.usesDatatypeTriple || !Fields.repeatCount ||
         A.error(DiagnosticKind::IllegalRepeat, Instruction.location, Mnemonic,
                 " does not support (rpt*) flags");
}

bool Alu3Check::checkMergedNops(const AsmPrefix &Flag) {
  // Sees only a repeat count from a prefix further left. If the (nop*) comes first, the
  // combination is up to checkRepeatFlag(), which is given the same Fields.
  if (Fields.repeatCount)
    return A.error(DiagnosticKind::IllegalMergedNop, Flag.location,
                   "Can't have merged nops when rpt flag is used");
  // Fields.nopCount is also the record of an earlier (nop*).
  if (!checkSpecifiedOnce(A, Fields.nopCount, DiagnosticKind::OverridingFlag, Flag.location,
                          "(nop*)", " flag"))
    return false;
  // The count replaces an earlier one and isn't added to it.
  Fields.nopCount = PrefixTable[unsigned(Flag.kind)].nopCount;
  return true;
}

bool Alu3Check::checkModifiers() {
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers)
    if (!checkModifier(Modifier))
      return false;
  // Called only after all suffixes are read, so that their order doesn't matter and a missing one
  // is noticed just once.
  auto Require = [&](bool IsThere, const char *Text) {
    return IsThere || A.error(DiagnosticKind::MissingDataTypeModifier,
                              getInstructionRange(Instruction), Mnemonic, Text);
  };
  return Require(!Attributes.usesDatatypePair || Fields.datatypePair,
                 " expects ALU3 datatype pair modifier") &&
         Require(!Attributes.usesDatatypeTriple || Fields.datatypeTriple,
                 " expects ALU3 datatype triple modifier");
}

bool Alu3Check::checkModifier(const AsmInstructionModifier &Modifier) {
  const SuffixEntry &Entry = SuffixTable[unsigned(Modifier.kind)];
  // Built before it is known whether the suffix is a pair, so it means something only once the
  // kind has been tested in the condition below.
  DatatypePair Pair = {Datatype(Entry.value), Datatype(Entry.second)};
  // A pair with a type other than F16 or F32 doesn't count here. It matches no triple either and
  // ends at the general error at the bottom.
  if (Entry.kind == SuffixKind::DatatypePair && isFloat(Pair.source) && isFloat(Pair.destination)) {
    if (Fields.datatypePair && !A.report(DiagnosticKind::OverridingModifier, Modifier.location,
                                         "Datatype pair should only be specified once"))
      return false;
    // Stored before the attribute is tested. That does no harm to later steps, because an
    // unsupported pair ends the check in the next statement.
    Fields.datatypePair = Pair;
    return Attributes.usesDatatypePair ||
           A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not support datatype pair modifier");
  }
  // The optional has a value for F16F16F32 too, although its index is 0, so that triple isn't
  // mistaken for no triple.
  if (std::optional<uint32_t> Triple = getDatatypeTriple(Modifier.kind)) {
    if (Fields.datatypeTriple && !A.report(DiagnosticKind::OverridingModifier, Modifier.location,
                                           "ALU3 datetype modifier should only be specified once"))
      return false;
    Fields.datatypeTriple = Triple;
    return Attributes.usesDatatypeTriple ||
           A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not support ALU3 datatype modifier");
  }
  return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                 " does not support given modifier");
}

bool Alu3Check::checkOperandCount() {
  // Every instruction handled here has three sources, so the number is fixed. The steps after this
  // one index operands 0 to 3 without further tests.
  return Instruction.operands.size() == 4 ||
         A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Mnemonic,
                 "expects 4 operands (1 destination and 3 sources) but ",
                 Instruction.operands.size(), " were provided");
}

//===----------------------------------------------------------------------===//
// Destination
//===----------------------------------------------------------------------===//

bool Alu3Check::checkDestinationFlags(const AsmOperand &Operand) {
  // Both flags end up in Fields.saturate, so these two remember which one was written. Otherwise a
  // (clamp) after a (sat) would look like a repetition.
  bool HasSat = false, HasClamp = false;
  for (const AsmOperandModifier &Flag : Operand.modifiers) {
    bool IsSat = Flag.kind == OperandFlag::SAT;
    if (!IsSat && Flag.kind != OperandFlag::CLAMP)
      return A.error(DiagnosticKind::IllegalDestinationFlag, Flag.location, Mnemonic,
                     " does not support given destination modifier");
    // A reference, so that the assignment at the end of the loop marks the right flag.
    bool &Given = IsSat ? HasSat : HasClamp;
    const char *Name = IsSat ? "(sat)" : "(clamp)";
    if (!checkSpecifiedOnce(A, Given, DiagnosticKind::OverridingDestinationFlag, Flag.location,
                            Name, " destination flag"))
      return false;
    if (!(IsSat ? Attributes.supportsSat : Attributes.supportsClamp))
      return A.error(DiagnosticKind::IllegalDestinationFlag, Flag.location, Mnemonic,
                     " does not support ", Name, " flag");
    // Sets the local record and the field for the encoder in one go.
    Given = Fields.saturate = true;
  }
  return true;
}

bool Alu3Check::checkDestination() {
  const AsmOperand &Operand = Instruction.operands[0];
  if (!checkDestinationFlags(Operand))
    return false;
  // Only this operand form is accepted, so relative addresses and immediates are refused here with
  // one message.
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, "Destination of ",
                   Mnemonic, " must be a register");
  if (!resolveRegisterOperand(A, Fields.dst, *Register, Operand.location))
    return false;
  // A register kind without a precision of its own counts as full, as for instructions with two
  // sources.
  Fields.dstPrecision = getKindInfo(Register->kind).precision.value_or(Precision::Full);
  Fields.dstLocation = Operand.location;
  RegisterFile File = Fields.dst.file;
  return File == RegisterFile::GPR || File == RegisterFile::UniformGPR ||
         File == RegisterFile::FunctionPointer ||
         A.error(DiagnosticKind::IllegalDestination, Operand.location,
                 "Destination must be GPR, uGPR, or function pointer register");
}

//===----------------------------------------------------------------------===//
// Flags of sources
//===----------------------------------------------------------------------===//

bool Alu3Check::checkModifierFlag(unsigned Index, const AsmOperandModifier &Flag) {
  // checkSourceFlag() passes only (not), (neg) and (abs), so what is neither of the first two must
  // be (abs).
  bool IsNot = Flag.kind == OperandFlag::NOT, IsNeg = Flag.kind == OperandFlag::NEG;
  const char *Name = IsNot ? "(not)" : IsNeg ? "(neg)" : "(abs)";
  SourceFlagClass Needed = IsNot   ? SourceFlagClass::Invert
                           : IsNeg ? SourceFlagClass::Negate
                                   : SourceFlagClass::Absolute;
  // A source has exactly one flag class, so at most one of the three flags can be accepted for it,
  // and a second accepted flag is always a repetition of the same one.
  if (Attributes.sourceFlagClasses[Index] != Needed)
    return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location, Mnemonic, " does not support ",
                   Name, " flag for source ", Index);
  if (!reportRepeatedSourceFlag(Written[Index].modifier, Flag, Name))
    return false;
  // The modifier of a source is one bool whose meaning depends on the flag class: inverted,
  // negated or absolute here, signed or the high half in the two functions below.
  Written[Index].modifier = Fields.sources[Index].modifier = true;
  return true;
}

bool Alu3Check::checkSignednessFlag(unsigned Index, const AsmOperandModifier &Flag) {
  SourceFlagClass Class = Attributes.sourceFlagClasses[Index];
  if (Class != SourceFlagClass::Signedness && Class != SourceFlagClass::SignednessAndHalf)
    return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location, Mnemonic,
                   " does not support (signed) and (unsigned) flags for source ", Index);
  if (!reportRepeatedSourceFlag(Written[Index].signedness, Flag, "(signed)/(unsigned)"))
    return false;
  Written[Index].signedness = true;
  // (unsigned) stores false. After "(signed)(unsigned)" the result is false, provided the report
  // lets the check continue, because the last flag decides.
  Fields.sources[Index].modifier = Flag.kind == OperandFlag::SIGNED;
  return true;
}

bool Alu3Check::checkHalfFlag(unsigned Index, const AsmOperandModifier &Flag) {
  SourceFlagClass Class = Attributes.sourceFlagClasses[Index];
  // Both classes take the flag, but they keep it in different places, as the end of this function
  // shows.
  if (Class != SourceFlagClass::HalfSelect && Class != SourceFlagClass::SignednessAndHalf)
    return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location, Mnemonic,
                   " does not support (high) and (low) flags for source ", Index);
  WrittenFlags &Flags = Written[Index];
  if (!reportRepeatedSourceFlag(Flags.high.has_value(), Flag, "(high)/(low)"))
    return false;
  Flags.high = Flag.kind == OperandFlag::HIGH;
  Flags.halfLocation = Flag.location;
  // With HalfSelect the modifier means the high half. With SignednessAndHalf it already holds the
  // signedness, and writing the half there would destroy it, so the half stays in Written for
  // checkMatchingHalves().
  if (Class == SourceFlagClass::HalfSelect)
    Fields.sources[Index].modifier = *Flags.high;
  return true;
}

bool Alu3Check::checkSourceFlag(unsigned Index, const AsmOperand &Operand,
                                const AsmOperandModifier &Flag) {
  Alu3Source &Source = Fields.sources[Index];
  switch (Flag.kind) {
  case OperandFlag::NOT:
  case OperandFlag::NEG:
  case OperandFlag::ABS:
    return checkModifierFlag(Index, Flag);
  case OperandFlag::SIGNED:
  case OperandFlag::UNSIGNED:
    return checkSignednessFlag(Index, Flag);
  case OperandFlag::HIGH:
  case OperandFlag::LOW:
    return checkHalfFlag(Index, Flag);
  case OperandFlag::LAST:
    // The shared test runs first, so its complaint about the operand comes before the one about
    // the position. On source 1 the flag is an error even if the shared test accepts it.
    return checkLastSourceFlag(A, Source.last, Operand, Flag.location) &&
           (Index != 1 ||
            A.error(DiagnosticKind::IllegalSourceFlag, Flag.location,
                    "(last) flag only be used on src0 and src2 of ALU3 instructions"));
  case OperandFlag::R:
    // Kept because it isn't known yet whether the source is an immediate. checkRequiredFlags()
    // reports that later and points to this flag.
    Written[Index].repeatLocation = Flag.location;
    return checkRepeatSourceFlag(A, Written[Index].repeat, Source.repeatApplies, Fields.repeatCount,
                                 Flag.location, "(r) source flag");
  default:
    return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location, Mnemonic,
                   " doest not support given flag for source ", Index);
  }
}

// Must run after checkSourceValue(), which sets the location used in the messages and the value
// that isImmediate() looks at.
bool Alu3Check::checkRequiredFlags(unsigned Index) {
  const Alu3Source &Source = Fields.sources[Index];
  SourceFlagClass Class = Attributes.sourceFlagClasses[Index];
  bool NeedsSignedness =
      Class == SourceFlagClass::Signedness || Class == SourceFlagClass::SignednessAndHalf;
  // A missing signedness is only reported, and if the check may go on, the modifier keeps the
  // value it had.
  if (NeedsSignedness && !Written[Index].signedness &&
      !A.report(DiagnosticKind::MissingSignedUnsignedFlag, Source.location, "Source ", Index,
                " of ", Mnemonic, " must have (signed) or (unsigned) flag"))
    return false;
  // A missing half is an error only for HalfSelect. For SignednessAndHalf the absence is left to
  // checkMatchingHalves(), which knows what source 1 asks for.
  if (Class == SourceFlagClass::HalfSelect && !Written[Index].high)
    return A.error(DiagnosticKind::MissingHighLowFlag, Source.location, "Source ", Index, " of ",
                   Mnemonic, " must have (high) or (low) flag");
  return !Source.isImmediate() || !Source.repeatApplies ||
         A.report(DiagnosticKind::UnsupportedSourceRepeat, Written[Index].repeatLocation,
                  "Source repeat cannot be used when src is an immediate");
}

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

bool Alu3Check::checkSource(unsigned Index) {
  // Operand 0 is the destination, so source 2 is operand 3.
  const AsmOperand &Operand = Instruction.operands[Index + 1];
  for (const AsmOperandModifier &Flag : Operand.modifiers)
    if (!checkSourceFlag(Index, Operand, Flag))
      return false;
  // The flags are read first, then the value, and then the rules that need both.
  return checkSourceValue(Index, Operand) && checkRequiredFlags(Index);
}

bool Alu3Check::checkSourceValue(unsigned Index, const AsmOperand &Operand) {
  constexpr unsigned ShortIntegerBits = 8;
  Alu3Source &Source = Fields.sources[Index];
  // Set before anything can fail, because checkWideImmediate() and the later steps report at this
  // location.
  Source.location = Operand.location;
  const auto *Immediate = Operand.getAs<AsmImmediate>();
  // Everything that isn't an immediate takes this path. The dereference after the shared check
  // relies on a register having been stored when that check succeeds.
  if (!Immediate) {
    if (!checkAluSourceOperand(A, Source, Operand, ShortIntegerBits))
      return false;
    // The bit that tells constants from registers means an immediate in these words.
    const RegisterRef &Register = *Source.getRegister();
    // Only a constant that is addressed directly is refused for the shift group. A relative one
    // passes.
    return !Attributes.shiftGroup || Register.file != RegisterFile::Constant || Register.relative ||
           A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic,
                   " does not support constant registers as sources");
  }

  const char *Text = " does not support immediate sources";
  switch (Attributes.immediateMode) {
  case ALU3ImmediateMode::NoImmediates:
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic, Text);
  case ALU3ImmediateMode::Unsigned12:
    // In a matrix multiplication the wide immediate is meant for source 2, so source 0 is turned
    // away here. An immediate as source 1 is accepted for now and refused by checkMiddleSource().
    if (Attributes.matrixMultiply && Index == 0)
      return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 0 of ", Mnemonic,
                     " must be a register");
    return checkWideImmediate(Index, *Immediate);
  // Whether the architecture allows immediates is settled first. After that the immediate goes
  // through the same check as other operands, with the limit of 8 bits for integers.
  case ALU3ImmediateMode::AluImmediates:
    return A.errorUnlessSupported(SinceOriole, DiagnosticKind::IllegalSource, Operand.location,
                                  Mnemonic, Text) &&
           checkAluSourceOperand(A, Source, Operand, ShortIntegerBits);
  }
  llvm_unreachable("Unknown mode of immediates");
}

bool Alu3Check::checkWideImmediate(unsigned Index, const AsmImmediate &Immediate) {
  constexpr uint64_t Limit = 4096;
  Alu3Source &Source = Fields.sources[Index];
  Source.precision = Immediate.precision;
  // Generic, so that the message prints the value with its own type, signed or unsigned.
  auto Accept = [&](auto Value, const char *Text) {
    // Keeps the low 12 bits, as 4096 is a power of two. For 4097 this gives 1. For -1 the
    // conversion to uint64_t gives the largest value, whose remainder is 4095.
    auto Cut = int32_t(uint64_t(Value) % Limit);
    Source.value = Cut;
    // The conversion turns negative numbers into huge ones, so this single comparison catches both
    // ends of the range. The cut value is already stored, and the report decides whether the check
    // goes on with it.
    return uint64_t(Value) < Limit || A.report(DiagnosticKind::OutOfRangeImmediate, Source.location,
                                               Text, Value, " will be interpreted as ", Cut, ")");
  };
  if (const auto *Decimal = std::get_if<int64_t>(&Immediate.value))
    return Accept(*Decimal, "ALU3 signed immediate operand must fit in 12 bits unsigned (");
  if (const auto *Hexadecimal = std::get_if<uint64_t>(&Immediate.value))
    return Accept(*Hexadecimal, "ALU3 hex immediate operand must fit in 12 bits unsigned (");
  // Reached when the immediate holds neither of the two integer types.
  return A.error(DiagnosticKind::IllegalSource, Source.location, Mnemonic,
                 " only supports integers as immediate sources");
}

/// The field of source 1 holds only the number of a register.
bool Alu3Check::checkMiddleSource() {
  const Alu3Source &Source = Fields.sources[1];
  // Null for an immediate, which therefore fails the next test together with the wrong register
  // files.
  const RegisterRef *Register = Source.getRegister();
  // Local registers are accepted besides the two files that the message names. checkMatrixRow()
  // narrows this again for matrix multiplications.
  bool IsLocal = Register && Register->file == RegisterFile::EfuLocal;
  if (!Register || (!IsLocal && Register->file != RegisterFile::GPR &&
                    Register->file != RegisterFile::UniformGPR))
    return A.error(DiagnosticKind::IllegalSource, Source.location, "Source 1 of ", Mnemonic,
                   " can only be a GPR or uGPR");
  return !Register->relative ||
         A.error(DiagnosticKind::IllegalSource, Source.location, "Source 1 of ", Mnemonic,
                 " cannot be relatively addressed");
}

/// The two products of dp2acc are of the same halves.
bool Alu3Check::checkMatchingHalves() {
  // The class of source 0 alone tells whether the instruction has this rule.
  if (Attributes.sourceFlagClasses[0] != SourceFlagClass::SignednessAndHalf)
    return true;
  const char *Text = " expects source 0 to have (high) or (low) flag that matches source 1";
  if (!Written[0].high)
    return A.report(DiagnosticKind::ExpectedHighLowFlag, Fields.sources[0].location, Mnemonic,
                    Text);
  // Compares with the modifier of source 1, which holds the half only if that source has the class
  // HalfSelect, so the two classes belong together in the attributes. With (high) on source 0 and
  // (low) on source 1, true meets false, and the flag of source 0 is reported.
  return *Written[0].high == Fields.sources[1].modifier ||
         A.report(DiagnosticKind::MismatchedHighLowFlag, Written[0].halfLocation, Mnemonic, Text);
}

//===----------------------------------------------------------------------===//
// Precisions and registers
//===----------------------------------------------------------------------===//

bool Alu3Check::checkSourcePrecision(unsigned Index, Precision Needed) {
  Alu3Source &Source = Fields.sources[Index];
  // Where the word has no bit for it, an integer is as wide as it must be.
  if (Source.isInteger() && Attributes.fixedSourcePrecisions)
    Source.precision = Needed;
  // An integer that was adapted just above passes here without a message.
  if (Source.precision == Needed)
    return true;
  // Narrows a full integer to half and reports it. There is no counterpart for the other
  // direction: a half integer where full is needed ends in the error below, unless the precisions
  // are fixed.
  if (Needed == Precision::Half && Source.isInteger()) {
    Source.precision = Precision::Half;
    return A.report(DiagnosticKind::IgnoredOperandPrecision, Source.location, "Source ", Index,
                    " of ", Mnemonic, " will be assumed to be half precision");
  }
  return A.error(DiagnosticKind::SourcePrecisionMismatch, Source.location, "Source ", Index, " of ",
                 Mnemonic, " must be ", getPrecisionName(Needed), " precision");
}

/// A conversion that the word doesn't have would make it another instruction.
bool Alu3Check::checkDestinationPrecision() {
  // A datatype pair settles the destination alone, so neither convertsDestination nor the natural
  // precision is looked at.
  if (Fields.datatypePair) {
    Precision Needed = getFloatPrecision(Fields.datatypePair->destination);
    return Fields.dstPrecision == Needed ||
           A.error(DiagnosticKind::IllegalSource, Fields.dstLocation, "Destination of ", Mnemonic,
                   " must be ", getPrecisionName(Needed), " precision");
  }
  // The precision of the destination goes before that of the sources. If both are empty, the
  // comparison below is never equal, since an empty optional differs from every precision. Such an
  // instruction gets the report unless it converts its destination.
  auto Natural = Attributes.destinationPrecision ? Attributes.destinationPrecision
                                                 : Attributes.sourcePrecision;
  return Attributes.convertsDestination || Fields.dstPrecision == Natural ||
         A.report(DiagnosticKind::UnsupportedDC, getInstructionRange(Instruction),
                  "Instruction requires destination convert but does not support it");
}

bool Alu3Check::checkPrecisions() {
  if (!checkDestinationPrecision())
    return false;
  // Starts with the fixed precisions, which hold only if none of the branches below applies. A
  // common source precision goes before the datatype pair, and the pair before the triple. With
  // triple 1, sources 0 and 1 must be full and source 2 half.
  std::optional<std::array<Precision, 3>> Needed = Attributes.fixedSourcePrecisions;
  if (Attributes.sourcePrecision)
    Needed.emplace().fill(*Attributes.sourcePrecision);
  else if (Fields.datatypePair)
    Needed.emplace().fill(getFloatPrecision(Fields.datatypePair->source));
  else if (Fields.datatypeTriple)
    Needed = TriplePrecisions[*Fields.datatypeTriple];
  // If nothing is needed, the loop doesn't run and the sources keep the precisions they were
  // written with.
  for (unsigned I = 0; Needed && I < 3; ++I)
    if (!checkSourcePrecision(I, (*Needed)[I]))
      return false;

  // Comes after the loop on purpose: an integer that was narrowed to half there no longer counts
  // as the full source.
  return !Attributes.fullPrecisionSourceRequired ||
         any_of(Fields.sources,
                [](const Alu3Source &Source) { return Source.precision == Precision::Full; }) ||
         A.report(DiagnosticKind::UnexpectedOperandPrecision, getInstructionRange(Instruction),
                  "At least one source of ", Mnemonic, " must be full-precision");
}

bool Alu3Check::checkMatrixRow() {
  if (!Attributes.matrixMultiply)
    return true;
  // trackFootprint() reads the shape of the matrix from this value, so anything but an integer has
  // to stop here.
  if (!Fields.sources[2].isInteger())
    return A.error(DiagnosticKind::IllegalSource, Fields.sources[2].location, "Source 2 of ",
                   Mnemonic, " must be an integer immediate");
  // Stricter than checkMiddleSource(), which also lets uniform and local registers through. The
  // pointer can be dereferenced because that step has ruled out null.
  return Fields.sources[1].getRegister()->file == RegisterFile::GPR ||
         A.error(DiagnosticKind::IllegalSource, Fields.sources[1].location, "Source 1 of ",
                 Mnemonic, " must be a GPR");
}

bool Alu3Check::trackFootprint() {
  const auto &[First, Second, Third] = Fields.sources;
  // Without a matrix each operand is tracked with the repeat count.
  if (!Attributes.matrixMultiply)
    return trackRegisterFootprint(A, Fields.dst, Fields.dstPrecision, Fields.dstLocation,
                                  Fields.repeatCount, "repeat") &&
           trackSourceFootprint(A, First, Fields.repeatCount) &&
           trackSourceFootprint(A, Second, Fields.repeatCount) &&
           trackSourceFootprint(A, Third, Fields.repeatCount);

  const char *Label = "matrix row element count";
  // Relies on checkMatrixRow() having accepted source 2 as an integer. std::get would fail on any
  // other alternative.
  auto Shape = uint32_t(std::get<int32_t>(Third.value));
  // Takes three bits at the given shift and turns n into 4 * 2^n elements, less one, because the
  // argument takes the place of a repeat count, which leaves out the first element. A shape of 40
  // has 2 at shift 2 and 1 at shift 5, so source 1 gets 15 and the destination 7. The largest
  // possible result is 511.
  auto GetRowExtent = [&](unsigned Shift) { return (4u << (Shape >> Shift & 7)) - 1; };
  // Source 1 takes its extent from bits 2 to 4 and the destination from bits 5 to 7, while source
  // 0 still goes by the repeat count. Source 2 is an immediate and has no register to track.
  return trackRegisterFootprint(A, *Second.getRegister(), Second.precision, Second.location,
                                GetRowExtent(2), Label) &&
         trackSourceFootprint(A, First, Fields.repeatCount) &&
         trackRegisterFootprint(A, Fields.dst, Fields.dstPrecision, Fields.dstLocation,
                                GetRowExtent(5), Label);
}

/// Old texts for Kite may have these two, but their words mean something only from Loon on.
static bool warnOfMissingInstruction(SemanticAnalyzer &A, const CheckedInstruction &Checked,
                                     const SourceLocation &Location) {
  // Everything but these two opcodes passes without a message, and so do these two from Loon on.
  if (A.isSince(Loon) ||
      (Checked.opcode != Opcode::MAD32_F16 && Checked.opcode != Opcode::MAD32_BF16))
    return true;
  return A.report(DiagnosticKind::DeprecatedOpcode, Location, getMnemonic(Checked.opcode),
                  " is accepted on ", getArchitectureName(A.architecture),
                  " for backwards compatibility, but its encoding is only valid from ",
                  getArchitectureName(Loon), " on");
}

bool checkAlu3Instruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                          const AsmInstruction &Instruction) {
  // A null result ends the check. The opcode is looked at before any operand, so its report comes
  // ahead of those from Alu3Check, which isn't built if that report stops the check.
  auto *Fields = beginCheck<Alu3Fields>(A, Checked, Instruction);
  return Fields && warnOfMissingInstruction(A, Checked, Instruction.location) &&
         Alu3Check(A, Checked, *Fields, Instruction).check();
}

} // namespace zgpu::assembly
