//===- Codegen.h - The tree of a GLSL shader to IR ------------------------===//
//
// Walks the patched tree once and calls the IR builder for each node. A visitor of an
// expression returns its operand, one of a statement returns null:
//
//   Codegen Generator(Context, Builder);
//   bool Success = Generator.compile(Context.parseTreeRoot);
//
// A variable becomes a symbol and gets its storage when a node first names it. Each
// file has the visitors of one kind of node, in the order of this class.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_CODEGEN_CODEGEN_H
#define ZCC_FRONTEND_GLSL_CODEGEN_CODEGEN_H

#include "Frontend/Builder/CodeGenHelper.h"
#include "Frontend/Builder/Rounds.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/ADT/STLFunctionalExtras.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/ADT/StringSet.h"
#include <array>

namespace zcc {

/// A variable on its way to its symbol and its storage.
struct SymbolDeclaration {
  SymbolNode *Node;
  const GlslType &Type;
  unsigned Qualifier;
  uint32_t Flags; ///< TypeFlag
  llvm::Type *ScalarTy;
  SymbolType Shape;
  Symbol *Sym = nullptr;
  uint32_t Category = 0;
  uint32_t Register = 0;
  bool CountsComponents = false; ///< Register does, not locations
  bool IsInterpolated = false;
};

/// Of a symbol that the shader names.
constexpr uint64_t UsedFlags = SymbolFlag::isUsed | SymbolFlag::isActive;

/// Do the built-in outputs of a vertex have registers on this chip?
bool outputsHaveRegisters();

/// Memory that holds a value of a type, laid out as in a block or as LLVM does it.
struct LayoutPlace {
  llvm::Value *Address;
  GlslType Type;
  bool InBlock;

  /// The address of a part: by Offset and Member in a block, else by Index.
  llvm::Value *getElement(CodeGenHelper &B, uint32_t Offset, int Member, unsigned Index) const;
};

class Codegen {
public:
  Codegen(ParseContext &Context, CodeGenHelper &Builder);
  Codegen(const Codegen &) = delete;
  Codegen &operator=(const Codegen &) = delete;

  // Samplers that read what a fragment output held before.
  void addFbFetchSampler(llvm::StringRef Name, VariableSymbol *Sampler) {
    FetchSamplers[Name] = Sampler;
  }
  void setFbFetchStencilSampler(VariableSymbol *Sampler) { StencilSampler = Sampler; }
  void setFbFetchDepthSampler(VariableSymbol *Sampler) { DepthSampler = Sampler; }
  /// Only the elements of Mask are fetched: the array of samplers has no others.
  void setFbFetchMask(llvm::StringRef Name, uint32_t Mask, uint32_t Count);

  // Where the coordinate and the front face are turned: at the start of main, or at the first use.
  bool patchFragCoordAtMainEntry = false, patchFrontFacingAtMainEntry = false;

  /// False after an error in the shader. The log says which.
  bool compile(IntermNode *Root);

  SymbolManager mSymbolManager;

private:
  /// Ends the walk.
  [[noreturn]] void reportError(const char *Message);

  //===--- Nodes: Codegen.cpp ------------------------------------------------===//

  Operand *traverseNode(IntermNode *Node);
  /// For nodes that must have a value.
  Operand *evaluate(IntermNode *Node);
  /// The value that a variable has now. Others are read when somebody needs them, and what stands
  /// to their right could have changed them by then.
  Operand *readNow(TypedNode *Node, Operand *O);
  /// The value of an expression of one component.
  llvm::Value *getScalar(Operand *O);
  llvm::Value *getCondition(Operand *O) { return Builder.convertToBool(getScalar(O)); }
  llvm::Value *evaluateScalar(IntermNode *Node) { return getScalar(evaluate(Node)); }
  llvm::Value *evaluateCondition(IntermNode *Node) { return getCondition(evaluate(Node)); }
  bool isBlendCandidate(IntermNode *Node) const;
  void markVolatileAccesses();
  void emitStageMetaInfo();
  GlslType makeType(unsigned BasicType, unsigned Qualifier = EvqTemporary) const;
  ConstantUnionNode *makeIndexConstant(uint32_t Index);
  BinaryNode *makeBinary(Operator Op, TypedNode *Left, TypedNode *Right, const GlslType &Type);
  SymbolNode *makeSymbolNode(const VariableSymbol &Variable);
  uint32_t getTypeFlags(const GlslType &Type) const;
  /// Has it 16 bits?
  bool isNarrow(const GlslType &Type) const { return getTypeFlags(Type) & TypeFlag::Bits16; }

  //===--- Functions: Functions.cpp, MainFunction.cpp ------------------------===//

  void visitSequence(AggregateNode *Node);
  void visitFunctionDefinition(AggregateNode *Node);
  void visitParameters(AggregateNode *Node);
  Operand *visitFunctionCall(AggregateNode *Node);
  struct CallArgument;
  llvm::Value *passArgument(CallArgument &Argument, const GlslType &Parameter);
  llvm::Value *passByValue(Operand *Value, const GlslType &Parameter);
  bool canPassAddress(const CallArgument &Argument, const GlslType &Parameter) const;
  void copyBack(CallArgument &Argument);
  llvm::FunctionType *getFunctionSignature(const GlslType &Result,
                                           llvm::ArrayRef<const GlslType *> Parameters);
  static BranchNode *findTerminatingBranch(IntermNode *Node, bool FirstOnly);
  void finishMain();
  void finishFragCoord();
  void fetchBlendCandidates();
  AdvancedBlendInfo makeBlendInfo();
  void buildAtMainStart(llvm::function_ref<void()> Build);

  //===--- Statements: Selections.cpp, Loops.cpp -----------------------------===//

  Operand *visitSelection(SelectionNode *Node);
  void visitIf(SelectionNode *Node);
  Operand *visitConditional(SelectionNode *Node);
  struct Choice;
  Choice beginChoice(SelectionNode *Node, llvm::Value *Condition);
  Operand *finishChoice(const Choice &C, Operand *Other);
  void visitSwitch(SelectionNode *Node);
  void visitSwitchBody(AggregateNode *Body, llvm::SwitchInst *Switch);
  void visitBranch(BranchNode *Node);
  void visitLoop(LoopNode *Node);
  void visitTestFirstLoop(LoopNode *Node);

  //===--- Operators: BinaryOperators.cpp, UnaryOperators.cpp, Calls.cpp -----===//

  Operand *visitBinary(BinaryNode *Node);
  /// Does the last operator of Row only multiply matrices that a vector then goes through?
  bool isForVector(llvm::ArrayRef<BinaryNode *> Row) const;
  bool hasFactorsForVector(TypedNode &Matrix) const;
  bool mayMultiplyApart() const;
  Operand *visitAssignment(BinaryNode *Node);
  void assign(Operand *Left, Operand *Right);
  /// The left side has been evaluated.
  Operand *visitOperator(BinaryNode *Node, Operand *Left);
  Operand *visitLogicalOp(BinaryNode *Node, Operand *Left);
  static bool isSplitAssignment(BinaryNode *Node);
  Operand *splitStructAssignment(BinaryNode *Node);
  void storeConstantMatrixToSSBO(BinaryNode *Node);
  TypedNode *settleValue(TypedNode *Node, bool KeepsIndices = false);
  SymbolNode *copyToVariable(TypedNode *Node);

  Operand *visitUnary(UnaryNode *Node);

  Operand *visitAggregate(AggregateNode *Node, bool DirectOutput = false);
  Operand *visitBuiltInCall(AggregateNode *Node);
  Operand *visitArrayLength(AggregateNode *Node);
  llvm::SmallVector<Operand *, 8> evaluateAll(AggregateNode *Node);

  //===--- Functions of the language: BuiltInCalls.cpp -----------------------===//

  /// What a call becomes whose arguments are known.
  Operand *callFunction(TypedNode *Node, Operator Op, llvm::ArrayRef<Operand *> Arguments);
  Operand *guardAgainstNegative(Operand *O);
  Operand *callModf(AggregateNode *Call, Operand *X, Operand *Whole);
  Operand *getDerivativeFlip();
  Operand *callBlockInfo(Operand *Coordinate, Operand *Size);

  //===--- Textures and the framebuffer: Textures.cpp ------------------------===//

  uint32_t getResultShape(const GlslType &Type) const;
  Operand *visitTextureCall(TypedNode *Node, uint32_t Shape, bool DirectOutput);
  void selectYuvMatrix(Symbol *Sampler);
  void setYuvIndex(Symbol *Texture, TypedNode *Index, uint32_t First);
  Operand *visitSubpassLoad(TypedNode *Node, bool HasCoordinate, bool HasSample);
  Operand *getFetchCoordinate();
  Operand *getSampleIndex(bool SampleRate);
  Operand *fetchFramebufferAtSample(Operand *Sampler, const GlslType &Type);
  Operand *visitLastFragDepthStencil(SymbolNode *Node);
  Operand *visitLastFragData(TypedNode *Node);

  //===--- Constants and constructors: Constants.cpp, Constructors.cpp -------===//

  Operand *visitConstant(ConstantUnionNode *Node);
  Operand *visitInternalConstant(unsigned Qualifier, int32_t SpecId);
  /// Cells is moved behind what was read. KeepsDigits makes floats of halves.
  llvm::Type *getConstantType(const GlslType &Type, bool KeepsDigits);
  llvm::Constant *createConstant(const ConstantUnion *&Cells, const GlslType &Type,
                                 bool KeepsDigits = false);
  llvm::Constant *createScalarConstant(const ConstantUnion *&Cells, const GlslType &Type,
                                       bool KeepsDigits);

  Operand *constructScalarOrVector(AggregateNode *Node);
  Operand *constructMatrix(AggregateNode *Node);
  Operand *constructStruct(AggregateNode *Node);
  Operand *constructSampler(AggregateNode *Node);
  Operand *constructArray(AggregateNode *Node, uint32_t TypeFlags);
  Operand *makeVariable(llvm::Value *Address, const GlslType &Type);
  static void setIdentitySwizzle(Operand &O, unsigned Size);

  //===--- Variables: Symbols.cpp, ResourceSymbols.cpp -----------------------===//

  Operand *visitSymbol(SymbolNode *Node, bool KeepRaw = false);
  void noteReference(SymbolNode *Node, Symbol *Sym);
  void describeSymbol(SymbolDeclaration &D);
  void describeVarying(SymbolDeclaration &D);
  void describeBuiltInBlock(SymbolDeclaration &D);
  void describeUniform(SymbolDeclaration &D);
  void describeImage(SymbolDeclaration &D);
  void describeSampler(SymbolDeclaration &D);
  void describeFragmentOutput(SymbolDeclaration &D);
  void describeUniformBlock(SymbolDeclaration &D);
  void describeStorageBlock(SymbolDeclaration &D);
  void describeBuiltIn(SymbolDeclaration &D);
  void declareConstantsFor(const SymbolDeclaration &D);
  void setWidth(SymbolDeclaration &D, BuiltInWidth Width);
  void noteBuiltIn(SymbolDeclaration &D);
  void describeBuiltInVarying(SymbolDeclaration &D, const BuiltInVariable &Row);
  void describeBuiltInVaryingOutput(SymbolDeclaration &D, const BuiltInVariable &Row);
  void describeVertexOutput(SymbolDeclaration &D, const BuiltInVariable &Row);
  void describeColor(SymbolDeclaration &D, const BuiltInVariable &Row);
  void create(SymbolDeclaration &D, uint32_t Category, uint64_t Flags = 0, unsigned Identifier = 0);
  void createInterfaceVariable(SymbolDeclaration &D, uint32_t Category, uint64_t Flags,
                               uint32_t &Counter, unsigned List);
  void createSemantic(SymbolDeclaration &D, uint32_t Category, uint64_t Flags, uint16_t Code);
  /// A constant that the driver supplies.
  void declareNamedConstant(unsigned Number, const GlslType &Type, llvm::Constant *Default);
  void completeSymbol(SymbolDeclaration &D, bool KeepRaw);
  void setQualifierFlags(SymbolDeclaration &D);
  void setMemberInfo(SymbolDeclaration &D);
  void noteStorage(const SymbolDeclaration &D, const LLVMOperand &Storage);
  Operand *patchInput(SymbolDeclaration &D, Operand *O, bool KeepRaw);
  llvm::BasicBlock *getMainEntry() const;
  /// Goes on where it was.
  void buildIn(llvm::BasicBlock *Block, llvm::function_ref<void()> Build);

  //===--- Members: Declarations.cpp, InterfaceMembers.cpp -------------------===//

  void declareGlobalSymbols(IntermNode *Root);
  void declareUniform(VariableSymbol &Variable);
  void declareBlock(VariableSymbol &Variable, bool IsUsed);
  struct MemberWalk;
  Symbol *declareMembers(const GlslType &Type, const std::string &Name, const std::string &TypePath,
                         uint32_t Offset, Symbol *Parent, MemberWalk &Walk);
  Symbol *createMemberSymbol(const GlslType &Type, const std::string &Name,
                             const std::string &TypePath, uint32_t Offset, Symbol *Parent,
                             MemberWalk &Walk);
  void enterMember(Symbol *Member, bool InStorageBlock);

  void declareBlockMembers(SymbolNode *Node, Symbol *Block);
  void declareBlockMember(Symbol *Parent, const GlslType &Type, unsigned Index,
                          std::vector<Symbol *> &List, int32_t Location);
  bool isFlattened(const SymbolNode *Variable) const;
  bool isFlattenedStruct(TypedNode *Node) const;
  bool rewriteInterfaceBlockAccess(BinaryNode *Node, Operand *&Result);

  //===--- Parts of variables: Indexing.cpp ----------------------------------===//

  Operand *visitIndexing(BinaryNode *Node);
  Operand *visitVectorSwizzle(BinaryNode *Node);
  Operand *visitDirectIndex(BinaryNode *Node);
  Operand *visitIndirectIndex(BinaryNode *Node);
  Operand *visitStructMember(BinaryNode *Node);
  Operand *evaluateIndex(BinaryNode *Node);
  static uint32_t getConstantIndex(BinaryNode *Node);
  Operand *selectComponents(Operand *Base, llvm::ArrayRef<uint32_t> Components);
  Operand *indexOperandByConstant(Operand *Array, uint32_t Index, TypedNode *Container,
                                  TypedNode *Element);

  // Which members the shader uses. A pattern can have [*] for any index.
  static bool isLeafAccess(const GlslType &Container, const GlslType &Part);
  Symbol *makePartSymbol(const SymbolType &Shape, const llvm::Twine &Name, const Symbol *Base);
  Symbol *useMember(const std::string &Name, bool InStorageBlock);
  void markMembersUsed(const std::string &Pattern, bool InStorageBlock, bool Prefix);
  void markStructUsed(const GlslType &Type, const std::string &Name, bool InStorageBlock);

  //===--- Blocks: BlockAccess.cpp, LayoutCopies.cpp -------------------------===//

  Operand *visitBlockMemberSymbol(SymbolNode *Node);
  Operand *visitBlockIndex(BinaryNode *Node);
  Operand *visitBlockIndirectIndex(BinaryNode *Node);
  Operand *loadRowMajorColumn(BinaryNode *Node, Operand *Matrix, llvm::Value *Index);
  Operand *indexRowMajorColumn(Operand *Column, Operand *Index, const GlslType &Component);
  Symbol *getBlockPart(TypedNode *Node, const GlslType &Container, const std::string &Name,
                       Symbol *Base);
  Operand *finishBlockOperand(Operand *O, const GlslType &Type, Symbol *Part, bool InUniformBlock);

  void copyBetweenLayouts(const LayoutPlace &To, const LayoutPlace &From);
  void copyMatrix(const LayoutPlace &To, const LayoutPlace &From);
  /// The value of a node as a variable in LLVM's own layout.
  Operand *copyOutOfBlock(TypedNode *Node, Operand *Value);
  /// Gives an aggregate variable of this type the value of Node.
  void copyInto(Operand *Variable, const GlslType &Type, TypedNode *Node, Operand *Value);
  /// Variable = Value. Neither lies in a block, but what work-groups share keeps 32 bits for medium
  /// precision.
  void assignAs(Operand *Variable, const GlslType &Type, Operand *Value, const GlslType &ValueType);

  //===--- Resources: ResourceIndexing.cpp -----------------------------------===//

  static bool isNestedOpaqueIndex(BinaryNode *Node);
  BinaryNode *linearizeArrayIndex(BinaryNode *Node);
  TypedNode *addIndexTerms(llvm::ArrayRef<std::pair<TypedNode *, uint32_t>> Terms, uint32_t Offset);
  static uint32_t countExternalTextures(const GlslType &Type);
  /// Array[Index * Stride + ... + Offset]
  BinaryNode *selectSlot(SymbolNode *Array, llvm::ArrayRef<std::pair<TypedNode *, uint32_t>> Terms,
                         uint32_t Offset);
  Operand *visitSamplerMember(BinaryNode *Node);
  Operand *indexUniformBlockArray(BinaryNode *Node);

  //===--- State -------------------------------------------------------------===//

  ParseContext &Context;
  CodeGenHelper &Builder;

  /// The symbol of each variable of the tree, by its id.
  llvm::DenseMap<uint32_t, Symbol *> SymbolMap;
  /// The members that hold values, by their names.
  llvm::StringMap<Symbol *> UniformMembers, BufferMembers;
  llvm::StringSet<> MarkedPatterns;
  /// Columns of matrices that are stored by rows: where each component lies.
  struct ScatteredColumn {
    std::array<llvm::Value *, 4> Addresses;
    llvm::Value *Matrix, *DynamicOffset; ///< of the column, beside Offset; null for none
    uint32_t Offset, Stride;
  };
  llvm::DenseMap<const Operand *, ScatteredColumn> ColumnAddresses;
  /// Globals that hold literals, by the first cell and the type.
  std::map<std::pair<const ConstantUnion *, llvm::Type *>, llvm::GlobalVariable *> LiteralGlobals;
  uint64_t NumbersInTables = 0; ///< in all of them
  std::map<unsigned, Operand *> InternalConstants;

  AggregateNode *MainDefinition = nullptr;
  const GlslType *CurrentReturnType = nullptr;
  unsigned LoopDepth = 0;
  std::vector<SourceLoop> Loops; ///< of all functions
  /// How many accesses are open around a variable. The outermost one names what the shader uses.
  unsigned AccessDepth = 0;
  uint32_t DynamicBlockAccesses = 0;
  uint32_t CopiedElements = 0;

  llvm::SmallVector<uint32_t, 4> AliasSpaces, CoherentSpaces;
  llvm::SmallVector<TypedNode *, 4> BlendCandidates;
  uint32_t ExternalSamplers = 0;
  uint32_t NextImageTexture = 0; ///< behind the samplers
  Operand *YuvMatrices = nullptr;
  /// The numbers of external textures that only the GPU knows.
  llvm::DenseMap<const Symbol *, Operand *> YuvIndices;
  Operand *FragCoord = nullptr, *RawFragCoord = nullptr;

  llvm::StringMap<VariableSymbol *> FetchSamplers;
  llvm::StringMap<llvm::SmallVector<uint32_t, 8>> FetchElements;
  llvm::StringMap<uint32_t> FetchMasks;
  VariableSymbol *StencilSampler = nullptr, *DepthSampler = nullptr;
};

} // namespace zcc

#endif
