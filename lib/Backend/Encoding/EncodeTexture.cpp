//===- EncodeTexture.cpp - Texture instructions ---------------------------===//
//
// A texture word has more to say than it has bits. So a bit means one thing for a
// plain sample and another one for a gather, an image operation or a broadcast,
// and the steps below run in an order in which later ones overlay earlier ones.
//
//===----------------------------------------------------------------------===//

#include "Backend/Encoding/ZGPUMachineEncoder.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "ShaderObject/InstructionWord.h"

using namespace llvm;
using namespace llvm::ZGPU::Family;

namespace zgpu {

using namespace isa::tex;

namespace {

/// Bits of the sampler attributes that have a place in the word.
enum SamplerAttribute : unsigned {
  // The values are bit positions in the attributes, not masks, so they have to be shifted before
  // use.
  HasProjection = 1,
  HasOffset = 2,
  IsArray = 3,
  Is3D = 5,
  IsCube = 6,
  IsOneCoordinate = 8,
  IsComparison = 11,
  Clamps = 13,
  SetsExtension = 16,
  FetchMode = 19, ///< two bits
  GatherDiamond = 23,
  GatherHorizontal = 24,
  GatherVertical = 25,
  GivesFeedback = 28,
  FeedbackPart = 29, ///< three bits
};

// One bit is read, so for the fields of several bits this sees the lowest one alone. Those are
// shifted and masked by hand.
bool has(uint64_t Attributes, SamplerAttribute A) { return Attributes >> A & 1; }

/// Hardware opcodes that are more than a number.
enum : unsigned {
  IsamOpcode = 0,
  // The first of a run of opcodes; getOpcode adds the pixel to it.
  SamgpOpcode = 20,
  BindlessImageOpcode = 29,
  ImageOpcode = 30,
  BroadcastOpcode = 31
};

bool isImm(const MachineOperand *Op) { return Op && Op->isImm(); }
bool isReg(const MachineOperand *Op) { return Op && Op->isReg(); }

/// The sampler or the texture comes from a register.
bool hasIDInRegister(const MachineInstr &MI) {
  // One ID in a register is enough, even if the other one is a number.
  return isReg(ZGPUInstrInfo::getTexIDOperand(MI)) || isReg(ZGPUInstrInfo::getSamplerIDOperand(MI));
}

// The pixel of a SAMGP is part of its opcode: pixel 2 gives 20 + 2 = 22, and a missing operand
// counts as pixel 0.
unsigned getOpcode(const MachineInstr &MI) {
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  if (ISAOpcode != SamgpOpcode)
    return ISAOpcode;
  const MachineOperand *Pixel = ZGPUInstrInfo::getSAMGPExtraOperand(MI);
  assert((!Pixel || Pixel->isImm()) && "Invalid pixel ID for SAMGPx");
  return ISAOpcode + (Pixel ? Pixel->getImm() : 0);
}

unsigned getDestinationType(const MachineInstr &MI, uint64_t Attributes) {
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  // Feedback replaces the type of the texels, so it is settled before the rules about types below.
  // Opcodes 0 to 2 are refused.
  if (has(Attributes, GivesFeedback)) {
    constexpr unsigned Feedback = 6;
    constexpr unsigned FirstSample = 3; // behind the fetches
    if (ISAOpcode < FirstSample || !getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS))
      ENCODE_FATAL_ERROR("The chip has no such instruction that notes which texels it would read");
    return Feedback;
  }
  unsigned Type = TEXInstrInfo::getSamplerDstType(MI);
  // Fetch mode 1 returns unsigned integers, whatever type below 6 the instruction names. The width
  // stays: a half type becomes U16 and any other U32.
  if (ISAOpcode <= 2 && Type < 6 && (Attributes >> FetchMode & 3) == 1)
    Type = ZGPUInstrInfo::isHalfDataType(Type) ? ZGPU::U16 : ZGPU::U32;
  if ((ISAOpcode == 10 || ISAOpcode == 13) && Type != ZGPU::U16)
    ENCODE_FATAL_ERROR(
        "The returned data type has to be 16-bit unsigned integer for GETSIZE and GETINFO");
  if ((ISAOpcode == 14 || ISAOpcode == 15) && Type != ZGPU::F32)
    ENCODE_FATAL_ERROR("The dst data type has to be 32-bit float for DSX and DSY");
  return Type;
}

/// What an image instruction computes.
unsigned getImageOperation(const MachineInstr &MI) {
  // The result has up to four bits, which the callers spread over separate fields. Operations 8
  // and 9 need the fourth, which encodeTexInstr writes for chips with the Oriole encoding alone.
  switch (ZGPU::getFamily(MI.getOpcode())) {
  case IMGpcmn:
    return 1;
  case IMGsad:
    return 2;
  case IMGssd:
    return 3;
  case IMGconv:
    return 4;
  case IMGmm:
    return 5;
  case IMGmacroSAD:
    return 6;
  case IMGmacroSSD:
    return 7;
  case IMGpack4SAD:
    return 8;
  case IMGpack4SSD:
    return 9;
  default:
    return 0; // IMGhof
  }
}

} // namespace

//===----------------------------------------------------------------------===//
// Which texture, which sampler?
//===----------------------------------------------------------------------===//

static void checkBaseIDs(const MachineInstr &MI) {
  // The widest range is tried first, so a chip with both flags gets 0 to 31. Both bases are
  // checked, though a caller may encode one.
  const int64_t TexBaseID = TEXInstrInfo::getTexBaseIDOperand(MI).getImm();
  const int64_t SamBaseID = TEXInstrInfo::getSamBaseIDOperand(MI).getImm();
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_32_BINDLESS_BASES))
    assert(TexBaseID < 32 && SamBaseID < 32 && "BaseID must be 0-31");
  else if (getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS))
    assert(TexBaseID < 8 && SamBaseID < 8 && "BaseID must be 0-7");
  else
    assert(TexBaseID < 5 && SamBaseID < 5 && "BaseID must be 0-4");
}

/// The IDs come through a descriptor. Type says how: 6 and 7 have them as numbers.
uint64_t ZGPUMachineEncoder::encodeBindlessSource(const MachineInstr &MI, unsigned Type) {
  assert(ZGPUInstrInfo::getISAOpcode(MI) != ImageOpcode &&
         "Currently tex.Src2En cannot be handled for TPIP IMG instructions");
  // The low two bits of Type tell whether there is a base: 4 has none, while 5, 6 and 7 have one.
  const bool HasBase = Type & 3;
  if (Shader.HasMetaInfo && HasBase) {
    Facts.BindlessTexture = true;
    // The four queries look at the texture alone, so they don't make the shader use a bindless
    // sampler. The fact accumulates, so an earlier sample is not forgotten.
    Facts.BindlessSample |= !isFamily(MI, GETBUF, GETINFO, GETPOS, GETSIZE);
  }
  if (HasBase)
    checkBaseIDs(MI);

  uint64_t Word = BindlessMode.put(Type);
  const ZGPUOprndInfo Source = getSource(MI, 2);
  const MachineOperand *SamplerID = ZGPUInstrInfo::getSamplerIDOperand(MI);
  const MachineOperand *TextureID = ZGPUInstrInfo::getTexIDOperand(MI);
  // With a register the choice is made at run time, which is noted besides encoding and counting
  // the register.
  if (isRegister(Source)) {
    Facts.ChoosesTexture = true;
    Facts.ChoosesSampler |= !isFamily(MI, GETBUF, GETINFO, GETPOS, GETSIZE);
    Word |= BindlessSrc.put(encodeSrcOperand(MI, Source, 0, InTexture));
  } else if (Type == 6) {
    // Type 6 has both IDs in the word, so the texture ID is confined to the four bits from bit 25
    // on, next to the sampler.
    constexpr BitField ShortTextureID{25, 4};
    if (isImm(SamplerID))
      Word |= Sampler.put(SamplerID->getImm());
    if (isImm(TextureID))
      Word |= ShortTextureID.put(TextureID->getImm());
  } else if (Type == 7) {
    // HW_A1 holds the other one.
    const bool WantsTexture = getTargetFeatureFlag(ChipFlag::ZF_A1_CARRIES_SAMPLER_ID);
    // There is room for one number. It is the texture ID if the chip takes the sampler from HW_A1
    // and the texture ID is a number; otherwise the sampler ID.
    const MachineOperand *ID = WantsTexture && isImm(TextureID) ? TextureID : SamplerID;
    if (isImm(ID))
      Word |= BindlessSrc.put(ID->getImm());
  }

  const int64_t TexBaseID = TEXInstrInfo::getTexBaseIDOperand(MI).getImm();
  // The base is scattered over the word: Base0 takes it from bit 0, Base1 from bit 1 and Base3
  // from bit 3. A base of 21 hands them 21, 10 and 2.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_32_BINDLESS_BASES))
    Word |= Base3.put(TexBaseID >> 3);
  if (HasBase)
    Word |= Base0.put(TexBaseID) | Base1.put(TexBaseID >> 1);
  return Word;
}

/// The IDs are numbers in the word.
uint64_t ZGPUMachineEncoder::encodeTextureIDs(const MachineInstr &MI) {
  // An ID that is missing or no number leaves its field at zero.
  uint64_t Word = 0;
  if (const MachineOperand *ID = ZGPUInstrInfo::getSamplerIDOperand(MI); isImm(ID))
    Word |= Sampler.put(ID->getImm());
  if (const MachineOperand *ID = ZGPUInstrInfo::getTexIDOperand(MI); isImm(ID))
    Word |= Texture.put(ID->getImm());
  return Word;
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

void ZGPUMachineEncoder::encodeTexAttributes(const MachineInstr &MI, uint64_t &Word) const {
  // This runs on a word that is already partly filled. Where a bit gets a new meaning it is
  // replaced with set, and where meanings add up it is merged.
  const uint64_t Attributes = TEXInstrInfo::getSamplerAttrs(MI);
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  const unsigned Fetch = Attributes >> FetchMode & 3;

  if (isFamily(MI, CONV)) {
    const MachineOperand *Mode = ZGPUInstrInfo::getSAMGPExtraOperand(MI);
    assert(Mode && "Machine Operand is Null");
    // A convolution has no 3D or array texture, so these two bits hold its mode: 2 clears the
    // first and sets the second. Bit53 says that there is a mode, and the merge at the end of this
    // method keeps it.
    const bool IsValid = Mode->getImm() >= 0 && Mode->getImm() <= 3;
    if (IsValid)
      Word |= ThreeD.put(Mode->getImm()) | Array.put(Mode->getImm() >> 1);
    Bit53.set(Word, IsValid);
  } else {
    // A cube shares the bit of a 3D texture; a cube array sets both bits.
    ThreeD.set(Word, has(Attributes, Is3D) || has(Attributes, IsCube));
    Array.set(Word, has(Attributes, IsArray));
  }
  if (ISAOpcode == IsamOpcode && getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ONE_COORDINATE_FETCH)) {
    // Fetch modes 1 and 3 imply one coordinate, as does the attribute. An array needs a second
    // coordinate for its layer, so it is left out; hence the array bit must be set before this.
    const bool IsOneD = !Array.get(Word) && (Fetch & 1 || has(Attributes, IsOneCoordinate));
    // The bit is written in either case, so for this opcode it no longer shows what encodeTexInstr
    // derived from SetsExtension or Clamps.
    Extension.set(Word, IsOneD);
    if (IsOneD)
      ThreeD.set(Word, 0);
  }
  OffsetEnabled.set(Word, has(Attributes, HasOffset));
  // A fetch compares nothing, so chips with the flag use the comparison bit to mark fetch modes 1
  // and 2.
  Shadow.set(Word, has(Attributes, IsComparison) ||
                       (ISAOpcode == IsamOpcode && (Fetch == 1 || Fetch == 2) &&
                        getTargetFeatureFlag(ChipFlag::ZF_FETCH_MODE_BIT_50)));

  auto SetPattern = [&](unsigned Pattern) {
    GatherBit0.set(Word, Pattern);
    GatherBit1.set(Word, Pattern >> 1);
  };
  // FSAMLDP2 and FSAMDP2 share pattern 2, that is bit 0 clear and bit 1 set. OffsetEnabled tells
  // them apart, so this has to follow the line that sets it from the attributes.
  if (isFamily(MI, FSAMLDP2)) {
    SetPattern(2);
    OffsetEnabled.set(Word, 1);
  } else if (isFamily(MI, FSAMDP2)) {
    SetPattern(2);
    OffsetEnabled.set(Word, 0);
  } else if (Attributes >> GatherDiamond & 7) {
    // The mask covers the three neighbouring gather attributes. If several are set, the diamond
    // goes before the horizontal and this before the vertical pattern, giving 1, 2 or 3.
    SetPattern(has(Attributes, GatherDiamond) ? 1 : has(Attributes, GatherHorizontal) ? 2 : 3);
    Extension.set(Word, 1);
  }

  // A gradient brings its own value for the bit in the third operand from the end, which replaces
  // the earlier one. Otherwise projection is merged in, so that a convolution keeps its mark.
  if (ZGPUInstrInfo::IsDSPPGradient(&MI))
    Bit53.set(Word, MI.getOperand(MI.getNumExplicitOperands() - 3).getImm());
  else
    Word |= Bit53.put(has(Attributes, HasProjection));
}

/// The lane that a quad shuffle reads, or the lanes of a broadcast's cluster.
uint64_t ZGPUMachineEncoder::encodeShuffleControl(const MachineInstr &MI) const {
  const bool IsQuad = isFamily(MI, QUADBRCST, QUADSHFL);
  unsigned Control;
  if (IsQuad) {
    assert(getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_MOVS_WITH_LANE_ID) &&
           "QUADBRCST or QUADSHFL not supported");
    Control = ZGPUInstrInfo::getPenultimateOperandImm(MI);
    assert(ShuffleMode.fits(Control) && "A quad has no such shuffle");
  } else {
    assert(getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ADVANCED_SUBGROUP_ARITHMETIC) &&
           "BRCSTACTIVE not supported");
    // The cluster size is a power of two and at least 2: 2, 4 and 8 lanes give 0, 1 and 2, while
    // 16 and 32 give 3 and 4 and need the wave-level flag.
    Control = Log2_32(MI.getOperand(2).getImm()) - 1;
    assert(Control <= 4 && "ShuffleCtrl exceed MAX");
    assert(
        (Control <= 2 || getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_WAVELEVEL_BROADCASTACTIVE)) &&
        "BRCSTACTIVE.w[16|32] not supported");
  }
  // QuadShuffle decides how the control is read, as a lane pattern or as a cluster size. A control
  // of 4, for 32 lanes, has its set bit in WidthHigh.
  return QuadShuffle.put(IsQuad) | WidthLow.put(Control) | WidthHigh.put(Control >> 2);
}

/// The second source of a plain sample can be a small number: a level, or texel offsets.
bool ZGPUMachineEncoder::applyTexSrc1Mode(const MachineInstr &MI, uint64_t &Word) const {
  enum : unsigned { LevelClass = 1, OffsetClass = 3, FetchClass = 4 };
  enum : unsigned { LevelZeroWithOffset = 3, SourceOptimization = 4 };
  const unsigned Mode = TEXInstrInfo::getTypeFieldMid(MI);
  const unsigned Class = TEXInstrInfo::getTypeFieldHigh(MI);
  // Without a mode the second source is an ordinary one, and the word stays as it is.
  if (!Mode)
    return false;
  // Bit53 becomes the top bit of the mode below, so an earlier meaning such as projection would be
  // lost.
  assert(!Bit53.get(Word) &&
         "IS must be not be previously set. Should not be possible for src1mode opcodes.");
  assert(!TEXInstrInfo::isCLP(TEXInstrInfo::getSamplerAttrs(MI)) && "Must not have clamp attr.");

  // One source can consist of several operands; Imm(0) and Imm(1) are the first and the second
  // number of it.
  const unsigned First = ZGPUInstrInfo::getSrcOprndByOpcode(MI.getOpcode(), 1).First;
  auto Imm = [&](unsigned I) {
    assert(MI.getOperand(First + I).isImm() && "The second source of this mode is a number");
    return MI.getOperand(First + I).getImm();
  };
  // All of these lie over the second source from bit 9 on. Two short numbers reach to bit 16 and
  // two long ones to bit 20.
  constexpr BitField Low4{9, 4}, High4{13, 4}, Low6{9, 6}, High6{15, 6};

  if (Class == LevelClass) {
    assert(Mode != 2 && "invalid mode for SAML class");
    assert(!(Mode == LevelZeroWithOffset && TEXInstrInfo::isISAMInst(MI) &&
             getTargetFeatures().getWorkarounds().has(Workaround::NoFetchLevelZeroWithOffset)) &&
           "The chip can't fetch at level 0 with an offset");
    // Mode 1 has a single number, while modes from 6 on have two, side by side.
    if (Mode == 1)
      Low4.set(Word, Imm(0));
    if (Mode >= 6) {
      Low4.set(Word, Imm(0));
      High4.set(Word, Imm(1));
    }
  } else if (Class == OffsetClass) {
    assert((Mode == SourceOptimization || Mode == 7) && "invalid mode for SAM class");
    if (Mode == 7) {
      const bool IsShort = TEXInstrInfo::isTypeFieldLow2Set(MI);
      // The numbers are merged in, so the field has to be emptied first.
      Src1.set(Word, 0);
      Word |= (IsShort ? Low4 : Low6).put(Imm(0)) | (IsShort ? High4 : High6).put(Imm(1));
    }
  } else if (Class == FetchClass) {
    assert(Mode == SourceOptimization && "Only isam.so supported.");
  }
  // The mode is spread over single bits: bit 1 goes to OffsetEnabled and bit 2 to Bit53, so mode
  // 6, binary 110, sets both. They replace what encodeTexAttributes wrote, so this has to run
  // after it.
  OffsetEnabled.set(Word, Mode >> 1);
  Bit53.set(Word, Mode >> 2);
  // The lowest bit of the mode has a place in the level class alone. It is merged, so an extension
  // that was set before remains.
  if (Class == LevelClass)
    Word |= Extension.put(Mode);
  return true;
}

//===----------------------------------------------------------------------===//
// The word
//===----------------------------------------------------------------------===//

uint64_t ZGPUMachineEncoder::encodeTexInstr(const MachineInstr &MI) {
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI);
  const CompileOptions &Options = TM.getCompileOptions();
  // These operations arrange the word differently, so none of the steps below apply.
  if (MI.getOpcode() == ZGPU::IMG_BINDLESS)
    return encodeBindlessImage(MI);

  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const uint64_t Attributes = TEXInstrInfo::getSamplerAttrs(MI);
  const ZGPUOprndInfo First = getSource(MI, 0), Second = getSource(MI, 1);
  const ZGPUOprndInfo Result = getResult(MI);
  const bool IsDiscarded = isRegister(Result) && Result.Reg == ZGPU::HW_R63;
  if (!(InPreamble && HasEarlyPreamble) && !IsDiscarded) // others only fetch descriptors
    Facts.UsesDerivatives |= TEXInstrInfo::isDerivativeInst(MI, &Facts.FineDerivatives);
  const bool IsImage = ISAOpcode == ImageOpcode;
  // A discarded result lifts the rule that the first source is a general purpose register, and so
  // does a missing source.
  if (!IsDiscarded && First.kind != ZGPUOprndInfo::None &&
      (!isRegister(First) || isDirectConst(First)))
    ENCODE_FATAL_ERROR("source0 operand of TEX can only be GPR");

  // NumRegs less one is passed as the repeat offset, so three coordinates from register 4 on are
  // encoded as 4 and counted up to 6. An image operation without a first source takes its width
  // from the second.
  uint64_t Word =
      isa::CategoryCode.put(uint64_t(isa::Category::Tex)) | Opcode.put(getOpcode(MI)) |
      Full.put(IsDiscarded ||
               isFull(MI, IsImage && First.kind == ZGPUOprndInfo::None ? Second : First)) |
      Src0.put(encodeSrcOperand(MI, First, std::max<int>(First.NumRegs, 1) - 1, InTexture)) |
      Src1Constant.put(isDirectConst(Second)) | DstType.put(getDestinationType(MI, Attributes)) |
      Extension.put(has(Attributes, SetsExtension) || has(Attributes, Clamps));
  // The comparison relies on the order of the operand kinds. An integer is not encoded here,
  // because applyTexSrc1Mode places it in fields that depend on the mode.
  if (Second.kind > ZGPUOprndInfo::IntImmediate)
    Word |=
        Src1Wide.put(encodeSrcOperand(MI, Second, std::max<int>(Second.NumRegs, 1) - 1, InTexture));

  if (isRegister(getSource(MI, 3)) && isRegister(getSource(MI, 4))) {
    assert(!(getTargetFeatures().getWorkarounds().has(Workaround::NoCubeShadowArrayS34) &&
             TEXInstrInfo::isSAM(MI) && has(Attributes, IsArray) && has(Attributes, Is3D) &&
             has(Attributes, IsComparison)) &&
           "S34 enabed for CubeShadowArray\n");
    Word |= S34.put(1);
  }

  // A broadcast writes one register, so its number is used directly and the components of the
  // modifiers are not consulted.
  if (ISAOpcode == BroadcastOpcode) {
    countRegister(getHWNumber(Result.Reg), Result.trc);
    Word |= Dst.put(getHWNumber(Result.Reg)) | WriteMask.put(1);
  } else if (isRegister(Result)) {
    const unsigned Mask = Mod::Components.get(Mods);
    const bool HasCount = Mods & Mod::BytesInHalf;
    const unsigned Part = 8 | (Attributes >> FeedbackPart & 7);
    // The mask field can hold other things: for feedback 8 plus the part, so part 5 gives 13, or
    // with BytesInHalf 8 plus the repeat count. The register is still placed by the real mask. A
    // discarded result uses mask 1, as encodeMaskedRegister needs a bit, and its number then stays
    // unshifted.
    Word |= Dst.put(encodeMaskedRegister(MI, Result.Reg, IsDiscarded ? 1 : Mask)) |
            WriteMask.put(has(Attributes, GivesFeedback)
                              ? Part
                              : (HasCount ? 8 + Mod::RepeatCount.get(Mods) : Mask) | IsDiscarded);
  }

  // Where the texture and the sampler come from
  const bool HasDescriptor = ZGPUInstrInfo::usesResourceDescriptor(MI);
  // Without a descriptor the type is forced to 0, so the test for 6 and above can't hold by
  // accident.
  const unsigned Type = HasDescriptor ? TEXInstrInfo::getTexTypeField(MI) : 0;
  // Types 6 and 7 count as bindless although their IDs may both be numbers.
  const bool IsBindless = hasIDInRegister(MI) || Type >= 6;
  Word |= Bindless.put(IsBindless);
  if (IsBindless && HasDescriptor)
    Word |= encodeBindlessSource(MI, Type);
  else if (IsBindless)
    Word |= BindlessSrc.put(encodeSrcOperand(MI, getSource(MI, 2), 0, InTexture));
  else
    Word |= encodeTextureIDs(MI);
  if (IsImage) {
    if (const MachineOperand *ID = ZGPUInstrInfo::getImgAuxOperand(MI); isImm(ID))
      Weight.set(Word, ID->getImm());
    const unsigned Operation = getImageOperation(MI);
    // Operation 5, binary 101, has its lowest bit in ImageLow and its bit 2 in ImageBit2. S34 is
    // reused here to mark an operation other than 0 whose IDs are not bindless.
    Word |= ImageLow.put(Operation) | ImageBit2.put(Operation >> 2) |
            S34.put(!IsBindless && Operation != 0);
    if (getTargetFeatureFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING))
      Word |= ImageBit3.put(Operation >> 3);
  }

  // The sources and IDs are in place by now. This and the following steps reinterpret bits, so
  // their order matters.
  encodeTexAttributes(MI, Word);
  if (ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode()) &&
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_COORDINATE_OFFSET)) {
    // The offset is a number in the word and Bit53 announces it. OffsetEnabled would announce an
    // offset of another kind.
    assert(!OffsetEnabled.get(Word) && "OffsetEn should be 0 here");
    const int64_t Offset =
        MI.getOperand(TEXInstrInfo::getISamImmOffsetOpIdx(MI.getOpcode())).getImm();
    Word |= Bit53.put(1) | BufferOffset.put(Offset);
  }
  if (ISAOpcode == BroadcastOpcode)
    Word |= encodeShuffleControl(MI);
  // This comes last among the steps that change the word, because it overwrites the offset bit and
  // Bit53.
  if (Options.EnableSrc1ImmSAM && TEXInstrInfo::isBasicSample(MI))
    applyTexSrc1Mode(MI, Word);

  // An alias is good for one texture instruction. The set may be emptied only now that all
  // registers of this one have been counted; otherwise later real uses would be missed.
  if (Options.EnableAliasTP)
    ExcludedRegisters.clear();
  if (isOutside()) {
    const unsigned Mask = WriteMask.get(Word);
    // Mask 1 is the first component alone and mask 3 the first two. The mask is read back from the
    // finished word, and each fetch that qualifies adds one.
    Facts.TwoComponentFetches +=
        TEXInstrInfo::isBasicSample(MI) && ISAOpcode < 16 && (Mask == 1 || Mask == 3);
    Facts.Convolutions += ISAOpcode == 8;
  }
  return Word;
}

/// The image operations whose resources come through descriptors.
uint64_t ZGPUMachineEncoder::encodeBindlessImage(const MachineInstr &MI) {
  constexpr unsigned SecondSourceOnly = 5; // IMGmm
  // The places are counted from the end, so they don't depend on how many operands the sources
  // take up.
  const auto FromEnd = [&](unsigned Places) {
    return MI.getOperand(MI.getNumExplicitOperands() - Places).getImm();
  };
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const uint64_t Attributes = TEXInstrInfo::getSamplerAttrs(MI);
  const unsigned Operation = FromEnd(7), Type = TEXInstrInfo::getTexTypeField(MI);
  const int64_t Base = FromEnd(4);
  const ZGPUOprndInfo First = getSource(MI, 0), Second = getSource(MI, 1);
  if (Shader.HasMetaInfo)
    Facts.BindlessTexture = Facts.BindlessSample = true;

  uint64_t Word = isa::CategoryCode.put(uint64_t(isa::Category::Tex)) |
                  Opcode.put(BindlessImageOpcode) | Bindless.put(1) | BindlessMode.put(Type) |
                  Full.put(isFull(MI, Operation == SecondSourceOnly ? Second : First)) |
                  Base0.put(Base) | Base1.put(Base >> 1) |
                  ThreeD.put(has(Attributes, Is3D) || has(Attributes, IsCube)) |
                  Array.put(has(Attributes, IsArray)) | BindlessImageBit0.put(Operation) |
                  BindlessImageBit1.put(Operation >> 1) | ImageBit2.put(Operation >> 2) |
                  ImageBit3.put(has(Attributes, HasProjection)) |
                  DstType.put(TEXInstrInfo::getSamplerDstType(MI));
  if (getTargetFeatureFlag(ChipFlag::ZF_HAS_ORIOLE_ENCODING))
    Word |= ImageBit3.put(Operation >> 3);
  // Operation 5 has no first source and operation 0 no second one. The missing source leaves its
  // field at zero and counts no register.
  if (Operation != SecondSourceOnly)
    Word |= Src0.put(encodeSrcOperand(MI, First, std::max<int>(First.NumRegs, 1) - 1, InTexture));
  if (Operation != 0)
    Word |= Src1.put(encodeSrcOperand(MI, Second, std::max<int>(Second.NumRegs, 1) - 1, InTexture));

  const MachineOperand *TextureID = ZGPUInstrInfo::getTexIDOperand(MI);
  const MachineOperand *SamplerID = ZGPUInstrInfo::getSamplerIDOperand(MI);
  // With type 7 the texture ID has the whole source field, hence the limit of 256.
  if (Type == 7 && isImm(TextureID)) {
    assert(TextureID->getImm() < 256 && "TEX Src2Mode 2BASE overflow for TID");
    Word |= BindlessSrc.put(TextureID->getImm());
  } else if (Type == 6 && isImm(TextureID) && isImm(SamplerID)) {
    assert(SamplerID->getImm() < 16 && "TEX Src2Mode 1BASE overflow for SID");
    assert(TextureID->getImm() < 16 && "TEX Src2Mode 1BASE overflow for TID");
    // Both IDs share the field with four bits each: sampler 3 and texture 5 give 0x53.
    Word |= BindlessSrc.put(SamplerID->getImm() | TextureID->getImm() << 4);
  } else {
    // This also takes types 6 and 7 whose IDs are not the numbers asked for above; the third
    // source then supplies the field.
    Word |= BindlessSrc.put(encodeSrcOperand(MI, getSource(MI, 2), 0, InTexture));
  }

  const ZGPUOprndInfo Result = getResult(MI);
  // At least one component must be written, as encodeMaskedRegister shifts by the lowest bit of
  // the mask. Here the mask field has no second meaning and holds the components as they are.
  const unsigned Mask = Mod::Components.get(Mods);
  return Word | Dst.put(encodeMaskedRegister(MI, Result.Reg, Mask)) | WriteMask.put(Mask);
}

} // namespace zgpu
