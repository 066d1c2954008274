//===- AST_Patcher.cpp - Prepares a finished tree for the code generator --===//

#include "Frontend/GLSL/CodeGen/AST_Patcher.h"
#include "Frontend/GLSL/CodeGen/TreePasses.h"

using namespace llvm;

namespace zcc {

// Reshapes a finished tree so that main holds what must happen at its start, then runs two passes
// over the result. Global declarations move into main first; geometry shaders then get defaults
// for two outputs at the front of a sequence in main. markEffects and setPrecisions come last, so
// they also see the moved and new nodes. A tree without main gets only these two passes.
void AST_Patcher::run(IntermNode *Root) {
  AggregateNode *List = Root->getAsAggregate();
  if (AggregateNode *Main = List ? findMain(List) : nullptr) {
    if (Main != List)
      moveGlobalDeclarations(List, Main);
    if (Context.stage == GlslGeometry)
      assignGeometryDefaults(Main);
  }
  invalidTcsIndex = !markEffects(Root, Context);
  setPrecisions(Root, Context, Masks);
}

/// Root is `main` itself when there is nothing else.
AggregateNode *AST_Patcher::findMain(AggregateNode *Root) {
  if (Root->isMainDefinition())
    return Root;
  for (IntermNode *Child : Root->getSequence())
    if (AggregateNode *Function = Child->getAsAggregate(); Function && Function->isMainDefinition())
      return Function;
  return nullptr;
}

/// They run before the body, in their order.
void AST_Patcher::moveGlobalDeclarations(AggregateNode *Root, AggregateNode *Main) {
  auto &All = Root->getSequence(), &Parts = Main->getSequence();
  // Functions and nodes that aren't aggregates stay. From A, f, B, main the root keeps f and main,
  // and A and B move in their order.
  auto Declarations = std::stable_partition(All.begin(), All.end(), [](IntermNode *Child) {
    AggregateNode *List = Child->getAsAggregate();
    return !List || List->getOp() == EOpFunction;
  });
  // Main must already have a first part, which stays in front. The insert comes before the erase
  // because the erase invalidates the range.
  Parts.insert(Parts.begin() + 1, Declarations, All.end());
  All.erase(Declarations, All.end());
}

/// `gl_Layer = 0; gl_ViewportIndex = 0;` for shaders that set them for some vertices only.
void AST_Patcher::assignGeometryDefaults(AggregateNode *Main) {
  SmallVector<IntermNode *, 2> Assignments;
  for (StringRef Name : {"gl_Layer", "gl_ViewportIndex"}) {
    SymbolBase *Found = Context.symbolTable.find(Name);
    VariableSymbol *Variable = Found ? Found->getAsVariable() : nullptr;
    // A name that the table doesn't know as a variable gets no default.
    if (!Variable)
      continue;
    GlslType Int(BasicType::Int, EvqConst);
    Int.precision = EvpqHigh;
    ConstantUnion *Zero = newConstantCells(1);
    *Zero = ConstantUnion::getInt(0);
    auto *Assignment = new BinaryNode(EOpAssign);
    Assignment->setLeft(new SymbolNode(Variable->uniqueId, Variable->name, Variable->type));
    Assignment->setRight(new ConstantUnionNode(Zero, Int));
    Assignment->setType(GlslType(BasicType::Float, EvqTemporary));
    Assignments.push_back(Assignment);
  }
  auto &Parts = Main->getSequence();
  AggregateNode *Body = Parts.size() > 1 ? Parts.back()->getAsAggregate() : nullptr;
  if (!Body) {
    Body = new AggregateNode(EOpSequence);
    Parts.push_back(Body);
  }
  // They go to the front, so the shader's own writes in this sequence come later and win.
  Body->getSequence().insert(Body->getSequence().begin(), Assignments.begin(), Assignments.end());
}

} // namespace zcc
