// What the greedy allocator makes of facts that the target machine knows. Cases that need only code
// are in tests/passes.

#include "Backend/Registers/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/Context.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MIRParser/MIRParser.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include "llvm/CodeGen/Passes.h"
#include "llvm/CodeGen/TargetPassConfig.h"
#include "llvm/IR/LegacyPassManager.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/MemoryBuffer.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

/// The names of the registers that the instructions of Body define, in order. Body is one block.
static std::string allocate(const std::string &Body,
                            function_ref<void(ZGPUTargetMachine &, MachineFunction &)> Prepare) {
  registerPasses();
  LLVMContext Context;
  ThreadContextScope Thread(Context);
  ChipSelectionScope Scope;
  selectChip(findChip("q100v1")->getChipId());
  const std::string Triple = "zgpu-mobile-win32";
  std::unique_ptr<ZGPUTargetMachine> TM(static_cast<ZGPUTargetMachine *>(
      findZGPUTarget(Triple)->createTargetMachine(Triple, "", "", TargetOptions(), None)));
  // The text holds two MIR documents: the IR module, then the machine function main. Body brings
  // whole lines with their own indentation and line ends, and END 0 closes the block behind them.
  const std::string Text =
      "--- |\n"
      "  @__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>\n"
      "  define void @main() { ret void }\n"
      "...\n---\nname: main\ntracksRegLiveness: true\nbody: |\n  bb.0:\n" +
      Body + "    END 0\n...\n";
  auto Parser = createMIRParser(MemoryBuffer::getMemBufferCopy(Text), Context);
  std::unique_ptr<Module> M = Parser->parseIRModule();
  M->setTargetTriple(Triple);
  M->setDataLayout(TM->createDataLayout());

  legacy::PassManager PM;
  // The pass manager owns the wrapper once it is added, but the pointer stays good while PM lives.
  // The function is parsed into its MMI before PM runs, so the allocator works on the parsed main
  // and not on a new, empty function.
  auto *Functions = new MachineModuleInfoWrapperPass(TM.get());
  TargetPassConfig *Config = TM->createPassConfig(PM);
  PM.add(Config);
  PM.add(Functions);
  Config->setInitialized();
  // True means failure. The returned words match no expected register list, so the caller's
  // EXPECT_EQ reports it.
  if (Parser->parseMachineFunctions(*M, Functions->getMMI()))
    return "wrong text";
  MachineFunction &MF = *Functions->getMMI().getMachineFunction(*M->getFunction("main"));
  TM->getCompileOptions().PreRASSADestruction = true;
  // Prepare needs the parsed block, which it may change, and has to be done before PM.run, where
  // the options take effect.
  Prepare(*TM, MF);
  PM.add(createZGPURegAlloc());
  PM.add(Pass::createPass(&VirtRegRewriterID));
  PM.add(createZGPURegAllocFinish());
  PM.run(*M);

  std::string Defs;
  // The rewriter has replaced virtual registers with physical ones by now. Instructions without
  // explicit results, such as a store, add no name.
  for (const MachineInstr &MI : MF.front())
    for (const MachineOperand &MO : MI.defs())
      Defs += (Defs.empty() ? "" : " ") + TM->getRegisterInfo()->getRegAsmName(MO.getReg()).str();
  return Defs;
}

TEST(GreedyRegAlloc, CombinedValuesAreNeighboursWhereArithmeticDominates) {
  // %0 to %3 are all alive at COMBINEVEC2, so they need four registers. %2 is defined between the
  // two combined values and separates them if registers are handed out in order.
  const std::string Body = "    %0:fullrc = IMOVri 1, 1\n"
                           "    %1:fullrc = IADDri %0, 1, 1\n"
                           "    %2:fullrc = IMOVri 2, 1\n"
                           "    %3:fullrc = IADDri %0, 3, 1\n"
                           "    COMBINEVEC2 %1, %3, 1\n"
                           "    %4:fullrc = IADDrr %1, %2, 1\n"
                           "    %5:fullrc = IADDrr %4, %3, 1\n"
                           "    ISTOREg %0, 1, %5, $hw_null0, $hw_null1, $hw_null2, 1, 1\n";
  // Without the fact, %1 and %3 land in b and d, with %2 in c between them. With it they get a and
  // b.
  for (bool Dominates : {false, true})
    EXPECT_EQ(allocate(Body, [&](auto &TM, auto &) { TM.Facts.setALUDominated(Dominates); }),
              Dominates ? "DP_R0_c DP_R0_a DP_R0_d DP_R0_b DP_R0_a DP_R0_a"
                        : "DP_R0_a DP_R0_b DP_R0_c DP_R0_d DP_R0_b DP_R0_b");
}

TEST(GreedyRegAlloc, InlineAssemblyGetsHalvesThatBeginAFullRegister) {
  const std::string Body = "    %0:halfrc = HIMOVri 1, 1\n"
                           "    %1:halfrc = HIMOVri 2, 1\n"
                           "    HISTOREg $hw_null0, 1, %0, $hw_null0, $hw_null1, $hw_null2, 1, 1\n";
  // %0 is in HR0_a both times. The operand of the assembly moves from HR0_b, the second half of a
  // full register, to HR0_c, which begins the next one.
  for (bool NamesPart : {false, true})
    EXPECT_EQ(allocate(Body,
                       [&](ZGPUTargetMachine &TM, MachineFunction &MF) {
                         TM.getCompileOptions().ForceSingleRegisterPool = true;
                         // The block ends in the store and END, so two back from the end is just
                         // before the store. There %1 is already defined and %0 is still needed,
                         // which keeps them in different registers.
                         MachineBasicBlock &MBB = MF.front();
                         // LLVM's reader expects flags that this target doesn't use.
                         MachineInstr *Asm =
                             BuildMI(MBB, std::prev(MBB.end(), 2), DebugLoc(),
                                     TM.getInstrInfo()->get(TargetOpcode::INLINEASM))
                                 .addExternalSymbol("mov.f32f32 r0.x, $0.full")
                                 .addImm(1)
                                 .addReg(Register::index2VirtReg(1));
                         MF.getInfo<ZGPUMachineFunctionInfo>()->InlineAsmOperands[Asm][0] = {
                             2, 1, {"r"}, false, NamesPart};
                       }),
              NamesPart ? "HR0_a HR0_c" : "HR0_a HR0_b");
}
