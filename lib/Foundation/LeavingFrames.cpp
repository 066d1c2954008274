//===- LeavingFrames.cpp - The way out when there is no memory ------------===//
//
// A failed allocation throws. It comes out of LLVM, which is built without exceptions:
// a table that was growing has its new size and its old rows, a list has a node that is
// linked on one side. The destructors in our own frames would walk over such objects and
// crash. So this exception must pass our frames as it passes those of LLVM: no destructor
// runs and no `catch` sees it, up to the entry.
//
// The unwinder asks a function of the C++ runtime what each frame wants to do. The linker
// puts ours in front of it (`--wrap` in CMakeLists.txt), for this library's frames only.
//
// A static variable of a function that was being made would wait for its maker for ever. So
// we know which ones a thread is making.
//
//===----------------------------------------------------------------------===//

#include "Foundation/LeavingFrames.h"
#include <cstddef>
#include <typeinfo>
#include <unwind.h>

using namespace llvm;

namespace zgpu {

/// The static variables that the thread is making, from the outermost on. The runtime has a word
/// for each.
static constexpr unsigned MaxStatics = 64;
static thread_local uint64_t *StaticsInWork[MaxStatics];
static thread_local unsigned NumStatics;

void giveUpStatics(unsigned NumBefore);

// Its address must be its own, and no other function's frame may be the one that catches.
__attribute__((noinline)) Ending runAndCatchAll(function_ref<void()> Work,
                                                const RecoveryPoint &Entry) {
  const unsigned NumBefore = NumStatics;
  try {
    Work();
    return {Ending::Done, nullptr};
  } catch (CompileAbort &) {
    return {Ending::FailedCheck, RecoveryTable::getCurrentMessage()};
  } catch (...) { // no memory, or more elements than a container can have
    giveUpStatics(NumBefore);
    Hold::giveBackAll(&Entry);
    return {Ending::OutOfMemory, "out of memory"};
  }
}

namespace {

/// What stands in front of a thrown object. The C++ ABI lays it down.
struct ThrownObject {
  const std::type_info *Type;
  void (*Destroy)(void *);
  void (*Handlers[2])();
  ThrownObject *Next;
  int Counts[2];
  void *Places[4];
  _Unwind_Exception Unwinding;
};

/// The runtime's own exceptions: bad_alloc, length_error, system_error.
bool isFromRuntime(_Unwind_Exception_Class Class, _Unwind_Exception *Unwinding) {
  constexpr _Unwind_Exception_Class ThrownByCpp = 0x474E5543432B2B00; // "GNUCC++"
  if (Class != ThrownByCpp)
    return false;
  auto *Thrown = reinterpret_cast<ThrownObject *>(reinterpret_cast<char *>(Unwinding) -
                                                  offsetof(ThrownObject, Unwinding));
  void *Object = Unwinding + 1;
  return typeid(std::exception).__do_catch(Thrown->Type, &Object, 1);
}

} // namespace
} // namespace zgpu

using Personality = _Unwind_Reason_Code(int Version, _Unwind_Action, _Unwind_Exception_Class,
                                        _Unwind_Exception *, _Unwind_Context *);
extern "C" {
Personality __real___gxx_personality_v0;
__attribute__((used)) Personality __wrap___gxx_personality_v0;

int __real___cxa_guard_acquire(uint64_t *Guard);
void __real___cxa_guard_release(uint64_t *Guard);
void __real___cxa_guard_abort(uint64_t *Guard);

/// Shall the thread make the variable?
int __wrap___cxa_guard_acquire(uint64_t *Guard) {
  if (!__real___cxa_guard_acquire(Guard))
    return 0;
  assert(zgpu::NumStatics < zgpu::MaxStatics && "too many static variables need one another");
  zgpu::StaticsInWork[zgpu::NumStatics++] = Guard;
  return 1;
}

void __wrap___cxa_guard_release(uint64_t *Guard) {
  --zgpu::NumStatics;
  __real___cxa_guard_release(Guard);
}

void __wrap___cxa_guard_abort(uint64_t *Guard) {
  --zgpu::NumStatics;
  __real___cxa_guard_abort(Guard);
}
}

void zgpu::giveUpStatics(unsigned NumBefore) {
  while (NumStatics > NumBefore)
    __wrap___cxa_guard_abort(StaticsInWork[NumStatics - 1]);
}

_Unwind_Reason_Code __wrap___gxx_personality_v0(int Version, _Unwind_Action Actions,
                                                _Unwind_Exception_Class Class,
                                                _Unwind_Exception *Thrown, _Unwind_Context *Frame) {
  const bool IsEntry =
      _Unwind_GetRegionStart(Frame) == reinterpret_cast<uintptr_t>(&zgpu::runAndCatchAll);
  if (!IsEntry && zgpu::isInsideOfEntry() && zgpu::isFromRuntime(Class, Thrown))
    return _URC_CONTINUE_UNWIND;
  return __real___gxx_personality_v0(Version, Actions, Class, Thrown, Frame);
}
