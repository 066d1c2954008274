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

  /// Calls the function. Integers of up to 32 bits lie in registers of their own; pointers take two
  /// when they are as wide.
  uint64_t run(llvm::ArrayRef<uint64_t> Arguments);
  /// What addresses from Address on mean.
  void mapGlobalMemory(uint64_t Address, llvm::MutableArrayRef<uint8_t> Bytes) {
    GlobalAddress = Address;
    GlobalMemory = Bytes;
  }
  /// Constant registers keep their values from call to call.
  void setConstant(llvm::Register Reg, uint32_t Value) { Constants[Reg] = Value; }
  /// An instruction that can't be run, or too many of them; empty when all went well.
  const std::string &getProblem() const { return Problem; }

private:
  /// A register, or the half of one.
  class Cell {
  public:
    Cell(SelectedCode &Code, unsigned Reg) : Code(Code), Reg(Reg) {}
    operator uint32_t() const { return Code.read(Reg); }
    Cell &operator=(uint32_t Value) {
      Code.write(Reg, Value);
      return *this;
    }

  private:
    SelectedCode &Code;
    unsigned Reg;
  };
  Cell reg(llvm::Register R) { return Cell(*this, R); }
  uint32_t read(unsigned Reg);
  void write(unsigned Reg, uint32_t Value);
  uint32_t value(const llvm::MachineOperand &MO);
  const llvm::MachineBasicBlock *step(const llvm::MachineInstr &MI);
  void loadConstants();
  bool compute(const llvm::MachineInstr &MI, unsigned Repeat);
  bool accessMemory(const llvm::MachineInstr &MI);
  uint8_t *getMemory(uint64_t Address, unsigned Size, bool IsGlobal);
  llvm::Register findStackPointer() const;
  void passPHIs(const llvm::MachineBasicBlock &From, const llvm::MachineBasicBlock &To);

  const llvm::MachineFunction &MF;
  const llvm::TargetInstrInfo &TII;
  std::map<unsigned, uint32_t> Regs, Constants;
  std::vector<uint32_t> FrameAddresses;
  std::vector<uint8_t> Memory;
  uint64_t GlobalAddress = 0;
  llvm::MutableArrayRef<uint8_t> GlobalMemory;
  std::string Problem;
};

} // namespace zgpu

#endif
