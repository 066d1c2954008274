//===- BlockIndices.cpp - Which block of an array an access means -----------===//

#include "Program/NamedPointers/BlockIndices.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

Value *getAccessedPointer(const Instruction *I) {
  if (const Value *Pointer = getLoadStorePointerOperand(I))
    return const_cast<Value *>(Pointer);
  if (auto *Update = dyn_cast<AtomicRMWInst>(I))
    return const_cast<Value *>(Update->getPointerOperand());
  if (auto *Exchange = dyn_cast<AtomicCmpXchgInst>(I))
    return const_cast<Value *>(Exchange->getPointerOperand());

  unsigned ID = zgpu::getIntrinsicID(I);
  if (ID == Intrinsic::zgpu_create_resource_handle)
    return cast<CallInst>(I)->getArgOperand(4);
  if (!Intrinsic::isGpuIntrinsic(ID))
    return nullptr;
  StringRef Name = Intrinsic::getInfo(ID).Name;
  bool IsAccess = ID == Intrinsic::zgpu_get_ssbo_unsized_array_length ||
                  Name.startswith("llvm.zgpu.vkptr.") ||
                  (Name.startswith("llvm.zgpu.atomic") && Name.endswith(".oob"));
  return IsAccess ? cast<CallInst>(I)->getArgOperand(0) : nullptr;
}

static bool isAnchor(const Value *V) {
  unsigned ID = zgpu::getIntrinsicID(V);
  return ID == Intrinsic::zgpu_ubo_index || ID == Intrinsic::zgpu_ssbo_index;
}

void BlockIndices::markAnchored(Instruction *Anchor) {
  SmallVector<Instruction *, 16> Work = {Anchor};
  while (!Work.empty()) {
    Instruction *I = Work.pop_back_val();
    if (!Anchored.insert(I).second)
      continue;
    for (User *U : I->users())
      if (isa<BinaryOperator>(U) || isa<GetElementPtrInst>(U) || isa<CastInst>(U) ||
          isa<PHINode>(U) || isa<SelectInst>(U) || isAnchor(U))
        Work.push_back(cast<Instruction>(U));
  }
}

BlockIndices::Block BlockIndices::getBlock(Value *Address) {
  // Without a call the address lies in the first block.
  Type *Int32 = Type::getInt32Ty(Address->getContext());
  if (!Anchored.contains(Address))
    return {ConstantInt::get(Int32, 0), {}};
  if (auto It = Blocks.find(Address); It != Blocks.end())
    return It->second;

  auto *I = cast<Instruction>(Address);
  Block Result;
  if (isAnchor(I)) {
    Result = {cast<CallInst>(I)->getArgOperand(1), zgpu::getResourceUsageMetadata(*I)};
  } else if (auto *Phi = dyn_cast<PHINode>(I)) {
    auto *Index = PHINode::Create(Int32, Phi->getNumIncomingValues(), "", Phi);
    Result.Index = Index;
    Blocks[Address] = Result; // an address that moves in a loop comes back here
    for (unsigned K = 0; K != Phi->getNumIncomingValues(); ++K)
      Index->addIncoming(getBlock(Phi->getIncomingValue(K)).Index, Phi->getIncomingBlock(K));
  } else if (auto *Select = dyn_cast<SelectInst>(I)) {
    Value *True = getBlock(Select->getTrueValue()).Index;
    Value *False = getBlock(Select->getFalseValue()).Index;
    Result.Index = SelectInst::Create(Select->getCondition(), True, False, "", Select);
  } else {
    Value *Inner = *find_if(I->operands(), [&](Value *V) { return Anchored.contains(V); });
    Result = getBlock(Inner);
  }
  return Blocks[Address] = Result;
}

BlockIndices::BlockIndices(Module &M) {
  SmallVector<CallInst *, 16> Anchors;
  for (Function &F : M)
    if (F.isDeclaration() && (zgpu::getIntrinsicID(F) == Intrinsic::zgpu_ubo_index ||
                              zgpu::getIntrinsicID(F) == Intrinsic::zgpu_ssbo_index))
      for (User *U : F.users())
        Anchors.push_back(cast<CallInst>(U));
  if (Anchors.empty())
    return;
  for (CallInst *Anchor : Anchors)
    markAnchored(Anchor);

  SmallVector<Instruction *, 32> Work;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (Value *Pointer = getAccessedPointer(&I); Pointer && Anchored.contains(Pointer))
        Work.push_back(&I);
  for (Instruction *I : Work)
    Accesses[I] = getBlock(getAccessedPointer(I));

  Anchored.clear();
  Blocks.clear();
  for (CallInst *Anchor : Anchors) {
    Anchor->replaceAllUsesWith(Anchor->getArgOperand(0));
    Anchor->eraseFromParent();
  }
}

Value *BlockIndices::getBlockIndex(const Instruction *Access) const {
  auto It = Accesses.find(Access);
  return It == Accesses.end() ? nullptr : static_cast<Value *>(It->second.Index);
}

ArrayRef<zgpu::ResourceUsage> BlockIndices::getUsage(const Instruction *Access) const {
  auto It = Accesses.find(Access);
  return It == Accesses.end() ? ArrayRef<zgpu::ResourceUsage>() : It->second.Usage;
}

} // namespace zcc
