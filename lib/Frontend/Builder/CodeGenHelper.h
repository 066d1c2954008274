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
//   Builder.generateAssignment(Colour, Builder.generateBinaryOperator(A, B, EOpMul));
//   ...
//   Builder.finalizeShader(Symbols);
//   Builder.emitShaderMetaInfo(OutputSlots, Views);
//
// Operations append to the current block, in front of its terminator when it has one;
// those that take an instruction Before go there instead. Operands belong to the
// builder, and so does the module until releaseModule.
//
// The class is one for its callers only. Its state comes in groups (BuilderState.h),
// and each family of operations has a file of its own, named after what it does.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_CODEGENHELPER_H
#define ZCC_FRONTEND_BUILDER_CODEGENHELPER_H

#include "Foundation/IRExtensions.h"
#include "Foundation/ResourceUsage.h"
#include "Frontend/Builder/BuilderState.h"
#include "Frontend/Builder/IREmitter.h"
#include "Frontend/Builder/Operators.h"
#include "Frontend/Builder/StageLayouts.h"
#include "Symbols/SymbolManager.h"
#include "Symbols/TypeManager.h"
#include "llvm/IR/ValueHandle.h"
#include "llvm/Support/Allocator.h"

namespace zcc {

struct CompileData;
struct GL_SYMBOL;
struct StageOptions;
struct StageSymbolTable;
class DebugInfoSetup;
class ModuleUpdaterHelper;
class RTCodeGenHelper;
class Term;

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
  uint32_t &mShaderFlags = mIREmitter.ShaderFlags; ///< ShaderFlag
  std::vector<uint32_t> &mDebugLineInfoStack = mIREmitter.DebugLines;
  bool mAltMathMode = false; ///< leaves out tests for the edges of a function's domain
  bool mBoundedEmit = false;
  bool mUse64BitAddressing = false;

  //===--- Operands: Operands.cpp, OperandValues.cpp -------------------------===//

  Operand *createOperand(const LLVMOperand &Record, uint32_t TypeFlags, Symbol *Sym = nullptr);
  Operand *createOperandWithWidth(const LLVMOperand &Record, int Width, bool IsInt, bool IsUint,
                                  Symbol *Sym = nullptr);
  Operand *createOperandWithPrecision(const LLVMOperand &Record, bool Is16Bit, bool IsInt,
                                      bool IsUint, Symbol *Sym = nullptr);
  /// The copy has no value cache.
  Operand *cloneOperand(const Operand *O);
  /// For the operands of one variable.
  OperandValueCache *createValueCache();
  /// Runs Build for a statement. Nobody may use its operands afterwards, but for those of variables
  /// that it declared.
  void buildStatement(llvm::function_ref<void()> Build);
  /// The operands of the current statement stay in use behind it.
  void keepOperands() { mKeepsOperands = true; }
  /// To be called whenever another block becomes the current one.
  void invalidateValueCaches();

  /// The components that the operand selects, loaded when they aren't known.
  LLVMOperand getOperandValue(Operand *O);
  /// A mistake in the shader that only shows here. The front end then gives up.
  void reportMistake(const char *Message, llvm::StringRef Name);
  llvm::Optional<uint32_t> mMistakeLine;
  /// The value as a scalar or as one vector.
  llvm::Value *getOperandAsValue(Operand *O);
  LLVMOperand readFromValueCache(OperandValueCache &Cache, const Operand *O);
  void updateValueCache(Operand *O, const LLVMOperand &Record);
  llvm::Value *getComponentValue(const Operand *O, unsigned Index);
  llvm::Value *extractComponent(const Operand *O, llvm::Value *Vector, unsigned Index);
  llvm::Value *convertLoadedScalar(const Operand *O, llvm::Value *V,
                                   llvm::Instruction *Before = nullptr);
  LLVMOperand splitVectorBySwizzle(Operand *O, llvm::Value *Vector, const uint32_t (&Swizzle)[4]);
  LLVMOperand loadMatrixIntoRecord(Operand *Matrix, llvm::Instruction *Before = nullptr);

  // Values of 8 bits live in registers of 16. Their upper bits are what the last operation left.
  void mask8BitValues(const Operand *O, LLVMOperand &Record, bool SignExtend);
  llvm::Value *signExtend8BitValue(llvm::Value *V);
  llvm::Value *normalize8BitValue(llvm::Value *V, bool IsUnsigned);

  //===--- Instructions and calls: Instructions.cpp --------------------------===//

  llvm::BasicBlock *getCurrentBlock() const { return mIREmitter.getCurrentBlock(); }
  void setDebugLineInfo(llvm::Instruction *I) const { mIREmitter.setDebugLineInfo(I); }
  void pushDebugLineInfo(uint32_t Line);
  void popDebugLineInfo();

  llvm::Instruction *insertInstructionAtEnd(llvm::Instruction *I, llvm::BasicBlock *Block,
                                            PrecisionKind Precision = DefaultPrecision);
  llvm::Instruction *insertInstruction(llvm::Instruction *I,
                                       PrecisionKind Precision = DefaultPrecision);
  /// In front of Before, or at the end of the current block.
  llvm::Instruction *insertAt(llvm::Instruction *I, llvm::Instruction *Before,
                              PrecisionKind Precision = DefaultPrecision);
  /// Makes it the first instruction of the current function.
  llvm::Instruction *insertInEntryBlock(llvm::Instruction *I);
  /// Not inserted yet, unless Before is given.
  llvm::AllocaInst *createAlloca(llvm::Type *Ty, const llvm::Twine &Name = "",
                                 llvm::Instruction *Before = nullptr);
  /// A variable of the current function.
  llvm::AllocaInst *createEntryAlloca(llvm::Type *Ty, const llvm::Twine &Name = "");

  llvm::CallInst *createCall(llvm::Function *Callee, llvm::ArrayRef<llvm::Value *> Args,
                             llvm::Instruction *Before = nullptr);
  /// Declares the intrinsic for Types and calls it.
  llvm::CallInst *callIntrinsic(unsigned ID, llvm::ArrayRef<llvm::Type *> Types,
                                llvm::ArrayRef<llvm::Value *> Args,
                                llvm::Instruction *Before = nullptr);
  llvm::CallInst *createCallWithPrecision(llvm::Function *Callee,
                                          llvm::ArrayRef<llvm::Value *> Args,
                                          const llvm::Twine &Name, llvm::Instruction *Before,
                                          PrecisionKind Precision);

  void setPreciseInvariant(llvm::Value *V, bool Precise, bool Invariant);
  void markPrecise(llvm::Value *V, bool Precise);
  void markInvariant(llvm::Value *V, bool Invariant);
  /// The components are computed as they are written.
  void clearUnsafeAlgebra(Operand *O);
  /// Keeps the value in its register to the end of the shader.
  void markLastRegisterUse(llvm::Value *V);

  llvm::Instruction *createBinaryOp(llvm::Instruction::BinaryOps Op, llvm::Value *L, llvm::Value *R,
                                    const llvm::Twine &Name = "",
                                    llvm::Instruction *Before = nullptr);
  llvm::Instruction *createCmp(llvm::CmpInst::Predicate Predicate, llvm::Value *L, llvm::Value *R,
                               const llvm::Twine &Name = "", llvm::Instruction *Before = nullptr);
  llvm::Instruction *createSelect(llvm::Value *Condition, llvm::Value *True, llvm::Value *False,
                                  const llvm::Twine &Name = "",
                                  llvm::Instruction *Before = nullptr);

  //===--- Functions: Functions.cpp ------------------------------------------===//

  llvm::Function *createFunctionDeclaration(llvm::FunctionType *Ty, llvm::StringRef Name);
  /// The function of this name, whatever its type. It gets its first block, which becomes the
  /// current one, and its exit block.
  llvm::Function *createFunction(llvm::StringRef Name, llvm::Type *Result,
                                 llvm::ArrayRef<llvm::Type *> Parameters,
                                 llvm::ArrayRef<std::string> ParameterNames, bool IsEntry);
  /// The same for a name that several types can have.
  llvm::Function *createFunctionOfType(llvm::FunctionType *Ty, llvm::StringRef Name,
                                       llvm::ArrayRef<std::string> ParameterNames, bool IsEntry);
  /// The address of an element of an array of blocks, chosen at run time.
  llvm::Value *createUboIndex(llvm::Value *Base, llvm::Value *Index,
                              llvm::ArrayRef<zgpu::ResourceUsage> Resources);
  llvm::Value *createSsboIndex(llvm::Value *Base, llvm::Value *Index,
                               llvm::ArrayRef<zgpu::ResourceUsage> Resources);
  bool isGlobalPointerType(const llvm::Type *Ty) const;
  bool isVulkanWorkgroupPointer(const llvm::Type *Ty) const;

  //===--- Blocks: Blocks.cpp ------------------------------------------------===//

  llvm::BasicBlock *createBasicBlock(const llvm::Twine &Name = "");
  llvm::BasicBlock *createDetachedBasicBlock(const llvm::Twine &Name = "");
  void appendBlockToFunction(llvm::BasicBlock *Block);
  /// Makes Block the current one.
  void setInsertBlock(llvm::BasicBlock *Block);
  void createCondBranch(llvm::BasicBlock *Block, llvm::BasicBlock *True, llvm::BasicBlock *False,
                        llvm::Value *Condition);
  void createCondBranchFromCurrent(llvm::BasicBlock *True, llvm::BasicBlock *False,
                                   llvm::Value *Condition);
  /// Does nothing in a block that is closed.
  void createBranch(llvm::BasicBlock *Target);
  /// The current block must be open.
  void createBranchAndSetInsertBlock(llvm::BasicBlock *Target);
  /// Goes on in Target, which is placed behind the current block when it has no place yet.
  void continueInBlock(llvm::BasicBlock *Target);
  bool isBlockOpen(const llvm::BasicBlock *Block) const;
  /// The current block, or a new one when it is closed.
  llvm::BasicBlock *ensureOpenBlock(const llvm::Twine &Name = "");
  llvm::SwitchInst *createSwitch(llvm::Value *V, llvm::BasicBlock *Default, unsigned NumCases);
  void generateReturn(Operand *Value);
  /// To the end of the innermost loop, or to its next round.
  void generateLoopBranch(bool IsBreak);
  void pushInsertBeforeBlock(llvm::BasicBlock *Block);
  void popInsertBeforeBlock();
  void pushMergeBlock(llvm::BasicBlock *Block);
  void popMergeBlock();
  struct InsertPoint {
    llvm::DebugLoc Location;
    llvm::BasicBlock *Block;
    llvm::BasicBlock::iterator Position;
  };
  /// Turns a condition into control flow that no pass removes.
  llvm::Value *createPreservedCondition(llvm::Value *Condition);
  void setPreserveCfg(llvm::Value *V);
  void setLoopControl(llvm::Instruction *Branch, llvm::ArrayRef<LoopHint> Hints) {
    mIREmitter.setLoopHints(Branch, Hints);
  }

  //===--- Types and casts: Types.cpp, Casts.cpp -----------------------------===//

  /// Flags gets the operand type flags. Returns the type's qualifier.
  unsigned getTypeFlagsForNode(const GlslType &Ty, uint32_t &Flags) const;
  void getTypeFlagsForSymbolType(const SymbolType &Ty, uint32_t &Flags) const;
  void classifyBasicType(unsigned BasicType, bool &IsInt, bool &IsUint) const;
  llvm::Type *getScalarType(uint32_t Flags) const;
  llvm::Type *getBasicScalarType(bool Is16Bit, bool IsInteger, bool Is64Bit = false) const;
  // Widen makes data of medium precision 32 bits wide.
  llvm::Type *getMatrixType(uint32_t Flags, unsigned Columns, unsigned Rows) const;
  llvm::Type *getMatrixTypeForSymbolType(const SymbolType &Ty, bool Widen) const;
  llvm::Type *getMatrixTypeForGlslType(const GlslType &Ty, bool Widen) const;
  llvm::Type *getLLVMTypeForSymbolType(const PoolUIntVector *Dimensions, const SymbolType &Ty,
                                       bool Widen) const;
  llvm::Type *getLLVMTypeForGlslTypeWithDims(const PoolUIntVector *Dimensions, const GlslType &Ty,
                                             bool Widen) const;
  /// The type with the dimensions that it has itself.
  llvm::Type *getLLVMTypeForGlslType(const GlslType &Ty, bool Widen = false) const;
  llvm::StructType *getStructTypeForFields(const TypeList &Fields, bool Widen) const;
  /// The innermost scalar behind member Index of an aggregate.
  llvm::Type *getInnermostElementType(llvm::Type *Ty, unsigned Index = 0) const;
  llvm::Type *getTypeWithPrecision(llvm::Type *Ty, unsigned Precision) const;
  llvm::Type *getMatrixVectorType(llvm::Type *MatrixTy, bool Row) const;
  llvm::Type *getMatrixColumnType(llvm::Type *MatrixTy) const;

  /// Always makes an instruction. RoundingMode 0 rounds as the context says.
  llvm::Value *createCast(llvm::Instruction::CastOps Op, llvm::Value *V, llvm::Type *Ty,
                          unsigned RoundingMode = 0, const llvm::Twine &Name = "",
                          llvm::Instruction *Before = nullptr);
  llvm::Value *createImplicitCast(llvm::Value *V, llvm::Type *Ty, bool SourceSigned,
                                  bool DestinationSigned, llvm::BasicBlock *Block = nullptr);
  llvm::Value *convertToBool(llvm::Value *V, bool Invert = false);
  LLVMOperand castOperandComponents(const LLVMOperand &Source, llvm::Type *Ty,
                                    llvm::Instruction::CastOps Op, unsigned RoundingMode = 0,
                                    llvm::Instruction *Before = nullptr);
  /// Aggregates member by member.
  llvm::Value *castAggregateValue(llvm::Type *Ty, llvm::Value *V, bool SourceSigned,
                                  bool DestinationSigned);
  /// Null for a constant of another kind.
  llvm::Constant *convertAggregate(llvm::Constant *C, llvm::Type *Ty, bool IsSigned);

  //===--- Variables: Variables.cpp, StageVariables.cpp ----------------------===//

  /// The storage of a symbol: a global, or a variable of the function for category 25. ElementTy is
  /// the type of a scalar. ExplicitTy is the whole type, when the symbol doesn't say it.
  LLVMOperand declareVariable(llvm::StringRef Name, llvm::Type *ElementTy, Symbol *Sym,
                              llvm::Type *ExplicitTy = nullptr, bool Widen = false,
                              llvm::Constant *Initializer = nullptr);
  llvm::Value *declareFloatGlobal(llvm::StringRef Name);
  LLVMOperand declarePlainGlobal(llvm::StringRef Name, Symbol *Sym, llvm::Type *Ty);
  /// What declareVariable gives a parameter that is passed by pointer.
  llvm::Argument *mCurrentArgument = nullptr;
  void addSymbolConstantBufferLocation(Symbol *Sym);
  void setGeometryStreamActive(unsigned Stream, bool Enable);
  void addTcsIoMetadata(Symbol *Sym, llvm::Value *V, unsigned Category);
  void addTesIoMetadata(Symbol *Sym, llvm::Value *V, unsigned Category);
  void addGsIoMetadata(Symbol *Sym, llvm::Value *V, unsigned Category);

  //===--- Elements, loads and stores: Elements.cpp --------------------------===//

  llvm::LoadInst *createLoad(llvm::Value *Pointer, const llvm::Twine &Name = "",
                             llvm::Instruction *Before = nullptr);
  llvm::StoreInst *createStore(llvm::Value *V, llvm::Value *Pointer,
                               llvm::Instruction *Before = nullptr);
  /// Gives a load or store the alignment that its address is marked with.
  void propagateAlignment(llvm::Instruction *I);
  llvm::Value *createExtractElement(llvm::Value *Vector, unsigned Index,
                                    llvm::Instruction *Before = nullptr);
  llvm::Value *createExtractElementAt(llvm::Value *Vector, llvm::Value *Index,
                                      llvm::Instruction *Before = nullptr);
  llvm::Value *createInsertElement(llvm::Value *Vector, llvm::Value *Element, llvm::Value *Index,
                                   llvm::Instruction *Before = nullptr);
  llvm::Value *insertElementAt(llvm::Value *Vector, llvm::Value *Element, unsigned Index,
                               llvm::Instruction *Before = nullptr);
  // These two give the address of an element.
  llvm::Value *createExtractElementDynamic(llvm::Value *Pointer, llvm::Value *Index,
                                           llvm::Instruction *Before = nullptr);
  llvm::Value *extractElementAt(llvm::Value *Pointer, unsigned Index,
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
  void createComponentMap(LLVMOperand &Record, llvm::Instruction *Before = nullptr);
  void zeroInitialize(llvm::Type *Ty, llvm::Value *Pointer, llvm::Instruction *Before = nullptr);
  llvm::Constant *getNullPointerInAddressSpace(const llvm::GlobalVariable *GV,
                                               unsigned Space) const;
  /// Does the address select one element of a vector?
  bool splitVectorElementAddress(llvm::Value *Address, llvm::Value *&Vector, llvm::Value *&Index);

  //===--- Assignment: Assignment.cpp, AggregateCopies.cpp -------------------===//

  /// Returns the value that was stored; null for aggregates and initialisers.
  llvm::Value *generateAssignment(Operand *Left, Operand *Right, bool Volatile = false,
                                  llvm::Value *KnownValue = nullptr);
  void assignArray(llvm::Value *Destination, llvm::Value *Source, bool Precise, bool Invariant,
                   bool IsSigned = true);
  void assignStruct(llvm::Value *Destination, llvm::Value *Source, bool Precise, bool Invariant);
  void assignMatrix(const LLVMOperand &Destination, Symbol *Sym, const LLVMOperand &Source,
                    bool Precise, bool Invariant);
  /// Destination and its type can be null.
  void copyWithConversion(llvm::Value *Source, llvm::Value *Destination, bool Precise,
                          bool Invariant, bool IsSigned = true);
  llvm::Value *storeMatrixColumns(llvm::Value *Destination, llvm::Type *Ty,
                                  const LLVMOperand &Matrix);

  //===--- Operators: BinaryOperators.cpp, Widths.cpp ------------------------===//

  /// Operator also takes the codes of compound assignments; the caller stores the result.
  Operand *generateBinaryOperator(Operand *A, Operand *B, unsigned Operator, bool Truncate = false,
                                  bool ForceUint = false, bool ForceInt = false);
  /// Does a value that takes another width stay what it is? Nobody knows that of a uniform.
  static bool keepsValue(const LLVMOperand &Record);
  /// Loads both operands and brings them to one type. Returns their common width.
  int getBinaryOperandValues(Operand *A, Operand *B, LLVMOperand &ARecord, LLVMOperand &BRecord,
                             llvm::BasicBlock *ABlock = nullptr,
                             llvm::BasicBlock *BBlock = nullptr);
  Operand *convertOperandWidth(Operand *O, int Width, unsigned RoundingMode = 0);
  void convertOperandPrecision(LLVMOperand &Record, bool To16Bit, bool IsInteger,
                               unsigned RoundingMode = 0, llvm::Instruction *Before = nullptr);
  Operand *generateNegate(Operand *O);
  unsigned getIntegerBitWidth(int Width) const;
  /// Columns of up to four components.
  Operand *createMatrixOperand(llvm::Value *const (&Elements)[4][4], unsigned Columns,
                               unsigned Rows, int Width);

  //===--- Comparisons: Comparisons.cpp --------------------------------------===//

  // Types are needed for arrays and structures only.
  Operand *generateCompare(unsigned Operator, Operand *A, const GlslType *AType, Operand *B,
                           const GlslType *BType);
  Operand *compareMatrices(Operand *A, Operand *B, unsigned Operator);
  Operand *compareComponents(llvm::ArrayRef<llvm::Value *> A, llvm::ArrayRef<llvm::Value *> B,
                             unsigned Operator, int Width, bool IsInteger);
  Operand *compareStructs(unsigned Operator, llvm::Value *A, const GlslType *AType, llvm::Value *B,
                          const GlslType *BType);
  llvm::Value *generateArrayCompare(unsigned Operator, llvm::Value *A, const GlslType *AType,
                                    bool ASigned, llvm::Value *B, const GlslType *BType,
                                    bool BSigned);
  /// A truth value for each component.
  Operand *generateVectorCompare(Operand *A, Operand *B, unsigned Operator, bool IsOrdered = true,
                                 bool ExplicitSign = false, bool IsUnsigned = false);

  //===--- Conversions and simple functions: Conversions.cpp -----------------===//

  Operand *generateConversionWithPrecision(Operand *O, unsigned Operator, bool Relaxed);
  Operand *generateConversion(Operand *O, unsigned Operator, int Width, unsigned RoundingMode = 0);
  Operand *generateBitcastOperation(Operand *O, unsigned Operator);
  Operand *generateBitConversion(Operand *O, unsigned Operator, int Width, int ComponentCount = -1);
  Operand *generateOneOpndIntrinsic(Operand *O, unsigned Operator, bool ForceUint = false,
                                    bool ForceInt = false);
  Operand *generateSelect(llvm::Value *Condition, Operand *A, Operand *B);
  /// Condition has a component for each of theirs.
  Operand *selectComponents(Operand *Condition, Operand *A, Operand *B);
  Operand *convertToBoolVector(Operand *O);
  Operand *generateLogicalNot(Operand *O);
  Operand *generateBitwiseNot(Operand *O);
  Operand *generateAnyAll(Operand *O, unsigned Operator);
  Operand *generateFma(Operand *A, Operand *B, Operand *C);
  Operand *generateIncDec(Operand *O, unsigned Operator);

  //===--- Collecting values: Constructors.cpp -------------------------------===//

  /// The components of a constructor's arguments, one after the other.
  LLVMOperand collectComponents(llvm::ArrayRef<Operand *> Sources, unsigned Count,
                                uint32_t TypeFlags);
  /// A new variable with the array's elements.
  LLVMOperand constructArray(const PoolUIntVector &Dimensions, llvm::Type *ArrayTy,
                             llvm::ArrayRef<Operand *> Arguments, uint32_t TypeFlags);
  void assignArrayElements(llvm::Value *Array, const PoolUIntVector &Dimensions,
                           llvm::SmallVectorImpl<unsigned> &Path,
                           llvm::ArrayRef<Operand *> Arguments, uint32_t TypeFlags);

  //===--- Parts of values: Matrices.cpp, Indexing.cpp, Addresses.cpp --------===//

  using MatrixElements = llvm::Value *[MaxComponents];
  /// Fills Elements column by column.
  void getMatrixComponents(Operand *Matrix, MatrixElements &Elements,
                           llvm::Instruction *Before = nullptr);
  /// A matrix in memory, with the shape that its type has.
  static LLVMOperand getMatrixRecord(llvm::Value *Address);
  LLVMOperand createArrayElementRecord(Operand *Array, int Index, bool IsMatrix = false);
  /// A component of a vector, a column of a matrix.
  Operand *createVectorElementOperand(Operand *O, unsigned Index);

  /// The element, component or column that Index chooses at run time.
  Operand *generateIndexing(Operand *Base, Operand *Index);
  Operand *selectDynamicComponent(Operand *Source, llvm::Value *Vector, llvm::Value *Index,
                                  uint32_t TypeFlags, bool Precise, bool Invariant);

  void markNamedPointerPrecise(llvm::Value *V, bool Precise, bool Invariant);
  llvm::Value *createByteOffsetPointer(llvm::Value *Base, llvm::Value *Offset, llvm::Type *PtrTy,
                                       bool Precise = false, bool Invariant = false);
  llvm::Value *createOffsetAddress(llvm::Value *Base, uint32_t Offset, int Member = -1,
                                   bool Precise = false, bool Invariant = false,
                                   llvm::Instruction *Before = nullptr);
  Operand *createOffsetAddressOperand(llvm::Value *Base, uint32_t Offset, int Member = -1,
                                      bool Precise = false, bool Invariant = false,
                                      llvm::Instruction *Before = nullptr);
  llvm::Value *createStridedElementAddress(llvm::Value *Base, bool IsVector, uint32_t Offset,
                                           llvm::Value *DynamicOffset = nullptr,
                                           bool Precise = false, bool Invariant = false);
  llvm::Value *createElementAddress(llvm::Value *Base, uint32_t Offset,
                                    llvm::Value *DynamicOffset = nullptr, bool Precise = false,
                                    bool Invariant = false, llvm::Instruction *Before = nullptr);
  llvm::Value *createIndexedLoad(llvm::Value *Base, uint32_t Offset,
                                 llvm::Value *DynamicOffset = nullptr, bool Precise = false,
                                 bool Invariant = false, llvm::Instruction *Before = nullptr);
  llvm::Instruction *createElementDistance(llvm::Value *Base, llvm::Value *Index, uint32_t Stride,
                                           llvm::Instruction *Before = nullptr);
  llvm::Value *createDynamicElementAddress(llvm::Value *Base, llvm::Value *Index, uint32_t Stride,
                                           bool Precise = false, bool Invariant = false,
                                           llvm::Instruction *Before = nullptr);
  Operand *createDynamicElementAddressOperand(llvm::Value *Base, llvm::Value *Index,
                                              uint32_t Stride, bool Precise = false,
                                              bool Invariant = false,
                                              llvm::Instruction *Before = nullptr);

  //===--- Matrix arithmetic: MatrixProducts.cpp, MatrixFunctions.cpp --------===//

  //===--- Built-in functions: a file for each group -------------------------===//

  Operand *generateTwoOpndIntrinsic(Operand *X, Operand *Y, unsigned Operator,
                                    bool NaNAware = false, bool ForceUint = false,
                                    bool ForceInt = false);
  Operand *generateClamp(Operand *X, Operand *Low, Operand *High, bool NaNAware = false,
                         bool ForceUint = false, bool ForceInt = false);
  Operand *generateIsNan(Operand *O);
  Operand *generateIsInf(Operand *O);
  Operand *generateAbs(Operand *O);

  Operand *generateQuantizeToF16(Operand *O);
  void convertRecord(LLVMOperand &Record, llvm::Type *Ty, bool SourceSigned, bool DestinationSigned,
                     llvm::BasicBlock *Block = nullptr);
  /// Applies Op to two vectors, component by component.
  LLVMOperand combineVectors(llvm::Instruction::BinaryOps Op, llvm::Value *L, llvm::Value *R);
  /// One vector of them, or the only one.
  llvm::Value *packComponents(llvm::ArrayRef<llvm::Value *> Components);
  /// What Change makes of each component.
  Operand *mapTerms(Operand *O, llvm::function_ref<Term(Term)> Change);
  /// The structure that SPIR-V's functions with two results give.
  Operand *buildStructResult(uint32_t StructTypeId, llvm::ArrayRef<LLVMOperand> Members, int Width,
                             bool IsSigned = false);

  Operand *generateDerivative(Operand *O, Operand *YFactor, unsigned Operator, bool Fine);
  Operand *generateFwidth(Operand *O, Operand *YFactor, bool Fine);
  Operand *generateInterpolateAtCentroid(Operand *Interpolant);
  Operand *generateInterpolateAtSampleOffset(Operand *Interpolant, Operand *SampleOrOffset,
                                             unsigned Operator);

  /// What a vertex of the fragment's primitive has written to the input behind Address.
  llvm::Value *readAttributeAtVertex(llvm::Value *Address, llvm::Value *Vertex);

  //===--- Textures, images, buffers -----------------------------------------===//

  /// The shader reads the texture of this slot.
  void markTextureSlot(uint32_t Slot);
  /// Which slot an external texture has that the GPU converts itself.
  void setYuvConversionStandard(uint32_t Slot);

  /// Blends two colours by an equation that is chosen at run time among Equations.
  Operand *generateBlendEquation(Operand *Source, Operand *Destination, llvm::Value *Equation,
                                 uint32_t Equations);
  /// The pixel as two integers. Raw coordinates are in sixteenths of a pixel.
  Operand *getIntegerFragCoord(Operand *Coordinate, Operand *Offset, bool InSixteenths);

  Operand *generateBufferAtomic(Operand *Address, Operand *Data, Operand *Compare,
                                unsigned Operator, bool ForceUint, bool ForceInt,
                                uint32_t Semantics);
  Operand *generateAtomicRMW(Operand *Address, Operand *Data, Operand *Compare, unsigned Operator,
                             bool ForceUint, bool ForceInt, uint32_t Semantics);
  Operand *generateRuntimeArrayLength(Operand *Buffer, uint32_t Stride, uint32_t ArrayOffset);
  void computeAtomicCounterAddress(LLVMOperand &Counter, Symbol *Sym);
  Operand *computeAtomicCounterElementAddress(Operand *Counter, llvm::Value *Index);
  Operand *generateAtomicCounterOp(Operand *Counter, unsigned Operator);

  //===--- Barriers, kill, vertices: Barriers.cpp, Kill.cpp, VertexEmission.cpp ===//

  /// Semantics is the packed word of scope, ordering and kinds of memory.
  llvm::Instruction *generateBarrier(unsigned Operator, uint32_t Semantics = 0,
                                     bool NeedSync = false, bool CrossWorkgroup = false);
  llvm::CallInst *generateKill(llvm::Value *Condition);
  void generateDiscard();
  /// HelperFlag is the global of getHelperInvocationGlobal.
  llvm::CallInst *generateDemote(llvm::Value *HelperFlag);
  llvm::CallInst *generateTerminateInvocation();
  void generateEmitVertex(unsigned Stream);
  void generateEndPrimitive(unsigned Stream);
  /// Returns whether a block was opened that runs only while the shader may emit vertices. It ends
  /// with a branch to JoinBlock.
  bool beginBoundedEmit(llvm::BasicBlock *&EmitBlock, llvm::BasicBlock *&JoinBlock);

  //===--- Rays: RayQueries.cpp ----------------------------------------------===//

  /// The functions that are linked into shaders with rays, ready to build at the end of the current
  /// block.
  RTCodeGenHelper &getRays();
  /// Gives the functions that the shader calls their bodies.
  void finishRays();
  llvm::Type *getRayQueryTy();
  /// Several queries can't share the traversal unit. To be called before the first one is used.
  void disableTTURayQuery();
  /// Operands: query, structure, flags, mask, origin, shortest distance, direction, longest one.
  void generateRayQueryInitialize(llvm::ArrayRef<Operand *> Operands);
  /// Asks for a value of the query or of one of its two hits. Extra may be null.
  llvm::Value *callRayQueryFunction(llvm::StringRef Name, Operand *Query, Operand *Extra);
  llvm::Value *generateRayQueryProceed(Operand *Query);
  void generateRayQueryTerminate(Operand *Query);
  /// Four columns of three components.
  Operand *getRayQueryTransformMatrix(llvm::StringRef Name, Operand *Query, Operand *Hit);
  // The driver may have shifted all positions of a structure. These undo it.
  llvm::Value *subtractRootAABBDelta(llvm::Value *Position, Operand *Query, Operand *Hit);
  void adjustObjectToWorldByRootDelta(Operand *Matrix, Operand *Query, Operand *Hit);
  void adjustWorldToObjectByRootDelta(Operand *Matrix, Operand *Query, Operand *Hit);

  Operand *convertToAccelerationStructure(Operand *Address);
  /// Variables of structures get what tells the driver's ones. To be called behind finalizeShader.
  void lowerAccelerationStructureArrays(llvm::ArrayRef<Symbol *> Symbols);

  //===--- Task and mesh shaders: MeshShaders.cpp ----------------------------===//

  llvm::Value *getSemanticValue(uint32_t Semantic);
  llvm::Value *loadWorkGroupId();
  llvm::GlobalVariable *createMeshPayloadGlobal(llvm::PointerType *Ty);
  /// Action isn't inserted yet. Multiview shaders run it for the first view only. RecordFooter is
  /// for an action that ends the shader.
  void emitInFirstInvocation(llvm::StringRef Name, llvm::Instruction *Action, bool Multiview,
                             bool RecordFooter);
  void emitMeshPrimitiveIndices(Operand *Indices, Operand *PrimitiveIndex);
  void setMeshPrimitiveSpecialAttribute(Operand *V, Operand *PrimitiveIndex, uint32_t Semantic);
  void storeMeshOutputAttribute(Operand *Destination, Operand *V, Operand *Index, bool IsPerVertex);
  /// To be called when all functions have their last block.
  void finalizeMeshShader(bool IsMesh);

  //===--- Small things: Constants.cpp ---------------------------------------===//

  Operand *readShaderClock(llvm::Type *ResultTy, unsigned Scope);
  bool isI64Type(const llvm::Type *Ty) const { return Ty->getScalarType()->isIntegerTy(64); }
  /// V holds the bits of a float, or an integer. Precision 3 is the high one.
  llvm::Constant *getScalarConstant(bool IsInteger, uint32_t V, unsigned Precision) const;

  //===--- Built-in variables: BuiltInInputs.cpp, FragmentInputs.cpp ---------===//

  Symbol *declareSampleID(SymbolManager &Symbols, bool SampleRate);
  Symbol *declareSampleMaskIn(SymbolManager &Symbols);
  llvm::GlobalVariable *getHelperInvocationGlobal();
  llvm::GlobalVariable *getHelperInvocationFlag(Symbol *SampleID, Symbol *SampleMaskIn);
  llvm::LoadInst *loadHelperInvocation();
  Operand *createOperandFromLoad(llvm::GlobalVariable *GV, bool Is16Bit);
  /// The limits that a shader can ask for, `gl_MaxSamples` for one.
  Operand *createBuiltinConstant(unsigned Qualifier, bool Is16Bit);
  Operand *createWorkGroupSizeOperand(bool Is16Bit);
  /// The value that the driver gives a specialization constant.
  llvm::CallInst *createSpecConstQuery(uint32_t SpecId, llvm::Constant *Default,
                                       llvm::Instruction *Before = nullptr);
  Operand *createRGetInfoOperand(llvm::Instruction *Before = nullptr);
  Operand *getFirstCoveredSample(SymbolManager &Symbols);
  llvm::BasicBlock *getMainEntryBB() const { return mMainEntryBB; }
  Symbol *getFragCoordSymbol();
  /// Does the GPU deliver x and y of the fragment's coordinate in one register?
  bool usePackedFragCoord() const;
  Symbol *getPackedFragCoordSymbol(SymbolManager &Symbols);
  Operand *declareFragCoordUnpatched();
  Symbol *declareSubgroupMask(SymbolManager &Symbols, unsigned Qualifier);
  Symbol *declareSubgroupLocalInvocationId(SymbolManager &Symbols);
  Symbol *declareViewIdOVR(SymbolManager &Symbols);
  void patchFragCoord(Operand *FragCoord, bool Rotate, bool Foveate);
  void patchPointCoord(Operand *PointCoord);
  Operand *storeFrontFacing(Operand *FrontFacing);

  /// The symbols of the stage before this one, when the driver has passed it in.
  const StageSymbolTable *mPreviousStage = nullptr;
  /// The output of that stage at a location, or null.
  const GL_SYMBOL *findReferenceSymbolRecord(uint32_t Location) const;

  // Of the draw, from constant RAM: DrawParameters.cpp
  void declareDrawParameters();
  void declareFramebufferTime();

  /// A constant that the driver supplies, by its number.
  Symbol *getOrCreateNamedConstantSymbol(unsigned Number, const SymbolType &Ty);
  Symbol *findNamedConstantSymbol(unsigned Number) const;
  Operand *declareNamedConstantVariable(Symbol *Sym, llvm::Constant *Default);
  Operand *declareScalarSymbol(uint32_t Semantic, Symbol *Sym, bool IsInt, bool IsUint,
                               llvm::Constant *Initializer = nullptr);
  Operand *declareNamedConstantArray(Symbol *Sym, unsigned VectorSize, unsigned ArraySize,
                                     bool IsInt, bool IsUint);
  Operand *declareFloatConstantOne(Symbol *Sym);
  Operand *declareVec2ConstantZero(Symbol *Sym);
  Operand *declareVectorConstantZero(Symbol *Sym, unsigned Count, bool IsInt, bool IsUint);
  Operand *declareYUVMatrixArray(Symbol *Sym);
  /// A matrix of two rows and columns; Negate turns its second row around.
  Operand *loadRotationMatrixConstant(Symbol *Sym, bool Negate,
                                      llvm::Instruction *Before = nullptr);
  llvm::Value *selectSampleIdForConditionalMsaa(llvm::Value *SampleIndex);

  uint32_t getSubgroupSize();
  void initSubgroupSizeMetadata();
  uint32_t readSubgroupSizeMetadata(llvm::StringRef Name);

  //===--- Blocks and slots: BlockLayout.cpp, BlockSymbols.cpp, Slots.cpp ----===//

  uint32_t allocateTextureSlots(uint32_t Count, bool NoMark);
  uint32_t assignTextureSlots(const Symbol *Sym, uint32_t &RunningSlot);
  /// Without a type it is one of the two blocks that no shader declares.
  Symbol *getOrCreateUniformBlock(llvm::StringRef Name, const GlslType *BlockType, uint32_t Index,
                                  const SymbolType *Ty = nullptr);

  SymbolType getSymbolTypeForGlslType(const GlslType &Ty) const;
  /// For Member = the number of fields the size of the structure.
  uint32_t getStructMemberOffset(const GlslType &Struct, unsigned Member) const;
  uint32_t getArrayStrideForGlslType(const GlslType &Array) const;
  uint32_t getMatrixStrideForGlslType(const GlslType &Matrix) const;
  uint32_t getMatrixElementOffsetForGlslType(const GlslType &Matrix, unsigned Column,
                                             unsigned Row) const;
  /// In memory that isn't a block.
  uint64_t getMemberByteOffset(const GlslType &Ty, int Index) const;
  uint32_t getStructSamplerCount(const GlslType &Struct, unsigned Count) const;

  /// The symbol of a block of a SPIR-V module.
  Symbol *declareBlockSymbol(llvm::StringRef Name, const SPVTypeRecord *Record,
                             const SymbolType &Ty, bool IsPushConstant);
  /// Symbols for the members that hold data. Flatten also makes some for structures.
  Symbol *declareBlockMemberSymbols(uint32_t TypeId, llvm::StringRef Prefix,
                                    llvm::StringRef TypePath, uint32_t Offset, Symbol *Block,
                                    uint32_t &MemberCounter, uint32_t &SamplerCounter,
                                    bool Flatten);
  Symbol *declareBlockMemberSymbol(uint32_t TypeId, llvm::StringRef Name, llvm::StringRef TypePath,
                                   uint32_t Offset, Symbol *Block, uint32_t &MemberCounter,
                                   uint32_t &SamplerCounter);
  void setVec2x32PromotionBlocked(llvm::StringRef GlobalName, bool Allowed);

  //===--- Types of SPIR-V: SPIRVTypes.cpp -----------------------------------===//

  llvm::Type *getLLVMTypeForTypeId(uint32_t TypeId, bool Relaxed);
  /// What a variable, an element or a member of this type is: a pointer into buffers is a
  /// $VkPointer.
  llvm::Type *getStoredType(uint32_t TypeId, bool Relaxed);
  /// Null for a kind without an IR type.
  llvm::Type *getLLVMTypeForTypeRecord(const SPVTypeRecord *Record, bool Relaxed);
  llvm::StructType *getVkPointerType();
  bool isVkPointerType(const llvm::Type *Ty) const { return mVkPointerTy && Ty == mVkPointerTy; }
  llvm::PointerType *getPointerTypeForTypeRecord(const SPVTypeRecord *Record, bool Relaxed);
  llvm::PointerType *getWorkgroupPointerTypeForTypeId(uint32_t TypeId, bool Relaxed);
  llvm::PointerType *getPhysicalStorageBufferPointerType(uint32_t TypeId,
                                                         const SPVTypeRecord *Record);
  llvm::Type *getCoopMatVectorType(llvm::Type *ComponentTy) const;
  llvm::FunctionType *getLLVMFunctionType(const SPVTypeRecord *Record, bool Relaxed,
                                          llvm::ArrayRef<bool> ParameterRelaxed);
  bool isBufferPointerType(const SPVTypeRecord *Record) const;
  bool isBufferPointerTypeId(uint32_t TypeId) const;
  bool isWorkgroupPointerType(const SPVTypeRecord *Record) const;
  bool isWorkgroupPointerTypeId(uint32_t TypeId) const;
  bool isPhysicalStorageBufferPointer(const SPVTypeRecord *Record) const;

  // Pointers into uniform and storage blocks that a shader keeps in variables.
  Operand *createVkPointerVariable();
  /// Loads a value from a buffer, or stores ToStore.
  llvm::Value *createUAVAccess(llvm::Type *Ty, uint32_t Mode, llvm::Value *BindingSet,
                               llvm::Value *BindlessOffset, llvm::Value *Offset,
                               llvm::Value *ToStore);
  llvm::Value *makeVkPointer(Operand *Source);
  llvm::Value *storeAsVkPointer(Operand *Source, llvm::Value *Destination);
  llvm::Value *getSizeThroughVkPointer(llvm::Value *VkPointer);
  llvm::Value *loadThroughVkPointer(llvm::Value *VkPointer, llvm::Type *ResultTy);
  llvm::Value *storeValueThroughVkPointer(llvm::Value *V, llvm::Value *VkPointer);
  Operand *generateVkPointerAtomic(Operand *Address, Operand *Data, Operand *Compare,
                                   unsigned Operator, llvm::Type *ElementTy, uint32_t Semantics);
  llvm::Value *offsetVkPointer(llvm::Value *VkPointer, llvm::Value *ByteOffset);
  llvm::Value *indexVkPointerArray(llvm::Value *VkPointer, llvm::Value *Index);
  llvm::Value *selectVkPointer(llvm::Value *Condition, Operand *A, Operand *B);
  llvm::Value *castPointerToWorkgroup(llvm::Value *Pointer);

  //===--- The end of a shader: Finalization.cpp, InterfaceCopies.cpp, -------===//
  //===--- Rays: RayBuiltIns.cpp ---------------------------------------------===//

  /// Asks for what a built-in variable of a ray shader holds. Returns the store into its global.
  llvm::Instruction *storeRayBuiltIn(unsigned Qualifier, llvm::GlobalVariable &GV,
                                     llvm::Instruction *Before);

  //===--- BuiltInPatches.cpp, ComputeInputs.cpp, MetaInfo.cpp ---------------===//

  /// Connects the symbols with the outside and fills in the built-in variables. The last call that
  /// makes instructions. The flags are for GLSL only.
  void finalizeShader(SymbolManager &Symbols, Operand *PositionRotation = nullptr,
                      AdvancedBlendInfo *Blend = nullptr, bool PatchTcsOutputs = false,
                      bool DropSampleRate = false);

  // Behind it each front end writes what it knows of the stage.
  void setTessellationMetaInfo(const TessInfo &Info);
  void setGeometryInfo(const GSInfo &Info);
  void setFragmentExecutionModes(const FSInfo &Info);
  void setComputeShaderInfo(const ComputeInfo &Info);
  void emitShaderMetaInfo(uint32_t OutputSlotCount, uint32_t NumViews);
  void emitGSMetaInfo();
  void emitHSMetaInfo();
  void emitDSMetaInfo();
  void emitPSMetaInfo();
  void emitASMetaInfo();
  void emitMSMetaInfo();
  void emitMSPrimAttrEnabled();
  void emitLinkErrors(llvm::ArrayRef<uint32_t> Codes);
  /// Named address spaces that may be one memory, and those of coherent variables.
  void emitAddressSpaceSets(llvm::ArrayRef<uint32_t> Alias,
                            llvm::ArrayRef<uint32_t> CoherentVolatile,
                            llvm::ArrayRef<uint32_t> Coherent);
  void emitImageAliasSet(llvm::ArrayRef<llvm::Value *> Images);
  void emitDisableTiledWorkItemRasterization();
  void emitPromotionCandidates();
  void addOutputTopologyVertexCount(int32_t Count);
  void setTileShadingRateX(uint32_t Rate);
  void setTileShadingRateY(uint32_t Rate);
  void setTileShadingRateZ(uint32_t Rate);
  void markHalfPrecisionSymbols();

private:
  //===--- For the files of the builder --------------------------------------===//

  void setupFunction(llvm::Function &F, llvm::ArrayRef<std::string> ParameterNames, bool IsEntry);
  llvm::Value *createResourceIndexCall(llvm::Value *Base, llvm::Value *Index, unsigned IntrinsicID,
                                       llvm::ArrayRef<zgpu::ResourceUsage> Resources);
  void forgetDetachedBlocks();

  // OperandValues.cpp
  OperandValueCache *getValueCache(const Operand *O) const;
  bool knowsComponents(const OperandValueCache &Cache, const Operand *O) const;
  LLVMOperand pickComponents(const Operand *O);
  LLVMOperand loadValue(Operand *O);
  llvm::Value *convertConstant(const Operand *O, llvm::Value *V) const;

  // Types.cpp, Variables.cpp, StageVariables.cpp
  uint32_t makeFlags(unsigned BasicType, unsigned Precision, unsigned Qualifier) const;
  llvm::Type *getStorageType(const Symbol &Sym, llvm::Type *ElementTy, bool Widen) const;
  LLVMOperand declareGlobal(llvm::StringRef Name, Symbol &Sym, llvm::Type *ElementTy,
                            llvm::Type *ExplicitTy, bool Widen, llvm::Constant *Initializer);
  LLVMOperand declareLocal(Symbol &Sym, llvm::Type *ElementTy, llvm::Type *ExplicitTy);
  llvm::GlobalVariable *getOrInsertSymbolGlobal(llvm::StringRef Name, bool SmallAlignment,
                                                llvm::Type *Ty, unsigned Category,
                                                llvm::Constant *Initializer, bool NoNamedSpace);
  void addIoRecord(llvm::StringRef List, llvm::Value *V, int Code);
  llvm::Value *readHiddenInput(llvm::StringRef Name, uint64_t Location, uint32_t TypeWord,
                               llvm::Instruction *Before);
  llvm::Instruction *splitOffBody();
  uint32_t getMaxVertexCount() const;
  llvm::Value *buildEmitControlWord(unsigned Stream);
  llvm::GlobalVariable *getOrInsertIntGlobal(const llvm::Twine &Name);
  void setupTessControlEntry();
  void setupTessEvalEntry();
  void declareGeometryGlobals();
  void setupGeometryEntry();

  // Elements.cpp, Assignment.cpp, AggregateCopies.cpp
  void trackVec2x32Alignment(llvm::Type *ElementTy, uint64_t Alignment, unsigned Space);
  llvm::Constant *getConstantValue(const Operand *O, llvm::Type *Ty);
  llvm::Value *assignVector(Operand *Left, llvm::FixedVectorType *Ty, Operand *Right,
                            const LLVMOperand &Source, bool Volatile);
  void storeMarked(llvm::Value *V, llvm::Value *Address, const Symbol *Sym, bool Volatile);
  void rememberStore(Operand *Variable, llvm::ArrayRef<llvm::Value *> Components,
                     llvm::Value *Whole);
  void storeAggregate(llvm::Value *V, llvm::Value *Destination, bool Precise, bool Invariant,
                      bool IsSigned = true);

  // BinaryOperators.cpp
  bool isAdaptable(const Operand *O, const LLVMOperand &Record) const;
  LLVMOperand loadForOperator(Operand *O, llvm::BasicBlock *Block);
  llvm::Value *avoidZeroDivisor(llvm::Value *Divisor);
  llvm::Value *createSignedModulo(llvm::Value *X, llvm::Value *Y);
  void makeMatrix(Operand *O, const LLVMOperand &Shape);

  // Addresses.cpp
  llvm::IntegerType *getAddressType(llvm::Value *Base) const;
  llvm::Value *createAddress(llvm::Value *Base, uint32_t Offset, llvm::Value *DynamicOffset,
                             llvm::Type *Ty, bool Precise, bool Invariant,
                             llvm::Instruction *Before);
  Operand *createAddressOperand(llvm::Value *Address);

  // BlockLayout.cpp, Slots.cpp, NamedConstants.cpp, BuiltInInputs.cpp
  llvm::SmallVector<SymbolType, 8> getFieldTypes(const TypeList &Fields) const;
  uint32_t takeBlockNumber(bool IsReserved, bool IsArray);
  Operand *declareWithOperand(Symbol *Sym, llvm::Type *ElementTy, llvm::Constant *Initializer,
                              uint32_t TypeFlags);
  Symbol *getBuiltInInput(Symbol *&Known, SymbolManager &Symbols, llvm::StringRef Name,
                          const SymbolType &Ty, llvm::Type *ElementTy, uint32_t TypeFlags);
  Symbol *createBuiltInSymbol(SymbolManager &Symbols, llvm::StringRef Name, const SymbolType &Ty);
  llvm::GlobalVariable *createFlag(llvm::StringRef Name);
  zgpu::Sync decodeSemantics(uint32_t Semantics, zgpu::MemoryOrdering &Ordering);

  // Finalization.cpp, InterfaceCopies.cpp
  void initInterfacePatching(Operand *PositionRotation, AdvancedBlendInfo *Blend);
  llvm::Instruction *getFirstNonAllocaInstruction() const;
  uint32_t getNamedAddressSpace(llvm::GlobalVariable *GV);
  void mapBuiltinSemantic(unsigned Qualifier, uint32_t &Semantic, bool &ReadOnly);
  bool isInterfaceSymbol(const Symbol &Sym);
  void finalizeSymbol(Symbol &Sym, bool PatchTcsOutputs, bool DropSampleRate,
                      SubgroupGlobals &Subgroup);
  bool storeKnownBuiltin(const Symbol &Sym, llvm::GlobalVariable &GV, uint32_t Semantic,
                         SubgroupGlobals &Subgroup);
  void registerSymbol(const Symbol &Sym, llvm::GlobalVariable &GV, uint32_t Semantic);
  void addMemberLocation(const Symbol &Sym, llvm::GlobalVariable &GV);
  void finalizeNamedSymbol(Symbol &Sym, llvm::GlobalVariable &GV, bool ReadOnly);
  void storeInitializer(llvm::Constant *Pointer, llvm::Constant *Initializer);
  void storeSubgroupValues(const SubgroupGlobals &Subgroup);
  PrecisionKind getOutputPrecision(const Symbol &Sym) const;
  void patchInterfaceVariable(const Symbol &Sym, bool ReadOnly, llvm::Constant *Private,
                              llvm::Constant *Interface, llvm::Constant *Initializer);
  void copyInterfaceIn(const Symbol &Sym, llvm::Constant *Private, llvm::Constant *Interface);
  void copyInterfaceOut(const Symbol &Sym, llvm::Constant *Private, llvm::Constant *Interface,
                        llvm::Constant *Initializer);
  void preloadBarycentrics(unsigned InterpolationKind, llvm::Instruction *Before);

  // Interpolation.cpp, Derivatives.cpp
  static constexpr unsigned NumBaryDerivatives = 9;
  llvm::Instruction *getMainStart();
  llvm::Value *getBaryCoordinate(unsigned Mode, llvm::Instruction *Before);
  LLVMOperand loadBaryDerivatives(bool HasPerspective);
  llvm::Value *getInputLocation(llvm::Value *Address, llvm::StringRef List);
  Operand *interpolateInputAt(Operand *Interpolant, llvm::Value *Coordinate,
                              unsigned Interpolation);
  /// Must the shader consider that the picture is turned? Some chips do it themselves.
  bool turnsDerivatives() const;

  // Kill.cpp
  void initKillFlags();
  void emitGlobalKill();

  // BuiltInPatches.cpp
  llvm::Value *patchBuiltinInput(llvm::LoadInst *Loaded, const Symbol &Sym);
  llvm::Value *patchBuiltinOutput(llvm::Value *V, unsigned Qualifier);
  void generateAdvancedBlend(llvm::Value *Output, const AdvancedBlendInfo &Info,
                             llvm::Instruction *Before);
  llvm::LoadInst *loadNamedConstant(unsigned Number, llvm::Instruction *Before);
  llvm::Value *resizeAtEntry(llvm::Value *V, llvm::Type *Ty, bool IsSigned);
  llvm::Value *loadSampleID();
  llvm::Value *loadSampleCount(llvm::Type *Ty);
  llvm::Value *loadInvocationCount(llvm::Type *Ty);
  llvm::Value *computeSamplePosition(llvm::Type *Ty, const Symbol &Sym);
  llvm::GlobalVariable *getFovQualityInput();
  bool convertsShadingRates() const;
  llvm::Value *convertShadingRateInput(llvm::LoadInst *Loaded);
  llvm::Value *convertShadingRateOutput(llvm::Value *V);
  llvm::Value *generateShadingRate(bool IsInput, llvm::Value *Rate, llvm::Instruction *Before);
  llvm::Value *computeFragmentSize(llvm::LoadInst *Loaded);
  llvm::Value *patchDrawParameter(llvm::LoadInst *Loaded, unsigned Qualifier);
  llvm::Value *addBaseInstance(llvm::LoadInst *Loaded, const Symbol &Sym);
  llvm::Value *rotatePosition(llvm::Value *Position);
  llvm::Value *scalePointSizeForFoveation(llvm::Value *V, llvm::Instruction *Before);

  // ComputeInputs.cpp
  void setupWorkgroupPacking(SymbolManager &Symbols);
  bool usesPackedIds() const;
  void generateComputeBuiltin(unsigned Qualifier, llvm::GlobalVariable *GV,
                              llvm::Instruction *Before, bool WithSizes);
  void computeSizes(llvm::Instruction *Before);
  void computeLocalIds(llvm::GlobalVariable *Destination, llvm::Instruction *Before);
  void computeGroupIds(llvm::GlobalVariable *Destination, llvm::Instruction *Before);
  llvm::Value *computeLocalIndex(llvm::Instruction *Before);
  llvm::Value *computeSubgroupInvocationID(llvm::Instruction *Before);
  llvm::Value *computeNumSubgroups(llvm::Instruction *Before);
  void storeTriple(llvm::Value *const (&V)[3], llvm::GlobalVariable *Destination,
                   llvm::StringRef Name, llvm::Instruction *Before);
  void storeScalar(llvm::Value *V, llvm::GlobalVariable *GV, llvm::Instruction *Before);
  llvm::Value *generateSubgroupMask(llvm::Value *Id, uint32_t SubgroupSize,
                                    llvm::Instruction *Before, unsigned Qualifier);
  llvm::Value *generateElectedSequence(llvm::Constant *Start, llvm::Instruction::BinaryOps Op,
                                       llvm::Value *Step, llvm::Instruction *Before);
  void storeNumWorkGroupsFromSemantics(llvm::Value *Destination, bool IsTask);

  // Comparisons.cpp, Conversions.cpp, SimpleFunctions.cpp, Indexing.cpp
  Operand *createBool(llvm::Value *V, int Width = E_WIDTH_SINGLE);
  Operand *createElementOperand(const Operand *O, llvm::Value *Part, const GlslType &Ty);
  llvm::Value *compareMembers(unsigned Operator, llvm::Value *A, const GlslType &AType,
                              llvm::Value *B, const GlslType &BType);
  Operand *relabel(Operand *O, int Width, bool IsInt, bool IsUint);
  Operand *castNumbers(Operand *O, unsigned Operator, int Width, unsigned RoundingMode);
  Operand *selectForBool(Operand *O, bool ToInteger, int Width);
  Operand *mapComponents(Operand *O, llvm::function_ref<llvm::Value *(llvm::Value *)> Change);
  Operand *mapToBools(Operand *O, llvm::function_ref<llvm::Value *(llvm::Value *)> Test);
  llvm::Value *applySwizzleToIndex(const Operand *Source, llvm::Value *Index);

  // BufferPointers.cpp
  llvm::Value *getVkPointerElement(llvm::Value *VkPointer, unsigned Bits);
  llvm::Value *accessThroughVkPointer(llvm::Type *Ty, llvm::Value *VkPointer, llvm::Value *Element,
                                      llvm::Value *ToStore);

  // Atomics.cpp
  llvm::Value *getAtomicWord(Operand *O);
  llvm::Value *getAtomicAddress(Operand *O, llvm::Type *WordTy);
  Operand *makeAtomicResult(llvm::Value *Old, bool IsUnsigned);
  Operand *getCounterConstant(unsigned Number);

  // DrawParameters.cpp
  void declareConstRamGlobal(llvm::StringRef Name, llvm::FixedVectorType *Ty, uint32_t TypeWord);

  // MeshShaders.cpp
  llvm::Value *getMeshElementOffset(llvm::Value *Address);
  void lowerMeshPayload(llvm::GlobalVariable *Payload, bool IsMesh);

  // MetaInfo.cpp
  void emitRecord(llvm::StringRef Name, llvm::ArrayRef<uint32_t> Words);
  void addVectorNode(llvm::StringRef List, llvm::ArrayRef<uint32_t> Words);
  void addCountNode(llvm::StringRef List, llvm::ArrayRef<uint32_t> Numbers);

  static constexpr uint32_t DescriptorBytes = 64;
  /// Words of the driver's limits.
  static constexpr unsigned MaxSamplesWord = 74, WorkGroupCountWord = 78;

  CompileData &Data;
  unsigned Stage;
  bool IsVulkan;
  llvm::ArrayRef<uint32_t> Limits = {};

  OperandStack Operands;
  bool mKeepsOperands = false; ///< those of the current statement
  llvm::SpecificBumpPtrAllocator<OperandValueCache> Caches;
  /// Counts the stretches of code in which a value that was loaded stays known.
  uint32_t mCodeStretch = 1;
  /// Blocks that may never get a place in a function.
  std::vector<llvm::WeakTrackingVH> DetachedBlocks;

  /// Uniforms whose pairs of 32 bits may be read at once, and those where that can't be.
  llvm::MapVector<llvm::GlobalVariable *, bool> mVec2x32Candidates;
  llvm::DenseMap<llvm::GlobalVariable *, bool> mVec2x32Blocked;
  std::map<std::pair<llvm::Function *, uint32_t>, llvm::Value *> mSemanticValues;
  /// The members' places in a structure, by what decides on them.
  mutable std::map<std::tuple<const TypeList *, BlockLayout, bool, uint32_t>, std::vector<uint32_t>>
      mMemberOffsets;
  std::optional<uint32_t> mNextConstRamSlot;
  std::vector<llvm::GlobalVariable *> mMeshPayloads;
  std::vector<llvm::BasicBlock *> mMeshExitBlocks;
  /// Barycentric coordinates, by mode.
  llvm::WeakTrackingVH mBaryCoordinates[6];
  llvm::Value *mBaryComponents[6][2] = {};
  llvm::Value *mBaryDerivatives[2][NumBaryDerivatives] = {}; ///< without and with perspective
  llvm::AllocaInst *mMainStart = nullptr;

  std::unique_ptr<ModuleUpdaterHelper> mModuleUpdater;
  std::unique_ptr<DebugInfoSetup> mDebugInfo;
  std::unique_ptr<RTCodeGenHelper> mRTHelper; ///< of a shader with rays
};

/// How many units of samplers a type takes.
uint32_t countSamplerUnits(const GlslType &Ty);
/// Writes the stage into the module, in place of another one.
void setModuleShaderStage(llvm::Module &M, unsigned Stage);

} // namespace zcc

#endif
