//===- CodeGenHelper.cpp - How a builder begins and ends --------------------===//
//
// A new builder has a module that says what shader it is, and a block without a
// function: what is built before the entry function exists goes there, and the block
// becomes the first one of `main`.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/CodeGenHelper.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/DebugInfoSetup.h"
#include "Frontend/Rays/RTCodeGenHelper.h"
#include "Request/CompileData.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;

namespace zcc {

// Sets up the state that building a shader rests on and takes it down in an order that LLVM
// accepts. The base class prepares types and constants first, so the constructor can already
// compare with them while it marks the module and creates records for the shader type. Operands
// and value caches live in pools of the builder, and buildStatement trims the operands after each
// statement. releaseModule empties the pools and deletes unplaced blocks before it gives the
// module away; the destructor does the block cleanup for a builder that still has its module.
BuilderTypes::BuilderTypes(LLVMContext &Context, bool BindlessSamplers)
    : mVoidTy(Type::getVoidTy(Context)), mFloat32Ty(Type::getFloatTy(Context)),
      mFloat16Ty(Type::getHalfTy(Context)), mInt1Ty(Type::getInt1Ty(Context)),
      mInt8Ty(Type::getInt8Ty(Context)), mInt16Ty(Type::getInt16Ty(Context)),
      mInt32Ty(Type::getInt32Ty(Context)), mInt64Ty(Type::getInt64Ty(Context)),
      mInt32x2Ty(FixedVectorType::get(mInt32Ty, 2)), mInt32x3Ty(FixedVectorType::get(mInt32Ty, 3)),
      mInt32x4Ty(FixedVectorType::get(mInt32Ty, 4)), mInt16x2Ty(FixedVectorType::get(mInt16Ty, 2)),
      mSamplerHandleTy(BindlessSamplers ? mInt32Ty : mInt16Ty), mAccelStructTy(mInt32x3Ty),
      mConstI32Zero(ConstantInt::get(mInt32Ty, 0)), mConstI64Zero(ConstantInt::get(mInt64Ty, 0)),
      mConstI16Zero(ConstantInt::get(mInt16Ty, 0)),
      mConstI32SignMask(ConstantInt::get(mInt32Ty, 0x80000000)),
      mConstI16SignMask(ConstantInt::get(mInt16Ty, 0x8000)),
      mConstI32One(ConstantInt::get(mInt32Ty, 1)), mConstI32Two(ConstantInt::get(mInt32Ty, 2)),
      mConstI32Three(ConstantInt::get(mInt32Ty, 3)), mConstI32Four(ConstantInt::get(mInt32Ty, 4)),
      mConstI16One(ConstantInt::get(mInt16Ty, 1)), mConstI64One(ConstantInt::get(mInt64Ty, 1)),
      mConstF32Zero(ConstantFP::get(mFloat32Ty, 0.0)),
      mConstF32NegZero(ConstantFP::getNegativeZero(mFloat32Ty)),
      mConstF16Zero(ConstantFP::get(mFloat16Ty, 0.0)),
      mConstF16NegZero(ConstantFP::getNegativeZero(mFloat16Ty)),
      mConstF32One(ConstantFP::get(mFloat32Ty, 1.0)),
      mConstF16One(ConstantFP::get(mFloat16Ty, 1.0)),
      mConstF32MinusOne(ConstantFP::get(mFloat32Ty, -1.0)),
      mConstF16MinusOne(ConstantFP::get(mFloat16Ty, -1.0)) {}

/// The emitter counts ray shaders in another order.
static unsigned getEmitterShaderType(unsigned ShaderType) {
  // Only these four are renumbered, to 9 through 12 with Intersection first; other types keep
  // their number.
  switch (ShaderType) {
  case ZGLC_SHADERTYPE_AnyHit:
    return 10;
  case ZGLC_SHADERTYPE_ClosestHit:
    return 11;
  case ZGLC_SHADERTYPE_Miss:
    return 12;
  case ZGLC_SHADERTYPE_Intersection:
    return 9;
  default:
    return ShaderType;
  }
}

CodeGenHelper::CodeGenHelper(const ShaderSetup &Setup, StringRef ModuleName)
    : BuilderTypes(Setup.Context, Setup.Data.EnableBindlessTexture),
      mIREmitter(Setup.Context, ModuleName, Setup.Triple, Setup.DataLayout),
      mShaderType(Setup.Type), Data(Setup.Data), Stage(Setup.Stage), IsVulkan(Setup.IsVulkan),
      Limits(Setup.Limits), mModuleUpdater(std::make_unique<ModuleUpdaterHelper>()) {
  assert(Stage < NumStages && "Invalid shader stage!");
  Module &M = *getModule();

  const StageOptions &Options = getStageOptions();
  // Either option is enough to allow unsafe algebra, while RelaxedMath depends on DisableFastMath
  // alone.
  mIREmitter.Policy.UnsafeAlgebra = Options.EnableUnSafeMath || Options.EnableFastMath;
  mIREmitter.Policy.RelaxedMath = !Data.DisableFastMath;
  mAltMathMode = Options.RemoveEdgeCaseCheck;
  // The pointer size is in bytes and comes from the data layout, so the layout string in Setup
  // decides it.
  mUse64BitAddressing = M.getDataLayout().getPointerSize() == 8;

  setModuleShaderStage(M, Stage);
  if (Setup.Mediump)
    M.getOrInsertNamedMetadata(zgpu::ModuleName::Mediump);
  // BuilderTypes chose i32 handles for bindless samplers and i16 otherwise. Testing the type keeps
  // the module's mark in step with the handles that the code uses.
  if (mSamplerHandleTy == mInt32Ty)
    M.getOrInsertNamedMetadata(zgpu::ModuleName::BindlessSampler);

  mModuleUpdater->initialize(&M, &Data, mShaderType, Stage, Data.GLAPIType == 1);
  // This takes the policy as it stands, so the settings above have to be made first.
  mModuleUpdater->mFloatPolicy = mIREmitter.Policy;
  if (Setup.DebugInfo)
    mDebugInfo = std::make_unique<DebugInfoSetup>(M);
  mIREmitter.EmitDebugLines = Setup.DebugInfo;

  mIREmitter.initLang(getEmitterShaderType(mShaderType));
  // This test and the one for mCSData compare ranges and so rely on the order of the ShaderType
  // values. A new type in between would fall under them.
  if (mShaderType <= ZGLC_SHADERTYPE_TessellationEval)
    M.getOrInsertNamedMetadata(zgpu::ModuleName::NeedReservePrimitiveID);

  // Only geometry shaders get this record here, so code for other types can't count on mGSData
  // being set.
  if (mShaderType == ZGLC_SHADERTYPE_Geometry) {
    mGSData = std::make_unique<GeometryRecord>();
    mBoundedEmit = Data.DisableGSExitForUAVWrites;
  }
  if (mShaderType >= ZGLC_SHADERTYPE_Compute && mShaderType <= ZGLC_SHADERTYPE_Mesh)
    mCSData = std::make_unique<ComputeRecord>();

  mMainEntryBB = mIREmitter.createDetachedBlock();
  mIREmitter.setCurrentBlock(mMainEntryBB);
}

CodeGenHelper::~CodeGenHelper() {
  // After a failed check the module may still refer to blocks outside of it, and they to each
  // other.
  if (Module *M = getModule())
    for (Function &F : *M)
      F.dropAllReferences();
  forgetDetachedBlocks();
}

// Deletes the blocks that were created but never placed in a function. Placed blocks belong to
// their function and are left alone.
void CodeGenHelper::forgetDetachedBlocks() {
  SmallVector<BasicBlock *, 16> Unplaced;
  // The handles turn null when a block is deleted elsewhere, hence cast_or_null.
  for (Value *V : DetachedBlocks)
    if (auto *Block = cast_or_null<BasicBlock>(V); Block && !Block->getParent())
      Unplaced.push_back(Block);
  // The emitter's own block isn't deleted here, but its instructions may still use blocks that
  // are.
  if (BasicBlock *Block = mIREmitter.getDetachedBlock())
    Block->dropAllReferences();
  // References of all blocks go before the first delete. If A branches to B and B were deleted
  // first, LLVM would find B still in use.
  for (BasicBlock *Block : Unplaced)
    Block->dropAllReferences();
  for (BasicBlock *Block : Unplaced)
    delete Block;
  DetachedBlocks.clear();
}

const StageOptions &CodeGenHelper::getStageOptions() const { return Data.stages[Stage]; }

// Afterwards the pointers from createOperand and createValueCache are dangling, so the front end
// must be done with them.
std::unique_ptr<Module> CodeGenHelper::releaseModule() {
  if (mDebugInfo)
    mDebugInfo->finish();
  mIREmitter.EmitDebugLines = false;
  // Unplaced blocks may use functions and globals of the module, so they must go while the module
  // is still here.
  forgetDetachedBlocks();
  Operands.clear();
  Caches.DestroyAll();
  return mIREmitter.releaseModule();
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

Operand *CodeGenHelper::createOperand(const LLVMOperand &Record, uint32_t TypeFlags, Symbol *Sym) {
  return Operands.create(Record, TypeFlags, Sym);
}

Operand *CodeGenHelper::createOperandWithWidth(const LLVMOperand &Record, int Width, bool IsInt,
                                               bool IsUint, Symbol *Sym) {
  return Operands.create(Record, Width, IsInt, IsUint, Sym);
}

Operand *CodeGenHelper::createOperandWithPrecision(const LLVMOperand &Record, bool Is16Bit,
                                                   bool IsInt, bool IsUint, Symbol *Sym) {
  // The flag chooses between half and single width only; other widths need createOperandWithWidth.
  return createOperandWithWidth(Record, Is16Bit ? E_WIDTH_HALF : E_WIDTH_SINGLE, IsInt, IsUint,
                                Sym);
}

Operand *CodeGenHelper::cloneOperand(const Operand *O) { return Operands.create(*O); }

// Operands are given up by count: with 10 before Build and 14 after it, the last four go.
// Statements may nest, since each call remembers its own OldSize.
void CodeGenHelper::buildStatement(function_ref<void()> Build) {
  const size_t OldSize = Operands.size();
  Build();
  // keep has to run before shrink, which would otherwise give up the operands that keepOperands
  // asked for.
  if (mKeepsOperands)
    Operands.keep();
  // A request counts for one statement, the first to end after it. In nested statements that is
  // the inner one.
  mKeepsOperands = false;
  Operands.shrink(OldSize);
}

OperandValueCache *CodeGenHelper::createValueCache() {
  // The pool owns the cache and destroys it in releaseModule or with the builder, so callers must
  // not delete it.
  return new (Caches.Allocate()) OperandValueCache();
}

} // namespace zcc
