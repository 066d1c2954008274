//===- Requests.h - What a driver and the compiler hand each other --------===//
//
// The tags of requests (Options.def) and contexts (ContextOptions.def), the records behind them,
// the results and the callbacks. Drivers include LoadZCC.h, which has the entries as well.
//
// All records here belong to the driver. Their layout is the contract: little-endian, pointers of
// 64 bits.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUESTS_H
#define ZCC_REQUESTS_H

#include <cstddef>
#include <cstdint>

namespace zcc {

struct MetadataDescriptor;

/// A flag is in the lowest byte of the value, a number in its low 32 bits.
struct OptionTag {
  uint32_t tag;
  uint32_t reserved;
  uint64_t value;
};

struct TagList {
  const OptionTag *entries;
  uint32_t count;
  uint32_t stage; ///< read only behind CompilerStageOptionList
};
static_assert(sizeof(OptionTag) == 16 && sizeof(TagList) == 16);

namespace CompileOption {
enum Tag : uint32_t {
#define OPTION(Tag, Name, Kind, Scope, Type, Handling, Section, Log, Default, Help) Name = Tag,
#include "zcc/Options.def"
};
} // namespace CompileOption

namespace ContextOption {
enum Tag : uint32_t {
#define CONTEXT_OPTION(Tag, Name, Kind, Type, Handling, Default, Help) Name = Tag,
#include "zcc/ContextOptions.def"
};
} // namespace ContextOption

/// What the entries return is a set of bits. Bit 0 says that the request failed; consecutive steps
/// are OR-ed. Bits without a name tell more about a failure to those who look for its cause.
namespace Result {
enum : uint32_t {
  Success = 0,
  Failed = 1,
  Ignored = 2, ///< an option was reported to DebugStringCallback and passed over
  InvalidRequest = 5,
  AlreadyRegistered = 9,
  OutOfMemory = 17,
  Missing = 33,
  InUse = 37,
  NoDeferredQueries = 49,
  OtherInterfaceVersion = 0x80, ///< of LoadZCC: no failure by bit 0, but another compiler is needed
  Differs = 0x10000000,         ///< of a comparison, which has found something
  BadInterfaceRecord = 0x81,
  NoGraphicsSupport = 0x20000021, ///< the context lacks EnableRODezaSupport
  LinkFailed = 0x80000001
};
inline bool failed(uint32_t Code) { return Code & Failed; }
} // namespace Result

/// What a request is about: the value of ClientID.
namespace RequestKind {
enum : uint32_t {
  D3D11 = 0,
  D3D12 = 1,
  ZGLCCompile = 2,
  ZGLCLink = 3,
  CommandLineOpts = 4,
  ShaderCollection = 5,
  ErrataQueryOpts = 6,
  ZGLCCreateLib = 7,
  ZGLCLinkLib = 8,
  DumpRayPipeline = 9
};
} // namespace RequestKind

//===----------------------------------------------------------------------===//
// Records behind tags
//===----------------------------------------------------------------------===//

struct CSizedBuf {
  const void *data;
  uint64_t size;
};

/// A piece of the GLSerializedBuffer.
struct BufferRef {
  uint64_t offset;
  uint64_t size;
};

/// A text in the form of our log. Not terminated.
struct OptionText {
  const char *text;
  uint64_t length;
};

/// Terminated texts.
struct OptionTexts {
  uint32_t count;
  uint32_t reserved;
  const char *const *texts;
};

struct ConstLimits {
  uint32_t limits[6];
};

/// Bit i of the mask selects category i of the compile log.
struct InstrumentationSetting {
  uint32_t mask;
  uint32_t value;
};

/// Records in the driver's own layout, which the context option InputStructureLayouts describes.
struct StructuredOptionRef {
  uint64_t kind; ///< of the structure, when only the log shows the option; else 0
  const void *data;
  uint64_t count;
};

/// Memory that the compiler got from the allocation callback and has filled.
struct OutputRecord {
  void *address;
  uint64_t size;
  uint64_t handle;
};

struct NamedOutput {
  uint32_t slot;
  uint32_t reserved;
  void *reference;
};

/// The answer's address goes to *destination.
struct MetadataRequest {
  const MetadataDescriptor *descriptor;
  void **destination;
};

struct MetadataRequestList {
  const MetadataRequest *requests;
  uint32_t count;
};

struct NamedMetadataRequest {
  MetadataRequest request;
  uint32_t slot;
};

struct NamedMetadataRequestList {
  uint32_t slot;
  uint32_t reserved;
  const MetadataRequestList *list;
};

struct VersionQuery {
  uint32_t id;
  uint32_t reserved;
  uint32_t *answer;
};

//===----------------------------------------------------------------------===//
// How a driver lays out the structures that some options carry (InputStructureLayouts). These stay
// where they are as long as the context lives.
//===----------------------------------------------------------------------===//

struct InputStructureElementType {
  uint32_t kind;  ///< of the structures that a pointer or an array leads to; 0: numbers
  uint32_t shape; ///< bits 6 and 7: 0 pointer to one, 1 to an array, 3 array in the structure;
                  ///< below them the element with the array's length, or the length itself
};

struct InputStructureElement {
  uint32_t id;
  uint32_t width; ///< in bytes
  uint32_t offset;
  uint32_t reserved;
  const char *name;
  const InputStructureElementType *type; ///< null: a number
};

struct InputStructureLayout {
  uint32_t kind;
  uint32_t size; ///< the distance between two of them in an array
  uint32_t elementCount;
  uint32_t reserved;
  const InputStructureElement *elements;
};

struct InputStructureLayoutList {
  uint32_t count;
  uint32_t reserved;
  const InputStructureLayout *layouts;
};
static_assert(sizeof(InputStructureElement) == 32 && sizeof(InputStructureLayout) == 24);

//===----------------------------------------------------------------------===//
// Callbacks. Their first argument is the context option CallbackHandle.
//===----------------------------------------------------------------------===//

/// The text has its own line breaks; only the last line of a log can lack one.
using PrintCallback = void(uint64_t Handle, const char *Text);

/// What a block is for: the Kind of both callbacks. The GPU reads code and constants.
enum AllocationKind : uint32_t {
  AllocateShaderCode = 0, ///< at a multiple of 128 bytes; all others of 16
  AllocateImmediateConstants = 1,
  AllocateMetadata = 2, ///< answers
  AllocateDefaultConstants = 3,
  AllocateProgramBinary = 4,
  AllocateDriverData = 5,
  AllocateShaderContainer = 7,
  AllocateLibrary = 8
};

/// Returns the memory, or null. Source may be null, and shorter than Size; the compiler fills the
/// memory itself. *Allocation is for the driver, which gets it back in FreeCallback.
using AllocateCallback = void *(uint64_t Handle, uint64_t Size, uint32_t Kind, const void *Source,
                                uint64_t *Allocation);
using FreeCallback = void(uint64_t Handle, uint32_t Kind, uint64_t Allocation);

/// The value is 0 when the driver is asked.
struct ShaderLimitQuery {
  enum Type : uint32_t { Unsigned, Flag, Signed, Signed3 };
  uint32_t type;
  union {
    uint32_t number;
    uint8_t flag;
    int32_t integer;
    int32_t size[3];
  };
};
static_assert(sizeof(ShaderLimitQuery) == 16);
using ShaderLimitCallback = void(uint64_t Handle, uint32_t Id, ShaderLimitQuery *Query);

/// One of the shaders of a ray pipeline.
struct RayStatisticsQuery {
  uint32_t shaderCRC;
  uint32_t reserved;
  const char *label; ///< "-0-RayGen"
  const char *name;
};
static_assert(sizeof(RayStatisticsQuery) == 24);
/// Gives the driver's record of statistics for a shader of a ray pipeline, or null. The pipeline
/// itself has one, too: that is OfPipeline, without a query.
using StatisticsCallback = void *(uint64_t Handle, uint32_t Kind, uint32_t Index,
                                  const RayStatisticsQuery *Query);
enum StatisticsKind : uint32_t { OfPipeline = 0, OfRayShader = 2 };

/// What an InstrumentationFunction answers: 0, or a set of these.
namespace LogAnswer {
enum : uint32_t {
  /// The running request fails, whichever piece of its log that was. It has some at its beginning
  /// and at its end, and hardly any between.
  Cancel = 1,
  Stop = 16 ///< no more of the log, also of later requests of this context
};
} // namespace LogAnswer

/// Gets a piece of the compile log.
using InstrumentationFunction = uint32_t(uint64_t Handle, uint64_t ContextId, uint32_t RecordType,
                                         uint8_t IsText, const void *Data, uint64_t Length);

} // namespace zcc

#endif
