// Random functions are run before and after allocation, and once more after the register rewriter,
// and must store the same. ZGPU_REGALLOC_RUNS
// sets how many of each shape are tried (20 by default), ZGPU_REGALLOC_SEED where they begin.

#include "Backend/Machine/Passes.h"
#include "Backend/Machine/ZGPURegRewriter.h"
#include "Backend/Registers/GreedyAllocatorOptions.h"
#include "Backend/Registers/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "MachineInterpreter.h"
#include "RandomFunction.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/CodeGen/TargetPassConfig.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/MC/TargetRegistry.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

// One kind of random function together with the way it is compiled. Environment variables read in
// tryFunction can override Quads and some fields of Shape, for all cases alike.
struct AllocationCase {
  const char *Name;
  RandomFunctionShape Shape;
  unsigned Quads = 0;     ///< register budget, 0 = all
  bool SinglePool = true; ///< halves lie in full registers
  unsigned Type = ShaderType::Vertex;
  bool WithoutSSA = false;   ///< PHIs are gone before
  bool RemapFile = false;    ///< the few values above a register limit may move
  bool WithoutLoops = false; ///< no loop information, as in the simple pipeline
  bool Greedy = false;       ///< the greedy allocator. It needs WithoutSSA
};

// The environment wins over Default. atoi gives 0 for text that isn't a number, so a mistyped
// count of runs tries nothing.
unsigned getSetting(const char *Name, unsigned Default) {
  const char *Text = getenv(Name);
  return Text ? atoi(Text) : Default;
}

/// Two neighbouring operands that name neighbours of a group.
struct GroupNeighbours {
  // The pair is remembered by instruction and operand index, not by register. So it can be found
  // among virtual registers and asked again after allocation, when the same operands name physical
  // ones. The instruction has to survive the passes in between.
  const MachineInstr *MI;
  unsigned Operand;
  bool areConsecutive() const {
    return MI->getOperand(Operand).getReg() + 1 == MI->getOperand(Operand + 1).getReg();
  }
};

/// Where MF needs consecutive registers.
std::vector<GroupNeighbours> findGroupNeighbours(const MachineFunction &MF) {
  // This has to run before allocation, because the hints that describe groups belong to virtual
  // registers.
  std::vector<GroupNeighbours> Found;
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      for (unsigned I = 0; I + 1 < MI.getNumOperands(); ++I) {
        const MachineOperand &A = MI.getOperand(I), &B = MI.getOperand(I + 1);
        // Only operands of loads and stores count, and both must be results or both be sources.
        // The tail distance is zero for the last member of a group. Without that test, the last
        // member and the first one of another group would pass for neighbours whenever their
        // numbers follow each other.
        if ((MI.mayLoad() || MI.mayStore()) && A.isReg() && B.isReg() && A.getReg().isVirtual() &&
            A.isDef() == B.isDef() && A.getReg() + 1 == B.getReg() &&
            ZGPURI::VecRegHint{ZGPURI::getRegAllocationHint(MF, A.getReg()).second}
                .VecTailDistance())
          Found.push_back({&MI, I});
      }
  return Found;
}

/// Gives a compute shader a work group and the symbol from which fibers know their place in it. Not
/// all of them have local memory left.
void declareWorkGroup(MachineFunction &MF, uint64_t Seed) {
  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  Function &F = MF.getFunction();
  constexpr unsigned Sizes[][2] = {{64, 1}, {16, 16}, {1024, 1}};
  // Six seeds in a row go through all combinations of three sizes and two amounts of local memory.
  // Seed 4, for example, gives 16 by 16 items and 4 / 3 % 2 = 1, thus 2002 of local memory in use.
  auto [X, Y] = Sizes[Seed % 3];
  TM.Functions.registerFunction(F, nullptr);
  TM.Functions.setFunctionAttribute(&F, FuncWorkGroupItems, X * Y);
  MF.getInfo<ZGPUMachineFunctionInfo>()->setWorkGroupSize(X, Y, 1);
  TM.Functions.addLocalMemSize(F.getName(), Seed / 3 % 2 * 2002);
  ZGPUSymbolRegInfo Symbol;
  // The module owns the variable, since it is created with the module as its parent.
  Symbol.value = new GlobalVariable(*F.getParent(), Type::getInt32Ty(F.getContext()), true,
                                    GlobalValue::ExternalLinkage, nullptr, "_CL_local_id");
  Symbol.hwReg = ZGPU::R0_a;
  // The register is named by its index alone, as this runs before buildRandomFunction fills the
  // function.
  TM.Symbols.addSymbolReg(Register::index2VirtReg(0), Symbol);
}

/// What became of a function.
struct Outcome {
  // Stays empty when a check fails before or during the passes.
  std::string Code;         ///< behind the allocator
  unsigned FailureKind = 0; ///< the target machine's status
};

/// Builds a function, allocates its registers and compares what it stores. Returns what went wrong.
std::string tryFunction(const AllocationCase &Case, uint64_t Seed, Outcome *Result = nullptr) {
  // An empty result means success. The machine function is built, interpreted, sent through the
  // passes and interpreted again. Context, chip and target machine live outside the protected
  // part, the module and the pass manager inside it.
  LLVMContext Context;
  ThreadContextScope Thread(Context);
  ChipSelectionScope Scope;
  selectChip(findChip("q100v1")->getChipId());
  std::string Problem, Triple = "zgpu-mobile-win32";
  std::unique_ptr<ZGPUTargetMachine> TM(static_cast<ZGPUTargetMachine *>(
      findZGPUTarget(Triple)->createTargetMachine(Triple, "", "", TargetOptions(), None)));
  // Writes the status into the caller's object, where it can still be read when TM is gone.
  if (Result)
    TM->keepStatusIn(Result->FailureKind);
  // A failed check anywhere in here, be it in the builder, the interpreter or a pass, ends the
  // lambda and comes back as text.
  std::optional<std::string> FailedCheck = runProtected([&] {
    Module M("random", Context);
    M.setTargetTriple(Triple);
    auto *Lang = ConstantDataVector::get(Context, ArrayRef<uint32_t>({Case.Type, 15, 0, 0}));
    new GlobalVariable(M, Lang->getType(), true, GlobalValue::ExternalLinkage, Lang,
                       ShaderLangName);
    Function *F = Function::Create(FunctionType::get(Type::getVoidTy(Context), false),
                                   GlobalValue::ExternalLinkage, "main", M);
    // The IR is no more than an entry block that returns. What the test is about exists only as
    // machine code.
    ReturnInst::Create(Context, BasicBlock::Create(Context, "entry", F));

    M.setDataLayout(TM->createDataLayout());
    CompileOptions &Options = TM->getCompileOptions();
    Options.MinRegisterFootprint = getSetting("ZGPU_REGALLOC_QUADS", Case.Quads);
    Options.EnableSingleRegisterPoolSingleBB = Options.EnableSingleRegisterPoolMultipleBB =
        Case.SinglePool;
    Options.PreRASSADestruction = Case.WithoutSSA;
    Options.EnableVGPR = Case.RemapFile;
    // Without branches and loops, the function goes to the allocator of the simple pipeline.
    if (!Case.Shape.Branches && !Case.Shape.Loops)
      Options.RegAllocKind = GlobalAllocatorOfSimplePipeline;
    Options.SimplePipelineActive = Case.WithoutLoops;
    // Compute shaders alone may spill to local memory. The same option decides below about the
    // work group, the further passes and the early return.
    Options.EnableLMSpilling = Case.Type == ShaderType::Compute;

    legacy::PassManager PM;
    auto *Functions = new MachineModuleInfoWrapperPass(TM.get());
    TargetPassConfig *Config = TM->createPassConfig(PM);
    PM.add(Config);
    PM.add(Functions);
    Config->setInitialized();
    // The function is made in the very module info that the pass manager's passes use, so they
    // find it already filled. PM owns that pass, and MF is valid as long as PM lives.
    MachineFunction &MF = Functions->getMMI().getOrCreateMachineFunction(*F);
    if (Options.EnableLMSpilling)
      declareWorkGroup(MF, Seed);
    RandomFunctionShape Shape = Case.Shape;
    Shape.Seed = Seed;
    Shape.LongLived = getSetting("ZGPU_REGALLOC_LONG", Shape.LongLived);
    Shape.Statements = getSetting("ZGPU_REGALLOC_STATEMENTS", Shape.Statements);
    buildRandomFunction(MF, Shape);
    if (getenv("ZGPU_REGALLOC_PRINT"))
      MF.print(errs());

    constexpr unsigned MaxEvents = 400;
    // Has to come before the passes, which change MF in place. The later runs get the same limit,
    // so the lists can be compared as a whole.
    std::vector<uint64_t> Expected = MachineInterpreter(MF).run(MaxEvents);
    std::vector<GroupNeighbours> Neighbours = findGroupNeighbours(MF);
    if (Case.Greedy)
      PM.add(createZGPUIndexedUses());
    // Leaves SSA with LLVM's own passes in their usual order: PHIs become copies, tied operands
    // are made equal, and then copies are coalesced.
    if (Case.WithoutSSA)
      for (AnalysisID ID : {&LiveVariablesID, &PHIEliminationID, &TwoAddressInstructionPassID,
                            &RegisterCoalescerID})
        PM.add(Pass::createPass(ID));
    // The greedy allocator only assigns registers, and LLVM's VirtRegRewriter then puts them into
    // the code. The global allocator needs no such pass behind it.
    if (Case.Greedy) {
      PM.add(createZGPURegAlloc());
      PM.add(Pass::createPass(&VirtRegRewriterID));
      PM.add(createZGPURegAllocFinish());
    } else {
      PM.add(createZGPUGlobalRegAlloc());
    }
    if (Options.EnableLMSpilling) { // it can take a temporary register for itself
      PM.add(createZGPURegRewriterPass());
      PM.add(createZGPULMSpillerPass());
    }
    PM.run(M);
    if (getenv("ZGPU_REGALLOC_PRINT"))
      MF.print(errs());
    // The code is printed before the checks below, so the caller gets it even when one of them
    // fails.
    if (Result) {
      raw_string_ostream OS(Result->Code);
      MF.print(OS);
    }
    // The verifier must not abort, so that the problem is reported with the case and the seed.
    // Each of these three checks overwrites Problem, and the last one that fails is the one
    // reported.
    if (MF.verify(nullptr, "After allocation", /*AbortOnError=*/false) == false)
      Problem = "the verifier has found errors";
    if (!all_of(Neighbours, [](const GroupNeighbours &N) { return N.areConsecutive(); }))
      Problem = "a group isn't in consecutive registers";
    if (MachineInterpreter(MF).run(MaxEvents) != Expected)
      Problem = "the function stores other values";
    // With local memory, the register rewriter has already run as one of the passes above. After a
    // problem, another comparison would only replace the message.
    if (!Problem.empty() || Options.EnableLMSpilling)
      return;
    // Called directly, without a pass manager, on the code just checked. The result is held
    // against the values from before allocation, not against the second run.
    ZGPURegRewriter().runOnMachineFunction(MF);
    if (getenv("ZGPU_REGALLOC_PRINT"))
      MF.print(errs());
    if (MachineInterpreter(MF).run(MaxEvents) != Expected)
      Problem = "the function stores other values after the register rewriter";
  });
  // A failed check takes precedence. RunsOutOfRegisters searches the text behind this prefix.
  return FailedCheck ? "failed check: " + *FailedCheck : Problem;
}

/// Tries many functions of each shape.
void tryCases(ArrayRef<AllocationCase> Cases, bool Greedy = false) {
  // Any part of a name will do: "plain" selects both plain cases. To repeat a single failure, set
  // ZGPU_REGALLOC_SEED to its seed and ZGPU_REGALLOC_RUNS to 1. ZGPU_REGALLOC_PRINT then shows the
  // code before and after.
  const char *Only = getenv("ZGPU_REGALLOC_CASE");
  unsigned Runs = getSetting("ZGPU_REGALLOC_RUNS", 20), First = getSetting("ZGPU_REGALLOC_SEED", 0);
  for (AllocationCase Case : Cases) {
    // Case is a copy, so the caller's table stays as it is. The greedy allocator gets code that
    // has left SSA, and such functions are built without Immediates throughout these tests.
    if (Greedy) {
      Case.Greedy = Case.WithoutSSA = true;
      Case.Shape.Immediates = 0;
    }
    if (Only && !StringRef(Case.Name).contains(Only))
      continue;
    unsigned Failures = 0;
    for (unsigned Seed = First; Seed < First + Runs; ++Seed) {
      std::string Problem = tryFunction(Case, Seed);
      // Only the first five failures are described. The others are still counted for the total
      // below.
      if (!Problem.empty() && ++Failures <= 5)
        ADD_FAILURE() << Case.Name << ", seed " << Seed << ": " << Problem;
    }
    EXPECT_EQ(Failures, 0u) << Case.Name;
  }
}

} // namespace

// Every test here would take minutes if time grew faster than the function.
TEST(GlobalRegAlloc, LargeFunctions) {
  // Each test starts with this, because tryFunction creates some passes by their ID, and
  // Pass::createPass finds only registered ones.
  registerPasses();
  // No time is measured: slowness shows only in how long the test takes. The seed is always 1,
  // whatever the environment says about seeds and runs.
  unsigned Statements = getSetting("ZGPU_REGALLOC_STATEMENTS", 4000);
  const AllocationCase Cases[] = {
      {"blocks", {.Statements = Statements, .Halves = 20, .Groups = 5, .Loops = 2, .Reach = 40}},
      {"one block",
       {.Statements = Statements, .Groups = 5, .Branches = 0, .Loops = 0, .Reach = 40}},
      {"spills",
       {.Statements = Statements, .Groups = 5, .Branches = 2, .Loops = 1, .Reach = 60},
       8},
  };
  const char *Only = getenv("ZGPU_REGALLOC_CASE");
  for (const AllocationCase &Case : Cases)
    if (!Only || StringRef(Case.Name).contains(Only))
      EXPECT_EQ(tryFunction(Case, 1), "") << Case.Name;
}

// Most rows stress one feature under a budget that makes registers scarce, and "everything" mixes
// them. A row without Quads may use all registers. A field left out keeps its default, so rows
// that want a single block say outright that Branches and Loops are 0.
TEST(GlobalRegAlloc, KeepsAllValues) {
  registerPasses();
  // clang-format off
  const AllocationCase Cases[] = {
      {.Name = "plain, many registers", .Shape = {.Statements = 60}},
      {.Name = "plain, few registers", .Shape = {.Statements = 80, .LongLived = 20}, .Quads = 5},
      {.Name = "separate files", .Shape = {.Statements = 80, .Halves = 40, .LongLived = 20}, .Quads = 7, .SinglePool = false},
      {.Name = "halves in full registers", .Shape = {.Statements = 80, .Halves = 40, .LongLived = 20}, .Quads = 6},
      {.Name = "halves taken out", .Shape = {.Statements = 80, .Halves = 20, .Extracts = 15, .LongLived = 10}, .Quads = 8},
      {.Name = "predicates", .Shape = {.Statements = 80, .Halves = 10, .Predicates = 30, .LongLived = 10}, .Quads = 6},
      {.Name = "groups, many registers", .Shape = {.Statements = 80, .Groups = 25}},
      {.Name = "groups, few registers", .Shape = {.Statements = 80, .Groups = 25, .LongLived = 10}, .Quads = 8},
      {.Name = "lane choices", .Shape = {.Statements = 80, .Branches = 20, .LaneChoices = 50, .LongLived = 15}, .Quads = 5},
      {.Name = "calls", .Shape = {.Statements = 80, .Calls = 10, .LongLived = 10}, .Quads = 8},
      {.Name = "local memory", .Shape = {.Statements = 80, .Halves = 30, .LongLived = 20}, .Quads = 5, .Type = ShaderType::Compute},
      {.Name = "without SSA", .Shape = {.Statements = 80, .Halves = 20, .Predicates = 5, .Immediates = 0, .LongLived = 15}, .Quads = 6, .WithoutSSA = true},
      {.Name = "without loops", .Shape = {.Statements = 80, .Halves = 20, .LongLived = 15}, .Quads = 6, .WithoutLoops = true},
      {.Name = "arrays", .Shape = {.Statements = 80, .Arrays = 15, .LongLived = 10}, .Quads = 10},
      {.Name = "inputs and outputs", .Shape = {.Statements = 80, .InputsAndOutputs = true, .LongLived = 15}, .Quads = 9},
      {.Name = "uniform values", .Shape = {.Statements = 150, .Uniforms = 50, .LongLived = 15}, .Quads = 9},
      {.Name = "knots", .Shape = {.Statements = 80, .Knots = 10, .LongLived = 15}, .Quads = 5},
      {.Name = "many PHIs", .Shape = {.Statements = 60, .Halves = 20, .Arrays = 5, .MaxPHIs = 60, .LongLived = 15}, .Quads = 10},
      {.Name = "straight line", .Shape = {.Statements = 60, .Branches = 0, .Loops = 0, .InputsAndOutputs = true, .LongLived = 5}, .Quads = 12},
      {.Name = "remapped file", .Shape = {.Statements = 60, .Branches = 0, .Loops = 0, .Peaks = 4, .LongLived = 32, .Reach = 1}, .RemapFile = true},
      {.Name = "everything",
       .Shape = {.Statements = 150, .Halves = 25, .Groups = 10, .Predicates = 10, .Extracts = 5, .LaneChoices = 20, .Calls = 3, .LongLived = 20},
       .Quads = 10},
  };
  // clang-format on
  tryCases(Cases);
}

// The rows name neither WithoutSSA nor Immediates, since tryCases sets both for the greedy
// allocator.
TEST(GreedyRegAlloc, KeepsAllValues) {
  registerPasses();
  // clang-format off
  const AllocationCase Cases[] = {
      {.Name = "plain, many registers", .Shape = {.Statements = 60}},
      {.Name = "plain, few registers", .Shape = {.Statements = 80, .LongLived = 20}, .Quads = 6},
      {.Name = "separate files", .Shape = {.Statements = 80, .Halves = 40, .LongLived = 20}, .Quads = 7, .SinglePool = false},
      {.Name = "halves", .Shape = {.Statements = 80, .Halves = 40, .Extracts = 10, .LongLived = 20}, .Quads = 6},
      {.Name = "predicates", .Shape = {.Statements = 80, .Halves = 10, .Predicates = 30, .LongLived = 10}, .Quads = 6},
      {.Name = "groups, many registers", .Shape = {.Statements = 80, .Groups = 25}},
      {.Name = "groups, few registers", .Shape = {.Statements = 80, .Groups = 25, .LongLived = 10}, .Quads = 8},
      {.Name = "calls", .Shape = {.Statements = 80, .Calls = 10, .LongLived = 10}, .Quads = 8},
      {.Name = "arrays", .Shape = {.Statements = 80, .Arrays = 15, .LongLived = 10}, .Quads = 10},
      {.Name = "everything", .Shape = {.Statements = 150, .Halves = 25, .Groups = 10, .Predicates = 10, .Extracts = 5, .Calls = 3, .LongLived = 20}, .Quads = 10},
  };
  // clang-format on
  tryCases(Cases, /*Greedy=*/true);
}

TEST(GreedyRegAlloc, KeepsAllValuesInEverySplitMode) {
  registerPasses();
  // SplitSpillMode is global and applies to each greedy allocation that follows, so it is set
  // before tryCases.
  for (SplitMode Mode : {SplitMode::Size, SplitMode::Speed}) {
    SplitSpillMode = Mode;
    tryCases({{.Name = "plain", .Shape = {.Statements = 80, .LongLived = 20}, .Quads = 6},
              {.Name = "calls",
               .Shape = {.Statements = 80, .Halves = 20, .Calls = 10, .LongLived = 10},
               .Quads = 8}},
             /*Greedy=*/true);
  }
  // Without this, tests that run later in the same process would keep the last mode of the loop.
  SplitSpillMode = SplitMode::Partition;
}

// With fewer and fewer registers, the greedy allocator gives up no sooner than the global one.
TEST(GreedyRegAlloc, NeedsNoMoreRegisters) {
  // The global allocator sets the measure for each shape and seed. If it manages 8 to 5 registers
  // and fails with 4, the greedy one has to manage 8, 7, 6 and 5, and smaller budgets aren't
  // tried. ZGPU_REGALLOC_QUADS must not be set here, as it would replace each budget of the
  // countdown.
  registerPasses();
  const RandomFunctionShape Shapes[] = {
      {.Statements = 60, .LongLived = 10},
      {.Statements = 80, .Halves = 20, .Groups = 25, .LongLived = 10},
      {.Statements = 80, .Groups = 25, .Arrays = 5, .LongLived = 10},
      {.Statements = 80, .Groups = 10, .Calls = 5, .LongLived = 10},
  };
  // The defaults are smaller than elsewhere because every seed can take 6 budgets times 2
  // allocators. Four shapes with 4 seeds make up to 192 functions.
  unsigned Runs = getSetting("ZGPU_REGALLOC_RUNS", 4), First = getSetting("ZGPU_REGALLOC_SEED", 21);
  for (const RandomFunctionShape &Shape : Shapes)
    for (unsigned Seed = First; Seed < First + Runs; ++Seed)
      for (unsigned Quads = 8; Quads >= 3; --Quads) {
        // The global allocator also gets code without SSA, so that both are compared on like
        // terms.
        AllocationCase Case = {.Name = "", .Shape = Shape, .Quads = Quads, .WithoutSSA = true};
        Case.Shape.Immediates = 0;
        if (!tryFunction(Case, Seed).empty())
          break;
        Case.Greedy = true;
        EXPECT_EQ(tryFunction(Case, Seed), "")
            << "shape " << &Shape - Shapes << ", seed " << Seed << ", " << Quads << " registers";
      }
}

// Output that depends on addresses, for instance through the order of a set of pointers, would
// differ between the two runs.
TEST(GlobalRegAlloc, SameInputSameOutput) {
  registerPasses();
  const AllocationCase Case = {.Name = "everything",
                               .Shape = {.Statements = 400,
                                         .Halves = 25,
                                         .Groups = 10,
                                         .Predicates = 10,
                                         .Extracts = 5,
                                         .Uniforms = 10,
                                         .LongLived = 20},
                               .Quads = 10};
  Outcome First, Second;
  std::vector<std::unique_ptr<char[]>> Holes; // so that the second time objects lie elsewhere
  EXPECT_EQ(tryFunction(Case, 3, &First), "");
  // Allocates 2000 blocks of 16 to 16 + 96 * 24 = 2320 bytes and then frees every third. The
  // others are held until the test ends, so the second run finds a different heap.
  for (unsigned I = 0; I < 2000; ++I)
    Holes.emplace_back(new char[16 + I % 97 * 24]);
  for (unsigned I = 0; I < Holes.size(); I += 3)
    Holes[I].reset();
  EXPECT_EQ(tryFunction(Case, 3, &Second), "");
  EXPECT_EQ(First.Code, Second.Code);
  // Two empty texts would be equal as well and prove nothing.
  EXPECT_FALSE(First.Code.empty());
}

// An array of eight that is changed needs two places at the same moment.
TEST(GlobalRegAlloc, RunsOutOfRegisters) {
  // Three registers of four components hold 12 values, but two places for an array of eight take
  // 16. No order of the code and no choice of registers can help.
  registerPasses();
  const AllocationCase Case = {.Name = "", .Shape = {.Statements = 300, .Arrays = 40}, .Quads = 3};
  Outcome Result;
  // Here failure is what is wanted. The message arrives through runProtected, and the test looks
  // for a part of it because a prefix stands in front.
  std::string Problem = tryFunction(Case, 1, &Result);
  EXPECT_NE(Problem.find(": the shader 'main' may use 3 registers of four components"),
            std::string::npos)
      << Problem;
  // The status is a second way to learn the reason, next to the text.
  EXPECT_EQ(Result.FailureKind, unsigned(OutOfRegisters));
}
