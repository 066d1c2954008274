//===- IREmitter.h - The module that a front end fills ----------------------===//
//
// The lowest layer of the IR builder. It owns the module, knows the block into which
// instructions go, and gives each of them its source line and its floating-point flags.
// Front ends use it through CodeGenHelper.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_IREMITTER_H
#define ZCC_FRONTEND_BUILDER_IREMITTER_H

#include "Symbols/Updater/FloatPolicy.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/IR/InstrTypes.h"
#include "llvm/IR/Module.h"
#include <memory>
#include <vector>

namespace zcc {

/// Bits of the word in which the builder notes what a shader uses.
namespace ShaderFlag {
enum : uint32_t {
  HasTextureSample = 2,
  HasCall = 4,
  HasLoop = 0x10,
  HasPrecise = 32,
  HasInvariant = 64,
  HasAggregateAlloca = 128,
  EmitsInFunctions = 0x100, ///< a geometry shader its vertices
  FlushHalfDenormals = 512,
  FlushSingleDenormals = 1024,
  UsesBlockInfo = 0x800,
  HasLargeArgument = 0x1000,
  HasMemcpy = 0x2000,
  HasPreservedCondition = 0x4000,
  HasFogTexture = 0x8000,
  HasFogEnable = 0x10000,
  HasShortIntegers = 0x20000, ///< that aren't of medium precision
  HasHalves = 0x40000         ///< the same for floats
};
}

enum LoopHintKind : uint32_t {
  NoHint,
  HintUnroll,
  HintDontUnroll,
  HintMin, ///< from here on they have a value
  HintMax,
  HintMultiple,
  HintPeel,
  HintPartial
};
/// What the control of a loop says: the kind of the hint, and its value or NoLoopHintValue.
using LoopHint = std::pair<uint32_t, uint32_t>;
constexpr uint32_t NoLoopHintValue = ~0u;

/// The source line of instructions that have none.
constexpr uint32_t NoSourceLine = ~0u;

class IREmitter {
public:
  IREmitter(llvm::LLVMContext &Context, llvm::StringRef ModuleName, llvm::StringRef Triple,
            llvm::StringRef DataLayout);
  ~IREmitter();

  /// Marks the module with its kind of shader: 0 to 7 as in a pipeline, 8 ray generation, 9
  /// intersection, 10 any hit, 11 closest hit, 12 miss, 13 callable.
  void initLang(unsigned ShaderType);

  llvm::Module *getModule() const { return Module.get(); }
  llvm::LLVMContext &getContext() const { return Context; }
  /// From now on the module is the caller's.
  std::unique_ptr<llvm::Module> releaseModule();

  llvm::BasicBlock *getCurrentBlock() const { return CurrentBlock; }
  void setCurrentBlock(llvm::BasicBlock *Block) { CurrentBlock = Block; }

  /// A block in no function. It replaces the former one, which is deleted unless a function took
  /// it.
  llvm::BasicBlock *createDetachedBlock(const llvm::Twine &Name = "");
  llvm::BasicBlock *getDetachedBlock() const { return DetachedBlock.get(); }
  /// Leaves the block to the caller.
  llvm::BasicBlock *takeDetachedBlock() { return DetachedBlock.release(); }

  /// The list `zgpu.named_addrspace.bases`, made when the module has none.
  llvm::NamedMDNode *getNamedAddrSpaceList();

  // Instructions go before Before, else to the end of the current block, in front of its
  // terminator.
  llvm::Instruction *insertInstruction(llvm::Value *I, llvm::Instruction *Before = nullptr,
                                       PrecisionKind Precision = DefaultPrecision);
  llvm::Instruction *createBinaryOp(llvm::Instruction::BinaryOps Op, llvm::Value *L, llvm::Value *R,
                                    const llvm::Twine &Name = "",
                                    llvm::Instruction *Before = nullptr);
  llvm::Instruction *createCmp(llvm::CmpInst::Predicate Predicate, llvm::Value *L, llvm::Value *R,
                               const llvm::Twine &Name = "", llvm::Instruction *Before = nullptr);
  llvm::Instruction *createSelect(llvm::Value *Condition, llvm::Value *True, llvm::Value *False,
                                  const llvm::Twine &Name = "",
                                  llvm::Instruction *Before = nullptr);
  llvm::LoadInst *createLoad(llvm::Value *Pointer, const llvm::Twine &Name = "",
                             llvm::Instruction *Before = nullptr);
  /// An i1: is the float or half an infinity?
  llvm::Value *createIsInf(llvm::Value *V, llvm::Instruction *Before = nullptr);

  /// What a load or store may assume of its address.
  llvm::Align getAccessAlign(const llvm::Value *Pointer, llvm::Type *Ty) const;

  void setDebugLineInfo(llvm::Instruction *I) const;
  /// Notes in the shader's flags that an instruction is precise or invariant. All instructions come
  /// through here, and are counted.
  void applyPrecision(llvm::Instruction *I, PrecisionKind Precision);
  /// Gives the branch that closes a loop its node `llvm.loop`.
  void setLoopHints(llvm::Instruction *Branch, llvm::ArrayRef<LoopHint> Hints);

  FloatPolicy Policy;
  bool EmitDebugLines = false;
  llvm::MDNode *DebugScope = nullptr;
  std::vector<uint32_t> DebugLines{NoSourceLine}; ///< the last one is the current line
  uint32_t ShaderFlags = 0;                       ///< ShaderFlag
  uint64_t Cost = 0;                              ///< of all instructions so far

private:
  llvm::LLVMContext &Context;
  std::unique_ptr<llvm::Module> Module;
  std::unique_ptr<llvm::BasicBlock> DetachedBlock;
  llvm::BasicBlock *CurrentBlock = nullptr;
  llvm::NamedMDNode *NamedAddrSpaceList = nullptr;
};

} // namespace zcc

#endif
