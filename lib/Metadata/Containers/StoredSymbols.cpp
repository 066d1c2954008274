//===- StoredSymbols.cpp - Tables of variables in a container -------------===//
//
// A section of symbols:
//
//   20 counts, and in containers of modules 20 capacities
//   the records of all lists, one list after the other
//   for each record room for the place in its block
//   for each record room for its named constant
//
// In a record every pointer is an offset in the container, or 0. Texts and array dimensions stand
// in the section of strings.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Containers/Container.h"
#include "Symbols/SymbolTables.h"
#include <cstring>

using namespace llvm;

namespace zcc {
namespace {

constexpr uint64_t StoredSize =
    sizeof(GL_SYMBOL) + sizeof(GL_UBO_LOCATION) + sizeof(GL_NAMED_CONST);

uint64_t getCountsSize(SymbolCounts Counts) {
  return NumSymbolKinds * sizeof(uint32_t) * (Counts == SymbolCounts::WithCapacities ? 2 : 1);
}

template <typename Function> void forEachSymbol(const StageSymbolTable &Table, Function F) {
  for (uint32_t Kind = 0; Kind != NumSymbolKinds; ++Kind)
    for (const GL_SYMBOL &Symbol : Table[Kind])
      F(Symbol);
}

/// An offset takes the place of a pointer in a stored record.
template <typename T> void setOffset(T *&Pointer, uint64_t Offset) {
  Pointer = reinterpret_cast<T *>(Offset);
}
template <typename T> uint64_t getOffset(T *Pointer) { return reinterpret_cast<uint64_t>(Pointer); }

} // namespace

uint32_t countSymbols(const StageSymbolTable &Table) {
  uint32_t Count = 0;
  for (uint32_t KindCount : Table.count)
    Count += KindCount;
  return Count;
}

uint64_t getSymbolSectionSize(const StageSymbolTable &Table, SymbolCounts Counts) {
  return getCountsSize(Counts) + countSymbols(Table) * StoredSize;
}

uint64_t getSymbolStringSize(const StageSymbolTable &Table) {
  uint64_t Size = 0;
  forEachSymbol(Table, [&](const GL_SYMBOL &Symbol) {
    Size += getStoredTextSize(Symbol.getName().size());
    if (Symbol.ioBlockName)
      Size += getStoredTextSize(Symbol.getBlockName().size());
    if (Symbol.structName)
      Size += getStoredTextSize(Symbol.getStructName().size());
    if (Symbol.arrayDimensions)
      Size += getStoredTextSize(Symbol.numDimensions * sizeof(uint32_t));
  });
  return Size;
}

void writeSymbols(MutableArrayRef<char> Container, uint64_t Offset, SymbolCounts Counts,
                  const StageSymbolTable &Table, uint64_t &StringOffset) {
  std::memcpy(&Container[Offset], Table.count, sizeof(Table.count));
  if (Counts == SymbolCounts::WithCapacities)
    std::memcpy(&Container[Offset + sizeof(Table.count)], Table.capacity, sizeof(Table.capacity));

  uint64_t Records = Offset + getCountsSize(Counts);
  uint32_t NumSymbols = countSymbols(Table);
  uint64_t Locations = Records + NumSymbols * sizeof(GL_SYMBOL);
  uint64_t Constants = Locations + NumSymbols * sizeof(GL_UBO_LOCATION);

  auto store = [&](uint64_t At, const void *Bytes, uint64_t Size) {
    assert(At + Size <= Container.size() && "a container is too small for its symbols");
    std::memcpy(Container.data() + At, Bytes, Size);
    return At;
  };
  auto storeText = [&](char *&Text) {
    StringRef Characters = Text ? Text : "";
    setOffset(Text, store(StringOffset, Characters.data(), Characters.size()));
    StringOffset += getStoredTextSize(Characters.size());
  };
  /// Where the copy of another record of the table is.
  auto findRecord = [&](const GL_SYMBOL *Symbol) -> uint64_t {
    uint64_t First = Records;
    for (uint32_t Kind = 0; Symbol && Kind != NumSymbolKinds; ++Kind) {
      ArrayRef<GL_SYMBOL> List = Table[Kind];
      if (Symbol >= List.begin() && Symbol < List.end())
        return First + (Symbol - List.begin()) * sizeof(GL_SYMBOL);
      First += List.size() * sizeof(GL_SYMBOL);
    }
    return 0;
  };

  uint64_t Index = 0;
  forEachSymbol(Table, [&](const GL_SYMBOL &Symbol) {
    GL_SYMBOL Copy = Symbol;
    storeText(Copy.name);
    if (Copy.ioBlockName)
      storeText(Copy.ioBlockName);
    if (Copy.structName)
      storeText(Copy.structName);
    if (Copy.arrayDimensions) {
      uint64_t Size = Copy.numDimensions * sizeof(uint32_t);
      setOffset(Copy.arrayDimensions, store(StringOffset, Symbol.arrayDimensions, Size));
      StringOffset += Size;
    }
    if (Copy.uboLocation) {
      GL_UBO_LOCATION Location = *Symbol.uboLocation;
      setOffset(Location.parent, findRecord(Location.parent));
      setOffset(Location.uniform, findRecord(Location.uniform));
      setOffset(Copy.uboLocation,
                store(Locations + Index * sizeof(Location), &Location, sizeof(Location)));
    }
    if (Copy.namedConst)
      setOffset(Copy.namedConst, store(Constants + Index * sizeof(GL_NAMED_CONST),
                                       Symbol.namedConst, sizeof(GL_NAMED_CONST)));
    store(Records + Index++ * sizeof(GL_SYMBOL), &Copy, sizeof(Copy));
  });
}

//===----------------------------------------------------------------------===//
// Reader
//===----------------------------------------------------------------------===//

namespace {

/// Makes the records of one section.
class SymbolReader {
public:
  SymbolReader(const Container &From, StageSymbolTable &Table, uint64_t Records,
               uint32_t NumSymbols)
      : From(From), Table(Table), Records(Records), NumSymbols(NumSymbols) {}

  bool read() {
    uint64_t Next = Records;
    for (uint32_t Kind = 0; Kind != NumSymbolKinds; ++Kind)
      for (GL_SYMBOL &Symbol : Table[Kind]) {
        std::memcpy(&Symbol, From.bytes.data() + Next, sizeof(Symbol));
        Next += sizeof(Symbol);
        if (!own(Symbol))
          return false;
      }
    return true;
  }

private:
  /// Puts copies into the places of offsets. After a failure the record owns nothing that isn't
  /// its.
  bool own(GL_SYMBOL &Symbol) {
    GL_SYMBOL Stored = Symbol;
    Symbol.name = Symbol.ioBlockName = Symbol.structName = nullptr;
    Symbol.uboLocation = nullptr;
    Symbol.namedConst = nullptr;
    Symbol.arrayDimensions = nullptr;
    return ownText(Symbol.name, Stored.name) && ownText(Symbol.ioBlockName, Stored.ioBlockName) &&
           ownText(Symbol.structName, Stored.structName) &&
           ownDimensions(Symbol, getOffset(Stored.arrayDimensions)) &&
           ownRecord(Symbol.uboLocation, getOffset(Stored.uboLocation)) &&
           ownRecord(Symbol.namedConst, getOffset(Stored.namedConst)) &&
           (!Symbol.uboLocation ||
            (findRecord(Symbol.uboLocation->parent) && findRecord(Symbol.uboLocation->uniform)));
  }

  bool ownText(char *&Text, const char *Stored) {
    if (!Stored)
      return true;
    std::optional<StringRef> Found = From.getText(getOffset(Stored));
    if (!Found || !take(Found->size()))
      return false;
    Text = duplicateString(*Found);
    return true;
  }

  /// Each record has texts and dimensions of its own. Where they overlap, a small container would
  /// fill the memory. Returns false when it has been read up.
  bool take(uint64_t Size) {
    if (Size > Unread)
      return false;
    Unread -= Size;
    return true;
  }

  bool contains(uint64_t Offset, uint64_t Size) const {
    return Offset <= From.bytes.size() && Size <= From.bytes.size() - Offset;
  }

  bool ownDimensions(GL_SYMBOL &Symbol, uint64_t Offset) {
    const uint64_t Size = Symbol.numDimensions * sizeof(uint32_t);
    if (!Offset)
      return !Symbol.numDimensions;
    if (!contains(Offset, Size) || !take(Size)) {
      Symbol.numDimensions = 0;
      return false;
    }
    Symbol.arrayDimensions = new uint32_t[Symbol.numDimensions];
    std::memcpy(Symbol.arrayDimensions, From.bytes.data() + Offset, Size);
    return true;
  }

  template <typename T> bool ownRecord(T *&Record, uint64_t Offset) {
    if (!Offset)
      return true;
    if (!contains(Offset, sizeof(T)))
      return false;
    Record = new T;
    std::memcpy(Record, From.bytes.data() + Offset, sizeof(T));
    return true;
  }

  /// Turns the offset of a stored record into the address of its copy.
  bool findRecord(GL_SYMBOL *&Symbol) {
    uint64_t Offset = getOffset(Symbol);
    Symbol = nullptr;
    if (!Offset)
      return true;
    uint64_t Index = (Offset - Records) / sizeof(GL_SYMBOL);
    if (Offset < Records || (Offset - Records) % sizeof(GL_SYMBOL) || Index >= NumSymbols)
      return false;
    uint32_t Kind = 0;
    for (; Index >= Table.count[Kind]; ++Kind)
      Index -= Table.count[Kind];
    Symbol = &Table.records[Kind][Index];
    return true;
  }

  const Container &From;
  StageSymbolTable &Table;
  uint64_t Records;
  uint32_t NumSymbols;
  uint64_t Unread = From.bytes.size();
};

} // namespace

bool readSymbols(const Container &From, const ContainerSection &Section, SymbolCounts Counts,
                 StageSymbolTable &Table) {
  Table = {};
  uint32_t Stored[NumSymbolKinds];
  uint64_t Room = From.bytes.size() - Section.offset;
  if (Room < getCountsSize(Counts))
    return false;
  std::memcpy(Stored, From.bytes.data() + Section.offset, sizeof(Stored));
  Room = (Room - getCountsSize(Counts)) / StoredSize;
  uint64_t NumSymbols = 0;
  for (uint32_t Count : Stored)
    NumSymbols += Count;
  if (NumSymbols > Room || NumSymbols != Section.count || Section.length != sizeof(GL_SYMBOL))
    return false;

  for (uint32_t Kind = 0; Kind != NumSymbolKinds; ++Kind) {
    Table.capacity[Kind] = getSymbolCapacity(Kind, Stored[Kind], /*HasNamedConstants=*/false);
    Table.count[Kind] = Stored[Kind];
    Table.records[Kind] = allocateSymbols(Table.capacity[Kind]);
  }
  if (SymbolReader(From, Table, Section.offset + getCountsSize(Counts), NumSymbols).read())
    return true;
  freeStageSymbolTables(Table);
  return false;
}

} // namespace zcc
