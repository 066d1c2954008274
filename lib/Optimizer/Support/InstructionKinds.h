//===- InstructionKinds.h - What the GPU does with an instruction ---------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_INSTRUCTIONKINDS_H
#define ZGPU_OPTIMIZER_SUPPORT_INSTRUCTIONKINDS_H

namespace llvm {
class Instruction;
}

namespace zgpu {

/// Does the arithmetic unit do it, without memory, texture or special function units?
bool isALUInstruction(const llvm::Instruction &I);

} // namespace zgpu

#endif
