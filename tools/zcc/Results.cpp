#include "Results.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Sources.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/FileOutputBuffer.h"
#include "llvm/Support/FileSystem.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// The summary
//===----------------------------------------------------------------------===//

/// Words of the record that describes the whole shader.
enum ShaderInfoWord : unsigned {
  PrivateBytes = 2,
  FullRegisters = 3,
  HalfRegisters = 4,
  ConstantComponents = 11,
  Waves = 14,
  WaveSize = 15, ///< in the lower half
  MaxWaves = 22
};
/// Words of the record of compute shaders.
enum ComputeWord : unsigned { SharedBytes = 7 };

/// A section with one record, read word by word. Words that aren't there are 0.
class Record {
public:
  Record(StringRef Object, SectionType Section)
      : Section(ShaderObjectReader(Object).getSection(Section)) {}
  uint32_t operator[](unsigned Word) const {
    if (!Section || Section->bytes.size() < 4 * (Word + 1))
      return 0;
    return support::endian::read32le(Section->bytes.data() + 4 * Word);
  }

private:
  std::optional<RawSection> Section;
};

static void printSummary(raw_ostream &OS, StringRef Object) {
  const Record Info(Object, SECT_SHADER_INFO), Compute(Object, SECT_COMPUTE_STAGE);
  const size_t Instructions =
      ShaderObjectReader(Object).getSection(SECT_SHADER_CODE)->bytes.size() / 8;
  OS << "\n// instructions  " << Instructions << "\n// registers     " << Info[FullRegisters]
     << " full, " << Info[HalfRegisters] << " half, of four components each\n";
  if (Info[MaxWaves]) // nobody counts them for a program that was written by hand
    OS << "// waves         " << Info[Waves] << " of " << Info[MaxWaves] << " at a time, with "
       << (Info[WaveSize] & 0xFFFF) << " fibers each\n";
  OS << "// local memory  " << Compute[SharedBytes] << " bytes shared, " << Info[PrivateBytes]
     << " bytes for each fiber\n// constants     " << Info[ConstantComponents] << " components\n";
}

bool printProgram(StringRef File, StringRef Object) {
  Expected<std::string> Listing = listShaderObject(Object);
  if (!Listing) {
    printError(File, 0, toString(Listing.takeError()));
    return false;
  }
  outs() << *Listing;
  printSummary(outs(), Object);
  return true;
}

//===----------------------------------------------------------------------===//
// Files
//===----------------------------------------------------------------------===//

/// Writes to a device or a pipe, which can't be replaced by a file.
static Error writeToStream(StringRef Object, StringRef Output) {
  std::error_code Problem;
  raw_fd_ostream OS(Output, Problem);
  if (!Problem) {
    OS << Object;
    OS.flush();
    Problem = OS.error();
    OS.clear_error(); // or its destructor would end the process
  }
  return errorCodeToError(Problem);
}

/// Writes a file that appears when it is whole.
static Error writeFile(StringRef Object, StringRef Output) {
  Expected<std::unique_ptr<FileOutputBuffer>> Buffer =
      FileOutputBuffer::create(Output, Object.size());
  if (!Buffer)
    return Buffer.takeError();
  copy(Object, (*Buffer)->getBufferStart());
  return (*Buffer)->commit();
}

bool writeResult(StringRef File, StringRef Object, StringRef Output) {
  std::string Source;
  if (Output.endswith(".asm")) {
    raw_string_ostream OS(Source);
    if (printShaderObjectAsAssembly(OS, ShaderObjectReader(Object))) {
      // The listing knows what is wrong with an object.
      Expected<std::string> Listing = listShaderObject(Object);
      printError(File, 0,
                 Listing ? "the object has no description of its shader"
                         : toString(Listing.takeError()));
      return false;
    }
    Object = OS.str();
  }

  sys::fs::file_status Status;
  const bool IsStream =
      Output == "-" || (!sys::fs::status(Output, Status) && sys::fs::is_other(Status));
  if (Error Problem = IsStream ? writeToStream(Object, Output) : writeFile(Object, Output)) {
    printError(Output, 0, "can't write it: " + toString(std::move(Problem)));
    return false;
  }
  return true;
}

} // namespace zgpu
