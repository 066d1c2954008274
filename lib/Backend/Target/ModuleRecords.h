//===- ModuleRecords.h - What the target machine has written down ---------===//
//
// The members behind the operations of ZGPUTargetMachine. All of them belong to one module: the
// machine is ready for the next one when this is as new.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_MODULERECORDS_H
#define ZGPU_BACKEND_TARGET_MODULERECORDS_H

#include "Backend/Target/ConstSlotCursor.h"
#include "Backend/Target/FunctionAttrRecord.h"
#include "Backend/Target/ModuleFacts.h"
#include "Backend/Target/WaveSizeStats.h"
#include "Backend/Target/ZGPUKernelArgInfo.h"
#include "Backend/Target/ZGPUSymbolRegInfo.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/SmallVector.h"
#include <array>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace llvm {
class Argument;
class GlobalValue;
class MachineFunction;
class MachineLoop;
} // namespace llvm

namespace zgpu {

struct ModuleRecords {
  using Dimensions = std::array<unsigned, 3>;
  using SymbolRegs = llvm::SmallVector<ZGPUSymbolRegInfo, 32>;
  using SymbolRegsByVReg = llvm::DenseMap<unsigned, ZGPUSymbolRegInfo>;
  /// A global whose contents, or whose address, literal lowering has put into constant registers.
  struct PromotedGlobal {
    const llvm::GlobalValue *global;
    uint64_t location; ///< bit 32: the address
    uint64_t layout;
  };
  using PromotedGlobals = llvm::MapVector<const llvm::GlobalValue *, PromotedGlobal>;
  static constexpr unsigned NumSamplerSlots = 16;

  /// Where a family of argument records has those of one function.
  struct ArgRange {
    unsigned First, Count;
  };

  std::map<std::string, FunctionAttrRecord, std::less<>> FunctionRecords;
  std::vector<llvm::Function *> CallGraphOrder;
  std::map<const llvm::Function *, unsigned> StackSizes;
  int ModuleStackSize = 0;
  std::map<std::string, unsigned, std::less<>> LocalMemSizes;
  std::map<const llvm::Function *, Dimensions> WorkGroupSizes, WorkGroupSizeHints;
  std::map<const llvm::Function *, unsigned> VecTypeHints;
  std::map<const llvm::Function *, bool> LargeLocalMemory;
  uint64_t BuiltinUseBits = 0;
  bool PerFiberModeApplied = false;
  bool ALUDominated = false;

  SymbolRegsByVReg SymbolsByVReg; ///< copies, as they were when their register was added
  llvm::DenseMap<const llvm::Value *, unsigned> SymbolsByValue; ///< places in SymbolRecords
  SymbolRegs SymbolRecords;

  std::map<const llvm::Function *, ArgRange> KernelArgRanges, YieldArgRanges;
  std::vector<ZGPUKernelArgInfo> KernelArgs, YieldArgs;
  std::map<unsigned, KernelArgConstInfo> ArgConstants;
  std::map<const llvm::Argument *, uint32_t> SubgroupConstLoadArgs;
  llvm::SmallPtrSet<const llvm::Function *, 4> ExtendedConstKernels;

  static constexpr uint32_t NoConstReg = 0x1FFFFFFF; ///< the number before the first one
  ConstSlotCursor SlotCursor;
  uint32_t MaxConstRegUsed = NoConstReg;
  unsigned ConstRegLimit = 0;
  bool ConstLimitDisabled = true;
  unsigned ConstRegCount = 0;
  bool ConstRegsAllocated = false;
  uint32_t ConstSlotID = Unset;

  llvm::DenseMap<const llvm::GlobalValue *, uint32_t> GlobalLMAddresses;
  bool LocalAddrAllocDone = false;
  PromotedGlobals Promoted;
  std::map<const llvm::Function *, std::array<uint32_t, NumSamplerSlots>> SamplerLiterals;
  int HighestSamplerSlot = -1;

  bool PreambleRequested = false;

  bool TTUFromInlineAsm = false;
  bool AtomicScopeFlag = false;

  unsigned RegFileMode = RegFile_NotDecided;
  /// What decideRegFileModeForFunction said about the first function. It holds for all.
  std::optional<bool> SinglePoolVerdict;
  unsigned WaveMode = Wavesize_Unknown;
  Dimensions CurrentWorkGroup = {};
  llvm::MapVector<const llvm::MachineFunction *, WaveSizeStats> FunctionWaveStats;
};

} // namespace zgpu

#endif
