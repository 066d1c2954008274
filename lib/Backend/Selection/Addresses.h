//===- Addresses.h - Pointers, and addresses as memory instructions take them ===//

#ifndef ZGPU_BACKEND_SELECTION_ADDRESSES_H
#define ZGPU_BACKEND_SELECTION_ADDRESSES_H

#include "Backend/Selection/SelectionRecords.h"

namespace zgpu {

class InstrBuilder;
class ZGPUFastISel;

/// The displacement that memory instructions have room for.
constexpr unsigned DispBits = 13;

/// Folds what leads to the pointer V into an address. False: AM can't be used.
bool computeAddress(ZGPUFastISel &S, const llvm::Value *V, ZGPUAddressMode &AM, bool GVOnly = false,
                    unsigned MaxDispBits = DispBits, bool UseAliasBase = false, unsigned Depth = 0);
bool useGlobalAsBase(ZGPUFastISel &S, const llvm::GlobalValue &GV, ZGPUAddressMode &AM);
/// Selects a pointer operator, an instruction or a constant expression. 0: it isn't one.
llvm::Register selectOperator(ZGPUFastISel &S, const llvm::Value *V, unsigned Opcode);
llvm::Register selectGetElementPtr(ZGPUFastISel &S, const llvm::Value *V);
llvm::Register TargetMaterializeAlloca(ZGPUFastISel &S, const llvm::AllocaInst *Alloca);
/// The last steps before an instruction takes the address.
void prepareAddress(ZGPUFastISel &S, ZGPUAddressMode &AM);
/// Turns an address in local memory into one in global memory, where the function keeps it there.
void redirectLocalAddress(ZGPUFastISel &S, ZGPUAddressMode &AM);
/// Adds a displacement that instructions have no room for to the base.
void rebaseDisplacement(ZGPUFastISel &S, ZGPUAddressMode &AM);
void widenAddressTo64(ZGPUFastISel &S, ZGPUAddressMode &AM);
InstrBuilder &addAddressOperands(ZGPUFastISel &S, InstrBuilder &MIB, const ZGPUAddressMode &AM,
                                 bool Is64);

} // namespace zgpu

#endif
