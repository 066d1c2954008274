//===- ExitBlockLast.cpp - The program ends where its code ends -----------===//
//
// The driver takes the first END for the end of the code, and the last waits go into
// the last block. LLVM lays out blocks by how often they run, and may put others
// behind the one that ends the function.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/TargetInstrInfo.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class ExitBlockLast : public MachineFunctionPass {
public:
  static char ID;
  ExitBlockLast() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Exit block last"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    auto Exit = find_if(MF, [](const MachineBasicBlock &MBB) { return MBB.isReturnBlock(); });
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
