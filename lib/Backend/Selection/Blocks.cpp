//===- Blocks.cpp - The start of a block, and PHIs ------------------------===//
//
// PHIs are made after all blocks were selected. Then every incoming value has its
// registers, and a constant can be put right before the terminator of the block that
// it comes from.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"

using namespace llvm;

namespace zgpu {

void ZGPUFastISel::startNewBlock() {
  LocalValueMap.clear();
  if (!OwnMapMode)
    return FastISel::startNewBlock();
  // Constants go below the labels that begin a block.
  MachineInstr *LastLabel = nullptr;
  for (MachineInstr &MI : *FuncInfo.MBB) {
    if (MI.getOpcode() != TargetOpcode::EH_LABEL)
      break;
    LastLabel = &MI;
  }
  setLastLocalValue(LastLabel);
}

namespace {

/// The PHIs of a block with what comes in from each predecessor.
struct IncomingValues {
  explicit IncomingValues(const PHINode &Node) : Phi(&Node) {
    // Searching is quadratic in the number of predecessors.
    if (Phi->getNumIncomingValues() > 8)
      for (unsigned I = 0, E = Phi->getNumIncomingValues(); I != E; ++I)
        ByBlock.try_emplace(Phi->getIncomingBlock(I), Phi->getIncomingValue(I));
  }

  const Value *get(const BasicBlock *B) const {
    if (!ByBlock.empty())
      return ByBlock.lookup(B);
    int Index = Phi->getBasicBlockIndex(B);
    return Index < 0 ? nullptr : Phi->getIncomingValue(Index);
  }

  const PHINode *Phi;
  DenseMap<const BasicBlock *, const Value *> ByBlock;
};

} // namespace

bool ZGPUFastISel::selectPHINodes(const BasicBlock &B, bool Forward) {
  MachineBasicBlock &M = *FuncInfo.MBBMap[&B];
  SmallVector<IncomingValues, 8> Phis;
  for (const PHINode &Phi : B.phis())
    Phis.emplace_back(Phi);
  if (Phis.empty())
    return true;
  if (!Forward)
    std::reverse(Phis.begin(), Phis.end());

  SmallMapVector<MachineBasicBlock *, unsigned, 8> Predecessors; // how often each one leads here
  for (MachineBasicBlock *P : M.predecessors())
    ++Predecessors[P];

  FuncInfo.MBB = &M;
  FuncInfo.InsertPt = M.begin();
  SmallVector<MachineInstr *, 16> MachinePhis;
  for (const IncomingValues &In : Phis) {
    Register Result = getRegForValue(In.Phi);
    for (unsigned C = 0, E = getNumRegComponents(getLegalVT(In.Phi->getType())); C != E; ++C)
      MachinePhis.push_back(emit(TargetOpcode::PHI, Result + C));
  }

  for (auto &[P, Count] : Predecessors) {
    FuncInfo.MBB = P;
    FuncInfo.InsertPt = P->getFirstTerminator();
    LocalValueMap.clear();
    setLastLocalValue(nullptr);
    if (FuncInfo.InsertPt != P->begin())
      LastLocalValue = &*std::prev(FuncInfo.InsertPt);

    auto NextPhi = MachinePhis.begin();
    for (const IncomingValues &In : Phis) {
      const Value *V = In.get(P->getBasicBlock());
      if (!V)
        continue;
      Register Reg = getRegForValue(V);
      if (!Reg)
        return false;
      if (Reg.isPhysical()) // a PHI reads virtual registers only
        moveToGPR(Reg, getLegalVT(V->getType()), /*Force=*/true);
      for (unsigned C = 0, E = getNumRegComponents(getLegalVT(In.Phi->getType())); C != E; ++C)
        InstrBuilder({*MF, *NextPhi++}, MRI).addReg(Reg + C).addMBB(P);
    }
  }

  // A switch can lead here by several cases.
  for (auto &[P, Count] : Predecessors)
    while (--Count)
      P->removeSuccessor(&M);
  LocalValueMap.clear();
  return true;
}

} // namespace zgpu
