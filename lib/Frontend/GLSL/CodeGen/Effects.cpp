//===- Effects.cpp - What happens only where the shader asks for it -------===//
//
// For `a && b` the code generator may compute b in any case, when nobody can tell. So each node
// says two things about itself and all below it.
//
// It has a side effect when
//
//   1. it writes: assignments, `++`, atomics, image stores, `out` arguments
//   2. others wait for it, or see it: barriers, emitted vertices
//   3. it calls a function that changes more than its own variables or discards, or one that is
//      defined later
//   4. it may read in front of an array: `i > 0 && a[i - 1] < x`
//
// It is dear when it may not end, may cost much, or reads memory: calls, texels, images, storage
// buffers, atomic counters, and whatever is picked by an index that isn't constant.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Builtins/BuiltinFunctions.h"
#include "Frontend/GLSL/CodeGen/TreePasses.h"
#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Frontend/GLSL/Semantics/TextureShape.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/ADT/StringMap.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// What a node does itself
//===----------------------------------------------------------------------===//

/// Nobody sees what a function does to its own variables.
static bool isLocalVariable(TypedNode *Node) {
  SymbolNode *Variable = getVariable(Node);
  unsigned Q = Variable ? Variable->getQualifier() : unsigned(EvqGlobal);
  return Q == EvqTemporary || (Q >= EvqIn && Q <= EvqConstIn);
}

/// In front of an array lies the memory of others, or nothing at all. Buffers, uniforms and vectors
/// know how long they are.
static bool mayLeaveArray(BinaryNode &Node) {
  if (Node.getOp() != EOpIndexIndirect || !Node.getLeft()->isArray())
    return false;
  SymbolNode *Variable = getVariable(&Node);
  unsigned Q = Variable ? Variable->getQualifier() : unsigned(EvqTemporary);
  return Q == EvqTemporary || Q == EvqGlobal || Q == EvqShared || (Q >= EvqIn && Q <= EvqConstIn);
}

/// Arrays lie in memory, or have a register that is chosen at run time.
static bool hasUnknownIndex(const BinaryNode &Node) {
  const Operator Op = Node.getOp();
  return (Op == EOpIndexIndirect || Op == EOpIndexUniformBuffer || Op == EOpIndexStorageBuffer) &&
         !Node.getRight()->getAsConstantUnion();
}

/// Changes something, or lets others change it.
static bool hasEffect(Operator Op) {
  const OperatorKind Kind = getKind(Op);
  return Kind == OperatorKind::ImageStore || Kind == OperatorKind::ImageAtomic ||
         Kind == OperatorKind::Atomic || Kind == OperatorKind::Event;
}

static bool readsTexel(const AggregateNode &Node) {
  return (Node.getOp() == EOpTexture && !(Node.textureShape & TextureShape::Size)) ||
         getKind(Node.getOp()) == OperatorKind::ImageLoad;
}

/// Some of its parts may not be evaluated.
static bool mayPassOver(IntermNode &Node) {
  BinaryNode *Test = Node.getAsBinaryNode();
  return Node.getAsSelectionNode() ||
         (Test && (Test->getOp() == EOpLogicalAnd || Test->getOp() == EOpLogicalOr));
}

//===----------------------------------------------------------------------===//
// Matrices in variables
//===----------------------------------------------------------------------===//

static bool isUniform(const TypedNode &Node, SymbolNode *Variable) {
  const unsigned Q = Variable ? Variable->getQualifier() : unsigned(EvqTemporary);
  return !Node.isDear && (Q == EvqUniform || Q == EvqUniformMember || Q == EvqUniformBuffer);
}

/// Adds the matrices whose product Node is. Returns false when one may change, or there are many.
static bool addFactors(TypedNode *Node, PoolVector<TypedNode *> &Factors) {
  constexpr size_t MostFactors = 8; // a few squares of squares have thousands
  if (Factors.size() >= MostFactors)
    return false;
  if (SymbolNode *Variable = Node->getAsSymbolNode(); Variable && Variable->factors) {
    Factors.insert(Factors.end(), Variable->factors->begin(), Variable->factors->end());
    return Factors.size() <= MostFactors;
  }
  BinaryNode *Product = Node->getAsBinaryNode();
  if (!Product || Product->getOp() != EOpMatrixTimesMatrix) {
    Factors.push_back(Node);
    const bool IsPart = !Product || getKind(Product->getOp()) == OperatorKind::Index;
    return IsPart && isUniform(*Node, getVariable(Node));
  }
  const SmallVector<BinaryNode *, 8> Row = getRow(Product);
  return addFactors(Row.back()->getLeft(), Factors) && all_of(reverse(Row), [&](BinaryNode *Part) {
           return Part->getOp() == EOpMatrixTimesMatrix && addFactors(Part->getRight(), Factors);
         });
}

//===----------------------------------------------------------------------===//
// The walk
//===----------------------------------------------------------------------===//

namespace {

/// Comes to each node behind its parts.
class EffectMarker : TreeTraverser {
public:
  explicit EffectMarker(ParseContext &Context);
  bool run(IntermNode *Root);

private:
  template <auto Visit, typename NodeT>
  static bool call(bool IsBefore, NodeT *Node, TreeTraverser *This) {
    auto *Marker = static_cast<EffectMarker *>(This);
    if (mayPassOver(*Node))
      Marker->Depth += IsBefore ? 1 : -1;
    if (!IsBefore)
      (Marker->*Visit)(Node);
    return true;
  }
  void markBinary(BinaryNode *Node);
  void markUnary(UnaryNode *Node);
  void markAggregate(AggregateNode *Node);
  void markCall(AggregateNode *Node);
  void markSelection(SelectionNode *Node);
  void markBranch(BranchNode *Node);

  void noteWrite(IntermNode *Node, TypedNode *Target);
  void noteMatrix(IntermNode *Node, TypedNode *Target);
  void noteEffect(IntermNode *Node, bool IsLocal);

  ParseContext &Context;
  /// The functions so far, and whether a call of them can be left out.
  StringMap<bool> FunctionEffects;
  /// What the matrices that have been written so far hold, when that is a product of uniforms.
  DenseMap<uint32_t, const PoolVector<TypedNode *> *> Products;
  unsigned Depth = 0;         ///< of loops and choices
  bool CurrentEffect = false; ///< of the function around the node
  bool WritesOthers = false;
};

} // namespace

EffectMarker::EffectMarker(ParseContext &Context) : Context(Context) {
  postVisit = true;
  visitSymbol = [](SymbolNode *Node, TreeTraverser *This) {
    Node->isDear |= Node->isInSSBO();
    Node->factors = static_cast<EffectMarker *>(This)->Products.lookup(Node->getId());
  };
  visitBinary = call<&EffectMarker::markBinary>;
  visitUnary = call<&EffectMarker::markUnary>;
  visitAggregate = call<&EffectMarker::markAggregate>;
  visitSelection = call<&EffectMarker::markSelection>;
  visitBranch = call<&EffectMarker::markBranch>;
  visitLoop = [](bool IsBefore, LoopNode *, TreeTraverser *This) {
    static_cast<EffectMarker *>(This)->Depth += IsBefore ? 1 : -1;
    return true;
  };
}

bool EffectMarker::run(IntermNode *Root) {
  Root->traverse(*this);
  return !WritesOthers;
}

/// Evaluating a node evaluates its parts.
static void takeMarks(TypedNode &Node, ArrayRef<IntermNode *> Parts) {
  Node.isDear |= Node.isInSSBO();
  for (const IntermNode *Part : Parts)
    if (Part) {
      Node.sideEffect |= Part->sideEffect;
      Node.isDear |= Part->isDear;
    }
}

void EffectMarker::noteEffect(IntermNode *Node, bool IsLocal) {
  Node->sideEffect = true;
  CurrentEffect |= !IsLocal;
}

/// What stands behind in the text mustn't matter: shaders with the same text for their position
/// must give the same bits. Nor must what the variable held before. So a matrix holds its product
/// from a write that always happens to the next one. Not when a loop writes it: the next round may
/// make it of what stands behind.
void EffectMarker::noteMatrix(IntermNode *Node, TypedNode *Target) {
  SymbolNode *Variable = getVariable(Target);
  if (!Variable || !Variable->isMatrix() || Variable->getQualifier() != EvqTemporary)
    return;
  const PoolVector<TypedNode *> *&Known = Products[Variable->getId()];
  Known = nullptr;
  BinaryNode *Assignment = Node->getAsBinaryNode();
  if (Depth || Target != Variable || !Assignment || Assignment->getOp() != EOpAssign ||
      Assignment->getRight()->isArray())
    return;
  auto *Factors = newInPool<PoolVector<TypedNode *>>();
  if (addFactors(Assignment->getRight(), *Factors))
    Known = Factors;
}

/// In a control shader an invocation writes its own vertex: v[gl_InvocationID].
void EffectMarker::noteWrite(IntermNode *Node, TypedNode *Target) {
  noteMatrix(Node, Target);
  noteEffect(Node, isLocalVariable(Target));
  if (Context.stage != GlslTessControl)
    return;
  for (BinaryNode *Part = Target->getAsBinaryNode(); Part;
       Part = Part->getLeft()->getAsBinaryNode()) {
    SymbolNode *Output = Part->getLeft()->getAsSymbolNode();
    if (!Output ||
        (Output->getQualifier() != EvqOutput && Output->getQualifier() != EvqInterfaceBlockOut))
      continue;
    SymbolNode *Index = Part->getRight()->getAsSymbolNode();
    if (Index && Index->getSymbol() == "gl_InvocationID")
      continue;
    Context.error(Target->getLine() ? Target->getLine() : Node->getLine(),
                  "Invalid Index on TCS Per-Vertex Output", Output->getSymbol());
    WritesOthers = true;
  }
}

void EffectMarker::markBinary(BinaryNode *Node) {
  takeMarks(*Node, {Node->getLeft(), Node->getRight()});
  Node->isDear |= hasUnknownIndex(*Node);
  if (isAssignment(Node->getOp()))
    noteWrite(Node, Node->getLeft());
  else if (mayLeaveArray(*Node))
    noteEffect(Node, false);
}

void EffectMarker::markUnary(UnaryNode *Node) {
  const Operator Op = Node->getOp();
  takeMarks(*Node, {Node->getOperand()});
  if (getKind(Op) == OperatorKind::Step)
    noteWrite(Node, Node->getOperand());
  else if (Op == EOpAtomicCounterIncrement || Op == EOpAtomicCounterDecrement)
    noteEffect(Node, false);
  Node->isDear |= Op == EOpAtomicCounter;
}

void EffectMarker::markAggregate(AggregateNode *Node) {
  const Operator Op = Node->getOp();
  auto &Parts = Node->getSequence();
  if (Op == EOpFunction) {
    FunctionEffects[Node->getName()] = std::exchange(CurrentEffect, false);
    return;
  }
  takeMarks(*Node, {Parts.data(), Parts.size()});
  if (Op == EOpFunctionCall)
    return markCall(Node);
  if (hasEffect(Op))
    noteEffect(Node, false);
  const BuiltinOperator Known = getBuiltinOperators().lookup(Op);
  for (unsigned I = 0; I != Known.NumOut; ++I)
    noteWrite(Node, Parts[Known.FirstOut + I]->getAsTyped());
  Node->isDear |= readsTexel(*Node);
}

void EffectMarker::markCall(AggregateNode *Node) {
  Node->isDear = true;
  auto Callee = FunctionEffects.find(Node->getName());
  if (Callee == FunctionEffects.end() || Callee->second)
    noteEffect(Node, false);
  for (auto [Argument, Qualifier] : zip(Node->getSequence(), Node->getParameterQualifiers()))
    if (Qualifier == EvqOut || Qualifier == EvqInOut)
      noteWrite(Node, Argument->getAsTyped());
}

void EffectMarker::markSelection(SelectionNode *Node) {
  takeMarks(*Node, {Node->getCondition(), Node->getTrueBlock(), Node->getFalseBlock()});
}

void EffectMarker::markBranch(BranchNode *Node) { CurrentEffect |= Node->getFlowOp() == EOpKill; }

bool markEffects(IntermNode *Root, ParseContext &Context) {
  return EffectMarker(Context).run(Root);
}

} // namespace zcc
