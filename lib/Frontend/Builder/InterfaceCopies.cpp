//===- InterfaceCopies.cpp - Inputs in, outputs out -------------------------===//
//
// A shader's body reads and writes inputs and outputs as private memory. At the end each
// of them is connected with its real place, which a null pointer of a named address
// space stands for:
//
//   start of main   %in = load <4 x float>, <4 x float> addrspace(8388611)* null
//                   store <4 x float> %in, <4 x float>* @a_position
//   end of main     %out = load <2 x float>, <2 x float>* @v_uv
//                   store <2 x float> %out, <2 x float> addrspace(8388613)* null
//
// Each piece of start-up code goes in front of the store of the former one.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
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

//===----------------------------------------------------------------------===//
// Where start-up and output code goes
//===----------------------------------------------------------------------===//

/// Variables, and what the function reads from the hardware once, stand before it.
Instruction *CodeGenHelper::getFirstNonAllocaInstruction() const {
  auto IsSemantic = [&](const Instruction &I) {
    return any_of(mSemanticValues, [&](const auto &Known) { return Known.second == &I; });
  };
  for (Instruction &I : mCurrentFunction->getEntryBlock())
    if (!isa<AllocaInst>(I) && !IsSemantic(I))
      return &I;
  return nullptr;
}

void CodeGenHelper::initInterfacePatching(Operand *PositionRotation, AdvancedBlendInfo *Blend) {
  BasicBlock *Output = mHasReturned ? mCurrentExitBB : getCurrentBlock();
  if (mShaderType == ZGLC_SHADERTYPE_TessellationEval)
    Output = mTESExitBlock;
  else if (mShaderType == ZGLC_SHADERTYPE_Geometry)
    Output = mGSData->ExitBlock;
  mEntryInsertPoint = mEntryInitPoint ? mEntryInitPoint : getFirstNonAllocaInstruction();
  mExitInsertPoint = Output->getTerminator();
  assert(mEntryInsertPoint && mExitInsertPoint && "the entry function isn't finished");
  mPositionRotation = PositionRotation;
  mAdvancedBlendInfo = Blend;

  mNamedSpaceOfGlobal.clear();
  const NamedMDNode *Bases = mIREmitter.getNamedAddrSpaceList();
  for (unsigned I = 0; I < Bases->getNumOperands(); ++I)
    if (auto *GV =
            mdconst::dyn_extract_or_null<GlobalVariable>(Bases->getOperand(I)->getOperand(0)))
      mNamedSpaceOfGlobal[GV] = zgpu::getNamedAddressSpace(I);
}

uint32_t CodeGenHelper::getNamedAddressSpace(GlobalVariable *GV) {
  auto [Known, IsNew] = mNamedSpaceOfGlobal.insert({GV, 0});
  if (!IsNew)
    return Known->second;
  NamedMDNode *Bases = mIREmitter.getNamedAddrSpaceList();
  unsigned Number = Bases->getNumOperands();
  assert(Number < NamedAddressSpaceBit && "Too many named variables defined");
  Bases->addOperand(MDNode::get(getContext(), ValueAsMetadata::get(GV)));
  return Known->second = zgpu::getNamedAddressSpace(Number);
}

//===----------------------------------------------------------------------===//
// What a built-in variable is for the hardware
//===----------------------------------------------------------------------===//

void CodeGenHelper::mapBuiltinSemantic(unsigned Qualifier, uint32_t &Semantic, bool &ReadOnly) {
  auto Input = [&](uint32_t Code) { Semantic = Code; };
  auto Output = [&](uint32_t Code) {
    Semantic = Code;
    ReadOnly = false;
  };
  auto IsDrawParameterInput = [&] {
    return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DRAW_PARAMETERS) &&
           getStageOptions().EnablePCUnrollsMultiDraw;
  };
  switch (Qualifier) {
  case EvqTemporary:
  case EvqVaryingOut:
  case EvqFragOut:
  case 12: // varyings with `centroid`
  case EvqOutput:
  case EvqPatchOutput:
  case EvqPrimitiveOutput:
  case EvqClipVertex:
  case EvqFragColor:
  case EvqFragData:
  case EvqSecondaryFragColor:
  case EvqSecondaryFragData:
  case EvqFragDepthVec4:
  case EvqBoundingBox:
  case EvqPrimitiveID:
    ReadOnly = false;
    return;
  case EvqVertexID:
  case EvqVertexIndex:
    return Input(139);
  case EvqInstanceID:
  case EvqInstanceIndex:
    return Input(141);
  case EvqDrawID:
  case EvqBaseVertex:
  case EvqBaseInstance:
    if (IsDrawParameterInput())
      Input(242 + Qualifier - EvqDrawID);
    return;
  case EvqFace:
    return Input(143);
  case EvqFragCoord:
    return Input(152);
  case EvqPackedFragCoord:
    return Input(216);
  case EvqLineCoord:
  case EvqPointCoord:
    return Input(131);
  case EvqTessCoord:
    return Input(145);
  case EvqNumWorkGroups:
    return Input(200);
  case EvqWorkGroupID:
    return Input(147);
  case EvqLocalInvocationID:
    return Input(148);
  case EvqGlobalInvocationID:
    return Input(146);
  case EvqLocalInvocationIndex:
    return Input(149);
  case EvqSampleID:
    return Input(144);
  case EvqSampleMaskIn:
    return Input(142);
  case EvqPrimitiveIDIn:
    return Input(140);
  case EvqShadingRate:
    ReadOnly = true;
    return Input(217);
  case EvqFramebufferClock:
    return Input(213);
  case EvqViewID:
    return Input(206);
  case EvqFullyCovered:
    return Input(204);
  case EvqBaryCoord:
  case EvqBaryCoordNoPersp:
    ReadOnly = true;
    return Input(15);
  case EvqPosition:
    return Output(Semantic == 207 ? 207 : 152);
  case EvqPointSize:
    return Output(130);
  case EvqPrimitiveShadingRate:
    return Output(217);
  case EvqFragDepth:
  case EvqFragDepth2:
    return Output(132);
  case EvqFragStencilRef:
    return Output(205);
  case EvqTessLevelOuter:
  case EvqTessLevelInner: {
    // The inner levels lie behind the four outer ones.
    uint32_t Bytes = Qualifier == EvqTessLevelOuter ? 16 : 24;
    if (mShaderType == ZGLC_SHADERTYPE_TessellationEval)
      mTessFactorReadSize = std::max(mTessFactorReadSize, Bytes);
    if (mShaderType == ZGLC_SHADERTYPE_TessellationControl)
      ReadOnly = false;
    return;
  }
  case EvqClipDistanceOut:
    return Output(150);
  case EvqCullDistanceOut:
    return Output(151);
  case EvqLayer:
  case EvqViewportIndex:
    ReadOnly = false;
    if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PER_VERTEX_BLOCK))
      Semantic = 153 + Qualifier - EvqLayer;
    return;
  case EvqSampleMask:
    return Output(133);
  }
}

//===----------------------------------------------------------------------===//
// The copies
//===----------------------------------------------------------------------===//

/// gl_Position is the same in all shaders that compute it alike, unless the driver says otherwise.
PrecisionKind CodeGenHelper::getOutputPrecision(const Symbol &Sym) const {
  if (Sym.has(SymbolFlag::isInvariant) ||
      (Sym.type.qualifier == EvqPosition && !Data.RelaxGLPositionFastMath))
    return InvariantPrecision;
  return Sym.has(SymbolFlag::isPrecise) ? PrecisePrecision : DefaultPrecision;
}

void CodeGenHelper::patchInterfaceVariable(const Symbol &Sym, bool ReadOnly, Constant *Private,
                                           Constant *Interface, Constant *Initializer) {
  if (Sym.dualSrcBlendingIndex)
    getModule()->getOrInsertNamedMetadata(ModuleName::HasDualSrcBlending);

  Type *Ty = Interface->getType()->getPointerElementType();
  if (!Ty->isAggregateType()) {
    if (ReadOnly || Sym.has(SymbolFlag::isSpecConstant))
      copyInterfaceIn(Sym, Private, Interface);
    else
      copyInterfaceOut(Sym, Private, Interface, Initializer);
    return;
  }
  uint64_t Members = Ty->isArrayTy() ? Ty->getArrayNumElements() : Ty->getStructNumElements();
  for (uint64_t I = 0; I < Members; ++I) {
    Constant *Indices[] = {mConstI32Zero, ConstantInt::get(mInt32Ty, I)};
    auto Member = [&](Constant *Pointer) {
      return ConstantExpr::getGetElementPtr(Pointer->getType()->getPointerElementType(), Pointer,
                                            Indices);
    };
    patchInterfaceVariable(Sym, ReadOnly, Member(Private), Member(Interface),
                           Initializer ? Initializer->getAggregateElement(I) : nullptr);
  }
}

/// The number of the element that a constant address selects; 0 for the variable itself.
static uint64_t getLastIndex(const Constant *Pointer) {
  auto *Element = dyn_cast<GEPOperator>(Pointer);
  auto *Index = Element ? dyn_cast<ConstantInt>(*std::prev(Element->idx_end())) : nullptr;
  return Index ? Index->getZExtValue() : 0;
}

void CodeGenHelper::copyInterfaceIn(const Symbol &Sym, Constant *Private, Constant *Interface) {
  unsigned Qualifier = Sym.type.qualifier;
  constexpr unsigned SamplesOfWord = 32;
  unsigned MaskWords = (getShaderLimit(MaxSamplesWord) + SamplesOfWord - 1) / SamplesOfWord;
  Value *V;
  if (Qualifier == EvqSampleMaskIn && getLastIndex(Interface) >= std::max(MaskWords, 1u)) {
    V = Constant::getNullValue(Interface->getType()->getPointerElementType());
  } else {
    LoadInst *Load = createLoad(Interface, "", mEntryInsertPoint);
    Load->setVolatile(Sym.type.isMatrix());
    if (Qualifier == EvqSampleID)
      mSampleIDLoad = Load;
    V = patchBuiltinInput(Load, Sym);
  }
  StoreInst *Store = createStore(V, Private, mEntryInsertPoint);
  mEntryInsertPoint = Store;
  if (Qualifier == EvqSampleID)
    mSampleIDStore = Store;
}

void CodeGenHelper::copyInterfaceOut(const Symbol &Sym, Constant *Private, Constant *Interface,
                                     Constant *Initializer) {
  unsigned Qualifier = Sym.type.qualifier;
  if (Qualifier != EvqPrimitiveShadingRate) {
    Type *Ty = Private->getType()->getPointerElementType();
    mEntryInsertPoint = createStore(Initializer ? Initializer : Constant::getNullValue(Ty), Private,
                                    mEntryInsertPoint);
  }

  if (Qualifier == EvqFragOut && mAdvancedBlendInfo && !mAdvancedBlendDone &&
      (Sym.location == 0 || Sym.location == NoLocation)) {
    mAdvancedBlendDone = true;
    generateAdvancedBlend(Private, *mAdvancedBlendInfo, mExitInsertPoint);
  }

  PrecisionKind Precision = getOutputPrecision(Sym);
  LoadInst *Load = createLoad(Private, "", mExitInsertPoint);
  mIREmitter.applyPrecision(Load, Precision);
  Value *V = patchBuiltinOutput(Load, Qualifier);
  mIREmitter.applyPrecision(createStore(V, Interface, mExitInsertPoint), Precision);
}

Value *CodeGenHelper::patchBuiltinOutput(Value *V, unsigned Qualifier) {
  switch (Qualifier) {
  case EvqPosition:
    return mPositionRotation && V->getType()->isVectorTy() ? rotatePosition(V) : V;
  case EvqPointSize:
    if (Data.EnableFSFovPatching)
      return scalePointSizeForFoveation(V, mExitInsertPoint);
    if (mScalePointSize) {
      constexpr unsigned PointSizeScale = 49;
      GlobalVariable *GV = getModule()->getGlobalVariable(getNamedConstantName(PointSizeScale));
      assert(GV && "point size scal factor named const is expected");
      Value *Scale =
          createLoad(getNullPointerInAddressSpace(GV, GV->getAddressSpace()), "", mExitInsertPoint);
      if (Scale->getType() != V->getType())
        Scale = createCast(Instruction::FPTrunc, Scale, V->getType(), 0, "", mExitInsertPoint);
      return createBinaryOp(Instruction::FMul, Scale, V, "", mExitInsertPoint);
    }
    return V;
  case EvqPrimitiveShadingRate:
    assert((mShaderType == ZGLC_SHADERTYPE_Vertex ||
            mShaderType == ZGLC_SHADERTYPE_TessellationEval ||
            mShaderType == ZGLC_SHADERTYPE_Geometry) &&
           "only these stages set the shading rate of a primitive");
    return convertShadingRateOutput(V);
  default:
    return V;
  }
}

void CodeGenHelper::preloadBarycentrics(unsigned InterpolationKind, Instruction *Before) {
  // By the interpolation of a varying: center, centroid and sample, each also without perspective.
  static constexpr uint8_t Modes[] = {0, 0, 0, 2, 1, 3, 4, 5};
  unsigned Mode = InterpolationKind < array_lengthof(Modes) ? Modes[InterpolationKind] : 0;
  Value *Coordinate = getBaryCoordinate(Mode, Before);
  for (unsigned I = 0; I < 2; ++I)
    markLastRegisterUse(createExtractElement(Coordinate, I, Before));
  mBaryPreloaded = true;
}

const GL_SYMBOL *CodeGenHelper::findReferenceSymbolRecord(uint32_t Location) const {
  if (!mPreviousStage)
    return nullptr;
  ArrayRef<GL_SYMBOL> Outputs = (*mPreviousStage)[SymbolKind::Output];
  auto *Found = find_if(Outputs, [&](const GL_SYMBOL &S) { return S.location == int(Location); });
  return Found == Outputs.end() ? nullptr : Found;
}

} // namespace zcc
