//===- DriverSymbols.cpp - Questions about the records of a stage ---------===//

#include "Symbols/DriverSymbols.h"
#include "Foundation/ShaderStages.h"
#include "llvm/Support/ErrorHandling.h"

using namespace llvm;

namespace zcc {

// Answers questions about a symbol record or a bare type code, from tables or by arithmetic on the
// code, and keeps no state. Tables are indexed by position, and the arithmetic counts from
// GL_FLOAT_VEC2 and GL_FLOAT_MAT2, so the order of the lists and codes matters to both. Several
// lookups have a fallback for a number behind their table. The stage name and the size of a type
// have none: callers must pass a known code.
const char *getSymbolCategoryName(uint32_t Kind) {
  static constexpr const char *Names[NumSymbolKinds] = {"Input",
                                                        "Output",
                                                        "UniformBlock",
                                                        "Uniform",
                                                        "Sampler",
                                                        "NamedConstant",
                                                        "Image",
                                                        "AtomicCounter",
                                                        "BufferBlock",
                                                        "UniformSubElement",
                                                        "BufferSubElement",
                                                        "UniformBlockArray",
                                                        "BufferBlockArray",
                                                        "PatchInput",
                                                        "PatchOutput",
                                                        "BuiltInInput",
                                                        "BuiltInOutput",
                                                        "SubElementInput",
                                                        "SubElementOutput",
                                                        "Unknown"};
  return Kind < NumSymbolKinds ? Names[Kind] : nullptr;
}

namespace {
using TypeGroup = DriverType::Group;
struct TypeRow {
  const char *Name;
  TypeGroup Group;
};
// The enum takes its codes from the list as written, but this table goes by position: the entry
// for code n must be the n-th, counted from 0.
constexpr TypeRow Types[] = {
#define DRIVER_TYPE(Code, Name, Group) {#Name, TypeGroup::Group},
#include "zcc/Metadata/DataTypes.def"
};
} // namespace

DriverType::Group DriverType::getGroup(uint32_t Code) {
  return Code < std::size(Types) ? Types[Code].Group : Group::Unexpected;
}

const char *DriverType::getName(uint32_t Code) {
  return Code < std::size(Types) ? Types[Code].Name : "GL_UNEXPECTED_TYPE";
}

const char *getShaderStageName(uint32_t ShaderType) {
  const zgpu::ShaderStageRow *Row = zgpu::findShaderStage(&zgpu::ShaderStageRow::Type, ShaderType);
  assert(Row && "unknown shader stage");
  return Row->Name;
}

const char *getNamedConstantName(uint32_t Number) {
  static constexpr const char *Names[] = {
#define NAMED_CONSTANT(Number, Id, Name, Neutral, Description, Meaning) Name,
#include "zcc/NamedConstants.def"
  };
  return Number < std::size(Names) ? Names[Number] : "UnknownName";
}

uint32_t getSymbolRecordComponentCount(const GL_SYMBOL &Symbol) {
  switch (DriverType::getGroup(Symbol.dataType)) {
  case DriverType::Group::Scalar:
    return 1;
  // Both go 2, 3, 4 and so on.
  case DriverType::Group::Vector:
    // Counts on each family of three beginning a multiple of three codes after GL_FLOAT_VEC2. One
    // code further gives 2 + 1 % 3 = 3 components.
    return 2 + (Symbol.dataType - DriverType::GL_FLOAT_VEC2) % 3;
  case DriverType::Group::Matrix:
    // The remainder gives the rows and the quotient, in getMatrixColumnsOfTypeCode, the columns.
    // Five codes after GL_FLOAT_MAT2 that is 2 + 5 % 3 = 4 rows and 2 + 5 / 3 = 3 columns, a
    // mat3x4.
    return 2 + (Symbol.dataType - DriverType::GL_FLOAT_MAT2) % 3;
  default:
    return 4;
  }
}

uint32_t getDefaultInterpolationMode(const GL_SYMBOL &Symbol) {
  uint32_t Type = Symbol.dataType;
  bool IsFloat = Type == DriverType::GL_FLOAT || DriverType::isMatrix(Type) ||
                 (Type >= DriverType::GL_FLOAT_VEC2 && Type <= DriverType::GL_FLOAT_VEC4);
  return IsFloat ? InterpolationMode::Smooth : InterpolationMode::Flat;
}

uint32_t getInterpolationMode(const GL_SYMBOL &Symbol) {
  // The order of the checks settles which flag wins: flat before everything, a patch before the
  // rest, centroid before sample. A record without these flags is smooth whatever its type; the
  // type counts in getDefaultInterpolationMode.
  if (Symbol.has(RecordFlag::Flat))
    return InterpolationMode::Flat;
  if (Symbol.has(RecordFlag::PerPatch))
    return InterpolationMode::None;
  bool NoPerspective = Symbol.has(RecordFlag::NoPerspective);
  if (Symbol.has(RecordFlag::Centroid))
    return NoPerspective ? InterpolationMode::NoPerspectiveCentroid
                         : InterpolationMode::SmoothCentroid;
  if (Symbol.has(RecordFlag::PerSample))
    return NoPerspective ? InterpolationMode::NoPerspectiveSample : InterpolationMode::SmoothSample;
  return NoPerspective ? InterpolationMode::NoPerspective : InterpolationMode::Smooth;
}

uint32_t getBaryModeOfInterpolation(uint32_t Mode) {
  // Indexed by InterpolationMode. None, and modes behind the table, get the same value as Smooth.
  static constexpr uint8_t BaryModes[] = {1, 0, 1, 3, 2, 4, 6, 7};
  return Mode < std::size(BaryModes) ? BaryModes[Mode] : 1;
}

uint32_t getMatrixColumnsOfTypeCode(uint32_t Type) {
  return DriverType::isMatrix(Type) ? 2 + (Type - DriverType::GL_FLOAT_MAT2) / 3 : 0;
}

bool typeCodeHasPrecision(const GL_SYMBOL &Symbol) {
  switch (Symbol.dataType) {
  case DriverType::GL_BOOL:
  case DriverType::GL_BOOL_VEC2:
  case DriverType::GL_BOOL_VEC3:
  case DriverType::GL_BOOL_VEC4:
  case DriverType::GL_UNIFORM_BUFFER:
  case DriverType::GL_BUFFER_BLOCK:
  case DriverType::GL_STRUCT:
    return false;
  // Codes that this switch doesn't name count as having one, samplers and images among them.
  default:
    return true;
  }
}

SizeAndAlignment getSymbolTypeSizeAndAlignment(uint32_t Type) {
  using namespace DriverType;
  switch (Type) {
  case GL_FLOAT:
  case GL_INT:
  case GL_BOOL:
  case GL_UNSIGNED_INT:
    return {4, 4};
  case GL_FLOAT_VEC2:
  case GL_BOOL_VEC2:
  case GL_INT_VEC2:
  case GL_UNSIGNED_INT_VEC2:
  case GL_UNSIGNED_INT64:
    return {8, 8};
  case GL_FLOAT_VEC3:
  case GL_BOOL_VEC3:
  case GL_INT_VEC3:
  case GL_UNSIGNED_INT_VEC3:
    // Sizes count no padding, neither behind a vec3 nor between the columns of a matrix: a mat3 is
    // 3 * 3 * 4 = 36 bytes, though its alignment is 16.
    return {12, 16};
  case GL_FLOAT_VEC4:
  case GL_BOOL_VEC4:
  case GL_INT_VEC4:
  case GL_UNSIGNED_INT_VEC4:
    return {16, 16};
  case GL_FLOAT_MAT2:
    return {16, 8};
  case GL_FLOAT_MAT2x3:
    return {24, 16};
  case GL_FLOAT_MAT2x4:
    return {32, 16};
  case GL_FLOAT_MAT3x2:
    return {24, 8};
  case GL_FLOAT_MAT3:
    return {36, 16};
  case GL_FLOAT_MAT3x4:
  case GL_FLOAT_MAT4x3:
    return {48, 16};
  case GL_FLOAT_MAT4x2:
    return {32, 8};
  case GL_FLOAT_MAT4:
    return {64, 16};
  }
  // Samplers, images, blocks and structures have no size here; the caller must keep them away.
  llvm_unreachable("Assert Index:[14] Unrecognized symbol type");
}

std::string makeArrayElementName(StringRef Name, uint32_t Index) {
  // The Twine refers to temporaries of this expression, so it must become a string before the
  // expression ends.
  return (Name + "[" + Twine(Index) + "]").str();
}

} // namespace zcc
