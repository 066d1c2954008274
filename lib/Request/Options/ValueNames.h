//===- ValueNames.h - Names that a request's texts use for numbers --------===//

#ifndef ZCC_REQUEST_OPTIONS_VALUENAMES_H
#define ZCC_REQUEST_OPTIONS_VALUENAMES_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"

namespace zcc {

enum class NameSet : uint8_t {
  Family,
  Client,
  Model,
  BufferType,
  BufferLocation,
  ElementType,
  SlotType,
  AuxDescriptorType,
  ResourceCategory,
  IdentityType
};

struct NamedValue {
  NameSet set;
  llvm::StringLiteral name;
  uint32_t code;
};

/// In the order in which they are listed.
llvm::ArrayRef<NamedValue> getNamedValues(NameSet Set);

/// Empty for a number without a name.
llvm::StringRef getValueName(NameSet Set, uint32_t Code);

} // namespace zcc

#endif
