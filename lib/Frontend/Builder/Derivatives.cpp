//===- Derivatives.cpp - How a value changes from pixel to pixel ---------------===//

#include "Foundation/Chips.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Term.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

// Emits the derivatives of a value along x and y, and the sum of their magnitudes. generateFwidth
// calls generateDerivative once for each direction; that one packs the components into vectors for
// the intrinsics and takes the results apart again. A vertical derivative may be multiplied by a
// factor from the caller. turnsDerivatives decides when: outside of Vulkan, if the chip lacks
// SupportRotationModeInTP or has the workaround RotationLeavesDerivatives.
bool turnsDerivatives(const CodeGenHelper &Builder) {
  const zgpu::GpuCapabilities &Chip = zgpu::getTargetFeatures();
  return !Builder.isVulkanShader() &&
         (!Chip.getFlag(zgpu::ChipFlag::SupportRotationModeInTP) ||
          Chip.getWorkarounds().has(zgpu::Workaround::RotationLeavesDerivatives));
}

Operand *generateDerivative(CodeGenHelper &Builder, Operand *O, Operand *YFactor, unsigned Operator,
                            bool Fine) {
  bool IsVertical = Operator == EOpDFdy;
  LLVMOperand Source = Builder.getOperandValue(O), Result;
  Type *Ty = Source.mValues[0]->getType();
  bool Is16Bit = O->is16Bit();
  // The intrinsics work at full precision, and the result is narrowed again at the end. Ty was
  // read before this step, so it still names the narrow type.
  if (Is16Bit)
    convertOperandPrecision(Builder, Source, false, O->isInteger());
  Optional<Term> Factor;
  if (IsVertical && YFactor && turnsDerivatives(Builder))
    Factor.emplace(Builder, Builder.getOperandValue(YFactor).mValues[0]);

  Fine |= Builder.getCompileData().UsePerPixelDerivative;
  unsigned ID = IsVertical ? (Fine ? Intrinsic::zgpu_dsypp : Intrinsic::zgpu_dsy)
                           : (Fine ? Intrinsic::zgpu_dsxpp : Intrinsic::zgpu_dsx);
  // One call differentiates up to three components; four go in pairs.
  int Step = Source.mSize == 4 ? 2 : Source.mSize;
  // Four components take two rounds, {0, 1} and {2, 3}. One, two or three take a single round, as
  // Step is then the size itself.
  for (int First = 0; First < Source.mSize; First += Step) {
    LLVMOperand Pack;
    for (int I = 0; I < Step; ++I)
      Pack.set(I, Source.mValues[First + I]);
    if (Step > 1)
      createComponentMap(Builder, Pack);
    Value *Packed = Step > 1 ? Pack.mMap : Pack.mValues[0];
    LLVMOperand Part = Builder.scatterVector(Builder.callIntrinsic(ID, Packed->getType(), Packed));
    for (int I = 0; I < Step; ++I)
      Result.set(First + I, Factor ? Term(Builder, Part.mValues[I]) * *Factor
                                   : Term(Builder, Part.mValues[I]));
  }
  if (Is16Bit)
    convertOperandPrecision(Builder, Result, true, Ty->isIntegerTy());
  return Builder.createOperandWithPrecision(Result, Is16Bit, O->isInt(), O->isUint());
}

Operand *generateFwidth(CodeGenHelper &Builder, Operand *O, Operand *YFactor, bool Fine) {
  // No factor goes along for x, since only EOpDFdy applies one. For y it is multiplied in before
  // the absolute value, so its sign does not change the sum.
  Operand *X = generateOneOpndIntrinsic(
      Builder, generateDerivative(Builder, O, nullptr, EOpDFdx, Fine), EOpAbs);
  Operand *Y = generateOneOpndIntrinsic(
      Builder, generateDerivative(Builder, O, YFactor, EOpDFdy, Fine), EOpAbs);
  return generateBinaryOperator(Builder, X, Y, EOpAdd);
}

} // namespace zcc
