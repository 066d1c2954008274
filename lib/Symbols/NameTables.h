//===- NameTables.h - Codes as messages print them -------------------------===//

#ifndef ZCC_SYMBOLS_NAMETABLES_H
#define ZCC_SYMBOLS_NAMETABLES_H

#include <cstdint>

namespace zcc {

/// The name of a GlslType::qualifier.
const char *getQualifierName(uint32_t Qualifier);
/// The name of a GlslType::basicType.
const char *getBasicTypeName(uint32_t BasicType);
/// What the driver value with this number is for.
const char *NamedConstantDescriptions(uint32_t Number);
/// The text of a code in the module's list `zgpu.warnings`.
const char *getWarningText(int32_t Warning);

/// The rows of Qualifiers.def that other code asks about.
struct QualifierInfo {
  const char *PrintedName;
  bool IsReadOnly;         ///< a shader can't write the built-in variable
  const char *MessageName; ///< what a complaint about such a write calls it
};
/// Null for codes beyond the table.
const QualifierInfo *getQualifierInfo(uint32_t Qualifier);

} // namespace zcc

#endif
