#include "Foundation/Entry.h"
#include "Foundation/DeepStack.h"
#include "Foundation/Recovery.h"
#include "llvm/Support/PrettyStackTrace.h"
#include <cfenv>
#include <clocale>
#include <csetjmp>
#include <cstdlib>
#include <cxxabi.h>
#include <new>

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// What is held
//===----------------------------------------------------------------------===//

static thread_local Hold *NewestHold;

Hold::Hold() : Older(NewestHold) { NewestHold = this; }
Hold::~Hold() { NewestHold = Older; }
Hold *Hold::getNewest() { return NewestHold; }

void Hold::giveBackUntil(const Hold *Last) {
  while (NewestHold != Last) {
    Hold &Newest = *NewestHold;
    NewestHold = Newest.Older; // first, so that none is given back twice
    Newest.giveBack();
  }
}

//===----------------------------------------------------------------------===//
// The way in
//===----------------------------------------------------------------------===//

namespace {

/// Constants are folded on this thread, so its rounding mode would get into the shader, its
/// treatment of denormals as well, and a comma in the numbers that it reads. The caller gets all of
/// them back.
class PlainArithmetic {
public:
  PlainArithmetic() {
    fegetenv(&Floats);
    fesetenv(FE_DFL_ENV);
    static const locale_t PlainLocale = newlocale(LC_ALL_MASK, "C", nullptr); // needs no memory
    Locale = uselocale(PlainLocale);
  }
  ~PlainArithmetic() {
    uselocale(Locale);
    fesetenv(&Floats);
  }

private:
  fenv_t Floats;
  locale_t Locale;
};

} // namespace

/// False when Work was left because there was no memory. Nothing in this frame needs a destructor.
static bool runToTheEnd(function_ref<void()> Work, jmp_buf &WayOut) {
  if (setjmp(WayOut))
    return false;
  Work();
  return true;
}

static Ending runAndCatch(function_ref<void()> Work, jmp_buf &WayOut) {
  constexpr Ending OutOfMemory = {Ending::OutOfMemory, "out of memory"};
  try {
    return runToTheEnd(Work, WayOut) ? Ending{Ending::Done, nullptr} : OutOfMemory;
  } catch (CompileAbort &) {
    return {Ending::FailedCheck, RecoveryTable::getCurrentMessage()};
  } catch (abi::__forced_unwind &) { // the thread ends in a function of the driver's
    throw;
  } catch (...) { // more elements than a container can have, or an exception of the driver's
    return OutOfMemory;
  }
}

Ending runEntry(function_ref<void()> Work) {
  const PlainArithmetic Arithmetic;
  jmp_buf WayOut;
  struct Point : RecoveryPoint {
    explicit Point(jmp_buf &WayOut) : RecoveryPoint(nullptr, &WayOut) {}
    ~Point() { IsDone ? leave() : comeBack(); }
    bool IsDone = false;
  } Entry(WayOut);
  const Ending End = runAndCatch(Work, WayOut);
  Entry.IsDone = End.Kind == Ending::Done;
  return End;
}

bool hasMemoryToBegin() {
  constexpr size_t Needed = 8 << 20;
  void *Memory = std::malloc(Needed);
  std::free(Memory);
  return Memory;
}

//===----------------------------------------------------------------------===//
// The way out
//===----------------------------------------------------------------------===//

static RecoveryPoint *findEntry() {
  RecoveryPoint *Point = RecoveryPoint::getCurrent();
  while (Point && !Point->WayOut)
    Point = Point->Outer;
  return Point;
}

bool isInsideOfEntry() { return findEntry(); }

void failAllocation() {
  RecoveryPoint *Entry = findEntry();
  if (!Entry)
    throw std::bad_alloc();
  Hold::giveBackUntil(Entry->Holds);
  jumpAcrossStacks(*Entry->WayOut, 1);
}

//===----------------------------------------------------------------------===//
// The driver's functions
//===----------------------------------------------------------------------===//

DriverCall::DriverCall() : Ours(RecoveryPoint::getCurrent()) { RecoveryPoint::setCurrent(nullptr); }
DriverCall::~DriverCall() { RecoveryPoint::setCurrent(Ours); }

} // namespace zgpu
