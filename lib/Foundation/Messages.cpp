#include "Foundation/Messages.h"
#include "Foundation/Context.h"
#include "Foundation/Recovery.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {
namespace {

/// The driver that the thread works for.
const AssertionSink *findListener() {
  LLVMContext *Context = getReplacementGlobalContext();
  return Context ? static_cast<const AssertionSink *>(
                       getContextSlot(*Context, ContextSlot::AssertionSink))
                 : nullptr;
}

class MessageStream : public raw_ostream {
public:
  MessageStream() : raw_ostream(/*Unbuffered=*/true) {}

private:
  void write_impl(const char *Text, size_t Size) override {
    static thread_local std::string Line;
    const AssertionSink *Listener = findListener();
    if (!Listener) {
      errs().write(Text, Size);
      return;
    }
    Line.append(Text, Size);
    for (size_t End; (End = Line.find('\n')) != std::string::npos; Line.erase(0, End + 1))
      Listener->Report(Listener->Handle, Line.substr(0, End).c_str());
  }
  uint64_t current_pos() const override { return 0; }
};

} // namespace

raw_ostream &messages() {
  static MessageStream Stream;
  return Stream;
}

} // namespace zgpu
