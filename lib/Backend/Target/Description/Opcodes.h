//===- Opcodes.h - Opcodes and the target-flags word ----------------------===//
//
// The target flags (MCInstrDesc::TSFlags) answer most questions about an opcode. ZGPUInstr.td says
// what they mean; the enumerators here are made from it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_OPCODES_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_OPCODES_H

#include "llvm/ADT/StringRef.h"
#include "llvm/CodeGen/TargetOpcodes.h"
#include "llvm/MC/MCInstrDesc.h"

#define GET_INSTRINFO_ENUM
#include "Backend/Target/Description/ZGPUGenInstrInfo.inc"

namespace llvm::ZGPU {

#define GET_ZGPUInstrClass_DECL
#define GET_DataType_DECL
#define GET_TargetFlag_DECL
#include "Backend/Target/Description/ZGPUGenTargetFlags.inc"
#undef GET_ZGPUInstrClass_DECL
#undef GET_DataType_DECL
#undef GET_TargetFlag_DECL

/// What data-type queries answer for an instruction without one.
constexpr unsigned NoDataType = 9;

/// A source that may be a register or an immediate. LLVM leaves this number free.
enum OperandType : unsigned { OPERAND_REG_OR_IMM = 5 };
static_assert(unsigned(OPERAND_REG_OR_IMM) > MCOI::OPERAND_PCREL &&
              unsigned(OPERAND_REG_OR_IMM) < MCOI::OPERAND_FIRST_GENERIC);

inline bool isGenericOpcode(unsigned Opcode) { return Opcode <= TargetOpcode::GENERIC_OP_END; }

/// The operation that an opcode is a form of: ADDri and ADDrr are forms of ADD.
namespace Family {
#define GET_FAMILY_ENUM
#include "Backend/Target/Description/ZGPUGenFamilies.inc"
} // namespace Family

extern const uint16_t OpcodeFamilies[]; ///< by opcode, from the first one of ours on
/// Family::Generic for LLVM's opcodes.
inline unsigned getFamily(unsigned Opcode) {
  return isGenericOpcode(Opcode) ? unsigned(Family::Generic) : OpcodeFamilies[Opcode - AADDBAs32Mi];
}
/// What follows the family in the opcode's name, "rr" for ADDrr. For operands it has a letter each:
/// r register, i immediate, a reached through a0, l local memory at a0 plus an offset, d local
/// memory at an immediate address.
StringRef getForm(unsigned Opcode);
/// The opcode of a family with this form, 0 when there is none.
unsigned getOpcode(unsigned Family, StringRef Form);

/// Bits Width at Position of a flags word.
constexpr unsigned getFlagsField(uint64_t Flags, unsigned Position, unsigned Width) {
  return Flags >> Position & ((1u << Width) - 1);
}
constexpr bool hasFlag(uint64_t Flags, TargetFlag F) { return Flags >> F & 1; }

} // namespace llvm::ZGPU

#endif
