//===- Descriptors.h - Where the driver puts a stage's resources ----------===//
//
// With a pipeline layout a resource is found by descriptor set and binding: in a slot, or
// as a descriptor in memory. Without one its slot is the one that the front end gave.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_LINK_DESCRIPTORS_H
#define ZCC_PROGRAM_LINK_DESCRIPTORS_H

#include "Program/Link/Linker.h"

namespace zcc {

/// What the placement of one stage's resources needs.
struct BindlessLinkContext {
  ModuleUpdaterHelper &updater;
  StageSymbolTable &symbols;
  CompileData &data;
  uint32_t kind;
  bool isVulkan;
  /// Input attachments that the stage reads are added here; may be null.
  std::vector<InputAttachmentPlace> *inputAttachments;

  /// Are such resources in descriptors? SlotType is a HwSlotType.
  bool isBindless(uint32_t SlotType) const;
};

/// 0, or 4 when the shader uses a resource that has no place, or none where the hardware finds it;
/// the log then says which.
uint32_t assignBindlessDescriptors(BindlessLinkContext &Context);
/// The same without a layout.
uint32_t assignPlainSlots(BindlessLinkContext &Context);

/// Shaders that nobody trusts stay with the descriptors that the layout has for an array.
void limitDescriptorIndices(BindlessLinkContext &Context);

} // namespace zcc

#endif
