/*
 * Checks that constants are folded as the GPU would compute them. The builder asks GpuFolder for
 * operations on constants, the result depends on the target triple and the float control of the
 * context, and getBits shows it exactly. A test changes Control in place, and the next fold
 * follows it.
 */
#include "Foundation/Context.h"
#include "Foundation/GpuFolder.h"
#include "llvm/IR/IRBuilder.h"
#include "gtest/gtest.h"

using namespace llvm;
using namespace zgpu;

namespace {
struct GpuFolderTest : testing::Test {
  LLVMContext Context;
  IRBuilder<GpuFolder> Builder{Context};
  Type *Float = Type::getFloatTy(Context), *Half = Type::getHalfTy(Context);
  uint32_t Control = GraphicsFloatControl;

  void SetUp() override {
    setTargetTriple(Context, "zgpu");
    setContextSlot(Context, ContextSlot::FloatControl, &Control);
  }
  Constant *makeFloat(uint32_t Bits) {
    return ConstantFP::get(Context, APFloat(APFloat::IEEEsingle(), APInt(32, Bits)));
  }
  static uint64_t getBits(Value *V) {
    if (auto *Integer = dyn_cast<ConstantInt>(V))
      return Integer->getZExtValue();
    return cast<ConstantFP>(V)->getValueAPF().bitcastToAPInt().getZExtValue();
  }
};
} // namespace

TEST_F(GpuFolderTest, DenormalsAreFlushed) {
  Constant *Denormal = makeFloat(0x80000001), *Smallest = makeFloat(0x00800000);
  Constant *One = makeFloat(0x3F800000), *OneHalf = makeFloat(0x3F000000);
  // The flushed operand keeps its sign, which leaves minus zero.
  EXPECT_EQ(getBits(Builder.CreateFMul(Denormal, One)), 0x80000000u); // an operand
  // 0x00800000 is the smallest normal float, 2^-126; its half is exact but denormal, so it becomes
  // 0.
  EXPECT_EQ(getBits(Builder.CreateFMul(Smallest, OneHalf)), 0u);      // an exact result
  EXPECT_EQ(getBits(Builder.CreateFCmpOEQ(Denormal, makeFloat(0))), 1u);
  Control |= KeepSingleDenormals;
  EXPECT_EQ(getBits(Builder.CreateFMul(Denormal, One)), 0x80000001u);
  // With another triple the denormal stays although Control no longer asks for it.
  setTargetTriple(Context, "x86_64");
  Control = 0;
  EXPECT_EQ(getBits(Builder.CreateFMul(Denormal, One)), 0x80000001u);
}

TEST_F(GpuFolderTest, Conversions) {
  // 0.7 lies between 0x3999 and 0x399A: its fraction is 409.6 of 1024, cut to 409 here and rounded
  // to 410 without a float control.
  EXPECT_EQ(getBits(Builder.CreateFPTrunc(ConstantFP::get(Float, 0.7), Half)), 0x3999u);
  EXPECT_EQ(getBits(Builder.CreateFPCast(ConstantFP::get(Float, 0.7), Half)), 0x3999u);
  setContextSlot(Context, ContextSlot::FloatControl, nullptr); // the context's mode: to nearest
  EXPECT_EQ(getBits(Builder.CreateFPTrunc(ConstantFP::get(Float, 0.7), Half)), 0x399Au);

  EXPECT_EQ(getBits(Builder.CreateFPToUI(ConstantFP::get(Float, -1.0), Builder.getInt32Ty())), 0u);
  EXPECT_EQ(getBits(Builder.CreateFPToSI(ConstantFP::get(Float, -2.9), Builder.getInt32Ty())),
            0xFFFFFFFEu);
  Constant *Large = ConstantFP::get(Half, 40000); // the GPU takes the nearest value that fits
  // 40000 is above 32767, the largest signed 16-bit value, which is returned instead.
  EXPECT_EQ(getBits(Builder.CreateFPToSI(Large, Builder.getInt16Ty())), 0x7FFFu);
  EXPECT_EQ(getBits(Builder.CreateFPToSI(Large, Builder.getInt32Ty())), 40000u);
  EXPECT_EQ(getBits(Builder.CreateSIToFP(Builder.getInt32(-3), Half)), 0xC200u);
  EXPECT_EQ(getBits(Builder.CreateUIToFP(Builder.getInt32(70000), Half)), 0x7C00u); // infinity
}

TEST_F(GpuFolderTest, VectorsElementByElement) {
  // makeFloat takes bits, so the 1 is the smallest denormal and flushes to 0, while 2.0 doubles to
  // 4.0.
  auto *Vector = ConstantVector::get({makeFloat(1), makeFloat(0x40000000)});
  auto *Sum = cast<Constant>(Builder.CreateFAdd(Vector, Vector));
  EXPECT_EQ(getBits(Sum->getAggregateElement(0u)), 0u);
  EXPECT_EQ(getBits(Sum->getAggregateElement(1u)), 0x40800000u);
}
