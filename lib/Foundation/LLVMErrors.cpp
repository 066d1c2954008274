//===- LLVMErrors.cpp - Errors that LLVM can't report to its caller -------===//
//
// LLVM has one handler for fatal errors and one for failed allocations, and ends the
// process when there is none. `new` has one, too. An application shares them with us. So
// ours pass on what happens on its threads to the handlers that were there before.
//
// LLVM doesn't say which these are: it can only replace them. But its variables can be
// found. They are the place where our handler stands after it was installed, and a copy of
// LLVM's variables from before has the former handler there.
//
//===----------------------------------------------------------------------===//

#include "Foundation/LLVMErrors.h"
#include "Foundation/Entry.h"
#include "Foundation/Recovery.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/Support/ErrorHandling.h"
#include "llvm/Support/SaveAndRestore.h"
#include "llvm/Support/raw_ostream.h"
#include <atomic>
#include <cstdlib>
#include <link.h>
#include <mutex>
#include <new>
#include <unistd.h>

using namespace llvm;

namespace zgpu {
namespace {

/// A handler and its argument, as they lie in LLVM's library.
struct Handler {
  fatal_error_handler_t Call;
  void *UserData;
};

/// Where the pair stands that LLVM uses, and what stood there before ours.
struct Place {
  Handler *Current;
  Handler Former;
};
Place FatalErrors, FailedAllocations;

void handleFatalError(void *, const char *Reason, bool WithDiagnostics) {
  if (hasRecoveryPoint())
    jumpToRecoveryPoint(Reason);
  if (const Handler Former = FatalErrors.Former; Former.Call)
    return Former.Call(Former.UserData, Reason, WithDiagnostics);
  errs() << "LLVM ERROR: " << Reason << '\n'; // LLVM ends the process when we return
}

void handleFailedAllocation(void *, const char *Reason, bool WithDiagnostics) {
  if (isInsideOfEntry())
    failAllocation();
  if (const Handler Former = FailedAllocations.Former; Former.Call)
    Former.Call(Former.UserData, Reason, WithDiagnostics);
  constexpr char Text[] = "LLVM ERROR: out of memory\n";
  (void)!write(STDERR_FILENO, Text, sizeof Text - 1);
  abort();
}

/// What `new` calls when it has found no memory, and before it tries again.
std::atomic<std::new_handler> FormerNewHandler;
thread_local bool IsPassedOn;

void handleFailedNew() {
  // An application that has installed its own handler behind ours passes on to ours.
  const std::new_handler Former = FormerNewHandler;
  if (isInsideOfEntry() || !Former || IsPassedOn)
    failAllocation();
  const SaveAndRestore<bool> Mark(IsPassedOn, true);
  Former();
}

const Handler OurFatalError = {handleFatalError, &FatalErrors};
const Handler OurFailedAllocation = {handleFailedAllocation, &FailedAllocations};

bool operator==(const Handler &A, const Handler &B) {
  return A.Call == B.Call && A.UserData == B.UserData;
}

/// The variables of the library that Code belongs to.
ArrayRef<void *> findVariables(const void *Code) {
  struct Search {
    uintptr_t Code;
    ArrayRef<void *> Found;
  } S = {reinterpret_cast<uintptr_t>(Code), {}};
  dl_iterate_phdr(
      [](dl_phdr_info *Library, size_t, void *Data) {
        auto &S = *static_cast<Search *>(Data);
        uintptr_t Begin = 0, End = 0, Constants = 0;
        bool IsIt = false;
        for (const ElfW(Phdr) & Part : makeArrayRef(Library->dlpi_phdr, Library->dlpi_phnum)) {
          const uintptr_t Start = Library->dlpi_addr + Part.p_vaddr, Stop = Start + Part.p_memsz;
          if (Part.p_type == PT_LOAD)
            IsIt |= S.Code >= Start && S.Code < Stop;
          if (Part.p_type == PT_LOAD && Part.p_flags & PF_W)
            Begin = Start, End = Stop;
          if (Part.p_type == PT_GNU_RELRO)
            Constants = Stop;
        }
        constexpr uintptr_t Mask = sizeof(void *) - 1;
        Begin = (std::max(Begin, Constants) + Mask) & ~Mask;
        if (IsIt && Begin < End)
          S.Found = {reinterpret_cast<void **>(Begin), (End - Begin) / sizeof(void *)};
        return int(IsIt);
      },
      &S);
  return S.Found;
}

/// Between variables is room that sanitizers let nobody else read.
LLVM_NO_SANITIZE("address") void *readWord(void *const &Word) { return Word; }

/// Puts Ours into its place for the first time. Without memory the next call does it.
void install(void (*Install)(fatal_error_handler_t, void *), const Handler &Ours, Place &P) {
  const ArrayRef<void *> Variables = findVariables(reinterpret_cast<void *>(Install));
  auto *Before = static_cast<void **>(std::malloc(Variables.size() * sizeof(void *)));
  if (!Before)
    return;
  transform(Variables, Before, readWord);
  Install(Ours.Call, Ours.UserData);
  for (size_t I = 0; I + 1 < Variables.size(); ++I) {
    auto makeHandler = [](void *Call, void *UserData) {
      return Handler{reinterpret_cast<fatal_error_handler_t>(Call), UserData};
    };
    if (!(makeHandler(readWord(Variables[I]), readWord(Variables[I + 1])) == Ours))
      continue;
    P.Former = makeHandler(Before[I], Before[I + 1]);
    P.Current = reinterpret_cast<Handler *>(const_cast<void **>(&Variables[I]));
    break;
  }
  std::free(Before);
}

/// The application may have installed another one since.
void ensure(void (*Install)(fatal_error_handler_t, void *), const Handler &Ours, Place &P) {
  if (!P.Current)
    return install(Install, Ours, P);
  if (*P.Current == Ours)
    return;
  P.Former = *P.Current;
  Install(Ours.Call, Ours.UserData);
}

bool areInstalled() {
  return FatalErrors.Current && *FatalErrors.Current == OurFatalError &&
         FailedAllocations.Current && *FailedAllocations.Current == OurFailedAllocation &&
         std::get_new_handler() == handleFailedNew;
}

} // namespace

void hearOfLLVMErrors() {
  if (areInstalled())
    return;
  static std::mutex Lock;
  const std::lock_guard<std::mutex> Guard(Lock);
  ensure(install_fatal_error_handler, OurFatalError, FatalErrors);
  ensure(install_bad_alloc_error_handler, OurFailedAllocation, FailedAllocations);
  if (std::get_new_handler() != handleFailedNew)
    FormerNewHandler = std::set_new_handler(handleFailedNew);
}

} // namespace zgpu
