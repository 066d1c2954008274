//===- RawChecks.cpp - Words written as numbers ---------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"

using namespace llvm;

namespace zgpu::assembly {

bool checkRawInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                         const AsmInstruction &Instruction) {
  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  Checked.opcode = Opcode::RAW_INSTRUCTION;
  if (!A.options.allowRawInstructions)
    return A.error(DiagnosticKind::IllegalPseudoInstruction, getInstructionRange(Instruction),
                   "Use of raw instructions is not supported by the current configuration");
  if (!checkPlainStatement(A, Instruction, Name))
    return false;
  if (Instruction.operands.size() != 1)
    return A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Name,
                   " expects 1 integer operand but ", Instruction.operands.size(),
                   " were provided");
  const AsmOperand &Operand = Instruction.operands.front();
  if (!checkIndexedOperandHasNoFlags(A, Operand, Name, 0))
    return false;

  const auto *Immediate = Operand.getAs<AsmImmediate>();
  const uint64_t *Word = Immediate && Immediate->precision == Precision::Full
                             ? std::get_if<uint64_t>(&Immediate->value)
                             : nullptr;
  if (!Word)
    return A.error(DiagnosticKind::InvalidEncoding, Operand.location,
                   "Instruction encoding must be a 64-bit hex immediate");
  Checked.fields = RawEncoding{*Word};
  return true;
}

} // namespace zgpu::assembly
