//===- AsmStatement.h - An assembly text, parsed --------------------------===//
//
// The parser turns a text into a list of labels and instructions; declarations are
// instructions too. These records say how something was written and where, not
// whether it makes sense: that is for the checks to find out.
//
// Texts in the records are pieces of the source, which must outlive them.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_ASMSTATEMENT_H
#define ZGPU_ASSEMBLY_ASSEMBLER_ASMSTATEMENT_H

#include "Assembly/Assembler/Diagnostic.h"
#include "Assembly/Vocabulary.h"
#include <array>
#include <memory>
#include <variant>

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// One letter behind a dot: 0 x, 1 y, 2 z, 3 w.
struct AsmComponent {
  uint32_t component;
  SourceLocation location;
};

/// Up to four letters behind a dot. The letter o and what isn't written leave their place empty.
struct AsmSwizzle {
  std::array<std::optional<uint8_t>, 4> components;
  llvm::StringRef text;
  SourceLocation location;
};

/// r5.x. At most one of component and swizzle is there.
struct AsmRegister {
  RegisterKind kind;
  int32_t number = 0;
  std::optional<AsmComponent> component;
  std::optional<AsmSwizzle> swizzle;
  llvm::StringRef text; ///< the word without the component; empty within an address
};

struct AsmLocatedRegister : AsmRegister {
  SourceLocation location;
};

struct AsmLocatedInteger {
  int64_t value;
  SourceLocation location;
};

/// c<a0 + 4>. Without an index register the offset is the whole index.
struct AsmRelativeAddress {
  RegisterKind kind;
  std::optional<AsmLocatedRegister> indexRegister;
  std::optional<AsmLocatedInteger> offset;
  std::optional<AsmComponent> component;
};

/// g[r0.x + (r1.x << 2) + 8]. Without a base the offset is the whole index.
struct AsmMemoryAddress {
  std::optional<RegisterKind> kind;
  std::optional<AsmLocatedRegister> base;
  std::optional<AsmLocatedRegister> offsetRegister;
  std::optional<AsmLocatedInteger> shift;
  std::optional<AsmLocatedInteger> offset;
};

/// cb[0]+16
struct AsmConstantBufferAccess {
  AsmLocatedInteger index;
  AsmLocatedInteger offset;
};

enum class AsmDescriptorKind : uint32_t { Sampler, Texture, Uav, Weight };

/// s#0
struct AsmDescriptor {
  AsmDescriptorKind kind;
  AsmLocatedInteger index;
};

enum class SpecialConstant : uint32_t { InversePi, InverseLog2E, InverseLog2Ten, MinusInfinity };
enum class NamedConstant : uint32_t { Log2E, Log2Ten, E, Pi, Infinity, NaN };
struct FloatBits {
  Precision precision;
  uint64_t bits;
};

/// In the order of the alternatives: a decimal integer, a hexadecimal one, a number with a
/// fraction, and constants.
using AsmLiteralValue = std::variant<int64_t, uint64_t, FloatBits, SpecialConstant, NamedConstant>;

/// 5, 0x1F, 1.5, pi; half when it is written as h(1.5)
struct AsmImmediate {
  Precision precision = Precision::Full;
  AsmLiteralValue value;
};

struct AsmIcbElement {
  AsmImmediate value;
  SourceLocation location;
};
struct AsmIcbSet {
  std::vector<AsmIcbElement> elements;
  SourceLocation location;
};

/// {{1, 2.5} {0x10}}: the values of an immediate constant buffer
struct AsmIcbLiteral {
  std::vector<AsmIcbSet> sets;
};

/// #-5
struct AsmTargetOffset {
  int64_t value;
};

enum class AsmKeywordArgumentKind : uint32_t { PcOffset, ShpeOffset };
struct AsmOperand;

/// pc_offset=...
struct AsmKeywordArgument {
  AsmKeywordArgumentKind keyword;
  std::unique_ptr<AsmOperand> value;
};

/// A label, or a word with a meaning of its own
struct AsmName {
  llvm::StringRef text;
  std::optional<Keyword> keyword;
};

/// value.xy
struct AsmSwizzledName {
  llvm::StringRef text;
  AsmSwizzle swizzle;
};

struct AsmString {
  std::string text; ///< with escape sequences resolved
  SourceLocation openingDelimiter;
};

/// (neg), or ! as the short form of (!)
struct AsmOperandModifier {
  OperandFlag kind;
  SourceLocation location;
  uint8_t mask = 0; ///< of a write mask: bit 0 is x
};

using AsmOperandPayload =
    std::variant<AsmName, AsmRegister, AsmRelativeAddress, AsmMemoryAddress,
                 AsmConstantBufferAccess, AsmDescriptor, AsmImmediate, AsmIcbLiteral,
                 AsmTargetOffset, AsmKeywordArgument, AsmSwizzledName, AsmString>;

struct AsmOperand {
  AsmOperandPayload payload;
  std::vector<AsmOperandModifier> modifiers;
  SourceLocation location; ///< without the modifiers

  /// The payload if it is of this kind.
  template <typename T> const T *getAs() const { return std::get_if<T>(&payload); }
};

//===----------------------------------------------------------------------===//
// Statements
//===----------------------------------------------------------------------===//

struct AsmLabel {
  llvm::StringRef name;
  SourceLocation location;
};

/// (ss)
struct AsmPrefix {
  Prefix kind;
  SourceLocation location; ///< with the brackets
};

/// .f32
struct AsmInstructionModifier {
  Suffix kind;
  SourceLocation location; ///< without the dot
  uint64_t value = 0;      ///< the number in .offset8, .vl4, .7 and .m16n32
  uint64_t second = 0;     ///< the second number in .m16n32
};

struct AsmInstruction {
  uint16_t mnemonic; ///< a row of MnemonicTable
  SourceLocation location;
  std::vector<AsmPrefix> prefixes;
  std::vector<AsmInstructionModifier> modifiers;
  std::vector<AsmOperand> operands;

  bool is(Directive Which) const { return mnemonic == uint16_t(Which); }
};

using AsmStatement = std::variant<AsmLabel, AsmInstruction>;

} // namespace zgpu::assembly

#endif
