//===- MetaInfo.h - What later stages must know of a shader ---------------===//
//
// To be called behind finalizeShader, with what the front end knows of the stage.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_METAINFO_H
#define ZCC_FRONTEND_BUILDER_METAINFO_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

uint32_t getSubgroupSize(CodeGenHelper &Builder);
void initSubgroupSizeMetadata(CodeGenHelper &Builder);

void setTessellationMetaInfo(CodeGenHelper &Builder, const TessInfo &Info);
void setGeometryInfo(CodeGenHelper &Builder, const GSInfo &Info);
void setFragmentExecutionModes(CodeGenHelper &Builder, const FSInfo &Info);
void setComputeShaderInfo(CodeGenHelper &Builder, const ComputeInfo &Info);
void emitShaderMetaInfo(CodeGenHelper &Builder, uint32_t OutputSlotCount, uint32_t NumViews);
void emitGSMetaInfo(CodeGenHelper &Builder);
void emitHSMetaInfo(CodeGenHelper &Builder);
void emitDSMetaInfo(CodeGenHelper &Builder);
void emitPSMetaInfo(CodeGenHelper &Builder);
void emitASMetaInfo(CodeGenHelper &Builder);
void emitMSMetaInfo(CodeGenHelper &Builder);
void emitMSPrimAttrEnabled(CodeGenHelper &Builder);
void emitLinkErrors(CodeGenHelper &Builder, llvm::ArrayRef<uint32_t> Codes);
/// Named address spaces that may be one memory, and those of coherent variables. A single one can
/// only be the memory behind an address that the shader computes.
void emitAddressSpaceSets(CodeGenHelper &Builder, llvm::ArrayRef<uint32_t> Alias,
                          llvm::ArrayRef<uint32_t> CoherentVolatile,
                          llvm::ArrayRef<uint32_t> Coherent, bool HasAddresses = false);
void emitImageAliasSet(CodeGenHelper &Builder, llvm::ArrayRef<llvm::Value *> Images);
void emitDisableTiledWorkItemRasterization(CodeGenHelper &Builder);
void emitPromotionCandidates(CodeGenHelper &Builder);
void addOutputTopologyVertexCount(CodeGenHelper &Builder, int32_t Count);
void setTileShadingRateX(CodeGenHelper &Builder, uint32_t Rate);
void setTileShadingRateY(CodeGenHelper &Builder, uint32_t Rate);
void setTileShadingRateZ(CodeGenHelper &Builder, uint32_t Rate);
void markHalfPrecisionSymbols(CodeGenHelper &Builder);

//===--- What several of the builder's files need ----------------------------===//

void addCountNode(CodeGenHelper &Builder, llvm::StringRef List, llvm::ArrayRef<uint32_t> Numbers);

} // namespace zcc

#endif
