//===- PipelineLayout.h - Where zcc binds the resources of SPIR-V ---------===//
//
// A Vulkan driver tells the compiler a slot for each binding. zcc has no application that would
// make such a layout, so it counts the resources of the modules.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_TOOL_PIPELINELAYOUT_H
#define ZCC_TOOL_PIPELINELAYOUT_H

#include "zcc/LoadZCC.h"
#include "llvm/ADT/StringRef.h"
#include <map>
#include <string>
#include <vector>

namespace zgpu {

class PipelineLayout {
public:
  /// Takes in what a module uses. The stage's number is that of the driver.
  void addModule(llvm::StringRef Module, uint32_t Stage);

  /// The options of a link that carry the layout. None when the slots that the compiler chooses
  /// itself do: it counts buffers and textures, but takes slot 0 for each storage image, and one
  /// slot for an array of blocks. Valid as long as the layout. InDescriptors: the driver has made
  /// resources bindless, which takes a layout. A descriptor then has the number that its slot would
  /// have.
  std::vector<zcc::OptionTag> getOptions(bool InDescriptors);

  /// The numbers of resources, by SET.BINDING.
  struct Numbers {
    std::map<std::string, uint32_t> Textures, Blocks, Storage;
  };
  Numbers getNumbers() const;

private:
  struct Element {
    uint32_t Stages, Set, Binding, Type, Count, SlotType, Slot;
    uint32_t Stride = 64; ///< bytes of a descriptor
  };
  void add(const Element &New);

  std::vector<Element> Elements;
  zcc::CSizedBuf Data = {};
  uint32_t NextSlot[4] = {}; ///< by type of slot
  bool HasStorageImages = false, HasBlockArrays = false;
};

} // namespace zgpu

#endif
