//===- AluFlags.h - Flags of arithmetic instructions ----------------------===//
//
// Instructions with two and with three sources take the same flags: (ss), (ul), repeats,
// or the nops that follow. Repeats and nops share their bits.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_ALUFLAGS_H
#define ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_ALUFLAGS_H

#include "Assembly/Assembler/Checks/CommonChecks.h"

namespace zgpu::assembly {

/// (rpt), which stands for (rpt1) in old texts.
inline bool checkOldRepeatFlag(SemanticAnalyzer &A, const AsmPrefix &Flag) {
  // Any other kind passes at once. For a bare (rpt), the result is whatever report returns: true
  // lets the caller go on and store the count, false stops it.
  return Flag.kind != Prefix::RPT ||
         A.report(DiagnosticKind::DeprecatedSyntax, Flag.location,
                  "Use of (rpt) flag without count is deprecated, use (rpt1) instead");
}

template <typename Fields>
bool checkRepeatFlag(SemanticAnalyzer &A, Fields &F, const AsmPrefix &Flag) {
  // The old spelling is dealt with first, so a bare (rpt) gets its deprecation notice even if a
  // conflict is found next.
  if (!checkOldRepeatFlag(A, Flag))
    return false;
  // Since both counts share bits, only one may be set. checkNopFlag tests the reverse case, so the
  // conflict is caught whichever flag is written first.
  if (F.nopCount)
    return A.error(DiagnosticKind::IllegalRepeat, Flag.location,
                   "Can't use (rpt*) flags together with merged nops");
  if (!checkSpecifiedOnce(A, F.repeatCount, DiagnosticKind::OverridingFlag, Flag.location, "(rpt*)",
                          " flag"))
    return false;
  F.repeatCount = PrefixTable[unsigned(Flag.kind)].repeatCount;
  return true;
}

template <typename Fields>
bool checkNopFlag(SemanticAnalyzer &A, Fields &F, const AsmPrefix &Flag) {
  if (F.repeatCount)
    return A.error(DiagnosticKind::IllegalMergedNop, Flag.location,
                   "Can't have merged nops when rpt flag is used");
  // A second nop flag is a report and not a plain error. If report lets it pass, the later count
  // replaces the earlier one.
  if (F.nopCount && !A.report(DiagnosticKind::OverridingFlag, Flag.location,
                              "Merged nops should not be set more than once"))
    return false;
  F.nopCount = PrefixTable[unsigned(Flag.kind)].nopCount;
  return true;
}

// Fields is any type with ss, ul, repeatCount and nopCount. Flags are applied in written order,
// and the first failure ends the loop with the earlier ones already stored in F.
template <typename Fields>
bool checkAluFlags(SemanticAnalyzer &A, CheckedInstruction &Checked, Fields &F,
                   const AsmInstruction &Instruction) {
  for (const AsmPrefix &Flag : Instruction.prefixes) {
    bool IsFine = true;
    switch (Flag.kind) {
    case Prefix::SS:
      F.ss = true;
      break;
    case Prefix::UL:
      F.ul = true;
      break;
    case Prefix::NOP1:
    case Prefix::NOP2:
    case Prefix::NOP3:
      IsFine = checkNopFlag(A, F, Flag);
      break;
    case Prefix::RPT:
    case Prefix::RPT1:
    case Prefix::RPT2:
    case Prefix::RPT3:
      IsFine = checkRepeatFlag(A, F, Flag);
      break;
    // Flags outside this group go to applyInstructionFlag, which gets Checked instead of F.
    default:
      IsFine = applyInstructionFlag(A, Checked, Flag);
    }
    if (!IsFine)
      return false;
  }
  return true;
}

} // namespace zgpu::assembly

#endif
