//===- Alu2Checks.cpp - Arithmetic with one or two sources ----------------===//

#include "Assembly/Assembler/Checks/AluFlags.h"
#include "Assembly/Assembler/Checks/Checks.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

/// Checks one instruction. The steps run in the order of check(), which decides what is reported
/// when several things are wrong.
class Alu2Check {
public:
  // Reads Checked.opcode at once, so the opcode must be set before this object is built. The
  // members are initialised in the order they are declared, and HasTwoSources reads Attributes, so
  // its declaration has to stay below that of Attributes.
  Alu2Check(SemanticAnalyzer &A, CheckedInstruction &Checked, Alu2Fields &Fields,
            const AsmInstruction &Instruction)
      : A(A), Checked(Checked), Fields(Fields), Instruction(Instruction),
        Mnemonic(getMnemonic(Checked.opcode)),
        Attributes(getInstructionDescriptor(Checked.opcode).get<ALU2Attributes>()),
        HasTwoSources(Attributes.sourceCount == ALU2SourceCount::TwoSources) {}

  // The chain stops at the first step that returns false, and later steps build on earlier ones.
  // The operand count comes before operands are indexed. Fields.src1 is filled only for two
  // sources, before checkBothSources() dereferences it. Precisions come after both sources are
  // read, because the destination is compared with the precision of source 0, which the source
  // steps may still change.
  bool check() {
    return checkAluFlags(A, Checked, Fields, Instruction) && checkModifiers() &&
           checkOperandCount() && checkDestination(Instruction.operands[0]) &&
           checkSource(Fields.src0, 0) &&
           (!HasTwoSources || (checkSource(Fields.src1.emplace(), 1) && checkBothSources())) &&
           checkSourcePrecisions() && checkDestinationPrecision() && checkForFullSource() &&
           trackFootprint();
  }

private:
  bool checkModifiers();
  bool checkOperandCount();
  bool checkDestination(const AsmOperand &Operand);
  bool checkDestinationFlag(const AsmOperandModifier &Flag);
  bool checkDestinationFile(const AsmOperand &Operand, StringRef Text);
  bool checkSource(Alu2Source &Source, unsigned Index);
  bool checkSourceFlags(Alu2Source &Source, unsigned Index, const AsmOperand &Operand);
  bool checkSourceModifier(Alu2Source &Source, unsigned Index, const AsmOperandModifier &Flag);
  bool checkHighLow(Alu2Source &Source, unsigned Index, const AsmOperandModifier &Flag);
  bool checkBothSources();
  bool checkSourcePrecisions();
  bool checkDestinationPrecision();
  bool checkForFullSource();
  bool trackFootprint();

  SemanticAnalyzer &A;
  CheckedInstruction &Checked;
  // Filled step by step while checking, so after a failed check it may hold just a part of the
  // instruction.
  Alu2Fields &Fields;
  const AsmInstruction &Instruction;
  const char *Mnemonic;
  const ALU2Attributes &Attributes;
  // Once the sources are checked, this agrees with whether Fields.src1 has a value, so later steps
  // can test either one.
  bool HasTwoSources;
};

} // namespace

bool Alu2Check::checkModifiers() {
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers) {
    const SuffixEntry &Entry = SuffixTable[unsigned(Modifier.kind)];
    // A suffix of any other kind ends the check, whatever the attributes say.
    if (Entry.kind != SuffixKind::ComparisonMode)
      return A.error(DiagnosticKind::IllegalModifier, Modifier.location, "'", Mnemonic,
                     "' does not support given modifier");
    // The result of the report decides whether to go on. If it allows that, the mode is still
    // stored below, although the instruction doesn't use it.
    if (!Attributes.usesComparisonMode &&
        !A.report(DiagnosticKind::UnsupportedModifier, Modifier.location, "'", Mnemonic,
                  "' instruction does not use a comparison mode"))
      return false;
    // With two modes, the later one replaces the earlier one when the report lets the check
    // continue.
    if (Fields.comparisonMode &&
        !A.report(DiagnosticKind::OverridingFlag, Modifier.location,
                  "Compare mode modifier should not be used more than once"))
      return false;
    Fields.comparisonMode = Entry.value;
  }
  return true;
}

bool Alu2Check::checkOperandCount() {
  // Operand 0 is the destination, so two sources make 3 operands and one source makes 2.
  // checkDestination() and checkSource() index the operands without a bounds test and depend on
  // this one.
  if (Instruction.operands.size() == (HasTwoSources ? 3 : 2))
    return true;
  return A.error(DiagnosticKind::IncorrectOperandCount, Instruction.location, Mnemonic,
                 HasTwoSources ? " expects 1 destination and 2 source operands"
                               : " expects 1 destination and 1 source operands");
}

//===----------------------------------------------------------------------===//
// Destination
//===----------------------------------------------------------------------===//

bool Alu2Check::checkDestinationFlag(const AsmOperandModifier &Flag) {
  // Ties a flag to the attribute that permits it and to the field that records it. Field is a
  // reference into Fields, so it can be written through a const entry of the table.
  struct KnownFlag {
    OperandFlag Kind;
    const char *Name;
    bool IsAllowed;
    bool &Field;
  };
  const KnownFlag KnownFlags[] = {
      {OperandFlag::SHR, "(shr)", Attributes.supportsShr, Fields.shr},
      {OperandFlag::EI, "(ei)", Attributes.supportsEi, Fields.ei},
      {OperandFlag::SAT, "(sat)", Attributes.supportsSat, Fields.sat},
      {OperandFlag::CLAMP, "(clamp)", Attributes.supportsClamp, Fields.clamp}};
  for (const KnownFlag &Known : KnownFlags) {
    if (Known.Kind != Flag.kind)
      continue;
    // Support is tested before repetition, so an unsupported flag is refused at its first use and
    // its field is never set.
    if (!Known.IsAllowed)
      return A.error(DiagnosticKind::IllegalDestinationFlag, Flag.location, Mnemonic,
                     " does not support ", Known.Name, " destination flag");
    // The field itself is the record of an earlier use: for "(sat)(sat)" the first flag sets
    // Fields.sat and the second one finds it set.
    if (!checkSpecifiedOnce(A, Known.Field, DiagnosticKind::OverridingDestinationFlag,
                            Flag.location, Known.Name, " flag"))
      return false;
    Known.Field = true;
    return true;
  }
  // Reached when the flag matches no entry, since a matching entry returns from within the loop.
  return A.error(DiagnosticKind::IllegalDestination, Flag.location,
                 "ALU2 instructions only support he following destination flags: (clamp), (sat), "
                 "(shr), (ei)");
}

bool Alu2Check::checkDestination(const AsmOperand &Operand) {
  // Flags are looked at before the register, so a wrong flag is what gets reported when both are
  // wrong.
  for (const AsmOperandModifier &Flag : Operand.modifiers)
    if (!checkDestinationFlag(Flag))
      return false;

  // Chosen once and used for two failures: an operand that is no register at all, here, and a
  // register of the wrong file, in checkDestinationFile().
  const char *Text =
      Attributes.predicateDestination
          ? "Destination must be GPR, uGPR, predicate register, or function pointer register"
          : "Destination must be GPR, uGPR, or function pointer register";
  Fields.dstLocation = Operand.location;
  // Tested before the register forms so that a relative address gets its own message instead of
  // the general text.
  if (Operand.getAs<AsmRelativeAddress>())
    return A.error(DiagnosticKind::IllegalDestination, Operand.location,
                   "Destination of ALU2 instruction cannot be relatively addressed");
  // A named register sets no precision here, so Fields.dstPrecision keeps the value it had before.
  if (std::optional<RegisterRef> Named = getNamedRegister(Operand)) {
    Fields.dst = *Named;
  } else if (const auto *Register = Operand.getAs<AsmRegister>()) {
    if (!resolveRegisterOperand(A, Fields.dst, *Register, Operand.location))
      return false;
    // A register kind that has no precision of its own counts as full.
    Fields.dstPrecision = getKindInfo(Register->kind).precision.value_or(Precision::Full);
  } else {
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, Text);
  }
  return checkDestinationFile(Operand, Text);
}

bool Alu2Check::checkDestinationFile(const AsmOperand &Operand, StringRef Text) {
  // The three files at the top are accepted for every instruction, while predicates and the dummy
  // register need their attribute. A break leads to the shared error at the end.
  switch (Fields.dst.file) {
  case RegisterFile::GPR:
  case RegisterFile::UniformGPR:
  case RegisterFile::FunctionPointer:
    return true;
  case RegisterFile::Predicate:
  case RegisterFile::UniformPredicate:
    if (Attributes.predicateDestination)
      return true;
    break;
  case RegisterFile::Dummy:
    if (Attributes.dummyDestination)
      return true;
    break;
  default:
    break;
  }
  return A.error(DiagnosticKind::IllegalDestination, Operand.location, Text);
}

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

bool Alu2Check::checkSource(Alu2Source &Source, unsigned Index) {
  // Index numbers the sources from 0 and operand 0 is the destination, so source 1 is operand 2.
  const AsmOperand &Operand = Instruction.operands[Index + 1];
  return checkSourceFlags(Source, Index, Operand) && checkAluSourceOperand(A, Source, Operand);
}

bool Alu2Check::checkSourceFlags(Alu2Source &Source, unsigned Index, const AsmOperand &Operand) {
  // Starts afresh for each source, so an (r) on source 0 doesn't count as a repetition on source
  // 1.
  bool HasRepeatFlag = false;
  for (const AsmOperandModifier &Flag : Operand.modifiers) {
    bool IsFine;
    switch (Flag.kind) {
    case OperandFlag::ABS:
    case OperandFlag::NEG:
    case OperandFlag::ABSNEG:
    case OperandFlag::NOT:
      IsFine = checkSourceModifier(Source, Index, Flag);
      break;
    case OperandFlag::HIGH:
    case OperandFlag::LOW:
      IsFine = checkHighLow(Source, Index, Flag);
      break;
    case OperandFlag::LAST:
      IsFine = checkLastSourceFlag(A, Source.last, Operand, Flag.location);
      break;
    case OperandFlag::R:
      IsFine = checkRepeatSourceFlag(A, HasRepeatFlag, Source.repeatApplies, Fields.repeatCount,
                                     Flag.location);
      break;
    default:
      IsFine = A.error(DiagnosticKind::IllegalSourceFlag, Flag.location,
                       "ALU2 source operands only support the following flags: (abs), (neg), "
                       "(absneg), (high), (low), (not), (r)");
    }
    if (!IsFine)
      return false;
  }
  // Can be decided only after the loop, because the flag may stand anywhere in the list.
  // Source.high is optional: (low) stores false but still gives it a value, so the operand passes,
  // and only a missing flag is an error.
  ALU2SourceFlags Allowed = Index == 0 ? Attributes.src0Flags : Attributes.src1Flags;
  return Allowed != ALU2SourceFlags::HighLow || Source.high ||
         A.error(DiagnosticKind::MissingHighLowFlag, Operand.location, "Source ", Index,
                 " requires either (high) or (low) flag");
}

/// Some words have no bits for these flags, or only for the negation.
bool Alu2Check::checkSourceModifier(Alu2Source &Source, unsigned Index,
                                    const AsmOperandModifier &Flag) {
  ALU2SourceFlags Allowed = Index == 0 ? Attributes.src0Flags : Attributes.src1Flags;
  // The table maps the written flag to a modifier, and the test below compares that modifier, not
  // the spelling of the flag.
  auto Modifier = SourceModifier(OperandFlagTable[unsigned(Flag.kind)].value);
  // NegateAbsolute accepts all flags that get here, Negate just those that map to
  // SourceModifier::Negate, and any other class none. An (abs) that maps to another modifier is
  // thus refused for a Negate source.
  if (Allowed != ALU2SourceFlags::NegateAbsolute &&
      !(Allowed == ALU2SourceFlags::Negate && Modifier == SourceModifier::Negate))
    return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location, Mnemonic,
                   Allowed == ALU2SourceFlags::Negate ? " only supports (neg) or (not) for source "
                                                      : " does not change the sign of source ",
                   Index);
  // Modifiers replace each other and don't combine: after "(neg)(abs)" only the modifier of (abs)
  // is left, if the report lets the check go on.
  if (Source.modifier != SourceModifier::None &&
      !A.report(DiagnosticKind::OverridingSourceFlag, Flag.location,
                "source flag overrides previous modifier"))
    return false;
  Source.modifier = Modifier;
  return true;
}

bool Alu2Check::checkHighLow(Alu2Source &Source, unsigned Index, const AsmOperandModifier &Flag) {
  // Because of this test Source.high stays empty for sources of other classes.
  if ((Index == 0 ? Attributes.src0Flags : Attributes.src1Flags) != ALU2SourceFlags::HighLow)
    return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location,
                   "Instruction does not support (high)/(low) flags for source ", Index);
  // Both flags share one optional, so "(high)(low)" is a repetition just like "(high)(high)", and
  // the later flag decides.
  if (!checkSpecifiedOnce(A, Source.high.has_value(), DiagnosticKind::OverridingSourceFlag,
                          Flag.location, "One of (high)/(low)"))
    return false;
  Source.high = Flag.kind == OperandFlag::HIGH;
  return true;
}

/// An integer has no precision of its own and takes that of the other source.
bool Alu2Check::checkBothSources() {
  // src1 is dereferenced without a test, so this may be called only after check() has emplaced it.
  Alu2Source &First = Fields.src0, &Second = *Fields.src1;
  // getRegister() gives null for a source that isn't a register, so the pointer is tested before
  // the file is read.
  auto IsConstant = [](const Alu2Source &Source) {
    const RegisterRef *Register = Source.getRegister();
    return Register && Register->file == RegisterFile::Constant;
  };
  if (IsConstant(First) && IsConstant(Second))
    return A.error(DiagnosticKind::IllformedInstruction, Second.location,
                   "Only one source can be a Constant for ALU2 instruction");
  // This and the test before look for two sources of the same sort. A constant next to an
  // immediate passes both.
  if (First.isImmediate() && Second.isImmediate())
    return A.error(DiagnosticKind::IllformedInstruction, Second.location,
                   "Only one source can be an immediate for ALU2 instruction");

  if (First.precision == Second.precision || Attributes.mixedPrecisionSources)
    return true;
  // Changes the stored precision before reporting, so the later precision steps see the source as
  // half.
  auto AssumeHalf = [&](Alu2Source &Source, const char *Text) {
    Source.precision = Precision::Half;
    return A.report(DiagnosticKind::IgnoredOperandPrecision, Source.location, Text);
  };
  // Only a full integer beside a half source is adapted. With source 0 an integer of full
  // precision and source 1 a half register, source 0 becomes half. A half integer beside a full
  // register falls through to the error.
  if (First.precision == Precision::Full && First.isInteger())
    return AssumeHalf(First, "Source 0 will be assumed to be half precision to match source 1");
  if (Second.precision == Precision::Full && Second.isInteger())
    return AssumeHalf(Second, "Source 1 will be assumed to be half precision to match source 0");
  return A.error(DiagnosticKind::SourcePrecisionMismatch, Second.location,
                 "Sources 0 and 1 of ALU2 instructions must have the same precision");
}

//===----------------------------------------------------------------------===//
// Precisions and registers
//===----------------------------------------------------------------------===//

/// In some words the sources have always one precision, or it tells two instructions apart.
bool Alu2Check::checkSourcePrecisions() {
  // An integer takes the needed precision without a message, while any other source must already
  // have it.
  auto Require = [&](Alu2Source &Source, unsigned Index, Precision Needed) {
    if (Source.isInteger())
      Source.precision = Needed;
    return Source.precision == Needed ||
           A.error(DiagnosticKind::SourcePrecisionMismatch, Source.location, "Source ", Index,
                   " of ", Mnemonic, " must be ", getPrecisionName(Needed), " precision");
  };
  // src1 is tested here because a fixed source precision is also possible for instructions with
  // one source.
  if (Attributes.fixedSourcePrecision &&
      (!Require(Fields.src0, 0, *Attributes.fixedSourcePrecision) ||
       (Fields.src1 && !Require(*Fields.src1, 1, *Attributes.fixedSourcePrecision))))
    return false;
  if (Attributes.flatForm) // its word only says what the destination is
    return Require(Fields.src0, 0, Precision::Full);
  // Dereferences src1 without a test, so fullPrecisionSrc1 may be set only for instructions with
  // two sources.
  return !Attributes.fullPrecisionSrc1 ||
         (Require(Fields.src0, 0, Precision::Full) && Require(*Fields.src1, 1, Precision::Full));
}

bool Alu2Check::checkDestinationPrecision() {
  RegisterFile File = Fields.dst.file;
  // For these files, and for the flat form, the destination precision isn't compared with that of
  // the source.
  if (Attributes.flatForm || File == RegisterFile::Predicate ||
      File == RegisterFile::UniformPredicate || File == RegisterFile::Dummy)
    return true;
  // Without a fixed destination precision, the destination should be as wide as source 0. A half
  // source 0 with a full destination therefore needs a conversion and goes on to the report.
  if (Fields.dstPrecision == Attributes.fixedDestinationPrecision.value_or(Fields.src0.precision))
    return true;
  // A fixed destination precision passes Nowhere, so destinationConversionSince counts only when
  // the precision follows source 0.
  return A.reportUnlessSupported(
      Attributes.fixedDestinationPrecision ? Nowhere : Attributes.destinationConversionSince,
      DiagnosticKind::UnsupportedDC, getInstructionRange(Instruction),
      "Instruction requires destination convert but does not support it");
}

bool Alu2Check::checkForFullSource() {
  // src1 is read only when source 0 isn't full, and then without a test, so this attribute also
  // presumes two sources.
  return !Attributes.fullPrecisionSourceRequired || Fields.src0.precision == Precision::Full ||
         Fields.src1->precision == Precision::Full ||
         A.report(DiagnosticKind::UnexpectedOperandPrecision, getInstructionRange(Instruction),
                  "At least one source of ", Mnemonic, " must be full-precision");
}

bool Alu2Check::trackFootprint() {
  // Runs last, so nothing is tracked for an instruction that failed an earlier step. The
  // destination and the sources are all tracked with the same repeat count.
  return trackRegisterFootprint(A, Fields.dst, Fields.dstPrecision, Fields.dstLocation,
                                Fields.repeatCount, "repeat") &&
         trackSourceFootprint(A, Fields.src0, Fields.repeatCount) &&
         (!Fields.src1 || trackSourceFootprint(A, *Fields.src1, Fields.repeatCount));
}

bool checkAlu2Instruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                          const AsmInstruction &Instruction) {
  // A null result ends the check with false before an Alu2Check is built.
  auto *Fields = beginCheck<Alu2Fields>(A, Checked, Instruction);
  return Fields && Alu2Check(A, Checked, *Fields, Instruction).check();
}

} // namespace zgpu::assembly
