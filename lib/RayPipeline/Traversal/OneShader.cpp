//===- OneShader.cpp - A whole ray pipeline as one shader ------------------===//
//
// When all hit and miss shaders have moved into the traversal, that one can move into the
// ray-generation shader. Then no ray ever waits for another shader, and nothing of a ray needs a
// place in memory: payloads become variables of `main`.
//
// A copy of the module can be an ordinary compute shader. Its groups have 8 x 8 invocations, each
// of which starts a ray.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Recovery.h"
#include "Foundation/Traces.h"
#include "Optimizer/Generic/PassRunner.h"
#include "Optimizer/Support/CallBuilder.h"
#include "RayPipeline/Calls.h"
#include "RayPipeline/Memory/Lowerings.h"
#include "RayPipeline/Traversal/Traversal.h"
#include "llvm/Linker/Linker.h"
#include "llvm/Transforms/IPO.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// The traversal moves in
//===----------------------------------------------------------------------===//

static ArrayRef<uint8_t> getInlineTraversal() {
  // The array is static, so the reference handed out stays valid after the return.
  alignas(4) static constexpr uint8_t Bitcode[] = {
#include "runtime/ray_inline.inc"
  };
  return Bitcode;
}

/// Memory that was to be on the ray's stack becomes a variable.
static void replaceRayStack(Module &M, Function &Main) {
  // The keys are the allocInRayStack calls themselves, so these calls must stay in the module
  // until the other two kinds of calls have looked up their variables.
  DenseMap<Value *, AllocaInst *> Variables;
  for (CallInst *Call : getTypedCalls(M, "allocInRayStack")) {
    // A variable goes to the start of the entry block, wherever the call stands. SROA takes only
    // allocas of the entry block apart.
    IRBuilder<> Builder(&*Main.getEntryBlock().begin());
    Type *Ty = Call->getArgOperand(2)->getType()->getPointerElementType();
    const uint64_t Bytes = cast<ConstantInt>(Call->getArgOperand(1))->getZExtValue();
    // Bytes can exceed the size of the type. With 20 bytes asked for a type of 12, divideCeil(20,
    // 16) gives an array of two vectors, 32 bytes in all.
    if (Bytes > M.getDataLayout().getTypeAllocSize(Ty)) // others expect more
      Ty = ArrayType::get(FixedVectorType::get(Builder.getInt32Ty(), 4), divideCeil(Bytes, 16));
    Variables[Call] = Builder.CreateAlloca(Ty);
  }
  // The place must be the very result of an allocInRayStack call. One that comes through a phi or
  // a select has no entry here.
  auto GetVariable = [&](Value *Place) {
    AllocaInst *Variable = Variables.lookup(Place);
    assert(Variable && "a payload's place is more than one");
    return Variable;
  };
  replaceTypedCalls(M, "getRayStackPointer", [&](CallInst &Call, IRBuilder<> &Builder) {
    return Builder.CreatePointerBitCastOrAddrSpaceCast(GetVariable(Call.getArgOperand(0)),
                                                       Call.getType());
  });
  // The search gets the variable's address through StorePLCDPointer instead of an offset in the
  // ray's stack. That function is looked up by name and must be in M by now.
  replaceCalls(M, "StorePLCDOffset", [&](CallInst &Call, IRBuilder<> &Builder) -> Value * {
    Value *Bytes =
        Builder.CreateBitCast(GetVariable(Call.getArgOperand(0)), Builder.getInt8PtrTy());
    Builder.CreateCall(M.getFunction("StorePLCDPointer"), Bytes);
    return nullptr;
  });
  // This has to be last. What still uses a place no longer matters, so an undefined value will do.
  replaceTypedCalls(M, "allocInRayStack", [&](CallInst &Call, IRBuilder<> &) -> Value * {
    return UndefValue::get(Call.getType());
  });
}

// All reasons to refuse are tested before M is touched, so false leaves the shader as it was. A
// module that names CallIndirect still leaves for other shaders and can't become one program.
bool tryInlineTraversal(RayPipeline &Pipeline, unsigned Index) {
  const CompileData &Data = Pipeline.Data;
  // Index counts in Pipeline.modules and in Data.rayShaders alike.
  RayModule &Entry = Pipeline.modules[Index];
  Module &M = *Entry.module;
  Function *Main = getOnlyFunction(M);
  if (!Data.EnableRPInlining || Data.DisableRayPipelineInlineTraversal || !Main ||
      M.getFunction("CallIndirect"))
    return false;

  // This comes before linkTraceRay, which links only what M already refers to: the functions named
  // by this bitcode must be among that. linkModules returns true when it fails.
  if (Linker::linkModules(M, readModuleFor(M, getInlineTraversal())))
    jumpToRecoveryPoint("the traversal can't be linked into a shader");
  replaceRayStack(M, *Main);
  M.getOrInsertNamedMetadata(ModuleName::ForceRayTracing);
  Pipeline.dump(M, Data.rayShaders[Index].stageKind, "itp");
  linkTraceRay(Pipeline, M, TraversalKind(Entry.subState));
  // linkTraceRay leaves the questions for shader numbers open. They become plain loads here, with
  // no record to note.
  lowerShaderIds(M);
  Pipeline.dump(M, Data.rayShaders[Index].stageKind, "ite");

  // TraceRayImpl must be there before the shaders that it calls, and they before the functions
  // that they ask.
  specializeForInlinedShaders(Pipeline, M, AddressSpace::Private);
  Pipeline.dump(M, Data.rayShaders[Index].stageKind, "sti", Entry.subState);
  // Only Main keeps its body. lowerToComputeShader depends on this, as it asks for the only
  // function of the module.
  inlineAllInto(M, Main);
  GpuPassManager PM;
  // Payloads have left the ray's stack; their addresses follow.
  PM.add(createInferAddressSpacesPass(AddressSpace::Global));
  // With all code in one function, each access to a payload's variable is in sight, so the
  // variable can fall apart into values.
  PM.add(createSROAPass());
  PM.add(createInstructionCombiningPass());
  PM.add(createCFGSimplificationPass());
  PM.add(createEarlyCSEPass());
  PM.add(createGlobalDCEPass());
  runPasses(PM, M);
  Pipeline.dump(M, Data.rayShaders[Index].stageKind, "sto");
  if (raw_ostream *OS = getTraces())
    *OS << "\n===\nDo Inlinie Traversal\n===\n";
  return true;
}

//===----------------------------------------------------------------------===//
// An ordinary compute shader
//===----------------------------------------------------------------------===//

static constexpr uint32_t GroupSize[3] = {8, 8, 1};

// The launch size is either among the constants, behind the first number of DispatchState, or in
// memory behind a pointer. Dimension 1 is number 2 of the state or the four bytes at offset 4.
static Value *createLaunchSize(RayMemory &Memory, IRBuilder<> &Builder, unsigned Dimension) {
  if (!Memory.has(RayConstant::DispatchPointer))
    return Memory.getNumber(Builder, RayConstant::DispatchState, 1 + Dimension);
  Type *Int32 = Builder.getInt32Ty();
  Value *Sizes = Memory.getAddress(Builder, RayConstant::DispatchPointer, 0, "dispatchSizePtr");
  return Builder.CreateAlignedLoad(
      Int32, Memory.getPointer(Builder, Sizes, Builder.getInt32(4 * Dimension), Int32), Align(4),
      "dispatchSize");
}

/// Starts the launch's rays. Invocations beyond its edge have none.
static void createLaunchCode(RayMemory &Memory, Function &Main) {
  Module &M = Memory.M;
  BasicBlock *Entry = &Main.getEntryBlock();
  // Splitting the block behind its allocas leaves them in the entry block, in front of the new
  // branch.
  Instruction *First =
      &*find_if_not(*Entry, [](const Instruction &I) { return isa<AllocaInst>(I); });
  IRBuilder<> Builder(First);
  // The sizes told here and the factors in the sum below must be the same, or rays would be
  // skipped or started twice. Both come from GroupSize.
  createCall(Builder, Intrinsic::opencl_reqd_work_group_size, {},
             {Builder.getInt32(GroupSize[0]), Builder.getInt32(GroupSize[1]),
              Builder.getInt32(GroupSize[2])});
  Value *Ids[3], *Sizes[3], *IsOutside = Builder.getFalse();
  for (unsigned D = 0; D != 3; ++D) {
    Value *Dimension = Builder.getInt32(D);
    Value *Group = createCall(Builder, Intrinsic::opencl_get_group_id, {}, Dimension);
    Value *Local = createCall(Builder, Intrinsic::opencl_get_local_id, {}, Dimension);
    // In dimension 0, local invocation 3 of group 2 gets 2 * 8 + 3 = 19. In dimension 2, where a
    // group has size 1, the number is that of the group.
    Ids[D] = Builder.CreateAdd(Builder.CreateMul(Group, Builder.getInt32(GroupSize[D])), Local);
    Sizes[D] = createLaunchSize(Memory, Builder, D);
    // A launch 20 wide takes three groups of 8, and invocations 20 to 23 of such a row are
    // outside. One dimension is enough to be out.
    IsOutside = Builder.CreateOr(IsOutside, Builder.CreateICmpUGE(Ids[D], Sizes[D]));
  }
  // The new block ends with a branch back to the shader's code. A return takes its place, so that
  // outside invocations do nothing more.
  Instruction *Leave = SplitBlockAndInsertIfThen(IsOutside, First, /*Unreachable=*/false);
  IRBuilder<>(Leave).CreateRetVoid();
  Leave->eraseFromParent();

  // The dimension must be a constant below 3, because it picks a value while compiling. The inner
  // function refers to the caller's array and may not outlive it.
  auto GetComponent = [](Value *(&Values)[3]) {
    return [&Values](CallInst &Call, IRBuilder<> &) -> Value * {
      auto *Dimension = dyn_cast<ConstantInt>(Call.getArgOperand(0));
      assert(Dimension && Dimension->getZExtValue() < 3 && "a launch has three dimensions");
      return Values[Dimension->getZExtValue()];
    };
  };
  // Ids and sizes are computed ahead of the split, so they dominate every place in Main where a
  // call is replaced.
  replaceCalls(M, "llvm.zgpu.rp.launchid", GetComponent(Ids));
  replaceCalls(M, "llvm.zgpu.rp.launchsize", GetComponent(Sizes));
}

// With the option off this is a success without a copy, so a caller has to look at uberModule to
// know whether there is one.
uint32_t lowerToComputeShader(RayPipeline &Pipeline, unsigned Index) {
  CompileData &Data = Pipeline.Data;
  RayModule &Entry = Pipeline.modules[Index];
  if (!Data.EnableRayPipelineComputeUberShader)
    return Result::Success;
  // All changes from here on are made to the copy. Entry.module remains a ray-generation shader.
  Entry.uberModule = CloneModule(*Entry.module);
  Module &M = *Entry.uberModule;
  Function *Main = getOnlyFunction(M);
  assert(Main && "a pipeline in one shader has more than one function");

  constexpr uint32_t ComputeLanguage[] = {7, 15, 0, 0};
  // The global must be there already and be a vector of four 32-bit numbers, since an initializer
  // must have the type of its global.
  M.getNamedGlobal(ModuleName::ShaderLang)
      ->setInitializer(ConstantDataVector::get(M.getContext(), ComputeLanguage));
  // The constants must exist before createLaunchCode and the lowerings read from them. When this
  // fails, uberModule is set already, so the result code is what counts.
  RayMemory Memory(M, Data);
  if (const uint32_t Code = Memory.createConstants(); Result::failed(Code))
    return Code;
  createLaunchCode(Memory, *Main);
  lowerStructureHandles(Memory);
  lowerShaderTableQueries(Memory);
  lowerRecordLimits(Memory);
  lowerHeapBases(Memory);
  lowerShaderRecordLoads(Memory, nullptr);
  Pipeline.dump(M, Data.rayShaders[Index].stageKind, "csClone", Entry.subState);

  GpuPassManager PM;
  PM.add(createInstructionCombiningPass());
  PM.add(createEarlyCSEPass());
  PM.add(createGlobalDCEPass());
  PM.add(createCFGSimplificationPass());
  runPasses(PM, M);
  Pipeline.dump(M, Data.rayShaders[Index].stageKind, "csLower", Entry.subState);
  return Result::Success;
}

} // namespace zcc
