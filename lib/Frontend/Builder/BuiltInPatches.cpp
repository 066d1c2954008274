//===- BuiltInPatches.cpp - Built-in variables as languages define them -----===//
//
// The GPU delivers some inputs in a form of its own, and some values come from the
// driver. What start-up code has loaded is corrected here before the shader sees it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LocationField.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/BuiltInQualifiers.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Request/CompileData.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

/// Numbers of named constants.
enum : unsigned {
  FragCoordRotation = 0,
  BaseInstance = 45,
  DrawParameters = 48,
  PointSizeFovScale = 63,
  FragmentSize = 60,
  FragmentInvocationCount = 66,
  ShadingRateRotation = 67
};

SymbolType makeUniformType(unsigned Dimension, unsigned ArraySize = 0,
                           unsigned Basic = BasicType::Float) {
  SymbolType Ty(Dimension, EvpqHigh, ArraySize != 0, EvqUniform, ArraySize);
  Ty.basicType = Basic;
  return Ty;
}

} // namespace

Value *CodeGenHelper::patchBuiltinInput(LoadInst *Loaded, const Symbol &Sym) {
  Type *Ty = Loaded->getType();
  Instruction *Before = mEntryInsertPoint;
  switch (Sym.type.qualifier) {
  case EvqDrawID:
  case EvqBaseVertex:
  case EvqBaseInstance:
    return patchDrawParameter(Loaded, Sym.type.qualifier);
  case EvqInstanceIndex:
    return addBaseInstance(Loaded, Sym);
  case EvqFace:
  case EvqFragCoord:
    if ((Sym.type.qualifier == EvqFace || mFragCoordUsed) && !mBaryPreloaded &&
        !Data.DisableDummyNonperspectiveIJPatching)
      preloadBarycentrics(Sym.locationWord >> zgpu::LocationField::Interpolation & 0xF, Before);
    return Loaded;
  case EvqNumSamples:
    return loadSampleCount(Ty);
  case EvqSamplePosition:
    return computeSamplePosition(Ty, Sym);
  case EvqSampleMaskIn: {
    // Under per-sample shading an invocation covers its own sample only.
    if (!mSampleIdDeclared || mSampleIdFromMask)
      return Loaded;
    Value *Id = loadSampleID();
    if (Id->getType() != mInt32Ty)
      Id = createCast(Instruction::ZExt, Id, mInt32Ty, 0, "", Before);
    Value *Bit = createBinaryOp(Instruction::Shl, mConstI32One, Id, "", Before);
    return createBinaryOp(Instruction::And, Loaded, Bit, "", Before);
  }
  case EvqShadingRate:
    return convertShadingRateInput(Loaded);
  case EvqFramebufferClock: {
    GlobalVariable *Time = getModule()->getGlobalVariable("$constRam_framebufferTime");
    if (!Time)
      return Loaded;
    LLVMOperand Words = mModuleUpdater->createAddressOperand(Time, 2, Before);
    return gatherVector(Words, 2, {}, Before);
  }
  case EvqFragSize:
    return computeFragmentSize(Loaded);
  case EvqFragInvocationCount:
    return loadInvocationCount(Ty);
  case EvqPointSize:
    if (Data.EnableFSFovPatching)
      return scalePointSizeForFoveation(Loaded, Before);
    break;
  }
  if (!Sym.has(SymbolFlag::isSpecConstant))
    return Loaded;
  Constant *Default = mSpecConstDefaults.lookup({Sym.type.specConstantId, &Sym});
  if (!Default)
    Default = Constant::getNullValue(Ty);
  return createSpecConstQuery(Sym.type.specConstantId,
                              cast<Constant>(createImplicitCast(Default, Ty, true, true)), Before);
}

/// The value of a named constant, from the start of its storage.
LoadInst *CodeGenHelper::loadNamedConstant(unsigned Number, Instruction *Before) {
  GlobalVariable *GV = getModule()->getGlobalVariable(getNamedConstantName(Number));
  assert(GV && "namedConstant doesn't exist");
  return createLoad(getNullPointerInAddressSpace(GV, GV->getAddressSpace()), "", Before);
}

/// V as an integer of Ty, before the insertion point of start-up code.
Value *CodeGenHelper::resizeAtEntry(Value *V, Type *Ty, bool IsSigned) {
  unsigned From = V->getType()->getIntegerBitWidth(), To = Ty->getScalarSizeInBits();
  if (From == To)
    return V;
  Instruction::CastOps Op = From > To  ? Instruction::Trunc
                            : IsSigned ? Instruction::SExt
                                       : Instruction::ZExt;
  return createCast(Op, V, Ty->getScalarType(), 0, "", mEntryInsertPoint);
}

//===----------------------------------------------------------------------===//
// Samples
//===----------------------------------------------------------------------===//

/// One load serves all that ask for the sample in start-up code.
Value *CodeGenHelper::loadSampleID() {
  if (!mSampleIDLoad) {
    GlobalVariable *GV =
        mSampleIDSymbol ? getModule()->getGlobalVariable(mSampleIDSymbol->name) : nullptr;
    assert(GV && "Unable to find SampleID symbol for patching Sample Position");
    mSampleIDLoad = createLoad(getNullPointerInAddressSpace(GV, getNamedAddressSpace(GV)), "",
                               mEntryInsertPoint);
  }
  return mSampleIDLoad;
}

Value *CodeGenHelper::loadSampleCount(Type *Ty) {
  Operand *Count = createRGetInfoOperand(mEntryInsertPoint);
  return resizeAtEntry(Count->getLLVMOperand()->mValues[0], Ty, true);
}

Value *CodeGenHelper::loadInvocationCount(Type *Ty) {
  if (Data.GLAPIType != 1)
    return resizeAtEntry(loadNamedConstant(FragmentInvocationCount, mEntryInsertPoint), Ty, false);
  return Data.EnableSampleShading ? loadSampleCount(Ty) : ConstantInt::get(Ty, 1);
}

Value *CodeGenHelper::computeSamplePosition(Type *Ty, const Symbol &Sym) {
  Instruction *Before = mEntryInsertPoint;
  Value *Id = resizeAtEntry(loadSampleID(), mInt32Ty, true);
  Value *Place = callIntrinsic(zgpu::Intrinsic::zgpu_rgetpos, {}, Id, Before);
  LLVMOperand Offset;
  for (unsigned I = 0; I < 2; ++I) {
    Value *V = createExtractElement(Place, I, Before);
    Offset.set(I, V->getType() == mFloat32Ty
                      ? V
                      : createCast(Instruction::FPExt, V, mFloat32Ty, 0, "", Before));
  }
  // The GPU counts from the middle of the pixel, on the screen as it is turned.
  Operand *Rotation = loadRotationMatrixConstant(
      getOrCreateNamedConstantSymbol(FragCoordRotation, makeUniformType(ST_MAT2)), true, Before);
  LLVMOperand Position =
      *generateVectorTimesMatrix(*this, createOperand(Offset, 0), Rotation, Before)
           ->getLLVMOperand();
  for (unsigned I = 0; I < 2; ++I)
    Position.mValues[I] = createBinaryOp(Instruction::FAdd, Position.mValues[I],
                                         ConstantFP::get(mFloat32Ty, 0.5), "", Before);
  if (Ty->getScalarType() == mFloat16Ty)
    Position = castOperandComponents(Position, mFloat16Ty, Instruction::FPTrunc, 0, Before);
  Position.mMap = nullptr;
  return gatherVector(Position, 2, {}, Before);
}

//===----------------------------------------------------------------------===//
// Shading rates
//===----------------------------------------------------------------------===//

/// How finely the part of the picture is drawn, where that varies.
GlobalVariable *CodeGenHelper::getFovQualityInput() {
  if (!mFovQualityInput) {
    mFovQualityInput = getOrInsertSymbolGlobal("vFovQualityRegId", true, mInt32Ty,
                                               LGT_BUILTIN_INPUT, nullptr, true);
    constexpr uint32_t FovQuality = 0x4D604; // an int, semantic 214
    mModuleUpdater->addSymbolInfo(getModule(), mFovQualityInput, 0, FovQuality, 1,
                                  LGT_BUILTIN_INPUT);
  }
  return mFovQualityInput;
}

bool CodeGenHelper::convertsShadingRates() const {
  return getTargetFeatureFlag(ChipFlag::SupportVRS) && getStageOptions().UseVRSFoveationQuality;
}

Value *CodeGenHelper::convertShadingRateInput(LoadInst *Loaded) {
  if (!convertsShadingRates())
    return Loaded;
  Value *Rate =
      mModuleUpdater->createAddressOperand(getFovQualityInput(), 1, mEntryInsertPoint).mValues[0];
  return resizeAtEntry(generateShadingRate(true, Rate, mEntryInsertPoint), Loaded->getType(),
                       false);
}

Value *CodeGenHelper::convertShadingRateOutput(Value *V) {
  if (!convertsShadingRates() ||
      !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_PRIMITIVE_SHADING_RATE))
    return V;
  Value *Rate = generateShadingRate(false, V, mExitInsertPoint);
  return Rate->getType() == V->getType()
             ? Rate
             : createCast(Instruction::Trunc, Rate, V->getType(), 0, "", mExitInsertPoint);
}

/// Between the codes of the API and those of the hardware.
Value *CodeGenHelper::generateShadingRate(bool IsInput, Value *Rate, Instruction *Before) {
  if (getTargetFeatureFlag(ChipFlag::ZF_SHADING_RATE_AS_IS))
    return Rate;
  static constexpr uint32_t Input1[] = {0, 4, 8, 0, 1, 5, 9, 0, 2, 6, 10, 11, 11, 11, 11, 11,
                                        0, 1, 2, 0, 4, 5, 6, 0, 8, 9, 10, 11, 11, 11, 11, 11};
  static constexpr uint32_t Output1[] = {0, 4, 8, 11, 1, 5, 9, 11, 2, 6, 10, 11, 11, 11, 11, 11,
                                         0, 1, 2, 11, 4, 5, 6, 11, 8, 9, 10, 11, 11, 11, 11, 11};
  static constexpr uint32_t Input2[] = {0, 4, 5, 9, 0, 1, 5, 6};
  static constexpr uint32_t Output2[] = {0,  11, 11, 11, 1,  5,  11, 11, 11, 6, 11,
                                         11, 11, 11, 11, 11, 0,  11, 11, 11, 4, 5,
                                         11, 11, 11, 9,  11, 11, 11, 11, 11, 11};
  bool IsKind1 = getTargetFeatures().getValue(ChipValue::ZV_SHADING_RATE_KIND) == 1;
  ArrayRef<uint32_t> Table = IsKind1 ? (IsInput ? makeArrayRef(Input1) : makeArrayRef(Output1))
                                     : (IsInput ? makeArrayRef(Input2) : makeArrayRef(Output2));

  auto Resize = [&](Value *V) -> Value * {
    return V->getType() == mInt32Ty ? V : createCast(Instruction::ZExt, V, mInt32Ty, 0, "", Before);
  };
  Value *Index = Resize(Rate);
  if (Data.GLAPIType == 1 && Data.EnableVKPreRotationPatching) {
    // A turned screen exchanges width and height: the other half of the table.
    Symbol *Rotation = getOrCreateNamedConstantSymbol(
        ShadingRateRotation, makeUniformType(ST_SCALAR, 0, BasicType::UInt));
    declareNamedConstantVariable(Rotation, mConstI32Zero);
    Value *Turned = createLoad(Rotation->operand->getAddress(), "", Before);
    if (Turned->getType() != mInt32Ty)
      Turned = createCast(Instruction::BitCast, Turned, mInt32Ty, 0, "", Before);
    Value *Half =
        createBinaryOp(Instruction::Shl, Turned,
                       ConstantInt::get(mInt32Ty, IsInput && !IsKind1 ? 2 : 4), "", Before);
    Index = createBinaryOp(Instruction::Add, Index, Half, "", Before);
  }
  // What lies beyond the table would be undefined.
  Index = createBinaryOp(Instruction::And, Index, ConstantInt::get(mInt32Ty, Table.size() - 1), "",
                         Before);
  return createExtractElementAt(ConstantDataVector::get(getContext(), Table), Index, Before);
}

Value *CodeGenHelper::computeFragmentSize(LoadInst *Loaded) {
  Instruction *Before = mEntryInsertPoint;
  Symbol *Sizes = findNamedConstantSymbol(FragmentSize);
  Operand *Array = declareNamedConstantArray(Sizes, 2, std::max(Data.NumViews, 1u), false, true);
  Value *Size = createLoad(extractElementAt(Array->getAddress(), 0, Before), "", Before);
  Value *Sides[2];
  for (unsigned I = 0; I < 2; ++I)
    Sides[I] = createExtractElement(Size, I, Before);

  Type *Ty = Loaded->getType()->getScalarType();
  if (convertsShadingRates()) {
    Value *Quality = resizeAtEntry(
        mModuleUpdater->createAddressOperand(getFovQualityInput(), 1, Before).mValues[0], mInt16Ty,
        false);
    unsigned Width = getTargetFeatures().getValue(ChipValue::ZV_SHADING_RATE_WIDTH);
    Value *Mask = ConstantInt::get(mInt16Ty, (1u << Width) - 1);
    Value *Logs[2];
    Logs[0] = createBinaryOp(Instruction::And, Quality, Mask, "", Before);
    Logs[1] = createBinaryOp(
        Instruction::And,
        createBinaryOp(Instruction::LShr, Quality, ConstantInt::get(mInt16Ty, Width), "", Before),
        Mask, "", Before);
    if (Width == 1)
      Logs[0] = createBinaryOp(Instruction::Add, Logs[0], Logs[1], "", Before);
    for (unsigned I = 0; I < 2; ++I) {
      Value *Factor = createBinaryOp(Instruction::Shl, mConstI16One, Logs[I], "", Before);
      Sides[I] = createBinaryOp(Instruction::Mul, resizeAtEntry(Factor, mInt32Ty, false),
                                resizeAtEntry(Sides[I], mInt32Ty, false), "", Before);
    }
    if (getTargetFeatureFlag(ChipFlag::ZF_FRAGMENT_SIZE_SWAPPED))
      std::swap(Sides[0], Sides[1]);
  }
  Value *Result = Loaded;
  for (unsigned I = 0; I < 2; ++I)
    Result = insertElementAt(Result, resizeAtEntry(Sides[I], Ty, false), I, Before);
  return Result;
}

//===----------------------------------------------------------------------===//
// Draw parameters
//===----------------------------------------------------------------------===//

Value *CodeGenHelper::patchDrawParameter(LoadInst *Loaded, unsigned Qualifier) {
  Instruction *Before = mEntryInsertPoint;
  if (Qualifier == EvqDrawID &&
      (mShaderType == ZGLC_SHADERTYPE_Task || mShaderType == ZGLC_SHADERTYPE_Mesh)) {
    GlobalVariable *GV = getModule()->getGlobalVariable("gl_DrawID");
    assert(GV && "the draw's number has a variable");
    return callIntrinsic(zgpu::Intrinsic::zgpu_get_mesh_draw_index, GV->getType(), GV, Before);
  }

  unsigned Component = Qualifier - EvqDrawID;
  mSystemValueFlags |= zgpu::StageFlag::NeedsDrawId << Component;
  GlobalVariable *GV = getModule()->getGlobalVariable("$drawParameters");
  Value *V = Loaded;
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DRAW_PARAMETERS) &&
      getStageOptions().EnablePCUnrollsMultiDraw) {
    if (!GV)
      return V;
  } else {
    assert(GV && "drawParamGV != NULL");
    V = mModuleUpdater->createAddressOperand(GV, 4, Before).mValues[Component];
  }
  if (!getStageOptions().EnablePreloadDrawParam)
    return V;
  Value *Preloaded = loadNamedConstant(DrawParameters, Before);
  Value *IsValid = createCast(Instruction::Trunc, createExtractElement(Preloaded, 3, Before),
                              mInt1Ty, 0, "", Before);
  return createSelect(IsValid, createExtractElement(Preloaded, Component, Before), V, "", Before);
}

Value *CodeGenHelper::addBaseInstance(LoadInst *Loaded, const Symbol &Sym) {
  if (getTargetFeatureFlag(ChipFlag::SupportOffsetInstanceIDInVFD) ||
      (IsVulkan && !Sym.has(SymbolFlag::isUsed)))
    return Loaded;
  GlobalVariable *GV = getModule()->getGlobalVariable(getNamedConstantName(BaseInstance));
  if (!GV) {
    Symbol *First = getOrCreateNamedConstantSymbol(BaseInstance,
                                                   makeUniformType(ST_SCALAR, 0, BasicType::UInt));
    declareScalarSymbol(0, First, true, true);
    GV = getModule()->getGlobalVariable(First->name);
    assert(GV && "Can't find named constant global variable!");
  }
  Value *First =
      createLoad(getNullPointerInAddressSpace(GV, GV->getAddressSpace()), "", mEntryInsertPoint);
  return createBinaryOp(Instruction::Add, resizeAtEntry(First, Loaded->getType(), false), Loaded,
                        "", mEntryInsertPoint);
}

//===----------------------------------------------------------------------===//
// Positions and points
//===----------------------------------------------------------------------===//

Value *CodeGenHelper::rotatePosition(Value *Position) {
  auto *Ty = cast<FixedVectorType>(Position->getType());
  if (Ty->getNumElements() < 3)
    return Position;
  BasicBlock *Current = getCurrentBlock();
  setInsertBlock(mExitInsertPoint->getParent());
  LLVMOperand Plane;
  for (unsigned I = 0; I < 2; ++I)
    Plane.set(I, createExtractElement(Position, I));
  LLVMOperand Turned = *generateMatrixTimesVector(*this, mPositionRotation, createOperand(Plane, 0))
                            ->getLLVMOperand();
  for (unsigned I = 0; I < 2; ++I)
    Position = insertElementAt(
        Position, createImplicitCast(Turned.mValues[I], Ty->getElementType(), true, true), I);
  setInsertBlock(Current);
  return Position;
}

Value *CodeGenHelper::scalePointSizeForFoveation(Value *V, Instruction *Before) {
  unsigned Views = std::max(Data.NumViews, 1u);
  Symbol *Scale =
      getOrCreateNamedConstantSymbol(PointSizeFovScale, makeUniformType(ST_SCALAR, Views));
  Operand *Array = declareNamedConstantArray(Scale, 1, Views, false, false);
  Value *Factor = createLoad(extractElementAt(Array->getAddress(), 0, Before), "", Before);
  if (Factor->getType() != V->getType())
    Factor = createCast(Instruction::FPTrunc, Factor, V->getType(), 0, "", Before);
  return createBinaryOp(Instruction::FMul, V, Factor, "", Before);
}

} // namespace zcc
