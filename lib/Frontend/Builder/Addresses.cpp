//===- Addresses.cpp - Members of blocks by their bytes ----------------------===//
//
// The members of a block lie where std140, std430 or the shader says, not where LLVM
// would put them. So their addresses are computed with integers:
//
//   %offset = add i32 %index, 64
//   %taps = inttoptr i32 %offset to i32 addrspace(8388608)*
//
// Later stages count most of them in words or rows, and divide %offset again. Then the bits count
// that its multiplication has pushed out: a[x + 0x7FFFFFFF] is a[0] when x is 0x80000001. LLVM
// would multiply x and the constant singly and drop such bits from each. A limit that changes
// nothing keeps the element's number whole, until `AddressTerms` takes it out:
//
//   %number = call i32 @llvm.zgpu.imin.i32(i32 %index, i32 2147483647)
//   %offset = mul i32 %number, 16
//
// Without an index the address is a constant. Shaders read uniforms all the time, and each
// instruction that only repeats what is known costs time in every pass up to the combiner.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Addresses.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/Types.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "Request/Trust.h"

using namespace llvm;

namespace zcc {

void markNamedPointerPrecise(CodeGenHelper &Builder, Value *V, bool Precise, bool Invariant) {
  Type *Ty = V->getType();
  if (Ty->isPointerTy() && zgpu::isNamedAddressSpace(Ty->getPointerAddressSpace()))
    Builder.setPreciseInvariant(V, Precise, Invariant);
}

/// The type of the integers that addresses of this space are computed with.
static IntegerType *getAddressType(const CodeGenHelper &Builder, Value *Base) {
  assert(Base->getType()->isPointerTy() && "basePtrType is NULL!");
  const bool IsWide =
      isGlobalPointerType(Base->getType()) &&
      Builder.getModule()->getDataLayout().getPointerSize(zgpu::AddressSpace::Global) == 8;
  return IsWide ? Builder.mInt64Ty : Builder.mInt32Ty;
}

/// The address in Base as an integer.
static Value *createInteger(CodeGenHelper &Builder, Value *Base, IntegerType *IntTy,
                            Instruction *Before) {
  if (isa<ConstantPointerNull>(Base))
    return ConstantInt::get(IntTy, 0);
  auto *Cast = dyn_cast<llvm::Operator>(Base);
  if (Cast && Cast->getOpcode() == Instruction::IntToPtr && Cast->getOperand(0)->getType() == IntTy)
    return Cast->getOperand(0);
  return Builder.createCast(Instruction::PtrToInt, Base, IntTy, 0, "", Before);
}

/// Base + Offset + DynamicOffset, in bytes, as a pointer to Ty.
static Value *createAddress(CodeGenHelper &Builder, Value *Base, uint32_t Offset,
                            Value *DynamicOffset, Type *Ty, bool Precise, bool Invariant,
                            Instruction *Before) {
  IntegerType *IntTy = getAddressType(Builder, Base);
  Value *Address = createInteger(Builder, Base, IntTy, Before);
  auto Add = [&](Value *Distance) {
    auto *Known = dyn_cast<ConstantInt>(Address), *More = dyn_cast<ConstantInt>(Distance);
    if (Known && More)
      Address = ConstantInt::get(IntTy, Known->getValue() + More->getValue());
    else if (Known && Known->isZero())
      Address = Distance;
    else if (!More || !More->isZero())
      Address = Builder.createBinaryOp(Instruction::Add, Address, Distance, "", Before);
  };
  Add(ConstantInt::get(IntTy, Offset));
  if (DynamicOffset)
    Add(DynamicOffset->getType() == IntTy
            ? DynamicOffset
            : Builder.createCast(Instruction::ZExt, DynamicOffset, IntTy, 0, "", Before));
  Type *PtrTy = Ty->getPointerTo(Base->getType()->getPointerAddressSpace());
  // Only an instruction can carry a mark.
  auto *BaseInstruction = dyn_cast<Instruction>(Base);
  const bool IsMarked =
      Precise || Invariant || (BaseInstruction && BaseInstruction->hasMetadataOtherThanDebugLoc());
  if (isa<ConstantInt>(Address) && !IsMarked)
    return ConstantExpr::getIntToPtr(cast<Constant>(Address), PtrTy);
  Value *Pointer = Builder.createCast(Instruction::IntToPtr, Address, PtrTy, 0, "", Before);
  Builder.setPreciseInvariant(Pointer, Precise, Invariant);
  return Pointer;
}

Value *createByteOffsetPointer(CodeGenHelper &Builder, Value *Base, Value *Offset, Type *PtrTy,
                               bool Precise, bool Invariant) {
  IntegerType *IntTy = getAddressType(Builder, Base);
  if (Offset->getType() != IntTy)
    Offset = Builder.createCast(Instruction::ZExt, Offset, IntTy);
  Value *Address = Builder.createBinaryOp(
      Instruction::Add, Builder.createCast(Instruction::PtrToInt, Base, IntTy), Offset);
  Value *Pointer = Builder.createCast(Instruction::IntToPtr, Address, PtrTy);
  Builder.setPreciseInvariant(Pointer, Precise, Invariant);
  return Pointer;
}

Value *createOffsetAddress(CodeGenHelper &Builder, Value *Base, uint32_t Offset, int Member,
                           bool Precise, bool Invariant, Instruction *Before) {
  Type *Aggregate = Base->getType()->getPointerElementType();
  assert((Member < 0 ? Aggregate->isArrayTy() : Aggregate->isStructTy()) && "baseType is NULL!");
  assert((Member < 0 || unsigned(Member) < Aggregate->getStructNumElements()) &&
         "Element number out of range!");
  Type *Ty =
      Member < 0 ? Aggregate->getArrayElementType() : Aggregate->getStructElementType(Member);
  Value *Pointer = createAddress(Builder, Base, Offset, nullptr, Ty, Precise, Invariant, Before);
  // The place and size of the array around it, for blocks that are chosen at run time.
  if (auto *BaseInstruction = dyn_cast<Instruction>(Base))
    if (MDNode *Range = BaseInstruction->getMetadata("range_info"))
      cast<Instruction>(Pointer)->setMetadata("range_info", Range);
  return Pointer;
}

/// An operand for what lies at Address.
static Operand *createAddressOperand(CodeGenHelper &Builder, Value *Address) {
  LLVMOperand Record = LLVMOperand::atAddress(Address);
  if (auto *Vector = dyn_cast<FixedVectorType>(Address->getType()->getPointerElementType()))
    Record.mSize = std::min(Vector->getNumElements(), MaxComponents);
  return Builder.createOperand(Record, 0);
}

Operand *createOffsetAddressOperand(CodeGenHelper &Builder, Value *Base, uint32_t Offset,
                                    int Member, bool Precise, bool Invariant, Instruction *Before) {
  return createAddressOperand(
      Builder, createOffsetAddress(Builder, Base, Offset, Member, Precise, Invariant, Before));
}

Value *createStridedElementAddress(CodeGenHelper &Builder, Value *Base, bool IsVector,
                                   uint32_t Offset, Value *DynamicOffset, bool Precise,
                                   bool Invariant) {
  Type *Ty = getMatrixVectorType(Base->getType()->getPointerElementType(), IsVector);
  return createAddress(Builder, Base, Offset, DynamicOffset, Ty, Precise, Invariant, nullptr);
}

Value *createElementAddress(CodeGenHelper &Builder, Value *Base, uint32_t Offset,
                            Value *DynamicOffset, bool Precise, bool Invariant,
                            Instruction *Before) {
  Type *Ty = getMatrixColumnType(Base->getType()->getPointerElementType())->getScalarType();
  return createAddress(Builder, Base, Offset, DynamicOffset, Ty, Precise, Invariant, Before);
}

Value *createIndexedLoad(CodeGenHelper &Builder, Value *Base, uint32_t Offset, Value *DynamicOffset,
                         bool Precise, bool Invariant, Instruction *Before) {
  return Builder.createLoad(
      createElementAddress(Builder, Base, Offset, DynamicOffset, Precise, Invariant, Before), "",
      Before);
}

/// The distance between Base and the element Index, in bytes.
Instruction *createElementDistance(CodeGenHelper &Builder, Value *Base, Value *Index,
                                   uint32_t Stride, Instruction *Before) {
  const Type *Ty = Base->getType();
  if (Ty->isPointerTy() && zgpu::isNamedAddressSpace(Ty->getPointerAddressSpace()))
    Index = Builder.callIntrinsic(zgpu::Intrinsic::zgpu_imin, Builder.mInt32Ty,
                                  {Index, ConstantInt::get(Builder.mInt32Ty, INT32_MAX)}, Before);
  return Builder.createBinaryOp(Instruction::Mul, Index, ConstantInt::get(Builder.mInt32Ty, Stride),
                                "", Before);
}

Value *createDynamicElementAddress(CodeGenHelper &Builder, Value *Base, Value *Index,
                                   uint32_t Stride, bool Precise, bool Invariant,
                                   Instruction *Before) {
  assert(Index->getType()->isIntegerTy() && "index->getType()->isIntegerTy()");
  Type *Array = Base->getType()->getPointerElementType();
  assert(Array->isArrayTy() && "dynamic indexing a non-array type");
  if (Index->getType() != Builder.mInt32Ty)
    Index = Builder.createCast(Index->getType()->getIntegerBitWidth() > 32 ? Instruction::Trunc
                                                                           : Instruction::SExt,
                               Index, Builder.mInt32Ty, 0, "", Before);
  return createAddress(Builder, Base, 0,
                       createElementDistance(Builder, Base, Index, Stride, Before),
                       Array->getArrayElementType(), Precise, Invariant, Before);
}

Operand *createDynamicElementAddressOperand(CodeGenHelper &Builder, Value *Base, Value *Index,
                                            uint32_t Stride, bool Precise, bool Invariant,
                                            Instruction *Before) {
  return createAddressOperand(Builder, createDynamicElementAddress(Builder, Base, Index, Stride,
                                                                   Precise, Invariant, Before));
}

bool isGlobalPointerType(const Type *Ty) {
  return Ty->isPointerTy() && Ty->getPointerAddressSpace() == zgpu::AddressSpace::Global;
}

bool isVulkanWorkgroupPointer(const CodeGenHelper &Builder, const Type *Ty) {
  return Builder.isVulkanShader() && Ty->isPointerTy() &&
         Ty->getPointerAddressSpace() == zgpu::AddressSpace::Local;
}

Value *limitIndex(CodeGenHelper &Builder, Value *Index, uint32_t Length) {
  auto *Known = dyn_cast<ConstantInt>(Index);
  if (!Length || (Known && Known->getValue().ult(Length)) ||
      !isUntrusted(Builder.getCompileData(), Builder.getStageOptions()))
    return Index;
  if (Index->getType() != Builder.mInt32Ty)
    Index = Builder.createCast(Instruction::SExt, Index, Builder.mInt32Ty);
  BasicBlock *Block = Builder.getCurrentBlock();
  IRBuilder<> Next(Block);
  if (Instruction *End = Block->getTerminator())
    Next.SetInsertPoint(End);
  return zgpu::limitToLength(Next, Index, Length);
}

uint32_t getFarthestElement(uint32_t Stride) {
  // Some bytes are left, since the places of the array and of the element's parts are added.
  constexpr uint32_t FarBehind = 0xF0000000;
  return FarBehind / std::max(Stride, 1u);
}

Value *limitElementIndex(CodeGenHelper &Builder, Value *Index, uint32_t Stride, bool IsUniform) {
  constexpr uint32_t WordBytes = 4, RowBytes = 16;
  const bool IsCounted =
      IsUniform ? Stride == WordBytes || Stride == RowBytes : Stride <= WordBytes;
  if (IsCounted || !Builder.getStageOptions().EnableRobustBufferAccess2)
    return Index;
  return Builder.callIntrinsic(
      zgpu::Intrinsic::zgpu_umin, Builder.mInt32Ty,
      {Index, ConstantInt::get(Builder.mInt32Ty, getFarthestElement(Stride))});
}

static Value *createResourceIndexCall(CodeGenHelper &Builder, Value *Base, Value *Index,
                                      unsigned IntrinsicID,
                                      ArrayRef<zgpu::ResourceUsage> Resources) {
  assert(Index->getType()->isIntegerTy() && "the index of a resource is an integer");
  auto *ResultTy = dyn_cast<PointerType>(Base->getType());
  assert(ResultTy && "dyn_cast to basePtrType is Null");
  Value *BaseNumber = Builder.insertInstruction(new PtrToIntInst(Base, Builder.mInt32Ty));
  if (Index->getType() != Builder.mInt32Ty)
    Index = Builder.createCast(Instruction::SExt, Index, Builder.mInt32Ty);
  Value *Space = ConstantInt::get(Builder.mInt32Ty, ResultTy->getAddressSpace());
  CallInst *Call = Builder.callIntrinsic(IntrinsicID, {}, {BaseNumber, Index, Space});
  if (Builder.getCompileData().GLAPIType != 1)
    zgpu::setResourceUsageMetadata(*Call, Resources);
  return Builder.insertInstruction(new IntToPtrInst(Call, ResultTy));
}

Value *createUboIndex(CodeGenHelper &Builder, Value *Base, Value *Index,
                      ArrayRef<zgpu::ResourceUsage> Resources) {
  return createResourceIndexCall(Builder, Base, Index, zgpu::Intrinsic::zgpu_ubo_index, Resources);
}

Value *createSsboIndex(CodeGenHelper &Builder, Value *Base, Value *Index,
                       ArrayRef<zgpu::ResourceUsage> Resources) {
  return createResourceIndexCall(Builder, Base, Index, zgpu::Intrinsic::zgpu_ssbo_index, Resources);
}

} // namespace zcc
