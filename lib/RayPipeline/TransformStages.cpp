//===- TransformStages.cpp - Which shape a ray pipeline gets ---------------===//

#include "Foundation/RayPipelineRecord.h"
#include "Foundation/RayStages.h"
#include "Foundation/Traces.h"
#include "RayPipeline/Memory/Lowerings.h"
#include "RayPipeline/RayPipeline.h"
#include "RayPipeline/States/StateFunctions.h"
#include "RayPipeline/Traversal/Traversal.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Those that others may call come first.
static unsigned getOrder(uint32_t Kind) {
  // The position in the table is the rank: Callable is 0 and Intersection 4. A kind that is not
  // listed gets 5 and sorts last.
  static constexpr uint32_t Order[] = {RayStage::Callable, RayStage::ClosestHit, RayStage::Miss,
                                       RayStage::AnyHit, RayStage::Intersection};
  return find(Order, Kind) - std::begin(Order);
}

// With wantedTraversals set, only searches are built and the shaders stay untouched. Otherwise all
// other shaders are handled before ray generation, because a single one that cannot be inlined
// sets usesStateFunctions, and then no ray generation shader may inline its traversal.
uint32_t RayPipeline::transformStages() {
  SmallVector<unsigned, 8> Shaders, Starts;
  for (unsigned I = 0; I != modules.size(); ++I)
    (Data.rayShaders[I].stageKind == RayStage::RayGeneration ? Starts : Shaders).push_back(I);
  // Indices are sorted instead of modules, which keeps them valid for rayShaders too. Shaders of
  // the same kind keep their order.
  stable_sort(Shaders, [&](unsigned A, unsigned B) {
    return getOrder(Data.rayShaders[A].stageKind) < getOrder(Data.rayShaders[B].stageKind);
  });

  uint32_t Code = Result::Success;
  // Bit number Kind of wantedTraversals asks for that search. After a failure the remaining kinds
  // are skipped.
  for (TraversalKind Kind : {TraverseAll, SkipTriangles, SkipProcedural})
    if (wantedTraversals >> Kind & 1 && !Result::failed(Code)) {
      usesStateFunctions = true;
      Code |= buildTraversal(*this, Kind);
    }
  if (wantedTraversals)
    return Code;

  if (isUntrustedPipeline(Data)) {
    SmallVector<Module *, 8> All;
    for (RayModule &Entry : modules)
      All.push_back(Entry.module.get());
    fillHandedData(All);
  }
  if (raw_ostream *OS = getTraces())
    *OS << "\n==\nRPInlining = " << (Data.EnableRPInlining ? "TRUE" : "FALSE") << "\n==\n";
  for (unsigned I : Shaders)
    if (!tryInlineShader(*this, I)) {
      usesStateFunctions = true;
      Code |= buildStateFunctions(*this, I);
      if (Result::failed(Code))
        return Code;
    }

  for (const InlinedShader &Shader : inlinedShaders)
    dump(*Shader.module, RayStage::None, "init");

  // Starts as true if any shader became state functions, and one ray generation shader without
  // inlined traversal is enough to set it.
  bool needsTraversal = usesStateFunctions;
  for (unsigned I : Starts) {
    const bool HasTraversal = !usesStateFunctions && tryInlineTraversal(*this, I);
    if (HasTraversal)
      Code |= lowerToComputeShader(*this, I);
    needsTraversal |= !HasTraversal;
    if (!Result::failed(Code))
      Code |= buildStateFunctions(*this, I);
    if (Result::failed(Code))
      return Code;
  }
  // Decided only after the whole loop, since a later shader may still need the search. It also has
  // to follow buildStateFunctions, whose finishing step writes rayBytes itself.
  if (!needsTraversal) {
    for (unsigned I : Starts) {
      Module &M = *modules[I].module;
      RayPipelineRecord Record = readRayPipelineRecord(M);
      Record.rayBytes = 0; // nothing of a ray is in memory
      writeRayPipelineRecord(M, Record);
    }
    return Code;
  }
  // Shaders that have moved into the search are nowhere else.
  if (Data.EnablePerPipelineTraversal || !inlinedShaders.empty())
    Code |= buildTraversal(*this, getTraversalKind());
  return Code;
}

} // namespace zcc
