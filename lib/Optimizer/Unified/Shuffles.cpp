//===- Shuffles.cpp - Values of other lanes -------------------------------===//
//
// The GPU's shuffle takes one distance for the whole wave. Where each lane has its own:
//
//   compute shaders  pass the values through shared memory
//   all others       serve one distance after the other in a loop, in which all lanes stay
//                    active, since each may be the source of another one
//
// Operands of a shuffle: value, index, cluster, default, mode, lane.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

bool Expander::isUniform(const Value *V) const {
  return isa<Constant>(V) || (isa<Instruction>(V) && Uniformity && Uniformity->isUniform(V));
}

static Value *createHardwareShuffle(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Type *T = Call.getType();
  SmallVector<Value *, 5> Operands(Call.arg_begin(), Call.arg_begin() + 5);
  return createCall(Builder,
                    T->isFPOrFPVectorTy() ? Intrinsic::zgpu_fshuffle : Intrinsic::zgpu_ishuffle,
                    {T, T, T}, Operands);
}

Value *Expander::expandSubgroupShuffle(CallInst &Call) {
  Value *Source = Call.getArgOperand(0), *Index = Call.getArgOperand(1);
  Value *Default = Call.getArgOperand(3);
  if (isUniform(Source) && (Default == Source || isa<UndefValue>(Default))) {
    // Fibers may have left a loop with it in different rounds. Then what reads it there isn't
    // uniform.
    if (isa<Instruction>(Source) && !isUniform(&Call))
      Uniformity->setNotUniform(Source);
    return Source;
  }
  const uint64_t Mode = cast<ConstantInt>(Call.getArgOperand(4))->getZExtValue();
  if (isUniform(Index)) {
    if (Mode != Indexed)
      return createHardwareShuffle(Call);
    IRBuilder<> Builder(&Call);
    Type *T = Call.getType();
    return createCall(
        Builder,
        T->isFPOrFPVectorTy() ? Intrinsic::zgpu_sub_group_broadcast_float
                              : Intrinsic::zgpu_sub_group_broadcast_int,
        {T},
        {Source, Index, Builder.CreateZExtOrTrunc(Call.getArgOperand(5), Builder.getInt32Ty())});
  }
  if ((IsCompute && Mode == Rotate) ||
      (Mode == Indexed && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DIVERGENT_SHUFFLE)))
    return createHardwareShuffle(Call);
  return IsCompute ? expandShuffleThroughLocalMemory(Call) : expandShuffleLoop(Call);
}

/// A value of 16 or 32 bits as an integer, and back.
static Value *toInteger(IRBuilder<> &Builder, Value *V) {
  return V->getType()->isFloatingPointTy()
             ? Builder.CreateBitCast(
                   V, Builder.getIntNTy(V->getType()->getPrimitiveSizeInBits().getFixedSize()))
             : V;
}

Value *Expander::expandShuffleLoop(CallInst &Call) {
  constexpr unsigned UniformRegisterSpace = 5, FullUniformRegister = 2;
  IRBuilder<> Builder(&Call);
  uint64_t Mode = cast<ConstantInt>(Call.getArgOperand(4))->getZExtValue();
  Type *Word = Builder.getInt32Ty(), *Register = Word->getPointerTo(UniformRegisterSpace);
  Value *Zero = Builder.getInt32(0), *One = Builder.getInt32(1);

  Type *T = Call.getType();
  Value *Source = toInteger(Builder, Call.getArgOperand(0));
  Value *Default = toInteger(Builder, Call.getArgOperand(3));
  if (Source->getType()->getIntegerBitWidth() < 16) {
    Source = Builder.CreateZExt(Source, Builder.getInt16Ty());
    Default = Builder.CreateZExt(Default, Builder.getInt16Ty());
  }
  Value *Distance = Call.getArgOperand(1);
  if (Mode == Indexed) {
    // This way there and back never leaves the subgroup, also where a wave holds two of them.
    Value *Lane = Builder.CreateZExtOrTrunc(Call.getArgOperand(5), Word);
    Distance = Builder.CreateXor(Lane, Distance);
    Mode = Xor;
  }
  Value *Published = createCall(Builder, Intrinsic::zgpu_alloc_temp_regs, {Register},
                                {Builder.getInt32(FullUniformRegister), One, Builder.getInt64(0)});

  LLVMContext &Context = Call.getContext();
  BasicBlock *Head = Call.getParent();
  BasicBlock *Tail = Head->splitBasicBlock(&Call, Head->getName() + ".cont");
  auto AddBlock = [&](const char *Name) {
    return BasicBlock::Create(Context, Head->getName() + Name, &F, Tail);
  };
  BasicBlock *Loop = AddBlock(".loop"), *Gate = AddBlock(".gate"), *Push = AddBlock(".push"),
             *Shuffle = AddBlock(".shfl");
  Head->getTerminator()->setSuccessor(0, Loop);

  // One lane that still waits says which distance comes next.
  Builder.SetInsertPoint(Loop);
  PHINode *IsDone = Builder.CreatePHI(Builder.getInt1Ty(), 2);
  PHINode *Result = Builder.CreatePHI(Source->getType(), 2);
  Builder.CreateCondBr(IsDone, Shuffle, Gate);
  Builder.SetInsertPoint(Gate);
  Builder.CreateCondBr(createCall(Builder, Intrinsic::zgpu_getone, {}, {}), Push, Shuffle);
  Builder.SetInsertPoint(Push);
  createCall(Builder, Intrinsic::zgpu_iwrite_temp_regs, {Register, Word},
             {Published, Distance, Zero, One});
  Builder.CreateBr(Shuffle);

  // All lanes take part; those with this distance keep what they get.
  Builder.SetInsertPoint(Shuffle);
  Value *Next = createCall(Builder, Intrinsic::zgpu_iread_temp_regs, {Word, Register},
                           {Published, Zero, One});
  Type *Integer = Source->getType();
  Value *Got = createCall(Builder, Intrinsic::zgpu_ishuffle, {Integer, Integer, Integer},
                          {Source, Next, Call.getArgOperand(2), Default, Builder.getInt32(Mode)});
  Value *IsMine = Builder.CreateICmpEQ(Next, Distance);
  Value *Kept = Builder.CreateSelect(IsMine, Got, Result);
  Value *IsNowDone = Builder.CreateOr(IsDone, IsMine);
  Value *All = createCall(Builder, Intrinsic::zgpu_ball, {}, {Builder.CreateZExt(IsNowDone, Word)});
  Builder.CreateCondBr(All, Tail, Loop);

  IsDone->addIncoming(Builder.getFalse(), Head);
  IsDone->addIncoming(IsNowDone, Shuffle);
  Result->addIncoming(Default, Head);
  Result->addIncoming(Kept, Shuffle);

  Builder.SetInsertPoint(&Call);
  if (T->isIntegerTy())
    return Builder.CreateTrunc(Kept, T);
  return Builder.CreateBitCast(Kept, T);
}

/// In bytes, of what lanes pass to each other. Values of 64 bits come in halves.
static constexpr uint32_t LargestValue = 4;

/// Where these values lie: behind what the shader itself has in shared memory. Room for all lanes
/// is made once in a module. Chips have just that much more than a shader may ask for.
static Value *getShuffleScratchBase(Module &M) {
  Type *Word = Type::getInt32Ty(M.getContext());
  if (std::optional<uint32_t> Start = getNamedInt(M, ModuleName::EmulateLmStart))
    return ConstantInt::get(Word, *Start);

  const uint32_t Used = getNamedInt(M, ModuleName::LocalScratchMemUsed).value_or(0);
  const uint32_t Start = alignTo(Used, LargestValue);
  const uint32_t Lanes = getTargetFeatures().getValue(ChipValue::ZV_SHUFFLE_SCRATCH_FIBERS);
  setNamedInt(M, ModuleName::EmulateLmStart, Start);
  setNamedInt(M, ModuleName::LocalScratchMemUsed, Start + Lanes * LargestValue);
  return ConstantInt::get(Word, Start);
}

Value *Expander::expandShuffleThroughLocalMemory(CallInst &Call) {
  constexpr unsigned SharedMemorySpace = 3;
  IRBuilder<> Builder(&Call);
  Type *T = Call.getType(), *Word = Builder.getInt32Ty();
  const uint32_t Bytes = std::max<uint64_t>(1, M.getDataLayout().getTypeStoreSize(T));
  assert(Bytes <= LargestValue && "a shuffle that should have been split into halves");
  Value *Lane = Builder.CreateZExtOrTrunc(Call.getArgOperand(5), Word);
  Value *Index = Call.getArgOperand(1);

  // Each subgroup has a part of the area, the same for values of all sizes: another one may be at
  // another shuffle by now.
  Value *Fiber = createFiberIndex(Builder);
  Value *First = Builder.CreateSub(Fiber, Lane);
  Value *Base = Builder.CreateAdd(getShuffleScratchBase(M),
                                  Builder.CreateMul(First, Builder.getInt32(LargestValue)));
  auto GetPlace = [&](Value *OfLane) {
    Value *Address = Builder.CreateAdd(Base, Builder.CreateMul(OfLane, Builder.getInt32(Bytes)));
    return Builder.CreateIntToPtr(Address, T->getPointerTo(SharedMemorySpace));
  };
  // What an earlier shuffle put there has been read.
  auto CreateBarrier = [&] {
    createCall(Builder, Intrinsic::zgpu_sub_group_barrier, {},
               {Builder.getInt32(1), Builder.getInt32(5)});
  };
  CreateBarrier();
  Builder.CreateAlignedStore(Call.getArgOperand(0), GetPlace(Lane), Align(PowerOf2Floor(Bytes)));
  CreateBarrier();

  Value *From = Index;
  switch (cast<ConstantInt>(Call.getArgOperand(4))->getZExtValue()) {
  case Up:
  case UpAround:
    From = Builder.CreateSub(Lane, Index);
    break;
  case Down:
    From = Builder.CreateAdd(Lane, Index);
    break;
  case Xor:
    From = Builder.CreateXor(Lane, Index);
    break;
  }
  return Builder.CreateAlignedLoad(T, GetPlace(Builder.CreateAnd(From, createWaveMask(Builder))),
                                   Align(PowerOf2Floor(Bytes)));
}

/// Operands: value, lane of the quad.
Value *Expander::expandQuadShuffle(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *Source = Call.getArgOperand(0), *Index = Call.getArgOperand(1);
  Type *T = Call.getType();
  auto CreateBroadcast = [&](Value *Lane) {
    return createCall(Builder,
                      T->isFPOrFPVectorTy() ? Intrinsic::zgpu_subgroup_fquadbroadcast
                                            : Intrinsic::zgpu_subgroup_iquadbroadcast,
                      {T}, {Source, Lane});
  };
  if (isUniform(Index))
    return CreateBroadcast(Index);
  Value *Result = Source;
  for (unsigned Lane = 0; Lane != 4; ++Lane) {
    Value *Number = Builder.getInt32(Lane);
    Value *Value = CreateBroadcast(Number);
    Result = Builder.CreateSelect(Builder.CreateICmpEQ(Index, Number), Value, Result);
  }
  return Result;
}

} // namespace zgpu
