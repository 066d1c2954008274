// Random functions come from IR through all passes and must have their waits in the end.
// ZGPU_COMPILED_RUNS sets how many modules are tried (2 by default).

#include "../Selection/RandomIR.h"
#include "Backend/CodeGen/CompileDriver.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "HazardChecker.h"
#include "llvm/CodeGen/MIRParser/MIRParser.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MemoryBuffer.h"
#include "llvm/Support/SourceMgr.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

constexpr char Triple[] = "q100v1-mobile-win32";
constexpr uint32_t ChipID = 0x51010000;

/// The machine code of random functions, as text.
std::string compileRandomModule(uint64_t Seed) {
  LLVMContext Context;
  ThreadContextScope Thread(Context);
  setTargetTriple(Context, Triple);
  Module M("random", Context);
  M.setTargetTriple(Triple);
  M.setDataLayout("e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-"
                  "v64:64:64");
  auto *Language = ConstantDataVector::get(Context, ArrayRef<uint32_t>({7, 7, 0, 0}));
  new GlobalVariable(M, Language->getType(), true, GlobalValue::ExternalLinkage, Language,
                     ShaderLangName);
  // One node serves both named lists below, so the two limits stay equal at 192.
  auto *Limit = MDNode::get(
      Context, ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), 192)));
  M.getOrInsertNamedMetadata("zgpu.constant_store.limits")->addOperand(Limit);
  M.getOrInsertNamedMetadata("zgpu.constant_store.reg.index.limits")->addOperand(Limit);
  for (unsigned I = 0; I != 5; ++I)
    buildRandomIR(M, {.Seed = Seed + I, .OddForms = I % 2 != 0});

  std::string Text;
  raw_string_ostream OS(Text);
  CompileJob Job{LlcOptions(), M};
  Job.Options.ChipID = ChipID;
  Job.Options.TargetTriple = Triple;
  // Seed is five times the run, so the division gives back the run and each module gets the next
  // level: runs 0 to 3 use levels 0 to 3, and run 4 starts at 0 again. The default of two runs
  // reaches levels 0 and 1.
  Job.Options.OptLevel = Seed / 5 % 4;
  Job.MachineCode = &OS;
  std::optional<std::string> Failure = runProtected([&] { EXPECT_EQ(compile(Job), 0u); });
  EXPECT_EQ(Failure.value_or(""), "") << "seed " << Seed;
  // LLVM checks what it reads, but the target's pseudo registers have no liveness by now.
  constexpr StringLiteral Liveness = "tracksRegLiveness: true";
  OS.flush();
  // The search goes on from the replaced place, which no longer matches, so the loop ends.
  for (size_t At = 0; (At = Text.find(Liveness.data(), At)) != std::string::npos;)
    Text.replace(At, Liveness.size(), "tracksRegLiveness: false");
  return Text;
}

TEST(CompiledCode, HasItsWaits) {
  ChipSelectionScope Saved;
  selectChip(ChipID);
  const char *Setting = getenv("ZGPU_COMPILED_RUNS");
  const unsigned Runs = Setting ? atoi(Setting) : 2;
  for (unsigned Run = 0; Run != Runs; ++Run) {
    const std::string Text = compileRandomModule(5 * Run);
    ASSERT_NE(Text, "");
    // The text is parsed in a new context, so no IR objects pass from the compile to the check.
    LLVMContext Context;
    std::unique_ptr<ZGPUTargetMachine> TM(static_cast<ZGPUTargetMachine *>(
        findZGPUTarget(Triple)->createTargetMachine(Triple, "", "", TargetOptions(), None)));
    MachineModuleInfo Functions(TM.get());
    auto Parser = createMIRParser(MemoryBuffer::getMemBuffer(Text), Context);
    std::unique_ptr<Module> M = Parser->parseIRModule();
    ASSERT_TRUE(M);
    ASSERT_FALSE(Parser->parseMachineFunctions(*M, Functions));
    // Functions without machine code give null here and are passed over. The others are walked 30
    // times, with the seeds Run to Run + 29.
    for (const Function &F : *M)
      if (const MachineFunction *MF = Functions.getMachineFunction(F))
        ASSERT_EQ(findHazard(*MF, 30, Run), "") << "seed " << 5 * Run << ", " << F.getName().str();
  }
}

} // namespace
