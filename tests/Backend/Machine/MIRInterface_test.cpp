/*
 * Checks the liveness and control flow helpers on small pieces of machine code. The liveness
 * functions fill a summary for each block, with peaks and live-out sets, and report the highest
 * pressure. Pressure is counted in full registers, two halves making one. The sets hold indices of
 * virtual registers, which match the numbers in the text, and instructions and blocks are found by
 * their position there.
 */
#include "../MachineCode.h"
#include "Backend/Machine/ZGPUMIRInterface.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

using namespace llvm;
using namespace zgpu;
using namespace zgpu::ZGPUMIRInterface;

namespace {

using Regs = std::vector<unsigned>;

// Copies the set in its own order of iteration, so a comparison with Regs checks that order too.
Regs list(const LiveRegSet &Set) {
  Regs List;
  for (unsigned Index : Set)
    List.push_back(Index);
  return List;
}

} // namespace

TEST(MIRInterface, PressureAndPeaksOfABlock) {
  MachineCode Code("%0:fullfrc = COPY $c0_x\n"
                   "%1:halffrc = COPY $c1_x\n"
                   "%2:halffrc = COPY $c1_y\n"
                   "%3:halffrc = COPY $c1_z\n"
                   "%4:fullcc = COPY $c0_y\n"
                   "%5:halffrc = HFADDrr %1, %2, 1\n"
                   "%6:halffrc = HFADDrr %5, %3, 1\n"
                   "%7:fullfrc = FADDrr %0, %4, 1\n"
                   "END 0");
  DenseMap<const MachineInstr *, unsigned> Pressures;
  LivenessMap Blocks;
  // The three halves take two full registers, since an odd one is rounded up: 1 + 2 = 3.
  EXPECT_EQ(computeRegPressure(*Code.MF, Pressures, Blocks), 3u); // 1 full, 3 halves
  Regs Seen;
  for (unsigned I = 0; I != 9; ++I)
    Seen.push_back(Pressures.lookup(&Code[I]));
  // These are the values alive before each instruction. At index 4, %0 and three halves make 3.
  // The constant %4 adds nothing, so index 5 has 3 as well. Then %5 replaces %1 and %2, which
  // leaves 1 + 1 = 2, and before END nothing is alive.
  EXPECT_EQ(Seen, Regs({0, 1, 2, 2, 3, 3, 2, 1, 0}));
  const LivenessSummary &Summary = Blocks[0];
  EXPECT_EQ(Summary.PeakPressure, 3u);
  EXPECT_EQ(list(Summary.PeakFull), Regs({0}));
  EXPECT_EQ(list(Summary.PeakHalf), Regs({1, 2, 3}));
  EXPECT_TRUE(Summary.LiveOutFull.empty());
}

// Of equal peaks the upper one counts. Predicates are a kind of their own on demand.
TEST(MIRInterface, PeaksMarkersAndPredicates) {
  MachineCode Code("bb.0:\nsuccessors: %bb.1\n"
                   "%0:fullfrc = COPY $c0_x\n"
                   "%1:fullfrc = FADDrr %0, %0, 1\n"
                   "%2:predrc = UCMP32pri %1, 0, 1, 0\n"
                   "bb.1:\n"
                   "%3:fullfrc = FADDrr %1, %1, 1\n"
                   "%4:predrc = COPY %2\n"
                   "END 0");
  SmallPtrSet<const MachineInstr *, 4> Markers;
  Markers.insert(&Code[0]);
  Markers.insert(&Code[2]); // the last of its block: what lives behind it
  MarkerLiveVars Lists;
  LivenessMap Blocks;
  // A start value that can't be the result shows that the function writes it.
  unsigned MaxPressure = 99;
  computeLiveness(*Code.MF, Blocks, MaxPressure, &Markers, &Lists, /*TracksPredicates=*/true);
  // %0 ends where %1 begins, so one full register is enough. The predicate %2 is left out of this
  // number and has its own peak.
  EXPECT_EQ(MaxPressure, 1u);
  EXPECT_EQ(list(Blocks[0].LiveOutFull), Regs({1}));
  EXPECT_EQ(list(Blocks[0].PeakFull), Regs({0}));
  EXPECT_TRUE(Blocks[0].LiveOutHalf.empty());
  EXPECT_EQ(Blocks[0].PeakPredicates, 1u);
  // The marker lists hold register numbers, unlike the sets, which hold indices.
  auto Reg = [](unsigned Index) { return unsigned(Register::index2VirtReg(Index)); };
  EXPECT_EQ(ArrayRef<unsigned>(Lists[&Code[0]]), makeArrayRef({Reg(0)}));
  EXPECT_EQ(ArrayRef<unsigned>(Lists[&Code[2]]), makeArrayRef({Reg(1)}));

  // Without tracking, the predicate is treated as a half. It is alive together with %1 at the end
  // of bb.0, and 1 + 1 gives 2.
  computeLiveness(*Code.MF, Blocks, MaxPressure);
  EXPECT_EQ(MaxPressure, 2u);
  EXPECT_EQ(list(Blocks[0].LiveOutHalf), Regs({2}));
}

TEST(MIRInterface, BlocksOfALoop) {
  MachineCode Code("bb.0:\nsuccessors: %bb.1\n"
                   "%0:fullfrc = COPY $c0_x\n"
                   "%1:fullfrc = COPY $c0_y\n"
                   "%2:predrc = UCMP32pri %0, 0, 1, 0\n"
                   "bb.1:\nsuccessors: %bb.2, %bb.3\n"
                   "%3:fullfrc = PHI %0, %bb.0, %4, %bb.3\n"
                   "BRANCH %2, %bb.3, 0\n"
                   "bb.2:\nsuccessors: %bb.3\n"
                   "JUMP %bb.3, 0\n"
                   "bb.3:\nsuccessors: %bb.1, %bb.4\n"
                   "%4:fullfrc = FADDrr %1, %3, 1\n"
                   "BRANCH %2, %bb.1, 0\n"
                   "bb.4:\n"
                   "END 0",
                   "tracksRegLiveness: true\n");
  LivenessMap Blocks;
  unsigned MaxPressure;
  computeLiveness(*Code.MF, Blocks, MaxPressure);
  // The PHI in bb.1 reads %0 on the way from bb.0, so it counts as alive at the end of that block.
  EXPECT_EQ(list(Blocks[0].LiveOutFull), Regs({0, 1}));
  EXPECT_EQ(list(Blocks[2].LiveOutFull), Regs({1, 3}));
  // What the PHI reads is there; register 1 isn't followed around the loop.
  EXPECT_EQ(list(Blocks[3].LiveOutFull), Regs({4}));

  MachineBasicBlock *B[5];
  for (unsigned I = 0; I != 5; ++I)
    B[I] = &Code.getBlock(I);
  EXPECT_EQ(getFallThroughSuccessor(B[2]), nullptr); // jumps, though to the next block
  EXPECT_EQ(getFallThroughSuccessor(B[3]), B[4]);
  EXPECT_EQ(getFallThroughSuccessor(B[4]), nullptr);
  // The second argument is the block that branches, the first is one of its successors, and the
  // answer is its other one.
  EXPECT_EQ(getOtherSuccessor(B[2], B[1]), B[3]);
  EXPECT_EQ(getOtherSuccessor(B[3], B[1]), B[2]);

  MachineDominatorTree MDT(*Code.MF);
  MachineLoopInfo MLI(MDT);
  // The same blocks give true below, so without loop information the answer is no.
  EXPECT_FALSE(isTwoWayBranchInSameLoop(B[2], B[1], B[3], nullptr));
  EXPECT_TRUE(isTwoWayBranchInSameLoop(B[2], B[1], B[3], &MLI));
  EXPECT_FALSE(isTwoWayBranchInSameLoop(B[4], B[3], B[1], &MLI)); // leaves the loop
  EXPECT_FALSE(isTwoWayBranchInSameLoop(B[1], B[0], B[3], &MLI)); // one successor
}
