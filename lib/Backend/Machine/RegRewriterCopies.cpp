//===- RegRewriterCopies.cpp - Copies of several registers at once --------===//
//
// MULTICOPY and INSERT read all their sources before they write. One gather or
// swizzle does the same; otherwise the transfer graph finds an order.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/ZGPURegRewriter.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Description/ReachedRegs.h"

using namespace llvm;

namespace zgpu {

// Breaks instructions that write several registers at once into hardware moves, without
// overwriting a source that is still to be read. A multi copy first tries the relative form, then
// a single gather or swizzle, and last a transfer graph, whose edges emitTransferCopies turns into
// moves and swaps. lowerInsert shares that last step and adds one write through the address
// register. With fixed outputs rewriteFixedMove is used instead and relies on registers in a row.
// The graphs take their nodes from Nodes, which lives until the end of the function, and the
// callers erase the old instruction.
void ZGPURegRewriter::lowerMultiCopy(MachineInstr &MI) {
  if (ZGPUInstrInfo::isMovRelativeDst(MI))
    return lowerRelativeMultiCopy(MI);
  if (buildGatherOrSwizzle(MI))
    return;
  ZGPUXfrGraph Graph(*TRI, Nodes);
  unsigned Count = MI.getNumExplicitDefs();
  for (unsigned I = 0; I < Count; ++I) {
    Register Dst = MI.getOperand(I).getReg();
    assert(Dst && "this is not a register!");
    const MachineOperand &SrcOpd = MI.getOperand(Count + I);
    assert(SrcOpd.isReg() && "Invalid operand type");
    // An edge leads from the source to the result. A register that keeps its value needs none.
    if (Dst != SrcOpd.getReg())
      Graph.addEdge(Graph.getRegNode(SrcOpd.getReg()), Graph.getRegNode(Dst));
  }
  emitTransferCopies(Graph, MI, ZGPUInstrInfo::getUnderlyingOpcode(MI), /*IsMultiCopy=*/true);
}

/// MULTICOPY2ar d0, d1, a0, offset, s0, s1 writes d0[a0 + offset] and its neighbour.
void ZGPURegRewriter::lowerRelativeMultiCopy(MachineInstr &MI) {
  unsigned Count = MI.getNumExplicitDefs();
  const RegClass *RC = TRI->getPhysRegClass(MI.getOperand(0).getReg());
  unsigned Move = ZGPUInstrInfo::getMoveOpcodeForRegClass(RC, MoveForm::RelativeResult);
  // All moves name the first result and differ in the offset: with an offset of 5, the first
  // source goes to a0 + 5 and the second to a0 + 6.
  for (unsigned I = 0; I < Count; ++I)
    build(MI, Move, MI.getOperand(0).getReg())
        .add(MI.getOperand(Count))
        .addImm(MI.getOperand(Count + 1).getImm() + I)
        .addReg(MI.getOperand(Count + 2 + I).getReg())
        .addImm(ZGPUInstrInfo::getInstrModifiers(MI));
}

/// Four full registers into consecutive ones are a gather, two are a swizzle. Constants aren't read
/// by these.
bool ZGPURegRewriter::buildGatherOrSwizzle(MachineInstr &MI) {
  bool IsGather = MI.getOpcode() == ZGPU::MULTICOPY4rr;
  unsigned Move = ZGPUInstrInfo::getUnderlyingOpcode(MI), Count = MI.getNumExplicitDefs();
  if ((!IsGather && MI.getOpcode() != ZGPU::MULTICOPY2rr) ||
      (Move != ZGPU::FMOVrr && Move != ZGPU::IMOVrr))
    return false;
  // Everything is checked before anything is built, so a refusal leaves the code untouched for the
  // transfer graph. Only a gather needs its results in a row, such as r4 to r7; a swizzle names
  // both of its results.
  for (unsigned I = 0; I < Count; ++I) {
    Register Dst = MI.getOperand(I).getReg();
    const MachineOperand &Src = MI.getOperand(Count + I);
    if (!Src.isReg() || Src.getReg() == Dst || TRI->getPhysRegClass(Dst) != FGPRC ||
        TRI->getPhysRegClass(Src.getReg()) != FGPRC ||
        (IsGather && Dst != MI.getOperand(0).getReg() + I))
      return false;
  }
  // One swizzle opcode serves both kinds of moves, as the move opcode is added as an immediate
  // behind the registers.
  unsigned Opcode = !IsGather ? ZGPU::ISWZrr : Move == ZGPU::FMOVrr ? ZGPU::FGATrr : ZGPU::IGATrr;
  MachineInstrBuilder New = BuildMI(*MI.getParent(), MI, MI.getDebugLoc(), TII->get(Opcode));
  for (unsigned I = 0; I < Count; ++I)
    New.addReg(MI.getOperand(I).getReg(), RegState::Define);
  for (unsigned I = 0; I < Count; ++I)
    New.addReg(MI.getOperand(Count + I).getReg());
  New.addImm(Move).addImm(ZGPUInstrInfo::getInstrModifiers(MI));
  return true;
}

/// Where outputs keep their registers, the allocator has put the results in a row, so that one move
/// with a repeat count does.
ZGPURegRewriter::Outcome ZGPURegRewriter::rewriteFixedMove(MachineInstr &MI) {
  unsigned Opcode = MI.getOpcode(), Count = MI.getNumExplicitDefs();
  if (Opcode != ZGPU::MULTICOPY2rr && Opcode != ZGPU::MULTICOPY3rr && Opcode != ZGPU::MULTICOPY4rr)
    return Keep;
  Register Dst = MI.getOperand(0).getReg(), Src = MI.getOperand(Count).getReg();
  // The second source tells about all of them: they are either a row or the same register again.
  // For r4, r5, r6 = r8, r9, r10 the source increments; for r8, r8, r8 it doesn't.
  bool Increments = Src != MI.getOperand(Count + 1).getReg();
  // A row that is copied onto itself needs no code. Without increments it does, even if Dst is
  // Src: r4, r5 = r4, r4 still changes r5.
  if (Dst != Src || !Increments)
    build(MI, ZGPUInstrInfo::getUnderlyingOpcode(MI), Dst)
        .addReg(Src)
        .addImm(Mod::RepeatCount.with(Mod::ComponentX, Count - 1) |
                (Increments ? Mod::Source0Increments : 0));
  return Erase;
}

/// INSERT d0..., s0..., index, value, offset: a copy of a vector with one element replaced, which
/// is found through the address register.
ZGPURegRewriter::Outcome ZGPURegRewriter::lowerInsert(MachineInstr &MI) {
  unsigned Count = ZGPUInstrInfo::getInsertLength(MI);
  unsigned Move, RelativeMove;
  switch (MI.getOpcode()) {
  case ZGPU::FINSERT:
    Move = ZGPU::FMOVrr, RelativeMove = ZGPU::FMOVar;
    break;
  case ZGPU::HFINSERT:
    Move = ZGPU::HFMOVrr, RelativeMove = ZGPU::HFMOVar;
    break;
  case ZGPU::IINSERT:
    Move = ZGPU::IMOVrr, RelativeMove = ZGPU::IMOVar;
    break;
  case ZGPU::HIINSERT:
    Move = ZGPU::HIMOVrr, RelativeMove = ZGPU::HIMOVar;
    break;
  default:
    llvm_unreachable("unrecognized insert op");
  }

  ZGPUXfrGraph Graph(*TRI, Nodes);
  Register First = MI.getOperand(0).getReg();
  // With four elements, operands 0 to 3 are the results, 4 to 7 the old vector, 8 the index, 9 the
  // value and 10 the offset. The modifiers are the last explicit operand.
  const MachineOperand &Index = MI.getOperand(2 * Count), &Value = MI.getOperand(2 * Count + 1);
  for (unsigned I = 0; I < Count; ++I) {
    const MachineOperand &Dst = MI.getOperand(I), &Src = MI.getOperand(Count + I);
    assert(Dst.getReg() == First + I && "destination registers of insert must be contiguous");
    // The copies run before the value is read, so a value in a result register would already be
    // overwritten.
    assert(!(Value.isReg() && Value.getReg() == Dst.getReg()) &&
           "value register of insert must not be the same as any def register");
    if (Dst.getReg() != Src.getReg() && !Dst.isDead())
      Graph.addEdge(Graph.getRegNode(Src.getReg()), Graph.getRegNode(Dst.getReg()));
  }
  // The whole vector is copied before the element is written; the other way round, a copy could
  // put the old element back.
  emitTransferCopies(Graph, MI, Move, /*IsMultiCopy=*/false);
  uint64_t Word = MI.getOperand(MI.getNumExplicitOperands() - 1).getImm();
  // The write names the first result and reaches the others through the index, which is why the
  // results must be contiguous. Its range is the number of elements.
  MachineInstr *Write = build(MI, RelativeMove, First)
                            .add(Index)
                            .add(MI.getOperand(2 * Count + 2))
                            .add(Value)
                            .addImm(Mod::RelativeRange.with(Word, Count));
  nameReachedRegs(*Write);
  return Erase;
}

// Emits the edges in front of MI in the order that sequentialize returns. That order is what
// protects the sources, so the loop must not skip ahead or regroup them.
void ZGPURegRewriter::emitTransferCopies(ZGPUXfrGraph &Graph, MachineInstr &MI, unsigned MoveOpcode,
                                         bool IsMultiCopy) {
  MachineBasicBlock &MBB = *MI.getParent();
  bool NoHalfTemp = Opts->DisableReserveHalfRegister;
  SmallVector<XfrEdge *, 8> Copies;
  bool UsedTemp = false;
  // A multi copy gets no temporary when no half register is reserved, while an insert is offered
  // HW_TREG16 even then.
  Graph.sequentialize(Copies, UsedTemp, IsMultiCopy && NoHalfTemp ? 0 : unsigned(ZGPU::HW_TREG16));
  for (XfrEdge *Copy : Copies) {
    assert(!Copy->SrcNode->IsMem && !Copy->DstNode->IsMem && "Invalid transfer graph node");
    Register Src = Copy->SrcNode->Reg, Dst = Copy->DstNode->Reg;
    if (Src == Dst)
      continue;
    // A swap is one instruction with two results: for Dst r1 and Src r2 it writes r1, r2 from r2,
    // r1, so neither value is lost and no temporary is needed.
    if (Copy->IsSwap) {
      bool IsFull = ZGPURegisterInfo::isFullPrecisionRegisterClass(TRI->getPhysRegClass(Dst));
      build(MI, IsFull ? ZGPU::ISWZrr : ZGPU::HISWZrr, Dst)
          .addReg(Src, RegState::Define)
          .addReg(Src)
          .addReg(Dst)
          .addImm(MoveOpcode)
          .addImm(Mod::ComponentX);
    } else if (NoHalfTemp && (Src == ZGPU::HW_TREG16 || Dst == ZGPU::HW_TREG16)) {
      // Without a reserved half register, HW_TREG16 can't be reached by an ordinary move, so these
      // copies are built separately with a conversion opcode.
      TII->buildTREG16Move(MBB, MI, Dst, Src, ZGPU::CVTr);
    } else {
      TII->buildHWRegMove(MBB, MI, Dst, MachineOperand::CreateReg(Src, false), MoveOpcode);
    }
  }
}

} // namespace zgpu
