//===- Vocabulary_test.cpp - The words of the assembly language -----------===//

#include "Assembly/Vocabulary.h"
#include <gtest/gtest.h>
#include <set>

using namespace zgpu;
using namespace zgpu::assembly;

namespace {

struct Word {
  const char *Text;
  const char *Name;
};

const Word Words[] = {
#define MNEMONIC_WORD(Name, Word, Op) {Word, #Name},
#define DIRECTIVE_WORD(Name, Word) {Word, #Name},
#include "Assembly/Vocabulary/Words.def"
};

TEST(Vocabulary, EveryMnemonicNamesTheInstructionThatIsSpelledLikeIt) {
  std::set<Opcode> Named;
  for (unsigned I = 0; I < NumMnemonics; ++I) {
    const MnemonicEntry &Entry = MnemonicTable[I];
    EXPECT_STREQ(Words[I].Name, Entry.name);
    // Entries up to BeforeFirst have an opcode and those behind it have none. Loops that stop at
    // the first entry without an opcode depend on this order.
    EXPECT_EQ(Entry.opcode.has_value(), I <= unsigned(Directive::BeforeFirst));
    if (!Entry.opcode)
      continue;
    std::string Expected = Words[I].Text;
    // The word of an alias lacks the ending that getMnemonic gives, so it must match with ".ln"
    // added.
    if (Entry.isAlias)
      Expected += ".ln";
    EXPECT_EQ(Expected, getMnemonic(*Entry.opcode));
    Named.insert(*Entry.opcode);
  }
  EXPECT_EQ(Named.size(), NumInstructions - 2); // shb and msad can't be written
  EXPECT_FALSE(Named.count(Opcode::SHB) || Named.count(Opcode::MSAD));
}

TEST(Vocabulary, WordsHaveTheirValues) {
  // Different words may share a value, as CORVID and HERON do with 0.
  struct {
    Keyword Word;
    ValueKind Kind;
    uint32_t Value;
  } Cases[] = {{Keyword::CORVID, ValueKind::Architecture, 0},
               {Keyword::HERON, ValueKind::Architecture, 0},
               {Keyword::NIGHTJAR, ValueKind::Architecture, 4},
               {Keyword::MERLIN, ValueKind::Architecture, 5},
               {Keyword::ORIOLE1, ValueKind::Architecture, 7},
               {Keyword::PATCH32, ValueKind::InputPrimitive, 37},
               {Keyword::MBREG, ValueKind::RegisterFile, uint32_t(RegisterFile::Mbreg)},
               {Keyword::PIXEL, ValueKind::None, 0}};
  for (auto &[Word, Kind, Value] : Cases) {
    EXPECT_EQ(KeywordTable[unsigned(Word)].kind, Kind);
    EXPECT_EQ(KeywordTable[unsigned(Word)].value, Value);
  }

  const SuffixEntry &Pair = SuffixTable[unsigned(Suffix::F16F16)];
  EXPECT_EQ(Pair.kind, SuffixKind::DatatypePair);
  // 0 is a datatype here and isn't the same as having none, which the next line expects as
  // nullopt.
  EXPECT_EQ(Pair.wmmaDatatype, 0u);
  EXPECT_EQ(SuffixTable[unsigned(Suffix::F32F16)].wmmaDatatype, std::nullopt);
  EXPECT_EQ(SuffixTable[unsigned(Suffix::F8E4M3F16)].wmmaDatatype, 7u);
  EXPECT_EQ(SuffixTable[unsigned(Suffix::U8)].kind, SuffixKind::None);
  // Pins the position in the enumeration, so a suffix inserted before MODE0 shows up here.
  EXPECT_EQ(unsigned(Suffix::MODE0), 93u);
  EXPECT_EQ(unsigned(Suffix::NUMBER), NumSuffixes - 1);
}

} // namespace
