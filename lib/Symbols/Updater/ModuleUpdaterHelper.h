//===- ModuleUpdaterHelper.h - Edits to the module of one stage ------------===//
//
// Front ends, linker and lowering passes change a stage's module through this class.
// It makes the global variables behind a shader's symbols and keeps the lists that
// describe them, turns accesses by name into registers, and answers what the linker
// asks about a stage.
//
//   ModuleUpdaterHelper Updater;
//   Updater.initialize(M, Data, Stage::Vertex);
//   GlobalVariable *G = Updater.getOrInsertSymbolGlobal(M, Stage::Vertex, "uv", ...);
//
// Instructions are made before the one that the caller names. Without one they are made
// at the end of the current block, before its terminator.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_SYMBOLS_UPDATER_MODULEUPDATERHELPER_H
#define ZCC_SYMBOLS_UPDATER_MODULEUPDATERHELPER_H

#include "Foundation/SymbolInfo.h"
#include "Foundation/SymbolLookups.h"
#include "Foundation/VectorLength.h"
#include "Request/ElementLists.h"
#include "Symbols/DriverSymbols.h"
#include "Symbols/Updater/FloatPolicy.h"
#include "Symbols/Updater/LLVMOperand.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/ADT/StringSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/ValueHandle.h"
#include <array>
#include <optional>

namespace zcc {

using zgpu::getVectorLength;

class CompilerContext;
class LocationSequencer;
struct CompileData;
struct ResourceLayout;

/// Where the uniforms of a stage lie in constant buffers.
struct CBLocInfo {
  llvm::DenseMap<llvm::GlobalVariable *, zgpu::CBLocation> mCBLocationMap;
  uint32_t mDefaultUboSize = 0; ///< in bytes
};

/// The symbol records of a stage's inputs and outputs.
using SymbolInfoMap = llvm::DenseMap<llvm::GlobalVariable *, zgpu::ZGPUSymbolInfo>;
SymbolInfoMap buildSymbolInfoMap(const llvm::Module &M);

/// Where the GPU gives a fragment its place in the triangle, by which it interpolates. Their
/// semantics begin at FirstBarycentrics.
inline constexpr llvm::StringLiteral BaryInputs[] = {
    "__tessaly_BARY_Coordinate_center",   "__tessaly_BARY_Coordinate_center_non_persp",
    "__tessaly_BARY_Coordinate_centroid", "__tessaly_BARY_Coordinate_centroid_non_persp",
    "__tessaly_BARY_Coordinate_sample",   "__tessaly_BARY_Coordinate_sample_non_persp"};

/// The inputs or outputs of a stage that has no partner on that side.
struct StageSide {
  uint32_t Kind;                                  ///< a SymbolKind
  llvm::ArrayRef<ReservedLocation> Reserved = {}; ///< where the driver wants attributes
  bool MayPack = false;                           ///< several variables into one location
  bool OnlyUsed = false;
};

class ModuleUpdaterHelper {
public:
  ModuleUpdaterHelper() = default;
  ModuleUpdaterHelper(const ModuleUpdaterHelper &) = delete;
  ModuleUpdaterHelper &operator=(const ModuleUpdaterHelper &) = delete;

  /// Binds the updater to a module, also for a second time. StageKind is the stage of a program's
  /// slot, where that is another.
  void initialize(llvm::Module *M, CompileData *Data, uint32_t Stage,
                  uint32_t StageKind = Stage::None, bool IsVulkan = false);

  llvm::Module *getModule() const { return mLLVMModule; }
  llvm::LLVMContext &getContext() const { return mLLVMModule->getContext(); }
  CompileData *getCompileData() const { return Data; }
  uint32_t getStage() const { return StageNumber; }
  uint32_t getStageKind() const { return StageKind; }
  bool isVulkan() const { return IsVulkan; }
  const llvm::DataLayout &getTargetData() const { return mLLVMModule->getDataLayout(); }
  /// Null in a module without one.
  llvm::Function *getMain() const { return Main; }
  llvm::BasicBlock *getCurrentBlock() const { return CurrentBlock; }
  void setCurrentBlock(llvm::BasicBlock *Block) { CurrentBlock = Block; }

  // Bytes of a descriptor.
  uint32_t mUAVDescSize = 64, mSamplerDescSize = 64, mTextureDescSize = 64;

  /// How freely the float arithmetic that the updater makes may be changed.
  FloatPolicy mFloatPolicy;
  void setStrictZero(bool On) { mFloatPolicy.StrictZero = On; }
  /// Is the shader written in a language that has geometry and tessellation shaders?
  void setLinkLevelFlag(bool On) { LinkLevelFlag = On; }
  bool getLinkLevelFlag() const { return LinkLevelFlag; }

  /// Does the tessellation control shader access its levels at constant places only?
  bool hasConstantTcsIoAddresses() const { return ConstantTcsIoAddresses; }

  //===--------------------------------------------------------------------===//
  // Variables. A uniform, a buffer or shared memory gets an address space of its own; code reaches
  // it through null pointers into that space and never mentions the global.
  //===--------------------------------------------------------------------===//

  /// `zgpu.named_addrspace.bases`, whose place says which variable an address space belongs to.
  static llvm::NamedMDNode *getNamedAddressSpaceList(llvm::Module &M);
  /// Gives Global an address space and returns its number.
  static unsigned appendNamedAddressSpace(llvm::GlobalVariable *Global);
  /// A null pointer to the start of a variable, through its named address space.
  static llvm::Constant *getNamedPointer(llvm::Type *ValueType, unsigned AddressSpace);

  /// The same for a variable that may have no address space yet.
  static llvm::Constant *getPointerTo(llvm::GlobalVariable &Global);

  /// The variable of a symbol, made when the module doesn't have it yet. Category is that of its
  /// record. NoNamedSpace keeps inputs and outputs that would get an address space in this stage
  /// from getting one.
  llvm::GlobalVariable *getOrInsertSymbolGlobal(llvm::Module *M, uint32_t Stage,
                                                llvm::StringRef Name, bool SmallAlignment,
                                                llvm::Type *Type, uint32_t Category,
                                                llvm::Constant *Initializer = nullptr,
                                                bool NoNamedSpace = false);

  /// A number that the hardware gives to the shader.
  llvm::GlobalVariable *getOrCreateSystemValueInput(llvm::StringRef Name, uint32_t Category,
                                                    uint32_t Semantic, uint32_t Location,
                                                    bool IsInteger, bool NoNamedSpace = false);
  llvm::GlobalVariable *getOrCreatePrimitiveIdInput();
  llvm::GlobalVariable *getOrCreateViewIdInput();
  bool isViewIdInput(const llvm::GlobalVariable *Global) const { return Global == mViewIEDGV; }
  /// The one read of the view's number, at the start of `main`.
  llvm::LoadInst *hoistViewIdLoad();
  /// Some chips can't run a vertex shader without inputs; one that has none gets a vertex number.
  void addDummyVertexIdInput();

  /// Erases a variable together with the call that writes it. False when one of them is missing.
  bool eraseGlobalByName(llvm::StringRef Name);
  /// The stores through the address spaces of these variables, and the variables.
  void collectNamedAddressSpaceUses(const llvm::StringSet<> &Names,
                                    llvm::SmallVectorImpl<llvm::Value *> &Uses);
  void eraseNamedAddressSpaceUses(const llvm::StringSet<> &Names);
  void eraseMeshOutputGlobals(const llvm::StringSet<> &Names);
  bool isTcsOutputReadBack(llvm::StringRef Name) const;

  //===--------------------------------------------------------------------===//
  // Records
  //===--------------------------------------------------------------------===//

  /// Puts a variable into the list of its category.
  static llvm::MDNode *addSymbolInfo(llvm::Module *M, llvm::GlobalVariable *Global,
                                     uint64_t LocationWord, uint32_t TypeWord, uint32_t Count,
                                     uint32_t Category, uint32_t DescriptorSet = 0,
                                     uint32_t Binding = 0, uint32_t Precision = 0);
  /// The same with a list of components, for what the hardware gives.
  llvm::MDNode *addSymbolRecord(llvm::GlobalVariable *Global, uint32_t Category, uint32_t Count,
                                uint64_t LocationWord, uint32_t TypeWord);
  /// Returns the node that stands in the list afterwards.
  llvm::MDNode *replaceSymbolInfoNode(llvm::MDNode *Old, const zgpu::ZGPUSymbolInfo &Info);
  bool hasInputSymbols() const;

  /// Appends a node to `zrodeza_cb_locations`.
  static void addConstantBufferLocation(llvm::Module *M, const zgpu::CBLocation &Location);
  void readConstantBufferLocations(CBLocInfo &Info) const;
  /// Places the uniforms outside of any block, in the order in which the shader first reads them.
  void layoutDefaultUniformBlock(CBLocInfo &Info);
  /// The offsets of buffers that each draw or launch binds elsewhere are where the request says.
  void setDynamicDescriptorConstants(CBLocInfo &Info) const;

  /// The variable of a value that the driver gives. Number is that of the driver.
  llvm::GlobalVariable *getOrCreateNamedConstantGlobal(uint32_t Number, StageSymbolTable &Symbols,
                                                       uint32_t DataType,
                                                       llvm::ArrayRef<uint32_t> Dimensions = {});
  llvm::LoadInst *loadNamedConstant(uint32_t Number, llvm::Instruction *InsertBefore,
                                    StageSymbolTable &Symbols, uint32_t DataType,
                                    llvm::ArrayRef<uint32_t> Dimensions = {});

  /// Word 1 of the stage's summary is `outputBytes`: what a vertex takes in memory.
  void setDXMetaInfoWord1(uint32_t Value);
  /// Does the stage need the number of the primitive?
  static bool hasDXMetaFlag(const llvm::Module &M);
  /// Appends what the front end has found wrong to InfoText. False when there is nothing.
  static bool readLinkErrors(const llvm::Module &M, std::string &InfoText);

  //===--------------------------------------------------------------------===//
  // Inputs and outputs in registers
  //===--------------------------------------------------------------------===//

  /// Reads Count registers of a variable, from First on, one value each. AsFloat reads integers as
  /// floats of the same size.
  LLVMOperand createAddressOperand(llvm::GlobalVariable *Global, unsigned Count,
                                   llvm::Instruction *InsertBefore, uint32_t First = 0,
                                   bool AsFloat = false);
  /// Writes Count components from First on.
  llvm::CallInst *emitRegisterSet(llvm::GlobalVariable *Global, unsigned Count, llvm::Value *V,
                                  llvm::Instruction *InsertBefore, uint32_t First = 0,
                                  PrecisionKind Precision = DefaultPrecision);

  /// Gives gl_Position a value at the end of `main`, for a shader that writes none.
  void ensurePositionOutput();
  bool isPositionWritten() const { return PositionWritten; }
  /// Where code that runs last goes: before the return, or before outputs go to memory.
  llvm::Instruction *getEndOfMainInsertPoint() const;

  /// Replaces the load of an input by reads of its registers, interpolated when it is a varying of
  /// a fragment shader. PerElement: each element of an array is a variable. Returns the first
  /// component.
  llvm::Value *lowerInputLoad(llvm::LoadInst *Load, const zgpu::ZGPUSymbolInfo &Input,
                              bool PerElement);
  /// Where in the triangle the fragment lies. Kind is a BaryCoordinates.
  llvm::Value *getBaryCoordinates(unsigned Kind);

  //===--------------------------------------------------------------------===//
  // Accesses by name become accesses to registers
  //===--------------------------------------------------------------------===//

  /// Rewrites I when it reads or writes an input or output. Replaced instructions wait for
  /// eraseDeadInstructions.
  void rewriteNamedPointerAccess(llvm::Instruction *I, const SymbolInfoMap &Infos);
  /// An input or output array becomes a variable for each element. False for what is no array.
  bool splitArrayedSymbol(llvm::GlobalVariable *Global, const zgpu::ZGPUSymbolInfo &Info);

  void addPerVertexSymbol(llvm::GlobalVariable *Global) { PerVertexSymbols.insert(Global); }
  bool isPerVertexSymbol(llvm::GlobalVariable *Global) const {
    return PerVertexSymbols.contains(Global);
  }
  void clearPerVertexSymbols() { PerVertexSymbols.clear(); }
  void clearDeadInstructions() { DeadInstructions.clear(); }
  void eraseDeadInstructions();

  /// Queries of a fragment shader for the place of Global's value at a vertex.
  void collectSymbolLocationQueries(llvm::GlobalVariable *Global,
                                    llvm::SmallVectorImpl<llvm::CallInst *> &Queries) const;

  //===--------------------------------------------------------------------===//
  // Queries for the slots of resources, which the linker answers
  //===--------------------------------------------------------------------===//

  /// Kind is the SymbolKind of what Pointer denotes; without an index it is the first element.
  llvm::CallInst *createBindlessSamplerPointer(llvm::Value *Pointer, uint32_t Kind,
                                               uint32_t LocationType, llvm::Value *Index,
                                               llvm::Instruction *InsertBefore);
  /// The element that a pointer into an array of resources denotes.
  llvm::Value *createSymbolElementPointer(llvm::Value *OffsetPointer,
                                          llvm::Instruction *InsertBefore);
  llvm::CallInst *createBindlessSamplerElementPointer(llvm::Value *Pointer,
                                                      llvm::Value *OffsetPointer, uint32_t Kind,
                                                      uint32_t LocationType,
                                                      llvm::Instruction *InsertBefore);

  /// Answers the queries for these symbols. The kind is that of the list in which they stand.
  /// Layout is the pipeline layout, if there is one.
  void resolveSymbolLocations(llvm::MutableArrayRef<GL_SYMBOL> Symbols, uint32_t Kind,
                              ResourceLayout *Layout = nullptr);

  //===--------------------------------------------------------------------===//
  // Places of a stage's inputs and outputs
  //===--------------------------------------------------------------------===//

  /// Places the symbols of a side on which the stage has no partner. 0, or 4 when they don't fit;
  /// the log then says which.
  uint32_t assignStageIOLocations(std::string &InfoLog, CompilerContext &Context,
                                  const StageSide &Side, StageSymbolTable &Table,
                                  uint32_t &NumLocations);
  /// The same for built-ins, in the order of Sequence.
  uint32_t assignBuiltInLocations(std::string &InfoLog, CompilerContext &Context,
                                  uint32_t ShaderStage, uint32_t Kind, StageSymbolTable &Table,
                                  LocationSequencer Sequence);
  /// Either can be null.
  void combineClipCullDistances(const GL_SYMBOL *Clip, const GL_SYMBOL *Cull, bool CullAtEnd);

  /// Lays out the block of built-ins that vertices in memory begin with. HasFixedSize leaves room
  /// for those that another program's stage may know.
  void writePerVertexLayout(const StageSymbolTable &Symbols, uint32_t Kind, bool HasFixedSize);
  /// The next stage reads the block as the producer writes it, which may have more members.
  void adoptPerVertexLayout(const ModuleUpdaterHelper &Producer);
  uint32_t getPerVertexSize(bool IsOutput, unsigned Entry = 0) const;
  uint32_t getPerVertexOffset(uint32_t Semantic, bool IsOutput) const;
  /// HasEvaluation: the program's own evaluation shader reads the patches.
  void writeHullShaderMetaInfo(uint32_t VertexSize, uint32_t PatchBytes,
                               bool HasEvaluation = false);
  /// Writes the outputs to memory when the next stage reads them there. 0 is success.
  uint32_t insertGlueCode(StageSymbolTable &Symbols, uint32_t NextKind, uint32_t VertexSize,
                          bool IsSeparate, bool InputsInLocalMemory);
  /// The output's registers are words now, but the next stage finds the vector T in memory.
  void setTypeInMemory(llvm::StringRef Name, llvm::Type *T) { TypesInMemory[Name] = T; }
  /// Null when the variable still has its type.
  llvm::Type *getTypeInMemory(llvm::StringRef Name) const { return TypesInMemory.lookup(Name); }

  //===--------------------------------------------------------------------===//
  // Instructions
  //===--------------------------------------------------------------------===//

  /// A builder that stands where the updater's own instructions go.
  llvm::IRBuilder<> getBuilder(llvm::Instruction *InsertBefore) const;
  /// ID is one of zgpu::Intrinsic, Types are its open types.
  llvm::CallInst *emitIntrinsicCall(unsigned ID, llvm::ArrayRef<llvm::Type *> Types,
                                    llvm::ArrayRef<llvm::Value *> Arguments,
                                    const llvm::Twine &Name, llvm::Instruction *InsertBefore,
                                    PrecisionKind Precision = DefaultPrecision);
  llvm::Value *emitExtractElement(llvm::Value *Vector, uint32_t Index, const llvm::Twine &Name,
                                  llvm::Instruction *InsertBefore) const;
  llvm::Value *createInsertElement(llvm::Value *Vector, llvm::Value *Element, uint32_t Index,
                                   const llvm::Twine &Name, llvm::Instruction *InsertBefore) const;
  void setPreciseOrFastMath(llvm::Value *V, PrecisionKind Precision) const;
  /// Halves, and integers of their size.
  static bool isHalfPrecisionType(const llvm::Type *T) {
    return T->isHalfTy() || T->isIntegerTy(16);
  }

private:
  void mergeAliasedVertexInputs(llvm::MutableArrayRef<GL_SYMBOL> Symbols,
                                llvm::ArrayRef<ReservedLocation> Reserved);
  void mergeAliases(uint32_t Location, llvm::ArrayRef<GL_SYMBOL *> Records);
  struct VertexMemory;
  void emitOutputsToLocalMemory(StageSymbolTable &Symbols, uint32_t NextKind, uint32_t VertexSize,
                                bool IsSeparate, bool InputsInLocalMemory);
  void storeOutputsToLocalMemory(const VertexMemory &Memory, bool UseStlw);
  /// Location goes to the back end as a hint.
  void emitLocalStore(llvm::Value *Address, uint32_t Offset, llvm::Value *V, bool UseStlw,
                      std::optional<uint32_t> Location);
  llvm::Value *getPackedOutputValue(const GL_SYMBOL &Symbol, uint32_t Element);
  llvm::Value *getClipCullDistanceValue(const StageSymbolTable &Symbols, const GL_SYMBOL &Symbol,
                                        uint32_t Element, bool CullAtEnd);
  void interpolateInputComponents(LLVMOperand &Reads, uint64_t LocationWord, unsigned Count,
                                  bool IsHalf, llvm::Instruction *InsertBefore);
  void rewriteNamedPointerStore(llvm::StoreInst *Store, const zgpu::ZGPUSymbolInfo &Info,
                                bool IsSplit);
  void rewriteMeshAttrCall(llvm::CallInst *Call, bool IsSplit);
  llvm::GlobalVariable *getArrayElement(const llvm::GlobalVariable *Array, uint32_t Index) const;

  llvm::Module *mLLVMModule = nullptr;
  CompileData *Data = nullptr;
  uint32_t StageNumber = 8, StageKind = Stage::None;
  bool IsVulkan = false;
  llvm::Function *Main = nullptr;
  llvm::BasicBlock *CurrentBlock = nullptr;

  bool ConstantTcsIoAddresses = true;
  bool LinkLevelFlag = false;
  bool PositionWritten = false;

  /// The input with the view's number, and the one load of it in `main`.
  llvm::GlobalVariable *mViewIEDGV = nullptr;
  llvm::WeakVH mLoadInstOfViewID;

  /// One for each kind of barycentric coordinates, once the shader has needed it.
  std::array<llvm::WeakVH, 6> BaryCoordinates;

  llvm::StringMap<llvm::Type *> TypesInMemory;
  llvm::SmallPtrSet<llvm::GlobalVariable *, 4> PerVertexSymbols;
  /// Whether a variable is an array; those that are have their element variables.
  llvm::DenseMap<llvm::GlobalVariable *, bool> SplitSymbols;
  llvm::SmallVector<llvm::Instruction *, 16> DeadInstructions;
};

//===----------------------------------------------------------------------===//
// Questions that need no updater
//===----------------------------------------------------------------------===//

/// The block of F that returns. Its place among the others says nothing.
llvm::BasicBlock *getReturnBlock(llvm::Function &F);
/// The first block of `main`, which must be there.
llvm::BasicBlock *getMainEntryBlock(llvm::Module &M);

/// What a member of gl_PerVertex is for the hardware; 0 for symbols outside of the block.
uint32_t getPerVertexSemantic(const GL_SYMBOL &Symbol);

/// The variable behind the pointer of a load or store, when that is in a named address space. Bases
/// is the list of these, or null.
llvm::GlobalVariable *getAccessedBase(const llvm::Instruction &I, const llvm::NamedMDNode *Bases);
/// Erases a variable that only dead code still names. Records keep their place and have a null
/// there.
void eraseGlobal(llvm::GlobalVariable *Global);

/// The call that writes an output's registers, or null.
llvm::CallInst *findRegisterSetCall(llvm::GlobalVariable *Global);
/// Do the loads of a variable go to intrinsics, or to its fourth component?
bool isGlobalReadByIntrinsic(const llvm::GlobalVariable *Global);

/// The place that a pointer made of a number denotes, in bytes; 0 for any other pointer.
uint64_t getConstantPointerOffset(const llvm::Value *Pointer);

/// What a location takes in the memory between two stages. In Vulkan a vector of four 64-bit
/// integers must have room.
constexpr uint32_t getLocationBytes(bool IsVulkan) { return IsVulkan ? 32 : 16; }

/// Replaces all nodes of a list by one with a number. False when there is no such list.
bool replaceNamedMDInteger(llvm::Module &M, llvm::StringRef Name, uint32_t Value);
bool readNamedMDInteger(const llvm::Module &M, llvm::StringRef Name, uint32_t &Value);

} // namespace zcc

#endif
