// Random functions must return the same after selection as on the host. ZGPU_SELECTION_RUNS sets
// how many modules of each shape are tried (3 by default, 10 functions each), ZGPU_SELECTION_SEED
// where they begin, and ZGPU_SELECTION_STATEMENTS how long the functions are: a short one shows a
// fault best.

#include "Backend/CodeGen/ZGPUTargetMachine.h"
#include "Backend/Description/ZGPUTarget.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Selection/Passes.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "Optimizer/Generic/PassRunner.h"
#include "RandomIR.h"
#include "SelectedCode.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/CodeGen/TargetPassConfig.h"
#include "llvm/ExecutionEngine/MCJIT.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Verifier.h"
#include "llvm/MC/TargetRegistry.h"
#include "llvm/Support/Host.h"
#include "llvm/Support/TargetSelect.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

unsigned getSetting(const char *Name, unsigned Default) {
  const char *Text = getenv(Name);
  return Text ? atoi(Text) : Default;
}

std::string print(const Value &V) {
  std::string Text;
  raw_string_ostream(Text) << V;
  return Text;
}

/// The host's own code for a module.
class HostCode {
public:
  explicit HostCode(const Module &M) {
    static bool Ready = (InitializeNativeTarget(), InitializeNativeTargetAsmPrinter(), true);
    (void)Ready;
    std::unique_ptr<Module> Copy = CloneModule(M);
    Copy->setTargetTriple(sys::getProcessTriple());
    Copy->setDataLayout("");
    std::string Error;
    Engine.reset(EngineBuilder(std::move(Copy)).setErrorStr(&Error).create());
    if (!Engine)
      ADD_FAILURE() << Error;
    Engine->finalizeObject();
  }

  using Signature = uint32_t(uint32_t, uint32_t, uint16_t, uint8_t);
  Signature *get(StringRef Name) {
    return reinterpret_cast<Signature *>(Engine->getFunctionAddress(Name.str()));
  }

private:
  std::unique_ptr<ExecutionEngine> Engine;
};

constexpr uint64_t Inputs[][4] = {{0, 0, 0, 0},
                                  {1, 2, 3, 4},
                                  {0xFFFFFFFF, 0x80000000, 0xFFFF, 0xFF},
                                  {0x12345678, 0x9ABCDEF0, 0x8001, 0x80},
                                  {100, 0xFFFFFF9C, 300, 200},
                                  {0x7FFFFFFF, 0x00010000, 0x7FFF, 0x7F}};

/// Selects random functions and compares their results. Returns what went wrong.
std::string tryModule(RandomIRShape Shape) {
  constexpr unsigned NumFunctions = 10;
  LLVMContext Context;
  setReplacementGlobalContext(&Context);
  std::string Problem;
  std::optional<std::string> FailedCheck = runProtected([&] {
    const std::string Triple = "zgpu-mobile-win32";
    Module M("random", Context);
    M.setTargetTriple(Triple);
    std::unique_ptr<ZGPUTargetMachine> TM(static_cast<ZGPUTargetMachine *>(
        findZGPUTarget(Triple)->createTargetMachine(Triple, "", "", TargetOptions(), None)));
    M.setDataLayout(TM->createDataLayout());
    auto *Lang = ConstantDataArray::get(Context, ArrayRef<uint32_t>({7, 7, 0, 0}));
    new GlobalVariable(M, Lang->getType(), true, GlobalValue::ExternalLinkage, Lang,
                       ShaderLangName);
    std::vector<std::string> Texts;
    for (unsigned I = 0; I != NumFunctions; ++I, ++Shape.Seed)
      Texts.push_back(print(*buildRandomIR(M, Shape)));
    std::string Text;
    raw_string_ostream Stream(Text);
    ASSERT_FALSE(llvm::verifyModule(M, &Stream)) << Stream.str();
    HostCode Host(M);

    GpuPassManager PM;
    auto *Functions = new MachineModuleInfoWrapperPass(TM.get());
    TargetPassConfig *Config = TM->createPassConfig(PM);
    PM.add(Config);
    PM.add(Functions);
    Config->setInitialized();
    PM.add(createSelectableTypes());
    PM.add(createZGPUISel());
    PM.add(createMachineVerifierPass("selection"));
    runPasses(PM, M);

    unsigned Number = 0;
    for (Function &F : M) {
      if (F.isDeclaration())
        continue;
      SelectedCode Code(*Functions->getMMI().getMachineFunction(F));
      for (const auto &In : Inputs) {
        // Only the lowest byte of a byte's register is known.
        const uint64_t Registers[] = {In[0], In[1], In[2], In[3] | 0xA500};
        const uint32_t Expected = Host.get(F.getName())(In[0], In[1], In[2], In[3]);
        const uint32_t Result = Code.run(Registers);
        if (!Code.getProblem().empty() || Result != Expected) {
          Problem = (F.getName() + ": " + Code.getProblem() + " " + Twine(Result) + " instead of " +
                     Twine(Expected) + " for " + Twine(In[0]) + ", " + Twine(In[1]) + ", " +
                     Twine(In[2]) + ", " + Twine(In[3]) + "\n" + Texts[Number])
                        .str();
          raw_string_ostream Stream(Problem);
          Functions->getMMI().getMachineFunction(F)->print(Stream);
          return;
        }
      }
      ++Number;
    }
  });
  setReplacementGlobalContext(nullptr);
  return FailedCheck ? *FailedCheck : Problem;
}

struct Case {
  const char *Name;
  RandomIRShape Shape;
};

class Selection : public testing::TestWithParam<Case> {};

TEST_P(Selection, ComputesWhatTheHostDoes) {
  const unsigned Runs = getSetting("ZGPU_SELECTION_RUNS", 3);
  const unsigned First = getSetting("ZGPU_SELECTION_SEED", 1);
  for (unsigned Run = 0; Run != Runs; ++Run) {
    RandomIRShape Shape = GetParam().Shape;
    Shape.Seed = uint64_t(First + Run) * 1000;
    Shape.Statements = getSetting("ZGPU_SELECTION_STATEMENTS", Shape.Statements);
    const std::string Problem = tryModule(Shape);
    ASSERT_TRUE(Problem.empty()) << "seed " << First + Run << ", " << Problem;
  }
}

INSTANTIATE_TEST_SUITE_P(Random, Selection,
                         testing::Values(Case{"Plain", {}}, Case{"Optimized", {0, 25, false, true}},
                                         Case{"Odd", {0, 15, true, false}},
                                         Case{"OddOptimized", {0, 15, true, true}}),
                         [](const auto &Info) { return std::string(Info.param.Name); });

} // namespace
