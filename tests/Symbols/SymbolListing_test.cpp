#include "Symbols/SymbolListing.h"
#include <gtest/gtest.h>

using namespace zcc;

TEST(SymbolListing, SaysWhatEachRecordHolds) {
  auto list = [](const StageSymbolTable &Table) {
    std::string Text;
    dumpGlslSymbols(Table, [&](llvm::StringRef Line) { Text += Line.str() + "\n"; });
    return Text;
  };
  StageSymbolTable Table = {};
  EXPECT_EQ(list(Table), "glslSymbols:\n\n\n\n");

  GL_SYMBOL Block = {}, Buffer = {};
  char BlockName[] = "Light", LongName[400] = {};
  std::fill_n(LongName, 399, 'x');
  Block.name = BlockName;
  Block.flags = RecordFlag::Used | RecordFlag::Flat;
  Block.binding = 3;
  Block.precision = SymbolPrecision::High;
  GL_UBO_LOCATION Place = {&Block, nullptr, 0, 16, 64, 0, 0, 0};
  Buffer.name = LongName;
  Buffer.uboLocation = &Place;
  Table.count[SymbolKind::UniformBlock] = Table.count[SymbolKind::BufferSubElement] = 1;
  Table.records[SymbolKind::UniformBlock] = &Block;
  Table.records[SymbolKind::BufferSubElement] = &Buffer;
  llvm::StringRef Text;
  std::string Listing = list(Table);
  Text = Listing;
  for (const char *Line : {"  UniformBlockSymbol0 -", "    flags                  = used, flat,",
                           "    flags                  = notUsed,",
                           "    binding                = 3", "    precision              = High",
                           "    parentSSBO             = Light", "      offsetInBytes        = 16"})
    EXPECT_TRUE(Text.contains("\n" + std::string(Line) + "\n")) << Line << "\n" << Listing;
  llvm::SmallVector<llvm::StringRef, 0> Lines;
  Text.split(Lines, '\n');
  for (llvm::StringRef Line : Lines)
    EXPECT_LE(Line.size(), 255u);
}
