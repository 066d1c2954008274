//===- CheapMoves.cpp - Numbers and constants near their readers ----------===//
//
// A move of a number or of a constant register costs one cycle, but its result keeps a
// register from there to the last reader. So it moves into the block of its reader, and
// with two readers each gets a move of its own:
//
//   entry:  %a = IMOVri 7           entry:
//   loop:   %b = IADDrr %x, %a  =>  loop:   %a = IMOVri 7
//                                           %b = IADDrr %x, %a
//
// It stays where it is when
//
//   1. its register belongs to the whole wave, or it reads another one than a constant
//   2. a reader is in its own block, is a PHI, or wants its sources in a group
//   3. there are more than two readers, or two and a group that the register is in
//   4. a reader is in a loop that the move isn't in: it would run in each round
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class CheapMoves : public MachineFunctionPass {
public:
  static char ID;
  CheapMoves() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU LI Optmizer Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<MachineLoopInfo>();
    AU.addPreserved<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  bool isCheapMove(const MachineInstr &MI) const;
  bool isGoodReader(const MachineInstr &Move, const MachineInstr &Reader) const;
  /// Empty when the move must stay.
  SmallVector<MachineOperand *, 2> findReaders(const MachineInstr &Move) const;
  void copyTo(const MachineInstr &Move, MachineOperand &Use);

  MachineFunction *MF;
  MachineRegisterInfo *MRI;
  const MachineLoopInfo *Loops;
};

} // namespace

bool CheapMoves::isCheapMove(const MachineInstr &MI) const {
  const bool ReadsNumber = MI.getOpcode() == ZGPU::IMOVri || MI.getOpcode() == ZGPU::HIMOVri;
  if (!ReadsNumber && !isPlainCopy(MI))
    return false;
  const Register Dst = MI.getOperand(0).getReg();
  if (!Dst.isVirtual() || ZGPURegisterInfo::isUGPRRegisterClass(MRI->getRegClass(Dst)))
    return false;
  if (ReadsNumber)
    return true;
  const Register Src = MI.getOperand(1).getReg();
  return Src.isVirtual() ? ZGPURegisterInfo::isConstRegisterClass(MRI->getRegClass(Src))
                         : ZGPU::isConstReg(Src);
}

bool CheapMoves::isGoodReader(const MachineInstr &Move, const MachineInstr &Reader) const {
  switch (Reader.getOpcode()) {
  case ZGPU::IMGmacroSAD:
  case ZGPU::IMGmacroSSD:
  case ZGPU::IMGpack4SAD:
  case ZGPU::IMGpack4SSD:
  case ZGPU::IMGpcmn:
  case ZGPU::IMGsad:
  case ZGPU::IMGssd:
    return false;
  }
  const MachineLoop *Loop = Loops->getLoopFor(Reader.getParent());
  return !Reader.isPHI() && ZGPUInstrInfo::isNotCombineOrExtendRegUse(Reader) &&
         Reader.getParent() != Move.getParent() && (!Loop || Loop->contains(&Move));
}

SmallVector<MachineOperand *, 2> CheapMoves::findReaders(const MachineInstr &Move) const {
  constexpr unsigned MaxReaders = 2;
  const Register Dst = Move.getOperand(0).getReg();
  SmallVector<MachineOperand *, 2> Readers;
  for (MachineOperand &Use : MRI->use_nodbg_operands(Dst)) {
    if (Readers.size() == MaxReaders || !isGoodReader(Move, *Use.getParent()))
      return {};
    Readers.push_back(&Use);
  }
  const bool IsBound = ZGPURI::isBindingHint(ZGPURI::getRegAllocationHint(*MF, Dst).first) ||
                       ZGPURI::hasRegAliasHint(*MF, Dst);
  if (Readers.size() == MaxReaders && IsBound)
    return {};
  return Readers;
}

void CheapMoves::copyTo(const MachineInstr &Move, MachineOperand &Use) {
  MachineInstr *Copy = MF->CloneMachineInstr(&Move);
  const Register New = MRI->createVirtualRegister(MRI->getRegClass(Move.getOperand(0).getReg()));
  Copy->getOperand(0).setReg(New);
  Use.getParent()->getParent()->insert(Use.getParent()->getIterator(), Copy);
  Use.setReg(New);
}

bool CheapMoves::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  Loops = &getAnalysis<MachineLoopInfo>();
  if (MF->size() == 1)
    return false;
  SmallVector<std::pair<MachineInstr *, SmallVector<MachineOperand *, 2>>, 8> Found;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB)
      if (isCheapMove(MI))
        if (auto Readers = findReaders(MI); !Readers.empty())
          Found.push_back({&MI, std::move(Readers)});

  for (auto &[Move, Readers] : reverse(Found)) {
    if (Readers.size() == 1) {
      MachineInstr &Reader = *Readers.front()->getParent();
      Reader.getParent()->splice(Reader.getIterator(), Move->getParent(), Move->getIterator());
      continue;
    }
    for (MachineOperand *Use : Readers)
      copyTo(*Move, *Use);
    Move->eraseFromParent();
  }
  return !Found.empty();
}

char CheapMoves::ID = 0;

static PassEntry<CheapMoves> Entry("zgpu-cheap-moves", "ZGPU LI Optmizer Pass");

FunctionPass *createCheapMoves() { return new CheapMoves; }

} // namespace zgpu
