//===- DrawParameters.cpp - What the driver writes for each draw ------------===//
//
// Base vertex, base instance and number of a draw, and the time of the frame, lie in
// constant RAM. A shader that reads one of them gets a global, with a record that names
// its slot there.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/LocationField.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolIdWord.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Request/CompileData.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

static void declareConstRamGlobal(CodeGenHelper &Builder, StringRef Name, FixedVectorType *Ty,
                                  uint32_t TypeWord) {
  if (Builder.getModule()->getGlobalVariable(Name))
    return;
  std::optional<uint32_t> &Next = Builder.mNextConstRamSlot;
  if (!Next)
    Next = getChipValue(Builder.getCompileData().GLAPIType == 1
                            ? ChipValue::ZV_FIRST_CONST_RAM_SLOT
                            : ChipValue::ZV_FIRST_CONST_RAM_SLOT_ALT);
  ZGPUSymbolInfo Info;
  Info.Var = new GlobalVariable(*Builder.getModule(), Ty, true, GlobalValue::ExternalLinkage,
                                nullptr, Name);
  Info.Category = LGT_UNIFORM;
  Info.ElementCount = Ty->getNumElements();
  Info.LocationWord = uint64_t((*Next)++ & 0x3FFFF) << 2 | LocationField::IsPlaced;
  Info.IdWord = TypeWord;
  Builder.getModule()
      ->getOrInsertNamedMetadata(ZGPUSymbolInfo::getListName(Info.Category))
      ->addOperand(ZGPUSymbolInfo::writeToMDNode(Builder.getContext(), Info));
}

void declareDrawParameters(CodeGenHelper &Builder) {
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DRAW_PARAMETERS) &&
      Builder.getStageOptions().EnablePCUnrollsMultiDraw)
    return;
  declareConstRamGlobal(Builder, "$drawParameters", Builder.mInt32x4Ty,
                        getSymbolTypeCode(4, /*IsHalf=*/false, /*IsInteger=*/true) |
                            Semantic::DrawParameters << 8);
  if (!Builder.getStageOptions().EnablePreloadDrawParam)
    return;
  constexpr unsigned IVec4 = ST_IVEC2 + 2;
  SymbolType Ty(IVec4, EvpqHigh, false, EvqUniform, 1);
  Ty.basicType = BasicType::Int;
  declareVectorConstantZero(
      Builder, getOrCreateNamedConstantSymbol(Builder, NamedConstant::DrawParameters, Ty), 4, true,
      false);
}

void declareFramebufferTime(CodeGenHelper &Builder) {
  declareConstRamGlobal(
      Builder, "$constRam_framebufferTime",
      Builder.mBuiltinDeclMode ? Builder.mInt32x2Ty : FixedVectorType::get(Builder.mFloat32Ty, 2),
      makeSymbolIdWord(Semantic::FramebufferTime, 2, /*IsInteger=*/Builder.mBuiltinDeclMode));
}

} // namespace zcc
