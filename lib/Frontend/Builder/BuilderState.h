//===- BuilderState.h - What the IR builder remembers -----------------------===//
//
// The state of CodeGenHelper in pieces, each for one group of its operations. A front
// end reads and sets the members that it needs through the builder.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_BUILDERSTATE_H
#define ZCC_FRONTEND_BUILDER_BUILDERSTATE_H

#include "Foundation/StageRecords.h"
#include "Frontend/Builder/Operand.h"
#include "Symbols/GlslType.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/ValueHandle.h"
#include <map>
#include <optional>

namespace zcc {

struct StageSymbolTable;

/// The kinds of shader that a builder builds for.
enum ShaderType : unsigned {
  ZGLC_SHADERTYPE_Vertex = 0,
  ZGLC_SHADERTYPE_TessellationControl = 1,
  ZGLC_SHADERTYPE_TessellationEval = 2,
  ZGLC_SHADERTYPE_Geometry = 3,
  ZGLC_SHADERTYPE_Fragment = 4,
  ZGLC_SHADERTYPE_Compute = 5,
  ZGLC_SHADERTYPE_Task = 6,
  ZGLC_SHADERTYPE_Mesh = 7,
  ZGLC_SHADERTYPE_RayGeneration = 8,
  ZGLC_SHADERTYPE_AnyHit = 9,
  ZGLC_SHADERTYPE_ClosestHit = 10,
  ZGLC_SHADERTYPE_Miss = 11,
  ZGLC_SHADERTYPE_Intersection = 12,
  ZGLC_SHADERTYPE_Callable = 13,
  NumShaderTypes = 14
};

/// The most components of a vector, of a column and of a row.
constexpr unsigned ZGLC_NUM_CHANNELS = 4;

/// The category of variables that belong to a function. They have no record in the module.
constexpr unsigned FunctionCategory = 25;

/// Types and constants that operations need all the time.
struct BuilderTypes {
  explicit BuilderTypes(llvm::LLVMContext &Context, bool BindlessSamplers);

  llvm::Type *mVoidTy, *mFloat32Ty, *mFloat16Ty;
  llvm::IntegerType *mInt1Ty, *mInt8Ty, *mInt16Ty, *mInt32Ty, *mInt64Ty;
  llvm::FixedVectorType *mInt32x2Ty, *mInt32x3Ty, *mInt32x4Ty, *mInt16x2Ty;
  /// Textures and samplers: i32 when they are bindless, else i16.
  llvm::IntegerType *mSamplerHandleTy;
  llvm::Type *mAccelStructTy;               ///< <3 x i32>
  llvm::Type *mRayQueryTy = nullptr;        ///< made by the SPIR-V front end
  llvm::StructType *mVkPointerTy = nullptr; ///< null until somebody asks for it
  /// By their members, also with those of medium precision widened. To be cleared when the
  /// precision of members changes.
  mutable std::map<std::pair<const TypeList *, bool>, llvm::StructType *> mStructTypes;

  llvm::ConstantInt *mConstI32Zero, *mConstI64Zero, *mConstI16Zero;
  llvm::ConstantInt *mConstI32SignMask, *mConstI16SignMask;
  llvm::ConstantInt *mConstI32One, *mConstI32Two, *mConstI32Three, *mConstI32Four;
  llvm::ConstantInt *mConstI16One, *mConstI64One;
  llvm::Constant *mConstF32Zero, *mConstF32NegZero, *mConstF16Zero, *mConstF16NegZero;
  llvm::Constant *mConstF32One, *mConstF16One, *mConstF32MinusOne, *mConstF16MinusOne;
};

/// The function that is being built, and where structured code goes on.
struct BlockState {
  llvm::Function *mCurrentFunction = nullptr;
  llvm::BasicBlock *mCurrentExitBB = nullptr; ///< where returns go
  bool mInMainFunction = false;
  bool mHasReturned = false; ///< a return without a value was built
  /// Set outside of functions: assignments of constants to globals become initialisers.
  bool mGlobalScopeCode = true;
  Operand *mReturnValue = nullptr;
  /// What declareVariable gives a parameter that is passed by pointer.
  llvm::Argument *mCurrentArgument = nullptr;
  /// Counts the stretches of code in which a value that was loaded stays known.
  uint32_t mCodeStretch = 1;
  llvm::BasicBlock *mMainEntryBB = nullptr; ///< the first block of `main`, also before it exists

  /// New blocks are placed in front of the top one; without one at the end of the function.
  llvm::SmallVector<llvm::BasicBlock *, 32> mInsertBeforeStack;
  llvm::BasicBlock *mInsertBeforeBB = nullptr;
  struct LoopTargets {
    llvm::BasicBlock *Break, *Continue;
  };
  llvm::SmallVector<LoopTargets, 16> mLoopTargetStack;
  /// Where the open constructs of SPIR-V come together again.
  llvm::SmallVector<llvm::BasicBlock *, 32> mMergeBlockStack;
  llvm::BasicBlock *mCurrentMergeBB = nullptr;
};

/// What later stages must know of a geometry shader, and the variables that emit its vertices.
struct GeometryRecord {
  static constexpr unsigned NumStreams = 4;
  /// What the counter holds when the invocation has emitted its vertex.
  static constexpr uint32_t EmittedMark = 1000000;
  llvm::GlobalVariable *oMisc = nullptr; ///< the word that a vertex is emitted with
  llvm::GlobalVariable *emit_counter = nullptr;
  llvm::GlobalVariable *emit_flag = nullptr;   ///< only in bounded mode
  llvm::GlobalVariable *gs_fiber_id = nullptr; ///< the vertex that this invocation is for
  llvm::GlobalVariable *gs_instance_id = nullptr;
  unsigned HighestStream = 0;
  llvm::GlobalVariable *CutStatus[NumStreams] = {};
  llvm::GlobalVariable *Layer[NumStreams] = {};
  llvm::GlobalVariable *ViewportIndex[NumStreams] = {};
  llvm::Value *vMisc = nullptr;
  llvm::BasicBlock *ExitBlock = nullptr; ///< where each emission writes the outputs
  /// In bounded mode: the instructions in front of which an emission keeps the outputs.
  llvm::SmallVector<llvm::WeakTrackingVH, 4> Emissions;
  bool HasGlobals = false;
};

struct ComputeRecord {
  uint32_t workGroupSize[3] = {};
  uint32_t workGroupSizeIds[3] = {~0u, ~0u, ~0u}; ///< specialization constants that give the size
  uint32_t packFactor[3] = {1, 1, 1};
  // What start-up code has computed.
  llvm::Value *SizeValues[3] = {};
  llvm::Value *RawLocalIds[3] = {}, *LocalIds[3] = {}; ///< raw: counted across packed groups
  llvm::Value *GroupIds[3] = {};
  llvm::Value *LocalIndex = nullptr, *SubgroupInvocationID = nullptr;
};

/// Records that the linker and the back end read.
struct MetaRecords {
  zgpu::StageSummary mDXMetaInfo = {};
  zgpu::GeometryStageRecord mGSMetaInfo = {};
  zgpu::DomainStageRecord mDSMetaInfo = {};
  zgpu::HullStageRecord mHSMetaInfo = {};
  zgpu::PixelStageRecord mPSMetaInfo = {};
  zgpu::TaskStageRecord mASMetaInfo = {};
  zgpu::MeshStageRecord mMSMetaInfo = {};
  zgpu::PassedOutputRecord mMSPrimAttrEnabled = {};
  uint32_t mTessFactorReadSize = 0; ///< in bytes
  uint32_t &mSystemValueFlags = mDXMetaInfo.flags;

  std::unique_ptr<GeometryRecord> mGSData;   ///< of a geometry shader
  llvm::BasicBlock *mTESExitBlock = nullptr; ///< of a tessellation evaluation shader
  std::unique_ptr<ComputeRecord> mCSData;    ///< of compute, task and mesh shaders
  uint32_t mStreamMask = 1;
};

/// Built-in variables that operations need beside those that the shader names.
struct BuiltInState {
  Symbol *mSampleIDSymbol = nullptr, *mSampleMaskInSymbol = nullptr;
  Symbol *mSamplePositionSymbol = nullptr;
  Symbol *mFragCoordSymbol = nullptr, *mPackedFragCoordSymbol = nullptr;
  Symbol *mFragCoordUnpatchedSymbol = nullptr;
  Symbol *mViewIdSymbol = nullptr;
  Symbol *mSubgroupLocalInvocationIdSymbol = nullptr;
  Symbol *mSubgroupMaskSymbols[5] = {}; ///< eq, ge, gt, le, lt
  Operand *mFragCoordOperand = nullptr; ///< of `gl_FragCoord`, as the front end declared it
  Operand *mWorkGroupSizeOperand = nullptr;
  llvm::GlobalVariable *mHelperInvocationGV = nullptr;
  llvm::GlobalVariable *mFovQualityInput = nullptr;
  bool mFragCoordUsed = false; ///< w of `gl_FragCoord`
  bool mFragCoordUnpatchedAssigned = false;
  bool mFoveatedFragCoord = false;
  bool mSampleIdDeclared = false, mSampleIdFromMask = false;
  bool mSampleRateRequested = false; ///< the shader runs once a sample
  bool mPointSizeWritten = false, mClipDistanceWritten = false, mCullDistanceWritten = false;
  bool mLayerWritten = false, mViewportIndexWritten = false;

  Operand *mYUVMatrix = nullptr; ///< of external textures
  Symbol *mYUVControlSymbol = nullptr;
  std::vector<Symbol *> mNamedConstantSymbols; ///< by their numbers
  /// Defaults of specialization constants, by id and symbol.
  llvm::DenseMap<std::pair<uint32_t, const Symbol *>, llvm::Constant *> mSpecConstDefaults;
  llvm::StringMap<Symbol *> mUniformBlocks;
};

/// Where the members of blocks are.
struct PlacementState {
  /// The members' places in a structure, by what decides on them.
  mutable std::map<std::tuple<const TypeList *, BlockLayout, bool, uint32_t>, std::vector<uint32_t>>
      mMemberOffsets;
  std::optional<uint32_t> mNextConstRamSlot;
  /// Uniforms whose pairs of 32 bits may be read at once, and those where that can't be.
  llvm::MapVector<llvm::GlobalVariable *, bool> mVec2x32Candidates;
  llvm::DenseMap<llvm::GlobalVariable *, bool> mVec2x32Blocked;
};

/// Of task and mesh shaders.
struct MeshState {
  std::map<std::pair<llvm::Function *, uint32_t>, llvm::Value *> mSemanticValues;
  std::vector<llvm::GlobalVariable *> mMeshPayloads;
  std::vector<llvm::BasicBlock *> mMeshExitBlocks;
};

/// Barycentric coordinates, by mode, and what they change by from pixel to pixel.
struct InterpolationState {
  static constexpr unsigned NumBaryDerivatives = 9;
  llvm::WeakTrackingVH mBaryCoordinates[6];
  llvm::Value *mBaryComponents[6][2] = {};
  llvm::Value *mBaryDerivatives[2][NumBaryDerivatives] = {}; ///< without and with perspective
  llvm::AllocaInst *mMainStart = nullptr;
};

/// What a fragment shader needs that blends its own colour.
struct AdvancedBlendInfo {
  Operand *mEquationMask; ///< the driver's constant; it has the bit of the equation that is set
  Operand *mDestination;  ///< the sampler that reads the pixel
  Operand *mFragCoord, *mSampleID;
  uint32_t mEquations; ///< a bit for each one that the shader declares
};

/// Globals of subgroup built-ins that are filled when all symbols are known.
struct SubgroupGlobals {
  llvm::GlobalVariable *InvocationID = nullptr;
  llvm::GlobalVariable *Masks[5] = {}; ///< eq, ge, gt, le, lt
};

/// How the variables of the interface are copied into the shader and out of it.
struct InterfaceState {
  /// Start-up code goes before the first one, the copies of outputs before the second.
  llvm::Instruction *mEntryInsertPoint = nullptr, *mExitInsertPoint = nullptr;
  llvm::Instruction *mEntryInitPoint = nullptr; ///< where the front end wants the start-up code
  llvm::MapVector<const llvm::GlobalVariable *, uint32_t> mNamedSpaceOfGlobal;
  llvm::SmallDenseSet<uint32_t, 8> mAssignedNamedSpaces; ///< written by assignments
  Operand *mPositionRotation = nullptr;
  AdvancedBlendInfo *mAdvancedBlendInfo = nullptr;
  bool mAdvancedBlendDone = false;
  bool mScalePointSize = false;
  bool mBaryPreloaded = false;
  llvm::LoadInst *mSampleIDLoad = nullptr;
  /// The symbols of the stage before this one, when the driver has passed it in.
  const StageSymbolTable *mPreviousStage = nullptr;
};

/// Invocations that have been killed, but must run on for their neighbours.
struct KillState {
  llvm::GlobalVariable *mGlobalKill = nullptr;
  bool mHasDemote = false, mHasTerminate = false;
  bool mDiscardOutsideMain = false;
  llvm::SmallPtrSet<llvm::BasicBlock *, 4> mKillBlocks;
};

} // namespace zcc

#endif
