//===- AccessChains.cpp - Pointers into variables and buffers --------------===//
//
// A chain of indices becomes an address that loads and stores use. There are two kinds:
//
// 1. Variables have LLVM's layout: each index is a getelementptr.
// 2. Buffers, physical memory and workgroup blocks lie as their decorations say: the
//    indices become one byte offset, `params.weight[t]` for instance
//
//        %offset = mul i32 %t, 16
//        %at = inttoptr i32 %offset to <4 x float> addrspace(8388608)*
//
// A constant component of a vector in a variable or uniform block is no address: the
// operand selects it, and the whole vector is loaded.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Request/CompileData.h"
#include "Symbols/BuiltInVariables.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zcc {

/// A chain while its indices are taken from the front.
struct SPVCodegen::Chain {
  const SPVResult &R;
  uint32_t opcode;
  uint32_t baseId;
  uint32_t storageClass; ///< of the result
  uint32_t elementId;    ///< of OpPtrAccessChain, else 0
  SPVWords indices;
  uint32_t typeId; ///< what the address points to so far
  uint32_t flags;  ///< type flags of what the result points to
  PointerLayout layout;
  Operand *base = nullptr;
  Symbol *symbol = nullptr; ///< the variable or member that the chain is in
  Value *address = nullptr;
  int component = -1; ///< a constant component that the operand selects
  bool inBlockArray = false;

  uint32_t takeIndex() {
    const uint32_t Index = indices[0];
    indices = indices.drop_front();
    return Index;
  }
};

/// What the indices lead to must be what the result points to, or others would read other bytes.
void SPVCodegen::checkChain(const SPVResult &R, uint32_t baseId, SPVWords indices) const {
  assert(R.type->data1 == getTypeOf(baseId).data1 && "a chain leads into other memory");
  uint32_t TypeId = getPointeeId(getTypeIdOf(baseId));
  for (uint32_t Id : indices) {
    const SPVTypeRecord &Type = getType(TypeId);
    assert(getTypeOf(Id).kind == SPVTypeKind::Int && "an index is no integer");
    if (Type.kind == SPVTypeKind::Struct) {
      const uint64_t Member = getConstantValue(Id);
      assert(Member < Type.members.size() && "a structure has no such member");
      TypeId = Type.members[Member].typeId;
      continue;
    }
    assert((isAggregate(Type) || Type.kind == SPVTypeKind::Vector ||
            Type.kind == SPVTypeKind::Matrix || Type.kind == SPVTypeKind::CooperativeMatrix) &&
           "a chain has more indices than its type has levels");
    TypeId = Type.data1;
  }
  assert(isSameInMemory(TypeId, getPointeeId(R.typeId)) &&
         "the type of a chain isn't that of the element");
}

bool SPVCodegen::generateAccessChain(SPVWords operands, uint32_t opcode) {
  const SPVWords Whole = operands;
  const SPVResult R = readResultHeader(operands);
  const uint32_t BaseId = operands[0];
  operands = operands.drop_front();
  uint32_t ElementId = 0;
  if (opcode == OpPtrAccessChain) {
    ElementId = operands[0];
    operands = operands.drop_front();
  } else if (operands.empty()) { // the base itself, which may select a component
    return emitCopyObject(Whole);
  }
  checkChain(R, BaseId, operands);
  const uint32_t PointeeId = getPointeeId(R.typeId);
  Chain C{R,
          opcode,
          BaseId,
          R.type->data1,
          ElementId,
          operands,
          getPointeeId(getTypeIdOf(BaseId)),
          getResultFlags(PointeeId, R.id),
          getPointerLayout(BaseId)};

  if (!takeVertexIndex(C))
    return true;
  if (mBlockParts.count(BaseId)) {
    if (!selectBlockMember(C))
      return true;
  } else {
    auto Variable = mSymbols.find(BaseId);
    if (Variable != mSymbols.end())
      C.symbol = Variable->second;
    C.base = getIdOperand(BaseId);
    // Steps go over what the pointer leads to, even if that is a component.
    C.address = ElementId ? getPointerValue(BaseId) : C.base->getAddress();
  }
  assert(C.address && "the base of a chain is no pointer");
  if (C.symbol) {
    if (mMeshOutputIndices.count(R.id))
      classifyMeshOutput(R.id, C.symbol->qualifier);
  }

  if (C.layout.byteOffsets)
    emitByteOffsetAccessChain(C);
  else
    emitTypedAccessChain(C);
  mPointerLayouts[R.id] = C.layout;
  return true;
}

void SPVCodegen::finishChain(Chain &C, Operand *O) {
  if (C.component >= 0) {
    const uint32_t Swizzle[4] = {uint32_t(C.component), NoComponent, NoComponent, NoComponent};
    O->setSwizzle(Swizzle);
    mCGHelper.mFragCoordUsed |= C.symbol && C.symbol->qualifier == EvqFragCoord && C.component == 3;
  }
  const SPVTypeRecord &Declared = getType(getPointeeId(C.R.typeId));
  if (Declared.kind == SPVTypeKind::Image || Declared.kind == SPVTypeKind::Sampler ||
      Declared.kind == SPVTypeKind::SampledImage)
    O->getLLVMOperand()->mSymbolPointer = C.base->getLLVMOperand()->mSymbolPointer;
  O->set(OperandFlag::Constant | OperandFlag::ConvertAfterLoad, false);
  O->mFlags |= C.base->mFlags & (OperandFlag::Constant | OperandFlag::ConvertAfterLoad);
  setValue(C.R.id, O);
}

PointerLayout SPVCodegen::getPointerLayout(uint32_t pointerId) const {
  auto Known = mPointerLayouts.find(pointerId);
  return Known != mPointerLayouts.end() ? Known->second : getDefaultLayout(getTypeIdOf(pointerId));
}

/// The result is one of these pointers. How a matrix lies is known from the chains that led to it,
/// not from the type. Where a loop moves a pointer, some of the chains are still to come.
void SPVCodegen::joinPointerLayouts(uint32_t resultId, ArrayRef<uint32_t> pointerIds) {
  for (uint32_t Id : pointerIds) {
    auto Known = mPointerLayouts.find(Id);
    if (Known == mPointerLayouts.end())
      continue;
    PointerLayout Layout = Known->second;
    Layout.readOnly = false; // the others may lead elsewhere
    PointerLayout &Joined = mPointerLayouts.try_emplace(resultId, Layout).first->second;
    assert(Joined.rowMajor == Layout.rowMajor && Joined.matrixStride == Layout.matrixStride &&
           "a choice between matrices that lie in different ways");
    Joined.isVolatile |= Layout.isVolatile;
  }
}

/// Whoever reads a pointer from a variable or parameter doesn't see the chain that led to it.
void SPVCodegen::checkCarriedPointer(uint32_t pointerId) const {
  const SPVTypeRecord &Type = getTypeOf(pointerId);
  const bool IsPointer =
      Type.kind == SPVTypeKind::Pointer || Type.kind == SPVTypeKind::PhysicalPointer;
  assert(!(IsPointer && getType(Type.data2).kind == SPVTypeKind::Vector &&
           getPointerLayout(pointerId).rowMajor) &&
         "a pointer to a column of a row-major matrix is stored or passed to a function");
  (void)IsPointer;
}

PointerLayout SPVCodegen::getDefaultLayout(uint32_t pointerTypeId) const {
  PointerLayout Layout;
  switch (getType(pointerTypeId).data1) {
  case StorageClassUniform:
  case StorageClassPushConstant:
  case StorageClassStorageBuffer:
  case StorageClassShaderRecordBufferKHR:
  case StorageClassPhysicalStorageBuffer:
    Layout.byteOffsets = true;
    break;
  case StorageClassWorkgroup:
    Layout.byteOffsets = isWorkgroupBlockPointer(pointerTypeId);
    break;
  }
  return Layout;
}

//===----------------------------------------------------------------------===//
// Indices
//===----------------------------------------------------------------------===//

/// As an i32.
Value *SPVCodegen::getIndexValue(uint32_t id) {
  if (const Optional<int64_t> Known = getConstantIndex(id))
    return ConstantInt::get(mCGHelper.mInt32Ty, *Known);
  Operand *Index = convertOperandWidth(mCGHelper, getIdOperand(id), E_WIDTH_SINGLE);
  Value *V = mCGHelper.getOperandValue(Index).mValues[0];
  assert(V && V->getType()->isIntegerTy(32) && "an index is no integer");
  return V;
}

Optional<int64_t> SPVCodegen::getConstantIndex(uint32_t id) const {
  if (!mDeferralCheck) // constants that the driver can change have their last values
    if (auto Known = mConstantValues.find(id); Known != mConstantValues.end())
      return Known->second;
  Operand *O = mValues.lookup(id);
  if (!O || mSymbols.count(id) || !O->getLLVMOperand())
    return None;
  auto *C = dyn_cast_or_null<ConstantInt>(O->getLLVMOperand()->mValues[0]);
  return C ? Optional<int64_t>(O->isUint() ? int64_t(C->getZExtValue()) : C->getSExtValue()) : None;
}

/// The first index into an input of all vertices, or into an output of a mesh shader, chooses the
/// vertex or primitive. It is an operand of the access, not a part of the address.
bool SPVCodegen::takeVertexIndex(Chain &C) {
  const uint32_t Id = C.R.id;
  auto Inherit = [&](IdMap<uint32_t> &Map) {
    auto Entry = Map.find(C.baseId);
    if (Entry == Map.end())
      return false;
    const uint32_t Value = Entry->second;
    Map[Id] = Value;
    return true;
  };
  const bool IsPerVertex = Inherit(mPerVertexIndices) && mPerVertexIndices.lookup(Id);
  const bool IsMeshOutput = Inherit(mMeshOutputIndices);
  Inherit(mMeshOutputClasses);
  Inherit(mMeshOutputBuiltIns);
  /// The store does the rest.
  auto TakeCorner = [&] {
    if (!C.indices.empty())
      mMeshCorners[Id] = C.takeIndex();
    return false;
  };
  if (mMeshOutputClasses.lookup(Id) == PrimitiveIndices)
    return TakeCorner();
  if (IsPerVertex || IsMeshOutput)
    return true;

  const bool TakesVertex = isPerVertexInput(C.baseId);
  if (!TakesVertex && !(C.storageClass == StorageClassOutput && mExecutionModel == ModelMeshEXT))
    return true;
  assert(getType(C.typeId).kind == SPVTypeKind::Array && "an arrayed variable is no array");
  (TakesVertex ? mPerVertexIndices : mMeshOutputIndices)[Id] = C.takeIndex();
  C.typeId = getType(C.typeId).data1;
  if (TakesVertex)
    return true;
  classifyMeshOutputAccess(Id, C.baseId);
  return mMeshOutputClasses.lookup(Id) != PrimitiveIndices || TakeCorner();
}

void SPVCodegen::classifyMeshOutputAccess(uint32_t chainId, uint32_t baseId) {
  const DecorationInfo *Decoration = findDecoration(baseId);
  if (!Decoration)
    return;
  if (Decoration->has(DecoPerPrimitiveEXT)) {
    mMeshOutputClasses[chainId] = PerPrimitive;
    mMeshOutputBuiltIns[chainId] = 29;
  } else if (Decoration->BuiltIn >= BuiltInPrimitivePointIndicesEXT &&
             Decoration->BuiltIn <= BuiltInPrimitiveTriangleIndicesEXT) {
    mMeshOutputClasses[chainId] = PrimitiveIndices;
  }
}

/// What has a qualifier of its own belongs to the primitive.
void SPVCodegen::classifyMeshOutput(uint32_t chainId, uint32_t qualifier) {
  switch (qualifier) {
  case EvqPrimitiveOutput:
  case EvqPrimitiveShadingRate:
  case EvqLayer:
  case EvqViewportIndex:
  case EvqPrimitiveID:
  case EvqCullPrimitive:
    mMeshOutputClasses[chainId] = PerPrimitive;
    mMeshOutputBuiltIns[chainId] = qualifier;
  }
}

/// Finds the variable of a member that the indices lead to, and turns the arrays on the way into
/// its own dimensions.
bool SPVCodegen::selectBlockMember(Chain &C) {
  BlockParts Parts = mBlockParts.find(C.baseId)->second;
  auto IsLeaf = [&] {
    return Parts.mBlockMemberPaths.size() == 1 && Parts.mBlockMemberPaths[0].empty();
  };
  while (!C.indices.empty() && !IsLeaf()) {
    const SPVTypeRecord &Type = getType(C.typeId);
    if (Type.kind == SPVTypeKind::Array) {
      Parts.Indices.push_back(getIndexValue(C.takeIndex()));
      C.typeId = Type.data1;
      continue;
    }
    const uint64_t Member = getConstantValue(C.takeIndex());
    Parts = Parts.select(Member);
    C.typeId = Type.members[Member].typeId;
    assert(!Parts.mBlockMemberSymbols.empty() && "a built-in variable isn't supported");
  }

  if (!IsLeaf()) {
    mBlockParts[C.R.id] = std::move(Parts);
    return false;
  }
  C.symbol = Parts.mBlockMemberSymbols[0];
  C.base = C.symbol->operand;
  C.address = getPartAddress(Parts);
  return true;
}

void SPVCodegen::noteQualifier(const Symbol *Sym) {
  const unsigned Qualifier = Sym->type.qualifier;
  mCGHelper.mPointSizeWritten |= Qualifier == EvqPointSize;
  mCGHelper.mClipDistanceWritten |= Qualifier == EvqClipDistanceOut;
  mCGHelper.mCullDistanceWritten |= Qualifier == EvqCullDistanceOut;
}

//===----------------------------------------------------------------------===//
// Variables
//===----------------------------------------------------------------------===//

void SPVCodegen::emitTypedAccessChain(Chain &C) {
  if (C.elementId) {
    // A step over whole variables of the type.
    Value *Step = getIndexValue(C.elementId);
    llvm::Type *Ty = C.address->getType()->getPointerElementType();
    C.address = mCGHelper.insertInstruction(GetElementPtrInst::Create(Ty, C.address, Step));
  }
  while (!C.indices.empty()) {
    const SPVTypeRecord &Type = getType(C.typeId);
    const uint32_t IndexId = C.takeIndex();
    const Optional<int64_t> Constant = getConstantIndex(IndexId);
    uint32_t Count = Type.data2;
    switch (Type.kind) {
    case SPVTypeKind::Struct:
      assert(Constant && "the index of a member is no constant");
      assert(uint64_t(*Constant) < Type.members.size() && "a structure has no such member");
      C.typeId = Type.members[*Constant].typeId;
      C.address = mCGHelper.extractElementAt(C.address, *Constant);
      continue;
    case SPVTypeKind::Vector:
      C.typeId = Type.data1;
      if (Constant) {
        C.component = std::min<int64_t>(std::max<int64_t>(*Constant, 0), Count - 1);
        continue;
      }
      break;
    case SPVTypeKind::CooperativeMatrix:
      C.typeId = Type.data1;
      Count =
          cast<FixedVectorType>(C.address->getType()->getPointerElementType())->getNumElements();
      break;
    case SPVTypeKind::Matrix:
    case SPVTypeKind::Array:
      C.typeId = Type.data1;
      break;
    default:
      assert(0 && "a chain has more indices than its type has levels");
    }
    Value *Index;
    if (Constant) // what lies outside can't be told apart from the neighbours in memory
      Index = ConstantInt::get(mCGHelper.mInt32Ty,
                               Count ? std::min<int64_t>(std::max<int64_t>(*Constant, 0), Count - 1)
                                     : *Constant);
    else
      Index = getIndexValue(IndexId);
    C.address = mCGHelper.createExtractElementDynamic(C.address, Index);
  }

  uint32_t Flags = C.flags;
  if (C.base->is16Bit() && !(Flags & (TypeFlag::Bits8 | TypeFlag::Bits64)))
    Flags |= TypeFlag::Bits16;
  const bool KeepsSymbol =
      C.storageClass != StorageClassFunction || isResource(getScalarType(getType(C.typeId)));
  finishChain(C, createPointerOperand(C.address, getPointeeId(C.R.typeId), Flags,
                                      KeepsSymbol ? C.base->getSymbol() : nullptr));
}

//===----------------------------------------------------------------------===//
// Buffers
//===----------------------------------------------------------------------===//

/// A sum of constant and computed bytes.
class SPVCodegen::ByteOffset {
public:
  ByteOffset(CodeGenHelper &Builder, Value *Base) : Builder(Builder), Base(Base) {}

  void add(int64_t Bytes) {
    Constant += Bytes;
    LastProduct = nullptr;
  }
  /// Index may be a constant, too.
  void add(Optional<int64_t> Known, Value *Index, uint32_t Stride) {
    if (Known)
      return add(*Known * Stride);
    DynamicStrides |= Stride;
    LastProduct = createElementDistance(Builder, Base, Index, Stride);
    Sum = Sum ? Builder.createBinaryOp(Instruction::Add, Sum, LastProduct) : LastProduct;
  }

  bool isDynamic() const { return Sum; }
  int64_t getConstant() const { return Constant; }
  /// The product of the last index, if it is one.
  Instruction *getLastProduct() const { return LastProduct; }

  /// The largest power of two that divides the sum for certain; 0 when the sum is 0.
  uint32_t getAlignment() const {
    const uint64_t Bits = uint64_t(Constant) | DynamicStrides;
    return Bits ? 1u << std::min(countTrailingZeros(Bits), 31u) : 0;
  }

  Value *get() const {
    Value *Bytes = ConstantInt::getSigned(Builder.mInt32Ty, int32_t(Constant));
    if (!Sum)
      return Bytes;
    return Constant ? Builder.createBinaryOp(Instruction::Add, Sum, Bytes) : Sum;
  }

private:
  CodeGenHelper &Builder;
  Value *Base; ///< from where the bytes count
  int64_t Constant = 0;
  Value *Sum = nullptr;
  Instruction *LastProduct = nullptr;
  uint64_t DynamicStrides = 0;
};

/// The stride of a pointer that steps over elements.
uint32_t SPVCodegen::getArrayStride(uint32_t pointerTypeId) const {
  const DecorationInfo *Decoration = findDecoration(pointerTypeId);
  return Decoration && Decoration->ArrayStride != DecorationInfo::None
             ? Decoration->ArrayStride
             : getMemorySize(getPointeeId(pointerTypeId));
}

/// The first index into an array of blocks chooses a buffer, not a place in one.
void SPVCodegen::enterBlockArray(Chain &C) {
  if (C.storageClass == StorageClassPhysicalStorageBuffer ||
      C.storageClass == StorageClassWorkgroup || !isArrayOfBlocks(getType(C.typeId)) ||
      C.indices.empty())
    return;
  Value *Index = limitIndex(mCGHelper, getIndexValue(C.takeIndex()), getType(C.typeId).data2);
  C.typeId = getType(C.typeId).data1;
  C.inBlockArray = true;
  auto Blocks = mBlockArraySymbols.find(C.baseId);
  if (Blocks != mBlockArraySymbols.end())
    C.address = indexBlockArray(Blocks->second, Index)->getAddress();
  else if (isVkPointerType(mCGHelper, C.address->getType()))
    C.address = indexVkPointerArray(mCGHelper, C.address, Index);
  else
    assert(0 && "an array of blocks has no address");
}

/// The lower half of a long index may name an element that is there, though the whole one doesn't.
/// Only strict robust access cares.
static Value *limitLongIndex(CodeGenHelper &Builder, Value *Long, Value *Index) {
  if (!Long->getType()->isIntegerTy(64) || !Builder.getStageOptions().EnableRobustBufferAccess2)
    return Index;
  Value *Same = Builder.createCmp(
      CmpInst::ICMP_EQ, Builder.createCast(Instruction::SExt, Index, Long->getType()), Long);
  return Builder.createSelect(Same, Index, ConstantInt::get(Index->getType(), INT32_MAX));
}

void SPVCodegen::addIndexOffset(Chain &C, ByteOffset &Offset) {
  const SPVTypeRecord &Type = getType(C.typeId);
  const uint32_t IndexId = C.takeIndex();
  const Optional<int64_t> Constant = getConstantIndex(IndexId);
  auto Clamped = [&]() -> Optional<int64_t> {
    return Constant ? Optional<int64_t>(
                          std::min<int64_t>(std::max<int64_t>(*Constant, 0), Type.data2 - 1))
                    : None;
  };
  auto Add = [&](Optional<int64_t> Known, uint32_t Stride) {
    Value *Index = Known ? nullptr : getIndexValue(IndexId);
    if (C.storageClass == StorageClassPhysicalStorageBuffer)
      return Offset.add(Known, Index, Stride);
    if (Known) {
      Known = std::min<int64_t>(*Known, getFarthestElement(Stride));
    } else {
      Value *Long = mCGHelper.getOperandValue(getIdOperand(IndexId)).mValues[0];
      Index = limitLongIndex(mCGHelper, Long, Index);
      Index = limitElementIndex(mCGHelper, Index, Stride, C.base->has(OperandFlag::Constant));
    }
    Offset.add(Known, Index, Stride);
  };

  switch (Type.kind) {
  case SPVTypeKind::Struct: {
    assert(Constant && "the index of a member is no constant");
    assert(uint64_t(*Constant) < Type.members.size() && "a structure has no such member");
    const SPVStructMember &Member = Type.members[*Constant];
    assert(Member.offset != DecorationInfo::None && "a member of a buffer has no offset");
    Offset.add(Member.offset);
    C.layout.matrixStride = Member.matrixStride;
    C.layout.rowMajor = Member.rowMajor;
    if (const DecorationInfo *Info = findDecoration(C.typeId))
      if (const DecorationInfo *MemberInfo = Info->findMember(*Constant)) {
        C.layout.readOnly |= MemberInfo->has(DecoNonWritable);
        C.layout.isVolatile |= MemberInfo->has(DecoWatched);
      }
    C.typeId = Member.typeId;
    return;
  }
  case SPVTypeKind::Array:
    Add(Constant, getElementStride(Type));
    C.typeId = Type.data1;
    return;
  case SPVTypeKind::Matrix:
    assert(C.layout.matrixStride > 0 && "a matrix in a buffer has no stride");
    Add(Clamped(), C.layout.rowMajor ? getComponentSize(Type) : C.layout.matrixStride);
    if (!C.layout.rowMajor)
      C.layout.matrixStride = -1;
    C.typeId = Type.data1;
    return;
  case SPVTypeKind::Vector:
    C.typeId = Type.data1;
    if (C.layout.rowMajor) { // of a column whose components lie in different rows
      Add(Clamped(), C.layout.matrixStride);
      C.layout.rowMajor = false;
      C.layout.matrixStride = -1;
    } else if (Constant && C.base->has(OperandFlag::Constant) &&
               !isVkPointerType(mCGHelper, C.address->getType())) {
      C.component = *Clamped();
    } else {
      Add(Clamped(), getComponentSize(Type));
    }
    return;
  default:
    assert(0 && "a chain has more indices than its type has levels");
  }
}

void SPVCodegen::emitByteOffsetAccessChain(Chain &C) {
  enterBlockArray(C);
  ByteOffset Offset(mCGHelper, C.address);
  if (C.elementId)
    Offset.add(getConstantIndex(C.elementId), getIndexValue(C.elementId),
               getArrayStride(getTypeIdOf(C.baseId)));

  // Where in a uniform block an array lies whose elements are chosen: with that, a register can be
  // chosen instead of memory.
  const bool TracksRange = C.storageClass == StorageClassUniform && C.symbol && !C.inBlockArray;
  Optional<std::pair<uint32_t, uint32_t>> Range;
  uint32_t AddressTypeId = C.typeId;
  while (!C.indices.empty()) {
    const SPVTypeRecord &Type = getType(C.typeId);
    const bool WasDynamic = Offset.isDynamic();
    const int64_t Start = Offset.getConstant();
    addIndexOffset(C, Offset);
    if (C.component < 0)
      AddressTypeId = C.typeId;
    if (Type.kind == SPVTypeKind::Array && !WasDynamic) {
      const uint32_t Stride = getElementStride(Type);
      Range = Offset.isDynamic() ? std::make_pair(uint32_t(Start), Stride * Type.data2)
                                 : std::make_pair(uint32_t(Offset.getConstant()), Stride);
    } else if (Range && !Offset.isDynamic()) {
      Range->first = Offset.getConstant();
    }
  }

  Value *Address;
  LLVMContext &Context = mCGHelper.getContext();
  auto Word = [&](uint32_t Value) -> Metadata * {
    return ConstantAsMetadata::get(ConstantInt::get(mCGHelper.mInt32Ty, Value));
  };
  if (isVkPointerType(mCGHelper, C.address->getType())) {
    Address = offsetVkPointer(mCGHelper, C.address, Offset.get());
  } else {
    if (Instruction *Product = Offset.getLastProduct())
      if (C.address->getType()->getPointerAddressSpace())
        Product->setMetadata(zgpu::ModuleName::NamedPtrAddr, MDNode::get(Context, {nullptr}));
    Value *Bytes = Offset.get();
    const bool Is64Bit = C.storageClass == StorageClassPhysicalStorageBuffer;
    llvm::Type *IntTy = Is64Bit ? mCGHelper.mInt64Ty : mCGHelper.mInt32Ty;
    if (Is64Bit)
      Bytes = isa<ConstantInt>(Bytes)
                  ? ConstantInt::getSigned(IntTy, cast<ConstantInt>(Bytes)->getSExtValue())
                  : mCGHelper.createCast(Instruction::SExt, Bytes, IntTy);
    if (!isa<ConstantPointerNull>(C.address)) { // a variable begins at 0
      Value *Base = mCGHelper.createCast(Instruction::PtrToInt, C.address, IntTy);
      Bytes = mCGHelper.createBinaryOp(Instruction::Add, Base, Bytes);
    }
    llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, AddressTypeId, false);
    Address =
        mCGHelper.createCast(Instruction::IntToPtr, Bytes,
                             PointerType::get(Ty, C.address->getType()->getPointerAddressSpace()));

    uint32_t Alignment = Offset.getAlignment();
    if (!C.symbol) // an address that was computed before has its own
      if (auto *Base = dyn_cast<Instruction>(C.address)) {
        const MDNode *Mark = Base->getMetadata("alignment");
        const uint32_t Known =
            Mark ? mdconst::extract<ConstantInt>(Mark->getOperand(0))->getZExtValue() : 0;
        Alignment = Known ? std::min(Alignment ? Alignment : Known, Known) : 0;
      }
    auto *I = cast<Instruction>(Address);
    const bool HasLayout = C.storageClass == StorageClassUniform ||
                           C.storageClass == StorageClassPushConstant ||
                           C.storageClass == StorageClassStorageBuffer;
    if (Alignment && HasLayout)
      I->setMetadata("alignment", MDNode::get(Context, Word(Alignment)));
    if (TracksRange && Range)
      I->setMetadata("range_info", MDNode::get(Context, {Word(Range->first), Word(Range->second)}));
  }

  Symbol *Sym = C.storageClass == StorageClassUniform || C.storageClass == StorageClassPushConstant
                    ? C.symbol
                    : nullptr;
  // The operand's shape follows from the address; a selected component narrows it.
  Operand *O = createPointerOperand(Address, AddressTypeId, C.flags, Sym);
  finishChain(C, O);
}

} // namespace zcc
