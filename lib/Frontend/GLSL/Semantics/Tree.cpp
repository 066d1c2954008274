//===- Tree.cpp - The syntax tree of a GLSL shader ------------------------===//

#include "Frontend/GLSL/Semantics/Tree.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/Support/MathExtras.h"
#include <array>
#include <cassert>
#include <cstring>

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Constants
//===----------------------------------------------------------------------===//

ConstantUnion ConstantUnion::getFloat(float F) { return {FloatToBits(F), BasicType::Float}; }
float ConstantUnion::asFloat() const { return BitsToFloat(value); }

// The types must match before the values count: an int 1 and a uint 1 differ. Floats follow the
// rules of IEEE comparison, so 0.0 equals -0.0 though their bits differ, and a NaN equals nothing,
// itself included.
bool ConstantUnion::operator==(const ConstantUnion &Other) const {
  if (type != Other.type)
    return false;
  if (type == BasicType::Float)
    return asFloat() == Other.asFloat();
  // Only the lowest byte of a bool counts, and any value but zero in it is true. Cells with the
  // bits 1 and 2 are equal bools.
  return type == BasicType::Bool ? asBool() == Other.asBool() : value == Other.value;
}

ConstantUnion *newConstantCells(unsigned N) {
  // At least one cell is requested, so N = 0 still asks for memory of a real size. Only the N
  // cells that were asked for are initialized.
  auto *newCstUnion = static_cast<ConstantUnion *>(
      GetThreadPoolAllocator()->allocate(size_t(std::max(N, 1u)) * sizeof(ConstantUnion)));
  assert(newCstUnion && "OOM");
  std::fill_n(newCstUnion, N, ConstantUnion());
  return newCstUnion;
}

//===----------------------------------------------------------------------===//
// Types
//===----------------------------------------------------------------------===//

SmallVector<uint32_t, 4> getDimensions(const GlslType &Type) {
  if (!Type.isArray())
    return {};
  // The list wins over arraySize where there is one. Without it the type has a single dimension,
  // so an unsized array gives {0} and not an empty result, which stands for a type that is no
  // array.
  if (Type.arrayDimensions && !Type.arrayDimensions->empty())
    return {Type.arrayDimensions->begin(), Type.arrayDimensions->end()};
  return {Type.arraySize};
}

// Keeps the three array fields in step: arraySize repeats the outermost dimension, so {3, 2} gives
// arraySize 3. An empty list turns the type into one that is no array.
void setDimensions(GlslType &Type, ArrayRef<uint32_t> Dimensions) {
  Type.array = !Dimensions.empty();
  Type.arraySize = Type.array ? Dimensions.front() : 0;
  Type.arrayDimensions = nullptr;
  if (Type.array) {
    // A new list is made instead of changing the old one, since copies of the type may still point
    // to that. It also lets Dimensions refer to the old list.
    Type.arrayDimensions = GlslType::newArrayDimensions();
    Type.arrayDimensions->assign(Dimensions.begin(), Dimensions.end());
  }
}

/// Two structures are the same when they have the same name and the same members. Copies of a
/// structure have lists of their own, and scopes can have structures of one name.
static bool isSameStructure(const GlslType &A, const GlslType &B) {
  // This also covers two types without a structure, as both pointers are null then.
  if (A.structure == B.structure)
    return true;
  if (!A.isStruct() || !B.isStruct() || !A.structure || !B.structure || !A.typeName ||
      !B.typeName || *A.typeName != *B.typeName)
    return false;
  // Lists of different length are unequal. Members are compared with the operator== below, which
  // comes back here for nested structures; it looks at types only.
  return std::equal(A.structure->begin(), A.structure->end(), B.structure->begin(),
                    B.structure->end(), [](const TypeListEntry &MemberA, const TypeListEntry &B) {
                      return *MemberA.type == *B.type;
                    });
}

// Dimensions are compared through getDimensions, so an array of 3 without a list equals one whose
// list is {3}.
bool operator==(const GlslType &A, const GlslType &B) {
  return A.basicType == B.basicType && A.nominalSize == B.nominalSize && A.matrix == B.matrix &&
         A.matrixRows == B.matrixRows && A.array == B.array &&
         (!A.array || getDimensions(A) == getDimensions(B)) && isSameStructure(A, B);
}

//===----------------------------------------------------------------------===//
// Walks
//===----------------------------------------------------------------------===//

/// Operands of `%` may be converted later, which would take a row apart.
static bool hasRows(Operator Op) {
  // An index and an assignment end a row: their operands are walked as ordinary children.
  return getKind(Op) != OperatorKind::Index && !isAssignment(Op) && Op != EOpMod;
}

IntermNode *IntermNode::getNextInRow() {
  if (BinaryNode *Node = getAsBinaryNode()) {
    // The operators of a row needn't be the same: `a * b + c` is one, too. The left operand must
    // be set, as it is looked into without a test.
    if (!hasRows(Node->getOp()))
      return nullptr;
    BinaryNode *Left = Node->getLeft()->getAsBinaryNode();
    return Left && hasRows(Left->getOp()) ? Left : nullptr;
  }
  SelectionNode *Node = getAsSelectionNode();
  SelectionNode *Else =
      Node && Node->getFalseBlock() ? Node->getFalseBlock()->getAsSelectionNode() : nullptr;
  // The type keeps statements and expressions apart. An `if` has type void, so a float `b ? x :
  // y;` in its else branch starts a row of its own.
  const bool IsRow = Else && !Else->isSwitch() && !Else->isArray() && !Else->isStruct() &&
                     Else->getBasicType() == Node->getBasicType();
  return IsRow ? Else : nullptr;
}

// The children in the order of the source fields, null ones included: an `if` without `else` gives
// a null at the end. Leaves give an empty list.
static SmallVector<IntermNode *, 4> getChildren(IntermNode *Parent) {
  if (BinaryNode *Node = Parent->getAsBinaryNode())
    return {Node->getLeft(), Node->getRight()};
  if (UnaryNode *Node = Parent->getAsUnaryNode())
    return {Node->getOperand()};
  if (AggregateNode *Node = Parent->getAsAggregate())
    return {Node->getSequence().begin(), Node->getSequence().end()};
  if (SelectionNode *Node = Parent->getAsSelectionNode())
    return {Node->getCondition(), Node->getTrueBlock(), Node->getFalseBlock()};
  if (LoopNode *Node = Parent->getAsLoopNode())
    return {Node->getCondition(), Node->getBody(), Node->getTerminal()};
  if (BranchNode *Node = Parent->getAsBranchNode())
    return {Node->getExpression()};
  return {};
}

static bool callVisitor(TreeTraverser &T, bool PreVisit, IntermNode *Node) {
  // A missing visitor counts as one that returned true, so the walk goes on into the children.
  auto Call = [&](auto *Visitor, auto *Node) { return !Visitor || Visitor(PreVisit, Node, &T); };
  switch (Node->getNodeType()) {
  case ENodeSymbol:
    if (T.visitSymbol)
      T.visitSymbol(Node->getAsSymbolNode(), &T);
    return true;
  case ENodeConstantUnion:
    if (T.visitConstantUnion)
      T.visitConstantUnion(Node->getAsConstantUnion(), &T);
    return true;
  case ENodeBinary:
    return Call(T.visitBinary, Node->getAsBinaryNode());
  case ENodeUnary:
    return Call(T.visitUnary, Node->getAsUnaryNode());
  case ENodeAggregate:
    return Call(T.visitAggregate, Node->getAsAggregate());
  case ENodeSelection:
    return Call(T.visitSelection, Node->getAsSelectionNode());
  case ENodeLoop:
    return Call(T.visitLoop, Node->getAsLoopNode());
  case ENodeBranch:
    return Call(T.visitBranch, Node->getAsBranchNode());
  }
  llvm_unreachable("a node of no kind");
}

/// Calls the visitor of a node before its children, walks them one level deeper, calls it again.
bool IntermNode::traverse(TreeTraverser &T) {
  struct Step {
    IntermNode *Node;
    bool IsBehind; ///< its children have been walked
  };
  // The stack is on the heap when it grows, so a long row can't exhaust that of the thread. For `a
  // + b` with both visits the order is: +, a, b, + again.
  SmallVector<Step, 32> Steps = {{this, false}};
  bool Result = true;
  while (!Steps.empty()) {
    auto [Node, IsBehind] = Steps.pop_back_val();
    if (IsBehind) {
      // The level goes back before the second call, so a visitor sees the same depth both times.
      --T.depth;
      Result = !T.postVisit || callVisitor(T, false, Node);
      continue;
    }
    // Nodes that the visitor puts in as new children are therefore not walked; the old ones are.
    SmallVector<IntermNode *, 4> Children = getChildren(Node); // a visitor may change them
    const bool IsLeaf = Node->getAsSymbolNode() || Node->getAsConstantUnion();
    // Leaves are visited once, and even when preVisit is off.
    Result = (!IsLeaf && !T.preVisit) || callVisitor(T, true, Node);
    // A node that refuses its children gets no second call either, and the depth stays as it was.
    if (!Result || IsLeaf)
      continue;
    ++T.depth;
    // Lies under the children on the stack, so it comes off when all of them are done. That of the
    // root comes off last, which makes its result the returned one.
    Steps.push_back({Node, true});
    if (!T.rightToLeft)
      std::reverse(Children.begin(), Children.end()); // the last one comes off first
    for (IntermNode *Child : Children)
      if (Child)
        Steps.push_back({Child, false});
  }
  return Result;
}

//===----------------------------------------------------------------------===//
// Types of nodes
//===----------------------------------------------------------------------===//

/// The last types that nodes got, each at a place that follows from what it is.
using TypeTable = std::array<const GlslType *, 256>;

// Null while no TypeSharing exists on this thread. The destructor sets null and doesn't bring back
// an earlier table, so two of them mustn't be nested.
static thread_local TypeTable *RecentTypes = nullptr;

TypeSharing::TypeSharing() { RecentTypes = newInPool<TypeTable>(TypeTable{}); }
TypeSharing::~TypeSharing() { RecentTypes = nullptr; }

const GlslType *TypedNode::shareType(const GlslType &Type) {
  if (!RecentTypes)
    return new GlslType(Type);
  // The copy fits only while the size of GlslType is a multiple of 8.
  std::array<uint64_t, sizeof(Type) / sizeof(uint64_t)> Words;
  std::memcpy(&Words, &Type, sizeof(Type));
  uint64_t Hash = 0;
  for (const uint64_t Word : Words)
    Hash ^= Word;
  // The product's top 8 bits are the place, 0 to 255, which is just the size of the table. The
  // reference lets the next lines overwrite the entry.
  const GlslType *&Recent = (*RecentTypes)[Hash * 0x9E3779B97F4A7C15 >> 56];
  // All bytes must agree, so qualifier and precision count here, unlike in operator==. Another
  // type at the same place pushes the old one out of the table, but nodes that have it keep it.
  if (!Recent || std::memcmp(Recent, &Type, sizeof(Type)) != 0)
    Recent = new GlslType(Type);
  return Recent;
}

// One object for all operators whose type isn't known yet. It must not be changed through a node.
const GlslType *TypedNode::getOpenType() {
  static const GlslType Type(BasicType::Float, EvqTemporary);
  return &Type;
}

GlslType &TypedNode::makeOwnType() {
  // The current type may belong to other nodes and the table, so it is copied before anyone writes
  // to it. A later setType makes the node point elsewhere, and the returned reference no longer
  // concerns it.
  auto *Own = new GlslType(*type);
  type = Own;
  return *Own;
}

//===----------------------------------------------------------------------===//
// Copies
//===----------------------------------------------------------------------===//

IntermNode *IntermNode::copyNode() {
  switch (Kind) {
  case ENodeSymbol: {
    // Changes through a reference from makeOwnType would otherwise show in the copy, too.
    auto *Copy = new SymbolNode(*getAsSymbolNode());
    Copy->setType(Copy->getType()); // the original may have one of its own
    return Copy;
  }
  case ENodeConstantUnion:
    return new ConstantUnionNode(*getAsConstantUnion());
  case ENodeBinary:
    return new BinaryNode(*getAsBinaryNode());
  case ENodeUnary:
    return new UnaryNode(*getAsUnaryNode());
  case ENodeAggregate:
    // The copy points to the same function record. setName gives it another one, but addParameter
    // before that changes the record for both.
    return new AggregateNode(*getAsAggregate());
  case ENodeSelection:
    return new SelectionNode(*getAsSelectionNode());
  case ENodeLoop:
    return new LoopNode(*getAsLoopNode());
  case ENodeBranch:
    return new BranchNode(*getAsBranchNode());
  }
  llvm_unreachable("a node of no kind");
}

void IntermNode::replaceChildren(function_ref<IntermNode *(IntermNode *)> Replace) {
  auto Any = [&](IntermNode *Child) { return Child ? Replace(Child) : nullptr; };
  // Replace must not return null for a typed child, and a loop or branch in its place becomes
  // null. Null children are never handed to it.
  auto Typed = [&](TypedNode *Child) { return Child ? Replace(Child)->getAsTyped() : nullptr; };
  switch (Kind) {
  case ENodeSymbol:
  case ENodeConstantUnion:
    return;
  case ENodeBinary: {
    BinaryNode *Node = getAsBinaryNode();
    Node->setLeft(Typed(Node->getLeft()));
    return Node->setRight(Typed(Node->getRight()));
  }
  case ENodeUnary: {
    UnaryNode *Node = getAsUnaryNode();
    return Node->setOperand(Typed(Node->getOperand()));
  }
  case ENodeAggregate:
    for (IntermNode *&Child : getAsAggregate()->getSequence())
      Child = Any(Child);
    return;
  case ENodeSelection: {
    SelectionNode *Node = getAsSelectionNode();
    Node->setCondition(Typed(Node->getCondition()));
    Node->setTrueBlock(Any(Node->getTrueBlock()));
    return Node->setFalseBlock(Any(Node->getFalseBlock()));
  }
  case ENodeLoop: {
    LoopNode *Node = getAsLoopNode();
    Node->setCondition(Typed(Node->getCondition()));
    Node->setBody(Any(Node->getBody()));
    return Node->setTerminal(Typed(Node->getTerminal()));
  }
  case ENodeBranch: {
    BranchNode *Node = getAsBranchNode();
    return Node->setExpression(Typed(Node->getExpression()));
  }
  }
}

//===----------------------------------------------------------------------===//
// Functions
//===----------------------------------------------------------------------===//

/// A copy of a node gets a record of its own with its own name.
void AggregateNode::setName(StringRef Name) {
  // The qualifiers of the parameters are carried over, and nodes that share the old record keep
  // their name.
  Function = Function ? newInPool<FunctionRecord>(*Function) : newInPool<FunctionRecord>();
  Function->name = Name;
}

bool AggregateNode::isMainDefinition() const {
  // Only what stands before the first dot counts, so `main.x` is a match and `mainImage` is none.
  return getOp() == EOpFunction && getName().split('.').first == "main";
}

ArrayRef<uint32_t> AggregateNode::getParameterQualifiers() const {
  return Function ? ArrayRef<uint32_t>(Function->parameterQualifiers) : None;
}

void AggregateNode::addParameter(uint32_t Qualifier) {
  // There is no record before setName, so that has to be called first.
  Function->parameterQualifiers.push_back(Qualifier);
}

} // namespace zcc
