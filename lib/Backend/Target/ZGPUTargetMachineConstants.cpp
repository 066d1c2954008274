//===- ZGPUTargetMachineConstants.cpp - Constant registers and literals ---===//
//
// Uniforms, literals and preloaded values share the constant registers. Here is how
// many the module may use, how many it uses, and which literal lies where.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

// Stable numbers of the first constant components.
static constexpr uint32_t FirstFullConst = 0x20000000, FirstHalfConst = 0x30000000;

/// The integer that the module's list Name begins with.
static const ConstantInt *getFirstInteger(const Module &M, StringRef Name) {
  const NamedMDNode *List = M.getNamedMetadata(Name);
  if (!List || !List->getNumOperands() || !List->getOperand(0)->getNumOperands())
    return nullptr;
  return mdconst::dyn_extract_or_null<ConstantInt>(List->getOperand(0)->getOperand(0));
}

unsigned ZGPUTargetMachine::getConstRegFileSize(const Module &M) {
  constexpr unsigned DefaultSize = 448;
  if (auto *Registers = getFirstInteger(M, ModuleName::ConstantStoreRegIndexLimits))
    return Registers->getZExtValue();
  if (auto *Registers = getFirstInteger(M, ModuleName::ConstantStoreLimits))
    return Registers->getZExtValue() * 4;
  return DefaultSize;
}

void ZGPUTargetMachine::setupConstRegLimit(const MachineFunction &MF) {
  const Module &M = *MF.getFunction().getParent();
  ConstRegLimit = getConstRegFileSize(M);
  ConstLimitDisabled = isKernelModule(&M);
}

void ZGPUTargetMachine::recordConstRegUse(uint32_t reg) {
  assert((int)reg > 0);
  if (reg >= FirstHalfConst)
    reg = FirstFullConst + (reg - FirstHalfConst) / 2;
  if (reg > MaxConstRegUsed &&
      (ConstLimitDisabled || reg - FirstFullConst < uint64_t(ConstRegLimit) * 4))
    MaxConstRegUsed = reg;
}

int ZGPUTargetMachine::getMaxConstOffset() {
  return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING) ? 1023 : 511;
}

int ZGPUTargetMachine::getMinConstOffset() {
  return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING) ? 0 : -512;
}

} // namespace zgpu
