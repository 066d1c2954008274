// Questions that every machine pass asks for each instruction and operand. Times are of one
// question.

#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/Description/ZGPUTarget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineModuleInfo.h"
#include <benchmark/benchmark.h>

using namespace llvm;
using namespace zgpu;

namespace {

/// Every opcode once, with registers and immediates where it wants them, in an order that a branch
/// predictor can't learn.
class Instructions {
public:
  Instructions()
      : TM(static_cast<ZGPUTargetMachine *>(
            findZGPUTarget("zgpu")->createTargetMachine("zgpu", "", "", TargetOptions(), None))),
        M("m", Context), MMI(TM.get()) {
    M.setDataLayout(TM->createDataLayout());
    Function *F = Function::Create(FunctionType::get(Type::getVoidTy(Context), false),
                                   Function::ExternalLinkage, "main", M);
    MachineFunction &MF = MMI.getOrCreateMachineFunction(*F);
    const unsigned First = ZGPU::AADDBAs32Mi, Count = ZGPU::INSTRUCTION_LIST_END - First;
    for (unsigned I = 0; I != 1024; ++I) {
      const MCInstrDesc &Desc = ZGPUInsts[First + I * 1009 % Count];
      MachineInstr *MI = MF.CreateMachineInstr(Desc, DebugLoc(), /*NoImplicit=*/true);
      for (unsigned Op = 0; Op != Desc.getNumOperands(); ++Op)
        MI->addOperand(MF, Desc.OpInfo[Op].RegClass >= 0
                               ? MachineOperand::CreateReg(ZGPU::R0_a + Op, Op < Desc.getNumDefs())
                               : MachineOperand::CreateImm(1));
      List.push_back(MI);
    }
  }

  template <typename Question> static void ask(benchmark::State &State, Question Ask) {
    static const Instructions All;
    unsigned I = 0;
    for (auto _ : State)
      benchmark::DoNotOptimize(Ask(*All.List[I++ % 1024]));
  }

private:
  LLVMContext Context;
  std::unique_ptr<ZGPUTargetMachine> TM;
  Module M;
  MachineModuleInfo MMI;
  std::vector<const MachineInstr *> List;
};

} // namespace

#define QUESTION(NAME, ...)                                                                        \
  static void NAME(benchmark::State &State) {                                                      \
    Instructions::ask(State, [](const MachineInstr &MI) { return __VA_ARGS__; });                  \
  }                                                                                                \
  BENCHMARK(NAME)

QUESTION(NoQuestion, MI.getOpcode());
QUESTION(ClassOfInstr, ZGPUInstrInfo::getInstrClass(MI));
QUESTION(IsTexture, ZGPUInstrInfo::isTextureInstruction(MI));
QUESTION(IsConstantLoad, LDSTInstrInfo::isLDC(MI));
QUESTION(SourceOperand, ZGPUInstrInfo::getSrcOprnd(MI, 0));
QUESTION(OtherForm, ZGPUInstrInfo::getOperandFormOpcode(MI.getOpcode(), 0, 'i'));
QUESTION(ClassOfRegister, ZGPURegisterInfo::getPhysRegClass(ZGPU::R0_a + MI.getOpcode() % 1024));
