//===- GRALiveInterval.h - Where a register's value is alive --------------===//
//
// The global allocator's record of one virtual register, or of a piece of it:
// the slots in which its value must be kept, the instructions that touch it, and
// the place that was found for it.
//
// A register that is split becomes a chain of pieces, each beginning where the
// one before it ends or later. Every piece has a place of its own.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_REGISTERS_GRALIVEINTERVAL_H
#define ZGPU_BACKEND_REGISTERS_GRALIVEINTERVAL_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/Register.h"
#include "llvm/Support/Allocator.h"

namespace llvm {
class raw_ostream;
class TargetRegisterInfo;
} // namespace llvm

namespace zgpu {

class GRALiveInterval;
using GRAArena = llvm::SpecificBumpPtrAllocator<GRALiveInterval>;

/// A point in the function's numbering. Instructions have even slots, and the odd slot between two
/// of them is a split slot: the place where an interval can be cut.
using GRASlot = uint32_t;

constexpr GRASlot FirstPiece = ~0u; ///< asks findLiveInterval for the first piece of a register
constexpr int InvalidFrameIndex = -1;

constexpr bool isInstSlot(GRASlot S) { return (S & 1) == 0; }
constexpr bool isSplitSlot(GRASlot S) { return (S & 1) != 0; }
/// S itself, or the instruction slot behind a split slot.
constexpr GRASlot advanceToInstSlot(GRASlot S) { return S + (S & 1); }

/// The slots from Begin up to, not including, End.
struct GRASegment {
  GRASlot Begin, End;
  bool contains(GRASlot S) const { return Begin <= S && S < End; }
};

/// An instruction that touches a register, with what it does to it.
class GRAUse {
public:
  enum Flags : uint32_t {
    Def = 1u << 24,       ///< writes it
    Vector = 1u << 25,    ///< together with other members of its register group
    Input = 1u << 26,     ///< an input of the shader
    Output = 1u << 27,    ///< an output of the shader
    Coalesced = 1u << 28, ///< through another register that shares its place
    Move = 1u << 29,      ///< moves values from register to register
  };
  static constexpr uint32_t MaxSlot = (1u << 24) - 1;

  GRAUse(GRASlot Slot, uint32_t Flags) : Word(Slot | Flags) {}
  GRASlot slot() const { return Word & MaxSlot; }
  bool has(uint32_t Flags) const { return (Word & Flags) != 0; }
  uint32_t flags() const { return Word & ~MaxSlot; }
  void add(uint32_t Flags) { Word |= Flags; }

private:
  uint32_t Word;
};

/// Allocation goes through thousands of them, again and again, so one takes two cache lines, and
/// what is asked most often is in the first. So is all that its end has to look at.
class alignas(64) GRALiveInterval {
public:
  enum SpillState : uint8_t {
    InRegister = 0,
    RegisterOrStack = 1, ///< try a register; without one it goes to the stack
    OnStack = 3,
  };
  enum Preamble : uint8_t { NotInPreamble = 0, InPreamble = 1, InEarlyPreamble = 2 };

  explicit GRALiveInterval(llvm::Register Reg) : Reg(Reg) {}

  llvm::SmallVector<GRASegment, 2> Segments; ///< sorted; no two overlap or touch
  llvm::Register Reg;                        ///< virtual, or physical when the interval is fixed
  unsigned Priority = 0;                     ///< the largest is served first
  llvm::MCPhysReg AssignedPhyReg = 0;
  llvm::MCPhysReg AssignedSubReg = 0; ///< the half of AssignedPhyReg that holds the value, 0 = all
  llvm::MCPhysReg PreferredStart = 0; ///< physical register that a copy suggests, 0 = none
  uint8_t MinOrderPos = 0;            ///< component of the register at which it may begin
  uint8_t SpillStatus = InRegister;
  int StackFrameIdx = InvalidFrameIndex;

  bool IsAssigned = false; ///< has its place, from its group or from another register
  bool NeverSpill = false; ///< fixed to its register
  bool IsUniform = false;  ///< when it was made; later the register can move to another class
  bool IsAliveBetweenBlocks = false; ///< of the first piece; so is the result of a PHI

private:
  /// From the last slot to the first: liveness is found backwards, and so adding is cheap.
  mutable llvm::SmallVector<GRAUse, 4> Uses;

public:
  GRALiveInterval *Child = nullptr;     ///< next piece
  GRALiveInterval *Parent = nullptr;    ///< first piece of the register; null on the first piece
  GRALiveInterval *LastFound = nullptr; ///< of the first piece: where the last look-up ended
  int RootFrameIdx = InvalidFrameIndex; ///< of the first piece: the slot that all pieces share

  bool IsReadInOtherBlock = false; ///< of a physical register: not only in the block that writes it
  bool IsComputed = false;         ///< by an instruction that runs, not by a PHI
  bool IsDeferred = false;         ///< was put back once with half its priority
  bool IsUrgent = false;           ///< no register was found for it once
  bool IsDstRelAddr = false;       ///< written through relative addressing
  bool IsSpillable = false;
  bool IsSpillableKnown = false;
  bool IsLowRange = false; ///< defined by an initial instruction, which reaches few registers
  bool IsMustUGPR = false;
  bool IsHalfRegAlias = false; ///< one of its halves is a register of its own
  uint8_t UniformState = NotInPreamble;

  bool isChild() const { return Parent != nullptr; }
  const GRALiveInterval *root() const { return Parent ? Parent : this; }
  GRALiveInterval *root() { return Parent ? Parent : this; }

  GRASlot beginSlotIdx() const { return Segments.front().Begin; }
  GRASlot endSlotIdx() const { return Segments.back().End; }
  /// Is the value alive in slot S?
  bool covers(GRASlot S) const;

  /// The physical register that the interval occupies, 0 when it has none.
  unsigned location() const { return AssignedSubReg ? AssignedSubReg : AssignedPhyReg; }

  /// Adds [Begin, End) and returns the segment that now contains it.
  GRASegment &addRange(GRASlot Begin, GRASlot End);
  /// Cuts [From, To) out.
  void removeRange(GRASlot From, GRASlot To);

  /// Do this interval and Other share a slot? Hint is a segment of Other before which none can.
  bool overlapsFrom(const GRALiveInterval &Other, const GRASegment *Hint) const;
  bool overlaps(const GRALiveInterval &Other) const {
    return !Other.Segments.empty() && overlapsFrom(Other, Other.Segments.begin());
  }

  /// Cuts the interval at Slot. Returns the new piece from Slot on, this interval when it begins
  /// there or later, and null when it ends there or earlier.
  GRALiveInterval *splitAt(GRASlot Slot, GRAArena &Arena);

  /// Notes that the instruction at Slot touches the register. Flags of one slot add up.
  void addUse(GRASlot Slot, uint32_t Flags);
  /// Notes all uses of Other, with Flags added and only those flags of Other that Keep names.
  void addUses(const GRALiveInterval &Other, uint32_t Keep, uint32_t Flags);
  const GRAUse *firstUse() const { return Uses.empty() ? nullptr : &sortedUses().back(); }
  /// The first use at Slot or behind it, or null.
  const GRAUse *firstUseFrom(GRASlot Slot) const;
  /// All uses in the order of their slots.
  auto uses() const { return llvm::reverse(sortedUses()); }

  void dump(llvm::raw_ostream &OS, const llvm::TargetRegisterInfo &TRI) const;

private:
  llvm::ArrayRef<GRAUse> sortedUses() const {
    if (!AreUsesSorted)
      sortUses();
    return Uses;
  }
  void sortUses() const;

  /// Intervals can be merged thousands of times, so the list is only put in order when it is read.
  mutable bool AreUsesSorted = true;
};
static_assert(sizeof(GRALiveInterval) == 128);

} // namespace zgpu

#endif
