// What is decided when registers are allocated: levels of waiting fibers, registers around
// barriers.

#include "../MachineCode.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MIRPrinter.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/CodeGen/TargetPassConfig.h"
#include "llvm/IR/LegacyPassManager.h"

using namespace llvm;
using namespace zgpu;

namespace {

/// Runs Pass on a function with the analyses that it asks for. SetUp comes first.
void runPass(StringRef Body, StringRef IR, FunctionPass *Pass,
             function_ref<void(const ZGPUTargetMachine &, MachineFunction &)> SetUp,
             function_ref<void(const ZGPUTargetMachine &, MachineFunction &)> Check) {
  // The text is that of MachineCode, but the functions have to belong to the pass manager.
  MachineCode Code(Body, "fixedStack: [ { id: 0, size: 4, alignment: 4 } ]\n", IR);
  legacy::PassManager PM;
  // A plain pointer is kept because the manager owns the pass once it is added, and the parser
  // below still needs its MachineModuleInfo.
  auto *Functions = new MachineModuleInfoWrapperPass(Code.TM.get());
  TargetPassConfig *Config = Code.TM->createPassConfig(PM);
  PM.add(Config);
  PM.add(Functions);
  Config->setInitialized();
  std::string Text;
  raw_string_ostream OS(Text);
  // The module comes first and the function after it, which together is the text of a MIR file.
  // Parsing it again creates the function within the MachineModuleInfo of this manager.
  printMIR(OS, *Code.M);
  printMIR(OS, *Code.MF);
  auto Parser = createMIRParser(MemoryBuffer::getMemBufferCopy(OS.str()), Code.Context);
  std::unique_ptr<Module> M = Parser->parseIRModule();
  // parseMachineFunctions returns true on an error.
  ASSERT_FALSE(Parser->parseMachineFunctions(*M, Functions->getMMI()));
  MachineFunction &MF = *Functions->getMMI().getMachineFunction(*M->getFunction("main"));
  // Gets the function that was just parsed, not Code.MF, because the pass will see this one.
  // Whatever SetUp records by register or function info has to refer to it.
  SetUp(*Code.TM, MF);
  PM.add(Pass);
  // The check is a pass of its own behind the tested one, since the machine functions are gone
  // when the manager has finished its run.
  struct Checker : MachineFunctionPass {
    // A local class can't have static data members, so the ID lives in a function.
    static char &getID() {
      static char ID;
      return ID;
    }
    // Only refers to the caller's lambda, which is enough because the manager runs before runPass
    // returns.
    function_ref<void(const ZGPUTargetMachine &, MachineFunction &)> Check;
    explicit Checker(decltype(Check) Check) : MachineFunctionPass(getID()), Check(Check) {}
    bool runOnMachineFunction(MachineFunction &MF) override {
      Check(getTargetMachine(MF), MF);
      return false;
    }
  };
  PM.add(new Checker(Check));
  PM.run(*M);
}

constexpr char Shader[] = "define void @main() { ret void }";

TEST(PostRAPasses, ResumeCount) {
  // First is the level that the early pass records and Final that of the late one. The late count
  // is never higher in these rows: a plain jump gives 2 and then 1, two arms give 3 and then 2,
  // but a branch within a branch needs 3 both times.
  struct {
    const char *Body;
    unsigned First, Final;
  } const Cases[] = {
      {"END 1", 1, 1},
      {"bb.0:\nJUMP %bb.1, 1\nbb.1:\nEND 1", 2, 1},
      // An arm, two arms, one arm in another.
      {"bb.0:\nBRANCH $p0_a, %bb.2, 1\nbb.1:\nNOP 0, 1\nbb.2:\nEND 1", 2, 2},
      {"bb.0:\nBRANCH $p0_a, %bb.2, 1\nbb.1:\nJUMP %bb.3, 1\nbb.2:\nNOP 0, 1\nbb.3:\nEND 1", 3, 2},
      {"bb.0:\nBRANCH $p0_a, %bb.3, 1\nbb.1:\nBRANCH $p0_b, %bb.3, 1\nbb.2:\nNOP 0, 1\nbb.3:\nEND "
       "1",
       3, 3},
      // A branch in two loops.
      {"bb.0:\nNOP 0, 1\nbb.1:\nNOP 0, 1\nbb.2:\nBRANCH $p0_a, %bb.4, 1\nbb.3:\nNOP 0, 1\n"
       "bb.4:\nBRANCH $p0_b, %bb.2, 1\nbb.5:\nBRANCH $p0_c, %bb.1, 1\nbb.6:\nEND 1",
       3, 2},
  };
  for (const auto &Case : Cases)
    for (bool IsFinal : {false, true})
      runPass(
          Case.Body, Shader, IsFinal ? createZGPUFinalResumeCount() : createZGPUResumeCount(),
          [](const ZGPUTargetMachine &, MachineFunction &) {},
          [&](const ZGPUTargetMachine &TM, MachineFunction &) {
            EXPECT_EQ(TM.Facts.ModuleMaxRCLevel, IsFinal ? Case.Final : Case.First) << Case.Body;
          });
}

/// All values that exist at a barrier are on the stack there, also at the second one.
TEST(PostRAPasses, SavesRegistersAroundBarriers) {
  ChipSelectionScope Saved;
  selectChip(0x51010000);
  constexpr char Compute[] =
      "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>\n"
      "define void @main() { ret void }";
  // The same code runs with a small and a large work group. Only the large one turns on the share
  // mode and gets the saves.
  for (unsigned Items : {256u, 1024u})
    runPass(
        "bb.0:\n$r9_a = FMOVri 0, 1\nBAR 1\n$p0_a = FCMP32pri $r9_a, 0, 4, 1\nBAR 1\n"
        "BRANCH $p0_a, %bb.1, 1\nbb.1:\nEND 1",
        Compute, createZGPUPostRAFixups(),
        [&](const ZGPUTargetMachine &TM, MachineFunction &MF) {
          // These facts are set by hand because no other pass has run that would supply them.
          MF.getInfo<ZGPUMachineFunctionInfo>()->setWorkGroupSize(Items, 1, 1);
          TM.Facts.HasBarrier = true;
          TM.Facts.ModuleMaxRCLevel = 20;
        },
        [&](const ZGPUTargetMachine &TM, MachineFunction &MF) {
          EXPECT_EQ(TM.Waves.ShareMode, Items == 1024);
          std::string Opcodes;
          for (const MachineInstr &MI : MF.front())
            Opcodes += (TM.getInstrInfo()->getName(MI.getOpcode()) + " ").str();
          // With 1024 items each barrier gets stores before it, and a stack adjustment and loads
          // behind it. At the second barrier the predicate $p0_a exists too, which adds
          // PREDSPILLSTORE and PREDSPILLLOAD. $r9_a is stored there again although nothing reads
          // it later. Only opcodes are compared, so slots and offsets are free to change.
          EXPECT_EQ(Opcodes,
                    Items == 256
                        ? "FMOVri BAR FCMP32pri BAR BRANCH "
                        : "FMOVri NOP FSTOREp FSTOREp BAR IMOVri STACKADJUST FLOADp FLOADp "
                          "FCMP32pri NOP FSTOREp PREDSPILLSTORE FSTOREp BAR IMOVri STACKADJUST "
                          "FLOADp PREDSPILLLOAD FLOADp BRANCH ");
        });
}

/// Full and half symbols that want a constant register for themselves get different ones.
TEST(PostRAPasses, SymbolsWithConstantRegistersOfTheirOwn) {
  constexpr char Kernels[] =
      "@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
      "@a = external global i32\n@b = external global i32\ndefine void @main() { ret void }";
  runPass(
      "%2:fullrc = FMOVrr %0:fullcc, 1\n%3:halfrc = HFMOVrr %1:halfcc, 1\nEND 1", Kernels,
      createZGPUConstRegAlloc(),
      [](const ZGPUTargetMachine &TM, MachineFunction &MF) {
        // Ties the constant register that each move reads to a symbol, the full one to a and the
        // half one to b. Neither register is defined in the code, so the pass has to find its
        // place through this record.
        const MachineInstr &First = MF.front().front();
        for (const MachineInstr *MI : {&First, First.getNextNode()}) {
          ZGPUSymbolRegInfo Symbol;
          Symbol.value = MF.getFunction().getParent()->getNamedGlobal(MI == &First ? "a" : "b");
          Symbol.vreg = MI->getOperand(1).getReg();
          Symbol.hwReg = 0;
          Symbol.numComponents = 1;
          Symbol.flags = ZGPUSymbolRegInfo::OwnVec4;
          TM.Symbols.addSymbolReg(Symbol.vreg, Symbol);
        }
      },
      [](const ZGPUTargetMachine &, MachineFunction &MF) {
        const MachineInstr &First = MF.front().front();
        const Register Full = First.getOperand(1).getReg(),
                       Half = First.getNextNode()->getOperand(1).getReg();
        // Either symbol may come first. If the full one has constants 0 to 3, these are halves 0
        // to 7 and the half one starts at 8. If the half one is at 0, the full one starts at the
        // next group of four, at 4.
        EXPECT_TRUE((Full == ZGPU::constFull(0) && Half == ZGPU::constHalf(8)) ||
                    (Full == ZGPU::constFull(4) && Half == ZGPU::constHalf(0)));
      });
}

} // namespace
