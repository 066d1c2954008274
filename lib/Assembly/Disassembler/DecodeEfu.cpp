//===- DecodeEfu.cpp - Elementary functions and the matrix unit -----------===//
//
// The matrix unit came with Oriole. Its words have a layout of their own: fields
// that name registers hold plain numbers, all others are offsets in the unit's
// memory.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/CategoryDecoders.h"

namespace zgpu::decoder {

// Fills the record for elementary functions, which have one source and one destination, and for
// the transfers and products of the matrix unit. decodeEfuInstruction chooses between three paths
// by opcode and generation. It sets the opcode itself for the matrix paths, while the elementary
// path looks it up in a table. Each path then writes its own modifiers and operands, and the small
// helpers in between serve the matrix paths only.
static void decodeElementary(ISAInstruction &Instruction) {
  using namespace isa::efu;
  // The position in the table is the opcode number, so the order is part of the encoding: 0 is RCP
  // and 8 is RCPH.
  static constexpr assembly::Opcode Opcodes[] = {
      assembly::Opcode::RCP,  assembly::Opcode::RSQ,    assembly::Opcode::LOG2,
      assembly::Opcode::EXP2, assembly::Opcode::SIN,    assembly::Opcode::COS,
      assembly::Opcode::SQRT, assembly::Opcode::SINPB2, assembly::Opcode::RCPH,
      assembly::Opcode::RSQH, assembly::Opcode::LOG2H,  assembly::Opcode::EXP2H};
  uint64_t Word = Instruction.word;
  uint32_t Code = Opcode.get(Word);
  // A number past the table leaves the opcode of the record as it came; the operands are read all
  // the same.
  if (Code < std::size(Opcodes))
    Instruction.opcode = Opcodes[Code];

  bool IsFull = Full.get(Word);
  uint8_t Repeats = Instruction.flags.rpt = Repeat.get(Word);
  Instruction.srcs.push_back(
      decodeAluSource(Instruction.arch,
                      {Src.get(Word), isa::SourceKind(SrcKind.get(Word)), SrcModifiers.get(Word),
                       ModifierStyle::AbsNeg, Repeats && SrcRepeat.get(Word), precision(IsFull)}));
  // DstConvert gives the destination the other precision than the source: a full source then has a
  // half result.
  Instruction.dsts.push_back(destination(decodeResultCode(Dst.get(Word)),
                                         precision(IsFull != bool(DstConvert.get(Word)))));
  Instruction.modifiers = ISAEfuModifiers();
}

//===----------------------------------------------------------------------===//
// The matrix unit
//===----------------------------------------------------------------------===//

using namespace isa::matrix;

static ISAOperandValue matrixAddress(uint32_t Offset) {
  ISAAddress Address;
  Address.space = ISASpace::M;
  Address.offset = int32_t(Offset);
  return Address;
}

// The number isn't passed through decodeSourceCode, as the sources of other words are, because the
// field already is the plain number.
static ISAOperandValue matrixRegister(uint32_t Number) {
  return ISARegisterRef{ISARegisterFile::Gpr, false, int32_t(Number)};
}

static ISAMajor major(bool IsRow) { return IsRow ? ISAMajor::Row : ISAMajor::Column; }
static ISAInterp layout(bool IsFolded) { return IsFolded ? ISAInterp::Folded : ISAInterp::Linear; }

static ISAMatrixShape decodeShape(uint64_t Word) {
  // Codes 0 and 3 both give 0, so the two can't be told apart afterwards.
  static constexpr uint8_t Dimensions[4] = {0, 1, 2, 0};
  ISAMatrixShape Shape;
  Shape.m = Dimensions[ShapeM.get(Word)];
  Shape.n = Dimensions[ShapeN.get(Word)];
  return Shape;
}

/// stm and ldm: between a register and the unit's memory.
static void decodeTransfer(ISAInstruction &Instruction, bool IsLoad) {
  // Codes 3 to 7 get the zero value of ISAType.
  static constexpr ISAType Types[8] = {ISAType::U8, ISAType::U16, ISAType::U32};
  uint64_t Word = Instruction.word;
  ISAMatrixShape Shape = decodeShape(Word);
  Shape.layout = layout(Folded.get(Word));
  Shape.first = Types[Type.get(Word)];
  Instruction.modifiers = ISAEfuModifiers(Shape);

  // A load and a store use the same two fields, but the side that is memory changes. Only the
  // register side gets a major order; the memory side keeps the default.
  ISASrcOperand From =
      source(IsLoad ? matrixAddress(Src0.get(Word)) : matrixRegister(Src0.get(Word)));
  ISADstOperand To =
      destination(IsLoad ? matrixRegister(Dst.get(Word)) : matrixAddress(Dst.get(Word)));
  (IsLoad ? To.major : From.major) = major(RowMajor.get(Word));
  Instruction.srcs.push_back(From);
  Instruction.dsts.push_back(To);
}

static void decodeProduct(ISAInstruction &Instruction) {
  static constexpr ISAType Types[8][2] = {
      {ISAType::F16, ISAType::F16},    {ISAType::F16, ISAType::F32},
      {ISAType::U8, ISAType::U32},     {ISAType::S8, ISAType::S32},
      {ISAType::F8E4M3, ISAType::F16}, {ISAType::F8E4M3, ISAType::F32},
      {ISAType::F8E5M2, ISAType::F16}, {ISAType::F8E5M2, ISAType::F32}};
  uint64_t Word = Instruction.word;
  ISAMatrixShape Shape = decodeShape(Word);
  Shape.first = Types[Type.get(Word)][0];
  Shape.second = Types[Type.get(Word)][1];
  Instruction.modifiers = ISAEfuModifiers(Shape);

  ISASrcOperand Left = source(matrixRegister(Src0.get(Word)));
  Left.major = major(RowMajor.get(Word));
  Left.interp = layout(Folded.get(Word));
  ISASrcOperand Right = source(matrixRegister(Src1.get(Word)));
  // The two direction bits have opposite senses. With both clear, the left source goes by columns
  // and the right one by rows.
  Right.major = major(!Src1ColumnMajor.get(Word));
  Right.interp = layout(Src1Folded.get(Word));
  Instruction.srcs.append({Left, Right});
  // The third source is an offset split over two fields, with four low bits: 5 in Src2Low and 2 in
  // Src2High give 37.
  if (Accumulate.get(Word))
    Instruction.srcs.push_back(source(matrixAddress(Src2Low.get(Word) | Src2High.get(Word) << 4)));

  ISADstOperand Result = destination(matrixAddress(Dst.get(Word)));
  Result.sat = Saturate.get(Word);
  Instruction.dsts.push_back(Result);
}

void decodeEfuInstruction(ISAInstruction &Instruction) {
  using assembly::Opcode;
  uint64_t Word = Instruction.word;
  // The field needs its full name, since Opcode means the instruction here.
  uint32_t Code = isa::matrix::Opcode.get(Word);
  // Numbers 16 to 18 belong to the matrix unit only since Oriole. On older generations such a word
  // takes the elementary path.
  if (Code < 16 || Code > 18 || !(getGeneration(Instruction.arch) & SinceOriole))
    return decodeElementary(Instruction);

  if (Code == 18) {
    // decodeProduct tests the same bit for the third source, so the name and the number of sources
    // agree.
    Instruction.opcode = Accumulate.get(Word) ? Opcode::MALU_WMMA_ACCU : Opcode::MALU_WMMA;
    return decodeProduct(Instruction);
  }
  Instruction.opcode = Code == 16 ? Opcode::STM : Opcode::LDM;
  decodeTransfer(Instruction, Code == 17);
}

} // namespace zgpu::decoder
