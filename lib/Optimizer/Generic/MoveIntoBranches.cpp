//===- MoveIntoBranches.cpp - Work that only some fibers need -------------===//
//
// LLVM's combiner moves a value to the branch that uses it, when it has one user. Here go the
// rest. Loads that only one branch reads, however often:
//
//   %v = ldc(...)                 br %c, %then, %end
//   br %c, %then, %end       => then:
//                                 %v = ldc(...)
//
// Arithmetic behind a branch that only one way needs, in a loop:
//
//   %i = phi [0, %a], [%x, %b]    in b:  %t = add %x, %y
//   %s = add %i, %y           =>  %s = phi [%y, %a], [%t, %b]
//
// Vectors of constants that a condition chooses for a PHI: each way to one has moves, and selects
// take no longer. In front of a loop all components would keep registers:
//
//   %v = select %c, <0, 1>, <1, 0>                %b: %v = select %c, <0, 1>, <1, 0>
//   loop: %w = phi [%w, %a], [%v, %b]     =>   loop: %w = phi [%w, %a], [%v, %b]
//
// And the other way round, the same step at the end of both ways of a loop's last branch:
//
//   %i = phi [%n + 1], [%n + 1]   =>   %i = add %n, 1
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include <optional>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class MoveIntoBranches : public FunctionPass {
public:
  static char ID;
  MoveIntoBranches() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Move work into branches"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;

private:
  bool isOnlyWayInLoop(BasicBlock &From, BasicBlock &To) const;
  bool moveOneSided(BinaryOperator &I);
  bool moveZeroSided(BinaryOperator &I);
  bool mergeSteps(PHINode &Phi);

  // Made when the first candidate asks. No step changes the branches.
  const DominatorTree &getDominators() const {
    if (!Dominators)
      Dominators.emplace(*F);
    return *Dominators;
  }
  const LoopInfo &getLoops() const {
    if (!Loops)
      Loops.emplace(getDominators());
    return *Loops;
  }
  Function *F = nullptr;
  mutable std::optional<DominatorTree> Dominators;
  mutable std::optional<LoopInfo> Loops;
};

} // namespace

//===----------------------------------------------------------------------===//
// Values that one branch reads
//===----------------------------------------------------------------------===//

static bool isMovableLoad(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fldga:
  case Intrinsic::zgpu_fldlw:
  case Intrinsic::zgpu_ildga:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_ldc:
  case Intrinsic::zgpu_ldlw:
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_uldga:
    return true;
  }
  return false;
}

/// The block that holds all users; null when there is none, or a PHI is among them.
static BasicBlock *findUsersBlock(const Instruction &I) {
  BasicBlock *Found = nullptr;
  for (const User *U : I.users()) {
    auto *Block = const_cast<BasicBlock *>(cast<Instruction>(U)->getParent());
    if (isa<PHINode>(U) || (Found && Found != Block))
      return nullptr;
    Found = Block;
  }
  return Found;
}

/// Fibers that are discarded and end here have no use for what was computed before the branch.
static bool endsWithKill(const BasicBlock &Block) {
  return isa<ReturnInst>(Block.getTerminator()) && any_of(Block, [](const Instruction &I) {
           return getIntrinsicID(&I) == Intrinsic::zgpu_kill;
         });
}

static bool isFreeOfPlace(const Instruction &I) {
  auto *Call = dyn_cast<CallBase>(&I);
  return !I.mayHaveSideEffects() && !I.isTerminator() && !isa<AllocaInst, PHINode>(I) &&
         !I.isEHPad() && !isSubgroupIntrinsicCall(&I) && !isDerivativeIntrinsicCall(&I) &&
         getIntrinsicID(&I) != Intrinsic::zgpu_fsample &&
         getIntrinsicID(&I) != Intrinsic::zgpu_texture_getlod && !(Call && Call->isConvergent());
}

/// Moves the values of Block to the branches that alone use them.
static bool sinkFrom(BasicBlock &Block) {
  if (Block.getTerminator()->getNumSuccessors() < 2)
    return false;
  bool Changed = false, WritesBehind = false;
  for (Instruction &I : make_early_inc_range(reverse(Block))) {
    const bool MayPassWrites = !I.mayReadFromMemory() || isConstantBufferLocationLoad(&I);
    WritesBehind |= I.mayWriteToMemory();
    if (I.use_empty() || !isFreeOfPlace(I) || (WritesBehind && !MayPassWrites))
      continue;
    BasicBlock *Target = findUsersBlock(I);
    if (!Target || Target == &Block || !is_contained(successors(&Block), Target))
      continue;
    const bool IsOnlyBranch =
        Target->getSinglePredecessor() && !Block.isEntryBlock() && isMovableLoad(I);
    if (!IsOnlyBranch && !(I.hasOneUse() && !I.mayReadFromMemory() && endsWithKill(*Target)))
      continue;
    I.moveBefore(&*Target->getFirstInsertionPt());
    Changed = true;
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Arithmetic that one way needs
//===----------------------------------------------------------------------===//

/// From ends in To, both run equally often, and the loop goes round in one place.
bool MoveIntoBranches::isOnlyWayInLoop(BasicBlock &From, BasicBlock &To) const {
  if (&From == &To || From.getUniqueSuccessor() != &To)
    return false;
  const Loop *L = getLoops().getLoopFor(&To);
  return L && L == getLoops().getLoopFor(&From) && L->getNumBackEdges() == 1 &&
         !L->isLoopLatch(&From) && !L->isLoopExiting(&From);
}

/// Does the operation give its other operand?
static bool isIdentity(const BinaryOperator &I, const Value *V) {
  switch (I.getOpcode()) {
  case Instruction::Add:
    return match(V, m_Zero());
  case Instruction::Mul:
    return match(V, m_One());
  case Instruction::FAdd:
    return match(V, m_NegZeroFP()) || (I.hasNoSignedZeros() && match(V, m_AnyZeroFP()));
  case Instruction::FMul:
    return match(V, m_FPOne());
  default:
    return false;
  }
}

/// The result of I comes from one way now, and Other's incoming values from the others.
static void moveBehindPhi(BinaryOperator &I, const PHINode &Other, unsigned Way,
                          function_ref<Value *(unsigned)> GetValue) {
  BasicBlock *Block = I.getParent();
  PHINode *Result = PHINode::Create(I.getType(), Other.getNumIncomingValues(), "", &Block->front());
  I.replaceAllUsesWith(Result);
  I.moveBefore(Other.getIncomingBlock(Way)->getTerminator());
  for (unsigned K = 0; K != Other.getNumIncomingValues(); ++K)
    Result->addIncoming(K == Way ? &I : GetValue(K), Other.getIncomingBlock(K));
}

/// phi [0], [x]  +  y, where y is known before.
bool MoveIntoBranches::moveOneSided(BinaryOperator &I) {
  BasicBlock *Block = I.getParent();
  auto IsPhiHere = [&](const Value *V) {
    return isa<PHINode>(V) && cast<PHINode>(V)->getParent() == Block;
  };
  const unsigned PhiOperand = IsPhiHere(I.getOperand(0)) ? 0 : 1;
  auto *Other = dyn_cast<Instruction>(I.getOperand(1 - PhiOperand));
  if (!IsPhiHere(I.getOperand(PhiOperand)) || !Other || Other->getParent() == Block)
    return false;
  auto &Phi = *cast<PHINode>(I.getOperand(PhiOperand));
  std::optional<unsigned> Way;
  for (unsigned K = 0; K != Phi.getNumIncomingValues(); ++K)
    if (!isIdentity(I, Phi.getIncomingValue(K))) {
      if (Way)
        return false;
      Way = K;
    }
  if (!Way || !isa<Instruction>(Phi.getIncomingValue(*Way)) ||
      !isOnlyWayInLoop(*Phi.getIncomingBlock(*Way), *Block) ||
      !all_of(Phi.blocks(), [&](BasicBlock *From) {
        return getDominators().dominates(Other, From->getTerminator());
      }))
    return false;
  I.setOperand(PhiOperand, Phi.getIncomingValue(*Way));
  moveBehindPhi(I, Phi, *Way, [&](unsigned) { return Other; });
  return true;
}

/// phi [0], [x]  *  phi [0], [y]
bool MoveIntoBranches::moveZeroSided(BinaryOperator &I) {
  auto *First = dyn_cast<PHINode>(I.getOperand(0)), *Second = dyn_cast<PHINode>(I.getOperand(1));
  BasicBlock *Block = I.getParent();
  if (!First || !Second || First->getParent() != Block || Second->getParent() != Block ||
      !isa<FPMathOperator>(I) || !I.hasNoSignedZeros() || I.getOpcode() == Instruction::FDiv ||
      I.getOpcode() == Instruction::FRem)
    return false;
  std::optional<unsigned> Way;
  for (unsigned K = 0; K != First->getNumIncomingValues(); ++K)
    if (!match(First->getIncomingValue(K), m_AnyZeroFP()) ||
        !match(Second->getIncomingValueForBlock(First->getIncomingBlock(K)), m_AnyZeroFP())) {
      if (Way)
        return false;
      Way = K;
    }
  if (!Way || !isOnlyWayInLoop(*First->getIncomingBlock(*Way), *Block))
    return false;
  I.setOperand(0, First->getIncomingValue(*Way));
  I.setOperand(1, Second->getIncomingValueForBlock(First->getIncomingBlock(*Way)));
  moveBehindPhi(I, *First, *Way, [&](unsigned K) { return First->getIncomingValue(K); });
  return true;
}

/// Chooses constants for Phi on the way that needs them.
static bool moveChoices(PHINode &Phi) {
  bool Changed = false;
  for (const Use &Incoming : Phi.incoming_values()) {
    auto *Choice = dyn_cast<SelectInst>(Incoming);
    BasicBlock *Way = Phi.getIncomingBlock(Incoming);
    if (!Choice || !Choice->hasOneUse() || Choice->getParent() == Way ||
        Choice->getCondition()->getType()->isVectorTy() || !isa<Constant>(Choice->getTrueValue()) ||
        !isa<Constant>(Choice->getFalseValue()))
      continue;
    Choice->moveBefore(Way->getTerminator());
    Changed = true;
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Equal steps
//===----------------------------------------------------------------------===//

bool MoveIntoBranches::mergeSteps(PHINode &Phi) {
  auto *First = dyn_cast<Instruction>(Phi.getIncomingValue(0));
  BasicBlock *Block = Phi.getParent(), *Header = Block->getUniqueSuccessor();
  if (Phi.getNumIncomingValues() < 2 || !First || !Header ||
      !isa<BranchInst>(Block->getFirstNonPHI()))
    return false;
  switch (First->getOpcode()) {
  case Instruction::Add:
  case Instruction::Sub:
  case Instruction::Shl:
  case Instruction::LShr:
    break;
  default:
    return false;
  }
  for (const Value *Incoming : Phi.incoming_values()) {
    auto *Step = dyn_cast<Instruction>(Incoming);
    if (!Step || !Step->hasOneUse() || !Step->isSameOperationAs(First) ||
        !equal(Step->operands(), First->operands()))
      return false;
  }
  if (!getDominators().dominates(Header, Block))
    return false;
  Instruction *Merged = First->clone();
  for (const Value *Incoming : Phi.incoming_values())
    Merged->andIRFlags(Incoming);
  Merged->insertBefore(Block->getTerminator());
  Merged->takeName(&Phi);
  Phi.replaceAllUsesWith(Merged);
  return true;
}

bool MoveIntoBranches::runOnFunction(Function &Function) {
  if (Function.size() < 3)
    return false;
  F = &Function;
  const Module &M = *F->getParent();
  const unsigned Language = getShaderKind(&M);
  const bool IsGraphics = isGraphicsModule(&M);
  constexpr unsigned WithArithmetic = 0x3F7C; // languages whose arithmetic moves
  const bool MovesArithmetic = !M.getNamedMetadata(ModuleName::OpenclKernels) &&
                               (IsGraphics || (Language < 14 && (WithArithmetic >> Language & 1)));
  bool Changed = false;
  for (BasicBlock &Block : *F) {
    Changed |= sinkFrom(Block);
    if (!isa<PHINode>(Block.front()) || pred_size(&Block) < 2)
      continue;
    for (PHINode &Phi : Block.phis())
      if (Phi.getType()->isVectorTy())
        Changed |= moveChoices(Phi);
    if (IsGraphics)
      for (PHINode &Phi : make_early_inc_range(Block.phis()))
        if (mergeSteps(Phi)) {
          Phi.eraseFromParent();
          Changed = true;
        }
    if (MovesArithmetic)
      for (Instruction &I : make_early_inc_range(Block))
        if (auto *Binary = dyn_cast<BinaryOperator>(&I))
          Changed |= moveOneSided(*Binary) || moveZeroSided(*Binary);
  }
  Dominators.reset();
  Loops.reset();
  return Changed;
}

char MoveIntoBranches::ID = 0;
static PassEntry<MoveIntoBranches> Entry("move-into-branches", "Move work into branches");

FunctionPass *createMoveIntoBranchesPass() { return new MoveIntoBranches(); }

} // namespace zgpu
