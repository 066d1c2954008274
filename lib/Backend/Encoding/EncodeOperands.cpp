//===- EncodeOperands.cpp - Operand fields and the register footprint -----===//
//
// Most words have source fields of twelve bits and a destination field of eight.
// Every register that lands in a field is counted: the driver reserves as many as
// the code uses, and fewer registers mean more waves at a time.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/MathEmulation.h"
#include "Foundation/Recovery.h"
#include "ShaderObject/InstructionWord.h"
#include "ShaderObject/ObjectFormat.h"

using namespace llvm;

namespace zgpu {

ZGPUOprndInfo getSource(const MachineInstr &MI, unsigned Index) {
  ZGPUOprndInfo Info;
  ZGPUInstrInfo::getSrcOprndInfo(Info, MI, Index, /*WantClass=*/true, /*WantEncoding=*/true);
  return Info;
}

ZGPUOprndInfo getResult(const MachineInstr &MI, unsigned Index) {
  ZGPUOprndInfo Info;
  ZGPUInstrInfo::getDstOprndInfo(Info, MI, Index, /*WantClass=*/true, /*WantEncoding=*/true);
  return Info;
}

// A constant that is reached through a base register or with an offset does not count here.
// encodeTexInstr therefore refuses a plain constant as first source, and sets Src1Constant only
// for a plain one.
bool isDirectConst(const ZGPUOprndInfo &Info) {
  return isRegister(Info) && Info.RelativeBase == ZGPUOprndInfo::NoRegister && !Info.Offset &&
         ZGPURegisterInfo::isConstRegisterClass(Info.trc);
}

//===----------------------------------------------------------------------===//
// Immediates
//===----------------------------------------------------------------------===//

/// Multiply-adds and their like have no bit that says "immediate". Newer chips tell a short one
/// by its upper bits.
bool ZGPUMachineEncoder::hasShortImmediates(const MachineInstr &MI) {
  // Shift-group opcodes and the WMM kinds are excluded although they belong to the same category.
  // With InALU3 their integers reach the unsigned twelve-bit case of encodeImmediate instead.
  return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ALU3_SIGNED_IMMEDIATE) &&
         isClass(MI, ZGPU::ZIC_ALU3) && !ZGPUInstrInfo::isALU3ShiftGroupOp(MI, false) &&
         !ZGPUInstrInfo::isWMM(MI) && !ZGPUInstrInfo::isWMMAccu(MI);
}

// The order of the tests decides the format: a move takes the raw value, then come eight signed
// bits with a marker, twelve unsigned bits, and for the rest eleven signed bits.
uint32_t ZGPUMachineEncoder::encodeImmediate(const MachineInstr &MI, int64_t Value, Usage U) const {
  // A move has room for the whole value, so there is no range check. A half move keeps the low 16
  // bits: -1 becomes 0xFFFF.
  if (U == InMove)
    return ZGPUInstrInfo::isHalfDataType(ZGPUInstrInfo::getMovSrcType(MI)) ? Value & 0xFFFF : Value;
  // This has to precede the InALU3 test, because an instruction with short immediates may also
  // come with that usage and would then get the wrong format.
  if (hasShortImmediates(MI)) {
    if (!isInt<8>(Value))
      ENCODE_FATAL_ERROR(" Integer immediate operand is out of range of (-128, 127)");
    // The mask keeps the sign extension out of the marker bits: -3 contributes 0xFD.
    return isa::source::ShortInteger | (Value & 0xFF);
  }
  if (U == InALU3) {
    // Negative numbers fail here too, because the check sees them as huge unsigned values. 4095
    // still passes.
    if (!isUInt<12>(Value))
      ENCODE_FATAL_ERROR(" Integer immediate operand is out of range of (0, 4095)");
    return Value;
  }
  if (!isInt<11>(Value))
    ENCODE_FATAL_ERROR(" Integer immediate operand is out of range of (-1024, 1023)");
  // The value is stored as two's complement in eleven bits: -1 gives 0x7FF and -1024 gives 0x400.
  return Value & 0x7FF;
}

/// The hardware's table of constants, without signs. Both bit patterns of the half log2 e occur.
static uint32_t encodeFloatConstIndex(float Value) {
  // The position in the table is what goes into the word, so entries must keep their places.
  static constexpr uint32_t Table[] = {0x00000000, 0x3F000000, 0x3F800000, 0x40000000,
                                       0x402DF854, 0x40490FDB, 0x3EA2F983, 0x3F317218,
                                       0x3FB8AA3B, 0x3E9A209B, 0x40549A78, 0x40800000};
  // The sign bit is cleared before the search, so a value and its negative share an index, and the
  // sign is not part of the result. The remaining bits must match an entry exactly; a merely close
  // value trips the assert.
  const auto *Found = find(Table, FloatToBits(Value) & 0x7FFFFFFF);
  assert(Found != std::end(Table) && "Unhandled full float value.");
  return Found - Table;
}

static uint32_t encodeHalfConstIndex(uint16_t Bits) {
  static constexpr uint16_t Table[] = {0x0000, 0x3800, 0x3C00, 0x4000, 0x4170, 0x4248,
                                       0x3518, 0x398C, 0x3DC5, 0x34D1, 0x42A5, 0x4400};
  Bits &= 0x7FFF;
  // The table holds one of the two accepted patterns, so 0x3DC4 is looked up as 0x3DC5 and both
  // give index 8.
  const auto *Found = find(Table, Bits == 0x3DC4 ? 0x3DC5 : Bits);
  assert(Found != std::end(Table) && "Unhandled half float value.");
  return Found - Table;
}

uint32_t ZGPUMachineEncoder::encodeFloat(const MachineInstr &MI, float Value, bool IsHalf,
                                         Usage U) const {
  using namespace isa::source;
  if (!IsHalf) {
    // A move carries the bits themselves, so any value will do. Elsewhere the value must be one of
    // the table's constants.
    if (U == InMove)
      return FloatToBits(Value);
    return (hasShortImmediates(MI) ? ShortFullConstant : FullConstant) |
           encodeFloatConstIndex(Value);
  }
  // Kernels keep denormals.
  uint16_t Bits =
      (Shader.Mode == KernelMode ? makeHalfKeepDenormals : makeHalf)(RoundTowardZero, Value).Bits;
  if (U == InMove)
    return Bits;
  // The index alone would read as a register number or an integer; the marker in the upper bits
  // tells them apart, and it differs for instructions with short immediates.
  return (hasShortImmediates(MI) ? ShortHalfConstant : HalfConstant) | encodeHalfConstIndex(Bits);
}

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

uint32_t ZGPUMachineEncoder::getHWNumber(Register Reg) const {
  // The number of HW_SP comes from FrameRegister and not from the register table, so code that
  // encodes or counts a register has to ask here.
  return Reg == ZGPU::HW_SP ? FrameRegister : TM.getRegisterInfo()->getHWEncoding(Reg);
}

// Local memory has no register class to tell its width, so a modifier does. Other kinds of operand
// are reported as not full.
bool ZGPUMachineEncoder::isFull(const MachineInstr &MI, const ZGPUOprndInfo &Info) {
  if (Info.kind == ZGPUOprndInfo::Register)
    return !ZGPURegisterInfo::isHalfPrecisionRegisterClass(Info.trc);
  return Info.kind == ZGPUOprndInfo::LocalMemory &&
         ZGPUInstrInfo::getInstrModifiers(MI) & Mod::FullLocal;
}

// An offset without a base register is enough to make the operand relative.
static bool isRelative(const ZGPUOprndInfo &Info) {
  return Info.RelativeBase != ZGPUOprndInfo::NoRegister || Info.Offset;
}

// RepeatOffset affects the footprint alone: register 4 with an offset of 2 is encoded as 4, but
// register 6 is counted, the last one that a repeated instruction or a vector reads.
uint32_t ZGPUMachineEncoder::encodeRegister(const MachineInstr &MI, const ZGPUOprndInfo &Info,
                                            unsigned RepeatOffset) {
  using namespace isa::source;
  const bool IsConst = ZGPURegisterInfo::isConstRegisterClass(Info.trc) ||
                       ZGPURegisterInfo::isPWConstRegisterClass(Info.trc);
  const uint32_t Number = getHWNumber(Info.Reg);
  if (isRelative(Info)) {
    // The sum is signed, since an offset may point below the base: number 4 with offset -6 gives
    // -2. It is checked before it is packed, as an overflow would name another register.
    const int Value = int(Number) + Info.Offset;
    if (Value < getMinConstOffset() || Value > getMaxConstOffset())
      ENCODE_FATAL_ERROR("relative address offset overflow");
    countRelativeRange(MI, Info);
    return Relative.put(1) | (IsConst ? RelativeToConst.put(1) : 0) | Offset.put(Value);
  }

  if (ZGPURegisterInfo::isPredRegisterClass(Info.trc))
    ENCODE_FATAL_ERROR("Src operand can't be predicate register except BRANCH instruction ");
  if (Info.Reg == ZGPU::HW_A0)
    ENCODE_FATAL_ERROR("address register can't be src operand in direct addressing");
  // HW_SP is counted as a full register whatever Info.trc says, and bypasses the class filter of
  // countRegister.
  if (Info.Reg == ZGPU::HW_SP)
    countFullRegister(Number + RepeatOffset, &ZGPU::FullRCRegClass);
  else
    countRegister(Number + RepeatOffset, Info.trc);

  // The mark needs a kill, the compile option, an ALU instruction with a single definition and a
  // general purpose register. Constants never carry it.
  const bool IsLastUse = Info.IsKill && TM.getCompileOptions().EnableLastGPRUse &&
                         ZGPUInstrInfo::isSingleDefALU(MI) &&
                         ZGPURegisterInfo::isGeneralPurposeRegisterClass(Info.trc);
  return Number | Last.put(IsLastUse);
}

// The kind of operand picks the format. RepeatOffset matters to registers alone, and U to
// immediates and addresses, which share the checks of encodeImmediate.
uint32_t ZGPUMachineEncoder::encodeSrcOperand(const MachineInstr &MI, const ZGPUOprndInfo &Info,
                                              unsigned RepeatOffset, Usage U) {
  using namespace isa::source;
  constexpr uint32_t Unknown = 0xC0; // what has no register of its own
  switch (Info.kind) {
  case ZGPUOprndInfo::None:
    return 0;
  case ZGPUOprndInfo::IntImmediate:
    return encodeImmediate(MI, Info.Imm, U);
  case ZGPUOprndInfo::HalfImmediate:
  case ZGPUOprndInfo::SingleImmediate:
    return encodeFloat(MI, Info.Float, Info.kind == ZGPUOprndInfo::HalfImmediate, U);
  case ZGPUOprndInfo::Register:
    return encodeRegister(MI, Info, RepeatOffset);
  case ZGPUOprndInfo::Memory:
  case ZGPUOprndInfo::Block:
    return Unknown;
  case ZGPUOprndInfo::GlobalAddress:
    assert(Info.Global && "Global address src operand is NULL!");
    // Globals that are no variables, such as functions, get the placeholder, and so does every
    // global in an object of kind Other.
    if (Shader.Kind == uint32_t(ObjectShaderType::Other) || !dyn_cast<GlobalVariable>(Info.Global))
      return Unknown;
    // This must be caught before encoding, because Unset is an ordinary number to encodeImmediate
    // and could end up as an address.
    if (TM.Globals.getGlobalLMAddress(*Info.Global) == Unset)
      jumpToRecoveryPoint(
          ("the variable '" + Info.Global->getName() + "' has no place in memory").str().c_str());
    return encodeImmediate(MI, TM.Globals.getGlobalLMAddress(*Info.Global), U);
  case ZGPUOprndInfo::LocalMemory:
    assert(getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_LOCAL_MEMORY_OPERANDS) &&
           "unknown src operand type!");
    // The register itself does not enter the field; its presence selects the form in which the
    // offset is relative.
    if (Info.Reg)
      return Relative.put(1) | RelativeToLocal.put(1) | Info.Offset;
    return Local.put(1) | Info.Offset;
  }
  llvm_unreachable("unknown src operand type!");
}

// Info serves for the relative case alone; a direct destination is read from operand 0 of the
// instruction.
uint32_t ZGPUMachineEncoder::encodeDstOperand(const MachineInstr &MI, const ZGPUOprndInfo &Info) {
  if (Info.kind == ZGPUOprndInfo::Register && isRelative(Info)) {
    countRelativeRange(MI, Info);
    return getHWNumber(Info.Reg) + Info.Offset;
  }
  // Instructions whose first operand is no register, stores for instance, leave the field at zero
  // and count nothing.
  if (!MI.getNumOperands() || !MI.getOperand(0).isReg())
    return 0;
  const Register Reg = MI.getOperand(0).getReg();
  // Address registers have numbers of their own in the field, one after the other. They return
  // early and so stay out of the footprint.
  if (Reg == ZGPU::HW_A0 || Reg == ZGPU::HW_A1)
    return isa::FirstAddress + (Reg == ZGPU::HW_A1);

  const uint32_t Number = getHWNumber(Reg);
  const RegClass *RC = ZGPUInstrInfo::getRegClassOfReg(MI, Reg);
  if (ZGPURegisterInfo::isPredRegisterClass(RC)) {
    // Uniform and ordinary predicates occupy different ranges of the field, so the same register
    // number is shifted by a different start. Neither is counted.
    const bool IsUniform = ZGPUInstrInfo::getInstrModifiers(MI) & Mod::UniformPredicate;
    return Number + (IsUniform ? isa::FirstUniformPredicate : isa::FirstPredicate);
  }
  // A repeated instruction writes consecutive registers. Number 8 with 3 repeats is encoded as 8,
  // while 11 is counted.
  const unsigned Repeats = ZGPUInstrInfo::getDestRptVal(MI);
  if (Reg == ZGPU::HW_SP)
    countFullRegister(Number + Repeats, &ZGPU::FullRCRegClass);
  else
    countRegister(Number + Repeats, RC);
  return Number;
}

uint32_t ZGPUMachineEncoder::encodeMaskedRegister(const MachineInstr &MI, Register Reg,
                                                  unsigned Mask) {
  assert(Mask && "A texture instruction writes something");
  // Reg is the register of the lowest written component, but the field names the place where
  // component 0 would be. With register 10 and mask 0b1100 the field gets 8, and 8 + 3 = 11 is
  // counted. The register's number must be at least the index of that lowest component.
  const uint32_t First = getHWNumber(Reg) - countTrailingZeros(Mask);
  // HW_R63 stands for a discarded result. Counting it would inflate the footprint for nothing.
  if (Reg != ZGPU::HW_R63)
    countRegister(First + Log2_32(Mask), ZGPUInstrInfo::getRegClassOfReg(MI, Reg));
  return First;
}

//===----------------------------------------------------------------------===//
// Fields of loads and stores
//===----------------------------------------------------------------------===//

uint32_t ZGPUMachineEncoder::encodeMemoryRegister(const MachineInstr &MI, const ZGPUOprndInfo &Info,
                                                  unsigned Count) {
  if (Info.kind != ZGPUOprndInfo::Register)
    return 0;
  const uint32_t Number = getHWNumber(Info.Reg);
  // The caller may know of more registers than the operand does. With NumRegs 1, Count 4 and
  // register 12, register 15 is counted. One of the two must be nonzero, or the count would end
  // before the first register.
  Count = std::max<unsigned>(Info.NumRegs, Count);
  countRegister(Number + Count - 1, Info.Reg == ZGPU::HW_SP ? &ZGPU::FullRCRegClass : Info.trc);
  return Number;
}

uint32_t ZGPUMachineEncoder::encodeBase(const MachineInstr &MI, const ZGPUOprndInfo &Info) {
  assert((!LDSTInstrInfo::isLDGK(MI) || Info.trc == &ZGPU::UGPRCRegClass) &&
         "LDGK must use UGPR for src0 gaddr");
  assert((Info.trc == &ZGPU::HWRCRegClass ||
          ZGPURegisterInfo::isFullPrecisionRegisterClass(Info.trc) ||
          ZGPURegisterInfo::isConstRegisterClass(Info.trc)) &&
         "memory address should use full register except in image write.");
  const uint32_t Number = getHWNumber(Info.Reg);
  if (Info.Reg != ZGPU::HW_SP) {
    // An address may span several registers: number 6 with NumRegs 2 counts 7. The maximum keeps a
    // NumRegs of zero from counting the register in front.
    countRegister(Number + std::max<unsigned>(Info.NumRegs, 1) - 1, Info.trc);
    return Number;
  }
  countFullRegister(Number, &ZGPU::FullRCRegClass);
  // The drivers of these interfaces give no shader a stack.
  if (Shader.Mode == 1 || Shader.Mode == 3)
    TM.setCompileFailureKind(UnsupportedInstructions);
  // Noting the failure kind does not stop the encoding, so the caller gets a number here too.
  return Number;
}

//===----------------------------------------------------------------------===//
// The footprint
//===----------------------------------------------------------------------===//

void ZGPUMachineEncoder::countFullRegister(uint32_t Number, const RegClass *RC) {
  RegisterFootprint &Use = Facts.Registers;
  // encodeAlias enters registers whose contents an alias supplies; they need no storage. The key
  // includes the width, so a full register and a half one of the same number are kept apart.
  if (ExcludedRegisters.count(getExclusionKey(Number, false)))
    return;
  if (RC == &ZGPU::FPGPRRCRegClass)
    return Use.PrivateFull.add(Number);
  // The numbers of vector registers start at 128, while their footprint starts at zero.
  if (RC == &ZGPU::FVGPRRCRegClass)
    return Use.VectorFull.add(Number - 128);
  // Below FirstUniform the number alone is enough, so RC may be null up to here.
  if (Number < isa::FirstUniform)
    return Use.Full.add(Number);
  assert(RC && "Must have TRC when counting u/sGPRs");
  // Uniform registers are counted in groups of four: FirstUniform + 5 gives 5 / 4 + 1 = 2 groups.
  // Any other class in this range is added to the ordinary full registers, with the start
  // subtracted.
  if (RC == &ZGPU::UGPRCRegClass)
    Use.UniformVec4 = std::max(Use.UniformVec4, (Number - isa::FirstUniform) / 4 + 1);
  else
    Use.Full.add(Number - isa::FirstUniform);
}

void ZGPUMachineEncoder::countHalfRegister(uint32_t Number, const RegClass *RC) {
  RegisterFootprint &Use = Facts.Registers;
  if (ExcludedRegisters.count(getExclusionKey(Number, true)))
    return;
  if (RC == &ZGPU::HPGPRRCRegClass)
    return Use.PrivateHalf.add(Number);
  if (RC == &ZGPU::HVGPRRCRegClass)
    return Use.VectorHalf.add(Number - 128);
  if (Number < isa::FirstUniform)
    return Use.Half.add(Number);
  assert(RC == &ZGPU::HUGPRCRegClass && "sGPRs are never half regs!");
  // Eight halves fill one group of four full registers, so FirstUniform + 9 gives 9 / 8 + 1 = 2.
  // Full and half uniforms share this maximum.
  Use.UniformVec4 = std::max(Use.UniformVec4, (Number - isa::FirstUniform) / 8 + 1);
}

void ZGPUMachineEncoder::countRegister(uint32_t Number, const RegClass *RC) {
  // Constants, predicates and address registers are dropped here, so callers may pass any register
  // without asking for its class first.
  if (!ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC) &&
      !ZGPURegisterInfo::isVGPRRegisterClass(RC) && !ZGPURegisterInfo::isUGPRRegisterClass(RC))
    return;
  if (ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC))
    countHalfRegister(Number, RC);
  else
    countFullRegister(Number, RC);
}

/// An access through a0 can reach its whole range, of which no word names the end.
void ZGPUMachineEncoder::countRelativeRange(const MachineInstr &MI, const ZGPUOprndInfo &Info) {
  // A range of zero is taken as one register. Base 8 with a range of 6 counts 13, the last
  // register that the access may touch.
  const unsigned Range = Mod::RelativeRange.get(ZGPUInstrInfo::getInstrModifiers(MI));
  countRegister(getHWNumber(Info.Reg) + std::max(Range, 1u) - 1, Info.trc);
}

} // namespace zgpu
