#include "Foundation/DeepStack.h"
#include "llvm/Support/Compiler.h"
#include <cstddef>
#include <sys/mman.h>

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
  void *getTop() const { return Begin + Size; }
  /// Most work takes some pages, which stay for the next one.
  void giveBackPages() const {
    constexpr size_t MostKept = size_t(256) << 10;
    unsigned char IsUsed = 1;
    if (mincore(Begin + Size - MostKept, 1, &IsUsed) || IsUsed & 1)
      madvise(Begin, Size, MADV_DONTNEED);
  }

private:
  static constexpr size_t Size = size_t(256) << 20;
  char *Begin = nullptr;
};

} // namespace

/// Calls Function(Argument) on a stack that ends at Top. Exceptions get through, and a thread that
/// ends there runs the destructors of both stacks: the frame says where its caller is.
__attribute__((naked, noinline)) static void callOnStack(void (*Function)(void *), void *Argument,
                                                         void *Top) {
#if defined(__x86_64__)
  asm(R"(
    push %rbp
    .cfi_def_cfa_offset 16
    .cfi_offset %rbp, -16
    mov %rsp, %rbp
    .cfi_def_cfa_register %rbp
    mov %rdx, %rsp
    mov %rdi, %rax
    mov %rsi, %rdi
    call *%rax
    mov %rbp, %rsp
    pop %rbp
    .cfi_def_cfa %rsp, 8
    ret)");
#elif defined(__aarch64__)
  asm(R"(
    stp x29, x30, [sp, #-16]!
    .cfi_def_cfa_offset 16
    .cfi_offset x29, -16
    .cfi_offset x30, -8
    mov x29, sp
    .cfi_def_cfa x29, 16
    mov sp, x2
    mov x8, x0
    mov x0, x1
    blr x8
    mov sp, x29
    .cfi_def_cfa sp, 16
    ldp x29, x30, [sp], #16
    .cfi_def_cfa_offset 0
    ret)");
#else
#error "How does a thread get onto another stack here?"
#endif
}

void runOnDeepStack(function_ref<void()> Work) {
  if (LLVM_ADDRESS_SANITIZER_BUILD) // it knows the thread's stack only
    return Work();
  // It stays with the thread: a jump may lead out of Work, and nobody comes by here then.
  static thread_local const StackMemory Stack;
  if (!Stack || Stack.contains(&Work))
    return Work();
  callOnStack([](void *Work) { (*static_cast<function_ref<void()> *>(Work))(); }, &Work,
              Stack.getTop());
  Stack.giveBackPages();
}

} // namespace zgpu
