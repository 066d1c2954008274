//===- StructureWriter.cpp - Structures of a request as elements ----------===//
//
// Values become attributes, and what lies behind pointers becomes elements inside:
//
//   <HardwareBufferList numBuffers="1">
//     <Buffer bufferType="RootTable:1" bufferLocation="ConstantRegs:20" bufferOffset="4" .../>
//   </HardwareBufferList>
//
// Values that a reader assumes anyway are left out.
//
//===----------------------------------------------------------------------===//

#include "Request/Capture/StructureWriter.h"
#include "Request/Options/RequestXml.h"
#include "Request/Options/ValueNames.h"
#include "llvm/Support/MathExtras.h"
#include <cstring>

using namespace llvm;
using namespace zcc;

/// Whoever plays these back relies on all lists in front of one that is there. Behind a list that
/// the driver's layout lacks, or whose structures it doesn't describe, no others are written.
static bool endsAtMissingList(uint32_t Kind) {
  using namespace StructureKind;
  return Kind == RESOURCE_SIGNATURE || Kind == RTSHADERSTAGE || Kind == SUBOBJECT_STREAM_OUT_DESC ||
         Kind == STATEOBJECT_GENERIC_PROGRAM_DESC;
}
// Covers the kinds above and two more, which go on after a missing list but not after one whose
// structures have no known size.
static bool endsAtMissingLayout(uint32_t Kind) {
  using namespace StructureKind;
  return endsAtMissingList(Kind) || Kind == STATEOBJECT_SHADER_SUMMARY ||
         Kind == RPDUMP_STATEOBJECT_TREE_INFO;
}

// Counts 32-bit characters up to the terminating zero, which isn't included and has to be there.
static uint64_t getWideLength(const uint32_t *Text) {
  uint64_t Length = 0;
  while (Text[Length])
    ++Length;
  return Length;
}

namespace {

// Writes one element. Each nested structure gets a writer of its own, so IsStopped ends only the
// element it was set in, and the parent goes on with its next list.
class StructureWriter {
public:
  StructureWriter(raw_ostream &OS, const InputStructureBindings &Bindings, uint32_t Kind,
                  const void *Address)
      : OS(OS), Bindings(Bindings), Kind(Kind), Address(static_cast<const char *>(Address)),
        Structure(Bindings, Kind, Address) {}

  void write(StringRef Name, StringRef Indentation) {
    // The kind decides this name, whatever the parent's row calls the element. Start and end tag
    // both use it.
    if (Kind == StructureKind::BIND_GROUP_ELEMENT)
      Name = "bindlessElement";
    const ArrayRef<StructureField> Fields = getBuiltinStructureDescription(Kind).fields;
    OS << Indentation << '<' << Name;
    for (const StructureField &Field : Fields)
      if (Field.element.empty() && !IsStopped)
        writeAttribute(Field);
    // The rows decide this, not the data: a structure whose lists are all empty still gets a start
    // and an end tag.
    if (all_of(Fields, [](const StructureField &Field) { return Field.element.empty(); })) {
      OS << "/>\n";
      return;
    }
    OS << ">\n";
    const std::string Inner = (Indentation + "  ").str();
    for (const StructureField &Field : Fields)
      if (!Field.element.empty() && !IsStopped)
        writeElements(Field, Inner);
    OS << Indentation << "</" << Name << ">\n";
  }

private:
  // First is a byte pointer for any content, while Count is in items. Whoever uses it has to scale
  // by the size of an item.
  struct Array {
    const char *First = nullptr;
    uint64_t Count = 0;
  };

  void writeAttribute(const StructureField &Field) {
    if (Field.shape != StructureShape::Value) {
      Array List;
      if (!readArray(Field, List))
        return;
      const auto *Words = reinterpret_cast<const uint32_t *>(List.First);
      // A list of words is written even if it is empty, a wide string only if there is a pointer.
      if (Field.form == ValueForm::Words)
        writeWordListAttribute(OS, Field.name, makeArrayRef(Words, List.Count));
      else if (Words)
        writeWideStringAttribute(OS, Field.name, Words, List.Count);
      return;
    }
    // A field that the driver's layout lacks is just skipped. Only one that is there and can't be
    // read stops the element.
    if (!Bindings.find(Kind, Field.id) || isOtherIdentity(Field))
      return;
    uint64_t Value = 0;
    if (Structure.readBytes(Field.id, &Value, Field.width, /*IsRequired=*/true))
      IsStopped = true;
    else
      writeValue(Field, Value);
  }

  /// A specialized resource has a name or a number.
  bool isOtherIdentity(const StructureField &Field) const {
    constexpr uint32_t TypeId = 2, NameId = 3, NumberId = 4;
    if (Kind != StructureKind::SPECIALIZATION_VALUES ||
        (Field.id != NameId && Field.id != NumberId))
      return false;
    uint32_t Type = 0;
    Structure.read(TypeId, Type);
    // Type 0 goes with id 3 and type 1 with id 4. For type 2 neither matches, so name and number
    // are both left out, as in the reader's dropOtherIdentity.
    return Type != Field.id - NameId;
  }

  void writeValue(const StructureField &Field, uint64_t Value) {
    const StringRef Name = Field.name;
    // A flag counts by its lowest bit, a strict one only if it is exactly 1: a value of 3 becomes
    // 1 for the first and 0 for the second. This comes before the comparison with the default, so
    // that a 2 is left out where the default is 0.
    if (Field.form == ValueForm::Flag)
      Value &= 1;
    if (Field.form == ValueForm::StrictFlag)
      Value = Value == 1;
    // These are the bits of -0.0 as a 32-bit float. They differ from those of 0.0, so the
    // comparison with a default of 0 wouldn't catch them.
    const bool IsNegativeZero = Field.form == ValueForm::Float && Value == 0x80000000;
    if (!Field.isRequired && (Value == Field.defaultValue || IsNegativeZero))
      return;
    switch (Field.form) {
    case ValueForm::Number:
      return writeUIntAttribute(OS, Name, Value);
    case ValueForm::Signed:
    case ValueForm::Flag:
    case ValueForm::StrictFlag:
      return writeIntAttribute(OS, Name, Value);
    case ValueForm::WideNumber:
      return writeUInt64Attribute(OS, Name, Value);
    case ValueForm::Handle:
      return writePointerAttribute(OS, Name, Value);
    case ValueForm::Float:
      return writeFloatAttribute(OS, Name, BitsToFloat(Value));
    case ValueForm::Text:
      return writeStringAttribute(OS, Name, reinterpret_cast<const char *>(Value));
    case ValueForm::WideText: {
      const auto *Text = reinterpret_cast<const uint32_t *>(Value);
      return writeWideStringAttribute(OS, Name, Text, getWideLength(Text));
    }
    case ValueForm::BufferType:
      return writeNamedAttribute(Name, NameSet::BufferType, Value, /*IsSigned=*/true);
    case ValueForm::BufferLocation:
      return writeNamedAttribute(Name, NameSet::BufferLocation, Value, /*IsSigned=*/true);
    case ValueForm::ElementType:
      return writeNamedAttribute(Name, NameSet::ElementType, Value, /*IsSigned=*/false);
    case ValueForm::SlotType:
      return writeNamedAttribute(Name, NameSet::SlotType, Value, /*IsSigned=*/false);
    case ValueForm::Bytes:
    case ValueForm::Words:
    case ValueForm::Structures:
      break;
    }
    llvm_unreachable("An array is no value");
  }

  // Writes name and number, as in `RootTable:1`, or the number alone if the value has no name. The
  // bits 0xFFFFFFFF become -1 when signed and 4294967295 otherwise.
  void writeNamedAttribute(StringRef Name, NameSet Set, uint32_t Value, bool IsSigned) {
    const StringRef ValueName = getValueName(Set, Value);
    OS << ' ' << Name << "=\"" << ValueName << (ValueName.empty() ? "" : ":")
       << (IsSigned ? int64_t(int32_t(Value)) : int64_t(Value)) << '"';
  }

  /// Returns false for a field that the driver doesn't have, or in another form.
  bool readArray(const StructureField &Field, Array &List) const {
    // An inline array lies within the structure, so there is no pointer to read. Its length is in
    // the low six bits of the type's shape: 0x44 means 4 items.
    if (Field.shape == StructureShape::InlineArray) {
      constexpr uint32_t CountMask = 63;
      const InputStructureElement *Element = Bindings.find(Kind, Field.id);
      if (!Element || !Element->type)
        return false;
      List = {Address + Element->offset, Element->type->shape & CountMask};
      return true;
    }
    List.Count = 1;
    if (Field.shape == StructureShape::CountedArray && Structure.readCount(Field.id, List.Count))
      return false;
    // Asks for the field as a required one, so that a layout without it fails here and can be told
    // from a null pointer, which is an empty list.
    if (Structure.read(Field.id, List.First, /*IsRequired=*/true))
      return false;
    // The count may be set although the pointer is null. Clearing it keeps the callers from
    // reading through null.
    if (!List.First)
      List.Count = 0;
    return true;
  }

  void writeElements(const StructureField &Field, StringRef Indentation) {
    Array List;
    if (!readArray(Field, List)) {
      IsStopped = endsAtMissingList(Kind);
      return;
    }
    if (!Field.child) {
      const size_t ItemSize = Field.form == ValueForm::Words ? 4 : 1;
      // Data gets here even with a count of 0, unlike the structures below. The length passed is
      // in bytes, so 3 words make 12.
      writeDataElement(OS, Field.element, Indentation, {List.First, List.Count * ItemSize});
      return;
    }
    // Checked before the stride, so an empty list of a kind that the driver doesn't describe never
    // stops the element.
    if (!List.Count)
      return;
    const uint64_t Stride = Bindings.getSize(Field.child);
    if (!Stride) {
      IsStopped = endsAtMissingLayout(Kind);
      return;
    }
    // The stride is the driver's size of the structure, which needn't be that of our record.
    for (uint64_t I = 0; I != List.Count; ++I)
      StructureWriter(OS, Bindings, Field.child, List.First + I * Stride)
          .write(Field.element, Indentation);
  }

  raw_ostream &OS;
  const InputStructureBindings &Bindings;
  const uint32_t Kind;
  const char *const Address;
  const DriverStructure Structure;
  bool IsStopped = false; ///< nothing more is written but the end of the element
};

} // namespace

void zcc::writeStructure(raw_ostream &OS, const InputStructureBindings &Bindings, uint32_t Kind,
                         const void *Address, StringRef Name, StringRef Indentation) {
  StructureWriter(OS, Bindings, Kind, Address).write(Name, Indentation);
}
