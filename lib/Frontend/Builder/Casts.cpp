//===- Casts.cpp - Values in other types ------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/Conversions.h"
#include "Optimizer/Support/MediumNumbers.h"

using namespace llvm;

namespace zcc {

// Brings values into other types, folding constants where it can and making instructions for the
// rest. createImplicitCast is the general way in: it returns early on equal types, tries
// convertAggregate on constants, hands arrays and structures to castAggregateValue, and otherwise
// makes one cast. castAggregateValue takes its value apart and calls createImplicitCast for each
// scalar, so the two call each other down the type. Signedness travels beside the value as flags
// because LLVM's integer types have none. createCast and castOperandComponents instead take the
// opcode from the caller.
Value *CodeGenHelper::createCast(Instruction::CastOps Op, Value *V, Type *Ty, unsigned RoundingMode,
                                 const Twine &Name, Instruction *Before) {
  using namespace zgpu::Intrinsic;
  // A rounding mode has an effect only on the way to a scalar half from a 32-bit float or integer.
  // ID stays 0 for other sources, which get the ordinary cast below.
  if (RoundingMode && Ty == mFloat16Ty) {
    Type *From = V->getType();
    unsigned ID = 0;
    if (Op == Instruction::FPTrunc && From == mFloat32Ty)
      ID = tessaly_f322f16;
    else if (Op == Instruction::UIToFP && From == mInt32Ty)
      ID = tessaly_u322f16;
    else if (Op == Instruction::SIToFP && From == mInt32Ty)
      ID = tessaly_s322f16;
    if (ID)
      return callIntrinsic(
          ID, {Ty, From},
          {V, ConstantInt::getFalse(getContext()), ConstantInt::get(mInt8Ty, RoundingMode)},
          Before);
  }
  if (V->getType() == Ty)
    Op = Instruction::BitCast; // LLVM's verifier refuses all others
  return insertAt(CastInst::Create(Op, V, Ty, Name), Before);
}

/// Is there a conversion that LLVM can name?
static bool isCastable(Type *From, Type *To) {
  if (From == To)
    return true;
  auto *FromVector = dyn_cast<FixedVectorType>(From), *ToVector = dyn_cast<FixedVectorType>(To);
  // Vectors of one length are judged by their elements: <3 x i32> to <3 x float> is allowed
  // because i32 to float is.
  if (FromVector && ToVector && FromVector->getNumElements() == ToVector->getNumElements())
    return isCastable(FromVector->getElementType(), ToVector->getElementType());
  // Otherwise a vector can only be reinterpreted, which needs equal sizes: <2 x i16> to i32
  // passes, <2 x i16> to i64 doesn't.
  if (FromVector || ToVector)
    return CastInst::isBitCastable(From, To);
  auto IsNumber = [](Type *Ty) { return Ty->isIntegerTy() || Ty->isFloatingPointTy(); };
  if (IsNumber(From) && IsNumber(To))
    return true;
  return (From->isPointerTy() && (To->isPointerTy() || To->isIntegerTy())) ||
         (From->isIntegerTy() && To->isPointerTy());
}

Value *CodeGenHelper::keepDigits(Constant *Half, float Number, BasicBlock *Block) {
  // With mGlobalScopeCode set the plain constant is the answer and no instruction is inserted.
  if (mGlobalScopeCode || !zgpu::isMoreThanHalf(Number))
    return Half;
  return insertInstructionAtEnd(zgpu::createMediumNumber(*getModule(), Number),
                                Block ? Block : getCurrentBlock());
}

Value *CodeGenHelper::createImplicitCast(Value *V, Type *Ty, bool SourceSigned,
                                         bool DestinationSigned, BasicBlock *Block) {
  if (V->getType() == Ty)
    return V;
  // An i1 counts as unsigned whatever the caller says. Sign extension would turn true into -1, and
  // a signed i1 has no room for 1.
  SourceSigned &= !V->getType()->isIntOrIntVectorTy(1);
  DestinationSigned &= !Ty->isIntOrIntVectorTy(1);
  auto *C = dyn_cast<Constant>(V);
  // The folded half and the original number both go to keepDigits, so the result can be an
  // instruction although V is a constant.
  if (auto *Number = dyn_cast<ConstantFP>(V); Number && Ty == mFloat16Ty)
    return keepDigits(convertAggregate(*this, C, Ty, SourceSigned),
                      Number->getValueAPF().convertToFloat(), Block);
  // The way back from keepDigits: the stored constant is returned instead of a widened half, so
  // the digits survive the trip. It must come before the general cast, which would see only the
  // half.
  if (ConstantFP *Number = zgpu::getMediumNumber(V); Number && Ty == mFloat32Ty)
    return Number;
  // Null means that convertAggregate has no answer, not that the cast is invalid. The i32 constant
  // 3 going to float gets null here, and getCast below folds it to 3.0.
  if (Constant *Converted = C ? convertAggregate(*this, C, Ty, SourceSigned) : nullptr)
    return Converted;
  // LLVM has no cast for arrays and structures. Vectors aren't aggregates in its sense and go on
  // to a single cast.
  if (V->getType()->isAggregateType())
    return castAggregateValue(*this, Ty, V, SourceSigned, DestinationSigned);
  assert(isCastable(V->getType(), Ty) && "invalid implicit casting");
  auto Op = CastInst::getCastOpcode(V, SourceSigned, Ty, DestinationSigned);
  if (C)
    return ConstantExpr::getCast(Op, C, Ty);
  return insertInstructionAtEnd(CastInst::Create(Op, V, Ty), Block ? Block : getCurrentBlock());
}

Value *CodeGenHelper::convertToBool(Value *V, bool Invert) {
  assert(V && "val != __null");
  Type *Ty = V->getType();
  // An i1 needs no comparison; xor with true flips it.
  if (Ty->isIntegerTy(1))
    return Invert ? createBinaryOp(Instruction::Xor, V, ConstantInt::getTrue(getContext())) : V;
  Constant *Zero = Constant::getNullValue(Ty);
  if (Ty->isIntegerTy() || Ty->isPointerTy())
    return createCmp(Invert ? CmpInst::ICMP_EQ : CmpInst::ICMP_NE, V, Zero);
  assert(Ty->isFloatingPointTy() && "Wrong Type!");
  // The unordered NE is true for NaN and the ordered EQ is false, so NaN counts as true and Invert
  // gives the exact opposite. Both zeros compare equal, so -0.0 is false.
  return createCmp(Invert ? CmpInst::FCMP_OEQ : CmpInst::FCMP_UNE, V, Zero);
}

LLVMOperand castOperandComponents(CodeGenHelper &Builder, const LLVMOperand &Source, Type *Ty,
                                  Instruction::CastOps Op, unsigned RoundingMode,
                                  Instruction *Before) {
  LLVMOperand Result;
  // The first empty component ends the loop, even when mSize is larger.
  for (int I = 0; I < Source.mSize && Source.mValues[I]; ++I) {
    Value *V = Source.mValues[I];
    auto *C = dyn_cast<Constant>(V);
    // Constants are folded without an instruction, unless a rounding mode is given:
    // ConstantExpr::getCast can't take one, so createCast has to do it.
    if (!C || RoundingMode)
      V = Builder.createCast(Op, V, Ty, RoundingMode, "", Before);
    else if (C->getType() != Ty)
      V = ConstantExpr::getCast(Op, C, Ty);
    Result.set(I, V);
  }
  Result.mRowSize = Source.mRowSize;
  Result.mColSize = Source.mColSize;
  return Result;
}

/// The constants among the elements go in together: for each change LLVM makes a new constant.
Value *createAggregate(CodeGenHelper &Builder, Type *Ty, ArrayRef<Value *> Elements) {
  SmallVector<Constant *, 8> Constants;
  // Values known only at run time leave an undef of their type as a placeholder. For {1, x, 3} the
  // start is {1, undef, 3}, and the loop below inserts x alone. With constants only, no
  // instruction is made.
  for (Value *V : Elements)
    Constants.push_back(isa<Constant>(V) ? cast<Constant>(V) : UndefValue::get(V->getType()));
  Value *Result = Ty->isStructTy() ? ConstantStruct::get(cast<StructType>(Ty), Constants)
                                   : ConstantArray::get(cast<ArrayType>(Ty), Constants);
  for (unsigned I = 0; I != Elements.size(); ++I)
    if (!isa<Constant>(Elements[I]))
      Result = Builder.createInsertValue(Result, Elements[I], I);
  return Result;
}

Value *castAggregateValue(CodeGenHelper &Builder, Type *Ty, Value *V, bool SourceSigned,
                          bool DestinationSigned) {
  Type *From = V->getType();
  assert(!From->isPointerTy() && !Ty->isPointerTy() && "pointers aren't converted");
  if (From == Ty)
    return V;
  // Converted as a whole, because going through a long zero array would extract and insert each
  // element.
  if (isa<ConstantAggregateZero, UndefValue>(V)) // of any size
    return convertAggregate(Builder, cast<Constant>(V), Ty, SourceSigned);
  // The vector is rebuilt from undef, one component at a time, with each component converted as a
  // scalar.
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty)) {
    assert(From->isVectorTy() && "srcTy->isVectorTy()");
    assert(cast<FixedVectorType>(From)->getNumElements() == Vector->getNumElements() &&
           "vectors of different length");
    Value *Result = UndefValue::get(Ty);
    for (unsigned I = 0; I < Vector->getNumElements(); ++I)
      Result = Builder.insertElementAt(Result,
                                       castAggregateValue(Builder, Vector->getElementType(),
                                                          Builder.createExtractElement(V, I),
                                                          SourceSigned, DestinationSigned),
                                       I);
    return Result;
  }
  if (!Ty->isAggregateType()) {
    assert(!From->isAggregateType() && "an aggregate becomes no number");
    return Builder.createImplicitCast(V, Ty, SourceSigned, DestinationSigned);
  }

  assert(From->isArrayTy() == Ty->isArrayTy() && From->isStructTy() == Ty->isStructTy() &&
         "an array or a structure becomes one of the same shape");
  auto CountMembers = [](Type *T) -> uint64_t {
    return T->isArrayTy() ? T->getArrayNumElements() : T->getStructNumElements();
  };
  uint64_t Count = CountMembers(Ty);
  assert(CountMembers(From) == Count && "aggregates of different length");
  SmallVector<Value *, 8> Elements;
  // getTypeAtIndex answers for arrays and structures alike, so one loop serves both, and nested
  // members recurse with their own type.
  for (unsigned I = 0; I < Count; ++I)
    Elements.push_back(castAggregateValue(Builder, GetElementPtrInst::getTypeAtIndex(Ty, I),
                                          Builder.createExtractValue(V, I), SourceSigned,
                                          DestinationSigned));
  return createAggregate(Builder, Ty, Elements);
}

// Folds C to Ty without making instructions, or returns null when it can't; callers must test for
// that. IsSigned tells how to widen integers: an i8 of 0xFF becomes -1 when set and 255 when not.
Constant *convertAggregate(CodeGenHelper &Builder, Constant *C, Type *Ty, bool IsSigned) {
  if (C->getType() == Ty)
    return C;
  // Zero stays zero and undef stays undef at any depth, so neither needs a look at its elements.
  if (isa<ConstantAggregateZero>(C) || isa<UndefValue>(C))
    return C->isNullValue() ? Constant::getNullValue(Ty) : UndefValue::get(Ty);

  if (auto *Float = dyn_cast<ConstantFP>(C)) {
    if (!Ty->isFloatingPointTy())
      return nullptr;
    APFloat V = Float->getValueAPF();
    bool LosesInfo;
    V.convert(APFloat::IEEEsingle(), APFloat::rmNearestTiesToEven, &LosesInfo);
    // Values out of range stop at the largest half of their sign instead of becoming infinite:
    // 1.0e6 gives LargestHalf. Infinity is limited likewise. NaN has no order to clamp by and is
    // passed on.
    if (Ty == Builder.mFloat16Ty && !V.isNaN())
      V = APFloat(std::clamp(V.convertToFloat(), -zgpu::LargestHalf, zgpu::LargestHalf));
    V.convert(Ty->getFltSemantics(), APFloat::rmNearestTiesToEven, &LosesInfo);
    return ConstantFP::get(Builder.getContext(), V);
  }
  if (isa<ConstantInt>(C) || isa<ConstantDataVector>(C)) {
    if (C->getType()->isIntOrIntVectorTy() && Ty->isIntOrIntVectorTy())
      return ConstantExpr::getIntegerCast(C, Ty, IsSigned);
    if (C->getType()->isFPOrFPVectorTy() && Ty->isFPOrFPVectorTy())
      return ConstantExpr::getFPCast(C, Ty);
    // Between integers and floating point the opcode depends on signs that the caller picks, so it
    // is left to the caller.
    return nullptr;
  }
  // Other constants that are neither arrays nor structures, such as constant expressions, are the
  // caller's to cast.
  if (!C->getType()->isAggregateType())
    return nullptr;

  assert(C->getType()->getTypeID() == Ty->getTypeID() && "src is array, but dst is not array.");
  SmallVector<Constant *, 16> Elements;
  // getIndexedType gives null behind the last member of Ty, which ends the loop.
  for (unsigned I = 0; Type *ElementTy = ExtractValueInst::getIndexedType(Ty, I); ++I) {
    Constant *Element = C->getAggregateElement(I);
    Element = Element ? convertAggregate(Builder, Element, ElementTy, IsSigned) : nullptr;
    // One element that can't be folded, or that C doesn't have, gives up the whole constant.
    if (!Element)
      return nullptr;
    Elements.push_back(Element);
  }
  // The loop went by the length of Ty; an element left over in C means that C is longer.
  if (C->getAggregateElement(Elements.size()))
    return nullptr;
  if (auto *Struct = dyn_cast<StructType>(Ty))
    return ConstantStruct::get(Struct, Elements);
  return ConstantArray::get(cast<ArrayType>(Ty), Elements);
}

} // namespace zcc
