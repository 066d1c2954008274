//===- ResourceModifiers.cpp - Suffixes of buffer and image accesses ------===//

#include "Assembly/Assembler/Checks/ResourceOperands.h"

using namespace llvm;

namespace zgpu::assembly {

namespace {

/// Which suffixes were written. Most may be there only once.
struct GivenModifiers {
  bool component = false;
  bool mode = false;
  bool base = false;
  bool dimension = false;
  bool typed = false;
  bool packed = false;
  bool vectorLength = false;
  bool length = false;
};

// Walks the suffixes in the order written and stores their values in Access or Datatype, then
// tests the rules that need more than one suffix, settles the datatype, and finally handles what
// was left out. State is carried from one suffix to the next, so an object serves a single
// instruction.
class ResourceModifierCheck {
public:
  ResourceModifierCheck(SemanticAnalyzer &A, LdstFields &Fields, ResourceAccess &Access,
                        const InstructionDescriptor &Descriptor)
      : A(A), Fields(Fields), Access(Access), Descriptor(Descriptor), Mnemonic(Descriptor.mnemonic),
        Attributes(Descriptor.get<LDSTAttributes>()) {}

  bool check(const AsmInstruction &Instruction);

private:
  bool checkModifier(const AsmInstructionModifier &Modifier);
  bool checkComponent(const SourceLocation &Location, uint32_t Value);
  bool checkMode(const SourceLocation &Location, uint32_t Value);
  bool checkBase(const SourceLocation &Location, uint32_t Value);
  bool checkDimension(const SourceLocation &Location, uint32_t Value);
  bool checkOffset(const AsmInstructionModifier &Modifier);
  bool checkLength(const AsmInstructionModifier &Modifier);
  bool checkVectorLength(const AsmInstructionModifier &Modifier);
  bool checkDefaults(const SourceLocation &Range);

  // Takes the flag as it was before this suffix, so callers set it afterwards.
  bool checkOnce(bool GivenBefore, const SourceLocation &Location, StringRef Name) {
    return checkSpecifiedOnce(A, GivenBefore, DiagnosticKind::OverridingModifier, Location, Name);
  }
  // Yields true without calling the analyzer when the suffix is allowed; otherwise the analyzer's
  // answer is passed on.
  bool refuseUnless(bool IsAllowed, const SourceLocation &Location, const char *Text) {
    return IsAllowed || A.error(DiagnosticKind::IllegalModifier, Location, Mnemonic, Text);
  }
  /// A suffix that is only there or not, or one of two.
  bool checkChoice(bool GivenBefore, const SourceLocation &Location, StringRef Name, bool IsAllowed,
                   const char *Refusal) {
    return checkOnce(GivenBefore, Location, Name) && refuseUnless(IsAllowed, Location, Refusal);
  }
  // Takes 64 bits so that a value which the caller has cut to 32 is still judged whole: with
  // Highest at 4, 4294967297 would be stored as 1 but fails here. 0 fails too.
  bool checkRange(const SourceLocation &Location, uint64_t Value, unsigned Highest) {
    return (1 <= Value && Value <= Highest) ||
           A.error(DiagnosticKind::OutOfRangeLength, Location,
                   "Length modifier must fit in the range [1, ", Highest, "]");
  }

  SemanticAnalyzer &A;
  LdstFields &Fields;
  ResourceAccess &Access;
  const InstructionDescriptor &Descriptor;
  const char *Mnemonic;
  const LDSTAttributes &Attributes;
  // Starts all false. The N, rck and offset suffixes have no flag in it, because their earlier
  // presence is read from Access.
  GivenModifiers Given;
  std::optional<LDSTDatatype> Datatype;
  // Set by checkOffset. A clash with a large base is known only after the last suffix, and the
  // error then has to point back at the offset.
  SourceLocation OffsetLocation;
};

} // namespace

bool ResourceModifierCheck::checkComponent(const SourceLocation &Location, uint32_t Value) {
  if (!checkOnce(Given.component, Location, "Component modifier"))
    return false;
  Given.component = true;
  Access.component = Value;
  return Attributes.allowsComponentModifier ||
         A.error(DiagnosticKind::IllegalComponentModifier, Location, Mnemonic,
                 " does not have a component modifier");
}

// Reserved modes go through report, which may answer that checking goes on, so the value has to be
// in Access before the call.
bool ResourceModifierCheck::checkMode(const SourceLocation &Location, uint32_t Value) {
  if (!checkOnce(Given.mode, Location, "Src2 mode"))
    return false;
  Given.mode = true;
  Access.mode = Value;
  return (Value != 3 && Value != 7) ||
         A.report(DiagnosticKind::UnsupportedSrc2Mode, Location, "Src2 modes 3 and 7 are reserved");
}

// Given.mode is read at this very point, so a mode written later in the list does not count. Bases
// 0 to 7 skip the version test; 8 is the first that needs it.
bool ResourceModifierCheck::checkBase(const SourceLocation &Location, uint32_t Value) {
  if (Value > 7 && !A.errorUnlessSupported(SinceOriole, DiagnosticKind::IllegalSrc2BaseId, Location,
                                           Mnemonic, " does not support above 7 bindless bases"))
    return false;
  if (!checkOnce(Given.base, Location, "Src2 base"))
    return false;
  Given.base = true;
  Access.base = Value;
  return Given.mode || A.error(DiagnosticKind::IllegalModifier, Location,
                               "Base modifier must be specified after src2 mode");
}

// Value is 0 for one dimension, 1 for two and 2 for three. An extra coordinate rules out 0, and
// this is tested first, so .1d on such an instruction gets its own message even where dimension
// suffixes are not allowed.
bool ResourceModifierCheck::checkDimension(const SourceLocation &Location, uint32_t Value) {
  if (!refuseUnless(Value || !Attributes.extraCoordinate, Location,
                    " does not support .1d modifier") ||
      !checkChoice(Given.dimension, Location, "Dimension", Attributes.allowsDimensionModifier,
                   " does not support dimension modifiers"))
    return false;
  Given.dimension = true;
  Access.dimension = Value;
  return true;
}

// Access.offset is an optional and doubles as the mark that the suffix was given, so an offset of
// 0 still counts. 127 passes and 128 does not.
bool ResourceModifierCheck::checkOffset(const AsmInstructionModifier &Modifier) {
  constexpr unsigned Highest = 127;
  if (!checkChoice(Access.offset.has_value(), Modifier.location, "Offset modifier",
                   Attributes.allowsOffsetModifier, " does not support offset modifiers"))
    return false;
  Access.offset = uint32_t(Modifier.value);
  OffsetLocation = Modifier.location;
  return Modifier.value <= Highest ||
         A.error(DiagnosticKind::OutOfRangeLength, Modifier.location,
                 "offset modifier must fit in the range [0, ", Highest, "]");
}

// Unlike a vector length, a length on an instruction without one goes through report and may be
// let through. It is then stored and held to 1 through 4 all the same.
bool ResourceModifierCheck::checkLength(const AsmInstructionModifier &Modifier) {
  if (!checkOnce(Given.length, Modifier.location, "Length modifier") ||
      (!Attributes.allowsLengthModifier &&
       !A.report(DiagnosticKind::UnsupportedLengthModifier, Modifier.location, Mnemonic,
                 " does not support length modifiers")))
    return false;
  Given.length = true;
  Access.length = uint32_t(Modifier.value);
  return checkRange(Modifier.location, Modifier.value, 4);
}

bool ResourceModifierCheck::checkVectorLength(const AsmInstructionModifier &Modifier) {
  if (!checkChoice(Given.vectorLength, Modifier.location, "Vector length modifier",
                   Attributes.allowsVectorLengthModifier,
                   " does not support vector length modifiers"))
    return false;
  Given.vectorLength = true;
  Access.vectorLength = uint32_t(Modifier.value);
  return checkRange(Modifier.location, Modifier.value, 16);
}

// Suffixes that differ by a number take it from their table row; the others are told apart by kind
// in the switch. True lets check move on to the next suffix.
bool ResourceModifierCheck::checkModifier(const AsmInstructionModifier &Modifier) {
  // The enumerator is the row number, so the table has to keep the order of Suffix.
  const SuffixEntry &Entry = SuffixTable[unsigned(Modifier.kind)];
  const SourceLocation &Location = Modifier.location;
  if (Entry.kind == SuffixKind::Component)
    return checkComponent(Location, Entry.value);
  if (Entry.kind == SuffixKind::Mode)
    return checkMode(Location, Entry.value);
  if (Entry.kind == SuffixKind::Base)
    return checkBase(Location, Entry.value);

  switch (Modifier.kind) {
  case Suffix::G:
    return A.report(DiagnosticKind::IgnoredModifier, Location, Mnemonic,
                    " accepts .g modifier for compatibility but ignores it");
  case Suffix::N:
    if (!checkChoice(Access.nFlag, Location, "N modifier", Attributes.allowsNModifier,
                     " does not support n modifier"))
      return false;
    // The assignment is also the return value: it marks the suffix as given and signals success at
    // once.
    return Access.nFlag = true;
  case Suffix::RCK:
    if (!checkChoice(Access.rck, Location, "Rck modifier", Attributes.allowsRckModifier,
                     " does not support rck modifiers"))
      return false;
    return Access.rck = true;
  case Suffix::DIM_1D:
    return checkDimension(Location, 0);
  case Suffix::DIM_2D:
    return checkDimension(Location, 1);
  case Suffix::DIM_3D:
    return checkDimension(Location, 2);
  // Both words share one flag, so .typed followed by .untyped is a repeat just as .typed twice is.
  // The packed pair below works the same way.
  case Suffix::TYPED:
  case Suffix::UNTYPED:
    if (!checkChoice(Given.typed, Location, "Typed/Untyped modifier",
                     Attributes.allowsTypedModifier, " does not support typed/untyped modifiers"))
      return false;
    Access.typed = Modifier.kind == Suffix::TYPED;
    return Given.typed = true;
  case Suffix::PACKED:
  case Suffix::UNPACKED:
    if (!checkChoice(Given.packed, Location, "Packed/Unpacked modifier",
                     Attributes.allowsPackedModifier,
                     " does not support packed/unpacked modifiers"))
      return false;
    Access.packed = Modifier.kind == Suffix::PACKED;
    return Given.packed = true;
  case Suffix::OFFSET:
    return checkOffset(Modifier);
  case Suffix::VECTOR_LENGTH:
    return checkVectorLength(Modifier);
  case Suffix::NUMBER:
    return checkLength(Modifier);
  default:
    // Whatever has no case above is taken for a datatype. This call fills Datatype, which check
    // reads once all suffixes are done.
    return checkLdstDatatypeModifier(A, Datatype, Modifier, Descriptor);
  }
}

/// What is missing has a value that the caller may accept.
bool ResourceModifierCheck::checkDefaults(const SourceLocation &Range) {
  // Only buffers and images are asked for it: blocks are typed, atomics and queries untyped, unless
  // they say otherwise.
  const bool ExpectsFormat = Attributes.allowsPackedModifier && !Attributes.typedByDefault;
  // True when nothing is missing; otherwise report decides whether the default is acceptable.
  auto Require = [&](bool IsGiven, DiagnosticKind Kind, const char *Text) {
    return IsGiven || A.report(Kind, Range, Mnemonic, Text);
  };
  // The first refusal ends the chain, so later gaps are then not reported. A component or length
  // counts as missing just where the instruction allows one.
  if (!Require(Given.component || !Attributes.allowsComponentModifier,
               DiagnosticKind::MissingComponentModifier,
               " requires a component modifier (will default to .x for backwards compatibility)") ||
      !Require(Given.length || !Attributes.allowsLengthModifier,
               DiagnosticKind::MissingLengthModifier,
               " requires length modifier (will default to .1)") ||
      !Require(Given.packed || !ExpectsFormat, DiagnosticKind::MissingUnpackedModifier,
               " expects either .packed or .unpacked modifier (will default to .unpacked)") ||
      !Require(Given.typed || !ExpectsFormat, DiagnosticKind::MissingUntypedModifier,
               " expects either .typed or .untyped modifier (will default to .typed)"))
    return false;
  // Worked out from the attributes: typed if a format is expected or the instruction is typed by
  // default, untyped otherwise. Component, length and packed are not written here and keep what
  // Access held.
  if (!Given.typed)
    Access.typed = ExpectsFormat || Attributes.typedByDefault;
  return true;
}

bool ResourceModifierCheck::check(const AsmInstruction &Instruction) {
  // All suffixes are read before the tests below, since an offset may come before or after the
  // base and a dimension may come last.
  for (const AsmInstructionModifier &Modifier : Instruction.modifiers)
    if (!checkModifier(Modifier))
      return false;
  // A large base and an offset share bits.
  if (Access.base > 7 && Access.offset)
    return A.error(DiagnosticKind::ConflictingModifier, OffsetLocation, Mnemonic,
                   " does not support offset modifiers with a base above 7");
  // Its extra coordinate makes one dimension impossible, which is what the word says by itself.
  if (Attributes.extraCoordinate && !Given.dimension)
    return A.error(DiagnosticKind::MissingDimensionModifier, getInstructionRange(Instruction),
                   Mnemonic, " requires a dimension modifier (.2d or .3d)");
  // An implied datatype wins over a written one, and F16 is used when there is neither.
  Fields.datatype = Attributes.impliedDatatype.value_or(Datatype.value_or(LDSTDatatype::F16));
  return checkDefaults(getInstructionRange(Instruction));
}

bool checkResourceModifiers(SemanticAnalyzer &A, LdstFields &Fields, ResourceAccess &Access,
                            const AsmInstruction &Instruction,
                            const InstructionDescriptor &Descriptor) {
  // A fresh object, so no flag survives into the next instruction.
  return ResourceModifierCheck(A, Fields, Access, Descriptor).check(Instruction);
}

bool checkResourceDescriptor(SemanticAnalyzer &A, ResourceAccess &Access, const AsmOperand &Operand,
                             const char *Mnemonic) {
  if (!Operand.modifiers.empty())
    return A.error(DiagnosticKind::IllegalSourceFlag, Operand.modifiers.front().location,
                   "Source 2 of ", Mnemonic, " does not support any flags");
  // 4 divides modes 0 and 4, which take a number; mode 5 leaves 1 and goes on to the register
  // path. Access.mode is read here, so checkResourceModifiers has to run first.
  if (Access.mode % 4 == 0) {
    const int64_t *Value = getDecimalImmediate(Operand);
    if (!Value || *Value < 0 || *Value > UINT8_MAX)
      return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 2 of ", Mnemonic,
                     " must be an 8-bit signed integer immediate when using modes 0 and 4 "
                     "(immediate modes)");
    // The cast selects what descriptor holds: a number here, a register below.
    Access.descriptor = uint8_t(*Value);
    return true;
  }
  auto Refuse = [&] {
    return A.error(DiagnosticKind::IllegalSource, Operand.location, "Source 2 of ", Mnemonic,
                   " must be a full GPR or uGPR");
  };
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register)
    return Refuse();
  // The register is resolved in place inside descriptor, so Result stays valid only while nothing
  // else is stored there.
  RegisterRef &Result = Access.descriptor.emplace<RegisterRef>();
  if (!resolveRegisterOperand(A, Result, *Register, Operand.location))
    return false;
  // The file comes from the resolved register, so this test has to follow resolving, while the
  // precision comes from the kind as written.
  if ((Result.file != RegisterFile::GPR && Result.file != RegisterFile::UniformGPR) ||
      getKindInfo(Register->kind).precision != Precision::Full)
    return Refuse();
  return trackRegisterFootprint(A, Result, Precision::Full, Operand.location);
}

} // namespace zgpu::assembly
