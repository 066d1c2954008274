//===- ResourceIndexing.cpp - Samplers in structures, arrays of blocks ----===//
//
// Resources have slots, not memory, and the slots of a variable follow each other:
//
//   uniform sampler2D s[2][3];  s[i][j]           s[i * 3 + j]
//   uniform Material m[4];      m[i].textures[1]  samplers of m [i * samplers in m[0] + 1]
//
//===----------------------------------------------------------------------===//

#include "Foundation/ResourceUsage.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/Variables.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Symbols/DriverSymbols.h"

using namespace llvm;

namespace zcc {

// Flattens indexed access to opaque variables into one slot number, and gives each access to an
// array of uniform blocks a symbol of its own. linearizeArrayIndex and visitSamplerMember both
// walk from the access node down to its variable and collect pairs of index and stride, which
// selectSlot has addIndexTerms sum into one index. linearizeArrayIndex hands the new node back to
// its caller, while visitSamplerMember evaluates it at once and, for external samplers, forms a
// second sum for the YUV index. indexUniformBlockArray builds no sum and leaves the descriptor
// choice to createUboIndex. The strides come from element counts, and a type without dimensions
// counts as 1.
static uint32_t countElements(const GlslType &Type) {
  uint32_t Count = 1;
  for (uint32_t Length : getDimensions(Type))
    Count *= Length;
  return Count;
}

/// Index * Stride + ... + Offset
TypedNode *Codegen::addIndexTerms(ArrayRef<std::pair<TypedNode *, uint32_t>> Terms,
                                  uint32_t Offset) {
  // Stays null until a term with a variable index turns up, which is how the end tells a constant
  // result from a computed one.
  TypedNode *Sum = nullptr;
  for (auto [Index, Stride] : Terms) {
    // Constant terms go into Offset and cost no instruction. For s[1][j] with dimensions [2][3]
    // the terms are (j, 1) and (1, 3), so Offset becomes 3 and the result is j + 3.
    if (ConstantUnionNode *Constant = Index->getAsConstantUnion()) {
      Offset += Constant->getCells()->asUInt() * Stride;
      continue;
    }
    TypedNode *Term = Stride == 1
                          ? Index
                          : makeBinary(EOpMul, Index, makeIndexConstant(Stride), Index->getType());
    Sum = Sum ? makeBinary(EOpAdd, Sum, Term, Term->getType()) : Term;
  }
  // With no variable term the result is a constant node, even for an empty list, and selectSlot
  // relies on that to pick the direct operator.
  if (!Sum)
    return makeIndexConstant(Offset);
  return Offset ? makeBinary(EOpAdd, Sum, makeIndexConstant(Offset), Sum->getType()) : Sum;
}

BinaryNode *Codegen::selectSlot(SymbolNode *Array, ArrayRef<std::pair<TypedNode *, uint32_t>> Terms,
                                uint32_t Offset) {
  TypedNode *Slot = addIndexTerms(Terms, Offset);
  GlslType Element = Array->getType();
  // The access yields one element, so the dimensions go from this copy of the type while Array
  // keeps its own.
  setDimensions(Element, {});
  Element.qualifier = EvqTemporary;
  return makeBinary(Slot->getAsConstantUnion() ? EOpIndexDirect : EOpIndexIndirect, Array, Slot,
                    Element);
}

//===----------------------------------------------------------------------===//
// Arrays of arrays
//===----------------------------------------------------------------------===//

bool Codegen::isNestedOpaqueIndex(BinaryNode *Node) {
  // True for an opaque variable indexed through two or more array steps, the form that
  // linearizeArrayIndex takes. With a single step, as in s[i], the left side is already the
  // symbol, the loop does not run and the answer is false.
  if (!Node->getType().isOpaque())
    return false;
  // A partly indexed array counts just for atomic counters: c[1] of c[2][3] still names a row of
  // three counters.
  if (Node->isArray())
    return Node->isAtomicCounter();
  for (BinaryNode *Base = Node->getLeft()->getAsBinaryNode(); Base;
       Base = Base->getLeft()->getAsBinaryNode()) {
    // A member step ends the search, because the strides of linearizeArrayIndex hold for array
    // steps alone.
    if (Base->getOp() != EOpIndexDirect && Base->getOp() != EOpIndexIndirect)
      return false;
    // In m[i].t the symbol at the bottom is a structure and not opaque, so such an access is
    // refused here too.
    if (Base->getLeft()->getAsSymbolNode())
      return Base->getLeft()->getType().isOpaque();
  }
  return false;
}

// Needs a chain of binary nodes that ends in a symbol, since the symbol is used without a test.
BinaryNode *Codegen::linearizeArrayIndex(BinaryNode *Node) {
  SmallVector<std::pair<TypedNode *, uint32_t>, 4> Terms;
  TypedNode *Base = Node;
  while (BinaryNode *Part = Base->getAsBinaryNode()) {
    // The stride of a step is the number of elements in what it selects. For c[2][3], c[1] selects
    // a row of 3 and so begins at slot 3.
    Terms.push_back({Part->getRight(), countElements(Part->getType())});
    Base = Part->getLeft();
  }
  SymbolNode *Array = Base->getAsSymbolNode();
  GlslType Flat = Array->getType();
  // The dimensions collapse into one length, [2][3] into [6], to match the single index.
  setDimensions(Flat, countElements(Flat));
  // The new node keeps the variable's id, so visitSymbol finds the same entry in SymbolMap
  // whichever form is met first.
  auto *Variable = new SymbolNode(Array->getId(), Array->getSymbol(), Flat);
  Variable->storageKind = Array->storageKind;
  // Flat has lost the original dimensions, so they travel beside it, and create copies them into
  // the symbol.
  Variable->declaredDimensions = Array->getType().arrayDimensions;
  return selectSlot(Variable, Terms, 0);
}

//===----------------------------------------------------------------------===//
// Samplers in structures
//===----------------------------------------------------------------------===//

uint32_t Codegen::countExternalTextures(const GlslType &Type) {
  // A structure with one external sampler and an array of two more holds 3, and an array of four
  // such structures holds 12.
  uint32_t Count = Type.isExternalSampler();
  if (Type.structure)
    for (const TypeListEntry &Member : *Type.structure)
      Count += countExternalTextures(*Member.type);
  return Count * countElements(Type);
}

// Goes down the path to find the variable, then back outwards to sum up strides, member offsets
// and the name. If each m holds five samplers and textures starts at offset 2, m[i].textures[1]
// has the terms (i, 5) and (1, 1) and Offset 2, which makes i * 5 + 3.
Operand *Codegen::visitSamplerMember(BinaryNode *Node) {
  uint32_t Offset = 0, ExternalsBefore = 0;
  SmallVector<std::pair<TypedNode *, uint32_t>, 4> Terms, ExternalTerms;
  SmallVector<BinaryNode *, 8> Path;
  TypedNode *Base = Node;
  while (BinaryNode *Part = Base->getAsBinaryNode()) {
    Path.push_back(Part);
    Base = Part->getLeft();
  }
  const bool IsExternal = Node->getType().isExternalSampler();
  SymbolNode *Variable = Base->getAsSymbolNode();
  assert(Variable && "baseNode->getAsBinaryNode()");
  std::string Name = Variable->getSymbol().str();
  for (BinaryNode *Part : reverse(Path)) {
    const GlslType &Type = Part->getType();
    if (Part->getOp() == EOpIndexDirectStruct) {
      const GlslType &Struct = Part->getLeft()->getType();
      const uint32_t Member = getConstantIndex(Part);
      Offset += getStructSamplerCount(Struct, Member);
      // External samplers in the members before this one are counted apart, because YUV indices
      // number the external samplers alone.
      for (uint32_t I = 0; I != Member; ++I)
        ExternalsBefore += countExternalTextures(*(*Struct.structure)[I].type);
      Name += "." + Type.getFieldName().str();
      continue;
    }
    // The index stands in Terms and in ExternalTerms, so the increment in m[i++] would run twice.
    // For other samplers the second sum is not built, and no copy is needed.
    if (IsExternal && Part->getRight()->sideEffect)
      Part->setRight(copyToVariable(Part->getRight())); // it is read twice
    Terms.push_back({Part->getRight(), countSamplerUnits(Type)});
    ExternalTerms.push_back({Part->getRight(), countExternalTextures(Type)});
    ConstantUnionNode *Index = Part->getRight()->getAsConstantUnion();
    // Only steps that select a structure add an index to the name: m[2].textures[1] is marked as
    // m[2].textures, and m[i].textures[1] as m[*].textures.
    if (Type.structure) // an array of samplers has one name
      Name += "[" + (Index ? std::to_string(Index->getCells()->asUInt()) : "*") + "]";
  }

  // Gives the structure its symbol if this is the first access to it. The operand itself is not
  // needed.
  visitSymbol(Variable);
  markMembersUsed(Name, false, /*Prefix=*/false);
  const VariableSymbol *Samplers = Variable->getType().nestedSamplerArray;
  assert(Samplers && "a sampler is in no uniform");
  SymbolNode *Array = makeSymbolNode(*Samplers);
  // One array stands for all samplers of the structure, whatever their kind, so the node takes on
  // the kind of the sampler accessed.
  Array->makeOwnType().basicType = Node->getBasicType();
  // Must come before the lookup below: evaluating the node is what enters the array into SymbolMap
  // if nothing has named it yet.
  Operand *Texture = traverseNode(selectSlot(Array, Terms, Offset));
  if (IsExternal)
    setYuvIndex(Texture->getSymbol(), addIndexTerms(ExternalTerms, ExternalsBefore),
                SymbolMap.lookup(Samplers->uniqueId)->YUVIndex);
  return Texture;
}

//===----------------------------------------------------------------------===//
// Arrays of uniform blocks
//===----------------------------------------------------------------------===//

/// The element has a symbol of its own, through which the GPU reads the block that it finds.
Operand *Codegen::indexUniformBlockArray(BinaryNode *Node) {
  // The array is evaluated before its index, and its symbol supplies the binding, the set and the
  // length used below.
  Symbol *Array = evaluate(Node->getLeft())->getSymbol();
  Operand *IndexOperand = evaluateIndex(Node);
  Value *Index =
      limitIndex(Builder, Builder.getOperandValue(IndexOperand).mValues[0], Array->type.arraySize);

  Symbol *S = mSymbolManager.createSymbol(getSymbolTypeForGlslType(Builder, Node->getType()),
                                          Array->symbolID);
  // The running number keeps the names apart, so two accesses to the same array get two variables.
  S->name = Array->name + ChosenBlockMark.str() + std::to_string(DynamicBlockAccesses++);
  // The element is its own containing block, with its members counted from offset 0.
  S->m_containingUBO = S;
  S->offsetInBytes = 0;
  S->category = zgpu::LGT_UNIFORM;
  S->bindingSet = Array->bindingSet;
  S->binding = Array->binding;
  S->flags |= SymbolFlag::isUboArrayAccess;
  mSymbolManager.addUniformBlockSymbol(S);

  uint32_t Flags = getTypeFlags(Node->getType());
  Value *Base = declareVariable(Builder, S->name, getScalarType(Builder, Flags), S).mAddrPointer;
  addSymbolConstantBufferLocation(Builder, S);
  zgpu::ResourceUsage Usage;
  Usage.slotType = 2;
  // Describes the whole array, from its first descriptor on, because the index is known only at
  // run time.
  Usage.descriptorSetOffset = Array->symbolID;
  Usage.descriptorCount = Array->type.arraySize;
  // The operand's address is what createUboIndex returns and not Base, so reads through S reach
  // the chosen block.
  return Builder.createOperand(LLVMOperand::atAddress(createUboIndex(Builder, Base, Index, Usage)),
                               Flags, S);
}

} // namespace zcc
