//===- PackedInputs.cpp - Varyings without gaps between them --------------===//
//
// The storage between the last vertex stage and the fragment stage is small, and a triangle
// that needs less of it leaves room for others. Once the fragment shader's inputs are packed
// (see PackPSInputs.cpp), the outputs follow them:
//
//   inputs     uv 0, colour 2
//   outputs    uv 0, colour 2, what nobody reads 6, position 7
//
//===----------------------------------------------------------------------===//

#include "Foundation/LocationField.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/SymbolLookups.h"
#include "Program/Link/Linker.h"
#include "Request/CompileData.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

static bool hasSymbol(const Module &M, StringRef List, ArrayRef<uint32_t> Ids) {
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  return Nodes &&
         any_of(Ids, [&](uint32_t Id) { return findSymbolGlobalById(Nodes, Id) != nullptr; });
}

bool Linker::canPackFragmentInputs(uint32_t I) const {
  if (separateStages || !mCompileData.EnablePSInputPacking || !I || hasVaryingsPerView)
    return false;
  const LinkedStage &Fragment = stages[I], &Producer = stages[I - 1];
  if (Fragment.kind != Stage::Fragment || Producer.kind == Stage::Mesh)
    return false;
  const bool IsCaptured =
      isVulkan ? Producer.module->getNamedMetadata(ModuleName::TransformFeedback) != nullptr
               : mCompileData.TFDataVaryingCount != 0;
  if (IsCaptured || Fragment.module->getNamedMetadata(ModuleName::SymbolsInterpolateAt) ||
      any_of(Fragment.symbols[SymbolKind::BuiltInInput], [](const GL_SYMBOL &Input) {
        return Input.hasAny(RecordFlag::BypassVarying | RecordFlag::ConsumerBypass);
      }))
    return false;
  return !hasSymbol(*Fragment.module, ModuleName::SymbolsInput, Semantic::ViewId) &&
         !hasSymbol(*Producer.module, ModuleName::SymbolsOutput,
                    {Semantic::Layer, Semantic::Viewport, Semantic::ClipCullVector0,
                     Semantic::ClipCullVector1});
}

void placeOutputsForPackedInputs(Module &Producer, const Module &Fragment) {
  std::map<uint32_t, uint32_t> Inputs; // where each location is now
  if (const NamedMDNode *List = Fragment.getNamedMetadata(ModuleName::SymbolsInput))
    for (const MDNode *Node : List->operands()) {
      ZGPUSymbolInfo Info;
      ZGPUSymbolInfo::readFromMDNode(Node, Info);
      if (!Info.Var || Info.Category != LGT_INTERPOLATED_VARYING)
        continue;
      if (!Info.hasVPCLocation())
        return; // there was nothing to pack
      Inputs[Info.getLocation()] = Info.getVPCLocation();
    }

  struct Output {
    MDNode *Node;
    ZGPUSymbolInfo Info;
  };
  auto Place = [&](Output &O, std::optional<uint32_t> Component) {
    O.Info.LocationWord |= LocationField::HasVPCPlace;
    if (Component)
      O.Info.LocationWord = LocationField::withVPCPlace(O.Info.LocationWord, *Component);
    replaceInNamedLists(Producer, O.Node,
                        ZGPUSymbolInfo::writeToMDNode(Producer.getContext(), O.Info));
  };

  NamedMDNode *List = Producer.getNamedMetadata(ModuleName::SymbolsOutput);
  assert(List && "Cannot get output symbols!");
  SmallVector<MDNode *, 32> Nodes(List->operands());
  std::multimap<uint32_t, Output> Unread, BuiltIns;
  uint32_t Next = 0;
  for (MDNode *Node : Nodes) {
    Output O{Node, {}};
    ZGPUSymbolInfo::readFromMDNode(Node, O.Info);
    if (!O.Info.Var || O.Info.getId() == Semantic::GeometryFlags)
      continue;
    const uint32_t Location = O.Info.getLocation();
    if (O.Info.Category == LGT_BUILTIN_OUTPUT) {
      BuiltIns.emplace(Location, std::move(O));
    } else if (auto Input = Inputs.find(Location); Input != Inputs.end()) {
      Next = std::max(Next, Input->second + O.Info.ElementCount);
      Place(O, Input->second);
      Inputs.erase(Input);
    } else {
      assert(!O.Info.getId() && "Unexpected output found.");
      Unread.emplace(Location, std::move(O));
    }
  }

  auto PlaceNext = [&](Output &O, uint32_t Width) {
    Place(O, Next);
    Next += Width;
  };
  for (auto &[Location, O] : Unread)
    PlaceNext(O, O.Info.ElementCount);
  for (auto &[Location, O] : BuiltIns)
    switch (O.Info.getId()) {
    case Semantic::Position:
    case Semantic::ViewPosition:
    case Semantic::ClipCullVector0:
    case Semantic::ClipCullVector1:
      PlaceNext(O, 4);
      break;
    case Semantic::PointSize:
    case Semantic::ShadingRate:
      PlaceNext(O, 1);
      break;
    default:
      Place(O, std::nullopt);
    }
}

} // namespace zcc
