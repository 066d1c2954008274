//===- ProgramRun.cpp - The stages of a program, one after the other ------===//
//
// Variables have names, the machine has registers and slots. What connects them is in the records
// that the driver gets: for each variable its places or its slot, for each place its register.
//
//===----------------------------------------------------------------------===//

#include "../zcc/ShaderDriver.h"
#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "MeshRun.h"
#include "ShaderObject/Records.h"
#include "ShaderTest.h"
#include "Symbols/DriverSymbols.h"
#include "zcc/NamedConstants.h"
#include "llvm/ADT/ScopeExit.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/Support/Endian.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/MemoryBuffer.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution {
namespace {

namespace Kind = zcc::SymbolKind;
using Variable = zcc::metadata::GL_SYMBOL;

constexpr uint32_t TessControlStage = 1, GeometryStage = 3, FragmentStage = 4, ComputeStage = 5,
                   MeshStage = 7;

// What the driver chooses for programs whose stages share memory.
constexpr uint32_t PatchVertices = 3;
constexpr uint32_t LocalMemoryBytes = 1 << 18;
constexpr uint32_t TriangleFactorBytes = 20, TriangleOuterBytes = 12;
constexpr uint64_t PatchMemory = 0x70000000, FactorMemory = 0x71000000, ProfileMemory = 0x73000000,
                   CounterMemory = 0x74000000, SharedMemory = 0x78000000;
constexpr unsigned CounterBindings = 8, CounterBytes = 64; ///< for each binding

const std::initializer_list<uint32_t> OutputLists = {Kind::Output, Kind::BuiltInOutput,
                                                     Kind::SubElementOutput, Kind::PatchOutput};

//===----------------------------------------------------------------------===//
// Variables
//===----------------------------------------------------------------------===//

/// How a variable's values lie in vectors: a matrix has one for each column, an array for each
/// element.
struct Shape {
  unsigned Components, Columns, Elements;
  unsigned getVectors() const { return Columns * Elements; }
  unsigned getValues() const { return Components * getVectors(); }
};

bool isArray(const Variable &V) {
  constexpr uint64_t IsArray = 1 << 13;
  uint64_t Flags;
  std::memcpy(&Flags, &V.flags, sizeof(Flags));
  return Flags & IsArray;
}

/// The elements of the innermost arrays, which lie one after the other.
unsigned countElements(const Variable &V) {
  unsigned Count = std::max(1u, V.arraySize);
  for (unsigned I = 1; V.arrayDimensions && I < V.numDimensions; ++I)
    Count *= std::max(1u, V.arrayDimensions[I]);
  return Count;
}

Shape getShape(const Variable &V) {
  zcc::GL_SYMBOL Type = {};
  Type.dataType = V.dataType;
  return {zcc::getSymbolRecordComponentCount(Type),
          std::max(1u, zcc::getMatrixColumnsOfTypeCode(V.dataType)),
          isArray(V) ? countElements(V) : 1};
}

/// The places of a variable among the inputs or outputs, one for each vector.
SmallVector<uint32_t, 4> getPlaces(const Variable &V) {
  SmallVector<uint32_t, 4> Places;
  if (V.infos)
    for (uint32_t Place = 0; Place != 32; ++Place)
      if (V.infos->inputOutputInfo.virtualRegIDMask >> Place & 1)
        Places.push_back(Place);
  return Places;
}

unsigned getFirstComponent(const Variable &V) { return V.component < 4 ? V.component : 0; }

ArrayRef<Variable> getList(const StageRecords &Records, uint32_t List) {
  const zcc::metadata::GL_SYMBOLLIST &Variables = Records.variables[List];
  return {Variables.pSymbols, size_t(Variables.numSymbols)};
}

/// SPIR-V has the same names for several things, so a colour is called colour_o_loc0 or
/// colour_$id_7.
bool hasName(const Variable &V, StringRef Name) {
  StringRef Known = V.name ? V.name : "";
  if (!Known.consume_front(Name))
    return false;
  return Known.empty() || Known.startswith("_o_loc") || Known.startswith("_v_loc") ||
         Known.startswith("_i_loc") || Known.startswith("_$id_");
}

/// Of an image whose shader says `layout(r32f)`, for example. Most formats have all four.
unsigned countComponents(uint32_t ImageLayout) {
  enum : uint32_t { R32F = 3, R32I = 9, R32UI = 13, RG32F = 14, RG32I = 15, RG32UI = 16 };
  switch (ImageLayout) {
  case R32F:
  case R32I:
  case R32UI:
    return 1;
  case RG32F:
  case RG32I:
  case RG32UI:
    return 2;
  default:
    return 4;
  }
}

/// By its name, or as `SET.BINDING`.
const Variable *findVariable(const StageRecords &Records, std::initializer_list<uint32_t> Lists,
                             StringRef Name) {
  auto [SetText, BindingText] = Name.split('.');
  uint32_t Set = 0, Binding = 0;
  bool IsPlace = !SetText.getAsInteger(10, Set) && !BindingText.getAsInteger(10, Binding);
  for (uint32_t List : Lists)
    for (const Variable &V : getList(Records, List))
      if (IsPlace ? V.bindingSet == Set && V.binding == Binding : hasName(V, Name))
        return &V;
  return nullptr;
}

//===----------------------------------------------------------------------===//
// One run
//===----------------------------------------------------------------------===//

/// Values between stages. Each has the same number of rows.
struct StageValues {
  size_t NumRows = 0;
  std::map<uint32_t, std::vector<std::array<TestValue, 4>>> Places;
  std::map<std::string, TestValues> Named; ///< system values, by the names of GLSL
  std::vector<bool> IsDropped;
  bool HasPixels = false;    ///< places have a value for each invocation that gets the row
  TestValues Registers = {}; ///< constants that the driver sets for the next stage
};

class ProgramRun {
public:
  ProgramRun(const ProgramView &Program, const ShaderTest &Test, raw_ostream *Trace,
             StageCycles *Cycles)
      : Program(Program), Test(Test), Trace(Trace), Cycles(Cycles) {}

  std::vector<std::string> run(TestValues *Drawn);

private:
  void begin();
  void keepMemory(const std::string &Name, uint64_t Address);
  TestValues getBinningPositions();
  void readInputs(const StageRecords &Records);
  size_t countResultRows(const StageRecords &Last) const;
  /// Records can be those of a variant. It shares the stage's uniforms and resources.
  void runStage(uint32_t Stage, const StageRecords &Records, bool IsFirst);
  void runMeshStages();
  WaveCycles *getCycles(uint32_t Stage) const { return Cycles ? &(*Cycles)[Stage] : nullptr; }

  // What the driver binds
  std::optional<uint32_t> getBufferSlot(const StageRecords &Records, const std::string &Name) const;
  std::optional<uint32_t> findTextureSlot(const StageRecords &Records, const std::string &Name,
                                          uint8_t Variable::*Slot,
                                          const std::map<std::string, uint32_t> &Given) const;
  /// The name of the buffer whose memory this one is.
  const std::string &getFirstName(const std::string &Buffer) const {
    auto Same = Test.SameBuffers.find(Buffer);
    return Same == Test.SameBuffers.end() ? Buffer : Same->second;
  }
  std::optional<uint32_t> getImageSlot(const StageRecords &Records, const std::string &Name) const;
  void bindResources(const StageRecords &Records, TestCase &Low);
  void bindUniform(const StageRecords &Records, const std::string &Name, const TestValues &Given,
                   TestCase &Low);
  void bindBlock(const StageRecords &Records, const Variable &Block, const std::string &Name,
                 const TestValues &Given, TestCase &Low);
  unsigned countGroupsTogether(const StageRecords &Records) const;
  void bindNamedConstants(const StageRecords &Records, TestCase &Low);
  static void bindNeutralConstant(const Variable &V, TestCase &Low);
  static void store(TestCase &Low, uint32_t Slot, uint64_t Offset, const TestValue &Value);
  void keepBuffers(const StageRecords &Records, const Outcome &O);

  unsigned countCopies(uint32_t Stage, const StageRecords &Records) const;
  std::optional<TestValue> getHiddenInput(StringRef Name, uint32_t Stage, size_t Invocation) const;
  bool feedsMemory(uint32_t Stage) const;
  void passInputs(const ShaderObject &Object, uint32_t Stage, TestCase &Low) const;
  void takeOutputs(const ShaderObject &Object, const Outcome &O);
  void selectView(const StageRecords &Records);
  void addBuiltInPlaces(const StageRecords &Records);
  void clearUnwrittenBuiltIns(const StageRecords &Records);

  TestValues getDrawn() const;
  void compare(const StageRecords &Last);
  TestValues getOutput(const StageRecords &Last, const std::string &Name, bool &IsKnown) const;
  void compareValues(const std::string &Name, const TestValues &Expected, const TestValues &Actual);
  void capture(const StageRecords &Records);
  void compareBits(const std::string &Name, const TestValues &Expected, const TestValues &Actual);
  bool isRight(TestValue Actual, const TestValue &Expected) const;

  const ProgramView &Program;
  const ShaderTest &Test;
  raw_ostream *Trace;
  StageCycles *Cycles;
  StageValues Values;
  unsigned Copies = 1; ///< invocations that get the same row
  StageMemory Memory;
  std::map<std::string, TestValues> Buffers; ///< as the stages leave them
  std::map<std::string, TestValues> Images;
  std::vector<std::string> Problems;
};

//===----------------------------------------------------------------------===//
// Resources
//===----------------------------------------------------------------------===//

void ProgramRun::store(TestCase &Low, uint32_t Slot, uint64_t Offset, const TestValue &Value) {
  TestValues &Block = Low.Uniforms[Slot];
  constexpr uint64_t LargestBlock = 1 << 16;
  if (Offset >= LargestBlock)
    return;
  // The hardware reads whole rows.
  if (Block.size() <= Offset / 4)
    Block.resize(alignTo(Offset / 4 + 1, 4));
  Block[Offset / 4] = Value;
}

/// Tests give the words of a block as std140 has them. Without that, the compiler packs the
/// members.
void ProgramRun::bindBlock(const StageRecords &Records, const Variable &Block,
                           const std::string &Name, const TestValues &Given, TestCase &Low) {
  uint32_t Slot = Block.infos ? Block.infos->uboInfo.UBOSlot : 0;
  const auto [Whole, Element] = splitElement(Name);
  if (auto Number = Program.Numbers.Blocks.find(Whole);
      Slot == ~0u && Number != Program.Numbers.Blocks.end())
    Slot = Number->second + Element;
  constexpr uint32_t Std140 = 3, Std430 = 4;
  std::map<uint32_t, const Variable *> Members;
  bool IsPacked = !Program.IsSpirv;
  for (const Variable &V : getList(Records, Kind::UniformSubElement))
    if (V.uboLocation && V.uboLocation->parentUBOSlot == Slot) {
      Members[V.uboLocation->offsetInBytes] = &V;
      IsPacked &= V.uboLocation->blockLayout != Std140 && V.uboLocation->blockLayout != Std430;
    }
  if (!IsPacked || Members.empty()) {
    for (size_t I = 0; I != Given.size(); ++I)
      store(Low, Slot, 4 * I, Given[I]);
    return;
  }
  size_t Next = 0; // the word in std140
  for (const auto &[Offset, V] : Members) {
    const Shape S = getShape(*V);
    const bool HasRows = isArray(*V) || S.Columns > 1;
    Next = alignTo(Next, HasRows || S.Components > 2 ? 4 : S.Components);
    const uint64_t ColumnStride =
        V->uboLocation->matrixStrideInBytes ? V->uboLocation->matrixStrideInBytes : 16;
    for (unsigned Element = 0; Element != S.Elements; ++Element)
      for (unsigned Column = 0; Column != S.Columns; ++Column) {
        for (unsigned I = 0; I != S.Components && Next + I < Given.size(); ++I)
          store(Low, Slot,
                Offset + Element * (V->uboLocation->sizeInBytes / S.Elements) +
                    Column * ColumnStride + 4 * I,
                Given[Next + I]);
        Next += HasRows ? 4 : S.Components;
      }
  }
}

void ProgramRun::bindUniform(const StageRecords &Records, const std::string &Name,
                             const TestValues &Given, TestCase &Low) {
  constexpr uint32_t PushConstants = 19;
  if (Program.IsSpirv && Name == "push") {
    for (size_t I = 0; I != Given.size(); ++I)
      store(Low, PushConstants, 4 * I, Given[I]);
    return;
  }
  if (const Variable *Block =
          findVariable(Records, {Kind::UniformBlock, Kind::UniformBlockArray}, Name))
    return bindBlock(Records, *Block, Name, Given, Low);
  if (auto [Whole, Element] = splitElement(Name); Program.Numbers.Blocks.count(Whole)) {
    for (size_t I = 0; I != Given.size(); ++I)
      store(Low, Program.Numbers.Blocks.at(Whole) + Element, 4 * I, Given[I]);
    return;
  }
  // a[1] is the second element of a, unless it is a variable of its own.
  StringRef Base = Name;
  unsigned First = 0;
  const Variable *V = findVariable(Records, {Kind::Uniform, Kind::UniformSubElement}, Name);
  if (!V && Base.consume_back("]")) {
    StringRef Index;
    std::tie(Base, Index) = Base.rsplit('[');
    if (!Index.getAsInteger(10, First))
      V = findVariable(Records, {Kind::Uniform, Kind::UniformSubElement}, Base);
  }
  if (!V || !V->uboLocation)
    return; // this stage doesn't have it
  Shape S = getShape(*V);
  First *= S.Elements / std::max(1u, V->arraySize); // a row of an array of arrays
  const zcc::metadata::GL_UBO_LOCATION &Place = *V->uboLocation;
  uint64_t ColumnStride = Place.matrixStrideInBytes ? Place.matrixStrideInBytes : 16;
  uint64_t ElementStride = S.Elements > 1 ? Place.sizeInBytes / S.Elements : 0;
  size_t Next = 0;
  for (unsigned Element = First; Element < S.Elements; ++Element)
    for (unsigned Column = 0; Column != S.Columns; ++Column)
      for (unsigned I = 0; I != S.Components && Next != Given.size(); ++I)
        store(Low, Place.parentUBOSlot,
              Place.offsetInBytes + Element * ElementStride + Column * ColumnStride + 4 * I,
              Given[Next++]);
}

/// Small work-groups that the shader allows to share one of the hardware.
unsigned ProgramRun::countGroupsTogether(const StageRecords &Records) const {
  return Records.compute.enableWGPacking && Test.Groups[0] % 2 == 0 ? 2 : 1;
}

/// What the headers for drivers say about a constant of which nothing else is known.
void ProgramRun::bindNeutralConstant(const Variable &V, TestCase &Low) {
  const zcc::metadata::GL_UBO_LOCATION &Place = *V.uboLocation;
  std::vector<uint32_t> Buffer((Place.offsetInBytes + Place.sizeInBytes + 3) / 4);
  zcc::writeNeutralConstant(V, Buffer.data(), 4 * Buffer.size());
  for (size_t I = Place.offsetInBytes / 4; I != Buffer.size(); ++I)
    store(Low, Place.parentUBOSlot, 4 * I, {Buffer[I]});
}

/// Values that a driver knows: here nothing is turned, scaled or moved.
void ProgramRun::bindNamedConstants(const StageRecords &Records, TestCase &Low) {
  auto Control = Program.Stages.find(TessControlStage);
  const auto Hull = Control == Program.Stages.end() ? zcc::metadata::IBIS_HS_MERGED_SHADER_DESC()
                                                    : Control->second->hull;
  // Of the primitives that lie in memory, behind this stage or in front of it.
  uint32_t Vertices = PatchVertices, PatchVerticesIn = PatchVertices, PrimitiveSize = 0;
  for (const auto &[Stage, Of] : Program.Stages) {
    if (Of == &Records && Stage != TessControlStage) {
      Vertices = countCopies(Stage, Records);
      PatchVerticesIn = Hull.outputControlPointCount;
    }
    if (feedsMemory(Stage))
      PrimitiveSize = Of->primitiveSize.primSize +
                      countCopies(Stage, *Of) * Of->primitiveSize.primSizePerVertex;
    if (Of == &Records)
      break;
  }
  TestValues Counters, WideCounters;
  for (unsigned Binding = 0; Binding != CounterBindings; ++Binding) {
    Counters.push_back({uint32_t(CounterMemory + Binding * CounterBytes)});
    WideCounters.insert(WideCounters.end(), {Counters.back(), {0}});
  }
  constexpr unsigned NumSets = 32;
  TestValues DescriptorSets;
  for (unsigned Set = 0; Set != NumSets; ++Set)
    DescriptorSets.insert(DescriptorSets.end(),
                          {{uint32_t(execution::Memory::DescriptorSets +
                                     Set * execution::Memory::DescriptorSetBytes)},
                           {0}});
  const std::map<StringRef, TestValues> Known = {
      {"$BindlessBasesPtrs", DescriptorSets},
      {"$AtomicCounterBasesPtr32", Counters},
      {"$AtomicCounterBasesPtr64", WideCounters},
      {"$TessControlPointCountUint32", {{Hull.outputControlPointCount}}},
      {"$TessControlPointSizeUint32", {{Hull.vertexSize}}},
      {"$TessPatchConstSizeUint32", {{Hull.patchConstSizeInBytes}}},
      {"$TessPatchTessFactorSizeUint32", {{TriangleFactorBytes}}},
      {"$TessPatchTessOuterSizeUint32", {{TriangleOuterBytes}}},
      {"$GLPatchVerticesInUint32", {{PatchVerticesIn}}},
      {"$GLViewIDUint32", {{Test.View}}},
      {"$LWMPrimSizeUint32", {{PrimitiveSize}}},
      {"$VertexCountUint32", {{Vertices}}},
      {"$PatchGlobalBasePtr32", {{PatchMemory}}},
      {"$PatchGlobalBasePtr64", {{PatchMemory}, {0}}},
      {"$TessFactorGlobalBasePtr32", {{FactorMemory}}},
      {"$TessFactorGlobalBasePtr64", {{FactorMemory}, {0}}},
      {"$SharedMemGlobalBasePtr32", {{SharedMemory}}},
      {"$SharedMemGlobalBasePtr64", {{SharedMemory}, {0}}},
      {"$ShaderProfileBufferBasePtr64", {{ProfileMemory}, {0}}},
      {"$SmallWGPackFactor", {{Log2_32(countGroupsTogether(Records))}, {0}, {0}}},
      {"$GLComputeNumWorkGroupsUVec3", {{Test.Groups[0]}, {Test.Groups[1]}, {Test.Groups[2]}}}};
  for (const Variable &V : getList(Records, Kind::NamedConstant)) {
    if (!V.uboLocation || !V.name)
      continue;
    if (V.infos && V.infos->namedConstInfo.globalScratchSize)
      Memory.Global[SharedMemory].assign(uint64_t(V.infos->namedConstInfo.globalScratchSize) *
                                             Test.Groups[0] * Test.Groups[1] * Test.Groups[2],
                                         0xCD);
    bindNeutralConstant(V, Low);
    auto Found = Known.find(V.name);
    auto Given = Test.Uniforms.find(V.name);
    const TestValues Constant = Given != Test.Uniforms.end() ? Given->second
                                : Found != Known.end()       ? Found->second
                                                             : TestValues();
    Shape S = getShape(V);
    for (unsigned I = 0; I != std::min<size_t>(S.getValues(), Constant.size()); ++I) {
      unsigned Column = I / S.Components;
      uint64_t Stride = V.uboLocation->matrixStrideInBytes ? V.uboLocation->matrixStrideInBytes
                        : S.Elements > 1 && S.Columns == 1 ? V.uboLocation->sizeInBytes / S.Elements
                                                           : 16;
      store(Low, V.uboLocation->parentUBOSlot,
            V.uboLocation->offsetInBytes + Column * Stride + 4 * (I % S.Components), Constant[I]);
    }
  }
}

static bool isUsed(const zcc::metadata::BITMASK &Mask, uint32_t Slot) {
  return Slot / 32 < Mask.numWords && Mask.words[Slot / 32] >> Slot % 32 & 1;
}

/// A driver of Vulkan gets no list of buffers; without a layout they are numbered as declared.
std::optional<uint32_t> ProgramRun::getBufferSlot(const StageRecords &Records,
                                                  const std::string &Name) const {
  if (const Variable *V = findVariable(Records, {Kind::BufferBlock, Kind::BufferBlockArray}, Name))
    return V->UAVSlot;
  auto [Whole, Element] = splitElement(Name);
  if (Program.Numbers.AreGiven) {
    auto Given = Program.Numbers.Storage.find(Whole);
    return Given == Program.Numbers.Storage.end()
               ? std::nullopt
               : std::optional<uint32_t>(Given->second + Element);
  }
  auto Declared = Program.BufferSlots.find(Whole);
  if (Declared == Program.BufferSlots.end())
    return std::nullopt;
  for (uint32_t Slot : Declared->second)
    if (isUsed(Records.buffers.uavUsageMask, Slot + Element))
      return Slot + Element;
  return Declared->second.front() + Element;
}

/// A driver binds the slots that it is told of, and no others.
static void dropUntold(const StageRecords &Records, TestCase &Low) {
  constexpr unsigned FirstOfDriver = 14, FirstFree = 20; // uniform blocks
  auto Drop = [](auto &Slots, ArrayRef<uint32_t> Told) {
    for (auto Slot = Slots.begin(); Slot != Slots.end();)
      if (const unsigned N = Slot->first; N < PipelineLayout::getDescriptor(0, 0) &&
                                          (N / 32 >= Told.size() || !(Told[N / 32] >> N % 32 & 1)))
        Slot = Slots.erase(Slot);
      else
        ++Slot;
  };
  auto GetWords = [](const zcc::metadata::BITMASK &Mask) {
    return makeArrayRef(Mask.words, Mask.numWords);
  };
  const uint32_t Blocks = Records.uniformBlocks.constantBufferUsageMask.word |
                          ((1u << FirstFree) - (1u << FirstOfDriver));
  Drop(Low.Uniforms, Blocks);
  Drop(Low.Samplers, Records.samplerSlots.samplerUsageMask.word);
  Drop(Low.Textures, GetWords(Records.textures.textureUsageMask));
  Drop(Low.Buffers, GetWords(Records.buffers.uavUsageMask));
  Drop(Low.Images, GetWords(Records.buffers.uavUsageMask));
}

/// A buffer that no stage writes can be a row of texels, with a word in each. A fetch of several
/// components finds the words behind it.
static void bindAsTexture(const Variable &Buffer, const TestValues &Words, unsigned ElementBytes,
                          TestCase &Low) {
  constexpr uint8_t None = 0xFF;
  if (Buffer.textureSlot == None)
    return;
  TestImage &Texels = Low.Textures[Buffer.textureSlot];
  Texels = {unsigned(Words.size()), 1, TestValues(4 * Words.size())};
  for (size_t I = 0; I != Texels.Values.size(); ++I)
    if (const size_t Word = I / 4 + I % 4; Word < Words.size())
      Texels.Values[I] = Words[Word];
  Texels.Form.Elements = sizeof(uint32_t) / ElementBytes;
}

/// Where the shader samples what has this name: in a slot that the driver is told, or by a
/// descriptor that the layout has in Given.
std::optional<uint32_t>
ProgramRun::findTextureSlot(const StageRecords &Records, const std::string &Name,
                            uint8_t Variable::*Slot,
                            const std::map<std::string, uint32_t> &Given) const {
  constexpr uint8_t None = 0xFF;
  const Variable *V = findVariable(Records, {Kind::Sampler, Kind::Image}, Name);
  auto [Whole, Index] = V ? std::make_pair(Name, 0u) : splitElement(Name);
  V = V ? V : findVariable(Records, {Kind::Sampler, Kind::UniformSubElement}, Whole);
  if (V && V->*Slot != None)
    return V->*Slot + Index;
  auto Number = Given.find(Whole);
  if (Number == Given.end())
    return std::nullopt;
  return Number->second + Index * Program.Numbers.getElementSize(Whole);
}

void ProgramRun::bindResources(const StageRecords &Records, TestCase &Low) {
  constexpr uint32_t DefaultBlock = 15;
  std::copy(Test.Groups, Test.Groups + 3, Low.Groups);
  Low.Progress = Test.Progress;
  Low.GroupsTogether = countGroupsTogether(Records);
  // A shader of OpenGL ES says how many it counts as one.
  Low.RowsTogether = std::min(std::max(uint32_t(Records.compute.packFactorY), 1u), Low.Groups[1]);
  if (Low.RowsTogether && Low.Groups[1] % Low.RowsTogether)
    Problems.push_back("the test needs a multiple of " + std::to_string(Low.RowsTogether) +
                       " work-groups in y");
  for (uint32_t List : {Kind::Uniform, Kind::UniformSubElement})
    for (const Variable &V : getList(Records, List)) // those without a value are 0
      if (V.uboLocation && V.uboLocation->parentUBOSlot == DefaultBlock)
        for (uint32_t At = 0; At < V.uboLocation->sizeInBytes; At += 4)
          store(Low, DefaultBlock, V.uboLocation->offsetInBytes + At, TestValue());
  for (const auto &[Name, Given] : Test.Uniforms)
    bindUniform(Records, Name, Given, Low);
  bindNamedConstants(Records, Low);
  for (const auto &[Name, Own] : Buffers) {
    const TestValues &Given = Buffers.at(getFirstName(Name));
    if (std::optional<uint32_t> Slot = getBufferSlot(Records, Name))
      Low.Buffers[*Slot] = Given;
    if (const Variable *V = findVariable(Records, {Kind::BufferBlock}, Name))
      bindAsTexture(*V, Given, Program.BufferElementBytes, Low);
  }
  for (const auto &[Name, Image] : Test.Textures)
    if (auto Slot =
            findTextureSlot(Records, Name, &Variable::textureSlot, Program.Numbers.Textures))
      Low.Textures[*Slot] = Image;
  for (const auto &[Name, Added] : Test.Samplers)
    if (auto Slot =
            findTextureSlot(Records, Name, &Variable::samplerSlot, Program.Numbers.Samplers))
      Low.Samplers[*Slot] = Added;
  Low.AreScenesBound = Program.AreScenesBound;
  Low.BufferElementBytes = Program.BufferElementBytes;
  Low.HasRobustBuffers = Program.HasRobustBuffers;
  for (const auto &[Name, Address] : Test.Scenes) {
    auto [Whole, Index] = splitElement(Name);
    if (auto Number = Program.Numbers.Scenes.find(Whole); Number != Program.Numbers.Scenes.end())
      Low.Scenes[Number->second + Index] = Address;
  }
  for (const auto &[Name, Image] : Test.Images) {
    constexpr uint8_t None = 0xFF;
    TestImage Now = Image;
    if (auto Left = Images.find(Name); Left != Images.end())
      Now.Values = Left->second;
    const Variable *V = findVariable(Records, {Kind::Image}, Name);
    auto [Whole, Index] = V ? std::make_pair(Name, 0u) : splitElement(Name);
    V = V ? V : findVariable(Records, {Kind::Image}, Whole);
    if (V && V->infos)
      Now.Form.Components = countComponents(V->infos->imageInfo.imageLayout);
    const std::optional<uint32_t> Slot = getImageSlot(Records, Name);
    if (Slot)
      Low.Images[*Slot] = Now;
    if (V && V->textureSlot != None)
      Low.Textures[V->textureSlot + Index] = Now;
    else if (Slot)
      Low.Textures.emplace(*Slot, Now); // its descriptor is one of a texture, too
  }
  dropUntold(Records, Low);
  std::map<std::string, unsigned> Memories;
  for (const auto &[Name, Words] : Buffers)
    if (std::optional<uint32_t> Slot = getBufferSlot(Records, Name);
        Slot && Low.Buffers.count(*Slot))
      if (unsigned First = Memories.emplace(getFirstName(Name), *Slot).first->second;
          First != *Slot)
        Low.SameBuffers[*Slot] = First;
}

/// Where a shader finds an image that it can write.
std::optional<uint32_t> ProgramRun::getImageSlot(const StageRecords &Records,
                                                 const std::string &Name) const {
  constexpr uint8_t None = 0xFF;
  const Variable *V = findVariable(Records, {Kind::Image}, Name);
  if (V && V->UAVSlot != None)
    return V->UAVSlot;
  auto [Whole, Index] = V ? std::make_pair(Name, 0u) : splitElement(Name);
  V = V ? V : findVariable(Records, {Kind::Image}, Whole);
  if (V && V->UAVSlot != None)
    return V->UAVSlot + Index;
  if (auto Number = Program.Numbers.Storage.find(Whole); Number != Program.Numbers.Storage.end())
    return Number->second + Index;
  return std::nullopt;
}

void ProgramRun::keepBuffers(const StageRecords &Records, const Outcome &O) {
  for (auto &[Name, Own] : Buffers)
    if (std::optional<uint32_t> Slot = getBufferSlot(Records, Name)) {
      TestValues &Kept = Buffers.at(getFirstName(Name));
      auto Left = O.Buffers.find(*Slot);
      for (size_t I = 0; Left != O.Buffers.end() && I != std::min(Kept.size(), Left->second.size());
           ++I)
        Kept[I].Bits = Left->second[I];
    }
  for (const auto &[Name, Image] : Test.Images)
    if (std::optional<uint32_t> Slot = getImageSlot(Records, Name))
      if (auto Left = O.Images.find(*Slot); Left != O.Images.end()) {
        TestValues &Kept = Images[Name];
        Kept.clear();
        for (const std::array<float, 4> &Texel : Left->second)
          for (float Value : Texel)
            Kept.push_back({FloatToBits(Value), true});
      }
}

//===----------------------------------------------------------------------===//
// Inputs and outputs
//===----------------------------------------------------------------------===//

/// Attributes of a vertex, or varyings of a fragment shader that stands alone.
void ProgramRun::readInputs(const StageRecords &Records) {
  for (const auto &[Name, Given] : Test.Inputs) {
    const Variable *V = findVariable(Records, {Kind::Input, Kind::SubElementInput}, Name);
    if (!V) {
      Values.Named[Name] = Given;
      if (!StringRef(Name).startswith("gl_")) // nobody reads it, so its length says nothing
        continue;
      unsigned PerRow = Name == "gl_FragCoord" ? 4 : Name == "gl_PointCoord" ? 2 : 1;
      Values.NumRows = std::max(Values.NumRows, Given.size() / PerRow);
      continue;
    }
    Shape S = getShape(*V);
    size_t NumRows = Given.size() / S.getValues();
    Values.NumRows = std::max(Values.NumRows, NumRows);
    SmallVector<uint32_t, 4> Places = getPlaces(*V);
    for (size_t Row = 0; Row != NumRows; ++Row)
      for (size_t I = 0; I != std::min<size_t>(Places.size(), S.getVectors()); ++I) {
        auto &Vectors = Values.Places[Places[I]];
        Vectors.resize(std::max(Vectors.size(), Row + 1));
        for (unsigned C = 0; C != S.Components; ++C)
          Vectors[Row][(getFirstComponent(*V) + C) % 4] =
              Given[Row * S.getValues() + I * S.Components + C];
      }
  }
}

namespace {
/// A whole output or an element of one, and which of its vectors that is.
struct OutputPart {
  const Variable *V = nullptr;
  unsigned First = 0, Count = 0, Components = 0;
};
} // namespace

static OutputPart findOutput(const StageRecords &Last, const std::string &Name) {
  if (const Variable *V = findVariable(Last, OutputLists, Name))
    return {V, 0, getShape(*V).getVectors(), getShape(*V).Components};
  auto [Whole, Index] = splitElement(Name);
  const Variable *V = Whole == Name ? nullptr : findVariable(Last, OutputLists, Whole);
  if (!V || Index >= getShape(*V).Elements)
    return {};
  const Shape S = getShape(*V);
  return {V, Index * S.Columns, S.Columns, S.Components};
}

/// Results tell the number of draws, too: nobody may read an input.
size_t ProgramRun::countResultRows(const StageRecords &Last) const {
  size_t NumRows = 1;
  for (const auto &[Name, Expected] : Test.Results) {
    const OutputPart Part = findOutput(Last, Name);
    unsigned PerRow = Part.V ? Part.Count * Part.Components : Name == "gl_Position" ? 4 : 0;
    size_t NumDropped = count_if(Expected, [](const TestValue &Value) { return Value.IsDropped; });
    if (PerRow)
      NumRows = std::max(NumRows, NumDropped + (Expected.size() - NumDropped) / PerRow);
  }
  return NumRows;
}

/// Names of system values, and where their components are among those of GLSL's variable.
struct SystemValue {
  const char *Symbol, *Name;
  unsigned First, PerRow;
};
constexpr SystemValue SystemInputs[] = {{"gl_FragCoord.xy", "gl_FragCoord", 0, 4},
                                        {"gl_FragCoord.zw", "gl_FragCoord", 2, 4},
                                        {"gl_FragCoord.xy packed", "gl_FragCoord", 0, 4},
                                        {"gl_FrontFacing", "gl_FrontFacing", 0, 1},
                                        {"gl_VertexID", "gl_VertexID", 0, 1},
                                        {"gl_InstanceID", "gl_InstanceID", 0, 1},
                                        {"gl_SampleID", "gl_SampleID", 0, 1},
                                        {"gl_SampleMaskIn", "gl_SampleMaskIn", 0, 1},
                                        {"$SampleMaskIn", "gl_SampleMaskIn", 0, 1},
                                        {"$SampleID", "gl_SampleID", 0, 1},
                                        {"gl_ShadingRateEXT", "gl_ShadingRateEXT", 0, 1},
                                        {"centre w", "", 0, 1}};

/// The machine counts pixels in sixteenths, packed ones whole; back faces are negative.
static TestValue convertForMachine(StringRef Symbol, TestValue Value) {
  if (Symbol == "gl_FrontFacing")
    return {Value.Bits ? 0 : 0xFFFFu, false};
  if (!Value.IsFloat || !Symbol.startswith("gl_FragCoord.xy"))
    return Value;
  const float Scale = Symbol.endswith("packed") ? 1 : 16;
  return {uint32_t(int32_t(std::floor(BitsToFloat(Value.Bits) * Scale))), false};
}

/// Which invocation of a stage that shares memory with others this is.
std::optional<TestValue> ProgramRun::getHiddenInput(StringRef Name, uint32_t Stage,
                                                    size_t Invocation) const {
  const uint32_t Primitive = Invocation / Copies, Vertex = Invocation % Copies;
  // A geometry shader runs once for each vertex that each of its invocations emits.
  auto GetGiven = [&](const std::vector<uint32_t> &Rows) {
    return Primitive < Rows.size() ? Rows[Primitive] : 0;
  };
  if (Name == "place in wave") { // some chips have the patch behind the invocation
    return TestValue{Stage == TessControlStage ? Primitive | Vertex << 11 | Primitive << 16
                     : Stage == GeometryStage  ? Primitive | GetGiven(Test.Invocations) << 11 |
                                                    GetGiven(Test.Emitted) << 16
                                              : Primitive | Vertex << 6};
  }
  if (Name == "gl_ViewID_OVR")
    return TestValue{Test.View};
  if (Name == "patch")
    return TestValue{Primitive};
  if (Name == "gl_PrimitiveID")
    return TestValue{Primitive};
  if (Name.startswith("gl_TessCoord")) // a geometry shader's vertices lie apart
    return TestValue{FloatToBits(0.125f * float(Vertex + 2)), true};
  return std::nullopt;
}

void ProgramRun::passInputs(const ShaderObject &Object, uint32_t Stage, TestCase &Low) const {
  const size_t NumInvocations = Low.NumInvocations;
  for (const ZGPUObjSymbol &Symbol : Object.records<ZGPUObjSymbol>(SECT_INPUT_SYMBOLS)) {
    const std::string Name = Symbol.getName().str();
    TestValues &Passed = Low.Inputs[Name];
    if (getHiddenInput(Name, Stage, 0)) {
      for (size_t I = 0; I != NumInvocations; ++I)
        Passed.push_back(*getHiddenInput(Name, Stage, I));
      continue;
    }
    auto System = find_if(SystemInputs, [&](const SystemValue &S) { return Name == S.Symbol; });
    if (System != std::end(SystemInputs)) {
      auto Given = Values.Named.find(System->Name);
      for (size_t I = 0; I != NumInvocations; ++I)
        for (unsigned C = 0; C != Symbol.numComponents; ++C) {
          size_t Index = I / Copies * System->PerRow + System->First + C;
          // The middle of the first pixel, halfway to the horizon, covered. Vertices count up.
          TestValue Default{Name == "gl_VertexID"
                                ? uint32_t(I)
                                : StringRef(System->Name) == "gl_FrontFacing" ||
                                      StringRef(System->Name) == "gl_SampleMaskIn",
                            false};
          if (StringRef(System->Name) == "gl_FragCoord" || !*System->Name)
            Default = {FloatToBits(System->First + C == 3 ? 1 : 0.5f), true};
          TestValue Value = Given != Values.Named.end() && Index < Given->second.size()
                                ? Given->second[Index]
                                : Default;
          Passed.push_back(convertForMachine(Name, Value));
        }
      continue;
    }
    if ((Symbol.location & PlaceMask) == BarycentricPlace) {
      for (size_t I = 0; I != NumInvocations; ++I) {
        const std::array<float, 2> At = getPixelInTriangle(I % Copies);
        for (float Part : {1 - At[0] - At[1], At[0], At[1]})
          Passed.push_back({FloatToBits(Part), true});
      }
      continue;
    }
    auto Place = Values.Places.find(uint32_t(Symbol.location & PlaceMask));
    if (Place == Values.Places.end()) {
      Low.Inputs.erase(Name); // whoever reads it is told that nobody has set it
      continue;
    }
    for (size_t I = 0; I != NumInvocations; ++I)
      for (unsigned C = 0; C != Symbol.numComponents; ++C) {
        const size_t Row = Values.HasPixels ? I : I / Copies;
        Passed.push_back(Row < Place->second.size() ? Place->second[Row][C % 4] : TestValue());
      }
  }
}

/// Of invocations that are alike the first one counts.
void ProgramRun::takeOutputs(const ShaderObject &Object, const Outcome &O) {
  Values.Places.clear();
  Values.Named.clear();
  Values.IsDropped.assign(Values.NumRows, false);
  for (size_t Row = 0; Row != Values.NumRows; ++Row)
    if (const size_t Invocation = Row * Copies; Invocation < O.IsKilled.size())
      Values.IsDropped[Row] = O.IsKilled[Invocation];
  for (const ZGPUObjSymbol &Symbol : Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS)) {
    const std::string Name = Symbol.getName().str();
    auto Given = O.Outputs.find(Name);
    if (Given == O.Outputs.end())
      continue;
    std::vector<ArrayRef<TestValue>> Invocations;
    for (ArrayRef<TestValue> Rest = Given->second; !Rest.empty();) {
      size_t Size =
          Rest.front().IsDropped ? 1 : std::min<size_t>(Symbol.numComponents, Rest.size());
      Invocations.push_back(Rest.take_front(Size));
      Rest = Rest.drop_front(Size);
    }
    bool IsPlace = StringRef(Name).startswith("place ");
    for (size_t Row = 0; Row != Values.NumRows; ++Row) {
      const size_t Invocation = Row * Copies;
      if (Invocation >= Invocations.size())
        break;
      std::array<TestValue, 4> Vector = {};
      if (!Invocations[Invocation].front().IsDropped)
        copy(Invocations[Invocation], Vector.begin());
      if (IsPlace)
        Values.Places[uint32_t(Symbol.location & PlaceMask)].push_back(Vector);
      else
        Values.Named[Name].insert(Values.Named[Name].end(), Vector.begin(),
                                  Vector.begin() + Symbol.numComponents);
    }
  }
}

/// Of a stage that has run for all views, what belongs to this one.
void ProgramRun::selectView(const StageRecords &Records) {
  const auto &Views = Records.views;
  auto Position = Values.Named.find("gl_Position of view " + std::to_string(Test.View));
  if (Position != Values.Named.end())
    Values.Named["gl_Position"] = Position->second;
  Values.Places[ViewPlace].assign(Values.NumRows, {TestValue{Test.View}});
  if (!Program.Stages.count(GeometryStage)) // else that one numbers them
    Values.Places[PrimitivePlace].assign(Values.NumRows, {TestValue{0}});
  if (!Views.mode1ForNonPositionAttributesEn)
    return;
  const uint32_t First = Views.viewDependentVaryIdStart / 4, Count = Views.perViewStride / 4;
  for (uint32_t Place = First; Place != First + Count; ++Place)
    if (auto Own = Values.Places.find(Place + Test.View * Count); Own != Values.Places.end())
      Values.Places[Place] = Own->second;
}

/// Built-ins have places, too, where fragments read them and memory captures them.
void ProgramRun::addBuiltInPlaces(const StageRecords &Records) {
  auto Add = [&](bool IsWritten, uint32_t Place, const char *Name, size_t Width) {
    auto Written = Values.Named.find(Name);
    if (!IsWritten || Written == Values.Named.end())
      return;
    for (size_t Row = 0; (Row + 1) * Width <= Written->second.size(); ++Row) {
      std::array<TestValue, 4> Vector = {};
      std::copy_n(&Written->second[Row * Width], Width, Vector.begin());
      Values.Places[Place / 4].push_back(Vector);
    }
  };
  const auto &BuiltIns = Records.vertexOutputs;
  Add(BuiltIns.outputsPosition, BuiltIns.positionVirtualRegAndComp, "gl_Position", 4);
  Add(BuiltIns.outputsPointSize, BuiltIns.pointSizeVirtualRegAndComp, "gl_PointSize", 1);
  for (uint64_t I = 0; I != Records.distances.numRegs; ++I)
    Add(true, Records.distances.virtualRegAndComps[I], I ? "distances1" : "distances0",
        countTrailingOnes(Records.distances.compMasks[I]));
}

/// Stages that were linked apart can't know whether there is a layer. The driver does: it sees what
/// fragments read and the stage before doesn't name, and lets the hardware deliver zeros. The place
/// may have a varying of that stage, which these fragments don't read.
void ProgramRun::clearUnwrittenBuiltIns(const StageRecords &Records) {
  auto Before = Program.Stages.lower_bound(FragmentStage);
  const bool HasMesh = Before == Program.Stages.begin(); // or fragments are alone
  if (!HasMesh)
    --Before;
  for (const char *Name : {"gl_Layer", "gl_ViewportIndex", "gl_ClipDistance", "gl_CullDistance"}) {
    const Variable *V = findVariable(Records, {Kind::BuiltInInput}, Name);
    if (!V || getPlaces(*V).empty())
      continue;
    if (HasMesh) {
      for (uint32_t Place : getPlaces(*V))
        Values.Places.try_emplace(Place, Values.NumRows);
      continue;
    }
    const Variable *Written = findVariable(*Before->second, {Kind::BuiltInOutput}, Name);
    const unsigned NumRead = getShape(*V).getValues();
    const unsigned NumWritten = Written ? getShape(*Written).getValues() : 0;
    const bool IsFromEnd = StringRef(Name) == "gl_CullDistance";
    unsigned Component = 4 * getPlaces(*V).front() + getFirstComponent(*V);
    const unsigned End = Component + NumRead - (IsFromEnd ? std::min(NumWritten, NumRead) : 0);
    for (Component += IsFromEnd ? 0 : NumWritten; Component < End; ++Component) {
      auto &Rows = Values.Places[Component / 4];
      Rows.resize(std::max(Rows.size(), Values.NumRows));
      for (std::array<TestValue, 4> &Row : Rows)
        Row[Component % 4] = {};
    }
  }
}

/// What the driver knows of the variables.
static void printVariables(const StageRecords &Records, raw_ostream &OS) {
  for (uint32_t List = 0; List != StageRecords::NumLists; ++List)
    for (const Variable &V : getList(Records, List)) {
      OS << "  list " << List << ": " << (V.name ? V.name : "") << ", "
         << zcc::DriverType::getName(V.dataType) << " set " << V.bindingSet << " binding "
         << V.binding << " buffer " << unsigned(V.UAVSlot) << " texture " << unsigned(V.textureSlot)
         << " places";
      for (uint32_t Place : getPlaces(V))
        OS << ' ' << Place;
      if (V.uboLocation)
        OS << ", byte " << V.uboLocation->offsetInBytes << " of uniform buffer "
           << V.uboLocation->parentUBOSlot;
      OS << '\n';
    }
  for (uint64_t I = 0; I != Records.inputs.numSymbols; ++I)
    OS << "  input place " << Records.inputs.symbols[I].virtualRegisterIndex << ": "
       << Records.inputs.symbols[I].numRegs << " components from slot "
       << int32_t(Records.inputs.symbols[I].vpcIndex) << '\n';
}

/// How many invocations make a row of values.
unsigned ProgramRun::countCopies(uint32_t Stage, const StageRecords &Records) const {
  if (Stage == FragmentStage) // derivatives need four neighbours
    return Program.Stages.size() == 1 ? 1 : 4;
  if (Stage == TessControlStage)
    return std::max(1u, Records.hull.outputControlPointCount);
  auto Next = Program.Stages.upper_bound(Stage);
  if (Next == Program.Stages.end())
    return 1;
  if (Next->first == GeometryStage)
    return std::max(1u, Next->second->geometry.inputVertexCount);
  return Next->first == TessControlStage ? PatchVertices : 1;
}

/// Its primitives lie in local memory, where the next stage reads them.
bool ProgramRun::feedsMemory(uint32_t Stage) const {
  auto Next = Program.Stages.upper_bound(Stage);
  return Next != Program.Stages.end() && Stage < FragmentStage &&
         (Next->first == TessControlStage || Next->first == GeometryStage);
}

void ProgramRun::runStage(uint32_t Stage, const StageRecords &Records, bool IsFirst) {
  if (Trace)
    printVariables(Records, *Trace);
  const bool FeedsMemory = feedsMemory(Stage);
  ShaderObject Object =
      makeObject(Records, Stage, Program.ChipId, Program.HasWideAddresses, FeedsMemory);
  TestCase Low;
  bindResources(*Program.Stages.at(Stage), Low);
  Copies = countCopies(Stage, Records);
  if (!IsFirst)
    Values.Named.clear();
  if (FeedsMemory) {
    Memory.Local.assign(LocalMemoryBytes, 0);
    Memory.IsLocalSet.assign(Memory.Local.size(), false);
  }
  Low.Memory = std::move(Memory);
  Low.ReadsUnsetVariables = true;
  Low.Registers = Values.Registers;
  if (Stage == TessControlStage)
    Low.PatchSize = Copies;
  const bool HasView =
      Stage == FragmentStage ? Records.pixelInputs.needsViewID : Records.views.needsViewID;
  const uint32_t View = Stage == FragmentStage ? Records.pixelInputs.viewIDConstRamLocation
                                               : Records.views.viewIDConstRamLocation;
  if (HasView && View != ~0u)
    Low.Constants[4 * View] = Test.View;
  if (Stage == FragmentStage) {
    // The middle of the point, unless the test says more.
    const TestValue Half = {FloatToBits(0.5f), true};
    auto &Points = Values.Places[PointPlace];
    Points.assign(Values.NumRows * (Values.HasPixels ? 4 : 1), {Half, Half});
    auto Given = Values.Named.find("gl_PointCoord");
    for (size_t Row = 0; Given != Values.Named.end() && 2 * Row + 1 < Given->second.size(); ++Row)
      std::copy_n(&Given->second[2 * Row], 2, Points[Row].begin());
  }
  if (Stage == FragmentStage)
    clearUnwrittenBuiltIns(Records);
  Low.NumInvocations = Values.NumRows * Copies;
  passInputs(Object, Stage, Low);
  Outcome O = runObject(Object, Low, Trace, getCycles(Stage));
  for (const std::string &Problem : O.Problems)
    Problems.push_back(Problem);
  keepBuffers(*Program.Stages.at(Stage), O);
  takeOutputs(Object, O);
  if (Stage < FragmentStage && !FeedsMemory) {
    selectView(Records);
    addBuiltInPlaces(Records);
  }
  Memory = std::move(O.Memory);
}

/// Task and mesh shaders come first, though their numbers are the highest.
void ProgramRun::runMeshStages() {
  auto Run = [this](uint32_t Stage, uint32_t NumGroups, const TestValues &Registers) {
    const StageRecords &Records = *Program.Stages.at(Stage);
    if (Trace)
      printVariables(Records, *Trace);
    TestCase Low;
    bindResources(Records, Low);
    Low.Groups[0] = NumGroups;
    Low.Groups[1] = Low.Groups[2] = Low.GroupsTogether = Low.RowsTogether = 1;
    Low.Registers = Registers;
    Low.ReadsUnsetVariables = true;
    Low.Memory = std::move(Memory);
    Outcome O = runObject(makeObject(Records, Stage, Program.ChipId, Program.HasWideAddresses), Low,
                          Trace, getCycles(Stage));
    append_range(Problems, O.Problems);
    keepBuffers(Records, O);
    Memory = std::move(O.Memory);
  };
  MeshPrimitives Primitives = runMeshes(Program, Test.Groups, Memory, Run, Problems);
  Values = {};
  Values.NumRows = Primitives.Count;
  Values.HasPixels = true;
  Values.Places = std::move(Primitives.Places);
  Values.Registers = std::move(Primitives.FragmentConstants);
  Values.IsDropped.assign(Values.NumRows, false);
  Values.Named = Primitives.BuiltIns; // for a program without a fragment shader
  for (auto &[Name, Written] : Primitives.BuiltIns)
    Buffers[Name] = std::move(Written);
}

//===----------------------------------------------------------------------===//
// Results
//===----------------------------------------------------------------------===//

/// The values of an output in the order in which a test writes them.
TestValues ProgramRun::getOutput(const StageRecords &Last, const std::string &Name,
                                 bool &IsKnown) const {
  TestValues Result;
  IsKnown = true;
  if (auto Named = Values.Named.find(Name); Named != Values.Named.end())
    return Named->second;
  const OutputPart Part = findOutput(Last, Name);
  IsKnown = Part.V;
  if (!Part.V)
    return Result;
  SmallVector<uint32_t, 4> Places = getPlaces(*Part.V);
  for (size_t Row = 0; Row != Values.NumRows; ++Row) {
    if (Values.IsDropped[Row]) {
      Result.push_back({0, false, true});
      continue;
    }
    for (size_t I = Part.First; I < std::min<size_t>(Places.size(), Part.First + Part.Count); ++I) {
      auto Place = Values.Places.find(Places[I]);
      if (Place == Values.Places.end() || Row >= Place->second.size())
        continue;
      for (unsigned C = 0; C != Part.Components; ++C)
        Result.push_back(Place->second[Row][(getFirstComponent(*Part.V) + C) % 4]);
    }
  }
  return Result;
}

bool ProgramRun::isRight(TestValue Actual, const TestValue &Expected) const {
  if (Expected.IsOpen)
    return true;
  if (Actual.IsDropped || Expected.IsDropped)
    return Actual.IsDropped == Expected.IsDropped;
  if (!Expected.IsFloat)
    return Actual.Bits == Expected.Bits;
  float Is = BitsToFloat(Actual.Bits);
  if (Test.Range)
    Is = std::min(std::max(Is, Test.Range->first), Test.Range->second);
  return isNear(Is, BitsToFloat(Expected.Bits), Test.Near.value_or(1e-6f), Test.Near.value_or(0));
}

void ProgramRun::compareValues(const std::string &Name, const TestValues &Expected,
                               const TestValues &Actual) {
  if (std::string Open = describeOpenResult(Name, Expected, Actual); !Open.empty()) {
    Problems.push_back(std::move(Open));
    return;
  }
  if (Expected.size() != Actual.size()) {
    Problems.push_back("result " + Name + " has " + std::to_string(Actual.size()) +
                       " values, should have " + std::to_string(Expected.size()));
    return;
  }
  unsigned NumWrong = 0;
  for (size_t I = 0; I != Expected.size(); ++I) {
    if (isRight(Actual[I], Expected[I]) || ++NumWrong > 4)
      continue;
    TestValue Shown = Actual[I];
    Shown.IsFloat = Expected[I].IsFloat;
    Problems.push_back("result " + Name + ", value " + std::to_string(I) + " is " +
                       printValue(Shown) + ", should be " + printValue(Expected[I]));
  }
  if (NumWrong > 4)
    Problems.push_back("result " + Name + " has " + std::to_string(NumWrong) +
                       " wrong values; a `?` in their place shows all that there are");
}

/// What the hardware writes behind the last vertex stage: the outputs of each vertex.
void ProgramRun::capture(const StageRecords &Records) {
  if (!Program.Captures)
    return;
  struct Captured {
    size_t Stride = 0;
    TestValues *Values = nullptr;
  };
  std::map<uint32_t, Captured> Targets;
  for (uint32_t I = 0; I != Program.Captures->numBuffers; ++I) {
    const auto &[Stride, Index] = Program.Captures->buffers[I];
    TestValues &Buffer = Buffers["captured" + (Index ? std::to_string(Index) : "")];
    Buffer.assign(Stride / 4 * Values.NumRows, {});
    Targets[Index] = {Stride / 4, &Buffer};
  }
  for (uint32_t I = 0; I != Program.Captures->numElements; ++I) {
    const auto &Element = Program.Captures->elements[I];
    auto Place = Values.Places.find(Element.virtualRegisterIndex);
    auto Target = Targets.find(Element.bufferIndex);
    if (Target == Targets.end()) {
      Problems.push_back("outputs are captured in buffer " + std::to_string(Element.bufferIndex) +
                         ", which doesn't exist");
      continue;
    }
    const size_t Stride = Target->second.Stride;
    TestValues &Buffer = *Target->second.Values;
    for (size_t Row = 0; Row != Values.NumRows; ++Row)
      for (uint32_t C = 0; C != Element.numComponents; ++C) {
        const size_t Word = Row * Stride + Element.bufferByteOffset / 4 + C;
        if (Place == Values.Places.end() || Row >= Place->second.size() || Word >= Buffer.size() ||
            Element.virtualRegisterComponent + C > 3)
          Problems.push_back("nobody has written component " +
                             std::to_string(Element.virtualRegisterComponent + C) + " of place " +
                             std::to_string(Element.virtualRegisterIndex) +
                             ", which goes to word " + std::to_string(Word) +
                             " of the captured ones");
        else
          Buffer[Word] = Place->second[Row][Element.virtualRegisterComponent + C];
      }
  }
}

void ProgramRun::compareBits(const std::string &Name, const TestValues &Expected,
                             const TestValues &Actual) {
  for (size_t I = 0; I != std::max(Expected.size(), Actual.size()); ++I)
    if (I >= Expected.size() || I >= Actual.size() || Expected[I].Bits != Actual[I].Bits) {
      Problems.push_back(Name + " differs in value " + std::to_string(I));
      return;
    }
}

TestValues ProgramRun::getDrawn() const {
  const std::string &Name = Test.Results.begin()->first;
  if (auto Image = Images.find(Name); Image != Images.end())
    return Image->second;
  const bool IsBuffer = any_of(Program.Stages, [&](const auto &Stage) {
    return getBufferSlot(*Stage.second, Name).has_value();
  });
  return IsBuffer ? Buffers.at(getFirstName(Name)) : TestValues();
}

void ProgramRun::compare(const StageRecords &Last) {
  for (const auto &[Name, Expected] : Test.Results) {
    bool IsKnown;
    TestValues Actual = getOutput(Last, Name, IsKnown);
    if (auto Buffer = Buffers.find(getFirstName(Name)); !IsKnown && Buffer != Buffers.end()) {
      Actual = Buffer->second;
      Actual.resize(std::min(Actual.size(), Expected.size()));
    } else if (auto Image = Images.find(Name); !IsKnown && Image != Images.end()) {
      Actual = Image->second;
    } else if (!IsKnown) {
      Problems.push_back("the driver knows no output or buffer " + Name);
      continue;
    }
    compareValues(Name, Expected, Actual);
  }
}

/// Memory and values as the first stage finds them.
void ProgramRun::begin() {
  Buffers = Test.Buffers;
  for (const auto &[Name, Expected] : Test.Results) // a buffer that begins with zeros
    if (!Buffers.count(Name) && !Test.Images.count(Name))
      for (const auto &[Stage, Records] : Program.Stages)
        if (getBufferSlot(*Records, Name))
          Buffers[Name].resize(Expected.size());
  for (const auto &[Name, First] : Test.SameBuffers)
    Buffers[Name] = Buffers[First];
  Images.clear();
  Values = {};
  Copies = 1;
  Memory = {};
  Memory.Global[ShaderDriver::ClockMemory] = DeviceClock;
  Memory.Global[PatchMemory].assign(1 << 16, 0xCD); // of earlier patches
  Memory.Global[FactorMemory].resize(1 << 16);
  Memory.Global[ProfileMemory].resize(1 << 17);
  Memory.Global[CounterMemory].resize(CounterBindings * CounterBytes);
  if (auto Given = Test.Buffers.find("counters"); Given != Test.Buffers.end())
    for (size_t I = 0;
         I != std::min<size_t>(Given->second.size(), CounterBindings * CounterBytes / 4); ++I)
      support::endian::write32le(&Memory.Global[CounterMemory][4 * I], Given->second[I].Bits);
  for (const auto &[Address, File] : Test.Files)
    if (auto Content = MemoryBuffer::getFile(File))
      Memory.Global[Address].assign((*Content)->getBufferStart(), (*Content)->getBufferEnd());
    else
      Problems.push_back(File + " can't be read: " + Content.getError().message());
  if (Program.Stages.empty())
    return;
  readInputs(*Program.Stages.begin()->second);
  Values.NumRows = std::max(Values.NumRows, countResultRows(*Program.Stages.rbegin()->second));
}

/// Runs the stages before the rasteriser as the binning pass does.
TestValues ProgramRun::getBinningPositions() {
  if (Program.BinningStages.empty() || !Program.Stages.count(FragmentStage))
    return {};
  begin();
  StageCycles *const Counted = std::exchange(Cycles, nullptr);
  auto CountAgain = make_scope_exit([&] { Cycles = Counted; });
  for (const auto &[Stage, Records] : Program.Stages) {
    if (Stage == FragmentStage)
      break;
    auto Variant = Program.BinningStages.find(Stage);
    runStage(Stage, Variant == Program.BinningStages.end() ? *Records : *Variant->second,
             Stage == Program.Stages.begin()->first);
    if (!Problems.empty())
      return {};
  }
  return Values.Named["gl_Position"];
}

/// Makes a buffer of what the stages have left there. Few tests ask for it.
void ProgramRun::keepMemory(const std::string &Name, uint64_t Address) {
  if (!Test.Results.count(Name))
    return;
  TestValues &Words = Buffers[Name];
  Words.clear();
  const std::vector<uint8_t> &Bytes = Memory.Global[Address];
  for (size_t At = 0; At != Bytes.size(); At += 4)
    Words.push_back({support::endian::read32le(&Bytes[At])});
}

std::vector<std::string> ProgramRun::run(TestValues *Drawn) {
  if (!Test.Error.empty())
    return {Test.Error};
  if (Test.Results.empty())
    return {"there is no test with a result"};
  // Triangles must be binned where they are drawn, to the last bit.
  const TestValues Binned = getBinningPositions();
  if (!Problems.empty())
    return Problems;
  begin();
  if (!Problems.empty())
    return Problems;
  const StageRecords *Last = nullptr;
  if (Program.Stages.count(MeshStage)) {
    runMeshStages();
    if (!Problems.empty())
      return Problems;
    Last = Program.Stages.at(MeshStage);
  }
  for (const auto &[Stage, Records] : Program.Stages) {
    if (Stage > ComputeStage)
      break;
    // A shader without a position draws nothing; only its binning variant sets one.
    if (const TestValues &Drawn = Values.Named["gl_Position"];
        Stage == FragmentStage && !Binned.empty() && !Drawn.empty())
      compareBits("gl_Position of the binning variant", Drawn, Binned);
    if (Values.NumRows || !Last) // meshes may draw nothing
      runStage(Stage, *Records, !Last);
    Last = Records;
    auto Next = Program.Stages.upper_bound(Stage);
    if (Stage < FragmentStage && (Next == Program.Stages.end() || Next->first == FragmentStage)) {
      Buffers["gl_Position"] =
          Values.Named["gl_Position"]; // for those who ask behind the fragments
      capture(*Records);
    }
    if (!Problems.empty())
      return Problems;
  }
  if (!Last)
    return {"the program has no stage"};
  keepMemory("profile", ProfileMemory);
  keepMemory("counters", CounterMemory);
  if (Drawn)
    *Drawn = getDrawn();
  else
    compare(*Last);
  return Problems;
}

} // namespace

std::vector<std::string> checkProgram(const ProgramView &Program) {
  std::vector<std::string> Problems;
  for (const auto *Stages : {&Program.Stages, &Program.BinningStages})
    for (const auto &[Stage, Records] : *Stages)
      for (const std::string &Problem :
           checkRecords(*Records, Stage,
                        makeObject(*Records, Stage, Program.ChipId, Program.HasWideAddresses),
                        Program.AvailableRegisters))
        Problems.push_back((Stages == &Program.Stages ? "stage " : "binning variant of stage ") +
                           std::to_string(Stage) + ": " + Problem);
  return Problems;
}

std::vector<std::string> runProgram(const ProgramView &Program, const ShaderTest &Test,
                                    raw_ostream *Trace, StageCycles *Cycles, TestValues *Drawn) {
  return ProgramRun(Program, Test, Trace, Cycles).run(Drawn);
}

} // namespace zgpu::execution
