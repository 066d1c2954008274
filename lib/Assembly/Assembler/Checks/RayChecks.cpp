//===- RayChecks.cpp - Instructions that trace rays -----------------------===//
//
// They read and write runs of registers, and have no modifiers.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/MemoryOperands.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

/// One operand: what it is called, and how many registers follow the one that is written.
struct RayOperand {
  const char *name;
  uint32_t furtherRegisters;
  bool isDestination = false;
};

class RayCheck {
public:
  RayCheck(SemanticAnalyzer &A, LdstFields &Fields, const AsmInstruction &Instruction,
           const char *Mnemonic)
      : A(A), Access(Fields.access.emplace<RegisterAccess>()), Instruction(Instruction),
        Operands(Instruction.operands), Mnemonic(Mnemonic) {}

  bool checkIntersection(bool HasSource2);
  bool checkTraversal();

private:
  bool checkCount(size_t Expected);
  bool checkNode(const AsmOperand &Operand);
  bool checkRegister(const AsmOperand &Operand, const RayOperand &Role, bool TakesUniform);

  SemanticAnalyzer &A;
  RegisterAccess &Access;
  const AsmInstruction &Instruction;
  ArrayRef<AsmOperand> Operands;
  const char *Mnemonic;
};

} // namespace

bool RayCheck::checkCount(size_t Expected) {
  return Operands.size() == Expected ||
         A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Mnemonic,
                 " expects ", Expected, " operands but ", Operands.size(), " were provided");
}

bool RayCheck::checkRegister(const AsmOperand &Operand, const RayOperand &Role, bool TakesUniform) {
  const RegisterRole Register = {
      Role.isDestination ? DiagnosticKind::IllegalDestination : DiagnosticKind::IllegalSource,
      formatMessage(Role.name, " of ", Mnemonic), Role.isDestination && TakesUniform};
  if (!Operand.modifiers.empty())
    return A.error(Role.isDestination ? DiagnosticKind::IllegalDestinationFlag
                                      : DiagnosticKind::IllegalSourceFlag,
                   Operand.modifiers.front().location, Register.name,
                   TakesUniform ? " does not support any flags"
                                : " does not support any operand flags");
  const char *Text = TakesUniform ? " must be a register" : " must be a GPR";
  const auto *Written = Operand.getAs<AsmRegister>();
  if (!Written)
    return A.error(Register.kind, Operand.location, Register.name, Text);
  RegisterRef &Result =
      Role.isDestination ? Access.destinations.emplace_back() : Access.sources.emplace_back();
  if (!(TakesUniform ? resolveShortRegister(A, Result, *Written, Operand.location, Register)
                     : resolveRegisterOperand(A, Result, *Written, Operand.location)))
    return false;
  if (!TakesUniform && Result.file != RegisterFile::GPR)
    return A.error(Register.kind, Operand.location, Register.name, Text);
  return checkRegisterPrecision(A, *Written, Precision::Full, Operand.location, Register) &&
         trackRegisterFootprint(A, Result, Precision::Full, Operand.location, Role.furtherRegisters,
                                "additional count");
}

/// [r2.x]: the address of the tree's nodes. A constant can hold it, too.
bool RayCheck::checkNode(const AsmOperand &Operand) {
  constexpr uint32_t NumShortConstants = 256;
  const RegisterRole Role = {DiagnosticKind::IllegalSource,
                             formatMessage("Source 0 AR of ", Mnemonic)};
  if (!checkOperandHasNoFlags(A, Operand, Mnemonic, "Source 0 AR"))
    return false;
  const auto *Address = Operand.getAs<AsmMemoryAddress>();
  if (!Address || !Address->base)
    return A.error(Role.kind, Operand.location, Role.name, " must be a register");
  if (Address->offsetRegister || Address->shift || (Address->offset && Address->offset->value))
    return A.error(Role.kind, Operand.location, Role.name, " must be a register without an offset");

  const AsmLocatedRegister &Base = *Address->base;
  RegisterRef &Result = Access.sources.emplace_back();
  const bool IsConstant = Base.kind == RegisterKind::C;
  if (!(IsConstant ? resolveRegisterOperand(A, Result, Base, Base.location)
                   : resolveShortRegister(A, Result, Base, Base.location, Role)))
    return false;
  if (IsConstant && Result.number >= NumShortConstants)
    return A.error(Role.kind, Base.location, Role.name, " can only be a constant up to c63.w");
  return checkRegisterPrecision(A, Base, Precision::Full, Base.location, Role) &&
         trackRegisterFootprint(A, Result, Precision::Full, Operand.location,
                                A.program.attributes64BitAddress, "additional count");
}

bool RayCheck::checkIntersection(bool HasSource2) {
  return checkCount(HasSource2 ? 5 : 4) &&
         checkRegister(Operands[0], {"Destination", 4, true}, /*TakesUniform=*/true) &&
         checkNode(Operands[1]) && checkRegister(Operands[2], {"Source 0", 0}, true) &&
         checkRegister(Operands[3], {"Source 1", 7}, true) &&
         (!HasSource2 || checkRegister(Operands[4], {"Source 2", 0}, true));
}

bool RayCheck::checkTraversal() {
  return checkCount(4) &&
         checkRegister(Operands[0], {"Destination 0", 11, true}, /*TakesUniform=*/false) &&
         checkRegister(Operands[1], {"Destination 1", 0, true}, false) &&
         checkRegister(Operands[2], {"Source 0", 11}, false) &&
         checkRegister(Operands[3], {"Source 1", 2}, false);
}

bool checkRayInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                         const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<LdstFields>(A, Checked, Instruction);
  const char *Mnemonic = getMnemonic(Checked.opcode);
  if (!Fields || !applyInstructionFlags(A, Checked, Instruction))
    return false;
  if (!Instruction.modifiers.empty())
    return A.error(DiagnosticKind::IllegalModifier, Instruction.modifiers.front().location,
                   Mnemonic, " does not support any modifiers");
  RayCheck Check(A, *Fields, Instruction, Mnemonic);
  const auto &Attributes = getInstructionDescriptor(Checked.opcode).get<LDSTAttributes>();
  if (Attributes.impliedDatatype)
    Fields->datatype = *Attributes.impliedDatatype;
  const auto &Form = Attributes.rayIntersectionForm;
  return Form ? Check.checkIntersection(*Form == 1) : Check.checkTraversal();
}

} // namespace zgpu::assembly
