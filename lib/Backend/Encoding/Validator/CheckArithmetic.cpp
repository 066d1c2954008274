//===- CheckArithmetic.cpp - Rules for arithmetic -------------------------===//
//
// An instruction with two sources reads one constant or one immediate, one with
// three sources two constants. A result goes to a register of the precision of its
// sources, or is converted where the hardware can.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/Validator/InstructionChecker.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ArithmeticRules.h"
#include "Foundation/Chips.h"
#include "Foundation/MathEmulation.h"
#include "llvm/Support/Format.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Two sources
//===----------------------------------------------------------------------===//

namespace {

/// Hardware opcodes that have rules of their own.
enum : unsigned {
  UMULL = 50,
  // BARYi shares this number with other instructions, so checks that concern only one of them
  // compare MI.getOpcode() instead.
  BARYorFLAT = 57,
  UADDHorISHB = 62,
  UCAT = 63,
};

/// What the sources of an instruction are.
struct SourceCounts {
  // Both are numbers of sources, held against the limits after all sources have been visited.
  unsigned Constants = 0, Immediates = 0;
  unsigned ExtraOperands = 0; ///< behind a source that is reached through a0
  // Union of the kinds seen. It tells which kinds occur, but not how often.
  unsigned Kinds = 0;

  // Kind has to be a single kind, since constants are found by equality. A full uniform register
  // counts as a constant and so uses up the same limit.
  void add(unsigned Kind) {
    Kinds |= Kind;
    Constants += Kind == FullConstant || Kind == HalfConstant || Kind == FullUniform;
  }
  // Only temporaries are compared; a half constant beside a full temporary is no mismatch here.
  bool mixesPrecisions() const { return Kinds & FullTemporary && Kinds & HalfTemporary; }
};

} // namespace

static bool writesUniform(const ZGPUOprndInfo &Result) {
  return Result.kind == ZGPUOprndInfo::Register &&
         ZGPURegisterInfo::isUGPRRegisterClass(Result.trc);
}

// Checks the sources first, since their precision decides whether the result counts as converted,
// and then the result and the modifiers. What is allowed comes from the rule of the ISA opcode.
void InstructionChecker::checkALU2(const MachineInstr &MI) {
  if (MI.getOpcode() == ZGPU::FCHKPTrr || MI.getOpcode() == ZGPU::ICHKPTrr ||
      MI.getOpcode() == ZGPU::STACKADJUST)
    return;
  take(MI);
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  const ALU2Rule Rule = getALU2Rule(ISAOpcode);
  if (!Rule.NumSources)
    report("ISAOpcodeUndefinedError: ",
           "ISA opcode " + Twine(ISAOpcode) + " in ALU2 class is undefined.");
  checkRepeat(MI, 3);
  // Interpolation has a slot and coordinates in place of ordinary sources. It therefore skips
  // checkALU2Sources(), and with it the limits on constants and the number of operands.
  if (ISAOpcode == BARYorFLAT)
    checkInterpolation(MI, Rule.SourceKinds);
  if (MI.getOpcode() == ZGPU::BARYi)
    return;
  const ZGPUOprndInfo Result = getResult(MI);
  // For interpolation the opcode alone gives the precision, for the rest the sources have a say as
  // well.
  const bool IsFullPrecision =
      ISAOpcode == BARYorFLAT ? !ZGPUInstrInfo::isHalfPrecisionOpcode(MI.getOpcode())
                              : checkALU2Sources(MI, Result, Rule.NumSources, Rule.SourceKinds);

  // A repeat writes one more register each time, so a repeat value of 3 covers 4 registers.
  const unsigned ResultKind =
      checkResultRegister(Result, Rule.ResultKinds, false, ZGPUInstrInfo::getDestRptVal(MI) + 1);
  constexpr unsigned FullKinds =
      FullTemporary | FullConstant | ScalarRegister | StackPointer | FullUniform;
  // True if full sources meet a half result or half sources a full one. UCAT is exempt, so its
  // result is never treated as converted.
  const bool ChangesPrecision =
      ISAOpcode != UCAT && (IsFullPrecision ? ResultKind & AnyHalf : ResultKind & FullKinds);
  checkResultModifiers(MI, Rule.ResultMods, ChangesPrecision);
  for (unsigned I = 0; I < std::min(Rule.NumSources, 2u); ++I)
    checkSourceModifier(MI, I, Rule.SourceMods[I]);
}

/// The slot of a varying and, for BARYi, the two barycentric coordinates.
void InstructionChecker::checkInterpolation(const MachineInstr &MI, unsigned Allowed) {
  if (MI.getOpcode() == ZGPU::BARYi) {
    const ZGPUOprndInfo Coordinates = getSource(MI, 1), Result = getResult(MI);
    checkSourceRegister(Coordinates, Allowed, false);
    requireRegister(Result);
    // The coordinates lie in a register and the one after it. With a repeat, the result may not
    // start at either: for coordinates in 4 and 5, a result at 4 or 5 is reported. Without a
    // repeat, sharing is accepted.
    if (ZGPUInstrInfo::getDestRptVal(MI) &&
        (Result.Reg == Coordinates.Reg || Result.Reg == Coordinates.Reg + 1))
      report("DstAndSrcHaveSameRegError: ",
             "Destination register and source 1 register use the same register.");
  }
  // This holds for each instruction with this ISA opcode, not only for BARYi.
  if (const ZGPUOprndInfo Slot = getSource(MI, 0); Slot.kind != ZGPUOprndInfo::IntImmediate)
    reportType(Slot, "Integer Immedaite");
}

// Checks each source by itself, then the limits on all of them together. Returns whether the
// instruction works in full precision, which takes an opcode that isn't half and no half register
// among the sources.
bool InstructionChecker::checkALU2Sources(const MachineInstr &MI, const ZGPUOprndInfo &Result,
                                          unsigned NumSources, unsigned Allowed) {
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  SourceCounts Sources;
  for (unsigned I = 0; I < NumSources; ++I) {
    const ZGPUOprndInfo Info = getSource(MI, I);
    switch (Info.kind) {
    case ZGPUOprndInfo::SingleImmediate:
      // A single immediate counts as a full temporary, so that using it beside a half temporary is
      // reported as mixed precision. A half immediate leaves no such trace.
      Sources.Kinds |= FullTemporary;
      LLVM_FALLTHROUGH;
    case ZGPUOprndInfo::IntImmediate:
    case ZGPUOprndInfo::HalfImmediate:
      checkALU2Immediate(Info, ISAOpcode);
      // For this opcode the value is still checked, but the immediate doesn't count towards the
      // limits below.
      Sources.Immediates += ISAOpcode != UADDHorISHB;
      break;
    case ZGPUOprndInfo::LocalMemory:
      checkLocalMemoryOffset(Info);
      // A register other than 0 means one more operand in the instruction, which
      // checkOperandCount() has to expect.
      Sources.ExtraOperands += Info.Reg != 0;
      break;
    case ZGPUOprndInfo::Register: {
      const unsigned Kind = checkSourceRegister(Info, Allowed, true);
      Sources.add(Kind);
      // A register reached through a0 brings two more operands.
      Sources.ExtraOperands += isRelative(Info) ? 2 : 0;
      // UMULL takes no half sources, even where the mask of its rule would let them pass.
      if (ISAOpcode == UMULL && Kind & AnyHalf)
        requireKind(Info, Kind, FullTemporary);
      break;
    }
    default:
      reportType(Info, "Register or immediate");
    }
  }
  // Chips with this feature may combine a constant with an immediate. Clearing the count after the
  // loop lifts both limits on immediates below, while their values have been checked already.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE))
    Sources.Immediates = 0;
  if (Sources.mixesPrecisions())
    report("SrcRegPrecisionMismatchError: ", "Source registers have different precisions.");

  // Two constants are accepted for a uniform result, if its encoding is enabled, and for a
  // predicate result. The class of the result may be null, hence the test before it is used. The
  // limit on immediates stays in force either way.
  const bool MayReadTwoConstants =
      (writesUniform(Result) && Options.EnableUGPREncoding) ||
      (Result.trc && ZGPURegisterInfo::isPredRegisterClass(Result.trc) && Sources.Constants == 2);
  if (!MayReadTwoConstants && Sources.Constants >= 2)
    report("NumConstRegsError: ", "# of constant registers must be < 2.");
  if (Sources.Immediates >= 2)
    report("NumImmsError: ", "# of immediates must be < 2.");
  // Catches one constant beside one immediate, which neither limit above reports: 1 + 1 reaches 2.
  if (!MayReadTwoConstants && Sources.Constants + Sources.Immediates >= 2)
    report("NumConstRegsOrImmsError: ", "# of const regs or immediates must be < 2.");
  // ISHB has its shift behind the sources.
  if (!ZGPUInstrInfo::isCompareInstruction(MI))
    checkOperandCount(MI,
                      NumSources + 2 + Sources.ExtraOperands + isFamily(MI, ZGPU::Family::ISHB));
  return !(Sources.Kinds & AnyHalf) && !ZGPUInstrInfo::isHalfPrecisionOpcode(MI.getOpcode());
}

/// The bits of 0, 0.5, 1, 2, e, pi, 1/pi, ln 2, log2 e, log10 2, log2 10 and 4.
static constexpr uint32_t SingleConstants[] = {0x00000000, 0x3F000000, 0x3F800000, 0x40000000,
                                               0x402DF854, 0x40490FDB, 0x3EA2F983, 0x3F317218,
                                               0x3FB8AA3B, 0x3E9A209B, 0x40549A78, 0x40800000};
static constexpr uint16_t HalfConstants[] = {0x0000, 0x3800, 0x3C00, 0x4000, 0x4170, 0x4248, 0x3518,
                                             0x398C, 0x3DC4, 0x3DC5, 0x34D1, 0x42A5, 0x4400};

void InstructionChecker::checkALU2Immediate(const ZGPUOprndInfo &Info, unsigned ISAOpcode) {
  if (Info.kind == ZGPUOprndInfo::IntImmediate) {
    // ISA opcodes whose integer immediate is held to the unsigned limit of 1024. The others accept
    // -1024 to 1023.
    constexpr unsigned Unsigned[] = {16, 18, 20, 22, 24, 28, 29, 30, 31,
                                     33, 47, 48, 50, 53, 54, 55, 56, 59};
    if (is_contained(Unsigned, ISAOpcode)) {
      if (Info.Imm >= 1024)
        report("UImmRangeError: ",
               Twine(Info.Imm) + " is out of range. The value must must be >= 0 and < 1024.");
    } else if (Info.Imm < -1024 || Info.Imm >= 1024) {
      report("SImmRangeError: ", Twine(Info.Imm) + " is out of range. The valu must must be > "
                                                   "-1024 and < 1024.");
    }
    return;
  }
  // Bits are compared, not values, so a number has to match exactly: 1.0 is found as 0x3F800000,
  // but -0.0 is not, as its sign bit is set. Halves are converted first, which turns 1.0 into
  // 0x3C00.
  const bool IsKnown = Info.kind == ZGPUOprndInfo::HalfImmediate
                           ? is_contained(HalfConstants, makeHalf(RoundTowardZero, Info.Float).Bits)
                           : is_contained(SingleConstants, FloatToBits(Info.Float));
  if (!IsKnown) {
    std::string Value;
    raw_string_ostream(Value) << format("%e", Info.Float);
    report("FImmRangeError: ", Value + " is not allowed in the ISA spec.");
  }
}

//===----------------------------------------------------------------------===//
// Three sources
//===----------------------------------------------------------------------===//

/// A product of two matrices has registers of its own precision for each source.
static bool isHalfMatrixSource(unsigned Form, unsigned Source) {
  // Rows are forms and columns are sources. In form 0 the first two sources are halves and the
  // third is full. Form must be below 4, as it isn't checked here.
  static constexpr bool IsHalf[4][3] = {
      {true, true, false}, {false, false, true}, {false, true, false}, {false, true, true}};
  return IsHalf[Form][Source];
}

// Visits the three sources once, adding up what they are, and then checks the rules that concern
// several of them. Matrix products replace the masks of the rule by their own.
void InstructionChecker::checkALU3(const MachineInstr &MI) {
  if (ZGPUInstrInfo::isWMM(MI))
    return;
  take(MI);
  checkRepeat(MI, 3);
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  const ALU3Rule Rule = getALU3Rule(ISAOpcode);
  const ZGPUOprndInfo Result = getResult(MI);
  const unsigned ResultKind =
      checkResultRegister(Result, Rule.ResultKinds, false, ZGPUInstrInfo::getDestRptVal(MI) + 1);
  // This call also reports sources that a uniform result can't have, so it does more than answer
  // the question.
  const bool MayReadAll = mayReadManyConstants(MI, Result);
  constexpr unsigned FirstShift = 24, LastShift = 28;
  SourceCounts Sources;
  bool HasRelative = false, IsFirstUniform = false;
  for (unsigned I = 0; I < 3; ++I) {
    const ZGPUOprndInfo Info = getSource(MI, I);
    const bool IsMiddle = I == 1, IsUniform = Info.trc == &ZGPU::UGPRCRegClass;
    // Two uniform registers clash only as sources 0 and 1; source 2 may be one as well.
    // IsFirstUniform is set after this test and only by source 0.
    assert((MayReadAll || !IsMiddle || !IsFirstUniform || !IsUniform ||
            getTargetFeatureFlag(ChipFlag::ZF_HAS_KITE_ENCODING)) &&
           "only one of src 0 & 1 can be of ugpr class");
    IsFirstUniform |= I == 0 && IsUniform;
    switch (Info.kind) {
    case ZGPUOprndInfo::IntImmediate:
    case ZGPUOprndInfo::HalfImmediate:
    case ZGPUOprndInfo::SingleImmediate:
      // The middle source takes no immediate at all. The outer ones take any kind if the option is
      // on, and otherwise only integers, for ISA opcodes 24 to 28.
      if (IsMiddle ||
          !(Options.EnableSignedImmInALU3 || (Info.kind == ZGPUOprndInfo::IntImmediate &&
                                              ISAOpcode >= FirstShift && ISAOpcode <= LastShift)))
        reportType(Info, "Register");
      break;
    case ZGPUOprndInfo::LocalMemory:
      checkLocalMemoryOffset(Info);
      Sources.ExtraOperands += Info.Reg != 0;
      break;
    default: {
      // The rule has two masks: index 0 serves the first and the third source, index 1 the middle
      // one.
      unsigned Allowed = Rule.SourceKinds[IsMiddle];
      // The form decides for each source whether it is half or full, so one mask for the whole
      // instruction wouldn't do.
      if (ZGPUInstrInfo::isMMAD32Instruction(MI))
        Allowed = isHalfMatrixSource(ZGPUInstrInfo::getMMAD32Rpt(MI), I)
                      ? (IsMiddle ? 0x802 : 0x80A)
                      : (IsMiddle ? 0x401 : 0x405);
      Sources.add(checkSourceRegister(Info, Allowed, !IsMiddle));
      if (isRelative(Info)) {
        HasRelative = true;
        Sources.ExtraOperands += 2;
      }
    }
    }
  }

  // MAD32U16, MAD32F16 and MAD32BF16 take halves into a full sum.
  constexpr unsigned MAD32U16 = 16, MAD32F16 = 17, MAD32BF16 = 18;
  if ((ISAOpcode < MAD32U16 || ISAOpcode > MAD32BF16) && Sources.mixesPrecisions())
    report("SrcRegPrecisionMismatchError: ", "Source registers have different precisions.");
  // Leaves ISA opcodes 16 and 18. One full source demands a full temporary as the result; without
  // any, the result has to be a half temporary.
  if (ISAOpcode != MAD32F16 && ISAOpcode >= MAD32U16 && ISAOpcode <= MAD32BF16) {
    const bool HasFull =
        Sources.Kinds & (FullTemporary | FullConstant | StackPointer | FullUniform);
    if (!(ResultKind & (HasFull ? FullTemporary : HalfTemporary)))
      report("DstAndSrcRegPrecisionMismatchError: ", "Source registers have different precisions.");
  }
  if (!MayReadAll && Sources.Constants >= 3)
    report("NumConstRegsError: ", "# of constant registers must be < 3.");
  if (Sources.Constants == 2 && HasRelative &&
      !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ALU3_DUAL_RELATIVE_CONST))
    report("SrcRegRelNotAllowedError: ",
           "If src0 and src2 are constant regs, no relative addressing on both");
  // Three plain sources make 5 operands; if one of them is reached through a0, 7 are expected.
  checkOperandCount(MI, Rule.NumSources + 2 + Sources.ExtraOperands);

  checkResultModifiers(MI, Rule.ResultMods, false);
  for (unsigned I = 0; I < Rule.NumSources; ++I)
    checkSourceModifier(MI, I, Rule.SourceMods[I]);
}

/// On the scalar ALU all sources may be constants, and none may be a register of the fibers.
bool InstructionChecker::mayReadManyConstants(const MachineInstr &MI, const ZGPUOprndInfo &Result) {
  // MAD instructions and ISA opcodes 14, 15 and 29 keep the usual limit on constants, even if
  // their result is uniform.
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SCALAR_ALU) ||
      ZGPUInstrInfo::isMADInstruction(MI) || hasISAOpcode(MI, 14, 15, 29) || !writesUniform(Result))
    return false;
  for (unsigned I = 0; I < 3; ++I) {
    const ZGPUOprndInfo Info = getSource(MI, I);
    // Relies on the kinds of immediates being neighbours in the enumeration, with IntImmediate
    // first and SingleImmediate last.
    const bool IsImmediate =
        Info.kind >= ZGPUOprndInfo::IntImmediate && Info.kind <= ZGPUOprndInfo::SingleImmediate;
    if (!IsImmediate && !(Info.kind == ZGPUOprndInfo::Register &&
                          (ZGPURegisterInfo::isUGPRRegisterClass(Info.trc) ||
                           ZGPURegisterInfo::isConstRegisterClass(Info.trc))))
      reportType(Info, "Const, Imm, or UGPR");
  }
  // Also true after a report above: the limit on constants is lifted because of the result, not
  // because the sources are right.
  return true;
}

//===----------------------------------------------------------------------===//
// Elementary functions
//===----------------------------------------------------------------------===//

void InstructionChecker::checkEFU(const MachineInstr &MI) {
  take(MI);
  const ZGPUOprndInfo Result = getResult(MI);
  checkResultRegister(Result, 0xC53, false, ZGPUInstrInfo::getDestRptVal(MI) + 1);
  // The two masks have no bit in common, so a source that suits a uniform result is refused for
  // any other result, and the other way round.
  checkSourceRegister(getSource(MI, 0), writesUniform(Result) ? 0xC1C : 0x043, false);
}

} // namespace zgpu
