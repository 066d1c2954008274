// A pipeline that orders its colour attachments anew, linked in each of the ways that drivers have.

#include "../../tools/zcc/Programs.h"
#include "../Clone.h"
#include "Foundation/Chips.h"
#include "Metadata/Records/SystemValues.h"
#include "ShaderObject/ShaderObject.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zgpu;

namespace {

/// For each colour that is left, its name and the attachment that it goes to.
std::map<std::string, uint32_t> getColors(Assembly How, StringRef Locations,
                                          StringRef File = "programs/blocks.frag.spv") {
  const size_t Count = Locations.count(',') + 1;
  ShaderDriver Driver(findChip("q100v1")->getChipId(), 2,
                      "<ColorAttachmentLocations numColorAttachmentCount=\"" +
                          std::to_string(Count) + "\"><colorAttachmentLocations>" +
                          Locations.str() +
                          "</colorAttachmentLocations></ColorAttachmentLocations>");
  Driver.setAssembly(How);
  const BuiltProgram Program = buildProgram(
      Driver, std::vector<std::string>{inClone(("tests/execution/" + File).str())}, "", false);
  EXPECT_TRUE(Program.IsDone);
  std::map<std::string, uint32_t> Colors;
  for (const auto &[Stage, Bytes] : Program.Objects) {
    ShaderObject Object;
    EXPECT_TRUE(readShaderObject(Bytes, Object));
    for (const ZGPUObjSymbol &Output : Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS))
      Colors[Output.name] = zcc::getVirtualRegister(Output);
  }
  return Colors;
}

TEST(ColorLocations, FollowThePipeline) {
  for (Assembly How : {Assembly::AtOnce, Assembly::OfCode, Assembly::OfModules}) {
    SCOPED_TRACE(int(How));
    const auto Usual = getColors(How, "0,1"), Turned = getColors(How, "1,0");
    ASSERT_EQ(Usual.size(), 2u);
    for (const auto &[Name, Place] : Usual)
      EXPECT_EQ(Turned.at(Name), 1 - Place) << Name;
    const auto Left = getColors(How, "1"); // the other one has no attachment
    ASSERT_EQ(Left.size(), 1u);
    EXPECT_EQ(Usual.at(Left.begin()->first), 1u);
    EXPECT_EQ(Left.begin()->second, 0u);
    // Two colours that are blended share their attachment.
    EXPECT_EQ(getColors(How, "0", "options/two-sources.frag.spv").size(), 2u);
  }
}

} // namespace
