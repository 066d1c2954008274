// Random functions go through the whole code generator and must still compute what they do on the
// host. ZGPU_PIPELINE_RUNS sets how many modules are tried for each level (3 by default, 5
// functions each), ZGPU_PIPELINE_SEED and ZGPU_PIPELINE_LEVEL where they begin,
// ZGPU_PIPELINE_STATEMENTS how long the functions are. ZGPU_PIPELINE_STOP names the last pass, and
// ZGPU_PIPELINE_PRINT shows the code: so one finds the faulty one.

#include "../Selection/RandomIR.h"
#include "../Selection/SelectedCode.h"
#include "Backend/CodeGen/CompileDriver.h"
#include "Backend/Encoding/Object/ConstantLayout.h"
#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Recovery.h"
#include "llvm/ExecutionEngine/MCJIT.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/Host.h"
#include "llvm/Support/TargetSelect.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

// Text that is no number reads as 0, so ZGPU_PIPELINE_RUNS=x would try no module at all.
unsigned getSetting(const char *Name, unsigned Default) {
  const char *Text = getenv(Name);
  return Text ? atoi(Text) : Default;
}

// Each row feeds the four integer parameters. The third value stays within 16 bits and the fourth
// within 8, the widths that the host signature gives them, so narrowing loses nothing.
constexpr uint32_t Inputs[][4] = {{0, 0, 0, 0},
                                  {1, 2, 3, 4},
                                  {0xFFFFFFFF, 0x80000000, 0xFFFF, 0xFF},
                                  {0x12345678, 0x9ABCDEF0, 0x8001, 0x80},
                                  {100, 0xFFFFFF9C, 300, 200}};
// The buffer is mapped 80 bytes lower, at 0xFB0, so a function can reach 80 bytes on either side
// of the pointer.
constexpr uint32_t Address = 0x1000;
using Buffer = std::array<uint8_t, 160>; ///< Address is its middle

// Holds the returned word together with the buffer after the call, so a wrong or missing store
// counts as a difference even when the result agrees.
struct Outcome {
  uint32_t Result;
  Buffer Memory;
  bool operator==(const Outcome &Other) const {
    return Result == Other.Result && Memory == Other.Memory;
  }
};

// The factor 37 is odd, so the bytes modulo 256 repeat only after 256 steps and all 160 differ:
// byte 0 is 100, byte 5 is 285 - 256 = 29. A byte loaded from the wrong offset is therefore
// noticed.
Buffer makeBuffer() {
  Buffer Bytes;
  for (unsigned I = 0; I != Bytes.size(); ++I)
    Bytes[I] = 37 * I + 100;
  return Bytes;
}

/// What each function makes of each input on the host.
std::map<std::string, std::vector<Outcome>> runOnHost(const Module &M) {
  // The static initialiser runs both setup calls once per process, however many modules follow.
  static bool Ready = (InitializeNativeTarget(), InitializeNativeTargetAsmPrinter(), true);
  (void)Ready;
  // The engine takes ownership of its module and needs the host's triple, so it gets a clone; M
  // keeps the chip's triple and layout for the compiler.
  std::unique_ptr<Module> Copy = CloneModule(M);
  Copy->setTargetTriple(sys::getProcessTriple());
  // An empty layout discards the chip's pointer widths, and MCJIT then fills in the host's.
  Copy->setDataLayout("");
  std::unique_ptr<ExecutionEngine> Engine(EngineBuilder(std::move(Copy)).create());
  Engine->finalizeObject();
  std::map<std::string, std::vector<Outcome>> Outcomes;
  for (const Function &F : M) {
    if (F.isDeclaration())
      continue;
    // The code belongs to the engine, which is destroyed on return, so the functions are called
    // here and only their outcomes leave.
    auto *Code = reinterpret_cast<uint32_t (*)(uint32_t, uint32_t, uint16_t, uint8_t, uint8_t *)>(
        Engine->getFunctionAddress(F.getName().str()));
    for (const auto &In : Inputs) {
      // A fresh buffer keeps one call's stores out of the next. Outcomes are appended in the order
      // of Inputs, so tryModule() can look them up by the same index.
      Outcome O = {0, makeBuffer()};
      O.Result = Code(In[0], In[1], In[2], In[3], &O.Memory[80]);
      Outcomes[F.getName().str()].push_back(O);
    }
  }
  return Outcomes;
}

/// The literals that the driver writes into constant registers.
void setConstants(SelectedCode &Code, const ZGPUTargetMachine &TM) {
  for (auto I = TM.Symbols.symbolRegs_begin(); I != TM.Symbols.symbolRegs_end(); ++I) {
    auto *G = dyn_cast_or_null<GlobalVariable>(I->value);
    if (!G || !G->hasInitializer())
      continue;
    // Offset counts bytes and a register holds four, so the scalar at byte 8 lands in Reg + 2.
    // Floats go in as their bit pattern.
    forEachScalar(*G->getInitializer(), G->getParent()->getDataLayout(), 0,
                  [&](const Constant &Scalar, uint64_t Offset) {
                    const APInt Bits =
                        isa<ConstantInt>(Scalar)
                            ? cast<ConstantInt>(Scalar).getValue()
                            : cast<ConstantFP>(Scalar).getValueAPF().bitcastToAPInt();
                    if (unsigned Reg = ZGPU::fromStableReg(I->hwReg); ZGPU::isConstReg(Reg))
                      Code.setConstant(Reg + Offset / 4, Bits.getZExtValue());
                  });
  }
}

struct PipelineCase {
  unsigned Level;
  std::string Chip; ///< "_64" for pointers of 64 bits
  RandomIRShape Shape;
};

// Returns an empty string on success, else the first mismatch, a nonzero compiler result or the
// text of a failed check, which takes precedence over the others.
std::string tryModule(const PipelineCase &Case) {
  constexpr unsigned NumFunctions = 5;
  LLVMContext Context;
  ThreadContextScope Thread(Context);
  std::string Problem;
  std::optional<std::string> FailedCheck = runProtected([&] {
    Module M("random", Context);
    M.setTargetTriple(Case.Chip + "-mobile-win32");
    if (StringRef(Case.Chip).endswith("_64"))
      M.setDataLayout("e-p0:32:32-p1:64:64-p2:64:64-p3:32:32-p4:64:64-f16:16:16-f32:32:32-"
                      "i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:128:128");
    setTargetTriple(Context, M.getTargetTriple());
    auto *Lang = ConstantDataVector::get(Context, ArrayRef<uint32_t>({7, 7, 0, 0}));
    new GlobalVariable(M, Lang->getType(), true, GlobalValue::ExternalLinkage, Lang,
                       ShaderLangName);
    M.getOrInsertNamedMetadata("zgpu.constant_store.limits")
        ->addOperand(MDNode::get(
            Context, ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), 192))));
    RandomIRShape Shape = Case.Shape;
    for (unsigned I = 0; I != NumFunctions; ++I, ++Shape.Seed)
      buildRandomIR(M, Shape);
    // The host runs first, before compile() works on M.
    const auto Expected = runOnHost(M);
    if (getenv("ZGPU_PIPELINE_PRINT"))
      errs() << M;

    CompileJob Job{LlcOptions(), M};
    // The chip is looked up without its suffix, "q100v1" for "q100v1_64"; the triple keeps it.
    Job.Options.ChipID = findChip(StringRef(Case.Chip).split('_').first)->getChipId();
    Job.Options.TargetTriple = M.getTargetTriple();
    Job.Options.OptLevel = Case.Level;
    // Runs inside compile(), where TM can still hand out the machine functions, and leaves at the
    // first mismatch.
    Job.Inspect = [&](ZGPUTargetMachine &TM) {
      for (const auto &[Name, Outcomes] : Expected) {
        const MachineFunction &MF = *TM.getMachineFunction(*M.getFunction(Name));
        SelectedCode Code(MF);
        setConstants(Code, TM);
        if (getenv("ZGPU_PIPELINE_PRINT")) {
          errs() << MF.getFunction();
          MF.print(errs());
        }
        for (unsigned I = 0; I < std::size(Inputs); ++I) {
          Outcome O = {0, makeBuffer()};
          Code.mapGlobalMemory(Address - 80, O.Memory);
          // The set bits above the 8-bit argument, 0x80 becoming 0xA580, catch code that relies on
          // a clean upper part. The host sees just the low byte.
          O.Result =
              Code.run({Inputs[I][0], Inputs[I][1], Inputs[I][2], Inputs[I][3] | 0xA500, Address});
          if (Code.getProblem().empty() && O == Outcomes[I])
            continue;
          raw_string_ostream OS(Problem);
          OS << Name << ", input " << I << ": " << Code.getProblem() << " " << O.Result
             << " instead of " << Outcomes[I].Result << "\n";
          MF.print(OS);
          return;
        }
      }
      // Code stopped after an earlier pass is not ready to be written as an object.
      if (!getenv("ZGPU_PIPELINE_STOP"))
        EXPECT_FALSE(ZGPUMachineObjWriter(TM, M, {}).write().empty());
    };
    if (uint32_t Result = compile(Job))
      Problem = "result " + std::to_string(Result);
  });
  return FailedCheck.value_or(Problem);
}

} // namespace

TEST(Pipeline, ComputesWhatTheHostDoes) {
  registerPasses();
  if (const char *Stop = getenv("ZGPU_PIPELINE_STOP"))
    cl::getRegisteredOptions()["stop-after"]->addOccurrence(0, "stop-after", Stop);
  const unsigned FirstLevel = getSetting("ZGPU_PIPELINE_LEVEL", 0);
  const unsigned Runs = getSetting("ZGPU_PIPELINE_RUNS", 3);
  const unsigned First = getSetting("ZGPU_PIPELINE_SEED", 1);
  // The last chip of each line; the newest most often.
  const char *Chips[] = {"q100v1", "q100v1_64", "o100v1_64", "q100v1", "p2120v1", "p110v1"};
  for (unsigned Level = FirstLevel; Level < 4; ++Level)
    for (unsigned Run = First; Run != First + Runs; ++Run) {
      // Run and level both shift the choice, so the default runs 1 to 3 over four levels reach
      // indices 1 to 5 and then 0, which is every entry.
      PipelineCase Case = {Level, Chips[(Run + Level) % std::size(Chips)], {}};
      // Seeds of successive runs lie 1000 apart, so the five functions of one module never share a
      // seed with the next. The failure message prints Run, the value that ZGPU_PIPELINE_SEED
      // takes to begin there again.
      Case.Shape.Seed = Run * 1000;
      Case.Shape.Statements = getSetting("ZGPU_PIPELINE_STATEMENTS", Case.Shape.Statements);
      Case.Shape.OddForms = Run % 2;
      // Six successive runs cover all four pairs of the two flags: run 1 has odd forms alone, run
      // 2 neither, run 3 both, run 6 optimisation alone.
      Case.Shape.Optimize = Run % 3 == 0;
      ASSERT_EQ(tryModule(Case), "") << Case.Chip << " -O" << Level << ", seed " << Run;
    }
}
