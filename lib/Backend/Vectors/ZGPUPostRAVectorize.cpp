//===- ZGPUPostRAVectorize.cpp - Vectors get hardware registers -----------===//
//
// Behind register allocation it is known which registers lie in a row:
//
//   r0, r1, r2, r3 = VECTORr (r4..r7), (r8, r8, r8, r8), FADDrr   =>   (rpt3)FADDrr r0, (r)r4, r8
//
// Where they don't, several instructions take the vector's place, and LaneScheduler orders them.
// The same holds for what COMBINEVEC names, and for loads and stores of several components.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/PhysRegLiveness.h"
#include "Backend/Machine/ZGPUVectorize.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Backend/Vectors/LaneScheduler.h"
#include "Backend/Vectors/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

// Takes vector pseudo instructions apart or turns them into real ones, once their operands are
// physical registers. One walk over the blocks sends each COMBINEVEC, VECTORr, vector load and
// store to its own handler. For arithmetic, findGroups collects neighbouring lanes that can run as
// one, and finishGroups makes repeats of them; for vectors, LaneScheduler has a say in between.
// Loads and stores are cut where their registers stop being consecutive. Handlers share TempRegs,
// whose saves are thinned out after the walk, when the live-ins have been computed anew.
#define DEBUG_TYPE "zgpu-postravectorize"

using namespace llvm;

// Counts results and not lanes: four additions that become one repeat add one. The macro uses
// DEBUG_TYPE, which must therefore be defined above it.
STATISTIC(NumVectorized, "Number of instructions vectorized in PostRAVectorize");

namespace zgpu {

static constexpr unsigned VECTOR_LIMIT = ZGPUVectorize::VECTOR_LIMIT;

namespace {

class ZGPUPostRAVectorize : public MachineFunctionPass {
public:
  using Group = LaneScheduler::Group;

  static char ID;
  /// The older pass saves every register that it needs for a moment.
  explicit ZGPUPostRAVectorize(bool IsCombiner = false)
      : MachineFunctionPass(ID), IsCombiner(IsCombiner) {}
  StringRef getPassName() const override {
    return IsCombiner ? "post-RA Combiner for ZGPU" : "Post-RA Vectorization for ZGPU";
  }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &MF) override;

private:
  bool rewrite(MachineInstr &MI);

  /// The instructions right before Combine that define its registers, in their order.
  Group collectCombineSources(MachineInstr &Combine) const;
  void joinSources(ArrayRef<MachineInstr *> Sources) const;
  /// Which of Lanes can run as one instruction? Neighbours only.
  SmallVector<Group, 4> findGroups(ArrayRef<MachineInstr *> Lanes, bool WantsOldValues) const;
  void finishGroups(ArrayRef<Group> Groups, bool WantsOldValues) const;

  void expandVectorInstr(MachineInstr &Vector, TempRegs &Temps) const;
  bool expandVectorLoad(MachineInstr &Load, TempRegs &Temps) const;
  /// Returns the store of what doesn't lie in a row with the first component, if there is any.
  MachineInstr *splitStore(MachineInstr &Store) const;

  const bool IsCombiner;
  MachineFunction *MF = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  // Points to a local object of runOnMachineFunction, so it may be used only while that runs.
  RepeatHazards *Hazards = nullptr;
  bool MakesRepeats = false;
  bool JoinsArithmetic = false; ///< also where only a COMBINEVEC names the results
};

} // namespace

bool ZGPUPostRAVectorize::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  const ZGPUTargetMachine &TM = getTargetMachine(*MF);
  TII = TM.getInstrInfo();
  // A repeat that the chip refuses is taken apart later, in the order of its lanes. Vectors have no
  // such order, so they become no repeat that could be refused at any place.
  RepeatHazards Anywhere(*MF);
  Anywhere.AddressMoved = Anywhere.FiberKilled = true;
  Hazards = &Anywhere;

  // Where this is false, findGroups puts each lane into a group of its own, and vectors become
  // single instructions.
  MakesRepeats = !TM.getCompileOptions().ChipQuirk56;
  // The second scheduler does better with single instructions. What is in a row behind it becomes a
  // repeat at the end.
  JoinsArithmetic = TM.getCompileOptions().DisablePostScheduler || BackendSwitch::CombineLanes > 1;

  const bool StoresStayWhole = TM.getCompileOptions().EnableLDSTAlias;
  TempRegs Temps(*MF, /*MayTake=*/!IsCombiner);
  bool Changed = false;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (ZGPUInstrInfo::isCombineInstruction(MI)) {
        // COMBINEVEC only names registers that the instructions before it have written. It is
        // erased whether or not they could be joined.
        if (Group Sources = collectCombineSources(MI); Sources.size() > 1)
          joinSources(Sources);
        MI.eraseFromParent();
        Changed = true;
      } else if (ZGPUInstrInfo::isVectorR(MI)) {
        expandVectorInstr(MI, Temps);
        Changed = true;
      } else if (LDSTInstrInfo::isLoadStore(MI)) {
        // A split puts the rest right behind the store, but the outer loop has already chosen its
        // next instruction and would pass it by. So the inner loop goes on with the rest itself:
        // r0, r2, r4 becomes r0 and (r2, r4), then r2 and r4.
        if (LDSTInstrInfo::isVectorLoadOpcode(MI.getOpcode()))
          Changed |= expandVectorLoad(MI, Temps);
        else if (!StoresStayWhole)
          for (MachineInstr *Rest = &MI; (Rest = splitStore(*Rest));)
            Changed = true;
      }
    }
  if (Changed)
    recomputeLiveIns(*MF);
  // Dropping a save can change what is live into a block, so the live-ins are computed again
  // before the next round looks for more.
  while (Temps.dropNeedlessSaves())
    recomputeLiveIns(*MF);
  return Changed;
}

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

ZGPUPostRAVectorize::Group ZGPUPostRAVectorize::collectCombineSources(MachineInstr &Combine) const {
  Group Sources;
  MachineInstr *MI = &Combine;
  // Walks backwards, leaving out the last operand, which is no source. For r0, r1, r2 the
  // instruction right before must define r2, the one before that r1, then r0. One that doesn't fit
  // gives an empty group, not a shorter one.
  for (unsigned I = Combine.getNumExplicitOperands() - 1; I--;) {
    MI = MI->getPrevNode();
    if (!MI || !MI->getNumOperands() || !MI->getOperand(0).isReg() || !MI->getOperand(0).isDef() ||
        MI->getOperand(0).getReg() != Combine.getOperand(I).getReg())
      return {};
    Sources.insert(Sources.begin(), MI);
  }
  return Sources;
}

void ZGPUPostRAVectorize::joinSources(ArrayRef<MachineInstr *> Sources) const {
  unsigned NumLoads = 0;
  // Counts how many sources from the front on fit into one load; those behind stay as they are.
  // They are direct neighbours, so unlike in ZGPUMemoryVectorizer no search for writes between
  // them is needed.
  while (NumLoads != Sources.size() &&
         ZGPUVectorize::canVectorizeLoad(*Sources.front(), *Sources[NumLoads], NumLoads))
    ++NumLoads;
  if (NumLoads > 1) {
    ZGPUVectorize::makeVectorLoad(Sources.take_front(NumLoads), *Sources.front());
    ++NumVectorized;
  } else if (JoinsArithmetic && ZGPUInstrInfo::isMovOrALUInstruction(*Sources.front())) {
    finishGroups(findGroups(Sources, /*WantsOldValues=*/false), false);
  }
}

SmallVector<ZGPUPostRAVectorize::Group, 4>
ZGPUPostRAVectorize::findGroups(ArrayRef<MachineInstr *> Lanes, bool WantsOldValues) const {
  SmallVector<Group, 4> Groups;
  ZGPUVectorize::Increments Advances = {};
  for (MachineInstr *Lane : Lanes) {
    Group *Last = Groups.empty() ? nullptr : &Groups.back();
    // Only the last group is open, and a lane is compared with its first member. If lane 2 doesn't
    // fit to lane 0 but lane 3 fits to lane 2, the groups are 0 to 1 and 2 to 3. A full group
    // makes the next lane begin another.
    if (Last && MakesRepeats && Last->size() != VECTOR_LIMIT &&
        ZGPUVectorize::isRepeatable(*Last->front()) &&
        ZGPUVectorize::hasKnownPace(*Last->front()) &&
        !ZGPUVectorize::isRepeatRestricted(*Last->front(), *Hazards) &&
        ZGPUVectorize::canVectorizeALU(*Last->front(), *Lane, Last->size(), Advances,
                                       /*IgnoredMods=*/0, WantsOldValues))
      Last->push_back(Lane);
    else
      Groups.push_back({Lane});
  }
  return Groups;
}

void ZGPUPostRAVectorize::finishGroups(ArrayRef<Group> Groups, bool WantsOldValues) const {
  for (const Group &G : Groups) {
    if (G.size() == 1)
      continue;
    // findGroups doesn't hand out its Advances, so they are worked out again for this group. The
    // answers can be ignored, as these lanes have passed the same test; WantsOldValues must be the
    // same as there.
    ZGPUVectorize::Increments Advances = {};
    for (unsigned I = 1; I != G.size(); ++I)
      ZGPUVectorize::canVectorizeALU(*G.front(), *G[I], I, Advances, 0, WantsOldValues);
    ZGPUVectorize::makeRepeat(*G.front(), makeArrayRef(G).drop_front(), Advances);
    ++NumVectorized;
  }
}

void ZGPUPostRAVectorize::expandVectorInstr(MachineInstr &Vector, TempRegs &Temps) const {
  assert(Vector.getDesc().getNumDefs() == VECTOR_LIMIT && "a vector has four lanes");
  const unsigned End = Vector.getNumExplicitOperands();
  const unsigned Count = Vector.getOperand(End - 4).getImm();
  const unsigned Opcode = Vector.getOperand(End - 3).getImm();
  SmallVector<MachineInstr *, VECTOR_LIMIT> Lanes;
  for (unsigned Lane = 0; Lane != Count; ++Lane) {
    auto New = BuildMI(*Vector.getParent(), Vector, Vector.getDebugLoc(), TII->get(Opcode));
    New.addDef(Vector.getOperand(Lane).getReg(), getDeadRegState(Vector.getOperand(Lane).isDead()));
    // Sources come in blocks of four behind the four results. With two sources, lane 1 reads
    // operands 5 and 9, and the count is operand 12. Empty and null slots are left out. Kill flags
    // are not taken over, because the lanes may still change places.
    for (unsigned I = VECTOR_LIMIT + Lane; I < End - 4; I += VECTOR_LIMIT)
      if (Register Reg = Vector.getOperand(I).getReg();
          Reg && !ZGPURegisterInfo::isNullRegister(Reg))
        New.addReg(Reg, getUndefRegState(Vector.getOperand(I).isUndef()));
    New.add(Vector.getOperand(End - 1));
    New->setFlags(Vector.getFlags());
    Lanes.push_back(New);
  }

  LaneScheduler Scheduler(Vector, Temps);
  // A vector reads its sources before it writes a result. In r0, r1 = VECTORr (r1, r0) lane 1
  // wants the old r0, although lane 0 writes it. Sources of a COMBINEVEC already run one after
  // another and don't need this.
  SmallVector<Group, 4> Groups = findGroups(Lanes, /*WantsOldValues=*/true);
  // Different sizes mean that at least two lanes share a group. The lanes are then moved into the
  // order of Groups, so that members of a group are neighbours when they become a repeat.
  // Otherwise the scheduler deals with single lanes.
  if (Groups.size() != Lanes.size() && Scheduler.order(Groups)) {
    for (const Group &G : Groups)
      for (MachineInstr *Lane : G)
        Lane->moveBefore(&Vector);
    finishGroups(Groups, /*WantsOldValues=*/true);
  } else {
    Scheduler.schedule(Lanes);
  }
  Vector.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

/// How many components from Begin on lie in a row?
static unsigned countRow(const MachineInstr &MI, unsigned Begin, unsigned Count) {
  // For r4, r5, r7, r8 this gives 2 from component 0 on, and 2 again from component 2 on. It is
  // never 0, so callers that advance by it always move forward.
  unsigned Length = 1;
  while (Length < Count &&
         MI.getOperand(Begin + Length).getReg() == MI.getOperand(Begin).getReg() + Length)
    ++Length;
  return Length;
}

bool ZGPUPostRAVectorize::expandVectorLoad(MachineInstr &Load, TempRegs &Temps) const {
  assert(Load.getDesc().getNumDefs() == VECTOR_LIMIT && Load.getNumExplicitOperands() > 5 &&
         "a vector has four lanes");
  const unsigned End = Load.getNumExplicitOperands(), Count = Load.getOperand(End - 2).getImm();
  if (!Count) {
    Load.eraseFromParent();
    return true;
  }
  // A load whose results already lie in a row stays as it is, and counts as no change.
  if (countRow(Load, 0, Count) == Count)
    return false;

  const ZGPURegisterInfo &TRI = TII->getRegisterInfo();
  const unsigned Step = getMemTypeSizeInBytes(LDSTInstrInfo::getDataType(Load));
  MachineBasicBlock &MBB = *Load.getParent();
  auto HitsAddress = [&](Register Reg) {
    return any_of(Load.explicit_uses(), [&](const MachineOperand &MO) {
      return MO.isReg() && MO.getReg() && TRI.regsOverlap(MO.getReg(), Reg);
    });
  };
  struct Move {
    Register Dst, Temp;
  };
  SmallVector<Move, VECTOR_LIMIT> Moves;
  for (unsigned Begin = 0, Length; Begin < Count; Begin += Length) {
    Length = countRow(Load, Begin, Count - Begin);
    // What would overwrite the address is loaded by itself, and moved at the end.
    const Register First = Load.getOperand(Begin).getReg();
    for (unsigned I = 0; I != Length; ++I)
      if (HitsAddress(First + I))
        Length = std::max(I, 1u);
    // A scalar load has one result where the vector opcode has four, so the opcode decides how
    // many definitions follow.
    const unsigned Opcode =
        Length > 1 ? Load.getOpcode() : ZGPUInstrInfo::getScalarLoadOpcode(Load.getOpcode());
    auto New = BuildMI(MBB, Load, Load.getDebugLoc(), TII->get(Opcode));
    // In r4, r6 = load from r4, the first component goes to a temporary register. The load of r6
    // can then still read the address, and r4 gets its value behind both.
    if (HitsAddress(First)) {
      Moves.push_back({First, Temps.take(Load, ZGPURegisterInfo::getPhysRegClass(First))});
      New.addDef(Moves.back().Temp);
    } else {
      // A vector load needs four results even for two components; the places left over get null
      // registers, marked dead.
      for (unsigned I = 0; I != (Length > 1 ? VECTOR_LIMIT : 1); ++I)
        if (I < Length)
          New.addDef(First + I);
        else
          New.addDef(ZGPU::HW_NULL0 + I, RegState::Dead);
    }
    for (unsigned I = VECTOR_LIMIT; I != End - 3; ++I) {
      New.add(Load.getOperand(I));
      if (Load.getOperand(I).isReg())
        New->getOperand(New->getNumOperands() - 1).setIsKill(false);
    }
    // Begin counts components and the offset counts bytes. With 4 bytes each and an offset of 8, a
    // row that begins at component 2 is read from 16.
    New.addImm(Load.getOperand(End - 3).getImm() + Begin * Step)
        .addImm(Length)
        .add(Load.getOperand(End - 1))
        .cloneMemRefs(Load);
  }
  // These moves overwrite address registers, so they stand behind the last of the new loads.
  for (const Move &M : Moves) {
    const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(M.Dst);
    TII->buildHWRegMove(MBB, Load, M.Dst, MachineOperand::CreateReg(M.Temp, false),
                        ZGPUInstrInfo::getMoveOpcodeForRegClass(RC));
    Temps.giveBack(M.Temp, RC);
  }
  // Comes after the moves, since until then a temporary register may hold a loaded component. Load
  // marks the place for everything inserted here and is erased last.
  Temps.restore(Load);
  Load.eraseFromParent();
  return true;
}

MachineInstr *ZGPUPostRAVectorize::splitStore(MachineInstr &Store) const {
  // Behind the address: four components, their count, the modifiers. An exclusive store says once
  // whether it succeeded, so it is one access.
  const unsigned End = Store.getNumExplicitOperands();
  if (!LDSTInstrInfo::isStore(Store) || !LDSTInstrInfo::isPlainMemoryAccess(Store) ||
      ZGPUInstrInfo::isBufferMemoryInstruction(Store) || LDSTInstrInfo::isSTOREXg(Store) ||
      End < VECTOR_LIMIT + 3)
    return nullptr;
  const unsigned First = End - 2 - VECTOR_LIMIT, Count = Store.getOperand(End - 2).getImm();
  const bool WritesConstants = LDSTInstrInfo::isSTOREc(Store);
  if (Count < 2 || Count > VECTOR_LIMIT || !Store.getOperand(First).isReg() ||
      (!WritesConstants && !Store.getOperand(First - 1).isImm()))
    return nullptr;
  const unsigned Length = countRow(Store, First, Count);
  if (Length == Count)
    return nullptr;

  MachineInstr &Rest = TII->duplicate(*Store.getParent(), std::next(Store.getIterator()), Store);
  // One pass is enough: Rest takes component I + Length, and Store has lost components only up to
  // I - 1 by then. With r4, r5, r8 the store keeps r4, r5 and the rest gets r8, followed by null
  // registers.
  for (unsigned I = 0; I != VECTOR_LIMIT; ++I) {
    Rest.getOperand(First + I).setReg(I + Length < Count
                                          ? Store.getOperand(First + I + Length).getReg()
                                          : Register(ZGPU::HW_NULL0));
    if (I >= Length)
      Store.getOperand(First + I).setReg(ZGPU::HW_NULL0);
  }
  Store.getOperand(End - 2).setImm(Length);
  Rest.getOperand(End - 2).setImm(Count - Length);
  // STOREc is told its place by its leading operands, which shift by Length like the components.
  // Other stores have an offset in bytes before the components: behind two components of 4 bytes,
  // the rest begins 8 further on.
  if (WritesConstants) {
    for (unsigned I = 0; I + Length < VECTOR_LIMIT; ++I)
      Rest.getOperand(I).setReg(Store.getOperand(I + Length).getReg());
  } else {
    MachineOperand &Offset = Rest.getOperand(First - 1);
    Offset.setImm(Offset.getImm() +
                  Length * getMemTypeSizeInBytes(LDSTInstrInfo::getDataType(Store)));
  }
  // Both stores read the address, so a kill flag copied from the whole store would end a
  // register's life at the first of them.
  for (MachineInstr *MI : {&Store, &Rest})
    for (MachineOperand &MO : MI->uses())
      if (MO.isReg() && MO.isKill())
        MO.setIsKill(false);
  return &Rest;
}

char ZGPUPostRAVectorize::ID = 0;

static PassEntry<ZGPUPostRAVectorize> Entry("ZGPUPostRAVectorize", "Post-RA vectorizer");

FunctionPass *createZGPUPostRAVectorizePass() { return new ZGPUPostRAVectorize; }
// Does the same work as the pass above, under another name, but its TempRegs may not take
// registers. Both share one ID.
FunctionPass *createZGPUPostRACombinerPass() { return new ZGPUPostRAVectorize(true); }

} // namespace zgpu
