//===- SeparateInputs.cpp - Mesh and fragment shaders that nobody links ---===//
//
// Both sides know their places from their own declarations alone:
//
//   attributes of vertices      the slots of their locations
//   built-ins                   the fixed slots of all separate stages
//   attributes of primitives    in memory, 16 bytes for each location
//
// The hardware copies what a primitive has in one piece, between whose locations a vertex may have
// some of its own. So only gl_PrimitiveID comes that way; the fragment shader loads the rest.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Program/Mesh/FragmentInputs.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/Support/MathExtras.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

uint32_t getFixedPlace(uint16_t Id, uint32_t Element) {
  constexpr uint32_t LastDistance = 7; // cull distances go from the end to the front
  const uint32_t First = SlotComponents * *getFixedLocation(Id);
  return First + (Id == BuiltInIndex::CullDistance ? LastDistance - Element : Element);
}

uint32_t getFixedSlots() {
  const uint32_t First = *getFixedLocation(BuiltInIndex::Barycentric);
  const uint32_t End = *getFixedLocation(BuiltInIndex::CullDistance) + 2;
  return maskTrailingOnes<uint32_t>(End - First) << First;
}

uint32_t SeparatePrimitive::getOffset(const GL_SYMBOL &Symbol, uint32_t Location) {
  constexpr uint32_t ComponentBytes = 4;
  const uint32_t Slot = uint16_t(Symbol.location) + Location;
  assert(Slot < NumSlots && "the location of a per-primitive input or output isn't below 32");
  return (1 + Slot) * LocationBytes + std::max<int32_t>(Symbol.component, 0) * ComponentBytes;
}

/// Behind the number that the mesh shader gives.
uint32_t SeparatePrimitive::getNumberPlace() {
  return getFixedPlace(BuiltInIndex::PrimitiveId) + 1;
}

void readSeparatePrimitives(MeshInterface Fragment) {
  // The driver says that there is a mesh shader, or the inputs do.
  if (Fragment.updater->getStageKind() != Stage::MeshFragment &&
      (*Fragment.symbols)[SymbolKind::PatchInput].empty())
    return;
  FragmentInputs Inputs(Fragment);
  if (const GL_SYMBOL *Id = Inputs.findBuiltIn(BuiltInIndex::PrimitiveId))
    Inputs.makeOrdinary(Id->getName());
  Module &M = *Fragment.updater->getModule();
  bool LoadsAny = false;
  for (const GL_SYMBOL &Input : (*Fragment.symbols)[SymbolKind::PatchInput]) {
    if (!Input.has(RecordFlag::Used))
      continue;
    for (uint32_t L = 0; L != Input.numLocations; ++L) {
      GlobalVariable *Global = M.getNamedGlobal(makeArrayElementName(Input.getName(), L));
      if (!Global)
        Global = M.getNamedGlobal(Input.getName());
      if (!Global)
        continue;
      replaceGetRegInterpolation(*Fragment.updater, *Global,
                                 SeparatePrimitive::getOffset(Input, L));
      eraseGlobal(Global); // it takes no slot
    }
    LoadsAny = true;
  }
  if (!LoadsAny)
    return;
  M.addModuleFlag(Module::Override, ModuleName::MfsPrimattrstride, SeparatePrimitive::Bytes);
  M.addModuleFlag(Module::Override, ModuleName::MeshprimidVpcIndex,
                  SeparatePrimitive::getNumberPlace());
}

} // namespace zcc
