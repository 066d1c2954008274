//===- NamedConstants.h - Neutral values of what programs ask for ----------===//
//
//   // Asked is the list SelectNamedConstants.
//   for (uint64_t I = 0; I != Asked.numSymbols; ++I)
//     writeNeutralConstant(Asked.pSymbols[I], Buffer14, sizeof(Buffer14));
//
// Then a driver writes what it knows over them: NamedConstants.def says what each one means.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_NAMEDCONSTANTS_H
#define ZCC_NAMEDCONSTANTS_H

#include "zcc/Metadata/Records.h"
#include <cstring>

namespace zcc {

enum class NeutralConstant : uint8_t { Zeros, Ones, Identity, Given, Unasked };

struct NamedConstantRow {
  const char *name;
  NeutralConstant neutral;
};

/// By their numbers.
constexpr NamedConstantRow NamedConstantRows[] = {
#define NAMED_CONSTANT(Number, Id, Name, Neutral, Description, Meaning)                            \
  {Name, NeutralConstant::Neutral},
#include "zcc/NamedConstants.def"
};

/// What is right when the driver has nothing to say. Given for a name that isn't known.
inline NeutralConstant getNeutralConstant(const char *Name) {
  for (const NamedConstantRow &Row : NamedConstantRows)
    if (!std::strcmp(Row.name, Name))
      return Row.neutral;
  return NeutralConstant::Given;
}

constexpr bool isFloatType(uint8_t Type) {
  return Type == Type_GL_FLOAT || (Type >= Type_GL_FLOAT_VEC2 && Type <= Type_GL_FLOAT_VEC4) ||
         (Type >= Type_GL_FLOAT_MAT2 && Type <= Type_GL_FLOAT_MAT4);
}

/// Writes the neutral value of a named constant to its place in the driver's copy of the buffer, of
/// which there are Size bytes. Those that have none become 0. Returns false for them.
inline bool writeNeutralConstant(const metadata::GL_SYMBOL &Constant, void *Buffer, size_t Size) {
  constexpr size_t Row = 16;
  const metadata::GL_UBO_LOCATION *Place = Constant.uboLocation;
  if (!Place || !Constant.name || Place->offsetInBytes > Size ||
      Place->sizeInBytes > Size - Place->offsetInBytes)
    return false;
  char *const Bytes = static_cast<char *>(Buffer) + Place->offsetInBytes;
  std::memset(Bytes, 0, Place->sizeInBytes);
  const NeutralConstant Neutral = getNeutralConstant(Constant.name);
  const uint32_t Integer = 1;
  const float Float = 1;
  const bool IsFloat = isFloatType(Constant.dataType);
  auto SetOne = [&](size_t At) {
    if (At + sizeof(Integer) <= Place->sizeInBytes)
      std::memcpy(Bytes + At, IsFloat ? static_cast<const void *>(&Float) : &Integer,
                  sizeof(Float));
  };
  if (Neutral == NeutralConstant::Ones)
    for (size_t At = 0; At < Place->sizeInBytes; At += sizeof(Float))
      SetOne(At);
  if (Neutral == NeutralConstant::Identity) {
    const size_t Column = Place->matrixStrideInBytes ? Place->matrixStrideInBytes : Row;
    const size_t Columns = Constant.dataType == Type_GL_FLOAT_MAT2 ? 2 : 4;
    for (size_t At = 0, I = 0; At < Place->sizeInBytes; At += Column, ++I)
      SetOne(At + I % Columns * sizeof(Float));
  }
  return Neutral != NeutralConstant::Given;
}

} // namespace zcc

#endif
