//===- NoMemory_test.cpp - Requests in a process without memory -----------===//
//
// Lets an allocation fail that the library makes, or all from one on. The request must be answered,
// no block of the driver's may be lost, and the next request must bring what it always brings, in
// the same context and in others.
//
// Each try is a process of its own that has never compiled before: what is made once, at the first
// compile, is the most delicate.
//
//   no-memory.sh BUILD        tries 3,000 places of each kind of request
//
//===----------------------------------------------------------------------===//

#include "EveryRequest.h"
#include <cerrno>

using namespace every;

//===----------------------------------------------------------------------===//
// Memory that runs out
//===----------------------------------------------------------------------===//

namespace {

/// The allocations of the library, while it is watched.
struct {
  bool IsWatched, FailsOn;
  long Count, FailAt;
} Memory;

bool fails() {
  if (!Memory.IsWatched || !Client::IsInLibrary)
    return false;
  const long Number = Memory.Count++;
  if (Memory.FailsOn ? Number < Memory.FailAt : Number != Memory.FailAt)
    return false;
  errno = ENOMEM;
  return true;
}

} // namespace

#ifndef __SANITIZE_ADDRESS__
#if __has_feature(address_sanitizer)
#define __SANITIZE_ADDRESS__
#endif
#endif

#ifdef __SANITIZE_ADDRESS__
// It has allocation functions of its own. Those of C++ call ours, and ask their handler as always.
#include <new>
void *operator new(size_t Size) {
  for (;;) {
    if (void *New = fails() ? nullptr : malloc(Size))
      return New;
    if (!std::get_new_handler())
      throw std::bad_alloc();
    std::get_new_handler()();
  }
}
void *operator new[](size_t Size) { return operator new(Size); }
void *operator new(size_t Size, const std::nothrow_t &) noexcept {
  return fails() ? nullptr : malloc(Size);
}
void operator delete(void *Old) noexcept { free(Old); }
void operator delete[](void *Old) noexcept { free(Old); }
void operator delete(void *Old, size_t) noexcept { free(Old); }
void operator delete[](void *Old, size_t) noexcept { free(Old); }
#else
extern "C" {
void *__libc_malloc(size_t);
void *__libc_calloc(size_t, size_t);
void *__libc_realloc(void *, size_t);
void *__libc_memalign(size_t, size_t);

void *malloc(size_t Size) { return fails() ? nullptr : __libc_malloc(Size); }
void *calloc(size_t Count, size_t Size) { return fails() ? nullptr : __libc_calloc(Count, Size); }
void *realloc(void *Old, size_t Size) { return fails() ? nullptr : __libc_realloc(Old, Size); }
void *aligned_alloc(size_t Alignment, size_t Size) {
  return fails() ? nullptr : __libc_memalign(Alignment, Size);
}
}
#endif

//===----------------------------------------------------------------------===//
// The judge
//===----------------------------------------------------------------------===//

namespace {

class NoMemory : public testing::TestWithParam<Kind> {};

TEST_P(NoMemory, RequestsFailAndNothingElse) {
  const Kind &K = GetParam();
  const std::string Input = prepareInput(K);
  struct Usual {
    long Count;
    size_t Result;
  };
  static Usual &Known = share<Usual>();
  const std::hash<std::string> Hash;
  ASSERT_TRUE(runApart([&] {
    Client Driver;
    Memory = {true, false, 0, -1};
    const std::string Made = K.Run(Driver, Input);
    Known = {Memory.Count, Hash(Made)};
    EXPECT_FALSE(Made.empty()) << Driver.LastLog << Driver.Messages;
  }));

  const char *Asked = getenv("PLACES"), *First = getenv("FIRST_PLACE"),
             *Step = getenv("PLACE_STEP");
  const long Places = std::min(Asked ? atol(Asked) : 4, Known.Count);
  for (long Place = First ? atol(First) : 0; Place < Places; Place += Step ? atol(Step) : 1)
    for (bool FailsOn : {false, true}) {
      const long FailAt = Known.Count * Place / Places;
      SCOPED_TRACE("allocation " + std::to_string(FailAt) + (FailsOn ? " and all behind it" : ""));
      runApart([&] {
        Client Driver;
        Memory = {true, FailsOn, 0, FailAt};
        const std::string Made = K.Run(Driver, Input);
        Memory.IsWatched = false;
        EXPECT_TRUE(Made.empty() || Hash(Made) == Known.Result) << "another result";
        EXPECT_TRUE(!(Driver.Result & zcc::Failed) || Driver.Result == zcc::OutOfMemory)
            << "fails with " << Driver.Result << ": " << Driver.LastLog << Driver.Messages;
        EXPECT_EQ(Driver.NumLost, 0) << "blocks of the driver's are lost";
        EXPECT_EQ(Hash(K.Run(Driver, Input)), Known.Result) << "the next request is wrong";
        Client New;
        EXPECT_EQ(Hash(K.Run(New, Input)), Known.Result) << "another context is wrong";
      });
    }
}

INSTANTIATE_TEST_SUITE_P(Requests, NoMemory, testing::ValuesIn(Kinds),
                         [](const auto &Info) { return std::string(Info.param.Name); });

} // namespace
