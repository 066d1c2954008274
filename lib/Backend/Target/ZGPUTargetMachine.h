//===- ZGPUTargetMachine.h - One module on its way to the GPU -------------===//
//
// Every compile has a target machine for itself, which may be that of the compile before
// it, reset. Besides what LLVM asks it for, it holds the compile's options and the records
// by which the passes of the back end hand on what they find out: about functions, symbols,
// arguments, constants, memory, the preamble and the hardware's modes.
//
// A question about something that nobody has recorded is answered with 0, false or
// Unset, and records nothing.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_ZGPUTARGETMACHINE_H
#define ZGPU_BACKEND_TARGET_ZGPUTARGETMACHINE_H

#include "Backend/Target/ConstSlotCursor.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/Description/ZGPUSubtarget.h"
#include "Backend/Target/FunctionAttrRecord.h"
#include "Backend/Target/ModuleFacts.h"
#include "Backend/Target/ModuleRecords.h"
#include "Backend/Target/WaveSizeStats.h"
#include "Backend/Target/ZGPUKernelArgInfo.h"
#include "Backend/Target/ZGPUSymbolRegInfo.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SmallVector.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/Support/MachineValueType.h"
#include "llvm/Target/TargetMachine.h"
#include <array>
#include <map>
#include <memory>
#include <optional>

namespace llvm {
class Argument;
class CallInst;
class Constant;
class EVT;
class GlobalValue;
class GlobalVariable;
class LiveIntervals;
class MachineFunction;
class MachineLoop;
class MachineModuleInfo;
class Module;
class TargetRegisterClass;
} // namespace llvm

namespace zgpu {

struct CompileOptions;
struct DirectOptions;

/// Why the back end gave up, though it came to its end. The values are known to callers.
enum CompileFailureKind : unsigned {
  NoFailure = 0,
  OutOfRegisters = 1,
  TooManyResources = 4,
  UnsupportedInstructions = 5
};

/// The registers that a function needs, by register class; see measureRegisterFootprint.
struct RegisterUsageRecord {
  static constexpr unsigned NumClasses = 13;
  /// The place of a register class in Classes; NumClasses for one that costs nothing. Full and half
  /// general registers are 0 and 1, those of separate files 2 and 3.
  static unsigned getClassNumber(const llvm::TargetRegisterClass *RC);

  struct ClassUsage {
    unsigned HintedAgg = 0, HintedInput = 0, HintedOutput = 0; ///< virtual registers by hint
    unsigned maxRead = 0;                                      ///< read by one instruction
    unsigned maxLiveOut = 0; ///< defined in a block and read in another
    unsigned weight = 0;
    unsigned extra = 0; ///< pressure that the caller knows of
  };
  std::array<ClassUsage, NumClasses> Classes;
};

class ZGPUTargetMachine final : public llvm::LLVMTargetMachine,
                                public ModuleFacts,
                                private ModuleRecords {
public:
  using ModuleRecords::Dimensions;
  using ModuleRecords::NumSamplerSlots;
  using ModuleRecords::PromotedGlobals;
  using ModuleRecords::SymbolRegs;
  using ModuleRecords::SymbolRegsByVReg;

  /// The data layout is Options.MCOptions.ABIName, or a 32-bit default when that is empty.
  ZGPUTargetMachine(const llvm::Target &T, const llvm::Triple &TT, llvm::StringRef CPU,
                    llvm::StringRef Features, const llvm::TargetOptions &Options,
                    llvm::Optional<llvm::Reloc::Model> RM,
                    llvm::Optional<llvm::CodeModel::Model> CM, llvm::CodeGenOpt::Level Level,
                    bool JIT);
  ~ZGPUTargetMachine() override;
  /// Forgets the last module. That leaves a machine as it was made, for a small part of the work.
  void reset();

  const ZGPUSubtarget *getSubtargetImpl(const llvm::Function &) const override;
  const ZGPUSubtarget &getSubtarget() const { return Subtarget; }
  const ZGPUInstrInfo *getInstrInfo() const;
  const ZGPURegisterInfo *getRegisterInfo() const;
  llvm::TargetPassConfig *createPassConfig(llvm::legacy::PassManagerBase &PM) override;
  llvm::TargetLoweringObjectFile *getObjFileLowering() const override;
  llvm::yaml::MachineFunctionInfo *createDefaultFuncInfoYAML() const override;
  llvm::yaml::MachineFunctionInfo *
  convertFuncInfoToYAML(const llvm::MachineFunction &MF) const override;
  bool parseMachineFunctionInfo(const llvm::yaml::MachineFunctionInfo &,
                                llvm::PerFunctionMIParsingState &PFS, llvm::SMDiagnostic &Error,
                                llvm::SMRange &SourceRange) const override;

  /// Who reads options includes their file, CompileOptions.h or DirectOptions.h.
  CompileOptions &getCompileOptions() { return *Opts; }
  const CompileOptions &getCompileOptions() const { return *Opts; }
  DirectOptions &getDirectOptions() { return *Direct; }
  const DirectOptions &getDirectOptions() const { return *Direct; }
  void checkChipID(unsigned ID) const;
  unsigned getRegAllocKind() const;
  bool is64Bit() const { return Is64Bit; }
  /// Whether registers lie in the private files, FPGPRRC and HPGPRRC.
  bool usesPGPRs() const;

  /// The status outlives a target machine that a failed check destroys, when its caller keeps it.
  void keepStatusIn(unsigned &Word) { Status = &Word; }
  void setCompileFailureKind(CompileFailureKind Kind) { *Status = Kind; }

  /// The machine functions of the module; null before code generation.
  llvm::MachineModuleInfo *MMI = nullptr;
  llvm::MachineFunction *getMachineFunction(const llvm::Function &F) const;
  /// Set while the greedy allocator works, so that a failed check can free it.
  llvm::LiveIntervals *LIS = nullptr;

  //===--- Functions ------------------------------------------------------===//
  // An entry is a kernel or a function called "main".

  void registerFunction(const llvm::Function &F, const llvm::Function *Caller);
  unsigned getFunctionAttribute(const llvm::Function *F, unsigned Kind) const;
  /// For a function that isn't an entry, the attribute goes to the entries that call it.
  void setFunctionAttribute(const llvm::Function *F, unsigned Kind, unsigned Value);
  void getCallers(const llvm::Function &F,
                  llvm::SmallVectorImpl<const llvm::Function *> &Callers) const;
  bool hasRecordedCaller(llvm::StringRef Name, llvm::StringRef Caller) const;
  bool isLeafFunction(const llvm::Function &F) const;
  void setLeafFunction(const llvm::Function &F, bool IsLeaf);
  unsigned getCallDepth(const llvm::Function &F) const;
  void setCallDepth(const llvm::Function &F, unsigned Depth);
  std::pair<uint32_t, uint32_t> getCalleeRegisterTotals(llvm::StringRef Name) const;
  void setCalleeRegisterTotals(llvm::StringRef Name, std::pair<uint32_t, uint32_t> Totals);
  /// The defined functions, callees first; the call-graph pass fills the list.
  std::vector<llvm::Function *> &getCallGraphOrder() { return CallGraphOrder; }

  /// The module's stack size in bytes, negative until it is known.
  int get_stack_size() const { return ModuleStackSize; }
  void set_stack_size(unsigned Bytes) { ModuleStackSize = Bytes; }
  unsigned get_stack_size(const llvm::Function *F) const;
  void set_stack_size(const llvm::Function *F, unsigned Bytes) { StackSizes[F] = Bytes; }
  void resetStackSizes();

  unsigned getLocalMemSize(llvm::StringRef Name) const;
  void addLocalMemSize(llvm::StringRef Name, unsigned Bytes);
  Dimensions getWorkGroupSize(const llvm::Function &F) const;
  void setWorkGroupSize(const llvm::Function &F, unsigned X, unsigned Y, unsigned Z);
  Dimensions getWorkGroupSizeHint(const llvm::Function &F) const;
  void setWorkGroupSizeHint(const llvm::Function &F, unsigned X, unsigned Y, unsigned Z);
  unsigned getVecTypeHint(const llvm::Function &F) const;
  void setVecTypeHint(const llvm::Function &F, unsigned Hint);
  void addBuiltinUseBits(uint64_t Bits) { BuiltinUseBits |= Bits; }
  uint64_t getBuiltinUseBits() const { return BuiltinUseBits; }

  /// Whether the function's local memory is too large for the chip and lies in global memory. For a
  /// kernel the flag goes to the functions that it calls, too.
  void setLargeLocalMemory(const llvm::Function &F, bool Flag);
  bool isLocalMemoryInGlobal(const llvm::Function &F) const;
  void markPerFiberMode(const llvm::Function &F);
  /// The same, and the first time the wave size becomes the one kept for per-fiber memory.
  void applyPerFiberWaveSize(const llvm::Function &F);
  bool isPerFiberModeApplied() const { return PerFiberModeApplied; }

  //===--- Register budget ------------------------------------------------===//
  // A quad is a full register of four components.

  unsigned computeRegisterFootprint(const llvm::MachineFunction &MF) const;
  unsigned measureRegisterFootprint(const llvm::MachineFunction &MF,
                                    RegisterUsageRecord &Record) const;
  /// Decides CompileOptions::MinRegisterFootprint. Returns whether it differs from the default.
  bool decideRegisterBudget(const llvm::Function &F, unsigned Footprint, unsigned Extra);
  bool updateRegisterBudget(const llvm::MachineFunction &MF);
  bool hasLowRegBudgetForWorkGroup(unsigned Items) const;
  unsigned getMaxGPRComponents() const;
  /// Quads that a function may have, whether the driver, the chip or the wave mode limits them.
  unsigned getAvailableQuads(const llvm::Module &M) const;
  unsigned getNumWaves(unsigned Footprint, unsigned WaveMode) const;
  /// How many more quads fit before a wave less does. WaveMode 0 is the module's.
  unsigned getFreeQuads(unsigned Quads, unsigned WaveMode) const;
  bool isALUDominated() const { return ALUDominated; }
  void setALUDominated(bool Flag) { ALUDominated = Flag; }

  //===--- Symbols and their registers ------------------------------------===//

  void addSymbolReg(llvm::Register VReg, const ZGPUSymbolRegInfo &Record);
  bool getSymbolRegByVReg(llvm::Register VReg, ZGPUSymbolRegInfo &Out) const;
  bool getSymbolRegByValue(const llvm::Value *V, ZGPUSymbolRegInfo &Out) const;
  void removeSymbolReg(llvm::Register VReg);
  SymbolRegs::const_iterator symbolRegs_begin() const { return SymbolRecords.begin(); }
  SymbolRegs::const_iterator symbolRegs_end() const { return SymbolRecords.end(); }
  SymbolRegsByVReg::const_iterator symbolRegsByVReg_begin() const { return SymbolsByVReg.begin(); }
  SymbolRegsByVReg::const_iterator symbolRegsByVReg_end() const { return SymbolsByVReg.end(); }
  void clearSymbolRegsByVReg() { SymbolsByVReg.clear(); }
  void setHwRegIfUnsetByVReg(llvm::Register VReg, uint32_t Reg);
  void setHwRegIfUnsetByValue(const llvm::Value *V, uint32_t Reg);
  bool setHwRegByValue(const llvm::Value *V, uint32_t Reg);
  void setHwReg2ByVReg(llvm::Register VReg, uint32_t Reg);
  void addSymbolRegFlags(const llvm::Value *V, uint32_t Bits);
  bool clearSymbolRegFlag0(const llvm::Value *V);

  //===--- Kernel arguments -----------------------------------------------===//

  void beginKernelArgInfo(const llvm::Function &F, unsigned Count);
  void addKernelArgInfo(ZGPUKernelArgInfo &Record, unsigned RegCount, unsigned ExtraCount);
  bool getKernelArgInfo(const llvm::Function &F, unsigned N, ZGPUKernelArgInfo &Out) const;
  bool getKernelArgInfoByName(const llvm::Function &F, llvm::StringRef TypeName,
                              ZGPUKernelArgInfo &Out) const;
  unsigned getNumKernelArgs(const llvm::Function &F) const;
  /// The same records for what a function returns, which a yield saves and restores.
  void beginYieldArgInfo(const llvm::Function &F, unsigned Count);
  void addYieldArgInfo(const ZGPUKernelArgInfo &Record);
  void setKernelArgConstInfo(unsigned N, const KernelArgConstInfo &Info) { ArgConstants[N] = Info; }
  bool getKernelArgConstInfo(unsigned N, KernelArgConstInfo &Out) const;
  void setSubgroupConstLoadArg(const llvm::Argument &Arg, uint32_t Length);
  uint32_t getSubgroupConstLoadArg(const llvm::Argument &Arg) const;
  /// Bytes that the module allows for a constant buffer in argument N, -1 when it doesn't say.
  static int getMaxConstantSize(const llvm::Function &F, unsigned N);
  static unsigned countConstantGlobals(const llvm::Module &M);
  static unsigned getArgConstComponents(const llvm::Argument &A);
  /// In constant components.
  unsigned computeConstRegBudget(const llvm::Module &M);
  /// How many components the address of a global takes. Budget: those of the module.
  unsigned getConstsPerGlobal(const llvm::Module &M, int Budget) const;
  /// Lays out the arguments of all kernels behind the constant globals. Returns how many components
  /// are left over. FirstOut: start of the addresses; BaseOut: start of the arguments; UsedOut:
  /// their end. EstimateOnly only adds up the constant buffers that could move into registers.
  int planKernelArgConstants(const llvm::Module &M, unsigned &FirstOut, unsigned &BaseOut,
                             unsigned &UsedOut, std::vector<KernelArgConstInfo> *Placements,
                             bool EstimateOnly);
  bool usesExtendedConstFile(const llvm::Function &Kernel) const {
    return ExtendedConstKernels.count(&Kernel);
  }

  //===--- Constant registers ---------------------------------------------===//
  // Register numbers are stable ones: 0x20000000 + n is the full component n.

  ConstSlotCursor &getConstSlotCursor() { return SlotCursor; }
  /// In registers of four components.
  static unsigned getConstRegFileSize(const llvm::Module &M);
  void setupConstRegLimit(const llvm::MachineFunction &MF);
  void recordConstRegUse(uint32_t Reg);
  uint32_t getMaxConstRegUsed() const { return MaxConstRegUsed; }
  static int getMaxConstOffset();
  static int getMinConstOffset();
  void setConstRegCount(unsigned N) { ConstRegCount = N; }
  unsigned getConstRegCount() const { return ConstRegCount; }
  bool isConstRegAllocDone() const { return ConstRegsAllocated; }
  void setConstRegAllocDone() { ConstRegsAllocated = true; }
  /// The first constant of the initial texture fetches, Unset before there is one.
  uint32_t getConstSlotID() const { return ConstSlotID; }
  void setConstSlotID(uint32_t Slot) { ConstSlotID = Slot; }

  //===--- Memory and samplers --------------------------------------------===//

  uint32_t getGlobalLMAddress(const llvm::GlobalValue &GV) const;
  void setGlobalLMAddress(const llvm::GlobalValue &GV, uint32_t Address);
  bool isLocalAddrAllocDone() const { return LocalAddrAllocDone; }
  void setLocalAddrAllocDone() { LocalAddrAllocDone = true; }
  static unsigned getGlobalValueSize(const llvm::GlobalValue &GV);

  void addPromotedGlobal(const llvm::GlobalValue &GV, uint64_t Location, uint64_t Layout);
  bool isPromotedGlobal(const llvm::GlobalValue *GV) const;
  bool isPromotedGlobalByUses(const llvm::GlobalValue *GV) const;
  PromotedGlobals::const_iterator promotedGlobals_begin() const { return Promoted.begin(); }
  PromotedGlobals::const_iterator promotedGlobals_end() const { return Promoted.end(); }

  /// Sampler literals: each function has 16 slots, Unset while free.
  void initSamplerLiterals(const llvm::Function &F);
  void addSamplerLiteral(const llvm::Function &F, unsigned Slot, uint32_t Value);
  uint32_t getSamplerLiteralSlot(const llvm::Function &F, uint32_t Value) const;
  const uint32_t *samplerLiterals_begin(const llvm::Function &F) const;
  const uint32_t *samplerLiterals_end(const llvm::Function &F) const;
  int getHighestSamplerSlot() const { return HighestSamplerSlot; }
  void noteSamplerSlot(int Slot) { HighestSamplerSlot = std::max(HighestSamplerSlot, Slot); }

  //===--- Preamble -------------------------------------------------------===//
  // Code that one fiber runs before the shader starts:
  //   SHPS (jumps over the preamble in all other fibers) ... SHPE (end), shader.

  /// Puts an empty preamble in front of a function. Returns the block that ends it.
  llvm::MachineBasicBlock *createPreambleBlocks(llvm::MachineFunction &MF);
  /// The block that ends the preamble, or null.
  llvm::MachineBasicBlock *getPreamble(const llvm::MachineFunction &MF) const;
  void setPreamble(llvm::MachineFunction &MF, llvm::MachineBasicBlock *End);
  llvm::MachineBasicBlock *getFirstBlockAfterPreamble(llvm::MachineFunction &MF) const;
  bool isInPreamble(const llvm::MachineBasicBlock &MBB) const;
  bool usesQuadDerivativesOutsidePreamble(const llvm::Module &M) const;
  void requestPreamble() { PreambleRequested = true; }
  bool isPreambleRequested() const { return PreambleRequested; }

  //===--- Ray traversal and other flags ----------------------------------===//

  bool isTTUFromInlineAsm() const { return TTUFromInlineAsm; }
  void setTTUFromInlineAsm(bool Flag) { TTUFromInlineAsm = Flag; }
  void setAtomicScopeFlag(bool Flag) { AtomicScopeFlag = Flag; }
  bool getAtomicScopeFlag() const { return AtomicScopeFlag; }
  static unsigned countDefinedFunctions(const llvm::Module &M);
  static llvm::MVT getElementValueType(const llvm::Value &V);

  //===--- Register-file and wave-size modes ------------------------------===//

  /// Decides for the whole module, once. Returns whether there is a single pool.
  bool decideRegFileMode(const llvm::Module &M);
  unsigned getRegFileMode() const { return RegFileMode; }
  /// RegFile_NotDecided resets the mode; another one must agree with the mode that is set.
  void setRegFileMode(unsigned M);

  unsigned getWaveMode() const { return WaveMode; }
  void setWaveMode(unsigned Mode) { WaveMode = Mode; }
  unsigned WSizeModePerFiberMode = Wavesize_Unknown; ///< saved while the mode is held at double
  void loadWorkGroupSize(const llvm::MachineFunction &MF);
  /// Fibers per wave.
  unsigned getWaveSize(unsigned Mode) const;
  unsigned getCurrentWaveSize() const { return getWaveSize(WaveMode); }
  /// Decides the wave size for a register count, 0 while that isn't known, and returns it.
  unsigned finalizeWaveSizeMode(unsigned Registers, const llvm::Module &M);
  unsigned getNumWavesForWorkGroup(unsigned Registers, unsigned Items, unsigned LocalMemBytes,
                                   bool HasBarrier, unsigned Mode, bool SharesRegisters) const;
  void recordFunctionWaveStats(const llvm::MachineFunction &MF, const WaveSizeStats &Stats);

private:
  friend bool decideRegFileModeForFunction(const llvm::MachineFunction &MF);

  FunctionAttrRecord *getRecord(llvm::StringRef Name);
  const FunctionAttrRecord *getRecord(llvm::StringRef Name) const;
  FunctionAttrRecord &getExistingRecord(const llvm::Function &F);
  bool decideBudgetWithFrontEndLimits(const llvm::Function &F, unsigned Footprint, unsigned Extra);
  ZGPUSymbolRegInfo *findSymbolByValue(const llvm::Value *V);
  ZGPUSymbolRegInfo *findSymbolByVReg(unsigned VReg);

  struct WaveRuleInput;
  WaveRuleInput getWaveRuleInput(unsigned Registers, const llvm::Module &M) const;
  void applyGraphicsRegCountWaveRule(const WaveRuleInput &In);
  void applyGraphicsWorkGroupWaveRule(const WaveRuleInput &In);
  void applyFrontEndWaveRule(const WaveRuleInput &In);
  void decideWaveSizeByCost(const WaveRuleInput &In);

  template <typename MapT, typename KeyT> static uint32_t lookUp(const MapT &Map, const KeyT &Key) {
    auto It = Map.find(Key);
    return It == Map.end() ? Unset : It->second;
  }

  const std::unique_ptr<CompileOptions> Opts;
  const std::unique_ptr<DirectOptions> Direct;
  llvm::TargetOptions GivenOptions;
  ZGPUSubtarget Subtarget;
  std::unique_ptr<llvm::TargetLoweringObjectFile> ObjectFile;
  bool Is64Bit;
  unsigned OwnStatus = NoFailure;
  unsigned *Status = &OwnStatus;
};

/// The target machine that compiles MF. Passes record in it what they find out.
inline ZGPUTargetMachine &getTargetMachine(const llvm::MachineFunction &MF) {
  return const_cast<ZGPUTargetMachine &>(static_cast<const ZGPUTargetMachine &>(MF.getTarget()));
}

/// Whether the global allocator finds one register pool for a function.
bool decideRegFileModeForFunction(const llvm::MachineFunction &MF);
/// The wave size that the hardware asks for, or Wavesize_Unknown. Registers is 0 while unknown.
unsigned getForcedWaveSize(unsigned Stage, unsigned Registers, unsigned Items, bool HasBarrier,
                           bool LowBudget);
/// Whether machine code leaves SSA form before registers are allocated.
bool needsPreRASSADestruction(const llvm::MachineFunction &MF);
/// The full register budget of a function, decided from the registers that it seems to need.
inline bool updateRegisterBudgetFor(const llvm::MachineFunction &MF) {
  return getTargetMachine(MF).updateRegisterBudget(MF);
}

bool isGPROrByteRegClass(const llvm::TargetRegisterClass &RC);

/// The hardware instructions that a block will have.
unsigned getBlockInstrCount(const llvm::MachineBasicBlock &MBB);

/// The calls that begin and end the preamble of F, both null when it has none.
std::pair<llvm::CallInst *, llvm::CallInst *> findPreambleBeginEnd(llvm::Function &F);
/// The blocks of F between the calls that begin and end the fake preamble.
void collectFakePreambleBlocks(llvm::Function &F,
                               llvm::SmallVectorImpl<llvm::BasicBlock *> &Blocks);
bool hasEndInstruction(const llvm::MachineBasicBlock &MBB);

/// Bytes per component of a load's or store's memory type.
unsigned getMemTypeSizeInBytes(unsigned Code);
/// Registers of 32 bits that a value needs.
unsigned getNumRegComponents(llvm::EVT VT);
/// The type of one of them.
llvm::EVT getRegComponentVT(llvm::EVT VT);

} // namespace zgpu

#endif
