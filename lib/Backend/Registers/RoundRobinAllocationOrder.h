//===- RoundRobinAllocationOrder.h - Registers in rotation ----------------===//
//
// Offers the registers of a class so that those used longest ago come first, and
// callee-saved ones only after all others.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_REGISTERS_ROUNDROBINALLOCATIONORDER_H
#define ZGPU_BACKEND_REGISTERS_ROUNDROBINALLOCATIONORDER_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/MC/MCRegister.h"
#include <map>
#include <optional>
#include <vector>

namespace zgpu {

/// The rotation of each register class, by its number. Every allocator has its own.
struct RoundRobinOrders {
  std::map<unsigned, std::vector<llvm::MCPhysReg>> NonCSROrder, CSROrder;

  /// Reg, which was just assigned, becomes the last of its class that isn't callee-saved. Orders
  /// that are under way must be rewound.
  void moveToBack(unsigned ClassID, llvm::MCPhysReg Reg);
  void clearRoundRobinOrders();
};

class RoundRobinAllocationOrder {
public:
  /// Order is what RegisterClassInfo gives for the class. It counts only for the first order of a
  /// class; later ones go on with the rotation.
  RoundRobinAllocationOrder(RoundRobinOrders &Orders, unsigned ClassID,
                            llvm::ArrayRef<llvm::MCPhysReg> Order,
                            llvm::ArrayRef<llvm::MCPhysReg> CalleeSaved, llvm::MCPhysReg Hint);

  void rewind() { Position.reset(); }
  /// The hint, then all others; 0 at the end.
  llvm::MCPhysReg next();

private:
  const std::vector<llvm::MCPhysReg> &NonCSRs, &CSRs;
  llvm::MCPhysReg Hint;
  std::optional<size_t> Position; ///< in both lists, one behind the other
};

} // namespace zgpu

#endif
