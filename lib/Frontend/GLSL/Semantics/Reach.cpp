//===- Reach.cpp - What `main` reaches ------------------------------------===//
//
// Apps give their shaders a common file of functions, of which each uses a few. They are
// checked like all others, and then they are gone:
//
//   vec4 far() { gl_FragDepth = 1.0; return texture(shadows[3], p); }     no depth, no sampler
//   void main() { colour = vec4(1.0); }
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/Reach.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

/// The mangled names of those that `main` and global initialisers call.
static DenseSet<StringRef> findReachedFunctions(const ParseContext &Context) {
  DenseSet<StringRef> Reached;
  SmallVector<FunctionSymbol *, 16> Pending;
  for (const auto &Caller : Context.callGraph)
    if (!Caller.first || Caller.first->name == "main")
      Pending.push_back(Caller.first);
  while (!Pending.empty()) {
    auto Calls = Context.callGraph.find(Pending.pop_back_val());
    if (Calls == Context.callGraph.end())
      continue;
    for (FunctionSymbol *Callee : Calls->second)
      if (Reached.insert(Callee->getMangledName()).second)
        Pending.push_back(Callee);
  }
  return Reached;
}

//===----------------------------------------------------------------------===//
// What references have told
//===----------------------------------------------------------------------===//

static bool isDistance(unsigned Q) {
  return Q == EvqClipDistanceIn || Q == EvqClipDistanceOut || Q == EvqCullDistanceIn ||
         Q == EvqCullDistanceOut;
}

namespace {

struct References : TreeTraverser {
  References() {
    visitSymbol = [](SymbolNode *Node, TreeTraverser *This) {
      auto &Found = *static_cast<References *>(This);
      ++Found.Counts[Node->getQualifier()];
      ++Found.Variables[Node->getId()];
      Found.Nodes.insert(Node);
    };
    visitBinary = [](bool, BinaryNode *Node, TreeTraverser *This) {
      auto &Found = *static_cast<References *>(This);
      Found.Selections.insert(Node);
      if (isDistance(Node->getQualifier())) // of gl_in or gl_out
        ++Found.Counts[Node->getQualifier()];
      return true;
    };
  }

  DenseMap<unsigned, uint32_t> Counts;    ///< by qualifier
  DenseMap<uint32_t, uint32_t> Variables; ///< how often each is named, by their ids
  DenseSet<const SymbolNode *> Nodes;
  DenseSet<BinaryNode *> Selections;
};

} // namespace

/// The highest index says how many distances there are.
static void recountDistances(ParseContext &Context, const References &Kept) {
  ClipCullInfo &Info = Context.clipCull;
  Info.clipDistanceIndexMask = Info.cullDistanceIndexMask = 0;
  Info.clipDistanceMaxIndex = Info.cullDistanceMaxIndex = -1;
  Info.clipDistanceMaxRead = Info.cullDistanceMaxRead = -1;
  Info.clipDistanceUsed &=
      Kept.Counts.lookup(EvqClipDistanceIn) + Kept.Counts.lookup(EvqClipDistanceOut) != 0;
  Info.cullDistanceUsed &=
      Kept.Counts.lookup(EvqCullDistanceIn) + Kept.Counts.lookup(EvqCullDistanceOut) != 0;
  for (BinaryNode *Selection : Kept.Selections)
    if (Selection->getOp() == EOpIndexDirect && Selection->getLeft()->getType().isUnsizedArray())
      if (ConstantUnionNode *Index = Selection->getRight()->getAsConstantUnion())
        Context.noteDistance(*Selection->getLeft(), Index->getCells()->asInt());
}

static void forget(ParseContext &Context, References &Dropped, const References &Kept) {
  auto Subtract = [&](uint32_t &Count, std::initializer_list<unsigned> Qualifiers) {
    for (unsigned Q : Qualifiers)
      Count -= std::min(Count, Dropped.Counts.lookup(Q));
  };
  Subtract(Context.frontFacingRefCount, {EvqFace});
  Subtract(Context.fragCoordRefCount, {EvqFragCoord});
  Subtract(Context.fragOutputRefCount, {EvqFragColor, EvqSecondaryFragColor, EvqFragOut});

  auto IsGone = [&](const VariableSymbol *Variable) {
    return Variable && Dropped.Variables.count(Variable->uniqueId) &&
           !Kept.Variables.count(Variable->uniqueId);
  };
  Context.fragmentOutputs.remove_if(IsGone);
  for (VariableSymbol **Former : {&Context.lastFragStencil, &Context.lastFragDepth})
    if (IsGone(*Former))
      *Former = nullptr;
  for (auto *Noted :
       {&Context.perVertexInCullAccesses, &Context.perVertexOutCullAccesses, &Context.inoutIndices})
    erase_if(*Noted, [&](BinaryNode *Node) { return Dropped.Selections.count(Node) != 0; });
  Context.wholeInouts.remove_if([&](SymbolNode *Node) { return Dropped.Nodes.count(Node) != 0; });
  recountDistances(Context, Kept);
}

/// Drops `int table[2] = int[2](1, 2);` where nothing else names the table.
static void dropUnusedValues(AggregateNode &List, const References &Kept) {
  erase_if(List.getSequence(), [&](IntermNode *Part) {
    if (AggregateNode *Inner = Part->getAsAggregate(); Inner && Inner->getOp() == EOpSequence)
      dropUnusedValues(*Inner, Kept);
    BinaryNode *Value = Part->getAsBinaryNode();
    SymbolNode *Variable = Value ? Value->getLeft()->getAsSymbolNode() : nullptr;
    return Variable && Value->getOp() == EOpAssign && Value->getRight()->getAsConstantUnion() &&
           Kept.Variables.lookup(Variable->getId()) == 1;
  });
}

/// Textures that the shader doesn't name take no slots. A structure keeps its own.
static void recountSamplers(ParseContext &Context, const References &Kept) {
  Context.samplerSlotCount = Context.externalSamplerCount = 0;
  for (const VariableSymbol *Variable : Context.declaredSymbols)
    if (Variable->type.structure || Kept.Variables.count(Variable->uniqueId))
      Context.countNestedSamplers(Variable->type, 1);
}

//===----------------------------------------------------------------------===//
// Elements of outputs
//===----------------------------------------------------------------------===//

static bool isFragData(const SymbolNode *Node) {
  return Node &&
         (Node->getQualifier() == EvqFragData || Node->getQualifier() == EvqSecondaryFragData);
}

/// `gl_FragData` has an element for each colour buffer. Those behind the last one that the shader
/// names are no outputs.
static void trimFragData(IntermNode *Root) {
  struct Accesses : TreeTraverser {
    DenseMap<uint32_t, SmallVector<SymbolNode *, 4>> Arrays; ///< by their ids
    DenseMap<uint32_t, SmallVector<uint32_t, 4>> Elements;
  } Found;
  Found.visitSymbol = [](SymbolNode *Node, TreeTraverser *This) {
    if (isFragData(Node))
      static_cast<Accesses *>(This)->Arrays[Node->getId()].push_back(Node);
  };
  Found.visitBinary = [](bool, BinaryNode *Node, TreeTraverser *This) {
    SymbolNode *Array = Node->getLeft()->getAsSymbolNode();
    ConstantUnionNode *Index = Node->getRight()->getAsConstantUnion();
    if (Node->getOp() == EOpIndexDirect && Index && isFragData(Array))
      static_cast<Accesses *>(This)->Elements[Array->getId()].push_back(
          Index->getCells()->asUInt());
    return true;
  };
  Root->traverse(Found);
  for (auto &[Id, Nodes] : Found.Arrays) {
    ArrayRef<uint32_t> Elements = Found.Elements[Id];
    if (Elements.size() != Nodes.size())
      continue; // some element that only the GPU knows
    for (SymbolNode *Node : Nodes)
      setDimensions(Node->makeOwnType(), *std::max_element(Elements.begin(), Elements.end()) + 1);
  }
}

/// Takes functions that `main` doesn't reach out of the tree.
static std::vector<IntermNode *> takeUnreached(const ParseContext &Context, AggregateNode &Root) {
  const DenseSet<StringRef> Reached = findReachedFunctions(Context);
  auto &Parts = Root.getSequence();
  const auto End = std::stable_partition(Parts.begin(), Parts.end(), [&](IntermNode *Child) {
    AggregateNode *Function = Child->getAsAggregate();
    return !Function || Function->getOp() != EOpFunction || Function->isMainDefinition() ||
           Reached.count(Function->getName());
  });
  std::vector<IntermNode *> Unreached(End, Parts.end());
  Parts.erase(End, Parts.end());
  return Unreached;
}

void keepReached(ParseContext &Context) {
  AggregateNode *Root = Context.parseTreeRoot ? Context.parseTreeRoot->getAsAggregate() : nullptr;
  if (!Root)
    return;
  const bool IsMainAlone = Root->isMainDefinition();
  std::vector<IntermNode *> Unreached;
  if (!IsMainAlone)
    Unreached = takeUnreached(Context, *Root);
  References Kept, Dropped;
  Root->traverse(Kept);
  for (IntermNode *Function : Unreached)
    Function->traverse(Dropped);
  if (!Unreached.empty())
    forget(Context, Dropped, Kept);
  if (!IsMainAlone)
    dropUnusedValues(*Root, Kept);
  recountSamplers(Context, Kept);
  trimFragData(Root);
}

} // namespace zcc
