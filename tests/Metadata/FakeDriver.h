// A driver that remembers what it was told and which memory it has given.

#ifndef ZCC_TESTS_METADATA_FAKEDRIVER_H
#define ZCC_TESTS_METADATA_FAKEDRIVER_H

#include "Metadata/MetadataContext.h"
#include "Request/Context.h"
#include <memory>
#include <string>
#include <vector>

struct FakeDriver {
  std::string Messages;
  std::vector<std::unique_ptr<char[]>> Blocks;
  std::vector<uint64_t> Released;

  static void print(uint64_t Handle, const char *Text) { get(Handle).Messages += Text; }
  static void *allocate(uint64_t Handle, uint64_t Size, uint32_t, const void *, uint64_t *Block) {
    FakeDriver &Self = get(Handle);
    Self.Blocks.push_back(std::make_unique<char[]>(Size));
    *Block = Self.Blocks.size();
    return Self.Blocks.back().get();
  }
  static void release(uint64_t Handle, uint32_t, uint64_t Block) {
    get(Handle).Released.push_back(Block);
  }

  void attachTo(zcc::ZGPUCompiler::Context &Context) {
    Context.CallbackHandle = reinterpret_cast<uintptr_t>(this);
    Context.DebugStringCallback = print;
    Context.AllocateShaderMemoryCallback = allocate;
    Context.FreeShaderMemoryCallback = release;
  }
  void attachTo(zcc::MetadataContext &Metadata) {
    attachTo(Own);
    Metadata.attach(Own);
  }

private:
  zcc::ZGPUCompiler::Context Own;

  static FakeDriver &get(uint64_t Handle) { return *reinterpret_cast<FakeDriver *>(Handle); }
};

#endif
