//===- PropagateInvariant.cpp - Exact values all the way up ---------------===//
//
// Two shaders that compute `invariant gl_Position` by the same text must get the same
// bits, and a `precise` value must be computed as it is written. Front ends mark the
// instructions that give such a value. All that it depends on loses fast-math flags here,
// so nobody reassociates or contracts it later:
//
//   %a = fmul fast float %x, %y             =>  %a = fmul nnan ninf nsz float %x, %y
//   %p = fadd fast float %a, %z, !invariant     %p = fadd nnan ninf nsz float %a, %z, !invariant
//
// A `precise` value loses all of them. And who reads one takes it as a whole: `c - e` mustn't
// become `c - b + (s - a)`, where e is what s has lost. Nor may `c - e - d`, so the sums that such
// a sum goes into aren't reassociated, either.
//
// Values are followed through operands, through the private memory in which they were
// kept, and, for `invariant`, through the conditions that decide whether they are computed.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;

namespace zgpu {

namespace {

/// The values that exact results depend on, found from the results backwards.
class ExactValues {
public:
  /// Clear takes from an instruction the flags that would change results.
  explicit ExactValues(void (*Clear)(Instruction &)) : Clear(Clear) {}

  bool KeepMultiplyByOne = false;

  /// Starts at an instruction with the mark.
  void seed(Instruction &I) {
    if (!Visited.insert(&I).second)
      return;
    Clear(I);
    Worklist.push_back(&I);
  }

  /// Clears the flags of V and follows what it depends on.
  void mark(Value *V) {
    auto *I = dyn_cast_or_null<Instruction>(V);
    if (!I || !Visited.insert(I).second)
      return;
    Worklist.push_back(I);
    if (!KeepMultiplyByOne || !isMultiplyByOne(*I))
      Clear(*I);
  }

  /// Follows all values. Calls Visit with each.
  void run(function_ref<void(Instruction &)> Visit) {
    while (!Worklist.empty()) {
      Instruction *I = Worklist.pop_back_val();
      if (auto *Store = dyn_cast<StoreInst>(I))
        markStoredThrough(Store->getPointerOperand());
      else if (isa<AllocaInst, GetElementPtrInst>(I))
        markStoredThrough(I);
      if (auto *Call = dyn_cast<CallInst>(I);
          Call && Call->getCalledFunction() && !Call->getCalledFunction()->isIntrinsic())
        continue;
      for (Value *Operand : I->operands())
        mark(Operand);
      Visit(*I);
    }
  }

private:
  static bool isMultiplyByOne(const Instruction &I) {
    using namespace PatternMatch;
    return I.getOpcode() == Instruction::FMul &&
           (match(I.getOperand(0), m_FPOne()) || match(I.getOperand(1), m_FPOne()));
  }

  /// A value that is read from memory is one that was written there.
  void markStoredThrough(Value *Pointer) {
    if (!isa<AllocaInst, GetElementPtrInst>(Pointer) || !SeenPointers.insert(Pointer).second)
      return;
    for (User *U : Pointer->users()) {
      if (auto *Address = dyn_cast<GetElementPtrInst>(U)) {
        for (Value *Index : Address->indices())
          mark(Index);
        markStoredThrough(Address);
      } else if (auto *Store = dyn_cast<StoreInst>(U);
                 Store && Store->getPointerOperand() == Pointer)
        mark(Store->getValueOperand());
    }
  }

  void (*Clear)(Instruction &);
  SmallVector<Instruction *, 64> Worklist;
  SmallPtrSet<Value *, 32> Visited, SeenPointers;
};

void forbidRegrouping(Instruction &Reader) {
  if (isa<FPMathOperator>(Reader))
    Reader.setHasAllowReassoc(false);
}

/// The instructions that read precise values, found from these forwards.
class PreciseReaders {
public:
  /// Clear takes from a reader the flags by which it would take a value apart.
  explicit PreciseReaders(void (*Clear)(Instruction &), bool FollowsSums = false)
      : Clear(Clear), FollowsSums(FollowsSums) {}

  SmallVector<Instruction *, 16> Sums; ///< among the readers

  /// Starts at an instruction with the mark. A variable has it, too, and what is stored there.
  void seed(Instruction &I) {
    if (isa<AllocaInst>(I))
      return followMemory(I);
    auto *Store = dyn_cast<StoreInst>(&I);
    Value *Precise = Store ? Store->getValueOperand() : &I;
    if (isa<Instruction>(Precise))
      follow(*Precise);
  }

  void follow(Value &V) {
    if (Seen.insert(&V).second)
      Worklist.push_back(&V);
  }

  void run() {
    while (!Worklist.empty() || !Stored.empty()) {
      if (!Stored.empty())
        followLoads(*Stored.pop_back_val());
      else
        for (Use &U : Worklist.pop_back_val()->uses())
          visit(U);
    }
  }

private:
  void visit(Use &U) {
    auto *Reader = dyn_cast<Instruction>(U.getUser());
    if (!Reader)
      return;
    if (auto *Store = dyn_cast<StoreInst>(Reader)) {
      if (Store->getValueOperand() == U)
        followMemory(*Store->getPointerOperand());
    } else if (isa<ReturnInst>(Reader)) {
      for (User *Caller : Reader->getFunction()->users())
        follow(*Caller);
    } else if (Argument *Parameter = getParameter(U)) {
      follow(*Parameter);
    } else {
      Clear(*Reader);
      if (isAddOrSub(*Reader))
        Sums.push_back(Reader);
      if (handsOn(*Reader) || (FollowsSums && isAddOrSub(*Reader)))
        follow(*Reader);
    }
  }

  /// What a function of the shader gets by this use.
  static Argument *getParameter(const Use &U) {
    auto *Call = dyn_cast<CallInst>(U.getUser());
    Function *Callee = Call ? Call->getCalledFunction() : nullptr;
    const bool IsKnown =
        Callee && !Callee->isDeclaration() && U.getOperandNo() < Callee->arg_size();
    return IsKnown ? Callee->getArg(U.getOperandNo()) : nullptr;
  }

  /// Does the result hold the value itself, perhaps with another sign or width?
  static bool handsOn(Instruction &I) {
    using namespace PatternMatch;
    switch (getIntrinsicID(&I)) {
    case Intrinsic::not_intrinsic:
      break;
    case Intrinsic::fabs:
    case Intrinsic::zgpu_absneg:
    case Intrinsic::zgpu_clamp:
    case Intrinsic::zgpu_max:
    case Intrinsic::zgpu_min:
      return true;
    default:
      return false;
    }
    return isa<PHINode, SelectInst, CastInst, ExtractElementInst, InsertElementInst,
               ShuffleVectorInst, ExtractValueInst, InsertValueInst, FreezeInst>(I) ||
           match(&I, m_FNeg(m_Value()));
  }

  /// Whoever reads from a variable may read what was stored there, also in a function that gets its
  /// address.
  void followMemory(Value &Pointer) {
    Value *Variable = &Pointer;
    while (auto *Address = dyn_cast<GEPOperator>(Variable))
      Variable = Address->getPointerOperand();
    if (isa<AllocaInst, Argument, GlobalVariable>(Variable) && Variables.insert(Variable).second)
      Stored.push_back(Variable);
  }

  void followLoads(Value &Variable) {
    if (auto *Parameter = dyn_cast<Argument>(&Variable)) // `out`
      for (User *Caller : Parameter->getParent()->users())
        if (auto *Call = dyn_cast<CallInst>(Caller);
            Call && Call->getCalledFunction() == Parameter->getParent())
          followMemory(*Call->getArgOperand(Parameter->getArgNo()));
    SmallVector<Value *, 8> Addresses = {&Variable};
    while (!Addresses.empty())
      for (Use &U : Addresses.pop_back_val()->uses()) {
        User *Reader = U.getUser();
        if (isa<GEPOperator, BitCastOperator>(Reader))
          Addresses.push_back(Reader);
        else if (isa<LoadInst>(Reader))
          follow(*Reader);
        else if (Argument *Parameter = getParameter(U))
          followMemory(*Parameter);
      }
  }

  void (*Clear)(Instruction &);
  bool FollowsSums;
  SmallVector<Value *, 32> Worklist;
  SmallVector<Value *, 8> Stored; ///< variables whose readers aren't known yet
  SmallPtrSet<Value *, 32> Seen, Variables;
};

class PropagateInvariant : public FunctionPass {
public:
  static char ID;
  explicit PropagateInvariant(bool KeepMultiplyByOne = false)
      : FunctionPass(ID), KeepMultiplyByOne(KeepMultiplyByOne) {}

  StringRef getPassName() const override { return "Propagate Invariant"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesAll(); }
  bool runOnFunction(Function &F) override;

private:
  using BlockList = SmallVector<BasicBlock *, 2>;
  static DenseMap<BasicBlock *, BlockList> findControllers(Function &F);

  bool KeepMultiplyByOne;
};

class PropagatePrecise : public ModulePass {
public:
  static char ID;
  PropagatePrecise() : ModulePass(ID) {}

  StringRef getPassName() const override { return "Propagate Precise"; }
  bool runOnModule(Module &M) override;
};

} // namespace

/// The blocks whose branch decides whether a block runs.
DenseMap<BasicBlock *, PropagateInvariant::BlockList>
PropagateInvariant::findControllers(Function &F) {
  const PostDominatorTree Tree(F); // few shaders need it
  DenseMap<BasicBlock *, BlockList> Controllers;
  for (BasicBlock &Branch : F) {
    const DomTreeNode *Node = Tree.getNode(&Branch);
    if (!Node || Branch.getTerminator()->getNumSuccessors() < 2)
      continue;
    for (BasicBlock *Successor : successors(&Branch))
      for (const DomTreeNode *Decided = Tree.getNode(Successor);
           Decided && Decided != Node->getIDom() && Decided->getBlock();
           Decided = Decided->getIDom()) {
        BlockList &List = Controllers[Decided->getBlock()];
        if (List.empty() || List.back() != &Branch)
          List.push_back(&Branch);
      }
  }
  return Controllers;
}

bool PropagateInvariant::runOnFunction(Function &F) {
  ExactValues Exact(keepFiniteMath);
  Exact.KeepMultiplyByOne = KeepMultiplyByOne;
  bool Found = false;
  for (Instruction &I : instructions(F))
    if (I.hasMetadataOtherThanDebugLoc() && I.getMetadata(ModuleName::Invariant)) {
      Exact.seed(I);
      Found = true;
    }
  if (!Found)
    return false;

  const DenseMap<BasicBlock *, BlockList> Controllers = findControllers(F);
  SmallPtrSet<BasicBlock *, 16> Followed;
  SmallVector<BasicBlock *, 16> Blocks;
  Exact.run([&](Instruction &I) {
    Blocks.push_back(I.getParent());
    while (!Blocks.empty()) {
      BasicBlock *Block = Blocks.pop_back_val();
      auto Deciding = Controllers.find(Block);
      if (!Followed.insert(Block).second || Deciding == Controllers.end())
        continue;
      for (BasicBlock *Branch : Deciding->second) {
        Exact.mark(Branch->getTerminator()->getOperand(0)); // the condition
        Blocks.push_back(Branch);
      }
    }
  });
  return true;
}

bool PropagatePrecise::runOnModule(Module &M) {
  ExactValues Exact(clearFastMath);
  PreciseReaders Readers(keepFiniteMath), ReadersOfSums(forbidRegrouping, /*FollowsSums=*/true);
  bool Found = false;
  for (Function &F : M)
    for (Instruction &I : instructions(F))
      if (I.hasMetadataOtherThanDebugLoc() && I.getMetadata(ModuleName::Precise) &&
          !I.getMetadata(ModuleName::Invariant)) {
        Exact.seed(I);
        Readers.seed(I);
        Found = true;
      }
  Readers.run();
  for (Instruction *Sum : Readers.Sums)
    ReadersOfSums.follow(*Sum);
  ReadersOfSums.run();
  Exact.run([](Instruction &) {});
  return Found;
}

char PropagateInvariant::ID = 0;
char PropagatePrecise::ID = 0;
static PassEntry<PropagateInvariant>
    InvariantEntry("PropagateInvariant",
                   "RODeza - propagate safe math (invariant/precise) globally");
static PassEntry<PropagatePrecise>
    PreciseEntry("PropagatePrecise", "RODeza - propagate safe math (invariant/precise) globally");

FunctionPass *createPropagateInvariantPass(bool KeepMultiplyByOne) {
  return new PropagateInvariant(KeepMultiplyByOne);
}
ModulePass *createPropagatePrecisePass() { return new PropagatePrecise(); }

} // namespace zgpu
