//===- TextureRewrites.cpp - The last form of texture instructions --------===//
//
// Some instructions stand for several, which must stay together, so they are taken apart last:
//
//   DSXPP2D r0, r4             two halves of a derivative for each pixel
//   FSAMGPi r0, r4, ..., 0     one instruction for each of four pixels
//
// On chips with aliases, a texture instruction can also read constants and registers that don't
// lie in a row. Aliases before it give each of them the name of a register in a row, for this one
// instruction:
//
//   FSAMi r8, (r0.x, c3.x)  ->  ALIAS r0.y, c3.x;  FSAMi r8, (r0.x, r0.y)
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/ZGPUPostLatencyPass.h"
#include "Backend/Machine/AliasLiterals.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "llvm/ADT/Sequence.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Instructions that stand for several
//===----------------------------------------------------------------------===//

/// Fetches with a high priority end where the shader waits for them.
void ZGPUPostLatencyPass::resetPriorityBefore(MachineInstr &MI) {
  if (!(ZGPUInstrInfo::getInstrModifiers(MI) & Mod::LongSync))
    return;
  MachineInstr *Reset =
      BuildMI(*MI.getParent(), MI, MI.getDebugLoc(), TII->get(ZGPU::PRIORITYRESET)).addImm(0);
  if (ZGPUInstrInfo::getInstrModifiers(MI) & Mod::Jump) {
    ZGPUInstrInfo::setJumpFlag(*Reset);
    ZGPUInstrInfo::clearJumpFlag(MI);
  }
}

/// Repeats MI with other values of one immediate. Returns the last copy.
MachineInstr &ZGPUPostLatencyPass::repeatWith(MachineInstr &MI, unsigned OpNum, int64_t First,
                                              int64_t Last) {
  MachineInstr *Copy = &MI;
  for (int64_t Value = First; Value <= Last; ++Value) {
    MachineInstr *Next = MF->CloneMachineInstr(&MI);
    Next->getOperand(OpNum).setImm(Value);
    MI.getParent()->insertAfter(Copy->getIterator(), Next);
    Copy->clearKillInfo(); // the next one still reads the sources
    Copy = Next;
  }
  return *Copy;
}

void ZGPUPostLatencyPass::rewriteTextureInstructions() {
  const CompileOptions &Options = TM->getCompileOptions();
  for (MachineBasicBlock &MBB : *MF) {
    const bool InPreamble = isInPreamble(MBB);
    for (Iterator It = MBB.begin(); It != MBB.end(); ++It) {
      MachineInstr &MI = *It;
      if (Options.EnablePriorityReset && !InPreamble)
        resetPriorityBefore(MI);
      const unsigned End = MI.getNumExplicitOperands();
      if (ZGPUInstrInfo::isTextureInstruction(MI) && TEXInstrInfo::isSAMGP(MI))
        It = repeatWith(MI, End - 3 - ZGPUInstrInfo::getResourceKind(MI), 1, 3);
      else if (ZGPUInstrInfo::IsDSPPGradient(&MI) && !hasFault(Workaround::SingleDSPPGradient))
        It = repeatWith(MI, End - 3, 1, 1);
    }
    if (Options.EnableAliasTP && !InPreamble)
      for (MachineInstr &MI : MBB)
        if (ZGPUInstrInfo::hasUniformRegPrecision(MI))
          aliasTextureSources(MI);
  }
}

//===----------------------------------------------------------------------===//
// Aliases
//===----------------------------------------------------------------------===//

namespace {

/// Chooses the names for the sources of one instruction.
class SourceNames {
public:
  SourceNames(const MachineInstr &MI, bool IsHalf)
      : MI(MI), First(IsHalf ? ZGPU::HR0_a : ZGPU::R0_a), Scratch(findScratch()) {}

  struct Name {
    unsigned OpNum;
    Register Target;
  };
  /// The operands of source Index that need another name.
  SmallVector<Name, 4> getNames(unsigned Index);

private:
  static constexpr unsigned ScratchStart = 4 * 40, End = 4 * 48; ///< components of the file

  static bool isNull(Register Reg) { return Reg >= ZGPU::HW_NULL0 && Reg <= ZGPU::HW_NULL3; }
  const TargetRegisterClass *getClass(Register Reg) const {
    return ZGPUInstrInfo::getRegClassOfReg(MI, Reg);
  }
  bool isGPR(const MachineOperand &Op) const {
    return Op.isReg() && Op.getReg() && !isNull(Op.getReg()) &&
           ZGPURegisterInfo::isAnyGPRRegisterClass(getClass(Op.getReg()));
  }
  /// The place of a register in the file; others lie outside of it.
  unsigned getPlace(const MachineOperand &Op) const {
    return ZGPURegisterInfo::getEquivalentGPR(Op.getReg()) - First;
  }

  unsigned findScratch() const;
  Optional<unsigned> findPlaceInFile(unsigned FirstOp, unsigned Count) const;
  bool hidesRegister(unsigned Start, unsigned FirstOp, unsigned Count) const;
  bool readsEarlyConstant(ZGPUTDOprnd Source) const;
  unsigned takeScratch(unsigned Index, unsigned Count);
  /// Some fetches with an offset have their first source in a group of its own.
  bool hasGroupForFirst() const {
    constexpr unsigned OneCoordinate = 19, TwoCoordinates = 20;
    if (!getTargetFeatures().getWorkarounds().AliasOffsetSampler() ||
        !ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode()) || !TEXInstrInfo::isISAMInst(MI))
      return false;
    const uint64_t Attributes = TEXInstrInfo::getSamplerAttrs(MI);
    return Attributes >> TwoCoordinates & 1 && !(Attributes >> OneCoordinate & 1);
  }

  const MachineInstr &MI;
  const Register First;
  const unsigned Scratch;
  unsigned Used = 0;
};

} // namespace

/// A name hides the register of that name. So names come from the end of the file, or from the
/// longest row that the instruction doesn't touch when it has registers there.
unsigned SourceNames::findScratch() const {
  BitVector Touched(ScratchStart);
  bool TouchesEnd = false;
  for (const MachineOperand &Op : MI.operands())
    if (isGPR(Op)) {
      const unsigned Place = getPlace(Op);
      TouchesEnd |= Place >= ScratchStart && Place < End;
      if (Place < ScratchStart)
        Touched.set(Place);
    }
  if (!TouchesEnd)
    return ScratchStart;
  unsigned Best = 0, BestLength = 0;
  for (unsigned Start = 0, I = 0; I <= ScratchStart; ++I)
    if (I == ScratchStart || Touched[I]) {
      if (I - Start > BestLength) {
        Best = Start;
        BestLength = I - Start;
      }
      Start = I + 1;
    }
  return Best;
}

/// Where the row begins when those members that are registers already lie right.
Optional<unsigned> SourceNames::findPlaceInFile(unsigned FirstOp, unsigned Count) const {
  Optional<unsigned> Start;
  for (unsigned J = 0; J != Count; ++J) {
    const MachineOperand &Op = MI.getOperand(FirstOp + J);
    if (!isGPR(Op))
      continue;
    const unsigned Place = getPlace(Op);
    if (Place < J || (Start && *Start != Place - J))
      return {};
    Start = Place - J;
  }
  return Start && *Start + Count <= End ? Start : None;
}

/// Would a row of names hide a register that the instruction needs elsewhere?
bool SourceNames::hidesRegister(unsigned Start, unsigned FirstOp, unsigned Count) const {
  for (unsigned I = 0; I != MI.getNumOperands(); ++I)
    if (isGPR(MI.getOperand(I))) {
      const unsigned Distance = getPlace(MI.getOperand(I)) - Start;
      if (Distance < Count && I != FirstOp + Distance)
        return true;
    }
  return false;
}

bool SourceNames::readsEarlyConstant(ZGPUTDOprnd Source) const {
  constexpr unsigned NumEarly = 192;
  for (unsigned I = Source.First; I != Source.End; ++I) {
    if (!MI.getOperand(I).isReg())
      continue;
    const unsigned Reg = MI.getOperand(I).getReg();
    if ((ZGPU::isConstFull(Reg) && Reg - ZGPU::CONST_FULL0 < NumEarly) ||
        (ZGPU::isConstHalf(Reg) && Reg - ZGPU::CONST_HALF0 < NumEarly))
      return true;
  }
  return false;
}

unsigned SourceNames::takeScratch(unsigned Index, unsigned Count) {
  const unsigned Start = Scratch + Used;
  assert(Start + Count <= End && "The sources don't fit into the registers for aliases");
  const unsigned GroupSize = hasGroupForFirst() ? 2 : 1;
  Used += Count;
  if (Index == 0 && Used < GroupSize)
    Used = GroupSize;
  return Start;
}

SmallVector<SourceNames::Name, 4> SourceNames::getNames(unsigned Index) {
  const ZGPUTDOprnd Source = ZGPUInstrInfo::getSrcOprnd(MI, Index);
  if (Source.isAbsent() || !MI.getOperand(Source.First).isReg() ||
      !MI.getOperand(Source.First).getReg() ||
      (Index == 0 && (LDSTInstrInfo::isSTGA(MI) || LDSTInstrInfo::isLDGA(MI))))
    return {};
  unsigned Count = 0, NumGPRs = 0;
  for (; Source.First + Count != Source.End; ++Count) {
    const MachineOperand &Op = MI.getOperand(Source.First + Count);
    if (!Op.isReg() || isNull(Op.getReg()) || ZGPU::HWRCRegClass.contains(Op.getReg()))
      break;
    NumGPRs += isGPR(Op);
  }
  if (!Count)
    return {};
  // Alone, only a constant needs a name: uniform registers have forms of their own.
  const Register Reg = MI.getOperand(Source.First).getReg();
  if (Count == 1 && !ZGPURegisterInfo::isConstRegisterClass(getClass(Reg)))
    return {};

  Optional<unsigned> Start = findPlaceInFile(Source.First, Count);
  if (Start && NumGPRs == Count)
    return {};
  const bool HasEarlyConstant =
      Index == 1 && ZGPUInstrInfo::isTextureInstruction(MI) && readsEarlyConstant(Source) &&
      getTargetFeatures().getWorkarounds().has(Workaround::AliasSecondSourceCheck);
  if (!Start || HasEarlyConstant || hidesRegister(*Start, Source.First, Count))
    Start = takeScratch(Index, Count);

  SmallVector<Name, 4> Names;
  for (unsigned J = 0; J != Count; ++J) {
    const Register Target = First + *Start + J;
    if (ZGPURegisterInfo::getEquivalentGPR(MI.getOperand(Source.First + J).getReg()) != Target)
      Names.push_back({Source.First + J, Target});
  }
  return Names;
}

/// How many names an alias gives. An empty one gives that of the register that nobody reads.
static unsigned countTargets(const MachineInstr &Alias) {
  unsigned Count = 1;
  while (Count != 4 && !ZGPURegisterInfo::isNullRegister(Alias.getOperand(Count).getReg()))
    ++Count;
  return Count;
}

static bool namesConstant(const MachineInstr &Alias) {
  return Alias.getOpcode() == ZGPU::ALIAS &&
         ZGPUInstrInfo::isConstRegisterOperand(Alias, Alias.getOperand(4));
}

/// Lets an alias give as many names in a row as it can: four, or two for constants. All names for
/// a number are names for the same one.
static void mergeAliases(ArrayRef<MachineInstr *> Aliases, SmallVectorImpl<MachineInstr *> &Kept) {
  for (MachineInstr *Next : Aliases) {
    MachineInstr *Last = Kept.empty() ? nullptr : Kept.back();
    const unsigned Count = Last ? countTargets(*Last) : 0;
    const Register Target = Next->getOperand(0).getReg();
    const bool IsNumber = Next->getOpcode() != ZGPU::ALIAS;
    if (!Last || Last->getOpcode() != Next->getOpcode() ||
        namesConstant(*Last) != namesConstant(*Next) ||
        (IsNumber && !Last->getOperand(4).isIdenticalTo(Next->getOperand(4))) ||
        Count == (namesConstant(*Last) ? 2u : 4u) ||
        Last->getOperand(Count - 1).getReg() + 1 != Target) {
      Kept.push_back(Next);
      continue;
    }
    Last->getOperand(Count).setReg(Target);
    if (!IsNumber)
      Last->getOperand(4 + Count).setReg(Next->getOperand(4).getReg());
    Next->eraseFromParent();
  }
}

static unsigned getAliasOpcode(const MachineOperand *Number, bool IsHalf) {
  if (!Number)
    return ZGPU::ALIAS;
  if (Number->isFPImm())
    return IsHalf ? ZGPU::HFALIASi : ZGPU::FALIASi;
  assert(Number->isImm() && "ImmMO.isImm() || ImmMO.isFPImm()");
  return IsHalf ? ZGPU::HIALIASi : ZGPU::IALIASi;
}

/// Some chips lose the last name when it is one for a shared value and the third source reads it.
static bool needsEmptyAlias(const MachineInstr &Last, const MachineInstr &MI) {
  if (!getTargetFeatures().getWorkarounds().has(Workaround::AliasMergeWithPrevious) ||
      Last.getOpcode() != ZGPU::ALIAS ||
      !(namesConstant(Last) ||
        ZGPURegisterInfo::isUGPRRegisterClass(
            ZGPUInstrInfo::getRegClassOfReg(Last, Last.getOperand(4).getReg()))))
    return false;
  const ZGPUTDOprnd Third = ZGPUInstrInfo::getSrcOprnd(MI, 2);
  return !Third.isAbsent() && any_of(seq(Third.First, Third.End), [&](unsigned I) {
    return MI.getOperand(I).isReg() && MI.getOperand(I).getReg() == Last.getOperand(0).getReg();
  });
}

/// Is the first source a constant half?
static bool beginsWithConstHalf(const MachineInstr &MI) {
  const ZGPUTDOprnd First = ZGPUInstrInfo::getSrcOprnd(MI, 0);
  return !First.isAbsent() && MI.getOperand(First.First).isReg() &&
         ZGPU::isConstHalf(MI.getOperand(First.First).getReg());
}

void ZGPUPostLatencyPass::aliasTextureSources(MachineInstr &MI) {
  bool HasFull = false, HasHalf = false;
  ZGPUInstrInfo::getSrcPrecisionMix(MI, HasFull, HasHalf);
  if (HasFull && HasHalf)
    return;
  if (!HasFull) // that counts no constants, and there may be nothing else
    HasHalf |= beginsWithConstHalf(MI);

  MachineBasicBlock &MBB = *MI.getParent();
  const uint64_t Mods =
      Mod::ComponentX | (ZGPUInstrInfo::isLoadStoreInstruction(MI) ? Mod::ForMemory : 0);
  SmallVector<MachineInstr *, 8> Made;
  SourceNames Names(MI, HasHalf);
  for (unsigned I = 0; I != ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode()); ++I)
    for (auto [OpNum, Target] : Names.getNames(I)) {
      const Register Old = MI.getOperand(OpNum).getReg();
      const MachineOperand *Number = getAliasLiteral(TM->Facts, Old);
      auto Alias =
          BuildMI(MBB, MI, MI.getDebugLoc(), TII->get(getAliasOpcode(Number, HasHalf)), Target)
              .addDef(ZGPU::HW_NULL1)
              .addDef(ZGPU::HW_NULL2)
              .addDef(ZGPU::HW_NULL3);
      if (Number)
        Alias.add(*Number);
      else
        Alias.addReg(Old).addReg(ZGPU::HW_NULL0).addReg(ZGPU::HW_NULL0).addReg(ZGPU::HW_NULL0);
      Made.push_back(Alias.addImm(Mods));
      MI.getOperand(OpNum).setReg(Target);
    }
  if (Made.empty())
    return;
  if (needsEmptyAlias(*Made.back(), MI))
    Made.push_back(BuildMI(MBB, MI, MI.getDebugLoc(), TII->get(ZGPU::IALIASi), ZGPU::HW_R63)
                       .addDef(ZGPU::HW_NULL1)
                       .addDef(ZGPU::HW_NULL2)
                       .addDef(ZGPU::HW_NULL3)
                       .addImm(0)
                       .addImm(Mods));

  SmallVector<MachineInstr *, 8> Aliases;
  ArrayRef<MachineInstr *> All = Made;
  if (TM->getCompileOptions().EnableMultiAlias)
    mergeAliases(All, Aliases);
  else
    Aliases = Made;

  // The first one says how long the row is, and waits for all.
  unsigned Slots = 0;
  for (const MachineInstr *Alias : Aliases)
    Slots += namesConstant(*Alias) ? countTargets(*Alias) : (countTargets(*Alias) + 1) / 2;
  constexpr uint64_t Moved = Mod::LongSync | Mod::ShortSync | Mod::Jump;
  const uint64_t Own = ZGPUInstrInfo::getInstrModifiers(MI);
  ZGPUInstrInfo::setInstrModifiers(*Aliases.front(),
                                   Mod::AliasesBehind.with(Mods | (Own & Moved), Slots - 1));
  ZGPUInstrInfo::setInstrModifiers(MI, Own & ~Moved);
}

} // namespace zgpu
