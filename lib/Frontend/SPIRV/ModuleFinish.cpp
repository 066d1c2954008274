//===- ModuleFinish.cpp - What comes behind the last function --------------===//

#include "Frontend/SPIRV/VariableInfo.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

void SPVCodegen::finishModule() {
  const CompileData &Data = mCGHelper.getCompileData();
  mCGHelper.mCurrentFunction = mFunctionMap.lookup(mEntryPointId);
  mCGHelper.mGlobalScopeCode = true;
  widenStageInputs();

  // What a sample needs that is shaded for itself.
  const bool IsPerSample = mSampleShading || mCGHelper.mSampleRateRequested;
  if (!mCGHelper.mSampleIDSymbol &&
      (mCGHelper.mSamplePositionSymbol || (mCGHelper.mSampleMaskInSymbol && IsPerSample)))
    mCGHelper.declareSampleID(mSymbolManager, true);
  if (IsPerSample && mCGHelper.mFragCoordSymbol) {
    constexpr uint64_t PerSample = 7;
    mCGHelper.mFragCoordSymbol->locationWord |= PerSample << LocationField::Interpolation;
  }

  // The coordinate is turned with the screen before anything reads it.
  if (mCGHelper.mFragCoordOperand && Data.EnableVKPreRotationPatching) {
    BasicBlock *Former = mCGHelper.getCurrentBlock();
    assert(mCGHelper.mCurrentFunction && "The main entryBB does not exist!");
    mCGHelper.setInsertBlock(&mCGHelper.mCurrentFunction->getEntryBlock());
    mCGHelper.patchFragCoord(mCGHelper.mFragCoordOperand, true, false);
    mCGHelper.setInsertBlock(Former);
  }
  if (mCGHelper.mPointSizeWritten && Data.EnableFSFovPatching) {
    constexpr unsigned PointSizeScales = 63;
    mCGHelper.getOrCreateNamedConstantSymbol(
        PointSizeScales,
        SymbolType(ST_SCALAR, EvpqHigh, true, EvqUniform, std::max(Data.NumViews, 1u)));
  }

  setStageInfo();
  // Outputs leave where all returns meet, not where the module's last block stands.
  mCGHelper.setInsertBlock(mCGHelper.mCurrentExitBB);
  mCGHelper.finalizeShader(mSymbolManager);
  mCGHelper.lowerAccelerationStructureArrays(mSymbolManager.getSymbolList(SymbolKind::Unknown));
  mCGHelper.emitShaderMetaInfo(mSymbolManager.mOutputSlotCount, Data.NumViews);
  mCGHelper.emitAddressSpaceSets(mAliasedAddressSpaces, mCoherentVolatileAddressSpaces,
                                 mCoherentAddressSpaces);
  mCGHelper.emitImageAliasSet(mAliasedImages);
  emitStageRecords();
  mCGHelper.finishRays();
  mCGHelper.emitPromotionCandidates();
}

void SPVCodegen::setStageInfo() {
  switch (mExecutionModel) {
  case ModelTessellationControl:
  case ModelTessellationEvaluation:
    return mCGHelper.setTessellationMetaInfo(mTessInfo);
  case ModelFragment: {
    FSInfo Info;
    Info.earlyFragmentTests = mEarlyFragmentTests;
    return mCGHelper.setFragmentExecutionModes(Info);
  }
  case ModelTaskEXT:
  case ModelMeshEXT:
    if (!getModule()->getModuleFlag("zgpu.has.i64.capability"))
      getModule()->addModuleFlag(Module::Error, "zgpu.has.i64.capability", 1);
    LLVM_FALLTHROUGH;
  case ModelGLCompute: {
    ComputeInfo Info;
    for (unsigned I = 0; I != 3; ++I) {
      Info.localSize[I] = mLocalSize[I];
      Info.localSizeId[I] = mLocalSizeSpecIds[I];
    }
    Info.sharedMemorySize = mWorkgroupBlockSize;
    return mCGHelper.setComputeShaderInfo(Info);
  }
  }
}

void SPVCodegen::emitStageRecords() {
  switch (mExecutionModel) {
  case ModelTessellationControl:
    return mCGHelper.emitHSMetaInfo();
  case ModelTessellationEvaluation:
    return mCGHelper.emitDSMetaInfo();
  case ModelGeometry:
    return mCGHelper.emitGSMetaInfo();
  case ModelFragment:
    return mCGHelper.emitPSMetaInfo();
  case ModelTaskEXT:
    mCGHelper.emitASMetaInfo();
    return mCGHelper.finalizeMeshShader(false);
  case ModelMeshEXT:
    mCGHelper.emitMSMetaInfo();
    mCGHelper.emitMSPrimAttrEnabled();
    return mCGHelper.finalizeMeshShader(true);
  }
}

} // namespace zcc
