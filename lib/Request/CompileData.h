//===- CompileData.h - One request ----------------------------------------===//
//
// What the driver asks for, and what the steps of the compile leave for each other. It lives as
// long as the request.
//
//   Data.GLAPIType                           an option for the whole request
//   Data.stages[FragmentStage].EnableUGPR    an option of one stage
//   Data.slots[stageSlot(Stage)].object      what has become of a stage
//
// Options have the names that they have in zcc/Options.def, and are 0 unless the driver sets them.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_REQUEST_COMPILEDATA_H
#define ZCC_REQUEST_COMPILEDATA_H

#include "Request/ElementLists.h"
#include "zcc/Requests.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/ADT/StringRef.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/Allocator.h"
#include <memory>
#include <string>
#include <vector>

namespace zcc {

class CompilerContext;
struct StageSymbolTable;
struct BufferListRecord;
struct RayLibraryList;
struct RayShaderStageList;
struct TraceRayOverride;
struct DispatchInfo;
struct DispatchAllocations;
struct StateObjectList;
namespace capture {
struct BindGroupElement;
}
struct ReplacementShaderList;
struct ColorAttachmentLocationList;
namespace ZGPUCompiler {
struct Context;
}

#define ZCC_FIELD(Type, Name) Type Name = {};
#define ZCC_NO_FIELD(Type, Name)

/// The options that a request has once.
struct GlobalOptions {
#define OPTION(Tag, Name, Kind, Scope, Type, ...) ZCC_OPTION_##Scope(Type, Name)
#define ZCC_OPTION_Global ZCC_FIELD
#define ZCC_OPTION_Stage ZCC_NO_FIELD
#define ZCC_OPTION_NoField ZCC_NO_FIELD
#include "zcc/Options.def"
#undef ZCC_OPTION_Global
#undef ZCC_OPTION_Stage
};

/// The options that each stage has.
struct StageOptions {
#define OPTION(Tag, Name, Kind, Scope, Type, ...) ZCC_OPTION_##Scope(Type, Name)
#define ZCC_OPTION_Global ZCC_NO_FIELD
#define ZCC_OPTION_Stage ZCC_FIELD
#include "zcc/Options.def"

  /// The options of zcc/DirectOptions.def. They have no names here, so that a new one doesn't
  /// compile everybody who knows a request.
  uint32_t directOptions[64] = {};
#undef ZCC_OPTION_Global
#undef ZCC_OPTION_Stage
#undef ZCC_OPTION_NoField
};

#undef ZCC_FIELD
#undef ZCC_NO_FIELD

/// Times of a compile, in memory of the driver.
struct CompileStatistics {
  uint64_t reserved[5];
  uint64_t compileMicroseconds;
};

constexpr unsigned NumSlots = 20;
constexpr int32_t NoStage = -1;

/// Where the objects of a stage are. Slots 0 and 1 are those of a request without stages. A binning
/// object only sorts triangles into tiles.
constexpr unsigned stageSlot(unsigned Stage, bool IsBinning = false) {
  return 2 + 2 * Stage + IsBinning;
}

/// What becomes of a stage, and what the driver wants to know about it.
struct CompileSlot {
  /// The shader object. Its bytes are ours, unless they lie in a program binary.
  const char *object = nullptr;
  uint64_t objectSize = 0;
  std::unique_ptr<char[]> ownedObject;

  StageSymbolTable *symbols = nullptr;
  uint32_t shaderVersion = 0;
  /// The linked module that the object is made of; null when the slot gets none. The linker's.
  llvm::Module *module = nullptr;

  OutputRecord *objectResult = nullptr;
  std::vector<MetadataRequest> metadataRequests;
  CompileStatistics *compileStatistics = nullptr;
  void *instructionStatistics = nullptr;

  llvm::StringRef getObject() const { return {object, size_t(objectSize)}; }
  void setObject(std::unique_ptr<char[]> Bytes, uint64_t Size) {
    ownedObject = std::move(Bytes);
    object = ownedObject.get();
    objectSize = Size;
  }
  /// For objects that somebody else owns.
  void referToObject(llvm::StringRef Bytes) {
    ownedObject.reset();
    object = Bytes.data();
    objectSize = Bytes.size();
  }
};

/// A shader of a ray pipeline, compiled.
struct RayPipelineShaderRecord {
  uint32_t stageKind = 0; ///< a kind of RayStages.def
  std::vector<char> object;
  std::vector<char> uberObject;            ///< the whole pipeline as one compute shader
  std::string name;                        ///< of the shader's file; can be empty
  std::vector<std::u32string> exportNames; ///< of shaders from a program binary
  uint32_t shaderId = 0; ///< InlinedId and a number: the shader has become a part of others
  uint32_t shaderCRC = 0, requestShaderCRC = 0;

  static constexpr uint32_t InlinedId = 0xFFFFFFF0;
  bool isInlined() const { return shaderId >= InlinedId; }

  llvm::StringRef getObject() const { return {object.data(), object.size()}; }
  llvm::StringRef getUberObject() const { return {uberObject.data(), uberObject.size()}; }
};

/// What a link tells the driver of the whole program.
struct ProgramInfo {
  uint32_t numViews = 0;
  bool castUniformsToFloat = false; ///< integer uniforms are stored as floats
  bool isAdvancedBlendingEnabled = false;
  bool vectorizesImagesViaGather4x = false;
  bool validatesLink = false; ///< the driver wants the results checked
};

/// A shader that waits for its link, as the driver learns of it.
struct IRShaderResult {
  uint32_t type = 0;    ///< a stage
  uint32_t version = 0; ///< of the language
  uint32_t signature = 0;
  std::string entryPoint;
  OutputRecord container = {};
};

/// A library of stages, as the driver gets it.
struct LibraryResult {
  OutputRecord output = {}; ///< its address can be a handle that only the driver understands
  llvm::StringRef bytes;
};

/// Which categories of the compile log are written, and where to.
struct InstrumentationMasks {
  uint32_t actions[32] = {};
  uint32_t categories = 0; ///< bit i: category i has actions
};

struct CompileData : GlobalOptions {
  explicit CompileData(ZGPUCompiler::Context *Context = nullptr) : context(Context) {
    PSAALineWidth = 3;
  }
  CompileData(const CompileData &) = delete;
  CompileData &operator=(const CompileData &) = delete;

  ZGPUCompiler::Context *context;
  /// Null until the request is attached to the context's graphics compiler.
  CompilerContext *compilerContext = nullptr;

  StageOptions stages[NumStages];
  /// Whose options are read or set; NoStage outside of stages.
  int32_t currentStage = NoStage;

  CompileSlot slots[NumSlots];

  /// Errors in the shader or in the program, as InfoSink writes them.
  std::string infoLog;

  InstrumentationMasks instrumentation;
  LinkLists lists;
  IRShaderResult irShader;
  LibraryResult library;

  bool isCompileLogged = false;  ///< the log has the start of the request
  bool areOptionsLogged = false; ///< and its options
  bool hasSetLLVMOptions = false;
  bool canBeCancelled = false; ///< in the middle of a step, by the driver's answer to the log
  /// A check has ended one of the steps.
  bool checkFailed = false;
  ProgramInfo program;
  /// A compile within a link leaves its module here, when the linker asks for that.
  std::unique_ptr<llvm::Module> linkModule;
  bool keepsModule = false;

  std::vector<RayPipelineShaderRecord> rayShaders; ///< in the order of the request

  /// The description of a dispatch of rays that the driver has got.
  std::string rayStateText;

  /// The latest option string. The text is the driver's.
  llvm::StringRef optionText;
  /// Options of a structure type that came as text, by their names. The texts are the driver's.
  llvm::StringMap<llvm::StringRef> structuredOptionTexts;
  /// Where the text begins that such an option stands in; null behind the first complaint.
  llvm::StringMap<const char *> structuredOptionDocuments;

  /// The lists and texts that are being read, from the outermost on.
  llvm::SmallVector<const void *, 8> openOptions;

  /// Memory for values that came as text.
  llvm::BumpPtrAllocator arena;

  bool isVulkan() const { return GLAPIType == 1; }

  /// Options that are whole structures. The result is a set of Result bits; NotPresent says that
  /// the request has none, and the record is as it was.
  uint32_t getDriverManagedResources(BufferListRecord &List, bool *NotPresent = nullptr);
  uint32_t getDefaultHardwareBufferList(BufferListRecord &List, bool *NotPresent = nullptr);
  uint32_t getHardwareBufferList(BufferListRecord &List, bool *NotPresent = nullptr);
  uint32_t getRayShaderStagesVk(RayShaderStageList &List, bool *NotPresent = nullptr);
  uint32_t getLibraryList(RayLibraryList &List, bool *NotPresent = nullptr);
  uint32_t getTraceRayOverrideData(TraceRayOverride &Override, bool *NotPresent = nullptr);
  uint32_t getBindGroupElements(llvm::ArrayRef<capture::BindGroupElement> &List,
                                bool *NotPresent = nullptr);
  uint32_t getAuxBindGroupElements(llvm::ArrayRef<AuxBindGroupElement> &List,
                                   bool *NotPresent = nullptr);
  uint32_t getDumpDispatchInfo(DispatchInfo &Info, bool *NotPresent = nullptr);
  uint32_t getDumpDispatchAllocations(DispatchAllocations &Info, bool *NotPresent = nullptr);
  uint32_t getDumpDispatchStateObjectList(StateObjectList &List, bool *NotPresent = nullptr);
  uint32_t getReplacementShadersInfo(ReplacementShaderList &List, bool *NotPresent = nullptr);
  uint32_t getColorAttachmentLocations(ColorAttachmentLocationList &List,
                                       bool *NotPresent = nullptr);
};

} // namespace zcc

#endif
