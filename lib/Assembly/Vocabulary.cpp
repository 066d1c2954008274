//===- Vocabulary.cpp - The words of the assembly language ----------------===//
//
// The tables of Vocabulary.h, each a list of rows from its .def file.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Vocabulary.h"
#include "llvm/ADT/StringRef.h"
#include <cassert>

namespace zgpu::assembly {

const char *getMnemonic(Opcode Op) {
  static constexpr const char *Texts[] = {
#define MNEMONIC(Name, Text, Class, Architectures) Text,
#include "Assembly/Vocabulary/Mnemonics.def"
  };
  assert(unsigned(Op) < std::size(Texts) && "Unknown opcode");
  return Texts[unsigned(Op)];
}

// An alias is a row whose own name differs from that of its opcode. Declarations follow the
// mnemonics: Directive counts on from 367, so the first is row 368. A row too many doesn't
// compile, but one too few leaves a last entry with a null name.
const MnemonicEntry MnemonicTable[NumMnemonics] = {
#define MNEMONIC_WORD(Name, Word, Op)                                                              \
  {#Name, Opcode::Op, llvm::StringRef(#Name) != llvm::StringRef(#Op)},
#define DIRECTIVE_WORD(Name, Word) {#Name, std::nullopt, false},
#include "Assembly/Vocabulary/Words.def"
};

const KeywordValue KeywordTable[NumKeywords] = {
#define VALUE_WORD(Name, Word, Kind, Value) {ValueKind::Kind, Value},
#include "Assembly/Vocabulary/Words.def"
};

// A negative WmmaDatatype means no code, because 0 is a code: -1 becomes nullopt, 0 stays 0.
const SuffixEntry SuffixTable[NumSuffixes] = {
#define SUFFIX(Name, Text, Kind, Value, Second, WmmaDatatype)                                      \
  {SuffixKind::Kind, Value, Second,                                                                \
   WmmaDatatype < 0 ? std::nullopt : std::optional<uint32_t>(WmmaDatatype)},
#include "Assembly/Vocabulary/Suffixes.def"
};

// The kind decides how to read the value: 1 is Negate as a SourceModifier, but F32 as a Datatype.
const OperandFlagValue OperandFlagTable[NumOperandFlags] = {
#define OPERAND_FLAG(Name, Text, Kind, Value) {OperandFlagKind::Kind, Value},
#include "Assembly/Vocabulary/OperandFlags.def"
};

// Counts above 255 don't compile, since braces forbid narrowing to uint8_t.
const PrefixCounts PrefixTable[NumPrefixes] = {
#define PREFIX(Name, Text, Nops, Repeats) {Nops, Repeats},
#include "Assembly/Vocabulary/Prefixes.def"
};

// What is absent must be nullopt, since 0 already means GPR, Local or Full.
const RegisterKindInfo RegisterKindTable[NumRegisterKinds] = {
#define REGISTER_KIND(Name, Text, File, Space, Precision) {Text, File, Space, Precision},
#include "Assembly/Vocabulary/RegisterKinds.def"
};

} // namespace zgpu::assembly
