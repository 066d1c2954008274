//===- History.cpp - Where a wrong value comes from -----------------------===//
//
// A wrong result names its place in memory, but the mistake lies somewhere in the
// program. So the shader runs again and one invocation is watched: the one that
// stored the value. Each of its words remembers whose results it read, and the
// report shows the chain that ends at the store.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/TextWriter.h"
#include "Machine.h"
#include "llvm/ADT/StringExtras.h"
#include <set>

using namespace llvm;

namespace zgpu::execution {

std::string Machine::printWord(uint32_t Word) const {
  std::string Text;
  raw_string_ostream OS(Text);
  OS << format_decimal(Word, 6) << ' ';
  printISAInstruction({Word, {}}, OS, P.Code[Word]);
  return OS.str();
}

void Machine::noteStore(Lane &L, const void *Bytes, unsigned Size) {
  auto *First = static_cast<const uint8_t *>(Bytes);
  if (First < L.Private.data() || First >= L.Private.data() + L.Private.size())
    noteShared(Bytes, Size, true);
  if (IsWatching)
    for (unsigned I = 0; I < Size; ++I)
      Stores[First + I] = {CurrentWord, getInvocation(L), GroupName};
  if (Watched.Bytes >= First && Watched.Bytes < First + Size && isWatched(L)) {
    StoreSources = Sources;
    StoreWord = CurrentWord;
  }
}

std::string Machine::explainRegister(unsigned Place) const {
  if (Place >= Origins.size() || Origins[Place] < 0)
    return "";
  return explain({Origins[Place]}, ~0u);
}

/// The steps next to the end come first into the selection, and all are shown in their order.
std::string Machine::explain(const std::vector<int> &From, uint32_t LastWord) const {
  constexpr size_t MaxLines = 16;
  std::set<int> Chosen;
  std::vector<int> Queue = From;
  for (size_t I = 0; I < Queue.size() && Chosen.size() < MaxLines; ++I)
    if (Chosen.insert(Queue[I]).second)
      llvm::append_range(Queue, History[Queue[I]].Sources);
  std::string Text;
  for (int Step : Chosen) {
    const std::string Line = "\n" + printWord(History[Step].Word);
    Text += Line + std::string(Line.size() < 56 ? 56 - Line.size() : 1, ' ') + History[Step].Result;
  }
  if (LastWord != ~0u)
    Text += "\n" + printWord(LastWord);
  return Text;
}

} // namespace zgpu::execution
