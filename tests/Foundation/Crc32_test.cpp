/*
 * Checks the CRC-32 against its standard value, and the checksum of shader code that is built on
 * it.
 */
#include "Foundation/Crc32.h"
#include "Foundation/Recovery.h"
#include "llvm/ADT/StringExtras.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

TEST(Crc32, StandardValues) {
  EXPECT_EQ(crc32Update(arrayRefFromStringRef("123456789")), 0xCBF43926u);
  EXPECT_EQ(crc32Update({}, 5), 5u);
  EXPECT_EQ(crc32ZeroExtend(5, 0), 5u);
  EXPECT_EQ(crc32ZeroExtend(5, 300), crc32Update(std::vector<uint8_t>(300), 5));
}

TEST(Crc32, CodeIsFilledUpWithZeros) {
  std::vector<uint8_t> Code(136, 0xAB);
  uint32_t Checksum = getShaderCodeChecksum(Code);
  Code.resize(256);
  EXPECT_EQ(getShaderCodeChecksum(Code), Checksum);
  // The first four bytes serve as the start value and the sum runs from byte 4, so three bytes are
  // too few.
  EXPECT_EQ(Checksum, crc32Update(makeArrayRef(Code).drop_front(4), 0xABABABAB));
  EXPECT_EQ(runProtected([] {
              getShaderCodeChecksum({1, 2, 3});
            }),
            "false && \"too small shader source length!\"");
}
