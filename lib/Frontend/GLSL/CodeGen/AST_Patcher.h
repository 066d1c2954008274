//===- AST_Patcher.h - Prepares a finished tree for the code generator ----===//
//
//   AST_Patcher Patcher(Context, &ForcedFunctions);
//   Patcher.run(Context.parseTreeRoot);
//
// GLSL gives precisions to variables. The patcher gives one to each expression, and
// says where values change theirs. It also moves the initialisers of globals into
// `main`, and marks what can't be left out or done twice.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_GLSL_CODEGEN_AST_PATCHER_H
#define ZCC_FRONTEND_GLSL_CODEGEN_AST_PATCHER_H

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/StringMap.h"

namespace zcc {

class AST_Patcher {
public:
  /// Masks can be null.
  AST_Patcher(ParseContext &Context, const HighpFunctionMasks *Masks);

  void run(IntermNode *Root);

  /// A tessellation control shader writes to an output that isn't its own. No code can be made.
  bool invalidTcsIndex = false;

private:
  void moveGlobalDeclarations(AggregateNode *Root);
  void visit(IntermNode *Node);
  void visitBinary(BinaryNode *Node);
  void visitBehindLeft(BinaryNode *Node);
  void visitUnary(UnaryNode *Node);
  void visitAggregate(AggregateNode *Node);
  void visitSelection(SelectionNode *Node);
  void finishSelection(SelectionNode *Node);
  void visitLoop(LoopNode *Node);
  void visitBranch(BranchNode *Node);

  void beginFunction(AggregateNode *Node);
  void setDefaultPrecisions(unsigned Float, unsigned Int);
  void visitCall(AggregateNode *Node);
  void adaptArguments(AggregateNode *Node, unsigned Precision);
  void assignGeometryDefaults(AggregateNode *Main);
  void noteWrite(IntermNode *Node, TypedNode *Target);
  void noteEffect(IntermNode *Node, bool IsLocal);

  /// The function belongs to a group that a driver can force to high precision.
  bool isKnown(Operator Op) const { return Functions.count(Op); }
  bool isForced(Operator Op) const;
  unsigned getOwnOrDefaultPrecision(TypedNode *Node) const;
  bool passesOpenParts(TypedNode *Node) const;

  ParseContext &Context;
  unsigned DefaultPrecision, DefaultIntPrecision;
  llvm::DenseMap<uint32_t, bool> Functions; ///< whether a known function is forced
  /// The functions so far, and whether a call of them can be left out.
  llvm::StringMap<bool> FunctionEffects;
  bool CurrentEffect = false;
};

} // namespace zcc

#endif
