//===- BlockAccess.cpp - Members of uniform and storage blocks ------------===//
//
// Their addresses are computed with the offsets and strides of the block's layout:
//
//   b.lights[i].colour        address of b + offset of lights + i * stride + offset of colour
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/Indexing.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;

namespace zcc {

/// The symbol of a part of a block: the declared member, or one made for a part between them.
Symbol *Codegen::getBlockPart(TypedNode *Node, const GlslType &Container, const std::string &Name,
                              Symbol *Base) {
  // Every step into a block ends here with the name built so far, such as `b.lights[2].colour`.
  // The name decides which declared members count as used, so callers must build it in the same
  // way.
  const GlslType &Type = Node->getType();
  // A base that knows its block answers by the kind of that block. Otherwise the type of the node
  // has to tell.
  bool InBuffer = Base->m_containingUBO ? Base->m_containingUBO->type.dimension == ST_BUFFER_BLOCK
                                        : Node->isInSSBO();
  bool IsLeaf = isLeafAccess(Container, Type);
  // Below a dynamic index the name holds `[*]` and can't stand for one declared member. Such a
  // leaf gets a symbol of its own further down.
  if (IsLeaf && !Base->has(SymbolFlag::isUboArrayAccess))
    return useMember(Name, InBuffer);

  Symbol *Part = makePartSymbol(getSymbolTypeForGlslType(Builder, Type), Name, Base);
  // The part remembers its block, so that the next step into it can still tell a storage block
  // from a uniform one.
  Part->m_containingUBO = Base->m_containingUBO;
  if (IsLeaf)
    markMembersUsed(Name, InBuffer, /*Prefix=*/false);
  markStructUsed(Type, Name, InBuffer);
  return Part;
}

// O gives only the address. The result is a new variable with the type of the part, so further
// steps and assignments can start from it.
Operand *Codegen::finishBlockOperand(Operand *O, const GlslType &Type, Symbol *Part,
                                     bool InUniformBlock) {
  Operand *Result = makeVariable(O->getAddress(), Type);
  Result->mSymbol = Part;
  // Only what lies in a uniform block counts as constant, since a shader can write to a storage
  // block between two reads. adaptWeight relies on this flag.
  Result->set(OperandFlag::Constant, InUniformBlock);
  return Result;
}

/// A member of a block without an instance name.
Operand *Codegen::visitBlockMemberSymbol(SymbolNode *Node) {
  // Raised while the block as a whole is visited and its part gets a symbol. It must be lowered
  // again on every way out.
  ++AccessDepth;
  const GlslType &Type = Node->getType();
  const VariableSymbol &Variable = *Type.blockSymbol;
  // The type of the member leads back to its block. The block is visited as if the shader had
  // named it, then the offset of the member is added to its address.
  Operand *Block = visitSymbol(makeSymbolNode(Variable));
  Symbol *S = Block->getSymbol();
  assert(S->m_containingUBO && "(containerDim == ST_UNIFORM_BUFFER) || (containerDim == "
                               "ST_STORAGE_BUFFER)");
  Operand *Member = createOffsetAddressOperand(
      Builder, Block->getAddress(),
      getStructMemberOffset(Builder, Variable.type, Type.blockMemberIndex), Type.blockMemberIndex);
  // The shader names such a member without its block, so the name is the member's alone.
  // visitBlockIndex does the same for blocks without an instance name.
  Symbol *Part = getBlockPart(Node, Variable.type, Node->getSymbol().str(), S);
  --AccessDepth;
  return finishBlockOperand(Member, Type, Part, Block->has(OperandFlag::Constant));
}

/// A column of a matrix that is stored by rows. Its components lie apart from each other.
Operand *Codegen::loadRowMajorColumn(BinaryNode *Node, Operand *Matrix, Value *Index) {
  // Component r of column c lies at r * Stride + c * 4. With a stride of 16, column 2 of a matrix
  // of three rows is read from 8, 24 and 40.
  const GlslType &Type = Node->getLeft()->getType();
  Value *Address = Matrix->getAddress();
  assert(Address && "matrix doesn't have a base address");
  constexpr uint32_t ComponentSize = 4;
  uint32_t Stride = getMatrixStrideForGlslType(Builder, Type), Offset = 0;
  // A known index goes into Offset, and Index becomes null. Otherwise Offset stays 0 and Index
  // becomes a distance in bytes. The loop below can then add both without asking which it was.
  if (auto *Constant = dyn_cast<ConstantInt>(Index)) {
    Offset = Constant->getZExtValue() * ComponentSize;
    Index = nullptr;
  } else {
    Index = createElementDistance(Builder, Address, Index, ComponentSize);
    Builder.setPreciseInvariant(Index, Type.precise, Type.invariant);
  }

  LLVMOperand Column;
  std::array<Value *, 4> Addresses{};
  for (unsigned Row = 0; Row != Type.matrixRows; ++Row) {
    Addresses[Row] = createElementAddress(Builder, Address, Row * Stride + Offset, Index,
                                          Type.precise, Type.invariant);
    Column.set(Row, Builder.createLoad(Addresses[Row]));
  }
  Operand *Result = Builder.createOperand(Column, getTypeFlags(Node->getType()));
  Result->set(OperandFlag::Constant, !Node->isInSSBO());
  // The operand holds loaded values and has no address of its own. Only columns of storage blocks
  // can be written, so only for them are the places kept, for assign() and indexRowMajorColumn().
  if (Node->isInSSBO())
    ColumnAddresses[Result] = {Addresses, Address, Index, Offset, Stride};
  return Result;
}

/// A component of such a column that only the GPU knows. It can be assigned to.
Operand *Codegen::indexRowMajorColumn(Operand *Column, Operand *Index, const GlslType &Component) {
  // Column must be one that loadRowMajorColumn has entered in ColumnAddresses.
  const ScatteredColumn Place = ColumnAddresses.find(Column)->second;
  if (!isIdentitySwizzle(Column->mSwizzle)) {
    // m[1].zyx[i] is the component table[i].
    LLVMOperand Table;
    // For `zyx` the table is 2, 1, 0, so i = 0 picks row 2. The swizzle ends at its first unused
    // place.
    for (unsigned I = 0; I != 4 && Column->mSwizzle[I] != NoComponent; ++I)
      Table.set(I, ConstantInt::get(Builder.mInt32Ty, Column->mSwizzle[I]));
    Index = generateIndexing(Builder, Builder.createOperand(Table, TypeFlag::Integer), Index);
  }
  Value *Row = Builder.createImplicitCast(Builder.getOperandValue(Index).mValues[0],
                                          Builder.mInt32Ty, !Index->isUint(), !Index->isUint());
  // `m[1][i]` with a stride of 16 lies at 4 + i * 16. The 4 is Place.Offset. If the column was
  // chosen at run time too, its distance is added here instead.
  Value *Offset = createElementDistance(Builder, Place.Matrix, Row, Place.Stride);
  if (Place.DynamicOffset)
    Offset = Builder.createBinaryOp(Instruction::Add, Offset, Place.DynamicOffset);
  return makeVariable(createElementAddress(Builder, Place.Matrix, Place.Offset, Offset), Component);
}

/// Left = Right, also for columns whose components lie apart.
void Codegen::assign(Operand *Left, Operand *Right) {
  auto Column = ColumnAddresses.find(Left);
  if (Column == ColumnAddresses.end()) {
    generateAssignment(Builder, Left, Right);
    return;
  }
  // The source is read as a whole before the first store, so a target that overlaps it can't
  // change what is still to be stored.
  LLVMOperand Source = Builder.getOperandValue(Right);
  // The swizzle applies to the target: `m[1].zx = v` stores v.x to row 2 and v.y to row 0.
  for (int I = 0; I < 4 && Left->mSwizzle[I] != NoComponent; ++I) {
    Value *Address = Column->second.Addresses[Left->mSwizzle[I]];
    // A scalar goes to each chosen component.
    Value *V = Source.mValues[Source.mSize > 1 ? I : 0];
    // A store needs exactly the type that the address points to, so a value of another width is
    // converted first.
    Builder.createStore(Builder.createImplicitCast(V, Address->getType()->getPointerElementType(),
                                                   !Right->isUint(), !Left->isUint()),
                        Address);
  }
}

// An array of such matrices doesn't count: its index selects a whole matrix, which still has one
// address.
static bool isRowMajorMatrix(const GlslType &Type) {
  return Type.isMatrix() && !Type.isArray() && Type.isRowMajor();
}

// The index is known here: an element of an array, a column of a matrix or a member of a struct.
// Each adds a constant offset to the address of the container, except the two cases that return
// early.
Operand *Codegen::visitBlockIndex(BinaryNode *Node) {
  TypedNode *Container = Node->getLeft();
  const GlslType &Type = Container->getType();
  uint32_t Index = getConstantIndex(Node);
  bool IsBlock = Type.basicType == BasicType::UniformBuffer || Type.basicType == BasicType::Buffer;
  if (IsBlock && Type.isArray()) {
    // Each element was declared as a block of its own.
    SymbolNode *Array = Container->getAsSymbolNode();
    assert(Array && "baseNode->getNodeType() == ENodeSymbol");
    const std::string Name = (Type.getTypeName() + "[" + Twine(Index) + "]").str();
    // The numbers of the elements follow that of the array: with 40 for the array, element 2 has
    // 43. The copy in the pool outlasts Name, which ends with this block.
    return visitSymbol(new SymbolNode(Array->getId() + Index + 1,
                                      toStringRef(*NewPoolTString(Name)), Node->getType()));
  }

  Operand *Base = evaluate(Container);
  // This has to come before the assertion, because such a column has no single address to go on
  // with.
  if (isRowMajorMatrix(Type))
    return loadRowMajorColumn(Node, Base, ConstantInt::get(Builder.mInt32Ty, Index));
  Symbol *S = Base->getSymbol();
  Value *Address = Base->getAddress();
  assert(S && Address && "struct doesn't have a base address");

  std::string Name;
  uint32_t Offset;
  // Stays -1 for elements and columns, which are no members of a struct.
  int Member = -1;
  if (Type.isArray() || Type.isMatrix()) {
    uint32_t Stride = Type.isArray() ? getArrayStrideForGlslType(Builder, Type)
                                     : getMatrixStrideForGlslType(Builder, Type);
    // The length of an unsized array isn't known, so its elements share the name of the first:
    // `data[7]` is named `data[0]`, but keeps its own offset.
    Name = S->name + "[" + std::to_string(Type.isUnsizedArray() ? 0 : Index) + "]";
    // Index 3 with a stride of 16 gives 48. An index beyond the farthest element is lowered to it
    // before the multiplication.
    Offset = std::min<uint32_t>(Index, getFarthestElement(Stride)) * Stride;
  } else {
    const GlslType &Field = *(*Type.structure)[Index].type;
    Name = S->name + "." + Field.getFieldName().str();
    // Only the first step drops the name of the block, when S is the block itself. Deeper parts go
    // on from the member's name, as in `light.colour`.
    if (S->has(SymbolFlag::isAnonymousBlock) && S == S->m_containingUBO)
      Name = Field.getFieldName().str();
    Offset = getStructMemberOffset(Builder, Type, Index);
    Member = Index;
  }
  Operand *Part =
      createOffsetAddressOperand(Builder, Address, Offset, Member, Type.precise, Type.invariant);
  return finishBlockOperand(Part, Node->getType(), getBlockPart(Node, Type, Name, S),
                            !Node->isInSSBO());
}

Operand *Codegen::visitBlockIndirectIndex(BinaryNode *Node) {
  TypedNode *Container = Node->getLeft();
  const GlslType &Type = Container->getType();
  // The elements of such an array are blocks of their own, so no stride leads from one to the
  // next.
  if (Container->getAsSymbolNode() && Type.basicType == BasicType::UniformBuffer)
    return indexUniformBlockArray(Node);

  Operand *Base = evaluate(Container);
  Operand *IndexOperand = evaluateIndex(Node);
  Value *Index = Builder.getOperandValue(IndexOperand).mValues[0];
  // A narrow index is widened by its own signedness, so a signed -1 stays -1.
  if (Index->getType() != Builder.mInt32Ty)
    Index = Builder.createImplicitCast(Index, Builder.mInt32Ty, !IndexOperand->isUint(),
                                       !IndexOperand->isUint());
  if (isRowMajorMatrix(Type))
    return loadRowMajorColumn(Node, Base, Index);

  Symbol *S = Base->getSymbol();
  Value *Address = Base->getAddress();
  assert(S && Address && "indexing a null pointer");
  uint32_t Stride = Type.isArray() ? getArrayStrideForGlslType(Builder, Type)
                                   : getMatrixStrideForGlslType(Builder, Type);
  // The limit depends on the stride, and must be applied before the index becomes part of an
  // address.
  Index = limitElementIndex(Builder, Index, Stride, !Node->isInSSBO());
  Operand *Part = createDynamicElementAddressOperand(Builder, Address, Index, Stride);
  // `[*]` stands for whichever element the index picks. The flag makes getBlockPart give the
  // members below it symbols of their own.
  Symbol *M =
      makePartSymbol(getSymbolTypeForGlslType(Builder, Node->getType()), S->name + "[*]", S);
  M->flags |= SymbolFlag::isUboArrayAccess;
  M->m_containingUBO = S->m_containingUBO;
  markStructUsed(Node->getType(), M->name, Node->isInSSBO());
  return finishBlockOperand(Part, Node->getType(), M, !Node->isInSSBO());
}

} // namespace zcc
