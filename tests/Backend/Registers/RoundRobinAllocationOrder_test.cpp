/*
 * Checks in which order four registers are offered, given callee-saved registers, a hint and
 * registers moved to the back beforehand. The state lives in RoundRobinOrders under a class
 * number, here 7, and outlasts the allocation orders built on it.
 */
#include "Backend/Registers/RoundRobinAllocationOrder.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

TEST(RoundRobinAllocationOrder, Rotates) {
  using Regs = std::vector<MCPhysReg>;
  const struct {
    Regs CalleeSaved, Used;
    MCPhysReg Hint;
    Regs Expected;
  } Cases[] = {
      {{}, {}, 0, {1, 2, 3, 4}},         {{1, 3}, {}, 0, {2, 4, 1, 3}},
      {{1, 3}, {}, 3, {3, 2, 4, 1}},     {{1, 3}, {2}, 0, {4, 2, 1, 3}},
      {{1, 3}, {2, 1}, 0, {4, 2, 1, 3}}, // a callee-saved register joins the others
      {{1, 3}, {3}, 0, {2, 4, 3, 1}},    {{1, 2, 3, 4}, {}, 4, {4, 1, 2, 3}},
  };
  for (const auto &Case : Cases) {
    RoundRobinOrders Orders;
    const Regs Class = {1, 2, 3, 4};
    // This temporary is built for what it leaves in Orders, ahead of the moves below.
    RoundRobinAllocationOrder(Orders, 7, Class, Case.CalleeSaved, 0);
    for (MCPhysReg Reg : Case.Used)
      Orders.moveToBack(7, Reg);
    RoundRobinAllocationOrder Order(Orders, 7, Class, Case.CalleeSaved, Case.Hint);
    // The second round shows that rewind brings back the same order, hint included.
    for (unsigned Round = 0; Round < 2; ++Round, Order.rewind()) {
      Regs Seen;
      while (MCPhysReg Reg = Order.next())
        Seen.push_back(Reg);
      EXPECT_EQ(Seen, Case.Expected);
      EXPECT_EQ(Order.next(), 0);
    }
    Orders.clearRoundRobinOrders();
    EXPECT_EQ(RoundRobinAllocationOrder(Orders, 7, Class, {}, 0).next(), 1);
  }
}
