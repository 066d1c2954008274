//===- UpwardMotion.h - What can be computed before the hotspot -----------===//
//
//   ... (65 registers)              z = x + y
//   z = x + y                =>     ... (64 registers)
//   store z                         store z
//
// Values wait through the hotspot for an instruction that makes fewer of them. If it needs nothing
// from the hotspot or from memory, it can come before.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_UPWARDMOTION_H
#define ZGPU_BACKEND_SCHEDULING_UPWARDMOTION_H

#include "Backend/Scheduling/EvacuationHotspot.h"
#include "Foundation/UnaliasedBuffers.h"
#include "llvm/ADT/BitVector.h"

namespace zgpu {

class UpwardMotion {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineBasicBlock = llvm::MachineBasicBlock;

  UpwardMotion(const EvacuationHotspot &Hotspot, EvacuationMoves &Moves);
  /// What should move, in clusters that save registers.
  std::vector<EvacuationCluster> clusterize() const;
  /// Moves a cluster above the hotspot. Returns false if there is no place for it; some
  /// instructions may have moved.
  bool raise(const EvacuationCluster &Cluster);

private:
  static constexpr unsigned None = ~0u;
  /// A value that needn't live through the hotspot if all its readers rise.
  struct Value {
    llvm::Register Reg;
    unsigned Def = None; ///< number of the instruction, or None: it comes from above
    llvm::SmallVector<unsigned, 4> Readers;
    bool IsNeeded = false; ///< by an instruction that can't rise
  };
  void collectInstrs();
  void noteAccess(MachineInstr &MI);
  bool canRise(const MachineInstr &MI);
  bool isElsewhere(const MachineInstr &A, const MachineInstr &B) const;
  bool canStoreRise(const MachineInstr &MI);
  void collectValues();
  llvm::BitVector chooseFewestRegisters() const;
  llvm::BitVector chooseImageStores() const;
  MachineInstr *findTraceDef(const EvacuationCluster &Cluster) const;

  const EvacuationHotspot &Hotspot;
  EvacuationMoves &Moves;
  const llvm::SmallVector<BufferPlace, 4> UnaliasedBuffers;
  std::vector<MachineInstr *> Instrs; ///< that can rise, each behind those that it reads
  llvm::DenseMap<const MachineInstr *, unsigned> Numbers;
  std::vector<Value> Values;
  /// An instruction rises only if the other one does.
  std::vector<std::pair<unsigned, unsigned>> Dependences;
  // Between the hotspot's start and the instruction that is looked at.
  llvm::SmallVector<MachineInstr *, 16> Accesses; ///< that stay
  llvm::SmallVector<unsigned, 8> RisingStores;
  bool IsBlocked = false; ///< nothing in memory may pass
};

} // namespace zgpu

#endif
