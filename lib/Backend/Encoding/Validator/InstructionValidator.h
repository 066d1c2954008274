//===- InstructionValidator.h - Can the hardware do what the code says? ---===//
//
// The last look at a machine function before it becomes instruction words. The
// encoder writes any operand into its bits; here is what the hardware makes of
// them. A finding ends the compile.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_ENCODING_VALIDATOR_INSTRUCTIONVALIDATOR_H
#define ZGPU_BACKEND_ENCODING_VALIDATOR_INSTRUCTIONVALIDATOR_H

namespace llvm {
class FunctionPass;
} // namespace llvm

namespace zgpu {

llvm::FunctionPass *createZGPUInstructionValidator();

} // namespace zgpu

#endif
