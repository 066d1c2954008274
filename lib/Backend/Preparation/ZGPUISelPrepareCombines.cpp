//===- ZGPUISelPrepareCombines.cpp - Wishes for neighbouring registers ----===//
//
// A combine call names scalars that want registers in a row. It is no reason to compute
// them, so whatever only such calls read is deleted. The calls that are left have two to
// four operands, all of them computed:
//
//   icombine8(%a .. %h)        =>   icombine4(%a .. %d), icombine4(%e .. %h)
//   fcombine3(%a, 1.0, %b)     =>   nothing
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPUBreakComplexExprUtils.h"
#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> EnableCombineAwareDCE("enable-combine-aware-dce", cl::init(true), cl::Hidden,
                                           cl::desc("Enable combine-aware dead code elimination"));
static cl::opt<bool>
    EnableStrictCombine("enable-strict-combine", cl::init(true), cl::Hidden,
                        cl::desc("Make combine intrinsics have only instruction operands"));

void ZGPUISelPrepare::replaceUses(Instruction &I, Value *New) {
  for (User *U : I.users())
    if (isa<ExtractElementInst>(U))
      WL.push(cast<Instruction>(U));
  replaceValue(I, New);
}

static bool hasNoEffect(Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_dsx:
  case Intrinsic::zgpu_dsxpp:
  case Intrinsic::zgpu_dsy:
  case Intrinsic::zgpu_dsypp:
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_interp:
  case Intrinsic::zgpu_interpolate:
  case Intrinsic::zgpu_setup_bary_derivatives:
    return true;
  default:
    return wouldInstructionBeTriviallyDead(&I);
  }
}

/// What is computed from an argument stays where the calls want it.
static bool isDeadExceptForCombines(Instruction &I) {
  if (!I.use_empty() && any_of(I.operands(), [](const Value *V) { return isa<Argument>(V); }))
    return false;
  return all_of(I.users(), isCombineCall) && hasNoEffect(I);
}

/// Deletes I and what only I has read.
bool ZGPUISelPrepare::eraseDeadCombineAware(Instruction &I) {
  if (!isDeadExceptForCombines(I))
    return false;
  SmallSetVector<Instruction *, 8> Dead;
  Dead.insert(&I);
  while (!Dead.empty()) {
    Instruction *X = Dead.pop_back_val();
    SmallSetVector<Instruction *, 4> Operands;
    for (Value *Operand : X->operands())
      if (auto *O = dyn_cast<Instruction>(Operand); O && O != X)
        Operands.insert(O);
    for (User *U : X->users())
      WL.push(cast<Instruction>(U)); // combine calls, which have lost an operand
    if (!X->use_empty())
      X->replaceAllUsesWith(UndefValue::get(X->getType()));
    eraseInstruction(*X);
    for (Instruction *O : Operands)
      if (all_of(O->users(), isCombineCall) && hasNoEffect(*O))
        Dead.insert(O);
  }
  return true;
}

bool ZGPUISelPrepare::visitDead(Instruction &I) {
  if (!EnableCombineAwareDCE)
    return false;
  if (!isCombineCall(&I))
    return I.use_empty() && eraseDeadCombineAware(I);
  CombineCalls.push_back(&I);
  bool Changed = false;
  for (Use &Argument : cast<CallInst>(I).args())
    if (auto *A = dyn_cast<Instruction>(Argument))
      Changed |= eraseDeadCombineAware(*A);
  return Changed;
}

//===----------------------------------------------------------------------===//
// Splitting
//===----------------------------------------------------------------------===//

/// The call stands right behind the last of its values, where they are computed in K's block.
static Instruction *getCombinePlace(ArrayRef<Value *> Values, CallInst &K) {
  for (Value *V : Values) {
    auto *I = dyn_cast<Instruction>(V);
    if (!I || isa<PHINode>(I) || I->getParent() != K.getParent())
      return &K;
  }
  Instruction *Last = cast<Instruction>(Values.front());
  for (Value *V : Values)
    if (Last->comesBefore(cast<Instruction>(V)))
      Last = cast<Instruction>(V);
  return Last->getNextNode();
}

static void createCombine(SmallVectorImpl<Value *> &Values, CallInst &K) {
  static constexpr unsigned IDs[][2] = {
      {Intrinsic::zgpu_icombine2, Intrinsic::zgpu_fcombine2},
      {Intrinsic::zgpu_icombine3, Intrinsic::zgpu_fcombine3},
      {Intrinsic::zgpu_icombine4, Intrinsic::zgpu_fcombine4},
  };
  if (Values.size() >= 2) {
    Type *Ty = Values.front()->getType();
    Function *Combine = Intrinsic::getDeclaration(
        K.getModule(), IDs[Values.size() - 2][Ty->isFloatingPointTy()], {Ty});
    CallInst *New = IRBuilder<>(getCombinePlace(Values, K)).CreateCall(Combine, Values);
    for (StringRef Mark : {ModuleName::ReadOnlyGlobalUniformLoad, ModuleName::Preserve})
      New->setMetadata(Mark, K.getMetadata(Mark));
  }
  Values.clear();
}

/// Is it a loop's variable that only its own next value reads?
static bool isCarriedAround(const Value *V) {
  auto *P = dyn_cast<PHINode>(V);
  if (!P)
    return false;
  const User *Reader = nullptr;
  for (const User *U : P->users()) {
    if (isCombineCall(U))
      continue;
    if (Reader)
      return false;
    Reader = U;
  }
  return Reader && Reader->hasOneUse() && is_contained(P->incoming_values(), Reader);
}

bool ZGPUISelPrepare::splitCombine(CallInst &K) {
  constexpr unsigned MaxValues = 4;
  if (K.arg_size() <= MaxValues &&
      none_of(K.args(), [](const Use &A) { return isa<Constant>(A) || isCarriedAround(A); }))
    return false;
  SmallVector<Value *, MaxValues> Values;
  for (Value *A : K.args()) {
    const bool IsLeftOut = isa<Constant>(A) || isCarriedAround(A);
    if (IsLeftOut || Values.size() == MaxValues)
      createCombine(Values, K);
    if (!IsLeftOut)
      Values.push_back(A);
  }
  createCombine(Values, K);
  K.eraseFromParent();
  return true;
}

bool ZGPUISelPrepare::splitCombines(BasicBlock &BB) {
  if (!EnableStrictCombine)
    return false;
  bool Changed = false;
  for (Value *K : CombineCalls)
    if (K)
      Changed |= splitCombine(*cast<CallInst>(K));
  if (Changed)
    DeleteDeadPHIs(&BB);
  return Changed;
}

} // namespace zgpu
