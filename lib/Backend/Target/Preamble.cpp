/*
 * Builds and finds the preamble, in machine code by the block that ends it and in IR by marker
 * calls. The end block kept in ZGPUMachineFunctionInfo is the shared state: createPreambleBlocks
 * sets it, and isInPreamble and getFirstBlockAfterPreamble start from it, taking null as no
 * preamble. Which blocks belong to the preamble isn't stored but follows from the edges that lead
 * to the end block.
 */
#include "Backend/Target/Preamble.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Intrinsics.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

MachineBasicBlock *createPreambleBlocks(MachineFunction &MF) {
  MachineBasicBlock *Shader = &MF.front();
  DebugLoc Loc = Shader->empty() ? DebugLoc() : Shader->front().getDebugLoc();
  MachineBasicBlock *Start = MF.CreateMachineBasicBlock();
  MachineBasicBlock *End = MF.CreateMachineBasicBlock();
  // Each push_front goes before the last one, so End comes first here to give the layout Start,
  // End, shader. Start then falls through into End when neither of its branches is taken.
  MF.push_front(End);
  MF.push_front(Start);

  const ZGPUInstrInfo &TII = *getTargetMachine(MF).getInstrInfo();
  BuildMI(Start, Loc, TII.get(ZGPU::SHPS)).addMBB(Shader).addImm(Mod::ComponentX);
  BuildMI(Start, Loc, TII.get(ZGPU::GETONE)).addMBB(Shader).addImm(Mod::ComponentX);
  BuildMI(End, Loc, TII.get(ZGPU::SHPE)).addImm(Mod::ComponentX);
  Start->addSuccessor(End);
  Start->addSuccessor(Shader);
  End->addSuccessor(Shader);

  setPreamble(MF, End);
  return End;
}

MachineBasicBlock *getPreamble(const MachineFunction &MF) {
  return MF.getInfo<ZGPUMachineFunctionInfo>()->PreambleEnd;
}

void setPreamble(MachineFunction &MF, MachineBasicBlock *End) {
  MF.getInfo<ZGPUMachineFunctionInfo>()->PreambleEnd = End;
}

MachineBasicBlock *getFirstBlockAfterPreamble(MachineFunction &MF) {
  MachineBasicBlock *PreambleEndMBB = getPreamble(MF);
  if (!PreambleEndMBB)
    return &MF.front();
  assert(PreambleEndMBB->succ_size() == 1 && " Multiple succesors to SHPE ? ");
  return *PreambleEndMBB->succ_begin();
}

bool isInPreamble(const MachineBasicBlock &MBB) {
  const MachineBasicBlock *End = getPreamble(*MBB.getParent());
  // Walks from End against the edges, so End itself and whatever leads to it count. The shader's
  // blocks stay out as long as no edge leads from them back into the preamble.
  return End && is_contained(inverse_depth_first(End), &MBB);
}

bool usesQuadDerivativesOutsidePreamble(const ZGPUTargetMachine &TM, const Module &M) {
  auto UsesDerivative = [](const MachineInstr &MI) {
    return ZGPUInstrInfo::isTextureInstruction(MI) && TEXInstrInfo::isDerivativeInst(MI);
  };
  for (const Function &F : M) {
    const MachineFunction *MF = TM.getMachineFunction(F);
    if (!MF)
      continue;
    // Only an early preamble runs by itself, so that its derivatives don't concern the shader.
    bool IsEarly = TM.getCompileOptions().EnableEarlyPreamble && getPreamble(*MF);
    for (const MachineBasicBlock &MBB : *MF)
      if (any_of(MBB, UsesDerivative) && !(IsEarly && isInPreamble(MBB)))
        return true;
  }
  return false;
}

bool hasEndInstruction(const MachineBasicBlock &MBB) {
  return any_of(MBB, [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::END; });
}

std::pair<CallInst *, CallInst *> findPreambleBeginEnd(Function &F) {
  if (!isCalled(*F.getParent(), {Intrinsic::zgpu_preamble_end}))
    return {nullptr, nullptr};
  // The begin call has to stand before the end call in block order, or the assert fails. The first
  // end call finishes the search.
  CallInst *BeginInstr = nullptr;
  for (BasicBlock &BB : F)
    for (Instruction &I : BB) {
      unsigned ID = getIntrinsicID(&I);
      if (ID == Intrinsic::zgpu_preamble_begin)
        BeginInstr = cast<CallInst>(&I);
      if (ID == Intrinsic::zgpu_preamble_end) {
        auto *EndInstr = cast<CallInst>(&I);
        assert(BeginInstr && EndInstr);
        return {BeginInstr, EndInstr};
      }
    }
  return {nullptr, nullptr};
}

void collectFakePreambleBlocks(Function &F, SmallVectorImpl<BasicBlock *> &Blocks) {
  CallInst *End = findPreambleBeginEnd(F).second;
  if (!End)
    return;
  for (BasicBlock &BB : make_range(std::next(End->getParent()->getIterator()), F.end())) {
    unsigned FirstID = getIntrinsicID(&BB.front());
    // The block right behind the one with the end call must open with the begin marker, or nothing
    // is collected. This test needs Blocks to come in empty. Both marker blocks are collected as
    // well; without an end marker, the rest of the function goes in.
    if (Blocks.empty() && FirstID != Intrinsic::zgpu_fake_preamble_begin)
      return;
    Blocks.push_back(&BB);
    if (FirstID == Intrinsic::zgpu_fake_preamble_end)
      return;
  }
}

} // namespace zgpu
