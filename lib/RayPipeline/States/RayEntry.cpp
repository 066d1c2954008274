//===- RayEntry.cpp - Which ray an invocation runs, and where it is --------===//
//
//   lane           of all invocations in the launch of a state
//   ray            from the list of those that wait, or a new one
//   record, stack  of the ray
//
// Lanes that have no ray leave at once. What follows is the same for the whole state, so it is
// computed here, and all that asked for it gets the values.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/RayPipelineRecord.h"
#include "Foundation/RayStages.h"
#include "Frontend/Rays/StageCalls.h"
#include "Optimizer/Support/CallBuilder.h"
#include "RayPipeline/Calls.h"
#include "RayPipeline/States/StateFunctions.h"
#include "RayPipeline/Traversal/Traversal.h"
#include "Request/CompileData.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

/// The runtime asks for the ray, too, and isn't inlined yet. So the ray gets a mark.
static constexpr StringRef RayMark = "zgpu.ray";

static void createEntry(Function &F, uint32_t Kind, bool IsFirst) {
  // The new code goes behind the allocas, so that they stay in the entry block when it is split.
  Instruction *First = &*find_if_not(F.getEntryBlock(), [](auto &I) { return isa<AllocaInst>(I); });
  IRBuilder<> Builder(First);
  constexpr uint32_t GroupSize = 64;
  Value *One = Builder.getInt32(1), *Zero = Builder.getInt32(0);
  createCall(Builder, Intrinsic::opencl_reqd_work_group_size, {},
             {Builder.getInt32(GroupSize), One, One});
  Value *Local = createCall(Builder, Intrinsic::opencl_get_local_id, {}, Zero);
  Value *Group = createCall(Builder, Intrinsic::opencl_get_group_id, {}, Zero);
  // Numbers the lanes of the whole launch: local id 5 in group 2 is lane 2 * 64 + 5 = 133.
  Value *Lane = Builder.CreateAdd(Local, Builder.CreateMul(Group, Builder.getInt32(GroupSize)));
  // Rays come into being in the first state of a ray-generation shader alone. Its later states,
  // and the other kinds of shaders, pick up rays that already exist.
  const bool Starts = IsFirst && Kind == RayStage::RayGeneration;
  Value *Ray = callRayFunction(Builder, Starts ? "startRay" : "findRay", Builder.getInt32Ty(), Lane,
                               "ray.id");
  Value *HasNone = Builder.CreateICmpEQ(Ray, Builder.getInt32(~0u));
  // The new block ends in an unreachable, which the next lines replace by a return. First moves to
  // the block behind the test.
  Instruction *Leave = SplitBlockAndInsertIfThen(HasNone, First, /*Unreachable=*/true);
  ReturnInst::Create(F.getContext(), nullptr, Leave);
  Leave->eraseFromParent();

  // The split has moved First to another block, so the builder must be told its position again.
  Builder.SetInsertPoint(First);
  // replacePlaces() reads the ray from this call after inlining and removes it. It stands behind
  // the test for ~0u, so whatever is placed at it runs for lanes that have a ray.
  callRayFunction(Builder, RayMark, Builder.getVoidTy(), Ray);
  // The frame is made when the shader is entered; its later states go on with the one that is
  // there.
  if (IsFirst)
    callRayFunction(Builder, "pushFrame", Builder.getVoidTy(),
                    Builder.getInt1(Kind == RayStage::RayGeneration));
  Value *Frame = nullptr;
  if (Function *Base = F.getParent()->getFunction("currStackFrameBase"))
    for (User *U : make_early_inc_range(Base->users())) {
      auto *Call = cast<CallInst>(U);
      if (Call->getFunction() != &F)
        continue;
      // Asked once per state, and not at all where nobody needs the frame. The builder stands
      // behind pushFrame here, so a first state finds the frame it has just made.
      if (!Frame)
        Frame = callRayFunction(Builder, "findFrame", Builder.getInt32Ty(), {});
      Call->replaceAllUsesWith(Frame);
      Call->eraseFromParent();
    }
}

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

static void forEachCall(Function &F, StringRef Name, function_ref<void(CallInst &)> Visit) {
  // The iterator moves on before Visit runs, so Visit may erase the call it is given. A name that
  // the module doesn't have means no calls.
  if (Function *Callee = F.getParent()->getFunction(Name))
    for (User *U : make_early_inc_range(Callee->users()))
      if (auto *Call = cast<CallInst>(U); Call->getFunction() == &F)
        Visit(*Call);
}

/// Payloads lie where there is room: four bytes are all that is certain.
static void limitAlignment(Instruction *Address) {
  // Follows the address through integer arithmetic as well as through pointers, because it begins
  // as a 64-bit number and is turned into a pointer later on.
  SmallVector<Instruction *, 16> Worklist = {Address};
  SmallPtrSet<Instruction *, 16> Seen;
  while (!Worklist.empty()) {
    Instruction *Pointer = Worklist.pop_back_val();
    if (!Seen.insert(Pointer).second)
      continue;
    for (User *U : Pointer->users()) {
      auto *I = cast<Instruction>(U);
      // Alignments are lowered and not raised: 16 becomes 4, while 2 stays 2.
      if (auto *Load = dyn_cast<LoadInst>(I))
        Load->setAlignment(std::min(Load->getAlign(), Align(4)));
      else if (auto *Store = dyn_cast<StoreInst>(I))
        Store->setAlignment(std::min(Store->getAlign(), Align(4)));
      else if (auto *Copy = dyn_cast<MemIntrinsic>(I))
        Copy->setDestAlignment(Align(4));
      else if (isa<GetElementPtrInst>(I) || isa<CastInst>(I) || isa<PHINode>(I) ||
               isa<SelectInst>(I) || I->isBinaryOp())
        Worklist.push_back(I);
    }
  }
}

/// For those who look for a fault: the place in the launch and the number of the last ray that has
/// begun a state.
static void noteLaunchId(RayMemory &Memory, CallInst &Mark, Value *Ray) {
  IRBuilder<> Builder(Mark.getNextNode());
  // The high half counts with 64-bit addresses alone: low 0x1000 and high 1 then give 0x100001000.
  uint64_t Address = Memory.Data.RayPipelineDebugPointerLow;
  if (Memory.Data.Use64BitAddr)
    Address |= uint64_t(Memory.Data.RayPipelineDebugPointerHigh) << 32;
  Type *Word = Builder.getInt32Ty();
  // The first three words are copied from the start of the ray's stack, where the launch ID lies,
  // and the fourth is the ray's number, at byte 12.
  for (unsigned I = 0; I != 4; ++I) {
    Value *V = Ray;
    if (I < 3)
      V = Builder.CreateAlignedLoad(Word, getStackPointer(Builder, Builder.getInt32(4 * I), Word),
                                    Align(4), "launch.id");
    Builder.CreateAlignedStore(
        V, getPointer(Builder, Builder.getInt64(Address), Builder.getInt32(4 * I), Word), Align(4));
  }
}

/// Memory of the scheduler that has changed since the last launch isn't taken from a cache.
static void refreshMailboxNumber(RayMemory &Memory, Function &F) {
  // Nothing is to be done where the scheduler's memory is accessed through that cache, or where
  // the constants have no cache state.
  if (Memory.Data.EnableAQEUCHEAccess || !Memory.has(RayConstant::CacheState))
    return;
  // Goes to the very start of the entry block, so that it runs before the state's other accesses
  // to memory.
  IRBuilder<> Builder(&*F.getEntryBlock().getFirstInsertionPt());
  Type *Word = Builder.getInt32Ty();
  Value *Address = Memory.getPointer(
      Builder, Memory.getAddress(Builder, RayConstant::ContextState, 0),
      Memory.getNumber(Builder, RayConstant::CacheState, 1), Word, "substate.to.mailbox.ptr");
  CallInst *Load =
      createCall(Builder, Intrinsic::zgpu_ldthr, {Word, Address->getType(), Word, Word},
                 {Address, Builder.getInt32(0), Builder.getInt32(2)});
  Load->setName("substate.invalidate");
  MDNode *Hint = MDNode::get(F.getContext(), ConstantAsMetadata::get(Builder.getInt32(4)));
  Load->setMetadata(ModuleName::ScalarAnalysisHint, Hint);
}

static void replacePlaces(RayMemory &Memory, Function &F, uint32_t RecordBytes) {
  CallInst *Mark = nullptr;
  // Inlining has brought the runtime's questions into F, and the mark from createEntry() tells
  // which value answers them.
  forEachCall(F, RayMark, [&](CallInst &Call) { Mark = &Call; });
  assert(Mark && "a state doesn't know its ray");
  Value *Ray = Mark->getArgOperand(0);
  // Has to come before the places: Replace() recognizes the own ray by comparing values, and a
  // dummyRayId call that is still there would look like another ray.
  forEachCall(F, "dummyRayId", [&](CallInst &Call) {
    Call.replaceAllUsesWith(Ray);
    Call.eraseFromParent();
  });

  // The ray's own places are computed once.
  auto GetPlace = [&](IRBuilder<> &Builder, Value *Of, unsigned Register, Value *Size) {
    // Records lie one behind the other: with 256 bytes for each, ray 3 begins 768 bytes behind the
    // base. The product has 32 bits and is zero-extended before it is added to the address.
    Value *Base = Memory.getAddress(Builder, RayConstant::RayMemory, Register);
    Value *Offset = createCall(Builder, Intrinsic::zgpu_umul24, {Builder.getInt32Ty()}, {Of, Size});
    return Builder.CreateAdd(Builder.CreatePtrToInt(Base, Builder.getInt64Ty()),
                             Builder.CreateZExt(Offset, Builder.getInt64Ty()));
  };
  auto Replace = [&](StringRef Name, function_ref<Value *(IRBuilder<> &, Value *)> Get) {
    Value *Own = nullptr;
    forEachCall(F, Name, [&](CallInst &Call) {
      Value *Of = Call.getArgOperand(0), *Place;
      IRBuilder<> Builder(&Call);
      // The own ray's address is computed at the mark, which dominates the code that follows the
      // entry test, so that one value serves all calls. For another ray it is computed where it is
      // asked for, since that ray's number may not be known earlier.
      if (Of == Ray) {
        IRBuilder<> Begin(Mark);
        if (!Own)
          Own = Get(Begin, Ray);
        Place = Own;
      } else {
        Place = Get(Builder, Of);
      }
      // A second argument is a byte offset within the place. It is added at the call, so calls
      // with different offsets still share the base.
      if (Call.arg_size() > 1)
        Place = Builder.CreateAdd(Place,
                                  Builder.CreateZExt(Call.getArgOperand(1), Builder.getInt64Ty()));
      else
        limitAlignment(&Call);
      Call.replaceAllUsesWith(Place);
      Call.eraseFromParent();
    });
  };
  Replace("getRayData", [&](IRBuilder<> &Builder, Value *Of) {
    return GetPlace(Builder, Of, 0, Builder.getInt32(RecordBytes));
  });
  // Comes before getRayStack is replaced, because the code it adds asks for the stack itself.
  if (Memory.Data.RayPipelineDebugPointerLow || Memory.Data.RayPipelineDebugPointerHigh)
    noteLaunchId(Memory, *Mark, Ray);
  forEachCall(F, "llvm.zgpu.rp.launchid", [&](CallInst &Call) {
    IRBuilder<> Builder(&Call);
    // The launch ID is the first thing on the ray's stack, where RayFrame reserves 12 bytes for
    // it. Component 2 is thus read at byte 8.
    Value *Offset = Builder.CreateMul(Call.getArgOperand(0), Builder.getInt32(4));
    Value *Id = Builder.CreateAlignedLoad(Builder.getInt32Ty(),
                                          getStackPointer(Builder, Offset, Builder.getInt32Ty()),
                                          Align(4), "launch.id");
    Call.replaceAllUsesWith(Id);
    Call.eraseFromParent();
  });
  // getStackPointer() has added new questions for the ray since the first round, and they must be
  // answered before getRayStack looks at its argument.
  forEachCall(F, "dummyRayId", [&](CallInst &Call) {
    Call.replaceAllUsesWith(Ray);
    Call.eraseFromParent();
  });
  Replace("getRayStack", [&](IRBuilder<> &Builder, Value *Of) {
    return GetPlace(Builder, Of, 2, Memory.getNumber(Builder, RayConstant::PipelineState, 3));
  });
  // The mark goes last, since the shared addresses are inserted in front of it.
  Mark->eraseFromParent();
}

//===----------------------------------------------------------------------===//
// What is the same for all rays
//===----------------------------------------------------------------------===//

static void replaceConstants(RayMemory &Memory, uint32_t RecordBytes, uint32_t FrameBytes) {
  Module &M = Memory.M;
  auto GetNumber = [](CallInst &Call, unsigned Argument) {
    // The argument picks a constant while compiling, so it has to be a literal number by now;
    // cast<> asserts that.
    return unsigned(cast<ConstantInt>(Call.getArgOperand(Argument))->getZExtValue());
  };
  replaceCalls(M, "getRayDataSize",
               [&](CallInst &, auto &Builder) { return Builder.getInt32(RecordBytes); });
  replaceCalls(M, "getFrameSize",
               [&](CallInst &, auto &Builder) { return Builder.getInt32(FrameBytes); });
  replaceCalls(M, "getRayNumber", [&](CallInst &Call, auto &Builder) {
    return Memory.getNumber(Builder, RayConstant(GetNumber(Call, 0)), GetNumber(Call, 1));
  });
  replaceCalls(M, "getRayAddress", [&](CallInst &Call, auto &Builder) {
    return Builder.CreatePtrToInt(
        Memory.getAddress(Builder, RayConstant(GetNumber(Call, 0)), GetNumber(Call, 1)),
        Call.getType());
  });
  replaceCalls(M, "getTableStride", [&](CallInst &Call, auto &Builder) {
    return Memory.getTableStride(Builder, RayConstant(GetNumber(Call, 0)));
  });
  replaceCalls(M, "llvm.zgpu.rp.launchsize", [&](CallInst &Call, auto &Builder) {
    // Number 0 of the dispatch state is skipped: the launch's size in component 0 is number 1, in
    // component 2 number 3.
    return Memory.getNumber(Builder, RayConstant::DispatchState, 1 + GetNumber(Call, 0));
  });
}

/// Rays are handed on in memory that other waves read.
static void replaceExchanges(Module &M, const CompileData &Data) {
  replaceCalls(M, "countRay", [&](CallInst &Call, IRBuilder<> &Builder) {
    Sync Scope;
    // The driver reads how many rays are done.
    auto *State = dyn_cast<ConstantInt>(Call.getArgOperand(1));
    // State 0 gets the widest scope, and so does a state whose number isn't a constant when cache
    // access is off. With it on, the other counters are kept to the device.
    const bool IsOfDriver = (State && State->isZero()) || !Data.EnableAQEUCHEAccess;
    Scope.Scope = IsOfDriver ? MemoryScope::AllSVMDevices : MemoryScope::Device;
    Scope.MemoryTypes = MemoryType::Subgroup;
    Scope.HasRead = Scope.HasWrite = true;
    Value *Counter = Builder.CreateIntToPtr(
        Call.getArgOperand(0), Builder.getInt32Ty()->getPointerTo(AddressSpace::Global));
    // The atomic add gives the old value, so rays that are counted at the same time get different
    // places: the first gets 0, the next 1.
    AtomicRMWInst *Place =
        Builder.CreateAtomicRMW(AtomicRMWInst::Add, Counter, Builder.getInt32(1), Align(4),
                                AtomicOrdering::Monotonic, encodeSync(M.getContext(), Scope));
    Place->setMetadata(ModuleName::SharedCounter, MDNode::get(M.getContext(), {}));
    return Place;
  });
  replaceCalls(M, "publishRays", [&](CallInst &, IRBuilder<> &Builder) -> Value * {
    Sync Scope;
    Scope.Scope = MemoryScope::Device;
    Scope.MemoryTypes = MemoryType::CrossWorkGroup;
    // The release fence keeps writes that come before it, such as the ray's entry in a list, from
    // being seen later than an atomic that announces them.
    Builder.CreateFence(AtomicOrdering::Release, encodeSync(M.getContext(), Scope));
    return nullptr;
  });
}

void finishStates(RayMemory &Memory, ArrayRef<Function *> States, uint32_t Kind,
                  const RayFrame &Frame) {
  Module &M = Memory.M;
  // The order matters: createEntry() adds calls into the runtime and the mark, inlining brings the
  // runtime's questions into the states, and then they can be answered for each state. States[0]
  // must be the one in which the shader begins.
  for (unsigned I = 0; I != States.size(); ++I)
    createEntry(*States[I], Kind, I == 0);
  inlineAllInto(M, States);
  const uint32_t RecordBytes = readRayPipelineRecord(M).getRayBytes();
  for (Function *F : States) {
    replacePlaces(Memory, *F, RecordBytes);
    refreshMailboxNumber(Memory, *F);
  }
  // The frame's size is final here. A place that is allocated later would not be in the number
  // that the states get.
  replaceConstants(Memory, RecordBytes, Frame.getSize());
  replaceExchanges(M, Memory.Data);
}

//===----------------------------------------------------------------------===//
// The list of waiting rays
//===----------------------------------------------------------------------===//

/// One lane of eight loads the rays of all, two in each word, and the others get theirs from it.
static Value *loadTogether(CallInst &Call, Value *List, Value *Lane) {
  IRBuilder<> Builder(&Call);
  Type *Word = Builder.getInt32Ty(), *Short = Builder.getInt16Ty();
  Type *Words = FixedVectorType::get(Word, 4);
  // Lanes 0, 8, 16 and so on load. Lane 8 reads 16 bytes from byte 16 of the list, which are the
  // 16-bit numbers for lanes 8 to 15.
  Value *IsFirst = Builder.CreateIsNull(Builder.CreateAnd(Lane, 7));
  // Taken before the split, since the call stands in the block behind it afterwards.
  BasicBlock *Head = Call.getParent();
  Instruction *End = SplitBlockAndInsertIfThen(IsFirst, &Call, /*Unreachable=*/false);
  Builder.SetInsertPoint(End);
  Value *Loaded = Builder.CreateAlignedLoad(
      Words, getPointer(Builder, List, Builder.CreateShl(Lane, 1), Words), Align(4));

  Builder.SetInsertPoint(&Call);
  PHINode *All = Builder.CreatePHI(Words, 2);
  // The other seven lanes have nothing useful in these words until the steps below hand them on,
  // so what they hold in between must not be used.
  All->addIncoming(UndefValue::get(Words), Head);
  All->addIncoming(Loaded, End->getParent());
  Value *Part[4];
  for (unsigned I = 0; I != 4; ++I)
    Part[I] = Builder.CreateExtractElement(All, I);
  // The upper four lanes get the upper two words from the lower ones, then each pair its word.
  auto MoveUp = [&](Value *From, Value *Own) {
    constexpr unsigned Distance = 4, Clusters = 2, Up = 0;
    return createCall(
        Builder, Intrinsic::zgpu_ishuffle, {Word, Word, Word},
        {From, Builder.getInt32(Distance), Builder.getInt32(Clusters), Own, Builder.getInt32(Up)});
  };
  Value *High = MoveUp(Part[3], Part[1]), *Low = MoveUp(Part[2], Part[0]);
  // The second pair of each four lanes needs High, but so far the first lane of the four has it.
  // Lanes 0 and 4 pass it on.
  Value *OfSecondPair = createCall(Builder, Intrinsic::zgpu_subgroup_iquadbroadcast, {Word},
                                   {High, Builder.getInt32(0)});
  Value *Fiber = createCall(Builder, Intrinsic::zgpu_get_fiber_id, {}, {});
  // Lanes 0 and 4 take Low and the others OfSecondPair, of which the pair's first lane counts.
  // Lane 6 thus gets High from lane 4, which is word 3 and holds the rays for lanes 6 and 7.
  Value *Pair =
      Builder.CreateSelect(Builder.CreateIsNull(Builder.CreateAnd(Fiber, 3)), Low, OfSecondPair);
  constexpr unsigned LanesTogether = 2;
  // Within a pair the first lane keeps the low half of its own word and the second gets the high
  // half from the first. Lane 6 ends with the low half of word 3, lane 7 with the high one.
  Value *Ray = createCall(Builder, Intrinsic::zgpu_brcst_active, {Short},
                          {Builder.CreateTrunc(Builder.CreateLShr(Pair, 16), Short),
                           Builder.CreateTrunc(Pair, Short), Builder.getInt8(LanesTogether)});
  return Builder.CreateZExt(Ray, Word, "ray.id");
}

void lowerWaitingRays(Module &M, const CompileData &Data) {
  replaceCalls(M, "getRayLane", [](CallInst &, IRBuilder<> &Builder) {
    return createCall(Builder, Intrinsic::zgpu_get_fiber_id, {}, {});
  });
  replaceCalls(M, "loadWaitingRay", [&](CallInst &Call, IRBuilder<> &Builder) -> Value * {
    Value *List = Call.getArgOperand(0), *Lane = Call.getArgOperand(1);
    // Both ways give a lane the same number; they differ in how many loads it takes.
    if (!Data.DisableRayIdLoadCoalescing)
      return loadTogether(Call, List, Lane);
    Type *Short = Builder.getInt16Ty();
    // The list has 16-bit numbers, so lane 5 reads at byte 10. They are widened without a sign, as
    // the rest of the code counts rays in 32 bits.
    Value *Ray = Builder.CreateAlignedLoad(
        Short, getPointer(Builder, List, Builder.CreateShl(Lane, 1), Short), Align(2));
    return Builder.CreateZExt(Ray, Builder.getInt32Ty(), "ray.id");
  });
}

} // namespace zcc
