// The waits between pairs of instructions, and random functions that are walked with a clock.
// ZGPU_LATENCY_RUNS sets how many functions of each shape are tried (20 by default).

#include "../MachineCode.h"
#include "Backend/Latency/ZGPULatencyHandler.h"
#include "Backend/Latency/ZGPUPostLatencyPass.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "HazardChecker.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/IR/LegacyPassManagers.h"
#include <random>

using namespace llvm;
using namespace zgpu;

namespace {

enum : uint32_t {
  Quail = 0x51010000,
  PackingKite = 0x01010000, ///< two half repeats share a cycle
  Kite = 0x01050000,        ///< the third source of a multiply-add is needed late
  LateKite = 0x01130000,    ///< but not behind a jump mark
};
// RandomFunctions tries each of these, because the rules for packed repeats and for the third
// source differ between them.
constexpr uint32_t Chips[] = {Quail, PackingKite, Kite, LateKite};

/// Runs the pass with the analyses that a pass manager would give it.
void placeWaits(MachineFunction &MF) {
  // The loop info is built from the dominator tree, so the tree has to come first. Both are
  // declared before the handler and therefore outlive it, which matters because the resolver only
  // points at them.
  MachineDominatorTree Dominators(MF);
  MachineLoopInfo Loops(Dominators);
  FPPassManager Manager;
  ZGPULatencyHandler Handler;
  auto *Analyses = new AnalysisResolver(Manager); // belongs to the pass
  Analyses->addAnalysisImplsPair(&MachineDominatorTree::ID, &Dominators);
  Analyses->addAnalysisImplsPair(&MachineLoopInfo::ID, &Loops);
  Handler.setResolver(Analyses);
  Handler.runOnMachineFunction(MF);
}

class LatencyHandler : public testing::Test {
protected:
  // Most tests expect the waits of this chip. Tests that need another one select it themselves.
  void SetUp() override { selectChip(Quail); }
  ChipSelectionScope Saved;
};

//===----------------------------------------------------------------------===//
// Pairs
//===----------------------------------------------------------------------===//

/// The cycles and waits that the pass has added, "3 (ss)" for example.
std::string getWaits(const MachineFunction &MF) {
  unsigned Cycles = 0;
  uint64_t Syncs = 0;
  // Only the first block is looked at, so this suits code without branches.
  for (const MachineInstr &MI : MF.front()) {
    const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
    // Whole words are merged, not just the two sync bits; the masks at the end pick out what
    // counts. A sync on any instruction of the block therefore shows up in the text.
    Syncs |= Mods;
    // A NOP that carries a sync isn't counted, since it is there to hold the mark and not to pass
    // time. NOP 2 without a sync counts as 3 cycles.
    if (MI.getOpcode() == ZGPU::NOP && !(Mods & (Mod::ShortSync | Mod::LongSync)))
      Cycles += MI.getOperand(0).getImm() + 1;
    else if ((isClass(MI, ZGPU::ZIC_ALU2) || isClass(MI, ZGPU::ZIC_ALU3)) &&
             !ZGPUInstrInfo::getDestRptVal(MI))
      Cycles += Mod::NopCount.get(Mods);
  }
  // The sync texts begin with a space to part them from the number. Without cycles that space
  // would lead, so " (ss)" is trimmed to "(ss)".
  std::string Text = Cycles ? std::to_string(Cycles) : "";
  Text += Syncs & Mod::ShortSync ? " (ss)" : "";
  Text += Syncs & Mod::LongSync ? " (sy)" : "";
  return StringRef(Text).ltrim().str();
}

// A fetch into $r0_a to $r0_d. FETCH_END stops before the last operand, the mask of written
// components, which each case adds itself: 15 writes all four, while 5 is binary 0101 and leaves
// out $r0_b and $r0_d.
#define FETCH "$r0_a, $r0_b, $r0_c, $r0_d = FSAMi $r4_a, $r4_b, $hw_null0, $hw_null1, $hw_null2, "
#define FETCH_END "0, 0, 0, 0, 3, 3, 0, 0, 0, 0, "
#define NULLS "$hw_null1, $hw_null2, $hw_null3, 1, 1"

// First may hold several instructions, one per line. Waits is the text that getWaits has to return
// for both parts together, and it is empty if nothing may be added.
struct PairCase {
  const char *First, *Second, *Waits;
  uint32_t Chip = Quail;
};

// The numbers are the cycles added, not the distance needed: a plain FADDrr takes one cycle
// itself, so a need of 4 shows as 3 and a need of 7 as 6. The last operand is mostly the modifier
// word, where 1 is the plain form and 2097153 adds bit 21, the jump mark.
const PairCase Pairs[] = {
    // Arithmetic: 4 cycles, 7 between a half and its full register, fewer for a late third source.
    {"$r0_a = FADDrr $r4_a, $r4_a, 1", "$r1_a = FADDrr $r4_a, $r4_b, 1", ""},
    {"$r0_a = FADDrr $r4_a, $r4_a, 1", "$r0_a = FADDrr $r4_a, $r4_b, 1", ""},
    {"$r0_a = FADDrr $r4_a, $r4_a, 1", "$r1_a = FADDrr $r4_a, $r0_a, 1", "3"},
    {"$hr0_b = HFADDrr $hr4_a, $hr4_a, 1", "$r1_a = FADDrr $r0_a, $r4_a, 1", "6"},
    {"$r0_a = FADDrr $r4_a, $r4_a, 1", "$hr2_a = HFADDrr $hr0_b, $hr4_a, 1", "6"},
    {"$r0_a = FADDrr $r4_a, $r4_a, 1", "$r1_a = FMAD32rrr $r4_a, $r4_a, $r0_a, 1", "3"},
    {"$r0_a = FADDrr $r4_a, $r4_a, 1", "$r1_a = FMAD32rrr $r4_a, $r4_a, $r0_a, 1", "1", Kite},
    {"$r0_a = FADDrr $r4_a, $r4_a, 1", "$r1_a = FMAD32rrr $r0_a, $r4_a, $r0_a, 1", "3", Kite},
    {"$r0_a = FADDrr $r4_a, $r4_a, 1", "$r1_a = FMAD32rrr $r4_a, $r4_a, $r0_a, 2097153", "3",
     LateKite},
    {"$r0_a = FADDrr $r4_a, $r4_a, 1\nKILLFIBER $p0_a, 2097153",
     "$r1_a = FMAD32rrr $r4_a, $r4_a, $r0_a, 1", "2", LateKite},
    // Repeats: 393217 is (rpt3), 409601 the same with a source that advances.
    {"$r0_a = FADDrr $r4_a, $r4_a, 393217", "$r1_a = FADDrr $r0_a, $r4_a, 1", ""},
    {"$r0_a = FADDrr $r4_a, $r4_a, 393217", "$r2_a = FADDrr $r0_d, $r4_a, 1", "3"},
    {"$r0_a = FADDrr $r4_a, $r4_a, 393217", "$r2_a = FADDrr $r0_a, $r4_a, 409601", ""},
    {"$r0_d = FADDrr $r4_a, $r4_a, 1", "$r2_a = FADDrr $r0_a, $r4_a, 409601", ""},
    {"$r0_c = FADDrr $r4_a, $r4_a, 1", "$r2_a = FADDrr $r0_a, $r4_a, 409601", "1"},
    {"$hr0_a = HFADDrr $hr4_a, $hr4_a, 393217", "$hr2_a = HFADDrr $hr0_a, $hr4_a, 1", "2",
     PackingKite},
    {"$r0_a, $r0_b = ISWZrr $r4_a, $r4_b, 1191, 1", "$r2_a = FADDrr $r0_a, $r0_a, 1", "2"},
    {"$r0_a, $r0_b, $r0_c, $r0_d = IGATrr $r4_a, $r4_b, $r4_c, $r4_d, 1191, 1",
     "$r2_a = FADDrr $r0_a, $r0_a, 1", ""},
    {"$r0_a, $r0_b, $hw_null0, $hw_null1 = MOVMSK 1", "$r2_a = FADDrr $r0_b, $r0_b, 1", "3"},
    // Address registers and predicates.
    {"$hw_a0 = HIMOVAr $hr4_a, 1", "$r1_a = IMOVra $c5_x, $hw_a0, 0, 1", "6"},
    {"$hw_a0 = HIMOVAr $hr4_a, 1", "$hw_a0 = HIMOVAr $hr4_a, 1", ""},
    {"$p0_a = FCMP32pri $r4_a, 0, 4, 1", "KILLFIBER $p0_a, 1", "6"},
    // Registers reached through a0: the word names how many, 4 from $r1_a on.
    {"$r1_d = FADDrr $r4_a, $r4_a, 1", "$r2_a = IMOVra $r1_a, $hw_a0, 0, 549755813889", "3"},
    {"$r2_a = FADDrr $r4_a, $r4_a, 1", "$r3_a = IMOVra $r1_a, $hw_a0, 0, 549755813889", ""},
    {"$r1_a = IMOVar $hw_a0, 0, $r4_a, 549755813889", "$r3_a = FADDrr $r1_d, $r4_a, 1", "3"},
    // The transcendental unit.
    {"$r0_a = FRCPr $r4_a, 1", "$r1_a = FADDrr $r0_a, $r0_a, 1", "(ss)"},
    {"$r0_a = FRCPr $r4_a, 1", "$r4_a = FMOVri 0, 1", "(ss)"},
    {"$r0_a = FRCPr $r4_a, 1", "$r4_a = FRCPr $r5_a, 1", ""},
    {"$r0_a = FADDrr $r4_a, $r4_a, 1", "$r1_a = FRCPr $r0_a, 1", "6"},
    // Textures. Only written components count; the wait for another unit goes into a NOP.
    {FETCH FETCH_END "15", "$r1_a = FADDrr $r0_b, $r4_a, 1", "(sy)"},
    {FETCH FETCH_END "5", "$r1_a = FADDrr $r0_b, $r4_a, 1", ""},
    {FETCH FETCH_END "15", FETCH FETCH_END "15", ""},
    {FETCH FETCH_END "15", "$r4_a = FMOVri 0, 1", "(ss)"},
    {"$r0_a = FRCPr $r4_a, 1", FETCH FETCH_END "15", "(ss)"},
    {"$r0_a = FDSX1D $r4_a, $r4_b, 0, 1", FETCH FETCH_END "15", "(sy)"},
    // Memory.
    {"$r0_a = ILOADg $r4_a, 0, 1, 1", "$r1_a = FADDrr $r0_a, $r4_a, 1", "(sy)"},
    {"$r0_a = ILOADg $r4_a, 0, 3, 1", "$r1_a = FADDrr $r0_c, $r4_a, 1", "(sy)"},
    {"$r0_a = ILOADg $r4_a, 0, 1, 1", "$r0_a = ILOADg $r4_a, 0, 1, 1", ""},
    {"$r0_a = ILOADg $r4_a, 0, 1, 1", "$r4_a = FMOVri 0, 1", "(ss)"},
    // Whose result is there has read its sources; a store may still wait for them.
    {"$r0_a = ILOADg $r4_a, 0, 1, 1\n$r1_a = FADDrr $r0_a, $r5_a, 1", "$r4_a = FMOVri 0, 1",
     "(sy)"},
    {"ISTOREg $r4_a, 0, $r5_a, " NULLS "\n$r0_a = ILOADg $r4_a, 0, 1, 1\n"
     "$r1_a = FADDrr $r0_a, $r5_b, 1",
     "$r4_a = FMOVri 0, 1", "(ss) (sy)"},
    {"$r0_a = ILOADl $r4_a, 0, 1, 1", "$r1_a = FADDrr $r0_a, $r4_a, 1", "(ss)"},
    {"$r0_a = ILOADgen $r4_a, 0, 1, 1", "$r1_a = FADDrr $r0_a, $r4_a, 1", "(ss) (sy)"},
    {"ISTOREl $r4_a, 0, $r0_a, " NULLS, "$r1_a = FMOVrd 0, 1", "(ss)"},
    {"G2L32 $r4_a, 0, $r4_b, 0, 1, 1", "$r1_a = ILOADl $r4_a, 0, 1, 1", "(sy)"},
    // Uniform registers, scalar arithmetic, constants.
    {"$ur4_a = IMOVSri $r0_a, 0, 1", "$r1_a = FADDrr $ur4_a, $r4_a, 1", "(ss)"},
    {"$ur4_a = FADDrr $ur5_a, $ur5_a, 1", "$ur4_b = FADDrr $ur4_a, $ur5_a, 1", "1"},
    {"$ur4_a = FADDrr $ur5_a, $ur5_a, 1", "$r1_a = FADDrr $ur4_a, $r5_a, 1", "(ss)"},
    {"$ur4_a, $ur4_b, $ur4_c, $ur4_d = LDCAUii 0, 0, 0, 4, 0, 0, 1",
     "$r1_a = FADDrr $ur4_a, $r5_a, 1", "(ss) (sy)"},
    {"$c5_x, $c5_y, $c5_z, $c5_w = FSTOREc $r0_a, $r0_b, $r0_c, $r0_d, 4, 1",
     "$r1_a = FADDrr $c5_y, $r5_a, 1", "(ss)"},
    {"$c5_x, $c5_y, $c5_z, $c5_w = FSTOREc $r0_a, $r0_b, $r0_c, $r0_d, 4, 1",
     "$r1_a = FADDrr $c6_y, $r5_a, 1", ""},
    {"$c5_x, $c5_y, $c5_z, $c5_w = FSTOREc $r0_a, $r0_b, $r0_c, $r0_d, 4, 1",
     "$r1_a = IMOVra $c0_x, $hw_a0, 0, 1", "(ss)"},
    // What waits for everything. A called function does it, so its caller needn't.
    {"$r0_a = FRCPr $r4_a, 1\nCALL @main, 0", "$r1_a = FADDrr $r0_a, $r4_a, 1", ""},
    {"$r4_a = FMOVri 0, 1", "BAR 1", "(ss) (sy)"},
    {"$r4_a = FMOVri 0, 1", "RETn 1", "5 (ss) (sy)"},
};

TEST_F(LatencyHandler, Pairs) {
  for (const PairCase &Case : Pairs) {
    // Selected anew for each case, because the case before may have left another chip behind.
    selectChip(Case.Chip);
    MachineCode Code((Twine(Case.First) + "\n" + Case.Second).str());
    placeWaits(*Code.MF);
    // The comparison is exact, so a wait too many fails just like one too few.
    EXPECT_EQ(getWaits(*Code.MF), Case.Waits) << Case.First << "\n" << Case.Second;
  }
}

TEST_F(LatencyHandler, FakePreambleIsDoneBeforeItsUnlock) {
  // The code is the same both times. Only the entry in FakePreambleMBBs makes the pass put an (ss)
  // between the lock and the unlock.
  for (bool IsFakePreamble : {false, true}) {
    MachineCode Code("LOCK 1\nUNLOCK 1");
    if (IsFakePreamble)
      Code.MF->getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs.insert(&Code.MF->front());
    placeWaits(*Code.MF);
    EXPECT_EQ(getWaits(*Code.MF), IsFakePreamble ? "(ss)" : "");
  }
}

//===----------------------------------------------------------------------===//
// Random functions
//===----------------------------------------------------------------------===//

/// Text of a random function. Few registers, so that nearly every pair of instructions depends on
/// one another.
class RandomCode {
public:
  explicit RandomCode(uint64_t Seed) : Random(Seed) {}

  // Builds NumBlocks blocks of up to NumInstrs instructions each. About two in three of the blocks
  // before the last end in a branch to any block, themselves included, so loops come up. The rest
  // fall through to the next block.
  std::string build(unsigned NumBlocks, unsigned NumInstrs) {
    std::string Text;
    for (unsigned Block = 0; Block != NumBlocks; ++Block) {
      Text += ("bb." + Twine(Block) + ":\n").str() + instrs(NumInstrs);
      if (Block + 1 == NumBlocks)
        Text += "END 1";
      else if (pick(3))
        Text += ("BRANCH $p0_a, %bb." + Twine(pick(NumBlocks)) + ", 1\n").str();
    }
    return Text;
  }

  /// A branch with two short arms.
  std::string buildIf() {
    // The predicate is written right before its branch, so the pass always has a wait to place
    // there. One arm jumps over the other, which falls through, and both meet in the last block,
    // where waits from either side have to hold.
    return "bb.0:\n" + instrs(8) + "$p0_a = FCMP32pri $r0_a, 0, 4, 1\nBRANCH $p0_a, %bb.2, 1\n" +
           "bb.1:\n" + instrs(3) + "JUMP %bb.3, 1\nbb.2:\n" + instrs(3) + "bb.3:\n" + instrs(8) +
           "END 1";
  }

private:
  std::string instrs(unsigned MaxCount) {
    std::string Text;
    // The count is drawn once, from 1 to MaxCount, so a block is never without instructions.
    for (unsigned I = 0, Count = pick(MaxCount) + 1; I != Count; ++I)
      Text += instr() + "\n";
    return Text;
  }
  // Count must not be 0. The result lies between 0 and Count - 1.
  unsigned pick(unsigned Count) { return Random() % Count; }
  std::string reg(StringRef File, unsigned Count, unsigned First = 0) {
    // Components are numbered through, four to a register: 5 is $r1_b. Uniform registers start at
    // 16, so the two in use are $ur4_a and $ur4_b.
    const unsigned N = First + pick(Count);
    return ("$" + File + Twine(N / 4) + "_" + StringRef("abcd").substr(N % 4, 1)).str();
  }
  std::string full() { return reg("r", 6); }
  // Half registers share storage with full ones, $hr0_b being part of $r0_a for example, so these
  // picks also give dependencies between the two widths.
  std::string half() { return reg("hr", 12); }
  std::string uniform() { return reg("ur", 2, 16); }

  std::string instr() {
    // (rpt N), with or without an advancing first source; sometimes (jp).
    const unsigned Repeat = pick(4) ? 0 : 1 + pick(3);
    // One instruction in eight would get the mark, but it lands in the text only where a case uses
    // Mods.
    const unsigned JumpMark = pick(8) ? 0 : 1 << 21;
    // Bit 14 is set only along with a repeat, because without one it would mean a waiting cycle,
    // and placing those is the job of the pass. Three repeats with an advancing source give 1 +
    // 393216 + 16384 = 409601.
    const std::string Mods =
        std::to_string(1 | Repeat << 17 | (Repeat && pick(2) ? 1 << 14 : 0) | JumpMark);
    // Several labels on one case make it more likely: FADDrr has 3 chances in 26. The default
    // takes the one number without a label, so a new case needs a higher count here.
    switch (pick(26)) {
    case 0:
    case 1:
    case 2:
      return full() + " = FADDrr " + full() + ", " + full() + ", " + Mods;
    case 3:
    case 4:
      // Always without repeats or a jump mark. All three sources come from the same six registers,
      // so the late third source often depends on a recent write.
      return full() + " = FMAD32rrr " + full() + ", " + full() + ", " + full() + ", 1";
    case 5:
    case 6:
      return half() + " = HFADDrr " + half() + ", " + half() + ", " + Mods;
    case 7:
      return full() + " = FMOVri 0, 1";
    case 8:
      // Reads full and writes half width, which brings in the longer wait between the two.
      return half() + " = F2HPDr " + full() + ", 8, 1";
    case 9:
      return "$p0_a = FCMP32pri " + full() + ", 0, 4, 1";
    case 10:
      return "KILLFIBER $p0_a, 1";
    case 11:
    case 12:
      return full() + " = FRCPr " + full() + ", 1";
    case 13:
    // The four results are fixed and overlap most of the full registers, so later instructions
    // often run into a pending fetch.
    case 14:
      return "$r0_a, $r0_b, $r0_c, $r0_d = FSAMi " + full() + ", " + full() +
             ", $hw_null0, $hw_null1, $hw_null2, 0, 0, 0, 0, 3, 3, 0, 0, 0, 0, 15";
    case 15:
    case 16:
      // Loads one or two registers, so the second one is written without being named in the text.
      return full() + " = ILOADg " + full() + ", 0, " + std::to_string(1 + pick(2)) + ", 1";
    case 17:
      return full() + " = ILOADl " + full() + ", 0, 1, 1";
    case 18:
      return full() + " = ILOADgen " + full() + ", 0, 1, 1";
    case 19:
      return "ISTOREg " + full() + ", 0, " + full() + ", $hw_null1, $hw_null2, $hw_null3, 1, 1";
    case 20:
      return "ISTOREl " + full() + ", 0, " + full() + ", $hw_null1, $hw_null2, $hw_null3, 1, 1";
    case 21:
      // The walker demands both syncs on a barrier, whatever came before it.
      return "BAR 1";
    case 22:
      return uniform() + " = IMOVSri " + full() + ", 0, 1";
    case 23:
      // Both sources and the result are uniform, which makes this scalar work on chips that have a
      // scalar ALU. The next case carries such a value over to the vector side.
      return uniform() + " = FADDrr " + uniform() + ", " + uniform() + ", 1";
    case 24:
      return full() + " = FADDrr " + uniform() + ", " + full() + ", 1";
    default:
      return "$r0_a, $r0_b = ISWZrr " + full() + ", " + full() + ", 1191, 1";
    }
  }

  std::mt19937_64 Random;
};

/// Takes away one wait after the other. Returns those that nobody misses.
std::string findNeedlessWaits(MachineFunction &MF) {
  std::string Text;
  raw_string_ostream OS(Text);
  // Weakens one operand, walks the function and puts the old value back. If the walk finds nothing
  // wrong, the wait was needless and is reported. The value is restored before printing too, so
  // that the message shows the instruction as the pass left it.
  auto Try = [&](MachineInstr &MI, StringRef What, MachineOperand &Op, int64_t Less) {
    const int64_t Old = Op.getImm();
    Op.setImm(Less);
    // One walk with a fixed seed is enough only because the caller passes functions of a single
    // block, where there is no way to choose.
    if (findHazard(MF, 1, 0).empty()) {
      OS << What << " of ";
      Op.setImm(Old);
      MI.print(OS);
    }
    Op.setImm(Old);
  };
  for (MachineInstr &MI : MF.front()) {
    MachineOperand &Mods = MI.getOperand(MI.getNumExplicitOperands() - 1);
    // The two syncs are tried one at a time, so a wait that only the other one makes needless is
    // found as well.
    for (uint64_t Bit : {Mod::ShortSync, Mod::LongSync})
      if (Mods.getImm() & Bit)
        Try(MI, Bit == Mod::ShortSync ? "(ss)" : "(sy)", Mods, Mods.getImm() & ~Bit);
    // Cycles are taken away singly: if one less already fails, the count was as low as it can be.
    // A NOP 0 can't be shortened and is left alone.
    if (MI.getOpcode() == ZGPU::NOP && MI.getOperand(0).getImm())
      Try(MI, "a cycle", MI.getOperand(0), MI.getOperand(0).getImm() - 1);
    else if (unsigned Nops = Mod::NopCount.get(Mods.getImm());
             Nops && !ZGPUInstrInfo::getDestRptVal(MI) && !isClass(MI, ZGPU::ZIC_MOV))
      Try(MI, "a cycle", Mods, Mod::NopCount.with(Mods.getImm(), Nops - 1));
  }
  return OS.str();
}

bool isPredicated(const MachineFunction &MF) {
  // PREDE ends each predicated region, so finding one is proof enough that the pass has turned a
  // branch into predicates.
  return any_of(MF, [](const MachineBasicBlock &MBB) {
    return any_of(MBB, [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::PREDE; });
  });
}

TEST_F(LatencyHandler, RandomFunctions) {
  const char *Text = getenv("ZGPU_LATENCY_RUNS");
  const unsigned Runs = Text ? atoi(Text) : 20;
  unsigned NumPredicated = 0;
  // Four chips, four shapes and 20 seeds make 320 functions by default. Chips share the seeds, so
  // each gets the same functions and differs only in the waits.
  for (uint32_t Chip : Chips)
    for (unsigned NumBlocks : {1, 2, 4, 6})
      for (unsigned Seed = 0; Seed != Runs; ++Seed) {
        selectChip(Chip);
        RandomCode Random(Seed);
        // Four blocks stand for the branch with two arms. A single block may be long, up to 40
        // instructions, while the blocks of the other shapes have at most 8.
        const std::string Body =
            NumBlocks == 4 ? Random.buildIf() : Random.build(NumBlocks, NumBlocks == 1 ? 40 : 8);
        MachineCode Code(Body);
        placeWaits(*Code.MF);
        // A single block has just one way through it. The others get 20 walks, to reach different
        // branches and loop rounds.
        const unsigned Walks = NumBlocks == 1 ? 1 : 20;
        ASSERT_EQ(findHazard(*Code.MF, Walks, Seed), "")
            << std::hex << Chip << std::dec << ", " << NumBlocks << " blocks, seed " << Seed << "\n"
            << Body;
        // With branches a wait may be needed on a way that the walks didn't take, so needless
        // waits are looked for in straight code only. This must happen before the next pass
        // changes the function.
        if (NumBlocks == 1)
          ASSERT_EQ(findNeedlessWaits(*Code.MF), "") << Code.print();

        // What the last pass changes must not bring two instructions closer together.
        Code.TM->getCompileOptions().EnablePredication = true;
        ZGPUPostLatencyPass().runOnMachineFunction(*Code.MF);
        // The same seeds are walked again, but the random draws now meet other blocks, and they
        // also choose which predicated side runs.
        ASSERT_EQ(findHazard(*Code.MF, Walks, Seed), "") << "predicated, seed " << Seed;
        NumPredicated += isPredicated(*Code.MF);
      }
  constexpr unsigned EnoughForPredication = 10; // not every branch qualifies
  // With few runs it may be chance that no branch was turned into predicates. From ten on, a count
  // of 0 means that the check above no longer covers predicated code.
  if (Runs >= EnoughForPredication)
    EXPECT_GT(NumPredicated, 0u);
}

} // namespace
