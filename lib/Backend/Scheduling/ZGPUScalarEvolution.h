//===- ZGPUScalarEvolution.h - What registers hold, as sums ---------------===//
//
//   %1 = IADDri %0, 2
//   %2 = ISHLri %1, 3         %2 = 8 * %0 + 16
//
// Two samples often read places that differ by a constant, though they compute them in different
// ways. Written as sums of products of what isn't known, the difference shows. The function is in
// SSA form and doesn't change.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ZGPUSCALAREVOLUTION_H
#define ZGPU_BACKEND_SCHEDULING_ZGPUSCALAREVOLUTION_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include <map>

namespace zgpu {

class ZGPUScalarEvolution {
public:
  using MachineInstr = llvm::MachineInstr;
  using Register = llvm::Register;
  /// Products of registers, in ascending order, with their factors. The constant has no registers.
  using Sum = std::map<std::vector<unsigned>, double>;

  explicit ZGPUScalarEvolution(const llvm::MachineRegisterInfo &MRI) : MRI(MRI) {}

  const Sum &getMachineSCEV(Register Reg, unsigned Depth = 0);
  /// How far the coordinate of A is behind that of B, or none: they depend on different things.
  llvm::Optional<double> getTexCoordDifference(const MachineInstr &A, const MachineInstr &B,
                                               unsigned Component);
  /// The same when it is a constant, whatever the registers hold; else none.
  llvm::Optional<double> getConstantDifference(const MachineInstr &A, const MachineInstr &B,
                                               unsigned Component);
  /// Numbers the samples by rows, and from left to right. What can't be compared with the last of
  /// them gets no number.
  llvm::DenseMap<const MachineInstr *, unsigned>
  orderSamplesByCoordinates(llvm::ArrayRef<const MachineInstr *> Samples);

private:
  llvm::Optional<Sum> createMachineSCEV(const MachineInstr &MI, unsigned Depth);
  void traceDifference(const Sum &A, const Sum &B, const Sum &Difference) const;

  const llvm::MachineRegisterInfo &MRI;
  std::map<unsigned, Sum> Known; ///< by register
};

} // namespace zgpu

#endif
