//===- LdstChecks.cpp - Loads and stores through memory addresses ---------===//
//
// They all have a destination, a source and an element count. Which of the first two is
// in memory stands in the instruction table.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/MemoryOperands.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Checks one load or store: its flags, its datatype, the two sides it moves data between and its
// element count, filling the access record on the way. The steps in check() form one chain that
// stops at the first failure, and later steps lean on earlier ones: the operand count has to hold
// before operands are indexed, and each side is resolved before its offset or footprint is looked
// at. The instruction's attributes say which side must be memory; a side without such an entry is
// a register or, for source 0, possibly a small number. checkLdstInstruction is the way in and
// runs a single check per instruction.
class LdstCheck : AccessCheck<PlainAccess> {
public:
  using AccessCheck::AccessCheck;

  bool check() {
    return checkFlags() && checkLdstDatatype(A, Fields, Instruction, Descriptor) &&
           checkOperandCount(3) && checkDestination(Operands[0]) && checkSource0(Operands[1]) &&
           checkCopiedOffset() && checkElementCount(Operands[2]) && checkCountBits(Operands[2]) &&
           trackFootprint();
  }

private:
  bool checkFlags();
  bool checkDestination(const AsmOperand &Operand);
  bool checkSource0(const AsmOperand &Operand);
  bool checkMemory(OperandTarget &Target, const MemoryOperandSpec &Needed,
                   const AsmOperand &Operand, const char *Name);
  bool checkData(OperandTarget &Target, const AsmRegister &Register, const AsmOperand &Operand,
                 const RegisterRole &Role);
  bool checkCopiedOffset();
  bool checkElementCount(const AsmOperand &Operand);
  bool checkNonSharing(const AsmOperand &Operand);
  bool checkImmediateCount(const AsmOperand &Operand, int64_t Count);
  bool checkCountBits(const AsmOperand &Operand);
  bool trackFootprint();
};

} // namespace

bool LdstCheck::checkFlags() { return applyInstructionFlags(A, Checked, Instruction); }

//===----------------------------------------------------------------------===//
// Destination and source 0
//===----------------------------------------------------------------------===//

bool LdstCheck::checkMemory(OperandTarget &Target, const MemoryOperandSpec &Needed,
                            const AsmOperand &Operand, const char *Name) {
  // An address may come without a memory kind, so that is ruled out before the kind is
  // dereferenced for the table lookup.
  const auto *Address = Operand.getAs<AsmMemoryAddress>();
  if (!Address || !Address->kind || getKindInfo(*Address->kind).memorySpace != Needed.space)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Name, Mnemonic, " must be ",
                   getMemorySpaceName(Needed.space), " memory");
  // From here the target holds a MemoryAddress and no RegisterRef, which is how trackFootprint
  // knows to pass over this side.
  return checkMemoryOperand(A, Target.emplace<MemoryAddress>(), Needed.addressForm, *Address,
                            Operand.location, Fields.datatype);
}

/// A register that is loaded or stored.
bool LdstCheck::checkData(OperandTarget &Target, const AsmRegister &Register,
                          const AsmOperand &Operand, const RegisterRole &Role) {
  // The register is resolved before its precision is compared, and the precision it needs follows
  // from the datatype, not from the mnemonic.
  return resolveShortRegister(A, Target.emplace<RegisterRef>(), Register, Operand.location, Role) &&
         checkRegisterPrecision(A, Register, getDatatypePrecision(Fields.datatype),
                                Operand.location, Role);
}

bool LdstCheck::checkDestination(const AsmOperand &Operand) {
  if (Attributes.destinationMemory)
    return checkMemory(Access.destination, *Attributes.destinationMemory, Operand,
                       "Destination of ");
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Destination of ", Mnemonic,
                   " must be a register");
  return checkData(Access.destination, *Register, Operand,
                   {DiagnosticKind::IllegalDestination, "Destination of " + Mnemonic, true});
}

bool LdstCheck::checkSource0(const AsmOperand &Operand) {
  if (Attributes.sourceMemory)
    return checkMemory(Access.source0, *Attributes.sourceMemory, Operand, "Source 0 of ");
  if (const int64_t *Value = getDecimalImmediate(Operand)) {
    // Only the low eight bits are stored, so 256 would become 0. The range test therefore looks at
    // the full 64-bit value, and the result of the report decides whether the check goes on.
    Access.source0 = uint8_t(*Value);
    return (0 <= *Value && *Value <= UINT8_MAX) ||
           A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location, "Immediate source 0 of ",
                    Mnemonic, " must be in the range [0, 255]");
  }
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 0 of ", Mnemonic,
                   " must be a register or immediate");
  return checkData(Access.source0, *Register, Operand,
                   {DiagnosticKind::IllegalSource, "Source 0 of " + Mnemonic});
}

/// When both sides are in memory, the upper bits of the offset belong to the local side.
bool LdstCheck::checkCopiedOffset() {
  // With a register or an immediate on one side this limit does not apply.
  if (!Attributes.sourceMemory || !Attributes.destinationMemory)
    return true;
  for (const AsmOperand &Operand : Operands.take_front(2)) {
    // No null test is needed, because checkMemory has already refused both operands unless they
    // are addresses with a kind. This step must stay behind both of those checks.
    const auto *Address = Operand.getAs<AsmMemoryAddress>();
    // A global side is limited to eight bits of offset unless the destination is constant memory.
    // With the limit, 255 passes while 256 and -1 are refused, and an address without an offset
    // passes.
    bool IsShort = Address->kind == RegisterKind::G &&
                   Attributes.destinationMemory->space != MemorySpace::Constant;
    if (IsShort && Address->offset &&
        (Address->offset->value < 0 || Address->offset->value > UINT8_MAX))
      return A.error(DiagnosticKind::OutOfRangeImmediate, Address->offset->location,
                     "Offset in global memory of ", Mnemonic, " must be in the range [0, 255]");
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Element count
//===----------------------------------------------------------------------===//

bool LdstCheck::checkNonSharing(const AsmOperand &Operand) {
  for (const AsmOperandModifier &Flag : Operand.modifiers) {
    if (Flag.kind != OperandFlag::NSH)
      return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location, "Source 1 of ", Mnemonic,
                     " does not support given source flag");
    // The field is still false at the first nSH and set at the end of the loop body, so a second
    // nSH on the same operand is the one that counts as a repeat.
    if (!checkSpecifiedOnce(A, Access.nonSharing, DiagnosticKind::OverridingSourceFlag,
                            Flag.location, "(nSH)", " source flag"))
      return false;
    if (!Attributes.allowsNonSharingMode)
      return A.error(DiagnosticKind::IllegalSourceFlag, Flag.location, Mnemonic,
                     " does not support nSH (for non-sharing) mode");
    Access.nonSharing = true;
  }
  return true;
}

bool LdstCheck::checkElementCount(const AsmOperand &Operand) {
  // Modifiers are looked at first, since nSH is written on the operand whether the count turns out
  // to be a number or a register.
  if (!checkNonSharing(Operand))
    return false;
  if (const int64_t *Count = getDecimalImmediate(Operand))
    return checkImmediateCount(Operand, *Count);

  RegisterRole Role = {DiagnosticKind::IllegalSource, "Source 1 of " + Mnemonic};
  const auto *Register = Operand.getAs<AsmRegister>();
  // The word has no bit that tells a register from a number here.
  if (Register && Attributes.allowsNonSharingMode)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Role.name,
                   " must be an integer immediate");
  // File stays empty for an operand that is no register. An empty optional differs from both files
  // below, so the error is reported and Register is not null after the test.
  std::optional<RegisterFile> File;
  if (Register)
    File = getKindInfo(Register->kind).registerFile;
  if (File != RegisterFile::GPR && File != RegisterFile::UniformGPR)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Role.name,
                   " must be a GPR, uGPR, or integer immediate");
  // The count is read at full precision whatever the datatype is, unlike the data registers.
  return resolveShortRegister(A, Access.elementCount.emplace<RegisterRef>(), *Register,
                              Operand.location, Role) &&
         checkRegisterPrecision(A, *Register, Precision::Full, Operand.location, Role);
}

bool LdstCheck::checkImmediateCount(const AsmOperand &Operand, int64_t Count) {
  // Stored before the range is known, so the later steps find a number here even when the report
  // lets the instruction go on.
  Access.elementCount = uint32_t(Count);
  if (Attributes.allowsNonSharingMode)
    return (1 <= Count && Count <= 4) ||
           A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location, "Immediate source 1 of ",
                    Mnemonic, " must have a value of 1, 2, 3, or 4");
  // The bias raises the upper limit above what eight bits hold: a bias of 0 allows 255, a bias of
  // 1 allows 256.
  int64_t Highest = UINT8_MAX + Attributes.countBias;
  return (1 <= Count && Count <= Highest) ||
         A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location, "Immediate source 1 of ",
                  Mnemonic, " must be in the range [1, ", Highest, "]");
}

/// Since Oriole the upper two bits of the count tell private memory from the stack of rays.
bool LdstCheck::checkCountBits(const AsmOperand &Operand) {
  // Six bits hold 0 to 63, and 64 would set the first of the upper two. As a register number, 63
  // is r15.w and 64 is r16.x, at four components to a register.
  constexpr uint32_t End = 64;
  const bool IsShort = Checked.opcode == Opcode::LDP || Checked.opcode == Opcode::STP ||
                       Checked.opcode == Opcode::LDRAYSTK || Checked.opcode == Opcode::STRAYSTK;
  if (!IsShort || !A.isSince(Oriole))
    return true;
  if (const auto *Register = std::get_if<RegisterRef>(&Access.elementCount))
    return Register->number < End ||
           A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 1 of ", Mnemonic,
                   " must be a register below r16.x");
  // checkElementCount leaves either a register or a number, so std::get cannot throw once the
  // register case has returned.
  return std::get<uint32_t>(Access.elementCount) < End ||
         A.error(DiagnosticKind::OutOfRangeImmediate, Operand.location, "Immediate source 1 of ",
                 Mnemonic, " must be in the range [1, ", End - 1, "]");
}

bool LdstCheck::trackFootprint() {
  const auto *Count = std::get_if<uint32_t>(&Access.elementCount);
  // A count of 4 covers the named register and 3 more. A count in a register is unknown here and
  // adds none, and a stored 0 must not wrap round to 4294967295.
  uint32_t Further = Count && *Count ? *Count - 1 : 0;
  // A side that holds an address or an immediate has no data register, so it passes at once.
  auto Track = [&](const OperandTarget &Target, const AsmOperand &Operand) {
    const auto *Register = std::get_if<RegisterRef>(&Target);
    return !Register || trackRegisterFootprint(A, *Register, getDatatypePrecision(Fields.datatype),
                                               Operand.location, Further, "element count");
  };
  return Track(Access.destination, Operands[0]) && Track(Access.source0, Operands[1]);
}

bool checkLdstInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                          const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<LdstFields>(A, Checked, Instruction);
  // A null result from beginCheck ends the instruction as failed before a checker is built.
  return Fields && LdstCheck(A, Checked, *Fields, Instruction).check();
}

} // namespace zgpu::assembly
