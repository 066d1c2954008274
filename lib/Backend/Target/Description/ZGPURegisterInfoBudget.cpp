//===- ZGPURegisterInfoBudget.cpp - Registers that are used and free ------===//
//
// A vec4 register, also called a quad, has four components. Classes count components.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/GroupRegisters.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

// The target machine isn't consulted: the work-group size and LowBudget alone go into the result.
unsigned ZGPURegisterInfo::getRegisterBudget(const ZGPUTargetMachine &, unsigned WorkGroupSize,
                                             bool LowBudget) {
  return getRegistersPerItem(WorkGroupSize, LowBudget);
}

//===----------------------------------------------------------------------===//
// What a function uses
//===----------------------------------------------------------------------===//

static const ZGPUTargetMachine &getTM(const MachineFunction &MF) { return getTargetMachine(MF); }

/// Does an operand name the register? What only a call destroys doesn't count: the callee uses it.
static bool isUsed(const MachineRegisterInfo &MRI, MCPhysReg Reg) {
  // Operands of debug instructions are left out, so debug info doesn't change what counts as used.
  return !MRI.reg_nodbg_empty(Reg);
}

// The result is the number of the highest used register plus one, not a count of used ones, so
// gaps below it are included. If only the registers at index 0 and 5 are used, it is 6.
unsigned ZGPURegisterInfo::getNumUsedRegsInClass(const MachineFunction &MF, const RegClass *RC) {
  for (unsigned I = RC->getNumRegs(); I; --I)
    if (isUsed(MF.getRegInfo(), RC->getRegister(I - 1)))
      return I;
  return 0;
}

/// Vec4 registers that hold so many components. Merged halves lie in full registers.
static unsigned countQuads(unsigned FullRegs, unsigned HalfRegs, bool Merged) {
  // Four full or eight half registers fill a vec4. With 5 full and 9 half registers both kinds
  // need 2, which makes 2 when they overlap and 4 when they lie apart.
  const unsigned FullQuads = divideCeil(FullRegs, 4), HalfQuads = divideCeil(HalfRegs, 8);
  return Merged ? std::max(FullQuads, HalfQuads) : FullQuads + HalfQuads;
}

unsigned ZGPURegisterInfo::getRegFootprint(const MachineFunction &MF, bool Merged) {
  auto [FullClass, HalfClass] = getRFModeSpecificGPRC(getTM(MF));
  const unsigned FullRegs = getNumUsedRegsInClass(MF, FullClass);
  const unsigned HalfRegs = getNumUsedRegsInClass(MF, HalfClass);
  // With a stack of its own, a function needs a component more.
  const unsigned Stack = MF.getFrameInfo().getNumObjects() >= 2;
  // The stack's component is added only when full registers are in use. It can open another vec4:
  // 4 full registers fit into one, 4 + 1 need two.
  return countQuads(FullRegs ? FullRegs + Stack : 0, HalfRegs, Merged);
}

// Works on a recorded usage instead of a function's operands. Budget counts components, not vec4
// registers.
bool ZGPURegisterInfo::fitsRegFileLimits(const RegUsageRecord &Usage, const ZGPUTargetMachine &TM,
                                         unsigned Budget) {
  constexpr unsigned MaxUniformRegs = 32;
  if (Usage.First[4] > MaxUniformRegs || Usage.First[5] > MaxUniformRegs)
    return false;

  auto [FullClass, HalfClass] = getRFModeSpecificGPRC(TM);
  // Position of the full class in the record's arrays. The matching half class comes right behind
  // it, so the pairs are 11 and 12, 2 and 3, or 0 and 1.
  const unsigned FullPlace = FullClass == &ZGPU::FPGPRRCRegClass    ? 11
                             : FullClass == &ZGPU::DPFullRCRegClass ? 2
                                                                    : 0;
  const unsigned HalfPlace = FullPlace + 1;
  const unsigned FullRegs = Usage.First[FullPlace] + Usage.Second[FullPlace];
  const unsigned HalfRegs = Usage.First[HalfPlace] + Usage.Second[HalfPlace];
  // Only the class that ExtendedClass names is held against its size; the other one isn't checked
  // here.
  if ((Usage.ExtendedClass == FullPlace && FullRegs > FullClass->getNumRegs()) ||
      (Usage.ExtendedClass == HalfPlace && HalfRegs > HalfClass->getNumRegs()))
    return false;
  // Two halves take one full component, rounded up: 9 halves need 5.
  if (Usage.HalvesShareFullRegs)
    return std::max(FullRegs, (HalfRegs + 1) / 2) <= Budget;
  // Each kind is rounded up to whole vec4 registers, and so is the budget. 5 full and 9 half
  // registers take 2 + 2 = 4, which fits a budget of 13 but not one of 12.
  return countQuads(FullRegs, HalfRegs, /*Merged=*/false) <= divideCeil(Budget, 4);
}

//===----------------------------------------------------------------------===//
// What is free
//===----------------------------------------------------------------------===//

bool ZGPURegisterInfo::findFreeRegs(std::vector<uint32_t> &Out, const MachineFunction &MF,
                                    const RegClass *RC, unsigned Count) const {
  const BitVector Reserved = getReservedRegs(MF);
  // An input that is an output as it comes has no instruction.
  const MachineBasicBlock &Entry = MF.front();
  for (MCPhysReg Reg : *RC) {
    // Registers that the caller has already put into Out count towards Count.
    if (Out.size() >= Count)
      break;
    bool IsFree = !Reserved.test(Reg);
    // One used or live-in alias is enough to rule a register out, since writing it would destroy
    // the overlapping value.
    for (MCRegAliasIterator Alias(Reg, this, /*IncludeSelf=*/true); IsFree && Alias.isValid();
         ++Alias)
      IsFree = !isUsed(MF.getRegInfo(), *Alias) && !Entry.isLiveIn(*Alias);
    if (IsFree)
      Out.push_back(Reg);
  }
  // On false, Out still holds the registers that were found.
  return Out.size() >= Count;
}

Register ZGPURegisterInfo::findFreeReg(const MachineFunction &MF, const RegClass *RC) const {
  std::vector<uint32_t> Found;
  return findFreeRegs(Found, MF, RC, 1) ? Register(Found[0]) : Register();
}

// Reports only through Out. It can hold fewer than Count registers, because the result of
// findFreeRegs isn't looked at.
void ZGPURegisterInfo::findFreeRegsWithinBudget(std::vector<uint32_t> &Out,
                                                const MachineFunction &MF, const RegClass *RC,
                                                unsigned Count, bool Merged) const {
  const ZGPUTargetMachine &TM = getTM(MF);
  if (getShaderLangFirstElement(MF.getFunction().getParent()) == ShaderType::Compute) {
    auto [X, Y, Z] = MF.getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
    if (unsigned Items = X * Y * Z)
      if (getRegFootprint(MF, Merged) > getRegisterBudget(TM, Items, TM.Waves.ShareMode))
        return;
  }
  findFreeRegs(Out, MF, RC, Count);
  if (Out.empty())
    return;
  auto [FullClass, HalfClass] = getRFModeSpecificGPRC(TM);
  unsigned FullRegs = getNumUsedRegsInClass(MF, FullClass),
           HalfRegs = getNumUsedRegsInClass(MF, HalfClass);
  // A reference, so that the code below raises whichever count RC belongs to. A class other than
  // HalfClass counts as full.
  unsigned &Extended = RC == HalfClass ? HalfRegs : FullRegs;
  if (Merged) {
    // The search runs in class order, so the last register found reaches furthest. If it has index
    // 9 and 6 registers are in use, the count becomes 10.
    Extended = std::max(Extended, Out.back() - RC->getRegister(0) + 1);
  } else { // both kinds share one file, and HW_SP and HW_TREG32 get their registers last
    FullRegs += 2;
    Extended += Count;
  }
  // Too many vec4 registers drop the whole list, not just the excess. With separate files, 6 full
  // registers and a Count of 1 give 6 + 2 + 1 = 9, thus 3 vec4 registers before the halves are
  // added.
  if (countQuads(FullRegs, HalfRegs, Merged) > getAvailableQuads(TM, *MF.getFunction().getParent()))
    Out.clear();
}

} // namespace zgpu
