/*
 * Feeds shader texts to sniffGlslVersion and compares the number it returns. A text that does not
 * open with a version directive counts as 100, and a directive that is malformed or names a
 * version that is not accepted gives 0.
 */
#include "Program/GLES/GlslVersion.h"
#include "gtest/gtest.h"

TEST(GlslVersion, Directive) {
  // The line break belongs to the directive: 310 es without one gives 0.
  const struct {
    const char *Text;
    uint32_t Version;
  } Cases[] = {
      {"#version 310 es\n", 310},
      {"#version 320 es\r\n", 320},
      {" /* a */ // b\n # version 300  es // c\n", 300},
      {"\f# /* a */ version/* b */300/* \n */es\v\n", 300},
      {"#version 100\nvoid main() {}", 100},
      {"", 100},
      {"#version300 es\n", 100},
      {"#define A\n#version 300 es\n", 100},
      {"void main() {}", 100},
      {"/* #version 300 es\n", 100},
      {"#version 300\n", 0},
      {"#version 300es\n", 0},
      {"#version 100 es\n", 0},
      {"#version 330\n", 0},
      {"#version 99999999999\n", 0},
      {"#version es\n", 0},
      {"#version 310 es", 0},
      {"#version 310 es x\n", 0},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(zcc::sniffGlslVersion(Case.Text), Case.Version) << Case.Text;
}
