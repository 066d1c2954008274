//===- SymbolTable.h - The names that a GLSL shader can see ---------------===//
//
// A stack of levels: built-ins at the bottom, then the shader's globals, then a
// level for each scope that is open. Variables are found by their name, functions by
// their mangled name, so each overload is an entry of its own:
//
//   vec4 f(vec3 a, int b)     "f.vf3.i1"
//
// Built-in functions and variables are declared when a shader first looks for them.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_SYMBOLTABLE_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_SYMBOLTABLE_H

#include "Frontend/GLSL/Semantics/Tree.h"
#include "llvm/ADT/CachedHashString.h"
#include <map>
#include <unordered_map>

namespace zcc {

class FunctionSymbol;
class VariableSymbol;
struct HighpFunctionMasks;

/// Stages as the GLSL front end numbers them.
enum GlslStage : uint32_t {
  GlslVertex,
  GlslFragment,
  GlslGeometry,
  GlslTessControl,
  GlslTessEvaluation,
  GlslCompute
};

class SymbolBase : public PoolObject {
public:
  /// What the symbol is found by: a function's mangled name.
  virtual llvm::StringRef getName() const { return name; }
  virtual bool isFunction() const { return false; }
  virtual bool isVariable() const { return false; }
  virtual SymbolBase *clone() const = 0;
  virtual void dump(InfoSink &Sink) const = 0;

  VariableSymbol *getAsVariable();
  FunctionSymbol *getAsFunction();

  llvm::StringRef name; ///< constant text, or text in the pool
  uint32_t uniqueId = 0;
  /// Rows of the extension table of which one must be enabled before a shader uses the symbol.
  uint64_t extensionMask = 0;

protected:
  explicit SymbolBase(llvm::StringRef Name) : name(Name) {}
  ~SymbolBase() = default;
};

/// A variable, or the name of a type.
class VariableSymbol final : public SymbolBase {
public:
  VariableSymbol(llvm::StringRef Name, const GlslType &Type) : SymbolBase(Name), type(Type) {}

  bool isVariable() const override { return true; }
  /// Only for variables that no reference is linked to.
  VariableSymbol *clone() const override;
  void dump(InfoSink &Sink) const override;

  /// The value of a constant, a cell for each component. Made when it is first asked for.
  ConstantUnion *getConstStorage();

  GlslType type;
  /// The name of a structure or block, not of a variable.
  bool isTypeName = false;
  ConstantUnion *constArray = nullptr;
  /// The references to an array whose size is still open, linked by GlslType::nextReference.
  GlslType *arrayInformationType = nullptr;
  StorageKind storageKind = StorageNone;
  /// An output of a fragment shader that can be read.
  bool isInout = false;
  /// Stands for all functions of that name, so that no variable takes it.
  bool functionNameMarker = false;
  /// Stands in for a variable that the shader has not declared, or not as it should.
  bool isSubstitute = false;
};

struct FunctionParameter {
  llvm::StringRef name; ///< empty when the parameter has none
  const GlslType *type; ///< arguments and parameters can share it

  void setPrecision(unsigned Precision) {
    auto *Own = new GlslType(*type);
    Own->precision = Precision;
    type = Own;
  }
};

class FunctionSymbol final : public SymbolBase {
public:
  FunctionSymbol(llvm::StringRef Name, const GlslType &ReturnType, Operator Op = EOpNull);

  llvm::StringRef getName() const override { return getMangledName(); }
  llvm::StringRef getMangledName() const { return toStringRef(mangledName); }
  bool isFunction() const override { return true; }
  FunctionSymbol *clone() const override { return new FunctionSymbol(*this); }
  void dump(InfoSink &Sink) const override;

  /// Appends the parameter, and its type to the mangled name.
  void addParameter(const FunctionParameter &Parameter);

  PoolVector<FunctionParameter> parameters;
  GlslType returnType;
  TString mangledName;
  /// What a call of a built-in function or constructor does. EOpNull for functions of the shader.
  Operator op;
  /// The shader has its body.
  bool defined = false;
  /// The shader has declared it without a body.
  bool prototypeDeclared = false;
  /// Its declaration is wrong, and nobody compares it with others any more.
  bool isSubstitute = false;
  uint32_t firstCall = 0;    ///< where the shader calls it
  uint32_t textureShape = 0; ///< of a texture function
  /// The argument that must be constant, or -1.
  int32_t constantArgIndex = -1;
  /// That argument may vary where GL_EXT_gpu_shader5 is enabled.
  bool constantArgRelaxable = false;
};

inline VariableSymbol *SymbolBase::getAsVariable() {
  return isVariable() ? static_cast<VariableSymbol *>(this) : nullptr;
}
inline FunctionSymbol *SymbolBase::getAsFunction() {
  return isFunction() ? static_cast<FunctionSymbol *>(this) : nullptr;
}

class SymbolLevel : public PoolObject {
public:
  /// Name comes with its hash, which serves for all levels.
  SymbolBase *find(llvm::CachedHashStringRef Name) const;
  /// False when the level has that name: the symbol that is there stays, unless it is a substitute.
  bool insert(SymbolBase *Symbol);

  /// Functions by their mangled names, so that those of one name stand together.
  using FunctionMap = std::map<llvm::StringRef, FunctionSymbol *, std::less<llvm::StringRef>,
                               InPool<std::pair<const llvm::StringRef, FunctionSymbol *>>>;
  const FunctionMap &getFunctions() const { return Functions; }

private:
  struct GetHash {
    size_t operator()(llvm::CachedHashStringRef Name) const noexcept { return Name.hash(); }
  };
  struct AreEqual {
    bool operator()(llvm::CachedHashStringRef A, llvm::CachedHashStringRef B) const {
      return A.hash() == B.hash() && A.val() == B.val();
    }
  };
  std::unordered_map<llvm::CachedHashStringRef, SymbolBase *, GetHash, AreEqual,
                     InPool<std::pair<const llvm::CachedHashStringRef, SymbolBase *>>>
      Symbols;
  FunctionMap Functions;
};

class SymbolTable {
public:
  /// An empty table: the driver pushes the level of the built-ins, then that of the globals.
  SymbolTable(int32_t Version, bool VulkanGlsl)
      : version(Version), esThree(Version >= 300), vulkanGlsl(VulkanGlsl) {}

  void push() { levels.push_back(new SymbolLevel()); }
  void popLevel();
  unsigned currentLevel() const { return levels.size() - 1; }
  bool atGlobalLevel() const { return levels.size() <= 2; }
  /// While only built-ins are declared.
  bool atBuiltInLevel() const { return levels.size() <= 1; }
  SymbolLevel &getLevel(unsigned Level) { return *levels[Level]; }

  /// Enters a symbol in the innermost level and gives it the next id. False when the level has that
  /// name already.
  bool insert(SymbolBase *Symbol) { return insert(currentLevel(), Symbol); }
  bool insert(unsigned Level, SymbolBase *Symbol);

  /// Searches from the innermost level outwards, then among the built-ins that aren't declared yet.
  /// BuiltIn: it was found among the built-ins; SameScope: in the innermost level.
  SymbolBase *find(llvm::StringRef Name, bool *BuiltIn = nullptr, bool *SameScope = nullptr);

  /// The function that a call means: one with these parameters, or else the best of those that take
  /// the arguments after a conversion. Null when there is none, or when two fit equally well.
  FunctionSymbol *findOverload(const FunctionSymbol &Call, bool &BuiltIn);

  /// Declares gl_PerVertex, gl_in, gl_out and the members without a name, as far as the stage has
  /// them and nobody declared them.
  struct PerVertexMembers {
    bool pointSize = false, clip = false, cull = false;
    uint32_t clipSize = 0, cullSize = 0;
    /// gl_PointSize is a variable outside the block.
    bool pointSizeMemberUnnamed = true;
    /// gl_in and gl_out have gl_PointSize.
    bool pointSizeInArrays = false;
  };
  void declarePerVertexInterface(uint32_t Stage, uint32_t InSize, uint32_t OutSize,
                                 const PerVertexMembers &Members);
  void declarePerVertexBlock(TypeList *Fields, const PerVertexMembers &Members);
  VariableSymbol *declarePerVertexArray(llvm::StringRef Name, unsigned Qualifier, uint32_t Size,
                                        TypeList *Fields, const PerVertexMembers &Members);
  void declarePerVertexMembers(const PerVertexMembers &Members);
  /// The symbol of the block, not entered anywhere.
  VariableSymbol *makePerVertexBlockSymbol(TypeList *Fields, const PerVertexMembers &Members);

  /// Precision codes of built-in variables.
  struct BuiltinPrecisions {
    uint16_t variables = EvpqHigh, inputs = EvpqHigh, constants = EvpqHigh;
  };
  BuiltinPrecisions precisions;

  uint32_t idCounter = 0;
  /// Null when no function is forced to high precision.
  const HighpFunctionMasks *highpMasks = nullptr;
  uint32_t stage = GlslVertex;
  const int32_t version;
  const bool esThree;
  const bool vulkanGlsl;
  /// The output block that the shader has redeclared, or null.
  VariableSymbol *perVertexOutputBlock = nullptr;

private:
  struct FoundSymbol {
    SymbolBase *Symbol = nullptr;
    llvm::StringRef Name;
    unsigned Level = 0;
  };
  FoundSymbol search(llvm::StringRef Name);

  PoolVector<SymbolLevel *> levels;
  /// The scanner and the parser ask for the same name one after the other.
  FoundSymbol Recent;
};

/// Whether Name belongs to the interface that each vertex has in the stage.
bool isPerVertexName(uint32_t Stage, llvm::StringRef Name);

/// The functions of a level that a call can mean when arguments are converted.
void collectOverloadCandidates(PoolVector<FunctionSymbol *> &Candidates, const SymbolLevel &Level,
                               const FunctionSymbol &Call);

} // namespace zcc

#endif
