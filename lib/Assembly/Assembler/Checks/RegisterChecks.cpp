//===- RegisterChecks.cpp - Registers, by name and relative to a0 ---------===//

#include "Assembly/Assembler/Checks/CommonChecks.h"

using namespace llvm;

namespace zgpu::assembly {

// Validates registers as the text writes them and turns them into a RegisterRef: a number counted
// in components, a register file, and whether it is relative to a0. checkRegister judges kind,
// number and component, and resolveRegisterOperand converts a register only after that check has
// passed. checkRelativeAddressing builds the same result for operands based on a0.
// trackRegisterFootprint then takes a RegisterRef and raises the counts in A.footprint, which are
// shared by the whole program. Errors go through the SemanticAnalyzer, and a false result tells
// the caller to stop.
const RegisterKindInfo &getKindInfo(RegisterKind Kind) { return RegisterKindTable[unsigned(Kind)]; }

// The value of Space is the index, so the names must keep the order of the enumerators.
const char *getMemorySpaceName(MemorySpace Space) {
  static constexpr const char *Names[] = {"Local",    "Global",  "Private",
                                          "Constant", "Generic", "MALU"};
  return Names[unsigned(Space)];
}

//===----------------------------------------------------------------------===//
// Which registers there are
//===----------------------------------------------------------------------===//

namespace {

/// The numbers of a kind of registers: with a component it is the number of a vector.
struct NumberRange {
  RegisterKind Kind;
  // Both ranges are half-open: First is allowed, End is not. The scalar bounds are four times the
  // vector bounds, as with 48 and 192, except for ER and HER, which have fewer components.
  uint32_t FirstVector, EndVector;
  const char *VectorText;
  uint32_t FirstScalar, EndScalar;
  const char *ScalarText;
};

constexpr char GprVectors[] = "GPR vector index must be in range [0,48)";
constexpr char GprScalars[] = "GPR scalar index must be in range [0,192)";
constexpr char UniformVectors[] = "uGPR vector index must be in range [48,56)";
constexpr char UniformScalars[] = "uGPR scalar index must be in range [192,224)";
constexpr char LocalVectors[] = "LM-broadcast vector index must be in range [0,64)";
constexpr char LocalScalars[] = "LM-broadcast scalar index must be in range [0,256)";

// checkNumber dereferences the row it finds, so each kind that checkRegister hands to it needs one
// here. The uGPR rows begin where the GPR rows end: vector 48 is scalar 192, which R refuses and
// SR accepts.
constexpr NumberRange NumberRanges[] = {
    {RegisterKind::R, 0, 48, GprVectors, 0, 192, GprScalars},
    {RegisterKind::HR, 0, 48, GprVectors, 0, 192, GprScalars},
    {RegisterKind::C, 0, 512,
     "Full-precision constant register must have vector index in the range [0,512)", 0, 2048,
     "Full-precision constant register must have vector index in the range [0,2048)"},
    {RegisterKind::HC, 0, 1024,
     "Half-precision constant register must have vector index in the range [0,1024)", 0, 4096,
     "Half-precision constant register must have vector index in the range [0,4096)"},
    {RegisterKind::SR, 48, 56, UniformVectors, 192, 224, UniformScalars},
    {RegisterKind::HSR, 48, 56, UniformVectors, 192, 224, UniformScalars},
    {RegisterKind::L, 0, 64, LocalVectors, 0, 256, LocalScalars},
    {RegisterKind::HL, 0, 64, LocalVectors, 0, 256, LocalScalars},
    {RegisterKind::RT, 0, 8, "Render target vector index must be in range [0,8)", 0, 32,
     "Render target scalar index must be in range [0,32)"},
    {RegisterKind::ER, 0, 1, "EFU Local Register vector index must be 0", 0, 1,
     "EFU Local Register scalar index must be 0"},
    {RegisterKind::HER, 0, 1, "EFU Local Register vector index must be 0", 0, 2,
     "EFU Local Register scalar index must be 0 or 1"}};

} // namespace

// A written component decides which bounds apply. r47.w is tested as vector 47 and passes; r192 is
// tested as a scalar and fails, since 192 is the excluded end.
static bool checkNumber(SemanticAnalyzer &A, const AsmRegister &Register,
                        const SourceLocation &Location) {
  const NumberRange *Range =
      find_if(NumberRanges, [&](const NumberRange &R) { return R.Kind == Register.kind; });
  uint32_t Number = Register.number;
  bool IsVector = Register.component.has_value();
  if (IsVector ? Range->FirstVector <= Number && Number < Range->EndVector
               : Range->FirstScalar <= Number && Number < Range->EndScalar)
    return true;
  return A.error(DiagnosticKind::IllegalRegisterIndex, Location,
                 IsVector ? Range->VectorText : Range->ScalarText);
}

static bool checkAddressRegister(SemanticAnalyzer &A, const AsmRegister &Register,
                                 const SourceLocation &Location) {
  if (Register.number > 1)
    return A.error(DiagnosticKind::IllegalRegisterIndex, Location,
                   "Address register can only have index 0 or 1");
  if (!Register.component)
    return true;
  std::string Text =
      formatMessage("Address register a", Register.number, " should not have a component ID");
  // Old texts write these with a component.
  bool IsOldSpelling = Register.component->component <= uint32_t(Register.number);
  // Components count from 0 for x, so a0.x, a1.x and a1.y are old spellings and only reported,
  // while a0.y is an error because 1 is greater than 0.
  if (!IsOldSpelling)
    return A.error(DiagnosticKind::IllegalComponent, Register.component->location, Text);
  return A.report(DiagnosticKind::AddrRegWithComponentId, Register.component->location, Text);
}

static bool checkDummyRegister(SemanticAnalyzer &A, const AsmRegister &Register,
                               const SourceLocation &Location) {
  const char *ComponentText = "Dummy register must have component '.x'";
  // Presence is tested first because the next test reads the component's value.
  if (!Register.component)
    return A.error(DiagnosticKind::MissingRegisterComponent, Location, ComponentText);
  if (Register.component->component != 0)
    return A.error(DiagnosticKind::IllegalComponent, Location, ComponentText);
  if (Register.number != 63)
    return A.error(DiagnosticKind::IllegalRegisterIndex, Location,
                   "Dummy register must have index 63");
  return true;
}

// Vector 63 lies outside the GPR range [0,48), so this spelling has to be recognised before
// checkNumber would refuse it. Only kind R qualifies; hr63.x is out of range.
static bool isR63X(const AsmRegister &Register) {
  return Register.kind == RegisterKind::R && Register.number == 63 && Register.component &&
         Register.component->component == 0;
}

// Judges only the written form. Whether an instruction accepts such a register is decided by
// callers, from the resolved file and the precision of the kind.
bool checkRegister(SemanticAnalyzer &A, const AsmRegister &Register,
                   const SourceLocation &Location) {
  if (Register.swizzle)
    return A.error(DiagnosticKind::IllegalRegisterSwizzle, Location,
                   "Registers cannot have swizzled components");
  // A missing component passes, because the number is then a scalar index that checkNumber has
  // already bounded. her1 and her0.y are both accepted and both resolve to number 1.
  auto CheckEfuComponent = [&](uint32_t Highest, const char *Text) {
    return !Register.component || Register.component->component <= Highest ||
           A.error(DiagnosticKind::IllegalComponent, Register.component->location, Text);
  };
  auto NoRegister = [&](const char *Text) {
    return A.error(DiagnosticKind::IllegalRegister, Location, Text);
  };
  // There is no default case, and falling out of the switch is declared unreachable, so a new kind
  // needs a case here.
  switch (Register.kind) {
  case RegisterKind::R:
    if (isR63X(Register))
      return A.report(DiagnosticKind::R63UsedAsDummyRegister, Location,
                      "r63.x should not be used as dummy register; use dr63.x instead");
    return checkNumber(A, Register, Location);
  case RegisterKind::HR:
  case RegisterKind::C:
  case RegisterKind::HC:
  case RegisterKind::SR:
  case RegisterKind::HSR:
  case RegisterKind::L:
  case RegisterKind::HL:
  case RegisterKind::RT:
    return checkNumber(A, Register, Location);
  case RegisterKind::ER:
    return checkNumber(A, Register, Location) &&
           CheckEfuComponent(0, "EFU Local Register component should be x");
  case RegisterKind::HER:
    return checkNumber(A, Register, Location) &&
           CheckEfuComponent(1, "EFU Local Register component should be x or y");
  case RegisterKind::P:
  case RegisterKind::UP:
    return Register.number == 0 || A.error(DiagnosticKind::IllegalRegisterIndex, Location,
                                           "Predicate register must have index 0");
  case RegisterKind::A:
    return checkAddressRegister(A, Register, Location);
  case RegisterKind::DR:
    return checkDummyRegister(A, Register, Location);
  case RegisterKind::M:
    return NoRegister("MALU memory cannot be accessed as a register");
  case RegisterKind::GEN:
    return NoRegister("Generic memory cannot be accessed as a register");
  case RegisterKind::G:
    return NoRegister("Global memory cannot be accessed as a register");
  case RegisterKind::CB:
    return NoRegister("Constant buffers cannot be accessed as a register");
  }
  llvm_unreachable("Unknown kind of register");
}

// Result is written only once checkRegister has passed; on failure it keeps what the caller had in
// it.
bool resolveRegisterOperand(SemanticAnalyzer &A, RegisterRef &Result, const AsmRegister &Register,
                            const SourceLocation &Location) {
  if (!checkRegister(A, Register, Location))
    return false;
  // Reading the file without a test relies on checkRegister having refused the kinds that stand
  // for memory or constant buffers.
  Result = {uint32_t(Register.number), *getKindInfo(Register.kind).registerFile, false};
  // The table gives one file for all of kind R, so r63.x is moved to the Dummy file here.
  // Otherwise trackRegisterFootprint would count it as GPR component 252.
  if (isR63X(Register))
    Result.file = RegisterFile::Dummy;
  // From here on the number counts components: r5.y becomes 4 * 5 + 1 = 21, the same as r21
  // written without a component. Address registers keep their index, so the old spelling a1.x
  // stays 1 instead of becoming 4.
  if (Register.component && Result.file != RegisterFile::Address)
    Result.number = 4 * Result.number + Register.component->component;
  return true;
}

// The keyword supplies only the file, so the number is always 0. Without such a keyword nothing is
// reported, and the caller can try another form.
std::optional<RegisterRef> getNamedRegister(const AsmOperand &Operand) {
  std::optional<uint32_t> File = getKeywordValue(Operand, ValueKind::RegisterFile);
  if (!File)
    return std::nullopt;
  return RegisterRef{0, RegisterFile(*File), false};
}

//===----------------------------------------------------------------------===//
// Registers relative to a0
//===----------------------------------------------------------------------===//

/// How far from a0 a register can be depends on the generation, since Oriole also on the file.
static bool checkRelativeOffset(SemanticAnalyzer &A, RegisterFile File,
                                const AsmLocatedInteger &Offset) {
  // Both ends are included here, unlike in NumberRanges.
  auto Within = [&](int64_t First, int64_t Last, const char *Text) {
    return (First <= Offset.value && Offset.value <= Last) ||
           A.error(DiagnosticKind::IllegalRelativeOffset, Offset.location, Text);
  };
  // Generations are tested from the oldest upwards, so each later branch can rely on the earlier
  // ones being excluded. File plays no part before Oriole.
  if (!A.isSince(Loon))
    return Within(
        -512, 511,
        "Relative addressing offset must be in the range [-512, 511] on Kite and earlier");
  if (!A.isSince(Oriole))
    return Within(0, 1023, "Relative addressing offset must be in the range [0, 1023] on Loon");
  if (File == RegisterFile::LocalBroadcast)
    return Within(0, 255,
                  "LM-broadcast relative addressing offset must be in the range [0,255] on Oriole "
                  "and later");
  if (File == RegisterFile::Constant)
    return Within(0, 1023,
                  "Constant relative addressing offset must be in the range [0,1023] on Oriole and "
                  "later");
  // checkRelativeAddressing admits three files and two of them have returned above, which leaves
  // GPR.
  return Within(0, 255,
                "GPR relative addressing offset must be in the range [0,255] on Oriole and later");
}

bool checkRelativeAddressing(SemanticAnalyzer &A, RegisterRef &Result,
                             const AsmRelativeAddress &Address, const SourceLocation &Location) {
  const char *BaseText = "Relative addressing requires base register a0";
  const auto &Base = Address.indexRegister;
  if (!Base)
    return A.error(DiagnosticKind::InvalidOperand, Location, BaseText);
  if (!checkRegister(A, *Base, Base->location))
    return false;
  // checkRegister also accepts a1 and registers of other kinds, so the base still has to be
  // narrowed to a0.
  if (Base->kind != RegisterKind::A || Base->number != 0)
    return A.error(DiagnosticKind::InvalidOperand, Base->location, BaseText);
  if (Address.component)
    return A.error(DiagnosticKind::IllegalComponent, Address.component->location,
                   "Relative addressing does not allow use of vector components");

  const RegisterKindInfo &Info = getKindInfo(Address.kind);
  // This must precede the dereference of registerFile below, since a kind can lack a register
  // file.
  if (!Info.registerFile)
    return Info.memorySpace
               ? A.error(DiagnosticKind::IllegalRegister, Location,
                         getMemorySpaceName(*Info.memorySpace),
                         " memory cannot be accessed as a register.")
               : A.error(DiagnosticKind::IllegalRegister, Location, "Unknown register type");
  RegisterFile File = *Info.registerFile;
  if (File != RegisterFile::GPR && File != RegisterFile::Constant &&
      File != RegisterFile::LocalBroadcast)
    return A.error(
        DiagnosticKind::InvalidOperand, Location, "Relative addressing is restricted to GPR, ",
        A.isSince(Oriole) ? "constant register, or LM-broadcast" : "or constant register");
  if (Address.offset && !checkRelativeOffset(A, File, *Address.offset))
    return false;
  // A missing offset counts as 0. On Kite and earlier an offset can be negative and then wraps, so
  // -4 is stored as 4294967292. The number must therefore be read together with the relative mark,
  // which makes trackRegisterFootprint return before it calculates with it.
  Result = {uint32_t(Address.offset ? Address.offset->value : 0), File, true};
  return true;
}

//===----------------------------------------------------------------------===//
// Sources and destinations
//===----------------------------------------------------------------------===//

std::string describeOptionalSources(const SemanticAnalyzer &A) {
  // The text begins with a comma so that it can follow a list of other sources in a message.
  return A.isSince(Oriole) ? ", LM broadcast, EFU local register" : "";
}

// KindText is the complete message used for a file that can never be a source here.
bool checkSourceFile(SemanticAnalyzer &A, RegisterFile File, const SourceLocation &Location,
                     StringRef KindText) {
  const char *Name = nullptr;
  switch (File) {
  case RegisterFile::GPR:
  case RegisterFile::UniformGPR:
  case RegisterFile::Constant:
    return true;
  case RegisterFile::LocalBroadcast:
    Name = "LM-broadcast";
    break;
  case RegisterFile::EfuLocal:
    Name = "EFU local register";
    break;
  default:
    return A.error(DiagnosticKind::InvalidOperand, Location, KindText);
  }
  // Name is set on both paths that get here; the other cases have returned.
  return A.errorUnlessSupported(SinceOriole, DiagnosticKind::UnsupportedOperandType, Location, Name,
                                " is not supported on ", getArchitectureName(A.architecture));
}

// Bit n of Mask stands for component n, so x and z give 1 | 4 = 5. Empty places are skipped, and a
// swizzle without components gives 0 and passes.
bool computeDestinationMask(SemanticAnalyzer &A, uint8_t &Mask, const AsmSwizzle &Swizzle) {
  bool IsRepeated = false;
  Mask = 0;
  for (const std::optional<uint8_t> &Component : Swizzle.components) {
    if (!Component)
      continue;
    // The bit is tested before it is set, or every component would look repeated. With x written
    // twice, the second one finds bit 0 set and Mask stays 1.
    IsRepeated |= Mask >> *Component & 1;
    Mask |= 1 << *Component;
  }
  return !IsRepeated || A.report(DiagnosticKind::IllformedSwizzleMask, Swizzle.location,
                                 "Swizzle specifies invalid mask");
}

//===----------------------------------------------------------------------===//
// How many registers the program needs
//===----------------------------------------------------------------------===//

bool trackRegisterFootprint(SemanticAnalyzer &A, const RegisterRef &Register, Precision P,
                            const SourceLocation &Location, uint32_t Extent, StringRef Label) {
  // Extent is the number of components used after the first. The footprint holds counts, not
  // indexes, so a register with number 8 and Extent 3 needs 12.
  bool IsHalf = P == Precision::Half;
  uint32_t *Highest;
  uint32_t Limit = NumGprComponents;
  // The value of a0 is not known here, so such a register gives no fixed index to count.
  if (Register.relative)
    return true;
  if (Register.file == RegisterFile::GPR) {
    Highest = IsHalf ? &A.footprint.gprHalf : &A.footprint.gprFull;
  } else if (Register.file == RegisterFile::Constant) {
    Highest = IsHalf ? &A.footprint.constHalf : &A.footprint.constFull;
    Limit = IsHalf ? 4096 : 2048;
  } else {
    return true;
  }

  // Declarations can name any register.
  uint64_t Needed = uint64_t(Register.number) + Extent + 1;
  const auto &Aliases = IsHalf ? A.halfAliases : A.fullAliases;
  // Aliased components at the top end are taken off, one by one. If 8 to 11 are used and 10 and 11
  // are aliases, Needed falls from 12 to 10; an alias below a component that counts changes
  // nothing. The size test keeps the index inside Aliases. The operand at A.firstOperand is
  // counted in full.
  if (Register.file == RegisterFile::GPR && Location.offset != A.firstOperand)
    while (Needed > Register.number && Needed <= Aliases.size() && Aliases[Needed - 1])
      --Needed;
  // Needed can equal the register's number only when the loop has removed all its components, so
  // nothing is left to count. A need no higher than an earlier one also ends here, so an exceeded
  // limit is reported again only for a higher need.
  if (Needed <= *Highest || Needed == Register.number)
    return true;
  *Highest = std::min<uint64_t>(Needed, UINT32_MAX);
  // The count is raised before this test, so it also covers registers beyond the limit. For half
  // constants a need of 4096 passes and 4097 is reported.
  if (Needed <= Limit)
    return true;
  return A.report(DiagnosticKind::MaxGPRCountExceeded, Location, "Maximum number of available ",
                  IsHalf ? "half GPRs" : "full GPRs", " exceeded (index ", Register.number, " + ",
                  Label, " of ", Extent, " > max of ", Limit, ")");
}

} // namespace zgpu::assembly
