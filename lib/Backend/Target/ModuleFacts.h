//===- ModuleFacts.h - Small facts that one pass leaves for another -------===//
//
// Plain values of the module that is being compiled, members of the target machine.
// A pass that finds something out writes it here; passes behind it and the writer of
// the shader object read it. What is about one function stands in ZGPUMachineFunctionInfo.h.
// What needs more than a line of code to keep right has operations of its own in
// ZGPUTargetMachine.h.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_MODULEFACTS_H
#define ZGPU_BACKEND_TARGET_MODULEFACTS_H

#include "llvm/ADT/BitVector.h"
#include "llvm/CodeGen/MachineOperand.h"
#include <cstdint>
#include <map>
#include <vector>

namespace llvm {
class Function;
} // namespace llvm

namespace zgpu {

constexpr uint32_t Unset = 0xFFFFFFFF;

struct ModuleFacts {
  // From instruction selection.
  bool HasInfiniteLoop = false;
  bool HasBarrier = false; ///< all waves of a work group must be there at once
  bool HasErrata70InlineAsm = false;
  unsigned NumIMGInstructions = 0;
  std::vector<const llvm::Function *> SharedConstantFunctions; ///< those with STSC, in order

  // From the call graph.
  bool CallGraphMultiFunc = false;
  bool NeedsLocalLinearId = false;
  /// The module's stack-pointer register: R0_d when a kernel calls functions, else 0.
  unsigned CallReturnReg = 0;
  /// Per function, a bit for each physical register that it and its callees leave alone.
  std::map<const llvm::Function *, std::vector<uint32_t>> RegUsageMasks;
  std::map<const llvm::Function *, std::vector<const llvm::Function *>> CalleeSets;

  // From the peephole optimizer.
  unsigned ConstBranchCount = 0;
  /// Literals behind the operands that name an alias register, by the operand's alias index.
  std::vector<llvm::MachineOperand> AliasRegisterValues;

  // Initial texture fetches and interpolations, which start before the shader does.
  bool InitialInstrsOutOfStream = true; ///< they aren't among the shader's instructions
  bool ConstColorBypass = false;
  bool InitialIJWriteDis = false;
  unsigned ITexCount = 0;
  uint32_t ConstSlotID4Coord = Unset; ///< constant register of the third coordinate or the level

  // From the last passes.
  bool ShareMode = false; ///< registers are saved around barriers to make room for the work group
  bool HasRelAddrFixup = false;
  bool HasStack = false;
  unsigned ModuleMaxRCLevel = 0; ///< the highest reconvergence level of all functions
  unsigned ProfiledBlocks = 0;
  unsigned ProfiledCycleRegions = 0;

  // From literal lowering and the allocation of constants, in components.
  unsigned KernelSymbolConstStart = 0;
  unsigned KernelArgConstEnd = 0;
  unsigned ConstPadding = 0;
  unsigned ConstPaddingEncoding = 0; ///< hardware number of the last register of the padding
};

} // namespace zgpu

#endif
