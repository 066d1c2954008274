//===- AdvancedBlend.cpp - Blending that the hardware can't do ------------===//
//
// Both colours are divided by their alpha, the equation f mixes them, and the result is
//
//   rgb = f(s, d) * as * ad + s * as * (1 - ad) + d * ad * (1 - as)
//   a   = as + ad - as * ad
//
//===----------------------------------------------------------------------===//

#include "Program/Passes/AdvancedBlend.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/Module.h"
#include <array>

using namespace llvm;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

/// Red, green and blue.
using Color = std::array<Value *, 3>;

// Emits IR that blends two colours multiplied by their alpha. emitAdvancedBlend makes a Blender
// for one call of blend, which divides both colours by their alpha, gets the mixed colour from mix
// component by component, or for the Hsl equations from setSaturation and setLuminosity on whole
// colours, and then weighs it with both alphas. The arithmetic is done in 32-bit floats, and cases
// become selects rather than branches, so the builder stays in its block. emitFramebufferRead
// stands apart and gives a caller the destination.
class Blender {
public:
  explicit Blender(IRBuilder<> &Builder) : B(Builder), Float(Builder.getFloatTy()) {}
  Value *blend(Value *Source, Value *Destination, BlendEquation Equation);

private:
  Value *number(double N) const { return ConstantFP::get(Float, N); }
  Value *min(Value *X, Value *Y) { return call(Intrinsic::zgpu_min, X, Y); }
  Value *max(Value *X, Value *Y) { return call(Intrinsic::zgpu_max, X, Y); }
  Value *call(unsigned ID, Value *X, Value *Y) {
    // The builder must stand in a block that already belongs to a module, since the declaration
    // goes there.
    Module *M = B.GetInsertBlock()->getModule();
    return B.CreateCall(Intrinsic::getDeclaration(M, ID, {Float}), {X, Y});
  }
  /// 1 - X
  Value *complement(Value *X) { return B.CreateFSub(number(1), X); }
  // Equals 1 - (1 - X) * (1 - Y): 0.5 and 0.4 give 0.9 - 0.2 = 0.7.
  Value *screen(Value *X, Value *Y) { return B.CreateFSub(B.CreateFAdd(X, Y), B.CreateFMul(X, Y)); }
  template <typename Function> static Color forEach(Function Do) { return {Do(0), Do(1), Do(2)}; }

  std::pair<Color, Value *> divideByAlpha(Value *V);
  Value *mix(Value *S, Value *D, BlendEquation Equation);
  Value *hardLight(Value *Light, Value *Other);
  Value *softLight(Value *S, Value *D);

  Value *getLuminosity(const Color &C);
  Value *getSmallest(const Color &C) { return min(min(C[0], C[1]), C[2]); }
  Value *getLargest(const Color &C) { return max(max(C[0], C[1]), C[2]); }
  Color setLuminosity(const Color &C, Value *Luminosity);
  Color setSaturation(const Color &C, const Color &Like);

  IRBuilder<> &B;
  Type *Float;
};

} // namespace

/// Alpha 0 makes black of any colour.
std::pair<Color, Value *> Blender::divideByAlpha(Value *V) {
  // Source can hold halves while Destination holds floats; the cast lets them meet in one type.
  auto Get = [&](uint64_t I) { return B.CreateFPCast(B.CreateExtractElement(V, I), Float); };
  Value *Alpha = Get(3);
  Value *IsClear = B.CreateFCmpOEQ(Alpha, number(0));
  return {forEach([&](unsigned I) {
            // The division is emitted for alpha 0 too, but the select drops its result. Red 0.25
            // with alpha 0.5 becomes 0.5.
            return B.CreateSelect(IsClear, number(0), B.CreateFDiv(Get(I), Alpha));
          }),
          Alpha};
}

//===----------------------------------------------------------------------===//
// Equations of single components
//===----------------------------------------------------------------------===//

Value *Blender::hardLight(Value *Light, Value *Other) {
  // Light 0.25 multiplies Other by 0.5, and Light 0.75 screens it with 0.5. At 0.5 both sides give
  // Other, so there is no jump.
  Value *Twice = B.CreateFMul(number(2), Light);
  return B.CreateSelect(B.CreateFCmpOLE(Light, number(0.5)), B.CreateFMul(Twice, Other),
                        screen(B.CreateFSub(Twice, number(1)), Other));
}

Value *Blender::softLight(Value *S, Value *D) {
  // This curve replaces the root for dark colours, where the root is too steep. The two meet at D
  // = 0.25, where both are 0.5.
  Value *Polynomial = B.CreateFSub(B.CreateFMul(number(16), D), number(12));
  Polynomial = B.CreateFMul(B.CreateFAdd(B.CreateFMul(Polynomial, D), number(4)), D);
  Value *Root = B.CreateUnaryIntrinsic(llvm::Intrinsic::sqrt, D);
  Value *Bright = B.CreateSelect(B.CreateFCmpOLE(D, number(0.25)), Polynomial, Root);
  // Runs from -1 to 1 as S goes from 0 to 1. Up to S = 0.5 it pulls D down, above that it pushes D
  // towards Bright, and at 0.5 D stays as it is.
  Value *Strength = B.CreateFSub(B.CreateFMul(number(2), S), number(1));
  Value *Darker = B.CreateFMul(D, complement(D));
  return B.CreateFAdd(D, B.CreateFMul(Strength, B.CreateSelect(B.CreateFCmpOLE(S, number(0.5)),
                                                               Darker, B.CreateFSub(Bright, D))));
}

Value *Blender::mix(Value *S, Value *D, BlendEquation Equation) {
  Value *Zero = number(0), *One = number(1);
  switch (Equation) {
  case BlendEquation::Multiply:
    return B.CreateFMul(S, D);
  case BlendEquation::Screen:
    return screen(S, D);
  case BlendEquation::Overlay:
    // HardLight with the roles exchanged: the destination chooses between multiplying and
    // screening.
    return hardLight(D, S);
  case BlendEquation::Darken:
    return min(S, D);
  case BlendEquation::Lighten:
    return max(S, D);
  case BlendEquation::ColorDodge: {
    Value *Brighter = min(One, B.CreateFDiv(D, complement(S)));
    // S = 1 would divide by 0 and gives 1 instead. The test of D comes last and wins, so black
    // stays black even there.
    Brighter = B.CreateSelect(B.CreateFCmpOGE(S, One), One, Brighter);
    return B.CreateSelect(B.CreateFCmpOLE(D, Zero), Zero, Brighter);
  }
  case BlendEquation::ColorBurn: {
    Value *Darker = complement(min(One, B.CreateFDiv(complement(D), S)));
    // The mirror image of ColorDodge: S = 0 gives 0 instead of a division by 0, but D = 1 is
    // tested last and stays 1.
    Darker = B.CreateSelect(B.CreateFCmpOLE(S, Zero), Zero, Darker);
    return B.CreateSelect(B.CreateFCmpOGE(D, One), One, Darker);
  }
  case BlendEquation::HardLight:
    return hardLight(S, D);
  case BlendEquation::SoftLight:
    return softLight(S, D);
  case BlendEquation::Difference:
    return B.CreateUnaryIntrinsic(llvm::Intrinsic::fabs, B.CreateFSub(S, D));
  case BlendEquation::Exclusion:
    return B.CreateFSub(B.CreateFAdd(S, D), B.CreateFMul(number(2), B.CreateFMul(S, D)));
  // blend handles the Hsl equations itself, so None or an unknown number would end here. Callers
  // must keep those out, as patchFragmentFunction does.
  default:
    llvm_unreachable("blendingOp not handled");
  }
}

//===----------------------------------------------------------------------===//
// Equations of whole colours
//===----------------------------------------------------------------------===//

Value *Blender::getLuminosity(const Color &C) {
  // The weights add up to 1, so adding an amount to all three components raises the luminosity by
  // just that amount. setLuminosity relies on this.
  return B.CreateFAdd(
      B.CreateFAdd(B.CreateFMul(number(0.3), C[0]), B.CreateFMul(number(0.59), C[1])),
      B.CreateFMul(number(0.11), C[2]));
}

/// Components that leave the range take the others with them towards the luminosity.
Color Blender::setLuminosity(const Color &C, Value *L) {
  Value *Distance = B.CreateFSub(L, getLuminosity(C));
  Color Moved = forEach([&](unsigned I) { return B.CreateFAdd(C[I], Distance); });
  Value *Smallest = getSmallest(Moved), *Largest = getLargest(Moved);
  // The shift keeps the spread of the components. While that is at most 1, they can't leave the
  // range at both ends; otherwise IsDark wins.
  Value *IsDark = B.CreateFCmpOLT(Smallest, number(0));
  Value *IsBright = B.CreateFCmpOGT(Largest, number(1));
  return forEach([&](unsigned I) {
    Value *FromL = B.CreateFSub(Moved[I], L);
    auto Scale = [&](Value *Numerator, Value *Denominator) {
      // Shrinks the distances to L until the outermost component meets its bound. With L = 0.2 and
      // Smallest = -0.2 they are halved, and -0.2 becomes 0.2 - 0.4 * 0.2 / 0.4 = 0.
      return B.CreateFAdd(L, B.CreateFDiv(B.CreateFMul(FromL, Numerator), Denominator));
    };
    Value *Darker = Scale(complement(L), B.CreateFSub(Largest, L));
    // The divisor is 0 when Largest equals L, so the moved component is kept then.
    Darker = B.CreateSelect(B.CreateFCmpOEQ(Largest, L), Moved[I], Darker);
    return B.CreateSelect(IsDark, Scale(L, B.CreateFSub(L, Smallest)),
                          B.CreateSelect(IsBright, Darker, Moved[I]));
  });
}

Color Blender::setSaturation(const Color &C, const Color &Like) {
  Value *Smallest = getSmallest(C), *Saturation = B.CreateFSub(getLargest(C), Smallest);
  Value *Wanted = B.CreateFSub(getLargest(Like), getSmallest(Like));
  // Gray has no spread to divide by. It becomes black here, and setLuminosity makes it gray again.
  Value *IsGray = B.CreateFCmpOLE(Saturation, number(0));
  return forEach([&](unsigned I) {
    // Moves the smallest component to 0 and stretches the rest: 0.2, 0.4 and 0.6 with a wanted
    // spread of 0.8 become 0, 0.4 and 0.8.
    Value *Part = B.CreateFDiv(B.CreateFSub(C[I], Smallest), Saturation);
    return B.CreateSelect(IsGray, number(0), B.CreateFMul(Part, Wanted));
  });
}

//===----------------------------------------------------------------------===//
// Everything together
//===----------------------------------------------------------------------===//

Value *Blender::blend(Value *Source, Value *Destination, BlendEquation Equation) {
  assert(Source->getType()->isVectorTy() && Destination->getType()->isVectorTy() &&
         "expected source and destination as vector type\n");
  auto [S, SourceAlpha] = divideByAlpha(Source);
  auto [D, DestinationAlpha] = divideByAlpha(Destination);
  Color Mixed;
  switch (Equation) {
  case BlendEquation::HslHue:
    // setLuminosity has to come last, since setSaturation moves the smallest component to 0 and so
    // changes the luminosity.
    Mixed = setLuminosity(setSaturation(S, D), getLuminosity(D));
    break;
  case BlendEquation::HslSaturation:
    Mixed = setLuminosity(setSaturation(D, S), getLuminosity(D));
    break;
  case BlendEquation::HslColor:
    Mixed = setLuminosity(S, getLuminosity(D));
    break;
  case BlendEquation::HslLuminosity:
    Mixed = setLuminosity(D, getLuminosity(S));
    break;
  default:
    for (unsigned I = 0; I != 3; ++I)
      Mixed[I] = mix(S[I], D[I], Equation);
  }

  Type *Element = Source->getType()->getScalarType();
  // The share of the destination that shows past the source. Alpha needs it too: 0.5 over 0.5
  // leaves 0.25 and gives 0.75.
  Value *Behind = B.CreateFMul(DestinationAlpha, complement(SourceAlpha));
  Value *Result = UndefValue::get(Source->getType());
  for (unsigned I = 0; I != 3; ++I) {
    // Where the destination is clear, the source keeps its own colour; where it covers, Mixed
    // takes over.
    Value *Front = B.CreateFAdd(B.CreateFMul(S[I], complement(DestinationAlpha)),
                                B.CreateFMul(Mixed[I], DestinationAlpha));
    Value *Sum = B.CreateFAdd(B.CreateFMul(SourceAlpha, Front), B.CreateFMul(Behind, D[I]));
    Result = B.CreateInsertElement(Result, B.CreateFPCast(Sum, Element), I);
  }
  Value *Alpha = B.CreateFAdd(SourceAlpha, Behind);
  return B.CreateInsertElement(Result, B.CreateFPCast(Alpha, Element), 3);
}

Value *emitFramebufferRead(IRBuilder<> &Builder, ArrayRef<Value *> Place, uint32_t Set,
                           Value *Descriptors) {
  // A third entry in Place is the sample, and its presence alone adds ReadsSample.
  constexpr uint32_t ReadsFramebuffer = 0x40021, ReadsSample = 2;
  Type *Int32 = Builder.getInt32Ty();
  Value *Coordinates = UndefValue::get(FixedVectorType::get(Int32, Place.size()));
  for (unsigned I = 0; I != Place.size(); ++I)
    Coordinates = Builder.CreateInsertElement(Coordinates, Place[I], I);
  Type *Types[] = {FixedVectorType::get(Builder.getFloatTy(), 4), Descriptors->getType(),
                   Coordinates->getType(), Int32};
  Module *M = Builder.GetInsertBlock()->getModule();
  return Builder.CreateCall(Intrinsic::getDeclaration(M, Intrinsic::zgpu_isample, Types),
                            {Builder.getInt32(ReadsFramebuffer), Builder.getInt32(Set),
                             Builder.getInt32(Set), Descriptors,
                             Builder.getInt32(Place.size() > 2 ? ReadsSample : 0), Coordinates,
                             UndefValue::get(Int32)});
}

Value *emitAdvancedBlend(IRBuilder<> &Builder, Value *Source, Value *Destination,
                         BlendEquation Equation) {
  return Blender(Builder).blend(Source, Destination, Equation);
}

} // namespace zcc
