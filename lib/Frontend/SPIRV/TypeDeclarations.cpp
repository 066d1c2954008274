//===- TypeDeclarations.cpp - Types of a module, their layout and IR types -===//
//
// Each type instruction gives a record in the type manager and an IR type. A type is
// declared before it is used, with one exception: a pointer to physical memory may be
// announced and follow later, so that a list node can point to the next. Structures and
// arrays that hold such a pointer wait for it. So only these pointers close a circle,
// and all other walks through types have an end.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/InstructionBudget.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/MetaInfo.h"
#include "Frontend/Builder/RayQueries.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using zgpu::refuseLargeShader;
namespace Most = zgpu::Most;

namespace zcc {

// An announced pointer has no record yet, but this size is already known, so structures and arrays
// that hold one can be laid out before it is declared.
static constexpr uint32_t PhysicalPointerSize = 8;

// Functions such as getMemorySize and has64BitMembers call themselves once per level of a type, so
// this limit also bounds their recursion. A depth of exactly MaxTypeDepth still passes.
static void limitDepth(uint32_t Depth) {
  if (Depth > MaxTypeDepth)
    refuseLargeShader("more than " + Twine(MaxTypeDepth) + " types are nested");
}
// Takes 64 bits so that callers can pass a full product and have it compared before it is
// narrowed. 65536 elements of 65536 bytes would be 0 in 32 bits and slip through.
static uint32_t limitSize(uint64_t Bytes, const char *What) {
  if (Bytes > Most::TypeBytes)
    refuseLargeShader(Twine(What) + " has more than " + Twine(Most::TypeBytes) + " bytes");
  return Bytes;
}

//===----------------------------------------------------------------------===//
// Single types
//===----------------------------------------------------------------------===//

static void declareVectorType(SPVTypeRecord &Record, const SPVTypeRecord &Component,
                              SPVWords Words) {
  // The comparison relies on the order of SPVTypeKind: whatever stands between Bool and Float
  // counts as a scalar.
  assert(Component.kind >= SPVTypeKind::Bool && Component.kind <= SPVTypeKind::Float &&
         "the components of a vector are no scalars");
  assert(Words[1] >= 2 && Words[1] <= 4 && "a vector has 2 to 4 components");
  Record.kind = SPVTypeKind::Vector;
  // Width and signedness pass from the component to the vector, so a vector of halves also carries
  // Bits16. A matrix doesn't take over these flags.
  Record.typeFlags = Component.typeFlags | TypeFlag::Numeric;
  Record.size = Component.size * Words[1];
  // For vectors, matrices and arrays data1 is the id of the element type and data2 the count.
  // getScalarType and the size functions depend on this shared form.
  Record.data1 = Words[0];
  Record.data2 = Words[1];
}

static void declareMatrixType(SPVTypeRecord &Record, const SPVTypeRecord &Column, SPVWords Words) {
  assert(Column.kind == SPVTypeKind::Vector && "the columns of a matrix are no vectors");
  assert(Words[1] >= 2 && Words[1] <= 4 && "a matrix has 2 to 4 columns");
  Record.kind = SPVTypeKind::Matrix;
  Record.typeFlags = TypeFlag::Numeric;
  Record.size = Column.size * Words[1];
  Record.data1 = Words[0];
  Record.data2 = Words[1];
  // The row count is kept because a row-major matrix has its stride between rows. Three columns of
  // four components give data2 = 3 and data3[0] = 4.
  Record.data3[0] = Column.data2;
}

static void declareImageType(SPVTypeRecord &Record, const SPVTypeRecord &Sampled, SPVWords Words) {
  const bool Is64Bit = Sampled.typeFlags & TypeFlag::Bits64;
  Record.kind = SPVTypeKind::Image;
  Record.typeFlags = Is64Bit ? uint32_t(TypeFlag::Bits64) : 0;
  Record.size = Is64Bit ? 8 : 4;
  Record.data1 = Words[0];
  // The sampled type is in data1 and left out here, so operands[0] is the dimension, which the
  // assertion below relies on.
  Record.operands = Words.drop_front().vec();
  assert(Record.operands.size() >= 6 && "an image type needs six operands");
  assert(Record.operands[0] <= DimSubpassData && "unsupported image type!");
}

void SPVCodegen::declarePointerType(SPVTypeRecord &Record, uint32_t Id, SPVWords Words) {
  const bool IsPhysical = Words[0] == StorageClassPhysicalStorageBuffer;
  assert((mForwardPointers.count(Words[1]) || mTypeManager.getTypeRecord(Words[1])) &&
         "a pointer to a type that isn't declared");
  // The structure must have its record by now, though its IR type may still be waiting for this
  // very pointer.
  assert((!mForwardPointers.count(Id) ||
          (IsPhysical && getType(Words[1]).kind == SPVTypeKind::Struct)) &&
         "an announced pointer leads to a structure in physical memory");
  // Physical pointers get a kind of their own because they take 8 bytes in memory and because
  // their IR type releases the composites that wait for it.
  Record.kind = IsPhysical ? SPVTypeKind::PhysicalPointer : SPVTypeKind::Pointer;
  Record.data1 = Words[0];
  Record.data2 = Words[1];
}

static void declareFunctionType(SPVTypeRecord &Record, SPVWords Words) {
  Record.kind = SPVTypeKind::Function;
  Record.data1 = Words[0];
  // The count leaves out the return type: a function with two parameters comes with three words
  // and gets data2 = 2.
  Record.data2 = Words.size() - 1;
  Record.operands = Words.drop_front().vec();
}

void SPVCodegen::declareCooperativeMatrixType(SPVTypeRecord &Record, SPVWords Words) {
  const SPVTypeKind Component = getType(Words[0]).kind;
  assert((Component == SPVTypeKind::Int || Component == SPVTypeKind::Float) &&
         "a matrix is made of numbers");
  // Scope, rows, columns and use are ids of constants, not numbers. The values are read only to
  // make sure that they can be had; the record keeps the ids.
  for (uint32_t Id : Words.drop_front())
    getConstantValue(Id); // or this ends the compile
  Record.kind = SPVTypeKind::CooperativeMatrix;
  Record.data1 = Words[0];
  Record.data2 = Words[1];
  Record.data3[0] = Words[2];
  Record.data3[1] = Words[3];
  Record.data4 = Words[4];
}

//===----------------------------------------------------------------------===//
// All
//===----------------------------------------------------------------------===//

bool SPVCodegen::visitTypeDeclaration(SPVWords operands, uint32_t opcode) {
  // Only the id is noted. The record comes with the later OpTypePointer of the same id; until then
  // lookups in the type manager give null, which the code for arrays, structures and sizes has to
  // expect.
  if (opcode == OpTypeForwardPointer) {
    mForwardPointers.insert(operands[0]);
    return true;
  }

  const uint32_t Id = operands[0];
  SPVWords Words = operands.drop_front();
  assert(Id != 0 && Id < mIdBound && "the id of a type is out of bounds");
  assert(!mTypeManager.getTypeRecord(Id) && "a type is declared twice");
  assert((opcode == OpTypePointer || !mForwardPointers.count(Id)) &&
         "a type was announced as a pointer");
  // The record is registered only at the end, in finishTypeDeclaration. A declaration that returns
  // early with an error therefore leaves no half-filled record behind.
  auto Owned = std::make_unique<SPVTypeRecord>();
  SPVTypeRecord &Record = *Owned;
  uint32_t Depth = 0;
  // Arrays, structures and pointers are one level deeper than their deepest element. A structure
  // of floats has depth 1, an array of it 2, a pointer to that array 3. An announced pointer has
  // no depth yet and counts as 0, so a circle doesn't add up. The call comes before the size of
  // the type is computed, because that computation descends through the elements.
  auto Contain = [&](uint32_t Element) {
    Depth = std::max(Depth, mTypeDepths.lookup(Element) + 1);
    limitDepth(Depth);
    const SPVTypeRecord *Type = mTypeManager.getTypeRecord(Element);
    assert((!Type || (Type->kind != SPVTypeKind::Void && Type->kind != SPVTypeKind::Function)) &&
           "a type without values has no place in another one");
  };

  switch (opcode) {
  case OpTypeVoid:
    Record.kind = SPVTypeKind::Void;
    break;
  case OpTypeBool:
    Record.kind = SPVTypeKind::Bool;
    Record.typeFlags = TypeFlag::Numeric | TypeFlag::Boolean | TypeFlag::Integer;
    break;
  case OpTypeInt:
  case OpTypeFloat:
    // Must come before declareNumberType, which takes any width of a float without a check.
    if (opcode == OpTypeFloat && Words[0] != 16 && Words[0] != 32)
      return reportError("Floats of " + Twine(Words[0]) + " bits are not supported");
    declareNumberType(Record, opcode, Words);
    break;
  case OpTypeVector:
    declareVectorType(Record, getType(Words[0]), Words);
    break;
  case OpTypeMatrix:
    declareMatrixType(Record, getType(Words[0]), Words);
    break;
  case OpTypeImage:
    declareImageType(Record, getType(Words[0]), Words);
    break;
  case OpTypeSampler:
    Record.kind = SPVTypeKind::Sampler;
    break;
  case OpTypeSampledImage:
    assert(getType(Words[0]).kind == SPVTypeKind::Image && "Image type is expected");
    Record.kind = SPVTypeKind::SampledImage;
    Record.data1 = Words[0];
    break;
  case OpTypeArray:
    Contain(Words[0]);
    declareArrayType(Record, Id, Words[0], getArrayLength(Words));
    break;
  case OpTypeRuntimeArray:
    Contain(Words[0]);
    // Length 0 marks an array without a fixed length. OpTypeArray can't produce it, since
    // getArrayLength asserts a positive one.
    declareArrayType(Record, Id, Words[0], 0);
    break;
  case OpTypeStruct:
    for (uint32_t Member : Words)
      Contain(Member);
    declareStructType(Record, Id, Words);
    break;
  case OpTypeOpaque:
    Record.kind = SPVTypeKind::Opaque;
    break;
  case OpTypePointer:
    Contain(Words[1]);
    declarePointerType(Record, Id, Words);
    break;
  case OpTypeFunction:
    getType(Words[0]);
    for (uint32_t Parameter : Words.drop_front())
      assert(getType(Parameter).kind != SPVTypeKind::Void && "a parameter of no type");
    declareFunctionType(Record, Words);
    break;
  case OpTypeAccelerationStructureKHR:
  case OpTypeRayQueryKHR:
    if (!zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_HAS_LOON_FORMS))
      return reportError("This chip can't trace rays");
    Record.kind =
        opcode == OpTypeRayQueryKHR ? SPVTypeKind::RayQuery : SPVTypeKind::AccelerationStructure;
    break;
  case OpTypeCooperativeMatrixKHR:
    declareCooperativeMatrixType(Record, Words);
    break;
  default:
    return reportUnsupportedInstruction(opcode);
  }

  mTypeDepths[Id] = Depth;
  finishTypeDeclaration(Id, std::move(Owned));
  return true;
}

// The length word is the id of a constant. The limit for bytes is applied to the number of
// elements too, so that the return to 32 bits loses nothing: a length of 4294967297 would
// otherwise become 1.
uint32_t SPVCodegen::getArrayLength(SPVWords Words) {
  const uint64_t Length = getConstantValue(Words[1]);
  assert(Length > 0 && "an array has no elements");
  limitSize(Length, "an array");
  // Element is null for an announced pointer. A single query in an array doesn't switch anything
  // off, only two or more do.
  if (const SPVTypeRecord *Element = mTypeManager.getTypeRecord(Words[0]);
      Element && Element->kind == SPVTypeKind::RayQuery && Length > 1)
    disableTTURayQuery(mCGHelper);
  return Length;
}

// The order matters: the record is registered first, so that lookups by id find it, then a
// structure gets its layout, and the IR type comes last. The reference stays good after the move,
// as only the ownership changes hands.
void SPVCodegen::finishTypeDeclaration(uint32_t Id, std::unique_ptr<SPVTypeRecord> Owned) {
  SPVTypeRecord &Record = *Owned;
  mTypeManager.addTypeRecord(Id, std::move(Owned));
  // The default spreads from a float to its vectors and from these to their matrices, each time
  // through data1. The test of the kind is needed because data1 isn't an id everywhere: for an
  // integer it is the width, and 32 could match the id of some other type.
  if (mFPFastMathDefaultTypes.count(Record.data1) &&
      (Record.kind == SPVTypeKind::Vector || Record.kind == SPVTypeKind::Matrix))
    mFPFastMathDefaultTypes.insert(Id);
  if (Record.kind == SPVTypeKind::Struct)
    computeStructLayout(Id, Record);
  // A node such as { uint, pointer to node } stops here until its pointer is declared. It is
  // entered under each of its member types, even those already built or named twice;
  // resolveForwardReferences copes with both. Kinds without elements pass at once.
  if (!hasAllLLVMTypes(Record)) {
    for (const SPVStructMember &Member : Record.members)
      mPendingComposites[Member.typeId].push_back(Id);
    if (Record.kind == SPVTypeKind::Array)
      mPendingComposites[Record.data1].push_back(Id);
    return;
  }
  buildLLVMType(Id, Record);
}

void SPVCodegen::declareNumberType(SPVTypeRecord &Record, uint32_t opcode, SPVWords operands) {
  const uint32_t Width = operands[0];
  // The width is kept in bits; getComponentSize divides it by 8.
  Record.data1 = Width;
  Record.typeFlags = TypeFlag::Numeric;
  if (opcode == OpTypeFloat) {
    Record.kind = SPVTypeKind::Float;
    if (Width == 16) {
      Record.typeFlags |= TypeFlag::Bits16;
      mCGHelper.mShaderFlags |= ShaderFlag::HasHalves;
      markHalfPrecisionSymbols(mCGHelper);
    }
    return;
  }

  Record.kind = SPVTypeKind::Int;
  if (Width < 32)
    mCGHelper.mShaderFlags |= ShaderFlag::HasShortIntegers;
  Record.data2 = operands[1] != 0;
  // Integer stands for signed here: a signedness word other than 0 gives data2 = 1 and Integer, 0
  // gives Unsigned.
  Record.typeFlags |= Record.data2 ? TypeFlag::Integer : TypeFlag::Unsigned;
  switch (Width) {
  case 8:
    Record.typeFlags |= TypeFlag::Bits8;
    break;
  case 16:
    Record.typeFlags |= TypeFlag::Bits16;
    break;
  case 32:
    break;
  case 64:
    Record.typeFlags |= TypeFlag::Bits64;
    // Signed and unsigned 64-bit integers are two types and both come through here. The lookup
    // keeps the flag from being added twice, since a module's flags need unique names.
    if (Module &M = *getModule();
        capabilityFlags.int64 && !M.getModuleFlag(zgpu::ModuleName::HasI64Capability))
      M.addModuleFlag(Module::Error, zgpu::ModuleName::HasI64Capability, 1);
    break;
  default:
    assert(0 && "unsupported integer width");
  }
}

/// Length 0 is an array whose buffer tells its length.
void SPVCodegen::declareArrayType(SPVTypeRecord &Record, uint32_t id, uint32_t elementId,
                                  uint32_t length) {
  assert((mTypeManager.getTypeRecord(elementId) || mForwardPointers.count(elementId)) &&
         "the type of an element isn't declared");
  const DecorationInfo *Decoration = findDecoration(id);
  const bool HasStride = Decoration && Decoration->ArrayStride != DecorationInfo::None;
  Record.kind = SPVTypeKind::Array;
  Record.data1 = elementId;
  Record.data2 = length;
  // 0 means that no stride was declared. getElementStride reads data4 and data1, so both must be
  // set before the size is computed below.
  Record.data4 = HasStride ? Decoration->ArrayStride : 0;
  // An array without a fixed length is counted with one element. With a stride of 16, length 5
  // gives 80 bytes and length 0 gives 16.
  Record.size = limitSize(uint64_t(getElementStride(Record)) * std::max(length, 1u), "an array");
}

void SPVCodegen::declareStructType(SPVTypeRecord &Record, uint32_t id, SPVWords members) {
  Record.kind = SPVTypeKind::Struct;
  Record.data1 = members.size();
  // The reference into the map is held throughout the loop. This works because the loop reads the
  // map with lookup, which inserts nothing; an insertion could move the entries.
  uint32_t &Count = mMemberCounts[id];
  for (uint32_t I = 0; I != members.size(); ++I) {
    assert((mTypeManager.getTypeRecord(members[I]) || mForwardPointers.count(members[I])) &&
           "the type of a member isn't declared");
    SPVStructMember Member;
    Member.typeId = members[I];
    Record.members.push_back(Member);

    // Arrays are peeled off, so their length doesn't matter for the count. The walk also stops at
    // an announced pointer, which has no record.
    uint32_t ElementId = members[I];
    for (const SPVTypeRecord *Type;
         (Type = mTypeManager.getTypeRecord(ElementId)) && Type->kind == SPVTypeKind::Array;)
      ElementId = Type->data1;
    // An inner structure adds its own count, anything else adds 1. With a Light of three members,
    // { vec4, Light[8] } counts 1 + 3 = 4. Structures that hold the previous one twice double the
    // count at each level, so a plain sum could wrap to a small number.
    Count = SaturatingAdd(Count, std::max(mMemberCounts.lookup(ElementId), 1u));
  }
}

void SPVCodegen::checkMemberCount(uint32_t blockId) {
  // A type that is no structure has no entry and adds 0.
  const uint32_t Count = mMemberCounts.lookup(blockId);
  if (Count > Most::BlockMembers)
    refuseLargeShader("a block has more than " + Twine(Most::BlockMembers) + " members");
  // The sum runs over all calls, so a block that is passed twice is counted twice.
  mNumBlockMembers += Count;
  if (mNumBlockMembers > Most::UniformMembers)
    refuseLargeShader("its blocks have more than " + Twine(Most::UniformMembers) + " members");
}

//===----------------------------------------------------------------------===//
// IR types
//===----------------------------------------------------------------------===//

bool SPVCodegen::hasAllLLVMTypes(const SPVTypeRecord &Record) const {
  // The cache is the mark for "built": a type counts as present once buildLLVMType has stored its
  // form under false.
  if (Record.kind == SPVTypeKind::Array)
    return mTypeManager.getCachedLLVMType(Record.data1, false);
  return all_of(Record.members, [&](const SPVStructMember &Member) {
    return mTypeManager.getCachedLLVMType(Member.typeId, false);
  });
}

void SPVCodegen::buildLLVMType(uint32_t id, const SPVTypeRecord &Record) {
  llvm::Type *Ty = nullptr;
  switch (Record.kind) {
  case SPVTypeKind::Void:
    Ty = mCGHelper.mVoidTy;
    break;
  case SPVTypeKind::Pointer:
    // Pointers to functions' own types have none.
    if (!mTypeManager.getCachedLLVMType(Record.data2, false))
      return;
    Ty = isWorkgroupPointerType(mCGHelper, &Record)
             ? getWorkgroupPointerTypeForTypeId(mCGHelper, id, false)
             : getPointerTypeForTypeRecord(mCGHelper, &Record, false);
    break;
  case SPVTypeKind::PhysicalPointer:
    Ty = getPhysicalStorageBufferPointerType(mCGHelper, id, &Record);
    // Its memory has the declared widths, whoever asks. That also ends the circle.
    mTypeManager.cacheLLVMType(id, Ty, true);
    break;
  case SPVTypeKind::RayQuery:
    Ty = getRayQueryTy(mCGHelper);
    break;
  case SPVTypeKind::Opaque:
  case SPVTypeKind::Function:
    // These kinds get no IR type, and their names aren't passed on either.
    return;
  default:
    Ty = getLLVMTypeForTypeRecord(mCGHelper, &Record, false);
  }
  assert(Ty && "a type has no form in the module");
  mTypeManager.cacheLLVMType(id, Ty, false);
  if (const char *Name = mNames.lookup(id))
    mTypeManager.setTypeName(id, Name);
  // Must follow the caching above, because the waiting composites look for this pointer in the
  // cache.
  if (Record.kind == SPVTypeKind::PhysicalPointer)
    resolveForwardReferences(id);
}

/// Builds what has waited for a type, and what has waited for that.
void SPVCodegen::resolveForwardReferences(uint32_t typeId) {
  // Once a pointer is built, a node that waited for it can follow, and then an array of such
  // nodes. Each composite built goes on the list to release the next ones, without recursion.
  SmallVector<uint32_t, 16> Worklist{typeId};
  while (!Worklist.empty()) {
    auto Waiting = mPendingComposites.find(Worklist.pop_back_val());
    if (Waiting == mPendingComposites.end())
      continue;
    // The list is taken out of the map before anything is built, so each list of waiting
    // composites is worked through once.
    const SmallVector<uint32_t, 8> Composites = std::move(Waiting->second);
    mPendingComposites.erase(Waiting);
    for (uint32_t Id : Composites) {
      const SPVTypeRecord &Record = getType(Id);
      assert(isAggregate(Record) && "wrong forward reference type");
      // The first test skips a composite listed twice for the same type. The second leaves one
      // that still lacks another type: a structure with two announced pointers is passed over at
      // the first and built at the second, where it is listed as well.
      if (mTypeManager.getCachedLLVMType(Id, false) || !hasAllLLVMTypes(Record))
        continue;
      buildLLVMType(Id, Record);
      Worklist.push_back(Id);
    }
  }
}

//===----------------------------------------------------------------------===//
// Layout in memory
//===----------------------------------------------------------------------===//

void SPVCodegen::computeStructLayout(uint32_t structId, SPVTypeRecord &Record) {
  const DecorationInfo *Decoration = findDecoration(structId);
  uint64_t End = 0;
  for (uint32_t I = 0; I != Record.members.size(); ++I) {
    SPVStructMember &Member = Record.members[I];
    const DecorationInfo *Info = Decoration ? Decoration->findMember(I) : nullptr;
    Member.offset = Info ? Info->Offset : DecorationInfo::None;
    // Without a decoration the stride is -1, which getMemorySize takes as tightly packed.
    Member.matrixStride = Info ? Info->MatrixStride : -1;
    Member.rowMajor = Info && Info->has(DecoRowMajor);
    // A member without an offset is appended to the end so far, with no alignment: a float and a
    // vec3 give 4 + 12 = 16 bytes.
    if (Member.offset == DecorationInfo::None) {
      End += getMemorySize(Member.typeId, Member.matrixStride, Member.rowMajor);
      continue;
    }
    // What fills up an inner structure can lie behind the end of the whole.
    const SPVTypeRecord *Type = mTypeManager.getTypeRecord(Member.typeId);
    // For a structure, data4 is the end before rounding and size the end rounded up to 16. An
    // inner { vec3 } at offset 4 thus ends at 4 + 12 = 16; its rounded size would give 20 and make
    // the whole 32 bytes instead of 16.
    const uint64_t Size = Type && Type->kind == SPVTypeKind::Struct
                              ? Type->data4
                              : getMemorySize(Member.typeId, Member.matrixStride, Member.rowMajor);
    // Offsets needn't rise with the member index, so the end is the furthest one and not that of
    // the last member.
    End = std::max(End, Member.offset + Size);
  }
  // The clamp only keeps the stored value in range; an end above the limit is refused on the next
  // line. An end of 20 gives data4 = 20 and size = 32.
  Record.data4 = std::min<uint64_t>(End, Most::TypeBytes);
  Record.size = limitSize(alignTo(End, 16), "a structure");
}

// Stops at structures and pointers. For a pointer data1 is the storage class, so following it
// would look up a wrong id.
const SPVTypeRecord &SPVCodegen::getScalarType(const SPVTypeRecord &Type) const {
  const SPVTypeRecord *Record = &Type;
  while (Record->kind == SPVTypeKind::Vector || Record->kind == SPVTypeKind::Matrix ||
         Record->kind == SPVTypeKind::Array || Record->kind == SPVTypeKind::CooperativeMatrix)
    Record = &getType(Record->data1);
  return *Record;
}

uint32_t SPVCodegen::getComponentSize(const SPVTypeRecord &Type) const {
  const SPVTypeRecord &Scalar = getScalarType(Type);
  // Whatever has no width of its own counts as 4 bytes, booleans included. A half gives 16 / 8 =
  // 2.
  return Scalar.kind == SPVTypeKind::Int || Scalar.kind == SPVTypeKind::Float ? Scalar.data1 / 8
                                                                              : 4;
}

uint32_t SPVCodegen::getMemorySize(uint32_t typeId, int32_t matrixStride, bool rowMajor) const {
  const SPVTypeRecord *Type = mTypeManager.getTypeRecord(typeId);
  // A missing record means an announced pointer. The test has to stand before the switch, which
  // reads the kind.
  if (!Type || Type->kind == SPVTypeKind::PhysicalPointer)
    return PhysicalPointerSize;
  switch (Type->kind) {
  case SPVTypeKind::Vector:
    return Type->data2 * getComponentSize(*Type);
  case SPVTypeKind::Matrix: {
    const uint32_t Rows = Type->data3[0], Columns = Type->data2;
    // Without a stride the components lie close together: three columns of four floats take 48
    // bytes.
    if (matrixStride <= 0)
      return Rows * Columns * getComponentSize(*Type);
    // The stride separates columns, or rows if the matrix is row-major. Two columns of four rows
    // with a stride of 16 take 32 bytes by columns and 64 by rows.
    return limitSize(uint64_t(matrixStride) * (rowMajor ? Rows : Columns), "a matrix");
  }
  case SPVTypeKind::Array: {
    // An array of matrices without a stride of its own takes that of the matrices.
    const uint64_t Stride =
        Type->data4 ? Type->data4 : getMemorySize(Type->data1, matrixStride, rowMajor);
    // An array without a fixed length has data2 = 0 and takes no space here, unlike in
    // declareArrayType. A structure that ends with one ends where the array begins.
    return limitSize(Stride * Type->data2, "an array");
  }
  case SPVTypeKind::Struct:
    return Type->size;
  default:
    return getComponentSize(*Type);
  }
}

bool SPVCodegen::has64BitMembers(uint32_t typeId) const {
  // Arrays, vectors and matrices are peeled off first, then structures are searched member by
  // member. Pointers aren't followed, so the search ends even for a list node.
  const SPVTypeRecord &Type = getScalarType(getType(typeId));
  if (Type.kind == SPVTypeKind::Struct)
    return any_of(Type.members,
                  [&](const SPVStructMember &Member) { return has64BitMembers(Member.typeId); });
  return getComponentSize(Type) == 8;
}

// Computes a packed size of its own, without regard to declared offsets and strides. Scalars take
// at least 4 bytes, so a half counts as much as a float.
uint32_t SPVCodegen::getCapturedSize(uint32_t typeId) const {
  const SPVTypeRecord &Type = getType(typeId);
  switch (Type.kind) {
  case SPVTypeKind::Array:
  case SPVTypeKind::Matrix:
  case SPVTypeKind::Vector:
    return getCapturedSize(Type.data1) * Type.data2;
  case SPVTypeKind::Struct: {
    uint32_t Size = 0;
    // { float, 64-bit integer, half } runs like this: the float ends at 4, the integer starts at 8
    // and ends at 16, the half ends at 20, and the rounding below makes it 24.
    for (const SPVStructMember &Member : Type.members)
      Size = alignTo(Size, has64BitMembers(Member.typeId) ? 8 : 4) + getCapturedSize(Member.typeId);
    // The padding at the end keeps 64-bit members aligned in every element when the structure is
    // repeated in an array.
    return has64BitMembers(typeId) ? alignTo(Size, 8) : Size;
  }
  default:
    return std::max(getComponentSize(Type), 4u);
  }
}

// Only for records of arrays: data4 means something else in other kinds, such as the unrounded end
// in a structure.
uint32_t SPVCodegen::getElementStride(const SPVTypeRecord &Array) const {
  return Array.data4 ? Array.data4 : getMemorySize(Array.data1);
}

//===----------------------------------------------------------------------===//
// Questions
//===----------------------------------------------------------------------===//

bool SPVCodegen::isWorkgroupBlockPointer(uint32_t typeId) const {
  const SPVTypeRecord &Pointer = getType(typeId);
  return Pointer.kind == SPVTypeKind::Pointer && Pointer.data1 == StorageClassWorkgroup &&
         isDecorated(Pointer.data2, DecoBlock);
}

bool SPVCodegen::isArrayOfBlocks(const SPVTypeRecord &Type) const {
  // The kind must be tested first, since data1 is an element id only then. Only one level is
  // looked at: an array of arrays of blocks gives false.
  return Type.kind == SPVTypeKind::Array && getType(Type.data1).kind == SPVTypeKind::Struct &&
         isDecorated(Type.data1, DecoBlock | DecoBufferBlock);
}

bool SPVCodegen::is32BitScalarType(const SPVTypeRecord &Type) const {
  // Vectors, matrices and arrays of 32-bit numbers pass as well, because only the innermost type
  // is tested. Booleans don't, as they are neither Int nor Float.
  const SPVTypeRecord &Scalar = getScalarType(Type);
  return (Scalar.kind == SPVTypeKind::Int || Scalar.kind == SPVTypeKind::Float) &&
         Scalar.data1 == 32;
}

} // namespace zcc
