//===- EfuChecks.cpp - Elementary functions -------------------------------===//

#include "Assembly/Assembler/Checks/AluFlags.h"
#include "Assembly/Assembler/Checks/Checks.h"

using namespace llvm;

namespace zgpu::assembly {

// Checks an elementary-function instruction, which has one destination and one source, and fills
// its EfuFields on the way. checkEfuInstruction is the entry: it runs the flags, the shape, the
// destination and the source in that order and stops at the first check that returns false. The
// order carries data: the repeat count taken from the flags is needed by the source's (r) flag and
// by the register footprints, and the shape check ensures that both operands exist before they are
// indexed. Precisions are compared once both operands have passed.
static bool checkEfuFlags(SemanticAnalyzer &A, CheckedInstruction &Checked, EfuFields &Fields,
                          const AsmInstruction &Instruction) {
  for (const AsmPrefix &Flag : Instruction.prefixes) {
    switch (Flag.kind) {
    case Prefix::SS:
      Fields.ss = true;
      break;
    case Prefix::RPT:
    case Prefix::RPT1:
    case Prefix::RPT2:
    case Prefix::RPT3:
      // The count doubles as the record that a repeat was given, since a nonzero value converts to
      // true. The test must therefore come before the assignment below.
      if (!checkOldRepeatFlag(A, Flag) ||
          !checkSpecifiedOnce(A, Fields.repeatCount, DiagnosticKind::OverridingFlag, Flag.location,
                              "(rpt*)", " flag"))
        return false;
      Fields.repeatCount = PrefixTable[unsigned(Flag.kind)].repeatCount;
      break;
    default:
      // Longer repeats such as RPT4 have no case here, so they end in applyInstructionFlag, which
      // accepts only (sy) and (jp).
      if (!applyInstructionFlag(A, Checked, Flag))
        return false;
    }
  }
  return true;
}

static bool checkEfuShape(SemanticAnalyzer &A, const char *Mnemonic,
                          const AsmInstruction &Instruction) {
  if (!Instruction.modifiers.empty())
    return A.error(DiagnosticKind::IllegalModifier, Instruction.modifiers.front().location, "'",
                   Mnemonic, "' does not support modifiers");
  return Instruction.operands.size() == 2 ||
         A.error(DiagnosticKind::IncorrectOperandCount, Instruction.location, Mnemonic,
                 " expects 1 destination and 1 source operands");
}

static bool checkEfuDestination(SemanticAnalyzer &A, EfuFields &Fields, const AsmOperand &Operand) {
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalDestination, Operand.modifiers.front().location,
                   "EFU instructions do not support destination flags.");
  auto Refuse = [&] {
    return A.error(DiagnosticKind::IllegalDestination, Operand.location,
                   "Destination of EFU must be GPR, uGPR",
                   A.isSince(Oriole) ? ", EFU local register" : "",
                   ", or function pointer register");
  };
  if (Operand.getAs<AsmRelativeAddress>())
    return A.error(DiagnosticKind::IllegalDestination, Operand.location,
                   "Destination of EFU instruction cannot be relatively addressed");
  // A register written by name has no kind to read a precision from, so dstPrecision keeps the
  // value it already has.
  if (std::optional<RegisterRef> Named = getNamedRegister(Operand)) {
    Fields.dst = *Named;
  } else if (const auto *Register = Operand.getAs<AsmRegister>()) {
    if (!resolveRegisterOperand(A, Fields.dst, *Register, Operand.location))
      return false;
    // A kind without a precision of its own counts as full.
    Fields.dstPrecision = getKindInfo(Register->kind).precision.value_or(Precision::Full);
  } else {
    return Refuse();
  }

  // The branches above only fill Fields.dst. Whether its file can be a destination is decided
  // here, for named and ordinary registers alike.
  switch (Fields.dst.file) {
  case RegisterFile::GPR:
  case RegisterFile::UniformGPR:
  case RegisterFile::FunctionPointer:
    return true;
  case RegisterFile::EfuLocal:
    return A.errorUnlessSupported(SinceOriole, DiagnosticKind::UnsupportedOperandType,
                                  Operand.location, "EFU local register is not supported on ",
                                  getArchitectureName(A.architecture));
  default:
    return Refuse();
  }
}

static bool checkEfuSourceFlags(SemanticAnalyzer &A, EfuFields &Fields, const AsmOperand &Operand) {
  bool HasRepeatFlag = false;
  for (const AsmOperandModifier &Flag : Operand.modifiers) {
    bool IsFine = true;
    switch (Flag.kind) {
    case OperandFlag::NEG:
    case OperandFlag::NOT:
    case OperandFlag::ABS:
    case OperandFlag::ABSNEG:
      // A second modifier replaces the first instead of combining with it: if the report lets
      // checking go on, (neg) followed by (abs) leaves only the value for ABS. Both together have
      // their own flag, (absneg).
      IsFine = Fields.src.modifier == SourceModifier::None ||
               A.report(DiagnosticKind::OverridingSourceFlag, Flag.location,
                        "source flag overrides previous modifier");
      Fields.src.modifier = SourceModifier(OperandFlagTable[unsigned(Flag.kind)].value);
      break;
    // The test takes Fields.repeatCount, so the instruction's flags must have been read before the
    // source's.
    case OperandFlag::R:
      IsFine = checkRepeatSourceFlag(A, HasRepeatFlag, Fields.src.repeatApplies, Fields.repeatCount,
                                     Flag.location);
      break;
    case OperandFlag::LAST:
      IsFine = checkLastSourceFlag(A, Fields.src.last, Operand, Flag.location);
      break;
    default:
      IsFine = A.error(DiagnosticKind::IllegalSourceFlag, Flag.location,
                       "EFU source operands only support the following flags: (abs), (neg), "
                       "(absneg), (not), (r)");
    }
    if (!IsFine)
      return false;
  }
  return true;
}

bool checkEfuInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                         const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<EfuFields>(A, Checked, Instruction);
  if (!Fields || !checkEfuFlags(A, Checked, *Fields, Instruction) ||
      !checkEfuShape(A, getMnemonic(Checked.opcode), Instruction))
    return false;
  const AsmOperand &Destination = Instruction.operands[0], &Source = Instruction.operands[1];
  if (!checkEfuDestination(A, *Fields, Destination) || !checkEfuSourceFlags(A, *Fields, Source) ||
      !checkAluSourceOperand(A, Fields->src, Source))
    return false;

  const auto &Attributes = getInstructionDescriptor(Checked.opcode).get<EFUAttributes>();
  // Equal precisions need no conversion. A half source with a full destination, or the reverse, is
  // tested against the architectures that the opcode lists for it. The footprints come last, so
  // registers are tracked only for an instruction that passed everything else.
  return (Fields->src.precision == Fields->dstPrecision ||
          A.reportUnlessSupported(
              Attributes.destinationConversionArchitectures, DiagnosticKind::UnsupportedDC,
              getInstructionRange(Instruction),
              "Instruction requires destination convert but does not support it")) &&
         trackRegisterFootprint(A, Fields->dst, Fields->dstPrecision, Destination.location,
                                Fields->repeatCount, "repeat") &&
         trackSourceFootprint(A, Fields->src, Fields->repeatCount);
}

} // namespace zgpu::assembly
