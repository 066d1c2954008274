/*
 * Sends requests to the compiler library as a graphics driver does. A request is a list of tagged
 * options; the methods that compile and link build one and give it to run, which adds the common
 * options, sends it and gathers messages and log. Depending on the driver's state, run compiles
 * directly, compiles and then checks a replay from the log, or plays a logged request back.
 * Options hold bare addresses, so what they point to has to live until run returns. Memory for
 * results comes from the callbacks and is reused or freed by the next run, so results must be
 * copied before it.
 */
#include "ShaderDriver.h"
#include "PipelineLayout.h"
#include "Steps.h"
#include "zcc/InputStructures.h"
#include "zcc/LinkRecords.h"
#include "zcc/Metadata/Trees.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/SaveAndRestore.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

using namespace zcc;
using metadata::getTree;

// Value may also be a function, which is how the callbacks get into the context's list.
template <typename T> static OptionTag makeEntry(uint32_t Tag, T *Value) {
  return {Tag, 0, reinterpret_cast<uint64_t>(Value)};
}

//===----------------------------------------------------------------------===//
// Options
//===----------------------------------------------------------------------===//

/// Some options have a name, but no tag that a request may carry. Returns the word as the stages'
/// own text has it; empty for all others.
static std::string getStageOption(StringRef Word) {
  static constexpr struct {
    StringLiteral Name, Kind, Handling, Section;
  } Rows[] = {
#define OPTION(Tag, Name, Kind, Scope, Type, Handling, Section, Log, Default, Help)                \
  {#Name, #Kind, #Handling, #Section},
#include "zcc/Options.def"
  };
  const StringRef Name = Word.split('=').first, Value = Word.split('=').second;
  const auto *Row = find_if(Rows, [&](const auto &Row) { return Row.Name == Name; });
  // A word gets through when its row is marked Unknown and isn't in the Fixed section. The empty
  // text for other words tells the constructor to leave them in Options.
  if (Row == std::end(Rows) || Row->Handling != "Unknown" || Row->Section == "Fixed")
    return "";
  // A flag's digit becomes a word, so Name=1 turns into "Name=True,". Other values stay as they
  // are: Name=7 turns into "Name=7,".
  const bool IsFlag = Row->Kind == "Flag" && (Value == "0" || Value == "1");
  return (Name + "=" + (IsFlag ? Value == "1" ? "True" : "False" : Value) + ",").str();
}

//===----------------------------------------------------------------------===//
// The context
//===----------------------------------------------------------------------===//

/// The records of these categories have requests and results.
static constexpr uint32_t LoggedCategories = 1 | 4 | 8, SendText = 2;

ShaderDriver::ShaderDriver(uint32_t ChipId, uint32_t OptLevel, std::string Words, Recording Record,
                           ArrayRef<OptionTag> More)
    : Compiler{sizeof Compiler, 0, InterfaceVersion, 0, {}, {}, {}, {}}, ChipId(ChipId),
      OptLevel(OptLevel), Record(Record) {
  // Each word ends up in one of two texts: StageOptions, where commas end the entries, or Options,
  // where spaces do. The space behind the last word lets linkLibraries append a word of its own
  // directly.
  for (StringRef Rest = Words; !Rest.empty();) {
    const auto [Word, Others] = Rest.split(' ');
    const std::string StageOption = getStageOption(Word);
    StageOptions += StageOption;
    Options += StageOption.empty() ? (Word + " ").str() : "";
    Rest = Others;
  }
  // Fills the table of functions, so it has to come before the first call through Compiler.
  LoadZCC(&Compiler);
  constexpr uint32_t SamplerSize = 64;
  const InstrumentationSetting Logging = {LoggedCategories,
                                          Record == Recording::None ? 0 : SendText};
  // CallbackHandle makes the compiler hand this driver's address back as the first argument of the
  // callbacks, and print, writeLog, allocate and free cast it to a ShaderDriver. The object must
  // therefore stay at its address as long as the context lives.
  std::vector<OptionTag> Entries = {
      makeEntry(ContextOption::InstrumentationCallback, writeLog),
      makeEntry(ContextOption::SetInstrumentation, &Logging),
      makeEntry(ContextOption::DebugStringCallback, print),
      makeEntry(ContextOption::CallbackHandle, this),
      makeEntry(ContextOption::AllocateShaderMemoryCallback, allocate),
      makeEntry(ContextOption::FreeShaderMemoryCallback, free),
      makeEntry(ContextOption::GetGLShaderLimits, answerLimit),
      makeEntry(ContextOption::InputStructureLayouts, getInputStructureLayouts()),
      {ContextOption::ASICCHIPID, 0, ChipId},
      {ContextOption::EnableRODezaSupport, 0, 1},
      {ContextOption::UCHETrapBaseLo, 0, ClockMemory},
      {ContextOption::SamplerDescriptorSizeInBytes, 0, SamplerSize},
      {ContextOption::AuxSamplerDescriptorBaseId, 0, TexelSamplerSet},
      {ContextOption::AuxSamplerDescriptorOffsetInBytes, 0, TexelSampler * SamplerSize},
  };
  append_range(Entries, More);
  const TagList List = {Entries.data(), uint32_t(Entries.size()), 0};
  Compiler.createContext(&List, &Context);
  // What the log has so far describes the context. compileAndReplay puts this part before the text
  // of a request, so that the replay finds the context's options, too.
  ContextLogSize = Log.size();
  if (Record == Recording::Checked)
    Common = std::make_unique<CommonMemory>();
}

ShaderDriver::~ShaderDriver() {
  if (Context)
    Compiler.destroyContext(Context, nullptr);
}

// With Steps set, the text goes straight to the error stream and doesn't get into Messages, so it
// is missing from the result of run as well.
void ShaderDriver::print(uint64_t Driver, const char *Text) {
  ShaderDriver &D = *reinterpret_cast<ShaderDriver *>(Driver);
  if (D.Steps)
    errs() << Text; // between what comes from elsewhere
  else
    D.Messages += Text;
}

uint32_t ShaderDriver::writeLog(uint64_t Driver, uint64_t, uint32_t, uint8_t, const void *Text,
                                uint64_t Length) {
  reinterpret_cast<ShaderDriver *>(Driver)->Log.append(static_cast<const char *>(Text), Length);
  return 0;
}

// One block of memory that both runs of compileAndReplay take their results from. Each run begins
// at its start with zeroed bytes, so the same sequence of allocations gets the same addresses, and
// results can be compared byte by byte even when they hold pointers into the block or gaps that
// nobody writes.
class ShaderDriver::CommonMemory {
public:
  char *allocate(uint64_t Size) {
    constexpr uint64_t CodeAlignment = 128;
    // Blocks start at multiples of 128: with 100 bytes used, a block of 10 bytes lies at 128, and
    // the one after it at 256.
    const uint64_t Place = alignTo(Used, CodeAlignment);
    if (Place + Size > Capacity)
      return nullptr;
    Used = Place + Size;
    return Bytes.get() + Place;
  }
  /// Returns what was written, and begins anew.
  std::string clear() {
    std::string Written(Bytes.get(), Used);
    // Only the used bytes need zeros, since those behind them still have the ones from calloc. The
    // exchange resets Used in the same step, after the copy above has needed it.
    std::memset(Bytes.get(), 0, std::exchange(Used, 0));
    return Written;
  }
  StringRef get() const { return {Bytes.get(), Used}; }

private:
  // 64 MiB for all blocks of one run together, since single blocks aren't given back before clear.
  static constexpr uint64_t Capacity = 64 << 20;
  struct Deleter {
    void operator()(char *Memory) const { std::free(Memory); }
  };
  std::unique_ptr<char, Deleter> Bytes{static_cast<char *>(std::calloc(Capacity, 1))};
  uint64_t Used = 0;
};

void *ShaderDriver::allocate(uint64_t Driver, uint64_t Size, uint32_t, const void *,
                             uint64_t *Allocation) {
  if (CommonMemory *Common = reinterpret_cast<ShaderDriver *>(Driver)->Common.get()) {
    char *const Block = Common->allocate(Size);
    *Allocation = reinterpret_cast<uint64_t>(Block);
    return Block;
  }
  // make_unique fills the block with zeros, as calloc does for CommonMemory. The address also
  // serves as the handle by which free finds the block; what the compiler doesn't free goes with
  // the next run.
  auto Block = std::make_unique<char[]>(Size);
  char *Address = Block.get();
  *Allocation = reinterpret_cast<uint64_t>(Address);
  reinterpret_cast<ShaderDriver *>(Driver)->Blocks.emplace(*Allocation, std::move(Block));
  return Address;
}

// Blocks from CommonMemory aren't in this map, so for them erase finds nothing and they stay until
// clear.
void ShaderDriver::free(uint64_t Driver, uint32_t, uint64_t Allocation) {
  reinterpret_cast<ShaderDriver *>(Driver)->Blocks.erase(Allocation);
}

/// A driver with everything that OpenGL ES 3.2 asks for.
void ShaderDriver::answerLimit(uint64_t, uint32_t Id, ShaderLimitQuery *Query) {
  static constexpr struct {
    uint32_t Id;
    int32_t Value;
  } Limits[] = {
#define SHADER_LIMIT(Name, QueryId, Default, ...) {QueryId, int32_t(Default)},
#include "zcc/ShaderLimits.def"
  };
  const auto *Limit = find_if(Limits, [&](const auto &Row) { return Row.Id == Id; });
  // The number of rows from the match to the end of the table, and 0 for an unknown Id.
  const size_t Left = std::end(Limits) - Limit;
  switch (Query->type) {
  // Yes to each question of this type, whatever its Id.
  case ShaderLimitQuery::Flag:
    Query->flag = 1;
    break;
  case ShaderLimitQuery::Signed3:
    // The three components stand in consecutive rows, so the order in ShaderLimits.def matters.
    // Left keeps the loop inside the table; for an unknown Id the size isn't touched.
    for (size_t I = 0; I != std::min<size_t>(3, Left); ++I)
      Query->size[I] = Limit[I].Value;
    break;
  default:
    Query->integer = Left ? Limit->Value : 0;
  }
}

//===----------------------------------------------------------------------===//
// Requests
//===----------------------------------------------------------------------===//

/// Runs a request twice, as it is and as the log has it. A difference makes it fail.
uint32_t ShaderDriver::compileAndReplay(const TagList &Request) {
  const size_t Start = Log.size();
  // Empties the block, so that this run and the replay both begin at its start.
  Common->clear();
  const uint32_t Given = Compiler.compile(Context, &Request);
  // Takes the results out as bytes and makes room for the replay in one step.
  const std::string Results = Common->clear();

  const std::string Text = Log.substr(0, ContextLogSize) + Log.substr(Start);
  // The request that has just run is the last one in the text. The copy outlives the list that
  // readRequestLog returns.
  const LoggedRequest Logged = readRequestLog(Text).back();
  // One replay context serves all later requests, too, since the text before each of them
  // describes the same context.
  if (!Replays)
    Replays = std::make_unique<ReplayContext>(
        *Logged.Context, DriverCallbacks{reinterpret_cast<uint64_t>(this), print, allocate, free});
  // Sets the first run's messages aside, so that Messages has just those of the replay afterwards.
  const std::string GivenMessages = std::exchange(Messages, {});
  // The replay gets the options that isForResults picks from the request itself, and the others
  // from the log.
  const SelectedOptions Wanted({Request.entries, Request.count}, isForResults);
  const uint32_t Replayed = Replays->run(Logged, Wanted.get());
  Log.resize(ContextLogSize); // of the running request nobody needs more
  // Common isn't cleared after the replay, because the caller still has to copy its results from
  // there.
  if (Replayed == Given && Common->get() == Results) {
    Messages = GivenMessages;
    return Given;
  }
  const StringRef Other = Common->get();
  // Stops at the first different byte or at the end of the shorter text: "abcd" and "abXd" give 2,
  // "abcd" and "ab" give 2 as well.
  const auto Difference = std::mismatch(Results.begin(), Results.end(), Other.begin(), Other.end());
  Messages = GivenMessages +
             "The request has another result when it is played back: " + std::to_string(Replayed) +
             " in place of " + std::to_string(Given) + ", " + std::to_string(Other.size()) +
             " bytes in place of " + std::to_string(Results.size()) + ", different from byte " +
             std::to_string(Difference.first - Results.begin()) + " on\n" + Messages + Text;
  return Result::Failed;
}

// From here on, run sends its requests through compileAsLogged. Played keeps the address of
// Program and not a copy, so Program has to live as long as requests are made for it.
void ShaderDriver::playBack(const LoggedProgram &Program) {
  Played = &Program;
  Replays = std::make_unique<ReplayContext>(
      *Program.Link->Context,
      DriverCallbacks{reinterpret_cast<uint64_t>(this), print, allocate, free});
}

uint32_t ShaderDriver::compileAsLogged(const TagList &Request) {
  const ArrayRef<OptionTag> Options(Request.entries, Request.count);
  const LoggedRequest *Logged = Played->Link;
  // A request from compile names its stage and so gets the logged request of that shader. A link
  // has its stages in lists of their own and stays with the logged link.
  for (const OptionTag &Entry : Options)
    if (Entry.tag == CompileOption::GLShaderStage)
      Logged = Played->findShader(Entry.value);
  // Shaders, their versions and entry points, and the option text come from the request at hand;
  // what this doesn't pick is taken from the log.
  const SelectedOptions Own(Options, [](uint32_t Tag) {
    return isForResults(Tag) || Tag == CompileOption::GLSLShader ||
           Tag == CompileOption::GLIRShader || Tag == CompileOption::GLShaderVersion ||
           Tag == CompileOption::GLAPIType || Tag == CompileOption::EntryPointName ||
           Tag == CompileOption::ZCCOptionString;
  });
  const uint32_t Code = Replays->run(*Logged, Own.get());
  // The compiler counts the lines of what it gets.
  std::string Told;
  for (StringRef Rest = Messages; !Rest.empty();) {
    static constexpr char Start[] = "\n(line ", End[] = " of the option text)";
    const auto [Before, Behind] = Rest.split(Start);
    Told += Before;
    Rest = Behind;
    if (size_t Line; !Rest.consumeInteger(10, Line))
      Told += Start + std::to_string(Line + Logged->FirstLine - 1) +
              (Rest.consume_front(End) ? " of the log)" : "");
  }
  Messages = Told;
  return Code;
}

RequestResult ShaderDriver::playBack(const LoggedRequest &Request) {
  // The request takes the place of the link, which is what compileAsLogged plays when no stage is
  // named, as in the empty list below.
  const LoggedProgram Alone = {&Request, {}};
  playBack(Alone);
  const RequestResult Result = run({});
  // Alone ends with this function, so its address mustn't be left for the next run.
  Played = nullptr;
  return Result;
}

RequestResult ShaderDriver::run(std::vector<OptionTag> Request, uint32_t Stage) {
  // Hides the member of the same name, which holds the text that writeLog gathers. This one stays
  // null unless the compiler answers WantedLog.
  metadata::PAVONA_INFO_LOG *Log = nullptr;
  // The log is answered after a failure, too, if it has a request of its own.
  const MetadataRequest WantedLog = {getTree<metadata::PAVONA_INFO_LOG>(),
                                     reinterpret_cast<void **>(&Log)};
  Request.push_back({CompileOption::ASICCHIPID, 0, ChipId});
  Request.push_back({CompileOption::OptLevel, 0, OptLevel});
  Request.push_back({CompileOption::EnableAllResourcesBound, 0, 1});
  Request.push_back({CompileOption::HighestBankBit, 0, 14});
  Request.push_back({CompileOption::InputPrimitiveType, 0, 2}); // triangles
  Request.push_back(makeEntry(CompileOption::OutputMetadata, &WantedLog));
  Request.push_back(makeEntry(CompileOption::ZCCOptionString, Options.c_str()));
  if (!StageOptions.empty())
    Request.push_back(makeEntry(CompileOption::CompilerOptionStr, StageOptions.c_str()));
  // As in the arguments of a process, the first text is the program's name and the switches begin
  // behind it. Without switches the list isn't sent at all.
  std::vector<const char *> Arguments = {"zcc"};
  append_range(Arguments, Switches);
  const OptionTexts SwitchTexts = {uint32_t(Arguments.size()), 0, Arguments.data()};
  if (!Switches.empty())
    Request.push_back(makeEntry(CompileOption::LLVMOptionStrings, &SwitchTexts));
  // List points into Request, so nothing may be added to Request after this line.
  const TagList List = {Request.data(), uint32_t(Request.size()), 0};

  Messages.clear();
  // Frees the results of the former request that the compiler has left. Pointers to them are dead
  // from here on.
  Blocks.clear();
  RequestResult Result;
  if (Steps)
    Steps->beginRequest(Stage);
  // Playing back comes before checking: while Played is set, a request isn't compared with a
  // replay, even when Record is Checked.
  const uint32_t Code = Played                         ? compileAsLogged(List)
                        : Record == Recording::Checked ? compileAndReplay(List)
                                                       : Compiler.compile(Context, &List);
  if (Steps)
    Steps->end();
  Result.IsDone = !zcc::Result::failed(Code);
  if (Log)
    Result.Log.assign(reinterpret_cast<const char *>(Log->logString.string), Log->logString.length);
  Result.Messages = std::move(Messages);
  return Result;
}

RequestResult ShaderDriver::compile(const ShaderSource &Shader, CompiledShader &Compiled) {
  const CSizedBuf Source = {Shader.Buffer->getBufferStart(), Shader.Buffer->getBufferSize()};
  metadata::GL_IRSHADER *Record = nullptr;
  const MetadataRequest Wanted = {getTree<metadata::GL_IRSHADER>(),
                                  reinterpret_cast<void **>(&Record)};
  std::vector<OptionTag> Request = {
      {CompileOption::ClientID, 0, RequestKind::ZGLCCompile},
      {CompileOption::GLAPIType, 0, Shader.IsSpirv},
      {CompileOption::GLShaderType, 0, Shader.Stage},
      {CompileOption::GLShaderStage, 0, Shader.Stage},
      makeEntry(CompileOption::GLSLShader, &Source),
      makeEntry(CompileOption::OutputMetadata, &Wanted),
  };
  if (!Shader.EntryPoint.empty())
    Request.push_back(makeEntry(CompileOption::EntryPointName, Shader.EntryPoint.c_str()));
  if (Shader.IsSpirv)
    append_range(Request, PipelineLayout::getRayOptions(Shader.Buffer->getBuffer(), ChipId));
  RequestResult Result = run(std::move(Request), Shader.Stage);
  // A request without the wanted record counts as failed, even when the compiler reports success;
  // Compiled then stays as it was.
  Result.IsDone &= Record != nullptr;
  if (Result.IsDone)
    Compiled = {{static_cast<const char *>(Record->shaderHandle), Record->shaderSize},
                Record->shaderVersion};
  return Result;
}

static void addConstants(LinkRecords &Records,
                         const std::map<uint32_t, std::vector<uint32_t>> &Values) {
  // The length is in bytes, so a constant of two words is passed with 8.
  for (const auto &[Id, Words] : Values)
    Records.specialize(Id, Words.data(), Words.size() * sizeof(uint32_t));
}

/// A driver has a place of its own for fragment shaders behind a mesh shader.
static uint32_t getStageInProgram(const ShaderSource &Shader,
                                  ArrayRef<const ShaderSource *> Program) {
  // The mesh shader may stand anywhere in Program. With a mesh and a fragment shader, only the
  // fragment shader changes its place.
  const bool IsBehindMesh =
      Shader.Stage == ShaderStage::Fragment &&
      any_of(Program, [](const ShaderSource *S) { return S->Stage == ShaderStage::Mesh; });
  return IsBehindMesh ? uint32_t(ShaderStage::MeshFragment) : Shader.Stage;
}

ProgramResult ShaderDriver::link(ArrayRef<const ShaderSource *> Shaders,
                                 ArrayRef<CompiledShader> Compiled, bool WantsBinary,
                                 ArrayRef<MetadataRequest> Questions) {
  // The comparison relies on the order of the enumerators: OfCode and those behind it mean
  // libraries. These are built from the modules themselves, so Compiled and WantsBinary have no
  // effect on this way, and Objects and Binary stay empty.
  if (Pipelines >= Assembly::OfCode && Shaders.size() > 1 && Shaders.front()->IsSpirv)
    return linkLibraries(Shaders, Questions);
  // All shaders that run together, even when just one of them is linked here. They decide about
  // the place of a fragment shader and about the layout of the resources.
  std::vector<const ShaderSource *> Program;
  for (const ShaderSource &Shader : WholeProgram)
    Program.push_back(&Shader);
  if (Program.empty())
    Program = Shaders.vec();
  struct Stage {
    CSizedBuf Container;
    OutputRecord Object;
    OptionTag Entries[4];
    TagList List;
  };
  // Gets its full size at once, because the options point into the elements and growth would move
  // them.
  std::vector<Stage> Stages(Shaders.size());
  // IsSSO is set for a single shader that isn't SPIR-V, and for a single SPIR-V shader if the
  // pipelines are Separate.
  std::vector<OptionTag> Request = {
      {CompileOption::ClientID, 0, RequestKind::ZGLCLink},
      {CompileOption::CompilePipeline, 0, 1},
      {CompileOption::GLAPIType, 0, Shaders.front()->IsSpirv},
      {CompileOption::IsSSO, 0,
       Shaders.size() == 1 && (!Shaders.front()->IsSpirv || Pipelines == Assembly::Separate)},
  };
  for (size_t I = 0; I != Shaders.size(); ++I) {
    Stage &S = Stages[I];
    S.Container = {Compiled[I].Container.data(), Compiled[I].Container.size()};
    S.Object = {};
    S.Entries[0] = makeEntry(CompileOption::GLIRShader, &S.Container);
    S.Entries[1] = makeEntry(CompileOption::OutputObjectFile, &S.Object);
    S.Entries[2] = {CompileOption::GLShaderVersion, 0, Compiled[I].LanguageVersion};
    // The text with a stage's options only counts for shaders that the driver can name.
    S.Entries[3] = {CompileOption::ShaderCRC, 0, I + 1};
    // A count of 3 leaves the last entry, ShaderCRC, out when there is no text for the stages.
    // With it, the shaders are numbered from 1.
    S.List =
        TagList{S.Entries, StageOptions.empty() ? 3u : 4u, getStageInProgram(*Shaders[I], Program)};
    Request.push_back(makeEntry(CompileOption::CompilerStageOptionList, &S.List));
  }
  // The layout takes in the modules of the whole program, so stages that are linked one at a time
  // are laid out from the same modules.
  PipelineLayout Layout(Options, Constants);
  for (const ShaderSource *Shader : Program)
    Layout.addModule(Shader->Buffer->getBuffer(), Shader->Stage);
  for (const ShaderSource *Shader : Shaders)
    if (Shader->IsSpirv)
      append_range(Request, PipelineLayout::getRayOptions(Shader->Buffer->getBuffer(), ChipId));
  ResourceNumbers = Layout.getNumbers();
  LinkRecords Records;
  for_each(Layout.getBindings(), [&](const ResourceBinding &B) { Records.add(B); });
  for_each(Captures, [&](const std::string &Name) { Records.capture(Name); });
  Records.capturesInOneBuffer = CapturesInOneBuffer;
  addConstants(Records, Constants);
  Records.appendTo(Request);
  OutputRecord Binary = {};
  const bool IsStored = Pipelines == Assembly::Stored;
  if (WantsBinary || IsStored)
    Request.push_back(makeEntry(CompileOption::ProgramBinaryResult, &Binary));
  // A program that is to be stored is linked without the questions. load asks them when it sends
  // the binary back, so the answers describe the loaded program.
  for (const MetadataRequest &Question : IsStored ? ArrayRef<MetadataRequest>() : Questions)
    Request.push_back(makeEntry(CompileOption::OutputMetadata, &Question));

  ProgramResult Result;
  static_cast<RequestResult &>(Result) = run(std::move(Request));
  // Results are copied here because load, further down, starts another run, which gives their
  // memory up.
  auto copy = [](const OutputRecord &Output) {
    return std::string(static_cast<const char *>(Output.address), Output.size);
  };
  if (Result.IsDone) {
    // The key is the shader's own stage, so a fragment shader behind a mesh shader is found under
    // Fragment and not under MeshFragment.
    for (size_t I = 0; I != Shaders.size(); ++I)
      if (Stages[I].Object.address)
        Result.Objects[Shaders[I]->Stage] = copy(Stages[I].Object);
    if (Binary.address)
      Result.Binary = copy(Binary);
  }
  if (Result.IsDone && IsStored)
    load(Result.Binary, Shaders.front()->IsSpirv, Questions, Result);
  return Result;
}

RequestResult ShaderDriver::compileRayPipeline(ArrayRef<ShaderSource> Shaders,
                                               const std::string &Text, ArrayRef<OptionTag> More) {
  PipelineLayout Layout(Options, Constants);
  for (const ShaderSource &Shader : Shaders)
    Layout.addModule(Shader.Buffer->getBuffer(), Shader.Stage);
  const std::vector<input::BIND_GROUP_ELEMENT> Bindings = Layout.getRayBindings();
  // Points into Bindings, so both have to stay until run returns. The option is left out when
  // there are no bindings.
  const StructuredOptionRef Reference = {0, Bindings.data(), Bindings.size()};
  constexpr uint32_t RayPipelineObject = 3;
  std::vector<OptionTag> Request = {
      {CompileOption::ClientID, 0, RequestKind::ShaderCollection},
      {CompileOption::GLAPIType, 0, 1},
      {CompileOption::StateObjectType, 0, RayPipelineObject},
      {CompileOption::DumpObjFile, 0, 1},
      {CompileOption::UseIndirectASharp, 0, 1},
      {CompileOption::EnableBindlessAccelerationStructure, 0, 1},
      makeEntry(CompileOption::ZCCOptionString, Text.c_str()),
  };
  if (!Bindings.empty())
    Request.push_back(makeEntry(CompileOption::BindGroupElements, &Reference));
  // Nothing here reads an output of the request, so a caller that wants one has to ask for it in
  // More.
  append_range(Request, More);
  ResourceNumbers = Layout.getNumbers();
  return run(std::move(Request));
}

/// As an application does that has kept its programs.
void ShaderDriver::load(StringRef Binary, bool IsSpirv, ArrayRef<MetadataRequest> Questions,
                        ProgramResult &Result) {
  const CSizedBuf Stored = {Binary.data(), Binary.size()};
  std::vector<OptionTag> Request = {{CompileOption::ClientID, 0, RequestKind::ZGLCLink},
                                    {CompileOption::CompilePipeline, 0, 1},
                                    {CompileOption::GLAPIType, 0, IsSpirv},
                                    makeEntry(CompileOption::ProgramBinary, &Stored)};
  for (const MetadataRequest &Question : Questions)
    Request.push_back(makeEntry(CompileOption::OutputMetadata, &Question));
  // Replaces the state, messages and log of the first link and leaves Objects and Binary alone.
  // That also keeps the bytes that Stored points to.
  static_cast<RequestResult &>(Result) = run(std::move(Request));
}

ProgramResult ShaderDriver::linkLibraries(ArrayRef<const ShaderSource *> Shaders,
                                          ArrayRef<MetadataRequest> Questions) {
  const bool HasCode = Pipelines == Assembly::OfCode;
  PipelineLayout Layout(Options, Constants);
  for (const ShaderSource *Shader : Shaders)
    Layout.addModule(Shader->Buffer->getBuffer(), Shader->Stage);
  ResourceNumbers = Layout.getNumbers();
  LinkRecords Records;
  for_each(Layout.getBindings(), [&](const ResourceBinding &B) { Records.add(B); });
  addConstants(Records, Constants);
  // These options go into the request for each library and into the final link, so that all of
  // them agree about resources and constants.
  std::vector<OptionTag> Common;
  for (const ShaderSource *Shader : Shaders)
    append_range(Common, PipelineLayout::getRayOptions(Shader->Buffer->getBuffer(), ChipId));
  Records.appendTo(Common);
  ProgramResult Result;
  std::vector<std::string> Libraries;
  // Splits off a fragment shader, which has to be the last one: vertex and fragment give two parts
  // of one shader each. Without a fragment shader the second part is empty and gets skipped.
  const size_t NumBefore = Shaders.size() - (Shaders.back()->Stage == ShaderStage::Fragment);
  for (ArrayRef<const ShaderSource *> Part :
       {Shaders.take_front(NumBefore), Shaders.drop_front(NumBefore)}) {
    if (Part.empty())
      continue;
    struct Stage {
      CSizedBuf Module;
      OptionTag Entry;
      TagList List;
    };
    std::vector<Stage> Stages(Part.size());
    // Starts as null for each part, so the test after run can't mistake the library of the part
    // before for its own.
    metadata::GRAPHICS_PIPELINE_LIBRARY_BLOB *Library = nullptr;
    const MetadataRequest Wanted = {getTree<metadata::GRAPHICS_PIPELINE_LIBRARY_BLOB>(),
                                    reinterpret_cast<void **>(&Library)};
    // RetainLTO here and PerformLTO in the final link are set together, when the libraries aren't
    // made of finished code.
    std::vector<OptionTag> Request = {
        {CompileOption::ClientID, 0, RequestKind::ZGLCCreateLib},
        {CompileOption::CompilePipeline, 0, 1},
        {CompileOption::GLAPIType, 0, 1},
        {CompileOption::IsGraphicsPipelineLibrary, 0, 1},
        {CompileOption::IsLibraryCreation, 0, 1},
        {CompileOption::RetainLTO, 0, !HasCode},
        makeEntry(CompileOption::EntryPointName, Part.front()->EntryPoint.c_str()),
        makeEntry(CompileOption::OutputMetadata, &Wanted),
    };
    for (size_t I = 0; I != Part.size(); ++I) {
      Stage &S = Stages[I];
      S.Module = {Part[I]->Buffer->getBufferStart(), Part[I]->Buffer->getBufferSize()};
      S.Entry = makeEntry(CompileOption::GLIRShader, &S.Module);
      // Finished code and modules are told differently, since a driver may do both.
      S.List = {&S.Entry, 1, HasCode ? getStageInProgram(*Part[I], Shaders) : Part[I]->Stage};
      Request.push_back(makeEntry(CompileOption::CompilerStageOptionList, &S.List));
    }
    append_range(Request, Common);
    // How a pipeline blends is known with the link.
    SaveAndRestore<std::string> WithBlending(Options, Options + "ABOpcode=0 ");
    // run reads Options with the added word. WithBlending restores the text at the end of each
    // round, so the final link gets it without that word.
    static_cast<RequestResult &>(Result) = run(std::move(Request));
    Result.IsDone &= Library != nullptr;
    // The result of the part that failed is returned. The state and messages of a part that went
    // well are replaced by the next request.
    if (!Result.IsDone)
      return Result;
    // A copy, since the run for the next part or for the final link frees the compiler's memory.
    Libraries.emplace_back(static_cast<const char *>(Library->libHandle), Library->libSize);
  }

  // Made when Libraries is complete, because adding to it could move the strings that these point
  // to.
  std::vector<CSizedBuf> Blobs;
  for (const std::string &Library : Libraries)
    Blobs.push_back({Library.data(), Library.size()});
  std::vector<OptionTag> Request = {
      {CompileOption::ClientID, 0, RequestKind::ZGLCLinkLib},
      {CompileOption::CompilePipeline, 0, 1},
      {CompileOption::GLAPIType, 0, 1},
      {CompileOption::IsGraphicsPipelineLibrary, 0, 1},
      {CompileOption::PerformLTO, 0, !HasCode},
      {CompileOption::NumPipelineLibs, 0, Blobs.size()},
      makeEntry(CompileOption::PPL1, &Blobs.front()),
  };
  // There are at most two libraries. With a single one, front and back are the same, and it is
  // passed just once.
  if (Blobs.size() > 1)
    Request.push_back(makeEntry(CompileOption::PPL2, &Blobs.back()));
  append_range(Request, Common);
  for (const MetadataRequest &Question : Questions)
    Request.push_back(makeEntry(CompileOption::OutputMetadata, &Question));
  static_cast<RequestResult &>(Result) = run(std::move(Request));
  return Result;
}

} // namespace zgpu
