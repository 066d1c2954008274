//===- BuiltinVariables.cpp - The variables of the language ---------------===//
//
// A variable is declared when a shader first names it. Those that each vertex has
// (gl_Position and its kin) depend on redeclarations; from version 300 on they are the
// symbol table's business.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Builtins/BuiltinVariables.h"
#include "Frontend/GLSL/Semantics/FrontEndState.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Symbols/BuiltInVariables.h"

using namespace llvm;

namespace zcc {

namespace {

/// Versions and stages, a bit each.
enum Where : uint16_t {
  // Each stage has a bit of its own, by its number: in the low byte for versions from 300 on, in
  // the next byte for ES 100. A row can be open to several at once, as AnyFragment is.
  Es3Vertex = 1 << GlslVertex,
  Es3TessControl = 1 << GlslTessControl,
  Es3TessEvaluation = 1 << GlslTessEvaluation,
  Es3Geometry = 1 << GlslGeometry,
  Es3Fragment = 1 << GlslFragment,
  Es3Compute = 1 << GlslCompute,
  Es3 = 0xFF,
  Es100Vertex = Es3Vertex << 8,
  Es100Fragment = Es3Fragment << 8,
  AnyFragment = Es3Fragment | Es100Fragment,
  // This bit isn't a stage's. isAvailable adds it to Es3Vertex for Vulkan shaders, so a row with
  // this bit alone stays hidden from the other vertex shaders of version 300 and later.
  VulkanVertex = 1 << 15
};

/// Sizes of arrays that aren't numbers; 0 is an open one. Some are limits of the driver.
enum ArraySize : int8_t { NoArray = -1, DrawBuffers = -2, DualSourceDrawBuffers = -3 };

/// The precision codes, and two that the compile decides: for built-in variables, and for inputs.
enum PrecisionRule : uint8_t { None, Low, Medium, High, Set, Inputs };

constexpr unsigned Float = BasicType::Float, Int = BasicType::Int, Bool = BasicType::Bool,
                   UInt = BasicType::UInt, YuvCscStandard = BasicType::YuvCscStandard;

#define EXTENSION(Index, Name, Implied, Aliases, Stages, Versions)                                 \
  constexpr uint64_t Name = uint64_t(1) << Index;
#include "Frontend/GLSL/Semantics/ExtensionTable.def"
#undef EXTENSION
/// The language has it without an extension.
constexpr uint64_t Core = 0;

struct Declaration {
  const char *Name = nullptr;
  uint16_t Where = 0;
  uint8_t Type = 0, Size = 0;
  int8_t ArraySize = NoArray;
  PrecisionRule Precision = None;
  uint64_t Extension = Core;
};

struct Variable {
  uint16_t Qualifier;
  Declaration Declarations[2]; ///< those that differ in more than the stage
};

// Two sources fill one table: built-in variables with up to two declarations each, and constants
// with one. A slot left over keeps its null name.
constexpr Variable Variables[] = {
#define BUILT_IN(Number, Name, Place, Width, Semantic, Index, Languages) {Number, {Languages}},
#define GLSL(Name, Where, Type, Size, ArraySize, Precision, Extension)                             \
  {#Name, Where, Type, Size, ArraySize, Precision, Extension},
#include "Symbols/BuiltInVariables.def"
#define CONSTANT(Name, Where, Type, Size, Qualifier, Precision, Extension)                         \
  {Qualifier, {{#Name, Where, Type, Size, NoArray, Precision, Extension}}},
#include "Frontend/GLSL/Builtins/BuiltinConstants.def"
};

bool isAvailable(uint16_t Where, const SymbolTable &Table) {
  // A single bit for this compile. A stage with the number 4 gives 1 << 4 = 16 from version 300 on
  // and 16 << 8 = 4096 for ES 100.
  unsigned Here = 1u << Table.stage << (Table.esThree ? 0 : 8);
  if (Table.vulkanGlsl && Here == Es3Vertex)
    Here |= VulkanVertex;
  return Where & Here;
}

/// The limits that vertex and fragment shaders can use in constant expressions.
bool declareValuedLimit(SymbolTable &Table, StringRef Name) {
  // The order must be that of ValuedLimit, because the index of a name also picks the driver's
  // limit and the least value.
  static constexpr const char *Names[NumValuedLimits] = {"gl_MaxVertexAttribs",
                                                         "gl_MaxVertexUniformVectors",
                                                         "gl_MaxVaryingVectors",
                                                         "gl_MaxVertexTextureImageUnits",
                                                         "gl_MaxCombinedTextureImageUnits",
                                                         "gl_MaxTextureImageUnits",
                                                         "gl_MaxFragmentUniformVectors",
                                                         "gl_MaxDrawBuffers",
                                                         "gl_MaxDualSourceDrawBuffersEXT"};
  // For other stages declareBuiltinVariable goes on to the rows of Variables.
  if (Table.stage != GlslVertex && Table.stage != GlslFragment)
    return false;
  for (unsigned I = 0; I < NumValuedLimits; ++I) {
    if (Name != Names[I])
      continue;
    uint16_t Precision = Table.precisions.constants;
    auto *Limit =
        new VariableSymbol(Names[I], GlslType(Int, EvqConst, 1, false, 1, false, false, Precision));
    // The symbol carries its value, the larger of the driver's limit and the least one: a limit of
    // 0 with a least of 8 becomes 8.
    ConstantUnion *cstUnion = Limit->getConstStorage();
    assert(cstUnion && "cstUnion is NULL");
    *cstUnion = ConstantUnion::getInt(
        std::max(getFrontEndState().limits[I], getLeastLimit(ValuedLimit(I))));
    return Table.insert(0, Limit);
  }
  return false;
}

// Zero and above are the size itself; negative codes stand for driver limits. NoArray must not
// come here, as it would be taken for the dual-source limit, so makeVariable asks only when the
// type is an array.
uint32_t getArraySize(int8_t Size) {
  if (Size >= 0)
    return Size;
  ValuedLimit Limit = Size == DrawBuffers ? MaxDrawBuffers : MaxDualSourceDrawBuffers;
  return std::max(getFrontEndState().limits[Limit], getLeastLimit(Limit));
}

VariableSymbol *makeVariable(unsigned Qualifier, const Declaration &Row, const SymbolTable &Table) {
  // Set and Inputs are replaced by the precisions of this compile. The other rules are used as
  // codes directly, so their order in PrecisionRule must match the precision codes.
  uint16_t Precision = Row.Precision == Set      ? Table.precisions.variables
                       : Row.Precision == Inputs ? Table.precisions.inputs
                                                 : Row.Precision;
  // It follows the rules of varyings until it gets its symbol.
  GlslType Type(Row.Type, Qualifier == EvqPointCoord ? unsigned(EvqVaryingIn) : Qualifier, Row.Size,
                false, 1, Row.ArraySize != NoArray, false, Precision);
  if (Type.array)
    Type.arraySize = getArraySize(Row.ArraySize);
  const BuiltInVariable *Meaning = findBuiltInVariable(Qualifier);
  bool IsSecond = Meaning && Meaning->Place == BuiltInPlace::SecondColor;
  // Both colours have location 0 and differ in their index: 0 for Color, 1 for SecondColor.
  if (IsSecond || (Meaning && Meaning->Place == BuiltInPlace::Color)) {
    Type.location = 0;
    Type.index = IsSecond;
  }
  auto *Symbol = new VariableSymbol(Row.Name, Type);
  Symbol->extensionMask = Row.Extension;
  Symbol->isInout = Qualifier == EvqLastFragColor;
  return Symbol;
}

/// A uniform, and its type.
bool declareDepthRange(SymbolTable &Table, StringRef Name) {
  if (Name != "gl_DepthRange" && Name != "gl_DepthRangeParameters")
    return false;
  // Whichever of the two names is asked for, both are declared: the struct as a type name, then
  // the uniform of that type. The result is that of the uniform's insert.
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
  // Other names can't match, and this test spares them the walk over the table.
  if (!Name.startswith("gl_") && !Name.startswith("itu_"))
    return false;
  if (declareDepthRange(Table, Name))
    return true;
  if (declareValuedLimit(Table, Name))
    return true;
  // The first declaration that has the name and is open to this version and stage wins, so one
  // name can stand in several rows with different qualifiers. Empty second slots are skipped by
  // their null name.
  for (const Variable &Row : Variables)
    for (const Declaration &D : Row.Declarations)
      if (D.Name && Name == D.Name && isAvailable(D.Where, Table))
        return Table.insert(0, makeVariable(Row.Qualifier, D, Table));
  return false;
}

//===----------------------------------------------------------------------===//
// The preamble
//===----------------------------------------------------------------------===//

const char *getPreambleText(bool IsVulkan, int32_t Version) {
  // A version without a class has no preamble.
  uint32_t Class = getVersionClass(Version);
  if (!Class)
    return "";
  // The logarithm turns the class into an index: 4 picks preamble 2. The returned pointer leads
  // into this stored string, so it holds only until the string is next changed.
  std::string &Text = getFrontEndState().preambles[Log2_32(Class)];
  if (IsVulkan)
    Text += "#define VULKAN 100\n";
  return Text.c_str();
}

} // namespace zcc
