/*
 * Checks the tree of architectures, the ranges that are matched against it, and how many chips
 * each architecture has. A range has a since and an until bound, and either may be left out. A
 * match also lists the since and until bounds that were not met.
 */
#include "Foundation/Architecture.h"
#include <gtest/gtest.h>

using namespace zgpu;

TEST(Architecture, TreeIsNumberedDepthFirst) {
  // One counter numbers entering and leaving, so 8 nodes use 0 to 15 once. A node lies below
  // another if its pair lies inside: {6, 7} and {8, 9} are both inside {5, 10} but are siblings.
  const uint16_t Expected[][2] = {{0, 15}, {1, 14}, {2, 13}, {3, 12},
                                  {4, 11}, {5, 10}, {6, 7},  {8, 9}};
  for (uint32_t Arch = 0; Arch != NumArchitectures; ++Arch) {
    EXPECT_EQ(architectureTree[Arch].entry, Expected[Arch][0]) << Arch;
    EXPECT_EQ(architectureTree[Arch].exit, Expected[Arch][1]) << Arch;
  }
}

TEST(Architecture, RangesFollowTheTree) {
  using Blame = std::vector<Architecture>;
  struct {
    ArchitectureRange Range;
    uint32_t Arch;
    bool ok;
    Blame since, until;
  } Cases[] = {
      {{}, Kite, true, {}, {}},
      {{}, Jacana, false, {}, {}}, // has other instruction words, whatever is asked
      {{}, 8, false, {}, {}},
      {{Oriole, {}}, Quail, true, {}, {}},
      {{Oriole, Oriole}, Oriole, true, {}, {}},
      {{{}, Quail}, Oriole1, false, {}, {Quail}}, // siblings
      {{Loon, Jacana}, Kite, false, {Loon}, {Jacana}},
  };
  for (const auto &C : Cases) {
    ArchitectureMatch Match = matchAnyTypeRange(C.Range, C.Arch);
    EXPECT_EQ(isArchInRange(C.Range, C.Arch), C.ok) << C.Arch;
    EXPECT_EQ(Match.ok, C.ok) << C.Arch;
    EXPECT_EQ(Blame(Match.sinceFailures.begin(), Match.sinceFailures.end()), C.since) << C.Arch;
    EXPECT_EQ(Blame(Match.untilFailures.begin(), Match.untilFailures.end()), C.until) << C.Arch;
  }
}

TEST(Architecture, OneFittingRangeIsEnough) {
  EXPECT_TRUE(matchAnyTypeRange({{Quail, {}}, {Oriole1, {}}}, Oriole1).ok);
  // An empty list has no range that could fit, unlike the empty range, which Kite fits above.
  EXPECT_FALSE(matchAnyTypeRange({}, Oriole1).ok);
  ArchitectureMatch Match = matchAnyTypeRange({{Kite, {}}, {{}, Ibis}}, Jacana);
  EXPECT_FALSE(Match.ok);
  EXPECT_EQ(Match.sinceFailures.size(), 1u);
  EXPECT_EQ(Match.untilFailures.size(), 1u);
}

TEST(Architecture, OfChips) {
  std::array<unsigned, NumArchitectures> Chips = {};
  for (const GpuCapabilities &Chip : getAllChips())
    ++Chips[getArchitecture(Chip)];
  const unsigned AtLeast[NumArchitectures] = {0, 0, 0, 44, 27, 36, 15, 2};
  for (unsigned Arch = 0; Arch != NumArchitectures; ++Arch)
    EXPECT_GE(Chips[Arch], AtLeast[Arch]) << Arch;
}
