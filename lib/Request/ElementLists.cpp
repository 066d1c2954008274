//===- ElementLists.cpp - Lists of records in a request -------------------===//
//
// A list comes as text when a logged request is replayed, else as an array of the driver's records.
// For each field that we know, the driver says where it is in a record; what it leaves out has a
// default.
//
//===----------------------------------------------------------------------===//

#include "Request/ElementLists.h"
#include "Request/Context.h"
#include "Request/ElementFields.h"
#include "Request/Options/OptionValues.h"
#include "llvm/Support/MathExtras.h"
#include <cstring>

using namespace llvm;
using namespace zcc;

// Turns each list of a link request into a vector of plain records and points Data.lists at them.
// readList drives every list: readXmlList tries the text first, and when there is none or it is
// damaged, findRecords locates the driver's array and DriverRecords reads it field by field.
// Except for captured varyings, both ways go through visitFields, which hands the fields to
// TextFields or RecordFields. Names and values in records aren't copied, so the driver's memory
// has to outlive the lists. fillLinkInput reads everything before it takes a reference to a
// vector.
std::string SpecializationElement::checkSize(unsigned Bits) const {
  constexpr unsigned Word = 4;
  // A bool has 1 bit, and 1 / 8 would be 0 bytes, so the minimum is one byte.
  const unsigned Bytes = std::max(Bits / 8, 1u);
  // With 16 bits, 2 bytes fit exactly and 4 are taken as a word. With 64 bits only 8 bytes pass,
  // since a word would lack half of the value.
  if (resourceValueSize == Bytes || (resourceValueSize == Word && Bytes < Word))
    return "";
  return "specialization constant " + std::to_string(resourceConstantId) + " has " +
         std::to_string(Bits == 1 ? Word : Bytes) + " bytes, but its value has " +
         std::to_string(resourceValueSize);
}

//===----------------------------------------------------------------------===//
// The driver's memory
//===----------------------------------------------------------------------===//

namespace {

/// A piece of the serialized buffer. Empty when it doesn't lie inside.
StringRef getReferenced(const CompileData &Data, const BufferRef &Reference) {
  const CSizedBuf *Buffer = Data.GLSerializedBuffer;
  // The offset is compared first, so that the subtraction can't wrap. In a buffer of 100 bytes,
  // offset 96 with size 8 fails because 8 > 4. Comparing offset + size instead could overflow for
  // huge offsets.
  if (!Buffer || !Buffer->data || Reference.offset > Buffer->size ||
      Reference.size > Buffer->size - Reference.offset)
    return {};
  // A reference of size 0 inside the buffer gives an empty piece whose pointer isn't null. Callers
  // must look at the size.
  return {static_cast<const char *>(Buffer->data) + Reference.offset, size_t(Reference.size)};
}

/// An array of records in the driver's own layout.
class DriverRecords {
public:
  // Count stays 0 unless the whole array fits, so getCount() tells whether records can be read at
  // all.
  DriverRecords(const CompileData &Data, StringRef Memory, uint64_t Count, uint64_t Size)
      : Data(Data), Memory(Memory), Size(Size) {
    // Dividing avoids the overflow that Count * Size could have. 100 bytes hold 100 / 24 = 4
    // records, so a Count of 4 is accepted and 5 is refused. A Size of 0 must be ruled out before
    // the division.
    if (Size && Memory.data() && Memory.size() / Size >= Count)
      this->Count = Count;
  }

  uint64_t getCount() const { return Count; }
  // Index must be below getCount(); it isn't checked here. A record has to be selected before
  // anything is read.
  void select(uint64_t Index) { Record = Memory.data() + Index * Size; }

  /// Reads a field of the selected record. Returns false when the record has no such field.
  template <typename T> bool read(const uint64_t *Offset, T &Value) const {
    // The offset is null for a field that the driver didn't describe. In a record of 24 bytes, a
    // uint32_t at offset 20 still fits, but a uint64_t there doesn't. On failure Value keeps what
    // it had, which getNumber, getFlag and getName rely on.
    if (!Offset || *Offset > Size || sizeof(T) > Size - *Offset)
      return false;
    // Copied, because nothing guarantees that the field is aligned for T.
    std::memcpy(&Value, Record + *Offset, sizeof(T));
    return true;
  }
  uint32_t getNumber(const uint64_t *Offset, uint32_t Default = NotGiven) const {
    // Default is the result too: read overwrites it only when the record has the field.
    read(Offset, Default);
    return Default;
  }
  bool getFlag(const uint64_t *Offset) const {
    uint8_t Byte = 0;
    // Only the lowest bit of the byte counts, so a byte of 2 reads as false.
    return read(Offset, Byte) && Byte & 1;
  }
  /// Null for a name that doesn't end inside the buffer.
  const char *getName(const uint64_t *Offset) const {
    BufferRef Reference = {};
    if (!read(Offset, Reference) || !Reference.size)
      return nullptr;
    const StringRef Name = getReferenced(Data, Reference);
    if (Name.empty())
      return nullptr;
    // The end is searched up to the end of the whole buffer, not just of the referenced piece, so
    // a terminator right behind the piece is found. The subtraction can't wrap, since
    // getReferenced has accepted the offset.
    const uint64_t Rest = Data.GLSerializedBuffer->size - Reference.offset;
    return StringRef(Name.data(), Rest).contains('\0') ? Name.data() : nullptr;
  }

private:
  const CompileData &Data;
  StringRef Memory;
  uint64_t Count = 0;
  const uint64_t Size;
  const char *Record = nullptr;
};

/// Visits the fields of the selected record.
struct RecordFields {
  static constexpr bool IsText = false;
  const DriverRecords &Records;

  template <typename T>
  void number(StringRef, T &Value, const uint64_t *Place, uint32_t Default = NotGiven,
              std::optional<NameSet> = {}) const {
    // Replaces the initial value of the member even when the field is missing. NotGiven becomes -1
    // in an int32_t such as elementType.
    Value = Records.getNumber(Place, Default);
  }
  void flag(StringRef, bool &Value, const uint64_t *Place) const { Value = Records.getFlag(Place); }
  void text(StringRef, const char *&Value, const uint64_t *Place) const {
    Value = Records.getName(Place);
  }
  // Answers are computed from the record and only written to the log, so there is nothing to read
  // back.
  template <typename T> void answer(StringRef, T) const {}
};

/// Visits the attributes of an entry. Those that it lacks are 0.
struct TextFields {
  static constexpr bool IsText = true;
  CompileData &Data;
  StringRef Attributes;
  std::string &Errors;

  template <typename T>
  void number(StringRef Name, T &Value, const uint64_t *, uint32_t = 0,
              std::optional<NameSet> = {}) const {
    // The number takes a detour through uint32_t because T can also be int32_t or uint64_t. The
    // driver's default isn't used here: a missing attribute leaves the member's initial value. A
    // field without a name has no attribute, and ElementWriter leaves it out in the same way.
    uint32_t Number = 0;
    if (!Name.empty() && getXmlAttributeUInt(Attributes, Name, Number))
      Value = Number;
  }
  void flag(StringRef Name, bool &Value, const uint64_t *) const {
    if (!Name.empty())
      getXmlAttributeBool(Attributes, Name, Value);
  }
  void text(StringRef Name, const char *&Value, const uint64_t *) const {
    const StringRef Text = getXmlAttribute(Attributes, Name);
    // readXmlString returns true on failure. A missing or empty attribute is no error and leaves
    // Value alone.
    if (!Text.empty() && readXmlString(Text, Value, Data.arena))
      Errors += ("Unable to allocate " + Name + " string '" + Text + "'\n").str();
  }
  template <typename T> void answer(StringRef, T) const {}
};

/// Where the driver has a list's records: in a buffer of their own, else in the serialized one.
struct RecordArray {
  // Preferred when it isn't null; Reference is then not looked at. Both may be null, and the list
  // has no place then.
  const CSizedBuf *Buffer;
  const BufferRef *Reference;
  uint64_t Count;
  // The distance from one record to the next in the driver's layout, not the size of our own
  // struct.
  uint64_t Size;
  bool IsNeeded = false; ///< a request can't go on without it
};

/// What a list is called in texts and messages.
struct ListNames {
  StringLiteral Section;
  StringLiteral Entry;
  // Used in messages when the section's tag can't be found, while ElementData is for trouble with
  // its entries.
  StringLiteral TagData;
  StringLiteral ElementData;
  StringLiteral Buffer;
};

constexpr ListNames BindGroupNames = {"bindlessData", "bindlessElement", "bindless tag", "bindless",
                                      "bind group"};
constexpr ListNames AuxNames = {"auxBindGroupElements", "auxBindGroupEntry",
                                "auxiliar bind group tag", "auxiliar bind group element", ""};
constexpr ListNames SpecializationNames = {"specializationElements", "specializationEntry",
                                           "specialization tag", "specialization element",
                                           "specialization"};
constexpr ListNames ReservedNames = {"reservedLocations", "reservedLocationEntry",
                                     "reserved location tag", "reserved location element",
                                     "reserved location"};
constexpr ListNames FragDataNames = {"fragData", "fragDataEntry", "frag data tag",
                                     "frag data element", "frag data location"};
constexpr ListNames AttachmentNames = {"inputAttachments", "inputAttachmentEntry",
                                       "input attachment tag", "input attachment element",
                                       "input attachment"};
constexpr ListNames TFDataNames = {"tfData", "tfDataEntry", "tf data tag", "tf data element",
                                   "tf data"};

/// Returns false for an address that no record can have.
bool findRecords(const CompileData &Data, const ListNames &Names, const RecordArray &Array,
                 StringRef &Memory) {
  if (Array.Buffer) {
    uint64_t Bytes = Array.Buffer->size; // The driver may leave it at 0.
    // A size of 0 is replaced by what the records need, so 3 records of 40 bytes make 120. If the
    // product overflows, Memory stays empty and DriverRecords refuses the list.
    if (Bytes || !__builtin_mul_overflow(Array.Count, Array.Size, &Bytes))
      Memory = {static_cast<const char *>(Array.Buffer->data), size_t(Bytes)};
    return true;
  }
  // No place at all isn't a failure here. Memory stays empty, and readList decides by the count.
  if (!Array.Reference)
    return true;
  Memory = getReferenced(Data, *Array.Reference);
  // A reference outside of the buffer gives a null pointer, which passes this test. DriverRecords
  // then finds that the records don't fit, and readList reports that instead.
  if (reinterpret_cast<uintptr_t>(Memory.data()) % 8 == 0)
    return true;
  Data.context->print("unaligned " + Names.Buffer + " elements buffer");
  return false;
}

//===----------------------------------------------------------------------===//
// Texts
//===----------------------------------------------------------------------===//

/// Reads one entry's attributes. Returns false when the list can't be read further.
template <typename T>
using EntryReader = function_ref<bool(StringRef Attributes, T &, std::string &)>;

/// Returns true when the whole list was read from its text.
template <typename T>
bool readXmlList(CompileData &Data, const OptionText *Text, const ListNames &Names,
                 std::vector<T> &List, EntryReader<T> readEntry,
                 function_ref<void(StringRef)> readSection = nullptr) {
  // Without a text, false sends readList to the driver's records, with no message.
  if (!Text || !Text->text)
    return false;
  // Returns false so that callers can report and give up in one return statement.
  auto report = [&](StringRef What, const std::string &Errors) {
    Data.context->print("Error parsing " + What + " data: ");
    Data.context->print(Errors);
    return false;
  };

  std::string Errors;
  XmlElement Section;
  if (!findXmlElement({Text->text, size_t(Text->length)}, Names.Section, Section, Errors))
    return report(Names.TagData, Errors);
  // Runs before the entries are read, and only for a list whose section tag has attributes of its
  // own, such as tfData.
  if (readSection)
    readSection(Section.attributes);

  StringRef Content = Section.content;
  // White space after the last entry has no '>' and so ends the loop without an error. A section
  // with no entries is a valid, empty list, and the driver's records aren't consulted for it.
  while (Content.contains('>')) {
    XmlElement Entry;
    T Element;
    if (!findXmlElement(Content, Names.Entry, Entry, Errors,
                        /*StartTagOnly=*/Names.Entry == "bindlessElement") ||
        !readEntry(Entry.attributes, Element, Errors)) {
      // Content has not moved past the failed entry yet, so the message shows the text from there
      // on. Entries before it stay in List.
      Errors += ("Unexpected data ignored: '" + Content + "'\n").str();
      break;
    }
    List.push_back(Element);
    Content = Entry.rest;
  }
  // Any error makes the result false, even though List may hold the entries that were good.
  return Errors.empty() || report(Names.ElementData, Errors);
}

/// Reads a list from its text, or else from the driver's records, which also replace what a damaged
/// text has left. Returns 1 when the records can't be read.
template <typename T>
uint32_t readList(std::vector<T> &List, CompileData &Data, const ListNames &Names,
                  const OptionText *Text, EntryReader<T> readEntry, const RecordArray &Array,
                  function_ref<T(const DriverRecords &)> readRecord,
                  function_ref<void(StringRef)> readSection = nullptr) {
  // The vector may come with old contents, and the readers only append.
  List.clear();
  if (readXmlList<T>(Data, Text, Names, List, readEntry, readSection))
    return 0;
  StringRef Memory;
  if (!findRecords(Data, Names, Array, Memory))
    return 1;
  DriverRecords Records(Data, Memory, Array.Count, Array.Size);
  // The count is 0 both when the driver gave none and when its records don't fit in the memory, so
  // Array.Count has to tell the two apart.
  if (!Records.getCount()) {
    // An empty array is fine. What a damaged text has left in List then remains.
    if (!Array.Count)
      return 0;
    Data.context->print("The list " + Names.Section + " isn't in its buffer" +
                        (Array.IsNeeded ? "" : ", and is ignored") + ": it has " +
                        Twine(Array.Count) + " records of " + Twine(Array.Size) +
                        " bytes, the buffer " + Twine(Memory.size()) + " bytes.\n");
    // Only the bind groups set IsNeeded and fail here with 1. Other lists go on with what they
    // have, after the message.
    return Array.IsNeeded;
  }
  // Entries of a damaged text are dropped only now, when it's certain that there are records to
  // replace them. Without this they would appear twice.
  List.clear();
  List.reserve(Records.getCount());
  for (uint64_t I = 0; I != Records.getCount(); ++I) {
    Records.select(I);
    List.push_back(readRecord(Records));
  }
  return 0;
}

/// The same for lists whose records have nothing but fields.
template <typename T>
uint32_t readPlainList(std::vector<T> &List, CompileData &Data, const ListNames &Names,
                       const OptionText *Text, const RecordArray &Array) {
  return readList<T>(
      List, Data, Names, Text,
      [&](StringRef Attributes, T &E, std::string &Errors) {
        TextFields Fields = {Data, Attributes, Errors};
        visitFields(Fields, Data, E);
        // Errors is shared by the whole list, but the first entry that adds to it also ends the
        // list.
        return Errors.empty();
      },
      Array,
      [&](const DriverRecords &Records) {
        // Members that visitFields doesn't touch keep their initial values.
        T E;
        RecordFields Fields = {Records};
        visitFields(Fields, Data, E);
        return E;
      });
}

/// Number words of data, in memory of the request.
const uint32_t *readWords(CompileData &Data, StringRef Text, uint64_t Count) {
  auto *Words = static_cast<uint32_t *>(allocateForText(Data.arena, 4 * Count, 8));
  // parseNumberList returns a failure as true, so the result is null both when there is no memory
  // and when the text is no list of numbers. Callers report either case with the same message.
  return Words && !parseNumberList(Text, {Words, size_t(Count)}) ? Words : nullptr;
}

} // namespace

//===----------------------------------------------------------------------===//
// The pipeline layout
//===----------------------------------------------------------------------===//

bool zcc::isBindlessSlot(const CompileData &Data, uint32_t SlotType) {
  switch (SlotType) {
  case 0:
    return Data.EnableBindlessTexture;
  case 1:
    return Data.EnableBindlessSampler;
  // These four slot types share one setting.
  case 2:
  case 6:
  case 11:
  case 12:
    return Data.EnableBindlessCBuffer;
  case 3:
    return Data.EnableBindlessRWBuffer;
  case 4:
    return Data.EnableBindlessVertex;
  case 10:
    return Data.EnableBindlessAccelerationStructure;
  // Slot type 15 needs two settings at once; with only one of them on, it isn't bindless.
  case 15:
    return Data.EnableBindlessTexture && Data.EnableBindlessSampler;
  // Needs five of the six settings; the one for vertex buffers doesn't matter here.
  case 16:
    return Data.EnableBindlessTexture && Data.EnableBindlessSampler && Data.EnableBindlessCBuffer &&
           Data.EnableBindlessRWBuffer && Data.EnableBindlessAccelerationStructure;
  }
  // The other numbers, such as 5 or 13, end up here. Where assertions are off they count as not
  // bindless.
  assert(false && "valid hw bindless type is expected.");
  return false;
}

static bool readBindGroupElementXml(CompileData &Data, StringRef Attributes, BindGroupElement &E,
                                    std::string &Errors) {
  TextFields Fields = {Data, Attributes, Errors};
  // Has to come first, since elementCount decides how many words the transform below must have.
  visitFields(Fields, Data, E);
  const StringRef Transform = getXmlAttribute(Attributes, "colorSpaceTransform");
  if (Transform.empty())
    return true;
  // Three words for each element, so 4 elements need 12 words. The product is made in 64 bits
  // because a large elementCount times 3 would wrap in 32.
  const uint32_t *Words = readWords(Data, Transform, 3 * uint64_t(E.elementCount));
  E.colorSpaceTransform = reinterpret_cast<const uint32_t(*)[3]>(Words);
  if (!Words)
    Errors += "Error parsing bindless color space transform data\n";
  // False ends the list at this entry, and readList turns to the driver's records.
  return Words;
}

/// Video textures carry a record of their own, in which a flag asks for the emulation.
static bool enablesNv12Emulation(const CompileData &Data, const DriverRecords &Records,
                                 int32_t ElementType) {
  constexpr int32_t Texture = 0, BalanceableTexture = 19;
  if (ElementType != Texture && ElementType != BalanceableTexture)
    return false;
  const uint8_t *Info = nullptr;
  // The record holds the address of the other record itself, not a reference into the serialized
  // buffer as names do. The flag is the lowest bit of the byte at the described offset.
  return Records.read(Data.BGEElementInfoPtr, Info) && Info && Data.BGTIEnableNv12EmulationPtr &&
         Info[*Data.BGTIEnableNv12EmulationPtr] & 1;
}

static BindGroupElement readBindGroupElement(const CompileData &Data, const DriverRecords &R) {
  BindGroupElement E;
  RecordFields Fields = {R};
  visitFields(Fields, Data, E);
  // Needs elementType, so it must follow visitFields.
  E.enableNv12Emulation = enablesNv12Emulation(Data, R, E.elementType);

  if (BufferRef Reference = {}; R.read(Data.BGEColorSpaceTransformPtr, Reference)) {
    const StringRef Transforms = getReferenced(Data, Reference);
    // One transform takes 3 * 4 = 12 bytes, so 4 elements need 48 bytes, and with 47 the pointer
    // stays null. At least one is required even for a count of 0, so an empty piece never sets the
    // pointer. This must be checked before elementCount is replaced below.
    if (Transforms.size() / sizeof(*E.colorSpaceTransform) >= std::max(E.elementCount, 1u))
      E.colorSpaceTransform = reinterpret_cast<const uint32_t(*)[3]>(Transforms.data());
  }
  constexpr uint32_t InternalConstantBuffer = 6;
  // An emulated array of 8 becomes a single element, with the 8 kept in emulatedElementCount. The
  // two assignments can't be swapped. Entries from a text are taken as they are, without this
  // step.
  if (E.isEmulated && E.slotType == InternalConstantBuffer) {
    E.emulatedElementCount = E.elementCount;
    E.elementCount = 1;
  }
  return E;
}

uint32_t zcc::readBindGroupElements(std::vector<BindGroupElement> &List, CompileData &Data) {
  return readList<BindGroupElement>(
      List, Data, BindGroupNames, Data.BGESRef,
      [&](StringRef Attributes, BindGroupElement &E, std::string &Errors) {
        return readBindGroupElementXml(Data, Attributes, E, Errors);
      },
      // Without it resources would lie where the driver doesn't expect them.
      {Data.BGEData, Data.BGEDataBufRef, Data.BGECount, Data.BGESize, /*IsNeeded=*/true},
      [&](const DriverRecords &Records) { return readBindGroupElement(Data, Records); });
}

// Can't return 1: there is no reference that could be unaligned, and the list isn't needed, so one
// that doesn't fit is only reported.
uint32_t zcc::readAuxBindGroupElements(std::vector<AuxBindGroupElement> &List, CompileData &Data) {
  return readPlainList(List, Data, AuxNames, Data.ABGESRef,
                       {Data.ABGEData, nullptr, Data.ABGECount, Data.ABGESize});
}

//===----------------------------------------------------------------------===//
// Specialization constants
//===----------------------------------------------------------------------===//

static bool readSpecializationElementXml(CompileData &Data, StringRef Attributes,
                                         SpecializationElement &E, std::string &Errors) {
  TextFields Fields = {Data, Attributes, Errors};
  visitFields(Fields, Data, E);
  // A name that couldn't be read ends the list before its value is looked at.
  if (!Errors.empty())
    return false;
  // Read apart from the other fields, because in a driver's record the size comes from the
  // reference to the value.
  Fields.number("resourceValueSize", E.resourceValueSize, nullptr);
  const StringRef Value = getXmlAttribute(Attributes, "resourceValue");
  // An entry without a value is kept. Its resourceValue is null, for which readValue returns 0
  // whatever the size says.
  if (Value.empty() || !E.resourceValueSize)
    return true;
  // The size is in bytes and the text is in words, so 6 bytes take 2 words. resourceValueSize
  // stays 6, and readValue doesn't go beyond that.
  E.resourceValue = readWords(Data, Value, divideCeil(E.resourceValueSize, 4));
  if (!E.resourceValue)
    Errors += ("Error parsing resourceValue data '" + Value + "'\n").str();
  return E.resourceValue;
}

static SpecializationElement readSpecializationElement(const CompileData &Data,
                                                       const DriverRecords &R) {
  SpecializationElement E;
  RecordFields Fields = {R};
  visitFields(Fields, Data, E);

  BufferRef Reference = {};
  // The result can be ignored: when the field is missing, Reference stays zero and the value is
  // empty. Its pointer may still not be null, but the size of 0 keeps readValue from using it.
  R.read(Data.SpecializationValuePtr, Reference);
  const StringRef Value = getReferenced(Data, Reference);
  E.resourceValue = Value.data();
  E.resourceValueSize = Value.size();
  return E;
}

// Returns 1 only for an unaligned buffer. Records that don't fit are reported and ignored, as in
// the lists below that also come by reference alone.
uint32_t zcc::readSpecializationElements(std::vector<SpecializationElement> &List,
                                         CompileData &Data) {
  return readList<SpecializationElement>(
      List, Data, SpecializationNames, Data.SpecializationSRef,
      [&](StringRef Attributes, SpecializationElement &E, std::string &Errors) {
        return readSpecializationElementXml(Data, Attributes, E, Errors);
      },
      {nullptr, Data.SpecializationInfoBufferRef, Data.SpecializationInfoCount,
       Data.SpecializationSize},
      [&](const DriverRecords &Records) { return readSpecializationElement(Data, Records); });
}

//===----------------------------------------------------------------------===//
// Places that the application has chosen
//===----------------------------------------------------------------------===//

uint32_t zcc::readReservedLocations(std::vector<ReservedLocation> &List, CompileData &Data,
                                    unsigned Stage) {
  // Each stage has its own text, buffer and count, but the size of a record is common to all.
  // Stage must be a valid index; fillLinkInput passes 0 to NumStages - 1.
  const StageOptions &Options = Data.stages[Stage];
  return readPlainList(List, Data, ReservedNames, Options.ReservedLocationsSRef,
                       {nullptr, Options.ReservedLocationsBufferRef, Options.ReservedLocationsCount,
                        Data.ReservedLocationSize});
}

uint32_t zcc::readFragDataBindings(std::vector<FragDataBinding> &List, CompileData &Data) {
  return readPlainList(
      List, Data, FragDataNames, Data.FragDataBindingSRef,
      {nullptr, Data.FragDataBindingBufferRef, Data.FragDataBindingCount, Data.FragDataSize});
}

uint32_t zcc::readInputAttachments(std::vector<InputAttachment> &List, CompileData &Data) {
  return readPlainList(List, Data, AttachmentNames, Data.InputAttachmentSRef,
                       {nullptr, Data.InputAttachmentInfoBufferRef, Data.InputAttachmentInfoCount,
                        Data.InputAttachmentSize});
}

uint32_t zcc::readTFDataVaryings(std::vector<TFDataVarying> &List, CompileData &Data) {
  return readList<TFDataVarying>(
      List, Data, TFDataNames, Data.TFDataVaryingsSRef,
      [](StringRef Attributes, TFDataVarying &E, std::string &) {
        const StringRef Name = getXmlAttribute(Attributes, "name");
        // The name points into the text itself and need not end with a null byte, so it must be
        // used together with its length.
        E = {Name.data(), Name.size()};
        return true;
      },
      {nullptr, Data.TFDataVaryings, Data.TFDataVaryingCount, Data.TFDataSize},
      [&](const DriverRecords &R) {
        const char *Name = R.getName(Data.TFDataNamePtr);
        assert(Name && "A captured varying has no name");
        // strlen can be used, because getName only returns a name that ends inside the buffer.
        return TFDataVarying{Name, std::strlen(Name)};
      },
      [&](StringRef Attributes) {
        // Goes to Data and not into the list, so whoever needs the flag has to read this list
        // first.
        getXmlAttributeBool(Attributes, "isInterleaved", Data.TFDataIsInterleaved);
      });
}

//===----------------------------------------------------------------------===//
// All of them
//===----------------------------------------------------------------------===//

bool zcc::fillLinkInput(CompileData &Data, LinkInput &Input) {
  // Collected with |= so that a failed list doesn't keep the others from being read and from
  // reporting their own problems.
  uint32_t Failed = readBindGroupElements(Input.bindGroupElements, Data);
  Failed |= readAuxBindGroupElements(Input.auxBindGroupElements, Data);
  Failed |= readSpecializationElements(Input.specializationElements, Data);
  Failed |= readFragDataBindings(Input.fragDataBindings, Data);
  Failed |= readInputAttachments(Input.inputAttachments, Data);
  Failed |= readTFDataVaryings(Input.tfDataVaryings, Data);
  for (unsigned Stage = 0; Stage != NumStages; ++Stage)
    Failed |= readReservedLocations(Input.reservedLocations[Stage], Data, Stage);

  // Taken only after all reading, as a vector that grows may move its elements. From here on Input
  // must neither change nor go away while Data.lists is in use. The lists are set even when one
  // has failed.
  Data.lists.bindGroupElements = Input.bindGroupElements;
  Data.lists.auxBindGroupElements = Input.auxBindGroupElements;
  Data.lists.specializationElements = Input.specializationElements;
  Data.lists.fragDataBindings = Input.fragDataBindings;
  Data.lists.inputAttachments = Input.inputAttachments;
  Data.lists.tfDataVaryings = Input.tfDataVaryings;
  for (unsigned Stage = 0; Stage != NumStages; ++Stage)
    Data.lists.reservedLocations[Stage] = Input.reservedLocations[Stage];
  return !Failed;
}
