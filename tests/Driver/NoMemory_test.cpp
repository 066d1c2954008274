//===- NoMemory_test.cpp - Requests in a process without memory -----------===//
//
// Lets an allocation fail that the library makes, or all from one on. Each request must be
// answered, and a later one must bring what it always brings, in the same context and in others.
//
// Each try is a process of its own that has never compiled before: what is made once, at the first
// compile, is the most delicate.
//
//   no-memory.sh BUILD        tries a thousand places, each in both ways
//
//===----------------------------------------------------------------------===//

#include "RightRequests.h"
#include <cerrno>
#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

#ifndef __SANITIZE_ADDRESS__
#if __has_feature(address_sanitizer)
#define __SANITIZE_ADDRESS__
#endif
#endif

#ifndef __SANITIZE_ADDRESS__ // it has allocation functions of its own

using namespace right;

extern "C" {
void *__libc_malloc(size_t);
void *__libc_calloc(size_t, size_t);
void *__libc_realloc(void *, size_t);
void *__libc_memalign(size_t, size_t);
}

namespace {

/// The allocations of the library, while it is watched.
struct {
  bool IsWatched, FailsOn;
  long Count, FailAt;
} Memory;

bool fails() {
  if (!Memory.IsWatched || Client::IsCalled)
    return false;
  const long Number = Memory.Count++;
  if (Memory.FailsOn ? Number < Memory.FailAt : Number != Memory.FailAt)
    return false;
  errno = ENOMEM;
  return true;
}

} // namespace

extern "C" {
void *malloc(size_t Size) { return fails() ? nullptr : __libc_malloc(Size); }
void *calloc(size_t Count, size_t Size) { return fails() ? nullptr : __libc_calloc(Count, Size); }
void *realloc(void *Old, size_t Size) { return fails() ? nullptr : __libc_realloc(Old, Size); }
void *aligned_alloc(size_t Alignment, size_t Size) {
  return fails() ? nullptr : __libc_memalign(Alignment, Size);
}
}

namespace {

size_t hash(const Files &Made) {
  const std::hash<std::string> Hash;
  return Hash(Made.Shaders[0]) ^ 3 * Hash(Made.Shaders[1]) ^ 5 * Hash(Made.Program);
}

/// What a process finds out.
struct Finding {
  long Count = 0;
  size_t SameContext = 0, OtherContext = 0;
};

/// Compiles in a context whose library has no memory at one place, then twice with memory.
Finding compileWithout(long FailAt, bool FailsOn) {
  Finding F;
  Memory = {false, FailsOn, 0, FailAt};
  Client Driver;
  auto tryRequest = [&](const Request &R) {
    Memory.IsWatched = true;
    const bool IsDone = Driver.compile(R.get());
    Memory.IsWatched = false;
    return IsDone;
  };
  std::string Shaders[2];
  for (int I = 0; I != 2; ++I)
    if (const auto R = makeShaderRequest(I); tryRequest(*R) && R->Answer) {
      auto *Shader = static_cast<const IRShader *>(R->Answer);
      Shaders[I].assign(static_cast<const char *>(Shader->container), Shader->containerSize);
    }
  if (!Shaders[0].empty() && !Shaders[1].empty())
    tryRequest(*makeLinkRequest(Shaders));
  Memory.IsWatched = true;
  Driver.tryContext({});
  Memory.IsWatched = false;
  F.Count = Memory.Count;
  F.SameContext = hash(makeFiles(Driver));
  Client New;
  F.OtherContext = hash(makeFiles(New));
  return F;
}

/// Runs it in a new process. Nothing when that dies.
std::optional<Finding> tryIt(long FailAt, bool FailsOn) {
  int Pipe[2];
  if (pipe(Pipe))
    return std::nullopt;
  const pid_t Child = fork();
  if (!Child) {
    alarm(120);
    const Finding F = compileWithout(FailAt, FailsOn);
    _exit(write(Pipe[1], &F, sizeof F) != sizeof F);
  }
  close(Pipe[1]);
  Finding F;
  const bool IsRead = read(Pipe[0], &F, sizeof F) == sizeof F;
  close(Pipe[0]);
  int Status;
  waitpid(Child, &Status, 0);
  return IsRead && !Status ? std::optional(F) : std::nullopt;
}

TEST(NoMemory, RequestsFailAndNothingElse) {
  constexpr long Never = -1;
  const auto Usual = tryIt(Never, false);
  ASSERT_TRUE(Usual);
  ASSERT_EQ(Usual->SameContext, Usual->OtherContext);
  ASSERT_GT(Usual->Count, 1000);

  const char *Asked = getenv("PLACES"), *First = getenv("FIRST_PLACE"),
             *Step = getenv("PLACE_STEP");
  const long Places = Asked ? atol(Asked) : 12;
  for (long Place = First ? atol(First) : 0; Place < Places; Place += Step ? atol(Step) : 1)
    for (bool FailsOn : {false, true}) {
      const long FailAt = Usual->Count * Place / Places;
      SCOPED_TRACE("allocation " + std::to_string(FailAt) + (FailsOn ? " and all behind it" : ""));
      const auto F = tryIt(FailAt, FailsOn);
      EXPECT_TRUE(F) << "the process died";
      if (!F)
        continue;
      EXPECT_EQ(F->SameContext, Usual->SameContext);
      EXPECT_EQ(F->OtherContext, Usual->SameContext);
    }
}

} // namespace

#endif
