//===- Widths.cpp - Values of 8, 16, 32 and 64 bits --------------------------===//

#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Types.h"

using namespace llvm;

namespace zcc {

// Changes the width of values that are already computed. convertOperandWidth builds a second
// operand and leaves the first in place for its other users, while convertOperandPrecision
// rewrites a record of values directly. Both compare types before they cast, so values that
// already fit cost no instruction. Since 8-bit values occupy 16-bit registers, steps from or to
// that width also need masks.
unsigned getIntegerBitWidth(int Width) {
  switch (Width) {
  case E_WIDTH_QUARTER: // in registers of 16 bits
  case E_WIDTH_HALF:
    return 16;
  case E_WIDTH_SINGLE:
    return 32;
  case E_WIDTH_DOUBLE:
    return 64;
  }
  llvm_unreachable("invalid integer width");
}

Operand *convertOperandWidth(CodeGenHelper &Builder, Operand *O, int Width, unsigned RoundingMode) {
  // The caller gets O itself here, so a change to the result can be a change to the source.
  if (O->getWidth() == Width)
    return O;
  LLVMOperand Source = Builder.getOperandValue(O);
  bool IsInteger = O->isInteger();
  assert((IsInteger || Width == E_WIDTH_HALF || Width == E_WIDTH_SINGLE) && "isInt");
  // Widths of 8 and 16 bits share one IR type, so Convert does nothing between them and the
  // difference has to come from the mask.
  if (Width == E_WIDTH_QUARTER || O->getWidth() == E_WIDTH_QUARTER)
    mask8BitValues(Builder, O, Source, false);
  Type *Ty = IsInteger ? IntegerType::get(Builder.getContext(), getIntegerBitWidth(Width))
                       : getBasicScalarType(Builder, Width == E_WIDTH_HALF, false);

  auto Convert = [&](Value *V) -> Value * {
    Type *From = V->getType();
    if (From == Ty)
      return V;
    Instruction::CastOps Op;
    // The source type chooses the cast. A 1-bit value is extended with zeros even in a signed
    // operand, so that true becomes 1 and not -1.
    if (From->getScalarSizeInBits() > Ty->getScalarSizeInBits())
      Op = From->isIntegerTy() ? Instruction::Trunc : Instruction::FPTrunc;
    else if (From->isIntegerTy())
      Op = O->isUint() || From == Builder.mInt1Ty ? Instruction::ZExt : Instruction::SExt;
    else
      Op = Instruction::FPExt;
    // Constants are folded only without a rounding mode; otherwise an instruction is needed to
    // carry it.
    auto *C = dyn_cast<Constant>(V);
    if (isa<ConstantFP>(V) && !RoundingMode)
      return Builder.createImplicitCast(V, Ty, true, true);
    return C && !RoundingMode ? ConstantExpr::getCast(Op, C, Ty)
                              : Builder.createCast(Op, V, Ty, RoundingMode);
  };

  LLVMOperand Result;
  // In this form one IR vector holds all components, in mMap or else in the first value. It is
  // converted element by element and put together again.
  if (O->has(OperandFlag::VectorForm)) {
    Value *Vector = Source.mMap ? Source.mMap : Source.mValues[0];
    unsigned Count = cast<FixedVectorType>(Vector->getType())->getNumElements();
    Value *Converted = UndefValue::get(FixedVectorType::get(Ty, Count));
    for (unsigned I = 0; I < Count; ++I)
      Converted =
          Builder.insertElementAt(Converted, Convert(Builder.createExtractElement(Vector, I)), I);
    Result = LLVMOperand(Converted);
    Result.mMap = Converted;
  } else {
    // Components without a value stay empty. For aggregates each width but the half one means 32
    // bits.
    for (int I = 0; I < Source.mSize; ++I)
      if (Value *V = Source.mValues[I])
        Result.set(I, V->getType()->isAggregateType()
                          ? castAggregateValue(
                                Builder,
                                getTypeWithPrecision(Builder, V->getType(),
                                                     Width == E_WIDTH_HALF ? EvpqMedium : EvpqHigh),
                                V, !O->isUint(), !O->isUint())
                          : Convert(V));
  }
  Operand *Converted = Builder.createOperandWithWidth(Result, Width, O->isInt(), O->isUint());
  // The new operand knows only its width and sign so far. Without VectorForm, a later conversion
  // would take the vector for a single component.
  Converted->set(OperandFlag::VectorForm, O->has(OperandFlag::VectorForm));
  Converted->set(OperandFlag::Bool, O->isBool());
  if (O->isMatrix())
    makeMatrix(Converted, Source);
  return Converted;
}

void convertOperandPrecision(CodeGenHelper &Builder, LLVMOperand &Record, bool To16Bit,
                             bool IsInteger, unsigned RoundingMode, Instruction *Before) {
  Type *Ty = getBasicScalarType(Builder, To16Bit, IsInteger);
  // A record has no sign to ask for, so integers are extended as signed: 0xFFFF becomes
  // 0xFFFFFFFF.
  Instruction::CastOps Op = To16Bit ? (IsInteger ? Instruction::Trunc : Instruction::FPTrunc)
                                    : (IsInteger ? Instruction::SExt : Instruction::FPExt);
  for (int I = 0; I < Record.mSize; ++I)
    if (Value *&V = Record.mValues[I]; V && V->getType() != Ty)
      V = Builder.createCast(Op, V, Ty, RoundingMode, "", Before);
  // These still refer to values of the old type and would be stale beside the new ones.
  Record.mMap = Record.mCombined = nullptr;
}

} // namespace zcc
