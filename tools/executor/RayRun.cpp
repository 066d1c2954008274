#include "RayRun.h"
#include "../zcc/ShaderDriver.h"
#include "Foundation/RayStages.h"
#include "zcc/RayLaunch.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/Path.h"

using namespace llvm;

namespace zgpu::execution {

namespace {

constexpr uint32_t LeastRecordBytes = 64, RecordAlignment = 32;
constexpr uint64_t TableMemory = 0x50000000, TableDistance = 0x10000;

/// Memory of the scheduler. There are fewer places than rays, so that some must wait for their
/// turn.
constexpr uint64_t ListAt = 0x51000000, MailboxNumbersAt = 0x51100000, DoneAt = 0x51200000,
                   RecordsAt = 0x51300000, StacksAt = 0x52000000, CountersAt = 0x53000000,
                   MailboxesAt = 0x53100000;
constexpr uint32_t Places = 160, MailboxBytes = 2 * Places, StackBytes = 4096,
                   MostRecordBytes = 264;

class RayLaunch {
public:
  RayLaunch(const BuiltRayPipeline &Pipeline, const PipelineLayout::Numbers &Numbers,
            const ShaderTest &Test, raw_ostream *Trace)
      : Pipeline(Pipeline), Numbers(Numbers), Test(Test), Trace(Trace) {}

  std::vector<std::string> run(TestValues *Drawn);

private:
  uint32_t getShaderId(const std::string &Name);
  void fillTables();
  void fillMemory();
  void runCompute(const RayObjects &Shader);
  void numberStates();
  void fillSchedulerMemory();
  void runState(unsigned Id, unsigned Rays);
  void runStates(const RayObjects &Start);
  bool run(const ShaderObject &Object);
  void compare();

  const BuiltRayPipeline &Pipeline;
  const PipelineLayout::Numbers &Numbers;
  const ShaderTest &Test;
  raw_ostream *Trace;
  zcc::RayLaunch Registers = {}; ///< from c0.x on
  TestCase Low;
  std::vector<std::string> Problems;
  /// Each state's object, and which of the object's states it is. 0 is none, 1 the search.
  struct State {
    std::shared_ptr<ShaderObject> Object;
    int Number;
  };
  std::vector<State> States = std::vector<State>(2);
  std::map<const RayObjects *, uint32_t> FirstStates;
};

} // namespace

//===----------------------------------------------------------------------===//
// What a driver fills
//===----------------------------------------------------------------------===//

/// A shader that has moved into others has a number among those of its kind.
uint32_t RayLaunch::getShaderId(const std::string &Name) {
  constexpr uint32_t FirstInlined = zcc::ShaderRecord::getInlined(0x3F0);
  if (Name == "-")
    return 0;
  const auto Wanted = find_if(Pipeline.Shaders, [&](const RayObjects &Shader) {
    return sys::path::filename(Shader.File) == Name + ".spv";
  });
  if (Wanted == Pipeline.Shaders.end()) {
    Problems.push_back("the pipeline has no shader " + Name);
    return 0;
  }
  if (!Wanted->Object.empty())
    return FirstStates[&*Wanted];
  return FirstInlined |
         std::count_if(Pipeline.Shaders.begin(), Wanted, [&](const RayObjects &Other) {
           return Other.Kind == Wanted->Kind && Other.Object.empty();
         });
}

void RayLaunch::fillTables() {
  const std::pair<zcc::ShaderTable *, const std::vector<ShaderTest::RayRecord> *> Tables[] = {
      {&Registers.rayGeneration, &Test.StartRecords},
      {&Registers.miss, &Test.MissRecords},
      {&Registers.hitGroups, &Test.HitRecords},
      {&Registers.callable, &Test.CallableRecords}};
  uint64_t Address = TableMemory;
  for (const auto &[Table, Records] : Tables) {
    std::vector<uint8_t> &Bytes = Low.Memory.Global[Address];
    uint32_t RecordBytes = LeastRecordBytes;
    for (const ShaderTest::RayRecord &Record : *Records)
      RecordBytes = std::max<uint32_t>(
          RecordBytes,
          alignTo(sizeof(zcc::ShaderRecord) + 4 * Record.Data.size(), RecordAlignment));
    Bytes.resize(std::max<size_t>(Records->size(), 1) * RecordBytes);
    for (size_t I = 0; I != Records->size(); ++I) {
      uint8_t *Record = &Bytes[I * RecordBytes];
      for (const std::string &Shader : (*Records)[I].Shaders) {
        support::endian::write32le(Record, getShaderId(Shader));
        Record += 4;
      }
      Record = &Bytes[I * RecordBytes + sizeof(zcc::ShaderRecord)];
      for (const TestValue &Value : (*Records)[I].Data) {
        support::endian::write32le(Record, Value.Bits);
        Record += 4;
      }
    }
    if (Table == &Registers.rayGeneration && Records->empty())
      for (auto [Shader, First] : FirstStates)
        if (Shader->Kind == RayStage::RayGeneration)
          support::endian::write32le(Bytes.data(), First);
    *Table = {Address, RecordBytes, Bytes.size()};
    Address += TableDistance;
  }
}

void RayLaunch::fillMemory() {
  Low.AreScenesBound = Pipeline.AreScenesBound;
  Low.HasRobustBuffers = Pipeline.HasRobustBuffers;
  Low.Memory.Global[ShaderDriver::ClockMemory] = DeviceClock;
  for (const auto &[Address, File] : Test.Files)
    if (auto Content = MemoryBuffer::getFile(File))
      Low.Memory.Global[Address].assign((*Content)->getBufferStart(), (*Content)->getBufferEnd());
    else
      Problems.push_back(File + " can't be read: " + Content.getError().message());
  for (const auto &[Name, Address] : Test.Scenes)
    if (auto Number = Numbers.Scenes.find(Name); Number != Numbers.Scenes.end())
      Low.Scenes[Number->second] = Address;
  for (const auto *Values : {&Test.Results, &Test.Buffers})
    for (const auto &[Name, Content] : *Values) {
      const auto [Whole, Element] = splitElement(Name);
      if (auto Number = Numbers.Storage.find(Whole); Number != Numbers.Storage.end())
        Low.Buffers[Number->second + Element] =
            Values == &Test.Buffers ? Content : TestValues(Content.size());
    }
  for (const auto &[Name, Given] : Test.Uniforms) {
    constexpr uint32_t PushConstants = 19, WordsOfRow = 4;
    const auto [Whole, Element] = splitElement(Name);
    const auto Number = Numbers.Blocks.find(Whole);
    if (Name != "push" && Number == Numbers.Blocks.end())
      continue;
    TestValues &Block = Low.Uniforms[Name == "push" ? PushConstants : Number->second + Element];
    Block = Given;
    Block.resize(alignTo(Given.size(), WordsOfRow));
  }
  auto Bind = [&](const auto &Given, const std::map<std::string, uint32_t> &Slots, auto &Bound) {
    for (const auto &[Name, Content] : Given) {
      const auto [Whole, Element] = splitElement(Name);
      if (auto Number = Slots.find(Whole); Number != Slots.end())
        Bound[Number->second + Element * Numbers.getElementSize(Whole)] = Content;
    }
  };
  Bind(Test.Textures, Numbers.Textures, Low.Textures);
  Bind(Test.Samplers, Numbers.Samplers, Low.Samplers);
  for (unsigned D = 0; D != 3; ++D)
    Registers.size[D] = Test.Launch[D];
  fillTables();
}

//===----------------------------------------------------------------------===//
// Running
//===----------------------------------------------------------------------===//

bool RayLaunch::run(const ShaderObject &Object) {
  Low.Registers = getRegisters(Registers);
  Outcome Result = runObject(Object, Low, Trace);
  append_range(Problems, Result.Problems);
  Low.Memory = std::move(Result.Memory);
  for (auto &[Slot, Words] : Result.Buffers) {
    Low.Buffers[Slot].clear();
    for (uint32_t Word : Words)
      Low.Buffers[Slot].push_back({Word});
  }
  return Problems.empty();
}

void RayLaunch::runCompute(const RayObjects &Shader) {
  constexpr unsigned GroupSize[] = {8, 8, 1};
  for (unsigned D = 0; D != 3; ++D)
    Low.Groups[D] = divideCeil(Test.Launch[D], GroupSize[D]);
  ShaderObject Object;
  Low.Progress = Test.Progress;
  if (readShaderObject(Shader.ComputeObject, Object))
    run(Object);
  else
    Problems.push_back("the shader object is damaged");
}

//===----------------------------------------------------------------------===//
// States
//===----------------------------------------------------------------------===//

void RayLaunch::numberStates() {
  auto Read = [&](const RayObjects &Shader) {
    auto Object = std::make_shared<ShaderObject>();
    if (!readShaderObject(Shader.Object, *Object))
      Problems.push_back("the shader object is damaged");
    return Object;
  };
  for (const RayObjects &Search : Pipeline.Traversals)
    States[1] = {Read(Search), 0};
  for (const RayObjects &Shader : Pipeline.Shaders) {
    if (Shader.Object.empty())
      continue;
    const std::shared_ptr<ShaderObject> Object = Read(Shader);
    FirstStates[&Shader] = States.size();
    const int Count = Object->records<StateRecord>(SECT_SUBSTATES).size();
    for (int I = 0; I != Count; ++I)
      States.push_back({Object, I});
  }
}

void RayLaunch::fillSchedulerMemory() {
  auto Allocate = [&](uint64_t Address, size_t Bytes) -> std::vector<uint8_t> & {
    Low.Memory.Global[Address].resize(Bytes);
    return Low.Memory.Global[Address];
  };
  Allocate(ListAt, MailboxBytes);
  Registers.rayList = ListAt;
  std::vector<uint8_t> &Mailboxes = Allocate(MailboxNumbersAt, 4 * States.size());
  for (size_t I = 0; I != States.size(); ++I)
    support::endian::write32le(&Mailboxes[4 * I], I);
  Registers.mailboxNumbers = MailboxNumbersAt;
  Allocate(DoneAt, 4);
  Registers.finishedRays = DoneAt;
  Allocate(RecordsAt, Places * MostRecordBytes);
  Registers.rays = RecordsAt;
  Allocate(StacksAt, Places * StackBytes);
  Registers.stacks = StacksAt;
  Registers.mailboxBytes = MailboxBytes;
  Registers.stackBytes = StackBytes;
  Allocate(CountersAt, 4 * States.size());
  Registers.counters = CountersAt;
  Allocate(MailboxesAt, MailboxBytes * States.size());
  Registers.mailboxes = MailboxesAt;
  Registers.numRays = Test.Launch[0] * Test.Launch[1] * Test.Launch[2];
  Registers.places = Places;
}

void RayLaunch::runState(unsigned Id, unsigned Rays) {
  constexpr unsigned GroupSize = 64;
  Low.Groups[0] = divideCeil(Rays, GroupSize);
  Low.State = States[Id].Number;
  constexpr unsigned Search = 1; // of the driver, when the pipeline has none
  if (!States[Id].Object)
    Problems.push_back(Id == Search
                           ? "nobody searches the scene: the pipeline needs --option "
                             "EnablePerPipelineTraversal=1"
                           : "a ray waits for state " + std::to_string(Id) + ", which nobody has");
  else if (!run(*States[Id].Object))
    Problems.push_back("... in state " + std::to_string(Id));
}

/// Rays go on as long as any of them waits.
void RayLaunch::runStates(const RayObjects &Start) {
  Registers.waitingRays = 0;
  runState(FirstStates[&Start], Places);
  constexpr unsigned MostTurns = 100000;
  for (unsigned Turn = 0; Problems.empty(); ++Turn) {
    std::vector<uint8_t> &Counters = Low.Memory.Global[CountersAt];
    unsigned Id = 0, Rays = 0;
    while (!Rays && ++Id != States.size())
      Rays = support::endian::read32le(&Counters[4 * Id]);
    if (!Rays)
      return;
    if (Rays > Places || Turn == MostTurns) {
      Problems.push_back("rays never end, or some wait in two places");
      return;
    }
    support::endian::write32le(&Counters[4 * Id], 0);
    if (Test.Progress)
      Test.Progress(double(support::endian::read32le(Low.Memory.Global[DoneAt].data())) /
                    (Test.Launch[0] * Test.Launch[1] * Test.Launch[2]));
    memcpy(Low.Memory.Global[ListAt].data(), &Low.Memory.Global[MailboxesAt][MailboxBytes * Id],
           2 * Rays);
    Registers.waitingRays = Rays;
    runState(Id, Rays);
  }
}

void RayLaunch::compare() {
  const float Near = Test.Near.value_or(1e-6f);
  for (const auto &[Name, Expected] : Test.Results) {
    auto Number = Numbers.Storage.find(Name);
    if (Number == Numbers.Storage.end()) {
      Problems.push_back("the pipeline has no buffer " + Name);
      continue;
    }
    const TestValues &Actual = Low.Buffers[Number->second];
    if (std::string Open = describeOpenResult(Name, Expected, Actual); !Open.empty()) {
      Problems.push_back(std::move(Open));
      continue;
    }
    for (size_t I = 0; I != Expected.size(); ++I) {
      TestValue Is = I < Actual.size() ? Actual[I] : TestValue();
      Is.IsFloat = Expected[I].IsFloat;
      const bool IsRight =
          Expected[I].IsOpen ||
          (Is.IsFloat ? isNear(BitsToFloat(Is.Bits), BitsToFloat(Expected[I].Bits), Near, Near)
                      : Is.Bits == Expected[I].Bits);
      if (!IsRight) {
        Problems.push_back(Name + "[" + std::to_string(I) + "] is " + printValue(Is) + ", not " +
                           printValue(Expected[I]));
        break;
      }
    }
  }
}

std::vector<std::string> RayLaunch::run(TestValues *Drawn) {
  if (!Test.Error.empty())
    return {Test.Error};
  if (!Test.Launch[0] || !Test.Launch[1] || !Test.Launch[2])
    return {"its test doesn't `launch` any rays"};
  if (Test.Results.empty())
    return {"there is no test with a result"};
  numberStates();
  fillMemory();
  if (!Problems.empty())
    return Problems;
  auto Start = find_if(Pipeline.Shaders, [](const RayObjects &Shader) {
    return Shader.Kind == RayStage::RayGeneration;
  });
  if (Start == Pipeline.Shaders.end())
    return {"nobody starts rays: the pipeline has no ray-generation shader"};
  if (Start->ComputeObject.empty()) {
    fillSchedulerMemory();
    runStates(*Start);
  } else {
    runCompute(*Start);
  }
  if (!Problems.empty())
    return Problems;
  auto First = Numbers.Storage.find(Test.Results.begin()->first);
  if (!Drawn)
    compare();
  else if (First != Numbers.Storage.end())
    *Drawn = Low.Buffers[First->second];
  return Problems;
}

std::vector<std::string> runRayPipeline(const BuiltRayPipeline &Pipeline,
                                        const PipelineLayout::Numbers &Numbers,
                                        const ShaderTest &Test, raw_ostream *Trace,
                                        TestValues *Drawn) {
  return RayLaunch(Pipeline, Numbers, Test, Trace).run(Drawn);
}

} // namespace zgpu::execution
