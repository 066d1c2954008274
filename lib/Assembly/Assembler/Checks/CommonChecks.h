//===- CommonChecks.h - What the checks of several classes share ----------===//
//
// Like the checks themselves, these return false when they have reported an error.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_COMMONCHECKS_H
#define ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_COMMONCHECKS_H

#include "Assembly/Assembler/SemanticAnalyzer.h"
#include "Assembly/Assembler/Tables/InstructionTable.h"

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// The instruction as a whole (InstructionChecks.cpp)
//===----------------------------------------------------------------------===//

/// Does the declared architecture have the instruction? Tells about aliases and old mnemonics too,
/// and chooses the row of the instruction table: Override if it is given.
bool checkOpcodeForArchitecture(SemanticAnalyzer &A, CheckedInstruction &Checked,
                                const AsmInstruction &Instruction,
                                std::optional<Opcode> Override = std::nullopt);

/// The same, and makes the record that the rest of the check fills. Null after an error.
template <typename Fields>
Fields *beginCheck(SemanticAnalyzer &A, CheckedInstruction &Checked,
                   const AsmInstruction &Instruction,
                   std::optional<Opcode> Override = std::nullopt) {
  if (!checkOpcodeForArchitecture(A, Checked, Instruction, Override))
    return nullptr;
  return &Checked.fields.emplace<Fields>();
}

/// (sy) and (jp), which all instructions take. Other flags are errors.
bool applyInstructionFlag(SemanticAnalyzer &A, CheckedInstruction &Checked, const AsmPrefix &Flag);
/// All flags of an instruction that takes only these.
bool applyInstructionFlags(SemanticAnalyzer &A, CheckedInstruction &Checked,
                           const AsmInstruction &Instruction);

/// Complains about what is written twice: "(ss)" " flag" should only be specified once.
bool checkSpecifiedOnce(SemanticAnalyzer &A, bool GivenBefore, DiagnosticKind Kind,
                        const SourceLocation &Location, llvm::StringRef Name,
                        llvm::StringRef Suffix = "");

/// (ss), (ul) and others that are only there or not.
bool setInstructionFlag(SemanticAnalyzer &A, bool &Flag, const AsmPrefix &Prefix,
                        llvm::StringRef Name);

/// Raw instructions and declarations take neither flags nor modifiers.
bool checkPlainStatement(SemanticAnalyzer &A, const AsmInstruction &Instruction,
                         llvm::StringRef Name);
/// Name is "Source 1".
bool checkOperandHasNoFlags(SemanticAnalyzer &A, const AsmOperand &Operand,
                            llvm::StringRef Mnemonic, llvm::StringRef Name);
bool checkIndexedOperandHasNoFlags(SemanticAnalyzer &A, const AsmOperand &Operand,
                                   llvm::StringRef Name, unsigned Index);

/// Most declarations have one operand and nothing else.
bool checkDeclarationShape(SemanticAnalyzer &A, const AsmInstruction &Instruction,
                           llvm::StringRef Name);

/// Others have a list of operands: "4 operands". CountFits says whether there are that many.
bool checkListShape(SemanticAnalyzer &A, const AsmInstruction &Instruction, bool CountFits,
                    llvm::StringRef Expected);

/// How objects number the datatype of a symbol or constant.
uint32_t getDatatypeCode(uint32_t Datatype);

/// The value of an operand that is a word of this kind.
std::optional<uint32_t> getKeywordValue(const AsmOperand &Operand, ValueKind Kind);

/// An integer without a sign that fits into a word. Some declarations take it only in decimal.
std::optional<uint32_t> getUInt32Literal(const AsmOperand &Operand);
std::optional<uint32_t> getDecimalUInt32(const AsmOperand &Operand);

/// The word that a number is stored as. Constants with names have none.
std::optional<uint32_t> getLiteralWord(const AsmImmediate &Immediate);

/// The whole instruction, from its first flag to its last operand.
SourceLocation getInstructionRange(const AsmInstruction &Instruction);

/// "half" or "full"
const char *getPrecisionName(Precision P);

//===----------------------------------------------------------------------===//
// Registers (RegisterChecks.cpp)
//===----------------------------------------------------------------------===//

constexpr uint32_t NumGprComponents = 192;

/// The textures that the hardware fetches before a shader starts.
constexpr size_t MaxInitialTextures = 4;

const RegisterKindInfo &getKindInfo(RegisterKind Kind);

/// "Local", "Global", "Private", "Constant", "Generic" or "MALU"
const char *getMemorySpaceName(MemorySpace Space);

/// Is there such a register?
bool checkRegister(SemanticAnalyzer &A, const AsmRegister &Register,
                   const SourceLocation &Location);

/// Checks the register and turns it into its number.
bool resolveRegisterOperand(SemanticAnalyzer &A, RegisterRef &Result, const AsmRegister &Register,
                            const SourceLocation &Location);

/// r<a0 + 4>
bool checkRelativeAddressing(SemanticAnalyzer &A, RegisterRef &Result,
                             const AsmRelativeAddress &Address, const SourceLocation &Location);

/// The register file and number that a word such as pcreg stands for, if it is one.
std::optional<RegisterRef> getNamedRegister(const AsmOperand &Operand);

/// Counts a register that is used, and as many components behind it. Label says in a message what
/// they are.
bool trackRegisterFootprint(SemanticAnalyzer &A, const RegisterRef &Register, Precision P,
                            const SourceLocation &Location, uint32_t Extent = 0,
                            llvm::StringRef Label = "");

/// The components that a destination writes: bit 0 is x.
bool computeDestinationMask(SemanticAnalyzer &A, uint8_t &Mask, const AsmSwizzle &Swizzle);

/// LM-broadcast and EFU local registers came with Oriole.
bool checkSourceFile(SemanticAnalyzer &A, RegisterFile File, const SourceLocation &Location,
                     llvm::StringRef KindText);

/// ", LM broadcast" and ", EFU local register" where the architecture has them.
std::string describeOptionalSources(const SemanticAnalyzer &A);

//===----------------------------------------------------------------------===//
// Sources of arithmetic (AluSourceChecks.cpp)
//===----------------------------------------------------------------------===//

/// A register, an integer of so many bits, or one of twelve constants.
bool checkAluSourceOperand(SemanticAnalyzer &A, SourceOperand &Source, const AsmOperand &Operand,
                           unsigned IntegerBits = 11);

/// The number of a constant that the arithmetic units know.
std::optional<FloatConstant> getFloatImmediateCode(const AsmImmediate &Immediate);

/// (last), which only registers take that can be free afterwards.
bool checkLastSourceFlag(SemanticAnalyzer &A, bool &Last, const AsmOperand &Operand,
                         const SourceLocation &Location);

/// (r), which has no effect without repeats. Classes call it "(r) flag" or "(r) source flag".
bool checkRepeatSourceFlag(SemanticAnalyzer &A, bool &GivenBefore, bool &Applies, bool Repeats,
                           const SourceLocation &Location, llvm::StringRef Name = "(r) flag");

/// Counts a source register; it advances if its (r) flag applies.
bool trackSourceFootprint(SemanticAnalyzer &A, const SourceOperand &Source, uint32_t RepeatCount);

} // namespace zgpu::assembly

#endif
