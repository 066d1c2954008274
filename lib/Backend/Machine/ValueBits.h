//===- ValueBits.h - What is known of a register's bits -------------------===//
//
//   KnownValues Values(MF.getRegInfo());
//   if (Values.get(Reg).getActiveBits() <= 8) ...
//
// The answer comes from the instructions that compute the register, in SSA form: a mask, a shift, a
// compare, a load of a byte. A PHI says nothing. Floats are just bits.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_VALUEBITS_H
#define ZGPU_BACKEND_MACHINE_VALUEBITS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/CodeGen/Register.h"
#include "llvm/IR/ConstantRange.h"
#include "llvm/Support/KnownBits.h"

namespace llvm {
class MachineInstr;
class MachineRegisterInfo;
} // namespace llvm

namespace zgpu {

struct ValueBits {
  llvm::KnownBits Known;
  llvm::ConstantRange Range;

  /// Nothing is known.
  explicit ValueBits(unsigned Width = 32) : Known(Width), Range(Width, /*isFullSet=*/true) {}
  /// Each of the two also says something about the other.
  ValueBits(const llvm::KnownBits &Known, const llvm::ConstantRange &Range);
  explicit ValueBits(const llvm::KnownBits &Known)
      : ValueBits(Known, llvm::ConstantRange::getFull(Known.getBitWidth())) {}
  explicit ValueBits(const llvm::ConstantRange &Range)
      : ValueBits(llvm::KnownBits(Range.getBitWidth()), Range) {}
  static ValueBits constant(unsigned Width, uint64_t Value);

  unsigned getWidth() const { return Known.getBitWidth(); }
  bool isUnknown() const { return Known.isUnknown() && Range.isFullSet(); }
  bool isConstant() const { return Known.isConstant(); }
  uint64_t getConstant() const { return Known.getConstant().getZExtValue(); }
  /// How many of the low bits may be set.
  unsigned getActiveBits() const { return getWidth() - Known.countMinLeadingZeros(); }
  bool isTruthValue() const { return getActiveBits() <= 1; }
  /// How many low bits the value has as a signed number, with its sign.
  unsigned getSignedBits() const;

  ValueBits resize(unsigned Width, bool IsSigned) const;
};

class KnownValues {
public:
  explicit KnownValues(const llvm::MachineRegisterInfo &MRI) : MRI(MRI) {}

  /// 32 bits wide; halves and bytes have 16, predicates one.
  ValueBits get(llvm::Register Reg) { return get(Reg, 0); }
  /// A source of integer arithmetic with its modifiers, as wide as the instruction computes.
  ValueBits getSource(const llvm::MachineInstr &MI, unsigned Source) {
    return getSource(MI, Source, 0);
  }
  /// The source that the result of integer arithmetic is equal to, or -1.
  int findSameSource(const llvm::MachineInstr &MI);
  /// Is MI integer arithmetic that can be calculated here?
  static bool canCalculate(const llvm::MachineInstr &MI);
  /// Registers that have changed their meaning.
  void forget() { Values.clear(); }

private:
  unsigned getWidth(llvm::Register Reg) const;
  ValueBits get(llvm::Register Reg, unsigned Depth);
  ValueBits getSource(const llvm::MachineInstr &MI, unsigned Source, unsigned Depth);
  ValueBits compute(const llvm::MachineInstr &MI, llvm::Register Reg, unsigned Depth);
  ValueBits convert(const llvm::MachineInstr &MI, unsigned Depth);
  ValueBits calculate(const llvm::MachineInstr &MI, unsigned Width, unsigned Depth);

  const llvm::MachineRegisterInfo &MRI;
  llvm::DenseMap<unsigned, ValueBits> Values;
};

} // namespace zgpu

#endif
