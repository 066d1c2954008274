#include "PassAddresses.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/CallGraphSCCPass.h"
#include "llvm/Analysis/LoopPass.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/PassRegistry.h"
#include "llvm/Support/Format.h"
#include "llvm/Support/raw_ostream.h"
#include <cstring>
#include <dlfcn.h>

using namespace llvm;
using namespace zgpu;

namespace {
struct OpenMachinePass : MachineFunctionPass {
  using MachineFunctionPass::runOnMachineFunction;
};

/// Lists what the registry knows.
struct Listing : PassRegistrationListener {
  std::vector<const PassInfo *> Passes;
  void passEnumerate(const PassInfo *Info) override { Passes.push_back(Info); }
};
} // namespace

/// The function that a call of this method reaches. A pointer to a virtual method holds 1 more than
/// its offset in the table of the class.
template <typename Method> static const char *findMethod(const Pass &P, Method Called) {
  size_t Offset;
  std::memcpy(&Offset, &Called, sizeof(Offset));
  const char *Table, *Found;
  std::memcpy(&Table, static_cast<const void *>(&P), sizeof(Table));
  std::memcpy(&Found, Table + Offset - 1, sizeof(Found));
  return Found;
}

static const char *findRun(const Pass &P) {
  switch (P.getPassKind()) {
  case PT_Loop:
    return findMethod(P, &LoopPass::runOnLoop);
  case PT_CallGraphSCC:
    return findMethod(P, &CallGraphSCCPass::runOnSCC);
  case PT_Module:
    return findMethod(P, &ModulePass::runOnModule);
  case PT_Function:
    break;
  default:
    return nullptr;
  }
  const char *Run = findMethod(P, &FunctionPass::runOnFunction);
  Dl_info Place;
  if (dladdr(Run, &Place) && Place.dli_sname &&
      StringRef(Place.dli_sname).contains("MachineFunctionPass13runOnFunction"))
    return findMethod(P, &OpenMachinePass::runOnMachineFunction);
  return Run;
}

/// These can't be made before there is a target machine.
static bool needsTarget(StringRef PassName) {
  return PassName == "targetpassconfig" || PassName == "machinemoduleinfo";
}

void zgpu::printPassAddresses() {
  registerPasses();
  Listing Known;
  PassRegistry::getPassRegistry()->enumerateWith(&Known);
  for (const PassInfo *Info : Known.Passes) {
    if (!Info->getNormalCtor() || Info->isAnalysisGroup() || needsTarget(Info->getPassArgument()))
      continue;
    const Pass *P = Info->createPass(); // and keep it: some can't go before they have run
    const char *Run = findRun(*P);
    Dl_info Place;
    if (Run && dladdr(Run, &Place))
      outs() << format_hex(Run - static_cast<const char *>(Place.dli_fbase), 18) << ' '
             << Info->getPassArgument() << '\n';
  }
}
