//===- InputStructures.h - Options that carry whole structures -------------===//
//
// Some options of ray pipelines take structures in the driver's own layout. These are such
// structures, and what a context must know of them:
//
//   {ContextOption::InputStructureLayouts, 0, uint64_t(getInputStructureLayouts())}
//
//   const input::HARDWARE_BUFFER_DESC Buffers[] = {...};
//   const input::HARDWARE_BUFFER_LIST List = {std::size(Buffers), Buffers};
//   const StructuredOptionRef Reference = {0, &List, 1};
//   {CompileOption::HardwareBufferList, 0, uint64_t(&Reference)}
//
// The first is an option of contexts, the last one of requests. InputStructures.def has them all;
// the members have the names that stand there. A driver with structures of its own makes layouts
// for these (Requests.h).
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_INPUTSTRUCTURES_H
#define ZCC_INPUTSTRUCTURES_H

#include "zcc/Requests.h"
#include <cstddef>
#include <cstdint>
#include <type_traits>

namespace zcc {

/// HARDWARE_BUFFER_DESC::bufferType: what the driver keeps there. Launches of ray pipelines need
/// RTRayGenTable to RTRayGenState, which RayLaunch.h has.
namespace BufferType {
enum : uint32_t {
#define BUFFER_TYPE(Name, Code) Name = Code,
#include "zcc/HardwareBuffers.def"
};
} // namespace BufferType

/// HARDWARE_BUFFER_DESC::bufferLocation: how a shader gets it. In ConstantRegs, bufferOffset and
/// bufferSize count components of constant registers.
namespace BufferLocation {
enum : uint32_t {
#define BUFFER_LOCATION(Name, Code) Name = Code,
#include "zcc/HardwareBuffers.def"
};
} // namespace BufferLocation

/// RTSHADERSTAGE::stage
namespace RayStageKind {
enum : uint32_t {
  RayGeneration = 0,
  HitGroup = 1,
  Miss = 2,
  Callable = 3,
  Intersection = 8,
  ClosestHit = 9,
  AnyHit = 10,
  Traversal = 11 ///< the search for hits, which has no shader source
};
} // namespace RayStageKind

namespace input {

#define STRUCTURE(Kind, Name, Size) struct Name;
#include "zcc/InputStructures.def"

/// The types of fields, by the forms of the table.
namespace form {
using Number = uint32_t;
using Signed = int32_t;
using WideNumber = uint64_t;
using Handle = const void *;
using Float = float;
using Flag = uint8_t;
using StrictFlag = uint8_t;
using Text = const char *;
using WideText = const wchar_t *;
using BufferType = uint32_t;
using BufferLocation = uint32_t;
using ElementType = uint32_t;
using SlotType = uint32_t;
using Bytes = char;
using Words = uint32_t;
struct Structures;
} // namespace form

/// What is behind a pointer or in an array.
template <uint32_t Kind, typename Form> struct Element;
#define STRUCTURE(Kind, Name, Size)                                                                \
  template <> struct Element<Kind, form::Structures> { using type = Name; };
#include "zcc/InputStructures.def"
template <typename Form> struct Element<0, Form> { using type = Form; };
template <> struct Element<0, form::WideText> { using type = wchar_t; };

#define ZCC_FIELD_Value(Name, Width, Child, Form, Default)                                         \
  form::Form Name = static_cast<form::Form>(Default);
#define ZCC_FIELD_Structure(Name, Width, Child, Form, Default)                                     \
  const Element<Child, form::Form>::type *Name = nullptr;
#define ZCC_FIELD_CountedArray ZCC_FIELD_Structure
#define ZCC_FIELD_InlineArray(Name, Width, Child, Form, Default)                                   \
  Element<Child, form::Form>::type Name[Width / sizeof(Element<Child, form::Form>::type)] = {};

struct Start { // each structure ends where the next one begins
#define STRUCTURE(Kind, Name, Size)                                                                \
  }                                                                                                \
  ;                                                                                                \
  struct Name {                                                                                    \
    static constexpr uint32_t StructureKind = Kind;
#define STRUCTURE_FIELD(Kind, Id, Name, Offset, Width, CountId, TypeName, Shape, Child, Need,      \
                        Form, Default, ElementName)                                                \
  ZCC_FIELD_##Shape(Name, Width, Child, Form, Default)
#include "zcc/InputStructures.def"
};

#undef ZCC_FIELD_Value
#undef ZCC_FIELD_Structure
#undef ZCC_FIELD_CountedArray
#undef ZCC_FIELD_InlineArray

//===----------------------------------------------------------------------===//
// Their layouts
//===----------------------------------------------------------------------===//

/// All of them, and where their fields are.
struct LayoutTable {
  static constexpr InputStructureLayout Structures[] = {
#define STRUCTURE(Kind, Name, Size) {Kind, sizeof(Name), 0, 0, nullptr},
#include "zcc/InputStructures.def"
  };
  static constexpr uint32_t Kinds[] = {
#define STRUCTURE_FIELD(Kind, ...) Kind,
#include "zcc/InputStructures.def"
  };
  static constexpr size_t NumStructures = sizeof(Structures) / sizeof(*Structures),
                          NumFields = sizeof(Kinds) / sizeof(*Kinds);

  template <uint32_t Kind> using OfKind = typename Element<Kind, form::Structures>::type;
  enum Shape : uint32_t { Structure = 0, CountedArray = 1, Value = 2, InlineArray = 3 };
  template <typename Field> static constexpr uint32_t getShape(Shape S, int32_t CountId) {
    constexpr uint32_t LengthMask = 63;
    return S << 6 | (S == InlineArray ? std::extent_v<Field> : CountId & LengthMask);
  }

  InputStructureElementType types[NumFields] = {
#define STRUCTURE_FIELD(Kind, Id, Name, Offset, Width, CountId, TypeName, Shape, Child, ...)       \
  {Child, getShape<decltype(OfKind<Kind>::Name)>(Shape, CountId)},
#include "zcc/InputStructures.def"
  };
  InputStructureElement elements[NumFields] = {
#define STRUCTURE_FIELD(Kind, Id, Name, Offset, Width, ...)                                        \
  {Id, Width, offsetof(OfKind<Kind>, Name), 0, #Name, nullptr},
#include "zcc/InputStructures.def"
  };
  InputStructureLayout layouts[NumStructures] = {};
  InputStructureLayoutList list = {NumStructures - 1, 0, layouts + 1}; // the first one is empty

  LayoutTable() {
    size_t Next = 0;
    for (size_t I = 0; I != NumStructures; ++I) {
      layouts[I] = Structures[I];
      layouts[I].elements = elements + Next;
      for (; Next != NumFields && Kinds[Next] == layouts[I].kind; ++Next, ++layouts[I].elementCount)
        if (types[Next].shape >> 6 != Value)
          elements[Next].type = &types[Next];
    }
  }
  LayoutTable(const LayoutTable &) = delete;
};

} // namespace input

/// What the context option InputStructureLayouts takes for these structures.
inline const InputStructureLayoutList *getInputStructureLayouts() {
  static const input::LayoutTable Table;
  return &Table.list;
}

} // namespace zcc

#endif
