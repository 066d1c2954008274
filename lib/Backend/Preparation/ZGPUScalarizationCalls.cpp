//===- ZGPUScalarizationCalls.cpp - Calls of intrinsics with vectors ------===//
//
// Operations of the ALU exist for scalars only and are called for each element. What
// moves data, like a texture fetch or a store, takes its vectors whole.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPUScalarization.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/IR/DebugInfoMetadata.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned GroupSize = 4;

void ZGPUScalarization::scalarizeIntrinsicCall(CallInst &I) {
  const unsigned ID = getIntrinsicID(&I);
  switch (ID) {
#define SCALARIZATION_RULE(Rule, Intrinsic_)                                                       \
  case Intrinsic::Intrinsic_:                                                                      \
    return Rule(I);
#include "Backend/Preparation/ScalarizationRules.def"
  case Intrinsic::dbg_value:
    return scalarizeDebugIntrinsic(cast<DbgVariableIntrinsic>(I));
  case Intrinsic::zgpu_sf_nop_sync_for_func_enable: {
    auto *Options =
        static_cast<CompileOptions *>(getContextSlot(I.getContext(), ContextSlot::CompileOptions));
    assert(Options && "compile options not set for nop insertion modification");
    Options->NoNopInsertion = true;
    Translated.push_back(&I);
    return;
  }
  default:
    if (!Intrinsic::isGpuIntrinsic(ID) && isTriviallyVectorizable(ID))
      return scalarizeComponentwiseCall(I);
    return keepWhole(I);
  }
}

/// The declaration that does for an element what Call does for vectors.
static Function *getScalarForm(const CallInst &Call) {
  SmallVector<Type *, 4> Types = getOverloadTypes(Call);
  for (Type *&T : Types)
    T = T->getScalarType();
  return Intrinsic::getDeclaration(const_cast<Module *>(Call.getModule()), getIntrinsicID(&Call),
                                   Types);
}

void ZGPUScalarization::scalarizeComponentwiseCall(CallInst &I) {
  auto *Ty = dyn_cast<FixedVectorType>(I.getType());
  if (!Ty)
    return;
  Function *Callee = getScalarForm(I);
  IRBuilder<> B(&I);
  SmallVector<Value *, 4> Components;
  for (unsigned E = 0; E != Ty->getNumElements(); ++E) {
    SmallVector<Value *, 4> Arguments;
    for (Value *V : I.args())
      Arguments.push_back(m_valueMap.getComponent(V, E));
    CallInst *Component = B.CreateCall(Callee, Arguments, I.getName() + "_" + Twine(E));
    Component->setAttributes(I.getAttributes());
    if (isa<FPMathOperator>(I))
      Component->copyFastMathFlags(&I);
    Components.push_back(Component);
  }
  combineComponents(B, Components, GroupSize);
  replaceWith(I, Components);
}

void ZGPUScalarization::scalarizeDotProduct(CallInst &I) {
  const unsigned ID = getIntrinsicID(&I);
  const unsigned Count = ID == Intrinsic::zgpu_dp4 ? 4 : ID == Intrinsic::zgpu_dp3 ? 3 : 2;
  Value *Left = I.getArgOperand(0), *Right = I.getArgOperand(1);
  IRBuilder<> B(&I);
  B.setFastMathFlags(I.getFastMathFlags());
  auto GetFactor = [&](Value *V, unsigned E) { return m_valueMap.getComponent(V, E); };
  Value *Sum = B.Insert(BinaryOperator::CreateFMul(GetFactor(Left, 0), GetFactor(Right, 0)),
                        I.getName() + "_0");
  cast<Instruction>(Sum)->copyFastMathFlags(&I);
  Function *Mad = Intrinsic::getDeclaration(m_module, Intrinsic::zgpu_mad, {Sum->getType()});
  for (unsigned E = 1; E != Count; ++E)
    Sum = B.CreateCall(Mad, {GetFactor(Left, E), GetFactor(Right, E), Sum},
                       I.getName() + "_" + Twine(E));
  replaceWith(I, Sum);
}

/// A global in registers. A constant index counts registers, another one counts vectors.
void ZGPUScalarization::scalarizeGlobalGetReg(CallInst &I) {
  auto *Ty = dyn_cast<FixedVectorType>(I.getType());
  if (!Ty)
    return;
  const unsigned Count = Ty->getNumElements();
  Type *Element = Ty->getElementType();
  Value *Base = I.getArgOperand(0), *X = I.getArgOperand(1);
  auto *First = dyn_cast<ConstantInt>(X);
  const bool HasOffset = getIntrinsicID(X) == Intrinsic::zgpu_get_offset;
  Function *Callee = Intrinsic::getDeclaration(
      m_module,
      Element->isIntegerTy() ? Intrinsic::zgpu_global_iget_reg : Intrinsic::zgpu_global_fget_reg,
      {Element, Base->getType()});
  Function *GetOffset = Intrinsic::getDeclaration(m_module, Intrinsic::zgpu_get_offset);

  IRBuilder<> B(&I);
  if (!First && !HasOffset) {
    // The base can itself be a place in a long array.
    constexpr unsigned LocationMask = 0xFFFFF, FirstFar = 512;
    auto *Source = dyn_cast<CallInst>(Base);
    if (m_shaderLangElement1Is1or15 && getIntrinsicID(Base) && Source->arg_size() > 3)
      if (auto *Location = dyn_cast<ConstantInt>(Source->getArgOperand(3))) {
        const unsigned D = Location->getZExtValue() & LocationMask;
        if (D >= FirstFar)
          X = B.CreateAdd(X, B.getInt32(D / Count));
      }
    if (Count > 1)
      X = B.CreateShl(X, Log2_32_Ceil(Count));
  }
  SmallVector<Value *, 4> Components;
  for (unsigned E = 0; E != Count; ++E) {
    Value *Offset;
    if (First)
      Offset = B.getInt32(First->getZExtValue() + E);
    else if (HasOffset) {
      auto *Sum = cast<CallInst>(X);
      const unsigned Start = cast<ConstantInt>(Sum->getArgOperand(1))->getZExtValue();
      Offset = E ? B.CreateCall(GetOffset, {Sum->getArgOperand(0), B.getInt32(Start + E)}) : X;
    } else {
      Offset = B.CreateCall(GetOffset, {X, B.getInt32(E)});
    }
    CallInst *Component =
        B.CreateCall(Callee, {Base, Offset, B.getInt32(1)}, I.getName() + "_" + Twine(E));
    Component->setAttributes(I.getAttributes());
    Components.push_back(Component);
  }
  replaceWith(I, Components);
}

/// The results are written into registers side by side, so the vector stays together.
void ZGPUScalarization::scalarizeInterpolate(CallInst &I) {
  Value *Source = I.getArgOperand(1), *Place = m_valueMap.getVector(I.getArgOperand(4));
  I.setArgOperand(4, Place);
  auto *Ty = dyn_cast<FixedVectorType>(Source->getType());
  if (!Ty)
    return;
  const uint64_t First = cast<ConstantInt>(I.getArgOperand(2))->getZExtValue();
  Function *Callee = getScalarForm(I);
  IRBuilder<> B(&I);
  SmallVector<Value *, 4> Components;
  for (unsigned E = 0; E != Ty->getNumElements(); ++E) {
    CallInst *Component = B.CreateCall(Callee,
                                       {I.getArgOperand(0), m_valueMap.getComponent(Source, E),
                                        B.getInt32(First + E), I.getArgOperand(3), Place},
                                       I.getName() + "_" + Twine(E));
    Component->setAttributes(I.getAttributes());
    Components.push_back(Component);
  }
  combineComponents(B, Components, Components.size());
  replaceWith(I, Components);
  Value *Whole = m_valueMap.getVector(&I);
  if (none_of(I.users(),
              [&](const User *U) { return cast<Instruction>(U)->getParent() != I.getParent(); }))
    return;
  IRBuilder<> Behind(getPlaceBehind(Whole, *I.getFunction()));
  for (unsigned E = 0; E != Components.size(); ++E)
    Components[E] =
        Behind.CreateExtractElement(Whole, B.getInt32(E), Whole->getName() + "_" + Twine(E));
  m_valueMap.setComponents(&I, Components, Whole);
}

/// Each element is a fragment of the variable.
void ZGPUScalarization::scalarizeDebugIntrinsic(DbgVariableIntrinsic &I) {
  Value *V = I.getNumVariableLocationOps() == 1 ? I.getVariableLocationOp(0) : nullptr;
  auto *Ty = V ? dyn_cast<FixedVectorType>(V->getType()) : nullptr;
  if (!Ty || !m_valueMap.isSplit(V))
    return;
  const unsigned Bits = Ty->getScalarSizeInBits();
  for (unsigned E = 0; E != Ty->getNumElements(); ++E) {
    Optional<DIExpression *> Part =
        DIExpression::createFragmentExpression(I.getExpression(), E * Bits, Bits);
    if (!Part)
      continue;
    auto *New = cast<DbgVariableIntrinsic>(I.clone());
    New->replaceVariableLocationOp(V, m_valueMap.getComponent(V, E));
    New->setExpression(*Part);
    New->insertBefore(&I);
  }
  Translated.push_back(&I);
}

} // namespace zgpu
