#include "Foundation/KernelResources.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool isNamed(const MDNode *Node, StringRef Name) {
  auto *Text =
      Node && Node->getNumOperands() ? dyn_cast_or_null<MDString>(Node->getOperand(0)) : nullptr;
  return Text && Text->getString() == Name;
}

SmallVector<uint32_t, 8> getKernelResources(const Function &Kernel, StringRef Entry,
                                            StringRef ListName) {
  SmallVector<uint32_t, 8> Numbers;
  const NamedMDNode *List = Kernel.getParent()->getNamedMetadata(ListName);
  if (!List)
    return Numbers;
  for (const MDNode *Node : List->operands()) {
    if (!Node->getNumOperands() ||
        mdconst::dyn_extract_or_null<Function>(Node->getOperand(0)) != &Kernel)
      continue;
    for (const MDOperand &Operand : drop_begin(Node->operands())) {
      auto *Found = dyn_cast_or_null<MDNode>(Operand);
      if (!isNamed(Found, Entry))
        continue;
      for (const MDOperand &Number : drop_begin(Found->operands())) {
        auto *Value = mdconst::dyn_extract_or_null<ConstantInt>(Number);
        Numbers.push_back(Value ? Value->getLimitedValue() : 0);
      }
      return Numbers;
    }
  }
  return Numbers;
}

void setKernelResourceMetadata(Function &Kernel, ArrayRef<uint32_t> ArgumentSlots,
                               ArrayRef<uint32_t> SamplerLiterals) {
  LLVMContext &Context = Kernel.getContext();
  SmallVector<Metadata *, 3> Node = {ConstantAsMetadata::get(&Kernel)};
  auto Add = [&](StringRef Entry, ArrayRef<uint32_t> Numbers) {
    if (Numbers.empty())
      return;
    SmallVector<Metadata *, 16> Operands = {MDString::get(Context, Entry)};
    for (uint32_t Number : Numbers)
      Operands.push_back(
          ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), Number)));
    Node.push_back(MDNode::get(Context, Operands));
  };
  Add(ArgumentSlotEntry, ArgumentSlots);
  Add(SamplerLiteralEntry, SamplerLiterals);
  if (Node.size() > 1)
    Kernel.getParent()
        ->getOrInsertNamedMetadata(ModuleName::OpenclResourceUsage)
        ->addOperand(MDNode::get(Context, Node));
}

bool isImagePointer(const Type *T) {
  auto *Pointer = dyn_cast<PointerType>(T);
  auto *Struct = Pointer && !Pointer->isOpaque()
                     ? dyn_cast<StructType>(Pointer->getNonOpaquePointerElementType())
                     : nullptr;
  return Struct && Struct->isOpaque() && Struct->hasName() && !Struct->getName().startswith("pipe");
}

static bool startsKernelsOrCalls(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_get_kek_device_queue_reg:
  case Intrinsic::zgpu_get_kek_event_queue_reg:
  case Intrinsic::zgpu_get_kek_profiling_buffer_reg:
  case Intrinsic::zgpu_get_kek_work_group_size:
    return true;
  }
  auto *Call = dyn_cast<CallBase>(&I);
  const Function *Callee = Call ? Call->getCalledFunction() : nullptr;
  return Callee && !Callee->isDeclaration();
}

bool usesEnqueueOrSubroutines(const Module &M) {
  return any_of(M, [](const Function &F) {
    return !F.isDeclaration() && (getIRAttribute(F, IRAttribute::_enqueued_block_invoker_) ||
                                  any_of(instructions(F), startsKernelsOrCalls));
  });
}

} // namespace zgpu
