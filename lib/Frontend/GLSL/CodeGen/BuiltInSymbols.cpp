//===- BuiltInSymbols.cpp - Symbols of built-in variables -----------------===//
//
// BuiltInVariables.def says where a variable has its value. Here is what that means for a
// variable of GLSL, and what a few of them need besides: constants of the driver, or that
// the builder knows their symbol.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

bool outputsHaveRegisters() { return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PER_VERTEX_BLOCK); }

void Codegen::describeBuiltIn(SymbolDeclaration &D) {
  const BuiltInVariable *Row = findBuiltInVariable(D.Qualifier);
  if (!Row)
    llvm_unreachable("unexpected qualifier");
  declareConstantsFor(D);
  setWidth(D, Row->Width);
  switch (D.Qualifier) {
  case EvqPosition:
  case EvqPointSize:
  case EvqPrimitiveShadingRate:
    return describeVertexOutput(D, *Row);
  case EvqSampleMask:
    return describeColor(D, *Row);
  case EvqTessLevelOuter:
  case EvqTessLevelInner: {
    bool IsControl = Context.stage == GlslTessControl;
    assert((IsControl || Context.stage == GlslTessEvaluation) &&
           "GL Tessellation levels not valid in non-tessellation shaders!");
    return create(D, IsControl ? LGT_BUILTIN_OUTPUT : LGT_BUILTIN_INPUT, SymbolFlag::isPatch);
  }
  }
  switch (Row->Place) {
  case BuiltInPlace::VaryingIn:
    return describeBuiltInVarying(D, *Row);
  case BuiltInPlace::VaryingOut:
    return describeBuiltInVaryingOutput(D, *Row);
  case BuiltInPlace::Color:
  case BuiltInPlace::SecondColor:
    return describeColor(D, *Row);
  default:
    create(D, Row->getCategory());
    noteBuiltIn(D);
  }
}

/// The variable's register may be wider than its precision says.
void Codegen::setWidth(SymbolDeclaration &D, BuiltInWidth Width) {
  if (Width == BuiltInWidth::Declared)
    return;
  bool IsInteger =
      D.Flags & (TypeFlag::Integer | TypeFlag::Unsigned) || Width == BuiltInWidth::Int16;
  D.Flags &= ~(TypeFlag::Bits16 | TypeFlag::Integer);
  if (IsInteger)
    D.Flags |= TypeFlag::Integer;
  if (Width == BuiltInWidth::Int16)
    D.Flags |= TypeFlag::Bits16;
  D.ScalarTy = Width == BuiltInWidth::Int16 ? Builder.mInt16Ty
               : IsInteger                  ? Builder.mInt32Ty
                                            : Builder.mFloat32Ty;
}

//===----------------------------------------------------------------------===//
// Inputs
//===----------------------------------------------------------------------===//

/// What the value of the variable is computed with.
void Codegen::declareConstantsFor(const SymbolDeclaration &D) {
  switch (D.Qualifier) {
  case EvqInstanceIndex:
    if (!getTargetFeatureFlag(ChipFlag::SupportOffsetInstanceIDInVFD))
      declareNamedConstant(NamedConstant::GLBaseInstance, makeType(BasicType::UInt, EvqUniform),
                           Builder.mConstI32Zero);
    return;
  case EvqDrawID:
  case EvqBaseVertex:
  case EvqBaseInstance:
    return declareDrawParameters(Builder);
  case EvqFramebufferClock:
    return declareFramebufferTime(Builder);
  case EvqSamplePosition:
    declareSampleID(Builder, mSymbolManager, /*SampleRate=*/true);
    return;
  case EvqNumWorkGroups:
    if (!findNamedConstantSymbol(Builder, NamedConstant::GLComputeNumWorkGroups)) {
      GlslType Sizes = makeType(BasicType::UInt, EvqUniform);
      Sizes.nominalSize = 3;
      declareVectorConstantZero(
          Builder,
          getOrCreateNamedConstantSymbol(Builder, NamedConstant::GLComputeNumWorkGroups,
                                         getSymbolTypeForGlslType(Builder, Sizes)),
          3, true, false);
    }
    return;
  case EvqFragSize:
    if (!findNamedConstantSymbol(Builder, NamedConstant::FragmentSize)) {
      GlslType Sizes = D.Type;
      Sizes.precision = EvpqHigh;
      setDimensions(Sizes, 1);
      declareNamedConstantArray(
          Builder,
          getOrCreateNamedConstantSymbol(Builder, NamedConstant::FragmentSize,
                                         getSymbolTypeForGlslType(Builder, Sizes)),
          2, 1, true, false);
    }
    return;
  case EvqFragInvocationCount: {
    GlslType Count = D.Type;
    Count.precision = EvpqHigh;
    return declareNamedConstant(NamedConstant::FragInvocationCountEXT, Count,
                                Builder.mConstI32Zero);
  }
  case EvqPointSize:
    if (Context.options.enableScalePointSize)
      declareNamedConstant(NamedConstant::GLPointSizeScaleFactor,
                           makeType(BasicType::Float, EvqUniform), Builder.mConstF32One);
    return;
  }
}

/// Operations that need one of these look for it in the builder.
void Codegen::noteBuiltIn(SymbolDeclaration &D) {
  switch (D.Qualifier) {
  case EvqSampleID:
    Builder.mSampleIDSymbol = D.Sym;
    Builder.mSampleIdDeclared = Builder.mSampleRateRequested = true;
    break;
  case EvqSamplePosition:
    Builder.mSamplePositionSymbol = D.Sym;
    break;
  case EvqSampleMaskIn:
    Builder.mSampleMaskInSymbol = D.Sym;
    break;
  case EvqViewID:
    D.Register = 3;
    D.CountsComponents = true;
    break;
  }
}

/// What the stage before wrote as a built-in output, and a fragment reads without interpolation
/// registers.
void Codegen::describeBuiltInVarying(SymbolDeclaration &D, const BuiltInVariable &Row) {
  if (D.Qualifier == EvqPrimitiveIDIn && Context.stage != GlslFragment) {
    create(D, LGT_BUILTIN_INPUT);
    D.Register = 2;
    D.CountsComponents = true;
    return;
  }
  if (D.Type.isUnsizedArray()) {
    const ClipCullInfo &Info = Context.clipCull;
    bool IsClip = D.Qualifier == EvqClipDistanceIn;
    uint32_t Size = IsClip ? Info.clipDistanceRedeclaredSize : Info.cullDistanceRedeclaredSize;
    D.Shape.setArraySize(
        Size ? Size : 1 + (IsClip ? Info.clipDistanceMaxIndex : Info.cullDistanceMaxIndex));
  }
  createSemantic(D, Row.getCategory(), UsedFlags | getBuiltInVaryingFlags(Row), Row.Index);
  D.IsInterpolated = true;
}

//===----------------------------------------------------------------------===//
// Outputs
//===----------------------------------------------------------------------===//

void Codegen::describeVertexOutput(SymbolDeclaration &D, const BuiltInVariable &Row) {
  bool HasRegister = outputsHaveRegisters(), IsRate = D.Qualifier == EvqPrimitiveShadingRate;
  D.Register = HasRegister ? mSymbolManager.mOutputSlotCount : 0;
  create(D, Row.getCategory(), HasRegister || IsRate ? UsedFlags : 0, D.Register);
  if (HasRegister)
    D.Sym->flags |= SymbolFlag::isOutputRegisterBuiltIn;
  if (HasRegister || IsRate)
    D.Sym->numLocations = D.Shape.getLocationCount();
  D.Sym->symbolID = Row.Index;
}

void Codegen::describeBuiltInVaryingOutput(SymbolDeclaration &D, const BuiltInVariable &Row) {
  uint64_t Flags = SymbolFlag::isLayeredBuiltIn;
  if (D.Qualifier == EvqPrimitiveID)
    Flags |= UsedFlags | SymbolFlag::isFlat;
  if (D.Qualifier == EvqClipDistanceOut || D.Qualifier == EvqCullDistanceOut) {
    const ClipCullInfo &Info = Context.clipCull;
    if (D.Type.isUnsizedArray())
      D.Shape.setArraySize(1 + (D.Qualifier == EvqClipDistanceOut ? Info.clipDistanceMaxIndex
                                                                  : Info.cullDistanceMaxIndex));
    Flags |= UsedFlags | (outputsHaveRegisters() ? SymbolFlag::isOutputRegisterBuiltIn
                                                 : SymbolFlag::isClipCullWithoutRegister);
  }
  createSemantic(D, Row.getCategory(), Flags, Row.Index);
}

/// Colours of version 100, and the mask that goes with colours.
void Codegen::describeColor(SymbolDeclaration &D, const BuiltInVariable &Row) {
  create(D, Row.getCategory(), UsedFlags);
  D.Sym->numLocations = D.Shape.getLocationCount();
  if (D.Type.index != -1)
    D.Sym->dualSrcBlendingIndex = D.Type.index;
  if (D.Type.location != -1)
    D.Sym->setLocation(D.Type.location, D.Sym->component);
  mSymbolManager.addOutputSymbol(D.Sym);
}

} // namespace zcc
