//===- ZGPUPeepholeOptimizer.cpp - Runs the peephole rules ----------------===//

#include "Backend/Machine/KeptLoops.h"
#include "Backend/Machine/PreRAVerifier.h"
#include "Backend/Peephole/Passes.h"
#include "Backend/Peephole/Peephole.h"
#include "Backend/Peephole/PeepholeOptions.h"
#include "Backend/Target/BackendSwitches.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

using namespace llvm;

namespace zgpu {

namespace PeepholeOption {
// Each entry of PeepholeOptions.def becomes a hidden command line switch, with the default that
// stands in the same entry.
#define OPTION(Type, Name, Option, Help, Default)                                                  \
  cl::opt<Type> Name(Option, cl::desc(Help), cl::init(Default), cl::Hidden);
#include "Backend/Peephole/PeepholeOptions.def"

static cl::opt<std::string>
    Rules("peepholes", cl::Hidden,
          cl::desc("Run only these peephole rules, or all but these: -A,B"));
} // namespace PeepholeOption

/// Which rules the switch leaves. A name that no rule has is a failed check.
static bool isWanted(StringRef Name) {
  StringRef List = PeepholeOption::Rules;
  if (List.empty())
    return true;
  // The minus stands once, in front of the whole list, and counts for all names in it.
  const bool Excludes = List.consume_front("-");
  SmallVector<StringRef, 8> Names;
  List.split(Names, ',');
  for ([[maybe_unused]] StringRef Listed : Names) {
    // The names come from the same Rules.def that runPeepholes expands, so a new entry is known
    // here at once. Lowerings are in the table too, though they run whatever the switch says.
    static constexpr StringLiteral All[] = {
#define LOWERING(Stage, Function, Condition) #Function,
#define STEP(Stage, Function, Condition) #Function,
#define RULE(Stage, Function, Subjects, Condition) #Function,
#include "Backend/Peephole/Rules.def"
    };
    assert(is_contained(All, Listed) && "the switch peepholes names a rule that doesn't exist");
  }
  // With -A,B the rule A gives true != true and is off, while C gives false != true and runs. With
  // A,B it is the other way round: C gives false != false and is off.
  return is_contained(Names, Name) != Excludes;
}

// Gives the bits that the Subjects of a rule are matched against. Kind number k sets bit k, or bit
// k + 16 when the kind is among Integers and its type is at most F32, so rules can ask for the two
// forms separately. ZIC_ALU2 may add Compares and Unary, and one common bit is enough for a match.
static unsigned getSubject(const MachineInstr &MI) {
  const uint64_t Flags = getTSFlags(MI);
  const unsigned Kind = 1u << ZGPU::getFlagsField(Flags, 6, 4);
  const unsigned Type = ZGPU::getFlagsField(Flags, 14, 3);
  unsigned Subject = Kind & Integers && Type <= ZGPU::F32 ? Kind << 16 : Kind;
  if (Kind == 1u << ZGPU::ZIC_ALU2) {
    Subject |= hasFlag(MI, ZGPU::ALU2_Compare) ? Compares : 0;
    Subject |= hasFlag(MI, ZGPU::ALU2_OneSource) ? Unary : 0;
  }
  return Subject;
}

// Takes a snapshot in block order; an instruction and its subject share an index. Both can go
// stale once a rule changes the code, which is why runOnAll leaves the list at the first change.
void Peephole::listInstructions() {
  Listed.clear();
  ListedSubjects.clear();
  AllSubjects = 0;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB.instrs()) { // there are no bundles
      Listed.push_back(&MI);
      ListedSubjects.push_back(getSubject(MI));
      AllSubjects |= ListedSubjects.back();
    }
  IsListed = true;
}

// Goes through the list as long as the rule changes nothing, which saves computing the subjects
// again for each rule. After the first change runOnRest walks the blocks themselves and so meets
// new instructions, too.
bool Peephole::runOnAll(Rule R, unsigned Subjects) {
  if (!has(Subjects))
    return false;
  for (size_t I = 0; I != Listed.size(); ++I) {
    if (!(ListedSubjects[I] & Subjects))
      continue;
    const bool IsChanged = R(*this, *Listed[I]);
    // The list may have been dropped during the call even if the rule reports no change, so both
    // are asked.
    if (IsListed && !IsChanged)
      continue;
    // The rule may have erased those that follow, too.
    const auto Rest = std::find_if(Listed.begin() + I + 1, Listed.end(),
                                   [](const MachineInstr *MI) { return MI->getParent(); });
    if (Rest == Listed.end())
      return IsChanged;
    // runOnRest starts where Next points, so this must be set before the call.
    Next = (*Rest)->getIterator();
    // The walk stands left of the ||, since on the right a change already made would skip it.
    return runOnRest(*(*Rest)->getParent(), R, Subjects) || IsChanged;
  }
  return false;
}

bool Peephole::runOnRest(MachineBasicBlock &First, Rule R, unsigned Subjects) {
  bool IsChanged = false;
  auto I = Next.getInstrIterator();
  for (MachineBasicBlock &MBB : make_range(First.getIterator(), MF.end())) {
    // Only the first block is entered in the middle, at Next.
    if (&MBB != &First)
      I = MBB.instr_begin();
    while (I != MBB.instr_end()) {
      MachineInstr &MI = *I++;
      // The subject is computed anew here, because the rule may have altered this instruction
      // while it worked on an earlier one.
      if (!(getSubject(MI) & Subjects))
        continue;
      Next = I;
      IsChanged |= R(*this, MI);
      I = Next.getInstrIterator();
    }
  }
  return IsChanged;
}

/// Shaders that are too large for optimisations only get what they can't do without.
static bool runPeepholes(PeepholeStage Now, MachineFunction &MF) {
  Peephole P(MF);
  bool IsChanged = false;
  // P learns each result before the next entry starts. Entries run in the order of Rules.def, so
  // moving one there changes what later ones see.
  auto Run = [&](bool Result) {
    P.finish(Result);
    IsChanged |= Result;
  };
// Neither the size of the shader nor the switch peepholes can turn a lowering off. Condition is
// expanded inside this function and can name P and MF.
#define LOWERING(Stage, Function, Condition)                                                       \
  if (Now == PeepholeStage::Stage && (Condition))                                                  \
    Run(Function(P));
// A step is called once and gets the whole function, whereas a rule is called for one instruction
// at a time.
#define STEP(Stage, Function, Condition)                                                           \
  if (Now == PeepholeStage::Stage && !P.Options.DisableOptForLargeShader && (Condition) &&         \
      isWanted(#Function))                                                                         \
    Run(Function(P));
#define RULE(Stage, Function, Subjects, Condition)                                                 \
  if (Now == PeepholeStage::Stage && !P.Options.DisableOptForLargeShader && (Condition) &&         \
      isWanted(#Function))                                                                         \
    Run(P.runOnAll(Function, Subjects));
#include "Backend/Peephole/Rules.def"
  return IsChanged;
}

namespace {

template <PeepholeStage Stage> class ZGPUPeepholeOptimizer : public MachineFunctionPass {
public:
  // LLVM tells passes apart by the address of ID. Each stage has its own instance of the template
  // and so counts as a pass of its own.
  static char ID;
  ZGPUPeepholeOptimizer() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override {
    return Stage == PeepholeStage::AfterScheduling    ? "ZGPU Post-sched Peephole Optimizer"
           : Stage == PeepholeStage::BeforeScheduling ? "ZGPU Pre-sched Peephole Optimizer"
                                                      : "ZGPU Peephole Optimizer";
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    if (Stage == PeepholeStage::AfterScheduling)
      KeptLoops::preserve(AU);
    else
      preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override {
    // This stands before the early return, so the function that is left alone below is verified as
    // well.
    if (VerifyMIR)
      verifyPreRAMIR(MF, SSAChecks);
    if (MF.getName() == ModuleName::PreallocRegisterFunc)
      return false;
    if (Stage != PeepholeStage::AfterScheduling)
      return runPeepholes(Stage, MF);
    // Kept has to exist before the first rule runs, and is updated after the last one even when
    // nothing has changed.
    const KeptLoops Kept(*this, MF);
    const bool IsChanged = runPeepholes(Stage, MF);
    Kept.update();
    return IsChanged;
  }
};

} // namespace

template <PeepholeStage Stage> char ZGPUPeepholeOptimizer<Stage>::ID = 0;

using Main = ZGPUPeepholeOptimizer<PeepholeStage::BehindSelection>;
using PreSched = ZGPUPeepholeOptimizer<PeepholeStage::BeforeScheduling>;
using PostSched = ZGPUPeepholeOptimizer<PeepholeStage::AfterScheduling>;

static PassEntry<Main> MainEntry("zgpu-peephole", "ZGPU Peephole Optimizer");
static PassEntry<PreSched> PreSchedEntry("zgpu-pre-sched-peephole",
                                         "ZGPU Pre-sched Peephole Optimizer");
static PassEntry<PostSched> PostSchedEntry("zgpu-post-sched-peephole",
                                           "ZGPU Post-sched Peephole Optimizer");

// The caller owns the new pass until a pass manager takes it over.
FunctionPass *createZGPUPeephole() { return new Main; }
FunctionPass *createZGPUPreSchedPeephole() { return new PreSched; }
FunctionPass *createZGPUPostSchedPeephole() { return new PostSched; }

} // namespace zgpu
