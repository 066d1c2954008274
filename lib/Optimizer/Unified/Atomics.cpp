//===- Atomics.cpp - What memory can't do by itself ------------------------===//
//
// On many chips memory knows no minimum and maximum of 64 bits, and more isn't known to addresses
// than to buffers. A loop swaps the new value in until nobody has been faster:
//
//   atomic.max(p, x)  =>  expected = 0
//                         do { old = expected; expected = cmpxchg(p, old, max(old, x)) }
//                         while (expected != old)
//
// When all lanes count at the same place, one of them can do it for all, and each knows its own
// share:
//
//   atomic.add(p, 1)  =>  if (getone) base = atomic.add(p, number of lanes)
//                         base + number of lanes below this one
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/CodeGen/AtomicExpandUtils.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

/// Operands of atomics on buffers: flags, two for the buffer, operation, place, value, compared
/// value.
enum AtomicOperand : unsigned {
  FlagsOperand = 0,
  OperationOperand = 3,
  PlaceOperand,
  ValueOperand
};
enum BufferAtomic : uint64_t { Add = 3, Subtract = 4, CompareExchange = 6, Minimum = 10, Maximum };

/// 1, -1, or 0 when the atomic does something else.
static int getStep(const Instruction &I) {
  const Value *V;
  bool IsSubtraction;
  if (auto *Atomic = dyn_cast<AtomicRMWInst>(&I)) {
    if (Atomic->getOperation() != AtomicRMWInst::Add &&
        Atomic->getOperation() != AtomicRMWInst::Sub)
      return 0;
    V = Atomic->getValOperand();
    IsSubtraction = Atomic->getOperation() == AtomicRMWInst::Sub;
  } else {
    auto &Call = cast<CallInst>(I);
    auto *Operation = dyn_cast<ConstantInt>(Call.getArgOperand(OperationOperand));
    if (!Operation || (!Operation->equalsInt(Add) && !Operation->equalsInt(Subtract)))
      return 0;
    V = Call.getArgOperand(ValueOperand);
    IsSubtraction = Operation->equalsInt(Subtract);
  }
  auto *Value = dyn_cast<ConstantInt>(V);
  if (!Value || (!Value->isOne() && !Value->isMinusOne()))
    return 0;
  return Value->isOne() != IsSubtraction ? 1 : -1;
}

/// A pixel that a kill drops goes on for its neighbours' sake. If it were chosen to count for all,
/// nobody would count. Returns the conditions that have dropped the pixels that come to Atomic, or
/// None when a branch or a loop hides them.
static Optional<SmallVector<Value *, 2>> findDropped(const Instruction &Atomic) {
  SmallVector<Value *, 2> Conditions;
  const Function *Kill = Atomic.getModule()->getFunction("llvm.zgpu.kill");
  if (!Kill || Kill->use_empty())
    return Conditions;
  const DominatorTree Dominators(const_cast<Function &>(*Atomic.getFunction()));
  for (const User *U : Kill->users()) {
    auto *Call = cast<CallInst>(U);
    if (Call->getFunction() != Atomic.getFunction())
      return None;
    if (!isPotentiallyReachable(Call, &Atomic, nullptr, &Dominators))
      continue;
    const bool IsRepeated = any_of(successors(Call->getParent()), [&](const BasicBlock *Next) {
      return isPotentiallyReachable(Next, Call->getParent(), nullptr, &Dominators);
    });
    if (IsRepeated || !Dominators.dominates(Call, &Atomic))
      return None;
    Conditions.push_back(Call->getArgOperand(0));
  }
  return Conditions;
}

bool Expander::canAggregate(const Instruction &I) const {
  const bool IsWide = I.getType()->isIntegerTy(64);
  if (!(IsWide ? Options.AggregateAtomics64 : Options.AggregateAtomics32) || !Uniformity ||
      isKernelModule(&M) || !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FIBER_ID) || !getStep(I) ||
      !findDropped(I))
    return false;
  auto IsShared = [&](unsigned Operand) {
    return Uniformity->isUniformOrConstant(I.getOperand(Operand));
  };
  if (auto *Atomic = dyn_cast<AtomicRMWInst>(&I))
    return Atomic->getPointerAddressSpace() == AddressSpace::Global &&
           (IsShared(0) || I.getMetadata(ModuleName::SharedCounter));
  return IsShared(1) && IsShared(2) && IsShared(PlaceOperand);
}

/// How many lanes of Mask there are, and how many of them below this one.
static std::pair<Value *, Value *> countLanes(IRBuilder<> &Builder, Value *Mask, unsigned Words) {
  Type *Word = Builder.getInt32Ty();
  Value *Total = Builder.getInt32(0), *Rank = Total;
  Value *Lane = createCall(Builder, Intrinsic::zgpu_get_fiber_id, {}, {});
  auto Count = [&](Value *V) { return createCallOrFold(Builder, Intrinsic::ctpop, {Word}, {V}); };
  for (unsigned I = 0; I != Words; ++I) {
    Value *Active = Builder.CreateExtractElement(Mask, uint64_t(I));
    Total = Builder.CreateAdd(Total, Count(Active));
    Value *Below = Builder.CreateNot(
        Builder.CreateShl(Builder.getInt32(~0u), Builder.CreateAnd(Lane, Builder.getInt32(31))));
    Value *Number = Builder.CreateLShr(Lane, 5);
    Below = Builder.CreateSelect(
        Builder.CreateICmpEQ(Number, Builder.getInt32(I)), Below,
        Builder.CreateSExt(Builder.CreateICmpUGT(Number, Builder.getInt32(I)), Word));
    Rank = Builder.CreateAdd(Rank, Count(Builder.CreateAnd(Active, Below)));
  }
  return {Total, Rank};
}

Value *Expander::aggregateAtomic(Instruction &Atomic, bool IsUsed) {
  const bool IsIncrement = getStep(Atomic) > 0;
  // Waves of twice the size would have lanes that the mask doesn't know.
  M.getOrInsertNamedMetadata(ModuleName::HasSubgroup);
  unsigned WaveSize;
  getSubgroupSize(M, WaveSize);
  const unsigned Words = divideCeil(WaveSize, 32);
  IRBuilder<> Builder(&Atomic);
  Type *T = Atomic.getType(), *Word = Builder.getInt32Ty();
  Value *Mask = createCall(Builder, Intrinsic::zgpu_subgroup_get_active_mask,
                           {FixedVectorType::get(Word, Words)}, {});
  auto [Total, Rank] = countLanes(Builder, Mask, Words);

  // The base goes to all lanes in uniform registers, a word in each.
  PointerType *Register = Word->getPointerTo(AddressSpace::UGPR);
  constexpr unsigned FullUniformRegister = 2;
  Value *Zero = Builder.getInt32(0), *One = Builder.getInt32(1);
  SmallVector<Value *, 2> Base;
  if (IsUsed)
    for (unsigned I = 0; I != T->getIntegerBitWidth() / 32; ++I)
      Base.push_back(createCall(Builder, Intrinsic::zgpu_alloc_temp_regs, {Register},
                                {Builder.getInt32(FullUniformRegister), One, Builder.getInt64(0)}));

  Instruction *End =
      SplitBlockAndInsertIfThen(createCall(Builder, Intrinsic::zgpu_getone, {}, {}), &Atomic,
                                /*Unreachable=*/false);
  Builder.SetInsertPoint(End);
  Value *Change = Builder.CreateZExt(Total, T);
  if (!IsIncrement)
    Change = Builder.CreateNeg(Change);
  Instruction *New = Builder.Insert(Atomic.clone());
  if (auto *RMW = dyn_cast<AtomicRMWInst>(New)) {
    RMW->setOperation(AtomicRMWInst::Add);
    RMW->setOperand(1, Change);
  } else {
    New->setOperand(OperationOperand, Builder.getInt32(Add));
    New->setOperand(ValueOperand, Change);
  }
  for (unsigned I = 0; I != Base.size(); ++I)
    createCall(Builder, Intrinsic::zgpu_iwrite_temp_regs, {Register, Word},
               {Base[I], Builder.CreateTrunc(Builder.CreateLShr(New, 32 * I), Word), Zero, One});

  Builder.SetInsertPoint(&Atomic);
  if (Base.empty())
    return UndefValue::get(T);
  Value *Result = ConstantInt::get(T, 0);
  for (unsigned I = 0; I != Base.size(); ++I) {
    Value *Part = createCall(Builder, Intrinsic::zgpu_iread_temp_regs, {Word, Register},
                             {Base[I], Zero, One});
    Result = Builder.CreateOr(Result, Builder.CreateShl(Builder.CreateZExt(Part, T), 32 * I));
  }
  Rank = Builder.CreateZExt(Rank, T);
  return IsIncrement ? Builder.CreateAdd(Result, Rank) : Builder.CreateSub(Result, Rank);
}

//===----------------------------------------------------------------------===//
// Pixels
//===----------------------------------------------------------------------===//

/// An input that the hardware makes. The shader may read it already.
static GlobalVariable *getOrCreateInput(Module &M, unsigned Id, StringRef Name) {
  NamedMDNode *Inputs = M.getOrInsertNamedMetadata(ModuleName::SymbolsInput);
  for (const MDNode *Node : Inputs->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (Info.Var && Info.getId() == Id && Info.Var->getValueType()->isIntegerTy())
      return Info.Var;
  }
  Type *Word = Type::getInt32Ty(M.getContext());
  auto *Input = new GlobalVariable(M, Word, /*isConstant=*/false, GlobalValue::ExternalLinkage,
                                   Constant::getNullValue(Word), Name);
  Input->setAlignment(Align(4));
  ZGPUSymbolInfo Info;
  Info.Var = Input;
  Info.Category = LGT_BUILTIN_INPUT;
  Info.ElementCount = 1;
  Info.IdWord = makeIntegerIdWord(Id);
  Inputs->addOperand(ZGPUSymbolInfo::writeToMDNode(M.getContext(), Info));
  return Input;
}

/// Is this a pixel of the triangle, and not one that only helps its neighbours?
Value *Expander::isCovered() {
  if (Covered)
    return Covered;
  IRBuilder<> Builder(&*F.getEntryBlock().getFirstInsertionPt());
  auto Read = [&](unsigned Id, StringRef Name) {
    GlobalVariable *Input = getOrCreateInput(M, Id, Name);
    Value *V = createCall(Builder, Intrinsic::zgpu_global_iget_reg,
                          {Input->getValueType(), Input->getType()},
                          {Input, Builder.getInt32(0), Builder.getInt32(1)});
    return Builder.CreateZExt(V, Builder.getInt32Ty());
  };
  Value *Samples = Read(Semantic::CoverageMaskInput, "$SampleMaskIn");
  if (Options.RunsPerSample)
    Samples = Builder.CreateAnd(
        Samples, Builder.CreateShl(Builder.getInt32(1), Read(Semantic::SampleId, "$SampleID")));
  return Covered = Builder.CreateIsNotNull(Samples);
}

/// Pixels that only help, or do by now, don't count, and get 0.
Value *Expander::aggregate(Instruction &Atomic) {
  auto Count = [&](Instruction &I, bool IsUsed) {
    auto *RMW = dyn_cast<AtomicRMWInst>(&I);
    return RMW && !Uniformity->isUniformOrConstant(RMW->getPointerOperand())
               ? aggregateByAddress(*RMW)
               : aggregateAtomic(I, IsUsed);
  };
  const bool IsUsed = !Atomic.use_empty();
  if (getShaderLangFirstElement(&M) != ShaderType::Fragment)
    return Count(Atomic, IsUsed);

  BasicBlock *Head = Atomic.getParent();
  IRBuilder<> Before(&Atomic);
  Value *Counts = isCovered();
  const auto Dropped = findDropped(Atomic); // must live as long as the loop
  for (Value *Condition : *Dropped)
    Counts = Before.CreateAnd(Counts, Before.CreateNot(Condition));
  Instruction *End = SplitBlockAndInsertIfThen(Counts, &Atomic, /*Unreachable=*/false);
  Instruction *Own = Atomic.clone();
  Own->insertBefore(End);
  Value *Counted = Count(*Own, IsUsed);
  Own->eraseFromParent();
  if (!IsUsed)
    return UndefValue::get(Atomic.getType());
  IRBuilder<> Builder(&Atomic.getParent()->front());
  PHINode *Result = Builder.CreatePHI(Atomic.getType(), 2);
  Result->addIncoming(ConstantInt::get(Atomic.getType(), 0), Head);
  Result->addIncoming(Counted, End->getParent());
  return Result;
}

//===----------------------------------------------------------------------===//
// 64 bits
//===----------------------------------------------------------------------===//

/// Minimum and maximum in a buffer, as a loop. Bit 6 of the flags says that numbers have signs.
Value *Expander::expandBufferAtomic64(CallInst &Call) {
  auto *Operation = dyn_cast<ConstantInt>(Call.getArgOperand(OperationOperand));
  const uint64_t Code = Operation ? Operation->getZExtValue() : 0;
  if ((Code != Minimum && Code != Maximum) || !Call.getType()->isIntegerTy(64) ||
      getTargetFeatureFlag(ChipFlag::SupportRowanAtomic64))
    return nullptr;
  const bool IsSigned = cast<ConstantInt>(Call.getArgOperand(FlagsOperand))->getZExtValue() & 64;
  const Intrinsic::ID Choose = Code == Minimum ? (IsSigned ? Intrinsic::smin : Intrinsic::umin)
                                               : (IsSigned ? Intrinsic::smax : Intrinsic::umax);
  BasicBlock *Head = Call.getParent();
  BasicBlock *Body = Head->splitBasicBlock(&Call, Head->getName() + ".body");
  BasicBlock *Exit = Body->splitBasicBlock(&Call, Head->getName() + ".exit");

  IRBuilder<> Builder(Body->getTerminator());
  PHINode *Expected = PHINode::Create(Call.getType(), 2, "", &Body->front());
  auto *Swap = cast<CallInst>(Builder.Insert(Call.clone()));
  Value *New = Builder.CreateBinaryIntrinsic(Choose, Expected, Call.getArgOperand(ValueOperand));
  Swap->moveBefore(Body->getTerminator());
  Swap->setArgOperand(OperationOperand, Builder.getInt32(CompareExchange));
  Swap->setArgOperand(ValueOperand, New);
  Swap->setArgOperand(ValueOperand + 1, Expected);
  Builder.CreateCondBr(Builder.CreateICmpEQ(Swap, Expected), Exit, Body);
  Body->getTerminator()->eraseFromParent();
  Expected->addIncoming(ConstantInt::get(Call.getType(), 0), Head);
  Expected->addIncoming(Swap, Body);
  return Swap;
}

bool Expander::expand(AtomicRMWInst &Atomic) {
  if (canAggregate(Atomic)) {
    Atomic.replaceAllUsesWith(aggregate(Atomic));
    Uniformity->forget(&Atomic);
    Atomic.eraseFromParent();
    return true;
  }
  // Exchanges need no loop, and couldn't have one.
  if (!Atomic.getType()->isIntegerTy(64) || Atomic.getOperation() == AtomicRMWInst::Xchg ||
      getTargetFeatureFlag(ChipFlag::SupportRowanAtomic64))
    return false;
  return expandAtomicRMWToCmpXchg(&Atomic, [](IRBuilder<> &Builder, Value *Address, Value *Expected,
                                              Value *New, Align Alignment, AtomicOrdering Order,
                                              SyncScope::ID Scope, Value *&HasSwapped,
                                              Value *&Old) {
    Value *Pair =
        Builder.CreateAtomicCmpXchg(Address, Expected, New, Alignment, Order,
                                    AtomicCmpXchgInst::getStrongestFailureOrdering(Order), Scope);
    Old = Builder.CreateExtractValue(Pair, 0);
    HasSwapped = Builder.CreateICmpEQ(Old, Expected);
  });
}

} // namespace zgpu
