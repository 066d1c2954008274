//===- InterfaceVariables.cpp - Inputs, outputs and built-in variables ------===//
//
// Each built-in has its own place in the symbol tables, and some need constants that
// the driver supplies. What the shader passes from stage to stage gets the next free
// slot.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Semantics.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/BuiltInQualifiers.h"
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

static SymbolType makeUIntVectorType(unsigned Count) {
  const unsigned Dimension = Count == 1 ? unsigned(ST_SCALAR) : ST_UVEC2 + Count - 2;
  return SymbolType(Dimension, EvpqHigh, false, EvqUniform, 1, 0, 0, nullptr, nullptr,
                    BasicType::UInt);
}

void SPVCodegen::requestNamedConstant(unsigned Number, unsigned Count) {
  if (findNamedConstantSymbol(mCGHelper, Number))
    return;
  Symbol *Sym = getOrCreateNamedConstantSymbol(mCGHelper, Number, makeUIntVectorType(Count));
  if (Count == 1)
    declareScalarSymbol(mCGHelper, 0, Sym, true, false);
  else
    declareVectorConstantZero(mCGHelper, Sym, Count, true, false);
}

/// The driver may turn the screen, and rates with it.
void SPVCodegen::requestShadingRateRotation() {
  if (getTargetFeatureFlag(ChipFlag::SupportVRS) &&
      mCGHelper.getStageOptions().UseVRSFoveationQuality &&
      mCGHelper.getCompileData().EnableVKPreRotationPatching)
    requestNamedConstant(NamedConstant::ShadingRateKHRRotation, 1);
}

//===----------------------------------------------------------------------===//
// Inputs
//===----------------------------------------------------------------------===//

bool SPVCodegen::createInputSymbol(VariableInfo &Info) {
  const CompileData &Data = mCGHelper.getCompileData();
  auto Create = [&](unsigned Id) {
    Info.symbol = mSymbolManager.createSymbol(Info.type, Id);
    return Info.symbol;
  };
  /// A value that is no register of the interface.
  auto Plain = [&](uint32_t Category) {
    Create(0);
    Info.category = Category;
  };
  auto SetScalar = [&](llvm::Type *Ty, bool Narrow) {
    Info.scalarType = Ty;
    Info.narrow = Narrow;
    if (!Narrow)
      Info.flags &= ~TypeFlag::Bits16;
  };
  /// An input of the fragment shader that comes in a register like the shader's own.
  auto Interpolated = [&](unsigned Id, uint64_t Flags, uint32_t Mode) {
    Info.type.declaredPrecision = 0;
    Create(Id);
    mSymbolManager.addBuiltinInput(Info.symbol);
    Info.symbol->flags |= Flags | SymbolFlag::isBypassInput | SymbolFlag::isInterpolatedInput;
    markUsed(Info.symbol);
    Info.setInterpolation(Mode);
    Info.category = zgpu::LGT_INTERPOLATED_VARYING;
  };

  constexpr uint32_t System = zgpu::LGT_BUILTIN_INPUT;
  switch (Info.qualifier) {
  case EvqVertexID:
  case EvqInstanceID:
  case EvqVertexIndex:
  case EvqInstanceIndex:
    SetScalar(mCGHelper.mInt32Ty, false);
    Plain(System);
    break;
  case EvqDrawID:
  case EvqBaseVertex:
  case EvqBaseInstance:
    if (mCGHelper.mShaderType < ZGLC_SHADERTYPE_Task)
      declareDrawParameters(mCGHelper);
    Plain(System);
    break;
  case EvqFace:
    SetScalar(mCGHelper.mInt16Ty, true);
    Plain(System);
    if (!Data.DisableDummyNonperspectiveIJPatching)
      Info.setInterpolation(InterpolationMode::NoPerspective);
    break;
  case EvqFragCoord:
    SetScalar(mCGHelper.mFloat32Ty, false);
    Plain(System);
    Info.setInterpolation(InterpolationMode::NoPerspective);
    mCGHelper.mFragCoordSymbol = Info.symbol;
    break;
  case EvqPointCoord:
    Interpolated(BuiltInIndex::PointCoordinate, 0, InterpolationMode::Smooth);
    Info.interpolated = true;
    break;
  case EvqNumWorkGroups:
    SetScalar(mCGHelper.mInt32Ty, false);
    requestNamedConstant(NamedConstant::GLComputeNumWorkGroups, 3);
    Plain(zgpu::LGT_CONST_7);
    break;
  case EvqLocalGroupSize:
  case EvqLocalInvocationID:
  case EvqSubgroupSize:
  case EvqSubgroupID:
  case EvqNumSubgroups:
    Plain(zgpu::LGT_CONST_7);
    break;
  case EvqLocalInvocationIndex:
    Plain(zgpu::LGT_INPUT_8);
    break;
  case EvqWorkGroupID:
  case EvqGlobalInvocationID:
    SetScalar(mCGHelper.mInt32Ty, false);
    if (Data.EnableDispatchBaseForWorkgroupID)
      requestNamedConstant(NamedConstant::WorkgroupIDBase, 4);
    Plain(zgpu::LGT_CONST_7);
    break;
  case EvqSubgroupInvocationID:
    Info.flags |= TypeFlag::Bits16;
    SetScalar(mCGHelper.mInt16Ty, true);
    Plain(mExecutionModel == ModelFragment ? zgpu::LGT_INPUT_8 : zgpu::LGT_CONST_7);
    mCGHelper.mSubgroupLocalInvocationIdSymbol = Info.symbol;
    break;
  case EvqSubgroupEqMask:
  case EvqSubgroupGeMask:
  case EvqSubgroupGtMask:
  case EvqSubgroupLeMask:
  case EvqSubgroupLtMask:
    Info.flags |= TypeFlag::Integer | TypeFlag::Unsigned;
    SetScalar(mCGHelper.mInt32Ty, false);
    Plain(zgpu::LGT_INPUT_8);
    mCGHelper.mSubgroupMaskSymbols[Info.qualifier - EvqSubgroupEqMask] = Info.symbol;
    break;
  case EvqSampleID:
    mSampleShading = true;
    SetScalar(mCGHelper.mInt16Ty, true);
    Plain(System);
    if (!mCGHelper.mSampleIDSymbol) {
      mCGHelper.mSampleIDSymbol = Info.symbol;
      mCGHelper.mSampleIdDeclared = mCGHelper.mSampleRateRequested = true;
    }
    break;
  case EvqSamplePosition: {
    mSampleShading = true;
    Plain(System);
    mCGHelper.mSamplePositionSymbol = Info.symbol;
    const SymbolType Matrix(ST_MAT2, EvpqHigh, false, EvqUniform, 1);
    Symbol *Rotation =
        getOrCreateNamedConstantSymbol(mCGHelper, NamedConstant::FragCoordRot, Matrix);
    assert(Rotation && "the rotation of the screen can't be had");
    break;
  }
  case EvqSampleMaskIn:
    SetScalar(mCGHelper.mInt32Ty, false);
    Plain(System);
    mCGHelper.mSampleMaskInSymbol = Info.symbol;
    break;
  case EvqHelperInvocation:
  case EvqDeviceIndex:
    Plain(zgpu::LGT_INPUT_8);
    break;
  case EvqClipDistanceIn:
  case EvqCullDistanceIn:
    Interpolated(Info.qualifier == EvqClipDistanceIn ? BuiltInIndex::ClipDistance
                                                     : BuiltInIndex::CullDistance,
                 SymbolFlag::isLayeredBuiltIn, InterpolationMode::Smooth);
    break;
  case EvqLayerIn:
  case EvqViewportIndexIn:
    Interpolated(Info.qualifier == EvqLayerIn ? BuiltInIndex::Layer : BuiltInIndex::Viewport,
                 SymbolFlag::isLayeredBuiltIn | SymbolFlag::isFlat, InterpolationMode::Flat);
    break;
  case EvqPrimitiveIDIn:
    if (mExecutionModel == ModelFragment) {
      Interpolated(BuiltInIndex::PrimitiveId, SymbolFlag::isFlat, InterpolationMode::Flat);
      Info.interpolated = true;
      break;
    }
    Plain(System);
    Info.slot = 2;
    Info.locationBits |= LocationField::SystemSlot;
    break;
  case EvqShadingRate:
    requestShadingRateRotation();
    Create(BuiltInIndex::ShadingRate);
    Info.category = System;
    break;
  case EvqViewID:
    if (mCGHelper.mViewIdSymbol) {
      mSymbols[Info.id] = mCGHelper.mViewIdSymbol;
      return true;
    }
    SetScalar(mCGHelper.mInt32Ty, false);
    Create(BuiltInIndex::ViewIndex);
    mSymbolManager.addBuiltinInput(Info.symbol);
    mCGHelper.mViewIdSymbol = Info.symbol;
    Info.category = System;
    break;
  case EvqFragSize:
    if (!findNamedConstantSymbol(mCGHelper, NamedConstant::FragmentSize)) {
      const unsigned Views = std::max(Data.NumViews, 1u);
      SymbolType Ty = makeUIntVectorType(2);
      Ty.setArraySize(Views);
      declareNamedConstantArray(
          mCGHelper, getOrCreateNamedConstantSymbol(mCGHelper, NamedConstant::FragmentSize, Ty), 2,
          Views, true, false);
    }
    Plain(System);
    break;
  case EvqFullyCovered:
    Plain(System);
    mSymbolManager.addBuiltinInput(Info.symbol);
    break;
  case EvqBaryCoord:
  case EvqBaryCoordNoPersp: {
    const bool IsLinear = Info.qualifier == EvqBaryCoordNoPersp;
    Interpolated(BuiltInIndex::Barycentric, IsLinear ? uint64_t(SymbolFlag::isNoPerspective) : 0,
                 IsLinear ? InterpolationMode::NoPerspective : InterpolationMode::Smooth);
    Info.setInputSlot(mSymbolManager.mInputSlotCount);
    mSymbolManager.mInputSlotCount += mTypeManager.getComponentCount(Info.pointeeId);
    break;
  }
  case EvqTessLevelOuter:
  case EvqTessLevelInner:
    assert(Info.type.arraySize > 1 && "GL Tessellation levels should always be an array!");
    Plain(System);
    Info.symbol->flags |= SymbolFlag::isPatch;
    break;
  case EvqTileOffset:
  case EvqTileDimension:
  case EvqTileApronSize:
    Plain(zgpu::LGT_INPUT_8);
    Info.symbol->mSemantic = zgpu::Semantic::TileOffset + Info.qualifier - EvqTileOffset;
    break;
  case EvqPrimitiveInput:
    Create(mSymbolManager.mPatchInputSlotCount);
    Info.slot = mSymbolManager.mPatchInputSlotCount;
    mSymbolManager.mPatchInputSlotCount += Info.type.getLocationCount();
    mSymbolManager.addPatchInput(Info.symbol);
    Info.symbol->setLocation(int16_t(Info.decoration.Location), int8_t(Info.decoration.Component));
    Info.symbol->flags |= SymbolFlag::isInterpolatedInput | SymbolFlag::isFlat;
    markUsed(Info.symbol);
    Info.setInterpolation(InterpolationMode::Flat);
    Info.category = zgpu::LGT_INTERPOLATED_VARYING;
    break;
  case EvqAttribute:
  case EvqVaryingIn:
  case EvqInput:
    createUserInput(Info);
    break;
  default: // patch vertices, invocation id, tessellation coordinate
    Plain(System);
  }
  Info.symbol->numLocations = mTypeManager.getComponentCount(Info.pointeeId);
  return true;
}

/// What the previous stage or the vertex buffers hand over.
void SPVCodegen::createUserInput(VariableInfo &Info) {
  const DecorationInfo &Decoration = Info.decoration;
  Info.symbol = mSymbolManager.createSymbol(Info.type, mSymbolManager.mInputSlotCount);
  Info.setInputSlot(mSymbolManager.mInputSlotCount);
  mSymbolManager.mInputSlotCount += mTypeManager.getComponentCount(Info.pointeeId);
  mSymbolManager.addInputSymbol(Info.symbol);
  Info.symbol->setLocation(int16_t(Decoration.Location), int8_t(Decoration.Component));
  if (mExecutionModel == ModelFragment) {
    Info.symbol->flags |= SymbolFlag::isInterpolatedInput;
    Info.interpolated = true;
  }

  const bool IsFlat = Decoration.has(DecoFlat), IsNoPerspective = Decoration.has(DecoNoPerspective);
  if (IsFlat)
    Info.symbol->flags |= SymbolFlag::isFlat;
  else if (IsNoPerspective)
    Info.symbol->flags |= SymbolFlag::isNoPerspective;
  mSampleShading |= Decoration.has(DecoSample) && !IsFlat;
  Info.setInterpolation(getInterpolationMode(IsFlat, IsNoPerspective, Decoration.has(DecoCentroid),
                                             Decoration.has(DecoSample)));
}

/// The module's end turns the coordinate when the driver turns the screen.
void SPVCodegen::patchFragCoordInput(Operand *O) {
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

bool SPVCodegen::createOutputSymbol(VariableInfo &Info) {
  const bool HasVertexBlock = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PER_VERTEX_BLOCK);
  const bool IsMesh = mCGHelper.mShaderType == ZGLC_SHADERTYPE_Mesh;
  auto Create = [&](unsigned Id) {
    Info.symbol = mSymbolManager.createSymbol(Info.type, Id);
    return Info.symbol;
  };
  auto Plain = [&] {
    Create(0);
    Info.category = zgpu::LGT_BUILTIN_OUTPUT;
  };
  auto Register = [&](unsigned Id, uint64_t Flags) {
    Create(Id);
    mSymbolManager.addBuiltinOutput(Info.symbol);
    Info.symbol->flags |= Flags;
    markUsed(Info.symbol);
  };

  switch (Info.qualifier) {
  case EvqPrimitiveOutput:
    Create(0);
    Info.slot = mSymbolManager.mPatchOutputSlotCount;
    mSymbolManager.mPatchOutputSlotCount += Info.type.getLocationCount();
    mSymbolManager.addPatchOutput(Info.symbol);
    Info.symbol->setLocation(int16_t(Info.decoration.Location), int8_t(Info.decoration.Component));
    markUsed(Info.symbol);
    Info.category = zgpu::LGT_VARYING;
    break;
  case EvqPosition:
  case EvqPointSize:
  case EvqClipDistanceOut:
  case EvqCullDistanceOut: {
    if (!HasVertexBlock) {
      Plain();
      break;
    }
    const bool IsDistance = Info.qualifier >= EvqClipDistanceOut;
    const unsigned Member =
        IsDistance ? 2 + Info.qualifier - EvqClipDistanceOut : Info.qualifier - EvqPosition;
    static constexpr const char *Names[] = {"gl_PerVertex.gl_Position", "gl_PerVertex.gl_PointSize",
                                            "gl_PerVertex.gl_ClipDistance",
                                            "gl_PerVertex.gl_CullDistance"};
    static constexpr unsigned Ids[] = {BuiltInIndex::Position, BuiltInIndex::PointSize,
                                       BuiltInIndex::ClipDistance, BuiltInIndex::CullDistance};
    Info.slot = IsDistance ? 0 : mSymbolManager.mOutputSlotCount;
    Register(Ids[Member], SymbolFlag::isIOBlock | SymbolFlag::isOutputRegisterBuiltIn |
                              (IsDistance ? SymbolFlag::isLayeredBuiltIn : 0));
    Info.symbol->structName = Names[Member];
    Info.symbol->blockMemberIndex = Member;
    Info.category = zgpu::LGT_BUILTIN_OUTPUT;
    break;
  }
  case EvqPrimitiveShadingRate:
    if (!IsMesh && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIMITIVE_SHADING_RATE)) {
      requestShadingRateRotation();
      Info.slot = mSymbolManager.mOutputSlotCount;
      Register(BuiltInIndex::ShadingRate, SymbolFlag::isOutputRegisterBuiltIn);
      Info.category = zgpu::LGT_BUILTIN_OUTPUT;
      break;
    }
    if (!IsMesh)
      Info.type.qualifier = 0;
    Plain();
    break;
  case EvqFragDepth2:
  case EvqFragStencilRef:
    Info.narrow = false;
    Info.flags &= ~TypeFlag::Bits16;
    Plain();
    break;
  case EvqTessLevelOuter:
  case EvqTessLevelInner:
    assert(Info.type.arraySize > 1 && "GL Tessellation levels should always be an array!");
    Plain();
    Info.symbol->flags |= SymbolFlag::isPatch;
    break;
  case EvqLayer:
  case EvqViewportIndex:
    if (IsMesh) {
      Create(0);
      break;
    }
    Info.type.declaredPrecision = 0;
    Register(Info.qualifier == EvqLayer ? BuiltInIndex::Layer : BuiltInIndex::Viewport,
             SymbolFlag::isLayeredBuiltIn |
                 (HasVertexBlock ? uint64_t(SymbolFlag::isOutputRegisterBuiltIn) : 0));
    (Info.qualifier == EvqLayer ? mCGHelper.mLayerWritten : mCGHelper.mViewportIndexWritten) = true;
    Info.category = zgpu::LGT_VARYING;
    break;
  case EvqPrimitiveID:
    Info.type.declaredPrecision = 0;
    if (IsMesh) {
      Create(BuiltInIndex::PrimitiveId);
      Info.slot = mSymbolManager.mPatchOutputSlotCount++;
      mSymbolManager.addPatchOutput(Info.symbol);
      markUsed(Info.symbol);
      Info.category = zgpu::LGT_VARYING;
      break;
    }
    Register(BuiltInIndex::PrimitiveId, SymbolFlag::isLayeredBuiltIn | SymbolFlag::isFlat);
    Info.category = zgpu::LGT_VARYING;
    break;
  case EvqCullPrimitive:
    assert(IsMesh && "codeGenHelper->getShaderType() == ZGLC_SHADERTYPE_Mesh");
    Plain();
    break;
  case EvqSampleMask:
    Info.narrow = false;
    Info.flags &= ~TypeFlag::Bits16;
    Create(0);
    mSymbolManager.addOutputSymbol(Info.symbol);
    markUsed(Info.symbol);
    Info.category = zgpu::LGT_BUILTIN_OUTPUT;
    break;
  case EvqVaryingOut:
  case EvqFragOut:
  case EvqOutput:
    createUserOutput(Info);
    break;
  default:
    Plain();
  }
  if (mExecutionModel == ModelFragment)
    Info.symbol->dualSrcBlendingIndex = Info.decoration.getIndex();
  Info.symbol->numLocations = mTypeManager.getComponentCount(Info.pointeeId);
  return true;
}

void SPVCodegen::createUserOutput(VariableInfo &Info) {
  const DecorationInfo &Decoration = Info.decoration;
  Info.symbol = mSymbolManager.createSymbol(Info.type, mSymbolManager.mOutputSlotCount);
  Info.slot = mSymbolManager.mOutputSlotCount;
  mSymbolManager.mOutputSlotCount += mTypeManager.getComponentCount(Info.pointeeId);
  mSymbolManager.addOutputSymbol(Info.symbol);
  markUsed(Info.symbol);
  Info.symbol->setLocation(int16_t(Decoration.Location), int8_t(Decoration.Component));
  if (Decoration.has(DecoFlat))
    Info.symbol->flags |= SymbolFlag::isFlat;
  if (Decoration.has(DecoCentroid))
    Info.symbol->flags |= SymbolFlag::isCentroid;
  if (Decoration.has(DecoNoPerspective))
    Info.symbol->flags |= SymbolFlag::isNoPerspective;
}

} // namespace zcc
