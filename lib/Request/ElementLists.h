//===- ElementLists.h - Lists of records in a request ---------------------===//
//
// A driver describes the resource layout, the values of specialization constants, and where
// attributes, outputs and captured varyings go, as arrays of its own records. Other tags say where
// the fields are. A link reads all of them once, into the records below.
//
// Names and values stay in the driver's memory, or in that of the request when they came as text.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_ELEMENTLISTS_H
#define ZCC_REQUEST_ELEMENTLISTS_H

#include "llvm/ADT/ArrayRef.h"
#include <array>
#include <cstdint>
#include <cstring>
#include <map>
#include <string>
#include <vector>

namespace zcc {

struct CompileData;

constexpr uint32_t NotGiven = 0xFFFFFFFF;

/// A resource in the pipeline layout.
struct BindGroupElement {
  uint32_t shaderStageMask = 0;
  uint32_t bindlessIndex = 0; ///< the descriptor set
  int32_t elementType = 0;    ///< -1: invalid
  uint32_t elementCount = 0;
  uint32_t elementOffset = 0; ///< the binding
  uint32_t descriptorSetOffset = 0;
  uint32_t baseShaderRegister = 0;
  uint32_t shaderRegisterSpace = 0;
  uint32_t unsizedArraySizeIndex = 0;
  uint32_t rootTableOffset = 0;
  uint32_t slotType = 0;
  uint32_t singleBaseOffset = 0;
  uint32_t bindlessBaseOffset = 0;
  uint32_t hwSlot = 0;
  uint32_t bindlessBaseIndex = 0;
  uint32_t emulatedElementCount = 0;
  const uint32_t (*colorSpaceTransform)[3] = nullptr; ///< one for each element, or null
  bool isEmulated = false;
  bool isUsingSingleBase = false;
  bool enableNv12Emulation = false;
  bool subsampled = false;
  bool subsampledCB = false;
  bool packedImage = false;
  uint32_t strideInBytes = 0;
  uint32_t dynamicOffsetArrayIndex = 0;
  bool isDynamic = false;
  bool isPartiallyBound = false;
};

struct AuxBindGroupElement {
  uint32_t auxDescType = 0;
  uint32_t bindlessIndex = 0;
  uint32_t elementOffset = 0;
  uint32_t auxBindlessIndex = 0;
  uint32_t auxDescSetOffset = 0;
  uint32_t auxDescStrideInBytes = 0;
};

struct SpecializationElement {
  enum IdentityType : uint32_t { ByName, ById };
  uint32_t shaderStageMask = 0;
  uint32_t resourceCategory = 0; ///< 0: a specialization constant, 1: a uniform
  uint32_t resourceIdentityType = 0;
  union {
    const char *resourceName = nullptr; ///< identity type 0
    uint32_t resourceConstantId;        ///< identity type 1
  };
  const void *resourceValue = nullptr;
  uint64_t resourceValueSize = 0;

  /// Up to eight bytes of the value. Bytes that it doesn't have are 0.
  uint64_t readValue(uint64_t Offset = 0, unsigned Size = sizeof(uint64_t)) const {
    uint64_t Bits = 0;
    if (resourceValue && Offset < resourceValueSize)
      std::memcpy(&Bits, static_cast<const char *>(resourceValue) + Offset,
                  std::min<uint64_t>(Size, resourceValueSize - Offset));
    return Bits;
  }

  /// Says what is wrong when the value can't be one of a constant with so many bits, a bool having
  /// one. Drivers can give smaller constants as a word.
  std::string checkSize(unsigned Bits) const;
};

/// From the id of a specialization constant to the value that the request gives it.
using SpecializationMap = std::map<uint32_t, const SpecializationElement *>;

struct ReservedLocation {
  const char *name = nullptr;
  uint32_t location = 0;
  uint32_t component = 0;
};

struct FragDataBinding {
  const char *name = nullptr;
  uint32_t location = 0;
  uint32_t index = 0;
};

struct InputAttachment {
  uint32_t option = 0;
  uint32_t format = 0;
};

struct TFDataVarying {
  const char *name = nullptr;
  uint64_t nameLength = 0;
};

constexpr unsigned NumStages = 9;

/// All lists of a request. CompileData points into it while its owner lives.
struct LinkInput {
  std::vector<BindGroupElement> bindGroupElements;
  std::vector<AuxBindGroupElement> auxBindGroupElements;
  std::vector<SpecializationElement> specializationElements;
  std::vector<FragDataBinding> fragDataBindings;
  std::vector<InputAttachment> inputAttachments;
  std::vector<TFDataVarying> tfDataVaryings;
  std::array<std::vector<ReservedLocation>, NumStages> reservedLocations;
};

/// Each reads one list into its vector. Returns 1 when the list can't be where the driver says.
uint32_t readBindGroupElements(std::vector<BindGroupElement> &List, CompileData &Data);
uint32_t readAuxBindGroupElements(std::vector<AuxBindGroupElement> &List, CompileData &Data);
uint32_t readSpecializationElements(std::vector<SpecializationElement> &List, CompileData &Data);
uint32_t readReservedLocations(std::vector<ReservedLocation> &List, CompileData &Data,
                               unsigned Stage);
uint32_t readFragDataBindings(std::vector<FragDataBinding> &List, CompileData &Data);
uint32_t readInputAttachments(std::vector<InputAttachment> &List, CompileData &Data);
uint32_t readTFDataVaryings(std::vector<TFDataVarying> &List, CompileData &Data);

/// Reads all lists, and lets Data.lists point to them. Returns false when one of them failed.
bool fillLinkInput(CompileData &Data, LinkInput &Input);

/// Does a shader find a resource with this slot type through a table of descriptors?
bool isBindlessSlot(const CompileData &Data, uint32_t SlotType);

/// The lists of the running link; empty in all other requests.
struct LinkLists {
  llvm::ArrayRef<BindGroupElement> bindGroupElements;
  llvm::ArrayRef<AuxBindGroupElement> auxBindGroupElements;
  llvm::ArrayRef<SpecializationElement> specializationElements;
  llvm::ArrayRef<FragDataBinding> fragDataBindings;
  llvm::ArrayRef<InputAttachment> inputAttachments;
  llvm::ArrayRef<TFDataVarying> tfDataVaryings;
  std::array<llvm::ArrayRef<ReservedLocation>, NumStages> reservedLocations;
};

} // namespace zcc

#endif
