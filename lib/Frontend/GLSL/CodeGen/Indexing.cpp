//===- Indexing.cpp - Elements, members and components of variables -------===//
//
// A part of a variable in memory is its address; a part of a value is a choice of its
// components. Each part has a symbol of its own, named "a.b[2]", so that later stages
// learn which members of a uniform the shader uses. What lies in blocks is in
// BlockAccess.cpp, samplers are in ResourceIndexing.cpp.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Indexing.h"
#include "Foundation/LocationField.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "llvm/ADT/ScopeExit.h"
#include "llvm/Support/SaveAndRestore.h"

using namespace llvm;

namespace zcc {

// Turns an index or a member selection into an operand, innermost container first: each visitor
// evaluates its left side, which comes back here for `a.b[2]`, and then narrows the operand and
// its symbol. AccessDepth is 1 for the outermost selection and grows inwards, which tells
// markStructUsed whether the access stops at a structure. Parts of blocks are sent elsewhere, but
// a component of a vector in a block is handled like that of any other vector.
Operand *Codegen::visitIndexing(BinaryNode *Node) {
  SaveAndRestore<unsigned> Depth(AccessDepth, AccessDepth + 1);
  const GlslType &Base = Node->getLeft()->getType();
  bool IsComponent = Base.isVector() && !Base.isArray();
  bool IsIndirect = Node->getOp() == EOpIndexIndirect;
  if (Node->isInBlockObject() && !IsComponent)
    return IsIndirect ? visitBlockIndirectIndex(Node) : visitBlockIndex(Node);
  if (Node->getOp() == EOpIndexDirectStruct)
    return visitStructMember(Node);
  return IsIndirect ? visitIndirectIndex(Node) : visitDirectIndex(Node);
}

/// An index is no part of the variable around it.
Operand *Codegen::evaluateIndex(BinaryNode *Node) {
  // In `a[s.i]` the selection `s.i` is an outermost one again, so counting starts afresh.
  SaveAndRestore<unsigned> Depth(AccessDepth, 0);
  return evaluate(Node->getRight());
}

// Only for indices that are constant by the kind of node. The value is read as unsigned, so a
// negative one would come out huge.
uint32_t Codegen::getConstantIndex(BinaryNode *Node) {
  ConstantUnionNode *Index = Node->getRight()->getAsConstantUnion();
  assert(Index && "indexNode->getAsConstantUnion()");
  return Index->getCells()->asUInt();
}

//===----------------------------------------------------------------------===//
// Symbols of parts
//===----------------------------------------------------------------------===//

/// Where a selection ends at a number: this part has an entry in the lists of members.
bool Codegen::isLeafAccess(const GlslType &Container, const GlslType &Part) {
  auto IsOpaque = [](const GlslType &Type) {
    return Type.isSamplerOrTexture() || Type.isImage() || Type.isAtomicCounter();
  };
  // The step from a vector to its component doesn't count, since the vector was the entry already.
  // Opaque types and structures have none of their own here.
  return !IsOpaque(Container) && !IsOpaque(Part) && !Part.structure && !Container.isNumeric() &&
         Part.isNumeric();
}

// Base may be null, for a variable without a symbol. The part then has only its shape and name.
Symbol *Codegen::makePartSymbol(const SymbolType &Shape, const Twine &Name, const Symbol *Base) {
  Symbol *Part = mSymbolManager.createSymbol(Shape, Base ? Base->symbolID : 0);
  Part->name = Name.str();
  if (Shape.isArray())
    Part->flags |= SymbolFlag::isArray;
  if (!Base)
    return Part;
  // What holds for the whole variable holds for its parts. isUboArrayAccess has to go down as
  // well: it tells visitStructMember that an index further up was unknown. Marks of use aren't
  // handed down.
  constexpr uint64_t Inherited = SymbolFlag::isInvariant | SymbolFlag::isPrecise |
                                 SymbolFlag::isInterpolatedInput | SymbolFlag::isUboArrayAccess |
                                 SymbolFlag::isReadOnly | SymbolFlag::isWriteOnly |
                                 SymbolFlag::isCoherent | SymbolFlag::isVolatile;
  Part->flags |= Base->flags & Inherited;
  Part->category = Base->category;
  Part->YUVIndex = Base->YUVIndex;
  return Part;
}

/// Does Name follow Pattern, where [*] is any index? Prefix: more may follow.
static bool matchesPattern(StringRef Name, StringRef Pattern, bool Prefix) {
  while (!Pattern.empty()) {
    // Tried before the plain comparison, which would match the bracket and then fail at the star.
    // With the pattern `s[*].a`, the name `s[3].a` loses `s`, then `[3]`, then `.a`, and matches
    // with nothing left over.
    if (Pattern.consume_front("[*]")) {
      size_t End = Name.find(']');
      if (!Name.startswith("[") || End == StringRef::npos)
        return false;
      Name = Name.drop_front(End + 1);
    } else if (Name.empty() || Name.front() != Pattern.front()) {
      return false;
    } else {
      Name = Name.drop_front();
      Pattern = Pattern.drop_front();
    }
  }
  return Prefix || Name.empty();
}

void Codegen::markMembersUsed(const std::string &Pattern, bool InStorageBlock, bool Prefix) {
  // The elements of an array of blocks that was indexed at run time have a common name.
  std::string Elements = Pattern;
  size_t Mark = Elements.find(("[]" + ChosenBlockMark).str());
  // Replaces everything from the empty brackets up to the next dot or bracket, or to the end. The
  // search starts two characters on, or it would stop at the opening bracket itself.
  if (Mark != std::string::npos)
    Elements.replace(Mark, Elements.find_first_of(".[", Mark + 2) - Mark, "[*]");
  // Each pattern walks the list only once, so the list of members must be complete before the
  // first call. Both flags are in the key, because they change what the same text matches.
  if (!MarkedPatterns.insert((Twine(InStorageBlock) + Twine(Prefix) + Elements).str()).second)
    return;
  for (Symbol *Member : mSymbolManager.getSymbolList(
           InStorageBlock ? SymbolKind::BufferSubElement : SymbolKind::UniformSubElement))
    if (matchesPattern(Member->name, Elements, Prefix))
      Member->flags |= UsedFlags;
}

/// The shader uses a whole structure.
void Codegen::markStructUsed(const GlslType &Type, const std::string &Name, bool InStorageBlock) {
  // The added character keeps `light` from marking `lights.color`. Deeper inside a selection
  // nothing is marked, as `s.a` uses only `a`, not all of `s`.
  if (AccessDepth == 1 && Type.structure)
    markMembersUsed(Name + (Type.isArray() ? "[" : "."), InStorageBlock, /*Prefix=*/true);
}

// Needs the full name with constant indices. Names with `[*]` are in no map and go through
// markMembersUsed.
Symbol *Codegen::useMember(const std::string &Name, bool InStorageBlock) {
  Symbol *Member = (InStorageBlock ? BufferMembers : UniformMembers).lookup(Name);
  assert(Member && "active uniform expected");
  Member->flags |= UsedFlags;
  return Member;
}

//===----------------------------------------------------------------------===//
// Components
//===----------------------------------------------------------------------===//

/// Another choice of the components of Base.
Operand *Codegen::selectComponents(Operand *Base, ArrayRef<uint32_t> Components) {
  Operand *Part = Builder.cloneOperand(Base);
  uint32_t Selectors[4];
  // Choices are chained through the one Base has: for `v.wzy.x` Base holds 3, 2, 1, and component
  // 0 of that is 3, the w of v. Unused places get NoComponent.
  for (unsigned I = 0; I != 4; ++I)
    Selectors[I] = I < Components.size() ? Base->mSwizzle[Components[I]] : NoComponent;
  Part->setSwizzle(Selectors);
  Part->set(OperandFlag::DynamicComponent, false);
  // Both choose from the same vector, so what was loaded for Base serves the part too.
  Part->mValueCache = Base->mValueCache;
  auto Column = ColumnAddresses.find(Base);
  if (Column != ColumnAddresses.end()) {
    // Copied out first, because adding an entry can move the others and leave the iterator
    // dangling.
    const ScatteredColumn Place = Column->second;
    ColumnAddresses[Part] = Place;
  }
  return Part;
}

// The right side is a list of constants, one for each component, cut to 0 to 3.
Operand *Codegen::visitVectorSwizzle(BinaryNode *Node) {
  Operand *Base = evaluate(Node->getLeft());
  SmallVector<uint32_t, 4> Components;
  for (IntermNode *Child : Node->getRight()->getAsAggregate()->getSequence())
    Components.push_back(Child->getAsConstantUnion()->getCells()->asUInt() & 3);
  // Component 3 is w. Only a swizzle straight on the fragment coordinate is noticed here.
  if (Node->getLeft()->getQualifier() == EvqFragCoord && is_contained(Components, 3))
    Builder.mFragCoordUsed = true;
  return selectComponents(Base, Components);
}

//===----------------------------------------------------------------------===//
// Elements and members
//===----------------------------------------------------------------------===//

Operand *Codegen::visitDirectIndex(BinaryNode *Node) {
  TypedNode *Container = Node->getLeft();
  // Arrays of arrays of opaque types are turned into one index over all elements, and the new node
  // is visited in place of this one.
  if (isNestedOpaqueIndex(Node))
    return traverseNode(linearizeArrayIndex(Node));
  if (Node->isSampler() && !Container->getAsSymbolNode())
    return visitSamplerMember(Node);

  Operand *Base = evaluate(Container);
  uint32_t Index = getConstantIndex(Node);
  Symbol *S = Base->getSymbol();
  if (S && S->getBasicType() == BasicType::AtomicCounter)
    return computeAtomicCounterElementAddress(Builder, Base,
                                              ConstantInt::get(Builder.mInt32Ty, Index));
  // In memory an element or column is just another address, so nothing is loaded yet.
  if (Base->getAddress() && (Container->isArray() || Container->isMatrix()))
    return indexOperandByConstant(Base, Index, Container, Node);

  // A matrix that is a value holds either one vector for each column or all scalars in a row,
  // column by column. In the second form, column 1 of a mat3 is values 3, 4 and 5.
  if (Base->isMatrix()) {
    const LLVMOperand &Source = *Base->getLLVMOperand();
    LLVMOperand Column;
    if (Source.mValues[0]->getType()->isVectorTy())
      Column = Builder.scatterVector(Source.mValues[Index]);
    else
      for (uint32_t Row = 0; Row != Source.mRowSize; ++Row)
        Column.set(Row, Source.mValues[Index * Source.mRowSize + Row]);
    return Builder.createOperandWithPrecision(Column, Base->is16Bit(), Base->isInt(),
                                              Base->isUint());
  }
  assert(Index < 4 && "index < ZGLC_NUM_CHANNELS");
  return selectComponents(Base, Index);
}

static PoolUIntVector *dropOuterDimension(const PoolUIntVector *Dimensions) {
  // Null means that the part is no array any more: {4, 3} leaves {3}, and {4} leaves nothing.
  if (!Dimensions || Dimensions->size() < 2)
    return nullptr;
  // The list belongs to the type of the whole array, so the rest goes into a new one.
  PoolUIntVector *Rest = GlslType::newArrayDimensions();
  Rest->assign(Dimensions->begin() + 1, Dimensions->end());
  return Rest;
}

/// The shape of a part of a variable. What was copied out of a block keeps the type that it had
/// there, but not the layout.
static SymbolType getShapeInVariable(const CodeGenHelper &Builder, const GlslType &Type) {
  SymbolType Shape = getSymbolTypeForGlslType(Builder, Type);
  Shape.blockLayout = BlockLayout::None;
  Shape.matrixLayout = MatrixLayout::None;
  return Shape;
}

/// The slots of textures follow each other in an array.
static void setElementSlot(Symbol &Element, const Symbol &Array, uint32_t Index) {
  constexpr uint64_t AddressBits = zgpu::LocationField::Location,
                     KeptBits =
                         0x1FFull << zgpu::LocationField::Qualifier | zgpu::LocationField::IsPlaced;
  // An element can take several slots. If it takes 3, element 2 starts 6 behind the array.
  uint32_t Slots = Element.type.getLocationCount();
  Element.symbolID = Array.symbolID + Slots * Index;
  // The sum is masked so that it can't run over into the qualifier. Bits that are neither address
  // nor kept are dropped.
  Element.locationWord =
      (Array.locationWord & KeptBits) | ((Array.locationWord + Slots * Index) & AddressBits);
  // ~0u stands for no index and must not be counted up.
  if (Array.YUVIndex != ~0u)
    Element.YUVIndex = Array.YUVIndex + Index;
}

/// The element of an array or the column of a matrix. Both nodes can be null.
Operand *Codegen::indexOperandByConstant(Operand *Array, uint32_t Index, TypedNode *Container,
                                         TypedNode *Element) {
  // The symbol decides when there is one, as its shape may differ from that of the node. Without
  // either, the operand is taken for a matrix.
  Symbol *S = Array->getSymbol();
  bool IsArray = S ? S->type.isArray() : Container && Container->isArray();
  if (!IsArray) {
    // A column of a matrix gets no symbol of its own. It starts with its components in their
    // natural order, whatever choice the matrix had.
    Operand *Column = createVectorElementOperand(Builder, Array, Index);
    setIdentitySwizzle(*Column, Column->getComponentCount());
    Column->set(OperandFlag::Bool, Array->isBool());
    Column->set(Array->mFlags & (OperandFlag::Constant | OperandFlag::ConvertAfterLoad));
    return Column;
  }

  SymbolType Shape = S ? S->type : getShapeInVariable(Builder, Container->getType());
  // A length of 0 means that the size isn't known, so there is nothing to check against.
  uint32_t Length = Shape.arrayDimensions->front();
  if (Length && Index >= Length)
    reportError("Error: array indexing out of boundary");
  if (Element && Element->isSampler() && Element->getBasicType() != Shape.basicType)
    Shape = getSymbolTypeForGlslType(Builder, Element->getType());
  else
    Shape.setArrayDimensions(dropOuterDimension(Shape.arrayDimensions));

  // Names grow with each step, so `a[2][1]` is made from the part `a[2]`. Without a symbol the
  // name stays empty.
  Symbol *Part = makePartSymbol(Shape, S ? S->name + "[" + Twine(Index) + "]" : Twine(), S);
  if (S) {
    setElementSlot(*Part, *S, Index);
    if (Element)
      markStructUsed(Element->getType(), Part->name, false);
  }
  Operand *Result = Builder.createOperandWithPrecision(
      createArrayElementRecord(Builder, Array, Index, Shape.isMatrix()), Array->is16Bit(),
      Array->isInt(), Array->isUint(), Part);
  Result->set(Array->mFlags &
              (OperandFlag::Bool | OperandFlag::Constant | OperandFlag::ConvertAfterLoad));
  // Set from the new shape, because an element of an array of matrices is a matrix, while the
  // flags above come from the array.
  Result->set(OperandFlag::Matrix, Shape.isMatrix());
  return Result;
}

// Same order of cases as visitDirectIndex, but the index is a value known at run time, so the part
// can't be named exactly or checked against the length.
Operand *Codegen::visitIndirectIndex(BinaryNode *Node) {
  TypedNode *Container = Node->getLeft();
  if (isNestedOpaqueIndex(Node))
    return traverseNode(linearizeArrayIndex(Node));
  if (Node->isSampler() && !Container->getAsSymbolNode())
    return visitSamplerMember(Node);

  Operand *Base = evaluate(Container);
  if (Node->getType().isExternalSampler() && Node->getRight()->sideEffect)
    Node->setRight(copyToVariable(Node->getRight())); // it is read twice
  Operand *Index = evaluateIndex(Node);
  // The components of such a column lie apart in memory, so plain address arithmetic wouldn't find
  // them.
  if (ColumnAddresses.count(Base))
    return indexRowMajorColumn(Base, Index, Node->getType());
  Symbol *S = Base->getSymbol();
  if (S && S->getBasicType() == BasicType::AtomicCounter)
    return computeAtomicCounterElementAddress(Builder, Base,
                                              Builder.getOperandValue(Index).mValues[0]);

  Operand *Result = generateIndexing(Builder, Base, Index);
  assert(Result && "dest is Null");
  if (Base->has(OperandFlag::Constant | OperandFlag::AdaptableWidth))
    Result->set(OperandFlag::Constant);
  // Without a symbol there is no name to extend and no use to note.
  if (!S)
    return Result;
  if (S->type.isArray()) {
    // Interface blocks keep the symbol's own shape, less the outer dimension. All others take the
    // type of the node, without the layout of a block.
    bool IsBuiltInBlock =
        S->type.qualifier == EvqInterfaceBlockIn || S->type.qualifier == EvqInterfaceBlockOut;
    SymbolType Shape = S->type;
    if (IsBuiltInBlock)
      Shape.setArrayDimensions(dropOuterDimension(Shape.arrayDimensions));
    else
      Shape = getShapeInVariable(Builder, Node->getType());
    // The star is what matchesPattern takes for any index. So `lights[i].color` becomes
    // `lights[*].color` and marks the member in each element of lights.
    Symbol *Part = makePartSymbol(Shape, S->name + "[*]", S);
    Part->flags |= SymbolFlag::isUboArrayAccess;
    Result->mSymbol = Part;
    if (S->YUVIndex != ~0u)
      setYuvIndex(Part, Node->getRight(), S->YUVIndex);
    markStructUsed(Node->getType(), Part->name, false);
  }
  return Result;
}

// Gives the address of a member and a symbol with its full name. For uniforms it also notes the
// use: a leaf with a known name is looked up, one below an unknown index is matched by pattern,
// and a whole structure marks all its members.
Operand *Codegen::visitStructMember(BinaryNode *Node) {
  Operand *Rewritten = nullptr;
  // Must come first: once the access has been rewritten, the container isn't evaluated here.
  if (rewriteInterfaceBlockAccess(Node, Rewritten))
    return Rewritten;
  if (Node->isSampler())
    return visitSamplerMember(Node);

  TypedNode *Container = Node->getLeft();
  const GlslType &Type = Node->getType();
  Operand *Base = evaluate(Container);
  uint32_t Index = getConstantIndex(Node);
  Symbol *S = Base->getSymbol();
  assert((!S || S->qualifier != EvqUniformBuffer) &&
         "We should not see UBO here. A uniform struct is not an UBO.");
  const GlslType &Member = *(*Container->getType().structure)[Index].type;
  std::string Name = (S ? S->name + "." : "") + Member.getFieldName().str();

  bool IsUniform = S && Node->storageKind == StorageUniform;
  bool IsLeaf = isLeafAccess(Container->getType(), Type);
  Symbol *Part;
  // With an unknown index above, the name contains `[*]` and useMember would find no entry.
  if (IsUniform && IsLeaf && !S->has(SymbolFlag::isUboArrayAccess)) {
    Part = useMember(Name, false);
  } else {
    Part = makePartSymbol(getShapeInVariable(Builder, Type), Name, S);
    if (IsUniform && IsLeaf)
      markMembersUsed(Name, false, /*Prefix=*/false);
    if (IsUniform)
      markStructUsed(Type, Name, false);
  }

  // When the operand has no address, its first value is itself the pointer to the structure.
  Value *Address = Base->getAddress() ? Base->getAddress() : Base->getLLVMOperand()->mValues[0];
  assert(Address && "struct doesn't have a base address");
  Value *MemberAddress = Builder.extractElementAt(Address, Index);
  if (S)
    Builder.setPreciseInvariant(MemberAddress, S->has(SymbolFlag::isPrecise),
                                S->has(SymbolFlag::isInvariant));
  Operand *Result = makeVariable(MemberAddress, Type);
  // makeVariable only knows the address and the type. The symbol is put in afterwards so that the
  // next selection can build on its name.
  Result->mSymbol = Part;
  // A member of something constant is constant too, and one that is converted after loading still
  // has to be.
  Result->set(Base->mFlags & (OperandFlag::Constant | OperandFlag::ConvertAfterLoad));
  return Result;
}

} // namespace zcc
