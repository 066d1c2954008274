/*
 * Checks how registers are classified, renamed for the register file mode, reserved, counted and
 * preserved over calls, and how stack slots and allocation hints are handled. The mode belongs to
 * the target machine: with separate files, full and half registers have names of their own, and a
 * function has to be moved to them as a whole. Most tests set up a small function and some state
 * of the target machine, call the register info and compare registers or printed code.
 */
#include "../MachineCode.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Recovery.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;
using namespace zgpu;

using TRI = ZGPURegisterInfo;

TEST(RegisterInfo, ClassPredicates) {
  EXPECT_TRUE(TRI::isHalfPrecisionRegisterClass(&ZGPU::DPHalfRCRegClass));
  EXPECT_FALSE(TRI::isHalfPrecisionRegisterClass(&ZGPU::ByteRCRegClass));
  EXPECT_FALSE(TRI::isFullPrecisionRegisterClass(&ZGPU::FullPWCCRegClass));
  EXPECT_FALSE(TRI::isGeneralPurposeRegisterClass(&ZGPU::AnyFullGPRRegClass));
  // Equal classes have the same precision even if they are neither half nor full, so the answer
  // cannot be built from the two predicates alone.
  EXPECT_TRUE(TRI::haveSamePrecision(&ZGPU::ByteRCRegClass, &ZGPU::ByteRCRegClass));
  EXPECT_FALSE(TRI::haveSamePrecision(&ZGPU::ByteRCRegClass, &ZGPU::HalfRCRegClass));
  EXPECT_EQ(TRI::getRegClassForSymbolKind(29, MVT::f32), &ZGPU::FullCCRegClass);
  // Null means that no class fits the symbol kind, so callers have to check for it.
  EXPECT_EQ(TRI::getRegClassForSymbolKind(28, MVT::f16), nullptr);
  EXPECT_EQ(TRI::getRegClassForSymbolKind(20, MVT::i1), &ZGPU::HalfRCRegClass);
  EXPECT_EQ(TRI::getRegClassForSymbolKind(37, MVT::i32), &ZGPU::FullCCRegClass);
  EXPECT_EQ(TRI::getRegClassForSymbolKind(38, MVT::i32), nullptr);
}

TEST(RegisterInfo, FormsOfTheRegisterFile) {
  MachineCode Code("END 0");
  ZGPUTargetMachine &TM = *Code.TM;
  EXPECT_EQ(TRI::getEquivalentGPR(ZGPU::VR32_a), ZGPU::R32_a);
  EXPECT_EQ(TRI::getEquivalentGPR(ZGPU::HPR0_b), ZGPU::HR0_b);
  EXPECT_EQ(TRI::getEquivalentGPR(ZGPU::UR0_a), ZGPU::UR0_a);
  // runProtected returns a message if the call fails fatally and nullopt otherwise. The call has
  // to fail here, where the test has not set a mode yet.
  EXPECT_NE(runProtected([&] { TRI::getRFModeGPRByIndex(0, false, TM, false); }), std::nullopt);

  TM.Waves.setRegFileMode(RegFile_Separate);
  EXPECT_EQ(TRI::getRegForRegFileMode(ZGPU::R5_c, TM, false), ZGPU::DP_R5_c);
  // Special registers are not part of the files and keep their names in either mode.
  EXPECT_EQ(TRI::getRegForRegFileMode(ZGPU::HW_SP, TM, false), ZGPU::HW_SP);
  TM.getCompileOptions().EnableVGPR = true;
  EXPECT_EQ(TRI::getRegForRegFileMode(ZGPU::R33_a, TM, true), ZGPU::VR33_a);
}

TEST(RegisterInfo, FunctionMovesToSeparateFiles) {
  MachineCode Code("liveins: $r3_b\n"
                   "%0 = FADDrr $r3_b, $c0_x, 1\n"
                   "$hr2_c = HFMOVrr %1, 1\n"
                   "$ur1_a = COPY %0\n"
                   "END 0",
                   "registers: [ { id: 0, class: fullfrc }, { id: 1, class: halfrc } ]\n"
                   "machineFunctionInfo: { hints: [ { reg: '%0', type: 2, words: [ 970 ] } ] }\n");
  Code.TM->Waves.setRegFileMode(RegFile_Separate);
  // Operands, register classes, live-ins and hints all have to change together. Constants and
  // $ur1_a exist once and remain as they are.
  Code.TM->getRegisterInfo()->replaceRegInLiveIntervals(*Code.MF, *Code.TM, nullptr);
  EXPECT_EQ(Code.print(), "%0:dpfullrc = FADDrr $dp_r3_b, $c0_x, 1\n"
                          "$dp_hr2_c = HFMOVrr %1:dphalfrc, 1\n"
                          "$ur1_a = COPY %0\n"
                          "END 0\n");
  EXPECT_TRUE(Code.getBlock(0).isLiveIn(ZGPU::DP_R3_b));
  // A hint stores its register as a number, not as an operand. Were it left behind, it would name
  // a register outside the new class of %0.
  EXPECT_EQ(ZGPURI::getRegAllocationHint(*Code.MF, Register::index2VirtReg(0)).second,
            ZGPU::DP_R0_d);
}

TEST(RegisterInfo, ReservedAndFreeRegisters) {
  MachineCode Code("$r0_a = FADDrr $r0_b, $r6_a, 1\n$hr20_a = HFMOVrr $hr0_c, 1\nEND 0");
  const ZGPURegisterInfo &Info = *Code.TM->getRegisterInfo();
  Code.TM->Functions.CallReturnReg = ZGPU::R0_d;
  // Two halves share one whole register. HR2_a is half number 8 and so lies in whole number 4,
  // which is R1_a; R0_d is whole number 3 and covers halves 6 and 7, among them HR1_c. Reserving
  // one has to reserve the others.
  Info.getFunctionReservedRegs(*Code.MF).push_back(ZGPU::HR2_a);

  const BitVector Reserved = Info.getReservedRegs(*Code.MF);
  for (unsigned Reg : {unsigned(ZGPU::R0_d), unsigned(ZGPU::HR1_c), unsigned(ZGPU::R1_a),
                       unsigned(ZGPU::HW_A1), ZGPU::constFull(7)}) // halves and wholes as well
    EXPECT_TRUE(Reserved.test(Reg)) << Reg;
  EXPECT_FALSE(Reserved.test(ZGPU::R1_b));
  EXPECT_FALSE(Info.computeReservedRegs(*Code.MF, false).test(ZGPU::HW_A1));

  // The highest whole register is R6_a, number 6 * 4 = 24, which makes 25 with R0_a counted.
  EXPECT_EQ(TRI::getNumUsedRegsInClass(*Code.MF, &ZGPU::FullRCRegClass), 25u);
  // HR20_a is half number 80 and lies in whole number 40, in row 10, so shared files need 11 rows.
  // Separate files add up: rows 0 to 6 for the wholes, and 21 rows of halves, which take the room
  // of 11.
  EXPECT_EQ(TRI::getRegFootprint(*Code.MF, true), 11u);
  EXPECT_EQ(TRI::getRegFootprint(*Code.MF, false), 7u + 11u);
  std::vector<uint32_t> Free;
  EXPECT_TRUE(Info.findFreeRegs(Free, *Code.MF, &ZGPU::FullRCRegClass, 2));
  // R0_a is written, R0_b is read and also covered by HR0_c, and R0_d and R1_a are reserved, which
  // leaves these two as the first.
  EXPECT_EQ(Free, (std::vector<uint32_t>{ZGPU::R0_c, ZGPU::R1_b}));
}

TEST(RegisterInfo, PreservedRegisters) {
  const char *IR = "%v22 = type <16 x i32>\n"
                   "define internal %v22 @callee() { unreachable }\n"
                   "define void @other() { unreachable }\n"
                   "define void @main() { unreachable }\n";
  MachineCode Code("END 0", "", IR);
  const ZGPURegisterInfo &Info = *Code.TM->getRegisterInfo();
  // A register mask has a bit for each register that the call keeps, so preserved is the opposite
  // of clobbered.
  auto Preserves = [&](const char *Name, unsigned Reg) {
    const uint32_t *Mask = Info.getReturnRegList(*Code.M->getFunction(Name), *Code.TM);
    return !MachineOperand::clobbersPhysReg(Mask, Reg);
  };
  EXPECT_EQ(*Info.getCalleeSavedRegs(Code.MF), 0);
  const bool IsMerged = decideRegFileMode(*Code.TM, *Code.M);
  const unsigned First = IsMerged ? ZGPU::R0_a : ZGPU::DP_R0_a;
  // The registers that callee may overwrite end at number 23 in merged files and at 20 in separate
  // ones. Checking both sides of the edge catches an error of one register.
  EXPECT_TRUE(Preserves("callee", First + (IsMerged ? 24 : 21)));
  EXPECT_FALSE(Preserves("callee", First + (IsMerged ? 23 : 20)));
  EXPECT_TRUE(Preserves("other", First + (IsMerged ? 15 : 12)));
  EXPECT_TRUE(Preserves("other", ZGPU::constFull(3)));
  Code.TM->getCompileOptions().EnableFunctionCallMode = true;
  EXPECT_FALSE(Preserves("other", ZGPU::R40_a));
}

TEST(RegisterInfo, FrameIndices) {
  // An object at offset 0 lies at stack pointer minus stack size. In the third case 4 - 1027 =
  // -1023 still fits the immediate of IADDri, while 4 - 1028 = -1024 goes through the result
  // register. A memory offset holds -4096, and beyond it the address is computed in $hw_treg32.
  // The call frame code does accept -1024 as an immediate, but not 1024.
  const struct {
    const char *Instr;
    int StackSize;
    std::string Result;
  } Cases[] = {
      {"$r0_a = FLOADp %stack.0, 0, 1, 1", 4096, "$r0_a = FLOADp $hw_sp, -4096, 1, 1\n"},
      {"FSTOREp %stack.0, 0, $r0_a, $hw_null0, $hw_null1, $hw_null2, 1, 1", 4097,
       "$hw_treg32 = IMOVri -4097, 0\n"
       "$hw_treg32 = IADDrr $hw_treg32, $hw_sp, 0\n"
       "FSTOREp killed $hw_treg32, 0, $r0_a, $hw_null0, $hw_null1, $hw_null2, 1, 1\n"},
      {"$r1_a = IADDri %stack.0, 4, 1", 1027, "$r1_a = IADDri $hw_sp, -1023, 1\n"},
      {"$r1_a = IADDri %stack.0, 4, 1", 1028,
       "$r1_a = IMOVri -1024, 0\n$r1_a = IADDrr $hw_sp, $r1_a, 1\n"},
      {"ADJCALLSTACKDOWN 1024, 0, implicit-def $hw_sp, implicit $hw_sp\n"
       "ADJCALLSTACKUP 1024, 0, implicit-def $hw_sp, implicit $hw_sp",
       0,
       "$hw_sp = IADDri $hw_sp, -1024, 1\n"
       "$hw_treg32 = IMOVri 1024, 1\n$hw_sp = IADDrr $hw_sp, $hw_treg32, 1\n"},
  };
  for (const auto &Case : Cases) {
    MachineCode Code(Case.Instr, "stack: [ { id: 0, size: 4 } ]\n");
    const ZGPURegisterInfo &Info = *Code.TM->getRegisterInfo();
    Code.MF->getFrameInfo().setObjectOffset(0, 0);
    Code.MF->getFrameInfo().setStackSize(Case.StackSize);
    // Elimination may insert or replace instructions, so the iterator has to move on before the
    // current one is changed.
    for (MachineInstr &MI : make_early_inc_range(Code.getBlock(0))) {
      if (Code.TII().isFrameInstr(MI)) {
        Info.eliminateCallFramePseudoInstr(*Code.MF, Code.getBlock(0), MI);
        continue;
      }
      auto *FI = find_if(MI.operands(), [](const MachineOperand &Op) { return Op.isFI(); });
      Info.eliminateFrameIndex(MI, 0, MI.getOperandNo(FI));
    }
    EXPECT_EQ(Code.print(), Case.Result);
  }
}

TEST(RegisterInfo, Hints) {
  MachineCode Code("END 0", "registers: [ { id: 0, class: fullrc }, { id: 1, class: fullrc }, "
                            "{ id: 2, class: fullrc } ]\n");
  MachineFunction &MF = *Code.MF;
  const Register A = Register::index2VirtReg(0), B = Register::index2VirtReg(1),
                 C = Register::index2VirtReg(2);
  using Hint = std::pair<unsigned, uint32_t>;
  using namespace ZGPURI;
  // A count of 2 hints A and the register numbered after it, B, each with a word of its own.
  setVectorRegHints(MF, A, RegMustVec, 2);
  // Existing hints win. C, the third register in this range, gets none either, as the check below
  // shows.
  setVectorRegHints(MF, A, RegMayVec, 3); // already hinted
  EXPECT_EQ(getRegAllocationHint(MF, A), Hint(RegMustVec, 0x0001));
  EXPECT_EQ(getRegAllocationHint(MF, B), Hint(RegMustVec, 0x0100));
  EXPECT_FALSE(copyRegAllocationHintIfCompatible(MF, A, C));
  EXPECT_EQ(getRegAllocationHint(MF, C), Hint(0, 0));

  addRegAllocationHint(MF, B, A);
  EXPECT_EQ(getRegAliasHint(MF, B), A);
  // B now has an alias hint, and setting a hint of another type over it is a fatal error.
  EXPECT_NE(runProtected([&] { setRegAllocationHint(MF, B, RegPref, 5); }), std::nullopt);
  copyRegAllocationHint(MF, B, C);
  EXPECT_TRUE(hasRegAliasHint(MF, C));
  // Only virtual registers can carry uniformity, so a physical one has to fail.
  EXPECT_NE(runProtected([&] { setVRegUniformity(MF, ZGPU::R0_a, 1); }), std::nullopt);
}
