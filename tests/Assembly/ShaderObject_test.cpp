//===- ShaderObject_test.cpp - Writing and reading stored objects ---------===//

#include "Assembly/Base64.h"
#include "ShaderObject/ShaderObject.h"
#include <gtest/gtest.h>

using namespace llvm;
using namespace zgpu;

namespace {

ShaderObject makeObject() {
  ShaderObject Object;
  Object.header.magic = ObjectMagic;
  Object.header.sectionTableOffset = SectionTableOffset;
  Object.header.sectionCount = NumSections;
  // Entry size 7 and count 2 don't multiply to the five bytes. They must come back from the file
  // as given, not worked out from the length.
  Object.sections[SECT_ENTRY_NAME] = {NoSection, 7, 2, {'m', 'a', 'i', 'n', 0}};
  Object.sections[SECT_MODULE_NAME] = {NoSection, 0, 0, {'a'}};
  Object.setCode({1, 2, 3});
  return Object;
}

std::string write(const ShaderObject &Object) {
  std::string Bytes;
  raw_string_ostream OS(Bytes);
  EXPECT_TRUE(writeShaderObject(OS, Object));
  return OS.str();
}

TEST(ShaderObject, IsReadAsItWasWritten) {
  ShaderObject Object = makeObject(), Read;
  std::string Bytes = write(Object);
  // Three sections without padding: 5 bytes, 1 byte and three words of 8, so 30 bytes behind
  // FirstSectionOffset.
  EXPECT_EQ(Bytes.size(), FirstSectionOffset + 5 + 1 + 3 * 8);
  ASSERT_TRUE(readShaderObject(Bytes, Read));
  EXPECT_EQ(write(Read), Bytes);
  EXPECT_EQ(Read.records<uint64_t>(SECT_SHADER_CODE), ArrayRef<uint64_t>({1, 2, 3}));
  EXPECT_EQ(Read.sections[SECT_ENTRY_NAME].count, 2u);
  EXPECT_EQ(Read.sections[SECT_ENTRY_NAME].entrySize, 7u);
  EXPECT_EQ(Read.sections[SECT_MODULE_NAME].bytes.size(), 1u);

  std::vector<SectionEntry> Table = buildSectionTable(Object);
  for (uint32_t Type = 0; Type < NumSections; ++Type)
    EXPECT_EQ(Table[Type].type, Type);
  EXPECT_EQ(Table[SECT_SHADER_CODE].count, 3u);
  EXPECT_EQ(Table[SECT_SHADER_CODE].entrySize, 8u);
  // The code follows the five bytes of the entry name directly, so the single byte of the module
  // name stands behind the code.
  EXPECT_EQ(Table[SECT_SHADER_CODE].offset, FirstSectionOffset + 5);
}

TEST(ShaderObject, DamagedBytesAreRefused) {
  std::string Whole = write(makeObject());
  ShaderObject Object;
  // Each shorter length is refused, 0 included, because even the last byte belongs to a section.
  for (size_t Length = 0; Length < Whole.size(); ++Length)
    EXPECT_FALSE(readShaderObject(StringRef(Whole).take_front(Length), Object)) << Length;

  // Each field of the code section's row, far too large.
  for (unsigned Field = 1; Field < 4; ++Field) {
    std::string Bytes = Whole;
    // So near 2^32 that a sum in 32 bits wraps: 0xFFFFFFF0 + 24 would be 8 and seem to fit.
    uint32_t Huge = 0xFFFFFFF0;
    Bytes.replace(SectionTableOffset + SECT_SHADER_CODE * sizeof(SectionEntry) + Field * 4, 4,
                  reinterpret_cast<char *>(&Huge), 4);
    EXPECT_FALSE(readShaderObject(Bytes, Object)) << Field;
    EXPECT_EQ(ShaderObjectReader(Bytes).getSection(SECT_SHADER_CODE), std::nullopt);
    EXPECT_EQ(Object.sections[SECT_ENTRY_NAME].bytes.size(), 5u); // read before the damage
  }
}

TEST(Base64, GoesBothWays) {
  // The lengths 1, 2 and 3 leave each possible remainder of a group of three; 59 to 61 lie around
  // the 60 bytes of a line.
  for (unsigned Length : {0, 1, 2, 3, 59, 60, 61, 200}) {
    std::string Bytes, Text, Decoded;
    for (unsigned I = 0; I < Length; ++I)
      Bytes += char(I * 91 + 250);
    raw_string_ostream OS(Text);
    encodeBase64Stream(OS, Bytes);
    OS.flush();
    EXPECT_EQ(decodeBase64Stream(Decoded, Text).status, Base64Status::Success);
    EXPECT_EQ(Decoded, Bytes) << Text;
    // Empty input gives one line end, 60 bytes already give two, and 200 give four.
    EXPECT_EQ(StringRef(Text).count('\n'), Length / 60 + 1);
  }
}

TEST(Base64, Mistakes) {
  // Decoded leaves white space out and Consumed counts it: 4 and 8 in the second case. Padding
  // ends the decoding, so the group behind YQ== isn't read. An incomplete group gives no bytes,
  // and a bad character isn't consumed.
  struct {
    const char *Text, *Bytes;
    Base64Status Status;
    size_t Decoded, Consumed;
  } Cases[] = {{"YWJj", "abc", Base64Status::Success, 4, 4},
               {" Y W\nJj\t", "abc", Base64Status::Success, 4, 8},
               {" \n ", "", Base64Status::Success, 0, 3},
               {"YQ==YWJj", "a", Base64Status::Success, 4, 4},
               {"Y===", "", Base64Status::Success, 4, 4},
               {"YWJ", "", Base64Status::Incomplete, 3, 3},
               {"YWJjY /", "abc", Base64Status::BadCharacter, 5, 6}};
  for (auto &Case : Cases) {
    std::string Bytes;
    Base64DecodeResult Result = decodeBase64Stream(Bytes, Case.Text);
    EXPECT_EQ(Result.status, Case.Status) << Case.Text;
    EXPECT_EQ(Result.decoded, Case.Decoded) << Case.Text;
    EXPECT_EQ(Result.consumed, Case.Consumed) << Case.Text;
    EXPECT_EQ(Bytes, Case.Bytes) << Case.Text;
  }
}

} // namespace
