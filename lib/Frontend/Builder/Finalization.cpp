//===- Finalization.cpp - The end of a shader's code ------------------------===//
//
// When the body of `main` is built, the builder knows what the shader uses. It enters the
// global of each interface symbol into the module's lists, connects it with its real
// place, and computes built-in variables at the start of `main`.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BuiltInQualifiers.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

void CodeGenHelper::finalizeShader(SymbolManager &Symbols, Operand *PositionRotation,
                                   AdvancedBlendInfo *Blend, bool PatchTcsOutputs,
                                   bool DropSampleRate) {
  initKillFlags();
  initInterfacePatching(PositionRotation, Blend);
  if (mFragCoordOperand && mFragCoordOperand->getAddress())
    if (auto *GV = dyn_cast<GlobalVariable>(mFragCoordOperand->getAddress()))
      mFragCoordUsed |= isGlobalReadByIntrinsic(GV);
  if (mCSData) {
    if (Data.EnablePackSmallWorkGroup)
      setupWorkgroupPacking(Symbols);
    generateComputeBuiltin(EvqWorkGroupSetup, nullptr, mEntryInsertPoint, true);
  }
  emitGlobalKill();

  // Built-in variables can add symbols of driver constants, so the list grows.
  SubgroupGlobals Subgroup;
  for (size_t I = 0; I != Symbols.getAllSymbols().size(); ++I)
    if (Symbol &Sym = *Symbols.getAllSymbols()[I]; isInterfaceSymbol(Sym))
      finalizeSymbol(Sym, PatchTcsOutputs, DropSampleRate, Subgroup);
  storeSubgroupValues(Subgroup);

  if (getTargetFeatureFlag(ChipFlag::SupportVRS) && getStageOptions().EnableVRS &&
      getTargetFeatureFlag(ChipFlag::ZF_NEEDS_DUMMY_SAMPLE_MASK) && !mSampleIdDeclared &&
      !mSampleMaskInSymbol)
    getModule()->getOrInsertNamedMetadata(ModuleName::DummySamplemaskin);
}

//===----------------------------------------------------------------------===//
// Which symbols the outside sees
//===----------------------------------------------------------------------===//

static bool isRayPipelineBuiltinQualifier(unsigned Qualifier) {
  return (Qualifier >= EvqLaunchID && Qualifier <= EvqObjectToWorld) ||
         Qualifier == EvqWorldToObject || Qualifier == EvqHitTriangleVertexPositions ||
         Qualifier == EvqCullMask;
}

static bool isRayAllocation(unsigned Category) {
  return Category == LGT_RAY_PAYLOAD || Category == LGT_INCOMING_RAY_PAYLOAD ||
         Category == LGT_CALLABLE_DATA || Category == LGT_INCOMING_CALLABLE_DATA;
}

bool CodeGenHelper::isInterfaceSymbol(const Symbol &Sym) {
  unsigned Qualifier = Sym.qualifier;
  if (!Sym.has(SymbolFlag::isSpecConstant)) {
    if ((Sym.has(SymbolFlag::isInterpolatedInput) && !Sym.has(SymbolFlag::isUsed)) ||
        Sym.has(SymbolFlag::isParameter))
      return false;
    switch (Qualifier) {
    case EvqTemporary:
    case EvqGlobal:
    case EvqConst:
    case EvqIn:
    case EvqOut:
    case EvqInOut:
    case EvqFirstYuvStandard:
    case EvqFirstYuvStandard + 1:
    case EvqLastYuvStandard:
      return false;
    }
    if (isRayAllocation(Sym.category) || Sym.name == "gl_LastFragData" || !Sym.operand ||
        !Sym.operand->getAddress())
      return false;
    if (!IsVulkan && (Qualifier == EvqVaryingIn || Qualifier == EvqVaryingOut) &&
        Sym.type.dimension == ST_STRUCT)
      return false;
    if ((mShaderType == ZGLC_SHADERTYPE_TessellationEval ||
         mShaderType == ZGLC_SHADERTYPE_Geometry) &&
        Qualifier == EvqOutput && Sym.type.fields)
      return false;
    if (Sym.has(SymbolFlag::isArray) && Sym.m_containingUBO == &Sym)
      return false;
  }
  // A mesh shader writes what belongs to a primitive at once.
  if (mShaderType == ZGLC_SHADERTYPE_Mesh &&
      (Qualifier == EvqPrimitiveShadingRate || Qualifier == EvqLayer ||
       Qualifier == EvqViewportIndex || Qualifier == EvqCullPrimitive))
    return false;

  unsigned TypeQualifier = Sym.type.qualifier;
  if (!Sym.has(SymbolFlag::isUsed) && (TypeQualifier == EvqInput || TypeQualifier == EvqOutput ||
                                       isRayPipelineBuiltinQualifier(TypeQualifier))) {
    if (GlobalVariable *GV = getModule()->getGlobalVariable(Sym.name, true); GV && GV->use_empty())
      GV->eraseFromParent();
    return false;
  }
  if (IsVulkan && ((Qualifier == EvqCullDistanceOut && !mCullDistanceWritten) ||
                   (Qualifier == EvqClipDistanceOut && !mClipDistanceWritten) ||
                   (Qualifier == EvqPointSize && !mPointSizeWritten)))
    return false;
  return Sym.operand && Sym.operand->getAddress();
}

//===----------------------------------------------------------------------===//
// One symbol
//===----------------------------------------------------------------------===//

void CodeGenHelper::finalizeSymbol(Symbol &Sym, bool PatchTcsOutputs, bool DropSampleRate,
                                   SubgroupGlobals &Subgroup) {
  uint32_t Semantic = Sym.mSemantic;
  bool ReadOnly = true;
  mapBuiltinSemantic(Sym.type.qualifier, Semantic, ReadOnly);
  constexpr uint32_t SampleBary = 13, SampleBaryNoPerspective = 14, SampleID = 144;
  if (DropSampleRate &&
      (Semantic == SampleBary || Semantic == SampleBaryNoPerspective || Semantic == SampleID))
    Semantic = 0;
  GlobalVariable *GV = getModule()->getGlobalVariable(Sym.name);
  assert(GV && "GV != NULL");

  if (storeKnownBuiltin(Sym, *GV, Semantic, Subgroup))
    return;
  registerSymbol(Sym, *GV, Semantic);
  unsigned Dimension = Sym.type.dimension;
  if ((Dimension >= 58 && Dimension <= 103) || (Dimension >= 105 && Dimension <= 152) ||
      (Dimension >= 160 && Dimension <= 214) || Dimension == ST_ACCELERATION_STRUCTURE ||
      Sym.type.basicType == BasicType::AtomicCounter)
    return; // the driver binds them

  if (isNamedAddressSpace(GV->getAddressSpace()))
    return finalizeNamedSymbol(Sym, *GV, ReadOnly);
  unsigned Space = GV->getAddressSpace();
  if (PatchTcsOutputs && Sym.qualifier == EvqPatchOutput)
    addTcsIoMetadata(&Sym, GV, Sym.category);
  else
    Space = getNamedAddressSpace(GV);
  patchInterfaceVariable(Sym, ReadOnly, GV, getNullPointerInAddressSpace(GV, Space),
                         GV->hasInitializer() ? GV->getInitializer() : nullptr);
}

/// Built-in variables that start-up code computes, or that are known already. Returns whether the
/// symbol is done.
bool CodeGenHelper::storeKnownBuiltin(const Symbol &Sym, GlobalVariable &GV, uint32_t Semantic,
                                      SubgroupGlobals &Subgroup) {
  unsigned Qualifier = Sym.type.qualifier;
  auto Store = [&](uint64_t V) {
    mEntryInsertPoint = createStore(ConstantInt::get(GV.getValueType(), V), &GV, mEntryInsertPoint);
    return true;
  };
  if (Qualifier == EvqDeviceIndex)
    return Store(0);
  if (Qualifier >= EvqSubgroupInvocationID && Qualifier <= EvqSubgroupLtMask)
    getModule()->getOrInsertNamedMetadata(ModuleName::HasSubgroup);

  constexpr uint32_t ViewIndex = 206;
  if (IsVulkan && Semantic == ViewIndex) {
    uint32_t Mask = getStageOptions().GLViewMask;
    if (Data.EnableDeviceIndexAsViewIndex || Data.NumViews < 2 || !Mask)
      return Store(0);
    if (isPowerOf2_32(Mask))
      return Store(Log2_32(Mask));
  }
  if (Qualifier == EvqSubgroupSize)
    return Store(getSubgroupSize());

  if (mShaderType >= ZGLC_SHADERTYPE_RayGeneration && Qualifier >= EvqLaunchID &&
      Qualifier <= EvqCullMask) {
    mEntryInsertPoint = storeRayBuiltIn(Qualifier, GV, mEntryInsertPoint);
    return true;
  }
  if (mCSData) {
    if (Qualifier != EvqLocalGroupSize && Qualifier >= EvqNumWorkGroups &&
        Qualifier <= EvqSubgroupLtMask) {
      generateComputeBuiltin(Qualifier, &GV, mEntryInsertPoint, true);
      return true;
    }
  } else if (Qualifier == EvqSubgroupInvocationID) {
    Subgroup.InvocationID = &GV;
    return true;
  } else if (Qualifier >= EvqSubgroupEqMask && Qualifier <= EvqSubgroupLtMask) {
    Subgroup.Masks[Qualifier - EvqSubgroupEqMask] = &GV;
    return true;
  }

  if (Qualifier == EvqSampleID)
    mSampleRateRequested ? mSystemValueFlags |= zgpu::StageFlag::RunsPerSample
                         : mPSMetaInfo.flags |= zgpu::PixelNeedsSampleId;
  if (Qualifier == EvqPrimitiveIDIn)
    mSystemValueFlags |= zgpu::StageFlag::NeedsPrimitiveId;
  return false;
}

void CodeGenHelper::registerSymbol(const Symbol &Sym, GlobalVariable &GV, uint32_t Semantic) {
  Type *Ty = GV.getValueType();
  while (Ty->isArrayTy())
    Ty = Ty->getArrayElementType();
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  // A matrix is a register for each column.
  unsigned Count = Vector ? Vector->getNumElements() : 1;
  Type *Element = Ty->getScalarType();
  bool Is16Bit = Element == mFloat16Ty || Element == mInt16Ty;
  uint32_t TypeWord = getSymbolDataTypeCode(Count, Is16Bit, Element->isIntegerTy()) |
                      (Semantic & 0xFF) << 8 | ((1u << Count) - 1) << 18;
  mModuleUpdater->addSymbolInfo(getModule(), &GV, Sym.locationWord, TypeWord, Count, Sym.category,
                                uint32_t(int32_t(Sym.bindingSet)), Sym.binding,
                                getOutputPrecision(Sym));
}

/// Where a member of a uniform block lies.
void CodeGenHelper::addMemberLocation(const Symbol &Sym, GlobalVariable &GV) {
  const Symbol &Block = *Sym.m_containingUBO;
  CBLocation Location;
  Location.Global = &GV;
  Location.cbSlot = uint32_t(int32_t(int16_t(Block.symbolID)));
  Location.MemberIndex = uint32_t(int32_t(int16_t(Sym.blockMemberIndex)));
  Location.Offset = Sym.offsetInBytes;
  Location.BufferSize = Block.type.getSize();
  Location.Binding = Block.binding;
  Location.DescriptorSet = uint32_t(int32_t(Block.bindingSet));
  Location.DescriptorStride = DescriptorBytes;
  Location.DynamicOffset = Location.LastDynamicOffset = ~0u;
  mModuleUpdater->addConstantBufferLocation(getModule(), Location);
}

void CodeGenHelper::finalizeNamedSymbol(Symbol &Sym, GlobalVariable &GV, bool ReadOnly) {
  const Symbol *Block = Sym.m_containingUBO;
  if (Sym.category != LGT_HIT_ATTRIBUTE && Block && Block->qualifier == EvqUniformBuffer) {
    if (Block == &Sym && Sym.has(SymbolFlag::isArray))
      return;
    addMemberLocation(Sym, GV);
  }
  if (mShaderType == ZGLC_SHADERTYPE_Geometry)
    addGsIoMetadata(&Sym, &GV, Sym.category);
  else if (mShaderType == ZGLC_SHADERTYPE_TessellationEval)
    addTesIoMetadata(&Sym, &GV, Sym.category);
  else if (mShaderType == ZGLC_SHADERTYPE_TessellationControl) {
    addTcsIoMetadata(&Sym, &GV, Sym.category);
    if (Sym.type.qualifier == EvqOutput)
      return;
  }
  if (!ReadOnly && GV.hasInitializer() && !mAssignedNamedSpaces.count(GV.getAddressSpace()))
    storeInitializer(getNullPointerInAddressSpace(&GV, GV.getAddressSpace()), GV.getInitializer());
}

void CodeGenHelper::storeInitializer(Constant *Pointer, Constant *Initializer) {
  Type *Ty = Pointer->getType()->getPointerElementType();
  if (!Ty->isAggregateType()) {
    mEntryInsertPoint = createStore(Initializer ? Initializer : Constant::getNullValue(Ty), Pointer,
                                    mEntryInsertPoint);
    return;
  }
  uint64_t Members = Ty->isArrayTy() ? Ty->getArrayNumElements() : Ty->getStructNumElements();
  for (uint64_t I = 0; I < Members; ++I) {
    Constant *Indices[] = {mConstI32Zero, ConstantInt::get(mInt32Ty, I)};
    storeInitializer(ConstantExpr::getGetElementPtr(Ty, Pointer, Indices),
                     Initializer ? Initializer->getAggregateElement(I) : nullptr);
  }
}

/// Outside of compute shaders the invocations of a subgroup are counted here.
void CodeGenHelper::storeSubgroupValues(const SubgroupGlobals &Subgroup) {
  if (!Subgroup.InvocationID)
    return;
  Value *Id = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FIBER_ID)
                  ? callIntrinsic(zgpu::Intrinsic::zgpu_get_fiber_id, {}, {}, mEntryInsertPoint)
                  : generateElectedSequence(mConstI32Zero, Instruction::Add, mConstI32One,
                                            mEntryInsertPoint);
  storeScalar(Id, Subgroup.InvocationID, mEntryInsertPoint);
  for (unsigned I = 0; I < array_lengthof(Subgroup.Masks); ++I)
    if (GlobalVariable *Mask = Subgroup.Masks[I])
      createStore(
          generateSubgroupMask(Id, getSubgroupSize(), mEntryInsertPoint, EvqSubgroupEqMask + I),
          Mask, mEntryInsertPoint);
}

} // namespace zcc
