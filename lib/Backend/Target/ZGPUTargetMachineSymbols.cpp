//===- ZGPUTargetMachineSymbols.cpp - The registers of shader symbols -----===//
//
// A record can be found by its symbol's global and by its virtual register. The
// latter finds a copy: instruction selection forgets the copies at each function,
// since virtual registers start anew there, while the records stay.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/ZGPUTargetMachine.h"

using namespace llvm;

namespace zgpu {

ZGPUSymbolRegInfo *ZGPUTargetMachine::findSymbolByValue(const Value *V) {
  auto It = SymbolsByValue.find(V);
  return V && It != SymbolsByValue.end() ? &SymbolRecords[It->second] : nullptr;
}

ZGPUSymbolRegInfo *ZGPUTargetMachine::findSymbolByVReg(unsigned VReg) {
  auto It = SymbolsByVReg.find(VReg);
  return It == SymbolsByVReg.end() ? nullptr : &It->second;
}

void ZGPUTargetMachine::addSymbolReg(Register VReg, const ZGPUSymbolRegInfo &Record) {
  if (!Record.value)
    return;
  SymbolsByVReg[VReg] = Record;
  auto [It, IsNew] = SymbolsByValue.insert({Record.value, SymbolRecords.size()});
  if (!IsNew) {
    SymbolRecords[It->second] = Record;
    return;
  }
  SymbolRecords.push_back(Record);
}

bool ZGPUTargetMachine::getSymbolRegByVReg(Register VReg, ZGPUSymbolRegInfo &Out) const {
  auto It = SymbolsByVReg.find(VReg);
  if (It == SymbolsByVReg.end())
    return false;
  Out = It->second;
  return true;
}

bool ZGPUTargetMachine::getSymbolRegByValue(const Value *V, ZGPUSymbolRegInfo &Out) const {
  const ZGPUSymbolRegInfo *Record = const_cast<ZGPUTargetMachine *>(this)->findSymbolByValue(V);
  if (Record)
    Out = *Record;
  return Record;
}

void ZGPUTargetMachine::removeSymbolReg(Register VReg) {
  const ZGPUSymbolRegInfo *Copy = findSymbolByVReg(VReg);
  if (!Copy)
    return;
  auto It = SymbolsByValue.find(Copy->value);
  SymbolsByVReg.erase(VReg);
  if (It == SymbolsByValue.end())
    return;

  unsigned Place = It->second;
  SymbolsByValue.erase(It);
  if (Place + 1 != SymbolRecords.size()) {
    SymbolRecords[Place] = SymbolRecords.back();
    SymbolsByValue[SymbolRecords[Place].value] = Place;
  }
  SymbolRecords.pop_back();
}

static void setIfUnset(ZGPUSymbolRegInfo *Record, uint32_t Reg) {
  if (Record && Record->hwReg == 0)
    Record->hwReg = Reg;
}

void ZGPUTargetMachine::setHwRegIfUnsetByVReg(Register VReg, uint32_t Reg) {
  ZGPUSymbolRegInfo *Copy = findSymbolByVReg(VReg);
  if (!Copy)
    return;
  setIfUnset(Copy, Reg);
  setIfUnset(findSymbolByValue(Copy->value), Reg);
}

void ZGPUTargetMachine::setHwRegIfUnsetByValue(const Value *V, uint32_t Reg) {
  ZGPUSymbolRegInfo *Record = findSymbolByValue(V);
  if (!Record)
    return;
  setIfUnset(Record, Reg);
  setIfUnset(findSymbolByVReg(Record->vreg), Reg);
}

bool ZGPUTargetMachine::setHwRegByValue(const Value *V, uint32_t Reg) {
  ZGPUSymbolRegInfo *Record = findSymbolByValue(V);
  if (Record)
    Record->hwReg = Reg;
  return Record;
}

void ZGPUTargetMachine::setHwReg2ByVReg(Register VReg, uint32_t Reg) {
  ZGPUSymbolRegInfo *Copy = findSymbolByVReg(VReg);
  if (!Copy)
    return;
  Copy->hwReg2 = Reg;
  if (ZGPUSymbolRegInfo *Record = findSymbolByValue(Copy->value))
    Record->hwReg2 = Reg;
}

void ZGPUTargetMachine::addSymbolRegFlags(const Value *V, uint32_t Bits) {
  if (ZGPUSymbolRegInfo *Record = findSymbolByValue(V))
    Record->flags |= Bits;
}

bool ZGPUTargetMachine::clearSymbolRegFlag0(const Value *V) {
  ZGPUSymbolRegInfo *Record = findSymbolByValue(V);
  if (Record)
    Record->flags &= ~1u;
  return Record;
}

} // namespace zgpu
