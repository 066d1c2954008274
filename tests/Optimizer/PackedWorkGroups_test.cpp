#include "Expansion.h"
#include "Foundation/Chips.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

/// Do work groups of this size share a wave?
static bool arePacked(StringRef Size) {
  const std::string Text = (R"(
    target triple = "q100v1-mobile-win32"
    @__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
    declare i32 @llvm.zgpu.get.packed.local.id(i32)
    define i32 @main() {
      %id = call i32 @llvm.zgpu.get.packed.local.id(i32 0)
      ret i32 %id
    }
    !zgpu.workgroup.num.threads = !{!0}
    !0 = !{)" + Size + "}")
                               .str();
  UnifiedExpansionOptions Options;
  Options.PackSmallWorkGroups = true;
  bool IsPacked = false;
  std::optional<std::string> Failure = expandModule(
      Text, Options, [&](Module &M) { IsPacked = M.getNamedMetadata("zgpu.enable.wg.packing"); });
  EXPECT_FALSE(Failure) << *Failure;
  return IsPacked;
}

TEST(PackedWorkGroups, AreSmall) {
  ChipSelectionScope Chip;
  ASSERT_TRUE(selectChip(findChip("q100v1")->getChipId()));
  EXPECT_TRUE(arePacked("i32 8, i32 2, i32 1"));
  EXPECT_FALSE(arePacked("i32 12, i32 1, i32 1"));
  EXPECT_FALSE(arePacked("i32 64, i32 64, i32 1"));
  // So many that 64 bits can't count them.
  EXPECT_FALSE(arePacked("i32 -2147483648, i32 -2147483648, i32 4"));
}
