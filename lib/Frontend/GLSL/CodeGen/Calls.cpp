//===- Calls.cpp - Lists of operands: statements, calls, built-ins --------===//

#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Textures.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/Builder/VertexEmission.h"
#include "Frontend/GLSL/Builtins/BuiltinFunctions.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"

using namespace llvm;

namespace zcc {

Operand *Codegen::visitAggregate(AggregateNode *Node, bool DirectOutput) {
  Operator Op = Node->getOp();
  switch (Op) {
  case EOpSequence:
    visitSequence(Node);
    return nullptr;
  case EOpFunction:
    visitFunctionDefinition(Node);
    return nullptr;
  case EOpParameters:
    visitParameters(Node);
    return nullptr;
  case EOpFunctionCall:
    return visitFunctionCall(Node);
  case EOpComma: {
    ArrayRef<IntermNode *> Children = Node->getSequence();
    for (IntermNode *Child : Children.drop_back())
      traverseNode(Child);
    TypedNode *Last = Children.back()->getAsTyped();
    if (Last->getBasicType() == BasicType::Void)
      return traverseNode(Last);
    return copyOutOfBlock(Last, evaluate(Last));
  }
  case EOpConstructStruct:
    return constructStruct(Node);
  case EOpConstructSampler:
    return constructSampler(Node);
  case EOpTexture:
    return visitTextureCall(Node, Node->textureShape, DirectOutput);
  default:
    break;
  }
  if (Op >= EOpConstructMat2x2 && Op <= EOpConstructMat4x4)
    return constructMatrix(Node);
  if (Op >= EOpConstructInt && Op <= EOpConstructUVec4)
    return constructScalarOrVector(Node);
  return visitBuiltInCall(Node);
}

/// Does the built-in function take a variable there, and not its value?
static bool takesVariable(Operator Op, unsigned Argument) {
  const BuiltinOperator Known = getBuiltinOperators().lookup(Op);
  if (Argument - Known.FirstOut < Known.NumOut)
    return true;
  return !Argument && ((Op >= EOpAtomicAdd && Op <= EOpAtomicCompSwap) ||
                       Op == EOpInterpolateAtSample || Op == EOpInterpolateAtOffset);
}

SmallVector<Operand *, 8> Codegen::evaluateAll(AggregateNode *Node) {
  const auto &Children = Node->getSequence();
  size_t LastEffect = Children.size();
  while (LastEffect && !Children[--LastEffect]->sideEffect)
    ;
  SmallVector<Operand *, 8> Operands;
  for (size_t I = 0; I != Children.size(); ++I) {
    Operands.push_back(evaluate(Children[I]));
    if (I < LastEffect && !takesVariable(Node->getOp(), I))
      Operands.back() = readNow(Children[I]->getAsTyped(), Operands.back());
    // The elements of an array are copied as they lie.
    if (Node->isArray())
      Operands.back() = copyOutOfBlock(Children[I]->getAsTyped(), Operands.back());
  }
  return Operands;
}

Operand *Codegen::visitBuiltInCall(AggregateNode *Node) {
  Operator Op = Node->getOp();
  if (Op == EOpArrayLength)
    return visitArrayLength(Node);
  if (Op >= EOpSubpassLoadAt && Op <= EOpSubpassLoadSampleAt)
    return visitSubpassLoad(Node, Op != EOpSubpassLoadSample, Op != EOpSubpassLoadAt);
  if (Op == EOpCalcBlockInfo)
    Builder.mShaderFlags |= ShaderFlag::UsesBlockInfo;

  SmallVector<Operand *, 8> O = evaluateAll(Node);
  bool Is16Bit = getTypeFlags(Node->getType()) & TypeFlag::Bits16;
  switch (Op) {
  case EOpMul:
    return generateMatrixCompMult(Builder, O[0], O[1]);
  case EOpVectorEqual:
  case EOpVectorNotEqual:
  case EOpLessThan:
  case EOpGreaterThan:
  case EOpLessThanEqual:
  case EOpGreaterThanEqual:
    return generateVectorCompare(Builder, O[0], O[1], Op, Op != EOpVectorNotEqual);
  case EOpAtan:
    return generateAtan(Builder, O[0], O[1]);
  case EOpPow:
    return generatePow(Builder, O[0], O[1]);
  case EOpMod:
    return generateFloatMod(Builder, O[0], O[1], /*Truncate=*/false);
  case EOpModf: { // its variable may be a column whose components lie apart
    const GlslType &Type = Node->getSequence()[1]->getAsTyped()->getType();
    Operand *Whole =
        makeVariable(Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type)), Type);
    Operand *Fraction = generateModf(Builder, O[0], Whole, ~0u);
    assign(O[1], Whole);
    return Fraction;
  }
  case EOpMin:
  case EOpMax: {
    auto IsNarrow = [&](Operand *A, Operand *B) {
      return A->is16Bit() && !B->is16Bit() && B->has(OperandFlag::AdaptableWidth) &&
             keepsValue(Builder.getOperandValue(B));
    };
    for (auto [A, B] : {std::pair(0, 1), std::pair(1, 0)})
      if (IsNarrow(O[A], O[B]))
        O[B] = convertOperandWidth(Builder, O[B], E_WIDTH_HALF);
    return generateTwoOpndIntrinsic(Builder, O[0], O[1], Op);
  }
  case EOpClamp:
    return generateClamp(Builder, O[0], O[1], O[2], false, O[0]->isUint(), O[0]->isInt());
  case EOpMix:
  case EOpMixSelect:
    return generateMix(Builder, O[0], O[1], O[2], Op);
  case EOpStep:
    return generateStep(Builder, O[0], O[1]);
  case EOpSmoothStep:
    return generateSmoothstep(Builder, O[0], O[1], O[2]);
  case EOpFrexp:
    return generateFrexp(Builder, O[0], O[1], ~0u);
  case EOpLdexp:
    return generateLdexp(Builder, O[0], O[1]);
  case EOpFma:
    return generateFma(Builder, O[0], O[1], O[2]);
  case EOpBitfieldInsert:
    return generateBitfieldInsert(Builder, O[0], O[1], O[2], O[3]);
  case EOpBitfieldExtract:
    return generateBitfieldExtract(Builder, O[0], O[1], O[2], /*IsUnsigned=*/false);
  case EOpUaddCarry:
  case EOpUsubBorrow:
    return generateAddCarrySubBorrow(Builder, O[0], O[1], O[2], Op, ~0u, 1);
  case EOpUmulExtended:
  case EOpImulExtended:
    // The product has 64 bits, however precise the factors are.
    for (unsigned I : {0, 1})
      if (O[I]->is16Bit())
        O[I] = convertOperandWidth(Builder, O[I], E_WIDTH_SINGLE);
    generateMulExtended(Builder, O[0], O[1], O[2], O[3], Op, ~0u);
    return nullptr;
  case EOpDistance:
  case EOpDot:
    return generateGeometricFunction(Builder, O[0], O[1], Op);
  case EOpCross:
    return generateCross(Builder, O[0], O[1]);
  case EOpFaceForward:
    return generateFaceForward(Builder, O[0], O[1], O[2]);
  case EOpReflect:
    return generateReflect(Builder, O[0], O[1],
                           generateGeometricFunction(Builder, O[0], O[1], EOpDot));
  case EOpRefract:
    return generateRefract(Builder, O[0], O[1], O[2]);
  case EOpOuterProduct:
    return generateOuterProduct(Builder, O[0], O[1]);
  case EOpInterpolateAtSample:
  case EOpInterpolateAtOffset:
    return generateInterpolateAtSampleOffset(Builder, O[0], O[1], Op);
  case EOpImageLoadBuffer:
  case EOpImageLoad2D:
  case EOpImageLoad2DArray:
  case EOpImageLoad3D:
  case EOpImageLoadCube:
  case EOpImageLoadCubeArray:
    return generateImageLoadStore(Builder, {Op, O[0], O[1], nullptr, nullptr, Is16Bit});
  case EOpImageStoreBuffer:
  case EOpImageStore2D:
  case EOpImageStore2DArray:
  case EOpImageStore3D:
  case EOpImageStoreCube:
  case EOpImageStoreCubeArray:
    generateImageLoadStore(Builder, {Op, O[0], O[1], nullptr, O[2]});
    return nullptr;
  case EOpImageAtomicAdd:
  case EOpImageAtomicMin:
  case EOpImageAtomicMax:
  case EOpImageAtomicAnd:
  case EOpImageAtomicOr:
  case EOpImageAtomicXor:
  case EOpImageAtomicExchange:
  case EOpImageAtomicCompSwap: {
    // A sample index stands behind the coordinate, the compared value in front of the data.
    Operand *Data = O.pop_back_val();
    Operand *Compare = Op == EOpImageAtomicCompSwap ? O.pop_back_val() : nullptr;
    return generateImageAtomic(Builder, O[0], O[1], O.size() > 2 ? O[2] : nullptr,
                               {Op, Data, Compare});
  }
  case EOpAtomicAdd:
  case EOpAtomicMin:
  case EOpAtomicMax:
  case EOpAtomicAnd:
  case EOpAtomicOr:
  case EOpAtomicXor:
  case EOpAtomicExchange:
  case EOpAtomicCompSwap: {
    const AtomicOperation Operation{Op, O.back(), Op == EOpAtomicCompSwap ? O[1] : nullptr};
    bool IsShared = O[0]->getSymbol() && O[0]->getSymbol()->category == zgpu::LGT_SHARED;
    return IsShared ? generateAtomicRMW(Builder, O[0], Operation)
                    : generateBufferAtomic(Builder, O[0], Operation);
  }
  case EOpBlockMatchSAD:
  case EOpBlockMatchSSD:
  case EOpMacroSAD:
  case EOpMacroSSD:
  case EOpPack4SAD:
  case EOpPack4SSD:
    return generateImageProcessing(Builder, {O[0], O[1], O[2], O[3], O.size() > 4 ? O[4] : nullptr},
                                   Op, Is16Bit);
  case EOpCalcBlockInfo:
    return generateCalculateBlockInfo(Builder, O[0], O[1]);
  case EOpYuvToRgb:
  case EOpRgbToYuv:
    return generateYuvRgbConversion(Builder, O[0], O[1], Op);
  case EOpEmitVertex:
    generateEmitVertex(Builder, 0);
    return nullptr;
  case EOpEndPrimitive:
    generateEndPrimitive(Builder, 0);
    return nullptr;
  case EOpMemoryBarrier:
  case EOpMemoryBarrierAtomicCounter:
  case EOpMemoryBarrierBuffer:
  case EOpMemoryBarrierImage:
  case EOpMemoryBarrierShared:
  case EOpGroupMemoryBarrier:
  case EOpBarrier:
    generateBarrier(Builder, Op);
    return nullptr;
  case EOpIntMod:
    return generateBinaryOperator(Builder, O[0], O[1], Op, true, false, true);
  default:
    assert(false && "operator not handled yet");
  }
  return nullptr;
}

/// The length of the array that ends a storage block. Only the driver knows it.
Operand *Codegen::visitArrayLength(AggregateNode *Node) {
  TypedNode *Array = Node->getSequence().front()->getAsTyped();
  const GlslType *Block = nullptr;
  uint32_t Member = 0;
  if (BinaryNode *Selection = Array->getAsBinaryNode()) {
    Block = &Selection->getLeft()->getType();
    Member = Selection->getRight()->getAsConstantUnion()->getCells()->asUInt();
  } else if (Array->getType().blockSymbol) {
    Block = &Array->getType().blockSymbol->type;
    Member = Array->getType().blockMemberIndex;
  }
  assert(Block && "baseType is invalid.");
  Operand *Address = evaluate(Array);
  return generateRuntimeArrayLength(Builder, Address,
                                    getArrayStrideForGlslType(Builder, Array->getType()),
                                    getStructMemberOffset(Builder, *Block, Member));
}

} // namespace zcc
