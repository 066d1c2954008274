//===- WaveBranches.cpp - Branches on votes of a wave, the preamble -------===//
//
// A vote asks all fibers of a wave and branches: BALL when the condition holds in all
// of them, BANY when it holds in any. GETONE lets a single fiber through. The answer as
// a value comes from a detour:
//
//   B:  t = 1; BALL p, T
//   F:  f = 0
//   T:  result = PHI f (F), t (B); what follows the call
//
// Blocks are selected from below, so what follows a call stands behind the insertion
// point by the time that the call is selected.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/BlockSplitting.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Votes
//===----------------------------------------------------------------------===//

/// The BRANCH on the answer, when it is the only one who reads it and nothing in between changes
/// which fibers are there.
static MachineInstr *findBranchOnVote(ZGPUFastISel &S, const CallInst &Call) {
  auto *Branch = Call.hasOneUse() ? dyn_cast<BranchInst>(Call.user_back()) : nullptr;
  if (!Branch || Branch->getParent() != Call.getParent())
    return nullptr;
  for (const Instruction *I = Call.getNextNode(); I != Branch; I = I->getNextNode())
    if (I->mayHaveSideEffects())
      return nullptr;
  auto Terminator = S.FuncInfo.MBB->getFirstTerminator();
  bool IsBranch = Terminator != S.FuncInfo.MBB->end() && Terminator->getOpcode() == ZGPU::BRANCH;
  return IsBranch ? &*Terminator : nullptr;
}

/// The condition in a predicate register. It comes as an integer, mostly made of a boolean.
static Register getVote(ZGPUFastISel &S, const Value *V) {
  if (auto *Widened = dyn_cast<ZExtInst>(V))
    if (Widened->getSrcTy()->isIntegerTy(1))
      V = Widened->getOperand(0);
  Register Reg = S.getRegForValue(V);
  assert(Reg && "bad registers for branch intrinsic");
  if (S.getRegClass(Reg) == &ZGPU::PredRCRegClass)
    return Reg;
  Register Predicate = S.MRI.createVirtualRegister(&ZGPU::PredRCRegClass);
  S.copyRegister(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, Predicate, Reg);
  return Predicate;
}

/// Gives the call the value of Taken when the branch at the end of the current block is taken, else
/// the opposite. EmitBranch emits it to the block that it is told.
template <typename EmitBranchT>
static void emitDetour(ZGPUFastISel &S, const CallInst &Call, bool Taken, EmitBranchT EmitBranch) {
  MachineBasicBlock &Block = *S.FuncInfo.MBB;
  Register Result = S.getRegForValue(&Call);
  MachineBasicBlock *Tail = splitMachineBlockAt(Block, S.FuncInfo.InsertPt);
  MachineBasicBlock *FallThrough = S.MF->CreateMachineBasicBlock(Block.getBasicBlock());
  S.MF->insert(Tail->getIterator(), FallThrough);
  Block.addSuccessorWithoutProb(FallThrough);
  FallThrough->addSuccessorWithoutProb(Tail);
  for (MachineBasicBlock *MBB : {&Block, FallThrough, Tail})
    MBB->setHasAddressTaken(); // later passes must not merge them

  auto EmitAnswer = [&](MachineBasicBlock &MBB, bool Answer) {
    Register Reg = S.MRI.createVirtualRegister(&ZGPU::HalfRCRegClass);
    BuildMI(&MBB, S.DbgLoc, S.TII.get(ZGPU::HIMOVri), Reg).addImm(Answer).addImm(0);
    return Reg;
  };
  Register IfNot = EmitAnswer(*FallThrough, !Taken), IfTaken = EmitAnswer(Block, Taken);
  S.FuncInfo.InsertPt = Block.end();
  EmitBranch(*Tail);
  BuildMI(*Tail, Tail->begin(), S.DbgLoc, S.TII.get(TargetOpcode::PHI), Result)
      .addReg(IfNot)
      .addMBB(FallThrough)
      .addReg(IfTaken)
      .addMBB(&Block);
  S.recomputeInsertPt();
}

bool ZGPUHandleBranchIntrinsic(ZGPUFastISel &S, const CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  assert((ID == Intrinsic::zgpu_ball || ID == Intrinsic::zgpu_bany) && "bad branch intrinsic");
  constexpr uint64_t Mods = Mod::ComponentX | Mod::PredicateResult;
  auto EmitVote = [&](MachineBasicBlock &Target) {
    Register Condition = getVote(S, Call.getArgOperand(0));
    S.emit(ID == Intrinsic::zgpu_ball ? ZGPU::BALL : ZGPU::BANY)
        .addReg(Condition)
        .addMBB(&Target)
        .addImm(Mods);
  };

  if (Call.use_empty())
    return true;
  MachineInstr *Branch = findBranchOnVote(S, Call);
  if (!Branch) {
    emitDetour(S, Call, /*Taken=*/true, EmitVote);
    return true;
  }
  assert(Branch->getNumOperands() >= 2 && "a branch has a condition and a target");
  S.FuncInfo.InsertPt = Branch;
  EmitVote(*Branch->getOperand(1).getMBB());
  if (MachineInstr *Def = S.MRI.getVRegDef(Branch->getOperand(0).getReg()))
    Def->eraseFromParent();
  Branch->eraseFromParent();
  S.recomputeInsertPt();
  return true;
}

/// Is this the fiber that goes on alone? One that a branch asks is a part of the branch.
bool ZGPUHandleGetOne(ZGPUFastISel &S, const CallInst &Call) {
  if (Call.use_empty() || isGetOneOfBranch(Call))
    return true;
  S.ZTM.getCompileOptions().SingleBlockShader = false;
  emitDetour(S, Call, /*Taken=*/false, [&](MachineBasicBlock &Target) {
    S.emit(ZGPU::GETONE).addMBB(&Target).addImm(Mod::ComponentX);
  });
  return true;
}

bool isGetOneOfBranch(const Value &V) {
  auto *Call = dyn_cast<CallInst>(&V);
  return getIntrinsicID(&V) == Intrinsic::zgpu_getone && Call->hasOneUse() &&
         Call->user_back() == Call->getParent()->getTerminator() &&
         isa<BranchInst>(Call->user_back());
}

//===----------------------------------------------------------------------===//
// The preamble
//===----------------------------------------------------------------------===//

bool ZGPUHandlePreamble(ZGPUFastISel &S, const CallInst &Call) {
  if (getIntrinsicID(&Call) == Intrinsic::zgpu_preamble_end) {
    setPreamble(*S.MF, S.FuncInfo.MBB);
    S.emit(ZGPU::SHPE).addImm(Mod::ComponentX);
    return true;
  }
  assert(getIntrinsicID(&Call) == Intrinsic::zgpu_preamble_begin && "no marker of the preamble");
  assert(Call.hasOneUse() && "the end of the preamble names its beginning");
  const BasicBlock *End = cast<Instruction>(Call.user_back())->getParent();
  MachineBasicBlock *Shader = End->getTerminator()->getNumSuccessors()
                                  ? S.FuncInfo.MBBMap.lookup(End->getTerminator()->getSuccessor(0))
                                  : nullptr;
  assert(Shader && "targetBB != NULL");

  // All but one fiber go to the shader at once.
  MachineBasicBlock &Block = *S.FuncInfo.MBB;
  MachineBasicBlock::iterator Start = Block.getFirstNonPHI();
  MachineInstr *Jump =
      BuildMI(Block, Start, S.DbgLoc, S.TII.get(ZGPU::SHPS)).addMBB(Shader).addImm(Mod::ComponentX);
  MachineBasicBlock *Preamble = splitMachineBasicBlockAt(Block, Start);
  if (End == Call.getParent())
    setPreamble(*S.MF, Preamble);
  Block.addSuccessorWithoutProb(Shader);
  BuildMI(&Block, S.DbgLoc, S.TII.get(ZGPU::GETONE)).addMBB(Shader).addImm(Mod::ComponentX);
  S.FuncInfo.InsertPt = Jump;
  S.startNewBlock();
  return true;
}

bool ZGPUHandleFakePreamble(ZGPUFastISel &S, const CallInst &Call) {
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_fake_preamble_begin:
    S.emit(ZGPU::LOCK).addImm(Mod::ComponentX);
    return true;
  case Intrinsic::zgpu_fake_preamble_rejoin:
    S.emit(ZGPU::REJOIN).addImm(Mod::ComponentX);
    return true;
  default:
    break;
  }
  S.emit(ZGPU::UNLOCK).addImm(Mod::ComponentX);
  // The marker ends the last of the four blocks.
  constexpr unsigned NumBlocks = 4;
  MachineFunction::iterator MBB = S.FuncInfo.MBB->getIterator();
  for (unsigned I = 0; I != NumBlocks; ++I) {
    S.MF->getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs.insert(&*MBB);
    if (MBB == S.MF->begin())
      break;
    --MBB;
  }
  return true;
}

} // namespace zgpu
