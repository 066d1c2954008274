//===- Instrumentation.cpp - The compile log ------------------------------===//

#include "Request/Instrumentation.h"
#include "Request/Options/DataText.h"
#include "llvm/ADT/SmallString.h"

using namespace llvm;
using namespace zcc;

/// What is done with the records of a category.
enum LogAction : uint32_t {
  SendData = 1,  ///< to the callback, as they are
  SendText = 2,  ///< to the callback, data as text
  PrintText = 4, ///< to the driver's messages
};

constexpr size_t BufferSize = 32768;

static uint32_t getActions(const InstrumentationMasks &Masks, uint32_t Categories) {
  uint32_t Actions = 0;
  for (unsigned I = 0; I != 32; ++I)
    if (Categories >> I & 1)
      Actions |= Masks.actions[I];
  return Actions;
}

void Instrumentation::logText(uint32_t Categories, LogRecord Type, const Twine &Text) {
  if (!isEnabled(Categories))
    return;
  SmallString<256> Bytes;
  Text.toVector(Bytes);
  if (Bytes.empty())
    return;
  const uint32_t Actions = getActions(Masks, Categories);
  if (Actions & (SendData | SendText))
    append(Type, /*IsText=*/true, Bytes);
  if (Actions & PrintText)
    Context.print(Bytes);
}

void Instrumentation::logData(uint32_t Categories, LogRecord Type, StringRef Bytes) {
  if (!isEnabled(Categories) || Bytes.empty())
    return;
  const uint32_t Actions = getActions(Masks, Categories);
  if (Actions & SendData)
    append(Type, /*IsText=*/false, Bytes);
  if (!(Actions & (SendText | PrintText)))
    return;
  std::string Text;
  raw_string_ostream OS(Text);
  writeDataText(Bytes, OS, " ", "\n", /*AllowBase64=*/true);
  OS.flush();
  if (Actions & SendText)
    append(Type, /*IsText=*/true, Text);
  if (Actions & PrintText)
    Context.print(Text);
}

void Instrumentation::append(LogRecord Type, bool IsText, StringRef Bytes) {
  if (!Context.InstrumentationCallback)
    return;
  LogBuffer &Buffer = Context.log;
  if (Buffer.type != uint32_t(Type) || Buffer.isText != IsText ||
      Buffer.bytes.size() + Bytes.size() > BufferSize) {
    flush();
    Buffer.type = uint32_t(Type);
    Buffer.isText = IsText;
  }
  Buffer.bytes += Bytes;
}

void Instrumentation::flush() {
  LogBuffer &Buffer = Context.log;
  if (Buffer.bytes.empty())
    return;
  ++Buffer.flushCount;
  const std::string Bytes = std::exchange(Buffer.bytes, {});
  const uint32_t Answer = Context.InstrumentationCallback(
      Context.CallbackHandle, Context.id, Buffer.type, Buffer.isText, Bytes.c_str(), Bytes.size());

  if (Answer & LogAnswer::Stop)
    for (InstrumentationMasks *M : {&Masks, &Context.instrumentation}) {
      M->categories = 0;
      for (unsigned I = 0; I != 32; ++I) {
        M->actions[I] &= ~(SendData | SendText);
        M->categories |= uint32_t(M->actions[I] != 0) << I;
      }
    }
  if (!(Answer & LogAnswer::Cancel))
    return;
  Buffer.isCancelled = true;
  if (CompileData *Running = Context.compile; Running && Running->canBeCancelled) {
    Running->canBeCancelled = false; // once
    assert(false && "Compilation canceled due to callback failure return code");
  }
  Context.print("Compilation canceled due to callback failure return code\n");
}
