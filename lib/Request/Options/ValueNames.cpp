//===- ValueNames.cpp - Names that a request's texts use for numbers ------===//

#include "Request/Options/ValueNames.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;
using namespace zcc;

static constexpr NamedValue Values[] = {
#define VALUE_NAME(Set, Name, Code) {NameSet::Set, #Name, Code},
#include "Request/Options/ValueNames.def"
};

ArrayRef<NamedValue> zcc::getNamedValues(NameSet Set) {
  const auto *Begin = partition_point(Values, [&](const NamedValue &V) { return V.set < Set; });
  const auto *End = partition_point(Values, [&](const NamedValue &V) { return V.set <= Set; });
  return {Begin, End};
}

StringRef zcc::getValueName(NameSet Set, uint32_t Code) {
  for (const NamedValue &Value : getNamedValues(Set))
    if (Value.code == Code)
      return Value.name;
  return {};
}
