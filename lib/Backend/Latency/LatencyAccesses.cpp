/*
 * Works out which registers an instruction reads and writes, each with a dependency type and a
 * cycle, and adds them to the Reads and Writes of a LatencyAccesses. Constructing that object runs
 * a temporary AccessCollector, whose constructor does all the work. It visits the form that the
 * LatencyInstr holds, and the overloads of collectReads and collectWrites for that form record the
 * accesses. Two audits, one for uses and one for definitions, are told which operands have been
 * dealt with and are finished last, so an overload reports operands that it leaves out on purpose
 * as well.
 */
#include "Backend/Latency/LatencyAccesses.h"

using namespace llvm;

namespace zgpu {

using Type = LatencyDepType;

/// Is the source reached through a0, or in local memory?
static bool isIndirectSrc(const MachineInstr &MI, unsigned Source) {
  using namespace ZGPU;
  if (isClass(MI, ZIC_MOV))
    return Source == 0 && hasFlag(MI, MOV_SourceThroughA0);
  if (isClass(MI, ZIC_ALU2))
    return Source < 2 && hasFlag(MI, Source ? ALU2_Source1ThroughA0 : ALU2_Source0ThroughA0);
  // Lets sources 0 and 2 through, which have flags here. Source 1 of a three-source instruction is
  // reported as direct.
  return isClass(MI, ZIC_ALU3) && Source % 2 == 0 &&
         hasFlag(MI, Source ? ALU3_Source2ThroughA0 : ALU3_Source0ThroughA0);
}

// Looks at the same sources as isIndirectSrc, but at the flags for local memory. In readSource
// this answer wins: such a source gets no range of registers.
static bool isLocalMemorySrc(const MachineInstr &MI, unsigned Source) {
  using namespace ZGPU;
  if (isClass(MI, ZIC_MOV))
    return Source == 0 && hasFlag(MI, MOV_LocalAtA0);
  if (isClass(MI, ZIC_ALU2))
    return Source < 2 && hasFlag(MI, Source ? ALU2_Source1LocalAtA0 : ALU2_Source0LocalAtA0);
  return isClass(MI, ZIC_ALU3) && Source % 2 == 0 &&
         hasFlag(MI, Source ? ALU3_Source2LocalAtA0 : ALU3_Source0LocalAtA0);
}

static bool isAddressRegister(unsigned Reg) { return Reg == ZGPU::HW_A0 || Reg == ZGPU::HW_A1; }

/// The first registers of the constant file have names of their own, apart from the others.
static unsigned getRegBehind(unsigned Reg, unsigned Distance) {
  // One behind C0_d is constFull(4), since 3 + 1 = 4, where adding to the enum value would give
  // some unrelated register. With a distance of zero the register keeps its own name.
  if (Distance && Reg >= ZGPU::C0_a && Reg <= ZGPU::C0_d)
    return ZGPU::constFull(Reg - ZGPU::C0_a + Distance);
  if (Distance && Reg >= ZGPU::HC0_a && Reg <= ZGPU::HC0_d)
    return ZGPU::constHalf(Reg - ZGPU::HC0_a + Distance);
  // Relies on registers that follow each other in the file having consecutive numbers.
  return Reg + Distance;
}

namespace {

class AccessCollector {
public:
  AccessCollector(LatencyAccesses &Accesses, const LatencyInstr &Instr)
      : Accesses(Accesses), MI(Instr.MI()), HiddenCycles(Instr.hiddenCycles()),
        UseAudit(MI, LatencyOperandAudit::Uses), DefAudit(MI, LatencyOperandAudit::Definitions) {
    // The type of the form picks the overloads at compile time. A new form therefore needs both a
    // collectReads and a collectWrites, or this doesn't compile.
    std::visit(
        [&](const auto &Form) {
          collectReads(Form);
          collectWrites(Form);
        },
        Instr.getForm());
    // Must come after both collections, when each operand has been recorded or skipped.
    UseAudit.finish();
    DefAudit.finish();
  }

private:
  using ALU = LatencyInstrALU;

  // Null registers and HW_AL0 to HW_AL7 are dropped here, so callers can pass on what an operand
  // names without a test of their own.
  void read(unsigned Reg, Type T, unsigned Cycle = 0) {
    if (!ZGPURegisterInfo::isNullRegister(Reg) && !(Reg >= ZGPU::HW_AL0 && Reg <= ZGPU::HW_AL7))
      Accesses.Reads.push_back({Reg, T, Cycle});
  }
  // The cycle of a write must lie within the instruction's hidden cycles, so callers that compute
  // one have to cap it. Only null registers are dropped here.
  void write(unsigned Reg, Type T, unsigned Cycle = 0, bool IsRelative = false) {
    assert(Cycle <= HiddenCycles && "cycle <= hiddenCycles");
    if (!ZGPURegisterInfo::isNullRegister(Reg))
      Accesses.Writes.push_back({Reg, T, Cycle, IsRelative});
  }

  /// Reads the registers of a hardware operand once.
  void readOperand(ZGPUTDOprnd Operand, Type T) {
    // The audit is told before the test, so an absent operand is reported as well. Immediates in
    // the range are passed over.
    UseAudit.skipRange(Operand);
    if (!Operand.isAbsent())
      for (unsigned I = Operand.First; I != Operand.End; ++I)
        if (MI.getOperand(I).isReg())
          read(MI.getOperand(I).getReg(), T);
  }

  /// Reads every register that is no result, implicit ones included.
  void readAll(Type T) {
    for (unsigned I = countLeadingDefs(); I != MI.getNumOperands(); ++I) {
      const MachineOperand &Op = MI.getOperand(I);
      if (!Op.isReg() || !Op.getReg() || Op.isDef())
        continue;
      UseAudit.skipTo(I);
      read(Op.getReg(), T);
    }
  }

  // Counts the explicit definitions at the front and stops at the first operand that is something
  // else. The readers start behind them.
  unsigned countLeadingDefs() const {
    unsigned Count = 0;
    while (Count != MI.getNumExplicitOperands() && MI.getOperand(Count).isReg() &&
           MI.getOperand(Count).isDef())
      ++Count;
    return Count;
  }

  /// Writes the results, each one or several registers from the named one on.
  void writeResults(Type T, unsigned NumRegs = 1, unsigned Mask = ~0u) {
    for (unsigned I = 0, Count = countLeadingDefs(); I != Count; ++I) {
      DefAudit.skipTo(I);
      // A clear bit means that this result isn't written: mask 5 keeps results 0 and 2. The audit
      // has heard of the operand by then. Results from 32 on have no bit and count as written,
      // which also avoids a shift by the full width.
      if (I < 32 && !(Mask >> I & 1))
        continue;
      for (unsigned K = 0; K != NumRegs; ++K)
        write(MI.getOperand(I).getReg() + K, T);
    }
  }

  // ALU.

  void collectReads(const ALU &Instr) {
    // A discarded instruction depends on nothing, so its operands are reported but none is
    // recorded.
    if (Instr.discarded) {
      UseAudit.skipRest();
      return;
    }
    // With a relative destination a0 decides which register is written, so it is read although it
    // stands on the destination's side.
    if (Instr.relativeDst) {
      assert(MI.getOperand(0).isReg() && MI.getOperand(1).isReg() &&
             MI.getOperand(1).getReg() == ZGPU::HW_A0 && MI.getOperand(2).isImm() &&
             "relative destination does not have expected shape");
      UseAudit.skipTo(1);
      read(ZGPU::HW_A0, Instr.srcType);
    }
    // Without a repeat and without relative addressing, the named registers are the whole story.
    // Otherwise each source is expanded by itself.
    if (!Instr.rpt && !ZGPUInstrInfo::isRelativeAddressing(MI))
      return readNamed(Instr);
    for (unsigned I = 0, Count = ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode()); I != Count; ++I)
      readSource(Instr, I);
  }

  /// Most instructions read the registers that they name, and no others.
  void readNamed(const ALU &Instr) {
    // The index where source 2 begins. If it begins at operand 4, operands up to 3 get srcType and
    // the rest src2Type. With equal types ~0u puts each operand below the border, and source 2
    // isn't looked up.
    const unsigned Source2 =
        Instr.src2Type == Instr.srcType ? ~0u : ZGPUInstrInfo::getSrcOprnd(MI, 2).First;
    for (unsigned I = countLeadingDefs(), End = MI.getNumExplicitOperands(); I != End; ++I)
      if (const MachineOperand &Op = MI.getOperand(I); Op.isReg() && Op.getReg())
        read(Op.getReg(), I < Source2 ? Instr.srcType : Instr.src2Type);
    UseAudit.skipRest();
  }

  void readSource(const ALU &Instr, unsigned Index) {
    const ZGPUTDOprnd Source = ZGPUInstrInfo::getSrcOprnd(MI, Index);
    const Type T = Index == 2 ? Instr.src2Type : Instr.srcType;
    UseAudit.skipRange(Source);
    if (Source.isAbsent())
      return;

    // A plain source is one register. One reached through a0 may be any of relLen registers, and a
    // length of zero means that it isn't known, which sends the source to readAnyConstant.
    unsigned Range = 1;
    if (isIndirectSrc(MI, Index) && !isLocalMemorySrc(MI, Index)) {
      assert(Source.size() == 3 && MI.getOperand(Source.First).isReg() &&
             "relative source does not have expected shape");
      Range = Instr.relLen;
    }
    // In an interpolation the mark of source 1 is for the slot.
    const bool Advances =
        ZGPUInstrInfo::getSrcRptFlag(MI, Index) && !(Index == 1 && MI.getOpcode() == ZGPU::BARYi);
    for (unsigned I = Source.First; I != Source.End; ++I) {
      const MachineOperand &Op = MI.getOperand(I);
      if (!Op.isReg())
        continue;
      // The address register is part of the source's operands but not of its range, so it is read
      // once and doesn't advance with the repeats.
      if (isAddressRegister(Op.getReg()))
        read(Op.getReg(), T);
      else if (Range)
        readRange(Instr, Op.getReg(), Range, Advances, T);
      else
        readAnyConstant(Op.getReg(), T);
    }
  }

  void readRange(const ALU &Instr, unsigned First, unsigned Range, bool Advances, Type T) {
    // Two registers from r on with one advancing repeat give r and r + 1 at the first cycle, then
    // r + 1 and r + 2 at the second. A register may thus be listed twice. A source that doesn't
    // advance is listed at the first cycle only.
    const unsigned Last = Advances ? ZGPUInstrInfo::getDestRptVal(MI) : 0;
    for (unsigned K = 0; K <= Last; ++K)
      for (unsigned J = 0; J != Range; ++J)
        read(getRegBehind(First, K + J), T, Instr.getCycle(K));
  }

  void readAnyConstant(unsigned Reg, Type T) {
    const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Reg);
    assert(ZGPURegisterInfo::isConstRegisterClass(RC) &&
           "only const reg relative addressing can have no range");
    // One entry stands for the whole half or full constant file. It is added directly, as it names
    // no real register that read could test.
    Accesses.Reads.push_back({ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC)
                                  ? LatencyReg::ANY_HALF_CONST_REG
                                  : LatencyReg::ANY_FULL_CONST_REG,
                              T});
  }

  void collectWrites(const ALU &Instr) {
    const unsigned NumDefs = countLeadingDefs();
    if (Instr.discarded) {
      DefAudit.skipTo(0);
      // The result is still listed, but with a type of NONE.
      write(MI.getOperand(0).getReg(), Type::NONE);
    } else if (Instr.dstCount) {
      for (unsigned I = 0; I != std::min(*Instr.dstCount, NumDefs); ++I) {
        DefAudit.skipTo(I);
        write(MI.getOperand(I).getReg(), Instr.dstType,
              std::min(Instr.vectorCycle * I, HiddenCycles));
      }
    } else if (ZGPUInstrInfo::isWMM(MI)) {
      // These instructions repeat each of their results, while the last case below repeats the
      // first one alone.
      for (unsigned I = 0; I != NumDefs; ++I)
        writeRepeated(Instr, I);
    } else if (Instr.relativeDst) {
      writeRelative(Instr);
    } else if (NumDefs) {
      writeRepeated(Instr, 0);
    }
  }

  void writeRepeated(const ALU &Instr, unsigned OpNum) {
    DefAudit.skipTo(OpNum);
    // A repeat of 2 writes three registers, hence the <=, each at the cycle of its own repetition.
    for (unsigned K = 0; K <= Instr.rpt; ++K)
      write(getRegBehind(MI.getOperand(OpNum).getReg(), K), Instr.dstType, Instr.getCycle(K));
  }

  void writeRelative(const ALU &Instr) {
    assert(Instr.relLen && "relative addressing writes must have a range");
    assert(!Instr.rpt && "relative destinations should not have rpt set");
    DefAudit.skipTo(0);
    // The value of a0 decides at run time which register is hit, so the whole range is listed and
    // marked as relative.
    for (unsigned K = 0; K != Instr.relLen; ++K)
      write(getRegBehind(MI.getOperand(0).getReg(), K), Instr.dstType, 0, /*IsRelative=*/true);
  }

  // Transcendental unit.

  void collectReads(const LatencyInstrEFU &Instr) {
    const ZGPUTDOprnd Source = ZGPUInstrInfo::getSrcOprnd(MI, 0);
    UseAudit.skipRange(Source);
    // A source without the repeat mark is the same register each time and is read once, while the
    // results still take rpt + 1 registers.
    const unsigned Last = ZGPUInstrInfo::getSrcRptFlag(MI, 0) ? Instr.rpt : 0;
    if (!Source.isAbsent() && MI.getOperand(Source.First).isReg())
      for (unsigned K = 0; K <= Last; ++K)
        read(getRegBehind(MI.getOperand(Source.First).getReg(), K), Type::EFU_SRC);
  }
  void collectWrites(const LatencyInstrEFU &Instr) { writeResults(Type::EFU_DST, Instr.rpt + 1); }

  // Flow.

  void collectReads(const LatencyInstrFlow &Instr) {
    if (MI.getOpcode() == ZGPU::CALL) {
      // The callee waits for everything before it starts.
      assert(MI.getOperand(0).isGlobal() && "MI().getOperand(0).isGlobal()");
      UseAudit.skipRest();
      return;
    }
    for (ZGPUTDOprnd Source : Instr.Sources)
      readOperand(Source, Type::FLOW_SRC);
    if (MI.getOpcode() == ZGPU::BRAC) // only keeps the register alive that it compares by itself
      UseAudit.skipRest();
  }
  // Flow instructions record no writes, so the definitions they may have are only reported.
  void collectWrites(const LatencyInstrFlow &) { DefAudit.skipRest(); }

  // Synchronisation.

  void collectReads(const LatencyInstrSync &) {
    if (!ZGPUInstrInfo::isAliasInstruction(MI))
      return;
    assert(ZGPUInstrInfo::isAliasRt(MI) &&
           "alias instructions other than alias.rt are not supported for latency");
    if (MI.getOpcode() == ZGPU::ALIAS)
      for (unsigned I = 0; I != ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode()); ++I)
        readOperand(ZGPUInstrInfo::getSrcOprnd(MI, I), Type::ALIAS_SRC);
  }
  void collectWrites(const LatencyInstrSync &) { DefAudit.skipRest(); }

  // Memory.

  void collectReads(const LatencyInstrLDST &Instr) { readAll(Instr.srcType); }
  void collectWrites(const LatencyInstrLDST &Instr) {
    // With several explicit results, the registers counted on from one could run into the next, so
    // the two ways of naming results must not meet. A count of zero means one register for each
    // result.
    assert((!Instr.numImplicitDstElements || countLeadingDefs() < 2) &&
           "load with implicit multi-def and explicit defs?");
    writeResults(Instr.dstType, std::max(Instr.numImplicitDstElements, 1u));
    // These loads also name results as implicit operands, which writeResults doesn't see because
    // it stops at the explicit ones.
    if (LDSTInstrInfo::isLDIB_BLK_GPR(MI) || LDSTInstrInfo::isLDIB_BLK_C(MI) ||
        LDSTInstrInfo::isLDCK(MI) || LDSTInstrInfo::isLDIBK(MI))
      for (const MachineOperand &Op : MI.implicit_operands()) {
        assert(Op.isDef() && "MI().getOperand(I).isDef()");
        write(Op.getReg(), Instr.dstType);
      }
  }

  // Ray tracing.

  void collectReads(const LatencyInstrRTU &) {
    for (unsigned I = 0; I != ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode()); ++I)
      readOperand(ZGPUInstrInfo::getSrcOprnd(MI, I), I ? Type::RTU_SRC12 : Type::RTU_SRC0);
    // Implicit operands may do no more than repeat registers that the instruction defines, so none
    // of them is recorded as a read.
    assert(all_of(MI.implicit_operands(),
                  [&](const MachineOperand &Op) { return MI.definesRegister(Op.getReg()); }) &&
           "MI().definesRegister(MI().getOperand(i).getReg())");
  }
  void collectWrites(const LatencyInstrRTU &) {
    constexpr unsigned NumResults = 5, FirstKept = 3;
    for (unsigned I = 0; I != NumResults; ++I) {
      assert(MI.getOperand(I).isReg() && MI.getOperand(I).isDef() && "MO.isDef()");
      DefAudit.skipTo(I);
      // Results 3 and 4 carry the relative mark although their registers are named outright, so
      // whoever reads that mark must expect it from here too.
      write(MI.getOperand(I).getReg(), Type::RTU_DST, 0, /*IsRelative=*/I >= FirstKept);
    }
  }

  void collectReads(const LatencyInstrTTU &) { readAll(Type::TTU_SRC); }
  void collectWrites(const LatencyInstrTTU &) {
    writeResults(Type::TTU_DST);
    // The unit also updates the block of registers that it is given.
    const ZGPUTDOprnd Block = ZGPUInstrInfo::getSrcOprnd(MI, 0);
    // These operands are sources, so readAll lists them as reads as well, and the audit of
    // definitions isn't told about them.
    for (unsigned I = Block.First; I != Block.End; ++I)
      write(MI.getOperand(I).getReg(), Type::TTU_DST);
  }

  // Textures.

  void collectReads(const LatencyInstrTEX &Instr) {
    readAll(Instr.srcType);
    // This read comes from a flag of the form and not from an operand, so no report to the audit
    // goes with it.
    if (Instr.readsA1)
      read(ZGPU::HW_A1, Instr.srcType);
  }
  void collectWrites(const LatencyInstrTEX &Instr) {
    writeResults(Instr.dstType, 1, Instr.writeMask);
  }

  // Pseudo instructions.

  void collectReads(const LatencyInstrPseudo &Instr) {
    // Goes through all operands, implicit ones included, and asks each whether it is a use.
    // Nothing is assumed about where the definitions stand.
    for (unsigned I = 0; I != MI.getNumOperands(); ++I)
      if (const MachineOperand &Op = MI.getOperand(I); Op.isReg() && Op.getReg() && Op.isUse()) {
        UseAudit.skipTo(I);
        read(Op.getReg(), Instr.ReadType);
      }
  }
  void collectWrites(const LatencyInstrPseudo &Instr) {
    for (unsigned I = 0; I != MI.getNumOperands(); ++I)
      if (const MachineOperand &Op = MI.getOperand(I); Op.isReg() && Op.getReg() && Op.isDef()) {
        DefAudit.skipTo(I);
        write(Op.getReg(), Instr.WriteType);
      }
  }

  LatencyAccesses &Accesses;
  // Declared ahead of the audits, which are constructed from it: members are initialised in the
  // order of their declaration.
  const MachineInstr &MI;
  const unsigned HiddenCycles;
  LatencyOperandAudit UseAudit, DefAudit;
};

} // namespace

// The temporary fills this object and is gone at the end of the statement. Reads and Writes exist
// by then, as members are constructed before the body runs.
LatencyAccesses::LatencyAccesses(const LatencyInstr &Instr) { AccessCollector(*this, Instr); }

} // namespace zgpu
