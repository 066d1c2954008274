//===- NamedConstants.cpp - Values that the driver supplies ------------------===//
//
// Some seventy values, such as the rotation of the screen, lie in a uniform block that
// no shader declares, `$NamedConstantUBO`. A constant gets its place there when a shader
// first needs it.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/NamedConstants.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Slots.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/Variables.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;

namespace zcc {

// Null has two causes with one meaning: the number lies behind the end of the vector, or in a gap
// that a higher number left. Either way the constant has no place in the block yet.
Symbol *findNamedConstantSymbol(const CodeGenHelper &Builder, unsigned Number) {
  return Number < Builder.mNamedConstantSymbols.size() ? Builder.mNamedConstantSymbols[Number]
                                                       : nullptr;
}

Symbol *getOrCreateNamedConstantSymbol(CodeGenHelper &Builder, unsigned Number,
                                       const SymbolType &Ty) {
  // A constant keeps the symbol and offset of its first request. Later callers must ask with the
  // same dimension and precision, which the asserts check in builds that have them.
  if (Symbol *Known = findNamedConstantSymbol(Builder, Number)) {
    assert(Known->type.dimension == Ty.dimension &&
           "prevType.GetDimension() == type.GetDimension()");
    assert(Known->type.precision == Ty.precision &&
           "prevType.GetPrecision() == type.GetPrecision()");
    return Known;
  }
  // The vector is indexed by the constant's number. Asking for number 9 first makes ten entries,
  // nine of them null, which findNamedConstantSymbol reports as unknown.
  if (Builder.mNamedConstantSymbols.size() <= Number)
    Builder.mNamedConstantSymbols.resize(Number + 1);

  Symbol *Block = getOrCreateUniformBlock(Builder, "$NamedConstantUBO", nullptr,
                                          UniformBlockSlot::NamedConstants);
  Symbol *Sym = Builder.mNamedConstantSymbols[Number] =
      Builder.mSymbolManager->createSymbol(Ty, Number);
  Sym->name = getNamedConstantName(Number);
  Sym->category = zgpu::LGT_UNIFORM;
  Sym->numLocations = 1;
  Sym->m_containingUBO = Block;

  // The size of the block, in words.
  uint32_t &Size = Builder.mSymbolManager->mNextConstantSlot;
  // Size is a reference to the manager's counter, so each constant begins behind the last one.
  // With 5 words in use, a type aligned to 16 bytes moves it to 8. The lower bound of 1 keeps
  // alignTo from getting an alignment of 0 for types aligned to less than a word.
  Size = alignTo(Size, std::max(Ty.getBaseAlignment() / 4, 1u));
  // Taken after the alignment and before the type's own size is added: 8 words give offset 32, and
  // a type of 16 bytes then leaves the counter at 12.
  Sym->offsetInBytes = Size * 4;
  Size += Ty.getSize() / 4;
  // The block grows with each new constant and has to cover the last of them.
  Block->type.setArraySize(Size);
  Builder.mSymbolManager->addNamedConstantSymbol(Sym);
  return Sym;
}

//===----------------------------------------------------------------------===//
// Their storage
//===----------------------------------------------------------------------===//

/// Binds a new operand to the symbol, for storage that begins with Initializer.
Operand *declareWithOperand(CodeGenHelper &Builder, Symbol *Sym, Type *ElementTy,
                            Constant *Initializer, uint32_t TypeFlags) {
  // ElementTy is the scalar type even where Initializer is a vector or an array of them, as the
  // callers below show; the full shape comes with Initializer.
  LLVMOperand Record =
      declareVariable(Builder, Sym->name, ElementTy, Sym, nullptr, false, Initializer);
  // Replaces any operand that the symbol had, so later users of the symbol reach the new storage.
  Sym->operand = Builder.createOperand(Record, TypeFlags, Sym);
  // The symbol's type has the last word on this flag, whatever the operand came with.
  Sym->operand->set(OperandFlag::Matrix, Sym->type.isMatrix());
  return Sym->operand;
}

static uint32_t makeIntegerFlags(bool IsInt, bool IsUint) {
  return (IsInt ? TypeFlag::Integer : 0) | (IsUint ? TypeFlag::Unsigned : 0);
}

Operand *declareNamedConstantVariable(CodeGenHelper &Builder, Symbol *Sym, Constant *Default) {
  assert(Default && "Default valued is expected.");
  Type *Ty = Default->getType();
  // The type of Default decides everything else here. An integer default is declared as an integer
  // only in mBuiltinDeclMode; otherwise the element type is asked for as no integer and the flag
  // stays off.
  bool IsInteger = Ty->isIntegerTy() && Builder.mBuiltinDeclMode;
  bool Is16Bit = Ty == Builder.mFloat16Ty || Ty == Builder.mInt16Ty;
  // A 64-bit integer default is accepted in that mode alone.
  assert((IsInteger || Ty != Builder.mInt64Ty) && "isInt");
  return declareWithOperand(
      Builder, Sym, getBasicScalarType(Builder, Is16Bit, IsInteger, Ty == Builder.mInt64Ty),
      Default, makeIntegerFlags(IsInteger, false) | (Is16Bit ? TypeFlag::Bits16 : 0));
}

Operand *declareScalarSymbol(CodeGenHelper &Builder, uint32_t Semantic, Symbol *Sym, bool IsInt,
                             bool IsUint, Constant *Initializer) {
  Type *Ty = IsInt ? Builder.mInt32Ty : Builder.mFloat32Ty;
  if (!Initializer)
    Initializer = Constant::getNullValue(Ty);
  // Set before the declaration, since declareVariable is handed the symbol itself.
  Sym->mSemantic = Semantic;
  return declareWithOperand(Builder, Sym, Ty, Initializer, makeIntegerFlags(IsInt, IsUint));
}

Operand *declareNamedConstantArray(CodeGenHelper &Builder, Symbol *Sym, unsigned VectorSize,
                                   unsigned ArraySize, bool IsInt, bool IsUint) {
  Type *Scalar = IsInt || IsUint ? Builder.mInt32Ty : Builder.mFloat32Ty;
  // A vector size of 0 or 1 means a scalar. An array size of 0 still makes one element, so sizes 4
  // and 0 give an array of one vector of four.
  Type *Element = VectorSize >= 2 ? FixedVectorType::get(Scalar, VectorSize) : Scalar;
  return declareWithOperand(
      Builder, Sym, Scalar,
      Constant::getNullValue(ArrayType::get(Element, std::max(ArraySize, 1u))),
      makeIntegerFlags(IsInt, IsUint));
}

Operand *declareFloatConstantOne(CodeGenHelper &Builder, Symbol *Sym) {
  return declareWithOperand(Builder, Sym, Builder.mFloat32Ty, Builder.mConstF32One, 0);
}

Operand *declareVec2ConstantZero(CodeGenHelper &Builder, Symbol *Sym) {
  return declareVectorConstantZero(Builder, Sym, 2, false, false);
}

Operand *declareVectorConstantZero(CodeGenHelper &Builder, Symbol *Sym, unsigned Count, bool IsInt,
                                   bool IsUint) {
  Type *Ty = IsInt || IsUint ? Builder.mInt32Ty : Builder.mFloat32Ty;
  return declareWithOperand(Builder, Sym, Ty,
                            Constant::getNullValue(FixedVectorType::get(Ty, Count)),
                            makeIntegerFlags(IsInt, IsUint));
}

Operand *declareYUVMatrixArray(CodeGenHelper &Builder, Symbol *Sym) {
  SmallVector<Constant *, 4> Columns;
  for (unsigned C = 0; C < 4; ++C) {
    // The braces clear the column, and the next line sets its diagonal element, so that column 2
    // is 0, 0, 1, 0. The four together are the identity, which leaves a colour as it is.
    float Column[4] = {};
    Column[C] = 1;
    Columns.push_back(ConstantDataVector::get(Builder.getContext(), Column));
  }
  auto *MatrixTy = ArrayType::get(Columns.front()->getType(), 4);
  Constant *Identity = ConstantArray::get(MatrixTy, Columns);
  // An array size of 0 stands for a single matrix, yet the storage is an array even then.
  unsigned Count = std::max(Sym->type.arraySize, 1u);
  SmallVector<Constant *, 4> Matrices(Count, Identity);
  return declareWithOperand(Builder, Sym, Builder.mFloat32Ty,
                            ConstantArray::get(ArrayType::get(MatrixTy, Count), Matrices), 0);
}

Operand *loadRotationMatrixConstant(CodeGenHelper &Builder, Symbol *Sym, bool Negate,
                                    Instruction *Before) {
  // Maps (x, y) to (x, -y). The rows are handed on as columns, which makes no difference because
  // the matrix is symmetric.
  float Rows[2][2] = {{1, 0}, {0, -1}};
  Constant *Columns[] = {ConstantDataVector::get(Builder.getContext(), Rows[0]),
                         ConstantDataVector::get(Builder.getContext(), Rows[1])};
  Constant *Flip = ConstantArray::get(ArrayType::get(Columns[0]->getType(), 2), Columns);
  Operand *Matrix = declareWithOperand(Builder, Sym, Builder.mFloat32Ty, Flip, 0);
  LLVMOperand Record = loadMatrixIntoRecord(Builder, Matrix, Before);
  // Negation touches the loaded values alone; the stored matrix and the symbol's operand stay
  // unchanged.
  if (Negate)
    for (unsigned C = 0; C < Record.mColSize; ++C) {
      // The values lie column after column, mRowSize apart, and 1 picks the second row: with two
      // rows these are the values 1 and 3. The reference lets the result replace the value in
      // place.
      Value *&V = Record.mValues[C * Record.mRowSize + 1];
      // Subtracting from negative zero negates exactly: 0 becomes -0, where 0 - 0 would stay 0.
      V = Builder.createBinaryOp(Instruction::FSub, Builder.mConstF32NegZero, V, "", Before);
    }
  // This operand holds loaded values and isn't bound to the symbol, so its matrix flag is set by
  // hand.
  Operand *Result = Builder.createOperand(Record, 0);
  Result->set(OperandFlag::Matrix);
  return Result;
}

Value *selectSampleIdForConditionalMsaa(CodeGenHelper &Builder, Value *SampleIndex) {
  // In these cases the index passes through, and neither the constant nor any code is created.
  if (Builder.getCompileData().GLAPIType == 1 ||
      !Builder.getStageOptions().EnableConditionalMsaaForFbFetch)
    return SampleIndex;
  SymbolType Ty(ST_SCALAR, EvpqHigh, false, EvqUniform, 0);
  Ty.basicType = BasicType::UInt;
  Symbol *Control =
      getOrCreateNamedConstantSymbol(Builder, NamedConstant::SampleFrequencyControl, Ty);
  // Cut to 16 bits because a select needs both choices in one type; SampleIndex must therefore be
  // a 16-bit value.
  Value *First = Builder.createCast(
      Instruction::Trunc,
      getFirstCoveredSample(Builder, *Builder.mSymbolManager)->getLLVMOperand()->mValues[0],
      Builder.mInt16Ty);
  declareWithOperand(Builder, Control, Builder.mInt32Ty, Builder.mConstI32Zero,
                     TypeFlag::Integer | TypeFlag::Unsigned);
  Value *Word = Builder.createLoad(Control->operand->getAddress());
  // The choice falls when the shader runs: a word of 1 keeps SampleIndex, and any other value,
  // such as the initial 0, takes the first covered sample.
  Value *PerSample = Builder.createCmp(CmpInst::ICMP_EQ, Word, Builder.mConstI32One);
  return Builder.createSelect(PerSample, SampleIndex, First);
}

} // namespace zcc
