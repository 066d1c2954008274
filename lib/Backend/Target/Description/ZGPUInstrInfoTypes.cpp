//===- ZGPUInstrInfoTypes.cpp - Data types, precision and constants -------===//
//
// A data type is one of the codes of ZGPU::DataType. Plain moves and arithmetic have theirs in the
// target flags. A conversion has two in the immediate before the modifier word: the result's in
// byte 0 and the source's in byte 1.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/MC/MCInst.h"

using namespace llvm;

namespace zgpu {

static const CompileOptions &getOptions(const MachineInstr &MI) {
  return getTargetMachine(*MI.getMF()).getCompileOptions();
}

//===----------------------------------------------------------------------===//
// Types
//===----------------------------------------------------------------------===//

StringRef ZGPUInstrInfo::getDataTypeName(unsigned Type) {
  static constexpr const char *Names[] = {"f16", "f32", "u16",   "u32",
                                          "s16", "s32", "s8_16", "s8_32"};
  return Type < std::size(Names) ? Names[Type] : "invalid";
}

unsigned ZGPUInstrInfo::getMovSrcType(const MachineInstr &MI) {
  if (isConvertInstruction(MI))
    return getPenultimateOperandImm(MI) >> 8 & 0xFF;
  return isMovInstruction(MI) ? ZGPU::getFlagsField(getTSFlags(MI), 17, 3) : ZGPU::NoDataType;
}

unsigned ZGPUInstrInfo::getMovDstType(const MachineInstr &MI) {
  if (isConvertInstruction(MI))
    return getPenultimateOperandImm(MI) & 0xFF;
  return getMovSrcType(MI);
}

unsigned ZGPUInstrInfo::getMovSrcTypeMC(const MCInst &MI) {
  const uint64_t Flags = getTSFlags(MI.getOpcode());
  if (getInstrClass(MI.getOpcode()) != ZGPU::ZIC_MOV)
    return ZGPU::NoDataType;
  if (ZGPU::hasFlag(Flags, ZGPU::MOV_Conversion))
    return MI.getOperand(MI.getNumOperands() - 2).getImm() >> 8 & 0xFF;
  return ZGPU::getFlagsField(Flags, 17, 3);
}

unsigned ZGPUInstrInfo::getResultDataType(const MachineInstr &MI) {
  switch (getInstrClass(MI)) {
  case ZGPU::ZIC_MOV:
    return getMovSrcType(MI);
  case ZGPU::ZIC_ALU2:
  case ZGPU::ZIC_ALU3:
    return ZGPU::getFlagsField(getTSFlags(MI), 14, 3);
  case ZGPU::ZIC_EFU: {
    OprndInfoList Source = getSrcOprndInfoList(MI, 0);
    if (!Source.empty() && Source[0].kind == ZGPUOprndInfo::Register &&
        (ZGPURegisterInfo::classSupportsScalarType(Source[0].trc, MVT::i32) ||
         ZGPURegisterInfo::classSupportsScalarType(Source[0].trc, MVT::f32)))
      return ZGPU::F32;
    return isHalfPrecisionSrc(MI, 0) ? unsigned(ZGPU::F16) : ZGPU::NoDataType;
  }
  default:
    return LDSTInstrInfo::getDataTypeByOpcode(MI.getOpcode());
  }
}

unsigned ZGPUInstrInfo::getCvtType(unsigned Bits, bool IsSigned) {
  switch (Bits) {
  case 8:
    return IsSigned ? ZGPU::S8_32 : ZGPU::S8_16;
  case 16:
    return IsSigned ? ZGPU::S16 : ZGPU::U16;
  case 32:
    return IsSigned ? ZGPU::S32 : ZGPU::U32;
  }
  llvm_unreachable("no such type for cvt");
}

/// The two types of a conversion; both NoDataType for other instructions.
static std::pair<unsigned, unsigned> getConversion(const MachineInstr &MI) {
  if (!ZGPUInstrInfo::isConvertInstruction(MI))
    return {ZGPU::NoDataType, ZGPU::NoDataType};
  return {ZGPUInstrInfo::getMovDstType(MI), ZGPUInstrInfo::getMovSrcType(MI)};
}

bool ZGPUInstrInfo::isIntegerMove(const MachineInstr &MI) {
  auto [Dst, Src] = getConversion(MI);
  return Dst >= 2 && Dst <= 5 && Src >= 2 && Src <= 7;
}

bool ZGPUInstrInfo::isCvt32To16Int(const MachineInstr &MI) {
  auto [Dst, Src] = getConversion(MI);
  return (Dst == ZGPU::U16 || Dst == ZGPU::S16) && (Src == ZGPU::U32 || Src == ZGPU::S32);
}

bool ZGPUInstrInfo::isCvtF32ToF16(const MachineInstr &MI) {
  return getConversion(MI) == std::pair<unsigned, unsigned>(ZGPU::F16, ZGPU::F32);
}

bool ZGPUInstrInfo::isPairedTypeConversion(const MachineInstr &MI) {
  auto [Dst, Src] = getConversion(MI);
  if (Dst == ZGPU::NoDataType)
    return false;
  if (getTargetFeatureFlag(ChipFlag::ZF_CONVERTS_FROM_CONSTANTS)) {
    const MachineOperand &Source = MI.getOperand(1);
    if (Source.isImm() || Source.isFPImm())
      return true;
    if (Source.isReg() && Source.getReg()) {
      const RegClass *RC = getRegClassOfReg(MI, Source.getReg());
      if (ZGPURegisterInfo::isConstRegisterClass(RC) || ZGPURegisterInfo::isUGPRRegisterClass(RC))
        return true;
    }
  }
  // The codes come in pairs of 16 and 32 bits.
  return Dst < 8 && Src == (Dst ^ 1);
}

bool ZGPUInstrInfo::hasS16OrByteSrcType(const MachineInstr &MI) {
  const unsigned Src = getMovSrcType(MI);
  return Src == ZGPU::S16 || Src == ZGPU::S8_16 || Src == ZGPU::S8_32;
}

bool ZGPUInstrInfo::isHalfFloatResultOp(const MachineInstr &MI) {
  switch (getInstrClass(MI)) {
  case ZGPU::ZIC_MOV:
    return getMovDstType(MI) == ZGPU::F16;
  case ZGPU::ZIC_ALU2:
    return (getISAOpcode(MI) & ~1u) <= 13 && isHalfPrecisionOpcode(MI.getOpcode());
  case ZGPU::ZIC_ALU3:
    return hasISAOpcode(MI, 6, 12, 17, 18, 22);
  default:
    return false;
  }
}

bool ZGPUInstrInfo::isHalfIntResultOp(const MachineInstr &MI) {
  switch (getInstrClass(MI)) {
  case ZGPU::ZIC_ALU2: {
    const unsigned Opcode = getISAOpcode(MI);
    const bool IsInteger = (Opcode >= 16 && Opcode <= 25) || (Opcode >= 28 && Opcode <= 31) ||
                           hasISAOpcode(MI, 33, 34, 49, 52, 54, 55, 56, 58, 59, 60);
    return IsInteger && isHalfPrecisionOpcode(MI.getOpcode());
  }
  case ZGPU::ZIC_ALU3:
    return hasISAOpcode(MI, 0, 2, 14, 16);
  default:
    return false;
  }
}

bool ZGPUInstrInfo::isValidTypePair(unsigned Source, unsigned Dst) {
  using namespace ZGPU;
  static constexpr uint8_t Accepted[] = {
      1 << U16 | 1 << U32 | 1 << S16 | 1 << S32, // f16
      1 << U16 | 1 << U32 | 1 << S16 | 1 << S32, // f32
      1 << S16,                                  // u16
      1 << U16 | 1 << S16 | 1 << S32,            // u32
      1 << U16 | 1 << U32 | 1 << S16,            // s16
      1 << U16 | 1 << U32 | 1 << S16,            // s32
  };
  return Source < std::size(Accepted) && Dst < 8 && Accepted[Source] >> Dst & 1;
}

//===----------------------------------------------------------------------===//
// Components and precision
//===----------------------------------------------------------------------===//

unsigned ZGPUInstrInfo::getMemNumComponents(const MachineInstr &MI) {
  return isLoadStoreInstruction(MI) ? LDSTInstrInfo::getNumComponents(MI) : 0;
}

/// How many registers from operand First on follow one another, at most Limit.
static unsigned countConsecutiveRegs(const MachineInstr &MI, unsigned First, unsigned Limit) {
  auto GetNumber = [&](unsigned OpNum) {
    Register Reg = MI.getOperand(OpNum).getReg();
    return Reg.isVirtual() ? Reg : ZGPURegisterInfo::getEquivalentGPR(Reg);
  };
  unsigned Count = 1;
  while (Count != Limit && First + Count < MI.getNumOperands() &&
         MI.getOperand(First + Count).isReg() &&
         GetNumber(First + Count) == GetNumber(First) + Count)
    ++Count;
  return Count;
}

static unsigned getTextureOprndComponents(const MachineInstr &MI, unsigned TDIndex) {
  static constexpr uint8_t Rows[][7] = {
#include "Backend/Target/Description/TextureComponents.def"
  };
  if (TDIndex > 6)
    return 0;
  const unsigned Row = ZGPU::getFlagsField(getTSFlags(MI), 14, 5);
  const uint8_t *Counts = Rows[Row < std::size(Rows) ? Row : 0];
  const unsigned Count = Counts[TDIndex], First = std::accumulate(Counts, Counts + TDIndex, 0u);
  if (!Count || !TDIndex)
    return Count;
  const MachineOperand &Op = MI.getOperand(First);
  if (!Op.isReg())
    return Op.isImm() ? 1 : Count;
  return countConsecutiveRegs(MI, First, Count);
}

static unsigned getMemoryOprndComponents(const MachineInstr &MI, unsigned TDIndex) {
  const unsigned NumResults = ZGPUInstrInfo::getNumISADstOpds(MI.getOpcode());
  ZGPUOpdSet Set;
  if (TDIndex < NumResults)
    ZGPUInstrInfo::getDstOpdSet(Set, MI, TDIndex);
  else
    ZGPUInstrInfo::getSrcOpdSet(Set, MI, TDIndex - NumResults);
  const bool IsLoadedValue = TDIndex < NumResults && Set.isRegisters() &&
                             ZGPUInstrInfo::isMemoryReadInstruction(MI) &&
                             !LDSTInstrInfo::isNonGPRDestTransfer(MI);
  if (IsLoadedValue || Set.getKind() == ZGPUOpdSet::Memory)
    return LDSTInstrInfo::getNumComponents(MI);
  return Set.getNumElems();
}

unsigned ZGPUInstrInfo::getOprndNumComponents(const MachineInstr &MI, unsigned TDIndex) {
  if (isTextureInstruction(MI))
    return getTextureOprndComponents(MI, TDIndex);
  if (isLoadStoreInstruction(MI))
    return getMemoryOprndComponents(MI, TDIndex);
  if (MI.isDebugValue() || MI.getOpcode() == ZGPU::CALL)
    return 1;
  if (TDIndex + 1 >= MI.getNumExplicitOperands())
    return 0;
  return getDestRptVal(MI) + 1;
}

static bool isHalfRegister(const ZGPUOprndInfo &Operand) {
  return Operand.kind == ZGPUOprndInfo::Register &&
         ZGPURegisterInfo::isHalfPrecisionRegisterClass(Operand.trc);
}

bool ZGPUInstrInfo::isHalfPrecisionSrc(const MachineInstr &MI, unsigned Source) {
  if (isMovOrALUInstruction(MI) && isHalfDataType(getResultDataType(MI)))
    return true;
  const OprndInfoList Components = getSrcOprndInfoList(MI, Source);
  return !Components.empty() && isHalfRegister(Components[0]);
}

bool ZGPUInstrInfo::isHalfPrecisionDst(const MachineInstr &MI) {
  if (!getNumDefs(MI) || !getOprndNumComponents(MI, 0))
    return false;
  ZGPUOprndInfo Result;
  getDstOprndInfo(Result, MI, 0, /*WantClass=*/true, /*WantEncoding=*/false);
  return isHalfRegister(Result);
}

void ZGPUInstrInfo::getSrcPrecisionMix(const MachineInstr &MI, bool &HasFull, bool &HasHalf) {
  HasFull = HasHalf = false;
  for (unsigned I = 0, Count = getNumISASrcOpds(MI.getOpcode()); I != Count; ++I) {
    ZGPUTDOprnd Oprnd = getSrcOprnd(MI, I);
    if (Oprnd.isAbsent())
      continue;
    for (unsigned OpNum = Oprnd.First; OpNum != Oprnd.End; ++OpNum) {
      const MachineOperand &Op = MI.getOperand(OpNum);
      if (!Op.isReg() || !Op.getReg())
        continue;
      const Register Reg = Op.getReg();
      const RegClass *RC = getRegClassOfReg(MI, Reg);
      if (Reg != ZGPU::HW_AL0 && Reg != ZGPU::HW_AL1 &&
          !ZGPURegisterInfo::isAnyGPRRegisterClass(RC))
        continue;
      if (Reg == ZGPU::HW_AL1 || RC == &ZGPU::ByteRCRegClass ||
          ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC))
        HasHalf = true;
      else
        HasFull = true;
    }
  }
}

//===----------------------------------------------------------------------===//
// Constants as sources
//===----------------------------------------------------------------------===//

bool ZGPUInstrInfo::isVectorizableOpcode(const MachineInstr &MI) {
  switch (getInstrClass(MI)) {
  case ZGPU::ZIC_EFU:
    return !hasISAOpcode(MI, 9, 10, 11);
  case ZGPU::ZIC_ALU3:
    if (hasISAOpcode(MI, 17))
      return getTargetFeatureFlag(ChipFlag::ZF_MAD_CONVERTS);
    return hasISAOpcode(MI, 6, 7, 20, 21, 22, 23, 24, 25, 26, 27, 28);
  case ZGPU::ZIC_ALU2:
    if (isCompareInstruction(MI))
      return getTargetFeatureFlag(ChipFlag::ZF_COMPARES_CONVERT);
    if (isMinMax(MI))
      return getOptions(MI).EnableMinMaxDestConversion;
    return MI.getOpcode() == ZGPU::BARYi ||
           hasISAOpcode(MI, 0, 3, 26, 28, 29, 30, 31, 35, 36, 37, 38, 54, 55, 56);
  default:
    return false;
  }
}

} // namespace zgpu
