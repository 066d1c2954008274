//===- InstrBuilder.h - Adds operands to selected instructions ------------===//
//
// A value has registers in a row, and whoever selects counts on from the first:
//
//   MIB.addReg(First + Component)
//
// The component often comes from the module. LLVM would write beyond its table for a
// register that the function doesn't have, so all instructions are built with this one.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SELECTION_INSTRBUILDER_H
#define ZGPU_BACKEND_SELECTION_INSTRBUILDER_H

#include "Backend/Target/Description/Registers.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include <cassert>

namespace zgpu {

/// LLVM's builder with that check.
class InstrBuilder : public llvm::MachineInstrBuilder {
  using Base = llvm::MachineInstrBuilder;

public:
  InstrBuilder() = default;
  InstrBuilder(const Base &MIB, const llvm::MachineRegisterInfo &MRI) : Base(MIB), MRI(&MRI) {}

  const InstrBuilder &addReg(llvm::Register Reg, unsigned Flags = 0) const {
    check(Reg);
    Base::addReg(Reg, Flags);
    return *this;
  }
  const InstrBuilder &addDef(llvm::Register Reg, unsigned Flags = 0) const {
    return addReg(Reg, Flags | llvm::RegState::Define);
  }
  const InstrBuilder &add(const llvm::MachineOperand &Operand) const {
    if (Operand.isReg())
      check(Operand.getReg());
    Base::add(Operand);
    return *this;
  }
  const InstrBuilder &addImm(int64_t Value) const { return Base::addImm(Value), *this; }
  const InstrBuilder &addCImm(const llvm::ConstantInt *Value) const {
    return Base::addCImm(Value), *this;
  }
  const InstrBuilder &addFPImm(const llvm::ConstantFP *Value) const {
    return Base::addFPImm(Value), *this;
  }
  const InstrBuilder &addMBB(llvm::MachineBasicBlock *MBB) const {
    return Base::addMBB(MBB), *this;
  }
  const InstrBuilder &addFrameIndex(int Index) const { return Base::addFrameIndex(Index), *this; }
  const InstrBuilder &addGlobalAddress(const llvm::GlobalValue *Global, int64_t Offset = 0) const {
    return Base::addGlobalAddress(Global, Offset), *this;
  }

private:
  void check(llvm::Register Reg) const {
    assert((Reg.isVirtual() ? llvm::Register::virtReg2Index(Reg) < MRI->getNumVirtRegs()
                            : Reg < llvm::ZGPU::NUM_TARGET_REGS) &&
           "an access beyond the registers of a value");
  }

  const llvm::MachineRegisterInfo *MRI = nullptr;
};

/// A source of an instruction: a register, an immediate or a place in the frame.
struct Source {
  enum Kind { Reg, Imm, Frame } K;
  int64_t Value;
  Source(llvm::Register R) : K(Reg), Value(R.id()) {}
  static Source imm(int64_t Value) { return Source(Imm, Value); }
  static Source frameIndex(int Index) { return Source(Frame, Index); }

private:
  Source(Kind K, int64_t Value) : K(K), Value(Value) {}
};

} // namespace zgpu

#endif
