//===- ArchitectureDeclaration.cpp - dcl_archtype -------------------------===//
//
// Says for which architecture the statements behind it are meant. When the caller of the
// assembler has chosen one, it is only checked.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"

using namespace llvm;

namespace zgpu::assembly {

/// The architectures that we assemble for, each with its other name.
static std::string formatArchitectureList() {
  std::string List;
  for (const ArchitectureNode &Node : architectureTree) {
    if (!Node.supported)
      continue;
    List += (List.empty() ? "" : ", ") + std::string(getArchitectureName(Node.id));
    if (Node.id == Loon)
      List += " (Nightjar)";
    if (Node.id == Oriole)
      List += " (Merlin)";
  }
  return List;
}

bool checkArchitectureDeclaration(SemanticAnalyzer &A, CheckedInstruction &,
                                  const AsmInstruction &Instruction) {
  const char *Name = MnemonicTable[Instruction.mnemonic].name;
  if (!checkDeclarationShape(A, Instruction, Name))
    return false;
  const AsmOperand &Operand = Instruction.operands.front();
  std::optional<uint32_t> Declared = getKeywordValue(Operand, ValueKind::Architecture);
  if (!Declared)
    return A.error(DiagnosticKind::InvalidOperand, Operand.location, "Operand of ", Name,
                   " must be one of: ", formatArchitectureList());
  if (A.options.architecture)
    return true;
  A.architecture = *Declared;
  return architectureTree[*Declared].supported ||
         A.error(DiagnosticKind::UnsupportedArchitecture, Operand.location,
                 getArchitectureName(*Declared),
                 " is not supported by the current assembler and must be one of: ",
                 formatArchitectureList());
}

} // namespace zgpu::assembly
