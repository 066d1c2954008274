//===- VariableDescriptors.cpp - Buffers that the shader chooses ----------===//
//
// Instructions hold the number of a descriptor set as a constant. A pointer that may lead
// into buffers of several sets makes it a value, and each access gets a copy for each set:
//
//   store(%set, ...)   =>   switch i32 %set, label %none [ i32 1, label %a  i32 3, label %b ]
//
// A load that has two to choose from reads both and selects.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

/// The argument with the descriptor set; 0 for calls that access no buffer.
static unsigned getDescriptorArgument(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_store_uav:
  case Intrinsic::zgpu_atomic_op_uav:
  case Intrinsic::zgpu_atomic64_op_uav:
  case Intrinsic::zgpu_uav_resfmt:
  case Intrinsic::zgpu_uav_resinfo:
    return 1;
  case Intrinsic::zgpu_atomic64_add_oob:
  case Intrinsic::zgpu_atomic64_and_oob:
  case Intrinsic::zgpu_atomic64_imax_oob:
  case Intrinsic::zgpu_atomic64_imin_oob:
  case Intrinsic::zgpu_atomic64_or_oob:
  case Intrinsic::zgpu_atomic64_umax_oob:
  case Intrinsic::zgpu_atomic64_umin_oob:
  case Intrinsic::zgpu_atomic64_xchg_oob:
  case Intrinsic::zgpu_atomic64_xor_oob:
    return 7;
  case Intrinsic::zgpu_atomic64_cmp_xchg_oob:
    return 8;
  default:
    return 0;
  }
}

/// The sets that Descriptor can be, or all that the chip has. Code generation refuses others.
static SmallVector<uint64_t, 8> collectDescriptorSets(Value *Descriptor) {
  const unsigned Last = getChipValue(ChipValue::ZV_MAX_BINDLESS_BASE);
  SmallSetVector<uint64_t, 8> Sets;
  SmallSetVector<Value *, 8> Sources;
  Sources.insert(Descriptor);
  for (unsigned I = 0; I != Sources.size(); ++I) {
    Value *Source = Sources[I];
    if (auto *Number = dyn_cast<ConstantInt>(Source)) {
      if (!Number->isMinusOne()) // a null pointer leads into none
        Sets.insert(Number->getZExtValue());
    } else if (auto *Select = dyn_cast<SelectInst>(Source)) {
      Sources.insert(Select->getTrueValue());
      Sources.insert(Select->getFalseValue());
    } else if (auto *Phi = dyn_cast<PHINode>(Source)) {
      Sources.insert(Phi->op_begin(), Phi->op_end());
    } else {
      Sets.clear();
      for (uint64_t Set = 0; Set <= Last; ++Set)
        Sets.insert(Set);
      break;
    }
  }
  return Sets.takeVector();
}

static CallInst *copyWithDescriptor(const CallInst &Access, unsigned Argument, Constant *Set,
                                    Instruction *InsertBefore) {
  auto *Copy = cast<CallInst>(Access.clone());
  Copy->setArgOperand(Argument, Set);
  Copy->insertBefore(InsertBefore);
  return Copy;
}

static void expandToSwitch(CallInst &Access, unsigned Argument) {
  Value *Descriptor = Access.getArgOperand(Argument);
  SmallVector<uint64_t, 8> Sets = collectDescriptorSets(Descriptor);
  LLVMContext &Context = Access.getContext();
  BasicBlock *Head = Access.getParent();
  BasicBlock *Tail = Head->splitBasicBlock(&Access);
  auto MakeBlock = [&](BasicBlock *Before) {
    auto *Block = BasicBlock::Create(Context, "", Head->getParent(), Before);
    BranchInst::Create(Tail, Block)->setDebugLoc(Access.getDebugLoc());
    return Block;
  };
  BasicBlock *None = MakeBlock(Tail);
  Head->getTerminator()->eraseFromParent();
  auto *Switch = SwitchInst::Create(Descriptor, None, Sets.size(), Head);
  Switch->setDebugLoc(Access.getDebugLoc());

  PHINode *Result = nullptr;
  if (!Access.getType()->isVoidTy()) {
    Result = PHINode::Create(Access.getType(), Sets.size() + 1, "", &Tail->front());
    Result->addIncoming(UndefValue::get(Access.getType()), None);
  }
  for (uint64_t Set : Sets) {
    BasicBlock *Case = MakeBlock(None);
    auto *Number = cast<ConstantInt>(ConstantInt::get(Descriptor->getType(), Set));
    Switch->addCase(Number, Case);
    CallInst *Copy = copyWithDescriptor(Access, Argument, Number, Case->getTerminator());
    if (Result)
      Result->addIncoming(Copy, Case);
  }
  if (Result)
    Access.replaceAllUsesWith(Result);
  Access.eraseFromParent();
}

/// Two loads are cheaper than a branch. Two stores or atomics would change both buffers. Each load
/// needs the number that its buffer has in its set: the other set may have none of this number.
static bool expandToSelect(CallInst &Access, unsigned Argument) {
  auto *Choice = dyn_cast<SelectInst>(Access.getArgOperand(Argument));
  if (getIntrinsicID(&Access) != Intrinsic::zgpu_load_uav || !Choice)
    return false;
  auto *True = dyn_cast<ConstantInt>(Choice->getTrueValue());
  auto *False = dyn_cast<ConstantInt>(Choice->getFalseValue());
  if (!True || !False)
    return false;
  constexpr unsigned NumberArgument = 2;
  Value *Number = Access.getArgOperand(NumberArgument), *Numbers[] = {Number, Number};
  if (!isa<Constant>(Number)) {
    auto *Chosen = dyn_cast<SelectInst>(Number);
    if (!Chosen || Chosen->getCondition() != Choice->getCondition())
      return false;
    Numbers[0] = Chosen->getTrueValue();
    Numbers[1] = Chosen->getFalseValue();
  }
  auto *First = copyWithDescriptor(Access, Argument, True, &Access);
  auto *Second = copyWithDescriptor(Access, Argument, False, &Access);
  First->setArgOperand(NumberArgument, Numbers[0]);
  Second->setArgOperand(NumberArgument, Numbers[1]);
  Access.replaceAllUsesWith(
      IRBuilder<>(&Access).CreateSelect(Choice->getCondition(), First, Second));
  Access.eraseFromParent();
  return true;
}

bool expandVariableDescriptorAccesses(Module &M, std::string &InfoText) {
  SmallVector<CallInst *, 8> Accesses;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (unsigned Argument = getDescriptorArgument(I))
        if (!isa<ConstantInt>(cast<CallInst>(I).getArgOperand(Argument)))
          Accesses.push_back(cast<CallInst>(&I));

  // Buffers in slots of the hardware belong to no set, also when a pointer comes from memory.
  if (!M.getNamedMetadata(ModuleName::BindlessUav)) {
    for (CallInst *Access : Accesses) {
      const unsigned Argument = getDescriptorArgument(*Access);
      Access->setArgOperand(Argument,
                            ConstantInt::getSigned(Access->getArgOperand(Argument)->getType(), -1));
    }
    return false;
  }

  // From the end, or each split would move the rest of a long block once more.
  for (CallInst *Access : reverse(Accesses)) {
    unsigned Argument = getDescriptorArgument(*Access);
    if (!expandToSelect(*Access, Argument))
      expandToSwitch(*Access, Argument);
  }
  if (Accesses.empty())
    return false;
  InfoText += "Warning: variable pointers to SSBOs in the different descriptor sets are used";
  return true;
}

} // namespace zcc
