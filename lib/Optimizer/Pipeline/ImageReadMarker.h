//===- ImageReadMarker.h - Images that are read through the texture path --===//

#ifndef ZGPU_OPTIMIZER_PIPELINE_IMAGEREADMARKER_H
#define ZGPU_OPTIMIZER_PIPELINE_IMAGEREADMARKER_H

namespace llvm {
class Module;
}

namespace zgpu {

/// Marks M with the list `zgpu.read.image.2d3d.from.tp` when it samples an image of two or three
/// dimensions instead of loading from it.
void markTexturePathImageReads(llvm::Module &M);

} // namespace zgpu

#endif
