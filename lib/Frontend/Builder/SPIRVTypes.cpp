//===- SPIRVTypes.cpp - IR types of SPIR-V types -----------------------------===//
//
// Most types have one obvious form. Pointers have four:
//
//   into uniform and storage blocks   $VkPointer, a record that says which buffer and where
//   into shared memory                address space 3
//   with a physical address           address space 1
//   everything else                   address space 0
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

/// Storage classes as SPIR-V numbers them.
enum : uint32_t { Uniform = 2, Workgroup = 4, StorageBuffer = 12, PhysicalStorageBuffer = 5349 };

static bool isPointer(const SPVTypeRecord *Record) {
  return Record &&
         (Record->kind == SPVTypeKind::Pointer || Record->kind == SPVTypeKind::PhysicalPointer);
}

bool CodeGenHelper::isBufferPointerType(const SPVTypeRecord *Record) const {
  return isPointer(Record) && (Record->data1 == Uniform || Record->data1 == StorageBuffer);
}
bool CodeGenHelper::isWorkgroupPointerType(const SPVTypeRecord *Record) const {
  return IsVulkan && isPointer(Record) && Record->data1 == Workgroup;
}
bool CodeGenHelper::isPhysicalStorageBufferPointer(const SPVTypeRecord *Record) const {
  return Record && Record->kind == SPVTypeKind::PhysicalPointer &&
         Record->data1 == PhysicalStorageBuffer;
}
bool CodeGenHelper::isBufferPointerTypeId(uint32_t Id) const {
  return isBufferPointerType(mTypeManager->getTypeRecord(Id));
}
bool CodeGenHelper::isWorkgroupPointerTypeId(uint32_t Id) const {
  return isWorkgroupPointerType(mTypeManager->getTypeRecord(Id));
}

//===----------------------------------------------------------------------===//
// Types
//===----------------------------------------------------------------------===//

Type *CodeGenHelper::getLLVMTypeForTypeId(uint32_t Id, bool Relaxed) {
  if (Type *Known = mTypeManager->getCachedLLVMType(Id, Relaxed))
    return Known;
  const SPVTypeRecord *Record = mTypeManager->getTypeRecord(Id);
  assert(Record && "a type without a record");
  Type *Ty = isPhysicalStorageBufferPointer(Record)
                 ? getPhysicalStorageBufferPointerType(Id, Record)
             : isPointer(Record) ? getPointerTypeForTypeRecord(Record, Relaxed)
                                 : getLLVMTypeForTypeRecord(Record, Relaxed);
  assert(Ty && "retType is NULL!");
  mTypeManager->cacheLLVMType(Id, Ty, Relaxed);
  return Ty;
}

Type *CodeGenHelper::getStoredType(uint32_t Id, bool Relaxed) {
  if (isBufferPointerTypeId(Id))
    return getVkPointerType();
  return isWorkgroupPointerTypeId(Id) ? getWorkgroupPointerTypeForTypeId(Id, false)
                                      : getLLVMTypeForTypeId(Id, Relaxed);
}

Type *CodeGenHelper::getLLVMTypeForTypeRecord(const SPVTypeRecord *Record, bool Relaxed) {
  auto GetElement = [&](bool ElementRelaxed) {
    Type *Element = getLLVMTypeForTypeId(Record->data1, ElementRelaxed);
    assert(Element && "subType is NULL");
    return Element;
  };
  bool Is16Bit = Relaxed || Record->typeFlags & TypeFlag::Bits16;
  switch (Record->kind) {
  case SPVTypeKind::Void:
    return mVoidTy;
  case SPVTypeKind::Bool:
    return mInt32Ty;
  case SPVTypeKind::Int:
    if (Record->data1 == 8)
      return mInt8Ty;
    if (Record->data1 == 64) // also where everything else gets medium precision
      return mInt64Ty;
    return Is16Bit || Record->data1 == 16 ? mInt16Ty : mInt32Ty;
  case SPVTypeKind::Float:
    return Is16Bit ? mFloat16Ty : mFloat32Ty;
  case SPVTypeKind::Vector:
    return FixedVectorType::get(GetElement(Relaxed), Record->data2);
  case SPVTypeKind::Matrix:
    return ArrayType::get(GetElement(Relaxed), Record->data2);
  case SPVTypeKind::Image: {
    ImageInfo Info;
    mTypeManager->getImageInfo(Record, Info);
    constexpr uint32_t SubpassData = 6;
    if (Info.sampled == 1 || Info.dim == SubpassData)
      return mSamplerHandleTy;
    const SPVTypeRecord *Texel = mTypeManager->getTypeRecord(Record->data1);
    return Texel && Texel->data1 == 64 ? mInt64Ty : mInt32Ty;
  }
  case SPVTypeKind::Sampler:
  case SPVTypeKind::SampledImage:
    return mSamplerHandleTy;
  case SPVTypeKind::Array: {
    // A structure lies in memory as the shader says.
    const SPVTypeRecord *Element = mTypeManager->getTypeRecord(Record->data1);
    bool KeepsWidth = Element && (Element->kind == SPVTypeKind::Struct ||
                                  isPhysicalStorageBufferPointer(Element));
    return ArrayType::get(getStoredType(Record->data1, Relaxed && !KeepsWidth), Record->data2);
  }
  case SPVTypeKind::Struct: {
    SmallVector<Type *, 8> Members;
    for (const SPVStructMember &Member : Record->members)
      Members.push_back(getStoredType(Member.typeId, Relaxed));
    return StructType::get(getContext(), Members);
  }
  case SPVTypeKind::Pointer:
  case SPVTypeKind::PhysicalPointer: {
    if (isBufferPointerType(Record))
      return getVkPointerType();
    unsigned Space =
        isWorkgroupPointerType(Record) ? zgpu::AddressSpace::Local : zgpu::AddressSpace::Private;
    return getLLVMTypeForTypeId(Record->data2, Relaxed)->getPointerTo(Space);
  }
  case SPVTypeKind::AccelerationStructure:
    return mAccelStructTy;
  case SPVTypeKind::RayQuery:
    return mRayQueryTy;
  case SPVTypeKind::CooperativeMatrix:
    return getCoopMatVectorType(GetElement(Relaxed));
  default:
    return nullptr;
  }
}

StructType *CodeGenHelper::getVkPointerType() {
  static constexpr const char *Name = "$VkPointer";
  if (!mVkPointerTy)
    mVkPointerTy = StructType::getTypeByName(getContext(), Name);
  if (!mVkPointerTy)
    // Offset in words, binding and set, offset in the table of descriptors, offset in bytes, base
    // address, stride between descriptors.
    mVkPointerTy = StructType::create(
        getContext(), {mInt32Ty, mInt32Ty, mInt32Ty, mInt32Ty, mInt32Ty->getPointerTo(), mInt32Ty},
        Name);
  return mVkPointerTy;
}

PointerType *CodeGenHelper::getPointerTypeForTypeRecord(const SPVTypeRecord *Record, bool Relaxed) {
  return getLLVMTypeForTypeId(Record->data2, Relaxed)->getPointerTo();
}

PointerType *CodeGenHelper::getWorkgroupPointerTypeForTypeId(uint32_t Id, bool Relaxed) {
  const SPVTypeRecord *Record = mTypeManager->getTypeRecord(Id);
  return getLLVMTypeForTypeId(Record->data2, Relaxed)->getPointerTo(zgpu::AddressSpace::Local);
}

PointerType *CodeGenHelper::getPhysicalStorageBufferPointerType(uint32_t Id,
                                                                const SPVTypeRecord *Record) {
  uint32_t PointeeId = Record->data2;
  const SPVTypeRecord *Pointee = mTypeManager->getTypeRecord(PointeeId);
  auto Remember = [&](Type *Ty) {
    PointerType *Pointer = Ty->getPointerTo(zgpu::AddressSpace::Global);
    mTypeManager->cacheLLVMType(Id, Pointer, false);
    return Pointer;
  };
  if (!Pointee || Pointee->kind != SPVTypeKind::Struct)
    return Remember(getLLVMTypeForTypeId(PointeeId, false));
  if (Type *Known = mTypeManager->getCachedLLVMType(PointeeId, false))
    return Remember(Known);

  // A member may point back to the structure, so the pointer exists before the body.
  StructType *Struct = StructType::create(getContext());
  PointerType *Pointer = Remember(Struct);
  mTypeManager->cacheLLVMType(PointeeId, Struct, false);
  SmallVector<Type *, 8> Members;
  for (const SPVStructMember &Member : Pointee->members)
    Members.push_back(getLLVMTypeForTypeId(Member.typeId, false));
  Struct->setBody(Members);
  return Pointer;
}

Type *CodeGenHelper::getCoopMatVectorType(Type *ComponentTy) const {
  const int Length = zgpu::getTargetFeatures().getValue(zgpu::ChipValue::ZV_COOPMAT_LENGTH);
  assert(Length > 0 && "the chip has no cooperative matrices");
  // Bytes are computed in 16 bits.
  return FixedVectorType::get(ComponentTy->isIntegerTy(8) ? mInt16Ty : ComponentTy, Length);
}

//===----------------------------------------------------------------------===//
// Functions
//===----------------------------------------------------------------------===//

FunctionType *CodeGenHelper::getLLVMFunctionType(const SPVTypeRecord *Record, bool Relaxed,
                                                 ArrayRef<bool> ParameterRelaxed) {
  const SPVTypeRecord *Returned = mTypeManager->getTypeRecord(Record->data1);
  Type *ResultTy =
      isBufferPointerType(Returned) ? getVkPointerType()
      : isWorkgroupPointerType(Returned)
          ? getWorkgroupPointerTypeForTypeId(Record->data1, false)
          : getLLVMTypeForTypeId(Record->data1, Relaxed && Returned->kind != SPVTypeKind::Void);
  SmallVector<Type *, 8> Parameters;
  if (ResultTy->isAggregateType()) {
    Parameters.push_back(ResultTy->getPointerTo());
    ResultTy = mVoidTy;
  }

  for (unsigned I = 0; I < Record->operands.size(); ++I) {
    uint32_t Id = Record->operands[I];
    const SPVTypeRecord *Parameter = mTypeManager->getTypeRecord(Id);
    bool IsRelaxed =
        Data.ForceMediumpPrecision || (I < ParameterRelaxed.size() && ParameterRelaxed[I]);
    const SPVTypeRecord *Pointee =
        isPointer(Parameter) ? mTypeManager->getTypeRecord(Parameter->data2) : Parameter;
    // A texture comes with its sampler in front.
    if (mTypeManager->isSamplerType(Pointee) || mTypeManager->isSamplerArray(Pointee))
      Parameters.push_back(getLLVMTypeForTypeId(isPointer(Parameter) ? Parameter->data2 : Id, false)
                               ->getPointerTo());

    if (isBufferPointerType(Parameter))
      Parameters.push_back(getVkPointerType()->getPointerTo());
    else if (isWorkgroupPointerType(Parameter))
      Parameters.push_back(getWorkgroupPointerTypeForTypeId(Id, false)); // memory that others see
    else if (mTypeManager->isSamplerType(Parameter) || Parameter->kind == SPVTypeKind::Image)
      Parameters.push_back(getLLVMTypeForTypeId(Id, false)->getPointerTo());
    else
      Parameters.push_back(getLLVMTypeForTypeId(Id, IsRelaxed));
  }
  return FunctionType::get(ResultTy, Parameters, false);
}

} // namespace zcc
