#include "Backend/Peephole/Peephole.h"
#include "Backend/Peephole/PeepholeOptions.h"

using namespace llvm;

namespace zgpu {

/// Does a kernel do hardly anything but arithmetic? The allocator of groups asks.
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
