//===- ConstRegisters.h - How many constant registers a module uses -------===//
//
// Uniforms, literals and preloaded values share the constant registers. Here is how many the module
// may use and how many it uses. Register numbers are stable ones: 0x20000000 + n is the full
// component n.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_CONSTREGISTERS_H
#define ZGPU_BACKEND_TARGET_CONSTREGISTERS_H

#include "Backend/Target/ConstSlotCursor.h"
#include <vector>

namespace llvm {
class Function;
class MachineFunction;
class Module;
} // namespace llvm

namespace zgpu {

class ConstRegisters {
public:
  ConstSlotCursor &getConstSlotCursor() { return SlotCursor; }
  void setupConstRegLimit(const llvm::MachineFunction &MF);
  void recordConstRegUse(uint32_t Reg);
  uint32_t getMaxConstRegUsed() const { return MaxUsed; }
  void setConstRegCount(unsigned N) { Count = N; }
  unsigned getConstRegCount() const { return Count; }
  bool isConstRegAllocDone() const { return Allocated; }
  void setConstRegAllocDone() { Allocated = true; }

  unsigned ConstPadding = 0;         ///< in components
  unsigned ConstPaddingEncoding = 0; ///< hardware number of the last register of the padding
  std::vector<const llvm::Function *> SharedConstantFunctions; ///< those with STSC, in order

private:
  static constexpr uint32_t NoConstReg = 0x1FFFFFFF; ///< the number before the first one
  ConstSlotCursor SlotCursor;
  uint32_t MaxUsed = NoConstReg;
  unsigned Limit = 0;
  bool IsUnlimited = true;
  unsigned Count = 0;
  bool Allocated = false;
};

/// In registers of four components.
unsigned getConstRegFileSize(const llvm::Module &M);
/// The bounds of the offset of a relative constant.
int getMaxConstOffset();
int getMinConstOffset();

} // namespace zgpu

#endif
