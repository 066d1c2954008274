//===- PossibleCases.cpp - A switch asks only for what may come -----------===//
//
//   n = c ? 1 : 2;                    n = c ? 1 : 2;
//   switch (n) {                      if (n == 1)
//   case 0: a[n] = x; break;    =>      a[1] = x;
//   case 1: a[n] = x; break;          else
//   case 2: a[n] = x; break;            a[2] = x;
//   }                                 b = n;
//
// Loops that count in a switch are written out as one switch for each round. Few numbers can come
// there, and fewer where the switch before has led to the next one. LLVM finds that out, too, but
// asks anew for each case, and took longer than for all the rest of such a shader.
//
// Each block is visited once, behind those that lead to it. It is known
//
//   1. which numbers a value can be: a constant, a sum with one, and what PHIs and selects make of
//      these. Small numbers count, and the first large ones that are cases,
//   2. which ones are left in a block behind a switch, and where several such ways meet.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

/// A bit for each number that a value may be. The last one stands for all others.
using Numbers = uint64_t;
constexpr unsigned Others = 63, SmallNumbers = 40;
constexpr Numbers Any = ~Numbers(0), NoOthers = Any >> 1;

class PossibleCases : public FunctionPass {
public:
  static char ID;
  PossibleCases() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  /// What is known at the end of a block, the last learned last.
  struct State {
    bool IsAlive = false;
    SmallVector<std::pair<const Value *, Numbers>, 4> Left;
  };

  void collectLargeCases(const Function &F);
  Numbers getNumber(uint64_t N) const;
  Numbers getNumber(const ConstantInt &C) const {
    return C.getValue().isIntN(64) ? getNumber(C.getZExtValue()) : Numbers(1) << Others;
  }
  Numbers getCases(const SwitchInst &Switch, const BasicBlock &Block, Numbers Possible) const;
  Numbers getNumbers(const Value *V, const State &Here) const;
  Numbers getNumbersOnWay(const Value *V, const BasicBlock &From, const BasicBlock &To) const;
  Numbers add(Numbers Before, const APInt &Step) const;
  Numbers compute(const Instruction &I, const State &Here) const;
  State enter(const BasicBlock &Block) const;
  void useNumbers(BasicBlock &Block, const State &Here);
  void simplify(SwitchInst &Switch, Numbers Possible);

  /// The numbers of the bits behind those of small ones.
  SmallVector<uint64_t, Others - SmallNumbers> LargeCases;
  DenseMap<const Value *, Numbers> Everywhere;
  DenseMap<const BasicBlock *, State> States; ///< of the blocks that have been visited
  bool HasChanged = false;
};

} // namespace

void PossibleCases::collectLargeCases(const Function &F) {
  LargeCases.clear();
  for (const BasicBlock &Block : F)
    if (auto *Switch = dyn_cast<SwitchInst>(Block.getTerminator()))
      for (const auto &Case : Switch->cases()) {
        const uint64_t N = Case.getCaseValue()->getValue().getLimitedValue();
        if (N >= SmallNumbers && LargeCases.size() < Others - SmallNumbers &&
            !is_contained(LargeCases, N))
          LargeCases.push_back(N);
      }
}

Numbers PossibleCases::getNumber(uint64_t N) const {
  if (N < SmallNumbers)
    return Numbers(1) << N;
  const size_t Place = find(LargeCases, N) - LargeCases.begin();
  return Numbers(1) << (Place == LargeCases.size() ? Others : SmallNumbers + Place);
}

/// The numbers with which Switch goes to Block.
Numbers PossibleCases::getCases(const SwitchInst &Switch, const BasicBlock &Block,
                                Numbers Possible) const {
  Numbers Here = 0, Elsewhere = 0;
  for (const auto &Case : Switch.cases())
    (Case.getCaseSuccessor() == &Block ? Here : Elsewhere) |= getNumber(*Case.getCaseValue());
  return Switch.getDefaultDest() == &Block ? Possible & ~(Elsewhere & NoOthers) : Possible & Here;
}

Numbers PossibleCases::getNumbers(const Value *V, const State &Here) const {
  if (auto *C = dyn_cast<ConstantInt>(V))
    return getNumber(*C);
  for (const auto &[Known, Left] : reverse(Here.Left))
    if (Known == V)
      return Left;
  auto Found = Everywhere.find(V);
  return Found == Everywhere.end() ? Any : Found->second;
}

/// Ways that haven't been visited lead back to a loop's begin.
Numbers PossibleCases::getNumbersOnWay(const Value *V, const BasicBlock &From,
                                       const BasicBlock &To) const {
  auto Before = States.find(&From);
  if (Before == States.end())
    return getNumbers(V, {});
  if (!Before->second.IsAlive)
    return 0;
  const Numbers Possible = getNumbers(V, Before->second);
  auto *Switch = dyn_cast<SwitchInst>(From.getTerminator());
  return Switch && Switch->getCondition() == V ? getCases(*Switch, To, Possible) : Possible;
}

Numbers PossibleCases::add(Numbers Before, const APInt &Step) const {
  if (Before >> Others || Step.getBitWidth() > 64)
    return Any;
  Numbers Sums = 0;
  for (; Before; Before &= Before - 1) {
    const unsigned Bit = countTrailingZeros(Before);
    const uint64_t N = Bit < SmallNumbers ? Bit : LargeCases[Bit - SmallNumbers];
    Sums |= getNumber((Step + N).getZExtValue());
  }
  return Sums;
}

Numbers PossibleCases::compute(const Instruction &I, const State &Here) const {
  if (auto *PHI = dyn_cast<PHINode>(&I)) {
    Numbers All = 0;
    for (const Use &Incoming : PHI->incoming_values())
      if (All != Any)
        All |= getNumbersOnWay(Incoming, *PHI->getIncomingBlock(Incoming), *PHI->getParent());
    return All;
  }
  if (isa<SelectInst>(I))
    return getNumbers(I.getOperand(1), Here) | getNumbers(I.getOperand(2), Here);
  const Value *Base;
  const APInt *Step;
  return match(&I, m_Add(m_Value(Base), m_APInt(Step))) ? add(getNumbers(Base, Here), *Step) : Any;
}

/// What all ways to Block have in common.
PossibleCases::State PossibleCases::enter(const BasicBlock &Block) const {
  constexpr size_t MostValues = 8; // the last switches matter
  State Here;
  Here.IsAlive = Block.isEntryBlock();
  const State *First = nullptr;
  SmallSetVector<const Value *, 8> Candidates;
  for (const BasicBlock *Before : predecessors(&Block)) {
    auto Found = States.find(Before);
    Here.IsAlive |= Found == States.end() || Found->second.IsAlive;
    if (First || Found == States.end() || !Found->second.IsAlive)
      continue;
    First = &Found->second;
    for (const auto &[Known, Left] : First->Left)
      Candidates.insert(Known);
    if (auto *Switch = dyn_cast<SwitchInst>(Before->getTerminator()))
      Candidates.insert(Switch->getCondition());
  }
  for (const Value *V : Candidates) {
    Numbers Left = 0;
    for (const BasicBlock *Before : predecessors(&Block))
      if (Left != Any)
        Left |= getNumbersOnWay(V, *Before, Block);
    if (Left != getNumbers(V, {}))
      Here.Left.push_back({V, Left});
  }
  if (Here.Left.size() > MostValues)
    Here.Left.erase(Here.Left.begin(), Here.Left.end() - MostValues);
  return Here;
}

/// A value that can be only one number is that one.
void PossibleCases::useNumbers(BasicBlock &Block, const State &Here) {
  for (const auto &[V, Left] : Here.Left) {
    if (!isPowerOf2_64(Left & NoOthers) || Left >> Others)
      continue;
    const unsigned Bit = Log2_64(Left);
    Constant *Only =
        ConstantInt::get(V->getType(), Bit < SmallNumbers ? Bit : LargeCases[Bit - SmallNumbers]);
    auto Replace = [&, V = V](Use &Operand) {
      if (Operand != V)
        return;
      Operand.set(Only);
      HasChanged = true;
    };
    for (Instruction &I : Block)
      if (!isa<PHINode>(I))
        for (Use &Operand : I.operands())
          Replace(Operand);
    for (BasicBlock *Next : successors(&Block))
      for (PHINode &PHI : Next->phis())
        for (Use &Incoming : PHI.incoming_values())
          if (PHI.getIncomingBlock(Incoming) == &Block)
            Replace(Incoming);
  }
}

/// Takes away the cases that can't come, and the default when nothing is left for it.
void PossibleCases::simplify(SwitchInst &Switch, Numbers Possible) {
  BasicBlock &Block = *Switch.getParent();
  auto RemoveCases = [&](function_ref<bool(const SwitchInst::CaseHandle &)> IsUnneeded) {
    for (auto Case = Switch.case_begin(); Case != Switch.case_end();) {
      if (!IsUnneeded(*Case)) {
        ++Case;
        continue;
      }
      Case->getCaseSuccessor()->removePredecessor(&Block, /*KeepOneInputPHIs=*/true);
      Case = Switch.removeCase(Case);
      HasChanged = true;
    }
  };
  RemoveCases([&](const auto &Case) { return !(getNumber(*Case.getCaseValue()) & Possible); });
  Numbers Known = 0;
  for (const auto &Case : Switch.cases())
    Known |= getNumber(*Case.getCaseValue()) & NoOthers;
  if (Switch.getNumCases() && !(Possible & ~Known)) {
    Switch.getDefaultDest()->removePredecessor(&Block, /*KeepOneInputPHIs=*/true);
    const auto Last = std::prev(Switch.case_end());
    Switch.setDefaultDest(Last->getCaseSuccessor());
    Switch.removeCase(Last);
    HasChanged = true;
  }
  RemoveCases([&](const auto &Case) { return Case.getCaseSuccessor() == Switch.getDefaultDest(); });
  if (Switch.getNumCases())
    return;
  BranchInst::Create(Switch.getDefaultDest(), &Switch);
  Switch.eraseFromParent();
  HasChanged = true;
}

bool PossibleCases::runOnFunction(Function &F) {
  if (none_of(F, [](const BasicBlock &Block) { return isa<SwitchInst>(Block.getTerminator()); }))
    return false;
  HasChanged = false;
  collectLargeCases(F);
  const ReversePostOrderTraversal<Function *> Order(&F);
  for (BasicBlock *Block : Order) {
    State Here = enter(*Block);
    if (Here.IsAlive) {
      for (const Instruction &I : *Block)
        if (I.getType()->isIntegerTy() && isa<PHINode, SelectInst, BinaryOperator>(I))
          if (const Numbers All = compute(I, Here); All != Any)
            Everywhere[&I] = All;
      useNumbers(*Block, Here);
      if (auto *Switch = dyn_cast<SwitchInst>(Block->getTerminator()))
        simplify(*Switch, getNumbers(Switch->getCondition(), Here));
    }
    States[Block] = std::move(Here);
  }
  Everywhere.clear();
  States.clear();
  if (!HasChanged)
    return false;
  EliminateUnreachableBlocks(F);
  recalculateLoops(*this, F);
  return true;
}

char PossibleCases::ID = 0;

static PassEntry<PossibleCases> Entry("possible-cases", "A switch asks only for what may come");

FunctionPass *createPossibleCasesPass() { return new PossibleCases; }

} // namespace zgpu
