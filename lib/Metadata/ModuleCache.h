//===- ModuleCache.h - Modules that a link will need again ----------------===//
//
// A shader that is compiled alone leaves its module here, and the driver gets it as bitcode. When
// it comes back for the link and the bitcode is the same, the module needn't be read. There is one
// place for each type of shader.
//
// The modules belong to the LLVM context of the compiler context that owns the cache.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_METADATA_MODULECACHE_H
#define ZCC_METADATA_MODULECACHE_H

#include "llvm/ADT/StringRef.h"
#include "llvm/IR/Module.h"
#include <array>
#include <cstdint>
#include <memory>
#include <vector>

namespace zcc {

class ModuleCache {
public:
  static constexpr unsigned NumSlots = 8;

  /// Keeps M. A module that the slot held is destroyed. Without such a slot M is.
  uint32_t Store(std::unique_ptr<llvm::Module> M, llvm::StringRef Bitcode, uint32_t Slot);

  /// Gives M back when its bitcode was this; otherwise M stays as it is.
  uint32_t Retrieve(std::unique_ptr<llvm::Module> &M, llvm::StringRef Bitcode, uint32_t Slot);

  /// Destroys all modules.
  void clear();

  /// Drops all modules. Somebody else owns them now.
  void forgetAll();

  bool empty() const;

private:
  struct Entry {
    std::unique_ptr<llvm::Module> module;
    std::vector<uint32_t> key;
  };
  std::array<Entry, NumSlots> Entries;
};

} // namespace zcc

#endif
