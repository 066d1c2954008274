#include "Backend/Registers/RoundRobinAllocationOrder.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zgpu {

void RoundRobinOrders::moveToBack(unsigned ClassID, MCPhysReg Reg) {
  for (auto *List : {&CSROrder[ClassID], &NonCSROrder[ClassID]})
    if (auto Found = find(*List, Reg); Found != List->end())
      List->erase(Found);
  NonCSROrder[ClassID].push_back(Reg);
}

void RoundRobinOrders::clearRoundRobinOrders() {
  NonCSROrder.clear();
  CSROrder.clear();
}

RoundRobinAllocationOrder::RoundRobinAllocationOrder(RoundRobinOrders &Orders, unsigned ClassID,
                                                     ArrayRef<MCPhysReg> Order,
                                                     ArrayRef<MCPhysReg> CalleeSaved,
                                                     MCPhysReg Hint)
    : NonCSRs(Orders.NonCSROrder[ClassID]), CSRs(Orders.CSROrder[ClassID]), Hint(Hint) {
  if (NonCSRs.empty() && CSRs.empty())
    for (MCPhysReg Reg : Order)
      (is_contained(CalleeSaved, Reg) ? Orders.CSROrder : Orders.NonCSROrder)[ClassID].push_back(
          Reg);
}

MCPhysReg RoundRobinAllocationOrder::next() {
  if (!Position) {
    Position = 0;
    if (Hint)
      return Hint;
  }
  while (*Position < NonCSRs.size() + CSRs.size()) {
    size_t I = (*Position)++;
    MCPhysReg Reg = I < NonCSRs.size() ? NonCSRs[I] : CSRs[I - NonCSRs.size()];
    if (Reg != Hint)
      return Reg;
  }
  return 0;
}

} // namespace zgpu
