//===- GRARegUnions.cpp - Which intervals sit in which register -----------===//

#include "Backend/Registers/GRARegUnions.h"
#include "Backend/Description/ZGPURegisterInfo.h"

using namespace llvm;

namespace zgpu {

void GRAIntervalUnion::unify(GRALiveInterval &LI) {
  auto I = Map.begin();
  for (GRASegment G : LI.Segments) {
    if (I.valid())
      I.advanceTo(G.Begin);
    else
      I.find(G.Begin);
    I.insert(G.Begin, G.End, &LI);
  }
}

void GRAIntervalUnion::extract(GRALiveInterval &LI) {
  for (GRASegment G : LI.Segments) {
    auto I = Map.find(G.Begin);
    assert(I.valid() && I.value() == &LI && "Inconsistent LiveInterval");
    I.erase();
  }
}

unsigned GRAIntervalUnion::collectInterferences(const GRALiveInterval &LI,
                                                GRAInterferences *Collector) const {
  if (LI.Segments.empty() || Map.empty())
    return 0;
  unsigned Found = 0;
  const GRASegment *G = LI.Segments.begin(), *End = LI.Segments.end();
  for (auto I = Map.find(G->Begin); I.valid();) {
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
    if (!Collector)
      return 1;
    if (Collector->Seen.insert(I.value()).second) {
      Collector->List.push_back(I.value());
      ++Found;
    }
    ++I;
  }
  return Found;
}

GRALiveInterval *GRAIntervalUnion::getIntervalAt(GRASlot Slot) const {
  auto I = Map.find(Slot);
  return I.valid() && I.value()->beginSlotIdx() <= Slot ? I.value() : nullptr;
}

void GRAIntervalUnion::collectAll(GRAInterferences &Collector) const {
  for (auto I = Map.begin(); I.valid(); ++I)
    if (Collector.Seen.insert(I.value()).second)
      Collector.List.push_back(I.value());
}

GRARegUnions::GRARegUnions(const ZGPURegisterInfo &ZRI) : ZRI(ZRI) {
  for (unsigned ID = 0; ID < NumRCs; ++ID) {
    const TargetRegisterClass *RC = getAllocClass(ID);
    Reserved[ID].resize(RC->getNumRegs());
    Overlaps[ID].resize(RC->getNumRegs());
    for (unsigned Index = 0; Index < RC->getNumRegs(); ++Index) {
      Unions[ID].emplace_back(Alloc);
      for (MCRegAliasIterator A(RC->getRegister(Index), &ZRI, /*IncludeSelf=*/false); A.isValid();
           ++A)
        Overlaps[ID][Index].push_back(decompose(*A));
    }
  }
}

void GRARegUnions::clear() {
  for (unsigned ID = 0; ID < NumRCs; ++ID) {
    for (GRAIntervalUnion &U : Unions[ID])
      if (!U.empty())
        U.clear();
    Reserved[ID].reset();
  }
}

void GRARegUnions::reserve(GRAPhysReg R) {
  Reserved[R.RCID].set(R.Index);
  for (GRAPhysReg O : overlaps(R))
    Reserved[O.RCID].set(O.Index);
}

void GRARegUnions::assign(GRALiveInterval &LI) { get(decompose(LI.location())).unify(LI); }

void GRARegUnions::remove(GRALiveInterval &LI) { get(decompose(LI.location())).extract(LI); }

bool GRARegUnions::isInterfering(const GRALiveInterval *LI, GRAPhysReg R) const {
  auto IsTaken = [&](GRAPhysReg P) {
    return isReserved(P) || (LI && get(P).collectInterferences(*LI, nullptr));
  };
  return IsTaken(R) || any_of(overlaps(R), IsTaken);
}

void GRARegUnions::collectInterferences(const GRALiveInterval &LI, GRAPhysReg R,
                                        GRAInterferences &Collector) const {
  get(R).collectInterferences(LI, &Collector);
  for (GRAPhysReg O : overlaps(R))
    get(O).collectInterferences(LI, &Collector);
}

} // namespace zgpu
