//===- ZGPUInstrInfo.cpp - Opcodes, and what LLVM's passes ask ------------===//

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Recovery.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include <map>
#include <mutex>

#define GET_INSTRINFO_CTOR_DTOR
#define GET_INSTRINFO_MC_DESC
#include "Backend/Target/Description/ZGPUGenInstrInfo.inc"

using namespace llvm;

//===----------------------------------------------------------------------===//
// Opcode numbers
//===----------------------------------------------------------------------===//

namespace llvm::ZGPU {

//===----------------------------------------------------------------------===//
// Families
//===----------------------------------------------------------------------===//

#define GET_FAMILY_TABLES
#include "Backend/Target/Description/ZGPUGenFamilies.inc"

// Entry 0 of the table belongs to AADDBAs32Mi. A generic opcode has no entry, so it is answered
// before the subtraction.
StringRef getForm(unsigned Opcode) {
  return isGenericOpcode(Opcode) ? "" : OpcodeForms[Opcode - AADDBAs32Mi];
}

// The members of a family lie from its own start up to the start of the next one, so FamilyStarts
// needs one entry more than there are families. The first member with the form wins. The 0 for
// "none" is LLVM's PHI and can't be mistaken for an opcode of this target.
unsigned getOpcode(unsigned Family, StringRef Form) {
  for (unsigned I = FamilyStarts[Family]; I != FamilyStarts[Family + 1]; ++I)
    if (getForm(FamilyMembers[I]) == Form)
      return FamilyMembers[I];
  return 0;
}

} // namespace llvm::ZGPU

namespace zgpu {

// The caller owns the result.
MCInstrInfo *createZGPUMCInstrInfo() {
  auto *Info = new MCInstrInfo;
  InitZGPUMCInstrInfo(Info);
  return Info;
}

// The two opcodes are those that LLVM's passes take for the start and the end of a call sequence.
// RegisterInfo receives this object while it is still being built.
ZGPUInstrInfo::ZGPUInstrInfo()
    : ZGPUGenInstrInfo(ZGPU::ADJCALLSTACKDOWN, ZGPU::ADJCALLSTACKUP), RegisterInfo(*this) {}

// A virtual register counts as a member when the first half of its allocation hint is not zero.
static bool definesGroupMember(const MachineInstr &MI) {
  return any_of(MI.defs(), [&MI](const MachineOperand &MO) {
    return MO.isReg() && MO.getReg().isVirtual() &&
           ZGPURI::getRegAllocationHint(*MI.getMF(), MO.getReg()).first;
  });
}

// Passes that merge equal instructions ask this and then use one result in place of the other. A
// register with a hint is tied to its place in a group, so instructions that define one are never
// called equal, even when LLVM would find them so.
bool ZGPUInstrInfo::produceSameValue(const MachineInstr &A, const MachineInstr &B,
                                     const MachineRegisterInfo *MRI) const {
  return !definesGroupMember(A) && !definesGroupMember(B) &&
         TargetInstrInfo::produceSameValue(A, B, MRI);
}

// A copy of the opcode's descriptor with one flag added. It keeps the opcode number, so tests by
// opcode don't see a difference.
const MCInstrDesc &ZGPUInstrInfo::twin(unsigned Opcode, MCID::Flag Flag) const {
  static std::mutex Lock;
  // Instructions keep references to these descriptors. A std::map doesn't move its entries when
  // others are added, so the references stay good; a container that moves them would break this.
  static std::map<std::pair<unsigned, unsigned>, MCInstrDesc> Twins;
  const HeldLock<std::mutex> Guard(Lock);
  const auto [Twin, IsNew] = Twins.insert({{Opcode, Flag}, get(Opcode)});
  // The flag is written once, under the lock and before the reference is first handed out. Writing
  // it again on later calls would race with readers, who hold no lock.
  if (IsNew) // other threads read the ones that are there
    Twin->second.Flags |= 1ull << Flag;
  return Twin->second;
}

// An END that may stand inside a block. Without the three flags LLVM neither takes it for the end
// of the block nor thinks that control stops there. The copy is made once, on the first call.
const MCInstrDesc &ZGPUInstrInfo::getInnerEnd() const {
  static const MCInstrDesc Desc = [&] {
    MCInstrDesc End = get(ZGPU::END);
    End.Flags &= ~(1ull << MCID::Terminator | 1ull << MCID::Return | 1ull << MCID::Barrier);
    return End;
  }();
  return Desc;
}

const TargetRegisterClass *ZGPUInstrInfo::getRegClass(const MCInstrDesc &Desc, unsigned OpNum,
                                                      const TargetRegisterInfo *TRI,
                                                      const MachineFunction &MF) const {
  // Null means that the descriptor sets no class for the operand. For this target's own opcodes
  // the class must come from elsewhere, such as the virtual register itself.
  if (!ZGPU::isGenericOpcode(Desc.getOpcode()))
    return nullptr;
  return TargetInstrInfo::getRegClass(Desc, OpNum, TRI, MF);
}

// LLVM asks this only for instructions whose descriptor is marked as rematerializable. The answer
// depends on the shader language alone: yes for 7 and for 9 to 14, no for 8 and the others.
bool ZGPUInstrInfo::isReallyTriviallyReMaterializable(const MachineInstr &, AAResults *) const {
  return ShaderLangCode == 7 || (ShaderLangCode >= 9 && ShaderLangCode <= 14);
}

//===----------------------------------------------------------------------===//
// Branches
//===----------------------------------------------------------------------===//

bool FLOWInstrInfo::isConditionalBranch(const MachineInstr &MI) {
  using namespace ZGPU::Family;
  return isFamily(MI, BALL, BANY, BRAA, BRAC, BRANCH, BRAO);
}

// Every kind that passes here must have its target block as the last but one explicit operand,
// because getBranchTargetMBB reads it there without a further check.
bool FLOWInstrInfo::isBranch(const MachineInstr &MI) {
  return isConditionalBranch(MI) || isGetOneOrLast(MI) || isJump(MI) ||
         MI.getOpcode() == ZGPU::SHPS;
}

MachineBasicBlock *FLOWInstrInfo::getBranchTargetMBB(const MachineInstr &MI) {
  return isBranch(MI) ? MI.getOperand(MI.getNumExplicitOperands() - 2).getMBB() : nullptr;
}

/// The branches whose condition LLVM may take apart and put together again. It is a list of
/// operands: the opcode, what stands before the target block, and the modifier word.
static bool isAnalyzableBranch(const MachineInstr &MI) {
  using namespace ZGPU::Family;
  return isFamily(MI, BRAA, BRAC, BRANCH, BRAO, SHPS);
}

// False means that the block's end was understood. TBB alone is a plain jump, TBB with Cond a
// conditional branch that else falls through, and all three a conditional branch followed by a
// jump. When nothing is set, the block falls through. The caller passes the blocks as null and
// Cond empty.
bool ZGPUInstrInfo::analyzeBranch(MachineBasicBlock &MBB, MachineBasicBlock *&TBB,
                                  MachineBasicBlock *&FBB, SmallVectorImpl<MachineOperand> &Cond,
                                  bool) const {
  bool JumpFound = false, CondJumpFound = false;
  for (MachineInstr &MI : reverse(MBB)) {
    if (MI.isDebugInstr())
      continue;
    // Terminators stand together at the end, so the first other instruction ends the search.
    if (!isUnpredicatedTerminator(MI))
      return false;
    // Control never gets past a jump, so whatever was gathered from below it is dropped.
    if (MI.getOpcode() == ZGPU::JUMP) {
      TBB = MI.getOperand(0).getMBB();
      FBB = nullptr;
      Cond.clear();
      JumpFound = true;
      continue;
    }
    // Returns, BALL, BANY and the like can't be expressed in Cond, so the block is reported as not
    // understood.
    if (!isAnalyzableBranch(MI))
      return true;

    assert(!CondJumpFound && "Multiple conditional jumps in a basic block?");
    // The jump found below is where control goes when the condition fails.
    if (JumpFound)
      FBB = TBB;
    TBB = FLOWInstrInfo::getBranchTargetMBB(MI);
    unsigned NumOperands = MI.getNumExplicitOperands();
    Cond.push_back(MachineOperand::CreateImm(MI.getOpcode()));
    // Skips the target block, which is the last but one. A branch with operands a, b, block, word
    // gives Cond = {opcode, a, b, word}; insertBranch and reverseBranchCondition count on these
    // places.
    for (unsigned I = 0; I + 2 < NumOperands; ++I)
      Cond.push_back(MI.getOperand(I));
    Cond.push_back(MI.getOperand(NumOperands - 1));
    CondJumpFound = true;
  }
  return false;
}

// Takes branches off the end until something else stands there. BALL and BANY go as well, though
// analyzeBranch doesn't describe them; the branches of isGetOneOrLast stay.
unsigned ZGPUInstrInfo::removeBranch(MachineBasicBlock &MBB, int *BytesRemoved) const {
  unsigned Count = 0;
  for (;;) {
    auto Last = MBB.getLastNonDebugInstr();
    if (Last == MBB.end() || !(FLOWInstrInfo::isConditionalBranch(*Last) ||
                               FLOWInstrInfo::isJump(*Last) || Last->getOpcode() == ZGPU::SHPS))
      break;
    Last->eraseFromParent();
    ++Count;
  }
  // An instruction takes 8 bytes, so a conditional branch and its jump count as 16.
  if (BytesRemoved)
    *BytesRemoved = 8 * Count;
  return Count;
}

// Cond must have the layout that analyzeBranch gives it. An empty one asks for a plain jump to
// TBB, and a null FBB leaves the other way to fall through.
unsigned ZGPUInstrInfo::insertBranch(MachineBasicBlock &MBB, MachineBasicBlock *TBB,
                                     MachineBasicBlock *FBB, ArrayRef<MachineOperand> Cond,
                                     const DebugLoc &DL, int *BytesAdded) const {
  unsigned Count = 1;
  if (Cond.empty()) {
    BuildMI(&MBB, DL, get(ZGPU::JUMP)).addMBB(TBB).addImm(Mod::ComponentX);
  } else {
    unsigned Opcode = Cond[0].getImm();
    switch (Opcode) {
    case ZGPU::BRAA:
    case ZGPU::BRAC:
    case ZGPU::BRANCH:
    case ZGPU::BRAO:
    case ZGPU::SHPS:
      break;
    default:
      assert(false && "invalid branch opcode");
    }
    auto Branch = BuildMI(&MBB, DL, get(Opcode));
    // The first entry was the opcode and the last is the modifier word. The target goes between
    // the operands and that word: {BRANCH, p, word} becomes BRANCH p, TBB, word.
    for (const MachineOperand &Op : Cond.drop_front().drop_back())
      Branch.add(Op);
    Branch.addMBB(TBB).addImm(Cond.back().getImm());
    if (FBB) {
      BuildMI(&MBB, DL, get(ZGPU::JUMP)).addMBB(FBB).addImm(Mod::ComponentX);
      ++Count;
    }
  }
  if (BytesAdded)
    *BytesAdded = 8 * Count;
  return Count;
}

/// The opposite of a comparison in BRAC, or nothing. Less-than and its opposite are both false for
/// a NaN, so the float comparisons 22, 25, 28 and 31 have none.
static Optional<unsigned> getOppositeComparison(unsigned Code) {
  assert((Code <= 1 || (Code >= 16 && Code <= 31)) && "invalid zcc_constantexpressionopcode");
  // Indexed by the code minus 16, with 0 for "none", which is no valid opposite in this range.
  // Code 20 reads entry 4 and gives 29, and 29 reads entry 13 and gives 20. The table has to stay
  // symmetric like this, so that reversing twice restores the condition.
  static constexpr uint8_t Opposite[] = {18, 19, 16, 17, 29, 30, 0,  26,
                                         27, 0,  23, 24, 0,  20, 21, 0};
  if (Code <= 1)
    return 1 - Code;
  if (!Opposite[Code - 16])
    return None;
  return Opposite[Code - 16];
}

// True means that the condition can't be reversed, and Cond is then unchanged.
bool ZGPUInstrInfo::reverseBranchCondition(SmallVectorImpl<MachineOperand> &Cond) const {
  switch (Cond[0].getImm()) {
  case ZGPU::BRAA: // not (a and b) = not a or not b; the modifier word inverts each one
  case ZGPU::BRAO:
    Cond[0].setImm(Cond[0].getImm() == ZGPU::BRAA ? ZGPU::BRAO : ZGPU::BRAA);
    // These two have two predicates, so the word is entry 3. 0x50 flips bits 4 and 6, one for each
    // predicate.
    Cond[3].setImm(Cond[3].getImm() ^ 0x50);
    return false;
  case ZGPU::BRANCH:
    // With a single predicate the word is entry 2, and only bit 4 is flipped.
    Cond[2].setImm(Cond[2].getImm() ^ 0x10);
    return false;
  case ZGPU::BRAC:
    // Entry 5 is the comparison code, the fifth operand of BRAC. Its modifier word is left alone.
    if (Optional<unsigned> Opposite = getOppositeComparison(Cond[5].getImm())) {
      Cond[5].setImm(*Opposite);
      return false;
    }
    return true;
  default:
    return true;
  }
}

// The counterpart of analyzeBranch for branches that depend on several threads, and like it
// returns false on success. It accepts one such branch followed by a jump, and gives no condition
// back. A block without a terminator at its end also succeeds, with TBB and FBB untouched.
bool ZGPUInstrInfo::analyzeWaveBranch(MachineBasicBlock &MBB, MachineBasicBlock *&TBB,
                                      MachineBasicBlock *&FBB) {
  const TargetInstrInfo &TII = *MBB.getParent()->getSubtarget().getInstrInfo();
  auto Jump = MBB.getLastNonDebugInstr();
  if (Jump == MBB.end() || !TII.isUnpredicatedTerminator(*Jump))
    return false;
  if (!FLOWInstrInfo::isJump(*Jump))
    return true;

  MachineInstr *Branch = nullptr;
  // Goes on to the top of the block, past instructions that are no terminators, so a second
  // terminator anywhere above the jump makes it fail.
  for (MachineInstr &MI : make_range(std::next(Jump.getReverse()), MBB.rend())) {
    if (MI.isBundle() || !TII.isUnpredicatedTerminator(MI))
      continue;
    if (Branch)
      return true;
    Branch = &MI;
  }
  if (!Branch || !(FLOWInstrInfo::isGetOneOrLast(*Branch) || Branch->getOpcode() == ZGPU::BALL ||
                   Branch->getOpcode() == ZGPU::BANY))
    return true;
  FBB = Jump->getOperand(0).getMBB();
  TBB = FLOWInstrInfo::getBranchTargetMBB(*Branch);
  return false;
}

//===----------------------------------------------------------------------===//
// Copies and spills
//===----------------------------------------------------------------------===//

void ZGPUInstrInfo::copyPhysReg(MachineBasicBlock &MBB, MachineBasicBlock::iterator I,
                                const DebugLoc &DL, MCRegister Dst, MCRegister Src,
                                bool KillSrc) const {
  const ZGPURegisterInfo &TRI = RegisterInfo;
  MachineRegisterInfo &MRI = MBB.getParent()->getRegInfo();
  // Despite the parameter types, both virtual and physical registers are handled.
  auto GetClass = [&](Register Reg) {
    return Reg.isVirtual() ? MRI.getRegClass(Reg) : TRI.getPhysRegClass(Reg);
  };
  const RegClass *SrcRC = GetClass(Src), *DstRC = GetClass(Dst);
  auto Holds = [&](const RegClass *RC, MVT Type) { return TRI.isTypeLegalForClass(*RC, Type); };
  auto IsOneOf = [](const RegClass *RC, std::initializer_list<const RegClass *> Set) {
    return is_contained(Set, RC);
  };
  // The classes listed hold a single component; a copy from any other class moves all of them.
  uint64_t Components =
      IsOneOf(SrcRC, {&ZGPU::FullRCRegClass, &ZGPU::FullFRCRegClass, &ZGPU::DPFullRCRegClass,
                      &ZGPU::DPHalfRCRegClass, &ZGPU::FPGPRRCRegClass, &ZGPU::HPGPRRCRegClass,
                      &ZGPU::FullCCRegClass, &ZGPU::HalfCCRegClass, &ZGPU::HalfRCRegClass,
                      &ZGPU::HalfFRCRegClass})
          ? Mod::ComponentX
          : Mod::AllComponents;
  if (SrcRC == &ZGPU::PredRCRegClass) {
    // Only a predicate can take a predicate's place without a comparison.
    if (DstRC == &ZGPU::PredRCRegClass)
      BuildMI(MBB, I, DL, get(ZGPU::PREDMOVE), Dst)
          .addReg(Src, getKillRegState(KillSrc))
          .addImm(Mod::ComponentX);
    return;
  }

  if (DstRC == &ZGPU::PredRCRegClass) {
    const bool IsHalf = Holds(SrcRC, MVT::i16) || SrcRC == &ZGPU::ByteRCRegClass;
    if (!IsHalf && !Holds(SrcRC, MVT::i32))
      return;
    Register From = Src;
    // A constant register is first moved to a general one, which the AND then reads. This makes a
    // virtual register, so such a copy must come while new ones can still be allocated.
    if (TRI.isConstRegisterClass(SrcRC)) {
      auto [Full, Half] = TRI.getRFModeSpecificGPRC(getTargetMachine(*MBB.getParent()));
      From = MRI.createVirtualRegister(IsHalf ? Half : Full);
      BuildMI(MBB, I, DL, get(IsHalf ? ZGPU::HIMOVrr : ZGPU::IMOVrr), From)
          .addReg(Src)
          .addImm(Components);
    }
    // The predicate is set from the lowest bit: 3 gives true, 2 gives false.
    BuildMI(MBB, I, DL, get(IsHalf ? ZGPU::HANDri : ZGPU::ANDri), Dst)
        .addReg(From, getKillRegState(KillSrc))
        .addImm(1)
        .addImm(Components | Mod::PredicateResult);
    return;
  }

  // A move doesn't convert, so none is built between 16-bit and 32-bit classes.
  if ((Holds(SrcRC, MVT::i32) && Holds(DstRC, MVT::i16)) ||
      (Holds(SrcRC, MVT::i16) && Holds(DstRC, MVT::i32)))
    return;
  unsigned Opcode;
  // The widths agree by now, so the source class alone chooses between the full and the half move.
  if (IsOneOf(SrcRC, {&ZGPU::FVGPRRCRegClass, &ZGPU::FullRCRegClass, &ZGPU::DPFullRCRegClass,
                      &ZGPU::FPGPRRCRegClass, &ZGPU::FullCCRegClass, &ZGPU::UGPRCRegClass,
                      &ZGPU::FullFRCRegClass}))
    Opcode = ZGPU::FMOVrr;
  else if (IsOneOf(SrcRC, {&ZGPU::HalfRCRegClass, &ZGPU::HalfFRCRegClass, &ZGPU::HalfCCRegClass,
                           &ZGPU::HUGPRCRegClass, &ZGPU::ByteRCRegClass, &ZGPU::HVGPRRCRegClass,
                           &ZGPU::HPGPRRCRegClass, &ZGPU::DPHalfRCRegClass}))
    Opcode = ZGPU::HFMOVrr;
  else
    llvm_unreachable("no move reads this register class");
  BuildMI(MBB, I, DL, get(Opcode), Dst).addReg(Src, getKillRegState(KillSrc)).addImm(Components);
}

static bool holdsFullValues(const TargetRegisterInfo &TRI, const TargetRegisterClass &RC) {
  return TRI.isTypeLegalForClass(RC, MVT::f32) || TRI.isTypeLegalForClass(RC, MVT::i32);
}

// Only slots that LLVM created for spilling get the spill mark; other stack objects go without.
static uint64_t getStackSlotModifiers(const MachineBasicBlock &MBB, int FrameIndex) {
  bool IsSpill = MBB.getParent()->getFrameInfo().isSpillSlotObjectIndex(FrameIndex);
  return Mod::ComponentX | (IsSpill ? Mod::SpillReload : 0);
}

void ZGPUInstrInfo::storeRegToStackSlot(MachineBasicBlock &MBB, MachineBasicBlock::iterator I,
                                        Register Src, bool IsKill, int FrameIndex,
                                        const RegClass *RC, const TargetRegisterInfo *) const {
  unsigned Opcode = RC == &ZGPU::PredRCRegClass          ? ZGPU::PREDSPILLSTORE
                    : holdsFullValues(RegisterInfo, *RC) ? ZGPU::FSTOREp
                                                         : ZGPU::HFSTOREp;
  // A predicate may go there through a full register.
  MachineFrameInfo &Frame = MBB.getParent()->getFrameInfo();
  constexpr unsigned FullSize = 4;
  // Done before the store is built. A predicate's slot of, say, 1 byte grows to 4 bytes with an
  // alignment of 4; one that is large enough stays as it is.
  if (Opcode == ZGPU::PREDSPILLSTORE && Frame.getObjectSize(FrameIndex) < FullSize) {
    Frame.setObjectSize(FrameIndex, FullSize);
    Frame.setObjectAlignment(FrameIndex, Align(FullSize));
  }
  // The value is operand 2, where isStoreToStackSlot looks for it. The null registers after it are
  // numbered from HW_NULL0, the order in which the printer drops them from a group.
  BuildMI(MBB, I, MBB.findDebugLoc(I), get(Opcode))
      .addFrameIndex(FrameIndex)
      .addImm(0)
      .addReg(Src, getKillRegState(IsKill))
      .addReg(ZGPU::HW_NULL0)
      .addReg(ZGPU::HW_NULL1)
      .addReg(ZGPU::HW_NULL2)
      .addImm(1)
      .addImm(getStackSlotModifiers(MBB, FrameIndex));
}

void ZGPUInstrInfo::loadRegFromStackSlot(MachineBasicBlock &MBB, MachineBasicBlock::iterator I,
                                         Register Dst, int FrameIndex, const RegClass *RC,
                                         const TargetRegisterInfo *) const {
  unsigned Opcode = RC == &ZGPU::PredRCRegClass          ? ZGPU::PREDSPILLLOAD
                    : holdsFullValues(RegisterInfo, *RC) ? ZGPU::FLOADp
                                                         : ZGPU::HFLOADp;
  // A load can't write a uniform register.
  const bool IsUniform = RC == &ZGPU::UGPRCRegClass;
  DebugLoc DL = MBB.findDebugLoc(I);
  // A uniform register is loaded by way of HW_TREG32. The move below must follow directly, since
  // anything between that writes this fixed register would spoil the value.
  BuildMI(MBB, I, DL, get(Opcode), IsUniform ? Register(ZGPU::HW_TREG32) : Dst)
      .addFrameIndex(FrameIndex)
      .addImm(0)
      .addImm(1)
      .addImm(getStackSlotModifiers(MBB, FrameIndex));
  if (IsUniform)
    BuildMI(MBB, I, DL, get(ZGPU::FMOVrr), Dst).addReg(ZGPU::HW_TREG32).addImm(Mod::ComponentX);
}

// Gives the register that is loaded, or 0 when this is no load from a stack slot. For a uniform
// reload that is HW_TREG32 and not the final register. PREDSPILLLOAD isn't among the opcodes, so a
// predicate's reload gives 0.
unsigned ZGPUInstrInfo::isLoadFromStackSlot(const MachineInstr &MI, int &FrameIndex) const {
  switch (MI.getOpcode()) {
  case ZGPU::FLOADp:
  case ZGPU::HFLOADp:
  case ZGPU::HILOADp:
  case ZGPU::ILOADp:
    // The same opcodes also load through ordinary addresses; only a frame index names a slot.
    // FrameIndex is left alone otherwise.
    if (!MI.getOperand(1).isFI())
      return 0;
    FrameIndex = MI.getOperand(1).getIndex();
    return MI.getOperand(0).getReg();
  default:
    return 0;
  }
}

unsigned ZGPUInstrInfo::isStoreToStackSlot(const MachineInstr &MI, int &FrameIndex) const {
  switch (MI.getOpcode()) {
  case ZGPU::FSTOREp:
  case ZGPU::HFSTOREp:
  case ZGPU::HISTOREp:
  case ZGPU::ISTOREp:
    // In a store the address comes first, so the frame index is operand 0 here and not 1 as in a
    // load.
    if (!MI.getOperand(0).isFI())
      return 0;
    FrameIndex = MI.getOperand(0).getIndex();
    return MI.getOperand(2).getReg();
  default:
    return 0;
  }
}

} // namespace zgpu
