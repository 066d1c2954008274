//===- AllocationClasses.cpp - The classes that allocators count in -------===//
//
// The registers of an allocation class have consecutive numbers, so an index in
// the class is a difference of two register numbers.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/AllocationClasses.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include <array>

using namespace llvm;

namespace zgpu {

const TargetRegisterClass *getAllocClass(unsigned ID) {
  static const TargetRegisterClass *const Classes[NumRCs] = {
      &ZGPU::FullRCRegClass,   &ZGPU::HalfRCRegClass,  &ZGPU::DPFullRCRegClass,
      &ZGPU::DPHalfRCRegClass, &ZGPU::UGPRCRegClass,   &ZGPU::HUGPRCRegClass,
      &ZGPU::PredRCRegClass,   &ZGPU::ELRCRegClass,    &ZGPU::HELRCRegClass,
      &ZGPU::FVGPRRCRegClass,  &ZGPU::HVGPRRCRegClass, &ZGPU::FPGPRRCRegClass,
      &ZGPU::HPGPRRCRegClass};
  return ID < NumRCs ? Classes[ID] : nullptr;
}

/// The number of RC, or NumRCs.
static unsigned findAllocClass(const TargetRegisterClass *RC) {
  static const auto Numbers = [] {
    std::array<uint8_t, 32> Numbers;
    Numbers.fill(NumRCs);
    for (unsigned ID = 0; ID != NumRCs; ++ID)
      Numbers[getAllocClass(ID)->getID()] = ID;
    Numbers[ZGPU::ByteRCRegClassID] = HalfRCID;
    return Numbers;
  }();
  return RC ? Numbers[RC->getID()] : unsigned(NumRCs);
}

bool isAllocClass(const TargetRegisterClass *RC) { return findAllocClass(RC) != NumRCs; }

unsigned getAllocClassID(const TargetRegisterClass *RC) {
  unsigned ID = findAllocClass(RC);
  assert(ID != NumRCs && "Invalid register class");
  return ID;
}

std::pair<unsigned, unsigned> decomposePhysReg(MCRegister Reg, const ZGPURegisterInfo &ZRI) {
  const TargetRegisterClass *RC = ZRI.getPhysRegClass(Reg);
  unsigned ID = getAllocClassID(RC);
  unsigned Idx = Reg - RC->getRegister(0);
  assert(Idx < RC->getNumRegs() && "Not in this class");
  return {ID, Idx};
}

} // namespace zgpu
