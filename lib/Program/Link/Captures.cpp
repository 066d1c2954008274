//===- Captures.cpp - Outputs for transform feedback and for nobody -------===//
//
// The last vertex stage writes for the rasterizer and for buffers that transform
// feedback fills. Copies of position and point size serve the buffers alone and go when
// nobody captures them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Program/Link/Linker.h"
#include "Request/CompilerContext.h"
#include "Symbols/Locations.h"
#include "Symbols/SymbolTables.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// True for the stage whose outputs transform feedback captures. It must be a vertex, tessellation
// evaluation or geometry stage with nothing or a fragment shader behind it, so a vertex shader
// before a geometry shader gives false.
bool Linker::isTransformFeedbackStage(const Module &M, uint32_t I) const {
  bool IsWanted = isVulkan ? M.getNamedMetadata(ModuleName::TransformFeedback) != nullptr
                           : mCompileData.TFDataVaryingCount != 0;
  uint32_t Kind = stages[I].kind;
  if (!IsWanted || (Kind != Stage::Vertex && Kind != Stage::TessEval && Kind != Stage::Geometry))
    return false;
  // The test for the last entry comes first, so getNextKind is not asked about a stage that has no
  // successor.
  return I + 1 == mNumInShaders || getNextKind(I) == Stage::Fragment;
}

void Linker::pruneTransformFeedbackCopies(uint32_t I, bool IsLastVertexStage) {
  LinkedStage &Entry = stages[I];
  auto IsCaptured = [&](StringRef Name) {
    // In an earlier stage nothing counts as captured, so both copies are erased there whatever the
    // driver's list says.
    return IsLastVertexStage &&
           any_of(mCompileData.lists.tfDataVaryings, [&](const TFDataVarying &Varying) {
             return StringRef(Varying.name, Varying.nameLength) == Name;
           });
  };
  uint64_t Erased = 0;
  if (!IsCaptured("gl_Position") && Entry.updater.eraseGlobalByName("gl_Position$TF"))
    Erased |= RecordFlag::PositionCopy;
  if (!IsCaptured("gl_PointSize") && Entry.updater.eraseGlobalByName("gl_PointSize$TF"))
    Erased |= RecordFlag::PointSizeCopy;
  // The bits are set when a global was really erased. With none set, the symbol table still fits
  // the module.
  if (!Erased)
    return;
  for (GL_SYMBOL &Output : Entry.symbols[SymbolKind::Output])
    if (Output.hasAny(Erased))
      Output.flags &= ~(RecordFlag::Used | RecordFlag::Active);
  // The records have lost their flags, so what was derived from them for this stage is computed
  // anew.
  refreshUsage(I, SymbolKind::Output);
}

/// For a stage whose outputs nobody rasterizes.
void Linker::keepOnlyCapturedOutputs(LinkedStage &Entry) {
  auto Remove = [&](uint32_t Kind) {
    for (GL_SYMBOL &Output : Entry.symbols[Kind]) {
      if (Output.has(RecordFlag::Captured))
        continue;
      Output.flags &= ~(RecordFlag::Used | RecordFlag::Active);
      // An output can be split into one global per element. A count of 3 then erases elements 0, 1
      // and 2 by name, while an unsplit output goes under its own name.
      LocationCount Count = getPerElementLocationCount(Output, Entry.kind, Kind, *Entry.module);
      if (!Count.IsPerElement) {
        Entry.updater.eraseGlobalByName(Output.getName());
        continue;
      }
      for (uint32_t Element = 0; Element != Count.Count; ++Element)
        Entry.updater.eraseGlobalByName(makeArrayElementName(Output.getName(), Element));
    }
  };
  Remove(SymbolKind::Output);
  if (Entry.kind == Stage::Mesh)
    Remove(SymbolKind::PatchOutput);
}

} // namespace zcc
