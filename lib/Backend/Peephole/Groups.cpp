//===- Groups.cpp - Registers that must lie in a row ----------------------===//
//
//   computeInRow
//     %5:fullrc = BARYi 0                       %7:fullrc = BARYi 0
//     %7:fullrc = FMOVrr %5               =>    SAM %7, %8
//     SAM %7, %8                                FMULrr %7, 2.0
//     FMULrr %5, 2.0
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Peephole/Peephole.h"

using namespace llvm;

namespace zgpu {

/// Has Reg no hint but a wish?
static bool isMovable(const Peephole &P, Register Reg) {
  const unsigned Type = P.getHint(Reg);
  return Type == ZGPURI::RegNone || Type == ZGPURI::RegPref || Type == ZGPURI::RegMayVec;
}

/// A value that an instruction wants next to others is computed there, and its other readers find
/// it there, too.
bool computeInRow(Peephole &P, MachineInstr &Move) {
  if (!isPlainCopy(Move) || !Move.getOperand(0).isReg() || !Move.getOperand(1).isReg())
    return false;
  const Register Result = Move.getOperand(0).getReg(), Source = Move.getOperand(1).getReg();
  if (!Result.isVirtual() || !Source.isVirtual() || !isMovable(P, Source) ||
      P.getClass(Result) != P.getClass(Source) || !P.MRI.hasOneDef(Result) ||
      !P.MRI.hasOneDef(Source) ||
      ZGPURI::getRegAllocationHint(P.MF, Result).first != ZGPURI::RegMustVec ||
      !(Move.isCopy() || ZGPUInstrInfo::getInstrModifiers(Move) == Mod::ComponentX))
    return false;
  // Wishes of several registers come true together, or are left alone.
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Source);
  const ZGPURI::VecRegHint Wish{Word}, Row{ZGPURI::getRegAllocationHint(P.MF, Result).second};
  if (Type == ZGPURI::RegMayVec && (Wish.VecHeadDistance() != Row.VecHeadDistance() ||
                                    Wish.VecTailDistance() != Row.VecTailDistance()))
    return false;
  const MachineInstr &Definition = *P.MRI.getVRegDef(Source);
  if (!ZGPUInstrInfo::isMovOrALUInstruction(Definition) || Definition.getNumExplicitDefs() != 1 ||
      any_of(P.MRI.use_instructions(Source), [](const MachineInstr &User) {
        return User.isPHI() || ZGPUInstrInfo::isCombineInstruction(User);
      }))
    return false;
  P.erase(Move);
  P.MRI.replaceRegWith(Source, Result);
  P.MRI.clearKillFlags(Result);
  return true;
}

} // namespace zgpu
