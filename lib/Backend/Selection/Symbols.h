//===- Symbols.h - Shader symbols and registers that the IR names ---------===//

#ifndef ZGPU_BACKEND_SELECTION_SYMBOLS_H
#define ZGPU_BACKEND_SELECTION_SYMBOLS_H

#include "Backend/Selection/SelectionRecords.h"

namespace zgpu {

class ZGPUFastISel;

void initSymbolRegs(ZGPUFastISel &S, const llvm::Module &M);
llvm::Register getSymbolValueReg(ZGPUFastISel &S, const llvm::GlobalVariable *G,
                                 llvm::Register AssignReg = {});
llvm::Register getOrCreateSymbolReg(ZGPUFastISel &S, const llvm::GlobalVariable *G,
                                    unsigned NumRegs);
/// Gives the symbol a group of registers and enters it in the target machine's table. VT, when
/// valid, decides about the class; PrefReg becomes the group when it fits.
llvm::Register createSymbolRegs(ZGPUFastISel &S, const llvm::GlobalVariable *G,
                                const ZGPUSymbolInfo &Info, AllocRegInfo *&RecordSlot, llvm::MVT VT,
                                llvm::Register PrefReg);
llvm::Register getRegForGetRegCall(ZGPUFastISel &S, const llvm::Instruction *I);
/// The registers of what a get_reg call names: a global, or the call that asked for them. Null when
/// there are none.
const AllocRegInfo *findAllocReg(ZGPUFastISel &S, const llvm::Value *Source);
bool getRegNeedsCopy(ZGPUFastISel &S, const llvm::Instruction &I);
llvm::Register getAllocTempRegs(ZGPUFastISel &S, const llvm::Instruction &I);

} // namespace zgpu

#endif
