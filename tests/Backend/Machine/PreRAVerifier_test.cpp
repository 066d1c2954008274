/*
 * Runs verifyPreRAMIR over one small loop again and again, each time with a single operand pointed
 * at another register, and compares both the verdict and the exact text on stderr. Each case
 * parses the loop afresh, so a changed operand can't reach the next case. runProtected turns a
 * failed check into a returned value, which lets the test go on to the remaining cases.
 */
#include "../MachineCode.h"
#include "Backend/Machine/PreRAVerifier.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Recovery.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace zgpu;

// A sound loop, in which one operand names another register.
TEST(PreRAVerifier, FindsMistakes) {
  // %2 is used by the PHI before its definition in the text. That is sound, because the value
  // arrives over the edge from bb.2.
  constexpr char Loop[] = "bb.0:\n"
                          "%0:fullrc = IMOVri 1, 1\n"              // 0
                          "JUMP %bb.1, 1\n"                        // 1
                          "bb.1:\n"                                //
                          "%1:fullrc = PHI %0, %bb.0, %2, %bb.2\n" // 2
                          "%3:fullrc = FMOVrr %0, 1\n"             // 3
                          "JUMP %bb.2, 1\n"                        // 4
                          "bb.2:\n"                                //
                          "%2:fullrc = FMOVrr %1, 1\n"             // 5
                          "JUMP %bb.1, 1\n";                       // 6
  // The loop defines %0 to %3, so this is the first index without a definition.
  constexpr unsigned Undefined = 4;
  struct {
    unsigned Instr, Operand, Reg, Checks;
    const char *Message; ///< null: all is well
  } Cases[] = {
      {5, 1, 1, SSAChecks, nullptr},
      {5, 0, 0, SSAChecks, "%vreg0 has multiple definitions."},
      {5, 0, 0, ChecksOfRewrittenCode, nullptr},
      {5, 1, Undefined, SSAChecks, "%vreg4 use has no definition."},
      {5, 1, 2, SSAChecks, nullptr}, // its own result
      {3, 1, 2, SSAChecks, "%vreg2 use has no definition."},
      {2, 1, 2, SSAChecks, "%vreg2 use has no definition."}, // comes from the other block
      {5, 1, 1, GroupMembersAreDefined,
       "%vreg3's vector's member %vreg4 was not defined anywhere in the program."},
  };
  for (auto &[Instr, Operand, Reg, Checks, Message] : Cases) {
    MachineCode Code(Loop, "tracksRegLiveness: true\n");
    MachineRegisterInfo &MRI = Code.MF->getRegInfo();
    while (MRI.getNumVirtRegs() <= Undefined)
      MRI.createVirtualRegister(MRI.getRegClass(Register::index2VirtReg(0)));
    // The hint makes %4 a member of %3's group. It is set in each case, but only the last one
    // expects a message about it.
    ZGPURI::setRegAllocationHint(*Code.MF, Register::index2VirtReg(3), ZGPURI::RegMustVec,
                                 ZGPURI::VecRegHint::get(1, 3));
    Code[Instr].getOperand(Operand).setReg(Register::index2VirtReg(Reg));

    testing::internal::CaptureStderr();
    // The init capture is needed because a lambda in C++17 can't capture a structured binding
    // itself.
    bool Failed =
        runProtected([&, Checks = Checks] { verifyPreRAMIR(*Code.MF, Checks); }).has_value();
    std::string Text = testing::internal::GetCapturedStderr();
    EXPECT_EQ(Failed, Message != nullptr) << Instr << ' ' << Operand << ' ' << Reg;
    EXPECT_EQ(Text, Message ? std::string(Message) + "\n" : "");
  }
}
