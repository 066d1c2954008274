//===- PreloadState.h - What the steps of the preload share ---------------===//
//
// The module's rules and budgets, the function at hand with its analyses, and the lists
// that one step leaves for another.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_PRELOAD_PRELOADSTATE_H
#define ZGPU_BACKEND_PREPARATION_PRELOAD_PRELOADSTATE_H

#include "Analysis/UniformityAnalysis.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include <optional>

namespace llvm {
class PostDominatorTree;
class ScalarEvolution;
} // namespace llvm

namespace zgpu {

/// The buffer in which stages share constants, and Vulkan's push constants.
constexpr unsigned SharedConstantsSlot = 19;
/// The first component of the registers that stages share.
constexpr unsigned SharedConstBeginReg = 2016;
/// Components of a constant register, which is a row of a buffer.
constexpr unsigned RowComponents = 4;

/// A call of `llvm.zgpu.ldc`, which counts rows, or `llvm.zgpu.scalar.ldc`, which counts
/// components.
class ConstantLoad {
public:
  static bool isa(const llvm::Instruction &I);
  explicit ConstantLoad(const llvm::CallInst &Call) : Call(Call) {}

  bool isScalar() const;
  bool hasSlot() const { return !(getFlags() & 1); }
  /// Of the buffer, in bytes, in the form in which ranges of it are given.
  uint32_t getDeclaredSize() const { return getFlags() >> 1 & 0x1FFFF; }
  /// The heap of the buffer's descriptor; -1 when it has a slot of its own.
  int32_t getHeap() const { return getKnown(1).getSExtValue(); }
  llvm::Value *getBuffer() const { return Call.getArgOperand(2); }
  llvm::Value *getIndex() const { return Call.getArgOperand(3); }
  const llvm::ConstantInt *getStaticIndex() const { return getNumber(3); }
  /// The row of a static index.
  uint32_t getStaticRow() const {
    return getStaticIndex()->getZExtValue() / (isScalar() ? RowComponents : 1);
  }
  /// Words that don't begin a row can end in the next one.
  uint32_t getLastStaticRow() const;
  /// Computed rows of a descriptor's buffer count from the start of the part that the shader
  /// indexes, numbers from the start of the buffer. This is what Row is when it has become a
  /// number.
  llvm::Value *fromBufferStart(llvm::Value *Row) const;
  /// Bytes of the buffer that an index can reach: where they start, and their end or size.
  const llvm::ConstantInt *getRangeStart() const { return getNumber(4); }
  const llvm::ConstantInt *getRangeEnd() const { return getNumber(5); }

private:
  uint32_t getFlags() const { return getKnown(0).getZExtValue(); }
  const llvm::ConstantInt &getKnown(unsigned Argument) const {
    const llvm::ConstantInt *Number = getNumber(Argument);
    assert(Number && "the flags and the heap of a constant load must be numbers");
    return *Number;
  }
  const llvm::ConstantInt *getNumber(unsigned Argument) const {
    return llvm::dyn_cast<llvm::ConstantInt>(Call.getArgOperand(Argument));
  }

  const llvm::CallInst &Call;
};

struct PreloadState {
  PreloadState(llvm::Module &M, const ZGPUTargetMachine &TM);

  //===--- The module -----------------------------------------------------===//

  llvm::Module &M;
  const ZGPUTargetMachine &TM;
  const CompileOptions &Options;
  ConstSlotCursor &Cursor;

  const unsigned Stage, Language;
  const bool IsKernelModule;
  const bool IsComputeKind; ///< languages of modules that others have made
  const bool IsGraphicsKind;
  bool preloadsBuffers() const { return IsComputeKind || IsGraphicsKind; }

  const unsigned Unit;          ///< components: constant buffers are cut into pieces of this size
  unsigned ConstComponents = 0; ///< that the module may use
  unsigned ConstLimit = 0;      ///< for preloads, in components
  bool SharesDrawConstants;     ///< a binning shader: the driver sets up what the drawing one uses
  bool HasSharedConstants;
  bool CachesIndexedBuffers = false;
  bool MarksUniformLoads;
  bool IsPromotionOff;
  bool AllowsPreamble;
  llvm::SmallPtrSet<const llvm::Value *, 16> ConstantSymbols;

  unsigned UniformLoadBudget = 0;      ///< loads that differ between waves
  unsigned LowestSharedOffset = Unset; ///< in rows
  uint32_t PromotableSlots = 0xFFFFF;  ///< buffers that nobody needs in memory
  unsigned NumComponentsLeft = 0;      ///< that loads from memory read

  /// Is a buffer copied into registers by the preamble, not by the driver?
  bool loadsInPreamble(bool IsBindless) const;
  bool usesPreambleLoads() const {
    return Options.EnableLegacyCBPreloadViaPreamble || Options.EnableBindlessCBPreloadViaPreamble;
  }

  /// Numbers values in the order in which they are seen, from 1 on.
  unsigned getValueNumber(const llvm::Value *V) {
    return ValueNumbers.try_emplace(V, ValueNumbers.size() + 1).first->second;
  }

  //===--- The function ---------------------------------------------------===//

  void beginFunction(llvm::Function &Function);

  llvm::Function *F = nullptr;
  // Null when the function doesn't need them.
  UniformityAnalysis *Uniformity = nullptr;
  const llvm::PostDominatorTree *PostDominators = nullptr;
  const llvm::LoopInfo *Loops = nullptr;
  llvm::ScalarEvolution *Evolution = nullptr;
  /// Makes both when the function doesn't have them yet.
  const llvm::LoopInfo &getLoops();

  /// Made for the preamble, which gets copies; the originals then go.
  llvm::SmallSetVector<llvm::Instruction *, 8> PreambleInserts;
  std::vector<llvm::CallInst *> ConstantLoads, SharedConstantReads, ReadOnlyLoads;
  /// Constant loads that must stay.
  llvm::SmallPtrSet<const llvm::CallInst *, 8> NonPromotableLoads;
  bool HadSharedConstantReads = false; ///< before they were replaced

  //===--- Helpers --------------------------------------------------------===//

  llvm::ConstantInt *getInt(uint32_t N) const { return llvm::ConstantInt::get(Int32, N); }
  /// A node {i32 0}.
  void mark(llvm::Instruction &I, llvm::StringRef Name) const;
  void setPerShaderUniform(llvm::Value &V) {
    if (Uniformity)
      Uniformity->setPerShaderUniform(&V);
  }
  void erase(llvm::Instruction &I) {
    if (Uniformity)
      Uniformity->forget(&I);
    I.eraseFromParent();
  }

private:
  struct LoopAnalyses;
  std::shared_ptr<LoopAnalyses> OwnAnalyses;

  void reserveConstants();
  void reserveDrawConstants();

  llvm::IntegerType *Int32;
  llvm::DenseMap<const llvm::Value *, unsigned> ValueNumbers;
};

} // namespace zgpu

#endif
