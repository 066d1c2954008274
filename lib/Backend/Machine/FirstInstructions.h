//===- FirstInstructions.h - What the hardware does before a shader starts ===//
//
// While a wave of fragments is set up, the hardware can already interpolate inputs, fetch textures
// at them and multiply the texels by a constant:
//
//   %4 = BARYi 0, %0, %1                  %6, %7, ... = ITEX %0, %1, slot 0, texture 0
//   %5 = BARYi 1, %0, %1                  %8, %9 = IBARY %0, %1, slot 2
//   %8 = BARYi 2, %0, %1             =>
//   %9 = BARYi 3, %0, %1
//   %6, %7, ... = FSAMi %4, %5, 0
//
// An instruction can start early when
//
// 1. it stands in the shader's first block, with no KILLFIBER before it,
// 2. all that it reads are interpolated inputs and constants that the driver has filled,
// 3. the hardware can do all that it does: no modifiers, offsets or comparisons,
// 4. less than `itex-count` others start early.
//
// FirstInstructions.cpp has the pass and interpolations, FirstTextures.cpp the fetches.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_FIRSTINSTRUCTIONS_H
#define ZGPU_BACKEND_MACHINE_FIRSTINSTRUCTIONS_H

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include <map>

namespace zgpu {

class ZGPUPixelInterpolatorOptimizer : public llvm::MachineFunctionPass {
public:
  static char ID;
  ZGPUPixelInterpolatorOptimizer();
  llvm::StringRef getPassName() const override { return "ZGPU Pixel Interpolator Optimizer Pass"; }
  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(llvm::MachineFunction &Function) override;

private:
  using MachineInstr = llvm::MachineInstr;
  using MachineOperand = llvm::MachineOperand;
  using Register = llvm::Register;

  //===--- What both read -------------------------------------------------===//

  MachineInstr *getDefinition(Register Reg) const {
    return Reg.isVirtual() ? MRI->getUniqueVRegDef(Reg) : nullptr;
  }
  /// Where an interpolation gets its coordinates from, when it can start early.
  MachineInstr *findCoordinates(const MachineInstr &Interpolation) const;
  static unsigned getSlot(const MachineInstr &Interpolation) {
    return Interpolation.getOperand(1).getImm();
  }
  /// Does nothing tell where the register must be?
  bool isMovable(Register Reg) const;
  /// Has the driver put something into this constant register before anything else happens?
  bool isFilledAtStart(Register Constant) const;
  /// Behind all that start early so far. Has no operands yet.
  llvm::MachineInstrBuilder buildFirst(unsigned Opcode, const llvm::DebugLoc &Loc);
  /// Erases an interpolation that nobody reads any more.
  void eraseUnread(MachineInstr &Interpolation);

  //===--- Fetches --------------------------------------------------------===//

  struct Fetch; ///< what an ITEX needs to know

  unsigned getFetchLimit() const;
  void startFetches();
  void dropUnreadBases();
  bool findTexture(const MachineInstr &Sample, Fetch &New) const;
  bool findInputs(const MachineInstr &Sample, Fetch &New) const;
  Register findConstant(Register Reg) const;
  bool startFetch(MachineInstr &Sample);
  bool canMultiply() const;
  bool multiplyFetch(MachineInstr &Texture);

  //===--- Interpolations -------------------------------------------------===//

  void startInterpolations(bool IsBypass);
  bool canBypass(const std::map<unsigned, MachineInstr *> &BySlot) const;
  bool canShareStart(const MachineInstr &First, const MachineInstr &Second) const;
  unsigned startPair(MachineInstr &First, MachineInstr *Second);
  void startAt(MachineInstr &Interpolation, Register Result);
  void joinPairs();

  //===--- The end --------------------------------------------------------===//

  bool bypassWithConstant();
  void pinCoordinates();
  void keepForSamples();

  llvm::MachineFunction *MF = nullptr;
  llvm::MachineRegisterInfo *MRI = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  const CompileOptions *Options = nullptr;

  llvm::MachineBasicBlock *Main = nullptr;  ///< the first block behind the preamble
  MachineInstr *Coordinates = nullptr;      ///< the registers I and J that all of them read
  llvm::SmallSet<unsigned, 8> FetchedSlots; ///< inputs at which textures are fetched
  unsigned HardLimit;                       ///< for the whole module
};

} // namespace zgpu

#endif
