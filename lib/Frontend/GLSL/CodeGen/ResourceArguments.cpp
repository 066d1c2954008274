//===- ResourceArguments.cpp - Functions of textures, images and counters -===//
//
// Starts at the functions that take no resources, and copies what they call. In a copy
// the parameter is replaced by the variable that it stands for, so what the copy calls
// in turn is known, too.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/CodeGen/ResourceArguments.h"
#include "Foundation/InstructionBudget.h"

using namespace llvm;

namespace zcc {

// Looks into nested structures, too. run, addArgument and makeCopy all ask this about a parameter
// and have to get the same answer: makeCopy takes one entry of Call::Resources for each parameter
// where it is true.
static bool holdsResource(const GlslType &Type) {
  if (!Type.structure)
    return Type.isOpaque();
  return any_of(*Type.structure, [](const TypeListEntry &M) { return holdsResource(*M.type); });
}

// The first child of a function is the list of its parameters. It is returned by reference, as
// makeCopy replaces the list in place.
static PoolVector<IntermNode *> &getParameters(AggregateNode &Function) {
  return Function.getSequence().front()->getAsAggregate()->getSequence();
}

// Functions that take resources leave the tree and serve only as patterns. Rewriting the rest
// makes copies of those that are called, and the copies are rewritten in turn. A pattern that
// nobody calls disappears.
bool ResourceArguments::run(AggregateNode &Root) {
  SmallVector<IntermNode *, 16> Rest;
  for (IntermNode *Child : Root.getSequence()) {
    AggregateNode *Function = Child->getAsAggregate();
    if (Function && Function->getOp() == EOpFunction &&
        any_of(getParameters(*Function), [](IntermNode *Parameter) {
          return holdsResource(Parameter->getAsTyped()->getType());
        }))
      Functions[Function->getName()] = Function;
    else
      Rest.push_back(Child);
  }
  if (Functions.empty())
    return true;
  for (IntermNode *Child : Rest)
    rewrite(Child);
  // Copies come before the code that calls them. Among themselves they are in order as well, since
  // makeCopy adds a copy only after those that it calls.
  Root.getSequence().assign(Added.begin(), Added.end());
  Root.getSequence().insert(Root.getSequence().end(), Rest.begin(), Rest.end());
  // After false the tree can't be used: some calls may name copies that were never made.
  return CopiedNodes < zgpu::Most::CopiedNodes;
}

// Resolves the resources in a tree first and changes its calls afterwards, so passResources finds
// arguments that name variables and no longer parameters. The result can be another node than
// Root.
IntermNode *ResourceArguments::rewrite(IntermNode *Root) {
  SmallVector<IntermNode *, 32> Open;
  SmallVector<AggregateNode *, 8> Calls;
  auto Resolve = [&](IntermNode *Node) {
    // Structures aren't opaque and keep naming the parameter, because their other values are still
    // passed. A member such as `s.map` is opaque and gets resolved.
    if (TypedNode *Typed = Node->getAsTyped(); Typed && Typed->getType().isOpaque())
      Node = resolve(Typed);
    return Open.emplace_back(Node);
  };
  Root = Resolve(Root);
  while (!Open.empty()) {
    IntermNode *Node = Open.pop_back_val();
    if (AggregateNode *Call = Node->getAsAggregate(); Call && Call->getOp() == EOpFunctionCall)
      Calls.push_back(Call);
    Node->replaceChildren(Resolve);
  }
  // A parent is found before its children, so the reverse order starts inside. addArgument may
  // copy an argument, and a call in that copy isn't visited again: it must have its new name by
  // then.
  for (AggregateNode *Call : reverse(Calls)) // those among the arguments of others first
    passResources(*Call);
  return Root;
}

/// Puts the variable in the place of a parameter that stands for one.
TypedNode *ResourceArguments::resolve(TypedNode *Node) {
  TypedNode *Root = Node;
  BinaryNode *Outer = nullptr;
  // Goes down to the variable. Outer ends as the access right above it: for `s[1]`, where s stands
  // for `maps[$index]`, its left side is replaced and `maps[$index][1]` results.
  while (BinaryNode *Part = Root->getAsBinaryNode()) {
    Outer = Part;
    Root = Part->getLeft();
  }
  SymbolNode *Variable = Root->getAsSymbolNode();
  TypedNode *Resource = Variable ? Resources.lookup(Variable->getId()) : nullptr;
  if (!Resource)
    return Node;
  // Each use gets nodes of its own, so that a later change to one doesn't show up in another.
  Resource = copyExpression(Resource);
  if (!Outer)
    return Resource;
  Outer->setLeft(Resource);
  // These accesses reach into the variable now, so they take over its storage.
  for (TypedNode *Part = Node; Part != Resource; Part = Part->getAsBinaryNode()->getLeft())
    Part->storageKind = Resource->storageKind;
  return Node;
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

struct ResourceArguments::Call {
  /// Those that stay, and indices that only the GPU knows, in the order in which they are computed.
  SmallVector<IntermNode *, 8> Arguments;
  // In the order of the parameters, which makeCopy relies on.
  SmallVector<TypedNode *, 4> Resources; ///< for each parameter that holds some
  std::string Text;                      ///< what tells the copies of a function apart
};

/// Visits what chooses a resource, from the variable to the last index. A sampler that is put
/// together from a texture and a sampler has both.
static void forEachPart(TypedNode *Resource, function_ref<void(TypedNode *)> Visit) {
  // The order matters: addArgument collects the index arguments with this walk and makeCopy the
  // index parameters, so both lists match one to one.
  if (BinaryNode *Part = Resource->getAsBinaryNode()) {
    forEachPart(Part->getLeft(), Visit);
    return Visit(Part);
  }
  AggregateNode *Constructor = Resource->getAsAggregate();
  if (!Constructor || Constructor->getOp() != EOpConstructSampler)
    return Visit(Resource);
  for (IntermNode *Argument : Constructor->getSequence())
    forEachPart(Argument->getAsTyped(), Visit);
}

void ResourceArguments::passResources(AggregateNode &Node) {
  AggregateNode *Function = Functions.lookup(Node.getName());
  if (!Function)
    return;
  Call C;
  C.Text = Node.getName().str();
  for (auto [Argument, Parameter] : zip(Node.getSequence(), getParameters(*Function)))
    addArgument(C, Argument->getAsTyped(), Parameter->getAsSymbolNode());
  Node.getSequence().assign(C.Arguments.begin(), C.Arguments.end());

  // The text holds constant indices but only a star for others. If maps has the id 7, `maps[1]`
  // adds " of 7 1", while `maps[i]` and `maps[j]` both add " of 7 *" and share a copy.
  auto [Known, IsNew] = Copies.try_emplace(C.Text);
  if (IsNew) {
    // The new entry is already counted, so the first copy of all ends in `$1`. The number goes up
    // across all functions, not for each one.
    StringRef Name = Node.getName().split('.').first;
    Known->second = toStringRef(*NewPoolTString((Name + "$" + Twine(Copies.size())).str()));
  }
  // Taken out before makeCopy, which can add entries to Copies for the calls in the copy and so
  // invalidate the iterator.
  const StringRef CopyName = Known->second;
  // Past the limit nothing more is copied, which also ends the chain of copies that make copies.
  // run then returns false.
  if (IsNew && CopiedNodes < zgpu::Most::CopiedNodes)
    makeCopy(*Function, C, CopyName);
  Node.setName(toStringRef(*NewPoolTString((CopyName + ".").str())));
}

void ResourceArguments::addArgument(Call &C, TypedNode *Argument, SymbolNode *Parameter) {
  if (!holdsResource(Parameter->getType())) {
    C.Arguments.push_back(Argument);
    return;
  }
  TypedNode *Resource = Argument;
  const bool IsStructure = !Parameter->getType().isOpaque();
  if (IsStructure) {
    // The values of a structure are passed as before. No index is computed twice.
    for (BinaryNode *Part = Argument->getAsBinaryNode(); Part;
         Part = Part->getLeft()->getAsBinaryNode())
      if (Part->getRight()->sideEffect) {
        auto *Assignment = new BinaryNode(EOpAssign, Part->getLine());
        Assignment->setLeft(makeVariable("$index", Part->getRight()->getType(), EvqTemporary));
        Assignment->setRight(Part->getRight());
        Assignment->setType(Part->getRight()->getType());
        Assignment->sideEffect = true;
        Part->setRight(Assignment);
      }
    C.Arguments.push_back(Argument);
    // Only the copy is resolved. The argument itself must go on naming the structure that the
    // caller has.
    Resource = resolve(copyExpression(Argument));
  }

  forEachPart(Resource, [&](TypedNode *Node) {
    BinaryNode *Part = Node->getAsBinaryNode();
    if (!Part) {
      assert(Node->getAsSymbolNode() && "a resource is part of no variable");
      C.Text += " of " + std::to_string(Node->getAsSymbolNode()->getId());
      return;
    }
    if (ConstantUnionNode *Index = Part->getRight()->getAsConstantUnion()) {
      C.Text += ' ' + std::to_string(Index->getCells()->asUInt());
      return;
    }
    BinaryNode *Assignment = Part->getRight()->getAsBinaryNode();
    // The assignment already happens in the structure's argument, so only its variable is passed.
    // The index of a plain resource is computed nowhere else and is passed whole, even if it is an
    // assignment.
    const bool IsKept = IsStructure && Assignment && Assignment->getOp() == EOpAssign;
    C.Arguments.push_back(IsKept ? Assignment->getLeft() : Part->getRight());
    C.Text += " *";
  });
  C.Resources.push_back(Resource);
}

//===----------------------------------------------------------------------===//
// Copies
//===----------------------------------------------------------------------===//

SymbolNode *ResourceArguments::makeVariable(StringRef Name, const GlslType &Type,
                                            unsigned Qualifier) {
  GlslType Own = Type;
  Own.qualifier = Qualifier;
  // The new id tells variables apart, as many have the same name.
  return new SymbolNode(++Context.symbolTable.idCounter, Name, Own);
}

void ResourceArguments::makeCopy(AggregateNode &Function, const Call &C, StringRef Name) {
  FunctionSymbol *Original = Context.symbolTable.find(Function.getName())->getAsFunction();
  auto *Symbol = new FunctionSymbol(Name, Original->returnType);
  // Parameters and local variables get new ids in each copy. Otherwise an entry in Resources would
  // hold for several copies that stand for different variables.
  DenseMap<uint32_t, uint32_t> NewIds;
  AggregateNode *Copy = copy(&Function, &NewIds)->getAsAggregate();
  SmallVector<IntermNode *, 8> Parameters;
  auto Add = [&](IntermNode *Parameter, const FunctionParameter &Declared) {
    Parameters.push_back(Parameter);
    Symbol->parameters.push_back(Declared);
  };

  auto NextResource = C.Resources.begin();
  // Indices take the place of the resource: `read(sampler2D s[2], vec2 p)`, called with `maps[i]`,
  // gets the parameters `$index, p`. A structure stays, followed by its indices.
  for (auto [Parameter, Declared] : zip(getParameters(*Copy), Original->parameters)) {
    const GlslType &Type = Parameter->getAsTyped()->getType();
    if (!Type.isOpaque())
      Add(Parameter, Declared);
    if (!holdsResource(Type))
      continue;
    // The original's indices are now arguments of the call, so the parameters are put into a copy.
    TypedNode *Resource = copyExpression(*NextResource++);
    forEachPart(Resource, [&](TypedNode *Node) {
      BinaryNode *Part = Node->getAsBinaryNode();
      if (!Part || Part->getRight()->getAsConstantUnion())
        return;
      SymbolNode *Index = makeVariable("$index", Part->getRight()->getType(), EvqIn);
      Part->setRight(Index);
      Add(Index, {"$index", new GlslType(Index->getType())});
    });
    Resources[Parameter->getAsSymbolNode()->getId()] = Resource;
  }
  getParameters(*Copy).assign(Parameters.begin(), Parameters.end());
  Copy->setName(Symbol->getMangledName());
  Context.symbolTable.insert(Symbol);
  // Comes last, since it needs the entries in Resources and the list without opaque parameters,
  // which would be replaced by variables like any other use.
  Added.push_back(rewrite(Copy));
}

/// NewIds: the variables of the function become others, which it names. What lies outside of it
/// stays the same.
IntermNode *ResourceArguments::copy(IntermNode *Root, DenseMap<uint32_t, uint32_t> *NewIds) {
  // A list instead of recursion, so deep trees don't use up the stack. Without NewIds all ids
  // stay, which lets each copied resource name the same `$index` parameter.
  SmallVector<IntermNode *, 32> Open; // copies that still have the children of the original
  auto Copy = [&](IntermNode *Node) { return Open.emplace_back(copyNode(Node, NewIds)); };
  IntermNode *Result = Copy(Root);
  while (!Open.empty())
    Open.pop_back_val()->replaceChildren(Copy);
  return Result;
}

IntermNode *ResourceArguments::copyNode(IntermNode *Node, DenseMap<uint32_t, uint32_t> *NewIds) {
  // Counts copied expressions as well as functions, all against the one limit in run.
  ++CopiedNodes;
  IntermNode *Copy = Node->copyNode();
  if (SymbolNode *Variable = Copy->getAsSymbolNode(); Variable && NewIds) {
    const unsigned Q = Variable->getQualifier();
    if (Q == EvqTemporary || (Q >= EvqIn && Q <= EvqConstIn)) {
      uint32_t &Id = (*NewIds)[Variable->getId()];
      // 0 means that the variable wasn't met before. Later uses find the id that the first one
      // got.
      Id = Id ? Id : ++Context.symbolTable.idCounter;
      Variable->setId(Id);
    }
  }
  // These lists know accesses by their node, so a copy has to be entered beside its original.
  if (BinaryNode *Access = Node->getAsBinaryNode())
    for (auto *Accesses : {&Context.perVertexInCullAccesses, &Context.perVertexOutCullAccesses})
      if (is_contained(*Accesses, Access))
        Accesses->push_back(Copy->getAsBinaryNode());
  return Copy;
}

} // namespace zcc
