//===- DrawParameters.cpp - What the driver writes for each draw ------------===//
//
// Base vertex, base instance and number of a draw, and the time of the frame, lie in
// constant RAM. A shader that reads one of them gets a global, with a record that names
// its slot there.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/LocationField.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/CodeGenHelper.h"
#include "Request/CompileData.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

void CodeGenHelper::declareConstRamGlobal(StringRef Name, FixedVectorType *Ty, uint32_t TypeWord) {
  if (getModule()->getGlobalVariable(Name))
    return;
  std::optional<uint32_t> &Next = mNextConstRamSlot;
  if (!Next)
    Next = getTargetFeatures().getUnsignedValue(Data.GLAPIType == 1
                                                    ? ChipValue::ZV_FIRST_CONST_RAM_SLOT
                                                    : ChipValue::ZV_FIRST_CONST_RAM_SLOT_ALT);
  ZGPUSymbolInfo Info;
  Info.Var =
      new GlobalVariable(*getModule(), Ty, true, GlobalValue::ExternalLinkage, nullptr, Name);
  Info.Category = LGT_UNIFORM;
  Info.ElementCount = Ty->getNumElements();
  Info.LocationWord = uint64_t((*Next)++ & 0x3FFFF) << 2 | LocationField::IsPlaced;
  Info.IdWord = TypeWord;
  getModule()
      ->getOrInsertNamedMetadata(ZGPUSymbolInfo::getListName(Info.Category))
      ->addOperand(ZGPUSymbolInfo::writeToMDNode(getContext(), Info));
}

void CodeGenHelper::declareDrawParameters() {
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DRAW_PARAMETERS) &&
      getStageOptions().EnablePCUnrollsMultiDraw)
    return;
  declareConstRamGlobal("$drawParameters", mInt32x4Ty, 54296);
  if (!getStageOptions().EnablePreloadDrawParam)
    return;
  constexpr unsigned DrawParameters = 48, IVec4 = ST_IVEC2 + 2;
  SymbolType Ty(IVec4, EvpqHigh, false, EvqUniform, 1);
  Ty.basicType = BasicType::Int;
  declareVectorConstantZero(getOrCreateNamedConstantSymbol(DrawParameters, Ty), 4, true, false);
}

void CodeGenHelper::declareFramebufferTime() {
  declareConstRamGlobal("$constRam_framebufferTime",
                        mBuiltinDeclMode ? mInt32x2Ty : FixedVectorType::get(mFloat32Ty, 2),
                        mBuiltinDeclMode ? 840982 : 840995);
}

} // namespace zcc
