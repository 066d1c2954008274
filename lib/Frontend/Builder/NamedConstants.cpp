//===- NamedConstants.cpp - Values that the driver supplies ------------------===//
//
// Some seventy values, such as the rotation of the screen, lie in a uniform block that
// no shader declares, `$NamedConstantUBO`. A constant gets its place there when a shader
// first needs it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"

using namespace llvm;

namespace zcc {

Symbol *CodeGenHelper::findNamedConstantSymbol(unsigned Number) const {
  return Number < mNamedConstantSymbols.size() ? mNamedConstantSymbols[Number] : nullptr;
}

Symbol *CodeGenHelper::getOrCreateNamedConstantSymbol(unsigned Number, const SymbolType &Ty) {
  if (Symbol *Known = findNamedConstantSymbol(Number)) {
    assert(Known->type.dimension == Ty.dimension &&
           "prevType.GetDimension() == type.GetDimension()");
    assert(Known->type.precision == Ty.precision &&
           "prevType.GetPrecision() == type.GetPrecision()");
    return Known;
  }
  if (mNamedConstantSymbols.size() <= Number)
    mNamedConstantSymbols.resize(Number + 1);

  constexpr uint32_t NamedConstantBlock = 14;
  Symbol *Block = getOrCreateUniformBlock("$NamedConstantUBO", nullptr, NamedConstantBlock);
  Symbol *Sym = mNamedConstantSymbols[Number] = mSymbolManager->createSymbol(Ty, Number);
  Sym->name = getNamedConstantName(Number);
  Sym->category = zgpu::LGT_UNIFORM;
  Sym->numLocations = 1;
  Sym->m_containingUBO = Block;

  // The size of the block, in words.
  uint32_t &Size = mSymbolManager->mNextConstantSlot;
  Size = alignTo(Size, std::max(Ty.getBaseAlignment() / 4, 1u));
  Sym->offsetInBytes = Size * 4;
  Size += Ty.getSize() / 4;
  Block->type.setArraySize(Size);
  mSymbolManager->addNamedConstantSymbol(Sym);
  return Sym;
}

//===----------------------------------------------------------------------===//
// Their storage
//===----------------------------------------------------------------------===//

/// Binds a new operand to the symbol, for storage that begins with Initializer.
Operand *CodeGenHelper::declareWithOperand(Symbol *Sym, Type *ElementTy, Constant *Initializer,
                                           uint32_t TypeFlags) {
  LLVMOperand Record = declareVariable(Sym->name, ElementTy, Sym, nullptr, false, Initializer);
  Sym->operand = createOperand(Record, TypeFlags, Sym);
  Sym->operand->set(OperandFlag::Matrix, Sym->type.isMatrix());
  return Sym->operand;
}

static uint32_t makeIntegerFlags(bool IsInt, bool IsUint) {
  return (IsInt ? TypeFlag::Integer : 0) | (IsUint ? TypeFlag::Unsigned : 0);
}

Operand *CodeGenHelper::declareNamedConstantVariable(Symbol *Sym, Constant *Default) {
  assert(Default && "Default valued is expected.");
  Type *Ty = Default->getType();
  bool IsInteger = Ty->isIntegerTy() && mBuiltinDeclMode;
  bool Is16Bit = Ty == mFloat16Ty || Ty == mInt16Ty;
  assert((IsInteger || Ty != mInt64Ty) && "isInt");
  return declareWithOperand(Sym, getBasicScalarType(Is16Bit, IsInteger, Ty == mInt64Ty), Default,
                            makeIntegerFlags(IsInteger, false) | (Is16Bit ? TypeFlag::Bits16 : 0));
}

Operand *CodeGenHelper::declareScalarSymbol(uint32_t Semantic, Symbol *Sym, bool IsInt, bool IsUint,
                                            Constant *Initializer) {
  Type *Ty = IsInt ? mInt32Ty : mFloat32Ty;
  if (!Initializer)
    Initializer = Constant::getNullValue(Ty);
  Sym->mSemantic = Semantic;
  return declareWithOperand(Sym, Ty, Initializer, makeIntegerFlags(IsInt, IsUint));
}

Operand *CodeGenHelper::declareNamedConstantArray(Symbol *Sym, unsigned VectorSize,
                                                  unsigned ArraySize, bool IsInt, bool IsUint) {
  Type *Scalar = IsInt || IsUint ? mInt32Ty : mFloat32Ty;
  Type *Element = VectorSize >= 2 ? FixedVectorType::get(Scalar, VectorSize) : Scalar;
  return declareWithOperand(
      Sym, Scalar, Constant::getNullValue(ArrayType::get(Element, std::max(ArraySize, 1u))),
      makeIntegerFlags(IsInt, IsUint));
}

Operand *CodeGenHelper::declareFloatConstantOne(Symbol *Sym) {
  return declareWithOperand(Sym, mFloat32Ty, mConstF32One, 0);
}

Operand *CodeGenHelper::declareVec2ConstantZero(Symbol *Sym) {
  return declareVectorConstantZero(Sym, 2, false, false);
}

Operand *CodeGenHelper::declareVectorConstantZero(Symbol *Sym, unsigned Count, bool IsInt,
                                                  bool IsUint) {
  Type *Ty = IsInt || IsUint ? mInt32Ty : mFloat32Ty;
  return declareWithOperand(Sym, Ty, Constant::getNullValue(FixedVectorType::get(Ty, Count)),
                            makeIntegerFlags(IsInt, IsUint));
}

Operand *CodeGenHelper::declareYUVMatrixArray(Symbol *Sym) {
  SmallVector<Constant *, 4> Columns;
  for (unsigned C = 0; C < 4; ++C) {
    float Column[4] = {};
    Column[C] = 1;
    Columns.push_back(ConstantDataVector::get(getContext(), Column));
  }
  auto *MatrixTy = ArrayType::get(Columns.front()->getType(), 4);
  Constant *Identity = ConstantArray::get(MatrixTy, Columns);
  unsigned Count = std::max(Sym->type.arraySize, 1u);
  SmallVector<Constant *, 4> Matrices(Count, Identity);
  return declareWithOperand(Sym, mFloat32Ty,
                            ConstantArray::get(ArrayType::get(MatrixTy, Count), Matrices), 0);
}

Operand *CodeGenHelper::loadRotationMatrixConstant(Symbol *Sym, bool Negate, Instruction *Before) {
  float Rows[2][2] = {{1, 0}, {0, -1}};
  Constant *Columns[] = {ConstantDataVector::get(getContext(), Rows[0]),
                         ConstantDataVector::get(getContext(), Rows[1])};
  Constant *Flip = ConstantArray::get(ArrayType::get(Columns[0]->getType(), 2), Columns);
  Operand *Matrix = declareWithOperand(Sym, mFloat32Ty, Flip, 0);
  LLVMOperand Record = loadMatrixIntoRecord(Matrix, Before);
  if (Negate)
    for (unsigned C = 0; C < Record.mColSize; ++C) {
      Value *&V = Record.mValues[C * Record.mRowSize + 1];
      V = createBinaryOp(Instruction::FSub, mConstF32NegZero, V, "", Before);
    }
  Operand *Result = createOperand(Record, 0);
  Result->set(OperandFlag::Matrix);
  return Result;
}

Value *CodeGenHelper::selectSampleIdForConditionalMsaa(Value *SampleIndex) {
  if (Data.GLAPIType == 1 || !getStageOptions().EnableConditionalMsaaForFbFetch)
    return SampleIndex;
  constexpr unsigned SampleFrequencyControl = 44;
  SymbolType Ty(ST_SCALAR, EvpqHigh, false, EvqUniform, 0);
  Ty.basicType = BasicType::UInt;
  Symbol *Control = getOrCreateNamedConstantSymbol(SampleFrequencyControl, Ty);
  Value *First =
      createCast(Instruction::Trunc,
                 getFirstCoveredSample(*mSymbolManager)->getLLVMOperand()->mValues[0], mInt16Ty);
  declareWithOperand(Control, mInt32Ty, mConstI32Zero, TypeFlag::Integer | TypeFlag::Unsigned);
  Value *Word = createLoad(Control->operand->getAddress());
  Value *PerSample = createCmp(CmpInst::ICMP_EQ, Word, mConstI32One);
  return createSelect(PerSample, SampleIndex, First);
}

} // namespace zcc
