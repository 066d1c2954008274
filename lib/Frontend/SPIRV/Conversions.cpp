//===- Conversions.cpp - Other widths, other kinds, the same bits ----------===//

#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Marks.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/SPVCodegen.h"

using namespace llvm;

namespace zcc {

/// To nearest even, as the GPU's conversions count.
static constexpr uint32_t DefaultRoundingMode = 1;
/// Its code is 0, which alone would let constants round to nearest. A byte holds the mode.
static constexpr uint32_t RoundToZero = 1 << 8;

// Maps the SPIR-V decoration to the builder's modes: 0 gives 1, 1 gives 0x100, while 2 and 3 stay.
// The low byte of 0x100 is the 0 for rounding to zero, and the bit above it shows that the mode
// was asked for. No decoration, or a number above 3, means nearest even.
uint32_t SPVCodegen::getRoundingMode(uint32_t id) const {
  static constexpr uint32_t Modes[] = {DefaultRoundingMode, RoundToZero, 2, 3}; // up, down
  const DecorationInfo *Decoration = findDecoration(id);
  return Decoration && Decoration->FPRoundingMode < 4 ? Modes[Decoration->FPRoundingMode]
                                                      : DefaultRoundingMode;
}

// Converts numbers by the kind and sign that the opcode names, which may differ from the sign of
// the operand. Pointers and bit casts are handed on to their own methods.
bool SPVCodegen::visitConversionInst(SPVWords operands, uint32_t opcode) {
  // A cooperative matrix is taken apart, and this method is called again for its elements.
  if (getType(operands[0]).kind == SPVTypeKind::CooperativeMatrix)
    return emitForEachElement(operands, opcode, &SPVCodegen::visitConversionInst);
  const SPVResult R = readResultHeader(operands);
  const uint32_t SourceId = operands[0];
  // The width comes from the result's flags, so a relaxed result can be narrower than its declared
  // type.
  const int Width = getWidthCode(R.flags);
  const uint32_t Rounding = getRoundingMode(R.id);
  const bool TakesFloat = opcode == OpConvertFToU || opcode == OpConvertFToS ||
                          opcode == OpFConvert || opcode == OpQuantizeToF16;
  const SPVTypeRecord &SourceType = getTypeOf(SourceId);
  // The numeric conversions have smaller opcodes than OpConvertPtrToU, so the comparison limits
  // the check to them.
  assert(
      (opcode >= OpConvertPtrToU ||
       (SourceType.kind <= SPVTypeKind::Vector &&
        getScalarType(SourceType).kind == (TakesFloat ? SPVTypeKind::Float : SPVTypeKind::Int))) &&
      "a conversion of another type than its operand has");
  // Both types are passed, since the float can be on either side.
  applyFloatControls(R.id, {R.typeId, getTypeIdOf(SourceId)});

  auto Convert = [&](Operator Code, uint32_t Mode = 0) {
    const bool GivesFloat = Code == EOpConvIntToFloat || Code == EOpConvUintToFloat;
    assert(getScalarType(*R.type).kind == (GivesFloat ? SPVTypeKind::Float : SPVTypeKind::Int) &&
           "a conversion to another type than its result has");
    Operand *Source = getIdOperand(SourceId);
    // A relaxed operand may hold 16 bits. An unsigned 40000 would be read there as -25536 by a
    // signed conversion, so it is widened with its own sign first and is still 40000.
    if (GivesFloat && Source->isUint() != (Code == EOpConvUintToFloat))
      Source = widenToType(Source, getScalarType(getTypeOf(SourceId))); // with the operand's sign
    return setValue(R.id, generateConversion(mCGHelper, Source, Code, Width, Mode));
  };
  auto ChangeWidth = [&](Operand *Source) {
    // Widening is exact and needs no rounding mode; otherwise the decorated one applies.
    const bool IsWider = Width > Source->getWidth();
    Operand *Result = convertOperandWidth(mCGHelper, Source, Width, IsWider ? 0 : Rounding);
    clearUnsafeAlgebra(Result);
    return setValue(R.id, Result);
  };

  switch (opcode) {
  case OpConvertFToU:
    return Convert(EOpConvFloatToUint);
  case OpConvertFToS:
    return Convert(EOpConvFloatToInt);
  case OpConvertSToF:
    return Convert(EOpConvIntToFloat, Rounding);
  case OpConvertUToF:
    return Convert(EOpConvUintToFloat, Rounding);
  case OpUConvert:
  case OpSConvert: {
    // The sign of the instruction counts, not that of the operand.
    Operand *Source = getIdOperand(SourceId);
    const bool ToUnsigned = opcode == OpUConvert;
    // An operand of the other sign is first brought to its declared width and then relabelled, so
    // that ChangeWidth extends it as the instruction says. OpSConvert of an unsigned 8-bit 0xFF to
    // 32 bits gives -1, not 255.
    if (Source->isUint() != ToUnsigned) {
      Source = widenToType(Source, getScalarType(getTypeOf(SourceId)));
      Source = generateConversion(
          mCGHelper, Source, ToUnsigned ? EOpConvIntToUint : EOpConvUintToInt, Source->getWidth());
    }
    return ChangeWidth(Source);
  }
  case OpFConvert:
    return ChangeWidth(getIdOperand(SourceId));
  case OpQuantizeToF16:
    return setValue(R.id, generateQuantizeToF16(mCGHelper, getIdOperand(SourceId)));
  case OpConvertPtrToU:
    return setValue(R.id, convertPointerInteger(R, getIdOperand(SourceId), false));
  case OpConvertUToPtr:
    return setValue(R.id, convertPointerInteger(R, getIdOperand(SourceId), true));
  case OpBitcast:
    return emitBitcast(R, SourceId);
  default:
    return reportUnsupportedInstruction(opcode);
  }
}

/// The bits of a number are those of its declared width, so what was computed in 16 bits is
/// widened.
Operand *SPVCodegen::widenToType(Operand *O, const SPVTypeRecord &scalar) {
  const int Width = scalar.data1 == 16   ? E_WIDTH_HALF
                    : scalar.data1 == 64 ? E_WIDTH_DOUBLE
                    : scalar.data1 == 8  ? E_WIDTH_QUARTER
                                         : E_WIDTH_SINGLE;
  // If the width fits already, the same operand comes back, so a caller that wants to change its
  // flags has to clone it.
  return O->getWidth() == Width ? O : convertOperandWidth(mCGHelper, O, Width);
}

// Tries the cheap ways first: pointers are cast, and integers with equal component counts only get
// another sign. The rest goes through generateBitConversion.
bool SPVCodegen::emitBitcast(const SPVResult &R, uint32_t sourceId) {
  Operand *Source = getIdOperand(sourceId);
  const SPVTypeRecord &SourceType = getTypeOf(sourceId);
  if (R.type->kind == SPVTypeKind::PhysicalPointer && SourceType.kind == R.type->kind) {
    Value *V = mCGHelper.createCast(Instruction::BitCast, Source->getAddress(),
                                    getLLVMTypeForTypeId(mCGHelper, R.typeId, false));
    return setValue(R.id,
                    createPointerOperand(V, R.type->data2, getResultFlags(R.type->data2, R.id)));
  }
  if (R.type->kind == SPVTypeKind::PhysicalPointer)
    return setValue(R.id, convertPointerInteger(R, Source, true));
  if (SourceType.kind == SPVTypeKind::PhysicalPointer)
    return setValue(R.id, convertPointerInteger(R, Source, false));

  auto Count = [&](const SPVTypeRecord &Type) {
    return Type.kind == SPVTypeKind::Vector ? Type.data2 : 1;
  };
  const SPVTypeRecord &From = getScalarType(SourceType), &To = getScalarType(*R.type);
  assert(SourceType.kind <= SPVTypeKind::Vector && R.type->kind <= SPVTypeKind::Vector &&
         "a bit cast takes numbers and vectors");
  assert(From.kind != SPVTypeKind::Bool && To.kind != SPVTypeKind::Bool &&
         "a truth value has no bits");
  // The total size has to agree, not the count: two components of 32 bits may become one of 64.
  assert(Count(SourceType) * getComponentSize(From) == Count(*R.type) * getComponentSize(To) &&
         "a bit cast between values of different size");
  const bool FromInteger = From.kind == SPVTypeKind::Int, ToInteger = To.kind == SPVTypeKind::Int;
  if (FromInteger && ToInteger && Count(SourceType) == Count(*R.type)) {
    // With a new sign, a value held in 16 bits must be widened by its old one first. A signed -1
    // has to become 0xFFFFFFFF, whereas relabelling 0xFFFF would later give 65535. A relaxed
    // result skips this.
    const bool KeepsSign = !From.data2 == !To.data2;
    Operand *O =
        mCGHelper.cloneOperand(KeepsSign || R.isRelaxed() ? Source : widenToType(Source, From));
    // The flags are set on the clone, as the source operand still belongs to its own id.
    O->set(OperandFlag::Int, To.data2);
    O->set(OperandFlag::Uint, !To.data2);
    return setValue(R.id, O);
  }

  // From here on the declared bits matter. The float 1.0 is 0x3F800000 in 32 bits, but only 0x3C00
  // in 16.
  Source = widenToType(Source, From);
  const Operator Code = FromInteger && ToInteger ? EOpIntBitsToFromUIntBits
                        : FromInteger ? (From.data2 ? EOpIntBitsToFloat : EOpUintBitsToFloat)
                        : ToInteger   ? (To.data2 ? EOpFloatBitsToInt : EOpFloatBitsToUint)
                                      : EOpFloatBitsToFloatBits;
  // These flags come from the type alone, without the decorations of the result, so relaxed
  // precision can't shrink the bits.
  uint32_t Flags = 0;
  mTypeManager.getTypeFlags(R.typeId, Flags);
  Operand *Result =
      generateBitConversion(mCGHelper, Source, Code, getWidthCode(Flags), Count(*R.type));
  if (ToInteger) {
    Result->set(OperandFlag::Int, To.data2);
    Result->set(OperandFlag::Uint, !To.data2);
  }
  return setValue(R.id, Result);
}

/// Pointers to physical memory are numbers of 64 bits, or two of 32.
Operand *SPVCodegen::convertPointerInteger(const SPVResult &R, Operand *Source, bool toPointer) {
  // The integer side may be one 64-bit number or a vector of two 32-bit ones. Both directions go
  // through an i64, because inttoptr and ptrtoint would treat a vector as several pointers.
  llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, false);
  assert((toPointer ? R.type->kind == SPVTypeKind::PhysicalPointer
                    : Source->getAddress() != nullptr) &&
         "only a pointer is one");
  if (toPointer) {
    Value *Bits = mCGHelper.getOperandAsValue(Source);
    assert(Bits->getType()->getPrimitiveSizeInBits() == 64 && "an address has 64 bits");
    if (Bits->getType()->isVectorTy())
      Bits = mCGHelper.createCast(Instruction::BitCast, Bits, mCGHelper.mInt64Ty);
    Value *Pointer = mCGHelper.createCast(Instruction::IntToPtr, Bits, Ty);
    return createPointerOperand(Pointer, R.type->data2, getResultFlags(R.type->data2, R.id));
  }
  Value *Bits =
      mCGHelper.createCast(Instruction::PtrToInt, Source->getAddress(), mCGHelper.mInt64Ty);
  // The only other result type allowed is the pair of 32-bit integers, which takes the same 64
  // bits.
  if (!Ty->isIntegerTy(64)) {
    assert(Ty == mCGHelper.mInt32x2Ty && "dstTy == codeGenHelper->getV2i32Ty()");
    Bits = mCGHelper.createCast(Instruction::BitCast, Bits, Ty);
  }
  return createValueOperand(Bits, R);
}

} // namespace zcc
