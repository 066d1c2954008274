//===- MultiViewExpansion.cpp - Positions for all views in one run --------===//
//
// The hardware can take several positions from one run of a vertex shader. The shader's code
// becomes a loop over the views:
//
//   position = m[view] * p;   =>   for (view = 0; view < 2; ++view) position[view] = m[view] * p;
//   uv = a;                        uv = a;
//
// Two ways: outputs that depend on the view get a place for each view, too, when the request and
// the program allow it (PerViewVaryings.cpp). Otherwise only the position may depend on it:
//
//   1. the stage isn't a geometry shader;
//   2. all positions fit beside the other outputs;
//   3. no other output depends on the view, or on something that must not happen twice.
//
//===----------------------------------------------------------------------===//

#include "Analysis/ControlDependency.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Semantics.h"
#include "Foundation/SymbolInfo.h"
#include "Foundation/SymbolLookups.h"
#include "Program/Passes/Passes.h"
#include "Program/Passes/ViewExpansion.h"
#include "Symbols/Updater/ModuleUpdaterHelper.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

//===----------------------------------------------------------------------===//
// The loop
//===----------------------------------------------------------------------===//

ViewLoop::ViewLoop(Function &Main, unsigned NumViews) {
  Latch = getReturnBlock(Main);
  Exit = Latch->splitBasicBlock(Latch->getTerminator());
  Preheader = &Main.getEntryBlock();
  Body = Preheader->splitBasicBlock(Preheader->begin());
  if (Latch == Preheader)
    Latch = Body;

  IRBuilder<> Builder(&Body->front());
  View = Builder.CreatePHI(Builder.getInt32Ty(), 2, "view");
  Builder.SetInsertPoint(Latch->getTerminator());
  Value *Next = Builder.CreateAdd(View, Builder.getInt32(1));
  End = cast<Instruction>(Next);
  Builder.CreateCondBr(Builder.CreateICmpULT(Next, Builder.getInt32(NumViews)), Body, Exit);
  Latch->getTerminator()->eraseFromParent();
  View->addIncoming(Builder.getInt32(0), Preheader);
  View->addIncoming(Next, Latch);
}

void ViewLoop::keepInputsAndOutputsOutside(const GlobalVariable *PerView) {
  SmallVector<Instruction *, 32> Once, AtEnd;
  for (Instruction &I : instructions(*Preheader->getParent()))
    if (isa<AllocaInst>(I) || (I.getParent() == Body && isInputRead(&I)))
      Once.push_back(&I);
    else if (I.getParent() == Latch && isOutputWrite(&I) &&
             (!PerView || getWrittenOutput(&I) != PerView))
      AtEnd.push_back(&I);
  for (Instruction *I : Once)
    I->moveBefore(Preheader->getTerminator());
  for (Instruction *I : AtEnd)
    I->moveBefore(Exit->getTerminator());
}

bool isInputRead(const Value *Call) { return Intrinsic::isRegisterRead(getIntrinsicID(Call)); }

bool isOutputWrite(const Value *Call) { return Intrinsic::isRegisterWrite(getIntrinsicID(Call)); }

GlobalVariable *getWrittenOutput(const Value *Call) {
  return isOutputWrite(Call)
             ? dyn_cast<GlobalVariable>(cast<CallInst>(Call)->getArgOperand(0)->stripPointerCasts())
             : nullptr;
}

//===----------------------------------------------------------------------===//
// What depends on the view
//===----------------------------------------------------------------------===//

ViewDependence::ViewDependence(Function &Main, const CtrlDepGraph &Branches)
    : Main(Main), Branches(Branches),
      Bases(Main.getParent()->getNamedMetadata(ModuleName::NamedAddrspaceBases)) {
  const Module &M = *Main.getParent();
  if (const NamedMDNode *Inputs = M.getNamedMetadata(ModuleName::SymbolsInput)) {
    ViewInput = findSymbolGlobalById(Inputs, Semantic::ViewId);
    for (const MDNode *Node : Inputs->operands())
      Constants.insert(getListedVariable(Node));
  }
  if (const NamedMDNode *Uniforms = M.getNamedMetadata(ModuleName::CbLocations))
    for (const MDNode *Node : Uniforms->operands())
      Constants.insert(getListedVariable(Node));
  Constants.erase(nullptr);
  if (ViewInput)
    for (Instruction &I : instructions(Main))
      if (isa<LoadInst>(I) && getAccessedBase(I, Bases) == ViewInput)
        ViewLoads.push_back(cast<LoadInst>(&I));
}

/// Does the instruction read memory that can change, or change it?
bool ViewDependence::isReadOnce(const Instruction &I) const {
  if (isa<LoadInst>(I))
    return Bases && isNamedAddressSpace(cast<LoadInst>(I).getPointerAddressSpace()) &&
           !Constants.contains(getAccessedBase(I, Bases));
  if (I.isAtomic())
    return true;
  unsigned ID = getIntrinsicID(&I);
  return ID == Intrinsic::zgpu_load_uav || ID == Intrinsic::zgpu_image_load ||
         hasTrait(ID, Intrinsic::Atomic);
}

bool ViewDependence::differs(ArrayRef<Value *> Values) const {
  SmallVector<Value *, 32> Worklist(Values.begin(), Values.end());
  SmallPtrSet<Value *, 32> Visited(Values.begin(), Values.end());
  auto Add = [&](Value *V) {
    if (isa<Instruction>(V) && Visited.insert(V).second)
      Worklist.push_back(V);
  };
  while (!Worklist.empty()) {
    auto *I = dyn_cast<Instruction>(Worklist.pop_back_val());
    if (!I || isInputRead(I))
      continue;
    if (is_contained(ViewLoads, I) || isReadOnce(*I))
      return true;
    for (Value *Operand : I->operands())
      Add(Operand);
    // Which value a PHI takes is up to the branches, and what a variable holds to its stores.
    if (auto *Phi = dyn_cast<PHINode>(I))
      for (BasicBlock *From : Phi->blocks())
        if (BasicBlock *Branch = Branches.getControllingBlock(From))
          Add(Branch->getTerminator());
    if (isa<AllocaInst, GetElementPtrInst, BitCastInst>(I))
      for (User *U : I->users())
        if (isa<StoreInst, GetElementPtrInst, BitCastInst>(U))
          Add(U);
  }
  return false;
}

bool fitsViewLimit(const Module &M, uint32_t NumViews) {
  uint32_t Limit = getChipValue(ChipValue::ZV_MAX_EXPANDED_VIEWS);
  const NamedMDNode *Outputs = M.getNamedMetadata(ModuleName::SymbolsOutput);
  if (Outputs && getTargetFeatureFlag(ChipFlag::ZF_OUTPUTS_LOWER_VIEW_LIMIT)) {
    auto Has = [&](uint32_t Id) { return findSymbolGlobalById(Outputs, Id) != nullptr; };
    Limit -= Has(Semantic::Layer) || Has(Semantic::Viewport);
    Limit -= Has(Semantic::ClipCullVector0);
    Limit -= Has(Semantic::ClipCullVector1);
  }
  return NumViews <= Limit;
}

//===----------------------------------------------------------------------===//
// Only the position
//===----------------------------------------------------------------------===//

namespace {

struct OutputRecord {
  MDNode *Node;
  ZGPUSymbolInfo Info;
};

class MultiViewExpansion : public ModulePass {
public:
  static char ID;
  explicit MultiViewExpansion(ViewExpansionOptions Options = {})
      : ModulePass(ID), Options(Options) {}
  StringRef getPassName() const override { return "MultiView Expansion Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.addRequired<CtrlDepGraph>(); }
  bool runOnModule(Module &M) override;

private:
  ViewExpansionOptions Options;
};

} // namespace

static SmallVector<OutputRecord, 16> collectOutputs(Module &M) {
  NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsOutput);
  assert(List && "Cannot get output symbols!");
  SmallVector<OutputRecord, 16> Outputs;
  for (MDNode *Node : List->operands()) {
    OutputRecord Output{Node, {}};
    ZGPUSymbolInfo::readFromMDNode(Node, Output.Info);
    if (Output.Info.Var)
      Outputs.push_back(std::move(Output));
  }
  return Outputs;
}

static bool canExpandPosition(const ViewDependence &Views, ArrayRef<OutputRecord> Outputs,
                              const ViewExpansionOptions &Options) {
  constexpr uint32_t MostOutputs = 32;
  Module &M = *Views.getMain().getParent();
  const bool HasPosition = any_of(Outputs, [](const OutputRecord &Output) {
    return Output.Info.getId() == Semantic::Position &&
           findRegisterSetCall(Output.Info.Var) != nullptr;
  });
  if (Options.IsGeometryStage || !HasPosition || !fitsViewLimit(M, Options.NumViews))
    return false;
  if (Outputs.size() > 1 && Options.NumViews + Outputs.size() - 1 > MostOutputs)
    return false;
  if (Views.getViewLoads().empty())
    return true;
  SmallVector<Value *, 32> Written;
  for (Instruction &I : *getReturnBlock(Views.getMain()))
    if (GlobalVariable *Output = getWrittenOutput(&I))
      if (none_of(Outputs, [&](const OutputRecord &Record) {
            return Record.Info.Var == Output && Record.Info.getId() == Semantic::Position;
          }))
        Written.push_back(cast<CallInst>(I).getArgOperand(1));
  return !Views.differs(Written);
}

static void expandPosition(const ViewDependence &Views, ArrayRef<OutputRecord> Outputs,
                           ViewSet Set) {
  Function &Main = Views.getMain();
  Module &M = *Main.getParent();
  LLVMContext &C = M.getContext();
  const OutputRecord &Position = *find_if(Outputs, [](const OutputRecord &Output) {
    return Output.Info.getId() == Semantic::Position;
  });
  GlobalVariable *position = Position.Info.Var;
  auto *Vector = FixedVectorType::get(Type::getFloatTy(C), 4);

  // A place for each position. What lay behind the first one moves on.
  SmallVector<GlobalVariable *, 4> Positions;
  NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsOutput);
  for (uint32_t View = 0; View != Set.Count; ++View) {
    auto *Global = new GlobalVariable(M, Vector, false, GlobalValue::ExternalLinkage, nullptr,
                                      "gl_Position[" + Twine(View) + "]", nullptr,
                                      GlobalValue::NotThreadLocal, position->getAddressSpace());
    Global->setAlignment(Align(16));
    Positions.push_back(Global);
    ZGPUSymbolInfo Info = Position.Info;
    Info.Var = Global;
    Info.IdWord = (Info.IdWord & ~0xFF00u) | Semantic::ViewPosition << 8;
    Info.LocationWord += 4 * View;
    List->addOperand(ZGPUSymbolInfo::writeToMDNode(C, Info));
  }
  for (OutputRecord Output : Outputs)
    if (Output.Info.getId() == Semantic::PointSize ||
        Output.Info.getId() == Semantic::ShadingRate) {
      Output.Info.LocationWord += 4 * (Set.Count - 1);
      replaceInNamedLists(M, Output.Node, ZGPUSymbolInfo::writeToMDNode(C, Output.Info));
    }

  ViewLoop Loop(Main, Set.Count);
  CallInst *setRegOfPosition = nullptr;
  for (Instruction &I : *Loop.Latch)
    if (getWrittenOutput(&I) == position)
      setRegOfPosition = cast<CallInst>(&I);
  assert(setRegOfPosition && "setRegOfPosition is Null!");
  Loop.keepInputsAndOutputsOutside(position);

  auto *Array = ArrayType::get(Vector, Set.Count);
  IRBuilder<> Builder(Loop.Preheader->getTerminator());
  Value *Memory = Builder.CreateAlloca(Array);
  auto GetElement = [&](Value *View) {
    return Builder.CreateInBoundsGEP(Array, Memory, {Builder.getInt32(0), View});
  };
  Builder.SetInsertPoint(Loop.End);
  Builder.CreateStore(setRegOfPosition->getArgOperand(1), GetElement(Loop.View));
  Builder.SetInsertPoint(Loop.Exit->getTerminator());
  Function *Set4 =
      Intrinsic::getDeclaration(&M, Intrinsic::zgpu_global_fset_reg, {position->getType(), Vector});
  for (uint32_t View = 0; View != Set.Count; ++View) {
    Value *V =
        Set.contains(View)
            ? static_cast<Value *>(Builder.CreateLoad(Vector, GetElement(Builder.getInt32(View))))
            : Constant::getNullValue(Vector);
    CallInst *Write =
        Builder.CreateCall(Set4, {Positions[View], V, Builder.getInt32(0), Builder.getInt32(4)});
    Write->copyMetadata(*setRegOfPosition);
    Write->setDoesNotThrow();
  }
  for (LoadInst *Load : Views.getViewLoads()) {
    Load->replaceAllUsesWith(Loop.View);
    Load->eraseFromParent();
  }
  setRegOfPosition->eraseFromParent();
  eraseGlobal(position);
  if (GlobalVariable *Input = Views.getViewInput())
    eraseGlobal(Input);
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

bool MultiViewExpansion::runOnModule(Module &M) {
  Function *Main = M.getFunction(ModuleName::Main);
  assert(Main && !Main->isDeclaration() && "function 'main' should be available");
  if (!Options.NumViews)
    return false;
  const ViewSet Set{Options.NumViews, Options.ViewMask};
  ViewDependence Views(*Main, getAnalysis<CtrlDepGraph>(*Main));
  if (!Options.WithVaryings || !Options.IsVertexToFragment ||
      !expandVaryingsPerView(Views, Options.Fragment, Set)) {
    SmallVector<OutputRecord, 16> Outputs = collectOutputs(M);
    if (!canExpandPosition(Views, Outputs, Options))
      return false;
    expandPosition(Views, Outputs, Set);
  }
  M.getOrInsertNamedMetadata(ModuleName::EnableMulitplePosition);
  return true;
}

char MultiViewExpansion::ID = 0;
static PassEntry<MultiViewExpansion> Entry("multiviewexpansion",
                                           "multiview expansion optimization");

ModulePass *createMultiViewExpansionPass(const ViewExpansionOptions &Options) {
  return new MultiViewExpansion(Options);
}

} // namespace zcc
