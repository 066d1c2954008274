//===- EncodeArithmetic.cpp - Moves, arithmetic, elementary functions -----===//

#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "ShaderObject/InstructionWord.h"

using namespace llvm;
using namespace llvm::ZGPU::Family;

namespace zgpu {

namespace {

/// What all arithmetic encoders read first. Repeats: whether a source advances with each repeat.
struct ArithmeticOperands {
  ZGPUOprndInfo Dst, Srcs[3];
  uint64_t Mods;
  // Runs after the first one: 3 means that the instruction executes four times, which is why the
  // counters add RepeatCount + 1.
  unsigned RepeatCount;
  bool Repeats[3];

  explicit ArithmeticOperands(const MachineInstr &MI)
      : Mods(ZGPUInstrInfo::getInstrModifiers(MI)), RepeatCount(ZGPUInstrInfo::getDestRptVal(MI)) {
    ZGPUInstrInfo::getDstOprndInfo(Dst, MI, 0, /*WantClass=*/true, /*WantEncoding=*/false);
    for (unsigned I = 0; I != 3; ++I) {
      ZGPUInstrInfo::getSrcOprndInfo(Srcs[I], MI, I, /*WantClass=*/true, /*WantEncoding=*/false);
      // The shift binds tighter than the mask, so source 2 tests the bit two places above that of
      // source 0. The three bits must stay adjacent and in this order.
      Repeats[I] = Mods & Mod::Source0Increments << I;
    }
    if (RepeatCount > 3)
      ENCODE_FATAL_ERROR("Instruction repeat excess 3");
  }

  // How far the last repeat moves the source: with a RepeatCount of 3, an advancing source ends 3
  // registers further on, a fixed one stays at 0.
  unsigned getRepeatOffset(unsigned Source) const { return Repeats[Source] ? RepeatCount : 0; }
};

bool isImmediate(const ZGPUOprndInfo &Info) {
  return Info.kind == ZGPUOprndInfo::IntImmediate || Info.kind == ZGPUOprndInfo::HalfImmediate ||
         Info.kind == ZGPUOprndInfo::SingleImmediate || Info.kind == ZGPUOprndInfo::GlobalAddress;
}

bool isRelative(const ZGPUOprndInfo &Info) {
  // An offset alone makes an operand relative, even without a base register.
  return Info.kind == ZGPUOprndInfo::Register &&
         (Info.RelativeBase != ZGPUOprndInfo::NoRegister || Info.Offset);
}

uint64_t getSourceKind(const ZGPUOprndInfo &Info) {
  // Immediates are sorted out first. Whatever is neither an immediate nor a direct constant gets
  // the register kind.
  if (isImmediate(Info))
    return uint64_t(isa::SourceKind::Immediate);
  return uint64_t(isDirectConst(Info) ? isa::SourceKind::Constant : isa::SourceKind::Register);
}

// Immediates have no precision of their own, so the encoders look for it in another operand or use
// a default.
bool hasPrecision(const ZGPUOprndInfo &Info) {
  return Info.kind == ZGPUOprndInfo::Register || Info.kind == ZGPUOprndInfo::LocalMemory;
}

/// A set of hardware opcodes.
template <typename... Ts> constexpr uint64_t opcodes(Ts... Numbers) {
  // opcodes(0, 3) is 1 | 8 = 9. Each number must be below 64, the width of the set.
  return ((1ull << Numbers) | ...);
}

} // namespace

// Work includes the repeats. Moves enter the totals of FullALU and HalfALU but not the statistics
// words. A half addition that runs four times outside a preamble adds 4 to HalfALUWork, HalfALU,
// ALUOutside and HalfALUOutside.
void ZGPUMachineEncoder::countALU(bool IsFull, unsigned Work, bool IsMove) {
  if (!IsMove)
    Facts.Counts[IsFull ? FullALUWork : HalfALUWork] += Work;
  (IsFull ? Facts.FullALU : Facts.HalfALU) += Work;
  if (!isOutside())
    return;
  Facts.ALUOutside += Work;
  if (!IsFull)
    Facts.HalfALUOutside += Work;
}

//===----------------------------------------------------------------------===//
// One or two sources
//===----------------------------------------------------------------------===//

/// Opcodes whose result can have the other precision.
static bool canConvertALU2(unsigned Opcode) {
  constexpr uint64_t Always = opcodes(0, 3, 16, 17, 18, 19, 22, 23, 24, 25, 26, 28, 29, 30, 31, 47,
                                      48, 49, 50, 54, 55, 56, 57);
  constexpr uint64_t SinceLoon = opcodes(1, 2, 5, 7, 20, 21, 33, 34, 35, 36, 37, 38);
  const bool IsLoon = getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS);
  // The shift brings the opcode's bit to place 0. Opcode 3 is in the first set and gives true on
  // all chips; opcode 1 needs the chip flag.
  return (Always | (IsLoon ? SinceLoon : 0)) >> Opcode & 1;
}

/// The precision of the operation is that of its first source with one.
static bool isFullALU2(const MachineInstr &MI, const ZGPUOprndInfo &Src0, const ZGPUOprndInfo &Src1,
                       function_ref<bool(const ZGPUOprndInfo &)> IsFull) {
  if (ZGPUInstrInfo::isHalfPrecisionOpcode(MI.getOpcode()))
    return false;
  // With one source, anything that is no register, such as an immediate, makes the operation full.
  if (hasFlag(MI, ZGPU::ALU2_OneSource))
    return Src0.kind != ZGPUOprndInfo::Register || IsFull(Src0);
  if (hasPrecision(Src0))
    return IsFull(Src0);
  // With two sources the default is the opposite: if neither has a precision, the operation is
  // half.
  return hasPrecision(Src1) && IsFull(Src1);
}

static void checkALU2Constants(const ArithmeticOperands &Ops, const CompileOptions &Options) {
  const ZGPUOprndInfo &Src0 = Ops.Srcs[0], &Src1 = Ops.Srcs[1];
  // Operations on uniform registers are exempt from both rules below, but only while their
  // encoding is enabled.
  if (Options.EnableUGPREncoding && Ops.Dst.trc &&
      ZGPURegisterInfo::isUGPRRegisterClass(Ops.Dst.trc))
    return;
  if (isDirectConst(Src0) && isDirectConst(Src1))
    ENCODE_FATAL_ERROR("Only one source operand of ALU2 can be located in constant memory");
  // Without this chip feature, a constant and an immediate exclude each other in either order. Two
  // immediates pass.
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE) &&
      ((isImmediate(Src0) && isDirectConst(Src1)) || (isDirectConst(Src0) && isImmediate(Src1))))
    ENCODE_FATAL_ERROR(
        "Only one source operand of ALU2 can be in constant memory or immediate value");
}

// Compares keep the condition in their last operand but one, ISHB in operand 3. Other instructions
// leave the field 0.
static unsigned getCondition(const MachineInstr &MI) {
  if (ZGPUInstrInfo::isCompareInstruction(MI))
    return ZGPUInstrInfo::getPenultimateOperandImm(MI);
  if (MI.getOpcode() == ZGPU::ISHB)
    return MI.getOperand(3).getImm();
  return 0;
}

uint64_t ZGPUMachineEncoder::encodeALU2(const MachineInstr &MI) {
  using namespace isa::alu2;
  const ArithmeticOperands Ops(MI);
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  const bool IsInterpolation = ZGPUInstrInfo::isInterpolationInstr(MI);
  assert((!IsInterpolation || !HasBaryEI || TM.getCompileOptions().EnableInitialTexture) &&
         "!hasBaryEI");
  checkALU2Constants(Ops, TM.getCompileOptions());

  const bool IsDstFull = isFull(MI, Ops.Dst);
  const bool IsSrcFull = isFullALU2(MI, Ops.Srcs[0], Ops.Srcs[1],
                                    [&](const ZGPUOprndInfo &Info) { return isFull(MI, Info); });
  // A flat interpolation takes the precision of its result, so IsFull equals IsDstFull and
  // DstConvert stays 0.
  const bool IsFull = ZGPUInstrInfo::isFLAT(MI) ? IsDstFull : IsSrcFull;
  const bool IsPredicate = Ops.Dst.trc && ZGPURegisterInfo::isPredRegisterClass(Ops.Dst.trc);

  // The pair of coordinates of an interpolation always takes two registers.
  const unsigned Src1Offset = MI.getOpcode() == ZGPU::BARYi ? 1 : Ops.getRepeatOffset(1);
  // If only source 0 advances and RepeatCount is 2, the offsets are 2 and 0. BARYi passes 1 for
  // its second source whatever the repeat.
  uint64_t First = encodeSrcOperand(MI, Ops.Srcs[0], Ops.getRepeatOffset(0), InALU2);
  uint64_t Second = encodeSrcOperand(MI, Ops.Srcs[1], Src1Offset, InALU2);
  uint64_t SecondKind = getSourceKind(Ops.Srcs[1]);
  if (ZGPU::getFamily(MI.getOpcode()) == GETGPRBASE &&
      getTargetFeatures().getWorkarounds().GetGprBaseRepeatsSource()) {
    // These chips need the first source in both places. The kind has to follow the value, or the
    // second field would be read as the wrong sort of operand.
    Second = First;
    SecondKind = getSourceKind(Ops.Srcs[0]);
  }

  // DstConvert needs three things: different precisions, an opcode that can convert, and a result
  // that is no predicate. Opcode 0 with full sources and a half result sets it; the same operation
  // into a predicate doesn't.
  uint64_t Word = isa::CategoryCode.put(uint64_t(isa::Category::Alu2)) | Opcode.put(ISAOpcode) |
                  Src0.put(First) | Src0Kind.put(getSourceKind(Ops.Srcs[0])) |
                  Src0Modifiers.put(Mod::source(0).get(Ops.Mods)) | Src1.put(Second) |
                  Src1Kind.put(SecondKind) | Src1Modifiers.put(Mod::source(1).get(Ops.Mods)) |
                  Dst.put(encodeDstOperand(MI, Ops.Dst)) | Repeat.put(Ops.RepeatCount) |
                  Saturate.put(bool(Ops.Mods & Mod::Saturate)) |
                  ShrOrEi.put(bool(Ops.Mods & Mod::ShiftRight)) | Full.put(IsFull) |
                  DstConvert.put(IsFull != IsDstFull && canConvertALU2(ISAOpcode) && !IsPredicate);
  if (!IsInterpolation) {
    Word |= Src0Repeat.put(Ops.Repeats[0]) | Src1Repeat.put(Ops.Repeats[1]) |
            isa::Ul.put(bool(Ops.Mods & Mod::UnlockRegion)) | Condition.put(getCondition(MI));
  } else {
    // Here Src0Repeat follows the repeat count, not the increment modifier. ShrOrEi now means the
    // end of input; it is merged with the bit put above, so ShiftRight would set it too.
    Word |= Src0Repeat.put(Ops.RepeatCount != 0) | Flat.put(ZGPUInstrInfo::isFLAT(MI)) |
            ShrOrEi.put(bool(Ops.Mods & Mod::EndOfInput));
    Facts.UsesLocalMemory = true;
    Facts.Interpolations += !ZGPUInstrInfo::isFLAT(MI); // which need no barycentrics
    // Must precede the update below, since it checks that no earlier instruction ended the input.
    // Once set, HasBaryEI also makes the assertion at the top refuse further interpolations,
    // unless initial textures are enabled.
    assert(!(HasBaryEI && Ops.Mods & Mod::EndOfInput) && "!hasBaryEI");
    HasBaryEI |= bool(Ops.Mods & Mod::EndOfInput);
    // Counts each repeat, whereas Interpolations counts instructions: a RepeatCount of 2 adds 3
    // here and 1 there.
    if (!InPreamble)
      Facts.InterpolationOutside += Ops.RepeatCount + 1;
  }

  // Work is full only if operation and result both are. A full operation with a half result and
  // one repeat adds 2 to the half work.
  countALU(IsFull && IsDstFull, Ops.RepeatCount + 1, false);
  ++Facts.Counts[Ops.RepeatCount ? RepeatedALU : UnrepeatedALU];
  return Word;
}

//===----------------------------------------------------------------------===//
// Three sources
//===----------------------------------------------------------------------===//

/// Bit 46 says that the result has the other precision, or which of two instructions it is.
static bool getALU3Convert(const MachineInstr &MI, unsigned Opcode, bool IsSrcFull,
                           bool IsDstFull) {
  constexpr uint64_t Always = opcodes(6, 7, 24, 25, 26, 27, 28);
  constexpr uint64_t WithScaledSums = opcodes(20, 21, 22, 23);
  // Has to come before the switch, because for these instructions the bit depends on the result
  // alone.
  if (ZGPUInstrInfo::isMMAD32Instruction(MI))
    return !IsDstFull;
  if (isFamily(MI, DP4ACC))
    return true;
  switch (Opcode) {
  case 0:
  case 2: // full: the sum; half: its low bits
    assert(IsDstFull == !isFamily(MI, IMAD16L, UMAD16L) && "The result has the wrong precision");
    // The same opcode serves two instructions here, and the precision of the result tells them
    // apart.
    return IsDstFull;
  case 1:
  case 3:
    return false;
  }
  const bool HasScaledSums = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ADD_MUL2);
  // Opcode 24 with full sources and a half result sets the bit. Opcode 20 does so only on chips
  // with the scaled sums, and equal precisions never do.
  return IsSrcFull != IsDstFull && (Always | (HasScaledSums ? WithScaledSums : 0)) >> Opcode & 1;
}

/// Bit 42 saturates, or says which of two instructions it is.
static bool getALU3Saturate(unsigned Opcode, bool IsSrcFull, uint64_t Mods) {
  // For these opcodes the bit carries the precision of the sources, and the Saturate modifier
  // isn't consulted.
  if (Opcode >= 24 && Opcode <= 28)
    return IsSrcFull;
  if (Opcode == 29 && getTargetFeatures().getWorkarounds().has(Workaround::DP2ACCSetsBit42))
    return true;
  return Mods & Mod::Saturate;
}

uint64_t ZGPUMachineEncoder::encodeALU3(const MachineInstr &MI) {
  using namespace isa::alu3;
  const ArithmeticOperands Ops(MI);
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  assert(ISAOpcode < 31 && "Invalid ALU3 opcode");
  // The word has constant flags for sources 0 and 2 only, so a constant in source 1 couldn't be
  // expressed.
  if (isDirectConst(Ops.Srcs[1]))
    ENCODE_FATAL_ERROR("source1 operand of ALU3 can not be located in constant memory");

  const bool IsDstFull = isFull(MI, Ops.Dst);
  // The first source with a precision decides for all three. Without any, the operation counts as
  // half.
  bool IsSrcFull = false;
  for (const ZGPUOprndInfo &Src : Ops.Srcs)
    if (hasPrecision(Src)) {
      IsSrcFull = isFull(MI, Src);
      break;
    }

  uint64_t Fields[3];
  for (unsigned I = 0; I != 3; ++I)
    Fields[I] = encodeSrcOperand(MI, Ops.Srcs[I], Ops.getRepeatOffset(I), InALU3);
  // A short immediate says itself what it is; a long one looks like a constant register.
  auto IsConstant = [&](unsigned I) {
    return isDirectConst(Ops.Srcs[I]) || (isImmediate(Ops.Srcs[I]) && !hasShortImmediates(MI));
  };
  // Long immediates count as constants here too, so one of them next to a relative constant is
  // refused.
  if (IsConstant(0) && IsConstant(2) && (isRelative(Ops.Srcs[0]) || isRelative(Ops.Srcs[2])))
    ENCODE_FATAL_ERROR("ALU3 with 2 const operands can not be relative addressing");

  // The assertion above keeps the opcode below 31, so the shift leaves 0 or 1: opcode 6 gives 0,
  // opcode 20 gives 1.
  uint64_t Word =
      isa::CategoryCode.put(uint64_t(isa::Category::Alu3)) | Opcode.put(ISAOpcode) |
      SecondSet.put(ISAOpcode >> 4) | Src0.put(Fields[0]) | Src0Constant.put(IsConstant(0)) |
      Src0Modifier.put(Mod::source(0).get(Ops.Mods)) | Src0Repeat.put(Ops.Repeats[0]) |
      Src1.put(Fields[1]) | Src1Modifier.put(Mod::source(1).get(Ops.Mods)) |
      Src1Repeat.put(Ops.Repeats[1]) | Src2.put(Fields[2]) | Src2Constant.put(IsConstant(2)) |
      Src2Modifier.put(Mod::source(2).get(Ops.Mods)) | Src2Repeat.put(Ops.Repeats[2]) |
      Dst.put(encodeDstOperand(MI, Ops.Dst)) | isa::Ul.put(bool(Ops.Mods & Mod::UnlockRegion));
  if (ZGPUInstrInfo::isMMAD32Instruction(MI)) {
    // MixedTypes is written instead of Repeat, so a repeat count would be lost.
    assert(!Ops.RepeatCount && "cannot have rpt on mad.m32");
    Word |= MixedTypes.put(ZGPUInstrInfo::getMMAD32Rpt(MI));
  } else {
    Word |= Repeat.put(Ops.RepeatCount);
  }
  // These state the precisions of source 1 and of the result directly, and get neither Saturate
  // nor DstConvert.
  if (ZGPUInstrInfo::isWMM(MI) || ZGPUInstrInfo::isWMMAccu(MI)) {
    WmmSrcFull.set(Word, isFull(MI, Ops.Srcs[1]));
    Word |= Accumulate.put(ZGPUInstrInfo::isWMMAccu(MI)) | WmmDstFull.put(IsDstFull);
  } else {
    Word |= Saturate.put(getALU3Saturate(ISAOpcode, IsSrcFull, Ops.Mods)) |
            DstConvert.put(getALU3Convert(MI, ISAOpcode, IsSrcFull, IsDstFull));
  }

  countALU(IsSrcFull && IsDstFull, Ops.RepeatCount + 1, false);
  ++Facts.Counts[Ops.RepeatCount ? RepeatedALU : UnrepeatedALU];
  return Word;
}

//===----------------------------------------------------------------------===//
// Elementary functions
//===----------------------------------------------------------------------===//

uint64_t ZGPUMachineEncoder::encodeEFU(const MachineInstr &MI) {
  using namespace isa::efu;
  const ArithmeticOperands Ops(MI);
  const ZGPUOprndInfo &Source = Ops.Srcs[0];
  // A constant source is allowed only for a uniform result, and only while the encoding of uniform
  // registers is enabled.
  const bool MayBeConst = TM.getCompileOptions().EnableUGPREncoding && Ops.Dst.trc &&
                          ZGPURegisterInfo::isUGPRRegisterClass(Ops.Dst.trc);
  if (isImmediate(Source))
    ENCODE_FATAL_ERROR("The source0 operand of EFU can not be immediate");
  if (isDirectConst(Source) && !MayBeConst)
    ENCODE_FATAL_ERROR("The source0 operand of EFU can not be const");
  // Source 1 is checked but has no field in the word below, which encodes source 0 alone.
  if (isDirectConst(Ops.Srcs[1]))
    ENCODE_FATAL_ERROR("The source1 operand of EFU can not be const");
  if (isImmediate(Ops.Srcs[1]))
    ENCODE_FATAL_ERROR("The source1 operand of EFU can not be immediate");
  if (Ops.Mods & Mod::Saturate)
    ENCODE_FATAL_ERROR("The dst modifier is NOT allowed in EFU");

  // Source 0 sets the precision. Unlike in ALU2, any difference from the result sets DstConvert,
  // without a list of opcodes.
  const bool IsFull = isFull(MI, Source);
  const unsigned Work = Ops.RepeatCount + 1;
  // Elementary functions have counters of their own and don't go through countALU.
  Facts.Counts[EFUWork] += Work;
  if (isOutside())
    Facts.EFUOutside += Work;
  return isa::CategoryCode.put(uint64_t(isa::Category::Efu)) |
         Opcode.put(ZGPUInstrInfo::getISAOpcode(MI)) |
         Src.put(encodeSrcOperand(MI, Source, Ops.getRepeatOffset(0), InEFU)) |
         SrcKind.put(isDirectConst(Source)) | SrcModifiers.put(Mod::source(0).get(Ops.Mods)) |
         Dst.put(encodeDstOperand(MI, Ops.Dst)) | Repeat.put(Ops.RepeatCount) |
         SrcRepeat.put(Ops.Repeats[0]) | DstConvert.put(IsFull != isFull(MI, Ops.Dst)) |
         Full.put(IsFull);
}

//===----------------------------------------------------------------------===//
// Moves
//===----------------------------------------------------------------------===//

/// Gathers, scatters and swizzles: a register in each byte.
uint64_t ZGPUMachineEncoder::encodeRegisterLists(const MachineInstr &MI) {
  using namespace isa::mov;
  SmallVector<unsigned, 8> Srcs, Dsts;
  ZGPUInstrInfo::collectSrcRegs(Srcs, MI);
  ZGPUInstrInfo::collectDstRegs(Dsts, MI);
  // These operands don't pass through encodeSrcOperand, so their registers are counted here one by
  // one.
  for (const auto *List : {&Srcs, &Dsts})
    for (unsigned Reg : *List)
      countRegister(getHWNumber(Reg), ZGPUInstrInfo::getRegClassOfReg(MI, Reg));
  auto From = [&](unsigned I) { return getHWNumber(Srcs[I]); };
  auto To = [&](unsigned I) { return getHWNumber(Dsts[I]); };

  // A gather needs four sources, a scatter one source and four results, a swizzle two of each. The
  // first result isn't placed here: encodeMove has already put it into Dst. A swizzle leaves
  // RegisterList at 0.
  if (isFamily(MI, FGAT, HFGAT, HIGAT, IGAT))
    return Register0.put(From(0)) | Register1.put(From(1)) | Register2.put(From(2)) |
           Register3.put(From(3)) | RegisterList.put(1);
  if (isFamily(MI, FSCT, HFSCT, HISCT, ISCT))
    return Register0.put(From(0)) | Register1.put(To(1)) | Register2.put(To(2)) |
           Register3.put(To(3)) | RegisterList.put(2);
  return Register0.put(From(0)) | Register1.put(From(1)) | Register2.put(To(1));
}

/// The lane whose value a move into a uniform register takes.
static uint64_t encodeLane(const MachineInstr &MI) {
  using namespace isa::mov;
  if (!isFamily(MI, FMOVS, HFMOVS, HIMOVS, IMOVS))
    return 0;
  // The lane comes from a0 while the shader runs, or from operand 2 in the form with an immediate.
  // In other forms HasLane stays 0.
  if (ZGPUInstrInfo::isMOVSra(MI))
    return HasLane.put(1) | LaneFromA0.put(1);
  if (ZGPU::getForm(MI.getOpcode()) == "ri")
    return HasLane.put(1) | Lane.put(MI.getOperand(2).getImm());
  return 0;
}

uint64_t ZGPUMachineEncoder::encodeMove(const MachineInstr &MI) {
  using namespace isa::mov;
  ArithmeticOperands Ops(MI);
  if (ZGPUInstrInfo::isGetCycle(MI)) {
    assert(!Ops.RepeatCount && "cannot have rpt on getcycle");
    // The 64-bit counter is encoded as one repeat, and countALU below sees a work of 2. The 32-bit
    // one stays at 0.
    Ops.RepeatCount = MI.getOpcode() == ZGPU::GETCYCLE64;
  }
  Facts.UsesA0 |= MI.readsRegister(ZGPU::HW_A0) || MI.definesRegister(ZGPU::HW_A0);

  const uint32_t Destination = encodeDstOperand(MI, Ops.Dst);
  // A relative destination only uses a0 as its base, so it is no write of a0. The operand count is
  // tested before operand 0 is touched.
  const bool IsToA0 = MI.getNumOperands() && MI.getOperand(0).isReg() &&
                      MI.getOperand(0).getReg() == ZGPU::HW_A0 && !isRelative(Ops.Dst);
  const unsigned SourceType = ZGPUInstrInfo::getMovSrcType(MI);
  uint64_t Word = isa::CategoryCode.put(uint64_t(isa::Category::Mov)) |
                  Opcode.put(ZGPUInstrInfo::getISAOpcode(MI)) | Dst.put(Destination) |
                  isa::Ul.put(bool(Ops.Mods & Mod::UnlockRegion)) |
                  Sat.put(bool(Ops.Mods & Mod::Saturate)) | Rounding.put(Mod::Output.get(Ops.Mods));

  if (MI.getOpcode() == ZGPU::MOVMSK) {
    ZGPUOpdSet Masks;
    ZGPUInstrInfo::getDstOpdSet(Masks, MI, 0);
    // The width is stored less one: a mask of four elements gives 3. No source field is written
    // for this opcode.
    Word |=
        MaskWidth.put(Masks.getNumElems() - 1) | SrcType.put(ZGPU::U32) | DstType.put(ZGPU::U32);
  } else {
    Word |= SrcType.put(SourceType) | DstType.put(ZGPUInstrInfo::getMovDstType(MI));
    // Opcode 2 marks the moves with register lists, which get no repeat, lane or source kind.
    if (ZGPUInstrInfo::getISAOpcode(MI) == 2) {
      Word |= encodeRegisterLists(MI);
    } else {
      uint64_t Source = ZGPUInstrInfo::isGetCycle(MI)
                            ? uint64_t(isa::CcrCode)
                            : encodeSrcOperand(MI, Ops.Srcs[0], Ops.getRepeatOffset(0), InMove);
      Word |= Src.put(Source) | encodeLane(MI) | Repeat.put(Ops.RepeatCount) |
              SrcRepeat.put(Ops.Repeats[0]) | RelativeDst.put(isRelative(Ops.Dst));
      // The cycle counter was encoded by its fixed code, not from Srcs[0], so the kind of that
      // operand says nothing about it.
      if (!ZGPUInstrInfo::isGetCycle(MI))
        Word |= SrcKind.put(getSourceKind(Ops.Srcs[0]));
    }
  }

  if (ZGPUInstrInfo::isHIMOVArii(MI) && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_BOUNDS)) {
    // The bounds may come in either order: 7 and 2 are stored as lower 2 and upper 7. RelativeDst
    // is set whatever isRelative said of the destination.
    const int64_t Low = Ops.Srcs[1].Imm, High = Ops.Srcs[2].Imm;
    assert(Ops.Srcs[1].kind == ZGPUOprndInfo::IntImmediate &&
           Ops.Srcs[2].kind == ZGPUOprndInfo::IntImmediate &&
           "OpInfoHiBound.isIntImm() && OpInfoLoBound.isIntImm()");
    LowerBound.set(Word, std::min(Low, High));
    UpperBound.set(Word, std::max(Low, High));
    Word |= RelativeDst.put(1);
  }
  assert((!isRelative(Ops.Dst) || Destination <= 127 ||
          getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING)) &&
         "Out of range for destination relative addressing");
  if (IsToA0) {
    Facts.WritesA0 = true;
    if (SourceType != ZGPU::S16)
      ENCODE_FATAL_ERROR("The data type of src0 must be signed half integer s16 for MOVA");
  }

  // A source without a precision, such as an immediate, counts as full, so the destination
  // decides: an immediate moved into a half register is half work.
  const bool IsSrcFull = !hasPrecision(Ops.Srcs[0]) || isFull(MI, Ops.Srcs[0]);
  countALU(IsSrcFull && isFull(MI, Ops.Dst), Ops.RepeatCount + 1, true);
  return Word;
}

} // namespace zgpu
