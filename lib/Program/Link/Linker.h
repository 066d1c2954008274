//===- Linker.h - From the stages of a program to its objects -------------===//
//
// A program comes as one container for each stage. The linker reads their modules,
// matches what one stage writes with what the next one reads, gives uniforms and
// resources their places, and generates code for every stage:
//
//   RidgeLinker Program(Data);                // ZGLLinker for Vulkan
//   uint32_t Result = Program.link();         // 0, 4 link error, 128 refused by the back end
//
// The steps are the same for both interfaces; what differs is virtual. Linker.cpp says
// which file has which step.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_LINK_LINKER_H
#define ZCC_PROGRAM_LINK_LINKER_H

#include "Program/Link/ConstantLimits.h"
#include "Program/Link/LibraryBlob.h"
#include "Program/Stages/Compiler.h"
#include "Request/StructuredOptions.h"
#include "Symbols/InterfaceMatching.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"

namespace llvm {
class Pass;
} // namespace llvm

namespace zcc {

/// What a link returns.
namespace LinkResult {
enum : uint32_t { Success = 0, Failure = 4, BackendRefused = 128 };
}

/// The kind of stage behind the last one.
constexpr uint32_t NoKind = 8;

/// Which resources are reached through descriptors: bits of Linker::bindlessFlags.
namespace BindlessFlag {
enum : uint32_t {
  Textures = 1,
  Samplers = 2,
  UniformBuffers = 4,
  Buffers = 8,
  Images = 32,
  EmulatedImages = 64,
  AccelerationStructures = 128
};
}

/// Of an input attachment: its index, set, binding and slot, and whether it is one by its type.
using InputAttachmentPlace = std::array<uint32_t, 5>;

/// One stage of the program.
struct LinkedStage {
  uint32_t kind = NoKind; ///< what the hardware runs
  uint32_t stage = Stage::None;
  llvm::Module *module = nullptr;
  StageSymbolTable symbols = {};
  StageSymbolTable binningSymbols = {};
  CBLocInfo constantBuffers;
  ModuleUpdaterHelper updater, binningUpdater;
};

class Linker {
public:
  explicit Linker(CompileData &Data);
  virtual ~Linker();
  Linker(const Linker &) = delete;
  Linker &operator=(const Linker &) = delete;

  /// Runs once. Errors are in the program's log.
  uint32_t link();

protected:
  //===--------------------------------------------------------------------===//
  // What the two interfaces do in their own ways; 0 is success
  //===--------------------------------------------------------------------===//

  virtual uint32_t checkInterfaceNames() { return 0; }
  virtual uint32_t linkUniforms() { return 0; }
  virtual void linkPixelOutputs() {}
  virtual void collectResourceUsage(llvm::Module &M, bool IsBinning) {}
  virtual uint32_t constructModules() = 0;
  virtual void linkBuffers() = 0;
  virtual void linkImages() = 0;
  virtual void exportStageMetadata(uint32_t Entry) = 0;
  /// The block of built-ins between an entry and the next one.
  virtual uint32_t linkStageInterface(uint32_t Entry) = 0;
  virtual uint32_t linkTransformFeedback(uint32_t Entry) = 0;
  /// The pass that replaces what only this interface has; null when there is nothing to replace.
  virtual llvm::Pass *createPatcher(uint32_t Entry) = 0;
  virtual std::unique_ptr<Compiler> createCompiler(uint32_t ShaderType, uint32_t Stage) = 0;

  //===--------------------------------------------------------------------===//
  // Services
  //===--------------------------------------------------------------------===//

  uint32_t getNextKind(uint32_t Entry) const {
    return Entry + 1 < mNumInShaders ? stages[Entry + 1].kind : NoKind;
  }
  bool isLastVertexStage(uint32_t Entry) const;
  void addError(const llvm::Twine &Text);
  void reportLinkError(LinkStatus Status, llvm::StringRef StageText, llvm::StringRef Name);
  /// The linker owns the module until code is generated from it. False when the front end has left
  /// link errors in it.
  bool addModule(uint32_t Entry, std::unique_ptr<llvm::Module> M);
  void dumpStageModules(llvm::StringRef Title);

  /// Find out which resources no stage writes, by the names of OpenGL ES or the bindings of Vulkan.
  void markReadOnlyBuffersByName();
  void markReadOnlyBuffersByBinding();
  void markReadOnlyImages();

  CompileData &mCompileData;
  CompilerContext &context;

  /// What the driver has given for each stage: a container, or SPIR-V for a library.
  PipelineParts parts;
  /// In the order of the pipeline. Entries from mNumInShaders on are unused.
  std::array<LinkedStage, NumShaderStages> stages;
  uint32_t mNumInShaders = 0;

  uint32_t languageVersionClass = 5; ///< ShaderData::shaderVersion of the program
  bool isVulkan = false;
  bool separateStages = false; ///< other programs may take this one's place at any side
  bool pipelineLibraryPart = false;
  uint32_t bindlessFlags = 0; ///< BindlessFlag

  CaptureMap transformFeedbackRecord;
  TransformFeedbackBuffers tfBuffers;
  bool tfWritesPosition = false, tfWritesPointSize = false; ///< the program captures them

private:
  class VaryingMatcher;

  /// What linkStage finds out about an entry's outputs.
  struct LinkedInterface {
    uint32_t vertexSize = 0; ///< of a vertex in memory, in bytes
    bool anyRemoved = false; ///< an output that nobody reads is gone
  };

  // Linker.cpp
  void addStage(uint32_t Stage);
  void readLibraries();
  std::unique_ptr<llvm::Module> takeModule(llvm::Module &M);
  bool checkVersions();
  bool checkProgram();
  bool checkSpecializations();
  bool checkStagesFit();

  // PrepareStages.cpp
  bool collectBindlessFlags();
  void setControlPointCounts();
  void adjustComponentPacking();
  void markFramebufferFetch();
  uint32_t assignStageDescriptors();

  // DoLinking.cpp
  uint32_t doLinking();
  void prepareStage(uint32_t Entry);
  uint32_t linkPreparedStage(uint32_t Entry);
  void finishStages();
  void refreshUsage(uint32_t Entry, uint32_t Kind);
  void forgetChosenLocations(uint32_t Entry);
  void cleanUpLinkedModule(LinkedStage &Entry);
  void dropUnneededPrimitiveIdReservation(uint32_t Entry);

  // StageInterface.cpp, Varyings.cpp
  uint32_t linkStage(uint32_t Entry, LinkedInterface &Result);
  bool mayPackInterface(uint32_t Entry) const;
  uint32_t placeFirstInputs();
  uint32_t placeLastOutputs(uint32_t Entry, LinkedInterface &Result);
  void assignInoutSamplerLocations(const StageSymbolTable &Symbols);
  uint32_t linkVaryings(uint32_t Entry, bool &AnyRemoved, uint32_t &NumLocations);
  uint32_t linkPatchVaryings(uint32_t Entry, bool &AnyRemoved, uint32_t &NumLocations);
  void pruneUnmatchedPatchInputs(uint32_t Entry);
  void combineMeshDistances(LinkedStage &Mesh);
  uint32_t placeMeshInterface(uint32_t I);

  // BuiltInVaryings.cpp, NeighbourFacts.cpp, Captures.cpp
  LocationSequencer getBuiltInSequence(uint32_t FirstLocation);
  uint32_t linkBuiltInVaryings(uint32_t Entry, uint32_t FirstLocation, bool &AnyRemoved);
  void exchangeTessellationMetaInfo(uint32_t Entry, uint32_t PatchBytes, uint32_t VertexSize);
  void passGeometryInputVertexCount(uint32_t Entry);
  void recordPreviousVertexSize(uint32_t Entry, uint32_t VertexSize, uint32_t BuiltInSize);
  void completeDomainMetaInfo(uint32_t Entry);
  bool isTransformFeedbackStage(const llvm::Module &M, uint32_t Entry) const;
  void keepOnlyCapturedOutputs(LinkedStage &Entry);
  void pruneTransformFeedbackCopies(uint32_t Entry, bool IsLastVertexStage);

  // StageConstants.cpp, ConstantLimits.cpp
  void addStageNamedConstants(uint32_t Entry);
  void addPositionOutput(StageSymbolTable &Symbols, bool Force, bool KeepExisting);
  void applyConstantBufferLocations(uint32_t Entry);
  uint32_t computeConstantLimits(ConstantBudgets &Budgets);
  std::optional<uint32_t> layoutSharedConstants(ConstantBudgets &Budgets);
  void limitLoneCompute(uint32_t &Limit, uint32_t &SecondLimit, bool IsReserved);

  // ReadOnlyResources.cpp
  llvm::DenseMap<const llvm::GlobalVariable *, uint64_t> collectBindingKeys(uint32_t Kind) const;

  // FragmentStage.cpp
  void addSampleMaskInput(uint32_t Entry);
  void adaptFragmentStage();
  bool isFragmentStageRemovable() const;
  bool removeDisabledColorOutputs(LinkedStage &Entry);
  bool remapColorOutputs(LinkedStage &Entry);
  void passConstantColors();

  // BinningVariants.cpp
  bool isVertexOnly() const;
  bool hasTessellationVariants() const;
  void createBinningVariants();
  llvm::Module &cloneForBinning(uint32_t Entry);
  void createBinningVariant(uint32_t Entry, bool IsTessellated);

  // Multiview.cpp
  void linkMultiview();
  bool expandViews(llvm::Module &M, uint32_t Entry, uint32_t NumViews, uint32_t ViewMask,
                   llvm::Module *Fragment);
  void linkSeparateMultiview();
  bool linkLayeredFramebufferFetch(uint32_t Entry);

  // PackedInputs.cpp
  bool canPackFragmentInputs(uint32_t Entry) const;

  // GenerateStages.cpp, PreCodegen.cpp
  uint32_t generateStages();
  void runPreCodegenPipeline();
  void prepareForCodegen(llvm::Module &M, uint32_t Entry, bool IsBinning);
  void reportWarnings(const llvm::Module &M);
  uint32_t generateStage(uint32_t Entry, bool IsBinning, ConstantBudgets &Budgets);
  bool isProfiled(uint32_t Entry) const;
  llvm::StringRef getReplacementText(uint32_t Slot) const;
  void limitConstants(llvm::Module &M, uint32_t Entry, bool IsBinning,
                      const ConstantBudgets &Budgets);

  // ProgramResult.cpp
  uint32_t exportProgram();
  uint32_t writeBinary();

  std::unique_ptr<MetadataContext> metadata;
  std::vector<std::unique_ptr<llvm::Module>> modules;
  std::vector<std::unique_ptr<Compiler>> shaders; ///< those that have their code
  bool versionMismatch = false;
  uint32_t primitiveTypeCode = 0; ///< InputPrimitiveType + 1; 0: not known
  bool componentPackingAdjusted = false;
  bool isMultiview = false;    ///< each draw renders several views
  bool fetchesByLayer = false; ///< the framebuffer is read at the layer of the triangle
  bool hasVaryingsPerView = false;
  std::vector<InputAttachmentPlace> inputAttachments;
  ReplacementShaderList replacementShaders; ///< in the place of generated code, by slot
};

/// Moves the outputs of the last vertex stage to where the fragment shader's packed inputs are.
void placeOutputsForPackedInputs(llvm::Module &Producer, const llvm::Module &Fragment);

/// Makes a binning variant use the registers of the finished shader that draws. Both modules are of
/// one context. Returns a LinkResult.
uint32_t mapBinningRegisters(llvm::Module &Binning, const llvm::Module &Rendering,
                             llvm::StringRef Object);

} // namespace zcc

#endif
