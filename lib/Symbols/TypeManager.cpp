//===- TypeManager.cpp - The types of a SPIR-V module ----------------------===//

#include "Symbols/TypeManager.h"
#include "Symbols/SymbolType.h"
#include "llvm/Support/MathExtras.h"
#include <cassert>

using namespace llvm;

namespace zcc {

// DenseMap keeps two keys for itself. SPIR-V ids are smaller than a module's bound, so they never
// reach them, but an id can come from anywhere.
static bool isUsableId(uint32_t Id) { return Id < ~0u - 1; }

SPVTypeRecord *TypeManager::addTypeRecord(uint32_t Id, std::unique_ptr<SPVTypeRecord> Record) {
  assert(isUsableId(Id) && "not the id of a type");
  std::unique_ptr<SPVTypeRecord> &Entry = Records[Id];
  Entry = std::move(Record);
  return Entry.get();
}

SPVTypeRecord *TypeManager::getTypeRecord(uint32_t Id) const {
  if (!isUsableId(Id))
    return nullptr;
  auto It = Records.find(Id);
  return It == Records.end() ? nullptr : It->second.get();
}

SPVTypeRecord &TypeManager::getRecord(uint32_t Id) const {
  SPVTypeRecord *dataType = getTypeRecord(Id);
  assert(dataType != NULL);
  return *dataType;
}

//===----------------------------------------------------------------------===//
// Shape
//===----------------------------------------------------------------------===//

unsigned TypeManager::getSymbolDimension(uint32_t Id) const {
  const SPVTypeRecord *Record = &getRecord(Id);
  while (Record->kind == SPVTypeKind::Array)
    Record = &getRecord(Record->data1);

  // Any other length counts as 4.
  auto OfLength = [](unsigned First, uint32_t Length) {
    return First + (Length == 2 ? 0 : Length == 3 ? 1 : 2);
  };
  switch (Record->kind) {
  case SPVTypeKind::Vector: {
    const SPVTypeRecord &Element = getRecord(Record->data1);
    if (Element.kind != SPVTypeKind::Int)
      return OfLength(ST_VEC2, Record->data2);
    return OfLength(Element.data2 ? ST_IVEC2 : ST_UVEC2, Record->data2);
  }
  case SPVTypeKind::Matrix:
    if (Record->data2 < 2 || Record->data2 > 4)
      return 0;
    return OfLength(ST_MAT2 + 3 * (Record->data2 - 2), getRecord(Record->data1).data2);
  case SPVTypeKind::Image:
    return getImageDimension(*Record);
  case SPVTypeKind::SampledImage:
    return getImageDimension(getRecord(Record->data1));
  case SPVTypeKind::Sampler:
    return ST_SAMPLER;
  case SPVTypeKind::Struct:
    return ST_STRUCT;
  case SPVTypeKind::AccelerationStructure:
    return ST_ACCELERATION_STRUCTURE;
  case SPVTypeKind::RayQuery:
    return ST_RAY_QUERY;
  default:
    return 0;
  }
}

namespace {
enum Dim { Dim1D, Dim2D, Dim3D, DimCube, DimRect, DimBuffer, DimSubpassData, Dim2DMS };

/// The codes of a texture: for floats, signed and unsigned integers, each plain and arrayed.
struct TextureCodes {
  uint8_t Compared[2], Float[2], Signed[2], Unsigned[2];
};
/// Storage images: 11 codes in the same order for each kind of element.
struct StorageCodes {
  uint8_t Plain, Arrayed;
};
} // namespace

unsigned TypeManager::getImageDimension(const SPVTypeRecord &Image) const {
  static constexpr TextureCodes Textures[] = {
      {{76, 60}, {58, 59}, {61, 62}, {63, 64}},     // 1D
      {{77, 80}, {65, 79}, {81, 84}, {85, 88}},     // 2D
      {{66, 66}, {66, 66}, {82, 82}, {86, 86}},     // 3D
      {{78, 103}, {67, 100}, {83, 101}, {87, 102}}, // Cube
      {{90, 90}, {89, 89}, {89, 89}, {89, 89}},     // Rect
      {{91, 91}, {91, 91}, {92, 92}, {93, 93}},     // Buffer
      {},                                           // subpass data is a 2D texture
      {{77, 80}, {94, 97}, {95, 98}, {96, 99}},     // 2D, multisampled
  };
  // Offsets from the first code of the element's kind.
  static constexpr StorageCodes Storage[] = {{0, 1}, {3, 4}, {8, 8}, {9, 10},
                                             {7, 7}, {2, 2}, {},     {5, 6}};
  constexpr unsigned FirstFloatImage = 160, NumImageShapes = 11;

  const SPVTypeRecord &Sampled = getRecord(Image.data1);
  bool IsFloat = Sampled.kind == SPVTypeKind::Float;
  bool IsSigned = Sampled.kind == SPVTypeKind::Int && Sampled.data2;
  ImageInfo Info;
  getImageInfo(&Image, Info);

  unsigned Shape = Info.dim;
  bool IsTexture = Info.sampled == 1, IsCompared = Info.depth == 1;
  if (Info.dim == DimSubpassData) {
    enum { Image_Used_Without_Sampler = 2, EvqImageFormatNone = 0 };
    unsigned imageUsage = Info.sampled, imageFormat = Info.format;
    bool isCompared = IsCompared;
    assert((imageUsage == Image_Used_Without_Sampler) &&
           "subpass is expected to be used without sampler");
    assert(!isCompared && "subpass is expected to have no depth");
    assert((imageFormat == EvqImageFormatNone) && "subpass is expected to have unknown format");
    Shape = Dim2D;
    IsTexture = true;
  }
  if (Shape > DimSubpassData)
    return 0;
  if (Shape == Dim2D && Info.multisampled)
    Shape = Dim2DMS;

  if (IsTexture) {
    const TextureCodes &Codes = Textures[Shape];
    // Only floats can be compared, but a rectangle is told from the others by that alone.
    if (IsCompared && (IsFloat || Shape == DimRect))
      return Codes.Compared[Info.arrayed];
    return (IsFloat ? Codes.Float : IsSigned ? Codes.Signed : Codes.Unsigned)[Info.arrayed];
  }
  // Floats, then signed and unsigned integers of 32 bits, then those of 64.
  unsigned Kind = IsFloat ? 0 : IsSigned ? 1 : 2;
  if (!IsFloat && Sampled.typeFlags & TypeFlag::Bits64)
    Kind += 2;
  const StorageCodes &Codes = Storage[Shape];
  return FirstFloatImage + Kind * NumImageShapes + (Info.arrayed ? Codes.Arrayed : Codes.Plain);
}

void TypeManager::getImageInfo(const SPVTypeRecord *ImageType, ImageInfo &Info) const {
  while (ImageType->kind == SPVTypeKind::Array)
    ImageType = &getRecord(ImageType->data1);
  assert(ImageType->kind == SPVTypeKind::Image && ImageType->operands.size() >= 6 &&
         "Image type is expected");
  const std::vector<uint32_t> &Words = ImageType->operands;
  Info = {Words[0], Words[1], Words[2] != 0, Words[3] != 0, Words[4], Words[5]};
}

void TypeManager::getTypeFlags(uint32_t Id, uint32_t &Flags) const {
  const SPVTypeRecord &Record = getRecord(Id);
  switch (Record.kind) {
  case SPVTypeKind::Bool:
    Flags |= TypeFlag::Integer | TypeFlag::Boolean;
    break;
  case SPVTypeKind::Int:
    Flags = Record.typeFlags | (Record.data2 ? TypeFlag::Integer : TypeFlag::Unsigned);
    break;
  case SPVTypeKind::Float:
    Flags = Record.typeFlags;
    break;
  case SPVTypeKind::Event:
    Flags |= TypeFlag::Integer;
    break;
  case SPVTypeKind::Vector:
  case SPVTypeKind::Matrix:
  case SPVTypeKind::Array:
  case SPVTypeKind::CooperativeMatrix:
    return getTypeFlags(Record.data1, Flags);
  default:
    break;
  }
}

uint32_t TypeManager::countElements(uint32_t Id, CountCache Cache, bool ColumnsCount) const {
  SPVTypeRecord &Record = getRecord(Id);
  if (Record.kind == SPVTypeKind::Matrix)
    return ColumnsCount ? Record.data2 : 1;
  if (Record.kind != SPVTypeKind::Array && Record.kind != SPVTypeKind::Struct)
    return 1;
  std::optional<uint32_t> &Count = Record.*Cache;
  if (Count)
    return *Count;
  uint32_t Sum = Cache == &SPVTypeRecord::partCount && Record.kind == SPVTypeKind::Struct &&
                 Record.members.empty();
  if (Record.kind == SPVTypeKind::Array)
    Sum = SaturatingMultiply(Record.data2, countElements(Record.data1, Cache, ColumnsCount));
  for (const SPVStructMember &Member : Record.members)
    Sum = SaturatingAdd(Sum, countElements(Member.typeId, Cache, ColumnsCount));
  Count = Sum;
  return Sum;
}

uint32_t TypeManager::getComponentCount(uint32_t Id) const {
  return countElements(Id, &SPVTypeRecord::componentCount, true);
}

uint32_t TypeManager::getLeafElementCount(uint32_t Id) const {
  return countElements(Id, &SPVTypeRecord::leafElementCount, false);
}

uint32_t TypeManager::getPartCount(uint32_t Id) const {
  return countElements(Id, &SPVTypeRecord::partCount, false);
}

bool TypeManager::isSamplerType(const SPVTypeRecord *Record) const {
  if (Record->kind != SPVTypeKind::Image)
    return Record->kind == SPVTypeKind::Sampler || Record->kind == SPVTypeKind::SampledImage;
  ImageInfo Info;
  getImageInfo(Record, Info);
  return Info.sampled == 1 || Info.dim == DimSubpassData;
}

bool TypeManager::isSamplerArray(const SPVTypeRecord *Record) const {
  if (Record->kind != SPVTypeKind::Array)
    return false;
  while (Record->kind == SPVTypeKind::Array)
    Record = &getRecord(Record->data1);
  return isSamplerType(Record);
}

//===----------------------------------------------------------------------===//
// What others keep here
//===----------------------------------------------------------------------===//

Type *TypeManager::getCachedLLVMType(uint32_t Id, bool Is16Bit) const {
  return isUsableId(Id) ? (Is16Bit ? HalfTypes : NativeTypes).lookup(Id) : nullptr;
}

void TypeManager::cacheLLVMType(uint32_t Id, Type *Type, bool Is16Bit) {
  assert(isUsableId(Id) && "not the id of a type");
  (Is16Bit ? HalfTypes : NativeTypes)[Id] = Type;
}

void TypeManager::setMemberName(uint32_t StructId, uint32_t Member, StringRef Name) {
  if (!Name.empty() && isUsableId(StructId) && isUsableId(Member))
    MemberNames[StructId][Member] = Name.str();
}

const std::string *TypeManager::getMemberName(uint32_t StructId, uint32_t Member) const {
  if (!isUsableId(StructId) || !isUsableId(Member))
    return nullptr;
  auto Names = MemberNames.find(StructId);
  if (Names == MemberNames.end())
    return nullptr;
  auto Name = Names->second.find(Member);
  return Name == Names->second.end() ? nullptr : &Name->second;
}

const std::string *TypeManager::getTypeName(uint32_t Id) const {
  auto It = isUsableId(Id) ? TypeNames.find(Id) : TypeNames.end();
  return It == TypeNames.end() ? nullptr : &It->second;
}

//===----------------------------------------------------------------------===//
// Flags
//===----------------------------------------------------------------------===//

} // namespace zcc
