//===- Values.h - Constants, and what users want of a value ---------------===//

#ifndef ZGPU_BACKEND_SELECTION_VALUES_H
#define ZGPU_BACKEND_SELECTION_VALUES_H

#include "llvm/CodeGen/ValueTypes.h"
#include "llvm/IR/Constants.h"

namespace zgpu {

class ZGPUFastISel;

// ---- Constants ----

llvm::Register materializeInt(ZGPUFastISel &S, llvm::EVT VT, int64_t Imm,
                              llvm::Register AssignReg = {});
llvm::Register materializeFP(ZGPUFastISel &S, llvm::EVT VT, const llvm::ConstantFP *CFP);
llvm::Register TargetMaterializeConstant(ZGPUFastISel &S, const llvm::Constant *C);
/// The number as registers hold it: true is 1, all others have a sign.
inline int64_t getImmediate(const llvm::ConstantInt &C) {
  return C.getBitWidth() == 1 ? C.getZExtValue() : C.getSExtValue();
}
bool fitsImmBits(const llvm::APInt &Value, unsigned Bits, bool Signed);
bool isSignedImmUser(const llvm::Instruction &I);

// ---- Uses ----

/// Notes that Delta further uses of I were folded into their users. Returns the new count.
unsigned addFoldedUses(ZGPUFastISel &S, const llvm::Instruction &I, int Delta);
/// Does some use still need I's own result? Uses by combine calls count only with CountAll.
bool useCountDiffers(ZGPUFastISel &S, const llvm::Instruction &I, bool CountAll);
/// The components of V that its users read.
unsigned getUsedComponentMask(const llvm::Value *V);

// ---- Types and places ----

llvm::EVT roundExtendedIntegerVT(ZGPUFastISel &S, llvm::EVT VT);
bool isHalfType(ZGPUFastISel &S, llvm::Type *Ty);
bool isHalfPrecisionReg(const ZGPUFastISel &S, llvm::Register Reg);
bool isMainShaderEntryBlock(const ZGPUFastISel &S, const llvm::MachineBasicBlock &MBB);

// ---- Numbers of resources ----

unsigned getImageResourceId(ZGPUFastISel &S, const llvm::Value *V);
/// Gives Index a register when instructions have no room for it.
bool materializeResourceIndex(ZGPUFastISel &S, unsigned Index, llvm::Register &Reg);
/// Is the operand with the resource's number the same for the whole wave?
bool isResourceIndexUniform(ZGPUFastISel &S, const llvm::Instruction &I);

} // namespace zgpu

#endif
