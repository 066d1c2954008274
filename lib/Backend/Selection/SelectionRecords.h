//===- SelectionRecords.h - What the selector notes down while it works ---===//
//
// The records live for one function and die with its selector.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SELECTION_SELECTIONRECORDS_H
#define ZGPU_BACKEND_SELECTION_SELECTIONRECORDS_H

#include "Foundation/SymbolInfo.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallBitVector.h"
#include "llvm/CodeGen/Register.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"
#include "llvm/CodeGen/ValueTypes.h"
#include <memory>

namespace zgpu {

/// The registers of a shader symbol, or of one call that allocates temporary registers.
struct AllocRegInfo {
  enum : uint8_t {
    Reserved = 1, ///< the symbol's category keeps its registers for itself
    Indexed = 2,  ///< written at an index that only the shader knows
    Read = 4,
    Written = 8,
    InRegisterZero = 16, ///< bound to the first full register
    UniformityShift = 5  ///< two bits: the uniformity code
  };

  llvm::Register VirtualReg;              ///< the first one, 0 as long as there are none
  llvm::GlobalVariable *Global = nullptr; ///< null for temporary registers
  uint8_t Flags = 0;
  llvm::SmallBitVector DefinedComponents;

  unsigned getUniformity() const { return Flags >> UniformityShift & 3; }
};

/// Where the components of a create-map call come from.
struct CreateMapSources {
  llvm::SmallVector<llvm::Register, 4> Regs; ///< 0 for a component that is constant or undefined
  bool Consecutive = false;
};

/// What an instruction needs beside its registers, small because there is one for each.
struct SelectionRecord {
  enum : uint32_t {
    FoldedUses = 0xFFFF, ///< how many uses other instructions have taken into themselves
    Saturate = 3 << 16,  ///< a clamp to [0, 1] was folded into the instruction
    ClampFolded = 1 << 16,
    Converted = 1 << 18, ///< the result is written in the other floating precision
    GetRegVisited = 1 << 20
  };

  uint32_t Flags = 0;
  llvm::Register Reg; ///< the first register of the result, 0 as long as there is none
};

/// What the selector knows about a shader symbol.
struct SymbolEntry {
  ZGPUSymbolInfo Info;
  AllocRegInfo *AllocReg = nullptr; ///< null until the symbol has registers
};

/// A kernel argument that waits in constant registers until the end of selection.
struct KernelArgLoad {
  llvm::Register FirstReg;
  unsigned NumRegs = 0;
  unsigned NumCopies = 0;
  uint32_t ConstReg = 0; ///< stable number of the first constant component
  llvm::MVT LocationType;
  bool IsPointerPair = false;
  bool IsPlaced = false; ///< the argument is an offset into constants that were placed before
};

/// An address as memory instructions take it: a base and a displacement in bytes.
struct ZGPUAddressMode {
  enum Kind : uint8_t { NoBase, RegBase, FrameIndexBase, ImmediateAddress };

  Kind BaseType = NoBase;
  llvm::Register BaseReg;
  int FrameIndex = 0;
  int32_t Disp = 0;
  const llvm::GlobalValue *GV = nullptr; ///< its registers serve as the base
  uint32_t Immediate = 0;                ///< the whole address, without a base
  unsigned AddressSpace = 0;
};

/// An access to a global that lives in a group of registers.
struct RegArrayAccess {
  llvm::Register FirstReg;
  unsigned BaseComponent = 0;
  bool IsRelative = false; ///< the address register is added to the component
  unsigned Width = 0;      ///< registers of an element, 1 to 4
  const llvm::GlobalVariable *Global = nullptr;
  llvm::MVT ComponentType;
  const llvm::TargetRegisterClass *RC = nullptr;
  uint64_t Modifiers = 0;
  AllocRegInfo *Group = nullptr;
};

/// Where the shader ends.
struct LastBlockInfo {
  /// The END instruction. What must happen at the end of the shader stands before it.
  llvm::MachineInstr *EndInsertPt = nullptr;
  /// Code for the next stage follows behind the END, which isn't at the return.
  bool IsBeforeReturn = false;
  /// Outputs that must stay in their registers until the end.
  llvm::SmallSetVector<AllocRegInfo *, 8> PendingFakeStores;
};

} // namespace zgpu

#endif
