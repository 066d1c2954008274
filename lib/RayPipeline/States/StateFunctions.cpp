/*
 * Turns one ray shader into several functions, each running from the start or from a wait up to
 * the next wait, and builds the search module that rays are handed to. For a shader, everything is
 * first inlined into main and the runtime is linked, because the cut only looks for waiting calls
 * in main itself. The cut then saves live values in the RayFrame, ends each piece at its wait and
 * copies main once per state. Shaders and search end in the same finishing step, which lists the
 * states in metadata, cleans up and writes the pipeline record.
 */
#include "RayPipeline/States/StateFunctions.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/RayPipelineRecord.h"
#include "Foundation/RayStages.h"
#include "Frontend/Rays/StageCalls.h"
#include "Optimizer/Generic/PassRunner.h"
#include "RayPipeline/Calls.h"
#include "RayPipeline/Memory/Lowerings.h"
#include "RayPipeline/States/LiveValues.h"
#include "RayPipeline/Traversal/Traversal.h"
#include "Request/CompilerContext.h"
#include "Symbols/ShaderMetaInfo.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/IPO.h"
#include "llvm/Transforms/InstCombine/InstCombine.h"
#include "llvm/Transforms/Scalar.h"
#include "llvm/Transforms/Scalar/GVN.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/FunctionComparator.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/UnifyFunctionExitNodes.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

//===----------------------------------------------------------------------===//
// Cutting
//===----------------------------------------------------------------------===//

static SmallVector<RayWait, 4> splitAtWaits(Function &Main) {
  // The calls are collected before any block is split, since splitting changes the instruction
  // list that the loop walks. Afterwards each call is the last instruction before its block's
  // branch, which leaveState relies on.
  static constexpr StringRef Names[] = {"TraceRay", "CallIndirect", "scheduleAHit"};
  SmallVector<RayWait, 4> Waits;
  for (Instruction &I : instructions(Main)) {
    auto *Call = dyn_cast<CallInst>(&I);
    const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
    if (Callee && is_contained(Names, Callee->getName()))
      Waits.push_back({Call, nullptr});
  }
  // With two waits in one block, going backwards moves the code behind the second only once.
  for (RayWait &Wait : reverse(Waits)) // each split moves the rest of its block
    Wait.After = SplitBlock(Wait.Call->getParent(), Wait.Call->getNextNode());
  return Waits;
}

/// The state ends where its shader waits.
static void leaveState(RayWait &Wait, Value *FirstState, unsigned Next) {
  // Next counts states within this shader. FirstState is added at run time, because the shader's
  // base number is known only then.
  IRBuilder<> Builder(Wait.Call);
  Type *Void = Builder.getVoidTy();
  // The number stays a placeholder call, since equal states are found only after all copies exist.
  // mergeEqualStates replaces it by the final number.
  Value *Number =
      callRayFunction(Builder, "dummyStateId", Builder.getInt32Ty(), Builder.getInt32(Next));
  callRayFunction(Builder, "setNextState", Void, Builder.CreateAdd(FirstState, Number));
  const StringRef Callee = Wait.Call->getCalledFunction()->getName();
  // A callable is scheduled by its number alone. The other two pass a ray along: TraceRay goes to
  // the fixed traversal state, while scheduleAHit names its target in its first argument.
  if (Callee == "CallIndirect") {
    callRayFunction(Builder, "scheduleCallable", Void, Wait.Call->getArgOperand(0));
  } else {
    constexpr uint32_t TraversalState = 1;
    Value *Ray = callRayFunction(Builder, "dummyRayId", Builder.getInt32Ty(), {});
    callRayFunction(Builder, "scheduleShader", Void,
                    {Ray, Callee == "TraceRay" ? Builder.getInt32(TraversalState)
                                               : Wait.Call->getArgOperand(0)});
  }
  // The old terminator is the branch to Wait.After that the split made. Once it is gone, that code
  // is reached only through the switch that cutIntoStates builds.
  Builder.SetInsertPoint(Wait.Call->getParent()->getTerminator());
  Builder.CreateRetVoid();
  Wait.Call->getParent()->getTerminator()->eraseFromParent();
  Wait.Call->eraseFromParent();
}

/// Code that goes on in the same way behind two waits is needed once.
static void mergeEqualStates(SmallVectorImpl<Function *> &States) {
  // Numbers maps each old state number to its place in Different. If state 2 of 0 to 3 equals
  // state 1, Numbers is {0, 1, 1, 2}, and a placeholder for 3 becomes 2. Placeholders still hold
  // old numbers during the comparison, so two states that differ just in which state comes next
  // stay apart, even if those next states are merged.
  Module &M = *States.front()->getParent();
  GlobalNumberState Globals;
  SmallVector<Function *, 4> Different;
  SmallVector<unsigned, 4> Numbers;
  for (Function *F : States) {
    const auto Known = find_if(Different, [&](Function *Other) {
      return Other != Different.front() && // which also begins the shader
             FunctionComparator(F, Other, &Globals).compare() == 0;
    });
    // Without a match this is the size of Different, which is the index F gets when it is appended
    // below.
    Numbers.push_back(Known - Different.begin());
    if (Known == Different.end())
      Different.push_back(F);
    else
      F->eraseFromParent();
  }
  replaceCalls(M, "dummyStateId", [&](CallInst &Call, IRBuilder<> &Builder) {
    return Builder.getInt32(Numbers[cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue()]);
  });
  States.assign(Different.begin(), Different.end());
}

/// Whether the states together are many times the shader. Behind conditional traces, or in a loop,
/// each has a copy of the rest.
static bool hasManyCopies(const Function &Main, ArrayRef<RayWait> Waits) {
  // Sizes are counted in instructions. A shader of 100 may have up to 800 in the pieces behind its
  // waits; 801 makes them share one state. The piece from the entry to the first waits is not
  // counted, and without waits the answer is false.
  constexpr size_t MostCopies = 8;
  SmallPtrSet<const BasicBlock *, 32> Ends;
  for (const RayWait &Wait : Waits)
    Ends.insert(Wait.Call->getParent());
  DenseMap<const BasicBlock *, size_t> Sizes;
  size_t Whole = 0, Copied = 0;
  for (const BasicBlock &Block : Main)
    Whole += Sizes[&Block] = Block.size();
  for (const RayWait &Wait : Waits) {
    // Seen is new for each wait, so a block reached from three waits is counted three times, just
    // as it would be copied three times.
    SmallPtrSet<const BasicBlock *, 32> Seen = {Wait.After};
    SmallVector<const BasicBlock *, 32> Worklist = {Wait.After};
    while (!Worklist.empty()) {
      const BasicBlock *Block = Worklist.pop_back_val();
      Copied += Sizes[Block];
      // A block with a wait counts, but the walk does not go past it, because the state ends
      // there. In a loop this also stops the walk when it comes round to the wait.
      if (!Ends.contains(Block))
        for (const BasicBlock *Next : successors(Block))
          if (Seen.insert(Next).second)
            Worklist.push_back(Next);
    }
    if (Copied > MostCopies * Whole)
      return true;
  }
  return false;
}

/// One state for all rays that wait. Each has the number of its place on its stack.
static BasicBlock *shareState(Function &Main, ArrayRef<RayWait> Waits, RayFrame &Frame) {
  // Each wait stores its index in a frame slot before it leaves, and the new block loads the slot
  // and jumps to the code behind that wait. This has to happen while the calls still exist, as the
  // stores are placed in front of them.
  BasicBlock *Resume = BasicBlock::Create(Main.getContext(), "resume", &Main);
  IRBuilder<> Builder(Resume);
  Type *Number = Builder.getInt32Ty();
  const uint32_t Place = Frame.allocate(sizeof(uint32_t), *Resume);
  Value *At = Builder.CreateAlignedLoad(Number, getFramePointer(Builder, Place, Number), Align(4));
  // Wait 0 is the default and gets no case of its own. With three waits the cases are 1 and 2, and
  // a stored 0 goes to the first After.
  SwitchInst *Choice = Builder.CreateSwitch(At, Waits.front().After, Waits.size());
  for (unsigned I = 0; I != Waits.size(); ++I) {
    if (I)
      Choice->addCase(Builder.getInt32(I), Waits[I].After);
    IRBuilder<> Before(Waits[I].Call);
    Before.CreateAlignedStore(Before.getInt32(I), getFramePointer(Before, Place, Number), Align(4));
  }
  return Resume;
}

/// Copies what Main reaches from its entry, where all conditions are known.
static Function *copyReachable(Function &Main, const Twine &Name) {
  Function *F = Function::Create(Main.getFunctionType(), Main.getLinkage(), Main.getAddressSpace(),
                                 Name, Main.getParent());
  F->copyAttributesFrom(&Main);
  // The map starts without arguments, so Main must not have parameters.
  ValueToValueMapTy Map;
  SmallVector<ReturnInst *, 8> Returns;
  // Constant conditions are folded during cloning. With a constant in the entry's switch, only the
  // blocks of the chosen state are copied.
  CloneAndPruneFunctionInto(F, &Main, Map, /*ModuleLevelChanges=*/false, Returns);
  return F;
}

// State 0 is the shader's beginning and state I + 1 the code behind wait I, or state 1 is the code
// behind all waits if they share it. A shader without waits gives the single state 0. The result
// is in the order of the final numbers, after equal states have been merged.
SmallVector<Function *, 4> cutIntoStates(Function &Main, uint32_t Kind, RayFrame &Frame) {
  // A wait in dead code would otherwise get a state and frame space.
  removeUnreachableBlocks(Main);
  SmallVector<RayWait, 4> Waits = splitAtWaits(Main);
  LLVMContext &Context = Main.getContext();
  Type *Int32 = Type::getInt32Ty(Context);

  Value *FirstState = nullptr;
  if (!Waits.empty()) {
    Frame.setWaits();
    // Other shaders change what the ray's record says of this one.
    IRBuilder<> Builder(&*Main.getEntryBlock().getFirstInsertionPt());
    // Asked for once at the entry, so later states have to get the number from the frame like
    // other live values.
    FirstState = callRayFunction(Builder, "getBaseShaderID", Int32, Builder.getInt32(Kind));
    moveVariablesToFrame(Main, Waits, Frame);
  }
  // The next state's number is needed in front of each wait.
  SmallVector<Instruction *, 4> Uses;
  // The freeze is a use of FirstState right at the wait. It must exist before findLiveValues runs,
  // or the number would not count as live across an earlier wait.
  for (RayWait &Wait : Waits)
    Uses.push_back(cast<Instruction>(IRBuilder<>(Wait.Call).CreateFreeze(FirstState)));
  // Must be decided while the calls and the branches behind them are still in place, since
  // leaveState removes both.
  const bool IsShared = hasManyCopies(Main, Waits);
  findLiveValues(Main, Waits);
  ValueKeeper Values(Frame);
  for (RayWait &Wait : Waits)
    Values.keep(Wait);

  // All states in one function, which begins with the choice.
  BasicBlock *First = &Main.getEntryBlock();
  // The new block becomes the entry. Allocas move into it because First is reached only in state
  // 0, while other states may use the same variables.
  BasicBlock *Choice = BasicBlock::Create(Context, "", &Main, First);
  for (Instruction &I : make_early_inc_range(*First))
    if (isa<AllocaInst>(I))
      I.moveBefore(*Choice, Choice->end());
  IRBuilder<> Builder(Choice);
  SwitchInst *State = Builder.CreateSwitch(UndefValue::get(Int32), First, Waits.size());
  if (IsShared)
    State->addCase(Builder.getInt32(1), shareState(Main, Waits, Frame));
  for (unsigned I = 0; I != Waits.size(); ++I) {
    leaveState(Waits[I], Uses[I], IsShared ? 1 : I + 1);
    if (!IsShared)
      State->addCase(Builder.getInt32(I + 1), Waits[I].After);
  }
  // Runs when the switch already leads to the code behind the waits, and before copying, so that
  // its changes are in each state.
  Values.fixUses();

  SmallVector<Function *, 4> States;
  // The default adds one to the cases: two waits give cases 1 and 2 and the functions ss_0, ss_1
  // and ss_2. Names are given before merging, so the remaining ones can have gaps.
  for (unsigned I = 0; I <= State->getNumCases(); ++I) {
    State->setCondition(Builder.getInt32(I));
    States.push_back(copyReachable(Main, Main.getName() + ".ss_" + Twine(I)));
  }
  Main.eraseFromParent();
  mergeEqualStates(States);
  return States;
}

//===----------------------------------------------------------------------===//
// A shader's way
//===----------------------------------------------------------------------===//

/// Functions that are called when the shader has been cut.
static SmallVector<std::string, 8> declareRuntime(Module &M) {
  // Names are returned instead of pointers, because linking may replace a declaration by its
  // definition. buildStateFunctions looks the functions up again afterwards.
  LLVMContext &Context = M.getContext();
  Type *Void = Type::getVoidTy(Context), *Int32 = Type::getInt32Ty(Context);
  Type *Int1 = Type::getInt1Ty(Context);
  SmallVector<std::string, 8> Names;
  for (const Function *F : {declareRayFunction(M, "getBaseShaderID", Int32, Int32),
                            declareRayFunction(M, "setNextState", Void, Int32),
                            declareRayFunction(M, "scheduleCallable", Void, Int32),
                            declareRayFunction(M, "scheduleShader", Void, {Int32, Int32}),
                            declareRayFunction(M, "startRay", Int32, Int32),
                            declareRayFunction(M, "findRay", Int32, Int32),
                            declareRayFunction(M, "findFrame", Int32, {}),
                            declareRayFunction(M, "noteRecord", Void, Int32),
                            declareRayFunction(M, "pushFrame", Void, Int1)})
    Names.push_back(F->getName().str());
  return Names;
}

/// Gives the module all functions that it calls.
static void linkRuntime(RayPipeline &Pipeline, RayMemory &Memory, TraversalKind Kind,
                        bool IsSearch) {
  Module &M = Memory.M;
  linkTraceRay(Pipeline, M, Kind);
  lowerShaderIds(M, [](IRBuilder<> &Builder, Value *Index) {
    callRayFunction(Builder, "noteRecord", Builder.getVoidTy(), Index);
  });
  if (IsSearch)
    Pipeline.dump(M, RayStage::Traversal, "exp", Kind);
  specializeForInlinedShaders(Pipeline, M, AddressSpace::Global);
  // These shaders ask for their ray as all others do.
  if (!Pipeline.inlinedShaders.empty())
    linkTraceRay(Pipeline, M, Kind);
  // These lowerings follow both links, so they also reach the code that linking and specializing
  // brought in.
  lowerStructureHandles(Memory);
  lowerShaderTableQueries(Memory);
  lowerRecordLimits(Memory);
  lowerHeapBases(Memory);
}

static void runCleanup(Module &M) {
  GpuPassManager PM;
  // Variables that have moved to the ray's stack; their addresses follow.
  PM.add(createInferAddressSpacesPass(AddressSpace::Private));
  PM.add(createCFGSimplificationPass());
  PM.add(createSROAPass());
  PM.add(createInstructionCombiningPass());
  PM.add(createEarlyCSEPass());
  PM.add(createGVNPass());
  PM.add(createCFGSimplificationPass());
  // A shared resume block can jump into one loop behind several waits, which gives the loop more
  // than one entry. This pass gives such loops a single header again.
  PM.add(createFixIrreduciblePass());
  PM.add(createUnifyFunctionExitNodesPass());
  PM.add(createGlobalDCEPass());
  runPasses(PM, M);
}

static void finishModule(RayPipeline &Pipeline, RayMemory &Memory, ArrayRef<Function *> States,
                         uint32_t Kind, uint32_t SubState, const RayFrame &Frame) {
  Module &M = Memory.M;
  // The list has the states in order, so a state's position matches the number that its waiting
  // shader adds to the base.
  NamedMDNode *List = M.getOrInsertNamedMetadata(ModuleName::SubstateList);
  for (Function *F : States) {
    setIRAttribute(*F, IRAttribute::_state_function_);
    List->addOperand(MDNode::get(M.getContext(), ConstantAsMetadata::get(F)));
  }
  finishStates(Memory, States, Kind, Frame);
  if (Kind == RayStage::Traversal)
    Pipeline.dump(M, Kind, "tt", SubState);
  runCleanup(M);

  // The record is read back and changed rather than built anew, which keeps fields set earlier,
  // such as skippedGeometry from buildTraversal.
  RayPipelineRecord Record = readRayPipelineRecord(M);
  Record.stackBytes = Frame.getSize();
  Record.rayBytes = Record.getRayBytes();
  Record.stageKind = Kind;
  Record.subState = SubState;
  writeRayPipelineRecord(M, Record);
}

uint32_t buildStateFunctions(RayPipeline &Pipeline, unsigned Index) {
  CompileData &Data = Pipeline.Data;
  RayModule &Entry = Pipeline.modules[Index];
  // One index serves both lists, so modules and rayShaders must stay parallel.
  const uint32_t Kind = Data.rayShaders[Index].stageKind;
  Module &M = *Entry.module;
  RayMemory Memory(M, Data);
  if (const uint32_t Code = Memory.createConstants(); Result::failed(Code))
    return Code;

  Function *Main = M.getFunction(ModuleName::Main);
  const bool IsListed = Data.stages[Stage::Compute].DumpMetadataToDebug;
  RayFrame Frame(Kind == RayStage::RayGeneration, IsListed);
  // Waits inside helper functions become visible to the cut only when the helpers are part of
  // main.
  inlineAllInto(M, Main);
  lowerShaderEdges(Memory, *Main, Kind, Frame);
  const SmallVector<std::string, 8> Later = declareRuntime(M);
  linkRuntime(Pipeline, Memory, TraversalKind(Entry.subState), /*IsSearch=*/false);
  if (Kind == RayStage::AnyHit || Kind == RayStage::Intersection)
    Pipeline.dump(M, Kind, "st", Entry.subState);
  // Nothing may call the runtime functions yet, as their calls appear during the cut. They are
  // kept beside main so that cutIntoStates still finds them.
  SmallVector<Function *, 8> Kept = {Main};
  for (const std::string &Name : Later)
    Kept.push_back(M.getFunction(Name));
  inlineAllInto(M, Kept);
  Pipeline.dump(M, Kind, "edges", Entry.subState);

  SmallVector<Function *, 4> States = cutIntoStates(*Main, Kind, Frame);
  Pipeline.dump(M, Kind, "cut", Entry.subState);
  finishModule(Pipeline, Memory, States, Kind, 0, Frame);
  Pipeline.dump(M, Kind, "rpt", Entry.subState);
  if (IsListed) {
    std::string Text;
    raw_string_ostream OS(Text);
    Frame.print(OS, M.getModuleIdentifier());
    Data.context->print(OS.str());
  }
  return Result::Success;
}

//===----------------------------------------------------------------------===//
// The search
//===----------------------------------------------------------------------===//

static ArrayRef<uint8_t> getTraversal() {
  // Bitcode is made of 32-bit words, hence the alignment. The array is static, so the returned
  // reference outlives the call.
  alignas(4) static constexpr uint8_t Bitcode[] = {
#include "runtime/ray_traversal.inc"
  };
  return Bitcode;
}

uint32_t buildTraversal(RayPipeline &Pipeline, TraversalKind Kind) {
  CompileData &Data = Pipeline.Data;
  // An empty module that only carries the target triple and data layout which the bitcode is to be
  // read for.
  Module Model("", *Data.context->llvmContext);
  Model.setTargetTriple(Pipeline.Context.getTriple(Data.Use64BitAddr));
  Model.setDataLayout(Pipeline.Context.getDataLayoutString(Data.Use64BitAddr, Data.isVulkan()));
  std::unique_ptr<Module> Own = readModuleFor(Model, getTraversal());
  Module &M = *Own;
  M.setModuleIdentifier(Pipeline.getShaderName() + "-stage-" + std::to_string(RayStage::Traversal) +
                        "-ss-" + std::to_string(Kind));
  Pipeline.dumpSource(M, toStringRef(getTraversal()), "-traceray.bc");

  // A shader record and a module are added together to keep the two lists parallel. M stays valid
  // after the move, since only ownership passes to Entry.
  RayPipelineShaderRecord &Shader = Data.rayShaders.emplace_back();
  Shader.stageKind = RayStage::Traversal;
  Shader.shaderCRC = Kind;
  RayModule &Entry = Pipeline.modules.emplace_back();
  Entry.module = std::move(Own);
  Entry.subState = Kind;

  StageSummary Info = {};
  Info.flags = StageFlag::HasBindlessBuffers;
  Info.sourceChecksum = Kind;
  writeDXMetaInfoGlobal(*findDXMetaInfo(M), Info);
  RayPipelineRecord Record = {};
  Record.skippedGeometry = Kind == SkipProcedural ? 0x200 : 0;
  writeRayPipelineRecord(M, Record);
  RayMemory Memory(M, Data);
  if (const uint32_t Code = Memory.createConstants(); Result::failed(Code))
    return Code;

  declareRuntime(M);
  linkRuntime(Pipeline, Memory, Kind, /*IsSearch=*/true);
  Pipeline.dump(M, RayStage::Traversal, "inl", Kind);

  const RayFrame Frame(/*IsFirst=*/false, /*IsListed=*/false);
  Function *Main = M.getFunction(ModuleName::Main);
  // The search is not cut, so it gets by hand the name that cutIntoStates would give to a first
  // state.
  Main->setName("main.ss_0");
  // A pipeline's own search is the only one that its shaders know.
  const uint32_t SubState = Pipeline.wantedTraversals ? Kind : TraverseAll;
  finishModule(Pipeline, Memory, Main, RayStage::Traversal, SubState, Frame);
  Pipeline.dump(M, RayStage::Traversal, "tt-opt", SubState);
  return Result::Success;
}

} // namespace zcc
