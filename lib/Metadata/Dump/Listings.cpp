//===- Listings.cpp - Instructions for those who look for a fault ---------===//

#include "Metadata/Dump/Listings.h"
#include "Assembly/Disassembler/Listing.h"
#include "Foundation/Architecture.h"
#include "Metadata/Dump/DumpRequests.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Statistics/ShaderStatistics.h"
#include "ShaderObject/Records.h"
#include "llvm/Support/Format.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

std::string makeDumpBanner(const Twine &Title, const Twine &Name) {
  return ("============ " + Title + " " + Name + " ============\n").str();
}

void writeDisassemblyListing(raw_ostream &OS, StringRef Code, uint32_t Architecture) {
  // The caller must have made sure of the architecture, as builds without assertions don't test
  // it.
  assert(Architecture < NumArchitectures && "Unknown architecture");
  // Drivers put code anywhere.
  std::vector<uint64_t> Words(Code.size() / sizeof(uint64_t));
  if (!Words.empty())
    std::memcpy(Words.data(), Code.data(), Words.size() * sizeof(uint64_t));
  printISAListing(OS, Architecture, Words, DumpColumns);
}

uint32_t dumpDisassemblyListing(const DumpRequest &Request, StringRef Code) {
  if (!Request.textCallback && !Request.wideTextCallback)
    return MetadataResult::Reported;
  // Only a null pointer counts as a missing shader. Code that is there but empty gives a listing
  // without instructions.
  if (!Code.data()) {
    Request.print("No shader, compilation failed?\n");
    return MetadataResult::NoMemory;
  }
  std::string Text;
  raw_string_ostream OS(Text);
  writeDisassemblyListing(OS, Code, Request.architecture);
  // The wide callback is preferred when both are set, and the text is sent just once.
  if (!Request.wideTextCallback) {
    Request.print(OS.str());
    return MetadataResult::Success;
  }
  // Each character becomes one 32-bit element, and the 0 marks the end. str() returns a reference
  // to the same string both times, so the two iterators belong together.
  std::vector<uint32_t> Wide(OS.str().begin(), OS.str().end());
  Wide.push_back(0);
  Request.wideTextCallback(Request.handle, Wide.data());
  return MetadataResult::Success;
}

void writeShaderDumpRecords(raw_ostream &OS, StringRef Object) {
  static constexpr const char *Names[] = {"VS", "FS", "CS", "GS", "TCS", "TES"};
  MetadataContext Metadata(Object);
  const std::optional<ShaderObjectHeader> Header = Metadata.getObjectHeader();
  ZGPUShaderInfo Info;
  // Without a readable header and shader info there is no title, and nothing at all is written.
  if (!Header || MetadataResult::failed(Metadata.getRecord(SECT_SHADER_INFO, Info)))
    return;
  // The prefix is joined without a space, so a binning vertex shader is titled "BINNINGVS". A type
  // beyond the six names gets the general words.
  const std::string Title =
      std::string(Info.flags & ShaderSupportsBinning ? "BINNING" : "") +
      (Header->shaderType < std::size(Names) ? Names[Header->shaderType] : "Unknown shader type");

  ObjectSection Constants, Code;
  // The results of both getSection calls are left aside: a section that stays empty is simply
  // omitted from the output.
  Metadata.getSection(SECT_DEF_CONST_BUF_TAB, Constants);
  if (!Constants.empty()) {
    OS << "\n<dcb result=\"" << Title << "\">\n";
    for (uint32_t I = 0; I != Constants.size(); ++I) {
      const auto Row = Constants.get<std::array<uint32_t, 4>>(I);
      OS << format("0x%x 0x%x 0x%x 0x%x\n", Row[0], Row[1], Row[2], Row[3]);
    }
    OS << "</dcb>\n";
  }
  Metadata.getSection(SECT_SHADER_CODE, Code);
  if (Code.empty())
    return;
  OS << "\n<asm result=\"" << Title << "\">\n";
  // The architecture is taken from the object's own header here, not from a request.
  writeDisassemblyListing(OS, Code.bytes(), Header->architecture);
  OS << "</asm>\n\n<asmstats result=\"" << Title << "\">";
  ShaderStatistics Statistics;
  // The statistics are collected only for objects with code, since the return above has ended the
  // others.
  collectShaderStatistics(Metadata, &Statistics);
  printShaderStatisticsReport(Statistics, OS);
  OS << "</asmstats>\n";
}

} // namespace zcc
