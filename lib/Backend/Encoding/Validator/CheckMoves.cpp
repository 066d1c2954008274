//===- CheckMoves.cpp - Rules for moves and conversions -------------------===//

#include "Backend/Encoding/Validator/InstructionChecker.h"
#include "Foundation/Chips.h"
#include "llvm/Support/Format.h"

using namespace llvm;

namespace zgpu {

namespace {

// Tests moves and conversions against a table of rules, one per opcode. checkMove works out how
// many registers the result must have, checks the result and then the source according to its
// kind, and ends with the saturate modifier. The source half of a rule has two readings: for a
// register it is a set of kinds, for an immediate it is an ImmediateKind that checkMoveImmediate
// compares. Conversions also have their registers compared with the width of the types they name.
struct MoveRule {
  unsigned ResultKinds = 0; ///< 0: the instruction isn't for the hardware
  unsigned Source = 0;      ///< kinds of a register, or an ImmediateKind
  bool MaySaturate = false;
};

/// Immediates that a move may have. The sets of register kinds never look like these.
enum ImmediateKind : unsigned {
  // checkMoveImmediate compares these as whole values, not bit by bit. AnyImmediate is 0x720,
  // while the others together make 0x730, so it has to be named in each test that should accept
  // it.
  Integer16 = 0x310,
  Integer32 = 0x320, ///< or the address of a global
  HalfFloat = 0x410,
  SingleFloat = 0x420,
  AnyImmediate = 0x720,
};

} // namespace

static MoveRule getMoveRule(unsigned Opcode) {
  switch (Opcode) {
// Opcodes that the table lacks fall out of the switch and get the default rule. Its ResultKinds of
// 0 is what checkMove reports as undefined.
#define MOVE_RULE(Name, Result, Source, MaySaturate)                                               \
  case ZGPU::Name:                                                                                 \
    return {Result, Source, MaySaturate};
#include "Backend/Encoding/Validator/MoveRules.def"
  }
  return {};
}

void InstructionChecker::checkMove(const MachineInstr &MI) {
  using namespace ZGPU::Family;
  take(MI);
  const unsigned Opcode = MI.getOpcode();
  const MoveRule Rule = getMoveRule(Opcode);
  if (!Rule.ResultKinds)
    report("MIOpcodeUndefinedError: ",
           "MI opcode " + Twine(Opcode) + " in MVnCVT class is undefined.");

  // Some name each of their results, others the first of a row.
  const bool IsSwizzle = isFamily(Opcode, CSWZ, FSWZ, HFSWZ, HISWZ, ISWZ);
  const bool IsGather = isFamily(Opcode, FGAT, HFGAT, HIGAT, IGAT);
  const bool IsScatter = isFamily(Opcode, FSCT, HFSCT, HISCT, ISCT);
  unsigned NumResults = 1;
  if (IsSwizzle || Opcode == ZGPU::GETCYCLE64) {
    NumResults = 2;
  } else if (IsGather || IsScatter) {
    NumResults = 4;
  } else if (Opcode != ZGPU::GETCYCLE32) {
    // Only instructions that get here may repeat, at most 3 times. A repeated move writes a row of
    // registers, one more than the repeats: 2 repeats need 3 registers.
    checkRepeat(MI, 3);
    NumResults = ZGPUInstrInfo::getDestRptVal(MI) + 1;
  }

  const bool IsConversion = ZGPUInstrInfo::isConvertInstruction(MI);
  const unsigned SourceType = ZGPUInstrInfo::getMovSrcType(MI);
  const unsigned ResultType = ZGPUInstrInfo::getMovDstType(MI);
  const bool IsFloatToShort =
      SourceType == ZGPU::F32 && (ResultType == ZGPU::U16 || ResultType == ZGPU::S16);
  // All the conditions must hold: the chip has the workaround, the instruction is a conversion
  // from F32 to a 16-bit integer, and it could run on uniform registers. A plain move with the
  // same types passes.
  if (getTargetFeatures().getWorkarounds().has(Workaround::NoFloatToShortOnScalarALU) &&
      IsConversion && IsFloatToShort && ZGPUInstrInfo::isUniformCapable(MI, false))
    report("NoCvtF32I16InSALUInKite17Error: ", "Kite HW Errata #217");

  const ZGPUOprndInfo Result = getResult(MI), Source = getSource(MI, 0);
  requireRegister(Result);
  // For MOVMSK the result need only be a register; its kind and count are left alone.
  if (Opcode != ZGPU::MOVMSK) {
    // A uniform register may be moved nowhere, which waits for it.
    const bool OnlyWaits =
        Opcode == ZGPU::IMOVrr && Result.Reg == ZGPU::HW_R63 && Source.trc == &ZGPU::UGPRCRegClass;
    if (!OnlyWaits)
      checkResultRegister(Result, Rule.ResultKinds, true, NumResults);
    // This stands outside the exception above, so the width of a converted result is tested in
    // either case.
    if (IsConversion)
      checkConvertedOperand(Result, ResultType);
  }

  switch (Source.kind) {
  case ZGPUOprndInfo::None:
    break;
  case ZGPUOprndInfo::LocalMemory:
    checkLocalMemoryOffset(Source);
    break;
  case ZGPUOprndInfo::Register:
    // Gathers and scatters ignore the source kinds of their rule: the source must be of the same
    // kind as the result, so a half result asks for a half source.
    checkSourceRegister(Source, IsGather || IsScatter ? getRegisterKind(Result) : Rule.Source,
                        true);
    // A half type may be read from a uniform register. Without this exception
    // checkConvertedOperand would ask for a half register there.
    if (IsConversion && !(ZGPUInstrInfo::isHalfDataType(SourceType) &&
                          ZGPURegisterInfo::isUGPRRegisterClass(Source.trc)))
      checkConvertedOperand(Source, SourceType);
    break;
  // Immediates and global addresses land here, and so does a memory operand, which
  // checkMoveImmediate reports in its own default case.
  default:
    checkMoveImmediate(Source, Rule.Source);
  }

  const bool TypesSaturate =
      isFamily(Opcode, CSWZ, CVT) && ZGPUInstrInfo::isValidTypePair(SourceType, ResultType);
  // The bool turns into 1, which is the MaySaturate bit of the mask that checkResultModifiers
  // expects.
  checkResultModifiers(MI, Rule.MaySaturate || TypesSaturate, false);
}

/// A conversion names its types, and the registers must be as wide.
void InstructionChecker::checkConvertedOperand(const ZGPUOprndInfo &Info, unsigned Type) {
  // A0 counts as half whatever its class says. The comparison works both ways: a full register for
  // a half type is as wrong as a half register for a full type.
  const bool IsHalf =
      ZGPURegisterInfo::isHalfPrecisionRegisterClass(Info.trc) || Info.Reg == ZGPU::HW_A0;
  if (IsHalf != ZGPUInstrInfo::isHalfDataType(Type))
    reportType(Info, IsHalf ? "Full Register" : "Half Register");
}

void InstructionChecker::checkMoveImmediate(const ZGPUOprndInfo &Info, unsigned Allowed) {
  switch (Info.kind) {
  case ZGPUOprndInfo::IntImmediate: {
    // An integer 0 may stand for a float zero, since the bits are the same. Other integers are
    // refused where a float is wanted.
    if (Info.Imm == 0 && (Allowed == HalfFloat || Allowed == SingleFloat))
      return;
    if (Allowed != Integer16 && Allowed != Integer32 && Allowed != AnyImmediate)
      report("ImmUndefinedTypeError: ", "Undefined imm type found.");
    // The sign is dropped before the comparison, so for Integer16 both 65535 and -65535 pass and
    // 65536 doesn't. Integer32 and AnyImmediate share the 32-bit limit.
    const uint64_t Magnitude = std::abs(Info.Imm);
    const uint64_t Largest = Allowed == Integer16 ? UINT16_MAX : UINT32_MAX;
    if (Magnitude > Largest)
      report("UImmRangeError: ", Twine(Magnitude) +
                                     " is out of range. The value must must be >= 0 and < " +
                                     Twine(Largest) + ".");
    return;
  }
  case ZGPUOprndInfo::HalfImmediate: {
    constexpr float LargestHalf = 65504;
    if (Allowed != HalfFloat && Allowed != AnyImmediate)
      report("FImmNotAllowedError: ", "float 16 immediate operand is not allowed.");
    // 65504 is the largest finite half. Zero, infinity and NaN are not normal numbers and pass
    // without the range test; 70000 is reported.
    if (std::isnormal(Info.Float) && std::abs(Info.Float) > LargestHalf) {
      std::string Value;
      // The stream is a temporary that is gone at the end of this statement, so Value is complete
      // when the next one reads it.
      raw_string_ostream(Value) << format("%e", Info.Float);
      report("FImmRangeError: ", Value + " is not allowed in the ISA spec.");
    }
    return;
  }
  case ZGPUOprndInfo::SingleImmediate:
    if (Allowed != SingleFloat && Allowed != AnyImmediate)
      report("FImmNotAllowedError: ", "float 32 immediate operand is not allowed.");
    return;
  case ZGPUOprndInfo::GlobalAddress:
    // AnyImmediate is not enough for an address: the rule must say Integer32.
    if (Allowed != Integer32)
      reportType(Info, "32-bit integer immediate (global address)");
    return;
  default:
    reportType(Info, "Immediate");
  }
}

} // namespace zgpu
