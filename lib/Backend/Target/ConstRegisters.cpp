#include "Backend/Target/ConstRegisters.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

// Stable numbers of the first constant components.

/// The integer that the module's list Name begins with.
static const ConstantInt *getFirstInteger(const Module &M, StringRef Name) {
  const NamedMDNode *List = M.getNamedMetadata(Name);
  if (!List || !List->getNumOperands() || !List->getOperand(0)->getNumOperands())
    return nullptr;
  return mdconst::dyn_extract_or_null<ConstantInt>(List->getOperand(0)->getOperand(0));
}

unsigned getConstRegFileSize(const Module &M) {
  constexpr unsigned DefaultSize = 448;
  if (auto *Registers = getFirstInteger(M, ModuleName::ConstantStoreRegIndexLimits))
    return Registers->getZExtValue();
  if (auto *Registers = getFirstInteger(M, ModuleName::ConstantStoreLimits))
    return Registers->getZExtValue() * 4;
  return DefaultSize;
}

void ConstRegisters::setupConstRegLimit(const MachineFunction &MF) {
  const Module &M = *MF.getFunction().getParent();
  Limit = getConstRegFileSize(M);
  IsUnlimited = isKernelModule(&M);
}

void ConstRegisters::recordConstRegUse(uint32_t reg) {
  assert((int)reg > 0);
  if (reg >= ZGPU::FirstStableHalf)
    reg = ZGPU::FirstStableFull + (reg - ZGPU::FirstStableHalf) / 2;
  if (reg > MaxUsed && (IsUnlimited || reg - ZGPU::FirstStableFull < uint64_t(Limit) * 4))
    MaxUsed = reg;
}

int getMaxConstOffset() {
  return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING) ? 1023 : 511;
}

int getMinConstOffset() {
  return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING) ? 0 : -512;
}

} // namespace zgpu
