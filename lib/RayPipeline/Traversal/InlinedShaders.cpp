//===- InlinedShaders.cpp - Hit and miss shaders that the traversal runs ---===//
//
// Calling another shader costs a trip through memory. A small shader that doesn't go on to others
// can as well be a part of the traversal. Its module then holds one function, which gets what it
// needs from its caller:
//
//   call void @zgpu.rp.inlined.miss.0(i8 addrspace(1)* %record, <2 x float> %attributes, i8*
//   %payload)
//
// A shader is taken when
//   1. it is a closest-hit or miss shader and traces no rays itself;
//   2. it reads hit attributes only as the pair of floats at their start, which all triangles have;
//   3. it has up to 64 blocks and 4000 instructions, unless the request says that size doesn't
//   count;
//   4. it calls nothing but intrinsics and questions about its ray, and reads no global variable;
//   5. fewer than 16 of its kind have been taken.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/RayStages.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/Traces.h"
#include "Frontend/Rays/StageCalls.h"
#include "Optimizer/Support/CallBuilder.h"
#include "RayPipeline/Calls.h"
#include "RayPipeline/Memory/Lowerings.h"
#include "RayPipeline/States/StateFunctions.h"
#include "RayPipeline/Traversal/Traversal.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Linker/Linker.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// Which shaders can move
//===----------------------------------------------------------------------===//

static constexpr unsigned MostBlocks = 64, MostInstructions = 4000, MostOfAKind = 16;

static bool isPairOfFloats(const Type *Ty) {
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  return Vector && Vector->getNumElements() == 2 && Vector->getElementType()->isFloatTy();
}

static bool isZero(const Value *V) {
  auto *Known = dyn_cast<Constant>(V);
  return Known && Known->isNullValue();
}

/// Calls that the traversal can answer.
static bool isAllowedCall(const CallInst &Call) {
  const Function *Callee = Call.getCalledFunction();
  if (!Callee)
    return false;
  if (Callee->isIntrinsic() || getIntrinsicID(&Call))
    return true;
  static constexpr StringRef Questions[] = {
      "getInstID",        "getPrimID",          "getRayTMax",    "getRayTMin",     "getGeomIdx",
      "getHitKind",       "getInRayFlags",      "getRPConstant", "getWorldRayDir", "getWorldRayOri",
      "getInstCustomIdx", "loadAccelStructPtr", "getRayLane"};
  const StringRef Name = Callee->getName();
  if (Name.startswith("loadHitAttr"))
    return isPairOfFloats(Call.getType()) && isZero(Call.getArgOperand(0));
  return is_contained(Questions, Name) || Name.startswith("getRayPipelinePointer") ||
         Name.startswith("LoadSRB");
}

static bool readsGlobal(const Function &F) {
  SmallVector<const Value *, 16> Worklist;
  for (const Instruction &I : instructions(F))
    for (const Value *Operand : I.operands())
      if (isa<Constant>(Operand) && !isa<Function>(Operand))
        Worklist.push_back(Operand);
  while (!Worklist.empty()) {
    const Value *V = Worklist.pop_back_val();
    if (isa<GlobalVariable>(V))
      return true;
    if (auto *Expression = dyn_cast<ConstantExpr>(V))
      append_range(Worklist, Expression->operand_values());
  }
  return false;
}

static bool canInline(const CompileData &Data, Module &M) {
  const Function *Main = getOnlyFunction(M);
  if (!Main || (!Data.IgnoreRayPipelineInlineMetrics &&
                (Main->size() > MostBlocks || Main->getInstructionCount() > MostInstructions)))
    return false;
  for (const Instruction &I : instructions(Main))
    if (auto *Call = dyn_cast<CallInst>(&I))
      if (!isAllowedCall(*Call) && !(isCallOf(I, "allocInRayStack") && I.use_empty()))
        return false;
  return !readsGlobal(*Main);
}

bool tryInlineShader(RayPipeline &Pipeline, unsigned Index) {
  RayModule &Entry = Pipeline.modules[Index];
  RayPipelineShaderRecord &Shader = Pipeline.Data.rayShaders[Index];
  const uint32_t Kind = Shader.stageKind;
  if (!Pipeline.Data.EnableRPInlining || (Kind != RayStage::ClosestHit && Kind != RayStage::Miss) ||
      !canInline(Pipeline.Data, *Entry.module))
    return false;
  const uint32_t Number =
      count_if(Pipeline.inlinedShaders, [&](const InlinedShader &S) { return S.kind == Kind; });
  if (Number == MostOfAKind)
    return false;

  if (raw_ostream *OS = getTraces())
    *OS << "\n===\nDo Inlinie Shader\n===\n";
  Module &M = *Entry.module;
  replaceTypedCalls(M, "allocInRayStack", [](CallInst &, IRBuilder<> &) { return nullptr; });
  const StringRef List =
      Kind == RayStage::Miss ? ModuleName::InlinedMiss : ModuleName::InlinedClosestHit;
  getOnlyFunction(M)->setName(List + "." + Twine(Number));
  Pipeline.inlinedShaders.push_back({std::move(Entry.module), Kind, Number});
  Shader.shaderId = RayPipelineShaderRecord::InlinedId | Number;
  return true;
}

//===----------------------------------------------------------------------===//
// Into the traversal
//===----------------------------------------------------------------------===//

/// What the shader asked the pipeline for becomes a parameter. RecordBytes is a call that gives the
/// length of its record, if somebody wants to know.
static Function *addParameters(Module &M, const char *RecordBytes, unsigned PayloadSpace) {
  Function *Old = getOnlyFunction(M);
  LLVMContext &Context = M.getContext();
  Type *Bytes = Type::getInt8PtrTy(Context, AddressSpace::Global);
  Type *Parameters[] = {Bytes, FixedVectorType::get(Type::getFloatTy(Context), 2),
                        Type::getInt8PtrTy(Context, PayloadSpace)};
  Function *New = Function::Create(FunctionType::get(Type::getVoidTy(Context), Parameters, false),
                                   GlobalValue::ExternalLinkage, "", M);
  New->getBasicBlockList().splice(New->end(), Old->getBasicBlockList());
  New->takeName(Old);
  Old->eraseFromParent();
  New->addFnAttr(Attribute::AlwaysInline);

  Argument *Record = New->getArg(0), *Attributes = New->getArg(1), *Payload = New->getArg(2);
  replaceTypedCalls(M, "LoadSRB", [&](CallInst &Call, IRBuilder<> &Builder) {
    Value *Bytes =
        RecordBytes ? callRayFunction(Builder, RecordBytes, Builder.getInt32Ty(), {}) : nullptr;
    return loadFromShaderRecord(Builder, Record, Bytes, Call.getArgOperand(0), Call.getType());
  });
  replaceTypedCalls(M, "loadHitAttr", [&](CallInst &, IRBuilder<> &) { return Attributes; });
  replaceTypedCalls(M, "getRayPipelinePointer", [&](CallInst &Call, IRBuilder<> &Builder) {
    return Builder.CreatePointerBitCastOrAddrSpaceCast(Payload, Call.getType());
  });
  return New;
}

/// Leaves only what belongs to the function itself.
static void dropModuleRecords(Module &M) {
  while (!M.named_metadata_empty())
    M.eraseNamedMetadata(&*M.named_metadata_begin());
  for (GlobalVariable &G : make_early_inc_range(M.globals())) {
    G.removeDeadConstantUsers();
    G.eraseFromParent();
  }
}

/// What the driver must know of all that a program does.
static void mergeModuleRecords(Module &To, Module &From) {
  if (From.getModuleFlag(ModuleName::HasI64Capability) &&
      !To.getModuleFlag(ModuleName::HasI64Capability))
    To.addModuleFlag(Module::Error, ModuleName::HasI64Capability, 1);
  for (StringRef List :
       {ModuleName::ForceRayTracing, ModuleName::HasCoherentBuffer,
        ModuleName::EnableSharedConstant, ModuleName::HasDynamicOffsetUbo, ModuleName::HasAtomic,
        ModuleName::HasPhyssboread, ModuleName::HasPhyssbowrite, ModuleName::HasPhyasharpread,
        ModuleName::HasPhySsboEmulationRead, ModuleName::HasPhySsboEmulationWrite,
        ModuleName::ReadsZerosOutside})
    if (From.getNamedMetadata(List))
      To.getOrInsertNamedMetadata(List);
  if (NamedMDNode *Resources = From.getNamedMetadata(ModuleName::ResourceBindlessInfo)) {
    NamedMDNode *All = To.getOrInsertNamedMetadata(ModuleName::ResourceBindlessInfo);
    for (MDNode *Resource : Resources->operands())
      if (!is_contained(All->operands(), Resource))
        All->addOperand(Resource);
  }
  // Buffers that overlap nothing in one shader may overlap those of the other.
  if (NamedMDNode *Buffers = To.getNamedMetadata(ModuleName::UnaliasedBuffers))
    To.eraseNamedMetadata(Buffers);
  // Whether buffers have slots or descriptors is the same for all shaders of a request. The search
  // says with each access what it means.
  for (StringRef List : {ModuleName::BindlessCb, ModuleName::BindlessUav})
    if (NamedMDNode *Marker = To.getNamedMetadata(List); Marker && !From.getNamedMetadata(List))
      To.eraseNamedMetadata(Marker);
  GlobalVariable *Own = findDXMetaInfo(To);
  if (!Own)
    return;
  StageSummary Info = readDXMetaInfoGlobal(Own);
  const StageSummary Other = readDXMetaInfoGlobal(findDXMetaInfo(From));
  Info.uniformBlocks |= Other.uniformBlocks;
  Info.flags |= Other.flags;
  Info.moreFlags |= Other.moreFlags;
  for (unsigned I = 0; I != 2; ++I) {
    Info.imagesRead[I] |= Other.imagesRead[I];
    Info.imagesWritten[I] |= Other.imagesWritten[I];
    Info.imagesWithoutFormat[I] |= Other.imagesWithoutFormat[I];
  }
  Info.numUsedSamplers = std::max(Info.numUsedSamplers, Other.numUsedSamplers);
  writeDXMetaInfoGlobal(*Own, Info);
}

/// Runs the shader that the low bits of Id name, in front of Call.
static void callShaders(CallInst *Call, Value *Id, ArrayRef<Function *> Shaders,
                        ArrayRef<Value *> Arguments) {
  if (Shaders.size() == 1) {
    IRBuilder<>(Call).CreateCall(Shaders[0], Arguments);
    return;
  }
  if (Shaders.empty())
    return;
  BasicBlock *Head = Call->getParent();
  BasicBlock *Tail = SplitBlock(Head, Call);
  Head->getTerminator()->eraseFromParent();
  IRBuilder<> Builder(Head);
  SwitchInst *Switch =
      Builder.CreateSwitch(Builder.CreateAnd(Id, MostOfAKind - 1), Tail, Shaders.size());
  for (unsigned I = 0; I != Shaders.size(); ++I) {
    BasicBlock *Case = BasicBlock::Create(Head->getContext(), "", Head->getParent(), Tail);
    Builder.SetInsertPoint(Case);
    Builder.CreateCall(Shaders[I], Arguments);
    Builder.CreateBr(Tail);
    Switch->addCase(Builder.getInt32(I), Case);
  }
}

void specializeForInlinedShaders(RayPipeline &Pipeline, Module &M, unsigned PayloadSpace) {
  SmallVector<Function *, 4> ClosestHits, Misses;
  for (const InlinedShader &Shader : Pipeline.inlinedShaders) {
    std::unique_ptr<Module> Copy = CloneModule(*Shader.module);
    const char *RecordBytes = !isUntrustedPipeline(Pipeline.Data) ? nullptr
                              : Shader.kind == RayStage::Miss     ? MissRecordBytes
                                                                  : HitRecordBytes;
    const std::string Name = addParameters(*Copy, RecordBytes, PayloadSpace)->getName().str();
    mergeModuleRecords(M, *Copy);
    dropModuleRecords(*Copy);
    Copy->setDataLayout(M.getDataLayout());
    Copy->setTargetTriple(M.getTargetTriple());
    const bool Failed = Linker::linkModules(M, std::move(Copy));
    assert(!Failed && "an inlined shader can't be linked");
    (void)Failed;
    (Shader.kind == RayStage::Miss ? Misses : ClosestHits).push_back(M.getFunction(Name));
  }

  replaceCalls(M, "isInlinedSubstate", [&](CallInst &Call, IRBuilder<> &Builder) -> Value * {
    auto *Kind = dyn_cast<ConstantInt>(Call.getArgOperand(1));
    const bool IsMiss = Kind && Kind->equalsInt(RayStage::Miss);
    if (!Kind || (IsMiss ? Misses : ClosestHits).empty())
      return Builder.getFalse();
    return Builder.CreateICmpUGE(Call.getArgOperand(0),
                                 Builder.getInt32(RayPipelineShaderRecord::InlinedId));
  });

  // Both get the place of the record in its table.
  auto Replace = [&](StringRef Name, unsigned Table, ArrayRef<Function *> Shaders) {
    replaceCalls(M, Name, [&](CallInst &Call, IRBuilder<> &Builder) -> Value * {
      const bool IsHit = Call.arg_size() > 3;
      Value *Base = createCall(Builder, Table, {}, {});
      Value *At =
          Builder.CreateAdd(Base, Builder.CreateZExt(Call.getArgOperand(1), Builder.getInt64Ty()));
      Value *Record =
          Builder.CreateIntToPtr(At, Builder.getInt8PtrTy(AddressSpace::Global), "record");
      Value *NoAttributes = Constant::getNullValue(FixedVectorType::get(Builder.getFloatTy(), 2));
      Value *Payload = Call.getArgOperand(IsHit ? 3 : 2);
      if (PayloadSpace == AddressSpace::Global)
        Payload = getStackPointer(
            Builder,
            callRayFunction(Builder, "getPLCDOffset", Builder.getInt32Ty(), Builder.getTrue()),
            Builder.getInt8Ty());
      callShaders(&Call, Call.getArgOperand(0), Shaders,
                  {Record, IsHit ? Call.getArgOperand(2) : NoAttributes, Payload});
      return Builder.getInt32(0);
    });
  };
  Replace("processInlinedMiss", Intrinsic::zgpu_get_rt_stbl_baseaddr_miss, Misses);
  Replace("processInlinedClosestHitOpaqueTri", Intrinsic::zgpu_get_rt_stbl_baseaddr_hit,
          ClosestHits);
}

} // namespace zcc
