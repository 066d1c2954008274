//===- ModuleFinish.cpp - What comes behind the last function --------------===//

#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Finalization.h"
#include "Frontend/Builder/MeshShaders.h"
#include "Frontend/Builder/MetaInfo.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/RayQueries.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Request/CompileData.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;

namespace zcc {

void SPVCodegen::finishModule() {
  keepRoundsInside(*getModule(), mLoops);
  const CompileData &Data = mCGHelper.getCompileData();
  mCGHelper.mCurrentFunction = mFunctionMap.lookup(mEntryPointId);
  mCGHelper.mGlobalScopeCode = true;
  widenStageInputs();

  // What a sample needs that is shaded for itself.
  const bool IsPerSample = mSampleShading || mCGHelper.mSampleRateRequested;
  if (!mCGHelper.mSampleIDSymbol &&
      (mCGHelper.mSamplePositionSymbol || (mCGHelper.mSampleMaskInSymbol && IsPerSample)))
    declareSampleID(mCGHelper, mSymbolManager, true);
  if (IsPerSample && mCGHelper.mFragCoordSymbol) {
    constexpr uint64_t PerSample = 7;
    mCGHelper.mFragCoordSymbol->locationWord |= PerSample << LocationField::Interpolation;
  }

  // The coordinate is turned with the screen before anything reads it.
  if (mCGHelper.mFragCoordOperand && Data.EnableVKPreRotationPatching) {
    BasicBlock *Former = mCGHelper.getCurrentBlock();
    assert(mCGHelper.mCurrentFunction && "The main entryBB does not exist!");
    mCGHelper.setInsertBlock(&mCGHelper.mCurrentFunction->getEntryBlock());
    patchFragCoord(mCGHelper, mCGHelper.mFragCoordOperand, true, false);
    mCGHelper.setInsertBlock(Former);
  }
  if (mCGHelper.mPointSizeWritten && Data.EnableFSFovPatching) {
    getOrCreateNamedConstantSymbol(
        mCGHelper, NamedConstant::PointSizeFovScaleFactor,
        SymbolType(ST_SCALAR, EvpqHigh, true, EvqUniform, std::max(Data.NumViews, 1u)));
  }

  setStageInfo();
  // Outputs leave where all returns meet, not where the module's last block stands.
  mCGHelper.setInsertBlock(mCGHelper.mCurrentExitBB);
  finalizeShader(mCGHelper, mSymbolManager);
  lowerAccelerationStructureArrays(mCGHelper, mSymbolManager.getSymbolList(SymbolKind::Unknown));
  emitShaderMetaInfo(mCGHelper, mSymbolManager.mOutputSlotCount, Data.NumViews);
  emitAddressSpaceSets(mCGHelper, mAliasedAddressSpaces, mCoherentVolatileAddressSpaces,
                       mCoherentAddressSpaces, mHasAddresses);
  emitImageAliasSet(mCGHelper, mAliasedImages);
  emitStageRecords();
  finishRays(mCGHelper);
  emitPromotionCandidates(mCGHelper);
}

void SPVCodegen::setStageInfo() {
  switch (mExecutionModel) {
  case ModelTessellationControl:
  case ModelTessellationEvaluation:
    return setTessellationMetaInfo(mCGHelper, mTessInfo);
  case ModelFragment: {
    FSInfo Info;
    Info.earlyFragmentTests = mEarlyFragmentTests;
    Info.postDepthCoverage = mPostDepthCoverage;
    return setFragmentExecutionModes(mCGHelper, Info);
  }
  case ModelTaskEXT:
  case ModelMeshEXT:
    if (!getModule()->getModuleFlag(zgpu::ModuleName::HasI64Capability))
      getModule()->addModuleFlag(Module::Error, zgpu::ModuleName::HasI64Capability, 1);
    LLVM_FALLTHROUGH;
  case ModelGLCompute: {
    checkDerivativeGroup();
    ComputeInfo Info;
    for (unsigned I = 0; I != 3; ++I) {
      Info.localSize[I] = mLocalSize[I];
      Info.localSizeId[I] = mLocalSizeSpecIds[I];
    }
    Info.sharedMemorySize = mWorkgroupBlockSize;
    return setComputeShaderInfo(mCGHelper, Info);
  }
  }
}

void SPVCodegen::emitStageRecords() {
  switch (mExecutionModel) {
  case ModelTessellationControl:
    return emitHSMetaInfo(mCGHelper);
  case ModelTessellationEvaluation:
    return emitDSMetaInfo(mCGHelper);
  case ModelGeometry:
    return emitGSMetaInfo(mCGHelper);
  case ModelFragment:
    return emitPSMetaInfo(mCGHelper);
  case ModelTaskEXT:
    emitASMetaInfo(mCGHelper);
    return finalizeMeshShader(mCGHelper, false);
  case ModelMeshEXT:
    emitMSMetaInfo(mCGHelper);
    emitMSPrimAttrEnabled(mCGHelper);
    return finalizeMeshShader(mCGHelper, true);
  }
}

} // namespace zcc
