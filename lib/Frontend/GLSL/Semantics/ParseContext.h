//===- ParseContext.h - The state of one GLSL compile ---------------------===//
//
// The preprocessor, the grammar's actions and all semantic checks share it. Actions
// call the methods below for each construct they meet. The methods report what is
// wrong with error() and let the parser go on:
//
//   - a check (reject..., require..., check...) returns true when it has reported;
//   - a method that builds or declares something returns null, or a node that stands
//     in for the wrong one.
//
// The files are named after what they check: Declarations.cpp, Calls.cpp and so on.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_PARSECONTEXT_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_PARSECONTEXT_H

#include "Frontend/Builder/StageLayouts.h"
#include "Frontend/GLSL/Semantics/CodegenOptions.h"
#include "Frontend/GLSL/Semantics/ExtensionTable.h"
#include "Frontend/GLSL/Semantics/ParsedType.h"
#include "Frontend/GLSL/Semantics/SymbolTable.h"
#include "Frontend/GLSL/Semantics/TreeBuilder.h"
#include "Request/ElementLists.h"
#include "Request/InfoSink.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/Twine.h"

namespace zcc {

class CompilerContext;
class GlslGrammar;
struct CppStruct;

/// "0:12: "; the line is a question mark when it is 0.
std::string getLocationText(uint32_t Location);
/// A line of the log that belongs to a place in the shader. It isn't counted as an error.
void messageAt(InfoSink &Sink, int32_t Severity, const llvm::Twine &Text, uint32_t Location);

/// Default precisions, one for each scope that is open.
using PrecisionStack = llvm::SmallVector<uint32_t, 4>;

/// Offsets of the atomic counters of one binding.
struct AtomicCounterBinding {
  int32_t nextOffset = -1;
  bool placed = false; ///< nextOffset is taken
  llvm::SmallVector<int32_t, 4> usedOffsets;
};

/// Errors that are reported when the program is linked, by their numbers in the module.
enum class DeferredError : uint32_t {
  NoGeometryInput,
  NoGeometryOutput,
  NoMaxVertices,
  ComputeLinkedWithOthers,
  NoLocalSize,
  LocalSizeTooLarge,
  SharedMemoryTooLarge,
  NoTessellationPrimitive,
  TooManyAtomicCounters,
  InvalidOutputVertices
};

/// Members that a redeclared gl_PerVertex has.
struct RedeclaredMembers {
  bool position = false, pointSize = false, clip = false, cull = false;
  uint32_t clipSize = 0, cullSize = 0;
};

class ParseContext {
public:
  ParseContext(SymbolTable &Symbols, TreeBuilder &Builder, uint32_t Stage, InfoSink &Sink,
               const CodegenOptions &Options, CompilerContext &Context);
  ParseContext(const ParseContext &) = delete;
  ParseContext &operator=(const ParseContext &) = delete;

  //===--------------------------------------------------------------------===//
  // Diagnostics and extensions
  //===--------------------------------------------------------------------===//

  /// ERROR: 0:12: 'token' : reason extra
  void error(uint32_t Location, const char *Reason, llvm::StringRef Token,
             const llvm::Twine &Extra = "");
  /// The parse has failed, and somebody has said why.
  void markError() { errorFlag = true; }
  void addDeferredError(DeferredError Code) { deferredErrors.push_back(uint32_t(Code)); }

  /// One of the extensions must be enabled for the construct that Token names.
  bool checkExtension(uint32_t Location, uint64_t RequiredBits, llvm::StringRef Token);
  /// As if the shader had no directive yet.
  void resetExtensions();
  bool isEnabled(GlslExtension E) const { return enabledExtensions & extensionBit(E); }

  // "no operation '+' exists that takes ..."
  void reportConversionError(uint32_t Location, llvm::StringRef Op, llvm::StringRef LeftType,
                             llvm::StringRef RightType);
  void reportUnaryOperandError(uint32_t Location, llvm::StringRef Op, llvm::StringRef Type);
  void reportBinaryOperandError(uint32_t Location, llvm::StringRef Op, llvm::StringRef LeftType,
                                llvm::StringRef RightType);

  //===--------------------------------------------------------------------===//
  // Expressions
  //===--------------------------------------------------------------------===//

  /// A name in an expression. Symbol is what the scanner found, or null.
  TypedNode *handleVariableReference(SymbolBase *Symbol, llvm::StringRef Name, uint32_t Location);
  /// Complains about variables that an expression outside of functions names, behind its end.
  void reportGlobalReferences();
  TypedNode *addIndexExpression(TypedNode *Base, TypedNode *Index, uint32_t Location);
  TypedNode *addFieldSelection(TypedNode *Base, llvm::StringRef Field, uint32_t Location);
  /// A call, a constructor, or the method length(). Call has the types of the arguments.
  TypedNode *handleFunctionCall(FunctionSymbol *Call, IntermNode *Arguments, uint32_t Location);
  /// The right operand of a shift, with the left one's sign when both are constant.
  TypedNode *matchShiftOperandSign(TypedNode *Left, TypedNode *Right, uint32_t Location);

  /// True when Node can't be written. Right is the value that is assigned, if known.
  bool validateAssignable(uint32_t Location, llvm::StringRef Op, IntermNode *Node,
                          TypedNode *Right = nullptr);
  bool requireConstant(TypedNode *Node);
  bool requireIntegerScalar(TypedNode *Node, llvm::StringRef Token);
  bool requireBoolScalar(uint32_t Location, TypedNode *Node);
  bool requireBoolType(uint32_t Location, const ParsedType &Type);
  bool validateSwitchBody(AggregateNode *Body);
  /// False when Name is no selection of components of such a vector; a message has said why.
  bool parseSwizzle(llvm::StringRef Name, int VectorSize, SwizzleSelector &Selector,
                    uint32_t Location);

  //===--------------------------------------------------------------------===//
  // Qualifiers and layouts
  //===--------------------------------------------------------------------===//

  ParsedType mergeDeclarationQualifiers(const TypeList &Entries);
  ParsedType mergeParameterQualifiers(const TypeList &Entries);
  /// A layout qualifier with a value.
  void setLayoutQualifierId(ParsedType &Type, llvm::StringRef Name, uint32_t Location,
                            int32_t Value);
  /// `layout(...) in;` of a geometry shader: the layout entry, then that of `in` or `out`.
  void declareGeometryLayout(const TypeList &Entries);
  /// Sizes the arrays that waited for the stage's layout. Qualifier: EvqInput or EvqOutput.
  void resolveIOArraySizes(unsigned Qualifier);
  uint32_t getImplicitArraySize(unsigned Qualifier) const;
  /// For values that are 0 until they are given.
  void mergeLayoutValue(uint32_t &Slot, uint32_t Value, uint32_t Location);
  /// For values that are -1 until they are given.
  void mergeLayoutInt(int32_t &Slot, int32_t Value, uint32_t Location);
  void addBlendSupport(uint32_t Equation, uint32_t Location);
  bool checkSinglePushConstant(uint32_t Location);
  void checkAtomicCounterBinding(const ParsedType &Type, uint32_t Location);
  void assignAtomicCounterOffset(ParsedType &Type, uint32_t Location);
  void declareInvariantOrPrecise(const ParsedType &Type, SymbolBase *Symbol, llvm::StringRef Name);
  /// Modifiers of the GLSL ES 1.00 grammar.
  bool checkQualifierPair(uint32_t Location, llvm::StringRef Token, const ParsedType &First,
                          const ParsedType &Second);

  // Precision codes. The first of each pair obeys the options that force one.
  uint32_t getDefaultFloatPrecision() const;
  uint32_t currentFloatPrecision() const;
  uint32_t getDefaultIntPrecision() const;
  uint32_t getDefaultIntPrecisionTop() const;
  /// From version 310 on.
  uint32_t getDefaultOpaquePrecision(unsigned BasicType) const;
  uint32_t getForcedPrecision(unsigned Qualifier, uint32_t Fallback) const;
  /// Inputs, outputs and uniforms get full precision when an option asks for it. Samplers keep
  /// theirs.
  void raisePrecision(ParsedType &Variable) const;

  //===--------------------------------------------------------------------===//
  // Declarations
  //===--------------------------------------------------------------------===//

  bool rejectReservedName(uint32_t Location, llvm::StringRef Name, bool PerVertex = false);
  bool rejectSamplerType(uint32_t Location, const ParsedType &Type, const char *Reason);
  bool typeHoldsSampler(const GlslType &Type) const;
  bool checkDeclarationQualifier(uint32_t Location, const ParsedType &Type);
  bool rejectSamplerOutParameter(uint32_t Location, unsigned ParameterQualifier,
                                 const GlslType &Type);
  bool rejectUnsizedMembers(unsigned BlockQualifier, const TypeList &Members);
  /// Size is usable whatever the result.
  bool evaluateArraySize(uint32_t Location, TypedNode *Node, int32_t &Size);
  bool rejectArrayQualifier(uint32_t Location, const ParsedType &Type);
  bool rejectArrayOfArrays(uint32_t Location, const ParsedType &Type);
  bool requireGlobalScope(uint32_t Location, bool AtGlobalScope, llvm::StringRef Token);
  bool rejectVoidType(uint32_t Location, llvm::StringRef Token, const ParsedType &Type);
  bool rejectComputeInterface(uint32_t Location, const ParsedType &Type);
  bool isNonPrecisionMemberQualifier(const ParsedType &Type) const;
  bool requireLegacyExtension(uint32_t Location, llvm::StringRef Extension);
  bool checkConstInitialized(uint32_t Location, llvm::StringRef Token, ParsedType &Type);
  /// Also gives the parameter's type its qualifier.
  bool checkParameterQualifier(uint32_t Location, unsigned StorageQualifier,
                               unsigned ParameterQualifier, GlslType &Type);

  /// `float a;`
  void declareNonArrayVariable(ParsedType &Type, llvm::StringRef Name, uint32_t Location);
  /// `float a[3];` SizePending: a stage layout gives the size; SizeCheck: it has to agree. With
  /// SpecOnly the dimensions only enter Type.
  void declareArrayVariable(ParsedType &Type, llvm::StringRef Name, PoolUIntVector *Dimensions,
                            uint32_t Location, bool SizePending = false, bool SizeCheck = false,
                            bool SpecOnly = false);
  /// Either form for a type that is a structure. Dimensions may be null.
  void declareStructVariable(ParsedType &Type, uint32_t Location, llvm::StringRef Name,
                             PoolUIntVector *Dimensions, bool SizePending, bool SizeCheck);
  /// `float a = 1.0;` CodeNode becomes the assignment, or null when nothing is left to do at run
  /// time. Variable is null when it has to be declared.
  bool executeInitializer(uint32_t Location, llvm::StringRef Name, const ParsedType &Type,
                          TypedNode *Initializer, IntermNode *&CodeNode,
                          VariableSymbol *Variable = nullptr);
  /// The steps within: most callers want one of those above.
  VariableSymbol *declareVariable(uint32_t Location, llvm::StringRef Name, const ParsedType &Type);
  VariableSymbol *declareArraySymbol(uint32_t Location, llvm::StringRef Name,
                                     const ParsedType &Type, bool SizePending, bool SizeCheck);
  /// True when the declaration failed.
  bool tryDeclareArraySymbol(uint32_t Location, llvm::StringRef Name, const ParsedType &Type,
                             VariableSymbol *&Variable);

  /// After a wrong or missing declaration: nobody complains about the name again.
  VariableSymbol *declareSubstitute(llvm::StringRef Name);

  // Blocks: without an instance name, with one, and with an array of instances. Sizes is null for
  // an empty pair of brackets.
  void declareBlock(ParsedType &Type, llvm::StringRef BlockName, TypeList &Members);
  void declareBlockWithInstance(ParsedType &Type, llvm::StringRef BlockName, TypeList &Members,
                                llvm::StringRef InstanceName, uint32_t Location);
  void declareBlockArray(ParsedType &Type, llvm::StringRef BlockName, TypeList &Members,
                         llvm::StringRef InstanceName, uint32_t Location, PoolUIntVector *Sizes);

  //===--------------------------------------------------------------------===//
  // Functions
  //
  // A function is begun, given its parameters, compared with earlier declarations and
  // entered in the symbol table. A definition then goes on with its body.
  //===--------------------------------------------------------------------===//

  FunctionSymbol *beginFunctionPrototype(const ParsedType &ReturnType, llvm::StringRef Name,
                                         uint32_t Location);
  /// Also adds the hidden parameters for samplers inside structures.
  void checkOverloadConsistency(FunctionSymbol *Function, uint32_t Location);
  void beginFunctionDefinition(FunctionSymbol *Function, AggregateNode *&Parameters,
                               uint32_t Location);
  AggregateNode *finishFunctionDefinition(FunctionSymbol *Function, AggregateNode *Parameters,
                                          IntermNode *Body, uint32_t Location);
  bool isCurrentFunctionMain() const;

  // GLSL ES 1.00: gl_FragData and its kin get their sizes behind the first declaration.
  bool isDrawBuffersUpdatePending() const { return drawBuffersUpdatePending; }
  bool isDualSourceUpdatePending() const { return dualSourceUpdatePending; }
  void updateDrawBufferBuiltins();
  void updateDualSourceBuiltins();

  //===--------------------------------------------------------------------===//
  // The end of a shader
  //===--------------------------------------------------------------------===//

  /// A function that calls itself, maybe through others; null for none. Undefined: a called one
  /// that has no body.
  FunctionSymbol *checkCallGraph(FunctionSymbol *&Undefined) const;
  void finishGeometryLayout();
  void finishComputeLayout();
  void finishFragmentFlags();
  /// False when there are more distances than the GPU has.
  bool checkClipCullLimits() const;
  /// Notes a constant index into gl_ClipDistance or gl_CullDistance, if it's one of them.
  void noteDistance(TypedNode &Distances, int32_t Index);
  /// Which elements of a fragment output the shader reads.
  void getUsedElements(const VariableSymbol *Variable, uint32_t &Mask, uint32_t &Count) const;
  /// Adds the slots of a sampler, or of all in a structure.
  void countNestedSamplers(const GlslType &Type, uint32_t Multiplier);
  /// The sampler that reads a fragment output's former value.
  VariableSymbol *createInoutSampler(VariableSymbol *Inout, uint32_t UsedElements);

  //===--------------------------------------------------------------------===//
  // State
  //===--------------------------------------------------------------------===//

  SymbolTable &symbolTable;
  TreeBuilder &treeBuilder;
  InfoSink &infoSink;
  CompilerContext &compilerContext;
  const uint32_t stage; ///< a GlslStage
  const CodegenOptions options;
  int32_t getVersion() const { return options.version; }
  bool isVulkan() const { return options.vulkan; }
  /// A binding without a set is in the first one.
  int32_t getSet(const ParsedType &Type) const {
    return Type.set == -1 && Type.binding != -1 && isVulkan() ? 0 : Type.set;
  }
  bool atGlobalScope() const { return symbolTable.atGlobalLevel(); }

  // Set by the preprocessor.
  GlslGrammar *preprocessor = nullptr;
  bool invariantAll = false;
  bool flatVaryingEnabled = false;
  uint64_t enabledExtensions = 0;
  ExtensionBehavior extensionBehavior[NumGlslExtensions];

  // Kept by the scanners.
  bool lexAfterType = false, inTypeParen = false, reachedEndOfInput = false;

  // Default precisions.
  PrecisionStack intPrecision, floatPrecision;
  /// A fragment shader that doesn't say how large its integers are gets 32 bits, though 16 would be
  /// allowed: many hash, pack bits, or count pixels, and rely on all of them.
  bool declaresIntPrecision = false;
  std::map<unsigned, uint32_t> opaquePrecisions; ///< by basic type; from version 310 on
  /// What `precision` statements have replaced there, to be put back where their braces end.
  struct ReplacedPrecision {
    size_t Depth; ///< of the statement, as intPrecision counts it
    unsigned Type;
    uint32_t Precision;
  };
  llvm::SmallVector<ReplacedPrecision, 4> replacedPrecisions;

  // Default layouts of uniform and storage blocks.
  BlockLayout defaultUniformLayout = BlockLayout::Shared;
  BlockLayout defaultBufferLayout = BlockLayout::Shared;
  MatrixLayout defaultUniformMatrixLayout = MatrixLayout::ColumnMajor;
  MatrixLayout defaultBufferMatrixLayout = MatrixLayout::ColumnMajor;

  // Layouts of the whole stage.
  TessInfo tessLayout;
  GSInfo geometryLayout;
  FSInfo fragmentLayout;
  ComputeInfo computeLayout;
  ClipCullInfo clipCull;
  uint32_t numViews = 0;
  bool pushConstantSeen = false;
  bool preciseSeen = false; ///< something must be computed just as it is written
  /// A bit for each advanced equation that the shader declares.
  uint32_t blendEquationMask = 0;
  AtomicCounterBinding atomicCounterBindings[32];

  // Specialization constants.
  const SpecializationMap *specializations = nullptr; ///< the driver's values; null before the link
  bool foldsThem = false; ///< sizes of arrays or constants depend on them
  /// Is the shader parsed with values that the driver can still change?
  bool isProvisional() const { return foldsThem && !specializations; }

  // The function that is being parsed.
  const GlslType *currentReturnType = nullptr;
  FunctionSymbol *currentFunction = nullptr;
  /// Variables in an expression outside of functions that aren't constant, unless only the length
  /// of an array is asked.
  llvm::SmallVector<const SymbolNode *, 4> globalReferences;
  /// `in`, `out` and `inout` qualify variables, not parameters.
  bool outsideFunction = true;
  /// A return with a value was seen.
  bool functionReturned = false;
  bool returnSeenInMain = false;
  bool mainDefined = false;
  llvm::MapVector<FunctionSymbol *, llvm::SmallSetVector<FunctionSymbol *, 4>> callGraph;

  // Kept by the grammar.
  IntermNode *parseTreeRoot = nullptr;
  uint32_t loopNestingLevel = 0, switchNestingLevel = 0, flowControlDepth = 0;
  llvm::SmallVector<bool, 8> caseAllowedStack, defaultAllowedStack, defaultSeenStack;
  int32_t structNestingLevel = 0;
  bool inBlockBody = false;

  uint32_t errorCount = 0;
  bool errorFlag = false;
  llvm::SmallVector<uint32_t, 4> deferredErrors;

  // For the code generator.
  /// Uniforms, blocks, inputs and outputs in the order of the shader.
  llvm::SmallVector<VariableSymbol *, 32> declaredSymbols;
  llvm::SmallSetVector<VariableSymbol *, 8> fragmentOutputs; ///< those that can be read
  VariableSymbol *lastFragStencil = nullptr, *lastFragDepth = nullptr;
  uint32_t externalSamplerCount = 0, samplerSlotCount = 0;
  uint32_t fragCoordRefCount = 0, frontFacingRefCount = 0, fragOutputRefCount = 0;
  /// Selections of gl_CullDistance in elements of gl_in and gl_out.
  llvm::SmallVector<BinaryNode *, 8> perVertexInCullAccesses, perVertexOutCullAccesses;
  /// Index nodes over fragment outputs that can be read.
  llvm::SmallVector<BinaryNode *, 8> inoutIndices;
  /// Where such an array is named without an index.
  llvm::SmallSetVector<SymbolNode *, 4> wholeInouts;

private:
  //===--------------------------------------------------------------------===//
  // Steps
  //===--------------------------------------------------------------------===//

  /// What an expression is that has been complained about: a float, and never wrong again.
  TypedNode *makeSubstitute(uint32_t Location);

  // References.
  void declarePerVertexOnDemand(llvm::StringRef Name, uint32_t Location);
  void checkGlobalInitializer(const SymbolNode *Reference, unsigned Qualifier);
  void allowMeasuredReference(const TypedNode *Array);
  void noteReference(VariableSymbol *Variable, uint32_t Location);
  ConstantUnionNode *makeWorkGroupSize(uint32_t Location);

  // Expressions with specialization constants.
  /// What the driver gives one, or Default.
  ConstantUnion specialize(int32_t Id, ConstantUnion Default) const;
  ConstantUnionNode *foldSpecialized(IntermNode *Node, unsigned Depth);
  /// The value of a node that isn't constant; null when it depends on other things, too.
  ConstantUnionNode *foldSpecialized(TypedNode *Node);
  ConstantUnionNode *selectFromConstant(BinaryNode &Selection, TypedNode *Base,
                                        ConstantUnionNode *Index);
  TypedNode *foldBuiltInConstant(const VariableSymbol *Variable, uint32_t Location);

  // Indices, members and components.
  void reportOutOfRange(uint32_t Location, const char *What, int32_t Index);
  void checkConstantIndex(TypedNode *Base, int32_t &Index, uint32_t Location);
  void checkVariableIndex(TypedNode *Base, uint32_t Location);
  bool linkArrayReference(SymbolNode *Node, int32_t HighestIndex, uint32_t Location);
  void recordInoutArrayIndex(BinaryNode *Node);
  void recordCullAccess(BinaryNode *Selection, TypedNode *Base);
  TypedNode *addSwizzle(TypedNode *Base, llvm::StringRef Field, uint32_t Location);
  TypedNode *addMemberSelection(TypedNode *Base, llvm::StringRef Field, uint32_t Location);
  TypedNode *addConstVectorNode(SwizzleSelector &Selector, TypedNode *Operand, uint32_t Location);
  TypedNode *addConstMatrixNode(int32_t Index, TypedNode *Operand, uint32_t Location);
  TypedNode *addConstArrayNode(int32_t Index, TypedNode *Operand, uint32_t Location);
  /// Of an array, matrix or vector.
  TypedNode *addConstElement(int32_t Index, TypedNode *Operand, uint32_t Location);
  TypedNode *addConstStruct(llvm::StringRef Field, TypedNode *Operand, uint32_t Location);

  // Constructors.
  bool validateConstructorArguments(uint32_t Location, TypedNode *First, FunctionSymbol *Call,
                                    GlslType &Type);
  bool checkArrayConstructor(uint32_t Location, const FunctionSymbol *Call, GlslType &Type);
  TypedNode *addConstructor(IntermNode *Arguments, const GlslType &Type, Operator Op,
                            uint32_t Location);
  TypedNode *convertStructOrArrayArgument(TypedNode *Argument, const GlslType &Expected,
                                          unsigned Number);
  TypedNode *convertBuiltInArgument(TypedNode *Argument, Operator Op);
  TypedNode *foldConstantConstructor(AggregateNode *Constructor, const GlslType &Type);

  // Calls. Arguments are null for a call without any.
  TypedNode *addLengthCall(TypedNode *Array, uint32_t Location);
  TypedNode *addConstructorCall(FunctionSymbol *Call, AggregateNode *Arguments, uint32_t Location);
  TypedNode *addNamedCall(FunctionSymbol *Call, AggregateNode *Arguments, uint32_t Location);
  TypedNode *addUserCall(FunctionSymbol *Match, bool BuiltIn, AggregateNode *Arguments,
                         uint32_t Location);
  TypedNode *addBuiltInCall(FunctionSymbol *Match, AggregateNode *Arguments, uint32_t Location);
  FunctionSymbol *findFunction(uint32_t Location, const FunctionSymbol *Call, bool &BuiltIn);
  void convertArguments(const FunctionSymbol *Match, AggregateNode *Arguments);
  bool checkOutArguments(const FunctionSymbol *Match, AggregateNode *Arguments);
  void checkArrayArguments(const FunctionSymbol *Match, AggregateNode *Arguments);
  void checkSubsampledCall(const FunctionSymbol *Call, uint32_t Location);
  bool checkAtomicMemory(const FunctionSymbol *Match, TypedNode *First, uint32_t Location);
  void checkBarrier(uint32_t Location);
  void checkTextureOffset(const FunctionSymbol *Match, AggregateNode *Arguments, uint32_t Location);
  void checkInterpolant(const FunctionSymbol *Match, TypedNode *First, uint32_t Location);
  void checkGatheredComponent(const FunctionSymbol *Match, TypedNode *Last, uint32_t Location);
  void checkImageFormat(const GlslType &Image, uint32_t Location);
  void checkImageAccess(Operator Op, TypedNode *Image, uint32_t Location);
  void checkImageArgument(TypedNode *Image, const FunctionParameter &Parameter, uint32_t Location);

  // Declarations.
  bool checkBindingLimit(uint32_t Location, llvm::StringRef Name, const ParsedType &Type);
  bool checkSubsampledLayout(uint32_t Location, const ParsedType &Type);
  void checkInvariant(const ParsedType &Type, uint32_t Location);
  bool rejectMissingPrecision(const GlslType &Type, uint32_t Location);
  void checkInterfaceArrays(const ParsedType &Type, llvm::ArrayRef<uint32_t> Dimensions,
                            llvm::StringRef Name, uint32_t Location);
  void noteSharedVariable(VariableSymbol &Variable);
  VariableSymbol *redeclareArray(uint32_t Location, const ParsedType &Type, SymbolBase *Found);
  void noteDeclaredVariable(VariableSymbol *Variable, const ParsedType &Type, llvm::StringRef Name,
                            uint32_t Location);
  bool redeclareClipCull(const ParsedType &Type, llvm::StringRef Name, uint32_t Size,
                         uint32_t Location);
  bool initializeConstant(uint32_t Location, TypedNode *Initializer, VariableSymbol *Variable);
  bool checkQualifierOrder(const TypeList &Entries);
  void checkLayoutPlacement(const TypeList &Entries);
  void checkInterfaceQualifiers(const TypeList &Entries);
  void mergeStorage(ParsedType &Result, const TypeListEntry &Entry, bool IsPatch);
  /// Qualifiers of a single stage. False when the stage has no such name.
  bool setStageLayoutId(ParsedType &Type, llvm::StringRef Name, uint32_t Location, int32_t Value);
  void setLocalSize(unsigned Dimension, uint32_t Location, int32_t Value);
  void assignAtomicCounterArrayOffsets(ParsedType &Type, uint32_t Count, uint32_t Location);
  void placeAtomicCounter(int32_t Binding, int32_t Offset);
  bool isFreeCounterOffset(int32_t Binding, int32_t Offset) const;
  void checkFragmentInout(VariableSymbol *Variable, llvm::StringRef Name, unsigned Kind,
                          uint32_t Location);
  void countSamplerSlots(const GlslType &Type, uint32_t Multiplier);
  void declareNestedSamplerArray(const GlslType &Type, llvm::StringRef Name,
                                 VariableSymbol *Structure);

  // Blocks. InstanceName is empty for a block without one.
  void declareIOBlock(ParsedType &Type, TypeList &Members, llvm::StringRef InstanceName,
                      uint32_t Location, llvm::StringRef BlockName, PoolUIntVector *Sizes,
                      bool SizePending, bool SizeCheck);
  void declareIOStruct(ParsedType &Type, uint32_t Location, llvm::StringRef InstanceName,
                       PoolUIntVector *Dimensions, bool SizePending, bool SizeCheck);
  void declareIOBlockMembers(ParsedType &Type);
  void declareIOTypeName(const GlslType &Type, llvm::StringRef Name, uint32_t Location);
  struct IOMember;
  VariableSymbol *createIOMemberVariable(const ParsedType &Block, const IOMember &Member);
  void declareUniformBlock(ParsedType &Type, llvm::StringRef BlockName, TypeList &Members,
                           llvm::StringRef InstanceName, uint32_t Location, PoolUIntVector *Sizes);
  GlslType *createBlockType(const ParsedType &Type, llvm::StringRef BlockName, TypeList &Members,
                            uint32_t Location);
  VariableSymbol *declareBlockSymbol(unsigned Qualifier, GlslType *BlockType, llvm::StringRef Name,
                                     uint32_t Location, uint32_t InstanceCount);
  void finishBlockMember(GlslType &BlockType, TypeListEntry &Member);
  uint32_t computeStructAlignment(GlslType &Structure, BlockLayout Packing, MatrixLayout Layout);

  // Redeclarations of the per-vertex block.
  bool isPerVertexRedeclaration(llvm::StringRef BlockName, unsigned Qualifier, uint32_t Location);
  bool hasPerVertexArrays() const;
  bool checkPerVertexMembers(const TypeList &Members, RedeclaredMembers &Found);
  TypeList *buildPerVertexMembers(const TypeList &Members, RedeclaredMembers &Found);
  void redeclarePerVertexBlock(const ParsedType &Type, const TypeList &Members);
  void redeclareSizedPerVertexArray(unsigned Qualifier, const TypeList &Members,
                                    llvm::StringRef InstanceName, uint32_t Location,
                                    const PoolUIntVector &Sizes);
  void redeclarePerVertexArray(const ParsedType &Type, const TypeList &Members,
                               llvm::StringRef InstanceName, uint32_t Location);
  void noteRedeclaredSizes(const RedeclaredMembers &Found, llvm::StringRef InstanceName,
                           uint32_t Location);
  SymbolTable::PerVertexMembers getPerVertexMembers() const;

  /// Arrays whose size a stage layout gives or checks.
  llvm::SmallVector<VariableSymbol *, 8> sizePendingArrays, sizeCheckArrays;
  /// Running numbers of the bindings in Vulkan GLSL, by kind of resource.
  uint32_t bindingCounters[6] = {};
  bool colourWritten = false, dataArrayWritten = false;
  /// A member of the per-vertex block was named, so that it can't be redeclared.
  bool perVertexUsed = false;
  bool drawBuffersUpdatePending = true, dualSourceUpdatePending = true;
};

/// The compile that runs. The GLSL front end's lock keeps it the only one.
extern ParseContext *currentParseContext;

/// What messages call the type of a value. Where it is stored doesn't matter to an operator.
std::string getValueTypeString(const GlslType &Type);
/// The same for a node; empty for null.
std::string getNodeTypeString(TypedNode *Node);
/// The dimensions of a declarator, then those of the type.
PoolUIntVector *concatArrayDimensions(PoolUIntVector *TypeDimensions,
                                      PoolUIntVector *DeclaratorDimensions);

} // namespace zcc

#endif
