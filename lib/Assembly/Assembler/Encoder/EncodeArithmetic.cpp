//===- EncodeArithmetic.cpp - Words with one to three sources -------------===//

#include "Assembly/Assembler/Encoder/ClassEncoders.h"

using namespace llvm;

namespace zgpu::assembly {

// Turns parsed arithmetic, elementary function and matrix instructions into the bits of their
// 64-bit words. Each public encoder reads the opcode and fixed properties from the descriptor in
// the context, takes the operands from the fields, and joins shifted bit fields by OR. The one-
// and two-source forms and the elementary functions share encodeAluSource, while three-source
// instructions have a shorter source field and a path of their own. No state is kept between
// calls. The operands have to fit the descriptor beforehand, because the code takes variant
// members and optional values on trust of that agreement.
static bool isHalf(Precision P) { return P == Precision::Half; }

/// Does the result go where a precision means something?
static bool hasPrecision(const RegisterRef &Destination) {
  // encodeAlu2Precisions asks this before it compares precisions. Without it, a predicate or dummy
  // destination whose precision differs from that of source 0 would set the conversion bit.
  return Destination.file != RegisterFile::Predicate &&
         Destination.file != RegisterFile::UniformPredicate &&
         Destination.file != RegisterFile::Dummy;
}

//===----------------------------------------------------------------------===//
// One or two sources, elementary functions
//===----------------------------------------------------------------------===//

/// The 16 bits of a source: 12 for what it is, 2 for its kind, 2 for what is done to it.
static uint64_t encodeAluSource(const EncoderContext &Context, const SourceOperand &Source,
                                SourceModifier Modifier) {
  using namespace isa::alu2;
  // The modifier applies to registers, constants and immediates alike, so it goes in before the
  // branches, which only add to it.
  uint64_t Bits = Src0Modifiers.put(uint64_t(Modifier));
  if (const RegisterRef *Register = Source.getRegister()) {
    // Only a constant with a direct number gets the kind Constant. One that is addressed
    // relatively gets the kind Register, the same as other registers.
    bool IsConstant = Register->file == RegisterFile::Constant && !Register->relative;
    return Bits | Src0.put(encodeRegisterOperand(Context, *Register)) |
           Src0Kind.put(
               uint64_t(IsConstant ? isa::SourceKind::Constant : isa::SourceKind::Register)) |
           isa::source::Last.put(Source.last);
  }
  Bits |= Src0Kind.put(uint64_t(isa::SourceKind::Immediate));
  // The mask keeps an integer below the FullConstant marker that a float constant carries. A
  // negative number stays in two's complement, cut to that width: -1 gives FullConstant - 1.
  if (Source.isInteger())
    return Bits | (uint32_t(std::get<int32_t>(Source.value)) & (isa::source::FullConstant - 1));
  // A float is stored as the code of its constant, not as its value. The marker beside it follows
  // the precision of the source.
  return Bits | std::get<FloatConstant>(Source.value).code |
         (isHalf(Source.precision) ? isa::source::HalfConstant : isa::source::FullConstant);
}

// The result lies at the place of source 0; encodeAlu2 shifts it for source 1. A missing (high)
// counts as false.
static uint64_t encodeAlu2Source(const EncoderContext &Context, const Alu2Source &Source) {
  // (high) has the bit of the negation.
  uint64_t High = Source.high.value_or(false) ? BitField{14}.mask() : 0;
  return encodeAluSource(Context, Source, Source.modifier) | High;
}

/// The bits that tell precisions. The sources decide; the destination can be converted.
static uint64_t encodeAlu2Precisions(const ALU2Attributes &Attributes, const Alu2Fields &Fields) {
  using namespace isa::alu2;
  // The flat form has one precision bit, and it describes the destination. The return comes first
  // so that neither source precisions nor a conversion are written.
  if (Attributes.flatForm)
    return Flat.mask() | Full.put(!isHalf(Fields.dstPrecision));
  // For example, a full source 0 with a half destination gives Full = 1 and DstConvert = 1; half
  // to half gives 0 and 0.
  bool Converts = !Attributes.fixedDestinationPrecision && hasPrecision(Fields.dst) &&
                  Fields.dstPrecision != Fields.src0.precision;
  // Each source has its own bit here and no conversion is written. Source 1 is read without a
  // test, so the attribute demands two sources.
  if (Attributes.mixedPrecisionSources)
    return Src0Half.put(isHalf(Fields.src0.precision)) |
           Src1Half.put(isHalf(Fields.src1->precision));
  return Full.put(!isHalf(Fields.src0.precision)) | DstConvert.put(Converts);
}

uint64_t encodeAlu2(const EncoderContext &Context, const Alu2Fields &Fields) {
  using namespace isa::alu2;
  const auto &Attributes = Context.Descriptor.get<ALU2Attributes>();
  // The nop count is split over the repeat bits of the sources: 1 sets Src0Repeat, 2 sets
  // Src1Repeat, 3 sets both. The repeat flags of the operands are ORed into the same bits below,
  // so the two uses would mix in one word.
  uint64_t Word = isa::alu2::Opcode.put(Attributes.opcode) |
                  Dst.put(encodeRegisterNumber(Fields.dst)) |
                  Saturate.put(Fields.clamp || Fields.sat) | ShrOrEi.put(Fields.shr || Fields.ei) |
                  Repeat.put(Fields.repeatCount) | Src0Repeat.put(Fields.nopCount & 1) |
                  Src1Repeat.put(Fields.nopCount >> 1) | isa::Ss.put(Fields.ss) |
                  isa::Ul.put(Fields.ul) | encodeAlu2Precisions(Attributes, Fields);

  uint64_t Src0Bits = encodeAlu2Source(Context, Fields.src0);
  Word |= Src0Bits | Src0Repeat.put(Fields.src0.repeatApplies);
  // Source 1 has the layout of source 0, moved up by Src1.First. If it is missing, its field stays
  // zero, except where the table asks for a duplicate and the program has the workaround on: then
  // the operand bits of source 0 are written twice, without its repeat flag.
  if (Fields.src1)
    Word |= encodeAlu2Source(Context, *Fields.src1) << Src1.First |
            Src1Repeat.put(Fields.src1->repeatApplies);
  else if (Attributes.duplicateSource0 && Context.Program.erratumWorkaround)
    Word |= Src0Bits << Src1.First;

  if (Fields.comparisonMode)
    Word |= Condition.put(*Fields.comparisonMode);
  if (Attributes.minMax3SrcMode)
    Word |= MinMax.put(uint64_t(*Attributes.minMax3SrcMode));
  if (Attributes.packedMinMaxMode)
    Word |= PackedMax.put(*Attributes.packedMinMaxMode);
  return Word;
}

// The source has the same layout as source 0 of encodeAlu2. Here each difference in precision sets
// DstConvert, whatever file the destination is in.
uint64_t encodeEfu(const EncoderContext &Context, const EfuFields &Fields) {
  using namespace isa::efu;
  return isa::efu::Opcode.put(Context.Descriptor.get<EFUAttributes>().opcode) |
         Dst.put(encodeRegisterNumber(Fields.dst)) |
         encodeAluSource(Context, Fields.src, Fields.src.modifier) |
         Repeat.put(Fields.repeatCount) | SrcRepeat.put(Fields.src.repeatApplies) |
         isa::Ss.put(Fields.ss) | Full.put(!isHalf(Fields.src.precision)) |
         DstConvert.put(Fields.dstPrecision != Fields.src.precision);
}

//===----------------------------------------------------------------------===//
// Three sources
//===----------------------------------------------------------------------===//

/// The twelve bits of source 0 or 2.
static uint64_t encodeAlu3Source(const EncoderContext &Context, const Alu3Source &Source,
                                 ALU3ImmediateMode Mode) {
  if (const RegisterRef *Register = Source.getRegister())
    return encodeRegisterOperand(Context, *Register) | isa::source::Last.put(Source.last);
  if (const auto *Constant = std::get_if<FloatConstant>(&Source.value))
    return Constant->code | (isHalf(Source.precision) ? isa::source::ShortHalfConstant
                                                      : isa::source::ShortFullConstant);
  uint32_t Value = std::get<int32_t>(Source.value);
  // In Unsigned12 mode the number fills the field, so -1 becomes 0xFFF. Otherwise eight bits
  // remain beside the marker, and -1 becomes 0xFF with ShortInteger.
  return Mode == ALU3ImmediateMode::Unsigned12 ? Value & 0xFFF
                                               : isa::source::ShortInteger | (Value & 0xFF);
}

/// A constant register, or an immediate that fills the whole field.
static bool hasConstantBit(const Alu3Source &Source, ALU3ImmediateMode Mode) {
  if (const RegisterRef *Register = Source.getRegister())
    return Register->file == RegisterFile::Constant && !Register->relative;
  // Without a register the mode alone decides; the value isn't looked at.
  return Mode == ALU3ImmediateMode::Unsigned12;
}

static uint64_t encodeAlu3Destination(const ALU3Attributes &Attributes, const Alu3Fields &Fields) {
  using namespace isa::alu3;
  // A datatype pair replaces the conversion bit by two bits, one for each side, that are set for
  // F32 and clear for other types.
  if (Fields.datatypePair)
    return WmmDstFull.put(Fields.datatypePair->destination == Datatype::F32) |
           WmmSrcFull.put(Fields.datatypePair->source == Datatype::F32);
  // The destination's own precision in the table wins over that of the sources. With only a half
  // source precision there, a full destination sets DstConvert; with neither, only
  // forceDestinationConvert can set it.
  auto Natural = Attributes.destinationPrecision ? Attributes.destinationPrecision
                                                 : Attributes.sourcePrecision;
  return DstConvert.put(Attributes.forceDestinationConvert ||
                        (Natural && *Natural != Fields.dstPrecision));
}

uint64_t encodeAlu3(const EncoderContext &Context, const Alu3Fields &Fields) {
  using namespace isa::alu3;
  const auto &Attributes = Context.Descriptor.get<ALU3Attributes>();
  const ALU3ImmediateMode Mode = Attributes.immediateMode;
  const auto &[First, Second, Third] = Fields.sources;
  // With mixed precisions the modifier bit of a source also tells that it is half, so the bit has
  // two meanings and the opcode must settle which one holds.
  auto HasModifier = [&](const Alu3Source &Source) {
    return Source.modifier || (Attributes.mixedPrecisionSources && isHalf(Source.precision));
  };
  bool IsWideShift = Attributes.shiftGroup && Attributes.sourcePrecision == Precision::Full;

  // Source 1 has to be a register: it has no immediate form and no constant bit. As in encodeAlu2,
  // the nop count uses the repeat bits of sources 0 and 1; that of source 2 has no part in it.
  return isa::alu3::Opcode.put(Attributes.opcode) | SecondSet.put(Attributes.additionalOpcode) |
         Dst.put(encodeRegisterNumber(Fields.dst)) | encodeAlu3Destination(Attributes, Fields) |
         Saturate.put(Fields.saturate) | Accumulate.put(Attributes.accumulate) |
         Wide.put(IsWideShift) | Repeat.put(Fields.repeatCount) |
         MixedTypes.put(Fields.datatypeTriple.value_or(0)) | isa::Ss.put(Fields.ss) |
         isa::Ul.put(Fields.ul) | Src0Repeat.put(First.repeatApplies || Fields.nopCount & 1) |
         Src1Repeat.put(Second.repeatApplies || Fields.nopCount & 2) |
         Src2Repeat.put(Third.repeatApplies) | Src0.put(encodeAlu3Source(Context, First, Mode)) |
         Src0Constant.put(hasConstantBit(First, Mode)) | Src0Modifier.put(HasModifier(First)) |
         Src1.put(encodeRegisterNumber(std::get<RegisterRef>(Second.value))) |
         Src1Modifier.put(HasModifier(Second)) | Src2.put(encodeAlu3Source(Context, Third, Mode)) |
         Src2Constant.put(hasConstantBit(Third, Mode)) | Src2Modifier.put(HasModifier(Third));
}

//===----------------------------------------------------------------------===//
// The matrix unit
//===----------------------------------------------------------------------===//

static uint64_t encodeMatrixType(const MatrixFields &Fields) {
  // The types of eight-bit floats count down.
  static constexpr uint8_t WmmaCodes[] = {0, 1, 2, 3, 7, 6, 5, 4};
  // The wmma type wins over the memory type, and with neither the field is 0. The table turns 4
  // into 7 and 7 into 4; an index must stay below 8.
  return isa::matrix::Type.put(Fields.wmmaDatatype ? WmmaCodes[*Fields.wmmaDatatype]
                                                   : Fields.memoryDatatype.value_or(0));
}

uint64_t encodeMatrix(const EncoderContext &Context, const MatrixFields &Fields) {
  using namespace isa::matrix;
  const auto &Attributes = Context.Descriptor.get<MALUAttributes>();
  // One RowMajor bit serves the destination and source 0, and either one sets it. An operand that
  // isn't a GPR never does.
  auto IsRowMajorGpr = [](const MatrixOperand &Operand) {
    return Operand.isGpr && !Operand.columnMajor;
  };
  uint64_t Word = isa::matrix::Opcode.put(Attributes.opcode) |
                  Accumulate.put(Attributes.accumulate) | ShapeM.put(uint64_t(Fields.shapeM)) |
                  ShapeN.put(uint64_t(Fields.shapeN)) | encodeMatrixType(Fields) |
                  Saturate.put(Fields.saturate) | isa::Ss.put(Fields.ss) |
                  Dst.put(Fields.dst.number) | Src0.put(Fields.src0.number) |
                  Folded.put(Fields.folded || Fields.src0.folded) |
                  RowMajor.put(IsRowMajorGpr(Fields.dst) || IsRowMajorGpr(Fields.src0));
  // Source 1 has its own bits, and its order bit has the opposite sense: it is set for
  // column-major, without asking for a GPR.
  if (Fields.src1)
    Word |= Src1.put(Fields.src1->number) | Src1Folded.put(Fields.src1->folded) |
            Src1ColumnMajor.put(Fields.src1->columnMajor);
  // Source 2 is a number in two pieces: what doesn't fit in Src2Low goes to Src2High.
  if (Fields.src2)
    Word |= Src2Low.put(*Fields.src2) | Src2High.put(*Fields.src2 >> Src2Low.Width);
  return Word;
}

} // namespace zgpu::assembly
