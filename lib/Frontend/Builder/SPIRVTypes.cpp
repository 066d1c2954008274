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

#include "Frontend/Builder/SPIRVTypes.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

/// Storage classes as SPIR-V numbers them.
enum : uint32_t { Uniform = 2, Workgroup = 4, StorageBuffer = 12, PhysicalStorageBuffer = 5349 };

// A null record counts as no pointer, so callers may pass on what a lookup returned. For both
// kinds data1 holds the storage class and data2 the id of the pointee.
static bool isPointer(const SPVTypeRecord *Record) {
  return Record &&
         (Record->kind == SPVTypeKind::Pointer || Record->kind == SPVTypeKind::PhysicalPointer);
}

// The kind is tested before data1 is read as a storage class. In other records data1 means
// something else: a vector whose component type has id 12 would otherwise pass for a pointer into
// a storage buffer.
bool isBufferPointerType(const SPVTypeRecord *Record) {
  return isPointer(Record) && (Record->data1 == Uniform || Record->data1 == StorageBuffer);
}
// Outside Vulkan shaders this says no, and such a pointer is then treated like an ordinary one.
bool isWorkgroupPointerType(const CodeGenHelper &Builder, const SPVTypeRecord *Record) {
  return Builder.isVulkanShader() && isPointer(Record) && Record->data1 == Workgroup;
}
// Both kind and storage class must match. A physical pointer with class StorageBuffer is a buffer
// pointer instead and gets the $VkPointer form.
static bool isPhysicalStorageBufferPointer(const SPVTypeRecord *Record) {
  return Record && Record->kind == SPVTypeKind::PhysicalPointer &&
         Record->data1 == PhysicalStorageBuffer;
}
bool isBufferPointerTypeId(const CodeGenHelper &Builder, uint32_t Id) {
  return isBufferPointerType(Builder.mTypeManager->getTypeRecord(Id));
}
bool isWorkgroupPointerTypeId(const CodeGenHelper &Builder, uint32_t Id) {
  return isWorkgroupPointerType(Builder, Builder.mTypeManager->getTypeRecord(Id));
}

//===----------------------------------------------------------------------===//
// Types
//===----------------------------------------------------------------------===//

Type *getLLVMTypeForTypeId(CodeGenHelper &Builder, uint32_t Id, bool Relaxed) {
  // The cache is keyed by id and Relaxed together, because one SPIR-V type can have two IR types:
  // an int of 32 bits is i32 under false and i16 under true.
  if (Type *Known = Builder.mTypeManager->getCachedLLVMType(Id, Relaxed))
    return Known;
  const SPVTypeRecord *Record = Builder.mTypeManager->getTypeRecord(Id);
  assert(Record && "a type without a record");
  // Pointers other than physical ones get address space 0 here, even those into buffers or shared
  // memory. Whoever needs $VkPointer or address space 3 must ask getStoredType or test the
  // pointer's class first, as getLLVMFunctionType does.
  Type *Ty = isPhysicalStorageBufferPointer(Record)
                 ? getPhysicalStorageBufferPointerType(Builder, Id, Record)
             : isPointer(Record) ? getPointerTypeForTypeRecord(Builder, Record, Relaxed)
                                 : getLLVMTypeForTypeRecord(Builder, Record, Relaxed);
  // A kind that getLLVMTypeForTypeRecord answers with null stops here, before the null could reach
  // the cache.
  assert(Ty && "retType is NULL!");
  // A physical pointer has already entered itself under false. This adds the entry for the Relaxed
  // that was asked for.
  Builder.mTypeManager->cacheLLVMType(Id, Ty, Relaxed);
  return Ty;
}

// Shared memory keeps the full width of its pointee whatever Relaxed says, so that holders of such
// a pointer agree on the layout.
Type *getStoredType(CodeGenHelper &Builder, uint32_t Id, bool Relaxed) {
  if (isBufferPointerTypeId(Builder, Id))
    return getVkPointerType(Builder);
  return isWorkgroupPointerTypeId(Builder, Id)
             ? getWorkgroupPointerTypeForTypeId(Builder, Id, false)
             : getLLVMTypeForTypeId(Builder, Id, Relaxed);
}

// Builds the type from the record without caching it; the parts go through getLLVMTypeForTypeId,
// which does cache. What data1 means depends on the kind: the width of an integer, but the id of
// the element type for vectors, matrices and arrays, where data2 is the count.
Type *getLLVMTypeForTypeRecord(CodeGenHelper &Builder, const SPVTypeRecord *Record, bool Relaxed) {
  // Kept as a lambda so that data1 is looked up as a type id only in the cases where it is one.
  // For an integer it would be a width such as 32.
  auto GetElement = [&](bool ElementRelaxed) {
    Type *Element = getLLVMTypeForTypeId(Builder, Record->data1, ElementRelaxed);
    assert(Element && "subType is NULL");
    return Element;
  };
  // A type flagged as 16 bits wide is narrow even when the caller does not relax it.
  bool Is16Bit = Relaxed || Record->typeFlags & TypeFlag::Bits16;
  switch (Record->kind) {
  case SPVTypeKind::Void:
    return Builder.mVoidTy;
  case SPVTypeKind::Bool:
    // Truth values take a whole i32 and ignore Relaxed, so a vector of three is <3 x i32>.
    return Builder.mInt32Ty;
  case SPVTypeKind::Int:
    // Widths 8 and 64 are settled before Is16Bit is looked at, so relaxing narrows neither. What
    // remains is 16 bits if flagged, relaxed or declared so, and 32 otherwise.
    if (Record->data1 == 8)
      return Builder.mInt8Ty;
    if (Record->data1 == 64) // also where everything else gets medium precision
      return Builder.mInt64Ty;
    return Is16Bit || Record->data1 == 16 ? Builder.mInt16Ty : Builder.mInt32Ty;
  case SPVTypeKind::Float:
    return Is16Bit ? Builder.mFloat16Ty : Builder.mFloat32Ty;
  case SPVTypeKind::Vector:
    return FixedVectorType::get(GetElement(Relaxed), Record->data2);
  case SPVTypeKind::Matrix:
    // A matrix is an array of its columns: four columns of three floats give [4 x <3 x float>].
    return ArrayType::get(GetElement(Relaxed), Record->data2);
  case SPVTypeKind::Image: {
    ImageInfo Info;
    Builder.mTypeManager->getImageInfo(Record, Info);
    constexpr uint32_t SubpassData = 6;
    // Images read through a sampler, and subpass inputs, are handles. The others are typed by
    // their texel below.
    if (Info.sampled == 1 || Info.dim == SubpassData)
      return Builder.mSamplerHandleTy;
    // For an image data1 is the id of the texel type, and that record's data1 is its width. A
    // missing record gives i32.
    const SPVTypeRecord *Texel = Builder.mTypeManager->getTypeRecord(Record->data1);
    return Texel && Texel->data1 == 64 ? Builder.mInt64Ty : Builder.mInt32Ty;
  }
  case SPVTypeKind::Sampler:
  case SPVTypeKind::SampledImage:
    return Builder.mSamplerHandleTy;
  case SPVTypeKind::Array: {
    // A structure lies in memory as the shader says.
    const SPVTypeRecord *Element = Builder.mTypeManager->getTypeRecord(Record->data1);
    bool KeepsWidth = Element && (Element->kind == SPVTypeKind::Struct ||
                                  isPhysicalStorageBufferPointer(Element));
    // Relaxed is dropped where the element itself is a structure or a physical pointer. In an
    // array of arrays of structures the outer call passes it on and the inner one drops it.
    return ArrayType::get(getStoredType(Builder, Record->data1, Relaxed && !KeepsWidth),
                          Record->data2);
  }
  case SPVTypeKind::Struct: {
    SmallVector<Type *, 8> Members;
    for (const SPVStructMember &Member : Record->members)
      Members.push_back(getStoredType(Builder, Member.typeId, Relaxed));
    // This is a literal structure, which LLVM identifies by its members: two SPIR-V structures
    // with equal members share one IR type.
    return StructType::get(Builder.getContext(), Members);
  }
  case SPVTypeKind::Pointer:
  case SPVTypeKind::PhysicalPointer: {
    // Reached by callers that hand in a pointer's record directly, as getLLVMTypeForTypeId sends
    // pointers elsewhere.
    if (isBufferPointerType(Record))
      return getVkPointerType(Builder);
    unsigned Space = isWorkgroupPointerType(Builder, Record) ? zgpu::AddressSpace::Local
                                                             : zgpu::AddressSpace::Private;
    return getLLVMTypeForTypeId(Builder, Record->data2, Relaxed)->getPointerTo(Space);
  }
  case SPVTypeKind::AccelerationStructure:
    return Builder.mAccelStructTy;
  case SPVTypeKind::RayQuery:
    return Builder.mRayQueryTy;
  case SPVTypeKind::CooperativeMatrix:
    return getCoopMatVectorType(Builder, GetElement(Relaxed));
  default:
    return nullptr;
  }
}

// Looks for the name in the context before creating the type, since a context can already hold it
// from an earlier builder. Creating it twice would give a second, renamed type, and comparisons
// such as the one in isVkPointerType would fail.
StructType *getVkPointerType(CodeGenHelper &Builder) {
  static constexpr const char *Name = "$VkPointer";
  if (!Builder.mVkPointerTy)
    Builder.mVkPointerTy = StructType::getTypeByName(Builder.getContext(), Name);
  if (!Builder.mVkPointerTy)
    // Offset in words, binding and set, offset in the table of descriptors, offset in bytes, base
    // address, stride between descriptors.
    Builder.mVkPointerTy =
        StructType::create(Builder.getContext(),
                           {Builder.mInt32Ty, Builder.mInt32Ty, Builder.mInt32Ty, Builder.mInt32Ty,
                            Builder.mInt32Ty->getPointerTo(), Builder.mInt32Ty},
                           Name);
  return Builder.mVkPointerTy;
}

PointerType *getPointerTypeForTypeRecord(CodeGenHelper &Builder, const SPVTypeRecord *Record,
                                         bool Relaxed) {
  return getLLVMTypeForTypeId(Builder, Record->data2, Relaxed)->getPointerTo();
}

// Id must be that of a pointer type: its record is used unchecked, and data2 is read as the
// pointee.
PointerType *getWorkgroupPointerTypeForTypeId(CodeGenHelper &Builder, uint32_t Id, bool Relaxed) {
  const SPVTypeRecord *Record = Builder.mTypeManager->getTypeRecord(Id);
  return getLLVMTypeForTypeId(Builder, Record->data2, Relaxed)
      ->getPointerTo(zgpu::AddressSpace::Local);
}

// Keeps the pointee at full width and copes with structures that point to themselves. For a node
// of a uint and a pointer to the same node, the second member finds the pointer in the cache, and
// the result is %T = { i32, %T addrspace(1)* }.
PointerType *getPhysicalStorageBufferPointerType(CodeGenHelper &Builder, uint32_t Id,
                                                 const SPVTypeRecord *Record) {
  uint32_t PointeeId = Record->data2;
  const SPVTypeRecord *Pointee = Builder.mTypeManager->getTypeRecord(PointeeId);
  // Must run before the members are built: their lookup with Relaxed false is what finds this
  // entry and ends the recursion.
  auto Remember = [&](Type *Ty) {
    PointerType *Pointer = Ty->getPointerTo(zgpu::AddressSpace::Global);
    Builder.mTypeManager->cacheLLVMType(Id, Pointer, false);
    return Pointer;
  };
  if (!Pointee || Pointee->kind != SPVTypeKind::Struct)
    return Remember(getLLVMTypeForTypeId(Builder, PointeeId, false));
  // The structure may have been built already, on its own or through another pointer type. Taking
  // that one keeps both pointers on the same type.
  if (Type *Known = Builder.mTypeManager->getCachedLLVMType(PointeeId, false))
    return Remember(Known);

  // A member may point back to the structure, so the pointer exists before the body.
  StructType *Struct = StructType::create(Builder.getContext());
  PointerType *Pointer = Remember(Struct);
  // The structure is cached too, for members that reach it through a pointer type with a different
  // id.
  Builder.mTypeManager->cacheLLVMType(PointeeId, Struct, false);
  SmallVector<Type *, 8> Members;
  for (const SPVStructMember &Member : Pointee->members)
    Members.push_back(getLLVMTypeForTypeId(Builder, Member.typeId, false));
  // Until now the structure was opaque. Pointers to it are allowed in that state, but its size
  // cannot be asked for.
  Struct->setBody(Members);
  return Pointer;
}

Type *getCoopMatVectorType(const CodeGenHelper &Builder, Type *ComponentTy) {
  const int Length = zgpu::getTargetFeatures().getValue(zgpu::ChipValue::ZV_COOPMAT_LENGTH);
  assert(Length > 0 && "the chip has no cooperative matrices");
  // Bytes are computed in 16 bits.
  return FixedVectorType::get(ComponentTy->isIntegerTy(8) ? Builder.mInt16Ty : ComponentTy, Length);
}

//===----------------------------------------------------------------------===//
// Functions
//===----------------------------------------------------------------------===//

/// Textures, images and arrays of them.
static bool isResource(const TypeManager &Types, const SPVTypeRecord *Type) {
  // Strips nested arrays one level at a time, so an array of arrays of images counts as well. Type
  // must not be null.
  while (Type->kind == SPVTypeKind::Array)
    Type = Types.getTypeRecord(Type->data1);
  return Types.isSamplerType(Type) || Type->kind == SPVTypeKind::Image;
}

// The IR parameters need not line up with the SPIR-V operands: a result in memory adds one in
// front, and a texture adds one before its own. A function from float to a 2x2 matrix becomes void
// ([2 x <2 x float>]*, float).
FunctionType *getLLVMFunctionType(CodeGenHelper &Builder, const SPVTypeRecord *Record, bool Relaxed,
                                  ArrayRef<bool> ParameterRelaxed) {
  const SPVTypeRecord *Returned = Builder.mTypeManager->getTypeRecord(Record->data1);
  Type *ResultTy = isBufferPointerType(Returned) ? getVkPointerType(Builder)
                   : isWorkgroupPointerType(Builder, Returned)
                       ? getWorkgroupPointerTypeForTypeId(Builder, Record->data1, false)
                       : getLLVMTypeForTypeId(Builder, Record->data1,
                                              Relaxed && Returned->kind != SPVTypeKind::Void);
  SmallVector<Type *, 8> Parameters;
  // Structures and arrays are aggregates, so matrices and $VkPointer are returned through a
  // pointer in front. Vectors are not and stay direct results.
  if (ResultTy->isAggregateType()) {
    Parameters.push_back(ResultTy->getPointerTo());
    ResultTy = Builder.mVoidTy;
  }

  for (unsigned I = 0; I < Record->operands.size(); ++I) {
    uint32_t Id = Record->operands[I];
    const SPVTypeRecord *Parameter = Builder.mTypeManager->getTypeRecord(Id);
    // The list may be shorter than the parameters; those beyond its end count as not relaxed
    // unless medium precision is forced.
    bool IsRelaxed = Builder.getCompileData().ForceMediumpPrecision ||
                     (I < ParameterRelaxed.size() && ParameterRelaxed[I]);
    const SPVTypeRecord *Pointee =
        isPointer(Parameter) ? Builder.mTypeManager->getTypeRecord(Parameter->data2) : Parameter;
    // A texture comes with its sampler in front.
    if (Builder.mTypeManager->isSamplerType(Pointee) ||
        Builder.mTypeManager->isSamplerArray(Pointee))
      Parameters.push_back(
          getLLVMTypeForTypeId(Builder, isPointer(Parameter) ? Parameter->data2 : Id, false)
              ->getPointerTo());

    // The first three forms ignore IsRelaxed, and buffer pointers and resources go by address.
    // Plain values and other pointers follow the parameter's precision.
    if (isBufferPointerType(Parameter))
      Parameters.push_back(getVkPointerType(Builder)->getPointerTo());
    else if (isWorkgroupPointerType(Builder, Parameter))
      Parameters.push_back(
          getWorkgroupPointerTypeForTypeId(Builder, Id, false)); // memory that others see
    else if (isResource(*Builder.mTypeManager, Parameter))
      Parameters.push_back(getLLVMTypeForTypeId(Builder, Id, false)->getPointerTo());
    else
      Parameters.push_back(getLLVMTypeForTypeId(Builder, Id, IsRelaxed));
  }
  return FunctionType::get(ResultTy, Parameters, false);
}

} // namespace zcc
