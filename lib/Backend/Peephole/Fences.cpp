//===- Fences.cpp - Fences that follow each other -------------------------===//
//
//   mergeFences
//     FENCEg 1                        FENCEg 4294967297
//     FENCEl 1                   =>   FENCEl 1
//     FENCEgw 4294967297
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"

using namespace llvm;

namespace zgpu {

/// The fence of the same memory that stands before this one, with nothing but fences between.
static MachineInstr *findEarlier(MachineInstr &Fence) {
  const bool IsGlobal = ZGPUInstrInfo::isGlobalFence(Fence);
  for (MachineInstr *MI = Fence.getPrevNode(); MI; MI = MI->getPrevNode()) {
    if (MI->isDebugInstr())
      continue;
    if (!ZGPUInstrInfo::isFence(*MI))
      break;
    if (ZGPUInstrInfo::isGlobalFence(*MI) == IsGlobal)
      return MI;
  }
  return nullptr;
}

/// Inlined barriers bring several in a row. The first one then waits for all that any of them does.
bool mergeFences(Peephole &P, MachineInstr &Fence) {
  constexpr unsigned ReadsAndWrites = 3;
  MachineInstr *Earlier = ZGPUInstrInfo::isFence(Fence) ? findEarlier(Fence) : nullptr;
  if (!Earlier)
    return false;
  // FENCE also orders local memory.
  const bool IsForAll = Earlier->getOpcode() == ZGPU::FENCE || Fence.getOpcode() == ZGPU::FENCE;
  Earlier->setDesc(P.ZII.get(IsForAll ? unsigned(ZGPU::FENCE)
                                      : ZGPUInstrInfo::getFenceOpcode(
                                            ZGPUInstrInfo::isGlobalFence(Fence), ReadsAndWrites)));
  ZGPUInstrInfo::setInstrModifiers(*Earlier, ZGPUInstrInfo::getInstrModifiers(*Earlier) |
                                                 ZGPUInstrInfo::getInstrModifiers(Fence));
  P.erase(Fence);
  return true;
}

} // namespace zgpu
