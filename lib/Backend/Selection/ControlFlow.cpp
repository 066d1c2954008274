//===- ControlFlow.cpp - Branches and switches ----------------------------===//
//
// A block ends in a BRANCH on a predicate, a JUMP, both, or runs on into the next one:
//
//   br i1 %c, label %a, label %b   =>   BRANCH p, a
//                                       JUMP b          unless b comes next
//
// A switch becomes a block with a compare and a branch for each case. On a branch by
// getone, one fiber of the wave falls through, and all others jump.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Meetings.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

// BranchOnFalse negates source 0, the predicate of a BRANCH, and is added when selectBr swaps the
// targets. IntoPredicate goes on the compares and branches of a switch.
static constexpr uint64_t BranchOnFalse = Mod::source(0).put(Negate),
                          IntoPredicate = Mod::ComponentX | Mod::PredicateResult;

//===----------------------------------------------------------------------===//
// Branches
//===----------------------------------------------------------------------===//

bool wantsPredicateRegister(const Value *Cond) {
  auto *I = dyn_cast<Instruction>(Cond);
  // One user other than a branch or a kill is enough for a no. Arguments and constants are not
  // instructions and get a no as well.
  if (!I || any_of(I->users(), [](const User *U) {
        return !isa<BranchInst>(U) && getIntrinsicID(U) != Intrinsic::zgpu_kill;
      }))
    return false;
  switch (I->getOpcode()) {
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
  case Instruction::ICmp:
  case Instruction::FCmp:
  case Instruction::Trunc:
    return true;
  case Instruction::Select: // those that stand for "and" and "or"
    // These are "select a, b, false" and "select a, true, b". Other selects get a no.
    return match(I, m_LogicalAnd()) || match(I, m_LogicalOr());
  default:
    break;
  }
  switch (getIntrinsicID(I)) {
  case Intrinsic::zgpu_Stx:
  case Intrinsic::zgpu_getbit:
  case Intrinsic::zgpu_ldx_compare_exchange_strong_stx:
  case Intrinsic::zgpu_ldx_compare_exchange_weak_stx:
  case Intrinsic::zgpu_vec_Stx:
    return true;
  default:
    return false;
  }
}

/// Can the branch go to the other side on the opposite condition?
static bool canSwapTargets(const Value *Cond) {
  unsigned ID = getIntrinsicID(Cond);
  // A compare with a second use does not qualify, even if both uses are in the same branch's
  // block.
  return Cond->hasOneUse() &&
         (isa<CmpInst>(Cond) || ID == Intrinsic::zgpu_Stx || ID == Intrinsic::zgpu_vec_Stx);
}

// GETONE names the false block as its target, and the chosen fiber falls through. The true block
// must therefore come next in the layout: it is there already, is moved there, or is reached by a
// new block with a JUMP. The edges to both sides are added here as well.
static void emitGetOne(ZGPUFastISel &S, const BasicBlock *TrueBlock, const BasicBlock *FalseBlock) {
  MachineBasicBlock &Current = *S.FuncInfo.MBB;
  MachineBasicBlock *TrueMBB = S.FuncInfo.MBBMap.lookup(TrueBlock);
  MachineBasicBlock *FalseMBB = S.FuncInfo.MBBMap.lookup(FalseBlock);
  assert(FalseMBB && TrueMBB && "Unexpected pattern while lowering GETONE");

  // The chosen fiber runs on into the next block. Nobody else may run into the true block by
  // accident when that moves here.
  if (!Current.isLayoutSuccessor(TrueMBB)) {
    // The true block may move only if it is entered from here alone. A block that branches to
    // itself, or that is the false target too, stays where it is.
    if (TrueBlock->getSinglePredecessor() == Current.getBasicBlock() && TrueMBB != &Current &&
        TrueMBB != FalseMBB) {
      TrueMBB->moveAfter(&Current);
    } else {
      // From here on TrueMBB is the new block, so the edge and the mark below go to it and not to
      // the real target.
      MachineBasicBlock *Way = S.MF->CreateMachineBasicBlock(Current.getBasicBlock());
      S.MF->insert(std::next(Current.getIterator()), Way);
      BuildMI(Way, S.DbgLoc, S.TII.get(ZGPU::JUMP)).addMBB(TrueMBB).addImm(Mod::ComponentX);
      Way->addSuccessorWithoutProb(TrueMBB);
      TrueMBB = Way;
    }
  }
  Current.addSuccessorWithoutProb(TrueMBB);
  // Guards against a double edge. With a new block in between, the two differ even if both sides
  // of the branch lead to the same place.
  if (TrueMBB != FalseMBB)
    Current.addSuccessorWithoutProb(FalseMBB);
  if (!isInPreamble(Current)) {
    // LLVM's branch folding does not remove a block whose address is taken, so the marks keep the
    // layout that the fall-through depends on.
    S.ZTM.getCompileOptions().SingleBlockShader = false;
    for (MachineBasicBlock *MBB : {&Current, TrueMBB, FalseMBB})
      MBB->setHasAddressTaken();
  }
  S.emit(ZGPU::GETONE).addMBB(FalseMBB).addImm(Mod::ComponentX);
}

// Lowers a branch and adds its edges to the machine blocks. Special forms are handled before the
// condition is asked for a register. The result is false only when the condition of an ordinary
// branch gets none.
bool selectBr(ZGPUFastISel &S, const Instruction &I) {
  auto &Branch = cast<BranchInst>(I);
  MachineBasicBlock *TrueMBB = S.FuncInfo.MBBMap[Branch.getSuccessor(0)];
  // With equal targets the condition does not matter and is not evaluated here.
  if (Branch.isUnconditional() || Branch.getSuccessor(0) == Branch.getSuccessor(1)) {
    S.fastEmitBranch(TrueMBB, S.DbgLoc);
    return true;
  }
  MachineBasicBlock *FalseMBB = S.FuncInfo.MBBMap[Branch.getSuccessor(1)];
  const Value *Cond = Branch.getCondition();
  // GETONE takes no predicate, so this has to be decided before getRegForValue.
  if (isGetOneOfBranch(*Cond)) {
    emitGetOne(S, Branch.getSuccessor(0), Branch.getSuccessor(1));
    return true;
  }

  if (isWayOut(*I.getParent())) {
    // The condition of the IR is not read: BANY gets the null register. The JUMP is written out
    // even if the false block comes next.
    S.emit(ZGPU::BANY).addReg(Register()).addMBB(TrueMBB).addImm(1);
    S.emit(ZGPU::JUMP).addMBB(FalseMBB).addImm(1);
    S.FuncInfo.MBB->addSuccessorWithoutProb(TrueMBB);
    S.FuncInfo.MBB->addSuccessorWithoutProb(FalseMBB);
    return true;
  }

  uint64_t Flags = S.getUniformityOperandFlags(I);
  // If the true block comes next, branching to the false block on the opposite condition saves the
  // JUMP. With %a next, "br %c, %a, %b" becomes a BRANCH to b on not p, and a is reached by
  // falling through.
  if (canSwapTargets(Cond) && S.FuncInfo.MBB->isLayoutSuccessor(TrueMBB)) {
    std::swap(TrueMBB, FalseMBB);
    Flags |= BranchOnFalse;
  }
  Register Reg =
      S.getRegForValue(Cond, wantsPredicateRegister(Cond) ? &ZGPU::PredRCRegClass : nullptr);
  if (!Reg)
    return false;
  // BRANCH reads a predicate register. A condition that other instructions use too may be in a
  // general one and is copied first.
  if (!S.TRI.isPredRegisterClass(S.getRegClass(Reg))) {
    Register Predicate = S.MRI.createVirtualRegister(&ZGPU::PredRCRegClass);
    S.copyRegister(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Predicate, Reg);
    Reg = Predicate;
  }
  S.emit(ZGPU::BRANCH).addReg(Reg).addMBB(TrueMBB).addImm(Flags);
  // FastISel's fastEmitBranch leaves out the jump to the next block and adds the edge to the false
  // block itself, so only the edge to the true block remains to be added.
  S.fastEmitBranch(FalseMBB, S.DbgLoc);
  S.FuncInfo.MBB->addSuccessorWithoutProb(TrueMBB);
  return true;
}

//===----------------------------------------------------------------------===//
// Switches
//===----------------------------------------------------------------------===//

/// Appends a branch to To, taken when X has the value of the case.
static void appendCase(ZGPUFastISel &S, MachineBasicBlock &MBB, Register X, const APInt &Value,
                       MachineBasicBlock *To) {
  // A case value fits the compare if it is from 0 to 1023 as an unsigned number. An i32 case of -1
  // has all 32 bits set and needs a register.
  constexpr unsigned ImmBits = 10;
  const bool IsFull = S.getRegClass(X) == &ZGPU::FullRCRegClass;
  // Instructions go to the end of MBB, not to the insertion point of the selector, which is in
  // another block.
  auto Append = [&](unsigned Opcode) { return BuildMI(&MBB, S.DbgLoc, S.TII.get(Opcode)); };

  Register Predicate = S.MRI.createVirtualRegister(&ZGPU::PredRCRegClass);
  if (Value.isIntN(ImmBits)) {
    Append(IsFull ? ZGPU::ICMP32ri : ZGPU::ICMP16ri)
        .addDef(Predicate)
        .addReg(X)
        .addImm(Value.getZExtValue())
        .addImm(Comparison::Equal)
        .addImm(IntoPredicate);
  } else {
    Register Case =
        S.MRI.createVirtualRegister(IsFull ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass);
    Append(IsFull ? ZGPU::IMOVri : ZGPU::HIMOVri)
        .addDef(Case)
        .addImm(Value.getSExtValue())
        .addImm(Mod::ComponentX);
    Append(IsFull ? ZGPU::ICMP32rr : ZGPU::ICMP16rr)
        .addDef(Predicate)
        .addReg(X)
        .addReg(Case)
        .addImm(Comparison::Equal)
        .addImm(IntoPredicate);
  }
  Append(ZGPU::BRANCH).addReg(Predicate).addMBB(To).addImm(IntoPredicate);
  // The edge for a failed compare is added by selectSwitch when it appends the next block.
  MBB.addSuccessorWithoutProb(To);
}

// Builds a chain of blocks after the current one. Each case has a block that compares and
// branches, and falls through to the next on a mismatch. What passes the last case reaches the
// default block.
bool selectSwitch(ZGPUFastISel &S, const Instruction &I) {
  auto &Switch = cast<SwitchInst>(I);
  const Value *CondV = Switch.getCondition();
  assert(CondV && "Switch must have condition op.");
  const EVT VT = S.getLegalVT(CondV->getType());
  // The value is read in the current block, which runs before the whole chain, so one register
  // serves all compares.
  Register X = S.getRegForValue(CondV);
  S.moveToGPR(X, VT);
  if (VT == MVT::i8) // anything may stand above the lowest byte
    X = S.emitInst_rr(ZGPU::HANDri, &ZGPU::HalfRCRegClass, X, Source::imm(255));

  MachineBasicBlock *Last = S.FuncInfo.MBB;
  // Puts a block right after Last, links the two and makes it the new Last. The order in the
  // layout matters, because control falls from one to the next.
  auto AppendBlock = [&] {
    MachineBasicBlock *MBB = S.MF->CreateMachineBasicBlock(I.getParent());
    S.MF->insert(std::next(Last->getIterator()), MBB);
    Last->addSuccessorWithoutProb(MBB);
    Last = MBB;
  };
  for (auto Case : Switch.cases()) {
    AppendBlock();
    APInt Value = Case.getCaseValue()->getValue();
    // Matches the masking of X above: a case of i8 -1 is compared as 255.
    if (VT == MVT::i8)
      Value = Value.zext(16);
    appendCase(S, *Last, X, Value, S.FuncInfo.MBBMap[Case.getCaseSuccessor()]);
  }

  MachineBasicBlock *Default = S.FuncInfo.MBBMap[Switch.getDefaultDest()];
  // The last block has no jump at its end, so a default block elsewhere needs a JUMP in a block of
  // its own.
  if (!Last->isLayoutSuccessor(Default)) {
    AppendBlock();
    BuildMI(Last, S.DbgLoc, S.TII.get(ZGPU::JUMP)).addMBB(Default).addImm(Mod::ComponentX);
  }
  // The edge exists already if the last case itself leads to the default block.
  if (!Last->isSuccessor(Default))
    Last->addSuccessorWithoutProb(Default);
  return true;
}

} // namespace zgpu
