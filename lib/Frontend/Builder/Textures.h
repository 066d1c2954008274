//===- Textures.h - Textures and images: samples, gathers, loads, sizes -----===//
//
// Samplers, textures and images are operands of their symbols.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_TEXTURES_H
#define ZCC_FRONTEND_BUILDER_TEXTURES_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

Operand *generateTextureSample(CodeGenHelper &Builder, Operand *Sampler, Operand *Coordinate,
                               Operand *LodBiasOrSample, Operand *Offset, Operand *DPdx,
                               Operand *DPdy, bool ShadowCubeArray, uint32_t Flags, bool KeepLayer,
                               Operand *Reference);
Operand *generateTextureGather(CodeGenHelper &Builder, Operand *Sampler, Operand *Coordinate,
                               Operand *ComponentOrReference, Operand *Offset, uint32_t Flags,
                               bool KeepLayer);
Operand *generateTextureSizeQuery(CodeGenHelper &Builder, Operand *Sampler, Operand *Lod,
                                  uint32_t Flags);
Operand *generateTextureQueryLevelsOrSamples(CodeGenHelper &Builder, Operand *Sampler,
                                             uint32_t Flags);
Operand *generateTextureQueryLod(CodeGenHelper &Builder, Operand *Sampler, Operand *Coordinate,
                                 uint32_t Flags);

/// Can an input attachment of this format be read directly?
bool isFormatSupported(CodeGenHelper &Builder, unsigned Format);

/// Null for a store.
Operand *generateImageLoadStore(CodeGenHelper &Builder, Operand *Image, Operand *Coordinate,
                                Operand *Sample, Operand *Data, unsigned Operator, bool IsLoad,
                                bool Is16Bit, bool Is64Bit, bool UnsignedAsSigned);
Operand *generateImageSizeQuery(CodeGenHelper &Builder, Operand *Image, bool LevelsOrSamples,
                                uint32_t Flags);
Operand *generateImageAtomic(CodeGenHelper &Builder, Operand *Image, Operand *Coordinate,
                             Operand *Sample, Operand *Data, Operand *Compare, unsigned Operator,
                             bool ForceUint, bool ForceInt, uint32_t Semantics, bool Force64Bit);

/// Weighted and box-filtered samples, and comparisons of blocks. FilterOrBlock2 is the filter's
/// size, or with Block the place in the second texture.
Operand *generateImageProcessing(CodeGenHelper &Builder, Operand *Texture, Operand *Coordinate,
                                 Operand *Texture2, Operand *Block, Operand *FilterOrBlock2,
                                 unsigned Operator, bool Is16Bit);
/// Two places in a texture, packed for the functions that compare blocks.
Operand *generateCalculateBlockInfo(CodeGenHelper &Builder, Operand *A, Operand *B);

/// The operator tells the direction, the symbol of Standard the colour space.
Operand *generateYuvRgbConversion(CodeGenHelper &Builder, Operand *Colour, Operand *Standard,
                                  unsigned Operator);
Operand *convertYUVSample(CodeGenHelper &Builder, Operand *Sampler, Operand *Sample,
                          uint32_t Flags);

/// What the fragment's own pixel holds.
Operand *generateFramebufferFetch(CodeGenHelper &Builder, Operand *Sampler, Operand *FragCoord,
                                  Operand *SampleIndex, const GlslType &ResultTy);
/// Reads an input attachment at the fragment's own place. DirectLoad goes past the texture unit.
Operand *generateSubpassLoad(CodeGenHelper &Builder, Operand *Image, Operand *FragCoord,
                             Operand *Offset, Operand *SampleIndex, uint32_t Flags,
                             bool ConvertFixedPoint, bool DirectLoad, uint32_t Format);
Operand *generateSubpassLoadUAV(CodeGenHelper &Builder, Operand *Image, Operand *Coordinate,
                                Operand *SampleIndex, uint32_t Flags);

//===--- What several of them need ------------------------------------------===//

llvm::CallInst *createTexturePointer(CodeGenHelper &Builder, Operand *Texture, bool OfSampler);
llvm::Value *createTextureSamplerPair(CodeGenHelper &Builder, Operand *Texture);
void markTextureUse(CodeGenHelper &Builder, llvm::Instruction *I, const Symbol *Sym);
llvm::Value *resizeNumber(CodeGenHelper &Builder, llvm::Value *V, llvm::Type *Ty);
llvm::SmallVector<llvm::Value *, 5>
getTexelOffset(CodeGenHelper &Builder, const LLVMOperand &Offset, llvm::Type *CoordinateTy);

/// Which slot an external texture has that the GPU converts itself.
void setYuvConversionStandard(CodeGenHelper &Builder, uint32_t Slot);

} // namespace zcc

#endif
