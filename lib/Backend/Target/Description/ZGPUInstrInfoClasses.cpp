//===- ZGPUInstrInfoClasses.cpp - Which instruction is it? ----------------===//
//
// Moves, arithmetic, flow, synchronisation and pseudo instructions. Each answer is a test of flags
// or of the opcode's family.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/CodeGen/MachineBasicBlock.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;
using namespace llvm::ZGPU::Family;

namespace zgpu {

static bool isOneOf(const MachineInstr &MI, std::initializer_list<unsigned> Opcodes) {
  return is_contained(Opcodes, MI.getOpcode());
}

//===----------------------------------------------------------------------===//
// Classes
//===----------------------------------------------------------------------===//

bool ZGPUInstrInfo::isTexEFUOrLoadStore(const MachineInstr &MI) {
  return isClass(MI, ZGPU::ZIC_TEX) || isClass(MI, ZGPU::ZIC_EFU) || isClass(MI, ZGPU::ZIC_LDST);
}

bool ZGPUInstrInfo::isPseudoInstruction(const MachineInstr &MI) {
  return !MI.isInlineAsm() && getInstrClass(MI) == ZGPU::ZIC_FAKE;
}

/// The class of MI, or of what a VECTORr does with each component.
static ZGPU::ZGPUInstrClass getElementClass(const MachineInstr &MI) {
  if (!ZGPUInstrInfo::isVectorR(MI))
    return ZGPUInstrInfo::getInstrClass(MI);
  return ZGPUInstrInfo::getInstrClass(MI.getOperand(MI.getNumExplicitOperands() - 3).getImm());
}

bool ZGPUInstrInfo::isALU2OrVector(const MachineInstr &MI) {
  return getElementClass(MI) == ZGPU::ZIC_ALU2;
}
bool ZGPUInstrInfo::isALU3OrVector(const MachineInstr &MI) {
  return getElementClass(MI) == ZGPU::ZIC_ALU3;
}

bool ZGPUInstrInfo::isSingleDefALU(const MachineInstr &MI) {
  return isMovOrALUInstruction(MI) && getNumDefs(MI) == 1;
}

bool ZGPUInstrInfo::isInitialInstruction(unsigned Opcode) {
  return isFamily(Opcode, IBARY, ICONST, ITEX, ITEXMUL);
}

//===----------------------------------------------------------------------===//
// Moves
//===----------------------------------------------------------------------===//

bool ZGPUInstrInfo::isMoveToAddrReg(const MachineInstr &MI) { return isFamily(MI, HIMOVA, IMOVA); }
bool ZGPUInstrInfo::isMOVS(const MachineInstr &MI) {
  return isFamily(MI, FMOVS, HFMOVS, HIMOVS, IMOVS);
}
bool ZGPUInstrInfo::isMOVSra(const MachineInstr &MI) {
  return isMOVS(MI) && ZGPU::getForm(MI.getOpcode()) == "ra";
}
bool ZGPUInstrInfo::isMultiCopy(const MachineInstr &MI) {
  return isFamily(MI, MULTICOPY2, MULTICOPY3, MULTICOPY4);
}
bool ZGPUInstrInfo::isGetCycle(const MachineInstr &MI) {
  return isFamily(MI, GETCYCLE32, GETCYCLE64);
}
bool ZGPUInstrInfo::isGetFiberID(const MachineInstr &MI) {
  return isFamily(MI, GETFIBERID, GETFIBERID16);
}

bool ZGPUInstrInfo::isVirtualGPRCopy(const MachineInstr &MI) {
  if (!MI.isCopy() && !isOneOf(MI, {ZGPU::FMOVrr, ZGPU::HFMOVrr, ZGPU::IMOVrr, ZGPU::HIMOVrr}))
    return false;
  return all_of(ArrayRef<unsigned>{0, 1}, [&](unsigned I) {
    const MachineOperand &Op = MI.getOperand(I);
    return Op.isReg() && Op.getReg().isVirtual() &&
           ZGPURegisterInfo::isAnyGPRRegisterClass(getRegClassOfReg(MI, Op.getReg()));
  });
}

bool ZGPUInstrInfo::isRelativeAddressing(const MachineInstr &MI) {
  using namespace ZGPU;
  if (isMoveToAddrReg(MI) || isMoveToA1(MI))
    return true;
  // A source in local memory at a0 plus an offset also has the flag for a0.
  return (isClass(MI, ZIC_MOV) && hasAnyFlag(MI, MOV_SourceThroughA0, MOV_ResultThroughA0)) ||
         (isClass(MI, ZIC_ALU2) && isALU2RelativeAddressing(MI)) ||
         (isClass(MI, ZIC_ALU3) && isALU3RelativeAddressing(MI));
}

bool ZGPUInstrInfo::hasLocalMemoryOperand(const MachineInstr &MI) {
  using namespace ZGPU;
  return (isClass(MI, ZIC_MOV) && hasAnyFlag(MI, MOV_LocalAtA0, MOV_LocalAtImm)) ||
         (isClass(MI, ZIC_ALU2) && hasAnyFlag(MI, ALU2_Source0LocalAtA0, ALU2_Source1LocalAtA0,
                                              ALU2_Source0LocalAtImm, ALU2_Source1LocalAtImm)) ||
         (isClass(MI, ZIC_ALU3) && hasAnyFlag(MI, ALU3_Source0LocalAtA0, ALU3_Source2LocalAtA0,
                                              ALU3_Source0LocalAtImm, ALU3_Source2LocalAtImm));
}

//===----------------------------------------------------------------------===//
// Arithmetic with two sources
//===----------------------------------------------------------------------===//

#define ALU2_WITH_ISA(Name, ...)                                                                   \
  bool ZGPUInstrInfo::Name(const MachineInstr &MI) {                                               \
    return isClass(MI, ZGPU::ZIC_ALU2) && hasISAOpcode(MI, __VA_ARGS__);                           \
  }
ALU2_WITH_ISA(isScalarCompare, 5, 20, 21)
ALU2_WITH_ISA(isMinMax, 1, 2, 22, 23, 24, 25)
ALU2_WITH_ISA(isIntAdd, 16, 17)
ALU2_WITH_ISA(isIntSub, 18, 19)
ALU2_WITH_ISA(isIntMul, 48, 49, 50)
ALU2_WITH_ISA(isShiftInstruction, 54, 55, 56)
#undef ALU2_WITH_ISA

bool ZGPUInstrInfo::isALU2RelativeAddressing(const MachineInstr &MI) {
  assert(isClass(MI, ZGPU::ZIC_ALU2) && "Not ALU2 instructions");
  return hasAnyFlag(MI, ZGPU::ALU2_Source0ThroughA0, ZGPU::ALU2_Source1ThroughA0);
}

/// A set of hardware opcodes, one bit for each.
template <typename... Ts> static constexpr uint64_t numbers(Ts... Ns) {
  return ((1ull << Ns) | ...);
}

bool ZGPUInstrInfo::isALU2RelFormCandidate(unsigned ISAOpcode, unsigned Source) {
  constexpr uint64_t Candidates =
      numbers(0, 1, 2, 3, 5, 7, 16, 17, 20, 21, 22, 23, 24, 25, 33, 34, 48, 49, 54, 55);
  return Source < 2 && ISAOpcode < 64 && Candidates >> ISAOpcode & 1;
}

bool ZGPUInstrInfo::isInterpolationInstr(const MachineInstr &MI) {
  return isFamily(MI, BARY, FLAT, LDLV);
}

bool ZGPUInstrInfo::isByteMaskAnd(const MachineInstr &MI) {
  if (!isOneOf(MI, {ZGPU::ANDri, ZGPU::HANDri}))
    return false;
  const MachineOperand &Mask = MI.getOperand(2);
  return Mask.isImm() && Mask.getImm() == 255 && !getSrcModifier(MI, 0) && !getSrcModifier(MI, 1);
}

//===----------------------------------------------------------------------===//
// Arithmetic with three sources
//===----------------------------------------------------------------------===//

unsigned ZGPUInstrInfo::getMMAD32Rpt(const MachineInstr &MI) {
  assert(isMMAD32Instruction(MI) && "cannot get MMAD32 rpt value for non-MMAD32 instruction");
  return ZGPU::getFlagsField(getTSFlags(MI), ZGPU::ALU3_MatrixVariantLow, 2);
}

bool ZGPUInstrInfo::isNonMatrixMAD(const MachineInstr &MI) {
  return isMADInstruction(MI) && !isMMAD32Instruction(MI) && !hasISAOpcode(MI, 1, 3);
}

bool ZGPUInstrInfo::isALU3RelativeAddressing(const MachineInstr &MI) {
  assert(isClass(MI, ZGPU::ZIC_ALU3) && "Not ALU3 instructions");
  return hasAnyFlag(MI, ZGPU::ALU3_Source0ThroughA0, ZGPU::ALU3_Source2ThroughA0);
}

bool ZGPUInstrInfo::isALU3RelFormCandidate(unsigned ISAOpcode, unsigned Source, bool LocalForm) {
  constexpr uint64_t Candidates = numbers(2, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 29);
  return (LocalForm || Source == 0 || Source == 2) && ISAOpcode < 64 && Candidates >> ISAOpcode & 1;
}

bool ZGPUInstrInfo::isALU3ShiftGroupOp(const MachineInstr &MI, bool WithoutAND) {
  unsigned Opcode = MI.getOpcode();
  if (isVectorR(MI))
    Opcode = MI.getOperand(MI.getNumExplicitOperands() - 3).getImm();
  const unsigned ISA = getISAOpcodeByOpcode(Opcode);
  return getInstrClass(Opcode) == ZGPU::ZIC_ALU3 && ISA >= 24 && ISA <= (WithoutAND ? 27 : 28);
}

/// Is the second source and the third a register?
static bool endsInRR(const MachineInstr &MI) {
  StringRef Form = ZGPU::getForm(MI.getOpcode());
  return Form == "arr" || Form == "irr" || Form == "rrr";
}
bool ZGPUInstrInfo::isDP2ACCrrForm(const MachineInstr &MI) {
  return isFamily(MI, DP2ACC) && endsInRR(MI);
}
bool ZGPUInstrInfo::isDP4ACCrrForm(const MachineInstr &MI) {
  return isFamily(MI, DP4ACC) && endsInRR(MI);
}

bool ZGPUInstrInfo::isMAD32x16Form(const MachineInstr &MI) {
  return isFamily(MI, MAD32U16, MAD32F16, MAD32BF16) && !hasLocalMemoryOperand(MI);
}

bool ZGPUInstrInfo::isWMM(const MachineInstr &MI) { return isFamily(MI, FWMM, HFWMM); }
bool ZGPUInstrInfo::isWMMAccu(const MachineInstr &MI) {
  return isOneOf(MI, {ZGPU::FWMMaccu, ZGPU::HFWMMaccu});
}

/// Are all sources registers or immediates?
static bool isBaseForm(unsigned Opcode) {
  return ZGPU::getForm(Opcode).find_first_not_of("ri") == StringRef::npos;
}
bool ZGPUInstrInfo::isFMADBaseForm(unsigned Opcode) {
  return isFamily(Opcode, FMAD16, FMAD32) && isBaseForm(Opcode);
}
bool ZGPUInstrInfo::isFADDBaseForm(unsigned Opcode) {
  return isFamily(Opcode, FADD) && isBaseForm(Opcode);
}
bool ZGPUInstrInfo::isFMULBaseForm(unsigned Opcode) {
  return isFamily(Opcode, FMUL) && isBaseForm(Opcode);
}
bool ZGPUInstrInfo::isFADDMUL2Form(unsigned Opcode) {
  return isFamily(Opcode, FADDMUL2) && isBaseForm(Opcode);
}
bool ZGPUInstrInfo::isFADDDIV2Form(unsigned Opcode) {
  return isFamily(Opcode, FADDDIV2) && isBaseForm(Opcode);
}

//===----------------------------------------------------------------------===//
// Flow, synchronisation and pseudo instructions
//===----------------------------------------------------------------------===//

bool ZGPUInstrInfo::isKill(const MachineInstr &MI) {
  return MI.isKill() || MI.getOpcode() == ZGPU::KILLFIBER;
}
bool ZGPUInstrInfo::isLocalFence(const MachineInstr &MI) {
  return isOneOf(MI, {ZGPU::FENCE, ZGPU::FENCEl, ZGPU::FENCElr, ZGPU::FENCElw});
}
bool ZGPUInstrInfo::isGlobalFence(const MachineInstr &MI) {
  return isOneOf(MI, {ZGPU::FENCE, ZGPU::FENCEg, ZGPU::FENCEgr, ZGPU::FENCEgw});
}
bool ZGPUInstrInfo::isAliasInstruction(const MachineInstr &MI) {
  return isClass(MI, ZGPU::ZIC_SYNC) && hasISAOpcode(MI, 8);
}
bool ZGPUInstrInfo::isSubgroupArithPseudo(const MachineInstr &MI) {
  return isFamily(MI, FPSEUDO_SUBG_ARITH, HFPSEUDO_SUBG_ARITH, HIPSEUDO_SUBG_ARITH,
                  IPSEUDO_SUBG_ARITH, LPSEUDO_SUBG_ARITH);
}
bool ZGPUInstrInfo::isCombineInstruction(const MachineInstr &MI) {
  return isFamily(MI, COMBINEVEC2, COMBINEVEC3, COMBINEVEC4);
}
unsigned FakeInstrInfo::getCOMBINESize(const MachineInstr &MI) {
  return ZGPUInstrInfo::isCombineInstruction(MI) ? MI.getOpcode() - ZGPU::COMBINEVEC2 + 2 : 0;
}
bool ZGPUInstrInfo::isExtendRegUseInstruction(const MachineInstr &MI) {
  return isFamily(MI, EXTENDREGUSE, EXTENDREGUSE2, EXTENDREGUSE3, EXTENDREGUSE4);
}

bool ZGPUInstrInfo::isInsertOpcode(unsigned Opcode) {
  return isFamily(Opcode, FINSERT, HFINSERT, HIINSERT, IINSERT);
}
unsigned ZGPUInstrInfo::getInsertLength(const MachineInstr &MI) {
  assert(isInsert(MI) && "non-insert instruction passed to getInsertLength");
  return (MI.getNumExplicitOperands() - 4) / 2;
}

bool ZGPUInstrInfo::isUSHFLOpcode(unsigned Opcode) { return isFamily(Opcode, USHFL16, USHFL32); }

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

/// The opcode of the first terminator, 0 when there is none.
static unsigned getFirstTerminatorOpcode(const MachineBasicBlock &MBB) {
  auto First = MBB.getFirstTerminator();
  return First == MBB.end() ? 0 : First->getOpcode();
}

bool ZGPUInstrInfo::blockEndsWithPreambleMarker(const MachineBasicBlock &MBB) {
  return isFamily(getFirstTerminatorOpcode(MBB), SHPS, SHPE);
}
bool ZGPUInstrInfo::blockEndsWithGetOneOrLast(const MachineBasicBlock &MBB) {
  return isFamily(getFirstTerminatorOpcode(MBB), GETONE, GETLAST, GETLAST_MULTI);
}

bool ZGPUInstrInfo::endsWithReturn(const MachineBasicBlock &MBB) {
  for (const MachineInstr &MI : reverse(MBB))
    if (MI.getOpcode() != ZGPU::NOP)
      return MI.isReturn();
  return false;
}

} // namespace zgpu
