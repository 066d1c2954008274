//===- Attributes.h - What each instruction accepts, and its fixed bits ---===//
//
// Each class of instructions has a record of its own. The checks read from it what an
// instruction takes, the encoder which bits it has whatever its operands. The records
// of all instructions are the rows of the .def files beside this one; a field that a
// row doesn't name has the value that it has here.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ASSEMBLY_ASSEMBLER_TABLES_ATTRIBUTES_H
#define ZGPU_ASSEMBLY_ASSEMBLER_TABLES_ATTRIBUTES_H

#include "Assembly/Vocabulary.h"
#include "Foundation/Architecture.h"
#include <array>

namespace zgpu::assembly {

//===----------------------------------------------------------------------===//
// Where something is supported
//===----------------------------------------------------------------------===//

/// The architectures that have something: those in one of the ranges.
using ArchitectureList = llvm::ArrayRef<ArchitectureRange>;

template <Architecture A> inline constexpr ArchitectureRange SinceRange[] = {{A, std::nullopt}};
template <Architecture A> inline constexpr ArchitectureRange UntilRange[] = {{std::nullopt, A}};
inline constexpr ArchitectureRange EverywhereRange[] = {{}};
inline constexpr ArchitectureRange QuailOrOriole1Ranges[] = {{Quail, {}}, {Oriole1, {}}};

constexpr ArchitectureList Nowhere;
constexpr ArchitectureList Everywhere = EverywhereRange;
constexpr ArchitectureList SinceLoon = SinceRange<Loon>;
constexpr ArchitectureList SinceOriole = SinceRange<Oriole>;
constexpr ArchitectureList SinceQuail = SinceRange<Quail>;
constexpr ArchitectureList SinceOriole1 = SinceRange<Oriole1>;
constexpr ArchitectureList UntilKite = UntilRange<Kite>;
constexpr ArchitectureList UntilLoon = UntilRange<Loon>;
constexpr ArchitectureList QuailOrOriole1 = QuailOrOriole1Ranges;

/// Does Arch lie in one of the ranges?
bool isArchitectureSupported(ArchitectureList Architectures, uint32_t Arch);

/// Which datatypes of an enumeration are accepted, and where.
template <typename Type> struct DatatypeSupport {
  uint16_t everywhere = 0;
  uint16_t sinceOriole = 0;

  static constexpr DatatypeSupport make(std::initializer_list<Type> Everywhere,
                                        std::initializer_list<Type> SinceOriole = {}) {
    DatatypeSupport Support;
    for (Type T : Everywhere)
      Support.everywhere |= 1u << unsigned(T);
    for (Type T : SinceOriole)
      Support.sinceOriole |= 1u << unsigned(T);
    return Support;
  }

  ArchitectureList get(Type T) const {
    if (everywhere >> unsigned(T) & 1)
      return Everywhere;
    return sinceOriole >> unsigned(T) & 1 ? SinceOriole : Nowhere;
  }
};

//===----------------------------------------------------------------------===//
// Arithmetic
//===----------------------------------------------------------------------===//

enum class ALU2SourceCount : uint32_t { OneSource, TwoSources };
enum class MinMax3SrcMode : uint32_t { Min3, MaxMin, MinMax, Max3 };

/// The flags that the word can hold for a source.
enum class ALU2SourceFlags : uint32_t {
  NoFlags,
  NegateAbsolute, ///< (neg), (abs), (absneg), (not)
  Negate,         ///< (neg), (not)
  HighLow         ///< one of (high) and (low), which must be there
};

struct ALU2Attributes {
  uint32_t opcode = 0;
  ALU2SourceCount sourceCount = ALU2SourceCount::OneSource;
  /// The instruction itself changes the precision; the destination must have this one.
  std::optional<Precision> fixedDestinationPrecision;
  std::optional<Precision> fixedSourcePrecision;
  /// Where the destination may have another precision than the sources.
  ArchitectureList destinationConversionSince;
  std::optional<MinMax3SrcMode> minMax3SrcMode;
  std::optional<uint32_t> packedMinMaxMode; ///< 0 minimum, 1 maximum
  bool predicateDestination = false;
  bool dummyDestination = false;
  bool usesComparisonMode = false;
  bool supportsClamp = false;
  bool supportsSat = false;
  bool supportsShr = false;
  bool supportsEi = false;
  ALU2SourceFlags src0Flags = ALU2SourceFlags::NoFlags;
  ALU2SourceFlags src1Flags = ALU2SourceFlags::NoFlags;
  bool fullPrecisionSrc1 = false;
  bool mixedPrecisionSources = false;
  bool fullPrecisionSourceRequired = false;
  bool flatForm = false;         ///< tells flat.b from bary.f
  bool duplicateSource0 = false; ///< in the empty place of source 1, on chips with an erratum
};

enum class ALU3ImmediateMode : uint32_t {
  NoImmediates,
  Unsigned12,   ///< 12 bits in place of the source
  AluImmediates ///< those of ALU2 instructions, since Oriole
};
enum class SourceFlagClass : uint32_t {
  NoSourceFlags,
  Negate,
  Invert,
  Absolute,
  HalfSelect,       ///< one of (high) and (low), which must be there
  Signedness,       ///< one of (signed) and (unsigned), which must be there
  SignednessAndHalf ///< both of these
};

struct ALU3Attributes {
  uint32_t opcode = 0;
  bool additionalOpcode = false; ///< the second page of opcodes
  bool supportsClamp = false;
  bool supportsSat = false;
  ALU3ImmediateMode immediateMode = ALU3ImmediateMode::NoImmediates;
  std::optional<Precision> sourcePrecision; ///< of all three
  /// Precisions that the sources must have where they differ or don't decide that of the result.
  std::optional<std::array<Precision, 3>> fixedSourcePrecisions;
  std::optional<Precision> destinationPrecision; ///< of the result before it is converted
  bool convertsDestination = false; ///< the destination may have another precision than the result
  bool forceDestinationConvert = false; ///< the bit for it tells two instructions apart
  bool mixedPrecisionSources = false;
  bool fullPrecisionSourceRequired = false;
  bool usesDatatypeTriple = false;
  bool usesDatatypePair = false;
  bool shiftGroup = false;
  bool matrixMultiply = false;
  bool accumulate = false;
  std::array<SourceFlagClass, 3> sourceFlagClasses = {};
};

struct EFUAttributes {
  uint32_t opcode = 0;
  ArchitectureList destinationConversionArchitectures;
};

enum class MALUForm : uint32_t {
  StoreMatrix,
  LoadMatrix,
  MatrixMultiply,
  MatrixMultiplyAccumulate
};

struct MALUAttributes {
  uint32_t opcode = 0;
  MALUForm form = MALUForm::StoreMatrix;
  bool accumulate = false;
  /// Where a modifier is accepted it is required too.
  ArchitectureList shapeArchitectures;
  ArchitectureList layoutArchitectures;
  ArchitectureList memoryDatatypeArchitectures;
  ArchitectureList wmmaDatatypeArchitectures;
  ArchitectureList destinationFlagArchitectures; ///< (sat) on a destination in MALU memory
  ArchitectureList layoutOrderArchitectures;     ///< (linear) and (folded) on GPR sources
};

//===----------------------------------------------------------------------===//
// Moves and flow
//===----------------------------------------------------------------------===//

enum class ConversionRule : uint32_t { SameType, SamePrecisionTwin, AnyPair };
enum class SwizzleMode : uint32_t { Swizzle, Gather, Scatter };

struct DatatypePair {
  Datatype source;
  Datatype destination;
};

struct MOVAttributes {
  uint32_t opcode = 0;
  ConversionRule conversionRule = ConversionRule::SameType;
  bool allowsDatatypePair = false;
  std::optional<DatatypePair> defaultDatatypes;
  DatatypeSupport<Datatype> sourceDatatypeArchitectures; ///< of a source type without a second one
  bool requiresMaskWidth = false;
  bool allowsRepeat = false;
  bool allowsSaturate = false;
  bool allowsRounding = false;
  /// What the destination must be. Without any of them: a GPR, a uGPR or mbreg.
  bool uGprDestination = false;
  bool pcRegDestination = false;
  bool dr63Destination = false;
  bool a0Destination = false;
  bool a1Destination = false;
  std::optional<Precision> defaultDestinationPrecision;
  bool uForm = false;
  bool destinationOnly = false;
  bool allowsLaneId = false;
  bool hasRangeBounds = false;
  std::optional<SwizzleMode> swizzleMode;
};

enum class BranchKind : uint32_t { Br, Brao, Braa, Brac, Bany, Ball };
enum class FlowOperandForm : uint32_t { NoOperands, OptionalTarget, Target };

/// A width that getlast accepts.
struct ClusterWidthOption {
  Suffix modifier;
  uint32_t encoding;
  ArchitectureList architectures;
};

struct FLOWAttributes {
  uint32_t opcode = 0;
  bool extendedOpcode = false; ///< the second page of opcodes
  FlowOperandForm operandForm = FlowOperandForm::NoOperands;
  ArchitectureList optionalTargetSince; ///< where the optional target may be given
  bool allowsPcRegTarget = false;
  bool allowsEolm = false;
  bool allowsEogm = false;
  bool allowsEq = false;
  ArchitectureList eostscSince = Everywhere;
  ArchitectureList waveHintSince = Everywhere;
  ArchitectureList repeatUntil = Everywhere; ///< where repeats are accepted
  bool allowsStateBitPosition = false;
  std::optional<BranchKind> branchKind;
  std::optional<uint8_t> multiMode;
  uint32_t forceMaskMode = 0;
  bool spForm = false;
  llvm::ArrayRef<ClusterWidthOption> clusterWidths; ///< one of them is required
};

//===----------------------------------------------------------------------===//
// Textures
//===----------------------------------------------------------------------===//

/// The operands in their order; S, T and Wt are descriptors.
enum class TEXForm : uint32_t {
  None,
  Dst,
  DstT,
  DstSrc2,
  DstSrc0,
  DstSrc0T,
  DstSrc0ST,
  DstSrc0WtST,
  DstSrc0Src2,
  DstSrc0Src1,
  DstSrc0Src1T,
  DstSrc0Src1ST,
  DstSrc0Src1WtST,
  DstSrc0Src1Src2,
  DstSrc1Src2
};

enum class TEXDstType : uint32_t {
  F16,
  F32,
  U16,
  U32,
  S16,
  S32,
  U8,
  SamplerFeedback,
  ResidenceCheck
};

struct TEXAttributes {
  uint32_t opcode = 0;
  std::optional<uint32_t> subOpcode;
  TEXForm form = TEXForm::None;
  /// Modifiers that are accepted
  bool allowsOffset = false;
  bool allowsArray = false;
  bool allowsShadow = false;
  bool allowsClp = false;
  bool allowsUntyped = false;
  bool allowsLinearGather = false;
  bool allows1D = false;
  bool allows3D = false;
  bool allowsImmediateBufferOffset = false;
  std::optional<Architecture> pairIdUntil; ///< a pair ID is required up to this one
  bool allowsSrc2 = false;
  bool requiresSrc2 = false;
  bool mmSubOpcodeSrc2ModeZeroOnly = false;
  bool allowsResidenceCheck = false;
  bool allowsWidth = false;
  bool allowsS34 = false;
  bool allowsS34CubeShadowArrayOnly = false;
  bool allowsQuadShuffleMode = false; ///< one of the modes is required
  std::optional<uint32_t> imgVariant; ///< an operation is required: 0 img, 1 img_bindless
  ArchitectureList feedbackSince;
  ArchitectureList gatherModeArchitectures;
  ArchitectureList sourceOptimizationSince;
  ArchitectureList lodzSince;
  ArchitectureList ilodSince;
  ArchitectureList highBindlessBaseArchitectures;
  ArchitectureList untypedRequiredArchitectures;
  ArchitectureList oneDRequiredArchitectures;
  /// Modifiers that old texts have and that mean nothing here
  bool ignoresOffset = false;
  bool ignoresShadow = false;
  bool ignoresUntyped = false;
  bool ignores3D = false;
  bool acceptsClpForCompatibility = false;
  /// Destination
  std::optional<TEXDstType> fixedDestinationType;
  ArchitectureList dummyDestinationSince;
  ArchitectureList u8DestinationArchitectures;
  bool allowsDatatypeModifier = false;
  std::optional<uint8_t> defaultDestinationMask;
  /// Source 1
  bool allowsImmediateSrc1 = false;
  ArchitectureList bindlessImmediateSrc1Since;
  ArchitectureList immediateBiasSince;
  ArchitectureList constantSrc1ExcludedArchitectures;
  ArchitectureList typeBitArchitectures; ///< where the word has the bit of .s and .v anyway
};

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

enum class LDSTDatatype : uint32_t { F16, F32, U16, U32, S16, S32, U8, U64, S8, S64 };

enum class MemoryAddressForm : uint32_t {
  BaseImmediate,     ///< a base register and maybe an offset
  ImmediateOrBase,   ///< an offset, a base register or both
  ImmOrA1Base,       ///< in constant memory: an offset, a1 or both
  ImmXOrA1,          ///< in constant memory: an offset or a1
  BaseOffsetRegister ///< a base register, an offset register and maybe an offset
};

struct MemoryOperandSpec {
  MemorySpace space;
  MemoryAddressForm addressForm;
};

enum class BlockTarget : uint32_t { LocalMemory, GPR, Constant };

struct LDSTAttributes {
  uint32_t opcode = 0;
  bool extendedOpcode = false; ///< in the 7-bit field
  std::optional<uint32_t> subOpcode;
  std::optional<LDSTDatatype> impliedDatatype; ///< then no datatype may be written
  bool allowsOtherDatatypes = false;           ///< but here
  DatatypeSupport<LDSTDatatype> supportedDatatypes;
  std::optional<MemoryOperandSpec> sourceMemory;
  std::optional<MemoryOperandSpec> destinationMemory;
  std::optional<uint8_t> accessVariant;
  uint8_t countBias = 0;                ///< the word has the element count less this
  bool constantOffsetHighField = false; ///< where the word has the offset into constant memory
  bool allowsNonSharingMode = false;
  bool loadTVariant = false;
  bool storeTVariant = false;
  /// Modifiers that are accepted
  bool allowsPackedModifier = false;
  bool allowsTypedModifier = false;
  bool allowsOffsetModifier = false;
  bool allowsRckModifier = false;
  bool allowsNModifier = false;
  bool allowsLengthModifier = false;
  bool allowsVectorLengthModifier = false;
  bool allowsDimensionModifier = false;
  bool allowsComponentModifier = false;
  bool typedByDefault = false;
  /// Image buffers and resources
  std::optional<BlockTarget> blockTarget;
  ArchitectureList uniformDataArchitectures; ///< where the data register may be a uGPR
  bool uniformData = false;                  ///< the data register must be a uGPR
  bool dataMayBeUniform = false;
  ArchitectureList destinationRuleSince = Everywhere; ///< where the destination may be the dummy
  bool coordinatePrecisionBit = false;
  bool vectorLengthRange = false;
  bool extraCoordinate = false;
  bool mVariantBit = false;
  /// Atomics
  std::optional<Architecture> u64GlobalOnlyUntil;
  std::optional<uint32_t> dataSourceCount;
  bool rgVariant = false;
  /// Pipes and rays
  bool writeVariant = false;
  std::optional<uint32_t> pipeOperandForm;     ///< 0 three operands, 1 one
  std::optional<uint32_t> rayIntersectionForm; ///< 1 five operands
};

//===----------------------------------------------------------------------===//
// Synchronisation
//===----------------------------------------------------------------------===//

enum class AliasKind : uint32_t { Texture, Memory, RenderTarget };

struct SYNCAttributes {
  uint32_t opcode = 0;
  std::optional<uint8_t> subOpcode;
  bool allowsMemoryLayer = false;
  bool allowsReadWrite = false;
  bool allowsAck = false;
  bool requiresSleepPeriod = false;
  bool requiresCacheLevel = false;
  std::optional<uint32_t> fixedCacheLevel;
  bool hasImmediateOperand = false;
  /// The pairs avgs and uvgs
  bool allowsVgsType = false;
  bool allowsVgprVgsType = false;
  bool allowsVgsCredit = false;
  ArchitectureList blockIdArchitectures;
  ArchitectureList immediateVgsTypeArchitectures;
  bool endVariant = false;
  /// Aliases
  std::optional<AliasKind> aliasKind;
  bool allowsAliasCount = false;
  bool renderTargetDestination = false;
  bool declaresOutputSymbol = false;
  ArchitectureList multiSourceArchitectures;
  ArchitectureList noHelperPixelsArchitectures;
};

/// A word written as a number
struct PseudoAttributes {};

} // namespace zgpu::assembly

#endif
