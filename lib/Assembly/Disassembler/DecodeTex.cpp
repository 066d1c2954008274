//===- DecodeTex.cpp - Texture instructions -------------------------------===//
//
// The second source shares its bits with everything that an instruction seldom
// needs. So what bits 9 to 20 mean depends on two modifier bits, which Oriole
// reads in another way than its forebears.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/CategoryDecoders.h"

namespace zgpu::decoder {

using namespace isa::tex;

/// What a word has.
enum : uint32_t {
  // A table row combines these bits. Some of them only allow a modifier, which then also needs its
  // own bit in the word, while others add an operand outright.
  oFlag = 1 << 0,
  aFlag = 1 << 1,
  has3d = 1 << 2,
  sFlag = 1 << 3,
  vFromBit50 = 1 << 4,
  vAlways = 1 << 5,
  oneDFromBit18 = 1 << 6,
  clpFromBit18 = 1 << 7, ///< a set clp adds the second source
  gatherPattern = 1 << 8,
  immediateOffset = 1 << 9, ///< can stand in place of the second source
  indexFromBit53 = 1 << 10, ///< since Oriole only 1 is named
  broadcastWidth = 1 << 11,
  shuffleMode = 1 << 12,
  imageOperation = 1 << 13, ///< decides about the sources
  u8Type = 1 << 14,         ///< since Oriole type 6 is u8, otherwise it means fb
  hasDst = 1 << 15,
  hasDstType = 1 << 16,
  hasSrc1 = 1 << 17,
  hasSrc2 = 1 << 18,
  src2ImmFromBit53 = 1 << 19,
  hasWt = 1 << 20,
  hasSampler = 1 << 21,
  hasTexture = 1 << 22,

  Result = hasDst | hasDstType,
  // No second source is listed. It comes in when o, so or clp is found in the word, or when a row
  // adds hasSrc2.
  SampledResult = Result | oFlag | aFlag | has3d | hasSrc1 | hasSampler | hasTexture,
};

// One row of the table. ModifierForm chooses the case in decodeModifierBits(), and Has starts the
// set of fields that later steps may extend.
struct TexWord {
  Pattern Bits;
  Generations On;
  assembly::Opcode Opcode;
  uint8_t ModifierForm; ///< since Oriole; before, all are 0
  uint32_t Has;
};

static constexpr TexWord TexWords[] = {
#define TEX_WORD(Bits, On, Name, Form, Has) {Bits, On, assembly::Opcode::Name, Form, Has},
#include "Assembly/Disassembler/TexWords.def"
};

// Its Has is 0, so neither a destination nor a first source is decoded for a word that no row
// fits.
static constexpr TexWord Unknown = {{}, Always, assembly::Opcode::UNKNOWN, 0, 0};

namespace {

/// What the second source is.
enum class Src2Kind { Register, Constant, Integer12, Integer8 };

/// Reads one word. The steps run in the order of decode().
class TexDecoder {
public:
  explicit TexDecoder(ISAInstruction &Instruction)
      : Instruction(Instruction), Word(Instruction.word),
        IsOriole(getGeneration(Instruction.arch) & SinceOriole),
        Row(findRow(TexWords, Instruction.arch, Word, Unknown)), Has(Row.Has) {}

  // The order matters. Image operation and shuffle mode may add sources, the modifier bits then
  // settle Kind, o and so, and the extension bits need both. The flags look at the pattern found
  // there. The modifiers are stored last, because the destination and the sources still change
  // them.
  void decode() {
    Instruction.opcode = Row.Opcode;
    if (Has & imageOperation)
      decodeImageOperation();
    if (Has & shuffleMode)
      decodeShuffleMode();
    decodeModifierBits();
    if (Has & broadcastWidth)
      decodeBroadcastWidth();
    decodeExtensionBits();
    decodeFlags();
    if (Has & hasDst)
      decodeDestination();
    decodeSources();
    Instruction.modifiers = Modifiers;
  }

private:
  void decodeImageOperation();
  void decodeShuffleMode();
  void decodeModifierBits();
  void decodeLevelForm(Src2Kind Plain);
  void decodeBroadcastWidth();
  void decodeExtensionBits();
  void decodeFlags();
  void decodeDestination();
  void decodeSources();
  void decodeBindlessSource();

  /// A word whose sampler or texture comes from a descriptor with a base.
  bool hasBase() const { return Bindless.get(Word) && BindlessMode.get(Word) & 3; }
  // Gives the final answer only after decodeModifierBits() has set o and so, and for clp after
  // decodeExtensionBits(), which adds hasSrc2.
  bool hasSecondSource() const { return Has & hasSrc2 || Modifiers.o || Modifiers.so; }

  // Members are initialised in the order of declaration, and Row needs Word, as Has needs Row.
  // They must not be reordered.
  ISAInstruction &Instruction;
  uint64_t Word;
  bool IsOriole;
  const TexWord &Row;
  // A copy of the row's bits, since the steps add sources to it.
  uint32_t Has;
  ISATexModifiers Modifiers;
  Src2Kind Kind = Src2Kind::Register;
};

} // namespace

//===----------------------------------------------------------------------===//
// Variants of an opcode
//===----------------------------------------------------------------------===//

void TexDecoder::decodeImageOperation() {
  struct Operation {
    ISATexModifiers::ImageOperation Name;
    Generations On;
    uint32_t Image;    ///< sources of img
    uint32_t Bindless; ///< sources of img_bindless
  };
  // The place in the table is the code of the operation, so new rows go to the end. With
  // img_bindless most operations have a second source that img lacks.
  static constexpr Operation Operations[] = {
      {ISATexModifiers::Hof, Always, hasSrc1 | hasWt, hasSrc1 | hasWt},
      {ISATexModifiers::Pcmn, Always, hasSrc1, hasSrc1 | hasSrc2},
      {ISATexModifiers::Sad, Always, hasSrc1 | hasWt, hasSrc1 | hasSrc2 | hasWt},
      {ISATexModifiers::Ssd, Always, hasSrc1 | hasWt, hasSrc1 | hasSrc2 | hasWt},
      {ISATexModifiers::Conv, SinceLoon, hasSrc1 | hasSrc2 | hasWt, hasSrc1 | hasSrc2 | hasWt},
      {ISATexModifiers::Mm, SinceLoon, hasSrc2 | hasWt, hasSrc2 | hasWt},
      {ISATexModifiers::MacroSAD, SinceOriole, hasSrc1 | hasWt, hasSrc1 | hasSrc2 | hasWt},
      {ISATexModifiers::MacroSSD, SinceOriole, hasSrc1 | hasWt, hasSrc1 | hasSrc2 | hasWt},
      {ISATexModifiers::Pack4SAD, SinceOriole, hasSrc1 | hasWt, hasSrc1 | hasSrc2 | hasWt},
      {ISATexModifiers::Pack4SSD, SinceOriole, hasSrc1 | hasWt, hasSrc1 | hasSrc2 | hasWt},
  };

  bool IsBindless = Row.Opcode == assembly::Opcode::IMG_BINDLESS;
  // Only the lowest two bits stand elsewhere in a bindless word; bits 2 and 3 are shared.
  uint32_t Low = IsBindless ? BindlessImageBit0.get(Word) | BindlessImageBit1.get(Word) << 1
                            : ImageLow.get(Word);
  uint32_t Selector = Low | ImageBit2.get(Word) << 2 | ImageBit3.get(Word) << 3;
  // Four bits reach 15 but the table ends at 9, so the range is tested before the row is read.
  // Selector 5 is Mm, which counts as unknown before Loon.
  if (Selector >= std::size(Operations) ||
      !(Operations[Selector].On & getGeneration(Instruction.arch))) {
    Modifiers.imageOperation = ISATexModifiers::UnknownOperation;
    // An unknown operation still shows its first source.
    Has |= hasSrc1;
    return;
  }
  const Operation &Op = Operations[Selector];
  Modifiers.imageOperation = Op.Name;
  Has |= IsBindless ? Op.Bindless : Op.Image;
}

void TexDecoder::decodeShuffleMode() {
  Modifiers.shuffleMode =
      ISATexModifiers::ShuffleMode(ISATexModifiers::Brcst + ShuffleMode.get(Word));
  // The other modes need no second source from here, so this must run before anything asks
  // hasSecondSource().
  if (Modifiers.shuffleMode == ISATexModifiers::Brcst)
    Has |= hasSrc2; // the lane
}

void TexDecoder::decodeBroadcastWidth() {
  uint32_t Selector = WidthHigh.get(Word) << 2 | WidthLow.get(Word);
  // Selectors 0 to 4 give the widths 2, 4, 8, 16 and 32. A higher one makes the whole word
  // unknown, which is why the opcode must have been set before.
  if (Selector < 5)
    Modifiers.width = 2 << Selector;
  else
    Instruction.opcode = assembly::Opcode::UNKNOWN;
}

//===----------------------------------------------------------------------===//
// Modifiers
//===----------------------------------------------------------------------===//

/// Bits 52 and 53 say what stands in the second source.
void TexDecoder::decodeModifierBits() {
  bool Low = OffsetEnabled.get(Word), High = Bit53.get(Word), Extended = Extension.get(Word);
  bool IsConstant =
      !hasBase() && Src1Constant.get(Word); // the bit belongs to a base if there is one
  Src2Kind Plain = IsConstant ? Src2Kind::Constant : Src2Kind::Register;
  // A base leaves only the narrow field for the number, so it's read from Src1 and not from
  // Src1Wide.
  Src2Kind Immediate = hasBase() ? Src2Kind::Integer8 : Src2Kind::Integer12;

  // Before Oriole each word is read by form 0, whatever its row says.
  switch (IsOriole ? Row.ModifierForm : 0) {
  case 0:
    Kind = High && Has & src2ImmFromBit53 ? Src2Kind::Integer12 : Plain;
    Modifiers.o = Low && Has & oFlag;
    // Before Oriole both values are recorded, 0 too. Since then a clear bit leaves the index
    // unset.
    if (Has & indexFromBit53 && (High || !IsOriole))
      Modifiers.index = High;
    // The offset uses the room of the second source, so it's read only while Low doesn't claim
    // that room for o.
    if (High && !Low && Has & immediateOffset)
      Modifiers.offset = BufferOffset.get(Word);
    return;
  // Low alone is o and High alone is so. Both together are o with an immediate offset.
  case 1:
    Kind = High && Low ? Immediate : Plain;
    Modifiers.o = Low;
    Modifiers.so = High && !Low;
    return;
  // Here both bits mean an 8-bit immediate without o or so, so the second source is shown only if
  // the row has hasSrc2.
  case 2:
    Kind = High && Low ? Src2Kind::Integer8 : Plain;
    Modifiers.o = Low && !High;
    Modifiers.so = High && !Low;
    return;
  case 3:
    // Without Low the source is a register even if the constant bit is set, since the extension
    // bit then keeps a meaning of its own.
    Kind = !Low ? Src2Kind::Register : High ? Immediate : Plain;
    Modifiers.o = Low && Has & oFlag;
    // High alone is split by the extension bit: clear means so, set means a buffer offset if the
    // row allows one.
    if (High && !Low && !Extended)
      Modifiers.so = true;
    if (High && !Low && Extended && Has & immediateOffset)
      Modifiers.offset = BufferOffset.get(Word);
    return;
  case 4:
    return decodeLevelForm(Plain);
  }
}

/// Instructions with an explicit level, which can be zero or an immediate.
void TexDecoder::decodeLevelForm(Src2Kind Plain) {
  bool Low = OffsetEnabled.get(Word), High = Bit53.get(Word), Extended = Extension.get(Word);
  // Equal bits leave the extension bit to choose. Both clear is a plain level, or ilod with the
  // extension. Both set is iloda, or lodz with an immediate offset if the extension is set too.
  if (Low == High) {
    Kind = High || Extended ? Src2Kind::Integer8 : Plain;
    Modifiers.ilod = !High && Extended;
    Modifiers.iloda = High && !Extended;
    Modifiers.lodz = Modifiers.o = High && Extended;
    return;
  }
  // With one bit set, Low is o with a register and High is so, which may also take a constant. The
  // extension bit adds lodz to either.
  Kind = High ? Plain : Src2Kind::Register;
  Modifiers.lodz = Extended;
  Modifiers.o = Low;
  Modifiers.so = High;
}

/// Bits 17 and 18 are free when no wide second source covers them.
void TexDecoder::decodeExtensionBits() {
  // Kind alone doesn't cover the bits: without a second source nothing is read from them, and they
  // keep their own meaning.
  if (Kind != Src2Kind::Register && hasSecondSource())
    return;
  bool Extended = Extension.get(Word);
  Modifiers.oneD = Extended && Has & oneDFromBit18;
  Modifiers.clp = Extended && Has & clpFromBit18;
  Modifiers.s34 = S34.get(Word) && !(IsOriole && hasBase()); // bit 3 of the base
  // The two gather bits count up from L, so GatherBit1 set and GatherBit0 clear is the third
  // enumerator.
  if (Has & gatherPattern && Extended)
    Modifiers.pattern = ISATexModifiers::Pattern(
        ISATexModifiers::L + (GatherBit1.get(Word) << 1 | GatherBit0.get(Word)));
  // Comes after the test at the top, which must still see the sources without the one that clp
  // adds.
  if (Modifiers.clp)
    Has |= hasSrc2;
}

void TexDecoder::decodeFlags() {
  Modifiers.a = Array.get(Word) && Has & aFlag;
  Modifiers.v = Has & vAlways || (Shadow.get(Word) && Has & vFromBit50);
  // With a gather pattern, s and 3d are not read from their bits. This relies on
  // decodeExtensionBits() having run, while a and v are set in either case.
  if (Modifiers.pattern)
    return;
  Modifiers.s = Shadow.get(Word) && Has & sFlag;
  Modifiers.threeD = ThreeD.get(Word) && Has & has3d;
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

void TexDecoder::decodeDestination() {
  ISADstOperand Result = destination(decodeRegisterCode(Dst.get(Word)));
  Result.writeMask = WriteMask.get(Word);
  uint32_t Type = DstType.get(Word);
  if (!(Has & hasDstType)) {
    // dsx and dsy have no type
  } else if (Type < 6) {
    // As for moves, an odd type is full: type 3 is full and type 2 is half.
    Result.type = TypeField[Type];
    Result.precision = precision(Type & 1);
  } else if (Type == 7) {
    // Type 7 is not a type but the rck modifier, so the destination keeps the precision it was
    // made with.
    Modifiers.rck = true;
  } else if (Has & u8Type && IsOriole) {
    Result.type = ISAType::U8;
    Result.precision = ISAPrecision::Half;
  } else {
    // What is left is type 6 in its older meaning, where no write mask is kept.
    Result.writeMask.reset();
    Modifiers.fb = Fb.get(Word);
  }
  Instruction.dsts.push_back(Result);
}

void TexDecoder::decodeSources() {
  // One bit gives the precision of both the first and the second source.
  ISAPrecision Precision = precision(Full.get(Word));
  if (Has & hasSrc1)
    Instruction.srcs.push_back(source(decodeSourceCode(Src0.get(Word)), Precision));

  // Kind chooses the field as well as the meaning: constants and 12-bit numbers use Src1Wide,
  // registers and 8-bit numbers only Src1.
  if (hasSecondSource()) {
    ISAOperandValue Value;
    switch (Kind) {
    case Src2Kind::Register:
      Value = decodeSourceCode(Src1.get(Word));
      break;
    case Src2Kind::Constant:
      Value = ISARegisterRef{ISARegisterFile::Constant, false, int32_t(Src1Wide.get(Word))};
      break;
    case Src2Kind::Integer12:
      Value = {ISAOperandValue::Integer, Src1Wide.get(Word)};
      break;
    case Src2Kind::Integer8:
      Value = {ISAOperandValue::Integer, Src1.get(Word)};
      break;
    }
    Instruction.srcs.push_back(source(Value, Precision));
  }

  // One operand then stands for sampler and texture, so none of the numbers below is read.
  if (Bindless.get(Word))
    return decodeBindlessSource();
  if (Has & hasWt)
    Instruction.srcs.push_back(source({ISAOperandValue::Weight, Weight.get(Word)}));
  if (Has & hasSampler)
    Instruction.srcs.push_back(source({ISAOperandValue::Sampler, Sampler.get(Word)}));
  if (Has & hasTexture)
    Instruction.srcs.push_back(source({ISAOperandValue::Texture, Texture.get(Word)}));
}

/// The register or the number that stands for sampler and texture.
void TexDecoder::decodeBindlessSource() {
  Modifiers.s2en = true;
  Modifiers.mode = BindlessMode.get(Word);
  // Base0 is bit 0 and Base1 starts at bit 1. Bit 3 exists since Oriole only: Base0 at 1, Base1 at
  // 2 and Base3 at 1 make 13 there, but 5 before.
  if (hasBase())
    Modifiers.base = Base0.get(Word) | Base1.get(Word) << 1 | (IsOriole ? Base3.get(Word) << 3 : 0);

  uint32_t Code = BindlessSrc.get(Word);
  // Mode 6 has both a base, as its low two bits are not zero, and a number for its source. Mode 4
  // has neither and takes a register.
  bool IsImmediate = Modifiers.mode >= 6;
  Instruction.srcs.push_back(source(IsImmediate ? ISAOperandValue(ISAOperandValue::Integer, Code)
                                                : ISAOperandValue(decodeSourceCode(Code)),
                                    precision(hasBase())));
}

// The decoder lives for this call only and writes its results straight into Instruction.
void decodeTexInstruction(ISAInstruction &Instruction) { TexDecoder(Instruction).decode(); }

} // namespace zgpu::decoder
