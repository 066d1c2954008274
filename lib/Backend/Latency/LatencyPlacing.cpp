//===- LatencyPlacing.cpp - Where the waits go ----------------------------===//
//
// Every NOP is a word that the GPU has to fetch. So what an instruction needs goes, in this order,
//
// 1. into its own modifier word: (ss) and (sy), where the instruction has bits for them,
// 2. into the NOP before it, which takes the other waits and more cycles,
// 3. into the ALU instruction before it, which has room for up to three cycles,
// 4. into a NOP of its own.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/ZGPULatencyHandler.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

using Requirements = LatencyDepRequirements;
using Iterator = MachineBasicBlock::iterator;

static uint64_t getSyncBits(unsigned Syncs) {
  return (Syncs & Requirements::ShortSync ? Mod::ShortSync : 0) |
         (Syncs & Requirements::LongSync ? Mod::LongSync : 0);
}

static void addModifiers(MachineInstr &MI, uint64_t Bits) {
  ZGPUInstrInfo::setInstrModifiers(MI, ZGPUInstrInfo::getInstrModifiers(MI) | Bits);
}

unsigned ZGPULatencyHandler::getPossibleSyncs(const MachineInstr &MI) const {
  switch (MI.getOpcode()) {
  case TargetOpcode::INLINEASM:
    return 0;
  case ZGPU::PREDT:
  case ZGPU::PREDF:
    return TM->getCompileOptions().EnableEnhancedPrediction ? 0 : Requirements::BothSyncs;
  default:
    return ZGPUInstrInfo::isTextureInstruction(MI) || ZGPUInstrInfo::isLoadStoreInstruction(MI)
               ? Requirements::LongSync
               : Requirements::BothSyncs;
  }
}

/// Lets an ALU instruction take a few cycles longer. Returns false when it has no room for them.
static bool mergeNopsIntoALU(MachineInstr &MI, unsigned Nops) {
  constexpr unsigned MaxNops = 3;
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const unsigned Sum = Mod::NopCount.get(Mods) + Nops;
  if (Sum > MaxNops)
    return false;
  ZGPUInstrInfo::setInstrModifiers(MI, Mod::NopCount.with(Mods, Sum));
  return true;
}

static bool canTakeNops(const MachineInstr &MI) {
  return (isClass(MI, ZGPU::ZIC_ALU2) || isClass(MI, ZGPU::ZIC_ALU3)) &&
         MI.getOpcode() != ZGPU::BARYi && MI.getOpcode() != ZGPU::FLATi &&
         !ZGPUInstrInfo::getDestRptVal(MI) && !ZGPUInstrInfo::isRelativeAddressing(MI);
}

/// Lets the instruction before the one that waits take Nops cycles longer, if it can.
static bool lengthen(MachineInstr &Previous, unsigned Nops) {
  if (Previous.getOpcode() != ZGPU::NOP)
    return canTakeNops(Previous) && mergeNopsIntoALU(Previous, Nops);
  // A NOP may already be there for another reason.
  MachineOperand &Repeat = Previous.getOperand(0);
  if (Repeat.getImm() + Nops >= Requirements::MAX_CYCLE_LATENCY)
    return false;
  Repeat.setImm(Repeat.getImm() + Nops);
  return true;
}

/// Consumer is the instruction that waits, or the end of the block.
void ZGPULatencyHandler::insertNopsAndSyncs(MachineBasicBlock &MBB, Iterator Consumer,
                                            const DebugLoc &Loc, Requirements Reqs) {
  MachineInstr *Previous = Consumer == MBB.begin() ? nullptr : &*std::prev(Consumer);
  unsigned Syncs = Reqs.syncs;
  if (Syncs && Consumer != MBB.end()) {
    const unsigned Own = Syncs & getPossibleSyncs(*Consumer);
    if (Own)
      addModifiers(*Consumer, getSyncBits(Own));
    Syncs &= ~Own;
  }
  if (Syncs && Previous && Previous->getOpcode() == ZGPU::NOP) {
    addModifiers(*Previous, getSyncBits(Syncs));
    Syncs = 0;
  }
  if (!Syncs && (!Reqs.nops || (Previous && lengthen(*Previous, Reqs.nops))))
    return;

  MachineInstr *Nop = BuildMI(MBB, Consumer, Loc, TII->get(ZGPU::NOP))
                          .addImm(std::max<unsigned>(Reqs.nops, 1) - 1)
                          .addImm(Mod::ComponentX | getSyncBits(Syncs));
  // Who jumps here must not jump over the wait.
  if (Consumer != MBB.end() && !Consumer->isInlineAsm() &&
      ZGPUInstrInfo::getInstrModifiers(*Consumer) & Mod::Jump) {
    ZGPUInstrInfo::clearJumpFlag(*Consumer);
    addModifiers(*Nop, Mod::Jump);
  }
}

void ZGPULatencyHandler::applyDeps(MachineBasicBlock &MBB, const LatencyDeps &Deps) {
  Iterator Position = MBB.begin();
  unsigned Index = 1; // of the instruction at Position; NOPs that are inserted don't count
  for (const LatencyDep &Dep : Deps) {
    assert(Dep.getInstrIndex() >= Index &&
           "dep.useSlot.getInstrIndex() >= currentSlot.getInstrIndex()");
    for (; Index != Dep.getInstrIndex(); ++Index)
      ++Position;
    const DebugLoc Loc = Position->getDebugLoc();
    if (Dep.useSlot % 2 == 0) {
      insertNopsAndSyncs(MBB, Position, Loc, Dep.reqs);
      continue;
    }
    const Iterator Next = std::next(Position);
    insertNopsAndSyncs(MBB, Next, Loc, Dep.reqs);
    Position = std::prev(Next); // perhaps a new NOP
  }
}

} // namespace zgpu
