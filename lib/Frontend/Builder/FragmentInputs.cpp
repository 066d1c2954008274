//===- FragmentInputs.cpp - Where a fragment is --------------------------------===//
//
// The GPU counts in sixteenths of a pixel and knows neither how the display is turned
// nor that parts of the picture are smaller than they look. The driver's constants say
// so, and `gl_FragCoord` and `gl_PointCoord` are corrected by them when the shader
// begins.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/LocationField.h"
#include "Frontend/Builder/BuiltInQualifiers.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/Term.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

/// Numbers of named constants.
enum : unsigned {
  FragCoordRotation = 0,
  FragCoordBottomLeft = 1,
  PointCoordCenter = 5,
  PointCoordRotation = 55,
  FoveationScale = 61,
  FoveationOffset = 62
};

//===----------------------------------------------------------------------===//
// Variables that operations need beside those that the shader names
//===----------------------------------------------------------------------===//

/// Declares a built-in input the first time that it is asked for.
Symbol *CodeGenHelper::getBuiltInInput(Symbol *&Known, SymbolManager &Symbols, StringRef Name,
                                       const SymbolType &Ty, Type *ElementTy, uint32_t TypeFlags) {
  if (Known)
    return Known;
  Known = createBuiltInSymbol(Symbols, Name, Ty);
  Known->operand = createOperand(declareVariable(Name, ElementTy, Known), TypeFlags, Known);
  // It is read as it lies there, whatever the precision of its symbol.
  Known->operand->set(OperandFlag::ConvertAfterLoad, false);
  return Known;
}

static SymbolType makeType(unsigned Dimension, unsigned BasicType, unsigned Qualifier,
                           unsigned Precision = EvpqHigh) {
  SymbolType Ty(Dimension, Precision, false, Qualifier, 0);
  Ty.basicType = BasicType;
  return Ty;
}

/// Of a coordinate's symbol: it is the one of the fragment's center.
static constexpr uint64_t AtCenter = 4ull << zgpu::LocationField::Interpolation;

Symbol *CodeGenHelper::getFragCoordSymbol() {
  const bool IsNew = !mFragCoordSymbol;
  Symbol *Sym = getBuiltInInput(mFragCoordSymbol, *mSymbolManager, "gl_FragCoord",
                                makeType(ST_VEC4, BasicType::Float, EvqFragCoord), mFloat32Ty, 0);
  if (IsNew)
    Sym->locationWord |= AtCenter;
  return Sym;
}

bool CodeGenHelper::usePackedFragCoord() const {
  const StageOptions &Options = getStageOptions();
  return zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_PACKED_FRAGCOORD) &&
         Options.EnablePackedFragCoordXY &&
         (Options.EnableSingleRegisterPoolSingleBB || Options.EnableSingleRegisterPoolMultipleBB);
}

Symbol *CodeGenHelper::getPackedFragCoordSymbol(SymbolManager &Symbols) {
  const bool IsNew = !mPackedFragCoordSymbol;
  Symbol *Sym = getBuiltInInput(mPackedFragCoordSymbol, Symbols, "packedFragCoord",
                                makeType(ST_IVEC2, BasicType::Int, EvqPackedFragCoord, EvpqMedium),
                                mInt16Ty, TypeFlag::Bits16 | TypeFlag::Integer);
  if (IsNew)
    Sym->locationWord |= AtCenter;
  return Sym;
}

Operand *CodeGenHelper::declareFragCoordUnpatched() {
  return getBuiltInInput(mFragCoordUnpatchedSymbol, *mSymbolManager, "gl_FragCoordUnpatched",
                         makeType(ST_VEC4, BasicType::Float, EvqTemporary), mFloat32Ty, 0)
      ->operand;
}

Symbol *CodeGenHelper::declareSubgroupLocalInvocationId(SymbolManager &Symbols) {
  return getBuiltInInput(mSubgroupLocalInvocationIdSymbol, Symbols, "gl_SubgroupLocalInvocationId",
                         makeType(ST_SCALAR, BasicType::Int, EvqSubgroupInvocationID), mInt16Ty,
                         TypeFlag::Bits16 | TypeFlag::Integer);
}

Symbol *CodeGenHelper::declareSubgroupMask(SymbolManager &Symbols, unsigned Qualifier) {
  static constexpr StringLiteral Names[] = {"gl_SubgroupEqMask", "gl_SubgroupGeMask",
                                            "gl_SubgroupGtMask", "gl_SubgroupLeMask",
                                            "gl_SubgroupLtMask"};
  assert(Qualifier >= EvqSubgroupEqMask && Qualifier <= EvqSubgroupLtMask && "not a mask");
  unsigned Index = Qualifier - EvqSubgroupEqMask;
  // The masks are computed from it.
  declareSubgroupLocalInvocationId(Symbols);
  return getBuiltInInput(mSubgroupMaskSymbols[Index], Symbols, Names[Index],
                         makeType(ST_UVEC4, BasicType::UInt, Qualifier), mInt32Ty,
                         TypeFlag::Integer | TypeFlag::Unsigned);
}

Symbol *CodeGenHelper::declareViewIdOVR(SymbolManager &Symbols) {
  return getBuiltInInput(mViewIdSymbol, Symbols, "gl_ViewID_OVR",
                         makeType(ST_SCALAR, BasicType::Int, EvqViewID), mInt32Ty,
                         TypeFlag::Integer);
}

//===----------------------------------------------------------------------===//
// Corrections
//===----------------------------------------------------------------------===//

static Operand *getFirstTwo(CodeGenHelper &Builder, Operand *O) {
  Operand *Part = Builder.cloneOperand(O);
  Part->setSwizzle({0, 1, NoComponent, NoComponent});
  return Part;
}

void CodeGenHelper::patchFragCoord(Operand *FragCoord, bool Rotate, bool Foveate) {
  Operand *Target = getFirstTwo(*this, FragCoord);
  Operand *Position = mapTerms(
      Target, [&](Term V) { return V.asBits().cast(Instruction::SIToFP, mFloat32Ty) * 0.0625; });
  if (!mFragCoordUnpatchedAssigned) {
    mFragCoordUnpatchedAssigned = true;
    generateAssignment(getFirstTwo(*this, declareFragCoordUnpatched()), Position);
  }

  if (Rotate) {
    SymbolType VectorTy(ST_VEC2, EvpqHigh, false, EvqUniform, 0);
    SymbolType MatrixTy(ST_MAT2, EvpqHigh, false, EvqUniform, 0);
    Symbol *Rotation = getOrCreateNamedConstantSymbol(FragCoordRotation, MatrixTy);
    Symbol *Corner = getOrCreateNamedConstantSymbol(FragCoordBottomLeft, VectorTy);
    Position =
        generateMatrixTimesVector(*this, loadRotationMatrixConstant(Rotation, false), Position);
    Position = generateBinaryOperator(Position, declareVec2ConstantZero(Corner), EOpAdd);
  }
  if (Foveate) {
    // One of each for every view. The first one holds for all.
    unsigned Views = std::max(Data.NumViews, 1u);
    SymbolType Ty(ST_VEC2, EvpqHigh, true, EvqUniform, Views);
    auto GetFirst = [&](unsigned Number) {
      Operand *Array = declareNamedConstantArray(getOrCreateNamedConstantSymbol(Number, Ty), 2,
                                                 Views, false, false);
      return createOperand(createArrayElementRecord(Array, 0), 0);
    };
    Operand *Scale = GetFirst(FoveationScale);
    Position = generateFma(Position, Scale, GetFirst(FoveationOffset));
  }
  mFoveatedFragCoord = Foveate;
  generateAssignment(Target, Position);
}

void CodeGenHelper::patchPointCoord(Operand *PointCoord) {
  Symbol *Rotation = getOrCreateNamedConstantSymbol(
      PointCoordRotation, SymbolType(ST_MAT2, EvpqHigh, false, EvqUniform, 0));
  Symbol *Center = getOrCreateNamedConstantSymbol(
      PointCoordCenter, SymbolType(ST_VEC2, EvpqHigh, false, EvqUniform, 0));
  Operand *Turned =
      generateMatrixTimesVector(*this, loadRotationMatrixConstant(Rotation, false), PointCoord);
  generateAssignment(
      PointCoord,
      generateBinaryOperator(Turned, declareVectorConstantZero(Center, 2, false, false), EOpAdd));
}

/// The GPU says it by the sign.
Operand *CodeGenHelper::storeFrontFacing(Operand *FrontFacing) {
  LLVMOperand Face = getOperandValue(FrontFacing);
  assert(Face.mSize == 1 && "gl_FrontFacing should be scalar!");
  Term Sign(*this, Face.mValues[0]);
  Term IsFront = Sign.compare(CmpInst::ICMP_SGE, 0).select(Sign.number(1), Sign.number(0));
  generateAssignment(FrontFacing, createOperand(LLVMOperand(IsFront), FrontFacing->getTypeFlags()));
  return FrontFacing;
}

//===----------------------------------------------------------------------===//
// Pixels
//===----------------------------------------------------------------------===//

Operand *CodeGenHelper::getIntegerFragCoord(Operand *Coordinate, Operand *Offset,
                                            bool InSixteenths) {
  bool IsPacked = Coordinate->mSymbol && Coordinate->mSymbol->type.qualifier == EvqPackedFragCoord;
  LLVMOperand Position = getOperandValue(Coordinate), Distance, Result;
  if (Offset)
    Distance = getOperandValue(Offset);
  for (unsigned I = 0; I < 2; ++I) {
    Term V(*this, Position.mValues[I]);
    if (IsPacked)
      V = {*this, createImplicitCast(V, mInt32Ty, true, true)};
    else if (InSixteenths)
      V = V.asBits().shiftRight(4, /*IsSigned=*/true);
    else
      V = V.cast(Instruction::FPToSI, mInt32Ty);
    if (Offset)
      V = V + Term(*this, createImplicitCast(Distance.mValues[I], mInt32Ty, true, true));
    Result.set(I, V);
  }
  return createOperand(Result, TypeFlag::Integer);
}

} // namespace zcc
