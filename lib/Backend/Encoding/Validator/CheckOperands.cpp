//===- CheckOperands.cpp - Rules that all instructions share --------------===//

#include "Backend/Encoding/Validator/InstructionChecker.h"
#include "Foundation/Chips.h"
#include "Foundation/Messages.h"
#include "llvm/Support/Format.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Texts of the report
//===----------------------------------------------------------------------===//

static StringRef getKindName(unsigned Kinds) {
  static constexpr std::pair<unsigned, const char *> Names[] = {
      {0x001, "Full precision temporary"},
      {0x002, "Half precision temporary"},
      {0x004, "Full precision constant"},
      {0x008, "Half precision constant"},
      {0x00C, "Cconstant"},
      {0x010, "sGPR"},
      {0x020, "Predicate"},
      {0x040, "Stack pointer"},
      {0x041, "Full precision GPR"},
      {0x043, "Temporary"},
      {0x063, "Non-constant"},
      {0x080, "Address"},
      {0x3C0, "Fixed registers"},
      {0x400, "uGPR"},
      {0x455, "Full precision GPR"},
      {0x802, "Half uGPR or Half precision temporary"},
      {0x80A, "Half precision registers"},
      {0xC10, "{s,u}GPR"},
      {0xC11, "{s,u}GPR or Full precision temporary"},
      {0xC5F, "Non-predicate"},
      {0xC7F, "All registers"},
  };
  for (auto [Set, Name] : Names)
    if (Set == Kinds)
      return Name;
  return "??";
}

static std::string getRegisterText(const ZGPUOprndInfo &Info) {
  std::string Name = ZGPURegisterInfo::printReg(Info.Reg);
  // The base and offset in brackets are for relative registers. A memory operand gets the bare
  // name, because getOperandText writes its offset itself.
  if (Info.kind != ZGPUOprndInfo::Register || Info.RelativeBase == ZGPUOprndInfo::NoRegister)
    return Name;
  // A Twine only points at its pieces, which are temporaries here, so the string has to be made
  // within the same expression.
  return (Name + "[" + ZGPURegisterInfo::printReg(Info.RelativeBase) + "+" + Twine(Info.Offset) +
          "]")
      .str();
}

static std::string getOperandText(const ZGPUOprndInfo &Info) {
  std::string Text;
  raw_string_ostream OS(Text);
  switch (Info.kind) {
  case ZGPUOprndInfo::IntImmediate:
    OS << Info.Imm;
    break;
  case ZGPUOprndInfo::SingleImmediate:
    OS << format("%e", Info.Float);
    break;
  case ZGPUOprndInfo::Register:
    OS << getRegisterText(Info);
    break;
  case ZGPUOprndInfo::Memory:
    OS << "M[" << getRegisterText(Info) << " + " << Info.Offset << ']';
    break;
  case ZGPUOprndInfo::LocalMemory:
    OS << "L<";
    // Without a register the text is just the offset, as in L<12>.
    if (Info.Reg)
      OS << ZGPURegisterInfo::printReg(Info.Reg) << " + ";
    OS << Info.Offset << '>';
    break;
  // Kinds without a case, such as a half immediate, leave a message and give an empty text; the
  // caller's report still goes on.
  default:
    messages() << "Unexpected ISA operand. Need to handle this in the instruction validator.";
  }
  return OS.str();
}

void InstructionChecker::reportType(const ZGPUOprndInfo &Info, StringRef Expected) {
  // This stays for the kinds that have no case below, such as None and GlobalAddress.
  const char *Used = "undefined";
  switch (Info.kind) {
  case ZGPUOprndInfo::IntImmediate:
    Used = "an integer immedaite";
    break;
  case ZGPUOprndInfo::HalfImmediate:
    Used = "a half-precision float immediate";
    break;
  case ZGPUOprndInfo::SingleImmediate:
    Used = "an float immediate";
    break;
  case ZGPUOprndInfo::Register:
    Used = "a register";
    break;
  case ZGPUOprndInfo::Memory:
    Used = "a memory location";
    break;
  case ZGPUOprndInfo::LocalMemory:
    Used = "a local memory broadcast value";
    break;
  default:
    break;
  }
  report("OperandTypeError: ",
         "The correct operand type is " + Expected + ". The used operand is " + Used + ".");
}

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

ZGPUOprndInfo InstructionChecker::getResult(const MachineInstr &MI) {
  ZGPUOprndInfo Info;
  // The class must be asked for, because getRegisterKind reports an operand whose class is null.
  // The encoding isn't used by these checks.
  ZGPUInstrInfo::getDstOprndInfo(Info, MI, 0, /*WantClass=*/true, /*WantEncoding=*/false);
  return Info;
}

ZGPUOprndInfo InstructionChecker::getSource(const MachineInstr &MI, unsigned Index) {
  ZGPUOprndInfo Info;
  ZGPUInstrInfo::getSrcOprndInfo(Info, MI, Index, /*WantClass=*/true, /*WantEncoding=*/false);
  return Info;
}

bool InstructionChecker::isRelative(const ZGPUOprndInfo &Info) {
  // An offset is enough: a register with no relative base but an offset of 1 counts as relative.
  return Info.RelativeBase != ZGPUOprndInfo::NoRegister || Info.Offset;
}

unsigned InstructionChecker::getRegisterKind(const ZGPUOprndInfo &Info) {
  const TargetRegisterClass *RC = Info.trc;
  // RC is tested here because this line runs before the report for a null class.
  const bool IsFull = RC && ZGPURegisterInfo::isFullPrecisionRegisterClass(RC);
  // The comparison relies on HW_NULL0 to HW_NULL3 being numbered in a row.
  const bool IsNull = Info.Reg >= ZGPU::HW_NULL0 && Info.Reg <= ZGPU::HW_NULL3;
  if (!RC)
    report("RegClassUndefinedError:", "Undefined register class is used.");
  if (ZGPURegisterInfo::isPredRegisterClass(RC))
    return PredicateRegister;
  if (ZGPURegisterInfo::isConstRegisterClass(RC))
    return IsFull ? FullConstant : HalfConstant;
  // Null registers count as temporaries, full or half by their class. They must be caught before
  // the switch below, which has no case for them.
  if (ZGPURegisterInfo::isAnyGPRRegisterClass(RC) || IsNull)
    return IsFull ? FullTemporary : HalfTemporary;
  if (RC == &ZGPU::UGPRCRegClass)
    return FullUniform;
  if (RC == &ZGPU::HUGPRCRegClass)
    return HalfUniform;
  // From here on the class says nothing about the kind, so the register itself decides. Any class
  // that isn't handled above must be HWRC.
  if (RC != &ZGPU::HWRCRegClass)
    report("RegClassUndefinedError:", "Undefined register class is used.");
  switch (Info.Reg) {
  case ZGPU::HW_A0:
  case ZGPU::HW_A1:
    return AddressRegister;
  case ZGPU::HW_FR:
  case ZGPU::HW_SP:
    return StackPointer;
  case ZGPU::HW_R63:
    return DummyRegister;
  case ZGPU::HW_PC:
    return ProgramCounter;
  // These two are single registers of the fixed class, yet the rules treat them like ordinary
  // temporaries of their width.
  case ZGPU::HW_TREG32:
    return FullTemporary;
  case ZGPU::HW_TREG16:
    return HalfTemporary;
  }
  // A register added to HWRC needs a case above, or control runs into this line.
  llvm_unreachable("Unexpected hardware register");
}

void InstructionChecker::requireRegister(const ZGPUOprndInfo &Info, StringRef Expected) {
  if (Info.kind != ZGPUOprndInfo::Register)
    reportType(Info, Expected);
}

/// Constants of both precisions lie in one file.
static unsigned widen(unsigned Kinds) { return Kinds & AnyConstant ? Kinds | AnyConstant : Kinds; }

void InstructionChecker::requireKind(const ZGPUOprndInfo &Info, unsigned Kind, unsigned Allowed) {
  // Only the allowed set is widened: a rule that names full constants also takes half ones, but
  // one that names no constants still takes none. The report prints the set as the rule gave it.
  if (!(Kind & widen(Allowed)))
    report("RegClassMismatchError: ", getRegisterText(Info) + ": " + getKindName(Kind) +
                                          ": wrong register class. " + getKindName(Allowed) +
                                          " is expected.");
}

unsigned InstructionChecker::checkSourceRegister(const ZGPUOprndInfo &Info, unsigned Allowed,
                                                 bool MayBeRelative) {
  // This goes first because the kind is worked out from the register class, which other operands
  // needn't have.
  requireRegister(Info);
  const unsigned Kind = getRegisterKind(Info);
  if (isRelative(Info)) {
    // Uniform registers can't be relative even where the caller allows it for the others.
    if (Kind & AnyUniform || !MayBeRelative)
      report("SrcRegRelNotAllowedError: ",
             getRegisterText(Info) + ": Indirect register access not allowed for source");
    // The limits come from the target and are both allowed values. They apply to all relative
    // sources, constants or not.
    if (Info.Offset < getMinConstOffset() || Info.Offset > getMaxConstOffset())
      report("SrcRegRelOffsetError: ",
             Twine(Info.Offset) +
                 ": out of range.The register relative offsetmust be within [-512,512).");
  }
  requireKind(Info, Kind, Allowed);
  // The kind goes back to the caller, who may need it for rules that tie operands together.
  return Kind;
}

unsigned InstructionChecker::checkResultRegister(const ZGPUOprndInfo &Info, unsigned Allowed,
                                                 bool MayBeRelative, unsigned Count) {
  requireRegister(Info);
  const unsigned Kind = getRegisterKind(Info);
  if (isRelative(Info)) {
    if (Kind & AnyUniform || !MayBeRelative)
      report("DstRegRelNotAllowedError: ",
             getRegisterText(Info) + ": Indirect register access not allowed for destination");
    // The range of a relative result depends on the chip: 0 to 255 with aliasing of full and half
    // registers, -128 to 127 without. So 200 passes on the first sort alone, and -1 on the second
    // alone.
    if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_FULL_HALF_ALIASING) ? !isUInt<8>(Info.Offset)
                                                                       : !isInt<8>(Info.Offset))
      report("DstRegRelOffsetError: ",
             Twine(Info.Offset) + ": out of range.The register relative offsetmust be within "
                                  "[-128,128) on Kite- / [0, 256) on Loon+");
  }
  requireKind(Info, Kind, Allowed);
  // A Count of 0 means that the caller doesn't care how many registers there are. Any other value
  // must match exactly; more registers are as wrong as fewer.
  if (Count && Info.NumRegs != Count)
    report("NumRegsMismatchError: ", getRegisterText(Info) + ": # of regs is " +
                                         Twine(Info.NumRegs) + ", but " + Twine(Count) +
                                         " registers are required.");
  return Kind;
}

//===----------------------------------------------------------------------===//
// Immediates, counts and modifiers
//===----------------------------------------------------------------------===//

void InstructionChecker::checkLocalMemoryOffset(const ZGPUOprndInfo &Info) {
  // 255 is the largest offset that passes.
  if (Info.Offset >= 256)
    report("LMBroadcastOffsetRangeError: ", "LM Broadcast offset must be <= 256");
}

void InstructionChecker::checkUnsignedImmediate(const ZGPUOprndInfo &Info, unsigned Bits) {
  // The shift is done in 64 bits, and Bits must stay below 63. With 9 bits the largest value is
  // 511, with 14 bits it is 16383, and both are still accepted.
  const int64_t Largest = (int64_t(1) << Bits) - 1;
  if (Info.Imm < 0 || Info.Imm > Largest)
    report("UImmRangeError: ", Twine(Info.Imm) +
                                   " is out of range. The value must must be >= 0 and < " +
                                   Twine(Largest) + ".");
}

void InstructionChecker::checkRepeat(const MachineInstr &MI, unsigned Most) {
  // Most itself is allowed: with 3, a count of 3 passes and 4 is reported; with 0, the instruction
  // can't repeat at all.
  if (const unsigned Repeats = Mod::RepeatCount.get(ZGPUInstrInfo::getInstrModifiers(MI));
      Repeats > Most)
    report("RPTRangeError: ",
           "Too large RPT. " + Twine(Repeats) + " must be < " + Twine(Most) + ".");
}

void InstructionChecker::checkOperandCount(const MachineInstr &MI, unsigned Expected) {
  // Implicit operands don't count, so registers that an instruction uses without naming them can't
  // upset the comparison.
  if (MI.getNumExplicitOperands() != Expected)
    report("NumOperandsError: ", "# of MI operadns is " + Twine(MI.getNumExplicitOperands()) +
                                     ", but # of  MI operands must be == " + Twine(Expected) + ".");
}

void InstructionChecker::checkResultModifiers(const MachineInstr &MI, unsigned Allowed,
                                              bool ChangesPrecision) {
  // Callers may pass a bool for Allowed as long as MaySaturate stays 1.
  enum : unsigned { MaySaturate = 1, MayChangePrecision = 2 };
  if (ZGPUInstrInfo::getInstrModifiers(MI) & Mod::Saturate && !(Allowed & MaySaturate))
    report("DstModNotAllowedError: ", "DMOD.SAT is not allowed.");
  // The change of precision isn't read from the instruction: the caller has to find it out and
  // pass it in.
  if (ChangesPrecision && !(Allowed & MayChangePrecision))
    report("DstModNotAllowedError: ", "DMOD.CVT is not allowed.");
}

void InstructionChecker::checkSourceModifier(const MachineInstr &MI, unsigned Source,
                                             unsigned Allowed) {
  // The modifier is the index, so the order must follow its values: 1 is NEG, 2 is ABS and 3 is
  // both.
  static constexpr const char *Names[] = {"", "SMOD.NEG", "SMOD.ABS", "SMOD.ABSNEG"};
  const unsigned Modifier = ZGPUInstrInfo::getSrcModifier(MI, Source);
  if (Modifier && !(Modifier & Allowed))
    report("SrcModNotAllowedError: ", Twine(Names[Modifier]) + " is not allowed.");
}

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

void InstructionChecker::checkAddress(const ZGPUOprndInfo &Info, unsigned Modes,
                                      unsigned AllowedBase, const MachineInstr *MI,
                                      bool HasByteOffset) {
  if (Info.kind != ZGPUOprndInfo::Memory)
    reportType(Info, "Memory");
  // First is allowed and End is not: with -4096 and 4096, an offset of 4095 passes and 4096 is
  // reported.
  auto RequireOffset = [&](int First, int End) {
    if (Info.Offset < First || Info.Offset >= End)
      report("AddrModeImmRangeError: ", getOperandText(Info) + ": " + Twine(Info.Offset) +
                                            ": Out of range. It must be >= " + Twine(First) +
                                            " < " + Twine(End) + ".");
  };
  // A null register counts as no base, just like a missing one.
  const bool HasBase = Info.Reg && !ZGPURegisterInfo::isNullRegister(Info.Reg);
  if (!HasBase && Modes & WithoutBase)
    RequireOffset(-4096, 4096);
  // Words can hold an address alone, but no unit takes it.
  if (!HasBase || !(Modes & (NoOffset | WithOffset)))
    report("AddrModeNotAllowedError: ", getOperandText(Info) + ":  Unsupported addressing mode");
  // The comparison is with the whole set. NoOffset together with WithOffset accepts an offset.
  if (Modes == NoOffset && Info.Offset)
    report("AddrModeOffsetNotAllowedError: ", getOperandText(Info) + ": offset is not allowed.");
  // A byte offset can't be negative and ends at 255; the ordinary one runs from -4096 to 4095.
  if (HasByteOffset)
    RequireOffset(0, 256);
  else
    RequireOffset(-4096, 4096);

  // The base pointer of a resource may stay in the constant file.
  const unsigned Kind = getRegisterKind(Info);
  // The exception needs the instruction, so callers that pass null don't get it. It holds for
  // global loads and stores in A1 form on chips with base pointers, and the precision must agree:
  // a full constant replaces a full temporary, a half one a half. AllowedBase must be exactly that
  // one kind, not a set that contains it.
  if (MI && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_BASE_POINTERS) &&
      (LDSTInstrInfo::isGlobalLoad(*MI) || LDSTInstrInfo::isGlobalStore(*MI)) &&
      LDSTInstrInfo::isA1Form(*MI) &&
      ((AllowedBase == FullTemporary && Kind == FullConstant) ||
       (AllowedBase == HalfTemporary && Kind == HalfConstant)))
    return;
  requireKind(Info, Kind, AllowedBase);
  // This is stricter than requireKind, which takes constants of either precision once one is
  // allowed. If the rule names full constants alone, a half constant gets past the line above and
  // is reported here.
  if (!(Kind & AllowedBase))
    report("AddrModeRegClassMismatchError: ", getOperandText(Info) + ": " + getKindName(Kind) +
                                                  ": wrong register class. " +
                                                  getKindName(AllowedBase) + " is expected.");
}

} // namespace zgpu
