//===- EveryRequest.h - One request of each kind, as judges need them -----===//
//
// Each takes its input as bytes, which come from a file or from another request, and returns what
// it has made as bytes, or none after a failure. So a judge can run all of them in the same way, in
// processes of their own, and change their input.
//
//===----------------------------------------------------------------------===//

#pragma once

#include "../Clone.h"
#include "RightRequests.h"
#include "Shaders.h"
#include "zcc/LoadLLC.h"
#include <cstring>
#include <dlfcn.h>
#include <fstream>
#include <iterator>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

namespace every {

using namespace right;

// Gives each kind of request two functions of the same form, one that prepares an input and one
// that runs the request on it, and the table Kinds pairs them under a name. Many inputs are
// results of earlier requests: compiled shaders feed the link, and a linked program feeds the
// load. In prepareInput a forked child does this work through runApart and hands the bytes back in
// memory from share. As runApart counts the failures of the current test, it must be called while
// a test runs.
inline std::string readFile(const char *Path) {
  std::ifstream File(zgpu::inClone(Path), std::ios::binary);
  // A file that can't be opened gives an empty string, not an error.
  return {std::istreambuf_iterator<char>(File), {}};
}

inline std::string getBytes(const Output &Made) {
  // The bytes are copied, so they outlive whatever the driver releases. No address means that
  // nothing was made.
  return Made.address ? std::string(static_cast<const char *>(Made.address), Made.size) : "";
}

inline std::string compileShader(Client &Driver, Api Language, Stage Type, const void *Text,
                                 size_t Size) {
  const IRShader *Shader = Driver.compileShader(Language, Type, Text, Size);
  // Copies the container. A shader that doesn't compile gives an empty string.
  return Shader ? std::string(static_cast<const char *>(Shader->container), Shader->containerSize)
                : "";
}

inline std::string prepareGLSL(Client &) { return FragmentText; }

inline std::string compileGLSL(Client &Driver, const std::string &Text) {
  return compileShader(Driver, OpenGLES, Fragment, Text.data(), Text.size());
}

inline std::string prepareSpirv(Client &) {
  return {reinterpret_cast<const char *>(DoubleSpirv), sizeof DoubleSpirv};
}

inline std::string compileSpirv(Client &Driver, const std::string &Module) {
  return compileShader(Driver, Vulkan, Compute, Module.data(), Module.size());
}

/// Two containers, one behind the other. The size of the first stands in front.
inline std::string joinStages(const std::string (&Shaders)[2]) {
  // Eight bytes in the order of the machine. Shaders of 100 and 60 bytes make a string of 168.
  const uint64_t Size = Shaders[0].size();
  return std::string(reinterpret_cast<const char *>(&Size), sizeof Size) + Shaders[0] + Shaders[1];
}

struct TwoStages {
  std::string Shaders[2];
};
// Undoes joinStages: of 168 bytes with a 100 in front, the first shader is bytes 8 to 107 and the
// second the rest. The input must have these eight bytes, and a size that reaches beyond the end
// makes the second substr throw. So a judge should change the parts and join them again.
inline TwoStages splitStages(const std::string &Stages) {
  uint64_t Size;
  std::memcpy(&Size, Stages.data(), sizeof Size);
  return {{Stages.substr(sizeof Size, Size), Stages.substr(sizeof Size + Size)}};
}

inline std::string prepareStages(Client &Driver) { return joinStages(makeFiles(Driver).Shaders); }

inline std::string linkStages(Client &Driver, const std::string &Stages) {
  const TwoStages Split = splitStages(Stages);
  const auto R = makeLinkRequest(Split.Shaders);
  return Driver.compile(R->get()) ? getBytes(R->Binary) : "";
}

inline std::string prepareProgram(Client &Driver) { return makeFiles(Driver).Program; }

inline std::string loadProgram(Client &Driver, const std::string &Program) {
  const auto R = makeLoadRequest(Program);
  // Success alone is not enough, as the answer is read below.
  if (!Driver.compile(R->get()) || !R->Answer)
    return "";
  const auto *Made = static_cast<const zcc::Program *>(R->Answer);
  const uint64_t CodeSize = Made->fragment ? Made->fragment->common.handles.code.size : 0;
  // The answer holds pointers, which can differ from process to process. So two sizes stand for
  // it, that of its block and that of the fragment code, with 0 for a program without a fragment
  // stage.
  return std::to_string(Made->block.size) + " " + std::to_string(CodeSize);
}

/// A request that shows all its steps, and writes all that the log can hold.
inline std::string compileAloud(Client &Driver, const std::string &Text) {
  const auto R = makeShaderRequest(true);
  // Puts the given text in place of the request's own. The request only points at it, so Text must
  // live until the compile is over.
  R->Buffers[0] = {Text.data(), Text.size()};
  constexpr uint32_t ShaderDumpFlags = 8;
  const struct { uint32_t Categories, Actions; } Everything = {~0u, ~0u};
  R->Entries.insert(R->Entries.end(),
                    {number(ShaderDumpFlags, ~0u), pointer(SetInstrumentation, &Everything)});
  // Emptied first, so that the check below sees only what this compile has written.
  Driver.WrittenLog.clear();
  if (!Driver.compile(R->get()))
    return "";
  EXPECT_FALSE(Driver.Messages.empty() || Driver.WrittenLog.empty());
  auto *Shader = static_cast<const IRShader *>(R->Answer);
  return {static_cast<const char *>(Shader->container), Shader->containerSize};
}

inline std::string prepareObject(Client &Driver) {
  const Files Made = makeFiles(Driver);
  const auto R = makeLinkRequest(Made.Shaders);
  Output Object = {};
  // Takes over the first entry of the fragment stage and adds an output for its object file. This
  // list replaces the one that makeLinkRequest made, so it must be in place before the compile.
  const Entry Stage[] = {R->Stages[1], pointer(OutputObjectFile, &Object)};
  R->StageLists[1] = list(Stage, Fragment);
  EXPECT_TRUE(Driver.compile(R->get()));
  return getBytes(Object);
}

inline std::string dumpObject(Client &Driver, const std::string &Object) {
  const SizedBuffer Bytes = {Object.data(), Object.size()};
  const uint32_t Code =
      Driver.dump({pointer(dump::objectFile, &Bytes), number(dump::disassembly, 1),
                   number(dump::dumpMetadata, 1), number(dump::comparableOutput, 1)});
  // Failed is tested as a bit, so codes without it still return their text.
  return Code & Failed ? "" : Driver.Messages;
}

inline std::string prepareIR(Client &) { return readFile("examples/02-loop.ll"); }

/// The code generator alone.
inline std::string compileIR(Client &, const std::string &Text) {
  void *Library = dlopen("./libzcc.so", RTLD_NOW | RTLD_LOCAL);
  zgpu::LlcInterface LLC;
  reinterpret_cast<uint32_t (*)(zgpu::LlcInterface *)>(dlsym(Library, "LoadLLC"))(&LLC);
  // The flag covers just the calls that create, set up and compile. Copying and releasing the
  // object happen after it is off again.
  Client::IsInLibrary = true;
  zgpu::LlcOptions *Options = LLC.createCompiler("q100v1");
  char *Object = nullptr;
  uint32_t Size = 0;
  if (Options)
    LLC.setCompilerOption(Options, zgpu::LlcOption::ChipID, &QuailChip);
  // Without options there is nothing to compile with. This counts as a failure, and Object stays
  // null.
  const uint32_t Code =
      Options ? LLC.compileIRBuffer(Options, Text.data(), Text.size(), &Object, &Size, nullptr, 0)
              : uint32_t(zgpu::LlcFailedCheck);
  Client::IsInLibrary = false;
  // After a failure this is an empty range, from null to null, and so an empty string.
  const std::string Made(Object, Object + Size);
  // Success and an object must come together, or neither.
  EXPECT_EQ(Code == zgpu::LlcSuccess, !Made.empty());
  delete[] Object;
  if (Options)
    LLC.destroyCompiler(Options);
  return Made;
}

/// A ray pipeline of two shaders, in the form in which a driver describes it.
inline std::string describeRays(Client &) {
  std::string Text = "<RayShaderStagesVk numStages=\"2\">";
  const char *const Files[] = {"tests/execution/rays/address.rgen.spv",
                               "tests/execution/rays/sky.rmiss.spv"};
  for (int I = 0; I != 2; ++I) {
    const std::string Module = readFile(Files[I]);
    // The two shaders get the stages 0 and 2, and 1 and 2 as their checksums.
    Text += "<Stage stage=\"" + std::to_string(2 * I) + "\" shaderSize=\"" +
            std::to_string(Module.size()) + "\" pName=\"main\" shaderCRC=\"" +
            std::to_string(I + 1) + "\"><shaderSource>";
    // The module is written as decimal words with commas between them. Its size must be a multiple
    // of four, as SPIR-V's is, or the loop would step over the end.
    for (size_t At = 0; At != Module.size(); At += 4) {
      uint32_t Word;
      std::memcpy(&Word, &Module[At], 4);
      Text += (At ? "," : "") + std::to_string(Word);
    }
    Text += "</shaderSource></Stage>";
  }
  Text += "</RayShaderStagesVk><HardwareBufferList numBuffers=\"11\">";
  // Twelve borders for eleven buffers: each one ends where the next begins. Buffer 1 lies at 4 and
  // has 10 - 4 = 6 as its size, and the last border, 50, only closes buffer 10.
  constexpr int Places[] = {0, 4, 10, 16, 22, 26, 30, 34, 38, 42, 46, 50};
  for (int I = 0; I != 11; ++I)
    Text += "<Buffer bufferType=\"" + std::to_string(40 + I) +
            "\" bufferLocation=\"20\" bufferOffset=\"" + std::to_string(Places[I]) +
            "\" bufferSize=\"" + std::to_string(Places[I + 1] - Places[I]) + "\"/>";
  return Text + "</HardwareBufferList>";
}

// Serves both ways to a ray pipeline: from a description in Text, or from the bytes in Stored that
// an earlier call returned. The callers leave the other one empty.
inline std::string makeRays(Client &Driver, const std::string &Text, const std::string &Stored) {
  constexpr uint32_t StateObjectType = 3907, UseIndirectASharp = 3344,
                     EnablePerPipelineTraversal = 3346;
  const SizedBuffer Binary = {Stored.data(), Stored.size()};
  Output Made = {};
  std::vector<Entry> Request = {number(ClientID, CompileRays),
                                number(ASICCHIPID, QuailChip),
                                number(OptLevel, 1),
                                number(GLAPIType, Vulkan),
                                number(StateObjectType, 3),
                                number(UseIndirectASharp, 1),
                                number(EnablePerPipelineTraversal, 1),
                                pointer(ZCCOptionString, Text.c_str()),
                                pointer(ProgramBinaryResult, &Made)};
  // A stored binary is mentioned only if there is one. Binary stands outside the condition because
  // the request keeps its address.
  if (!Stored.empty())
    Request.push_back(pointer(ProgramBinary, &Binary));
  return Driver.compile({Request.data(), uint32_t(Request.size()), 0}) ? getBytes(Made) : "";
}

inline std::string compileRays(Client &Driver, const std::string &Text) {
  return makeRays(Driver, Text, "");
}

inline std::string prepareRays(Client &Driver) { return compileRays(Driver, describeRays(Driver)); }

inline std::string loadRays(Client &Driver, const std::string &Stored) {
  return makeRays(Driver, "", Stored);
}

inline std::string openContext(Client &Driver, const std::string &Text) {
  // Only the compile decides the result. What it adds to compileGLSL is that a context was tried
  // before on the same driver.
  Driver.tryContext({});
  return compileGLSL(Driver, Text);
}

struct Kind {
  // Also becomes part of a test's name, where GoogleTest takes only letters, digits and
  // underscores, and no name twice.
  const char *Name;
  std::string (*Prepare)(Client &);
  // The damage tests also tell the kinds apart by this pointer, to know how an input is built.
  std::string (*Run)(Client &, const std::string &Input);
};
// GoogleTest finds this by its name and prints the parameter with it, instead of its raw bytes.
inline void PrintTo(const Kind &K, std::ostream *Stream) { *Stream << K.Name; }
inline constexpr Kind Kinds[] = {
    {"GLSL", prepareGLSL, compileGLSL},
    {"SPIRV", prepareSpirv, compileSpirv},
    {"IR", prepareIR, compileIR},
    {"Program", prepareStages, linkStages},
    {"StoredProgram", prepareProgram, loadProgram},
    {"Rays", describeRays, compileRays},
    {"StoredRays", prepareRays, loadRays},
    {"Log", prepareGLSL, compileAloud},
    {"Dump", prepareObject, dumpObject},
    {"Context", prepareGLSL, openContext},
};

//===----------------------------------------------------------------------===//
// Processes
//===----------------------------------------------------------------------===//

/// Runs Work in a process of its own. False when that dies, or a check fails in it.
template <typename WorkT> bool runApart(WorkT Work) {
  // Counts what the current test has recorded so far. The child inherits the record through fork,
  // so only a growing number shows that a check failed in Work.
  const auto countParts = [] {
    return testing::UnitTest::GetInstance()->current_test_info()->result()->total_part_count();
  };
  const int Before = countParts();
  // From here on the child has its own copy of memory. What Work changes is lost to the parent,
  // unless it lies in memory from share.
  const pid_t Child = fork();
  if (!Child) {
    // The signal ends a child that hangs, and the parent reports it. Work may set the alarm anew,
    // as a process has only one.
    alarm(300);
    Work();
    // Leaves at once, so that the child neither goes on with the remaining tests nor runs the exit
    // handlers it has inherited. A failed ASSERT only returns from Work, and so ends here as well.
    _exit(countParts() != Before);
  }
  int Status;
  waitpid(Child, &Status, 0);
  if (WIFSIGNALED(Status))
    ADD_FAILURE() << "the process ended by signal " << WTERMSIG(Status);
  else if (Status)
    ADD_FAILURE() << "the process failed, or ended too early";
  return !Status;
}

/// Memory that processes share.
template <typename T> T &share() {
  // Must be called before the fork, or the processes don't see the same pages. The memory starts
  // as zeros and no constructor runs, so T must be a type that can do without one. It stays mapped
  // until the process ends.
  void *Memory =
      mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  return *static_cast<T *>(Memory);
}

/// The input of a request. This process never compiles.
inline std::string prepareInput(const Kind &K) {
  struct Bytes {
    size_t Size;
    char Data[1 << 20];
  };
  // One mapping serves all calls. Each call overwrites it, which is why the result is returned as
  // a copy.
  static Bytes &Made = share<Bytes>();
  // If the child dies or fails, the size stays 0 and the caller gets an empty string, not the
  // input of the call before.
  Made.Size = 0;
  runApart([&] {
    Client Driver;
    const std::string Input = K.Prepare(Driver);
    // An input above 1 MiB fails here, before anything is written.
    ASSERT_LE(Input.size(), sizeof Made.Data);
    Made.Size = Input.copy(Made.Data, Input.size());
  });
  return {Made.Data, Made.Size};
}

} // namespace every
