/*
 * Compiles again what a log of the compiler's requests holds, through drivers that are given the
 * logged program to play back. Without input files, ray pipelines come first, then lone shaders,
 * then linked programs; with input files, one program with the same stages is picked and built
 * from those files instead. Each linked program gets its own driver, which plays back the log
 * before the build. Refusals add up in one flag, so the next program is still tried.
 */
#include "LoggedPrograms.h"
#include "Programs.h"
#include "RayPrograms.h"
#include "Request/Capture/OptionLog.h"
#include "Sources.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

/// The shader that a logged request was for.
static ShaderSource makeSource(const LoggedRequest &Request, const std::string &File) {
  ShaderSource Shader;
  Shader.File = File;
  Shader.Stage = Request.getNumber("GLShaderStage");
  Shader.IsSpirv = Request.getNumber("GLAPIType");
  Shader.Buffer = MemoryBuffer::getMemBufferCopy(Request.getData("GLSLShader"), File);
  return Shader;
}

/// Says which of the stages have become other programs than the driver had.
static void compareWithLog(const BuiltProgram &Program, const LoggedRequest &Link,
                           const std::string &File) {
  // Stages are matched by slot name. A logged result may be longer than the new object and still
  // counts as the same if it begins with it. A difference is just noted and doesn't change the
  // outcome.
  for (const auto &[Stage, Object] : Program.Objects) {
    const std::string Name = zcc::getSlotName(zcc::stageSlot(Stage)).str();
    const auto Logged = Link.Results.find(Name);
    // The log has whole words.
    if (Logged != Link.Results.end() && !StringRef(Logged->second).startswith(Object))
      errs() << File << ": note: the log has another result for its " << Name << '\n';
  }
}

/// Compiles a shader that was never linked. Returns false when it is refused, as it mostly was.
static bool replayShader(const LoggedRequest &Request, const CommandLine &Command) {
  ShaderDriver Driver(Request.getNumber("ASICCHIPID"), Command.OptLevel, makeOptionText(Command));
  // There is no link for such a shader, so its own request takes that place, and is the sole stage
  // too.
  const LoggedProgram Alone = {&Request, {{Request.getNumber("GLShaderStage"), &Request}}};
  Driver.playBack(Alone);
  ShaderSource Shader = makeSource(Request, Command.ReplayFile);
  Shader.EntryPoint = Command.EntryPoint;
  return checkShader(Driver, Shader);
}

static bool hasStages(const LoggedProgram &Program, ArrayRef<ShaderSource> Shaders) {
  // The counts must agree as well: vertex and fragment are both found in a program that also has a
  // geometry shader.
  return Program.Shaders.size() == Shaders.size() &&
         all_of(Shaders, [&](const ShaderSource &S) { return Program.findShader(S.Stage); });
}

bool replayPrograms(const Job &Job, const CommandLine &Command) {
  const std::string &File = Command.ReplayFile;
  const std::unique_ptr<MemoryBuffer> Log = readFile(File);
  if (!Log)
    return false;
  const std::vector<LoggedRequest> Requests = readRequestLog(Log->getBuffer());
  if (Requests.empty()) {
    printError(File, 0, "this is no log of the compiler, or it ends before the first request");
    return false;
  }
  // Programs point into Requests, so that vector must stay as it is until the end.
  std::vector<LoggedProgram> Programs = findPrograms(Requests);
  std::vector<ShaderSource> Shaders;
  bool HasRays = false, AreDone = true;
  if (Job.Inputs.empty())
    for (const LoggedRequest &Request : Requests)
      if (Request.getNumber("ClientID") == zcc::RequestKind::ShaderCollection) {
        if (!Job.Output.empty()) {
          printError(File, 0, "-o takes one program, and this log has a ray pipeline");
          return false;
        }
        HasRays = true;
        // &= evaluates its right side even after a failure; && would skip the remaining work.
        AreDone &= replayRayPipeline(Request, Command);
      }
  if (Job.Inputs.empty())
    for (const LoggedRequest *Request : findLoneShaders(Requests, Programs))
      AreDone &= replayShader(*Request, Command);
  if (Programs.empty() && (HasRays || !AreDone))
    return AreDone;
  if (!Job.Inputs.empty()) {
    if (!readShaders(Job.Inputs, Command.EntryPoint, Shaders))
      return false;
    erase_if(Programs, [&](const LoggedProgram &P) { return !hasStages(P, Shaders); });
    // Several programs may fit; the first one stays, so -o has no conflict below.
    Programs.resize(std::min<size_t>(Programs.size(), 1));
  }
  if (Programs.empty()) {
    printError(File, 0,
               Job.Inputs.empty() ? "there is no program in this log"
                                  : "this log has no program with the same stages");
    return false;
  }
  if (Programs.size() > 1 && !Job.Output.empty()) {
    printError(File, 0, "-o takes one program, and this log has " + Twine(Programs.size()));
    return false;
  }

  for (const LoggedProgram &Program : Programs) {
    // Moving works even in a loop: with inputs there is just one program, and without them Shaders
    // is empty.
    std::vector<ShaderSource> Sources = std::move(Shaders);
    if (Job.Inputs.empty())
      for (const auto &[Stage, Request] : Program.Shaders) {
        if (!Request) {
          printError(File, 0, "the log lacks the request for a shader of its program");
          return false;
        }
        Sources.push_back(makeSource(*Request, File));
        if (Sources.back().IsSpirv) // without a name, it is the one of the log
          Sources.back().EntryPoint = Command.EntryPoint;
      }
    ShaderDriver Driver(Program.Link->getNumber("ASICCHIPID"), Command.OptLevel,
                        makeOptionText(Command));
    Driver.playBack(Program);
    VariableQuestion Variables;
    // Taken before the call, which moves Sources away.
    const bool WantsBinary = Sources.size() > 1 && !Job.Output.empty();
    const BuiltProgram Built =
        buildProgram(Driver, std::move(Sources), WantsBinary, Variables.get());
    AreDone &= finishProgram(Job, Built, Variables);
    // The given shaders may be other ones than those logged, so results are compared just when the
    // sources come from the log.
    if (Job.Inputs.empty())
      compareWithLog(Built, *Program.Link, File);
  }
  return AreDone;
}

} // namespace zgpu
