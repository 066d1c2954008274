//===- ZGPUPostRAFixups.cpp - Registers that don't fit --------------------===//
//
// Two things that can only be decided when registers are allocated:
//
// 1. A function that uses too many of them for double waves runs in single ones.
// 2. All waves of a work group must meet at a barrier. When their registers don't fit into the
//    register file together, waves give them up there. So they are saved before and reloaded
//    behind:
//
//      BAR      ->      NOP (sy)(ss), save HW_SP, save r0 ...
//                       BAR
//                       HW_SP = its value at the start plus the frame, reload HW_SP, reload r0 ...
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Machine/PhysRegLiveness.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include <set>

using namespace llvm;

namespace zgpu {

namespace {

class ZGPUPostRAFixups : public MachineFunctionPass {
public:
  static char ID;
  ZGPUPostRAFixups() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Post RA fixups"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Fn) override;

private:
  bool exceedsWorkGroupLimits(unsigned Items) const;
  void saveAroundBarriers(MachineBasicBlock &MBB);
  void saveAroundBarrier(MachineInstr &Barrier, const std::set<unsigned> &Registers);
  /// The stack slots of a register class, which all barriers of the function share.
  int getSlot(const TargetRegisterClass *RC, unsigned Index);

  MachineFunction *MF = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  const ZGPURegisterInfo *TRI = nullptr;
  unsigned NumFullRegs = 0; ///< in units of four components
  std::map<const TargetRegisterClass *, SmallVector<int, 16>> Slots;
};

} // namespace

bool ZGPUPostRAFixups::runOnMachineFunction(MachineFunction &Fn) {
  MF = &Fn;
  TM = &getTargetMachine(*MF);
  TII = TM->getInstrInfo();
  TRI = TM->getRegisterInfo();
  Slots.clear();
  const Function &F = MF->getFunction();
  const Module *M = F.getParent();

  NumFullRegs =
      ZGPURegisterInfo::getRegFootprint(*MF, TM->Waves.getRegFileMode() == RegFile_Merged);
  if (getChipValue(ChipValue::ZV_REGISTER_CAPACITY) < 2 * NumFullRegs) {
    applyPerFiberWaveSize(*TM, F);
    TM->Waves.setWaveMode(Wavesize_Single);
  }

  if (hasComputeRegisters(M)) {
    auto [X, Y, Z] = MF->getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
    constexpr unsigned LargestFittingGroup = 256;
    if (X * Y * Z <= LargestFittingGroup || !TM->Facts.HasBarrier)
      return false;
    TM->Waves.ShareMode = exceedsWorkGroupLimits(X * Y * Z);
    if (!TM->Waves.ShareMode)
      return false;
  } else if (isKernelModule(M) || getShaderLangFirstElement(M) != ShaderType::Compute) {
    return false;
  }
  recomputeLiveIns(*MF); // the lists may name registers whose moves have gone
  for (MachineBasicBlock &MBB : *MF)
    saveAroundBarriers(MBB);
  return true;
}

/// Does a work group need more registers, or records of waiting fibers, than there are?
bool ZGPUPostRAFixups::exceedsWorkGroupLimits(unsigned Items) const {
  const GpuCapabilities &Chip = getTargetFeatures();
  const bool IsDouble = TM->Waves.getWaveMode() == Wavesize_Double;
  constexpr unsigned MaxRecords = 256, SmallestWave = 64;
  const unsigned Level = TM->Facts.ModuleMaxRCLevel;
  if (hasLowRegBudgetForWorkGroup(Items) &&
      ZGPURegisterInfo::getRegisterBudget(*TM, Items, /*LowBudget=*/false) < NumFullRegs)
    return true;
  if (Level * (Items / SmallestWave) > MaxRecords)
    return true;
  if (isForeignModule(MF->getFunction().getParent()) &&
      Chip.getFlag(ChipFlag::ZF_HAS_KITE_ENCODING))
    return (Items >> (IsDouble ? 6 : 5)) * Level > MaxRecords;
  const unsigned WaveSize = Chip.getUnsignedValue(ChipValue::FibersPerWave) << IsDouble;
  return Level * divideCeil(Items, WaveSize) >
         Chip.getUnsignedValue(ChipValue::WorkGroupDemandLimit);
}

static bool isSaved(Register Reg) {
  const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Reg);
  return ZGPURegisterInfo::isPredRegisterClass(RC) || ZGPURegisterInfo::isAnyGPRRegisterClass(RC) ||
         ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC);
}

/// A barrier loses everything that the block has got or written so far.
void ZGPUPostRAFixups::saveAroundBarriers(MachineBasicBlock &MBB) {
  std::set<unsigned> Registers;
  auto Add = [&](Register Reg) {
    if (Reg && isSaved(Reg))
      Registers.insert(Reg);
  };
  for (const auto &LiveIn : MBB.liveins())
    Add(LiveIn.PhysReg);
  const BitVector Reserved = TRI->computeReservedRegs(*MF, /*SkipFunctionList=*/true);
  for (unsigned Reg : Reserved.set_bits())
    Add(Reg);

  for (MachineInstr &MI : make_early_inc_range(MBB)) {
    if (isFamily(MI, ZGPU::Family::BAR)) {
      saveAroundBarrier(MI, Registers);
      continue;
    }
    for (const MachineOperand &Op : MI.operands())
      if (Op.isReg() && Op.isDef() && Op.isDead())
        Registers.erase(Op.getReg()); // the old value is gone, and nobody reads the new one
    for (const MachineOperand &Op : MI.operands())
      if (Op.isReg() && Op.isDef() && !Op.isDead())
        Add(Op.getReg());
  }
}

void ZGPUPostRAFixups::saveAroundBarrier(MachineInstr &Barrier,
                                         const std::set<unsigned> &Registers) {
  constexpr int EntrySlot = -1;
  MachineBasicBlock &MBB = *Barrier.getParent();
  const MachineBasicBlock::iterator Before = Barrier, Behind = std::next(Before);
  const DebugLoc &Loc = Barrier.getDebugLoc();
  MF->getInfo<ZGPUMachineFunctionInfo>()->HasBarrierSaves = true;

  BuildMI(MBB, Before, Loc, TII->get(ZGPU::NOP))
      .addImm(0)
      .addImm(Mod::ComponentX | Mod::LongSync | Mod::ShortSync);
  TII->storeRegToStackSlot(MBB, Before, ZGPU::HW_SP, /*IsKill=*/true, EntrySlot,
                           &ZGPU::HWRCRegClass, TRI);
  BuildMI(MBB, Behind, Loc, TII->get(ZGPU::IMOVri), ZGPU::HW_SP).addImm(0).addImm(Mod::ComponentX);
  BuildMI(MBB, Behind, Loc, TII->get(ZGPU::STACKADJUST), ZGPU::HW_SP)
      .addReg(ZGPU::HW_SP)
      .addImm(0)
      .addImm(Mod::ComponentX);
  TII->loadRegFromStackSlot(MBB, Behind, ZGPU::HW_SP, EntrySlot, &ZGPU::HWRCRegClass, TRI);

  std::map<const TargetRegisterClass *, unsigned> Used;
  for (unsigned Reg : Registers) {
    const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Reg);
    const int Slot = getSlot(RC, Used[RC]++);
    TII->storeRegToStackSlot(MBB, Before, Reg, /*IsKill=*/false, Slot, RC, TRI);
    TII->loadRegFromStackSlot(MBB, Behind, Reg, Slot, RC, TRI);
  }
}

int ZGPUPostRAFixups::getSlot(const TargetRegisterClass *RC, unsigned Index) {
  SmallVector<int, 16> &Known = Slots[RC];
  if (Index == Known.size())
    Known.push_back(
        MF->getFrameInfo().CreateSpillStackObject(TRI->getSpillSize(*RC), TRI->getSpillAlign(*RC)));
  return Known[Index];
}

char ZGPUPostRAFixups::ID = 0;

static PassEntry<ZGPUPostRAFixups> Entry("ZGPUPostRAFixups", "ZGPU Post RA fixups");

FunctionPass *createZGPUPostRAFixups() { return new ZGPUPostRAFixups; }

} // namespace zgpu
