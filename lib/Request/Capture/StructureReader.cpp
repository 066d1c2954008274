//===- StructureReader.cpp - Structures of a request as our records -------===//
//
// Both readers take first the values, then what lies behind pointers: lengths are among the values.
//
//===----------------------------------------------------------------------===//

#include "Request/Capture/StructureReader.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/Support/MathExtras.h"
#include <cstring>

using namespace llvm;
using namespace zcc;

//===----------------------------------------------------------------------===//
// Members of a record
//===----------------------------------------------------------------------===//

namespace {

/// A specialized resource has a name or a number, as a field before them says. The other one is
/// left out.
namespace IdentityField {
// The writer's isOtherIdentity uses the same three ids, so a change here needs one there.
enum : uint32_t { Type = 2, Name = 3, Number = 4 };
}

/// All arrays of a record have this form, whatever they hold.
static_assert(sizeof(ArrayRef<char>) == 16 && sizeof(ArrayRef<uint64_t>) == 16);

// The rows of a kind say where each value lies in the record, as a byte offset and a width, so
// everything is copied as raw bytes and no record type appears here. The methods are const
// although they change the record: only the pointer to it is fixed, and the memory stays the
// caller's.
class RecordWriter {
public:
  RecordWriter(uint32_t Kind, void *Record)
      : Kind(Kind), Record(static_cast<char *>(Record)),
        Fields(getBuiltinStructureDescription(Kind).fields) {}

  /// The fields that our record has.
  template <typename Function> void forEach(Function Read) const {
    for (const StructureField &Field : Fields)
      if (Field.member != StructureField::NoMember)
        Read(Field);
  }

  // Copies the first Field.width bytes of Value, which are its low ones on a little-endian host. A
  // width of 4 thus stores 2 for 0x100000002.
  void setNumber(const StructureField &Field, uint64_t Value) const {
    std::memcpy(Record + Field.member, &Value, Field.width);
  }
  // The inverse of setNumber, with the bytes above the field's width left zero. An id that the
  // kind has no row for gives 0, so a count that isn't there reads as an empty one.
  uint64_t getNumber(uint32_t Id) const {
    uint64_t Value = 0;
    for (const StructureField &Field : Fields)
      if (Field.id == Id)
        std::memcpy(&Value, Record + Field.member, Field.width);
    return Value;
  }
  // Count is in items of the real type, not in bytes: three 32-bit words are stored as 3.
  // ArrayRef<char> only lends its form. Without a pointer the length becomes 0 whatever Count
  // says, so no record holds a null array with a length.
  void setArray(const StructureField &Field, const void *First, uint64_t Count) const {
    const ArrayRef<char> Array(static_cast<const char *>(First), First ? Count : 0);
    std::memcpy(Record + Field.member, &Array, sizeof Array);
  }
  // This copies the address, not the structure, which has to live as long as the record does.
  void setPointer(const StructureField &Field, const void *Structure) const {
    std::memcpy(Record + Field.member, &Structure, sizeof Structure);
  }

  // Type 0 keeps the name, 1 keeps the number, and with another value both are cleared. It decides
  // by the type that is already in the record, so the values have to be read before.
  void dropOtherIdentity() const {
    if (Kind != StructureKind::SPECIALIZATION_VALUES)
      return;
    const uint64_t Type = getNumber(IdentityField::Type);
    for (const StructureField &Field : Fields)
      if ((Field.id == IdentityField::Name && Type != 0) ||
          (Field.id == IdentityField::Number && Type != 1))
        setNumber(Field, 0);
  }

private:
  const uint32_t Kind;
  char *const Record;
  const ArrayRef<StructureField> Fields;
};

} // namespace

static void *allocateRecords(BumpPtrAllocator &Arena, uint32_t Kind, uint64_t Count) {
  const uint64_t Size = getBuiltinStructureDescription(Kind).recordSize;
  // The limit is checked before the multiplication, which keeps a huge count of the request from
  // wrapping around to a small size. Both array readers report null as NoMemoryForString.
  return Count > UINT32_MAX ? nullptr : allocateForText(Arena, Count * Size, 8);
}

//===----------------------------------------------------------------------===//
// The driver's layout
//===----------------------------------------------------------------------===//

/// Reads what a pointer or an array of the driver's leads to.
static uint32_t readReferenced(const InputStructureBindings &Bindings,
                               const DriverStructure &Structure, const StructureField &Field,
                               const RecordWriter &Record, BumpPtrAllocator &Arena) {
  const char *First = nullptr;
  // A pointer to a single structure has no count, so this 1 stays unless the shape is a counted
  // array.
  uint64_t Count = 1;
  if (Structure.read(Field.id, First, Field.isRequired))
    return TextResult::NoElement;
  // A null pointer is no error. The member keeps what it held, and the count isn't even looked at.
  if (!First)
    return 0;
  if (Field.shape == StructureShape::CountedArray && Structure.readCount(Field.id, Count))
    return TextResult::NoElement;
  // Plain data isn't copied: the record points into the driver's memory, which must outlive it.
  // Structures are converted, and their records are in the arena.
  if (!Field.child) {
    Record.setArray(Field, First, Count);
    return 0;
  }
  void *Records = nullptr;
  // Records stays null if there are none, if the driver has no size for the kind or if memory runs
  // out. The setters below then store null or an empty array, even where Count isn't 0.
  const uint32_t Code = readStructures(Bindings, Field.child, First, Count, Records, Arena);
  if (Field.shape == StructureShape::Structure)
    Record.setPointer(Field, Records);
  else
    Record.setArray(Field, Records, Count);
  return Code;
}

// Goes over the rows twice, with the values first. Structures behind pointers come back here
// through readReferenced and readStructures, so the depth of the recursion is that of the nested
// kinds.
uint32_t zcc::readStructure(const InputStructureBindings &Bindings, uint32_t Kind,
                            const void *Address, void *Record, BumpPtrAllocator &Arena) {
  const DriverStructure Structure(Bindings, Kind, Address);
  const RecordWriter Writer(Kind, Record);
  uint32_t Code = 0;
  Writer.forEach([&](const StructureField &Field) {
    if (Field.shape != StructureShape::Value)
      return;
    // The row's default is what gets stored if readBytes succeeds without writing a value.
    uint64_t Value = Field.defaultValue;
    const uint32_t Result = Structure.readBytes(Field.id, &Value, Field.width, Field.isRequired);
    Code |= Result;
    // After a failed read the member keeps what the caller has put there.
    if (!Result)
      Writer.setNumber(Field, Value);
  });
  Writer.dropOtherIdentity();
  Writer.forEach([&](const StructureField &Field) {
    // After the first failure no further pointer is followed. A failed value may have been a
    // count, and the caller can't use the record anyway.
    if (Field.shape != StructureShape::Value && !Code)
      Code |= readReferenced(Bindings, Structure, Field, Writer, Arena);
  });
  return Code;
}

uint32_t zcc::readStructures(const InputStructureBindings &Bindings, uint32_t Kind,
                             const void *First, uint64_t Count, void *&Records,
                             BumpPtrAllocator &Arena) {
  Records = nullptr;
  // An empty array succeeds before the size is asked for, so it doesn't matter whether the driver
  // describes the kind.
  if (!Count)
    return 0;
  const uint64_t Stride = Bindings.getSize(Kind);
  if (!Stride)
    return TextResult::NoElement;
  Records = allocateRecords(Arena, Kind, Count);
  if (!Records)
    return TextResult::NoMemoryForString;
  const uint64_t RecordSize = getBuiltinStructureDescription(Kind).recordSize;
  uint32_t Code = 0;
  // The two sides advance by different sizes. With a stride of 24 and records of 40 bytes, the
  // structure at index 2 is read from byte 48 and goes to byte 80. A failing one doesn't end the
  // loop; its bits are added to those of the others.
  for (uint64_t I = 0; I != Count; ++I)
    Code |= readStructure(Bindings, Kind, static_cast<const char *>(First) + I * Stride,
                          static_cast<char *>(Records) + I * RecordSize, Arena);
  return Code;
}

//===----------------------------------------------------------------------===//
// Logged requests
//===----------------------------------------------------------------------===//

static uint32_t readXmlValue(const StructureField &Field, StringRef Text, uint64_t &Value,
                             const ValueReader &Reader) {
  switch (Field.form) {
  case ValueForm::Text: {
    const char *Copy = nullptr;
    const uint32_t Code = readXmlString(Text, Copy, Reader.arena);
    // The value of a text is the address of its copy in the arena, so the record doesn't depend on
    // the log's text.
    Value = reinterpret_cast<uint64_t>(Copy);
    return Code;
  }
  case ValueForm::Float:
    return Reader.parseFloatValue(Text, Value);
  case ValueForm::WideNumber:
  case ValueForm::Handle:
    return readXmlUInt64(Text, Value);
  // All other forms are read as 32 bits and zero-extended, the signed ones too. The upper half of
  // Value is always 0 here.
  default: {
    uint32_t Number = 0;
    const uint32_t Code = readXmlNumber(Text, Number);
    Value = Number;
    return Code;
  }
  }
}

// Keeps only the first text that failed, as later ones find the string no longer empty. Callers
// that don't want it leave the pointer null.
static void noteUnreadable(const ValueReader &Reader, StringRef Text, uint32_t Code) {
  if (Code && Reader.unreadable && Reader.unreadable->empty())
    *Reader.unreadable = Text;
}

/// Reads a block of as many bytes as the request says. `0` stands for an empty one.
static uint32_t readBlock(StringRef Text, uint64_t Size, const void *&Block,
                          BumpPtrAllocator &Arena) {
  if (Size > UINT32_MAX)
    return TextResult::NoMemoryForString;
  // The text is a list of 32-bit words, so the size is rounded up: 5 bytes take 2 words and 8
  // bytes of memory. The caller still records a length of 5.
  const size_t NumWords = divideCeil(Size, 4);
  auto *Words = static_cast<uint32_t *>(allocateForText(Arena, 4 * uint64_t(NumWords), 8));
  if (!Words)
    return TextResult::NoMemoryForString;
  // Set before the text is parsed, so the caller gets a block even if parsing fails, and has to go
  // by the code.
  Block = Words;
  return !Size && Text.trim() == "0" ? 0 : parseNumberList(Text, {Words, NumWords});
}

/// Data is in a file that an attribute names, or in an element. Its length is another attribute.
static uint32_t readXmlData(const StructureField &Field, const XmlElement &Element,
                            ArrayRef<XmlElement> Children, const RecordWriter &Record,
                            const ValueReader &Reader) {
  const StringRef Text = getXmlAttribute(Element.attributes, Field.name);
  if (Field.form == ValueForm::WideText) {
    const uint32_t *Characters = nullptr;
    uint64_t Length = 0;
    const uint32_t Code =
        Text.empty() ? 0 : readXmlWideString(Text, Characters, Length, Reader.arena);
    Record.setArray(Field, Characters, Length);
    // The length is that of the text itself and replaces what the count's own attribute gave in
    // the first pass. Without a text that count stays as it is, while the array is empty.
    if (Characters)
      Record.forEach([&](const StructureField &Count) {
        if (int32_t(Count.id) == Field.countId)
          Record.setNumber(Count, Length);
      });
    return Code;
  }

  const unsigned ItemSize = Field.form == ValueForm::Words ? 4 : 1;
  // The length comes from the file, not from the count attribute. Bytes that don't fill a word are
  // dropped: a file of 10 bytes gives 2 words. The record points to the file's data without a
  // copy.
  if (const CSizedBuf * File; Reader.readBufferFile(Text, "readFile", File))
    Record.setArray(Field, File->data, File->size / ItemSize);
  uint32_t Code = 0;
  // The count is in items and was stored with the values, which is why they are read first. For 3
  // words the block has 12 bytes.
  const uint64_t Count = Record.getNumber(Field.countId);
  // An element replaces the data of a file, and a later element that of an earlier one.
  for (const XmlElement &Child : Children) {
    const void *Block = nullptr;
    const uint32_t Result = readBlock(Child.content, Count * ItemSize, Block, Reader.arena);
    noteUnreadable(Reader, Child.content, Result);
    Code |= Result;
    Record.setArray(Field, Block, Count);
  }
  return Code;
}

uint32_t zcc::readXmlStructure(const XmlElement &Element, uint32_t Kind, void *Record,
                               const ValueReader &Reader, std::string &Errors) {
  const RecordWriter Writer(Kind, Record);
  uint32_t Code = 0;
  Writer.forEach([&](const StructureField &Field) {
    if (Field.shape != StructureShape::Value)
      return;
    // A required field has no default to fall back on. If its attribute is missing it keeps its
    // content, and no error is reported.
    if (!Field.isRequired)
      Writer.setNumber(Field, Field.defaultValue);
    const StringRef Text = getXmlAttribute(Element.attributes, Field.name);
    if (Text.empty())
      return;
    uint64_t Value = 0;
    const uint32_t Result = readXmlValue(Field, Text, Value, Reader);
    noteUnreadable(Reader, Text, Result);
    Code |= Result;
    // Unlike readStructure, this stores the value even if the text was unreadable, and goes on to
    // the elements. The returned bits tell whether the record can be used.
    Writer.setNumber(Field, Value);
  });

  SmallVector<XmlElement, 8> Children;
  StringRef Content = Element.content;
  // The content is split once, and each field then picks its elements by name. Their order is
  // kept, and elements that no field asks for are ignored.
  for (XmlElement Child; readXmlElement(Content, Child, Errors); Content = Child.rest)
    Children.push_back(Child);
  Writer.forEach([&](const StructureField &Field) {
    if (Field.shape == StructureShape::Value)
      return;
    SmallVector<XmlElement, 8> Own;
    copy_if(Children, std::back_inserter(Own),
            [&](const XmlElement &Child) { return Child.name == Field.element; });
    if (!Field.child) {
      Code |= readXmlData(Field, Element, Own, Writer, Reader);
      return;
    }
    // Of several elements for one structure, the last one counts.
    if (Field.shape == StructureShape::Structure && !Own.empty())
      Own.erase(Own.begin(), Own.end() - 1);
    void *Records = nullptr;
    Code |= readXmlStructures(Own, Field.child, Records, Reader, Errors);
    if (Field.shape == StructureShape::Structure)
      Writer.setPointer(Field, Records);
    else
      Writer.setArray(Field, Records, Own.size());
  });
  return Code;
}

uint32_t zcc::readXmlStructures(ArrayRef<XmlElement> Elements, uint32_t Kind, void *&Records,
                                const ValueReader &Reader, std::string &Errors) {
  Records = nullptr;
  // Here an empty list is a success with null Records, which the caller stores as a null pointer
  // or an empty array.
  if (Elements.empty())
    return 0;
  Records = allocateRecords(Reader.arena, Kind, Elements.size());
  if (!Records)
    return TextResult::NoMemoryForString;
  const uint64_t RecordSize = getBuiltinStructureDescription(Kind).recordSize;
  uint32_t Code = 0;
  for (size_t I = 0; I != Elements.size(); ++I)
    Code |= readXmlStructure(Elements[I], Kind, static_cast<char *>(Records) + I * RecordSize,
                             Reader, Errors);
  return Code;
}
