#include "Backend/Preparation/SelectableTypes.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"
#include "llvm/Support/raw_ostream.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

void TypeRewriter::replace(Instruction &I, Value *New) {
  if (isa<Instruction>(New) && !New->hasName())
    New->takeName(&I);
  for (Value *Operand : I.operands())
    if (isa<Instruction>(Operand))
      MayBeDead.push_back(Operand);
  // These may have been asked before I was taken apart.
  for (User *U : I.users()) {
    if (isa<ExtractValueInst, ExtractElementInst>(U))
      Worklist.push_back(U);
  }
  I.replaceAllUsesWith(New);
  I.eraseFromParent();
}

void TypeRewriter::rewrite(Instruction &I) {
  if (PlainCopies.count(&I))
    return;
  B.SetInsertPoint(&I);
  const bool IsStrange = isStrange(I.getType()) ||
                         any_of(I.operands(), [](const Use &U) { return isStrange(U->getType()); });
  HasStrangeTypes |= IsStrange;
  if ((IsStrange && rewriteHuge(I)) || isa<PHINode>(I))
    return;
  if (Value *New = visit(I)) {
    Changed = true;
    if (New != &I)
      replace(I, New);
  }
}

void TypeRewriter::rewriteAll() {
  // An instruction goes only when its own turn has come.
  SmallVector<Instruction *, 0> Old;
  for (Instruction &I : instructions(F))
    if (!isPlainArithmetic(I))
      Old.push_back(&I);
  for (Instruction *I : Old)
    rewrite(*I);
  for (size_t N = 0; N != Worklist.size(); ++N)
    if (Value *New = Worklist[N])
      rewrite(*cast<Instruction>(New));
  Worklist.clear();
}

[[noreturn]] static void report(StringRef Problem, const Value &V) {
  std::string Text = ("false && \"" + Problem + "\": ").str();
  raw_string_ostream(Text) << V;
  jumpToRecoveryPoint(Text.c_str());
}

void TypeRewriter::reportHuge(const Value &V) const {
  report("Integers of more than 64 bits aren't supported", V);
}

/// Where V points in a table of constants, counted from the start of the table.
static Constant *getTableOffset(Constant &V, const DataLayout &DL) {
  APInt Offset(DL.getIndexTypeSizeInBits(V.getType()), 0);
  const Value *Base = V.stripAndAccumulateConstantOffsets(DL, Offset, /*AllowNonInbounds=*/true);
  return isa<GlobalVariable>(Base)
             ? ConstantExpr::getIntToPtr(ConstantInt::get(V.getContext(), Offset), V.getType())
             : &V;
}

/// Loads from data in constant registers are marked, and so are the offsets that they use. LLVM
/// takes the mark away from instructions that it moves, and lets loops begin with the address of a
/// table.
static void markOffsetsOfPromotedLoads(Function &F) {
  const DataLayout &DL = F.getParent()->getDataLayout();
  const unsigned Mark = F.getContext().getMDKindID(ModuleName::PromoteToBuffer);
  SmallVector<Instruction *, 8> Marked;
  for (Instruction &I : instructions(F))
    if (I.getMetadata(Mark))
      Marked.push_back(&I);
  while (!Marked.empty()) {
    Instruction *I = Marked.pop_back_val();
    for (Use &V : I->operands()) {
      auto *Start = dyn_cast<Constant>(V);
      if (Start && isa<PHINode, SelectInst>(I) && Start->getType()->isPointerTy())
        V.set(getTableOffset(*Start, DL));
      auto *Offset = dyn_cast<Instruction>(V);
      if (!Offset || !Offset->getType()->isPointerTy() || Offset->getMetadata(Mark) ||
          !isa<GetElementPtrInst, BitCastInst, SelectInst, PHINode>(Offset))
        continue;
      Offset->setMetadata(Mark, I->getMetadata(Mark));
      Marked.push_back(Offset);
    }
  }
}

/// LLVM may have brought in types that nothing here knows.
void TypeRewriter::checkTypes() const {
  for (Instruction &I : instructions(F)) {
    if (isHuge(I.getType()))
      reportHuge(I);
    auto IsStrangeValue = [](const Value *V) { return isStrange(V->getType()); };
    if ((IsStrangeValue(&I) || any_of(I.operands(), IsStrangeValue)) &&
        !isInstructionTriviallyDead(&I))
      report("Invalid type", I);
  }
}

/// Structures of a loop can keep one another, though nobody needs more than their members, which
/// have PHIs of their own.
static void eraseIdleStructures(Function &F) {
  SmallSetVector<Instruction *, 8> Idle;
  for (Instruction &I : instructions(F))
    if (I.getType()->isAggregateType() &&
        isa<PHINode, InsertValueInst, ExtractValueInst, SelectInst, FreezeInst>(I))
      Idle.insert(&I);
  while (Idle.remove_if([&](Instruction *I) {
    return any_of(I->users(), [&](User *U) { return !Idle.count(cast<Instruction>(U)); });
  }))
    ;
  for (Instruction *I : Idle)
    I->dropAllReferences();
  for (Instruction *I : Idle)
    I->eraseFromParent();
}

bool TypeRewriter::run() {
  markOffsetsOfPromotedLoads(F);
  if (isCalled(*F.getParent(), {Intrinsic::zgpu_getone}))
    makeVoteValues();
  for (BasicBlock &Block : F)
    for (PHINode &Phi : make_early_inc_range(Block.phis()))
      if (Phi.getType()->isVectorTy() && hasOddElements(Phi.getType()))
        splitPhi(Phi);
  if (any_of(instructions(F), [](const Instruction &I) { return isHuge(I.getType()); }))
    splitHugeArithmetic();
  rewriteAll();
  for (const WeakTrackingVH &V : MayBeDead)
    RecursivelyDeleteTriviallyDeadInstructions(V);
  if (!MemberPhis.empty())
    eraseIdleStructures(F);
  if (HasStrangeTypes)
    checkTypes();
  return Changed;
}

void TypeRewriter::makeVoteValues() {
  SmallVector<Instruction *, 2> Votes;
  for (Instruction &I : instructions(F))
    if (getIntrinsicID(&I) == Intrinsic::zgpu_getone)
      Votes.push_back(&I);
  for (Instruction *Vote : Votes)
    makeVoteValue(*Vote);
}

/// The chosen fiber is known only by where it runs. A value needs a way for it alone:
///
///   %one = call getone   =>   br (call getone), %chosen, %join   ...   phi [true, %chosen],
///   [false]
void TypeRewriter::makeVoteValue(Instruction &GetOne) {
  BasicBlock *Block = GetOne.getParent();
  auto *Branch = GetOne.hasOneUse() ? dyn_cast<BranchInst>(*GetOne.user_begin()) : nullptr;
  if (GetOne.use_empty() || (Branch && Branch->getParent() == Block))
    return;
  BasicBlock *Join = SplitBlock(Block, GetOne.getNextNode());
  BasicBlock *Chosen = BasicBlock::Create(F.getContext(), "chosen", &F, Join);
  BranchInst::Create(Join, Chosen);
  PHINode *Phi = PHINode::Create(GetOne.getType(), 2, "", &Join->front());
  GetOne.replaceAllUsesWith(Phi);
  Phi->addIncoming(ConstantInt::getTrue(F.getContext()), Chosen);
  Phi->addIncoming(ConstantInt::getFalse(F.getContext()), Block);
  ReplaceInstWithInst(Block->getTerminator(), BranchInst::Create(Chosen, Join, &GetOne));
  Changed = true;
}

namespace {

class SelectableTypes : public FunctionPass {
public:
  static char ID;
  SelectableTypes() : FunctionPass(ID) {}
  bool runOnFunction(Function &F) override { return TypeRewriter(F).run(); }
};

} // namespace

char SelectableTypes::ID = 0;

static PassEntry<SelectableTypes> Entry("SelectableTypes", "Types that have registers");

FunctionPass *createSelectableTypes() { return new SelectableTypes; }

bool needsCopyLoop(const MemIntrinsic &I) {
  constexpr unsigned MaxBytes = 1024;
  constexpr unsigned MaxMovedBytes = 64; // all of them are in registers at once
  auto *Length = dyn_cast<ConstantInt>(I.getLength());
  return !Length || Length->getValue().ugt(isa<MemMoveInst>(I) ? MaxMovedBytes : MaxBytes);
}

} // namespace zgpu
