//===- Handlers.h - What selects each kind of instruction -----------------===//
//
// ZGPUFastISel finds the handler of an instruction by its opcode. A handler gets the registers of
// the operands, emits machine code and writes the registers of the result. It returns whether it
// could select the instruction. Beside the handlers stands what several of them share.
//
// Saturate: the result is clamped to [0, 1]. Converted: it is written in the other floating
// precision.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SELECTION_HANDLERS_H
#define ZGPU_BACKEND_SELECTION_HANDLERS_H

#include "llvm/CodeGen/ValueTypes.h"
#include "llvm/IR/InstrTypes.h"

namespace zgpu {

class ZGPUFastISel;

/// The forms of an opcode with two sources: a relative, i immediate, r register.
struct BinaryOpcodes {
  unsigned aa, ai, ar, ra, ri, ir, rr;
};
#define ZGPU_BINARY_OPCODES(Name)                                                                  \
  {                                                                                                \
    llvm::ZGPU::Name##aa, llvm::ZGPU::Name##ai, llvm::ZGPU::Name##ar, llvm::ZGPU::Name##ra,        \
        llvm::ZGPU::Name##ri, llvm::ZGPU::Name##ir, llvm::ZGPU::Name##rr                           \
  }

// ---- Arithmetic ----

bool selectAdd(ZGPUFastISel &S, const llvm::Instruction &I, bool Saturate, bool Converted);
bool selectSub(ZGPUFastISel &S, const llvm::Instruction &I, bool Saturate);
bool selectMul(ZGPUFastISel &S, const llvm::Instruction &I, bool Saturate, bool Converted);
bool selectFNeg(ZGPUFastISel &S, const llvm::Instruction &I, bool Saturate, bool Converted);
bool selectFreeze(ZGPUFastISel &S, const llvm::Instruction &I);
/// Such a sum is always written as a float.
bool isMixedMultiplyAdd(const llvm::Instruction &Sum);
/// Emits I into Dst. Takes immediates where the instruction can.
bool emitBinaryOp(ZGPUFastISel &S, const llvm::Instruction &I, const BinaryOpcodes &Table,
                  llvm::Register Dst, uint64_t &Mods);
/// Dst = Addend + Index * Factor, where Addend may be 0.
void emitMulAddImm(ZGPUFastISel &S, llvm::Register Dst, llvm::Register Addend, llvm::Register Index,
                   uint64_t Factor);
/// Dst = Src - floor(Src), for floats only.
void emitFract(ZGPUFastISel &S, llvm::EVT VT, llvm::Register Dst, llvm::Register Src,
               bool Saturate);
bool emitMul24(ZGPUFastISel &S, const llvm::Instruction &Call, bool Saturate, bool Signed);
bool selectDiv(ZGPUFastISel &S, const llvm::Instruction &I, bool Saturate);
bool selectRem(ZGPUFastISel &S, const llvm::Instruction &I);
bool emitFRem32(ZGPUFastISel &S, const llvm::Instruction &I);
bool emitFRem16(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectShift(ZGPUFastISel &S, const llvm::Instruction &I, unsigned Opcode);
bool selectLogical(ZGPUFastISel &S, const llvm::Instruction &I, unsigned Opcode);
/// I is X and Y, combined by the opcode.
bool emitLogical(ZGPUFastISel &S, const llvm::Instruction &I, unsigned Opcode, const llvm::Value *X,
                 const llvm::Value *Y);
/// Do only selects of 32 bits and logic read it?
bool hasWideReaders(ZGPUFastISel &S, const llvm::Value *Condition);
/// Does a compare of 32 bits, or several joined by nothing but logic, make this condition?
bool isWideCondition(ZGPUFastISel &S, const llvm::Value *V, unsigned Depth = 0);

// ---- Compares, selects, control flow ----

bool selectCmp(ZGPUFastISel &S, const llvm::Instruction &I);
bool emitCompare(ZGPUFastISel &S, const llvm::Instruction &I, llvm::CmpInst::Predicate Pred,
                 llvm::Register Dst, const llvm::Value *LHS, const llvm::Value *RHS, llvm::EVT VT,
                 bool BoolResult);
/// The same for a result of another width than the operands.
void emitConvertedCompare(ZGPUFastISel &S, const llvm::Instruction &I,
                          llvm::CmpInst::Predicate Pred, llvm::Register Dst, const llvm::Value *LHS,
                          const llvm::Value *RHS, bool BoolResult);
bool selectSelect(ZGPUFastISel &S, const llvm::Instruction &I);
/// The call behind a condition that reads a boolean of the preamble, else null.
const llvm::CallInst *getPreambleBool(const llvm::Value *Cond);
/// Can the instruction that computes the condition write a predicate register, and does nobody
/// want it elsewhere?
bool wantsPredicateRegister(const llvm::Value *Cond);
bool selectBr(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectSwitch(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectRet(ZGPUFastISel &S, const llvm::Instruction &I);

// ---- Vectors and structures ----

bool selectExtractElement(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectInsertElement(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectShuffleVector(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectExtractValue(ZGPUFastISel &S, const llvm::Instruction &I);

// ---- Conversions ----

bool selectCast(ZGPUFastISel &S, const llvm::User &I, unsigned ISDOpcode);
bool foldDestConversion(ZGPUFastISel &S, const llvm::Instruction &Cast);
bool selectFPToInt(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectIntToFP(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectBitCast(ZGPUFastISel &S, const llvm::User &I);
bool selectAddrSpaceCast(ZGPUFastISel &S, const llvm::User &I);

// ---- Memory ----

bool selectLoad(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectStore(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectFence(ZGPUFastISel &S, const llvm::Instruction &I);
bool selectAtomicInstruction(ZGPUFastISel &S, const llvm::Instruction &I);

// ---- Calls ----

bool ZGPUSelectCall(ZGPUFastISel &S, const llvm::Instruction &I, bool Saturate, bool Converted);
bool ZGPUSelectInlineAsm(ZGPUFastISel &S, const llvm::CallInst &Call);
bool ZGPUSelectIntrinsic(ZGPUFastISel &S, const llvm::Instruction &I, bool Saturate,
                         bool Converted);

} // namespace zgpu

#endif
