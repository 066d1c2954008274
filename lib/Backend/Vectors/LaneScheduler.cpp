/*
 * Turns a vector into single instructions that still read the old values, and finds the temporary
 * registers for it. LaneScheduler emits lanes whose result no remaining lane reads; when none can
 * go, it sends one result to a register from TempRegs and copies it into place later. TempRegs
 * hands out unused registers first and then saves others on the stack, which restore reloads
 * behind the lanes. Its pools and the list of saves outlast a single vector.
 */
#include "Backend/Vectors/LaneScheduler.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Temporary registers
//===----------------------------------------------------------------------===//

SmallVectorImpl<Register> &TempRegs::getFree(const RegClass *RC) {
  // Each of the two pools is filled on its first request. The reference stays valid when the other
  // one is added, since std::map doesn't move its nodes.
  const bool IsHalf = ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC);
  auto [Entry, IsNew] = Free.try_emplace(IsHalf);
  SmallVector<Register, 4> &Regs = Entry->second;
  if (!IsNew || !MayTake)
    return Regs;
  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  // These two get a register at the end, or are saved where there is none.
  if (!IsHalf)
    Regs.push_back(ZGPU::HW_TREG32);
  else if (!TM.getCompileOptions().DisableReserveHalfRegister)
    Regs.push_back(ZGPU::HW_TREG16);

  // Of those that a wave has anyway, the last ones are for HW_TREG32, HW_TREG16 and HW_SP.
  constexpr unsigned Kept = 3, Wanted = 2;
  std::vector<uint32_t> Unused;
  TM.getRegisterInfo()->findFreeRegs(Unused, MF, RC, Kept + Wanted);
  const unsigned Quads =
      ZGPURegisterInfo::getRegFootprint(MF, TM.Waves.getRegFileMode() == RegFile_Merged);
  // Registers beyond the footprint would make the wave need more: with 2 quads, encodings 0 to 7
  // remain.
  erase_if(Unused, [&](uint32_t Reg) {
    return ZGPURegisterInfo::getTableEncoding(Reg) >= 4 * Quads || (IsHalf && !Quads);
  });
  // Of five that are left, the first two go into the pool; of three or fewer, none. They lie
  // behind the fixed register, so take uses them first.
  for (unsigned I = 0; I + Kept < Unused.size(); ++I)
    Regs.push_back(Unused[I]);
  return Regs;
}

Register TempRegs::take(MachineInstr &Vector, const RegClass *RC) {
  SmallVectorImpl<Register> &Regs = getFree(RC);
  return Regs.empty() ? borrow(Vector, RC) : Regs.pop_back_val();
}

// Results of Vector are ruled out like its sources, because the reload behind the lanes would
// overwrite them. Registers already on loan hold another temporary.
Register TempRegs::borrow(MachineInstr &Vector, const RegClass *RC) {
  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  const ZGPURegisterInfo &TRI = *TM.getRegisterInfo();
  const BitVector Reserved = TRI.getReservedRegs(MF);
  auto IsTouched = [&](Register Reg) {
    return any_of(Vector.operands(),
                  [&](const MachineOperand &MO) {
                    return MO.isReg() && MO.getReg() && TRI.regsOverlap(MO.getReg(), Reg);
                  }) ||
           any_of(Loans, [&](const Loan &L) { return TRI.regsOverlap(L.Reg, Reg); });
  };
  auto Found = find_if(*RC, [&](MCPhysReg Reg) { return !Reserved.test(Reg) && !IsTouched(Reg); });
  assert(Found != RC->end() && "More temp registers are needed");
  const int Slot =
      MF.getFrameInfo().CreateSpillStackObject(TRI.getSpillSize(*RC), TRI.getSpillAlign(*RC));
  TM.getInstrInfo()->storeRegToStackSlot(*Vector.getParent(), Vector, *Found, /*IsKill=*/false,
                                         Slot, RC, &TRI);
  // The store went in right before Vector, so it is the previous instruction now.
  Loans.push_back({*Found, RC, Slot, Vector.getPrevNode()});
  return *Found;
}

// The lanes must stand before Vector already, so that the reloads land behind them.
void TempRegs::restore(MachineInstr &Vector) {
  const ZGPUTargetMachine &TM = getTargetMachine(MF);
  for (const Loan &L : Loans) {
    TM.getInstrInfo()->loadRegFromStackSlot(*Vector.getParent(), Vector, L.Reg, L.Slot, L.RC,
                                            TM.getRegisterInfo());
    // giveBack put the register into the pool, but it holds its old value again, which a later
    // vector must not overwrite.
    erase_value(getFree(L.RC), L.Reg);
    Saved.push_back({L.Store, Vector.getPrevNode()});
  }
  Loans.clear();
}

bool TempRegs::dropNeedlessSaves() {
  const unsigned NumSaved = Saved.size();
  erase_if(Saved, [](std::pair<MachineInstr *, MachineInstr *> Pair) {
    const auto [Store, Reload] = Pair;
    // A dead reload means that nobody reads the old value, so the store is needless, too.
    if (!Reload->getOperand(0).isDead())
      return false;
    Store->eraseFromParent();
    Reload->eraseFromParent();
    return true;
  });
  return Saved.size() != NumSaved;
}

//===----------------------------------------------------------------------===//
// Order
//===----------------------------------------------------------------------===//

LaneScheduler::LaneScheduler(MachineInstr &Vector, TempRegs &Temps)
    : Vector(Vector), Temps(Temps), TII(*getTargetMachine(*Vector.getMF()).getInstrInfo()),
      TRI(*getTargetMachine(*Vector.getMF()).getRegisterInfo()),
      RC(ZGPURegisterInfo::getPhysRegClass(Vector.getOperand(0).getReg())) {}

bool LaneScheduler::isReadBy(Register Reg, const Group &Readers) const {
  return any_of(Readers, [&](const MachineInstr *Lane) {
    return any_of(Lane->uses(), [&](const MachineOperand &MO) {
      return MO.isReg() && MO.getReg() && TRI.regsOverlap(MO.getReg(), Reg);
    });
  });
}

// Compares addresses, so Writer must be an element of Groups, not a copy. A lane like r0 = mul r0,
// 2 doesn't wait for itself.
bool LaneScheduler::isAwaited(const Group &Writer, ArrayRef<Group> Groups) const {
  return any_of(Groups, [&](const Group &Other) {
    return &Other != &Writer && any_of(Writer, [&](const MachineInstr *Lane) {
      return isReadBy(Lane->getOperand(0).getReg(), Other);
    });
  });
}

// Searches from the end until a whole round finds nothing. Of r1 = r0 and r2 = r1 the second goes
// first, as it still needs the old r1. Whatever stays is read by another group that stays.
void LaneScheduler::emitReadyLanes(SmallVectorImpl<Group> &Groups,
                                   SmallVectorImpl<Group> &Ordered) const {
  for (unsigned I = Groups.size(); I;) {
    if (isAwaited(Groups[--I], Groups))
      continue;
    Ordered.push_back(Groups[I]);
    Groups.erase(Groups.begin() + I);
    I = Groups.size(); // others may have waited for this one
  }
}

// Works on a copy, so Groups is unchanged on failure.
bool LaneScheduler::order(SmallVectorImpl<Group> &Groups) const {
  SmallVector<Group, 4> Left(Groups.begin(), Groups.end()), Ordered;
  emitReadyLanes(Left, Ordered);
  if (!Left.empty())
    return false;
  Groups.assign(Ordered.begin(), Ordered.end());
  return true;
}

// For r0 = r1, r1 = r2, r2 = r0 no lane can start. The last one becomes t = r0, then r0 = r1 and
// r1 = r2 follow, and r2 = t closes the circle.
void LaneScheduler::schedule(ArrayRef<MachineInstr *> Lanes) {
  SmallVector<Group, 4> Groups, Ordered;
  for (MachineInstr *Lane : Lanes)
    Groups.push_back({Lane});
  while (true) {
    emitReadyLanes(Groups, Ordered);
    for (const Group &G : Ordered)
      Output.push_back(G.front());
    Ordered.clear();
    // Comes before the next take, so that two separate swaps can share one temporary register.
    // With no groups left, all pending copies go out.
    flushCopies(Groups);
    if (Groups.empty())
      break;
    MachineInstr *Lane = Groups.pop_back_val().front();
    const Register Dst = Lane->getOperand(0).getReg(), Temp = Temps.take(Vector, RC);
    Lane->getOperand(0).setReg(Temp);
    Output.push_back(Lane);
    Copies.push_back({Dst, Temp});
  }
  // Registers that had to be saved have been saved here, so all lanes move behind that.
  for (MachineInstr *MI : Output)
    MI->moveBefore(&Vector);
  Temps.restore(Vector);
}

void LaneScheduler::flushCopies(ArrayRef<Group> Groups) {
  erase_if(Copies, [&](const Copy &C) {
    if (any_of(Groups, [&](const Group &G) { return isReadBy(C.Dst, G); }))
      return false;
    const unsigned Move =
        ZGPURegisterInfo::isHalfPrecisionRegisterClass(RC) ? ZGPU::HIMOVrr : ZGPU::IMOVrr;
    // The place given here is provisional; schedule arranges everything by Output.
    Output.push_back(
        BuildMI(*Vector.getParent(), Vector, Vector.getDebugLoc(), TII.get(Move), C.Dst)
            .addReg(C.Temp)
            .addImm(Mod::ComponentX));
    // Whoever takes the register next writes it behind this move in Output.
    Temps.giveBack(C.Temp, RC);
    return true;
  });
}

} // namespace zgpu
