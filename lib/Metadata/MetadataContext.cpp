//===- MetadataContext.cpp - A compile's shader objects -------------------===//

#include "Metadata/MetadataContext.h"
#include "Metadata/Records/Filling.h"
#include "Metadata/Records/StructureCatalogue.h"
#include "Request/Capture/OptionLog.h"
#include "Request/CompilerContext.h"
#include "Request/Context.h"
#include "ShaderObject/Records.h"
#include "ShaderObject/ShaderObject.h"
#include "llvm/ADT/SmallString.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

StringRef StageSlot::getName(uint32_t Slot) { return getSlotName(Slot); }

// A given object goes through addObject, so it also becomes the current one; that call's result is
// dropped here. With an empty one nothing is registered and nothing is selected.
MetadataContext::MetadataContext(StringRef Object, std::optional<MutableArrayRef<char>> Output)
    : Output(Output) {
  Allocations.reserve(60);
  Answers.reserve(8);
  if (!Object.empty())
    addObject(StageSlot::Default, Object, 0);
}

// Pointers are cleared before the blocks behind them are released. A destination is cleared only
// while it still holds this context's block; one that has since been set to something else keeps
// its value. After handOverAllocations both lists are empty, so nothing is cleared or released.
MetadataContext::~MetadataContext() {
  // What the answers tell of is gone, too.
  for (const AnswerBlock &Answer : Answers)
    if (*Answer.Destination == Answer.Block)
      *Answer.Destination = nullptr;
  // Without a driver the memory came from Arena, which frees itself as a member.
  if (!Driver)
    return;
  for (const AnswerBlock &Answer : Answers)
    Driver->release(AllocateMetadata, Answer.Allocation);
  for (const DeviceAllocation &Allocation : Allocations)
    Driver->release(Allocation.kind, Allocation.allocationHandle);
}

// Has to run before loadObjects(), which does nothing without Compile and picks its way of loading
// by IsCollection and IsProgram. When the driver context has no running compile, the flags keep
// their defaults and only messages and memory are connected.
void MetadataContext::attach(ZGPUCompiler::Context &DriverContext) {
  MessageHandle = DriverContext.CallbackHandle;
  Print = DriverContext.DebugStringCallback;
  Driver = &DriverContext;
  Compile = DriverContext.compile;
  if (!Compile)
    return;
  strictMetadata = !Compile->SkipMetadataVerification;
  // Relies on the order of RequestKind: each kind up to and including D3D12 counts.
  checksVPCIndices = Compile->ClientID <= RequestKind::D3D12;
  IsProgram = Compile->CompilePipeline;
  constexpr uint32_t PipelineCollection = 4;
  // A shader collection whose state object is a PipelineCollection isn't loaded with a key for
  // each shader; it takes one of the other two ways in loadObjects().
  IsCollection = Compile->ClientID == RequestKind::ShaderCollection &&
                 Compile->StateObjectType != PipelineCollection;
}

// A message goes to two places, either of which can be absent: the compile's problem text, where a
// later message replaces an earlier one, and the driver's callback.
void MetadataContext::report(const Twine &Message) const {
  if (Compile && Compile->compilerContext)
    Compile->compilerContext->problem = Message.str();
  if (!Print)
    return;
  // Holds the rendered text when the Twine isn't one terminated string already. It has to live
  // until Print returns.
  SmallString<128> Text;
  Print(MessageHandle, Message.toNullTerminatedStringRef(Text).data());
}

//===----------------------------------------------------------------------===//
// Registration
//===----------------------------------------------------------------------===//

uint32_t MetadataContext::addObject(uint32_t Slot, StringRef Bytes, uint32_t NewKey) {
  // try_emplace leaves an existing entry as it is, so a second object for the same key and slot is
  // refused before the selection changes.
  auto [Place, IsNew] = Objects.try_emplace({NewKey, Slot});
  if (!IsNew)
    return MetadataResult::NoObject;
  // This reference stays valid while views are added below, because inserting into a std::map
  // doesn't move its other elements.
  MetadataObject &Added = Place->second;
  // Only the reference is kept. The caller's bytes have to outlive the context, since sections
  // point into them too.
  Added.bytes = Bytes;
  // Must come before the switch: the geometry case reads its code with getSection, which asks the
  // current object. It also means that an object with no bytes, or in a place outside the
  // program's slots, is still selected.
  selectObject(NewKey, Slot);
  if (Slot >= StageSlot::NumSlots || Bytes.empty())
    return MetadataResult::Success;

  // A vertex object can hold the code that stands in for a missing geometry stage. Questions about
  // that stage go to a view of the object.
  std::optional<ShaderObjectHeader> Header = ShaderObjectReader(Bytes).getHeader();
  // Odd slots are the binning variants: an object in slot 3 gets a BinningGeometryView, one in
  // slot 2 a GeometryView. The view shares the bytes but has its own section map, so its sections
  // can be replaced without touching the object it comes from.
  if (Header && Header->flags & ObjectHasDummyGeometryStage)
    Objects[{NewKey, Slot % 2 ? StageSlot::BinningGeometryView : StageSlot::GeometryView}].bytes =
        Bytes;

  uint32_t Result = MetadataResult::Success;
  switch (Slot) {
  case StageSlot::Geometry:
  case StageSlot::Geometry + 1: {
    // If an earlier object left a view for this variant, the view's code section is set to that of
    // the geometry object just added. Later lookups find it in the map and don't get the code from
    // the view's own bytes. This works only when the object with the view is added first, as
    // loadObjects does by going up the slots.
    MetadataObject *View =
        findObject(NewKey, Slot == StageSlot::Geometry ? StageSlot::GeometryView
                                                       : StageSlot::BinningGeometryView);
    ObjectSection Code;
    if (View) {
      Result = getSection(SECT_SHADER_CODE, Code);
      View->sections[SECT_SHADER_CODE] = Code;
    }
    break;
  }
  case StageSlot::Mesh:
    Result = addDerivedMeshView(
        IsPipelineCollection ? StageSlot::MeshView : uint32_t(StageSlot::Vertex), NewKey, Added);
    break;
  case StageSlot::Mesh + 1:
    if (!IsPipelineCollection)
      Result = addDerivedMeshView(StageSlot::Vertex + 1, NewKey, Added);
    break;
  }
  return Result;
}

/// A mesh pipeline has no vertex shader, but the hardware sets one up. It does nothing, and gets
/// its description from the mesh shader.
uint32_t MetadataContext::addDerivedMeshView(uint32_t Slot, uint32_t ViewKey,
                                             MetadataObject &Source) {
  // Both constants are static because the view's sections keep pointers to them after this method
  // returns.
  static constexpr uint64_t EndOfShader = 0x0300000000000000;
  static constexpr ZGPUShaderInfo EmptyInfo = {};
  MetadataObject View;
  View.bytes = Source.bytes;
  View.isDerived = true;
  // Presets an empty section for each type. getObjectSection looks in this map before it reads the
  // bytes, so without the presets a question to the view would be answered with the mesh shader's
  // own code and info.
  for (uint32_t Type = 0; Type != NumSections; ++Type)
    View.sections[Type] = ObjectSection();
  View.sections[SECT_SHADER_CODE] = {{SECT_SHADER_CODE, 0, 8, 1, 8},
                                     reinterpret_cast<const char *>(&EndOfShader)};
  View.sections[SECT_SHADER_INFO] = {{SECT_SHADER_INFO, 0, sizeof(EmptyInfo), 1, sizeof(EmptyInfo)},
                                     reinterpret_cast<const char *>(&EmptyInfo)};

  uint32_t Result = MetadataResult::Success;
  // These describe the mesh shader's interface and are taken over as they are. One that the source
  // lacks stays empty and isn't a failure; a damaged one adds its bits to the result, but the view
  // is registered all the same.
  for (SectionType Type : {SECT_SPECIAL_INPUT_SYMBOLS, SECT_AMPLIFICATION_STAGE, SECT_MESH_STAGE,
                           SECT_COMPUTE_STAGE, SECT_MESH_VERTEX_ATTRIBUTES,
                           SECT_MESH_PRIMITIVE_ATTRIBUTES, SECT_MESH_PRIMITIVE_ATTRIBUTES_ENABLED,
                           SECT_OUTPUT_SYMBOLS, SECT_INPUT_SYMBOLS, SECT_STAGE_META_INFO})
    Result |= getObjectSection(Source, Type, View.sections[Type]);
  // Doesn't change the selection, so the mesh object stays the current one.
  Objects[{ViewKey, Slot}] = std::move(View);
  return Result;
}

uint32_t MetadataContext::loadObjects() {
  uint32_t Result = MetadataResult::Success;
  if (!Compile)
    return Result;
  // The key is the index in rayShaders. A shader's own object and its uber object share that key,
  // in slots 0 and 12.
  if (IsCollection) {
    for (uint32_t I = 0; I != Compile->rayShaders.size(); ++I) {
      const RayPipelineShaderRecord &Shader = Compile->rayShaders[I];
      if (!Shader.object.empty())
        Result |= addObject(StageSlot::Default, Shader.getObject(), I);
      if (!Shader.uberObject.empty())
        Result |= addObject(StageSlot::Compute, Shader.getUberObject(), I);
    }
    // addObject has left the last shader selected. Without this, isAboutCollection could take a
    // question about the whole collection for one about that shader.
    selectNothing();
    return Result;
  }
  if (!IsProgram) {
    StringRef Only = Compile->slots[StageSlot::Default].getObject();
    // The constructor may have registered an object here already. Adding it again would give
    // NoObject, so a taken place is passed over and counts as success.
    if (!Only.empty() && !findObject(Key, StageSlot::Default))
      Result = addObject(StageSlot::Default, Only, Key);
    return Result;
  }
  StringRef Program[StageSlot::NumSlots];
  for (uint32_t Slot = 0; Slot != StageSlot::NumSlots; ++Slot)
    Program[Slot] = Compile->slots[Slot].getObject();
  return loadObjects(Program);
}

uint32_t MetadataContext::loadObjects(ArrayRef<StringRef> Program) {
  // Also set here for callers that bring their objects without a running compile.
  IsProgram = true;
  uint32_t Result = MetadataResult::Success;
  // The ascending order matters: vertex objects have to be there before geometry objects look for
  // their views. A failure doesn't stop the loop; the bits add up, so 5 and 9 give 13, which still
  // has the failure bit.
  for (uint32_t Slot = 0; Slot != std::min<size_t>(Program.size(), StageSlot::NumSlots); ++Slot)
    if (!Program[Slot].empty())
      Result |= addObject(Slot, Program[Slot], Key);
  return Result;
}

//===----------------------------------------------------------------------===//
// Selection
//===----------------------------------------------------------------------===//

MetadataObject *MetadataContext::findObject(uint32_t ObjectKey, uint32_t Slot) {
  // The address found stays valid as long as the context, since elements of Objects are neither
  // moved nor erased. The current object and saved selections depend on that.
  auto Found = Objects.find({ObjectKey, Slot});
  return Found == Objects.end() ? nullptr : &Found->second;
}

// Key and stage change even when nothing is registered there. The current object is then null, and
// section lookups give NoObject.
void MetadataContext::selectObject(uint32_t NewKey, uint32_t Slot, bool Binning) {
  Key = NewKey;
  Stage = Slot;
  IsBinning = Binning;
  Object = findObject(NewKey, Slot);
}

void MetadataContext::selectNothing() {
  selectObject(0, StageSlot::Program);
  // Needed because an object can be registered under key 0 and StageSlot::Program, and
  // selectObject would have found it.
  Object = nullptr;
}

// Restores the pointer itself instead of looking it up: after selectStage the stage can say
// Geometry while the object is a view.
void MetadataContext::select(const Selection &Former) {
  Object = Former.object;
  Key = Former.key;
  Stage = Former.stage;
  IsBinning = Former.isBinning;
}

void MetadataContext::selectStage(uint32_t Slot, bool Binning) {
  if (Slot >= StageSlot::NumSlots)
    return;
  uint32_t Place = Binning && IsPipelineCollection ? StageSlot::MeshView : Slot;
  // For the geometry stage a view wins over the object in slot 8, and the plain view over the
  // binning one, whatever Binning says.
  if (Slot == StageSlot::Geometry) {
    if (findObject(Key, StageSlot::GeometryView))
      Place = StageSlot::GeometryView;
    else if (findObject(Key, StageSlot::BinningGeometryView))
      Place = StageSlot::BinningGeometryView;
  }
  IsBinning = Binning;
  // Stage keeps the slot asked for, except for MeshView. With a geometry view, selectStage(8)
  // gives stage 8 but the object from place GeometryView.
  Stage = Place == StageSlot::MeshView ? Place : Slot;
  Object = findObject(Key, Place);
}

//===----------------------------------------------------------------------===//
// Sections
//===----------------------------------------------------------------------===//

std::optional<ShaderObjectHeader> MetadataContext::getObjectHeader() const {
  return Object ? ShaderObjectReader(Object->bytes).getHeader() : std::nullopt;
}

uint32_t MetadataContext::getSection(uint32_t Type, ObjectSection &Section) {
  Section = ObjectSection();
  return Object ? getObjectSection(*Object, Type, Section) : MetadataResult::NoObject;
}

uint32_t MetadataContext::getSectionOfObject(uint32_t Type, uint32_t ObjectKey, uint32_t Slot,
                                             ObjectSection &Section) {
  Section = ObjectSection();
  MetadataObject *Other = findObject(ObjectKey, Slot);
  return Other ? getObjectSection(*Other, Type, Section) : MetadataResult::NoObject;
}

/// An object that should have the section is damaged without it.
bool MetadataContext::isOfOtherStage(uint32_t Type) {
  const std::optional<ShaderObjectHeader> Header = getObjectHeader();
  ObjectSection Section;
  // An unreadable header, a failed lookup or a section with elements all give false. Only a
  // section that is cleanly absent or empty leads to the comparison of stages.
  if (!Header || getSection(Type, Section) || !Section.empty())
    return false;
  auto IsOf = [&](ObjectShaderType Kind) { return Header->shaderType == uint32_t(Kind); };
  switch (Type) {
  case SECT_GEOMETRY_STAGE:
    return !IsOf(ObjectShaderType::Geometry);
  case SECT_HULL_STAGE:
    return !IsOf(ObjectShaderType::Hull);
  case SECT_DOMAIN_STAGE:
    return !IsOf(ObjectShaderType::Domain);
  case SECT_PIXEL_STAGE:
    return !IsOf(ObjectShaderType::Fragment);
  case SECT_COMPUTE_STAGE:
    return !IsOf(ObjectShaderType::Compute);
  // Decided by the current slot, not by the header's shader type.
  case SECT_MESH_STAGE:
    return Stage != StageSlot::Mesh;
  }
  llvm_unreachable("no section of a stage");
}

uint32_t MetadataContext::getSingleSection(MetadataObject *Of, uint32_t Type,
                                           ObjectSection &Section) {
  if (!Of)
    return MetadataResult::NoObject;
  if (uint32_t Result = getObjectSection(*Of, Type, Section))
    return Result;
  // An entry without a type was not found at all. One that exists with a count of 0 keeps its type
  // and gets the second message.
  if (Section.entry.type == NoSection) {
    report("Could not find necessary section in object binary.\n");
    return MetadataResult::Reported;
  }
  if (Section.size() != 1) {
    report("Expected a section count of one in object binary.\n");
    return MetadataResult::Reported;
  }
  return MetadataResult::Success;
}

/// Whatever the section table says is checked against the object's size. Objects out of a program
/// binary have no checksum of their own.
uint32_t MetadataContext::getObjectSection(MetadataObject &Of, uint32_t Type,
                                           ObjectSection &Section) {
  Section = ObjectSection();
  // Comes before any parsing, so that sections preset for views and derived objects win over what
  // the bytes say.
  auto Known = Of.sections.find(Type);
  if (Known != Of.sections.end()) {
    Section = Known->second;
    return MetadataResult::Success;
  }

  ShaderObjectReader Reader(Of.bytes);
  std::optional<ShaderObjectHeader> Header = Reader.getHeader();
  if (Of.bytes.empty() || (Header && !Header->sectionCount)) {
    report("Unable to read object header, compilation failed?\n");
    return MetadataResult::Reported;
  }
  std::optional<std::vector<SectionEntry>> Table = Reader.getSectionTable();
  const SectionEntry *Entry = nullptr;
  if (Table) {
    auto Found = find_if(*Table, [Type](const SectionEntry &E) { return E.type == Type; });
    // An absent section is no failure: the caller gets Success and an empty Section, and has to
    // test for that.
    if (Found == Table->end())
      return MetadataResult::Success;
    Entry = &*Found;
  }
  // The elements of this section have sizes of their own.
  bool HasVaryingEntries = Type == SECT_GLOBAL_CONST_DATA;
  // The offset is checked first so that the subtraction can't wrap: in 100 bytes, offset 96 with
  // size 8 fails as 8 > 4. The product is taken in 64 bits for the same reason; 3 entries of 16
  // bytes need 48 and fail in a section of 40. Entries must also be at least as large as our
  // record, and not 0. A missing table leaves Entry null and ends here too.
  if (!Entry || Entry->offset > Of.bytes.size() ||
      Entry->SectSize > Of.bytes.size() - Entry->offset ||
      (Entry->count && !HasVaryingEntries &&
       (uint64_t(Entry->count) * Entry->entrySize > Entry->SectSize ||
        Entry->entrySize < std::max<size_t>(getRecordSize(Type), 1)))) {
    report("Corrupted object header found.\n");
    return MetadataResult::Reported;
  }
  Section = {*Entry, Of.bytes.data() + Entry->offset};
  // Only sections that passed the checks are remembered, so a damaged one is checked and reported
  // again at the next question.
  Of.sections[Type] = Section;
  return MetadataResult::Success;
}

//===----------------------------------------------------------------------===//
// Requests
//===----------------------------------------------------------------------===//

uint32_t MetadataContext::fillMetadataRequest(const MetadataDescriptor *Tree, void **Answer) {
  // Cleared first, so that a null Tree, which counts as success, doesn't leave an old address
  // behind.
  if (Answer)
    *Answer = nullptr;
  return Tree ? MetadataAnswer(*this, Tree).build(Answer) : uint32_t(MetadataResult::Success);
}

uint32_t MetadataContext::verifyDescriptorTree(const MetadataDescriptor *First) {
  uint32_t Result = MetadataResult::Success;
  // Siblings lie in an array that ends with DescriptorEnd. A null array counts as empty, so a
  // group without children passes.
  for (const MetadataDescriptor *Entry = First; Entry && Entry->m_Type != DescriptorEnd; ++Entry) {
    if (Entry->m_Type == DescriptorGroup || Entry->m_Type == DescriptorObjects) {
      Result |= verifyDescriptorTree(Entry->m_Children);
      // Tests the failure bit only. A minor mismatch below, 0x80, doesn't have it and the walk
      // goes on; a major one, 0x81, does and ends it.
      if (MetadataResult::failed(Result))
        return Result;
    }
    if (Entry->m_Type != DescriptorStructure)
      continue;

    metadata::VERSIONED_STRUCTURE_INFO Ours = lookupStructureInfo(Entry->m_StructureId);
    if (!Ours.metadataName) {
      report("Unrecognized structure id " + Twine(Entry->m_StructureId) +
             ", structure verification failed.\n");
      return Result | MetadataResult::UnknownStructure;
    }
    if (Entry->m_MajorVersion != Ours.majorVer) {
      report("Major version mismatch for structure " + Twine(Ours.metadataName) + ", " +
             Twine(Entry->m_MajorVersion) + " != " + Twine(Ours.majorVer) +
             ", structure verification failed.\n");
      return Result | MetadataResult::OtherMajorVersion;
    }
    if (Entry->m_MinorVersion != Ours.minorVer) {
      report("Minor version mismatch for structure " + Twine(Ours.metadataName) + ", " +
             Twine(Entry->m_MinorVersion) + " != " + Twine(Ours.minorVer) + ".\n");
      // Reported but not final: the other structures are still checked, and the caller sees this
      // bit in the result.
      Result |= MetadataResult::OtherMinorVersion;
    }
  }
  return Result;
}

} // namespace zcc
