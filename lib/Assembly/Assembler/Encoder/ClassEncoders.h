//===- ClassEncoders.h - The encoders of the instruction classes ----------===//
//
// Each gives the bits that the instruction has besides its class and the flags (sy)
// and (jp). Only files of this folder use this header.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_ENCODER_CLASSENCODERS_H
#define ZGPU_ASSEMBLY_ASSEMBLER_ENCODER_CLASSENCODERS_H

#include "Assembly/Assembler/AsmProgram.h"
#include "Assembly/Assembler/Tables/InstructionTable.h"
#include "ShaderObject/InstructionWord.h"

namespace zgpu::assembly {

/// What an encoder can need besides the instruction's own record.
struct EncoderContext {
  const AsmProgram &Program;
  size_t Index; ///< of the instruction
  const InstructionDescriptor &Descriptor;

  bool isSince(Architecture First) const { return zgpu::isSince(Program.architecture, First); }
  bool isIn(ArchitectureList Architectures) const {
    return isArchitectureSupported(Architectures, Program.architecture);
  }
};

/// The number by which eight-bit fields name a register.
uint32_t encodeRegisterNumber(const RegisterRef &Register);

/// The source field of twelve bits that arithmetic and moves share, for a register.
uint32_t encodeRegisterOperand(const EncoderContext &Context, const RegisterRef &Register);

uint64_t encodeAlu2(const EncoderContext &Context, const Alu2Fields &Fields);
uint64_t encodeAlu3(const EncoderContext &Context, const Alu3Fields &Fields);
uint64_t encodeEfu(const EncoderContext &Context, const EfuFields &Fields);
uint64_t encodeMatrix(const EncoderContext &Context, const MatrixFields &Fields);
uint64_t encodeMov(const EncoderContext &Context, const MovFields &Fields);
uint64_t encodeFlow(const EncoderContext &Context, const FlowFields &Fields);
uint64_t encodeTex(const EncoderContext &Context, const TexFields &Fields);
uint64_t encodeLdst(const EncoderContext &Context, const LdstFields &Fields);
uint64_t encodeSync(const EncoderContext &Context, const SyncFields &Fields);

} // namespace zgpu::assembly

#endif
