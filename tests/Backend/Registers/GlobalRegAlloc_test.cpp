// Random functions are run before and after allocation and must store the same. ZGPU_REGALLOC_RUNS
// sets how many of each shape are tried (20 by default), ZGPU_REGALLOC_SEED where they begin.

#include "Backend/CodeGen/ZGPUTargetMachine.h"
#include "Backend/Description/ZGPUTarget.h"
#include "Backend/Machine/ZGPUMachineFunctionInfo.h"
#include "Backend/Registers/Passes.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "MachineInterpreter.h"
#include "RandomFunction.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/TargetPassConfig.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/MC/TargetRegistry.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

struct AllocationCase {
  const char *Name;
  RandomFunctionShape Shape;
  unsigned Quads = 0;     ///< register budget, 0 = all
  bool SinglePool = true; ///< halves lie in full registers
  unsigned Type = ShaderType::Vertex;
};

unsigned getSetting(const char *Name, unsigned Default) {
  const char *Text = getenv(Name);
  return Text ? atoi(Text) : Default;
}

/// Two neighbouring operands that name neighbours of a group.
struct GroupNeighbours {
  const MachineInstr *MI;
  unsigned Operand;
  bool areConsecutive() const {
    return MI->getOperand(Operand).getReg() + 1 == MI->getOperand(Operand + 1).getReg();
  }
};

/// Where MF needs consecutive registers.
std::vector<GroupNeighbours> findGroupNeighbours(const MachineFunction &MF) {
  std::vector<GroupNeighbours> Found;
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB)
      for (unsigned I = 0; I + 1 < MI.getNumOperands(); ++I) {
        const MachineOperand &A = MI.getOperand(I), &B = MI.getOperand(I + 1);
        if ((MI.mayLoad() || MI.mayStore()) && A.isReg() && B.isReg() && A.getReg().isVirtual() &&
            A.isDef() == B.isDef() && A.getReg() + 1 == B.getReg() &&
            ZGPURI::VecRegHint{ZGPURI::getRegAllocationHint(MF, A.getReg()).second}.VecTailDistance())
          Found.push_back({&MI, I});
      }
  return Found;
}

/// Builds a function, allocates its registers and compares what it stores. Returns what went wrong.
std::string tryFunction(const AllocationCase &Case, uint64_t Seed) {
  LLVMContext Context;
  setReplacementGlobalContext(&Context);
  std::string Problem;
  std::optional<std::string> FailedCheck = runProtected([&] {
    std::string Triple = "zgpu-mobile-win32";
    Module M("random", Context);
    M.setTargetTriple(Triple);
    auto *Lang = ConstantDataArray::get(Context, ArrayRef<uint32_t>({Case.Type, 15, 0, 0}));
    new GlobalVariable(M, Lang->getType(), true, GlobalValue::ExternalLinkage, Lang,
                       ShaderLangName);
    Function *F = Function::Create(FunctionType::get(Type::getVoidTy(Context), false),
                                   GlobalValue::ExternalLinkage, "main", M);
    ReturnInst::Create(Context, BasicBlock::Create(Context, "entry", F));

    std::unique_ptr<ZGPUTargetMachine> TM(static_cast<ZGPUTargetMachine *>(
        findZGPUTarget(Triple)->createTargetMachine(Triple, "", "", TargetOptions(), None)));
    M.setDataLayout(TM->createDataLayout());
    CompileOptions &Options = TM->getCompileOptions();
    Options.MinRegisterFootprint = getSetting("ZGPU_REGALLOC_QUADS", Case.Quads);
    Options.EnableSingleRegisterPoolSingleBB = Options.EnableSingleRegisterPoolMultipleBB =
        Case.SinglePool;

    legacy::PassManager PM;
    auto *Functions = new MachineModuleInfoWrapperPass(TM.get());
    TargetPassConfig *Config = TM->createPassConfig(PM);
    PM.add(Config);
    PM.add(Functions);
    Config->setInitialized();
    MachineFunction &MF = Functions->getMMI().getOrCreateMachineFunction(*F);
    RandomFunctionShape Shape = Case.Shape;
    Shape.Seed = Seed;
    Shape.Statements = getSetting("ZGPU_REGALLOC_STATEMENTS", Shape.Statements);
    buildRandomFunction(MF, Shape);
    if (getenv("ZGPU_REGALLOC_PRINT"))
      MF.print(errs());

    constexpr unsigned MaxEvents = 400;
    std::vector<uint64_t> Expected = MachineInterpreter(MF).run(MaxEvents);
    std::vector<GroupNeighbours> Neighbours = findGroupNeighbours(MF);
    PM.add(createZGPUGlobalRegAlloc());
    PM.run(M);
    if (getenv("ZGPU_REGALLOC_PRINT"))
      MF.print(errs());
    if (MF.verify(nullptr, "After allocation", /*AbortOnError=*/false) == false)
      Problem = "the verifier has found errors";
    if (!all_of(Neighbours, [](const GroupNeighbours &N) { return N.areConsecutive(); }))
      Problem = "a group isn't in consecutive registers";
    if (MachineInterpreter(MF).run(MaxEvents) != Expected)
      Problem = "the function stores other values";
  });
  return FailedCheck ? "failed check: " + *FailedCheck : Problem;
}

} // namespace

// Every test here would take minutes if time grew faster than the function.
TEST(GlobalRegAlloc, LargeFunctions) {
  registerPasses();
  unsigned Statements = getSetting("ZGPU_REGALLOC_STATEMENTS", 4000);
  const AllocationCase Cases[] = {
      {"blocks", {.Statements = Statements, .Halves = 20, .Groups = 5, .Loops = 2, .Reach = 40}},
      {"one block", {.Statements = Statements, .Groups = 5, .Branches = 0, .Loops = 0, .Reach = 40}},
      {"spills", {.Statements = Statements, .Groups = 5, .Branches = 2, .Loops = 1, .Reach = 60}, 8},
  };
  const char *Only = getenv("ZGPU_REGALLOC_CASE");
  for (const AllocationCase &Case : Cases)
    if (!Only || StringRef(Case.Name).contains(Only))
      EXPECT_EQ(tryFunction(Case, 1), "") << Case.Name;
}

TEST(GlobalRegAlloc, KeepsAllValues) {
  registerPasses();
  const AllocationCase Cases[] = {
      {"plain, many registers", {.Statements = 60}},
      {"plain, few registers", {.Statements = 80, .LongLived = 20}, 5},
      {"separate files", {.Statements = 80, .Halves = 40, .LongLived = 20}, 7, false},
      {"halves in full registers", {.Statements = 80, .Halves = 40, .LongLived = 20}, 6},
      {"halves taken out", {.Statements = 80, .Halves = 20, .Extracts = 15, .LongLived = 10}, 8},
      {"predicates", {.Statements = 80, .Halves = 10, .Predicates = 30, .LongLived = 10}, 6},
      {"groups, many registers", {.Statements = 80, .Groups = 25}},
      {"groups, few registers", {.Statements = 80, .Groups = 25, .LongLived = 10}, 8},
      {"lane choices", {.Statements = 80, .Branches = 20, .LaneChoices = 50, .LongLived = 15}, 5},
      {"calls", {.Statements = 80, .Calls = 10, .LongLived = 10}, 8},
      {"local memory",
       {.Statements = 80, .Halves = 30, .LongLived = 20},
       6,
       true,
       ShaderType::Compute},
      {"everything",
       {.Statements = 150,
        .Halves = 25,
        .Groups = 10,
        .Predicates = 10,
        .Extracts = 5,
        .LaneChoices = 20,
        .Calls = 3,
        .LongLived = 20},
       10},
  };
  const char *Only = getenv("ZGPU_REGALLOC_CASE");
  unsigned Runs = getSetting("ZGPU_REGALLOC_RUNS", 20), First = getSetting("ZGPU_REGALLOC_SEED", 0);
  for (const AllocationCase &Case : Cases) {
    if (Only && !StringRef(Case.Name).contains(Only))
      continue;
    unsigned Failures = 0;
    for (unsigned Seed = First; Seed < First + Runs; ++Seed) {
      std::string Problem = tryFunction(Case, Seed);
      if (!Problem.empty() && ++Failures <= 5)
        ADD_FAILURE() << Case.Name << ", seed " << Seed << ": " << Problem;
    }
    EXPECT_EQ(Failures, 0u) << Case.Name;
  }
}
