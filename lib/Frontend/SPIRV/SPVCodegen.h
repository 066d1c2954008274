//===- SPVCodegen.h - Builds the IR of one SPIR-V shader -------------------===//
//
// The visitor behind the decoder. It turns each instruction into calls of the IR
// builder and remembers under the instruction's id what came out:
//
//   SPVCodegen Visitor(Log, Builder, &Specializations, Attachments);
//   bool Compiled = SPVDecoder(Visitor, Words, Size, EntryPoint, false).decode();
//
// Values are operands of the builder. A scalar, vector or matrix is held by its
// components. A structure or array is one IR value, or stays in memory that nobody
// writes. Pointers are addresses, but those into buffers that a shader keeps in
// variables are descriptors ($VkPointer).
//
// The class is one for the decoder. Its sources are named after the instructions that
// they translate.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_SPIRV_SPVCODEGEN_H
#define ZCC_FRONTEND_SPIRV_SPVCODEGEN_H

#include "Frontend/Builder/CodeGenHelper.h"
#include "Frontend/Builder/Rounds.h"
#include "Frontend/SPIRV/DecorationInfo.h"
#include "Frontend/SPIRV/ModuleScan.h"
#include "Frontend/SPIRV/SPVVisitor.h"
#include "Request/ElementLists.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallSet.h"
#include <map>
#include <optional>

namespace zcc {

class InfoSink;
struct BuiltInVariable;

/// How the memory behind a pointer is laid out. Chains into it inherit the record.
struct PointerLayout {
  /// Elements lie where the type's decorations say. Otherwise LLVM's layout holds.
  bool byteOffsets = false;
  /// Of the matrix that the pointer leads to or into, in bytes; -1 without one.
  int32_t matrixStride = -1;
  bool rowMajor = false;
  bool readOnly = false;
  bool isVolatile = false;
};

/// The first two words of an instruction with a result.
struct SPVResult {
  uint32_t typeId;
  uint32_t id;
  const SPVTypeRecord *type;
  /// Type flags of the result: those of the type, and 16 bits when it is relaxed.
  uint32_t flags;

  bool isRelaxed() const { return flags & TypeFlag::Bits16; }
};

class SPVCodegen : public SPVVisitor {
public:
  /// All must outlive the object. The specializations may be null.
  SPVCodegen(InfoSink &infoLog, CodeGenHelper &helper, const SpecializationMap *specializations,
             llvm::ArrayRef<InputAttachment> inputAttachments);
  ~SPVCodegen() override;

  llvm::Module *getModule() override { return mCGHelper.getModule(); }
  SymbolManager &getSymbolManager() { return mSymbolManager; }

  //===--- What the decoder calls: SPVCodegen.cpp and the files of the handlers -===//

  bool reportMessage(const char *text, uint32_t severity) override;
  void preScanModule(SPVModuleLayout &layout) override;
  void finishModule() override;
  void pushLineInfo(uint32_t line, bool fromOpLine) override;
  void popLineInfo(bool fromOpLine) override;
  bool selectReachableFunctions(llvm::BitVector &functions) override;
  void passOver(SPVSlots slots) override;

  bool visitMiscellaneous(SPVWords operands, uint32_t opcode) override;
  bool visitDebug(SPVWords operands, uint32_t opcode) override;
  bool visitAnnotation(SPVWords operands, uint32_t opcode) override;
  bool visitExtension(SPVWords operands, uint32_t opcode) override;
  bool visitModeSetting(SPVWords operands, uint32_t opcode) override;
  bool visitTypeDeclaration(SPVWords operands, uint32_t opcode) override;
  bool visitConstantInst(SPVWords operands, uint32_t opcode) override;
  bool visitMemoryInst(SPVWords operands, uint32_t opcode) override;
  bool visitFunctionInst(SPVWords operands, uint32_t opcode) override;
  bool visitImageInst(SPVWords operands, uint32_t opcode) override;
  bool visitConversionInst(SPVWords operands, uint32_t opcode) override;
  bool visitCompositeInst(SPVWords operands, uint32_t opcode) override;
  bool visitArithmeticInst(SPVWords operands, uint32_t opcode) override;
  bool visitBitInst(SPVWords operands, uint32_t opcode) override;
  bool visitRelationalInst(SPVWords operands, uint32_t opcode) override;
  bool visitDerivativeInst(SPVWords operands, uint32_t opcode) override;
  bool visitControlFlowInst(SPVWords operands, uint32_t opcode) override;
  bool visitAtomicInst(SPVWords operands, uint32_t opcode) override;
  bool visitPrimitiveInst(SPVWords operands, uint32_t opcode) override;
  bool visitBarrierInst(SPVWords operands, uint32_t opcode) override;
  bool visitGroupInst(SPVWords operands, uint32_t opcode) override;
  bool visitDeviceEnqueueInst(SPVWords operands, uint32_t opcode) override;
  bool visitPipeInst(SPVWords operands, uint32_t opcode) override;
  bool visitSubgroupInst(SPVWords operands, uint32_t opcode) override;
  bool visitRayTracingInst(SPVWords operands, uint32_t opcode) override;
  bool visitCooperativeMatrixInst(SPVWords operands, uint32_t opcode) override;
  bool visitReservedInst(SPVWords operands, uint32_t opcode) override;

private:
  //===--- Messages and ids: SPVCodegen.cpp -------------------------------------===//

  bool reportError(const llvm::Twine &text);
  /// What the module may ask for, but the compiler or the GPU can't do. False, for the handler to
  /// return.
  bool reportLimit(const llvm::Twine &text);
  bool mLimitReported = false;
  bool reportUnsupportedInstruction(uint32_t opcode);

  /// Some handlers read their result twice. Another instruction with its id ends the compile.
  void noteType(uint32_t id, uint32_t typeId);
  /// Takes the type and the id of the result off the operands.
  SPVResult readResultHeader(SPVWords &operands);
  /// RelaxedPrecision counts from the fragment stage on.
  bool isRelaxedPrecision(uint32_t id) const;
  uint32_t getResultFlags(uint32_t typeId, uint32_t id) const;
  const DecorationInfo *findDecoration(uint32_t id) const;
  bool isDecorated(uint32_t id, uint32_t flags) const;

  const SPVTypeRecord &getType(uint32_t typeId) const;
  /// The type of a value.
  const SPVTypeRecord &getTypeOf(uint32_t id) const;
  uint32_t getTypeIdOf(uint32_t id) const;
  /// What a pointer type points to.
  uint32_t getPointeeId(uint32_t pointerTypeId) const;
  /// Signs don't count.
  bool isSameInMemory(uint32_t typeA, uint32_t typeB) const {
    llvm::Type *A = mTypeManager.getCachedLLVMType(typeA, false);
    return typeA == typeB ||
           (A && A == mTypeManager.getCachedLLVMType(typeB, false) &&
            !((getType(typeA).typeFlags ^ getType(typeB).typeFlags) & TypeFlag::Boolean));
  }
  bool isAggregate(const SPVTypeRecord &Type) const {
    return Type.kind == SPVTypeKind::Array || Type.kind == SPVTypeKind::Struct;
  }
  bool isResource(const SPVTypeRecord &Type) const {
    return Type.kind == SPVTypeKind::Image || Type.kind == SPVTypeKind::Sampler ||
           Type.kind == SPVTypeKind::SampledImage;
  }

  /// The operand that stands for an id. A variable counts as used from now on.
  Operand *getIdOperand(uint32_t id);
  Operand *findIdOperand(uint32_t id);
  bool setValue(uint32_t id, Operand *O);
  /// Of an integer constant.
  uint64_t getConstantValue(uint32_t id) const;
  void markUsed(Symbol *Sym) { Sym->flags |= SymbolFlag::isUsed | SymbolFlag::isActive; }

  /// The instructions of the result may be changed as its decorations allow, or the default of one
  /// of these types. To be called before they are built.
  void applyFloatControls(uint32_t resultId, llvm::ArrayRef<uint32_t> typeIds);
  uint32_t getFloatControlsMode(uint32_t id, bool useDefault);

  //===--- Values as IR: Values.cpp ---------------------------------------------===//

  /// A value as one IR value: scalar, vector, array of columns, structure.
  llvm::Value *getWholeValue(uint32_t id);
  llvm::Value *getWholeValue(Operand *O, uint32_t typeId, const PointerLayout *Layout);
  /// The other way round.
  Operand *createValueOperand(llvm::Value *V, uint32_t typeId, uint32_t flags);
  Operand *createValueOperand(llvm::Value *V, const SPVResult &R) {
    return createValueOperand(V, R.typeId, R.flags);
  }
  Operand *createPointerOperand(llvm::Value *Address, uint32_t pointeeId, uint32_t flags,
                                Symbol *Sym = nullptr);
  void setMatrixShape(Operand *O, const SPVTypeRecord &Type);
  llvm::Value *castTo(llvm::Value *V, llvm::Type *Ty, bool IsSigned);
  /// A count or distance as wide as the result's type, which may be any integer.
  Operand *createCountOperand(const SPVResult &R, llvm::Value *Count);
  /// Both to 16 bits when the result is relaxed.
  Operand *narrowFor(const SPVResult &R, Operand *O);
  Operand *fitTo(const SPVResult &R, Operand *O);
  Operand *getRelaxedOperand(const SPVResult &R, uint32_t id) {
    return narrowFor(R, getIdOperand(id));
  }

  //===--- Modes: Modes.cpp -----------------------------------------------------===//

  bool visitEntryPoint(SPVWords operands);
  bool visitExecutionMode(SPVWords operands);
  bool visitExecutionModeId(SPVWords operands);
  bool visitCapability(uint32_t capability);
  bool setTessellationMode(uint32_t mode, SPVWords literals);
  bool setGeometryMode(uint32_t mode, SPVWords literals);
  bool setFragmentMode(uint32_t mode);
  bool reportUnsupportedMode(uint32_t mode);
  bool setComputeMode(uint32_t mode, SPVWords literals);
  bool setMeshMode(uint32_t mode, SPVWords literals);
  bool setTileShadingRate(SPVWords literals);
  bool setDerivativeGroupLinear();
  void checkDerivativeGroup();
  bool setDerivativeGroupQuads();
  void setDefaultPrecisions();
  /// Of a symbol, by its decoration and the defaults for its storage class.
  uint32_t getPrecisionOfDecoration(const DecorationInfo *Decoration) const;
  uint32_t getSymbolPrecision(uint32_t precision, uint32_t storageClass) const;

  //===--- Types: TypeDeclarations.cpp ------------------------------------------===//

  uint32_t getArrayLength(SPVWords Words);
  void finishTypeDeclaration(uint32_t Id, std::unique_ptr<SPVTypeRecord> Owned);
  void declareNumberType(SPVTypeRecord &Record, uint32_t opcode, SPVWords operands);
  void declareArrayType(SPVTypeRecord &Record, uint32_t id, uint32_t elementId, uint32_t length);
  void declareCooperativeMatrixType(SPVTypeRecord &Record, SPVWords Words);
  void declarePointerType(SPVTypeRecord &Record, uint32_t Id, SPVWords Words);
  void declareStructType(SPVTypeRecord &Record, uint32_t id, SPVWords members);
  void buildLLVMType(uint32_t id, const SPVTypeRecord &Record);
  void computeStructLayout(uint32_t structId, SPVTypeRecord &Record);
  void resolveForwardReferences(uint32_t typeId);
  bool hasAllLLVMTypes(const SPVTypeRecord &Record) const;

  bool isWorkgroupBlockPointer(uint32_t typeId) const;
  /// Each member of a block gets a symbol. Structures that hold each other twice have millions, and
  /// thousands of blocks can be of one type.
  void checkMemberCount(uint32_t blockId);
  bool isArrayOfBlocks(const SPVTypeRecord &Type) const;
  bool is32BitScalarType(const SPVTypeRecord &Type) const;
  /// The numbers that the type is made of.
  const SPVTypeRecord &getScalarType(const SPVTypeRecord &Type) const;
  /// Bytes of one component in memory.
  uint32_t getComponentSize(const SPVTypeRecord &Type) const;
  /// Bytes of a value in memory; that of a matrix depends on its layout.
  uint32_t getMemorySize(uint32_t typeId, int32_t matrixStride = -1, bool rowMajor = false) const;
  bool has64BitMembers(uint32_t typeId) const;
  /// Bytes of a value as transform feedback writes it: in words, those of 64 bits at multiples
  /// of 8.
  uint32_t getCapturedSize(uint32_t typeId) const;
  uint32_t getElementStride(const SPVTypeRecord &Array) const;
  llvm::Type *getWidenedType(llvm::Type *Ty, uint32_t Count);

  //===--- Constants: Constants.cpp, SpecConstantOps.cpp ------------------------===//

  bool generateScalarConstant(SPVWords operands, uint32_t opcode, bool isSpecialization);
  bool declareSpecConstant(const SPVResult &R, uint32_t opcode, uint64_t literal);
  void noteLocalSize(uint32_t id, uint32_t specId);
  void noteWorkgroupSize(uint32_t id, llvm::ArrayRef<uint32_t> constituents);
  bool generateNullConstant(SPVWords operands);
  bool generateConstantComposite(SPVWords operands);
  bool handleSpecCompositeConstruct(SPVWords operands);
  bool generateSpecConstantOp(SPVWords operands);
  bool generateInnerOperation(uint32_t opcode, SPVWords operands);
  Operand *createSpecConstantVariable(const SPVResult &R, Symbol *&Sym);
  /// All numbers in a constant, one after the other, each extended by its type. Those of floats
  /// aren't known, except for 0.
  using FoldedParts = llvm::SmallVector<llvm::Optional<uint64_t>, 4>;
  FoldedParts getFoldedParts(uint32_t id) const;
  uint32_t countParts(uint32_t typeId) const;
  uint32_t countPartsBefore(uint32_t typeId, SPVWords indices) const;
  /// Empty when the result isn't known.
  FoldedParts foldConstantOp(uint32_t opcode, const SPVResult &R, SPVWords operands);

  //===--- Variables: Variables.cpp, InterfaceVariables.cpp ----------------------===//

  struct VariableInfo;
  bool visitVariable(SPVWords operands);
  bool declareVariableSymbol(const SPVResult &R, uint32_t storageClass, SPVWords initializer);
  std::string getVariableName(VariableInfo &Info);
  /// Stands between a name of the module and its id.
  static constexpr char UniqueEnding[] = "_$id_";
  std::string getUniqueName(uint32_t id) const;
  std::optional<VariableInfo> describeVariable(const SPVResult &R, uint32_t storageClass,
                                               const DecorationInfo *Found);
  bool createResourceSymbol(VariableInfo &Info);
  /// Leaves Info without a symbol when another variable stands for the same built-in.
  void createInputSymbol(VariableInfo &Info);
  void createOutputSymbol(VariableInfo &Info);
  void createUserInput(VariableInfo &Info);
  bool isInterpolatedAtSample(const DecorationInfo &Decoration) const;
  void createUserOutput(VariableInfo &Info);
  void createPrimitiveInput(VariableInfo &Info);
  void createPrimitiveOutput(VariableInfo &Info);
  bool declareStorage(VariableInfo &Info, SPVWords initializer);
  /// A geometry shader emits its vertices with what these outputs hold.
  void noteStreamOutput(const Symbol *Sym, uint32_t stream);
  void addTransformFeedback(const VariableInfo &Info);
  bool declareLocalVariable(const SPVResult &R, SPVWords initializer);
  Operand *createLocalVariable(uint32_t typeId, bool relaxed);
  void declareWorkgroupBlock(const SPVResult &R, SPVWords initializer);
  void declareTaskPayload(const SPVResult &R);

  //===--- Built-in variables: BuiltInSymbols.cpp ---------------------------------===//

  void createBuiltInInput(VariableInfo &Info, const BuiltInVariable &Row);
  void createBuiltInVarying(VariableInfo &Info, const BuiltInVariable &Row);
  void noteBuiltInInput(VariableInfo &Info);
  void createBuiltInOutput(VariableInfo &Info, const BuiltInVariable &Row);
  void createVertexOutput(VariableInfo &Info, const BuiltInVariable &Row);
  void createOutputRegister(VariableInfo &Info, const BuiltInVariable &Row, uint64_t Flags);
  void markTessellationLevels(VariableInfo &Info);
  void patchFragCoordInput(Operand *O);

  //===--- Interface blocks: InterfaceBlocks.cpp ---------------------------------===//

  /// A block of inputs or outputs has no variable of its own. Each member that is no structure has
  /// a symbol, and a path of member indices that leads to it.
  struct BlockParts {
    llvm::SmallVector<Symbol *, 8> mBlockMemberSymbols;
    llvm::SmallVector<llvm::SmallVector<uint32_t, 2>, 8> mBlockMemberPaths;
    /// Indices of arrays around the members that a chain has taken so far.
    llvm::SmallVector<llvm::Value *, 2> Indices;

    /// The parts below a member.
    BlockParts select(uint32_t Member) const;
  };
  struct BlockWalk;
  bool mixesBuiltIns(uint32_t structId) const;
  bool isIoBlockVariable(const SPVResult &R, uint32_t storageClass);
  bool declareIoBlockVariable(const SPVResult &R, uint32_t storageClass, SPVWords initializer);
  bool flattenIoBlockMembers(BlockWalk &Walk, uint32_t structId, const DecorationInfo &Base,
                             const std::string &Name);
  bool declareBlockMember(BlockWalk &Walk, uint32_t structId, uint32_t Index,
                          const DecorationInfo &Decoration, std::string Name);
  void addMemberFeedback(BlockWalk &Walk, Symbol *Sym, uint32_t TypeId,
                         const DecorationInfo &Decoration);
  Symbol *createInterfaceSymbol(uint32_t qualifier, uint32_t storageClass, llvm::StringRef name,
                                SymbolType type, const DecorationInfo &decoration,
                                bool perVertexArray, llvm::Type *irType);
  Symbol *createListedSymbol(uint32_t qualifier, bool IsOutput, const SymbolType &type,
                             bool perVertexArray);
  void applyMemberDecorations(Symbol &Sym, const DecorationInfo &decoration);
  void declareMemberVariable(Symbol *Sym, llvm::Type *irType);
  /// With a vertex, what that vertex of the fragment's primitive has.
  llvm::Value *loadBlockParts(const BlockParts &Parts, uint32_t typeId,
                              llvm::Value *Vertex = nullptr);
  void storeBlockParts(const BlockParts &Parts, uint32_t typeId, llvm::Value *V);
  using PartVisitor =
      llvm::function_ref<void(const BlockParts &Part, uint32_t typeId, llvm::Value *V)>;
  void visitBlockParts(const BlockParts &Parts, uint32_t typeId, llvm::Value *V, PartVisitor Visit);
  llvm::Value *getPartAddress(const BlockParts &Parts);

  //===--- Uniform and storage blocks: BufferBlocks.cpp --------------------------===//

  bool declareBufferBlockVariable(const SPVResult &R, uint32_t storageClass);
  uint32_t getMarksOfMembers(uint32_t typeId);
  Symbol *createBufferBlockSymbol(uint32_t variableId, uint32_t typeId, uint32_t storageClass,
                                  bool isStorageBlock, llvm::StringRef name);
  bool isTileAttachmentStorageBlock(const SPVResult &R, uint32_t storageClass) const;
  Operand *indexBlockArray(Symbol *Block, llvm::Value *Index);

  //===--- Access chains: AccessChains.cpp ---------------------------------------===//

  struct Chain;
  class ByteOffset;
  bool generateAccessChain(SPVWords operands, uint32_t opcode);
  void checkChain(const SPVResult &R, uint32_t baseId, SPVWords indices) const;
  /// False when the chain is complete with it.
  bool takeVertexIndex(Chain &C);
  void classifyMeshOutputAccess(uint32_t chainId, uint32_t baseId);
  void classifyMeshOutput(uint32_t chainId, uint32_t qualifier);
  /// False when the chain ends at a part of the block.
  bool selectBlockMember(Chain &C);
  void noteQualifier(const Symbol *Sym);
  void emitTypedAccessChain(Chain &C);
  void emitByteOffsetAccessChain(Chain &C);
  void enterBlockArray(Chain &C);
  void addIndexOffset(Chain &C, ByteOffset &Offset);
  void finishChain(Chain &C, Operand *O);
  llvm::Value *getIndexValue(uint32_t id);
  llvm::Optional<int64_t> getConstantIndex(uint32_t id) const;
  uint32_t getArrayStride(uint32_t pointerTypeId) const;
  PointerLayout getPointerLayout(uint32_t pointerId) const;
  void checkCarriedPointer(uint32_t pointerId) const;
  void joinPointerLayouts(uint32_t resultId, llvm::ArrayRef<uint32_t> pointerIds);
  PointerLayout getDefaultLayout(uint32_t pointerTypeId) const;

  //===--- Memory: Memory.cpp, TypedMemory.cpp -----------------------------------===//

  bool emitLoad(SPVWords operands);
  /// Next are the module's words behind the load: a value may stay where it is for a store there.
  bool load(const SPVResult &R, uint32_t pointerId, const PointerLayout &Layout, SPVWords next);
  void noteAccess(uint32_t pointerId, bool reads, bool writes);
  Operand *loadScalarOrVector(const SPVResult &R, Operand *Source, const PointerLayout &Layout);
  Operand *loadPointer(const SPVResult &R, Operand *Source, const PointerLayout &Layout);
  llvm::Value *loadBlockArray(uint32_t variableId, const PointerLayout &Layout);
  Operand *loadSpecialInput(const SPVResult &R, Symbol *Sym);
  bool isPerVertexInput(uint32_t pointerId) const;
  llvm::Value *loadAtVertex(uint32_t pointerId, uint32_t typeId, llvm::Value *Vertex);
  llvm::Value *loadAtAllVertices(uint32_t pointerId, uint32_t typeId);
  bool emitStore(SPVWords operands);
  bool store(uint32_t pointerId, uint32_t objectId, const PointerLayout &Layout);
  /// For values that are no result of an instruction.
  static constexpr uint32_t UnnamedId = 0;
  bool storeMeshOutput(uint32_t pointerId, uint32_t objectId);
  bool storeMeshOutputs(uint32_t variableId, llvm::Value *V);
  uint32_t prepareMeshOutputs(uint32_t variableId);
  void storeMeshOutputAt(uint32_t variableId, llvm::Value *Number, llvm::Value *V);
  void storeMeshInitialValues();
  void storeMeshElement(uint32_t pointerId, uint32_t typeId, llvm::Value *V, Operand *Index);
  bool isMeshOutput(uint32_t pointerId) const;
  Operand *getPrimitiveIndices(uint32_t pointerId, uint32_t objectId);
  uint32_t getMeshQualifier(uint32_t pointerId) const;
  void storeMeshAttribute(uint32_t qualifier, Operand *Destination, Operand *Object,
                          Operand *Index);
  void storeMeshValue(uint32_t qualifier, uint32_t typeId, llvm::Value *Address, llvm::Value *V,
                      Operand *Index);
  void storeOperand(Operand *Destination, uint32_t typeId, const PointerLayout &Layout,
                    uint32_t objectId);
  bool emitCopyObject(SPVWords operands);
  bool emitCopyLogical(SPVWords operands);
  bool emitCopyMemory(SPVWords operands);
  bool haveSameLayout(uint32_t typeA, uint32_t typeB) const;
  bool emitArrayLength(SPVWords operands);
  bool emitPtrCompare(SPVWords operands, uint32_t opcode);
  bool emitPtrDiff(SPVWords operands);
  llvm::Value *getPointerValue(uint32_t id);
  llvm::Value *getCarriedPointer(uint32_t id);
  llvm::Value *getVkPointerField(llvm::Value *Pointer, unsigned Field);

  // Values of any type between IR values and memory of any layout. An address is a pointer or a
  // descriptor.
  llvm::Value *loadComposite(uint32_t typeId, llvm::Value *address, const PointerLayout &layout);
  void storeTypedValue(uint32_t typeId, llvm::Value *address, llvm::Value *value,
                       const PointerLayout &layout);
  void copyTypedMemory(uint32_t toTypeId, llvm::Value *to, const PointerLayout &toLayout,
                       uint32_t fromTypeId, llvm::Value *from, const PointerLayout &fromLayout);
  llvm::Value *getElementAddress(uint32_t typeId, llvm::Value *address, uint32_t index,
                                 const PointerLayout &layout);
  llvm::Value *getMatrixElementAddress(const SPVTypeRecord &Matrix, llvm::Value *address,
                                       uint32_t column, uint32_t row, const PointerLayout &layout);
  PointerLayout getElementLayout(uint32_t typeId, uint32_t index,
                                 const PointerLayout &layout) const;
  llvm::Value *createAddress(llvm::Value *base, uint32_t offset, llvm::Type *type);
  llvm::Value *loadLeaf(llvm::Value *address, llvm::Type *type, const PointerLayout &layout);
  void storeLeaf(llvm::Value *value, llvm::Value *address, const PointerLayout &layout);
  bool clearLargeVariable(llvm::Value *address, llvm::Value *value, const PointerLayout &layout);
  /// Ends the compile for a value that is too large to be moved element by element.
  void checkElementCount(uint32_t typeId) const;

  //===--- Functions and control flow: Functions.cpp, ControlFlow.cpp ------------===//

  bool emitFunction(SPVWords operands);
  void bindParameter(const SPVModuleScan::Parameter &Parameter, llvm::Function::arg_iterator &Arg);
  Operand *bindResource(const SPVModuleScan::Parameter &Parameter, llvm::Argument *Sampler,
                        llvm::Argument *Own);
  bool emitFunctionEnd();
  bool emitFunctionCall(SPVWords operands);
  enum class ResourceKind { None, Texture, StorageImage };
  ResourceKind getResourceKind(uint32_t parameterTypeId) const;
  bool isSharedMemoryPassed() const;
  llvm::FunctionType *getFunctionType(uint32_t functionId);
  llvm::ArrayRef<SPVModuleScan::Parameter> getParameters(uint32_t functionId) const;
  bool returnsThroughPointer(const SPVTypeRecord &Result) const;
  llvm::Function *getCallee(uint32_t functionId);
  std::string getFunctionName(uint32_t functionId) const;
  void resolvePhiIncomings();
  void markStructuredBranches();
  void expandPerWaveStores();
  void repairDominance();

  bool emitPhi(SPVWords operands);
  void emitLoopMerge(SPVWords operands);
  bool emitSelectionMerge(SPVWords operands);
  void emitLabel(uint32_t id);
  void emitBranchConditional(SPVWords operands);
  void emitSwitch(SPVWords operands);
  void emitKill();
  void emitReturnValue(uint32_t valueId);
  llvm::BasicBlock *getLabelBlock(uint32_t id);
  llvm::Value *getCondition(uint32_t id);
  /// To be called when a builder operation may have opened another block.
  void noteCurrentBlock();

  //===--- Values: Arithmetic.cpp, Comparisons.cpp, Composites.cpp, --------------===//
  //===--- Conversions.cpp, ExtendedInstructions.cpp -----------------------------===//

  /// Rows and columns of a number, 1 and 1 for a scalar.
  std::pair<uint32_t, uint32_t> getShape(uint32_t typeId) const;
  /// These end the compile when the operands are no numbers that the instruction could combine.
  void checkKinds(SPVWords operands, uint32_t opcode) const;
  void checkShapes(SPVWords operands, uint32_t opcode) const;
  /// The same for instructions that take nothing else: Signatures.cpp.
  void checkSignature(SPVWords operands, uint32_t opcode) const;
  /// False, with a message, for those that we don't know.
  bool checkBuiltIn(uint32_t builtIn, uint32_t typeId, uint32_t storageClass, bool isMember);
  bool isOfKind(uint32_t typeId, llvm::StringRef kind) const;
  bool generateBinaryOp(SPVWords operands, uint32_t opcode);
  bool emitBinaryOperation(SPVWords operands, uint32_t opcode);
  /// The matrices whose product this is, from left to right: only itself when it is none.
  llvm::SmallVector<uint32_t, 4> getFactors(uint32_t matrixId) const;
  void noteMatrixProduct(uint32_t productId, uint32_t leftId, uint32_t rightId);
  /// What a vector is multiplied with in place of the matrix.
  llvm::SmallVector<uint32_t, 4> getFactorsForVector(uint32_t matrixId) const;
  bool emitUnaryOperation(SPVWords operands, uint32_t opcode);
  bool emitIntegerDotProduct(SPVWords operands, uint32_t opcode);
  bool generateComparison(SPVWords operands, uint32_t opcode);
  bool generateLogicalOp(SPVWords operands, uint32_t opcode);
  bool generateSelect(SPVWords operands);
  llvm::Value *createSelectValue(llvm::Type *Ty, llvm::Value *Condition, llvm::Value *True,
                                 llvm::Value *False);

  bool generateVectorShuffle(SPVWords operands);
  bool generateCompositeExtract(SPVWords operands);
  bool generateCompositeInsert(SPVWords operands);
  void checkConstituents(const SPVResult &R, SPVWords constituents) const;
  bool emitCompositeConstruct(SPVWords operands);
  llvm::Value *getStoredValue(uint32_t id);
  llvm::Value *buildAggregateValue(const SPVResult &R, SPVWords constituents);
  bool emitVectorInsertDynamic(SPVWords operands);

  bool emitBitcast(const SPVResult &R, uint32_t sourceId);
  Operand *widenToType(Operand *O, const SPVTypeRecord &scalar);
  Operand *convertPointerInteger(const SPVResult &R, Operand *Source, bool toPointer);
  uint32_t getRoundingMode(uint32_t id) const;

  bool visitExtInst(SPVWords operands);
  bool generateGLSLStd450(const SPVResult &R, uint32_t instruction, SPVWords operandIds);
  void adaptExtendedOperands(const SPVResult &R, uint32_t instruction, Operand *(&Operands)[3]);
  Operand *buildStdFunction(const SPVResult &R, uint32_t instruction, Operand *const (&Given)[3]);

  //===--- Images.cpp, Atomics.cpp, Subgroups.cpp, Miscellaneous.cpp -------------===//

  struct ImageOperands;
  bool emitSampledImage(SPVWords operands);
  bool emitImage(SPVWords operands);
  bool emitImageSample(SPVWords operands, uint32_t opcode, uint32_t flags);
  bool emitImageReadWrite(SPVWords operands, uint32_t opcode);
  bool emitSubpassRead(const SPVResult &R, Operand *Image, uint32_t imageId,
                       const ImageOperands &Extra);
  ImageInfo getImageInfo(uint32_t id) const;
  Operand *getPlaceOperand(uint32_t id);
  ImageOperands readImageOperands(SPVWords operands);

  static uint32_t convertMemorySemantics(uint32_t semantics, uint32_t scope, bool reads,
                                         bool writes);
  void emitMemoryBarrier(uint32_t scope, uint32_t semantics);

  Operand *emitSubgroupOperation(const SPVResult &R, uint32_t opcode, SPVWords operands);
  Operand *emitSubgroupAllEqual(const SPVResult &R, uint32_t valueId);
  Operand *emitSubgroupBroadcast(const SPVResult &R, uint32_t opcode, SPVWords operands);
  Operand *emitSubgroupBallot(const SPVResult &R, uint32_t predicateId);
  Operand *emitSubgroupBallotBit(const SPVResult &R, uint32_t opcode, SPVWords operands);
  Operand *emitSubgroupBallotBitCount(const SPVResult &R, SPVWords operands);
  Operand *emitSubgroupBallotFind(const SPVResult &R, uint32_t opcode, uint32_t valueId);
  Operand *emitSubgroupShuffle(const SPVResult &R, uint32_t opcode, SPVWords operands);
  Operand *emitSubgroupArithmetic(const SPVResult &R, uint32_t opcode, SPVWords operands);
  llvm::Value *shuffle(llvm::Value *V, llvm::Value *Selector, uint32_t Mode, uint32_t ClusterCode);
  llvm::Value *swapInQuad(llvm::Value *V, llvm::Value *Direction);
  llvm::Value *readFromQuad(llvm::Value *V, llvm::Value *Place);
  Operand *emitSubgroupQuad(const SPVResult &R, uint32_t opcode, SPVWords operands);
  Operand *emitSubgroupQuadAllAny(const SPVResult &R, uint32_t opcode, uint32_t predicateId);
  LLVMOperand getSubgroupValue(uint32_t id);
  Operand *createSubgroupResult(const SPVResult &R, LLVMOperand Record);
  llvm::Value *getSubgroupInvocation();
  llvm::Value *getBallot(uint32_t id);

  bool emitUndef(SPVWords operands);
  void emitMeshTasks(SPVWords operands);
  void setMeshOutputs(SPVWords operands);

  //===--- Ray queries: RayQueries.cpp --------------------------------------------===//

  bool emitRayQueryInitialize(SPVWords operands);
  bool emitRayQuestion(SPVWords operands, uint32_t opcode);

  //===--- Ray pipelines: RayPipeline.cpp ----------------------------------------===//

  /// A payload or callable data.
  struct RayVariable {
    uint32_t Id, PointeeId, Category;
    llvm::GlobalVariable *Offset; ///< in the ray's stack; null for what another shader hands over
  };
  bool declareRayTracingVariable(const SPVResult &R, uint32_t storageClass);
  void createRayTracingSymbol(const SPVResult &R, uint32_t category, llvm::StringRef name);
  /// To be called when a function begins: each has addresses of its own.
  void bindRayVariables(bool inMain);
  /// A kind of RayStages.def.
  uint32_t getRayStage() const;
  bool checkRayTracingStage(uint32_t opcode);
  llvm::Value *getRayDataOffset(uint32_t id, bool isPayload);
  llvm::Value *getRayArgument(uint32_t id);
  bool emitTraceRay(SPVWords operands);
  bool visitRayPipelineInst(SPVWords operands, uint32_t opcode);

  //===--- Cooperative matrices: CooperativeMatrix.cpp ---------------------------===//

  const SPVTypeRecord &getCoopMatType(uint32_t valueId) const;
  llvm::Value *annotateCoopMat(llvm::Value *V, const SPVTypeRecord &Type);
  llvm::Value *getAnnotatedCoopMatValue(uint32_t id);
  llvm::Value *getLayoutConversionCode(const SPVTypeRecord &Type);
  bool setCoopMatValue(const SPVResult &R, llvm::Value *V);
  static void setWholeMatrix(Operand &O);
  using Visitor = bool (SPVCodegen::*)(SPVWords operands, uint32_t opcode);
  bool emitForEachElement(SPVWords operands, uint32_t opcode, Visitor visit);
  bool emitCoopMatLength(SPVWords operands);
  uint64_t getCoopMatAccess(uint32_t pointerId, SPVWords memory);
  bool emitCoopMatLoad(SPVWords operands);
  bool emitCoopMatStore(SPVWords operands);
  bool emitCoopMatMulAdd(SPVWords operands);
  llvm::Value *castArrayToVector(llvm::Value *Array, llvm::Type *ElementTy);
  llvm::Value *castVectorElements(llvm::Value *Vector, llvm::Type *ElementTy);
  llvm::Value *makeArray(llvm::Value *Vector, llvm::Type *ArrayTy);
  bool emitBitCastArray(SPVWords operands);
  bool emitCompositeConstructCoopMat(SPVWords operands);
  bool emitCompositeExtractCoopMat(SPVWords operands);
  bool emitExtractSubArray(SPVWords operands);

  //===--- The end: ModuleFinish.cpp, StageInputWidths.cpp -----------------------===//

  void widenStageInputs();
  void widenStageInput(Symbol &Sym, llvm::GlobalVariable *Old, uint32_t Count);
  void setStageInfo();
  void emitStageRecords();

  //===--- State ------------------------------------------------------------------===//

  template <typename T> using IdMap = llvm::DenseMap<uint32_t, T>;

  InfoSink &mInfoSink;
  CodeGenHelper &mCGHelper;
  SpecializationMap mSpecConstantMap;
  llvm::ArrayRef<InputAttachment> mInputAttachmentFormats;
  SymbolManager mSymbolManager;
  TypeManager mTypeManager;
  SPVModuleScan mScan;
  uint32_t mExecutionModel = 0;
  bool mIsWholeModule = false; ///< there are no functions of others

  // What the module says about its ids.
  IdMap<const char *> mNames;
  IdMap<const char *> mExtInstSets;
  IdMap<std::unique_ptr<DecorationInfo>> mDecorations;

  // What an id stands for.
  IdMap<uint32_t> mResultTypeIds;
  IdMap<Symbol *> mSymbols;
  IdMap<Operand *> mValues;
  IdMap<uint64_t> mConstantValues; ///< integers and booleans, specialized
  IdMap<llvm::SmallVector<uint32_t, 4>> mConstituents;
  IdMap<FoldedParts> mFoldedComposites;    ///< that have no constituents
  llvm::DenseSet<uint32_t> mNullConstants; ///< and undefined ones
  IdMap<PointerLayout> mPointerLayouts;
  IdMap<BlockParts> mBlockParts;
  IdMap<Symbol *> mBlockArraySymbols; ///< arrays of uniform or storage blocks
  IdMap<uint32_t> mPerVertexIndices;  ///< chains into inputs of all vertices
  IdMap<uint32_t> mMeshOutputIndices; ///< chains into outputs of a mesh shader
  IdMap<uint32_t> mMeshCorners;       ///< chains to one of a primitive's indices, not to all
  enum MeshOutputClass : uint32_t { PerVertex, PerPrimitive, PrimitiveIndices };
  IdMap<uint32_t> mMeshOutputClasses;
  IdMap<uint32_t> mMeshOutputBuiltIns;
  /// Outputs of a mesh shader, and the values that they begin with.
  std::vector<std::pair<uint32_t, uint32_t>> mMeshInitialValues;
  IdMap<std::array<uint32_t, 3>> mImageTexelPointers;

  // Types.
  IdMap<uint32_t> mTypeDepths;
  IdMap<uint32_t> mMemberCounts; ///< of structures: members that hold data, also in inner ones
  llvm::DenseSet<uint32_t> mForwardPointers;
  IdMap<llvm::SmallVector<uint32_t, 8>> mPendingComposites;
  llvm::DenseMap<std::pair<llvm::Type *, uint32_t>, llvm::Type *> mWidenedTypeCache;

  // Modes of the entry point.
  struct {
    bool int64 = false;
    bool dotProductInputAll = false;
    bool floatControls2 = false;
    bool variablePointers = false; ///< into shared memory, too
    bool subgroups = false;
  } capabilityFlags;
  llvm::DenseSet<uint32_t> mFPFastMathDefaultTypes;
  uint32_t mFPFastMathDefaultId = NoId;
  llvm::SmallVector<uint32_t, 3> mLocalSizeIds;
  uint32_t mLocalSize[3] = {1, 1, 1};
  uint32_t mLocalSizeSpecIds[3] = {NoId, NoId, NoId};
  bool mHasTileShadingRate = false;
  enum {
    NoDerivativeGroup,
    LinearDerivatives,
    QuadDerivatives
  } mDerivativeGroup = NoDerivativeGroup;
  TessInfo mTessInfo;
  bool mEarlyFragmentTests = false, mPostDepthCoverage = false;
  /// Temporaries, inputs, outputs, uniforms, built-ins; 0 says nothing.
  uint32_t mDefaultPrecision[5] = {};
  bool mRelaxedPrecision = false; ///< all values have 16 bits
  bool mRelaxedOutputs = false;

  // Variables.
  uint32_t mNumBlockMembers = 0; ///< of all blocks
  uint32_t mWorkgroupBlockSize = 0;
  bool mSampleShading = false;
  bool mHasAddresses = false; ///< shaders can compute addresses of buffers
  std::vector<llvm::Value *> mAliasedImages;
  std::vector<uint32_t> mAliasedAddressSpaces, mCoherentAddressSpaces;
  std::map<std::pair<int8_t, uint32_t>, uint32_t> mSpacesOfBindings; ///< of storage buffers
  std::vector<uint32_t> mCoherentVolatileAddressSpaces;

  std::vector<RayVariable> mRayVariables;

  IdMap<llvm::SmallVector<uint32_t, 4>> mFactors; ///< of products of matrices
  uint32_t mNumConstantParts = 0; ///< of changed constants: LLVM keeps each on the way

  // The function at hand.
  uint32_t mCurrentFunctionId = NoId;
  bool mFirstLabelPending = false;
  uint32_t mCurrentLabelId = NoId;
  IdMap<llvm::Function *> mFunctionMap;
  IdMap<llvm::BasicBlock *> mLabelMap;
  llvm::DenseSet<uint32_t> mDefinedLabels;
  IdMap<llvm::BasicBlock *> mBlockEndMap; ///< where a block of the module ends
  IdMap<llvm::BasicBlock *> mLoopMergeMap, mSelectionMergeMap;
  IdMap<llvm::SmallVector<LoopHint, 2>> mLoopControlMap;
  std::vector<SourceLoop> mLoops; ///< of all functions
  struct Phi {
    uint32_t Id;
    Operand *Variable;
    SPVWords Incoming;
  };
  std::vector<Phi> mPhis;
  bool mKillsJoin = false; ///< a kill goes on at the end of its construct
  std::vector<llvm::CallInst *> mPerWaveStores, mBallotCalls;

  bool mLinePushed = false;
};

} // namespace zcc

#endif
