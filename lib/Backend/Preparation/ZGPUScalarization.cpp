#include "Backend/Preparation/ZGPUScalarization.h"
#include "Backend/Preparation/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Context.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> DisableScalarization("disable-scalarization", cl::Hidden, cl::init(false),
                                          cl::desc("Disable scalarizing Corvid BC instructions"));
static cl::opt<bool> EnableLargeCombine("enable-large-combine", cl::Hidden, cl::init(true),
                                        cl::desc("Allow large combine"));

static constexpr unsigned GroupSize = 4, LargeGroupSize = 8;

//===----------------------------------------------------------------------===//
// The module
//===----------------------------------------------------------------------===//

bool ZGPUScalarization::runOnModule(Module &M) {
  if (DisableScalarization)
    return false;
  m_module = &M;
  m_shaderLangElement1Is1or15 = isGraphicsModule(&M);
  // Small shaders of these languages come without vectors.
  const bool SkipSingleBlock = (isLegacyGraphicsModule(&M) || isForeignModule(&M)) &&
                               !M.getModuleFlag(ModuleName::HasI64Ops);
  for (Function &F : M)
    if (!F.isDeclaration() && !(SkipSingleBlock && F.size() == 1))
      scalarizeFunction(F);
  return false;
}

void ZGPUScalarization::scalarizeFunction(Function &F) {
  // The code behind the preamble needs elements of its own: only one fiber runs the preamble.
  CallInst *PreambleEnd = findPreambleBeginEnd(F).second;
  BasicBlock *Shader = PreambleEnd ? PreambleEnd->getParent()->getSingleSuccessor() : nullptr;
  scalarizeArguments(F, F.getEntryBlock());

  const ReversePostOrderTraversal<Function *> Order(&F);
  const std::vector<BasicBlock *> Blocks(Order.begin(), Order.end());
  for (BasicBlock *BB : Blocks) {
    if (BB == Shader) {
      finishPHIs();
      scalarizeArguments(F, *BB);
    }
    for (Instruction &I : make_early_inc_range(*BB))
      scalarizeInstruction(I);
  }
  finishPHIs();
  eraseTranslated();
  m_valueMap = ZGPUInstMap();

  // Machine code wants the block that ends the shader behind all others.
  auto Returns = [](const BasicBlock &BB) { return isa<ReturnInst>(BB.getTerminator()); };
  auto Last = find_if(F, Returns);
  if (Last != F.end() && Last != F.begin() && &*Last != &F.back())
    Last->moveAfter(&F.back());
}

void ZGPUScalarization::scalarizeArguments(Function &F, BasicBlock &BB) {
  IRBuilder<> B(&*BB.getFirstInsertionPt());
  for (Argument &A : F.args()) {
    auto *Ty = dyn_cast<FixedVectorType>(A.getType());
    if (!Ty)
      continue;
    SmallVector<Value *, 4> Components;
    for (unsigned I = 0; I != Ty->getNumElements(); ++I)
      Components.push_back(B.CreateExtractElement(&A, B.getInt32(I), A.getName() + "_" + Twine(I)));
    m_valueMap.setComponents(&A, Components, &A);
  }
}

void ZGPUScalarization::replaceWith(Instruction &I, ArrayRef<Value *> Components) {
  m_valueMap.setComponents(&I, Components);
  Translated.push_back(&I);
}

void ZGPUScalarization::replaceWith(Instruction &I, Value *Scalar) {
  if (isa<Instruction>(Scalar) && !Scalar->hasName())
    Scalar->takeName(&I);
  I.replaceAllUsesWith(Scalar);
  Translated.push_back(&I);
}

void ZGPUScalarization::finishPHIs() {
  for (PHINode *Phi : OpenPHIs)
    for (unsigned I = 0, E = cast<FixedVectorType>(Phi->getType())->getNumElements(); I != E; ++I) {
      auto *Part = cast<PHINode>(m_valueMap.getComponent(Phi, I));
      for (unsigned In = 0; In != Phi->getNumIncomingValues(); ++In)
        Part->addIncoming(m_valueMap.getComponent(Phi->getIncomingValue(In), I),
                          Phi->getIncomingBlock(In));
    }
  OpenPHIs.clear();
}

void ZGPUScalarization::eraseTranslated() {
  for (Instruction *I : Translated)
    I->dropAllReferences();
  for (Instruction *I : Translated) {
    if (!I->use_empty()) // code that is never reached
      I->replaceAllUsesWith(UndefValue::get(I->getType()));
    I->eraseFromParent();
  }
  Translated.clear();
}

//===----------------------------------------------------------------------===//
// Instructions
//===----------------------------------------------------------------------===//

void ZGPUScalarization::scalarizeInstruction(Instruction &I) {
  if (auto *Call = dyn_cast<CallInst>(&I))
    if (getIntrinsicID(Call))
      return scalarizeIntrinsicCall(*Call);
  switch (I.getOpcode()) {
  case Instruction::Load:
    return scalarizeLoad(cast<LoadInst>(I));
  case Instruction::PHI:
    return scalarizePHI(cast<PHINode>(I));
  case Instruction::ExtractElement:
    return scalarizeExtractElement(cast<ExtractElementInst>(I));
  case Instruction::InsertElement:
    return scalarizeInsertElement(cast<InsertElementInst>(I));
  case Instruction::ShuffleVector:
    return scalarizeShuffleVector(cast<ShuffleVectorInst>(I));
  case Instruction::BitCast: {
    auto *From = dyn_cast<FixedVectorType>(I.getOperand(0)->getType());
    auto *To = dyn_cast<FixedVectorType>(I.getType());
    return From && To && From->getNumElements() == To->getNumElements() ? scalarizeElementwise(I)
                                                                        : keepWhole(I);
  }
  case Instruction::FNeg:
  case Instruction::Freeze:
  case Instruction::Select:
  case Instruction::ICmp:
  case Instruction::FCmp:
    return scalarizeElementwise(I);
  default:
    return I.isBinaryOp() || I.isCast() ? scalarizeElementwise(I) : keepWhole(I);
  }
}

/// An undefined element is 0 here, and adding it changes nothing.
static Value *simplifySum(const Instruction &I, ArrayRef<Value *> Operands) {
  auto IsZero = [](Value *V) { return isa<Constant>(V) && cast<Constant>(V)->isNullValue(); };
  if (I.getOpcode() != Instruction::Add)
    return nullptr;
  return IsZero(Operands[0]) ? Operands[1] : IsZero(Operands[1]) ? Operands[0] : nullptr;
}

void ZGPUScalarization::scalarizeElementwise(Instruction &I) {
  auto *Ty = dyn_cast<FixedVectorType>(I.getType());
  if (!Ty)
    return;
  IRBuilder<> B(&I);
  SmallVector<Value *, 4> Components;
  for (unsigned E = 0; E != Ty->getNumElements(); ++E) {
    SmallVector<Value *, 3> Operands;
    for (Value *V : I.operands())
      Operands.push_back(m_valueMap.getComponent(V, E));
    Value *Component = simplifySum(I, Operands);
    if (!Component) {
      Instruction *New = I.clone(); // with its flags and marks
      New->mutateType(Ty->getElementType());
      for (unsigned O = 0; O != Operands.size(); ++O)
        New->setOperand(O, Operands[O]);
      Component = B.Insert(New, I.getName() + "_" + Twine(E));
    }
    Components.push_back(Component);
  }
  combineComponents(B, Components, GroupSize);
  replaceWith(I, Components);
}

void ZGPUScalarization::scalarizePHI(PHINode &I) {
  auto *Ty = dyn_cast<FixedVectorType>(I.getType());
  if (!Ty)
    return;
  const unsigned Count = Ty->getNumElements();
  SmallVector<Value *, 4> Components;
  for (unsigned E = 0; E != Count; ++E) {
    auto *Part = PHINode::Create(Ty->getElementType(), I.getNumIncomingValues(),
                                 I.getName() + "_" + Twine(E), &I);
    if (isa<FPMathOperator>(I))
      Part->copyFastMathFlags(&I);
    Components.push_back(Part);
  }
  if (Count <= GroupSize) {
    IRBuilder<> B(&*I.getParent()->getFirstInsertionPt());
    combineComponents(B, Components, GroupSize);
  }
  OpenPHIs.push_back(&I);
  replaceWith(I, Components);
}

void ZGPUScalarization::scalarizeLoad(LoadInst &I) {
  auto *Ty = dyn_cast<FixedVectorType>(I.getType());
  if (!Ty)
    return;
  Type *Element = Ty->getElementType();
  const unsigned Count = Ty->getNumElements(), Bits = Element->getScalarSizeInBits();
  auto *Options = static_cast<const CompileOptions *>(
      getContextSlot(I.getContext(), ContextSlot::CompileOptions));
  const bool StaysWhole = Options && Options->KeepVectorGlobalLoads && Count <= GroupSize &&
                          Bits <= 32 && I.getPointerAddressSpace() == AddressSpace::Global;
  // Elements that don't begin at a byte, or that are split later.
  if (StaysWhole || Element->isPointerTy() || (Bits != 8 && Bits != 16 && Bits != 32))
    return;

  const unsigned ID =
      Element->isIntegerTy() ? Intrinsic::zgpu_iload_component : Intrinsic::zgpu_fload_component;
  Value *Pointer = I.getPointerOperand();
  Function *Callee = Intrinsic::getDeclaration(m_module, ID, {Element, Pointer->getType()});
  MDNode *Uniform = I.getMetadata(ModuleName::ReadOnlyGlobalUniformLoad);
  IRBuilder<> B(&I);
  SmallVector<Value *, 8> Components;
  for (unsigned E = 0; E != Count; ++E) {
    const uint64_t Whole = I.getAlign().value();
    const uint64_t Alignment = E ? std::min<uint64_t>(Bits / 8, Whole) : Whole;
    CallInst *Component = B.CreateCall(
        Callee, {Pointer, B.getInt32(E), B.getInt32(Alignment), B.getInt32(I.isVolatile())},
        I.getName() + "_" + Twine(E));
    Component->setDoesNotThrow();
    if (Uniform)
      Component->setMetadata(ModuleName::ReadOnlyGlobalUniformLoad,
                             MDNode::get(I.getContext(), ConstantAsMetadata::get(B.getInt32(0))));
    Components.push_back(Component);
  }
  combineComponents(B, Components, EnableLargeCombine ? LargeGroupSize : GroupSize, Uniform);
  replaceWith(I, Components);
}

void ZGPUScalarization::scalarizeExtractElement(ExtractElementInst &I) {
  auto *Index = dyn_cast<ConstantInt>(I.getIndexOperand());
  const unsigned Count = cast<FixedVectorType>(I.getVectorOperandType())->getNumElements();
  if (!Index)
    return keepWhole(I);
  Value *Element = Index->getValue().ult(Count)
                       ? m_valueMap.getComponent(I.getVectorOperand(), Index->getZExtValue())
                       : Constant::getNullValue(I.getType());
  if (Element != &I) // it can be the pass's own
    replaceWith(I, Element);
}

void ZGPUScalarization::scalarizeInsertElement(InsertElementInst &I) {
  auto *Index = dyn_cast<ConstantInt>(I.getOperand(2));
  const unsigned Count = cast<FixedVectorType>(I.getType())->getNumElements();
  if (!Index)
    return keepWhole(I);
  SmallVector<Value *, 4> Components;
  for (unsigned E = 0; E != Count; ++E)
    Components.push_back(Index->equalsInt(E) ? I.getOperand(1)
                                             : m_valueMap.getComponent(I.getOperand(0), E));
  replaceWith(I, Components);
}

void ZGPUScalarization::scalarizeShuffleVector(ShuffleVectorInst &I) {
  const int Count = cast<FixedVectorType>(I.getOperand(0)->getType())->getNumElements();
  SmallVector<Value *, 4> Components;
  for (int M : I.getShuffleMask())
    Components.push_back(M < 0       ? Constant::getNullValue(I.getType()->getElementType())
                         : M < Count ? m_valueMap.getComponent(I.getOperand(0), M)
                                     : m_valueMap.getComponent(I.getOperand(1), M - Count));
  replaceWith(I, Components);
}

void ZGPUScalarization::keepWhole(Instruction &I) {
  for (Use &U : I.operands())
    if (U->getType()->isVectorTy())
      U.set(m_valueMap.getVector(U));
}

char ZGPUScalarization::ID = 0;

static PassEntry<ZGPUScalarization> Entry("ZGPUScalarization",
                                          "Scalarizing Corvid BC instructions");

ModulePass *createZGPUScalarizationPass() { return new ZGPUScalarization; }

} // namespace zgpu
