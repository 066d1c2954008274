//===- Expansion.cpp - One line for each step of an instruction -----------===//
//
// A repeated instruction, a gather, a swizzle or a scatter does several things
// at once. A listing can show them one by one:
//
//   (rpt1) add.f r0.x, (r)r1.x, r2.x;  =>  add.f r0.x, r1.x, r2.x;
//                                          add.f r0.y, r1.y, r2.x;
//
// All steps read their registers before any of them writes. So the steps are
// shown only when none reads what an earlier one writes.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/Listing.h"
#include "ShaderObject/InstructionWord.h"
#include <utility>

namespace zgpu {

using assembly::Opcode;

//===----------------------------------------------------------------------===//
// Do the steps depend on each other?
//===----------------------------------------------------------------------===//

namespace {

/// Components that an operand touches, and how far they move with each step.
struct Range {
  int32_t Low;
  int32_t High;
  int32_t Step;
};

/// Full registers counted in halves. Uniform registers begin at 192 in both.
void countInHalves(Range &R, ISARegisterFile File) {
  if (R.Step)
    R.Step = 2;
  if (File == ISARegisterFile::Gpr) {
    R.Low *= 2;
    R.High *= 2;
  } else if (File == ISARegisterFile::Uniform) {
    R.Low = 2 * R.Low - int32_t(isa::FirstUniform);
    R.High = 2 * R.High - int32_t(isa::FirstUniform);
  }
}

enum class Overlap { No, Yes, Compare };

/// Brings both ranges to one unit, or says the answer where the registers alone decide.
Overlap prepare(const ISADstOperand &Dst, Range &DstRange, const ISASrcOperand &Src,
                Range &SrcRange) {
  if (Dst.value.tag != ISAOperandValue::Register || Src.value.tag != ISAOperandValue::Register ||
      Dst.value.reg.file != Src.value.reg.file)
    return Overlap::No;
  if (Dst.value.reg.relative || Src.value.reg.relative)
    return Overlap::Yes;
  if (Dst.precision != Src.precision)
    countInHalves(Dst.precision == ISAPrecision::Full ? DstRange : SrcRange, Dst.value.reg.file);
  return Overlap::Compare;
}

/// Does one step that writes Dst change what another one reads from Src?
bool overlapsISAOperand(const ISADstOperand &Dst, const ISASrcOperand &Src) {
  Range D = {Dst.value.reg.number, Dst.value.reg.number + 1, 0};
  Range S = {Src.value.reg.number, Src.value.reg.number + 1, 0};
  Overlap Known = prepare(Dst, D, Src, S);
  if (Known != Overlap::Compare)
    return Known == Overlap::Yes;
  return D.Low < S.High && S.Low < D.High;
}

/// The same for Steps steps after the one numbered Start, where either side can advance.
bool overlapsISARepeat(uint32_t Start, uint32_t Steps, const ISADstOperand &Dst, bool DstAdvances,
                       const ISASrcOperand &Src, bool SrcAdvances) {
  if (!Steps || (!DstAdvances && !SrcAdvances))
    return false;
  auto MakeRange = [&](int32_t Number, bool Advances) -> Range {
    return {Number + int32_t(Advances ? Start : 0), Number + int32_t(Advances ? Steps + 1 : 1),
            Advances};
  };
  Range D = MakeRange(Dst.value.reg.number, DstAdvances);
  Range S = MakeRange(Src.value.reg.number, SrcAdvances);
  Overlap Known = prepare(Dst, D, Src, S);
  if (Known != Overlap::Compare)
    return Known == Overlap::Yes;

  if (D.Low >= S.High)
    return false;
  if (!DstAdvances || !SrcAdvances)
    return S.Low + S.Step < D.High - D.Step;
  for (int32_t Step = 1; Step <= int32_t(Steps); ++Step)
    if (S.Low + Step * S.Step < D.Low + Step * D.Step)
      return true;
  return false;
}

//===----------------------------------------------------------------------===//
// The steps
//===----------------------------------------------------------------------===//

/// Only the first step waits, and only the last one ends something.
void keepFlagsOfStep(ISAInstruction &Record, size_t Step, size_t Last) {
  if (Step > 0)
    Record.flags.sy = Record.flags.ss = Record.flags.jp = Record.flags.eolm = Record.flags.eogm =
        false;
  if (Step < Last) {
    Record.flags.ul = Record.flags.eq = false;
    for (ISADstOperand &Dst : Record.dsts)
      Dst.ei = false;
  }
}

void advance(ISASrcOperand &Src, uint32_t Step) {
  if (Src.value.tag == ISAOperandValue::Register)
    Src.value.reg.number += Step;
  else if (Src.value.tag == ISAOperandValue::Integer || Src.value.tag == ISAOperandValue::RawBits)
    Src.value.bits += Step;
}

class Expander {
public:
  Expander(ISAListingContext &Context, const ISAInstruction &Instruction)
      : Records(Context.records), Force(Context.options.forceExpand), Instruction(Instruction) {}

  /// Appends the steps; false when the instruction can't be shown that way.
  bool run() {
    uint32_t Repeats = Instruction.flags.rpt;
    if (Repeats && (Instruction.opcode == Opcode::GETCYCLE || Instruction.opcode == Opcode::NOP))
      return false;
    if (Repeats && unroll(Repeats))
      return true;
    switch (Instruction.opcode) {
    case Opcode::GAT:
      return splitGather();
    case Opcode::SWZ:
      return splitSwizzle();
    case Opcode::SCT:
      return splitScatter();
    default:
      return false;
    }
  }

private:
  bool unroll(uint32_t Repeats) {
    if (!Force)
      for (const ISASrcOperand &Src : Instruction.srcs)
        for (const ISADstOperand &Dst : Instruction.dsts)
          if (overlapsISARepeat(0, Repeats, Dst, true, Src, Src.r))
            return false;
    for (uint32_t Step = 0; Step <= Repeats; ++Step) {
      ISAInstruction Record = Instruction;
      Record.flags.rpt = 0;
      keepFlagsOfStep(Record, Step, Repeats);
      for (ISADstOperand &Dst : Record.dsts)
        if (Dst.value.tag == ISAOperandValue::Register)
          Dst.value.reg.number += Step;
      for (ISASrcOperand &Src : Record.srcs)
        if (std::exchange(Src.r, false))
          advance(Src, Step);
      Records.push_back(std::move(Record));
    }
    return true;
  }

  /// One move of a split.
  void addMove(ISADstOperand Dst, const ISASrcOperand &Src, size_t Step, size_t Last) {
    const auto *Types = std::get_if<ISAMovModifiers>(&Instruction.modifiers);
    assert(Types && "A move of several registers has types");
    bool IsPlain = Types->first == Types->second && !Dst.sat && Dst.rounding == ISARounding::None;
    ISAInstruction Record;
    Record.arch = Instruction.arch;
    Record.flags = Instruction.flags;
    Record.modifiers = Instruction.modifiers;
    Record.opcode = IsPlain ? Opcode::MOV : Opcode::COV;
    Record.dsts.push_back(Dst);
    Record.srcs.push_back(Src);
    keepFlagsOfStep(Record, Step, Last);
    Records.push_back(std::move(Record));
  }

  bool splitGather() {
    const auto &Srcs = Instruction.srcs;
    const ISADstOperand &Dst = Instruction.dsts.front();
    if (!Force)
      for (size_t I = 1; I < Srcs.size(); ++I)
        if (overlapsISARepeat(0, I, Dst, true, Srcs[I], false))
          return false;
    for (size_t I = 0; I < Srcs.size(); ++I) {
      ISADstOperand Element = Dst;
      Element.value.reg.number += I;
      addMove(Element, Srcs[I], I, Srcs.size() - 1);
    }
    return true;
  }

  bool splitSwizzle() {
    const auto &Srcs = Instruction.srcs;
    const auto &Dsts = Instruction.dsts;
    assert(Dsts.size() >= Srcs.size() && "A swizzle has as many destinations as sources");
    if (!Force)
      for (size_t I = 1; I < Srcs.size(); ++I)
        for (size_t J = 0; J < I; ++J)
          if (overlapsISAOperand(Dsts[J], Srcs[I]))
            return false;
    for (size_t I = 0; I < Srcs.size(); ++I)
      addMove(Dsts[I], Srcs[I], I, Srcs.size() - 1);
    return true;
  }

  bool splitScatter() {
    const auto &Dsts = Instruction.dsts;
    const ISASrcOperand &Src = Instruction.srcs.front();
    if (!Force)
      for (size_t I = 0; I + 1 < Dsts.size(); ++I)
        if (overlapsISARepeat(I, Dsts.size() - 1, Dsts[I], false, Src, true))
          return false;
    for (size_t I = 0; I < Dsts.size(); ++I) {
      ISASrcOperand Element = Src;
      Element.value.reg.number += I;
      addMove(Dsts[I], Element, I, Dsts.size() - 1);
    }
    return true;
  }

  std::vector<ISAInstruction> &Records;
  bool Force;
  const ISAInstruction &Instruction;
};

} // namespace

void expandISAInstruction(ISAListingContext &Context, const ISAInstruction &Instruction) {
  Context.records.clear();
  ISAInstruction Step = Instruction;
  uint8_t Nops = std::exchange(Step.flags.nop, 0);
  if (!Expander(Context, Step).run())
    Context.records.push_back(std::move(Step));
  if (!Nops)
    return;
  ISAInstruction Nop;
  Nop.arch = Instruction.arch;
  Nop.opcode = Opcode::NOP;
  Nop.flags.rpt = Nops - 1;
  Nop.modifiers = ISAFlowModifiers();
  Context.records.push_back(std::move(Nop));
}

} // namespace zgpu
