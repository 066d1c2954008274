//===- ViewExpansion.h - One run of a shader for several views ------------===//
//
// A vertex or mesh shader computes one view at a time. To draw several at once its code
// becomes the body of a loop whose counter is the number of the view.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_PASSES_VIEWEXPANSION_H
#define ZCC_PROGRAM_PASSES_VIEWEXPANSION_H

#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {
class CtrlDepGraph;
}

namespace zcc {

/// `main` as a loop:  Preheader -> Body ... Latch -> Body or Exit
struct ViewLoop {
  llvm::BasicBlock *Preheader, *Body, *Latch, *Exit;
  llvm::PHINode *View;
  llvm::Instruction *End; ///< the last thing that an iteration does goes in front of it

  /// Main must return in one block only.
  ViewLoop(llvm::Function &Main, unsigned NumViews);
  /// Reads inputs once before the first view, and writes outputs once after the last one; but not
  /// PerView, which each view writes for itself.
  void keepInputsAndOutputsOutside(const llvm::GlobalVariable *PerView = nullptr);
};

/// Does the call read inputs from registers, or write outputs to them?
bool isInputRead(const llvm::Value *Call);
bool isOutputWrite(const llvm::Value *Call);
/// The output that a call writes.
llvm::GlobalVariable *getWrittenOutput(const llvm::Value *Call);

/// Views for which positions are computed; the others get none.
struct ViewSet {
  uint32_t Count = 0;
  uint32_t Mask = ~0u;
  bool contains(uint32_t View) const { return View >= 32 || Mask >> View & 1; }
};

/// What differs between the views of a shader.
class ViewDependence {
public:
  ViewDependence(llvm::Function &Main, const zgpu::CtrlDepGraph &Branches);

  /// The input with the view's number; null when the shader has none.
  llvm::GlobalVariable *getViewInput() const { return ViewInput; }
  llvm::ArrayRef<llvm::LoadInst *> getViewLoads() const { return ViewLoads; }
  llvm::Function &getMain() const { return Main; }
  /// False when all views compute the same values, and computing them again does no harm.
  bool differs(llvm::ArrayRef<llvm::Value *> Values) const;

private:
  bool isReadOnce(const llvm::Instruction &I) const;

  llvm::Function &Main;
  const zgpu::CtrlDepGraph &Branches;
  const llvm::NamedMDNode *Bases;
  llvm::GlobalVariable *ViewInput = nullptr;
  llvm::SmallVector<llvm::LoadInst *, 2> ViewLoads;
  llvm::SmallPtrSet<const llvm::GlobalVariable *, 32> Constants; ///< same for each run
};

/// Gives every output that depends on the view a variable for each view, and moves the fragment
/// shader's inputs to where they are then. Fragment can be null. False when the shader doesn't
/// allow it; then nothing has changed.
bool expandVaryingsPerView(const ViewDependence &Views, llvm::Module *Fragment, ViewSet Set);

/// Can the hardware take this many positions beside the shader's other outputs?
bool fitsViewLimit(const llvm::Module &M, uint32_t NumViews);

} // namespace zcc

#endif
