//===- OpenGLGSLowering.cpp - One run for each vertex that is emitted -----===//
//
// The GPU runs a geometry shader once for each vertex that may come out of it. Each run
// counts the emissions, and leaves at its own:
//
//   emit.vertex()  =>  if (emit_counter == gs_fiber_id) { oMisc = ...; goto gs_exit_bb; }
//                      emit_counter++;
//
// Its outputs hold what the shader has written until then. `oMisc` tells the GPU whether a
// new primitive begins, and where the vertex goes.
//
// A module with an `emit_flag` also writes to memory. There the run for the last vertex that
// the shader may emit goes on, and emits nothing more. It is the one that writes: what counts
// primitives must count each of them once. The other runs only write
//
//   1. where a vertex needs what the shader has stored, but not what it counts there, if no atomic
//      operation gives it a place;
//   2. all that the last one does, when a loop may wait for that.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/LoopEnding.h"
#include "Analysis/LoopRounds.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Meetings.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/StageRecords.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

/// No emission has this number: who has found its own doesn't find another one.
static constexpr uint32_t HasEmitted = 1000000;

namespace {

class OpenGLGSLowering : public FunctionPass {
public:
  static char ID;
  OpenGLGSLowering() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "OpenGL GS Lowering Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<TargetLibraryInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>(); // so long rows of values are cut before
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool mayWaitFor(ArrayRef<Instruction *> Writes, Function &F) const;
  bool writeInLastRun(Function &F, GlobalVariable &Fiber, uint32_t LastRun) const;
};

} // namespace

/// All returns of the shader have become jumps to one block.
static BasicBlock *findExit(Function &F) {
  for (BasicBlock &Block : reverse(F))
    if (isa<ReturnInst>(Block.getTerminator()))
      return &Block;
  return nullptr;
}

/// Adds what the shader has written to a variable of the vertex, when it has one and the value is
/// below Limit.
static Value *addPlace(IRBuilder<> &Builder, Value *Misc, GlobalVariable *Variable, uint32_t Limit,
                       unsigned Shift) {
  if (!Variable || Variable->getValueType() != Builder.getInt32Ty())
    return Misc;
  Value *Place = Builder.CreateLoad(Builder.getInt32Ty(), Variable);
  Place = Builder.CreateSelect(Builder.CreateICmpULT(Place, Builder.getInt32(Limit)), Place,
                               Builder.getInt32(0));
  return Builder.CreateOr(Misc, Builder.CreateShl(Place, Shift));
}

/// Does an instruction read what a shader may write?
static bool readsMemory(const Instruction &I) {
  auto *Load = dyn_cast<LoadInst>(&I);
  return !I.use_empty() && I.mayReadFromMemory() &&
         !(Load && Load->getPointerAddressSpace() == AddressSpace::Private);
}

/// Of a buffer's element, or an image.
static const Value *getAddress(const Instruction &I) {
  const Value *Address = getLoadStorePointerOperand(&I);
  return Address ? Address : I.getOperand(0);
}

/// The buffer or image that an instruction reads or writes. Buffers have address spaces.
using Resource = std::pair<unsigned, const Value *>;

static Resource getResource(const Instruction &I) {
  const Value *Address = getAddress(I);
  if (!Address->getType()->isPointerTy())
    return {};
  const unsigned Space = Address->getType()->getPointerAddressSpace();
  return {Space, Space == AddressSpace::Private ? getUnderlyingObject(Address) : nullptr};
}

namespace {
/// What becomes of a value that comes from memory.
struct MemoryRead {
  const Instruction &I;
  SmallVector<const Instruction *, 4> Writes; ///< that are computed from it
  bool IsForVertex = false;                   ///< or for what the shader does

  explicit MemoryRead(const Instruction &I);
};
} // namespace

MemoryRead::MemoryRead(const Instruction &I) : I(I) {
  constexpr unsigned MostSteps = 64;
  SmallSetVector<const User *, 16> Readers(I.user_begin(), I.user_end());
  for (unsigned N = 0; N != Readers.size(); ++N) {
    auto *Reader = cast<Instruction>(Readers[N]);
    if (writesGlobalMemory(Reader) && Reader->use_empty())
      Writes.push_back(Reader);
    else if (N >= MostSteps || Reader->isTerminator() || Reader->mayHaveSideEffects())
      IsForVertex = true;
    else
      Readers.insert(Reader->user_begin(), Reader->user_end());
  }
}

/// What vertices are computed from, also by way of other memory.
static DenseSet<Resource> findNeeded(ArrayRef<MemoryRead> Reads) {
  DenseSet<Resource> Needed;
  auto IsNeeded = [&](const Instruction *Write) { return Needed.count(getResource(*Write)); };
  size_t Before;
  do {
    Before = Needed.size();
    for (const MemoryRead &Read : Reads)
      if (Read.IsForVertex || any_of(Read.Writes, IsNeeded))
        Needed.insert(getResource(Read.I));
  } while (Needed.size() != Before);
  return Needed;
}

/// The places whose new value is made of the old one, as by `count += 1`.
static DenseSet<const Value *> findCounted(ArrayRef<MemoryRead> Reads) {
  DenseSet<const Value *> Counted;
  for (const MemoryRead &Read : Reads)
    if (any_of(Read.Writes, [&](auto *W) { return getAddress(*W) == getAddress(Read.I); }))
      Counted.insert(getAddress(Read.I));
  return Counted;
}

/// Does a vertex read the place that Write changes?
static bool isForVertex(const Instruction &Write, ArrayRef<MemoryRead> Reads) {
  return any_of(Reads, [&](const MemoryRead &Read) {
    return Read.IsForVertex && getAddress(Read.I) == getAddress(Write);
  });
}

/// Does a loop go on until memory that is written here says something else? That may be for ever in
/// a run that writes nothing.
bool OpenGLGSLowering::mayWaitFor(ArrayRef<Instruction *> Writes, Function &F) const {
  DenseSet<Resource> Written;
  for (const Instruction *Write : Writes)
    Written.insert(getResource(*Write));
  auto Asks = [&](const Instruction &I) {
    return readsMemory(I) && Written.count(getResource(I)) && MemoryRead(I).IsForVertex;
  };
  const OpenedWays Opened(F);
  DominatorTree Tree(F);
  LoopInfo Loops(Tree);
  ScalarEvolution SE(F, getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F),
                     getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F), Tree, Loops);
  auto &Uniformity = getAnalysis<LazyUniformityAnalysis>();
  const bool AreMany = hasManyLoops(Loops);
  return any_of(Loops.getLoopsInPreorder(), [&](const Loop *L) {
    return any_of(L->blocks(), [&](const BasicBlock *B) { return any_of(*B, Asks); }) &&
           getEnding(*L, SE, Tree, Uniformity, AreMany) == LoopEnding::MayNotEnd;
  });
}

/// Atomic operations of the other runs give 0, as if nobody had been there before.
bool OpenGLGSLowering::writeInLastRun(Function &F, GlobalVariable &Fiber, uint32_t LastRun) const {
  SmallVector<Instruction *, 8> Writes;
  SmallVector<MemoryRead, 8> Reads;
  for (Instruction &I : instructions(F)) {
    if (writesGlobalMemory(&I) && !isAtomicRead(I))
      Writes.push_back(&I);
    else if (readsMemory(I))
      Reads.emplace_back(I);
  }
  if (all_of(Writes, [](const Instruction *I) { return I->use_empty(); }))
    erase_if(Writes, [&, Needed = findNeeded(Reads), Counted = findCounted(Reads)](auto *I) {
      return I->getType()->isVoidTy() && Needed.count(getResource(*I)) &&
             none_of(Reads, [&](const MemoryRead &Read) { // also `list[count] = x`
               return Counted.count(getAddress(Read.I)) && is_contained(Read.Writes, I) &&
                      (getAddress(Read.I) == getAddress(*I) || !isForVertex(*I, Reads));
             });
    });
  if (Writes.empty() || mayWaitFor(Writes, F))
    return false;
  for (Instruction *Write : reverse(Writes)) { // so that none moves twice
    IRBuilder<> Builder(Write);
    Value *IsLast = Builder.CreateICmpEQ(Builder.CreateLoad(Builder.getInt32Ty(), &Fiber),
                                         Builder.getInt32(LastRun));
    BasicBlock *Head = Write->getParent();
    Instruction *End = SplitBlockAndInsertIfThen(IsLast, Write, /*Unreachable=*/false);
    BasicBlock *Behind = Write->getParent();
    Write->moveBefore(End);
    if (Write->use_empty())
      continue;
    auto *Result = PHINode::Create(Write->getType(), 2, "", &Behind->front());
    Write->replaceAllUsesWith(Result);
    Result->addIncoming(Write, End->getParent());
    Result->addIncoming(Constant::getNullValue(Write->getType()), Head);
  }
  return true;
}

bool OpenGLGSLowering::runOnFunction(Function &F) {
  if (F.getName() != ModuleName::Main)
    return false;
  Module &M = *F.getParent();
  auto Find = [&](StringRef Name) { return M.getGlobalVariable(Name, /*AllowInternal=*/true); };
  GlobalVariable *Counter = Find("emit_counter"), *Fiber = Find("gs_fiber_id"),
                 *Misc = Find("oMisc"), *EmitFlag = Find("emit_flag"),
                 *WrittenLayer = Find("gl_Layer"), *CurrentStream = Find("emit_stream"),
                 *WrittenViewport = Find("gl_ViewportIndex");
  GeometryStageRecord Stage = {};
  if (const Constant *Record = EmitFlag ? getGlobalInitializer(M, ModuleName::GSMetaInfo) : nullptr)
    readMetaRecord(Record, Stage);
  const bool Changed =
      Fiber && Stage.maxOutputVertices && writeInLastRun(F, *Fiber, Stage.maxOutputVertices - 1);

  SmallVector<CallInst *, 8> Emissions;
  for (Instruction &I : instructions(F))
    if (getIntrinsicID(&I) == Intrinsic::zgpu_emit_vertex)
      Emissions.push_back(cast<CallInst>(&I));
  BasicBlock *Exit = findExit(F);
  if (Emissions.empty() || !Exit)
    return Changed;

  SmallVector<GlobalVariable *, 4> CutStatus; // of each stream
  for (StringRef Name : {"cut_status_0", "cut_status_1", "cut_status_2", "cut_status_3"})
    CutStatus.push_back(Find(Name));
  if (!Counter || !Fiber || !Misc || !CutStatus[0]) // the others may be gone: nobody uses them
    return Changed;

  for (CallInst *Emission : reverse(Emissions)) { // so that what is behind them moves once
    IRBuilder<> Builder(Emission);
    Type *Word = Builder.getInt32Ty();
    Value *Count = Builder.CreateLoad(Word, Counter), *Mine = Builder.CreateLoad(Word, Fiber);
    Value *Stream = CurrentStream ? static_cast<Value *>(Builder.CreateLoad(Word, CurrentStream))
                                  : Builder.getInt32(0);
    auto IfStream = [&](unsigned S, Value *Then, Value *Else) {
      return Builder.CreateSelect(Builder.CreateICmpEQ(Stream, Builder.getInt32(S)), Then, Else);
    };
    BasicBlock *Behind = nullptr; // where the run for the last vertex goes on
    if (Stage.maxOutputVertices) {
      Value *MayEmit = Builder.CreateICmpULT(Count, Builder.getInt32(Stage.maxOutputVertices));
      Instruction *End = SplitBlockAndInsertIfThen(MayEmit, Emission, /*Unreachable=*/false);
      Behind = Emission->getParent();
      Emission->moveBefore(End);
      Builder.SetInsertPoint(Emission);
    }
    // Unrolled loops know the count: as the second operand it makes a switch of these comparisons.
    Value *IsMine = Builder.CreateICmpEQ(Mine, Count);

    BasicBlock *Head = Emission->getParent(), *Next = Head->splitBasicBlock(Emission);
    BasicBlock *Leave = BasicBlock::Create(F.getContext(), "", &F, Next);
    Head->getTerminator()->eraseFromParent();
    BranchInst::Create(Leave, Next, IsMine, Head);

    Builder.SetInsertPoint(Leave);
    Value *Places = Stream;
    for (unsigned S = 0; S != CutStatus.size(); ++S)
      if (CutStatus[S])
        Places = Builder.CreateOr(
            Places, IfStream(S, Builder.CreateLoad(Word, CutStatus[S]), Builder.getInt32(0)));
    Places = addPlace(Builder, Places, WrittenLayer, /*Limit=*/2048, /*Shift=*/7);
    Places = addPlace(Builder, Places, WrittenViewport, /*Limit=*/16, /*Shift=*/3);
    Builder.CreateStore(Places, Misc);
    Builder.CreateStore(Builder.getInt32(HasEmitted), Counter);
    if (EmitFlag)
      Builder.CreateStore(Builder.getInt32(HasEmitted), EmitFlag);
    if (Behind)
      Builder.CreateCondBr(
          Builder.CreateICmpEQ(Mine, Builder.getInt32(Stage.maxOutputVertices - 1)), Behind, Exit);
    else
      Builder.CreateBr(Exit);
    for (PHINode &Phi : Exit->phis())
      Phi.addIncoming(UndefValue::get(Phi.getType()), Leave);

    Builder.SetInsertPoint(Emission);
    Builder.CreateStore(Builder.CreateAdd(Count, Builder.getInt32(1)), Counter);
    // Layer and viewport stay as they are, like all other outputs.
    for (unsigned S = 0; S != CutStatus.size(); ++S)
      if (CutStatus[S])
        Builder.CreateStore(
            IfStream(S, Builder.getInt32(0), Builder.CreateLoad(Word, CutStatus[S])), CutStatus[S]);
    Builder.CreateStore(Builder.getInt32(0), Misc);
    Emission->eraseFromParent();
  }
  return true;
}

char OpenGLGSLowering::ID = 0;
static PassEntry<OpenGLGSLowering> Entry("OpenGLGSLowering", "OpenGL GS Lowering Pass");

FunctionPass *createOpenGLGSLoweringPass() { return new OpenGLGSLowering(); }

} // namespace zgpu
