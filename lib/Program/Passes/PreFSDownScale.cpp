//===- PreFSDownScale.cpp - Components that the fragment shader ignores ---===//
//
// The linker notes in the record of an output how many components the next stage reads.
// The others are neither written nor sent:
//
//   vec4 colour, read as vec2:
//   fset.reg(@colour, <4 x float> %c, 0, 4)   =>   fset.reg(@colour, <2 x float> %xy, 0, 2)
//
// The record says how many registers an output has, so the variable keeps its type.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolInfo.h"
#include "Program/Passes/Passes.h"
#include "Symbols/DriverSymbols.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

// A record whose output has more components than the next stage reads, together with all the
// writes to it. Record and writes have to shrink together, or they would disagree about the
// components that are sent.
struct WideOutput {
  MDNode *Node = nullptr;
  ZGPUSymbolInfo Info;
  SmallVector<CallInst *, 2> Writes;
  bool IsIndexed = false; ///< written at a component that isn't known
  uint32_t getUsedCount() const { return Info.UsedComponents; }
};

class PreFSDownScalePass : public ModulePass {
public:
  static char ID;
  PreFSDownScalePass() : ModulePass(ID) {}
  StringRef getPassName() const override { return "ZCC Downscale Pre PS Outputs"; }
  bool runOnModule(Module &M) override;
};

} // namespace

/// The outputs of which the next stage ignores something.
static MapVector<GlobalVariable *, WideOutput> findWideOutputs(Module &M) {
  // Walks in the order of insertion, so the changes follow the order of the records and not the
  // addresses of the variables.
  MapVector<GlobalVariable *, WideOutput> Outputs;
  if (NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsOutput))
    for (MDNode *Node : List->operands()) {
      WideOutput Output;
      ZGPUSymbolInfo::readFromMDNode(Node, Output.Info);
      Output.Node = Node;
      GlobalVariable *Global = Output.Info.Var;
      // Scalars, arrays and records without a variable give null here and stay as they are. So
      // does an output with a count of 0.
      auto *Vector = Global ? dyn_cast<FixedVectorType>(Global->getValueType()) : nullptr;
      if (Vector && Output.getUsedCount() && Output.getUsedCount() < Vector->getNumElements())
        Outputs[Global] = std::move(Output);
    }
  if (Outputs.empty())
    return Outputs;

  for (Function &F : M)
    for (Instruction &I : instructions(F)) {
      const unsigned ID = getIntrinsicID(&I);
      if (!Intrinsic::isRegisterWrite(ID))
        continue;
      auto &Write = cast<CallInst>(I);
      // A pointer that isn't based on a global variable gives null, which is never a key of the
      // map.
      auto Found =
          Outputs.find(dyn_cast<GlobalVariable>(Write.getArgOperand(0)->stripPointerCasts()));
      if (Found == Outputs.end())
        continue;
      Found->second.Writes.push_back(&Write);
      // One write at an unknown component marks the whole output, whatever its other writes look
      // like.
      Found->second.IsIndexed |= !isa<ConstantInt>(Write.getArgOperand(2));
    }
  return Outputs;
}

/// Lets a write keep its first Count components, from the output's component 0 on.
static void narrowWrite(CallInst &Write, uint32_t Count) {
  // The cast needs a constant component; the caller has already skipped outputs with IsIndexed
  // set.
  const uint64_t First = cast<ConstantInt>(Write.getArgOperand(2))->getZExtValue();
  Value *Written = Write.getArgOperand(1);
  auto *Old = dyn_cast<FixedVectorType>(Written->getType());
  const uint64_t Width = Old ? Old->getNumElements() : 1;
  // The write ends within what is read. With Count 2, a scalar at component 1 gives 1 + 1 <= 2 and
  // stays.
  if (First + Width <= Count)
    return;
  // The write crosses the limit. With Count 3, a vec3 from component 1 on keeps 3 - 1 = 2
  // components. A write that starts at Count or later gets no replacement and is only erased
  // below.
  if (First < Count) {
    const unsigned Kept = Count - First;
    // Old can't be null here: a scalar that starts below Count also ends there and has returned
    // above.
    const bool IsInteger = Old->getElementType()->isIntegerTy();
    unsigned ID = getIntrinsicID(&Write);
    IRBuilder<> Builder(&Write);
    Value *Rest = Builder.CreateExtractElement(Written, uint64_t(0));
    if (Kept == 1) {
      ID = IsInteger ? Intrinsic::zgpu_global_scalar_iset_reg
                     : Intrinsic::zgpu_global_scalar_fset_reg;
    } else {
      // Each of the Kept elements is filled below, so nothing undefined is left in the vector.
      Value *Vector = UndefValue::get(FixedVectorType::get(Old->getElementType(), Kept));
      Vector = Builder.CreateInsertElement(Vector, Rest, uint64_t(0));
      for (unsigned I = 1; I != Kept; ++I)
        Vector = Builder.CreateInsertElement(Vector, Builder.CreateExtractElement(Written, I), I);
      Rest = Vector;
    }
    Value *Pointer = Write.getArgOperand(0);
    // The first component stays the same and only the number of components changes. The new call
    // stands right before the old one, which keeps the order of writes to the same output.
    CallInst *New = Builder.CreateCall(
        Intrinsic::getDeclaration(Write.getModule(), ID, {Pointer->getType(), Rest->getType()}),
        {Pointer, Rest, Write.getArgOperand(2), Builder.getInt32(Kept)});
    New->copyMetadata(Write);
  }
  Write.eraseFromParent();
}

bool PreFSDownScalePass::runOnModule(Module &M) {
  constexpr unsigned FragmentShader = 1, ComponentMaskShift = 18, DataTypeCode = 4;
  if (getShaderLangFirstElement(&M) == FragmentShader)
    return false;
  bool HasChanged = false;
  for (auto &[Global, Output] : findWideOutputs(M)) {
    if (Output.IsIndexed)
      continue;
    const uint32_t Count = Output.getUsedCount();
    for (CallInst *Write : Output.Writes)
      narrowWrite(*Write, Count);
    Output.Info.ElementCount = Count;
    // The word is made anew with one mask bit for each component that is left. Count 2 gives (1 <<
    // 2) - 1 = 3, and 3 << 18 | 4 is 0xC0004.
    Output.Info.IdWord = DataTypeCode | ((1u << Count) - 1) << ComponentMaskShift;
    // Happens even if no write was found, since the record alone still announces too many
    // components.
    replaceInNamedLists(M, Output.Node, ZGPUSymbolInfo::writeToMDNode(M.getContext(), Output.Info));
    HasChanged = true;
  }
  return HasChanged;
}

char PreFSDownScalePass::ID = 0;
static PassEntry<PreFSDownScalePass> Entry("PreFSDownScalePass", "ZCC Downscale Pre PS Outputs");

ModulePass *createPreFSDownScalePass() { return new PreFSDownScalePass(); }

} // namespace zcc
