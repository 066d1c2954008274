//===- PipelineLayout.h - Where zcc binds the resources of Vulkan ---------===//
//
// A Vulkan driver tells the compiler a slot for each binding. zcc has no application that would
// make such a layout, so it counts the resources of the modules.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_TOOL_PIPELINELAYOUT_H
#define ZCC_TOOL_PIPELINELAYOUT_H

#include "zcc/InputStructures.h"
#include "zcc/LinkRecords.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/StringRef.h"
#include <map>
#include <set>
#include <string>
#include <vector>

namespace zgpu {

class PipelineLayout {
public:
  /// The driver's options say which kinds of resources are bindless. With EnableLDGK, on or off,
  /// the data of uniform blocks lie in the place of their descriptors. With EnableDeterministicBGE
  /// a combined sampler is one element of the layout, else a texture and a sampler. Constants are
  /// the values of specialization constants, which lengths of arrays may be.
  PipelineLayout(llvm::StringRef DriverOptions,
                 const std::map<uint32_t, std::vector<uint32_t>> &Constants);

  /// Takes in what a module or a text of Vulkan GLSL uses. The stage's number is that of the
  /// driver.
  void addModule(llvm::StringRef Module, uint32_t Stage);

  /// What a link is told of the layout. Nothing when each resource has slot 0: then the compiler
  /// chooses the same. Else it would count only what the shader uses.
  llvm::ArrayRef<zcc::ResourceBinding> getBindings() const;
  /// The same for ray pipelines.
  std::vector<zcc::input::BIND_GROUP_ELEMENT> getRayBindings() const;

  /// The number of a descriptor among all slots and descriptors: each set begins at 0.
  static constexpr uint32_t getDescriptor(uint32_t Set, uint32_t Number) {
    return ((Set + 1) << 24) + Number;
  }

  /// The slots or descriptors of resources, by SET.BINDING, or by the names in a text.
  struct Numbers {
    std::map<std::string, uint32_t> Textures, Samplers, Blocks, Storage, Scenes;
    std::set<std::string> Combined; ///< each element has a texture's descriptor, then a sampler's
    bool AreGiven = false;          ///< to the compiler

    uint32_t getElementSize(const std::string &Name) const { return 1 + Combined.count(Name); }
  };
  Numbers getNumbers() const;

  /// What a driver sets when its chip has acceleration structures and the module names them, be it
  /// for another entry point.
  static std::vector<zcc::OptionTag> getRayOptions(llvm::StringRef Module, uint32_t ChipId);

private:
  static constexpr uint32_t DescriptorBytes = 64;
  struct Declarations;
  void addVariable(Declarations &Module, llvm::ArrayRef<uint32_t> Variable, uint32_t Stage);
  void addText(llvm::StringRef Text, uint32_t Stage);
  void add(const zcc::ResourceBinding &New);
  void addCombinedSampler(zcc::ResourceBinding New);
  bool isNeeded() const;

  const std::map<uint32_t, std::vector<uint32_t>> Constants;
  std::vector<zcc::ResourceBinding> Elements;
  std::map<std::pair<uint32_t, uint32_t>, std::string> Names; ///< by set and binding
  std::map<uint32_t, uint32_t> NextSlot;                      ///< by type of slot
  std::map<uint32_t, uint32_t> NextDescriptor;                ///< by set
  unsigned NumModules = 0, NumOffsets = 0;
  bool IsBindless[4]; ///< by type of slot
  bool HasSamplers = false;
  bool HasScenes = false, HasRayShaders = false, HasSharedBindings = false;
  bool HasInlineBlocks, HasWholeSamplers, HasDynamicBlocks, IsVulkan;
};

} // namespace zgpu

#endif
