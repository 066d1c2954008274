//===- SourceSlots.h - What may an instruction read? ----------------------===//
//
// Arithmetic reads constants, uniform registers, numbers and registers at an index itself, but only
// in some places and not all at once:
//
//                     source 0        source 1         source 2
//   two sources       anything        anything         -          one constant, uniform or number
//   a multiply-add    anything        no constant      anything   two constants
//   other three       anything        only registers   anything   two constants
//
// Before a rule puts such a value into an instruction, it asks here. Factors change places when
// that makes room.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PEEPHOLE_SOURCESLOTS_H
#define ZGPU_BACKEND_PEEPHOLE_SOURCESLOTS_H

#include "Backend/Peephole/Peephole.h"

namespace zgpu {

/// What shall take the place of a source. Nothing set: a register of the same kind.
struct NewSource {
  bool IsConstant = false;
  bool IsUniform = false;
  bool IsAtIndex = false;          ///< reached through a0
  bool IsLocal = false;            ///< in local memory
  llvm::Optional<uint32_t> Number; ///< the bits of an integer or a float
};

struct SourceSlot {
  unsigned Slot;       ///< the number of the source that the value becomes
  unsigned SwapTo = 0; ///< the operand that changes places with the old one, when not 0
  unsigned VectorBegin = 0, VectorEnd = 0; ///< of a texture: operands that change together
};

/// The place that New gets in MI when it replaces operand OpNum; none when it can't.
llvm::Optional<SourceSlot> getFoldableSrcSlot(const Peephole &P, const llvm::MachineInstr &MI,
                                              unsigned OpNum, const NewSource &New);

/// Puts New there, which is Reg unless it is a number. Factors change places with their modifiers.
/// Returns false when there is no such place.
bool setSource(Peephole &P, llvm::MachineOperand &Source, const NewSource &New, llvm::Register Reg);
bool setNumber(Peephole &P, llvm::MachineOperand &Source, uint32_t Number);

/// The number that a move puts into a register.
llvm::Optional<uint32_t> getNumber(const llvm::MachineInstr &Move);
/// Where the shared variable lies whose address a register holds; none for others.
llvm::Optional<uint32_t> getSharedPlace(const Peephole &P, const llvm::MachineOperand &Reg);
/// The float with these bits.
llvm::APFloat getFloat(uint32_t Number, bool IsHalf);
/// The constant register that an operand is; no register for others.
llvm::Register getConstant(const Peephole &P, const llvm::MachineOperand &Op);
/// The same, also behind moves and conversions to half floats.
llvm::Register traceToConstReg(const Peephole &P, const llvm::MachineOperand &Op);

} // namespace zgpu

#endif
