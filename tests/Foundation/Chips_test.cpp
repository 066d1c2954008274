/*
 * Checks the table of chips and the selection that a thread makes from it. selectChip decides what
 * getTargetFeatures returns on the same thread, and ChipSelectionScope brings the earlier
 * selection back. The other tests look chips up by name, compare the names with the ids and count
 * properties over the table.
 */
#include "Foundation/Chips.h"
#include "zcc/ChipIds.h"
#include "gtest/gtest.h"
#include <thread>

using namespace zgpu;
namespace ChipId = zcc::ChipId;

TEST(Chips, EachThreadHasItsOwnSelection) {
  const struct {
    // Selected is the id of the row that is taken: 0x4F01000F of an Oriole falls back to
    // 0x4F010000, but 0x0101000F doesn't fall back to the first Kite.
    uint32_t Asked, Selected;
    bool NeedsSTSC;
    int MaxWaves, ConstLimitWide;
  } Cases[] = {
      {0x01010000, 0x01010000, false, 16, 512},             // the first Kite
      {0x51010000, 0x51010000, true, 64, 768},              // a Quail
      {0x4F01000F, 0x4F010000, true, 64, 768},              // a later revision of an Oriole
      {0x0101000F, GpuCapabilities::NoChip, false, -1, -1}, // of a Kite: unknown
      {0x12345678, GpuCapabilities::NoChip, false, -1, -1},
      {GpuCapabilities::NoChip, GpuCapabilities::NoChip, false, -1, -1},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Asked);
    // Selects a known chip first, so that an unknown id must be seen to clear it and not merely
    // leave it.
    selectChip(0x01020000);
    EXPECT_EQ(selectChip(Case.Asked), Case.Selected != GpuCapabilities::NoChip);
    const GpuCapabilities &Chip = getTargetFeatures();
    EXPECT_EQ(Chip.getChipId(), Case.Selected);
    EXPECT_EQ(Chip.getFlag(ChipFlag::ZF_NEEDS_STSC), Case.NeedsSTSC);
    EXPECT_EQ(Chip.getValue(ChipValue::MaxWaves), Case.MaxWaves);
    EXPECT_EQ(Chip.getValue(ChipValue::ZV_CONST_LIMIT_WIDE), Case.ConstLimitWide);
    // A new thread starts without a chip, whatever this one has selected.
    std::thread([] { EXPECT_FALSE(getTargetFeatures().hasChip()); }).join();
  }

  selectChip(0x01010000);
  {
    ChipSelectionScope Scope;
    selectChip(0x51010000);
  }
  EXPECT_EQ(getTargetFeatures().getChipId(), 0x01010000u);
}

TEST(Chips, Names) {
  const struct {
    const char *Name;
    uint32_t ChipId; // 0: no such chip
  } Cases[] = {{"p110v1", 0x01010000},
               {"q100v1", 0x51010000},
               {"o2300v1_64-mobile-win32", 0x4F170000},
               {"q100", 0},
               {"", 0}};
  for (auto [Name, ChipId] : Cases) {
    const GpuCapabilities *Chip = findChip(Name);
    EXPECT_EQ(Chip ? Chip->getChipId() : 0, ChipId) << Name;
  }
}

TEST(Chips, RowsHaveTheNamesOfTheirIds) {
  const struct {
    const char *Name;
    uint32_t ChipId;
  } Rows[] = {
#define CHIP(Name, ...) {#Name, ChipId::Name},
#include "Foundation/Chips.def"
  };
  // Ids must rise strictly, which also rules out duplicates. Starting from 0 means that no row may
  // have the id 0, which stands for no chip here.
  uint32_t Last = 0;
  for (auto [Name, ChipId] : Rows) {
    const GpuCapabilities *Chip = findChip(Name);
    EXPECT_EQ(Chip ? Chip->getChipId() : 0, ChipId) << Name;
    EXPECT_LT(Last, ChipId) << Name;
    Last = ChipId;
  }
}

/// Chips may come, but none goes.
TEST(Chips, TableIsWhole) {
  EXPECT_GE(getAllChips().size(), 124u);
  unsigned WithKiteEncoding = 0, WithICINV = 0, WithPadding = 0;
  for (const GpuCapabilities &Chip : getAllChips()) {
    WithKiteEncoding += Chip.getFlag(ChipFlag::ZF_HAS_KITE_ENCODING);
    WithICINV += Chip.getWorkarounds().InsertICINV();
    WithPadding += Chip.getWorkarounds().has(Workaround::PadShortShaders);
  }
  EXPECT_GE(WithKiteEncoding, 44u); // Kites and the first Loons
  EXPECT_GE(WithICINV, 31u);
  EXPECT_GE(WithPadding, 109u); // all but the 15 Quails
}
