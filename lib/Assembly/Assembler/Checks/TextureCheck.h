//===- TextureCheck.h - The check of one texture instruction --------------===//
//
// Texture instructions say much in their suffixes, which exclude one another in many
// ways, and their operands depend on them. So the suffixes are checked first
// (TextureModifiers.cpp), then the operands (TextureChecks.cpp).
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_TEXTURECHECK_H
#define ZGPU_ASSEMBLY_ASSEMBLER_CHECKS_TEXTURECHECK_H

#include "Assembly/Assembler/Checks/CommonChecks.h"

namespace zgpu::assembly {

// Holds the state for checking one texture instruction and declares the steps of that check.
// Suffix checks take an AsmInstructionModifier and operand checks an AsmOperand, and they share
// one TexFields through a reference. The opcode's TEXAttributes are kept at hand for its limits,
// while Given remembers where a part was written. selectForm() yields the TEXForm that
// checkOperands() needs. The inline helpers that report return true when nothing is wrong, so
// checks can be chained.
class TextureCheck {
public:
  // Binds the references and looks up the mnemonic and the attributes by Checked.opcode, which
  // must be set by then. Nothing is checked until check() is called.
  TextureCheck(SemanticAnalyzer &A, CheckedInstruction &Checked, TexFields &Fields,
               const AsmInstruction &Instruction)
      : A(A), Checked(Checked), Fields(Fields), Instruction(Instruction),
        Operands(Instruction.operands), Mnemonic(getMnemonic(Checked.opcode)),
        Attributes(getInstructionDescriptor(Checked.opcode).get<TEXAttributes>()) {}

  bool check();

private:
  /// Suffixes that can stand there once, and what a destination says.
  enum Part {
    // The values serve as indexes into Given, so they have to run from 0 without numbers of their
    // own.
    Array,
    Offset,
    Shadow,
    Untyped,
    S2en,
    S34,
    Clp,
    So,
    Lodz,
    Ilod,
    Iloda,
    OneD,
    ThreeD,
    Src2Mode,
    Src2Base,
    Feedback,
    ResidenceCheck,
    ImgSubOpcode,
    GatherMode,
    ShuffleMode,
    Width,
    Index,
    PairId,
    BufferOffset,
    DstType,
    DstMask,
    // Has to stay last, as it gives the size of Given.
    NumParts
  };

  //===--------------------------------------------------------------------===//
  // Suffixes
  //===--------------------------------------------------------------------===//

  bool checkModifiers();
  bool checkModifier(const AsmInstructionModifier &Modifier);
  // Field is a reference, so one function can serve several bool suffixes.
  bool checkFlag(const AsmInstructionModifier &Modifier, bool &Field, Part Which, const char *Name,
                 bool IsAllowed, const char *Text, bool IsIgnored = false);
  bool checkShadow(const AsmInstructionModifier &Modifier);
  bool checkThreeD(const AsmInstructionModifier &Modifier);
  bool checkGatherShape(const AsmInstructionModifier &Modifier);
  bool checkQuadShuffle(const AsmInstructionModifier &Modifier);
  bool checkImgSubOpcode(const AsmInstructionModifier &Modifier);
  bool checkOffset(const AsmInstructionModifier &Modifier);
  bool checkBufferOffset(const AsmInstructionModifier &Modifier);
  bool checkSourceOptimization(const AsmInstructionModifier &Modifier);
  bool checkImmediateLevel(const AsmInstructionModifier &Modifier, bool IsArray);
  bool checkClp(const AsmInstructionModifier &Modifier);
  bool checkSpecialResult(const AsmInstructionModifier &Modifier, TEXDstType Type);
  bool checkGatherMode(const AsmInstructionModifier &Modifier, uint32_t Mode);
  bool checkWidth(const AsmInstructionModifier &Modifier);
  bool checkSrc2Mode(const AsmInstructionModifier &Modifier, uint32_t Mode);
  bool checkSrc2Base(const AsmInstructionModifier &Modifier, uint32_t Base);
  bool checkNumber(const AsmInstructionModifier &Modifier);
  bool checkDatatypeModifier(const AsmInstructionModifier &Modifier, Datatype Type);

  bool checkRequirements();
  bool checkImageOperation();
  bool checkSrc2Requirements();
  bool checkCombinations();

  // Const keeps the checker's own members as they are, but it does not protect what the reference
  // Fields points to.
  TEXForm selectForm() const;

  //===--------------------------------------------------------------------===//
  // Operands
  //===--------------------------------------------------------------------===//

  bool checkOperands(TEXForm Form);
  bool checkWithoutSrc1(TEXForm Form);
  bool checkDestination(const AsmOperand &Operand);
  bool checkDestinationFlags(const AsmOperand &Operand);
  // Takes the register by non-const reference, unlike the file check below, so it can hand a
  // changed register back to its caller.
  bool checkDestinationMask(const AsmOperand &Operand, AsmRegister &Register);
  bool checkDestinationFile(const AsmOperand &Operand, const AsmRegister &Register);
  // Takes a location and not an operand, so the type need not come from a destination operand.
  bool setDestinationType(TEXDstType Type, const SourceLocation &Location);
  bool checkSrc0(const AsmOperand &Operand);
  bool checkSrc1(const AsmOperand &Operand);
  bool checkSrc1Register(const AsmOperand &Operand, const AsmRegister &Register);
  bool checkSrc1Immediate(const AsmOperand &Operand, const AsmImmediate &Immediate);
  bool checkSrc1Bits(const AsmOperand &Operand);
  bool checkConstantNumber(const AsmOperand &Operand, uint32_t Number);
  bool checkSrc2(const AsmOperand &Operand);
  bool checkSampler(const AsmOperand &Operand);
  bool checkTexture(const AsmOperand &Operand);
  bool checkWeight(const AsmOperand &Operand);
  bool trackRegisters();

  //===--------------------------------------------------------------------===//
  // What several of them need
  //===--------------------------------------------------------------------===//

  bool has(Part Which) const { return Given[Which].has_value(); }
  /// Notes where a suffix stands, and complains if it stood there before.
  bool note(Part Which, const AsmInstructionModifier &Modifier, const char *Name) {
    // has(Which) must be read before Given[Which] is written, or even the first suffix would count
    // as a repeat.
    bool IsFine = checkSpecifiedOnce(A, has(Which), DiagnosticKind::OverridingModifier,
                                     Modifier.location, Name);
    // Written even when the repeat was refused, so the latest place is the one kept.
    Given[Which] = Modifier.location;
    return IsFine;
  }
  bool allow(bool IsAllowed, const AsmInstructionModifier &Modifier, const char *Text) {
    return IsAllowed || A.error(DiagnosticKind::IllegalModifier, Modifier.location, Mnemonic,
                                " does not support ", Text);
  }
  // Like allow(), but a list of architectures decides instead of a bool.
  bool allowSince(ArchitectureList Architectures, const AsmInstructionModifier &Modifier,
                  const char *Text) {
    return A.errorUnlessSupported(Architectures, DiagnosticKind::IllegalModifier, Modifier.location,
                                  Mnemonic, " does not support ", Text);
  }
  // The sense is the reverse of allow(): true means trouble. Text is the whole message here, with
  // no mnemonic put before it.
  bool exclude(bool IsConflict, const AsmInstructionModifier &Modifier, const char *Text) {
    return !IsConflict || A.error(DiagnosticKind::ConflictingModifier, Modifier.location, Text);
  }
  /// Sampler and texture come from a descriptor that a base and a register name.
  bool isBindless() const { return Fields.s2en && (Fields.src2Mode.value_or(0) & 3) != 0; }
  // ilod and iloda are separate flags, and either one is enough.
  bool hasImmediateLevel() const { return Fields.ilod || Fields.iloda; }

  SemanticAnalyzer &A;
  CheckedInstruction &Checked;
  // isBindless() can be relied on only once s2en and src2Mode are filled in here. It looks at the
  // low two bits of the mode: with s2en set, mode 4 gives 4 & 3 = 0 and false, mode 5 gives 1 and
  // true.
  TexFields &Fields;
  const AsmInstruction &Instruction;
  // A view into Instruction.operands and not a copy, so the instruction must outlive the checker.
  llvm::ArrayRef<AsmOperand> Operands;
  const char *Mnemonic;
  const TEXAttributes &Attributes;
  // An empty entry means that the part has not been noted yet. The locations are kept beside
  // Fields because a flag or number there does not say where it was written.
  std::array<std::optional<SourceLocation>, NumParts> Given;
};

/// f16, f32, u16, u32, s16, s32 or u8 as the type of a destination
TEXDstType getDestinationType(Datatype Type);

} // namespace zgpu::assembly

#endif
