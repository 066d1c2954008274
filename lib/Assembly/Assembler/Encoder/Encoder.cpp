//===- Encoder.cpp - From checked instructions to instruction words -------===//

#include "Assembly/Assembler/Encoder/Encoder.h"
#include "Assembly/Assembler/Encoder/ClassEncoders.h"

using namespace llvm;

namespace zgpu::assembly {

// Turns checked instructions into 64-bit words, one for each, in program order. encodeInstructions
// passes every instruction with its index to encodeInstruction, which finds the descriptor of the
// opcode, has encodeClass pick the encoder of the class, and adds the sy and jp bits. The class
// encoders share encodeRegisterNumber and encodeRegisterOperand for naming registers. Nothing here
// returns an error, so input must have passed the checks.
std::vector<uint64_t> encodeInstructions(const AsmProgram &Program) {
  std::vector<uint64_t> Words;
  Words.reserve(Program.instructions.size());
  // Words.size() is read before the push, so it is the index of the instruction being encoded, 0
  // for the first.
  for (const CheckedInstruction &Instruction : Program.instructions)
    Words.push_back(encodeInstruction(Program, Instruction, Words.size()));
  return Words;
}

static uint64_t encodeClass(const EncoderContext &Context, const InstructionFields &Fields) {
  using isa::Category;
  auto In = [](Category Class, uint64_t Bits) {
    return isa::CategoryCode.put(uint64_t(Class)) | Bits;
  };
  // The position in the variant is taken as the class. The alternatives of InstructionFields must
  // therefore stand in the order of InstructionClass, or std::get asks for the wrong one.
  switch (InstructionClass(Fields.index())) {
  case InstructionClass::ALU2:
    return In(Category::Alu2, encodeAlu2(Context, std::get<Alu2Fields>(Fields)));
  case InstructionClass::ALU3:
    return In(Category::Alu3, encodeAlu3(Context, std::get<Alu3Fields>(Fields)));
  case InstructionClass::EFU:
    return In(Category::Efu, encodeEfu(Context, std::get<EfuFields>(Fields)));
  // Matrix instructions have the category of EFU, so their own bits must tell the two apart.
  case InstructionClass::MALU:
    return In(Category::Efu, encodeMatrix(Context, std::get<MatrixFields>(Fields)));
  case InstructionClass::MOV:
    return In(Category::Mov, encodeMov(Context, std::get<MovFields>(Fields)));
  case InstructionClass::FLOW:
    return In(Category::Flow, encodeFlow(Context, std::get<FlowFields>(Fields)));
  case InstructionClass::TEX:
    return In(Category::Tex, encodeTex(Context, std::get<TexFields>(Fields)));
  case InstructionClass::LDST:
    return In(Category::Ldst, encodeLdst(Context, std::get<LdstFields>(Fields)));
  case InstructionClass::SYNC:
    return In(Category::Sync, encodeSync(Context, std::get<SyncFields>(Fields)));
  // A raw word brings its category with it, so it doesn't go through In.
  case InstructionClass::PSEUDO:
    return std::get<RawEncoding>(Fields).word;
  }
  llvm_unreachable("Unknown class of instructions");
}

uint64_t encodeInstruction(const AsmProgram &Program, const CheckedInstruction &Instruction,
                           size_t Index) {
  EncoderContext Context = {Program, Index, getInstructionDescriptor(Instruction.opcode)};
  // For a raw word these two flags can add bits but not clear them.
  return encodeClass(Context, Instruction.fields) | isa::Sy.put(Instruction.sy) |
         isa::Jp.put(Instruction.jp);
}

// Puts the register files into one range of codes. Files with a single code ignore the number, and
// whether the register is relative isn't looked at here; encodeRegisterOperand deals with that.
uint32_t encodeRegisterNumber(const RegisterRef &Register) {
  switch (Register.file) {
  case RegisterFile::GPR:
  case RegisterFile::UniformGPR: // their numbers begin at 192
  case RegisterFile::Constant:
  case RegisterFile::Dummy: // 252
  case RegisterFile::RenderTarget:
    return Register.number;
  case RegisterFile::Predicate:
    return isa::FirstPredicate + Register.number;
  case RegisterFile::UniformPredicate:
    return isa::FirstUniformPredicate + Register.number;
  case RegisterFile::FunctionPointer:
    return isa::FunctionPointerCode;
  case RegisterFile::Mbreg:
    return isa::MbRegCode;
  case RegisterFile::Address:
    return isa::FirstAddress + Register.number;
  case RegisterFile::CycleCounter:
    return isa::CcrCode;
  case RegisterFile::EfuLocal:
    return isa::FirstEfuLocal + Register.number;
  // It has no code in this range. encodeRegisterOperand handles it before it would call this
  // function.
  case RegisterFile::LocalBroadcast:
    break;
  }
  llvm_unreachable("A register that eight bits can't name");
}

uint32_t encodeRegisterOperand(const EncoderContext &Context, const RegisterRef &Register) {
  using namespace isa::source;
  // A direct constant keeps 12 bits of its number, up to 4095. A relative one holds a distance and
  // needs both marks, since Relative alone means a distance among general registers.
  if (Register.file == RegisterFile::Constant)
    return Register.relative
               ? uint32_t(Offset.put(Register.number) | Relative.mask() | RelativeToConst.mask())
               : Register.number & 0xFFF;
  if (Register.file == RegisterFile::LocalBroadcast)
    return Code.put(Register.number) |
           (Register.relative ? Relative.mask() | RelativeToLocal.mask() : Local.mask());
  if (!Register.relative)
    return encodeRegisterNumber(Register);
  // Constants and local broadcasts have returned by now. From Oriole on the distance has a
  // narrower field, so the architecture decides which layout is written.
  BitField Distance = Context.isSince(Oriole) ? ShortOffset : Offset;
  return Distance.put(Register.number) | Relative.mask();
}

} // namespace zgpu::assembly
