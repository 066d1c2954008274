//===- InstructionWord.h - The bits of the 64-bit instruction words -------===//
//
// The one description of the words that the GPU executes. The encoder and the
// assembler write them with it, the disassembler reads them:
//
//   Word |= isa::alu2::Opcode.put(3);
//   unsigned Opcode = isa::alu2::Opcode.get(Word);
//
// The upper three bits say which class of instruction a word is; the classes
// have a namespace each. Many bits serve several purposes, so fields overlap:
// the opcode decides which of them a word has.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_SHADEROBJECT_INSTRUCTIONWORD_H
#define ZGPU_SHADEROBJECT_INSTRUCTIONWORD_H

#include "ShaderObject/BitField.h"
#include <cstdint>

namespace zgpu::isa {

//===----------------------------------------------------------------------===//
// All classes
//===----------------------------------------------------------------------===//

enum class Category : uint8_t { Flow, Mov, Alu2, Alu3, Efu, Tex, Ldst, Sync };

constexpr BitField CategoryCode{61, 3};
constexpr BitField Sy{60}; ///< wait for long operations
constexpr BitField Jp{59}; ///< a place where branches meet
constexpr BitField Ss{44}; ///< wait for short operations; not in Tex and Ldst
constexpr BitField Ul{45}; ///< Mov, Alu2 and Alu3

constexpr Category getCategory(uint64_t Word) { return Category(CategoryCode.get(Word)); }

/// How register fields of eight bits name registers. Only destinations and the sources of some
/// classes know the codes from FunctionPointer on.
enum RegisterCode : uint32_t {
  FirstGpr = 0, ///< 4 x register + component, also in the other files
  FirstUniform = 192,
  FirstEfuLocal = 224,
  FunctionPointerCode = 240,
  MbRegCode = 241,
  CcrCode = 242,
  FirstAddress = 244,          ///< a0, a1: destinations of moves
  FirstUniformPredicate = 244, ///< all other destinations
  FirstPredicate = 248,
  FirstDummy = 252,
};

/// The source field of twelve bits that Alu2, Alu3, Efu and moves share. A constant register fills
/// it with its number, and an integer with its value; the field's kind lies elsewhere in the word.
namespace source {
constexpr BitField Code{0, 8}; ///< RegisterCode, or the number of a register l
constexpr BitField Local{8};   ///< since Oriole: a register l
constexpr BitField Last{10};   ///< last use of the register
constexpr BitField Relative{11};

// Relative to a0
constexpr BitField Offset{0, 10};
constexpr BitField ShortOffset{0, 8}; ///< since Oriole, but for constants
constexpr BitField RelativeToLocal{9};
constexpr BitField RelativeToConst{10};

// Immediates. Their highest bit tells an integer from the index of a named constant.
constexpr BitField ConstantIndex{0, 4};
constexpr uint32_t FullConstant = 0x800;
constexpr uint32_t HalfConstant = 0xC00;

// Since Oriole a register source can also be an immediate of nine bits.
constexpr BitField ShortImmediate{0, 9};
constexpr BitField IsShortImmediate{9, 2}; ///< 3
constexpr uint32_t ShortInteger = 0x600;
constexpr uint32_t ShortFullConstant = 0x700;
constexpr uint32_t ShortHalfConstant = 0x780;
} // namespace source

/// What the source field of an Alu2 or Efu word, or of a move, holds.
enum class SourceKind : uint8_t { Register, Constant, Immediate, None };

//===----------------------------------------------------------------------===//
// Branches, calls, nops
//===----------------------------------------------------------------------===//

namespace flow {
constexpr BitField Target{0, 32}; ///< signed, in words from this one
constexpr BitField TargetKind{50, 2};
constexpr BitField OpcodeLow{55, 4};
constexpr BitField OpcodeHigh{49};

constexpr BitField Eolm{32};
constexpr BitField Eogm{33};
constexpr BitField Eostsc{34};
constexpr BitField Eq{48};
constexpr BitField Repeat{40, 3};
constexpr BitField Tl{40};
constexpr BitField Fl{41};

constexpr BitField StateBit{32, 5}; ///< condition of brac
constexpr BitField BranchKind{37, 3};
constexpr BitField ForceMask{37, 2}; ///< 1 forcemaskon, 2 forcemaskoff
constexpr BitField Sp{37};           ///< shps.sp, shpe.sp

constexpr BitField Predicate{53, 2};
constexpr BitField PredicateInverted{52};
constexpr BitField Predicate2{46, 2};
constexpr BitField Predicate2Inverted{45};
constexpr BitField Multi{52};           ///< getlast_multi
constexpr BitField ClusterWidth{53, 2}; ///< getlast
} // namespace flow

//===----------------------------------------------------------------------===//
// Moves and conversions
//===----------------------------------------------------------------------===//

namespace mov {
constexpr BitField Opcode{57, 2}; ///< 0 move, 1 movp, 2 several registers, 3 movmsk
constexpr BitField Dst{32, 8};
constexpr BitField Repeat{40, 2};
constexpr BitField Sat{42};
constexpr BitField SrcRepeat{43}; ///< the source advances; with a0 and a1 the unsigned form
constexpr BitField DstType{46, 3};
constexpr BitField RelativeDst{49}; ///< with a0, since Oriole: a move with bounds
constexpr BitField SrcType{50, 3};
constexpr BitField SrcKind{53, 2};
constexpr BitField Rounding{55, 2};

constexpr BitField Src{0, 32}; ///< an immediate needs them all
constexpr BitField SrcOfBounded{0, 14};
constexpr BitField LowerBound{14, 9};
constexpr BitField UpperBound{23, 9};
constexpr BitField Lane{23, 7}; ///< movs
constexpr BitField LaneFromA0{30};
constexpr BitField HasLane{31};

constexpr BitField RegisterList{40, 2}; ///< 0 swz, 1 gat, 2 sct
constexpr BitField Register0{0, 8};
constexpr BitField Register1{8, 8};
constexpr BitField Register2{16, 8};
constexpr BitField Register3{24, 8};
constexpr BitField MaskWidth{40, 2}; ///< movmsk: registers of 32 bits, less one
} // namespace mov

//===----------------------------------------------------------------------===//
// Arithmetic with one or two sources
//===----------------------------------------------------------------------===//

namespace alu2 {
constexpr BitField Opcode{53, 6};
constexpr BitField Dst{32, 8};
constexpr BitField Src0{0, 12};
constexpr BitField Src0Kind{12, 2};
constexpr BitField Src0Modifiers{14, 2}; ///< bit 0 negates, bit 1 takes the absolute value
constexpr BitField Src1{16, 12};
constexpr BitField Src1Kind{28, 2};
constexpr BitField Src1Modifiers{30, 2};
constexpr BitField Repeat{40, 2};
constexpr BitField Saturate{42};
constexpr BitField Src0Repeat{43}; ///< without repeats bit 0 of the nops that follow
constexpr BitField Src1Repeat{51}; ///< without repeats bit 1 of them
constexpr BitField DstConvert{46}; ///< the destination has the other precision
constexpr BitField ShrOrEi{47};
constexpr BitField Condition{48, 3};
constexpr BitField Full{52};

// Variants of an opcode
constexpr BitField MinMax{48, 2};
constexpr BitField PackedMax{48};
constexpr BitField Src0Half{49}; ///< packed operations
constexpr BitField Src1Half{50};
constexpr BitField Flat{50};
} // namespace alu2

//===----------------------------------------------------------------------===//
// Arithmetic with three sources
//===----------------------------------------------------------------------===//

namespace alu3 {
constexpr BitField Opcode{55, 4};
constexpr BitField SecondSet{13}; ///< bit 4 of the opcode
constexpr BitField Dst{32, 8};
constexpr BitField Src0{0, 12};
constexpr BitField Src0Constant{12}; ///< a constant register or an immediate
constexpr BitField Src0Modifier{14};
constexpr BitField Src1{47, 8};
constexpr BitField Src1Modifier{30};
constexpr BitField Src2{16, 12};
constexpr BitField Src2Constant{28};
constexpr BitField Src2Modifier{31};
constexpr BitField Repeat{40, 2};
constexpr BitField Src0Repeat{43}; ///< without repeats bit 0 of the nops that follow
constexpr BitField Src1Repeat{15}; ///< without repeats bit 1 of them
constexpr BitField Src2Repeat{29};
constexpr BitField Saturate{42};
constexpr BitField DstConvert{46}; ///< the destination has the other precision

// Variants of an opcode
constexpr BitField MixedTypes{40, 2}; ///< mad.m32, pfma.m32
constexpr BitField Wide{42};          ///< the shift group works on 32 bits
constexpr BitField Accumulate{42};    ///< wmm.accu
constexpr BitField WmmSrcFull{31};
constexpr BitField WmmDstFull{46};
} // namespace alu3

//===----------------------------------------------------------------------===//
// Elementary functions, and the matrix unit
//===----------------------------------------------------------------------===//

namespace efu {
constexpr BitField Opcode{53, 6};
constexpr BitField Dst{32, 8};
constexpr BitField Src{0, 12};
constexpr BitField SrcKind{12, 2};
constexpr BitField SrcModifiers{14, 2};
constexpr BitField Repeat{40, 2};
constexpr BitField SrcRepeat{43};
constexpr BitField DstConvert{46}; ///< the destination has the other precision
constexpr BitField Full{52};
} // namespace efu

namespace matrix {
constexpr BitField Opcode{53, 6};
constexpr BitField Src0{0, 8};
constexpr BitField Folded{8}; ///< the layout of stm and ldm; of the first source of malu_wmma
constexpr BitField RowMajor{9};
constexpr BitField Src2Low{12, 4}; ///< offset in matrix memory
constexpr BitField Src1{16, 8};
constexpr BitField Src1Folded{24};
constexpr BitField Src1ColumnMajor{25}; ///< the opposite of RowMajor
constexpr BitField Src2High{28, 4};
constexpr BitField Dst{32, 8};
constexpr BitField ShapeM{40, 2};
constexpr BitField Saturate{42};
constexpr BitField Accumulate{43};
constexpr BitField ShapeN{46, 2};
constexpr BitField Type{48, 3};
} // namespace matrix

//===----------------------------------------------------------------------===//
// Textures
//===----------------------------------------------------------------------===//

namespace tex {
constexpr BitField Opcode{54, 5};
constexpr BitField Full{0}; ///< the sources are full precision
constexpr BitField Src0{1, 8};
constexpr BitField Src1{9, 8};
constexpr BitField Src1Wide{9, 12}; ///< a constant register, or an immediate
constexpr BitField Weight{9, 8};
constexpr BitField BufferOffset{9, 8};
constexpr BitField Src1Constant{47};
constexpr BitField Sampler{21, 4};
constexpr BitField Texture{25, 7};

constexpr BitField Dst{32, 8};
constexpr BitField WriteMask{40, 4};
constexpr BitField Fb{40, 3};
constexpr BitField DstType{44, 3};

constexpr BitField S34{17};
constexpr BitField Extension{18}; ///< 1d, clp, lodz, ilod, by opcode
constexpr BitField ThreeD{48};
constexpr BitField Array{49};
constexpr BitField Shadow{50}; ///< isam: v
constexpr BitField OffsetEnabled{52};
constexpr BitField Bit53{53}; ///< an immediate source, so, a pair id, by opcode

// The sampler or the texture comes from a register
constexpr BitField Bindless{51};
constexpr BitField BindlessSrc{21, 8};
constexpr BitField BindlessMode{29, 3};
constexpr BitField Base0{47}; ///< bit 0 of the base
constexpr BitField Base1{19, 2};
constexpr BitField Base3{17}; ///< since Oriole

// Variants of an opcode
constexpr BitField Variant{50}; ///< since Oriole: isam.t
constexpr BitField Multiply0{52};
constexpr BitField Multiply1{48};
constexpr BitField ImageLow{19, 2}; ///< operation of img
constexpr BitField ImageBit2{18};
constexpr BitField ImageBit3{53};
constexpr BitField BindlessImageBit0{50}; ///< operation of img_bindless: bits 2 and 3 as in img
constexpr BitField BindlessImageBit1{52};
constexpr BitField GatherBit0{50};
constexpr BitField GatherBit1{48};
constexpr BitField QuadShuffle{53}; ///< otherwise brcst.active
constexpr BitField ShuffleMode{19, 2};
constexpr BitField WidthLow{19, 2};
constexpr BitField WidthHigh{18};
} // namespace tex

//===----------------------------------------------------------------------===//
// Loads, stores, atomics
//===----------------------------------------------------------------------===//

namespace ldst {
constexpr BitField Opcode{54, 5};
// The extended form, for resources: both flags are set and the opcode moves.
constexpr BitField Extended0{22};
constexpr BitField Extended1{53};
constexpr BitField ExtendedOpcode{14, 6};

constexpr BitField Type{49, 3};

// The source's address or register, or an immediate
constexpr BitField SrcOffset{0}; ///< there is a base and an offset
constexpr BitField Src{1, 8};
constexpr BitField High{9, 5}; ///< upper bits of either side's offset
constexpr BitField SrcWideOffset{1, 13};
constexpr BitField SrcBase{14, 8};
constexpr BitField SrcImmediate{22};

constexpr BitField Src1Immediate{23};
constexpr BitField Src1{24, 8};
constexpr BitField ElementCount{24, 3};
constexpr BitField NonSharing{29};
constexpr BitField CacheMode{30, 2}; ///< 1 ldthr, 2 ldx, 3 ldthr_cche; 1 ldraystk

// The destination's address or register
constexpr BitField Dst{32, 8};
constexpr BitField DstOffset{40}; ///< there is a base and an offset
constexpr BitField DstBase{41, 8};
constexpr BitField DstImmediate{52};

// Indexed addresses: base + index + offset
constexpr BitField ConstantBase{13};
constexpr BitField BaseHigh{9, 3};
constexpr BitField IndexedOffsetHigh{12};
constexpr BitField KiteShift{12, 2}; ///< Kite: base + (index << shift) + offset
constexpr BitField KiteOffset{9, 2};

// Atomics, shuffles
constexpr BitField MemorySpace{52, 2}; ///< 0 l, 1 g, 2 gen
constexpr BitField Scope{0};           ///< gpu, otherwise soc
constexpr BitField HasLimit{23};       ///< inc.rg, dec.rg
constexpr BitField ShuffleKind{45, 4};
constexpr BitField ShuffleWidth{41, 4};

// Resources
constexpr BitField Packed{0}; ///< atomics: n
constexpr BitField Base{1, 3};
constexpr BitField WideBase{1, 5};
constexpr BitField HasWideBase{20}; ///< since Oriole
constexpr BitField OffsetHigh{4, 2};
constexpr BitField OffsetLow{54, 5};
constexpr BitField HasOffset{23};
constexpr BitField Mode{6, 3};
constexpr BitField Dimension{9, 2}; ///< less one
constexpr BitField Component{9, 2};
constexpr BitField Typed{11};
constexpr BitField Uniform{11};  ///< ldc.u
constexpr BitField Count{12, 2}; ///< less one
constexpr BitField FullCoordinates{21};
constexpr BitField WideCount{32, 8}; ///< less one; the k forms
constexpr BitField Rck{40};
constexpr BitField Descriptor{41, 8};
constexpr BitField VectorLength{54, 5};
constexpr BitField Variant{52};     ///< k, m, .w, blk.gpr, by opcode
constexpr BitField LoadsTexels{40}; ///< since Oriole: the .t forms of loads
constexpr BitField StoresTexels{0}; ///< since Oriole: the .t forms of stores
} // namespace ldst

//===----------------------------------------------------------------------===//
// Barriers, caches, aliases
//===----------------------------------------------------------------------===//

namespace sync {
constexpr BitField Opcode{55, 4};
constexpr BitField Variant{51, 2}; ///< access, level, sharing; the form of an opcode
constexpr BitField Ack{53};
constexpr BitField Global{54}; ///< memory space g, otherwise l

constexpr BitField Credit{32, 2};
constexpr BitField VgsType{34, 4};
constexpr BitField BlockId{38, 2};
constexpr BitField RawImmediate{0, 4};

// Aliases
constexpr BitField Dst{32, 8};
constexpr BitField AliasCount{40, 4};
constexpr BitField NoHelper{45};
constexpr BitField AliasKind{46, 2}; ///< 0 tex, 1 mem, 2 rt
constexpr BitField Integer{48};
constexpr BitField Full{50};
constexpr BitField SrcKind{51, 2};  ///< SourceKind
constexpr BitField SrcCount{53, 2}; ///< less one
constexpr BitField Immediate{0, 32};
constexpr BitField HalfImmediate{0, 16};
constexpr BitField Src0{0, 8};
constexpr BitField Src1{8, 8};
constexpr BitField Src2{16, 8};
constexpr BitField Src3{24, 8};
constexpr BitField Constant0{0, 12};
constexpr BitField Constant1{12, 12};
} // namespace sync

} // namespace zgpu::isa

#endif
