//===- UnaliasedBuffers.h - Buffers that no other variable overlaps -------===//
//
// Two storage buffers may be the same memory, unless the shader says otherwise or its language
// does. The program knows that from the variables. The code generator only has the numbers of
// buffers, so the module gets a list of them.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_UNALIASEDBUFFERS_H
#define ZGPU_FOUNDATION_UNALIASEDBUFFERS_H

#include "llvm/ADT/SmallVector.h"
#include <cstdint>

namespace llvm {
class Module;
}

namespace zgpu {

/// Where a buffer is bound: by its slot in heap 0, or as a descriptor.
struct BufferPlace {
  uint32_t Heap, Number;
  bool operator==(const BufferPlace &Other) const {
    return Heap == Other.Heap && Number == Other.Number;
  }
  bool operator<(const BufferPlace &Other) const {
    return Heap != Other.Heap ? Heap < Other.Heap : Number < Other.Number;
  }
};

void addUnaliasedBuffer(llvm::Module &M, BufferPlace Place);
llvm::SmallVector<BufferPlace, 4> getUnaliasedBuffers(const llvm::Module &M);

} // namespace zgpu

#endif
