//===- AddFolds.cpp - What becomes of a sum, and what must not ------------===//
//
// LLVM's combiner turns a sum of numbers without common bits into an `or`. Where later steps look
// for a sum, this pass, which runs behind the combiner, gives it back:
//
//   or i64 (x & 0xFF00), (y & 0xFF)   =>  add ...   when the module has no arithmetic in 64 bits
//   load.uav(..., or (x & 0xFF00), 3) =>  add ...   in modules with cooperative matrices
//
// And on the GPU, a sum that only puts the halves of loaded numbers together again is a load:
//
//   w = zext (load <4 x i16> p) to <4 x i32>
//   shuffle(w, <0, 2>) + (shuffle(w, <1, 3>) << 16)   =>  load <2 x i32> p
//
//===----------------------------------------------------------------------===//

#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static bool isAddressOperand(const Use &U) {
  auto *Call = dyn_cast<CallInst>(U.getUser());
  if (!Call || !Call->isArgOperand(&U))
    return false;
  switch (getIntrinsicID(Call)) {
#define ADDRESS_OPERAND(ID, Operand)                                                               \
  case Intrinsic::ID:                                                                              \
    return Call->getArgOperandNo(&U) == Operand;
#include "Optimizer/Generic/AddressOperands.def"
  }
  return false;
}

/// Does lane I of the shuffle take element 2 * I + Offset of its first operand?
static bool takesEverySecond(ArrayRef<int> Mask, int Offset) {
  for (int I = 0, E = Mask.size(); I != E; ++I)
    if (Mask[I] != 2 * I + Offset)
      return false;
  return true;
}

/// The load whose numbers Sum puts together from their halves, or null.
static LoadInst *findLoadOfHalves(Instruction &Sum) {
  Value *Low, *High, *Halves, *Loaded;
  ArrayRef<int> LowMask, HighMask;
  const APInt *Amount;
  // The combiner may have made an `or` of this sum, too.
  if (!Sum.getType()->isVectorTy() ||
      !(match(&Sum, m_c_Add(m_Value(Low), m_Shl(m_Value(High), m_APInt(Amount)))) ||
        match(&Sum, m_c_Or(m_Value(Low), m_Shl(m_Value(High), m_APInt(Amount))))) ||
      !match(Low, m_Shuffle(m_Value(Halves), m_Value(), m_Mask(LowMask))) ||
      !match(High, m_Shuffle(m_Specific(Halves), m_Value(), m_Mask(HighMask))) ||
      !match(Halves, m_ZExt(m_Value(Loaded))))
    return nullptr;
  auto *Load = dyn_cast<LoadInst>(Loaded);
  const unsigned Width = Sum.getType()->getScalarSizeInBits();
  const bool IsWhole = Load && Load->isSimple() && *Amount == Width / 2 &&
                       Load->getType()->getScalarSizeInBits() * 2 == Width &&
                       2 * LowMask.size() <=
                           cast<FixedVectorType>(Load->getType())->getNumElements() &&
                       takesEverySecond(LowMask, 0) && takesEverySecond(HighMask, 1);
  return IsWhole ? Load : nullptr;
}

/// Loads the numbers where Halves was loaded: at the sum, the memory may have changed.
static Value *loadWhole(LoadInst &Halves, Type *Ty) {
  IRBuilder<> Builder(Halves.getNextNode());
  Value *Pointer = Builder.CreateBitCast(Halves.getPointerOperand(),
                                         Ty->getPointerTo(Halves.getPointerAddressSpace()));
  return Builder.CreateAlignedLoad(Ty, Pointer, Halves.getAlign(), Halves.getName());
}

namespace {

class AddFolds : public FunctionPass {
public:
  static char ID;
  AddFolds() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<DominatorTreeWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool AddFolds::runOnFunction(Function &F) {
  const Module &M = *F.getParent();
  const bool HasInt64 = M.getModuleFlag(ModuleName::HasI64Capability);
  const bool HasMatrices = M.getNamedMetadata(ModuleName::HasCoopMat);
  const bool IsGPU = getTargetTriple(F.getContext()).isGPU();
  auto &Assumptions = getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F);
  auto &Dominators = getAnalysis<DominatorTreeWrapperPass>().getDomTree();

  SmallVector<WeakTrackingVH, 8> Replaced;
  for (Instruction &I : instructions(F)) {
    if (I.getOpcode() != Instruction::Add && I.getOpcode() != Instruction::Or)
      continue;
    if (LoadInst *Halves = IsGPU ? findLoadOfHalves(I) : nullptr) {
      I.replaceAllUsesWith(loadWhole(*Halves, I.getType()));
      Replaced.push_back(&I);
      continue;
    }
    const bool StaysSum = (!HasInt64 && I.getType()->getScalarSizeInBits() == 64) ||
                          (HasMatrices && any_of(I.uses(), isAddressOperand));
    if (I.getOpcode() != Instruction::Or || !StaysSum ||
        !haveNoCommonBitsSet(I.getOperand(0), I.getOperand(1), M.getDataLayout(), &Assumptions, &I,
                             &Dominators))
      continue;
    IRBuilder<> Builder(&I);
    Value *Sum = Builder.CreateAdd(I.getOperand(0), I.getOperand(1));
    Sum->takeName(&I);
    I.replaceAllUsesWith(Sum);
    Replaced.push_back(&I);
  }
  const bool Changed = !Replaced.empty();
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Replaced);
  return Changed;
}

char AddFolds::ID = 0;
static PassEntry<AddFolds> Entry("add-folds", "Sums stay sums");

} // namespace zgpu
