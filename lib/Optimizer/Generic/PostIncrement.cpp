//===- PostIncrement.cpp - Pointers that move along -----------------------===//
//
// An address that a loop computes from its counter each time:
//
//   loop:                                     %p = phi [base, ...], [%p.inc, ...]
//     %p = getelementptr %base, %i        =>  ...
//     ...                                     %p.inc = getelementptr %p, 1
//
// The loop must be simplified, with a counter from 0 by 1, and the address computed and used in
// every round. Memory with a name of its own is left alone: its addresses are offsets, which the
// link reads from the index.
//
//===----------------------------------------------------------------------===//

#include "Foundation/NamedPointer.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;
using namespace llvm::PatternMatch;

static cl::opt<bool> Disable("disable-postinc", cl::Hidden, cl::init(false),
                             cl::desc("Disable post increment."));

namespace zgpu {

namespace {

/// The elements that an address moves each round, and where it begins.
struct Motion {
  int32_t Stride;
  Value *Offset = nullptr; ///< null for 0
  bool IsNegated = false;
};

class PostIncrement : public FunctionPass {
public:
  static char ID;
  PostIncrement() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Enable post increment"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<PostDominatorTreeWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  bool runOnLoop(Loop &L);
  BasicBlock *findIncrementBlock(const Loop &L, const GetElementPtrInst &Address) const;

  LoopInfo *Loops = nullptr;
  DominatorTree *Dominators = nullptr;
  PostDominatorTree *PostDominators = nullptr;
};

} // namespace

static Optional<Motion> findMotion(const Loop &L, Value *Index, PHINode *Counter) {
  Value *Offset;
  const APInt *Number;
  auto IsInvariant = [&] { return L.isLoopInvariant(Offset); };
  if (Index == Counter || match(Index, m_SExt(m_Specific(Counter))))
    return Motion{1};
  if (match(Index, m_Shl(m_Specific(Counter), m_APInt(Number))))
    return Motion{int32_t(1u << (Number->getZExtValue() & 31))};
  if (match(Index, m_c_Mul(m_Specific(Counter), m_APInt(Number))))
    return Motion{int32_t(Number->sextOrTrunc(32).getSExtValue())};
  if (match(Index, m_c_Add(m_Specific(Counter), m_Value(Offset))) && IsInvariant())
    return Motion{1, Offset};
  if (match(Index, m_Sub(m_Specific(Counter), m_Value(Offset))) && IsInvariant())
    return Motion{1, Offset, /*IsNegated=*/true};
  if (match(Index, m_Sub(m_Value(Offset), m_Specific(Counter))) && IsInvariant())
    return Motion{-1, Offset};
  return None;
}

/// A block that runs once in each round, behind all uses; null when there is none.
BasicBlock *PostIncrement::findIncrementBlock(const Loop &L,
                                              const GetElementPtrInst &Address) const {
  BasicBlock *Last = nullptr;
  for (const User *U : Address.users()) {
    auto *Block = const_cast<BasicBlock *>(cast<Instruction>(U)->getParent());
    if (!L.contains(Block) || isa<PHINode>(U))
      return nullptr;
    if (!Last || PostDominators->dominates(Block, Last))
      Last = Block;
  }
  if (!Last || Loops->getLoopFor(Last) != &L || !Dominators->dominates(Last, L.getLoopLatch()) ||
      !all_of(Address.users(), [&](const User *U) {
        return PostDominators->dominates(Last, cast<Instruction>(U)->getParent());
      }))
    return nullptr;
  return Last;
}

bool PostIncrement::runOnLoop(Loop &L) {
  PHINode *Counter = L.isLoopSimplifyForm() ? L.getCanonicalInductionVariable() : nullptr;
  constexpr unsigned Word = 32; // a shorter counter wraps, where the address would go on
  if (!Counter || Counter->getType()->getIntegerBitWidth() < Word)
    return false;
  BasicBlock *Latch = L.getLoopLatch(), *Before = L.getLoopPreheader();
  SmallVector<GetElementPtrInst *, 8> Addresses;
  for (BasicBlock *Block : L.blocks())
    if (Loops->getLoopFor(Block) == &L && Dominators->dominates(Block, Latch))
      for (Instruction &I : *Block)
        if (auto *Address = dyn_cast<GetElementPtrInst>(&I);
            Address && Address->getNumIndices() == 1 && !Address->getType()->isVectorTy() &&
            !ZGPUNamedPointer::IsNamedPointer(Address) &&
            L.isLoopInvariant(Address->getPointerOperand()))
          Addresses.push_back(Address);

  bool Changed = false;
  for (GetElementPtrInst *Address : Addresses) {
    Value *Index = Address->getOperand(1), *Base = Address->getPointerOperand();
    Optional<Motion> M = findMotion(L, Index, Counter);
    BasicBlock *Last = M ? findIncrementBlock(L, *Address) : nullptr;
    if (!Last)
      continue;
    const std::string Name = Address->getName().str();
    Type *Element = Address->getSourceElementType();
    IRBuilder<> Builder(Before->getTerminator());
    Value *First = M->Offset ? M->Offset : ConstantInt::get(Index->getType(), 0);
    if (M->IsNegated)
      First = Builder.CreateNeg(First, Name + ".neg");
    First = Builder.CreateGEP(Element, Base, First, Name + ".gep");
    PHINode *Pointer = PHINode::Create(Address->getType(), 2, Name + ".phi", Counter);
    Builder.SetInsertPoint(Last->getTerminator());
    Value *Next = Builder.CreateGEP(Element, Pointer, Builder.getInt32(M->Stride), Name + ".inc");
    Pointer->addIncoming(First, Before);
    Pointer->addIncoming(Next, Latch);
    Address->replaceAllUsesWith(Pointer);
    Address->eraseFromParent();
    Changed = true;
  }
  return Changed;
}

bool PostIncrement::runOnFunction(Function &F) {
  Loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  Dominators = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  PostDominators = &getAnalysis<PostDominatorTreeWrapperPass>().getPostDomTree();
  bool Changed = false;
  if (!Disable)
    for (Loop *L : Loops->getLoopsInPreorder())
      Changed |= runOnLoop(*L);
  return Changed;
}

char PostIncrement::ID = 0;
static PassEntry<PostIncrement> Entry("post-inc", "Enable post increment");

} // namespace zgpu
