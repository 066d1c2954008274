//===- SpecialAccessChecks.cpp - Loads and stores with a form of their own ===//
//
// Blocks from local memory, stores into shared constants, prefetches, and accesses whose
// element count is fixed.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/MemoryOperands.h"

using namespace llvm;

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// ldl.blk
//===----------------------------------------------------------------------===//

namespace {

// Accepts two operand layouts. With three operands, the address names a base register and the last
// operand is source 1. With four, the address is an immediate, the third operand is the register
// that goes with it, and the last is again source 1. The results go into a BlockLoad that the
// constructor places in Fields.
class LocalBlockCheck {
public:
  // emplace replaces whatever access held and gives the reference that the methods write through,
  // so Fields.access must not be assigned again while the object is in use.
  LocalBlockCheck(SemanticAnalyzer &A, LdstFields &Fields, const AsmInstruction &Instruction,
                  const char *Mnemonic)
      : A(A), Fields(Fields), Access(Fields.access.emplace<BlockLoad>()), Instruction(Instruction),
        Operands(Instruction.operands), Mnemonic(Mnemonic) {}

  // The count comes first because the operands are then indexed without further tests. Which of
  // the two counts is right is known only when checkAddress has seen the address. back() is
  // operand 2 or 3, so it finds source 1 in both layouts.
  bool check() {
    return checkCount(Operands.size() == 3 || Operands.size() == 4, "3 or 4 operands") &&
           checkDestination(Operands[0]) && checkAddress(Operands[1]) &&
           checkUniform(Access.source1, Operands.back(), "Source 1", " must be a uGPR");
  }

private:
  // Called first for 3 or 4 operands, then again for the exact number that the form of the address
  // calls for.
  bool checkCount(bool Fits, const char *Expected);
  bool checkDestination(const AsmOperand &Operand);
  bool checkAddress(const AsmOperand &Operand);
  bool checkOffset(const AsmLocatedInteger &Offset, const AsmOperand &Operand);
  bool checkUniform(RegisterRef &Result, const AsmOperand &Operand, const char *Name,
                    const char *Text);
  bool refuse(const SourceLocation &Location, const char *Name, const char *Text) {
    return A.error(DiagnosticKind::IllegalSource, Location, Name, " of ", Mnemonic, Text);
  }

  SemanticAnalyzer &A;
  LdstFields &Fields;
  BlockLoad &Access;
  const AsmInstruction &Instruction;
  ArrayRef<AsmOperand> Operands;
  const char *Mnemonic;
};

} // namespace

bool LocalBlockCheck::checkCount(bool Fits, const char *Expected) {
  return Fits ||
         A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Mnemonic,
                 " expects ", Expected, " but ", Operands.size(), " were provided");
}

bool LocalBlockCheck::checkDestination(const AsmOperand &Operand) {
  RegisterRole Role = {DiagnosticKind::IllegalDestination,
                       formatMessage("Destination of ", Mnemonic), true};
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalDestinationFlag, Operand.modifiers.front().location,
                   Role.name, " does not support any flags");
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return A.error(Role.kind, Operand.location, Role.name, " must be a register");
  // The datatype gives both the precision that the register must have and the one its footprint is
  // tracked with, so beginLdstCheck has to settle it before the operands are looked at.
  const Precision Data = getDatatypePrecision(Fields.datatype);
  return resolveShortRegister(A, Access.destination, *Register, Operand.location, Role) &&
         checkRegisterPrecision(A, *Register, Data, Operand.location, Role) &&
         trackRegisterFootprint(A, Access.destination, Data, Operand.location);
}

/// l[sr48.x], or l[64] with the register as the next operand
bool LocalBlockCheck::checkAddress(const AsmOperand &Operand) {
  if (!checkOperandHasNoFlags(A, Operand, Mnemonic, "Source 0 (mem)"))
    return false;
  // kind is optional and is tested before it is read; an address without one is refused like one
  // in another memory space.
  const auto *Address = Operand.getAs<AsmMemoryAddress>();
  if (!Address || !Address->kind || getKindInfo(*Address->kind).memorySpace != MemorySpace::Local)
    return refuse(Operand.location, "Source 0", " must be local memory");
  if (Address->offsetRegister || Address->shift)
    return refuse(Operand.location, "Source 0", " cannot have an offset register");
  // Equal answers mean both or neither, and both cases are refused. l[64] gives false and true and
  // passes; a register together with an offset gives true twice.
  if (Address->base.has_value() == Address->offset.has_value())
    return refuse(Operand.location, "Source 0",
                  " must either have a base register or immediate offset, not both");
  // checkOffset has to come first: it makes sure of four operands, and only then is Operands[2]
  // the register of source 0. With three it would be source 1.
  if (Address->offset)
    return checkOffset(*Address->offset, Operand) &&
           checkUniform(Access.source, Operands[2], "Source 0 register", " must be a full uGPR");

  // The base is present here, because exactly one of the two passed the test above and the offset
  // is absent.
  const AsmLocatedRegister &Base = *Address->base;
  return checkCount(Operands.size() == 3, "3 operands when source 0 is a register") &&
         resolveRegisterOperand(A, Access.source, Base, Base.location) &&
         ((Access.source.file == RegisterFile::UniformGPR &&
           getKindInfo(Base.kind).precision == Precision::Full) ||
          refuse(Base.location, "Source 0 base register", " must be a full uGPR"));
}

// Highest is both limit and mask, which works because 8191 is 2 to the 13th minus 1, with all
// thirteen bits set. The masked value is stored before the range is tested, since report may let
// the check go on: 8200 is stored as 8 and reported, and -1 as 8191.
bool LocalBlockCheck::checkOffset(const AsmLocatedInteger &Offset, const AsmOperand &Operand) {
  constexpr int64_t Highest = 8191;
  if (!A.errorUnlessSupported(SinceLoon, DiagnosticKind::IllegalSource, Operand.location, Mnemonic,
                              " does not support immediate source 0") ||
      !checkCount(Operands.size() == 4, "4 operands when source 0 is an immediate"))
    return false;
  Access.offset = uint32_t(Offset.value & Highest);
  return (0 <= Offset.value && Offset.value <= Highest) ||
         A.report(DiagnosticKind::OutOfRangeImmediate, Offset.location,
                  "Immediate offset must be a 13-bit unsigned integer");
}

bool LocalBlockCheck::checkUniform(RegisterRef &Result, const AsmOperand &Operand, const char *Name,
                                   const char *Text) {
  // The address of Result tells which source is meant, so a caller must pass Access.source itself
  // and not a copy. Source 0 has to be a full register, while the precision of source 1 is not
  // tested here.
  const bool NeedsFull = &Result == &Access.source;
  if (!checkOperandHasNoFlags(A, Operand, Mnemonic, NeedsFull ? "Source 0" : "Source 1"))
    return false;
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return refuse(Operand.location, Name, NeedsFull ? Text : " must be a register");
  return resolveRegisterOperand(A, Result, *Register, Operand.location) &&
         ((Result.file == RegisterFile::UniformGPR &&
           (!NeedsFull || getKindInfo(Register->kind).precision == Precision::Full)) ||
          refuse(Operand.location, Name, Text));
}

/// Flags and datatype, which all instructions here begin with.
static LdstFields *beginLdstCheck(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                  const AsmInstruction &Instruction) {
  // Null stands for a failed step, and the first failure skips the rest. A caller that gets a
  // pointer can rely on flags and datatype having been accepted.
  auto *Fields = beginCheck<LdstFields>(A, Checked, Instruction);
  return Fields && applyInstructionFlags(A, Checked, Instruction) &&
                 checkLdstDatatype(A, *Fields, Instruction,
                                   getInstructionDescriptor(Checked.opcode))
             ? Fields
             : nullptr;
}

bool checkLocalBlockInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                const AsmInstruction &Instruction) {
  LdstFields *Fields = beginLdstCheck(A, Checked, Instruction);
  return Fields && LocalBlockCheck(A, *Fields, Instruction, getMnemonic(Checked.opcode)).check();
}

//===----------------------------------------------------------------------===//
// stsc and prefetch
//===----------------------------------------------------------------------===//

static bool checkOperandCount(SemanticAnalyzer &A, const AsmInstruction &Instruction,
                              const char *Mnemonic, size_t Expected) {
  // An exact count, after which the callers index the operands without further tests.
  return Instruction.operands.size() == Expected ||
         A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Mnemonic,
                 " expects ", Expected, " operands but ", Instruction.operands.size(),
                 " were provided");
}

/// The constants that a shader can write are fewer before Oriole.
static bool checkSharedConstant(SemanticAnalyzer &A, uint32_t &Result, const AsmOperand &Operand,
                                const char *Mnemonic, unsigned Number, int64_t First) {
  if (!checkOperandHasNoFlags(A, Operand, Mnemonic, formatMessage("Source ", Number)))
    return false;
  const int64_t *Value = getDecimalImmediate(Operand);
  if (!Value)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source ", Number, " of ",
                   Mnemonic, " must be an unsigned integer immediate");
  const bool IsOriole = A.isSince(Oriole);
  // First moves the whole range. With 0 it is 0 to 127, or 0 to 159 since Oriole; with 1 it is 1
  // to 128, or 1 to 160, which suits a count.
  const int64_t Last = (IsOriole ? 159 : 127) + First;
  // Stored before the range is tested, because report may answer that the check goes on, and the
  // caller then uses the value.
  Result = uint32_t(*Value);
  return (First <= *Value && *Value <= Last) ||
         A.report(DiagnosticKind::OutOfRangeSharedConst, Operand.location, "Source ", Number,
                  " of ", Mnemonic, " must be in the range [", First, ", ", Last,
                  IsOriole ? "] since Oriole" : "] before Oriole");
}

bool checkSharedConstantStore(SemanticAnalyzer &A, CheckedInstruction &Checked,
                              const AsmInstruction &Instruction) {
  LdstFields *Fields = beginLdstCheck(A, Checked, Instruction);
  // Taken from the opcode and not from Fields, so it can be fetched before Fields is tested for
  // null.
  const char *Mnemonic = getMnemonic(Checked.opcode);
  if (!Fields || !checkOperandCount(A, Instruction, Mnemonic, 3))
    return false;
  auto &Access = Fields->access.emplace<PlainAccess>();

  const AsmOperand &Destination = Instruction.operands[0];
  if (!Destination.modifiers.empty())
    return A.error(DiagnosticKind::IllegalDestinationFlag, Destination.modifiers.front().location,
                   "Destination of ", Mnemonic, " does not support any flags");
  // An address without a kind compares unequal to C and is refused as well, so it needs no test of
  // its own.
  const auto *Address = Destination.getAs<AsmMemoryAddress>();
  if (!Address || Address->kind != RegisterKind::C)
    return A.error(DiagnosticKind::IllegalDestination, Destination.location, "Destination of ",
                   Mnemonic, " must be constant memory");
  // Read into plain integers first, because the fields of Access can hold other kinds of value and
  // the helper fills a uint32_t. They are copied over after all three operands have passed.
  uint32_t First = 0, Count = 0;
  // The last two arguments are the source number for the messages and the lowest value: source 0
  // may be 0, while source 1 is a count and starts at 1.
  if (!checkMemoryOperand(A, Access.destination.emplace<MemoryAddress>(),
                          MemoryAddressForm::ImmOrA1Base, *Address, Destination.location,
                          Fields->datatype) ||
      !checkSharedConstant(A, First, Instruction.operands[1], Mnemonic, 0, 0) ||
      !checkSharedConstant(A, Count, Instruction.operands[2], Mnemonic, 1, 1))
    return false;
  // The cast selects the 8-bit form of source0; 159, the highest constant in range, fits in it.
  Access.source0 = uint8_t(First);
  Access.elementCount = Count;
  return true;
}

bool checkPrefetchInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                              const AsmInstruction &Instruction) {
  // The message at the end spells out 128, so the two have to change together.
  constexpr int64_t Highest = 128;
  LdstFields *Fields = beginLdstCheck(A, Checked, Instruction);
  const char *Mnemonic = getMnemonic(Checked.opcode);
  if (!Fields || !checkOperandCount(A, Instruction, Mnemonic, 2))
    return false;
  auto &Access = Fields->access.emplace<PlainAccess>();

  // There is no destination, so source 0 is operand 0 here and not operand 1.
  const AsmOperand &Source = Instruction.operands[0], &Length = Instruction.operands[1];
  if (!checkOperandHasNoFlags(A, Source, Mnemonic, "Source 0"))
    return false;
  const auto *Address = Source.getAs<AsmMemoryAddress>();
  if (!Address || !Address->kind || getKindInfo(*Address->kind).memorySpace != MemorySpace::Global)
    return A.error(DiagnosticKind::IllegalSource, Source.location, "Source 0 of ", Mnemonic,
                   " must be global memory");
  // source0 is turned into a memory address in place and then filled by the helper. The flags of
  // the length are tested before its value is read.
  if (!checkMemoryOperand(A, Access.source0.emplace<MemoryAddress>(),
                          MemoryAddressForm::BaseImmediate, *Address, Source.location,
                          Fields->datatype) ||
      !checkOperandHasNoFlags(A, Length, Mnemonic, "Source 1"))
    return false;
  const int64_t *Value = getDecimalImmediate(Length);
  if (!Value)
    return A.error(DiagnosticKind::IllegalSource, Length.location, "Source 1 of ", Mnemonic,
                   " must be a full integer immediate");
  // Stored before the range is tested, so that it is in place if report accepts it: 129 is stored
  // and reported, as is 0.
  Access.elementCount = uint32_t(*Value);
  return (1 <= *Value && *Value <= Highest) ||
         A.report(DiagnosticKind::OutOfRangeImmediate, Length.location, "Immediate source 1 of ",
                  Mnemonic, " must be in the range [1,128]");
}

//===----------------------------------------------------------------------===//
// Fixed element counts
//===----------------------------------------------------------------------===//

static bool hasElementCount(const CheckedInstruction &Checked, uint32_t Value) {
  // std::get demands that these very alternatives are held, so call this only after a check that
  // succeeded and left a PlainAccess. elementCount may hold something other than a number; get_if
  // then gives null, which counts as no match.
  const auto &Access = std::get<PlainAccess>(std::get<LdstFields>(Checked.fields).access);
  const auto *Count = std::get_if<uint32_t>(&Access.elementCount);
  return Count && *Count == Value;
}

bool checkRayStackInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                              const AsmInstruction &Instruction) {
  // The general check has to come first, since it fills the fields that hasElementCount reads. A
  // count other than 3 goes through report and may be let through.
  return checkLdstInstruction(A, Checked, Instruction) &&
         (hasElementCount(Checked, 3) ||
          A.report(DiagnosticKind::UnsupportedRayStackSize, Instruction.operands[2].location,
                   "Source 1 of ", getMnemonic(Checked.opcode), " must be 3"));
}

bool checkLocalVectorInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                 const AsmInstruction &Instruction) {
  // Here a wrong count is an error and not a report. 2 is refused although it lies between the
  // accepted counts, and so is a count that is not held as a number.
  return checkLdstInstruction(A, Checked, Instruction) &&
         (hasElementCount(Checked, 1) || hasElementCount(Checked, 3) ||
          A.error(DiagnosticKind::IllegalSource, Instruction.operands[2].location, "Source 1 of ",
                  getMnemonic(Checked.opcode), " must be either 1 or 3"));
}

} // namespace zgpu::assembly
