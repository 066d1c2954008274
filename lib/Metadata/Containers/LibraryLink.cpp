//===- LibraryLink.cpp - Pipelines out of libraries that have their code --===//
//
// A pipeline library can hold stages whose code is final. Linking them compiles nothing: their
// objects become the stages of one program, and the interface between them is fitted.
//
//===----------------------------------------------------------------------===//

#include "Foundation/LocationField.h"
#include "Metadata/Containers/LibraryBlending.h"
#include "Metadata/Containers/ProgramContainer.h"
#include "Metadata/Containers/StoredProgram.h"
#include "Metadata/Dump/ObjectDump.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/Records/SystemValues.h"
#include "Request/CompilerContext.h"
#include "Request/StructuredOptions.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"
#include "ShaderObject/StageRecords.h"
#include "llvm/Support/raw_ostream.h"
#include <set>

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

void setScalarSlot(ZGPUObjSymbol &Symbol, uint32_t Slot) {
  constexpr unsigned Component = LocationField::Component;
  Symbol.location =
      (LocationField::withLocation(Symbol.location, Slot / 4) & ~(3ull << Component)) |
      uint64_t(Slot % 4) << Component;
}

bool readObject(const CompileSlot &Slot, ShaderObject &Object) {
  return Slot.objectSize && readShaderObject(Slot.getObject(), Object);
}

void replaceObject(CompileSlot &Slot, const ShaderObject &Object) {
  std::string Bytes;
  raw_string_ostream OS(Bytes);
  writeShaderObject(OS, Object);
  OS.flush();
  auto Copy = std::make_unique<char[]>(Bytes.size());
  std::copy(Bytes.begin(), Bytes.end(), Copy.get());
  Slot.setObject(std::move(Copy), Bytes.size());
}

void clearRecords(ShaderObject &Object, SectionType Section) {
  Object.sections[Section].bytes.clear();
  Object.sections[Section].count = 0;
}

void replaceRecords(ShaderObject &Object, SectionType Section, ArrayRef<ZGPUObjSymbol> Records) {
  clearRecords(Object, Section);
  for (const ZGPUObjSymbol &Record : Records)
    Object.appendRecord(Section, Record);
}

/// Where clip and cull distances are among the eight that a stage writes.
struct DistanceMasks {
  uint32_t Clip = 0, Cull = 0;
};

DistanceMasks getDistanceMasks(const ShaderObject &Writer) {
  StageSummary Stage = {};
  if (const auto &Section = Writer.sections[SECT_STAGE_META_INFO]; !Section.bytes.empty())
    std::memcpy(&Stage, Section.bytes.data(), std::min(Section.bytes.size(), sizeof Stage));
  return {Stage.clipMask, Stage.cullMask};
}

constexpr const char *NoRoomForBuiltIns =
    "The fragment shader's inputs leave no room for the built-ins of the stage before it.\n";

/// Without a mesh shader the cull distances go from the end to the front.
uint32_t findDistance(uint32_t Mask, uint32_t Element, bool FromEnd) {
  for (; Element && Mask; --Element)
    Mask ^= 1u << (FromEnd ? Log2_32(Mask) : countTrailingZeros(Mask));
  return !Mask ? ~0u : FromEnd ? Log2_32(Mask) : countTrailingZeros(Mask);
}

/// The type of no output: a fragment shader may read distances that the other stage doesn't write.
constexpr uint32_t Unwritten = ~0u;

/// The built-in output that a fragment shader's input comes from, and the input's place in it.
std::optional<std::pair<uint32_t, uint32_t>> findBuiltIn(const ZGPUObjSymbol &Input,
                                                         DistanceMasks Distances, bool HasMesh) {
  constexpr uint32_t GroupSize = 4;
  StringRef Name = Input.getName();
  if (Name == "gl_Layer")
    return std::make_pair(uint32_t(Semantic::Layer), 0u);
  if (Name == "gl_ViewportIndex")
    return std::make_pair(uint32_t(Semantic::Viewport), 0u);
  if (Name == "gl_PrimitiveID")
    return std::make_pair(uint32_t(Semantic::PrimitiveId), 0u);
  const bool IsCull = Name.consume_front("gl_CullDistance[");
  if (!IsCull && !Name.consume_front("gl_ClipDistance["))
    return std::nullopt;
  uint32_t Element = 0;
  if (Name.consumeInteger(10, Element))
    return std::nullopt;
  const uint32_t Place =
      findDistance(IsCull ? Distances.Cull : Distances.Clip, Element, IsCull && !HasMesh);
  if (Place == ~0u)
    return std::make_pair(Unwritten, 0u);
  return std::make_pair(
      uint32_t(Place < GroupSize ? Semantic::ClipCullVector0 : Semantic::ClipCullVector1),
      Place % GroupSize);
}

uint32_t countComponents(const ZGPUObjSymbol &Output) { return std::max(Output.numComponents, 1u); }

/// Gives outputs new places. Transform feedback still finds them.
class OutputMover {
public:
  explicit OutputMover(ShaderObject &Writer)
      : Captures(Writer.records<CapturedOutputRecord>(SECT_STREAM_OUTPUT_ELEMENTS)),
        Before(Captures.vec()) {}

  bool isCaptured(const ZGPUObjSymbol &Output) const {
    return any_of(Before, [&](const CapturedOutputRecord &C) { return isIn(C, Output); });
  }
  void move(ZGPUObjSymbol &Output, uint32_t Slot) {
    const uint32_t Old = getVirtualRegisterAndComponent(Output);
    for (size_t I = 0; I != Before.size(); ++I)
      if (isIn(Before[I], Output)) {
        const uint32_t New = Slot + Before[I].getFirstComponent() - Old;
        Captures[I].virtualRegister = New / 4;
        Captures[I].component = New % 4;
      }
    setScalarSlot(Output, Slot);
  }
  /// The hardware wants the captures in the order of their places.
  void finish() {
    llvm::stable_sort(Captures, [](const CapturedOutputRecord &A, const CapturedOutputRecord &B) {
      return A.getFirstComponent() < B.getFirstComponent();
    });
  }

private:
  static bool isIn(const CapturedOutputRecord &C, const ZGPUObjSymbol &Output) {
    return C.getFirstComponent() - getVirtualRegisterAndComponent(Output) < countComponents(Output);
  }

  MutableArrayRef<CapturedOutputRecord> Captures;
  const std::vector<CapturedOutputRecord> Before;
};

/// Each library has its built-ins behind its own varyings. The fragment shader's code reads them at
/// fixed places, so those of the other stage go there. What only the hardware reads goes behind
/// all that the fragment shader reads, which may be more than the stage before was compiled for.
bool matchLibraryInterfaces(const CompileSlot &Fragment, CompileSlot &Before,
                            std::string &InfoLog) {
  constexpr uint32_t NumLocations = 32;
  ShaderObject Reader, Writer;
  if (!readObject(Fragment, Reader) || !readObject(Before, Writer))
    return false;
  const DistanceMasks Distances = getDistanceMasks(Writer);
  auto IsWrittenBy = [](const ZGPUObjSymbol &Output, uint32_t BuiltIn) {
    return BuiltIn == Semantic::PrimitiveId ? Output.getName() == "gl_PrimitiveID"
                                            : Output.type == BuiltIn;
  };

  std::vector<ZGPUObjSymbol> Outputs = Writer.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS).vec();
  std::vector<ZGPUObjSymbol> Read;
  OutputMover Mover(Writer);
  std::set<uint32_t> Taken; // by built-ins, also when nobody writes them
  uint32_t End = 0;
  for (const ZGPUObjSymbol &Input : Reader.records<ZGPUObjSymbol>(SECT_INPUT_SYMBOLS)) {
    const uint32_t Slot = getVirtualRegisterAndComponent(Input);
    End = std::max(End, (getVirtualRegister(Input) + 1) * 4);
    const auto Found = findBuiltIn(Input, Distances, false);
    if (!Found)
      continue;
    const bool IsCull = Input.getName().startswith("gl_Cull");
    if (Found->first == Unwritten && (IsCull ? Distances.Cull : Distances.Clip)) {
      InfoLog +=
          ("Error: input " + Input.getName() + " is behind the end of the output array.\n").str();
      return false;
    }
    if (Slot < Found->second)
      continue;
    Taken.insert(getVirtualRegister(Input));
    auto Output = find_if(
        Outputs, [&](const ZGPUObjSymbol &Output) { return IsWrittenBy(Output, Found->first); });
    if (Output == Outputs.end())
      continue;
    Mover.move(*Output, Slot - Found->second);
    Read.push_back(*Output);
    Outputs.erase(Output);
  }
  // The fragment shader's own varyings lie in front of its built-ins, so it doesn't read what the
  // other stage has there.
  auto IsUnread = [&](const ZGPUObjSymbol &Output) {
    const uint32_t Location = getVirtualRegister(Output);
    return Output.type == Semantic::User && (Taken.count(Location) || Location * 4 >= End);
  };
  erase_if(Outputs, [&](const ZGPUObjSymbol &Output) {
    return IsUnread(Output) && !Mover.isCaptured(Output);
  });

  SmallVector<ZGPUObjSymbol *, 8> ForHardware;
  for (ZGPUObjSymbol &Output : Outputs)
    if ((Output.type != Semantic::User || IsUnread(Output)) &&
        getVirtualRegister(Output) < NumLocations)
      ForHardware.push_back(&Output);
  llvm::stable_sort(ForHardware, [](const ZGPUObjSymbol *A, const ZGPUObjSymbol *B) {
    return getVirtualRegisterAndComponent(*A) < getVirtualRegisterAndComponent(*B);
  });
  if (!ForHardware.empty() && getVirtualRegisterAndComponent(*ForHardware.front()) < End)
    for (ZGPUObjSymbol *Output : ForHardware) {
      if (End / 4 >= NumLocations) {
        InfoLog += NoRoomForBuiltIns;
        return false;
      }
      Mover.move(*Output, End);
      End += alignTo<4>(countComponents(*Output));
    }
  Mover.finish();
  append_range(Outputs, Read);
  replaceRecords(Writer, SECT_OUTPUT_SYMBOLS, Outputs);
  replaceObject(Before, Writer);
  return true;
}

//===----------------------------------------------------------------------===//
// Mesh shaders
//===----------------------------------------------------------------------===//

/// What the hardware copies from a vertex in memory, and the symbol that tells where it goes.
struct VertexAttribute {
  MeshVertexAttributeRecord Record;
  ZGPUObjSymbol Symbol;

  void moveTo(uint32_t Slot) {
    Record.registerId = Record.varying = Slot;
    Record.writeMask = maskTrailingOnes<uint32_t>(Record.numComponents) << Slot % 4;
    std::snprintf(Symbol.name, sizeof(Symbol.name), "$vpc[%u]", Slot);
    setScalarSlot(Symbol, Slot);
    Symbol.location = LocationField::withVPCPlace(Symbol.location, Slot);
    Symbol.firstRegister = Slot / 4;
    Symbol.numComponents = Record.numComponents;
    Symbol.componentMask = Record.writeMask;
    Symbol.type = Record.semantic;
    for (uint32_t I = 0; I != 4; ++I)
      Symbol.swizzle[I] = I < Record.numComponents ? (Slot + I) % 4 : 4;
  }

  /// One component, for the fragment shader.
  VertexAttribute getComponent(uint32_t Component) const {
    constexpr uint32_t OneWord = 75;
    VertexAttribute Part = *this;
    Part.Record.offset += Component * sizeof(uint32_t);
    Part.Record.numComponents = 1;
    Part.Record.format = OneWord;
    Part.Record.semantic = Semantic::User;
    return Part;
  }
};

/// What a fragment shader reads, as far as its mesh shader must know.
struct FragmentReads {
  FragmentReads(const ShaderObject &Reader, const StageSymbolTable *Symbols);

  uint64_t VertexSlots = 0; ///< a bit for each
  uint32_t End = 0;         ///< the first free component
  /// Components of what the primitive has, and that of its location 0.
  uint32_t FirstOfPrimitive = 0, EndOfPrimitive = 0;
  int32_t PrimitiveLocation0 = 0;
  std::optional<uint32_t> PrimitiveId;
};

FragmentReads::FragmentReads(const ShaderObject &Reader, const StageSymbolTable *Symbols) {
  uint32_t PrimitiveSlots = 0;
  if (Symbols)
    for (const GL_SYMBOL &Input : (*Symbols)[SymbolKind::PatchInput])
      if (Input.has(RecordFlag::Used) && Input.VIDMask) {
        PrimitiveSlots |= Input.VIDMask;
        PrimitiveLocation0 = 4 * (countTrailingZeros(Input.VIDMask) - Input.location);
      }
  if (PrimitiveSlots) {
    FirstOfPrimitive = 4 * countTrailingZeros(PrimitiveSlots);
    EndOfPrimitive = End = 4 * (32 - countLeadingZeros(PrimitiveSlots));
  }
  for (const ZGPUObjSymbol &Input : Reader.records<ZGPUObjSymbol>(SECT_INPUT_SYMBOLS)) {
    const uint32_t Slot = getVirtualRegister(Input);
    End = std::max(End, (Slot + 1) * 4);
    if (Input.type == Semantic::PrimitiveId)
      PrimitiveId = getVirtualRegisterAndComponent(Input);
    else if (Input.type == Semantic::User && Slot < 32 && !(PrimitiveSlots >> Slot & 1) &&
             !findBuiltIn(Input, {}, true))
      VertexSlots |= 1ull << Slot;
  }
}

/// Everything that a primitive has comes in one piece. The record counts its components from the
/// shader's own number on, which stands in front of location 0. Returns false when the fragment
/// shader has the number elsewhere.
bool fitPrimitiveAttributes(const FragmentReads &Reads, ShaderObject &Writer,
                            bool &WritesPrimitiveId) {
  MutableArrayRef<MeshPrimitiveAttributeRecord> Records =
      Writer.records<MeshPrimitiveAttributeRecord>(SECT_MESH_PRIMITIVE_ATTRIBUTES);
  if (Records.empty())
    return true;
  MeshPrimitiveAttributeRecord &A = Records.front();
  WritesPrimitiveId = A.firstVarying == 0;
  const int64_t Start = int64_t(Reads.PrimitiveLocation0) - 4 + A.firstVarying;
  int64_t First = std::max<int64_t>(Reads.FirstOfPrimitive, Start);
  int64_t End = std::min<int64_t>(Reads.EndOfPrimitive, Start + A.numVaryings);
  int64_t From = First - Start;
  if (Reads.PrimitiveId && WritesPrimitiveId) {
    if (First >= End)
      End = *Reads.PrimitiveId + 1;
    else if (Start != *Reads.PrimitiveId)
      return false;
    First = *Reads.PrimitiveId;
    From = 0;
  }
  if (First < End) {
    A.offset += From * sizeof(uint32_t);
    A.firstVarying = First;
    A.numVaryings = End - First;
  } else {
    clearRecords(Writer, SECT_MESH_PRIMITIVE_ATTRIBUTES);
  }
  return true;
}

/// Varyings of vertices have the same locations on both sides. Behind all that the fragment shader
/// reads stands what only the hardware needs. There may be no fragment shader.
bool matchMeshInterface(CompileSlot &Fragment, CompileSlot &Mesh, std::string &InfoLog) {
  constexpr uint32_t NumComponents = 128;
  ShaderObject Reader, Writer;
  if ((Fragment.objectSize && !readObject(Fragment, Reader)) || !readObject(Mesh, Writer))
    return false;
  const ArrayRef<MeshVertexAttributeRecord> Records =
      Writer.records<MeshVertexAttributeRecord>(SECT_MESH_VERTEX_ATTRIBUTES);
  const ArrayRef<ZGPUObjSymbol> Symbols = Writer.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS);
  if (Records.size() != Symbols.size())
    return false;

  const FragmentReads Reads(Reader, Fragment.objectSize ? Fragment.symbols : nullptr);
  uint32_t End = Reads.End;
  std::vector<VertexAttribute> Attributes;
  for (size_t I = 0; I != Records.size(); ++I) {
    VertexAttribute A = {Records[I], Symbols[I]};
    if (A.Record.semantic != Semantic::User) {
      A.moveTo(End);
      End += 4;
    } else if (A.Record.varying >= NumComponents ||
               !(Reads.VertexSlots >> A.Record.varying / 4 & 1)) {
      continue; // nobody reads it
    }
    Attributes.push_back(A);
  }
  bool WritesPrimitiveId = false;
  if (End > NumComponents || !fitPrimitiveAttributes(Reads, Writer, WritesPrimitiveId)) {
    InfoLog += NoRoomForBuiltIns;
    return false;
  }

  // What the hardware knows itself, or the shader writes for it.
  const DistanceMasks Distances = getDistanceMasks(Writer);
  for (ZGPUObjSymbol &Input : Reader.records<ZGPUObjSymbol>(SECT_INPUT_SYMBOLS)) {
    if (Input.type == Semantic::PrimitiveId) {
      if (WritesPrimitiveId) {
        Input.type = Semantic::User;
        continue;
      }
      ZGPUObjSymbol Counted = Input;
      Counted.type = Semantic::MeshPrimitiveId;
      Writer.appendRecord(SECT_SPECIAL_INPUT_SYMBOLS, Counted);
      continue;
    }
    const auto Found = findBuiltIn(Input, Distances, true);
    if (!Found)
      continue;
    const auto [Type, Component] = *Found;
    const uint32_t Slot = getVirtualRegisterAndComponent(Input);
    if (Type == Semantic::Layer || Type == Semantic::Viewport) {
      ZGPUObjSymbol Passed = Input; // the hardware has it from the primitive's indices
      Passed.type = Type;
      Writer.appendRecord(SECT_SPECIAL_INPUT_SYMBOLS, Passed);
      continue;
    }
    auto Vector = find_if(
        Attributes, [Type = Type](const VertexAttribute &A) { return A.Record.semantic == Type; });
    if (Vector == Attributes.end() || Component >= Vector->Record.numComponents)
      continue;
    VertexAttribute Distance = Vector->getComponent(Component);
    Distance.moveTo(Slot);
    Attributes.push_back(Distance);
  }
  if (WritesPrimitiveId && Reads.PrimitiveId)
    replaceObject(Fragment, Reader);

  for (SectionType Section : {SECT_MESH_VERTEX_ATTRIBUTES, SECT_OUTPUT_SYMBOLS})
    clearRecords(Writer, Section);
  for (const VertexAttribute &A : Attributes) {
    Writer.appendRecord(SECT_MESH_VERTEX_ATTRIBUTES, A.Record);
    Writer.appendRecord(SECT_OUTPUT_SYMBOLS, A.Symbol);
  }
  replaceObject(Mesh, Writer);
  return true;
}

/// The pipeline numbers its colour attachments in its own way. What has no attachment is dropped.
bool remapColors(CompileData &Data, CompileSlot &Fragment) {
  if (!Data.context->structureBindings)
    return true; // a driver without structures can't have given any
  ColorAttachmentLocationList List;
  bool IsMissing = false;
  if (MetadataResult::failed(Data.getColorAttachmentLocations(List, &IsMissing)))
    return false;
  if (IsMissing || List.pColorAttachmentLocations.empty() || !Fragment.objectSize)
    return true;
  ShaderObject Object;
  if (!readObject(Fragment, Object))
    return false;
  const ArrayRef<uint32_t> Locations = List.pColorAttachmentLocations;
  std::vector<ZGPUObjSymbol> Kept;
  for (ZGPUObjSymbol Output : Object.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS)) {
    if (Output.type == Semantic::User) {
      const uint32_t *Found = find(Locations, getVirtualRegister(Output));
      if (Found == Locations.end())
        continue;
      Output.location = LocationField::withLocation(Output.location, Found - Locations.begin());
    }
    Kept.push_back(Output);
  }
  replaceRecords(Object, SECT_OUTPUT_SYMBOLS, Kept);
  replaceObject(Fragment, Object);
  return true;
}

class LibraryLink {
public:
  LibraryLink(CompileData &Data, BlendShaderMaker MakeBlendShader)
      : Data(Data), MakeBlendShader(MakeBlendShader) {}
  ~LibraryLink() { forgetTables(Data); }

  uint32_t run();

private:
  bool readLibraries();
  bool restoreStages();
  bool fitInterface();
  bool blendColor();
  /// A fragment shader that came in one library with its mesh shader has a slot of its own.
  bool hasLinkedMesh() const { return is_contained(Slots, stageSlot(Stage::MeshFragment)); }
  CompileSlot &getFragment() {
    return Data.slots[stageSlot(hasLinkedMesh() ? Stage::MeshFragment : Stage::Fragment)];
  }
  uint32_t writeResult(MetadataContext &Metadata);

  CompileData &Data;
  BlendShaderMaker MakeBlendShader;
  std::vector<Container> Libraries;
  std::list<StoredProgram> Programs;
  ContainerHeader Program = {}; ///< what holds for all libraries
  std::vector<uint32_t> Slots;  ///< of the stages, in the order of the libraries
};

} // namespace

bool LibraryLink::readLibraries() {
  std::vector<StringRef> Blobs = {getBytes(Data.PPL1)};
  for (const CSizedBuf *Other : {Data.PPL2, Data.PPL3})
    if (!getBytes(Other).empty())
      Blobs.push_back(getBytes(Other));
  if (Blobs.size() < Data.NumPipelineLibs) {
    Data.infoLog += "Error: the request has " + std::to_string(Data.NumPipelineLibs) +
                    " pipeline libraries, but " +
                    std::to_string(Data.NumPipelineLibs - Blobs.size()) + " of them are empty\n";
    return false;
  }
  uint32_t NumShaders = 0;
  for (StringRef Blob : Blobs) {
    assert(!Blob.empty() && "Shader object in blob array cannot be null");
    std::optional<Container> Library = readProgram(Blob);
    if (!Library || !Programs.emplace_back().read(*Library, Data))
      return false;
    const ContainerHeader &Header = Library->header;
    if (Libraries.empty()) {
      Program = Header;
    } else {
      assert(Program.shaderVersion == Header.shaderVersion && " shaderversion mismatch");
      assert(Program.castUniformsToFloat == Header.castUniformsToFloat && " cast uniform mismatch");
      assert(!((Program.options ^ Header.options) & ContainerHasSingleCommandStream) &&
             " enableSingleCommandStream mismatch");
      Program.advancedBlendMask |= Header.advancedBlendMask << NumShaders;
      Program.hasTransformFeedback |= Header.hasTransformFeedback;
      Program.numViews = std::max(Program.numViews, Header.numViews);
      Program.options |= Header.options & (ContainerSharesLocations | ContainerReadsImageRows);
    }
    NumShaders += Header.numShaders;
    if (NumShaders > MaxStages)
      return false;
    Libraries.push_back(std::move(*Library));
  }
  return true;
}

bool LibraryLink::restoreStages() {
  for (StoredProgram &Library : Programs)
    for (StoredStage &Stage : Library.Stages) {
      std::optional<uint32_t> Slot = restoreStage(Stage, Slots.size(), Program, Data);
      if (!Slot || is_contained(Slots, *Slot)) // one stage, one shader
        return false;
      Slots.push_back(*Slot);
    }
  Data.program.castUniformsToFloat = Program.castUniformsToFloat;
  Data.program.numViews = Program.numViews;
  Data.EnableSingleCommandStreamBinning = Program.options & ContainerHasSingleCommandStream;
  return true;
}

bool LibraryLink::fitInterface() {
  CompileSlot &Fragment = getFragment();
  const bool HasMesh = any_of(Slots, [](uint32_t Slot) {
    return Slot == stageSlot(Stage::Task) || Slot == stageSlot(Stage::Mesh) ||
           Slot == stageSlot(Stage::MeshFragment);
  });
  if (Fragment.objectSize && !HasMesh)
    for (uint32_t Before : {Stage::Geometry, Stage::TessEval, Stage::Vertex})
      if (CompileSlot &Slot = Data.slots[stageSlot(Before)]; Slot.objectSize) {
        if (!matchLibraryInterfaces(Fragment, Slot, Data.infoLog))
          return false;
        break;
      }
  if (CompileSlot &Mesh = Data.slots[stageSlot(Stage::Mesh)];
      Mesh.objectSize && !hasLinkedMesh() && !matchMeshInterface(Fragment, Mesh, Data.infoLog))
    return false;
  return remapColors(Data, Fragment);
}

/// The hardware doesn't know all equations. What it can't do is done behind the fragment shader.
bool LibraryLink::blendColor() {
  CompileSlot &Fragment = getFragment();
  if (!Data.ABOpcode || !Fragment.objectSize)
    return true;
  ShaderObject Shader, Blending;
  if (!readObject(Fragment, Shader))
    return false;
  const bool PerSample = runsPerSample(Shader) || Data.EnableSampleShading;
  if (!MakeBlendShader(Data, PerSample, Blending)) {
    Data.infoLog +=
        "There is no blend shader for equation " + std::to_string(Data.ABOpcode) + ".\n";
    return false;
  }
  if (!appendBlending(Shader, Blending, PerSample, Data.infoLog))
    return false;
  replaceObject(Fragment, Shader);
  return true;
}

uint32_t LibraryLink::writeResult(MetadataContext &Metadata) {
  if (!Data.ProgramBinaryResult)
    return 0;
  std::vector<ProgramStage> Stages;
  for (uint32_t Slot : Slots)
    Stages.push_back({Data.slots[Slot].getObject(), Slot});
  ProgramInformation Information = getInformation(Program);
  Information.isVulkan = true;
  Information.hasTransformFeedback = false;
  return writeProgramBinary(Stages, {}, Information, Data, Metadata);
}

uint32_t LibraryLink::run() {
  if (!readLibraries())
    return 1;
  Data.compilerContext->dumpString(
      "============ ZGLCLinkLibrary non LTO Mode result ============\n");
  if (!restoreStages() || !fitInterface() || !blendColor())
    return 1;
  for (uint32_t Slot : Slots)
    dumpStageObject(Slot / 2 - 1, Data.slots[Slot].getObject(), *Data.slots[Slot].symbols, Data);

  Data.program.vectorizesImagesViaGather4x = Program.options & ContainerReadsImageRows;
  MetadataContext Metadata;
  Metadata.attach(*Data.context);
  Metadata.strictMetadata &= !(Program.options & ContainerSharesLocations);
  if (MetadataResult::failed(Metadata.loadObjects()) || writeResult(Metadata) ||
      !returnDriverData(getBytes(Data.DriverData), Data, Metadata))
    return 1;
  return Data.compilerContext->exportResults(Metadata);
}

uint32_t linkProgramLibraries(CompileData &Data, BlendShaderMaker MakeBlendShader) {
  assert((Data.NumPipelineLibs == 1 || Data.NumPipelineLibs == 2) &&
         "blendshader part needs to be handled");
  return LibraryLink(Data, MakeBlendShader).run();
}

} // namespace zcc
