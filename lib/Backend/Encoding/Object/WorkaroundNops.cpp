//===- WorkaroundNops.cpp - Last changes of the code, for some chips ------===//

#include "Backend/Encoding/Object/ObjectWriter.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

/// Does the instruction write halves of full registers from halves at the same place, at least in
/// one of its repeats?
static bool isAlignedHalfRepeat(const MachineInstr &MI) {
  if (ZGPUInstrInfo::isRelativeAddressing(MI))
    return false;
  const ZGPUOprndInfo Result = getResult(MI);
  if (!isRegister(Result) || !ZGPURegisterInfo::isHalfPrecisionRegisterClass(Result.trc))
    return false;

  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  auto IsAligned = [&](unsigned Element, bool &Qualifies) {
    unsigned NumHalves = 0;
    Qualifies = false;
    for (unsigned I = 0; I < ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode()); ++I) {
      const ZGPUOprndInfo Source = getSource(MI, I);
      if (!isRegister(Source) || ZGPURegisterInfo::isConstRegisterClass(Source.trc))
        continue;
      if (!ZGPURegisterInfo::isHalfPrecisionRegisterClass(Source.trc) || ++NumHalves > 2)
        return false; // no element can qualify
      bool Increments = I < 3 && Mods & Mod::Source0Increments << I;
      if ((Source.HWEncoding + (Element && Increments)) & 1)
        return true;
    }
    Qualifies = NumHalves;
    return true;
  };
  for (unsigned K = 0; K <= Mod::RepeatCount.get(Mods); ++K) {
    bool Qualifies;
    if ((Result.HWEncoding + K) & 1)
      continue;
    if (!IsAligned(K, Qualifies))
      return false;
    if (Qualifies)
      return true;
  }
  return false;
}

/// Inserts Count nops before MI. The first one takes over the mark that a jump may come here.
static void insertNops(MachineInstr &MI, unsigned Count) {
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  for (unsigned I = 0; I < Count; ++I)
    BuildMI(*MI.getParent(), MI, MI.getDebugLoc(),
            MI.getMF()->getSubtarget().getInstrInfo()->get(ZGPU::NOP))
        .addImm(0)
        .addImm(Mod::ComponentX | (I ? 0 : Mods & Mod::Jump));
  if (Count && Mods & Mod::Jump)
    ZGPUInstrInfo::setInstrModifiers(MI, Mods & ~Mod::Jump);
}

/// Some instructions of fragment shaders must not stand at certain places of a fetched line.
void ZGPUMachineObjWriter::insertWorkaroundNops() {
  if (!isKind(ObjectShaderType::Fragment))
    return;
  const Workarounds Faults = getTargetFeatures().getWorkarounds();

  auto ForEach = [&](auto CountNops) {
    unsigned Word = 0;
    for (MachineFunction *MF : Functions)
      for (MachineBasicBlock &MBB : *MF)
        for (MachineInstr &MI : MBB) {
          unsigned Count = CountNops(MI, Word);
          insertNops(MI, Count);
          Word += Count + ZGPUInstrInfo::getNumISAInstrs(MI);
        }
  };
  if (Faults.has(Workaround::NopBeforeHalfRepeat))
    ForEach([](const MachineInstr &MI, unsigned Word) {
      auto Class = ZGPUInstrInfo::getInstrClass(MI);
      bool IsAffected =
          (Word & 14) == 2 &&
          (Class == ZGPU::ZIC_MOV || Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3) &&
          Mod::RepeatCount.get(ZGPUInstrInfo::getInstrModifiers(MI)) && isAlignedHalfRepeat(MI);
      return IsAffected ? 4 - Word % 16 : 0;
    });
  if (Faults.has(Workaround::NopBeforeKillFiber))
    ForEach([](const MachineInstr &MI, unsigned Word) -> unsigned {
      return MI.getOpcode() == ZGPU::KILLFIBER && Word % 4 == 3;
    });
}

/// Inline assembly that invalidates the instruction cache isn't needed where the whole program fits
/// into it.
void ZGPUMachineObjWriter::invalidateInstructionCache() {
  constexpr unsigned CacheWords = 1024;
  constexpr int64_t InvalidatesCache = 1 << 2;
  if (!TM.Facts.HasErrata70InlineAsm)
    return;
  assert(getTargetFeatures().getWorkarounds().InsertICINV() &&
         "only chips with this fault need the nops");
  const unsigned NumWords = Encoder.getNumLabelledWords();
  if (NumWords > CacheWords)
    return;
  if (NumWords > CacheWords / 2 && isKernelModule())
    reinterpret_cast<KernelSectionHeader *>(Object.sections[SECT_KERNELS].bytes.data())
        ->isLargeForCache = 1;
  for (MachineFunction *MF : Functions)
    for (MachineBasicBlock &MBB : *MF)
      for (MachineInstr &MI : make_early_inc_range(MBB)) {
        if (!MI.isInlineAsm() ||
            !(MI.getOperand(InlineAsm::MIOp_ExtraInfo).getImm() & InvalidatesCache))
          continue;
        // Labels have been counted with the text's instructions.
        for (unsigned I = ZGPUInstrInfo::getNumISAInstrs(MI); I; --I)
          BuildMI(MBB, MI, MI.getDebugLoc(), MF->getSubtarget().getInstrInfo()->get(ZGPU::NOP))
              .addImm(0)
              .addImm(0);
        MI.eraseFromParent();
      }
}

} // namespace zgpu
