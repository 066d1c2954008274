//===- ExitBlockLast.cpp - The program ends where its code ends -----------===//
//
// The driver takes the first END for the end of the code, and the last waits go into
// the last block. LLVM lays out blocks by how often they run, and may put others
// behind the one that ends the function.
//
// Nobody comes to a block that LLVM takes for unreachable, such as one behind a loop that can only
// end by itself or never. It has no code, and must not stand at the end either.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/TargetInstrInfo.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Also when the next stage goes on in the same wave.
bool isExit(const MachineBasicBlock &MBB) {
  return MBB.isReturnBlock() ||
         any_of(MBB, [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::CHSH; });
}

class ExitBlockLast : public MachineFunctionPass {
public:
  static char ID;
  ExitBlockLast() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Exit block last"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    auto Exit = find_if(MF, isExit);
    if (Exit == MF.end() || &*Exit == &MF.back())
      return false;
    const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
    MachineBasicBlock &FormerLast = MF.back();
    MachineBasicBlock *Before = Exit == MF.begin() ? nullptr : &*std::prev(Exit);
    const bool FallsThrough = Before && Before->canFallThrough();
    Exit->moveAfter(&FormerLast);
    FormerLast.updateTerminator(nullptr); // a jump to the exit is no longer needed
    if (!FallsThrough)
      return true;
    MachineBasicBlock *True = nullptr, *False = nullptr;
    SmallVector<MachineOperand, 4> Condition;
    if (TII.analyzeBranch(*Before, True, False, Condition)) // one that LLVM doesn't know
      TII.insertUnconditionalBranch(*Before, &*Exit, Before->findBranchDebugLoc());
    else
      Before->updateTerminator(&*Exit);
    return true;
  }
};

} // namespace

char ExitBlockLast::ID = 0;

static PassEntry<ExitBlockLast> Entry("zgpu-exit-block-last", "Exit block last");

FunctionPass *createExitBlockLast() { return new ExitBlockLast; }

} // namespace zgpu
