//===- MachineInterpreter.h - Runs machine code to see what it stores -----===//
//
// Runs a machine function before or after register allocation. Moves, spills and
// branches do what they do on the GPU. Every other instruction makes its results out
// of its opcode and whatever it reads, so a wrong value anywhere is a wrong value in
// everything behind it. Registers and slots that nobody has written hold garbage, and
// calls leave garbage in the registers that they don't preserve.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_TESTS_BACKEND_REGISTERS_MACHINEINTERPRETER_H
#define ZGPU_TESTS_BACKEND_REGISTERS_MACHINEINTERPRETER_H

#include "llvm/CodeGen/MachineFunction.h"
#include <map>
#include <vector>

namespace zgpu {

class MachineInterpreter {
public:
  explicit MachineInterpreter(const llvm::MachineFunction &MF);

  /// Runs the function and returns what it has stored and passed to calls, in order. Ends after
  /// MaxEvents of these, or after far too many instructions.
  std::vector<uint64_t> run(unsigned MaxEvents);

private:
  using Slot = std::pair<unsigned, int64_t>; ///< kind of memory, number

  const llvm::MachineBasicBlock *step(const llvm::MachineInstr &MI);
  void compute(const llvm::MachineInstr &MI);
  uint32_t read(llvm::Register Reg);
  void write(llvm::Register Reg, uint32_t Value);
  uint32_t &cell(unsigned PhysReg);
  void passPHIs(const llvm::MachineBasicBlock &From, const llvm::MachineBasicBlock &To);
  void clobber(const uint32_t *Mask);
  uint64_t digest(const llvm::MachineInstr &MI);
  uint32_t garbage() {
    return Garbage = Garbage * 6364136223846793005ull + 1442695040888963407ull, Garbage >> 32;
  }

  const llvm::MachineFunction &MF;
  const llvm::TargetRegisterInfo &TRI;
  std::map<unsigned, uint32_t> VirtRegs, PhysRegs;
  std::map<Slot, uint32_t> Memory;
  std::vector<uint64_t> Events;
  uint64_t Garbage = 1;
  unsigned LaneChoices = 0;
};

} // namespace zgpu

#endif
