//===- MemoryOperands.cpp - Datatypes, registers and addresses in memory --===//

#include "Assembly/Assembler/Checks/MemoryOperands.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// Datatypes
//===----------------------------------------------------------------------===//

namespace {

// One row ties a suffix from the source text to the name used in messages and to the register
// precision that the data needs. A row's position is also its LDSTDatatype value, so adding,
// removing or moving a row must go together with the same change in that enum.
struct DatatypeInfo {
  Suffix Modifier;
  const char *Name;
  Precision Data;
};

/// In the order of LDSTDatatype.
constexpr DatatypeInfo DatatypeInfos[] = {
    {Suffix::F16, "f16", Precision::Half}, {Suffix::F32, "f32", Precision::Full},
    {Suffix::U16, "u16", Precision::Half}, {Suffix::U32, "u32", Precision::Full},
    {Suffix::S16, "s16", Precision::Half}, {Suffix::S32, "s32", Precision::Full},
    {Suffix::U8, "u8", Precision::Half},   {Suffix::U64, "u64", Precision::Full},
    {Suffix::S8, "s8", Precision::Half},   {Suffix::S64, "s64", Precision::Full}};

} // namespace

// Type indexes the table with no bounds test, so it must be a value that has a row.
const char *getLDSTDatatypeName(LDSTDatatype Type) { return DatatypeInfos[unsigned(Type)].Name; }
// Data of 8 bits shares half precision with 16-bit data, and data of 64 bits shares full precision
// with 32-bit data. The precision alone therefore doesn't give an element's size; code that needs
// the size, such as checkKiteIndex, looks at the type itself.
Precision getDatatypePrecision(LDSTDatatype Type) { return DatatypeInfos[unsigned(Type)].Data; }

// Type carries the state from one modifier to the next: it comes in as what earlier modifiers set
// and goes out with this one's datatype. A caller must start with an empty optional and pass the
// same one for the whole instruction, or a second datatype would go unnoticed.
bool checkLdstDatatypeModifier(SemanticAnalyzer &A, std::optional<LDSTDatatype> &Type,
                               const AsmInstructionModifier &Modifier,
                               const InstructionDescriptor &Descriptor) {
  const auto &Attributes = Descriptor.get<LDSTAttributes>();
  const DatatypeInfo *Info =
      find_if(DatatypeInfos, [&](const DatatypeInfo &I) { return I.Modifier == Modifier.kind; });
  // A suffix without a row gives the end pointer, so this test has to come before Info is
  // dereferenced or turned into an index.
  if (Info == std::end(DatatypeInfos))
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location, Descriptor.mnemonic,
                   " does not support given modifier");
  // The second condition is for instructions that imply their datatype and take no other. If
  // A.report lets the check go on, the written type is stored below, but checkLdstDatatype then
  // puts the implied one back in its place.
  if (!checkSpecifiedOnce(A, Type.has_value(), DiagnosticKind::OverridingModifier,
                          Modifier.location, "Datatype modifier") ||
      (Attributes.impliedDatatype && !Attributes.allowsOtherDatatypes &&
       !A.report(DiagnosticKind::UnexpectedDataType, Modifier.location, Descriptor.mnemonic,
                 " does not expect an explicit datatype modifier")))
    return false;
  // The distance from the table's start is the enum value: the suffix S32 is found in row 5 and
  // becomes LDSTDatatype(5).
  Type = LDSTDatatype(Info - DatatypeInfos);
  return A.reportUnlessSupported(
      Attributes.supportedDatatypes.get(*Type), DiagnosticKind::UnsupportedDataType,
      Modifier.location, Descriptor.mnemonic, " does not support ", Info->Name, " datatype");
}

bool checkLdstDatatype(SemanticAnalyzer &A, LdstFields &Fields, const AsmInstruction &Instruction,
                       const InstructionDescriptor &Descriptor) {
  // Stays empty until a modifier sets it, which is how a repeated datatype and a missing one are
  // both recognized.
  std::optional<LDSTDatatype> Type;
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers)
    if (!checkLdstDatatypeModifier(A, Type, Modifier, Descriptor))
      return false;
  const auto &Attributes = Descriptor.get<LDSTAttributes>();
  // The implied datatype wins unless another was written and the instruction allows others. With
  // f32 implied and u32 written, the result is u32 if others are allowed and f32 if not; with
  // nothing written it is f32 in both cases.
  if (Attributes.impliedDatatype && !(Type && Attributes.allowsOtherDatatypes))
    Type = Attributes.impliedDatatype;
  if (!Type)
    return A.error(DiagnosticKind::MissingDataTypeModifier, getInstructionRange(Instruction),
                   Descriptor.mnemonic, " requires LDST datatype modifier");
  Fields.datatype = *Type;
  return true;
}

//===----------------------------------------------------------------------===//
// Registers and immediates
//===----------------------------------------------------------------------===//

bool resolveShortRegister(SemanticAnalyzer &A, RegisterRef &Result, const AsmRegister &Register,
                          const SourceLocation &Location, const RegisterRole &Role) {
  // The register's file is known only once it is resolved, so this comes before the tests on the
  // file. Result may thus be filled in even when the register is refused afterwards.
  if (!resolveRegisterOperand(A, Result, Register, Location))
    return false;
  // For this file the answer of checkSourceFile is final, and the role's own message isn't used.
  if (Result.file == RegisterFile::EfuLocal)
    return checkSourceFile(A, Result.file, Location, "");
  bool IsShort = Result.file == RegisterFile::GPR || Result.file == RegisterFile::UniformGPR ||
                 (Role.takesDummy && Result.file == RegisterFile::Dummy);
  return IsShort || A.error(Role.kind, Location, Role.name, " must be a GPR or uGPR");
}

bool checkRegisterPrecision(SemanticAnalyzer &A, const AsmRegister &Register, Precision Needed,
                            const SourceLocation &Location, const RegisterRole &Role) {
  // Kinds without a precision of their own pass here. Refusing them, where they are wrong, is the
  // job of the tests on the register's file.
  std::optional<Precision> Given = getKindInfo(Register.kind).precision;
  return !Given || Given == Needed ||
         A.error(DiagnosticKind::UnexpectedOperandPrecision, Location, Role.name, " must be ",
                 getPrecisionName(Needed), " precision");
}

// The result points into Operand and must not outlive it. Hexadecimal integers are held as
// uint64_t and so give null, as do floats and integers of half precision.
const int64_t *getDecimalImmediate(const AsmOperand &Operand) {
  const auto *Immediate = Operand.getAs<AsmImmediate>();
  return Immediate && Immediate->precision == Precision::Full
             ? std::get_if<int64_t>(&Immediate->value)
             : nullptr;
}

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

namespace {

/// Checks one address. Each form has a function.
class AddressCheck {
public:
  // The object holds references to everything but Type, so it must not outlive the arguments.
  // checkMemoryOperand makes one for a single address and calls one of the four public methods on
  // it.
  AddressCheck(SemanticAnalyzer &A, MemoryAddress &Result, const AsmMemoryAddress &Address,
               const SourceLocation &Location, LDSTDatatype Type)
      : A(A), Result(Result), Address(Address), Location(Location), Type(Type) {}

  bool checkBaseOffset();
  bool checkOptionalBase();
  bool checkConstant(bool AllowsBoth);
  bool checkBaseIndex();

private:
  bool checkBase(bool TakesConstant = false);
  bool checkNoIndex();
  bool checkOffset(int64_t First, int64_t Last, const char *Text);
  bool checkIndex();
  bool checkKiteIndex();

  SemanticAnalyzer &A;
  MemoryAddress &Result;
  const AsmMemoryAddress &Address;
  const SourceLocation &Location;
  LDSTDatatype Type;
};

} // namespace

/// A base of 64 bits takes the register behind it too.
bool AddressCheck::checkBase(bool TakesConstant) {
  // Callers must have seen that a base was written, since the optional is read without a test.
  const AsmLocatedRegister &Base = *Address.base;
  RegisterRole Role = {DiagnosticKind::IllegalBaseRegister, "Base address register"};
  RegisterRef &Register = Result.base.emplace();
  // A constant register as base would be refused by resolveShortRegister, so it takes the general
  // path instead. Only checkBaseIndex asks for this, and only since Loon.
  bool IsConstant = TakesConstant && Base.kind == RegisterKind::C;
  return (IsConstant ? resolveRegisterOperand(A, Register, Base, Base.location)
                     : resolveShortRegister(A, Register, Base, Base.location, Role)) &&
         checkRegisterPrecision(A, Base, Precision::Full, Base.location, Role) &&
         trackRegisterFootprint(A, Register, Precision::Full, Base.location,
                                A.program.attributes64BitAddress, "additional count");
}

bool AddressCheck::checkNoIndex() {
  // Index and shift are separate parts of the parsed address, so each needs its own test; a form
  // without an index would otherwise drop them silently.
  if (Address.offsetRegister)
    return A.error(DiagnosticKind::IllegalOffsetRegister, Address.offsetRegister->location,
                   "Memory operand cannot have an offset register");
  return !Address.shift || A.error(DiagnosticKind::UnsupportedMemoryOperand, Location,
                                   "Memory operand cannot have an offset register shift");
}

bool AddressCheck::checkOffset(int64_t First, int64_t Last, const char *Text) {
  if (!Address.offset)
    return true;
  // The offset is stored before its range is tested, so Result holds it even when A.report lets an
  // offset out of range pass.
  Result.offset = int32_t(Address.offset->value);
  return (First <= Address.offset->value && Address.offset->value <= Last) ||
         A.report(DiagnosticKind::OutOfRangeImmediate, Address.offset->location, Text);
}

constexpr char SignedOffsetText[] = "Immediate offset must be a 13-bit signed integer";

bool AddressCheck::checkBaseOffset() {
  if (!Address.base)
    return A.error(DiagnosticKind::MissingBaseRegister, Location,
                   "Memory operand requires a base address register");
  return checkBase() && checkNoIndex() && checkOffset(-4096, 4095, SignedOffsetText);
}

bool AddressCheck::checkOptionalBase() {
  // With a base the offset is signed, from -4096 to 4095. Without one it is the whole address, and
  // the same 13 bits are read as unsigned, from 0 to 8191.
  if (Address.base)
    return checkBase() && checkNoIndex() && checkOffset(-4096, 4095, SignedOffsetText);
  if (!checkNoIndex())
    return false;
  if (!Address.offset)
    return A.error(DiagnosticKind::IllegalMemory, Location,
                   "Memory operand must have either an immediate offset or base address register");
  return checkOffset(0, 8191, "Immediate offset must be a 13-bit unsigned integer");
}

/// Constant memory is addressed by a1, by a number, or by both.
bool AddressCheck::checkConstant(bool AllowsBoth) {
  if (Address.kind != RegisterKind::C)
    return A.error(DiagnosticKind::IllegalOperand, Location, "Expecting constant memory operand");
  if (Address.base) {
    const AsmLocatedRegister &Base = *Address.base;
    if (!checkRegister(A, Base, Base.location))
      return false;
    // The register is implied by the form, so Result only notes in fromA1 that it is used and
    // leaves base empty.
    if (Base.kind != RegisterKind::A || Base.number != 1)
      return A.error(DiagnosticKind::IllegalBaseRegister, Base.location,
                     "Only a1 can be used as address register for constant memory");
    Result.fromA1 = true;
  }
  if (!checkNoIndex())
    return false;
  if (!Address.base && !Address.offset)
    return A.error(DiagnosticKind::IllegalMemory, Location,
                   AllowsBoth ? "Constant memory must have an immediate offset or a1 address "
                                "register"
                              : "Memory operand must either have an immediate address or a1");
  // At this point at least one of the two was written. An instruction that takes one or the other
  // refuses the pair here, so c[a1] and c[16] pass while c[a1 + 16] needs AllowsBoth.
  if (Address.base && Address.offset && !AllowsBoth)
    return A.error(DiagnosticKind::IllegalOffsetImmediate, Address.offset->location,
                   "Memory operand cannot have an immediate offset when using relative addressing");
  return checkOffset(0, 4095, "Constant memory immediate offset must be in the range [0, 4095]");
}

bool AddressCheck::checkBaseIndex() {
  if (!Address.base)
    return A.error(DiagnosticKind::MissingBaseRegister, Location,
                   "Memory operand requires a base address register");
  bool IsKite = !A.isSince(Loon);
  if (!checkBase(/*TakesConstant=*/!IsKite))
    return false;
  if (Address.offsetRegister)
    return checkIndex();
  // Kite accepts a base with a plain offset, but reports it even when the offset is in range. The
  // range is tested first, so the offset is in Result by the time of that report.
  if (IsKite)
    return checkOffset(0, 8191, "Immediate offset must be a 13-bit unsigned integer") &&
           A.report(DiagnosticKind::InvalidAddressCalculation, Location,
                    "Using [reg + imm offset] for address calculation on Kite is NOT VALID but "
                    "accepted for backwards compatibility. PROCEED WITH CAUTION: the resulting "
                    "encoding may not work as intended.");
  // The word always names an offset register; without one it would be r0.x.
  return A.error(DiagnosticKind::MissingOffsetRegister, Location,
                 "Memory operand requires an offset register");
}

bool AddressCheck::checkIndex() {
  const AsmLocatedRegister &Index = *Address.offsetRegister;
  RegisterRole Role = {DiagnosticKind::IllegalOffsetRegister, "Offset register"};
  RegisterRef &Register = Result.offsetRegister.emplace();
  if (!resolveShortRegister(A, Register, Index, Index.location, Role) ||
      !checkRegisterPrecision(A, Index, Precision::Full, Index.location, Role) ||
      !trackRegisterFootprint(A, Register, Precision::Full, Index.location))
    return false;
  // The index register obeys the same rules on both sides of this test; what differs is the shift
  // and the offset. Since Loon there is no shift and the offset goes up to 511, while Kite scales
  // both by the element.
  if (!A.isSince(Loon))
    return checkKiteIndex();
  if (Address.shift)
    return A.error(DiagnosticKind::UnsupportedMemoryOperand, Location,
                   "Memory operand cannot have an offset register shift");
  return checkOffset(0, 511, "Immediate offset must be a 9-bit unsigned integer");
}

/// Kite counts index and offset in elements: both have two bits beyond the element's size.
bool AddressCheck::checkKiteIndex() {
  // Types not named below keep a shift of 0, so their index and offset are taken as written.
  unsigned ElementShift = 0;
  if (Type == LDSTDatatype::F16 || Type == LDSTDatatype::U16 || Type == LDSTDatatype::S16)
    ElementShift = 1;
  else if (Type == LDSTDatatype::F32 || Type == LDSTDatatype::U32 || Type == LDSTDatatype::S32)
    ElementShift = 2;

  int64_t Shift = Address.shift ? Address.shift->value : 0;
  // A missing shift counts as 0, which is too small for elements of 2 or 4 bytes. For f32 the
  // shift must be 2 to 5, so leaving it out is an error, reported at the index register because
  // there is no shift to point to.
  if (Shift < ElementShift || Shift > ElementShift + 3)
    return A.error(DiagnosticKind::OutOfRangeImmediate,
                   Address.shift ? Address.shift->location : Address.offsetRegister->location,
                   "Offset register shift must be in the range [", ElementShift, ", ",
                   ElementShift + 3, "] for ", getLDSTDatatypeName(Type));
  // Only the part beyond the element's size is kept, a value from 0 to 3. A shift of 3 for f32 is
  // stored as 1.
  Result.shift = Shift - ElementShift;

  int64_t Offset = Address.offset ? Address.offset->value : 0;
  int64_t ElementSize = 1 << ElementShift;
  // A missing offset counts as 0 and passes all three tests, so the offset exists whenever the
  // error reads its location. For f32 the legal offsets are 0, 4, 8 and 12, stored below as 0 to
  // 3.
  if (Offset < 0 || Offset > 3 * ElementSize || Offset % ElementSize)
    return A.error(DiagnosticKind::OutOfRangeImmediate, Address.offset->location,
                   "Immediate offset must be 0, ", ElementSize, ", ", 2 * ElementSize, ", or ",
                   3 * ElementSize, " for ", getLDSTDatatypeName(Type));
  Result.offset = Offset >> ElementShift;
  return true;
}

bool checkMemoryOperand(SemanticAnalyzer &A, MemoryAddress &Result, MemoryAddressForm Form,
                        const AsmMemoryAddress &Address, const SourceLocation &Location,
                        LDSTDatatype Type) {
  // The form is recorded before the address is checked, so it is set in Result even if the check
  // fails.
  Result.form = Form;
  AddressCheck Check(A, Result, Address, Location, Type);
  switch (Form) {
  case MemoryAddressForm::BaseImmediate:
    return Check.checkBaseOffset();
  case MemoryAddressForm::ImmediateOrBase:
    return Check.checkOptionalBase();
  case MemoryAddressForm::ImmOrA1Base:
    return Check.checkConstant(/*AllowsBoth=*/true);
  case MemoryAddressForm::ImmXOrA1:
    return Check.checkConstant(/*AllowsBoth=*/false);
  case MemoryAddressForm::BaseOffsetRegister:
    return Check.checkBaseIndex();
  }
  // The switch has no default and each case returns, so a new form needs a case of its own or
  // control ends up here.
  llvm_unreachable("Unknown form of an address");
}

} // namespace zgpu::assembly
