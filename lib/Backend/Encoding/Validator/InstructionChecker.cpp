//===- InstructionChecker.cpp - The walk over a function ------------------===//

#include "Backend/Encoding/Validator/InstructionChecker.h"
#include "Backend/Encoding/Validator/InstructionValidator.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Messages.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

// Walks a machine function once, block by block, and sends each instruction to the check for its
// class. The pass at the end makes a new InstructionChecker for each function, so the counts, the
// current instruction and the mark of a program end never carry over to another. An instruction
// has to be taken before a finding can name it. The function itself is only read.
static cl::opt<bool> DisableValidator("disable-zgpuiv", cl::Hidden, cl::init(false),
                                      cl::desc("Disable the instruction validation"));

namespace zgpu {

// Only graphics modules need a program end. In others checkFlow does no more than count.
InstructionChecker::InstructionChecker(const MachineFunction &MF)
    : MF(MF), TM(getTargetMachine(MF)), Options(TM.getCompileOptions()),
      NeedsProgramEnd(isGraphicsLanguageModule(MF.getFunction().getParent())) {}

/// All pseudo instructions are counted together.
static unsigned getCountedClass(const MachineInstr &MI) {
  // This relies on the order of the enum: every class above ZIC_FAKE shares its slot in Taken.
  return std::min<unsigned>(ZGPUInstrInfo::getInstrClass(MI), ZGPU::ZIC_FAKE);
}

void InstructionChecker::take(const MachineInstr &MI) {
  Current = &MI;
  // Counting comes before any finding, so the first instruction of a class is number 1.
  ++Taken[getCountedClass(MI)];
}

// The text is printed before the assertion, which ends the run where assertions are on. With no
// current instruction the finding is about the whole function, and only its text appears.
void InstructionChecker::report(StringRef Finding, const Twine &Detail) {
  messages() << Finding << Detail << '\n';
  if (Current) {
    messages() << "    In inst# " << Taken[getCountedClass(*Current)] << ":    ";
    Current->print(messages());
  }
  assert(false && "back-end instruction validation failed");
  llvm_unreachable("the check above has failed");
}

void InstructionChecker::run() {
  for (const MachineBasicBlock &MBB : MF)
    if (!Options.EnableEarlyPreamble || !isInPreamble(MBB)) // the scalar ALU has its own rules
      for (const MachineInstr &MI : MBB)
        check(MI);
  // A missing end shows only after the last block. Current is cleared so that the last instruction
  // taken is not printed as the culprit.
  if (NeedsProgramEnd && !HasProgramEnd) {
    Current = nullptr;
    report("InvalidProgramEndError: ", "No program end instruction");
  }
}

void InstructionChecker::check(const MachineInstr &MI) {
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_FLOW:
    return checkFlow(MI);
  case ZGPU::ZIC_MOV:
    return checkMove(MI);
  case ZGPU::ZIC_ALU2:
    return checkALU2(MI);
  case ZGPU::ZIC_ALU3:
    return checkALU3(MI);
  case ZGPU::ZIC_EFU:
    return checkEFU(MI);
  case ZGPU::ZIC_TEX:
    return checkTexture(MI);
  case ZGPU::ZIC_LDST:
    return checkMemory(MI);
  // Synchronization is neither checked nor counted.
  case ZGPU::ZIC_SYNC:
    return;
  case ZGPU::ZIC_FAKE:
  case ZGPU::ZIC_VECTOR:
    return checkPseudo(MI);
  }
}

//===----------------------------------------------------------------------===//
// Flow and program ends
//===----------------------------------------------------------------------===//

/// Is MI the last instruction of its block? Short vertex shaders are filled up with nops.
static bool isLastButNops(const MachineInstr &MI) {
  const MachineBasicBlock &MBB = *MI.getParent();
  // An instruction at the very end leaves an empty range, which passes. END, NOP, NOP passes as
  // well, but END, NOP and then a move does not.
  return std::all_of(std::next(MI.getIterator()), MBB.instr_end(),
                     [](const MachineInstr &Next) { return Next.getOpcode() == ZGPU::NOP; });
}

void InstructionChecker::checkFlow(const MachineInstr &MI) {
  take(MI);
  // Modules that need no program end leave here, so their predication marks are not checked
  // either.
  if (!NeedsProgramEnd || (HasProgramEnd && MI.getOpcode() == ZGPU::NOP))
    return;
  if (HasProgramEnd)
    report("InvalidProgramEndError: ", "More instructions after END or RET");

  if (isFamily(MI, ZGPU::Family::END, ZGPU::Family::RETn)) {
    if (MI.getParent() != &MF.back())
      report("InvalidProgramEndError: ",
             "Basic block with END instruction is not the last basicblock");
    if (!isLastButNops(MI))
      report("InvalidProgramEndError: ",
             "END instruction is not the last instruction of basicblock");
    // Set only after both checks on the place of the end have passed; run asks for it when the
    // walk is over.
    HasProgramEnd = true;
  }
  if (isFamily(MI, ZGPU::Family::PREDT, ZGPU::Family::PREDF, ZGPU::Family::PREDE)) {
    const ZGPUOprndInfo Condition = getSource(MI, 0);
    requireRegister(Condition);
    // The kind is tested before the number, so a register of another kind is reported as such and
    // not as a wrong predicate.
    requireKind(Condition, getRegisterKind(Condition), PredicateRegister);
    if (Condition.Reg != ZGPU::P0_a)
      report("InternalError: ", "Only P0 is allowed");
  }
}

//===----------------------------------------------------------------------===//
// Pseudo instructions: fetches that start before the shader
//===----------------------------------------------------------------------===//

void InstructionChecker::checkPseudo(const MachineInstr &MI) {
  take(MI);
  // Other pseudo instructions are only counted.
  if (!ZGPUInstrInfo::isInitialInstruction(MI.getOpcode()))
    return;
  if (MI.getOpcode() == ZGPU::ITEX || MI.getOpcode() == ZGPU::ITEXMUL) {
    constexpr int64_t LargestOffset = 65536;
    const MachineOperand &Texture = MI.getOperand(8), &Sampler = MI.getOperand(9);
    const bool IsBindless = MI.getOperand(11).getImm();
    // An ID that is no immediate passes, as its value is not known here. End itself is excluded,
    // which is why the bindless limit is passed as LargestOffset + 1: 65536 is still accepted.
    auto IsBelow = [](const MachineOperand &ID, int64_t End) {
      return !ID.isImm() || ID.getImm() < End;
    };
    if (IsBindless)
      assert(IsBelow(Sampler, LargestOffset + 1) && IsBelow(Texture, LargestOffset + 1) &&
             "Bindless offset S/T too large");
    else {
      assert(IsBelow(Sampler, 16) && "The sampler index to use for sampling (0-15).");
      assert(IsBelow(Texture, 32) && "The texture index to use for sampling (0-31).");
    }
  }
  checkInitialResults(MI);
}

// The first result that is not null fixes where all others must be. Skipped counts the nulls
// before it, while a null further on still uses up a number. For null, R, null, S the values are
// First = R and Skipped = 1, so S at index 3 must be R + 3 - 1 = R + 2. An instruction with
// nothing but nulls passes.
void InstructionChecker::checkInitialResults(const MachineInstr &MI) {
  auto IsNull = [](Register Reg) { return Reg >= ZGPU::HW_NULL0 && Reg <= ZGPU::HW_NULL3; };
  const auto [FullClass, HalfClass] = ZGPURegisterInfo::getRFModeSpecificGPRC(TM);
  Register First;
  unsigned Skipped = 0;
  for (unsigned I = 0, E = ZGPUInstrInfo::getNumDefs(MI); I != E; ++I) {
    const Register Reg = MI.getOperand(I).getReg();
    if (IsNull(Reg)) {
      Skipped += !First;
      continue;
    }
    if (!First) {
      First = Reg;
      // Either precision will do, but the class and the limit of 64 are tested for the first
      // register only.
      assert((FullClass->contains(Reg) || HalfClass->contains(Reg)) &&
             ZGPURegisterInfo::getHWEncoding(Reg) < 64 && "DstReg too high");
    }
    assert(Reg == First + I - Skipped && "IBARY and ITEX dst regs must be consecutive");
  }
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

namespace {

class ZGPUInstructionValidator : public MachineFunctionPass {
public:
  static char ID;
  ZGPUInstructionValidator() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Instruction Validator"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    // Nothing is changed, so all earlier analyses stay valid.
    AU.setPreservesAll();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    const CompileOptions &Options = getTargetMachine(MF).getCompileOptions();
    // Aliases give registers other meanings, and so does the code around barriers.
    const auto *Info = MF.getInfo<ZGPUMachineFunctionInfo>();
    // Any one of these conditions leaves the whole function unchecked. Info may be null, which
    // counts as having no barrier saves.
    if (!DisableValidator && !Options.EnableAliasTP && !(Info && Info->HasBarrierSaves))
      InstructionChecker(MF).run();
    return false;
  }
};

} // namespace

// LLVM knows a pass by the address of its ID, so the value does not matter.
char ZGPUInstructionValidator::ID = 0;
static PassEntry<ZGPUInstructionValidator> Entry("zgpu-instruction-validator",
                                                 "ZGPU Instruction Validator");

FunctionPass *createZGPUInstructionValidator() { return new ZGPUInstructionValidator; }

} // namespace zgpu
