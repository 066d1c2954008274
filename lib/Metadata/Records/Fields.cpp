//===- Fields.cpp - The fields of the driver's structures, as data --------===//

#include "Metadata/Records/Fields.h"
#include "Foundation/MadeOnce.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/StringExtras.h"
#include <array>

using namespace llvm;

namespace zcc {
namespace {

/// "1.12"
StructureVersion readVersion(StringRef Text) {
  // "1.12" becomes {1, 12}. Compared as a pair it is later than {1, 2}, which a decimal number
  // would get wrong.
  const auto [Major, Minor] = Text.split('.');
  StructureVersion Version;
  // getAsInteger returns true on failure. A text without a dot has an empty minor part and fails,
  // too.
  const bool IsNumber =
      !Major.getAsInteger(10, Version.first) && !Minor.getAsInteger(10, Version.second);
  assert(IsNumber && "A version is two numbers");
  (void)IsNumber;
  return Version;
}

// Builds its rows by expanding Structures.def inside the constructor: each macro becomes a
// statement that works on the structure begun last. The rows point into their own field vectors,
// so a copied table would still lead to the fields of the first one.
class StructureTable {
public:
  // Indexed by structure id. An id that the list leaves out keeps a null name, which getStructure
  // takes as "no such structure".
  std::array<StructureRow, metadata::NumStructureIds> Rows;

  StructureTable() {
    using namespace metadata;
#define STRUCTURE(Id, Name, Major, Minor, Size)                                                    \
  Current = &Rows[Id];                                                                             \
  Current->name = #Name;                                                                           \
  Current->version = {Major, Minor};                                                               \
  Current->size = Size;
// The version is passed as text, because 1.10 as a number would be the same as 1.1.
#define VALUE(Type, Name, Offset, Since, Form)                                                     \
  add(#Name, FieldKind::Value, FieldForm::Form, sizeof(Type), Offset, #Since);
#define BITS(Type, Name, Offset, FirstBit, Width, Since, Form)                                     \
  addBits(#Name, FieldForm::Form, sizeof(Type), Offset, #Since, FirstBit, Width);
#define NESTED(Element, Name, Offset, Since)                                                       \
  add(#Name, FieldKind::Nested, FieldForm::None, sizeof(Element), Offset, #Since,                  \
      Element::StructureId);
// Offset and Count belong to the structure around it, while the size is that of one element behind
// the pointer. Count is the name of another field, turned into a pointer by finish.
#define POINTER(Element, Name, Offset, Count, Since)                                               \
  add(#Name, FieldKind::Pointer, FieldForm::None, sizeof(Element), Offset, #Since,                 \
      Element::StructureId, #Count);
#define ARRAY(Type, Name, Offset, Count, Since, Form)                                              \
  add(#Name, FieldKind::Array, FieldForm::Form, sizeof(Type), Offset, #Since, 0, #Count);
#define UNION(Choice) beginUnion(#Choice);
#define END_UNION endUnion();
#define END(Structure) finish();
#include "zcc/Metadata/Structures.def"
  }

private:
  FieldRow &add(const char *Name, FieldKind Kind, FieldForm Form, uint32_t ElementSize,
                uint32_t Offset, const char *Since, uint32_t Structure = 0,
                const char *Count = "") {
    // Counts and Choices get one element for each field, also for fields that have neither. finish
    // relies on equal indices.
    Counts.push_back(Count);
    Choices.push_back(Choice);
    // The reference holds until the next field is added, since the vector may move its elements
    // then.
    FieldRow &Row = Current->fields.emplace_back();
    Row.name = Name;
    Row.kind = Kind;
    Row.form = Form;
    Row.structure = Structure;
    Row.elementSize = ElementSize;
    Row.offset = Offset;
    Row.since = readVersion(Since);
    return Row;
  }
  void addBits(const char *Name, FieldForm Form, uint32_t Size, uint32_t Offset, const char *Since,
               uint8_t FirstBit, uint8_t Width) {
    FieldRow &Row = add(Name, FieldKind::Bits, Form, Size, Offset, Since);
    Row.firstBit = FirstBit;
    Row.width = Width;
  }
  // Marks the fields up to END_UNION. There is room for one name, so unions can't be nested.
  void beginUnion(const char *Field) { Choice = Field; }
  void endUnion() { Choice = ""; }

  /// A count can stand behind its array, so names are looked up at the end.
  void finish() {
    std::vector<FieldRow> &Fields = Current->fields;
    // Gives null for a name that no field has. The pointers stay valid because the vector no
    // longer grows once the structure is complete.
    auto find = [&](StringRef Name) -> const FieldRow * {
      auto Found = find_if(Fields, [Name](const FieldRow &Row) { return Name == Row.name; });
      return Found == Fields.end() ? nullptr : &*Found;
    };
    // Numbers the alternatives from 1 in the order of the fields, and runs on through the whole
    // structure: two unions of two fields each get 1, 2 and 3, 4.
    uint32_t Alternative = 0;
    for (size_t I = 0; I != Fields.size(); ++I) {
      Fields[I].count = find(Counts[I]);
      Fields[I].choice = find(Choices[I]);
      if (Fields[I].choice)
        Fields[I].choiceValue = ++Alternative;
    }
    // The next structure starts its indices at 0 again.
    Counts.clear();
    Choices.clear();
  }

  StructureRow *Current = nullptr;
  const char *Choice = "";
  std::vector<const char *> Counts, Choices; ///< of the current structure's fields
};

} // namespace

// An id beyond the table and a gap inside it give the same answer, so callers needn't check the
// range first.
const StructureRow *getStructure(uint32_t Id) {
  // Drivers keep pointers to the names, also while the process ends.
  const StructureTable &Table = zgpu::madeOnce([] { return StructureTable(); });
  return Id < Table.Rows.size() && Table.Rows[Id].name ? &Table.Rows[Id] : nullptr;
}

} // namespace zcc
