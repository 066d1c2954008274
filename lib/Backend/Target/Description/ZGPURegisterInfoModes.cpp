//===- ZGPURegisterInfoModes.cpp - Moves a function to its register file --===//
//
// Code generation names registers of the merged file until the form of the file is decided. Then
// everything that names a general register moves to the classes of the decided form, and keeps its
// number.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

// Translates classes and registers to the pair of the decided form. It keeps no state but that
// pair, so one object serves virtual registers, physical registers and symbols alike.
class RegFileChange {
public:
  explicit RegFileChange(ZGPURegisterInfo::ClassPair Target) : Target(Target) {}

  /// The class that replaces RC; RC itself when its registers are those of the decided form.
  const TargetRegisterClass *map(const TargetRegisterClass *RC) const {
    // Bytes go to the half class, whatever the tests below would say about their class.
    if (RC == &ZGPU::ByteRCRegClass)
      return Target.second;
    if (!ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC))
      return RC;
    // The first register of RC tells whether it is a half class, so this works for subclasses too.
    const TargetRegisterClass *New = ZGPURegisterInfo::isHalfPrecisionRegisterClass(
                                         ZGPURegisterInfo::getPhysRegClass(*RC->begin()))
                                         ? Target.second
                                         : Target.first;
    // A class that lies within the new one stays, because replacing it would lose the narrower
    // constraint.
    return New->hasSubClassEq(RC) ? RC : New;
  }

  /// The register of the same number; 0 when the decided form has no such register.
  Register map(Register Reg) const {
    const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Reg), *New = map(RC);
    if (New == RC)
      return Reg;
    // The number within the class carries over: number 5 stays number 5. The new class may be
    // smaller, hence the check against its size.
    const unsigned Index = ZGPURegisterInfo::getTableEncoding(Reg);
    return Index < New->getNumRegs() ? Register(New->getRegister(Index)) : Register();
  }

private:
  ZGPURegisterInfo::ClassPair Target;
};

} // namespace

static void changeVirtualRegs(MachineFunction &MF, const RegFileChange &Change) {
  MachineRegisterInfo &MRI = MF.getRegInfo();
  for (unsigned I = 0, Count = MRI.getNumVirtRegs(); I != Count; ++I) {
    const Register VReg = Register::index2VirtReg(I);
    // Virtual registers without a class are passed over; their hints are still looked at.
    if (const TargetRegisterClass *RC = MRI.getRegClassOrNull(VReg))
      MRI.setRegClass(VReg, Change.map(RC));

    auto [Type, Word] = ZGPURI::getRegAllocationHint(MF, VReg);
    const bool NamesRegister =
        Type == ZGPURI::RegNone || Type == ZGPURI::RegConst || Type == ZGPURI::RegPref;
    // A word of 0 means no hint, and words from NUM_TABLE_REGS on, such as virtual registers,
    // aren't in the table. If the hinted register has no counterpart, map returns 0 and the hint
    // is gone.
    if (NamesRegister && Word && Word < ZGPU::NUM_TABLE_REGS)
      ZGPURI::getVRegRecord(MF, VReg).HintWord = Change.map(Register(Word));
  }
}

static void changePhysicalRegs(MachineFunction &MF, const RegFileChange &Change,
                               LiveIntervals *LIS) {
  MachineRegisterInfo &MRI = MF.getRegInfo();
  const TargetRegisterInfo &TRI = *MRI.getTargetRegisterInfo();
  // Register 0 is LLVM's "no register", so the walk starts at 1.
  for (Register From = 1; From != ZGPU::NUM_TABLE_REGS; From = From + 1) {
    if (MRI.reg_empty(From))
      continue;
    const Register To = Change.map(From);
    if (To == From)
      continue;
    assert(To && "the register file has no such register");
    // substPhysReg moves the operand to the list of the new register, so the iterator has to
    // advance before that happens.
    for (MachineOperand &Op : make_early_inc_range(MRI.reg_operands(From)))
      Op.substPhysReg(To, TRI);
    // The cached ranges of both registers are stale: From has lost its operands, and To has gained
    // them.
    if (LIS) {
      LIS->removeAllRegUnitsForPhysReg(From); // computed anew when somebody asks
      LIS->removeAllRegUnitsForPhysReg(To);
    }
  }

  // Live-in lists hold plain register numbers, not operands, so the loop above hasn't reached
  // them. They are copied first because clearLiveIns empties them.
  for (MachineBasicBlock &MBB : MF) {
    std::vector<MachineBasicBlock::RegisterMaskPair> LiveIns(MBB.livein_begin(), MBB.livein_end());
    MBB.clearLiveIns();
    for (const auto &LiveIn : LiveIns)
      MBB.addLiveIn(Change.map(Register(LiveIn.PhysReg)), LiveIn.LaneMask);
    // The new numbers can come in another order; this sorts them and merges the lane masks of
    // equal entries.
    MBB.sortUniqueLiveIns();
  }
}

static void changeSymbolRegs(const ZGPUTargetMachine &TM, const RegFileChange &Change) {
  // A copy, because setHwRegByValue writes to the table while the loop runs.
  const std::vector<ZGPUSymbolRegInfo> Symbols(TM.Symbols.symbolRegs_begin(),
                                               TM.Symbols.symbolRegs_end());
  for (const ZGPUSymbolRegInfo &Symbol : Symbols)
    if (Symbol.hwReg && Symbol.hwReg < ZGPU::NUM_TABLE_REGS)
      TM.Symbols.setHwRegByValue(Symbol.value, Change.map(Register(Symbol.hwReg)));
}

// Changes operands, classes, hints, live-ins and symbol records together, so that all of them name
// the same registers afterwards. The form of the file must be decided before, since the target
// classes follow from it. LIS may be null; then no ranges are dropped.
void ZGPURegisterInfo::replaceRegInLiveIntervals(MachineFunction &MF, const ZGPUTargetMachine &TM,
                                                 LiveIntervals *LIS) const {
  const RegFileChange Change(getRFModeSpecificGPRC(TM));
  changeVirtualRegs(MF, Change);
  changePhysicalRegs(MF, Change, LIS);
  changeSymbolRegs(TM, Change);
}

bool ZGPURegisterInfo::isVRegDefinedBySymbolMove(Register VReg, const MachineRegisterInfo &MRI,
                                                 const ZGPUTargetMachine &TM) {
  using namespace ZGPU::Family;
  assert(!Register::isStackSlot(VReg) && "Not a register! Check isStackSlot() first.");
  if (!VReg.isVirtual())
    return false;
  constexpr uint32_t NotInARegister = 8;
  // One matching definition is enough, even if others write VReg as well.
  return any_of(MRI.def_instructions(VReg), [&](const MachineInstr &Def) {
    if (!isFamily(Def, IFAKEMOV, IFAKEMOV2, IFAKEMOV3, IFAKEMOV4))
      return false;
    // The symbol is the last but one explicit operand: operand 1 of 3.
    const MachineOperand &Symbol = Def.getOperand(Def.getNumExplicitOperands() - 2);
    ZGPUSymbolRegInfo Record;
    // Record is filled by the lookup, so its flags may be read only after that has succeeded.
    return Symbol.isGlobal() && TM.Symbols.getSymbolRegByValue(Symbol.getGlobal(), Record) &&
           !(Record.flags & NotInARegister);
  });
}

} // namespace zgpu
