// Spot checks of the generated tables: each one would catch a table that is shifted or mixed up.

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

TEST(Tables, OpcodesHaveTheirNames) {
  // PHI is the first of LLVM's generic opcodes and the others are ZGPU's own. They lie apart on
  // purpose, since one missing name shifts only those behind it.
  const std::pair<unsigned, const char *> Cases[] = {{TargetOpcode::PHI, "PHI"},
                                                     {ZGPU::AADDBAs32Mi, "AADDBAs32Mi"},
                                                     {ZGPU::FMOVrr, "FMOVrr"},
                                                     {ZGPU::PREDSPILLSTORE, "PREDSPILLSTORE"},
                                                     {ZGPU::ZEROINIT_HIREG, "ZEROINIT_HIREG"}};
  ZGPUInstrInfo TII;
  for (auto [Opcode, Name] : Cases)
    EXPECT_EQ(TII.getName(Opcode), Name);
}

TEST(Tables, DescriptorsOfOpcodes) {
  // Operands counts machine operands, while Layout groups them: first the number of result groups,
  // then of source groups, then the size of each group. AADDBAs32Mi has 1 and 4, so five sizes
  // follow (1, 2, 4, 1, 1), which cover 9 of its 14 operands.
  const struct {
    unsigned Opcode, Operands, Class, ISAOpcode;
    std::vector<uint16_t> Layout;
  } Cases[] = {{ZGPU::AADDBAs32Mi, 14, ZGPU::ZIC_LDST, 16, {1, 4, 1, 2, 4, 1, 1}},
               {ZGPU::FMOVrr, 3, ZGPU::ZIC_MOV, 0, {1, 1, 1, 1}},
               {ZGPU::VECTORr, 20, ZGPU::ZIC_VECTOR, 0, {1, 3, 4, 4, 4, 4}},
               {TargetOpcode::COPY, 2, ZGPU::ZIC_FAKE, 0, {1, 1, 1, 1}},
               {TargetOpcode::IMPLICIT_DEF, 1, ZGPU::ZIC_FAKE, 0, {1, 0, 1}},
               {TargetOpcode::PHI, 1, ZGPU::ZIC_FAKE, 0, {0, 0}},
               {TargetOpcode::BUNDLE, 0, ZGPU::ZIC_FLOW, 0, {0, 0}}};
  ZGPUInstrInfo TII;
  for (const auto &Case : Cases) {
    SCOPED_TRACE(TII.getName(Case.Opcode).str());
    EXPECT_EQ(TII.get(Case.Opcode).getNumOperands(), Case.Operands);
    EXPECT_EQ(ZGPUInstrInfo::getInstrClass(Case.Opcode), Case.Class);
    EXPECT_EQ(ZGPUInstrInfo::getISAOpcodeByOpcode(Case.Opcode), Case.ISAOpcode);
    const uint16_t *Layout = ZGPUInstrInfo::getOprndLayout(Case.Opcode);
    // The table gives only a pointer without a length, so the expected row decides how many
    // entries are read.
    EXPECT_EQ(std::vector<uint16_t>(Layout, Layout + Case.Layout.size()), Case.Layout);
  }
}

TEST(Tables, Registers) {
  ZGPUInstrInfo TII;
  const ZGPURegisterInfo &TRI = TII.getRegisterInfo();
  // The hardware number of a register counts components: VR47_d is 4 * 47 + 3 = 191. Uniform
  // registers start at 192, which makes HUR7_d 192 + 4 * 7 + 3 = 223. Constants carry their
  // component in the low bits of the register, so component 5 is C1_y, and they have no debug
  // number, hence -1.
  const struct {
    unsigned Reg, Stable;
    const char *Name, *Printed;
    const TargetRegisterClass *Class;
    unsigned HWEncoding;
    int DebugNumber;
  } Cases[] = {
      {ZGPU::HW_SP, 830, "HW_SP", "SP", &ZGPU::HWRCRegClass, 0xFFFFFFFF, 12289},
      {ZGPU::HW_A1, 814, "HW_A1", "A1", &ZGPU::HWRCRegClass, 0, 12294},
      {ZGPU::R0_d, 970, "R0_d", "R0.W", &ZGPU::FullRCRegClass, 3, 3},
      {ZGPU::UR0_a, 1159, "UR0_a", "UR0.X", &ZGPU::UGPRCRegClass, 192, 3072},
      {ZGPU::HUR7_d, 748, "HUR7_d", "HUR7.W", &ZGPU::HUGPRCRegClass, 223, 7199},
      {ZGPU::VR47_d, 1254, "VR47_d", "VR47.W", &ZGPU::FVGPRRCRegClass, 191, 191},
      {ZGPU::constFull(5), 0x20000005, "C1_y", "C1.y", &ZGPU::FullCCRegClass, 5, -1},
      {ZGPU::constHalf(4095), 0x30000FFF, "HC1023_w", "HC1023.w", &ZGPU::HalfCCRegClass, 4095, -1},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Name);
    // Both directions are checked, because stable numbers must lead back to the same register.
    EXPECT_EQ(ZGPU::fromStableReg(Case.Stable), Case.Reg);
    EXPECT_EQ(ZGPU::toStableReg(Case.Reg), Case.Stable);
    EXPECT_STREQ(TRI.getName(Case.Reg), Case.Name);
    EXPECT_EQ(ZGPURegisterInfo::printReg(Case.Reg), Case.Printed);
    EXPECT_EQ(TRI.getPhysRegClass(Case.Reg), Case.Class);
    EXPECT_TRUE(Case.Class->contains(Case.Reg));
    EXPECT_EQ(TRI.getHWEncoding(Case.Reg), Case.HWEncoding);
    EXPECT_EQ(TRI.getDwarfRegNum(Case.Reg, false), Case.DebugNumber);
  }

  // Full registers consist of halves, as far as there are any.
  EXPECT_EQ(TRI.getSubReg(ZGPU::R23_d, ZGPU::sub_half_lo), ZGPU::HR47_c);
  // Full component n lies over the halves 2n and 2n + 1. R23_d is component 95, so its halves are
  // 190 and 191, which are HR47_c and HR47_d.
  EXPECT_EQ(TRI.getSubReg(ZGPU::R23_d, ZGPU::sub_half_hi), ZGPU::HR47_d);
  // R24_a would need half 192, where the halves of general registers have ended.
  EXPECT_FALSE(TRI.getSubReg(ZGPU::R24_a, ZGPU::sub_half_lo));
  EXPECT_TRUE(TRI.regsOverlap(ZGPU::VR32_a, ZGPU::HVR32_b));
  // The way back: HUR2_b is half 9 of its file, the high half of component 4, which is UR1_a.
  EXPECT_EQ(TRI.getMatchingSuperReg(ZGPU::HUR2_b, ZGPU::sub_half_hi, &ZGPU::UGPRCRegClass),
            ZGPU::UR1_a);
  EXPECT_EQ(TRI.getSubClassWithSubReg(&ZGPU::FullRCRegClass, ZGPU::sub_half_hi),
            &ZGPU::FullRC_with_sub_half_hiRegClass);
}
