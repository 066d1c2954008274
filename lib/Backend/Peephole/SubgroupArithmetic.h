//===- SubgroupArithmetic.h - A reduction or scan that isn't lowered yet --===//

#ifndef ZGPU_BACKEND_PEEPHOLE_SUBGROUPARITHMETIC_H
#define ZGPU_BACKEND_PEEPHOLE_SUBGROUPARITHMETIC_H

#include "llvm/CodeGen/MachineInstr.h"

namespace zgpu {

/// What one of the SUBG_ARITH instructions asks for. Values of 64 bits are pairs of registers,
/// the low word first; a pair goes by the name of its first one.
struct SubgroupArithmetic {
  enum ModeKind : unsigned { Reduce, InclusiveScan, ExclusiveScan, ClusteredReduce };

  explicit SubgroupArithmetic(llvm::MachineInstr &MI);

  llvm::MachineInstr &MI;
  bool Is64, IsHalf, IsFloat;
  ModeKind Mode;
  unsigned Kind; ///< row of SubgroupOperations.def
  unsigned ClusterSize;
  /// Identity is the value that changes nothing. It is in a uniform register.
  llvm::Register Result, Identity, Value;
  unsigned Opcode;              ///< combines two values
  bool HasHalfUniforms = false; ///< can a uniform register have half precision?

  unsigned getWords() const { return Is64 ? 2 : 1; }
  bool isMinOrMax() const { return Kind >= 2 && Kind <= 5; }
  /// Must a half value be converted on its way to a uniform register and back?
  bool needsConversion() const { return IsHalf && !HasHalfUniforms; }
  /// Moves between registers of the value's precision, and to and from uniform ones.
  unsigned getMove() const;
  unsigned getUniformMove() const;
};

} // namespace zgpu

#endif
