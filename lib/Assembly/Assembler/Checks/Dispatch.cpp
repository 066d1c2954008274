//===- Dispatch.cpp - Which check belongs to which statement --------------===//

#include "Assembly/Assembler/Checks/Checks.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Finds the check for a statement by the number of its mnemonic. The enumerators take their
// numbers from the order of Words.def, and each row covers a range of them with both ends
// included. Dispatch.def supplies the rows here and the declarations in Checks.h, so the two
// agree. After the statement's own check succeeds, memory instructions get one more test, of the
// flags on their operands.
enum Word : uint16_t {
#define MNEMONIC_WORD(Name, Word, Opcode) Name,
#define DIRECTIVE_WORD(Name, Word) Name,
#include "Assembly/Vocabulary/Words.def"
};

struct CheckedWords {
  InstructionCheck *Check;
  Word First;
  Word Last;
};

constexpr CheckedWords Rows[] = {
#define CHECKED_BY(Routine, First, Last) {Routine, First, Last},
#include "Assembly/Assembler/Checks/Dispatch.def"
};

} // namespace

/// Memory instructions have one flag, on the count of plain loads and stores, and no bits for
/// others.
static bool checkOperandFlags(SemanticAnalyzer &A, const CheckedInstruction &Checked,
                              const AsmInstruction &Instruction) {
  // Depends on the record that the statement's check has filled, so it can only run afterwards.
  const auto *Fields = std::get_if<LdstFields>(&Checked.fields);
  if (!Fields)
    return true;
  const bool HasCount = std::holds_alternative<PlainAccess>(Fields->access);
  for (const AsmOperand &Operand : Instruction.operands)
    for (const AsmOperandModifier &Flag : Operand.modifiers)
      if (!HasCount || &Operand != &Instruction.operands.back())
        return A.error(DiagnosticKind::IllegalFlag, Flag.location, getMnemonic(Checked.opcode),
                       " does not support any flags on this operand");
  return true;
}

bool dispatchInstructionCheck(SemanticAnalyzer &A, CheckedInstruction &Checked,
                              const AsmInstruction &Instruction) {
  // The first row that contains the mnemonic decides, even if a later one would fit too.
  for (const CheckedWords &Row : Rows)
    if (Row.First <= Instruction.mnemonic && Instruction.mnemonic <= Row.Last)
      return Row.Check(A, Checked, Instruction) && checkOperandFlags(A, Checked, Instruction);
  return A.error(DiagnosticKind::UnimplementedFeature, Instruction.location,
                 MnemonicTable[Instruction.mnemonic].name, " cannot be assembled");
}

} // namespace zgpu::assembly
