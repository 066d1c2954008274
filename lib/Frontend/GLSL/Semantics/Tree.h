//===- Tree.h - The syntax tree of a GLSL shader --------------------------===//
//
// The grammar's actions build the tree through TreeBuilder; checks, the patcher and
// the code generator walk it. A statement list is an aggregate with EOpSequence, a
// function an aggregate with EOpFunction over its parameters and its body.
//
// All nodes live in the compile's pool and are never deleted. Types are large, and most nodes have
// one that many others have, too: they share it.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_TREE_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_TREE_H

#include "Frontend/Builder/Operators.h"
#include "Symbols/GlslType.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallVector.h"
#include <map>

namespace zcc {

/// Of basic types.
inline bool isInteger(unsigned Type) { return Type == BasicType::Int || Type == BasicType::UInt; }
inline bool isNumber(unsigned Type) { return Type == BasicType::Float || isInteger(Type); }

class AggregateNode;
class BinaryNode;
class BranchNode;
class ConstantUnionNode;
class InfoSink;
class LoopNode;
class SelectionNode;
class SymbolNode;
class TypedNode;
class UnaryNode;
struct TreeTraverser;

/// One component of a constant.
struct ConstantUnion {
  uint32_t value = 0; ///< the bits; a bool is the lowest byte
  uint32_t type = 0;  ///< BasicType::Float, Int, Bool or UInt

  static ConstantUnion getFloat(float F);
  static ConstantUnion getInt(int32_t I) { return {uint32_t(I), BasicType::Int}; }
  static ConstantUnion getUInt(uint32_t U) { return {U, BasicType::UInt}; }
  static ConstantUnion getBool(bool B) { return {B, BasicType::Bool}; }

  float asFloat() const;
  int32_t asInt() const { return int32_t(value); }
  uint32_t asUInt() const { return value; }
  bool asBool() const { return value & 0xFF; }

  /// Floats are compared as floats.
  bool operator==(const ConstantUnion &Other) const;
  bool operator!=(const ConstantUnion &Other) const { return !(*this == Other); }
};

/// N cells in the pool.
ConstantUnion *newConstantCells(unsigned N);

enum NodeType : uint8_t {
  ENodeLoop = 1,
  ENodeBranch,
  ENodeSymbol,
  ENodeConstantUnion,
  ENodeBinary,
  ENodeUnary,
  ENodeAggregate,
  ENodeSelection
};

/// Where the storage of a variable lies. Nodes have it from the variable that they read.
enum StorageKind : uint8_t {
  StorageNone,
  StorageUniform,       ///< a uniform outside blocks
  StorageUniformMember, ///< in a uniform block
  StorageBufferMember,  ///< in a storage block
  StorageShared
};

/// A source location has the number of the source string in its high half and the line in its low
/// half. Line 0 is unknown.
inline int16_t getStringOfLocation(uint32_t Location) { return int16_t(Location >> 16); }
inline uint16_t getLineOfLocation(uint32_t Location) { return uint16_t(Location); }

class IntermNode : public PoolObject {
public:
  NodeType getNodeType() const { return Kind; }
  uint32_t getLine() const { return Location; }
  void setLine(uint32_t L) { Location = L; }
  int16_t getStringNumber() const { return getStringOfLocation(Location); }
  uint16_t getLineNumber() const { return getLineOfLocation(Location); }

  // The only downcasts; null for another kind.
  TypedNode *getAsTyped();
  LoopNode *getAsLoopNode();
  BranchNode *getAsBranchNode();
  SymbolNode *getAsSymbolNode();
  ConstantUnionNode *getAsConstantUnion();
  BinaryNode *getAsBinaryNode();
  UnaryNode *getAsUnaryNode();
  AggregateNode *getAsAggregate();
  SelectionNode *getAsSelectionNode();

  /// Walks the tree below this node. Returns what the last visitor of the node itself did.
  bool traverse(TreeTraverser &Traverser);
  /// Puts in the place of each child what Replace returns for it.
  void replaceChildren(llvm::function_ref<IntermNode *(IntermNode *)> Replace);
  /// A copy of this node with the same children.
  IntermNode *copyNode();

  /// `a + b + c`, `if … else if … else` and `a ? b : c ? d : e` are rows: each node has the rest of
  /// its row as a child, on its left side or as its last one. Null at the end of a row, and for
  /// what forms none. Rows may be far longer than a stack is deep, so whoever walks the tree takes
  /// their nodes in a loop.
  IntermNode *getNextInRow();

  /// Levels below this node, itself included; a row is one. TreeBuilder keeps it, so that a shader
  /// can't exhaust the stack of those that walk the tree.
  uint32_t depth = 1;

protected:
  IntermNode(NodeType Kind, uint32_t Location) : Location(Location), Kind(Kind) {}

private:
  uint32_t Location;
  NodeType Kind;

public:
  /// Set when evaluating the node changes something or may touch memory of others, so that it
  /// happens only where the shader asks for it.
  bool sideEffect = false;
  /// Set when evaluating the node may not end, may cost much, or reads memory. Then it mustn't
  /// happen where the shader doesn't ask for it, though nobody would see a result.
  bool isDear = false;
};

/// While this exists, nodes that this thread makes share equal types.
class TypeSharing {
public:
  TypeSharing();
  ~TypeSharing();
  TypeSharing(const TypeSharing &) = delete;
  TypeSharing &operator=(const TypeSharing &) = delete;
};

class TypedNode : public IntermNode {
public:
  const GlslType &getType() const { return *type; }
  void setType(const GlslType &T) { type = shareType(T); }
  void setQualifier(unsigned Qualifier) {
    GlslType T = *type;
    T.qualifier = Qualifier;
    setType(T);
  }
  void setNodePrecision(unsigned P) {
    GlslType T = *type;
    T.precision = P;
    setType(T);
  }
  void setMemoryFlags(uint32_t Flags) {
    GlslType T = *type;
    T.memoryFlags = Flags;
    setType(T);
  }
  /// The type as an object of this node alone, for those that change it later.
  GlslType &makeOwnType();
  unsigned getBasicType() const { return type->basicType; }
  unsigned getQualifier() const { return type->qualifier; }
  unsigned getNodePrecision() const { return type->precision; }
  int getNominalSize() const { return type->nominalSize; }
  unsigned getMatrixRows() const { return type->matrixRows; }
  /// Components of a scalar, vector or matrix.
  unsigned getElementSize() const { return type->getObjectSize(); }
  bool isScalar() const { return type->isScalar(); }
  bool isVector() const { return type->isVector(); }
  bool isMatrix() const { return type->isMatrix(); }
  bool isArray() const { return type->isArray(); }
  bool isStruct() const { return type->structure; }
  bool isImage() const { return type->isImage(); }
  bool isSampler() const { return type->isSampler(); }
  bool isAtomicCounter() const { return type->isAtomicCounter(); }
  bool isRowMajor() const { return type->isRowMajor(); }

  bool isInBlockObject() const {
    return storageKind == StorageUniformMember || storageKind == StorageBufferMember;
  }
  bool isInSSBO() const { return storageKind == StorageBufferMember; }

  StorageKind storageKind = StorageNone;
  /// Stands in for a wrong expression. Nobody complains about it again.
  bool isSubstitute = false;

protected:
  TypedNode(NodeType Kind, const GlslType &Type, uint32_t Location)
      : IntermNode(Kind, Location), type(shareType(Type)) {}
  /// Its type follows from its operands, which it doesn't have yet.
  TypedNode(NodeType Kind, uint32_t Location) : IntermNode(Kind, Location), type(getOpenType()) {}

  /// A type in the pool with the contents of Type.
  static const GlslType *shareType(const GlslType &Type);
  static const GlslType *getOpenType();

  const GlslType *type; ///< never null
};

class SymbolNode : public TypedNode {
public:
  /// Name is constant text, or text in the pool.
  SymbolNode(uint32_t Id, llvm::StringRef Name, const GlslType &Type, uint32_t Location = 0)
      : TypedNode(ENodeSymbol, Type, Location), Id(Id), Name(Name) {}

  /// The unique id of the variable; 0 for a parameter without a name.
  uint32_t getId() const { return Id; }
  void setId(uint32_t NewId) { Id = NewId; }
  llvm::StringRef getSymbol() const { return Name; }

  /// An output of a fragment shader that can be read.
  bool isInout = false;
  /// A sampler through which such an output is read.
  bool readsFramebuffer = false;
  /// For those that walk the finished tree.
  bool isUsed = false;
  /// Of an array of arrays whose elements are counted in one row.
  const PoolUIntVector *declaredDimensions = nullptr;
  /// Of a matrix that holds a product of uniforms here; null for all others.
  const PoolVector<TypedNode *> *factors = nullptr;

private:
  uint32_t Id;
  llvm::StringRef Name;
};

class ConstantUnionNode : public TypedNode {
public:
  ConstantUnionNode(ConstantUnion *Cells, const GlslType &Type, uint32_t Location = 0)
      : TypedNode(ENodeConstantUnion, Type, Location), Cells(Cells) {}

  /// One cell for each component of the type, in order. Constants can share them.
  ConstantUnion *getCells() const { return Cells; }

  /// The value of `Op this`, or of `this Op Right`; null when it can't be computed here.
  ConstantUnionNode *fold(Operator Op, ConstantUnionNode *Right, InfoSink &Sink);

private:
  ConstantUnion *Cells;
};

class OperatorNode : public TypedNode {
public:
  Operator getOp() const { return Op; }
  void setOperator(Operator O) { Op = O; }

  uint32_t textureShape = 0; ///< of EOpTexture

protected:
  OperatorNode(NodeType Kind, Operator Op, uint32_t Location) : TypedNode(Kind, Location), Op(Op) {}

  Operator Op;
};

class BinaryNode : public OperatorNode {
public:
  explicit BinaryNode(Operator Op, uint32_t Location = 0)
      : OperatorNode(ENodeBinary, Op, Location) {}

  TypedNode *getLeft() const { return Left; }
  TypedNode *getRight() const { return Right; }
  void setLeft(TypedNode *N) { Left = N; }
  void setRight(TypedNode *N) { Right = N; }

  /// Tests the shapes of the operands, chooses the form of the operator and sets the result type.
  bool promote();

private:
  TypedNode *Left = nullptr, *Right = nullptr;
};

class UnaryNode : public OperatorNode {
public:
  explicit UnaryNode(Operator Op, uint32_t Location = 0) : OperatorNode(ENodeUnary, Op, Location) {}

  TypedNode *getOperand() const { return Operand; }
  void setOperand(TypedNode *N) { Operand = N; }
  bool promote();

  /// The code generator computes the reciprocal of the operation.
  bool isReciprocal = false;

private:
  TypedNode *Operand = nullptr;
};

/// What definitions and calls of functions have beside their parts.
struct FunctionRecord {
  llvm::StringRef name; ///< mangled
  PoolVector<uint32_t> parameterQualifiers;
};

class AggregateNode : public OperatorNode {
public:
  explicit AggregateNode(Operator Op = EOpNull, uint32_t Location = 0)
      : OperatorNode(ENodeAggregate, Op, Location) {}

  PoolVector<IntermNode *> &getSequence() { return Sequence; }
  const PoolVector<IntermNode *> &getSequence() const { return Sequence; }

  /// Of a function or call: the mangled name, which is text in the pool.
  llvm::StringRef getName() const { return Function ? Function->name : llvm::StringRef(); }
  void setName(llvm::StringRef Name);
  bool isMainDefinition() const;

  /// Of the called function's parameters, in order.
  llvm::ArrayRef<uint32_t> getParameterQualifiers() const;
  void addParameter(uint32_t Qualifier);

  /// A call with a sampler of subsampled layout.
  bool getFlagB() const { return FlagB; }
  void setFlagB() { FlagB = true; }

  /// The default precision of floats in force for statements in braces; 0 for other nodes.
  unsigned getDefaultPrecision() const { return DefaultPrecision; }
  void raiseDefaultPrecision(unsigned P) {
    DefaultPrecision = std::max<uint8_t>(DefaultPrecision, P);
  }

private:
  PoolVector<IntermNode *> Sequence;
  FunctionRecord *Function = nullptr; ///< null for what has no name
  bool FlagB = false;
  uint8_t DefaultPrecision = 0;
};

/// `if`, `?:` and `switch`, whose body is the true block.
class SelectionNode : public TypedNode {
public:
  SelectionNode(TypedNode *Condition, IntermNode *TrueBlock, IntermNode *FalseBlock, bool IsSwitch,
                const GlslType &Type, uint32_t Location)
      : TypedNode(ENodeSelection, Type, Location), Condition(Condition), TrueBlock(TrueBlock),
        FalseBlock(FalseBlock), Switch(IsSwitch) {}

  TypedNode *getCondition() const { return Condition; }
  IntermNode *getTrueBlock() const { return TrueBlock; }
  IntermNode *getFalseBlock() const { return FalseBlock; }
  bool isSwitch() const { return Switch; }
  void setCondition(TypedNode *N) { Condition = N; }
  void setTrueBlock(IntermNode *N) { TrueBlock = N; }
  void setFalseBlock(IntermNode *N) { FalseBlock = N; }

private:
  TypedNode *Condition;
  IntermNode *TrueBlock, *FalseBlock;
  bool Switch;
};

class LoopNode : public IntermNode {
public:
  LoopNode(IntermNode *Body, TypedNode *Condition, TypedNode *Terminal, bool TestFirst,
           uint32_t Location)
      : IntermNode(ENodeLoop, Location), Body(Body), Condition(Condition), Terminal(Terminal),
        TestFirst(TestFirst) {}

  // Each may be null.
  IntermNode *getBody() const { return Body; }
  TypedNode *getCondition() const { return Condition; }
  TypedNode *getTerminal() const { return Terminal; }
  void setBody(IntermNode *N) { Body = N; }
  void setCondition(TypedNode *N) { Condition = N; }
  void setTerminal(TypedNode *N) { Terminal = N; }
  /// False for do-while.
  bool isTestFirst() const { return TestFirst; }

private:
  IntermNode *Body;
  TypedNode *Condition, *Terminal;
  bool TestFirst;
};

/// `discard`, `return`, `break`, `continue`, and the labels of a switch.
class BranchNode : public IntermNode {
public:
  BranchNode(Operator FlowOp, TypedNode *Expression, uint32_t Location)
      : IntermNode(ENodeBranch, Location), FlowOp(FlowOp), Expression(Expression) {}

  Operator getFlowOp() const { return FlowOp; }
  /// The returned value or that of the `case`; null when there is none.
  TypedNode *getExpression() const { return Expression; }
  void setExpression(TypedNode *N) { Expression = N; }

private:
  Operator FlowOp;
  TypedNode *Expression;
};

inline TypedNode *IntermNode::getAsTyped() {
  return Kind == ENodeLoop || Kind == ENodeBranch ? nullptr : static_cast<TypedNode *>(this);
}
inline LoopNode *IntermNode::getAsLoopNode() {
  return Kind == ENodeLoop ? static_cast<LoopNode *>(this) : nullptr;
}
inline BranchNode *IntermNode::getAsBranchNode() {
  return Kind == ENodeBranch ? static_cast<BranchNode *>(this) : nullptr;
}
inline SymbolNode *IntermNode::getAsSymbolNode() {
  return Kind == ENodeSymbol ? static_cast<SymbolNode *>(this) : nullptr;
}
inline ConstantUnionNode *IntermNode::getAsConstantUnion() {
  return Kind == ENodeConstantUnion ? static_cast<ConstantUnionNode *>(this) : nullptr;
}
inline BinaryNode *IntermNode::getAsBinaryNode() {
  return Kind == ENodeBinary ? static_cast<BinaryNode *>(this) : nullptr;
}
inline UnaryNode *IntermNode::getAsUnaryNode() {
  return Kind == ENodeUnary ? static_cast<UnaryNode *>(this) : nullptr;
}
inline AggregateNode *IntermNode::getAsAggregate() {
  return Kind == ENodeAggregate ? static_cast<AggregateNode *>(this) : nullptr;
}
inline SelectionNode *IntermNode::getAsSelectionNode() {
  return Kind == ENodeSelection ? static_cast<SelectionNode *>(this) : nullptr;
}

/// The node as a `case` or `default` of a switch; null for another one.
inline BranchNode *getAsLabel(IntermNode *Node) {
  BranchNode *Branch = Node->getAsBranchNode();
  bool IsLabel = Branch && (Branch->getFlowOp() == EOpCase || Branch->getFlowOp() == EOpDefault);
  return IsLabel ? Branch : nullptr;
}

/// The variable that an expression is a part of; null for a value.
inline SymbolNode *getVariable(TypedNode *Node) {
  while (BinaryNode *Part = Node->getAsBinaryNode())
    Node = Part->getLeft();
  return Node->getAsSymbolNode();
}

/// A node and the rest of its row.
template <typename NodeT> llvm::SmallVector<NodeT *, 8> getRow(NodeT *Node) {
  llvm::SmallVector<NodeT *, 8> Row = {Node};
  while (IntermNode *Next = Row.back()->getNextInRow())
    Row.push_back(static_cast<NodeT *>(Next));
  return Row;
}

/// What a walk over the tree does with each kind of node. Derive from it to keep a state. A visitor
/// that is null is passed over. One that returns false before the children keeps the walk out of
/// them.
struct TreeTraverser {
  void (*visitSymbol)(SymbolNode *, TreeTraverser *) = nullptr;
  void (*visitConstantUnion)(ConstantUnionNode *, TreeTraverser *) = nullptr;
  bool (*visitBinary)(bool PreVisit, BinaryNode *, TreeTraverser *) = nullptr;
  bool (*visitUnary)(bool PreVisit, UnaryNode *, TreeTraverser *) = nullptr;
  bool (*visitSelection)(bool PreVisit, SelectionNode *, TreeTraverser *) = nullptr;
  bool (*visitAggregate)(bool PreVisit, AggregateNode *, TreeTraverser *) = nullptr;
  bool (*visitLoop)(bool PreVisit, LoopNode *, TreeTraverser *) = nullptr;
  bool (*visitBranch)(bool PreVisit, BranchNode *, TreeTraverser *) = nullptr;

  uint32_t depth = 0;
  bool preVisit = true;
  bool postVisit = false;
  bool rightToLeft = false;
};

/// Writes the tree as text to the file BaseName + ".ast".
void dumpTree(IntermNode *Root, const char *BaseName);
/// The same text.
std::string getTreeText(IntermNode *Root);
/// "uniform 3-component vector of float"
std::string getCompleteTypeString(const GlslType &Type);

/// The size of each dimension, the outermost first, also where the type has no list of them.
llvm::SmallVector<uint32_t, 4> getDimensions(const GlslType &Type);
void setDimensions(GlslType &Type, llvm::ArrayRef<uint32_t> Dimensions);

/// Whether two types are the same but for qualifier, precision and layouts.
bool operator==(const GlslType &A, const GlslType &B);
inline bool operator!=(const GlslType &A, const GlslType &B) { return !(A == B); }

} // namespace zcc

#endif
