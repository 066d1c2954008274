//===- InterfaceMembers.cpp - Blocks and structures between stages --------===//
//
// Stages are linked by single variables, so the members of most blocks are variables
// with names like "v.colour". An array of blocks becomes an array for each member:
//
//   v[i].colour        v.colour[i]
//
// Per-patch blocks, outputs of tessellation control shaders and inputs of evaluation
// shaders stay whole; their members have symbols only.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Symbols of members
//===----------------------------------------------------------------------===//

/// Codes by which later stages find the members of gl_PerVertex.
static int getBuiltInMemberCode(unsigned Qualifier) {
  switch (Qualifier) {
  case EvqClipDistanceIn:
  case EvqClipDistanceOut:
    return 1;
  case EvqCullDistanceIn:
  case EvqCullDistanceOut:
    return 2;
  case EvqPosition:
    return 10;
  case EvqPointSize:
    return 11;
  default:
    assert(false && "builtinIndex != -1");
    return -1;
  }
}

void Codegen::declareBlockMembers(SymbolNode *Node, Symbol *Block) {
  const GlslType &Type = Node->getType();
  if (!Type.structure)
    return;
  unsigned Q = Type.qualifier;
  unsigned Kind = Q == EvqInterfaceBlockIn                ? SymbolKind::BuiltInInput
                  : Q == EvqInterfaceBlockOut             ? SymbolKind::BuiltInOutput
                  : Q == EvqOutput || Q == EvqPatchOutput ? SymbolKind::SubElementOutput
                                                          : SymbolKind::SubElementInput;
  std::vector<Symbol *> &List = mSymbolManager.getSymbolList(Kind);
  bool HasOwnLocations = Block->has(SymbolFlag::isIOBlock) && Block->blockMemberIndex == NoLocation;
  int32_t Location = Block->location == NoLocation ? -1 : Block->location;
  for (unsigned I = 0; I != Type.structure->size(); ++I) {
    const GlslType &Member = *(*Type.structure)[I].type;
    if (HasOwnLocations && Member.location != -1)
      Location = Member.location;
    declareBlockMember(Block, Member, I, List, Location);
    if (Location != -1)
      Location += getSymbolTypeForGlslType(Builder, Member).getLocationCount();
  }
}

void Codegen::declareBlockMember(Symbol *Parent, const GlslType &Type, unsigned Index,
                                 std::vector<Symbol *> &List, int32_t Location) {
  // The block's outer dimension comes first.
  GlslType Member = Type;
  if (const PoolUIntVector *Outer = Parent->type.arrayDimensions) {
    SmallVector<uint32_t, 4> Dimensions(Outer->begin(), Outer->end());
    if (Type.isArray()) {
      Dimensions.resize(1);
      append_range(Dimensions, getDimensions(Type));
    }
    setDimensions(Member, Dimensions);
  }

  StringRef Field = Type.getFieldName();
  Symbol *S = mSymbolManager.createSymbol(getSymbolTypeForGlslType(Builder, Member), 0);
  S->name = Parent->name + "." + Field.str();
  bool IsNested = Parent->has(SymbolFlag::isInsideStruct);
  if (!Parent->has(SymbolFlag::isIOBlock)) {
    S->flags |= SymbolFlag::isInsideStruct;
    S->structMemberIndex = IsNested ? Parent->structMemberIndex : Index;
  } else {
    S->flags |= SymbolFlag::isIOBlock |
                (Parent->flags & (SymbolFlag::isIOBlockArray | SymbolFlag::isInstanceIOBlock));
    if (Parent->blockMemberIndex == NoLocation) {
      S->blockMemberIndex = Index;
    } else {
      S->flags |= SymbolFlag::isInsideStruct;
      S->blockMemberIndex = Parent->blockMemberIndex;
      S->structMemberIndex = IsNested ? Parent->structMemberIndex : Index;
    }
    S->ioBlockName = Parent->ioBlockName + "." + Field.str();
  }
  if (Parent->type.qualifier == EvqInterfaceBlockIn ||
      Parent->type.qualifier == EvqInterfaceBlockOut)
    S->symbolID = getBuiltInMemberCode(Type.qualifier);
  S->flags |= Parent->flags & SymbolFlag::isPatch;
  if (Location != -1)
    S->setLocation(Location, S->component);

  if (!Type.structure) {
    List.push_back(S);
    return;
  }
  for (unsigned I = 0; I != Type.structure->size(); ++I) {
    const GlslType &Sub = *(*Type.structure)[I].type;
    declareBlockMember(S, Sub, I, List, Location);
    if (Location != -1)
      Location += getSymbolTypeForGlslType(Builder, Sub).getLocationCount();
  }
}

//===----------------------------------------------------------------------===//
// Access to members that are variables
//===----------------------------------------------------------------------===//

/// Are the members of this variable variables of their own?
bool Codegen::isFlattened(const SymbolNode *Variable) const {
  switch (Variable->getQualifier()) {
  case EvqVaryingIn:
  case EvqVaryingOut:
    return true;
  case EvqInput:
    return Context.stage != GlslTessEvaluation;
  case EvqOutput:
    return Context.stage != GlslTessControl;
  default:
    return false;
  }
}

/// Is this a whole structure, or an array of some, of which only the members are variables?
bool Codegen::isFlattenedStruct(TypedNode *Node) const {
  if (!Node->isStruct())
    return false;
  while (BinaryNode *Part = Node->getAsBinaryNode()) {
    if (Part->getOp() != EOpIndexDirect && Part->getOp() != EOpIndexIndirect &&
        Part->getOp() != EOpIndexDirectStruct)
      return false;
    Node = Part->getLeft();
  }
  SymbolNode *Root = Node->getAsSymbolNode();
  return Root && isFlattened(Root);
}

/// False when Node isn't a member that is a variable.
bool Codegen::rewriteInterfaceBlockAccess(BinaryNode *Node, Operand *&Result) {
  std::string Path;
  SmallVector<BinaryNode *, 4> Indices;
  TypedNode *Base = Node;
  while (BinaryNode *Part = Base->getAsBinaryNode()) {
    Base = Part->getLeft();
    if (Part->getOp() == EOpIndexDirectStruct)
      Path = "." + Part->getType().getFieldName().str() + Path;
    else if (Part->getOp() == EOpIndexDirect || Part->getOp() == EOpIndexIndirect)
      Indices.push_back(Part);
    else
      return false;
  }
  SymbolNode *Root = Base->getAsSymbolNode();
  if (!Root || !isFlattened(Root))
    return false;
  SymbolBase *Found = Context.symbolTable.find((Root->getSymbol() + Path).str());
  VariableSymbol *Variable = Found ? Found->getAsVariable() : nullptr;
  if (!Variable)
    return false;

  TypedNode *Access = makeSymbolNode(*Variable);
  for (BinaryNode *Index : reverse(Indices))
    Access = makeBinary(Index->getOp(), Access, Index->getRight(),
                        Access->getType().getArrayElementType());
  Result = traverseNode(Access);
  return true;
}

} // namespace zcc
