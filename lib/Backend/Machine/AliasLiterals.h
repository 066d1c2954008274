//===- AliasLiterals.h - Numbers that texture instructions read -----------===//
//
// Where the chip has aliases, a source of a texture instruction may be a number. As long as it is
// an operand, a register stands for it: one of the last in the constant file, which no instruction
// word can name. ModuleFacts::AliasRegisterValues has the numbers, in the order of these registers.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_ALIASLITERALS_H
#define ZGPU_BACKEND_MACHINE_ALIASLITERALS_H

#include "Backend/Target/Description/Registers.h"
#include "Backend/Target/ZGPUTargetMachine.h"

namespace zgpu {

constexpr unsigned NumAliasLiterals = 256;
constexpr unsigned FirstAliasLiteral = llvm::ZGPU::NUM_CONST_FULL - NumAliasLiterals;

/// Null for all other registers.
inline const llvm::MachineOperand *getAliasLiteral(const ModuleFacts &Facts, unsigned Reg) {
  const unsigned Index =
      llvm::ZGPU::isConstFull(Reg)   ? Reg - llvm::ZGPU::CONST_FULL0 - FirstAliasLiteral
      : llvm::ZGPU::isConstHalf(Reg) ? Reg - llvm::ZGPU::CONST_HALF0 - FirstAliasLiteral
                                     : NumAliasLiterals;
  return Index < Facts.AliasRegisterValues.size() ? &Facts.AliasRegisterValues[Index] : nullptr;
}

/// The register for a number, or none when there are too many.
inline llvm::Register makeAliasLiteral(ModuleFacts &Facts, const llvm::MachineOperand &Number,
                                       bool IsHalf) {
  auto &Values = Facts.AliasRegisterValues;
  const unsigned Index =
      llvm::find_if(
          Values, [&](const llvm::MachineOperand &Other) { return Other.isIdenticalTo(Number); }) -
      Values.begin();
  if (Index == NumAliasLiterals)
    return {};
  if (Index == Values.size()) {
    Values.push_back(Number);
    Values.back().clearParent();
  }
  return IsHalf ? llvm::ZGPU::constHalf(FirstAliasLiteral + Index)
                : llvm::ZGPU::constFull(FirstAliasLiteral + Index);
}

} // namespace zgpu

#endif
