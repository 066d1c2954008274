//===- DeadCode.cpp - What nobody reads goes ------------------------------===//
//
// LLVM takes texture samples, derivatives and reads of inputs for calls that could do anything, and
// keeps them. Here they go when nobody reads the result, and inputs that are never read go from the
// module: the driver needn't fetch them, nor the stage before write them. Kills go that a constant
// of the program forbids: without kills the depth is tested before the shader runs.
//
// An input is read as a whole or not at all, an array of inputs too. These are always read:
//   - those with a fixed place, which other programs count on;
//   - those that are interpolated at places of the shader's choice or read as the corners have
//   them,
//     and what the preamble writes.
// Inputs that the hardware gives stay in the module, though nobody reads them: the linker knows
// them.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/KeptWork.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolInfo.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/StringMap.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;

namespace zgpu {

static bool readsRegister(const Instruction &I) {
  return Intrinsic::isRegisterRead(getIntrinsicID(&I));
}

/// Null when the address isn't that of a variable.
static GlobalVariable *getRegisterVariable(const Instruction &Read) {
  const Value *Address = cast<CallInst>(Read).getArgOperand(0);
  while (auto *Part = dyn_cast<Operator>(Address)) {
    if (!isa<GEPOperator>(Part) && Part->getOpcode() != Instruction::BitCast)
      break;
    Address = Part->getOperand(0);
  }
  return const_cast<GlobalVariable *>(dyn_cast<GlobalVariable>(Address));
}

static bool isIdleKill(const Instruction &I) {
  return getIntrinsicID(&I) == Intrinsic::zgpu_kill &&
         match(cast<CallInst>(I).getArgOperand(0), PatternMatch::m_Zero());
}

/// The elements of an array of inputs are called `name[0]`, `name[1]`.
static StringRef getArrayName(const GlobalVariable &Variable) {
  return Variable.getName().split('[').first;
}

namespace {

class DeadCode : public FunctionPass {
public:
  static char ID;
  DeadCode() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Remove what nobody reads"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
  bool doFinalization(Module &M) override;

private:
  struct Input {
    SmallVector<Instruction *, 4> Reads;
    bool IsLive = false;
  };
  void findLiveInstructions(Function &F);
  void markPinnedInputs(const Module &M);
  void markLive(Instruction *I) {
    if (Live.insert(I).second)
      Worklist.push_back(I);
  }
  void markLive(Input &Read) {
    if (!std::exchange(Read.IsLive, true))
      for (Instruction *I : Read.Reads)
        markLive(I);
  }

  DenseSet<const Instruction *> Live;
  SmallVector<Instruction *, 64> Worklist;
  StringMap<Input> Inputs; ///< by the names of their arrays
  SmallPtrSet<GlobalVariable *, 8> Removable, Unread;
};

} // namespace

void DeadCode::markPinnedInputs(const Module &M) {
  for (StringRef Name :
       {ModuleName::SymbolsInput, ModuleName::SymbolsConst, ModuleName::SymbolsInterpolateAt,
        ModuleName::SymbolsPervertexKHR, ModuleName::PreambleConst}) {
    const NamedMDNode *List = M.getNamedMetadata(Name);
    if (!List)
      continue;
    const bool IsPinned = Name != ModuleName::SymbolsInput && Name != ModuleName::SymbolsConst;
    for (const MDNode *Node : List->operands()) {
      auto *Variable = getListedVariable(Node);
      auto Read = Variable ? Inputs.find(getArrayName(*Variable)) : Inputs.end();
      if (Read == Inputs.end() || Read->second.IsLive)
        continue;
      if (IsPinned) {
        markLive(Read->second);
        continue;
      }
      ZGPUSymbolInfo Symbol;
      ZGPUSymbolInfo::readFromMDNode(Node, Symbol);
      if (Symbol.isPlaced())
        markLive(Read->second);
      else if (Symbol.Category == LGT_ATTRIBUTE || Symbol.Category == LGT_INTERPOLATED_VARYING)
        Removable.insert(Variable);
    }
  }
}

void DeadCode::findLiveInstructions(Function &F) {
  SmallVector<Instruction *, 64> Roots;
  size_t Count = 0;
  for (Instruction &I : instructions(F)) {
    ++Count;
    if (readsRegister(I)) {
      if (const GlobalVariable *Variable = getRegisterVariable(I))
        Inputs[getArrayName(*Variable)].Reads.push_back(&I);
      else
        Roots.push_back(&I);
    } else if (I.isTerminator() || I.isEHPad() || isa<DbgInfoIntrinsic>(I) ||
               ((I.mayWriteToMemory() || I.mayThrow()) && !isRemovableIntrinsicCall(&I) &&
                !isIdleKill(I))) {
      Roots.push_back(&I);
    }
  }
  Live.reserve(Count);
  for (Instruction *Root : Roots)
    markLive(Root);
  if (!Inputs.empty())
    markPinnedInputs(*F.getParent());
  while (!Worklist.empty()) {
    Instruction *I = Worklist.pop_back_val();
    if (!Inputs.empty() && readsRegister(*I))
      if (const GlobalVariable *Variable = getRegisterVariable(*I))
        markLive(Inputs[getArrayName(*Variable)]);
    for (Value *Operand : I->operands())
      if (auto *Def = dyn_cast<Instruction>(Operand))
        markLive(Def);
  }
}

bool DeadCode::runOnFunction(Function &F) {
  findLiveInstructions(F);
  SmallVector<Instruction *, 32> Dead;
  for (Instruction &I : instructions(F))
    if (!Live.count(&I)) {
      Dead.push_back(&I);
      if (readsRegister(I) && Removable.count(getRegisterVariable(I)))
        Unread.insert(getRegisterVariable(I));
    }
  for (Instruction *I : Dead)
    I->dropAllReferences();
  for (Instruction *I : Dead)
    I->eraseFromParent();
  release(Live);
  Inputs.clear();
  return !Dead.empty();
}

/// The lists of the module keep an empty place for an input that is gone.
bool DeadCode::doFinalization(Module &) {
  bool Changed = false;
  for (GlobalVariable *Variable : Unread) {
    Variable->removeDeadConstantUsers();
    if (Variable->use_empty()) {
      Variable->eraseFromParent();
      Changed = true;
    }
  }
  Unread.clear();
  Removable.clear();
  return Changed;
}

char DeadCode::ID = 0;
static PassEntry<DeadCode> Entry("gpu-adce", "Remove what nobody reads");

FunctionPass *createDeadCodePass() { return new DeadCode(); }

} // namespace zgpu
