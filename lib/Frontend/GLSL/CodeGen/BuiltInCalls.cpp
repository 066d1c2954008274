//===- BuiltInCalls.cpp - Calls of the language's own functions -----------===//
//
// A row of FunctionMeanings.def says what each becomes. Here are those for which the IR
// builder alone isn't enough.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Chips.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/NamedConstants.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/VertexEmission.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Request/CompileData.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;

namespace zcc {

//===----------------------------------------------------------------------===//
// Numbers
//===----------------------------------------------------------------------===//

/// A constant is as narrow as the other operand when that loses nothing.
static Operand *generateMinMax(CodeGenHelper &Builder, Operand *A, Operand *B, Operator Op) {
  // Holds for `max(h, 0.5)` with a half h: 0.5 is exact in 16 bits. 100000.0 is beyond the range
  // of a half and stays wide. The parameters hide the outer A and B, so the question can be asked
  // both ways round.
  auto IsNarrow = [&](Operand *A, Operand *B) {
    return A->is16Bit() && !B->is16Bit() && B->has(OperandFlag::AdaptableWidth) &&
           keepsValue(Builder.getOperandValue(B));
  };
  if (IsNarrow(A, B))
    B = convertOperandWidth(Builder, B, E_WIDTH_HALF);
  // If B has just been narrowed, A has 16 bits already and this doesn't hold. So at most one of
  // the two is converted.
  if (IsNarrow(B, A))
    A = convertOperandWidth(Builder, A, E_WIDTH_HALF);
  return generateTwoOpndIntrinsic(Builder, A, B, Op);
}

/// The product has 64 bits, however precise the factors are.
static Operand *generateWideProduct(CodeGenHelper &Builder, Operand *A, Operand *B, Operand *High,
                                    Operand *Low, Operator Op) {
  // The loop takes the addresses of the parameters, so that a conversion replaces A and B
  // themselves. High and Low take 32 bits each: 70000 * 70000 unsigned is 4900000000, which gives
  // 1 and 605032704.
  for (Operand **Factor : {&A, &B})
    if ((*Factor)->is16Bit())
      *Factor = convertOperandWidth(Builder, *Factor, E_WIDTH_SINGLE);
  generateMulExtended(Builder, A, B, High, Low, Op, ~0u);
  // The results leave through High and Low. The call itself has no value.
  return nullptr;
}

/// Logarithms and roots of a negative number are taken of its absolute value.
Operand *Codegen::guardAgainstNegative(Operand *X) {
  // Without RemoveEdgeCaseCheck, sqrt(-4.0) is computed as sqrt(4.0) and gives 2.0. With it, X
  // goes through unchanged.
  return Builder.getStageOptions().RemoveEdgeCaseCheck
             ? X
             : generateOneOpndIntrinsic(Builder, X, EOpAbs);
}

/// Whole may be a column whose components lie apart.
Operand *Codegen::callModf(AggregateNode *Call, Operand *X, Operand *Whole) {
  const GlslType &Type = Call->getSequence()[1]->getAsTyped()->getType();
  // generateModf gets a plain variable to write to, and assign() then brings the value to Whole,
  // component by component if need be. For -2.5 the fraction is -0.5 and Whole gets -2.0. The
  // variable is allocated in the entry block, so a call in a loop doesn't take new stack each time
  // round.
  Operand *Copy =
      makeVariable(Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type)), Type);
  Operand *Fraction = generateModf(Builder, X, Copy, ~0u);
  assign(Whole, Copy);
  return Fraction;
}

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

static Operand *generateAtomic(CodeGenHelper &Builder, Operand *Place,
                               const AtomicOperation &Operation) {
  const Symbol *Variable = Place->getSymbol();
  // Shared variables of a compute shader go one way. Everything else, also a place without a
  // symbol, is treated as part of a buffer.
  return Variable && Variable->category == zgpu::LGT_SHARED
             ? generateAtomicRMW(Builder, Place, Operation)
             : generateBufferAtomic(Builder, Place, Operation);
}

/// A sample index stands behind the coordinate, the compared value in front of the data.
static Operand *generateImageAtomic(CodeGenHelper &Builder, Operator Op, ArrayRef<Operand *> O) {
  const bool Compares = Op == EOpImageAtomicCompSwap;
  // The operands are image, coordinate, sample if there is one, compared value if there is one,
  // data. Four operands mean a sample for an addition but none for a compare and swap, which needs
  // five for that.
  Operand *Sample = O.size() > 3u + Compares ? O[2] : nullptr;
  return generateImageAtomic(Builder, O[0], O[1], Sample,
                             {Op, O.back(), Compares ? O[O.size() - 2] : nullptr});
}

//===----------------------------------------------------------------------===//
// Fragments
//===----------------------------------------------------------------------===//

/// A surface that is drawn upside down turns vertical derivatives: the driver says so.
Operand *Codegen::getDerivativeFlip() {
  // The GPU only helps if its rotation turns the derivatives as well. With the workaround it
  // leaves them as they are, and the shader has to do it.
  bool TurnedByGpu =
      zgpu::getTargetFeatureFlag(zgpu::ChipFlag::SupportRotationModeInTP) &&
      !zgpu::getTargetFeatures().getWorkarounds().has(zgpu::Workaround::RotationLeavesDerivatives);
  // Null tells the caller that there is nothing to multiply by.
  if (Context.isVulkan() || TurnedByGpu)
    return nullptr;
  // The symbol is created at the first derivative and found again by later ones, so a shader has
  // one such constant at most.
  Symbol *Flip = getOrCreateNamedConstantSymbol(
      Builder, NamedConstant::DSYFlipPatching,
      getSymbolTypeForGlslType(Builder, makeType(BasicType::Float, EvqUniform)));
  return declareFloatConstantOne(Builder, Flip);
}

// A row of FunctionMeanings.def is a single expression, so setting the flag and generating the
// call are joined here.
Operand *Codegen::callBlockInfo(Operand *Coordinate, Operand *Size) {
  Builder.mShaderFlags |= ShaderFlag::UsesBlockInfo;
  return generateCalculateBlockInfo(Builder, Coordinate, Size);
}

//===----------------------------------------------------------------------===//
// The call
//===----------------------------------------------------------------------===//

static constexpr Operator OperatorsWithMeaning[] = {
#define MEANING(Name, ...) Name,
#include "Frontend/GLSL/CodeGen/FunctionMeanings.def"
};

// Runs at compile time only, for the assertions below.
static constexpr bool hasMeaning(Operator Op) {
  for (Operator Known : OperatorsWithMeaning)
    if (Known == Op)
      return true;
  return false;
}
#define OPERATOR(...)
// A function that is added to Operators.def without a row in FunctionMeanings.def stops the build
// here, instead of reaching the end of callFunction. Plain operators need no row, so OPERATOR
// expands to nothing.
#define FUNCTION_OPERATOR(Code, Name, ...)                                                         \
  static_assert(hasMeaning(Name),                                                                  \
                "FunctionMeanings.def doesn't say what a call of " #Name " becomes");
#include "Frontend/Builder/Operators.def"

Operand *Codegen::callFunction(TypedNode *Node, Operator Op, ArrayRef<Operand *> O) {
  // Operands that a call doesn't have are null, so a row can pass on an optional one without
  // asking for the count. Rows for longer lists read O itself.
  auto Get = [&](unsigned I) { return I < O.size() ? O[I] : nullptr; };
  Operand *A = Get(0), *B = Get(1), *C = Get(2), *D = Get(3), *E = Get(4);
  // This is the precision of the result. The operands may have another.
  const bool Is16Bit = getTypeFlags(Node->getType()) & TypeFlag::Bits16;
  switch (Op) {
// Each row becomes a case that returns its expression, in which A to E, O, Op, Node and Is16Bit
// can be used. The variadic parameter lets the expression contain commas.
#define MEANING(Name, ...)                                                                         \
  case Name:                                                                                       \
    return __VA_ARGS__;
#include "Frontend/GLSL/CodeGen/FunctionMeanings.def"

// No call becomes one of the others.
#define OPERATOR(Code, Name, ...) case Name:
// Functions have their case from the rows above, and a second label of the same value wouldn't
// compile.
#define FUNCTION_OPERATOR(...)
#include "Frontend/Builder/Operators.def"
    // There is no default label, so a compiler can warn about an operator that neither list names.
    break;
  }
  // Reached only by an operator that is no function. Without assertions the caller gets null.
  assert(false && "operator not handled yet");
  return nullptr;
}

} // namespace zcc
