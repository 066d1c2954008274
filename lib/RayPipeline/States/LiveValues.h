//===- LiveValues.h - What a shader still needs when it goes on ------------===//

#ifndef ZCC_RAYPIPELINE_STATES_LIVEVALUES_H
#define ZCC_RAYPIPELINE_STATES_LIVEVALUES_H

#include "RayPipeline/States/StateFunctions.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"

namespace zcc {

/// A call that waits for another shader. It ends its block; After is where the shader goes on.
struct RayWait {
  llvm::CallInst *Call;
  llvm::BasicBlock *After;
  llvm::SetVector<llvm::Instruction *> Live = {}; ///< values from before that are used behind it
};

/// Local arrays that must survive a wait get a place in the frame.
void moveVariablesToFrame(llvm::Function &Main, llvm::ArrayRef<RayWait> Waits, RayFrame &Frame);
void findLiveValues(llvm::Function &Main, llvm::MutableArrayRef<RayWait> Waits);

/// Carries live values across the waits: what can be computed again is, and the rest goes through
/// the frame. Each value then has several definitions, which fixUses() brings to their uses when
/// the function has been cut.
class ValueKeeper {
public:
  explicit ValueKeeper(RayFrame &Frame) : Frame(Frame) {}

  void keep(RayWait &Wait);
  void fixUses();

private:
  class Resumption;
  uint32_t getPlace(const llvm::Instruction &V, llvm::Type *Stored);

  RayFrame &Frame;
  llvm::DenseMap<const llvm::Instruction *, uint32_t> Places;
  /// The value in each block that begins behind a wait.
  llvm::MapVector<llvm::Instruction *, llvm::DenseMap<llvm::BasicBlock *, llvm::Value *>> Versions;
};

} // namespace zcc

#endif
