//===- Atomics.cpp - Atomic operations, barriers, emitted vertices ----------===//

#include "Frontend/Builder/Atomics.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/VertexEmission.h"
#include "Frontend/SPIRV/SPVCodegen.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Memory semantics
//===----------------------------------------------------------------------===//

namespace {

/// Bits of SPIR-V's mask.
enum Semantics : uint32_t {
  Release = 4,
  AcquireRelease = 8,
  SequentiallyConsistent = 0x10,
  UniformMemory = 0x40,
  WorkgroupMemory = 0x100,
  CrossWorkgroupMemory = 0x200,
  ImageMemory = 0x800,
  OrdersWrites = Release | AcquireRelease | SequentiallyConsistent
};

enum Scope : uint32_t { CrossDevice, Device, Workgroup, Subgroup, Invocation };

} // namespace

/// The builder's word: a bit for the scope, the ordering from bit 4, kinds of memory from bit 11.
uint32_t SPVCodegen::convertMemorySemantics(uint32_t semantics, uint32_t scope, bool reads,
                                            bool writes) {
  constexpr uint32_t OrderingBits = 0x1E, MemoryBits = 0x1FC0, AvailabilityBits = 0xE000;
  uint32_t Word = scope >= Device && scope <= Invocation ? 1u << (scope - 1) : 0;
  Word |= (semantics & OrderingBits) << 3;
  Word |= (semantics & AvailabilityBits) >> 5;
  Word |= (semantics & MemoryBits) << 5;
  return Word | (reads ? 0x40000 : 0) | (writes ? 0x80000 : 0);
}

//===----------------------------------------------------------------------===//
// Atomic operations
//===----------------------------------------------------------------------===//

namespace {
struct AtomicRow {
  uint32_t Opcode;
  Operator Code;
  Operator ImageCode;
  enum { TakesOperand, Adds, TakesNegated } Data;
  int Addend;
  bool IsSigned, IsUnsigned;
};
} // namespace

/// Loads add nothing, stores exchange.
static constexpr AtomicRow AtomicOperators[] = {
    {OpAtomicLoad, EOpAtomicAdd, EOpImageAtomicAdd, AtomicRow::Adds, 0, false, false},
    {OpAtomicStore, EOpAtomicExchange, EOpImageAtomicExchange, AtomicRow::TakesOperand, 0, false,
     false},
    {OpAtomicExchange, EOpAtomicExchange, EOpImageAtomicExchange, AtomicRow::TakesOperand, 0, false,
     false},
    {OpAtomicCompareExchange, EOpAtomicCompSwap, EOpImageAtomicCompSwap, AtomicRow::TakesOperand, 0,
     false, false},
    {OpAtomicCompareExchangeWeak, EOpAtomicCompSwap, EOpImageAtomicCompSwap,
     AtomicRow::TakesOperand, 0, false, false},
    {OpAtomicIIncrement, EOpAtomicAdd, EOpImageAtomicAdd, AtomicRow::Adds, 1, false, false},
    {OpAtomicIDecrement, EOpAtomicAdd, EOpImageAtomicAdd, AtomicRow::Adds, -1, false, false},
    {OpAtomicIAdd, EOpAtomicAdd, EOpImageAtomicAdd, AtomicRow::TakesOperand, 0, false, false},
    {OpAtomicISub, EOpAtomicAdd, EOpImageAtomicAdd, AtomicRow::TakesNegated, 0, false, false},
    {OpAtomicSMin, EOpAtomicMin, EOpImageAtomicMin, AtomicRow::TakesOperand, 0, true, false},
    {OpAtomicUMin, EOpAtomicMin, EOpImageAtomicMin, AtomicRow::TakesOperand, 0, false, true},
    {OpAtomicSMax, EOpAtomicMax, EOpImageAtomicMax, AtomicRow::TakesOperand, 0, true, false},
    {OpAtomicUMax, EOpAtomicMax, EOpImageAtomicMax, AtomicRow::TakesOperand, 0, false, true},
    {OpAtomicAnd, EOpAtomicAnd, EOpImageAtomicAnd, AtomicRow::TakesOperand, 0, false, false},
    {OpAtomicOr, EOpAtomicOr, EOpImageAtomicOr, AtomicRow::TakesOperand, 0, false, false},
    {OpAtomicXor, EOpAtomicXor, EOpImageAtomicXor, AtomicRow::TakesOperand, 0, false, false},
};

bool SPVCodegen::visitAtomicInst(SPVWords operands, uint32_t opcode) {
  const AtomicRow *Row =
      find_if(AtomicOperators, [&](const AtomicRow &R) { return R.Opcode == opcode; });
  if (Row == std::end(AtomicOperators))
    return reportUnsupportedInstruction(opcode);
  const bool IsStore = opcode == OpAtomicStore, IsLoad = opcode == OpAtomicLoad;
  SPVResult R{};
  if (!IsStore)
    R = readResultHeader(operands);
  const uint32_t PointerId = operands[0];
  const uint32_t Scope = getConstantValue(operands[1]), Semantics = getConstantValue(operands[2]);
  const uint32_t PointeeId = getPointeeId(getTypeIdOf(PointerId));
  const SPVTypeRecord &Type = getType(PointeeId);
  assert((Type.kind == SPVTypeKind::Int || Type.kind == SPVTypeKind::Float) &&
         "an atomic operation on something else than a number");

  if (!IsStore)
    assert(isSameInMemory(R.typeId, PointeeId) && "an atomic operation gives what was in memory");
  // The new value, and the one that it is compared with, stand behind the pointer and constants.
  for (uint32_t Id : operands.drop_front(Row->Code == EOpAtomicCompSwap ? 4 : 3))
    assert(isSameInMemory(getTypeIdOf(Id), PointeeId) &&
           "an atomic operation with another type than memory has");

  const int Width = Type.data1 == 64 ? E_WIDTH_DOUBLE : E_WIDTH_SINGLE;
  if (Width == E_WIDTH_DOUBLE && getTypeOf(PointerId).data1 == StorageClassWorkgroup &&
      !zgpu::getTargetFeatureFlag(zgpu::ChipFlag::SupportRowanAtomic64))
    return reportLimit("the GPU has no 64-bit atomic operations in shared memory");
  Operand *Data, *Compare = nullptr;
  if (Row->Code == EOpAtomicCompSwap) {
    // The semantics for the case that nothing is exchanged stand between.
    Data = getIdOperand(operands[4]);
    Compare = getIdOperand(operands[5]);
  } else if (Row->Data == AtomicRow::Adds) {
    Constant *Addend =
        ConstantInt::getSigned(Width ? mCGHelper.mInt64Ty : mCGHelper.mInt32Ty, Row->Addend);
    Data = mCGHelper.createOperandWithWidth(LLVMOperand(Addend), Width, true, false);
  } else {
    Data = getIdOperand(operands[3]);
  }
  // Memory has the declared width, whatever the value was computed in.
  if (Data->getWidth() != Width)
    Data = convertOperandWidth(mCGHelper, Data, Width);
  if (Compare && Compare->getWidth() != Width)
    Compare = convertOperandWidth(mCGHelper, Compare, Width);
  if (Row->Data == AtomicRow::TakesNegated) // in 16 bits, -1 would become 65535
    Data = generateNegate(mCGHelper, Data);
  if (Row->IsSigned || Row->IsUnsigned) { // the sign of the instruction counts
    Data = mCGHelper.cloneOperand(Data);
    Data->set(OperandFlag::Int, Row->IsSigned);
    Data->set(OperandFlag::Uint, Row->IsUnsigned);
  }
  if (!IsStore)
    applyFloatControls(R.id, R.typeId);

  const uint32_t Word = convertMemorySemantics(Semantics, Scope, !IsStore, !IsLoad);
  AtomicOperation Operation{Row->Code, Data, Compare, Row->IsUnsigned, Row->IsSigned, Word};
  Operand *Result;
  auto Texel = mImageTexelPointers.find(PointerId);
  if (Texel != mImageTexelPointers.end()) {
    auto [ImageId, CoordinateId, SampleId] = Texel->second;
    Operation.Operator = Row->ImageCode;
    Result = generateImageAtomic(mCGHelper, getIdOperand(ImageId), getPlaceOperand(CoordinateId),
                                 getPlaceOperand(SampleId), Operation);
  } else {
    Operand *Address = getIdOperand(PointerId);
    Value *Pointer = getPointerValue(PointerId);
    if (Pointer != Address->getAddress())
      Address = createPointerOperand(Pointer, PointeeId, 0, Address->getSymbol());
    const SPVTypeRecord &PointerType = getTypeOf(PointerId);
    noteAccess(PointerId, !IsStore, !IsLoad);
    if (isVkPointerType(mCGHelper, Pointer->getType()))
      Result = generateVkPointerAtomic(mCGHelper, Address, Operation,
                                       getLLVMTypeForTypeId(mCGHelper, PointeeId, false));
    else if (PointerType.kind == SPVTypeKind::PhysicalPointer ||
             PointerType.data1 == StorageClassWorkgroup ||
             PointerType.data1 == StorageClassTaskPayloadWorkgroupEXT)
      Result = generateAtomicRMW(mCGHelper, Address, Operation);
    else
      Result = generateBufferAtomic(mCGHelper, Address, Operation);
  }

  if (!IsLoad && Semantics & OrdersWrites) {
    auto *inst = dyn_cast_or_null<Instruction>(Result->getLLVMOperand()->mValues[0]);
    assert(inst && "inst is Null");
    inst->setMetadata(
        "check.sync.for.global.fence",
        MDNode::get(getModule()->getContext(), ConstantAsMetadata::get(mCGHelper.mConstI32Zero)));
  }
  if (IsStore)
    return true;
  if (Type.kind == SPVTypeKind::Float)
    return setValue(R.id, generateBitcastOperation(mCGHelper, Result, EOpIntBitsToFloat));
  Result->set(OperandFlag::Int, Type.data2);
  Result->set(OperandFlag::Uint, !Type.data2);
  return setValue(R.id, narrowFor(R, Result));
}

//===----------------------------------------------------------------------===//
// Barriers
//===----------------------------------------------------------------------===//

bool SPVCodegen::visitBarrierInst(SPVWords operands, uint32_t opcode) {
  if (opcode == OpMemoryBarrier) {
    emitMemoryBarrier(getConstantValue(operands[0]), getConstantValue(operands[1]));
    return true;
  }
  if (opcode != OpControlBarrier)
    return reportUnsupportedInstruction(opcode);
  const uint32_t ExecutionScope = getConstantValue(operands[0]);
  if (const uint32_t Semantics = getConstantValue(operands[2]))
    emitMemoryBarrier(getConstantValue(operands[1]), Semantics);
  // A subgroup runs in step. Elsewhere the builder's barrier costs nothing.
  const bool HasWorkgroups = mExecutionModel == ModelGLCompute || mExecutionModel == ModelTaskEXT ||
                             mExecutionModel == ModelMeshEXT;
  if (ExecutionScope < Subgroup || !HasWorkgroups)
    generateBarrier(mCGHelper, EOpBarrier);
  return true;
}

void SPVCodegen::emitMemoryBarrier(uint32_t scope, uint32_t semantics) {
  const uint32_t Word = convertMemorySemantics(semantics, scope, false, false);
  const bool Orders = semantics & OrdersWrites;
  if (scope == Device && semantics & CrossWorkgroupMemory) {
    generateBarrier(mCGHelper, EOpMemoryBarrier, Word, Orders, true);
  } else if (scope == Subgroup && semantics & WorkgroupMemory) {
    mCGHelper.callIntrinsic(zgpu::Intrinsic::zgpu_sub_group_barrier, {},
                            {mCGHelper.mConstI32One, ConstantInt::get(mCGHelper.mInt32Ty, 5)});
    mCGHelper.invalidateValueCaches();
  } else {
    const bool NeedsSync =
        scope != CrossDevice &&
        (semantics & (CrossWorkgroupMemory | ImageMemory) || (Orders && semantics & UniformMemory));
    generateBarrier(mCGHelper, EOpMemoryBarrier, Word, NeedsSync, false);
  }
}

//===----------------------------------------------------------------------===//
// Vertices of a geometry shader
//===----------------------------------------------------------------------===//

bool SPVCodegen::visitPrimitiveInst(SPVWords operands, uint32_t opcode) {
  assert(mExecutionModel == ModelGeometry && "only geometry shaders emit vertices");
  const bool HasStream = opcode == OpEmitStreamVertex || opcode == OpEndStreamPrimitive;
  const uint64_t Stream = HasStream ? getConstantValue(operands[0]) : 0;
  assert(Stream < GeometryRecord::NumStreams && "a vertex stream that isn't there");
  if (opcode == OpEmitVertex || opcode == OpEmitStreamVertex)
    generateEmitVertex(mCGHelper, Stream);
  else
    generateEndPrimitive(mCGHelper, Stream);
  noteCurrentBlock();
  return true;
}

} // namespace zcc
