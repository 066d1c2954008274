//===- InterfaceVariables.cpp - Inputs, outputs and built-in variables ------===//
//
// Each built-in has its own place in the symbol tables, and some need constants that
// the driver supplies. What the shader passes from stage to stage gets the next free
// slot.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Request/CompileData.h"

using namespace llvm;
using zgpu::ChipFlag;
using zgpu::getTargetFeatureFlag;

namespace zcc {

/// Numbers by which later stages know a built-in register.
enum BuiltInId : unsigned {
  IdClipDistance = 1,
  IdCullDistance = 2,
  IdLayer = 3,
  IdViewportIndex = 4,
  IdPrimitiveId = 6,
  IdViewIndex = 7,
  IdPointCoord = 8,
  IdShadingRate = 9,
  IdPosition = 10,
  IdPointSize = 11,
  IdBarycentric = 12
};

/// Constants that the driver supplies.
enum NamedConstant : unsigned {
  ScreenRotationMatrix = 0,
  NumWorkGroups = 38,
  WorkgroupIdBase = 54,
  FragmentSizes = 60,
  ShadingRateRotation = 67
};

static SymbolType makeUIntVectorType(unsigned Count) {
  const unsigned Dimension = Count == 1 ? unsigned(ST_SCALAR) : ST_UVEC2 + Count - 2;
  return SymbolType(Dimension, EvpqHigh, false, EvqUniform, 1, 0, 0, nullptr, nullptr,
                    BasicType::UInt);
}

void SPVCodegen::requestNamedConstant(unsigned Number, unsigned Count) {
  if (mCGHelper.findNamedConstantSymbol(Number))
    return;
  Symbol *Sym = mCGHelper.getOrCreateNamedConstantSymbol(Number, makeUIntVectorType(Count));
  if (Count == 1)
    mCGHelper.declareScalarSymbol(0, Sym, true, false);
  else
    mCGHelper.declareVectorConstantZero(Sym, Count, true, false);
}

/// The driver may turn the screen, and rates with it.
void SPVCodegen::requestShadingRateRotation() {
  if (getTargetFeatureFlag(ChipFlag::SupportVRS) &&
      mCGHelper.getStageOptions().UseVRSFoveationQuality &&
      mCGHelper.getCompileData().EnableVKPreRotationPatching)
    requestNamedConstant(ShadingRateRotation, 1);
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
  auto Interpolated = [&](unsigned Id, uint64_t Flags, InterpolationCode Code) {
    Info.type.declaredPrecision = 0;
    Create(Id);
    mSymbolManager.addBuiltinInput(Info.symbol);
    Info.symbol->flags |= Flags | SymbolFlag::isBypassInput | SymbolFlag::isInterpolatedInput;
    markUsed(Info.symbol);
    Info.setInterpolation(Code);
    Info.category = zgpu::LGT_INTERPOLATED_VARYING;
  };

  constexpr uint32_t System = zgpu::LGT_BUILTIN_INPUT;
  constexpr uint32_t ComputeValue = 7, ComputedValue = 8;
  switch (Info.qualifier) {
  case 31: // vertex and instance ids
  case 32:
  case 36:
  case 37:
    SetScalar(mCGHelper.mInt32Ty, false);
    Plain(System);
    break;
  case 33: // draw id, base vertex, base instance
  case 34:
  case 35:
    if (mCGHelper.mShaderType < ZGLC_SHADERTYPE_Task)
      mCGHelper.declareDrawParameters();
    Plain(System);
    break;
  case 38: // front facing
    SetScalar(mCGHelper.mInt16Ty, true);
    Plain(System);
    if (!Data.DisableDummyNonperspectiveIJPatching)
      Info.setInterpolation(InterpolateNoPerspective);
    break;
  case 39: // fragment coordinate
    SetScalar(mCGHelper.mFloat32Ty, false);
    Plain(System);
    Info.setInterpolation(InterpolateNoPerspective);
    mCGHelper.mFragCoordSymbol = Info.symbol;
    break;
  case 41: // point coordinate
    Interpolated(IdPointCoord, 0, InterpolateSmooth);
    Info.interpolated = true;
    break;
  case 45: // number of work groups
    requestNamedConstant(NumWorkGroups, 3);
    Plain(ComputeValue);
    break;
  case 46: // ids and sizes of invocations and subgroups
  case 48:
  case 52:
  case 53:
  case 54:
    Plain(ComputeValue);
    break;
  case 50: // local index
    Plain(ComputedValue);
    break;
  case 47: // work group id, global id
  case 49:
    if (Data.EnableDispatchBaseForWorkgroupID)
      requestNamedConstant(WorkgroupIdBase, 4);
    Plain(ComputeValue);
    break;
  case 51: // invocation within the subgroup
    Info.flags |= TypeFlag::Bits16;
    SetScalar(mCGHelper.mInt16Ty, true);
    Plain(mExecutionModel == ModelFragment ? ComputedValue : ComputeValue);
    mCGHelper.mSubgroupLocalInvocationIdSymbol = Info.symbol;
    break;
  case 55: // masks of subgroups
  case 56:
  case 57:
  case 58:
  case 59:
    Info.flags |= TypeFlag::Integer | TypeFlag::Unsigned;
    SetScalar(mCGHelper.mInt32Ty, false);
    Plain(ComputedValue);
    mCGHelper.mSubgroupMaskSymbols[Info.qualifier - 55] = Info.symbol;
    break;
  case 61: // sample id
    mSampleShading = true;
    SetScalar(mCGHelper.mInt16Ty, true);
    Plain(System);
    if (!mCGHelper.mSampleIDSymbol) {
      mCGHelper.mSampleIDSymbol = Info.symbol;
      mCGHelper.mSampleIdDeclared = mCGHelper.mSampleRateRequested = true;
    }
    break;
  case 62: { // sample position
    mSampleShading = true;
    Plain(System);
    mCGHelper.mSamplePositionSymbol = Info.symbol;
    const SymbolType Matrix(ST_MAT2, EvpqHigh, false, EvqUniform, 1);
    Symbol *Rotation = mCGHelper.getOrCreateNamedConstantSymbol(ScreenRotationMatrix, Matrix);
    assert(Rotation && "the rotation of the screen can't be had");
    break;
  }
  case 63: // covered samples
    Plain(System);
    mCGHelper.mSampleMaskInSymbol = Info.symbol;
    break;
  case 64: // helper invocation, device index
  case 76:
    Plain(ComputedValue);
    break;
  case 68: // clip and cull distances, layer, viewport
  case 69:
    Interpolated(Info.qualifier == 68 ? IdClipDistance : IdCullDistance,
                 SymbolFlag::isLayeredBuiltIn, InterpolateSmooth);
    break;
  case 72:
  case 73:
    Interpolated(Info.qualifier == 72 ? IdLayer : IdViewportIndex,
                 SymbolFlag::isLayeredBuiltIn | SymbolFlag::isFlat, InterpolateFlat);
    break;
  case 70: // primitive id
    if (mExecutionModel == ModelFragment) {
      Interpolated(IdPrimitiveId, SymbolFlag::isFlat, InterpolateFlat);
      Info.interpolated = true;
      break;
    }
    Plain(System);
    Info.slot = 2;
    Info.locationBits |= LocationField::SystemSlot;
    break;
  case 71: // shading rate
    requestShadingRateRotation();
    Create(IdShadingRate);
    Info.category = System;
    break;
  case 75: // view index
    if (mCGHelper.mViewIdSymbol) {
      mSymbols[Info.id] = mCGHelper.mViewIdSymbol;
      return true;
    }
    SetScalar(mCGHelper.mInt32Ty, false);
    Create(IdViewIndex);
    mSymbolManager.addBuiltinInput(Info.symbol);
    mCGHelper.mViewIdSymbol = Info.symbol;
    Info.category = System;
    break;
  case 78: // size of a fragment
    if (!mCGHelper.findNamedConstantSymbol(FragmentSizes)) {
      Symbol *Sizes =
          mCGHelper.getOrCreateNamedConstantSymbol(FragmentSizes, makeUIntVectorType(2));
      mCGHelper.declareNamedConstantArray(Sizes, 2, std::max(Data.NumViews, 1u), true, false);
    }
    Plain(System);
    break;
  case 80: // fully covered
    Plain(System);
    mSymbolManager.addBuiltinInput(Info.symbol);
    break;
  case 81: // barycentric coordinates
  case 82: {
    const bool IsLinear = Info.qualifier == 82;
    Interpolated(IdBarycentric, IsLinear ? uint64_t(SymbolFlag::isNoPerspective) : 0,
                 IsLinear ? InterpolateNoPerspective : InterpolateSmooth);
    Info.setInputSlot(mSymbolManager.mInputSlotCount);
    mSymbolManager.mInputSlotCount += mTypeManager.getComponentCount(Info.pointeeId);
    break;
  }
  case 97: // tessellation levels
  case 98:
    assert(Info.type.arraySize > 1 && "GL Tessellation levels should always be an array!");
    Plain(System);
    Info.symbol->flags |= SymbolFlag::isPatch;
    break;
  case 200: // place and size of a tile
  case 201:
  case 202:
    Plain(ComputedValue);
    Info.symbol->mSemantic = 239 + Info.qualifier - 200;
    break;
  case 30: // the same for the whole primitive
    Create(mSymbolManager.mPatchInputSlotCount);
    Info.slot = mSymbolManager.mPatchInputSlotCount;
    mSymbolManager.mPatchInputSlotCount += Info.type.getLocationCount();
    mSymbolManager.addPatchInput(Info.symbol);
    Info.symbol->setLocation(int16_t(Info.decoration.Location), int8_t(Info.decoration.Component));
    Info.symbol->flags |= SymbolFlag::isInterpolatedInput | SymbolFlag::isFlat;
    markUsed(Info.symbol);
    Info.setInterpolation(InterpolateFlat);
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

  if (Decoration.has(DecoFlat)) {
    Info.symbol->flags |= SymbolFlag::isFlat;
    return Info.setInterpolation(InterpolateFlat);
  }
  mSampleShading |= Decoration.has(DecoSample);
  if (Decoration.has(DecoNoPerspective)) {
    Info.symbol->flags |= SymbolFlag::isNoPerspective;
    return Info.setInterpolation(Decoration.has(DecoCentroid) ? InterpolateNoPerspectiveCentroid
                                 : Decoration.has(DecoSample) ? InterpolateNoPerspectiveSample
                                                              : InterpolateNoPerspective);
  }
  Info.setInterpolation(Decoration.has(DecoCentroid) ? InterpolateCentroid
                        : Decoration.has(DecoSample) ? InterpolateSample
                                                     : InterpolateSmooth);
}

/// The module's end turns the coordinate when the driver turns the screen.
void SPVCodegen::patchFragCoordInput(Operand *O) {
  const CompileData &Data = mCGHelper.getCompileData();
  const bool fovPatch = Data.EnableFSFovPatching;
  const bool rotationPatch = Data.EnableVKPreRotationPatching;
  assert((!(fovPatch == rotationPatch && fovPatch)) &&
         "enableFSFovPatching and enableVKPreRotationPatching can't be simultaneously on");
  if (!rotationPatch)
    mCGHelper.patchFragCoord(O, false, fovPatch);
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
  case 29: // the same for a whole primitive of a mesh
    Create(0);
    Info.slot = mSymbolManager.mPatchOutputSlotCount;
    mSymbolManager.mPatchOutputSlotCount += Info.type.getLocationCount();
    mSymbolManager.addPatchOutput(Info.symbol);
    Info.symbol->setLocation(int16_t(Info.decoration.Location), int8_t(Info.decoration.Component));
    markUsed(Info.symbol);
    Info.category = zgpu::LGT_VARYING;
    break;
  case 83: // position, point size, clip and cull distances
  case 84:
  case 100:
  case 101: {
    if (!HasVertexBlock) {
      Plain();
      break;
    }
    const bool IsDistance = Info.qualifier >= 100;
    const unsigned Member = IsDistance ? Info.qualifier - 98 : Info.qualifier - 83;
    static constexpr const char *Names[] = {"gl_PerVertex.gl_Position", "gl_PerVertex.gl_PointSize",
                                            "gl_PerVertex.gl_ClipDistance",
                                            "gl_PerVertex.gl_CullDistance"};
    static constexpr unsigned Ids[] = {IdPosition, IdPointSize, IdClipDistance, IdCullDistance};
    Info.slot = IsDistance ? 0 : mSymbolManager.mOutputSlotCount;
    Register(Ids[Member], SymbolFlag::isIOBlock | SymbolFlag::isOutputRegisterBuiltIn |
                              (IsDistance ? SymbolFlag::isLayeredBuiltIn : 0));
    Info.symbol->structName = Names[Member];
    Info.symbol->blockMemberIndex = Member;
    Info.category = zgpu::LGT_BUILTIN_OUTPUT;
    break;
  }
  case 86: // shading rate of a primitive
    if (!IsMesh && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIMITIVE_SHADING_RATE)) {
      requestShadingRateRotation();
      Info.slot = mSymbolManager.mOutputSlotCount;
      Register(IdShadingRate, SymbolFlag::isOutputRegisterBuiltIn);
      Info.category = zgpu::LGT_BUILTIN_OUTPUT;
      break;
    }
    if (!IsMesh)
      Info.type.qualifier = 0;
    Plain();
    break;
  case 89: // depth
    Info.narrow = false;
    Info.flags &= ~TypeFlag::Bits16;
    Plain();
    break;
  case 97: // tessellation levels
  case 98:
    assert(Info.type.arraySize > 1 && "GL Tessellation levels should always be an array!");
    Plain();
    Info.symbol->flags |= SymbolFlag::isPatch;
    break;
  case 102: // layer, viewport
  case 103:
    if (IsMesh) {
      Create(0);
      break;
    }
    Info.type.declaredPrecision = 0;
    Register(Info.qualifier == 102 ? IdLayer : IdViewportIndex,
             SymbolFlag::isLayeredBuiltIn |
                 (HasVertexBlock ? uint64_t(SymbolFlag::isOutputRegisterBuiltIn) : 0));
    (Info.qualifier == 102 ? mCGHelper.mLayerWritten : mCGHelper.mViewportIndexWritten) = true;
    Info.category = zgpu::LGT_VARYING;
    break;
  case 104: // primitive id
    Info.type.declaredPrecision = 0;
    if (IsMesh) {
      Create(IdPrimitiveId);
      Info.slot = mSymbolManager.mPatchOutputSlotCount++;
      mSymbolManager.addPatchOutput(Info.symbol);
      markUsed(Info.symbol);
      Info.category = zgpu::LGT_VARYING;
      break;
    }
    Register(IdPrimitiveId, SymbolFlag::isLayeredBuiltIn | SymbolFlag::isFlat);
    Info.category = zgpu::LGT_VARYING;
    break;
  case 105: // culls a primitive
    assert(IsMesh && "codeGenHelper->getShaderType() == ZGLC_SHADERTYPE_Mesh");
    Plain();
    break;
  case 106: // covered samples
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
  default: // stencil reference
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
