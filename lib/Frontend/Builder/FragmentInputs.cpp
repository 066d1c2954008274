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
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Indexing.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Builder/Variables.h"
#include "Request/CompileData.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Variables that operations need beside those that the shader names
//===----------------------------------------------------------------------===//

/// Declares a built-in input the first time that it is asked for.
static Symbol *getBuiltInInput(CodeGenHelper &Builder, Symbol *&Known, SymbolManager &Symbols,
                               StringRef Name, const SymbolType &Ty, Type *ElementTy,
                               uint32_t TypeFlags) {
  // Known refers to the caller's cache field, so a later call gets the same symbol back and its
  // name, type and flags are ignored.
  if (Known)
    return Known;
  Known = createBuiltInSymbol(Symbols, Name, Ty);
  Known->operand =
      Builder.createOperand(declareVariable(Builder, Name, ElementTy, Known), TypeFlags, Known);
  // It is read as it lies there, whatever the precision of its symbol.
  Known->operand->set(OperandFlag::ConvertAfterLoad, false);
  return Known;
}

// The false and the 0 stand for no array; patchFragCoord passes true and a length in the same
// places.
static SymbolType makeType(unsigned Dimension, unsigned BasicType, unsigned Qualifier,
                           unsigned Precision = EvpqHigh) {
  SymbolType Ty(Dimension, Precision, false, Qualifier, 0);
  Ty.basicType = BasicType;
  return Ty;
}

/// Of a coordinate's symbol: it is the one of the fragment's center.
static constexpr uint64_t AtCenter = 4ull << zgpu::LocationField::Interpolation;

Symbol *getFragCoordSymbol(CodeGenHelper &Builder) {
  // Has to be read before getBuiltInInput, which fills the field in. AtCenter is then added once,
  // at creation, and later calls leave the location word as they find it.
  const bool IsNew = !Builder.mFragCoordSymbol;
  Symbol *Sym =
      getBuiltInInput(Builder, Builder.mFragCoordSymbol, *Builder.mSymbolManager, "gl_FragCoord",
                      makeType(ST_VEC4, BasicType::Float, EvqFragCoord), Builder.mFloat32Ty, 0);
  if (IsNew)
    Sym->locationWord |= AtCenter;
  return Sym;
}

// Needs the chip's support, the stage option for packed coordinates, and at least one of the two
// single register pool options.
bool usePackedFragCoord(const CodeGenHelper &Builder) {
  const StageOptions &Options = Builder.getStageOptions();
  return zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_PACKED_FRAGCOORD) &&
         Options.EnablePackedFragCoordXY &&
         (Options.EnableSingleRegisterPoolSingleBB || Options.EnableSingleRegisterPoolMultipleBB);
}

// Unlike gl_FragCoord, this one holds just x and y, as 16-bit integers. getIntegerFragCoord
// recognises it by its qualifier and widens the values instead of converting them from floats.
Symbol *getPackedFragCoordSymbol(CodeGenHelper &Builder, SymbolManager &Symbols) {
  const bool IsNew = !Builder.mPackedFragCoordSymbol;
  Symbol *Sym = getBuiltInInput(Builder, Builder.mPackedFragCoordSymbol, Symbols, "packedFragCoord",
                                makeType(ST_IVEC2, BasicType::Int, EvqPackedFragCoord, EvpqMedium),
                                Builder.mInt16Ty, TypeFlag::Bits16 | TypeFlag::Integer);
  if (IsNew)
    Sym->locationWord |= AtCenter;
  return Sym;
}

// The variable is a temporary that patchFragCoord fills with the position in pixels before
// rotation and foveation. It writes x and y there, not z and w.
Operand *declareFragCoordUnpatched(CodeGenHelper &Builder) {
  return getBuiltInInput(Builder, Builder.mFragCoordUnpatchedSymbol, *Builder.mSymbolManager,
                         "gl_FragCoordUnpatched", makeType(ST_VEC4, BasicType::Float, EvqTemporary),
                         Builder.mFloat32Ty, 0)
      ->operand;
}

Symbol *declareSubgroupLocalInvocationId(CodeGenHelper &Builder, SymbolManager &Symbols) {
  return getBuiltInInput(Builder, Builder.mSubgroupLocalInvocationIdSymbol, Symbols,
                         "gl_SubgroupLocalInvocationId",
                         makeType(ST_SCALAR, BasicType::Int, EvqSubgroupInvocationID),
                         Builder.mInt16Ty, TypeFlag::Bits16 | TypeFlag::Integer);
}

// The names and the cache are indexed by the distance from EvqSubgroupEqMask, so the five
// qualifiers must stay consecutive and in the order of Names: Eq, Ge, Gt, Le, Lt.
Symbol *declareSubgroupMask(CodeGenHelper &Builder, SymbolManager &Symbols, unsigned Qualifier) {
  static constexpr StringLiteral Names[] = {"gl_SubgroupEqMask", "gl_SubgroupGeMask",
                                            "gl_SubgroupGtMask", "gl_SubgroupLeMask",
                                            "gl_SubgroupLtMask"};
  assert(Qualifier >= EvqSubgroupEqMask && Qualifier <= EvqSubgroupLtMask && "not a mask");
  unsigned Index = Qualifier - EvqSubgroupEqMask;
  // The masks are computed from it.
  declareSubgroupLocalInvocationId(Builder, Symbols);
  return getBuiltInInput(Builder, Builder.mSubgroupMaskSymbols[Index], Symbols, Names[Index],
                         makeType(ST_UVEC4, BasicType::UInt, Qualifier), Builder.mInt32Ty,
                         TypeFlag::Integer | TypeFlag::Unsigned);
}

Symbol *declareViewIdOVR(CodeGenHelper &Builder, SymbolManager &Symbols) {
  return getBuiltInInput(Builder, Builder.mViewIdSymbol, Symbols, "gl_ViewID_OVR",
                         makeType(ST_SCALAR, BasicType::Int, EvqViewID), Builder.mInt32Ty,
                         TypeFlag::Integer);
}

//===----------------------------------------------------------------------===//
// Corrections
//===----------------------------------------------------------------------===//

static Operand *getFirstTwo(CodeGenHelper &Builder, Operand *O) {
  // The swizzle goes on a clone, so the caller's operand still names all its components.
  Operand *Part = Builder.cloneOperand(O);
  Part->setSwizzle({0, 1, NoComponent, NoComponent});
  return Part;
}

// Replaces x and y of FragCoord with the corrected position; z and w are not touched. On entry the
// two hold integers in sixteenths of a pixel, so the bits 168 become 10.5. Afterwards they hold
// floats, so a second call on the same variable would take float bits for integers.
void patchFragCoord(CodeGenHelper &Builder, Operand *FragCoord, bool Rotate, bool Foveate) {
  Operand *Target = getFirstTwo(Builder, FragCoord);
  Operand *Position = mapTerms(Builder, Target, [&](Term V) {
    return V.asBits().cast(Instruction::SIToFP, Builder.mFloat32Ty) * 0.0625;
  });
  // The copy is taken before any correction, and the flag lets just the first call write it.
  if (!Builder.mFragCoordUnpatchedAssigned) {
    Builder.mFragCoordUnpatchedAssigned = true;
    generateAssignment(Builder, getFirstTwo(Builder, declareFragCoordUnpatched(Builder)), Position);
  }

  // Turns the position by the matrix and then adds the corner, both from driver constants. The sum
  // has to follow the product, or the corner would be turned as well.
  if (Rotate) {
    SymbolType VectorTy(ST_VEC2, EvpqHigh, false, EvqUniform, 0);
    SymbolType MatrixTy(ST_MAT2, EvpqHigh, false, EvqUniform, 0);
    Symbol *Rotation =
        getOrCreateNamedConstantSymbol(Builder, NamedConstant::FragCoordRot, MatrixTy);
    Symbol *Corner =
        getOrCreateNamedConstantSymbol(Builder, NamedConstant::FragCoordBottomLeft, VectorTy);
    Position = generateMatrixTimesVector(
        Builder, loadRotationMatrixConstant(Builder, Rotation, false), Position);
    Position =
        generateBinaryOperator(Builder, Position, declareVec2ConstantZero(Builder, Corner), EOpAdd);
  }
  // Comes after the rotation, so scale and offset apply to the turned position: position * scale +
  // offset.
  if (Foveate) {
    // One of each for every view. The first one holds for all.
    unsigned Views = std::max(Builder.getCompileData().NumViews, 1u);
    SymbolType Ty(ST_VEC2, EvpqHigh, true, EvqUniform, Views);
    auto GetFirst = [&](unsigned Number) {
      Operand *Array = declareNamedConstantArray(
          Builder, getOrCreateNamedConstantSymbol(Builder, Number, Ty), 2, Views, false, false);
      return Builder.createOperand(createArrayElementRecord(Builder, Array, 0), 0);
    };
    // Built ahead of the call because C++ leaves the order of evaluating arguments open; this way
    // the scale's instructions come before those of the offset.
    Operand *Scale = GetFirst(NamedConstant::FragCoordFovScaleFactor);
    Position = generateFma(Builder, Position, Scale, GetFirst(NamedConstant::FragCoordFovOffset));
  }
  // Stored on both paths, so the flag tells what the latest call did.
  Builder.mFoveatedFragCoord = Foveate;
  generateAssignment(Builder, Target, Position);
}

// Multiplies the coordinate by the rotation matrix, adds the center constant and stores the result
// over the input. The old value is lost, so another call would turn the point again.
void patchPointCoord(CodeGenHelper &Builder, Operand *PointCoord) {
  Symbol *Rotation =
      getOrCreateNamedConstantSymbol(Builder, NamedConstant::PointCoordRotation,
                                     SymbolType(ST_MAT2, EvpqHigh, false, EvqUniform, 0));
  Symbol *Center =
      getOrCreateNamedConstantSymbol(Builder, NamedConstant::PointCoordCenter,
                                     SymbolType(ST_VEC2, EvpqHigh, false, EvqUniform, 0));
  Operand *Turned = generateMatrixTimesVector(
      Builder, loadRotationMatrixConstant(Builder, Rotation, false), PointCoord);
  generateAssignment(
      Builder, PointCoord,
      generateBinaryOperator(Builder, Turned,
                             declareVectorConstantZero(Builder, Center, 2, false, false), EOpAdd));
}

uint64_t getBuiltInVaryingFlags(const BuiltInVariable &Variable) {
  constexpr uint64_t Flags = SymbolFlag::isInterpolatedInput | SymbolFlag::isBypassInput;
  // Flat goes to the layer, viewport and primitive numbers, integers that must not be blended
  // across a primitive. Clip and cull distances are marked as layered but still interpolated.
  switch (Variable.Index) {
  case BuiltInIndex::ClipDistance:
  case BuiltInIndex::CullDistance:
    return Flags | SymbolFlag::isLayeredBuiltIn;
  case BuiltInIndex::Layer:
  case BuiltInIndex::Viewport:
    return Flags | SymbolFlag::isLayeredBuiltIn | SymbolFlag::isFlat;
  case BuiltInIndex::PrimitiveId:
    return Flags | SymbolFlag::isFlat;
  default:
    return Flags;
  }
}

// The position gets the no-perspective mode in every case, gl_FrontFacing unless the compile data
// disables the dummy patching. Other qualifiers get none.
uint32_t getBuiltInInterpolation(const CodeGenHelper &Builder, unsigned Qualifier) {
  const bool NeedsSetup =
      Qualifier == EvqFragCoord ||
      (Qualifier == EvqFace && !Builder.getCompileData().DisableDummyNonperspectiveIJPatching);
  return NeedsSetup ? InterpolationMode::NoPerspective : InterpolationMode::None;
}

/// The GPU says it by the sign.
Operand *storeFrontFacing(CodeGenHelper &Builder, Operand *FrontFacing) {
  LLVMOperand Face = Builder.getOperandValue(FrontFacing);
  assert(Face.mSize == 1 && "gl_FrontFacing should be scalar!");
  Term Sign(Builder, Face.mValues[0]);
  // A raw value of 0 or more counts as front and becomes 1, a negative one becomes 0.
  Term IsFront = Sign.compare(CmpInst::ICMP_SGE, 0).select(Sign.number(1), Sign.number(0));
  // Overwrites the raw value in place, so this may run once per variable: a stored 0 read again
  // would pass the test above and become 1.
  generateAssignment(Builder, FrontFacing,
                     Builder.createOperand(LLVMOperand(IsFront), FrontFacing->getTypeFlags()));
  return FrontFacing;
}

//===----------------------------------------------------------------------===//
// Pixels
//===----------------------------------------------------------------------===//

Operand *getIntegerFragCoord(CodeGenHelper &Builder, Operand *Coordinate, Operand *Offset,
                             bool InSixteenths) {
  // A packed coordinate is told by its symbol, and this takes precedence over InSixteenths. An
  // operand without a symbol is treated as not packed.
  bool IsPacked = Coordinate->mSymbol && Coordinate->mSymbol->type.qualifier == EvqPackedFragCoord;
  LLVMOperand Position = Builder.getOperandValue(Coordinate), Distance, Result;
  if (Offset)
    Distance = Builder.getOperandValue(Offset);
  for (unsigned I = 0; I < 2; ++I) {
    Term V(Builder, Position.mValues[I]);
    // The shift is arithmetic and rounds down: 168 gives pixel 10, and -8 gives -1. The cast from
    // float cuts toward zero, so 10.5 gives 10. InSixteenths must therefore be true just for a
    // coordinate that patchFragCoord has not rewritten.
    if (IsPacked)
      V = {Builder, Builder.createImplicitCast(V, Builder.mInt32Ty, true, true)};
    else if (InSixteenths)
      V = V.asBits().shiftRight(4, /*IsSigned=*/true);
    else
      V = V.cast(Instruction::FPToSI, Builder.mInt32Ty);
    // The offset is in whole pixels, so it is added after the conversion, widened to 32 bits with
    // its sign.
    if (Offset)
      V = V + Term(Builder,
                   Builder.createImplicitCast(Distance.mValues[I], Builder.mInt32Ty, true, true));
    Result.set(I, V);
  }
  return Builder.createOperand(Result, TypeFlag::Integer);
}

} // namespace zcc
