//===- MediumNumbers.h - Numbers of medium precision keep all their digits ===//
//
// `mediump` allows 16 bits, and WideArithmetic mostly computes with 32. A shader's 0.1 then has to
// be the float that a uniform beside it would hold, not a half that was widened again, and 400.0 *
// 400.0 isn't infinite. So front ends write such numbers as conversions, which LLVM doesn't fold:
//
//     %x = call reassoc half @llvm.tessaly.f322f16.f16.f32(float 0.1, i1 false, i8 1), !reassoc
//
// Where arithmetic becomes wide, it takes the float. All others are halves behind WideArithmetic.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_MEDIUMNUMBERS_H
#define ZGPU_OPTIMIZER_SUPPORT_MEDIUMNUMBERS_H

#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

constexpr float LargestHalf = 65504;

/// Has the number more digits than a half, or is the product of two such numbers infinite? Numbers
/// that no half comes near have nothing to keep.
bool isMoreThanHalf(float Number);

/// The conversion of such a number, not inserted yet.
llvm::CallInst *createMediumNumber(llvm::Module &M, float Number);

/// The float behind a number that createMediumNumber has made; null for all others.
llvm::ConstantFP *getMediumNumber(const llvm::Value *V);

/// Replaces all that are left in F by halves. Returns whether there were some.
bool roundMediumNumbers(llvm::Function &F);

} // namespace zgpu

#endif
