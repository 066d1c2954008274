//===- ALUDominance.cpp - Kernels that do hardly anything but arithmetic --===//

#include "Backend/Peephole/Peephole.h"
#include "Backend/Peephole/PeepholeOptions.h"

using namespace llvm;

namespace zgpu {

/// The allocator of groups asks for it.
bool findALUDominance(Peephole &P) {
  unsigned NumInstrs = 0, NumOthers = 0;
  bool HasTextures = false;
  for (const MachineBasicBlock &MBB : P.MF)
    for (const MachineInstr &MI : MBB) {
      ++NumInstrs;
      NumOthers += ZGPUInstrInfo::isTexEFUOrLoadStore(MI);
      HasTextures |= ZGPUInstrInfo::isTextureInstruction(MI);
    }
  P.TM.Facts.setALUDominated(PeepholeOption::AluDominanceRatio * NumInstrs > NumOthers &&
                             !HasTextures);
  return false;
}

} // namespace zgpu
