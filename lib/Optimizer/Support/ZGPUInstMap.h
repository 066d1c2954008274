//===- ZGPUInstMap.h - The scalars that stand for a vector ----------------===//
//
// A vector lives in as many registers as it has elements, so the passes before
// selection carry it as so many values. The map knows them, and puts a vector together
// again where an instruction needs it whole:
//
//   %v = call <4 x float> @llvm.zgpu.fcreate.map4(float %a, float %b, float %c, float %d)
//
// A 64-bit integer is a vector of two words in the same way, for a map that is told so.
//
// A combine call says of values that they would like to be neighbours:
//
//   call void @llvm.zgpu.fcombine4.f32(float %a, float %b, float %c, float %d)
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_ZGPUINSTMAP_H
#define ZGPU_OPTIMIZER_SUPPORT_ZGPUINSTMAP_H

#include "Optimizer/Support/WideIntegers.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/IRBuilder.h"

namespace zgpu {

struct ZGPUInstMapEntry {
  llvm::SmallVector<llvm::Value *, 4> components; ///< empty while nobody has asked for them
  llvm::Value *vectorValue = nullptr;             ///< the whole; null while nobody has asked for it
};

class ZGPUInstMap {
public:
  explicit ZGPUInstMap(bool SplitsWideIntegers = false) : SplitsWideIntegers(SplitsWideIntegers) {}

  /// From now on Components stand for V. Whole is the same as a vector, when there is one.
  void setComponents(llvm::Value *V, llvm::ArrayRef<llvm::Value *> Components,
                     llvm::Value *Whole = nullptr);
  /// From now on Vector stands for V. It has V's components.
  void setVector(llvm::Value *V, llvm::Value *Vector);
  /// Does V have components that stand for it?
  bool isSplit(const llvm::Value *V) const;

  /// Element I of a vector; a scalar stands for all elements. Undefined elements are 0.
  llvm::Value *getComponent(llvm::Value *V, unsigned I);
  /// V as a value of its vector type.
  llvm::Value *getVector(llvm::Value *V);

private:
  /// The vector that V's components make, or V's own type when it has none.
  llvm::Type *getVectorType(const llvm::Value *V) const {
    return SplitsWideIntegers ? getEmulatedType(V->getType()) : V->getType();
  }
  llvm::Value *composeEntry(llvm::Value *V, llvm::ArrayRef<llvm::Value *> Components);
  void decomposeEntry(llvm::Value *V, ZGPUInstMapEntry &Entry);

  bool SplitsWideIntegers;
  llvm::DenseMap<llvm::Value *, ZGPUInstMapEntry> Entries;
};

/// The place behind the definition of V, and behind all PHIs when V is one.
llvm::Instruction *getPlaceBehind(llvm::Value *V, llvm::Function &F);

/// Combines neighbours, up to GroupSize of them in a call. ReadOnlyUniform marks the last, shorter
/// group.
void combineComponents(llvm::IRBuilderBase &B, llvm::ArrayRef<llvm::Value *> Components,
                       unsigned GroupSize, bool ReadOnlyUniform = false);

} // namespace zgpu

#endif
