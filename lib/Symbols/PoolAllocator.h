//===- PoolAllocator.h - Memory that a compile gives back in one step ------===//
//
// The GLSL front end, its types, its tree and its symbols take their memory from a
// pool and never free a single object. A compile sets a mark when it starts and pops
// it when it ends, also when a failed check ended it. Each thread knows the pool of
// the context that it works for, so containers and strings need no argument.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_POOLALLOCATOR_H
#define ZCC_SYMBOLS_POOLALLOCATOR_H

#include "Foundation/Entry.h"
#include "llvm/ADT/StringRef.h"
#include <cassert>
#include <cstddef>
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace zcc {

class PoolAllocator {
public:
  /// Contexts ask for pages of 32768 bytes and blocks at multiples of 16. At least 4096 and 8.
  explicit PoolAllocator(uint64_t PageSize = 32768, uint64_t Alignment = 16);
  /// All marks must have been popped, by popAll.
  ~PoolAllocator();
  PoolAllocator(const PoolAllocator &) = delete;
  PoolAllocator &operator=(const PoolAllocator &) = delete;

  /// Memory that isn't cleared; null when there is none left.
  void *allocate(size_t Size) {
    if (Offset >= PageSize || Size > PageSize - Offset)
      return allocateInNewPage(Size);
    void *Block = reinterpret_cast<char *>(InUseList) + Offset;
    Offset = (Offset + Size + Alignment - 1) & -Alignment;
    return Block;
  }

  /// Sets a mark. What is allocated from now on goes away with the pop of this mark.
  void push();
  /// Without a mark this does nothing.
  void pop();
  /// Pops all marks and leaves the pool as it was made.
  void popAll();
  void pushBaseMark();
  /// Gives the pages that wait for another use back to the heap.
  void releaseFreePages();

private:
  /// Stands at the start of each page, and of each larger block that one request got for itself.
  struct PageHeader {
    PageHeader *Next;
    uint64_t PageCount;
  };
  struct Mark {
    uint64_t Offset;
    PageHeader *InUse;
  };

  void *allocateInNewPage(size_t Size);

  uint64_t PageSize;
  uint64_t Alignment;  ///< a power of two
  uint64_t HeaderSkip; ///< where the first block of a page begins
  uint64_t Offset;     ///< of the next block; PageSize when the next block needs a new page
  PageHeader *FreeList = nullptr;
  PageHeader *InUseList = nullptr; ///< newest first
  std::vector<Mark> Marks;
};

/// The pool of the calling thread. Fails a check when it has none.
PoolAllocator *GetThreadPoolAllocator();
/// Binds the calling thread to Pool, or to none.
void setThreadPoolAllocator(PoolAllocator *Pool);

/// Objects of a class that derives from this live in the thread's pool when they are made by `new`.
struct PoolObject {
  static void *operator new(size_t Size) {
    if (void *Memory = GetThreadPoolAllocator()->allocate(Size))
      return Memory;
    zgpu::failAllocation();
  }
  static void *operator new(size_t, void *Place) noexcept { return Place; }
  static void operator delete(void *) noexcept {}
  static void operator delete(void *, void *) noexcept {}
};

/// Lets a standard container keep its elements in the pool that was the thread's when it was made.
template <typename T> struct InPool {
  using value_type = T;

  InPool() : Pool(GetThreadPoolAllocator()) {}
  template <typename U> InPool(const InPool<U> &Other) noexcept : Pool(Other.Pool) {}

  T *allocate(size_t N) {
    void *Memory = N > SIZE_MAX / sizeof(T) ? nullptr : Pool->allocate(N * sizeof(T));
    if (!Memory)
      zgpu::failAllocation();
    return static_cast<T *>(Memory);
  }
  void deallocate(T *, size_t) noexcept {}

  template <typename U> bool operator==(const InPool<U> &Other) const { return Pool == Other.Pool; }
  template <typename U> bool operator!=(const InPool<U> &Other) const { return Pool != Other.Pool; }

  PoolAllocator *Pool;
};

template <typename T> using PoolVector = std::vector<T, InPool<T>>;
using PoolUIntVector = PoolVector<uint32_t>;

/// The strings of the GLSL front end. They are held by pointer and never freed.
using TString = std::basic_string<char, std::char_traits<char>, InPool<char>>;

inline llvm::StringRef toStringRef(const TString &S) { return {S.data(), S.size()}; }

/// A new object of a pool.
template <typename T, typename... Args> T *newInPool(Args &&...A) {
  if (void *Memory = GetThreadPoolAllocator()->allocate(sizeof(T)))
    return new (Memory) T(std::forward<Args>(A)...);
  zgpu::failAllocation();
}

/// A copy of Text in the thread's pool.
TString *NewPoolTString(llvm::StringRef Text);

} // namespace zcc

#endif
