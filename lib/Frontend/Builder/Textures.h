//===- Textures.h - Textures and images: samples, gathers, loads, sizes -----===//
//
// Samplers, textures and images are operands of their symbols.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_TEXTURES_H
#define ZCC_FRONTEND_BUILDER_TEXTURES_H

#include "Frontend/Builder/Atomics.h"

namespace zcc {

/// A sample or fetch. What it doesn't need is null.
struct SampleOperands {
  Operand *Sampler, *Coordinate;
  Operand *LodBiasOrSample = nullptr, *Offset = nullptr;
  Operand *DPdx = nullptr, *DPdy = nullptr;
  Operand *Reference = nullptr; ///< GLSL has it among the coordinates
  uint32_t Flags = 0;           ///< TextureForm
  bool IsShadowCubeArray = false;
  bool KeepLayer = false; ///< otherwise it is rounded to the nearest one
};
Operand *generateTextureSample(CodeGenHelper &Builder, const SampleOperands &Operands);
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

struct TexelOperands {
  unsigned Operator;
  Operand *Image, *Coordinate, *Sample = nullptr;
  Operand *Stored = nullptr; ///< null for a load
  // What a load gives.
  bool Is16Bit = false, Is64Bit = false;
  bool UnsignedAsSigned = false;
  bool IsVolatile = false; ///< also when the image isn't
};
/// Null for a store.
Operand *generateImageLoadStore(CodeGenHelper &Builder, const TexelOperands &Operands);
Operand *generateImageSizeQuery(CodeGenHelper &Builder, Operand *Image, bool LevelsOrSamples,
                                uint32_t Flags);
/// The operator is one of those for images.
Operand *generateImageAtomic(CodeGenHelper &Builder, Operand *Image, Operand *Coordinate,
                             Operand *Sample, const AtomicOperation &Operation);

struct ProcessingOperands {
  Operand *Texture, *Coordinate;
  Operand *Texture2 = nullptr, *Block = nullptr;
  /// The filter's size, or with Block the place in the second texture.
  Operand *FilterOrBlock2 = nullptr;
};
/// Weighted and box-filtered samples, and comparisons of blocks.
Operand *generateImageProcessing(CodeGenHelper &Builder, const ProcessingOperands &Operands,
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
struct SubpassOperands {
  Operand *Image, *FragCoord, *Offset = nullptr, *SampleIndex = nullptr;
  uint32_t Flags = 0;            ///< TextureForm
  bool ConvertFixedPoint = true; ///< the coordinate is in sixteenths of a pixel
  bool DirectLoad = false;       ///< goes past the texture unit
  uint32_t Format = 0;
};
/// Reads an input attachment at the fragment's own place.
Operand *generateSubpassLoad(CodeGenHelper &Builder, const SubpassOperands &Operands);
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
