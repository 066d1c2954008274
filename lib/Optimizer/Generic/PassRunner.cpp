#include "Optimizer/Generic/PassRunner.h"
#include "Analysis/RegisterPressure.h"
#include "Analysis/RoundsCheck.h"
#include "Foundation/Context.h"
#include "Foundation/DeepStack.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/LLVMSwitches.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/PassTimers.h"
#include "Foundation/Recovery.h"
#include "Optimizer/Generic/GpuAA.h"
#include "Optimizer/Generic/GpuTTI.h"
#include "Optimizer/Generic/ManyUses.h"
#include "Optimizer/Generic/Marks.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Generic/WorkingAttributes.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/Analysis/CallGraphSCCPass.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/LoopPass.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

static cl::list<std::string> TurnOff("turn-off", cl::CommaSeparated, cl::value_desc("list"),
                                     cl::desc("A list of OPTs to be disabled"));

namespace zgpu {

//===----------------------------------------------------------------------===//
// Passes that are turned off
//===----------------------------------------------------------------------===//

namespace {

/// What the option `turn-off` disables in one context: `gvn` all runs of a pass, `gvn:1` the
/// second.
class PassFilter {
public:
  PassFilter();
  /// Counts a run of the pass and says whether it is to be left out.
  bool isTurnedOff(StringRef PassName);

private:
  struct Entry {
    unsigned Runs = 0;
    bool All = false;
    SmallSet<unsigned, 4> Selected;
  };
  StringMap<Entry> Entries;
};

} // namespace

PassFilter::PassFilter() {
  for (StringRef Text : TurnOff) {
    auto [Name, Number] = Text.split(':');
    if (Name.size() == Text.size()) {
      Entries[Name].All = true;
      continue;
    }
    if (Number.empty())
      return; // the list ends here
    unsigned Run = 0;
    Number.getAsInteger(10, Run);
    Entries[Name].Selected.insert(Run);
  }
}

bool PassFilter::isTurnedOff(StringRef PassName) {
  auto It = Entries.find(PassName);
  if (It == Entries.end())
    return false;
  const unsigned Run = It->second.Runs++;
  return It->second.All || It->second.Selected.count(Run);
}

static bool isTurnedOff(StringRef PassName) {
  LLVMContext *Context = getReplacementGlobalContext();
  return Context && !TurnOff.empty() && !PassName.empty() &&
         getOrCreateExtension<PassFilter>(*Context, ContextObject::PassFilter)
             .isTurnedOff(PassName);
}

//===----------------------------------------------------------------------===//
// Marks on instructions
//===----------------------------------------------------------------------===//

namespace {

/// A function pass that runs Work and changes nothing that an analysis could know.
class Helper : public FunctionPass {
public:
  static char ID;
  Helper(const char *Name, std::function<void(Function &)> Work)
      : FunctionPass(ID), Name(Name), Work(std::move(Work)) {}
  StringRef getPassName() const override { return Name; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesAll(); }
  bool runOnFunction(Function &F) override {
    Work(F);
    return false;
  }

private:
  const char *Name;
  std::function<void(Function &)> Work;
};

char Helper::ID = 0;

} // namespace

/// `gvn` takes the marks off an instruction that it lets stand in for another one.
static void addWithMarksKept(legacy::PassManager &PM, Pass *P) {
  auto Kept = std::make_shared<std::vector<Marks>>();
  PM.legacy::PassManager::add(
      new Helper("Remember marks", [Kept](Function &F) { *Kept = collectMarks(F); }));
  PM.legacy::PassManager::add(P);
  PM.legacy::PassManager::add(new Helper("Restore marks", [Kept](Function &) {
    restoreMarks(*Kept);
    Kept->clear();
  }));
}

/// The mark of a computation whose result is the address of a named pointer.
static constexpr StringLiteral AddressMark = ModuleName::NamedPtrAddr;

/// The combiner moves a cast of a PHI to what that gets, and leaves constants for its next run.
static void foldIncomingCasts(Function &F) {
  const DataLayout &DL = F.getParent()->getDataLayout();
  for (BasicBlock &Block : F)
    for (PHINode &Phi : Block.phis())
      for (Use &Incoming : Phi.incoming_values())
        if (auto *Cast = dyn_cast<ConstantExpr>(Incoming);
            Cast && !Cast->getType()->isPtrOrPtrVectorTy())
          Incoming.set(ConstantFoldConstant(Cast, DL));
}

/// The combiner gives an instruction's `annotation` to its replacement, and no other mark. So the
/// address mark travels as one.
static void addCombiner(legacy::PassManager &PM, Pass *P) {
  auto Travelling = std::make_shared<SmallPtrSet<MDNode *, 4>>();
  auto Hidden = std::make_shared<StandIns>();
  PM.legacy::PassManager::add(new Helper("Prepare for the combiner", [=](Function &F) {
    const unsigned Kind = F.getContext().getMDKindID(AddressMark);
    *Hidden = hideManyUses(F, [&](Instruction &I) {
      if (MDNode *Mark = I.getMetadata(Kind)) {
        Travelling->insert(Mark);
        I.setMetadata(LLVMContext::MD_annotation, Mark);
      }
    });
  }));
  PM.legacy::PassManager::add(P);
  PM.legacy::PassManager::add(new Helper("Clean up behind the combiner", [=](Function &F) {
    showManyUses(*Hidden);
    foldIncomingCasts(F);
    if (Travelling->empty())
      return;
    const unsigned Kind = F.getContext().getMDKindID(AddressMark);
    for (Instruction &I : instructions(F))
      if (MDNode *Mark = I.getMetadata(LLVMContext::MD_annotation))
        if (Travelling->count(Mark)) {
          I.setMetadata(Kind, Mark);
          I.setMetadata(LLVMContext::MD_annotation, nullptr);
        }
    Travelling->clear();
  }));
}

//===----------------------------------------------------------------------===//
// Timers
//===----------------------------------------------------------------------===//

namespace {

// Passes that only call Tick, one for each kind: a pass of another kind between two loop passes,
// for example, would change the order in which these see the loops.
struct ModuleTick : ModulePass {
  static char ID;
  std::function<void()> Tick;
  explicit ModuleTick(std::function<void()> Tick) : ModulePass(ID), Tick(std::move(Tick)) {}
  StringRef getPassName() const override { return "Tick"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesAll(); }
  bool runOnModule(Module &) override { return Tick(), false; }
};

struct SCCTick : CallGraphSCCPass {
  static char ID;
  std::function<void()> Tick;
  explicit SCCTick(std::function<void()> Tick) : CallGraphSCCPass(ID), Tick(std::move(Tick)) {}
  StringRef getPassName() const override { return "Tick"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesAll(); }
  bool runOnSCC(CallGraphSCC &) override { return Tick(), false; }
};

struct LoopTick : LoopPass {
  static char ID;
  std::function<void()> Tick;
  explicit LoopTick(std::function<void()> Tick) : LoopPass(ID), Tick(std::move(Tick)) {}
  StringRef getPassName() const override { return "Tick"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesAll(); }
  bool runOnLoop(Loop *, LPPassManager &) override { return Tick(), false; }
};

char ModuleTick::ID = 0;
char SCCTick::ID = 0;
char LoopTick::ID = 0;

} // namespace

/// A pass that calls Tick each time when a pass of this kind would run; null for kinds without one.
static Pass *createTick(PassKind Kind, std::function<void()> Tick) {
  switch (Kind) {
  case PT_Module:
    return new ModuleTick(Tick);
  case PT_CallGraphSCC:
    return new SCCTick(Tick);
  case PT_Function:
    return new Helper("Tick", [Tick](Function &) { Tick(); });
  case PT_Loop:
    return new LoopTick(Tick);
  default:
    return nullptr;
  }
}

//===----------------------------------------------------------------------===//
// The pass manager
//===----------------------------------------------------------------------===//

void addGpuAnalyses(legacy::PassManagerBase &PM) {
  registerPasses();
  // A shader has no C library: a function of its own may be called `exp2` and do something else.
  TargetLibraryInfoImpl NoLibrary;
  NoLibrary.disableAllFunctions();
  PM.add(new TargetLibraryInfoWrapperPass(NoLibrary));
  PM.add(createZGPUTargetTransformInfoPass());
  PM.add(createGpuAAWrapperPass());
}

namespace {
/// Adds passes to a GpuPassManager as they are, without timers.
struct PlainPassManager : legacy::PassManagerBase {
  legacy::PassManager &PM;
  explicit PlainPassManager(legacy::PassManager &PM) : PM(PM) {}
  void add(Pass *P) override { PM.legacy::PassManager::add(P); }
};
} // namespace

static cl::list<std::string> PressureAfter("irpressure-after", cl::CommaSeparated, cl::Hidden,
                                           cl::value_desc("list"),
                                           cl::desc("Gather IR Register Pressure after pass"));

GpuPassManager::GpuPassManager() {
  PlainPassManager Plain(*this);
  addGpuAnalyses(Plain);
}

bool GpuPassManager::isLasting() { return TurnOff.empty() && !arePassesTimed(); }

static bool asksScalarEvolution(const AnalysisUsage &Usage) {
  return is_contained(Usage.getRequiredSet(), &ScalarEvolutionWrapperPass::ID);
}

void GpuPassManager::add(Pass *P) {
  const PassInfo *Info = PassRegistry::getPassRegistry()->getPassInfo(P->getPassID());
  const StringRef Name = Info ? Info->getPassArgument() : "";
  if (isTurnedOff(Name)) {
    delete P;
    return;
  }

  const PassKind Kind = P->getPassKind();
  AnalysisUsage Usage;
  P->getAnalysisUsage(Usage);
  const bool JoinsLoopPasses = Kind == PT_Loop && LastKind == PT_Loop; // nothing can stand between
  if (!CanFollowValues && !JoinsLoopPasses && asksScalarEvolution(Usage)) {
    legacy::PassManager::add(createCarriedValuesPass());
    CanFollowValues = true;
  }
  CanFollowValues &= Usage.getPreservesAll();
  LastKind = Kind;

  Timer *T = P->getAsImmutablePass() ? nullptr : getPassTimer(P->getPassName());
  if (Pass *Start = T ? createTick(Kind, [T] { T->startTimer(); }) : nullptr)
    legacy::PassManager::add(Start);

  const bool Changes = !P->getAsImmutablePass() && !(Info && Info->isAnalysis());
  // The manager may delete the pass.
  const std::string PassName = VerifyRounds ? P->getPassName().str() : "";
  if (Name == "instcombine")
    addCombiner(*this, P);
  else if (Name == "gvn" || Name == "gvn-hoist")
    addWithMarksKept(*this, P);
  else
    legacy::PassManager::add(P);

  if (VerifyRounds && Changes)
    legacy::PassManager::add(createRoundsCheck(PassName));
  if (Pass *Stop = T ? createTick(Kind, [T] { T->stopTimer(); }) : nullptr)
    legacy::PassManager::add(Stop);
  if (Info && !Info->isAnalysis() && is_contained(PressureAfter, Name))
    legacy::PassManager::add(new IRRegisterPressureAnalysis);
}

/// Calls Run while M looks to LLVM's passes as it should.
static bool runPrepared(Module &M, function_ref<bool()> Run) {
  const WorkingSwitches Switches;
  ContextExt &Context = ext(M.getContext()); // before a pass reports an error: LLVM would exit
  LiveModule Live(M, /*RunsPasses=*/true);
  bindIntrinsics(M);
  setWorkingAttributes(M);
  bool Changed = false;
  runOnDeepStack([&] { Changed = Run(); });
  if (!Live.isInsideOfPass())
    restoreCatalogueAttributes(M);

  std::string Error = Context.takeError();
  if (!Error.empty())
    jumpToRecoveryPoint(Error.c_str());
  return Changed;
}

bool runPasses(legacy::PassManager &PM, Module &M) {
  return runPrepared(M, [&] { return PM.run(M); });
}

bool runPasses(legacy::FunctionPassManager &PM, Module &M, ArrayRef<Function *> Order) {
  return runPrepared(M, [&] {
    bool Changed = PM.doInitialization();
    for (Function *F : Order)
      Changed |= PM.run(*F);
    return PM.doFinalization() || Changed;
  });
}

} // namespace zgpu
