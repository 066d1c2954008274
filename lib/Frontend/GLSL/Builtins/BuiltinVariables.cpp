//===- BuiltinVariables.cpp - The variables of the language ---------------===//
//
// A variable is declared when a shader first names it. Those that each vertex has
// (gl_Position and its kin) depend on redeclarations; from version 300 on they are the
// symbol table's business.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Builtins/BuiltinVariables.h"
#include "Frontend/Builder/BuiltInQualifiers.h"
#include "Frontend/GLSL/Semantics/FrontEndState.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"

using namespace llvm;

namespace zcc {

namespace {

enum Where : uint8_t {
  Es3,
  Es3Vertex,
  Es3Fragment,
  Es3Geometry,
  Es3TessControl,
  Es3TessEvaluation,
  Es3Compute,
  Es100Vertex,
  Es100Fragment,
  AnyFragment,
  VulkanVertex
};

/// Sizes of arrays that aren't numbers.
enum ArraySize : int8_t { NoArray = -1, DrawBuffers = -2, DualSourceDrawBuffers = -3 };

/// The precision codes, and two that the compile decides.
enum PrecisionRule : uint8_t { None, Low, Medium, High, Set, Inputs };

constexpr unsigned Float = BasicType::Float, Int = BasicType::Int, Bool = BasicType::Bool,
                   UInt = BasicType::UInt, YuvCscStandard = BasicType::YuvCscStandard;

#define EXTENSION(Index, Name, Implied, Aliases, Stages, Versions)                                 \
  constexpr uint64_t Name = uint64_t(1) << Index;
#include "Frontend/GLSL/Semantics/ExtensionTable.def"
#undef EXTENSION

struct Variable {
  const char *Name;
  zcc::Where Where;
  uint8_t Type, Size;
  int8_t ArraySize;
  uint8_t Qualifier;
  PrecisionRule Precision;
  uint64_t Extension;
  int8_t Location, Index;
};

constexpr Variable Variables[] = {
#define VARIABLE(Name, Where, Type, Size, ArraySize, Qualifier, Precision, Extension, Location,    \
                 Index)                                                                            \
  {#Name, Where, Type, Size, ArraySize, Qualifier, Precision, Extension, Location, Index},
#include "Frontend/GLSL/Builtins/BuiltinVariables.def"
};

bool isAvailable(Where Where, const SymbolTable &Table) {
  switch (Where) {
  case Es3:
    return Table.esThree;
  case Es3Vertex:
    return Table.esThree && Table.stage == GlslVertex;
  case Es3Fragment:
    return Table.esThree && Table.stage == GlslFragment;
  case Es3Geometry:
    return Table.esThree && Table.stage == GlslGeometry;
  case Es3TessControl:
    return Table.esThree && Table.stage == GlslTessControl;
  case Es3TessEvaluation:
    return Table.esThree && Table.stage == GlslTessEvaluation;
  case Es3Compute:
    return Table.esThree && Table.stage == GlslCompute;
  case Es100Vertex:
    return !Table.esThree && Table.stage == GlslVertex;
  case Es100Fragment:
    return !Table.esThree && Table.stage == GlslFragment;
  case AnyFragment:
    return Table.stage == GlslFragment;
  case VulkanVertex:
    return Table.esThree && Table.vulkanGlsl && Table.stage == GlslVertex;
  }
  llvm_unreachable("a variable that is available nowhere");
}

/// The limits that vertex and fragment shaders can use in constant expressions.
bool declareValuedLimit(SymbolTable &Table, StringRef Name) {
  static constexpr const char *Names[NumValuedLimits] = {"gl_MaxVertexAttribs",
                                                         "gl_MaxVertexUniformVectors",
                                                         "gl_MaxVaryingVectors",
                                                         "gl_MaxVertexTextureImageUnits",
                                                         "gl_MaxCombinedTextureImageUnits",
                                                         "gl_MaxTextureImageUnits",
                                                         "gl_MaxFragmentUniformVectors",
                                                         "gl_MaxDrawBuffers",
                                                         "gl_MaxDualSourceDrawBuffersEXT"};
  if (Table.stage != GlslVertex && Table.stage != GlslFragment)
    return false;
  for (unsigned I = 0; I < NumValuedLimits; ++I) {
    if (Name != Names[I])
      continue;
    uint16_t Precision = Table.precisions.constants;
    auto *Limit =
        new VariableSymbol(Names[I], GlslType(Int, EvqConst, 1, false, 1, false, false, Precision));
    ConstantUnion *cstUnion = Limit->getConstStorage();
    assert(cstUnion && "cstUnion is NULL");
    *cstUnion = ConstantUnion::getInt(
        std::max(getFrontEndState().limits[I], getLeastLimit(ValuedLimit(I))));
    return Table.insert(0, Limit);
  }
  return false;
}

uint32_t getArraySize(int8_t Size) {
  if (Size >= 0)
    return Size;
  ValuedLimit Limit = Size == DrawBuffers ? MaxDrawBuffers : MaxDualSourceDrawBuffers;
  return std::max(getFrontEndState().limits[Limit], getLeastLimit(Limit));
}

VariableSymbol *makeVariable(const Variable &Row, const SymbolTable &Table) {
  uint16_t Precision = Row.Precision == Set      ? Table.precisions.variables
                       : Row.Precision == Inputs ? Table.precisions.inputs
                                                 : Row.Precision;
  GlslType Type(Row.Type, Row.Qualifier, Row.Size, false, 1, Row.ArraySize != NoArray, false,
                Precision);
  if (Type.array)
    Type.arraySize = getArraySize(Row.ArraySize);
  Type.location = Row.Location;
  Type.index = Row.Index;
  auto *Symbol = new VariableSymbol(Row.Name, Type);
  Symbol->extensionMask = Row.Extension;
  Symbol->isInout = Row.Qualifier == EvqLastFragColor;
  return Symbol;
}

/// A uniform, and its type.
bool declareDepthRange(SymbolTable &Table, StringRef Name) {
  if (Name != "gl_DepthRange" && Name != "gl_DepthRangeParameters")
    return false;
  auto *memory = new TypeList();
  assert(memory && "could not allocate type list");
  for (const char *MemberName : {"near", "far", "diff"}) {
    auto *Member = new GlslType(Float, EvqUniform);
    Member->setFieldName(MemberName);
    Member->precision = EvpqHigh;
    memory->push_back({Member, 0});
  }
  GlslType Type(memory, "gl_DepthRangeParameters", false, EvpqHigh);
  Type.qualifier = EvqUniform;

  auto *TypeName = new VariableSymbol("gl_DepthRangeParameters", Type);
  TypeName->isTypeName = true;
  Table.insert(0, TypeName);
  auto *DepthRange = new VariableSymbol("gl_DepthRange", Type);
  DepthRange->storageKind = StorageUniform;
  return Table.insert(0, DepthRange);
}

} // namespace

bool declareBuiltinVariable(SymbolTable &Table, StringRef Name) {
  if (!Name.startswith("gl_") && !Name.startswith("itu_"))
    return false;
  if (declareDepthRange(Table, Name))
    return true;
  if (declareValuedLimit(Table, Name))
    return true;
  const Variable *Row =
      std::lower_bound(std::begin(Variables), std::end(Variables), Name,
                       [](const Variable &Row, StringRef N) { return Row.Name < N; });
  for (; Row != std::end(Variables) && Row->Name == Name; ++Row)
    if (isAvailable(Row->Where, Table))
      return Table.insert(0, makeVariable(*Row, Table));
  return false;
}

//===----------------------------------------------------------------------===//
// The preamble
//===----------------------------------------------------------------------===//

const char *getPreambleText(bool IsVulkan, int32_t Version) {
  uint32_t Class = getVersionClass(Version);
  if (!Class)
    return "";
  std::string &Text = getFrontEndState().preambles[Log2_32(Class)];
  if (IsVulkan)
    Text += "#define VULKAN 100\n";
  return Text.c_str();
}

} // namespace zcc
