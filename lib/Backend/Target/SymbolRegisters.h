//===- SymbolRegisters.h - The registers of shader symbols ----------------===//
//
// A record can be found by its symbol's global and by its virtual register. The latter finds a
// copy: instruction selection forgets the copies at each function, since virtual registers start
// anew there, while the records stay.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_SYMBOLREGISTERS_H
#define ZGPU_BACKEND_TARGET_SYMBOLREGISTERS_H

#include "Backend/Target/ZGPUSymbolRegInfo.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/Register.h"

namespace zgpu {

class SymbolRegisters {
public:
  using SymbolRegs = llvm::SmallVector<ZGPUSymbolRegInfo, 32>;
  using SymbolRegsByVReg = llvm::DenseMap<unsigned, ZGPUSymbolRegInfo>;

  void addSymbolReg(llvm::Register VReg, const ZGPUSymbolRegInfo &Record);
  bool getSymbolRegByVReg(llvm::Register VReg, ZGPUSymbolRegInfo &Out) const;
  bool getSymbolRegByValue(const llvm::Value *V, ZGPUSymbolRegInfo &Out) const;
  void removeSymbolReg(llvm::Register VReg);
  SymbolRegs::const_iterator symbolRegs_begin() const { return Records.begin(); }
  SymbolRegs::const_iterator symbolRegs_end() const { return Records.end(); }
  SymbolRegsByVReg::const_iterator symbolRegsByVReg_begin() const { return CopiesByVReg.begin(); }
  SymbolRegsByVReg::const_iterator symbolRegsByVReg_end() const { return CopiesByVReg.end(); }
  void clearSymbolRegsByVReg() { CopiesByVReg.clear(); }

  void setHwRegIfUnsetByVReg(llvm::Register VReg, uint32_t Reg);
  void setHwRegIfUnsetByValue(const llvm::Value *V, uint32_t Reg);
  bool setHwRegByValue(const llvm::Value *V, uint32_t Reg);
  void setHwReg2ByVReg(llvm::Register VReg, uint32_t Reg);
  void addSymbolRegFlags(const llvm::Value *V, uint32_t Bits);
  /// Takes ZGPUSymbolRegInfo::Assigned away.
  bool clearSymbolRegFlag0(const llvm::Value *V);

private:
  ZGPUSymbolRegInfo *findByValue(const llvm::Value *V);
  ZGPUSymbolRegInfo *findByVReg(unsigned VReg);

  SymbolRegs Records;
  llvm::DenseMap<const llvm::Value *, unsigned> PlacesByValue; ///< in Records
  SymbolRegsByVReg CopiesByVReg; ///< as they were when their register was added
};

} // namespace zgpu

#endif
