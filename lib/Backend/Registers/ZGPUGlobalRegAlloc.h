//===- ZGPUGlobalRegAlloc.h - The global register allocator ---------------===//
//
// Gives every virtual register of a function a place, on SSA machine code and over
// the whole function at once. runOnMachineFunction shows the order of the work:
//
//   number the instructions, find out where each value is alive     ...Liveness
//   join what can share a register: PHIs, halves, constants         ...Hints, ...PHIs, ...Remat
//   take the intervals by priority and give each a register         ...Assign
//     where it saves moves, if there is such a place                ...Moves
//     or a general one, when uniform registers run out              ...Uniform
//     or make room by cutting others, or send it to the stack       ...Spill
//   move the values that change place between or inside blocks      ...Transfers
//   write the places into the code                                  ...Rewrite
//
// An interval is never spilled whole. It is cut at split slots, and each piece is in
// a register or on the stack.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_REGISTERS_ZGPUGLOBALREGALLOC_H
#define ZGPU_BACKEND_REGISTERS_ZGPUGLOBALREGALLOC_H

#include "Backend/Machine/ZGPUXfrGraph.h"
#include "Backend/Registers/GRALiveInterval.h"
#include "Backend/Registers/GRARegUnions.h"
#include "Backend/Registers/ZGPURegAllocBase.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SparseBitVector.h"
#include <array>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>

namespace llvm {
class MachineLoop;
}

namespace zgpu {

struct CompileOptions;
class ZGPULMSpiller;

/// A heap whose largest key is on top. Of two equal keys the one further left in the tree wins, so
/// the order depends on nothing but the input.
template <typename T> class GRAHeap {
public:
  bool empty() const { return Entries.empty(); }
  unsigned getTopKey() const { return Entries.front().first; }

  void push(unsigned Key, T Value) {
    Entries.push_back({Key, Value});
    siftUp(Entries.size() - 1);
  }

  T pop() {
    T Top = Entries.front().second;
    size_t Hole = 0, Child = 1;
    auto *Heap = Entries.data();
    // Nobody can guess which of two children is larger, so there is no branch.
    for (const size_t Last = Entries.size() - 1; Child <= Last; Child = 2 * Hole + 1) {
      const size_t Right = Child + (Child < Last);
      Child += Heap[Right].first > Heap[Child].first;
      Heap[Hole] = Heap[Child];
      Hole = Child;
    }
    Entries[Hole] = Entries.back();
    Entries.pop_back();
    if (Hole < Entries.size())
      siftUp(Hole);
    return Top;
  }

private:
  void siftUp(size_t I) {
    while (I && Entries[(I - 1) / 2].first < Entries[I].first) {
      std::swap(Entries[I], Entries[(I - 1) / 2]);
      I = (I - 1) / 2;
    }
  }
  llvm::SmallVector<std::pair<unsigned, T>, 128> Entries;
};

/// The intervals that wait for a place. Nearly all come before the first one is taken, so these are
/// sorted once, and only the others need a heap.
class GRAQueue {
public:
  bool empty() const { return Next == Sorted.size() && Late.empty(); }

  void push(unsigned Priority, GRALiveInterval *LI) {
    if (HasStarted)
      Late.push(Priority, LI);
    else
      Sorted.push_back({Priority, LI});
  }

  GRALiveInterval *pop() {
    if (!std::exchange(HasStarted, true))
      llvm::stable_sort(Sorted, [](const auto &A, const auto &B) { return A.first > B.first; });
    if (Next == Sorted.size() || (!Late.empty() && Late.getTopKey() > Sorted[Next].first))
      return Late.pop();
    return Sorted[Next++].second;
  }

private:
  std::vector<std::pair<unsigned, GRALiveInterval *>> Sorted;
  size_t Next = 0; ///< in Sorted
  GRAHeap<GRALiveInterval *> Late;
  bool HasStarted = false;
};

/// What the allocator knows of a block.
struct GRABlockInfo {
  GRASlot StartSlot = 0; ///< of its PHIs, or of the marker that stands in for them
  GRASlot EndSlot = 0;   ///< behind its last instruction
  bool IsScanned = false;
  bool HasLongLatency = false;     ///< an instruction in it answers late
  llvm::SparseBitVector<> LiveSet; ///< virtual registers that are alive at its start, by index
  /// The operands of PHIs that come from the block. A PHI can have thousands of others.
  llvm::SmallVector<std::pair<llvm::MachineInstr *, unsigned>, 2> PHIInputs;
};

/// A loop, with the block of it that comes last in the allocator's order.
struct RALoopInfo {
  llvm::MachineLoop *Loop;
  llvm::MachineBasicBlock *Header;
  llvm::MachineBasicBlock *Bottom;
};

/// What one step of the allocation has to place.
struct PerAllocCtx {
  llvm::SmallVector<GRALiveInterval *, 4> LIs; ///< the interval, or its register group in order
  bool isVectorReg = false;                    ///< all of LIs together, in consecutive registers
  unsigned CurIdx = 0;                         ///< place of the current interval in LIs
  unsigned RegLimit = 0;    ///< highest register that the budget allows, 0 = not reached
  unsigned OrderOffset = 0; ///< registers at the start of the class that the group must skip

  unsigned firstElement() const { return isVectorReg ? 0 : CurIdx; }
  unsigned numElements() const { return isVectorReg ? LIs.size() : 1; }
};

/// How to compute a value again instead of loading it: a copy of its defining instruction, which
/// reads constants and at most one other such value.
struct RematInfo {
  unsigned Opcode = 0;
  const llvm::MachineInstr *Definition = nullptr;
  llvm::SmallVector<llvm::MachineOperand, 4> Operands;
  llvm::Register Source; ///< the value that it reads, 0 = only constants
  unsigned Depth = 0;    ///< instructions that are needed in all
  bool isDefined() const { return Definition != nullptr; }
};

bool takesOneLane(const llvm::MachineInstr &MI, const llvm::MachineRegisterInfo &MRI);

class ZGPUGlobalRegAlloc : public ZGPURegAllocBase {
public:
  static char ID;
  ZGPUGlobalRegAlloc() : ZGPURegAllocBase(ID) {}

  llvm::StringRef getPassName() const override { return "ZGPU Global Register Allocator"; }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override;
  bool doInitialization(llvm::Module &M) override;
  bool runOnMachineFunction(llvm::MachineFunction &MF) override;

private:
  using MBBIter = llvm::MachineBasicBlock::iterator;
  using RegClass = llvm::TargetRegisterClass;
  using IntervalList = llvm::SmallVector<GRALiveInterval *, 32>;

  //===--- Driver ---------------------------------------------------------===//

  void chooseFunctionMode();
  void initializeFunction();
  void moveInputsUp();
  void reserveTopRegisters();
  void prepareIntervals();
  void allocateIntervals();
  void removeDeadSpillSlots();
  void releaseFunctionState();
  CompileOptions &options() const;

  //===--- Order of the blocks --------------------------------------------===//

  void computeBlockOrder();
  void collectBackEdges();
  bool computeTopologicalOrder();
  void computeRPOOrder();
  void findPseudoExitBlocks();
  RALoopInfo *findLoopInfo(const llvm::MachineBasicBlock *Header);
  RALoopInfo &getOrCreateLoopInfo(llvm::MachineLoop *L);
  llvm::MachineInstr *insertBlockHeadMarker(llvm::MachineBasicBlock &MBB);

  //===--- Slots, intervals and the budget --------------------------------===//

  void computeRegisterBudget();
  unsigned getMaxPHIsPerBlock(bool &HasHalfPHI) const;
  void buildIntervals();
  void numberInstructions();
  void reserveFixedRegisters();
  void addCallClobbers();
  /// General-purpose registers.
  struct GPRCount {
    unsigned Full = 0, Half = 0;
    unsigned inFullRegs() const { return Full + (Half + 1) / 2; }
  };
  template <typename Predicate>
  GPRCount countGPRs(llvm::ArrayRef<GRALiveInterval *> Intervals, Predicate IsCounted) const;
  void checkRegisterBudget();
  [[noreturn]] void failOutOfRegisters(llvm::StringRef Text);

  /// Who goes through a block counts along: looking up single instructions costs much more.
  GRASlot getSlot(const llvm::MachineInstr &MI);
  /// The instruction at an instruction slot; null where it has been removed.
  llvm::MachineInstr *getInstr(GRASlot Slot) const;
  /// The reference dies when a block is asked for that has been made since.
  GRABlockInfo &getBlockInfo(const llvm::MachineBasicBlock &MBB) {
    const unsigned Number = MBB.getNumber();
    if (Number >= BlockInfos.size())
      BlockInfos.resize(MF->getNumBlockIDs());
    return BlockInfos[Number];
  }

  //===--- Liveness -------------------------------------------------------===//

  void computeBlockLiveness(llvm::MachineBasicBlock &MBB, bool IsEarlyPreamble);
  void propagateLiveness(llvm::MachineBasicBlock &MBB,
                         const llvm::SmallPtrSetImpl<llvm::MachineBasicBlock *> &EarlyPreamble);
  void scanDefinition(llvm::MachineInstr &MI, unsigned OpIdx, GRASlot Slot, GRABlockInfo &Info,
                      GRASlot &InPlaceMark, unsigned PreambleKind);
  void keepGap(const llvm::MachineInstr &MI, unsigned OpIdx, GRASlot Slot);
  /// WritesEarly: the instruction writes a result before it has read all sources.
  void scanUse(llvm::MachineInstr &MI, unsigned OpIdx, GRASlot Slot, GRABlockInfo &Info,
               bool WritesEarly);
  void noteReads(const llvm::MachineInstr &MI, llvm::ArrayRef<unsigned> Operands);
  void scanIndexedAccess(llvm::MachineInstr &MI, unsigned OpIdx, GRASlot Slot, GRABlockInfo &Info);
  void extendOverLoop(llvm::MachineBasicBlock &Header, GRABlockInfo &Info);
  void extendPhysRegOverLoops(GRALiveInterval &LI, llvm::MachineBasicBlock &MBB);
  void noteDiscardedAtomic(llvm::MachineInstr &MI);
  void setCopyPrefHint(const llvm::MachineInstr &MI);
  bool getVectorOperandInfo(const llvm::MachineInstr &MI, unsigned OpIdx) const;
  /// Uniform registers stay in place over all blocks in which they matter; this notes one.
  void noteUniformBlock(GRALiveInterval &LI, const llvm::MachineBasicBlock &MBB) {
    if (LI.IsUniform)
      extendUniformBlocks(LI, MBB);
  }
  void extendUniformBlocks(GRALiveInterval &LI, const llvm::MachineBasicBlock &MBB);
  void extendUniformRanges();

  GRALiveInterval *findLiveInterval(llvm::Register Reg, GRASlot Slot) const {
    GRALiveInterval *LI = Reg.isVirtual() ? VRegToInterval[llvm::Register::virtReg2Index(Reg)]
                                          : PhysRegIntervals.lookup(Reg);
    return !LI || Slot == FirstPiece ? LI : findPiece(LI, Slot);
  }
  /// The piece of a register that is alive at Slot, or null. Root is the first one.
  GRALiveInterval *findPiece(GRALiveInterval *Root, GRASlot Slot) const;
  GRALiveInterval *getOrCreateInterval(llvm::Register Reg) {
    GRALiveInterval *LI = findLiveInterval(Reg, FirstPiece);
    return LI ? LI : createInterval(Reg);
  }
  GRALiveInterval *createInterval(llvm::Register Reg);
  const RegClass *getRegClassOf(llvm::Register Reg) const;
  unsigned getRCIDOfReg(llvm::Register Reg) const;
  bool isAllocatable(llvm::Register Reg) const { return isAllocClass(getRegClassOf(Reg)); }
  bool isUniform(llvm::Register Reg) const {
    return ZGPURegisterInfo::isUGPRRegisterClass(getRegClassOf(Reg));
  }

  //===--- Hints and what is joined before allocation ---------------------===//

  unsigned hintType(llvm::Register VReg) const {
    return ZGPURI::getRegAllocationHint(*MF, VReg).first;
  }
  uint32_t hintWord(llvm::Register VReg) const {
    return ZGPURI::getRegAllocationHint(*MF, VReg).second;
  }
  /// The place of a register in its group; a register without a group is alone in one.
  ZGPURI::VecRegHint vectorHint(llvm::Register VReg) const {
    return {ZGPURI::isMustVecHint(hintType(VReg)) ? hintWord(VReg) : 0};
  }
  /// The physical register that a RegConst hint names, 0 for other registers.
  unsigned getHardwiredReg(llvm::Register VReg) const;

  void demoteRegisterArrays();
  void demoteRegisterArray(llvm::Register First, unsigned Count);
  void collectLatencyGroups();
  void extendGroupSources(llvm::ArrayRef<GRASlot> Group, bool IsEarlyPreamble);
  void hintPHIOperands();
  void setupHalfRegAliases();
  bool dissolveHalfRegAliases();
  void enqueue(GRALiveInterval &LI, bool RelAddrBoost);
  void preassignOutputPrefs();

  void coalescePHIs();
  void placePHIsOfOutputs();
  void coalescePHI(llvm::MachineInstr &PHI, const llvm::DenseSet<unsigned> &HalvesAndTheirRegs);
  void resolveAliases();
  void resolveAlias(GRALiveInterval &Alias);
  void takePlaceOf(GRALiveInterval &Alias, const GRALiveInterval &Target);
  llvm::Register getAliasTarget(llvm::Register VReg) const;

  //===--- Rematerialisation ----------------------------------------------===//

  void rematerializeConstants();
  void analyseRemat(llvm::SetVector<unsigned> &Worklist, llvm::BitVector &NotRemat);
  static RematInfo buildRematInfo(const llvm::MachineInstr &Definition, llvm::Register Source,
                                  unsigned Depth);
  const RematInfo *lookupRematInfo(llvm::Register VReg) const;
  /// Looks at all values when the first one is asked for: most functions spill nothing.
  const RematInfo *findRematInfo(llvm::Register VReg);
  bool HasRematInfos = false;
  void recordSlotRematInfo(int FrameIdx, const RematInfo &Info, unsigned RCID);
  /// The recipe of the value in a slot, or null when the slot holds it itself.
  const RematInfo *getSlotRematInfo(const GRALocation &Slot) const;
  llvm::MachineInstr *rematerialize(llvm::MachineBasicBlock &MBB, MBBIter Pos, llvm::Register Dst,
                                    const RematInfo &Info);
  unsigned getUGPRSpillConstReg(int FrameIdx);

  //===--- Allocation loop ------------------------------------------------===//

  void allocateUnhandled();
  PerAllocCtx buildAllocContext(GRALiveInterval &Cur) const;
  void printActive(const GRALiveInterval &Cur) const;
  bool applyAliasOrPrefHint(const PerAllocCtx &Ctx, GRALiveInterval &Cur);
  /// Gives LI the register that Partner has, when it is free for the whole of LI.
  bool tryPlaceAt(GRALiveInterval &LI, const GRALiveInterval &Partner);
  void splitForVectorContext(PerAllocCtx &Ctx, GRALiveInterval &Cur);
  bool splitBeforeVectorUse(GRALiveInterval &Cur);
  bool tryAssignFreeReg(PerAllocCtx &Ctx, GRALiveInterval &Cur);
  unsigned countFreeRegs(unsigned RCID, unsigned Needed) const;
  llvm::Optional<unsigned> chooseFreeReg(PerAllocCtx &Ctx, GRALiveInterval &Cur,
                                         llvm::ArrayRef<GRALiveInterval *> MovedValues);
  bool fitsRegFileLimits(GRAPhysReg R) const;
  bool isFreeOfLatencyWindows(const GRALiveInterval &LI, GRAPhysReg R, unsigned NumRegs,
                              unsigned &Wait) const;
  void reserveAggregateGroup(GRALiveInterval &L);
  void preassignVectorGroup(GRALiveInterval &L);

  void assignRegister(GRALiveInterval &LI, unsigned PhysReg);
  /// Takes LI out of its register, if it has one.
  void unassignRegister(GRALiveInterval &LI);
  /// The same, and LI waits for a place again.
  void requeue(GRALiveInterval &LI);
  void noteUsedReg(GRAPhysReg Last);
  llvm::ArrayRef<llvm::MCPhysReg> getAllocationOrder(const RegClass *RC) const;

  //===--- Places that save moves -----------------------------------------===//

  void computeCopyHint(const PerAllocCtx &Ctx, GRALiveInterval &Cur);
  unsigned findPHIPartner(const GRALiveInterval &Cur) const;
  bool letOthersPass(const PerAllocCtx &Ctx, GRALiveInterval &Cur);
  bool isUndefined(llvm::Register VReg) const;
  llvm::Register getOnlyInput(const llvm::MachineInstr &PHI) const;
  GRALiveInterval *findCarrier(const GRALiveInterval &E) const;
  bool waitsAlone(const GRALiveInterval &LI) const;
  GRALiveInterval *findMovedValue(const GRALiveInterval &E) const;
  bool suitsMovedValue(const GRALiveInterval &Value, GRAPhysReg R) const;
  unsigned countMoves(llvm::ArrayRef<GRALiveInterval *> MovedValues, GRAPhysReg Start) const;
  void placeMovedValues(llvm::ArrayRef<GRALiveInterval *> MovedValues, GRAPhysReg Start);
  llvm::SmallVector<GRALiveInterval *, 4>
  findMovedGroup(llvm::ArrayRef<GRALiveInterval *> Output) const;
  bool suitsMovedGroup(llvm::ArrayRef<GRALiveInterval *> Group, GRAPhysReg Start) const;
  void coalesceMovSources();

  //===--- When uniform registers run out ---------------------------------===//

  void separateLanes();
  GRALiveInterval *findDemotableFor(const GRALiveInterval &Cur);
  void demoteUniformInterval(GRALiveInterval &L);

  //===--- Making room ----------------------------------------------------===//

  /// The second is true when Cur waits in the queue again. The first is the register that it got,
  /// or 1 when it went to the stack.
  std::pair<unsigned, bool> allocateBySpilling(PerAllocCtx &Ctx, GRALiveInterval &Cur);
  unsigned findSpillBound(llvm::ArrayRef<llvm::MCPhysReg> Regs, const GRALiveInterval &Cur) const;
  unsigned chooseSpillStart(llvm::SmallVectorImpl<unsigned> &SpillRegs, const PerAllocCtx &Ctx,
                            const GRALiveInterval &Cur);
  unsigned getElementSpillWeight(unsigned PhysReg, const GRALiveInterval &E, GRASlot CurBegin,
                                 unsigned Limit) const;
  bool canSpillFor(const GRALiveInterval &V, const GRALiveInterval &E, GRASlot CurBegin) const;
  bool canMoveAside(const GRALiveInterval &V, const GRALiveInterval &E, GRASlot CurBegin) const;
  unsigned getSpillWeight(const GRALiveInterval &V, const GRALiveInterval &E,
                          GRASlot CurBegin) const;
  const GRAUse *findNextUse(const GRALiveInterval &LI, GRASlot From, bool IsUrgent) const;
  GRASlot getSplitSlotBefore(GRASlot Slot) const;
  bool isRegOutOfRange(unsigned PhysReg, const RegClass *RC, const GRALiveInterval &LI) const;
  void spillInterferences(llvm::ArrayRef<unsigned> SpillRegs, const PerAllocCtx &Ctx);
  void spillInterval(GRALiveInterval &V, GRALiveInterval &Cur);
  void spillPHIInterval(GRALiveInterval &LI);
  bool splitGroup(const PerAllocCtx &Ctx);
  bool splitAroundCall(GRALiveInterval &Cur);
  /// Cuts LI and returns what its own function does.
  GRALiveInterval *splitAt(GRALiveInterval &LI, GRASlot Slot) {
    GRALiveInterval *Piece = LI.splitAt(Slot, Arena);
    HasPieces |= Piece && Piece != &LI;
    return Piece;
  }
  bool isSpillable(GRALiveInterval &LI) const;
  bool isPHIAt(GRASlot Slot) const;
  int createSpillSlot(const RegClass *RC);
  void assignStackSlot(GRALiveInterval &LI);
  void checkHalfPHISpill(GRALiveInterval &LI);
  void freeHalfScratchRegister();
  unsigned reserveSpecialReg(bool Half);
  void dumpPhysRegCosts(const RegClass *RC) const;

  std::pair<unsigned, bool> trySpillAcrossPrecision(GRALiveInterval &Cur, PerAllocCtx &Ctx,
                                                    unsigned Count);
  bool freeUpRegs(const RegClass *ForRC, const RegClass *FromRC, unsigned RegCount, bool MayRepeat);
  bool emptyTopRegs(const RegClass *RC, unsigned NumWanted, bool MayRepeat);
  bool evictReg(unsigned PhysReg);
  bool evictGroup(GRALiveInterval &LI);
  void collectIntervalsOnReg(unsigned PhysReg, GRAInterferences &Found) const;
  bool flushEvictions(bool MayRepeat);

  //===--- Values that change place ---------------------------------------===//

  /// A constant input of a PHI, and where it has to go.
  struct ImmediatePHIInput {
    GRALocation Place;
    llvm::MachineOperand Value;
  };
  using ImmediateInputs = llvm::SmallVector<ImmediatePHIInput, 4>;
  /// Two neighbouring pieces of one value that are in different places.
  struct SplitInfo {
    GRALiveInterval *PrevLI, *CurrLI;
  };
  using SplitMap = std::map<GRASlot, llvm::SmallVector<SplitInfo, 2>>;
  using TransferList = llvm::SmallVector<GRAXfrGraph::Edge *, 16>;

  void resolveEdgeTransfers();
  void resolveEdge(llvm::MachineBasicBlock &Pred, llvm::MachineBasicBlock &Succ);
  void addLiveInEdges(GRAXfrGraph &G, llvm::MachineBasicBlock &Succ, llvm::MachineBasicBlock &Pred);
  void addPHIEdges(GRAXfrGraph &G, ImmediateInputs &Immediates, llvm::MachineBasicBlock &Succ,
                   llvm::MachineBasicBlock &Pred);
  void collectIntraBlockSplits(const GRALiveInterval &Root, SplitMap &Splits) const;
  void resolveIntraBlockSplits(GRASlot Slot, llvm::ArrayRef<SplitInfo> Splits);

  /// Orders the copies of G. Before and After are slots around the place where they will stand.
  void resolveTransfers(TransferList &Out, GRAXfrGraph &G, GRASlot Before, GRASlot After);
  GRALocation findCycleScratch(const GRALocation &Place, const GRAXfrGraph &G, GRASlot Before,
                               GRASlot After);
  bool findScratchReg(const RegClass *RC, const GRAXfrGraph &G, GRASlot Before, GRASlot After,
                      unsigned &Reg) const;

  GRALocation getLocation(const GRALiveInterval &LI) const;
  GRALocation getSlotLocation(int Slot, const RegClass *RC) const;
  GRALocation getRegLocation(unsigned PhysReg) const {
    return {GRALocation::Register, PhysReg, ZRI->getPhysRegClass(PhysReg)};
  }
  /// The temporary register for a value of class RC.
  unsigned getTemporary(const RegClass *RC) const;

  // All of these insert before Pos.
  void emitTransfer(llvm::MachineBasicBlock &MBB, MBBIter Pos, const GRALocation &Src,
                    const GRALocation &Dst);
  void emitImmediateInput(llvm::MachineBasicBlock &MBB, MBBIter Pos,
                          const ImmediatePHIInput &Input);
  llvm::MachineInstr *emitMoveToReg(llvm::MachineBasicBlock &MBB, MBBIter Pos, llvm::Register Dst,
                                    const llvm::MachineOperand &Value);
  void insertCopy(llvm::MachineBasicBlock &MBB, MBBIter Pos, llvm::Register Dst,
                  llvm::Register Src);
  void insertSpill(llvm::MachineBasicBlock &MBB, MBBIter Pos, const GRALocation &Slot,
                   llvm::Register Reg);
  void insertReload(llvm::MachineBasicBlock &MBB, MBBIter Pos, llvm::Register Reg,
                    const GRALocation &Slot);

  //===--- Writing the places into the code -------------------------------===//

  void rewriteOperands();
  void rewriteInstruction(llvm::MachineInstr &MI, GRASlot Slot);
  unsigned getRegisterAt(llvm::Register VReg, GRASlot Slot, const llvm::MachineInstr &MI) const;
  unsigned getCombinedRegister(llvm::Register VReg, GRASlot Slot) const;
  bool partialIfConvert();
  bool canFoldSplitBlock(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock &Pred,
                         llvm::MachineBasicBlock &Other);
  void spillHalfToFull();
  bool isUnusedFullReg(unsigned PhysReg) const;
  bool tryRegisterFileRemap();
  void leaveRemappedFile();

  //===--- State ----------------------------------------------------------===//
  // Of the module:

  std::unique_ptr<GRARegUnions> Unions;
  bool IsGraphics = false, IsForeign = false, IsLegacyGraphics = false, IsKernel = false;
  unsigned LatencyGroupingMode = 0; ///< 1: windows for uniform registers, 2: for all

  // Of the function:

  llvm::MachineFunction *MF = nullptr;
  llvm::MachineRegisterInfo *MRI = nullptr;
  ZGPULMSpiller *LMSpiller = nullptr; ///< null when spills go to the stack
  const RegClass *FullGPRC = nullptr, *HalfGPRC = nullptr;
  unsigned NumFullSpecialRegs = 0, NumHalfSpecialRegs = 0;
  int NextFullSpecial = -1, NextHalfSpecial = -1; ///< where the next one is looked for
  bool RemapRegisterFile = false;
  bool RematConstants = false;
  bool StraightLineMode = false;
  bool IsPreRASSAD = false; ///< PHIs are gone already
  bool Mode2Output = false; ///< halves lie in full registers, and nothing has been spilled yet
  bool IsGenerousBudget = true;
  bool AllowPHICoalescing = true;
  bool HasHalfPHIs = false;
  bool HasPHIs = false;
  bool HasPieces = false;             ///< an interval was cut
  bool SpillInputsAndOutputs = false; ///< nothing else has helped
  unsigned LargestRegisterArray = 0;
  unsigned MostHalvesRead = 0; ///< by one instruction; a full register is two
  unsigned RegisterBudget = 0; ///< in 32-bit components
  unsigned LargestBudget = 0;  ///< likewise; only the stress test begins with less
  unsigned RegFileMode = 0;
  RegUsageRecord Usage; ///< UsedRegCount is its first array
  uint32_t *UsedRegCount = Usage.First;
  /// How many registers of a class the other precision has left to values that need them.
  std::array<uint32_t, NumRCs> PromisedRegs{};

  GRAArena Arena;
  std::vector<llvm::MachineBasicBlock *> BlockOrder;
  bool IsReversePostOrder = false;
  std::vector<RALoopInfo> LoopInfos;
  llvm::DenseMap<const llvm::MachineBasicBlock *, unsigned>
      LoopInfoOfHeader; ///< index in LoopInfos
  llvm::DenseMap<const llvm::MachineLoop *, llvm::SmallVector<llvm::MachineBasicBlock *, 4>>
      Loop2BackEdges;
  std::vector<unsigned> ForwardPredecessors;
  unsigned MaxLoopDepth = 0;

  std::vector<GRABlockInfo> BlockInfos;                            ///< by block number
  llvm::DenseMap<const llvm::MachineInstr *, GRASlot> InstrToSlot; ///< filled by getSlot
  std::vector<llvm::MachineInstr *> SlotIdxToInstr;                ///< by half the slot
  GRASlot FunctionEndSlot = 0;
  GRASlot LastInputSlot = 0; ///< up to here the function only names what the driver has set
  std::vector<llvm::MachineInstr *> Calls, HalfExtractions; ///< in the order of the slots
  /// PHIs of uniform registers, with the number of those before them in their block.
  llvm::SmallVector<std::pair<llvm::MachineInstr *, unsigned>, 0> UniformPHIs;

  std::vector<GRALiveInterval *> VRegToInterval; ///< first pieces
  llvm::DenseMap<unsigned, GRALiveInterval *> PhysRegIntervals;
  std::vector<GRALiveInterval *> AllIntervals;
  IntervalList UniformIntervals; ///< some of AllIntervals
  IntervalList AggIntervals, FixedIntervals, InputIntervals, OutputIntervals, AliasIntervals;
  /// For uniform intervals the first and the last block, in the layout, in which they matter.
  llvm::DenseMap<const GRALiveInterval *, std::pair<unsigned, unsigned>> ExtendBlockMap;
  /// Slots in which no other value should enter the register, though this one isn't alive there.
  struct LatencyWindow : GRASegment {
    bool IsResult; ///< the instruction writes the register, though only others are read
  };
  llvm::DenseMap<const GRALiveInterval *, llvm::SmallVector<LatencyWindow, 1>> LatencyWindowsOf;
  /// The same of a physical register.
  class RegisterWindows {
  public:
    void add(const LatencyWindow &New);
    void forEachAt(GRASlot Slot, llvm::function_ref<void(const LatencyWindow &)> Visit) const;

  private:
    llvm::SmallVector<LatencyWindow, 4> Windows; ///< by their begins
    GRASlot Longest = 0;
  };
  std::map<unsigned, RegisterWindows> LatencyWindowMap;
  std::vector<GRALiveInterval *> ClobberIntervals; ///< where calls destroy physical registers
  std::vector<GRASlot> CallSlots;
  std::vector<std::pair<llvm::Register, llvm::Register>> HalfRegAliases; ///< half, full

  GRAQueue Unhandled;
  llvm::DenseSet<const GRALiveInterval *>
      HaveWaited; ///< or could have, for arrays that have a better place
  std::vector<unsigned> SpillWeights[NumRCs];
  std::vector<GRALiveInterval *> PendingEvictions;
  std::set<std::vector<uint64_t>> EvictionHistory;

  llvm::SetVector<int> SpillSlotSet; ///< frame objects that we have made
  unsigned SpillSlotCount = 0;       ///< all places for spills, those of the spiller included
  llvm::DenseSet<int> ReferencedSpillSlotSet;
  std::unordered_map<unsigned, RematInfo> RematInfos;
  std::map<int, RematInfo> RematSlotMap[NumRCs];
  std::map<int, unsigned> UGPRSpillMap; ///< constant components that hold spilled uniform registers

  llvm::BumpPtrAllocator GraphArena;
};

} // namespace zgpu

#endif
