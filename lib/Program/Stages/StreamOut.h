//===- StreamOut.h - Which outputs the hardware writes to buffers ---------===//

#ifndef ZCC_PROGRAM_STAGES_STREAMOUT_H
#define ZCC_PROGRAM_STAGES_STREAMOUT_H

#include "Program/Stages/Compiler.h"

namespace zcc {

/// One place between the stages that is captured. The order of the words is the back end's.
struct StreamOutEntry {
  uint32_t stream;
  uint32_t vpcSlot;
  uint32_t component;
  uint32_t componentCount;
  uint32_t byteOffset;
  uint32_t buffer;
};

/// The order in which the hardware wants the entries.
bool compareStreamOutEntries(const StreamOutEntry &A, const StreamOutEntry &B);

/// The first of the places that an output takes.
uint32_t getFirstVpcSlot(const GL_SYMBOL &Output);

/// Writes the lists that the back end reads. Buffers are {stride, number}.
void writeStreamOut(llvm::Module &M, llvm::ArrayRef<StreamOutEntry> Sorted,
                    llvm::ArrayRef<std::array<uint32_t, 2>> Buffers);

} // namespace zcc

#endif
