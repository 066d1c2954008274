//===- Calls.cpp - Lists of operands: statements, calls, built-ins --------===//

#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/Atomics.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Textures.h"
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
  switch (getKind(Op)) {
  case OperatorKind::MatrixConstructor:
    return constructMatrix(Node);
  case OperatorKind::VectorConstructor:
    return constructScalarOrVector(Node);
  default:
    return visitBuiltInCall(Node);
  }
}

/// Does the built-in function take a variable there, and not its value?
static bool takesVariable(Operator Op, unsigned Argument) {
  return getBuiltinOperators().lookup(Op).writes(Argument) ||
         (!Argument &&
          (getKind(Op) == OperatorKind::Atomic || getKind(Op) == OperatorKind::Interpolation));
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
  const Operator Op = Node->getOp();
  if (Op == EOpArrayLength)
    return visitArrayLength(Node);
  if (Op == EOpSubpassLoadAt || Op == EOpSubpassLoadSample || Op == EOpSubpassLoadSampleAt)
    return visitSubpassLoad(Node, Op != EOpSubpassLoadSample, Op != EOpSubpassLoadAt);
  return callFunction(Node, Op, evaluateAll(Node));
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
