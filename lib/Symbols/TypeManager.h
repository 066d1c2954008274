//===- TypeManager.h - The types of a SPIR-V module ------------------------===//
//
// The SPIR-V front end enters a record for each type instruction, under its id. The
// IR builder asks about types by their ids and keeps their IR types here.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_TYPEMANAGER_H
#define ZCC_SYMBOLS_TYPEMANAGER_H

#include "Symbols/TypeFlags.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/StringRef.h"
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace llvm {
class LLVMContext;
class Type;
} // namespace llvm

namespace zcc {

enum class SPVTypeKind : uint32_t {
  Void = 0,
  Bool = 1,
  Int = 2,
  Float = 3,
  Vector = 4,
  Matrix = 5,
  Image = 6,
  Sampler = 7,
  SampledImage = 8,
  Array = 9, ///< also one without a length
  Struct = 10,
  Opaque = 11,
  Pointer = 12,
  PhysicalPointer = 13,
  Function = 15,
  Event = 16,
  DeviceEvent = 17,
  ReserveId = 18,
  Queue = 19,
  Pipe = 20,
  AccelerationStructure = 21,
  RayQuery = 22,
  CooperativeMatrix = 23
};

struct SPVStructMember {
  uint32_t typeId = 0;
  uint32_t offset = 0;
  int32_t matrixStride = 0;
  bool rowMajor = false;
};

struct SPVTypeRecord {
  SPVTypeKind kind = SPVTypeKind::Void;
  uint32_t typeFlags = 0; ///< TypeFlag
  uint32_t size = 4;      ///< in bytes
  /// The element of a vector, matrix, array or cooperative matrix; the sampled type of an image;
  /// the image of a sampled image; the width of a number; the member count; the storage class of a
  /// pointer; the result of a function.
  uint32_t data1 = 0;
  /// The length of a vector, matrix or array, 0 without one; whether an integer is signed; what a
  /// pointer points to; the parameter count.
  uint32_t data2 = 0;
  uint32_t data3[2] = {}; ///< rows of a matrix; row and column ids of a cooperative one
  /// The use of a cooperative matrix; the stride of an array; where the last member of a structure
  /// ends.
  uint32_t data4 = 0;
  /// What follows the sampled type of an image; the parameter types of a function.
  std::vector<uint32_t> operands;
  std::vector<SPVStructMember> members;

  /// Counted once: structures may nest so that there are far more elements than types.
  std::optional<uint32_t> componentCount, leafElementCount, partCount;
};

struct ImageInfo {
  uint32_t dim = 0;   ///< as in SPIR-V: 1D, 2D, 3D, Cube, Rect, Buffer, SubpassData
  uint32_t depth = 0; ///< 1: compares
  bool arrayed = false, multisampled = false;
  uint32_t sampled = 0; ///< 1: with a sampler, 2: without
  uint32_t format = 0;  ///< 0: unknown
};

class TypeManager {
public:
  explicit TypeManager(llvm::LLVMContext *Context = nullptr) : Context(Context) {}
  TypeManager(const TypeManager &) = delete;
  TypeManager &operator=(const TypeManager &) = delete;

  llvm::LLVMContext *Context;

  /// A record replaces an earlier one of the same id.
  SPVTypeRecord *addTypeRecord(uint32_t Id, std::unique_ptr<SPVTypeRecord> Record);
  /// Null for an id without a type.
  SPVTypeRecord *getTypeRecord(uint32_t Id) const;

  /// The code for SymbolType::dimension.
  unsigned getSymbolDimension(uint32_t Id) const;
  /// Adds the flags of the type, of its elements for a compound one.
  void getTypeFlags(uint32_t Id, uint32_t &Flags) const;
  /// Vectors of the type: one for each column of a matrix.
  uint32_t getComponentCount(uint32_t Id) const;
  /// Scalars, vectors and matrices of the type.
  uint32_t getLeafElementCount(uint32_t Id) const;
  /// The same with structures that have no members: what moves a value goes over them, too.
  uint32_t getPartCount(uint32_t Id) const;
  /// Of an image or an array of images.
  void getImageInfo(const SPVTypeRecord *ImageType, ImageInfo &Info) const;

  bool isSamplerType(const SPVTypeRecord *Record) const;
  bool isSamplerArray(const SPVTypeRecord *Record) const;

  // The IR types that the builder has made: the declared one, and one with numbers of 16 bits.
  llvm::Type *getCachedLLVMType(uint32_t Id, bool Is16Bit) const;
  void cacheLLVMType(uint32_t Id, llvm::Type *Type, bool Is16Bit);

  /// Empty names don't count. Null without a name.
  void setMemberName(uint32_t StructId, uint32_t Member, llvm::StringRef Name);
  const std::string *getMemberName(uint32_t StructId, uint32_t Member) const;
  void setTypeName(uint32_t Id, llvm::StringRef Name) { TypeNames[Id] = Name.str(); }
  const std::string *getTypeName(uint32_t Id) const;

private:
  using CountCache = std::optional<uint32_t> SPVTypeRecord::*;
  uint32_t countElements(uint32_t Id, CountCache Cache, bool ColumnsCount) const;
  SPVTypeRecord &getRecord(uint32_t Id) const;
  unsigned getImageDimension(const SPVTypeRecord &Image) const;

  llvm::DenseMap<uint32_t, std::unique_ptr<SPVTypeRecord>> Records;
  llvm::DenseMap<uint32_t, llvm::DenseMap<uint32_t, std::string>> MemberNames;
  llvm::DenseMap<uint32_t, std::string> TypeNames;
  llvm::DenseMap<uint32_t, llvm::Type *> NativeTypes, HalfTypes;
};

} // namespace zcc

#endif
