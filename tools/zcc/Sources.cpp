#include "Sources.h"
#include "Analysis/AccessPatterns/MemoryAccessPatternAnalysis.h"
#include "Assembly/Assembler/Assembler.h"
#include "Backend/CodeGen/ModuleCheck.h"
#include "Findings.h"
#include "Foundation/Architecture.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/KeptWork.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/ModuleReader.h"
#include "Foundation/Recovery.h"
#include "Foundation/Verifier.h"
#include "Metadata/Containers/StoredProgram.h"
#include "Optimizer/Generic/PassRunner.h"
#include "ShaderObject/Records.h"
#include "zcc/LoadLLC.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Bitcode/BitcodeReader.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/SourceMgr.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

void printError(StringRef File, unsigned Line, const Twine &Text) {
  errs() << File;
  if (Line)
    errs() << ':' << Line;
  errs() << ": error: " << Text << '\n';
}

bool isMistakeInShader(StringRef Message) {
  // In SPIR-V, the instruction that has met the limit stands in front.
  if (Message.contains(" can't be compiled: The shader is too large"))
    return true;
  static constexpr StringLiteral Mistakes[] = {"the ",
                                               "No exit point found",
                                               "The shader is too large",
                                               "Integers of more than",
                                               "ran out of registers",
                                               "A function calls itself",
                                               "no main() function!",
                                               "Has recursive call chain!",
                                               "Call to undefined function!",
                                               "arrays with too many elements",
                                               "too many members in uniforms",
                                               "UBO size exceeds",
                                               "Writting to a read-only",
                                               "Samplers in a parameter",
                                               "Error: array indexing",
                                               "clip cull planes",
                                               "Geometry is only",
                                               "Tessellation is only",
                                               "early_fragment_tests",
                                               "gl_LastFrag",
                                               "Invalid Index on TCS",
                                               "<INLINE_ASSEMBLY>:",
                                               "Inline assembly has statements",
                                               "Bad $ operand number",
                                               "Badly formed .s<index>",
                                               "Unrecognized trailing reg",
                                               ".lo is not available",
                                               ".hi is not available",
                                               ".full is not available",
                                               "Swizzle component",
                                               "Register ID '&'"};
  return any_of(Mistakes, [&](StringRef Mistake) { return Message.startswith(Mistake); });
}

static void printFailure(StringRef File, unsigned Line, const std::string &FailedCheck) {
  const std::string Words = getWordsOfCheck(FailedCheck);
  StringRef Reason = Words;
  const bool IsMistake = Reason.consume_front("the shader can't run: ") || isMistakeInShader(Words);
  printError(File, Line, (IsMistake ? "" : "a check in the compiler has failed: ") + Reason);
}

bool runForFile(StringRef File, function_ref<void()> Work) {
  std::optional<std::string> FailedCheck = runProtected(Work);
  if (FailedCheck)
    printFailure(File, 0, *FailedCheck);
  return !FailedCheck;
}

//===----------------------------------------------------------------------===//
// LLVM IR
//===----------------------------------------------------------------------===//

/// Null when it can't be read; that has been printed.
static std::unique_ptr<Module> parseModule(MemoryBufferRef Buffer,
                                           std::unique_ptr<LLVMContext> &Context) {
  const std::string File = Buffer.getBufferIdentifier().str();
  const StringRef Bytes = Buffer.getBuffer();
  const std::string NoBitcode = "this is no LLVM bitcode that can be read";
  if (StringRef(File).endswith(".bc") && !isBitcode(Bytes.bytes_begin(), Bytes.bytes_end())) {
    printError(File, 0, NoBitcode);
    return nullptr;
  }
  SMDiagnostic Problem;
  std::unique_ptr<Module> M = readModule(Buffer, Context, Problem);
  if (M)
    return M;
  if (Problem.getLineNo() <= 0) {
    printError(File, 0, NoBitcode + ": " + Problem.getMessage());
    return nullptr;
  }
  printError(File, Problem.getLineNo(), Problem.getMessage());
  if (!Problem.getLineContents().empty())
    errs() << Problem.getLineContents() << '\n' << std::string(Problem.getColumnNo(), ' ') << "^\n";
  return nullptr;
}

/// The chip to compile for: the user's, else the module's, else the first one of the newest line.
static const GpuCapabilities *chooseChip(const Module &M, const CommandLine &Command,
                                         StringRef File) {
  const std::string &Triple = M.getTargetTriple();
  if (!Triple.empty() && !TargetTriple(Triple).isGPU()) {
    printError(File, 0,
               "the module is for " + Triple + "; a shader has a triple such as \"" +
                   makeTargetTriple(findChip("q100v1")->getChipId(), false) + "\"");
    return nullptr;
  }
  if (Command.Chip)
    return Command.Chip;
  if (const GpuCapabilities *Chip = findChip(Triple))
    return Chip;
  const StringRef Name = StringRef(Triple).split('-').first;
  if (Name.empty() || Name.startswith("zgpu")) // any chip
    return findChip("q100v1");
  printError(File, 0,
             "the module is for " + Name + "; zcc --list-chips prints the chips that there are");
  return nullptr;
}

static void setOptions(const LlcInterface &LLC, LlcOptions *Options, const CommandLine &Command,
                       const GpuCapabilities &Chip, raw_ostream &Messages) {
  const uint32_t ChipId = Chip.getChipId();
  const uint8_t On = 1;
  LLC.setCompilerOption(Options, LlcOption::ChipID, &ChipId);
  LLC.setCompilerOption(Options, LlcOption::OptLevel, &Command.OptLevel);
  LLC.setCompilerOption(Options, LlcOption::MessageStream, &Messages);
  LLC.setCompilerOption(Options, LlcOption::Quiet, &On);
  LLC.setCompilerOption(Options, LlcOption::DisableVerify, &On); // prepareModule has done it
  for (const CodeGenOption &Option : Command.Options) {
    // A flag is one byte, which is the first one of the number.
    const void *Value = Option.IsText ? static_cast<const void *>(&Option.Text) : &Option.Value;
    LLC.setCompilerOption(Options, Option.Number, Value);
  }
}

/// The line of a module's text with the instruction that Message ends with. 0 when there is none,
/// or more than one.
static unsigned findLine(StringRef Source, StringRef Message) {
  constexpr unsigned Shortest = 8; // "ret void"
  unsigned Found = 0, Number = 0;
  while (!Source.empty()) {
    StringRef Line;
    std::tie(Line, Source) = Source.split('\n');
    ++Number;
    Line = Line.trim();
    if (Line.size() < Shortest || !Message.endswith(Line))
      continue;
    if (Found)
      return 0;
    Found = Number;
  }
  return Found;
}

/// Prints what the code generator has written, in the form of our own errors.
static void printMessages(StringRef File, StringRef Messages, uint32_t Result) {
  SmallVector<StringRef, 4> Lines;
  Messages.split(Lines, '\n', -1, /*KeepEmpty=*/false);
  for (StringRef Line : Lines) {
    Line.consume_front("veduri: ");
    Line.consume_front("error: ");
    if (Result == LlcFailedCheck)
      printFailure(File, 0, Line.str());
    else
      printError(File, 0, Line);
  }
  if (Lines.empty())
    printError(File, 0, "the code generator has refused the module (result " + Twine(Result) + ")");
}

static constexpr StringLiteral IntrinsicNames[] = {
#define GPU_INTRINSIC(Enumerator, Name, Signature, Kinds, Class, Traits, Cost) Name,
#include "Foundation/Intrinsics.def"
#undef GPU_INTRINSIC
};

/// A function that is neither in M nor known, as a message; empty when there is none. The code
/// generator replaces some calls of the kernels' library, so that M may compile all the same.
static std::string findUnknownFunction(const Module &M) {
  for (const Function &F : M)
    if (F.isDeclaration() && !F.use_empty() && !F.getIntrinsicID() &&
        !Intrinsic::lookupIntrinsicID(F.getName()) && F.getName() != "_assert")
      return ("it uses @" + F.getName() + ", which isn't in the module and is no intrinsic" +
              suggestWord(F.getName(), IntrinsicNames))
          .str();
  return {};
}

/// Reads a module and gives it the triple of the chip that it is to be compiled for. Null when
/// something is wrong with it; that has been printed.
static std::unique_ptr<Module> prepareModule(MemoryBufferRef Buffer,
                                             std::unique_ptr<LLVMContext> &Context,
                                             const CommandLine &Command,
                                             const GpuCapabilities *&Chip) {
  StringRef File = Buffer.getBufferIdentifier();
  std::unique_ptr<Module> M = parseModule(Buffer, Context);
  if (!M)
    return nullptr;
  std::string Problems;
  raw_string_ostream ProblemStream(Problems);
  if (verifyModule(*M, &ProblemStream)) {
    printError(File, 0, "the module isn't valid: " + StringRef(ProblemStream.str()).rtrim());
    return nullptr;
  }
  Chip = chooseChip(*M, Command, File);
  if (!Chip)
    return nullptr;
  const std::string Problem = findModuleProblem(*M);
  if (!Problem.empty()) {
    const std::string Unknown = findUnknownFunction(*M);
    printError(File, 0, Unknown.empty() ? Problem : Unknown);
    return nullptr;
  }
  const bool Pointers64 = TargetTriple(M->getTargetTriple()).is64Bit();
  M->setTargetTriple(makeTargetTriple(Chip->getChipId(), Pointers64));
  setTargetTriple(*Context, M->getTargetTriple());
  return M;
}

static void describeAccesses(Module &M) {
  ThreadContextScope Thread(M.getContext());
  GpuPassManager PM;
  PM.add(new MemoryAccessPatternAnalysis(/*Describes=*/true));
  runPasses(PM, M);
}

static std::optional<std::string> compileIR(MemoryBufferRef Buffer, const CommandLine &Command) {
  const std::string File = Buffer.getBufferIdentifier().str();
  auto Context = std::make_unique<LLVMContext>();
  Context->setDiscardValueNames(!Command.DescribesAccesses);
  ext(*Context);
  std::unique_ptr<Module> M;
  const GpuCapabilities *Chip;
  if (!runForFile(File, [&] { M = prepareModule(Buffer, Context, Command, Chip); }) || !M)
    return std::nullopt;

  if (Command.DescribesAccesses && !runForFile(File, [&] { describeAccesses(*M); }))
    return std::nullopt;

  LlcInterface LLC;
  LoadLLC(&LLC);
  std::string Messages;
  raw_string_ostream MessageStream(Messages);
  LlcOptions *Options = LLC.createCompiler(M->getTargetTriple().c_str());
  setOptions(LLC, Options, Command, *Chip, MessageStream);
  char *Object = nullptr;
  uint32_t Size = 0;
  // With it the object says which line each instruction comes from.
  void *const WithSourceLines =
      reinterpret_cast<void *>(uintptr_t(!M->debug_compile_units().empty()));
  uint32_t Result = LlcFailedCheck;
  const std::string Unknown = findUnknownFunction(*M);
  static KeptWork Kept; // for the next file
  const KeptWorkScope Scope(&Kept);
  const std::optional<std::string> FailedCheck = runProtected([&] {
    Result = LLC.compileModule(Options, M.get(), nullptr, &Object, &Size, WithSourceLines, 0);
  });
  LLC.destroyCompiler(Options);
  std::unique_ptr<char[]> Owner(Object);
  if (!Unknown.empty() && (FailedCheck || Result != LlcSuccess)) {
    printError(File, 0, Unknown);
    return std::nullopt;
  }
  if (FailedCheck) {
    printFailure(File, findLine(Buffer.getBuffer(), *FailedCheck), *FailedCheck);
    return std::nullopt;
  }
  if (Result != LlcSuccess) {
    printMessages(File, MessageStream.str(), Result);
    return std::nullopt;
  }
  return std::string(Object, Size);
}

//===----------------------------------------------------------------------===//
// Assembly
//===----------------------------------------------------------------------===//

static std::optional<std::string> assemble(MemoryBufferRef Buffer, const CommandLine &Command) {
  const std::string File = Buffer.getBufferIdentifier().str();
  std::optional<std::string> Object;
  runForFile(File, [&] {
    assembly::AssemblerOptions Options;
    Options.sourceName = File;
    if (Command.Chip)
      Options.analyzer.architecture = getArchitecture(*Command.Chip);
    // What is missing at the end is then missing on the last line that has something on it.
    const StringRef Source = Buffer.getBuffer().rtrim();
    assembly::AssemblyResult Result = assembly::parseAssembly(Source, Options);
    for (const assembly::Diagnostic &Finding : Result.diagnostics)
      printFinding(File, Source, Finding);
    if (!Result.program)
      return;
    if (Command.Chip && !Result.program->chipId)
      Result.program->chipId = Command.Chip->getChipId();
    std::string Bytes;
    raw_string_ostream OS(Bytes);
    if (writeShaderObject(OS, assembly::encodeProgram(*Result.program)))
      Object = std::move(OS.str());
    else
      printError(File, 0, "the program is too large for a shader object");
  });
  return Object;
}

//===----------------------------------------------------------------------===//
// Files
//===----------------------------------------------------------------------===//

std::unique_ptr<MemoryBuffer> readFile(const std::string &File) {
  if (sys::fs::is_directory(File)) {
    printError(File, 0, "this is a directory; name a file in it");
    return nullptr;
  }
  ErrorOr<std::unique_ptr<MemoryBuffer>> Buffer = MemoryBuffer::getFile(File);
  if (!Buffer) {
    printError(File, 0, "can't read it: " + Buffer.getError().message());
    return nullptr;
  }
  if ((*Buffer)->getBuffer().trim().empty()) {
    printError(File, 0, "the file is empty");
    return nullptr;
  }
  return std::move(*Buffer);
}

static bool isBinary(StringRef Bytes) {
  uint32_t Magic = 0;
  if (Bytes.size() >= sizeof Magic)
    std::memcpy(&Magic, Bytes.data(), sizeof Magic);
  return Magic == zcc::ContainerMagic::Program;
}

/// Programs are recognised under any name, as -o writes them under any.
static bool hasProgram(const std::string &File) {
  const ErrorOr<std::unique_ptr<MemoryBuffer>> Buffer = MemoryBuffer::getFile(File);
  if (!Buffer)
    return false;
  const auto Header = ShaderObjectReader((*Buffer)->getBuffer()).getHeader();
  return isBinary((*Buffer)->getBuffer()) || (Header && Header->magic == ObjectMagic);
}

std::optional<std::string> makeObject(const std::string &File, const CommandLine &Command) {
  enum Kind { Unknown, IR, Assembly, Object };
  const Kind FileKind = StringSwitch<Kind>(sys::path::extension(File))
                            .Cases(".ll", ".bc", IR)
                            .Case(".asm", Assembly)
                            .Case(".zgo", Object)
                            .Default(Unknown);
  if (FileKind == Unknown && sys::fs::exists(File) && !sys::fs::is_directory(File) &&
      !hasProgram(File)) {
    printError(File, 0,
               "zcc takes shaders (.vert, .frag, .comp, .spv ...), LLVM IR (.ll, .bc), assembly "
               "(.asm) and shader objects (.zgo), and the name says that this is something else");
    return std::nullopt;
  }
  std::unique_ptr<MemoryBuffer> Buffer = readFile(File);
  if (!Buffer)
    return std::nullopt;
  switch (FileKind) {
  case IR:
    return compileIR(*Buffer, Command);
  case Assembly:
    return assemble(*Buffer, Command);
  default:
    if (isBinary(Buffer->getBuffer()) && !zcc::readProgram(Buffer->getBuffer())) {
      printError(File, 0, "this program's binary is damaged, or another compiler wrote it");
      return std::nullopt;
    }
    return Buffer->getBuffer().str();
  }
}

} // namespace zgpu
