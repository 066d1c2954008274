//===- SelectedCode.h - Runs machine code as it comes out of selection ----===//
//
// Instructions do here what they do on the GPU, to the last bit. So a test can say what
// a function must return instead of which instructions it consists of.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TESTS_BACKEND_SELECTION_SELECTEDCODE_H
#define ZGPU_TESTS_BACKEND_SELECTION_SELECTEDCODE_H

#include "llvm/CodeGen/MachineFunction.h"
#include <map>
#include <string>
#include <vector>

namespace zgpu {

class SelectedCode {
public:
  explicit SelectedCode(const llvm::MachineFunction &MF);

  /// Calls the function. Arguments of 32 and of fewer bits lie in registers of their own.
  uint64_t run(llvm::ArrayRef<uint64_t> Arguments);
  /// An instruction that can't be run, or too many of them; empty when all went well.
  const std::string &getProblem() const { return Problem; }

private:
  uint32_t &reg(llvm::Register R) { return Regs[R]; }
  uint32_t value(const llvm::MachineOperand &MO);
  const llvm::MachineBasicBlock *step(const llvm::MachineInstr &MI);
  bool compute(const llvm::MachineInstr &MI);
  bool accessMemory(const llvm::MachineInstr &MI);
  void passPHIs(const llvm::MachineBasicBlock &From, const llvm::MachineBasicBlock &To);

  const llvm::MachineFunction &MF;
  const llvm::TargetInstrInfo &TII;
  std::map<unsigned, uint32_t> Regs;
  std::vector<uint32_t> FrameAddresses;
  std::vector<uint8_t> Memory;
  std::string Problem;
};

} // namespace zgpu

#endif
