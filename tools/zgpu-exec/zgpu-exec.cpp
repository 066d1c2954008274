//===- zgpu-exec.cpp - Compiles shaders, runs them, compares results ------===//
//
// The test of a shader stands in the first comment of its file, or in a file beside it. Exit code
// 0: every result is right. 1: one isn't, or a file can't be compiled. 2: the command line.
//
//===----------------------------------------------------------------------===//

#include "../executor/Cycles.h"
#include "../executor/Launch.h"
#include "../executor/RayRun.h"
#include "../executor/ShaderTest.h"
#include "../zcc/CommandLine.h"
#include "../zcc/Inspection.h"
#include "../zcc/Programs.h"
#include "../zcc/Results.h"
#include "Foundation/Chips.h"
#include "Picture.h"
#include "TestRuns.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"
#include <set>
#include <sys/resource.h>
#include <thread>

using namespace llvm;
using namespace zgpu;

// Turns a command line into runs of shaders and modules, and their outcome into an exit code.
// readCall parses the words into a Call, and run gathers the programs of the named files and
// folders. Named files without `run` lines, or called with options, run in this process:
// setProcess first, then runPrograms, which hands each program to runRays, runShaders,
// interpretFile or runFile. Otherwise findRuns makes a list of TestRuns, and each child process of
// runAll parses its own options with readCall and takes the same path. Limits and switches hold
// for a whole process, so they are set before a program runs.
static constexpr char Help[] =
    "zgpu-exec FILE...     compiles each file, runs it and compares the results\n"
    "zgpu-exec FOLDER...   does so with all programs in it, several at a time\n"
    "\n"
    "A FILE is a module (.ll) or a shader (.vert .tesc .tese .geom .frag .comp .spv). Shaders "
    "that\n"
    "follow one another make one program, until a stage that is there already. In a folder those "
    "do\n"
    "that differ only in their stage, such as a.vert and a.frag.\n"
    "\n"
    "  --chip NAME   for this chip, not the module's (zcc --list-chips)\n"
    "  -O0 to -O3    how much to optimise; 2 without it\n"
    "  --option NAME=VALUE   set an option of the driver, or for modules of the code generator\n"
    "                (zcc --list-options)\n"
    "  --switch S=V  set one of its switches, such as gra-stress-test=1\n"
    "  --separate    each stage is linked by itself, and finds the next one by its locations\n"
    "  --stored      programs are kept as binaries, and loaded again\n"
    "  --libraries   SPIR-V becomes two pipeline libraries with their code, which are then linked\n"
    "  --libraries=modules   they get their code when they are linked\n"
    "  --replayed    each request is played back from its log, and must bring the same\n"
    "  --all         for a chip of each generation, at all levels; or all levels of the --chip, "
    "or\n"
    "                all chips at the level that is given\n"
    "  --seconds N   end the process when it has worked so long\n"
    "  --stack N     with a stack of so many KB, since a driver's thread has less than a process\n"
    "  --jobs N      so many processes at a time; one for each core without it\n"
    "  --plain       only the runs of a folder that have no options of their own\n"
    "  --list        print the runs of a folder, and start none\n"
    "  --verify      check the code behind each pass\n"
    "  --interpret   print the results that the module's IR gives, and compile nothing\n"
    "  --entry NAME  run this entry point of a SPIR-V module\n"
    "  --cycles      print for each stage where the time of a wave goes: work, gaps, waits, the\n"
    "                costliest words\n"
    "  --cycles=words    the same with all words in their order\n"
    "  --cycles=table    the same as a row for each stage: its file, cycles, work, gaps, waits "
    "for\n"
    "                short operations, for long ones, full and half registers, waves for which\n"
    "                they suffice, fibers of a wave\n"
    "  --picture FILE.png WIDTHxHEIGHT   write what a compute shader or rays draw into the buffer "
    "or\n"
    "                image of the first result, in groups of 8 x 8 pixels with four floats each\n"
    "  -v            print each instruction with the values that it writes\n"
    "\n"
    "The first comment of a file is its test. How it runs stands there, too, a line for each "
    "time:\n"
    "\n"
    "  // run --all --option EnableAliasRT=1   just so, whatever the command line says\n"
    "  // run                                  with the options of the command line\n"
    "\n"
    "The second line is meant when there is none. They count for folders, and for files that are\n"
    "called without options. A new file in one of the folders of tests/execution is a test.\n"
    "\n"
    "The comment says what buffers and inputs hold and what comes out:\n"
    "\n"
    "  ; groups 1 1 1\n"
    "  ; buffer 0 f32  1 2 3 4\n"
    "  ; result 1 f32  2 4 6 8\n"
    "\n"
    "`; kernel NAME` says which one runs, `; pointer N i32 ...` and `; value N i32 ...` what its "
    "argument\n"
    "N is, and `; padding` that it copies structures with what nobody sets between their members.\n"
    "\n"
    "With `?` for the values of a result, they are computed by interpreting the module.\n"
    "\n"
    "`8 * 0` stands for eight zeros, and `8 * ?` for eight values that are open; others may stand "
    "around.\n"
    "\n"
    "In shaders variables go by their names, or in SPIR-V by SET.BINDING. A member of a block is\n"
    "Block.member, as the driver knows it, or instance.member. SPIR-V has its test in FILE.test:\n"
    "\n"
    "  // input a_position f32  1 2 3 1 | 4 5 6 1    each row is a draw of its own; of a fragment\n"
    "                                             shader that stands alone, four rows are the\n"
    "                                             pixels of a quad: left and right, then those "
    "below\n"
    "  // uniform light.colour f32  1 0.5 0\n"
    "  // uniform push f32  1 2                    push constants of SPIR-V\n"
    "  // texture image 2x2  1 0 0 1 | 0 1 0 1 | 0 0 1 1 | 1 1 1 1   read without a filter: a\n"
    "                                             sample is its nearest texel, also at the edges\n"
    "  // texture sky cube1x1+0.5  ...            six sides; each level has 0.5 more than the "
    "last\n"
    "  // texture scene 2x2*4  ...                four samples, each with all its pixels\n"
    "  // sampler sky 0.5                          adds this to its samples, to tell samplers "
    "apart\n"
    "  // result colour f32  1 0 0 1 | dropped\n"
    "  // result colour f32  ?                    wrong, but shows what the shader gives\n"
    "  // result time i32  ? 9                    any first value is right, the second is 9\n"
    "  // capture corner gl_Position                 outputs that go to a buffer, `captured`\n"
    "  // capture-apart corner gl_Position           each to its own: `captured`, `captured1`...\n"
    "  // emits 0 1 2                              the vertex that a geometry shader emits, for "
    "each row\n"
    "  // invocation 0 0 1                         and which of its invocations emits it\n"
    "  // constant 3 i32 7                         a specialization constant of SPIR-V, by its id\n"
    "  // view 1                                   which one of a multiview program is drawn\n"
    "  // memory 0x40000000 garden.bin             a file's bytes at an address of the GPU\n"
    "  // scene 0.1 0x40000000                     an acceleration structure there, by "
    "SET.BINDING\n"
    "  // launch 16 16                             the rays of a pipeline; its test stands beside "
    "the\n"
    "                                             .rgen.spv\n"
    "  // hit a.rchit b.rahit c.rint f32 1         a record of the hit table, and the data in it; "
    "also\n"
    "                                             miss, callable and start\n"
    "  // one-memory a b                           buffer b is the memory of a; also for modules\n"
    "  // near 0.05                                  floats may differ by this, and by this share\n"
    "  // clamp 0 1                                  results are cut to this range first\n";

/// Prints result lines as they stand in a test.
static bool interpretFile(StringRef File) {
  auto Buffer = MemoryBuffer::getFile(File);
  if (!Buffer) {
    errs() << File << ": can't be read: " << Buffer.getError().message() << '\n';
    return false;
  }
  execution::TestCase Test = execution::readTestCase((*Buffer)->getBuffer());
  // The computed values are left in Test, which is where the loop below takes them from. With
  // IsAll it is about every result; runFile leaves the flag out, since there the values that the
  // test gives have to stay for comparison.
  const std::string Problem =
      execution::computeResults((*Buffer)->getBuffer(), File, Test, /*IsAll=*/true);
  if (!Problem.empty()) {
    errs() << File << ": can't be interpreted: " << Problem << '\n';
    return false;
  }
  for (auto &[Place, Values] : Test.Results) {
    // A single float value makes the whole line f32. A result without values is printed as i32,
    // because any_of finds nothing in it.
    const bool IsFloat = any_of(Values, [](const execution::TestValue &V) { return V.IsFloat; });
    outs() << "; result " << Place << (IsFloat ? " f32 " : " i32 ");
    for (const execution::TestValue &Value : Values)
      outs() << ' ' << execution::printValue(Value);
    outs() << '\n';
  }
  return true;
}

// None also means that nothing is counted: the callers then pass a null pointer in place of the
// cycles.
enum class CycleReport { None, Summary, Words, Table };

// With None it prints nothing, so callers needn't check for it. Summary and Words share one
// printer and differ in AllWords; Table gives a single row.
static void printCycles(CycleReport Report, StringRef Name, const execution::WaveCycles &Cycles) {
  if (Report == CycleReport::Table)
    Cycles.printRow(outs(), Name);
  else if (Report != CycleReport::None)
    Cycles.print(outs(), Name, /*AllWords=*/Report == CycleReport::Words);
}

/// Stands in front of what is wrong when there are several requests.
static std::string describe(const execution::CompileRequest &Request) {
  // For example, chip p240v1 at level 3 gives "p240v1 -O3: ". Several requests come from --all,
  // and getRequests has then filled in the chip, so the name isn't empty here.
  return Request.Chip + " -O" + std::to_string(Request.OptLevel) + ": ";
}

// Open results are computed once, before the first request, so each chip and level is compared
// with the same values. A request that fails doesn't end the loop, and the file is right only when
// none of them had a problem.
static bool runFile(StringRef File, ArrayRef<execution::CompileRequest> Requests, bool IsVerbose,
                    CycleReport CyclesAs) {
  // Returns false so that callers can print and fail in one statement, either with `return
  // Report(...)` or `IsRight = Report(...)`.
  auto Report = [&](const Twine &Text) {
    errs() << File << ": " << Text << '\n';
    return false;
  };
  auto Buffer = MemoryBuffer::getFile(File);
  if (!Buffer)
    return Report("can't be read: " + Buffer.getError().message());
  const StringRef Source = (*Buffer)->getBuffer();
  execution::TestCase Test = execution::readTestCase(Source);
  std::string Problem = execution::computeResults(Source, File, Test);
  if (!Problem.empty())
    return Report("has open results, but can't be interpreted: " + Problem);
  bool IsRight = true;
  for (const execution::CompileRequest &Request : Requests) {
    const std::string Where = Requests.size() == 1 ? "" : describe(Request);
    // An empty Object is the sign of a failure and Problem holds the reason, so what an earlier
    // request left there must go first.
    Problem.clear();
    const std::string Object = execution::compileForTest(Source, File, Request, Problem);
    if (Object.empty()) {
      IsRight = Report(Where + "doesn't compile: " + StringRef(Problem).rtrim());
      continue;
    }
    execution::WaveCycles Cycles;
    for (const std::string &Text :
         execution::runTest(Object, Test, IsVerbose ? &outs() : nullptr,
                            CyclesAs == CycleReport::None ? nullptr : &Cycles)
             .Problems)
      IsRight = Report(Where + Text);
    printCycles(CyclesAs, Where + File.str(), Cycles);
  }
  return IsRight;
}

//===----------------------------------------------------------------------===//
// Shaders
//===----------------------------------------------------------------------===//

/// What is asked of the command line's shaders.
struct ShaderRuns {
  // Options has all driver options in one string, each as NAME=VALUE with a space behind it, as
  // readCall appends them. The methods below and describeResources search this text.
  std::string Options, EntryPoint;
  bool IsVerbose = false;
  Assembly Pipelines = Assembly::AtOnce;
  Recording Record = Recording::None;
  CycleReport CyclesAs = CycleReport::None;
  bool AreNamed = false; ///< on the command line, and not found in a folder
  std::string Picture;   ///< a file
  // In pixels. With --picture, readCall accepts only multiples of 8 that aren't 0; without it both
  // stay 0.
  uint32_t Width = 0, Height = 0;

  bool haveRobustBuffers() const {
    // Two searches are needed, since the 2 stands in front of the equals sign and neither name
    // with its value contains the other.
    return StringRef(Options).contains("EnableRobustBufferAccess=1") ||
           StringRef(Options).contains("EnableRobustBufferAccess2=1");
  }
  /// 0 without a limit. The compiler takes no smaller one than 8.
  unsigned getAvailableRegisters() const {
    // Without the option, split leaves an empty second half, consumeInteger fails and Limit stays
    // 0. With "StageAvailableGprLimits=24 " it reads 24 and stops at the space. A value such as 6
    // is below the smallest limit and counts as none.
    unsigned Limit = 0;
    StringRef(Options).split("StageAvailableGprLimits=").second.consumeInteger(10, Limit);
    return Limit < 8 ? 0 : Limit;
  }
  bool wantsToSeeRun() const {
    // CycleReport::Table isn't among these, so a program whose test has no results still passes
    // when a table is asked for, while the other two reports make noteUntested fail.
    return IsVerbose || !Picture.empty() || CyclesAs == CycleReport::Summary ||
           CyclesAs == CycleReport::Words;
  }
};

/// Pictures take minutes. Who sits in front of a terminal sees how far this one is.
static execution::ProgressReport makeProgressReport() {
  // A null report when the output goes to a file or a pipe, where the carriage returns would only
  // pile up. The child processes of runAll write their messages to temporary files, so they get
  // none either.
  if (!errs().is_displayed())
    return nullptr;
  // Shown lives in the lambda from call to call, hence `mutable`. It starts at -1 so that 0 % is
  // printed, too. Shares of 0.251 and 0.259 both give 25, and the second prints nothing. The
  // carriage return lets each number overwrite the last one.
  return [Shown = -1](double Share) mutable {
    if (const int Percent = Share * 100; Percent != std::exchange(Shown, Percent))
      errs() << '\r' << Percent << " %";
  };
}

/// Makes room for all pixels of a picture in the first result, which isn't compared then.
static void prepareCanvas(execution::ShaderTest &Test, const ShaderRuns &Runs) {
  // Four values for each pixel: 320 x 192 makes 245760. The cast to size_t comes before the
  // products, so that large pictures don't overflow 32 bits.
  const execution::TestValues Black(4 * size_t(Runs.Width) * Runs.Height);
  const std::string &Name = Test.FirstResult;
  // Other results of the test are dropped here. The callers own a copy of the test, so the next
  // request starts again from the one that was read.
  Test.Results = {{Name, Black}};
  // An image needs its new size as well as its values, while for a buffer the values are enough. A
  // first result that is neither gets a buffer by its name all the same, and savePicture notices
  // by the number of values that no picture came back.
  if (auto Image = Test.Images.find(Name); Image != Test.Images.end()) {
    Image->second.Width = Runs.Width;
    Image->second.Height = Runs.Height;
    Image->second.Values = Black;
  } else {
    Test.Buffers[Name] = Black;
  }
  Test.Progress = makeProgressReport();
}

// Adds to the problems that the run had already, and tries to write the picture even if there were
// some.
static void savePicture(const execution::TestValues &Values, const ShaderRuns &Runs,
                        std::vector<std::string> &Problems) {
  if (errs().is_displayed())
    errs() << "\r     \r"; // there stood how far it was
  // The values arrive as bits and are read as floats, whatever type the test gave for its first
  // result.
  std::vector<float> Pixels;
  for (const execution::TestValue &Value : Values)
    Pixels.push_back(BitsToFloat(Value.Bits));
  // writePicture gets only the width, so the number of values has to match exactly before it is
  // called. A run that brought no values at all ends here, too.
  if (Pixels.size() != 4 * size_t(Runs.Width) * Runs.Height)
    Problems.push_back("there is no picture: the first result of its test is neither a storage "
                       "buffer nor an image");
  else if (!writePicture(Runs.Picture, Pixels, Runs.Width))
    Problems.push_back(Runs.Picture + " can't be written");
}

/// Runs the shader for all pixels of a picture, in place of those of its test.
static std::vector<std::string> drawPicture(const execution::ProgramView &View,
                                            execution::ShaderTest Test, const ShaderRuns &Runs) {
  constexpr uint32_t Side = 8; // of a work-group
  const auto Compute = View.Stages.find(ShaderStage::Compute);
  if (Compute == View.Stages.end())
    return {"only compute shaders and rays draw a picture"};
  const auto &Group = Compute->second->compute;
  // The number of groups is computed from Side below. With any other size of a group the
  // invocations would cover more or less than the picture.
  if (Group.localSizeX != Side || Group.localSizeY != Side || Group.localSizeZ != 1)
    return {"a picture is drawn in work-groups of 8 x 8 x 1 invocations, and here they have " +
            std::to_string(Group.localSizeX) + " x " + std::to_string(Group.localSizeY) + " x " +
            std::to_string(Group.localSizeZ)};
  prepareCanvas(Test, Runs);
  // 320 x 192 pixels need 40 x 24 groups. Nothing is left over, because readCall refuses sizes
  // that aren't multiples of 8. The third count stays as the test has it.
  Test.Groups[0] = Runs.Width / Side;
  Test.Groups[1] = Runs.Height / Side;
  execution::TestValues Values;
  // The two null pointers stand for the verbose output and the cycles, so -v and --cycles have no
  // effect on a picture.
  std::vector<std::string> Problems = execution::runProgram(View, Test, nullptr, nullptr, &Values);
  savePicture(Values, Runs, Problems);
  return Problems;
}

/// The lines beside a shader, or else those in its first comment.
static execution::ShaderTest readTestOf(const std::vector<std::string> &Files) {
  // The tests of all files of a program are merged into one. A .test file takes the place of the
  // shader's own comment. A .spv file is binary, so without a .test file it adds nothing.
  execution::ShaderTest Test;
  for (const std::string &File : Files) {
    auto Lines = MemoryBuffer::getFile(File + ".test");
    if (!Lines && !StringRef(File).endswith(".spv"))
      Lines = MemoryBuffer::getFile(File);
    if (!Lines)
      continue;
    execution::ShaderTest Own = execution::readShaderTest((*Lines)->getBuffer());
    // Must happen before the tests are merged, since afterwards nobody knows which shader a name
    // came from. In the test of shaders/a.comp, garden.bin becomes shaders/garden.bin; an absolute
    // path stays as it is.
    for (auto &[Address, Name] : Own.Files) { // they lie beside the shader
      SmallString<128> Path = sys::path::parent_path(File);
      sys::path::append(Path, Name);
      Name = sys::path::is_absolute(Name) ? Name : Path.str().str();
    }
    Test.add(std::move(Own));
  }
  return Test;
}

static const GpuCapabilities *getChip(const execution::CompileRequest &Request) {
  // Without --chip shaders are compiled for q100v1. The callers use the result without checking
  // for null, which relies on readCall having refused names from the command line that findChip
  // doesn't know.
  return findChip(Request.Chip.empty() ? "q100v1" : Request.Chip);
}

/// Does this part of the program capture outputs? Of separate programs the last one in front of the
/// rasteriser does.
static bool capturesOutputs(ArrayRef<std::string> Part, ArrayRef<std::string> Files,
                            const execution::ShaderTest &Test, StringRef EntryPoint) {
  if (Test.Captures.empty())
    return false;
  // A program that is built as a whole captures by its one build, and so does a single file.
  if (Part.size() > 1 || Files.size() == 1)
    return true;
  // Part must be a slice of Files itself, not a copy: its end then points to the file that
  // follows, or to the end of Files. For a.vert, a.geom and a.frag built separately, the vertex
  // shader is followed by another stage and doesn't capture, the geometry shader is followed by
  // the fragment shader and does, and the fragment shader never does.
  return getShaderStage(Part.front(), EntryPoint) != ShaderStage::Fragment &&
         (Part.end() == Files.end() ||
          getShaderStage(*Part.end(), EntryPoint) == ShaderStage::Fragment);
}

/// What the driver's options say about resources.
static void describeResources(execution::ProgramView &View, const ShaderRuns &Runs,
                              const GpuCapabilities &Chip) {
  const StringRef Options = Runs.Options;
  View.HasWideAddresses = Options.contains("Use64BitAddr=1");
  View.HasRobustBuffers = Runs.haveRobustBuffers();
  View.AvailableRegisters = Runs.getAvailableRegisters();
  View.AreScenesBound = Options.contains("UseIndirectASharp=0");
  // An option counts only if the chip has the feature as well. Elements of one byte go before
  // those of two when both are possible; with neither, the view keeps its own default.
  if (Options.contains("EnableNative8bSSBO=1") &&
      Chip.getFlag(ChipFlag::ZF_SUPPORTS_NATIVE_BYTE_BUFFERS))
    View.BufferElementBytes = 1;
  else if (Options.contains("Enable16BitStorage=1") &&
           Chip.getFlag(ChipFlag::ZF_BUFFER_SIZE_IN_FORMAT_ELEMENTS))
    View.BufferElementBytes = 2;
}

/// Who names a file shall not take its silence for a test that has passed. Returns false when more
/// was wanted than to compile it.
static bool noteUntested(const std::vector<std::string> &Files, const ShaderRuns &Runs) {
  // Programs found in a folder are passed over without a word, as long as nobody asked to see them
  // run.
  if (Runs.AreNamed || Runs.wantsToSeeRun())
    errs() << Files.front() << ": compiled, but not run: its test names no results; see --help\n";
  return !Runs.wantsToSeeRun();
}

/// Asks for the program's stages as a driver does, and runs them by the answers.
static bool runShaders(const std::vector<std::string> &Files,
                       ArrayRef<execution::CompileRequest> Requests, const ShaderRuns &Runs) {
  // Not const, since useBlockNames below changes the names in it. It is shared by all requests.
  execution::ShaderTest Test = readTestOf(Files);
  std::vector<ShaderSource> Shaders;
  if (!readShaders(Files, Runs.EntryPoint, Shaders)) // it says what is wrong with them
    return false;
  bool IsRight = true;
  auto Report = [&](const Twine &Problem) {
    errs() << Files.front() << ": " << Problem << '\n';
    IsRight = false;
  };
  // Names can be looked up only in source text. One SPIR-V file among the shaders is enough to
  // skip this, as its variables go by SET.BINDING.
  if (none_of(Shaders, [](const ShaderSource &Shader) { return Shader.IsSpirv; })) {
    std::vector<StringRef> Texts;
    for (const ShaderSource &Shader : Shaders)
      Texts.push_back(Shader.Buffer->getBuffer());
    for (const std::string &Name : execution::findStrangeNames(Test, Texts))
      Report("its test names " + Name + ", which isn't in the shader");
    execution::useBlockNames(Test, Texts);
  }
  for (const execution::CompileRequest &Request : Requests) {
    const std::string Where = Requests.size() == 1 ? "" : describe(Request);
    const GpuCapabilities *Chip = getChip(Request);
    // Answers live as long as their driver.
    std::vector<std::unique_ptr<ShaderDriver>> Drivers;
    execution::ProgramView View;
    describeResources(View, Runs, *Chip);
    bool IsDone = true;
    // Builds one part of the program with a driver of its own and adds its answer to View. The
    // driver hears of all shaders through setProgram even when Part is a single stage. Assembly,
    // program, captures and constants have to be set before buildProgram.
    auto Build = [&](ArrayRef<std::string> Part) {
      ShaderDriver &Driver = *Drivers.emplace_back(std::make_unique<ShaderDriver>(
          Chip->getChipId(), Request.OptLevel, Runs.Options, Runs.Record));
      Driver.setAssembly(Runs.Pipelines);
      Driver.setProgram(Shaders);
      std::vector<uint32_t> Stages;
      for (const std::string &File : Part)
        Stages.push_back(getShaderStage(File, Runs.EntryPoint));
      // The same answer goes to the driver and into the question, so that both agree on whether
      // this part captures.
      const bool Captures = capturesOutputs(Part, Files, Test, Runs.EntryPoint);
      if (Captures)
        Driver.setCaptures(Test.Captures, !Test.CapturesApart);
      Driver.setConstants(Test.Constants);
      execution::ProgramQuestion Question(Stages, Captures);
      // buildProgram stores the answer through this pointer. As it begins with null, a build that
      // brought none can be told from one that did.
      void *Answer = nullptr;
      const BuiltProgram Program =
          buildProgram(Driver, Part, Runs.EntryPoint, false, {{Question.getTree(), &Answer}});
      // A part that fails doesn't stop the others from being built, so their problems are reported
      // in the same run. The program as a whole is given up after the last part.
      if (Program.IsDone && Answer)
        View.add(Question.read(Answer, Chip->getChipId()));
      else
        IsDone = false;
      View.Numbers = Driver.getResourceNumbers();
      if (const std::string Problem = checkRecords(Program.Objects); !Problem.empty())
        Report(Where + Problem);
    };
    if (Runs.Pipelines == Assembly::Separate)
      for (size_t I = 0; I != Files.size(); ++I)
        Build(ArrayRef<std::string>(Files).slice(I, 1));
    else
      Build(Files);
    if (!IsDone) {
      Report(Where + "there is no program");
      continue;
    }
    // Checked before asking for results, so a program that is only compiled can be wrong, too.
    for (const std::string &Problem : execution::checkProgram(View))
      Report(Where + Problem);
    // A test that names an error but no results is still run. With --picture or -v, a test that
    // has neither makes noteUntested return false, and the program is wrong.
    if (Test.Results.empty() && Test.Error.empty()) { // it was only to be compiled
      IsRight &= noteUntested(Files, Runs);
      continue;
    }
    // The condition also sets View.IsSpirv, which stays true once a .spv file has been met, so the
    // files after it are numbered, too. Source text is numbered only with GLAPIType=1. The view is
    // new for each request, so this is done again each time.
    for (const std::string &File : Files)
      if (auto Module = MemoryBuffer::getFile(File);
          Module && ((View.IsSpirv |= StringRef(File).endswith(".spv")) ||
                     StringRef(Runs.Options).contains("GLAPIType=1")))
        View.BufferSlots.merge(execution::numberStorageBuffers((*Module)->getBuffer()));
    // Filled by stage while the program runs. It stays empty for a picture or without --cycles,
    // and then the loop at the end finds no stage to print.
    execution::StageCycles Cycles;
    for (const std::string &Problem :
         !Runs.Picture.empty()
             ? drawPicture(View, Test, Runs)
             : execution::runProgram(View, Test, Runs.IsVerbose ? &outs() : nullptr,
                                     Runs.CyclesAs == CycleReport::None ? nullptr : &Cycles))
      Report(Where + Problem);
    for (const std::string &File : Files)
      if (auto Stage = Cycles.find(getShaderStage(File, Runs.EntryPoint)); Stage != Cycles.end())
        printCycles(Runs.CyclesAs, Where + File, Stage->second);
  }
  return IsRight;
}

/// The same with a ray for each pixel.
static std::vector<std::string> drawRays(const BuiltRayPipeline &Pipeline,
                                         const PipelineLayout::Numbers &Numbers,
                                         execution::ShaderTest Test, const ShaderRuns &Runs) {
  // Test is a copy, so the canvas and the launch size don't reach the next request. Unlike
  // drawPicture there are no groups to divide by: the launch has the picture's width and height in
  // rays.
  prepareCanvas(Test, Runs);
  Test.Launch[0] = Runs.Width;
  Test.Launch[1] = Runs.Height;
  execution::TestValues Values;
  std::vector<std::string> Problems =
      execution::runRayPipeline(Pipeline, Numbers, Test, nullptr, &Values);
  savePicture(Values, Runs, Problems);
  return Problems;
}

/// The test stands beside the ray-generation shader. Without one the pipeline is only compiled.
static bool runRays(const std::vector<std::string> &Files,
                    ArrayRef<execution::CompileRequest> Requests, const ShaderRuns &Runs) {
  const execution::ShaderTest Test = readTestOf(Files);
  // One .test file beside any of the shaders is enough. Its mere existence counts here, not
  // whether it names results.
  const bool HasTest =
      any_of(Files, [](const std::string &File) { return sys::fs::exists(File + ".test"); });
  // Asking for cycles makes the outcome wrong from the start, but the pipeline is still built and
  // run, so other problems show as well.
  bool IsRight = Runs.CyclesAs == CycleReport::None;
  if (!IsRight)
    errs() << Files.front() << ": the cycles of rays aren't counted\n";
  for (const execution::CompileRequest &Request : Requests) {
    const std::string Where = Requests.size() == 1 ? "" : describe(Request);
    const GpuCapabilities *Chip = getChip(Request);
    // One driver serves all shaders of the pipeline and is used again for the shared search, so it
    // has to outlive both steps.
    ShaderDriver Driver(Chip->getChipId(), Request.OptLevel, Runs.Options, Runs.Record);
    Driver.setConstants(Test.Constants);
    BuiltRayPipeline Pipeline = buildRayPipeline(Driver, Files, Runs.EntryPoint);
    // Taken before addSharedSearch uses the same driver, so these are the numbers as the
    // pipeline's own build left them.
    const PipelineLayout::Numbers Numbers = Driver.getResourceNumbers();
    if (Pipeline.needsSearch())
      addSharedSearch(Driver, Pipeline);
    Pipeline.AreScenesBound = StringRef(Runs.Options).contains("UseIndirectASharp=0");
    Pipeline.HasRobustBuffers = Runs.haveRobustBuffers();
    std::vector<std::string> Problems;
    if (!Pipeline.IsDone)
      Problems = {"doesn't compile: " + Pipeline.Log + Pipeline.Messages};
    else if (!Runs.Picture.empty())
      Problems = drawRays(Pipeline, Numbers, Test, Runs);
    else if (HasTest)
      Problems =
          execution::runRayPipeline(Pipeline, Numbers, Test, Runs.IsVerbose ? &outs() : nullptr);
    else
      IsRight &= noteUntested(Files, Runs);
    // Messages of a pipeline that was built are shown only if something went wrong later. When the
    // build itself failed, they are in its problem already and would be printed twice.
    if (Pipeline.IsDone && !Problems.empty() && !Pipeline.Messages.empty())
      Problems.push_back(Pipeline.Messages);
    for (const std::string &Problem : Problems)
      errs() << Files.front() << ": " << Where << Problem << '\n';
    IsRight &= Problems.empty();
  }
  return IsRight;
}

//===----------------------------------------------------------------------===//
// The command line
//===----------------------------------------------------------------------===//

struct Call {
  // Options has each accepted option with its values, word by word, so that findRuns can pass them
  // on and printCall can print them. --jobs, --plain and --list are left out.
  Words Options, Files;
  execution::CompileRequest Request;
  ShaderRuns Runs;
  Words Switches;
  bool IsForAll = false, IsVerified = false, IsInterpreted = false, IsPlain = false,
       IsListed = false;
  // The request has a level even if none was given, so with --all this tells `-O2` on the command
  // line from the default.
  bool HasLevel = false;
  // hardware_concurrency may return 0 when the number isn't known, and with 0 processes runAll
  // could never start one.
  unsigned NumProcesses = std::max(1u, std::thread::hardware_concurrency());
  uint32_t Seconds = 0, StackKB = 0; ///< 0: as the process has them
  // Empty while the line can be read. Otherwise run prints it and returns 2, and a child process
  // counts its run as wrong.
  std::string Problem;
};

/// Only reads them: what holds for the whole process is set when programs run.
static Call readCall(const Words &Line) {
  Call Command;
  execution::CompileRequest &Request = Command.Request;
  ShaderRuns &Runs = Command.Runs;
  for (size_t I = 0; I != Line.size(); ++I) {
    const size_t First = I;
    const StringRef Word = Line[I];
    // Parsing goes on after a failure, and a later one overwrites the text, so the last problem is
    // the one that is reported.
    auto Fail = [&](const Twine &Text) { Command.Problem = (Word + Text).str(); };
    auto TakesValue = [&](StringRef Name, size_t NumValues = 1) {
      if (Word != Name || I + NumValues >= Line.size())
        return false;
      I += NumValues;
      return true;
    };
    auto TakesNumber = [&](StringRef Name, uint32_t &Number) {
      if (!TakesValue(Name))
        return false;
      // getAsInteger returns true when it fails. 0 is refused as well, since it stands for no
      // limit in Seconds and StackKB. The result is true even for a bad number, or the last branch
      // would replace this message with its own.
      if (StringRef(Line[I]).getAsInteger(10, Number) || !Number)
        Fail(" " + Line[I] + ": write a number");
      return true;
    };
    if (!Word.startswith("-")) {
      Command.Files.push_back(Word.str());
      continue;
    }
    // These two and --jobs concern the process that starts the others. They skip the copy into
    // Options, so they aren't handed to the children, and run doesn't take them for options that
    // override the `run` lines of a named file.
    if (Word == "--plain" || Word == "--list") {
      (Word == "--plain" ? Command.IsPlain : Command.IsListed) = true;
      continue;
    }
    if (TakesNumber("--jobs", Command.NumProcesses))
      continue;
    if (TakesValue("--chip")) {
      Request.Chip = Line[I];
      if (!findChip(Request.Chip))
        Fail(" " + Line[I] + ": there is none; zcc --list-chips prints them");
    } else if (TakesValue("--picture", 2)) {
      Runs.Picture = Line[I - 1];
      // Without an x the height is empty, and getAsInteger fails on it just as on letters.
      const auto [Width, Height] = StringRef(Line[I]).split('x');
      if (Width.getAsInteger(10, Runs.Width) || Height.getAsInteger(10, Runs.Height) ||
          Runs.Width % 8 || Runs.Height % 8 || !Runs.Width || !Runs.Height)
        Fail(" " + Line[I] + ": write its size in multiples of 8, such as 320x192");
      // A bare file name has no parent path; the current folder is checked in its place.
      const StringRef Folder = sys::path::parent_path(Runs.Picture);
      if (!sys::fs::can_write(Folder.empty() ? "." : Folder)) // known before it is drawn
        Fail(" " + Runs.Picture + ": its folder can't be written");
    } else if (Word == "--separate") {
      Runs.Pipelines = Assembly::Separate;
    } else if (TakesValue("--option")) {
      CommandLine Parsed;
      if (Error Problem = parseOption(Line[I], Parsed))
        Command.Problem = toString(std::move(Problem));
      for (const CodeGenOption &Option : Parsed.Options) {
        // Options of the code generator are kept by number, so the same one given again replaces
        // the earlier value. Those of the driver are appended to the text below.
        Request.Options[Option.Number] = Option.Value;
        if (Option.IsText)
          Fail(" " + Line[I] + ": here options are numbers");
      }
      for (const DriverOption &Option : Parsed.DriverOptions)
        Runs.Options += Option.Name + "=" + Option.Value + " ";
    } else if (TakesValue("--switch")) {
      Command.Switches.push_back(Line[I]);
    } else if (Word == "--stored") {
      Runs.Pipelines = Assembly::Stored;
    } else if (Word == "--libraries") {
      Runs.Pipelines = Assembly::OfCode;
    } else if (Word == "--libraries=modules") {
      Runs.Pipelines = Assembly::OfModules;
    } else if (Word == "--replayed") {
      Runs.Record = Recording::Checked;
    } else if (Word == "--all") {
      Command.IsForAll = true;
    } else if (Word == "--verify") {
      Command.IsVerified = true;
    } else if (Word == "--interpret") {
      Command.IsInterpreted = true;
    } else if (TakesValue("--entry")) {
      Runs.EntryPoint = Line[I];
    } else if (Word == "--cycles") {
      Runs.CyclesAs = CycleReport::Summary;
    } else if (Word == "--cycles=words") {
      Runs.CyclesAs = CycleReport::Words;
    } else if (Word == "--cycles=table") {
      Runs.CyclesAs = CycleReport::Table;
    } else if (Word == "-v") {
      Runs.IsVerbose = true;
    } else if (Word.size() == 3 && Word.startswith("-O") && Word[2] >= '0' && Word[2] <= '3') {
      // Just one digit from 0 to 3 gets here; -O4 or -O22 end in the last branch as unknown.
      Request.OptLevel = Word[2] - '0';
      Command.HasLevel = true;
    } else if (!TakesNumber("--seconds", Command.Seconds) &&
               !TakesNumber("--stack", Command.StackKB)) {
      Fail(" isn't known here, or lacks its value; see --help");
    }
    Command.Options.insert(Command.Options.end(), Line.begin() + First, Line.begin() + I + 1);
  }
  return Command;
}

/// Sets what holds for all that this process does from now on.
static bool setProcess(const Call &Command) {
  // Changes only the soft limit, and cuts it to the hard one, as setrlimit would refuse a soft
  // limit above that.
  auto Limit = [](auto Resource, rlim_t Value) {
    rlimit Limits;
    getrlimit(Resource, &Limits);
    Limits.rlim_cur = std::min(Value, Limits.rlim_max);
    setrlimit(Resource, &Limits);
  };
  // Beyond this time the system sends SIGXCPU. Processes::noteAlone looks for that signal, so that
  // programs which only took too long together aren't called wrong.
  if (Command.Seconds)
    Limit(RLIMIT_CPU, Command.Seconds);
  if (Command.StackKB)
    Limit(RLIMIT_STACK, rlim_t(Command.StackKB) * 1024);
  if (Command.IsVerified)
    execution::verifyMachineCode();
  // A switch stays set until the process ends. That is why each `run` line with options needs a
  // process of its own.
  for (const std::string &Switch : Command.Switches)
    if (!execution::setSwitch(Switch)) {
      errs() << "zgpu-exec: --switch " << Switch
             << ": there is none, or it can't have this value\n";
      return false;
    }
  return true;
}

static std::vector<execution::CompileRequest> getRequests(const Call &Command) {
  const execution::CompileRequest &Own = Command.Request;
  if (!Command.IsForAll)
    return {Own};
  std::vector<execution::CompileRequest> Requests;
  // `--all` alone gives 16 requests, four chips at four levels. With a --chip the loop ends after
  // its first round, which has used that chip, and four are left. With a level there is one for
  // each chip.
  for (std::string Chip : {"p1100v1", "p240v1", "o100v1", "q100v1"}) {
    if (!Own.Chip.empty() && !Requests.empty())
      break;
    for (unsigned Level = 0; Level <= 3; ++Level)
      if (!Command.HasLevel || Level == Own.OptLevel)
        Requests.push_back({Own.Chip.empty() ? Chip : Own.Chip, Level, Own.Options});
  }
  return Requests;
}

/// Shaders that can follow one another belong together.
static std::vector<Words> splitIntoPrograms(const Words &Files, StringRef EntryPoint) {
  std::vector<Words> Programs;
  // The stages that the last program has so far. A second shader of the same stage can't join it,
  // and begins a new program.
  std::set<uint32_t> Stages;
  bool IsOpen = false; // may the next file belong to the last program?
  for (const std::string &File : Files) {
    bool IsNext = false;
    if (!isShaderFile(File)) {
      IsOpen = false;
    } else if (isRayShaderFile(File)) { // a pipeline begins with its ray-generation shader
      // IsOpen is tested first, because Programs is empty before the first file and back() would
      // have nothing to return.
      IsNext = IsOpen && !StringRef(File).endswith(".rgen.spv") &&
               isRayShaderFile(Programs.back().front());
      IsOpen = true;
    } else {
      const uint32_t Stage = getShaderStage(File, EntryPoint);
      // a.vert a.frag b.vert become two programs, as a vertex stage is there already. a.vert
      // a.comp a.frag become three: the compute shader stands alone and closes the program, so the
      // fragment shader can't join the vertex shader.
      IsNext = IsOpen && !isRayShaderFile(Programs.back().front()) && !Stages.count(Stage) &&
               Stage != ShaderStage::Compute;
      if (!IsNext)
        Stages.clear();
      Stages.insert(Stage);
      IsOpen = Stage != ShaderStage::Compute;
    }
    if (!IsNext)
      Programs.emplace_back();
    Programs.back().push_back(File);
  }
  return Programs;
}

static bool runPrograms(const Call &Command, ArrayRef<Words> Programs) {
  const std::vector<execution::CompileRequest> Requests = getRequests(Command);
  bool IsRight = true;
  for (const Words &Files : Programs) {
    const std::string &First = Files.front();
    const bool IsShader = isRayShaderFile(First) || isShaderFile(First);
    // The first file speaks for all: both ways of finding programs leave a module by itself, never
    // beside shaders. Shaders can't be interpreted, and modules can't draw; either one is
    // reported, and the other programs still run.
    if (IsShader ? Command.IsInterpreted : !Command.Runs.Picture.empty()) {
      errs() << First
             << (IsShader ? ": only modules (.ll) can be interpreted\n"
                          : ": only shaders draw a picture\n");
      IsRight = false;
    } else if (isRayShaderFile(First))
      IsRight &= runRays(Files, Requests, Command.Runs);
    else if (isShaderFile(First))
      IsRight &= runShaders(Files, Requests, Command.Runs);
    else if (Command.IsInterpreted)
      IsRight &= interpretFile(First);
    else
      IsRight &= runFile(First, Requests, Command.Runs.IsVerbose, Command.Runs.CyclesAs);
  }
  return IsRight;
}

/// All runs of these programs, as their tests and the command line want them.
static std::vector<TestRun> findRuns(const Call &Command, ArrayRef<Words> Programs) {
  constexpr size_t MostTogether = 8;
  std::vector<TestRun> Runs, Together;
  for (const Words &Program : Programs) {
    std::vector<Words> Lines = readRunLines(Program);
    // An empty line stands for a bare `run`, so a program without any `run` line is treated as if
    // it had one.
    if (Lines.empty())
      Lines.emplace_back();
    for (const Words &Line : Lines) {
      // Gets only the options of its line, not those of the command line. A program with several
      // lines appears once for each.
      if (!Line.empty() && !Command.IsPlain)
        Runs.push_back({Line, {Program}});
      // Lines with options stop here in either case; with --plain they were not added above, and
      // so are dropped.
      if (!Line.empty())
        continue;
      // 20 such programs make groups of 8, 8 and 4. With --all each program has its own group, as
      // it is compiled up to 16 times.
      if (Together.empty() || Together.back().Programs.size() == MostTogether || Command.IsForAll)
        Together.push_back({Command.Options, {}});
      Together.back().Programs.push_back(Program);
    }
  }
  // Runs with options of their own come first, and the groups follow.
  append_range(Runs, Together);
  return Runs;
}

/// Returns the exit code.
static int run(Call Command) {
  if (Command.Files.empty() || !Command.Problem.empty()) {
    errs() << "zgpu-exec: "
           << (Command.Problem.empty() ? "which files? See --help" : Command.Problem) << '\n';
    return 2;
  }
  bool HasFolder = false, HasRunLines = false;
  std::vector<Words> Programs;
  Words Files;
  for (const std::string &File : Command.Files) {
    if (!sys::fs::is_directory(File)) {
      Files.push_back(File);
      continue;
    }
    HasFolder = true;
    Expected<std::vector<Words>> Found = findPrograms(File);
    if (!Found) {
      errs() << "zgpu-exec: " << toString(Found.takeError()) << '\n';
      return 2;
    }
    append_range(Programs, std::move(*Found));
  }
  // Looks only at the files that were named; what folders contain isn't checked against --entry.
  if (Error Problem = checkEntryPoint(Command.Runs.EntryPoint, Files)) {
    errs() << "zgpu-exec: " << toString(std::move(Problem)) << '\n';
    return 2;
  }
  for (const Words &Program : splitIntoPrograms(Files, Command.Runs.EntryPoint)) {
    // One `run` line in any of the named files is enough to send all of them through findRuns.
    HasRunLines |= !readRunLines(Program).empty();
    Programs.push_back(Program);
  }
  // Holds only for programs that run in this process. The children parse their options anew, and
  // there it stays false.
  Command.Runs.AreNamed = !HasFolder;
  // Who gives options for a file wants these, not those of its test.
  if (!HasFolder && !Command.IsListed && (!HasRunLines || !Command.Options.empty()))
    return setProcess(Command) ? !runPrograms(Command, Programs) : 2;
  const std::vector<TestRun> Runs = findRuns(Command, Programs);
  // Either the folders have no programs, or --plain has dropped all of their runs.
  if (Runs.empty()) {
    errs() << "zgpu-exec: there are no programs in " << join(Command.Files, " ") << '\n';
    return 2;
  }
  if (Command.IsListed) {
    // Groups are taken apart here, so each printed call repeats one program by itself.
    for (const TestRun &Run : Runs)
      for (const Words &Program : Run.Programs)
        outs() << printCall(Run.Options, Program) << '\n';
    return 0;
  }
  // The processes are copies of this one: what a first context sets up is there for all of them.
  ShaderDriver(/*ChipId=*/0x51010000, /*OptLevel=*/2, /*Options=*/"");
  const bool IsRight = runAll(Runs, Command.NumProcesses, [](const TestRun &Run) {
    // A TestRun has its options as plain words, so the child parses them like a command line. The
    // programs come from Run.Programs; whatever files Own might have are ignored.
    const Call Own = readCall(Run.Options);
    if (!Own.Problem.empty())
      errs() << "a `run` line of the test can't be read: " << Own.Problem << '\n';
    // The order matters: nothing may run before the limits and switches are set. False becomes
    // exit code 1 of the child, by which runAll knows that the run was wrong.
    return Own.Problem.empty() && setProcess(Own) && runPrograms(Own, Run.Programs);
  });
  return !IsRight;
}

int main(int NumWords, char **Line) {
  int Code = 0;
  // --help counts wherever it stands, even where an option would expect its value, and then
  // nothing is parsed or run.
  if (any_of(makeArrayRef(Line, NumWords),
             [](StringRef Word) { return Word == "--help" || Word == "-h"; }))
    outs() << Help;
  else
    Code = run(readCall({Line + 1, Line + NumWords}));
  // If finishOutput reports a failure, the exit code is 1, whatever run has returned, even 2.
  return finishOutput("zgpu-exec") ? Code : 1;
}
