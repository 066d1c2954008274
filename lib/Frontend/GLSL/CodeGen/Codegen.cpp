//===- Codegen.cpp - The tree of a GLSL shader to IR ----------------------===//

#include "Frontend/GLSL/CodeGen/Codegen.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/MetaInfo.h"
#include "Frontend/Builder/Types.h"
#include "Frontend/GLSL/CodeGen/ResourceArguments.h"
#include "Request/CompileData.h"
#include "Request/InfoSink.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zcc {

/// Thrown by reportError and caught by compile.
struct ShaderError {};

Codegen::Codegen(ParseContext &Context, CodeGenHelper &Builder)
    : Context(Context), Builder(Builder) {
  Builder.mSymbolManager = &mSymbolManager;
  Builder.mBuiltinDeclMode = Context.options.integerTyping;
  Builder.mHasWideIntegers = !Context.options.fragmentOverride;
}

void Codegen::setFbFetchMask(StringRef Name, uint32_t Mask, uint32_t Count) {
  SmallVector<uint32_t, 8> &Elements = FetchElements[Name];
  Elements.clear();
  uint32_t Next = 0;
  for (uint32_t I = 0; I != Count; ++I)
    Elements.push_back(Mask >> I & 1 ? Next++ : ~0u);
  FetchMasks[Name] = Mask;
}

/// What has to be known before the first instruction.
static void setStageInfo(CodeGenHelper &Builder, const ParseContext &Context) {
  switch (Context.stage) {
  case GlslVertex:
    Builder.mScalePointSize = Context.options.enableScalePointSize;
    break;
  case GlslTessControl:
  case GlslTessEvaluation:
    setTessellationMetaInfo(Builder, Context.tessLayout);
    break;
  case GlslGeometry:
    setGeometryInfo(Builder, Context.geometryLayout);
    break;
  case GlslFragment:
    setFragmentExecutionModes(Builder, Context.fragmentLayout);
    break;
  case GlslCompute: {
    // The link lays out shared variables; nothing else is in their memory.
    ComputeInfo Info = Context.computeLayout;
    Info.sharedMemorySize = 0;
    setComputeShaderInfo(Builder, Info);
    break;
  }
  }
}

/// Others may write to a coherent or volatile buffer while an invocation waits for them. So each
/// read is one, and so is each write.
void Codegen::markVolatileAccesses() {
  if (CoherentSpaces.empty())
    return;
  for (Function &F : *Builder.getModule())
    for (Instruction &I : instructions(F)) {
      const Value *Address = getLoadStorePointerOperand(&I);
      if (!Address || !is_contained(CoherentSpaces, Address->getType()->getPointerAddressSpace()))
        continue;
      if (auto *Load = dyn_cast<LoadInst>(&I)) {
        Load->setVolatile(true);
        Load->setMetadata(LLVMContext::MD_invariant_load, nullptr);
      } else {
        cast<StoreInst>(I).setVolatile(true);
      }
    }
}

bool Codegen::compile(IntermNode *Root) {
  setStageInfo(Builder, Context);
  NextImageTexture = Context.samplerSlotCount;
  try {
    if (!ResourceArguments(Context).run(*Root->getAsAggregate()))
      reportError("Functions get too many different textures, images or counters");
    declareGlobalSymbols(Root);
    traverseNode(Root);
  } catch (ShaderError) {
    return false;
  }
  if (Builder.mMistakeLine)
    return false;
  markVolatileAccesses();
  keepRoundsInside(*Builder.getModule(), Loops);
  emitShaderMetaInfo(Builder, mSymbolManager.mOutputSlotCount, Context.numViews);
  emitLinkErrors(Builder, Context.deferredErrors);
  emitAddressSpaceSets(Builder, AliasSpaces, CoherentSpaces, {});
  emitStageMetaInfo();
  return true;
}

void Codegen::emitStageMetaInfo() {
  switch (Context.stage) {
  case GlslTessControl:
    return emitHSMetaInfo(Builder);
  case GlslTessEvaluation:
    return emitDSMetaInfo(Builder);
  case GlslGeometry:
    return emitGSMetaInfo(Builder);
  case GlslFragment:
    if (Context.fragmentLayout.forceSampleFrequency)
      Builder.getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::ForceFragmentFrequency);
    return emitPSMetaInfo(Builder);
  default:
    return;
  }
}

void Codegen::reportError(const char *Message) {
  Context.infoSink.message(InfoSink::InternalError, Message);
  throw ShaderError();
}

Operand *Codegen::traverseNode(IntermNode *Node) {
  Builder.pushDebugLineInfo(Node->getLineNumber());
  Operand *Result = nullptr;
  switch (Node->getNodeType()) {
  case ENodeLoop:
    visitLoop(Node->getAsLoopNode());
    break;
  case ENodeBranch:
    visitBranch(Node->getAsBranchNode());
    break;
  case ENodeSymbol: {
    SymbolNode *Symbol = Node->getAsSymbolNode();
    unsigned Q = Symbol->getQualifier();
    if (Q == EvqUniformMember || Q == EvqBufferMember) {
      Result = visitBlockMemberSymbol(Symbol);
      break;
    }
    if (Q == EvqLastFragStencil || Q == EvqLastFragDepth) {
      Result = visitLastFragDepthStencil(Symbol);
      break;
    }
    if (isBlendCandidate(Symbol))
      BlendCandidates.push_back(Symbol);
    Result = visitSymbol(Symbol);
    break;
  }
  case ENodeConstantUnion:
    Result = visitConstant(Node->getAsConstantUnion());
    break;
  case ENodeBinary:
    if (isBlendCandidate(Node))
      BlendCandidates.push_back(Node->getAsTyped());
    Result = visitBinary(Node->getAsBinaryNode());
    break;
  case ENodeUnary:
    Result = visitUnary(Node->getAsUnaryNode());
    break;
  case ENodeAggregate:
    Result = visitAggregate(Node->getAsAggregate());
    break;
  case ENodeSelection:
    Result = visitSelection(Node->getAsSelectionNode());
    break;
  }
  Builder.popDebugLineInfo();
  return Result;
}

Operand *Codegen::evaluate(IntermNode *Node) {
  // Whoever wants the whole of a structure whose members are variables gets a copy.
  if (TypedNode *Typed = Node->getAsTyped(); Typed && isFlattenedStruct(Typed))
    Node = copyToVariable(Typed);
  BinaryNode *Assignment = Node->getAsBinaryNode();
  if (Assignment && isSplitAssignment(Assignment)) { // its value is read from the target
    TypedNode *Source = Assignment->getRight();
    Node = Assignment =
        makeBinary(EOpAssign, settleValue(Assignment->getLeft(), Source->sideEffect), Source,
                   Assignment->getType());
  }
  Operand *Result = traverseNode(Node);
  if (Assignment && Assignment->getOp() == EOpAssign) {
    // The value of an assignment lies in no block, whatever its sides do.
    TypedNode *Target = Assignment->getLeft(), *Source = Assignment->getRight();
    if (!Result)
      return copyOutOfBlock(Target, evaluate(Target));
    if (Target->isInBlockObject())
      return copyOutOfBlock(Source, Result);
  }
  assert(Result && "an expression without a value is used");
  return Result;
}

Operand *Codegen::readNow(TypedNode *Node, Operand *O) {
  const GlslType &Type = Node->getType();
  if (!O->getAddress() || O->has(OperandFlag::Constant) || BasicType::isOpaque(Type.basicType))
    return O;
  O = copyOutOfBlock(Node, O);
  if (Type.isArray() || Type.structure) {
    Operand *Copy =
        makeVariable(Builder.createEntryAlloca(getLLVMTypeForGlslType(Builder, Type)), Type);
    generateAssignment(Builder, Copy, O);
    return Copy;
  }
  LLVMOperand Record = Builder.getOperandValue(O);
  Record.mAddrPointer = nullptr;
  Operand *Value = Builder.createOperandWithWidth(Record, O->getWidth(), O->isInt(), O->isUint());
  Value->set(OperandFlag::Matrix, O->isMatrix());
  Value->set(OperandFlag::Bool, O->isBool());
  return Value;
}

Value *Codegen::getScalar(Operand *O) {
  LLVMOperand Record = Builder.getOperandValue(O);
  assert(Record.mSize == 1 && "the value has more than one component");
  return Record.mValues[0];
}

/// Whether the node is an output that holds what the framebuffer held, and that nobody has set yet.
bool Codegen::isBlendCandidate(IntermNode *Node) const {
  if (SymbolNode *Symbol = Node->getAsSymbolNode())
    return Symbol->isInout && !Symbol->isUsed;
  BinaryNode *Index = Node->getAsBinaryNode();
  if (!Index || (Index->getOp() != EOpIndexDirect && Index->getOp() != EOpIndexIndirect))
    return false;
  return Index->getLeft()->isArray() && Index->getLeft()->getAsSymbolNode() &&
         isBlendCandidate(Index->getLeft());
}

//===----------------------------------------------------------------------===//
// Nodes that stand for what the shader doesn't say
//===----------------------------------------------------------------------===//

uint32_t Codegen::getTypeFlags(const GlslType &Type) const {
  uint32_t Flags = 0;
  getTypeFlagsForNode(Builder, Type, Flags);
  return Flags;
}

GlslType Codegen::makeType(unsigned BasicType, unsigned Qualifier) const {
  GlslType Type(BasicType, Qualifier);
  Type.precision = EvpqHigh;
  return Type;
}

ConstantUnionNode *Codegen::makeIndexConstant(uint32_t Index) {
  ConstantUnion *Cell = newConstantCells(1);
  *Cell = ConstantUnion::getInt(Index);
  return new ConstantUnionNode(Cell, makeType(BasicType::Int, EvqConst));
}

BinaryNode *Codegen::makeBinary(Operator Op, TypedNode *Left, TypedNode *Right,
                                const GlslType &Type) {
  auto *Node = new BinaryNode(Op);
  Node->setLeft(Left);
  Node->setRight(Right);
  Node->setType(Type);
  Node->storageKind = Left->storageKind;
  return Node;
}

SymbolNode *Codegen::makeSymbolNode(const VariableSymbol &Variable) {
  auto *Node = new SymbolNode(Variable.uniqueId, Variable.name, Variable.type);
  Node->storageKind = Variable.storageKind;
  return Node;
}

} // namespace zcc
