//===- ZGPUVectorize.h - What may become one instruction ------------------===//
//
// The ALUs can run an instruction up to four times, each time with the next registers:
//
//   FADDrr r0, r4, r8                (rpt2)FADDrr r0, (r)r4, r8
//   FADDrr r1, r5, r8        =>
//   FADDrr r2, r6, r8
//
// Whoever makes such an instruction asks here whether the next one may join it, and whether the
// chip takes the repeat.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_ZGPUVECTORIZE_H
#define ZGPU_BACKEND_MACHINE_ZGPUVECTORIZE_H

#include "Backend/Target/Description/ZGPUInstrInfo.h"

namespace zgpu {

/// What some chips mind in a repeat depends on the code before it. This follows the code, block by
/// block.
class RepeatHazards {
public:
  explicit RepeatHazards(const llvm::MachineFunction &MF);

  void enterBlock() { AddressMoved = true; }
  void pass(const llvm::MachineInstr &MI);

  bool HalvesAtRisk;        ///< the chip repeats some halves wrongly
  bool ConstantsAtRisk;     ///< and constants that are read through a0
  bool AddressMoved = true; ///< a0 may differ between fibers
  bool FiberKilled = false;
};

class ZGPUVectorize {
public:
  using MachineInstr = llvm::MachineInstr;

  /// Lanes of a vector, and runs of a repeat.
  static constexpr unsigned VECTOR_LIMIT = 4;
  /// Says of each source whether it advances. The second lane decides that.
  using Increments = unsigned[3];

  // On virtual or hardware registers.

  /// Has MI one result in a general register, plain sources behind it, and no repeat yet?
  static bool isRepeatable(const MachineInstr &MI);
  /// Can Next be the lane at Distance of a repeat that begins with Head, which is repeatable? It
  /// need not have IgnoredMods. A repeat reads before it writes, so a lane that reads the result of
  /// an earlier one can't join, unless it WantsOldValues, as the lanes of a vector do.
  static bool canVectorizeALU(const MachineInstr &Head, const MachineInstr &Next, unsigned Distance,
                              Increments &Advances, uint64_t IgnoredMods = 0,
                              bool WantsOldValues = false);

  /// Can Next, a load, read the component at Distance from that of Head?
  static bool canVectorizeLoad(const MachineInstr &Head, const MachineInstr &Next,
                               unsigned Distance);
  /// Reads what Loads do at once, right before Place, and erases them.
  static void makeVectorLoad(llvm::ArrayRef<MachineInstr *> Loads, MachineInstr &Place);

  // On hardware registers.

  /// Lets Head do what Others do as well, which are erased. The registers that it doesn't name
  /// become implicit operands.
  static void makeRepeat(MachineInstr &Head, llvm::ArrayRef<MachineInstr *> Others,
                         const Increments &Advances);

  /// Do two runs of MI with halves share a cycle?
  static bool isFasterRepeated(const MachineInstr &MI);
  /// Does the latency handler know when each run of such a repeat ends? Not where halves are made
  /// of full values.
  static bool hasKnownPace(const MachineInstr &MI);
  /// Makes repeats of all instructions that follow one another and are wanted. Returns whether
  /// there were any.
  static bool mergeNeighbours(llvm::MachineFunction &MF,
                              llvm::function_ref<bool(const MachineInstr &)> IsWanted,
                              uint64_t IgnoredMods = 0);

  /// Must MI run once only on this chip, at this place?
  static bool isRepeatRestricted(const MachineInstr &MI, const RepeatHazards &Hazards);

private:
  static bool hasRepeatHazard(const MachineInstr &MI, const RepeatHazards &Hazards);
};

} // namespace zgpu

#endif
