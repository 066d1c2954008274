/*
 * Turns the bytes of a shader object into what a user gets to see: a listing with the costs of the
 * program behind it, or a file. The summary copies records out of the object's sections, and what
 * a section lacks reads as zero. A result for a plain path goes to a temporary file that takes the
 * path over when it is whole; for a pipe, a device or standard output the bytes go to the stream
 * that is there. Writing and removal both ask findPlainFile, so links lead them to the same file.
 */
#include "Results.h"
#include "Assembly/Disassembler/ObjectListing.h"
#include "Metadata/Containers/StoredProgram.h"
#include "ShaderObject/Records.h"
#include "Sources.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Format.h"
#include <filesystem>
#include <optional>

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// The summary
//===----------------------------------------------------------------------===//

/// The record at Offset of a section. What isn't there is 0.
template <class Record>
static Record readRecord(StringRef Object, SectionType Type, size_t Offset = 0) {
  Record Result{};
  const std::optional<RawSection> Section = ShaderObjectReader(Object).getSection(Type);
  // The copy ends with the section, so fields behind its end stay 0: with a record of 16 bytes,
  // Offset 8 and a section of 20 bytes, 12 bytes are copied. The test also keeps the subtraction
  // from wrapping when Offset lies behind the end.
  if (Section && Section->bytes.size() > Offset)
    memcpy(&Result, Section->bytes.data() + Offset,
           std::min(sizeof(Record), Section->bytes.size() - Offset));
  return Result;
}

/// Of the kernel that takes most.
static uint32_t getSharedBytes(StringRef Object) {
  uint32_t Bytes = readRecord<ComputeStageRecord>(Object, SECT_COMPUTE_STAGE).localMemoryBytes;
  const auto Head = readRecord<KernelSectionHeader>(Object, SECT_KERNELS);
  size_t Offset = sizeof(Head);
  for (uint32_t I = 0; I != Head.numKernels; ++I) {
    const auto Kernel = readRecord<ZGPUObjKernelSymbol>(Object, SECT_KERNELS, Offset);
    // A symbol's length leads to the next one. Behind the end of the section a length reads as 0,
    // so this also ends the loop when numKernels promises more than there is.
    if (!Kernel.length)
      break;
    Bytes = std::max(Bytes, Kernel.localMemoryBytes);
    Offset += Kernel.length;
  }
  return Bytes;
}

std::vector<SummaryLine> summarize(StringRef Object) {
  const auto Info = readRecord<ZGPUShaderInfo>(Object, SECT_SHADER_INFO);
  const std::optional<RawSection> Code = ShaderObjectReader(Object).getSection(SECT_SHADER_CODE);
  // The count takes 8 bytes for an instruction, so 80 bytes of code give 10.
  std::vector<SummaryLine> Lines = {
      {"instructions", std::to_string(Code ? Code->bytes.size() / 8 : 0)},
      {"registers",
       (Twine(Info.fullRegs) + " full, " + Twine(Info.halfRegs) + " half, of four components each")
           .str()}};
  const unsigned Fibers = (Info.waveSize & 0xFFFF) * (Info.flags & ShaderRunsDoubleWaves ? 2 : 1);
  if (Info.chipMaxWaves) // nobody counts them for a program that was written by hand
    Lines.push_back({"waves", (Twine(Info.maxWaves) + " of " + Twine(Info.chipMaxWaves) +
                               " at a time, with " + Twine(Fibers) + " fibers each")
                                  .str()});
  Lines.push_back({"local memory", (Twine(getSharedBytes(Object)) + " bytes shared, " +
                                    Twine(Info.stackSize) + " bytes for each fiber")
                                       .str()});
  Lines.push_back({"constants", std::to_string(Info.constComponents) + " components"});
  return Lines;
}

bool printProgram(StringRef File, StringRef Object) {
  // The listing is whole before the first byte is printed, so a damaged object brings a message
  // and no half of a program.
  Expected<std::string> Listing = listShaderObject(Object);
  if (!Listing) {
    printError(File, 0, toString(Listing.takeError()));
    return false;
  }
  outs() << *Listing;
  outs() << '\n';
  for (const SummaryLine &Line : summarize(Object))
    outs() << "// " << left_justify(Line.Label, 14) << Line.Text << '\n';
  return true;
}

bool finishOutput(StringRef Command) {
  outs().flush();
  if (!outs().has_error())
    return true;
  errs() << Command << ": can't write the output: " << outs().error().message() << '\n';
  outs().clear_error(); // or its destructor would end the process
  return false;
}

//===----------------------------------------------------------------------===//
// Files
//===----------------------------------------------------------------------===//

/// The plain file that Output means, behind all links. Nothing for what can't be replaced by a
/// file: devices, pipes, and what a process has open.
static std::optional<std::string> findPlainFile(StringRef Output) {
  namespace fs = std::filesystem;
  fs::path Path = Output.str();
  std::error_code Problem;
  constexpr unsigned MaxLinks = 40;
  // Each round follows one link, and the limit ends a circle of links. Links below /proc/ stand
  // for what a process has open, and /dev/stdout leads there on Linux.
  for (unsigned I = 0; I != MaxLinks && !StringRef(Path.string()).startswith("/proc/"); ++I) {
    const fs::file_status Status = fs::symlink_status(Path, Problem);
    if (fs::is_symlink(Status)) {
      const fs::path Target = fs::read_symlink(Path, Problem);
      // A relative target counts from the link's own directory: out/a with the target b gives
      // out/b.
      Path = Target.is_absolute() ? Target : Path.parent_path() / Target;
      continue;
    }
    // A path where nothing stands yet is plain, too.
    if (fs::is_regular_file(Status) || !fs::exists(Status))
      return Path.string();
    break;
  }
  return std::nullopt;
}

/// Writes everything, or says what is in the way.
static Error writeAll(raw_fd_ostream &OS, StringRef Object) {
  OS << Object;
  OS.flush();
  const std::error_code Problem = OS.error();
  OS.clear_error(); // or its destructor would end the process
  return errorCodeToError(Problem);
}

static Error writeToStream(StringRef Object, StringRef Output) {
  std::error_code Problem;
  raw_fd_ostream OS(Output == "/dev/stdout" ? "-" : Output, Problem, sys::fs::CD_OpenExisting,
                    sys::fs::FA_Write, sys::fs::OF_Append);
  return Problem ? errorCodeToError(Problem) : writeAll(OS, Object);
}

/// Writes a file that appears when it is whole.
static Error writeFile(StringRef Object, const std::string &File) {
  sys::fs::file_status Former;
  const bool Exists = !sys::fs::status(File, Former);
  Expected<sys::fs::TempFile> Temporary = sys::fs::TempFile::create(File + ".%%%%%%.tmp");
  if (!Temporary)
    return Temporary.takeError();
  // Temporary owns the descriptor and closes it in keep or discard, one of which has to be called
  // on every path from here.
  raw_fd_ostream OS(Temporary->FD, /*shouldClose=*/false);
  if (Error Problem = writeAll(OS, Object))
    return joinErrors(std::move(Problem), Temporary->discard());
  // The new file takes the place of the former one, whose permissions would otherwise be lost.
  if (Exists)
    sys::fs::setPermissions(Temporary->FD, Former.permissions());
  return Temporary->keep(File);
}

void removeResult(StringRef Output) {
  if (std::optional<std::string> File = findPlainFile(Output))
    sys::fs::remove(*File);
}

bool writeResult(StringRef File, StringRef Object, StringRef Output) {
  // Object refers to this string once it holds the source, so it has to live until the write is
  // over.
  std::string Source;
  if (Output.endswith(".asm")) {
    if (zcc::readProgram(Object)) {
      printError(File, 0, "assembly source has one stage, and this program has several");
      return false;
    }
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

  // findPlainFile would take "-" for the name of a file.
  const std::optional<std::string> Plain = Output == "-" ? std::nullopt : findPlainFile(Output);
  if (Error Problem = Plain ? writeFile(Object, *Plain) : writeToStream(Object, Output)) {
    printError(Output, 0, "can't write it: " + toString(std::move(Problem)));
    return false;
  }
  return true;
}

} // namespace zgpu
