//===- StreamOut.cpp - Which outputs the hardware writes to buffers -------===//

#include "Program/Stages/StreamOut.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include <tuple>

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Orders captured outputs by slot and then by component, and stores them as arrays of 32-bit words
// in the module's named metadata. The caller sorts before it calls writeStreamOut, which keeps the
// order it is given.
bool compareStreamOutEntries(const StreamOutEntry &A, const StreamOutEntry &B) {
  return std::tie(A.vpcSlot, A.component) < std::tie(B.vpcSlot, B.component);
}

// The lowest set bit is the first slot: a mask of 0b1100 gives 2. An empty mask gives 0.
uint32_t getFirstVpcSlot(const GL_SYMBOL &Output) {
  return Output.VIDMask ? countTrailingZeros(Output.VIDMask) : 0;
}

static void addWords(Module &M, StringRef List, ArrayRef<uint32_t> Words) {
  Constant *Array = ConstantDataArray::get(M.getContext(), Words);
  M.getOrInsertNamedMetadata(List)->addOperand(
      MDNode::get(M.getContext(), ConstantAsMetadata::get(Array)));
}

void writeStreamOut(Module &M, ArrayRef<StreamOutEntry> Sorted,
                    ArrayRef<std::array<uint32_t, 2>> Buffers) {
  addWords(M, ModuleName::StreamoutData, 0u);
  // Creates the list even when nothing is captured; the list of buffers appears only with its
  // first buffer.
  M.getOrInsertNamedMetadata(ModuleName::StreamoutEle);
  for (const StreamOutEntry &E : Sorted)
    addWords(M, ModuleName::StreamoutEle,
             {E.stream, E.vpcSlot, E.component, E.componentCount, E.byteOffset, E.buffer});
  for (const std::array<uint32_t, 2> &Buffer : Buffers)
    addWords(M, ModuleName::StreamoutBuf, Buffer);
}

} // namespace zcc
