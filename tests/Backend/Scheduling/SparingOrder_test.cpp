#include "../MachineCode.h"
#include "Backend/Scheduling/LiveVRegs.h"
#include "Backend/Scheduling/SparingOrder.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;
using namespace zgpu;

namespace {

/// The most registers that are alive at a time.
unsigned findPeak(const MachineFunction &MF) {
  LiveVRegs Live(MF);
  unsigned Peak = 0;
  for (const MachineInstr &MI : reverse(MF.front())) {
    for (const MachineOperand &Op : MI.operands())
      if (Op.isReg() && Op.isDef() && Op.getReg().isVirtual())
        Live.erase(Op.getReg());
    for (const MachineOperand &Op : MI.operands())
      if (Op.isReg() && Op.isUse() && Op.getReg().isVirtual())
        Live.insert(Op.getReg());
    Peak = std::max(Peak, Live.getNumFull());
  }
  return Peak;
}

/// Loads pairs, adds each, and stores the sums: behind all additions, or each behind its own.
std::string addPairs(unsigned Count) {
  std::string Loads, Sums, Stores;
  for (unsigned I = 0; I != Count; ++I) {
    auto Reg = [&](unsigned Part) { return "%" + std::to_string(3 * I + Part + 1); };
    const std::string Offset = std::to_string(4 * I);
    Loads += Reg(0) + ":fullrc = ILOADg %0, " + Offset + ", 1, 1\n";
    Loads += Reg(1) + ":fullrc = ILOADg %0, " + Offset + ", 1, 1\n";
    Sums += Reg(2) + ":fullrc = FADDrr " + Reg(0) + ", " + Reg(1) + ", 1\n";
    Stores += "ISTOREg %0, " + Offset + ", " + Reg(2) + ", $hw_null0, $hw_null0, $hw_null0, 1, 1\n";
  }
  return "%0:fullrc = IFAKEMOVri 2147483648, 0, 0\n" + Loads + Sums + Stores + "END 0";
}

TEST(SparingOrder, ComesWhereRegistersDontSuffice) {
  struct {
    unsigned Pairs;
    bool IsChanged;
  } Cases[] = {{60, false}, {150, true}};
  for (const auto &Case : Cases) {
    MachineCode Code(addPairs(Case.Pairs));
    MachineFunction &MF = *Code[0].getMF();
    MachineDominatorTree Dominators(MF);
    MachineLoopInfo Loops(Dominators);
    EXPECT_EQ(findPeak(MF), 2 * Case.Pairs + 1);
    EXPECT_EQ(runSparingOrder(MF, {&MF.front()}, Loops), Case.IsChanged);
    // All sums are alive in front of the stores, which the loads mustn't pass.
    EXPECT_EQ(findPeak(MF), Case.IsChanged ? Case.Pairs + 2 : 2 * Case.Pairs + 1);
  }
}

} // namespace
