//===- DecodeLdst.cpp - Loads, stores and atomics -------------------------===//
//
// A word has up to two operand slots: registers, or addresses of several forms.
// The first one is usually the destination. A third source follows, most often a
// count, and resources end with their descriptor.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/CategoryDecoders.h"

namespace zgpu::decoder {

using namespace isa::ldst;

/// What a word has.
enum : uint32_t {
  widthFromBits = 1 << 0,
  typeFromBits = 1 << 1,
  wideTypes = 1 << 2, ///< types 6 and 7 have 64 bits instead of 8
  spaceFromBits = 1 << 3,
  scopeFromBit0 = 1 << 4,
  typingFromBit11 = 1 << 5,
  dimensionsFromBits = 1 << 6,
  countFromBits = 1 << 7,
  wideCount = 1 << 8, ///< in place of a destination
  vlFromBits = 1 << 9,
  packingFromBit0 = 1 << 10,
  packingSinceLoon = 1 << 11,
  componentFromBits = 1 << 12,
  firstFull = 1 << 13,
  // Flags ending in On or Off overrule the bit that the word itself has for the slot, and those
  // with NoHighOffset make its high bits 0.
  firstImmediateOff = 1 << 14,
  firstOffsetOn = 1 << 15,
  firstNoHighOffset = 1 << 16,
  // The operands of the first slot then go to the sources, ahead of those of the second slot.
  firstIsSource = 1 << 17,
  dstRegisterForm = 1 << 18, ///< a second destination
  secondImmediateOn = 1 << 19,
  secondImmediateOff = 1 << 20,
  secondOffsetOn = 1 << 21,
  secondNoHighOffset = 1 << 22,
  thirdPrecisionFromBit21 = 1 << 23, ///< since Oriole
  hasModeSource = 1 << 24,
  modeFromBits = 1 << 25,
  offsetFromBits = 1 << 26,
  rckFromBit40 = 1 << 27,
  nFromBit0 = 1 << 28,
  unusualFromBits = 1 << 29, ///< typing, packing and rck, which most words don't name
  unusualType = 1 << 30,     ///< only named when it isn't u32

  AtomicAccess = typeFromBits | wideTypes | spaceFromBits | scopeFromBit0,
  ModeSource = hasModeSource | modeFromBits,
  Resource = ModeSource | typeFromBits | typingFromBit11 | dimensionsFromBits,
  Block = ModeSource | typeFromBits | dimensionsFromBits | countFromBits,
};

/// How a slot is read.
enum class LdstOperandForm : uint8_t {
  None,
  Register, ///< or an immediate
  ConstantOrRegister,
  BaseAndData,        ///< an address and a register
  Address,            ///< base and offset, or one of them
  AddressAndRegister, ///< without a base a register follows
  IndexedAddress,
  ConstantFileAddress, ///< in the constant file, at a1 or at a number
  A1Address,           ///< the same with an offset from a1
};

// Describes how a word is read once its row is known; several rows can share one shape. Space2 is
// just a default, which the word replaces if Has contains spaceFromBits.
struct LdstShape {
  LdstOperandForm Form1;
  ISASpace Space1;
  LdstOperandForm Form2;
  ISASpace Space2;
  // 0 means no third source, 2 a register. The others are a register unless Src1Immediate is set:
  // then 1 takes the number in Src1, 4 that number plus one, and 3 the element count with the nSH
  // flag.
  uint8_t Form3;
  uint32_t Has;
};

namespace shapes {
// LdstWords.def is included three times, each time for a different macro. The shapes must come
// first, because the rows of the two tables below refer to them by name.
#define LDST_SHAPE(Name, Form1, Space1, Form2, Space2, Form3, Has)                                 \
  static constexpr LdstShape Name = {LdstOperandForm::Form1,                                       \
                                     ISASpace::Space1,                                             \
                                     LdstOperandForm::Form2,                                       \
                                     ISASpace::Space2,                                             \
                                     Form3,                                                        \
                                     Has};
#include "Assembly/Disassembler/LdstWords.def"
// With no forms, no third source and no flags, an unknown word gets an opcode but no operands.
static constexpr LdstShape Nothing = {};
} // namespace shapes

struct LdstWord {
  Pattern Bits;
  Generations On;
  assembly::Opcode Opcode;
  // A reference, so what it names must live as long as the table; the shapes are static constants.
  const LdstShape &Shape;
};

/// Accesses to global memory that go through a certain cache.
static constexpr Pattern cached(uint32_t Mode) {
  return is(Src1Immediate, 1) & is(CacheMode, Mode);
}

static constexpr LdstWord LdstWords[] = {
#define LDST_WORD(Bits, On, Name, Shape) {Bits, On, assembly::Opcode::Name, shapes::Shape},
#include "Assembly/Disassembler/LdstWords.def"
};

static constexpr LdstWord ResourceWords[] = {
#define RESOURCE_WORD(Bits, On, Name, Shape) {Bits, On, assembly::Opcode::Name, shapes::Shape},
#include "Assembly/Disassembler/LdstWords.def"
};

static constexpr LdstWord Unknown = {{}, Always, assembly::Opcode::UNKNOWN, shapes::Nothing};

static const LdstWord &findWord(uint32_t Arch, uint64_t Word) {
  // Both bits must be set for a resource. A word with one of them is looked up among the ordinary
  // words.
  if (Extended0.get(Word) && Extended1.get(Word))
    return findRow(ResourceWords, Arch, Word, Unknown);
  return findRow(LdstWords, Arch, Word, Unknown);
}

//===----------------------------------------------------------------------===//
// Operand slots
//===----------------------------------------------------------------------===//

namespace {

/// The bits of one slot. Both have the same fields in different places.
struct Slot {
  LdstOperandForm Form;
  ISASpace Space;
  ISAPrecision Precision;
  bool IsImmediate;
  // Some forms use this bit for a choice of their own: ConstantOrRegister takes a register if it
  // is set, and the constant file forms take a1.
  bool HasOffset;
  uint32_t Base;
  uint32_t Code;  ///< a register, or the low bits of an offset
  uint32_t Extra; ///< offset of an indexed address
  uint32_t High;  ///< the high bits of an offset
};

ISARegisterRef constantRegister(uint32_t Number) {
  return {ISARegisterFile::Constant, false, int32_t(Number)};
}

ISAAddress addressAt(ISASpace Space, int32_t Offset) {
  ISAAddress Address;
  Address.space = Space;
  Address.offset = Offset;
  return Address;
}

ISAAddress addressAt(ISASpace Space, ISARegisterRef Base, int32_t Offset = 0) {
  ISAAddress Address = addressAt(Space, Offset);
  Address.hasBase = true;
  Address.base = Base;
  return Address;
}

/// Kite counts index and offset in elements, all others in bytes.
ISAAddress decodeLdstIndexedAddress(uint32_t Arch, ISAType Type, const Slot &S) {
  ISAAddress Address = addressAt(S.Space, decodeSourceCode(S.Base));
  Address.hasIndex = true;
  Address.index = decodeSourceCode(S.Code);
  // Bit 4 of High turns the base into a constant register with three more bits of number: High
  // 0b10010 and Base 5 give constant register 517. hasBase was already set by addressAt.
  if (isSince(Arch, Loon)) {
    if (S.High & 16)
      Address.base = constantRegister((S.High & 7) << 8 | S.Base);
    // Bit 3 of High is the ninth bit of the offset, above Extra: with Extra 4 it gives 260.
    Address.offset = (S.High >> 3 & 1) << 8 | S.Extra;
    return Address;
  }

  // Types of 8 and 64 bits keep a shift of 0.
  unsigned ElementShift = 0;
  if (Type == ISAType::F16 || Type == ISAType::U16 || Type == ISAType::S16)
    ElementShift = 1;
  else if (Type == ISAType::F32 || Type == ISAType::U32 || Type == ISAType::S32)
    ElementShift = 2;
  // Turns elements into bytes, so it needs the type of the word. With High 0b01010 and U32 the
  // shift is 1 + 2 = 3 and the offset 2 << 2 = 8.
  Address.shift = (S.High >> 3 & 3) + ElementShift;
  Address.offset = (S.High & 3) << ElementShift;
  return Address;
}

ISAAddress decodeAddress(const Slot &S) {
  // Five bits of High over eight of Code. Relative to a base they are signed: 0x1FFC is -4.
  // Without a base the same bits are the address 8188. If neither flag is set, Code names a
  // register and High is ignored.
  uint32_t Offset = S.High << 8 | S.Code;
  if (S.HasOffset)
    return addressAt(S.Space, decodeSourceCode(S.Base), signExtend(Offset, 13));
  if (S.IsImmediate)
    return addressAt(S.Space, int32_t(Offset));
  return addressAt(S.Space, decodeSourceCode(S.Code));
}

/// Calls Add with each operand of the slot and its precision.
void decodeSlot(uint32_t Arch, ISAType Type, const Slot &S, bool IsSource,
                llvm::function_ref<void(ISAOperandValue, ISAPrecision)> Add) {
  constexpr ISARegisterRef A1 = {ISARegisterFile::Address, false, 1};
  ISAPrecision Full = ISAPrecision::Full;
  switch (S.Form) {
  case LdstOperandForm::None:
    return;
  case LdstOperandForm::Register:
    // An immediate in a source slot is the number in Code. In a destination slot it becomes an
    // empty operand, which still takes its place in the list.
    if (!S.IsImmediate)
      return Add(decodeSourceCode(S.Code), S.Precision);
    // The assembler takes no half immediates here.
    return Add(IsSource ? ISAOperandValue(ISAOperandValue::Integer, S.Code) : ISAOperandValue(),
               Full);
  case LdstOperandForm::ConstantOrRegister:
    return Add(S.HasOffset ? decodeSourceCode(S.Code) : constantRegister(S.Code), S.Precision);
  case LdstOperandForm::BaseAndData:
    // Bit 4 of High selects a constant register here too, but its number has just the bits of
    // Base.
    Add(addressAt(S.Space, S.High & 16 ? constantRegister(S.Base) : decodeSourceCode(S.Base)),
        Full);
    return Add(decodeSourceCode(S.Code), S.Precision);
  case LdstOperandForm::Address:
    return Add(decodeAddress(S), Full);
  case LdstOperandForm::AddressAndRegister:
    Add(decodeAddress(S), Full);
    // This is the case in which decodeAddress uses Code and High alone, which leaves Base free to
    // name a register. With an offset, Base is already part of the address.
    if (S.IsImmediate && !S.HasOffset)
      Add(decodeSourceCode(S.Base), Full);
    return;
  case LdstOperandForm::IndexedAddress:
    return Add(decodeLdstIndexedAddress(Arch, Type, S), Full);
  case LdstOperandForm::ConstantFileAddress:
    // Relative to a1 the offset is 0 and Code isn't used. Otherwise Base gives four bits above
    // Code: 2 and 16 make 528.
    return Add(S.HasOffset ? addressAt(S.Space, A1)
                           : addressAt(S.Space, int32_t((S.Base & 15) << 8 | S.Code)),
               Full);
  case LdstOperandForm::A1Address: {
    // Unlike the form above, the upper four bits come from High, and the number also counts when
    // a1 is the base. It is not sign-extended.
    int32_t Offset = (S.High & 15) << 8 | S.Code;
    return Add(S.HasOffset ? addressAt(S.Space, A1, Offset) : addressAt(S.Space, Offset), Full);
  }
  }
}

//===----------------------------------------------------------------------===//
// The word
//===----------------------------------------------------------------------===//

/// Reads one word. The steps run in the order of decode().
class LdstDecoder {
public:
  explicit LdstDecoder(ISAInstruction &Instruction)
      : Instruction(Instruction), Word(Instruction.word), Arch(Instruction.arch),
        Generation(getGeneration(Arch)), Row(findWord(Arch, Word)), Shape(Row.Shape),
        Has(Shape.Has) {}

  // The order matters. decodeType sets the type and the data precision, and decodeModifiers the
  // space, which the slots need. The operand steps then append in the order of the operand lists.
  // The modifiers are stored last, because decodeModeSource still writes to them.
  void decode() {
    Instruction.opcode = Row.Opcode;
    decodeType();
    decodeModifiers();
    decodeFirstSlot();
    if (Has & dstRegisterForm)
      addDst(decodeSourceCode(DstBase.get(Word)), ISAPrecision::Full);
    decodeSecondSlot();
    if (Shape.Form3)
      decodeThirdSource();
    if (Has & hasModeSource)
      decodeModeSource();
    Instruction.modifiers = Modifiers;
  }

private:
  void decodeType();
  void decodeModifiers();
  void decodeFirstSlot();
  void decodeSecondSlot();
  void decodeThirdSource();
  void decodeModeSource();

  void addDst(ISAOperandValue Value, ISAPrecision Precision) {
    Instruction.dsts.push_back(destination(Value, Precision));
  }
  void addSrc(ISAOperandValue Value, ISAPrecision Precision = ISAPrecision::Full) {
    Instruction.srcs.push_back(source(Value, Precision));
  }

  // These members are initialized in the order in which they stand here, and later ones use
  // earlier ones: Row needs Arch and Word, Shape needs Row, and Has and Space2 need Shape.
  ISAInstruction &Instruction;
  uint64_t Word;
  uint32_t Arch;
  Generations Generation;
  const LdstWord &Row;
  const LdstShape &Shape;
  uint32_t Has;
  ISALdstModifiers Modifiers;
  ISAPrecision DataPrecision = ISAPrecision::Full;
  ISASpace Space2 = Shape.Space2;
};

void LdstDecoder::decodeType() {
  const uint32_t Code = Type.get(Word);
  // The test of the size comes first and guards the index, so codes 6 and 7 count as unusual. If
  // the type isn't named, Modifiers keeps its default and the data is full.
  const bool IsUnusual = Code >= std::size(TypeField) || TypeField[Code] != ISAType::U32;
  if (!(Has & typeFromBits) && !(Has & unusualType && IsUnusual))
    return;
  if (Code < 6) {
    Modifiers.type = TypeField[Code];
    // In TypeField the odd codes are the types of 32 bits, so the low bit is the precision: code
    // 3, U32, is full and code 4, S16, is half.
    DataPrecision = precision(Code & 1);
    return;
  }
  bool IsWide = Has & wideTypes;
  if (Code == 6)
    Modifiers.type = IsWide ? ISAType::U64 : ISAType::U8;
  else
    Modifiers.type = IsWide ? ISAType::S64 : ISAType::S8;
  // Types of 64 bits use full registers, those of 8 bits half ones.
  DataPrecision = precision(IsWide);
}

void LdstDecoder::decodeModifiers() {
  using M = ISALdstModifiers;
  if (Has & widthFromBits) {
    uint32_t Code = ShuffleWidth.get(Word);
    // Codes 1 and 2 are the widths 4 and 8; other codes give 0.
    Modifiers.width = Code == 1 || Code == 2 ? 4 * Code : 0;
  }
  if (Has & spaceFromBits) {
    constexpr ISASpace Spaces[] = {ISASpace::L, ISASpace::G, ISASpace::Gen, ISASpace::Unknown};
    // The space is named in the modifiers and also used for the address in the second slot.
    Modifiers.space = Space2 = Spaces[MemorySpace.get(Word)];
  }
  // Relies on the space read just above. Local memory gets no scope, nor does an unknown space.
  if (Has & scopeFromBit0 && Space2 != ISASpace::L && Space2 != ISASpace::Unknown)
    Modifiers.scope = Scope.get(Word) ? M::Gpu : M::Soc;
  // Kite has one way to reach generic memory. It has no name, and the assembler takes none.
  if (Modifiers.scope == M::Gpu && Space2 == ISASpace::Gen && !(Generation & SinceLoon))
    Modifiers.scope = M::NoScope;
  if (Has & nFromBit0) // Kite doesn't read the bit; it must not be lost
    Modifiers.n = Packed.get(Word);
  if (Has & typingFromBit11)
    Modifiers.typing = Typed.get(Word) ? M::Typed : M::Untyped;
  if (Has & dimensionsFromBits)
    Modifiers.dimensions = Dimension.get(Word) + 1;
  if (Has & packingFromBit0 || (Has & packingSinceLoon && Generation & SinceLoon))
    Modifiers.packing = Packed.get(Word) ? M::Packed : M::Unpacked;
  else if (Has & packingSinceLoon &&
           Packed.get(Word)) // Kite doesn't read the bit; it must not be lost
    Modifiers.packing = M::Packed;
  if (Has & unusualFromBits) {
    // Names what departs from the usual form: a set typing bit and a clear packing bit leave no
    // name. The steps above name both states.
    Modifiers.typing = Typed.get(Word) ? M::NoTyping : M::Untyped;
    Modifiers.packing = Packed.get(Word) ? M::Packed : M::NoPacking;
    Modifiers.rck = Rck.get(Word);
  }
  // The high part goes directly above the low one, by the width of that field.
  if (Has & offsetFromBits && HasOffset.get(Word))
    Modifiers.offset = OffsetLow.get(Word) | OffsetHigh.get(Word) << OffsetLow.Width;
  if (Has & rckFromBit40)
    Modifiers.rck = Rck.get(Word);
  // The field holds one less than the count, so 0 means 1.
  if (Has & countFromBits)
    Modifiers.count = Count.get(Word) + 1;
  if (Has & wideCount)
    Modifiers.count = WideCount.get(Word) + 1;
  if (Has & vlFromBits)
    Modifiers.vl = VectorLength.get(Word);
  if (Has & componentFromBits)
    Modifiers.component = Component.get(Word);
}

void LdstDecoder::decodeFirstSlot() {
  Slot S;
  S.Form = Shape.Form1;
  S.Space = Shape.Space1;
  S.Precision = Has & firstFull ? ISAPrecision::Full : DataPrecision;
  S.IsImmediate = !(Has & firstImmediateOff) && DstImmediate.get(Word);
  S.HasOffset = Has & firstOffsetOn || DstOffset.get(Word);
  S.Base = DstBase.get(Word);
  S.Code = Dst.get(Word);
  // The base field of the other slot is the offset here. The second slot does the same with
  // DstBase.
  S.Extra = SrcBase.get(Word);
  S.High = Has & firstNoHighOffset ? 0 : High.get(Word);

  bool IsSource = Has & firstIsSource;
  decodeSlot(Arch, Modifiers.type, S, IsSource, [&](ISAOperandValue Value, ISAPrecision Precision) {
    IsSource ? addSrc(Value, Precision) : addDst(Value, Precision);
  });
}

void LdstDecoder::decodeSecondSlot() {
  Slot S;
  S.Form = Shape.Form2;
  // Not Shape.Space2, which decodeModifiers may have replaced.
  S.Space = Space2;
  S.Precision = DataPrecision;
  // secondImmediateOn wins over secondImmediateOff and over the bit of the word.
  S.IsImmediate =
      Has & secondImmediateOn || (!(Has & secondImmediateOff) && SrcImmediate.get(Word));
  S.HasOffset = Has & secondOffsetOn || SrcOffset.get(Word);
  S.Base = SrcBase.get(Word);
  S.Code = Src.get(Word);
  S.Extra = DstBase.get(Word);
  S.High = Has & secondNoHighOffset ? 0 : High.get(Word);
  decodeSlot(Arch, Modifiers.type, S, true,
             [&](ISAOperandValue Value, ISAPrecision Precision) { addSrc(Value, Precision); });
}

void LdstDecoder::decodeThirdSource() {
  // Kite and Loon read a full register whatever the bit says. Since Oriole a clear bit means half,
  // if the shape asks for it.
  bool IsHalf =
      Has & thirdPrecisionFromBit21 && Generation & SinceOriole && !FullCoordinates.get(Word);
  ISAPrecision Precision = precision(!IsHalf);
  // Form 2 is always a register.
  if (Shape.Form3 == 2 || !Src1Immediate.get(Word))
    return addSrc(decodeSourceCode(Src1.get(Word)), Precision);

  uint32_t Value = Src1.get(Word);
  if (Shape.Form3 == 4)
    ++Value;
  else if (Shape.Form3 != 1)
    Value = ElementCount.get(Word);
  addSrc({ISAOperandValue::Integer, Value}, Precision);
  // Changes the source that was just added. A register has returned above, so the flag belongs to
  // the count of form 3 alone.
  Instruction.srcs.back().nSH = Shape.Form3 == 3 && NonSharing.get(Word);
}

void LdstDecoder::decodeModeSource() {
  uint32_t Code = Descriptor.get(Word);
  // Such a shape has a plain register as its descriptor, and mode and base keep their defaults.
  if (!(Has & modeFromBits))
    return addSrc(decodeSourceCode(Code));

  // Before Oriole the wide bit is ignored and the base comes from the shorter field's name, Base.
  bool IsWide = isSince(Arch, Oriole) && HasWideBase.get(Word);
  Modifiers.mode = Mode.get(Word);
  Modifiers.base = (IsWide ? WideBase : Base).get(Word);
  // The low two bits say what the descriptor is: 0 a number, 1 and 2 a register, 3 nothing, for
  // which an empty source is still added. Mode 4 therefore reads a number too, and its higher bit
  // survives in Modifiers.mode.
  switch (Modifiers.mode & 3) {
  case 0:
    return addSrc({ISAOperandValue::Integer, Code});
  case 3:
    return addSrc({});
  default:
    return addSrc(decodeSourceCode(Code));
  }
}

} // namespace

void decodeLdstInstruction(ISAInstruction &Instruction) { LdstDecoder(Instruction).decode(); }

} // namespace zgpu::decoder
