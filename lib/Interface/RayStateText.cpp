//===- RayStateText.cpp - What a dispatch of rays works with, as text -----===//
//
// A driver that has caught a dispatch hands over its state, and gets a description for people and
// scripts:
//
//   {
//     "DispatchRaysIndex": 7,
//     "Constants": [
//       {0x00000001, 0x00000000, 0x00000000, 0x00000000}
//     ],
//     "StateObjects": [ ...
//
// The form is that of the scripts that read it, which isn't quite JSON: numbers are also
// hexadecimal, and commas stand where they expect them.
//
//===----------------------------------------------------------------------===//

#include "Interface/Interface.h"
#include "Request/InputStructures.h"
#include "Request/StructuredOptions.h"
#include "llvm/Support/Format.h"
#include <cstring>
#include <map>

using namespace llvm;
using namespace zcc;

//===----------------------------------------------------------------------===//
// Values
//===----------------------------------------------------------------------===//

namespace {

/// Kinds of buffers whose content is described.
namespace BufferKind {
enum : uint32_t {
  BindlessBase = 2,
  PipelineState = 47,
  DispatchState = 48,
  MailboxState = 49,
  ShaderTables = 51
};
}

std::string toHex(uint64_t Value) { return "0x" + utohexstr(Value, /*LowerCase=*/true); }
// Decimal below 1000000 and hexadecimal from there on: 999999 stays as it is, 1000000 gives
// 0xf4240.
std::string toNumber(uint32_t Value) {
  return Value < 1000000 ? std::to_string(Value) : toHex(Value);
}
std::string toWord(uint32_t Value) {
  std::string Text;
  raw_string_ostream(Text) << format("0x%08x", Value);
  return Text;
}

/// Characters that would need an escape become blanks.
template <typename Characters> std::string quote(const Characters &Text) {
  std::string Quoted = "\"";
  // Widening to 32 bits lets bytes and wide characters share one test. A byte above 0x7f lies
  // beyond '~' whether char is signed or not, and becomes a blank. Each element gives one
  // character, so a"b is quoted as "a b".
  for (const uint32_t C : Text)
    Quoted += C >= ' ' && C <= '~' && C != '"' && C != '\\' ? char(C) : ' ';
  return Quoted + '"';
}

std::string member(StringRef Key, const Twine &Value) {
  return ("\"" + Key + "\": " + Value).str();
}

/// The members of an object on one line. Words that are 0 and optional are left out.
struct WordMember {
  const char *Key;
  uint32_t Word;
  bool IsOptional = false;
};
// The separator depends on whether Text has something already, so a member that is left out leaves
// no stray comma. AddrLo 16, an optional AddrHi 0 and SizeLo 32 give "AddrLo": 0x00000010,
// "SizeLo": 0x00000020.
std::string joinWords(ArrayRef<WordMember> Members) {
  std::string Text;
  for (const WordMember &M : Members)
    if (M.Word || !M.IsOptional)
      Text += (Text.empty() ? "" : ", ") + member(M.Key, toWord(M.Word));
  return Text;
}

//===----------------------------------------------------------------------===//
// The document
//===----------------------------------------------------------------------===//

class RayStateWriter {
public:
  // Good for one write(): Text, Collected and Substates are added to and not cleared.
  explicit RayStateWriter(CompileData &Data) : Data(Data), OS(Text) {}

  /// Empty when the request can't be read.
  std::string write();

private:
  raw_ostream &line(unsigned Indent) { return OS.indent(Indent); }

  void writeAllocations(const DispatchAllocations &Allocations);
  void writeConstants(ArrayRef<uint32_t> Words);
  void writeBuffer(uint32_t Type, ArrayRef<uint32_t> Words);
  void writeShaderTables(ArrayRef<uint32_t> Words);

  void collectObjects(const StateObjectList &List);
  void writeSubstates();
  template <typename Record> void writeNames(const Record &R, unsigned Indent);
  void writeTree(const StateObjectTree &Tree, uint32_t Index, bool IsLast);
  void writeObject(const StateObject &Object);
  void writeShader(const StateObjectShader &Shader, bool IsLast);
  void writeExport(const StateObject &Object, const StateObjectExport &Export, bool IsLast);
  void writeOwner(const StateObject &Object, uint32_t Substate, const Twine &Prefix);

  // A shader and the object that lists it. The pointers lead into what write() has read, so they
  // are of no use after it.
  struct Substate {
    const StateObjectShader *Shader;
    const StateObject *Owner;
  };
  CompileData &Data;
  std::vector<uint32_t> Collected; ///< the top-level object, and behind it those that it needs
  // Keyed by base substate. The map's order makes the output ascending, and its last key shows
  // writeSubstates where to leave out the comma.
  std::map<uint32_t, Substate> Substates;
  // Must stay ahead of OS, which writes into it: members are made in this order and destroyed in
  // reverse.
  std::string Text;
  raw_string_ostream OS;
};

} // namespace

std::string RayStateWriter::write() {
  DispatchInfo Info;
  DispatchAllocations Allocations;
  BufferListRecord Buffers;
  StateObjectList Objects;
  bool HasNoInfo = false, HasNoAllocations = false;
  // Joined with | and not ||, so all four are read, and a failure of any one leaves the
  // description empty.
  if (Result::failed(Data.getDumpDispatchInfo(Info, &HasNoInfo) |
                     Data.getDumpDispatchAllocations(Allocations, &HasNoAllocations) |
                     Data.getDefaultHardwareBufferList(Buffers) |
                     Data.getDumpDispatchStateObjectList(Objects)))
    return "";

  OS << "{\n";
  if (!HasNoInfo) {
    line(2) << member("DispatchRaysIndex", toNumber(Info.uDispatchRaysIndex)) << ",\n";
    line(2) << member("DispatchFlags", toNumber(Info.uDispatchFlags)) << ",\n";
    line(2) << member("TopLevelPipelineCRC", toNumber(Info.uTopLevelPipelineCRC)) << ",\n";
  }
  if (!HasNoAllocations)
    writeAllocations(Allocations);
  if (const CSizedBuf *Constants = Data.DumpDispatchConstantData; Constants && Constants->data) {
    // The size is in bytes. An incomplete word at the end is dropped: 18 bytes give 4 words.
    const ArrayRef<uint32_t> Words(static_cast<const uint32_t *>(Constants->data),
                                   Constants->size / sizeof(uint32_t));
    writeConstants(Words);
    // Offsets and sizes count words. The size is compared with what is left behind the offset,
    // since a sum of the two could wrap. Of 100 words, a buffer at 96 may have 4; one with 5 is
    // skipped silently.
    for (const HardwareBufferRecord &Buffer : Buffers.buffers)
      if (Buffer.bufferOffset <= Words.size() &&
          Buffer.bufferSize <= Words.size() - Buffer.bufferOffset)
        writeBuffer(Buffer.bufferType, Words.slice(Buffer.bufferOffset, Buffer.bufferSize));
  }

  const ArrayRef<StateObjectTree> Trees = Objects.pStateObjects;
  if (!Trees.empty()) {
    // Has to run first, as it fills Collected and Substates for the writers below. If the
    // top-level index is outside the list, both stay empty and "StateObjects" has no entries.
    collectObjects(Objects);
    writeSubstates();
    line(2) << member("TopLevelIndex", toNumber(Objects.uTopLevelIndex)) << ",\n";
    line(2) << "\"StateObjects\": [\n";
    for (uint32_t Index : Collected)
      writeTree(Trees[Index], Index, Index == Collected.back());
    line(2) << "]\n";
  }
  OS << "}\n";
  return OS.str();
}

void RayStateWriter::writeAllocations(const DispatchAllocations &Allocations) {
  // The addresses come first in the record, then the sizes in the same order.
  const ArrayRef<StructureField> Fields =
      getBuiltinStructureDescription(StructureKind::PAVONA_RT_ALLOCATIONS).fields;
  const size_t Count = Fields.size() / 2;
  line(2) << "\"Allocations\": {\n";
  for (size_t I = 0; I != Count; ++I)
    for (const StructureField &Field : {Fields[I], Fields[Count + I]}) {
      // The zeros fill up a field of less than 8 bytes, which relies on a little-endian host. A
      // width above 8 would write past Value.
      uint64_t Value = 0;
      std::memcpy(&Value, reinterpret_cast<const char *>(&Allocations) + Field.member, Field.width);
      line(4) << member(Field.name, toHex(Value)) << ",\n";
    }
  line(2) << "},\n";
}

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

void RayStateWriter::writeConstants(ArrayRef<uint32_t> Words) {
  line(2) << "\"Constants\": [\n";
  // One to three words at the end aren't printed, so a row is the last when fewer than 8 words are
  // left: 10 words give a row with a comma, then at 6 one without, and 2 are dropped. Words is
  // this method's own view; write() still slices the whole one.
  for (; Words.size() >= 4; Words = Words.drop_front(4))
    line(4) << '{' << toWord(Words[0]) << ", " << toWord(Words[1]) << ", " << toWord(Words[2])
            << ", " << toWord(Words[3]) << (Words.size() < 8 ? "}\n" : "},\n");
  line(2) << "],\n";
}

void RayStateWriter::writeBuffer(uint32_t Type, ArrayRef<uint32_t> Words) {
  // Matches words with names by position. A buffer with fewer words than names prints nothing.
  auto writeNumbers = [&](StringRef Key, std::initializer_list<const char *> Names) {
    if (Words.size() < Names.size())
      return;
    line(2) << '"' << Key << "\": {";
    for (size_t I = 0; I != Names.size(); ++I)
      OS << (I ? "," : "") << member(Names.begin()[I], toNumber(Words[I]));
    OS << "},\n";
  };
  // Checks no length. The callers index Words while they build the list, so they have to check
  // before the call.
  auto writeWords = [&](StringRef Key, ArrayRef<WordMember> Members) {
    line(2) << '"' << Key << "\": {" << joinWords(Members) << "},\n";
  };
  constexpr size_t BindlessWords = 16, MailboxWords = 4, TableWords = 24;
  switch (Type) {
  case BufferKind::BindlessBase:
    if (Words.size() >= BindlessWords)
      writeWords("BindlessBase", {{"Base0Low", Words[0]},
                                  {"Base0High", Words[1], true},
                                  {"Base1Low", Words[2]},
                                  {"Base1High", Words[3], true}});
    return;
  case BufferKind::PipelineState:
    return writeNumbers("PipelineState",
                        {"NumSubstates", "NumMailBoxes", "MailBoxSize", "RayStackSize"});
  case BufferKind::DispatchState:
    return writeNumbers("DispatchState",
                        {"TotalRayCount", "DispatchWidth", "DispatchHeight", "DispatchDepth"});
  case BufferKind::MailboxState:
    if (Words.size() >= MailboxWords)
      writeWords("MailboxState", {{"MailboxCountsLow", Words[0]},
                                  {"MailboxCountsHigh", Words[1], true},
                                  {"MailboxBufferLow", Words[2]},
                                  {"MailboxBufferHigh", Words[3], true}});
    return;
  case BufferKind::ShaderTables:
    if (Words.size() >= TableWords)
      writeShaderTables(Words);
    return;
  }
}

void RayStateWriter::writeShaderTables(ArrayRef<uint32_t> Words) {
  // Raygen takes four words and has no stride. Six words follow for each other table: Miss at 4,
  // HitGroup at 10, Callable at 16. The last word read is 21.
  line(2) << "\"SBT\": {\n";
  line(4) << "\"Raygen\": {"
          << joinWords({{"AddrLo", Words[0]},
                        {"AddrHi", Words[1], true},
                        {"SizeLo", Words[2]},
                        {"SizeHi", Words[3], true}})
          << "},\n";
  // Size and stride are the pairs at 2 and 4 behind a table's address. Normally the stride is at 2
  // and the size at 4; the option exchanges them. The keys in the output stay the same.
  const size_t Stride = Data.SwapShaderTableSizeAndStride ? 4 : 2, Size = 6 - Stride;
  for (const char *Table : {"Miss", "HitGroup", "Callable"}) {
    Words = Words.drop_front(StringRef(Table) == "Miss" ? 4 : 6);
    line(4) << '"' << Table << "\": {"
            << joinWords({{"AddrLo", Words[0]},
                          {"AddrHi", Words[1], true},
                          {"SizeLo", Words[Size]},
                          {"SizeHi", Words[Size + 1], true},
                          {"StrideLo", Words[Stride]},
                          {"StrideHi", Words[Stride + 1], true}})
            << (StringRef(Table) == "Callable" ? "}\n" : "},\n");
  }
  line(2) << "},\n";
}

//===----------------------------------------------------------------------===//
// State objects
//===----------------------------------------------------------------------===//

void RayStateWriter::collectObjects(const StateObjectList &List) {
  const ArrayRef<StateObjectTree> Trees = List.pStateObjects;
  // Keeps a shared parent from being listed twice, and objects that are each other's parents from
  // going round for ever.
  std::vector<bool> IsCollected(Trees.size());
  // An index outside the list is passed over, the top-level one included. writeTree still prints
  // the number of such a parent.
  auto collect = [&](uint32_t Index) {
    if (Index >= Trees.size() || IsCollected[Index])
      return;
    IsCollected[Index] = true;
    Collected.push_back(Index);
  };
  collect(List.uTopLevelIndex);
  // Breadth-first, with the vector as its own queue. Its size is read again each round because
  // collect() appends, which would also invalidate an iterator. If object 2 has the parents 0 and
  // 1, and 0 has the parent 1, the order is 2, 0, 1.
  for (size_t I = 0; I != Collected.size(); ++I) {
    const StateObjectTree &Tree = Trees[Collected[I]];
    for (uint32_t Parent : Tree.puParents)
      collect(Parent);
    // When several shaders have the same base substate, try_emplace keeps the first, so the object
    // collected earliest counts as the owner.
    if (const StateObject *Object = Tree.pStateObject)
      for (const StateObjectShader &Shader : Object->pShaders)
        Substates.try_emplace(Shader.uBaseSubstate, Substate{&Shader, Object});
  }
}

void RayStateWriter::writeSubstates() {
  if (Substates.empty())
    return;
  line(2) << "\"substateArray\": [\n";
  for (const auto &[Id, S] : Substates) {
    line(4) << '{' << member("Id", toNumber(Id));
    if (S.Owner->uPipelineCRC)
      OS << ',' << member("PipelineCRC", toNumber(S.Owner->uPipelineCRC));
    OS << ',' << member("CRC", toHex(S.Shader->uShaderCRC));
    if (S.Shader->pName)
      OS << ',' << member("Name", quote(StringRef(S.Shader->pName)));
    if (!S.Shader->pWideName.empty())
      OS << ',' << member("WideName", quote(S.Shader->pWideName));
    OS << (Id == Substates.rbegin()->first ? "}\n" : "},\n");
  }
  line(2) << "],\n";
}

// Serves objects, shaders and exports. Both lines end in a comma, so the caller has to write
// another member behind them.
template <typename Record> void RayStateWriter::writeNames(const Record &R, unsigned Indent) {
  if (R.pName)
    line(Indent) << member("Name", quote(StringRef(R.pName))) << ",\n";
  if (!R.pWideName.empty())
    line(Indent) << member("WideName", quote(R.pWideName)) << ",\n";
}

void RayStateWriter::writeTree(const StateObjectTree &Tree, uint32_t Index, bool IsLast) {
  line(4) << "{\n";
  if (Tree.pStateObject)
    writeObject(*Tree.pStateObject);
  // The index in the driver's list, not the position in the output. "Parents" uses the same
  // numbers.
  line(6) << member("Idx", toNumber(Index)) << ",\n";
  const ArrayRef<uint32_t> Parents = Tree.puParents;
  line(6) << member("NumParents", toNumber(Parents.size())) << (Parents.empty() ? "\n" : ",\n");
  if (!Parents.empty()) {
    line(6) << "\"Parents\": [\n";
    // The address tells which is last. If a parent were listed twice, comparing values would drop
    // a comma too early.
    for (const uint32_t &Parent : Parents)
      line(8) << member("Idx", toNumber(Parent)) << (&Parent == &Parents.back() ? "\n" : ",\n");
    line(6) << "]\n";
  }
  line(4) << (IsLast ? "}\n" : "},\n");
}

void RayStateWriter::writeObject(const StateObject &Object) {
  const ArrayRef<StateObjectShader> Shaders = Object.pShaders;
  const ArrayRef<StateObjectExport> Exports = Object.pExports;
  line(6) << "\"StateObject\": {\n";
  if (Object.pHandle)
    line(8) << member("Handle", toHex(Object.pHandle)) << ",\n";
  writeNames(Object, 8);
  // Hexadecimal whatever its size, while writeSubstates and writeOwner use toNumber(): a CRC of
  // 255 is 0xff here and 255 there.
  line(8) << member("PipelineCRC", toHex(Object.uPipelineCRC)) << ",\n";
  line(8) << member("NumShaders", toNumber(Shaders.size()))
          << (Shaders.empty() && Exports.empty() ? "\n" : ",\n");
  if (!Shaders.empty()) {
    line(8) << "\"Shaders\": [\n";
    for (const StateObjectShader &Shader : Shaders)
      writeShader(Shader, &Shader == &Shaders.back());
    line(8) << "],\n";
  }
  line(8) << member("NumExports", toNumber(Exports.size())) << (Exports.empty() ? "\n" : ",\n");
  if (!Exports.empty()) {
    line(8) << "\"Exports\": [\n";
    for (const StateObjectExport &Export : Exports)
      writeExport(Object, Export, &Export == &Exports.back());
    line(8) << "]\n";
  }
  line(6) << "},\n";
}

void RayStateWriter::writeShader(const StateObjectShader &Shader, bool IsLast) {
  line(10) << "{\n";
  writeNames(Shader, 12);
  // The count decides, so a base of 0 is printed too when it has substates.
  if (Shader.uSubstateCount) {
    line(12) << member("BaseSubstate", toNumber(Shader.uBaseSubstate)) << ",\n";
    line(12) << member("SubstateCount", toNumber(Shader.uSubstateCount)) << ",\n";
  }
  if (Shader.uShaderCRC)
    line(12) << member("ShaderCRC", toHex(Shader.uShaderCRC)) << ",\n";
  // Comes last and is never left out, so the optional members above can all end in a comma.
  line(12) << member("ExportType", toNumber(Shader.uExportType)) << '\n';
  line(10) << (IsLast ? "}\n" : "},\n");
}

void RayStateWriter::writeExport(const StateObject &Object, const StateObjectExport &Export,
                                 bool IsLast) {
  line(10) << "{\n";
  writeNames(Export, 12);
  // Prefix begins the key that writeOwner may add: "Base" becomes "BaseParent" or
  // "BasePipelineCRC". A substate of 0 gets neither line.
  const struct {
    const char *Key, *Prefix;
    uint32_t Substate;
  } Parts[] = {{"BaseSubstate", "Base", Export.uBaseSubstate},
               {"AnyHit", "AnyHit", Export.uAnyHitSubstate},
               {"IntersectionSubstate", "Intersection", Export.uIntersectionSubstate}};
  for (const auto &Part : Parts)
    if (Part.Substate) {
      line(12) << member(Part.Key, toNumber(Part.Substate)) << ",\n";
      writeOwner(Object, Part.Substate, Part.Prefix);
    }
  line(12) << member("ExportType", toNumber(Export.uExportType)) << '\n';
  line(10) << (IsLast ? "}\n" : "},\n");
}

/// Says where a substate comes from, if it isn't the object's own.
void RayStateWriter::writeOwner(const StateObject &Object, uint32_t Substate, const Twine &Prefix) {
  // A substate that isn't the base of any collected shader is "missing", one of another object
  // gets that object's CRC, and the object's own adds no line. Owners are compared by address, so
  // the records must not be copied between collectObjects and here.
  const auto Found = Substates.find(Substate);
  if (Found == Substates.end())
    line(12) << member((Prefix + "Parent").str(), "\"missing\"") << ",\n";
  else if (Found->second.Owner != &Object)
    line(12) << member((Prefix + "PipelineCRC").str(), toNumber(Found->second.Owner->uPipelineCRC))
             << ",\n";
}

void zcc::printRayState(CompileData &Data) {
  if (!Data.context->DebugStringCallback)
    return;
  // The text stays in the request's data after the message. When it is empty, a record couldn't be
  // read, and no message is sent.
  Data.rayStateText = RayStateWriter(Data).write();
  if (!Data.rayStateText.empty())
    Data.context->print(Data.rayStateText);
}
