//===- StepLoops.cpp - What a loop computes of its counters, it steps -----===//
//
//   for (i = 0; i < n; ++i) {             a = p; b = x;
//     a = p + 4 * i;                =>    for (i = 0; i < n; ++i, a += 4, b += width) {
//     b = i * width + x;
//
// Values that differ by constants share a step. They get one when
//
// 1. no round runs more instructions for it; the value is also ready earlier,
// 2. few others have got one, since each needs a register.
//
// Then the counters:
//
// 3. two that always agree become one, and a step of several sums becomes one sum;
// 4. one that only its own step reads starts a step ahead: the test at the end of a round doesn't
//    wait for the step;
// 5. behind the loop, the last value is the next one less a step. So these two share a register.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/LoopSums.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/InstSimplifyFolder.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Adds no 0.
using Builder = IRBuilder<InstSimplifyFolder>;

namespace {

/// Values that differ by constants, in the order of the code.
struct Group {
  const Sum *First;
  SmallVector<Instruction *, 4> Values;
};

class LoopStepper {
public:
  LoopStepper(Loop &L, const LoopInfo &LI)
      : L(L), LI(LI), DL(L.getHeader()->getModule()->getDataLayout()),
        Start(L.getLoopPredecessor()), Latch(L.getLoopLatch()) {}

  bool run() {
    if (!Start || !Latch || none_of(L.getHeader()->phis(), isSummable))
      return false;
    Sums.emplace(L, LI);
    if (tidyCounters())
      Sums.emplace(L, LI);
    for (const Group &G : findGroups())
      if (isWorthStep(G))
        step(G);
    removeReplaced();
    for (PHINode &Counter : L.getHeader()->phis()) {
      startAhead(Counter);
      restoreBehind(Counter);
    }
    return Changed;
  }

private:
  bool tidyCounters();
  bool shortenStep(PHINode &Counter);
  bool merge(PHINode &Counter);
  void startAhead(PHINode &Counter);
  void restoreBehind(PHINode &Counter);
  Value *findStep(PHINode &Counter) const;

  SmallVector<Group, 4> findGroups() const;
  Value *findCounter(const Sum &S, const Type *Ty) const;
  bool isWorthStep(const Group &G) const;
  unsigned countInstructions(const Group &G) const;
  unsigned countOffsets(const Group &G) const;

  void step(const Group &G);
  PHINode *createCounter(const Sum &S, Type *Ty);
  Value *computeStart(const Sum &S, Type *Ty);
  Value *computeStep(const Sum &S, Type *Ty);
  Builder createBuilder(Instruction *Next) const {
    return Builder(Next->getParent(), Next->getIterator(), InstSimplifyFolder(DL));
  }
  void replace(Instruction &I, Value *New);
  void removeReplaced();

  Loop &L;
  const LoopInfo &LI;
  const DataLayout &DL;
  BasicBlock *Start, *Latch;
  Optional<LoopSums> Sums;
  SmallVector<WeakTrackingVH, 8> Replaced;
  bool Changed = false;
};

} // namespace

void LoopStepper::replace(Instruction &I, Value *New) {
  I.replaceAllUsesWith(New);
  Replaced.push_back(&I);
  Changed = true;
}

/// Only when nobody asks for sums any more: these know the instructions.
void LoopStepper::removeReplaced() {
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Replaced);
  Changed |= DeleteDeadPHIs(L.getHeader());
}

//===----------------------------------------------------------------------===//
// Counters
//===----------------------------------------------------------------------===//

bool LoopStepper::tidyCounters() {
  bool IsTidied = false;
  for (PHINode &Counter : L.getHeader()->phis())
    if (Sums->findStep(&Counter) && isa<BinaryOperator>(Counter.getIncomingValueForBlock(Latch))) {
      IsTidied |= shortenStep(Counter);
      IsTidied |= merge(Counter);
    }
  if (IsTidied)
    removeReplaced();
  return IsTidied;
}

/// i + 1 + n becomes i + (n + 1).
bool LoopStepper::shortenStep(PHINode &Counter) {
  auto *Next = cast<BinaryOperator>(Counter.getIncomingValueForBlock(Latch));
  if (is_contained(Next->operands(), &Counter))
    return false;
  Value *Step = computeStart(*Sums->findStep(&Counter), Counter.getType());
  replace(*Next, BinaryOperator::CreateAdd(&Counter, Step, "", Next));
  return true;
}

/// With one in front of it.
bool LoopStepper::merge(PHINode &Counter) {
  const Sum &Step = *Sums->findStep(&Counter);
  for (PHINode &Other : L.getHeader()->phis()) {
    if (&Other == &Counter)
      return false;
    const Sum *OtherStep = Sums->findStep(&Other);
    if (!OtherStep || !findStep(Other) || Other.getType() != Counter.getType() ||
        Step.Offset != OtherStep->Offset || !Step.differsByConstant(*OtherStep) ||
        Other.getIncomingValueForBlock(Start) != Counter.getIncomingValueForBlock(Start))
      continue;
    auto *Next = cast<Instruction>(Counter.getIncomingValueForBlock(Latch));
    auto *OtherNext = cast<Instruction>(Other.getIncomingValueForBlock(Latch));
    OtherNext->dropPoisonGeneratingFlags(); // which were true of the other's readers
    replace(Counter, &Other);
    if (Next->getParent() != OtherNext->getParent())
      return true;
    if (Next->comesBefore(OtherNext))
      OtherNext->moveBefore(Next);
    replace(*Next, OtherNext);
    return true;
  }
  return false;
}

/// What Counter's step adds, when that is one sum.
Value *LoopStepper::findStep(PHINode &Counter) const {
  auto *Next = dyn_cast<BinaryOperator>(Counter.getIncomingValueForBlock(Latch));
  if (!Next || Next->getOpcode() != Instruction::Add || !is_contained(Next->operands(), &Counter))
    return nullptr;
  Value *Step = Next->getOperand(Next->getOperand(0) == &Counter);
  return L.isLoopInvariant(Step) ? Step : nullptr;
}

void LoopStepper::startAhead(PHINode &Counter) {
  Value *Step = Counter.hasOneUse() ? findStep(Counter) : nullptr;
  if (!Step)
    return;
  auto *Next = cast<Instruction>(Counter.user_back());
  if (any_of(Next->users(), [&](const User *U) { return !L.contains(cast<Instruction>(U)); }))
    return;
  IRBuilder<> B(Start->getTerminator());
  Counter.setIncomingValueForBlock(Start,
                                   B.CreateAdd(Counter.getIncomingValueForBlock(Start), Step));
  Next->replaceUsesWithIf(&Counter, [&](const Use &U) { return U.getUser() != &Counter; });
  Next->dropPoisonGeneratingFlags(); // it goes one step further now
  Next->moveBefore(Latch->getTerminator());
  Changed = true;
}

void LoopStepper::restoreBehind(PHINode &Counter) {
  auto IsBehind = [&](const Use &U) { return !L.contains(cast<Instruction>(U.getUser())); };
  if (none_of(Counter.uses(), IsBehind))
    return;
  BasicBlock *Exit = L.getExitBlock();
  Value *Step = Exit && Exit->getSinglePredecessor() == Latch ? findStep(Counter) : nullptr;
  if (!Step ||
      any_of(Exit->phis(), [&](const PHINode &Phi) { return Phi.getIncomingValue(0) == &Counter; }))
    return;
  auto *Next = cast<Instruction>(Counter.getIncomingValueForBlock(Latch));
  Next->dropPoisonGeneratingFlags(); // the last one may have gone unread
  IRBuilder<> B(&*Exit->getFirstInsertionPt());
  Counter.replaceUsesWithIf(B.CreateSub(Next, Step), IsBehind);
  Changed = true;
}

//===----------------------------------------------------------------------===//
// What gets a step
//===----------------------------------------------------------------------===//

/// Those whose readers can't step themselves.
SmallVector<Group, 4> LoopStepper::findGroups() const {
  constexpr unsigned MostGroups = 12;
  SmallVector<Group, 4> Groups;
  for (auto &[V, S] : Sums->getAll()) {
    auto *I = cast<Instruction>(V);
    if (!Sums->findStepped(I) ||
        all_of(I->users(), [&](const User *U) { return Sums->findStepped(U); }))
      continue;
    Value *Counter = findCounter(S, I->getType());
    if (Counter && (is_contained(I->operands(), Counter) || I->getType()->isPointerTy()))
      continue; // nothing is better
    auto Known = find_if(Groups, [&, &S = S](const Group &G) {
      const Type *Ty = G.Values[0]->getType();
      return G.First->differsByConstant(S) &&
             (Ty == I->getType() || (Ty->isPointerTy() && I->getType()->isPointerTy()));
    });
    if (Known != Groups.end())
      Known->Values.push_back(I);
    else if (Groups.size() < MostGroups)
      Groups.push_back({&S, {I}});
  }
  return Groups;
}

/// The counter that S differs from by a constant.
Value *LoopStepper::findCounter(const Sum &S, const Type *Ty) const {
  if (S.Products.size() != 1)
    return nullptr;
  const Product &P = S.Products[0];
  return !P.Factor && P.Times == 1 && P.Number->getType() == Ty ? P.Number : nullptr;
}

bool LoopStepper::isWorthStep(const Group &G) const {
  const bool NeedsStep = !findCounter(*G.First, G.Values[0]->getType());
  return countInstructions(G) >= countOffsets(G) + NeedsStep;
}

static unsigned getCost(const Instruction &I) {
  if (I.getOpcode() == Instruction::Mul)
    return 3;
  if (auto *Address = dyn_cast<GetElementPtrInst>(&I))
    return Address->hasAllConstantIndices() ? 0 : 2;
  return !isa<BitCastInst>(I);
}

/// That go when the group steps.
unsigned LoopStepper::countInstructions(const Group &G) const {
  constexpr unsigned ManyUses = 16; // not worth the time
  SmallPtrSet<const Value *, 16> Gone(G.Values.begin(), G.Values.end());
  SmallVector<const Instruction *, 16> Work(G.Values.begin(), G.Values.end());
  unsigned Count = 0;
  while (!Work.empty()) {
    const Instruction *I = Work.pop_back_val();
    Count += getCost(*I);
    for (const Value *V : I->operands())
      if (Sums->findStepped(V) && !Gone.count(V) && !V->hasNUsesOrMore(ManyUses) &&
          all_of(V->users(), [&](const User *U) { return Gone.count(U); })) {
        Gone.insert(V);
        Work.push_back(cast<Instruction>(V));
      }
  }
  return Count;
}

/// Additions that each round makes. Accesses to memory add a constant themselves.
unsigned LoopStepper::countOffsets(const Group &G) const {
  Type *Ty = G.Values[0]->getType();
  if (Ty->isPointerTy())
    return 0;
  SmallSet<uint64_t, 8> Offsets;
  Offsets.insert(findCounter(*G.First, Ty) ? 0 : G.First->Offset);
  for (const Instruction *I : G.Values)
    Offsets.insert(Sums->findStepped(I)->Offset);
  return Offsets.size() - 1;
}

//===----------------------------------------------------------------------===//
// How it is stepped
//===----------------------------------------------------------------------===//

static Value *moveAddress(IRBuilderBase &B, Value *Address, Value *Bytes) {
  Address = B.CreateBitCast(Address, B.getInt8PtrTy(Address->getType()->getPointerAddressSpace()));
  return B.CreateGEP(B.getInt8Ty(), Address, Bytes);
}

static Value *multiply(IRBuilderBase &B, Value *V, Value *By) {
  if (match(V, m_Zero()) || match(By, m_One()))
    return V;
  return match(V, m_One()) ? By : B.CreateMul(V, By);
}

static Value *multiply(IRBuilderBase &B, Value *V, const Product &By) {
  if (By.Factor)
    V = multiply(B, V, B.CreateTrunc(By.Factor, V->getType()));
  return multiply(B, V, ConstantInt::get(V->getType(), By.Times));
}

/// The sum in front of the first round.
Value *LoopStepper::computeStart(const Sum &S, Type *Ty) {
  Builder B = createBuilder(Start->getTerminator());
  Type *IntTy = Ty->isPointerTy() ? DL.getIndexType(Ty) : Ty;
  Value *Address = nullptr, *Result = ConstantInt::get(IntTy, 0);
  for (const Product &P : S.Products) {
    Value *V = Sums->isCarried(P.Number) ? cast<PHINode>(P.Number)->getIncomingValueForBlock(Start)
                                         : P.Number;
    L.makeLoopInvariant(V, Changed, Start->getTerminator());
    if (V->getType()->isPointerTy())
      Address = V;
    else
      Result = B.CreateAdd(Result, multiply(B, B.CreateTrunc(V, IntTy), P));
  }
  Result = B.CreateAdd(Result, ConstantInt::get(IntTy, S.Offset));
  return Address ? moveAddress(B, Address, Result) : Result;
}

/// What each round adds to the sum.
Value *LoopStepper::computeStep(const Sum &S, Type *Ty) {
  Value *Result = ConstantInt::get(Ty, 0);
  for (const Product &P : S.Products)
    if (const Sum *Step = Sums->findStep(P.Number)) {
      Value *V = computeStart(*Step, Ty);
      Builder B = createBuilder(Start->getTerminator());
      Result = B.CreateAdd(Result, multiply(B, V, P));
    }
  return Result;
}

PHINode *LoopStepper::createCounter(const Sum &S, Type *Ty) {
  const bool IsAddress = Ty->isPointerTy();
  Value *First = computeStart(S, Ty);
  Value *Step = computeStep(S, IsAddress ? DL.getIndexType(Ty) : Ty);
  PHINode *Counter = PHINode::Create(First->getType(), 2, "", &L.getHeader()->front());
  IRBuilder<> B(Latch->getTerminator()); // one that simplifies would look into the unfinished PHI
  for (BasicBlock *From : predecessors(L.getHeader()))
    if (From == Start) // several times, when it is a switch
      Counter->addIncoming(First, Start);
  Counter->addIncoming(IsAddress ? moveAddress(B, Counter, Step) : B.CreateAdd(Counter, Step),
                       Latch);
  return Counter;
}

void LoopStepper::step(const Group &G) {
  Type *Ty = G.Values[0]->getType();
  Value *Counter = findCounter(*G.First, Ty);
  const uint64_t First = Counter ? 0 : G.First->Offset;
  if (!Counter)
    Counter = createCounter(*G.First, Ty);
  for (Instruction *I : G.Values) {
    Builder B = createBuilder(I);
    const uint64_t Offset = Sums->findStepped(I)->Offset - First;
    if (Ty->isPointerTy())
      replace(*I, B.CreateBitCast(
                      moveAddress(B, Counter, ConstantInt::get(DL.getIndexType(Ty), Offset)),
                      I->getType()));
    else
      replace(*I, B.CreateAdd(Counter, ConstantInt::get(Ty, Offset)));
  }
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

namespace {

class StepLoops : public FunctionPass {
public:
  static char ID;
  StepLoops() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<LoopInfoWrapperPass>();
  }

  bool runOnFunction(Function &F) override {
    const LoopInfo &LI = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
    const SmallVector<Loop *, 4> Loops = LI.getLoopsInPreorder();
    bool Changed = false;
    for (Loop *L : reverse(Loops)) // what an inner loop starts with, the outer one may step
      Changed |= LoopStepper(*L, LI).run();
    return Changed;
  }
};

} // namespace

char StepLoops::ID = 0;

static PassEntry<StepLoops> Entry("zgpu-step-loops", "Loops step what they compute of counters");

FunctionPass *createStepLoops() { return new StepLoops; }

} // namespace zgpu
