//===- LayoutFaults.h - Pipeline layouts that can't be right --------------===//
//
// With a layout that doesn't fit the shader, this would read and write what other slots hold. So
// the link ends with a message that names the resource.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_LINK_LAYOUTFAULTS_H
#define ZCC_PROGRAM_LINK_LAYOUTFAULTS_H

#include "Program/Link/Descriptors.h"
#include "Request/CompileData.h"
#include "Symbols/Updater/LinkSteps.h"

namespace zcc {

/// Codes of BindGroupElement::elementType that are placed in ways of their own.
namespace ElementType {
enum : int32_t {
  Texture = 0,
  Sampler = 1,
  UniformBuffer = 2,
  StorageBuffer = 4,
  StorageImage = 5,
  CombinedSampler = 7,
  InputAttachment = 8,
  AccelerationStructure = 17
};
}

/// A resource of the shader, and what the layout has for it.
struct PlacedResource {
  GL_SYMBOL &Symbol;
  uint32_t Kind; ///< a SymbolKind
  llvm::SmallVector<BindGroupElement, 3> Entries = {};
  int32_t ElementType = 0;
  uint32_t SlotType = 0; ///< a HwSlotType, or whatever else the driver gives
};

constexpr uint32_t MaxDynamicOffsets = 4096; ///< a quarter of the buffer of named constants

/// A set has a bit for each HwSlotType. The driver may give numbers that are none.
constexpr uint32_t getSlotTypeBit(uint32_t SlotType) { return SlotType < 32 ? 1u << SlotType : 0; }

/// Behind the last of an entry's numbers in $DynamicDescriptorOffsets.
uint64_t getEndOfOffsets(const BindGroupElement &Entry);
/// The index of an array's element that has a record of its own, "lights[2]"; 0 for all others.
uint32_t getElementIndex(llvm::StringRef Name);

/// Writes to the log what is wrong with a resource: the problem, its name and place, and the rest.
void reportResource(CompileData &Data, const GL_SYMBOL &Symbol, const llvm::Twine &Problem,
                    const llvm::Twine &Rest = "");

/// Each function returns whether it has found a fault.
class LayoutFaults {
public:
  LayoutFaults(const BindlessLinkContext &Context, const DescriptorBindings &Bindings);

  /// The layout has nothing for the resource. That only matters when the shader uses it.
  bool reportMissing(const GL_SYMBOL &Symbol) const;
  bool report(const PlacedResource &R) const;
  /// Asks how textures and samplers fit together, when all are placed.
  bool reportSamplers() const;

private:
  bool reportOtherKind(const PlacedResource &R) const;
  bool reportMissingSlots(const PlacedResource &R) const;
  bool reportReservedSlot(const PlacedResource &R) const;
  bool reportMissingSet(const PlacedResource &R) const;
  bool reportFarOffset(const PlacedResource &R) const;
  bool hasRow(const GL_SYMBOL &Symbol, uint32_t SlotType) const;
  bool reportMissingHalf() const;
  bool reportUnfitPlaces() const;

  const BindlessLinkContext &Context;
  CompileData &Data;
  const StageOptions &Options;
  const DescriptorBindings &Bindings;
};

/// The same without a layout: a resource should be in a descriptor that nobody has chosen. Slots
/// need no layout: a driver can count the shader's resources.
bool reportMissingLayout(const BindlessLinkContext &Context);

} // namespace zcc

#endif
