//===- LLVMOptions.cpp - Switches of LLVM's own ---------------------------===//

#include "Request/Options/LLVMOptions.h"
#include "Foundation/Entry.h"
#include "Foundation/LLVMSwitches.h"
#include "Request/CompileData.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/Regex.h"
#include <mutex>

using namespace llvm;

namespace {

/// The value that a switch had before.
class FormerValue {
public:
  FormerValue(cl::Option &O, const zcc::CompileData &Setter)
      : O(&O), Setter(&Setter), WasGiven(O.getNumOccurrences()) {
    withValue([&](auto &Option, auto &Former) { Former = Option.getValue(); });
  }
  void restore() {
    O->reset();
    // As a word of the command line, since some switches tell others what they are. One that nobody
    // has given before doesn't count.
    withValue([&](auto &, auto &Former) {
      O->addOccurrence(0, O->ArgStr, std::to_string(Former), /*MultiArg=*/!WasGiven);
    });
  }
  bool isKnown() {
    bool Known = false;
    withValue([&](auto &, auto &) { Known = true; });
    return Known;
  }
  cl::Option *O;
  const zcc::CompileData *Setter; ///< the last request that has set the switch

private:
  /// LLVM's interface gives no values. Those of other types go back to their defaults.
  template <typename Action> void withValue(Action Act) {
    if (auto *Option = dynamic_cast<cl::opt<bool> *>(O))
      Act(*Option, Flag);
    else if (auto *Option = dynamic_cast<cl::opt<bool, true> *>(O))
      Act(*Option, Flag);
    else if (auto *Option = dynamic_cast<cl::opt<int> *>(O))
      Act(*Option, Number);
    else if (auto *Option = dynamic_cast<cl::opt<unsigned> *>(O))
      Act(*Option, Count);
  }

  bool WasGiven;
  bool Flag = false;
  int Number = 0;
  unsigned Count = 0;
};

std::mutex Lock;
unsigned NumRequests; ///< that have set some
std::vector<FormerValue> FormerValues;

} // namespace

/// These print something and end the process.
static bool endsProcess(StringRef Name) {
  return StringSwitch<bool>(Name)
      .Cases("h", "help", "help-list", "help-hidden", "help-list-hidden", "version", true)
      .Default(false);
}

/// LLVM would complain on standard error, or end the request.
static bool isValid(cl::Option &Option, bool HasValue, StringRef Value) {
  const cl::ValueExpected Expected = Option.getValueExpectedFlag();
  if (HasValue ? Expected == cl::ValueDisallowed : Expected == cl::ValueRequired)
    return false;
  if (Option.ArgStr.startswith("pass-remarks") && !Value.empty() && !Regex(Value).isValid())
    return false;
  if (dynamic_cast<cl::opt<bool> *>(&Option) || dynamic_cast<cl::opt<bool, true> *>(&Option))
    return StringSwitch<bool>(Value)
        .Cases("", "true", "TRUE", "True", "1", true)
        .Cases("false", "FALSE", "False", "0", true)
        .Default(false);
  uint64_t Count;
  int64_t Number;
  if (dynamic_cast<cl::opt<unsigned> *>(&Option))
    return !Value.getAsInteger(0, Count) && Count <= UINT32_MAX;
  if (dynamic_cast<cl::opt<int> *>(&Option))
    return !Value.getAsInteger(0, Number) && Number == int(Number);
  return true;
}

static void set(cl::Option &Option, StringRef Name, StringRef Value, const zcc::CompileData &Data) {
  const zgpu::HeldLock<std::mutex> Guard(Lock);
  const auto Known = find_if(FormerValues, [&](const FormerValue &F) { return F.O == &Option; });
  if (Known != FormerValues.end()) {
    Known->Setter = &Data;
  } else {
    FormerValue Former(Option, Data);
    if (Option.getNumOccurrences() && !Former.isKnown())
      return; // the application's own, and lost if it changed
    FormerValues.push_back(Former);
  }
  // As a further value of the same argument, it may come in each request.
  const bool IsRepeated = Option.getNumOccurrences() > 0;
  Option.addOccurrence(0, Name, Value, IsRepeated);
  zgpu::noteSwitchesChange();
}

void zcc::applyLLVMOptions(ArrayRef<const char *> Arguments, CompileData &Data) {
  const StringMap<cl::Option *> &Options = cl::getRegisteredOptions();
  for (const char *Argument : Arguments) {
    StringRef Text = Argument ? Argument : "";
    if (!Text.consume_front("-"))
      continue;
    Text = Text.ltrim('-');
    const size_t Equals = Text.find('=');
    const StringRef Name = Text.take_front(Equals);
    const StringRef Value = Equals == StringRef::npos ? "" : Text.drop_front(Equals + 1);
    cl::Option *Option = Options.lookup(Name);
    if (!Option || Option->isPositional() || endsProcess(Name) ||
        !isValid(*Option, Equals != StringRef::npos, Value))
      continue;
    if (!std::exchange(Data.hasSetLLVMOptions, true)) {
      const zgpu::HeldLock<std::mutex> Guard(Lock);
      ++NumRequests;
    }
    set(*Option, Name, Value, Data);
  }
}

void zcc::releaseLLVMOptions(CompileData &Data) {
  if (!std::exchange(Data.hasSetLLVMOptions, false))
    return;
  const zgpu::HeldLock<std::mutex> Guard(Lock);
  if (Data.ClientID == RequestKind::CommandLineOpts)
    erase_if(FormerValues, [&](const FormerValue &F) { return F.Setter == &Data; });
  if (--NumRequests)
    return;
  for (FormerValue &Former : FormerValues)
    Former.restore();
  FormerValues.clear();
  zgpu::noteSwitchesChange();
}
