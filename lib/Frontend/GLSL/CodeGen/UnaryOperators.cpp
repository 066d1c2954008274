//===- UnaryOperators.cpp - Operators and functions of one operand --------===//

#include "Foundation/Chips.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Request/CompileData.h"
#include "Symbols/NamedConstants.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

// Texture lookups and subpass loads leave first because they evaluate their operand themselves.
// Below this point it has been evaluated once, and doing so again would repeat its code and
// effects.
Operand *Codegen::visitUnary(UnaryNode *Node) {
  Operator Op = Node->getOp();
  if (Op == EOpTexture)
    return visitTextureCall(Node, Node->textureShape, false);
  if (Op == EOpSubpassLoad)
    return visitSubpassLoad(Node, false, false);

  Operand *X = evaluate(Node->getOperand());
  switch (Op) {
  case EOpNegative:
    return generateNegate(Builder, X);
  case EOpLogicalNot:
    return generateLogicalNot(Builder, X);
  case EOpBitwiseNot:
    return generateBitwiseNot(Builder, X);
  case EOpPostIncrement:
  case EOpPostDecrement:
  case EOpPreIncrement:
  case EOpPreDecrement: {
    if (!ColumnAddresses.count(X))
      return generateIncDec(Builder, X, Op);
    // A column whose components lie apart is counted in a copy.
    const GlslType &Type = Node->getOperand()->getType();
    Operand *Copy =
        makeVariable(Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type)), Type);
    generateAssignment(Builder, Copy, X);
    // The result comes from generateIncDec, so a postfix operator still yields the old value and a
    // prefix one the new. The copy holds the new value in both cases, and assign() spreads it over
    // the separate components.
    Operand *Result = generateIncDec(Builder, Copy, Op);
    assign(X, Copy);
    return Result;
  }
  case EOpConvIntToBool:
  case EOpConvFloatToBool:
    return convertToBoolVector(Builder, X);
  case EOpConvBoolToInt: { // int or uint
    // One operator serves both int and uint, so the kind has to come from the node. Both flags are
    // written, which leaves exactly one of them set whatever the conversion chose.
    Operand *Result = generateConversionWithPrecision(Builder, X, Op, isNarrow(Node->getType()));
    const bool IsUnsigned = Node->getBasicType() == BasicType::UInt;
    Result->set(OperandFlag::Int, !IsUnsigned);
    Result->set(OperandFlag::Uint, IsUnsigned);
    return Result;
  }
  case EOpConvIntToFloat:
  case EOpConvFloatToInt:
  case EOpConvUintToFloat:
  case EOpConvFloatToUint:
  case EOpConvIntToUint:
  case EOpConvUintToInt:
    // The result is as wide as X, and 16 bits have no uint for -1, no int for 40000 and no float
    // for 30001.
    if (!isNarrow(Node->getType()) && X->getWidth() == E_WIDTH_HALF)
      X = convertOperandWidth(Builder, X, E_WIDTH_SINGLE);
    LLVM_FALLTHROUGH;
  // A bool skips the widening above, as 0 and 1 fit into any width.
  case EOpConvBoolToFloat:
    return generateConversionWithPrecision(Builder, X, Op, isNarrow(Node->getType()));
  case EOpConvToHighp:
    return convertOperandWidth(Builder, X, E_WIDTH_SINGLE);
  case EOpConvFromHighp:
    // Where the node itself isn't narrow there is nothing to shorten, and X is passed on
    // unchanged.
    return isNarrow(Node->getType()) ? convertOperandWidth(Builder, X, E_WIDTH_HALF) : X;
  default: // a function
    return callFunction(Node, Op, X);
  }
}

} // namespace zcc
