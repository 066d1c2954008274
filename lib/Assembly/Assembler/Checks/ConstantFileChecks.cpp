//===- ConstantFileChecks.cpp - Buffers that are loaded into constants ----===//
//
// ldib.k and ldc.k write to c[a1]. Their length takes the place of a destination, so it
// can be larger than elsewhere.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/ResourceOperands.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

// Checks a load of buffer contents into the constant file and fills a ResourceAccess record. The
// modifiers are walked first, each one tested for repetition, support and range; then a missing
// datatype or length is reported. Only after that are the three operands counted and looked at.
// Both spellings end up here through checkConstantFileLoad, and differ only in the row of the
// instruction table and in whether .k is accepted as a modifier. The Has flags remember what was
// written, since the values in the record can't show it.
class ConstantFileCheck {
public:
  // Emplacing ResourceAccess makes it the active alternative of Fields.access, and Access refers
  // into it. Putting another alternative there during the check would leave that reference
  // dangling.
  ConstantFileCheck(SemanticAnalyzer &A, LdstFields &Fields, const AsmInstruction &Instruction,
                    const InstructionDescriptor &Descriptor, bool IsOldSpelling)
      : A(A), Fields(Fields), Access(Fields.access.emplace<ResourceAccess>()),
        Instruction(Instruction), Operands(Instruction.operands), Descriptor(Descriptor),
        Mnemonic(Descriptor.mnemonic), Attributes(Descriptor.get<LDSTAttributes>()),
        IsOldSpelling(IsOldSpelling) {}

  // The count comes before the operands are indexed, and the modifiers come before the datatype
  // and length checks, which ask what was given.
  bool check() {
    return checkModifiers() && checkDatatype() && checkLength() && checkOperandCount() &&
           checkDestination(Operands[0]) && checkSource1(Operands[1]) &&
           checkResourceDescriptor(A, Access, Operands[2], Mnemonic);
  }

private:
  bool checkModifiers();
  bool checkModifier(const AsmInstructionModifier &Modifier);
  bool checkBase(const AsmInstructionModifier &Modifier, uint32_t Base);
  bool checkDatatype();
  bool checkLength();
  bool checkOperandCount();
  bool checkDestination(const AsmOperand &Operand);
  bool checkSource1(const AsmOperand &Operand);

  // IsGiven is the state before this modifier. Callers often pass std::exchange(Flag, true), which
  // sets the flag and hands over its old value in one step.
  bool once(bool IsGiven, const AsmInstructionModifier &Modifier, const char *Name) {
    return checkSpecifiedOnce(A, IsGiven, DiagnosticKind::OverridingModifier, Modifier.location,
                              Name);
  }
  bool allow(bool IsAllowed, const AsmInstructionModifier &Modifier, const char *Text) {
    return IsAllowed || A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                                " does not support ", Text);
  }

  SemanticAnalyzer &A;
  LdstFields &Fields;
  ResourceAccess &Access;
  const AsmInstruction &Instruction;
  ArrayRef<AsmOperand> Operands;
  const InstructionDescriptor &Descriptor;
  const char *Mnemonic;
  const LDSTAttributes &Attributes;
  const bool IsOldSpelling; ///< k stands behind the mnemonic, as one of the modifiers
  std::optional<LDSTDatatype> Datatype;
  SourceLocation OffsetLocation;
  bool HasMode = false, HasBase = false, HasTyping = false, HasLength = false;
};

} // namespace

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

bool ConstantFileCheck::checkModifiers() {
  // Base and offset are compared only after the loop, when both are known. The test asks whether
  // an offset was written, not whether it is nonzero: with base 8 even an offset of 0 is refused.
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers)
    if (!checkModifier(Modifier))
      return false;
  // A large base and an offset share bits.
  return Access.base <= 7 || !Access.offset ||
         A.error(DiagnosticKind::ConflictingModifier, OffsetLocation, Mnemonic,
                 " does not support offset modifiers with a base above 7");
}

// Modes, bases and components are recognized by their kind in SuffixTable, the others by the
// suffix itself.
bool ConstantFileCheck::checkModifier(const AsmInstructionModifier &Modifier) {
  const SuffixEntry &Entry = SuffixTable[unsigned(Modifier.kind)];
  if (Entry.kind == SuffixKind::Mode) {
    if (!once(std::exchange(HasMode, true), Modifier, "Src2 mode"))
      return false;
    Access.mode = Entry.value;
    // The remainder catches both reserved modes at once: 3 % 4 and 7 % 4 are 3, while 6 % 4 is 2
    // and passes.
    return Entry.value % 4 != 3 || A.error(DiagnosticKind::UnsupportedSrc2Mode, Modifier.location,
                                           "Src2 modes 3 and 7 are reserved");
  }
  if (Entry.kind == SuffixKind::Base)
    return checkBase(Modifier, Entry.value);
  // Nothing is stored, so the component has no effect on the record.
  if (Entry.kind == SuffixKind::Component)
    return A.report(DiagnosticKind::IgnoredModifier, Modifier.location, Mnemonic,
                    " does not support component modifier and will ignore it");

  constexpr uint64_t HighestOffset = 127, HighestLength = 256;
  switch (Modifier.kind) {
  case Suffix::K:
    // With the new spelling .k belongs to the mnemonic, so a separate one is an error.
    return allow(IsOldSpelling, Modifier, ".k modifier");
  case Suffix::DIM_1D:
  case Suffix::DIM_2D:
  case Suffix::DIM_3D:
    if (!Attributes.allowsTypedModifier) // a constant buffer
      return A.report(DiagnosticKind::IgnoredModifier, Modifier.location, Mnemonic,
                      " does not support dimension modifiers and will ignore them");
    if (!once(Access.dimension.has_value(), Modifier, "Dimension"))
      return false;
    // Gives 0 for 1D, 1 for 2D and 2 for 3D, as long as the three suffixes stay next to each other
    // in this order in the enum.
    Access.dimension = unsigned(Modifier.kind) - unsigned(Suffix::DIM_1D);
    return true;
  case Suffix::TYPED:
  case Suffix::UNTYPED:
    Access.typed = Modifier.kind == Suffix::TYPED;
    return once(std::exchange(HasTyping, true), Modifier, "Typed/Untyped modifier") &&
           allow(Attributes.allowsTypedModifier, Modifier, "typed/untyped modifiers");
  case Suffix::OFFSET:
    if (!once(Access.offset.has_value(), Modifier, "Offset modifier") ||
        !allow(Attributes.allowsOffsetModifier, Modifier, "offset modifiers"))
      return false;
    // The range test below uses Modifier.value and not this narrowed copy, so a number too large
    // for 32 bits can't wrap around into the range.
    Access.offset = uint32_t(Modifier.value);
    // Kept for the conflict with a large base, which is found only after all modifiers have been
    // read.
    OffsetLocation = Modifier.location;
    return Modifier.value <= HighestOffset ||
           A.error(DiagnosticKind::OutOfRangeLength, Modifier.location,
                   "offset modifier must fit in the range [0, ", HighestOffset, "]");
  // A bare number is the length. 1 and 256 are both accepted, 0 and 257 are not.
  case Suffix::NUMBER:
    Access.length = uint32_t(Modifier.value);
    return once(std::exchange(HasLength, true), Modifier, "Length modifier") &&
           ((1 <= Modifier.value && Modifier.value <= HighestLength) ||
            A.error(DiagnosticKind::OutOfRangeLength, Modifier.location,
                    "Length modifier must fit in the range [1, ", HighestLength, "]"));
  default:
    return checkLdstDatatypeModifier(A, Datatype, Modifier, Descriptor);
  }
}

// Bases 0 to 7 exist everywhere, while base 8 and above need Oriole.
bool ConstantFileCheck::checkBase(const AsmInstructionModifier &Modifier, uint32_t Base) {
  if (Base > 7 &&
      !A.errorUnlessSupported(SinceOriole, DiagnosticKind::IllegalSrc2BaseId, Modifier.location,
                              Mnemonic, " does not support above 7 bindless bases"))
    return false;
  if (!once(std::exchange(HasBase, true), Modifier, "Src2 base"))
    return false;
  Access.base = Base;
  // HasMode is set only by a mode that came earlier, so a base in front of its mode is refused.
  return HasMode || A.error(DiagnosticKind::IllegalModifier, Modifier.location,
                            "Base modifier must be specified after src2 mode");
}

bool ConstantFileCheck::checkDatatype() {
  // An implied datatype wins over a written one, and also keeps the report below from being made.
  if (Attributes.impliedDatatype)
    Datatype = Attributes.impliedDatatype;
  // The u32 default is stored before the report, so the record is complete if report returns true.
  Fields.datatype = Datatype.value_or(LDSTDatatype::U32);
  return Datatype ||
         A.report(DiagnosticKind::DeprecatedSyntax, getInstructionRange(Instruction), Mnemonic,
                  " requires a datatype modifier (defaults to u32 for backwards "
                  "compatiblity)");
}

// Nothing is stored here, so a missing length leaves the initial value of the record in place.
bool ConstantFileCheck::checkLength() {
  return HasLength ||
         A.report(DiagnosticKind::MissingLengthModifier, getInstructionRange(Instruction), Mnemonic,
                  " requires length modifier (will default to .1)");
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

bool ConstantFileCheck::checkOperandCount() {
  return Operands.size() == 3 ||
         A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction), Mnemonic,
                 " expects 3 operands but ", Operands.size(), " were provided");
}

// Only checks and stores nothing, since c[a1] is the one destination there can be.
bool ConstantFileCheck::checkDestination(const AsmOperand &Operand) {
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalDestinationFlag, Operand.modifiers.front().location,
                   "Destination of ", Mnemonic, " does not support any flags");
  const auto *Address = Operand.getAs<AsmMemoryAddress>();
  // The place varies: the whole operand if its shape is wrong, only the base register if that is
  // the wrong one.
  auto Refuse = [&](const SourceLocation &Location) {
    return A.error(DiagnosticKind::IllegalDestination, Location, "Destination of ", Mnemonic,
                   " must be c[a1]");
  };
  // An address without a kind is refused too, because an empty optional is unequal to C.
  if (!Address || Address->kind != RegisterKind::C || !Address->base || Address->offsetRegister ||
      Address->shift || Address->offset)
    return Refuse(Operand.location);
  const AsmLocatedRegister &Base = *Address->base;
  // Whether the register exists is tested first, so a register that doesn't exist gets its own
  // message instead of this one.
  return checkRegister(A, Base, Base.location) &&
         ((Base.kind == RegisterKind::A && Base.number == 1) || Refuse(Base.location));
}

// An immediate is taken only by instructions that have no offset modifier.
bool ConstantFileCheck::checkSource1(const AsmOperand &Operand) {
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalSourceFlag, Operand.modifiers.front().location,
                   "Source 1 of ", Mnemonic, " does not support any modifiers");
  // An immediate has the bit that tells whether there is an offset.
  return checkConstantOffset(A, Access, Operand, Mnemonic,
                             /*TakesImmediate=*/!Attributes.allowsOffsetModifier);
}

// beginCheck has to run first, because it chooses the opcode whose descriptor is fetched below.
// With OldSpellingOf that opcode replaces the one of the mnemonic.
bool checkConstantFileLoad(SemanticAnalyzer &A, CheckedInstruction &Checked,
                           const AsmInstruction &Instruction, std::optional<Opcode> OldSpellingOf) {
  auto *Fields = beginCheck<LdstFields>(A, Checked, Instruction, OldSpellingOf);
  return Fields && applyInstructionFlags(A, Checked, Instruction) &&
         ConstantFileCheck(A, *Fields, Instruction, getInstructionDescriptor(Checked.opcode),
                           OldSpellingOf.has_value())
             .check();
}

// Has the signature of InstructionCheck, which the function with the extra parameter lacks.
// Without an old spelling, a .k modifier is refused.
bool checkConstantFileInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                  const AsmInstruction &Instruction) {
  return checkConstantFileLoad(A, Checked, Instruction, std::nullopt);
}

} // namespace zgpu::assembly
