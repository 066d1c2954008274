//===- ShaderEdges.cpp - Where a ray shader meets the others ---------------===//
//
// What a shader has been given and what it hands on becomes memory of its ray, and each of its ends
// schedules the shader that goes on.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/RayPipelineRecord.h"
#include "Foundation/RayStages.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Rays/StageCalls.h"
#include "RayPipeline/Calls.h"
#include "RayPipeline/Memory/Lowerings.h"
#include "RayPipeline/States/StateFunctions.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

//===----------------------------------------------------------------------===//
// Places in the ray's memory
//===----------------------------------------------------------------------===//

static Value *getRay(IRBuilderBase &Builder) {
  // Just a question that stands for the number. replacePlaces() answers it when the entry of the
  // state is known.
  return callRayFunction(Builder, "dummyRayId", Builder.getInt32Ty(), {}, "ray.id");
}

Value *getPointer(IRBuilderBase &Builder, Value *Base, Value *Offset, Type *Ty) {
  // The offset is zero-extended, so it counts forward from Base and can't be negative.
  Value *Address = Builder.CreateAdd(Base, Builder.CreateZExt(Offset, Base->getType()));
  return Builder.CreateIntToPtr(Address, Ty->getPointerTo(AddressSpace::Global));
}

Value *getStackPointer(IRBuilderBase &Builder, Value *Offset, Type *Ty) {
  // Asks for the stack anew with each pointer. That costs nothing in the end, since
  // replacePlaces() gives all questions about the own ray in a state the same address.
  Value *Stack = callRayFunction(Builder, "getRayStack", Builder.getInt64Ty(), getRay(Builder));
  return getPointer(Builder, Stack, Offset, Ty);
}

Value *getFrameBase(IRBuilderBase &Builder) {
  return callRayFunction(Builder, "currStackFrameBase", Builder.getInt32Ty(), {});
}

Value *getFramePointer(IRBuilderBase &Builder, uint32_t Offset, Type *Ty) {
  // The frame's base is itself an offset in the ray's stack, so the two are added before the
  // stack's address comes in.
  Value *Place = Builder.CreateAdd(getFrameBase(Builder), Builder.getInt32(Offset));
  return getStackPointer(Builder, Place, Ty);
}

//===----------------------------------------------------------------------===//
// Edges
//===----------------------------------------------------------------------===//

namespace {

class ShaderEdges {
public:
  ShaderEdges(RayMemory &Memory, Function &Main, uint32_t Kind, RayFrame &Frame)
      : Memory(Memory), M(*Main.getParent()), Main(Main), Kind(Kind), Frame(Frame) {
    // What is read first gets a block of its own.
    BasicBlock &First = Main.getEntryBlock();
    // The entry block keeps its allocas and a branch. What is inserted before that branch, which
    // getEntry() returns, dominates the shader's own code and runs before it.
    SplitBlock(&First, &*find_if_not(First, [](auto &I) { return isa<AllocaInst>(I); }));
  }

  void run();

private:
  bool waits() const;
  Instruction *getEntry() { return Main.getEntryBlock().getTerminator(); }
  /// What another trace would overwrite is read before it.
  bool mustReadFirst() const {
    return waits() &&
           (Kind == RayStage::ClosestHit || Kind == RayStage::Miss || Kind == RayStage::Callable);
  }
  void clearRecord();
  void lowerExits();
  void lowerHandedOverData();
  void lowerAttributes();
  void readBuiltInsFirst();

  RayMemory &Memory;
  Module &M;
  Function &Main;
  uint32_t Kind;
  RayFrame &Frame;
};

} // namespace

bool ShaderEdges::waits() const {
  // Looks at the whole module, and at calls that are still there: the answer changes once they
  // have been replaced.
  return any_of(ArrayRef<StringRef>{"TraceRay", "CallIndirect"}, [&](StringRef Name) {
    const Function *F = M.getFunction(Name);
    return F && !F->use_empty();
  });
}

/// Code behind I isn't reached any more.
static void returnAt(Instruction *I) {
  BasicBlock *Block = I->getParent();
  changeToUnreachable(I);
  Instruction *End = Block->getTerminator();
  ReturnInst::Create(End->getContext(), nullptr, End);
  End->eraseFromParent();
}

void ShaderEdges::lowerExits() {
  // Collected before the other exits are lowered. Those add returns of their own, which must not
  // get a second call that leaves the shader.
  SmallVector<ReturnInst *, 4> Returns;
  for (BasicBlock &Block : Main)
    if (auto *Return = dyn_cast<ReturnInst>(Block.getTerminator()))
      Returns.push_back(Return);
  for (ReturnInst *Return : Returns) {
    IRBuilder<> Builder(Return);
    auto Leave = [&](StringRef Function, ArrayRef<Value *> Arguments = {}) {
      callRayFunction(Builder, Function, Builder.getVoidTy(), Arguments);
    };
    switch (Kind) {
    case RayStage::RayGeneration:
      Leave("finishRay", callRayFunction(Builder, "getBaseShaderID", Builder.getInt32Ty(),
                                         Builder.getInt32(Kind)));
      break;
    case RayStage::AnyHit:
      // The runtime is told how the shader ended: 0 accepts the hit and ends the search, 1 ignores
      // the hit, and 2 is an ordinary return.
      Leave("leaveAnyHit", Builder.getInt32(2));
      break;
    case RayStage::Intersection:
      Leave("returnToTraversal");
      break;
    case RayStage::Traversal:
      break;
    default:
      // Closest-hit, miss and callable shaders come here and go back to the shader that waits for
      // them.
      Leave("returnToCaller");
    }
  }

  const std::pair<StringRef, unsigned> Exits[] = {{"AcceptHitAndEndSearch", 0}, {"IgnoreHit", 1}};
  for (auto [Name, Exit] : Exits)
    if (Function *F = M.getFunction(Name))
      while (!F->use_empty()) {
        auto *Call = cast<CallInst>(*F->user_begin());
        IRBuilder<> Builder(Call);
        callRayFunction(Builder, "leaveAnyHit", Builder.getVoidTy(), Builder.getInt32(Exit));
        returnAt(Call);
      }

  if (Function *F = M.getFunction("ReportHit")) {
    SmallVector<User *, 4> Reports(F->users());
    for (User *Report : Reports) {
      auto *Call = cast<CallInst>(Report);
      IRBuilder<> Builder(Call->getNextNode());
      constexpr unsigned SearchIsOver = 2;
      // With a result of 2 the intersection shader returns on the spot, without returnToTraversal;
      // otherwise it goes on behind the test.
      Value *IsOver = Builder.CreateICmpEQ(Call, Builder.getInt32(SearchIsOver));
      Instruction *End = SplitBlockAndInsertIfThen(IsOver, cast<Instruction>(IsOver)->getNextNode(),
                                                   /*Unreachable=*/true);
      returnAt(End);
    }
  }
}

/// Rays follow one another in the same memory, and what the first one finds there is nobody's. The
/// record's first fields belong to the scheduler.
void ShaderEdges::clearRecord() {
  constexpr uint32_t SchedulerBytes = 8;
  IRBuilder<> Builder(getEntry());
  Value *Record = callRayFunction(Builder, "getRayData", Builder.getInt64Ty(),
                                  {getRay(Builder), Builder.getInt32(SchedulerBytes)});
  // Clears from byte 8 to the end of the record; in a record of 256 bytes that would be 248.
  Builder.CreateMemSet(getPointer(Builder, Record, Builder.getInt32(0), Builder.getInt8Ty()),
                       Builder.getInt8(0), readRayPipelineRecord(M).getRayBytes() - SchedulerBytes,
                       Align(4));
}

/// Payloads, callable data, and what the application has written for the shader.
void ShaderEdges::lowerHandedOverData() {
  // Asked in the entry block, and so before the shader can reach a StorePLCDOffset of its own that
  // gives the next shader another place.
  auto GetOwnPlace = [&](bool IsPayload) {
    IRBuilder<> Builder(getEntry());
    return callRayFunction(Builder, "getPLCDOffset", Builder.getInt32Ty(),
                           Builder.getInt1(IsPayload), "own.data");
  };
  replaceTypedCalls(M, "getRayPipelinePointer", [&](CallInst &Call, IRBuilder<> &Builder) {
    const uint64_t Category = cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue();
    return getStackPointer(Builder, GetOwnPlace(Category == LGT_INCOMING_RAY_PAYLOAD),
                           Call.getType()->getPointerElementType());
  });
  if (Function *F = M.getFunction("StorePLCDOffset"))
    for (User *U : F->users()) {
      auto *Call = cast<CallInst>(U);
      // A shader may hand on the data it was given itself. OwnRayData stands for that in place of
      // an offset and is replaced by the real one, for payload or callable data as the second
      // argument says.
      if (auto *Place = dyn_cast<ConstantInt>(Call->getArgOperand(0));
          Place && Place->getSExtValue() == OwnRayData)
        Call->setArgOperand(
            0, GetOwnPlace(cast<ConstantInt>(Call->getArgOperand(1))->equalsInt(LGT_RAY_PAYLOAD)));
    }

  replaceTypedCalls(M, "allocInRayStack", [&](CallInst &Call, IRBuilder<> &Builder) -> Value * {
    // What nobody uses gets no place, which keeps the frame small.
    if (Call.use_empty())
      return nullptr;
    const uint32_t Offset =
        Frame.allocate(cast<ConstantInt>(Call.getArgOperand(1))->getZExtValue(), Call);
    // The result is an offset in the ray's stack and not in the frame, as getRayStackPointer
    // expects it.
    return Builder.CreateAdd(getFrameBase(Builder), Builder.getInt32(Offset));
  });
  replaceTypedCalls(M, "getRayStackPointer", [&](CallInst &Call, IRBuilder<> &Builder) {
    return getStackPointer(Builder, Call.getArgOperand(0), Call.getType()->getPointerElementType());
  });

  Value *Record = nullptr;
  lowerShaderRecordLoads(Memory, [&](IRBuilder<> &) {
    // Asked on first need and in the entry block, so that the one value dominates all loads from
    // the record. Shaders without such loads don't ask.
    if (!Record) {
      IRBuilder<> Builder(getEntry());
      Record = callRayFunction(Builder, "currSTI", Builder.getInt32Ty(), Builder.getInt32(Kind),
                               "curr.sti");
    }
    return Record;
  });
}

/// Attributes lie one behind the other.
static Align getPackedAlign(Type *Ty) {
  constexpr uint64_t Word = 4;
  // Components of two bytes give 2, while those of four or eight give 4.
  return Align(std::min<uint64_t>(Ty->getScalarSizeInBits() / 8, Word));
}

/// The first components of V, or all of them and zeros.
static Value *resizeVector(Value *V, Type *Ty, IRBuilder<> &Builder) {
  if (V->getType() == Ty)
    return V;
  const int Old = cast<FixedVectorType>(V->getType())->getNumElements();
  SmallVector<int, 4> Sources;
  for (int I = 0, New = cast<FixedVectorType>(Ty)->getNumElements(); I != New; ++I)
    Sources.push_back(std::min(I, Old));
  return Builder.CreateShuffleVector(V, Constant::getNullValue(V->getType()), Sources);
}

/// A closest-hit shader has the hit's attributes, the others those of the candidate.
void ShaderEdges::lowerAttributes() {
  constexpr uint32_t CommittedAttributes = 200;
  const uint32_t Size =
      readRayPipelineRecord(M).getRayBytes() == RayPipelineRecord::SmallRay ? 8 : 32;
  // The committed attributes begin at byte 200 and the candidate's directly behind them: at 208
  // when 8 bytes are kept, at 232 when it is 32.
  const uint32_t Field = CommittedAttributes + (Kind == RayStage::ClosestHit ? 0 : Size);
  auto GetAddress = [&](IRBuilder<> &Builder, Value *Offset, Type *Ty) {
    Value *Base = callRayFunction(Builder, "getRayData", Builder.getInt64Ty(),
                                  {getRay(Builder), Builder.getInt32(Field)});
    return getPointer(Builder, Base, Offset, Ty);
  };
  // Where a pipeline has no boxes, shaders may declare more than a ray keeps. What is there counts
  // all the same, since they may be those of a pipeline with boxes.
  auto LimitPlace = [&](Value *&Offset, Type *Ty, IRBuilder<> &Builder) -> Type * {
    if (!isUntrustedPipeline(Memory.Data))
      return Ty;
    const uint32_t Bytes = Ty->getScalarSizeInBits() / 8;
    auto *Number = dyn_cast<ConstantInt>(Offset);
    // With 8 bytes kept, three floats at offset 4 have 4 bytes left and shrink to one. A constant
    // offset at or behind the end leaves nothing, and the result is null.
    const uint32_t Left = Size - (Number ? Number->getLimitedValue(Size) : 0);
    const uint32_t Count = std::min(cast<FixedVectorType>(Ty)->getNumElements(), Left / Bytes);
    if (!Number) {
      // An offset known at run time alone is held back so that the vector still fits: two floats
      // in 32 bytes begin at 24 at the latest, even if the shader asks for 100.
      Value *Last = Builder.getInt32(Size - Count * Bytes);
      Offset = Builder.CreateSelect(Builder.CreateICmpULT(Offset, Last), Offset, Last);
    }
    return Count ? FixedVectorType::get(Ty->getScalarType(), Count) : nullptr;
  };
  AllocaInst *Copy = nullptr;
  auto GetCopy = [&] {
    if (!Copy) {
      IRBuilder<> Builder(getEntry());
      Type *Ty = ArrayType::get(Builder.getInt32Ty(), Size / 4);
      // The alloca goes to the front of the entry block, while its contents are loaded at the
      // block's end, which is still before the shader's own code.
      Copy = new AllocaInst(Ty, 0, "attributes", &*Main.getEntryBlock().begin());
      Value *Now =
          Builder.CreateAlignedLoad(Ty, GetAddress(Builder, Builder.getInt32(0), Ty), Align(4));
      Builder.CreateStore(Now, Copy);
    }
    return Copy;
  };
  auto Load = [&](Value *Offset, Type *Ty, IRBuilder<> &Builder) -> Value * {
    if (!mustReadFirst())
      return Builder.CreateAlignedLoad(Ty, GetAddress(Builder, Offset, Ty), getPackedAlign(Ty));
    // A constant offset can be loaded directly in the entry block. One that the shader computes
    // isn't known there yet, so all attributes are copied and the copy is indexed later.
    if (isa<ConstantInt>(Offset)) {
      IRBuilder<> First(getEntry());
      return First.CreateAlignedLoad(Ty, GetAddress(First, Offset, Ty), getPackedAlign(Ty));
    }
    Value *At = Builder.CreateGEP(Builder.getInt8Ty(),
                                  Builder.CreateBitCast(GetCopy(), Builder.getInt8PtrTy()), Offset);
    return Builder.CreateAlignedLoad(Ty, Builder.CreateBitCast(At, Ty->getPointerTo()),
                                     getPackedAlign(Ty));
  };
  replaceTypedCalls(M, "loadHitAttr", [&](CallInst &Call, IRBuilder<> &Builder) -> Value * {
    Value *Offset = Call.getArgOperand(0);
    // May change Offset as well as the type, so it has to come before the load.
    Type *Kept = LimitPlace(Offset, Call.getType(), Builder);
    return Kept ? resizeVector(Load(Offset, Kept, Builder), Call.getType(), Builder)
                : Constant::getNullValue(Call.getType());
  });
  replaceTypedCalls(M, "storeHitAttr", [&](CallInst &Call, IRBuilder<> &Builder) -> Value * {
    Value *Offset = Call.getArgOperand(0), *V = Call.getArgOperand(1);
    // Components that don't fit are dropped, and if none fits there is no store at all.
    if (Type *Kept = LimitPlace(Offset, V->getType(), Builder))
      Builder.CreateAlignedStore(resizeVector(V, Kept, Builder), GetAddress(Builder, Offset, Kept),
                                 getPackedAlign(Kept));
    return nullptr;
  });
}

void ShaderEdges::readBuiltInsFirst() {
  static constexpr StringRef Questions[] = {
#define RAY_BUILTIN(Qualifier, Function, Result, TakesStage, Name) #Function,
#include "Frontend/Rays/BuiltIns.def"
  };
  for (StringRef Question : Questions)
    if (Function *F = M.getFunction(Question))
      for (User *U : F->users())
        cast<CallInst>(U)->moveBefore(getEntry());
}

void ShaderEdges::run() {
  if (Kind == RayStage::RayGeneration && isUntrustedPipeline(Memory.Data))
    clearRecord();
  if (mustReadFirst())
    readBuiltInsFirst();
  // The exits come first: what stands behind one in its block is dropped, and its calls then need
  // neither lowering nor a place in the frame.
  lowerExits();
  lowerAttributes();
  lowerHandedOverData();
}

void lowerShaderEdges(RayMemory &Memory, Function &Main, uint32_t Kind, RayFrame &Frame) {
  ShaderEdges(Memory, Main, Kind, Frame).run();
}

} // namespace zcc
