//===- ZGPUInstrInfo.h - Every question about an instruction --------------===//
//
// LLVM's passes ask an object, ours mostly ask static functions, which read the opcode's target
// flags, the operand layout and the operands. No question changes an instruction. Asked of an
// instruction that it doesn't fit, it is a failed check, not a false answer.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_DESCRIPTION_ZGPUINSTRINFO_H
#define ZGPU_BACKEND_DESCRIPTION_ZGPUINSTRINFO_H

#include "Backend/Description/Opcodes.h"
#include "Backend/Description/ZGPURegisterInfo.h"
#include "llvm/CodeGen/MachineInstr.h"
#include "llvm/CodeGen/TargetInstrInfo.h"

#define GET_INSTRINFO_HEADER
#include "Backend/Description/ZGPUGenInstrInfo.inc"

namespace llvm {
extern const MCInstrDesc ZGPUInsts[];
class MCInstrInfo;
} // namespace llvm

namespace zgpu {

/// The same tables for the machine-code layer.
llvm::MCInstrInfo *createZGPUMCInstrInfo();

class ZGPUInstrInfo : public llvm::ZGPUGenInstrInfo {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineOperand = llvm::MachineOperand;
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using RegClass = llvm::TargetRegisterClass;

  ZGPUInstrInfo();

  const ZGPURegisterInfo &getRegisterInfo() const { return RegisterInfo; }

  /// The module's shader language, which decides what may be rematerialised.
  void setShaderLangCode(unsigned Code) const { ShaderLangCode = Code; }

  // ---- Opcodes ----
  static uint64_t getTSFlags(unsigned Opcode) { return llvm::ZGPUInsts[Opcode].TSFlags; }
  /// A generic opcode counts as a pseudo instruction (ZIC_FAKE), except BUNDLE.
  static llvm::ZGPU::ZGPUInstrClass getInstrClass(unsigned Opcode);
  static unsigned getISAOpcodeByOpcode(unsigned Opcode) { return getTSFlags(Opcode) & 0x3F; }
  /// The record of OperandLayouts.def.
  static const uint16_t *getOprndLayout(unsigned Opcode);
  static unsigned getNumISADstOpds(unsigned Opcode) { return getOprndLayout(Opcode)[0]; }
  static unsigned getNumISASrcOpds(unsigned Opcode) { return getOprndLayout(Opcode)[1]; }

  // ---- What LLVM's passes ask ----
  /// Null for our instructions: their operands also take constant, uniform, null and hardware
  /// registers, which LLVM's verifier would refuse.
  const RegClass *getRegClass(const llvm::MCInstrDesc &Desc, unsigned OpNum,
                              const llvm::TargetRegisterInfo *TRI,
                              const llvm::MachineFunction &MF) const override;
  bool isReallyTriviallyReMaterializable(const MachineInstr &MI,
                                         llvm::AAResults *AA) const override;
  unsigned isLoadFromStackSlot(const MachineInstr &MI, int &FrameIndex) const override;
  unsigned isStoreToStackSlot(const MachineInstr &MI, int &FrameIndex) const override;
  bool analyzeBranch(MachineBasicBlock &MBB, MachineBasicBlock *&TBB, MachineBasicBlock *&FBB,
                     llvm::SmallVectorImpl<MachineOperand> &Cond,
                     bool AllowModify = false) const override;
  unsigned removeBranch(MachineBasicBlock &MBB, int *BytesRemoved = nullptr) const override;
  unsigned insertBranch(MachineBasicBlock &MBB, MachineBasicBlock *TBB, MachineBasicBlock *FBB,
                        llvm::ArrayRef<MachineOperand> Cond, const llvm::DebugLoc &DL,
                        int *BytesAdded = nullptr) const override;
  bool reverseBranchCondition(llvm::SmallVectorImpl<MachineOperand> &Cond) const override;
  void copyPhysReg(MachineBasicBlock &MBB, MachineBasicBlock::iterator I, const llvm::DebugLoc &DL,
                   llvm::MCRegister Dst, llvm::MCRegister Src, bool KillSrc) const override;
  void storeRegToStackSlot(MachineBasicBlock &MBB, MachineBasicBlock::iterator I, llvm::Register Src,
                           bool IsKill, int FrameIndex, const RegClass *RC,
                           const llvm::TargetRegisterInfo *TRI) const override;
  void loadRegFromStackSlot(MachineBasicBlock &MBB, MachineBasicBlock::iterator I,
                            llvm::Register Dst, int FrameIndex, const RegClass *RC,
                            const llvm::TargetRegisterInfo *TRI) const override;

  // ---- Branches and moves ----
  /// For a block that ends in GETONE, GETLAST, BALL or BANY and a JUMP. Returns true when it
  /// doesn't.
  static bool analyzeWaveBranch(MachineBasicBlock &MBB, MachineBasicBlock *&TBB,
                                MachineBasicBlock *&FBB);
  /// Is a COMBINEVEC worth keeping? True when at most half of its sources have other uses.
  static bool isProfitableCombine(const MachineInstr &MI);
  /// 0 when there is no such move.
  static unsigned getMoveOpcodeForVT(llvm::EVT VT, bool ImmSource, bool RelativeSource,
                                     bool RelativeDst);

private:
  ZGPURegisterInfo RegisterInfo;
  mutable unsigned ShaderLangCode = 0;
};

/// Questions about control flow.
struct FLOWInstrInfo {
  static bool isBranch(const llvm::MachineInstr &MI);
  static bool isJump(const llvm::MachineInstr &MI) { return MI.getOpcode() == llvm::ZGPU::JUMP; }
  static bool isConditionalBranch(const llvm::MachineInstr &MI);
  static bool isGetOneOrLast(const llvm::MachineInstr &MI);
  /// Null for what is no branch.
  static llvm::MachineBasicBlock *getBranchTargetMBB(const llvm::MachineInstr &MI);
};

} // namespace zgpu

#endif
