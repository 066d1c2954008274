//===- BuiltinFunctions.cpp - The functions of the language ---------------===//
//
// There are more than a thousand overloads, and a shader calls a handful. So none is
// declared in advance: when a call finds no function, its mangled name is taken apart
// and the prototypes that can be meant are declared.
//
//   clamp.vf4.f1.f1     vec4 clamp(vec4 x, float minVal, float maxVal)
//   texture.s21.vf2     both overloads of texture for a sampler2D
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Builtins/BuiltinFunctions.h"
#include "Foundation/MadeOnce.h"
#include "Frontend/GLSL/Semantics/CodegenOptions.h"
#include "Frontend/GLSL/Semantics/FrontEndState.h"
#include "Frontend/GLSL/Semantics/SymbolTable.h"
#include "Frontend/GLSL/Semantics/TextureShape.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/StringExtras.h"
#include <string_view>

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// The call
//===----------------------------------------------------------------------===//

namespace {

/// What a mangled name tells of a call.
struct CallSummary {
  int32_t Version;
  uint32_t Stage;
  // An argument that readArgument can't read, such as a sampler, leaves Void and 0 here. The last
  // argument's pair also stays so when the call has fewer than two arguments.
  unsigned FirstType = BasicType::Void, FirstSize = 0;
  unsigned LastType = BasicType::Void, LastSize = 0;
};

/// Reads a scalar, vector or matrix: "f1", "vf4", "mf3x2". Anything else has no type.
void readArgument(StringRef Text, unsigned &Type, unsigned &Size) {
  // The prefixes go first: "vf4" becomes "f4" and "mf3x2" becomes "f3x2". What is left must begin
  // with a letter and a digit; the empty text of a call without arguments ends at that test.
  bool IsMatrix = Text.consume_front("m");
  if (!IsMatrix && Text.size() > 2)
    Text.consume_front("v");
  if (Text.size() < 2 || !isDigit(Text[1]))
    return;
  switch (Text[0]) {
  case 'f':
    Type = BasicType::Float;
    break;
  case 'i':
    Type = BasicType::Int;
    break;
  case 'b':
    Type = BasicType::Bool;
    break;
  case 'u':
    Type = BasicType::UInt;
    break;
  default:
    return;
  }
  // The size of a matrix has two digits, columns before rows: "f3x2" gives 3, then 10 * 3 + 2 =
  // 32. Other text behind the first digit makes the type Void again, though Size keeps its digit.
  Size = Text[1] - '0';
  if (IsMatrix && Text.size() == 4)
    Size = 10 * Size + Text[3] - '0';
  else if (Text.size() != 2)
    Type = BasicType::Void; // an array
}

constexpr bool isVectorSize(unsigned Size) { return Size >= 2 && Size <= 4; }
constexpr bool isMatrixShape(unsigned Size) {
  return isVectorSize(Size / 10) && isVectorSize(Size % 10);
}

//===----------------------------------------------------------------------===//
// The tables
//===----------------------------------------------------------------------===//

constexpr uint64_t None = 0;
#define EXTENSION(Index, Name, Implied, Aliases, Stages, Versions)                                 \
  constexpr uint64_t Name = uint64_t(1) << Index;
#include "Frontend/GLSL/Semantics/ExtensionTable.def"
#undef EXTENSION

/// A bit of the masks that force functions to high precision.
struct ForcedBy {
  // The mask to look in. When it is null, Bit itself is the answer: 0 for NoMask, 1 for Always.
  uint32_t HighpFunctionMasks::*Mask;
  int Bit;
};
constexpr ForcedBy NoMask{nullptr, 0}, Always{nullptr, 1};

struct Function {
  const char *Name;
  // From this version on the name is reserved. Before it the extension decides, and rows with
  // InVulkan also count in Vulkan shaders. The same number keeps later functions away from shaders
  // below version 300.
  int32_t FirstVersion;
  uint64_t Extension;
};
constexpr int32_t InExtension = 1000, InVulkan = 1001; ///< behind all versions

struct Prototype {
  const char *Name;
  // Tests the call's types and sizes with the row's condition. The lambda behind it captures
  // nothing, which lets it become a plain function pointer in a constexpr table.
  bool (*Accepts)(const CallSummary &);
  // Types are written in the letters of TypeReader. Parameters look like "Ta x" and are separated
  // by a comma and a space; a leading ">" marks an out parameter, "=" an inout one.
  const char *Result, *Parameters;
  Operator Op;
  ForcedBy Forced;
  uint64_t Extension;
};

/// What an overload does: an operator, or a texture lookup with its shape.
struct Action {
  Operator Op;
  uint32_t Shape = 0;
  constexpr Action(Operator Op) : Op(Op) {}
};
constexpr Action Lookup(uint32_t Shape) {
  Action Result(EOpTexture);
  Result.Shape = Shape;
  return Result;
}

enum Availability { Es3, Es100Vertex, Es100Fragment, SubpassInput, MacroSXD };

struct Overload {
  const char *Name;
  Availability Where;
  uint16_t Kind;
  const char *Result, *Parameters;
  Action Does;
  int8_t ConstantArgument;
  bool IsRelaxable;
  uint64_t Extension;
};

constexpr Function Functions[] = {
#define FUNCTION(Name, FirstVersion, Extension) {#Name, FirstVersion, Extension},
#include "Frontend/GLSL/Builtins/BuiltinFunctions.def"
};

constexpr unsigned Void = BasicType::Void, Float = BasicType::Float, Int = BasicType::Int,
                   Bool = BasicType::Bool, UInt = BasicType::UInt;

constexpr Prototype Prototypes[] = {
#define ForcedBy(Mask, Bit)                                                                        \
  ForcedBy { &HighpFunctionMasks::Mask, Bit }
#define PROTOTYPE(Name, Condition, Result, Parameters, Op, Mask, Extension)                        \
  {#Name,                                                                                          \
   [](const CallSummary &Call) {                                                                   \
     [[maybe_unused]] int32_t Version = Call.Version;                                              \
     [[maybe_unused]] uint32_t Stage = Call.Stage;                                                 \
     [[maybe_unused]] unsigned T1 = Call.FirstType, S1 = Call.FirstSize;                           \
     [[maybe_unused]] unsigned T2 = Call.LastType, S2 = Call.LastSize;                             \
     return bool(Condition);                                                                       \
   },                                                                                              \
   Result,                                                                                         \
   Parameters,                                                                                     \
   Op,                                                                                             \
   Mask,                                                                                           \
   Extension},
#include "Frontend/GLSL/Builtins/BuiltinFunctions.def"
#undef ForcedBy
};

/// The code of a basic type that the table calls by its name.
constexpr uint16_t getKind(std::string_view Name) {
#define BASIC_TYPE(Code, TypeName, ...)                                                            \
  if (Name == TypeName)                                                                            \
    return Code;
#include "Symbols/BasicTypes.def"
#undef BASIC_TYPE
  // The overload rows call this inside std::integral_constant, so the compiler has to evaluate it.
  // Reaching the throw is then a compile error, and a misspelt type can't get into the table.
  throw "the table names a type that isn't there";
}

namespace OverloadTable {
using namespace TextureShape;
constexpr Overload Rows[] = {
#define OVERLOAD(Name, Where, Kind, Result, Parameters, Does, ConstantArgument, Relaxable,         \
                 Extension)                                                                        \
  {#Name,                                                                                          \
   Where,                                                                                          \
   std::integral_constant<uint16_t, getKind(#Kind)>::value,                                        \
   Result,                                                                                         \
   Parameters,                                                                                     \
   Does,                                                                                           \
   ConstantArgument,                                                                               \
   Relaxable,                                                                                      \
   Extension},
#include "Frontend/GLSL/Builtins/BuiltinFunctions.def"
};
} // namespace OverloadTable

constexpr bool hasFunction(Operator Op) {
  for (const Prototype &Row : Prototypes)
    if (Row.Op == Op)
      return true;
  for (const Overload &Row : OverloadTable::Rows)
    if (Row.Does.Op == Op)
      return true;
  return false;
}
#define OPERATOR(...)
#define FUNCTION_OPERATOR(Code, Name, ...)                                                         \
  static_assert(hasFunction(Name), "no function of BuiltinFunctions.def becomes " #Name);
#include "Frontend/Builder/Operators.def"

/// The rows of a sorted table with this name.
template <typename T, size_t N> ArrayRef<T> findRows(const T (&Table)[N], StringRef Name) {
  // The check runs once for each table, at its first lookup. The binary search relies on the
  // order, and so does the scan for the end, which needs the rows of one name side by side.
  static const bool IsSorted = is_sorted(
      Table, [](const T &A, const T &B) { return StringRef(A.Name) < StringRef(B.Name); });
  assert(IsSorted && "the rows of BuiltinFunctions.def stand in the order of their names");
  const T *Begin = std::lower_bound(std::begin(Table), std::end(Table), Name,
                                    [](const T &Row, StringRef X) { return Row.Name < X; });
  const T *End = Begin;
  while (End != std::end(Table) && End->Name == Name)
    ++End;
  return {Begin, End};
}

//===----------------------------------------------------------------------===//
// Declarations
//===----------------------------------------------------------------------===//

/// Makes the types that the tables write as a letter and a size.
class TypeReader {
public:
  // Call is kept by reference and must outlive the reader. Kind matters only to the letter 'k';
  // prototypes pass Void.
  TypeReader(const CallSummary &Call, unsigned Kind) : Call(Call), Kind(Kind) {}

  // The first character is the type, the second the size: for clamp.vf4.f1.f1, "Ta" is a vec4 and
  // "Tb" a float. Matrices have a reader of their own, because their shape comes from the call.
  GlslType read(StringRef Text, unsigned Qualifier) const {
    if (Text[0] == 'm')
      return readMatrix(Text[1], Qualifier);
    GlslType Type(readBasicType(Text[0]), Qualifier, readSize(Text[1]));
    // A single digit is read, at index 3: "i2[4]" makes an array of four ivec2.
    if (Text.size() > 2) { // "i2[4]"
      Type.array = true;
      Type.arraySize = Text[3] - '0';
    }
    return Type;
  }

private:
  unsigned readBasicType(char Letter) const {
    switch (Letter) {
    case 'T':
      return Call.FirstType;
    case 'f':
      return Float;
    case 'i':
      return Int;
    case 'u':
      return UInt;
    case 'b':
      return Bool;
    case 'y':
      return BasicType::YuvCscStandard;
    case 'k':
      return Kind;
    default:
      return Void;
    }
  }

  int readSize(char Letter) const {
    return Letter == 'a' ? Call.FirstSize : Letter == 'b' ? Call.LastSize : Letter - '0';
  }

  GlslType readMatrix(char Letter, unsigned Qualifier) const {
    // A first argument mf3x2 has size 32, which is 3 columns and 2 rows; 't' swaps them to 2 and
    // 3. 'o' takes two vectors instead: a vec3 and then a vec2 give 2 columns and 3 rows.
    unsigned Columns = Call.FirstSize / 10, Rows = Call.FirstSize % 10;
    if (Letter == 't')
      std::swap(Columns, Rows);
    if (Letter == 'o') {
      Columns = Call.LastSize;
      Rows = Call.FirstSize;
    }
    return GlslType(Float, Qualifier, Columns, true, Rows);
  }

  const CallSummary &Call;
  unsigned Kind;
};

FunctionSymbol *makeFunction(const char *Name, Operator Op, StringRef Result, StringRef Parameters,
                             const TypeReader &Types) {
  auto *Function = new FunctionSymbol(Name, Types.read(Result, EvqTemporary), Op);
  // An empty text means no parameters. Otherwise each round takes what stands before the next ", "
  // and strips the mark of direction before it splits type and name, because TypeReader expects
  // the type's letter first.
  while (!Parameters.empty()) {
    StringRef Text;
    std::tie(Text, Parameters) = Parameters.split(", ");
    unsigned Qualifier = Text.consume_front(">")   ? EvqOut
                         : Text.consume_front("=") ? EvqInOut
                                                   : EvqIn;
    auto [Type, ParameterName] = Text.split(' ');
    Function->addParameter({ParameterName, new GlslType(Types.read(Type, Qualifier))});
  }
  return Function;
}

bool isForced(const ForcedBy &Forced, const HighpFunctionMasks *Masks) {
  if (!Forced.Mask)
    return Forced.Bit;
  // Without masks from the driver a row that names one isn't forced. Otherwise its bit is shifted
  // down: a mask of 8 with Bit 3 gives 1.
  return Masks && Masks->*Forced.Mask >> Forced.Bit & 1;
}

// Judges version, stage and Vulkan. A row's extension mask isn't looked at here but goes with the
// symbol; only MacroSXD asks the front end whether its extension is on.
bool isAvailable(Availability Where, const SymbolTable &Table) {
  switch (Where) {
  case Es3:
    return Table.esThree;
  case Es100Vertex:
    return !Table.esThree && Table.stage == GlslVertex;
  case Es100Fragment:
    return !Table.esThree && Table.stage == GlslFragment;
  case SubpassInput:
    return Table.vulkanGlsl && Table.stage == GlslFragment;
  case MacroSXD:
    return Table.esThree && getFrontEndState().extensionSupport[GL_TESSALY_MacroSXD_ext];
  }
  llvm_unreachable("a function that is available nowhere");
}

} // namespace

const DenseMap<uint32_t, BuiltinOperator> &getBuiltinOperators() {
  return zgpu::madeOnce([] {
    DenseMap<uint32_t, BuiltinOperator> Result;
    for (const Prototype &Row : Prototypes) {
      // Rows with the same operator share one entry, and the mask and bit of the last row stay. So
      // these rows have to agree on them.
      BuiltinOperator &Op = Result[Row.Op];
      Op.Mask = Row.Forced.Mask;
      Op.Bit = Row.Forced.Bit;
      SmallVector<StringRef, 6> Parameters;
      StringRef(Row.Parameters).split(Parameters, ", ");
      // The old count is tested, so only the first ">" sets FirstOut. A row with outputs at 1 and
      // 2 leaves FirstOut 1 and NumOut 2, and writes() takes them as one unbroken run.
      for (unsigned I = 0; I != Parameters.size(); ++I)
        if (Parameters[I].startswith(">") && !Op.NumOut++)
          Op.FirstOut = I;
    }
    return Result;
  });
}

bool isReservedFunction(const SymbolTable &Table, StringRef Name, uint64_t Extensions) {
  ArrayRef<Function> Known = findRows(Functions, Name);
  if (Known.empty())
    return false;
  // The first row of a name decides. If it says 310, a shader of version 300 may define the name
  // itself unless an extension of that row is on.
  const Function &F = Known.front();
  return Table.version >= F.FirstVersion || F.Extension & Extensions ||
         (F.FirstVersion == InVulkan && Table.vulkanGlsl);
}

bool lookupBuiltinFunction(SymbolTable &Table, StringRef Name) {
  // A name without a dot isn't a call and is turned down. A call without arguments needs the dot
  // too, as in "barrier.".
  auto [PlainName, Arguments] = Name.split('.');
  if (PlainName.size() == Name.size())
    return false;

  ArrayRef<Function> Known = findRows(Functions, PlainName);
  ArrayRef<Prototype> Candidates = findRows(Prototypes, PlainName);
  ArrayRef<Overload> Family = findRows(OverloadTable::Rows, PlainName);
  // Names that neither table has are turned down. A shader below version 300 also gets no function
  // whose row in Functions starts later than 100, and that covers the rows with InExtension and
  // InVulkan.
  if ((Candidates.empty() && Family.empty()) ||
      (!Table.esThree && !Known.empty() && Known.front().FirstVersion > 100))
    return false;

  StringRef FirstArgument = Arguments.split('.').first;
  CallSummary Call{Table.version, Table.stage};
  readArgument(FirstArgument, Call.FirstType, Call.FirstSize);
  // Only the first and last arguments are read: for clamp.vf4.f1.f1 they are a vec4 and a float.
  // With a single argument both texts are equally long and the last type stays Void.
  if (Arguments.size() != FirstArgument.size())
    readArgument(Arguments.rsplit('.').second, Call.LastType, Call.LastSize);

  for (const Prototype &Row : Candidates) {
    if (!Row.Accepts(Call))
      continue;
    FunctionSymbol *Function =
        makeFunction(Row.Name, Row.Op, Row.Result, Row.Parameters, TypeReader(Call, Void));
    Function->extensionMask = Row.Extension;
    if (isForced(Row.Forced, Table.highpMasks)) {
      Function->returnType.setPrecision(EvpqHigh);
      for (FunctionParameter &Parameter : Function->parameters)
        Parameter.setPrecision(EvpqHigh);
    }
    Table.insert(0, Function);
  }

  // Of a family only the overloads for the sampler or image that the call has.
  for (const Overload &Row : Family) {
    // The mangled form of the row's type must be the whole first argument. For texture.s21.vf2 the
    // rows whose kind mangles to "s21" are declared, whatever the other arguments are.
    if (!isAvailable(Row.Where, Table) ||
        toStringRef(GlslType(Row.Kind, EvqIn).mangledForm()) != FirstArgument)
      continue;
    FunctionSymbol *Function =
        makeFunction(Row.Name, Row.Does.Op, Row.Result, Row.Parameters, TypeReader(Call, Row.Kind));
    Function->extensionMask = Row.Extension;
    Function->textureShape = Row.Does.Shape;
    Function->constantArgIndex = Row.ConstantArgument;
    Function->constantArgRelaxable = Row.IsRelaxable;
    Table.insert(0, Function);
  }
  // True even when no row was declared, since the name is one that the shader may call.
  return true;
}

} // namespace zcc
