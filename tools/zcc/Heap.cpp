//===- Heap.cpp - How the command uses memory ------------------------------===//
//
// A compile makes and deletes a hundred thousand small objects, most of them LLVM's. Here `new` and
// `delete` take a few instructions: a deleted block waits in the list of its size until the next
// object of that size wants it. So memory that was needed once stays with the process, which suits
// a command. The library leaves the heap to the app that it lives in.
//
//===----------------------------------------------------------------------===//

#include "Heap.h"
#include "llvm/Support/Compiler.h"
#include "llvm/Support/MathExtras.h"
#include <cstdlib>
#include <malloc.h>
#include <new>
#include <sys/mman.h>
#include <unistd.h>

using namespace llvm;

void zgpu::useLargePages() {
#if defined(__GLIBC__) && defined(MADV_HUGEPAGE)
  constexpr size_t LargePage = 2 << 20, Heap = 256 << 20;
  mallopt(M_MMAP_THRESHOLD, 32 << 20); // large arrays, too, shall come from the heap
  mallopt(M_TRIM_THRESHOLD, Heap);
  mallopt(M_TOP_PAD, Heap); // reserves addresses, not memory
  void *Trigger = malloc(LargePage);
  uintptr_t Begin = alignTo(reinterpret_cast<uintptr_t>(Trigger), LargePage);
  uintptr_t End = reinterpret_cast<uintptr_t>(sbrk(0));
  if (Trigger && Begin < End && End - Begin <= 2 * Heap)
    madvise(reinterpret_cast<void *>(Begin), End - Begin, MADV_HUGEPAGE);
  free(Trigger);
#endif
}

#if !__has_feature(address_sanitizer)

namespace {

/// Each block has the number of its list in front of it. 0: it came from malloc.
using ListNumber = size_t;
constexpr size_t Alignment = 16, Before = Alignment - sizeof(ListNumber);
constexpr ListNumber NumLists = 64;

/// Of a thread. Blocks may change from one to another.
struct SmallBlocks {
  struct FreeBlock {
    FreeBlock *Next;
  };
  FreeBlock *Free[NumLists + 1]; ///< by their length in units of Alignment, the number included
  char *Next, *End;              ///< what no block was cut from yet
};

thread_local SmallBlocks Blocks;

char *allocateFromHeap(size_t Size) {
  for (;;) {
    if (void *Memory = malloc(Size))
      return static_cast<char *>(Memory);
    const std::new_handler Handler = std::get_new_handler();
    if (!Handler)
      throw std::bad_alloc();
    Handler();
  }
}

void *mark(char *Block, ListNumber Number) {
  *reinterpret_cast<ListNumber *>(Block) = Number;
  return Block + sizeof(ListNumber);
}

LLVM_ATTRIBUTE_NOINLINE void *allocateLarge(size_t Size) {
  if (Size > SIZE_MAX - Alignment)
    throw std::bad_alloc();
  return mark(allocateFromHeap(Size + Alignment) + Before, 0);
}

LLVM_ATTRIBUTE_NOINLINE void fetchMemory() {
  constexpr size_t Supply = 1 << 20;
  char *const Memory = allocateFromHeap(Supply);
  Blocks.Next = Memory + Before;
  Blocks.End = Memory + Supply;
}

} // namespace

void *operator new(size_t Size) {
  if (Size > NumLists * Alignment - sizeof(ListNumber))
    return allocateLarge(Size);
  const ListNumber Number = divideCeil(Size + sizeof(ListNumber), Alignment);
  if (SmallBlocks::FreeBlock *Block = Blocks.Free[Number]) {
    Blocks.Free[Number] = Block->Next;
    return Block;
  }
  if (size_t(Blocks.End - Blocks.Next) < Number * Alignment)
    fetchMemory();
  return mark(std::exchange(Blocks.Next, Blocks.Next + Number * Alignment), Number);
}

void operator delete(void *Memory) noexcept {
  if (!Memory)
    return;
  const ListNumber Number = static_cast<ListNumber *>(Memory)[-1];
  if (!Number)
    return free(static_cast<char *>(Memory) - Alignment);
  Blocks.Free[Number] = new (Memory) SmallBlocks::FreeBlock{Blocks.Free[Number]};
}

void operator delete(void *Memory, size_t) noexcept { operator delete(Memory); }

#endif
