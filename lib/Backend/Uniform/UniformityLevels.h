//===- UniformityLevels.h - Which values does a whole wave share? ---------===//
//
// Answers it for the virtual registers of a function in SSA form, from the machine code itself:
//
//   %1 = COPY $c0_x             PerShader     the same for the whole draw call or dispatch
//   %2 = FMULrr %1, $c0_y       PerShader
//   %3 = COPY %0:ugprc          PerWave
//   %4 = FMULrr %1, %5          Divergent     %5 was interpolated
//   if (%4 > 0)
//     %6 = FADDrr %1, $c1_x     Guarded       the same for all who come here
//
// Counters of loops are Guarded, too: all fibers that are still in the loop have the same one.
// Levels are computed when somebody asks, and only ever go down.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_UNIFORM_UNIFORMITYLEVELS_H
#define ZGPU_BACKEND_UNIFORM_UNIFORMITYLEVELS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineLoopInfo.h"

namespace zgpu {

class UniformityLevels {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using Register = llvm::Register;

  enum Level : int8_t { Unknown = -1, Divergent = 0, Guarded = 1, PerWave = 2, PerShader = 3 };

  /// Blocks are numbered as they lie. Loops is null when there is only one block. Indexed are the
  /// registers that moves reach through a0.
  UniformityLevels(llvm::MachineFunction &MF, const llvm::MachineLoopInfo *Loops,
                   unsigned DeepestLoop, const llvm::DenseSet<Register> &Indexed);

  void compute(llvm::MachineDominatorTree &Dominators);

  Level getRegLevel(Register Reg);
  Level getInstrLevel(const MachineInstr &MI);
  Level getBlockLevel(const MachineBasicBlock &MBB);

  /// Does the block lie behind the last one from which its loop goes round?
  bool isLateInLoop(const MachineBasicBlock &MBB) const { return LateLoopBlocks.count(&MBB); }

private:
  void seedFromSelection();
  void markLateLoopBlocks(const llvm::MachineLoop &Loop);
  void propagateBlock(const MachineBasicBlock &MBB);
  /// Returns whether the register had no level before.
  bool lowerRegLevel(Register Reg, Level New);
  Level lowerLevel(const MachineInstr &MI, Level New);
  Level lowerLevel(const MachineBasicBlock &MBB, Level New);
  Level computeInstrLevel(const MachineInstr &MI);
  Level getSourceLevel(const MachineInstr &MI, bool &HasSources);
  Level getEdgeLevel(const MachineBasicBlock &From, const MachineBasicBlock &To);
  Level getPHILevel(const MachineInstr &PHI);
  Level matchInductionVariable(const MachineInstr &PHI);
  Level getInductionInitLevel(const MachineInstr &PHI) const;

  llvm::MachineFunction &MF;
  const llvm::MachineRegisterInfo &MRI;
  const llvm::MachineLoopInfo *Loops;
  const unsigned DeepestLoop;
  const llvm::DenseSet<Register> &Indexed;
  std::vector<Level> RegLevels, BlockLevels;
  llvm::DenseMap<const MachineInstr *, Level> InstrLevels;
  llvm::SmallPtrSet<const void *, 16> Active; ///< instructions and blocks that wait for others
  llvm::SmallPtrSet<const MachineBasicBlock *, 16> LateLoopBlocks;
  unsigned NumUniform = 0, NumInductions = 0;
};

} // namespace zgpu

#endif
