//===- ZGPURegAlloc.h - The greedy register allocator ---------------------===//
//
// Takes code that has left SSA form, one value after the other from a queue:
//
//   a register is free                     assign it
//   cheaper values are in the way          evict them, they wait in the queue again
//   neither, the first time                wait until the others have been tried
//   neither, the second time               split the value, or spill it
//
// LLVM tells where values are alive (LiveIntervals), who sits where (LiveRegMatrix),
// writes spill code (Spiller) and puts the registers into the code (VirtRegRewriter).
// ZGPURegAllocFrame.cpp has the small passes that run before and after.
//
//   the driver, the register budget and the queue     ZGPURegAlloc.cpp
//   free registers, eviction, spilling                ZGPURegAllocAssign.cpp
//   values in several places                          ZGPURegAllocSplit.cpp
//   values in several places of one block             ZGPURegAllocLocalSplit.cpp
//   values that leave their register in some blocks   ZGPURegAllocRegionSplit.cpp
//   values that share a register with another         ZGPURegAllocAliases.cpp
//   groups of consecutive registers                   ZGPURegAllocGroups.cpp
//   registers that slow instructions still read       ZGPURegAllocHazards.cpp
//   spilled halves in free full registers             ZGPURegAllocHalves.cpp
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_REGISTERS_ZGPUREGALLOC_H
#define ZGPU_BACKEND_REGISTERS_ZGPUREGALLOC_H

#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/CalcSpillWeights.h"
#include "llvm/CodeGen/LiveIntervals.h"
#include "llvm/CodeGen/LiveRangeEdit.h"
#include "llvm/CodeGen/LiveRegMatrix.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/RegisterClassInfo.h"
#include "llvm/CodeGen/Spiller.h"
#include "llvm/Support/Timer.h"
#include <map>
#include <queue>
#include <set>

namespace llvm {
class VirtRegMap;
} // namespace llvm

namespace zgpu {

struct CompileOptions;

/// Values that need consecutive registers, or are better there.
struct VectorIntvInfo {
  enum GroupState { Must, May, Droppable, Dropped };

  llvm::SmallVector<llvm::Register, 4> Members; ///< by position, 0 where nothing is alive
  unsigned Type = ZGPURI::RegMustVec;
  unsigned StartComponent = 0; ///< registers at the start of the class that it must skip
  unsigned Alignment = 0;      ///< of the first register's number, as a power of two
  GroupState State = Must;
};

/// Stretches of code in which a register shouldn't get a new value, by their ends. All that contain
/// one instruction end at the same place.
using HazardSegments = std::multimap<llvm::SlotIndex, llvm::SlotIndex>;

/// Shows up with -time-passes.
struct RegAllocTimer : llvm::NamedRegionTimer {
  RegAllocTimer(llvm::StringRef Name, llvm::StringRef Title)
      : NamedRegionTimer(Name, Title, "regalloc", "Register Allocation",
                         llvm::TimePassesIsEnabled) {}
};

class ZGPURegAlloc : public llvm::MachineFunctionPass, private llvm::LiveRangeEdit::Delegate {
public:
  static char ID;
  ZGPURegAlloc() : MachineFunctionPass(ID) {}

  llvm::StringRef getPassName() const override { return "Greedy Register Allocator"; }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override;
  llvm::MachineFunctionProperties getRequiredProperties() const override {
    return llvm::MachineFunctionProperties().set(llvm::MachineFunctionProperties::Property::NoPHIs);
  }
  bool runOnMachineFunction(llvm::MachineFunction &MF) override;
  void releaseMemory() override;

private:
  using RegClass = llvm::TargetRegisterClass;

  /// How far a value has come. It never goes back.
  enum LiveRangeStage { RS_New, RS_Assign, RS_Split, RS_Split2, RS_Spill, RS_Done };

  struct IntervalInfo {
    LiveRangeStage Stage = RS_New;
    unsigned Cascade = 0;   ///< only values with a smaller number can be evicted
    unsigned LoopDepth = 0; ///< loops of this depth already have parts of their own
    unsigned NumEvictions = 0;
    bool InQueue = false;
    VectorIntvInfo *VecInfo = nullptr;
    llvm::MCRegister PreferredPhys;
  };

  /// What an eviction costs; broken hints count first.
  struct EvictionCost {
    unsigned BrokenHints = 0;
    float MaxWeight = 0;
    bool operator<(const EvictionCost &O) const {
      return std::tie(BrokenHints, MaxWeight) < std::tie(O.BrokenHints, O.MaxWeight);
    }
    static EvictionCost max() { return {~0u, 0}; }
  };

  //===--- Driver, budget and queue ---------------------------------------===//

  void initializeFunction();
  void collectSpecialValues();
  void keepInputsApart();
  void reserveRegisters();
  void leaveRoomForOperands();
  void reserveSpecialRegs(const RegClass *RC, unsigned Count, unsigned Limit);
  void reserve(llvm::MCRegister Reg);
  void allocatePhysRegs();
  void allocateOne(llvm::Register Reg);
  void keepInsertedValue(llvm::Register Reg);
  void removeUnreadReloads();
  /// Checks the function when -verify-regalloc asks for it.
  void verify(const char *Banner);
  /// Puts group members back that have lost a part of their range while code was edited.
  void restoreShrunkMembers();

  void enqueue(llvm::Register Reg);
  unsigned getPriority(llvm::Register Reg);
  llvm::Register dequeue();

  bool exceedsRegisterBudget(const RegClass *RC, llvm::MCRegister Reg) const;
  void assign(llvm::Register Reg, llvm::MCRegister PhysReg);
  /// Takes a value out of its register, with everything that depends on it.
  void unassign(llvm::Register Reg);
  void unassignAlone(llvm::Register Reg);
  void notePlaced(const RegClass *RC, llvm::MCRegister PhysReg);
  void noteReleased(const RegClass *RC, llvm::MCRegister PhysReg);

  IntervalInfo &info(llvm::Register Reg) {
    Infos.grow(Reg);
    return Infos[Reg];
  }
  llvm::LiveInterval &interval(llvm::Register Reg) { return LIS->getInterval(Reg); }
  const RegClass *classOf(llvm::Register Reg) const { return MRI->getRegClass(Reg); }
  unsigned hintType(llvm::Register Reg) const {
    return ZGPURI::getRegAllocationHint(*MF, Reg).first;
  }
  static bool isFullClass(const RegClass *RC);
  static bool isHalfClass(const RegClass *RC);

  [[noreturn]] void failOutOfRegisters();

  // LiveRangeEdit::Delegate
  void LRE_WillEraseInstruction(llvm::MachineInstr *MI) override;
  bool LRE_CanEraseVirtReg(llvm::Register Reg) override;
  void LRE_WillShrinkVirtReg(llvm::Register Reg) override;
  void LRE_DidCloneVirtReg(llvm::Register New, llvm::Register Old) override;

  //===--- Free registers, eviction and spilling --------------------------===//

  /// The register that the value would like best, 0 when there is none.
  llvm::MCRegister getHint(llvm::Register Reg) const;
  /// The hint, then the class's registers from Start on.
  llvm::SmallVector<llvm::MCPhysReg, 64> getOrder(llvm::Register Reg, unsigned Start = 0) const;
  llvm::MCRegister selectOrSplit(llvm::Register Reg, llvm::SmallVectorImpl<llvm::Register> &New);
  llvm::MCRegister tryAssign(llvm::Register Reg, llvm::ArrayRef<llvm::MCPhysReg> Order);
  llvm::MCRegister tryEvict(llvm::Register Reg, llvm::ArrayRef<llvm::MCPhysReg> Order);
  bool canEvictInterference(llvm::Register Reg, llvm::MCRegister PhysReg, bool IsHint,
                            EvictionCost &Limit);
  /// The same for Reg and all that share its register.
  bool canEvictForTree(llvm::Register Reg, llvm::MCRegister PhysReg, bool IsHint,
                       EvictionCost &Limit);
  void evictInterference(llvm::Register Reg, llvm::MCRegister PhysReg);
  void spill(llvm::Register Reg, llvm::SmallVectorImpl<llvm::Register> &New);
  void moveOutOfInterface(llvm::ArrayRef<llvm::Register> Parts);
  bool collectInterferingVRegs(llvm::Register Reg, llvm::MCRegister PhysReg, unsigned Limit,
                               llvm::SmallSetVector<llvm::Register, 8> &Found);
  bool hasInterference(llvm::Register Reg, llvm::MCRegister PhysReg);
  /// 1 when PhysReg may hold the value, 0 when not, -1 when no later register may either.
  int checkPhysRegConstraints(llvm::MCRegister PhysReg, llvm::Register Reg) const;
  bool hasPartInAsm(llvm::Register Reg) const;
  /// Can the value, or the group that it belongs to, go to the stack?
  bool isSpillable(llvm::Register Reg);
  bool mayEvict(llvm::Register Intf) const;

  //===--- Splitting ------------------------------------------------------===//

  bool trySplit(llvm::Register Reg, llvm::ArrayRef<llvm::MCPhysReg> Order,
                llvm::SmallVectorImpl<llvm::Register> &New);
  bool splitWithinBlock(llvm::Register Reg, llvm::ArrayRef<llvm::MCPhysReg> Order,
                        llvm::SmallVectorImpl<llvm::Register> &New);
  void weighGaps(const llvm::LiveInterval &LI, llvm::ArrayRef<llvm::SlotIndex> Accesses,
                 llvm::MCRegister PhysReg, llvm::SmallVectorImpl<float> &Gaps);
  /// A part of a value: blocks, and edges between blocks as LLVM's bundles.
  struct Region {
    llvm::SmallPtrSet<const llvm::MachineBasicBlock *, 32> Blocks;
    llvm::SmallSet<unsigned, 32> Bundles;
  };
  struct PartInfo {
    LiveRangeStage Stage;
    unsigned LoopDepth;
  };
  bool splitAroundRegion(llvm::Register Reg, llvm::ArrayRef<llvm::MCPhysReg> Order,
                         llvm::SmallVectorImpl<llvm::Register> &New);
  void cutOut(llvm::Register Reg, const Region &Inner, PartInfo OuterInfo, PartInfo InnerInfo,
              llvm::SmallVectorImpl<llvm::Register> &New);
  llvm::SmallSetVector<llvm::MachineBasicBlock *, 32>
  getLiveBlocks(const llvm::LiveInterval &LI) const;
  void collectSplitLoops();
  bool splitAroundLoops(llvm::Register Reg, llvm::SmallVectorImpl<llvm::Register> &New);
  bool splitAroundBlocks(llvm::Register Reg, llvm::SmallVectorImpl<llvm::Register> &New);
  /// Do copies behind the Writes cost less than those at the Exits of a part?
  bool copiesBackAtWrites(llvm::ArrayRef<llvm::MachineInstr *> Writes,
                          llvm::ArrayRef<llvm::MachineBasicBlock *> Exits);
  void separateParts(llvm::SmallVectorImpl<llvm::Register> &New, unsigned First);

  //===--- Aliases --------------------------------------------------------===//

  void buildAliasTrees();
  void resolveHints(llvm::Register Reg);
  void normalizeDualHint(llvm::Register Reg);
  llvm::Register getAliasRoot(llvm::Register Reg) const;
  void assignAliased(llvm::Register Reg, llvm::MCRegister PhysReg);
  void releaseAliased(llvm::Register Root);
  void makeTreeUnspillable(llvm::Register Reg);
  llvm::ArrayRef<llvm::Register> getAliasMembers(llvm::Register Root) const;

  //===--- Groups ---------------------------------------------------------===//

  VectorIntvInfo *getLiveGroup(llvm::Register Reg) {
    VectorIntvInfo *Group = info(Reg).VecInfo;
    return Group && Group->State != VectorIntvInfo::Dropped ? Group : nullptr;
  }
  void formGroup(llvm::Register Reg);
  bool collectCombinePartners(llvm::Register Reg, llvm::SmallVectorImpl<llvm::Register> &Found);
  VectorIntvInfo &addGroup(llvm::ArrayRef<llvm::Register> Members, unsigned StartComponent,
                           unsigned Alignment);
  bool canHold(const VectorIntvInfo &Group, const RegClass *RC, llvm::MCRegister Head) const;
  bool tryAssignVector(VectorIntvInfo &Group);
  bool tryEvictVector(VectorIntvInfo &Group, llvm::Register Dequeued);
  void allocateGroup(llvm::Register Dequeued);
  void splitGroup(VectorIntvInfo &Group, bool Spill);
  void collectGroupUses(const VectorIntvInfo &Group);
  void splitAroundGroupUses(llvm::Register Reg, llvm::SmallVectorImpl<llvm::Register> &New);

  //===--- Slow instructions ----------------------------------------------===//

  void collectHazards();
  void recordHazardWindow(llvm::ArrayRef<llvm::MachineInstr *> Window);
  unsigned countHazards(llvm::MCRegister PhysReg, llvm::SlotIndex At) const;
  void passHazardsOn(llvm::Register Reg, llvm::MCRegister PhysReg);
  void clearHazards(llvm::MCRegister PhysReg);
  bool isInsideFootprint(const RegClass *RC, llvm::MCRegister PhysReg) const;

  //===--- Halves ---------------------------------------------------------===//

  void spillHalfToFull();

  llvm::MachineFunction *MF = nullptr;
  llvm::MachineRegisterInfo *MRI = nullptr;
  llvm::LiveIntervals *LIS = nullptr;
  llvm::SlotIndexes *Indexes = nullptr;
  llvm::LiveRegMatrix *Matrix = nullptr;
  llvm::VirtRegMap *VRM = nullptr;
  const ZGPUTargetMachine *ZTM = nullptr;
  const ZGPUInstrInfo *ZII = nullptr;
  const ZGPURegisterInfo *ZRI = nullptr;
  llvm::RegisterClassInfo ClassInfo;
  std::unique_ptr<llvm::VirtRegAuxInfo> Weights;
  std::unique_ptr<llvm::Spiller> TheSpiller;
  llvm::SmallPtrSet<llvm::MachineInstr *, 32> DeadRemats;
  llvm::SmallVector<std::pair<llvm::Register, llvm::MCRegister>, 4> ShrunkMembers;

  llvm::IndexedMap<IntervalInfo, llvm::VirtReg2IndexFunctor> Infos;
  std::priority_queue<std::pair<unsigned, unsigned>> Queue;
  unsigned NextCascade = 1;
  unsigned RegionWork = 0; ///< how much has been spent on the search for regions
  /// For each loop the innermost one around it that values are split for; it may be the loop
  /// itself.
  llvm::DenseMap<const llvm::MachineLoop *, const llvm::MachineLoop *> SplitLoops;
  std::vector<std::unique_ptr<VectorIntvInfo>> VectorInfos;
  /// While a group is split: the instructions that need it, with the operand of each member or -1.
  llvm::MapVector<llvm::MachineInstr *, llvm::SmallVector<int, 8>> GroupUses;
  llvm::BitVector Reserved; ///< with everything that overlaps

  llvm::DenseSet<llvm::Register> VecWriteRegs; ///< a0 says which of their group is written
  llvm::DenseSet<llvm::Register> LocalIdRegs;
  /// For a full register its halves that are read alone: the value and which half.
  std::multimap<unsigned, std::pair<llvm::Register, unsigned>> HalfRegExtracts;

  llvm::DenseMap<llvm::Register, llvm::SmallVector<llvm::Register, 2>> AliasMembers;
  std::map<unsigned, llvm::SmallSetVector<llvm::Register, 4>> AliasedPhysMembers;

  std::map<unsigned, HazardSegments> VirtHazards, PhysHazards;
  std::set<llvm::SlotIndex> AcceptedHazards; ///< segments around these places no longer count

  const RegClass *FullClass = nullptr, *HalfClass = nullptr;
  /// The highest registers in use. A later function counts those of the functions before it.
  unsigned MaxFullReg = 0, MaxHalfReg = 0;
  unsigned MinFullRegs = 0, MinHalfRegs = 0;
  unsigned ExtraFullRegs = 0, ExtraHalfRegs = 0;
  unsigned RegisterBudget = 0;                           ///< in components
  llvm::DenseMap<unsigned, unsigned> NumPlaced;          ///< values in each register
  llvm::DenseMap<unsigned, llvm::Register> LatestPlaced; ///< in each register
  bool MergedRegFile = false;
  bool HasInserts = false;
  bool AvoidsShortSyncs = false;
};

} // namespace zgpu

#endif
