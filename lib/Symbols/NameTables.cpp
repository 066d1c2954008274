//===- NameTables.cpp - Codes as messages print them -----------------------===//

#include "Symbols/NameTables.h"
#include <iterator>

namespace zcc {

// The tables here drop the Code column of their .def rows and index by position, so rows must
// stand in code order, starting at 0 without gaps.
const QualifierInfo *getQualifierInfo(uint32_t Qualifier) {
  static constexpr QualifierInfo Infos[] = {
#define QUALIFIER(Code, PrintedName, ReadOnly, MessageName) {PrintedName, ReadOnly, MessageName},
#include "Symbols/Qualifiers.def"
  };
  // The result points into a static table, so callers can keep it and never free it.
  return Qualifier < std::size(Infos) ? &Infos[Qualifier] : nullptr;
}

const char *getQualifierName(uint32_t Qualifier) {
  const QualifierInfo *Info = getQualifierInfo(Qualifier);
  return Info ? Info->PrintedName : "unknown qualifier";
}

const char *getBasicTypeName(uint32_t BasicType) {
  static constexpr const char *Names[] = {
#define BASIC_TYPE(Code, Name, PrintedName, Mangled, Kind, Dimension) PrintedName,
#include "Symbols/BasicTypes.def"
  };
  return BasicType < std::size(Names) ? Names[BasicType] : "unknown type";
}

const char *NamedConstantDescriptions(uint32_t Number) {
  static constexpr const char *Texts[] = {
#define NAMED_CONSTANT(Number, Id, Name, Neutral, Description, Meaning) Description,
#include "zcc/NamedConstants.def"
  };
  return Number < std::size(Texts) ? Texts[Number] : "Unknown Description";
}

const char *getWarningText(int32_t Warning) {
  // Code 1 is the one that addTexture in ShaderMetaInfo.cpp records when textures run past its
  // limit.
  static constexpr const char *Texts[] = {
      "Texture instruction is found in non-uniform control flow, behaviour/result might be "
      "underfined",
      "Texture size is greater than the max number of non-bindless texture objects per shader "
      "stage"};
  // The cast turns negative codes into large ones: -1 becomes 4294967295, fails the test and gets
  // the fallback text.
  return uint32_t(Warning) < std::size(Texts) ? Texts[Warning] : "Unknown Warning";
}

} // namespace zcc
