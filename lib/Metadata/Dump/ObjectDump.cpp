//===- ObjectDump.cpp - A finished shader as text -------------------------===//

#include "Metadata/Dump/ObjectDump.h"
#include "Foundation/StageRecords.h"
#include "Metadata/Dump/Listings.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Statistics/ExternalStatistics.h"
#include "Metadata/Statistics/ShaderStatistics.h"
#include "Request/CompilerContext.h"
#include "ShaderObject/Records.h"
#include "Symbols/SymbolListing.h"
#include "llvm/Support/Format.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

namespace {

/// Bits of the option ShaderDumpFlags.
enum : uint32_t {
  // Two bits, 0x800 and 0x8. The tests use &, so either bit alone is enough to bring the constants
  // and the code.
  DumpCode = 0x808,
  // Shares the bit 0x800 with DumpCode. Flags of 0x800 bring both code and symbols, 0x4000 brings
  // the symbols alone and 0x8 the code alone.
  DumpSymbols = 0x4800,
  DumpStatistics = 1 << 16,
  DumpShortStatistics = 1 << 17,
  DumpChecksums = 1 << 18,
  // Comes to 0x70808. The symbols are read from a table that lies beside the object, so 0x4000
  // alone must not start a dump of the object.
  DumpAnyOfObject = DumpCode | DumpStatistics | DumpShortStatistics | DumpChecksums
};

// Writes the parts of one object into one stream. It keeps references to the object and the
// stream, so both must outlive it; sendDump uses it as a temporary for a single call of print.
class ObjectDump {
public:
  ObjectDump(MetadataContext &Object, std::string Name, raw_ostream &OS)
      : Object(Object), Name(std::move(Name)), OS(OS) {}

  void print(uint32_t Flags);

private:
  void printConstants();
  void printChecksums(const StageSummary &Info);
  void printCode();
  void printLocality();
  void printStatistics(const ShaderStatistics &Statistics);
  void printShortStatistics(const ShaderStatistics &Statistics);

  void printHeading(StringRef Title) { OS << makeDumpBanner(Title, Name); }
  // The result of the lookup is dropped, so callers have to test empty() before they read a row.
  ObjectSection getSection(uint32_t Type) {
    ObjectSection Section;
    Object.getSection(Type, Section);
    return Section;
  }

  MetadataContext &Object;
  const std::string Name;
  raw_ostream &OS;
};

} // namespace

static std::string getName(MetadataContext &Object, uint32_t Stage) {
  // The stage's number is the index, so the order is tied to the driver's numbering. Stage 4 gives
  // "FS", or "BINNING FS" when the object has the flag; 9 and above give the text for unknown
  // types, behind the same prefix.
  static constexpr const char *Names[] = {"VS", "TCS", "TES", "GS", "FS", "CS", "AS", "MS", "MFS"};
  ZGPUShaderInfo Info;
  Object.getRecord(SECT_SHADER_INFO, Info);
  return std::string(Info.flags & ShaderSupportsBinning ? "BINNING " : "") +
         (Stage < std::size(Names) ? Names[Stage] : "Unknown shader type");
}

void ObjectDump::printConstants() {
  const ObjectSection Rows = getSection(SECT_DEF_CONST_BUF_TAB);
  if (Rows.empty())
    return;
  OS << "============ DCB ============\n";
  for (uint32_t I = 0; I != Rows.size(); ++I) {
    // A row is four words, so row 2 starts 32 bytes into the section.
    const auto Row = Rows.get<std::array<uint32_t, 4>>(I);
    OS << format("0x%x 0x%x 0x%x 0x%x\n", Row[0], Row[1], Row[2], Row[3]);
  }
  OS << '\n';
}

void ObjectDump::printChecksums(const StageSummary &Info) {
  printHeading("CRC");
  OS << format("\nShader Source CRC: 0x%08x \n", Info.sourceChecksum)
     << format("HW     Code   CRC: 0x%08x \n\n\n", Info.codeChecksum);
}

void ObjectDump::printCode() {
  OS << '\n';
  printHeading("HW");
  OS << '\n';
  const ObjectSection Code = getSection(SECT_SHADER_CODE);
  const std::optional<ShaderObjectHeader> Header = Object.getObjectHeader();
  // The header is needed as well as the code, since the listing can't be written without an
  // architecture. The heading is out by now, so the reader sees which shader has no code.
  if (Code.empty() || !Header) {
    OS << "No shader, compilation failed?\n";
    return;
  }
  writeDisassemblyListing(OS, Code.bytes(), Header->architecture);
}

/// How the shader's memory accesses lie to each other. Only shaders where that was looked at have
/// it.
void ObjectDump::printLocality() {
  // The position of a label is the position of its count in the section, so a new label has to go
  // where the section has its number.
  static constexpr const char *Labels[] = {"NumPointPatternRegion",
                                           "NumPointInLoopPatternRegion",
                                           "NumRowPatternRegion",
                                           "NumRowInLoopPatternRegion",
                                           "NumRowMajorRectPatternRegion",
                                           "NumColumnPatternRegion",
                                           "NumColumnInLoopPatternRegion",
                                           "NumColumnMajorRectPatternRegion",
                                           "NumMultiPointInLoopPatternRegion",
                                           "NumComplexPatternRegion",
                                           "NumGoodLocalityRegion",
                                           "NumBadLocalityRegion"};
  const ObjectSection Patterns = getSection(SECT_MEMORY_PATTERN_HINTS);
  if (Patterns.empty())
    return;
  OS << '\n';
  printHeading("Locality Info Stats");
  // The number of labels sets how much is read: 12 labels make 12 words, or 48 bytes. The width of
  // 32 below is the length of the longest label, which keeps the equal signs in one column.
  const auto Counts = Patterns.get<std::array<uint32_t, std::size(Labels)>>();
  for (unsigned I = 0; I != Counts.size(); ++I)
    OS << left_justify(Labels[I], 32) << "= " << Counts[I] << '\n';
  // These rows of two words are reached only when the section with the counts is there, too.
  const ObjectSection Groups = getSection(SECT_LONG_SYNC_LOCALITY);
  for (uint32_t I = 0; I != Groups.size(); ++I) {
    const auto [MemoryObject, Locality] = Groups.get<std::array<uint32_t, 2>>(I);
    OS << "Long Sync Group:" << I << ",MemObj:" << MemoryObject << ",Locality:" << Locality
       << "\n ";
  }
  OS << '\n';
}

void ObjectDump::printStatistics(const ShaderStatistics &Statistics) {
  OS << '\n';
  printHeading("Detailed Shader Stats");
  printShaderStatisticsReport(Statistics, OS);
  OS << '\n';
}

// Takes the detour through a table: a header and one row are written as CSV, read back as
// ExternalStatistics and printed from there. When the text can't be read back, the heading stands
// alone.
void ObjectDump::printShortStatistics(const ShaderStatistics &Statistics) {
  std::string Text;
  raw_string_ostream Table(Text);
  writeShaderStatsCsvHeader(Table, 1);
  writeShaderStatsCsvRow(Statistics, Table, "N / A", 1);
  OS << '\n';
  printHeading("Shader Stats");
  if (std::optional<ExternalStatistics> Figures = ExternalStatistics::read(Table.str()))
    Figures->printReport(OS);
}

void ObjectDump::print(uint32_t Flags) {
  // The constants come before the check of the stage's record, so they are printed even for an
  // object where that record can't be read.
  if (Flags & DumpCode)
    printConstants();
  StageSummary Info;
  // Without this record the dump ends here, with neither code nor statistics.
  if (MetadataResult::failed(Object.getRecord(SECT_STAGE_META_INFO, Info))) {
    OS << "Unable to read object header, compilation failed?\n";
    return;
  }
  if (Flags & DumpChecksums)
    printChecksums(Info);
  if (Flags & DumpCode)
    printCode();
  // No flag of its own: any bit of DumpAnyOfObject brings this part, provided the object has the
  // section.
  printLocality();
  ShaderStatistics Statistics;
  collectShaderStatistics(Object, &Statistics);
  if (Flags & DumpStatistics)
    printStatistics(Statistics);
  if (Flags & DumpShortStatistics)
    printShortStatistics(Statistics);
}

void dumpStageSymbols(const StageSymbolTable &Symbols, const CompileData &Data) {
  std::string Text;
  dumpGlslSymbols(Symbols, [&](StringRef Line) { Text += (Line + "\n").str(); });
  Data.context->print(Text);
}

// Gathers the whole dump first and hands it to the driver in one call, so that the parts of one
// shader stay together.
static void sendDump(MetadataContext &Object, std::string Name, const CompileData &Data) {
  std::string Text;
  raw_string_ostream OS(Text);
  ObjectDump(Object, std::move(Name), OS).print(Data.ShaderDumpFlags);
  Data.context->print(OS.str());
}

void dumpStageObject(uint32_t Stage, StringRef Bytes, const StageSymbolTable &Symbols,
                     const CompileData &Data) {
  // The two tests are independent. With 0x800 set the driver gets two texts, first the object's
  // and then the symbols.
  if (Data.ShaderDumpFlags & DumpAnyOfObject) {
    MetadataContext Object(Bytes);
    sendDump(Object, getName(Object, Stage), Data);
  }
  if (Data.ShaderDumpFlags & DumpSymbols)
    dumpStageSymbols(Symbols, Data);
}

void dumpShaderCode(StringRef Name, uint32_t Number, StringRef Bytes, const CompileData &Data) {
  MetadataContext Object(Bytes);
  ObjectSection Code;
  // This complaint does not depend on the flags; the dump after it does.
  if (MetadataResult::failed(Object.getSection(SECT_SHADER_CODE, Code)) || Code.empty())
    return Data.context->print("Unable to load shader code");
  if (Data.ShaderDumpFlags & DumpAnyOfObject)
    sendDump(Object, (Name + " (" + Twine(Number) + ")").str(), Data);
}

} // namespace zcc
