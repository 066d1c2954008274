//===- ZGPULiteralLowering.h - Constants that instructions can't carry ----===//
//
// An instruction has room for small numbers only. Every other constant lies in a
// constant register, into which the driver writes it before the shader starts:
//
//   fadd float %x, 1.5    =>   @fullLiteral0_c32 = internal addrspace(2) constant float 1.5
//                              %l = call float @llvm.zgpu.global.fget.reg(@fullLiteral0_c32, 0, 1)
//                              fadd float %x, %l
//
// The pass goes through a module once:
//
//   ...Promotion.cpp   whole tables and constant buffers that fit move into registers
//   ...Operands.cpp    which operands of an instruction must be replaced
//   ...Loads.cpp       literals, their records and the calls that read them
//   ...Preamble.cpp    values that the shader's preamble writes instead of the driver
//   ...Tables.cpp      tables that don't fit: the driver's constant buffer, or the stack
//   ...StackTables.cpp tables of which the shader needs addresses
//
// Registers are counted in components of 32 bits, called slots.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PREPARATION_ZGPULITERALLOWERING_H
#define ZGPU_BACKEND_PREPARATION_ZGPULITERALLOWERING_H

#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Pass.h"

namespace zgpu {

class ZGPULiteralLowering : public llvm::ModulePass {
public:
  static char ID;
  /// Without a target machine the pass makes one itself, so that it can run alone.
  explicit ZGPULiteralLowering(const ZGPUTargetMachine *TM = nullptr);

  llvm::StringRef getPassName() const override {
    return "Lowering literals in Corvid BC instructions";
  }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override { AU.setPreservesAll(); }
  bool runOnModule(llvm::Module &M) override;

private:
  //===--- The module -----------------------------------------------------===//

  void lowerModule(llvm::Module &M);
  void readModule(llvm::Module &M);
  void reserveConstants();
  void promoteGlobals();
  void vectorizeScalarLdc();
  void recordConstantStoreUse(unsigned UsedConstRegBefore);

  //===--- A function -----------------------------------------------------===//

  void simplifyArithmetic(llvm::Function &F);
  void beginFunction(llvm::Function &F);
  void lowerFunction(llvm::Function &F);
  bool isPreloadLimitReached(unsigned Slots) const;
  unsigned findEndOfPlacedUniforms() const;
  void collectPHIUses(llvm::Function &F);
  void writeLiteralsInPreamble();

  //===--- Operands -------------------------------------------------------===//

  /// What lowerOperand decides about the rest of the instruction.
  enum class Next { Operand, Instruction };

  void lowerInstructionLiterals(llvm::Instruction &I);
  Next lowerOperand(llvm::Instruction &I, llvm::Use &Operand);
  llvm::Constant *getRegisterValue(const llvm::Instruction &I, llvm::Constant &C) const;
  bool isLowerableOperand(const llvm::Instruction &I, unsigned Operand);
  bool isLowerableInMap(const llvm::CallInst &Map);
  bool isLowerableInSample(const llvm::CallInst &Sample);
  bool isLowerableInOutput() const;
  bool isIntImmediateEncodable(const llvm::Instruction &I, const llvm::ConstantInt &C) const;
  bool isFPImmediateEncodable(const llvm::Instruction &I, const llvm::ConstantFP &C) const;
  bool isImmediateEncodable(const llvm::Instruction &I, const llvm::Constant &C) const;

  //===--- Literals -------------------------------------------------------===//

  llvm::MDNode *getLiteral(llvm::Constant &K);
  llvm::GlobalVariable *createLiteralGlobal(llvm::Constant &K, bool AddToMap);
  llvm::MDNode *addLiteralSymbol(llvm::GlobalVariable &G);
  /// Reads a literal whole, as a value of type Ty. Place is null for the top of the function.
  llvm::CallInst *createLiteralLoad(llvm::MDNode &Symbol, llvm::Type *Ty, llvm::Instruction *Place);
  /// Reads the component X of a vector, before I.
  llvm::CallInst *createIndexedLiteralLoad(llvm::MDNode &Symbol, llvm::Type *Ty, llvm::Value *X,
                                           llvm::Instruction &I);
  llvm::CallInst *makeLoad(llvm::MDNode &Symbol, llvm::Type *Ty, llvm::Value *X, unsigned Count);
  void appendToEntryLoads(llvm::CallInst &Load);
  /// The value of Load in the narrower type that the shader uses.
  llvm::Value *narrow(llvm::CallInst &Load, llvm::Type *Ty);

  //===--- The preamble ---------------------------------------------------===//

  enum class Region { Shader, Preamble, FakePreamble };
  Region getRegion(const llvm::BasicBlock &BB) const;
  void findPreambleBlocks();
  llvm::BasicBlock &getMainBlock();
  llvm::Instruction *getLoadPlace(llvm::BasicBlock &BB);
  unsigned placePreambleConstants(unsigned Slot);

  //===--- Promotion ------------------------------------------------------===//

  /// Returns the end of the constants that the arguments take. Records: those that could move there
  /// with all that they point to.
  unsigned placeKernelArguments(std::vector<KernelArgConstInfo> &Records);
  unsigned promoteKernelArguments();
  int promoteGlobal(llvm::GlobalVariable &G, int64_t &Budget, unsigned &NextSlot, bool Forced);
  bool isPromotableType(llvm::Type *T, unsigned &Bits) const;
  void markPromotedUses(llvm::ArrayRef<llvm::Instruction *> Uses, unsigned Count, unsigned First,
                        unsigned Mode);

  //===--- Tables ---------------------------------------------------------===//

  struct DCBBlock {
    unsigned First, End; ///< in registers of four components
  };

  void lowerConstantArrayAccesses(llvm::Function &F);
  void copyAddressedTables(llvm::Function &F);
  void rewriteTableAccesses(llvm::Function &F);
  llvm::Constant &flatten(const llvm::GlobalVariable &G, llvm::Type *Scalar);
  bool lowerExtractToDCB(llvm::ExtractElementInst &E);
  const DCBBlock &appendToDCB(llvm::Constant &K);
  void lowerExtractToStack(llvm::ExtractElementInst &E);
  llvm::Instruction &getFirstInstruction();
  void emitDriverConstantBuffer();

  const CompileOptions &options() const { return m_targetMachine->getCompileOptions(); }
  bool writesLiteralsInPreamble() const { return options().EnableLiteralPreloadViaPreamble; }

  std::unique_ptr<ZGPUTargetMachine> OwnTargetMachine;
  const ZGPUTargetMachine *m_targetMachine;

  // The module.
  llvm::Module *m_module = nullptr;
  ConstSlotCursor *m_slotCursor = nullptr;
  llvm::Optional<unsigned> EndOfPlacedUniforms; ///< unset until a function asks
  unsigned m_shaderType = 0;
  unsigned Language = 0;
  bool isCLModule = false;
  bool m_isLang8to13 = false;
  bool m_isGraphics = false;
  bool m_isRegAllocLang = false;
  bool m_binningScs = false; ///< a binning shader that shares the constants of the rendering one
  bool m_mayCreateLiterals = true;
  unsigned m_slotGranule = 0;
  unsigned Constant_Promotion_Limit = Unset; ///< for literals, in slots
  llvm::Type *m_i32Ty = nullptr, *m_floatTy = nullptr;

  // Literals.
  unsigned m_fullCount = 0, m_halfCount = 0, m_doubleCount = 0, m_intCount = 0;
  llvm::DenseMap<llvm::Constant *, llvm::GlobalVariable *> m_literalGlobals;
  llvm::MapVector<llvm::GlobalVariable *, llvm::MDNode *> m_literalSymbols;
  bool m_routeToPreamble = false; ///< the operand needs a register of its own

  // The function.
  llvm::Function *m_function = nullptr;
  bool m_sampleModeSeen = false;
  llvm::SmallVector<llvm::Instruction *, 16> m_eraseQueue;
  llvm::DenseMap<llvm::Constant *, llvm::SmallVector<llvm::Use *, 2>> PHIUses;
  llvm::CallInst *m_lastEntryLoad = nullptr;
  llvm::DenseMap<std::pair<llvm::BasicBlock *, llvm::GlobalVariable *>, llvm::CallInst *> Loads;
  llvm::DenseMap<std::pair<llvm::CallInst *, llvm::Type *>, llvm::Value *> NarrowLoads;

  // Its preamble.
  llvm::SetVector<llvm::GlobalVariable *> m_preambleGlobals;
  /// Literals that a preamble writes, so that the driver needn't.
  llvm::SmallPtrSet<const llvm::GlobalVariable *, 8> m_writtenLiterals;
  llvm::CallInst *m_preambleBegin = nullptr, *m_preambleEnd = nullptr;
  llvm::SmallVector<llvm::BasicBlock *, 8> m_fakePreambleBlocks;
  llvm::SmallPtrSet<const llvm::BasicBlock *, 8> PreambleBlocks;
  llvm::BasicBlock *MainBB = nullptr;

  // Promoted addresses of OpenCL modules.
  unsigned m_pointerSlot = 0;
  unsigned m_pointerAlign = 0;

  // Tables.
  std::vector<uint32_t> m_dcbWords;
  llvm::MapVector<llvm::Constant *, DCBBlock> m_dcbBlocks;
  llvm::DenseMap<llvm::Constant *, llvm::AllocaInst *> m_stackCopies;
  llvm::DenseMap<std::pair<const llvm::GlobalVariable *, llvm::Type *>, llvm::Constant *>
      FlatTables;
};

/// A global that a shader reads by an index.
bool isTable(const llvm::GlobalVariable &G);

/// K with elements of 32 bits: half becomes float, integers are extended with zeros.
llvm::Constant *widenLiteralTo32Bit(llvm::Constant &K);

/// The instructions that read what V points to, and the address computations between. Empty when
/// something else is done with the address, which must then stay an address.
llvm::SmallVector<llvm::Instruction *, 8> collectPromotableUses(llvm::Value &V);

/// The calls that begin and end the preamble of F, which gets an empty one if it has none.
std::pair<llvm::CallInst *, llvm::CallInst *> getOrCreatePreamble(llvm::Function &F);
void removeUnusedPreamble(llvm::Function &F);
/// Stores V into G behind Place.
llvm::Instruction *storeLiteralInPreamble(llvm::Constant *V, llvm::GlobalVariable *G,
                                          llvm::Instruction &Place);

} // namespace zgpu

#endif
