//===- ElementPlaces.cpp - Arrays that share locations, in memory ---------===//

#include "Symbols/Updater/ElementPlaces.h"
#include "Foundation/ModuleNames.h"
#include "Symbols/Locations.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include <set>

using namespace llvm;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

// The presence of this named metadata is the whole flag, one for each direction.
static StringRef getMark(bool IsOutput) {
  return IsOutput ? ModuleName::OutputElementsApart : ModuleName::InputElementsApart;
}

bool doArraysOverlap(ArrayRef<GL_SYMBOL *> Symbols, uint32_t ShaderStage, uint32_t Kind,
                     const Module &M, bool IsVulkan) {
  constexpr uint32_t ComponentBytes = 4;
  std::set<std::pair<uint32_t, uint32_t>> Places; // from where to where
  for (const GL_SYMBOL *Symbol : Symbols) {
    if (Symbol->location == GL_SYMBOL::NoLocation)
      continue;
    // At least one element is assumed, so a count of zero can't make the range empty.
    const uint32_t Elements =
        std::max(getPerElementLocationCount(*Symbol, ShaderStage, Kind, M).Count, 1u);
    // Components are spread over all elements: with two elements, component 2 begins 2 * 4 * 2 =
    // 16 bytes behind the location. A negative component counts as 0.
    const uint32_t Begin = Symbol->location * getLocationBytes(IsVulkan) +
                           std::max<int32_t>(Symbol->component, 0) * ComponentBytes * Elements;
    // Identical ranges collapse into one entry and so don't count as an overlap.
    Places.insert(
        {Begin, Begin + getSymbolRecordComponentCount(*Symbol) * ComponentBytes * Elements});
  }
  // The set is sorted by start, so comparing neighbours is enough. Ranges that merely touch pass.
  return std::adjacent_find(Places.begin(), Places.end(), [](const auto &A, const auto &B) {
           return B.first < A.second;
         }) != Places.end();
}

void moveElementsApart(Module &M, bool IsOutput) { M.getOrInsertNamedMetadata(getMark(IsOutput)); }

bool hasElementsApart(const Module &M, bool IsOutput) {
  return M.getNamedMetadata(getMark(IsOutput));
}

} // namespace zcc
