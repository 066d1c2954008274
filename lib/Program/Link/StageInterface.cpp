//===- StageInterface.cpp - What a stage hands to the next one ------------===//
//
// Settles the interface between a stage and its successor, from the last pair to the
// first: which varyings there are, where they lie, and how large a vertex is in memory.
//
//===----------------------------------------------------------------------===//

#include "Program/Link/Linker.h"
#include "Request/CompilerContext.h"
#include "Symbols/Locations.h"
#include "Symbols/SymbolTables.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zcc {

bool Linker::mayPackInterface(uint32_t Entry) const {
  return !separateStages && !mCompileData.stages[stages[Entry].stage].EnableRelaxedVectorMatching;
}

uint32_t Linker::linkStage(uint32_t I, LinkedInterface &Result) {
  LinkedStage &Producer = stages[I];
  uint32_t Kind = Producer.kind, Next = getNextKind(I);
  bool IsLast = I + 1 == mNumInShaders;
  if (Kind == Stage::Vertex || Kind == Stage::TessEval || Kind == Stage::Geometry)
    pruneTransformFeedbackCopies(I, IsLast || Next == Stage::Fragment);
  if (I == 0 && Kind != Stage::Compute && Kind != Stage::Task)
    if (uint32_t Failure = placeFirstInputs())
      return Failure;
  if (Kind == Stage::Mesh)
    combineMeshDistances(Producer);
  if (IsLast)
    return placeLastOutputs(I, Result);
  if (!isNextStageOf(Kind, Next))
    return 0;

  uint32_t Locations = 0;
  if (uint32_t Failure = linkVaryings(I, Result.anyRemoved, Locations))
    return Failure;
  bool IsVertexStage = Kind != Stage::Compute && Kind != Stage::Task && Kind != Stage::Mesh;
  if (Next != Stage::Fragment && IsVertexStage)
    if (uint32_t Failure = linkStageInterface(I))
      return Failure;

  ModuleUpdaterHelper &Updater = Producer.updater;
  if ((Next == Stage::Fragment || IsVertexStage) && Kind <= Stage::TessEval) {
    uint32_t BuiltIns = Updater.getPerVertexSize(true);
    if (!BuiltIns && Kind == Stage::TessEval && Next == Stage::Geometry)
      BuiltIns = stages[I + 1].updater.getPerVertexSize(false);
    Result.vertexSize = BuiltIns + Locations * getLocationBytes(isVulkan);
    Updater.setDXMetaInfoWord1(Result.vertexSize);
  }
  if (Kind != Stage::Mesh && Next == Stage::Fragment)
    if (uint32_t Failure = linkBuiltInVaryings(I, Locations, Result.anyRemoved))
      return Failure;
  if (Kind == Stage::Mesh)
    pruneUnmatchedPatchInputs(I);
  if (Kind == Stage::Mesh || Kind == Stage::TessControl) {
    uint32_t PatchLocations = 0;
    if (uint32_t Failure = linkPatchVaryings(I, Result.anyRemoved, PatchLocations))
      return Failure;
    if (Kind == Stage::TessControl)
      exchangeTessellationMetaInfo(I, PatchLocations * getLocationBytes(isVulkan),
                                   Result.vertexSize);
  }
  if (Next <= Stage::Geometry) {
    if (Next == Stage::Geometry)
      passGeometryInputVertexCount(I);
    recordPreviousVertexSize(I + 1, Result.vertexSize, Updater.getPerVertexSize(true));
  }
  return 0;
}

/// Attributes go where the driver wants them, or where they are free.
uint32_t Linker::placeFirstInputs() {
  LinkedStage &First = stages[0];
  ModuleUpdaterHelper &Updater = First.updater;
  StageSide Inputs{SymbolKind::Input};
  Inputs.Reserved = mCompileData.lists.reservedLocations[First.stage];
  Inputs.MayPack = mayPackInterface(0);
  Inputs.OnlyUsed = First.kind == Stage::Vertex || !separateStages;
  uint32_t Locations = 0;
  if (uint32_t Failure = Updater.assignStageIOLocations(mCompileData.infoLog, context, Inputs,
                                                        First.symbols, Locations))
    return Failure;
  if (First.kind == Stage::TessEval) {
    StageSide PatchInputs = Inputs;
    PatchInputs.Kind = SymbolKind::PatchInput;
    uint32_t PatchLocations = 0;
    return Updater.assignStageIOLocations(mCompileData.infoLog, context, PatchInputs, First.symbols,
                                          PatchLocations);
  }
  if (First.kind == Stage::Fragment)
    return Updater.assignBuiltInLocations(mCompileData.infoLog, context, First.kind,
                                          SymbolKind::BuiltInInput, First.symbols,
                                          getBuiltInSequence(Locations));
  return 0;
}

/// The last stage's outputs go to the framebuffer, to memory or into another program.
uint32_t Linker::placeLastOutputs(uint32_t I, LinkedInterface &Result) {
  LinkedStage &Last = stages[I];
  uint32_t Kind = Last.kind;
  if (Kind == Stage::Compute || Kind == Stage::Task)
    return 0;
  ModuleUpdaterHelper &Updater = Last.updater;
  StageSide Outputs{SymbolKind::Output};
  Outputs.MayPack = mayPackInterface(I);
  Outputs.OnlyUsed = !separateStages;
  uint32_t Locations = 0;
  if (uint32_t Failure = Updater.assignStageIOLocations(mCompileData.infoLog, context, Outputs,
                                                        Last.symbols, Locations))
    return Failure;
  auto PlaceBuiltIns = [&] {
    return Updater.assignBuiltInLocations(mCompileData.infoLog, context, Kind,
                                          SymbolKind::BuiltInOutput, Last.symbols,
                                          getBuiltInSequence(Locations));
  };

  StageSide PatchOutputs{SymbolKind::PatchOutput};
  PatchOutputs.OnlyUsed = !separateStages;
  uint32_t PatchLocations = 0;
  switch (Kind) {
  case Stage::Fragment:
    assignInoutSamplerLocations(Last.symbols);
    return 0;
  case Stage::Mesh:
    return 0;
  case Stage::Geometry:
    return PlaceBuiltIns();
  case Stage::TessControl:
    removeMarkedSymbols(Last.symbols, SymbolKind::PatchOutput, Updater);
    if (uint32_t Failure = Updater.assignStageIOLocations(
            mCompileData.infoLog, context, PatchOutputs, Last.symbols, PatchLocations))
      return Failure;
    break;
  }
  Result.vertexSize = Updater.getPerVertexSize(true) + Locations * getLocationBytes(isVulkan);
  Updater.setDXMetaInfoWord1(Result.vertexSize);
  if (Kind == Stage::TessControl) {
    Updater.writeHullShaderMetaInfo(Result.vertexSize, PatchLocations * getLocationBytes(isVulkan));
    return 0;
  }
  return PlaceBuiltIns();
}

void Linker::combineMeshDistances(LinkedStage &Mesh) {
  const GL_SYMBOL *Clip = nullptr, *Cull = nullptr;
  for (const GL_SYMBOL &Symbol : Mesh.symbols[SymbolKind::BuiltInOutput]) {
    if (!Symbol.has(RecordFlag::Used))
      continue;
    if (Symbol.symbolID == BuiltInIndex::ClipDistance)
      Clip = &Symbol;
    if (Symbol.symbolID == BuiltInIndex::CullDistance)
      Cull = &Symbol;
  }
  if (Clip || Cull)
    Mesh.updater.combineClipCullDistances(Clip, Cull, /*CullAtEnd=*/false);
}

/// A colour that the shader also reads has a sampler of its name.
void Linker::assignInoutSamplerLocations(const StageSymbolTable &Symbols) {
  StringMap<GL_SYMBOL *> Samplers;
  for (GL_SYMBOL &Sampler : Symbols[SymbolKind::Sampler])
    if (Sampler.has(RecordFlag::SamplerForFramebufferFetch))
      Samplers[Sampler.getName()] = &Sampler;
  for (const GL_SYMBOL &Output : Symbols[SymbolKind::Output])
    if (GL_SYMBOL *Sampler = Samplers.lookup((InoutSamplerPrefix + Output.getName()).str()))
      Sampler->location = Output.location;
}

} // namespace zcc
