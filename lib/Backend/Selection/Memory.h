//===- Memory.h - Loads, stores, fences, data in constant registers -------===//

#ifndef ZGPU_BACKEND_SELECTION_MEMORY_H
#define ZGPU_BACKEND_SELECTION_MEMORY_H

#include "Backend/Selection/SelectionRecords.h"
#include "llvm/ADT/ArrayRef.h"

namespace zgpu {

class ZGPUFastISel;
enum Uniformity : unsigned;

/// Special forms of loads and stores.
struct LoadFlags {
  bool WideLocal = false;
  bool THR = false;
  bool X = false;
  bool THRCCHE = false;
};

// ---- Memory ----

/// Private memory can be laid out for a wave or for each fiber; an access may decide it.
void noteMemoryAccess(ZGPUFastISel &S, unsigned Space, llvm::Align Alignment, llvm::EVT VT);
/// Loads V. A result register of 0 means V's own; it holds the register afterwards.
bool emitLoad(ZGPUFastISel &S, const llvm::Value *V, llvm::EVT VT, ZGPUAddressMode &AM,
              unsigned ComponentOffset, llvm::Register &Result, LoadFlags Flags);
/// Asks for the registers to be one group. False for fewer than two.
bool emitCombineVec(ZGPUFastISel &S, llvm::ArrayRef<llvm::Register> Regs, bool Volatile);
bool emitStore(ZGPUFastISel &S, llvm::EVT VT, llvm::Register Src, ZGPUAddressMode &AM,
               bool ClearSourceHints, LoadFlags Flags = {}, const llvm::Instruction *I = nullptr,
               unsigned ComponentOffset = 0);
/// The registers of a value that is about to be stored.
llvm::Register emitUniformLoad(ZGPUFastISel &S, llvm::EVT VT, const llvm::Value *V,
                               ZGPUAddressMode &AM);
bool emitMemoryFence(ZGPUFastISel &S, unsigned Ordering, unsigned Scope, unsigned MemoryTypes,
                     bool NeedSync, bool ReadOnlyImage);

// ---- Constant registers ----

/// Reads data that was moved into constant registers.
bool LoadFromMetadata(ZGPUFastISel &S, const llvm::MDNode *Node, const llvm::Value *V,
                      ZGPUAddressMode &AM, bool OffsetInComponents);
/// ConstBase is a stable register number; -1 and -2 stand for the base register of AM.
bool emitPromotedConstLoad(ZGPUFastISel &S, const llvm::Value *V, ZGPUAddressMode &AM,
                           int64_t ConstBase, bool OffsetInComponents, bool Static);
bool isStaticConstAddress(ZGPUFastISel &S, const llvm::Value *Pointer);
/// Sets up the address register for reads relative to it, which the caller emits.
void emitConstRegLoad(ZGPUFastISel &S, llvm::Register Index, uint32_t *ConstBase,
                      int *RelativeOffset, Uniformity U, bool LongForm, uint64_t Imm1,
                      uint64_t Imm2);
Uniformity getConstIndexUniformity(const ZGPUFastISel &S, const llvm::Value &V, bool Force);

} // namespace zgpu

#endif
