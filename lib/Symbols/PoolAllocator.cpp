//===- PoolAllocator.cpp - Memory that a compile gives back in one step ----===//
//
// A block is cut off the newest page by moving an offset. Pages that a pop releases
// wait in a list for the next compile; what is larger than a page goes back to the
// heap at once.
//
//===----------------------------------------------------------------------===//

#include "Symbols/PoolAllocator.h"
#include "Foundation/Messages.h"
#include "llvm/Support/MathExtras.h"
#include "llvm/Support/raw_ostream.h"
#include <cassert>
#include <cstdlib>

using namespace llvm;

namespace zcc {

static thread_local PoolAllocator *threadPool = nullptr;

PoolAllocator *GetThreadPoolAllocator() {
  assert(threadPool != NULL);
  return threadPool;
}

void setThreadPoolAllocator(PoolAllocator *Pool) { threadPool = Pool; }

PoolAllocator::PoolAllocator(uint64_t RequestedPageSize, uint64_t RequestedAlignment)
    : PageSize(std::max<uint64_t>(RequestedPageSize, 4096)),
      Alignment(PowerOf2Ceil(std::max<uint64_t>(RequestedAlignment & ~uint64_t(7), 8))),
      HeaderSkip(alignTo(sizeof(PageHeader), Alignment)), Offset(PageSize) {
  pushBaseMark();
}

PoolAllocator::~PoolAllocator() { releaseFreePages(); }

void PoolAllocator::push() {
  Marks.push_back({Offset, InUseList});
  Offset = PageSize; // what the mark protects stays apart from what comes now
}

void PoolAllocator::pop() {
  if (Marks.empty())
    return;
  Mark Last = Marks.back();
  Marks.pop_back();
  Offset = Last.Offset;
  while (InUseList != Last.InUse) {
    PageHeader *Page = InUseList;
    InUseList = Page->Next;
    if (Page->PageCount > 1) {
      std::free(Page);
      continue;
    }
    Page->Next = FreeList;
    FreeList = Page;
  }
  const auto &stack = Marks;
  const PageHeader *inUseList = InUseList;
  assert(!stack.empty() || !inUseList);
}

void PoolAllocator::popAll() {
  while (!Marks.empty())
    pop();
  const PageHeader *inUseList = InUseList;
  assert(!inUseList);
  pushBaseMark();
}

void PoolAllocator::pushBaseMark() {
  if (!Marks.empty())
    return;
  Offset = PageSize;
  Marks.push_back({PageSize, nullptr});
}

void PoolAllocator::releaseFreePages() {
  while (PageHeader *Page = FreeList) {
    FreeList = Page->Next;
    std::free(Page);
  }
}

void *PoolAllocator::allocateInNewPage(size_t Size) {
  const std::vector<Mark> &stack = Marks;
  assert(!stack.empty());

  if (Size > SIZE_MAX - HeaderSkip - PageSize)
    return nullptr;
  bool OwnBlock = HeaderSkip + Size > PageSize;
  PageHeader *Page = OwnBlock ? nullptr : FreeList;
  if (Page)
    FreeList = Page->Next;
  else
    Page = static_cast<PageHeader *>(
        std::aligned_alloc(Alignment, alignTo(OwnBlock ? HeaderSkip + Size : PageSize, Alignment)));
  if (!Page)
    return nullptr;

  *Page = {InUseList, OwnBlock ? divideCeil(HeaderSkip + Size, PageSize) : 1};
  InUseList = Page;
  Offset = OwnBlock ? PageSize : alignTo(HeaderSkip + Size, Alignment);
  return reinterpret_cast<char *>(Page) + HeaderSkip;
}

TString *NewPoolTString(StringRef Text) {
  void *Memory = GetThreadPoolAllocator()->allocate(sizeof(TString));
  if (!Memory) {
    zgpu::messages() << "Could not allocate pool memory for a TString\n";
    zgpu::failAllocation();
  }
  return new (Memory) TString(Text.data(), Text.size());
}

} // namespace zcc
