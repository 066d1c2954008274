//===- Filling.cpp - How an answer to the driver is built -----------------===//
//
// Walks the driver's tree. Each entry says what stands at its place in the record:
//
//   group        more entries
//   structure    one of Structures.def, from the current shader object
//   objects      pointers to records, each made from a shader object of its own
//   stage        more entries, for one list of variables
//
// The tree comes from outside: nothing is written beyond the record that an entry belongs to.
//
//===----------------------------------------------------------------------===//

#include "Metadata/Records/Filling.h"
#include "Metadata/Records/StructureCatalogue.h"
#include "Request/CompileData.h"
#include "Request/Context.h"
#include "ShaderObject/ShaderObject.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace {

/// Answers are addressed with 32 bits in many records, and no driver wants larger ones.
constexpr uint64_t LargestAnswer = UINT32_MAX;

using FillFunction = uint32_t (*)(MetadataAnswer &, const MetadataDescriptor &, uint32_t, char *);

// Gives a typed function the common signature of the table. It fills a local record, whose fix-ups
// point into that record, so placeRecord has to translate them before this function returns. The
// record is placed even when filling failed, with whatever was written until then.
template <typename T, uint32_t (*Fill)(Filling &, T &)>
uint32_t fillStructure(MetadataAnswer &Answer, const MetadataDescriptor &Entry, uint32_t Index,
                       char *Destination) {
  T Record = {};
  Filling F(Answer, Entry, Index);
  uint32_t Result = Fill(F, Record);
  Answer.placeRecord(Destination, Entry.m_ElementSize, &Record, sizeof(T), F.Fixups);
  return Result;
}

/// Most elements of lists know nothing of their own: only the structure around them does.
template <typename T>
uint32_t leaveEmpty(MetadataAnswer &Answer, const MetadataDescriptor &Entry, uint32_t,
                    char *Destination) {
  T Record = {};
  Answer.placeRecord(Destination, Entry.m_ElementSize, &Record, sizeof(T), {});
  return MetadataResult::Success;
}

/// Drivers ask all stages alike.
template <typename T, uint32_t (*Fill)(Filling &, T &), uint32_t Section>
uint32_t fillOfStage(MetadataAnswer &Answer, const MetadataDescriptor &Entry, uint32_t Index,
                     char *Destination) {
  return (Answer.Context.isOfOtherStage(Section)
              ? leaveEmpty<T>
              : fillStructure<T, Fill>)(Answer, Entry, Index, Destination);
}

// Fill is null for ids that Structures.def doesn't name.
struct StructureFiller {
  FillFunction Fill = nullptr;
  uint32_t MajorVersion = 0;
};

// Made at compile time in two passes: each known structure first gets leaveEmpty and its major
// version, then those with a function of their own replace Fill. The includes must stay in this
// order, or the first pass would wipe out the functions.
struct FillerTable {
  StructureFiller Fillers[metadata::NumStructureIds];

  constexpr FillerTable() : Fillers() {
#define STRUCTURE(Id, Name, Major, Minor, Size) Fillers[Id] = {leaveEmpty<metadata::Name>, Major};
#include "zcc/Metadata/Structures.def"
// Sets Fill alone, so the major version from the first pass stays.
#define FILLER(Structure, Function)                                                                \
  Fillers[metadata::Structure::StructureId].Fill = fillStructure<metadata::Structure, Function>;
#define STAGE_FILLER(Section, Structure, Function)                                                 \
  Fillers[metadata::Structure::StructureId].Fill =                                                 \
      fillOfStage<metadata::Structure, Function, Section>;
#include "Metadata/Records/Fillers.def"
  }
};
constexpr FillerTable Table;

/// A descriptor of type DescriptorStage with this selector isn't about variables.
constexpr uint32_t ProgramSelector = 256;

// Writes 8 bytes whatever the field's type is, so the field must be that wide. memcpy also works
// when the driver's offset isn't aligned.
void writePointer(void *Field, uint64_t Value) { std::memcpy(Field, &Value, sizeof(Value)); }

} // namespace

//===----------------------------------------------------------------------===//
// The block
//===----------------------------------------------------------------------===//

uint32_t MetadataAnswer::build(void **Answer) {
  // Finds the size of the outermost record. The entries at the top are enough, since deeper ones
  // either lie in the same record, where dispatchDescriptor checks them against its end, or get
  // memory of their own.
  for (const MetadataDescriptor *Entry = Tree; Entry->m_Type != DescriptorEnd; ++Entry) {
    bool IsStructure = Entry->m_Type == DescriptorStructure;
    uint64_t Offset = IsStructure ? 0 : Entry->m_Offset;
    // An objects entry takes a pointer here. Its element size is that of the record behind the
    // pointer.
    uint64_t Size = Entry->m_Type == DescriptorObjects ? sizeof(void *) : Entry->m_ElementSize;
    // Written as a subtraction, since the sum of two offsets from the driver could wrap.
    if (Offset > LargestAnswer || Size > LargestAnswer - Offset)
      return MetadataResult::NoMemory;
    StaticSize = std::max(StaticSize, Offset + Size);
    if (Entry->m_Type != DescriptorGroup || !Entry->m_Children ||
        Entry->m_Children->m_Type != DescriptorStructure)
      continue;
    // Settled before the first record is filled, wherever the entry stands among those at the top.
    asksForProgramSummary |= Entry->m_Children->m_StructureId ==
                             metadata::PAVONA_GENERIC_PROGRAM_OBJECTS_SUMMARY::StructureId;
  }

  // The answer is first built in the arena: how large the block has to be is known after the last
  // filler has added its arrays.
  auto *Record = static_cast<char *>(Context.Arena.Allocate(StaticSize, 8));
  std::memset(Record, 0, StaticSize);
  uint32_t Result = dispatchList(Record, Record + StaticSize, Tree, 0);

  char *Block;
  // Keeps what the fillers reported and adds the reason why there is no block.
  if (uint32_t NoBlock = obtainBlock(StaticSize + DynamicSize, Block))
    return Result | NoBlock;
  // The fix-ups point into the arena's copies, so they are written there before these are copied.
  // Written later, they wouldn't reach the block.
  applyFixups(Block);
  std::memcpy(Block, Record, StaticSize);
  char *End = Block + StaticSize;
  // The chunks follow the static part in the order they were made. This makes the DynamicSize at
  // the time of allocation the chunk's offset.
  for (const Chunk &C : Chunks) {
    std::memcpy(End, C.data, C.size);
    End += C.size;
  }
  Context.answerSize = StaticSize + DynamicSize;
  if (Answer) {
    *Answer = Block;
    // Remembers just blocks that came from the driver's callback, not those in a given output
    // buffer or in the arena.
    if (Context.Driver && !Context.Output)
      Context.Answers.push_back({Answer, Block, AllocationHandle});
  }
  return Result;
}

// The memory comes from the output buffer if there is one, else from the driver's callback, or
// from the arena when there is no driver. It has to run before applyFixups, which needs both the
// address and the handle.
uint32_t MetadataAnswer::obtainBlock(uint64_t Size, char *&Block) {
  Block = nullptr;
  if (Context.Output) {
    if (!Context.Output->data())
      return MetadataResult::NoMemory;
    // Nothing is copied to a buffer that is too small, not even the static part.
    if (Context.Output->size() < Size) {
      Context.report("Provided metadata buffer was too small, unable to write metadata.\n");
      return MetadataResult::NoMemory;
    }
    Block = Context.Output->data();
    return MetadataResult::Success;
  }
  if (!Context.Driver) {
    Block = static_cast<char *>(Context.Arena.Allocate(Size, 8));
    // No driver gave a handle, so the address serves as one.
    AllocationHandle = reinterpret_cast<uintptr_t>(Block);
    return MetadataResult::Success;
  }
  if (!Context.Driver->AllocateShaderMemoryCallback) {
    Context.report("Unable to allocate metadata, no callback available.\n");
    return MetadataResult::NoMemory;
  }
  Block = static_cast<char *>(
      Context.Driver->allocate(Size, AllocateMetadata, nullptr, AllocationHandle));
  if (Block)
    return MetadataResult::Success;
  Context.report("Unable to allocate metadata via callback.\n");
  return MetadataResult::NoMemory;
}

void MetadataAnswer::applyFixups(char *Block) {
  auto getValue = [&](const MetadataFixup &Fixup) -> uint64_t {
    switch (Fixup.type) {
    case MetadataFixup::DynamicPointer:
      // The pointer leads into the final block, not into the arena. With the block at 0x1000, a
      // static size of 64 and a value of 24 it is 0x1058.
      return reinterpret_cast<uintptr_t>(Block) + StaticSize + Fixup.value;
    case MetadataFixup::AllocationHandle:
      return AllocationHandle;
    case MetadataFixup::TotalSize:
      return StaticSize + DynamicSize;
    case MetadataFixup::StaticSize:
      return StaticSize;
    case MetadataFixup::DynamicSize:
      return DynamicSize;
    case MetadataFixup::PaddingSize:
      return PaddingSize;
    }
    llvm_unreachable("Unexpected Fixup type, unable to fill out metadata.");
  };
  for (const MetadataFixup &Fixup : Fixups)
    writePointer(Fixup.field, getValue(Fixup));
}

// Elements is where the caller writes now, in the arena, and Field gets the later address in the
// block through a fix-up. Elements is null when there is nothing to allocate or no room, so
// callers check it as well as the result.
uint32_t MetadataAnswer::allocateDynamic(uint64_t ElementSize, uint64_t Count, void *Field,
                                         char *&Elements, MetadataFixups &FieldFixups) {
  Elements = nullptr;
  // An empty or refused array is a null pointer for the driver.
  writePointer(Field, 0);
  if (!ElementSize || !Count)
    return MetadataResult::Success;
  // Fills up to the next multiple of 8: a dynamic size of 13 gives 3, and 16 gives 0.
  uint64_t Padding = -DynamicSize % 8;
  // The limit applies to the static and dynamic parts together. The minimum keeps the subtraction
  // from wrapping once the limit is reached.
  uint64_t Room = LargestAnswer - std::min(LargestAnswer, StaticSize + DynamicSize + Padding);
  // Dividing avoids a product that could overflow. With room for 100 bytes and 30 elements the
  // quotient is 3, so a size of 4 is refused. Count isn't 0 here.
  if (ElementSize > Room / Count)
    return MetadataResult::NoMemory;

  auto appendChunk = [this](uint64_t Size) {
    auto *Data = static_cast<char *>(Context.Arena.Allocate(Size, 8));
    std::memset(Data, 0, Size);
    // The chunk's bytes stay where they are when the list grows, so pointers and fix-ups into them
    // remain valid.
    Chunks.push_back({Data, Size});
    DynamicSize += Size;
    return Data;
  };
  // Padding is a chunk like others, so the sizes of the chunks still add up to DynamicSize.
  if (Padding) {
    appendChunk(Padding);
    PaddingSize += Padding;
  }
  // Has to come before the chunk is appended, while DynamicSize is still the offset at which the
  // chunk will start.
  FieldFixups.push_back({Field, MetadataFixup::DynamicPointer, DynamicSize});
  Elements = appendChunk(ElementSize * Count);
  return MetadataResult::Success;
}

// The driver's idea of a structure can be shorter or longer than ours. With 48 bytes here, a
// driver that wants 40 gets the first 40, and one that wants 56 gets 8 zero bytes at the end.
void MetadataAnswer::placeRecord(char *Destination, uint64_t DriverSize, const void *Record,
                                 uint64_t Size, ArrayRef<MetadataFixup> RecordFixups) {
  assert(Destination && "memcpy dest pointer is NULL!");
  uint64_t Known = std::min(DriverSize, Size);
  std::memcpy(Destination, Record, Known);
  std::memset(Destination + Known, 0, DriverSize - Known);
  for (const MetadataFixup &Fixup : RecordFixups) {
    // The fix-up points into the filler's local record. Its offset there is the same in the
    // driver's copy.
    uint64_t Offset = static_cast<char *>(Fixup.field) - static_cast<const char *>(Record);
    assert(Offset + sizeof(void *) <= Size && "A fix-up belongs to another record");
    // A field that the driver doesn't know completely gets no fix-up, as writing it would go
    // beyond the driver's record.
    if (Offset + sizeof(void *) <= Known)
      Fixups.push_back({Destination + Offset, Fixup.type, Fixup.value});
  }
}

//===----------------------------------------------------------------------===//
// The tree
//===----------------------------------------------------------------------===//

/// A structure ends its list: what follows describes its members.
uint32_t MetadataAnswer::dispatchList(char *Destination, char *End, const MetadataDescriptor *List,
                                      uint32_t Index) {
  uint32_t Result = MetadataResult::Success;
  for (; List && List->m_Type != DescriptorEnd; ++List) {
    // Results are collected, and the walk goes on after a failure, so one bad entry doesn't leave
    // the others empty.
    Result |= dispatchDescriptor(Destination, End, *List, Index);
    if (List->m_Type == DescriptorStructure)
      break;
  }
  return Result;
}

uint32_t MetadataAnswer::dispatchDescriptor(char *Destination, char *End,
                                            const MetadataDescriptor &Entry, uint32_t Index) {
  auto fail = [this](const char *Message) {
    Context.report(Message);
    return MetadataResult::Reported;
  };
  // End is that of the innermost record with memory of its own. Groups pass it on unchanged, while
  // dispatchObjects sets a new one for each element.
  uint64_t Room = End - Destination;
  uint64_t Offset = Entry.m_Type == DescriptorStructure ? 0 : Entry.m_Offset;
  // The other types write nothing at this level. Their children are checked when they are
  // dispatched, and dispatchObjects checks its pointers itself.
  uint64_t Size = Entry.m_Type == DescriptorStructure ? Entry.m_ElementSize : 0;
  if (Offset > Room || Size > Room - Offset)
    return fail("Structure exceeds its record, unable to fill out metadata.\n");

  switch (Entry.m_Type) {
  case DescriptorGroup:
    // The group's selector becomes the index that fillers see, such as the element of the
    // catalogue in fillStructureInfo.
    return dispatchList(Destination + Offset, End, Entry.m_Children, Entry.m_Selector);
  case DescriptorStructure: {
    if (Entry.m_StructureId >= metadata::NumStructureIds ||
        !Table.Fillers[Entry.m_StructureId].Fill)
      return fail("Unrecognized structure ID, unable to fill out metadata.\n");
    const StructureFiller &Filler = Table.Fillers[Entry.m_StructureId];
    // A different minor version is accepted: placeRecord cuts or extends the record to the
    // driver's size.
    if (Entry.m_MajorVersion != Filler.MajorVersion)
      return fail("Major version mismatch, unable to fill out metadata.\n");
    return Filler.Fill(*this, Entry, Index, Destination);
  }
  case DescriptorObjects:
    return dispatchObjects(Destination + Offset, End, Entry);
  case DescriptorStage: {
    // Put back below, so that entries after this one see the list of the stage around them.
    uint32_t OuterList = symbolList;
    // Selectors count from 1, lists from 0.
    symbolList = Entry.m_Selector - 1;
    // Nothing here restores the object that was selected before, unlike the list.
    if (Entry.m_Selector == ProgramSelector)
      selectProgramObject();
    uint32_t Result = dispatchList(Destination + Offset, End, Entry.m_Children, 0);
    symbolList = OuterList;
    return Result;
  }
  default:
    return fail("Unexpected descriptor type, unable to fill out metadata.\n");
  }
}

//===----------------------------------------------------------------------===//
// Which objects a selector stands for
//===----------------------------------------------------------------------===//

/// The object of the whole program, or else that of its last stage.
void MetadataAnswer::selectProgramObject() {
  uint32_t Key = Context.getKey();
  uint32_t Slot = StageSlot::Program;
  // Steps of 2 stay on the slots of the rendering pass. Slot 0 ends the search and means that
  // nothing was found.
  if (!Context.findObject(Key, Slot))
    for (Slot = StageSlot::MeshFragment; Slot && !Context.findObject(Key, Slot); Slot -= 2)
      ;
  if (Slot)
    Context.selectObject(Key, Slot);
  else
    Context.selectNothing();
}

/// Makes the object that a selector names the current one, and returns the number of objects.
uint32_t MetadataAnswer::selectObjects(uint32_t Selector) {
  if (Selector == 0) // whatever is selected
    return 1;
  // Just counts the shaders. dispatchObjects selects them one after the other when it fills a
  // list.
  if (Selector == SelectWholePipelines)
    return Context.isAboutCollection() && Context.Compile ? Context.Compile->rayShaders.size() : 0;
  if (!Context.IsProgram && !Context.IsPipelineCollection)
    return 0;
  uint32_t Key = Context.getKey();
  auto isPresent = [&](uint32_t Slot) {
    MetadataObject *Object = Context.findObject(Key, Slot);
    // An object that is empty or derived from another one doesn't count as a stage that the driver
    // could ask for.
    return Object && !Object->bytes.empty() && !Object->isDerived;
  };
  // A missing stage gives 0 and leaves the selection as it was.
  auto select = [&](uint32_t Slot) {
    if (!isPresent(Slot))
      return 0;
    Context.selectStage(Slot);
    return 1;
  };

  // Stages of the rendering pass have selectors from 16 on, those of the binning pass from 32 on.
  // Task and mesh stages have a row of their own, 32 further on.
  constexpr uint32_t Rendering = 16, Binning = 32, MeshRendering = 48, MeshBinning = 64;
  // 0 or 1, added to the slot of the rendering pass: selectors 32 to 47 and those from 64 on are
  // for binning. So 17 and 49 give 0, 33 and 65 give 1.
  uint32_t IsBinning =
      Selector >= Binning && Selector < MeshRendering ? 1 : Selector >= MeshBinning;
  switch (Selector) {
  case Rendering + 1: // vertex
  case Rendering + 2:
  case Rendering + 3:
  case Rendering + 4: // geometry
  case Binning + 1:
  case Binning + 2:
  case Binning + 3:
  case Binning + 4:
    // The last four bits are the number of the stage, with two slots for each: 17 gives slot 2, 33
    // gives 3 and 36 gives 9.
    return select(Selector % 16 * 2 + IsBinning);
  case Rendering + 7:
  case Binning + 7:
    return select(StageSlot::Compute + IsBinning);
  case Rendering + 6:
  case Binning + 6: // fragment, whatever is in front of it
    // A fragment stage behind a mesh stage has its own slot, which goes first.
    return isPresent(StageSlot::MeshFragment + IsBinning)
               ? select(StageSlot::MeshFragment + IsBinning)
               : select(StageSlot::Fragment + IsBinning);
  case MeshRendering:
  case MeshBinning:
    return select(StageSlot::Task + IsBinning);
  case MeshRendering + 1:
  case MeshBinning + 1:
    return select(StageSlot::Mesh + IsBinning);
  case MeshRendering + 3:
  case MeshBinning + 3:
    return select(StageSlot::MeshFragment + IsBinning);
  case MeshRendering + 2:
  case MeshBinning + 2: // what stands in for a vertex stage
    // Whether there is an object depends on the mesh stage, but the vertex slot is selected.
    // Asking isPresent for that slot instead would turn down a derived object.
    if (!isPresent(StageSlot::Mesh + IsBinning))
      return 0;
    Context.selectStage(StageSlot::Vertex + IsBinning, true);
    return 1;
  case Rendering + 5:
  case Binning + 5: // the stage that captures its outputs
    // From the last stage to the first. The first one present decides: if it captures nothing the
    // answer is 0, and earlier stages aren't asked.
    for (uint32_t Slot : {StageSlot::Geometry, StageSlot::TessEval, StageSlot::Vertex}) {
      if (!isPresent(Slot + IsBinning))
        continue;
      Context.selectStage(Slot + IsBinning);
      ObjectSection Captured;
      // The result can be ignored, since what matters is whether the section has elements.
      Context.getSection(SECT_STREAM_OUTPUT_ELEMENTS, Captured);
      return !Captured.empty();
    }
    return 0;
  }
  return 0;
}

uint32_t MetadataAnswer::dispatchObjects(char *Destination, char *End,
                                         const MetadataDescriptor &Entry) {
  // Changes the current object, which the fillers of the children then read.
  uint32_t Count = selectObjects(Entry.m_Selector);
  // An array needs one pointer in the record. Otherwise the pointers to all objects lie there side
  // by side, and without an object there is still one to set to null.
  uint64_t NumPointers = Entry.m_IsPointerArray || !Count ? 1 : Count;
  if (NumPointers > uint64_t(End - Destination) / sizeof(void *)) {
    Context.report("Structure exceeds its record, unable to fill out metadata.\n");
    return MetadataResult::Reported;
  }
  writePointer(Destination, 0);
  if (!Count)
    return MetadataResult::Success;

  MetadataFixups Pointers;
  // Without an array the record's own pointers are the elements. With one, allocateDynamic
  // replaces this by the new array, or by null if there is no room, and the loop doesn't run.
  char *Elements = Destination;
  uint32_t Result = MetadataResult::Success;
  if (Entry.m_IsPointerArray)
    Result = allocateDynamic(sizeof(void *), Count, Destination, Elements, Pointers);
  const bool IsList = Entry.m_IsPointerArray && Entry.m_Selector == SelectWholePipelines;
  for (uint32_t I = 0; Elements && I != Count; ++I) {
    if (IsList) {
      Context.selectObject(I, StageSlot::Compute);
      // The pointer of a shader without an object stays null, as the array starts out zeroed. The
      // others keep the position that matches their index.
      if (!Context.getObject())
        continue;
    }
    char *Element;
    Result |=
        allocateDynamic(Entry.m_ElementSize, 1, Elements + I * sizeof(void *), Element, Pointers);
    // The element is a record of its own, so its children are checked against its end and not
    // against that of the record around it.
    if (Element)
      Result |= dispatchList(Element, Element + Entry.m_ElementSize, Entry.m_Children, I);
  }
  // Otherwise the last shader of the list would stay selected for the entries that follow.
  if (IsList)
    Context.selectNothing();
  // Adds the pointers made here to those that build applies at the end.
  Fixups.insert(Fixups.end(), Pointers.begin(), Pointers.end());
  return Result;
}

//===----------------------------------------------------------------------===//
// Members of structures
//===----------------------------------------------------------------------===//

uint32_t Filling::findVersionedChild(uint32_t StructureId, const MetadataDescriptor *&Child) const {
  // The members of a structure stand right behind its entry, where dispatchList no longer goes. So
  // Entry must lie in the driver's list itself, not in a copy, for the walk to reach the end mark.
  for (const MetadataDescriptor *Member = &Entry + 1; Member->m_Type != DescriptorEnd; ++Member) {
    if (Member->m_Type != DescriptorGroup && Member->m_Type != DescriptorObjects)
      continue;
    Child = Member->m_Children;
    if (Child && Child->m_Type == DescriptorStructure && Child->m_StructureId == StructureId)
      return MetadataResult::Success;
  }
  // The loop leaves the last child it looked at in here, which is not the one that was asked for.
  Child = nullptr;
  Context.report("Versioned child not found inside of descriptor.\n");
  return MetadataResult::Reported;
}

} // namespace zcc
