//===- Modes.cpp - Entry point, execution modes and capabilities -----------===//

#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/MetaInfo.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Request/CompileData.h"
#include "Request/CompilerContext.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

using namespace llvm;
using zgpu::ChipFlag;
using zgpu::getTargetFeatureFlag;

namespace zcc {

namespace {

// These are the numbers of the SPIR-V binary format and can't be changed. Their order matters as
// well: setTessellationMode turns neighbouring modes into codes by subtraction.
enum ExecutionMode : uint32_t {
  ModeInvocations = 0,
  ModeSpacingEqual = 1,
  ModeSpacingFractionalOdd = 3,
  ModeVertexOrderCw = 4,
  ModeVertexOrderCcw = 5,
  ModePixelCenterInteger = 6,
  ModeOriginUpperLeft = 7,
  ModeOriginLowerLeft = 8,
  ModeEarlyFragmentTests = 9,
  ModePointMode = 10,
  ModeXfb = 11,
  ModeDepthReplacing = 12,
  ModeDepthGreater = 14,
  ModeDepthLess = 15,
  ModeDepthUnchanged = 16,
  ModeLocalSize = 17,
  ModeInputPoints = 19,
  ModeInputLines = 20,
  ModeInputLinesAdjacency = 21,
  ModeTriangles = 22,
  ModeInputTrianglesAdjacency = 23,
  ModeQuads = 24,
  ModeIsolines = 25,
  ModeOutputVertices = 26,
  ModeOutputPoints = 27,
  ModeOutputLineStrip = 28,
  ModeOutputTriangleStrip = 29,
  ModeLocalSizeId = 38,
  ModeSubgroupUniformControlFlow = 4421,
  ModePostDepthCoverage = 4446,
  ModeDenormPreserve = 4459,
  ModeDenormFlushToZero = 4460,
  ModeSignedZeroInfNanPreserve = 4461,
  ModeRoundingModeRTE = 4462,
  ModeRoundingModeRTZ = 4463,
  ModeNonCoherentTile = 4489,
  ModeTileShadingRate = 4490,
  ModeStencilRefReplacing = 5027,
  ModeQuadDerivatives = 5088,
  ModeRequireFullQuads = 5089,
  ModeOutputLinesEXT = 5269,
  ModeOutputPrimitivesEXT = 5270,
  ModeDerivativeGroupQuads = 5289,
  ModeDerivativeGroupLinear = 5290,
  ModeOutputTrianglesEXT = 5298,
  ModeMaximallyReconverges = 6023,
  ModeFPFastMathDefault = 6028
};

// Numbers of the SPIR-V format again. Only capabilities that change something in visitCapability
// are listed.
enum Capability : uint32_t {
  CapabilityInt64 = 11,
  CapabilityGroupNonUniform = 61,
  CapabilityInt64Atomics = 12,
  CapabilityVariablePointers = 4442,
  CapabilityInt64Image = 5016,
  CapabilityDotProductInputAll = 6016,
  CapabilityFloatControls2 = 6029
};
enum : uint32_t { PhysicalStorageBuffer64 = 5348 }; // an addressing model

} // namespace

// The result is false for an opcode that sets no mode. Modes of other entry points are passed over
// as handled. That works because SPIR-V puts all entry points before the execution modes, so
// mEntryPointId is settled by then. The id of the entry point is dropped, and the handlers find
// the mode in their first word.
bool SPVCodegen::visitModeSetting(SPVWords operands, uint32_t opcode) {
  switch (opcode) {
  case OpMemoryModel:
    // The addressing model is the first operand. The memory model behind it isn't looked at.
    mHasAddresses = operands[0] == PhysicalStorageBuffer64;
    return true;
  case OpEntryPoint:
    return visitEntryPoint(operands);
  case OpExecutionMode:
    return operands[0] != mEntryPointId || visitExecutionMode(operands.drop_front());
  case OpExecutionModeId:
    return operands[0] != mEntryPointId || visitExecutionModeId(operands.drop_front());
  case OpCapability:
    return visitCapability(operands[0]);
  default:
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Entry point
//===----------------------------------------------------------------------===//

bool SPVCodegen::visitEntryPoint(SPVWords operands) {
  // The operands are the stage, the id and then the text of the name.
  const uint32_t Model = operands[0], Id = operands[1];
  const char *Name = readText(operands.drop_front(2));
  // A module may hold many entry points, even several of one name in different stages. Those that
  // don't match in both name and stage are no error and leave everything as it was.
  if (StringRef(Name) != mEntryPointName ||
      mapExecutionModelToStage(Model) != mCGHelper.getShaderType())
    return true;
  // A second match would silently replace the first, along with its stage.
  if (mEntryPointId != NoId)
    return reportError("multiple entry points match");
  if (isRayStage(Model) && !zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_HAS_LOON_FORMS))
    return reportError("This chip can't trace rays");

  mExecutionModel = Model;
  mEntryPointId = Id;
  mNames[Id] = Name;
  // A geometry shader without the Invocations mode runs once. The mode comes later in the module
  // and overwrites this.
  if (Model == ModelGeometry)
    mCGHelper.mGSMetaInfo.instances = 1;
  // The defaults depend on the stage, so mExecutionModel must be set before.
  setDefaultPrecisions();
  return true;
}

/// Kinds of symbols in mDefaultPrecision.
enum PrecisionClass { Temporaries, Inputs, Outputs, Uniforms, BuiltIns };

void SPVCodegen::setDefaultPrecisions() {
  const CompileData &Data = mCGHelper.getCompileData();
  // The 5 is the number of kinds in PrecisionClass and has to grow with it.
  auto SetAll = [&](uint32_t Precision) { std::fill_n(mDefaultPrecision, 5, Precision); };

  // The order of the tests decides. A stage that doesn't honour relaxed precision ignores all
  // options. In fragment shaders, forcing everything to medium goes before converting the outputs
  // alone.
  if (!honoursRelaxedPrecision(mExecutionModel))
    return SetAll(EvpqHigh);
  if (mExecutionModel == ModelFragment && Data.ForceMediumpPrecision) {
    mRelaxedPrecision = true;
    return SetAll(EvpqMedium);
  }
  if (mExecutionModel == ModelFragment && Data.ConvertFullpToHalfp) {
    // Only the entry of the outputs is set. The others keep what they had, and getSymbolPrecision
    // takes a zero entry as no default at all.
    mRelaxedOutputs = true;
    mDefaultPrecision[Outputs] = EvpqMedium;
    return;
  }
  auto Choose = [](bool High) { return High ? EvpqHigh : EvpqMedium; };
  mDefaultPrecision[Temporaries] = Choose(Data.ForceHighpTempVariables);
  mDefaultPrecision[Inputs] = Choose(Data.ForceHighpInput);
  mDefaultPrecision[Outputs] = Choose(Data.ForceHighpOutput);
  mDefaultPrecision[Uniforms] = Choose(Data.ForceHighpUniform);
  mDefaultPrecision[BuiltIns] = Choose(Data.ForceHighpBuiltins);
}

// No decoration at all counts as high precision, just like one that doesn't relax.
uint32_t SPVCodegen::getPrecisionOfDecoration(const DecorationInfo *Decoration) const {
  return Decoration && Decoration->has(DecoRelaxedPrecision) ? EvpqMedium : EvpqHigh;
}

/// High precision stays unless everything is relaxed; the defaults decide about the rest.
uint32_t SPVCodegen::getSymbolPrecision(uint32_t precision, uint32_t storageClass) const {
  // A high symbol gets past this line only if one of the two flags is set. With mRelaxedPrecision,
  // a high input goes on to its default, which is medium then. With neither flag, the defaults
  // touch only symbols that were relaxed to begin with.
  if (precision == EvpqHigh && !mRelaxedPrecision && !mRelaxedOutputs)
    return precision;
  // Storage classes that the switch doesn't name, such as those of functions and private
  // variables, count as temporaries.
  PrecisionClass Class = Temporaries;
  switch (storageClass) {
  case StorageClassUniformConstant:
  case StorageClassUniform:
  case StorageClassPushConstant:
  case StorageClassStorageBuffer:
    Class = Uniforms;
    break;
  case StorageClassInput:
    Class = Inputs;
    break;
  case StorageClassOutput:
    Class = Outputs;
    break;
  }
  // A zero entry leaves the precision as it came. That is how converting the outputs can spare the
  // other kinds.
  return mDefaultPrecision[Class] ? mDefaultPrecision[Class] : precision;
}

//===----------------------------------------------------------------------===//
// Execution modes
//===----------------------------------------------------------------------===//

bool SPVCodegen::visitExecutionMode(SPVWords operands) {
  // Modes that mean the same in all stages are settled in the first switch, and each of its cases
  // returns. What is left goes to the handler of the stage, which reports modes it doesn't know.
  const uint32_t Mode = operands[0];
  const SPVWords Literals = operands.drop_front();
  Module &M = *mCGHelper.getModule();

  switch (Mode) {
  case ModeXfb:
    M.getOrInsertNamedMetadata(zgpu::ModuleName::TransformFeedback);
    return true;
  case ModeSubgroupUniformControlFlow:
    mCGHelper.mShaderFlags |= ShaderFlag::HasPreservedCondition;
    return true;
  case ModeDenormPreserve: {
    if (Literals[0] != 16)
      return reportError("only 16 bit denorm preserve is supported");
    if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_HALF_DENORMALS))
      return reportError("16 bit denorm preserve not supported on current HW");
    // With the Error behaviour, linking fails if another module has a different value for this
    // flag.
    M.setModuleFlag(Module::Error, zgpu::ModuleName::Preserve16bitDenorm,
                    ConstantAsMetadata::get(mCGHelper.mConstI32One));
    // The control word belongs to the context and has to be there before the modes are read. Its
    // bit is added by an or, so that what others have set in it stays.
    auto *fpControl = static_cast<uint32_t *>(
        zgpu::getContextSlot(M.getContext(), zgpu::ContextSlot::FloatControl));
    assert(fpControl && "fpControl is Null");
    *fpControl |= 2;
    return true;
  }
  case ModeDenormFlushToZero:
    assert((Literals[0] == 16 || Literals[0] == 32) && "denormals of 16 or 32 bits");
    mCGHelper.mShaderFlags |=
        Literals[0] == 16 ? ShaderFlag::FlushHalfDenormals : ShaderFlag::FlushSingleDenormals;
    return true;
  case ModeSignedZeroInfNanPreserve:
    // The emitter and the updater each have their own setting, and both have to know, or one of
    // them could still drop the sign of a zero.
    mCGHelper.mIREmitter.Policy.StrictZero = true;
    mCGHelper.getModuleUpdater().setStrictZero(true);
    M.getOrInsertNamedMetadata("spirv_preserve_nan");
    return true;
  case ModeRoundingModeRTZ:
    return reportError("ExecutionModeRoundingModeRTZ not supported");
  case ModeNonCoherentTile:
    M.getOrInsertNamedMetadata(zgpu::ModuleName::NonCoherentMode);
    return true;
  // These are accepted and need nothing to be noted here.
  case ModeRoundingModeRTE:
  case ModeQuadDerivatives:
  case ModeRequireFullQuads:
    return true;
  case ModeMaximallyReconverges:
    M.getOrInsertNamedMetadata(zgpu::ModuleName::MaximalReconvergence);
    return true;
  }

  switch (mExecutionModel) {
  case ModelTessellationControl:
  case ModelTessellationEvaluation:
    return setTessellationMode(Mode, Literals);
  case ModelGeometry:
    return setGeometryMode(Mode, Literals);
  case ModelFragment:
    return setFragmentMode(Mode);
  // Task shaders have the modes of compute shaders. Mesh shaders have them too, but setMeshMode
  // looks for its own first.
  case ModelGLCompute:
  case ModelTaskEXT:
    return setComputeMode(Mode, Literals);
  case ModelMeshEXT:
    return setMeshMode(Mode, Literals);
  // The remaining stages accept whatever mode is left, without a report.
  default:
    return true;
  }
}

bool SPVCodegen::reportUnsupportedMode(uint32_t mode) {
  return reportLimit("Execution mode " + Twine(mode) + " not supported");
}

bool SPVCodegen::setTessellationMode(uint32_t mode, SPVWords literals) {
  switch (mode) {
  // The three spacings have the numbers 1 to 3 and are kept as 0 to 2: fractional odd is 3 - 1 =
  // 2.
  case ModeSpacingEqual:
  case 2: // fractional even
  case ModeSpacingFractionalOdd:
    mTessInfo.spacing = mode - ModeSpacingEqual;
    return true;
  // Clockwise, 4, becomes 0 and counter-clockwise, 5, becomes 1.
  case ModeVertexOrderCw:
  case ModeVertexOrderCcw:
    mTessInfo.ordering = mode - ModeVertexOrderCw;
    return true;
  case ModePointMode:
    mTessInfo.pointMode = true;
    return true;
  case ModeTriangles:
    mTessInfo.primitiveMode = TessInfo::Triangles;
    addOutputTopologyVertexCount(mCGHelper, 3);
    return true;
  // A domain of quads is still divided into triangles, hence three vertices for each primitive as
  // with ModeTriangles. Isolines give lines, which have two.
  case ModeQuads:
    mTessInfo.primitiveMode = TessInfo::Quads;
    addOutputTopologyVertexCount(mCGHelper, 3);
    return true;
  case ModeIsolines:
    mTessInfo.primitiveMode = TessInfo::Isolines;
    addOutputTopologyVertexCount(mCGHelper, 2);
    return true;
  case ModeOutputVertices:
    mTessInfo.outputVertices = literals[0];
    return true;
  default:
    return reportUnsupportedMode(mode);
  }
}

bool SPVCodegen::setGeometryMode(uint32_t mode, SPVWords literals) {
  zgpu::GeometryStageRecord &Record = mCGHelper.mGSMetaInfo;
  // The number of vertices and the code of the primitive agree except for triangles with
  // adjacency, which have 6 vertices and the code 5. So both are given. The lambdas return true to
  // let the cases return them directly.
  auto SetInput = [&](uint32_t VertexCount, uint32_t Primitive) {
    Record.inputVertices = VertexCount;
    Record.inputPrimitive = Primitive;
    return true;
  };
  // The code of an output primitive is the number of its vertices.
  auto SetOutput = [&](uint32_t Primitive) {
    Record.outputPrimitive = Primitive;
    addOutputTopologyVertexCount(mCGHelper, Primitive);
    return true;
  };
  switch (mode) {
  // This replaces the single instance that visitEntryPoint assumed.
  case ModeInvocations:
    Record.instances = literals[0];
    return true;
  case ModeInputPoints:
    return SetInput(1, 1);
  case ModeInputLines:
    return SetInput(2, 2);
  case ModeInputLinesAdjacency:
    return SetInput(4, 4);
  case ModeTriangles:
    return SetInput(3, 3);
  case ModeInputTrianglesAdjacency:
    return SetInput(6, 5);
  case ModeOutputPoints:
    return SetOutput(1);
  case ModeOutputLineStrip:
    return SetOutput(2);
  case ModeOutputTriangleStrip:
    return SetOutput(3);
  case ModeOutputVertices:
    Record.maxOutputVertices = literals[0];
    return true;
  default:
    return reportUnsupportedMode(mode);
  }
}

bool SPVCodegen::setFragmentMode(uint32_t mode) {
  switch (mode) {
  // The two modes noted here are kept as flags. The ones below about the origin, the pixel centre,
  // depth and stencil are known and accepted, but leave no trace in this class.
  case ModeEarlyFragmentTests:
    mEarlyFragmentTests = true;
    return true;
  case ModePostDepthCoverage:
    mPostDepthCoverage = true;
    return true;
  case ModePixelCenterInteger:
  case ModeOriginUpperLeft:
  case ModeOriginLowerLeft:
  case ModeDepthReplacing:
  case ModeDepthGreater:
  case ModeDepthLess:
  case ModeDepthUnchanged:
  case ModeStencilRefReplacing:
    return true;
  default:
    return reportUnsupportedMode(mode);
  }
}

bool SPVCodegen::setComputeMode(uint32_t mode, SPVWords literals) {
  switch (mode) {
  case ModeLocalSize:
    // A size of 0 in any dimension would mean a group without invocations. The sizes before it are
    // already stored when the error is reported.
    for (unsigned I = 0; I != 3; ++I) {
      if (literals[I] == 0)
        return reportError("invalid local size (0)");
      mLocalSize[I] = literals[I];
    }
    return true;
  case ModeDerivativeGroupQuads:
    return setDerivativeGroupQuads();
  case ModeDerivativeGroupLinear:
    return setDerivativeGroupLinear();
  // Only compute shaders take a rate. For task and mesh shaders, which come here too, the result
  // is false and nothing is set.
  case ModeTileShadingRate:
    return mExecutionModel == ModelGLCompute && setTileShadingRate(literals);
  default:
    return reportUnsupportedMode(mode);
  }
}

/// The work group covers a part of a tile, by steps of the rate.
bool SPVCodegen::setTileShadingRate(SPVWords literals) {
  const CompileData &Data = mCGHelper.getCompileData();
  const uint32_t Area[] = {Data.TileDispatchWorkgroupAreaX, Data.TileDispatchWorkgroupAreaY,
                           Data.TileDispatchWorkgroupAreaZ};
  // The zero test has to come before the division. An area of 64 with a rate of 2 gives a size of
  // 32; the division rounds down. This size takes the place of one set by ModeLocalSize.
  for (unsigned I = 0; I != 3; ++I) {
    if (literals[I] == 0)
      return reportError("invalid local size (0)");
    mLocalSize[I] = Area[I] / literals[I];
  }
  // The flag and the rates are set only after all three literals have passed.
  mHasTileShadingRate = true;
  setTileShadingRateX(mCGHelper, literals[0]);
  setTileShadingRateY(mCGHelper, literals[1]);
  setTileShadingRateZ(mCGHelper, literals[2]);
  return true;
}

bool SPVCodegen::setMeshMode(uint32_t mode, SPVWords literals) {
  zgpu::MeshStageRecord &Record = mCGHelper.mMSMetaInfo;
  // ModeOutputVertices and ModeOutputPoints are shared with geometry shaders, but they fill
  // another record here.
  switch (mode) {
  case ModeOutputVertices:
    Record.maxVertices = literals[0];
    return true;
  case ModeOutputPrimitivesEXT:
    Record.maxPrimitives = literals[0];
    return true;
  case ModeOutputLinesEXT:
    Record.topology = zgpu::MeshStageRecord::Lines;
    return true;
  case ModeOutputTrianglesEXT:
    Record.topology = zgpu::MeshStageRecord::Triangles;
    return true;
  case ModeOutputPoints:
    Record.topology = zgpu::MeshStageRecord::Points;
    return true;
  // Work group sizes and derivative groups are the same as in compute shaders.
  default:
    return setComputeMode(mode, literals);
  }
}

static constexpr char TwoDerivativeGroups[] =
    "invalid two Compute Shader Derivative Group Exeuction Mode";

bool SPVCodegen::setDerivativeGroupLinear() {
  // The check is made in both setters, so the conflict is found in whichever order the modes come.
  // Giving the same mode twice is no conflict.
  if (mDerivativeGroup == QuadDerivatives)
    return reportError(TwoDerivativeGroups);
  mDerivativeGroup = LinearDerivatives;
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_TILED_RASTERIZATION))
    emitDisableTiledWorkItemRasterization(mCGHelper);
  return true;
}

bool SPVCodegen::setDerivativeGroupQuads() {
  if (mDerivativeGroup == LinearDerivatives)
    return reportError(TwoDerivativeGroups);
  mDerivativeGroup = QuadDerivatives;
  NamedMDNode *Tiling =
      mCGHelper.getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::NeedsTiling);
  // The operand is added only to an empty node, so repeating the mode doesn't pile up entries.
  if (Tiling->getNumOperands() == 0)
    Tiling->addOperand(
        MDNode::get(mCGHelper.getContext(), ConstantAsMetadata::get(mCGHelper.mConstI32One)));
  return true;
}

/// The size can stand behind the mode, or be a constant.
void SPVCodegen::checkDerivativeGroup() {
  // Linear groups take four invocations in a row, so only their total counts: 5 x 2 x 2 = 20
  // passes and 3 x 2 x 1 = 6 doesn't.
  if (mDerivativeGroup == LinearDerivatives &&
      uint64_t(mLocalSize[0]) * mLocalSize[1] * mLocalSize[2] % 4)
    reportError("invalid workgroup size of compute shader linear layout");
  // Quads are two by two, so width and height must both be even, while the depth is free. A group
  // of 4 x 3 fails here although its total of 12 would do for the linear layout.
  if (mDerivativeGroup == QuadDerivatives && (mLocalSize[0] % 2 || mLocalSize[1] % 2))
    reportError("invalid workgroup size of compute shader quads layout");
}

bool SPVCodegen::visitExecutionModeId(SPVWords operands) {
  switch (operands[0]) {
  case ModeFPFastMathDefault:
    // Capabilities open a SPIR-V module, so the flag is already set if the module declares it.
    assert(capabilityFlags.floatControls2 && "Need floatControls2 capability!");
    mFPFastMathDefaultTypes.insert(operands[1]);
    // Ids are kept instead of values, because the constants come after the execution modes in a
    // module. getFloatControlsMode looks the value up when an instruction needs it.
    mFPFastMathDefaultId = operands[2];
    return true;
  case ModeLocalSizeId:
    // The first operand is the mode itself, the rest are the ids of the three sizes. They are
    // appended, so the mode can be given only once.
    mLocalSizeIds.append(operands.begin() + 1, operands.end());
    assert(mLocalSizeIds.size() == 3 && "expected size of ExecutionModeIDLocalIDList= 3");
    return true;
  default:
    assert(0 && "Not supported cases for OpExecutionModeId");
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Capabilities and float controls
//===----------------------------------------------------------------------===//

/// A lone shader needs what its module declares. Beside functions of others, what it does tells.
bool SPVCodegen::visitCapability(uint32_t capability) {
  const CompilerContext *Context = mCGHelper.getCompileData().compilerContext;
  // Without a context there is nothing to check against, and every capability is let through.
  if (Context && !Context->hasShaderCapability(capability))
    return reportError("Capability not supported! It has the number " + Twine(capability));

  Module &M = *mCGHelper.getModule();
  switch (capability) {
  case CapabilityInt64:
  case CapabilityInt64Atomics:
  case CapabilityInt64Image:
    capabilityFlags.int64 = true;
    // The module flag speaks for a whole module only. It is looked up first because a module must
    // not have two flags of one name.
    if (mIsWholeModule && !M.getModuleFlag(zgpu::ModuleName::HasI64Capability))
      M.addModuleFlag(Module::Error, zgpu::ModuleName::HasI64Capability, 1);
    return true;
  case CapabilityGroupNonUniform:
    capabilityFlags.subgroups = true;
    return true;
  case CapabilityVariablePointers:
    // A declaration alone isn't enough when the shader is compiled beside others: the scan must
    // have found that it really chooses between shared pointers.
    capabilityFlags.variablePointers = mScan.choosesSharedPointers || mIsWholeModule;
    return true;
  case CapabilityDotProductInputAll:
    capabilityFlags.dotProductInputAll = true;
    return true;
  case CapabilityFloatControls2:
    capabilityFlags.floatControls2 = true;
    M.getOrInsertNamedMetadata("spirv_float_control_2");
    return true;
  // Whatever isn't listed changes nothing here; that the context allows it was checked above.
  default:
    return true;
  }
}

/// The mode of an instruction as LLVM's fast-math flags. Notes in the emitter whether it has one.
uint32_t SPVCodegen::getFloatControlsMode(uint32_t id, bool useDefault) {
  enum : uint32_t {
    AllowContract = 0x10000,
    AllowReassoc = 0x20000,
    AllowTransform = 0x40000,
    NumericBits = 15 // no NaNs, no infinities, no signed zeros, reciprocals
  };
  FloatPolicy &Policy = mCGHelper.mIREmitter.Policy;
  const DecorationInfo *Decoration = findDecoration(id);
  uint32_t Mode;
  // An instruction's own decoration goes before the default of its type, and the two aren't
  // merged.
  if (Decoration && Decoration->FPFastMathMode != DecorationInfo::None) {
    Mode = Decoration->FPFastMathMode;
  } else if (useDefault) {
    Mode = mConstantValues.lookup(mFPFastMathDefaultId);
  } else {
    // The 0 returned here means that nothing was said about the instruction. Explicit tells it
    // from a mode that allows nothing, which is also 0.
    Policy.Explicit = false;
    return 0;
  }
  Policy.Explicit = true;
  // LLVM has the same four flags in the same order, but one bit higher, since its lowest bit is
  // reassociation. Contraction is its bit 32. A mode of 0x10003, no NaNs, no infinities and
  // contraction, becomes 6 | 32 = 38.
  const uint32_t Numeric = (Mode & NumericBits) << 1;
  // AllowTransform includes both contraction and reassociation, so 33 = 32 + 1 is set whatever
  // their own bits say.
  if (Mode & AllowTransform)
    return Numeric | 33;
  return Numeric | (Mode & AllowContract ? 32 : 0) | (Mode & AllowReassoc ? 1 : 0);
}

// The policy is shared by all that the emitter creates and stays until it is set again. So this
// has to be called before the code of each instruction it is meant for.
void SPVCodegen::applyFloatControls(uint32_t resultId, ArrayRef<uint32_t> typeIds) {
  FloatPolicy &Policy = mCGHelper.mIREmitter.Policy;
  Policy.AsWritten = isDecorated(resultId, DecoNoContraction);
  // NoContraction is the strongest: flags of 0 that count as explicit forbid every relaxation, and
  // a fast-math decoration on the same result isn't even read.
  if (Policy.AsWritten) {
    Policy.Explicit = true;
    Policy.ExplicitFlags = 0;
    return;
  }
  // One type with a default among those of the instruction is enough for the default to apply.
  const bool UseDefault =
      any_of(typeIds, [&](uint32_t Id) { return mFPFastMathDefaultTypes.count(Id); });
  // The call also sets Policy.Explicit, so both fields belong to the same instruction afterwards.
  Policy.ExplicitFlags = getFloatControlsMode(resultId, UseDefault);
}

} // namespace zcc
