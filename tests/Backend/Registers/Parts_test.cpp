// The parts of the global allocator that stand alone: live intervals and parallel copies.

#include "../MachineCode.h"
#include "Backend/Machine/ZGPUXfrGraph.h"
#include "Backend/Registers/GRARegUnions.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Recovery.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {

// Checks how live intervals grow, shrink and split, when register unions report a conflict, and in
// which order parallel copies are made. text turns an interval into its segments and use slots, so
// the table cases can compare plain strings. Intervals supplies the same two-segment interval each
// time and owns it through its arena, so it has to outlive whatever make or splitAt returns. The
// cases of a table each start from fresh objects and don't influence each other.
std::string text(const GRALiveInterval *LI) {
  std::string Text;
  raw_string_ostream OS(Text);
  if (!LI)
    return "null";
  for (GRASegment G : LI->Segments)
    OS << '[' << G.Begin << ',' << G.End << ')';
  OS << " uses";
  for (GRAUse U : LI->uses())
    OS << ' ' << U.slot();
  return Text;
}

struct Intervals {
  GRAArena Arena;
  /// Alive in [2,10) and [20,30), used at 2, 8, 20 and 28.
  GRALiveInterval *make() {
    auto *LI = new (Arena.Allocate()) GRALiveInterval(Register::index2VirtReg(0));
    // Ranges and uses go in from the back to the front, yet the tests expect both in ascending
    // order.
    LI->addRange(20, 30);
    LI->addRange(2, 10);
    for (GRASlot S : {28, 20, 8, 2})
      LI->addUse(S, 0);
    return LI;
  }
};

} // namespace

TEST(GRALiveInterval, RangesMergeAndAreCut) {
  // Ends are exclusive, but ranges that touch still merge: adding [10,12) extends [2,10) to
  // [2,12), while [12,18) stays apart. Removing [10,20) hits only the gap and changes nothing.
  struct {
    GRASlot Begin, End;
    bool Adds;
    const char *Result;
  } Cases[] = {
      {12, 18, true, "[2,10)[12,18)[20,30)"},
      {10, 12, true, "[2,12)[20,30)"},
      {10, 20, true, "[2,30)"},
      {0, 40, true, "[0,40)"},
      {4, 6, true, "[2,10)[20,30)"},
      {4, 6, false, "[2,4)[6,10)[20,30)"},
      {8, 22, false, "[2,8)[22,30)"},
      {0, 40, false, ""},
      {10, 20, false, "[2,10)[20,30)"},
  };
  for (auto &[Begin, End, Adds, Result] : Cases) {
    Intervals I;
    GRALiveInterval *LI = I.make();
    if (Adds)
      LI->addRange(Begin, End);
    else
      LI->removeRange(Begin, End);
    // The expected uses are the same in each case, even where no range is left: changing ranges
    // doesn't touch uses.
    EXPECT_EQ(text(LI), std::string(Result) + " uses 2 8 20 28") << Begin << ' ' << End;
  }
}

TEST(GRALiveInterval, SplitsIntoPieces) {
  // Uses before At stay and the others move to the piece. A cut at the start returns the interval
  // itself and one at the end returns null. Cuts at 10 and 15 agree, since both fall between the
  // segments. The cut at 29 leaves a piece without uses.
  struct {
    GRASlot At;
    const char *Kept, *Piece;
  } Cases[] = {
      {2, "[2,10)[20,30) uses 2 8 20 28", "[2,10)[20,30) uses 2 8 20 28"}, // the interval itself
      {5, "[2,5) uses 2", "[5,10)[20,30) uses 8 20 28"},
      {10, "[2,10) uses 2 8", "[20,30) uses 20 28"},
      {15, "[2,10) uses 2 8", "[20,30) uses 20 28"},
      {29, "[2,10)[20,29) uses 2 8 20 28", "[29,30) uses"},
      {30, "[2,10)[20,30) uses 2 8 20 28", "null"},
  };
  for (auto &[At, Kept, PieceText] : Cases) {
    Intervals I;
    GRALiveInterval *LI = I.make(), *Piece = LI->splitAt(At, I.Arena);
    EXPECT_EQ(text(LI), Kept) << At;
    EXPECT_EQ(text(Piece), PieceText) << At;
    if (!Piece || Piece == LI)
      continue;
    EXPECT_EQ(LI->Child, Piece);
    EXPECT_EQ(Piece->root(), LI);
    EXPECT_FALSE(LI->overlaps(*Piece));
    // This cuts off the last slot of the piece. For At 29 the piece is just [29,30), so the cut
    // returns the piece itself, whose root is still LI.
    GRALiveInterval *Last = Piece->splitAt(Piece->endSlotIdx() - 1, I.Arena);
    EXPECT_EQ(Last->root(), LI) << "all pieces know the first one";
  }
}

TEST(GRARegUnions, HalvesAreInTheWayOfTheirRegister) {
  MachineCode Code("END 0");
  GRARegUnions Unions(*Code.TM->getRegisterInfo());
  Intervals I;
  GRALiveInterval *InHalf = I.make(), *Other = I.make(), *Between = I.make();
  // Leaves Between alive in [10,20) alone, exactly the gap of the other two.
  Between->removeRange(0, 40);
  Between->addRange(10, 20);
  GRAPhysReg Full = Unions.decompose(ZGPU::R1_a);
  ASSERT_EQ(Unions.overlaps(Full).size(), 2u);
  // The two entries are the halves of R1_a. InHalf takes the second, and the entry's class and
  // index lead back to the physical register that assign needs.
  InHalf->AssignedPhyReg =
      getAllocClass(Unions.overlaps(Full)[1].RCID)->getRegister(Unions.overlaps(Full)[1].Index);
  Unions.assign(*InHalf);
  EXPECT_TRUE(Unions.isInterfering(Other, Full));
  EXPECT_FALSE(Unions.isInterfering(Between, Full)) << "it lives in the gap";
  EXPECT_FALSE(Unions.isInterfering(Other, Unions.overlaps(Full)[0])) << "the other half is free";
  GRAInterferences Found;
  Unions.collectInterferences(*Other, Full, Found);
  // InHalf meets Other in both segments but is listed once.
  EXPECT_EQ(Found.List, (SmallVector<GRALiveInterval *, 8>{InHalf}));

  Unions.remove(*InHalf);
  EXPECT_FALSE(Unions.isInterfering(Other, Full));
  // A reserved register is taken at any time, so its halves conflict even without an interval to
  // compare.
  Unions.reserve(Full);
  EXPECT_TRUE(Unions.isInterfering(nullptr, Unions.overlaps(Full)[0]));
}

TEST(ZGPUXfrGraph, OrdersParallelCopies) {
  MachineCode Code("END 0");
  const ZGPURegisterInfo &TRI = *Code.TM->getRegisterInfo();
  constexpr unsigned A = ZGPU::R0_a, B = ZGPU::R0_b, C = ZGPU::R0_c, D = ZGPU::R0_d,
                     HA = ZGPU::HR0_a, HB = ZGPU::HR0_b, HC = ZGPU::HR0_c, Slot = 0;
  // A copy must come before the one that overwrites its source, so B to C precedes A to B.
  // Duplicates are made once and copies to itself vanish. A cycle is opened by saving one value in
  // TempReg, or in HW_TREG32 for full registers without one. Halves without TempReg are swapped:
  // after a<>b and a<>c, b holds the old a, c the old b and a the old c.
  struct {
    std::vector<std::pair<unsigned, unsigned>> Copies; ///< source and destination
    unsigned TempReg;
    const char *Result;
  } Cases[] = {
      {{{A, B}, {B, C}}, 0, "R0_b->R0_c R0_a->R0_b "},
      {{{A, B}, {A, B}}, 0, "R0_a->R0_b "},
      {{{A, A}}, 0, ""},
      {{{A, B}, {B, A}}, 0, "R0_a->HW_TREG32 R0_b->R0_a HW_TREG32->R0_b "},
      {{{A, B}, {B, A}, {A, C}}, 0, "R0_a->R0_c R0_a->HW_TREG32 R0_b->R0_a HW_TREG32->R0_b "},
      {{{HA, HB}, {HB, HA}}, HC, "HR0_a->HR0_c HR0_b->HR0_a HR0_c->HR0_b "},
      {{{HA, HB}, {HB, HC}, {HC, HA}}, 0, "HR0_a<>HR0_b HR0_a<>HR0_c "},
      {{{A, Slot}, {B, A}}, 0, "R0_a->[3] R0_b->R0_a "},
      {{{Slot, D}, {D, B}}, 0, "R0_d->R0_b [3]->R0_d "},
  };
  for (auto &[Copies, TempReg, Result] : Cases) {
    BumpPtrAllocator Alloc;
    ZGPUXfrGraph Graph(TRI, Alloc);
    // Register number 0 is no register, so the table uses it for the stack slot, which prints as
    // [3].
    auto NodeOf = [&](unsigned Reg) { return Reg ? Graph.getRegNode(Reg) : Graph.getMemNode(3); };
    for (auto [Src, Dst] : Copies)
      Graph.addEdge(NodeOf(Src), NodeOf(Dst));
    SmallVector<XfrEdge *, 8> Order;
    bool UsedTemp;
    Graph.sequentialize(Order, UsedTemp, TempReg);
    std::string Text;
    auto Name = [&](const XfrNode *N) {
      return N->IsMem ? "[" + std::to_string(N->FrameIdx) + "]" : std::string(TRI.getName(N->Reg));
    };
    for (const XfrEdge *E : Order)
      Text += Name(E->SrcNode) + (E->IsSwap ? "<>" : "->") + Name(E->DstNode) + " ";
    EXPECT_EQ(Text, Result);
    EXPECT_EQ(Graph.getNumEdges(), 0u);
  }
}
