#include "Optimizer/Generic/MemoryStates.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Generic/GpuAA.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

MemoryStates::MemoryStates(const DominatorTree &DT, ArrayRef<BasicBlock *> Blocks)
    : DT(DT), Blocks(Blocks), Written(Blocks.size()) {
  std::vector<Access> Accesses;
  for (unsigned Number = 0; Number != Blocks.size(); ++Number) {
    Numbers[Blocks[Number]] = Number;
    for (const Instruction &I : *Blocks[Number]) {
      ++InstructionCount;
      if (I.mayReadOrWriteMemory())
        Accesses.push_back({Number, &I});
    }
  }
  addSpaces(*Blocks.front()->getModule(), Accesses);
  AtEnd.resize(Blocks.size() * GroupCount);
  for (const auto &[Block, I] : Accesses)
    Written[Block] |= getWritten(*I);
}

void MemoryStates::addSpaces(const Module &M, ArrayRef<Access> Accesses) {
  const SmallSet<unsigned, 8> UniformSpaces = findUniformSpaces(M);
  SmallVector<const Type *, 8> Pointers;
  for (const Access &A : Accesses) {
    const Value *Pointer = getLoadStorePointerOperand(A.second);
    if (!Pointer || GroupCount == MostGroups)
      continue;
    const Type *Type = Pointer->getType();
    if (!Spaces.insert({Type->getPointerAddressSpace(), GroupCount}).second)
      continue;
    const unsigned Group = GroupCount++;
    Changed[Group] = 1 << All;
    if (Type->getPointerAddressSpace() == AddressSpace::Constant ||
        UniformSpaces.contains(Type->getPointerAddressSpace()))
      continue; // no write changes these
    Changed[Group] |= Groups(1) << Group;
    Changed[All] |= Groups(1) << Group;
    for (const llvm::Type *Other : Pointers) {
      const unsigned OtherGroup = Spaces[Other->getPointerAddressSpace()];
      if (canSpacesMeet(M, Type, Other)) {
        Changed[Group] |= Groups(1) << OtherGroup;
        Changed[OtherGroup] |= Groups(1) << Group;
      }
    }
    Pointers.push_back(Type);
  }
}

unsigned MemoryStates::getGroup(const Value &Pointer) const {
  auto Space = Spaces.find(Pointer.getType()->getPointerAddressSpace());
  return Space == Spaces.end() ? All : Space->second;
}

MemoryStates::Groups MemoryStates::getWritten(const Instruction &I) const {
  if (!I.mayWriteToMemory() || getIntrinsicID(&I) == Intrinsic::zgpu_kill)
    return 0;
  if (auto *Store = dyn_cast<StoreInst>(&I); Store && Store->isUnordered())
    return Changed[getGroup(*Store->getPointerOperand())];
  auto *Call = dyn_cast<CallBase>(&I);
  if (Call && Call->onlyAccessesInaccessibleMemory())
    return 1 << All;
  if (!Call || !Call->onlyAccessesArgMemory())
    return Changed[All];
  Groups Found = 1 << All;
  for (const Value *Argument : Call->args())
    if (Argument->getType()->isPointerTy())
      Found |= Changed[getGroup(*Argument)];
  return Found;
}

void MemoryStates::renew(Groups New) {
  if (!New)
    return;
  ++NewestState;
  for (unsigned Group = 0; Group != GroupCount; ++Group)
    if (New >> Group & 1)
      Now[Group] = NewestState;
}

void MemoryStates::pass(const Instruction &I) { renew(getWritten(I)); }

/// What the loops write that begin with this block.
MemoryStates::Groups MemoryStates::getWrittenInLoop(unsigned First) const {
  Groups Found = 0;
  DenseSet<unsigned> Members = {First};
  SmallVector<unsigned, 16> Worklist = {First};
  while (!Worklist.empty()) {
    const unsigned Member = Worklist.pop_back_val();
    Found |= Written[Member];
    for (const BasicBlock *Before : predecessors(Blocks[Member])) {
      auto Number = Numbers.find(Before);
      if (Number == Numbers.end() || Number->second < First)
        continue; // nothing leads there, or it leads into the loop
      if (!DT.dominates(Blocks[First], Before))
        return ~Groups(0); // the loop can begin elsewhere, too
      if (Members.insert(Number->second).second)
        Worklist.push_back(Number->second);
    }
  }
  return Found;
}

void MemoryStates::enter(unsigned Block) {
  if (!Block)
    return;
  bool IsFirst = true, IsLoop = false;
  Groups Different = 0;
  for (const BasicBlock *Before : predecessors(Blocks[Block])) {
    auto Found = Numbers.find(Before);
    if (Found == Numbers.end())
      continue; // nothing leads there
    if (Found->second >= Block) {
      IsLoop = true;
      continue;
    }
    const ArrayRef<unsigned> Other = getAtEnd(Found->second);
    if (std::exchange(IsFirst, false))
      copy(Other, Now.begin());
    for (unsigned Group = 0; Group != GroupCount; ++Group)
      Different |= Groups(Now[Group] != Other[Group]) << Group;
  }
  renew(IsLoop ? Different | getWrittenInLoop(Block) : Different);
}

} // namespace zgpu
