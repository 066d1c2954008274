/*
 * Works out how widely the fibers agree on registers, instructions and blocks, on a scale that
 * rises from Divergent over Guarded and PerWave to PerShader. compute() first settles the blocks
 * that lie on every way to an exit, then walks the instructions if propagation is on. Questions
 * run backwards: an instruction asks its sources and its block, a block the branches that lead to
 * it, a branch its condition. Answers are kept and can only fall afterwards, so the blocks must be
 * settled before the first question. Active stops questions that come round to their start.
 */
#include "Backend/Uniform/UniformityLevels.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Uniform/PromotionOptions.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

static bool isNumber(const MachineOperand &Op) { return Op.isImm() || Op.isFPImm(); }

// The tables get their size here, from the virtual registers and block numbers of this moment. A
// register or block number made later has no slot in them.
UniformityLevels::UniformityLevels(MachineFunction &MF, const MachineLoopInfo *Loops,
                                   unsigned DeepestLoop, const DenseSet<Register> &Indexed)
    : MF(MF), MRI(MF.getRegInfo()), Loops(Loops), DeepestLoop(DeepestLoop), Indexed(Indexed),
      RegLevels(MRI.getNumVirtRegs(), Unknown), BlockLevels(MF.getNumBlockIDs(), Unknown) {
  if (!PromotionOption::RecomputeUniformity)
    seedFromSelection();
}

/// Instruction selection knew the levels of IR values, and left notes.
void UniformityLevels::seedFromSelection() {
  for (unsigned I = 0; I != RegLevels.size(); ++I) {
    const Register Reg = Register::index2VirtReg(I);
    const Level Noted = Level(ZGPURI::getVRegUniformity(MF, Reg));
    // A note of Divergent counts like no note. The register stays Unknown, so propagation may
    // still find a better level.
    if (Noted == Divergent)
      continue;
    NumUniform += lowerRegLevel(Reg, Noted);
    if (const MachineInstr *Definition = MRI.getVRegDef(Reg))
      lowerLevel(*Definition, Noted);
  }
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineInstr &MI : MBB) {
      const Level Noted = Level(Mod::Uniformity.get(ZGPUInstrInfo::getInstrModifiers(MI)));
      if (Noted == Divergent || !ZGPUInstrInfo::getNumExplicitOpsWithoutMods(MI))
        continue;
      // Both kinds of notes count, and the lower wins: a register noted PerShader whose
      // instruction is noted PerWave ends as PerWave, and so does the instruction.
      lowerLevel(MI, Noted);
      for (const MachineOperand &Def : MI.defs())
        if (Def.getReg().isVirtual())
          lowerRegLevel(Def.getReg(), Noted);
    }
}

void UniformityLevels::compute(MachineDominatorTree &Dominators) {
  if (Loops)
    for (const MachineLoop *Loop : *Loops)
      markLateLoopBlocks(*Loop);
  SmallVector<const MachineBasicBlock *, 4> Exits;
  for (const MachineBasicBlock &MBB : MF)
    if (MBB.succ_empty())
      Exits.push_back(&MBB);
  // If A branches to B or C and both go on to the exit D, only A and D dominate D and get
  // PerShader. B and C must wait for the branch in A.
  for (const MachineBasicBlock &MBB : MF)
    if (Exits.empty() ||
        (!(Loops && Loops->getLoopFor(&MBB)) && all_of(Exits, [&](const MachineBasicBlock *Exit) {
          return Dominators.dominates(&MBB, Exit);
        })))
      lowerLevel(MBB, PerShader);
  if (PromotionOption::PropagateUniformity)
    for (const MachineBasicBlock &MBB : MF)
      propagateBlock(MBB);
}

void UniformityLevels::markLateLoopBlocks(const MachineLoop &Loop) {
  for (const MachineLoop *Inner : Loop)
    markLateLoopBlocks(*Inner);
  assert(Loop.getHeader() && "no loop header");
  // In a loop of blocks 2 to 7 with latches 4 and 7, FirstLatch is 4, and 5, 6 and 7 are late:
  // fibers that went back from 4 skipped them in that round. This needs block numbers that follow
  // the layout.
  int FirstLatch = INT_MAX;
  for (const MachineBasicBlock *Latch : Loop.getHeader()->predecessors())
    if (Loop.contains(Latch))
      FirstLatch = std::min(FirstLatch, Latch->getNumber());
  for (const MachineBasicBlock *MBB : Loop.blocks())
    if (MBB->getNumber() > FirstLatch)
      LateLoopBlocks.insert(MBB);
}

/// What a value of a loop depends on may only get its level further down.
void UniformityLevels::propagateBlock(const MachineBasicBlock &MBB) {
  unsigned Before;
  do {
    // The count grows only when a register or a branch gets its first level and that is above
    // Divergent. Each can do so once, so the rounds come to an end.
    Before = NumUniform;
    for (const MachineInstr &MI : MBB)
      getInstrLevel(MI);
  } while (NumUniform != Before);
}

//===----------------------------------------------------------------------===//
// The levels themselves
//===----------------------------------------------------------------------===//

bool UniformityLevels::lowerRegLevel(Register Reg, Level New) {
  Level &Old = RegLevels[Register::virtReg2Index(Reg)];
  // Unknown is no level to compare with, so the first one is taken as it is. The result tells
  // callers whether it was the first, which keeps them from counting a register twice.
  const bool IsNew = Old == Unknown;
  Old = IsNew ? New : std::min(Old, New);
  return IsNew;
}

UniformityLevels::Level UniformityLevels::lowerLevel(const MachineInstr &MI, Level New) {
  Level &Kept = InstrLevels.try_emplace(&MI, New).first->second;
  return Kept = std::min(Kept, New);
}

UniformityLevels::Level UniformityLevels::lowerLevel(const MachineBasicBlock &MBB, Level New) {
  Level &Kept = BlockLevels[MBB.getNumber()];
  return Kept = Kept == Unknown ? New : std::min(Kept, New);
}

//===----------------------------------------------------------------------===//
// Registers and instructions
//===----------------------------------------------------------------------===//

UniformityLevels::Level UniformityLevels::getRegLevel(Register Reg) {
  assert(!Reg.isPhysical() && "bad register class");
  if (const Level Known = RegLevels[Register::virtReg2Index(Reg)]; Known != Unknown)
    return Known;
  if (!PromotionOption::PropagateUniformity)
    return Divergent;
  const MachineInstr *Definition = MRI.getVRegDef(Reg);
  if (Definition && !ZGPURegisterInfo::isUGPRRegisterClass(MRI.getRegClass(Reg)))
    return getInstrLevel(*Definition);
  // A uniform register has one value for the whole wave, so its class alone gives PerWave,
  // whatever its sources are.
  const Level New = Definition ? PerWave : Divergent;
  lowerRegLevel(Reg, New);
  return New;
}

/// Loads that give all fibers the same single value. Others read what each fiber asks for, or
/// memory that somebody may have changed since.
static bool mayLoadUniform(const MachineInstr &MI) {
  if (LDSTInstrInfo::isLDC(MI))
    return true;
  const bool IsMarked =
      LDSTInstrInfo::isLDIB(MI) && ZGPUInstrInfo::getInstrModifiers(MI) & Mod::SharedLoad;
  // Only the first result may be a real register here. A load that fills two is refused even if
  // all fibers ask for the same address.
  return (IsMarked || TEXInstrInfo::isISAMInst(MI)) &&
         all_of(drop_begin(MI.defs()), [](const MachineOperand &Def) {
           return ZGPURegisterInfo::isNullRegister(Def.getReg());
         });
}

// A yes only lets the sources and the block decide. A no makes the instruction Divergent for good.
static bool mayBeUniform(const MachineInstr &MI) {
  if (MI.isCopy() || MI.isPHI() || MI.getOpcode() == ZGPU::EXTRACT_HALFREG)
    return true;
  using namespace ZGPU::Family;
// Each NEVER_UNIFORM entry of the included list becomes one more "|| isFamily(...)" of the
// condition below, which is why the closing bracket stands alone after the include.
#define NEVER_UNIFORM(Name) || isFamily(MI, Name)
  if (ZGPUInstrInfo::isRelativeAddressing(MI) || ZGPUInstrInfo::hasLocalMemoryOperand(MI)
#include "Backend/Uniform/UniformityRules.def"
  )
    return false;
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_FLOW:
  case ZGPU::ZIC_MOV:
  case ZGPU::ZIC_ALU2:
  case ZGPU::ZIC_ALU3:
  case ZGPU::ZIC_EFU:
    return !MI.isInlineAsm();
  case ZGPU::ZIC_TEX:
  case ZGPU::ZIC_LDST:
    return mayLoadUniform(MI);
  default:
    return false;
  }
}

static bool isConstant(const MachineInstr &MI, const MachineOperand &Op) {
  return isNumber(Op) ||
         (Op.isReg() && Op.getReg() &&
          ZGPURegisterInfo::isConstRegisterClass(ZGPUInstrInfo::getRegClassOfReg(MI, Op.getReg())));
}

/// The branch in front of a jump that takes what it leaves.
static const MachineInstr *getConditionOfJump(const MachineInstr &MI) {
  // With a conditional branch to A and then a jump to B, those who reach the jump are the ones
  // that the branch left over. One condition decides both ways, so getInstrLevel gives the jump
  // the level of the branch.
  if ((MI.getOpcode() != ZGPU::JUMP && MI.getOpcode() != ZGPU::JUMP_IMM) ||
      MI.getParent()->succ_size() < 2)
    return nullptr;
  const MachineInstr *Before = MI.getPrevNode();
  return Before && FLOWInstrInfo::isConditionalBranch(*Before) ? Before : nullptr;
}

UniformityLevels::Level UniformityLevels::getInstrLevel(const MachineInstr &MI) {
  auto Known = InstrLevels.find(&MI);
  if (Known != InstrLevels.end())
    return Known->second;
  // A value asks its block, the block a branch, and the branch perhaps this same value. That inner
  // question gets Divergent, which isn't recorded for MI, because the outer call is still working
  // on its level.
  if (Active.count(&MI) || !PromotionOption::PropagateUniformity)
    return Divergent;
  if (!mayBeUniform(MI))
    return lowerLevel(MI, Divergent);
  if (MI.isPHI())
    return lowerLevel(MI, getPHILevel(MI));
  if (const MachineInstr *Condition = getConditionOfJump(MI))
    return lowerLevel(MI, getInstrLevel(*Condition));

  const bool IsMove = MI.isCopy() || ZGPUInstrInfo::isMovInstruction(MI);
  if (IsMove && MI.getNumExplicitDefs() == 1 && MI.getOperand(0).getReg().isVirtual() &&
      isConstant(MI, MI.getOperand(1))) {
    // A constant is the same for whoever runs the move, so the block isn't asked.
    // computeInstrLevel would pull the result down to Guarded in a Guarded block.
    lowerRegLevel(MI.getOperand(0).getReg(), PerShader);
    return lowerLevel(MI, PerShader);
  }
  Active.insert(&MI);
  const Level Result = computeInstrLevel(MI);
  Active.erase(&MI);
  return Result;
}

/// The lowest level of what MI reads.
UniformityLevels::Level UniformityLevels::getSourceLevel(const MachineInstr &MI, bool &HasSources) {
  Level Lowest = PerShader;
  for (const MachineOperand &Op : MI.operands()) {
    if (isNumber(Op) || Op.isMBB() || (Op.isReg() && (!Op.getReg() || Op.isDef())))
      continue;
    if (Op.isReg() && Op.getReg().isPhysical() &&
        (ZGPURegisterInfo::isNullRegister(Op.getReg()) || isConstant(MI, Op)))
      continue;
    HasSources = true;
    // What isn't recognised below stays Divergent, such as a physical register read outside the
    // first block. Only copies in the first block may take a physical uniform register as PerWave.
    Level Source = Divergent;
    if (Op.isReg() && Op.getReg().isVirtual())
      Source = getRegLevel(Op.getReg());
    else if (Op.isReg() && MI.isCopy() && MI.getParent() == &MF.front() &&
             ZGPURegisterInfo::isUGPRRegisterClass(ZGPURegisterInfo::getPhysRegClass(Op.getReg())))
      Source = PerWave;
    Lowest = std::min(Lowest, Source);
  }
  return Lowest;
}

UniformityLevels::Level UniformityLevels::computeInstrLevel(const MachineInstr &MI) {
  const Level Noted = Level(Mod::Uniformity.get(ZGPUInstrInfo::getInstrModifiers(MI)));
  const bool IsNoted = !PromotionOption::RecomputeUniformity && Noted != Divergent;
  bool HasSources = false;
  const Level Source = IsNoted ? PerShader : getSourceLevel(MI, HasSources);
  const Level Block = getBlockLevel(*MI.getParent());

  // PerShader sources in a Guarded block give Guarded. A note is taken as it stands, without
  // regard to sources or block.
  Level Result = IsNoted ? Noted : std::min(Block, Source);
  for (const MachineOperand &Def : MI.defs()) {
    const Register Reg = Def.getReg();
    // For a uniform register as result the block alone decides, even if the sources are Divergent.
    // This returns without recording a level for MI, so it is worked out again at the next
    // question.
    if (Reg.isVirtual() && !Indexed.count(Reg) &&
        ZGPURegisterInfo::isUGPRRegisterClass(MRI.getRegClass(Reg)))
      return Block < PerWave ? Guarded : PerWave;
    if (Reg.isPhysical() && !IsNoted && !ZGPURegisterInfo::isNullRegister(Reg) &&
        !isConstant(MI, Def))
      Result = Divergent;
  }

  if (ZGPUInstrInfo::getInstrClass(MI) == ZGPU::ZIC_FLOW) {
    NumUniform += Result != Divergent;
  } else {
    for (const MachineOperand &Def : MI.defs())
      if (Def.getReg().isVirtual() && !Indexed.count(Def.getReg()))
        NumUniform += lowerRegLevel(Def.getReg(), Result) && Result != Divergent;
  }
  return lowerLevel(MI, Result);
}

//===----------------------------------------------------------------------===//
// Blocks
//===----------------------------------------------------------------------===//

/// How widely fibers go this way together; Unknown when that says nothing.
UniformityLevels::Level UniformityLevels::getEdgeLevel(const MachineBasicBlock &From,
                                                       const MachineBasicBlock &To) {
  // This only looks up the level and doesn't compute it, so a block that hasn't been asked about
  // yet gives Unknown, and the caller passes over the edge.
  if (From.succ_size() == 1)
    return BlockLevels[From.getNumber()];
  if (From.empty() || !FLOWInstrInfo::isBranch(From.back()))
    return Unknown;
  const MachineInstr *Branch = &From.back();
  // For "branch to A, jump to B", the way to A is decided by the branch before the jump. For B the
  // jump itself will do, as it takes its level from that branch.
  if (FLOWInstrInfo::getBranchTargetMBB(*Branch) != &To &&
      (Branch->getOpcode() == ZGPU::JUMP || Branch->getOpcode() == ZGPU::JUMP_IMM)) {
    Branch = Branch->getPrevNode();
    assert(Branch && FLOWInstrInfo::isBranch(*Branch) && " MI is not a branch");
  }
  // A Divergent branch only means that some fibers stay away. Those who arrive can still agree on
  // values, so the edge counts as Guarded.
  return std::max(getInstrLevel(*Branch), Guarded);
}

UniformityLevels::Level UniformityLevels::getBlockLevel(const MachineBasicBlock &MBB) {
  // This must stay a reference: the recursion below can write the same slot, and the return at the
  // end reads it again.
  const Level &Known = BlockLevels[MBB.getNumber()];
  if (Known != Unknown)
    return Known;
  if (Active.count(&MBB) || !PromotionOption::PropagateUniformity)
    return Divergent;
  if (&MBB == &MF.front())
    return lowerLevel(MBB, PerShader);
  if (!PromotionOption::RecomputeUniformity)
    for (const MachineInstr &MI : MBB)
      if (unsigned Noted = Mod::Uniformity.get(ZGPUInstrInfo::getInstrModifiers(MI)))
        return lowerLevel(MBB, Level(Noted));

  Active.insert(&MBB);
  // The narrowest edge decides: PerWave and Guarded give Guarded, while PerWave and Unknown give
  // PerWave. If no edge says anything, the block becomes Guarded.
  Level Lowest = Unknown;
  for (const MachineBasicBlock *From : MBB.predecessors()) {
    const Level Edge = getEdgeLevel(*From, MBB);
    if (Edge != Unknown)
      Lowest = Lowest == Unknown ? Edge : std::min(Lowest, Edge);
  }
  Active.erase(&MBB);
  // The counter of a loop may have given the block a level meanwhile.
  return Known > Divergent ? Known : lowerLevel(MBB, std::max(Lowest, Guarded));
}

//===----------------------------------------------------------------------===//
// Counters of loops
//===----------------------------------------------------------------------===//

/// Other PHIs depend on the way that a fiber came.
UniformityLevels::Level UniformityLevels::getPHILevel(const MachineInstr &PHI) {
  constexpr unsigned OperandsOfTwo = 5; // the result, and two values with their blocks
  assert(PHI.isPHI() && "expected a phi");
  if (PHI.getNumExplicitOperands() != OperandsOfTwo ||
      !(PHI.getOperand(1).getReg().isVirtual() || PHI.getOperand(3).getReg().isVirtual()))
    return Divergent;
  Active.insert(&PHI);
  const Level Result = matchInductionVariable(PHI);
  Active.erase(&PHI);
  return Result;
}

/// What the counter holds when the loop begins.
UniformityLevels::Level UniformityLevels::getInductionInitLevel(const MachineInstr &PHI) const {
  const MachineLoop *Loop = Loops ? Loops->getLoopFor(PHI.getParent()) : nullptr;
  if (!Loop ||
      Loop->contains(PHI.getOperand(2).getMBB()) == Loop->contains(PHI.getOperand(4).getMBB()))
    return Divergent;
  // Operands 1 and 3 are the values, 2 and 4 the blocks they come from. If block 2 lies in the
  // loop, value 1 comes from the last round and value 3 is the start.
  const MachineOperand &Start = PHI.getOperand(Loop->contains(PHI.getOperand(2).getMBB()) ? 3 : 1);
  if (isConstant(PHI, Start))
    return PerShader;
  if (!Start.isReg() || !Start.getReg().isVirtual())
    return Divergent;
  // The table is read directly, without computing anything. A start value whose level isn't
  // settled yet counts as Divergent, and the counter is refused.
  return std::max(RegLevels[Register::virtReg2Index(Start.getReg())], Divergent);
}

UniformityLevels::Level UniformityLevels::matchInductionVariable(const MachineInstr &PHI) {
  const MachineBasicBlock &Header = *PHI.getParent();
  const MachineLoop *Loop = Loops ? Loops->getLoopFor(&Header) : nullptr;
  if (!Loop || Loop->getHeader() != &Header)
    return Divergent;
  SmallPtrSet<const MachineBasicBlock *, 4> Entries;
  for (const MachineBasicBlock *From : Header.predecessors())
    if (!Loop->contains(From))
      Entries.insert(From);
  const bool IsSelfLoop = Header.isSuccessor(&Header);
  SmallVector<MachineBasicBlock *, 4> Exits;
  Loop->getExitBlocks(Exits);
  // A block that loops to itself may lie at any depth, other loops only at the deepest level.
  // getExitBlocks lists a block once for each edge that leaves to it, so two ways out to one block
  // count as two.
  if (Entries.size() != 1 || (!IsSelfLoop && Loop->getLoopDepth() != DeepestLoop) ||
      (Loop->getLoopDepth() > 1 && Exits.size() > 1))
    return Divergent;

  constexpr unsigned MostReaders = 2;
  unsigned NumReaders = 0;
  const Register Counter = PHI.getOperand(0).getReg();
  for (const MachineInstr &Reader : MRI.use_nodbg_instructions(Counter))
    if (Loops->getLoopFor(Reader.getParent()) != Loop || Reader.getOpcode() == ZGPU::ISHLri ||
        (!IsSelfLoop && (!isClass(Reader, ZGPU::ZIC_ALU2) || ++NumReaders > MostReaders)))
      return Divergent;
  if (getInductionInitLevel(PHI) == Divergent)
    return Divergent;

  // This is the other operand than the start: the value that comes back from the last round. Only
  // an IADDri directly on the counter is accepted, so a copy in between is enough to refuse it.
  const Register Next = PHI.getOperand(Loop->contains(PHI.getOperand(2).getMBB()) ? 1 : 3).getReg();
  const MachineInstr *Step = Next.isVirtual() ? MRI.getVRegDef(Next) : nullptr;
  if (!Step || Step->getOpcode() != ZGPU::IADDri || Step->getOperand(1).getReg() != Counter)
    return Divergent;
  const MachineLoop *StepLoop = Loops->getLoopFor(Step->getParent());
  for (const MachineInstr &Reader : MRI.use_nodbg_instructions(Next))
    if (Loops->getLoopFor(Reader.getParent()) != StepLoop || (Reader.isPHI() && &Reader != &PHI))
      return Divergent;
  // Nothing has been recorded up to here, so a counter turned down by the limit leaves no levels
  // behind.
  if (++NumInductions >= PromotionOption::MaxLoopIndVar)
    return Divergent;

  lowerLevel(*Step, Guarded);
  lowerRegLevel(Next, Guarded);
  lowerRegLevel(Counter, Guarded);
  // A level that the header has already is kept, since lowerLevel would pull PerWave down to
  // Guarded.
  if (BlockLevels[Header.getNumber()] == Unknown)
    lowerLevel(Header, Guarded);
  return Guarded;
}

} // namespace zgpu
