//===- TreeBuilder.h - Makes the nodes of the syntax tree -----------------===//
//
// Nobody else allocates nodes while a shader is parsed. A method that builds an
// operator converts the operands, tests their types, computes the type of the result,
// and returns a constant when all operands are constant. It returns null when the
// operands don't fit; the caller then says so in its own words.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_SEMANTICS_TREEBUILDER_H
#define ZCC_FRONTEND_GLSL_SEMANTICS_TREEBUILDER_H

#include "Frontend/GLSL/Semantics/Tree.h"

namespace zcc {

class ParseContext;

/// Components that a swizzle chooses.
struct SwizzleSelector {
  uint32_t offsets[4] = {};
  uint32_t count = 0;
};

/// The type that a constructor of a scalar gives; Void for all other operators.
unsigned getScalarOfConstructor(Operator Op);

class TreeBuilder {
public:
  TreeBuilder(InfoSink &Sink, bool ImplicitConversions)
      : infoSink(Sink), implicitConversions(ImplicitConversions) {}

  // Operators.
  TypedNode *makeBinaryOperation(Operator Op, TypedNode *Left, TypedNode *Right, uint32_t Location,
                                 const ParseContext &Context);
  TypedNode *makeAssignment(Operator Op, TypedNode *Left, TypedNode *Right, uint32_t Location,
                            bool AllowSpecialTypes = false);
  TypedNode *AddUnaryMath(Operator Op, IntermNode *Operand, uint32_t Location);
  /// A bare node: the caller sets its type.
  BinaryNode *makeIndexNode(Operator Op, TypedNode *Base, TypedNode *Index, uint32_t Location);
  /// The node as a value of the type that Op needs besides one of Target's type.
  TypedNode *convertNode(Operator Op, const GlslType &Target, TypedNode *Node,
                         bool AllowSpecialTypes = false);
  ConstantUnionNode *convertConstantNode(unsigned TargetBasicType, ConstantUnionNode *Node);

  // Lists. A list is an aggregate with EOpNull until setAggregateOp says what it is.
  TypedNode *setAggregateOp(IntermNode *Node, Operator Op, uint32_t Location);
  AggregateNode *appendToAggregate(IntermNode *Left, IntermNode *Right, uint32_t Location,
                                   AggregateNode *Aggregate = nullptr);
  AggregateNode *wrapInAggregate(IntermNode *Node, uint32_t Location);

  // Selection and flow.
  IntermNode *makeIfNode(TypedNode *Condition, IntermNode *TrueBranch, IntermNode *FalseBranch,
                         uint32_t Location);
  TypedNode *makeConditionalNode(TypedNode *Condition, TypedNode *TrueExpr, TypedNode *FalseExpr,
                                 uint32_t Location);
  SelectionNode *makeSwitchNode(TypedNode *Condition, IntermNode *Body, uint32_t Location);
  TypedNode *makeCommaNode(TypedNode *Left, TypedNode *Right, uint32_t Location, bool KeepConstant);
  LoopNode *makeLoopNode(IntermNode *Body, TypedNode *Condition, TypedNode *Terminal,
                         bool TestFirst, uint32_t Location);
  BranchNode *makeBranchNode(Operator FlowOp, uint32_t Location) {
    return makeBranchNode(FlowOp, nullptr, Location);
  }
  BranchNode *makeBranchNode(Operator FlowOp, TypedNode *Expression, uint32_t Location);

  // Leaves.
  SymbolNode *makeSymbolNode(uint32_t Id, llvm::StringRef Name, const GlslType &Type,
                             StorageKind Storage, uint32_t Location, bool IsInout);
  ConstantUnionNode *makeConstantNode(ConstantUnion *Cells, const GlslType &Type,
                                      uint32_t Location);
  /// A constant of one component.
  ConstantUnionNode *makeScalarConstant(ConstantUnion Cell, uint32_t Location);
  AggregateNode *makeSwizzleSelector(const SwizzleSelector &Selector, uint32_t Location);

  /// The value of a built-in function whose arguments are all constant, or null.
  ConstantUnionNode *foldBuiltInCall(Operator Op, const PoolVector<IntermNode *> &Operands);

  /// Gives the root of a complete tree its operator.
  void finishTree(IntermNode *Root);

  InfoSink &infoSink;
  bool implicitConversions;
  /// The deepest node so far.
  uint32_t treeDepth = 0;

private:
  /// Keeps IntermNode::depth. Returns Node.
  template <typename T> T *linked(T *Node, std::initializer_list<IntermNode *> Children) {
    updateDepth(*Node, Children);
    return Node;
  }
  void updateDepth(IntermNode &Node, std::initializer_list<IntermNode *> Children);
  BinaryNode *makeBinaryNode(Operator Op, TypedNode *Left, TypedNode *Right, uint32_t Location);
};

} // namespace zcc

#endif
