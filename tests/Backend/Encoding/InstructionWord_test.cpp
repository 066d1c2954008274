/*
 * Checks that setting a field of an instruction word leaves the bits around it alone, and that
 * section numbers count up from zero.
 */
#include "ShaderObject/InstructionWord.h"
#include "ShaderObject/ObjectFormat.h"
#include <gtest/gtest.h>

using namespace zgpu;

TEST(InstructionWord, FieldsKeepToTheirBits) {
  constexpr BitField Wide = isa::mov::Src, Top = isa::CategoryCode;
  uint64_t Word = ~0ull;
  Wide.set(Word, 0x1'2345'6789); // the excess is dropped
  Top.set(Word, 2);
  // The category sits in the top three bits, so 2 is 010 and turns 0xFF into 0x5F.
  EXPECT_EQ(Word, 0x5FFF'FFFF'2345'6789);
  EXPECT_EQ(Wide.get(Word), 0x2345'6789u);
  EXPECT_EQ(isa::getCategory(Word), isa::Category::Alu2);
  EXPECT_TRUE(Top.fits(7));
  EXPECT_FALSE(Top.fits(8));
}

TEST(ObjectFormat, SectionsAreNumberedWithoutGaps) {
  uint32_t Next = 0;
#define SECTION(Number, Name, EntrySize, RecordSize) EXPECT_EQ(uint32_t(Name), Next++);
#include "ShaderObject/Sections.def"
  EXPECT_EQ(Next, NumSections);
}
