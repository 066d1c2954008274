//===- InstructionTable.h - One row for each instruction ------------------===//
//
// Checks and encoder reach everything that they know about an instruction through its
// descriptor.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_TABLES_INSTRUCTIONTABLE_H
#define ZGPU_ASSEMBLY_ASSEMBLER_TABLES_INSTRUCTIONTABLE_H

#include "Assembly/Assembler/Tables/Attributes.h"
#include <variant>

namespace zgpu::assembly {

struct AsmInstruction;

/// In the order of the attribute records.
enum class InstructionClass : uint32_t {
  ALU2,
  ALU3,
  EFU,
  MALU,
  MOV,
  FLOW,
  TEX,
  LDST,
  SYNC,
  PSEUDO
};

using ClassAttributes =
    std::variant<ALU2Attributes, ALU3Attributes, EFUAttributes, MALUAttributes, MOVAttributes,
                 FLOWAttributes, TEXAttributes, LDSTAttributes, SYNCAttributes, PseudoAttributes>;

/// A mnemonic that another one has replaced. Which one can depend on the first operand.
struct Deprecation {
  Architecture since;
  const char *halfReplacement; ///< when the first operand is a half register or no register
  const char *fullReplacement;
};

/// The mnemonic that replaces that of Instruction.
const char *chooseReplacementMnemonic(const Deprecation &Entry, const AsmInstruction &Instruction);

struct InstructionDescriptor {
  const char *mnemonic;
  ClassAttributes attributes;
  ArchitectureList supportedArchitectures;
  llvm::ArrayRef<Deprecation> deprecations;

  InstructionClass getClass() const { return InstructionClass(attributes.index()); }

  /// The record of the instruction's own class.
  template <typename T> const T &get() const {
    const T *Attributes = std::get_if<T>(&attributes);
    assert(Attributes && "The instruction belongs to another class");
    return *Attributes;
  }
};

const InstructionDescriptor &getInstructionDescriptor(Opcode Op);

} // namespace zgpu::assembly

#endif
