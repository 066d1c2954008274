#include "Foundation/DeepStack.h"
#include "llvm/Support/Compiler.h"
#include <cstddef>
#include <exception>
#include <sys/mman.h>
#include <ucontext.h>

using namespace llvm;

namespace zgpu {

namespace {

/// Address space for a stack. Only what has been used takes memory.
class StackMemory {
public:
  StackMemory() {
    constexpr size_t Guard = 1 << 16; // at the low end, where a stack stops
    void *Memory = mmap(nullptr, Size, PROT_READ | PROT_WRITE,
                        MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_STACK, -1, 0);
    if (Memory == MAP_FAILED)
      return;
    Begin = static_cast<char *>(Memory);
    mprotect(Begin, Guard, PROT_NONE);
  }
  ~StackMemory() {
    if (Begin)
      munmap(Begin, Size);
  }
  StackMemory(const StackMemory &) = delete;
  StackMemory &operator=(const StackMemory &) = delete;

  explicit operator bool() const { return Begin; }
  bool contains(const void *Address) const { return Address >= Begin && Address < Begin + Size; }
  stack_t get() const { return {Begin, 0, Size}; }
  void giveBackPages() const { madvise(Begin, Size, MADV_DONTNEED); }

private:
  static constexpr size_t Size = size_t(256) << 20;
  char *Begin = nullptr;
};

struct Visit {
  function_ref<void()> Work;
  ucontext_t Caller, Inside;
  std::exception_ptr Failure; // can't get through the frame where a stack begins
};

} // namespace

static thread_local Visit *Beginning;

[[maybe_unused]] static void begin() { // the sanitizer leaves it out
  Visit &V = *Beginning;
  try {
    V.Work();
  } catch (...) {
    V.Failure = std::current_exception();
  }
}

void runOnDeepStack(function_ref<void()> Work) {
#if LLVM_ADDRESS_SANITIZER_BUILD
  Work(); // it knows the thread's stack only
#else
  // It stays with the thread: a jump may lead out of Work, and nobody comes by here then.
  static thread_local const StackMemory Stack;
  Visit V{Work, {}, {}, nullptr};
  if (!Stack || Stack.contains(&V) || getcontext(&V.Inside)) {
    Work();
    return;
  }
  V.Inside.uc_stack = Stack.get();
  V.Inside.uc_link = &V.Caller;
  makecontext(&V.Inside, begin, 0);
  Beginning = &V;
  swapcontext(&V.Caller, &V.Inside);
  Stack.giveBackPages();
  if (V.Failure)
    std::rethrow_exception(V.Failure);
#endif
}

} // namespace zgpu
