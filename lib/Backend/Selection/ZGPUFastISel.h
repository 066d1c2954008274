//===- ZGPUFastISel.h - From IR to machine instructions -------------------===//
//
// One object selects one function. ZGPUInstructionSelector drives it block by block,
// and in a block from the last instruction to the first, so whatever an instruction
// needs is emitted above everything that was selected before. Values get registers
// when somebody first asks for them, often before the instruction that computes them
// is selected; that one then writes the registers it finds.
//
// A value of several components (a vector, a 64-bit integer) has consecutive registers,
// and hints tell the allocator to keep them together. Register 0 means "none".
//
// The class is one, its files are split by what they do:
//
//   ZGPUFastISel.cpp            which handler selects which instruction
//   ZGPUFastISelSetup.cpp       what a function needs before its first block
//   ZGPUFastISelEntry.cpp       arguments
//   ZGPUFastISelBlocks.cpp      the start of a block, PHIs
//   ZGPUFastISelExit.cpp        returns, the end of the function
//   ZGPUFastISelValues.cpp      which registers a value has
//   ZGPUFastISelSymbols.cpp     registers of shader inputs, outputs and constants
//   ZGPUFastISelConstants.cpp   constants, legal types
//   ZGPUFastISelRegisters.cpp   groups of registers, copies, conversions between classes
//   ZGPUFastISelAddresses.cpp   pointers, and addresses as memory instructions take them
//   ZGPUFastISelArithmetic.cpp  additions, multiplications, everything with two sources
//   ZGPUFastISelBits.cpp        logical operations, shifts
//   ZGPUFastISelCompares.cpp    compares
//   ZGPUFastISelSelects.cpp     selects
//   ZGPUFastISelControlFlow.cpp branches, switches
//   ZGPUFastISelGetElementPtr.cpp  addresses that are values
//   ZGPUFastISelLoads.cpp       loads
//   ZGPUFastISelStores.cpp      stores
//   ZGPUFastISelConstantReads.cpp  loads of data in constant registers
//   ZGPUFastISelCasts.cpp       casts between numbers
//   ZGPUFastISelBitCasts.cpp    bit casts
//   ZGPUFastISelAddrSpaceCasts.cpp  generic pointers
//   ZGPUFastISelVectors.cpp     elements of vectors and structures
//   ZGPUFastISelDivision.cpp    divisions and remainders
//   ZGPUFastISelServices.cpp    what only the lowering of intrinsics needs
//   Intrinsics/                 one file for each family of intrinsics
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SELECTION_ZGPUFASTISEL_H
#define ZGPU_BACKEND_SELECTION_ZGPUFASTISEL_H

#include "Backend/Selection/InstrBuilder.h"
#include "Backend/Selection/SelectionRecords.h"
#include "Backend/Target/Description/Opcodes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/CodeGen/FastISel.h"
#include "llvm/CodeGen/FunctionLoweringInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/Allocator.h"
#include <unordered_map>

namespace llvm::ISD {
struct InputArg;
}

namespace zgpu {

class UniformityOnDemand;

/// What a pass needs of the selector besides the interface of LLVM's.
class ZGPUFastISelBase : public llvm::FastISel {
public:
  /// Gives the arguments their registers.
  virtual bool selectFunctionEntry(const llvm::Function &F) = 0;
  /// Makes the PHIs of a block, after all blocks were selected.
  virtual bool selectPHINodes(const llvm::BasicBlock &B, bool Forward) = 0;
  virtual void createAllocaFrameIndex(const llvm::AllocaInst &Alloca) = 0;

protected:
  using FastISel::FastISel;
};

/// The forms of an opcode for ZGPUFastISel::emitBinaryOp.
#define ZGPU_BINARY_OPCODES(Name)                                                                  \
  {                                                                                                \
    llvm::ZGPU::Name##aa, llvm::ZGPU::Name##ai, llvm::ZGPU::Name##ar, llvm::ZGPU::Name##ra,        \
        llvm::ZGPU::Name##ri, llvm::ZGPU::Name##ir, llvm::ZGPU::Name##rr                           \
  }

/// Special forms of loads and stores.
struct LoadFlags {
  bool WideLocal = false;
  bool THR = false;
  bool X = false;
  bool THRCCHE = false;
};

class ZGPUFastISel final : public ZGPUFastISelBase {
public:
  using RegClass = llvm::TargetRegisterClass;

  /// Without an analysis all values count as varying. LibInfo is for LLVM's own selection.
  ZGPUFastISel(llvm::FunctionLoweringInfo &FuncInfo, const llvm::TargetLibraryInfo *LibInfo,
               UniformityOnDemand *Analysis, bool OwnMapMode);
  ~ZGPUFastISel() override;

  // ---- State. The lowering of intrinsics works with it as the handlers do. ----

  using FastISel::DbgLoc;
  using FastISel::DL;
  using FastISel::FuncInfo;
  using FastISel::LastLocalValue;
  using FastISel::LocalValueMap;
  using FastISel::MF;
  using FastISel::MFI;
  using FastISel::MRI;
  using FastISel::TLI;

  /// What kind of module the function belongs to, from its shader-language record.
  enum ShaderKind : uint16_t {
    LegacyGraphics = 1,
    ForeignModule = 2,       ///< one of the compute and library languages
    ForeignVertex = 4,       ///< such a module of the first shader type
    ForeignTessellation = 8, ///< such a module of a type that reads patches
    AnyGraphics = 16,
    OpenCLModule = 32,     ///< kernels
    OwnGraphics = 128,     ///< a shader of the graphics front ends
    DirectImageLoads = 256 ///< such a shader of a program with a pipeline layout
  };

  const ZGPUTargetMachine &ZTM;
  const ZGPUInstrInfo &TII;
  const ZGPURegisterInfo &TRI;
  llvm::LLVMContext &Context;
  /// The selector keeps its own records of registers. LLVM's selection pass works without them.
  const bool OwnMapMode;
  const bool Is64Bit; ///< global pointers take two registers
  uint16_t ShaderKindFlags = 0;
  unsigned StageCode = 0;
  bool HasBindlessCB = false;
  bool HasBindlessUAV = false;
  bool HonorReadOnlyUniformLoads = false;

  bool ReturnSeen = false;
  /// Constants are made where they are used instead of at the start of the block.
  bool NoLocalValueArea = false;
  unsigned CreateMapCount = 0;

  /// Where the function's local memory begins, when that is a part of global memory.
  llvm::Register ScratchLMBaseReg;
  LastBlockInfo LastBBInfo;
  llvm::SmallVector<llvm::Register, 8> RawFakeStoreRegs;
  /// The load of the profiling buffer's address, and what tells later passes where the address is.
  const llvm::Instruction *ProfileBufferBase = nullptr;
  llvm::MachineInstr *ProfileBufferMarker = nullptr;
  unsigned ProfileBufferComponent = 0;                    ///< of the row that holds the address
  llvm::SmallVector<AllocRegInfo *, 16> SymbolRegRecords; ///< stay alive up to the exit
  llvm::SmallVector<KernelArgLoad, 8> KernelArgLoads;
  llvm::DenseMap<const llvm::Instruction *, llvm::Register> LoadComponentRegs;
  /// Of calls that allocate temporary registers.
  llvm::DenseMap<const llvm::Instruction *, AllocRegInfo *> TempRegs;
  /// Of create-map calls whose vector has registers.
  llvm::DenseMap<const llvm::Instruction *, std::unique_ptr<CreateMapSources>> MapSources;
  /// Register and the one it wants to share its place with; hinted at the end of the function.
  llvm::MapVector<unsigned, unsigned> DeferredRegHints;
  /// Globals in local memory by the way in which they are broadcast.
  llvm::SmallPtrSet<const llvm::GlobalVariable *, 4> LMBroadcastSets[3];

  // ---- Selecting ----

  /// Selects one instruction. What can't be selected ends the compile with its name.
  bool SelectInstruction(const llvm::Instruction &I);
  /// The work behind the last block: late hints, copies of arguments, what must stay alive until
  /// the end. The destructor does nothing of it, as a check that fails there ends the process.
  void finishFunction();
  /// What is read must have been written. A result that nobody writes ends the compile.
  void checkResults();
  /// Ends the compile.
  [[noreturn]] void reportUnsupported(const llvm::Value &V) const;

  /// Valid until another instruction gets its record.
  SelectionRecord &getRecord(const llvm::Instruction &I) { return Records[&I]; }
  SelectionRecord lookUpRecord(const llvm::Instruction &I) const { return Records.lookup(&I); }

  void startNewBlock();
  bool selectFunctionEntry(const llvm::Function &F) override;
  bool selectPHINodes(const llvm::BasicBlock &B, bool Forward) override;
  void createAllocaFrameIndex(const llvm::AllocaInst &Alloca) override;

  // ---- Emitting ----

  /// Starts an instruction in front of Position.
  InstrBuilder emitAt(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator Position,
                      unsigned Opcode) {
    return {BuildMI(MBB, Position, DbgLoc, TII.get(Opcode)), MRI};
  }
  /// Starts an instruction at the insertion point.
  InstrBuilder emit(unsigned Opcode);
  InstrBuilder emit(unsigned Opcode, llvm::Register Def);

  // Instructions with one to three sources, each a register or an immediate, and the modifiers
  // behind them: without any the result has one component. The first three write a new register of
  // the class.
  struct Source {
    enum Kind { Reg, Imm, Frame } K;
    int64_t Value;
    Source(llvm::Register R) : K(Reg), Value(R.id()) {}
    static Source imm(int64_t Value) { return Source(Imm, Value); }
    static Source frameIndex(int Index) { return Source(Frame, Index); }

  private:
    Source(Kind K, int64_t Value) : K(K), Value(Value) {}
  };
  llvm::Register emitInst_r(unsigned Opcode, const RegClass *RC, Source A,
                            uint64_t Mods = Mod::ComponentX);
  llvm::Register emitInst_rr(unsigned Opcode, const RegClass *RC, Source A, Source B,
                             uint64_t Mods = Mod::ComponentX);
  llvm::Register emitInst_rrr(unsigned Opcode, const RegClass *RC, Source A, Source B, Source C,
                              uint64_t Mods = Mod::ComponentX);
  void buildInstr_r(unsigned Opcode, llvm::Register Dst, Source A, uint64_t Mods = Mod::ComponentX);
  void buildInstr(unsigned Opcode, llvm::Register Dst, Source A, Source B,
                  uint64_t Mods = Mod::ComponentX);
  void buildInstr_rrr(unsigned Opcode, llvm::Register Dst, Source A, Source B, Source C,
                      uint64_t Mods = Mod::ComponentX);

  // ---- Registers of values ----

  /// The first register of V. V gets registers if it has none: of class RC where the type leaves a
  /// choice, or AssignReg. With ExprAsValue a constant expression gets registers that somebody else
  /// will write.
  llvm::Register getRegForValue(const llvm::Value *V, const RegClass *RC = nullptr,
                                llvm::Register AssignReg = {}, bool ExprAsValue = false);
  llvm::Register lookUpRegForValue(const llvm::Value *V);
  /// V lives in NumRegs registers from Reg on.
  void UpdateValueMap(const llvm::Value *V, llvm::Register Reg, unsigned NumRegs);
  llvm::Register createRegForValue(const llvm::Value *V, const RegClass *RC, bool ExprAsValue);
  llvm::Register materializeRegForValue(const llvm::Value *V);
  llvm::Register createRegsForValue(const llvm::Value *V, const RegClass *RC, unsigned HintType);
  bool tryPairComposeI64(const llvm::Value *V, unsigned HintType);
  llvm::Register createRegsForStruct(const llvm::Value *V);
  unsigned getNumRegsForValue(const llvm::Value *V);

  const RegClass *getRegClassForScalarVT(llvm::EVT VT);
  const RegClass *getRegClassForType(llvm::Type *Ty);
  llvm::EVT roundExtendedIntegerVT(llvm::EVT VT);
  const RegClass *getRegClass(llvm::Register Reg) const;

  /// Notes that Delta further uses of I were folded into their users. Returns the new count.
  unsigned addFoldedUses(const llvm::Instruction &I, int Delta);
  /// Does some use still need I's own result? Uses by combine calls count only with CountAll.
  bool useCountDiffers(const llvm::Instruction &I, bool CountAll);
  static bool isCreateMapCall(const llvm::Value *V);
  static bool isCombineCall(const llvm::Value *V);

  // ---- Shader symbols and registers that the IR names ----

  void initSymbolRegs(const llvm::Module &M);
  llvm::Register getSymbolValueReg(const llvm::GlobalVariable *G, llvm::Register AssignReg = {});
  llvm::Register getOrCreateSymbolReg(const llvm::GlobalVariable *G, unsigned NumRegs);
  /// Gives the symbol a group of registers and enters it in the target machine's table. VT, when
  /// valid, decides about the class; PrefReg becomes the group when it fits.
  llvm::Register createSymbolRegs(const llvm::GlobalVariable *G, const ZGPUSymbolInfo &Info,
                                  AllocRegInfo *&RecordSlot, llvm::MVT VT, llvm::Register PrefReg);
  llvm::Register getRegForGetRegCall(const llvm::Instruction *I);
  bool getRegNeedsCopy(const llvm::Instruction &I);
  bool feedsInterpolation(const llvm::Instruction &I);
  llvm::Register getAllocTempRegs(const llvm::Instruction &I);
  /// Null when the module has no record of G.
  SymbolEntry *findSymbol(const llvm::GlobalVariable *G);
  /// A symbol without a record gets an empty one.
  SymbolEntry &getSymbol(const llvm::GlobalVariable *G);
  AllocRegInfo *newAllocRegInfo() { return new (RegInfoPool.Allocate()) AllocRegInfo; }

  // ---- Constants and types ----

  /// The value type of Ty. A type that can't be selected ends the compile.
  llvm::EVT getLegalVT(llvm::Type *Ty);
  bool isTypeLegal(llvm::Type *Ty, llvm::EVT &VT) { return VT = getLegalVT(Ty), true; }
  /// The components that an instruction on this type writes, one bit each.
  unsigned getWriteMaskForVT(llvm::EVT VT);
  llvm::Register materializeInt(llvm::EVT VT, int64_t Imm, llvm::Register AssignReg = {});
  llvm::Register materializeFP(llvm::EVT VT, const llvm::ConstantFP *CFP);
  llvm::Register TargetMaterializeConstant(const llvm::Constant *C);
  unsigned getImageResourceId(const llvm::Value *V);

  // ---- Groups of registers ----

  /// Count new registers in a row. Groups of two to four get hints.
  llvm::Register createResultRegs(const RegClass *RC, unsigned Count, unsigned HintType);
  /// Hints Count registers from Reg on as one group, unless Reg has its place already.
  void setVectorRegHints(llvm::Register Reg, unsigned Type, unsigned Count, unsigned Kind);
  void clearRegAllocationHintRange(llvm::Register Reg, unsigned Count);
  /// Adds the results of an instruction that writes Count components from Reg on. Those outside
  /// Mask go to null registers. Returns the end of the kept components.
  unsigned trimVectorHintsToMask(InstrBuilder &MIB, llvm::Register Reg, unsigned Count,
                                 unsigned Mask, bool KeepLow);
  /// The components of V that its users read.
  static unsigned getUsedComponentMask(const llvm::Value *V);
  /// Makes VT's registers from Reg on one group of general registers.
  void setVectorHintsForVT(llvm::Register &Reg, llvm::EVT VT);
  unsigned setVectorHintsForValue(llvm::Register &Reg, unsigned Count, const RegClass *RC,
                                  const llvm::Value *V, unsigned HintType);

  unsigned getHintType(llvm::Register Reg) const;
  uint32_t getHintWord(llvm::Register Reg) const; ///< the first one, 0 without any
  void setRegAllocationHint(llvm::Register Reg, unsigned Type, uint32_t Word);
  /// Has the register its place, or is it in a group that must stay together?
  bool isAlreadyHinted(llvm::Register Reg) const;

  /// The registers must keep their values up to Position.
  void emitExtendRegUses(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator Position,
                         llvm::ArrayRef<llvm::Register> Regs);

  // ---- Copies and conversions ----

  /// Copies a value out of constant and uniform registers, which most instructions can't read.
  /// Force copies any value. The copies go before Position, by default to the insertion point.
  void moveToGPR(llvm::Register &Reg, llvm::EVT VT, bool Force = false,
                 const llvm::MachineBasicBlock::iterator *Position = nullptr);
  /// The unit for reciprocals reads no constants. False when Reg had to be copied.
  bool enforceEFUArgument(llvm::Register &Reg);
  /// The checks keep a register of a group that must stay together out of a COPY, which may be
  /// coalesced.
  void emitCopy(llvm::Register Dst, llvm::Register Src, bool CheckDst = false,
                bool CheckSrc = false, Uniformity U = Varying);
  /// The target's own copy, which isn't coalesced.
  void copyRegister(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator Position,
                    llvm::Register Dst, llvm::Register Src);
  /// Makes a 64-bit address out of Reg, or copies it when it lies in constant registers.
  void copyConstRegOperand(llvm::Register &Reg, bool IsPair);
  /// Brings Reg into the class of VT. SrcVT tells halves from short integers.
  void emitConvert(llvm::EVT VT, llvm::Register &Reg, llvm::EVT SrcVT = llvm::MVT::Other);
  bool emitFPExtend(const llvm::User &I, llvm::EVT VT, llvm::EVT SrcVT, const RegClass *RC,
                    llvm::Register Dst, llvm::Register Src);

  // ---- Uniformity ----

  /// Varying unless selection hands the analysis on to machine code.
  Uniformity getUniformity(const llvm::Value &V) const;
  /// The same, whether it is handed on or not.
  Uniformity askUniformity(const llvm::Value &V) const;
  uint64_t addUniformityFlags(const llvm::Value &V, uint64_t Mods) const;
  void setUniformityFlags(const llvm::Value &V, uint64_t &Mods, bool Force = false) const;
  uint64_t getUniformityOperandFlags(const llvm::Value &V) const;

  // ---- Immediates ----

  /// The number as registers hold it: true is 1, all others have a sign.
  static int64_t getImmediate(const llvm::ConstantInt &C) {
    return C.getBitWidth() == 1 ? C.getZExtValue() : C.getSExtValue();
  }
  static bool fitsImmBits(const llvm::APInt &Value, unsigned Bits, bool Signed);
  static bool isSignedImmUser(const llvm::Instruction &I);

  // ---- Arithmetic ----

  /// The forms of an opcode with two sources: a relative, i immediate, r register.
  struct BinaryOpcodes {
    unsigned aa, ai, ar, ra, ri, ir, rr;
  };
  /// Emits I into Dst. Takes immediates where the instruction can.
  bool emitBinaryOp(const llvm::Instruction &I, const BinaryOpcodes &Table, llvm::Register Dst,
                    uint64_t &Mods);
  bool selectAdd(const llvm::Instruction &I, bool Saturate, bool Converted);
  /// Such a sum is always written as a float.
  static bool isMixedMultiplyAdd(const llvm::Instruction &Sum);
  bool selectSub(const llvm::Instruction &I, bool Saturate);
  bool selectMul(const llvm::Instruction &I, bool Saturate, bool Converted);
  bool selectFNeg(const llvm::Instruction &I, bool Saturate, bool Converted);
  bool selectFreeze(const llvm::Instruction &I);
  bool selectDiv(const llvm::Instruction &I, bool Saturate);
  bool selectRem(const llvm::Instruction &I);
  uint64_t getIndexMark(const llvm::Value &V);
  bool selectShift(const llvm::Instruction &I, unsigned Opcode);
  bool selectLogical(const llvm::Instruction &I, unsigned Opcode);
  /// I is X and Y, combined by the opcode.
  /// Does a compare of 32 bits, or several joined by nothing but logic, make this condition?
  bool isWideCondition(const llvm::Value *V, unsigned Depth = 0);
  bool emitWideLogical(const llvm::Instruction &I, unsigned Opcode, const llvm::Value *X,
                       const llvm::Value *Y);
  bool emitLogical(const llvm::Instruction &I, unsigned Opcode, const llvm::Value *X,
                   const llvm::Value *Y);
  /// Dst = Addend + Index * Factor, where Addend may be 0.
  void emitMulAddImm(llvm::Register Dst, llvm::Register Addend, llvm::Register Index,
                     uint64_t Factor);
  bool emitFRem32(const llvm::Instruction &I);
  bool emitFRem16(const llvm::Instruction &I);

  bool emitDiv16(const llvm::Instruction &I, bool Signed);
  bool emitUDiv16(const llvm::Instruction &I);
  bool emitSDiv16(const llvm::Instruction &I);
  bool emitUDivRem32(const llvm::Instruction &I, bool Quotient, bool Saturate);
  bool emitSDivRem32(const llvm::Instruction &I, bool Quotient, bool Saturate);
  bool emitDivRem32(const llvm::Instruction &I, bool Quotient, bool Signed, bool Saturate);

  // ---- Compares, selects, control flow ----

  bool emitCompare(const llvm::Instruction &I, llvm::CmpInst::Predicate Pred, llvm::Register Dst,
                   const llvm::Value *LHS, const llvm::Value *RHS, llvm::EVT VT, bool BoolResult);
  /// The same for a result of another width than the operands.
  void emitConvertedCompare(const llvm::Instruction &I, llvm::CmpInst::Predicate Pred,
                            llvm::Register Dst, const llvm::Value *LHS, const llvm::Value *RHS,
                            bool BoolResult);
  bool selectCmp(const llvm::Instruction &I);
  bool selectSelect(const llvm::Instruction &I);
  /// The call behind a condition that reads a boolean of the preamble, else null.
  static const llvm::CallInst *getPreambleBool(const llvm::Value *Cond);
  bool allSelectUsersHaveClass(llvm::Value::const_use_iterator Use,
                               llvm::Value::const_use_iterator End, const RegClass *RC);
  /// Can the instruction that computes the condition write a predicate register, and does nobody
  /// want it elsewhere?
  static bool wantsPredicateRegister(const llvm::Value *Cond);
  bool selectBr(const llvm::Instruction &I);
  void emitGetOne(const llvm::BasicBlock *TrueBlock, const llvm::BasicBlock *FalseBlock);
  bool selectSwitch(const llvm::Instruction &I);
  bool selectRet(const llvm::Instruction &I);

  // ---- Vectors ----

  bool selectExtractElement(const llvm::Instruction &I);
  bool selectInsertElement(const llvm::Instruction &I);
  bool selectShuffleVector(const llvm::Instruction &I);
  bool selectExtractValue(const llvm::Instruction &I);

  // ---- Conversions ----

  bool selectCast(const llvm::User &I, unsigned ISDOpcode);
  bool foldDestConversion(const llvm::Instruction &Cast);
  static bool canFoldDestConversion(const llvm::Instruction &Def, const llvm::Instruction &Cast);
  bool emitZeroExtend(const llvm::User &I, llvm::EVT VT, llvm::EVT SrcVT, const RegClass *RC,
                      llvm::Register Dst, llvm::Register Src);
  bool emitSignExtend(const llvm::User &I, llvm::EVT VT, llvm::EVT SrcVT, const RegClass *RC,
                      llvm::Register Dst, llvm::Register Src);
  bool emitTruncate(const llvm::User &I, llvm::EVT VT, llvm::EVT SrcVT, const RegClass *RC,
                    llvm::Register Dst, llvm::Register Src, unsigned Bits);
  bool emitFPRound(const llvm::User &I, llvm::EVT VT, llvm::EVT SrcVT, const RegClass *RC,
                   llvm::Register Dst, llvm::Register Src);
  bool selectFPToInt(const llvm::Instruction &I);
  bool selectIntToFP(const llvm::Instruction &I);
  bool selectBitCast(const llvm::User &I);
  bool selectAddrSpaceCast(const llvm::User &I);
  bool convertLocalToGeneric(const llvm::User &I);
  bool convertPrivateToGeneric(const llvm::User &I);
  bool convertGlobalToGeneric(const llvm::User &I);
  bool convertGenericToLocal(const llvm::User &I);
  bool convertGenericToPrivate(const llvm::User &I);
  bool convertGenericToGlobal(const llvm::User &I);

  // ---- Addresses ----

  /// The displacement that memory instructions have room for.
  static constexpr unsigned DispBits = 13;

  /// Folds what leads to the pointer V into an address. False: AM can't be used.
  bool computeAddress(const llvm::Value *V, ZGPUAddressMode &AM, bool GVOnly = false,
                      unsigned MaxDispBits = DispBits, bool UseAliasBase = false,
                      unsigned Depth = 0);
  /// Selects a pointer operator, an instruction or a constant expression. 0: it isn't one.
  llvm::Register selectOperator(const llvm::Value *V, unsigned Opcode);
  llvm::Register selectGetElementPtr(const llvm::Value *V);
  llvm::Register TargetMaterializeAlloca(const llvm::AllocaInst *Alloca);
  void widenAddressTo64(ZGPUAddressMode &AM);
  InstrBuilder &addAddressOperands(InstrBuilder &MIB, const ZGPUAddressMode &AM, bool Is64);
  /// Turns an address in local memory into one in global memory, where the function keeps it there.
  void redirectLocalAddress(ZGPUAddressMode &AM);
  /// Adds a displacement that instructions have no room for to the base.
  void rebaseDisplacement(ZGPUAddressMode &AM);
  /// The last steps before an instruction takes the address.
  void prepareAddress(ZGPUAddressMode &AM);

  // ---- Memory ----

  /// Private memory can be laid out for a wave or for each fiber; an access may decide it.
  void noteMemoryAccess(unsigned Space, llvm::Align Alignment, llvm::EVT VT);
  bool selectLoad(const llvm::Instruction &I);
  /// Loads V. A result register of 0 means V's own; it holds the register afterwards.
  bool emitLoad(const llvm::Value *V, llvm::EVT VT, ZGPUAddressMode &AM, unsigned ComponentOffset,
                llvm::Register &Result, LoadFlags Flags);
  bool getLoadMemOperandInfo(const llvm::Value *V, unsigned &Alignment,
                             llvm::MachineMemOperand::Flags &Flags);
  /// Asks for the registers to be one group. False for fewer than two.
  bool emitCombineVec(llvm::ArrayRef<llvm::Register> Regs, bool Volatile);
  bool selectStore(const llvm::Instruction &I);
  bool emitStore(llvm::EVT VT, llvm::Register Src, ZGPUAddressMode &AM, bool ClearSourceHints,
                 LoadFlags Flags = {}, const llvm::Instruction *I = nullptr,
                 unsigned ComponentOffset = 0);
  /// The registers of a value that is about to be stored.
  llvm::Register emitUniformLoad(llvm::EVT VT, const llvm::Value *V, ZGPUAddressMode &AM);
  void materializeConstVectorElements(const llvm::Constant *Vector,
                                      llvm::MutableArrayRef<llvm::Register> Regs);

  /// Reads data that was moved into constant registers.
  bool LoadFromMetadata(const llvm::MDNode *Node, const llvm::Value *V, ZGPUAddressMode &AM,
                        bool OffsetInComponents);
  /// ConstBase is a stable register number; -1 and -2 stand for the base register of AM.
  bool emitPromotedConstLoad(const llvm::Value *V, ZGPUAddressMode &AM, int64_t ConstBase,
                             bool OffsetInComponents, bool Static);
  bool isStaticConstAddress(const llvm::Value *Pointer);
  /// Sets up the address register for reads relative to it, which the caller emits.
  void emitConstRegLoad(llvm::Register Index, uint32_t *ConstBase, int *RelativeOffset,
                        Uniformity U, bool LongForm, uint64_t Imm1, uint64_t Imm2);
  Uniformity getConstIndexUniformity(const llvm::Value &V, bool Force) const;

  // ---- Calls ----

  bool ZGPUSelectCall(const llvm::Instruction &I, bool Saturate, bool Converted);
  bool ZGPUSelectInlineAsm(const llvm::CallInst &Call);
  bool ZGPUSelectIntrinsic(const llvm::Instruction &I, bool Saturate, bool Converted);
  bool selectAtomicInstruction(const llvm::Instruction &I);

  // ---- Services for the lowering of intrinsics ----

  /// Writes one to four registers into an element of a register array.
  void storeRegsToRegArray(const RegArrayAccess &Access, unsigned Offset,
                           llvm::ArrayRef<llvm::Register> Sources);
  void storeConstToRegArray(const RegArrayAccess &Access, unsigned Count, const llvm::Constant *C);
  void emitRegArrayFakeStore(const RegArrayAccess &Access, llvm::Register First,
                             llvm::Register ArrayReg, unsigned Count);
  /// Dst = Src - floor(Src), for floats only.
  void emitFract(llvm::EVT VT, llvm::Register Dst, llvm::Register Src, bool Saturate);
  bool emitMul24(const llvm::Instruction &Call, bool Saturate, bool Signed);
  bool selectFence(const llvm::Instruction &I);
  bool emitMemoryFence(unsigned Ordering, unsigned Scope, unsigned MemoryTypes, bool NeedSync,
                       bool ReadOnlyImage);
  bool isHalfType(llvm::Type *Ty);
  bool isHalfPrecisionReg(llvm::Register Reg) const;
  bool isMainShaderEntryBlock(const llvm::MachineBasicBlock &MBB) const;

  /// Gives Index a register when instructions have no room for it.
  bool materializeResourceIndex(unsigned Index, llvm::Register &Reg);
  /// Is the operand with the resource's number the same for the whole wave?
  bool isResourceIndexUniform(const llvm::Instruction &I);

private:
  // LLVM's interface, for the pass of LLVM's that can drive the selector too.
  bool fastSelectInstruction(const llvm::Instruction *I) override;
  bool fastLowerArguments() override;
  unsigned fastEmit_i(llvm::MVT VT, llvm::MVT RetVT, unsigned Opcode, uint64_t Imm) override;
  unsigned fastEmit_f(llvm::MVT VT, llvm::MVT RetVT, unsigned Opcode,
                      const llvm::ConstantFP *FPImm) override;
  unsigned fastMaterializeConstant(const llvm::Constant *C) override;
  unsigned fastMaterializeAlloca(const llvm::AllocaInst *Alloca) override;

  bool dispatch(const llvm::Instruction &I);

  void readShaderKind();

  // The steps before the first block.
  void setUpFunction();
  void setUpPrivateMemory();
  void createPromotedGlobalSymbols();
  void createSystemValueSymbols();
  void markLocalMemoryKernels();
  void markKernelsWithSharedFunctions();
  void createScratchLMBaseRegs();
  void readBroadcastControl();

  // Arguments.
  void collectIncomingPieces(const llvm::Function &F, llvm::SmallVectorImpl<llvm::ISD::InputArg> &);
  void lowerFormalArguments(const llvm::Function &F, llvm::ArrayRef<llvm::ISD::InputArg> Pieces);
  void lowerKernelArguments(const llvm::Function &F, llvm::ArrayRef<llvm::ISD::InputArg> Pieces);
  void emitKernelArgLoads(const KernelArgLoad &Load);
  void emitKernelArgCopy(const KernelArgLoad &Load, llvm::MachineBasicBlock &MBB);
  unsigned &numLoweredKernelArgs() const;

  // The steps behind the last block.
  void emitScratchLMBase();
  void finishSymbolRegs();
  void emitSymbolFakeMoves(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator Position,
                           AllocRegInfo &Info, ZGPUSymbolRegInfo &Symbol);
  void releaseConstLoad(llvm::Register Reg);
  void defineUnwrittenComponents(AllocRegInfo &Info, ZGPUSymbolRegInfo &Symbol);
  void joinAtEnd(llvm::Register First, unsigned Count);
  void emitFakeStores(AllocRegInfo &Info);
  void emitRawFakeStores();
  void describeInnerEnd();
  void decideWaveSize();

  // Values.
  enum class AddressStep { Next, Base, Done, Failed };
  const llvm::Value *findFoldingEnd(const llvm::Value *V, ZGPUAddressMode &AM,
                                    unsigned MaxDispBits);
  AddressStep foldGEP(const llvm::Value *&V, ZGPUAddressMode &AM, unsigned MaxDispBits,
                      bool UseAliasBase);
  AddressStep foldAddress(const llvm::Value *&V, ZGPUAddressMode &AM, unsigned MaxDispBits,
                          bool UseAliasBase, bool Top);
  bool useGlobalAsBase(const llvm::GlobalValue &GV, ZGPUAddressMode &AM);
  bool useValueAsBase(const llvm::Value *V, ZGPUAddressMode &AM, unsigned MaxDispBits);
  llvm::Register selectPointerCast(const llvm::User &V);
  llvm::Register finishPointerCast(const llvm::User &V, llvm::Register Src, llvm::EVT SrcVT,
                                   llvm::EVT DstVT);

  UniformityOnDemand *Analysis;
  llvm::DenseMap<const llvm::Instruction *, SelectionRecord> Records;
  llvm::DenseMap<const llvm::Value *, uint64_t> IndexMarks; ///< of values with many uses
  /// The module's records of its symbols. A module of many functions has thousands, so that only
  /// what the function asks for is read and becomes an entry.
  llvm::DenseMap<const llvm::GlobalVariable *, const llvm::MDNode *> SymbolNodes;
  std::unordered_map<const llvm::GlobalVariable *, SymbolEntry> Symbols; ///< entries stay in place
  llvm::SpecificBumpPtrAllocator<AllocRegInfo> RegInfoPool;
};

/// Is the value needed outside its block, or by a PHI?
bool leavesBlock(const llvm::Instruction &I);

/// Replaces registers that a value had before it got others.
void applyRegisterFixups(llvm::FunctionLoweringInfo &FuncInfo);

/// For LLVM's selection pass.
ZGPUFastISel *createZGPUFastISel(llvm::FunctionLoweringInfo &FuncInfo,
                                 const llvm::TargetLibraryInfo *LibInfo);

} // namespace zgpu

#endif
