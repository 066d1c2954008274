#include "Optimizer/Generic/ManyUses.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// Up to here, all the walks together take a few milliseconds.
static constexpr unsigned MostAccesses = 500, MostReads = 200, MostFreezes = 100, MostWays = 8;

/// Of these, twice as many in a row take four times as long.
static constexpr unsigned MostBitOperations = 1000, LongestRow = 200;

static constexpr StringLiteral VariableSource = "large-variable", FreezeSource = "frozen",
                               StepSource = "step";

static Function *createStandIn(Module &M, StringRef Name, FunctionType *Type,
                               Attribute::AttrKind Memory) {
  Function *StandIn = Function::Create(Type, GlobalValue::ExternalLinkage, Name, M);
  for (Attribute::AttrKind Kind : {Memory, Attribute::NoUnwind, Attribute::WillReturn})
    StandIn->addFnAttr(Kind);
  return StandIn;
}

//===----------------------------------------------------------------------===//
// Variables
//===----------------------------------------------------------------------===//

static bool hasManyAccesses(const AllocaInst &Variable) {
  unsigned Accesses = 0;
  SmallVector<const Value *, 32> Addresses{&Variable};
  while (!Addresses.empty())
    for (const User *U : Addresses.pop_back_val()->users()) {
      if (++Accesses > MostAccesses)
        return true;
      if (isa<GetElementPtrInst, BitCastInst>(U))
        Addresses.push_back(U);
    }
  return false;
}

/// The call seems to do something, so it stays where it is.
static Function *hideVariable(AllocaInst &Variable) {
  Module &M = *Variable.getModule();
  Function *Source = createStandIn(M, VariableSource, FunctionType::get(Variable.getType(), false),
                                   Attribute::InaccessibleMemOnly);
  Source->addRetAttr(Attribute::NoAlias);
  const uint64_t Size = M.getDataLayout().getTypeAllocSize(Variable.getAllocatedType());
  CallInst *Call = IRBuilder<>(&Variable).CreateCall(Source);
  Call->addRetAttr(Attribute::getWithAlignment(M.getContext(), Variable.getAlign()));
  Call->addRetAttr(Attribute::getWithDereferenceableBytes(M.getContext(), Size));
  Call->copyMetadata(Variable);
  Call->takeName(&Variable);
  Variable.replaceAllUsesWith(Call);
  Variable.eraseFromParent();
  return Source;
}

static Instruction *createVariable(CallInst &Call) {
  auto *Variable = new AllocaInst(Call.getType()->getPointerElementType(),
                                  Call.getType()->getPointerAddressSpace(), nullptr,
                                  *Call.getRetAlign(), "", &Call);
  Variable->copyMetadata(Call);
  return Variable;
}

//===----------------------------------------------------------------------===//
// Other values
//===----------------------------------------------------------------------===//

static void hideFreezes(ArrayRef<FreezeInst *> Freezes, StandIns &Hidden) {
  DenseMap<Type *, Function *> Sources;
  for (FreezeInst *Freeze : Freezes) {
    Type *Ty = Freeze->getType();
    Function *&Source = Sources[Ty];
    if (!Source) {
      Source = createStandIn(*Freeze->getModule(), FreezeSource, FunctionType::get(Ty, Ty, false),
                             Attribute::ReadNone);
      Hidden.push_back(Source);
    }
    CallInst *Call = IRBuilder<>(Freeze).CreateCall(Source, Freeze->getOperand(0));
    Call->takeName(Freeze);
    Freeze->replaceAllUsesWith(Call);
    Freeze->eraseFromParent();
  }
}

static bool isBitOperation(const Instruction &I) { return I.isBitwiseLogicOp() || I.isShift(); }

static void cutRows(Function &F, StandIns &Hidden) {
  DenseMap<const Value *, unsigned> Levels;
  DenseMap<Type *, Function *> Sources;
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    if (!isBitOperation(I))
      continue;
    const unsigned Level = std::max(Levels.lookup(I.getOperand(0)), Levels.lookup(I.getOperand(1)));
    if (Level < LongestRow) {
      Levels[&I] = Level + 1;
      continue;
    }
    Type *Ty = I.getType();
    Function *&Source = Sources[Ty];
    if (!Source) {
      Source = createStandIn(*F.getParent(), StepSource, FunctionType::get(Ty, Ty, false),
                             Attribute::ReadNone);
      Hidden.push_back(Source);
    }
    CallInst *Call = IRBuilder<>(I.getNextNode()).CreateCall(Source, &I);
    I.replaceUsesWithIf(Call, [&](const Use &Reader) { return Reader.getUser() != Call; });
  }
}

static void joinReads(Instruction &Vector) {
  BasicBlock &Block = *Vector.getParent();
  DenseMap<Value *, ExtractElementInst *> First;
  for (User *U : make_early_inc_range(Vector.users())) {
    auto *Read = dyn_cast<ExtractElementInst>(U);
    if (!Read || !isa<ConstantInt>(Read->getIndexOperand()))
      continue;
    ExtractElementInst *&Kept = First[Read->getIndexOperand()];
    if (Kept) {
      Read->replaceAllUsesWith(Kept);
      Read->eraseFromParent();
      continue;
    }
    Kept = Read;
    if (isa<PHINode>(Vector))
      Read->moveBefore(Block, Block.getFirstInsertionPt());
    else
      Read->moveAfter(&Vector);
  }
}

StandIns hideManyUses(Function &F, function_ref<void(Instruction &)> Visit) {
  StandIns Hidden;
  SmallVector<FreezeInst *, 16> Freezes;
  SmallVector<Instruction *, 4> Vectors; // their reads can be the next instructions
  bool HasWidePhi = false;
  unsigned BitOperations = 0;
  for (Instruction &I : make_early_inc_range(instructions(F))) {
    Visit(I);
    BitOperations += isBitOperation(I);
    if (auto *Phi = dyn_cast<PHINode>(&I))
      HasWidePhi |= Phi->getNumIncomingValues() > MostWays;
    if (auto *Freeze = dyn_cast<FreezeInst>(&I))
      Freezes.push_back(Freeze);
    else if (auto *Variable = dyn_cast<AllocaInst>(&I); Variable && Variable->isStaticAlloca() &&
                                                        !Variable->isArrayAllocation() &&
                                                        hasManyAccesses(*Variable))
      Hidden.push_back(hideVariable(*Variable));
    else if (I.getType()->isVectorTy() && !I.isTerminator() && I.hasNUsesOrMore(MostReads))
      Vectors.push_back(&I);
  }
  for (Instruction *Vector : Vectors)
    joinReads(*Vector);
  if (HasWidePhi || Freezes.size() > MostFreezes)
    hideFreezes(Freezes, Hidden);
  if (BitOperations > MostBitOperations)
    cutRows(F, Hidden);
  return Hidden;
}

void showManyUses(StandIns &Hidden) {
  for (Function *StandIn : Hidden) {
    for (User *U : make_early_inc_range(StandIn->users())) {
      auto *Call = cast<CallInst>(U);
      if (StandIn->getName().startswith(StepSource)) {
        Call->replaceAllUsesWith(Call->getArgOperand(0));
        Call->eraseFromParent();
        continue;
      }
      Instruction *Shown = Call->arg_empty() ? createVariable(*Call)
                                             : new FreezeInst(Call->getArgOperand(0), "", Call);
      Shown->takeName(Call);
      Call->replaceAllUsesWith(Shown);
      Call->eraseFromParent();
    }
    StandIn->eraseFromParent();
  }
  Hidden.clear();
}

} // namespace zgpu
