//===- DeadMI.cpp - Delete machine instructions without a use -------------===//
//
// LLVM's pass of this kind knows nothing of register groups. The members of a group
// lie in consecutive registers, and an instruction that takes the whole group names
// its first one. So a member goes only when nobody reads any of them:
//
//   %0, %1 are a group      %0 = MOV 1
//   %1 has no use           %1 = MOV 2      stays while %0 is read
//
// A write of the address register goes with its last reader: the hardware would keep the register
// locked for it. Both stand in one block.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/Registers.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/CodeGen/LivePhysRegs.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class DeadMI : public MachineFunctionPass {
public:
  static char ID;
  DeadMI() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Remove dead machine instructions"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &Function) override {
    MF = &Function;
    MRI = &MF->getRegInfo();
    bool Changed = false;
    LivePhysRegs LiveRegs(*MF->getSubtarget().getRegisterInfo());
    // Users before definitions, so that whole chains go at once.
    for (MachineBasicBlock *MBB : post_order(MF)) {
      LiveRegs.clear();
      LiveRegs.addLiveOuts(*MBB);
      IsAddressRead = false;
      for (MachineInstr &MI : make_early_inc_range(reverse(*MBB))) {
        if (isDead(MI, LiveRegs)) {
          MI.eraseFromParent();
          Changed = true;
          continue;
        }
        if (!touchesPhysReg(MI))
          continue;
        IsAddressRead =
            MI.readsRegister(ZGPU::HW_A0) || (IsAddressRead && !MI.definesRegister(ZGPU::HW_A0));
        LiveRegs.stepBackward(MI);
      }
    }
    return Changed;
  }

private:
  /// Nobody asks whether reserved registers are alive, but for a0. Constants are among them.
  bool touchesPhysReg(const MachineInstr &MI) const {
    return any_of(MI.operands(), [&](const MachineOperand &MO) {
      if (!MO.isReg() || !MO.getReg().isPhysical())
        return MO.isRegMask();
      return MO.getReg() == ZGPU::HW_A0 ||
             !(ZGPU::isConstReg(MO.getReg()) || MRI->isReserved(MO.getReg()));
    });
  }

  bool isDead(const MachineInstr &MI, const LivePhysRegs &LiveRegs) const {
    if (MI.isInlineAsm() || MI.isPosition() || MI.isDebugInstr())
      return false;
    bool HasResult = false;
    for (const MachineOperand &MO : MI.operands()) {
      if (!MO.isReg() || !MO.isDef() || !MO.getReg())
        continue;
      HasResult = true;
      Register Reg = MO.getReg();
      if (Reg == ZGPU::HW_A0) {
        if (IsAddressRead)
          return false;
        continue;
      }
      if (Reg.isVirtual() ? isReadElsewhere(Reg, MI) || isGroupRead(Reg)
                          : MRI->isReserved(Reg) || !LiveRegs.available(*MRI, Reg))
        return false;
    }
    bool SawStore = false;
    return HasResult && (MI.isPHI() || MI.isSafeToMove(nullptr, SawStore));
  }

  bool isReadElsewhere(Register Reg, const MachineInstr &MI) const {
    return any_of(MRI->use_nodbg_instructions(Reg),
                  [&](const MachineInstr &User) { return &User != &MI; });
  }

  /// Reads any member of the group that Reg belongs to.
  bool isGroupRead(Register Reg) const {
    auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
    if (!ZGPURI::isMustVecHint(Type))
      return false;
    ZGPURI::VecRegHint Hint{Word};
    Register First = Reg - Hint.VecHeadDistance();
    for (unsigned I = 0; I < Hint.getNumRegs(); ++I)
      if (!MRI->use_nodbg_empty(First + I))
        return true;
    return false;
  }

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  bool IsAddressRead = false; ///< behind the instruction, before the next write
};

} // namespace

char DeadMI::ID = 0;

static PassEntry<DeadMI> Entry("zgpu-dead-mi", "Remove dead machine instructions");

FunctionPass *createDeadMI() { return new DeadMI; }

} // namespace zgpu
