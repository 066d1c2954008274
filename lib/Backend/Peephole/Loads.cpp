//===- Loads.cpp - Loads of several registers in a row --------------------===//
//
//   eliminateDeadDefChannels, where nobody reads %6 and %7
//     %4, %5, %6, %7 = ULDIBAi 4      =>    %4, %5, $hw_null0, $hw_null1 = ULDIBAi 2
//
//   eliminateDeadLoadChannels, where only COMBINEVEC3 reads %6
//     %4 = ILOADg %0, 0                     %4 = ILOADg %0, 0
//     %5 = ILOADg %0, 4                     %5 = ILOADg %0, 4
//     %6 = ILOADg %0, 8               =>    COMBINEVEC2 %4, %5
//     COMBINEVEC3 %4, %5, %6
//
//   vectorizeLocalLoads, fixGlobalLoadCombineHints
//     %4 = ILOADl %0, 0                     %8 = ILOADl %0, 0
//     %6 = ILOADl %0, 4               =>    %9 = ILOADl %0, 4
//     COMBINEVEC2 %4, %6                    COMBINEVEC2 %8, %9, which lie in a row
//
// Selection loads vectors at once where it can. These see to the loads that it left single, and to
// what nobody reads any more.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Backend/Peephole/PeepholeOptions.h"
#include "llvm/ADT/SetVector.h"

using namespace llvm;

namespace zgpu {

/// Bits of the option enable-dche.
enum DeadChannels : unsigned { OfSingleLoads = 1, OfTextures = 2, OfBuffers = 4 };

/// Of Count registers in a row only the first Used ones stay there.
static void placeInRow(Peephole &P, Register First, unsigned Count, unsigned Used, unsigned Type) {
  const unsigned Start =
      ZGPURI::VecRegHint{ZGPURI::getRegAllocationHint(P.MF, First).second}.getStartComponent();
  ZGPURI::clearRegAllocationHintRange(P.MF, First, Count);
  if (Used > 1)
    ZGPURI::setVectorRegHints(P.MF, First, Type, Used, Start);
}

//===----------------------------------------------------------------------===//
// One instruction that loads several
//===----------------------------------------------------------------------===//

/// Does somebody choose a register by an index among those that begin with Reg, or with a copy?
static bool isReadAtIndex(const Peephole &P, Register Reg) {
  SmallSetVector<Register, 8> Copies;
  Copies.insert(Reg);
  for (unsigned I = 0; I != Copies.size(); ++I)
    for (const MachineInstr &User : P.MRI.use_nodbg_instructions(Copies[I])) {
      switch (User.getOpcode()) {
      case ZGPU::FMOVra:
      case ZGPU::HFMOVra:
      case ZGPU::IMOVra:
      case ZGPU::HIMOVra:
        return true;
      }
      if ((User.isCopy() || ZGPUInstrInfo::isMovInstruction(User)) &&
          User.getNumExplicitDefs() == 1 && User.getOperand(0).getReg().isVirtual())
        Copies.insert(User.getOperand(0).getReg());
    }
  return false;
}

/// Those with a format always write all its components.
static bool shortenLoad(Peephole &P, MachineInstr &Load) {
  if (!(PeepholeOption::EnableDche & OfBuffers) || !LDSTInstrInfo::isLDIB(Load) ||
      ZGPUInstrInfo::isAtomicInstruction(Load) || LDSTInstrInfo::isTypedResourceStoreOrQuery(Load))
    return false;
  const Register First = Load.getOperand(0).getReg();
  unsigned Count = 0, Used = 0;
  for (const MachineOperand &Result : Load.defs()) {
    const Register Reg = Result.getReg();
    if (ZGPURegisterInfo::isNullRegister(Reg))
      break;
    if (!Reg.isVirtual() || Reg != First + Count || isReadAtIndex(P, Reg))
      return false;
    ++Count;
    if (!P.MRI.use_nodbg_empty(Reg))
      Used = Count;
  }
  if (!Used || Used == Count ||
      Load.getOperand(ZGPUInstrInfo::getResTypeOperandIdx(Load)).getImm() != Count)
    return false;
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, First);
  const ZGPURI::VecRegHint Row{Word};
  if (Type != ZGPURI::RegMustVec || Row.VecHeadDistance() || Row.VecTailDistance() + 1 != Count)
    return false;
  placeInRow(P, First, Count, Used, Type);
  for (unsigned I = Used; I != Count; ++I) {
    P.MRI.markUsesInDebugValueAsUndef(First + I);
    Load.getOperand(I).setReg(ZGPU::HW_NULL0 + I - Used);
    Load.getOperand(I).setIsDead();
  }
  ZGPUInstrInfo::setLengthOperand(Load, Used);
  return true;
}

/// A sample writes the components that its mask names. Those between two others keep a register,
/// unless the option says otherwise.
static bool shortenSample(Peephole &P, MachineInstr &Sample) {
  constexpr unsigned Components = 4;
  if (!(PeepholeOption::EnableDche & OfTextures) || !TEXInstrInfo::isSampleInst(Sample) ||
      Sample.getNumExplicitDefs() != Components ||
      ZGPUInstrInfo::getInstrModifiers(Sample) & (Mod::BytesInHalf | Mod::BytesInFull))
    return false;
  Register Row;
  unsigned Defined = 0, Read = 0;
  for (unsigned I = 0; I != Components; ++I) {
    const Register Reg = Sample.getOperand(I).getReg();
    if (ZGPURegisterInfo::isNullRegister(Reg))
      continue;
    if (!Reg.isVirtual() || (Defined && Reg != Row + I) || isReadAtIndex(P, Reg))
      return false;
    if (!Defined)
      Row = Register(Reg.id() - I); // where the first component would lie
    Defined |= 1u << I;
    if (!P.MRI.use_nodbg_empty(Reg))
      Read |= 1u << I;
  }
  if (!Read)
    return false;
  const bool DropsAll = PeepholeOption::EnableDcheAllowDeadInTheMiddle;
  const unsigned Kept =
      DropsAll ? Read : Defined & maskTrailingOnes<unsigned>(32 - countLeadingZeros(Read));
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Sample),
                 NewMods = Mod::Components.with(Mods, Read | 1u << countTrailingZeros(Kept));
  if (Kept == Defined && Mods == NewMods)
    return false;
  const unsigned First = countTrailingZeros(Defined),
                 Count = 32 - countLeadingZeros(Defined) - First,
                 NewFirst = countTrailingZeros(Kept),
                 NewCount = 32 - countLeadingZeros(Kept) - NewFirst;
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Row + First);
  const ZGPURI::VecRegHint Place{Word};
  if (Count > 1 && (Type != ZGPURI::RegMustVec || Place.VecHeadDistance() ||
                    Place.getNumRegs() != Count || Place.getStartComponent()))
    return false;
  if (Kept != Defined)
    ZGPURI::clearRegAllocationHintRange(P.MF, Row + First, Count);
  if (NewCount > 1)
    ZGPURI::setVectorRegHints(P.MF, Row + NewFirst, ZGPURI::RegMustVec, NewCount);
  for (unsigned I = 0; I != Components; ++I)
    if (Defined & ~Kept & 1u << I) {
      P.MRI.markUsesInDebugValueAsUndef(Row + I);
      Sample.getOperand(I).setReg(ZGPU::HW_NULL0 + I);
      Sample.getOperand(I).setIsDead();
    }
  ZGPUInstrInfo::setInstrModifiers(Sample, NewMods);
  return true;
}

/// Atomics know whether somebody reads them when they are selected.
bool eliminateDeadDefChannels(Peephole &P, MachineInstr &MI) {
  return shortenLoad(P, MI) || shortenSample(P, MI);
}

//===----------------------------------------------------------------------===//
// Loads of one register each
//===----------------------------------------------------------------------===//

/// The loads whose results Combine gathers, when all of them are of one kind; else none.
static SmallVector<MachineInstr *, 4> getCombinedLoads(const Peephole &P,
                                                       const MachineInstr &Combine) {
  SmallVector<MachineInstr *, 4> Loads;
  for (const MachineOperand &Source : Combine.explicit_uses()) {
    if (!Source.isReg())
      continue;
    MachineInstr *Load = P.getDefinition(Source);
    if (!Load || Load->getNumExplicitDefs() != 1 || is_contained(Loads, Load) ||
        (!Loads.empty() && Load->getOpcode() != Loads.front()->getOpcode()))
      return {};
    Loads.push_back(Load);
  }
  return Loads;
}

static bool isVolatile(const MachineInstr &Load) {
  return any_of(Load.memoperands(), [](const MachineMemOperand *Op) { return Op->isVolatile(); });
}

/// Only the ends can go: the others keep their distance. A load from this wave's own local memory
/// also keeps the first.
bool eliminateDeadLoadChannels(Peephole &P, MachineInstr &Combine) {
  if (!ZGPUInstrInfo::isCombineInstruction(Combine))
    return false;
  const SmallVector<MachineInstr *, 4> Loads = getCombinedLoads(P, Combine);
  const unsigned Count = Loads.size();
  if (!Count || !(ZGPUInstrInfo::isGlobalMemoryRead(*Loads.front()) ||
                  LDSTInstrInfo::isLOADlw(*Loads.front())))
    return false;
  const Register Row = Loads.front()->getOperand(0).getReg();
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(P.MF, Row);
  if (Type != ZGPURI::RegNone && ((Type != ZGPURI::RegMustVec && Type != ZGPURI::RegMayVec) ||
                                  ZGPURI::VecRegHint{Word}.VecHeadDistance() ||
                                  ZGPURI::VecRegHint{Word}.getNumRegs() != Count))
    return false;
  unsigned Read = 0;
  for (unsigned I = 0; I != Count; ++I) {
    const Register Reg = Loads[I]->getOperand(0).getReg();
    if (Reg != Row + I || isVolatile(*Loads[I]) ||
        any_of(P.MRI.use_nodbg_instructions(Reg), [&](const MachineInstr &User) {
          return ZGPUInstrInfo::isCombineInstruction(User) && &User != &Combine;
        }))
      return false;
    if (ZGPUInstrInfo::countCombineUses(Reg, P.MRI, /*CombineOnly=*/false, /*Most=*/1))
      Read |= 1u << I;
  }
  const unsigned First = !Read || LDSTInstrInfo::isLOADlw(*Loads.front())
                             ? 0
                             : countTrailingZeros(Read),
                 End = Read ? 32 - countLeadingZeros(Read) : 0;
  if (End - First == Count)
    return false;
  if (Type != ZGPURI::RegNone) {
    ZGPURI::clearRegAllocationHintRange(P.MF, Row, Count);
    if (End - First > 1)
      ZGPURI::setVectorRegHints(P.MF, Row + First, Type, End - First);
  }
  if (End - First > 1) {
    auto New = P.build(*Combine.getParent(), Combine, Combine.getDebugLoc(),
                       ZGPUInstrInfo::getCOMBINEOpcode(End - First));
    for (unsigned I = First; I != End; ++I)
      New.addReg(Row + I);
    New.addImm(ZGPUInstrInfo::getInstrModifiers(Combine));
  }
  P.erase(Combine);
  for (unsigned I = 0; I != Count; ++I)
    if (I < First || I >= End)
      P.erase(*Loads[I]);
  return true;
}

/// Gives the results of loads places in a row, and new names when theirs don't follow one another.
static bool joinLoads(Peephole &P, ArrayRef<MachineInstr *> Loads, unsigned Type) {
  const Register Old = Loads.front()->getOperand(0).getReg();
  bool IsInOrder = true;
  for (unsigned I = 0; I != Loads.size(); ++I) {
    const Register Reg = Loads[I]->getOperand(0).getReg();
    if (!P.isFree(Reg) || ZGPURI::hasRegAliasHint(P.MF, Reg) || P.getClass(Reg) != P.getClass(Old))
      return false;
    IsInOrder &= Reg == Old + I;
  }
  Register Row = Old;
  if (!IsInOrder) {
    for (unsigned I = 0; I != Loads.size(); ++I) {
      const Register New = P.MRI.createVirtualRegister(P.getClass(Old));
      if (!I)
        Row = New;
    }
    for (unsigned I = 0; I != Loads.size(); ++I)
      P.MRI.replaceRegWith(Loads[I]->getOperand(0).getReg(), Row + I);
  }
  ZGPURI::setVectorRegHints(P.MF, Row, Type, Loads.size());
  return true;
}

bool vectorizeLocalLoads(Peephole &P, MachineInstr &Combine) {
  if (!ZGPUInstrInfo::isCombineInstruction(Combine))
    return false;
  const SmallVector<MachineInstr *, 4> Loads = getCombinedLoads(P, Combine);
  if (Loads.empty())
    return false;
  switch (Loads.front()->getOpcode()) {
  case ZGPU::FLOADl:
  case ZGPU::HFLOADl:
  case ZGPU::ILOADl:
  case ZGPU::HILOADl:
    break;
  default:
    return false;
  }
  return none_of(Loads,
                 [&](const MachineInstr *Load) {
                   return P.MRI.hasOneNonDBGUse(Load->getOperand(0).getReg());
                 }) &&
         joinLoads(P, Loads, ZGPURI::RegMustVec);
}

bool fixGlobalLoadCombineHints(Peephole &P, MachineInstr &Combine) {
  if (!ZGPUInstrInfo::isCombineInstruction(Combine))
    return false;
  const SmallVector<MachineInstr *, 4> Loads = getCombinedLoads(P, Combine);
  return !Loads.empty() && ZGPUInstrInfo::isGlobalMemoryRead(*Loads.front()) &&
         joinLoads(P, Loads, ZGPURI::RegMayVec);
}

} // namespace zgpu
