//===- Context.cpp - What a driver keeps between its requests -------------===//

#include "Request/Context.h"
#include "Request/CompilerContext.h"
#include "Request/InputStructures.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallString.h"

using namespace zcc;

// Tracks which context the calling thread works for, and which memory blocks the driver has given
// to the running request. allocate enters each block in givenBlocks, release and takeBack remove
// single ones, and releaseAll returns whatever is left.
static thread_local ZGPUCompiler::Context *CurrentContext = nullptr;

ZGPUCompiler::Context *zcc::getCurrentContext() { return CurrentContext; }
void zcc::setCurrentContext(ZGPUCompiler::Context *Context) {
  CurrentContext = Context;
  // The kept work has to change together with the context, or the thread would go on using that of
  // the former one.
  zgpu::setKeptWork(Context ? &Context->kept : nullptr);
}

ZGPUCompiler::Context::Context() = default;
// Defined here because the unique_ptr members need complete types to delete what they own.
ZGPUCompiler::Context::~Context() = default;

void *ZGPUCompiler::Context::allocate(uint64_t Size, uint32_t Kind, const void *Source,
                                      uint64_t &Allocation) {
  if (!AllocateShaderMemoryCallback)
    return nullptr;
  // Once the driver has given the block, no memory may be missing to remember it.
  givenBlocks.push_back({});
  void *Address = AllocateShaderMemoryCallback(CallbackHandle, Size, Kind, Source, &Allocation);
  givenBlocks.back() = {Address, Kind, Allocation};
  if (!Address) {
    givenBlocks.pop_back();
    lacksMemory = true;
  }
  return Address;
}

void ZGPUCompiler::Context::release(uint32_t Kind, uint64_t Allocation) {
  const auto Block = llvm::find_if(llvm::reverse(givenBlocks), [&](const GivenBlock &Block) {
    return Block.kind == Kind && Block.allocation == Allocation;
  });
  // The base of a reverse iterator lies one behind its element, hence the step: for a match at
  // index 1, Block.base() is index 2 and the next one's is index 1.
  if (Block != givenBlocks.rend())
    givenBlocks.erase(std::next(Block).base());
  if (FreeShaderMemoryCallback)
    FreeShaderMemoryCallback(CallbackHandle, Kind, Allocation);
}

void ZGPUCompiler::Context::takeBack(OutputRecord *Output) {
  if (!Output)
    return;
  // A block that isn't in the list is not released, but the record is emptied all the same.
  const auto Block = llvm::find_if(
      givenBlocks, [&](const GivenBlock &Block) { return Block.address == Output->address; });
  if (Block != givenBlocks.end())
    release(Block->kind, Block->allocation);
  *Output = {};
}

void ZGPUCompiler::Context::releaseAll() {
  // release searches from the back and so erases this very entry, which lets the loop end.
  while (!givenBlocks.empty())
    if (givenBlocks.back().address)
      release(givenBlocks.back().kind, givenBlocks.back().allocation);
    else
      givenBlocks.pop_back(); // the thread has ended while the driver was asked for it
}

void ZGPUCompiler::Context::print(const llvm::Twine &Text) const {
  if (!DebugStringCallback)
    return;
  llvm::SmallString<256> Memory;
  DebugStringCallback(CallbackHandle, Text.toNullTerminatedStringRef(Memory).data());
}
