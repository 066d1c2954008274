//===- CodeGenHelper.h - The IR builder of both front ends ------------------===//
//
// GLSL and SPIR-V say the same things in different words. Both build a shader's module
// with a CodeGenHelper: they declare symbols, get operands for them, combine operands,
// and close the shader.
//
//   CodeGenHelper Builder(Setup, "shader");
//   Builder.mSymbolManager = &Symbols;
//   Builder.createFunction("main", Builder.mVoidTy, {}, {}, true);
//   ...
//   generateAssignment(Builder, Colour, generateBinaryOperator(Builder, A, B, EOpMul));
//   ...
//   finalizeShader(Builder, Symbols);
//   emitShaderMetaInfo(Builder, OutputSlots, Views);
//
// The class makes operands, instructions, blocks and functions. What a shading language
// can say is made of these by free functions, with a header for each subject: the README
// lists them. What they must remember has its place in BuilderState.h.
//
// Operations append to the current block, in front of its terminator when it has one;
// those that take an instruction Before go there instead. Operands belong to the
// builder, and so does the module until releaseModule.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_CODEGENHELPER_H
#define ZCC_FRONTEND_BUILDER_CODEGENHELPER_H

#include "Foundation/IRExtensions.h"
#include "Frontend/Builder/BuilderState.h"
#include "Frontend/Builder/IREmitter.h"
#include "Frontend/Builder/Operators.h"
#include "Frontend/Builder/StageLayouts.h"
#include "Symbols/SymbolManager.h"
#include "Symbols/TypeManager.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Support/Allocator.h"

namespace zcc {

struct CompileData;
struct StageOptions;
class DebugInfoSetup;
class ModuleUpdaterHelper;
class RTCodeGenHelper;

/// What the builder must know of the shader and of the compile.
struct ShaderSetup {
  llvm::LLVMContext &Context;
  CompileData &Data;
  llvm::StringRef Triple, DataLayout;
  unsigned Type;       ///< ShaderType
  unsigned Stage;      ///< of the pipeline, 0 to 8
  bool IsVulkan;       ///< SPIR-V
  bool Mediump = true; ///< data of medium precision has 16 bits
  bool DebugInfo = false;
  /// What the driver allows: the words of `getShaderLimits`.
  llvm::ArrayRef<uint32_t> Limits = {};
};

class CodeGenHelper : public BuilderTypes,
                      public BlockState,
                      public MetaRecords,
                      public BuiltInState,
                      public PlacementState,
                      public MeshState,
                      public InterpolationState,
                      public InterfaceState,
                      public KillState {
public:
  CodeGenHelper(const ShaderSetup &Setup, llvm::StringRef ModuleName);
  ~CodeGenHelper();
  CodeGenHelper(const CodeGenHelper &) = delete;
  CodeGenHelper &operator=(const CodeGenHelper &) = delete;

  CompileData &getCompileData() const { return Data; }
  /// The options of the stage.
  const StageOptions &getStageOptions() const;
  unsigned getShaderStage() const { return Stage; }
  unsigned getShaderType() const { return mShaderType; }
  bool isVulkanShader() const { return IsVulkan; }
  uint32_t getShaderLimit(unsigned Word) const { return Word < Limits.size() ? Limits[Word] : 0; }

  llvm::Module *getModule() const { return mIREmitter.getModule(); }
  llvm::LLVMContext &getContext() const { return mIREmitter.getContext(); }
  ModuleUpdaterHelper &getModuleUpdater() const { return *mModuleUpdater; }
  /// Ends the debug information and hands the module over.
  std::unique_ptr<llvm::Module> releaseModule();

  IREmitter mIREmitter;
  unsigned mShaderType;                    ///< ShaderType
  SymbolManager *mSymbolManager = nullptr; ///< the front end's
  TypeManager *mTypeManager = nullptr;     ///< likewise; null for GLSL
  /// Integers are integers. Otherwise GLSL's int is a float.
  bool mBuiltinDeclMode = false;
  /// GLSL's integers have 32 bits whatever their precision. No GPU is faster with 16, and they
  /// would need a conversion beside each index and counter.
  bool mHasWideIntegers = false;
  uint32_t &mShaderFlags = mIREmitter.ShaderFlags; ///< ShaderFlag
  std::vector<uint32_t> &mDebugLineInfoStack = mIREmitter.DebugLines;
  bool mAltMathMode = false; ///< leaves out tests for the edges of a function's domain
  bool mBoundedEmit = false;
  unsigned mNumCopyLoops = 0; ///< loops that copy long arrays
  bool mUse64BitAddressing = false;
  std::unique_ptr<RTCodeGenHelper> mRTHelper; ///< of a shader with rays

  //===--- Operands ----------------------------------------------------------===//

  Operand *createOperand(const LLVMOperand &Record, uint32_t TypeFlags, Symbol *Sym = nullptr);
  Operand *createOperandWithWidth(const LLVMOperand &Record, int Width, bool IsInt, bool IsUint,
                                  Symbol *Sym = nullptr);
  Operand *createOperandWithPrecision(const LLVMOperand &Record, bool Is16Bit, bool IsInt,
                                      bool IsUint, Symbol *Sym = nullptr);
  /// The copy has no value cache.
  Operand *cloneOperand(const Operand *O);
  /// For the operands of one variable.
  OperandValueCache *createValueCache();
  /// To be called whenever another block becomes the current one.
  void invalidateValueCaches();
  /// Runs Build for a statement. Nobody may use its operands afterwards, but for those of variables
  /// that it declared.
  void buildStatement(llvm::function_ref<void()> Build);
  /// The operands of the current statement stay in use behind it.
  void keepOperands() { mKeepsOperands = true; }

  /// The components that the operand selects, loaded when they aren't known.
  LLVMOperand getOperandValue(Operand *O);
  /// The value as a scalar or as one vector.
  llvm::Value *getOperandAsValue(Operand *O);
  /// A mistake in the shader that only shows here. The front end then gives up.
  void reportMistake(const char *Message, llvm::StringRef Name);
  llvm::Optional<uint32_t> mMistakeLine;

  //===--- Instructions ------------------------------------------------------===//

  void setDebugLineInfo(llvm::Instruction *I) const { mIREmitter.setDebugLineInfo(I); }
  void pushDebugLineInfo(uint32_t Line);
  void popDebugLineInfo();
  void setPreciseInvariant(llvm::Value *V, bool Precise, bool Invariant);

  llvm::Instruction *insertInstructionAtEnd(llvm::Instruction *I, llvm::BasicBlock *Block,
                                            PrecisionKind Precision = DefaultPrecision);
  llvm::Instruction *insertInstruction(llvm::Instruction *I,
                                       PrecisionKind Precision = DefaultPrecision);
  /// In front of Before, or at the end of the current block.
  llvm::Instruction *insertAt(llvm::Instruction *I, llvm::Instruction *Before,
                              PrecisionKind Precision = DefaultPrecision);
  /// Makes it the first instruction of the current function.
  llvm::Instruction *insertInEntryBlock(llvm::Instruction *I);

  llvm::CallInst *createCall(llvm::Function *Callee, llvm::ArrayRef<llvm::Value *> Args,
                             llvm::Instruction *Before = nullptr);
  llvm::CallInst *createCallWithPrecision(llvm::Function *Callee,
                                          llvm::ArrayRef<llvm::Value *> Args,
                                          const llvm::Twine &Name, llvm::Instruction *Before,
                                          PrecisionKind Precision);
  /// Declares the intrinsic for Types and calls it.
  llvm::CallInst *callIntrinsic(unsigned ID, llvm::ArrayRef<llvm::Type *> Types,
                                llvm::ArrayRef<llvm::Value *> Args,
                                llvm::Instruction *Before = nullptr);

  llvm::Instruction *createBinaryOp(llvm::Instruction::BinaryOps Op, llvm::Value *L, llvm::Value *R,
                                    const llvm::Twine &Name = "",
                                    llvm::Instruction *Before = nullptr);
  llvm::Instruction *createCmp(llvm::CmpInst::Predicate Predicate, llvm::Value *L, llvm::Value *R,
                               const llvm::Twine &Name = "", llvm::Instruction *Before = nullptr);
  llvm::Instruction *createSelect(llvm::Value *Condition, llvm::Value *True, llvm::Value *False,
                                  const llvm::Twine &Name = "",
                                  llvm::Instruction *Before = nullptr);
  /// Always makes an instruction. RoundingMode 0 rounds as the context says.
  llvm::Value *createCast(llvm::Instruction::CastOps Op, llvm::Value *V, llvm::Type *Ty,
                          unsigned RoundingMode = 0, const llvm::Twine &Name = "",
                          llvm::Instruction *Before = nullptr);
  llvm::Value *createImplicitCast(llvm::Value *V, llvm::Type *Ty, bool SourceSigned,
                                  bool DestinationSigned, llvm::BasicBlock *Block = nullptr);
  /// Half, or a value that remembers the digits of Number that Half has lost.
  llvm::Value *keepDigits(llvm::Constant *Half, float Number, llvm::BasicBlock *Block = nullptr);
  llvm::Value *convertToBool(llvm::Value *V, bool Invert = false);

  //===--- Memory and elements -----------------------------------------------===//

  /// Not inserted yet, unless Before is given.
  llvm::AllocaInst *createAlloca(llvm::Type *Ty, const llvm::Twine &Name = "",
                                 llvm::Instruction *Before = nullptr);
  /// A variable of the current function.
  llvm::AllocaInst *createEntryAlloca(llvm::Type *Ty, const llvm::Twine &Name = "");
  llvm::LoadInst *createLoad(llvm::Value *Pointer, const llvm::Twine &Name = "",
                             llvm::Instruction *Before = nullptr);
  llvm::StoreInst *createStore(llvm::Value *V, llvm::Value *Pointer,
                               llvm::Instruction *Before = nullptr);
  // These two give the address of an element.
  llvm::Value *createExtractElementDynamic(llvm::Value *Pointer, llvm::Value *Index,
                                           llvm::Instruction *Before = nullptr);
  llvm::Value *extractElementAt(llvm::Value *Pointer, unsigned Index,
                                llvm::Instruction *Before = nullptr);

  llvm::Value *createExtractElement(llvm::Value *Vector, unsigned Index,
                                    llvm::Instruction *Before = nullptr);
  llvm::Value *createExtractElementAt(llvm::Value *Vector, llvm::Value *Index,
                                      llvm::Instruction *Before = nullptr);
  llvm::Value *createInsertElement(llvm::Value *Vector, llvm::Value *Element, llvm::Value *Index,
                                   llvm::Instruction *Before = nullptr);
  llvm::Value *insertElementAt(llvm::Value *Vector, llvm::Value *Element, unsigned Index,
                               llvm::Instruction *Before = nullptr);
  llvm::Value *createExtractValue(llvm::Value *Aggregate, llvm::ArrayRef<unsigned> Indices,
                                  const llvm::Twine &Name = "",
                                  llvm::Instruction *Before = nullptr);
  llvm::Value *createInsertValue(llvm::Value *Aggregate, llvm::Value *V,
                                 llvm::ArrayRef<unsigned> Indices,
                                 llvm::Instruction *Before = nullptr);
  /// The components of V, or V itself.
  LLVMOperand scatterVector(llvm::Value *V, llvm::Instruction *Before = nullptr);
  /// Count components as one value, in the order of Indices when there are any.
  llvm::Value *gatherVector(const LLVMOperand &Record, unsigned Count,
                            llvm::ArrayRef<unsigned> Indices = {},
                            llvm::Instruction *Before = nullptr);

  //===--- Functions and blocks ----------------------------------------------===//

  llvm::Function *createFunctionDeclaration(llvm::FunctionType *Ty, llvm::StringRef Name);
  /// The function of this name, whatever its type. It gets its first block, which becomes the
  /// current one, and its exit block.
  llvm::Function *createFunction(llvm::StringRef Name, llvm::Type *Result,
                                 llvm::ArrayRef<llvm::Type *> Parameters,
                                 llvm::ArrayRef<std::string> ParameterNames, bool IsEntry);
  /// The same for a name that several types can have.
  llvm::Function *createFunctionOfType(llvm::FunctionType *Ty, llvm::StringRef Name,
                                       llvm::ArrayRef<std::string> ParameterNames, bool IsEntry);

  llvm::BasicBlock *getCurrentBlock() const { return mIREmitter.getCurrentBlock(); }
  /// Writes at the current block's end, in front of the branch that it may have already.
  llvm::IRBuilder<> getBlockEnd() const;
  llvm::BasicBlock *createBasicBlock(const llvm::Twine &Name = "");
  llvm::BasicBlock *createDetachedBasicBlock(const llvm::Twine &Name = "");
  void appendBlockToFunction(llvm::BasicBlock *Block);
  /// Makes Block the current one.
  void setInsertBlock(llvm::BasicBlock *Block);
  bool isBlockOpen(const llvm::BasicBlock *Block) const;
  /// The current block, or a new one when it is closed.
  llvm::BasicBlock *ensureOpenBlock(const llvm::Twine &Name = "");
  void pushInsertBeforeBlock(llvm::BasicBlock *Block);
  void popInsertBeforeBlock();
  void pushMergeBlock(llvm::BasicBlock *Block);
  void popMergeBlock();

  void createCondBranch(llvm::BasicBlock *Block, llvm::BasicBlock *True, llvm::BasicBlock *False,
                        llvm::Value *Condition);
  void createCondBranchFromCurrent(llvm::BasicBlock *True, llvm::BasicBlock *False,
                                   llvm::Value *Condition);
  /// Does nothing in a block that is closed.
  void createBranch(llvm::BasicBlock *Target);
  /// The current block must be open.
  void createBranchAndSetInsertBlock(llvm::BasicBlock *Target);
  llvm::SwitchInst *createSwitch(llvm::Value *V, llvm::BasicBlock *Default, unsigned NumCases);
  void generateReturn(Operand *Value);
  /// To the end of the innermost loop, or to its next round.
  void generateLoopBranch(bool IsBreak);

private:
  void setupFunction(llvm::Function &F, llvm::ArrayRef<std::string> ParameterNames, bool IsEntry);
  void forgetDetachedBlocks();

  CompileData &Data;
  unsigned Stage;
  bool IsVulkan;
  llvm::ArrayRef<uint32_t> Limits = {};

  OperandStack Operands;
  bool mKeepsOperands = false; ///< those of the current statement
  llvm::SpecificBumpPtrAllocator<OperandValueCache> Caches;
  /// Blocks that may never get a place in a function.
  std::vector<llvm::WeakTrackingVH> DetachedBlocks;

  std::unique_ptr<ModuleUpdaterHelper> mModuleUpdater;
  std::unique_ptr<DebugInfoSetup> mDebugInfo;
};

} // namespace zcc

#endif
