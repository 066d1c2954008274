//===- VariablesToValues.cpp - Local variables become values --------------===//
//
//   store i32 %n, i32* %i
//   %a = load i32, i32* %i         =>   %b = add i32 %n, 1
//   %b = add i32 %a, 1
//
// In the place of LLVM's `mem2reg`, which visits for each variable all blocks in which it lives.
// Here all variables share the work:
//
//   1. Within a block, a read gives what was written or read before it.
//   2. What is left are each block's first reads and last writes. They say where a variable gets a
//      PHI: where different writes meet and somebody still reads it. 64 variables are looked at at
//      a time, a bit each.
//   3. A walk down the dominator tree gives the first reads and the PHIs their values.
//
// In long functions of shaders, members of structures and elements of arrays become variables first.
// Variables that a debugger knows are left to LLVM, which tells it about the values.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned None = ~0u;
/// In longer functions structures and arrays are taken apart here, not by `sroa`.
static constexpr size_t ManyBlocks = 1000;

namespace {

class VariablesToValues : public FunctionPass {
public:
  static char ID;
  VariablesToValues() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

/// The first read of a variable in a block, or the last write.
struct Access {
  unsigned Block, Variable;
  Instruction *I;
};

/// Variables that are written in some blocks and read in others.
class SharedVariables {
public:
  /// Accesses are in the order of the blocks, these in reverse post-order.
  SharedVariables(Function &F, ArrayRef<BasicBlock *> Blocks, ArrayRef<AllocaInst *> Variables,
                  ArrayRef<Access> FirstReads, ArrayRef<Access> LastWrites);
  void replaceReads();

private:
  static constexpr unsigned GroupSize = 64;
  using Group = uint64_t; ///< a set of variables, a bit each

  struct PlacedPHI {
    unsigned Variable;
    PHINode *PHI;
    unsigned Next; ///< of the same block
  };

  void findMeetings();
  void placePHIs(unsigned First);
  void spreadToReaders(ArrayRef<Group> Written, MutableArrayRef<Group> Alive) const;
  void visit(unsigned Block);
  void simplifyPHIs();
  void set(unsigned Variable, Value &New);

  ArrayRef<BasicBlock *> Blocks;
  ArrayRef<AllocaInst *> Variables;
  ArrayRef<Access> FirstReads, LastWrites;
  DominatorTree DT;

  DenseMap<const BasicBlock *, unsigned> Numbers;
  std::vector<SmallVector<unsigned, 2>> Predecessors;
  /// For a block with several ways to it: those from which its dominator's values may have changed.
  std::vector<SmallVector<unsigned, 2>> Between;
  std::vector<PlacedPHI> PHIs;
  std::vector<unsigned> FirstPHI; ///< of each block
  /// What the variables hold at the current place, and what they held higher up in the tree.
  std::vector<Value *> Now;
  std::vector<std::pair<unsigned, Value *>> Before;
};

} // namespace

SharedVariables::SharedVariables(Function &F, ArrayRef<BasicBlock *> Blocks,
                                 ArrayRef<AllocaInst *> Variables, ArrayRef<Access> FirstReads,
                                 ArrayRef<Access> LastWrites)
    : Blocks(Blocks), Variables(Variables), FirstReads(FirstReads), LastWrites(LastWrites), DT(F),
      Predecessors(Blocks.size()), Between(Blocks.size()), FirstPHI(Blocks.size(), None) {
  for (unsigned Block = 0; Block != Blocks.size(); ++Block)
    Numbers[Blocks[Block]] = Block;
  for (const AllocaInst *Variable : Variables)
    Now.push_back(UndefValue::get(Variable->getAllocatedType()));
}

void SharedVariables::findMeetings() {
  std::vector<unsigned> Dominator(Blocks.size()), LastMeeting(Blocks.size(), None);
  for (unsigned Block = 1; Block < Blocks.size(); ++Block) {
    Dominator[Block] = Numbers.lookup(DT.getNode(Blocks[Block])->getIDom()->getBlock());
    for (const BasicBlock *Way : predecessors(Blocks[Block]))
      if (auto Number = Numbers.find(Way); Number != Numbers.end())
        Predecessors[Block].push_back(Number->second);
  }
  for (unsigned Block = 1; Block < Blocks.size(); ++Block)
    for (unsigned Way : Predecessors[Block])
      for (; Way != Dominator[Block] && LastMeeting[Way] != Block; Way = Dominator[Way]) {
        LastMeeting[Way] = Block;
        Between[Block].push_back(Way);
      }
}

/// A variable is alive where a read may follow before a write.
void SharedVariables::spreadToReaders(ArrayRef<Group> Written, MutableArrayRef<Group> Alive) const {
  for (bool IsAgain = true; IsAgain;) {
    IsAgain = false;
    for (unsigned Block = Blocks.size(); Block-- != 0;)
      for (unsigned Way : Predecessors[Block]) {
        const Group New = Alive[Block] & ~Written[Way] & ~Alive[Way];
        Alive[Way] |= New;
        IsAgain |= New && Way >= Block; // the sweep has passed it already
      }
  }
}

void SharedVariables::placePHIs(unsigned First) {
  std::vector<Group> Written(Blocks.size()), Alive(Blocks.size()), Placed(Blocks.size());
  auto Note = [First](ArrayRef<Access> Accesses, std::vector<Group> &Where) {
    for (const Access &A : Accesses)
      if (A.Variable - First < GroupSize)
        Where[A.Block] |= Group(1) << (A.Variable - First);
  };
  Note(LastWrites, Written);
  Note(FirstReads, Alive);
  spreadToReaders(Written, Alive);
  for (bool IsAgain = true; IsAgain;) { // a PHI is a write, too
    IsAgain = false;
    for (unsigned Block = 1; Block < Blocks.size(); ++Block) {
      Group Changed = 0;
      for (unsigned Other : Between[Block])
        Changed |= Written[Other];
      const Group New = Changed & Alive[Block] & ~Placed[Block];
      Placed[Block] |= New;
      Written[Block] |= New;
      IsAgain |= New != 0;
    }
  }
  for (unsigned Block = 1; Block < Blocks.size(); ++Block)
    for (Group Left = Placed[Block]; Left; Left &= Left - 1) {
      const unsigned Variable = First + countTrailingZeros(Left);
      const AllocaInst &Memory = *Variables[Variable];
      auto *PHI = PHINode::Create(Memory.getAllocatedType(), Predecessors[Block].size(),
                                  Memory.getName(), Blocks[Block]->getFirstNonPHI());
      PHIs.push_back({Variable, PHI, FirstPHI[Block]});
      FirstPHI[Block] = PHIs.size() - 1;
    }
}

void SharedVariables::set(unsigned Variable, Value &New) {
  Before.push_back({Variable, Now[Variable]});
  Now[Variable] = &New;
}

/// Nobody has written what is read when Held is undefined. Who computes something of it gets 0, so
/// that this is a number, too.
static void replaceRead(Instruction &Read, Value &Held) {
  SmallVector<User *, 4> Readers;
  if (isa<UndefValue>(Held))
    copy_if(Read.users(), std::back_inserter(Readers),
            [&](const User *Reader) { return Reader != &Read; }); // a PHI may be its own
  Read.replaceAllUsesWith(&Held);
  Read.eraseFromParent();
  for (User *Reader : Readers)
    defineOperands(*cast<Instruction>(Reader));
}

static ArrayRef<Access> getAccesses(ArrayRef<Access> All, unsigned Block) {
  const Access *First = partition_point(All, [=](const Access &A) { return A.Block < Block; });
  const Access *End = std::find_if(First, All.end(), [=](auto &A) { return A.Block != Block; });
  return {First, End};
}

void SharedVariables::visit(unsigned Block) {
  for (unsigned I = FirstPHI[Block]; I != None; I = PHIs[I].Next)
    set(PHIs[I].Variable, *PHIs[I].PHI);
  for (const Access &Read : getAccesses(FirstReads, Block))
    replaceRead(*Read.I, *Now[Read.Variable]);
  for (const Access &Write : getAccesses(LastWrites, Block))
    set(Write.Variable, *cast<StoreInst>(Write.I)->getValueOperand());
  for (const BasicBlock *Next : successors(Blocks[Block]))
    for (unsigned I = FirstPHI[Numbers.lookup(Next)]; I != None; I = PHIs[I].Next)
      PHIs[I].PHI->addIncoming(Now[PHIs[I].Variable], Blocks[Block]);
}

/// Some only bring together what is the same on all ways. Each that goes can make others so.
void SharedVariables::simplifyPHIs() {
  const SimplifyQuery Query(Blocks.front()->getModule()->getDataLayout(), nullptr, &DT);
  for (bool IsAgain = true; IsAgain;) {
    IsAgain = false;
    for (PlacedPHI &Placed : PHIs) {
      Value *Same = Placed.PHI ? SimplifyInstruction(Placed.PHI, Query) : nullptr;
      if (!Same)
        continue;
      replaceRead(*Placed.PHI, *Same);
      Placed.PHI = nullptr;
      IsAgain = true;
    }
  }
}

void SharedVariables::replaceReads() {
  findMeetings();
  for (unsigned First = 0; First < Variables.size(); First += GroupSize)
    placePHIs(First);

  SmallVector<std::pair<const DomTreeNode *, size_t>, 32> Waiting = {{DT.getRootNode(), 0}};
  while (!Waiting.empty()) {
    const auto [Node, BeforeCount] = Waiting.pop_back_val();
    for (; Before.size() != BeforeCount; Before.pop_back())
      Now[Before.back().first] = Before.back().second;
    visit(Numbers.lookup(Node->getBlock()));
    for (const DomTreeNode *Below : Node->children())
      Waiting.push_back({Below, Before.size()});
  }

  for (const PlacedPHI &Placed : PHIs) // nothing comes from blocks that nothing leads to
    for (BasicBlock *Way : predecessors(Placed.PHI->getParent()))
      if (!Numbers.count(Way))
        Placed.PHI->addIncoming(UndefValue::get(Placed.PHI->getType()), Way);
  simplifyPHIs();
}

//===----------------------------------------------------------------------===//
// Within blocks
//===----------------------------------------------------------------------===//

namespace {

/// The accesses that are left when reads in a block that writes or reads the variable before are
/// gone.
struct OuterAccesses {
  std::vector<Access> FirstReads, LastWrites;
};

} // namespace

static OuterAccesses replaceWithinBlocks(ArrayRef<BasicBlock *> Blocks,
                                         ArrayRef<AllocaInst *> Variables) {
  struct Local {
    unsigned Block = None; ///< of what follows
    Value *Held = nullptr;
    unsigned Write = None;
  };
  std::vector<Local> Locals(Variables.size());
  DenseMap<const Value *, unsigned> Numbers(Variables.size());
  for (unsigned Variable = 0; Variable != Variables.size(); ++Variable)
    Numbers[Variables[Variable]] = Variable;

  OuterAccesses Outer;
  for (unsigned Block = 0; Block != Blocks.size(); ++Block)
    for (Instruction &I : make_early_inc_range(*Blocks[Block])) {
      const Value *Pointer = getLoadStorePointerOperand(&I);
      if (!Pointer || !isa<AllocaInst>(Pointer))
        continue;
      const auto Number = Numbers.find(Pointer);
      if (Number == Numbers.end())
        continue;
      Local &Known = Locals[Number->second];
      if (Known.Block != Block)
        Known = {Block};
      if (auto *Write = dyn_cast<StoreInst>(&I)) {
        Known.Held = Write->getValueOperand();
        if (Known.Write == None) {
          Known.Write = Outer.LastWrites.size();
          Outer.LastWrites.push_back({Block, Number->second, Write});
        } else {
          std::exchange(Outer.LastWrites[Known.Write].I, Write)->eraseFromParent();
        }
      } else if (Known.Held) {
        I.replaceAllUsesWith(Known.Held);
        I.eraseFromParent();
      } else {
        Known.Held = &I;
        Outer.FirstReads.push_back({Block, Number->second, &I});
      }
    }
  return Outer;
}

/// Leaves only variables that a block reads without writing them first.
static SmallVector<AllocaInst *, 64> takeShared(ArrayRef<AllocaInst *> Variables,
                                                OuterAccesses &Outer) {
  std::vector<unsigned> Numbers(Variables.size(), None);
  for (const Access &Read : Outer.FirstReads)
    Numbers[Read.Variable] = 0;
  SmallVector<AllocaInst *, 64> Shared;
  for (unsigned Variable = 0; Variable != Variables.size(); ++Variable)
    if (Numbers[Variable] != None) {
      Numbers[Variable] = Shared.size();
      Shared.push_back(Variables[Variable]);
    }
  for (Access &Read : Outer.FirstReads)
    Read.Variable = Numbers[Read.Variable];
  for (Access &Write : Outer.LastWrites)
    Write.Variable = Numbers[Write.Variable];
  erase_if(Outer.LastWrites, [](const Access &Write) { return Write.Variable == None; });
  return Shared;
}

static void turnToValues(Function &F, ArrayRef<AllocaInst *> Variables) {
  const ReversePostOrderTraversal<Function *> Order(&F);
  const std::vector<BasicBlock *> Blocks(Order.begin(), Order.end());
  OuterAccesses Outer = replaceWithinBlocks(Blocks, Variables);
  if (const auto Shared = takeShared(Variables, Outer); !Shared.empty())
    SharedVariables(F, Blocks, Shared, Outer.FirstReads, Outer.LastWrites).replaceReads();

  // What is left: last writes, marks of lifetimes, and reads to which nothing leads.
  for (AllocaInst *Variable : Variables) {
    for (User *Left : make_early_inc_range(Variable->users())) {
      if (isa<LoadInst>(Left))
        Left->replaceAllUsesWith(UndefValue::get(Left->getType()));
      for (User *Mark : make_early_inc_range(Left->users()))
        cast<Instruction>(Mark)->eraseFromParent();
      cast<Instruction>(Left)->eraseFromParent();
    }
    Variable->eraseFromParent();
  }
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

/// Inlined functions say how long their variables live.
static bool isLifetimeMark(const User *U) {
  auto IsMark = [](const User *U) { return cast<Instruction>(U)->isLifetimeStartOrEnd(); };
  return IsMark(U) || (isa<BitCastInst>(U) && all_of(U->users(), IsMark));
}

static bool canBecomeValue(AllocaInst &Variable) {
  return all_of(Variable.users(), [&](User *U) {
    if (auto *Write = dyn_cast<StoreInst>(U);
        Write && (Write->isVolatile() || Write->getValueOperand() == &Variable))
      return false;
    if (auto *Read = dyn_cast<LoadInst>(U); Read && Read->isVolatile())
      return false;
    return isa<LoadInst, StoreInst>(U) ? getLoadStoreType(U) == Variable.getAllocatedType()
                                       : isLifetimeMark(U);
  });
}

//===----------------------------------------------------------------------===//
// Structures and arrays
//===----------------------------------------------------------------------===//

/// Is it an address of a part, and not of what lies beside the whole?
static bool isPartAddress(const GetElementPtrInst &Gep) {
  return Gep.getNumIndices() > 1 && match(Gep.getOperand(1), PatternMatch::m_Zero());
}

/// Does whoever has the address of a member read and write nothing else?
static bool staysInside(const Value &Address) {
  return all_of(Address.users(), [&](const User *U) {
    if (auto *Gep = dyn_cast<GetElementPtrInst>(U))
      return isPartAddress(*Gep) && staysInside(*Gep);
    auto *Write = dyn_cast<StoreInst>(U);
    return isa<LoadInst>(U) || (Write && Write->getValueOperand() != &Address);
  });
}

static bool isMemberAddress(const User *U) {
  auto *Gep = dyn_cast<GetElementPtrInst>(U);
  if (!Gep || !isPartAddress(*Gep))
    return false;
  auto *Number = dyn_cast<ConstantInt>(Gep->getOperand(2));
  auto *Array = dyn_cast<ArrayType>(Gep->getSourceElementType());
  return Number && (!Array || Number->getValue().ult(Array->getNumElements())) && staysInside(*Gep);
}

/// Each member becomes a variable of its own.
static void splitAggregate(AllocaInst &Variable) {
  SmallDenseMap<uint64_t, AllocaInst *, 64> Members;
  for (User *U : make_early_inc_range(Variable.users())) {
    auto *Gep = dyn_cast<GetElementPtrInst>(U);
    if (!Gep) { // how long it lives
      for (User *Mark : make_early_inc_range(U->users()))
        cast<Instruction>(Mark)->eraseFromParent();
      cast<Instruction>(U)->eraseFromParent();
      continue;
    }
    AllocaInst *&Member = Members[cast<ConstantInt>(Gep->getOperand(2))->getZExtValue()];
    if (!Member) {
      Value *const Place[] = {Gep->getOperand(1), Gep->getOperand(2)};
      Type *Ty = Variable.getAllocatedType();
      const DataLayout &DL = Variable.getModule()->getDataLayout();
      Member = new AllocaInst(
          GetElementPtrInst::getIndexedType(Ty, Place), Variable.getAddressSpace(), nullptr,
          commonAlignment(Variable.getAlign(), DL.getIndexedOffsetInType(Ty, Place)),
          Variable.getName(), &Variable); // as aligned as accesses may know
    }
    Value *Address = Member;
    if (Gep->getNumIndices() > 2) {
      SmallVector<Value *, 4> Indices(Gep->idx_begin() + 1, Gep->idx_end());
      Indices[0] = Gep->getOperand(1);
      Address = GetElementPtrInst::CreateInBounds(Member->getAllocatedType(), Member, Indices,
                                                  Gep->getName(), Gep);
    }
    Gep->replaceAllUsesWith(Address);
    Gep->eraseFromParent();
  }
  Variable.eraseFromParent();
}

/// LLVM's `sroa` does so, too, but then visits for each member all blocks in which it lives.
static bool splitAggregates(Function &F) {
  SmallVector<AllocaInst *, 16> Waiting;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I);
        Variable && Variable->getAllocatedType()->isAggregateType() &&
        !Variable->isArrayAllocation() && !Variable->isUsedByMetadata() &&
        all_of(Variable->users(),
               [](const User *U) { return isMemberAddress(U) || isLifetimeMark(U); }))
      Waiting.push_back(Variable);
  for (AllocaInst *Variable : Waiting)
    splitAggregate(*Variable);
  return !Waiting.empty();
}

bool VariablesToValues::runOnFunction(Function &F) {
  bool Changed = false;
  // In C, an index into one row of an array also reaches the next ones.
  if (F.size() > ManyBlocks && !isKernelModule(F.getParent()))
    while (splitAggregates(F)) // in one another
      Changed = true;
  for (;; Changed = true) { // the address of a variable may be what another one held
    SmallVector<AllocaInst *, 64> Variables, KnownToDebugger;
    for (Instruction &I : F.getEntryBlock())
      if (auto *Variable = dyn_cast<AllocaInst>(&I); Variable && canBecomeValue(*Variable))
        (Variable->isUsedByMetadata() ? KnownToDebugger : Variables).push_back(Variable);
    if (Variables.empty() && KnownToDebugger.empty())
      return Changed;
    if (!Variables.empty())
      turnToValues(F, Variables);
    if (!KnownToDebugger.empty()) {
      DominatorTree DT(F);
      PromoteMemToReg(KnownToDebugger, DT);
    }
  }
}

char VariablesToValues::ID = 0;
static PassEntry<VariablesToValues> Entry("variables-to-values", "Local variables become values");

FunctionPass *createVariablesToValuesPass() { return new VariablesToValues(); }

} // namespace zgpu
