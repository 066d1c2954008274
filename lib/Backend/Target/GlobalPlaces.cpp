#include "Backend/Target/GlobalPlaces.h"
#include "Backend/Target/ModuleFacts.h"
#include "Foundation/Chips.h"
#include "llvm/IR/DerivedTypes.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

uint32_t GlobalPlaces::getGlobalLMAddress(const GlobalValue &GV) const {
  auto It = LMAddresses.find(&GV);
  return It == LMAddresses.end() ? Unset : It->second;
}

void GlobalPlaces::setGlobalLMAddress(const GlobalValue &GV, uint32_t Address) {
  constexpr unsigned CommonLocalMemBytes = 32768;
  uint64_t LMSize =
      CommonLocalMemBytes + getTargetFeatures().getValue(ChipValue::ExtraLocalMemBytes);
  uint64_t EndAddr = uint64_t(Address) + getGlobalValueSize(GV);
  // clang-format off
  assert(EndAddr<=LMSize && "GV allocation does not fit in LM");
  // clang-format on
  LMAddresses[&GV] = Address;
}

unsigned getGlobalValueSize(const GlobalValue &GV) {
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

void GlobalPlaces::addPromotedGlobal(const GlobalValue &GV, uint64_t Location, uint64_t Layout) {
  Promoted.insert({&GV, {&GV, Location, Layout}}); // the first record stays
}

bool GlobalPlaces::isPromotedGlobal(const GlobalValue *GV) const {
  return GV && Promoted.count(GV);
}

bool GlobalPlaces::isPromotedGlobalByUses(const GlobalValue *GV) const {
  auto It = Promoted.find(GV);
  return GV && It != Promoted.end() && !(It->second.location & WholeGlobal);
}

} // namespace zgpu
