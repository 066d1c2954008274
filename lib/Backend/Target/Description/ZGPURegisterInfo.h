//===- ZGPURegisterInfo.h - Every question about a register ---------------===//
//
// The register file has two general-purpose forms, and a module uses one of them: the merged file,
// where each full register R holds two half registers HR, or separate files (DP_R, DP_HR). Until
// that is decided, everything is written with R and HR. Shaders that keep registers of several
// waves apart use a third form, PR and HPR.
//
// A class pointer is compared by identity. Classes that a predicate doesn't list give false.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUREGISTERINFO_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUREGISTERINFO_H

#include "Backend/Target/Description/Registers.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/CodeGen/MachineBasicBlock.h"
#include "llvm/CodeGen/TargetRegisterInfo.h"
#include <string>
#include <vector>

#define GET_REGINFO_HEADER
#include "Backend/Target/Description/ZGPUGenRegisterInfo.inc"

namespace llvm {
class LiveIntervals;
class MachineRegisterInfo;
class RegScavenger;
class TargetLowering;
void InitZGPUMCRegisterInfo(MCRegisterInfo *RI, unsigned ReturnAddress);
} // namespace llvm

namespace zgpu {

class ZGPUInstrInfo;
class ZGPUTargetMachine;

/// Which general-purpose registers a module uses.
enum RegFileMode : unsigned {
  RegFile_NotDecided = 0,
  RegFile_Separate = 1, ///< full and half registers in files of their own
  RegFile_Merged = 2,   ///< a full register is two half registers
};

/// How many registers of each class an allocation would use. The arrays are indexed by the
/// allocator's class numbers: 0 FullRC, 1 HalfRC, 2 DPFullRC, 3 DPHalfRC, 4 and 5 the uniform
/// classes, 11 FPGPRRC, 12 HPGPRRC.
struct RegUsageRecord {
  uint32_t First[13] = {};
  uint32_t Second[13] = {};
  bool HalvesShareFullRegs = false;
  unsigned ExtendedClass = 0; ///< the class that is about to get one more register
};

/// A neighbour of a register in the tree of halves. The mask that doesn't apply is all ones.
struct SubRegEntry {
  uint32_t Reg, SubMask, SuperMask;
};

class ZGPURegisterInfo : public llvm::ZGPUGenRegisterInfo {
public:
  using RegClass = llvm::TargetRegisterClass;
  using ClassPair = std::pair<const RegClass *, const RegClass *>; ///< full, half

  explicit ZGPURegisterInfo(const ZGPUInstrInfo &TII);

  // ---- Classes ----
  static bool isHalfPrecisionRegisterClass(const RegClass *RC);
  static bool isFullPrecisionRegisterClass(const RegClass *RC);
  /// The general-purpose classes of all forms, without the vector GPRs.
  static bool isGeneralPurposeRegisterClass(const RegClass *RC);
  /// The classes by which code generation names general registers, vector GPRs and bytes included.
  static bool isAnyGPRRegisterClass(const RegClass *RC);
  static bool isConstRegisterClass(const RegClass *RC);
  static bool isPWConstRegisterClass(const RegClass *RC);
  static bool isUGPRRegisterClass(const RegClass *RC);
  static bool isVGPRRegisterClass(const RegClass *RC);
  static bool isPredRegisterClass(const RegClass *RC);
  static bool haveSamePrecision(const RegClass *A, const RegClass *B);
  /// Can the class hold Type, or vectors of it?
  static bool classSupportsScalarType(const RegClass *RC, llvm::MVT Type);
  /// The class for a symbol of this register kind; null for kinds without registers.
  static const RegClass *getRegClassForSymbolKind(unsigned Kind, llvm::MVT Type);

  // ---- Registers ----
  /// The class that a physical register is listed under. LLVM's getMinimalPhysRegClass gives the
  /// smallest one instead.
  static const RegClass *getPhysRegClass(llvm::Register Reg);
  static bool isGeneralPurposeRegister(const llvm::MachineFunction &MF, llvm::Register Reg);
  /// Is it a component of the constant file?
  static bool isConstantRegister(llvm::Register Reg) { return llvm::ZGPU::isConstReg(Reg); }
  /// The number of a register within its family, 4n + c.
  static uint32_t getTableEncoding(llvm::Register Reg);
  /// HW_NULL0 to HW_NULL3, and HW_R63 unless the option dummy-as-null is off.
  static bool isNullRegister(llvm::Register Reg);
  /// The number in instruction words. HW_SP has none: 0xFFFFFFFF.
  static uint32_t getHWEncoding(llvm::Register Reg);
  /// "R0.W", "SP", "C5.y"
  static std::string printReg(llvm::Register Reg);
  /// The halves of Reg and the register that it is a half of.
  void collectSubRegs(std::vector<SubRegEntry> &Out, llvm::Register Reg) const;

  // ---- Forms of the register file ----
  static ClassPair getRFModeSpecificGPRC(const ZGPUTargetMachine &TM);
  /// The register of the same encoding in the module's form of the file. With AllowVGPR, PGPR
  /// shaders get vector GPRs from encoding 128 on.
  static llvm::Register getRegForRegFileMode(llvm::Register Reg, const ZGPUTargetMachine &TM,
                                             bool AllowVGPR);
  static llvm::Register getRFModeGPRByIndex(unsigned Index, bool Half, const ZGPUTargetMachine &TM,
                                            bool AllowVGPR);
  /// The R or HR register of the same encoding; Reg itself when it is no general register.
  static llvm::Register getEquivalentGPR(llvm::Register Reg);
  /// Moves a function, written before the form was decided, to the module's form. LIS may be null.
  void replaceRegInLiveIntervals(llvm::MachineFunction &MF, const ZGPUTargetMachine &TM,
                                 llvm::LiveIntervals *LIS) const;

  // ---- Budgets and free registers ----
  /// Vec4 registers that each fiber of a work-group may use, at most 48.
  static unsigned getRegisterBudget(const ZGPUTargetMachine &TM, unsigned WorkGroupSize,
                                    bool LowBudget);
  /// One more than the index of the last used member, or 0.
  static unsigned getNumUsedRegsInClass(const llvm::MachineFunction &MF, const RegClass *RC);
  /// Vec4 full registers that the function uses.
  static unsigned getRegFootprint(const llvm::MachineFunction &MF, bool Merged);
  static bool fitsRegFileLimits(const RegUsageRecord &Usage, const ZGPUTargetMachine &TM,
                                unsigned Budget);
  /// Finds Count unused registers. Returns false when there are fewer; Out then holds those.
  bool findFreeRegs(std::vector<uint32_t> &Out, const llvm::MachineFunction &MF, const RegClass *RC,
                    unsigned Count) const;
  llvm::Register findFreeReg(const llvm::MachineFunction &MF, const RegClass *RC) const;
  /// Like findFreeRegs, but finds nothing for a compute shader that already exceeds its budget, and
  /// nothing that leaves no room for the other kind of registers.
  void findFreeRegsWithinBudget(std::vector<uint32_t> &Out, const llvm::MachineFunction &MF,
                                const RegClass *RC, unsigned Count, bool Merged) const;

  // ---- Reserved and preserved registers ----
  /// What the function may not allocate, with everything that overlaps it.
  llvm::BitVector getReservedRegs(const llvm::MachineFunction &MF) const override;
  /// Only the registers that are set aside for a purpose; these are saved around barriers.
  llvm::BitVector computeReservedRegs(const llvm::MachineFunction &MF, bool SkipFunctionList) const;
  const llvm::MCPhysReg *getCalleeSavedRegs(const llvm::MachineFunction *MF) const override;
  /// The mask of registers that a call to F preserves.
  const uint32_t *getReturnRegList(const llvm::Function &F, const ZGPUTargetMachine &TM) const;
  unsigned getNumReturnElements(const llvm::Function &F, const llvm::TargetLowering &TLI) const;
  /// Registers that passes keep for themselves in one function.
  std::vector<uint32_t> &getFunctionReservedRegs(const llvm::MachineFunction &MF) const {
    return FunctionReservedRegs[&MF];
  }

  // ---- Frame ----
  llvm::Register getFrameRegister(const llvm::MachineFunction &) const override { return 0; }
  /// In large frames only: the scavenger follows every instruction, and near slots need none.
  bool requiresRegisterScavenging(const llvm::MachineFunction &MF) const override;
  void eliminateFrameIndex(llvm::MachineBasicBlock::iterator II, int SPAdj, unsigned FIOperandNum,
                           llvm::RegScavenger *RS = nullptr) const override;
  /// Replaces an ADJCALLSTACKDOWN or ADJCALLSTACKUP by code that moves HW_SP.
  void eliminateCallFramePseudoInstr(llvm::MachineFunction &MF, llvm::MachineBasicBlock &MBB,
                                     llvm::MachineBasicBlock::iterator I) const;
  llvm::Register findScratchReg(const RegClass *RC, llvm::MachineBasicBlock::iterator II, int SPAdj,
                                llvm::RegScavenger *RS) const;

  // ---- Other services ----
  static bool isVRegDefinedBySymbolMove(llvm::Register VReg, const llvm::MachineRegisterInfo &MRI,
                                        const ZGPUTargetMachine &TM);
  /// Refuses a copy when a side has an allocation hint: LLVM's coalescer would lose it.
  bool shouldCoalesce(llvm::MachineInstr *MI, const RegClass *SrcRC, unsigned SubReg,
                      const RegClass *DstRC, unsigned DstSubReg, const RegClass *NewRC,
                      llvm::LiveIntervals &LIS) const override;

  void reset() const {
    // New maps have their entries in another order than those that were only cleared.
    FunctionReservedRegs = decltype(FunctionReservedRegs)();
    NumReturnElements = decltype(NumReturnElements)();
  }

private:
  const ZGPUInstrInfo &TII;

  // LLVM hands out this object as constant, but its passes leave notes for one another in it. Each
  // target machine has its own, and a compile runs on one thread.
  mutable llvm::DenseMap<const llvm::MachineFunction *, std::vector<uint32_t>> FunctionReservedRegs;
  mutable llvm::DenseMap<const llvm::Function *, unsigned> NumReturnElements;
};

} // namespace zgpu

#endif
