//===- Memory.cpp - Loads, stores and copies -------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Frontend/Builder/AggregateCopies.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/MeshShaders.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/VariableInfo.h"
#include "Symbols/BuiltInVariables.h"

using namespace llvm;

namespace zcc {

// Bits of the mask that may follow a load, store or copy. Volatile stands alone, while each of the
// other three brings a word of its own behind the mask; emitCopyMemory counts these to find the
// second mask.
enum MemoryOperandBit : uint32_t {
  Volatile = 1,
  Aligned = 2,
  MakeAvailable = 8,
  MakeVisible = 0x10
};

/// Do the memory operands of a load or store say that others may wait for it? In shared memory a
/// barrier tells them, and reads between barriers may be joined.
static bool isWatched(uint32_t Operands, uint32_t StorageClass) {
  // Memory that isOwnMemory accepts is never watched, not even with Volatile set.
  if (isOwnMemory(StorageClass))
    return false;
  // Volatile counts in every class that is left. MakeVisible alone (0x10) makes a load from a
  // storage buffer watched, but not one from workgroup memory.
  return Operands & Volatile ||
         (StorageClass != StorageClassWorkgroup && Operands & (MakeAvailable | MakeVisible));
}

bool SPVCodegen::visitMemoryInst(SPVWords operands, uint32_t opcode) {
  switch (opcode) {
  case OpVariable:
    return visitVariable(operands);
  case OpImageTexelPointer: {
    checkSignature(operands, opcode);
    const SPVResult R = readResultHeader(operands);
    // No code is emitted and no operand is set. Image, coordinate and sample are only kept under
    // the result id, and emitCopyObject has to copy this entry for a second name.
    mImageTexelPointers[R.id] = {operands[0], operands[1], operands[2]};
    return true;
  }
  case OpLoad:
    return emitLoad(operands);
  case OpStore:
    return emitStore(operands);
  case OpCopyMemory:
    return emitCopyMemory(operands);
  case OpAccessChain:
  case OpInBoundsAccessChain:
  case OpPtrAccessChain:
    return generateAccessChain(operands, opcode);
  case OpArrayLength:
    return emitArrayLength(operands);
  case OpPtrEqual:
  case OpPtrNotEqual:
    return emitPtrCompare(operands, opcode);
  case OpPtrDiff:
    return emitPtrDiff(operands);
  case OpRayQueryInitializeKHR:
  case OpRayQueryConfirmIntersectionKHR:
    return visitRayTracingInst(operands, opcode);
  default:
    return reportUnsupportedInstruction(opcode);
  }
}

/// The driver must know of a shader that goes to memory by addresses.
void SPVCodegen::noteAccess(uint32_t pointerId, bool reads, bool writes) {
  // In the record of a pointer type data1 is the storage class and data2 the pointee.
  const uint32_t Class = getTypeOf(pointerId).data1;
  assert(!(writes && Class == StorageClassInput) && "an input can't be written");
  assert(!(writes && (Class == StorageClassUniform || Class == StorageClassPushConstant) &&
           getIdOperand(pointerId)->has(OperandFlag::Constant)) &&
         "a uniform block can't be written");
  // Pointers of the other kinds leave no trace in the module.
  if (getTypeOf(pointerId).kind != SPVTypeKind::PhysicalPointer)
    return;
  // The mere presence of the named metadata is the message. It gets no operands, and asking for it
  // again changes nothing.
  if (reads)
    getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasPhyssboread);
  if (writes)
    getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasPhyssbowrite);
}

//===----------------------------------------------------------------------===//
// Loads
//===----------------------------------------------------------------------===//

/// Is the store right behind its load the only one who needs a value? Next begins with the store
/// and reaches to the end of the module.
static bool isOnlyStored(uint32_t id, SPVWords next) {
  // The word with length and opcode, the pointer and the object. So next[2] is the object, and a
  // store with memory operands is longer than this.
  constexpr uint32_t StoreLength = 3;
  if (next.size() <= StoreLength || (next[0] & 0xFFFF) != OpStore || next[0] >> 16 < StoreLength ||
      next[2] != id)
    return false;
  // A quick look first: if no later word equals the id, there can be no other reader, and the
  // instructions needn't be taken apart.
  if (!is_contained(next.drop_front(StoreLength), id))
    return true;
  bool IsOnly = true; // unless the word that looks like this id is one, and not a number
  while (IsOnly) {
    // The first round steps over the store itself, with its memory operands. Later rounds step
    // over the instruction just looked at.
    next = next.drop_front(std::min<size_t>(next[0] >> 16, next.size()));
    const uint32_t Length = next.empty() ? 0 : next[0] >> 16;
    // A length of zero would keep the walk in place, and one beyond the end would cut outside the
    // words. At the end of the function the search is over, because a result can't be used outside
    // the function that computes it.
    if (!Length || Length > next.size() || (next[0] & 0xFFFF) == OpFunctionEnd)
      break;
    if (const SPVOpcodeInfo *Info = findOpcodeInfo(next[0] & 0xFFFF))
      visitIds(*Info, next.slice(1, Length - 1), [&](uint32_t Id) { IsOnly &= Id != id; });
  }
  return IsOnly;
}

// Besides the operands, load gets all words behind this instruction, so that it can see what
// becomes of the value. For this the operands must be a view into mSpirvWords and not a copy.
bool SPVCodegen::emitLoad(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t PointerId = operands[0];
  PointerLayout Layout = getPointerLayout(PointerId);
  // The mask is optional; with one operand there is only the pointer.
  Layout.isVolatile |= operands.size() > 1 && isWatched(operands[1], getTypeOf(PointerId).data1);
  return load(R, PointerId, Layout, SPVWords(operands.end(), mSpirvWords.end()));
}

bool SPVCodegen::load(const SPVResult &R, uint32_t pointerId, const PointerLayout &Layout,
                      SPVWords next) {
  // Pointers that don't stand for one plain address are sorted out first: inputs per vertex,
  // blocks kept in parts and arrays of blocks. Only then is the operand of the pointer asked for,
  // which a copied name of a block in parts doesn't have.
  assert(isSameInMemory(getPointeeId(getTypeIdOf(pointerId)), R.typeId) &&
         "a value of another type than its pointer says");
  assert(!isMeshOutput(pointerId) && "a mesh shader can't read its outputs");
  applyFloatControls(R.id, R.typeId);
  if (isPerVertexInput(pointerId)) {
    // Zero means that no vertex has been chosen, whether there is no entry or emitCopyObject has
    // entered a zero. Then the result is the array over all vertices.
    const uint32_t Vertex = mPerVertexIndices.lookup(pointerId);
    Value *V = Vertex ? loadAtVertex(pointerId, R.typeId, getIndexValue(Vertex))
                      : loadAtAllVertices(pointerId, R.typeId);
    return setValue(R.id, createValueOperand(V, R));
  }
  auto Parts = mBlockParts.find(pointerId);
  if (Parts != mBlockParts.end())
    return setValue(R.id, createValueOperand(loadBlockParts(Parts->second, R.typeId), R));

  if (mBlockArraySymbols.count(pointerId))
    return setValue(R.id, createValueOperand(loadBlockArray(pointerId, Layout), R));

  Operand *Source = getIdOperand(pointerId);
  const SPVTypeRecord &Pointer = getTypeOf(pointerId);
  // Comes before the kinds are told apart, so a value that stays in place is noted as read, too.
  noteAccess(pointerId, true, false);

  if (isResource(getScalarType(*R.type)))
    return setValue(R.id, Source); // a resource is its own value, and so is an array of them
  // Arrays and structures may stay in memory, matrices depend on their layout, pointers keep their
  // pointee's type, and scalars and vectors go through loadScalarOrVector.
  switch (R.type->kind) {
  case SPVTypeKind::Array:
  case SPVTypeKind::Struct: {
    // What nobody writes can stay where it is. Elements are read when somebody needs them.
    const bool IsConstant =
        Pointer.data1 == StorageClassPushConstant ||
        (Pointer.data1 == StorageClassUniform && Source->has(OperandFlag::Constant));
    // A long array that is only stored is copied from place to place.
    const bool IsCopied = Pointer.kind != SPVTypeKind::PhysicalPointer &&
                          mTypeManager.getPartCount(R.typeId) >= LongestUnrolledCopy &&
                          isOnlyStored(R.id, next) && none_of(mPhis, [&](const Phi &P) {
                            // A phi may stand before the load and take the value on the way back
                            // to the start of the loop. The search in isOnlyStored goes forward
                            // only and wouldn't find it.
                            return is_contained(P.Incoming, R.id); // in the next round of a loop
                          });
    // The value is read now unless it is a long copy or constant memory behind an ordinary
    // address. So a structure in a push constant block stays where it is, and one in a writable
    // buffer is loaded, since a later store could change it.
    if (!IsCopied && (!IsConstant || isVkPointerType(mCGHelper, Source->getAddress()->getType())))
      return setValue(R.id,
                      createValueOperand(loadComposite(R.typeId, Source->getAddress(), Layout), R));
    // The result now names memory, so it needs the layout of that memory. When it is stored,
    // storeOperand looks the layout up under this id to copy from place to place.
    mPointerLayouts[R.id] = Layout;
    return setValue(R.id, Source);
  }
  case SPVTypeKind::Matrix: {
    // Without byte offsets the matrix has no explicit layout in memory and is read like a vector.
    if (!Layout.byteOffsets)
      return setValue(R.id, loadScalarOrVector(R, Source, Layout));
    // The parts come in the width of memory, so the flag for 16 bits must not be set yet. Below,
    // narrowFor deals with relaxed results, but a constant matrix stays wide, like other uniforms.
    Operand *O = createValueOperand(loadComposite(R.typeId, Source->getAddress(), Layout), R.typeId,
                                    R.flags & ~TypeFlag::Bits16);
    O->set(OperandFlag::Constant, Source->has(OperandFlag::Constant));
    return setValue(R.id, O->has(OperandFlag::Constant) ? O : narrowFor(R, O));
  }
  case SPVTypeKind::Pointer:
  case SPVTypeKind::PhysicalPointer:
    return setValue(R.id, loadPointer(R, Source, Layout));
  default:
    // Null says that the value is in its storage after all, and the normal load follows.
    if (Operand *Special = Source->getSymbol() ? loadSpecialInput(R, Source->getSymbol()) : nullptr)
      return setValue(R.id, Special);
    return setValue(R.id, loadScalarOrVector(R, Source, Layout));
  }
}

/// All blocks of an array. Each of them is a buffer of its own.
Value *SPVCodegen::loadBlockArray(uint32_t variableId, const PointerLayout &Layout) {
  const uint32_t TypeId = getPointeeId(getTypeIdOf(variableId));
  const SPVTypeRecord &Type = getType(TypeId);
  assert(Type.data2 > 0 && "an array of buffers without a length is read at once");
  checkElementCount(TypeId);
  // Starts out undefined, but the loop fills each element from 0 to the length, so nothing
  // undefined is left in the result.
  Value *Result = UndefValue::get(getLLVMTypeForTypeId(mCGHelper, TypeId, false));
  for (uint32_t I = 0; I != Type.data2; ++I) {
    // Each block has an address of its own, so the array can't be read from one base address with
    // a stride.
    Operand *Block = indexBlockArray(mBlockArraySymbols.lookup(variableId),
                                     ConstantInt::get(mCGHelper.mInt32Ty, I));
    Result = mCGHelper.createInsertValue(Result,
                                         loadComposite(Type.data1, Block->getAddress(), Layout), I);
  }
  return Result;
}

/// Built-in variables whose value isn't in their storage.
Operand *SPVCodegen::loadSpecialInput(const SPVResult &R, Symbol *Sym) {
  if (Sym->qualifier == EvqHelperInvocation) { // are we a helper invocation?
    LLVMOperand Record(loadHelperInvocation(mCGHelper));
    return mCGHelper.createOperand(Record, R.flags);
  }
  // Only a mesh shader takes its view from the semantic; in other stages this returns null and the
  // storage is read.
  if (Sym->qualifier == EvqViewID && mExecutionModel == ModelMeshEXT)
    return mCGHelper.createOperand(LLVMOperand(getSemanticValue(mCGHelper, zgpu::Semantic::ViewId)),
                                   R.flags);
  return nullptr;
}

// Goes back from a component through any number of extractions to the load that fetched the
// vector. Null comes back when the value was not loaded, and a null value may be passed in.
static LoadInst *findLoad(Value *V) {
  while (auto *Extract = dyn_cast_or_null<ExtractElementInst>(V))
    V = Extract->getVectorOperand();
  return dyn_cast_or_null<LoadInst>(V);
}

// Fetches the components in one of three ways, depending on address and layout, and then brings
// their width in line with the flags of the result. The flags must end up describing the real
// width, as later operations go by them.
Operand *SPVCodegen::loadScalarOrVector(const SPVResult &R, Operand *Source,
                                        const PointerLayout &Layout) {
  uint32_t Flags = R.flags;
  LLVMOperand Record;
  if (isVkPointerType(mCGHelper, Source->getAddress()->getType())) {
    // Behind a descriptor the vector is read as a whole and then split, because the record holds
    // single components.
    Record = mCGHelper.scatterVector(loadComposite(R.typeId, Source->getAddress(), Layout));
  } else if (Layout.rowMajor && R.type->kind == SPVTypeKind::Vector) {
    // A column whose components lie in different rows.
    for (uint32_t Row = 0; Row != R.type->data2; ++Row) {
      llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.type->data1, false);
      // The source is the address of the column's first component. With a matrix stride of 16, the
      // component in row 2 lies 32 bytes further on.
      Value *Address = createAddress(Source->getAddress(), Row * Layout.matrixStride, Ty);
      Record.set(Row, loadLeaf(Address, Ty, Layout));
    }
  } else {
    Record = mCGHelper.getOperandValue(Source);
    if (LoadInst *Load = findLoad(Record.mValues[0])) {
      // The load is made by getOperandValue, which isn't told of the layout, so volatility is
      // added afterwards.
      Load->setVolatile(Layout.isVolatile);
      // A volatile read may see another value each time, so it must not be marked as read-only
      // even when the layout says so.
      if (Layout.readOnly && !Layout.isVolatile)
        Load->setMetadata(zgpu::ModuleName::ReadOnlyGlobalUniformLoad,
                          MDNode::get(getModule()->getContext(), {nullptr}));
    }
  }
  assert(Record.mSize > 0 && Record.mValues[0] && "Operand is Null!");

  const SPVTypeRecord &Scalar = getScalarType(*R.type);
  const bool IsInteger = Scalar.kind == SPVTypeKind::Int || Scalar.kind == SPVTypeKind::Bool;
  if (Record.mValues[0]->getType()->isIntegerTy(8)) { // computed in registers of 16 bits
    // For an integer type data2 tells whether it is signed. The byte 0xFF becomes -1 for a signed
    // type and 255 for an unsigned one.
    for (int I = 0; I != Record.mSize; ++I)
      Record.mValues[I] = mCGHelper.createCast(Scalar.data2 ? Instruction::SExt : Instruction::ZExt,
                                               Record.mValues[I], mCGHelper.mInt16Ty);
    Record.mMap = nullptr;
  }

  Symbol *Sym = Source->getSymbol();
  const bool IsSampleId = Sym && Sym->qualifier == EvqSampleID;
  const bool IsConstant = Source->has(OperandFlag::Constant);
  const unsigned Bits = Record.mValues[0]->getType()->getScalarSizeInBits();
  // The sample id is always handed on with 32 bits. If the register has 16, it is widened, and the
  // flag is taken away in both cases so that it fits the value.
  if (IsSampleId) {
    Flags &= ~TypeFlag::Bits16;
    if (Bits == 16)
      Record = LLVMOperand(
          mCGHelper.createCast(Instruction::SExt, Record.mValues[0], mCGHelper.mInt32Ty));
  } else if (Bits == 16 && !(Flags & TypeFlag::Bits8)) {
    // The value is narrow already, so the flag is set even if the type or its decorations didn't
    // ask for it. Values flagged as 8 bits are left out: they merely sit in registers of 16.
    Flags |= TypeFlag::Bits16;
  } else if (Bits == 32 && Flags & TypeFlag::Bits16) {
    if (IsConstant) {
      // A uniform stays as wide as it is; operations narrow it.
      if (LoadInst *Load = findLoad(Record.mValues[0]))
        Load->setMetadata("relaxed", MDNode::get(getModule()->getContext(), {nullptr}));
      Flags &= ~TypeFlag::Bits16;
    } else {
      // The value has 32 bits in memory but is wanted with 16, so it is narrowed here, and the
      // flag stays set.
      convertOperandPrecision(mCGHelper, Record, true, IsInteger);
    }
  }

  // Only the fragment coordinate keeps its symbol, so that its readers can still recognize it. All
  // other results are plain values without a link to their variable.
  Operand *Result =
      mCGHelper.createOperand(Record, Flags, Sym && Sym->qualifier == EvqFragCoord ? Sym : nullptr);
  setMatrixShape(Result, *R.type);
  // What is read from a constant source stays marked as constant.
  Result->set(OperandFlag::Constant, IsConstant);
  if (R.type->kind == SPVTypeKind::CooperativeMatrix)
    Result->set(OperandFlag::VectorForm);
  return Result;
}

/// A pointer that the shader keeps in a variable or buffer.
Operand *SPVCodegen::loadPointer(const SPVResult &R, Operand *Source, const PointerLayout &Layout) {
  Value *V =
      loadLeaf(Source->getAddress(), getLLVMTypeForTypeId(mCGHelper, R.typeId, false), Layout);
  // In a pointer type data2 is the pointee, and the flags are computed for that type rather than
  // for the pointer.
  return createPointerOperand(V, R.type->data2, getResultFlags(R.type->data2, R.id));
}

/// Does a fragment shader read it for one vertex, or for all of them?
bool SPVCodegen::isPerVertexInput(uint32_t pointerId) const {
  // An entry in the table is enough, also one with zero. The decoration covers the variable
  // itself, which may have no entry.
  return mPerVertexIndices.count(pointerId) || isDecorated(pointerId, DecoPerVertexKHR);
}

Value *SPVCodegen::loadAtVertex(uint32_t pointerId, uint32_t typeId, Value *Vertex) {
  auto Parts = mBlockParts.find(pointerId);
  // Blocks in parts have no single attribute to read, so the vertex is passed on to each part.
  if (Parts != mBlockParts.end())
    return loadBlockParts(Parts->second, typeId, Vertex);
  const Operand *Pointer = getIdOperand(pointerId);
  Value *V = readAttributeAtVertex(mCGHelper, Pointer->getAddress(), Vertex);
  // The attribute may arrive as a whole vector although a scalar is wanted. The swizzle of the
  // pointer names the component: for y its first entry is 1.
  return V->getType()->isVectorTy() && getType(typeId).kind != SPVTypeKind::Vector
             ? mCGHelper.createExtractElement(V, Pointer->mSwizzle[0])
             : V;
}

Value *SPVCodegen::loadAtAllVertices(uint32_t pointerId, uint32_t typeId) {
  const SPVTypeRecord &Type = getType(typeId);
  checkElementCount(typeId);
  auto *Ty = cast<ArrayType>(getLLVMTypeForTypeId(mCGHelper, typeId, false));
  Value *Result = UndefValue::get(Ty);
  // The outer dimension of the type counts the vertices. An input of three elements is read at the
  // vertices 0, 1 and 2.
  for (uint32_t I = 0; I != Type.data2; ++I) {
    Value *V = loadAtVertex(pointerId, Type.data1, ConstantInt::get(mCGHelper.mInt32Ty, I));
    // An attribute may have another type than the array's elements, and inserting it needs exactly
    // theirs.
    Result = mCGHelper.createInsertValue(Result, castTo(V, Ty->getElementType(), true), I);
  }
  return Result;
}

//===----------------------------------------------------------------------===//
// Stores
//===----------------------------------------------------------------------===//

bool SPVCodegen::emitStore(SPVWords operands) {
  const uint32_t PointerId = operands[0];
  PointerLayout Layout = getPointerLayout(PointerId);
  // A store has no result, so pointer and object come first and the optional mask is the third
  // operand.
  Layout.isVolatile |= operands.size() > 2 && isWatched(operands[2], getTypeOf(PointerId).data1);
  return store(PointerId, operands[1], Layout);
}

bool SPVCodegen::store(uint32_t pointerId, uint32_t objectId, const PointerLayout &Layout) {
  const uint32_t PointeeId = getPointeeId(getTypeIdOf(pointerId));
  assert(isSameInMemory(getTypeIdOf(objectId), PointeeId) &&
         "a value of another type than its pointer says");
  // Asked before isMeshOutput, so that a pointer with a chosen index writes only its element. The
  // whole output is written only when there is no such index.
  if (mMeshOutputIndices.count(pointerId))
    return storeMeshOutput(pointerId, objectId);
  if (isMeshOutput(pointerId))
    return storeMeshOutputs(pointerId, getWholeValue(objectId));
  checkCarriedPointer(objectId);
  applyFloatControls(objectId, getTypeIdOf(objectId));
  assert(!mBlockArraySymbols.count(pointerId) && "an array of buffers is written at once");
  auto Parts = mBlockParts.find(pointerId);
  // A block in parts has no common address, so the value is made whole first and then spread over
  // the parts.
  if (Parts != mBlockParts.end())
    storeBlockParts(Parts->second, PointeeId, getWholeValue(objectId));
  else
    storeOperand(getIdOperand(pointerId), PointeeId, Layout, objectId);
  noteAccess(pointerId, false, true);
  return true;
}

// Writes one object behind an ordinary pointer or descriptor. The type is that of the memory,
// which may have another id than the type of the object.
void SPVCodegen::storeOperand(Operand *Destination, uint32_t typeId, const PointerLayout &Layout,
                              uint32_t objectId) {
  Operand *Object = getIdOperand(objectId);
  const SPVTypeRecord &Type = getType(typeId);
  Value *Address = Destination->getAddress();
  assert(Address && "Pointer type not supported");
  const bool IsDescriptor = isVkPointerType(mCGHelper, Address->getType());

  // No memory is written. The variable takes over operand and symbol of the object, and a later
  // load returns just that, as load gives back the source for resources.
  if (isResource(getScalarType(Type))) { // the variable now names the same
    *Destination->getLLVMOperand() = *Object->getLLVMOperand();
    Destination->mSymbol = Object->mSymbol;
    return;
  }
  switch (Type.kind) {
  case SPVTypeKind::Pointer:
  case SPVTypeKind::PhysicalPointer:
    // A pointer into a buffer is kept in the form of a descriptor. Any other pointer goes to
    // memory as a single value.
    if (isBufferPointerType(&Type)) {
      storeAsVkPointer(mCGHelper, Object, Address);
      return;
    }
    return storeLeaf(getCarriedPointer(objectId), Address, Layout);
  case SPVTypeKind::Array:
  case SPVTypeKind::Struct: {
    Value *V = Object->getAddress();
    // The object is still an address if load has left it in its place. Then memory is copied
    // directly, with the layout that load has noted under the object's id; source and target may
    // be laid out differently.
    if (V && (V->getType()->isPointerTy() || isVkPointerType(mCGHelper, V->getType())))
      return copyTypedMemory(typeId, Address, Layout, getTypeIdOf(objectId), V,
                             mPointerLayouts.lookup(objectId));
    return storeTypedValue(typeId, Address, getWholeValue(objectId), Layout);
  }
  case SPVTypeKind::Matrix:
    return storeTypedValue(typeId, Address, getWholeValue(objectId), Layout);
  default:
    break;
  }

  // generateAssignment gets no layout, so a column spread over rows can't go that way, and neither
  // can a target behind a descriptor. The value is cast to the type in memory first.
  if (IsDescriptor || (Layout.rowMajor && Type.kind == SPVTypeKind::Vector)) {
    // Relaxed values have 16 bits, memory has what the type says.
    llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, typeId, false);
    return storeTypedValue(typeId, Address, castTo(getWholeValue(objectId), Ty, !Object->isUint()),
                           Layout);
  }
  // What remains are scalars and vectors that lie together behind an ordinary address. Volatility
  // is handed over because the store is made in there.
  generateAssignment(mCGHelper, Destination, Object, Layout.isVolatile);
}

//===----------------------------------------------------------------------===//
// Copies
//===----------------------------------------------------------------------===//

/// The result is another name for the operand.
bool SPVCodegen::emitCopyObject(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t SourceId = operands[0];
  auto Variable = mSymbols.find(SourceId);
  if (Variable != mSymbols.end()) {
    Symbol *Sym = Variable->second;
    // The copy counts as a use of the variable. Both ids then lead to the same symbol, so a change
    // seen through one is seen through the other.
    markUsed(Sym);
    mSymbols[R.id] = Sym;
  } else if (!mBlockParts.count(SourceId) && !mImageTexelPointers.count(SourceId) &&
             mMeshOutputClasses.lookup(SourceId) != PrimitiveIndices) {
    // Blocks in parts, texel pointers and primitive indices are described by the tables below and
    // not by an operand, so there is none to pass on.
    setValue(R.id, getIdOperand(SourceId));
  }
  auto Alias = [&](auto &Map) {
    auto Entry = Map.find(SourceId);
    if (Entry == Map.end())
      return;
    // Taken out before the new id is entered, because an insertion may move the entries and leave
    // the iterator without a target.
    auto Copy = Entry->second;
    Map[R.id] = std::move(Copy);
  };
  // Whatever is known about a pointer under its id has to be repeated for the new one. A new table
  // of this kind needs its line here, or copies of a pointer behave differently from the original.
  Alias(mPointerLayouts);
  Alias(mBlockParts);
  Alias(mBlockArraySymbols);
  Alias(mImageTexelPointers);
  Alias(mConstantValues);
  Alias(mPerVertexIndices);
  // The decoration belongs to the id of the source, not to the result. The entry with zero makes
  // isPerVertexInput true for the copy and lets load read all vertices.
  if (isDecorated(SourceId, DecoPerVertexKHR))
    mPerVertexIndices[R.id] = 0; // the vertex isn't chosen yet
  Alias(mMeshOutputIndices);
  Alias(mMeshCorners);
  Alias(mMeshOutputClasses);
  Alias(mMeshOutputBuiltIns);
  return true;
}

/// All parts are looked at, also behind a difference: each may be of another type. Structures may
/// double theirs again and again, so each pair of types is looked at once.
bool SPVCodegen::haveSameLayout(uint32_t typeA, uint32_t typeB) const {
  bool IsSame = true;
  // Serves as work list and memory at once: pairs are added at the end while the loop goes through
  // them by index, and a pair that is known already isn't added again.
  SmallSetVector<std::pair<uint32_t, uint32_t>, 8> Pairs;
  Pairs.insert({typeA, typeB});
  for (size_t N = 0; N != Pairs.size(); ++N) {
    // Copied and not referenced, because the insertions below may move the list.
    const auto [IdA, IdB] = Pairs[N];
    // The same type has the same layout all the way down.
    if (IdA == IdB)
      continue;
    const SPVTypeRecord &A = getType(IdA), &B = getType(IdB);
    assert(A.kind == B.kind && "OpCopyLogical with different types ");
    if (!isAggregate(A)) {
      assert((A.kind > SPVTypeKind::Matrix || isSameInMemory(IdA, IdB)) &&
             "OpCopyLogical with different types ");
      // Scalars, vectors and the like have no offsets or strides of their own. The structure or
      // array around them has been compared before.
      continue;
    }
    const bool IsArray = A.kind == SPVTypeKind::Array;
    assert((IsArray ? A.data2 == B.data2 : A.data1 == B.data1) &&
           "OpCopyLogical with different types ");
    if (IsArray) {
      Pairs.insert({A.data1, B.data1});
      // Two arrays of four floats differ if one has a stride of 4 and the other of 16. The element
      // types are compared in a later round.
      IsSame &= getElementStride(A) == getElementStride(B);
      continue;
    }
    for (uint32_t I = 0; I != A.data1; ++I) {
      const SPVStructMember &X = A.members[I], &Y = B.members[I];
      Pairs.insert({X.typeId, Y.typeId});
      // The matrix layout belongs to the member and not to the matrix type, so it must be compared
      // here.
      IsSame &=
          X.offset == Y.offset && X.matrixStride == Y.matrixStride && X.rowMajor == Y.rowMajor;
    }
  }
  return IsSame;
}

bool SPVCodegen::emitCopyLogical(SPVWords operands) {
  // Reading the header shortens the list it is given. The complete one is still needed, since
  // emitCopyObject reads the header again.
  SPVWords Rest = operands;
  const SPVResult R = readResultHeader(Rest);
  // With equal layouts the result can go on naming the same memory. Otherwise it becomes a value,
  // which isn't tied to the layout of its source.
  if (haveSameLayout(R.typeId, getTypeIdOf(Rest[0])))
    return emitCopyObject(operands);
  return setValue(R.id, createValueOperand(getWholeValue(Rest[0]), R));
}

bool SPVCodegen::emitCopyMemory(SPVWords operands) {
  const uint32_t TargetId = operands[0], SourceId = operands[1];
  // The two pointee types may have different ids and layouts, so each side is read or written with
  // its own.
  const uint32_t TypeId = getPointeeId(getTypeIdOf(TargetId));
  const uint32_t SourceTypeId = getPointeeId(getTypeIdOf(SourceId));
  assert(!isMeshOutput(SourceId) && "a mesh shader can't read its outputs");
  assert(!mBlockArraySymbols.count(TargetId) && !mBlockArraySymbols.count(SourceId) &&
         "an array of buffers is copied at once");
  PointerLayout Target = getPointerLayout(TargetId), Source = getPointerLayout(SourceId);
  if (operands.size() > 2) {
    // Each of the first bits may have a word of its own. What the source has stands behind that.
    const uint32_t OfTarget = operands[2];
    // With Aligned and MakeAvailable (0xA) the words 3 and 4 belong to the target's mask, so the
    // mask of the source is operand 5. If the operands end before that, the one mask holds for
    // both sides.
    const size_t Next = 3 + countPopulation(OfTarget & (Aligned | MakeAvailable | MakeVisible));
    const uint32_t OfSource = Next < operands.size() ? operands[Next] : OfTarget;
    // Making available concerns the write and making visible the read. Each side leaves out the
    // bit of the other, which matters when both share one mask.
    Target.isVolatile |= isWatched(OfTarget & ~MakeVisible, getTypeOf(TargetId).data1);
    Source.isVolatile |= isWatched(OfSource & ~MakeAvailable, getTypeOf(SourceId).data1);
  }
  // Some inputs aren't in their storage, so anything but a structure or an array is loaded.
  if (!isAggregate(getType(SourceTypeId)) || isPerVertexInput(SourceId)) {
    // The value in between has no id in the shader. Its type must be entered under UnnamedId
    // first, because store looks up the type of its object by id.
    mResultTypeIds[UnnamedId] = SourceTypeId;
    const SPVResult R{SourceTypeId, UnnamedId, &getType(SourceTypeId),
                      getResultFlags(SourceTypeId, UnnamedId)};
    // Nothing is passed as the words that follow, so load can't take the value for one that is
    // only stored and reads a long array in full.
    return load(R, SourceId, Source, {}) && store(TargetId, UnnamedId, Target);
  }
  // The path above gets this from load and store; from here on nobody else does it.
  noteAccess(SourceId, true, false);
  noteAccess(TargetId, false, true);
  auto TargetParts = mBlockParts.find(TargetId), SourceParts = mBlockParts.find(SourceId);
  // Both sides have plain addresses, so the copy goes from memory to memory without a value in
  // between.
  if (TargetParts == mBlockParts.end() && SourceParts == mBlockParts.end() &&
      !isMeshOutput(TargetId)) {
    copyTypedMemory(TypeId, getPointerValue(TargetId), Target, SourceTypeId,
                    getPointerValue(SourceId), Source);
    return true;
  }
  // One side is in parts or is a mesh output, so the value is first gathered as a whole and then
  // written in the form that the target needs.
  Value *V = SourceParts != mBlockParts.end()
                 ? loadBlockParts(SourceParts->second, SourceTypeId)
                 : loadComposite(SourceTypeId, getPointerValue(SourceId), Source);
  // The same order as in store: a chosen element comes before the output as a whole.
  if (mMeshOutputIndices.count(TargetId))
    storeMeshElement(TargetId, TypeId, V, getIdOperand(mMeshOutputIndices.lookup(TargetId)));
  else if (isMeshOutput(TargetId))
    storeMeshOutputs(TargetId, V);
  else if (TargetParts != mBlockParts.end())
    storeBlockParts(TargetParts->second, TypeId, V);
  else
    storeTypedValue(TypeId, getPointerValue(TargetId), V, Target);
  return true;
}

//===----------------------------------------------------------------------===//
// Questions about pointers
//===----------------------------------------------------------------------===//

bool SPVCodegen::emitArrayLength(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t StructId = getPointeeId(getTypeIdOf(operands[0]));
  const SPVTypeRecord &Struct = getType(StructId);
  assert(Struct.kind == SPVTypeKind::Struct && "struct type is expected");
  const uint32_t arrayIndex = operands[1], numMember = Struct.data1;
  assert(arrayIndex < numMember && "invalid array index");
  const SPVStructMember &Member = Struct.members[arrayIndex];
  assert(getType(Member.typeId).kind == SPVTypeKind::Array && "a member is no array");
  Operand *Buffer = getIdOperand(operands[0]);
  // By SPIR-V's rules the length follows from what the buffer has behind the member, divided by
  // the stride of the array. That is why both the offset and the stride are needed.
  return setValue(R.id, generateRuntimeArrayLength(mCGHelper, Buffer,
                                                   getElementStride(getType(Member.typeId)),
                                                   Member.offset));
}

/// A pointer as a value. One that selects a component of a vector gets its address.
Value *SPVCodegen::getPointerValue(uint32_t id) {
  Operand *O = getIdOperand(id);
  Value *Address = O->getAddress();
  assert(Address && "a pointer has no address");
  const SPVTypeRecord &Type = getTypeOf(id);
  // The address still leads to the whole vector although the pointer's type names a scalar. The
  // component is in the swizzle: for z its first entry is 2.
  const bool SelectsComponent = Type.kind == SPVTypeKind::Pointer &&
                                Address->getType()->isPointerTy() &&
                                Address->getType()->getPointerElementType()->isVectorTy() &&
                                getType(Type.data2).kind < SPVTypeKind::Vector;
  return SelectsComponent ? mCGHelper.extractElementAt(Address, O->mSwizzle[0]) : Address;
}

/// The same for variables, choices and functions, which no longer know what it points into.
Value *SPVCodegen::getCarriedPointer(uint32_t id) {
  Value *Pointer = getPointerValue(id);
  // Workgroup pointers are cast to one common form, so that pointers from different places can
  // meet in a variable, a phi or a comparison.
  return isWorkgroupPointerType(mCGHelper, &getTypeOf(id))
             ? castPointerToWorkgroup(mCGHelper, Pointer)
             : Pointer;
}

/// Field I of a descriptor, which may still be an address.
Value *SPVCodegen::getVkPointerField(Value *Pointer, unsigned Field) {
  using namespace zgpu::Intrinsic;
  // The order must be that of the fields in the descriptor, as the same number is used for
  // extracting a field and for choosing a getter. emitPtrDiff relies on 3 being the offset.
  static constexpr unsigned Getters[] = {zgpu_vkptr_get_ssbo_offset,     zgpu_vkptr_get_binding_set,
                                         zgpu_vkptr_get_bindless_offset, zgpu_vkptr_get_offset,
                                         zgpu_vkptr_get_base_address,    zgpu_vkptr_get_stride};
  if (isVkPointerType(mCGHelper, Pointer->getType()))
    return mCGHelper.createExtractValue(Pointer, Field);
  llvm::Type *Pointee = Pointer->getType()->getPointerElementType();
  // Pointers to structures and arrays are turned into pointers to 32-bit integers, so the
  // intrinsic needn't exist for each aggregate type. The address space is kept.
  if (Pointee->isAggregateType())
    Pointer = mCGHelper.createCast(
        Instruction::BitCast, Pointer,
        PointerType::get(mCGHelper.mInt32Ty, Pointer->getType()->getPointerAddressSpace()));
  return mCGHelper.callIntrinsic(Getters[Field], Pointer->getType(), Pointer);
}

bool SPVCodegen::emitPtrCompare(SPVWords operands, uint32_t opcode) {
  const SPVResult R = readResultHeader(operands);
  const bool IsEqual = opcode == OpPtrEqual;
  const CmpInst::Predicate Predicate = IsEqual ? CmpInst::ICMP_EQ : CmpInst::ICMP_NE;
  const uint32_t Class = getTypeOf(operands[0]).data1;
  assert(Class == getTypeOf(operands[1]).data1 &&
         (Class == StorageClassWorkgroup || Class == StorageClassStorageBuffer) &&
         "OpPtrEqual/OpPtrNotEqual compare pointers of different types \n");
  Value *A = getCarriedPointer(operands[0]), *B = getCarriedPointer(operands[1]);

  Value *Result = nullptr;
  if (Class == StorageClassWorkgroup) {
    // Workgroup pointers are plain addresses, so one comparison decides.
    Result = mCGHelper.createCmp(Predicate, A, B);
  } else {
    // Goes through all fields for which getVkPointerField has a getter. Pointers are equal if each
    // field is, hence And; they differ if one field does, hence Or. If only the offsets differ,
    // OpPtrEqual gives false and OpPtrNotEqual true.
    for (unsigned Field = 0; Field != 6; ++Field) {
      Value *Same =
          mCGHelper.createCmp(Predicate, getVkPointerField(A, Field), getVkPointerField(B, Field));
      Result = Result ? mCGHelper.createBinaryOp(IsEqual ? Instruction::And : Instruction::Or,
                                                 Result, Same)
                      : Same;
    }
  }
  return setValue(R.id, mCGHelper.createOperand(LLVMOperand(Result), R.flags));
}

bool SPVCodegen::emitPtrDiff(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t TypeId = getTypeIdOf(operands[0]), Class = getType(TypeId).data1;
  assert(Class == getTypeOf(operands[1]).data1 &&
         (Class == StorageClassWorkgroup || Class == StorageClassStorageBuffer) &&
         "OpPtrDiff compare pointers of different types \n");
  auto GetOffset = [&](uint32_t Id) -> Value * {
    Value *Pointer = getPointerValue(Id);
    // For buffers only the offset field is compared, so both pointers have to lead into the same
    // buffer, as SPIR-V demands. Workgroup addresses are taken as numbers of 32 bits.
    return Class == StorageClassStorageBuffer
               ? getVkPointerField(Pointer, 3)
               : mCGHelper.createCast(Instruction::PtrToInt, Pointer, mCGHelper.mInt32Ty);
  };
  // Computed in a statement of its own, since C++ leaves the order of arguments open and the
  // emitted instructions should always come in the same order.
  Value *A = GetOffset(operands[0]);
  Value *Bytes = mCGHelper.createBinaryOp(Instruction::Sub, A, GetOffset(operands[1]));
  // With an explicit layout the stride comes from the shader. Without one the elements are as far
  // apart as LLVM places them, padding included.
  const bool HasLayout = getDefaultLayout(TypeId).byteOffsets;
  const uint64_t Size = HasLayout
                            ? getArrayStride(TypeId)
                            : uint64_t(getModule()->getDataLayout().getTypeAllocSize(
                                  getLLVMTypeForTypeId(mCGHelper, getPointeeId(TypeId), false)));
  assert(Size > 0 && "elements without a size");
  // The division is signed because the first pointer may lie before the second: offsets 16 and 48
  // with elements of 16 bytes give -32 / 16 = -2.
  Value *Count = mCGHelper.createBinaryOp(Instruction::SDiv, Bytes,
                                          ConstantInt::get(mCGHelper.mInt32Ty, Size));
  return setValue(R.id, createCountOperand(R, Count));
}

} // namespace zcc
