//===- GRARegUnions.h - Which intervals sit in which register -------------===//
//
// For each physical register the slots in which it is taken and by whom, and the
// registers that nobody may have.
//
// A full register and its two halves are three registers here. Whoever asks
// whether a register is free is also told about those that share storage with
// it.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_REGISTERS_GRAREGUNIONS_H
#define ZGPU_BACKEND_REGISTERS_GRAREGUNIONS_H

#include "Backend/Registers/GRALiveInterval.h"
#include "Backend/Target/Description/AllocationClasses.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/IntervalMap.h"
#include "llvm/ADT/STLFunctionalExtras.h"
#include "llvm/ADT/SmallPtrSet.h"
#include <memory>
#include <optional>
#include <vector>

namespace zgpu {

/// A physical register as allocation class and index in the class.
struct GRAPhysReg {
  unsigned RCID, Index;
};

/// Intervals that were found in the way, each once and in the order in which they were found.
struct GRAInterferences {
  llvm::SmallPtrSet<GRALiveInterval *, 8> Seen;
  llvm::SmallVector<GRALiveInterval *, 8> List;
};

/// Sees an interval that is in the way. Returns whether it wants to see the next one.
using GRAVisitor = llvm::function_ref<bool(GRALiveInterval &)>;

/// A set of slots, one bit each. Asking whether any of a few slots is in it costs next to nothing.
class GRASlotSet {
public:
  void insert(GRASegment G);
  void erase(GRASegment G);
  bool intersects(GRASegment G) const;
  bool contains(GRASlot S) const {
    return S / 64 < Words.size() && (Words[S / 64] >> S % 64 & 1) != 0;
  }
  void clear() { Words = {}; }

private:
  std::vector<uint64_t> Words;
};

/// The intervals that sit in one physical register. No two of them overlap.
class GRAIntervalUnion {
  using SlotMap =
      llvm::IntervalMap<GRASlot, GRALiveInterval *, 12, llvm::IntervalMapHalfOpenInfo<GRASlot>>;

public:
  using Allocator = SlotMap::Allocator;

  explicit GRAIntervalUnion(Allocator &Alloc) : Alloc(&Alloc) {}

  void unify(GRALiveInterval &LI);
  void extract(GRALiveInterval &LI);
  void clear() {
    Map.reset();
    New.clear();
    Taken.clear();
  }
  bool isEmpty() const { return !Map && New.empty(); }

  /// Does an interval here overlap LI?
  bool isInterfering(const GRALiveInterval &LI) const {
    return llvm::any_of(LI.Segments, [this](GRASegment G) { return Taken.intersects(G); });
  }
  /// Shows Visit the intervals that overlap LI, in their order, some several times. Returns whether
  /// it has seen them all.
  bool visitInterferences(const GRALiveInterval &LI, GRAVisitor Visit) const;

  /// The interval that ends first behind Slot, when it has begun by then; else null.
  GRALiveInterval *getIntervalAt(GRASlot Slot) const;

  /// Is the register taken in Slot?
  bool isLiveAt(GRASlot Slot) const { return Taken.contains(Slot); }

  /// Adds all intervals to Collector.
  void collectAll(GRAInterferences &Collector) const;

private:
  /// Which interval has which slots.
  SlotMap &getMap() const;

  /// Only where room has to be made does somebody ask who is in the register. Until then its
  /// intervals wait in New.
  mutable std::unique_ptr<SlotMap> Map;
  mutable llvm::SmallVector<GRALiveInterval *, 0> New;
  GRASlotSet Taken; ///< the slots of all intervals
  Allocator *Alloc;
};

class GRARegUnions {
public:
  explicit GRARegUnions(const ZGPURegisterInfo &ZRI);

  /// Empties all unions and reserves nothing.
  void clear();

  /// Takes the register and those that share storage with it out of allocation.
  void reserve(GRAPhysReg R);
  bool isReserved(GRAPhysReg R) const { return Reserved[R.RCID].test(R.Index); }
  const llvm::BitVector &reserved(unsigned RCID) const { return Reserved[RCID]; }

  /// Enters LI under its register.
  void assign(GRALiveInterval &LI);
  /// Takes LI out of its register's union.
  void remove(GRALiveInterval &LI);

  /// Can't LI have this register? A reserved one is in the way of every interval, also of none.
  bool isInterfering(const GRALiveInterval *LI, GRAPhysReg R) const;

  /// Adds the intervals that overlap LI in R and in the registers that share storage with it.
  void collectInterferences(const GRALiveInterval &LI, GRAPhysReg R,
                            GRAInterferences &Collector) const;
  /// Shows each of them to Visit as soon as it is found: a long interval can have thousands.
  void visitInterferences(const GRALiveInterval &LI, GRAPhysReg R, GRAVisitor Visit) const;

  GRAIntervalUnion &get(GRAPhysReg R) { return Unions[R.RCID][R.Index]; }
  const GRAIntervalUnion &get(GRAPhysReg R) const { return Unions[R.RCID][R.Index]; }

  /// The first register from R on that isn't taken in Slot, or the one with the index End.
  unsigned findFree(GRAPhysReg R, unsigned End, GRASlot Slot) const {
    while (R.Index < End && get(R).isLiveAt(Slot))
      ++R.Index;
    return R.Index;
  }

  /// The registers that share storage with R, without R.
  llvm::ArrayRef<GRAPhysReg> overlaps(GRAPhysReg R) const { return Overlaps[R.RCID][R.Index]; }

  GRAPhysReg decompose(unsigned PhysReg) const {
    assert(llvm::Register::isPhysicalRegister(PhysReg) && "Invalid physical register");
    auto [ID, Index] = decomposePhysReg(PhysReg, ZRI);
    return {ID, Index};
  }

  bool IsMode2 = false; ///< half registers lie in the full ones

private:
  const ZGPURegisterInfo &ZRI;
  std::optional<GRAIntervalUnion::Allocator> Alloc;
  std::vector<GRAIntervalUnion> Unions[NumRCs];
  llvm::SmallVector<GRAPhysReg, 0> Used; ///< registers whose unions aren't empty
  llvm::BitVector Reserved[NumRCs];
  const std::vector<llvm::SmallVector<GRAPhysReg, 2>> *Overlaps; ///< one for each class
};

} // namespace zgpu

#endif
