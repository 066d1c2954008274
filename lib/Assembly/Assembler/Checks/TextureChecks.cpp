//===- TextureChecks.cpp - Operands of texture instructions ---------------===//

#include "Assembly/Assembler/Checks/Checks.h"
#include "Assembly/Assembler/Checks/TextureCheck.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;

namespace zgpu::assembly {

// Sources 0 and 2 must pass this test once their operand is a register. Source 1 may also be a
// constant register, so checkSrc1Register and checkSrc1Bits use it to let these two files through
// early and then look more closely at what is left.
static bool isGprOrUniform(RegisterFile File) {
  return File == RegisterFile::GPR || File == RegisterFile::UniformGPR;
}

// Every type not named here counts as full precision, including SamplerFeedback and
// ResidenceCheck. Both checkDestinationFile and trackRegisters ask this, so a new 16-bit type has
// to be added here, or its register would be checked and counted as a full one.
static bool isHalf(TEXDstType Type) {
  return Type == TEXDstType::F16 || Type == TEXDstType::U16 || Type == TEXDstType::S16 ||
         Type == TEXDstType::U8;
}

//===----------------------------------------------------------------------===//
// Destination
//===----------------------------------------------------------------------===//

bool TextureCheck::setDestinationType(TEXDstType Type, const SourceLocation &Location) {
  // A type arrives either from a suffix behind the mnemonic, through checkDatatypeModifier, or
  // from a flag on the destination, through checkDestinationFlags. Both end here and share
  // Given[DstType], so one of each counts as writing the type twice.
  if (!checkSpecifiedOnce(A, has(DstType), DiagnosticKind::OverridingDestinationFlag, Location,
                          "Destination type", " destination flag"))
    return false;
  // Where the instruction fixes its type, another one is an error, while the same one is merely
  // redundant. If the fixed type is F32, a written U32 is refused, and a written F32 is reported
  // and goes on to be stored if the report allows it.
  if (Attributes.fixedDestinationType) {
    if (Type != *Attributes.fixedDestinationType)
      return A.error(DiagnosticKind::UnexpectedDstType, Location, Mnemonic,
                     " does not expect a destination type");
    if (!A.report(DiagnosticKind::RedundantDstType, Location, "Explicit dst datatype modifier for ",
                  Mnemonic, " is redundant and should be removed"))
      return false;
  }
  // Given[DstType] stays unset on this path, which is why checkDestination doesn't demand a
  // written type with sampler feedback.
  if (Fields.dstType == TEXDstType::SamplerFeedback)
    return A.report(DiagnosticKind::DstTypeIgnored, Location,
                    "Destination type cannot be specified when sampler feedback (fb) mode is "
                    "enabled (value will be ignored)");
  if (Fields.dstType == TEXDstType::ResidenceCheck)
    return A.error(DiagnosticKind::IllegalDstType, Location,
                   "Destination type cannot be specified when residence check (rck) is enabled");
  // Elsewhere its code stands for sampler feedback.
  if (Type == TEXDstType::U8 &&
      !A.errorUnlessSupported(Attributes.u8DestinationArchitectures, DiagnosticKind::IllegalDstType,
                              Location, Mnemonic, " does not support u8 destination type"))
    return false;
  // The two are set together because dstType alone can't tell a written type from one that was
  // fixed or came from a suffix such as fb. Later checks ask has(DstType) for that.
  Fields.dstType = Type;
  Given[DstType] = Location;
  return true;
}

// Datatype and mask may stand in any order, since each goes to its own field and its own entry of
// Given. A missing mask is no error yet: checkDestinationMask deals with it afterwards.
bool TextureCheck::checkDestinationFlags(const AsmOperand &Operand) {
  for (const AsmOperandModifier &Flag : Operand.modifiers) {
    // The table is indexed by the number of the flag, so its rows must keep the order of
    // OperandFlag. For a row of kind Datatype the value is the datatype itself.
    const OperandFlagValue &Entry = OperandFlagTable[unsigned(Flag.kind)];
    if (Entry.kind == OperandFlagKind::Datatype) {
      if (!setDestinationType(getDestinationType(Datatype(Entry.value)), Flag.location))
        return false;
      continue;
    }
    if (Flag.kind != OperandFlag::WRITE_MASK)
      return A.error(DiagnosticKind::IllegalDestinationFlag, Flag.location,
                     "Destination of TEX instructions can only have datatype and mask modifiers");
    if (!checkSpecifiedOnce(A, has(DstMask), DiagnosticKind::OverridingDestinationFlag,
                            Flag.location, "Destination type", " destination flag"))
      return false;
    // An ignored mask is dropped before it is stored, so has(DstMask) stays false. That is why
    // checkDestinationMask has to test for sampler feedback as well as for a written mask.
    if (Fields.dstType == TEXDstType::SamplerFeedback) {
      if (!A.report(DiagnosticKind::DstMaskIgnored, Flag.location,
                    "Destination mask cannot be specified when sampler feedback (fb) mode is "
                    "enabled (value will be ignored)"))
        return false;
      continue;
    }
    Fields.dstMask = Flag.mask;
    Given[DstMask] = Flag.location;
  }
  return true;
}

/// What holds when no mask is written: the components of the register, or a default.
bool TextureCheck::checkDestinationMask(const AsmOperand &Operand, AsmRegister &Register) {
  if (has(DstMask) || Fields.dstType == TEXDstType::SamplerFeedback)
    return true;
  if (Register.swizzle) {
    // Copied first, because the register loses its swizzle on the next line while the mask and the
    // message still need it. The register then goes on with component 0 alone, and the components
    // that were written live on only in Fields.dstMask.
    const AsmSwizzle Swizzle = *Register.swizzle;
    Register.swizzle.reset();
    Register.component = AsmComponent{0, Swizzle.location};
    return A.report(DiagnosticKind::SwizzleUsedAsMask, Swizzle.location,
                    "Swizzle should not be used as destination mask but is temporarily supported "
                    "for backwards compatibility") &&
           computeDestinationMask(A, Fields.dstMask, Swizzle);
  }
  if (!Attributes.defaultDestinationMask)
    return A.error(DiagnosticKind::MissingDstMask, Operand.location, Mnemonic,
                   " requires destination to have mask modifier");
  // Given[DstMask] stays unset, as nobody wrote this mask. It is stored before the report because
  // the message prints the stored value.
  Fields.dstMask = *Attributes.defaultDestinationMask;
  return A.report(DiagnosticKind::UseOfDefaultDstMask, Operand.location, Mnemonic,
                  " requires destination to have mask modifier (will default to ",
                  unsigned(Fields.dstMask), " for backwards compatibility)");
}

// Reads the file that resolveRegisterOperand put into Fields.dst, so it can't run before that. The
// dummy register returns before the precision test below and needs no particular width. A uniform
// register falls to the default and is refused here, though sources accept it.
bool TextureCheck::checkDestinationFile(const AsmOperand &Operand, const AsmRegister &Register) {
  switch (Fields.dst->file) {
  case RegisterFile::Dummy:
    return A.errorUnlessSupported(Attributes.dummyDestinationSince,
                                  DiagnosticKind::IllegalDestination, Operand.location, Mnemonic,
                                  " destination must be a GPR");
  case RegisterFile::GPR:
    break;
  default:
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, Mnemonic,
                   " destination must be a GPR",
                   A.isSupported(Attributes.dummyDestinationSince) ? " or the dummy register" : "");
  }
  // U8 expects a half register just like the 16-bit types. A mismatch is reported instead of
  // refused outright, so the result of the report decides whether the instruction passes.
  Precision Expected = isHalf(Fields.dstType) ? Precision::Half : Precision::Full;
  return getKindInfo(Register.kind).precision == Expected ||
         A.report(DiagnosticKind::UnexpectedOperandPrecision, Operand.location,
                  "Destination of a texture instruction with this data type must be a ",
                  getPrecisionName(Expected), " register");
}

bool TextureCheck::checkDestination(const AsmOperand &Operand) {
  const auto *Written = Operand.getAs<AsmRegister>();
  if (!Written)
    return A.error(DiagnosticKind::IllegalDestination, Operand.location, Mnemonic,
                   " destination must be a GPR");
  // The flags go first because the tests after them depend on the type: whether a mask matters,
  // and whether the register should be half or full.
  if (!checkDestinationFlags(Operand))
    return false;
  if (!Attributes.fixedDestinationType && !has(DstType) &&
      Fields.dstType != TEXDstType::SamplerFeedback && Fields.dstType != TEXDstType::ResidenceCheck)
    return A.error(DiagnosticKind::MissingDstType, Operand.location, Mnemonic,
                   " requires destination to have datatype modifier");
  // A copy, since checkDestinationMask may replace the swizzle by a component and the parsed
  // operand must stay as it is. The order of the chain matters: the mask is taken out first, then
  // the altered register is resolved, and only then is its file known.
  AsmRegister Register = *Written;
  return checkDestinationMask(Operand, Register) &&
         resolveRegisterOperand(A, Fields.dst.emplace(), Register, Operand.location) &&
         checkDestinationFile(Operand, Register);
}

//===----------------------------------------------------------------------===//
// Sources
//===----------------------------------------------------------------------===//

static bool checkNoFlags(SemanticAnalyzer &A, const AsmOperand &Operand, DiagnosticKind Kind,
                         StringRef Name, const char *Mnemonic) {
  // With several flags the message points at the first one. The test for empty comes first because
  // front() needs at least one element.
  return Operand.modifiers.empty() || A.error(Kind, Operand.modifiers.front().location, Name,
                                              " of ", Mnemonic, " does not support any flags");
}

bool TextureCheck::checkSrc0(const AsmOperand &Operand) {
  if (!checkNoFlags(A, Operand, DiagnosticKind::IllegalSourceFlag, "Source 0", Mnemonic))
    return false;
  const auto *Register = Operand.getAs<AsmRegister>();
  if (Register && !resolveRegisterOperand(A, Fields.src0.emplace(), *Register, Operand.location))
    return false;
  // Fields.src0 is filled only if the operand is a register, so the test for a missing register
  // has to stand first to keep the dereference valid.
  if (!Register || !isGprOrUniform(Fields.src0->file))
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic,
                   " requires src0 to be a GPR or uGPR");
  // This is the precision for source 1 too: checkSrc1 compares its own operand with it, and
  // trackRegisters counts both registers by it.
  Fields.precision = *getKindInfo(Register->kind).precision;
  return true;
}

bool TextureCheck::checkSrc1(const AsmOperand &Operand) {
  if (!checkNoFlags(A, Operand, DiagnosticKind::IllegalSourceFlag, "Source 1", Mnemonic))
    return false;
  Precision P = Precision::Full;
  if (const auto *Register = Operand.getAs<AsmRegister>()) {
    if (!checkSrc1Register(Operand, *Register))
      return false;
    P = *getKindInfo(Register->kind).precision;
  } else if (const auto *Immediate = Operand.getAs<AsmImmediate>()) {
    if (!checkSrc1Immediate(Operand, *Immediate))
      return false;
    P = Immediate->precision;
  } else {
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic,
                   " src1 must be an unsigned integer immediate, GPR, uGPR, or constant register");
  }
  // By now the variant tells what was written: checkSrc1Immediate leaves a uint32_t and
  // checkSrc1Register a RegisterRef. With ilod or iloda the level itself stands in source 1, so a
  // register is refused even if it passed its own check.
  if (hasImmediateLevel() && !std::holds_alternative<uint32_t>(Fields.src1))
    return A.error(DiagnosticKind::IllegalSource, Operand.location,
                   "Src1 must be an 8-bit unsigned integer immediate when ilod or iloda modifiers "
                   "are used");
  // Source 0 is absent in the form "dst, src1, src2", and then source 1 alone sets the precision.
  // Otherwise both must agree: a half source 0 with a full immediate is refused.
  if (Fields.src0 && Fields.precision != P)
    return A.error(DiagnosticKind::SourcePrecisionMismatch, Operand.location, "Source operands of ",
                   Mnemonic, " must have the same precision");
  Fields.precision = P;
  return checkSrc1Bits(Operand);
}

bool TextureCheck::checkSrc1Register(const AsmOperand &Operand, const AsmRegister &Register) {
  auto Refuse = [&](const char *Text) {
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic, Text);
  };
  auto &Result = Fields.src1.emplace<RegisterRef>();
  if (!resolveRegisterOperand(A, Result, Register, Operand.location))
    return false;
  // General and uniform registers leave here, so the tests below deal only with constant registers
  // and with files that are never accepted. The first refusal doesn't offer a constant register in
  // its text, because these architectures don't take one.
  if (isGprOrUniform(Result.file))
    return true;
  if (A.isSupported(Attributes.constantSrc1ExcludedArchitectures))
    return Refuse(" src1 must be an unsigned integer immediate, GPR, or uGPR");
  if (Result.file != RegisterFile::Constant)
    return Refuse(" src1 must be an unsigned integer immediate, GPR, uGPR, or constant register "
                  "(if src2 is not enabled)");
  if (isBindless())
    return Refuse(" src1 cannot be a constant register when bindless src2 mode is used (modes "
                  "other than 0 and 4)");
  // Here the word has no room to say that it's a constant.
  bool HasLevel = !Attributes.ilodSince.empty();
  // Two groups of instructions are meant. Those that have ilod on some architecture conflict with
  // .o, and those that allow an immediate buffer offset conflict with .so. HasLevel also picks the
  // message that fits.
  if (A.isSince(Oriole) &&
      ((HasLevel && Fields.offsetEnabled) || (Attributes.allowsImmediateBufferOffset && Fields.so)))
    return Refuse(HasLevel ? " src1 cannot be a constant register when offset is enabled (.o)"
                           : " src1 cannot be a constant register with source optimization (.so)");
  return true;
}

/// A bias, a level of detail, or offsets.
bool TextureCheck::checkSrc1Immediate(const AsmOperand &Operand, const AsmImmediate &Immediate) {
  auto Refuse = [&](const char *Text) {
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Text);
  };
  auto Need = [&](ArchitectureList Architectures, const char *Text) {
    return A.errorUnlessSupported(Architectures, DiagnosticKind::IllegalSource, Operand.location,
                                  Mnemonic, Text);
  };
  // What the number means depends on the instruction first and its suffixes second. An instruction
  // with an immediate bias takes it as a bias, otherwise lodz, ilod or iloda make it a level or
  // its companion, and what remains is a plain offset.
  const bool IsBias = !Attributes.immediateBiasSince.empty();
  const bool IsLevel = Fields.lodz || hasImmediateLevel();
  if (IsBias) {
    if (!Need(Attributes.immediateBiasSince, " does not support immediate src1"))
      return false;
    if (Fields.offsetEnabled)
      return Refuse("Immediate bias cannot be used together with offset enabled modifier");
    if (Fields.so)
      return Refuse("Immediate bias cannot be used together with source optimization modifier");
  } else if (Fields.lodz && !Fields.offsetEnabled) {
    return Refuse("Immediate offset can only be used with lodz if offset modifier is enabled");
  } else if (!IsLevel) {
    if (isBindless() &&
        !Need(Attributes.bindlessImmediateSrc1Since, " src1 cannot be an immediate when bindless "
                                                     "mode is enabled (modes other than 0 and 4)"))
      return false;
    // The two lists turn a yes or no into a set of architectures, so Need can give the refusal in
    // the same form as for the others.
    if (!Need(Attributes.allowsImmediateSrc1 ? Everywhere : Nowhere,
              " does not support immediate src1"))
      return false;
    if (A.isSince(Oriole) && !Fields.offsetEnabled)
      return Refuse("Immediate offset can only be used if offset modifier is enabled");
  }

  // A negative decimal wraps to a huge unsigned value here, so it fails the range test at the end
  // and can't pass for a small number.
  uint64_t Value;
  if (const auto *Decimal = std::get_if<int64_t>(&Immediate.value))
    Value = uint64_t(*Decimal);
  else if (const auto *Hex = std::get_if<uint64_t>(&Immediate.value))
    Value = *Hex;
  else
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic,
                   " src1 must be an unsigned integer immediate, GPR, uGPR, or constant register");
  // Only a plain offset without bindless mode gets 12 bits. In 8 bits, 300 (0x12C) is out of range
  // and keeps 0x2C, which is 44. 200 (0xC8) is in range but is stored as 0xFFFFFFC8, because the
  // top bit of the field is copied upwards.
  const unsigned Bits = IsBias || IsLevel || isBindless() ? 8 : 12;
  const uint32_t Kept = uint32_t(SignExtend64(Value, Bits));
  Fields.src1 = Kept;
  return isUIntN(Bits, Value) || A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location,
                                          Mnemonic, " immediate src1 operand must fit in unsigned ",
                                          Bits, "-bit range (will be truncated to ", Kept, ")");
}

/// Two upper bits of a constant's number are the mode of a shuffle, and one says that the level is
/// an immediate.
bool TextureCheck::checkConstantNumber(const AsmOperand &Operand, uint32_t Number) {
  // 0xC00 is bits 10 and 11, and 0x200 is bit 9. For a shuffle, number 1024 (0x400) is refused and
  // 512 passes; where ilod is supported, 512 is refused and 511 passes. With neither, the mask is
  // 0 and every number passes.
  constexpr uint32_t ShuffleBits = 0xC00, LevelBit = 0x200;
  const uint32_t Taken = Attributes.allowsQuadShuffleMode      ? ShuffleBits
                         : A.isSupported(Attributes.ilodSince) ? LevelBit
                                                               : 0;
  return !(Number & Taken) ||
         A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic,
                 " src1 cannot be this constant register: its number has bits that are the ",
                 Taken == LevelBit ? "ilod modifier" : "mode of the shuffle");
}

/// A constant register or a number of 12 bits reaches into the bits of other modifiers. Some of
/// these are there with a register only, even if the number is short.
bool TextureCheck::checkSrc1Bits(const AsmOperand &Operand) {
  constexpr uint32_t Conv = 4;
  const auto *Register = std::get_if<RegisterRef>(&Fields.src1);
  if (Register && isGprOrUniform(Register->file))
    return true;
  if (Register && !checkConstantNumber(Operand, Register->number))
    return false;
  // These are the same conditions under which checkSrc1Immediate chooses 8 bits, so the two have
  // to change together.
  const bool IsShort =
      !Attributes.immediateBiasSince.empty() || hasImmediateLevel() || Fields.lodz || isBindless();
  const bool IsWide = Register ? Register->file == RegisterFile::Constant : !IsShort;
  // This group conflicts with a constant register or an immediate of either width. Lodz and the
  // sub-opcodes from conv on conflict only with the wide ones: lodz with an immediate passes, as
  // that is short, while lodz with a constant register is refused.
  const bool NeedsRegister = Fields.s34 || Fields.clp || Fields.oneD || Fields.gatherMode;
  const bool AreBitsUsed =
      NeedsRegister || (IsWide && (Fields.lodz || Fields.imgSubOpcode.value_or(0) >= Conv));
  return !AreBitsUsed ||
         A.error(DiagnosticKind::ConflictingModifier, Operand.location,
                 Register ? "A constant register" : "An immediate",
                 " as src1 cannot be used together with s34, clp, 1D, lodz, gather4 mode, or img "
                 "sub-opcode modifiers from conv on");
}

bool TextureCheck::checkSrc2(const AsmOperand &Operand) {
  if (!checkNoFlags(A, Operand, DiagnosticKind::IllegalSourceFlag, "Source 2", Mnemonic))
    return false;
  auto Refuse = [&](const char *Text) {
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Mnemonic, Text);
  };

  // A missing mode counts as 0 and so takes the register path below.
  if (Fields.src2Mode.value_or(0) >= 6) {
    const auto *Immediate = Operand.getAs<AsmImmediate>();
    if (Immediate && Immediate->precision == Precision::Half)
      return A.error(DiagnosticKind::MeaninglessHalfMarker, Operand.location,
                     "Use of half-precision marker 'h' has no meaning in this context");
    std::optional<uint32_t> Value = getUInt32Literal(Operand);
    if (!Value)
      return Refuse(" src2 must be an 8-bit unsigned integer immediate (required for src2 modes 6 "
                    "and 7");
    // The low 8 bits are kept with their top bit copied upwards: 255 is in range and stored as
    // 0xFFFFFFFF, while 256 is reported and keeps 0.
    const uint32_t Kept = uint32_t(SignExtend32<8>(*Value));
    Fields.src2 = Kept;
    return *Value <= 255 ||
           A.report(DiagnosticKind::OutOfRangeImmediate, Operand.location,
                    "TEX immediate src2 operand must fit an 8-bit unsigned integer range (will be "
                    "truncated to ",
                    Kept, ")");
  }

  // The mode decides the width, and trackRegisters repeats this choice when it counts the
  // register, so both places must agree.
  const bool NeedsHalf = !isBindless();
  const char *Text = NeedsHalf
                         ? " src2 must be a half GPR (required for src2 modes 0 and 4)"
                         : " src2 must be a full GPR (required for src2 modes 1, 2, 3, and 5)";
  const auto *Register = Operand.getAs<AsmRegister>();
  if (!Register ||
      getKindInfo(Register->kind).precision != (NeedsHalf ? Precision::Half : Precision::Full))
    return Refuse(Text);
  auto &Result = Fields.src2.emplace<RegisterRef>();
  return resolveRegisterOperand(A, Result, *Register, Operand.location) &&
         (isGprOrUniform(Result.file) || Refuse(Text));
}

//===----------------------------------------------------------------------===//
// Descriptors
//===----------------------------------------------------------------------===//

namespace {

/// What each kind of descriptor is called in messages.
struct DescriptorTexts {
  AsmDescriptorKind kind;
  // The first index that is too large. With 16, s15 passes and s16 is refused.
  uint64_t limit;
  const char *name;
  // Used if the operand is no descriptor at all; the next text is for a descriptor of another
  // kind.
  const char *noDescriptor;
  const char *otherDescriptor;
  const char *outOfRange;
};

constexpr DescriptorTexts SamplerTexts = {
    AsmDescriptorKind::Sampler,
    16,
    "Sample ID (s#)",
    "Expecting sampler ID descriptor s#",
    "Expecting sampler ID descriptor s#",
    "TEX sampler ID must be in the range of a 4-bit unsigned integer"};
constexpr DescriptorTexts TextureTexts = {
    AsmDescriptorKind::Texture,
    128,
    "Texture ID (t#)",
    "TEX texture ID must be a descriptor of the form t#0",
    "Expecting texture ID descriptor t#",
    "TEX texture ID must be in the range of a 7-bit unsigned integer"};
constexpr DescriptorTexts WeightTexts = {
    AsmDescriptorKind::Weight,
    256,
    "Weight ID (wt#)",
    "TEX weight ID must be a descriptor of the form wt#0",
    "Expecting weight ID descriptor wt#",
    "TEX weight ID must be in the range of a 8-bit unsigned integer"};

} // namespace

static bool checkDescriptor(SemanticAnalyzer &A, std::optional<uint32_t> &Result,
                            const AsmOperand &Operand, const DescriptorTexts &Texts,
                            const char *Mnemonic) {
  if (!checkNoFlags(A, Operand, DiagnosticKind::IllegalFlag, Texts.name, Mnemonic))
    return false;
  const auto *Descriptor = Operand.getAs<AsmDescriptor>();
  if (!Descriptor)
    return A.error(DiagnosticKind::IllegalSource, Operand.location, Texts.noDescriptor);
  if (Descriptor->kind != Texts.kind)
    return A.error(DiagnosticKind::IncorrectDescriptor, Operand.location, Texts.otherDescriptor);
  // Compared in 64 bits before it is narrowed for Result, so a very large index can't wrap around
  // into the allowed range. Result is written only after every test has passed.
  if (uint64_t(Descriptor->index.value) >= Texts.limit)
    return A.error(DiagnosticKind::OutOfRangeDescriptorIndex, Descriptor->index.location,
                   Texts.outOfRange);
  Result = uint32_t(Descriptor->index.value);
  return true;
}

bool TextureCheck::checkSampler(const AsmOperand &Operand) {
  return checkDescriptor(A, Fields.sampler, Operand, SamplerTexts, Mnemonic);
}
bool TextureCheck::checkTexture(const AsmOperand &Operand) {
  return checkDescriptor(A, Fields.texture, Operand, TextureTexts, Mnemonic);
}
bool TextureCheck::checkWeight(const AsmOperand &Operand) {
  return checkDescriptor(A, Fields.weight, Operand, WeightTexts, Mnemonic);
}

//===----------------------------------------------------------------------===//
// The operands together
//===----------------------------------------------------------------------===//

bool TextureCheck::checkOperands(TEXForm Form) {
  using Check = bool (TextureCheck::*)(const AsmOperand &);
  constexpr Check Dst = &TextureCheck::checkDestination, Src0 = &TextureCheck::checkSrc0,
                  Src1 = &TextureCheck::checkSrc1, Src2 = &TextureCheck::checkSrc2,
                  S = &TextureCheck::checkSampler, T = &TextureCheck::checkTexture,
                  Wt = &TextureCheck::checkWeight;
  // One row for each TEXForm, chosen by its number, so the rows must keep the order of the
  // enumerators. Text names the operands in the same order as Checks, and six is the longest row.
  struct OperandList {
    const char *Text;
    unsigned Count;
    Check Checks[6];
  };
  static constexpr OperandList Lists[] = {
      {"", 0, {}},
      {"dst", 1, {Dst}},
      {"dst, t#", 2, {Dst, T}},
      {"dst, src2", 2, {Dst, Src2}},
      {"dst, src0", 2, {Dst, Src0}},
      {"dst, src0, t#", 3, {Dst, Src0, T}},
      {"dst, src0, s#, t#", 4, {Dst, Src0, S, T}},
      {"dst, src0, wt#, s#, t#", 5, {Dst, Src0, Wt, S, T}},
      {"dst, src0, src2", 3, {Dst, Src0, Src2}},
      {"dst, src0, src1", 3, {Dst, Src0, Src1}},
      {"dst, src0, src1, t#", 4, {Dst, Src0, Src1, T}},
      {"dst, src0, src1, s#, t#", 5, {Dst, Src0, Src1, S, T}},
      {"dst, src0, src1, wt#, s#, t#", 6, {Dst, Src0, Src1, Wt, S, T}},
      {"dst, src0, src1, src2", 4, {Dst, Src0, Src1, Src2}},
      {"dst, src1, src2", 3, {Dst, Src1, Src2}},
  };
  const OperandList &List = Lists[unsigned(Form)];
  // Tested before any operand is looked at, so Operands[I] below is in bounds and each check gets
  // the operand at its own position.
  if (Operands.size() != List.Count)
    return List.Count
               ? A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction),
                         Mnemonic, " expects ", List.Count, " operands (", List.Text, ") but ",
                         Operands.size(), " were provided")
               : A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction),
                         Mnemonic, " expects no operands but ", Operands.size(), " were provided");
  // The rows list source 0 before source 1 because checkSrc1 compares its precision with the one
  // that checkSrc0 stored.
  for (unsigned I = 0; I < List.Count; ++I)
    if (!(this->*List.Checks[I])(Operands[I]))
      return false;
  return true;
}

/// Old texts leave source 1 out. Do the operands make sense that way?
bool TextureCheck::checkWithoutSrc1(TEXForm Form) {
  // Exactly one operand fewer than the form has: three for "dst, src0, src1, src2" and four for
  // "dst, src0, src1, s#, t#". With any other form or count, check() goes straight to
  // checkOperands.
  bool HasSrc2 = Form == TEXForm::DstSrc0Src1Src2 && Operands.size() == 3;
  bool HasDescriptors = Form == TEXForm::DstSrc0Src1ST && Operands.size() == 4;
  if (!HasSrc2 && !HasDescriptors)
    return false;
  // If the attempt fails, checkOperands takes over and refuses the instruction by its count before
  // it runs a single check, so nothing that was stored here is checked a second time.
  return A.attempt([&] {
    return checkDestination(Operands[0]) && checkSrc0(Operands[1]) &&
           (HasSrc2 ? checkSrc2(Operands[2])
                    : checkSampler(Operands[2]) && checkTexture(Operands[3]));
  });
}

bool TextureCheck::trackRegisters() {
  // A null register stands for an operand that is absent or isn't a register, such as an
  // immediate, and counts as success. Sources pass no extent and so use 0.
  auto Track = [&](const RegisterRef *Register, Precision P, unsigned Position,
                   uint32_t Extent = 0) {
    return !Register || trackRegisterFootprint(A, *Register, P, Operands[Position].location, Extent,
                                               "component count");
  };
  // The highest written component decides how far the register reaches. Mask 0b0101 gives 2,
  // though component 1 in between isn't written, and 0b0001 gives 0. A mask of 0 counts as all
  // four components, because the logarithm has no meaning there.
  const uint32_t LastComponent = Fields.dstMask ? Log2_32(Fields.dstMask) : 3;
  // The numbers are positions in the operand list: source 1 moves from 2 to 1 in the form that
  // lacks source 0, and source 2, where there is one, is always last.
  return Track(Fields.dst ? &*Fields.dst : nullptr,
               isHalf(Fields.dstType) ? Precision::Half : Precision::Full, 0, LastComponent) &&
         Track(Fields.src0 ? &*Fields.src0 : nullptr, Fields.precision, 1) &&
         Track(std::get_if<RegisterRef>(&Fields.src1), Fields.precision, Fields.src0 ? 2 : 1) &&
         Track(std::get_if<RegisterRef>(&Fields.src2),
               isBindless() ? Precision::Full : Precision::Half, Operands.size() - 1);
}

bool TextureCheck::check() {
  // The suffixes have to be complete before anything else, because they decide which operands are
  // expected and how each one is checked.
  if (!applyInstructionFlags(A, Checked, Instruction) || !checkModifiers())
    return false;
  // Must come before the operands: setDestinationType, the precision of the destination and
  // trackRegisters all read dstType. It also replaces what fb may have put there, which
  // checkCombinations has already reported as ignored.
  if (Attributes.fixedDestinationType)
    Fields.dstType = *Attributes.fixedDestinationType;
  const TEXForm Form = selectForm();
  const bool IsFine =
      checkWithoutSrc1(Form)
          ? A.report(DiagnosticKind::ImplicitSrc1, getInstructionRange(Instruction),
                     "Src1 was omitted but is required by the instruction and will default to r0.x")
          : checkOperands(Form);
  // Without operands there are no registers to count, and the positions that trackRegisters works
  // out wouldn't exist.
  return IsFine && (Operands.empty() || trackRegisters());
}

bool checkTexInstruction(SemanticAnalyzer &A, CheckedInstruction &Checked,
                         const AsmInstruction &Instruction) {
  auto *Fields = beginCheck<TexFields>(A, Checked, Instruction);
  return Fields && TextureCheck(A, Checked, *Fields, Instruction).check();
}

} // namespace zgpu::assembly
