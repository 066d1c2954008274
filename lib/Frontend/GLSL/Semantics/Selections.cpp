//===- Selections.cpp - Elements, members and components ------------------===//
//
// `a[i]`, `s.m` and `v.xyz`. From a constant they choose at once; otherwise they make
// a node over the base and what is chosen. Indices that are constant are tested, and
// those into arrays whose size is still open are remembered.
//
//===----------------------------------------------------------------------===//

#include "Frontend/GLSL/Semantics/ParseContext.h"
#include "Symbols/BuiltInVariables.h"
#include "Symbols/NameTables.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zcc {

// Turns indexing, member access and swizzles into tree nodes. addIndexExpression and
// addFieldSelection hand back a missing or substitute base unchanged; for others they either fold
// a constant or build an index node. The addConst functions return cells that are still labelled
// with the operand's type, and their callers then set the type of the part. Constant indices out
// of range are replaced by 0, even where no error is given, so that reading cells stays in bounds.
// Indices into unsized arrays raise the implicit size of the variable and its linked references,
// and the use of clip and cull distances is gathered in clipCull.
static bool isClipDistance(unsigned Q) { return Q == EvqClipDistanceIn || Q == EvqClipDistanceOut; }
static bool isCullDistance(unsigned Q) { return Q == EvqCullDistanceIn || Q == EvqCullDistanceOut; }

/// "array index out of range '4'". While the driver can still choose another index or a longer
/// array, nothing is wrong: the link looks again.
void ParseContext::reportOutOfRange(uint32_t Location, const char *What, int32_t Index) {
  if (!isProvisional())
    error(Location, "", "[", What + Twine(" out of range '") + Twine(Index) + "'");
}

//===----------------------------------------------------------------------===//
// Selection from constants
//===----------------------------------------------------------------------===//

TypedNode *ParseContext::addConstVectorNode(SwizzleSelector &Selector, TypedNode *Operand,
                                            uint32_t Location) {
  ConstantUnionNode *Constant = Operand->getAsConstantUnion();
  if (!Constant) {
    error(Location, "Cannot offset into the vector", "Error");
    return nullptr;
  }
  // The number of cells in the operand, which bounds the offsets below.
  unsigned Size = getObjectSize(Operand->getType());
  ConstantUnion *Cells = newConstantCells(Selector.count);
  for (unsigned I = 0; I < Selector.count; ++I) {
    uint32_t &Offset = Selector.offsets[I];
    // Offsets are unsigned, so a -1 from addConstElement arrives as a huge number and fails this
    // single test. reportOutOfRange takes an int32_t and prints it as -1 again.
    if (Offset >= Size) {
      reportOutOfRange(Location, "vector field selection", Offset);
      Offset = 0;
    }
    Cells[I] = Constant->getCells()[Offset];
  }
  // The type is that of the whole operand for now: `v[2]` of a vec4 is one cell labelled vec4
  // until the caller sets the type.
  return treeBuilder.makeConstantNode(Cells, Operand->getType(), Location);
}

TypedNode *ParseContext::addConstMatrixNode(int32_t Index, TypedNode *Operand, uint32_t Location) {
  if (Index < 0 || Index >= Operand->getNominalSize()) {
    reportOutOfRange(Location, "matrix field selection", Index);
    Index = 0;
  }
  // Cells lie column after column. With 3 rows, column 2 starts at cell 2 * 3 = 6.
  if (ConstantUnionNode *Constant = Operand->getAsConstantUnion())
    return treeBuilder.makeConstantNode(Constant->getCells() + Index * Operand->getMatrixRows(),
                                        Operand->getType(), Location);
  error(Location, "Cannot offset into the matrix", "Error");
  return nullptr;
}

TypedNode *ParseContext::addConstArrayNode(int32_t Index, TypedNode *Operand, uint32_t Location) {
  // The sign is tested first, because the comparison with arraySize is unsigned. An index that is
  // out of range while the shader is provisional gets no error but still becomes 0.
  if (Index < 0 || uint32_t(Index) >= Operand->getType().arraySize) {
    reportOutOfRange(Location, "array field selection", Index);
    Index = 0;
  }
  // The step from one element to the next in cells: in an array of vec3, element 2 starts at cell
  // 2 * 3 = 6.
  size_t ElementSize = getObjectSize(Operand->getType().getArrayElementType());
  if (ConstantUnionNode *Constant = Operand->getAsConstantUnion())
    return treeBuilder.makeConstantNode(Constant->getCells() + Index * ElementSize,
                                        Operand->getType(), Location);
  error(Location, "Cannot offset into the array", "Error");
  return nullptr;
}

TypedNode *ParseContext::addConstStruct(StringRef Field, TypedNode *Operand, uint32_t Location) {
  size_t Offset = 0;
  // Adds up the sizes of the members before the field: in `{ float a; vec3 b; vec2 c; }`, c starts
  // at cell 1 + 3 = 4. The field must exist, or Offset ends up behind the last cell.
  // addMemberSelection looks it up beforehand, and selectFromConstant takes the name from the
  // structure itself.
  for (const TypeListEntry &Member : *Operand->getType().structure) {
    if (Member.type->getFieldName() == Field)
      break;
    Offset += getObjectSize(*Member.type);
  }
  if (ConstantUnionNode *Constant = Operand->getAsConstantUnion())
    return treeBuilder.makeConstantNode(Constant->getCells() + Offset, Operand->getType(),
                                        Location);
  error(Location, "Cannot offset into the structure", "Error");
  return nullptr;
}

TypedNode *ParseContext::addConstElement(int32_t Index, TypedNode *Operand, uint32_t Location) {
  // Arrays come first, so that an index into `mat3 m[2]` picks a matrix and not a column. What is
  // neither array nor matrix is treated as a vector, with the index as a swizzle of one component.
  if (Operand->isArray())
    return addConstArrayNode(Index, Operand, Location);
  if (Operand->isMatrix())
    return addConstMatrixNode(Index, Operand, Location);
  SwizzleSelector Component;
  Component.count = 1;
  Component.offsets[0] = Index;
  return addConstVectorNode(Component, Operand, Location);
}

/// What `b[i]`, `b.member` or `b.yx` is when b and i have turned out to be constant. The last form
/// has no index.
ConstantUnionNode *ParseContext::selectFromConstant(BinaryNode &Selection, TypedNode *Base,
                                                    ConstantUnionNode *Index) {
  const uint32_t Location = Selection.getLine();
  const int32_t Number = Index ? Index->getCells()->asInt() : 0;
  TypedNode *Part = nullptr;
  // For a structure the number is the member's position, as addMemberSelection stored it. It is
  // turned back into a name because addConstStruct searches by name.
  if (Selection.getOp() == EOpIndexDirectStruct) {
    const GlslType &Member = *(*Base->getType().structure)[Number].type;
    Part = addConstStruct(Member.getFieldName(), Base, Location);
  } else if (Index) {
    Part = addConstElement(Number, Base, Location);
  } else {
    // The right side of a swizzle is an aggregate of constant offsets. They were tested when
    // parseSwizzle read the letters, and are tested again against the constant.
    SwizzleSelector Components;
    for (IntermNode *Component : Selection.getRight()->getAsAggregate()->getSequence())
      Components.offsets[Components.count++] = Component->getAsConstantUnion()->getCells()->asInt();
    Part = addConstVectorNode(Components, Base, Location);
  }
  // Replaces the operand's type, which the helper left on the node, by the type of the selection.
  // Base has to be a constant union; for other nodes the helpers report an error and return null.
  Part->setType(Selection.getType());
  Part->setQualifier(EvqConst);
  return Part->getAsConstantUnion();
}

//===----------------------------------------------------------------------===//
// Elements
//===----------------------------------------------------------------------===//

bool ParseContext::linkArrayReference(SymbolNode *Node, int32_t HighestIndex, uint32_t Location) {
  // The result is true when the name isn't a variable and an error was given, false when the
  // reference has been linked.
  SymbolBase *Symbol = symbolTable.find(Node->getSymbol());
  VariableSymbol *Variable = Symbol ? Symbol->getAsVariable() : nullptr;
  if (!Variable) {
    error(Location, " undeclared identifier", Node->getSymbol());
    return true;
  }
  // The node needs a type of its own, since this very object becomes the head of the variable's
  // list of references. resolveIOArraySizes walks the same list to give each reference the final
  // size.
  GlslType *Reference = &Node->makeOwnType();
  Reference->nextReference = Variable->arrayInformationType;
  Variable->arrayInformationType = Reference;

  // The highest index wins: after `a[5]` the implicit size is 6, and a later `a[2]` leaves it so.
  // HighestIndex must not be negative, because the casts would make a huge number of it.
  auto Raise = [&](GlslType &Type) {
    Type.maxIndexUsed = std::max(Type.maxIndexUsed, uint32_t(HighestIndex));
    Type.implicitArraySize = std::max(Type.implicitArraySize, uint32_t(HighestIndex) + 1);
  };
  Raise(Variable->type);
  // Starts with the new reference and goes on to the older ones, so nodes made before now learn of
  // the higher index too.
  for (; Reference; Reference = Reference->nextReference)
    Raise(*Reference);
  return false;
}

/// Is it `gl_in[i].gl_ClipDistance` or the like?
static bool isPerVertexInput(TypedNode *Base) {
  // Goes down the left operands to the variable: from `gl_in[i].gl_ClipDistance` to `gl_in[i]` and
  // on to `gl_in`, whose qualifier decides.
  while (BinaryNode *Access = Base->getAsBinaryNode())
    Base = Access->getLeft();
  return Base->getQualifier() == EvqInterfaceBlockIn;
}

void ParseContext::noteDistance(TypedNode &Distances, int32_t Index) {
  auto Note = [&](uint32_t &Mask, int32_t &OfOthers, int32_t &OfInput, bool &Used) {
    // Index 3 sets bit 3. The mask has 32 bits, and a shift by 32 or more is undefined, so larger
    // indices show up in Highest alone. A negative index must have been replaced before, as
    // checkConstantIndex does.
    Mask |= Index < 32 ? 1u << Index : 0;
    // Reads from the input block have a maximum of their own, because checkClipCullLimits tests
    // the two sides separately.
    int32_t &Highest = isPerVertexInput(&Distances) ? OfInput : OfOthers;
    Highest = std::max(Highest, Index);
    Used = true;
  };
  if (isClipDistance(Distances.getQualifier()))
    Note(clipCull.clipDistanceIndexMask, clipCull.clipDistanceMaxIndex,
         clipCull.clipDistanceMaxRead, clipCull.clipDistanceUsed);
  else if (isCullDistance(Distances.getQualifier()))
    Note(clipCull.cullDistanceIndexMask, clipCull.cullDistanceMaxIndex,
         clipCull.cullDistanceMaxRead, clipCull.cullDistanceUsed);
}

/// Tests a constant index and notes which elements the shader needs.
void ParseContext::checkConstantIndex(TypedNode *Base, int32_t &Index, uint32_t Location) {
  const GlslType &Type = Base->getType();
  // A size of 0 means that the array is still open; with a size, the index can be judged at once.
  if (Type.arraySize) {
    if (Index < 0 || uint32_t(Index) >= Type.arraySize) {
      reportOutOfRange(Location, "array index", Index);
      // Index is a reference, so the caller sees the 0 and puts a new constant into the tree.
      Index = 0;
    }
    return;
  }
  // An open array has no upper bound yet, so just the sign can be wrong. This has to come before
  // noteDistance and linkArrayReference, which need an index of at least 0.
  if (Index < 0) {
    reportOutOfRange(Location, "array index", Index);
    Index = 0;
  }
  noteDistance(*Base, Index);
  SymbolNode *Symbol = Base->getAsSymbolNode();
  // An unsized array in a storage buffer gets its length at run time, so an index into it says
  // nothing about a size.
  if (Symbol && !Base->isInSSBO())
    linkArrayReference(Symbol, Index, Location);
}

void ParseContext::checkVariableIndex(TypedNode *Base, uint32_t Location) {
  const GlslType &Type = Base->getType();
  bool IsSized = !Type.isUnsizedArray();
  if (isClipDistance(Type.qualifier) || isCullDistance(Type.qualifier)) {
    const bool IsClip = isClipDistance(Type.qualifier);
    (IsClip ? clipCull.clipDistanceUsed : clipCull.cullDistanceUsed) = true;
    // A distance array counts as sized once the shader has redeclared it with a size, even if the
    // type of this reference is still unsized.
    IsSized |=
        (IsClip ? clipCull.clipDistanceRedeclaredSize : clipCull.cullDistanceRedeclaredSize) != 0;
  }
  // A constant index can give an open array its implicit size, but a variable one names no highest
  // element.
  if (!IsSized && !Base->isInSSBO())
    error(Location, "", "[",
          "array must be redeclared with a size before being indexed with a variable");
  if (Type.isArray() && Type.qualifier == EvqAttribute) {
    error(Location, "", "[",
          "indexing into an attribute array using a non-constant expression is not permitted");
    return;
  }
  // checkExtension stands last, so it is asked just for arrays of samplers in version 300 or
  // above. Putting it earlier would demand the extension for other arrays as well.
  if (Type.isArray() && Type.isSampler() && getVersion() >= 300 &&
      checkExtension(Location, extensionBit(GL_EXT_gpu_shader5_ext),
                     getBasicTypeName(Type.basicType)))
    error(Location, "", "[",
          "indexing into a sampler array using a non-constant expression is not permitted");
  else if (Type.isArray() && Type.qualifier == EvqStorageBuffer)
    error(Location, "", "[",
          "indexing into an SSBO array using a non-constant expression is not permitted");
}

/// The type of `Base[...]`.
static GlslType getSelectedType(const GlslType &Base) {
  bool IsConst = Base.qualifier == EvqConst;
  if (Base.isArray()) {
    GlslType Element = Base.getArrayElementType();
    // The copied link belongs to the list of references to the whole array. The element isn't a
    // part of that list and must not lead into it.
    Element.nextReference = nullptr;
    // An element of an array of blocks keeps a block qualifier. As a temporary it would be refused
    // by addMemberSelection, and `blocks[1].member` couldn't be written.
    if (Base.basicType == BasicType::UniformBuffer)
      Element.qualifier = EvqUniformBuffer;
    else if (Base.basicType == BasicType::Buffer)
      Element.qualifier = EvqStorageBuffer;
    else
      Element.qualifier = IsConst ? EvqConst : EvqTemporary;
    return Element;
  }
  // Selecting from a matrix gives a column with as many components as there are rows: `m[1]` of a
  // mat3x2 is a vec2. Selecting from a vector gives a scalar.
  GlslType Part(Base.basicType, IsConst ? EvqConst : EvqTemporary,
                Base.isMatrix() ? Base.matrixRows : 1);
  if (!IsConst) {
    Part.memoryFlags = Base.memoryFlags;
    // A column still lies in memory as its matrix was laid out. In a row-major matrix its
    // components aren't neighbours, so the layout has to go along.
    if (Base.isMatrix()) {
      Part.blockLayout = Base.blockLayout;
      Part.matrixLayout = Base.matrixLayout;
    }
  }
  return Part;
}

TypedNode *ParseContext::addIndexExpression(TypedNode *Base, TypedNode *Index, uint32_t Location) {
  // A substitute stands for an expression that has already had its error. Passing it on avoids a
  // second message for the same mistake.
  if (!Base || Base->isSubstitute)
    return Base;
  const GlslType &Type = Base->getType();
  if (!Type.isArray() && !Type.isMatrix() && !Type.isVector()) {
    error(Location, " left of '[' is not of type array, matrix, or vector ", "expression");
    return makeSubstitute(Location);
  }
  if (!Index || Index->isSubstitute)
    return makeSubstitute(Location);

  // An index is taken as constant if it has both the qualifier and a folded value. The -1 below is
  // a filler for other indices and isn't looked at for them.
  ConstantUnionNode *Constant =
      Index->getQualifier() == EvqConst ? Index->getAsConstantUnion() : nullptr;
  int32_t Value = Constant ? Constant->getCells()->asInt() : -1;

  TypedNode *Node;
  // Folding needs both sides. A constant base with a variable index goes to the last branch and
  // gets a node like any other base.
  if (Base->getAsConstantUnion() && Constant) {
    Node = addConstElement(Value, Base, Location);
    if (!Node)
      return makeSubstitute(Location);
  } else if (Constant) {
    int32_t Tested = Value;
    // Arrays may still be open and have rules of their own; the size of a matrix or vector is
    // known. For a vec3, index 3 is reported and becomes 0.
    if (Type.isArray()) {
      checkConstantIndex(Base, Tested, Location);
    } else if (Value < 0 || Value >= Type.nominalSize) {
      reportOutOfRange(Location, "field selection", Value);
      Tested = 0;
    }
    // The node must hold the tested index, so that a later reader of the tree doesn't meet the one
    // that was out of range.
    if (Tested != Value)
      Index = treeBuilder.makeScalarConstant(ConstantUnion::getInt(Tested), Location);
    Node = treeBuilder.makeIndexNode(EOpIndexDirect, Base, Index, Location);
    recordInoutArrayIndex(Node->getAsBinaryNode());
  } else {
    if (Type.isArray())
      checkVariableIndex(Base, Location);
    Node = treeBuilder.makeIndexNode(EOpIndexIndirect, Base, Index, Location);
    recordInoutArrayIndex(Node->getAsBinaryNode());
  }
  Node->storageKind = Base->storageKind;
  // This is needed on each path: addConstElement labels its node with the type of the base, and
  // the index nodes get their type here.
  Node->setType(getSelectedType(Type));
  return Node;
}

//===----------------------------------------------------------------------===//
// Components
//===----------------------------------------------------------------------===//

bool ParseContext::parseSwizzle(StringRef Name, int VectorSize, SwizzleSelector &Selector,
                                uint32_t Location) {
  // Three sets of four letters. Position / 4 is the set and position % 4 the component: "bgr" is
  // found at 6, 5 and 4, which is set 1 and components 2, 1 and 0.
  static constexpr StringRef Letters = "xyzwrgbastpq";
  auto Refuse = [&](const char *Reason) {
    error(Location, Reason, Name);
    return false;
  };
  // A selection has at most four components. The test comes before anything is stored in the
  // selector.
  if (Name.size() > 4)
    return Refuse("illegal vector field selection");
  Selector.count = Name.size();

  // Letters of different sets are the first complaint, then those of no set.
  SmallVector<size_t, 4> Positions;
  for (char Letter : Name)
    Positions.push_back(Letters.find(Letter));
  size_t FirstSet = StringRef::npos;
  for (size_t Position : Positions) {
    // A letter of no set waits for the test after the loop. In "xkg" the k is passed over, then g
    // at position 5 is in set 1 while x is in set 0, so the mixed sets are reported.
    if (Position == StringRef::npos)
      continue;
    if (FirstSet == StringRef::npos)
      FirstSet = Position / 4;
    if (Position / 4 != FirstSet)
      return Refuse("illegal - vector component fields not from the same set");
  }
  if (is_contained(Positions, StringRef::npos))
    return Refuse("illegal vector field selection");
  for (unsigned I = 0; I < Positions.size(); ++I) {
    Selector.offsets[I] = Positions[I] % 4;
    // The letter is known but the vector is too short: for a vec2, z is component 2 and 2 >= 2 is
    // refused. Offsets stored before a refusal remain, so the selector counts just when the result
    // is true.
    if (int(Selector.offsets[I]) >= VectorSize)
      return Refuse("vector field selection out of range");
  }
  return true;
}

TypedNode *ParseContext::addSwizzle(TypedNode *Base, StringRef Field, uint32_t Location) {
  const GlslType &Type = Base->getType();
  SwizzleSelector Selector;
  if (!parseSwizzle(Field, Type.nominalSize, Selector, Location))
    return makeSubstitute(Location);
  // The qualifier decides the type, the kind of node decides about folding. A const expression
  // that has no folded cells gets a swizzle node that is still typed as const.
  bool IsConst = Type.qualifier == EvqConst;
  TypedNode *Node = nullptr;
  if (Base->getAsConstantUnion()) {
    Node = addConstVectorNode(Selector, Base, Location);
    if (!Node)
      return Base;
  } else {
    Node = treeBuilder.makeIndexNode(EOpVectorSwizzle, Base,
                                     treeBuilder.makeSwizzleSelector(Selector, Location), Location);
  }
  // The size follows the number of letters, not the base: `v.xy` of a vec4 is a vec2 and `v.x` a
  // scalar.
  Node->setType(GlslType(Type.basicType, IsConst ? EvqConst : EvqTemporary, Selector.count));
  Node->setMemoryFlags(Type.memoryFlags);
  Node->storageKind = Base->storageKind;
  return Node;
}

//===----------------------------------------------------------------------===//
// Members
//===----------------------------------------------------------------------===//

/// gl_in[i].gl_CullDistance is found later, when it is known which members exist.
void ParseContext::recordCullAccess(BinaryNode *Selection, TypedNode *Base) {
  // In `gl_in[i].gl_CullDistance` the base is the index node `gl_in[i]`, and its left operand is
  // the block array whose qualifier selects the list.
  BinaryNode *Element = Base->getAsBinaryNode();
  if (Selection->getQualifier() != EvqCullDistanceOut || !Element || !Element->getLeft())
    return;
  unsigned Qualifier = Element->getLeft()->getQualifier();
  if (Qualifier == EvqInterfaceBlockIn)
    perVertexInCullAccesses.push_back(Selection);
  else if (Qualifier == EvqInterfaceBlockOut)
    perVertexOutCullAccesses.push_back(Selection);
}

TypedNode *ParseContext::addMemberSelection(TypedNode *Base, StringRef Field, uint32_t Location) {
  const GlslType &Type = Base->getType();
  auto Refuse = [&](const char *Reason, StringRef Token) {
    error(Location, Reason, Token);
    return makeSubstitute(Location);
  };
  if (!Type.structure)
    return Refuse("structure has no fields", "Internal Error");
  auto Member = find_if(*Type.structure, [&](const TypeListEntry &Entry) {
    return Entry.type->getFieldName() == Field;
  });
  // The member has to be found before anything else is done, since addConstStruct and the position
  // below rely on it.
  if (Member == Type.structure->end())
    return Refuse(Type.isStruct() ? " no such field in structure"
                                  : " no such field in Uniform/Storage Buffer Object",
                  Field);
  if (!Type.isStruct() && Type.qualifier != EvqUniformBuffer && Type.qualifier != EvqStorageBuffer)
    return Refuse("Qualifier is not correct", Field);

  TypedNode *Node;
  if (Type.isStruct() && Base->getAsConstantUnion()) {
    Node = addConstStruct(Field, Base, Location);
    if (!Node)
      return Base;
    // The member's type brings the qualifier it was declared with. The next line puts that of the
    // structure in its place, so a part of a constant is a constant.
    Node->setType(*Member->type);
    Node->setQualifier(Type.qualifier);
  } else {
    Operator Op = Type.isStruct()                       ? EOpIndexDirectStruct
                  : Type.basicType == BasicType::Buffer ? EOpIndexStorageBuffer
                                                        : EOpIndexUniformBuffer;
    // The right operand is the member's place in the list, not an offset in memory: the third
    // member gives 2.
    TypedNode *Position = treeBuilder.makeScalarConstant(
        ConstantUnion::getInt(Member - Type.structure->begin()), Location);
    Node = treeBuilder.makeIndexNode(Op, Base, Position, Location);
    Node->setType(*Member->type);
    // Flags given to the whole block or structure hold for its members too, so both sets are
    // joined.
    Node->setMemoryFlags(Member->type->memoryFlags | Type.memoryFlags);
    recordCullAccess(Node->getAsBinaryNode(), Base);
  }
  Node->storageKind = Base->storageKind;
  return Node;
}

TypedNode *ParseContext::addFieldSelection(TypedNode *Base, StringRef Field, uint32_t Location) {
  if (!Base || Base->isSubstitute)
    return Base;
  const GlslType &Type = Base->getType();
  auto Refuse = [&](const char *Reason, StringRef Token) {
    error(Location, Reason, Token);
    return makeSubstitute(Location);
  };
  // This comes before the other tests, so that an array of vectors or structures isn't taken for
  // its element type.
  if (Type.isArray())
    return Refuse("cannot apply dot operator to an array", ".");
  if (Type.isVector())
    return addSwizzle(Base, Field, Location);
  if (Type.isMatrix())
    return Refuse("Dot selection can not be applied on matrix", "Internal Error");
  if (Type.isStruct())
    return addMemberSelection(Base, Field, Location);

  bool IsBlock = (Type.basicType == BasicType::UniformBuffer && getVersion() >= 300) ||
                 (Type.basicType == BasicType::Buffer && getVersion() >= 310);
  if (!IsBlock)
    return Refuse(" field selection requires structure, vector, or matrix on left hand side",
                  Field);
  SymbolNode *Symbol = Base->getAsSymbolNode();
  // A block's type name may be the symbol found here, but `Type.member` isn't a legal access; the
  // instance name has to be used.
  if (Symbol && Type.typeName && Symbol->getSymbol() == Type.getTypeName())
    return Refuse("type name can't be used to access uniform/storage buffer members",
                  Type.getTypeName());
  return addMemberSelection(Base, Field, Location);
}

} // namespace zcc
