// The listing of a stage's symbols.

#include "Symbols/SymbolListing.h"
#include "Symbols/SymbolTables.h"
#include "gtest/gtest.h"

using namespace zcc;

namespace {

TEST(SymbolListing, SlotsAreNumbers) {
  StageSymbolTable Table = {};
  Table.count[SymbolKind::Sampler] = Table.capacity[SymbolKind::Sampler] = 1;
  Table.records[SymbolKind::Sampler] = allocateSymbols(1);
  GL_SYMBOL &Symbol = Table[SymbolKind::Sampler].front();
  Symbol.name = duplicateString("wood");
  Symbol.samplerSlot = 3;
  Symbol.textureSlot = 65;
  std::string Text;
  dumpGlslSymbols(Table, [&](llvm::StringRef Line) { Text += (Line + "\n").str(); });
  EXPECT_NE(Text.find("    samplerSlot            = 3\n"), std::string::npos) << Text;
  EXPECT_NE(Text.find("    textureSlot            = 65\n"), std::string::npos) << Text;
  freeStageSymbolTables(Table);
}

} // namespace
