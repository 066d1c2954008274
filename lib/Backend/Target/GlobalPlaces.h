//===- GlobalPlaces.h - Where the globals of a module lie -----------------===//

#ifndef ZGPU_BACKEND_TARGET_GLOBALPLACES_H
#define ZGPU_BACKEND_TARGET_GLOBALPLACES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include <cstdint>

namespace llvm {
class GlobalValue;
} // namespace llvm

namespace zgpu {

class GlobalPlaces {
public:
  /// The address in local memory, or Unset.
  uint32_t getGlobalLMAddress(const llvm::GlobalValue &GV) const;
  void setGlobalLMAddress(const llvm::GlobalValue &GV, uint32_t Address);
  bool isLocalAddrAllocDone() const { return LocalAddrAllocDone; }
  void setLocalAddrAllocDone() { LocalAddrAllocDone = true; }

  /// A global whose contents, or whose address, literal lowering has put into constant registers.
  struct PromotedGlobal {
    const llvm::GlobalValue *global;
    uint64_t location; ///< bit 32: the address
    uint64_t layout;
  };
  using PromotedGlobals = llvm::MapVector<const llvm::GlobalValue *, PromotedGlobal>;
  void addPromotedGlobal(const llvm::GlobalValue &GV, uint64_t Location, uint64_t Layout);
  bool isPromotedGlobal(const llvm::GlobalValue *GV) const;
  /// Promoted piece by piece, not as a whole.
  bool isPromotedGlobalByUses(const llvm::GlobalValue *GV) const;
  PromotedGlobals::const_iterator promotedGlobals_begin() const { return Promoted.begin(); }
  PromotedGlobals::const_iterator promotedGlobals_end() const { return Promoted.end(); }

private:
  llvm::DenseMap<const llvm::GlobalValue *, uint32_t> LMAddresses;
  bool LocalAddrAllocDone = false;
  PromotedGlobals Promoted;
};

/// In bytes.
unsigned getGlobalValueSize(const llvm::GlobalValue &GV);

} // namespace zgpu

#endif
