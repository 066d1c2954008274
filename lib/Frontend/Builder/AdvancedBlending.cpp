//===- AdvancedBlending.cpp - Blend equations that the GPU doesn't have -----------===//
//
// A fragment shader that declares such equations blends its colour itself before it goes
// out. The driver says in a mask which equation is set:
//
//   is one set, and declared?   no: the colour stays
//   fetch what the pixel holds, and divide both colours by their alphas
//   switch (equation)           the colour where both cover the pixel
//   put it together by how much of the pixel each one covers
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/BuiltInInputs.h"
#include "Frontend/Builder/InterfaceCopies.h"
#include "Frontend/Builder/Term.h"
#include "Frontend/Builder/TextureForms.h"
#include "Frontend/Builder/Textures.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

namespace {

/// Red, green and blue, all as floats.
using Colour = SmallVector<Term, 3>;

Term getLeast(Term A, Term B) { return A.call(Intrinsic::zgpu_min, B); }
Term getGreatest(Term A, Term B) { return A.call(Intrinsic::zgpu_max, B); }
Term getLeast(const Colour &C) { return getLeast(getLeast(C[0], C[1]), C[2]); }
Term getGreatest(const Colour &C) { return getGreatest(getGreatest(C[0], C[1]), C[2]); }

// The weights add up to 1, so adding one distance to all three components moves the luminosity by
// just that distance. setLuminosity relies on this.
Term getLuminosity(const Colour &C) { return C[0] * 0.3f + C[1] * 0.59f + C[2] * 0.11f; }
Term getSaturation(const Colour &C) { return getGreatest(C) - getLeast(C); }

/// Brings a colour of this luminosity back between 0 and 1.
Colour clip(const Colour &C, Term Luminosity) {
  // Taken once from the whole colour, so that all three components are scaled by the same factor
  // around Luminosity. That keeps the luminosity as it is.
  Term Least = getLeast(C), Greatest = getGreatest(C);
  Term IsTooLow = Least.compare(CmpInst::FCMP_OLT, 0);
  Term IsTooHigh = Greatest.compare(CmpInst::FCMP_OGT, 1);
  Term Above = Greatest - Luminosity;
  Colour Result;
  for (Term V : C) {
    Term Distance = V - Luminosity;
    // Puts the least component at 0: its distance, Least - Luminosity, cancels the divisor and
    // leaves Luminosity - Luminosity.
    Term Raised = Luminosity + Distance * Luminosity / (Luminosity - Least);
    // Puts the greatest component at 1. With a luminosity of 0.5, (1.2, 0.2, 0.2) becomes about
    // (1, 0.286, 0.286), which still has 0.5.
    Term Lowered = Luminosity + Distance * (1 - Luminosity) / Above;
    // Above is 0 when all components are equal, and the quotient would be 0 / 0. Such a colour
    // stays as it is.
    Lowered = Above.compare(CmpInst::FCMP_OEQ, 0).select(V, Lowered);
    Result.push_back(IsTooLow.select(Raised, IsTooHigh.select(Lowered, V)));
  }
  return Result;
}

// Gives C the luminosity of Source by moving its components equally, which may push some out of
// range; clip then pulls them back. Red (1, 0, 0) has 0.3, so for a wanted 0.5 it moves to (1.2,
// 0.2, 0.2) first.
Colour setLuminosity(const Colour &C, const Colour &Source) {
  Term Luminosity = getLuminosity(Source);
  Term Distance = Luminosity - getLuminosity(C);
  Colour Moved;
  for (Term V : C)
    Moved.push_back(V + Distance);
  return clip(Moved, Luminosity);
}

// Stretches C so that its least component becomes 0 and its greatest the saturation of Source,
// with the middle one in proportion: (0.2, 0.4, 0.6) with a wanted 0.8 gives (0, 0.4, 0.8). No
// sorting is needed. Grey has no range to divide by and becomes black. The luminosity changes too,
// so callers set it afterwards.
Colour setSaturation(const Colour &C, const Colour &Source) {
  Term Least = getLeast(C), Own = getSaturation(C), Wanted = getSaturation(Source);
  Term HasHue = Own.compare(CmpInst::FCMP_OGT, 0);
  Colour Result;
  for (Term V : C)
    Result.push_back(HasHue.select((V - Least) / Own * Wanted, V.number(0)));
  return Result;
}

Term hardLight(Term A, Term B) {
  Term Twice = 2 * A, Rest = Twice - 1;
  return A.compare(CmpInst::FCMP_OLE, 0.5).select(Twice * B, Rest + B - Rest * B);
}

Term softLight(Term S, Term D) {
  Term Dark = ((16 * D - 12) * D + 4) * D;
  // The two curves meet at D = 0.25, where the polynomial and the root are both 0.5.
  Term Curve = D.compare(CmpInst::FCMP_OLE, 0.25).select(Dark, D.squareRoot());
  // K changes its sign at S = 0.5, where D stays unchanged: below, D gets darker, down to D * D at
  // S = 0; above, it approaches Curve.
  Term K = 1 - 2 * S;
  return S.compare(CmpInst::FCMP_OLE, 0.5).select(D - K * D * (1 - D), D + K * (D - Curve));
}

/// The shader's colour and the pixel's.
struct BlendInputs {
  Colour Source, Destination; ///< divided by their alphas
  /// Where the shader's colour is as bright as it can be, and where the pixel's is.
  Colour IsSourceFull, IsDestinationFull;
};

Term colourDodge(const BlendInputs &In, unsigned I) {
  Term S = In.Source[I], D = In.Destination[I];
  Term IsBlack = D.compare(CmpInst::FCMP_OLE, 0);
  Term Dodged = getLeast(D / (1 - S), D.number(1));
  // The order counts: a black pixel stays black even under a full source. The full source is
  // chosen by its flag, which also drops the quotient where 1 - S is 0. Otherwise S = 0.5 and D =
  // 0.2 give 0.4.
  return IsBlack.select(D.number(0), In.IsSourceFull[I].select(D.number(1), Dodged));
}

Term colourBurn(const BlendInputs &In, unsigned I) {
  Term S = In.Source[I], D = In.Destination[I];
  Term IsBlack = S.compare(CmpInst::FCMP_OLE, 0);
  Term Burnt = 1 - getLeast((1 - D) / S, D.number(1));
  // The mirror image of colourDodge: a full pixel stays full even under a black source, and only
  // then does black win, which drops the division by 0. Otherwise S = 0.5 and D = 0.8 give 1 - 0.4
  // = 0.6.
  return In.IsDestinationFull[I].select(D.number(1), IsBlack.select(D.number(0), Burnt));
}

/// The numbers of the equations are their bits in the masks.
constexpr unsigned NumEquations = 15;

Colour blend(const BlendInputs &In, unsigned Equation) {
  const Colour &S = In.Source, &D = In.Destination;
  // These four need all components at once and return here. The others treat each component alone,
  // in the loop below.
  switch (Equation) {
  case 11: // hue
    // Saturation comes first, since setting it disturbs the luminosity.
    return setLuminosity(setSaturation(S, D), D);
  case 12: // saturation
    return setLuminosity(setSaturation(D, S), D);
  case 13: // colour
    return setLuminosity(S, D);
  case 14: // luminosity
    return setLuminosity(D, S);
  }
  Colour Result;
  for (unsigned I = 0; I < 3; ++I)
    Result.push_back([&]() -> Term {
      switch (Equation) {
      case 0:
        return S[I] * D[I];
      case 1: // screen
        return S[I] + D[I] - S[I] * D[I];
      case 2: // overlay
        // Hard light with its arguments swapped: here the pixel decides between multiplying and
        // screening.
        return hardLight(D[I], S[I]);
      case 3:
        return getLeast(S[I], D[I]);
      case 4:
        return getGreatest(S[I], D[I]);
      case 5:
        return colourDodge(In, I);
      case 6:
        return colourBurn(In, I);
      case 7:
        return hardLight(S[I], D[I]);
      case 8:
        return softLight(S[I], D[I]);
      case 9: // difference
        return (S[I] - D[I]).magnitude();
      case 10: // exclusion
        return D[I] + (S[I] - S[I] * D[I] * 2);
      }
      llvm_unreachable("not a blend equation");
    }());
  return Result;
}

} // namespace

Operand *generateBlendEquation(CodeGenHelper &Builder, Operand *Source, Operand *Destination,
                               Value *Equation, uint32_t Equations) {
  BlendInputs In;
  auto Divide = [&](Operand *O, Colour &Plain, Colour &IsFull) {
    LLVMOperand Record = Builder.getOperandValue(O);
    auto Get = [&](unsigned I) {
      return Term(Builder, Record.mValues[I]).toFloat(Builder.mFloat32Ty);
    };
    Term Alpha = Get(3), IsClear = Alpha.compare(CmpInst::FCMP_OEQ, 0);
    Term IsVisible = Alpha.compare(CmpInst::FCMP_UNE, 0);
    for (unsigned I = 0; I < 3; ++I) {
      Term V = Get(I);
      // A colour with an alpha of 0 counts as black; the select drops its quotient.
      Plain.push_back(IsClear.select(V.number(0), V / Alpha));
      // Compares before dividing, so that rounding in the quotient has no say. Without IsVisible,
      // a clear colour would count as full, because 0 >= 0.
      IsFull.push_back(V.compare(CmpInst::FCMP_OGE, Alpha) & IsVisible);
    }
    return Alpha;
  };
  Term SourceAlpha = Divide(Source, In.Source, In.IsSourceFull);
  Term DestinationAlpha = Divide(Destination, In.Destination, In.IsDestinationFull);

  BasicBlock *Start = Builder.getCurrentBlock(), *Join = Builder.createBasicBlock();
  Builder.pushInsertBeforeBlock(Join);
  SwitchInst *Switch = Builder.createSwitch(Equation, Join, NumEquations);
  PHINode *Both[3]; // where both colours cover the pixel
  for (unsigned C = 0; C < 3; ++C) {
    Both[C] = PHINode::Create(Builder.mFloat32Ty, NumEquations, "", Join);
    // The value for the way from the switch straight to Join, when Equation matches no case: the
    // source's own colour.
    Both[C]->addIncoming(In.Source[C], Start);
  }
  for (unsigned I = 0; I < NumEquations; ++I) {
    // Only declared equations get a block: a mask of 5 yields cases 0 and 2.
    if (!(Equations >> I & 1))
      continue;
    BasicBlock *Case = Builder.createBasicBlock();
    Switch->addCase(ConstantInt::get(Builder.mInt32Ty, I), Case);
    Builder.setInsertBlock(Case);
    Colour Blended = blend(In, I);
    // The phis name Case as the predecessor, so the code from blend must end in the block where it
    // began.
    for (unsigned C = 0; C < 3; ++C)
      Both[C]->addIncoming(Blended[C], Case);
    Builder.createBranch(Join);
  }
  Builder.popInsertBeforeBlock();

  Builder.setInsertBlock(Join);
  Term Uncovered = 1 - SourceAlpha;
  LLVMOperand Result;
  for (unsigned I = 0; I < 3; ++I) {
    // The weights are the shares of the pixel: SourceAlpha * (1 - DestinationAlpha) for the source
    // alone, the product of the alphas for both, and the rest of DestinationAlpha for the pixel
    // alone. The result is thus multiplied by its alpha again. With alphas of 0.5 and 1, it is
    // half the blended colour and half the old one.
    Term Over = In.Source[I] * (1 - DestinationAlpha) + Term(Builder, Both[I]) * DestinationAlpha;
    Term Under = Uncovered * In.Destination[I] * DestinationAlpha;
    Result.set(I, SourceAlpha * Over + Under);
  }
  Result.set(3, SourceAlpha + DestinationAlpha * Uncovered);
  return Builder.createOperand(Result, 0);
}

// Inserts the blending ahead of Before, which moves to Tail with all that follows it. Output is
// changed in memory, so Tail needs no phi for the colour, whether or not it was blended.
void generateAdvancedBlend(CodeGenHelper &Builder, Value *Output, const AdvancedBlendInfo &Info,
                           Instruction *Before) {
  BasicBlock *Resumed = Builder.getCurrentBlock(), *Head = Before->getParent();
  BasicBlock *Tail = Head->splitBasicBlock(Before);
  // The split left a plain branch to Tail; a conditional one takes its place below.
  Head->getTerminator()->eraseFromParent();
  Builder.pushInsertBeforeBlock(Tail);

  Builder.setInsertBlock(Head);
  // The highest set bit is the equation's number, so a mask of 8 means equation 3. An empty mask
  // gives -1.
  Term Equation(Builder,
                Builder.getOperandValue(generateFindLsbMsb(Builder, Info.mEquationMask, EOpFindMSB))
                    .mValues[0]);
  BasicBlock *Check = Builder.createBasicBlock(), *Blend = Builder.createBasicBlock();
  // This test needs a branch of its own: shifting by -1 in the next block would have no defined
  // result.
  Builder.createCondBranchFromCurrent(Check, Tail, Equation.compare(CmpInst::ICMP_NE, -1));
  Builder.setInsertBlock(Check);
  // Bits from 15 up are cut off, since blend has no formula for them.
  Term Allowed = (Equation.number(1) << Equation) &
                 (Info.mEquations & maskTrailingOnes<uint32_t>(NumEquations));
  Builder.createCondBranchFromCurrent(Blend, Tail, Allowed.compare(CmpInst::ICMP_NE, 0));

  Builder.setInsertBlock(Blend);
  Operand *Colour = Builder.createOperand(LLVMOperand::atAddress(Output), 0);
  SampleOperands Sample{Info.mDestination,
                        getIntegerFragCoord(Builder, Info.mFragCoord, nullptr, true),
                        Info.mSampleID};
  Sample.Flags = TextureForm::SampleIndex;
  Sample.KeepLayer = Builder.getCompileData().DisableArrayRounding;
  // Emitted in Blend, so the pixel is fetched only when an equation applies.
  Operand *Pixel = generateTextureSample(Builder, Sample);
  generateAssignment(Builder, Colour,
                     generateBlendEquation(Builder, Colour, Pixel, Equation, Info.mEquations));
  // By now the current block is the Join of generateBlendEquation and no longer Blend.
  Builder.createBranch(Tail);
  Builder.popInsertBeforeBlock();
  // If the builder stood in Head, the end of that block is now the end of Tail, and later code
  // belongs there.
  Builder.setInsertBlock(Resumed == Head ? Tail : Resumed);
}

} // namespace zcc
