//===- Entry.h - Where a driver comes in, and leaves without memory -------===//
//
// A driver lives in the process of an application, so nothing that goes wrong here may end it. Its
// calls do their work in runEntry, which comes back even when an allocation has failed:
//
//   if (runEntry([&] { compile(); }).Kind == Ending::OutOfMemory)
//     abandon();
//
// LLVM is built without exceptions. When an allocation fails inside of it, a table has its new size
// and its old rows, or a list has a node that is linked on one side. Such an object can neither be
// used nor destroyed. So the work ends on the spot, in failAllocation:
//
//   1. All frames still stand, and what they hold is given back: each Hold, the newest first.
//   2. longjmp leads back to runEntry. No destructor runs.
//   3. The entry forgets what it was working on. The memory of half-made objects is lost.
//
// Code that runs inside of an entry has three duties:
//
//   - What must be given back in any case is a Hold, such as a lock under which memory is needed.
//   - A table that is made once is a MadeOnce, not a static variable of a function: these have a
//     hidden lock.
//   - The driver's functions are called as DriverFunction. Its frames aren't ours to leave.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_ENTRY_H
#define ZGPU_FOUNDATION_ENTRY_H

#include "llvm/ADT/STLFunctionalExtras.h"

namespace zgpu {

struct RecoveryPoint;

/// How an entry's work came to its end.
struct Ending {
  enum { Done, FailedCheck, OutOfMemory } Kind;
  /// The text of the check. Valid until the thread's next failure.
  const char *Message;
};

/// Runs Work, which may have been called from inside of another entry's work. Needs no memory, and
/// nothing gets out of it, but for the end of a thread: the driver's functions may call
/// pthread_exit.
Ending runEntry(llvm::function_ref<void()> Work);
bool isInsideOfEntry();

/// Work that finds less than a few megabytes isn't begun. What it would have made is lost when
/// memory runs out on the way.
bool hasMemoryToBegin();

/// Ends the work of the thread's entry. Without an entry it throws what `new` throws.
[[noreturn]] void failAllocation();

/// Something that is given back by a destructor, or where the frame that has it is left by a jump.
/// They are local variables.
class Hold {
public:
  Hold(const Hold &) = delete;
  Hold &operator=(const Hold &) = delete;
  /// Gives back what the thread has taken since Last was its newest one.
  static void giveBackUntil(const Hold *Last);
  static Hold *getNewest();

protected:
  Hold();
  ~Hold();
  /// What the destructor does. Mustn't need memory.
  virtual void giveBack() = 0;

private:
  Hold *const Older;
};

/// Holds a mutex.
template <typename MutexT> class HeldLock final : Hold {
public:
  explicit HeldLock(MutexT &Mutex) : Mutex(Mutex) { Mutex.lock(); }
  ~HeldLock() { Mutex.unlock(); }

private:
  void giveBack() override { Mutex.unlock(); }
  MutexT &Mutex;
};

/// While one lives, the thread works for the driver: it has no entry and no recovery point.
class DriverCall {
public:
  DriverCall();
  ~DriverCall();
  DriverCall(const DriverCall &) = delete;
  DriverCall &operator=(const DriverCall &) = delete;

private:
  RecoveryPoint *const Ours;
};

/// A pointer to a function of the driver's.
template <typename FunctionT> class DriverFunction;
template <typename ResultT, typename... ArgumentTs> class DriverFunction<ResultT(ArgumentTs...)> {
public:
  DriverFunction() = default;
  /// Takes pointers, and what becomes one.
  template <typename T> DriverFunction(T Function) : Function(Function) {}
  explicit operator bool() const { return Function; }
  ResultT operator()(ArgumentTs... Arguments) const {
    const DriverCall Call;
    return Function(Arguments...);
  }

private:
  ResultT (*Function)(ArgumentTs...) = nullptr;
};

template <typename T> struct ValueOfDriver { using Type = T; };
template <typename ResultT, typename... ArgumentTs>
struct ValueOfDriver<ResultT (*)(ArgumentTs...)> {
  using Type = DriverFunction<ResultT(ArgumentTs...)>;
};
/// How we keep a value that the driver gives us: functions as DriverFunction, others as they are.
template <typename T> using DriverValue = typename ValueOfDriver<T>::Type;

} // namespace zgpu

#endif
