//===- BuiltInSymbols.cpp - Symbols of built-in variables ------------------===//
//
// BuiltInVariables.def says where a variable has its value. Here is what that means for a
// variable of SPIR-V, and what a few of them need besides: constants of the driver, or that
// the builder knows their symbol.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;
using zgpu::ChipFlag;
using zgpu::getTargetFeatureFlag;

namespace zcc {

//===----------------------------------------------------------------------===//
// Constants of the driver
//===----------------------------------------------------------------------===//

static SymbolType makeUIntVectorType(unsigned Count) {
  // One component maps to the scalar type. Longer vectors count up from ST_UVEC2, so a Count of 2
  // gives ST_UVEC2 and 4 gives ST_UVEC2 + 2. This relies on the vector types standing in order of
  // length, and on Count being at least 1.
  const unsigned Dimension = Count == 1 ? unsigned(ST_SCALAR) : ST_UVEC2 + Count - 2;
  return SymbolType(Dimension, EvpqHigh, false, EvqUniform, 1, 0, 0, nullptr, nullptr,
                    BasicType::UInt);
}

// Several variables may ask for the same constant, so the symbol is looked up first and declared
// on the first request alone. Count has no effect once the symbol exists, so callers that share a
// Number must pass the same Count.
static void requestNamedConstant(CodeGenHelper &Builder, unsigned Number, unsigned Count) {
  if (findNamedConstantSymbol(Builder, Number))
    return;
  Symbol *Sym = getOrCreateNamedConstantSymbol(Builder, Number, makeUIntVectorType(Count));
  // Scalars and vectors are declared through different helpers, and Count has to match the type
  // that the symbol was created with.
  if (Count == 1)
    declareScalarSymbol(Builder, 0, Sym, true, false);
  else
    declareVectorConstantZero(Builder, Sym, Count, true, false);
}

/// The driver may turn the screen, and rates with it.
static void requestShadingRateRotation(CodeGenHelper &Builder) {
  // The constant is requested when three conditions hold together: the chip supports VRS, the
  // stage uses foveation quality, and pre-rotation patching is on. Both the shading rate input and
  // the primitive shading rate output come through here.
  if (getTargetFeatureFlag(ChipFlag::SupportVRS) &&
      Builder.getStageOptions().UseVRSFoveationQuality &&
      Builder.getCompileData().EnableVKPreRotationPatching)
    requestNamedConstant(Builder, NamedConstant::ShadingRateKHRRotation, 1);
}

/// The size of a fragment in each view.
static void requestFragmentSizes(CodeGenHelper &Builder) {
  // Stops a second variable from declaring the array again.
  if (findNamedConstantSymbol(Builder, NamedConstant::FragmentSize))
    return;
  // A view count of 0 is treated as one view, so the array has at least one element: 0 and 1 both
  // give 1, and 2 gives 2.
  const unsigned Views = std::max(Builder.getCompileData().NumViews, 1u);
  SymbolType Ty = makeUIntVectorType(2);
  // The array size has to be in the type before the symbol is created from it below.
  Ty.setArraySize(Views);
  declareNamedConstantArray(
      Builder, getOrCreateNamedConstantSymbol(Builder, NamedConstant::FragmentSize, Ty), 2, Views,
      true, false);
}

/// What the value of the input is computed with.
static void requestConstantsFor(CodeGenHelper &Builder, uint32_t Qualifier) {
  // A qualifier without a case here needs no constant of the driver, and the function then does
  // nothing.
  switch (Qualifier) {
  case EvqDrawID:
  case EvqBaseVertex:
  case EvqBaseInstance:
    // The comparison relies on the order of the shader type enumerators: types numbered from
    // ZGLC_SHADERTYPE_Task upwards get no draw parameters.
    if (Builder.mShaderType < ZGLC_SHADERTYPE_Task)
      declareDrawParameters(Builder);
    break;
  case EvqNumWorkGroups:
    requestNamedConstant(Builder, NamedConstant::GLComputeNumWorkGroups, 3);
    break;
  case EvqWorkGroupID:
  case EvqGlobalInvocationID:
    // The global ID is listed with the workgroup ID because it is derived from it, so a dispatch
    // that starts at a base shifts both.
    if (Builder.getCompileData().EnableDispatchBaseForWorkgroupID)
      requestNamedConstant(Builder, NamedConstant::WorkgroupIDBase, 4);
    break;
  case EvqShadingRate:
    requestShadingRateRotation(Builder);
    break;
  case EvqFragSize:
    requestFragmentSizes(Builder);
    break;
  }
}

//===----------------------------------------------------------------------===//
// Inputs
//===----------------------------------------------------------------------===//

void SPVCodegen::createBuiltInInput(VariableInfo &Info, const BuiltInVariable &Row) {
  // View index variables share one symbol. The first one reaches noteBuiltInInput, which stores
  // its symbol in the builder; a later one is only mapped to that symbol and skips the rest of the
  // setup.
  if (Info.qualifier == EvqViewID && mCGHelper.mViewIdSymbol) {
    mSymbols[Info.id] = mCGHelper.mViewIdSymbol;
    return;
  }
  requestConstantsFor(mCGHelper, Info.qualifier);
  Info.setWidth(Row.Width, mCGHelper.mInt16Ty);
  // Only fragments get the number of their primitive with the varyings.
  const bool IsSystemValue = Info.qualifier == EvqPrimitiveIDIn && mExecutionModel != ModelFragment;
  if (Row.Place == BuiltInPlace::VaryingIn && !IsSystemValue) {
    createBuiltInVarying(Info, Row);
  } else {
    // Each branch must leave Info.symbol set, because noteBuiltInInput reads it at the end.
    Info.symbol = mSymbolManager.createSymbol(Info.type, IsSystemValue ? 0 : Row.Index);
    // The levels of a patch are its control shader's outputs, and inputs of the next one.
    Info.category =
        Row.isInput() && !IsSystemValue ? Row.getCategory() : uint32_t(zgpu::LGT_BUILTIN_INPUT);
  }
  if (IsSystemValue) {
    Info.slot = 2;
    Info.locationBits |= LocationField::SystemSlot;
  }
  Info.setInterpolation(getBuiltInInterpolation(mCGHelper, Info.qualifier));
  // This comes last because it hands Info.symbol to the builder and may add flags to it.
  noteBuiltInInput(Info);
}

void SPVCodegen::createBuiltInVarying(VariableInfo &Info, const BuiltInVariable &Row) {
  // The declared precision is cleared before the symbol is created from this type.
  Info.type.declaredPrecision = 0;
  Info.symbol = mSymbolManager.createSymbol(Info.type, Row.Index);
  mSymbolManager.addBuiltinInput(Info.symbol);
  Info.symbol->flags |= getBuiltInVaryingFlags(Row);
  markUsed(Info.symbol);
  const bool IsLinear = Info.qualifier == EvqBaryCoordNoPersp;
  if (IsLinear)
    Info.symbol->flags |= SymbolFlag::isNoPerspective;
  // The flat flag is read back from the symbol, so the flags of the row must have been added
  // before this point.
  Info.setInterpolation(getInterpolationMode(Info.symbol->has(SymbolFlag::isFlat), IsLinear, false,
                                             isInterpolatedAtSample(Info.decoration)));
  Info.category = Row.getCategory();
  Info.interpolated = true;
  // Barycentrics take their slots from the shared input counter, one for each component. With the
  // counter at 5 and three components, the variable gets slot 5 and the next free slot is 8.
  if (Row.Index == BuiltInIndex::Barycentric) {
    Info.setInputSlot(mSymbolManager.mInputSlotCount);
    mSymbolManager.mInputSlotCount += mTypeManager.getComponentCount(Info.pointeeId);
  }
}

/// Operations that need one of these look for it in the builder.
void SPVCodegen::noteBuiltInInput(VariableInfo &Info) {
  // Qualifiers without a case need no record in the builder. Where a case only assigns, the last
  // variable with that qualifier wins.
  switch (Info.qualifier) {
  case EvqFragCoord:
    mCGHelper.mFragCoordSymbol = Info.symbol;
    break;
  case EvqSubgroupInvocationID:
    mCGHelper.mSubgroupLocalInvocationIdSymbol = Info.symbol;
    break;
  case EvqSubgroupEqMask:
  case EvqSubgroupGeMask:
  case EvqSubgroupGtMask:
  case EvqSubgroupLeMask:
  case EvqSubgroupLtMask:
    // The array index is the distance from EvqSubgroupEqMask, so that qualifier has index 0. The
    // five mask qualifiers must stay consecutive with this one first, or the index leaves its
    // range.
    mCGHelper.mSubgroupMaskSymbols[Info.qualifier - EvqSubgroupEqMask] = Info.symbol;
    break;
  case EvqSampleID:
    // Reading the sample number or the sample position makes the shader run per sample, so both
    // cases set this, even if a symbol for the sample number is already known.
    mSampleShading = true;
    // An existing symbol is kept, and the two flags change only together with it.
    if (!mCGHelper.mSampleIDSymbol) {
      mCGHelper.mSampleIDSymbol = Info.symbol;
      mCGHelper.mSampleIdDeclared = mCGHelper.mSampleRateRequested = true;
    }
    break;
  case EvqSamplePosition: {
    mSampleShading = true;
    mCGHelper.mSamplePositionSymbol = Info.symbol;
    // The rotation matrix is created along with the sample position. The returned symbol is not
    // needed here, since it can be found again by its number.
    const SymbolType Matrix(ST_MAT2, EvpqHigh, false, EvqUniform, 1);
    getOrCreateNamedConstantSymbol(mCGHelper, NamedConstant::FragCoordRot, Matrix);
    break;
  }
  case EvqSampleMaskIn:
    mCGHelper.mSampleMaskInSymbol = Info.symbol;
    break;
  case EvqViewID:
    mSymbolManager.addBuiltinInput(Info.symbol);
    // createBuiltInInput tests this symbol to let later view index variables share it.
    mCGHelper.mViewIdSymbol = Info.symbol;
    break;
  case EvqFullyCovered:
    mSymbolManager.addBuiltinInput(Info.symbol);
    break;
  case EvqTessLevelOuter:
  case EvqTessLevelInner:
    markTessellationLevels(Info);
    break;
  }
}

/// The module's end turns the coordinate when the driver turns the screen.
void SPVCodegen::patchFragCoordInput(Operand *O) {
  // At most one of the two patches may be on; both may be off. Without pre-rotation the coordinate
  // is patched right away, with fovPatch passed on. With it the operand is only recorded here.
  const CompileData &Data = mCGHelper.getCompileData();
  const bool fovPatch = Data.EnableFSFovPatching;
  const bool rotationPatch = Data.EnableVKPreRotationPatching;
  assert((!(fovPatch == rotationPatch && fovPatch)) &&
         "enableFSFovPatching and enableVKPreRotationPatching can't be simultaneously on");
  if (!rotationPatch)
    patchFragCoord(mCGHelper, O, false, fovPatch);
  mCGHelper.mFragCoordOperand = O;
}

//===----------------------------------------------------------------------===//
// Outputs
//===----------------------------------------------------------------------===//

void SPVCodegen::createBuiltInOutput(VariableInfo &Info, const BuiltInVariable &Row) {
  const bool HasVertexBlock = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PER_VERTEX_BLOCK);
  const bool IsMesh = mCGHelper.mShaderType == ZGLC_SHADERTYPE_Mesh;
  Info.setWidth(Row.Width, mCGHelper.mInt16Ty);
  // This is the default category. Layer, viewport index and primitive number replace it with the
  // one of their row where they become registers.
  Info.category = zgpu::LGT_BUILTIN_OUTPUT;

  switch (Info.qualifier) {
  case EvqPosition:
  case EvqPointSize:
  case EvqClipDistanceOut:
  case EvqCullDistanceOut:
    // On chips without a per-vertex block these four leave the switch and get the plain symbol
    // made after it.
    if (HasVertexBlock)
      return createVertexOutput(Info, Row);
    break;
  case EvqPrimitiveShadingRate:
    if (!IsMesh && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIMITIVE_SHADING_RATE)) {
      requestShadingRateRotation(mCGHelper);
      // The slot is taken before createOutputRegister registers the new symbol.
      Info.slot = mSymbolManager.mOutputSlotCount;
      return createOutputRegister(Info, Row, SymbolFlag::isOutputRegisterBuiltIn);
    }
    // Here the chip has no support for the rate in this stage. The type loses its qualifier before
    // the plain symbol is created from it below.
    if (!IsMesh)
      Info.type.qualifier = 0;
    break;
  case EvqLayer:
  case EvqViewportIndex:
    // Mesh shaders leave before the written flags and the category change, and use the plain
    // symbol.
    if (IsMesh)
      break;
    Info.type.declaredPrecision = 0;
    Info.category = Row.getCategory();
    (Info.qualifier == EvqLayer ? mCGHelper.mLayerWritten : mCGHelper.mViewportIndexWritten) = true;
    // The cast gives both arms of the conditional one type. Only chips with a vertex block add the
    // output register flag.
    return createOutputRegister(
        Info, Row,
        SymbolFlag::isLayeredBuiltIn |
            (HasVertexBlock ? uint64_t(SymbolFlag::isOutputRegisterBuiltIn) : 0));
  case EvqPrimitiveID:
    Info.type.declaredPrecision = 0;
    Info.category = Row.getCategory();
    if (!IsMesh)
      return createOutputRegister(Info, Row, SymbolFlag::isLayeredBuiltIn | SymbolFlag::isFlat);
    Info.symbol = mSymbolManager.createSymbol(Info.type, Row.Index);
    // In a mesh shader the number is a patch output with a slot of its own: at a count of 3 it
    // gets slot 3, and the count becomes 4.
    Info.slot = mSymbolManager.mPatchOutputSlotCount++;
    mSymbolManager.addPatchOutput(Info.symbol);
    markUsed(Info.symbol);
    return;
  case EvqCullPrimitive:
    assert(IsMesh && "codeGenHelper->getShaderType() == ZGLC_SHADERTYPE_Mesh");
    break;
  }

  // Outputs that left the switch with break get index 0 instead of the index of their row.
  Info.symbol = mSymbolManager.createSymbol(Info.type, 0);
  if (Info.qualifier == EvqSampleMask) {
    mSymbolManager.addOutputSymbol(Info.symbol);
    markUsed(Info.symbol);
  } else if (Info.qualifier == EvqTessLevelOuter || Info.qualifier == EvqTessLevelInner) {
    markTessellationLevels(Info);
  }
}

// The symbol is built from Info.type as it stands, so callers finish changing the type before the
// call. Flags are added to those the symbol already has.
void SPVCodegen::createOutputRegister(VariableInfo &Info, const BuiltInVariable &Row,
                                      uint64_t Flags) {
  Info.symbol = mSymbolManager.createSymbol(Info.type, Row.Index);
  mSymbolManager.addBuiltinOutput(Info.symbol);
  Info.symbol->flags |= Flags;
  markUsed(Info.symbol);
}

/// As if it were a member of gl_PerVertex, which GLSL's shaders write.
void SPVCodegen::createVertexOutput(VariableInfo &Info, const BuiltInVariable &Row) {
  // The order is the member order used for blockMemberIndex below: position 0, point size 1, clip
  // distance 2, cull distance 3.
  static constexpr uint8_t Members[] = {EvqPosition, EvqPointSize, EvqClipDistanceOut,
                                        EvqCullDistanceOut};
  const bool IsDistance = Row.Place == BuiltInPlace::VaryingOut;
  // Clip and cull distances are found by their row's index and keep slot 0; the others take the
  // current output slot, read before the symbol is registered.
  Info.slot = IsDistance ? 0 : mSymbolManager.mOutputSlotCount;
  createOutputRegister(Info, Row,
                       SymbolFlag::isIOBlock | SymbolFlag::isOutputRegisterBuiltIn |
                           (IsDistance ? uint64_t(SymbolFlag::isLayeredBuiltIn) : 0));
  Info.symbol->structName = std::string("gl_PerVertex.") + getBuiltInName(Info.builtIn);
  // A qualifier outside the list would give 4, one past the last member. The only caller passes
  // just these four.
  Info.symbol->blockMemberIndex = find(Members, Info.qualifier) - std::begin(Members);
}

// The symbol must exist already, so both callers create it first. GLSL declares four outer and two
// inner levels, which both pass the assertion.
void SPVCodegen::markTessellationLevels(VariableInfo &Info) {
  assert(Info.type.arraySize > 1 && "GL Tessellation levels should always be an array!");
  Info.symbol->flags |= SymbolFlag::isPatch;
}

} // namespace zcc
