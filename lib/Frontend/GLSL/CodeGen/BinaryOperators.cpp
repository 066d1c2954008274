//===- BinaryOperators.cpp - Operators of two operands, and assignments ---===//

#include "Foundation/Chips.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/BlockLayout.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Frontend/GLSL/Semantics/TextureShape.h"
#include "Optimizer/Support/MediumNumbers.h"
#include "Request/CompileData.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// `a / sqrt(b)` and `a / length(b)` are products with what the GPU computes at once.
static Operator replaceDivision(BinaryNode *Node) {
  UnaryNode *Divisor = Node->getOp() == EOpDiv ? Node->getRight()->getAsUnaryNode() : nullptr;
  if (!Divisor || (Divisor->getOp() != EOpLength && Divisor->getOp() != EOpSqrt))
    return Node->getOp();
  if (Divisor->getOp() == EOpLength)
    Divisor->isReciprocal = true;
  else
    Divisor->setOperator(EOpInverseSqrt);
  Node->setOperator(EOpMul);
  return EOpMul;
}

/// texture(s, p) of a two-dimensional texture. Functions take external ones as such.
static bool isPlainTexel(AggregateNode *Call) {
  if (!Call || Call->getOp() != EOpTexture || Call->textureShape != TextureShape::Plain)
    return false;
  const unsigned Sampler = Call->getSequence().front()->getAsTyped()->getBasicType();
  return toStringRef(GlslType(Sampler, EvqIn).mangledForm()) == "s21";
}

/// A colour output that takes a texel as it is: the GPU can fetch it before the shader starts.
static bool isDirectTexel(const BinaryNode *Node, const ParseContext &Context) {
  AggregateNode *Call = Node->getRight()->getAsAggregate();
  unsigned Qualifier = Node->getLeft()->getQualifier();
  return isPlainTexel(Call) && Node->getOp() == EOpAssign && Node->getLeft()->getAsSymbolNode() &&
         Context.options.enableColorSpaceConversion && Context.options.enableInitialTexture &&
         !Context.fragmentLayout.outputsReferencedTwice &&
         (Qualifier == EvqFragColor || Qualifier == EvqFragOut ||
          Qualifier == EvqSecondaryFragColor) &&
         getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_COLOR_SPACE_CONVERSION);
}

/// A texel, some of its components, or a sum of texels.
static bool isColour(TypedNode *Node, unsigned Depth = 0) {
  constexpr unsigned MostTexels = 8;
  if (AggregateNode *Call = Node->getAsAggregate())
    return Call->getOp() == EOpTexture && !(Call->textureShape & TextureShape::Size);
  BinaryNode *Binary = Node->getAsBinaryNode();
  if (!Binary || Depth == MostTexels)
    return false;
  const bool IsSum = Binary->getOp() == EOpAdd;
  return (IsSum || Binary->getOp() == EOpVectorSwizzle) && isColour(Binary->getLeft(), Depth + 1) &&
         (!IsSum || isColour(Binary->getRight(), Depth + 1));
}

/// The driver has floats of full width for all uniforms, and the GPU can convert them as it reads
/// them. The weight of a colour takes its width, so that blurs stay in halves. Others keep theirs:
/// many shaders give medium precision to everything, also to a time that runs for hours.
static Operand *adaptWeight(CodeGenHelper &Builder, TypedNode *Node, Operand *Weight,
                            TypedNode *Other, const Operand *Colour) {
  const unsigned Precision = Node->getNodePrecision();
  return Weight->has(OperandFlag::Constant) && Node->getBasicType() == BasicType::Float &&
                 !Node->isMatrix() && !Weight->is16Bit() && Colour->is16Bit() &&
                 (Precision == EvpqMedium || Precision == EvpqLow) && isColour(Other)
             ? convertOperandWidth(Builder, Weight, E_WIDTH_HALF)
             : Weight;
}

Operand *Codegen::visitBinary(BinaryNode *Node) {
  switch (Node->getOp()) {
  case EOpIndexDirect:
  case EOpIndexIndirect:
  case EOpIndexDirectStruct:
  case EOpIndexUniformBuffer:
  case EOpIndexStorageBuffer:
    return visitIndexing(Node);
  case EOpVectorSwizzle:
    return visitVectorSwizzle(Node);
  case EOpAssign:
    return visitAssignment(Node);
  default:
    break;
  }

  const SmallVector<BinaryNode *, 8> Row = getRow(Node);
  TypedNode *Whole = Row.back()->getLeft(); // what Result is the value of
  Operand *Result = evaluate(Whole);
  SmallVector<Operand *, 4> Matrices; // that a vector is still to go through
  for (size_t I = Row.size(); I--;) {
    Builder.pushDebugLineInfo(Row[I]->getLineNumber());
    TypedNode *Left = std::exchange(Whole, Row[I]);
    if (isForVector(ArrayRef<BinaryNode *>(Row).take_front(I + 1))) {
      Matrices.push_back(Result);
      Whole = Row[I]->getRight();
      Result = evaluate(Whole);
    } else if (Row[I]->getOp() == EOpMatrixTimesVector && hasFactorsForVector(*Left)) {
      for (TypedNode *Factor : *Left->getAsSymbolNode()->factors)
        Matrices.push_back(evaluate(Factor));
      Result = evaluate(Row[I]->getRight());
      while (!Matrices.empty())
        Result = generateMatrixTimesVector(Builder, Matrices.pop_back_val(), Result);
    } else {
      Result = visitOperator(Row[I], Result);
      while (!Matrices.empty())
        Result = generateMatrixTimesVector(Builder, Matrices.pop_back_val(), Result);
    }
    Builder.popDebugLineInfo();
  }
  return Result;
}

/// `projection * view * model * position` multiplies whole matrices for one vector. That takes
/// three times as much as to multiply the vector by each. It is decided by the text alone: shaders
/// with the same text for their position must give the same bits. A loop finds the product ready,
/// and so do all vertices when there is a preamble.
bool Codegen::isForVector(ArrayRef<BinaryNode *> Row) const {
  if (!mayMultiplyApart())
    return false;
  const auto Next = find_if(reverse(Row), [](const BinaryNode *Part) {
    return Part->getOp() != EOpMatrixTimesMatrix || Part->getRight()->sideEffect;
  });
  return Next != Row.rend() && Next != Row.rbegin() && (*Next)->getOp() == EOpMatrixTimesVector &&
         !(*Next)->getRight()->sideEffect;
}

bool Codegen::mayMultiplyApart() const {
  return !LoopDepth && !Context.preciseSeen && !Builder.getStageOptions().EnablePreamble;
}

/// The same for `mvp * position`, when the variable holds such a product. It may have other readers
/// that need it whole; a vertex has few, other stages many.
bool Codegen::hasFactorsForVector(TypedNode &Matrix) const {
  SymbolNode *Variable = Matrix.getAsSymbolNode();
  return mayMultiplyApart() && Variable && Variable->factors &&
         (Context.stage == GlslVertex || Context.stage == GlslTessEvaluation) &&
         all_of(*Variable->factors, [&](TypedNode *Factor) {
           return Factor->getNodePrecision() == Variable->getNodePrecision();
         });
}

Operand *Codegen::visitOperator(BinaryNode *Node, Operand *Left) {
  Operator Op = replaceDivision(Node);
  bool IsInteger =
      Node->getBasicType() == BasicType::Int || Node->getBasicType() == BasicType::UInt;
  Operand *Target = Left, *Result;
  if (Node->getRight()->sideEffect)
    Left = readNow(Node->getLeft(), Left);
  switch (Op) {
  case EOpLogicalAnd:
  case EOpLogicalOr:
  case EOpLogicalXor:
    return visitLogicalOp(Node, Left);
  case EOpEqual:
  case EOpNotEqual:
  case EOpLessThan:
  case EOpGreaterThan:
  case EOpLessThanEqual:
  case EOpGreaterThanEqual:
    Left = copyOutOfBlock(Node->getLeft(), Left);
    return generateCompare(Builder, Op, Left, &Node->getLeft()->getType(),
                           copyOutOfBlock(Node->getRight(), evaluate(Node->getRight())),
                           &Node->getRight()->getType());
  case EOpVectorTimesMatrix:
    return generateVectorTimesMatrix(Builder, Left, evaluate(Node->getRight()));
  case EOpMatrixTimesVector:
    return generateMatrixTimesVector(Builder, Left, evaluate(Node->getRight()));
  case EOpMatrixTimesScalar:
    return generateMatrixTimesScalar(Builder, Left, evaluate(Node->getRight()));
  case EOpMatrixTimesMatrix:
    return generateMatrixTimesMatrix(Builder, Left, evaluate(Node->getRight()));
  case EOpVectorTimesMatrixAssign:
    Result = generateVectorTimesMatrix(Builder, Left, evaluate(Node->getRight()));
    break;
  case EOpMatrixTimesScalarAssign:
    Result = generateMatrixTimesScalar(Builder, Left, evaluate(Node->getRight()));
    break;
  case EOpMatrixTimesMatrixAssign:
    Result = generateMatrixTimesMatrix(Builder, Left, evaluate(Node->getRight()));
    break;
  case EOpAddAssign:
  case EOpSubAssign:
  case EOpMulAssign:
  case EOpVectorTimesScalarAssign:
  case EOpDivAssign:
  case EOpModAssign:
  case EOpAndAssign:
  case EOpInclusiveOrAssign:
  case EOpExclusiveOrAssign:
  case EOpLeftShiftAssign:
  case EOpRightShiftAssign:
    Result = generateBinaryOperator(Builder, Left, evaluate(Node->getRight()), Op);
    break;
  case EOpMul:
  case EOpVectorTimesScalar: {
    Operand *Right = evaluate(Node->getRight());
    return generateBinaryOperator(
        Builder, adaptWeight(Builder, Node->getLeft(), Left, Node->getRight(), Right),
        adaptWeight(Builder, Node->getRight(), Right, Node->getLeft(), Left), Op, IsInteger);
  }
  default:
    return generateBinaryOperator(Builder, Left, evaluate(Node->getRight()), Op, IsInteger);
  }
  assign(Target, Result);
  return Result;
}

//===----------------------------------------------------------------------===//
// Assignments
//===----------------------------------------------------------------------===//

static bool isPart(const BinaryNode &Node) {
  Operator Op = Node.getOp();
  return Op == EOpIndexDirect || Op == EOpIndexIndirect || Op == EOpIndexDirectStruct ||
         Op == EOpIndexUniformBuffer || Op == EOpIndexStorageBuffer;
}

static bool isInterfaceVariable(TypedNode *Node) {
  if (BinaryNode *Part = Node->getAsBinaryNode())
    return isPart(*Part) && isInterfaceVariable(Part->getLeft());
  unsigned Q = Node->getQualifier();
  return Q == EvqVaryingIn || Q == EvqVaryingOut || Q == EvqInput || Q == EvqOutput;
}

bool Codegen::isSplitAssignment(BinaryNode *Node) {
  TypedNode *Target = Node->getLeft(), *Source = Node->getRight();
  return Node->getOp() == EOpAssign && Target->isStruct() &&
         (isInterfaceVariable(Target) || isInterfaceVariable(Source));
}

Operand *Codegen::visitAssignment(BinaryNode *Node) {
  TypedNode *Target = Node->getLeft(), *Source = Node->getRight();
  if (isSplitAssignment(Node))
    return splitStructAssignment(Node);
  if (Target->isMatrix() && !Target->isArray() && Target->isInSSBO() &&
      Source->getAsConstantUnion()) {
    storeConstantMatrixToSSBO(Node);
    return evaluate(Source);
  }
  if (Target->getType().hasMemoryQualifier(MemoryQualifier::ReadOnly))
    reportError("Writting to a read-only variable");

  Operand *Left = evaluate(Target);
  Operand *Right = isDirectTexel(Node, Context)
                       ? visitAggregate(Source->getAsAggregate(), /*DirectOutput=*/true)
                       : evaluate(Source);
  // `w = v = v.yx` must not read v.yx again.
  if (Source->isVector() && !Source->isArray())
    Right = readNow(Source, Right);
  bool IsAggregate = Target->isStruct() || Target->isArray() || Target->isMatrix();
  if (IsAggregate && (Target->isInBlockObject() || Source->isInBlockObject()) &&
      Right->getAddress()) {
    assert(Left->getAddress() && "left value must have an address pointer");
    copyBetweenLayouts({Left->getAddress(), Target->getType(), Target->isInBlockObject()},
                       {Right->getAddress(), Source->getType(), Source->isInBlockObject()});
    return Target->isInBlockObject() ? Right : Left;
  }

  Symbol *LeftSymbol = Left->getSymbol();
  if (LeftSymbol && LeftSymbol->has(SymbolFlag::isSpecConstant)) {
    // The driver may give it another value than its declaration.
    Value *Given = Builder.getOperandValue(Right).mValues[0];
    Constant *Medium = getMediumNumber(Given);
    Constant *Default = Medium ? Medium : dyn_cast<Constant>(Given);
    assert(Default && "a specialization constant needs a constant value");
    Builder.mSpecConstDefaults[{LeftSymbol->type.specConstantId, LeftSymbol}] = Default;
    return Right;
  }
  assignAs(Left, Target->getType(), Right, Source->getType());
  return Right;
}

/// A node that can be named again and again without doing anything twice. What comes next may
/// change the variables in its indices when KeepsIndices is set.
TypedNode *Codegen::settleValue(TypedNode *Node, bool KeepsIndices) {
  if (Node->getAsSymbolNode() || Node->getAsConstantUnion())
    return Node;
  if (BinaryNode *Part = Node->getAsBinaryNode(); Part && isPart(*Part)) {
    TypedNode *Base = settleValue(Part->getLeft(), KeepsIndices), *Index = Part->getRight();
    if (Index->sideEffect || (KeepsIndices && !Index->getAsConstantUnion()))
      Index = copyToVariable(Index);
    BinaryNode *Copy = makeBinary(Part->getOp(), Base, Index, Part->getType());
    Copy->storageKind = Part->storageKind;
    return Copy;
  }
  return copyToVariable(Node);
}

SymbolNode *Codegen::copyToVariable(TypedNode *Node) {
  VariableSymbol Temporary("$value", Node->getType());
  Temporary.type.qualifier = EvqTemporary;
  Temporary.uniqueId = ++Context.symbolTable.idCounter;
  SymbolNode *Variable = makeSymbolNode(Temporary);
  traverseNode(makeBinary(EOpAssign, Variable, Node, Temporary.type));
  return Variable;
}

/// Inputs and outputs have no memory as a whole: each member is a variable of its own, also those
/// of arrays. Returns the other side, if that is a variable with some.
Operand *Codegen::splitStructAssignment(BinaryNode *Node) {
  TypedNode *Left = settleValue(Node->getLeft(), Node->getRight()->sideEffect);
  TypedNode *Right = settleValue(Node->getRight());
  assert(Left->isStruct() && Right->isStruct() && "leftNode->isStruct() && rightNode->isStruct()");
  bool IsArray = Left->isArray();
  unsigned Count = IsArray ? getDimensions(Left->getType())[0] : Left->getType().structure->size();
  for (unsigned I = 0; I != Count; ++I) {
    auto Select = [&](TypedNode *Base) {
      const GlslType &Type = Base->getType();
      return makeBinary(IsArray ? EOpIndexDirect : EOpIndexDirectStruct, Base, makeIndexConstant(I),
                        IsArray ? Type.getArrayElementType() : *(*Type.structure)[I].type);
    };
    TypedNode *Target = Select(Left);
    traverseNode(makeBinary(EOpAssign, Target, Select(Right), Target->getType()));
  }
  TypedNode *Other = isInterfaceVariable(Right) ? Left : Right;
  return isInterfaceVariable(Other) || Other->isInBlockObject() ? nullptr : evaluate(Other);
}

void Codegen::storeConstantMatrixToSSBO(BinaryNode *Node) {
  const GlslType &Type = Node->getLeft()->getType();
  const ConstantUnion *Cells = Node->getRight()->getAsConstantUnion()->getCells();
  Value *Address = evaluate(Node->getLeft())->getAddress();
  assert(Address && "dstAddr != NULL");

  bool ByRows = Type.isRowMajor();
  unsigned Columns = Type.nominalSize, Rows = Type.matrixRows;
  unsigned Vectors = ByRows ? Rows : Columns, Length = ByRows ? Columns : Rows;
  uint32_t Stride = getMatrixStrideForGlslType(Builder, Type);
  for (unsigned V = 0; V != Vectors; ++V) {
    SmallVector<Constant *, 4> Elements;
    for (unsigned E = 0; E != Length; ++E)
      Elements.push_back(ConstantFP::get(Builder.mFloat32Ty,
                                         Cells[ByRows ? V + E * Rows : V * Rows + E].asFloat()));
    Value *Place = createStridedElementAddress(Builder, Address, ByRows, V * Stride, nullptr,
                                               Type.precise, Type.invariant);
    Builder.createStore(ConstantVector::get(Elements), Place);
  }
}

//===----------------------------------------------------------------------===//
// Logic
//===----------------------------------------------------------------------===//

/// The right side is evaluated only when it decides, unless nobody sees a difference and it is
/// cheap.
Operand *Codegen::visitLogicalOp(BinaryNode *Node, Operand *LeftOperand) {
  Operator Op = Node->getOp();
  Value *Left = getCondition(LeftOperand);
  Value *Result;
  if (Op == EOpLogicalXor) {
    Result = Builder.createBinaryOp(Instruction::Xor, Left, evaluateCondition(Node->getRight()));
  } else if (!Node->getRight()->sideEffect && !Node->getRight()->isDear) {
    // A select hides what an `and` would show: a right side that has no value when the left one
    // decides.
    Value *Right = evaluateCondition(Node->getRight());
    Result = Op == EOpLogicalAnd
                 ? Builder.createSelect(Left, Right, ConstantInt::getFalse(Builder.getContext()))
                 : Builder.createSelect(Left, ConstantInt::getTrue(Builder.getContext()), Right);
  } else {
    const bool IsAnd = Op == EOpLogicalAnd;
    Constant *const Decided = ConstantInt::getBool(Builder.getContext(), !IsAnd);
    BasicBlock *From = Builder.ensureOpenBlock(), *Join = From;
    // In `a && b && c`, what decides goes straight to the end of the row.
    BinaryNode *Row = Node->getLeft()->getAsBinaryNode();
    auto *Phi = dyn_cast<PHINode>(Left);
    if (Row && Row->getOp() == Op && Phi && Phi->getParent() == From && From->size() == 1) {
      const unsigned Last = Phi->getNumIncomingValues() - 1;
      From = Phi->getIncomingBlock(Last);
      Left = Phi->getIncomingValue(Last);
      Phi->setIncomingValue(Last, Decided);
      From->getTerminator()->eraseFromParent();
    } else {
      Join = Builder.createBasicBlock();
      Phi = PHINode::Create(Builder.mInt1Ty, 2, "", Join);
      Phi->addIncoming(Decided, From);
    }
    Builder.pushInsertBeforeBlock(Join);
    BasicBlock *Then = Builder.createBasicBlock();
    Builder.createCondBranch(From, IsAnd ? Then : Join, IsAnd ? Join : Then, Left);
    Builder.setInsertBlock(Then);
    Value *Right = evaluateCondition(Node->getRight());
    Phi->addIncoming(Right, Builder.getCurrentBlock());
    Builder.createBranch(Join);
    Builder.popInsertBeforeBlock();
    Builder.setInsertBlock(Join);
    Result = Phi;
  }
  Operand *O = Builder.createOperand(LLVMOperand(Result), TypeFlag::Integer);
  O->set(OperandFlag::Bool);
  return O;
}

} // namespace zcc
