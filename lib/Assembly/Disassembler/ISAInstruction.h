//===- ISAInstruction.h - One instruction word, taken apart ---------------===//
//
// What the 64 bits of an instruction word say, ready to be printed or run. The
// decoder fills the record from a word and an architecture; the text writer
// and the executor of the tests read it. It is copied like a value.
//
//   decodeISAWord(Oriole, Word).opcode == assembly::Opcode::MAD_F32
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_DISASSEMBLER_ISAINSTRUCTION_H
#define ZGPU_ASSEMBLY_DISASSEMBLER_ISAINSTRUCTION_H

#include "Assembly/Vocabulary.h"
#include "llvm/ADT/SmallVector.h"
#include <cstdint>
#include <optional>
#include <variant>

namespace zgpu {

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

enum class ISARegisterFile : uint8_t {
  None,             ///< the code names no register
  Gpr,              ///< r, hr
  Uniform,          ///< sr, hsr: numbers 192 to 223
  Constant,         ///< c, hc
  UniformPredicate, ///< up
  Predicate,        ///< p
  Dummy,            ///< dr63: swallows results
  FunctionPointer,  ///< PCreg
  MbReg,            ///< MBreg
  Address,          ///< a0, a1
  Local,            ///< l, hl: local memory as a source
  RenderTarget,     ///< rt
  Ccr,              ///< the cycle counter
  EfuLocal,         ///< er, her
};

struct ISARegisterRef {
  ISARegisterFile file = ISARegisterFile::None;
  bool relative = false; ///< number is then an offset from a0
  int32_t number = 0;    ///< 4 x register + component; the code itself in file None
};

enum class ISASpace : uint8_t { Unknown, None, C, P, L, G, Gen, M };

/// [base + (index << shift) + offset]
struct ISAAddress {
  ISASpace space = ISASpace::Unknown;
  bool hasBase = false;
  bool hasIndex = false;
  ISARegisterRef base;
  ISARegisterRef index;
  uint32_t shift = 0;
  int32_t offset = 0;
};

struct ISAOperandValue {
  enum Tag : uint8_t {
    None,          ///< the operand has its place, but the word names nothing valid
    Register,      ///< reg
    Address,       ///< address
    Integer,       ///< bits, signed
    RawBits,       ///< bits, best read as hexadecimal
    NamedConstant, ///< bits 0 to 11: 0, 0.5, 1, 2, e, pi, 1/pi, ln 2, log2 e, log10 2, log2 10, 4
    FloatBits,     ///< bits, of the operand's precision
    BranchOffset,  ///< bits, signed, in words from this instruction
    Weight,        ///< bits: wt#
    Sampler,       ///< bits: s#
    Texture,       ///< bits: t#
  };

  Tag tag = None;
  ISARegisterRef reg;
  ISAAddress address;
  uint32_t bits = 0;

  ISAOperandValue() = default;
  ISAOperandValue(Tag T, uint32_t Bits) : tag(T), bits(Bits) {}
  ISAOperandValue(ISARegisterRef R) : tag(Register), reg(R) {}
  ISAOperandValue(ISAAddress A) : tag(Address), address(A) {}

  int32_t integer() const { return int32_t(bits); }
};

/// In all enumerations below 0 prints nothing, and Unknown stands for bits without a meaning.
enum class ISAType : uint8_t {
  None,
  F16,
  F32,
  U8,
  U16,
  U24,
  U32,
  U64,
  S8,
  S8_16,
  S8_32,
  S16,
  S24,
  S32,
  S64,
  B16,
  B32,
  BF16,
  M16,
  F8E5M2,
  F8E4M3,
};

enum class ISAPrecision : uint8_t { Half, Full };
enum class ISARounding : uint8_t { None, Even, PosInfinity, NegInfinity };
enum class ISAMajor : uint8_t { None, Row, Column };
enum class ISAInterp : uint8_t { None, Folded, Linear };

struct ISADstOperand {
  ISARounding rounding = ISARounding::None;
  std::optional<uint8_t> writeMask; ///< bit 0 is x; few instructions have one
  ISAType type = ISAType::None;
  bool satMasked = false; ///< the same as sat; the assembler wants it behind the mask
  bool sat = false;
  bool clamp = false;
  bool shr = false;
  bool ei = false;
  ISAMajor major = ISAMajor::None;
  ISAPrecision precision = ISAPrecision::Half;
  ISAOperandValue value;
};

struct ISASrcOperand {
  bool r = false;    ///< advances with each repeat
  bool last = false; ///< last use of the register
  bool abs = false;
  bool neg = false; ///< after abs
  bool not_ = false;
  bool high = false;
  bool low = false;
  bool signed_ = false;
  bool unsigned_ = false;
  bool inverted = false; ///< a predicate
  bool nSH = false;
  ISAInterp interp = ISAInterp::None;
  ISAMajor major = ISAMajor::None;
  ISAPrecision precision = ISAPrecision::Full;
  ISAOperandValue value;
};

//===----------------------------------------------------------------------===//
// What follows the mnemonic. -1 means absent where 0 has a meaning.
//===----------------------------------------------------------------------===//

/// Instructions with two sources
enum class ISACondition : uint8_t { None, Unknown, LT, LE, GT, GE, EQ, NE };

/// Instructions with three sources
struct ISAAlu3Modifiers {
  ISAType first = ISAType::None;
  ISAType second = ISAType::None;
};

struct ISAMovModifiers {
  ISAType first = ISAType::None;  ///< of the source
  ISAType second = ISAType::None; ///< of the destination
  uint32_t width = 0;             ///< movmsk: in bits
};

/// The matrix unit's instructions; the elementary functions have none.
struct ISAMatrixShape {
  uint8_t m = 0; ///< 0 is 16, 1 is 32, 2 is 64
  uint8_t n = 0;
  ISAInterp layout = ISAInterp::None;
  ISAType first = ISAType::None;
  ISAType second = ISAType::None;
};
using ISAEfuModifiers = std::optional<ISAMatrixShape>;

struct ISAFlowModifiers {
  uint32_t w = 0; ///< lanes in a cluster
  int32_t index = -1;
};

struct ISATexModifiers {
  enum ImageOperation : uint8_t {
    NoOperation,
    UnknownOperation,
    Hof,
    Pcmn,
    Sad,
    Ssd,
    Conv,
    Mm,
    MacroSAD,
    MacroSSD,
    Pack4SAD,
    Pack4SSD,
  };
  enum ShuffleMode : uint8_t { NoShuffle, Brcst, Horiz, Vert, Diag };
  enum Pattern : uint8_t { NoPattern, L, Diamond, Horizontal2, Vertical2 };

  ImageOperation imageOperation = NoOperation;
  ShuffleMode shuffleMode = NoShuffle;
  Pattern pattern = NoPattern;
  uint32_t width = 0;
  int32_t index = -1;
  bool a = false;      ///< array
  bool o = false;      ///< texel offsets
  bool v = false;      ///< untyped
  bool s = false;      ///< comparison
  bool threeD = false; ///< 3d
  bool s2en = false;   ///< sampler or texture come from a register
  bool clp = false;
  bool oneD = false; ///< 1d
  bool s34 = false;
  bool so = false;
  bool lodz = false;
  bool ilod = false;
  bool iloda = false;
  int32_t mode = -1;
  int32_t base = -1;
  int32_t offset = -1;
  bool rck = false;
  int32_t fb = -1;
};

struct ISALdstModifiers {
  enum Scope : uint8_t { NoScope, Gpu, Soc };
  enum Typing : uint8_t { NoTyping, Typed, Untyped };
  enum Packing : uint8_t { NoPacking, Packed, Unpacked };

  ISASpace space = ISASpace::None;
  Scope scope = NoScope;
  Typing typing = NoTyping;
  uint32_t width = 0;
  ISAType type = ISAType::None;
  uint32_t dimensions = 0;
  uint32_t count = 0; ///< elements
  uint32_t vl = 0;
  Packing packing = NoPacking;
  int32_t mode = -1;
  int32_t base = -1;
  int32_t offset = -1;
  bool rck = false;
  int32_t component = -1;
  bool n = false; ///< the result isn't wanted
};

struct ISASyncModifiers {
  enum Access : uint8_t { NoAccess, UnknownAccess, R, W, RW };
  enum Level : uint8_t { NoLevel, UnknownLevel, S, L };
  enum Sharing : uint8_t { NoSharing, UnknownSharing, Shr, All };
  enum AliasKind : uint8_t { NoKind, UnknownKind, Vgpr, Tex, Load, ImmTex, ImmLoad };

  ISASpace space = ISASpace::None;
  Access access = NoAccess;
  bool ack = false;
  Level level = NoLevel;
  Sharing sharing = NoSharing;
  ISAType type = ISAType::None;
  uint32_t number1 = 0;
  int32_t number2 = -1;
  AliasKind aliasKind = NoKind;
  int32_t number3 = -1;
  bool nohelper = false;
};

using ISAModifiers =
    std::variant<ISACondition, ISAAlu3Modifiers, ISAMovModifiers, ISAEfuModifiers, ISAFlowModifiers,
                 ISATexModifiers, ISALdstModifiers, ISASyncModifiers>;

//===----------------------------------------------------------------------===//
// The instruction
//===----------------------------------------------------------------------===//

struct ISAInstructionFlags {
  bool sy = false; ///< waits for long operations
  bool ss = false; ///< waits for short operations
  bool jp = false;
  bool ul = false;
  bool eolm = false;
  bool eogm = false;
  bool eostsc = false;
  bool eq = false;
  uint8_t rpt = 0; ///< runs so many times more
  uint8_t nop = 0; ///< so many nops follow
  bool tl = false;
  bool fl = false;
};

struct ISAInstruction {
  uint64_t word = 0;
  uint32_t arch = 0; ///< Architecture
  ISAInstructionFlags flags;
  /// UNKNOWN when the architecture has no such instruction. The operands are then what the
  /// layout of the word's class gives.
  assembly::Opcode opcode = assembly::Opcode::UNKNOWN;
  ISAModifiers modifiers;
  llvm::SmallVector<ISADstOperand, 2> dsts;
  llvm::SmallVector<ISASrcOperand, 4> srcs;
};

} // namespace zgpu

#endif
