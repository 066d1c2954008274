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
// The class has what all of selection works with: the state of the function, and the ways to emit
// instructions and to get registers. What selects is functions that take it:
//
//   Handlers.h    what selects each kind of instruction; ZGPUFastISel.cpp says which is which
//   Values.h      constants, and what the users of a value want
//   Registers.h   groups of registers, and the ways between classes
//   Symbols.h     registers of shader inputs, outputs and constants
//   Addresses.h   pointers, and addresses as memory instructions take them
//   Memory.h      loads, stores, fences, data in constant registers
//   Setup.cpp     what a function needs before its first block
//   Entry.cpp     arguments
//   Blocks.cpp    the start of a block, PHIs
//   Exit.cpp      returns, the end of the function
//   Intrinsics/   one file for each family of intrinsics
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

class ZGPUFastISel final : public ZGPUFastISelBase {
public:
  using RegClass = llvm::TargetRegisterClass;

  /// Without an analysis all values count as varying. LibInfo is for LLVM's own selection.
  ZGPUFastISel(llvm::FunctionLoweringInfo &FuncInfo, const llvm::TargetLibraryInfo *LibInfo,
               UniformityOnDemand *Analysis, bool OwnMapMode);
  ~ZGPUFastISel() override;

  // ---- State ----

  using FastISel::DbgLoc;
  using FastISel::DL;
  using FastISel::enterLocalValueArea;
  using FastISel::fastEmitBranch;
  using FastISel::FuncInfo;
  using FastISel::LastLocalValue;
  using FastISel::leaveLocalValueArea;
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
  /// The first register of what the last store of a constant has stored.
  llvm::DenseMap<const llvm::ConstantData *, llvm::Register> StoredConstants;
  /// Of create-map calls whose vector has registers.
  llvm::DenseMap<const llvm::Instruction *, std::unique_ptr<CreateMapSources>> MapSources;
  /// Register and the one it wants to share its place with; hinted at the end of the function.
  llvm::MapVector<unsigned, unsigned> DeferredRegHints;
  /// Globals in local memory by the way in which they are broadcast.
  llvm::SmallPtrSet<const llvm::GlobalVariable *, 4> LMBroadcastSets[3];

  UniformityOnDemand *Analysis;
  llvm::DenseMap<const llvm::Instruction *, SelectionRecord> Records;
  llvm::DenseMap<const llvm::Value *, uint64_t> IndexMarks; ///< of values with many uses
  /// The module's records of its symbols. A module of many functions has thousands, so that only
  /// what the function asks for is read and becomes an entry.
  llvm::DenseMap<const llvm::GlobalVariable *, const llvm::MDNode *> SymbolNodes;
  std::unordered_map<const llvm::GlobalVariable *, SymbolEntry> Symbols; ///< entries stay in place
  llvm::SpecificBumpPtrAllocator<AllocRegInfo> RegInfoPool;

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
  unsigned getNumRegsForValue(const llvm::Value *V);

  const RegClass *getRegClassForScalarVT(llvm::EVT VT);
  const RegClass *getRegClassForType(llvm::Type *Ty);
  const RegClass *getRegClass(llvm::Register Reg) const;

  // ---- Shader symbols and registers that the IR names ----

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

  // ---- Groups of registers ----

  /// Count new registers in a row. Groups of two to four get hints.
  llvm::Register createResultRegs(const RegClass *RC, unsigned Count, unsigned HintType);
  /// Hints Count registers from Reg on as one group, unless Reg has its place already.
  void setVectorRegHints(llvm::Register Reg, unsigned Type, unsigned Count, unsigned Kind);
  void clearRegAllocationHintRange(llvm::Register Reg, unsigned Count);

  unsigned getHintType(llvm::Register Reg) const;
  uint32_t getHintWord(llvm::Register Reg) const; ///< the first one, 0 without any
  void setRegAllocationHint(llvm::Register Reg, unsigned Type, uint32_t Word);

  // ---- Copies and conversions ----

  /// Copies a value out of constant and uniform registers, which most instructions can't read.
  /// Force copies any value. The copies go before Position, by default to the insertion point.
  void moveToGPR(llvm::Register &Reg, llvm::EVT VT, bool Force = false,
                 const llvm::MachineBasicBlock::iterator *Position = nullptr);
  /// The checks keep a register of a group that must stay together out of a COPY, which may be
  /// coalesced.
  void emitCopy(llvm::Register Dst, llvm::Register Src, bool CheckDst = false,
                bool CheckSrc = false, Uniformity U = Varying);
  /// The target's own copy, which isn't coalesced.
  void copyRegister(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator Position,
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

  // ---- Arithmetic ----

  // ---- Compares, selects, control flow ----

  // ---- Vectors ----

  // ---- Conversions ----

  // ---- Addresses ----

  // ---- Memory ----

  // ---- Calls ----

  // ---- Services for the lowering of intrinsics ----

private:
  // LLVM's interface, for the pass of LLVM's that can drive the selector too.
  bool fastSelectInstruction(const llvm::Instruction *I) override;
  bool fastLowerArguments() override;
  unsigned fastEmit_i(llvm::MVT VT, llvm::MVT RetVT, unsigned Opcode, uint64_t Imm) override;
  unsigned fastEmit_f(llvm::MVT VT, llvm::MVT RetVT, unsigned Opcode,
                      const llvm::ConstantFP *FPImm) override;
  unsigned fastMaterializeConstant(const llvm::Constant *C) override;
  unsigned fastMaterializeAlloca(const llvm::AllocaInst *Alloca) override;
};

/// What a function needs before its first block.
void setUpFunction(ZGPUFastISel &S);
void emitKernelArgLoads(ZGPUFastISel &S, const KernelArgLoad &Load);

/// Is the value needed outside its block, or by a PHI?
bool leavesBlock(const llvm::Instruction &I);

/// Replaces registers that a value had before it got others.
void applyRegisterFixups(llvm::FunctionLoweringInfo &FuncInfo);

/// For LLVM's selection pass.
ZGPUFastISel *createZGPUFastISel(llvm::FunctionLoweringInfo &FuncInfo,
                                 const llvm::TargetLibraryInfo *LibInfo);

} // namespace zgpu

#endif
