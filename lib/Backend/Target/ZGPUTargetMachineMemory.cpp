//===- ZGPUTargetMachineMemory.cpp - Places of globals and samplers -------===//

#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/KernelResources.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Globals
//===----------------------------------------------------------------------===//

uint32_t ZGPUTargetMachine::getGlobalLMAddress(const GlobalValue &GV) const {
  return lookUp(GlobalLMAddresses, &GV);
}

void ZGPUTargetMachine::setGlobalLMAddress(const GlobalValue &GV, uint32_t Address) {
  constexpr unsigned CommonLocalMemBytes = 32768;
  uint64_t LMSize =
      CommonLocalMemBytes + getTargetFeatures().getValue(ChipValue::ExtraLocalMemBytes);
  uint64_t EndAddr = uint64_t(Address) + getGlobalValueSize(GV);
  // clang-format off
  assert(EndAddr<=LMSize && "GV allocation does not fit in LM");
  // clang-format on
  GlobalLMAddresses[&GV] = Address;
}

unsigned ZGPUTargetMachine::getGlobalValueSize(const GlobalValue &GV) {
  const DataLayout &Layout = GV.getParent()->getDataLayout();
  Type *T = GV.getValueType();
  if (T->isPointerTy())
    return Layout.getPointerSize(T->getPointerAddressSpace());
  if (T->isIntegerTy())
    return T->getIntegerBitWidth() / 8;
  if (T->isFloatingPointTy() || ((T->isAggregateType() || T->isVectorTy()) && T->isSized()))
    return Layout.getTypeAllocSize(T).getFixedSize();
  return 0;
}

static constexpr uint64_t WholeGlobal = uint64_t(1) << 32;

void ZGPUTargetMachine::addPromotedGlobal(const GlobalValue &GV, uint64_t Location,
                                          uint64_t Layout) {
  Promoted.insert({&GV, {&GV, Location, Layout}}); // the first record stays
}

bool ZGPUTargetMachine::isPromotedGlobal(const GlobalValue *GV) const {
  return GV && Promoted.count(GV);
}

bool ZGPUTargetMachine::isPromotedGlobalByUses(const GlobalValue *GV) const {
  auto It = Promoted.find(GV);
  return GV && It != Promoted.end() && !(It->second.location & WholeGlobal);
}

//===----------------------------------------------------------------------===//
// Samplers
//===----------------------------------------------------------------------===//

void ZGPUTargetMachine::initSamplerLiterals(const Function &F) {
  auto [It, IsNew] = SamplerLiterals.insert({&F, {}});
  if (IsNew) {
    It->second.fill(Unset);
    const SmallVector<uint32_t, 8> Given = getKernelSamplerLiterals(F);
    for (size_t I = 0; I + 1 < Given.size(); I += 2)
      addSamplerLiteral(F, Given[I], Given[I + 1]);
  }
  // New literals go behind those that the function already has.
  HighestSamplerSlot = -1;
  for (unsigned Slot = 0; Slot < NumSamplerSlots; ++Slot)
    if (It->second[Slot] != Unset)
      HighestSamplerSlot = Slot;
}

void ZGPUTargetMachine::addSamplerLiteral(const Function &F, unsigned Slot, uint32_t Value) {
  auto It = SamplerLiterals.find(&F);
  if (It == SamplerLiterals.end())
    assert(0 && "No function found for this machine function, cannot add sampler literal");
  assert(Slot < NumSamplerSlots && "a function has more than 16 sampler literals");
  It->second[Slot] = Value;
}

uint32_t ZGPUTargetMachine::getSamplerLiteralSlot(const Function &F, uint32_t Value) const {
  const uint32_t *Begin = samplerLiterals_begin(F), *End = samplerLiterals_end(F);
  const uint32_t *Slot = std::find(Begin, End, Value);
  return Slot == End || Value == Unset ? Unset : Slot - Begin;
}

const uint32_t *ZGPUTargetMachine::samplerLiterals_begin(const Function &F) const {
  auto It = SamplerLiterals.find(&F);
  return It == SamplerLiterals.end() ? nullptr : It->second.data();
}

const uint32_t *ZGPUTargetMachine::samplerLiterals_end(const Function &F) const {
  const uint32_t *Begin = samplerLiterals_begin(F);
  return Begin ? Begin + NumSamplerSlots : nullptr;
}

} // namespace zgpu
