#include "Foundation/Context.h"
#include "llvm/IR/DiagnosticInfo.h"
#include "llvm/IR/DiagnosticPrinter.h"
#include "llvm/Support/raw_ostream.h"
#include <cassert>
#include <typeinfo>

using namespace llvm;

namespace zgpu {

static thread_local LLVMContext *CurrentContext;

LLVMContext *getReplacementGlobalContext() { return CurrentContext; }

void setReplacementGlobalContext(LLVMContext *Context) { CurrentContext = Context; }

LLVMContext &getGlobalContext() {
  if (!CurrentContext)
    assert(0 && "ReplacementGlobalContext not set?");
  return *CurrentContext;
}

ContextExt &ext(LLVMContext &Context) {
  const DiagnosticHandler *Handler = Context.getDiagHandlerPtr();
  // ContextExt is final, so this is exact; a cast would cost ten times as much.
  if (LLVM_LIKELY(Handler && typeid(*Handler) == typeid(ContextExt)))
    return *static_cast<ContextExt *>(const_cast<DiagnosticHandler *>(Handler));
  auto New = std::make_unique<ContextExt>(Context);
  ContextExt &Ext = *New;
  Context.setDiagnosticHandler(std::move(New));
  return Ext;
}

ContextExt::~ContextExt() {
  for (auto &Entry : Objects)
    if (Entry.Object)
      Entry.Delete(Entry.Object);
  if (CurrentContext == &Context)
    CurrentContext = nullptr;
}

bool ContextExt::handleDiagnostics(const DiagnosticInfo &Info) {
  if (Info.getSeverity() == DS_Error && FirstError.empty()) {
    raw_string_ostream Stream(FirstError);
    DiagnosticPrinterRawOStream Printer(Stream);
    Info.print(Printer);
  }
  return true;
}

std::string ContextExt::takeError() { return std::exchange(FirstError, {}); }

void *getContextSlot(LLVMContext &Context, ContextSlot Slot) {
  return ext(Context).Slots[unsigned(Slot)];
}

void setContextSlot(LLVMContext &Context, ContextSlot Slot, void *Pointer) {
  ext(Context).Slots[unsigned(Slot)] = Pointer;
}

void *getExtensionEntry(LLVMContext &Context, ContextObject Kind) {
  return ext(Context).Objects[unsigned(Kind)].Object;
}

void setExtensionEntry(LLVMContext &Context, ContextObject Kind, void *Object,
                       void (*Delete)(void *)) {
  auto &Entry = ext(Context).Objects[unsigned(Kind)];
  if (Entry.Object)
    Entry.Delete(Entry.Object);
  Entry = {Object, Delete};
}

const TargetTriple &getTargetTriple(LLVMContext &Context) { return ext(Context).Triple; }

void setTargetTriple(LLVMContext &Context, StringRef Text, bool KeepFloatFlag) {
  ContextExt &Ext = ext(Context);
  Ext.Triple = TargetTriple(Text);
  Ext.FPRoundingMode = 0; // no triple asks for another one
  if (!KeepFloatFlag)
    Ext.GPUFloatSemantics = Ext.Triple.isGPU();
}

unsigned getContextFPRoundingMode(LLVMContext &Context) { return ext(Context).FPRoundingMode; }

bool useGPUFloatSemantics(LLVMContext &Context) { return ext(Context).GPUFloatSemantics; }

} // namespace zgpu
