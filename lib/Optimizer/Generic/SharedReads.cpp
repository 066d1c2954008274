#include "Optimizer/Generic/SharedReads.h"
#include "Analysis/KnownBits.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Generic/GpuAA.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool isGroupBarrier(const Instruction &I) {
  const unsigned ID = getIntrinsicID(&I);
  return ID == Intrinsic::tessaly_barrier || ID == Intrinsic::zgpu_work_group_barrier;
}

/// Does I read an element of a shared variable? Its address counts from the variable's begin. That
/// of a known element is a constant.
static bool readsSharedElement(const Instruction &I) {
  auto *Load = dyn_cast<LoadInst>(&I);
  if (!Load || !Load->isSimple() || !isSharedSymbol(*I.getModule(), Load->getPointerOperandType()))
    return false;
  auto *Element = dyn_cast<GetElementPtrInst>(Load->getPointerOperand());
  return Element ? isa<ConstantPointerNull>(Element->getPointerOperand()) &&
                       isa<ConstantInt>(Element->getOperand(1)) &&
                       cast<ConstantInt>(Element->getOperand(1))->isZero()
                 : isa<Constant>(Load->getPointerOperand());
}

SharedReads::SharedReads(Function &F) {
  // Who calls a function may write in front of the call and behind it.
  if (F.use_empty() && F.getParent()->getNamedMetadata(ModuleName::SymbolsShared))
    numberPhases(F);
}

void SharedReads::numberPhases(Function &F) {
  DenseMap<const BasicBlock *, std::pair<unsigned, unsigned>> Ends;
  unsigned Phase = 0;
  for (const BasicBlock &Block : F) {
    const unsigned First = Phase;
    for (const Instruction &I : Block) {
      if (isGroupBarrier(I)) {
        ++Phase;
        continue;
      }
      if (readsSharedElement(I))
        Reads[&I] = Phase;
      if (!I.mayWriteToMemory())
        continue;
      auto *Call = dyn_cast<CallBase>(&I);
      if (!Call || Intrinsic::hasTrait(getIntrinsicID(Call), Intrinsic::Atomic)) {
        auto *Pointer = find_if(I.operands(), [](const Value *Operand) {
          return Operand->getType()->isPointerTy() && !isa<Function>(Operand);
        });
        Writes.push_back({Phase, Pointer == I.op_end() ? nullptr : (*Pointer)->getType()});
      } else if (!getIntrinsicID(Call)) {
        Writes.push_back({Phase, nullptr});
      }
    }
    Ends[&Block] = {First, Phase++};
  }
  Phases.grow(Phase);
  for (const BasicBlock &Block : F)
    for (const BasicBlock *Next : successors(&Block))
      Phases.join(Ends[&Block].second, Ends[Next].first);
}

bool SharedReads::isQuiet(const Instruction &I) const {
  const auto Read = Reads.find(&I);
  if (Read == Reads.end())
    return false;
  const Module &M = *I.getModule();
  const Type *Variable = cast<LoadInst>(I).getPointerOperandType();
  return none_of(Writes, [&](const Write &W) {
    return Phases.findLeader(W.Phase) == Phases.findLeader(Read->second) &&
           (!W.Pointer ||
            W.Pointer->getPointerAddressSpace() == Variable->getPointerAddressSpace() ||
            canSpacesMeet(M, W.Pointer, Variable));
  });
}

void SharedReads::guard(LoadInst &Load, Value *Condition, bool IsNeeded) {
  auto *Element = dyn_cast<GetElementPtrInst>(Load.getPointerOperand());
  if (!Element)
    return;
  const DataLayout &DL = Load.getModule()->getDataLayout();
  IRBuilder<> Builder(&Load);
  SmallVector<Value *, 4> Indices(Element->idx_begin(), Element->idx_end());
  bool IsLimited = false;
  Type *Outer = Element->getSourceElementType();
  for (Value *&Index : drop_begin(Indices)) {
    const uint64_t Count = isa<ArrayType>(Outer) ? Outer->getArrayNumElements() : 0;
    Outer = GetElementPtrInst::getTypeAtIndex(Outer, Index);
    if (isa<Constant>(Index) || gpuKnownBits(Index, DL).getMaxValue().ult(Count))
      continue;
    Value *First = ConstantInt::get(Index->getType(), 0);
    Index = IsNeeded ? Builder.CreateSelect(Condition, Index, First)
                     : Builder.CreateSelect(Condition, First, Index);
    IsLimited = true;
  }
  if (IsLimited)
    Load.setOperand(0, Builder.CreateGEP(Element->getSourceElementType(),
                                         Element->getPointerOperand(), Indices));
}

} // namespace zgpu
