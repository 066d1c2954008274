//===- ImageLowering.h - Images by name become slots ----------------------===//
//
// Front ends name an image by its global and describe it by two words: its dimension and
// what the shader may do with it. The code generator wants a slot and one word of bits.
// ImageAccesses.cpp does this for loads, stores and atomics, ImageQueries.cpp for sizes.
// ImageRows.cpp reads neighbours together, and ImageProcessing.cpp has the samples that only
// kernels know. Images of kernels are arguments; KernelResourceIDs.h has their slots.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_LOWERING_IMAGELOWERING_H
#define ZGPU_OPTIMIZER_LOWERING_IMAGELOWERING_H

#include "Optimizer/Lowering/KernelResourceIDs.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include <optional>

namespace zgpu {

/// Bits of the second word that describes an image; ImageFlag::Typed etc. come from the front ends.
namespace ImageFlag {
enum : uint32_t {
  Sampled1 = 1 << 1,
  Sampled4 = 1 << 4,
  TexturePath = 1 << 6, ///< read like a texture, unless UAVPath is set, too
  UAVPath = 1 << 7,
  OneChannel = 1 << 8,
  HasLevel = 1 << 9,
  HasGradients = 1 << 10,
  QueriesTexture = 1 << 14
};
} // namespace ImageFlag

/// The first word, taken apart.
struct ImageDimension {
  static constexpr uint32_t Plain2D = 6, Array2D = 7, Buffer = 3, CubeArray = 14, WithOffset = 17;
  uint32_t Code = 0;
  uint32_t Class = 0; ///< 1 to 3 dimensions, 4 cube
  bool IsArray = false;
  bool IsMultisampled = false;

  static ImageDimension get(uint32_t Code);
};

class ImageLowering {
public:
  /// Kernel: the slots, when the function is in a kernel module.
  explicit ImageLowering(llvm::Module &M, const KernelResourceIDs *Kernel = nullptr);

  // Each puts a new call in front of Call and gives it all uses. The caller erases Call.
  void lowerImageLoad(llvm::CallInst &Call);
  void lowerImageStore(llvm::CallInst &Call);
  void lowerImageAtomic(llvm::CallInst &Call);
  void lowerImageAtomic64(llvm::CallInst &Call);
  void lowerImageQuery(llvm::CallInst &Call);
  /// Queries by slot get the result type that the code generator knows.
  void normalizeQuery(llvm::CallInst &Call);

  // Samples of kernels.
  void lowerImageProcessing(llvm::CallInst &Call);
  void lowerTensorSample(llvm::CallInst &Call);
  void lowerGather(llvm::CallInst &Call);

  /// A sampler of the driver's own, which reads texels by whole numbers.
  struct DriverSampler {
    uint32_t Set, Number;
  };
  /// Reads four texels in a row at once, if the driver has a sampler for them. The images of F have
  /// been lowered.
  void gatherRows(llvm::Function &F);

private:
  struct ImageInfo {
    ImageDimension Dimension;
    uint32_t Flags = 0;
  };
  ImageInfo getInfo(const llvm::CallInst &Call, unsigned Operand) const;
  llvm::GlobalVariable &getImage(const llvm::CallInst &Call) const;
  llvm::Value *getResourceOperand(llvm::CallInst &Call, unsigned IndexOperand) const;
  uint32_t encodeTextureAttributes(const llvm::CallInst &Call, ImageInfo Info) const;
  uint32_t encodeUAVAttributes(ImageInfo Info) const;
  bool isReadOnlyImageLoad(const llvm::CallInst &Call, const ImageInfo &Info) const;
  llvm::CallInst *replaceCall(llvm::CallInst &Old, unsigned ID, llvm::ArrayRef<llvm::Type *> Types,
                              llvm::ArrayRef<llvm::Value *> Operands) const;
  llvm::Value *addSampleIndex(llvm::CallInst &Call, ImageInfo Info) const;
  llvm::CallInst *createSample(llvm::CallInst &Call, uint32_t Attributes, llvm::Value *Extra,
                               llvm::Value *Slot, uint32_t Mode, llvm::Value *At,
                               llvm::Value *Level) const;
  void lowerToSample(llvm::CallInst &Call, ImageInfo Info, bool IsReadOnly);
  void lowerKernelLoad(llvm::CallInst &Call, ImageInfo Info);
  llvm::CallInst *createImageOperation(llvm::CallInst &Call, uint32_t Attributes,
                                       uint64_t Operation, llvm::Value *First,
                                       llvm::Value *Second) const;
  void lowerToUAVLoad(llvm::CallInst &Call, ImageInfo Info, llvm::Value *Extra);
  llvm::Value *adaptQueryResult(llvm::CallInst &New, llvm::CallInst &Old,
                                llvm::ArrayRef<unsigned> Lanes) const;

  llvm::Module &M;
  const KernelResourceIDs *Kernel;
  bool HasBindlessUAV;
  llvm::DenseMap<const llvm::GlobalVariable *, uint32_t> Slots;
  llvm::DenseSet<const llvm::GlobalVariable *> ReadOnlyImages;
  std::optional<DriverSampler> RowSampler;
  llvm::SmallVector<llvm::CallInst *, 8> PlainFetches; ///< that RowSampler could make
};

/// On chips that hold writes back; see SystemReleases.cpp.
bool readScratchBehindReleases(llvm::Function &F);

} // namespace zgpu

#endif
