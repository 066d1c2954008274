//===- LLVMOptions.cpp - Switches of LLVM's own ---------------------------===//

#include "Request/Options/LLVMOptions.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/ADT/StringSwitch.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

std::recursive_mutex &zcc::getOptionStringLock() {
  static std::recursive_mutex Lock;
  return Lock;
}

/// These print something and end the process.
static bool endsProcess(StringRef Name) {
  return StringSwitch<bool>(Name)
      .Cases("h", "help", "help-list", "help-hidden", "help-list-hidden", "version", true)
      .Default(false);
}

void zcc::applyLLVMOptions(ArrayRef<const char *> Arguments) {
  const std::lock_guard<std::recursive_mutex> Guard(getOptionStringLock());
  const StringMap<cl::Option *> &Options = cl::getRegisteredOptions();

  for (const char *Argument : Arguments) {
    StringRef Text = Argument ? Argument : "";
    if (!Text.consume_front("-"))
      continue;
    Text = Text.ltrim('-');
    const size_t Equals = Text.find('=');
    const StringRef Name = Text.take_front(Equals);
    cl::Option *Option = Options.lookup(Name);
    if (!Option || Option->isPositional() || endsProcess(Name))
      continue;
    const bool HasValue = Equals != StringRef::npos;
    if (!HasValue && Option->getValueExpectedFlag() == cl::ValueRequired)
      continue;
    if (HasValue && Option->getValueExpectedFlag() == cl::ValueDisallowed)
      continue;
    // As a further value of the same argument, it may come in each request.
    const bool IsRepeated = Option->getNumOccurrences() > 0;
    Option->addOccurrence(0, Name, HasValue ? Text.drop_front(Equals + 1) : "", IsRepeated);
  }
}
