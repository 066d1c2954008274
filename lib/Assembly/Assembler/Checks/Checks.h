//===- Checks.h - The checks of all kinds of statements -------------------===//
//
// Each statement has one check, which Dispatch.def names. It gets a fresh instruction to
// fill, and returns false when it has reported an error.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_CHECKS_H
#define ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_CHECKS_H

#include "Assembly/Assembler/SemanticAnalyzer.h"

namespace zgpu::assembly {

/// Calls the check of the statement.
bool dispatchInstructionCheck(SemanticAnalyzer &A, CheckedInstruction &Checked,
                              const AsmInstruction &Instruction);

using InstructionCheck = bool(SemanticAnalyzer &A, CheckedInstruction &Checked,
                              const AsmInstruction &Instruction);

#define CHECKED_BY(Routine, First, Last) InstructionCheck Routine;
#include "Assembly/Assembler/Checks/Dispatch.def"

/// Texts may say ldib.1.k for ldib.k.1.
bool checkConstantFileLoad(SemanticAnalyzer &A, CheckedInstruction &Checked,
                           const AsmInstruction &Instruction, std::optional<Opcode> OldSpellingOf);

/// Gives the declared constants their places, once the whole text is known.
void placeConstants(AsmProgram &Program);

} // namespace zgpu::assembly

#endif
