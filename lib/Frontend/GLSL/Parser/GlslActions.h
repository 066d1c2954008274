//===- GlslActions.h - What the rules of the GLSL grammars do -------------===//
//
// The grammars call these for each construct that they have recognised. Most actions
// ask the parse context to check and declare things, and the tree builder for nodes.
// After an error an action still gives something that the parser can go on with, so
// one compile reports as many errors as it can.
//
// Both grammars share the actions; where GLSL ES 1.00 has its own rules, the version
// of the context tells them apart.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_PARSER_GLSLACTIONS_H
#define ZCC_FRONTEND_GLSL_PARSER_GLSLACTIONS_H

#include "Frontend/GLSL/Parser/GlslScanner.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"

namespace zcc {

/// Thrown behind a token that is none. The parser would complain about what it has so far.
struct TextEnd {};

class GlslActions {
public:
  GlslActions(ParseContext &Context, GlslScanner &Scanner, CppStruct &Preprocessor)
      : Context(Context), Builder(Context.treeBuilder), Scanner(Scanner),
        Preprocessor(Preprocessor), Es3(Context.getVersion() >= 300) {}

  int readToken(ParserValue &Value);
  void reportSyntaxError(const char *Message);

  //===--------------------------------------------------------------------===//
  // Expressions (ExpressionActions.cpp)
  //===--------------------------------------------------------------------===//

  TypedNode *reference(const ParserValue &Name);
  TypedNode *literal(ConstantUnion Cell, const ParserValue &Token);
  TypedNode *index(const ParserValue &Base, const ParserValue &Index, uint32_t Line);
  TypedNode *field(const ParserValue &Base, const ParserValue &Field);
  /// `++` and `--`, before or behind their operand.
  TypedNode *step(Operator Op, const ParserValue &Operand, uint32_t Line);
  TypedNode *unary(const ParserValue &Op, const ParserValue &Operand);
  TypedNode *binary(Operator Op, llvm::StringRef Text, const ParserValue &Left,
                    const ParserValue &Right, uint32_t Line);
  TypedNode *conditional(const ParserValue &Condition, const ParserValue &True,
                         const ParserValue &False, uint32_t Line);
  TypedNode *assign(const ParserValue &Target, const ParserValue &Op, const ParserValue &Source);
  TypedNode *comma(const ParserValue &Left, const ParserValue &Right, uint32_t Line);
  void checkIndex(const ParserValue &Index);
  void checkConstant(const ParserValue &Expression);
  /// Not every shader has every operator. Returns Op.
  Operator checkOperator(Operator Op, llvm::StringRef Text, uint32_t Line);

  // Calls: first the callee, then its arguments, then call().
  ParserValue constructor(const ParserValue &Type);
  ParserValue namedCallee(const ParserValue &Name);
  void addArgument(ParserValue &Call, const ParserValue &Argument, uint32_t Line);
  ParserValue method(const ParserValue &Object, const ParserValue &Call);
  TypedNode *call(const ParserValue &Call);

  //===--------------------------------------------------------------------===//
  // Types and qualifiers (TypeActions.cpp, QualifierActions.cpp, Es1TypeActions.cpp)
  //===--------------------------------------------------------------------===//

  ParsedType *makeKeywordType(const ParserValue &Keyword);
  ParsedType *makeExternalTexture(const ParserValue &Format, uint32_t Line);
  ParsedType *makeExternalSampler(const ParserValue &Format, uint32_t Line);
  ParsedType *makeAtomicCounter(uint32_t Line);
  ParsedType *makeNamedType(const ParserValue &Name);
  void makeArrayType(ParsedType &Type, PoolUIntVector *Dimensions, uint32_t Line);
  unsigned getScopeQualifier() const;

  void openStruct(uint32_t Line, llvm::StringRef Name);
  /// A structure without a name has none.
  ParsedType *makeStruct(const ParserValue &Keyword, llvm::StringRef Name, uint32_t NameLine,
                         TypeList &Members);
  GlslType *makeMember(const ParserValue &Name);
  /// Unsized: an empty pair of brackets stands before the others, if there are any.
  void makeArrayMember(GlslType &Member, bool Unsized, PoolUIntVector *Dimensions);
  /// Gives members that are declared together their type. Qualifiers may be null.
  void typeMembers(const ParsedType *Qualifiers, const ParsedType &Type, TypeList &Members);
  void mergeMembers(TypeList &Members, const TypeList &New);

  /// A record that says nothing yet.
  ParsedType *makeQualifier(uint32_t Line);
  ParsedType *makePrecise(uint32_t Line);
  ParsedType *makeSample(uint32_t Line);
  ParsedType *makeStorage(unsigned Qualifier, uint32_t Line);
  ParsedType *makeGlobalStorage(unsigned Qualifier, llvm::StringRef Word, uint32_t Line);
  /// `in`, `out` and `inout`, of a parameter or of a variable.
  ParsedType *makeDirection(unsigned OfParameter, unsigned OfVariable, llvm::StringRef Word,
                            uint32_t Line);
  ParsedType *makeLayout(const ParserValue &Name);
  ParsedType *makeLayout(const ParserValue &Name, int32_t Value);
  void mergeLayout(ParsedType &List, const ParsedType &New);
  GlslType *makeEntry(const ParserValue &Qualifier, QualifierCategory Category);
  GlslType *makePrecisionEntry(uint32_t Precision);
  void checkGlobal(uint32_t Line, llvm::StringRef Word);

  void settleDeclaredPrecision(ParsedType &Type);
  ParsedType *mergeQualifiers(const ParsedType &Qualifiers, ParsedType &Type);

  // GLSL ES 1.00.
  ParsedType *makeFlatModifier(uint32_t Line);
  ParsedType *makeAttribute(uint32_t Line);
  ParsedType *makeVarying(uint32_t Line, const ParsedType *First = nullptr,
                          const ParsedType *Second = nullptr);
  ParsedType *makeEs1Layout(const ParserValue &Name);
  void takeEs1Layout(ParsedType &Type, const ParsedType &Layout);
  void setPrecision(ParsedType &Type, uint32_t Precision);
  void settleEs1Type(ParsedType &Type);
  ParsedType *mergeEs1Qualifier(const ParsedType &Qualifier, ParsedType &Type);
  /// Only vertex and fragment shaders have the construct.
  void checkDrawingStage(uint32_t Line, llvm::StringRef Word);

  //===--------------------------------------------------------------------===//
  // Declarations (DeclarationActions.cpp)
  //
  // Declaration is the value of the whole list: its type, and the assignments that the
  // initializers make.
  //===--------------------------------------------------------------------===//

  void declareNothing(ParserValue &Declaration);
  void declareVariable(ParserValue &Declaration, const ParserValue &Name);
  void declareArray(ParserValue &Declaration, const ParserValue &Name, PoolUIntVector *Dimensions);
  /// Dimensions has a 0 where the brackets are empty. Null: there is one dimension.
  void declareUnsizedArray(ParserValue &Declaration, const ParserValue &Name,
                           PoolUIntVector *Dimensions = nullptr);
  void declareInitialized(ParserValue &Declaration, const ParserValue &Name,
                          const ParserValue &Initializer, uint32_t Line);
  /// Without dimensions the initializer gives the size.
  void declareInitializedArray(ParserValue &Declaration, const ParserValue &Name,
                               PoolUIntVector *Dimensions, const ParserValue &Initializer,
                               uint32_t Line);
  void declareInvariant(const ParserValue &Name);
  void checkInvariant(const ParserValue &Declaration);
  void declarePrecision(const ParserValue &Precision, const ParserValue &Type);
  /// `layout(std430) buffer;`
  void declareDefaults(const ParserValue &Qualifiers);
  /// `invariant gl_Position;`
  void redeclare(const ParserValue &Qualifier, const ParserValue &Name);

  int32_t arraySize(const ParserValue &Size, uint32_t Line);
  PoolUIntVector *arrayDimensions(const ParserValue &Size, uint32_t Line);
  void checkDimensions(PoolUIntVector &Dimensions, uint32_t Line);

  void nameBlock(ParserValue &Block, const ParserValue &Name, const ParserValue &Members,
                 bool IsTypeName = false);
  void declareBlock(const ParserValue &Block);
  void declareBlockInstance(const ParserValue &Block, const ParserValue &Name);
  void declareBlockArray(const ParserValue &Block, const ParserValue &Name,
                         PoolUIntVector *Dimensions);

  // Functions.
  void beginPrototype(ParserValue &Prototype, const ParserValue &Name);
  void settleParameterPrecision(ParsedType &Type);
  void nameParameter(ParserValue &Parameter, const ParserValue &Name,
                     PoolUIntVector *Dimensions = nullptr);
  void qualifyParameter(ParserValue &Parameter, const ParsedType &Qualifier);
  void qualifyParameter(ParserValue &Parameter, unsigned StorageQualifier,
                        unsigned ParameterQualifier);
  void addParameter(ParserValue &Prototype, const ParserValue &Parameter, bool IsFirst);
  void declareFunction(const ParserValue &Prototype);
  /// A prototype without a body has ended.
  void finishPrototype(const ParserValue &Prototype, uint32_t Line);
  void beginFunction(ParserValue &Prototype);
  IntermNode *finishFunction(const ParserValue &Prototype, const ParserValue &Body);
  IntermNode *appendDeclaration(const ParserValue &Declarations, const ParserValue &New);

  //===--------------------------------------------------------------------===//
  // Statements (StatementActions.cpp)
  //
  // Each enter... and open... has its end in the action for the whole construct.
  //===--------------------------------------------------------------------===//

  void openScope();
  void closeScope();
  void openBraces();
  void openBody();
  void closeBody();
  void closeBraces();
  void pushPrecisions();
  void popPrecisions();
  void enterIf();
  void enterSwitch();
  void enterLoop(bool OpensScope);

  AggregateNode *keepPrecision(AggregateNode *Statements);
  IntermNode *beginStatements(const ParserValue &First);
  IntermNode *appendStatement(const ParserValue &List, const ParserValue &Statement);
  /// What a list of statements or of assignments is in the end.
  void finishSequence(ParserValue &List);
  void wrapBody(ParserValue &Body);

  IntermNode *finishIf(uint32_t Line, const ParserValue &Condition, const ParserValue &Branches);
  IntermNode *finishSwitch(uint32_t Line, const ParserValue &Selector, const ParserValue &Body);
  IntermNode *finishWhile(uint32_t Line, const ParserValue &Condition, const ParserValue &Body);
  IntermNode *finishDo(const ParserValue &Body, const ParserValue &Condition, uint32_t Line,
                       uint32_t EndLine);
  IntermNode *finishFor(uint32_t Line, uint32_t InitLine, const ParserValue &Init,
                        const ParserValue &Rest, const ParserValue &Body);

  void checkCondition(const ParserValue &Condition);
  TypedNode *declareCondition(const ParserValue &Type, const ParserValue &Name,
                              const ParserValue &Initializer);
  void checkSwitchBody(const ParserValue &Body);
  IntermNode *caseLabel(const ParserValue &Value, uint32_t Line);
  IntermNode *defaultLabel(uint32_t Line);
  IntermNode *jump(Operator Op, uint32_t Line);
  IntermNode *returnNothing(uint32_t Line);
  IntermNode *returnValue(const ParserValue &Value, uint32_t Line);

  ParseContext &Context;

private:
  ParserValue makeCallee(llvm::StringRef Name, const GlslType &ReturnType, Operator Op,
                         uint32_t Line);
  ParsedType *makeType(unsigned BasicType, uint32_t Line);
  void setOpaquePrecision(ParsedType &Type, TypePrecision Precision, bool HasDefault);
  ParsedType *makeExternalType(const ParserValue &Format, uint32_t Line, unsigned FirstType);
  Operator getConstructor(const ParsedType &Type) const;
  bool makeStageLayout(ParsedType &Type, llvm::StringRef Name, uint32_t Line);
  bool makeFragmentLayout(ParsedType &Type, llvm::StringRef Name, uint32_t Line);
  void setMode(uint32_t &Slot, uint32_t Value, uint32_t Unset, const char *What,
               llvm::StringRef Name, uint32_t Line);
  void checkQualifiedType(const ParsedType &Qualifiers, const ParsedType &Type, unsigned Storage);
  void leaveLoop(bool ClosesScope);
  void checkMembers(const TypeList &Members);
  bool checkSize(const GlslType &Structure, uint32_t Line, llvm::StringRef Name);
  void appendInitialization(ParserValue &Declaration, IntermNode *Node, uint32_t Line);
  bool isInterfaceStruct(const ParsedType &Type) const;

  TreeBuilder &Builder;
  GlslScanner &Scanner;
  CppStruct &Preprocessor;
  bool Es3;
  /// Those of finished calls. The next ones take their memory.
  llvm::SmallVector<FunctionSymbol *, 8> FreeCallees;
};

} // namespace zcc

#endif
