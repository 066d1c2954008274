//===- ExpandMeshViews.cpp - A mesh shader runs once for each view --------===//
//
// A work group makes the vertices and primitives of all views, one view after the other: its code
// becomes a loop, and each output learns for which view it is.
//
//   set.mesh.attr(@colour, %c, ..., 0)    =>    set.mesh.attr(@colour, %c, ..., %view)
//
// A shader that never asks for its view stays as it is. It writes nothing then, since the call that
// says how many vertices there are asks for it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Foundation/Semantics.h"
#include "Program/Mesh/Passes.h"
#include "Program/Passes/ViewExpansion.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

namespace {

class MeshMultiViewExpansion : public ModulePass {
public:
  static char ID;
  explicit MeshMultiViewExpansion(uint32_t NumViews = 0) : ModulePass(ID), NumViews(NumViews) {}
  StringRef getPassName() const override { return "Mesh MultiView Expansion Pass"; }
  bool runOnModule(Module &M) override;

private:
  uint32_t NumViews;
};

/// Which outputs have a copy for each view.
struct PerViewOutputs {
  explicit PerViewOutputs(const Module &M)
      : VertexAttributes(M.getModuleFlag(ModuleName::MsHasViewDependentVertAttr)),
        PrimitiveAttributes(M.getModuleFlag(ModuleName::MsHasViewDependentPrimAttr)),
        Indices(M.getModuleFlag(ModuleName::MsHasViewDependentIndexBuf)),
        Visibility(M.getModuleFlag(ModuleName::MsHasViewDependentVisStream)) {}

  /// The operand for the view; nothing when the call writes the same for all.
  std::optional<unsigned> getViewOperand(const CallInst &Call) const;

  bool VertexAttributes, PrimitiveAttributes, Indices, Visibility;
};

} // namespace

std::optional<unsigned> PerViewOutputs::getViewOperand(const CallInst &Call) const {
  constexpr uint64_t Cull = 218;
  auto If = [](bool IsPerView, unsigned Operand) {
    return IsPerView ? std::optional<unsigned>(Operand) : std::nullopt;
  };
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_set_mesh_attr: {
    auto *OfVertex = dyn_cast<ConstantInt>(Call.getArgOperand(6));
    return If(OfVertex && OfVertex->isZero() ? PrimitiveAttributes : VertexAttributes, 7);
  }
  case Intrinsic::zgpu_mesh_emit_indices:
    return If(Indices, 5);
  case Intrinsic::zgpu_set_mesh_special_attr: {
    auto *Kind = dyn_cast<ConstantInt>(Call.getArgOperand(0));
    return If(Kind && (Kind->getZExtValue() == Cull ? Visibility : Indices), 4);
  }
  default:
    return std::nullopt;
  }
}

bool MeshMultiViewExpansion::runOnModule(Module &M) {
  Function *Main = M.getFunction(ModuleName::Main);
  assert(Main && !Main->isDeclaration() && "function 'main' should be available");
  const PerViewOutputs PerView(M);
  SmallVector<CallInst *, 2> ViewReads;
  SmallVector<std::pair<CallInst *, unsigned>, 16> Outputs;
  for (Instruction &I : instructions(*Main)) {
    auto *Call = dyn_cast<CallInst>(&I);
    if (!Call)
      continue;
    auto *Code = getIntrinsicID(Call) == Intrinsic::zgpu_iget_system_semantic
                     ? dyn_cast<ConstantInt>(Call->getArgOperand(0))
                     : nullptr;
    if (Code && Code->equalsInt(Semantic::ViewId))
      ViewReads.push_back(Call);
    else if (std::optional<unsigned> Operand = PerView.getViewOperand(*Call))
      Outputs.emplace_back(Call, *Operand);
  }
  if (ViewReads.empty() || !NumViews)
    return false;

  ViewLoop Loop(*Main, NumViews);
  Loop.keepInputsAndOutputsOutside();

  // The next view uses the same shared memory.
  constexpr uint32_t Execution = 1;
  IRBuilder<> Builder(Loop.Latch->getTerminator());
  Sync Fence;
  Fence.Scope = MemoryScope::SingleThread;
  Fence.MemoryTypes = MemoryType::WorkGroup;
  Builder.CreateFence(AtomicOrdering::AcquireRelease, encodeSync(M.getContext(), Fence));
  CallInst *Wait = Builder.CreateCall(Intrinsic::getDeclaration(&M, Intrinsic::tessaly_barrier),
                                      Builder.getInt32(Execution));
  Wait->setConvergent(); // or each branch of the shader gets one of its own
  Wait->addFnAttr(Attribute::NoMerge);

  for (auto [Call, Operand] : Outputs)
    Call->setArgOperand(Operand, Loop.View);
  for (CallInst *Read : ViewReads) {
    Read->replaceAllUsesWith(Loop.View);
    Read->eraseFromParent();
  }
  return true;
}

char MeshMultiViewExpansion::ID = 0;
static PassEntry<MeshMultiViewExpansion> Entry("MeshMultiViewExpansion",
                                               "Mesh MultiView Expansion");

ModulePass *createMeshMultiViewExpansionPass(uint32_t NumViews) {
  return new MeshMultiViewExpansion(NumViews);
}

} // namespace zcc
