//===- ZGPUGlobalRegAllocTransfers.cpp - Values that change place ---------===//
//
// After the allocation every piece of a value has a place, and neighbouring pieces
// can have different ones. So there are copies to insert:
//
//   on an edge    for the values that are alive across it, and for the PHIs
//   in a block    where an interval was cut
//
// All copies for one point happen at once. A transfer graph puts them in order; a
// cycle goes through a register that is free there, or through a new slot.
//
//===----------------------------------------------------------------------===//

#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Registers/ZGPULMSpiller.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

GRALocation ZGPUGlobalRegAlloc::getSlotLocation(int Slot, const RegClass *RC) const {
  // A uniform class becomes a ConstSlot whether or not there is a spiller. FrameObject stays for
  // the rest that has no spill objects, predicates among them. The spiller counts full and half
  // objects separately, so object 0 of one kind isn't object 0 of the other, and the kind must be
  // part of the place.
  GRALocation::Kinds Kind = GRALocation::FrameObject;
  if (ZGPURegisterInfo::isUGPRRegisterClass(RC))
    Kind = GRALocation::ConstSlot;
  else if (LMSpiller && LMSpiller->usesSpillObjects(RC))
    Kind = ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC) ? GRALocation::HalfSpillObject
                                                              : GRALocation::FullSpillObject;
  return {Kind, unsigned(Slot), RC};
}

// Gives the place of one piece, not of the whole value. Where two pieces of a value give different
// answers, the code for edges and cuts below has a copy to make.
GRALocation ZGPUGlobalRegAlloc::getLocation(const GRALiveInterval &LI) const {
  // A register number of 0 means that the piece has no register. Then it must have a slot, and the
  // class of the value decides what kind of memory the slot number counts in.
  if (unsigned Reg = LI.location())
    return getRegLocation(Reg);
  assert(LI.StackFrameIdx != InvalidFrameIndex && "Invalid frame index");
  return getSlotLocation(LI.StackFrameIdx, MRI->getRegClass(LI.Reg));
}

// The register through which a copy goes that can't be made in one step, such as memory to memory.
// The transfer graph knows nothing of it. Each use fills it and empties it at once, so one
// register serves all copies at a point.
unsigned ZGPUGlobalRegAlloc::getTemporary(const RegClass *RC) const {
  if (!ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC))
    return ZGPU::HW_TREG32;
  // A half place in memory may need this register, so the option that gives up its reservation
  // must be off whenever a half class comes here.
  assert(!ZTM->getCompileOptions().DisableReserveHalfRegister &&
         "We cannot use HW_TREG16 when DisableReserveHalfRegister");
  return ZGPU::HW_TREG16;
}

//===----------------------------------------------------------------------===//
// Edges
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::resolveEdgeTransfers() {
  // Blocks that are put on edges here are not in the order, and need nothing themselves.
  for (MachineBasicBlock *Succ : BlockOrder) {
    // The list is copied because resolveEdge may put a new block on the edge, which changes the
    // predecessors of Succ during the walk.
    SmallVector<MachineBasicBlock *, 8> Predecessors(Succ->predecessors());
    for (MachineBasicBlock *Pred : Predecessors)
      resolveEdge(*Pred, *Succ);
  }
}

// Collects first everything that moves on this edge, then orders it, and chooses the block for the
// copies last. Immediates stay outside the graph, as they read no place and so can't be part of a
// cycle.
void ZGPUGlobalRegAlloc::resolveEdge(MachineBasicBlock &Pred, MachineBasicBlock &Succ) {
  GRAXfrGraph G(*ZRI, GraphArena);
  ImmediateInputs Immediates;
  addLiveInEdges(G, Succ, Pred);
  addPHIEdges(G, Immediates, Succ, Pred);
  // Leaving here, before a block is chosen, keeps an edge without copies from being split.
  if (!G.hasAnyEdges() && Immediates.empty())
    return;

  TransferList Transfers;
  // A scratch register has to be free on both sides of the edge. These are the same two slots at
  // which the pieces of a live value are looked up.
  resolveTransfers(Transfers, G, getBlockInfo(Pred).EndSlot - 1, getBlockInfo(Succ).StartSlot);

  MachineBasicBlock *Place = &Succ;
  MBBIter Pos = Succ.begin();
  // With a single predecessor, the head of Succ is reached over this edge alone. Otherwise, if
  // Pred branches to A and B and A has another predecessor, copies for A at the end of Pred would
  // also run on the way to B, and at the head of A also for the other predecessor. They need a
  // block between the two.
  if (Succ.pred_size() > 1) {
    // What stands before the end of the preamble isn't run by the fibers that jump over it.
    auto Terminator = Pred.getFirstTerminator();
    // A block that falls through has no terminator, so the iterator is compared with the end
    // before it is read.
    bool EndsPreamble = Terminator != Pred.end() && Terminator->getOpcode() == ZGPU::SHPE;
    Place = Pred.succ_size() == 1 && !EndsPreamble ? &Pred : splitCriticalEdge(&Pred, &Succ);
    Pos = Place->getFirstTerminator();
  }
  bool TouchesMemory = false;
  for (GRAXfrGraph::Edge *E : Transfers) {
    TouchesMemory |= E->SrcNode->isMem() || E->DstNode->isMem();
    emitTransfer(*Place, Pos, E->SrcNode->Place, E->DstNode->Place);
  }
  // Immediates are written after the transfers. One of them may go to a register that a transfer
  // still had to read, and written earlier it would destroy that value.
  for (const ImmediatePHIInput &Input : Immediates) {
    TouchesMemory |= Input.Place.isMem();
    emitImmediateInput(*Place, Pos, Input);
  }
  if (TouchesMemory)
    forgetSplitBlock(Place);
}

// Adds an edge for each value that is live into Succ and lies elsewhere at the end of Pred.
void ZGPUGlobalRegAlloc::addLiveInEdges(GRAXfrGraph &G, MachineBasicBlock &Succ,
                                        MachineBasicBlock &Pred) {
  if (!HasPieces)
    return; // every value is in one place all the time
  GRASlot End = getBlockInfo(Pred).EndSlot;
  const GRABlockInfo &SuccInfo = getBlockInfo(Succ);
  for (unsigned Index : SuccInfo.LiveSet) {
    Register Reg = Register::index2VirtReg(Index);
    const GRALiveInterval *DstLI = findLiveInterval(Reg, SuccInfo.StartSlot);
    const GRALiveInterval *SrcLI = findLiveInterval(Reg, End - 1);
    assert(SrcLI && "No live interval for live-in variable?");
    // The same piece on both sides can't have moved. Different pieces may still have been given
    // the same place, so the places are compared as well.
    if (!DstLI || DstLI == SrcLI)
      continue;
    GRALocation Src = getLocation(*SrcLI), Dst = getLocation(*DstLI);
    if (Src == Dst)
      continue;
    // A half that lies in its full register moves together with it.
    if (DstLI->AssignedSubReg &&
        SuccInfo.LiveSet.test(Register::virtReg2Index(ZGPURI::getRegAliasHint(*MF, Reg))))
      continue;
    G.addEdge(G.getNode(Src), G.getNode(Dst));
  }
}

void ZGPUGlobalRegAlloc::addPHIEdges(GRAXfrGraph &G, ImmediateInputs &Immediates,
                                     MachineBasicBlock &Succ, MachineBasicBlock &Pred) {
  GRASlot Start = getBlockInfo(Succ).StartSlot, End = getBlockInfo(Pred).EndSlot;
  // The list belongs to Pred and can name PHIs of several successors, so those outside Succ are
  // passed over. They get their copies when their own edge is resolved.
  for (auto [PHI, Operand] : getBlockInfo(Pred).PHIInputs) {
    const Register Result = PHI->getOperand(0).getReg();
    if (PHI->getParent() != &Succ || !Result.isVirtual())
      continue;
    const GRALiveInterval *DstLI = findLiveInterval(Result, Start);
    assert(DstLI && "Live interval not found");
    GRALocation Dst = getLocation(*DstLI);
    const MachineOperand &Input = PHI->getOperand(Operand);
    // An immediate has no source place and can't be a node of the graph. It goes to the side list
    // that resolveEdge writes out at the end.
    if (!Input.isReg()) {
      Immediates.push_back({Dst, Input});
      continue;
    }
    GRALocation Src;
    if (!Input.getReg().isVirtual()) {
      if (ZGPURegisterInfo::isNullRegister(Input.getReg()))
        continue;
      Src = getRegLocation(Input.getReg());
    } else if (unsigned Fixed = getHardwiredReg(Input.getReg())) {
      Src = getRegLocation(Fixed);
    } else {
      // The input is read where Pred ends, while the result was looked up where Succ starts. A
      // loop can have the same value live at both with a different piece at each.
      const GRALiveInterval *SrcLI = findLiveInterval(Input.getReg(), End - 1);
      assert(SrcLI && "findLiveInterval fails");
      Src = getLocation(*SrcLI);
    }
    // An undefined input needs no copy, since whatever the destination holds will do.
    if (Src == Dst || (Input.getReg().isVirtual() && isUndefined(Input.getReg())))
      continue;
    G.addEdge(G.getNode(Src), G.getNode(Dst));
  }
}

//===----------------------------------------------------------------------===//
// Cuts inside blocks
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::collectIntraBlockSplits(const GRALiveInterval &Root,
                                                 SplitMap &Splits) const {
  if (ZGPURI::hasRegAliasHint(*MF, Root.Reg))
    return;
  // Walks the chain of pieces in neighbouring pairs. A copy is due where one ends exactly where
  // the next begins and the places differ. If P ends at slot 20 and Q begins at 20 in another
  // register, the pair is recorded; if Q begins at 24, they don't meet and nothing is copied here.
  for (auto *P = const_cast<GRALiveInterval *>(&Root); P->Child; P = P->Child) {
    GRALiveInterval *Q = P->Child;
    if (P->Segments.empty() || Q->Segments.empty() || P->endSlotIdx() != Q->beginSlotIdx() ||
        getLocation(*P) == getLocation(*Q))
      continue;
    // Between two blocks the edges do it.
    GRASlot SplitSlotIdx = Q->beginSlotIdx();
    if (isPHIAt(SplitSlotIdx))
      continue;
    assert(isSplitSlot(SplitSlotIdx) && "Split at instruction slot?");
    // Cuts of different values at one slot are gathered under that slot, because their copies
    // happen at once and one may write what another reads.
    Splits[SplitSlotIdx].push_back({P, Q});
  }
}

void ZGPUGlobalRegAlloc::resolveIntraBlockSplits(GRASlot Slot, ArrayRef<SplitInfo> Splits) {
  assert(isSplitSlot(Slot) && "SlotIdx must be a split slot.");
  // A split slot lies between two instructions, whose slots are its direct neighbours. Both must
  // be in one block, as the copies go right behind the first of them.
  MachineInstr *Before = getInstr(Slot - 1), *After = getInstr(Slot + 1);
  assert(Before->getParent() == After->getParent() &&
         "Live intervals must be split within basic blocks");
  GRAXfrGraph G(*ZRI, GraphArena);
  for (const SplitInfo &SI : Splits)
    G.addEdge(G.getNode(getLocation(*SI.PrevLI)), G.getNode(getLocation(*SI.CurrLI)));
  TransferList Transfers;
  resolveTransfers(Transfers, G, Slot - 1, Slot);
  // Pos is fixed before the first copy. Each copy is inserted in front of it, so they stand in the
  // order in which resolveTransfers listed them.
  MBBIter Pos = std::next(Before->getIterator());
  for (GRAXfrGraph::Edge *E : Transfers)
    emitTransfer(*Before->getParent(), Pos, E->SrcNode->Place, E->DstNode->Place);
}

//===----------------------------------------------------------------------===//
// The order of copies
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::resolveTransfers(TransferList &Out, GRAXfrGraph &G, GRASlot Before,
                                          GRASlot After) {
  using Edge = GRAXfrGraph::Edge;
  // A place may have many readers but at most one writer. With two writers no order of the copies
  // would be right.
  for (Edge *E = G.first(); E; E = E->Next)
    assert(E->SrcNode->NumInEdges <= 1 && E->DstNode->NumInEdges <= 1 && "uncertain writes");

  // A copy has to wait while another one still reads its destination, or a register that overlaps
  // it. A source that is itself to be overwritten marks an edge where a cycle can be broken.
  constexpr unsigned DstIsNeeded = GRAXfrGraph::DstRead | GRAXfrGraph::DstOverlapRead |
                                   GRAXfrGraph::DstWrittenTwice | GRAXfrGraph::DstOverlapWritten;
  constexpr unsigned SrcWillChange = GRAXfrGraph::SrcWritten | GRAXfrGraph::SrcOverlapWritten;
  // Each pass takes out the copies whose destination nobody needs any more, and that can make
  // others ready. With r1 to r2 and r2 to r3, the first waits because r2 is still read; once r2 to
  // r3 is out, r1 to r2 can follow.
  while (G.hasAnyEdges()) {
    bool Emitted = false;
    Edge *InCycle = nullptr;
    for (Edge *E = G.first(), *Next; E; E = Next) {
      // The successor is fetched first, since removeEdge takes E out of the list being walked.
      Next = E->Next;
      unsigned State = G.classifyEdge(*E);
      if (!(State & DstIsNeeded)) {
        G.removeEdge(E);
        Out.push_back(E);
        Emitted = true;
      } else if (!InCycle && (State & SrcWillChange)) {
        InCycle = E;
      }
    }
    // A pass that got something out may have freed further destinations, so a scratch place is
    // taken only when nothing moves.
    if (Emitted)
      continue;

    // Every destination still has a reader. One of the values has to wait elsewhere.
    assert(InCycle && "resolution has deadlocked");
    // To swap r1 and r2, the value of r1 is copied to the scratch T and its reader is changed to
    // read T. Now r1 has no reader, so r2 to r1 can go, and T to r2 comes last.
    GRAXfrGraph::Node *N = InCycle->SrcNode;
    GRAXfrGraph::Node *T = G.getNode(findCycleScratch(N->Place, G, Before, After));
    // The readers are collected before any is changed, because redirecting them alters the edge
    // list. All of them have to be redirected: one left behind would keep N needed and the cycle
    // closed.
    SmallVector<Edge *, 4> Readers;
    for (Edge *E = G.first(); E; E = E->Next)
      if (E->SrcNode == N)
        Readers.push_back(E);
    assert(!Readers.empty() && "did not change anything");
    // The edge is added and removed at once because it is already in its final position: the copy
    // to the scratch has to come before everything still in the graph.
    Edge *ToScratch = G.addEdge(N, T);
    G.removeEdge(ToScratch);
    Out.push_back(ToScratch);
    for (Edge *E : Readers) {
      G.removeEdge(E);
      G.addEdge(T, E->DstNode);
    }
  }
}

GRALocation ZGPUGlobalRegAlloc::findCycleScratch(const GRALocation &Place, const GRAXfrGraph &G,
                                                 GRASlot Before, GRASlot After) {
  const RegClass *RC = Place.RC;
  assert(isAllocClass(RC) && "unexpected register class");
  unsigned Reg;
  if (findScratchReg(RC, G, Before, After, Reg)) {
    // The allocation may not have given this register to any value, so its use has to be noted
    // here.
    noteUsedReg(Unions->decompose(Reg));
    return getRegLocation(Reg);
  }
  // Without a free register the scratch is memory, and emitTransfer turns the copies to and from
  // it into spills and reloads.
  return getSlotLocation(createSpillSlot(RC), RC);
}

/// Finds a register that holds nothing on either side of the copies, and that none of them touches.
bool ZGPUGlobalRegAlloc::findScratchReg(const RegClass *RC, const GRAXfrGraph &G, GRASlot Before,
                                        GRASlot After, unsigned &Reg) const {
  unsigned ID = getAllocClassID(RC);
  // The intervals have to be asked as well as the graph: a value that stays in one register across
  // this point has no edge, so the graph doesn't show that its register is taken.
  auto IsUnused = [&](GRAPhysReg R) {
    const GRAIntervalUnion &U = Unions->get(R);
    return !Unions->isReserved(R) && !U.isLiveAt(Before) && !U.isLiveAt(After) &&
           !G.contains(getAllocClass(R.RCID)->getRegister(R.Index));
  };
  // The top two full registers are kept for temporary values.
  unsigned End = RC->getNumRegs() - (RC == FullGPRC ? 2 : 0);
  // If the full class had 64 registers, indices 0 to 61 would be tried. The first index beyond the
  // register file limits ends the search, and no higher one is looked at.
  for (unsigned Index = 0; Index < End; ++Index) {
    GRAPhysReg R{ID, Index};
    if (!fitsRegFileLimits(R))
      return false;
    // Overlapping registers are checked too, since writing a full register would also destroy a
    // half that lives in it.
    if (!IsUnused(R) || !all_of(Unions->overlaps(R), IsUnused))
      continue;
    Reg = RC->getRegister(Index);
    return true;
  }
  return false;
}

//===----------------------------------------------------------------------===//
// The copies themselves
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::emitTransfer(MachineBasicBlock &MBB, MBBIter Pos, const GRALocation &Src,
                                      const GRALocation &Dst) {
  if (Src == Dst)
    return;
  if (!Src.isMem() && !Dst.isMem()) {
    insertCopy(MBB, Pos, Dst.Number, Src.Number);
  } else if (!Src.isMem()) {
    insertSpill(MBB, Pos, Dst, Src.Number);
  } else if (!Dst.isMem()) {
    insertReload(MBB, Pos, Dst.Number, Src);
  } else {
    // No instruction here goes from memory to memory, so the value is reloaded into the temporary
    // and spilled from there before the next copy can need it.
    unsigned Temporary = getTemporary(Dst.RC);
    insertReload(MBB, Pos, Temporary, Src);
    insertSpill(MBB, Pos, Dst, Temporary);
  }
}

void ZGPUGlobalRegAlloc::emitImmediateInput(MachineBasicBlock &MBB, MBBIter Pos,
                                            const ImmediatePHIInput &Input) {
  if (!Input.Place.isMem()) {
    emitMoveToReg(MBB, Pos, Input.Place.Number, Input.Value);
    return;
  }
  unsigned Temporary = getTemporary(Input.Place.RC);
  emitMoveToReg(MBB, Pos, Temporary, Input.Value);
  insertSpill(MBB, Pos, Input.Place, Temporary);
}

/// The temporary registers are of a class without precision.
static bool isHalfRegister(const ZGPURegisterInfo &ZRI, const MachineRegisterInfo &MRI,
                           Register Reg) {
  if (Reg == ZGPU::HW_TREG16)
    return true;
  return ZGPURegisterInfo::isHalfPrecisionRegisterClass(Reg.isVirtual() ? MRI.getRegClass(Reg)
                                                                        : ZRI.getPhysRegClass(Reg));
}

MachineInstr *ZGPUGlobalRegAlloc::emitMoveToReg(MachineBasicBlock &MBB, MBBIter Pos, Register Dst,
                                                const MachineOperand &Value) {
  assert((Value.isImm() || Value.isFPImm() || Value.isReg()) && "Invalid operand");
  // The width follows the destination alone; the operand isn't asked for its own.
  bool IsHalf = isHalfRegister(*ZRI, *MRI, Dst);
  unsigned Opcode = Value.isReg() ? (IsHalf ? ZGPU::HFMOVrr : ZGPU::FMOVrr)
                                  : (IsHalf ? ZGPU::HFMOVri : ZGPU::FMOVri);
  MachineInstrBuilder New = BuildMI(MBB, Pos, DebugLoc(), ZII->get(Opcode), Dst);
  // A register is added anew by its number, so flags on the given operand, such as a kill, aren't
  // carried over. An immediate is taken as it is.
  if (Value.isReg())
    New.addReg(Value.getReg());
  else
    New.add(Value);
  return New.addImm(Mod::ComponentX);
}

void ZGPUGlobalRegAlloc::insertCopy(MachineBasicBlock &MBB, MBBIter Pos, Register Dst,
                                    Register Src) {
  // Predicates are sorted out first, then halves. The rest, full uniform registers included, is
  // copied with FMOVrr.
  unsigned Opcode = ZGPURegisterInfo::isPredRegisterClass(getRegClassOf(Dst)) ? ZGPU::PREDMOVE
                    : isHalfRegister(*ZRI, *MRI, Dst)                         ? ZGPU::HFMOVrr
                                                                              : ZGPU::FMOVrr;
  BuildMI(MBB, Pos, DebugLoc(), ZII->get(Opcode), Dst).addReg(Src).addImm(Mod::ComponentX);
}

void ZGPUGlobalRegAlloc::insertSpill(MachineBasicBlock &MBB, MBBIter Pos, const GRALocation &Slot,
                                     Register Reg) {
  // A value that can be computed again is never stored. insertReload asks the same question of the
  // slot and rebuilds the value, so the two tests must stay alike.
  if (getSlotRematInfo(Slot))
    return;
  const RegClass *RC = getRegClassOf(Reg);

  if (Slot.Kind == GRALocation::ConstSlot) {
    // A half lies in the low bits of its constant. It takes no other register on the way: the early
    // preamble has uniform ones only.
    const unsigned Opcode = isHalfRegister(*ZRI, *MRI, Reg) ? ZGPU::HISTOREc : ZGPU::ISTOREc;
    BuildMI(MBB, Pos, DebugLoc(), ZII->get(Opcode), getUGPRSpillConstReg(Slot.Number))
        .addDef(ZGPU::HW_NULL0)
        .addDef(ZGPU::HW_NULL0)
        .addDef(ZGPU::HW_NULL0)
        .addReg(Reg)
        .addReg(ZGPU::HW_NULL0)
        .addReg(ZGPU::HW_NULL1)
        .addReg(ZGPU::HW_NULL2)
        .addImm(1)
        .addImm(Mod::ComponentX);
    return;
  }

  // Stores take general registers only.
  if (ZGPURegisterInfo::isConstRegisterClass(RC) || ZGPURegisterInfo::isUGPRRegisterClass(RC)) {
    // The temporary is chosen by the class of the slot, which also sets the width of the store
    // that follows.
    unsigned Temporary = getTemporary(Slot.RC);
    insertCopy(MBB, Pos, Temporary, Reg);
    Reg = Temporary;
  }
  if (Slot.Kind == GRALocation::FrameObject) {
    // The register isn't marked as killed, because a later copy at the same point may read it
    // again, as when one value goes to two places.
    ZII->storeRegToStackSlot(MBB, Pos, Reg, /*IsKill=*/false, Slot.Number, Slot.RC, ZRI);
    ReferencedSpillSlotSet.insert(Slot.Number);
  } else {
    LMSpiller->emitSpillStore(MBB, Pos, Reg, Slot.Number, Slot.RC);
  }
}

void ZGPUGlobalRegAlloc::insertReload(MachineBasicBlock &MBB, MBBIter Pos, Register Reg,
                                      const GRALocation &Slot) {
  if (const RematInfo *Info = getSlotRematInfo(Slot)) {
    rematerialize(MBB, Pos, Reg, *Info);
  } else if (Slot.Kind == GRALocation::ConstSlot) {
    // Must be the same mapping from slot to constant register as in insertSpill. A half is taken
    // back out of the full constant by a conversion, a full value by a plain move.
    unsigned Const = getUGPRSpillConstReg(Slot.Number);
    if (isHalfRegister(*ZRI, *MRI, Reg))
      BuildMI(MBB, Pos, DebugLoc(), ZII->get(ZGPU::CVTr), Reg)
          .addReg(Const)
          .addImm(FullToHalf)
          .addImm(Mod::ComponentX);
    else
      BuildMI(MBB, Pos, DebugLoc(), ZII->get(ZGPU::IMOVrr), Reg)
          .addReg(Const)
          .addImm(Mod::ComponentX);
  } else if (Slot.Kind == GRALocation::FrameObject) {
    ZII->loadRegFromStackSlot(MBB, Pos, Reg, Slot.Number, Slot.RC, ZRI);
    ReferencedSpillSlotSet.insert(Slot.Number);
  } else {
    LMSpiller->emitSpillLoad(MBB, Pos, Reg, Slot.Number, Slot.RC);
  }
}

} // namespace zgpu
