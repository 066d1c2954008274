//===- MeshRun.cpp - Task and mesh shaders, and what their fragments get --===//

#include "MeshRun.h"
#include "zcc/MeshLaunch.h"
#include "llvm/ADT/bit.h"

using namespace llvm;

namespace zgpu::execution {
namespace {

// Emulates a draw with mesh shaders, with or without a task shader, and gathers the inputs its
// fragments would get. The varyings are checked first; then tasks run in chunks and yield
// dispatches, whose work-groups write vertices, primitives, indices and counts into buffers at
// fixed addresses. Once the mesh work-groups are done, the buffers are read back view by view, and
// each visible primitive is turned into corner values and then into values for four pixels. The
// stages share the buffers in Memory and the list of Problems; a problem keeps later steps from
// starting.
constexpr uint32_t FragmentStage = 4, TaskStage = 6, MeshStage = 7;

/// Work-groups that are started together. Few, so that small tests have several chunks.
constexpr uint32_t ChunkSize = 2;

/// Buffers of the driver, by their addresses.
enum Buffer : uint64_t {
  // These are keys of Memory.Global as well as the addresses that the shaders get. They lie
  // 0x1000000 bytes apart, so a buffer must stay within 16 MiB: read() takes the region with the
  // nearest start at or below an address, and would take a longer buffer's tail for its neighbour.
  Payloads = 0x60000000,
  PayloadCounters = 0x61000000,
  Vertices = 0x62000000,
  Primitives = 0x63000000,
  Indices = 0x64000000,
  Counts = 0x65000000,
  Visibility = 0x66000000
};

/// The mesh shaders that a task has started, or those of the whole draw.
struct Dispatch {
  uint32_t Groups[3];
  uint32_t Task = 0;                 ///< its place in its chunk
  std::vector<uint8_t> Payload = {}; ///< of all tasks of the chunk
  uint32_t getNumGroups() const { return Groups[0] * Groups[1] * Groups[2]; }
};

/// A work-group's part in the buffers.
struct GroupPlace {
  // Chunk counts over the whole draw, Group only within its chunk. With two groups to a chunk, {3,
  // 1} is group 3 * 2 + 1 = 7 in the buffers.
  uint64_t Chunk, Group;
};

/// The values of a component at the corners of a triangle.
using Corners = std::array<uint32_t, 3>;

// One object serves one draw: Finished, NextChunk and Result only grow, so run() is to be called
// once. Program, Memory and Problems are references and must outlive the object.
class MeshRun {
public:
  MeshRun(const ProgramView &Program, StageMemory &Memory, GroupRunner Run,
          std::vector<std::string> &Problems)
      : Program(Program), Out(Program.Stages.at(MeshStage)->meshOutputs), Memory(Memory), Run(Run),
        Problems(Problems) {}

  MeshPrimitives run(const unsigned (&Groups)[3]);

private:
  void checkVaryings();
  std::vector<Dispatch> runTasks(const unsigned (&Groups)[3]);
  void allocate(uint64_t NumChunks);
  void runMesh(const Dispatch &D);
  void collect(GroupPlace Place, uint32_t View);
  void addPrimitive(GroupPlace Place, uint32_t View, uint32_t Primitive,
                    ArrayRef<uint32_t> Vertices, zcc::PrimitiveWord Own);
  void passToFragments(const std::map<uint32_t, Corners> &Varyings);
  TestValue getPixel(const zcc::metadata::PAVONA_GENERIC_SYMBOL &Input, const Corners &Values,
                     unsigned Pixel) const;

  uint32_t read(uint64_t Address, unsigned Size = 4);
  void fail(const Twine &Text) { Problems.push_back(("mesh shader: " + Text).str()); }
  // The index buffer of a work-group holds one part for each view, so 64 bytes with a stride of 32
  // mean two views. A stride of zero stands for a single view and must not be divided by.
  uint32_t getNumViews() const {
    return Out.indexBufferViewStride ? Out.indexBufferSizePerWorkgroup / Out.indexBufferViewStride
                                     : 1;
  }
  /// Each view of a chunk has its own bits.
  uint64_t getVisibilityBytes() const {
    return uint64_t(ChunkSize) * Out.visibilityStreamSizePerWorkgroup * getNumViews();
  }

  const ProgramView &Program;
  const zcc::metadata::PAVONA_MS_OUTPUT_DESC &Out;
  StageMemory &Memory;
  GroupRunner Run;
  std::vector<std::string> &Problems;
  // In the order of their start, which is also the order of their primitives in the result within
  // a view.
  std::vector<GroupPlace> Finished;
  // Runs on from one dispatch to the next, so that no two dispatches write to the same part of the
  // buffers.
  uint64_t NextChunk = 0;
  std::map<uint32_t, uint32_t> HardwareInputs; ///< of the primitive, by their places
  MeshPrimitives Result;
};

void append(TestValues &Values, std::initializer_list<uint32_t> Words) {
  for (uint32_t Word : Words)
    Values.push_back({Word});
}

} // namespace

// Finds the buffer that starts at or nearest below the address, so at least one must start there
// or lower. Reading past its end reports a problem and gives 0, which lets the caller carry on.
// With a Size of 2 the upper half of the result stays zero.
uint32_t MeshRun::read(uint64_t Address, unsigned Size) {
  auto Region = std::prev(Memory.Global.upper_bound(Address));
  const uint64_t Offset = Address - Region->first;
  if (Offset + Size > Region->second.size()) {
    fail("the hardware reads behind the end of buffer " + Twine(Region->first));
    return 0;
  }
  uint32_t Value = 0;
  std::memcpy(&Value, &Region->second[Offset], Size);
  return Value;
}

/// No two values may go to the fragments in one component.
void MeshRun::checkVaryings() {
  constexpr uint32_t NumComponents = 128;
  const StageRecords &Passed = *Program.MeshVertices;
  std::vector<bool> IsTaken(NumComponents);
  // Marks a range of components and stops at the first that is taken or out of range. Three
  // components from 126 on mark 126 and 127, then fail at 128. Nothing happens if IsThere is
  // false, whatever First holds.
  auto Take = [&](bool IsThere, uint32_t First, uint32_t Count) {
    for (uint32_t Slot = First; IsThere && Slot != First + Count; ++Slot) {
      if (Slot >= NumComponents || IsTaken[Slot])
        return fail("no room for a varying in component " + Twine(Slot));
      IsTaken[Slot] = true;
    }
  };
  // Adds up components, not vertices; the sum must agree with the total that the compiled shader
  // states.
  uint32_t NumOfVertices = 0;
  for (uint32_t I = 0; I != Passed.passThrough.numVertexAttrs; ++I) {
    const auto &Attribute = Passed.passThrough.vertexAttrs[I];
    Take(true, Attribute.vpcId, Attribute.numComponents);
    NumOfVertices += Attribute.numComponents;
    if (Attribute.offset + 4 * Attribute.numComponents > Passed.strides.vertexStride)
      fail("attribute " + Twine(I) + " lies behind the end of its vertex");
  }
  if (NumOfVertices != Passed.passThrough.numTotalVAVar)
    fail("vertices have " + Twine(NumOfVertices) + " components, not " +
         Twine(Passed.passThrough.numTotalVAVar));
  // The pointer is null when no attributes are passed per primitive.
  if (const auto *Attributes = Passed.passThrough.primitiveAttrs) {
    Take(true, Attributes->startVaryID4PA, Attributes->numTotalPAVar);
    if (Attributes->offset + 4 * Attributes->numTotalPAVar > Passed.strides.primStride)
      fail("a primitive has fewer components than the fragments get");
  }
  const auto &System = Passed.systemOutputs;
  Take(System.outputsRTArrayIndex && System.rtArrayIndexVPCIndex < NumComponents,
       System.rtArrayIndexVPCIndex, 1);
  Take(System.outputsViewportArrayIndex && System.viewportArrayIndexVPCIndex < NumComponents,
       System.viewportArrayIndexVPCIndex, 1);
  // A draw may lack a fragment shader; then nothing more claims a component.
  auto Fragment = Program.Stages.find(FragmentStage);
  if (Fragment == Program.Stages.end())
    return;
  // These inputs don't come from the mesh shader's attributes, but they need components of their
  // own beside them.
  const auto &Inputs = Fragment->second->pixelInputs;
  Take(Inputs.needsViewID && Inputs.viewIDVPCIndex != ~0u, Inputs.viewIDVPCIndex, 1);
  Take(Inputs.needsPrimitiveID, Inputs.primitiveIDVPCIndex, 1);
  Take(Inputs.needsBaryCentricCoord, Inputs.baryCentricCoordVPCIndex, 3);
  Take(Inputs.needsPointSpriteUV, Inputs.pointSpriteUVVPCIndex, 2);
}

//===----------------------------------------------------------------------===//
// Work-groups
//===----------------------------------------------------------------------===//

std::vector<Dispatch> MeshRun::runTasks(const unsigned (&Groups)[3]) {
  const uint32_t NumTasks = Groups[0] * Groups[1] * Groups[2];
  const uint32_t PayloadBytes = Program.Stages.at(TaskStage)->meshPayload.payloadSize;
  std::vector<Dispatch> Started;
  for (uint32_t First = 0; First < NumTasks && Problems.empty(); First += ChunkSize) {
    const uint32_t NumHere = std::min(ChunkSize, NumTasks - First);
    // Both buffers are filled anew for each chunk, so nothing is left of the chunk before. Bytes
    // that no task writes read as 0xCD rather than as zero.
    Memory.Global[Payloads].assign(ChunkSize * PayloadBytes, 0xCD);
    Memory.Global[PayloadCounters].assign(ChunkSize * sizeof(zcc::StartedMeshes), 0xCD);
    Run(TaskStage, NumHere,
        getRegisters(zcc::TaskConstants{First / ChunkSize,
                                        ChunkSize,
                                        PayloadCounters,
                                        Payloads,
                                        {Groups[0], Groups[1], Groups[2]}}));
    for (uint32_t Task = 0; Task != NumHere; ++Task) {
      zcc::StartedMeshes Wanted;
      std::memcpy(&Wanted, &Memory.Global[PayloadCounters][Task * sizeof(Wanted)], sizeof(Wanted));
      // A task must report its own position, with x running fastest. In a grid of 3 x 2 x 1, task
      // 4 is 4 % 3 = 1, 4 / 3 % 2 = 1 and 4 / 3 / 2 = 0.
      const uint32_t Id = First + Task, *Told = Wanted.task;
      if (Told[0] != Id % Groups[0] || Told[1] != Id / Groups[0] % Groups[1] ||
          Told[2] != Id / Groups[0] / Groups[1])
        fail("task " + Twine(Id) + " calls itself " + Twine(Told[0]) + " " + Twine(Told[1]) + " " +
             Twine(Told[2]));
      // Sizes are stored less one, x in the low half and y in the high half: 0x00010002 is 3 wide
      // and 2 high.
      const uint32_t X = (Wanted.xAndY & 0xFFFF) + 1, Y = (Wanted.xAndY >> 16) + 1,
                     Z = Wanted.z + 1;
      // The sizes can't express an empty dispatch, as each is at least 1 here, so a count of zero
      // has to be sorted out before the comparison.
      if (!Wanted.count)
        continue;
      if (Wanted.count != X * Y * Z)
        fail("task " + Twine(Id) + " starts " + Twine(Wanted.count) +
             " work-groups, but says that they are " + Twine(X) + " x " + Twine(Y) + " x " +
             Twine(Z));
      else
        Started.push_back({{X, Y, Z}, Task, Memory.Global[Payloads]});
    }
  }
  return Started;
}

// Makes room for all dispatches at once, since the results are read only after the last has run. A
// chunk takes its full space even if it isn't full: a dispatch of three work-groups uses two
// chunks and thus four places.
void MeshRun::allocate(uint64_t NumChunks) {
  const uint64_t NumGroups = NumChunks * ChunkSize;
  auto Make = [&](Buffer B, uint64_t Size) { Memory.Global[B].assign(Size, 0xCD); };
  Make(Vertices, NumGroups * Out.vertexAttrSizePerWorkgroup);
  Make(Primitives, NumGroups * Out.primitiveAttrSizePerWorkgroup);
  Make(Indices, NumGroups * Out.indexBufferSizePerWorkgroup);
  Make(Visibility, NumChunks * getVisibilityBytes());
  Make(Counts, NumGroups * 8);
}

void MeshRun::runMesh(const Dispatch &D) {
  // The next chunk of tasks has overwritten the buffer since, so this dispatch's own copy is put
  // back. It holds the whole chunk's payloads, and D.Task tells the shader which is meant.
  Memory.Global[Payloads] = D.Payload;
  for (uint32_t First = 0; First < D.getNumGroups() && Problems.empty(); First += ChunkSize) {
    const uint64_t FirstGroup = NextChunk * ChunkSize;
    // The chunk's number starts at 0 again in each dispatch, while the addresses follow NextChunk.
    // If an earlier dispatch had three work-groups, this one begins with number 0 but at NextChunk
    // 2, behind the space of four groups.
    const zcc::MeshConstants Constants = {First / ChunkSize,
                                          ChunkSize,
                                          Payloads,
                                          Vertices + FirstGroup * Out.vertexAttrSizePerWorkgroup,
                                          Primitives +
                                              FirstGroup * Out.primitiveAttrSizePerWorkgroup,
                                          Indices + FirstGroup * Out.indexBufferSizePerWorkgroup,
                                          Counts + FirstGroup * 8,
                                          Visibility + NextChunk * getVisibilityBytes(),
                                          D.Task,
                                          {D.Groups[0], D.Groups[1], D.Groups[2]}};
    // The last chunk may have fewer work-groups; only those that ran are entered in Finished, and
    // the unused places are never read.
    const uint32_t NumHere = std::min(ChunkSize, D.getNumGroups() - First);
    Run(MeshStage, NumHere, getRegisters(Constants));
    for (uint32_t Group = 0; Group != NumHere; ++Group)
      Finished.push_back({NextChunk, Group});
    ++NextChunk;
  }
}

//===----------------------------------------------------------------------===//
// Primitives
//===----------------------------------------------------------------------===//

void MeshRun::collect(GroupPlace Place, uint32_t View) {
  enum Topology : uint32_t { Triangles, Lines, Points };
  const uint64_t Group = Place.Chunk * ChunkSize + Place.Group;
  // A chunk keeps its primitive counts together, then its vertex counts: P0 P1 V0 V1 for two
  // work-groups. Group 1 thus has its primitives at byte 4 and its vertices at byte 12.
  const uint64_t ChunkCounts = Counts + Place.Chunk * ChunkSize * 8;
  const uint32_t NumPrimitives = read(ChunkCounts + 4 * Place.Group);
  const uint32_t NumVertices = read(ChunkCounts + 4 * (ChunkSize + Place.Group));
  if (NumPrimitives > Out.maxPrimitiveCount || NumVertices > Out.maxVertexCount)
    return fail("work-group " + Twine(Group) + " has " + Twine(NumVertices) + " vertices and " +
                Twine(NumPrimitives) + " primitives, more than it may");
  const unsigned NumCorners = Out.outputTopology == Lines ? 2 : 3;
  const uint64_t FirstEntry =
      Indices + Group * Out.indexBufferSizePerWorkgroup + View * Out.indexBufferViewStride;
  // Within a chunk the bits are sorted by view first and by work-group second, unlike the indices,
  // which have all views of a work-group together. View 1 of group 0 is stream 1 * 2 + 0 = 2.
  const uint64_t FirstBits =
      Visibility + Place.Chunk * getVisibilityBytes() +
      (View * ChunkSize + Place.Group) * uint64_t(Out.visibilityStreamSizePerWorkgroup);
  for (uint32_t P = 0; P != NumPrimitives; ++P) {
    // Each primitive has one bit: number 37 is bit 5 of the word at byte 4. If the shader writes
    // no such stream, all primitives count as visible.
    if (Out.writesVisibilityStream && !(read(FirstBits + P / 32 * 4) >> P % 32 & 1))
      continue;
    // An entry has a 16-bit index for each corner and a 16-bit word of the primitive's own, which
    // makes 8 bytes for a triangle and 6 for a line.
    const uint64_t Entry = FirstEntry + P * 2 * (NumCorners + 1);
    std::array<uint32_t, 3> Vertices;
    // A line repeats its second vertex as the third corner, so that the code below can deal with
    // three corners throughout.
    for (unsigned I = 0; I != 3; ++I)
      Vertices[I] = read(Entry + 2 * std::min(I, NumCorners - 1), 2);
    if (any_of(Vertices, [&](uint32_t V) { return V >= NumVertices; }))
      return fail("primitive " + Twine(P) + " of work-group " + Twine(Group) + " has vertices " +
                  Twine(Vertices[0]) + " " + Twine(Vertices[1]) + " " + Twine(Vertices[2]) +
                  " of " + Twine(NumVertices));
    addPrimitive(Place, View, P, Vertices,
                 bit_cast<zcc::PrimitiveWord>(uint16_t(read(Entry + 2 * NumCorners, 2))));
  }
}

// Gathers the values of all components at the three corners, then records the built-ins and passes
// the rest on. Callers must have checked the vertex numbers against the work-group's count.
void MeshRun::addPrimitive(GroupPlace Place, uint32_t View, uint32_t Primitive,
                           ArrayRef<uint32_t> PrimitiveVertices, zcc::PrimitiveWord Own) {
  const StageRecords &Passed = *Program.MeshVertices;
  const uint64_t Group = Place.Chunk * ChunkSize + Place.Group;
  std::map<uint32_t, Corners> Varyings;
  // A vertex lies at the start of its work-group's part, plus the view's stride, plus its number
  // times the vertex stride. Components are keyed by their place among the varyings, since that is
  // how the fragment shader looks them up.
  for (uint32_t I = 0; I != Passed.passThrough.numVertexAttrs; ++I) {
    const auto &Attribute = Passed.passThrough.vertexAttrs[I];
    for (uint32_t C = 0; C != Attribute.numComponents; ++C)
      for (unsigned Corner = 0; Corner != 3; ++Corner)
        Varyings[Attribute.vpcId + C][Corner] = read(
            Vertices + Group * Out.vertexAttrSizePerWorkgroup + View * Out.vertexAttrViewStride +
            PrimitiveVertices[Corner] * uint64_t(Passed.strides.vertexStride) + Attribute.offset +
            4 * C);
  }
  // A value of the whole primitive is the same at all corners, so interpolating it later doesn't
  // depend on the pixel.
  auto SetForAll = [&](uint32_t Slot, uint32_t Value) { Varyings[Slot] = {Value, Value, Value}; };
  if (const auto *Attributes = Passed.passThrough.primitiveAttrs)
    for (uint32_t C = 0; C != Attributes->numTotalPAVar; ++C)
      SetForAll(Attributes->startVaryID4PA + C,
                read(Primitives + Group * Out.primitiveAttrSizePerWorkgroup +
                     View * Out.primitiveAttrViewStride +
                     Primitive * uint64_t(Passed.strides.primStride) + Attributes->offset + 4 * C));

  // What the hardware knows itself. It counts primitives as they lie in the buffer.
  HardwareInputs[ViewPlace] = View;
  // Hidden primitives and unused room are counted too. With two views and at most 10 primitives,
  // primitive 4 of view 1 in group 3 gets (3 * 2 + 1) * 10 + 4 = 74.
  if (Passed.passThrough.needsMeshPrimitiveID)
    HardwareInputs[PrimitivePlace] =
        (Group * getNumViews() + View) * Out.maxPrimitiveCount + Primitive;
  if (Passed.systemOutputs.outputsRTArrayIndex)
    SetForAll(Passed.systemOutputs.rtArrayIndexVPCIndex, Own.layer);
  if (Passed.systemOutputs.outputsViewportArrayIndex)
    SetForAll(Passed.systemOutputs.viewportArrayIndexVPCIndex, Own.viewport);
  // One entry for each primitive, even if the shader doesn't pass the value on to the fragments;
  // gl_Position gets twelve, four for each corner.
  append(Result.BuiltIns["gl_Layer"], {Own.layer});
  append(Result.BuiltIns["gl_ViewportIndex"], {Own.viewport});
  if (Passed.vertexOutputs.outputsPosition)
    for (unsigned Corner = 0; Corner != 3; ++Corner)
      for (unsigned C = 0; C != 4; ++C)
        Result.BuiltIns["gl_Position"].push_back(
            {Varyings[Passed.vertexOutputs.positionVPCIndex + C][Corner], true});
  passToFragments(Varyings);
  ++Result.Count;
}

/// The pixels of a quad lie where the machine has them in the triangle.
TestValue MeshRun::getPixel(const zcc::metadata::PAVONA_GENERIC_SYMBOL &Input,
                            const Corners &Values, unsigned Pixel) const {
  // Such an input gets the corners' values as they are: pixels 0, 1 and 2 have one corner each,
  // and pixel 3 repeats the last.
  if (Input.psInputDeco) // the machine looks for the corners in the first three pixels
    return {Values[std::min(Pixel, 2u)], true};
  // Not interpolated: all pixels get the first corner's bits, which needn't be a float.
  if (Input.interplMode)
    return {Values[0], true};
  // Linear between the corners, without regard to the position's w. Corner values 1, 3 and 5 at
  // {0.25, 0.5} give 1 + 0.25 * 2 + 0.5 * 4 = 3.5.
  const std::array<float, 2> At = getPixelInTriangle(Pixel);
  const float First = BitsToFloat(Values[0]);
  return {FloatToBits(First + At[0] * (BitsToFloat(Values[1]) - First) +
                      At[1] * (BitsToFloat(Values[2]) - First)),
          true};
}

// Appends four pixels for each input, so a primitive's values start at four times its place in the
// result. HardwareInputs must be set for this primitive before the call, or the values of the last
// one are used again.
void MeshRun::passToFragments(const std::map<uint32_t, Corners> &Varyings) {
  auto Fragment = Program.Stages.find(FragmentStage);
  if (Fragment == Program.Stages.end())
    return;
  for (auto [Place, Value] : HardwareInputs)
    Result.Places[Place].insert(Result.Places[Place].end(), 4, {TestValue{Value}});
  const auto &Inputs = Fragment->second->inputs;
  for (uint64_t I = 0; I != Inputs.numSymbols; ++I) {
    const auto &Input = Inputs.symbols[I];
    for (unsigned Pixel = 0; Pixel != 4; ++Pixel) {
      // Components that the mesh shader doesn't supply keep their initial value, so the vector
      // still takes its place and later pixels don't move up.
      std::array<TestValue, 4> Vector = {};
      for (uint32_t C = 0; C != std::min(Input.numRegs, 4u); ++C)
        if (auto Found = Varyings.find(Input.vpcIndex + C); Found != Varyings.end())
          Vector[C] = getPixel(Input, Found->second, Pixel);
      Result.Places[Input.virtualRegisterIndex].push_back(Vector);
    }
  }
}

// The order matters: the number of chunks is known only after the tasks have run, and the buffers
// need it before the first mesh shader starts. Problems up to that point give an empty result;
// after it, whatever has been gathered is returned, so callers have to look at Problems.
MeshPrimitives MeshRun::run(const unsigned (&Groups)[3]) {
  checkVaryings();
  // Without a task shader the draw itself is the only dispatch, as task 0 with an empty payload.
  std::vector<Dispatch> Dispatches = {{{Groups[0], Groups[1], Groups[2]}}};
  if (Program.Stages.count(TaskStage))
    Dispatches = runTasks(Groups);
  uint64_t NumChunks = 0;
  for (const Dispatch &D : Dispatches)
    NumChunks += divideCeil(D.getNumGroups(), ChunkSize);
  // Checked before anything is allocated, as tasks can ask for very many work-groups. The limit
  // comes to 2048 places for groups.
  constexpr uint64_t MostChunks = 1024;
  if (NumChunks > MostChunks)
    fail("there are " + Twine(NumChunks * ChunkSize) + " work-groups, too many for a test");
  if (!Problems.empty())
    return {};
  allocate(NumChunks);
  for (const Dispatch &D : Dispatches)
    runMesh(D);
  // Views are the outer loop, so all primitives of view 0 come before those of view 1.
  for (uint32_t View = 0; View != getNumViews() && Problems.empty(); ++View)
    for (GroupPlace Place : Finished)
      collect(Place, View);
  // The address of the primitives' buffer as two words; it fits into the first, so the second is
  // zero.
  append(Result.FragmentConstants, {Primitives, 0});
  return std::move(Result);
}

// The buffers stay in the caller's Memory after the run, where fragments can still read them at
// the address given in FragmentConstants.
MeshPrimitives runMeshes(const ProgramView &Program, const unsigned (&Groups)[3],
                         StageMemory &Memory, GroupRunner Run, std::vector<std::string> &Problems) {
  return MeshRun(Program, Memory, Run, Problems).run(Groups);
}

} // namespace zgpu::execution
