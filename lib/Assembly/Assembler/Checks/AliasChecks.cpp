//===- AliasChecks.cpp - alias.tex, alias.rt and alias.mem ----------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/CommonChecks.h"
#include "ShaderObject/Records.h"
#include "llvm/ADT/APFloat.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Checks one alias instruction and fills in its SyncFields: a destination and either one immediate
// or up to four registers. check() takes prefixes, modifiers and operands in that order, because
// operands are judged by the precision that the datatype modifier leaves in Width and by the
// repeat count. What an instruction may have depends on the attributes of its opcode. The first
// check that fails ends the work. Only at the end does the analyzer learn which render target
// components or GPRs are aliased.
class AliasCheck {
public:
  // Checked.opcode must be set by now, since the mnemonic and the attributes are looked up by it.
  // The object keeps references to its arguments and a view of the operands, so it must not
  // outlive them.
  AliasCheck(SemanticAnalyzer &A, CheckedInstruction &Checked, SyncFields &Fields,
             const AsmInstruction &Instruction)
      : A(A), Checked(Checked), Fields(Fields), Instruction(Instruction),
        Operands(Instruction.operands), Mnemonic(getMnemonic(Checked.opcode)),
        Attributes(getInstructionDescriptor(Checked.opcode).get<SYNCAttributes>()) {}

  bool check();

private:
  bool checkFlag(const AsmPrefix &Flag);
  bool checkModifier(const AsmInstructionModifier &Modifier);
  bool setDatatype(const AsmInstructionModifier &Modifier, Datatype Type, Precision P,
                   bool IsBySize = false);
  bool checkNoHelper(const AsmInstructionModifier &Modifier);
  bool checkCount(const AsmInstructionModifier &Modifier);
  bool checkOperandCount();
  bool checkDestination(const AsmOperand &Operand);
  bool checkImmediate(const AsmOperand &Operand, const AsmImmediate &Immediate);
  bool checkInteger(const AsmOperand &Operand, const AsmImmediate &Immediate, int64_t Value);
  bool checkFirstRegister(const AsmOperand &Operand, const AsmRegister &Register);
  bool checkFirstSource(const AsmOperand &Operand);
  bool checkFurtherSource(unsigned Index);
  void declareOutput();

  bool checkSourceFlags(const AsmOperand &Operand) {
    return Operand.modifiers.empty() ||
           A.error(DiagnosticKind::IllegalSourceFlag, Operand.modifiers[0].location, "Source of ",
                   Mnemonic, " does not support any flags");
  }
  /// A program needs the registers and constants that it reads through aliases, too.
  bool resolveSource(RegisterRef &Source, const AsmRegister &Register,
                     const SourceLocation &Location) {
    return resolveRegisterOperand(A, Source, Register, Location) &&
           trackRegisterFootprint(
               A, Source, getKindInfo(Register.kind).precision.value_or(Precision::Full), Location);
  }
  template <typename... Pieces>
  bool checkPrecision(const AsmRegister &Register, const SourceLocation &Location,
                      const Pieces &...Name) {
    // A register kind without a precision of its own fits either width. For a mismatch, the result
    // of report() decides whether the check goes on.
    return getKindInfo(Register.kind).precision.value_or(Width) == Width ||
           A.report(DiagnosticKind::UnexpectedOperandPrecision, Location, Name..., " of ", Mnemonic,
                    " should be ", getPrecisionName(Width), " precision");
  }
  static bool isGpr(const RegisterRef &Register) {
    return Register.file == RegisterFile::GPR || Register.file == RegisterFile::UniformGPR;
  }

  SemanticAnalyzer &A;
  CheckedInstruction &Checked;
  SyncFields &Fields;
  const AsmInstruction &Instruction;
  ArrayRef<AsmOperand> Operands;
  const char *Mnemonic;
  const SYNCAttributes &Attributes;
  Precision Width = Precision::Full; ///< of the datatype
  bool IsBySize = false;             ///< b16 or b32, which become integers with an integer
  // The number in (rptN), or 0 without the flag. The value is used once more than that, so (rpt2)
  // gives a sourceCount of 3.
  uint32_t RepeatCount = 0;
  SourceLocation RepeatLocation;
};

} // namespace

//===----------------------------------------------------------------------===//
// Flags and modifiers
//===----------------------------------------------------------------------===//

bool AliasCheck::checkFlag(const AsmPrefix &Flag) {
  switch (Flag.kind) {
  case Prefix::RPT1:
  case Prefix::RPT2:
  case Prefix::RPT3:
    // RepeatCount doubles as the mark that a flag was seen, which works because even (rpt1) stores
    // something other than 0.
    if (!checkSpecifiedOnce(A, RepeatCount != 0, DiagnosticKind::OverridingFlag, Flag.location,
                            "(rpt*)", " flag") ||
        !A.errorUnlessSupported(Attributes.multiSourceArchitectures, DiagnosticKind::IllegalFlag,
                                Flag.location, Mnemonic, " does not support (rpt*)"))
      return false;
    RepeatCount = Flag.kind == Prefix::RPT1 ? 1 : Flag.kind == Prefix::RPT2 ? 2 : 3;
    // Whether a repeat is allowed depends on the source, which is checked later, so the place is
    // kept for that diagnostic.
    RepeatLocation = Flag.location;
    return true;
  case Prefix::SS:
    return setInstructionFlag(A, Fields.ss, Flag, "(ss)");
  default:
    return applyInstructionFlag(A, Checked, Flag);
  }
}

bool AliasCheck::setDatatype(const AsmInstructionModifier &Modifier, Datatype Type, Precision P,
                             bool BySize) {
  if (!checkSpecifiedOnce(A, Fields.datatype.has_value(), DiagnosticKind::OverridingModifier,
                          Modifier.location, "Datatype modifier"))
    return false;
  Fields.datatype = Type;
  Width = P;
  IsBySize = BySize;
  return true;
}

bool AliasCheck::checkNoHelper(const AsmInstructionModifier &Modifier) {
  if (!checkSpecifiedOnce(A, Fields.noHelperPixels, DiagnosticKind::OverridingModifier,
                          Modifier.location, "No helper pixels modifier"))
    return false;
  // An empty list means that no architecture has the modifier on this instruction. The test
  // further down is for instructions that have it on some architectures, and its message names the
  // current one.
  if (Attributes.noHelperPixelsArchitectures.empty())
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not support no helper pixel modifier");
  Fields.noHelperPixels = true;
  return A.errorUnlessSupported(Attributes.noHelperPixelsArchitectures,
                                DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                                " does not support no helper pixels modifier on ",
                                getArchitectureName(A.architecture));
}

bool AliasCheck::checkCount(const AsmInstructionModifier &Modifier) {
  if (!checkSpecifiedOnce(A, Fields.aliasCount.has_value(), DiagnosticKind::OverridingModifier,
                          Modifier.location, "Alias count modifier"))
    return false;
  if (!Attributes.allowsAliasCount)
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not support alias count modifier");
  Fields.aliasCount = uint32_t(Modifier.value);
  // The test is on the full 64-bit number and not on the stored copy: 4294967296 would become 0 in
  // 32 bits and pass.
  return Modifier.value < 16 || A.error(DiagnosticKind::OutOfRangeAliasCount, Modifier.location,
                                        "Alias count must be in the range [0, 15]");
}

bool AliasCheck::checkModifier(const AsmInstructionModifier &Modifier) {
  switch (Modifier.kind) {
  // A bare size is stored as a float type first, so a register or a float source needs no further
  // step. Only checkInteger() replaces it.
  case Suffix::B16:
    return setDatatype(Modifier, Datatype::F16, Precision::Half, true);
  case Suffix::B32:
    return setDatatype(Modifier, Datatype::F32, Precision::Full, true);
  case Suffix::F16:
    return setDatatype(Modifier, Datatype::F16, Precision::Half);
  case Suffix::F32:
    return setDatatype(Modifier, Datatype::F32, Precision::Full);
  case Suffix::U16:
    return setDatatype(Modifier, Datatype::U16, Precision::Half);
  case Suffix::U32:
    return setDatatype(Modifier, Datatype::U32, Precision::Full);
  case Suffix::S16:
  case Suffix::I16:
    return setDatatype(Modifier, Datatype::S16, Precision::Half);
  case Suffix::S32:
  case Suffix::I32:
    return setDatatype(Modifier, Datatype::S32, Precision::Full);
  case Suffix::NOHELPER:
    return checkNoHelper(Modifier);
  case Suffix::NUMBER:
    return checkCount(Modifier);
  default:
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                   " does not support given modifier");
  }
}

//===----------------------------------------------------------------------===//
// Destination
//===----------------------------------------------------------------------===//

bool AliasCheck::checkOperandCount() {
  // The destination counts as an operand, so 2 to 5 operands are one to four sources. The lower
  // bound also lets check() read Operands[0] and Operands[1] without a test of its own.
  bool TakesMore = A.isSupported(Attributes.multiSourceArchitectures);
  size_t Count = Operands.size();
  return (Count >= 2 && Count <= (TakesMore ? 5 : 2)) ||
         A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Mnemonic,
                 TakesMore ? " expects 2 to 5 operands but " : " expects 2 operands but ", Count,
                 " were given");
}

bool AliasCheck::checkDestination(const AsmOperand &Operand) {
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalDestinationFlag, Operand.modifiers[0].location,
                   "Destination of ", Mnemonic, " does not support any flags");
  const auto *Register = Operand.getAs<AsmRegister>();
  RegisterRef &Destination = Fields.destination.emplace();
  auto Refuse = [&](const auto &...Expected) {
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, "Destination of ",
                   Mnemonic, " must be a ", Expected...);
  };
  if (Attributes.renderTargetDestination) {
    if (!Register || getKindInfo(Register->kind).registerFile != RegisterFile::RenderTarget)
      return Refuse("render target (e.g. rt0.x)");
    return resolveRegisterOperand(A, Destination, *Register, Operand.location);
  }
  if (!Register)
    return Refuse(getPrecisionName(Width), " precision register");
  // The register file is known only once the register is resolved, so the GPR test has to stay
  // last. Before that, Destination holds its default, which is a GPR, and the test would pass for
  // everything.
  return checkPrecision(*Register, Operand.location, "Destination") &&
         resolveRegisterOperand(A, Destination, *Register, Operand.location) &&
         (isGpr(Destination) || Refuse("GPR or uGPR"));
}

/// The driver must know which components of a render target the shader writes, and that they don't
/// come from its registers.
void AliasCheck::declareOutput() {
  // The number is 4 x target + component: rt1.z is 6, which gives target 1 and mask 1 << 2 = 4.
  const uint32_t Target = Fields.destination->number / 4;
  const uint32_t Mask = 1 << Fields.destination->number % 4;
  auto Symbols = A.program.addedRecords.records<ZGPUObjSymbol>(SECT_OUTPUT_SYMBOLS);
  // Only symbols listed in impliedOutputs are merged into; others in the section stay as they are.
  // After rt0.x, an alias to rt0.y finds the same symbol, and both masks become 1 | 2 = 3.
  for (size_t Index : A.impliedOutputs)
    if (Symbols[Index].location == Target) {
      Symbols[Index].componentMask |= Mask;
      Symbols[Index].aliasMask |= Mask;
      return;
    }
  // The number of symbols before the append is the index that the new one gets. An index stays
  // right when the section grows, which a pointer into it might not.
  A.impliedOutputs.push_back(Symbols.size());
  ZGPUObjSymbol Symbol = {};
  Symbol.location = Target;
  Symbol.componentMask = Mask;
  Symbol.aliasMask = Mask;
  A.program.addedRecords.appendRecord(SECT_OUTPUT_SYMBOLS, Symbol);
}

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

bool AliasCheck::checkInteger(const AsmOperand &Operand, const AsmImmediate &Immediate,
                              int64_t Value) {
  // A different precision, as in h(5) under .s32, does not change the value: the datatype alone
  // sets the width.
  if (Immediate.precision != Width &&
      !A.report(DiagnosticKind::IgnoredOperandPrecision, Operand.location,
                "Precision of immediate source 0 is ignored and will be assumed to be ",
                getPrecisionName(Width), " precision"))
    return false;
  const unsigned Bits = Width == Precision::Full ? 32 : 16;
  // Keeps the low bits and copies their sign bit upwards. Under .s16, 40000 becomes -25536, while
  // -1 stays -1 and is stored as 0xFFFFFFFF, with the upper half filled as well.
  const int64_t Cut = SignExtend64(uint64_t(Value), Bits);
  Fields.source = uint32_t(Cut);
  // Only here is it known that the source is an integer, so .b16 with 5 turns from F16 into S16.
  if (IsBySize)
    Fields.datatype = Width == Precision::Full ? Datatype::S32 : Datatype::S16;
  // The cut value is already stored, so it is what remains if report() lets the instruction pass.
  return Cut == Value ||
         A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location, "Immediate source 0 of ",
                  Mnemonic, " must fit in ", Bits, " signed bits (will be truncated to ", Cut, ")");
}

/// The bits of a number in the precision of the alias.
static uint32_t convertFloat(const FloatBits &Float, Precision Width) {
  if (Float.precision == Width)
    return uint32_t(Float.bits);
  auto GetSemantics = [](Precision P) -> const fltSemantics & {
    return P == Precision::Half ? APFloat::IEEEhalf() : APFloat::IEEEsingle();
  };
  APFloat Value(GetSemantics(Float.precision),
                APInt(Float.precision == Precision::Half ? 16 : 32, Float.bits));
  bool LosesInfo;
  // From half to full nothing is lost. From full to half the value is rounded: 1.0 goes from
  // 0x3F800000 to 0x3C00, and 65536.0 is too large and becomes infinity, 0x7C00. The call needs
  // LosesInfo, but nothing reads it.
  Value.convert(GetSemantics(Width), APFloat::rmNearestTiesToEven, &LosesInfo);
  return uint32_t(Value.bitcastToAPInt().getZExtValue());
}

bool AliasCheck::checkImmediate(const AsmOperand &Operand, const AsmImmediate &Immediate) {
  // This counts operands and not repeats, so a single immediate with (rpt3) gets through. It also
  // guarantees that an instruction with further sources has a register as its first.
  if (Operands.size() > 2)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic,
                   " can only have immediate source if there is only one source present");
  if (const auto *Value = std::get_if<int64_t>(&Immediate.value))
    return checkInteger(Operand, Immediate, *Value);
  if (Immediate.precision != Width && !A.report(DiagnosticKind::UnexpectedOperandPrecision,
                                                Operand.location, "Immediate source of ", Mnemonic,
                                                " must be ", getPrecisionName(Width), " precision"))
    return false;

  // Infinities and NaN are written directly as the bit pattern of each width. Two pointers are
  // needed because minus infinity belongs to one enum and the other two to the other. Constants
  // such as pi are refused.
  const bool IsHalf = Width == Precision::Half;
  const auto *Special = std::get_if<SpecialConstant>(&Immediate.value);
  const auto *Named = std::get_if<NamedConstant>(&Immediate.value);
  if (const auto *Float = std::get_if<FloatBits>(&Immediate.value))
    Fields.source = convertFloat(*Float, Width);
  else if (Special && *Special == SpecialConstant::MinusInfinity)
    Fields.source = IsHalf ? 0xFC00u : 0xFF800000u;
  else if (Named && *Named == NamedConstant::Infinity)
    Fields.source = IsHalf ? 0x7C00u : 0x7F800000u;
  else if (Named && *Named == NamedConstant::NaN)
    Fields.source = IsHalf ? 0x7FFFu : 0x7FFFFFFFu;
  else if (Special || Named)
    return A.error(DiagnosticKind::UnsupportedFloatImmediate, Operand.location,
                   "Special immediate cannot be used with ", Mnemonic);
  else
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Immediate source 0 of ",
                   Mnemonic, " must be an integer or float");
  return true;
}

bool AliasCheck::checkFirstRegister(const AsmOperand &Operand, const AsmRegister &Register) {
  // (rptN) goes only with an immediate; several registers are written out as operands. The
  // diagnostic points at the flag and not at the register.
  if (RepeatCount)
    return A.error(DiagnosticKind::IllegalSource, RepeatLocation, Mnemonic, " cannot use rpt",
                   RepeatCount, " flag with a register source.");
  // Makes the variant hold a register, which checkFurtherSource() relies on when it reads the
  // first source.
  RegisterRef &Source = Fields.source.emplace<RegisterRef>();
  if (!checkPrecision(Register, Operand.location, "Register source 0") ||
      !resolveSource(Source, Register, Operand.location))
    return false;
  // Constants may fill two sources at most, while GPRs may fill all four. So c0.x, c0.y passes,
  // and a third source after a constant is refused.
  const size_t NumSources = Operands.size() - 1;
  if (Source.file == RegisterFile::Constant)
    return NumSources < 3 ||
           A.error(DiagnosticKind::IllegalSource, Operand.location, "Register source of ", Mnemonic,
                   " cannot be constant register with ", NumSources, " sources");
  return isGpr(Source) ||
         A.error(DiagnosticKind::IllegalSource, Operand.location, "Register source 0 of ", Mnemonic,
                 " must be a GPR, uGPR, or constant register");
}

bool AliasCheck::checkFirstSource(const AsmOperand &Operand) {
  if (!checkSourceFlags(Operand))
    return false;
  if (const auto *Immediate = Operand.getAs<AsmImmediate>())
    return checkImmediate(Operand, *Immediate);
  if (const auto *Register = Operand.getAs<AsmRegister>())
    return checkFirstRegister(Operand, *Register);
  return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 0 of ", Mnemonic,
                 " must be a GPR, uGPR, constant register, or immediate");
}

/// All sources are GPRs, or all are constants.
bool AliasCheck::checkFurtherSource(unsigned Index) {
  // Sources are numbered from 0 and operand 0 is the destination, so source 1 is operand 2.
  const AsmOperand &Operand = Operands[Index + 1];
  if (!checkSourceFlags(Operand))
    return false;
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source ", Index, " of ",
                   Mnemonic, " cannot be this type");
  RegisterRef &Source = Fields.furtherSources.emplace_back();
  if (!checkPrecision(*Register, Operand.location, "Register source ", Index) ||
      !resolveSource(Source, *Register, Operand.location))
    return false;
  // std::get cannot fail here, because checkImmediate() refuses an immediate when there are more
  // than two operands. The first source sets the rule for the others: r0.x followed by c0.x is
  // refused, but GPRs and uniform GPRs may be mixed.
  const bool AreGprs = isGpr(std::get<RegisterRef>(Fields.source));
  return (AreGprs ? isGpr(Source) : Source.file == RegisterFile::Constant) ||
         A.error(DiagnosticKind::IllegalSource, Operand.location, "Register source ", Index,
                 " must be ", AreGprs ? "uGPR or GPR" : "constant register", " (all sources of ",
                 Mnemonic, " must be the same type)");
}

bool AliasCheck::check() {
  if (!all_of(Instruction.prefixes, [&](const AsmPrefix &Flag) { return checkFlag(Flag); }) ||
      !all_of(Instruction.modifiers,
              [&](const AsmInstructionModifier &Modifier) { return checkModifier(Modifier); }) ||
      !checkOperandCount())
    return false;
  // One immediate with (rpt3) counts as 4 sources, three registers as 3. If (rptN) comes with
  // several sources, the count does not matter, since checkFirstSource() then refuses registers
  // and immediates alike.
  Fields.sourceCount = RepeatCount ? RepeatCount + 1 : uint32_t(Operands.size() - 1);
  // This has to come before the operands. Without a datatype Width would still be Full, and a half
  // register would be reported for its precision instead of the missing modifier.
  if (!Fields.datatype)
    return A.error(DiagnosticKind::MissingDataTypeModifier, getInstructionRange(Instruction),
                   Mnemonic, " requires a datatype modifier");
  if (!checkDestination(Operands[0]) || !checkFirstSource(Operands[1]))
    return false;
  for (unsigned I = 1; I + 1 < Operands.size(); ++I)
    if (!checkFurtherSource(I))
      return false;
  // Recording comes last, so that a refused instruction leaves no symbol and no alias bits. For a
  // GPR destination one bit is set per source, from its number upwards: r1.x is 4, so three
  // sources set bits 4, 5 and 6 in the set of their precision. A uniform destination sets none.
  if (Attributes.declaresOutputSymbol)
    declareOutput();
  else if (Fields.destination->file == RegisterFile::GPR)
    for (uint32_t I = 0; I < Fields.sourceCount; ++I)
      (Width == Precision::Half ? A.halfAliases : A.fullAliases)
          .set(Fields.destination->number + I);
  return true;
}

bool checkAliasInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                           const AsmInstruction &Instruction) {
  // A null result from beginCheck() makes the whole check fail. The AliasCheck lives for one
  // instruction only, so width and repeat count start afresh each time.
  auto *Fields = beginCheck<SyncFields>(A, Checked, Instruction);
  return Fields && AliasCheck(A, Checked, *Fields, Instruction).check();
}

} // namespace zgpu::assembly
