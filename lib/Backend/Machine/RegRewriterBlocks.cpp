//===- RegRewriterBlocks.cpp - Which instruction is rewritten how ---------===//

#include "Backend/Machine/ZGPURegRewriter.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

// Walks a block once and brings its instructions into the form the encoder takes. For each one,
// rewrite either builds the replacement and asks for the old instruction to be erased, or keeps
// it, and a kept one may still have its uniform sources legalized. Interpolations come after the
// walk, because the walk leaves IBARY in place for them. Some work is only noted here and finished
// by runOnMachineFunction once all blocks are done: moves into outputs gather in OutputMoves, and
// AddressLostReader asks for a search for unread writes of a0.
void ZGPURegRewriter::rewriteBlock(MachineBasicBlock &MBB) {
  // Instructions that a rewrite puts in are final and aren't visited.
  for (auto I = MBB.begin(); I != MBB.end();) {
    MachineInstr &MI = *I++;
    Outcome Result = rewrite(MI);
    if (Result == Split)
      break;
    if (Result == Erase)
      MI.eraseFromParent();
    else if (Opts->EnableUGPRPromote)
      legalizeUniformSources(MI);
  }
  if (Opts->EnableFastColorBypass && !Opts->EnableInitialBary)
    convertInterpolations(MBB);
  // If convertInterpolations has run, an IBARY is left here only in a block that holds nothing but
  // IBARY and END.
  if (MBB.isEntryBlock())
    delayInterpolations(MBB);
}

/// A repeat names its first result only. Whoever moves instructions must also see the others.
static void nameRepeatedResults(MachineInstrBuilder &Repeat, const MachineInstr &Vector,
                                unsigned Count) {
  // Operand 0 is already the named result. With a Count of 3, operands 1 and 2 are added, and a
  // dead result stays marked as dead.
  for (const MachineOperand &Result :
       make_range(Vector.operands_begin() + 1, Vector.operands_begin() + Count))
    Repeat.addReg(Result.getReg(), RegState::ImplicitDefine | getDeadRegState(Result.isDead()));
}

// Replacements are built here, but MI itself is left for the caller to erase, so the helpers can
// read its operands to the end. The order of the checks matters: copies and dead instructions go
// first, so the cases below see only instructions whose results count.
ZGPURegRewriter::Outcome ZGPURegRewriter::rewrite(MachineInstr &MI) {
  if (MI.isCopy()) {
    Register Dst = MI.getOperand(0).getReg(), Src = MI.getOperand(1).getReg();
    if (Dst == Src)
      return Erase;
    // Both registers must be predicates for this path; a copy between a predicate and another
    // class goes to copyPhysReg.
    if (ZGPU::PredRCRegClass.contains(Dst, Src))
      return lowerPredicateMove(MI, Dst, Src);
    TII->copyPhysReg(*MI.getParent(), MI, MI.getDebugLoc(), Dst, Src, false);
    return Erase;
  }
  if (LDSTInstrInfo::isLoadStore(MI) && ZGPUInstrInfo::mayAccessPrivateMemory(MI) &&
      LDSTInstrInfo::getNumComponents(MI) > 1)
    applyPerFiberWaveSize(*TM, MF->getFunction());
  checkVectors(MI);
  if (!MI.isDebugInstr() && ZGPUInstrInfo::isTriviallyDead(MI, /*IgnoreKills=*/false)) {
    // MI may have been the last reader of a0, in which case the write of a0 has lost its purpose.
    // The flag is never taken back during the function, as the write can only be judged after all
    // blocks are rewritten.
    AddressLostReader |= MI.readsRegister(ZGPU::HW_A0);
    return Erase;
  }

  unsigned Opcode = MI.getOpcode();
  if (ZGPUInstrInfo::isInsertOpcode(Opcode))
    return lowerInsert(MI);
  switch (Opcode) {
  case ZGPU::PREDMOVE:
    return lowerPredicateMove(MI, MI.getOperand(0).getReg(), MI.getOperand(1).getReg());
  case ZGPU::PREDMULTIMOVE:
    return lowerPredicateMultiMove(MI);
  case ZGPU::PREDSPILLLOAD:
  case ZGPU::PREDSPILLSTORE:
    return lowerPredicateSpill(MI);
  case ZGPU::IFAKEMOVri:
  case ZGPU::IFAKEMOV2ri:
  case ZGPU::IFAKEMOV3ri:
  case ZGPU::IFAKEMOV4ri:
    // Tells in which register a symbol arrives. The key stands behind the results.
    TM->Symbols.setHwRegIfUnsetByVReg(MI.getOperand(MI.getNumExplicitDefs()).getImm(),
                                      ZGPU::toStableReg(MI.getOperand(0).getReg()));
    return Keep;
  case ZGPU::PSEUDO_BRCSTACTIVE16:
  case ZGPU::PSEUDO_BRCSTACTIVE16i:
  case ZGPU::PSEUDO_BRCSTACTIVE32:
  case ZGPU::PSEUDO_BRCSTACTIVE32i:
    return lowerBroadcast(MI);
  case ZGPU::RAY_INTERSECTION:
    initializeEarlyResults(MI);
    return Keep;
  case ZGPU::VECTORr: {
    if (MI.getNumExplicitOperands() < 18 || MI.getOperand(17).getImm() != ZGPU::SCALErrr)
      return Keep;
    MachineInstrBuilder Scale = build(MI, ZGPU::SCALErrr, MI.getOperand(0).getReg());
    for (unsigned Source : {4, 8, 12})
      Scale.addReg(MI.getOperand(Source).getReg());
    // The repeat count holds the runs after the first one, so three results need a 2.
    Scale.addImm(Mod::ComponentX | Mod::RepeatCount.put(2));
    nameRepeatedResults(Scale, MI, 3);
    return Erase;
  }
  case ZGPU::VBARY: {
    uint64_t Word = ZGPUInstrInfo::getInstrModifiers(MI);
    // Four results give a repeat count of 3. The increment bit of the old word is cleared first,
    // so that only the comparison below decides about it.
    Word = Mod::RepeatCount.with(Word & ~Mod::Source0Increments, MI.getOperand(10).getImm() - 1);
    // Equal immediates mean that the repeats share their first source; different ones mean that it
    // counts up with each run.
    if (MI.getOperand(4).getImm() != MI.getOperand(5).getImm())
      Word |= Mod::Source0Increments;
    MachineInstrBuilder Interpolation = build(MI, ZGPU::BARYi, MI.getOperand(0).getReg())
                                            .addImm(0)
                                            .addReg(MI.getOperand(8).getReg())
                                            .addReg(MI.getOperand(9).getReg())
                                            .addImm(Word);
    nameRepeatedResults(Interpolation, MI, MI.getOperand(10).getImm());
    return Erase;
  }
  case ZGPU::GETLODi:
  case ZGPU::GETLODr: {
    // Each result that is read sets its bit. With two results of which the first is dead, the mask
    // becomes 2, and the first result is replaced by the null register so that no real register is
    // named for it.
    unsigned Mask = 0;
    for (unsigned I = 0; I < MI.getNumExplicitDefs(); ++I) {
      MachineOperand &Result = MI.getOperand(I);
      if (Result.isDead() || ZGPURegisterInfo::isNullRegister(Result.getReg()))
        Result.setReg(ZGPU::HW_NULL0);
      else
        Mask |= 1 << I;
    }
    ZGPUInstrInfo::setInstrModifiers(
        MI, Mod::Components.with(ZGPUInstrInfo::getInstrModifiers(MI), Mask));
    return Keep;
  }
  }
  if (ZGPUInstrInfo::isUSHFL(MI)) {
    buildShuffleDefault(MI);
    return Keep;
  }
  // rewriteMove collects the moves into outputs for handleMovsToOregs, which runs only when the
  // outputs aren't fixed. This choice must therefore agree with the one in runOnMachineFunction.
  if (ZGPUInstrInfo::isMovInstruction(MI))
    return IsFixedMode ? rewriteFixedMove(MI) : rewriteMove(MI);
  // IBARY has to survive until the walk is over, because convertInterpolations and
  // delayInterpolations search for it.
  if (ZGPUInstrInfo::isPseudoInstruction(MI) && !MI.isDebugInstr() && Opcode != ZGPU::IBARY &&
      Opcode != ZGPU::ICONST && Opcode != ZGPU::ITEX && Opcode != ZGPU::ITEXMUL)
    return lowerPseudo(MI);
  return Keep;
}

/// Also when the move is part of a vector that is read through a0, and so never dead.
static bool isMoveToItself(MachineInstr &MI) {
  // The Keep bit is taken off only while isSimpleRegCopy looks at the move, and then put back,
  // since a move between different registers stays in the code and still needs it.
  const uint64_t Word = ZGPUInstrInfo::getInstrModifiers(MI);
  ZGPUInstrInfo::setInstrModifiers(MI, Word & ~Mod::Keep);
  const bool IsCopy = ZGPUInstrInfo::isSimpleRegCopy(MI);
  ZGPUInstrInfo::setInstrModifiers(MI, Word);
  return IsCopy && MI.getOperand(0).getReg() == MI.getOperand(1).getReg();
}

ZGPURegRewriter::Outcome ZGPURegRewriter::rewriteMove(MachineInstr &MI) {
  MachineBasicBlock &MBB = *MI.getParent();
  if (MI.getOpcode() == ZGPU::ZEROINIT_HIREG) {
    Register Dst = MI.getOperand(0).getReg(), High = MI.getOperand(1).getReg();
    bool IsFull = TRI->getPhysRegClass(Dst) == FGPRC;
    assert(TRI->getRegSizeInBits(*TRI->getPhysRegClass(Dst)) ==
               TRI->getRegSizeInBits(*TRI->getPhysRegClass(MI.getOperand(2).getReg())) &&
           " destination and source should be of same type");
    TII->buildHWRegMove(MBB, MI, Dst, MI.getOperand(2), IsFull ? ZGPU::IMOVrr : ZGPU::HIMOVrr);
    // This move takes an immediate, so it doesn't matter that the first one has already
    // overwritten Dst.
    TII->buildHWRegMove(MBB, MI, High, MI.getOperand(3), IsFull ? ZGPU::IMOVri : ZGPU::HIMOVri);
    return Erase;
  }

  if (MI.getOpcode() == ZGPU::READ_REG) {
    // Operand 2 carries the opcode of the move to build.
    TII->buildHWRegMove(MBB, MI, MI.getOperand(0).getReg(), MI.getOperand(1),
                        MI.getOperand(2).getImm());
    return Erase;
  }
  if (MI.getOpcode() == ZGPU::WRITE_REG) {
    // Two kinds write uniform registers.
    Register Dst = MI.getOperand(0).getReg();
    int64_t Kind = MI.getOperand(3).getImm();
    if (Kind == 19 || Kind == 21)
      assert(ZGPURegisterInfo::isUGPRRegisterClass(TRI->getPhysRegClass(Dst)) &&
             "WRITE_REG UGPR spill to GPR is not supported.");
    TII->buildHWRegMove(MBB, MI, Dst, MI.getOperand(1), MI.getOperand(2).getImm());
    return Erase;
  }
  // This must come before multi copies are lowered and moves to themselves are dropped:
  // handleMovsToOregs wants to see the moves into outputs whole, and does both itself for those
  // that remain. OutputMoves holds pointers, so the instructions have to stay in place until then.
  if (ZGPUInstrInfo::getInstrModifiers(MI) & Mod::IntoOutput) {
    OutputMoves.insert(&MI);
    return Keep;
  }
  if (ZGPUInstrInfo::isMultiCopy(MI)) {
    lowerMultiCopy(MI);
    return Erase;
  }
  return isMoveToItself(MI) ? Erase : Keep;
}

//===----------------------------------------------------------------------===//
// Vectors
//===----------------------------------------------------------------------===//

/// Texture and memory instructions name only the first register of a vector. An allocation that
/// tore one apart must not get through.
void ZGPURegRewriter::checkVectors(const MachineInstr &MI) const {
  bool NamesVectors =
      TEXInstrInfo::isTexture(MI) || LDSTInstrInfo::isLDIB(MI) || LDSTInstrInfo::isSTIB(MI) ||
      LDSTInstrInfo::isSTGB(MI) || LDSTInstrInfo::isLDGB(MI) || LDSTInstrInfo::isLDC(MI) ||
      ZGPUInstrInfo::isImageWriteInstruction(MI) || LDSTInstrInfo::isBufferAtomic(MI);
  if (!NamesVectors || (Opts->EnableAliasTP && ZGPUInstrInfo::hasUniformRegPrecision(MI)))
    return;

  // The first GPR that isn't a dead result starts the row, and whatever stands before it is
  // skipped. From there each register must be one above the last: r4, r5, r6 passes and r4, r6
  // fails. A register that repeats the first or the previous one, or an operand that is no GPR,
  // ends the check of this group.
  auto CheckGroup = [&](ZGPUTDOprnd Group) {
    Register First, Previous;
    for (unsigned I = Group.First; !Group.isAbsent() && I < Group.End; ++I) {
      const MachineOperand &MO = MI.getOperand(I);
      if (!MO.isReg())
        return;
      bool IsGPR =
          MO.getReg() && ZGPURegisterInfo::isAnyGPRRegisterClass(TRI->getPhysRegClass(MO.getReg()));
      if (!First) {
        if (IsGPR && !(MO.isDef() && MO.isDead()))
          First = Previous = MO.getReg();
        continue;
      }
      if (!IsGPR || MO.getReg() == First || MO.getReg() == Previous)
        return;
      assert(MO.getReg() == Previous + 1 && "Broken vector found!!");
      Previous = MO.getReg();
    }
  };
  unsigned Opcode = MI.getOpcode();
  for (unsigned I = 0; I < ZGPUInstrInfo::getNumISADstOpds(Opcode); ++I)
    CheckGroup(ZGPUInstrInfo::getDstOprnd(MI, I));
  for (unsigned I = 0; I < ZGPUInstrInfo::getNumISASrcOpds(Opcode); ++I)
    CheckGroup(ZGPUInstrInfo::getSrcOprnd(MI, I));
}

//===----------------------------------------------------------------------===//
// Uniform and constant sources
//===----------------------------------------------------------------------===//

/// Instructions with two sources take one uniform register or constant, elementary functions none,
/// and only uniform sources give a uniform result. What doesn't fit goes through a temporary.
void ZGPURegRewriter::legalizeUniformSources(MachineInstr &MI) {
  bool IsEFU = ZGPUInstrInfo::isEFUInstruction(MI);
  if ((!IsEFU && ZGPUInstrInfo::getInstrClass(MI.getOpcode()) != ZGPU::ZIC_ALU2) ||
      ZGPUInstrInfo::isRelativeAddressing(MI) || !MI.getOperand(0).isReg())
    return;
  auto IsUGPR = [&](Register Reg) {
    return ZGPURegisterInfo::isUGPRRegisterClass(TRI->getPhysRegClass(Reg));
  };
  unsigned Uniform = 0, Others = 0;
  // Constants count as uniform, while immediates and absent registers count as neither. A uniform
  // register with a constant gives Uniform = 2 and Others = 0.
  for (const MachineOperand &MO : drop_begin(MI.explicit_operands()))
    if (MO.isReg() && MO.getReg())
      ++(IsUGPR(MO.getReg()) || ZGPU::isConstReg(MO.getReg()) ? Uniform : Others);

  MachineBasicBlock &MBB = *MI.getParent();
  MachineOperand &Result = MI.getOperand(0), &Source = MI.getOperand(1);
  bool NoHalfTemp = TempIsFull && Opts->DisableReserveHalfRegister;
  if (!IsUGPR(Result.getReg())) {
    // A predicate that is marked as uniform is itself a uniform result, so its sources may all
    // stay uniform.
    bool StaysUniform = ZGPU::PredRCRegClass.contains(Result.getReg()) &&
                        ZGPUInstrInfo::getInstrModifiers(MI) & Mod::UniformPredicate;
    // Moving the first source is enough: of two uniform sources one remains, which is allowed.
    bool MustMove = Uniform >= 2 || (IsEFU && Source.isReg() && IsUGPR(Source.getReg()));
    if (!MustMove || StaysUniform || !Source.isReg())
      return;
    bool ReadsHalf = ZGPUInstrInfo::isHalfPrecisionSrc(MI, 0);
    Register Temp = ReadsHalf ? ZGPU::HW_TREG16 : ZGPU::HW_TREG32;
    // Without HW_TREG16 the result register serves as the temporary, as MI overwrites it anyway.
    // It is written before MI reads its sources, so it must be neither of them, and it must be a
    // half register.
    if (ReadsHalf && NoHalfTemp) {
      Temp = Result.getReg();
      assert(ZGPURegisterInfo::isHalfPrecisionRegisterClass(TRI->getPhysRegClass(Temp)) &&
             Temp != Source.getReg() &&
             !(MI.getOperand(2).isReg() && MI.getOperand(2).getReg() == Temp) &&
             "We cannot use HW_TREG16 when DisableReserveHalfRegister");
    }
    bool IsHalf =
        ZGPURegisterInfo::isHalfPrecisionRegisterClass(TRI->getPhysRegClass(Source.getReg()));
    // The temporary has the width that MI reads. If the source register has the other width, a
    // plain move won't do and the value is converted on the way.
    if (IsHalf != ReadsHalf) {
      // The pair of types belongs to the same kind of numbers as the instruction's own.
      unsigned Kind = ZGPU::getFlagsField(MI.getDesc().TSFlags, 14, 3) & ~1u;
      // The high byte is the type of the source register and the low byte the type MI reads;
      // within a pair the even number is the half type and the odd one the full type. With Kind =
      // 2, a full register read as half gives 3 << 8 | 2, which is 0x302.
      build(MI, ZGPU::CVTr, Temp)
          .addReg(Source.getReg())
          .addImm((Kind + !IsHalf) << 8 | (Kind + !ReadsHalf))
          .addImm(0);
    } else {
      build(MI, IsHalf ? ZGPU::HIMOVrr : ZGPU::IMOVrr, Temp)
          .addReg(Source.getReg())
          .addImm(Mod::ComponentX);
    }
    Source.setReg(Temp);
    return;
  }

  // Without a source from a general register the uniform result can stay as it is.
  if (!Others)
    return;
  bool IsHalf =
      ZGPURegisterInfo::isHalfPrecisionRegisterClass(TRI->getPhysRegClass(Result.getReg()));
  Register Temp = IsHalf ? ZGPU::HW_TREG16 : ZGPU::HW_TREG32;
  if (IsHalf && NoHalfTemp) {
    // A half register whose value ends at MI can carry the result: MI reads it before it writes,
    // and nobody needs the old value afterwards.
    auto IsFree = [&](const MachineOperand &MO) {
      return MO.isReg() && MO.isKill() && TRI->getPhysRegClass(MO.getReg()) == HGPRC;
    };
    if (IsFree(Source)) {
      Temp = Source.getReg();
    } else if (IsFree(MI.getOperand(2))) {
      Temp = MI.getOperand(2).getReg();
    } else {
      if (!Scavenger)
        Scavenger = std::make_unique<RegScavenger>();
      // The scavenger follows the block from its start and is moved on to MI, so it is set up
      // again only when the block changes. start clears ScavengedBlock, so a block of an earlier
      // function can't be mistaken for this one.
      if (ScavengedBlock != &MBB)
        Scavenger->enterBasicBlock(MBB);
      ScavengedBlock = &MBB;
      Scavenger->forward(MI);
      Temp = Scavenger->scavengeRegister(HGPRC, MI, 0);
    }
  }
  // Dst is read before the operand is redirected. MI then writes the temporary, and the move
  // behind it brings the value into the uniform register.
  Register Dst = Result.getReg();
  Result.setReg(Temp);
  BuildMI(MBB, std::next(MI.getIterator()), MI.getDebugLoc(),
          TII->get(IsHalf ? ZGPU::HIMOVrr : ZGPU::IMOVrr), Dst)
      .addReg(Temp, RegState::Kill)
      .addImm(Mod::ComponentX);
}

//===----------------------------------------------------------------------===//
// Interpolations
//===----------------------------------------------------------------------===//

/// An instruction of the shader instead of an interpolation that starts before it.
void ZGPURegRewriter::interpolateAt(MachineBasicBlock &MBB, MachineBasicBlock::iterator At,
                                    MachineInstr &MI) {
  // The two results lie in neighbouring slots and have modifiers of their own: with slot 4, result
  // 0 reads slot 4 with operand 6, and result 1 reads slot 5 with operand 7.
  auto Interpolate = [&](unsigned Result, int64_t Slot, unsigned Modifiers) {
    BuildMI(MBB, At, MI.getDebugLoc(), TII->get(ZGPU::BARYi), MI.getOperand(Result).getReg())
        .addImm(Slot)
        .addReg(MI.getOperand(2).getReg())
        .addReg(MI.getOperand(3).getReg())
        .addImm(MI.getOperand(Modifiers).getImm());
  };
  const int64_t Slot = MI.getOperand(4).getImm();
  // The first result may take the place of a coordinate.
  const bool IsSecondFirst = MI.readsRegister(MI.getOperand(0).getReg());
  // With r2 as first result and r2, r3 as coordinates, writing r2 first would spoil the coordinate
  // for the second result, so the second one is computed before it.
  if (!IsSecondFirst)
    Interpolate(0, Slot, 6);
  // HW_NULL1 stands for a second result that nobody wants.
  if (MI.getOperand(1).getReg() != ZGPU::HW_NULL1)
    Interpolate(1, Slot + 1, 7);
  if (IsSecondFirst)
    Interpolate(0, Slot, 6);
  MI.eraseFromParent();
  assert(TM->Initial.ITexCount > 0 && "Cannot subtract from non-positive ITexCount");
  // An IBARY counts once, whether it had one result or two.
  --TM->Initial.ITexCount;
}

/// With few registers, an earlier interpolation may have had the same one. Both would be done
/// before the shader, so the later one waits for its place.
void ZGPURegRewriter::delayInterpolations(MachineBasicBlock &Entry) {
  SmallVector<Register, 16> Results;
  for (MachineInstr &MI : make_early_inc_range(Entry)) {
    if (MI.getOpcode() != ZGPU::IBARY)
      continue;
    const Register Own[] = {MI.getOperand(0).getReg(), MI.getOperand(1).getReg()};
    // HW_NULL1 may turn up in many interpolations without being a conflict. A delayed
    // interpolation is built exactly where its IBARY stood.
    if (is_contained(Results, Own[0]) ||
        (Own[1] != ZGPU::HW_NULL1 && is_contained(Results, Own[1])))
      interpolateAt(Entry, MI, MI);
    // Own is a copy of the registers, as MI may be gone by now. Delayed results are recorded too,
    // so a third user of the same register also waits.
    Results.append(std::begin(Own), std::end(Own));
  }
}

/// Where interpolations can't start before the shader, they are its first real instructions.
void ZGPURegRewriter::convertInterpolations(MachineBasicBlock &MBB) {
  if (all_of(MBB, [](const MachineInstr &MI) {
        return MI.getOpcode() == ZGPU::IBARY || MI.getOpcode() == ZGPU::END;
      }))
    return;
  for (MachineInstr &MI : make_early_inc_range(MBB)) {
    if (MI.getOpcode() != ZGPU::IBARY)
      continue;
    MachineBasicBlock &Entry = MF->front();
    // MI may come from a later block, but its replacement goes into the entry block. Pseudo
    // instructions at the top are passed over unless they read one of the results, which must be
    // there before them.
    auto At = std::find_if(Entry.begin(), Entry.end(), [&](const MachineInstr &Other) {
      return !ZGPUInstrInfo::isPseudoInstruction(Other) ||
             Other.readsRegister(MI.getOperand(0).getReg()) ||
             Other.readsRegister(MI.getOperand(1).getReg());
    });
    interpolateAt(Entry, At, MI);
  }
}

} // namespace zgpu
