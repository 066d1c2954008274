/*
 * Checks what the instruction tables and helpers say about single instructions, and what the
 * builders and branch functions do to a block. Most tests walk a table of cases: a piece of
 * machine code is parsed into a MachineCode, its instructions are picked by index, and static
 * queries are compared with the expected answers. Some queries need only an opcode, others read
 * operands or the modifier word, which closes the operand list of real instructions. Tests that
 * change code compare the printed function afterwards.
 */
#include "../MachineCode.h"
#include "Foundation/Chips.h"
#include "Foundation/Recovery.h"

using namespace llvm;
using namespace zgpu;

using TII = ZGPUInstrInfo;

/// One of each of the registers that the cases need.
static constexpr const char *Registers =
    "registers: [ { id: 0, class: fullrc }, { id: 1, class: fullrc }, { id: 2, class: fullrc }, "
    "{ id: 3, class: halfrc }, { id: 4, class: halfrc }, { id: 5, class: predrc }, "
    "{ id: 6, class: ugprc } ]\n";

// Each case lists queries that must hold and queries that must not. The second list matters as
// much as the first, as it separates neighbours: FENCEg is global but not local, while FENCE is
// both, and FLOADgen may reach local memory although it is not a private access.
TEST(InstrInfo, Queries) {
  const struct {
    const char *Instr;
    std::vector<std::function<bool(const MachineInstr &)>> True, False;
  } Cases[] = {
      {"%0 = FADDrr %1, %2, 1",
       {TII::isMovOrALUInstruction, TII::isSingleDefALU, TII::isALU2OrVector},
       {TII::isCompareInstruction, TII::isRelativeAddressing, TII::mayAccessLocalMemory}},
      {"%0 = FMOVrl $hw_a0, 5, 1",
       {TII::isRelativeAddressing, TII::hasLocalMemoryOperand, TII::mayAccessLocalMemory},
       {TII::isMovRelativeDst, TII::isConvertInstruction}},
      {"%0 = CVTr %3, 1027, 1", // u32 from s16
       {TII::isConvertInstruction, TII::isIntegerMove, TII::hasS16OrByteSrcType},
       {TII::isCvt32To16Int, TII::isCvtF32ToF16}},
      {"%3 = CVTr %0, 256, 1", // f16 from f32
       {TII::isCvtF32ToF16, TII::isPairedTypeConversion},
       {TII::isIntegerMove}},
      {"$hw_a0 = IMOVAi 4, 1",
       {TII::isMoveToAddrReg, TII::isRelativeAddressing},
       {TII::isMoveToA1}},
      {"%5 = ICMP32prr %0, %1, 4, 1",
       {TII::isCompareInstruction, TII::isScalarCompare, TII::definesPredicateRegister},
       {TII::isIntAdd}},
      {"%0 = UMADSH16rrr %1, %2, %0, 1", {TII::isMADInstruction}, {TII::isNonMatrixMAD}},
      {"%0 = ANDri %1, 255, 1", {TII::isByteMaskAnd}, {}},
      {"%0 = ANDri %1, 255, 17", {}, {TII::isByteMaskAnd}}, // negates its source
      {"%0 = USHFL32rr %1, %2, 0, %2, 1",
       {TII::isUSHFL},
       {TII::isStoreInstruction, TII::isMemoryReadInstruction}},
      {"FENCEg 0", {TII::isFence, TII::isGlobalFence}, {TII::isLocalFence}},
      {"FENCE 0", {TII::isGlobalFence, TII::isLocalFence, TII::mayAccessPrivateMemory}, {}},
      {"%0 = COPY %1", {TII::isPseudoInstruction, TII::isVirtualGPRCopy}, {TII::isFakeInstruction}},
      {"COMBINEVEC2 %0, %1, 1",
       {TII::isCombineInstruction, TII::isFakeInstruction},
       {TII::hasInstrModifiers, TII::isNotCombineOrExtendRegUse}},
      {"%0 = FLOADg %1, 0, 1, 1",
       {TII::isGlobalMemoryRead, LDSTInstrInfo::isGlobalLoad, LDSTInstrInfo::isScalarLoad,
        LDSTInstrInfo::isPlainMemoryAccess},
       {TII::mayAccessLocalMemory, LDSTInstrInfo::isPrivateOrGenericRead}},
      {"%0 = FLOADgen %1, 0, 1, 1",
       {TII::isGlobalMemoryRead, TII::mayAccessLocalMemory},
       {LDSTInstrInfo::isPrivateAccess}},
      {"%0, %1 = AXCHGgs64 %0, %1, 0, %0, %1, 1, 1",
       {LDSTInstrInfo::is64BitAtomic, TII::isAtomicInstruction},
       {LDSTInstrInfo::isAtomicIncDec}},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Instr);
    MachineCode Code(Case.Instr, Registers);
    for (unsigned I = 0; I != Case.True.size(); ++I)
      EXPECT_TRUE(Case.True[I](Code[0])) << "true " << I;
    for (unsigned I = 0; I != Case.False.size(); ++I)
      EXPECT_FALSE(Case.False[I](Code[0])) << "false " << I;
  }
}

TEST(InstrInfo, AddressSpaces) {
  const std::pair<unsigned, AddressKind> Cases[] = {
      {ZGPU::FLOADg, GlobalAddress},    {ZGPU::FLOADp, PrivateAddress},
      {ZGPU::FLOADgen, GenericAddress}, {ZGPU::LDCKii, ConstantAddress},
      {ZGPU::FLOADl, LocalAddress},     {ZGPU::FENCEg, GlobalAddress},
      {ZGPU::FENCE, GenericAddress},    {ZGPU::FMOVrl, LocalAddress},
      {ZGPU::FADDrr, NoAddress},        {ZGPU::RESINFOi, GlobalAddress}};
  // Supplies only the function and the instruction table; its END is not examined.
  MachineCode Code("END 0");
  // The instructions are built without explicit operands and never put into a block, so the
  // address space has to follow from the opcode alone. A lookup that reads operands would break
  // here.
  for (auto [Opcode, Kind] : Cases)
    EXPECT_EQ(TII::getAddressSpace(*BuildMI(*Code.MF, DebugLoc(), Code.TII().get(Opcode))), Kind)
        << Code.TII().getName(Opcode).str();
}

TEST(InstrInfo, HardwareOperands) {
  // A repeated move writes and reads four registers in a row; without the increment it reads one.
  MachineCode Code("$r1_a = FMOVrr $r2_a, 409601\n"
                   "$r1_a = FMOVrr $r2_a, 393217\n"
                   "FSTOREp $r0_a, 8, $r3_a, $r3_b, $hw_null0, $hw_null1, 2, 1\n"
                   "$r0_a = FADDlr $hw_a0, 5, $r1_a, 1\n"
                   "$r0_a = FADDar $r1_a, $hw_a0, 3, $r2_a, 1\n"
                   "$r0_a = FMOVri float 1.5, 1");
  // One set is filled again and again, so each getter has to replace what the call before left in
  // it: the store's source must shrink from four elements to two.
  ZGPUOpdSet Set;
  TII::getDstOpdSet(Set, Code[0], 0);
  EXPECT_EQ(Set.getNumElems(), 4u);
  EXPECT_EQ(Set.getRegister(3), ZGPU::R1_d);
  TII::getSrcOpdSet(Set, Code[0], 0);
  EXPECT_TRUE(Set.containsRegister(ZGPU::R2_d));
  TII::getSrcOpdSet(Set, Code[1], 0);
  EXPECT_EQ(Set.getRegister(3), ZGPU::R2_a);

  // For a store the destination is the memory, described by base and offset, and the source is the
  // data. Its operands are base 0, offset 1, data 2 to 5, count 6 and modifiers 7. The count of 2
  // limits the set to two elements, although the layout has four places for data.
  TII::getDstOpdSet(Set, Code[2], 0);
  EXPECT_EQ(Set.getKind(), ZGPUOpdSet::Memory);
  EXPECT_EQ(Set.getBase(), ZGPU::R0_a);
  EXPECT_EQ(Set.getMemOffset(), 8);
  EXPECT_FALSE(Set.hasIndex());
  TII::getSrcOpdSet(Set, Code[2], 0);
  EXPECT_EQ(Set.getNumElems(), 2u);
  // Operand 4 lies inside the data group, which begins at operand 2. The modifier word at 7
  // belongs to no group.
  EXPECT_EQ(TII::getTDOprndOfOperand(Code[2], 4).First, 2u);
  EXPECT_TRUE(TII::getTDOprndOfOperand(Code[2], 7).isAbsent());

  TII::getSrcOpdSet(Set, Code[3], 0);
  EXPECT_EQ(Set.getKind(), ZGPUOpdSet::LocalMemory);
  EXPECT_TRUE(Set.isRegRelAddr());
  EXPECT_EQ(Set.getOffset(), 5);

  // The source R1_a + A0 + 3 remains a register operand with a relative base. Its encoding counts
  // components from R0_a, so R1_a is 1 * 4 + 0 = 4, without the offset of 3.
  ZGPUOprndInfo Info;
  TII::getSrcOprndInfo(Info, Code[4], 0, true, true);
  EXPECT_EQ(Info.kind, ZGPUOprndInfo::Register);
  EXPECT_EQ(Info.RelativeBase, ZGPU::HW_A0);
  EXPECT_EQ(Info.Offset, 3);
  EXPECT_EQ(Info.HWEncoding, 4u);
  EXPECT_EQ(Info.trc, &ZGPU::FullRCRegClass);
  TII::getSrcOprndInfo(Info, Code[5], 0, false, false);
  EXPECT_EQ(Info.Float, 1.5f);

  // Layouts alone.
  bool IsFirst;
  EXPECT_EQ(TII::getTDOprndIndexOfOperand(ZGPU::AADDBAs32Mi, 3, &IsFirst), 2u);
  EXPECT_TRUE(IsFirst);
  EXPECT_TRUE(TII::getSrcOprndByOpcode(ZGPU::AADDBAs32Mi, 4).isAbsent());
  EXPECT_TRUE(TII::getSrcOprndByOpcode(ZGPU::GETBUFi, 1).isAbsent());
}

// An indexed operand is the register to which the address register is added, as a source in IMOVra
// or as the result in FMOVar. Relative forms that address local memory have no such register, and
// FMOVSra counts as having none either.
TEST(InstrInfo, IndexedOperands) {
  const struct {
    std::string Instr;
    int Indexed; // -1 for none
  } Cases[] = {
      {"$r0_a = IMOVra $r1_a, $hw_a0, 3, 1", 1}, {"$r0_a = FMOVar $hw_a0, 3, $r1_a, 1", 0},
      {"$r0_a = FMOVrl $hw_a0, 3, 1", -1},       {"$r0_a = FADDrl $r1_a, $hw_a0, 3, 1", -1},
      {"$r0_a = FMOVSra $r1_a, $hw_a0, 1", -1},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Instr);
    MachineCode Code(Case.Instr);
    // With Indexed at -1 the comparison is false for each I, so no operand may be reported.
    for (int I = 0, End = Code[0].getNumOperands(); I != End; ++I)
      EXPECT_EQ(TII::isIndexedOperand(Code[0], I), I == Case.Indexed) << I;
  }
}

TEST(InstrInfo, ResourceOperands) {
  // Shared beginnings of the operand lists: four results, then nine operands for the coordinates
  // and what follows them. In the FSAMi case the texture is therefore operand 13 and the sampler
  // operand 14.
  const std::string Results = "$r0_a, $r0_b, $r0_c, $r0_d = ",
                    Coordinates = "$r1_a, $r1_b, $hw_null0, $hw_null1, $hw_null2, 0, 0, 0, 0, ";
  // The forms put extra operands in different places: FSAMiA1p has 77 and a predicate near the
  // end, and FISAMOi has a 3 between the sampler and the attributes. Fixed positions counted from
  // one end would thus fail for some of them. A Type of 0 means that the type field is not
  // checked. FDSX1D has attributes without having a texture.
  const struct {
    std::string Instr;
    int Texture, Sampler; // -1 for none
    unsigned Type;
    uint64_t Attributes;
  } Cases[] = {
      {Results + "FSAMi " + Coordinates + "11, 12, 64, 1, 2, 5, 15", 11, 12, 5, 64},
      {Results + "FSAMiA1p " + Coordinates + "11, 12, 64, 1, 2, 5, 77, $p0_a, 15", 11, 12, 5, 64},
      {Results + "FISAMOi " + Coordinates + "11, 12, 3, 64, 1, 2, 5, 15", 11, 12, 5, 64},
      {"$hr0_a, $hr0_b, $hr0_c, $hr0_d = GETINFOi 11, 1, 2, 5, 15", 11, -1, 5, 0},
      {Results + "IMGhof $r1_a, $r1_b, 11, 12, 13, 128, 15", 11, 12, 0, 128},
      {"$r0_a = FDSX1D $r1_a, $hw_null0, 64, 1", -1, -1, 0, 64},
      {"$r0_a = FADDrr $r1_a, $r1_b, 1", -1, -1, 0, 0},
  };
  for (const auto &Case : Cases) {
    SCOPED_TRACE(Case.Instr);
    MachineCode Code(Case.Instr);
    // The getters return null if the instruction has no such operand, which becomes -1 as in the
    // table.
    auto GetID = [](const MachineOperand *Op) { return Op ? int(Op->getImm()) : -1; };
    EXPECT_EQ(GetID(TII::getTexIDOperand(Code[0])), Case.Texture);
    EXPECT_EQ(GetID(TII::getSamplerIDOperand(Code[0])), Case.Sampler);
    EXPECT_EQ(TEXInstrInfo::getSamplerAttrs(Code[0]), Case.Attributes);
    if (Case.Type)
      EXPECT_EQ(TEXInstrInfo::getTexTypeField(Code[0]), Case.Type);
  }

  // A predicated image load has everything one place earlier.
  for (const char *Text : {"$hr0_a, $hr0_b, $hr0_c, $hr0_d = HULDIBAi $hw_null0, $hw_null1, 0, "
                           "$r1_a, $r1_b, $hw_null0, "
                           "7, 2, 4, 9, 6, 1",
                           "$hr0_a, $hr0_b, $hr0_c, $hr0_d = HULDIBAip $hw_null0, $hw_null1, 0, "
                           "$r1_a, $r1_b, $hw_null0, "
                           "7, 2, 4, 9, 6, $p0_a, 1"}) {
    // The numbers 7, 2, 4, 9 and 6 all differ, so reading one place too far gives a wrong value
    // and not a lucky match.
    MachineCode Code(Text);
    EXPECT_EQ(LDSTInstrInfo::getNumComponents(Code[0]), 4u);
    EXPECT_EQ(LDSTInstrInfo::getResourceTypeImm(Code[0]), 2u);
    EXPECT_EQ(LDSTInstrInfo::getResourceDim(Code[0]), 1u);
    EXPECT_EQ(LDSTInstrInfo::getResIDOperand(Code[0]).getImm(), 9);
    EXPECT_EQ(LDSTInstrInfo::getResTypeOperand(Code[0]).getImm(), 6);
  }
}

TEST(InstrInfo, ModifierWord) {
  MachineCode Code("%0 = FADDrr %1, %2, 1\n"
                   "%0 = FLOADg %1, 0, 1, 1\n"
                   "%0 = COPY %1\n"
                   "END 0",
                   Registers);
  MachineInstr &Add = Code[0], &Load = Code[1], &Copy = Code[2], &End = Code[3];
  // 7 is cut to 3, and the bits of source 1 begin at bit 6: 3 << 6 is 0xC0, and with the 1 already
  // there 0xC1. Without the cut, the third bit would spill into the field of source 2.
  TII::setSrcModifier(Add, 1, 7); // only two bits belong to the source
  EXPECT_EQ(TII::getInstrModifiers(Add), 0xC1u);
  // 9 is binary 1001, and its low three bits leave a count of 1.
  TII::setRepeat(Add, {1, 0, 0}, 9); // and three to the count
  EXPECT_EQ(TII::getDestRptVal(Add), 1u);
  EXPECT_TRUE(TII::getSrcRptFlag(Add, 0));

  // The 3 counts additional components as a repeat counts additional runs, so a load of one
  // component becomes a load of 1 + 3 = 4.
  TII::setRepeat(Load, {0, 0, 0}, 3); // a load gets more components
  EXPECT_EQ(LDSTInstrInfo::getNumComponents(Load), 4u);
  // COPY has no modifier word. Reading gives 0, and clearing a flag has to leave its operands
  // alone.
  EXPECT_EQ(TII::getInstrModifiers(Copy), 0u);
  TII::clearJumpFlag(Copy);

  TII::setJumpFlag(Add);
  TII::setJumpFlag(End); // has no bit for it
  EXPECT_TRUE(TII::getInstrModifiers(Add) & Mod::Jump);
  // The flag went to a new NOP in front of END, which takes index 3 from it. Whoever sets a jump
  // flag must expect the block to grow.
  EXPECT_EQ(Code[3].getOpcode(), ZGPU::NOP);
  EXPECT_EQ(TII::getInstrModifiers(Code[3]), 0x200000u);
  // Sources are numbered 0 to 2. Index 3 is a fatal error, which runProtected catches and returns
  // as its message.
  EXPECT_EQ(runProtected([&] { TII::setSrcModifier(Add, 3, 1); }),
            "Source < 3 && \"bad src index\"");
}

TEST(InstrInfo, OtherForms) {
  using Query = unsigned (*)(unsigned);
  // Failure is not reported alike. The load queries give 0 if there is no matching form, while
  // getVectorCompareOpcode returns FCMP16pri unchanged, so a caller cannot test its result for 0.
  const struct {
    Query Map;
    unsigned From, To;
  } Cases[] = {
      {TII::getMUL2Opcode, ZGPU::FMAD32rri, ZGPU::FMAD32MUL2rri},
      {TII::getDIV2Opcode, ZGPU::FADDir, ZGPU::FADDDIV2ir},
      {TII::getVectorCompareOpcode, ZGPU::FCMP16ar, ZGPU::FCMPv16ar},
      {TII::getVectorCompareOpcode, ZGPU::FCMP16pri, ZGPU::FCMP16pri},
      {TII::getVectorLoadOpcode, ZGPU::HILOADgen64, ZGPU::VLOAD16gen64},
      {TII::getVectorLoadOpcode, ZGPU::FLOADTHRCCHEg, 0},
      {TII::getScalarLoadOpcode, ZGPU::VLOADlw, ZGPU::FLOADlw},
      {LDSTInstrInfo::getZeroExtendByteLoad, ZGPU::BLOADS8lw, ZGPU::BLOADZ8lw},
      {LDSTInstrInfo::getZeroExtendByteLoad, ZGPU::BLOADS8gen, 0},
  };
  for (const auto &Case : Cases)
    EXPECT_EQ(Case.Map(Case.From), Case.To) << getTSFlags(Case.From);

  // The number is the source, counted from 0, and the letter is its new form. The result is 0 both
  // when the form does not exist, as for an immediate in the middle of FMAD32rrr, and when the
  // source does not exist, as for source 2 of FADDrr.
  EXPECT_EQ(TII::getOperandFormOpcode(ZGPU::FADDrr, 1, 'i'), ZGPU::FADDri);
  EXPECT_EQ(TII::getOperandFormOpcode(ZGPU::FMAD32rrr, 0, 'a'), ZGPU::FMAD32arr);
  EXPECT_EQ(TII::getOperandFormOpcode(ZGPU::FMOVrr, 0, 'i'), ZGPU::FMOVri);
  EXPECT_EQ(TII::getOperandFormOpcode(ZGPU::FMAD32rrr, 1, 'i'), 0u);
  EXPECT_EQ(TII::getOperandFormOpcode(ZGPU::FADDrr, 2, 'i'), 0u);
  // A vector type gets the move of its element type, here the half precision one.
  EXPECT_EQ(TII::getMoveOpcodeForVT(MVT::v4f16, MoveForm::Immediate), ZGPU::HFMOVri);
  EXPECT_EQ(TII::getMoveOpcodeForRegClass(&ZGPU::FullCCRegClass, MoveForm::RelativeSource),
            ZGPU::FMOVra);
}

TEST(InstrInfo, Builders) {
  MachineCode Code("%0 = FADDrr %1, %2, 1\n"
                   "COMBINEVEC4 $r0_a, %2, $r0_b, $r0_c, 1\n" // nothing defines %2
                   "END 0",
                   Registers);
  MachineBasicBlock &MBB = Code.getBlock(0);
  const ZGPUInstrInfo &Info = Code.TII();
  // Only the registers behind the undefined %2 are kept. R0_a in front of it goes as well, and the
  // opcode shrinks from COMBINEVEC4 to COMBINEVEC2 to fit the two that remain.
  Info.rebuildCombineWithoutUndef(Code[1]);
  // The builders insert in front of this instruction, so their results appear in the order of the
  // calls and END remains last.
  MachineInstr &End = MBB.back();
  // Five registers do not fit into one instruction, so they are split into a group of four and a
  // single one.
  Info.buildExtendRegUse(MBB, End, {ZGPU::R0_a, ZGPU::R0_b, ZGPU::R0_c, ZGPU::R0_d, ZGPU::R1_a});
  Info.buildZeroInit(MBB, End, ZGPU::R2_a, MVT::f32);
  Info.buildHWRegMove(MBB, End, ZGPU::HR3_a, MachineOperand::CreateReg(ZGPU::HR4_a, false), 0);
  // The output reads $hw_treg32 although HW_TREG16 is passed in.
  Info.buildTREG16Move(MBB, End, ZGPU::R2_b, ZGPU::HW_TREG16, ZGPU::CVTr);
  // A predicate cannot be written by a plain move, so the copy becomes an AND that keeps the
  // lowest bit of R0_a. Its modifier word 16777217 is 0x1000001, bit 24 besides the usual 1.
  Info.copyPhysReg(MBB, End, DebugLoc(), ZGPU::P0_a, ZGPU::R0_a, false);
  EXPECT_EQ(Code.print(), "%0:fullrc = FADDrr %1:fullrc, %2:fullrc, 1\n"
                          "COMBINEVEC2 $r0_b, $r0_c, 1\n"
                          "EXTENDREGUSE4 $r0_a, $r0_b, $r0_c, $r0_d, 1\n"
                          "EXTENDREGUSE $r1_a, 1\n"
                          "$r2_a = FMOVri float 0.000000e+00, 1\n"
                          "$hr3_a = HFMOVrr $hr4_a, 1\n"
                          "$r2_b = CVTr $hw_treg32, 770, 1\n"
                          "$p0_a = ANDri $r0_a, 1, 16777217\n"
                          "END 0\n");
}

TEST(InstrInfo, Branches) {
  MachineCode Code("bb.0:\n"
                   "successors: %bb.1, %bb.2\n"
                   "BRAA $p0_a, $p0_b, %bb.1, 1\n"
                   "JUMP %bb.2, 1\n"
                   "bb.1:\n"
                   "END 0\n"
                   "bb.2:\n"
                   "END 0");
  MachineBasicBlock &MBB = Code.getBlock(0), *True = nullptr, *False = nullptr;
  const std::string Before = Code.print();
  SmallVector<MachineOperand, 4> Cond;
  // By LLVM's convention false means success, here and for reverseBranchCondition. Cond then holds
  // all that insertBranch needs to rebuild the branch.
  EXPECT_FALSE(Code.TII().analyzeBranch(MBB, True, False, Cond));
  EXPECT_EQ(True, &Code.getBlock(1));
  EXPECT_EQ(False, &Code.getBlock(2));
  EXPECT_EQ(Code.TII().removeBranch(MBB), 2u);

  // Reversed once it jumps when one of the conditions fails; twice it is the same again.
  EXPECT_FALSE(Code.TII().reverseBranchCondition(Cond));
  EXPECT_EQ(Cond[0].getImm(), ZGPU::BRAO);
  // 0x51 is 0x40 + 0x10 + 1: both sources are negated, at bits 6 and 4. Not (a and b) equals (not
  // a) or (not b), so the opcode has to change together with both negations.
  EXPECT_EQ(Cond.back().getImm(), 0x51);
  EXPECT_FALSE(Code.TII().reverseBranchCondition(Cond));
  EXPECT_EQ(Code.TII().insertBranch(MBB, True, False, Cond, DebugLoc()), 2u);
  EXPECT_EQ(Code.print(), Before);
}

TEST(InstrInfo, Latencies) {
  MachineCode Code("$r0_a = FADDrr $r1_a, $r1_b, 1\n"
                   "$r2_a = FMAD32rrr $r1_a, $r1_b, $r0_a, 1\n"
                   "$r2_a = FMAD32rrr $r0_a, $r1_b, $r0_a, 1\n"
                   "$r0_a = FLOADg $r1_a, 0, 1, 1\n"
                   "$r2_a = FADDlr $hw_a0, 0, $r0_a, 1\n"
                   "$hw_a0 = IMOVAi 4, 1\n");
  // Cycles depend on both ends: the value of the load takes 23 in one pair and 13 in the pair
  // whose second instruction is FADDlr. In {3, 0} the second instruction writes R0_a and does not
  // read it. The last case names no register.
  const struct {
    unsigned Writer, Reader, Reg, Cycles;
  } Cases[] = {{0, 1, ZGPU::R0_a, 4},  {0, 2, ZGPU::R0_a, 4},  {3, 0, ZGPU::R0_a, 23},
               {3, 4, ZGPU::R0_a, 13}, {5, 4, ZGPU::HW_A0, 7}, {0, 3, 0, 7}};
  for (const auto &Case : Cases)
    EXPECT_EQ(TII::getOperandLatency(&Code[Case.Writer], &Code[Case.Reader], Case.Reg), Case.Cycles)
        << Case.Writer << " to " << Case.Reader;

  // Some chips read an addend late.
  const GpuCapabilities *Chip = find_if(getAllChips(), [](const GpuCapabilities &Candidate) {
    return Candidate.getFlag(ChipFlag::ZF_MAD_THIRD_SOURCE_NEEDS_2);
  });
  ASSERT_NE(Chip, getAllChips().end());
  ChipSelectionScope Scope;
  // Has to come after the table above, which expects 4 cycles for the first pair where this chip
  // needs 2.
  ASSERT_TRUE(selectChip(Chip->getChipId()));
  EXPECT_EQ(TII::getOperandLatency(&Code[0], &Code[1], ZGPU::R0_a), 2u);
  // The third instruction reads R0_a as a factor as well as an addend, and the factor is needed
  // early, so it still takes 4 cycles.
  EXPECT_EQ(TII::getOperandLatency(&Code[0], &Code[2], ZGPU::R0_a), 4u);
}

TEST(InstrInfo, LocalMemoryDependence) {
  MachineCode Code("$r0_a = FLOADl $r1_a, 0, 1, 1\n"
                   "FSTOREl $r1_a, 0, $r0_a, $hw_null0, $hw_null1, $hw_null2, 1, 1\n"
                   "FSTOREl $r1_a, 4, $r0_a, $hw_null0, $hw_null1, $hw_null2, 1, 1\n"
                   "FSTOREl $r1_a, 0, $r0_a, $r0_b, $hw_null1, $hw_null2, 2, 1\n"
                   "FSTOREl $r2_a, 0, $r0_a, $hw_null0, $hw_null1, $hw_null2, 1, 1\n");
  // An f32 takes four bytes. Stores at 0 and 4 from the same base do not touch, but two components
  // at 0 cover bytes 0 to 7 and overlap the one at 4. Different base registers may hold the same
  // address, so the answer for them has to be the cautious one.
  const struct {
    unsigned First, Second;
    TII::Dependence Dependence;
  } Cases[] = {{0, 1, TII::SamePlace},
               {1, 2, TII::Independent},
               {2, 3, TII::MayDepend},
               {1, 4, TII::MayDepend},
               {0, 2, TII::Independent}};
  for (const auto &Case : Cases)
    EXPECT_EQ(TII::getLocalMemoryDependence(Code[Case.First], Code[Case.Second]), Case.Dependence)
        << Case.First << " and " << Case.Second;
}
