//===- AluSourceChecks.cpp - Sources of arithmetic instructions -----------===//

#include "Assembly/Assembler/Checks/CommonChecks.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// Immediates
//===----------------------------------------------------------------------===//

std::optional<FloatConstant> getFloatImmediateCode(const AsmImmediate &Immediate) {
  // One value in both precisions. The literal's own precision selects which column is compared.
  struct KnownFloat {
    uint32_t Code;
    uint64_t HalfBits, FullBits;
  };
  // The match is on exact bits, so nothing is rounded to a neighbour. Half 0x3800 and full
  // 0x3F000000 both mean 0.5 and give code 1, while a half -0.0 (0x8000) matches no row and is
  // rejected. Codes 4 to 10 belong to the named and special constants below.
  static constexpr KnownFloat KnownFloats[] = {{0, 0x0000, 0x00000000},
                                               {1, 0x3800, 0x3F000000},
                                               {2, 0x3C00, 0x3F800000},
                                               {3, 0x4000, 0x40000000},
                                               {11, 0x4400, 0x40800000}};
  if (const auto *Float = std::get_if<FloatBits>(&Immediate.value)) {
    for (const KnownFloat &Known : KnownFloats)
      if (Float->bits == (Float->precision == Precision::Half ? Known.HalfBits : Known.FullBits))
        return FloatConstant{Known.Code};
    return std::nullopt;
  }
  if (const auto *Special = std::get_if<SpecialConstant>(&Immediate.value)) {
    switch (*Special) {
    case SpecialConstant::InversePi:
      return FloatConstant{6};
    case SpecialConstant::InverseLog2E:
      return FloatConstant{7};
    case SpecialConstant::InverseLog2Ten:
      return FloatConstant{9};
    // Infinities and NaN have no code. They are listed so that each switch names its cases, and
    // the empty result becomes the caller's error.
    case SpecialConstant::MinusInfinity:
      return std::nullopt;
    }
  }
  if (const auto *Named = std::get_if<NamedConstant>(&Immediate.value)) {
    switch (*Named) {
    case NamedConstant::E:
      return FloatConstant{4};
    case NamedConstant::Pi:
      return FloatConstant{5};
    case NamedConstant::Log2E:
      return FloatConstant{8};
    case NamedConstant::Log2Ten:
      return FloatConstant{10};
    case NamedConstant::Infinity:
    case NamedConstant::NaN:
      return std::nullopt;
    }
  }
  // Reached by integer immediates, which have no float code.
  return std::nullopt;
}

/// Value is signed when it is written in decimal, unsigned when it is hexadecimal.
template <typename T>
static bool checkIntegerRange(SemanticAnalyzer &A, T Value, int32_t Truncated, unsigned IntegerBits,
                              const SourceLocation &Location) {
  // Decimal values may use the full signed range, hexadecimal ones only its non-negative half.
  // With IntegerBits of 10, decimal -512 to 511 fits, but hexadecimal stops at 0x1FF, because
  // 0x200 would set the sign bit and turn negative.
  bool Fits = std::is_signed_v<T> ? isIntN(IntegerBits, int64_t(Value))
                                  : isUIntN(IntegerBits - 1, uint64_t(Value));
  return Fits || A.report(DiagnosticKind::OutOfRangeImmediate, Location,
                          "ALU signed immediate operand must fit in ", IntegerBits,
                          " bits signed (", Value, " will be truncated to ", Truncated, ")");
}

// Fills Source.value with an integer or a FloatConstant. Integers are stored before they are
// checked, so a false result can leave a truncated value behind.
static bool checkImmediate(SemanticAnalyzer &A, SourceOperand &Source,
                           const AsmImmediate &Immediate, unsigned IntegerBits) {
  if (const auto *Decimal = std::get_if<int64_t>(&Immediate.value)) {
    // Keeps the low IntegerBits bits and extends their top bit. With 10 bits, 600 becomes 600 -
    // 1024 = -424. The range check below gets the untruncated 64-bit value, otherwise it could not
    // see the loss.
    int32_t Truncated = SignExtend32(uint32_t(*Decimal), IntegerBits);
    Source.value = Truncated;
    return checkIntegerRange(A, *Decimal, Truncated, IntegerBits, Source.location);
  }
  if (const auto *Hexadecimal = std::get_if<uint64_t>(&Immediate.value)) {
    int32_t Truncated = SignExtend32(uint32_t(*Hexadecimal), IntegerBits);
    Source.value = Truncated;
    // Every hexadecimal immediate is reported, even one that fits. The range check runs only if
    // this report returns true; 0x3FF in 10 bits can thus give two messages, with -1 as the
    // truncated value.
    return A.report(DiagnosticKind::HexUsedAsSigned, Source.location,
                    "ALU hex immediate will be interpreted as ", IntegerBits,
                    "-bit two's complement value: ", Truncated) &&
           checkIntegerRange(A, *Hexadecimal, Truncated, IntegerBits, Source.location);
  }
  // Only non-integer immediates get here, so an empty result means a float without a code.
  std::optional<FloatConstant> Constant = getFloatImmediateCode(Immediate);
  if (!Constant)
    return A.error(DiagnosticKind::UnsupportedFloatImmediate, Source.location,
                   "ALU instructions only support the following floating-point values as "
                   "immediates:\n    0.0, 0.5, 1.0, 2.0, 4.0, pi, e, 1/pi, log2(10), log2(e), "
                   "1/log2(10), 1/log2(e)");
  Source.value = *Constant;
  return true;
}

//===----------------------------------------------------------------------===//
// All kinds of sources
//===----------------------------------------------------------------------===//

bool checkAluSourceOperand(SemanticAnalyzer &A, SourceOperand &Source, const AsmOperand &Operand,
                           unsigned IntegerBits) {
  // Built up front because both the wrong operand type below and the final register file check use
  // it.
  std::string KindText = "ALU source operand must be GPR, uGPR, constant register" +
                         describeOptionalSources(A) + ", or immediate";
  Source.location = Operand.location;
  if (const auto *Immediate = Operand.getAs<AsmImmediate>()) {
    // The precision is set before the value is checked, and the immediate path returns without any
    // register checks.
    Source.precision = Immediate->precision;
    return checkImmediate(A, Source, *Immediate, IntegerBits);
  }

  // Plain and relative operands both end up in this one reference, so the file check at the end
  // serves both.
  RegisterRef Register;
  if (const auto *Plain = Operand.getAs<AsmRegister>()) {
    if (!resolveRegisterOperand(A, Register, *Plain, Operand.location))
      return false;
    // Register kinds that carry no precision of their own count as full.
    Source.precision = getKindInfo(Plain->kind).precision.value_or(Precision::Full);
  } else if (const auto *Relative = Operand.getAs<AsmRelativeAddress>()) {
    if (!checkRelativeAddressing(A, Register, *Relative, Operand.location))
      return false;
    Source.precision = getKindInfo(Relative->kind).precision.value_or(Precision::Full);
  } else {
    return A.error(DiagnosticKind::InvalidOperand, Operand.location, KindText);
  }
  // The register is stored before its file is checked, so Source is only usable when the result is
  // true.
  Source.value = Register;
  return checkSourceFile(A, Register.file, Operand.location, KindText);
}

bool checkLastSourceFlag(SemanticAnalyzer &A, bool &Last, const AsmOperand &Operand,
                         const SourceLocation &Location) {
  const auto *Register = Operand.getAs<AsmRegister>();
  // Stays empty for anything but a plain register, such as an immediate or a relative address. An
  // empty optional is unequal to both files below, so those operands get the error too.
  std::optional<RegisterFile> File;
  if (Register)
    File = getKindInfo(Register->kind).registerFile;
  if (File != RegisterFile::GPR && File != RegisterFile::EfuLocal)
    return A.error(DiagnosticKind::IllegalSourceFlag, Location,
                   "(last) source flag can only be used with GPR",
                   A.isSince(Oriole) ? " or ELR" : "", " source operand");
  if (!checkSpecifiedOnce(A, Last, DiagnosticKind::OverridingSourceFlag, Location, "(last) flag"))
    return false;
  Last = true;
  return true;
}

// GivenBefore records that (r) was written, Applies whether it has an effect. They are separate
// because a second (r) must be noticed even when the instruction does not repeat and Applies stays
// false.
bool checkRepeatSourceFlag(SemanticAnalyzer &A, bool &GivenBefore, bool &Applies, bool Repeats,
                           const SourceLocation &Location, StringRef Name) {
  if (!checkSpecifiedOnce(A, GivenBefore, DiagnosticKind::OverridingSourceFlag, Location, Name))
    return false;
  GivenBefore = true;
  Applies = Repeats;
  // Without a repeat the flag is reported, and the source is kept with Applies false if report
  // returns true.
  return Repeats ||
         A.report(DiagnosticKind::SrcRptHasNoEffect, Location,
                  "Source (r) flag has no effect because the instruction does not repeat");
}

// Needs repeatApplies to be final, so source flags must be handled first. Immediates occupy no
// registers and pass. A register without an effective (r) is tracked with a count of 0, however
// often the instruction repeats; with it, RepeatCount is passed on.
bool trackSourceFootprint(SemanticAnalyzer &A, const SourceOperand &Source, uint32_t RepeatCount) {
  const RegisterRef *Register = Source.getRegister();
  return !Register || trackRegisterFootprint(A, *Register, Source.precision, Source.location,
                                             Source.repeatApplies ? RepeatCount : 0, "repeat");
}

} // namespace zgpu::assembly
