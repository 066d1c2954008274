//===- OutputsLast.cpp - A shader writes its outputs when it ends ---------===//
//
// Each component of an output has one register, which is written once, where the shader
// ends. Our front ends do that. Other modules write an output again, in branches and loops:
//
//   set.reg(@colour, %a, 0)               br %c, %bright, %end
//   br %c, %bright, %end                  bright:
//   bright:                          =>     br %end
//     set.reg(@colour, %b, 0)             end:
//     br %end                               %x = phi [ %a ], [ %b ]
//   end:                                    set.reg(@colour, %x, 0)
//
// This happens to an output of a vertex, evaluation or fragment shader when
//   1. all its users are writes in one function, of values with one width; and
//   2. a component is written twice, or one is written before the last block, such as in a loop,
//      of which later passes make copies.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/VectorLength.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Operator.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace llvm;

namespace zgpu {

/// No stage hands on more. An index becomes a choice for each one.
static constexpr unsigned MostComponents = 128;

namespace {

class Output {
public:
  Output(GlobalVariable &G, unsigned Count) : G(G), Count(Count), Written(Count) {}

  /// Finds the calls that name it. Returns whether it needs to become variables, and can.
  bool needsRewrite();
  Function &getFunction() const { return *Writes.front()->getFunction(); }
  /// Replaces the calls by a variable for each component, and writes these before End.
  void rewrite(Instruction &End, std::vector<AllocaInst *> &Variables);

private:
  bool findCalls(const Value &Name);
  bool haveOneWidth() const;
  void rewriteWrite(CallInst &Write) const;

  GlobalVariable &G;
  const unsigned Count; ///< components
  BitVector Written;
  SmallVector<CallInst *, 8> Writes;
  Type *ComponentTy = nullptr;
  SmallVector<AllocaInst *, 4> Slots;
};

class OutputsLast : public ModulePass {
public:
  static char ID;
  OutputsLast() : ModulePass(ID) {}
  StringRef getPassName() const override { return "Write outputs last"; }
  bool runOnModule(Module &M) override;
};

} // namespace

//===----------------------------------------------------------------------===//
// Which outputs
//===----------------------------------------------------------------------===//

bool Output::findCalls(const Value &Name) {
  for (const User *U : Name.users()) {
    auto *GEP = dyn_cast<GEPOperator>(U);
    if (isa<BitCastOperator>(U) || (GEP && GEP->hasAllZeroIndices())) {
      if (!findCalls(*U))
        return false;
      continue;
    }
    switch (getIntrinsicID(U)) {
    case Intrinsic::zgpu_global_fset_reg:
    case Intrinsic::zgpu_global_iset_reg:
    case Intrinsic::zgpu_global_scalar_fset_reg:
    case Intrinsic::zgpu_global_scalar_iset_reg:
      Writes.push_back(const_cast<CallInst *>(cast<CallInst>(U)));
      if (!isa<ConstantInt>(Writes.back()->getArgOperand(3)))
        return false;
      break;
    default:
      return false;
    }
  }
  return true;
}

/// How many components a call writes.
static unsigned getWrittenWidth(const CallInst &Write) {
  const uint64_t Count = cast<ConstantInt>(Write.getArgOperand(3))->getZExtValue();
  return std::min<uint64_t>(Count, getVectorLength(Write.getArgOperand(1)->getType()));
}

bool Output::haveOneWidth() const {
  constexpr unsigned RegisterBits = 32;
  const unsigned Bits = ComponentTy->getScalarSizeInBits();
  return Bits && Bits <= RegisterBits && all_of(Writes, [&](const CallInst *Write) {
           return Write->getFunction() == &getFunction() &&
                  Write->getArgOperand(1)->getType()->getScalarSizeInBits() == Bits;
         });
}

bool Output::needsRewrite() {
  if (!findCalls(G) || Writes.empty())
    return false;
  ComponentTy = Writes.front()->getArgOperand(1)->getType()->getScalarType();
  if (!haveOneWidth())
    return false;

  bool IsIndexed = false, IsWrittenAgain = false, IsWrittenEarly = false;
  for (const CallInst *Write : Writes) {
    IsWrittenEarly |= Write->getParent() != Writes.front()->getParent() ||
                      !isa<ReturnInst>(Write->getParent()->getTerminator());
    auto *First = dyn_cast<ConstantInt>(Write->getArgOperand(2));
    if (!First) {
      IsIndexed = true;
      continue;
    }
    const uint64_t Begin = std::min<uint64_t>(First->getZExtValue(), Count),
                   End = std::min<uint64_t>(Begin + getWrittenWidth(*Write), Count);
    for (uint64_t C = Begin; C != End; ++C) {
      IsWrittenAgain |= Written.test(C);
      Written.set(C);
    }
  }
  if (IsIndexed)
    Written.set();
  return IsWrittenEarly || (IsWrittenAgain && !IsIndexed);
}

//===----------------------------------------------------------------------===//
// Variables in place of calls
//===----------------------------------------------------------------------===//

/// The index of a component. Selection adds a number to an index by a call.
static Value *getIndex(IRBuilder<> &B, Value *Index) {
  if (getIntrinsicID(Index) != Intrinsic::zgpu_get_offset)
    return Index;
  auto *Sum = cast<CallInst>(Index);
  return B.CreateAdd(Sum->getArgOperand(0), Sum->getArgOperand(1));
}

void Output::rewriteWrite(CallInst &Write) const {
  IRBuilder<> B(&Write);
  Value *V = Write.getArgOperand(1), *Index = getIndex(B, Write.getArgOperand(2));
  for (unsigned I = 0, Width = getWrittenWidth(Write); I != Width; ++I) {
    Value *Component = V->getType()->isVectorTy() ? B.CreateExtractElement(V, I) : V;
    Component = B.CreateBitCast(Component, ComponentTy);
    for (unsigned C = I; C < Count; ++C) {
      Value *IsThis = B.CreateICmpEQ(Index, ConstantInt::get(Index->getType(), C - I));
      if (auto *Known = dyn_cast<ConstantInt>(IsThis)) {
        if (Known->isOne())
          B.CreateStore(Component, Slots[C]);
        continue;
      }
      Value *Old = B.CreateLoad(ComponentTy, Slots[C]);
      B.CreateStore(B.CreateSelect(IsThis, Component, Old), Slots[C]);
    }
  }
}

void Output::rewrite(Instruction &End, std::vector<AllocaInst *> &Variables) {
  IRBuilder<> AtStart(&*getFunction().getEntryBlock().getFirstInsertionPt()), AtEnd(&End);
  for (unsigned C = 0; C != Count; ++C)
    Slots.push_back(AtStart.CreateAlloca(ComponentTy));
  Variables.insert(Variables.end(), Slots.begin(), Slots.end());

  for_each(Writes, [this](CallInst *Write) { rewriteWrite(*Write); });

  Type *PointerTy = PointerType::get(ComponentTy, G.getAddressSpace());
  Function *Set =
      Intrinsic::getDeclaration(G.getParent(),
                                ComponentTy->isIntegerTy() ? Intrinsic::zgpu_global_scalar_iset_reg
                                                           : Intrinsic::zgpu_global_scalar_fset_reg,
                                {PointerTy, ComponentTy});
  for (unsigned C : Written.set_bits())
    AtEnd
        .CreateCall(Set,
                    {ConstantExpr::getBitCast(&G, PointerTy),
                     AtEnd.CreateLoad(ComponentTy, Slots[C]), AtEnd.getInt32(C), AtEnd.getInt32(1)})
        ->copyMetadata(*Writes.front());
  for (CallInst *Call : Writes)
    Call->eraseFromParent();
}

//===----------------------------------------------------------------------===//
// The module
//===----------------------------------------------------------------------===//

/// The last instruction of the only block that returns; null when the function never ends.
static Instruction *unifyReturns(Function &F) {
  SmallVector<ReturnInst *, 4> Returns;
  for (BasicBlock &BB : F)
    if (auto *Return = dyn_cast<ReturnInst>(BB.getTerminator()))
      Returns.push_back(Return);
  if (Returns.size() < 2)
    return Returns.empty() ? nullptr : Returns.front();
  BasicBlock *End = BasicBlock::Create(F.getContext(), "end", &F);
  for (ReturnInst *Return : Returns) {
    BranchInst::Create(End, Return);
    Return->eraseFromParent();
  }
  return ReturnInst::Create(F.getContext(), End);
}

bool OutputsLast::runOnModule(Module &M) {
  const unsigned Stage = getShaderLangFirstElement(&M);
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsOutput);
  if (!List || (Stage != ShaderType::Vertex && Stage != ShaderType::Fragment &&
                Stage != ShaderType::TessellationEvaluation))
    return false;
  if (isCalled(M, {Intrinsic::zgpu_endvs})) // it goes on behind its outputs, for tessellation
    return false;

  MapVector<Function *, std::vector<Output>> Outputs;
  SmallPtrSet<const GlobalVariable *, 16> Seen;
  for (const MDNode *Node : List->operands()) {
    ZGPUSymbolInfo Info;
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
    if (!Info.Var || Info.ElementCount > MostComponents || Info.Category == LGT_COLOR_OUTPUT ||
        !Seen.insert(Info.Var).second)
      continue;
    Output Found(*Info.Var, Info.ElementCount);
    if (Found.needsRewrite() && Found.getFunction().getReturnType()->isVoidTy())
      Outputs[&Found.getFunction()].push_back(std::move(Found));
  }

  for (auto &[F, List] : Outputs) {
    Instruction *End = unifyReturns(*F);
    if (!End)
      continue;
    std::vector<AllocaInst *> Variables;
    for (Output &O : List)
      O.rewrite(*End, Variables);
    DominatorTree DT(*F);
    PromoteMemToReg(Variables, DT);
  }
  return !Outputs.empty();
}

char OutputsLast::ID = 0;
static PassEntry<OutputsLast> Entry("OutputsLast", "Write outputs last");

ModulePass *createOutputsLast() { return new OutputsLast; }

} // namespace zgpu
