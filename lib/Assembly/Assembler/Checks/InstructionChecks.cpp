//===- InstructionChecks.cpp - Mnemonics, flags and places ----------------===//

#include "Assembly/Assembler/Checks/CommonChecks.h"

using namespace llvm;

namespace zgpu::assembly {

// Holds the checks and helpers that the instruction kinds share. checkOpcodeForArchitecture
// settles the opcode and refuses or warns about it by architecture, while the other functions test
// flags, modifiers and operand counts or compute names and ranges for messages. The checks return
// true when the caller may go on, so callers chain them with && and the first false ends the
// instruction. Flags pass through checkSpecifiedOnce before their field is written, because the
// field itself records that they were seen.
static bool checkDeprecations(SemanticAnalyzer &A, const InstructionDescriptor &Descriptor,
                              const AsmInstruction &Instruction) {
  for (const Deprecation &Entry : Descriptor.deprecations) {
    if (!A.isSince(Entry.since))
      continue;
    // The option decides both the severity and the result: as a warning the finding is added and
    // the next entry is looked at, as an error it ends the check.
    bool IsWarning = A.options.warningKinds[unsigned(DiagnosticKind::DeprecatedOpcode)];
    Diagnostic Finding(Instruction.location,
                       IsWarning ? DiagnosticSeverity::Warning : DiagnosticSeverity::Error,
                       DiagnosticKind::DeprecatedOpcode, "Use of ", Descriptor.mnemonic,
                       " is deprecated on ", getArchitectureName(A.architecture));
    Finding.addNote("This mnemonic was replaced by ", chooseReplacementMnemonic(Entry, Instruction),
                    " in ", getArchitectureName(Entry.since));
    A.add(std::move(Finding));
    if (!IsWarning)
      return false;
  }
  return true;
}

bool checkOpcodeForArchitecture(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                const AsmInstruction &Instruction, std::optional<Opcode> Override) {
  const MnemonicEntry &Entry = MnemonicTable[Instruction.mnemonic];
  assert(Entry.opcode && "A declaration has no opcode");
  // The argument of value_or is evaluated even when Override is given, so the table entry needs an
  // opcode in either case. The opcode is stored before the tests because later messages take their
  // mnemonic from it.
  Checked.opcode = Override.value_or(*Entry.opcode);
  const InstructionDescriptor &Descriptor = getInstructionDescriptor(Checked.opcode);

  if (Entry.isAlias &&
      !A.report(DiagnosticKind::UseOfMnemonicAlias, Instruction.location, Entry.name,
                " will be treated as an alias for ", Descriptor.mnemonic))
    return false;
  // Support comes first, so an opcode that the architecture lacks isn't also called deprecated.
  return A.errorUnlessSupported(Descriptor.supportedArchitectures,
                                DiagnosticKind::UnsupportedOpcode, Instruction.location,
                                Descriptor.mnemonic, " is not supported on ",
                                getArchitectureName(A.architecture)) &&
         checkDeprecations(A, Descriptor, Instruction);
}

// GivenBefore is the state before the current flag or modifier. The message is built from Name and
// Suffix: "(ss)" and " flag" give "(ss) flag should only be specified once".
bool checkSpecifiedOnce(SemanticAnalyzer &A, bool GivenBefore, DiagnosticKind Kind,
                        const SourceLocation &Location, StringRef Name, StringRef Suffix) {
  return !GivenBefore || A.report(Kind, Location, Name, Suffix, " should only be specified once");
}

bool setInstructionFlag(SemanticAnalyzer &A, bool &Flag, const AsmPrefix &Prefix, StringRef Name) {
  if (!checkSpecifiedOnce(A, Flag, DiagnosticKind::OverridingFlag, Prefix.location, Name, " flag"))
    return false;
  Flag = true;
  return true;
}

// Handles the two flags that are kept in CheckedInstruction itself and refuses the rest. Checks
// with flags of their own call it from the default case of their switch.
bool applyInstructionFlag(SemanticAnalyzer &A, CheckedInstruction &Checked, const AsmPrefix &Flag) {
  if (Flag.kind == Prefix::SY)
    return setInstructionFlag(A, Checked.sy, Flag, "(sy)");
  if (Flag.kind == Prefix::JP)
    return setInstructionFlag(A, Checked.jp, Flag, "(jp)");
  return A.error(DiagnosticKind::IllegalFlag, Flag.location, getMnemonic(Checked.opcode),
                 " does not support given flag");
}

bool applyInstructionFlags(SemanticAnalyzer &A, CheckedInstruction &Checked,
                           const AsmInstruction &Instruction) {
  return all_of(Instruction.prefixes,
                [&](const AsmPrefix &Flag) { return applyInstructionFlag(A, Checked, Flag); });
}

bool checkOperandHasNoFlags(SemanticAnalyzer &A, const AsmOperand &Operand, StringRef Mnemonic,
                            StringRef Name) {
  return Operand.modifiers.empty() ||
         A.error(DiagnosticKind::IllegalSourceFlag, Operand.modifiers.front().location, Name,
                 " of ", Mnemonic, " does not support any flags");
}

bool checkPlainStatement(SemanticAnalyzer &A, const AsmInstruction &Instruction, StringRef Name) {
  if (!Instruction.prefixes.empty())
    return A.error(DiagnosticKind::IllegalFlag, Instruction.prefixes.front().location, Name,
                   " does not support any instruction flags");
  return Instruction.modifiers.empty() ||
         A.error(DiagnosticKind::IllegalModifier, Instruction.modifiers.front().location, Name,
                 " does not support any modifiers");
}

bool checkIndexedOperandHasNoFlags(SemanticAnalyzer &A, const AsmOperand &Operand, StringRef Name,
                                   unsigned Index) {
  return Operand.modifiers.empty() ||
         A.error(DiagnosticKind::IllegalFlag, Operand.modifiers.front().location, "Operand ", Index,
                 " of ", Name, " does not support any flags");
}

// Tests only the form: no flags, no modifiers and one bare operand. That the operand is an
// integer, as the message says, is left to the caller.
bool checkDeclarationShape(SemanticAnalyzer &A, const AsmInstruction &Instruction, StringRef Name) {
  if (!checkPlainStatement(A, Instruction, Name))
    return false;
  if (Instruction.operands.size() != 1)
    return A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Name,
                   " expects 1 integer operand but ", Instruction.operands.size(),
                   " were provided");
  const auto &Flags = Instruction.operands.front().modifiers;
  return Flags.empty() || A.error(DiagnosticKind::IllegalFlag, Flags.front().location,
                                  "Operand of ", Name, " does not support any flags");
}

// Gives nothing for an operand that isn't a name, for a name that isn't a keyword, and for a
// keyword of another kind, so a caller can't mix up values of different kinds.
std::optional<uint32_t> getKeywordValue(const AsmOperand &Operand, ValueKind Kind) {
  const auto *Name = Operand.getAs<AsmName>();
  if (!Name || !Name->keyword)
    return std::nullopt;
  const KeywordValue &Value = KeywordTable[unsigned(*Name->keyword)];
  return Value.kind == Kind ? std::optional<uint32_t>(Value.value) : std::nullopt;
}

// Widens the mnemonic's location to the first prefix and the last operand. Modifiers matter only
// without operands, since they stand between the mnemonic and the operands.
SourceLocation getInstructionRange(const AsmInstruction &Instruction) {
  SourceLocation Range = Instruction.location;
  if (!Instruction.prefixes.empty())
    mergeLocations(Range, Instruction.prefixes.front().location);
  if (!Instruction.operands.empty())
    mergeLocations(Range, Instruction.operands.back().location);
  else if (!Instruction.modifiers.empty())
    mergeLocations(Range, Instruction.modifiers.back().location);
  return Range;
}

const char *getPrecisionName(Precision P) { return P == Precision::Half ? "half" : "full"; }

} // namespace zgpu::assembly
