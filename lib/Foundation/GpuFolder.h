//===- GpuFolder.h - Constants that are computed as the GPU would ---------===//
//
// LLVM folds floats by the rules of IEEE. The GPU flushes denormals and rounds
// conversions to half precision toward zero, so a folded constant could differ from
// the value that the shader computes elsewhere. Code for the GPU is built with
//
//   IRBuilder<GpuFolder> Builder(Block);
//
// Only contexts whose target is the GPU are treated so; see Context.h for the control
// word that says which denormals are kept.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_GPUFOLDER_H
#define ZGPU_FOUNDATION_GPUFOLDER_H

#include "llvm/IR/ConstantFolder.h"

namespace zgpu {

// The value of an operation on constants in single or half precision, or on vectors of them. Null
// when the rules of the GPU don't apply or an operand has no known value; LLVM's own fold is right
// then.
llvm::Constant *foldFloatBinaryOp(llvm::Instruction::BinaryOps Opcode, llvm::Constant *A,
                                  llvm::Constant *B);
// It is enough that C or Result is in single or half precision. Null as well when either side has
// more than 32 bits for an element, or for a bitcast.
llvm::Constant *foldFloatCast(llvm::Instruction::CastOps Opcode, llvm::Constant *C,
                              llvm::Type *Result);
// Gives an i1, or a vector of them for vectors. Denormals count as zeros even where the control
// word keeps them for arithmetic.
llvm::Constant *foldFloatCompare(llvm::CmpInst::Predicate Predicate, llvm::Constant *A,
                                 llvm::Constant *B);

/// LLVM's ConstantFolder with these folds in front.
class GpuFolder final : public llvm::IRBuilderFolder {
  using Constant = llvm::Constant;
  using Type = llvm::Type;
  using Value = llvm::Value;
  using BinaryOps = llvm::Instruction::BinaryOps;
  using CastOps = llvm::Instruction::CastOps;
  using Predicate = llvm::CmpInst::Predicate;
  // Takes what the folds above decline by giving null, and all operations that they don't cover.
  llvm::ConstantFolder Plain;

public:
  // Integer opcodes come through here too. foldFloatBinaryOp gives null for their types, so they
  // reach Plain unchanged.
  Value *CreateBinOp(BinaryOps Opcode, Constant *A, Constant *B) const override {
    Constant *Folded = foldFloatBinaryOp(Opcode, A, B);
    return Folded ? Folded : Plain.CreateBinOp(Opcode, A, B);
  }
  // This and the next three go through CreateBinOp, so that an operation has the same value
  // whether the builder asks for it by name or by opcode. Plain.CreateFAdd would keep a denormal
  // sum.
  Value *CreateFAdd(Constant *A, Constant *B) const override {
    return CreateBinOp(BinaryOps::FAdd, A, B);
  }
  Value *CreateFSub(Constant *A, Constant *B) const override {
    return CreateBinOp(BinaryOps::FSub, A, B);
  }
  Value *CreateFMul(Constant *A, Constant *B) const override {
    return CreateBinOp(BinaryOps::FMul, A, B);
  }
  // A quotient can become denormal from normal operands, so it needs the flush in
  // foldFloatBinaryOp as well.
  Value *CreateFDiv(Constant *A, Constant *B) const override {
    return CreateBinOp(BinaryOps::FDiv, A, B);
  }

  // All kinds of casts may come here. Those between integers or pointers have no side in single or
  // half precision and go on to Plain.
  Value *CreateCast(CastOps Opcode, Constant *C, Type *Ty) const override {
    Constant *Folded = foldFloatCast(Opcode, C, Ty);
    return Folded ? Folded : Plain.CreateCast(Opcode, C, Ty);
  }
  // Picks the opcode by the width of an element: half to float is 16 to 32 bits and widens, float
  // to half truncates. It calls our CreateCast, not Plain's, so that the truncation rounds as the
  // GPU does.
  Value *CreateFPCast(Constant *C, Type *Ty) const override {
    // Without this, a cast to the same type would be taken for a truncation, since its width
    // doesn't grow.
    if (C->getType() == Ty)
      return C;
    bool Widens = C->getType()->getScalarSizeInBits() < Ty->getScalarSizeInBits();
    return CreateCast(Widens ? CastOps::FPExt : CastOps::FPTrunc, C, Ty);
  }

  // Plain gets the comparison of doubles, and that of operands which aren't known numbers.
  Value *CreateFCmp(Predicate P, Constant *A, Constant *B) const override {
    Constant *Folded = foldFloatCompare(P, A, B);
    return Folded ? Folded : Plain.CreateFCmp(P, A, B);
  }

  // Everything else is LLVM's.
  Value *FoldAdd(Value *A, Value *B, bool NUW, bool NSW) const override {
    // The Fold functions are asked about any values, not just constants. LLVM's folder gives null
    // when it can't fold them, and the builder then makes an instruction.
    return Plain.FoldAdd(A, B, NUW, NSW);
  }
  Value *FoldAnd(Value *A, Value *B) const override { return Plain.FoldAnd(A, B); }
  Value *FoldOr(Value *A, Value *B) const override { return Plain.FoldOr(A, B); }
  // Compares integers and pointers, for which denormals play no part. Floats come through
  // CreateFCmp.
  Value *FoldICmp(Predicate P, Value *A, Value *B) const override {
    return Plain.FoldICmp(P, A, B);
  }
  Value *FoldGEP(Type *Ty, Value *Pointer, llvm::ArrayRef<Value *> Indices,
                 bool InBounds) const override {
    return Plain.FoldGEP(Ty, Pointer, Indices, InBounds);
  }
  // A select passes one of its values on and computes nothing, so a denormal stays as it is.
  Value *FoldSelect(Value *C, Value *A, Value *B) const override {
    return Plain.FoldSelect(C, A, B);
  }
  // The flags are promises about overflow and must be passed on in this order, NUW before NSW. As
  // both are bool, the compiler wouldn't notice a swap.
  Value *CreateSub(Constant *A, Constant *B, bool NUW, bool NSW) const override {
    return Plain.CreateSub(A, B, NUW, NSW);
  }
  Value *CreateMul(Constant *A, Constant *B, bool NUW, bool NSW) const override {
    return Plain.CreateMul(A, B, NUW, NSW);
  }
  // Exact promises that the division leaves no remainder; for the right shifts below, that no set
  // bits are shifted out.
  Value *CreateUDiv(Constant *A, Constant *B, bool Exact) const override {
    return Plain.CreateUDiv(A, B, Exact);
  }
  Value *CreateSDiv(Constant *A, Constant *B, bool Exact) const override {
    return Plain.CreateSDiv(A, B, Exact);
  }
  Value *CreateURem(Constant *A, Constant *B) const override { return Plain.CreateURem(A, B); }
  Value *CreateSRem(Constant *A, Constant *B) const override { return Plain.CreateSRem(A, B); }
  // Agrees with CreateBinOp, where foldFloatBinaryOp gives null for FRem and Plain does the work
  // too.
  Value *CreateFRem(Constant *A, Constant *B) const override { return Plain.CreateFRem(A, B); }
  Value *CreateShl(Constant *A, Constant *B, bool NUW, bool NSW) const override {
    return Plain.CreateShl(A, B, NUW, NSW);
  }
  Value *CreateLShr(Constant *A, Constant *B, bool Exact) const override {
    return Plain.CreateLShr(A, B, Exact);
  }
  Value *CreateAShr(Constant *A, Constant *B, bool Exact) const override {
    return Plain.CreateAShr(A, B, Exact);
  }
  Value *CreateXor(Constant *A, Constant *B) const override { return Plain.CreateXor(A, B); }
  Value *CreateNeg(Constant *C, bool NUW, bool NSW) const override {
    return Plain.CreateNeg(C, NUW, NSW);
  }
  // Only turns the sign over, without rounding, and a denormal operand isn't flushed.
  Value *CreateFNeg(Constant *C) const override { return Plain.CreateFNeg(C); }
  Value *CreateNot(Constant *C) const override { return Plain.CreateNot(C); }
  // FNeg is LLVM's only unary opcode, so this must give the same as CreateFNeg.
  Value *CreateUnOp(llvm::Instruction::UnaryOps Opcode, Constant *C) const override {
    return Plain.CreateUnOp(Opcode, C);
  }
  Value *CreatePointerCast(Constant *C, Type *Ty) const override {
    return Plain.CreatePointerCast(C, Ty);
  }
  Value *CreatePointerBitCastOrAddrSpaceCast(Constant *C, Type *Ty) const override {
    return Plain.CreatePointerBitCastOrAddrSpaceCast(C, Ty);
  }
  // Both types are integers, so foldFloatCast would have nothing to say here.
  Value *CreateIntCast(Constant *C, Type *Ty, bool IsSigned) const override {
    return Plain.CreateIntCast(C, Ty, IsSigned);
  }
  // Keeps the bits, also those of a denormal float. CreateCast with this opcode ends in Plain as
  // well, since foldFloatCast gives null for it.
  Value *CreateBitCast(Constant *C, Type *Ty) const override { return Plain.CreateBitCast(C, Ty); }
  Value *CreateIntToPtr(Constant *C, Type *Ty) const override {
    return Plain.CreateIntToPtr(C, Ty);
  }
  Value *CreatePtrToInt(Constant *C, Type *Ty) const override {
    return Plain.CreatePtrToInt(C, Ty);
  }
  // These three change the width of integers or keep the bits, so they need none of the float
  // rules.
  Value *CreateZExtOrBitCast(Constant *C, Type *Ty) const override {
    return Plain.CreateZExtOrBitCast(C, Ty);
  }
  Value *CreateSExtOrBitCast(Constant *C, Type *Ty) const override {
    return Plain.CreateSExtOrBitCast(C, Ty);
  }
  Value *CreateTruncOrBitCast(Constant *C, Type *Ty) const override {
    return Plain.CreateTruncOrBitCast(C, Ty);
  }
  // From here on elements are only moved. A denormal in a vector or a struct keeps its bits until
  // arithmetic or a comparison reads it.
  Value *CreateExtractElement(Constant *Vector, Constant *Index) const override {
    return Plain.CreateExtractElement(Vector, Index);
  }
  Value *CreateInsertElement(Constant *Vector, Constant *Element, Constant *Index) const override {
    return Plain.CreateInsertElement(Vector, Element, Index);
  }
  Value *CreateShuffleVector(Constant *A, Constant *B, llvm::ArrayRef<int> Mask) const override {
    return Plain.CreateShuffleVector(A, B, Mask);
  }
  Value *CreateExtractValue(Constant *Aggregate, llvm::ArrayRef<unsigned> Indices) const override {
    return Plain.CreateExtractValue(Aggregate, Indices);
  }
  Value *CreateInsertValue(Constant *Aggregate, Constant *C,
                           llvm::ArrayRef<unsigned> Indices) const override {
    return Plain.CreateInsertValue(Aggregate, C, Indices);
  }
};

} // namespace zgpu

#endif
