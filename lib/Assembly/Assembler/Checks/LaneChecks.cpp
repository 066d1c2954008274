//===- LaneChecks.cpp - Shuffles between lanes, ids and pipes -------------===//
//
// They have the datatypes of memory instructions, but only registers as operands.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/MemoryOperands.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

/// What an operand is called, and which registers it takes besides GPRs.
struct OperandRole {
  std::string name; ///< "Source 1 of shfl.up"
  // The register's kind must have exactly this precision. A kind without a precision never matches
  // and is refused.
  Precision precision;
  // Left empty when only GPRs are allowed.
  std::optional<RegisterFile> furtherFile;
  std::string expected; ///< "half GPR"
  bool isDestination = false;
};

// The role picks the kind of diagnostic, so the same test serves destinations and sources. Only
// the first flag is pointed at.
bool checkNoFlags(SemanticAnalyzer &A, const AsmOperand &Operand, const OperandRole &Role) {
  return Operand.modifiers.empty() ||
         A.error(Role.isDestination ? DiagnosticKind::IllegalDestinationFlag
                                    : DiagnosticKind::IllegalSourceFlag,
                 Operand.modifiers[0].location, Role.name, " does not support any flags");
}

bool checkRegisterOperand(SemanticAnalyzer &A, RegisterRef &Result, const AsmOperand &Operand,
                          const OperandRole &Role) {
  if (!checkNoFlags(A, Operand, Role))
    return false;
  // Shared by the two places that can refuse: the test of the written kind, and the test of the
  // file after the register was resolved.
  auto Refuse = [&] {
    return A.error(Role.isDestination ? DiagnosticKind::IllegalDestination
                                      : DiagnosticKind::IllegalSource,
                   Operand.location, Role.name, " must be a ", Role.expected);
  };
  const auto *Register = Operand.getAs<AsmRegister>();
  const RegisterKindInfo *Info = Register ? &getKindInfo(Register->kind) : nullptr;
  // The file is known to be present when it is compared with furtherFile, so an empty furtherFile
  // matches nothing and leaves only GPRs. Info is null for an operand that isn't a register, which
  // ends here as well.
  if (!Info || !Info->registerFile || Info->precision != Role.precision ||
      (Info->registerFile != RegisterFile::GPR && Info->registerFile != Role.furtherFile))
    return Refuse();
  // r63.x is the old name of the dummy register.
  return resolveRegisterOperand(A, Result, *Register, Operand.location) &&
         (Result.file != RegisterFile::Dummy || Refuse());
}

// For registers that count towards what the shader uses. The footprint is taken only after the
// register was accepted, with the precision of the role, which the register is known to have by
// then.
bool checkTrackedRegister(SemanticAnalyzer &A, RegisterRef &Result, const AsmOperand &Operand,
                          const OperandRole &Role) {
  return checkRegisterOperand(A, Result, Operand, Role) &&
         trackRegisterFootprint(A, Result, Role.precision, Operand.location);
}

// These instructions have no flags of their own, so anything but (sy) and (jp) is refused.
bool checkFlags(SemanticAnalyzer &A, CheckedInstruction &Checked,
                const AsmInstruction &Instruction) {
  return applyInstructionFlags(A, Checked, Instruction);
}

// Noun joins the two numbers and brings its own spaces: with 3 expected, " operands but " and 2
// given, the message ends in "expects 3 operands but 2 were provided".
bool checkOperandCount(SemanticAnalyzer &A, const AsmInstruction &Instruction, size_t Expected,
                       const char *Mnemonic, const char *Noun) {
  return Instruction.operands.size() == Expected ||
         A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Mnemonic,
                 " expects ", Expected, Noun, Instruction.operands.size(), " were provided");
}

} // namespace

//===----------------------------------------------------------------------===//
// Shuffles
//===----------------------------------------------------------------------===//

static bool checkShuffleModifiers(SemanticAnalyzer &A, LdstFields &Fields, ShuffleAccess &Access,
                                  const AsmInstruction &Instruction,
                                  const InstructionDescriptor &Descriptor) {
  // Kept apart from Fields.datatype so that a missing datatype can be told from a given one after
  // the loop.
  std::optional<LDSTDatatype> Datatype;
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers) {
    // Width and datatype modifiers may come in any order. Whatever isn't a shuffle width is handed
    // on as a datatype, so an unknown modifier is judged there.
    if (Modifier.kind != Suffix::W4 && Modifier.kind != Suffix::W8) {
      if (!checkLdstDatatypeModifier(A, Datatype, Modifier, Descriptor))
        return false;
      continue;
    }
    if (!checkSpecifiedOnce(A, Access.width != 0, DiagnosticKind::OverridingModifier,
                            Modifier.location, "Shuffle width modifier"))
      return false;
    // W4 is stored as 1 and W8 as 2. That leaves 0 for "not given", which the test above relies
    // on; the width may be left out.
    Access.width = Modifier.kind == Suffix::W4 ? 1 : 2;
  }
  if (!Datatype)
    return A.error(DiagnosticKind::MissingDataTypeModifier, getInstructionRange(Instruction),
                   Descriptor.mnemonic, " requires a datatype modifier");
  Fields.datatype = *Datatype;
  return true;
}

/// The lane, or what is combined with its number: a register or eight bits.
static bool checkShuffleLane(SemanticAnalyzer &A, ShuffleAccess &Access, const AsmOperand &Operand,
                             const char *Mnemonic) {
  // The role allows only registers, but its text also names the immediate, because an operand that
  // is neither is refused through the register check.
  const OperandRole Role = {formatMessage("Source 1 of ", Mnemonic), Precision::Full,
                            RegisterFile::UniformGPR,
                            "full precision GPR, uGPR, or unsigned 8-bit integer immediate"};
  const int64_t *Value = getDecimalImmediate(Operand);
  // The operand is checked as a register whenever it isn't a decimal immediate. Its precision is
  // full whatever the datatype is, unlike that of the other two operands.
  if (!Value)
    return checkTrackedRegister(A, Access.source1.emplace<RegisterRef>(), Operand, Role);
  if (!checkNoFlags(A, Operand, Role))
    return false;
  // Only the low eight bits are kept, and this happens before the test so that the field and the
  // message agree: 300 becomes 300 - 256 = 44.
  Access.source1 = uint8_t(*Value);
  // As an unsigned number a negative value is far above 255, so one comparison covers both ends.
  // -1 is reported and is stored as 255.
  return uint64_t(*Value) < 256 ||
         A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location, "Immediate source 1 of ",
                  Mnemonic, " must fit in 8 bits unsigned (will be interpreted as ",
                  unsigned(uint8_t(*Value)), ")");
}

bool checkShuffleInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                             const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<LdstFields>(A, Checked, Instruction);
  if (!Fields)
    return false;
  // Selects the kind of access that the fields hold. The reference stays valid only as long as no
  // other kind is put in its place.
  auto &Access = Fields->access.emplace<ShuffleAccess>();
  const InstructionDescriptor &Descriptor = getInstructionDescriptor(Checked.opcode);
  const char *Mnemonic = getMnemonic(Checked.opcode);
  if (!checkFlags(A, Checked, Instruction) ||
      !checkShuffleModifiers(A, *Fields, Access, Instruction, Descriptor) ||
      !checkOperandCount(A, Instruction, 3, Mnemonic, " operands but "))
    return false;

  // The datatype must have been read by now, as it decides whether the data registers are half or
  // full.
  Precision P = getDatatypePrecision(Fields->datatype);
  std::string Expected = formatMessage(getPrecisionName(P), " GPR");
  return checkTrackedRegister(
             A, Access.destination, Instruction.operands[0],
             {formatMessage("Destination of ", Mnemonic), P, std::nullopt, Expected, true}) &&
         checkTrackedRegister(
             A, Access.source0, Instruction.operands[1],
             {formatMessage("Source 0 of ", Mnemonic), P, std::nullopt, Expected}) &&
         checkShuffleLane(A, Access, Instruction.operands[2], Mnemonic);
}

//===----------------------------------------------------------------------===//
// Ids and pipes
//===----------------------------------------------------------------------===//

bool checkIdQueryInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                             const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<LdstFields>(A, Checked, Instruction);
  if (!Fields)
    return false;
  auto &Access = Fields->access.emplace<RegisterAccess>();
  const InstructionDescriptor &Descriptor = getInstructionDescriptor(Checked.opcode);
  const char *Mnemonic = getMnemonic(Checked.opcode);
  if (!checkFlags(A, Checked, Instruction) ||
      !checkLdstDatatype(A, *Fields, Instruction, Descriptor) ||
      !checkOperandCount(A, Instruction, 1, Mnemonic, " operand but "))
    return false;

  Precision P = getDatatypePrecision(Fields->datatype);
  OperandRole Role = {formatMessage("Destination of ", Mnemonic), P, std::nullopt,
                      formatMessage(getPrecisionName(P), " GPR"), true};
  // The text of the message is extended together with the allowed file, so that a refusal names
  // just what would have been accepted, for example "half GPR or uGPR".
  if (Descriptor.get<LDSTAttributes>().dataMayBeUniform) {
    Role.furtherFile = RegisterFile::UniformGPR;
    Role.expected += " or uGPR";
  }
  return checkTrackedRegister(A, Access.destinations.emplace_back(), Instruction.operands[0], Role);
}

bool checkPipeInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                          const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<LdstFields>(A, Checked, Instruction);
  if (!Fields)
    return false;
  auto &Access = Fields->access.emplace<RegisterAccess>();
  const InstructionDescriptor &Descriptor = getInstructionDescriptor(Checked.opcode);
  const char *Mnemonic = getMnemonic(Checked.opcode);
  // The attribute is dereferenced without a test, so each opcode that is sent here must have it
  // set. A form of 0 means a destination and two sources; other forms have a single source.
  const bool HasOneOperand = *Descriptor.get<LDSTAttributes>().pipeOperandForm != 0;
  if (!checkFlags(A, Checked, Instruction) ||
      !checkLdstDatatype(A, *Fields, Instruction, Descriptor) ||
      !checkOperandCount(A, Instruction, HasOneOperand ? 1 : 3, Mnemonic, " operands but "))
    return false;

  ArrayRef<AsmOperand> Operands = Instruction.operands;
  // The destination doesn't count as a register that the shader uses.
  if (!HasOneOperand && !checkRegisterOperand(A, Access.destinations.emplace_back(), Operands[0],
                                              {formatMessage("Destination of ", Mnemonic),
                                               Precision::Full, std::nullopt, "full GPR", true}))
    return false;
  // The first source follows the destination if there is one, which makes it operand 1, or operand
  // 0 in the short form.
  const AsmOperand &Source = Operands[HasOneOperand ? 0 : 1];
  // The reference is used up to the test of the number. Adding the second source may move the
  // elements, so that must remain the last step. The limit of 255 matches the message, as c64.x
  // has the number 64 * 4 = 256 and c63.w has 255.
  RegisterRef &Register = Access.sources.emplace_back();
  return checkTrackedRegister(A, Register, Source,
                              {formatMessage("Source 0 of ", Mnemonic), Precision::Full,
                               RegisterFile::Constant, "full GPR or constant register"}) &&
         (Register.number <= UINT8_MAX ||
          A.error(DiagnosticKind::IllegalSource, Source.location, "Source 0 of ", Mnemonic,
                  " must be a constant register below c64.x")) &&
         (HasOneOperand || checkTrackedRegister(A, Access.sources.emplace_back(), Operands[2],
                                                {formatMessage("Source 1 of ", Mnemonic),
                                                 Precision::Full, std::nullopt, "full GPR"}));
}

} // namespace zgpu::assembly
