//===- AnyWord_test.cpp - The disassembler takes whatever it gets ---------===//
//
// Each round has other words. For a long search:
//   Assembly_tests --gtest_filter='AnyWord.*' --gtest_shuffle --gtest_repeat=1000
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/Listing.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Foundation/Architecture.h"
#include <gtest/gtest.h>
#include <random>

using namespace llvm;
using namespace zgpu;

namespace {

std::mt19937_64 makeRandom() {
  return std::mt19937_64(testing::UnitTest::GetInstance()->random_seed());
}

/// Prints the word. What can't be printed must have a reason, and nothing else.
void check(uint32_t Arch, uint64_t Word, ISAInstruction &Instruction, std::string &Text) {
  decodeISAWord(Arch, Word, Instruction);
  Text.clear();
  raw_string_ostream OS(Text);
  printISAInstruction({}, OS, Instruction);
  bool IsClear = StringRef(Text).find('?') == StringRef::npos;
  if (Text.back() != ';' || IsClear != explainUnreadable(Instruction).empty())
    ADD_FAILURE() << Arch << ' ' << std::hex << Word << ": " << Text;
}

TEST(AnyWord, IsPrintedOrExplained) {
  std::mt19937_64 Random = makeRandom();
  ISAInstruction Instruction;
  std::string Text;
  for (unsigned Round = 0; Round < 2000; ++Round) {
    uint32_t Arch = Random() % (NumArchitectures + 1);
    uint64_t Word = Random();
    check(Arch, Word, Instruction, Text);
    // A valid word with a wrong bit lies closer to the edges than a random one.
    if (Instruction.opcode != assembly::Opcode::UNKNOWN)
      for (unsigned Bit = 0; Bit < 64; ++Bit)
        check(Arch, Word ^ uint64_t(1) << Bit, Instruction, Text);
  }
}

TEST(AnyWord, DamagedObjectsAreListedOrRefused) {
  std::mt19937_64 Random = makeRandom();
  ShaderObject Object;
  Object.header = {ObjectFormatVersion, ObjectMagic, 2, 6, Kite, SectionTableOffset,
                   NumSections,         0,           1, 0, 0,    0};
  Object.appendRecord(SECT_SHADER_INFO, std::array<uint8_t, 128>());
  Object.appendRecord(SECT_CONST_TAB, std::array<uint32_t, 10>{1, 2, 3, 4, 5});
  Object.setCode({0, 1, 2, 3});
  std::string Good;
  raw_string_ostream GoodOS(Good);
  writeShaderObject(GoodOS, Object);

  for (unsigned Round = 0; Round < 2000; ++Round) {
    std::string Bytes = Good.substr(0, Random() % 4 ? Good.size() : Random() % Good.size());
    for (unsigned I = Random() % 4; I && !Bytes.empty(); --I)
      Bytes[Random() % Bytes.size()] = char(Random());
    // The exact size on the heap, so that a sanitizer sees each byte that is read behind the end.
    std::vector<char> Exact(Bytes.begin(), Bytes.end());
    StringRef Data(Exact.data(), Exact.size());
    if (Expected<std::string> Text = listShaderObject(Data)) {
      raw_null_ostream OS;
      printShaderObjectAsAssembly(OS, ShaderObjectReader(Data));
    } else {
      EXPECT_TRUE(StringRef(toString(Text.takeError())).endswith("."));
    }
  }
}

} // namespace
