//===- MeshOutputs.cpp - Stores to vertices and primitives ----------------===//
//
// A mesh shader's outputs are no memory of its own: each store becomes a call that names the vertex
// or primitive.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Semantics.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/MeshShaders.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Symbols/BuiltInVariables.h"

using namespace llvm;

namespace zcc {

/// Outputs of a mesh shader go to their vertex or primitive by calls.
bool SPVCodegen::storeMeshOutput(uint32_t pointerId, uint32_t objectId) {
  // The address given to a store says only what is written. Which vertex or primitive gets it was
  // recorded for the pointer in mMeshOutputIndices, and goes along as an operand of its own.
  Operand *Index = getIdOperand(mMeshOutputIndices.lookup(pointerId));
  const uint32_t TypeId = getPointeeId(getTypeIdOf(pointerId));
  // There are three ways. Primitive indices have a call of their own. Blocks and aggregates are
  // split until only scalars, vectors and matrices are left, because storeMeshAttribute takes
  // nothing larger. Anything else already is such a value, so its operands go to
  // storeMeshAttribute unchanged.
  if (mMeshOutputClasses.lookup(pointerId) == PrimitiveIndices)
    emitMeshPrimitiveIndices(mCGHelper, getPrimitiveIndices(pointerId, objectId), Index);
  else if (mBlockParts.count(pointerId) || isAggregate(getType(TypeId)))
    storeMeshElement(pointerId, TypeId, getWholeValue(objectId), Index);
  else
    storeMeshAttribute(getMeshQualifier(pointerId), getIdOperand(pointerId), getIdOperand(objectId),
                       Index);
  return true;
}

/// Those that aren't written are undefined.
Operand *SPVCodegen::getPrimitiveIndices(uint32_t pointerId, uint32_t objectId) {
  Operand *Given = getIdOperand(objectId);
  // Without a recorded corner, the object holds the indices of the whole primitive and is passed
  // on as it is.
  if (!mMeshCorners.count(pointerId))
    return Given;
  constexpr unsigned MostCorners = 3;
  // The corner picks a slot of the record while code is generated, so it has to be a constant. It
  // can't be chosen by a value known only at run time.
  Optional<int64_t> Corner = getConstantIndex(mMeshCorners.lookup(pointerId));
  assert(Corner && *Corner >= 0 && *Corner < MostCorners &&
         "which corner of a primitive is written must be known");
  LLVMOperand Indices;
  // One corner is written and the others stay undefined. With corner 1 and the value v the record
  // becomes {undef, v, undef}.
  for (unsigned I = 0; I != MostCorners; ++I)
    Indices.set(I, I == *Corner ? mCGHelper.getOperandValue(Given).mValues[0]
                                : UndefValue::get(mCGHelper.mInt32Ty));
  return mCGHelper.createOperand(Indices, TypeFlag::Integer | TypeFlag::Unsigned);
}

// Both tests are needed: other stages have variables of the output class too, and those are
// ordinary stores.
bool SPVCodegen::isMeshOutput(uint32_t pointerId) const {
  return mExecutionModel == ModelMeshEXT && getTypeOf(pointerId).data1 == StorageClassOutput;
}

// Only outputs classed as per primitive keep what was recorded for them. The rest become
// EvqOutput, which ends in the default case of storeMeshAttribute and so belongs to a vertex.
uint32_t SPVCodegen::getMeshQualifier(uint32_t pointerId) const {
  return mMeshOutputClasses.lookup(pointerId) == PerPrimitive
             ? mMeshOutputBuiltIns.lookup(pointerId)
             : uint32_t(EvqOutput);
}

/// What one vertex or primitive has of an output.
void SPVCodegen::storeMeshElement(uint32_t pointerId, uint32_t typeId, Value *V, Operand *Index) {
  auto Parts = mBlockParts.find(pointerId);
  // A pointer without block parts is one output with one qualifier.
  if (Parts == mBlockParts.end())
    return storeMeshValue(getMeshQualifier(pointerId), typeId, getPointerValue(pointerId), V,
                          Index);
  // The members of a block can differ in qualifier, so each part is stored under that of its own
  // symbol. The typeId and V of the lambda are those of the part and hide the outer ones.
  visitBlockParts(Parts->second, typeId, V, [&](const BlockParts &Part, uint32_t typeId, Value *V) {
    const Symbol *Sym = Part.mBlockMemberSymbols[0];
    noteQualifier(Sym);
    storeMeshValue(Sym->qualifier, typeId, getPartAddress(Part), V, Index);
  });
}

/// Calls Store for the numbers from First on, before End.
static void emitCountingLoop(CodeGenHelper &Builder, Value *First, uint32_t End, uint32_t Step,
                             function_ref<void(Value *)> Store) {
  // Start is taken before the branch moves the builder on, because the PHI needs it as the block
  // that First comes from. The test stands before the body, so a First that isn't below End stores
  // nothing. From 2 on, with End 10 and Step 4, Store is called for 2 and 6.
  BasicBlock *Start = Builder.getCurrentBlock(), *Head = Builder.createBasicBlock(),
             *Body = Builder.createBasicBlock(), *After = Builder.createBasicBlock();
  Builder.createBranchAndSetInsertBlock(Head);
  PHINode *Number = PHINode::Create(Builder.mInt32Ty, 2);
  Builder.insertInstruction(Number);
  Number->addIncoming(First, Start);
  Builder.createCondBranchFromCurrent(
      Body, After,
      Builder.createCmp(CmpInst::ICMP_ULT, Number, ConstantInt::get(Builder.mInt32Ty, End)));
  Builder.setInsertBlock(Body);
  Store(Number);
  // Store may open blocks of its own. The second value therefore comes from whatever block is
  // current after it, which needn't be Body; naming Body would then give a PHI that doesn't fit
  // its predecessors.
  Number->addIncoming(
      Builder.createBinaryOp(Instruction::Add, Number, ConstantInt::get(Builder.mInt32Ty, Step)),
      Builder.getCurrentBlock());
  Builder.createBranch(Head);
  Builder.setInsertBlock(After);
}

/// A whole variable: an output of all vertices or primitives.
bool SPVCodegen::storeMeshOutputs(uint32_t variableId, Value *V) {
  // This must come before the stores, since storeMeshOutputAt looks up the class of the variable.
  // It also gives the length of the array V, which is taken apart by constant numbers.
  const uint32_t Count = prepareMeshOutputs(variableId);
  for (uint32_t I = 0; I != Count; ++I)
    storeMeshOutputAt(variableId, ConstantInt::get(mCGHelper.mInt32Ty, I),
                      mCGHelper.createExtractValue(V, I));
  return true;
}

/// Returns how many vertices or primitives the variable has.
uint32_t SPVCodegen::prepareMeshOutputs(uint32_t variableId) {
  const uint32_t TypeId = getPointeeId(getTypeIdOf(variableId));
  const SPVTypeRecord &All = getType(TypeId);
  assert(All.kind == SPVTypeKind::Array && "an arrayed variable is no array");
  checkElementCount(TypeId);
  classifyMeshOutputAccess(variableId, variableId);
  // A variable that was split into block parts can lack a symbol of its own. The qualifiers of its
  // parts are noted in storeMeshElement instead.
  if (const Symbol *Sym = mSymbols.lookup(variableId)) {
    noteQualifier(Sym);
    classifyMeshOutput(variableId, Sym->qualifier);
  }
  return All.data2;
}

// Number may be a constant or the counter of a loop. The type is that of one element, for the
// outer array only counts vertices or primitives.
void SPVCodegen::storeMeshOutputAt(uint32_t variableId, Value *Number, Value *V) {
  const uint32_t TypeId = getType(getPointeeId(getTypeIdOf(variableId))).data1;
  LLVMOperand Record;
  Record.set(0, Number);
  Operand *Index = mCGHelper.createOperand(Record, TypeFlag::Integer | TypeFlag::Unsigned);
  if (mMeshOutputClasses.lookup(variableId) == PrimitiveIndices)
    emitMeshPrimitiveIndices(mCGHelper, createValueOperand(V, TypeId, getResultFlags(TypeId, 0)),
                             Index);
  else
    storeMeshElement(variableId, TypeId, V, Index);
}

/// What all elements of a constant are; null when they differ.
static Constant *getCommonElement(Value *V, uint32_t Count) {
  // LLVM keeps equal constants of a type as one object, so comparing pointers is enough. A value
  // that is no constant gives null, as if its elements differed.
  auto *C = dyn_cast<Constant>(V);
  Constant *First = C ? C->getAggregateElement(0u) : nullptr;
  for (uint32_t I = 1; First && I != Count; ++I)
    if (C->getAggregateElement(I) != First)
      return nullptr;
  return First;
}

/// All vertices and primitives have their initial values before the shader's own code begins. The
/// invocations share the work when the values are alike, as they mostly are.
void SPVCodegen::storeMeshInitialValues() {
  if (mMeshInitialValues.empty())
    return;
  // A size set by specialization constants isn't known yet, and the step of the shared loop has to
  // be.
  const bool HasFixedSize = all_of(mLocalSizeSpecIds, [](uint32_t Id) { return Id == NoId; });
  // The product is the step of the loop below. A step of 0 would never reach the end, hence at
  // least 1.
  const uint32_t Size = std::max(mLocalSize[0] * mLocalSize[1] * mLocalSize[2], 1u);
  Value *Invocation = getSemanticValue(mCGHelper, zgpu::Semantic::LocalInvocationIndex);
  for (auto [VariableId, ValueId] : mMeshInitialValues) {
    if (!mSymbols.count(VariableId) && !mBlockParts.count(VariableId))
      continue; // an unsupported built-in
    // The name from the structured binding is copied because the lambdas below can't capture it
    // portably.
    const uint32_t Id = VariableId, Count = prepareMeshOutputs(Id);
    Value *All = getWholeValue(ValueId), *Element = getCommonElement(All, Count);
    // Each invocation begins at its own index and goes on by the size of the group, so every
    // element is written exactly once. With 32 invocations and 64 vertices, invocation 5 stores to
    // 5 and 37.
    if (Element && HasFixedSize)
      emitCountingLoop(mCGHelper, Invocation, Count, Size,
                       [&](Value *Number) { storeMeshOutputAt(Id, Number, Element); });
    else // the first invocation alone
      emitCountingLoop(mCGHelper, Invocation, 1, 1, [&](Value *) { storeMeshOutputs(Id, All); });
  }
  // Without the barrier a slow invocation could put an initial value over one that another has
  // already stored.
  generateBarrier(mCGHelper, EOpBarrier);
}

/// The elements of an array go one by one.
void SPVCodegen::storeMeshValue(uint32_t qualifier, uint32_t typeId, Value *Address, Value *V,
                                Operand *Index) {
  const SPVTypeRecord &Type = getType(typeId);
  // Address and value are taken apart in step, and nested arrays come back here. Index stays the
  // same throughout, for it names the vertex or primitive and not an element of the array.
  if (Type.kind == SPVTypeKind::Array) {
    checkElementCount(typeId);
    for (uint32_t I = 0; I != Type.data2; ++I)
      storeMeshValue(qualifier, Type.data1, mCGHelper.extractElementAt(Address, I),
                     mCGHelper.createExtractValue(V, I), Index);
    return;
  }
  const uint32_t Flags = getResultFlags(typeId, 0);
  storeMeshAttribute(qualifier, createPointerOperand(Address, typeId, Flags, nullptr),
                     createValueOperand(V, typeId, Flags), Index);
}

/// A scalar, a vector or a matrix. Its qualifier tells what belongs to a primitive.
void SPVCodegen::storeMeshAttribute(uint32_t qualifier, Operand *Destination, Operand *Object,
                                    Operand *Index) {
  // The last argument of storeMeshOutputAttribute is true for what belongs to a vertex. The
  // special attributes need no destination: they are passed by number, and each is also noted in
  // the records of the stage. A new qualifier of primitives needs a case here, or its stores would
  // go to vertices.
  switch (qualifier) {
  case EvqPrimitiveOutput:
  case EvqPrimitiveID:
    return storeMeshOutputAttribute(mCGHelper, Destination, Object, Index, false);
  case EvqPrimitiveShadingRate:
    mCGHelper.mMSPrimAttrEnabled.shadingRate = 1;
    return setMeshPrimitiveSpecialAttribute(mCGHelper, Object, Index, 217);
  case EvqLayer:
    mCGHelper.mMSPrimAttrEnabled.layer = 1;
    return setMeshPrimitiveSpecialAttribute(mCGHelper, Object, Index, 153);
  case EvqViewportIndex:
    mCGHelper.mMSPrimAttrEnabled.viewport = 1;
    return setMeshPrimitiveSpecialAttribute(mCGHelper, Object, Index, 154);
  case EvqCullPrimitive:
    mCGHelper.mMSMetaInfo.writesVisibility = 1;
    mCGHelper.mMSMetaInfo.visibilityBytes = 32;
    return setMeshPrimitiveSpecialAttribute(mCGHelper, Object, Index, 218);
  default:
    return storeMeshOutputAttribute(mCGHelper, Destination, Object, Index, true);
  }
}

} // namespace zcc
