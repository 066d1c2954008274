//===- LocalReads.cpp - Arithmetic reads local memory by itself -----------===//
//
//   readLocalInPlace, for an address that all fibers share
//     %1:fullrc = FLOADl %0, 12              %3:fullrc = FMULrd %2, 3
//     %3:fullrc = FMULrr %2, %1         =>
//
//     %1:fullrc = FLOADl %0, 12              $hw_a0 = HIMOVAr (%0 / 4)
//     FSTOREg ..., %1                   =>   %1:fullrc = FMOVrl $hw_a0, 3
//
// The address becomes the number of an element. Small numbers stand in the instruction, others are
// reached through a0.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/PeepholeOptions.h"
#include "Backend/Peephole/SourceSlots.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "llvm/ADT/MapVector.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Where a load reads, in elements.
struct Element {
  Register Base; ///< in bytes; none for a constant address
  int64_t Number;
  bool IsHalf;
  static constexpr int64_t Largest = 255, Smallest = -1024;

  bool isRelative() const { return Base || Number > Largest; }
  /// What stands in the instruction. The rest goes into a0.
  int64_t getOffset() const { return std::clamp<int64_t>(Number, 0, Largest); }
};

} // namespace

static unsigned getLocalMove(unsigned Load, bool IsRelative) {
  switch (Load) {
  case ZGPU::FLOADl:
    return IsRelative ? ZGPU::FMOVrl : ZGPU::FMOVrd;
  case ZGPU::HFLOADl:
    return IsRelative ? ZGPU::HFMOVrl : ZGPU::HFMOVrd;
  case ZGPU::ILOADl:
    return IsRelative ? ZGPU::IMOVrl : ZGPU::IMOVrd;
  case ZGPU::HILOADl:
    return IsRelative ? ZGPU::HIMOVrl : ZGPU::HIMOVrd;
  }
  return 0;
}

static Optional<Element> findElement(const Peephole &P, const MachineInstr &Load) {
  const MachineOperand &Address = Load.getOperand(1), &Offset = Load.getOperand(2);
  if (!Offset.isImm() || !Load.getOperand(3).isImm() || Load.getOperand(3).getImm() != 1)
    return {};
  int64_t Bytes = Offset.getImm();
  Register Base;
  if (Address.isImm()) {
    Bytes += Address.getImm();
  } else if (!ZGPURegisterInfo::isNullRegister(Address.getReg())) {
    const MachineInstr *Sum = P.getDefinition(Address);
    if (!Sum)
      return {};
    Base = Address.getReg();
    const Optional<uint32_t> Place = getSharedPlace(P, Address);
    if (Place || (Sum->getOpcode() == ZGPU::IMOVri && Sum->getOperand(1).isImm())) {
      Bytes += Place ? *Place : Sum->getOperand(1).getImm();
      Base = Register();
    }
  }
  constexpr unsigned HalfSize = 2, FullSize = 4;
  const bool IsHalf = ZGPUInstrInfo::isHalfPrecisionDst(Load);
  const int64_t Size = IsHalf ? HalfSize : FullSize;
  const Element E = {Base, Bytes / Size, IsHalf};
  if (Bytes % Size || E.Number < (Base ? Element::Smallest : 0) ||
      (Base && E.Number > Element::Largest))
    return {};
  return E;
}

/// Can't local memory change between the load and its reader?
static bool readsTheSame(const MachineInstr &Load, const MachineInstr &Reader) {
  for (auto I = std::next(Load.getIterator()), End = Load.getParent()->instr_end(); I != End; ++I) {
    if (&*I == &Reader)
      return true;
    if (I->isCall() || ZGPUInstrInfo::isSyncInstruction(*I) ||
        (LDSTInstrInfo::isLoadStore(*I) && I->mayStore()))
      return false;
  }
  return false;
}

/// Does an instruction behind the load read what somebody has put into a0 before it?
static bool isIndexInUse(const MachineInstr &Load) {
  for (auto I = std::next(Load.getIterator()), End = Load.getParent()->instr_end(); I != End; ++I) {
    if (I->readsRegister(ZGPU::HW_A0))
      return true;
    if (I->modifiesRegister(ZGPU::HW_A0))
      return false;
  }
  return false;
}

/// Brings what the instruction can't say into a0.
static void setIndex(Peephole &P, MachineInstr &Anchor, const Element &E) {
  auto Build = [&](unsigned Opcode, const TargetRegisterClass &RC) {
    return P.buildBefore(Anchor, Opcode, P.MRI.createVirtualRegister(&RC));
  };
  Register Index;
  if (E.Base) {
    P.MRI.clearKillFlags(E.Base);
    Index = Build(ZGPU::ISHRri, ZGPU::FullRCRegClass)
                .addReg(E.Base)
                .addImm(E.IsHalf ? 1 : 2)
                .addImm(Mod::ComponentX)
                ->getOperand(0)
                .getReg();
    if (E.Number < 0)
      Index = Build(ZGPU::IADDri, ZGPU::FullRCRegClass)
                  .addReg(Index)
                  .addImm(E.Number)
                  .addImm(Mod::ComponentX)
                  ->getOperand(0)
                  .getReg();
    constexpr int64_t U32ToU16 = 770;
    Index = Build(ZGPU::CVTr, ZGPU::HalfRCRegClass)
                .addReg(Index)
                .addImm(U32ToU16)
                .addImm(Mod::ComponentX)
                ->getOperand(0)
                .getReg();
  } else {
    Index = Build(ZGPU::HIMOVri, ZGPU::HalfRCRegClass)
                .addImm(E.Number - Element::Largest)
                .addImm(Mod::ComponentX)
                ->getOperand(0)
                .getReg();
  }
  P.buildBefore(Anchor, ZGPU::HIMOVAr, ZGPU::HW_A0).addReg(Index).addImm(Mod::ComponentX);
}

/// Is it known how many invocations share the memory, and how much there is? Not in a function that
/// kernels call. A kernel with such a pointer gets more from the host.
static bool knowsGroup(const Function &F) {
  return isKernel(F) && none_of(F.args(), [](const Argument &A) {
           return A.getType()->isPointerTy() &&
                  A.getType()->getPointerAddressSpace() == AddressSpace::Local;
         });
}

bool mayReadLocalInPlace(const Peephole &P) {
  const Workarounds Faults = getTargetFeatures().getWorkarounds();
  if ((P.IsKernel && !knowsGroup(P.MF.getFunction())) || !P.Options.EnableSPMLMode ||
      !PeepholeOption::EnableLmBroadcast ||
      (Faults.has(Workaround::CoherentBuffersStopBroadcast) &&
       P.MF.getFunction().getParent()->getNamedMetadata(ModuleName::HasCoherentBuffer)))
    return false;
  auto IsLocalAtomic = [](const MachineInstr &MI) { // or a generic one
    constexpr unsigned Global = 1;
    unsigned Kind;
    return ZGPUInstrInfo::isAtomicWithAddrSpace(MI, Kind) && Kind != Global;
  };
  return !Faults.has(Workaround::AtomicsStopBroadcast) ||
         none_of(P.MF, [&](const MachineBasicBlock &MBB) { return any_of(MBB, IsLocalAtomic); });
}

/// Passes of LLVM see arithmetic, and would take it out of a loop or compute it again.
static void markAsLoad(const Peephole &P, MachineInstr &MI) {
  MI.setDesc(P.ZII.twin(MI.getOpcode(), MCID::MayLoad));
}

/// The opcode with which the reader takes the load in; 0 when it can't.
static unsigned getLocalForm(Peephole &P, const MachineInstr &Load, const MachineOperand &Use) {
  const MachineInstr &Reader = *Use.getParent();
  const bool IsArithmetic = isClass(Reader, ZGPU::ZIC_ALU2) || isClass(Reader, ZGPU::ZIC_ALU3);
  if (!IsArithmetic || ZGPUInstrInfo::hasLocalMemoryOperand(Reader) ||
      ZGPUInstrInfo::isRelativeAddressing(Reader) || !readsTheSame(Load, Reader))
    return 0;
  NewSource New;
  New.IsLocal = true;
  const Optional<SourceSlot> Slot = getFoldableSrcSlot(P, Reader, Reader.getOperandNo(&Use), New);
  return Slot && !Slot->SwapTo
             ? ZGPUInstrInfo::getOperandFormOpcode(Reader.getOpcode(), Slot->Slot, 'd')
             : 0;
}

/// All readers take the load in, if each of them can. a0 isn't worth it.
static bool readInPlace(Peephole &P, MachineInstr &Load, const Element &E) {
  constexpr unsigned MostReaders = 8;
  SmallVector<std::pair<MachineOperand *, unsigned>, MostReaders> Uses; // with the new opcodes
  SmallPtrSet<const MachineInstr *, MostReaders> Readers;
  for (MachineOperand &Use : P.MRI.use_nodbg_operands(Load.getOperand(0).getReg())) {
    const unsigned Opcode = getLocalForm(P, Load, Use);
    if (!Opcode || Uses.size() == MostReaders || !Readers.insert(Use.getParent()).second)
      return false;
    Uses.push_back({&Use, Opcode});
  }
  if (E.isRelative())
    return false;
  for (auto [Use, Opcode] : Uses) {
    MachineInstr &Reader = *Use->getParent();
    auto Form = P.build(*Reader.getParent(), Reader.getIterator(), Reader.getDebugLoc(), Opcode);
    for (const MachineOperand &Op : Reader.operands())
      if (&Op == Use)
        Form.addImm(E.getOffset());
      else
        Form.add(Op);
    const uint64_t Own = ZGPUInstrInfo::getInstrModifiers(Reader) & ~Mod::FullLocal;
    ZGPUInstrInfo::setInstrModifiers(*Form, Own | (E.IsHalf ? 0 : Mod::FullLocal));
    markAsLoad(P, *Form);
    P.erase(Reader);
  }
  P.erase(Load);
  return true;
}

/// The driver must know, and the register allocator: two waves then run at once.
static bool noteBroadcast(Peephole &P) {
  Function &F = P.MF.getFunction();
  F.getParent()->getOrInsertNamedMetadata(ModuleName::HasLocalMemoryBroadcast);
  P.TM.Functions.setFunctionAttribute(&F, FuncBroadcastsLocalMem, true);
  return true;
}

bool readLocalInPlace(Peephole &P, MachineInstr &Load) {
  constexpr unsigned Forbidden = 3, LargestGroup = 512;
  if (!getLocalMove(Load.getOpcode(), false) || !Load.getOperand(0).getReg().isVirtual())
    return false;
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(Load);
  const Optional<Element> E = findElement(P, Load);
  const Function &F = P.MF.getFunction();
  const auto Group = P.MF.getInfo<ZGPUMachineFunctionInfo>()->getWorkGroupSize();
  const Register Result = Load.getOperand(0).getReg();
  if (!E || Mod::Broadcast.get(Mods) == Forbidden || (E->Base && !Mod::isUniform(Mods)) ||
      (E->isRelative() && PeepholeOption::DisableRelativeLmBroadcast) ||
      !(P.isFree(Result) || P.getHint(Result) == ZGPURI::RegMayVec) ||
      P.TM.Functions.getLocalMemSize(F.getName()) >
          unsigned(getTargetFeatures().getValue(ChipValue::ZV_LIMITED_LOCAL_MEM_BYTES)) ||
      uint64_t(Group[0]) * Group[1] * Group[2] > LargestGroup)
    return false;
  if (readInPlace(P, Load, *E))
    return noteBroadcast(P);
  if (!PeepholeOption::EnableMoveLmBroadcast || (E->isRelative() && isIndexInUse(Load)))
    return false;

  if (E->isRelative())
    setIndex(P, Load, *E);
  auto Move = P.buildBefore(Load, getLocalMove(Load.getOpcode(), E->isRelative()), Result);
  if (E->isRelative())
    Move.addReg(ZGPU::HW_A0);
  Move.addImm(E->getOffset()).addImm(Mod::ComponentX | (E->IsHalf ? 0 : Mod::FullLocal));
  markAsLoad(P, *Move);
  P.erase(Load);
  return noteBroadcast(P);
}

/// The shared variable whose address an address is made of; null when there is none nearby.
static const GlobalValue *findSharedVariable(const Peephole &P, const MachineOperand &Address) {
  unsigned Limit = 10;
  SmallVector<const MachineOperand *, 8> Worklist = {&Address};
  while (!Worklist.empty() && Limit--)
    if (const MachineInstr *Definition = P.getDefinition(*Worklist.pop_back_val()))
      for (const MachineOperand &Source : Definition->uses()) {
        if (Source.isGlobal())
          return Source.getGlobal();
        Worklist.push_back(&Source);
      }
  return nullptr;
}

/// Whoever wrote the module counts on it for some variables, and has no other way to learn that
/// nothing came of it.
bool forceLocalReads(Peephole &P) {
  constexpr unsigned Forced = 2;
  SmallVector<MachineInstr *, 8> Loads;
  for (MachineBasicBlock &MBB : P.MF)
    for (MachineInstr &MI : MBB)
      if (getLocalMove(MI.getOpcode(), false) &&
          Mod::Broadcast.get(ZGPUInstrInfo::getInstrModifiers(MI)) == Forced)
        Loads.push_back(&MI);
  SmallMapVector<const GlobalValue *, bool, 4> IsReadInPlace; // at least once
  for (MachineInstr *Load : Loads) {
    bool &IsRead = IsReadInPlace[findSharedVariable(P, Load->getOperand(1))];
    IsRead |= readLocalInPlace(P, *Load);
  }
  for (auto [Variable, IsRead] : IsReadInPlace)
    if (!IsRead)
      jumpToRecoveryPoint(("Failed to force LM broadcast! '" +
                           (Variable ? Variable->getName() : "a shared variable") +
                           "' can't be read in place by the shader '" + P.MF.getName() + "'")
                              .str()
                              .c_str());
  return !Loads.empty();
}

} // namespace zgpu
