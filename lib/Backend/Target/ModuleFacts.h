//===- ModuleFacts.h - Small facts that one pass leaves for another -------===//
//
// Plain values of the module that is being compiled, members of the target machine.
// A pass that finds something out writes it here; passes behind it and the writer of
// the shader object read it. What needs more than a line of code to keep right has
// operations of its own in ZGPUTargetMachine.h.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_MODULEFACTS_H
#define ZGPU_BACKEND_TARGET_MODULEFACTS_H

#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/CodeGen/MachineOperand.h"
#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace llvm {
class Function;
class MachineBasicBlock;
class MachineInstr;
} // namespace llvm

namespace zgpu {

constexpr uint32_t Unset = 0xFFFFFFFF;

/// The machine operands of one constraint of an INLINEASM instruction.
struct InlineAsmOperandInfo {
  unsigned FirstOperand = 0;
  unsigned NumOperands = 0;
  std::vector<std::string> Codes;
  bool DisableLatencyFill = false;
  bool PartSelect = false; ///< the text names a part of the register, as in $0.lo
};

struct ModuleFacts {
  // From instruction selection.
  bool SwitchLoweredFlag = false;
  bool HasInfiniteLoop = false;
  bool UsesGPRBase = false;
  bool HasBarrier = false; ///< all waves of a work group must be there at once
  bool UsesBarycentrics = false;
  bool HasErrata70InlineAsm = false;
  bool UsesSharedRegisterInputs = false; ///< system values come in the alternate places
  bool MayShareRegisters = true;         ///< a large work group may use ShareMode
  unsigned HintedRegisterBudget = 0;     ///< in quads, from the hint about the work group's size
  unsigned NumIMGInstructions = 0;
  uint64_t LiteralLoweringArgument = 0; ///< the caller's, stored unless it is 0
  std::map<const llvm::MachineInstr *, std::map<unsigned, InlineAsmOperandInfo>> InlineAsmOperands;
  /// Blocks that keep their place: those of the fake preamble.
  llvm::SmallPtrSet<llvm::MachineBasicBlock *, 4> FakePreambleMBBs;
  /// Blocks in which an UNLOCK waits for short operations.
  llvm::SmallPtrSet<llvm::MachineBasicBlock *, 4> UnlockMBBs;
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
  bool GroupingApplied = false;         ///< the scheduler has ordered the texture fetches
  bool ConstColorBypass = false;
  bool InitialIJWriteDis = false;
  unsigned ITexCount = 0;
  unsigned InitialConstCount = 0;
  unsigned TexSamplesInLoopCount = 0;
  uint32_t ConstSlotID4Coord = Unset; ///< constant register of the third coordinate or the level

  // From the last passes.
  bool ShareMode = false; ///< registers are saved around barriers to make room for the work group
  bool HasRelAddrFixup = false;
  bool HasStack = false;
  bool UsesLDLV = false;
  bool HasDummyBary = false;
  bool NoHelperLaneWork = false;
  unsigned ModuleMaxRCLevel = 0; ///< the highest reconvergence level of all functions
  unsigned ProfiledBlocks = 0;
  unsigned ProfiledCycleRegions = 0;

  // From literal lowering and the allocation of constants, in components.
  unsigned KernelSymbolConstStart = 0;
  unsigned KernelArgConstEnd = 0;
  bool ConstantsAligned = false;
  unsigned ConstPadding = 0;
  unsigned ConstPaddingEncoding = 0; ///< hardware number of the last register of the padding

  // Registers in use, by their place in the classes of the register-file mode.
  llvm::BitVector UsedFullRegs, UsedHalfRegs;
  unsigned HighestFullReg = 0, HighestHalfReg = 0;
};

} // namespace zgpu

#endif
