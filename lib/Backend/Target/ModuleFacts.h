//===- ModuleFacts.h - Small facts that one pass leaves for another -------===//
//
// Plain values of the module that is being compiled. A pass that finds something out writes it
// here; passes behind it and the writer of the shader object read it. What is about one function
// stands in ZGPUMachineFunctionInfo.h.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_MODULEFACTS_H
#define ZGPU_BACKEND_TARGET_MODULEFACTS_H

#include "llvm/CodeGen/MachineOperand.h"
#include <cstdint>
#include <vector>

namespace zgpu {

constexpr uint32_t Unset = 0xFFFFFFFF;

struct ModuleFacts {
  // From instruction selection.
  bool HasInfiniteLoop = false;
  bool HasBarrier = false; ///< all waves of a work group must be there at once
  bool HasErrata70InlineAsm = false;
  bool NeedsLocalLinearId = false;
  unsigned NumIMGInstructions = 0;

  bool isTTUFromInlineAsm() const { return TTUFromInlineAsm; }
  void setTTUFromInlineAsm(bool Flag) { TTUFromInlineAsm = Flag; }
  void setAtomicScopeFlag(bool Flag) { AtomicScopeFlag = Flag; }
  bool getAtomicScopeFlag() const { return AtomicScopeFlag; }
  void addBuiltinUseBits(uint64_t Bits) { BuiltinUseBits |= Bits; }
  uint64_t getBuiltinUseBits() const { return BuiltinUseBits; }

  // From the peephole optimizer.
  unsigned ConstBranchCount = 0;
  /// Literals behind the operands that name an alias register, by the operand's alias index.
  std::vector<llvm::MachineOperand> AliasRegisterValues;
  bool isALUDominated() const { return ALUDominated; }
  void setALUDominated(bool Flag) { ALUDominated = Flag; }

  // From the last passes.
  bool HasRelAddrFixup = false;
  bool HasStack = false;
  unsigned ModuleMaxRCLevel = 0; ///< the highest reconvergence level of all functions
  unsigned ProfiledBlocks = 0;
  unsigned ProfiledCycleRegions = 0;

  /// In bytes, negative until it is known.
  int get_stack_size() const { return StackSize; }
  void set_stack_size(int Bytes) { StackSize = Bytes; }

private:
  bool TTUFromInlineAsm = false;
  bool AtomicScopeFlag = false;
  uint64_t BuiltinUseBits = 0;
  bool ALUDominated = false;
  int StackSize = 0;
};

/// Texture fetches and interpolations that start before the shader does.
struct InitialInstructions {
  bool InitialInstrsOutOfStream = true; ///< they aren't among the shader's instructions
  bool ConstColorBypass = false;
  bool InitialIJWriteDis = false;
  unsigned ITexCount = 0;
  uint32_t ConstSlotID4Coord = Unset; ///< constant register of the third coordinate or the level

  /// The first constant of the fetches, Unset before there is one.
  uint32_t getConstSlotID() const { return ConstSlotID; }
  void setConstSlotID(uint32_t Slot) { ConstSlotID = Slot; }
  void requestPreamble() { PreambleRequested = true; }
  bool isPreambleRequested() const { return PreambleRequested; }

private:
  uint32_t ConstSlotID = Unset;
  bool PreambleRequested = false;
};

} // namespace zgpu

#endif
