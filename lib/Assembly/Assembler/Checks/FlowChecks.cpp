//===- FlowChecks.cpp - Branches, calls, nops and preambles ---------------===//

#include "Assembly/Assembler/Checks/AluFlags.h"
#include "Assembly/Assembler/Checks/Checks.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Checks flow-control instructions and fills FlowFields with their flags, cluster width, state
// bit, predicates and target. The three functions at the end of the file each begin a check, build
// a short-lived FlowCheck and call one of its public methods, which run flags, modifiers and
// operands in that order and stop at the first failure. What an opcode may carry is mostly read
// from its FLOWAttributes, so a new opcode is described there and not by new cases here. Fields
// are written during the checks and may be partly filled when the result is false.
class FlowCheck {
public:
  FlowCheck(SemanticAnalyzer &A, CheckedInstruction &Checked, FlowFields &Fields,
            const AsmInstruction &Instruction)
      : A(A), Checked(Checked), Fields(Fields), Instruction(Instruction),
        Operands(Instruction.operands), Mnemonic(getMnemonic(Checked.opcode)),
        Attributes(getInstructionDescriptor(Checked.opcode).get<FLOWAttributes>()) {}

  // Here the operands follow Attributes.operandForm, which knows only targets. Branches and kills
  // also take predicates and so have their own methods.
  bool checkPlain() { return checkFlags() && checkModifiers() && checkOperands(); }
  bool checkBranch();
  bool checkKill();

private:
  bool checkFlags();
  bool checkFlag(const AsmPrefix &Flag);
  bool checkWaveHint(const AsmPrefix &Flag, bool &Field, const char *Name);
  bool checkOldWaveHint(const AsmPrefix &Flag, bool &Field, const char *Text);
  bool checkRepeat(const AsmPrefix &Flag);
  bool checkModifiers();
  bool checkClusterWidth(const AsmInstructionModifier &Modifier);
  bool checkStateBit(const AsmInstructionModifier &Modifier);

  bool checkOperands();
  bool checkOptionalTarget();
  bool checkPredicate(const AsmOperand &Operand);
  bool checkTarget(const AsmOperand &Operand);
  bool checkDistance(const AsmOperand &Operand, int64_t Distance);
  bool checkNamedTarget(const AsmOperand &Operand, const AsmName &Name);

  // Expected is the middle of a sentence and has to end in "but ". With " has no operands but "
  // and two operands, the text after the mnemonic reads "has no operands but 2 were given".
  bool countError(const char *Expected) {
    return A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction),
                   Mnemonic, Expected, Operands.size(), " were given");
  }

  SemanticAnalyzer &A;
  CheckedInstruction &Checked;
  FlowFields &Fields;
  const AsmInstruction &Instruction;
  // This is a view of Instruction.operands and not a copy, so the object must not outlive the
  // instruction. The callers use it within a single expression.
  ArrayRef<AsmOperand> Operands;
  const char *Mnemonic;
  const FLOWAttributes &Attributes;
  // Set by (tb) and (fb). They fill the same fields as (fl) and (tl), so the fields alone can't
  // tell which spelling was used.
  bool HasOldWaveHint = false;
};

} // namespace

//===----------------------------------------------------------------------===//
// Flags
//===----------------------------------------------------------------------===//

bool FlowCheck::checkFlags() {
  return all_of(Instruction.prefixes, [&](const AsmPrefix &Flag) { return checkFlag(Flag); });
}

bool FlowCheck::checkFlag(const AsmPrefix &Flag) {
  // Joins the once-only test with a test of the architecture. The field is already set when the
  // second test fails, so its value means nothing after a false result.
  auto Set = [&](bool &Field, const char *Name, ArrayRef<ArchitectureRange> Architectures) {
    return setInstructionFlag(A, Field, Flag, Name) &&
           A.errorUnlessSupported(Architectures, DiagnosticKind::IllegalFlag, Flag.location,
                                  Mnemonic, " does not support ", Name, " flag");
  };
  // Turns a yes-or-no attribute into a list of architectures, so that (eq), (eolm) and (eogm) can
  // share Set with (eostsc), whose attribute is already such a list.
  auto If = [](bool IsAllowed) { return IsAllowed ? Everywhere : Nowhere; };
  switch (Flag.kind) {
  case Prefix::SS:
    return setInstructionFlag(A, Fields.ss, Flag, "(ss)");
  case Prefix::EQ:
    return Set(Fields.eq, "(eq)", If(Attributes.allowsEq));
  case Prefix::EOLM:
    return Set(Fields.eolm, "(eolm)", If(Attributes.allowsEolm));
  case Prefix::EOGM:
    return Set(Fields.eogm, "(eogm)", If(Attributes.allowsEogm));
  case Prefix::EOSTSC:
    return Set(Fields.eostsc, "(eostsc)", Attributes.eostscSince);
  case Prefix::FL:
    return checkWaveHint(Flag, Fields.fl, "(fl)");
  case Prefix::TL:
    return checkWaveHint(Flag, Fields.tl, "(tl)");
  // (tb) fills fl and (fb) fills tl, as their replacements do, so code that reads the fields
  // needn't know the old spellings.
  case Prefix::TB:
    return checkOldWaveHint(Flag, Fields.fl,
                            "Use of (tb) flag as dynamic wave pairing hint is deprecated, use (fl) "
                            "instead");
  case Prefix::FB:
    return checkOldWaveHint(Flag, Fields.tl,
                            "Use of (fb) flag as dynamic wave pairing hint is deprecated, use (tl) "
                            "instead");
  case Prefix::RPT:
  case Prefix::RPT1:
  case Prefix::RPT2:
  case Prefix::RPT3:
  case Prefix::RPT4:
  case Prefix::RPT5:
  case Prefix::RPT6:
  case Prefix::RPT7:
    return checkRepeat(Flag);
  default:
    return applyInstructionFlag(A, Checked, Flag);
  }
}

bool FlowCheck::checkWaveHint(const AsmPrefix &Flag, bool &Field, const char *Name) {
  // Only an old hint followed by a new one ends here. In the other order, (fl) and then (tb),
  // checkOldWaveHint finds the field set and reports a repeated hint.
  if (HasOldWaveHint)
    return A.error(DiagnosticKind::ConflictingModifier, Flag.location,
                   "Cannot combine old-style DWP hint with ", Name);
  return setInstructionFlag(A, Field, Flag, Name) &&
         A.errorUnlessSupported(Attributes.waveHintSince, DiagnosticKind::IllegalFlag,
                                Flag.location, Mnemonic, " does not support dynamic wave hints");
}

bool FlowCheck::checkOldWaveHint(const AsmPrefix &Flag, bool &Field, const char *Text) {
  // Either field counts, as the old spellings allow one hint in total: (tb) followed by (fb) is
  // reported although they fill different fields. The new (fl) and (tl) are each tested only
  // against themselves and can be combined.
  if (!checkSpecifiedOnce(A, Fields.fl || Fields.tl, DiagnosticKind::OverridingFlag, Flag.location,
                          "Dynamic wave hint", " flag") ||
      !A.errorUnlessSupported(Attributes.waveHintSince, DiagnosticKind::IllegalFlag, Flag.location,
                              Mnemonic, " does not support dynamic wave hints"))
    return false;
  Field = HasOldWaveHint = true;
  // The hint is already stored, so the result of the report only decides whether checking goes on.
  return A.report(DiagnosticKind::DeprecatedSyntax, Flag.location, Text);
}

bool FlowCheck::checkRepeat(const AsmPrefix &Flag) {
  // A nonzero Fields.repeatCount stands for an earlier repeat flag, so the field may be written
  // only after these tests.
  if (!checkOldRepeatFlag(A, Flag) ||
      !A.errorUnlessSupported(Attributes.repeatUntil, DiagnosticKind::IllegalFlag, Flag.location,
                              Mnemonic, " does not support (rpt*) flags") ||
      !checkSpecifiedOnce(A, Fields.repeatCount, DiagnosticKind::OverridingFlag, Flag.location,
                          "(rpt*)", " flag"))
    return false;
  // The table is indexed by the enumerator, so its rows have to stay in the order of Prefix.
  Fields.repeatCount = PrefixTable[unsigned(Flag.kind)].repeatCount;
  return true;
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

bool FlowCheck::checkModifiers() {
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers) {
    // This relies on the width suffixes standing together in Suffix, from W2 to W32. An enumerator
    // inserted between them would be taken for a width.
    bool IsWidth = Suffix::W2 <= Modifier.kind && Modifier.kind <= Suffix::W32;
    bool IsFine = IsWidth ? checkClusterWidth(Modifier)
                  : Modifier.kind == Suffix::NUMBER
                      ? checkStateBit(Modifier)
                      : A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                                " does not support given modifier");
    if (!IsFine)
      return false;
  }
  // An opcode that lists widths must be given one, which can only be known after the loop. The
  // optional is tested for presence, so an encoding of 0 counts as given.
  return Attributes.clusterWidths.empty() || Fields.clusterWidth ||
         A.error(DiagnosticKind::IllformedInstruction, getInstructionRange(Instruction), Mnemonic,
                 " requires a cluster width");
}

bool FlowCheck::checkClusterWidth(const AsmInstructionModifier &Modifier) {
  if (Attributes.clusterWidths.empty())
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not use cluster width");
  if (!checkSpecifiedOnce(A, Fields.clusterWidth.has_value(), DiagnosticKind::OverridingModifier,
                          Modifier.location, "Cluster width"))
    return false;
  const ClusterWidthOption *Option =
      find_if(Attributes.clusterWidths, [&](const ClusterWidthOption &Candidate) {
        return Candidate.modifier == Modifier.kind;
      });
  bool IsKnown = Option != Attributes.clusterWidths.end();
  // A width that isn't in the list is tested against Nowhere, so it gets the same message as one
  // that the architecture lacks. The return is also what keeps Option from being dereferenced at
  // the end of the list.
  if (!A.errorUnlessSupported(IsKnown ? Option->architectures : Nowhere,
                              DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                              " does not support this cluster width"))
    return false;
  Fields.clusterWidth = Option->encoding;
  return true;
}

bool FlowCheck::checkStateBit(const AsmInstructionModifier &Modifier) {
  if (!Attributes.allowsStateBitPosition)
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not use state bit position");
  if (!checkSpecifiedOnce(A, Fields.stateBit.has_value(), DiagnosticKind::OverridingModifier,
                          Modifier.location, "State bit position"))
    return false;
  // The value is stored before its range is tested, so if the report lets checking go on, a
  // position of 33 is still 33 in the field.
  Fields.stateBit = uint32_t(Modifier.value);
  return Modifier.value < 32 ||
         A.report(DiagnosticKind::OutOfRangeStateBitPos, Modifier.location, Modifier.value,
                  " is outside the valid range for state bit position [0, 31]");
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool FlowCheck::checkOperands() {
  switch (Attributes.operandForm) {
  case FlowOperandForm::NoOperands:
    return Operands.empty() || countError(" has no operands but ");
  case FlowOperandForm::OptionalTarget:
    return checkOptionalTarget();
  case FlowOperandForm::Target:
    return Operands.size() == 1 ? checkTarget(Operands[0])
                                : countError(" has 1 operand (target) but ");
  }
  llvm_unreachable("Unknown form of operands");
}

bool FlowCheck::checkOptionalTarget() {
  if (Operands.empty())
    return true;
  // A single operand is a target only where the architecture allows one. Elsewhere the message
  // reads like that of countError but points at the operand and not at the whole instruction.
  if (Operands.size() == 1)
    return A.errorUnlessSupported(Attributes.optionalTargetSince, DiagnosticKind::IllegalOperand,
                                  Operands[0].location, Mnemonic, " has no operands but ", 1,
                                  " were given") &&
           checkTarget(Operands[0]);
  // Two or more operands are wrong on each architecture. The wording depends on whether one would
  // have been accepted.
  return countError(A.isSupported(Attributes.optionalTargetSince)
                        ? " has 0 or 1 operand (optional target) but "
                        : " has no operands but ");
}

bool FlowCheck::checkBranch() {
  if (!checkFlags() || !checkModifiers())
    return false;
  // Brao and Braa take two predicates and the other kinds take one. The target comes last in both
  // forms, and the predicates are stored in the order in which they are written.
  bool HasTwoPredicates =
      Attributes.branchKind == BranchKind::Brao || Attributes.branchKind == BranchKind::Braa;
  if (HasTwoPredicates)
    return Operands.size() == 3
               ? checkPredicate(Operands[0]) && checkPredicate(Operands[1]) &&
                     checkTarget(Operands[2])
               : countError(" has 3 operands (2 predicates and one target offset) but ");
  return Operands.size() == 2 ? checkPredicate(Operands[0]) && checkTarget(Operands[1])
                              : countError(" has 2 operands (predicate and target) but ");
}

bool FlowCheck::checkKill() {
  // The count has to be tested before Operands[0] is read, since a kill without operands gets this
  // far.
  return checkFlags() && checkModifiers() &&
         (Operands.size() == 1 || countError(" has 1 operand (predicate) but ")) &&
         checkPredicate(Operands[0]);
}

bool FlowCheck::checkPredicate(const AsmOperand &Operand) {
  PredicateSource Source;
  for (const AsmOperandModifier &Flag : Operand.modifiers) {
    if (Flag.kind != OperandFlag::INVERTED)
      return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location, Mnemonic,
                     " only allows invert (!) modifier for predicate source");
    if (!checkSpecifiedOnce(A, Source.invert, DiagnosticKind::OverridingSourceFlag, Flag.location,
                            "Inversion", " source flag"))
      return false;
    // The flag is set and not toggled, so a second ! that is merely reported doesn't undo the
    // first.
    Source.invert = true;
  }
  const auto *Register = Operand.getAs<AsmRegister>();
  // The register's own check runs before its kind is tested, so a register that fails both gets
  // the message of the first.
  if (Register && !checkRegister(A, *Register, Operand.location))
    return false;
  if (!Register || Register->kind != RegisterKind::P)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic,
                   " source must be a predicate register");
  // A predicate register written without a component stands for component 0.
  Source.number = Register->component ? Register->component->component : 0;
  Fields.predicates.push_back(Source);
  return true;
}

bool FlowCheck::checkTarget(const AsmOperand &Operand) {
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalFlag, Operand.modifiers.front().location,
                   "Target operand of ", Mnemonic, " does not support any flags");
  if (const auto *Offset = Operand.getAs<AsmTargetOffset>())
    return checkDistance(Operand, Offset->value);
  if (const auto *Name = Operand.getAs<AsmName>())
    return checkNamedTarget(Operand, *Name);

  const auto *Immediate = Operand.getAs<AsmImmediate>();
  // Only an integer of full precision can be an offset that lacks its '#'. For any other operand
  // Value is null and the error at the end applies.
  const int64_t *Value = Immediate && Immediate->precision == Precision::Full
                             ? std::get_if<int64_t>(&Immediate->value)
                             : nullptr;
  // A bare 5 is reported with the hint "should be: #5". If checking goes on, it is treated just
  // like #5, range test included.
  if (Value)
    return A.report(DiagnosticKind::DeprecatedBranchTarget, Operand.location,
                    "Missing '#' in front of ", Mnemonic, " target operand; should be: #",
                    *Value) &&
           checkDistance(Operand, *Value);
  return A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic,
                 " target operand must be an offset (e.g. #-5) or a label",
                 Attributes.allowsPcRegTarget ? " or PCReg" : "");
}

bool FlowCheck::checkDistance(const AsmOperand &Operand, int64_t Distance) {
  // The truncated value is stored first, so the field and the message agree. For 4294967301, which
  // is 2^32 + 5, the target becomes 5 and the message names 5.
  Fields.target = int32_t(Distance);
  return isInt<32>(Distance) ||
         A.report(DiagnosticKind::OutOfRangeTargetOffset, Operand.location, Mnemonic,
                  " target operand must be a 32-bit signed immediate (will be truncated to ",
                  int32_t(Distance), ")");
}

bool FlowCheck::checkNamedTarget(const AsmOperand &Operand, const AsmName &Name) {
  // Only this keyword is singled out. Any other name, even one that is a keyword elsewhere, is
  // taken as a label.
  if (Name.keyword == Keyword::PCREG) {
    Fields.target = PcRegTarget();
    return Attributes.allowsPcRegTarget ||
           A.error(DiagnosticKind::IllegalTarget, Operand.location, Mnemonic,
                   " does not support using PCReg as target");
  }
  Fields.target = Name.text.str();
  // The analyzer gets the label with the place of its use. Whether the label is defined isn't
  // tested here, so a branch may name one that comes later.
  A.useLabel(Name.text, Operand.location);
  return true;
}

//===----------------------------------------------------------------------===//
// The checks
//===----------------------------------------------------------------------===//

bool checkFlowInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                          const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<FlowFields>(A, Checked, Instruction);
  return Fields && FlowCheck(A, Checked, *Fields, Instruction).checkPlain();
}

bool checkBranchInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                            const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<FlowFields>(A, Checked, Instruction);
  return Fields && FlowCheck(A, Checked, *Fields, Instruction).checkBranch();
}

bool checkKillInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                          const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<FlowFields>(A, Checked, Instruction);
  return Fields && FlowCheck(A, Checked, *Fields, Instruction).checkKill();
}

} // namespace zgpu::assembly
