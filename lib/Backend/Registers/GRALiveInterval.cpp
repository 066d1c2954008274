//===- GRALiveInterval.cpp - Where a register's value is alive ------------===//

#include "Backend/Registers/GRALiveInterval.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

/// The first segment of [From, To) that ends behind S.
static const GRASegment *firstEndingAfter(const GRASegment *From, const GRASegment *To, GRASlot S) {
  // Both callers walk along two lists, so the next segment is mostly the right one.
  if (From == To || From->End > S)
    return From;
  return partition_point(make_range(From + 1, To), [S](const GRASegment &G) { return G.End <= S; });
}

bool GRALiveInterval::covers(GRASlot S) const {
  const GRASegment *G = firstEndingAfter(Segments.begin(), Segments.end(), S);
  return G != Segments.end() && G->Begin <= S;
}

GRASegment &GRALiveInterval::addRange(GRASlot Begin, GRASlot End) {
  // Liveness is found backwards, so most ranges belong to the first segment or before it.
  if (!Segments.empty() && Begin <= Segments.front().End && End <= Segments.front().End &&
      End >= Segments.front().Begin) {
    Segments.front().Begin = std::min(Segments.front().Begin, Begin);
    return Segments.front();
  }
  GRASegment *First =
      partition_point(Segments, [Begin](const GRASegment &G) { return G.End < Begin; });
  GRASegment *Last = First;
  for (; Last != Segments.end() && Last->Begin <= End; ++Last) {
    Begin = std::min(Begin, Last->Begin);
    End = std::max(End, Last->End);
  }
  if (First == Last)
    return *Segments.insert(First, {Begin, End});
  *First = {Begin, End};
  Segments.erase(First + 1, Last);
  return *First;
}

void GRALiveInterval::removeRange(GRASlot From, GRASlot To) {
  // A definition cuts off what lies before it in its block.
  if (!Segments.empty() && From <= beginSlotIdx() && To < Segments.front().End) {
    Segments.front().Begin = std::max(beginSlotIdx(), To);
    return;
  }
  SmallVector<GRASegment, 4> Left;
  for (GRASegment G : Segments) {
    if (G.Begin < std::min(G.End, From))
      Left.push_back({G.Begin, std::min(G.End, From)});
    if (std::max(G.Begin, To) < G.End)
      Left.push_back({std::max(G.Begin, To), G.End});
  }
  Segments = std::move(Left);
}

bool GRALiveInterval::overlapsFrom(const GRALiveInterval &Other, const GRASegment *Hint) const {
  if (Segments.empty())
    return false;
  assert(Hint != Other.Segments.end() &&
         (Hint == Other.Segments.begin() || Hint->Begin <= Segments.front().Begin) &&
         "Bogus start position hint!");
  const GRASegment *A = Segments.begin(), *AEnd = Segments.end();
  const GRASegment *B = Hint, *BEnd = Other.Segments.end();
  while (true) {
    B = firstEndingAfter(B, BEnd, A->Begin);
    if (B == BEnd)
      return false;
    if (B->Begin < A->End)
      return true;
    A = firstEndingAfter(A, AEnd, B->Begin);
    if (A == AEnd)
      return false;
  }
}

GRALiveInterval *GRALiveInterval::splitAt(GRASlot Slot, GRAArena &Arena) {
  auto *Cut = const_cast<GRASegment *>(firstEndingAfter(Segments.begin(), Segments.end(), Slot));
  if (Cut == Segments.end())
    return nullptr;
  if (Slot <= beginSlotIdx())
    return this;

  auto *Piece = new (Arena.Allocate()) GRALiveInterval(Reg);
  Piece->Priority = Priority;
  Piece->Parent = root();
  Piece->Child = Child;
  Piece->IsDstRelAddr = IsDstRelAddr;
  Piece->IsHalfRegAlias = IsHalfRegAlias;
  Piece->IsMustUGPR = IsMustUGPR;
  Piece->UniformState = UniformState;
  Child = Piece;

  Piece->Segments.assign(Cut, Segments.end());
  if (Cut->Begin < Slot) {
    Piece->Segments.front().Begin = Slot;
    Cut->End = Slot;
    ++Cut;
  }
  Segments.erase(Cut, Segments.end());

  // The later uses come first in the list, and they are mostly the larger part.
  if (!AreUsesSorted)
    sortUses();
  GRAUse *Earlier = partition_point(Uses, [Slot](GRAUse U) { return U.slot() >= Slot; });
  SmallVector<GRAUse, 4> Kept(Earlier, Uses.end());
  Uses.erase(Earlier, Uses.end());
  Piece->Uses = std::move(Uses);
  Uses = std::move(Kept);
  return Piece;
}

void GRALiveInterval::addUse(GRASlot Slot, uint32_t Flags) {
  if (!AreUsesSorted) {
    Uses.push_back(GRAUse(Slot, Flags));
    return;
  }
  GRAUse *At = Uses.empty() || Uses.back().slot() > Slot
                   ? Uses.end()
                   : partition_point(Uses, [Slot](GRAUse U) { return U.slot() > Slot; });
  if (At != Uses.end() && At->slot() == Slot)
    At->add(Flags);
  else
    Uses.insert(At, GRAUse(Slot, Flags));
}

void GRALiveInterval::addUses(const GRALiveInterval &Other, uint32_t Keep, uint32_t Flags) {
  for (GRAUse U : Other.sortedUses())
    Uses.push_back(GRAUse(U.slot(), (U.flags() & Keep) | Flags));
  AreUsesSorted = false;
}

void GRALiveInterval::sortUses() const {
  AreUsesSorted = true;
  stable_sort(Uses, [](GRAUse A, GRAUse B) { return A.slot() > B.slot(); });
  GRAUse *Last = Uses.begin();
  for (GRAUse &U : drop_begin(Uses))
    if (U.slot() == Last->slot())
      Last->add(U.flags());
    else
      *++Last = U;
  Uses.truncate(Last - Uses.begin() + 1);
}

const GRAUse *GRALiveInterval::firstUseFrom(GRASlot Slot) const {
  const GRAUse *Earlier =
      partition_point(sortedUses(), [Slot](GRAUse U) { return U.slot() >= Slot; });
  return Earlier == Uses.begin() ? nullptr : Earlier - 1;
}

void GRALiveInterval::dump(raw_ostream &OS, const TargetRegisterInfo &TRI) const {
  OS << printReg(Reg, &TRI) << ':';
  for (GRASegment G : Segments)
    OS << " [" << G.Begin << ", " << G.End << ']';
  OS << " ->";
  if (AssignedPhyReg)
    OS << ' ' << TRI.getName(AssignedPhyReg);
  if (StackFrameIdx != InvalidFrameIndex)
    OS << " fi#" << StackFrameIdx;
  if (!AssignedPhyReg && StackFrameIdx == InvalidFrameIndex)
    OS << " none";

  static constexpr std::pair<GRAUse::Flags, char> Letters[] = {{GRAUse::Def, 'D'},
                                                               {GRAUse::Vector, 'V'},
                                                               {GRAUse::Output, 'O'},
                                                               {GRAUse::Input, 'I'},
                                                               {GRAUse::Coalesced, 'P'}};
  OS << ", Use:";
  for (GRAUse U : uses()) {
    OS << ' ' << U.slot();
    for (auto [Flag, Letter] : Letters)
      if (U.has(Flag))
        OS << Letter;
  }
  OS << ", Priority: " << Priority << ", SpillStatus: " << unsigned(SpillStatus);
  if (IsSpillableKnown)
    OS << ", IsSpillable: " << IsSpillable;
  if (IsUrgent)
    OS << ", IsUrgent";
  if (IsDstRelAddr)
    OS << ", IsDstRelAddr";
  if (IsHalfRegAlias)
    OS << ", IsHalfRegAlias";
  if (IsMustUGPR)
    OS << ", IsMustUGPR";
}

} // namespace zgpu
