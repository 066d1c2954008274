//===- ChipFixups.cpp - Code around the faults of single chips ------------===//
//
// These change what is computed where, so they come before the waits are known; the repairs that
// only add words come behind them. On a chip without faults nothing happens, but that no chip
// repeats some short multiply-adds.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/BlockSplitting.h"
#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Machine/ZGPUVectorize.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

namespace {

// Rewrites a function's machine code, already on physical registers, where the chip at hand would
// get it wrong. run() drives it all: it puts loops around the instructions that fibers must run
// one at a time, then goes through the repeats, then applies the smaller changes, each behind a
// workaround flag of its own. A repeat at risk is changed to read through a0 if that is possible,
// or else split into single instructions. Facts of the target machine are updated on the way.
class ChipFixups {
public:
  explicit ChipFixups(MachineFunction &MF)
      : MF(MF), TM(getTargetMachine(MF)), TII(*TM.getInstrInfo()),
        TRI(*MF.getSubtarget().getRegisterInfo()), Hazards(MF),
        ShaderType(getShaderLangFirstElement(MF.getFunction().getParent())) {}

  /// Returns whether there are new blocks.
  bool run();

private:
  bool has(Workaround W) const { return getTargetFeatures().getWorkarounds().has(W); }
  // Inserts in front of Before and takes over its debug location, so several calls with the same
  // Before come out in the order of the calls.
  MachineInstrBuilder build(MachineInstr &Before, unsigned Opcode) const {
    return BuildMI(*Before.getParent(), Before, Before.getDebugLoc(), TII.get(Opcode));
  }

  void storeConstantsTwice();
  void cacheOpsOnWholeCache();
  void lockAtEnd();
  void padAVGS();
  void initAddressRegisters();

  bool mustRunAlone(const MachineInstr &MI) const;
  void runOneByOne(MachineInstr &MI);

  void repairRepeats();
  bool mayReadThroughA0() const;
  bool readThroughA0(MachineInstr &MI);
  void unroll(MachineInstr &MI);

  MachineFunction &MF;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &TII;
  const TargetRegisterInfo &TRI;
  RepeatHazards Hazards;
  // ShaderType::Compute still works beside this member: in front of :: C++ looks up just
  // namespaces, types and templates.
  const unsigned ShaderType;
};

} // namespace

bool ChipFixups::run() {
  // The target machine outlives this function, so the flag may be left over from another one. Then
  // readThroughA0() would skip its setup of a0.
  TM.Facts.HasRelAddrFixup = false;
  // Collected first, because runOneByOne() splits the blocks that this loop walks through.
  SmallVector<MachineInstr *, 8> Alone;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      if (mustRunAlone(MI) && !isInPreamble(MBB)) // which a single fiber runs
        Alone.push_back(&MI);
  for (MachineInstr *MI : Alone)
    runOneByOne(*MI);
  repairRepeats();
  if (has(Workaround::RepeatConstStores))
    storeConstantsTwice();
  if (has(Workaround::CacheOpsOnWholeCache))
    cacheOpsOnWholeCache();
  if (has(Workaround::LockAtComputeEnd) && ShaderType == ShaderType::Compute)
    lockAtEnd();
  if (has(Workaround::NopBeforeAVGS))
    padAVGS();
  if (has(Workaround::InitAddressRegisters) && TM.getCompileOptions().InitPreambleAddressRegs)
    initAddressRegisters();
  return !Alone.empty();
}

//===----------------------------------------------------------------------===//
// Single instructions
//===----------------------------------------------------------------------===//

/// The first of two equal stores may get lost.
void ChipFixups::storeConstantsTwice() {
  if (!isKernel(MF.getFunction()) && MF.getName() != ModuleName::Main)
    return;
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      if (LDSTInstrInfo::isSTOREc(MI)) {
        assert(getPreamble(MF) && "STC with no Preamble section?");
        // The copy goes in front of MI, so the loop doesn't meet it and double it again. It loses
        // its kill flags because MI still reads the same registers.
        TII.duplicate(MBB, MI, MI).clearKillInfo();
      }
}

// Swaps the descriptor and leaves the operands alone, so both opcodes of a pair must take the same
// ones.
void ChipFixups::cacheOpsOnWholeCache() {
  static constexpr std::pair<unsigned, unsigned> Pairs[] = {{ZGPU::DCCLNshr, ZGPU::DCCLNall},
                                                            {ZGPU::DCFLUshr, ZGPU::DCFLUall},
                                                            {ZGPU::DCINVshr, ZGPU::DCINVall}};
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      for (auto [Shared, Whole] : Pairs)
        if (MI.getOpcode() == Shared)
          MI.setDesc(TII.get(Whole));
}

void ChipFixups::lockAtEnd() {
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      if (MI.getOpcode() == ZGPU::END) {
        build(MI, ZGPU::LOCK).addImm(Mod::ComponentX | Mod::LongSync | Mod::ShortSync);
        build(MI, ZGPU::UNLOCK).addImm(Mod::ComponentX);
      }
}

void ChipFixups::padAVGS() {
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB) {
      if (MI.getOpcode() != ZGPU::AVGS)
        continue;
      // A first operand other than 0 adds ShortSync to the modifiers that are there. The NOP comes
      // in either case.
      if (MI.getOperand(0).getImm())
        ZGPUInstrInfo::setInstrModifiers(MI, ZGPUInstrInfo::getInstrModifiers(MI) | Mod::ShortSync);
      build(MI, ZGPU::NOP).addImm(0).addImm(Mod::EndOfGlobalMemory);
    }
}

/// The preamble starts with values in a0 and in the uniform registers.
void ChipFixups::initAddressRegisters() {
  MachineBasicBlock &Entry = MF.front();
  // When the entry is itself the first block after the preamble, there is no preamble to prepare.
  if (getFirstBlockAfterPreamble(MF) == &Entry || TM.getCompileOptions().EnableEarlyPreamble)
    return;
  auto Start = find_if(Entry, [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::SHPS; });
  assert(Start != Entry.end() && "first block is neither preamble nor main shader entry");
  build(*Start, ZGPU::HIMOVAr).addDef(ZGPU::HW_A0).addReg(ZGPU::HC0_a).addImm(Mod::ComponentX);
  build(*Start, ZGPU::IMOVrr)
      .addDef(ZGPU::HW_R63)
      .addReg(ZGPU::UR0_a)
      .addImm(Mod::ComponentX | Mod::UnlockRegion);
}

//===----------------------------------------------------------------------===//
// One fiber at a time
//===----------------------------------------------------------------------===//

bool ChipFixups::mustRunAlone(const MachineInstr &MI) const {
  const Workarounds Faults = getTargetFeatures().getWorkarounds();
  // A texture instruction is decided here alone and doesn't get to the test for generic accesses.
  if (ZGPUInstrInfo::isTextureInstruction(MI))
    return Faults.has(Workaround::OneFiberPerTexture) && ShaderType != ShaderType::Fragment &&
           TM.getCompileOptions().SerializeTextures;
  if (!LDSTInstrInfo::isLoadStore(MI) || !hasFlag(MI, ZGPU::LDST_Generic))
    return false;
  return (Faults.SerializeGenericAtomics() && ZGPUInstrInfo::isAtomicInstruction(MI)) ||
         (Faults.SerializeFlaggedLoads() && ZGPUInstrInfo::isMemoryReadInstruction(MI));
}

/// Each round lets one fiber through:
///
///   next:  GETONE others; MI; JUMP rest
///   others: JUMP next
///   rest:
void ChipFixups::runOneByOne(MachineInstr &MI) {
  MachineBasicBlock &MBB = *MI.getParent();
  const DebugLoc Place = MI.getDebugLoc();
  // Cut from back to front, so that MI's place stays known. A block A; MI; B leaves A in MBB, B in
  // Rest and MI in Alone. Next starts empty and is separate from MBB because the loop returns to
  // it, and A must not run again.
  MachineBasicBlock *Rest = splitMachineBasicBlockAt(MBB, std::next(MI.getIterator()));
  MachineBasicBlock *Alone = splitMachineBasicBlockAt(MBB, MI);
  MachineBasicBlock *Next = splitMachineBasicBlockAt(MBB, MBB.end());
  MachineBasicBlock *Others = MF.CreateMachineBasicBlock(MBB.getBasicBlock());
  // Others lies between Alone and Rest, so Alone can't fall through and needs its JUMP.
  MF.insert(Rest->getIterator(), Others);
  // With three fibers the first round sends one into Alone and two through Others back to Next,
  // the second round one and one, the third the last.
  Next->addSuccessorWithoutProb(Others);
  Others->addSuccessorWithoutProb(Next);
  BuildMI(Next, Place, TII.get(ZGPU::GETONE)).addMBB(Others).addImm(Mod::ComponentX);
  BuildMI(Alone, Place, TII.get(ZGPU::JUMP)).addMBB(Rest).addImm(Mod::ComponentX);
  BuildMI(Others, Place, TII.get(ZGPU::JUMP)).addMBB(Next).addImm(Mod::ComponentX);

  constexpr unsigned FibersThatWait = 64;
  if (TM.Facts.ModuleMaxRCLevel < FibersThatWait) {
    TM.Facts.ModuleMaxRCLevel = FibersThatWait;
    TM.Functions.setFunctionAttribute(&MF.getFunction(), MaxRCLevel, FibersThatWait);
  }
}

//===----------------------------------------------------------------------===//
// Repeats
//===----------------------------------------------------------------------===//

void ChipFixups::repairRepeats() {
  // Asked once, before anything changes: the setup that readThroughA0() inserts writes a0 itself,
  // and a later scan could take it for a use by the program.
  const bool MayReadThroughA0 = Hazards.HalvesAtRisk && mayReadThroughA0();
  for (MachineBasicBlock &MBB : MF) {
    Hazards.enterBlock();
    // Both repairs erase MI, so the iterator must be past it already. The replacements go in front
    // of MI and aren't visited.
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      Hazards.pass(MI);
      // readThroughA0() has to come last: it isn't a plain question but replaces MI when it
      // returns true, and MI is gone after that.
      if (ZGPUInstrInfo::isMovOrALUInstruction(MI) && ZGPUInstrInfo::getDestRptVal(MI) &&
          !ZGPUInstrInfo::isMoveToAddrReg(MI) && ZGPUVectorize::isRepeatRestricted(MI, Hazards) &&
          !(MayReadThroughA0 && readThroughA0(MI)))
        unroll(MI);
    }
  }
}

/// A large function that doesn't use a0 can keep 0 there. It saves its repeats in this way.
bool ChipFixups::mayReadThroughA0() const {
  constexpr unsigned FewInstrs = 789;
  unsigned NumInstrs = 0;
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB) {
      // A callee may write a0 too, so a call rules it out like a move into a0.
      if (ZGPUInstrInfo::isMoveToAddrReg(MI) || MI.isCall())
        return false;
      ++NumInstrs;
    }
  return NumInstrs > FewInstrs;
}

/// Source S of a repeat becomes S[a0 + 0], which the fault doesn't concern.
bool ChipFixups::readThroughA0(MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::FCMPv16rr:
  case ZGPU::FMAD16rrr:
  case ZGPU::HFADDrr:
  case ZGPU::HFMAXri:
  case ZGPU::HFMAXrr:
  case ZGPU::HFMINrr:
  case ZGPU::HFMOVrr:
  case ZGPU::HFMULrr:
  case ZGPU::HISELECTrrr:
    break;
  default:
    return false;
  }
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI),
                 NumSources = ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode());
  const bool IsALU2 = isClass(MI, ZGPU::ZIC_ALU2), IsALU3 = isClass(MI, ZGPU::ZIC_ALU3);
  // Source is the one to change, and NumSources stands for none. The loop goes on after a match,
  // so the last fitting source wins: if 0 and 2 fit, it is 2.
  unsigned NumConstants = 0, NumImmediates = 0, Source = NumSources;
  for (unsigned I = 0; I != NumSources; ++I) {
    const MachineOperand &Op = MI.getOperand(I + 1);
    if (!Op.isReg())
      ++NumImmediates;
    else if (ZGPU::isConstReg(Op.getReg()))
      ++NumConstants;
    else if (!ZGPURegisterInfo::isUGPRRegisterClass(
                 ZGPURegisterInfo::getPhysRegClass(Op.getReg())) &&
             (IsALU3   ? ZGPUInstrInfo::isALU3RelFormCandidate(ISAOpcode, I, false)
              : IsALU2 ? ZGPUInstrInfo::isALU2RelFormCandidate(ISAOpcode, I)
                       : true))
      Source = I;
  }
  // An ALU3 instruction with two constants and a register is refused; with a constant, a number
  // and a register it may go on.
  if (Source == NumSources || (IsALU2 && NumConstants + NumImmediates >= 2) ||
      (IsALU3 && (NumConstants >= 2 || NumConstants + NumImmediates >= 3)))
    return false;
  // Zero means that there is no such form. Nothing has changed up to here, so the caller can still
  // unroll MI.
  const unsigned Opcode = ZGPUInstrInfo::getOperandFormOpcode(MI.getOpcode(), Source, 'a');
  if (!Opcode)
    return false;

  const bool IsEarly = TM.getCompileOptions().EnableEarlyPreamble;
  assert(!(IsEarly && isInPreamble(*MI.getParent())) &&
         "relative addressing fixup should never happen in early preamble");
  // The first repeat that gets here sets up a0 for the whole function, so the moves go to its
  // start and not in front of MI. With an early preamble they go behind that.
  if (!TM.Facts.HasRelAddrFixup) {
    MachineBasicBlock &Entry = IsEarly ? *getFirstBlockAfterPreamble(MF) : MF.front();
    auto Start = find_if_not(Entry, [](const MachineInstr &I) {
      return I.getOpcode() == ZGPU::ITEX || I.getOpcode() == ZGPU::ITEXMUL;
    });
    build(*Start, ZGPU::HIMOVri).addDef(ZGPU::HW_TREG16).addImm(0).addImm(Mod::ComponentX);
    build(*Start, ZGPU::HIMOVAr)
        .addDef(ZGPU::HW_A0)
        .addReg(ZGPU::HW_TREG16)
        .addImm(Mod::ComponentX);
    TM.Facts.HasRelAddrFixup = true;
  }
  auto New = build(MI, Opcode);
  // With Source 1, the operands dst, s0, s1, mods become dst, s0, s1, a0, 0, mods: register and
  // offset directly follow their source.
  for (unsigned I = 0; I != MI.getNumOperands(); ++I) {
    New.add(MI.getOperand(I));
    if (I == Source + 1)
      New.addReg(ZGPU::HW_A0).addImm(0);
  }
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  ZGPUInstrInfo::setInstrModifiers(*New, Mod::RelativeRange.with(Mods, 1));
  MI.eraseFromParent();
  return true;
}

/// Each run becomes an instruction. Who writes what another one reads comes behind it.
void ChipFixups::unroll(MachineInstr &MI) {
  // The field counts the runs after the first, so 3 stands for four.
  const unsigned NumRuns = ZGPUInstrInfo::getDestRptVal(MI) + 1;
  const uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  const unsigned NumSources = ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode());
  SmallVector<MachineInstr *, ZGPUVectorize::VECTOR_LIMIT> Runs;
  for (unsigned Run = 0; Run != NumRuns; ++Run) {
    auto New = build(MI, MI.getOpcode());
    for (unsigned I = 0; I != MI.getNumExplicitOperands(); ++I) {
      New.add(MI.getOperand(I));
      // Another run may read the same register later, so a kill flag copied from MI could end its
      // life too early.
      if (MI.getOperand(I).isReg() && New->getOperand(I).isUse())
        New->getOperand(I).setIsKill(false);
    }
    // With three runs, a result r4 and a repeated source r8 give r4 from r8, r5 from r9 and r6
    // from r10. A source without the repeat flag is the same in each run.
    New->getOperand(0).setReg(MI.getOperand(0).getReg() + Run);
    for (unsigned I = 0; I != NumSources; ++I) {
      if (!ZGPUInstrInfo::getSrcRptFlag(MI, I))
        continue;
      const unsigned Index = ZGPUInstrInfo::getSrcOprnd(MI, I).First;
      assert(Index < MI.getNumExplicitOperands() && " Out of bound");
      MachineOperand &Op = New->getOperand(Index);
      if (Op.isReg())
        Op.setReg(Op.getReg() + Run);
      else if (Op.isImm())
        Op.setImm(Op.getImm() + Run);
    }
    // Otherwise each copy would repeat again.
    ZGPUInstrInfo::setInstrModifiers(*New, Mods & ~Mod::RepeatBits.mask());
    Runs.push_back(New);
  }
  MI.eraseFromParent();

  MachineBasicBlock &MBB = *Runs[0]->getParent();
  // As MI is erased, this is what followed it, or the block's end. It isn't a run itself, so it
  // stays valid while the runs are moved in front of it.
  const auto Place = std::next(Runs.back()->getIterator());
  while (!Runs.empty()) {
    // Take r1 from r0 and r2 from r1. The first run isn't free, as the second reads r1, so r2 from
    // r1 is placed first and r1 from r0 behind it. In the old order r2 would get the value of r0.
    // Where nothing overlaps, the first run left is free each time and the order stays.
    auto Free = find_if(Runs, [&](const MachineInstr *Writer) {
      return none_of(Runs, [&](const MachineInstr *Reader) {
        return Reader != Writer && Reader->readsRegister(Writer->getOperand(0).getReg(), &TRI);
      });
    });
    assert(Free != Runs.end() && "a repeat exchanges registers, and the chip can't run it");
    MBB.splice(Place, &MBB, *Free);
    Runs.erase(Free);
  }
}

bool repairForChip(MachineFunction &MF) { return ChipFixups(MF).run(); }

} // namespace zgpu
