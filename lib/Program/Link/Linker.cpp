//===- Linker.cpp - The road of a link ------------------------------------===//
//
// Linker::link has the steps in their order. Each has a file of its own:
//
//   PrepareStages.cpp     what the stages must know of each other from the start
//   Descriptors.cpp       places of resources, by the pipeline layout
//   DoLinking.cpp         the stages, from the last to the first
//   StageInterface.cpp    what one stage writes and the next one reads
//   GenerateStages.cpp    code for every stage
//
//===----------------------------------------------------------------------===//

#include "Program/Link/Linker.h"
#include "Foundation/Context.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/ShaderStages.h"
#include "Metadata/MetadataContext.h"
#include "Metadata/ModuleCache.h"
#include "Program/Passes/Passes.h"
#include "Program/Stages/ModuleDumps.h"
#include "Request/CompilerContext.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/SymbolTables.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

//===----------------------------------------------------------------------===//
// The stages of the program
//===----------------------------------------------------------------------===//

Linker::Linker(CompileData &Data)
    : mCompileData(Data), context(*Data.compilerContext),
      metadata(std::make_unique<MetadataContext>()) {
  assert(mCompileData.NumPipelineLibs != 3 && "Blend shader part needs to be handled");
  isVulkan = Data.isVulkan();
  separateStages = Data.IsSSO;
  // Set only when this library's code is generated now. A library that keeps its modules
  // (RetainLTO) isn't a part in this sense: link() writes its containers out and stops before any
  // stage is matched.
  pipelineLibraryPart = Data.IsGraphicsPipelineLibrary &&
                        Data.ClientID == RequestKind::ZGLCCreateLib && !Data.RetainLTO;
  if (Data.ClientID == RequestKind::ZGLCLinkLib) {
    readLibraries();
  } else {
    // Which kind of stage will be in front of a fragment shader only the libraries' link knows.
    StageOptions &Fragment = Data.stages[Stage::Fragment],
                 &BehindMesh = Data.stages[Stage::MeshFragment];
    // Brings a fragment shader into the slot that fits the stage in front of it: MeshFragment
    // behind a mesh shader, otherwise Fragment. The whole option record moves, so that the version
    // and other things looked up by slot follow the shader. It has to happen before the loop
    // below, which records the slot numbers.
    const bool HasMesh = Data.stages[Stage::Mesh].GLIRShader;
    if (HasMesh ? Fragment.GLIRShader && !BehindMesh.GLIRShader
                : pipelineLibraryPart && BehindMesh.GLIRShader)
      std::swap(BehindMesh, Fragment);
    // A slot with a shader but no data still becomes a stage; its entry in parts stays empty.
    for (uint32_t S = 0; S != NumShaderStages; ++S)
      if (const CSizedBuf *Shader = Data.stages[S].GLIRShader) {
        addStage(S);
        if (Shader->data)
          parts[S] = {static_cast<const char *>(Shader->data), size_t(Shader->size)};
      }
  }

  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    // The first stage sets the class of the program, and the others are measured against it. Codes
    // 1 and 2 may be mixed: a 300 vertex shader goes with a 310 fragment shader, while 310 (code
    // 2) with 320 (code 3) is a mismatch. It is only remembered here; checkVersions reports it,
    // and not for Vulkan.
    uint32_t Version = Data.stages[stages[I].stage].GLShaderVersion;
    if (I == 0) {
      languageVersionClass = Version;
      continue;
    }
    auto IsLater = [](uint32_t Version) { return Version == 1 || Version == 2; };
    versionMismatch |=
        Version != languageVersionClass && !(IsLater(Version) && IsLater(languageVersionClass));
  }
  metadata->attach(*Data.context);
  metadata->loadObjects();
}

Linker::~Linker() = default;

// Collects the containers of all libraries first and adds the stages afterwards, so a damaged
// library leaves mNumInShaders at 0. link() then fails with the message from here, as it adds its
// own about missing shaders only to an empty log. The parts point into the driver's libraries,
// which must therefore live as long as the parts are read.
void Linker::readLibraries() {
  const CSizedBuf *const Libraries[] = {mCompileData.PPL1, mCompileData.PPL2};
  for (uint32_t L = 0; L != mCompileData.NumPipelineLibs; ++L) {
    const CSizedBuf *m_pPPL = L < std::size(Libraries) ? Libraries[L] : nullptr;
    assert(m_pPPL != nullptr && m_pPPL->data && "blob cannot be nullptr");
    StringRef Blob(static_cast<const char *>(m_pPPL->data), m_pPPL->size);
    if (readLibraryBlob(Blob, parts))
      continue;
    addError("Error: a pipeline library is damaged\n");
    return; // a program without stages can't be linked
  }
  // The fragment library was made without knowing of a mesh shader, so its container is in the
  // Fragment slot. Now that one is there, it goes where the constructor would have put it.
  if (!parts[Stage::Mesh].empty())
    std::swap(parts[Stage::Fragment], parts[Stage::MeshFragment]);
  for (uint32_t S = 0; S != NumShaderStages; ++S)
    if (!parts[S].empty())
      addStage(S);
}

// Both callers count S upwards, which keeps the entries in pipeline order; much of the link relies
// on that when it takes the next or the last entry. The kind makes MeshFragment an ordinary
// fragment stage, while the stage stays the index of the driver's options.
void Linker::addStage(uint32_t S) {
  LinkedStage &Entry = stages[mNumInShaders++];
  Entry.kind = S == Stage::MeshFragment ? uint32_t(Stage::Fragment) : S;
  Entry.stage = S;
}

// Says whether the rasteriser takes this entry's output. In a program of vertex, geometry and
// fragment shaders only entry 1 qualifies: entry 0 is followed by geometry. A tessellation control
// stage never does, even at the end of a separable program.
bool Linker::isLastVertexStage(uint32_t Entry) const {
  uint32_t Kind = stages[Entry].kind;
  if (Kind == Stage::TessControl || Kind > Stage::Geometry)
    return false;
  uint32_t Next = getNextKind(Entry);
  return Entry + 1 == mNumInShaders || Next == Stage::Fragment ||
         (pipelineLibraryPart && Next == NoKind);
}

//===----------------------------------------------------------------------===//
// The road
//===----------------------------------------------------------------------===//

uint32_t Linker::link() {
  // Tables and modules are the link's own, whatever becomes of it.
  struct TableOwner {
    std::array<LinkedStage, NumShaderStages> &Stages;
    CompileData &Data;
    // Runs on each way out of link(), also after errors. The slots belong to the driver's data,
    // which outlives the tables and modules, so their pointers are cleared before the tables are
    // freed.
    ~TableOwner() {
      for (CompileSlot &Slot : Data.slots) {
        Slot.symbols = nullptr;
        Slot.module = nullptr;
      }
      for (LinkedStage &Entry : Stages) {
        freeStageSymbolTables(Entry.symbols);
        freeStageSymbolTables(Entry.binningSymbols);
      }
    }
  } Tables{stages, mCompileData};

  primitiveTypeCode = mCompileData.InputPrimitiveType < 3 ? mCompileData.InputPrimitiveType + 1 : 0;
  mCompileData.program.validatesLink = mCompileData.ValidateLinkResult && !isVulkan;
  // An earlier message, such as the one about a damaged library, explains the lack of stages
  // better, so this one is only for an empty log.
  if (!mNumInShaders && mCompileData.infoLog.empty())
    addError("Error: the program has no shaders\n");
  if (!mNumInShaders || !checkVersions() || !collectBindlessFlags())
    return LinkResult::Failure;
  if (constructModules())
    return LinkResult::Failure;
  // A library that keeps its modules ends here. They are constructed first all the same, so that a
  // failure there comes out now and not when the libraries are linked.
  if (mCompileData.ClientID == RequestKind::ZGLCCreateLib && mCompileData.RetainLTO) {
    writeLibraryBlob(parts, mCompileData, *metadata);
    context.dumpString("============ ZGLCCreateLibrary LTO Mode result ============\n");
    return context.exportResults(*metadata);
  }

  // How floats behave in constants that passes fold.
  uint32_t FloatControl = FloatControlWord::GraphicsFloatControl;
  // One stage with the flag is enough: the word holds for the whole link, not for a single module.
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    if (stages[I].module->getModuleFlag(ModuleName::Preserve16bitDenorm))
      FloatControl |= FloatControlWord::KeepHalfDenormals;
  if (mCompileData.OptimizeMulMadAddToMadMad)
    FloatControl |= FloatControlWord::JoinChainedSums;
  // The scope is given the address of the local word, so FloatControl must be declared before it
  // and thus be destroyed after it.
  ContextSlotScope Scope(stages[0].module->getContext(), ContextSlot::FloatControl, &FloatControl);

  constexpr uint32_t FirstWithPrimitives = 2; // tessellation and geometry came with GLSL ES 3.10
  for (uint32_t I = 0; I != mNumInShaders; ++I) {
    ModuleUpdaterHelper &Updater = stages[I].updater;
    Updater.initialize(stages[I].module, &mCompileData, stages[I].kind, stages[I].stage, isVulkan);
    Updater.setLinkLevelFlag(languageVersionClass >= FirstWithPrimitives);
  }
  if (!checkProgram())
    return LinkResult::Failure;

  linkPixelOutputs();
  if (checkInterfaceNames() || linkUniforms())
    return LinkResult::Failure;
  linkBuffers();
  linkImages();

  adjustComponentPacking();
  markFramebufferFetch();
  if (assignStageDescriptors() || doLinking())
    return LinkResult::Failure;

  // A refusal by the back end (128) reaches the caller as it is, any other failure becomes 4.
  // Metadata is exported only once generateStages has succeeded.
  uint32_t Result = generateStages();
  if (Result) {
    mCompileData.currentStage = NoStage;
    return Result == LinkResult::BackendRefused ? LinkResult::BackendRefused : LinkResult::Failure;
  }
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    exportStageMetadata(I);
  return LinkResult::Success;
}

//===----------------------------------------------------------------------===//
// Modules
//===----------------------------------------------------------------------===//

bool Linker::addModule(uint32_t I, std::unique_ptr<Module> M) {
  LinkedStage &Entry = stages[I];
  // The language is compared with the kind, not with the slot, so a fragment shader is accepted
  // behind a mesh shader. A module whose language has no row is let through. After a mismatch the
  // module is destroyed and the entry stays without one.
  const ShaderStageRow *Made =
      findShaderStage(&ShaderStageRow::Language, getShaderLangFirstElement(M.get()));
  if (Made && Made->Type != Entry.kind) {
    addError("Error: the " + Twine(getShaderStageName(Entry.kind)) + " stage has a shader of the " +
             Made->Name + " stage\n");
    return false;
  }
  M->setModuleIdentifier(getStageShaderName(mCompileData, Entry.stage));
  setModuleShaderStage(*M, Entry.stage);
  // The module is stored before its link errors are read, so the entry's pointer stays valid even
  // when this returns false.
  Entry.module = M.get();
  modules.push_back(std::move(M));
  return !ModuleUpdaterHelper::readLinkErrors(*Entry.module, mCompileData.infoLog);
}

// Hands over the ownership and leaves a null in the list, so a module can be taken only once. The
// pointer in its LinkedStage isn't changed here; from then on it is only as good as the new owner.
std::unique_ptr<Module> Linker::takeModule(Module &M) {
  for (std::unique_ptr<Module> &Owned : modules)
    if (Owned.get() == &M)
      return std::move(Owned);
  llvm_unreachable("the module belongs to somebody else");
}

void Linker::dumpStageModules(StringRef Title) {
  if (!(mCompileData.ShaderDumpFlags & DumpFlag::Modules))
    return;
  for (uint32_t I = 0; I != mNumInShaders; ++I)
    dumpStageModule(*stages[I].module, stages[I].symbols, stages[I].kind, false, Title, context);
}

void Linker::addError(const Twine &Text) { mCompileData.infoLog += Text.str(); }

void Linker::reportLinkError(LinkStatus Status, StringRef StageText, StringRef Name) {
  zcc::reportLinkError(mCompileData.infoLog, Status, StageText, Name, context);
}

bool Linker::checkVersions() {
  if (isVulkan)
    return true;
  if (versionMismatch && !mCompileData.DisableVersionCheck) {
    addError("Error: shader version mismatch\n");
    constexpr uint32_t Versions[] = {100, 300, 310, 320, 400}; // by the driver's codes
    // Names the version of each stage, so that the odd one can be found. A code that the table
    // doesn't have gets no line.
    for (const LinkedStage &Entry : ArrayRef<LinkedStage>(stages.data(), mNumInShaders))
      if (uint32_t Code = mCompileData.stages[Entry.stage].GLShaderVersion;
          Code < std::size(Versions))
        addError("Error: " + Twine(getShaderStageName(Entry.kind)) + " shader has version " +
                 Twine(Versions[Code]) + "\n");
    return false;
  }
  context.refreshMaxDrawBuffers();
  return true;
}

/// What a program can't be made of.
bool Linker::checkProgram() {
  // Captured outputs come from the last stage before fragments. With vertex and fragment shaders
  // Last goes from 1 to 0 and the vertex shader passes; a program that ends with tessellation
  // control is refused.
  if (separateStages && mCompileData.TFDataVaryingCount) {
    uint32_t Last = mNumInShaders - 1;
    if (stages[Last].kind == Stage::Fragment && Last)
      --Last;
    if (!isLastVertexStage(Last)) {
      addError("Error: Only VS, TES and GS shaders in SSO mode can have transform feedback.\n");
      return false;
    }
  }
  setControlPointCounts();
  if (!isVulkan && !mCompileData.lists.bindGroupElements.empty()) {
    addError("Error: Binding group layout only applies to Vulkan\n");
    return false;
  }
  if (mNumInShaders >= 2 && stages[mNumInShaders - 1].kind == Stage::Compute) {
    addError("Error: Compute shader is linked with other shader(s)\n");
    return false;
  }
  return checkStagesFit() && checkSpecializations();
}

bool Linker::checkSpecializations() {
  for (const LinkedStage &Entry : ArrayRef<LinkedStage>(stages.data(), mNumInShaders)) {
    const std::string Problem =
        checkSpecializedSizes(*Entry.module, mCompileData.lists.specializationElements);
    if (Problem.empty())
      continue;
    addError("Error: " + Twine(getShaderStageName(Entry.kind)) + " shader: " + Problem + "\n");
    return false;
  }
  return true;
}

/// Some stages work in pairs, and a mesh shader takes the place of all that come before fragments.
bool Linker::checkStagesFit() {
  ArrayRef<LinkedStage> All(stages.data(), mNumInShaders);
  auto Has = [&](uint32_t Kind) {
    return any_of(All, [&](const LinkedStage &Entry) { return Entry.kind == Kind; });
  };
  auto Fail = [&](uint32_t Kind, StringRef Problem, uint32_t Other) {
    addError("Error: " + Twine(getShaderStageName(Kind)) + " shader is linked " + Problem + " " +
             getShaderStageName(Other) + " shader\n");
    return false;
  };
  // A lone stage has nothing to fit with, so none of the rules below apply to it, not even the one
  // that asks for a vertex shader.
  if (All.size() == 1)
    return true;
  // The partner can be in another program, if that one goes on where this one ends.
  if (Has(Stage::TessControl) && !Has(Stage::TessEval) &&
      !(separateStages && All.back().kind == Stage::TessControl))
    return Fail(Stage::TessControl, "without", Stage::TessEval);
  // A separable program of evaluation and fragment shaders passes, as its first stage can take
  // patches from another program. Vertex, evaluation and fragment shaders fail even there: the
  // vertex shader is already where control would have to be.
  if (Has(Stage::TessEval) && !Has(Stage::TessControl) &&
      !(separateStages && All.front().kind == Stage::TessEval))
    return Fail(Stage::TessEval, "without", Stage::TessControl);
  if (Has(Stage::Task) && !Has(Stage::Mesh))
    return Fail(Stage::Task, "without", Stage::Mesh);
  // Entries are in the order of their stages, so if any stage up to geometry is present, the first
  // entry is one.
  if (Has(Stage::Mesh) && All.front().kind <= Stage::Geometry)
    return Fail(Stage::Mesh, "with", All.front().kind);
  if (All.back().kind == Stage::Fragment && !Has(Stage::Mesh) &&
      !All.back().symbols[SymbolKind::PatchInput].empty()) {
    addError("Error: the fragment shader reads " +
             All.back().symbols[SymbolKind::PatchInput][0].getName() +
             " of its primitive, which only a mesh shader writes\n");
    return false;
  }
  // Here the program has two or more stages. Separable programs may begin anywhere; for Vulkan
  // this rule isn't applied.
  if (!separateStages && !isVulkan && All.front().kind != Stage::Vertex)
    return Fail(All.front().kind, "without", Stage::Vertex);
  return true;
}

} // namespace zcc
