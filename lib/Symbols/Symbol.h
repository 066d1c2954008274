//===- Symbol.h - A variable as front ends describe it ---------------------===//
//
// A front end makes a Symbol for each variable of a shader, and one for each member of
// a block. The IR builder binds it to its storage; at the end of the shader the
// symbols become the records of the module and the driver's symbol table.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_SYMBOL_H
#define ZCC_SYMBOLS_SYMBOL_H

#include "Symbols/SymbolType.h"

namespace zcc {

struct Operand;

/// Bits of Symbol::flags. The lower 32 mean the same in the driver's symbol table.
namespace SymbolFlag {
enum : uint64_t {
  isFlat = 1ull << 0,
  isSmooth = 1ull << 1,
  isNoPerspective = 1ull << 2,
  isCentroid = 1ull << 3,
  isSample = 1ull << 4,
  isPatch = 1ull << 5,
  isInvariant = 1ull << 6,
  isPrecise = 1ull << 7,
  isReadOnly = 1ull << 8,
  isWriteOnly = 1ull << 9,
  isCoherent = 1ull << 10,
  isVolatile = 1ull << 11,
  isRestrict = 1ull << 12,
  isArray = 1ull << 13,
  isUsed = 1ull << 14,
  isBoundedToTF = 1ull << 15,
  isSamplerForBlending = 1ull << 16,
  isSamplerForGather = 1ull << 17,
  hasLocationQualifier = 1ull << 18,
  useUAVSlot = 1ull << 19,
  useTextureSlot = 1ull << 20,
  hasUnsizedArray = 1ull << 21,
  isIOBlock = 1ull << 22,
  isSSBOTopLevel = 1ull << 23,
  isActive = 1ull << 24,
  isIOBlockArray = 1ull << 25,
  isInsideStruct = 1ull << 26,
  isSamplerForFBFetch = 1ull << 27,
  isInstanceIOBlock = 1ull << 28,
  isSamplerForBlockMatch = 1ull << 29,
  isSamplerForBlockMacro = 1ull << 30,
  isSubsampledSampler = 1ull << 31,
  isOutParameter = 1ull << 33, ///< passed by pointer
  isParameter = 1ull << 34,
  isInterpolatedInput = 1ull << 35,
  takeKnownValue = 1ull << 36,
  isRootUniform = 1ull << 39, ///< a member of the default uniform block
  isUboArrayAccess = 1ull << 40,
  isAnonymousBlock = 1ull << 43,
  isSpecConstant = 1ull << 44, ///< its value is never cached
  isLayeredBuiltIn = 1ull << 45,
  isOutputRegisterBuiltIn = 1ull << 46,
  isBypassInput = 1ull << 47,
  isClipCullWithoutRegister = 1ull << 48,
  isInputAttachment = 1ull << 52
};
}

/// A location or index that isn't there.
constexpr uint16_t NoLocation = 0xFFFF;

struct Symbol {
  /// Identifier is a number that the creator chooses: a slot, a semantic, a named constant.
  Symbol(const SymbolType &Type, unsigned Identifier);

  uint64_t flags = 0; ///< SymbolFlag
  std::string name;
  std::string structName; ///< the path through the types; of a block's member its qualified name
  std::string ioBlockName;

  uint64_t locationWord = 0;  ///< as in the symbol's record in the module
  uint32_t category = 0;      ///< likewise; 25 is a variable of a function
  Operand *operand = nullptr; ///< the storage
  uint32_t mSemantic = 0;     ///< the code of a system value
  SymbolType type;

  Symbol *m_containingUBO = nullptr; ///< the block around it; a block is its own
  Symbol *m_container = nullptr;     ///< of a member in the default block: the member around it
  uint32_t offsetInBytes = ~0u;      ///< within the block
  uint32_t locationOffset = 0;       ///< locations of the members before it
  uint32_t inputAttachmentIndex = ~0u;
  uint32_t imageAttachmentIndex = ~0u;
  uint32_t YUVIndex = ~0u; ///< of the conversion matrix
  uint32_t binding = ~0u;
  uint32_t unsizedArrayOffset = 0, unsizedArrayStride = 0;
  /// Of an array of arrays of samplers, images or counters. Its type has them in one row.
  const PoolUIntVector *declaredDimensions = nullptr;
  uint32_t fetchMask = 0; ///< the elements of an `inout` array that the shader mentions
  uint32_t samplerWord = 0;
  uint32_t blendEquations = 0; ///< that may follow an output; bit n: equation n

  uint16_t symbolID;
  uint16_t location = NoLocation;
  uint16_t numLocations = 0, numSubelements = 0, layoutOffset = 0;
  uint16_t blockMemberIndex = NoLocation, structMemberIndex = NoLocation;

  uint16_t qualifier; ///< its own; that of the type may be another
  uint8_t formatCode; ///< of an image
  int8_t component = -1;
  int8_t bindingSet = -1; ///< the descriptor set
  uint8_t dualSrcBlendingIndex = 0;

  bool has(uint64_t Flags) const { return flags & Flags; }

  unsigned getBasicType() const { return type.basicType; }

  /// -1 stands for none in both.
  void setLocation(int Location, int Component);
  /// Is the location one of the first four?
  bool hasLowLocation() const { return location < 4; }

  /// Has the block that it is part of, or the variable around it, a place that the driver knows?
  bool isInAssignedBlock() const;
};

} // namespace zcc

#endif
