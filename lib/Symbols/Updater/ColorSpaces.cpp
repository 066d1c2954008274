//===- ColorSpaces.cpp - Samples of video images become RGB ---------------===//
//
// The texture unit gives the channels as they are stored: Cr, Y, Cb, alpha. First they
// get their full range back, then the matrix of the image's standard makes colours:
//
//   rgb[i] = K[i][0] * sample.x + K[i][1] * sample.y + K[i][2] * sample.z + K[i][3]
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Symbols/Updater/LinkSteps.h"
#include <cmath>

using namespace llvm;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

enum ColorSpaceModel { Unconverted = 0, RangeOnly = 1, BT709 = 2, BT601 = 3, BT2020 = 4, Last = 5 };

struct Range {
  double Scale, Offset;
};

/// A row for each result, with the factors of Y, Cb and Cr. A conversion of the range alone leaves
/// the channels in their order.
constexpr double Models[][3][3] = {{{0, 0, 1}, {1, 0, 0}, {0, 1, 0}},
                                   {{1, 0, 1.5748}, {1, -0.18732427, -0.46812427}, {1, 1.8556, 0}},
                                   {{1, 0, 1.402}, {1, -0.3441363, -0.7141363}, {1, 1.772, 0}},
                                   {{1, 0, 1.4746}, {1, -0.16455312, -0.57135314}, {1, 1.8814, 0}}};

} // namespace

/// Ranges of Y and of the colour differences in an image with Bits for each channel.
static std::pair<Range, Range> getRanges(unsigned Bits, uint32_t Encoding) {
  double Max = std::exp2(Bits) - 1, Unit = std::exp2(Bits - 8.0);
  switch (Encoding) {
  case 0:
    return {{1, 0}, {Max / (Max - 1), -(Max + 1) / 2 / (Max - 1)}};
  case 1:
    return {{1, 0}, {1, -(Max + 1) / 2 / Max}};
  default: // from 16 to 235 and from 16 to 240, in 8 bits
    return {{Max / (219 * Unit), -16.0 / 219}, {Max / (224 * Unit), -128.0 / 224}};
  }
}

void applyColorSpaceConversion(ModuleUpdaterHelper &Updater, CallInst &Sample,
                               const ColorSpaceTransform &Transform) {
  static constexpr unsigned BitsOfDepth[] = {8, 10, 16};
  auto [Model, Encoding, Depth] = Transform;
  unsigned ID = zgpu::getIntrinsicID(&Sample);
  if (Model == Unconverted || Model == Last ||
      (ID != Intrinsic::zgpu_fsample && ID != Intrinsic::zgpu_gather_4x))
    return;
  assert(Encoding < 3 && "cst encoding enum is not valid");
  assert(Depth < 3 && "cst bit depth is not supported");
  assert(Model < Last && "unknown colour space");
  auto [Luma, Chroma] = getRanges(BitsOfDepth[Depth], Encoding);

  SmallVector<Use *, 8> Uses;
  for (Use &U : Sample.uses())
    Uses.push_back(&U);
  Instruction *Next = Sample.getNextNode();
  IRBuilder<> Builder = Updater.getBuilder(Next);
  Type *Float = Builder.getFloatTy(), *Element = Sample.getType()->getScalarType();
  Value *Channels[3], *Result = UndefValue::get(Sample.getType());
  for (unsigned I = 0; I != 3; ++I)
    Channels[I] = Builder.CreateFPCast(Builder.CreateExtractElement(&Sample, I), Float);
  for (unsigned Row = 0; Row != 3; ++Row) {
    auto [Y, Cb, Cr] = Models[Model - 1][Row];
    const double Factors[] = {Cr * Chroma.Scale, Y * Luma.Scale, Cb * Chroma.Scale};
    Value *Sum = ConstantFP::get(Float, Y * Luma.Offset + (Cb + Cr) * Chroma.Offset);
    for (unsigned I = 3; I-- > 0;)
      if (Factors[I] != 0)
        Sum = Updater.emitIntrinsicCall(Intrinsic::zgpu_mad, Float,
                                        {ConstantFP::get(Float, Factors[I]), Channels[I], Sum}, "",
                                        Next);
    Result = Builder.CreateInsertElement(Result, Builder.CreateFPCast(Sum, Element), Row);
  }
  Result = Builder.CreateInsertElement(Result, Builder.CreateExtractElement(&Sample, 3), 3);
  for (Use *U : Uses)
    U->set(Result);
}

} // namespace zcc
