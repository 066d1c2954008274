/*
 * Describes a machine instruction by the one variant form that tells the latency model which unit
 * runs it, how many cycles it takes and with which access types it touches registers. The form is
 * picked from the instruction class, and its constructor reads modifiers and operands once, so
 * later queries only look at stored fields. An ALU form starts from defaults that later steps
 * override, so the order of those steps matters. The audit at the end is separate: a cursor over
 * the operands of one direction that reports each register operand its user passed over.
 */
#include "Backend/Latency/LatencyInstr.h"
#include "Foundation/Chips.h"
#include "Foundation/Messages.h"

using namespace llvm;

namespace zgpu {

using Type = LatencyDepType;

//===----------------------------------------------------------------------===//
// ALU
//===----------------------------------------------------------------------===//

LatencyInstrALU::LatencyInstrALU(const MachineInstr &MI, bool InEarlyPreamble) {
  const bool IsBARY = MI.getOpcode() == ZGPU::BARYi;
  if (IsBARY && MI.getOperand(0).getReg() == ZGPU::HW_R63) {
    discarded = true;
    // hiddenCycles() multiplies by this, so the discarded interpolation takes no time. The early
    // return leaves the repeat count and the types at their defaults.
    vectorCycle = 0;
    return;
  }

  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const unsigned Repeat = Mod::RepeatCount.get(Mods);
  const bool CanCarryNops = isClass(MI, ZGPU::ZIC_ALU2) || isClass(MI, ZGPU::ZIC_ALU3);
  // hiddenCycles() counts repeats alone, so nops merged into an instruction without repeats would
  // be missing from its length.
  assert((Repeat || IsBARY || !CanCarryNops || !Mod::NopCount.get(Mods)) &&
         "merged nops should not be present before nop inserter");
  // Has to come before countResults(), which replaces the count for instructions that name several
  // results.
  rpt = Repeat;
  relLen = Mod::RelativeRange.get(Mods);
  relativeDst = ZGPUInstrInfo::isMovRelativeDst(MI);

  chooseTypes(MI, InEarlyPreamble);
  countResults(MI);
  // With (rpt3), repeats 0 and 1 run in cycle 0, 2 and 3 in cycle 1, and hiddenCycles() gives 1 +
  // (3 >> 1) = 2. The test is on Repeat, not rpt, so a count derived from named results doesn't
  // turn packing on.
  halfPacked = Repeat && getTargetFeatureFlag(ChipFlag::ZF_PACKS_HALF_REPEATS) &&
               !ZGPUInstrInfo::isRelativeAddressing(MI) && ZGPUInstrInfo::isHalfPrecisionDst(MI) &&
               ZGPUInstrInfo::isHalfPrecisionSrc(MI, 0);
}

void LatencyInstrALU::chooseTypes(const MachineInstr &MI, bool InEarlyPreamble) {
  const bool IsAddressMove = ZGPUInstrInfo::isMoveToAddrReg(MI) || ZGPUInstrInfo::isMoveToA1(MI);
  // Such a move counts for both ALUs at once. It keeps vectorCycle at 1, so unlike a purely scalar
  // instruction it still takes time on the vector ALU.
  if (InEarlyPreamble && IsAddressMove && !getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS) &&
      getTargetFeatureFlag(ChipFlag::ZF_ADDRESS_MOVE_USES_BOTH_ALUS)) {
    dstType = Type::ALU_SALU_DST;
    srcType = src2Type = Type::ALU_SALU_SRC;
  } else if (ZGPUInstrInfo::isUniformCapable(MI, InEarlyPreamble)) {
    // With 0 here, getCycle() puts every repeat in cycle 0 and hiddenCycles() is 0, whatever rpt
    // says.
    vectorCycle = 0;
    dstType = Type::SALU_DST;
    srcType = src2Type = Type::SALU_SRC;
  }
  // Comes last because it overrides src2Type. The check makes sure that no scalar type is lost
  // that way.
  if (ZGPUInstrInfo::isMADInstruction(MI)) {
    assert(srcType == Type::ALU_SRC && "cannot have SALU MAD");
    src2Type = Type::ALU_MAD_SRC2;
  }
}

void LatencyInstrALU::countResults(const MachineInstr &MI) {
  using namespace ZGPU::Family;
  if (isFamily(MI, CSWZ, FSWZ, HFSWZ, HISWZ, ISWZ, GETCYCLE64)) {
    // One less than the number of results, as for a real repeat: two results take 1 + 1 = 2
    // cycles.
    rpt = 1;
    dstCount = 2;
  } else if (isFamily(MI, FGAT, FSCT, HFGAT, HFSCT, HIGAT, HISCT, IGAT, ISCT)) {
    rpt = 3;
    dstCount = 4;
  } else if (isFamily(MI, MOVMSK)) {
    // One register holds the mask of 32 fibers; the null registers behind them aren't written.
    dstCount = 4;
    // Tries operands 1 to 3 and stops at the first null one. If operand 2 is null, rpt ends at 1
    // and the instruction takes 2 cycles, while dstCount still covers all four named operands.
    for (rpt = 0; rpt != 3 && !ZGPURegisterInfo::isNullRegister(MI.getOperand(rpt + 1).getReg());)
      ++rpt;
  }
}

//===----------------------------------------------------------------------===//
// The other units
//===----------------------------------------------------------------------===//

LatencyInstrEFU::LatencyInstrEFU(const MachineInstr &MI)
    : rpt(Mod::RepeatCount.get(ZGPUInstrInfo::getInstrModifiers(MI))) {}

static unsigned getFlowCycles(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::NOP:
    // Only the low eight bits count, and 0 is still one cycle: an operand of 5 takes 6 cycles, and
    // the longest nop takes 256.
    return (MI.getOperand(0).getImm() & 0xFF) + 1;
  case ZGPU::CALL:
    // Equal to MAX_CYCLE_LATENCY, the longest requirement that is counted in cycles.
    return 7;
  default:
    return 1;
  }
}

LatencyInstrFlow::LatencyInstrFlow(const MachineInstr &MI)
    : Cycles(getFlowCycles(MI)), Sources{ZGPUInstrInfo::getSrcOprnd(MI, 0),
                                         ZGPUInstrInfo::getSrcOprnd(MI, 1)} {}

LatencyInstrLDST::LatencyInstrLDST(const MachineInstr &MI) {
  assert(!LDSTInstrInfo::isRTUInstruction(MI) &&
         "LatencyInstrLDST cannot be used for RTU instructions");
  assert(!LDSTInstrInfo::isTTUInstruction(MI) &&
         "LatencyInstrLDST cannot be used for TTU instructions");

  // An atomic both reads and writes, so it sets both flags.
  auto AccessLocalMemory = [&] {
    const bool IsAtomic = ZGPUInstrInfo::isAtomicInstruction(MI);
    readsLM = IsAtomic || ZGPUInstrInfo::isMemoryReadInstruction(MI);
    writesLM = IsAtomic || LDSTInstrInfo::isStore(MI);
  };
  auto SetTypes = [&](Type Src, Type Dst) {
    srcType = Src;
    dstType = Dst;
  };

  switch (ZGPUInstrInfo::getAddressSpace(MI)) {
  case LocalAddress:
    SetTypes(Type::LDST_LOCAL_SRC, Type::LDST_LOCAL_DST);
    AccessLocalMemory();
    break;
  case GlobalAddress:
  case PrivateAddress:
    SetTypes(Type::LDST_GLOBAL_SRC, Type::LDST_GLOBAL_DST);
    break;
  // A generic address may point to local memory, so the local flags are needed here as well.
  case GenericAddress:
    SetTypes(Type::LDST_GENERIC_SRC, Type::LDST_GENERIC_DST);
    AccessLocalMemory();
    break;
  // Constant memory has no types of its own: the stores borrow the local ones, without setting the
  // local memory flags, and the loads the global ones.
  case ConstantAddress:
    if (LDSTInstrInfo::isSTOREc(MI) || LDSTInstrInfo::isSTOREsc(MI))
      SetTypes(Type::LDST_LOCAL_SRC, Type::LDST_LOCAL_DST);
    else if (LDSTInstrInfo::isLDCK(MI) || LDSTInstrInfo::isLDGK(MI) || LDSTInstrInfo::isLDIBK(MI) ||
             LDSTInstrInfo::isLDIB_BLK_C(MI))
      SetTypes(Type::LDST_GLOBAL_SRC, Type::LDST_GLOBAL_DST);
    else
      llvm_unreachable("unknown const mem instruction type");
    break;
  default:
    llvm_unreachable("unhandled mem type");
  }

  blockLoadLM = hasISAOpcode(MI, 7) || LDSTInstrInfo::isLDIB_BLK_LM(MI);
  if (LDSTInstrInfo::isScalarLoad(MI)) {
    // 0 is reserved for loads that name all their registers, so a count of zero here would be
    // misread.
    numImplicitDstElements = ZGPUInstrInfo::getMemNumComponents(MI);
    assert(numImplicitDstElements && "load with zero length implicit multi-def");
  }
}

LatencyInstrTEX::LatencyInstrTEX(const MachineInstr &MI)
    : readsA1(ZGPUInstrInfo::usesA1Register(MI)),
      writeMask(Mod::Components.get(ZGPUInstrInfo::getInstrModifiers(MI))) {
  // ITEX and ITEXMUL get here too, from the fake class. The types matter later: an ITEX result may
  // overwrite an ITEX source without a wait, but not a TEX source.
  const bool IsInitial = !ZGPUInstrInfo::isTextureInstruction(MI);
  srcType = IsInitial ? Type::ITEX_SRC : Type::TEX_SRC;
  dstType = IsInitial                             ? Type::ITEX_DST
            : TEXInstrInfo::isDerivOrInfoInst(MI) ? Type::TEX_INFO_DST
                                                  : Type::TEX_DST;
}

LatencyInstrPseudo::LatencyInstrPseudo(const MachineInstr &MI) {
  // The other pseudo instructions keep NONE, an access that nobody has to wait for.
  if (!MI.isInlineAsm())
    return;
  ReadType = Type::INLINEASM_SRC;
  WriteType = Type::INLINEASM_DST;
}

//===----------------------------------------------------------------------===//
// The instruction
//===----------------------------------------------------------------------===//

static LatencyInstr::Form classify(const MachineInstr &MI, bool InEarlyPreamble) {
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_FLOW:
    return LatencyInstrFlow(MI);
  case ZGPU::ZIC_MOV:
  case ZGPU::ZIC_ALU2:
  case ZGPU::ZIC_ALU3:
    return LatencyInstrALU(MI, InEarlyPreamble);
  case ZGPU::ZIC_EFU:
    return LatencyInstrEFU(MI);
  case ZGPU::ZIC_TEX:
    return LatencyInstrTEX(MI);
  case ZGPU::ZIC_LDST:
    // Both tests must precede the LDST form, whose constructor rejects these instructions.
    if (LDSTInstrInfo::isRTUInstruction(MI))
      return LatencyInstrRTU();
    if (LDSTInstrInfo::isTTUInstruction(MI))
      return LatencyInstrTTU();
    return LatencyInstrLDST(MI);
  case ZGPU::ZIC_SYNC:
    return LatencyInstrSync();
  case ZGPU::ZIC_FAKE:
    switch (MI.getOpcode()) {
    case ZGPU::ITEX:
    case ZGPU::ITEXMUL:
      return LatencyInstrTEX(MI);
    case TargetOpcode::INLINEASM:
    case ZGPU::IBARY:
    case ZGPU::ICONST:
    case ZGPU::PROFILEREGIONSTART:
    case ZGPU::PROFILEREGIONEND:
      return LatencyInstrPseudo(MI);
    }
    break;
  default:
    break;
  }
  llvm_unreachable("unsupported opcode for LatencyInstr");
}

// Keeps a reference, so MI must outlive this object. The form is computed once and doesn't follow
// later changes to MI.
LatencyInstr::LatencyInstr(const MachineInstr &MI, bool InEarlyPreamble)
    : Instr(MI), What(classify(MI, InEarlyPreamble)) {}

void LatencyOperandAudit::checkNoneMissed(unsigned End) const {
  for (unsigned I = Next; I < End; ++I) {
    const MachineOperand &Op = MI.getOperand(I);
    // Immediates, register 0 and operands of the other direction need no handling.
    if (!Op.isReg() || !Op.getReg() || Op.isDef() != Which)
      continue;
    MI.print(messages());
    messages() << "  Missed handling MIR register operand " << I << " for latency!\n";
    assert(false);
  }
}

// With Next at 2, skipping operand 4 checks 2 and 3 and moves Next to 5. Skipping 4 again then
// fails, as would any operand that lies behind the cursor.
void LatencyOperandAudit::skip(unsigned Start, unsigned End) {
  assert(End > Next && "end >= start");
  checkNoneMissed(Start);
  Next = End;
}

} // namespace zgpu
