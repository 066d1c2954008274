//===- CheckedInstruction.h - An instruction that can be encoded ----------===//
//
// What the checks make of a parsed instruction: resolved registers, values that fit
// their fields, defaults filled in. Each class of instructions has a record of its own.
// The encoder reads these records and reports nothing; it relies on the checks.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_CHECKEDINSTRUCTION_H
#define ZGPU_ASSEMBLY_ASSEMBLER_CHECKEDINSTRUCTION_H

#include "Assembly/Assembler/Diagnostic.h"
#include "Assembly/Assembler/Tables/Attributes.h"
#include "llvm/ADT/SmallVector.h"
#include <string>
#include <variant>

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// Registers and sources
//===----------------------------------------------------------------------===//

struct RegisterRef {
  uint32_t number = 0; ///< 4 x register + component; the offset of a relative one
  RegisterFile file = RegisterFile::GPR;
  bool relative = false; ///< to a0
};

/// A constant that the arithmetic units know, by its number.
struct FloatConstant {
  uint32_t code;
};

/// A source of an arithmetic instruction.
struct SourceOperand {
  std::variant<RegisterRef, int32_t, FloatConstant> value;
  Precision precision = Precision::Full;
  bool last = false;          ///< (last)
  bool repeatApplies = false; ///< (r) on an instruction that repeats
  SourceLocation location;

  const RegisterRef *getRegister() const { return std::get_if<RegisterRef>(&value); }
  bool isInteger() const { return std::holds_alternative<int32_t>(value); }
  bool isImmediate() const { return !getRegister(); }
};

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

/// lt, le, gt, ge, eq, ne
using ComparisonMode = uint32_t;

struct Alu2Source : SourceOperand {
  SourceModifier modifier = SourceModifier::None;
  std::optional<bool> high; ///< (high) or (low)
};

struct Alu2Fields {
  RegisterRef dst;
  Precision dstPrecision = Precision::Full;
  SourceLocation dstLocation;
  bool clamp = false;
  bool sat = false;
  bool shr = false;
  bool ei = false;
  bool ss = false;
  bool ul = false;
  uint8_t repeatCount = 0;
  uint8_t nopCount = 0; ///< merged nops
  std::optional<ComparisonMode> comparisonMode;
  Alu2Source src0;
  std::optional<Alu2Source> src1;
};

struct Alu3Source : SourceOperand {
  bool modifier = false; ///< (neg), (not), (abs), (high) or (signed), as the instruction has it
};

struct Alu3Fields {
  RegisterRef dst;
  Precision dstPrecision = Precision::Full;
  SourceLocation dstLocation;
  bool saturate = false; ///< (clamp) or (sat)
  bool ss = false;
  bool ul = false;
  uint8_t repeatCount = 0;
  uint8_t nopCount = 0; ///< merged nops
  /// The datatypes in the suffix, numbered as their instructions are: f16f16f32, f32f32f16,
  /// f32f16f32, f32f16f16
  std::optional<uint32_t> datatypeTriple;
  std::optional<DatatypePair> datatypePair;
  std::array<Alu3Source, 3> sources;
};

struct EfuSource : SourceOperand {
  SourceModifier modifier = SourceModifier::None;
};

struct EfuFields {
  RegisterRef dst;
  Precision dstPrecision = Precision::Full;
  bool ss = false;
  uint8_t repeatCount = 0;
  EfuSource src;
};

enum class MatrixSize : uint32_t { Size16, Size32, Size64 };

/// A GPR or a place in the memory of the matrix unit.
struct MatrixOperand {
  uint32_t number = 0;
  bool isGpr = false;
  bool columnMajor = false; ///< of a GPR: (cmajor), otherwise (rmajor)
  bool folded = false;      ///< of a GPR: (folded), otherwise (linear)
};

struct MatrixFields {
  MatrixSize shapeM = MatrixSize::Size16;
  MatrixSize shapeN = MatrixSize::Size16;
  bool folded = false;                    ///< layout .f of stm and ldm
  std::optional<uint32_t> memoryDatatype; ///< u8, u16, u32
  std::optional<uint32_t> wmmaDatatype;   ///< see SuffixEntry
  bool ss = false;
  bool saturate = false;
  MatrixOperand dst;
  MatrixOperand src0;
  std::optional<MatrixOperand> src1;
  std::optional<uint32_t> src2; ///< what is added, in the memory of the matrix unit
};

//===----------------------------------------------------------------------===//
// Moves and flow
//===----------------------------------------------------------------------===//

enum class RoundingMode : uint32_t { None, Even, PositiveInfinity, NegativeInfinity };

/// The source of a move. An immediate is the bits of a value of the source's datatype.
using MoveSource = std::variant<RegisterRef, uint32_t>;

struct MovFields {
  Datatype sourceDatatype = Datatype::F32;
  Datatype destinationDatatype = Datatype::F32;
  std::optional<uint32_t> maskWidth; ///< w32, w64, w96, w128
  bool ss = false;
  bool ul = false;
  uint8_t repeatCount = 0;
  bool saturate = false;
  RoundingMode roundingMode = RoundingMode::None;
  bool last = false;
  bool sourceRepeat = false; ///< (r) on a move that repeats
  /// More than one only in moves of several registers.
  llvm::SmallVector<RegisterRef, 4> destinations;
  MoveSource source;
  llvm::SmallVector<RegisterRef, 3> furtherSources;
  std::optional<uint32_t> lowerBound;
  std::optional<uint32_t> upperBound;
  std::optional<uint32_t> laneId;
  bool laneIdIsA0 = false;
};

struct PredicateSource {
  uint32_t number = 0;
  bool invert = false;
};

struct PcRegTarget {};

/// Nothing, a distance in instructions, a label or the function pointer register.
using FlowTarget = std::variant<std::monostate, int32_t, std::string, PcRegTarget>;

struct FlowFields {
  bool ss = false;
  bool eq = false;
  bool tl = false;
  bool fl = false;
  bool eogm = false;
  bool eolm = false;
  bool eostsc = false;
  uint8_t repeatCount = 0;
  std::optional<uint32_t> stateBit;
  std::optional<uint32_t> clusterWidth; ///< as the word has it
  llvm::SmallVector<PredicateSource, 2> predicates;
  FlowTarget target;
};

//===----------------------------------------------------------------------===//
// Textures
//===----------------------------------------------------------------------===//

struct TexFields {
  /// Modifiers by their suffixes
  bool array = false;
  bool offsetEnabled = false;
  bool shadow = false;
  bool untyped = false;
  bool s2en = false;
  bool s34 = false;
  bool clp = false;
  bool so = false;
  bool lodz = false;
  bool ilod = false;
  bool iloda = false;
  bool oneD = false;
  bool threeD = false;
  std::optional<uint32_t> src2Mode;
  std::optional<uint32_t> src2Base;
  std::optional<uint32_t> imgSubOpcode;    ///< hof, pcmn, sad, ssd, conv, mm, ...
  std::optional<uint32_t> gatherMode;      ///< l, diamond, horizontal2, vertical2
  std::optional<uint32_t> quadShuffleMode; ///< brcst, horiz, vert, diag
  std::optional<uint32_t> width;           ///< w2, w4, w8, w16, w32
  std::optional<uint64_t> feedbackIndex;   ///< the number behind .fb
  std::optional<uint32_t> pairId;
  std::optional<uint32_t> immediateBufferOffset;

  std::optional<RegisterRef> dst;
  TEXDstType dstType = TEXDstType::F16;
  uint8_t dstMask = 0;
  Precision precision = Precision::Half; ///< of the sources
  std::optional<RegisterRef> src0;
  std::variant<std::monostate, RegisterRef, uint32_t> src1; ///< a register or an immediate
  std::variant<std::monostate, RegisterRef, uint32_t> src2;
  std::optional<uint32_t> sampler;
  std::optional<uint32_t> texture;
  std::optional<uint32_t> weight;
};

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

/// The address of a memory operand.
struct MemoryAddress {
  MemoryAddressForm form = MemoryAddressForm::BaseImmediate;
  std::optional<RegisterRef> base;
  std::optional<RegisterRef> offsetRegister;
  uint32_t shift = 0;  ///< Kite: of the offset register, in units of the data
  bool fromA1 = false; ///< constant memory: the base is a1
  int32_t offset = 0;
};

using OperandTarget = std::variant<RegisterRef, MemoryAddress, uint8_t>;

/// Loads and stores of the plain form.
struct PlainAccess {
  OperandTarget destination;
  OperandTarget source0;
  std::variant<uint32_t, RegisterRef> elementCount;
  bool nonSharing = false;
};

/// ldl.blk
struct BlockLoad {
  RegisterRef destination;
  RegisterRef source; ///< the base of the address, or what follows an immediate address
  std::optional<uint32_t> offset;
  RegisterRef source1;
};

/// Atomics on memory.
struct AtomicAccess {
  MemorySpace memory = MemorySpace::Global;
  bool gpuLayer = false; ///< of global or generic memory: the GPU's, not the soc's
  RegisterRef destination;
  RegisterRef base;
  int32_t offset = 0;
  std::optional<RegisterRef> data;
};

/// A register or an immediate of eight bits.
using ResourceOperand = std::variant<std::monostate, RegisterRef, uint8_t>;

/// Image buffers, resources, constants: all that is reached through descriptors.
struct ResourceAccess {
  std::optional<uint32_t> dimension; ///< 1d, 2d, 3d
  std::optional<uint32_t> component;
  bool typed = false;
  bool packed = false;
  uint32_t length = 1;
  uint32_t vectorLength = 0;
  bool rck = false;
  bool nFlag = false;
  std::optional<uint32_t> offset;
  uint32_t mode = 0;
  uint32_t base = 0;
  Precision coordinatePrecision = Precision::Full;
  std::optional<RegisterRef> destination; ///< absent in the .k forms, which write constants
  ResourceOperand coordinate;
  ResourceOperand descriptor;
};

struct ShuffleAccess {
  uint32_t width = 0; ///< 0 all, 1 w4, 2 w8
  RegisterRef destination;
  RegisterRef source0;
  std::variant<RegisterRef, uint8_t> source1;
};

/// Instructions with up to five registers and nothing else: ids, pipes, rays and trees.
struct RegisterAccess {
  llvm::SmallVector<RegisterRef, 2> destinations;
  llvm::SmallVector<RegisterRef, 4> sources;
};

struct LdstFields {
  LDSTDatatype datatype = LDSTDatatype::F16;
  std::variant<PlainAccess, BlockLoad, AtomicAccess, ResourceAccess, ShuffleAccess, RegisterAccess>
      access;
};

//===----------------------------------------------------------------------===//
// Synchronisation
//===----------------------------------------------------------------------===//

struct SyncFields {
  bool ss = false;
  std::optional<uint32_t> memoryLayer; ///< 0 l, 1 g
  std::optional<uint32_t> sleepPeriod; ///< 0 s, 1 l
  std::optional<uint32_t> cacheLevel;  ///< 0 shr, 1 all
  bool read = false;
  bool write = false;
  bool ack = false;
  std::optional<uint32_t> vgsType; ///< vgpr, tex, load, immtex, immload
  std::optional<uint32_t> vgsCredit;
  std::optional<uint32_t> blockId;
  std::optional<uint32_t> immediate; ///< the operand of setq and syncq

  /// Aliases
  std::optional<Datatype> datatype;
  std::optional<uint32_t> aliasCount;
  uint32_t sourceCount = 1; ///< or how often a value repeats
  bool noHelperPixels = false;
  std::optional<RegisterRef> destination;
  std::variant<std::monostate, RegisterRef, uint32_t> source; ///< a register or the bits of a value
  llvm::SmallVector<RegisterRef, 3> furtherSources;
};

/// A word written as a number.
struct RawEncoding {
  uint64_t word = 0;
};

//===----------------------------------------------------------------------===//
// The instruction
//===----------------------------------------------------------------------===//

/// In the order of InstructionClass.
using InstructionFields = std::variant<Alu2Fields, Alu3Fields, EfuFields, MatrixFields, MovFields,
                                       FlowFields, TexFields, LdstFields, SyncFields, RawEncoding>;

struct CheckedInstruction {
  Opcode opcode = Opcode::NOP; ///< its row in the instruction table
  bool jp = false;
  bool sy = false;
  InstructionFields fields;
};

} // namespace zgpu::assembly

#endif
