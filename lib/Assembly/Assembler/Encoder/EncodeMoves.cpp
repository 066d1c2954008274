//===- EncodeMoves.cpp - Words of moves and of flow control ---------------===//

#include "Assembly/Assembler/Encoder/ClassEncoders.h"

using namespace llvm;

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// Moves
//===----------------------------------------------------------------------===//

static uint64_t getTypeCode(Datatype Type) {
  // Signed, unsigned and float types come in pairs in which the odd code is the wider type: F16 is
  // 0, F32 is 1. encodeMov asks for both datatypes before it looks at the form, so even a move
  // without a source needs types that have a code.
  switch (Type) {
  case Datatype::F16:
    return 0;
  case Datatype::F32:
    return 1;
  case Datatype::U16:
    return 2;
  case Datatype::U32:
    return 3;
  case Datatype::S16:
    return 4;
  case Datatype::S32:
    return 5;
  case Datatype::S8_16:
    return 6;
  case Datatype::S8_32:
    return 7;
  case Datatype::U8:
  case Datatype::S8:
    break;
  }
  llvm_unreachable("Moves don't have this datatype");
}

/// swz, gat and sct: the operands behind the first destination fill bytes.
static uint64_t encodeRegisterList(const MovFields &Fields) {
  using namespace isa::mov;
  // The order fixes the slots: source, further sources, then the destinations from the second on.
  // Two sources and two destinations fill three slots, since encodeMov puts the first destination
  // into Dst.
  SmallVector<RegisterRef, 4> Registers = {std::get<RegisterRef>(Fields.source)};
  Registers.append(Fields.furtherSources.begin(), Fields.furtherSources.end());
  Registers.append(Fields.destinations.begin() + 1, Fields.destinations.end());

  uint64_t Word = 0;
  // The number is widened before the shift, so that a later slot isn't cut at 32 bits.
  for (size_t I = 0; I < Registers.size(); ++I)
    Word |= uint64_t(encodeRegisterNumber(Registers[I])) << (I * Register0.Width);
  return Word;
}

// Types that aren't listed count as half, S8_16 among them, while S8_32 is full.
static bool isHalf(Datatype Type) {
  return Type != Datatype::F32 && Type != Datatype::U32 && Type != Datatype::S32 &&
         Type != Datatype::S8_32;
}

static uint64_t encodeMoveSource(const EncoderContext &Context, const MovFields &Fields) {
  using namespace isa::mov;
  // A bounded move has its immediate in another field, because encodeMov adds the two bounds to
  // the word. For a half type only 16 bits are kept: 0xFFFFFFFE becomes 0xFFFE.
  if (const auto *Bits = std::get_if<uint32_t>(&Fields.source))
    return SrcKind.put(uint64_t(isa::SourceKind::Immediate)) |
           (Fields.lowerBound ? SrcOfBounded : Src)
               .put(isHalf(Fields.sourceDatatype) ? uint16_t(*Bits) : *Bits);
  const auto &Register = std::get<RegisterRef>(Fields.source);
  // As in arithmetic, a relative constant gets the kind Register.
  bool IsConstant = Register.file == RegisterFile::Constant && !Register.relative;
  return SrcKind.put(uint64_t(IsConstant ? isa::SourceKind::Constant : isa::SourceKind::Register)) |
         encodeRegisterOperand(Context, Register) | isa::source::Last.put(Fields.last);
}

uint64_t encodeMov(const EncoderContext &Context, const MovFields &Fields) {
  using namespace isa::mov;
  const auto &Attributes = Context.Descriptor.get<MOVAttributes>();
  const RegisterRef &Destination = Fields.destinations.front();
  // A relative destination gives its plain number and sets RelativeDst. That bit is also set for
  // instructions with range bounds, and SrcRepeat for the u form, without any flag on the operand.
  uint64_t Word =
      isa::mov::Opcode.put(Attributes.opcode) |
      Dst.put(Destination.relative ? Destination.number : encodeRegisterNumber(Destination)) |
      RelativeDst.put(Destination.relative || Attributes.hasRangeBounds) |
      SrcType.put(getTypeCode(Fields.sourceDatatype)) |
      DstType.put(getTypeCode(Fields.destinationDatatype)) | Sat.put(Fields.saturate) |
      Rounding.put(uint64_t(Fields.roundingMode)) | Repeat.put(Fields.repeatCount) |
      SrcRepeat.put(Fields.sourceRepeat || Attributes.uForm) | isa::Ss.put(Fields.ss) |
      isa::Ul.put(Fields.ul) | MaskWidth.put(Fields.maskWidth.value_or(0));
  if (Attributes.requiresMaskWidth)
    return Word; // movmsk has no source
  // These forms use the source bits for their register list, so they must return before
  // encodeMoveSource.
  if (Attributes.swizzleMode)
    return Word | RegisterList.put(uint64_t(*Attributes.swizzleMode)) | encodeRegisterList(Fields);

  Word |= encodeMoveSource(Context, Fields);
  // The lower bound stands for both: the upper one is read without a test of its own.
  if (Fields.lowerBound)
    Word |= LowerBound.put(*Fields.lowerBound) | UpperBound.put(*Fields.upperBound);
  // Lane 0 still sets HasLane, since presence is tested and not the value. With a0 the number is
  // normally absent and Lane stays 0.
  if (Fields.laneId || Fields.laneIdIsA0)
    Word |=
        HasLane.mask() | LaneFromA0.put(Fields.laneIdIsA0) | Lane.put(Fields.laneId.value_or(0));
  return Word;
}

//===----------------------------------------------------------------------===//
// Flow control
//===----------------------------------------------------------------------===//

static uint64_t encodeTarget(const EncoderContext &Context, const FlowTarget &To) {
  using namespace isa::flow;
  if (const auto *Distance = std::get_if<int32_t>(&To))
    return Target.put(uint32_t(*Distance));
  // The distance counts from this instruction: a label at 3 seen from 5 gives -2, which wraps
  // round as an unsigned number, just as a negative distance does above.
  if (const auto *Label = std::get_if<std::string>(&To))
    return Target.put(Context.Program.labels.lookup(*Label) - Context.Index);
  // Of the remaining targets only the register one sets a bit; no target at all gives zero.
  return TargetKind.put(std::holds_alternative<PcRegTarget>(To));
}

uint64_t encodeFlow(const EncoderContext &Context, const FlowFields &Fields) {
  using namespace isa::flow;
  const auto &Attributes = Context.Descriptor.get<FLOWAttributes>();
  uint64_t Word = OpcodeLow.put(Attributes.opcode) | OpcodeHigh.put(Attributes.extendedOpcode) |
                  encodeTarget(Context, Fields.target) | Eolm.put(Fields.eolm) |
                  Eogm.put(Fields.eogm) | Eostsc.put(Fields.eostsc) | Eq.put(Fields.eq) |
                  Repeat.put(Fields.repeatCount) | Tl.put(Fields.tl) | Fl.put(Fields.fl) |
                  isa::Ss.put(Fields.ss) | StateBit.put(Fields.stateBit.value_or(0)) |
                  ForceMask.put(Attributes.forceMaskMode) | Sp.put(Attributes.spForm) |
                  Multi.put(Attributes.multiMode.value_or(0)) |
                  ClusterWidth.put(Fields.clusterWidth.value_or(0));
  if (Attributes.branchKind)
    Word |= isa::flow::BranchKind.put(uint64_t(*Attributes.branchKind));
  // Without a predicate the field stays zero, the same bits as predicate 0 not inverted. At most
  // two predicates are written.
  if (!Fields.predicates.empty())
    Word |= Predicate.put(Fields.predicates[0].number) |
            PredicateInverted.put(Fields.predicates[0].invert);
  if (Fields.predicates.size() > 1)
    Word |= Predicate2.put(Fields.predicates[1].number) |
            Predicate2Inverted.put(Fields.predicates[1].invert);
  return Word;
}

} // namespace zgpu::assembly
