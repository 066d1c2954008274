//===- Explanation.cpp - Why a line has question marks in it --------------===//
//
// Question marks stand for bits without a meaning. Whoever reads the line wants
// to know whether the word is damaged, or meant for another GPU.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/TextWriter.h"
#include "Foundation/Architecture.h"
#include "ShaderObject/InstructionWord.h"

using namespace llvm;

namespace zgpu {

// Finds the first reason why a decoded record can't be read in full, and puts it into words.
// explainUnreadable looks at the opcode, then the destinations, the sources and the suffixes, and
// an empty string means that nothing was found. For an unknown opcode the word is decoded again
// for the other supported architectures, and only if none knows it do the class name and opcode
// number make up the message. The class names are indexed by class number, so they must stand in
// the order of isa::Category.
static StringRef getCategoryName(isa::Category Category) {
  static constexpr StringLiteral Names[] = {"flow control",
                                            "move",
                                            "two-source arithmetic",
                                            "three-source arithmetic",
                                            "elementary function",
                                            "texture",
                                            "load/store",
                                            "synchronisation"};
  return Names[unsigned(Category)];
}

/// The number that tells the instructions of a class apart.
static uint32_t getOpcodeNumber(uint64_t Word) {
  switch (isa::getCategory(Word)) {
  case isa::Category::Flow:
    // The high part counts in sixteens: low 3 and high 1 give 19.
    return isa::flow::OpcodeLow.get(Word) | isa::flow::OpcodeHigh.get(Word) << 4;
  case isa::Category::Mov:
    return isa::mov::Opcode.get(Word);
  case isa::Category::Alu2:
    return isa::alu2::Opcode.get(Word);
  case isa::Category::Alu3:
    return isa::alu3::Opcode.get(Word) | isa::alu3::SecondSet.get(Word) << 4;
  case isa::Category::Efu:
    return isa::efu::Opcode.get(Word);
  case isa::Category::Tex:
    return isa::tex::Opcode.get(Word);
  case isa::Category::Ldst:
    // Both marks must be set for the extended opcode; one alone still means the ordinary field.
    return isa::ldst::Extended0.get(Word) && isa::ldst::Extended1.get(Word)
               ? isa::ldst::ExtendedOpcode.get(Word)
               : isa::ldst::Opcode.get(Word);
  case isa::Category::Sync:
    return isa::sync::Opcode.get(Word);
  }
  return 0;
}

// The first match in the order of architectureTree wins, so the answer names one architecture that
// has the instruction, not all of them.
static std::string explainOpcode(const ISAInstruction &Instruction) {
  uint32_t Arch = Instruction.arch;
  for (const ArchitectureNode &Node : architectureTree) {
    // The record's own architecture has already answered UNKNOWN.
    if (!Node.supported || Node.id == Arch)
      continue;
    assembly::Opcode Opcode = decodeISAWord(Node.id, Instruction.word).opcode;
    if (Opcode == assembly::Opcode::UNKNOWN)
      continue;
    // The number may lie outside the known architectures, and then there is no name to look up.
    std::string Here = Arch < NumArchitectures ? getArchitectureName(Arch) : "this architecture";
    return std::string(assembly::getMnemonic(Opcode)) + " exists on " +
           getArchitectureName(Node.id) + ", not on " + Here;
  }
  // A Twine only refers to its parts, which are temporaries here, so the string must be built
  // within this expression.
  return ("no " + getCategoryName(isa::getCategory(Instruction.word)) + " instruction has opcode " +
          Twine(getOpcodeNumber(Instruction.word)) + " with these bits")
      .str();
}

/// The register behind the question marks of an operand, or null when there are none or no
/// register.
static const ISARegisterRef *findNamelessRegister(const ISAOperandValue &Value) {
  auto IsNameless = [](const ISARegisterRef &Reg) { return Reg.file == ISARegisterFile::None; };
  if (Value.tag == ISAOperandValue::Register && IsNameless(Value.reg))
    return &Value.reg;
  if (Value.tag != ISAOperandValue::Address)
    return nullptr;
  // The flags must be asked first: an absent base or index has the file None by default and would
  // look nameless. The base goes before the index, so only one of them is reported.
  if (Value.address.hasBase && IsNameless(Value.address.base))
    return &Value.address.base;
  if (Value.address.hasIndex && IsNameless(Value.address.index))
    return &Value.address.index;
  return nullptr;
}

// Operands are counted from 1 in the text. An empty result means that this operand has nothing to
// explain.
static std::string explainOperand(const char *Kind, size_t Index, const ISAOperandValue &Value) {
  std::string Operand = std::string(Kind) + " " + std::to_string(Index + 1);
  if (Value.tag == ISAOperandValue::None)
    return Operand + " is missing in the word";
  // In the file None the number is the code from the word, not a register number.
  if (const ISARegisterRef *Reg = findNamelessRegister(Value))
    return Operand + ": no register has code " + std::to_string(Reg->number);
  return "";
}

std::string explainUnreadable(const ISAInstruction &Instruction) {
  // Must come first: without a known instruction the operands are only what the layout of the
  // class gives, and complaints about them would mislead.
  if (Instruction.opcode == assembly::Opcode::UNKNOWN)
    return explainOpcode(Instruction);
  for (size_t I = 0; I < Instruction.dsts.size(); ++I)
    if (std::string Text = explainOperand("destination", I, Instruction.dsts[I].value);
        !Text.empty())
      return Text;
  for (size_t I = 0; I < Instruction.srcs.size(); ++I)
    if (std::string Text = explainOperand("source", I, Instruction.srcs[I].value); !Text.empty())
      return Text;

  std::string Suffixes;
  raw_string_ostream OS(Suffixes);
  // Modifiers have many kinds, so they are printed as in a listing and searched for a question
  // mark. This relies on the writer using that character only for bits without a meaning.
  printISAModifiers(OS, Instruction.modifiers);
  if (StringRef(Suffixes).contains('?'))
    return "a suffix has bits without a meaning";
  return "";
}

} // namespace zgpu
