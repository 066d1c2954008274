//===- LLVMSwitches.cpp - LLVM's own switches, for the time of a compile --===//

#include "Foundation/LLVMSwitches.h"
#include "llvm/Support/CommandLine.h"
#include <atomic>
#include <mutex>

using namespace llvm;

namespace zgpu {
namespace {

/// A switch that can't be set for a single pass.
template <typename T> class Switch {
public:
  Switch(const char *Name, T Needed)
      : Option(static_cast<cl::opt<T> *>(cl::getRegisteredOptions().lookup(Name))), Needed(Needed) {
  }
  void set(bool UnlessGiven = false) {
    Former = *Option;
    if (!UnlessGiven || !Option->getNumOccurrences())
      Option->setValue(Needed);
  }
  void restore() { Option->setValue(Former); }

private:
  cl::opt<T> *const Option;
  const T Needed;
  T Former = {};
};

/// One whose values only its own file can name.
class ChoiceSwitch {
public:
  ChoiceSwitch(const char *Name, const char *Usual, const char *Needed)
      : Option(cl::getRegisteredOptions().lookup(Name)), Usual(Usual), Needed(Needed) {}
  void set() { choose(Needed); }
  void restore() { choose(Usual); }

private:
  void choose(const char *Value) {
    if (!Option->getNumOccurrences())
      Option->addOccurrence(0, Option->ArgStr, Value, /*MultiArg=*/true); // which isn't counted
  }
  cl::Option *const Option;
  const char *const Usual, *const Needed;
};

struct Switches {
  /// If-conversion runs one expensive instruction for nothing, whatever it costs.
  Switch<bool> SpeculateExpensive{"speculate-one-expensive-inst", false};
  /// A copy of a loop's header in front of the loop gives it two ways in, and fibers that run
  /// different copies of a block don't meet there.
  Switch<bool> DuplicateTails{"tail-dup-placement", false};
  /// How far value numbering looks back for each load. What lies further back than this is hardly
  /// ever found, and in a shader of many loops the search would take half of the whole compile.
  Switch<unsigned> BlocksToSearch{"memdep-block-number-limit", 200};
  /// How often a loop may run that is written out although it can end earlier. Lists and tables of
  /// sixteen elements are searched like that, and without a loop their indices are known.
  Switch<unsigned> RoundsToWriteOut{"unroll-max-upperbound", 16};
  /// The combiner would look through each function for variables that a debugger knows. Those that
  /// become values are told to it then.
  Switch<unsigned> LowerDeclarations{"instcombine-lower-dbg-declare", 0};
  /// Machine code that leaves loops asks only a profile how often blocks run. No shader has one,
  /// but the frequencies would be computed.
  ChoiceSwitch AskFrequencies{"disable-hoisting-to-hotter-blocks", "pgo", "none"};

  void set() {
    SpeculateExpensive.set();
    DuplicateTails.set();
    BlocksToSearch.set(/*UnlessGiven=*/true);
    RoundsToWriteOut.set(/*UnlessGiven=*/true);
    LowerDeclarations.set();
    AskFrequencies.set();
  }
  void restore() {
    SpeculateExpensive.restore();
    DuplicateTails.restore();
    BlocksToSearch.restore();
    RoundsToWriteOut.restore();
    LowerDeclarations.restore();
    AskFrequencies.restore();
  }
};

std::mutex Lock;
unsigned NumThreads;
thread_local unsigned Depth;
std::atomic<uint64_t> NumChanges;

/// Made before the first request.
Switches &getSwitches() {
  static Switches All;
  return All;
}

} // namespace

uint64_t getSwitchesState() { return NumChanges; }
void noteSwitchesChange() { ++NumChanges; }

WorkingSwitches::WorkingSwitches() {
  Switches &All = getSwitches(); // LLVM needs memory when it is asked for the first time
  IsMade = true;
  if (Depth++)
    return;
  const HeldLock<std::mutex> Guard(Lock);
  if (!NumThreads++)
    All.set();
}

void WorkingSwitches::giveBack() {
  if (!IsMade || --Depth)
    return;
  const HeldLock<std::mutex> Guard(Lock);
  if (!--NumThreads)
    getSwitches().restore();
}

} // namespace zgpu
