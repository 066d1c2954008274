//===- Fields.h - The fields of the driver's structures, as data ----------===//
//
// Structures.def once more, as rows that code can walk. Whoever treats all structures alike reads
// these: the catalogue, the trees, the printer and the comparer.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_RECORDS_FIELDS_H
#define ZCC_METADATA_RECORDS_FIELDS_H

#include "zcc/Metadata/Records.h"
#include "llvm/ADT/StringRef.h"
#include <utility>
#include <vector>

namespace zcc {

enum class FieldKind : uint8_t {
  Value,
  Bits,
  Nested,  ///< a structure in the structure
  Pointer, ///< to one structure, or to several
  Array    ///< a pointer to values
};

/// How a value is written.
enum class FieldForm : uint8_t {
  None, ///< it is a structure
  Decimal,
  Signed,
  Hex,
  Float,
  Handle, ///< an address, which is another one in each run
  Hidden, ///< nobody needs to know
  Text,
  Characters,
  WideCharacters,
  Bytes,
  Words,
// By the name of what it stands for.
#define ENUMERATION(Form) Form,
#include "zcc/Metadata/ValueNames.def"
};

/// (major, minor)
using StructureVersion = std::pair<uint32_t, uint32_t>;

struct FieldRow {
  const char *name = nullptr;
  FieldKind kind = FieldKind::Value;
  FieldForm form = FieldForm::None;
  uint32_t structure = 0;   ///< the id of what a Nested or Pointer leads to
  uint32_t elementSize = 0; ///< of what a Pointer or Array leads to, else of the field
  uint32_t offset = 0;
  uint8_t firstBit = 0, width = 0;  ///< of Bits
  StructureVersion since;           ///< the version that added it
  const FieldRow *count = nullptr;  ///< how many elements; without it one, or until a 0
  const FieldRow *choice = nullptr; ///< of a union: it counts when this field ...
  uint32_t choiceValue = 0;         ///< ... has this value

  /// In the structure itself.
  uint32_t size() const {
    return kind == FieldKind::Pointer || kind == FieldKind::Array ? sizeof(void *) : elementSize;
  }
};

struct StructureRow {
  const char *name = nullptr;
  StructureVersion version;
  uint32_t size = 0;
  std::vector<FieldRow> fields;

  /// Drivers know structures of these major versions.
  bool knowsMajorVersion(uint32_t Major) const {
    return Major >= fields.front().since.first && Major <= version.first;
  }
};

/// Null when there is no structure with this id.
const StructureRow *getStructure(uint32_t Id);

} // namespace zcc

#endif
