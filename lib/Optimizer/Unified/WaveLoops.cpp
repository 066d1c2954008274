//===- WaveLoops.cpp - Groups of lanes with the same value ----------------===//
//
// Lanes with the same key form a partition. A loop serves one partition after another:
//
//   body: the first lane that still waits shows its key to all; the others compare
//   pull: those with this key do their work, and only they are active
//   exit: they leave, the others go back to body
//
// Results stay in registers of the lanes, since a value that all active lanes share could
// otherwise go to a uniform register, which the next partition overwrites.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"

using namespace llvm;

namespace zgpu {

namespace {

/// A register that is written and read by calls.
class TemporaryRegister {
public:
  enum Kind : unsigned { Full = 0, FullUniform = 2 };

  TemporaryRegister(IRBuilder<> &Builder, Kind K, Type *T)
      : Value_(T),
        Pointer(T->getPointerTo(K == FullUniform ? AddressSpace::UGPR : AddressSpace::Private)) {
    Base = createCall(Builder, Intrinsic::zgpu_alloc_temp_regs, {Pointer},
                      {Builder.getInt32(K), Builder.getInt32(1), Builder.getInt64(0)});
  }
  void write(IRBuilder<> &Builder, Value *V) const {
    createCall(Builder,
               Value_->isFloatingPointTy() ? Intrinsic::zgpu_fwrite_temp_regs
                                           : Intrinsic::zgpu_iwrite_temp_regs,
               {Pointer, Value_}, {Base, V, Builder.getInt32(0), Builder.getInt32(1)});
  }
  Value *read(IRBuilder<> &Builder) const {
    return createCall(Builder,
                      Value_->isFloatingPointTy() ? Intrinsic::zgpu_fread_temp_regs
                                                  : Intrinsic::zgpu_iread_temp_regs,
                      {Value_, Pointer}, {Base, Builder.getInt32(0), Builder.getInt32(1)});
  }

private:
  Type *Value_;
  PointerType *Pointer;
  Value *Base;
};

/// The loop in front of an instruction.
class PartitionLoop {
public:
  PartitionLoop(Instruction &Before, ArrayRef<Value *> Keys);
  /// Keeps what a partition computes. Pull is a builder for the partition's block.
  Value *keep(Value *Result);

  IRBuilder<> Pull;

private:
  IRBuilder<> Head, Tail;
};

} // namespace

/// Keys are 32-bit words, so that a number that equals nothing, not even itself, finds its lane.
PartitionLoop::PartitionLoop(Instruction &Before, ArrayRef<Value *> Keys)
    : Pull(Before.getContext()), Head(Before.getContext()), Tail(&Before) {
  BasicBlock *HeadBlock = Before.getParent();
  BasicBlock *TailBlock = HeadBlock->splitBasicBlock(&Before, HeadBlock->getName() + ".split");
  auto AddBlock = [&](const char *Name) {
    return BasicBlock::Create(Before.getContext(), HeadBlock->getName() + Name,
                              HeadBlock->getParent(), TailBlock);
  };
  BasicBlock *Body = AddBlock(".body"), *PullBlock = AddBlock(".pull"), *Exit = AddBlock(".exit");
  HeadBlock->getTerminator()->setSuccessor(0, Body);
  Head.SetInsertPoint(HeadBlock->getTerminator());
  Tail.SetInsertPoint(&Before);

  IRBuilder<> Builder(Body);
  Builder.SetCurrentDebugLocation(Before.getDebugLoc());
  SmallVector<TemporaryRegister, 4> Shown;
  for (Value *Key : Keys) {
    Shown.emplace_back(Head, TemporaryRegister::FullUniform, Key->getType());
    Shown.back().write(Builder, Key);
  }
  Value *IsMine = Builder.getTrue();
  for (unsigned I = 0; I != Keys.size(); ++I)
    IsMine = Builder.CreateAnd(IsMine, Builder.CreateICmpEQ(Shown[I].read(Builder), Keys[I]));
  Builder.CreateCondBr(IsMine, PullBlock, Exit);

  Pull.SetInsertPoint(BranchInst::Create(Exit, PullBlock));
  Pull.SetCurrentDebugLocation(Before.getDebugLoc());
  Builder.SetInsertPoint(Exit);
  Builder.CreateCondBr(IsMine, TailBlock, Body);
}

Value *PartitionLoop::keep(Value *Result) {
  const TemporaryRegister Register(Head, TemporaryRegister::Full, Result->getType());
  Register.write(Pull, Result);
  return Register.read(Tail);
}

/// The bits of a value as 32-bit words.
static void splitIntoWords(IRBuilder<> &Builder, Value *V, SmallVectorImpl<Value *> &Words) {
  if (auto *Vector = dyn_cast<FixedVectorType>(V->getType())) {
    for (unsigned I = 0; I != Vector->getNumElements(); ++I)
      splitIntoWords(Builder, Builder.CreateExtractElement(V, I), Words);
    return;
  }
  Type *Word = Builder.getInt32Ty();
  if (V->getType()->isFloatingPointTy())
    V = Builder.CreateBitCast(
        V, Builder.getIntNTy(V->getType()->getPrimitiveSizeInBits().getFixedSize()));
  Words.push_back(Builder.CreateZExtOrTrunc(V, Word));
  if (V->getType()->getIntegerBitWidth() > 32)
    Words.push_back(Builder.CreateTrunc(Builder.CreateLShr(V, 32), Word));
}

/// What all lanes of the partition below this one give together. Operands: value, four words of the
/// partition's mask, operation.
static Value *createExclusivePrefix(IRBuilder<> &Builder, CallInst &Call) {
  enum Operation : uint64_t { Add = 0, Multiply = 1, And = 6, Or = 7, Xor = 8 };
  Value *V = Call.getArgOperand(0);
  Type *T = V->getType();
  auto *Code = dyn_cast<ConstantInt>(Call.getArgOperand(5));
  assert(Code && "constOp must not be null. Operation value is passed by FE");
  const bool IsFloat = T->isFloatingPointTy();
  Constant *Identity = Constant::getNullValue(T);
  switch (Code->getZExtValue()) {
  case Multiply:
    Identity = IsFloat ? ConstantFP::get(T, 1) : ConstantInt::get(T, 1);
    break;
  case And:
    Identity = Constant::getAllOnesValue(T);
    break;
  default:
    assert((Code->isZero() || Code->equalsInt(Or) || Code->equalsInt(Xor)) &&
           "Incorrect OperationValue for Wavemultiprefix");
  }
  return createCall(Builder,
                    IsFloat ? Intrinsic::zgpu_subgroup_exclusive_float
                            : Intrinsic::zgpu_subgroup_exclusive_int,
                    {T}, {Code, Identity, V});
}

/// Lanes that count at the same place do it together.
Value *Expander::aggregateByAddress(AtomicRMWInst &Atomic) {
  IRBuilder<> Builder(&Atomic);
  Value *Pointer = Atomic.getPointerOperand();
  SmallVector<Value *, 2> Words;
  splitIntoWords(
      Builder, Builder.CreatePtrToInt(Pointer, M.getDataLayout().getIntPtrType(Pointer->getType())),
      Words);
  PartitionLoop Loop(Atomic, Words);
  Instruction *Own = Loop.Pull.Insert(Atomic.clone());
  Value *Place = aggregateAtomic(*Own, true);
  Own->eraseFromParent();
  Loop.Pull.SetInsertPoint(&*Loop.Pull.GetInsertPoint()); // in another block now
  return Loop.keep(Place);
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

/// The words of Match that are read, by their places. Returns false when something else uses it.
static bool findWords(const CallInst &Match, std::array<const Instruction *, 4> &Words) {
  for (const User *U : Match.users()) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Index = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    if (!Index || Index->getValue().uge(4) || Words[Index->getZExtValue()])
      return false;
    Words[Index->getZExtValue()] = Extract;
  }
  return true;
}

/// Operations on the partitions of Match: its own loop can do them.
static SmallVector<CallInst *, 2> findPrefixes(CallInst &Match,
                                               const std::array<const Instruction *, 4> &Words) {
  SmallVector<CallInst *, 2> Prefixes;
  if (!all_of(Words, [](const Instruction *Word) { return Word; }))
    return Prefixes;
  for (const User *U : Words[0]->users()) {
    auto *Prefix = dyn_cast<CallInst>(const_cast<User *>(U));
    if (getIntrinsicID(Prefix) != Intrinsic::zgpu_subgroup_wavemulti_prefix ||
        Prefix->getParent() != Match.getParent() || is_contained(Prefixes, Prefix))
      continue;
    bool IsOfMatch = true;
    for (unsigned I = 0; I != 4; ++I)
      IsOfMatch &= Prefix->getArgOperand(1 + I) == Words[I];
    auto *V = dyn_cast<Instruction>(Prefix->getArgOperand(0));
    const bool IsKnown = !V || V->getParent() != Match.getParent() || V->comesBefore(&Match);
    if (IsOfMatch && IsKnown)
      Prefixes.push_back(Prefix);
  }
  return Prefixes;
}

/// Which lanes have the same value as this one?
Value *Expander::expandWaveMatch(CallInst &Call) {
  std::array<const Instruction *, 4> Words = {};
  const bool HasOnlyWords = findWords(Call, Words);
  const SmallVector<CallInst *, 2> Prefixes =
      HasOnlyWords ? findPrefixes(Call, Words) : SmallVector<CallInst *, 2>();

  IRBuilder<> Builder(&Call);
  SmallVector<Value *, 4> Keys;
  splitIntoWords(Builder, Call.getArgOperand(0), Keys);
  PartitionLoop Loop(Call, Keys);
  for (CallInst *Prefix : Prefixes) // the call itself goes when its turn comes
    Prefix->replaceAllUsesWith(Loop.keep(createExclusivePrefix(Loop.Pull, *Prefix)));

  unsigned Count = 0;
  for (unsigned I = 0; I != 4; ++I) {
    const bool IsRead = Words[I] && any_of(Words[I]->users(), [&](const User *U) {
                          return !is_contained(Prefixes, U) || !Prefixes.size();
                        });
    if (IsRead || !HasOnlyWords)
      Count = I + 1;
  }
  Value *Mask = Constant::getNullValue(Call.getType());
  if (!Count)
    return Mask;
  Value *Active = createCall(Loop.Pull, Intrinsic::zgpu_subgroup_get_active_mask,
                             {FixedVectorType::get(Builder.getInt32Ty(), Count)}, {});
  Builder.SetInsertPoint(&Call);
  for (unsigned I = 0; I != Count; ++I)
    Mask = Builder.CreateInsertElement(
        Mask, Loop.keep(Loop.Pull.CreateExtractElement(Active, uint64_t(I))), I);
  return Mask;
}

Value *Expander::expandWaveMultiPrefix(CallInst &Call) {
  if (Call.use_empty())
    return UndefValue::get(Call.getType());
  PartitionLoop Loop(Call, SmallVector<Value *, 4>(Call.arg_begin() + 1, Call.arg_begin() + 5));
  return Loop.keep(createExclusivePrefix(Loop.Pull, Call));
}

} // namespace zgpu
