#include "RayPrograms.h"
#include "Findings.h"
#include "Foundation/Chips.h"
#include "Foundation/RayPipelineRecord.h"
#include "Foundation/RayStages.h"
#include "Foundation/StageRecords.h"
#include "Inspection.h"
#include "Metadata/Records/StructureTrees.h"
#include "Programs.h"
#include "Results.h"
#include "ShaderObject/ShaderObject.h"
#include "Sources.h"
#include "zcc/LinkRecords.h"
#include "zcc/RayLaunch.h"
#include "llvm/Support/FileSystem.h"
#include "llvm/Support/Path.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Files
//===----------------------------------------------------------------------===//

namespace {

struct RayShaderKind {
  StringLiteral Extension;
  uint32_t Kind;
  uint32_t Model; ///< of its entry points in SPIR-V
};

} // namespace

// The extension is what stays in front of .spv. Model is compared with the entry points of a
// module, so a file only gets those that fit its name.
static constexpr RayShaderKind RayShaderKinds[] = {
    {".rgen", RayStage::RayGeneration, 5313}, {".rint", RayStage::Intersection, 5314},
    {".rahit", RayStage::AnyHit, 5315},       {".rchit", RayStage::ClosestHit, 5316},
    {".rmiss", RayStage::Miss, 5317},         {".rcall", RayStage::Callable, 5318}};

static const RayShaderKind *findRayShaderKind(StringRef File) {
  if (!File.consume_back(".spv"))
    return nullptr;
  const StringRef Extension = sys::path::extension(File);
  const auto *Found =
      find_if(RayShaderKinds, [&](const RayShaderKind &K) { return K.Extension == Extension; });
  return Found == std::end(RayShaderKinds) ? nullptr : Found;
}

static uint32_t getRayStage(StringRef File) {
  const RayShaderKind *Kind = findRayShaderKind(File);
  return Kind ? Kind->Kind : uint32_t(RayStage::None);
}

bool isRayShaderFile(StringRef File) { return getRayStage(File) != RayStage::None; }

//===----------------------------------------------------------------------===//
// What a driver gives
//===----------------------------------------------------------------------===//

/// The compiler names the searches for hits behind this.
static std::string nameSearches(StringRef Folder) { return ("ShaderName=" + Folder + "/0 ").str(); }

namespace {

/// What a request says of its ray pipeline.
class RayRecords {
public:
  /// The shaders' objects go to Folder, under their numbers.
  RayRecords(ArrayRef<ShaderSource> Shaders, StringRef Folder,
             const std::map<uint32_t, std::vector<uint32_t>> &Values) {
    // The records point into each other's vectors, so each vector is complete before somebody
    // takes an address in it: Constants before the stages take its data, Files before Places take
    // their characters, Places before the stages point to them. Appending to one of them later
    // could leave pointers to freed memory. The words stay in the caller's map and the code in the
    // buffers of Shaders, so both must outlive the request.
    for (const auto &[Id, Words] : Values) {
      zcc::input::SPECIALIZATION_VALUES &Constant = Constants.emplace_back();
      Constant.shaderStageMask = zcc::AllStages;
      Constant.resourceIdentityType = 1; // by its id
      Constant.resourceConstantId = Id;
      Constant.resourceValue = reinterpret_cast<const char *>(Words.data());
      Constant.resourceValueSize = Words.size() * sizeof(uint32_t);
    }
    for (size_t I = 0; I != Shaders.size(); ++I)
      Files.push_back((Folder + "/" + Twine(I)).str());
    // This needs a loop of its own: a short string keeps its characters inside the object, and
    // these would move when Files grows.
    for (const std::string &File : Files)
      Places.push_back({File.c_str()});
    for (size_t I = 0; I != Shaders.size(); ++I) {
      zcc::input::RTSHADERSTAGE &Stage = addStage(getRayStage(Shaders[I].File));
      Stage.pName = Shaders[I].EntryPoint.c_str();
      Stage.shaderSource = Shaders[I].Buffer->getBufferStart();
      Stage.shaderSize = Shaders[I].Buffer->getBufferSize();
      Stage.specializationCount = Constants.size();
      Stage.specializationValues = Constants.data();
      Stage.CIStage = &Places[I];
      // A running number instead of a checksum. The first shader gets 1, so that none has 0 and no
      // two are the same.
      Stage.shaderCRC = I + 1;
    }
  }
  // The two references below hold addresses of members, and so do the tags from getOptions. A copy
  // would go on pointing into the first object.
  RayRecords(const RayRecords &) = delete;

  // The reference is good until the next call, which may move the stages. The name is a default
  // that the constructor replaces and a stage without a source keeps.
  zcc::input::RTSHADERSTAGE &addStage(uint32_t Kind) {
    zcc::input::RTSHADERSTAGE &Stage = Stages.emplace_back();
    Stage.stage = Kind;
    Stage.pName = "main";
    return Stage;
  }

  /// Valid as long as the records.
  std::vector<zcc::OptionTag> getOptions() {
    // The list is filled this late because addStage may have moved the stages. Call this after the
    // last stage was added; StageReference already has the address of StageList.
    StageList = {uint32_t(Stages.size()), Stages.data()};
    return {
        {zcc::CompileOption::RayShaderStagesVk, 0, reinterpret_cast<uint64_t>(&StageReference)},
        {zcc::CompileOption::HardwareBufferList, 0, reinterpret_cast<uint64_t>(&BufferReference)}};
  }

private:
  std::vector<std::string> Files;
  std::vector<zcc::input::RTCOMPILERINTERNAL> Places;
  std::vector<zcc::input::SPECIALIZATION_VALUES> Constants;
  std::vector<zcc::input::RTSHADERSTAGE> Stages;
  zcc::input::RTSHADERSTAGES StageList;
  const zcc::RayLaunchBuffers Buffers{/*First=*/0};
  const zcc::StructuredOptionRef StageReference = {0, &StageList, 1},
                                 BufferReference = {0, &Buffers.list, 1};
};

} // namespace

/// A logged request names the places for its objects, which are none here. Each shader gets one in
/// Folder. Kinds gets what the shaders are.
static std::string nameObjects(StringRef Options, StringRef Folder, std::vector<uint32_t> &Kinds) {
  // Each round copies the text up to a stage's end tag and leaves the tag itself in Options. It
  // can't be found as a start again, since "</Stage>" doesn't contain "<Stage", and it is copied
  // with the text in front of the next stage or with the rest.
  std::string Text;
  for (;;) {
    const size_t Start = Options.find("<Stage");
    const size_t End = Start == StringRef::npos ? Start : Options.find("</Stage>", Start);
    // No complete stage is left. The rest stays as it is, and the options that make the compiler
    // write objects go behind it.
    if (End == StringRef::npos)
      return (Text + Options + "\nDumpObjFile=1\n" + nameSearches(Folder)).str();
    const StringRef Stage = Options.slice(Start, End);
    uint32_t Kind = RayStage::None;
    // Without a number Kind stays None. The stage is still counted, so that the numbers in the
    // names and the positions in Kinds don't drift apart.
    Stage.split("stage=\"").second.consumeInteger(10, Kind);
    const std::string Name = (Folder + "/" + Twine(Kinds.size())).str();
    Kinds.push_back(Kind);

    Text += Options.take_front(Start);
    constexpr StringLiteral Place = "fileName=\"";
    const size_t Given = Stage.find(Place);
    // Only the text between the quotes is exchanged: fileName="old" in the second stage becomes
    // fileName="Folder/1". The name has no .o, which takeObjects expects the written file to have.
    if (Given != StringRef::npos)
      Text += Stage.take_front(Given + Place.size()).str() + Name +
              Stage.drop_front(Stage.find('"', Given + Place.size())).str();
    else // a slash stands between attributes as well as a blank, which may be one of several kinds
      Text += Stage.str() + "<CIStage/fileName=\"" + Name + "\"/>";
    Options = Options.drop_front(End);
  }
}

// Moves a file into memory. One that isn't there gives an empty string, which the callers take as
// "no object" and not as an error.
static std::string takeFile(const Twine &Path) {
  ErrorOr<std::unique_ptr<MemoryBuffer>> Buffer = MemoryBuffer::getFile(Path);
  if (!Buffer)
    return "";
  sys::fs::remove(Path);
  return (*Buffer)->getBuffer().str();
}

/// Takes the searches for hits that the compiler has written.
static void takeSearches(BuiltRayPipeline &Pipeline, StringRef Folder) {
  // The 0 in these names is the one that nameSearches puts behind the folder. Not every state
  // needs a file; those without one are skipped.
  for (uint32_t SubState = 1; SubState <= 3; ++SubState)
    if (std::string Object = takeFile(Folder + "/0-stage-" + Twine(uint32_t(RayStage::Traversal)) +
                                      "-ss-" + Twine(SubState) + ".o");
        !Object.empty())
      Pipeline.Traversals.push_back({"", RayStage::Traversal, std::move(Object), ""});
  // This removes the folder only when it is empty, so the shaders' own objects have to be taken
  // before.
  sys::fs::remove(Folder);
}

/// Takes the objects that the compiler has written for the pipeline's shaders.
static void takeObjects(BuiltRayPipeline &Pipeline, StringRef Folder) {
  // A shader may leave an object of its own, the whole pipeline as a compute shader, both or
  // neither. IsDone can only be cleared below, never set, so the driver's result has to be
  // assigned before this call.
  for (size_t I = 0; I != Pipeline.Shaders.size(); ++I) {
    const std::string Name = (Folder + "/" + Twine(I)).str();
    Pipeline.Shaders[I].Object = takeFile(Name + ".o");
    Pipeline.Shaders[I].ComputeObject = takeFile(Name + ".uber.o");
  }
  takeSearches(Pipeline, Folder);
  // Other shaders may have moved into this one. Messages say why there is none.
  Pipeline.IsDone &= none_of(Pipeline.Shaders, [](const RayObjects &Shader) {
    return Shader.Kind == RayStage::RayGeneration && Shader.Object.empty();
  });
}

/// The wanted entry point when the module has it, or else the first one of the file's kind.
static std::string chooseEntryPoint(const ShaderSource &Shader, StringRef Wanted) {
  // File must be the name of a ray shader, or there is no kind to compare with. Entry points of
  // other stages go first, so a wanted name counts only with the right stage: if "hit" is an
  // any-hit shader (5315), a .rchit.spv file ignores it and takes its first entry point with 5316.
  std::vector<SpirvEntryPoint> Entries = getEntryPoints(Shader.Buffer->getBuffer());
  erase_if(Entries, [&](const SpirvEntryPoint &Entry) {
    return Entry.Model != findRayShaderKind(Shader.File)->Model;
  });
  if (any_of(Entries, [&](const SpirvEntryPoint &Entry) { return Entry.Name == Wanted; }))
    return Wanted.str();
  // The compiler says what is wrong with a module that has none.
  return Entries.empty() ? "main" : Entries.front().Name;
}

/// What is wrong is printed, or in the log.
static bool readRayShaders(ArrayRef<std::string> Files, StringRef EntryPoint,
                           std::vector<ShaderSource> &Shaders, std::string &Log) {
  for (const std::string &File : Files) {
    ShaderSource &Shader = Shaders.emplace_back();
    Shader.File = File;
    Shader.Stage = getShaderTypeOfRayStage(getRayStage(File));
    Shader.IsSpirv = true;
    Shader.Buffer = readFile(File);
    if (!Shader.Buffer)
      return false;
    Shader.EntryPoint = chooseEntryPoint(Shader, EntryPoint);
  }
  // One shader with the wanted name is enough, as the others fall back to their first entry point.
  // Without this check a misspelt name would go unnoticed, because then all of them fall back.
  if (EntryPoint.empty() ||
      any_of(Shaders, [&](const ShaderSource &S) { return S.EntryPoint == EntryPoint; }))
    return true;
  Log = ("no shader has an entry point " + EntryPoint + " of its kind").str();
  return false;
}

BuiltRayPipeline buildRayPipeline(ShaderDriver &Driver, ArrayRef<std::string> Files,
                                  StringRef EntryPoint, StringRef Options,
                                  ArrayRef<zcc::OptionTag> More) {
  BuiltRayPipeline Pipeline;
  std::vector<ShaderSource> Shaders;
  if (!readRayShaders(Files, EntryPoint, Shaders, Pipeline.Log))
    return Pipeline;
  SmallString<64> Folder;
  if (sys::fs::createUniqueDirectory("zcc-rays", Folder)) {
    Pipeline.Log = "there is no room for the pipeline's objects";
    return Pipeline;
  }
  // The order is that of Files, like the numbers that RayRecords gives, since takeObjects joins
  // shaders and objects by position.
  for (const std::string &File : Files)
    Pipeline.Shaders.push_back({File, getRayStage(File), "", ""});
  // Tags holds addresses inside Records, which therefore has to live until the request is done.
  RayRecords Records(Shaders, Folder, Driver.getConstants());
  std::vector<zcc::OptionTag> Tags = Records.getOptions();
  append_range(Tags, More);
  // Assigns the base part only, so the shaders that were entered above stay.
  static_cast<RequestResult &>(Pipeline) =
      Driver.compileRayPipeline(Shaders, (Options + " " + nameSearches(Folder)).str(), Tags);
  takeObjects(Pipeline, Folder);
  return Pipeline;
}

/// The searches leave out what pipelines may leave out: 2 triangles, 3 boxes.
static uint32_t getSearchKind(const BuiltRayPipeline &Pipeline) {
  // The first readable object with a pipeline record decides for the whole pipeline. Bit 0x200 is
  // tested first: 0x300 gives 3, 0x100 gives 2 and 0 gives 1, which is also the answer when there
  // is no record.
  for (const RayObjects &Shader : Pipeline.Shaders) {
    ShaderObject Object;
    if (Shader.Object.empty() || !readShaderObject(Shader.Object, Object))
      continue;
    for (const RayPipelineRecord &Record : Object.records<RayPipelineRecord>(SECT_RAY_PIPELINE))
      return Record.skippedGeometry & 0x200 ? 3 : Record.skippedGeometry & 0x100 ? 2 : 1;
  }
  return 1;
}

// A compute object contains the whole pipeline, its search included, so one of them is enough to
// need no other.
bool BuiltRayPipeline::needsSearch() const {
  return IsDone && Traversals.empty() &&
         none_of(Shaders, [](const RayObjects &Shader) { return !Shader.ComputeObject.empty(); });
}

// Sends a request without shaders, whose only stage is the search. It doesn't touch IsDone: when
// no search comes out, Traversals stays empty, needsSearch stays as it was, and the compiler's
// words are in Messages.
void addSharedSearch(ShaderDriver &Driver, BuiltRayPipeline &Pipeline) {
  SmallString<64> Folder;
  if (sys::fs::createUniqueDirectory("zcc-rays", Folder))
    return;
  RayRecords Records({}, Folder, {});
  // The kind goes above the lower 16 bits, which hold the stage: kind 3 gives 0x30000 together
  // with the number of Traversal.
  Records.addStage(getSearchKind(Pipeline) << 16 | RayStage::Traversal);
  const RequestResult Result =
      Driver.compileRayPipeline({}, nameSearches(Folder), Records.getOptions());
  Pipeline.Messages += Result.Log + Result.Messages;
  takeSearches(Pipeline, Folder);
}

//===----------------------------------------------------------------------===//
// Printing
//===----------------------------------------------------------------------===//

/// A shader that waits for other rays has a state for each place where it goes on.
static void printStates(StringRef Bytes) {
  // The numbers are words from the start of the code, printed in front of the program so that a
  // reader can find the places in it.
  ShaderObject Object;
  if (!readShaderObject(Bytes, Object))
    return;
  const auto States = Object.records<SubstateRecord>(SECT_SUBSTATES);
  for (size_t I = 0; I != States.size(); ++I)
    outs() << "// state " << I << " begins with word " << States[I].firstWord << '\n';
}

static bool printRayPipeline(const BuiltRayPipeline &Pipeline, const std::string &File) {
  if (!Pipeline.IsDone) {
    const std::string Reason = Pipeline.Log + Pipeline.Messages;
    printError(File, 0,
               Reason.empty() ? "the compiler has refused the pipeline without a reason"
                              : StringRef(Reason).trim());
    return false;
  }
  bool IsPrinted = true;
  // Does nothing for an empty object, so the calls below needn't ask. One program that can't be
  // printed makes the result false but doesn't keep the others from being printed.
  auto Print = [&](const RayObjects &Shader, StringRef Object, StringRef What) {
    if (Object.empty())
      return;
    outs() << "// " << What << ' ' << Shader.File << '\n';
    printStates(Object);
    IsPrinted &= printProgram(Shader.File, Object.str());
  };
  for (const RayObjects &Shader : Pipeline.Shaders) {
    if (Shader.Object.empty() && Shader.ComputeObject.empty())
      outs() << "// " << getRayStageName(Shader.Kind) << ' ' << Shader.File
             << ": a part of the shaders that need it\n";
    Print(Shader, Shader.ComputeObject, "the whole pipeline as a compute shader, by");
    Print(Shader, Shader.Object, getRayStageName(Shader.Kind));
  }
  for (const RayObjects &Shader : Pipeline.Traversals)
    Print(Shader, Shader.Object, "the search for hits");
  return IsPrinted;
}

bool makeRayPipeline(const Job &Job, const CommandLine &Command) {
  const GpuCapabilities *Chip = Command.Chip ? Command.Chip : findChip("q100v1");
  // The driver keeps a log only when it will be written at the end.
  ShaderDriver Driver(Chip->getChipId(), Command.OptLevel, makeOptionText(Command),
                      Command.LogFile.empty() ? Recording::None : Recording::Kept);
  Driver.describeAccesses(Command.DescribesAccesses);
  const std::string &File = Job.Inputs.front();
  const zcc::MetadataDescriptor *const Tree = zcc::getRecordTree(zcc::StandardRecord::Collection);
  // The compiler reaches Question through a tag and Answer through Question, so both have to stay
  // in place until the pipeline is built.
  void *Answer = nullptr;
  const zcc::MetadataRequest Question = {Tree, &Answer};
  std::vector<zcc::OptionTag> More;
  if (Command.Action == CommandLine::PrintRecords)
    More.push_back({zcc::CompileOption::OutputMetadata, 0, reinterpret_cast<uintptr_t>(&Question)});
  const BuiltRayPipeline Pipeline =
      buildRayPipeline(Driver, Job.Inputs, Command.EntryPoint, "", More);
  // What somebody asked for, by ShaderDumpFlags for example.
  if (const StringRef Messages = StringRef(Pipeline.Messages).trim();
      Pipeline.IsDone && !Messages.empty())
    errs() << Messages << '\n';
  // Records are printed only when they were asked for and have arrived. Otherwise the programs are
  // printed, or the reason why there are none.
  const bool IsDone = Pipeline.IsDone && Answer ? printAnswer(File, Tree, Answer)
                                                : printRayPipeline(Pipeline, File);
  // The log is written before the result counts, so a refused pipeline gets into it too. A log
  // that can't be written makes the job fail even if the pipeline was built.
  return (Command.LogFile.empty() || appendLog(Command.LogFile, Driver.getLog())) && IsDone;
}

bool replayRayPipeline(const LoggedRequest &Request, const CommandLine &Command) {
  const std::string &File = Command.ReplayFile;
  SmallString<64> Folder;
  if (std::error_code Problem = sys::fs::createUniqueDirectory("zcc-rays", Folder)) {
    printError(File, 0, "there is no room for the pipeline's objects: " + Problem.message());
    return false;
  }
  std::vector<uint32_t> Kinds;
  LoggedRequest Named = Request;
  // Only the copy gets new places. Kinds receives one entry for each stage in the order of their
  // numbers, and the loop below turns them into the shaders that takeObjects goes through.
  Named.Options = nameObjects(Request.Options, Folder, Kinds);
  BuiltRayPipeline Pipeline;
  for (uint32_t Kind : Kinds)
    Pipeline.Shaders.push_back({File, Kind, "", ""});
  // The chip is the one in the log, while level and option text come from the command line.
  ShaderDriver Driver(Request.getNumber("ASICCHIPID"), Command.OptLevel, makeOptionText(Command));
  static_cast<RequestResult &>(Pipeline) = Driver.playBack(Named);
  takeObjects(Pipeline, Folder);
  return printRayPipeline(Pipeline, File);
}

} // namespace zgpu
