/*
 * Keeps named pass timers in an extension of the current LLVM context, and hands them out only
 * while that context's timing record or LLVM's own switch asks for times. getPassTimer creates the
 * shared group and each timer on demand. printPassTimers looks the same group up without creating
 * it, prints it and resets its times.
 */
#include "Foundation/PassTimers.h"
#include "Foundation/Context.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/IR/PassTimingInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

struct PassTimers {
  // Declared before Timers and so destroyed after them: a timer still reports to its group when it
  // dies.
  TimerGroup Group{"pass", "... Pass execution timing report ..."};
  StringMap<std::unique_ptr<Timer>> Timers;

  // LLVM prints what a group still holds when its last timer goes.
  ~PassTimers() {
    for (auto &Entry : Timers)
      Entry.second->clear();
  }
};

} // namespace

static bool wantsTimers(LLVMContext &Context) {
  auto *Record = static_cast<const char *>(getContextSlot(Context, ContextSlot::TimingRecord));
  return TimePassesIsEnabled || (Record && *Record == 1);
}

bool arePassesTimed() {
  LLVMContext *Context = getReplacementGlobalContext();
  return Context && wantsTimers(*Context);
}

Timer *getPassTimer(StringRef Name) {
  LLVMContext *Context = getReplacementGlobalContext();
  if (!Context || !wantsTimers(*Context))
    return nullptr;
  auto &Timers = getOrCreateExtension<PassTimers>(*Context, ContextObject::PassTimers);
  std::unique_ptr<Timer> &T = Timers.Timers[Name];
  if (!T)
    T = std::make_unique<Timer>(Name, Name, Timers.Group);
  return T.get();
}

void printPassTimers(LLVMContext &Context, raw_ostream &OS) {
  if (void *Timers = getExtensionEntry(Context, ContextObject::PassTimers))
    static_cast<PassTimers *>(Timers)->Group.print(OS, /*ResetAfterPrint=*/true);
}

} // namespace zgpu
