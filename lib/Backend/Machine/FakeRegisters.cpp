//===- FakeRegisters.cpp - Registers that the hardware doesn't have -------===//
//
// Code generation works with a stack pointer, HW_SP, and with two temporaries for spilled values,
// HW_TREG32 and HW_TREG16. At the end each gets a register that the function doesn't use:
//
//   HW_SP = IMOVri 64                          r5.x = IMOVri 64
//   HW_TREG32 = FLOADp HW_SP, 8       ->       r5.y = FLOADp r5.x, 8
//
// Often the stack pointer has the same value wherever it is read. Then it isn't needed at all.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// A stack pointer with one value
//===----------------------------------------------------------------------===//

/// In balance mode a compute shader that runs enough waves anyway keeps its stack pointer.
static bool hasEnoughWaves(const MachineFunction &MF) {
  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  if (getShaderLangFirstElement(MF.getFunction().getParent()) != ShaderType::Compute ||
      !TM.getCompileOptions().IsVulkan)
    return false;
  const bool IsMerged = TM.Waves.getRegFileMode() == RegFile_Merged;
  const unsigned Footprint = std::max(ZGPURegisterInfo::getRegFootprint(MF, IsMerged), 1u) - 1;
  const unsigned Granule = getTargetFeatures().getValue(ChipValue::ProcessorCount);
  const unsigned MaxWaves = getTargetFeatures().getValue(ChipValue::MaxWaves);
  return getNumWaves(Footprint, Wavesize_Double) / Granule >= MaxWaves / Granule / Granule;
}

namespace {

/// How a function uses its stack pointer.
struct StackPointerUses {
  MachineInstr *Initialiser = nullptr;     ///< HW_SP = IMOVri Value
  SmallVector<MachineInstr *, 8> Readers;  ///< r = IADDri HW_SP, Offset
  SmallVector<MachineInstr *, 4> Updaters; ///< they change it

  /// Returns false when it is used in any other way.
  bool collect(MachineFunction &MF);
  bool add(MachineInstr &MI);
  /// Can a reader see a value that isn't the first one?
  bool isReadAfterUpdate() const;
};

} // namespace

bool StackPointerUses::add(MachineInstr &MI) {
  bool Reads = false, Writes = false;
  for (const MachineOperand &Op : MI.explicit_operands())
    if (Op.isReg() && Op.getReg() == ZGPU::HW_SP)
      (Op.isDef() ? Writes : Reads) = true;
  if (Reads && Writes) {
    Updaters.push_back(&MI);
    return true;
  }
  if (Reads) {
    Readers.push_back(&MI);
    return MI.getOpcode() == ZGPU::IADDri;
  }
  if (Writes) {
    if (Initialiser || MI.getOpcode() != ZGPU::IMOVri)
      return false;
    Initialiser = &MI;
  }
  return true;
}

bool StackPointerUses::collect(MachineFunction &MF) {
  SmallPtrSet<const MachineInstr *, 16> Seen;
  for (MachineInstr &MI : MF.getRegInfo().reg_nodbg_instructions(ZGPU::HW_SP))
    if (Seen.insert(&MI).second && !add(MI))
      return false;
  return Initialiser;
}

bool StackPointerUses::isReadAfterUpdate() const {
  SmallPtrSet<const MachineBasicBlock *, 8> ReaderBlocks;
  for (const MachineInstr *Reader : Readers)
    ReaderBlocks.insert(Reader->getParent());
  return any_of(Updaters, [&](const MachineInstr *Updater) {
    df_iterator_default_set<const MachineBasicBlock *> Reached;
    for (const MachineBasicBlock *Successor : Updater->getParent()->successors())
      for (const MachineBasicBlock *MBB : depth_first_ext(Successor, Reached))
        if (ReaderBlocks.count(MBB))
          return true;
    return any_of(Readers, [&](const MachineInstr *Reader) {
      return ZGPUInstrInfo::isBeforeInSameBlock(Updater, Reader);
    });
  });
}

bool foldStackPointer(MachineFunction &MF) {
  StackPointerUses Uses;
  if (hasEnoughWaves(MF) || !Uses.collect(MF) || Uses.isReadAfterUpdate())
    return false;

  const TargetInstrInfo &TII = getInstrInfo(MF);
  const int64_t Value = Uses.Initialiser->getOperand(1).getImm();
  for (MachineInstr *Reader : Uses.Readers) {
    BuildMI(*Reader->getParent(), Reader, Reader->getDebugLoc(), TII.get(ZGPU::IMOVri),
            Reader->getOperand(0).getReg())
        .addImm(Reader->getOperand(2).getImm() + Value)
        .addImm(Mod::ComponentX);
    Reader->eraseFromParent();
  }
  for (MachineInstr *Updater : Uses.Updaters)
    Updater->eraseFromParent();
  Uses.Initialiser->eraseFromParent();
  return true;
}

//===----------------------------------------------------------------------===//
// Real registers for fake ones
//===----------------------------------------------------------------------===//

namespace {

class FakeRegisterMapper {
public:
  explicit FakeRegisterMapper(MachineFunction &MF)
      : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), TII(getInstrInfo(MF)),
        TRI(TII.getRegisterInfo()),
        RewritesStackPointer(isGraphicsModule(MF.getFunction().getParent()) ||
                             isKernelModule(MF.getFunction().getParent())) {}

  bool run() {
    // The allocator has kept registers free for this moment.
    TRI.getFunctionReservedRegs(MF).clear();
    const auto [FullClass, HalfClass] = ZGPURegisterInfo::getRFModeSpecificGPRC(TM);
    Half = replace(ZGPU::HW_TREG16, *HalfClass);
    Full = replace(ZGPU::HW_TREG32, *FullClass);
    mapStackPointer(*FullClass);
    for (MachineBasicBlock &MBB : MF) {
      lowerSaves(MBB);
      lowerRestores(MBB);
    }
    return HasChanged;
  }

private:
  /// The instructions that save and restore the temporaries themselves.
  static bool isTemporaryPseudo(const MachineInstr &MI) { return isSave(MI) || isRestore(MI); }
  static bool isSave(const MachineInstr &MI) {
    return MI.getOpcode() == ZGPU::SAVE_TREG16 || MI.getOpcode() == ZGPU::SAVE_TREG32;
  }
  static bool isRestore(const MachineInstr &MI) {
    return MI.getOpcode() == ZGPU::RESTORE_TREG16 || MI.getOpcode() == ZGPU::RESTORE_TREG32;
  }

  SmallVector<MachineOperand *, 16> findOperands(unsigned Fake) const {
    SmallVector<MachineOperand *, 16> Found;
    for (MachineOperand &Op : MRI.reg_nodbg_operands(Fake))
      if (!isTemporaryPseudo(*Op.getParent()))
        Found.push_back(&Op);
    return Found;
  }

  /// Returns 0 when nothing uses the fake register.
  Register replace(unsigned Fake, const TargetRegisterClass &RC) {
    const SmallVector<MachineOperand *, 16> Operands = findOperands(Fake);
    if (Operands.empty())
      return Register();
    const Register Real = TRI.findFreeReg(MF, &RC);
    assert(Real && "No available registers to map fake registers");
    for (MachineOperand *Op : Operands)
      Op->setReg(Real);
    HasChanged = true;
    return Real;
  }

  void mapStackPointer(const TargetRegisterClass &RC) {
    if (MRI.reg_nodbg_empty(ZGPU::HW_SP))
      return;
    if (TM.Functions.CallReturnReg &&
        ZGPURegisterInfo::getEquivalentGPR(TM.Functions.CallReturnReg) == ZGPU::R0_d)
      StackPointer = ZGPURegisterInfo::getRegForRegFileMode(ZGPU::R0_d, TM, /*AllowVGPR=*/false);
    else
      StackPointer = TRI.findFreeReg(MF, &RC);
    assert(StackPointer && "No available registers to map SP register");
    if (RewritesStackPointer)
      for (MachineOperand *Op : findOperands(ZGPU::HW_SP)) {
        Op->setReg(StackPointer);
        HasChanged = true;
      }
    keepStackPointerInCalls();
    TM.Functions.setFunctionAttribute(&MF.getFunction(), FuncStackRegister, StackPointer);
  }

  /// A callee gives the stack pointer back as it was, whatever else it does with the registers.
  void keepStackPointerInCalls() {
    DenseMap<const uint32_t *, const uint32_t *> Masks;
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr &MI : MBB)
        for (MachineOperand &Op : MI.operands()) {
          if (!Op.isRegMask() || !Op.clobbersPhysReg(StackPointer))
            continue;
          const uint32_t *&New = Masks[Op.getRegMask()];
          if (!New) {
            uint32_t *Mask = MF.allocateRegMask();
            std::copy_n(Op.getRegMask(), MachineOperand::getRegMaskSize(TRI.getNumRegs()), Mask);
            for (MCRegAliasIterator R(StackPointer, &TRI, /*IncludeSelf=*/true); R.isValid(); ++R)
              Mask[*R / 32] |= 1u << *R % 32;
            New = Mask;
          }
          Op.setRegMask(New);
        }
  }

  /// The function begins by saving the temporaries of its caller, at most one of each kind.
  void lowerSaves(MachineBasicBlock &MBB) {
    unsigned Lowered = 0;
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (!isSave(MI))
        continue;
      const bool IsFull = MI.getOpcode() == ZGPU::SAVE_TREG32;
      if (Register Temporary = IsFull ? Full : Half) {
        BuildMI(MBB, MI, MI.getDebugLoc(), TII.get(IsFull ? ZGPU::FSTOREp : ZGPU::HFSTOREp))
            .addReg(StackPointer)
            .addImm(MI.getOperand(1).getImm())
            .addReg(Temporary)
            .addReg(Temporary)
            .addReg(Temporary)
            .addReg(Temporary)
            .addImm(1)
            .addImm(Mod::ComponentX);
        ++Lowered;
      }
      MI.eraseFromParent();
      if (Lowered == 2)
        return;
    }
  }

  void lowerRestores(MachineBasicBlock &MBB) {
    if (!ZGPUInstrInfo::endsWithReturn(MBB))
      return;
    unsigned Lowered = 0;
    for (MachineInstr &MI : make_early_inc_range(reverse(MBB))) {
      if (!isRestore(MI))
        continue;
      const bool IsFull = MI.getOpcode() == ZGPU::RESTORE_TREG32;
      if (Register Temporary = IsFull ? Full : Half) {
        BuildMI(MBB, MI, MI.getDebugLoc(), TII.get(IsFull ? ZGPU::FLOADp : ZGPU::HFLOADp),
                Temporary)
            .addReg(StackPointer)
            .addImm(MI.getOperand(2).getImm())
            .addImm(1)
            .addImm(Mod::ComponentX);
        ++Lowered;
      }
      MI.eraseFromParent();
      if (Lowered == 2)
        return;
    }
  }

  MachineFunction &MF;
  MachineRegisterInfo &MRI;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &TII;
  const ZGPURegisterInfo &TRI;
  const bool RewritesStackPointer;
  Register StackPointer, Full, Half;
  bool HasChanged = false;
};

} // namespace

bool mapFakeRegisters(MachineFunction &MF) { return FakeRegisterMapper(MF).run(); }

} // namespace zgpu
