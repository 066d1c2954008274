//===- Context.h - The thread's LLVM context and our slots in it ----------===//
//
// Each compile has an LLVMContext of its own, and each thread knows the one it is
// working for. State that must reach code behind LLVM's interfaces hangs on the
// context: eleven pointer slots, six owned objects and the target triple.
//
// All of it lives in the context's diagnostic handler, because LLVM destroys that
// together with the context. So nobody may install another handler.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_CONTEXT_H
#define ZGPU_FOUNDATION_CONTEXT_H

#include "Foundation/TargetTriple.h"
#include "llvm/IR/Attributes.h"
#include "llvm/IR/DiagnosticHandler.h"
#include "llvm/IR/LLVMContext.h"
#include "llvm/IR/ValueHandle.h"
#include <string>

namespace zgpu {

/// The calling thread's current context. Fails a check when there is none.
llvm::LLVMContext &getGlobalContext();
/// The same, or null. Never fails.
llvm::LLVMContext *getReplacementGlobalContext();
void setReplacementGlobalContext(llvm::LLVMContext *Context);

/// Makes a context the thread's own, and gives the former one back at the end.
class ThreadContextScope {
public:
  explicit ThreadContextScope(llvm::LLVMContext &Context) {
    setReplacementGlobalContext(&Context);
  }
  ~ThreadContextScope() { setReplacementGlobalContext(Former); }
  ThreadContextScope(const ThreadContextScope &) = delete;
  ThreadContextScope &operator=(const ThreadContextScope &) = delete;

private:
  llvm::LLVMContext *Former = getReplacementGlobalContext();
};

/// Pointers that a context carries but doesn't own.
enum class ContextSlot : unsigned {
  TuningRecord = 0,   ///< four words for the CFG simplifier, while a request is parsed and compiled
  StepStatistics = 2, ///< statistics of the running step
  TimingRecord = 4,   ///< its first byte 1 asks for pass timers
  PassSwitches = 5,   ///< of the last run of the code generator
  CompileOptions = 6, ///< of the last run of the code generator
  AssertionSink = 8,  ///< who hears of failed checks
  FloatControl = 9,   ///< a FloatControlWord
  CompilerContext = 10, ///< whom the thread works for
  Workarounds = 11      ///< what the shader in the optimiser needs, a WorkaroundSwitches
};
constexpr unsigned NumContextSlots = 12;

/// Bits of the word in ContextSlot::FloatControl. Rounding modes count 0 to nearest even, 1 up,
/// 2 down, 3 toward zero, 4 to nearest away from zero; LLVM's own RoundingMode counts differently.
enum FloatControlWord : uint32_t {
  KeepSingleDenormals = 1,
  KeepHalfDenormals = 2,
  HalfRoundingShift = 2, ///< three bits: how conversions to half precision round
  GraphicsFloatControl = 3 << HalfRoundingShift,
  JoinChainedSums = 1 << 5 ///< what is added to a chain of multiply-adds may begin it
};

/// Objects that a context owns. They are destroyed with it in this order.
enum class ContextObject : unsigned {
  PassTimers = 3,
  PassFilter = 4, ///< what the option `turn-off` disables
  GLSLFrontEnd = 5
};
constexpr unsigned NumContextObjects = 6;

/// Kinds of intrinsics by what they do to memory, see Intrinsics.def.
constexpr unsigned NumAttributeClasses = 13;

class ContextExt final : public llvm::DiagnosticHandler {
public:
  explicit ContextExt(llvm::LLVMContext &Context) : Context(Context) {}
  /// The thread doesn't keep a context that is gone.
  ~ContextExt() override;

  /// Keeps the first error. LLVM must never see `false`: it would end the process.
  bool handleDiagnostics(const llvm::DiagnosticInfo &Info) override;
  /// The first error that LLVM has reported since the last call, or an empty text.
  std::string takeError();

  void *Slots[NumContextSlots] = {};
  TargetTriple Triple;
  unsigned FPRoundingMode = 0; ///< counted as in FloatControlWord
  bool GPUFloatSemantics = false;
  /// Once they have been made. The second number says which of two arguments are pointers.
  llvm::AttributeList IntrinsicAttributes[NumAttributeClasses][4];
  llvm::WeakVH ShaderLang; ///< of the module that was last asked, see ModuleQueries.h

private:
  friend void *getExtensionEntry(llvm::LLVMContext &, ContextObject);
  friend void setExtensionEntry(llvm::LLVMContext &, ContextObject, void *, void (*)(void *));
  struct {
    void *Object = nullptr;
    void (*Delete)(void *) = nullptr;
  } Objects[NumContextObjects];
  std::string FirstError;
  llvm::LLVMContext &Context;
};

/// What we add to Context. The first call makes it.
ContextExt &ext(llvm::LLVMContext &Context);

void *getContextSlot(llvm::LLVMContext &Context, ContextSlot Slot);
void setContextSlot(llvm::LLVMContext &Context, ContextSlot Slot, void *Pointer);

/// Fills a slot for the duration of a step.
class ContextSlotScope {
public:
  ContextSlotScope(llvm::LLVMContext &Context, ContextSlot Slot, void *Pointer)
      : Context(Context), Slot(Slot), Saved(getContextSlot(Context, Slot)) {
    setContextSlot(Context, Slot, Pointer);
  }
  ~ContextSlotScope() { setContextSlot(Context, Slot, Saved); }
  ContextSlotScope(const ContextSlotScope &) = delete;
  ContextSlotScope &operator=(const ContextSlotScope &) = delete;

private:
  llvm::LLVMContext &Context;
  ContextSlot Slot;
  void *Saved;
};

void *getExtensionEntry(llvm::LLVMContext &Context, ContextObject Kind);
/// Context owns Object from now on. An object that was there before is deleted first.
void setExtensionEntry(llvm::LLVMContext &Context, ContextObject Kind, void *Object,
                       void (*Delete)(void *));

/// The object of this kind, made when it isn't there yet.
template <typename T> T &getOrCreateExtension(llvm::LLVMContext &Context, ContextObject Kind) {
  void *Object = getExtensionEntry(Context, Kind);
  if (!Object)
    setExtensionEntry(Context, Kind, Object = new T(),
                      [](void *Old) { delete static_cast<T *>(Old); });
  return *static_cast<T *>(Object);
}

const TargetTriple &getTargetTriple(llvm::LLVMContext &Context);
/// For a GPU the context's float arithmetic follows the GPU's rules, unless KeepFloatFlag is set.
void setTargetTriple(llvm::LLVMContext &Context, llvm::StringRef Text, bool KeepFloatFlag = false);

/// How constant folds on this context round; counted as in FloatControlWord.
unsigned getContextFPRoundingMode(llvm::LLVMContext &Context);
bool useGPUFloatSemantics(llvm::LLVMContext &Context);

} // namespace zgpu

#endif
