#include "Backend/Target/SymbolRegisters.h"

using namespace llvm;

namespace zgpu {

ZGPUSymbolRegInfo *SymbolRegisters::findByValue(const Value *V) {
  auto It = PlacesByValue.find(V);
  return V && It != PlacesByValue.end() ? &Records[It->second] : nullptr;
}

ZGPUSymbolRegInfo *SymbolRegisters::findByVReg(unsigned VReg) {
  auto It = CopiesByVReg.find(VReg);
  return It == CopiesByVReg.end() ? nullptr : &It->second;
}

void SymbolRegisters::addSymbolReg(Register VReg, const ZGPUSymbolRegInfo &Record) {
  if (!Record.value)
    return;
  CopiesByVReg[VReg] = Record;
  auto [It, IsNew] = PlacesByValue.insert({Record.value, Records.size()});
  if (!IsNew) {
    Records[It->second] = Record;
    return;
  }
  Records.push_back(Record);
}

bool SymbolRegisters::getSymbolRegByVReg(Register VReg, ZGPUSymbolRegInfo &Out) const {
  auto It = CopiesByVReg.find(VReg);
  if (It == CopiesByVReg.end())
    return false;
  Out = It->second;
  return true;
}

bool SymbolRegisters::getSymbolRegByValue(const Value *V, ZGPUSymbolRegInfo &Out) const {
  const ZGPUSymbolRegInfo *Record = const_cast<SymbolRegisters *>(this)->findByValue(V);
  if (Record)
    Out = *Record;
  return Record;
}

void SymbolRegisters::removeSymbolReg(Register VReg) {
  const ZGPUSymbolRegInfo *Copy = findByVReg(VReg);
  if (!Copy)
    return;
  auto It = PlacesByValue.find(Copy->value);
  CopiesByVReg.erase(VReg);
  if (It == PlacesByValue.end())
    return;

  unsigned Place = It->second;
  PlacesByValue.erase(It);
  if (Place + 1 != Records.size()) {
    Records[Place] = Records.back();
    PlacesByValue[Records[Place].value] = Place;
  }
  Records.pop_back();
}

static void setIfUnset(ZGPUSymbolRegInfo *Record, uint32_t Reg) {
  if (Record && Record->hwReg == 0)
    Record->hwReg = Reg;
}

void SymbolRegisters::setHwRegIfUnsetByVReg(Register VReg, uint32_t Reg) {
  ZGPUSymbolRegInfo *Copy = findByVReg(VReg);
  if (!Copy)
    return;
  setIfUnset(Copy, Reg);
  setIfUnset(findByValue(Copy->value), Reg);
}

void SymbolRegisters::setHwRegIfUnsetByValue(const Value *V, uint32_t Reg) {
  ZGPUSymbolRegInfo *Record = findByValue(V);
  if (!Record)
    return;
  setIfUnset(Record, Reg);
  setIfUnset(findByVReg(Record->vreg), Reg);
}

bool SymbolRegisters::setHwRegByValue(const Value *V, uint32_t Reg) {
  ZGPUSymbolRegInfo *Record = findByValue(V);
  if (Record)
    Record->hwReg = Reg;
  return Record;
}

void SymbolRegisters::setHwReg2ByVReg(Register VReg, uint32_t Reg) {
  ZGPUSymbolRegInfo *Copy = findByVReg(VReg);
  if (!Copy)
    return;
  Copy->hwReg2 = Reg;
  if (ZGPUSymbolRegInfo *Record = findByValue(Copy->value))
    Record->hwReg2 = Reg;
}

void SymbolRegisters::addSymbolRegFlags(const Value *V, uint32_t Bits) {
  if (ZGPUSymbolRegInfo *Record = findByValue(V))
    Record->flags |= Bits;
}

bool SymbolRegisters::clearSymbolRegFlag0(const Value *V) {
  ZGPUSymbolRegInfo *Record = findByValue(V);
  if (Record)
    Record->flags &= ~1u;
  return Record;
}

} // namespace zgpu
