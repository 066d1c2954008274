//===- TextureModifiers.cpp - Suffixes of texture instructions ------------===//

#include "Assembly/Assembler/Checks/TextureCheck.h"
#include "ShaderObject/InstructionWord.h"

using namespace llvm;

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// One by one
//===----------------------------------------------------------------------===//

/// A suffix that is only there or not. Text ends the refusal; an ignored one also has it in the
/// message that says so.
bool TextureCheck::checkFlag(const AsmInstructionModifier &Modifier, bool &Field, Part Which,
                             const char *Name, bool IsAllowed, const char *Text, bool IsIgnored) {
  // For an ignored suffix the note is made although Field becomes false. So has(Which) means that
  // the suffix was written and Field that it takes effect, and a check that excludes two suffixes
  // must choose between them with care.
  if (!allow(IsAllowed || IsIgnored, Modifier, Text) || !note(Which, Modifier, Name))
    return false;
  Field = IsAllowed;
  return true;
}

bool TextureCheck::checkModifier(const AsmInstructionModifier &Modifier) {
  // The table is indexed by the number of the suffix, so its rows must keep the order of Suffix.
  // Source 2 modes, bases and datatypes carry their number in the row and are dealt with here; the
  // switch below handles each of the others by name.
  const SuffixEntry &Entry = SuffixTable[unsigned(Modifier.kind)];
  if (Entry.kind == SuffixKind::Mode)
    return checkSrc2Mode(Modifier, Entry.value);
  if (Entry.kind == SuffixKind::Base)
    return checkSrc2Base(Modifier, Entry.value);
  if (Entry.kind == SuffixKind::Datatype)
    return checkDatatypeModifier(Modifier, Datatype(Entry.value));

  auto Ignored = [&](const char *Text) {
    return A.report(DiagnosticKind::IgnoredModifier, Modifier.location, Mnemonic, " accepts ", Text,
                    " for compatibility but ignores it");
  };
  switch (Modifier.kind) {
  case Suffix::A:
    return checkFlag(Modifier, Fields.array, Array, "Array modifier", Attributes.allowsArray,
                     "array modifier");
  case Suffix::L:
    // Suffixes are checked in the order they are written, and each sees only those before it. So
    // this exclusion has its counterpart in checkShadow and checkThreeD: .s.l is caught here and
    // .l.s there.
    return allow(Attributes.allowsLinearGather, Modifier, "linear modifier") &&
           exclude(has(Shadow) || has(ThreeD), Modifier,
                   "Linear modifier cannot be used together with shadow map or 3D modifiers") &&
           checkGatherMode(Modifier, 0);
  case Suffix::O:
    // After checkOffset has succeeded, a false field can only mean that the instruction ignores
    // the suffix, so that is when the message is due. The cases for .s, .v and .3d work the same
    // way.
    return checkOffset(Modifier) &&
           (Fields.offsetEnabled || Ignored("offset enabled modifier (.o)"));
  case Suffix::S:
    return checkShadow(Modifier) && (Fields.shadow || Ignored("shadow map modifier (.s)"));
  case Suffix::V:
    return checkFlag(Modifier, Fields.untyped, Untyped, "Untyped modifier (v)",
                     Attributes.allowsUntyped, "untyped modifier", Attributes.ignoresUntyped) &&
           (Fields.untyped || Ignored("untyped mode modifier (.v)"));
  case Suffix::W2:
  case Suffix::W4:
  case Suffix::W8:
  case Suffix::W16:
  case Suffix::W32:
    return checkWidth(Modifier);
  case Suffix::RCK:
    // The exclusion between rck and fb is tested before the note. Writing rck twice passes that
    // test, since the type is already the same, and reaches note, which has the location of the
    // first one.
    return allow(Attributes.allowsResidenceCheck, Modifier, "residence check modifier (rck)") &&
           checkSpecialResult(Modifier, TEXDstType::ResidenceCheck) &&
           note(ResidenceCheck, Modifier, "Residence check (rck)");
  case Suffix::FB:
    return allowSince(Attributes.feedbackSince, Modifier, "sampler feedback (fb)") &&
           checkSpecialResult(Modifier, TEXDstType::SamplerFeedback) &&
           note(Feedback, Modifier, "Sampler feedback (fb)");
  case Suffix::S2EN:
    return checkFlag(Modifier, Fields.s2en, S2en, "s2en modifier", Attributes.allowsSrc2,
                     "src2 enabled (s2en) modifier");
  case Suffix::S34:
    // Where s34 is meant for cube shadow arrays only, it is let through here. The suffixes it
    // depends on may still follow, so checkCombinations tests for them at the end.
    return checkFlag(Modifier, Fields.s34, S34, "s34 modifier",
                     Attributes.allowsS34 || Attributes.allowsS34CubeShadowArrayOnly,
                     "s34 modifier");
  case Suffix::DIM_1D:
    return checkFlag(Modifier, Fields.oneD, OneD, "1D modifier", Attributes.allows1D,
                     "1D modifier");
  case Suffix::DIM_3D:
    return checkThreeD(Modifier) && (Fields.threeD || Ignored("3D modifier (.3d)"));
  case Suffix::SO:
    return checkSourceOptimization(Modifier);
  case Suffix::CLP:
    return checkClp(Modifier);
  case Suffix::LODZ:
    // The architecture is settled by allowSince, so checkFlag gets true and an empty text and only
    // has to note the suffix and set the field.
    return allowSince(Attributes.lodzSince, Modifier, "lodz modifier") &&
           checkFlag(Modifier, Fields.lodz, Lodz, "lodz modifier", true, "");
  case Suffix::ILOD:
    return checkImmediateLevel(Modifier, /*IsArray=*/false);
  case Suffix::ILODA:
    return checkImmediateLevel(Modifier, /*IsArray=*/true);
  case Suffix::BRCST:
  case Suffix::HORIZ:
  case Suffix::VERT:
  case Suffix::DIAG:
    return checkQuadShuffle(Modifier);
  case Suffix::DIAMOND:
  case Suffix::HORIZONTAL2:
  case Suffix::VERTICAL2:
    return checkGatherShape(Modifier);
  case Suffix::HOF:
  case Suffix::PCMN:
  case Suffix::SAD:
  case Suffix::SSD:
  case Suffix::CONV:
  case Suffix::MM:
  case Suffix::MACROSAD:
  case Suffix::MACROSSD:
  case Suffix::PACK4SAD:
  case Suffix::PACK4SSD:
    return checkImgSubOpcode(Modifier);
  case Suffix::OFFSET:
    return checkBufferOffset(Modifier);
  case Suffix::NUMBER:
    return checkNumber(Modifier);
  default:
    // Reached by every suffix that no case above names. The condition is a constant false, so no
    // attribute can allow it.
    return allow(false, Modifier, "given modifier");
  }
}

// The allowance is tested first, so on an instruction without shadow maps the message is about
// that and not about a conflict. checkFlag repeats the test with the same attributes and can't
// fail on it, hence its empty text.
bool TextureCheck::checkShadow(const AsmInstructionModifier &Modifier) {
  return allow(Attributes.allowsShadow || Attributes.ignoresShadow, Modifier,
               "shadow map modifier") &&
         exclude(has(GatherMode), Modifier,
                 "Shadow map modifier cannot be used together with linear, diagonal, "
                 "horizontal2, or vertical2 modifiers") &&
         checkFlag(Modifier, Fields.shadow, Shadow, "Shadow map modifier", Attributes.allowsShadow,
                   "", Attributes.ignoresShadow);
}

bool TextureCheck::checkThreeD(const AsmInstructionModifier &Modifier) {
  return allow(Attributes.allows3D || Attributes.ignores3D, Modifier, "3D modifier") &&
         exclude(has(GatherMode), Modifier,
                 "3D modifier cannot be used together with linear, diagonal, horizontal2, or "
                 "vertical2 modifiers") &&
         checkFlag(Modifier, Fields.threeD, ThreeD, "3D modifier", Attributes.allows3D, "",
                   Attributes.ignores3D);
}

// Gather shapes and .l share the part GatherMode, so only one of them can be written. The explicit
// test gives a message of its own for the second one before checkGatherMode would note it.
bool TextureCheck::checkGatherShape(const AsmInstructionModifier &Modifier) {
  return allowSince(Attributes.gatherModeArchitectures, Modifier,
                    "diamond, vertical2, or horizontal2 modes") &&
         exclude(has(Shadow) || has(ThreeD), Modifier,
                 "Gather4 mode modifier cannot be used together with shadow map or 3D "
                 "modifiers") &&
         exclude(has(GatherMode), Modifier,
                 "Gather4 mode modifier should only be specified once") &&
         checkGatherMode(Modifier, 1 + unsigned(Modifier.kind) - unsigned(Suffix::DIAMOND));
}

bool TextureCheck::checkQuadShuffle(const AsmInstructionModifier &Modifier) {
  if (!allow(Attributes.allowsQuadShuffleMode, Modifier, "quad shuffle mode") ||
      !note(ShuffleMode, Modifier, "Quad shuffle mode modifier"))
    return false;
  // Counts from BRCST, so that .brcst is 0. selectForm relies on this value to add the operand for
  // the lane, and the four shuffle suffixes have to stay consecutive.
  Fields.quadShuffleMode = unsigned(Modifier.kind) - unsigned(Suffix::BRCST);
  return true;
}

bool TextureCheck::checkImgSubOpcode(const AsmInstructionModifier &Modifier) {
  if (!allow(Attributes.imgVariant.has_value(), Modifier, "img sub-opcodes") ||
      !note(ImgSubOpcode, Modifier, "img sub-opcode"))
    return false;
  // Counts from HOF. The constants for conv (4) and mm (5), the limits in checkImageOperation and
  // the rows in selectForm all use this numbering, so inserting a suffix into this run shifts
  // every one of them.
  Fields.imgSubOpcode = unsigned(Modifier.kind) - unsigned(Suffix::HOF);
  return true;
}

bool TextureCheck::checkOffset(const AsmInstructionModifier &Modifier) {
  return allow(Attributes.allowsOffset || Attributes.ignoresOffset, Modifier,
               "offset enabled modifier") &&
         exclude(has(BufferOffset) || Fields.so || hasImmediateLevel(), Modifier,
                 "Offset enabled modifier cannot be used together with immediate buffer offset, "
                 "source optimization, ilod, or iloda modifiers") &&
         checkFlag(Modifier, Fields.offsetEnabled, Offset, "Offset enabled modifier",
                   Attributes.allowsOffset, "", Attributes.ignoresOffset);
}

bool TextureCheck::checkBufferOffset(const AsmInstructionModifier &Modifier) {
  if (!allow(Attributes.allowsImmediateBufferOffset, Modifier,
             "immediate buffer offset modifier") ||
      !exclude(Fields.offsetEnabled, Modifier,
               "Immediate buffer offset modifier cannot be used together with offset enabled "
               "modifier") ||
      (Modifier.value > 255 &&
       !A.report(DiagnosticKind::OutOfRangeImmediate, Modifier.location,
                 "Immediate buffer offset modifier value must fit in 8-bit unsigned range")) ||
      !note(BufferOffset, Modifier, "Immediate buffer offset modifier"))
    return false;
  // Only the low 8 bits are kept if the report above lets the value pass: 300 (0x12C) becomes 44
  // (0x2C).
  Fields.immediateBufferOffset = Modifier.value & 0xFF;
  return true;
}

bool TextureCheck::checkSourceOptimization(const AsmInstructionModifier &Modifier) {
  // Offset enabled, ilod and iloda each exclude .so in their own checks as well, so these pairs
  // are caught in either order.
  return allowSince(Attributes.sourceOptimizationSince, Modifier, "source optimization modifier") &&
         exclude(has(BufferOffset) || Fields.offsetEnabled || hasImmediateLevel(), Modifier,
                 "Source optimization modifier cannot be used together with offset enabled, "
                 "immediate buffer offset, ilod, or iloda modifiers") &&
         checkFlag(Modifier, Fields.so, So, "Source optimization modifier", true, "");
}

/// ilod, and iloda for arrays
bool TextureCheck::checkImmediateLevel(const AsmInstructionModifier &Modifier, bool IsArray) {
  if (!allowSince(Attributes.ilodSince, Modifier, IsArray ? "iloda modifier" : "ilod modifier"))
    return false;
  // Only the other one of the pair is tested here. A repetition of the same suffix goes on to
  // checkFlag, which has its earlier location. That iloda also needs .a is left to
  // checkCombinations, because .a may still follow.
  if (has(BufferOffset) || Fields.offsetEnabled || Fields.so ||
      (IsArray ? Fields.ilod : Fields.iloda))
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location,
                   "ilod modifier cannot be used with offset enabled, immediate buffer offset, "
                   "source optimization, ",
                   IsArray ? "ilod" : "iloda", " modifers");
  return IsArray ? checkFlag(Modifier, Fields.iloda, Iloda, "iloda modifier", true, "")
                 : checkFlag(Modifier, Fields.ilod, Ilod, "ilod modifier", true, "");
}

bool TextureCheck::checkClp(const AsmInstructionModifier &Modifier) {
  // The field is set in both cases. With compatibility alone the suffix counts as given, and
  // checkCombinations later excludes it from what its bit can't stand next to.
  bool IsCompatible = Attributes.acceptsClpForCompatibility;
  if (!checkFlag(Modifier, Fields.clp, Clp, "clp modifier", Attributes.allowsClp || IsCompatible,
                 "CLP modifier"))
    return false;
  // Reached only after the suffix was accepted, so without allowsClp it must have been
  // compatibility that let it in. The notes in brackets tell which other mode the instruction has
  // that .clp may clash with.
  return Attributes.allowsClp ||
         A.report(DiagnosticKind::IllegalClpMode, Modifier.location, Mnemonic,
                  " accepts CLP mode modifier (.clp) for compatibility",
                  Attributes.allows1D ? " (may conflict with 1D mode)" : "",
                  Attributes.allowsLinearGather ? " (may conflict with linear mode .l)" : "");
}

/// fb and rck: the instruction returns something else than texels.
bool TextureCheck::checkSpecialResult(const AsmInstructionModifier &Modifier, TEXDstType Type) {
  // The type is looked up instead of the two parts of Given, which works because both results
  // share Fields.dstType and each would overwrite the other.
  TEXDstType Other = Type == TEXDstType::SamplerFeedback ? TEXDstType::ResidenceCheck
                                                         : TEXDstType::SamplerFeedback;
  if (Fields.dstType == Other)
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location,
                   "Residence check (rck) cannot be used in combination with sampler feedback "
                   "(fb)");
  // Later checks recognise fb and rck by this value: setDestinationType refuses or ignores a type
  // that follows, and checkDestination does without one.
  Fields.dstType = Type;
  return true;
}

bool TextureCheck::checkGatherMode(const AsmInstructionModifier &Modifier, uint32_t Mode) {
  // The mode is stored only after the note succeeds, so a second gather suffix can't replace the
  // first.
  if (!note(GatherMode, Modifier, "Gather4 mode modifier"))
    return false;
  Fields.gatherMode = Mode;
  return true;
}

bool TextureCheck::checkWidth(const AsmInstructionModifier &Modifier) {
  // The comparison takes w16 and everything after it in Suffix, so the widths must be listed in
  // ascending order.
  if (Modifier.kind >= Suffix::W16 &&
      !A.errorUnlessSupported(SinceOriole, DiagnosticKind::IllegalFlag, Modifier.location, Mnemonic,
                              " does not support w16 or w32"))
    return false;
  if (!allow(Attributes.allowsWidth, Modifier, "width modifier") || !note(Width, Modifier, "Width"))
    return false;
  // Counts from W2, so w2 is stored as 0 and w4 as 1, which needs the widths to be consecutive as
  // well.
  Fields.width = unsigned(Modifier.kind) - unsigned(Suffix::W2);
  return true;
}

bool TextureCheck::checkSrc2Mode(const AsmInstructionModifier &Modifier, uint32_t Mode) {
  // Unlike most conditions between suffixes, this one depends on order: s2en has to be written
  // before the mode, because the field is still false otherwise.
  if (!Fields.s2en)
    return A.error(DiagnosticKind::IllegalModifier, Modifier.location,
                   "Src2 mode requires src2 to be enabled (s2en)");
  if (!note(Src2Mode, Modifier, "Src2 mode"))
    return false;
  Fields.src2Mode = Mode;
  return true;
}

bool TextureCheck::checkSrc2Base(const AsmInstructionModifier &Modifier, uint32_t Base) {
  auto Refuse = [&](DiagnosticKind Kind, const char *Text) {
    return A.error(Kind, Modifier.location, Text);
  };
  // Bases above 15 are refused whatever the architecture and mode, so this comes before the tests
  // that depend on those.
  if (Base > 15)
    return A.error(DiagnosticKind::IllegalSrc2BaseId, Modifier.location, Mnemonic,
                   " does not support base16-base31 modifiers. To have base16-base31, set "
                   "a1[13]=1 and use base0-base15");
  if (Base > 7 && !A.errorUnlessSupported(Attributes.highBindlessBaseArchitectures,
                                          DiagnosticKind::IllegalSrc2BaseId, Modifier.location,
                                          Mnemonic, " does not support above 7 bindless bases"))
    return false;
  // The order of writing is s2en, mode, base. The base is judged by the mode, so the mode has to
  // be known by now, and these two tests make the dereference below valid.
  if (!Fields.s2en)
    return Refuse(DiagnosticKind::IllegalModifier,
                  "Src2 base ID requires src2 to be enabled (s2en)");
  if (!Fields.src2Mode)
    return Refuse(DiagnosticKind::IllegalModifier,
                  "Src2 base ID must be specified after src2 mode");
  uint32_t Mode = *Fields.src2Mode;
  // Base 9 is refused with mode 2 and accepted with mode 3, provided the architecture supports the
  // higher bases. Bases 0 to 7 pass this test with every mode.
  if (Base > 7 && Mode != 1 && Mode != 3 && Mode != 7)
    return Refuse(DiagnosticKind::IllegalSrc2BaseId,
                  "Only src2 modes 1, 3, and 7 can have a bindless base ID >= 8");
  if (!note(Src2Base, Modifier, "Src2 base Id"))
    return false;
  // Modes 0 and 4 aren't bindless, so even base 0 is refused with them if it is written out.
  if (Mode == 0 || Mode == 4)
    return Refuse(DiagnosticKind::IllegalSrc2BaseId, "Src2 modes 0 and 4 cannot have a base ID");
  Fields.src2Base = Base;
  return true;
}

/// Which of two derivatives belong together, where the hardware wants to know, or else the index of
/// what sampler feedback writes.
bool TextureCheck::checkNumber(const AsmInstructionModifier &Modifier) {
  if (Attributes.pairIdUntil) {
    // A range without a lower end, so it covers everything up to and including the last
    // architecture with pair IDs. On those any number is accepted, but on later ones only 1.
    const ArchitectureRange Range = {std::nullopt, *Attributes.pairIdUntil};
    if (Modifier.value != 1 && !A.isSupported(Range)) // later ones name only the second of a pair
      return A.error(DiagnosticKind::IllegalPairId, Modifier.location, Mnemonic,
                     " only supports pair ID until ", getArchitectureName(*Attributes.pairIdUntil));
    // Only 1 counts as the second of the pair. Every other number is stored as false.
    Fields.pairId = Modifier.value == 1;
    return note(PairId, Modifier, "Pair ID");
  }
  // The value is stored without a range test, because fb may still follow and an index without it
  // is merely ignored. checkCombinations tests it once all suffixes are known.
  Fields.feedbackIndex = Modifier.value;
  return note(Index, Modifier, "Index");
}

// The callers pass only values from rows of kind Datatype in the tables of suffixes and flags. A
// new datatype there needs a case here too, or this ends in llvm_unreachable.
TEXDstType getDestinationType(Datatype Type) {
  switch (Type) {
  case Datatype::F16:
    return TEXDstType::F16;
  case Datatype::F32:
    return TEXDstType::F32;
  case Datatype::U16:
    return TEXDstType::U16;
  case Datatype::U32:
    return TEXDstType::U32;
  case Datatype::S16:
    return TEXDstType::S16;
  case Datatype::S32:
    return TEXDstType::S32;
  case Datatype::U8:
    return TEXDstType::U8;
  default:
    llvm_unreachable("No suffix or flag has this datatype");
  }
}

/// Old texts have the datatype behind the mnemonic.
bool TextureCheck::checkDatatypeModifier(const AsmInstructionModifier &Modifier, Datatype Type) {
  // Up to two reports are made, one for the place of the type and one if the instruction isn't
  // among the few that take it there. Either can end the check, depending on what the report
  // returns.
  if (!A.report(DiagnosticKind::DstTypeAsModifier, Modifier.location, Mnemonic,
                " should not have destination datatype as an instruction modifier (use operand "
                "modifier instead)"))
    return false;
  if (!Attributes.allowsDatatypeModifier &&
      !A.report(DiagnosticKind::UnsupportedDstTypeModifier, Modifier.location, Mnemonic,
                " does not support specifying the destination datatype as an instruction modifier "
                "(only supported for a few instructions for backwards compatibility; use operand "
                "modifier instead)"))
    return false;
  // Given[DstType] is normally set from here on, so a datatype flag on the destination afterwards
  // counts as a second one.
  return setDestinationType(getDestinationType(Type), Modifier.location);
}

//===----------------------------------------------------------------------===//
// Together
//===----------------------------------------------------------------------===//

bool TextureCheck::checkModifiers() {
  // Stops at the first suffix that fails. The later steps judge the suffixes as a whole and read
  // locations from Given, so they run only if every suffix was accepted, and checkSrc2Requirements
  // before checkCombinations because the latter calls selectForm.
  return all_of(Instruction.modifiers,
                [&](const AsmInstructionModifier &Modifier) { return checkModifier(Modifier); }) &&
         checkRequirements() && checkImageOperation() && checkSrc2Requirements() &&
         checkCombinations();
}

/// Suffixes that must be there.
bool TextureCheck::checkRequirements() {
  // What is missing has no location of its own, so these errors point at the whole instruction.
  const SourceLocation Range = getInstructionRange(Instruction);
  const char *ArchitectureName = getArchitectureName(A.architecture);
  if (Attributes.pairIdUntil && !Fields.pairId) {
    const ArchitectureRange Until = {std::nullopt, *Attributes.pairIdUntil};
    // Later architectures don't need the number, so its absence is an error only up to the last
    // one that does.
    if (A.isSupported(Until))
      return A.error(DiagnosticKind::MissingPairId, Range, Mnemonic, " requires pair ID until",
                     getArchitectureName(*Attributes.pairIdUntil));
  }
  if (Attributes.allowsQuadShuffleMode && !Fields.quadShuffleMode)
    return A.error(DiagnosticKind::IllformedInstruction, Range, Mnemonic,
                   " requires a mode: .brcst, .horiz, .vert or .diag");
  // This asks for the field and not for has(Untyped), so a .v that the instruction merely ignores
  // doesn't satisfy it.
  if (!Fields.untyped && A.isSupported(Attributes.untypedRequiredArchitectures))
    return A.error(DiagnosticKind::MissingTexUntypedModifier, Range, Mnemonic,
                   " requires .v (untyped) modifier on ", ArchitectureName);
  // The word with a buffer offset but without .1d is that of .so.
  bool Needs1D = A.isSupported(Attributes.oneDRequiredArchitectures) ||
                 (Fields.immediateBufferOffset && A.isSince(Oriole));
  if (Needs1D && !Fields.oneD)
    return A.error(DiagnosticKind::Missing1dModifier, Range, Mnemonic, " requires .1d modifier on ",
                   ArchitectureName);
  return true;
}

bool TextureCheck::checkImageOperation() {
  // Instructions that aren't image operations have no variant and nothing to check. Those that are
  // must name their operation, because selectForm derives the operands from it.
  if (!Attributes.imgVariant)
    return true;
  if (!Fields.imgSubOpcode)
    return A.error(DiagnosticKind::MissingImgSubOpcode, getInstructionRange(Instruction), Mnemonic,
                   " requires a sub-opcode: .hof, .pcmn, .sad, .ssd",
                   A.isSince(Loon) ? ", .mn, .conv" : "",
                   A.isSince(Oriole) ? ", .macroSAD, .macroSSD, .pack4SAD, .pack4SSD" : "");
  constexpr uint32_t FirstOfLoon = 4, FirstOfOriole = 6;
  uint32_t Operation = *Fields.imgSubOpcode;
  // The later limit is tested first, as its operations also lie above the earlier one. Conv (4)
  // and mm (5) need Loon, macroSAD (6) and those after it need Oriole, and 0 to 3 work everywhere.
  ArchitectureList Architectures = Operation >= FirstOfOriole ? SinceOriole
                                   : Operation >= FirstOfLoon ? SinceLoon
                                                              : Everywhere;
  // The location is there because checkImgSubOpcode notes the suffix before it stores the number.
  return A.errorUnlessSupported(Architectures, DiagnosticKind::UnsupportedImgSubOpcode,
                                *Given[ImgSubOpcode], Mnemonic,
                                " does not support given sub-opcode");
}

bool TextureCheck::checkSrc2Requirements() {
  constexpr uint32_t Conv = 4, Mm = 5;
  if (Attributes.requiresSrc2 && !Fields.s2en)
    return A.error(DiagnosticKind::RequiredSrc2, getInstructionRange(Instruction), Mnemonic,
                   " requires src2 to be enabled");
  // These are the two operations whose form in selectForm contains source 2 from the start, so
  // without s2en the operand list and the suffixes would contradict each other.
  bool NeedsSrc2 = Fields.imgSubOpcode == Conv || Fields.imgSubOpcode == Mm;
  if (NeedsSrc2 && !Fields.s2en)
    return A.error(DiagnosticKind::RequiredSrc2, *Given[ImgSubOpcode], Mnemonic,
                   " requires src2 to be enabled because of img sub-opcode");
  // Nothing is left to check, since checkSrc2Mode and checkSrc2Base accept nothing without s2en.
  if (!Fields.s2en)
    return true;
  // From here on the mode is known to be present, so the tests below and the later checks can rely
  // on it.
  if (!Fields.src2Mode)
    return A.error(DiagnosticKind::MissingSrc2Mode, *Given[S2en],
                   "Src2 mode is required because src2 is enabled");
  if (Attributes.mmSubOpcodeSrc2ModeZeroOnly && Fields.imgSubOpcode == Mm && *Fields.src2Mode != 0)
    return A.error(DiagnosticKind::UnsupportedSrc2Mode, *Given[Src2Mode], Mnemonic,
                   " only supports src2 mode 0 for .mm sub-opcode");
  // Its operation lies where other instructions have the base.
  return Attributes.imgVariant != 0u || !isBindless() ||
         A.error(DiagnosticKind::UnsupportedSrc2Mode, *Given[Src2Mode], Mnemonic,
                 " only supports src2 modes 0 and 4");
}

bool TextureCheck::checkCombinations() {
  const bool HasFeedback = Fields.dstType == TEXDstType::SamplerFeedback;
  // Ignored suffixes are reported first, and the check goes on if the report allows it. The index
  // can be judged only now, because fb may stand after it.
  if (has(Index) && !HasFeedback &&
      !A.report(DiagnosticKind::IgnoredModifier, *Given[Index], Mnemonic,
                " ignores an index without sampler feedback (fb)"))
    return false;
  // Derivatives are always f32, and tcinv returns nothing.
  if (HasFeedback && (Attributes.fixedDestinationType || selectForm() == TEXForm::None) &&
      !A.report(DiagnosticKind::IgnoredModifier, *Given[Feedback], Mnemonic,
                " ignores sampler feedback (fb)"))
    return false;
  // The location of the index is sure to exist if this holds, because only checkNumber stores an
  // index and it notes the suffix as well.
  if (HasFeedback && Fields.feedbackIndex > isa::tex::Fb.max() &&
      !A.report(DiagnosticKind::OutOfRangeImmediate, *Given[Index],
                "Index of sampler feedback must be in the range [0, ", isa::tex::Fb.max(), "]"))
    return false;
  // All three must be in effect, so the fields are tested and not has(). The message lists each
  // one that is missing: .s34.3d.a gets only "(missing .s)".
  if (Fields.s34 && Attributes.allowsS34CubeShadowArrayOnly &&
      !(Fields.threeD && Fields.shadow && Fields.array))
    return A.error(DiagnosticKind::IllegalModifier, *Given[S34], Mnemonic,
                   " only supports s34 for cube shadow arrays ",
                   Fields.threeD ? "" : "(missing .3d)", Fields.shadow ? "" : "(missing .s)",
                   Fields.array ? "" : "(missing .a)");
  // Tested here because .o or .so may stand after .lodz. An immediate as source 1 needs .o in
  // particular, which checkSrc1Immediate tests later.
  if (Fields.lodz && !Fields.offsetEnabled && !Fields.so)
    return A.error(DiagnosticKind::IllegalModifier, *Given[Lodz],
                   "lodz modifier can only be used together with offset enabled (.o) or source "
                   "optimization (.so) modifiers");
  if (Fields.iloda && !Fields.array)
    return A.error(DiagnosticKind::IllegalModifier, *Given[Iloda],
                   "iloda modifier can only be used when array/layer enabled modifier (.a) is also "
                   "used");
  // What follows concerns only the instruction words from Oriole on, so earlier architectures are
  // done here.
  if (!A.isSince(Oriole))
    return true;
  if (Fields.so && Fields.oneD)
    return A.error(DiagnosticKind::ConflictingModifier, *Given[So],
                   "Source optimization modifier cannot be used together with 1D modifier");
  // The bit of .clp is that of .1d or .l where only old texts have it, and excludes the same.
  const bool HasOldClp = Fields.clp && Attributes.acceptsClpForCompatibility;
  // For an instruction with 1D the old .clp is subject to the same exclusion as .1d above. The
  // next test does the same for .l, whose conflict with .s and .3d was checked suffix by suffix.
  if (HasOldClp && Attributes.allows1D && Fields.so)
    return A.error(DiagnosticKind::ConflictingModifier, *Given[Clp],
                   "CLP modifier cannot be used together with source optimization modifier");
  if (HasOldClp && Attributes.allowsLinearGather && (Fields.shadow || Fields.threeD))
    return A.error(DiagnosticKind::ConflictingModifier, *Given[Clp],
                   "CLP modifier cannot be used together with shadow map or 3D modifiers");
  // Without s2en no mode can have been written, so this matters only together with source 2.
  return !Fields.s34 || !isBindless() ||
         A.error(DiagnosticKind::ConflictingModifier, *Given[S34],
                 "s34 modifier cannot be used together with src2 modes other than 0 and 4");
}

// Works from the attributes and the suffixes alone, so it gives the same answer in
// checkCombinations and in check() once all suffixes are read. It first finds the form without
// source 2 and then puts source 2 in the place of the descriptors.
TEXForm TextureCheck::selectForm() const {
  TEXForm Form = Attributes.form;
  if (Fields.imgSubOpcode) {
    bool IsBindless = Attributes.imgVariant == 1u;
    // The row is the number of the sub-opcode and the column is whether the variant is 1. For
    // pcmn, variant 0 gives "dst, src0, s#, t#" and variant 1 adds source 1.
    static constexpr TEXForm Forms[][2] = {
        {TEXForm::DstSrc0WtST, TEXForm::DstSrc0WtST},         // hof
        {TEXForm::DstSrc0ST, TEXForm::DstSrc0Src1ST},         // pcmn
        {TEXForm::DstSrc0WtST, TEXForm::DstSrc0Src1WtST},     // sad
        {TEXForm::DstSrc0WtST, TEXForm::DstSrc0Src1WtST},     // ssd
        {TEXForm::DstSrc0Src1Src2, TEXForm::DstSrc0Src1Src2}, // conv
        {TEXForm::DstSrc1Src2, TEXForm::DstSrc1Src2},         // mm
    };
    constexpr uint32_t Sad = 2; // the others take the same
    uint32_t Operation = *Fields.imgSubOpcode;
    // Operations from 6 on lie past the six rows and use that of sad: macroSAD in variant 1 takes
    // "dst, src0, src1, wt#, s#, t#". Without this test the index would leave the table.
    Form = Forms[Operation < std::size(Forms) ? Operation : Sad][IsBindless];
  } else if (Fields.quadShuffleMode == 0u) {
    // Only .brcst, mode 0, takes this operand. The other three shuffles keep the form from the
    // attributes.
    Form = TEXForm::DstSrc0Src1; // the lane
  } else if (Fields.offsetEnabled || Fields.clp || Fields.so) {
    // These suffixes add source 1 to the operands. If the instruction leaves it out,
    // checkWithoutSrc1 can still accept the old way of writing it.
    Form = TEXForm::DstSrc0Src1ST;
  }

  if (!Fields.s2en)
    return Form;
  // Source 2 stands for all descriptors at once, so forms that differ only in them fall together:
  // with and without a weight, "dst, src0, wt#, s#, t#" and "dst, src0, s#, t#" both become "dst,
  // src0, src2".
  switch (Form) {
  case TEXForm::DstT:
    return TEXForm::DstSrc2;
  case TEXForm::DstSrc0T:
  case TEXForm::DstSrc0ST:
  case TEXForm::DstSrc0WtST:
    return TEXForm::DstSrc0Src2;
  case TEXForm::DstSrc0Src1T:
  case TEXForm::DstSrc0Src1ST:
  case TEXForm::DstSrc0Src1WtST:
    return TEXForm::DstSrc0Src1Src2;
  // These forms have no descriptors to replace or already contain source 2, as those of conv and
  // mm do, so they stay as they are.
  default:
    return Form;
  }
}

} // namespace zgpu::assembly
