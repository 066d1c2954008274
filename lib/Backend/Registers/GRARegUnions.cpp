//===- GRARegUnions.cpp - Which intervals sit in which register -----------===//

#include "Backend/Registers/GRARegUnions.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Foundation/MadeOnce.h"

using namespace llvm;

namespace zgpu {

/// Calls Do with each word that G touches and the bits of G in it, until Do returns true.
template <typename Action> static bool anyWordOf(GRASegment G, Action Do) {
  constexpr unsigned Bits = 64;
  if (G.Begin >= G.End)
    return false;
  size_t First = G.Begin / Bits, Last = (G.End - 1) / Bits;
  uint64_t Head = ~0ull << G.Begin % Bits, Tail = ~0ull >> (Bits - 1 - (G.End - 1) % Bits);
  if (First == Last)
    return Do(First, Head & Tail);
  if (Do(First, Head))
    return true;
  for (size_t W = First + 1; W < Last; ++W)
    if (Do(W, ~0ull))
      return true;
  return Do(Last, Tail);
}

void GRASlotSet::insert(GRASegment G) {
  if (size_t Needed = (G.End + 63) / 64; Words.size() < Needed)
    Words.resize(Needed);
  anyWordOf(G, [this](size_t W, uint64_t Mask) {
    Words[W] |= Mask;
    return false;
  });
}

void GRASlotSet::erase(GRASegment G) {
  anyWordOf(G, [this](size_t W, uint64_t Mask) {
    Words[W] &= ~Mask;
    return false;
  });
}

bool GRASlotSet::intersects(GRASegment G) const {
  return anyWordOf({G.Begin, std::min<GRASlot>(G.End, Words.size() * 64)},
                   [this](size_t W, uint64_t Mask) { return (Words[W] & Mask) != 0; });
}

GRAIntervalUnion::SlotMap &GRAIntervalUnion::getMap() const {
  if (!Map)
    Map = std::make_unique<SlotMap>(*Alloc);
  for (GRALiveInterval *LI : New) {
    auto I = Map->begin();
    for (GRASegment G : LI->Segments) {
      if (I.valid())
        I.advanceTo(G.Begin);
      else
        I.find(G.Begin);
      I.insert(G.Begin, G.End, LI);
    }
  }
  New.clear();
  return *Map;
}

void GRAIntervalUnion::unify(GRALiveInterval &LI) {
  New.push_back(&LI);
  for (GRASegment G : LI.Segments)
    Taken.insert(G);
}

void GRAIntervalUnion::extract(GRALiveInterval &LI) {
  SlotMap &Slots = getMap();
  for (GRASegment G : LI.Segments) {
    auto I = Slots.find(G.Begin);
    assert(I.valid() && I.value() == &LI && "Inconsistent LiveInterval");
    I.erase();
    Taken.erase(G);
  }
}

bool GRAIntervalUnion::visitInterferences(const GRALiveInterval &LI, GRAVisitor Visit) const {
  if (LI.Segments.empty() || !isInterfering(LI))
    return true;
  const SlotMap &Slots = getMap();
  const GRASegment *G = LI.Segments.begin(), *End = LI.Segments.end();
  for (auto I = Slots.find(G->Begin); I.valid();) {
    if (G->End <= I.start()) {
      G = partition_point(make_range(G + 1, End),
                          [&I](const GRASegment &S) { return S.End <= I.start(); });
      if (G == End)
        break;
    }
    if (I.stop() <= G->Begin) {
      I.advanceTo(G->Begin);
      continue;
    }
    assert((G->Begin < I.stop() && I.start() < G->End) && "Expected non-overlap");
    if (!Visit(*I.value()))
      return false;
    ++I;
  }
  return true;
}

GRALiveInterval *GRAIntervalUnion::getIntervalAt(GRASlot Slot) const {
  if (isEmpty())
    return nullptr;
  const auto I = getMap().find(Slot);
  return I.valid() && I.value()->beginSlotIdx() <= Slot ? I.value() : nullptr;
}

void GRAIntervalUnion::collectAll(GRAInterferences &Collector) const {
  if (isEmpty())
    return;
  for (auto I = getMap().begin(); I.valid(); ++I)
    if (Collector.Seen.insert(I.value()).second)
      Collector.List.push_back(I.value());
}

using OverlapLists = std::vector<SmallVector<GRAPhysReg, 2>>;

static std::array<OverlapLists, NumRCs> makeOverlaps(const ZGPURegisterInfo &ZRI) {
  std::array<OverlapLists, NumRCs> Overlaps;
  for (unsigned ID = 0; ID < NumRCs; ++ID) {
    const TargetRegisterClass *RC = getAllocClass(ID);
    Overlaps[ID].resize(RC->getNumRegs());
    for (unsigned Index = 0; Index < RC->getNumRegs(); ++Index)
      for (MCRegAliasIterator A(RC->getRegister(Index), &ZRI, /*IncludeSelf=*/false); A.isValid();
           ++A) {
        auto [OtherID, OtherIndex] = decomposePhysReg(*A, ZRI);
        Overlaps[ID][Index].push_back({OtherID, OtherIndex});
      }
  }
  return Overlaps;
}

GRARegUnions::GRARegUnions(const ZGPURegisterInfo &ZRI) : ZRI(ZRI) {
  Overlaps = madeOnce([&] { return makeOverlaps(ZRI); }).data();
  Alloc.emplace();
  for (unsigned ID = 0; ID < NumRCs; ++ID) {
    const TargetRegisterClass *RC = getAllocClass(ID);
    Reserved[ID].resize(RC->getNumRegs());
    Unions[ID].reserve(RC->getNumRegs());
    for (unsigned Index = 0; Index < RC->getNumRegs(); ++Index)
      Unions[ID].emplace_back(*Alloc);
  }
}

void GRARegUnions::clear() {
  for (GRAPhysReg R : Used)
    get(R).clear();
  Used.clear();
  Alloc.emplace(); // in the same place, so the unions find it
  for (BitVector &Registers : Reserved)
    Registers.reset();
}

void GRARegUnions::reserve(GRAPhysReg R) {
  Reserved[R.RCID].set(R.Index);
  for (GRAPhysReg O : overlaps(R))
    Reserved[O.RCID].set(O.Index);
}

void GRARegUnions::assign(GRALiveInterval &LI) {
  const GRAPhysReg R = decompose(LI.location());
  if (get(R).isEmpty())
    Used.push_back(R);
  get(R).unify(LI);
}

void GRARegUnions::remove(GRALiveInterval &LI) { get(decompose(LI.location())).extract(LI); }

bool GRARegUnions::isInterfering(const GRALiveInterval *LI, GRAPhysReg R) const {
  auto IsTaken = [&](GRAPhysReg P) { return isReserved(P) || (LI && get(P).isInterfering(*LI)); };
  return IsTaken(R) || any_of(overlaps(R), IsTaken);
}

void GRARegUnions::collectInterferences(const GRALiveInterval &LI, GRAPhysReg R,
                                        GRAInterferences &Collector) const {
  visitInterferences(LI, R, [&](GRALiveInterval &Other) {
    if (Collector.Seen.insert(&Other).second)
      Collector.List.push_back(&Other);
    return true;
  });
}

void GRARegUnions::visitInterferences(const GRALiveInterval &LI, GRAPhysReg R,
                                      GRAVisitor Visit) const {
  SmallPtrSet<const GRALiveInterval *, 8> Seen;
  auto VisitOnce = [&](GRALiveInterval &Other) {
    return !Seen.insert(&Other).second || Visit(Other);
  };
  if (get(R).visitInterferences(LI, VisitOnce))
    for (GRAPhysReg O : overlaps(R))
      if (!get(O).visitInterferences(LI, VisitOnce))
        return;
}

} // namespace zgpu
