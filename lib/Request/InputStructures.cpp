//===- InputStructures.cpp - Structures in the driver's own layout --------===//

#include "Request/InputStructures.h"
#include "Request/ElementLists.h"
#include "Request/Options/DataText.h"
#include "Request/StructuredOptions.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;
using namespace zcc;

//===----------------------------------------------------------------------===//
// The table
//===----------------------------------------------------------------------===//

namespace {

enum class FieldNeed { Optional, Required };

template <uint32_t Kind> struct RecordOf {
  struct type {};
};
#define STRUCTURE_RECORD(Kind, Type)                                                               \
  template <> struct RecordOf<Kind> { using type = Type; };
#include "Request/StructuredOptions.def"

/// Where a record has the member with the name of a field. It has the size of the field, but an
/// array also has its length.
#define STRUCTURE_FIELD(Kind, Id, Name, Offset, Width, CountId, TypeName, Shape, ...)              \
  template <typename T>                                                                            \
  constexpr auto findMember##Kind##_##Id(int)->decltype(&T::Name, int16_t()) {                     \
    static_assert(                                                                                 \
        sizeof(T::Name) ==                                                                         \
        (StructureShape::Shape == StructureShape::CountedArray ? sizeof(ArrayRef<char>) : Width)); \
    return offsetof(T, Name);                                                                      \
  }                                                                                                \
  template <typename T> constexpr int16_t findMember##Kind##_##Id(...) {                           \
    return StructureField::NoMember;                                                               \
  }
#include "zcc/InputStructures.def"

constexpr StructureField Fields[] = {
#define STRUCTURE_FIELD(Kind, Id, Name, Offset, Width, CountId, TypeName, Shape, Child, Need,      \
                        Form, Default, Element)                                                    \
  {Kind,                                                                                           \
   Id,                                                                                             \
   #Name,                                                                                          \
   Offset,                                                                                         \
   Width,                                                                                          \
   CountId,                                                                                        \
   TypeName,                                                                                       \
   StructureShape::Shape,                                                                          \
   Child,                                                                                          \
   FieldNeed::Need == FieldNeed::Required,                                                         \
   ValueForm::Form,                                                                                \
   Default,                                                                                        \
   Element,                                                                                        \
   findMember##Kind##_##Id<RecordOf<Kind>::type>(0)},
#include "zcc/InputStructures.def"
};

template <typename T> constexpr uint32_t getRecordSize() {
  return std::is_empty_v<T> ? 0 : sizeof(T);
}

} // namespace

static ArrayRef<StructureField> getFields(uint32_t Kind) {
  const auto *Begin = partition_point(Fields, [&](const auto &F) { return F.kind < Kind; });
  const auto *End = partition_point(Fields, [&](const auto &F) { return F.kind <= Kind; });
  return {Begin, End};
}

static const StructureField *findField(uint32_t Kind, uint32_t Id) {
  const ArrayRef<StructureField> OfKind = getFields(Kind);
  const auto *Found = find_if(OfKind, [&](const auto &F) { return F.id == Id; });
  return Found == OfKind.end() ? nullptr : Found;
}

BuiltinStructure zcc::getBuiltinStructureDescription(uint32_t Kind) {
  switch (Kind) {
#define STRUCTURE(Kind, Name, Size)                                                                \
  case Kind:                                                                                       \
    return {#Name, Size, getRecordSize<RecordOf<Kind>::type>(), getFields(Kind)};
#include "zcc/InputStructures.def"
  }
  return {};
}

uint32_t zcc::getOptionStructure(uint32_t Tag) {
  switch (Tag) {
#define STRUCTURE_OPTION(Name, Kind, Type)                                                         \
  case CompileOption::Name:                                                                        \
    return StructureKind::Kind;
#define STRUCTURE_LIST_OPTION STRUCTURE_OPTION
#include "Request/StructuredOptions.def"
  }
  return StructureKind::NULL_STRUCTURE;
}

//===----------------------------------------------------------------------===//
// Binding
//===----------------------------------------------------------------------===//

InputStructureBindings::InputStructureBindings()
    : bindings(std::make_unique<Binding[]>(std::size(Fields))) {}

/// Has the driver's element the form that we expect?
static bool hasForm(const InputStructureElement &Element, const StructureField &Field) {
  if (Field.shape == StructureShape::Value)
    return !Element.type && Element.width == Field.width;
  if (!Element.type || Element.type->kind != Field.child ||
      Element.type->shape >> 6 != uint32_t(Field.shape))
    return false;
  return Field.shape == StructureShape::InlineArray || Element.width == Field.width;
}

uint32_t InputStructureBindings::bindStructure(const InputStructureLayout &Layout) {
  constexpr uint32_t UnknownField = 0x80, CountMask = 63;
  const ArrayRef<InputStructureElement> Elements(Layout.elements,
                                                 Layout.elements ? Layout.elementCount : 0);
  uint32_t Code = 0;
  for (const InputStructureElement &Element : Elements) {
    const StructureField *Field = findField(Layout.kind, Element.id);
    if (!Field) {
      Code |= UnknownField;
      continue;
    }
    Binding &Bound = bindings[Field - Fields];
    Bound.element = &Element;
    if (!hasForm(Element, *Field)) {
      Code |= TextResult::NoElement;
      continue;
    }
    if (Field->shape != StructureShape::CountedArray)
      continue;
    const uint32_t CountId = Element.type->shape & CountMask;
    const auto *Count = find_if(Elements, [&](const auto &E) { return E.id == CountId; });
    Bound.count = Count == Elements.end() ? nullptr : Count;
    const StructureField *CountField = findField(Layout.kind, Field->countId);
    if (!Bound.count || (CountField && Bound.count->width != CountField->width))
      Code |= TextResult::NoElement;
  }
  for (const StructureField &Field : getFields(Layout.kind))
    if (Field.isRequired && !bindings[&Field - Fields].element)
      Code |= TextResult::NoElement;
  return Code;
}

uint32_t InputStructureBindings::bind(const InputStructureLayoutList *List) {
  constexpr uint32_t UnknownKind = 0x80;
  uint32_t Code = 0;
  if (!List || !List->layouts)
    return Code;
  for (const InputStructureLayout &Layout : makeArrayRef(List->layouts, List->count)) {
    if (getFields(Layout.kind).empty()) {
      Code |= UnknownKind;
      continue;
    }
    layouts[Layout.kind] = &Layout;
    Code |= bindStructure(Layout);
  }
  return Code;
}

//===----------------------------------------------------------------------===//
// Reading
//===----------------------------------------------------------------------===//

const InputStructureElement *InputStructureBindings::find(uint32_t Kind, uint32_t Id) const {
  const StructureField *Field = findField(Kind, Id);
  assert(Field && "No such field in a driver's structure");
  return bindings[Field - Fields].element;
}

const InputStructureElement *InputStructureBindings::findCount(uint32_t Kind, uint32_t Id) const {
  const StructureField *Field = findField(Kind, Id);
  assert(Field && "No such field in a driver's structure");
  return bindings[Field - Fields].count;
}

uint32_t InputStructureBindings::getSize(uint32_t Kind) const {
  return layouts[Kind] ? layouts[Kind]->size : 0;
}

uint32_t DriverStructure::readElement(const InputStructureElement *Element, void *Value,
                                      size_t Width, bool IsRequired) const {
  if (!Element)
    return IsRequired ? TextResult::NoElement : 0;
  if (Element->width != Width)
    return TextResult::NoElement;
  std::memcpy(Value, Address + Element->offset, Width);
  return 0;
}

uint32_t DriverStructure::readCount(uint32_t Id, uint64_t &Value) const {
  const InputStructureElement *Count = Bindings.findCount(Kind, Id);
  Value = 0;
  return readElement(Count, &Value, Count && Count->width == 4 ? 4 : 8, /*IsRequired=*/true);
}
