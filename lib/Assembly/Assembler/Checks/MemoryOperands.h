//===- MemoryOperands.h - Datatypes, registers and addresses in memory ----===//
//
// What the checks of loads, stores, atomics and resources share.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_MEMORYOPERANDS_H
#define ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_MEMORYOPERANDS_H

#include "Assembly/Assembler/Checks/CommonChecks.h"

namespace zgpu::assembly {

const char *getLDSTDatatypeName(LDSTDatatype Type);
Precision getDatatypePrecision(LDSTDatatype Type);

/// Reads one modifier, which must be a datatype that the instruction has.
bool checkLdstDatatypeModifier(SemanticAnalyzer &A, std::optional<LDSTDatatype> &Type,
                               const AsmInstructionModifier &Modifier,
                               const InstructionDescriptor &Descriptor);

/// All modifiers of an instruction that takes only a datatype, and the datatype that it has.
bool checkLdstDatatype(SemanticAnalyzer &A, LdstFields &Fields, const AsmInstruction &Instruction,
                       const InstructionDescriptor &Descriptor);

/// How an operand's register is to be reported when it is none that eight bits can name.
struct RegisterRole {
  DiagnosticKind kind;
  std::string name; ///< "Source 1 of ldg"
  bool takesDummy = false;
};

/// A register that eight bits name: a GPR, a uGPR or one of the EFU's.
bool resolveShortRegister(SemanticAnalyzer &A, RegisterRef &Result, const AsmRegister &Register,
                          const SourceLocation &Location, const RegisterRole &Role);

/// Must the register have this precision? Its code doesn't tell.
bool checkRegisterPrecision(SemanticAnalyzer &A, const AsmRegister &Register, Precision Needed,
                            const SourceLocation &Location, const RegisterRole &Role);

/// The value of an operand that is a decimal integer; null for all others.
const int64_t *getDecimalImmediate(const AsmOperand &Operand);

/// Turns the address of a memory operand into the form that its instruction has. Type is that of
/// the data, which Kite's indexed addresses count in.
bool checkMemoryOperand(SemanticAnalyzer &A, MemoryAddress &Result, MemoryAddressForm Form,
                        const AsmMemoryAddress &Address, const SourceLocation &Location,
                        LDSTDatatype Type);

/// What the check of one load, store or atomic works on. Access is the form of its operands.
template <typename AccessForm> class AccessCheck {
public:
  AccessCheck(SemanticAnalyzer &A, CheckedInstruction &Checked, LdstFields &Fields,
              const AsmInstruction &Instruction)
      : A(A), Checked(Checked), Fields(Fields), Access(Fields.access.emplace<AccessForm>()),
        Instruction(Instruction), Operands(Instruction.operands),
        Descriptor(getInstructionDescriptor(Checked.opcode)), Mnemonic(Descriptor.mnemonic),
        Attributes(Descriptor.get<LDSTAttributes>()) {}

protected:
  bool checkOperandCount(size_t Expected) const {
    return Operands.size() == Expected ||
           A.error(DiagnosticKind::IncorrectOperandCount, getInstructionRange(Instruction),
                   Mnemonic, " expects ", Expected, " operands but ", Operands.size(),
                   " were provided");
  }

  SemanticAnalyzer &A;
  CheckedInstruction &Checked;
  LdstFields &Fields;
  AccessForm &Access;
  const AsmInstruction &Instruction;
  llvm::ArrayRef<AsmOperand> Operands;
  const InstructionDescriptor &Descriptor;
  std::string Mnemonic;
  const LDSTAttributes &Attributes;
};

} // namespace zgpu::assembly

#endif
