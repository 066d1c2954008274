//===- Records.h - What stands in the sections of a shader object ---------===//
//
// These structures are the bytes of the stored form, which the driver reads. A
// register is the number of its component in instruction words: 4n + c.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_SHADEROBJECT_RECORDS_H
#define ZGPU_SHADEROBJECT_RECORDS_H

#include "llvm/ADT/StringRef.h"
#include <array>
#include <cstdint>
#include <cstring>

namespace zgpu {

/// Stands where a symbol has no register.
constexpr uint32_t NoHWRegister = 0xFFFFFFFF;

/// SECT_SHADER_INFO
struct ZGPUShaderInfo {
  uint32_t reserved0;
  uint32_t mainEntry; ///< word where main begins; 0 in modules of kernels
  uint32_t stackSize;
  uint32_t fullRegs; ///< in registers of four components
  uint32_t halfRegs;
  uint32_t usesBarycentrics;
  uint32_t constRegs; ///< what the driver reserves in the constant file
  uint32_t killCount;
  uint32_t flags; ///< ShaderFlags
  uint32_t fullComponents;
  uint32_t halfComponents;
  uint32_t constComponents;
  uint32_t uniformRegs;
  uint32_t reserved13;
  uint32_t maxWaves; ///< that the registers leave room for
  uint32_t waveSize; ///< of a single wave; the wave-size mode is in the high half
  uint32_t constRamMode;
  uint32_t privateRegs;
  uint32_t privateRegsForm;
  uint32_t minVGSMem;
  uint32_t privateRegsLayout;
  uint32_t wavesPerProcessor;
  uint32_t chipMaxWaves;
  uint32_t preambleEnd;
  uint32_t perfHints; ///< PerfHints
  uint32_t maluMemSize;
  uint32_t branchDistance; ///< the longest forward jump, in percent of the shader
  uint32_t singleWavePair;
  uint32_t reserved28[2];
  uint32_t branchInLoop; ///< all forward jumps that always run, in percent of the shader
  uint32_t reserved31;
};
static_assert(sizeof(ZGPUShaderInfo) == 128);

/// Bits of ZGPUShaderInfo::flags
enum ShaderFlags : uint32_t {
  ShaderNeedsHelperPixels = 1u << 0,
  ShaderUsesA0 = 1u << 1,
  ShaderHasCalls = 1u << 2,
  ShaderIsHalfDominated = 1u << 3,
  ShaderStoresImages = 1u << 5,
  ShaderSupportsBinning = 1u << 6,
  ShaderHasSingleRegisterPool = 1u << 8,
  ShaderReportsMinimumOfRegisters = 1u << 9,
  ShaderRunsDoubleWaves = 1u << 10,
  ShaderPrivateMemoryIsPerFiber = 1u << 11,
  ShaderUsesInstanceUniforms = 1u << 12,
  ShaderWritesA0 = 1u << 13,
  ShaderHasEarlyPreamble = 1u << 15,
  ShaderHasPrivateRegs = 1u << 16,
  ShaderHasAtomics = 1u << 18,
  ShaderBroadcastsLocalMemory = 1u << 19,
  ShaderIsNonCoherent = 1u << 20,
  ShaderReadsPhysicalBuffers = 1u << 21,
  ShaderWritesPhysicalBuffers = 1u << 22,
  ShaderReadsPhysicalDescriptors = 1u << 23,
  ShaderJumpsFar = 1u << 24,
  ShaderHasDynamicOffsets = 1u << 25,
  ShaderHasCoherentBuffers = 1u << 27,
};

/// SECT_INPUT_SYMBOLS, SECT_OUTPUT_SYMBOLS, SECT_UNIFORM_SYMBOLS, SECT_SPECIAL_INPUT_SYMBOLS
struct ZGPUObjSymbol {
  char name[80];
  uint64_t location;
  uint32_t registerClass; ///< SymbolRegisterClass
  uint32_t firstRegister; ///< of four components
  uint32_t dataFormat;    ///< DataFormatType
  uint32_t arraySize;
  uint32_t swizzle[4]; ///< the register's component for each of the symbol's; 4 when there is none
  uint32_t interpolation;
  uint32_t reserved31;
  uint32_t numComponents;
  uint32_t type;
  uint32_t componentMask;
  uint32_t flags;
  uint32_t aliasMask; ///< components that reach the output without the shader
  uint32_t reserved37[5];

  llvm::StringRef getName() const { return {name, strnlen(name, sizeof(name))}; }
};
static_assert(sizeof(ZGPUObjSymbol) == 168);

enum SymbolRegisterClass : uint32_t {
  SymbolInGPR = 0,
  SymbolInHalfGPR = 1,
  SymbolInConst = 2,
  SymbolInHalfConst = 3,
  SymbolIsResource = 5,
  SymbolIsInterpolated = 7
};

enum DataFormatType : uint32_t {
  FormatUnknown = 0,
  FormatFloat = 1,
  FormatUInt16 = 2,
  FormatUInt32 = 3,
  FormatInt16 = 4,
  FormatInt32 = 5,
  FormatInt8 = 6,
  FormatResource = 9
};

/// SECT_CONST_TAB
struct ConstTableEntry {
  uint32_t Value[4];
  uint32_t RegIdx;
  uint32_t DataFormatType;
  uint32_t RegPrecision; ///< 1 for full
  uint32_t ConstFlags;
  uint32_t reserved[2];
};
static_assert(sizeof(ConstTableEntry) == 40);

/// SECT_CONST_BUF_DESCRIPTORS: a constant buffer that the driver copies into constant registers.
struct ConstBufferDescriptor {
  uint32_t firstRegister;
  uint32_t isValid;
  uint32_t registerClass; ///< SymbolRegisterClass
  uint32_t buffer;
  uint32_t byteOffset;
  uint32_t reserved5; ///< always 1
  uint32_t numComponents;
  uint32_t reserved7[5];
};
static_assert(sizeof(ConstBufferDescriptor) == 48);

/// SECT_COMPUTE_STAGE
struct ComputeStageRecord {
  uint32_t workGroupSize[3];
  uint32_t groupOffset; ///< registers of what the driver delivers
  uint32_t groupId;
  uint32_t localId;
  uint32_t localSize;
  uint32_t localMemoryBytes;
  uint32_t flags; ///< ComputeFlags
  uint32_t emptyVec4;
  uint32_t numGroups;
  uint32_t hasYield;
  uint32_t yieldRestoreEntry;
  uint32_t readsLocalId;
  uint32_t localLinearId;
  uint32_t packFactor[3];
  uint32_t packingMode;
  uint32_t shadingRate[3];
  uint32_t csWaveSize;
};
static_assert(sizeof(ComputeStageRecord) == 92);

enum ComputeFlags : uint32_t {
  ComputeSavesRegistersAtBarriers = 1,
  ComputeHasBarrier = 2,
  ComputeHasNoTiledRasterization = 4,
  ComputePacksWorkGroups = 8
};

/// What runs before the shader, by the driver's names.
namespace InitialFetch {
enum : uint32_t {
  PI2GPR, ///< interpolates an input
  Sample,
  Gather4R,
  Gather4G,
  Gather4B,
  Gather4A,
  PI2Color, ///< one of two that interpolate a colour, which bypasses the shader
  SampleA,  ///< in a layer
  SampleB,
  SampleL
};
}

/// SECT_INITIAL_TEXTURES: a fetch that starts before the shader.
struct ZGPU_PS_INITIAL_TEXTURE_ENTRY {
  uint32_t uvRegister;
  uint32_t samplerID;
  uint32_t textureID;
  uint32_t destRegID;
  uint32_t destMask;
  uint32_t precision; ///< odd: full registers
  uint32_t opcode;    ///< an InitialFetch
  uint32_t constMulTexEnable;
  uint32_t swizzles; ///< eight selectors of three bits
  uint32_t Flags;
  uint32_t samplerExtra;
  uint32_t textureExtra;
};
static_assert(sizeof(ZGPU_PS_INITIAL_TEXTURE_ENTRY) == 48);

enum InitialTextureFlags : uint32_t {
  ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_Bindless = 1,
  ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_ConstantS = 2,
  ZGPU_PS_INITIAL_TEXTURE_ENTRY_FLAGS_ConstantT = 4
};

/// SECT_INITIAL_TEXTURE_DATA
struct ZGPU_PS_INITIAL_TEXTURE_DATA {
  uint32_t flags;
  uint32_t constSlot; ///< constant registers of four components
  uint32_t thirdCoordSlot;
  uint32_t reserved[9];
};
static_assert(sizeof(ZGPU_PS_INITIAL_TEXTURE_DATA) == 48);

enum InitialTextureDataFlags : uint32_t {
  InitialIJNotWritten = 1,
  InitialNeedsNoHelperPixels = 2,
  InitialConstColor = 4,
  InitialHasThirdCoord = 32
};

/// SECT_KERNELS begins with what holds for all kernels: the registers of the values that the driver
/// delivers. Then come the kernels, each with its arguments behind it.
struct KernelSectionHeader {
  uint32_t numKernels;
  uint32_t reserved4;
  uint32_t dividedGlobalSize;
  uint32_t combinedGlobalSize;
  uint32_t dividedGlobalOffset;
  uint32_t combinedGlobalOffset;
  uint32_t localSize;
  uint32_t workDim;
  uint32_t localId;
  uint32_t combinedNumGroups;
  uint32_t dividedNumGroups;
  uint32_t groupIdOffset;
  uint32_t dividedGroupId;
  uint32_t localOffset;
  uint32_t smallestWaveSize;
  uint32_t hasLocalAtomics;
  uint32_t exLockPtr;
  uint32_t atomicLockPtr;
  uint32_t reserved72;
  uint32_t privateMemBase;
  uint32_t privateMemEnd;
  uint32_t localMemBase;
  uint32_t localMemEnd;
  uint32_t printfBuffer;
  uint32_t deviceQueue;
  uint32_t eventQueue;
  uint32_t profilingBuffer;
  uint32_t enqueuedLocalSize;
  uint32_t localLinearId;
  uint32_t scratchLM;
  uint32_t isLargeForCache;
  uint32_t hasOption125; ///< the caller has set it
  uint32_t ucheTrapBase;
  uint32_t reserved132[6];
  uint32_t isSplit; ///< each kernel is a program of its own
  uint32_t reserved160[3];
};
static_assert(sizeof(KernelSectionHeader) == 172);

struct ZGPUObjKernelSymbol {
  uint32_t length; ///< with the arguments
  uint32_t numArguments;
  uint32_t argumentOffset;
  uint32_t workGroupSize[3];
  uint32_t entry;
  uint32_t stackSize;
  uint32_t fullRegs; ///< of the kernel and all that it calls
  uint32_t halfRegs;
  uint32_t callDepth;
  uint32_t localMemoryBytes;
  uint32_t listCount; ///< sampler literals
  uint32_t listOffset;
  uint32_t nameLength;
  uint32_t vecTypeHint;
  uint32_t workGroupSizeHint[3];
  uint32_t waveSize; ///< 8 for single waves, 16 for double ones
  uint32_t flagsA;
  uint32_t reserved84[2];
  uint32_t reconvergenceLevels;
  uint32_t log2OfWaveSize; ///< constant registers for these two
  uint32_t waveSizeMinusOne;
  uint32_t flagsB;
  uint32_t yieldContextBase;
  uint32_t yieldContextSize;
  uint32_t MaxConcurrentSubgroups;
  uint32_t perWaveConstSize;
  uint32_t rasterization;
  uint32_t wavePairMode;
  uint32_t perfHints;
  uint32_t packingMode;
  uint32_t codeChecksum;
  uint32_t reserved144[3];
  uint32_t matrixAccumulators;
  uint32_t reserved160;
  uint32_t hasYield;
  uint32_t yieldRestoreEntry;
};
static_assert(sizeof(ZGPUObjKernelSymbol) == 172);

struct ZGPUObjKernelArgSymbol {
  uint32_t length;
  uint32_t ArgIdx;
  uint32_t placementClass; ///< a SymbolRegisterClass, or 4 and 5 for arguments in memory
  uint32_t placement;
  uint32_t sizeInBits;
  uint32_t kind;
  uint32_t addressQualifier;
  uint32_t access;
  uint32_t nameLength;
  uint32_t isFullPrecision;
  uint32_t swizzle[4];
  uint32_t placementFlags; ///< 1: constant memory or by value; 2: the whole buffer is in registers
  uint32_t reserved60;     ///< all ones
  uint32_t typeQualifiers;
  uint32_t numRegisters;
  uint32_t typeNameLength;
  uint32_t reserved76;
  uint32_t
      secondRegister; ///< a constant that tells a slot to the device, or where the buffer begins
  uint32_t hasConstSlot;
  uint32_t constSlot;
  uint32_t sizeRegister; ///< constant with the size of a tensor
  uint32_t isImageAsBuffer;
  uint32_t imageSlot;
  uint32_t imageVectorWidth;
  uint32_t imageElementType;
  uint32_t reserved112[8];
};
static_assert(sizeof(ZGPUObjKernelArgSymbol) == 144);

/// SECT_PROGRAM_VARIABLES: name, data and fix-ups stand behind each record.
struct ProgramVariableRecord {
  uint32_t length;
  uint32_t addressRegister;
  uint32_t sizeInWords;
  uint32_t nameLength;
  uint32_t numDataWords;
  uint32_t dataOffset;
  uint32_t numFixups;
  uint32_t fixupOffset;
  uint32_t reserved[16];
};
static_assert(sizeof(ProgramVariableRecord) == 96);

/// Where the data holds a pointer to another variable.
struct ProgramVariableFixup {
  uint32_t target; ///< index of a variable
  uint32_t offsetInTarget;
  uint32_t position; ///< in this variable's data
  uint32_t reserved[2];
};
static_assert(sizeof(ProgramVariableFixup) == 20);

/// SECT_VM_MAPPINGS
struct ZGPUObjVMMapping {
  char name[80];
  uint32_t isOutput;
  uint32_t numElements;
  struct {
    uint32_t symbol, element;
  } elements[4];
};
static_assert(sizeof(ZGPUObjVMMapping) == 120);

/// SECT_SRC_CODE_INTERLEAVE: two counts, then these, then the files.
struct ZGPUSrcCodeMapEntry {
  uint32_t word, file, hasScope, line, column;
};
static_assert(sizeof(ZGPUSrcCodeMapEntry) == 20);

struct ZGPUSrcCodeFilePath {
  uint32_t index;
  char path[256];
};
static_assert(sizeof(ZGPUSrcCodeFilePath) == 260);

} // namespace zgpu

#endif
