//===- LoadLLC.cpp - The entries of the code generator --------------------===//
//
// Nothing that goes wrong inside may harm the caller. A failed check becomes a
// message and a result, or, when the caller has a recovery point of its own, goes on
// to that one.
//
//===----------------------------------------------------------------------===//

#include "zcc/LoadLLC.h"
#include "Backend/CodeGen/CompileDriver.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleReader.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/SourceMgr.h"

using namespace llvm;
using namespace zgpu;

/// Runs Work for a caller that may be a driver, or a request of ours, which has its own entry.
/// False when there is no memory.
static bool enter(function_ref<void()> Work) {
  if (!isInsideOfEntry())
    return runEntry(Work).Kind != Ending::OutOfMemory;
  Work();
  return true;
}

static LlcOptions *createCompiler(const char *TargetTriple) {
  LlcOptions *Options = nullptr;
  enter([&] {
    registerPasses();
    auto New = std::make_unique<LlcOptions>();
    New->TargetTriple = TargetTriple ? TargetTriple : "";
    Options = New.release();
  });
  return Options;
}

static void destroyCompiler(LlcOptions *Options) { delete Options; }

/// Runs Compile, which returns an LlcResult. IsNested: the caller has a recovery point.
static uint32_t protect(const LlcOptions &Options, const unsigned &Status, bool IsNested,
                        function_ref<uint32_t()> Compile) {
  uint32_t Result = LlcFailedCheck;
  std::optional<std::string> FailedCheck = runProtected([&] { Result = Compile(); });
  if (!FailedCheck)
    return Result;
  if (Status == OutOfRegisters) {
    // The second line says which shader needs how many.
    *Options.MessageStream << "veduri: error: run out of registers.\n" << *FailedCheck << ".\n";
    return LlcOutOfRegisters;
  }
  if (Status == UnsupportedInstructions) {
    *Options.MessageStream << "veduri: error: unsupported instructions.\n";
    return LlcUnsupportedInstructions;
  }
  if (IsNested)
    jumpToRecoveryPoint(FailedCheck->c_str());
  *Options.MessageStream << "veduri: error: " << getWordsOfCheck(*FailedCheck) << ".\n";
  return LlcFailedCheck;
}

static void discard(char **Object, uint32_t *ObjectSize) {
  delete[] * Object;
  *Object = nullptr;
  *ObjectSize = 0;
}

static uint32_t runCompile(bool IsNested, LlcOptions *Options, Module *M, LlcAllocate Allocate,
                           char **Object, uint32_t *ObjectSize, void *EmissionState) {
  *Object = nullptr;
  *ObjectSize = 0;
  ThreadContextScope Thread(M->getContext());
  CompileJob Job{*Options, *M, Allocate, Object, ObjectSize, EmissionState};
  uint32_t Result =
      protect(*Options, Job.Status, IsNested, [&] { return compileWithEitherAllocator(Job); });
  if (Result != LlcSuccess)
    discard(Object, ObjectSize);
  return Result;
}

/// The integer that a list of the module begins with, as the caller's map wants it.
static void copyUsage(const Module &M, StringRef Name, std::map<std::string, uint64_t> &Values) {
  const NamedMDNode *List = M.getNamedMetadata(Name);
  if (!List || !List->getNumOperands() || !List->getOperand(0)->getNumOperands())
    return;
  if (auto *Value = mdconst::dyn_extract_or_null<ConstantInt>(List->getOperand(0)->getOperand(0)))
    Values[Name.str()] = Value->getValue().getLimitedValue();
}

static uint32_t compileModule(LlcOptions *Options, Module *M, LlcAllocate Allocate, char **Object,
                              uint32_t *ObjectSize, void *EmissionState, uint64_t) {
  const bool IsNested = hasRecoveryPoint();
  uint32_t Result = LlcFailedCheck;
  enter([&] {
    Result = runCompile(IsNested, Options, M, Allocate, Object, ObjectSize, EmissionState);
  });
  return Result;
}

static uint32_t readAndCompile(bool IsNested, LlcOptions *Options, const char *Bytes, size_t Count,
                               char **Object, uint32_t *ObjectSize,
                               std::map<std::string, uint64_t> *Values) {
  *Object = nullptr;
  *ObjectSize = 0;
  auto Context = std::make_unique<LLVMContext>();
  Context->setDiscardValueNames(true); // only people read them
  ThreadContextScope Thread(*Context);
  setTargetTriple(*Context, completeTriple(Options->TargetTriple));

  std::unique_ptr<Module> M;
  unsigned NoStatus = 0;
  uint32_t Result = protect(*Options, NoStatus, IsNested, [&] {
    SMDiagnostic Problem;
    M = readModule({StringRef(Bytes, Count), ""}, Context, Problem);
    if (!M)
      Problem.print("veduri", *Options->MessageStream, /*ShowColors=*/false);
    return M ? LlcSuccess : LlcUnreadable;
  });
  if (Result != LlcSuccess)
    return Result;

  Result = runCompile(IsNested, Options, M.get(), nullptr, Object, ObjectSize, nullptr);
  if (Values && Result == LlcSuccess) { // a module that failed can only be deleted
    copyUsage(*M, ModuleName::ConstantStoreUsed, *Values);
    copyUsage(*M, ModuleName::ConstantStoreStscUsed, *Values);
  }
  return Result;
}

static uint32_t compileIRBuffer(LlcOptions *Options, const char *Bytes, size_t Count, char **Object,
                                uint32_t *ObjectSize, std::map<std::string, uint64_t> *Values,
                                uint64_t) {
  const bool IsNested = hasRecoveryPoint();
  uint32_t Result = LlcFailedCheck;
  enter([&] {
    Result = readAndCompile(IsNested, Options, Bytes, Count, Object, ObjectSize, Values);
  });
  if (Result != LlcSuccess) // also when only the module couldn't be deleted
    discard(Object, ObjectSize);
  return Result;
}

static uint32_t setCompilerOption(LlcOptions *Options, uint32_t Number, const void *Value) {
  return Options->set(Number, Value);
}

static uint32_t getInterfaceVersion() { return 1; }

static void setThreadContext(LLVMContext *Context) { setReplacementGlobalContext(Context); }

uint32_t LoadLLC(LlcInterface *Table) {
  *Table = {createCompiler,    destroyCompiler,     compileModule,   compileIRBuffer,
            setCompilerOption, getInterfaceVersion, setThreadContext};
  return 0;
}
