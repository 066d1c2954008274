//===- GlslType.cpp - The type of a GLSL variable or expression -------------===//

#include "Symbols/GlslType.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MD5.h"
#include "llvm/Support/MathExtras.h"
#include <cassert>

using namespace llvm;

namespace zcc {

// Builds types, derives others from them, counts their components and writes their mangled form.
// Counting and mangling recurse through the member lists, so counts are kept in the type and
// digests of long mangled forms in the list. Since copies share lists, deriving a type puts new
// ones in place of the old, while buildTypeFromSymbolForClipCull changes the members for every
// type that shares them.
GlslType::GlslType(unsigned BasicType, unsigned Qualifier, int NominalSize, bool IsMatrix,
                   unsigned MatrixRows, bool IsArray, bool IsInvariant, unsigned Precision)
    : basicType(BasicType), qualifier(Qualifier), nominalSize(NominalSize), matrix(IsMatrix),
      array(IsArray), matrixRows(MatrixRows), precision(Precision), declaredPrecision(Precision),
      invariant(IsInvariant) {}

// Keeps the caller's list without copying it. An array made this way has no size yet: arraySize is
// still 0.
GlslType::GlslType(TypeList *Fields, StringRef Name, bool IsArray, unsigned Precision)
    : GlslType(BasicType::Structure, EvqTemporary, 1, false, 1, IsArray, false, Precision) {
  structure = Fields;
  setTypeName(Name);
}

void GlslType::setType(unsigned BasicType, int NominalSize, bool IsMatrix, const GlslType *Source,
                       unsigned MatrixRows) {
  basicType = BasicType;
  nominalSize = NominalSize;
  matrix = IsMatrix;
  matrixRows = MatrixRows;
  // Without a Source the old member list stays, so a non-null structure alone doesn't prove that
  // the type has members.
  if (Source)
    structure = Source->structure;
  CachedComponentCount = 0;
}

StringRef GlslType::getTypeName() const {
  assert(typeName);
  return toStringRef(*typeName);
}

StringRef GlslType::getFieldName() const {
  assert(fieldName);
  return toStringRef(*fieldName);
}

StringRef GlslType::getIoBlockName() const {
  assert(ioblockName);
  return toStringRef(*ioblockName);
}

unsigned GlslType::structComponentCount() const {
  assert(structure && "Not a struct");
  // A vec4 and a mat3 give 4 + 9 = 13. The sum contains the counts of nested structures: when one
  // of those changes, the enclosing types must forget theirs too.
  if (!CachedComponentCount)
    for (const TypeListEntry &Field : *structure)
      CachedComponentCount = SaturatingAdd(CachedComponentCount, zcc::getObjectSize(*Field.type));
  return CachedComponentCount;
}

unsigned getObjectSize(const GlslType &Type) {
  unsigned Size =
      BasicType::hasMembers(Type.basicType) ? Type.structComponentCount() : Type.getObjectSize();
  if (!Type.isArray())
    return Size;
  uint32_t Count = Type.arraySize;
  // With several dimensions all are multiplied, as arraySize is just the outermost: a vec4[2][3]
  // has 4 * 2 * 3 = 24 components.
  if (Type.arrayDimensions && Type.arrayDimensions->size() != 1) {
    Count = 1;
    for (uint32_t Dimension : *Type.arrayDimensions)
      Count = SaturatingMultiply(Count, Dimension);
  }
  // An open array of one dimension has a count of 0 here, and the size required by references
  // takes its place: a float[] with an implicitArraySize of 5 counts 5.
  return SaturatingMultiply(Size, std::max(Count, Type.implicitArraySize));
}

//===----------------------------------------------------------------------===//
// Types made from others
//===----------------------------------------------------------------------===//

PoolUIntVector *GlslType::newArrayDimensions() {
  auto *memory = newInPool<PoolUIntVector>();
  assert(memory && "could not allocate array dimensions");
  return memory;
}

void GlslType::removeOuterArrayDimension() {
  // Both belong to the dimension that goes. An implicitArraySize left over could enlarge the inner
  // array in getObjectSize.
  implicitArraySize = maxIndexUsed = 0;
  if (array && arrayDimensions && arrayDimensions->size() > 1) {
    // A new list, because copies of this type may share the old one. A float[2][3] becomes a
    // float[3].
    PoolUIntVector *Inner = newArrayDimensions();
    Inner->assign(std::next(arrayDimensions->begin()), arrayDimensions->end());
    arrayDimensions = Inner;
    arraySize = Inner->front();
    return;
  }
  array = false;
  arraySize = 0;
  arrayDimensions = nullptr;
}

GlslType GlslType::getArrayElementType() const {
  assert(this->isArray());
  GlslType Element = *this;
  Element.removeOuterArrayDimension();
  return Element;
}

GlslType GlslType::getColumnType() const {
  assert(this->isMatrix());
  assert(!this->isArray());
  unsigned columnSize = matrixRows;
  assert(columnSize > 1);
  GlslType Column = *this;
  // A mat2x4 has 2 columns of 4 rows, so its column is a vec4.
  Column.setType(basicType, columnSize, false, nullptr, 1);
  return Column;
}

void GlslType::deepCopy(const GlslType &Source) {
  if (this == &Source)
    return;
  *this = Source;
  // Until here the members are shared with Source; the list below replaces them. Dimensions and
  // names stay shared.
  if (!Source.structure)
    return;
  auto *memory = new TypeList();
  assert(memory && "could not allocate type list");
  structure = memory;
  structure->reserve(Source.structure->size());
  for (const TypeListEntry &Field : *Source.structure) {
    auto *Copy = new GlslType();
    assert(Copy && "could not allocate type list");
    Copy->deepCopy(*Field.type);
    structure->push_back({Copy, Field.line});
  }
}

bool buildTypeFromSymbolForClipCull(GlslType &Block, const ClipCullUsage &Usage) {
  if (!Block.structure)
    return false;
  bool RemoveClip = false, RemoveCull = false;
  for (TypeListEntry &Member : *Block.structure) {
    GlslType &Type = *Member.type;
    bool IsClip = Type.qualifier == EvqClipDistanceOut;
    if ((!IsClip && Type.qualifier != EvqCullDistanceOut) || Type.arraySize != 0)
      continue;
    if (!(IsClip ? Usage.ClipUsed : Usage.CullUsed)) {
      (IsClip ? RemoveClip : RemoveCull) = true;
      continue;
    }
    // The largest index is one less than the size: an index of 3 needs 4 elements.
    Type.arraySize = (IsClip ? Usage.MaxClipIndex : Usage.MaxCullIndex) + 1;
    Type.array = true;
    Type.arrayDimensions = GlslType::newArrayDimensions();
    Type.arrayDimensions->push_back(Type.arraySize);
  }
  // Removal waits until the loop is over, since erasing would invalidate its iterators.
  erase_if(*Block.structure, [&](const TypeListEntry &Member) {
    unsigned Qualifier = Member.type->qualifier;
    return (RemoveClip && Qualifier == EvqClipDistanceOut) ||
           (RemoveCull && Qualifier == EvqCullDistanceOut);
  });
  Block.forgetComponentCount();
  return RemoveClip && !RemoveCull;
}

//===----------------------------------------------------------------------===//
// Mangled names
//===----------------------------------------------------------------------===//

static StringRef getMangledBasicType(unsigned Code) {
  static constexpr const char *Letters[] = {
#define BASIC_TYPE(Code, Name, PrintedName, Mangled, Kind, Dimension) Mangled,
#include "Symbols/BasicTypes.def"
  };
  return Code < std::size(Letters) ? Letters[Code] : "";
}

/// Thousands of calls may name a structure that has thousands of members.
static void appendMangledMembers(TypeList &Members, TString &Out) {
  constexpr size_t LongestForm = 1000;
  const size_t Start = Out.size();
  // Hexadecimal digits are never zero bytes, so the first byte tells whether there is a digest.
  if (!Members.MangledDigest[0]) {
    for (const TypeListEntry &Member : Members) {
      Out += '-';
      Member.type->appendMangledForm(Out);
    }
    if (Out.size() - Start <= LongestForm)
      return;
    MD5 Digest;
    // Out already holds what the caller wrote. Only the part from Start is hashed, so that text in
    // front of the members doesn't change their digest.
    Digest.update(toStringRef(Out).drop_front(Start));
    MD5::MD5Result Result;
    Digest.final(Result);
    copy(Result.digest(), Members.MangledDigest.begin());
    Out.resize(Start);
  }
  Out += '-';
  Out.append(Members.MangledDigest.data(), Members.MangledDigest.size());
}

void GlslType::appendMangledForm(TString &Out) const {
  auto Append = [&](StringRef Text) { Out.append(Text.data(), Text.size()); };
  if (matrix)
    Append("m");
  else if (isVector())
    Append("v");

  Append(getMangledBasicType(basicType));
  if (structure && (isStruct() || basicType == BasicType::UniformBuffer)) {
    // Name and members both go in, so structures of one name with different members stay apart.
    if (typeName)
      Out += *typeName;
    appendMangledMembers(*structure, Out);
  }

  // Writes a single character, which is a digit for sizes up to 9.
  Out += char('0' + nominalSize);
  if (matrix) {
    Append("x");
    Out += char('0' + matrixRows);
  }
  if (!array)
    return;
  // An array without a size ends in [0]. The cast prints sizes from 2^31 on as negative numbers,
  // 0xFFFFFFFF as [-1].
  auto AppendDimension = [&](uint32_t Size) { Append("[" + std::to_string(int32_t(Size)) + "]"); };
  if (!arrayDimensions)
    return AppendDimension(arraySize);
  for (uint32_t Size : *arrayDimensions)
    AppendDimension(Size);
}

TString GlslType::mangledForm() const {
  TString Form;
  appendMangledForm(Form);
  return Form;
}

} // namespace zcc
