//===- ResourceOperands.h - Suffixes and descriptors of resources ---------===//
//
// Instructions that reach memory through descriptors share their suffixes and their last
// source, which names the descriptor.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_RESOURCEOPERANDS_H
#define ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_RESOURCEOPERANDS_H

#include "Assembly/Assembler/Checks/MemoryOperands.h"

namespace zgpu::assembly {

/// Reads all suffixes, and fills in what is missing where the caller accepts that.
bool checkResourceModifiers(SemanticAnalyzer &A, LdstFields &Fields, ResourceAccess &Access,
                            const AsmInstruction &Instruction,
                            const InstructionDescriptor &Descriptor);

/// Source 2. The mode in the suffixes says whether it is a number or a register.
bool checkResourceDescriptor(SemanticAnalyzer &A, ResourceAccess &Access, const AsmOperand &Operand,
                             const char *Mnemonic);

/// Source 1 of loads from constant buffers: the offset.
bool checkConstantOffset(SemanticAnalyzer &A, ResourceAccess &Access, const AsmOperand &Operand,
                         const char *Mnemonic, bool TakesImmediate);

} // namespace zgpu::assembly

#endif
