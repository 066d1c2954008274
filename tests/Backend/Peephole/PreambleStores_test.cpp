// Which constants of a preamble one store writes.

#include "../MachineCode.h"
#include "Backend/Peephole/Peephole.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Chips.h"

using namespace llvm;
using namespace zgpu;

namespace {

/// A store for each value, into the constant at Slot. Returns the block behind the rule.
std::string merge(const std::string &Moves, ArrayRef<std::pair<const char *, unsigned>> Stores) {
  // Block 1 becomes the preamble. It stands between the instructions that can jump past it to bb.2
  // and the SHPE that ends it.
  std::string Text = "bb.0:\nSHPS %bb.2, 1\nGETONE %bb.2, 1\nbb.1:\n" + Moves;
  // Results of stores count from %10, clear of the %0 to %6 that Moves defines.
  unsigned Constant = 10;
  for (auto [Value, Slot] : Stores)
    Text += "%" + std::to_string(Constant++) +
            ":fullcc, $hw_null0, $hw_null0, $hw_null0 = ISTOREc " + Value +
            ", $hw_null0, $hw_null0, $hw_null0, 1, 1\n";
  MachineCode Code(Text + "SHPE 1\nbb.2:\nEND 1");
  setPreamble(*Code.MF, &Code.getBlock(1));
  // The slots aren't part of the text. They are attached afterwards as hints on each store's first
  // result, in the order of Stores.
  auto Slot = Stores.begin();
  for (const MachineInstr &MI : Code.getBlock(1))
    if (MI.getOpcode() == ZGPU::ISTOREc)
      ZGPURI::setRegAllocationHint(*Code.MF, MI.getOperand(0).getReg(), ZGPURI::RegConst,
                                   (Slot++)->second);
  Peephole P(*Code.MF);
  mergePreambleConstStores(P);
  P.finish(/*IsChanged=*/true);
  // Operand 8 follows four results, the value and three null registers. It is 1 in the text, and a
  // merged store has its number of constants there.
  std::string Result;
  for (const MachineInstr &MI : Code.getBlock(1))
    if (MI.getOpcode() == ZGPU::ISTOREc)
      Result += std::to_string(MI.getOperand(8).getImm()) + " ";
  return Result;
}

TEST(PreambleStores, AreMerged) {
  ChipSelectionScope Saved;
  selectChip(0x51010000);
  const std::string Numbers =
      "%0:fullrc = IMOVri 1, 1\n%1:fullrc = IMOVri 2, 1\n%2:fullrc = IMOVri "
      "3, 1\n%3:fullrc = IMOVri 4, 1\n%4:fullrc = IMOVri 5, 1\n%5:fullrc = "
      "IMOVri 6, 1\n";
  // Slots 8 to 11 fill one store of four, and 12 and 13 are left for a store of two.
  EXPECT_EQ(merge(Numbers, {{"%0", 8}, {"%1", 9}, {"%2", 10}, {"%3", 11}, {"%4", 12}, {"%5", 13}}),
            "4 2 ");
  EXPECT_EQ(merge(Numbers, {{"%0", 8}, {"%1", 9}, {"%2", 20}}), "2 1 "); // apart
  EXPECT_EQ(merge(Numbers, {{"%0", 8}, {"%0", 9}}), "1 1 ");             // one value twice
  // %6 is a sum and not a moved literal, and it stays apart although the slots are neighbours.
  EXPECT_EQ(merge(Numbers + "%6:fullrc = IADDrr %0, %1, 1\n", {{"%6", 8}, {"%1", 9}}), "1 1 ");
}

} // namespace
