//===- Registers.h - Groups of registers, and the ways between classes ----===//
//
// The everyday ones are methods of ZGPUFastISel.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SELECTION_REGISTERS_H
#define ZGPU_BACKEND_SELECTION_REGISTERS_H

#include "Backend/Selection/SelectionRecords.h"
#include "llvm/CodeGen/MachineBasicBlock.h"

namespace zgpu {

class InstrBuilder;
class ZGPUFastISel;

// ---- Groups ----

/// Adds the results of an instruction that writes Count components from Reg on. Those outside
/// Mask go to null registers. Returns the end of the kept components.
unsigned trimVectorHintsToMask(ZGPUFastISel &S, InstrBuilder &MIB, llvm::Register Reg,
                               unsigned Count, unsigned Mask, bool KeepLow);
/// Makes VT's registers from Reg on one group of general registers.
void setVectorHintsForVT(ZGPUFastISel &S, llvm::Register &Reg, llvm::EVT VT);
unsigned setVectorHintsForValue(ZGPUFastISel &S, llvm::Register &Reg, unsigned Count,
                                const llvm::TargetRegisterClass *RC, const llvm::Value *V,
                                unsigned HintType);
/// Has the register its place, or is it in a group that must stay together?
bool isAlreadyHinted(const ZGPUFastISel &S, llvm::Register Reg);
/// The registers must keep their values up to Position.
void emitExtendRegUses(ZGPUFastISel &S, llvm::MachineBasicBlock &MBB,
                       llvm::MachineBasicBlock::iterator Position,
                       llvm::ArrayRef<llvm::Register> Regs);

// ---- Copies and conversions ----

/// The unit for reciprocals reads no constants. False when Reg had to be copied.
bool enforceEFUArgument(ZGPUFastISel &S, llvm::Register &Reg);
/// Makes a 64-bit address out of Reg, or copies it when it lies in constant registers.
void copyConstRegOperand(ZGPUFastISel &S, llvm::Register &Reg, bool IsPair);
/// Brings Reg into the class of VT. SrcVT tells halves from short integers.
void emitConvert(ZGPUFastISel &S, llvm::EVT VT, llvm::Register &Reg,
                 llvm::EVT SrcVT = llvm::MVT::Other);
bool emitFPExtend(ZGPUFastISel &S, const llvm::User &I, llvm::EVT VT, llvm::EVT SrcVT,
                  const llvm::TargetRegisterClass *RC, llvm::Register Dst, llvm::Register Src);

// ---- Register arrays ----

/// Writes one to four registers into an element of a register array.
void storeRegsToRegArray(ZGPUFastISel &S, const RegArrayAccess &Access, unsigned Offset,
                         llvm::ArrayRef<llvm::Register> Sources);
void storeConstToRegArray(ZGPUFastISel &S, const RegArrayAccess &Access, unsigned Count,
                          const llvm::Constant *C);
void emitRegArrayFakeStore(ZGPUFastISel &S, const RegArrayAccess &Access, llvm::Register First,
                           llvm::Register ArrayReg, unsigned Count);

} // namespace zgpu

#endif
