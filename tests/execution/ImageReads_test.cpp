// Two variables may be the same image, so a read behind a write can't take what was read before it.
// The tests' machine gives each variable an image of its own, so only the instructions tell.

#include "../../tools/zcc/Programs.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Foundation/Chips.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zgpu;

static constexpr StringLiteral ReadWriteRead = R"(#version 320 es
precision highp float;
layout(local_size_x = 1) in;
layout(r32f, binding = 0) readonly uniform highp image2D before;
layout(r32f, binding = 0) writeonly uniform highp image2D after;
layout(std430, binding = 1) buffer R { float r[2]; };
void main() {
  r[0] = imageLoad(before, ivec2(0)).r;
  imageStore(after, ivec2(0), vec4(1.0));
  r[1] = imageLoad(before, ivec2(0)).r;
})";

TEST(ImageReads, StayBehindWrites) {
  std::vector<ShaderSource> Shaders(1);
  Shaders[0].File = "images.comp";
  Shaders[0].Stage = ShaderStage::Compute;
  Shaders[0].Buffer = MemoryBuffer::getMemBuffer(ReadWriteRead);
  ShaderDriver Driver(findChip("q100v1")->getChipId(), 2, "");
  const BuiltProgram Program = buildProgram(Driver, std::move(Shaders), /*WantsBinary=*/false);
  ASSERT_TRUE(Program.IsDone);
  std::string Listing;
  raw_string_ostream OS(Listing);
  printShaderObjectAsAssembly(OS, ShaderObjectReader(Program.Objects.begin()->second));
  EXPECT_EQ(StringRef(OS.str()).count("isam"), 2u) << Listing;
}
