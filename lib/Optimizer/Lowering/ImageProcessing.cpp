//===- ImageProcessing.cpp - Samples that only kernels know ---------------===//
//
// Filters and comparisons of image blocks, convolutions and products of tensors are samples
// with an operation of their own, and a second image with the weights:
//
//   img(@image, %at, %sampler, ..., @weights, %size, 2)   =>
//   texture.img(attributes, 0, 0, 0, <texture, sampler, weights>, 2, %at, %size)
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Optimizer/Lowering/ImageLowering.h"
#include "llvm/IR/Constants.h"

using namespace llvm;

namespace zgpu {

/// The operations behind those that `llvm.zgpu.img` names itself.
enum ImageOperation : uint64_t { Convolution = 4, MatrixProduct = 5 };

// The mode goes through unchanged as the operation number, so it must be a constant below
// Convolution: 4 and 5 belong to lowerTensorSample. Mode 2, for example, becomes operation 2, with
// operand 1 as First and operand 5 as Second.
void ImageLowering::lowerImageProcessing(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  auto *Operation = dyn_cast<ConstantInt>(Call.getArgOperand(6));
  assert(Operation && "The mode of an image operation isn't constant");
  assert(Operation->getZExtValue() < Convolution && "Invalid mode");
  const uint32_t Attributes = encodeTextureAttributes(Call, getInfo(Call, 3));
  Call.replaceAllUsesWith(createImageOperation(Call, Attributes, Operation->getZExtValue(),
                                               Call.getArgOperand(1), Call.getArgOperand(5)));
}

void ImageLowering::lowerTensorSample(CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  const bool IsHalf = Call.getType()->getScalarType()->isHalfTy();
  const bool IsConvolution = ID == Intrinsic::zgpu_accl_conv_f || ID == Intrinsic::zgpu_accl_conv_h;
  // No describing words are read from a tensor sample, so the description is made up here: a plain
  // 2D image whose flags depend on whether the scalar type of the result is half.
  const ImageInfo Info = {ImageDimension::get(ImageDimension::Plain2D), IsHalf ? 8u : 1u};
  Call.replaceAllUsesWith(createImageOperation(Call, encodeTextureAttributes(Call, Info),
                                               IsConvolution ? Convolution : MatrixProduct,
                                               Call.getArgOperand(1), Call.getArgOperand(3)));
}

// Returns the new call but leaves the uses of the old one to the callers, which both replace them.
// The overloaded types must keep the order of result, slots, First and Second, or the declaration
// won't match the operands.
CallInst *ImageLowering::createImageOperation(CallInst &Call, uint32_t Attributes,
                                              uint64_t Operation, Value *First,
                                              Value *Second) const {
  IRBuilder<> Builder(&Call);
  Constant *Zero = Builder.getInt32(0);
  Value *Slots = getResourceOperand(Call, 0);
  return replaceCall(Call, Intrinsic::zgpu_texture_img,
                     {Call.getType(), Slots->getType(), First->getType(), Second->getType()},
                     {Builder.getInt32(Attributes), Zero, Zero, Zero, Slots,
                      Builder.getInt32(Operation), First, Second});
}

// The operands take the same order as in RowFinder::createGather: attributes, two sets that are
// zero here, slots, component, coordinate and a zero at the end. The last overloaded type is i32
// because that final zero is one.
void ImageLowering::lowerGather(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Constant *Zero = Builder.getInt32(0);
  Value *At = Call.getArgOperand(2);
  Call.replaceAllUsesWith(replaceCall(
      Call, Intrinsic::zgpu_gather_4x, {Call.getType(), At->getType(), Builder.getInt32Ty()},
      {Builder.getInt32(encodeTextureAttributes(Call, getInfo(Call, 4))), Zero, Zero,
       getResourceOperand(Call, 0), Call.getArgOperand(3), At, Zero}));
}

} // namespace zgpu
