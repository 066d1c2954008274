//===- ModuleCache.cpp - Modules that a link will need again --------------===//

#include "Metadata/ModuleCache.h"
#include "Foundation/PassTimers.h"
#include "llvm/ADT/STLExtras.h"
#include <cstring>

using namespace llvm;

namespace zcc {

static void checkBitcode(StringRef Bitcode) {
  assert(Bitcode.size() % sizeof(uint32_t) == 0 && "Invalid Serialized Shader");
  (void)Bitcode;
}

uint32_t ModuleCache::Store(std::unique_ptr<Module> M, StringRef Bitcode, uint32_t Slot) {
  TimeRegion Timing(zgpu::getPassTimer("ModuleCache - Store"));
  checkBitcode(Bitcode);
  if (Slot >= NumSlots)
    return 0;
  Entry &E = Entries[Slot];
  E.key.resize(Bitcode.size() / sizeof(uint32_t));
  std::memcpy(E.key.data(), Bitcode.data(), Bitcode.size());
  E.module = std::move(M);
  return 0;
}

uint32_t ModuleCache::Retrieve(std::unique_ptr<Module> &M, StringRef Bitcode, uint32_t Slot) {
  TimeRegion Timing(zgpu::getPassTimer("ModuleCache - Retrieve"));
  checkBitcode(Bitcode);
  if (Slot >= NumSlots || Bitcode.empty())
    return 0;
  Entry &E = Entries[Slot];
  if (E.key.size() * sizeof(uint32_t) != Bitcode.size() ||
      std::memcmp(E.key.data(), Bitcode.data(), Bitcode.size()))
    return 0;
  M = std::move(E.module);
  E.key.clear();
  return 0;
}

void ModuleCache::clear() { Entries = {}; }

void ModuleCache::forgetAll() {
  for (Entry &E : Entries) {
    (void)E.module.release();
    E.key.clear();
  }
}

bool ModuleCache::empty() const {
  return none_of(Entries, [](const Entry &E) { return bool(E.module); });
}

} // namespace zcc
