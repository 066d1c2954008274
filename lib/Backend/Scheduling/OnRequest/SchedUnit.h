//===- SchedUnit.h - A node of the scheduler's graph ----------------------===//
//
// A unit is an instruction, or several that stay together. Units are numbered from the end of their
// region upwards, so a larger NodeNum stands earlier in the program. Edges are LLVM's; the unit at
// the other end of one is getUnit(Edge).
//
// LLVM's flags isCloned and isCommutable mark what the grouping of long-latency instructions has
// done: a unit that carries the instructions of others, and one whose instruction was taken over.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_SCHEDUNIT_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_SCHEDUNIT_H

#include "llvm/CodeGen/MachineInstr.h"
#include "llvm/CodeGen/ScheduleDAG.h"

namespace zgpu {

/// Without a value: texture ids, registers and levels of units that have none.
constexpr int Unknown = -1;

struct SchedUnit : llvm::SUnit {
  SchedUnit() { NodeQueueId = ~0u; } ///< the region's entry or exit
  SchedUnit(llvm::MachineInstr *MI, unsigned Number) : SUnit(MI, Number), FirstUserNum(Number) {
    NodeQueueId = ~0u;
  }

  // What the instruction is.
  bool IsTexture = false; ///< also ITEX and ITEXMUL
  bool IsLoadStore = false;
  bool IsStore = false;
  bool IsGlobalLoad = false; ///< reads memory outside the chip's local memory
  bool IsEFU = false;
  bool IsMove = false;
  bool IsMovOrALU = false;
  bool IsInterpolation = false;
  bool IsSubgroupArith = false;
  bool IsTreeTraversal = false;
  bool WritesPredicate = false;
  bool WritesA0 = false;
  bool ReadsA0 = false;

  // What others wait for. (sy) is the wait for textures and memory, (ss) that for the
  // transcendental unit and local memory.
  bool SyProducer = false, SyConsumer = false;
  bool SsProducer = false, SsConsumer = false;
  bool TexConsumer = false;       ///< reads the result of a texture
  bool AfterGlobalMemory = false; ///< reads the result of a scheduled access to memory
  bool HasRegInput = false;
  bool BeforeKill = false;        ///< a KILLFIBER, or something that one depends on
  bool A0ReadersReleased = false; ///< the other readers of the same a0 are ready, too

  // Groups of long-latency units; NodeQueueId is the group's number.
  bool GroupRoot = false, GroupMember = false;

  unsigned FirstUserNum = 0; ///< the first reader in program order; the unit itself without one
  uint16_t RegWeight = 1;
  uint16_t NumDefRegs = 0;
  uint16_t SlotCount = 1; ///< places that it takes in the queue of long-latency units
  int TexId = Unknown;
  int A1Value = Unknown;
  int OffsetBaseReg = Unknown, ImmOffset = Unknown; ///< of an ISAMO
  int TexChainLevel = Unknown; ///< textures on the way from here to the region's end
  int ProgramOrder = Unknown;
  int ProjectedLive = Unknown; ///< live registers once it is scheduled, if computed
  unsigned KilledRegs = 0;
  int FullGain = 0, HalfGain = 0; ///< from below: registers that it would free, while it is ready
  unsigned ClusterLeader = 0; ///< the number of the group unit whose results it reads, 0 for none
  uint64_t Color = 0;
  int ColorLevel = Unknown;

  /// Further instructions: the members of a COMBINEVEC, of a group, and the EXTENDREGUSE that keep
  /// registers alive up to this unit.
  llvm::SmallVector<llvm::MachineInstr *, 2> GroupedInstrs;

  /// A texture, or a load from memory where those count as textures.
  bool isLongSync(bool LoadsCount) const { return IsTexture || (LoadsCount && IsGlobalLoad); }
};

/// The unit at the other end of an edge.
inline SchedUnit &getUnit(const llvm::SDep &Edge) {
  return static_cast<SchedUnit &>(*Edge.getSUnit());
}

} // namespace zgpu

#endif
