// Lines of a shader's test: those that can't be read, and sentences that begin like one.

#include "../../tools/executor/ShaderTest.h"
#include <gtest/gtest.h>

using namespace zgpu::execution;

// Feeds single lines to the reader and looks only at Error, which malformed lines must set and
// ordinary sentences that start with a keyword must not.
TEST(ShaderTest, SaysWhatCannotBeRead) {
  for (const char *Line :
       {"result colour 1 0 0 1", "result colour f32", "result colour f32 1 x", "input a f32 ?",
        "uniform a i32 5000000000", "groups 1 y", "near here", "constant 3 i32", "launch 1x"})
    EXPECT_NE(readShaderTest(Line).Error, "") << Line;
  for (const char *Line :
       {"result colour f32 ?", "input a f32 1 | dropped", "uniform a u32 4294967295",
        "result of the loop", "buffer", "constant colours are fast"})
    EXPECT_EQ(readShaderTest(Line).Error, "") << Line;
}

// Adding appends the result of the second stage and keeps the groups, though the added test has
// none.
TEST(ShaderTest, AddsThoseOfOtherStages) {
  ShaderTest Test = readShaderTest("groups 4 2\nresult a i32 1");
  Test.add(readShaderTest("result b i32 2"));
  EXPECT_EQ(Test.Groups[0], 4u);
  EXPECT_EQ(Test.Groups[1], 2u);
  EXPECT_EQ(Test.Results.size(), 2u);
}
