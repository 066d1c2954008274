/*
 * Folds instructions that do the same work on consecutive registers into one repeated ALU
 * instruction or one vector load. For ALU code, mergeNeighbours walks each block outside the
 * preamble, keeps a RepeatHazards in step with it, and sorts out candidates with mayContinue,
 * isRepeatable and isRepeatRestricted before canVectorizeALU grows the run and makeRepeat rewrites
 * it. The lanes share one Increments array: the lane at Distance 1 fills it, later lanes must obey
 * it, and setRepeat finally receives it, so lanes have to be offered in order. Loads go their own
 * way through canVectorizeLoad and makeVectorLoad.
 */
#include "Backend/Machine/ZGPUVectorize.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Repeats
//===----------------------------------------------------------------------===//

static unsigned countSources(const MachineInstr &MI) {
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_MOV:
    return 1;
  case ZGPU::ZIC_ALU2:
    return 2;
  case ZGPU::ZIC_ALU3:
    return 3;
  // Zero makes isRepeatable refuse the instruction and hasRepeatHazard answer no.
  default:
    return 0;
  }
}

// Virtual registers get their class from the function and hardware registers from their number, so
// the checks work before and after register allocation. MI must already be in a function.
static const TargetRegisterClass *getRegClass(const MachineInstr &MI, Register Reg) {
  return Reg.isVirtual() ? MI.getMF()->getRegInfo().getRegClass(Reg)
                         : ZGPURegisterInfo::getPhysRegClass(Reg);
}

static bool isRepeated(const MachineInstr &MI) {
  // BARYi may carry Source1Increments although it runs once, and that bit must not pass for a
  // repeat.
  uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(MI);
  if (MI.getOpcode() == ZGPU::BARYi) // always reads a pair of coordinates
    Mods &= ~Mod::Source1Increments;
  return Mod::RepeatBits.get(Mods);
}

bool ZGPUVectorize::isRepeatable(const MachineInstr &MI) {
  constexpr unsigned SpecialMove = 2;
  const unsigned NumSources = countSources(MI);
  // The count must fit a result, the sources and the modifier word, so an instruction with two
  // sources needs at least four operands. Implicit operands are refused because canVectorizeALU
  // takes the last operand for the modifiers; this also keeps out what makeRepeat has already
  // extended.
  if (!NumSources || MI.getNumOperands() != MI.getNumExplicitOperands() ||
      MI.getNumOperands() < NumSources + 2 || !ZGPUInstrInfo::hasInstrModifiers(MI) ||
      !ZGPUInstrInfo::getInstrModifiers(MI) || ZGPUInstrInfo::getNumDefs(MI) != 1 ||
      MI.hasUnmodeledSideEffects() || MI.mayLoadOrStore() || isRepeated(MI) ||
      ZGPUInstrInfo::isRelativeAddressing(MI) || ZGPUInstrInfo::hasLocalMemoryOperand(MI))
    return false;
  if (NumSources == 1 && (ZGPUInstrInfo::getISAOpcode(MI) == SpecialMove ||
                          ZGPUInstrInfo::isMOVS(MI) || ZGPUInstrInfo::isGetCycle(MI) ||
                          ZGPUInstrInfo::isGetFiberID(MI) || ZGPUInstrInfo::isMultiCopy(MI)))
    return false;
  if (NumSources == 3 && (ZGPUInstrInfo::isMMAD32Instruction(MI) || ZGPUInstrInfo::isWMM(MI)))
    return false;
  const MachineOperand &Result = MI.getOperand(0);
  return Result.isReg() && Result.isDef() && Result.getReg() &&
         ZGPURegisterInfo::isGeneralPurposeRegisterClass(getRegClass(MI, Result.getReg()));
}

/// Is B, a register of MI, the one that lies Distance behind A?
static bool isBehind(const MachineInstr &MI, Register A, Register B, unsigned Distance) {
  // Consecutive numbers alone prove too little, since the number after the last register of a
  // class may belong to another class.
  return B == A + Distance && getRegClass(MI, A) == getRegClass(MI, B);
}

// Registers of other classes can still be sources, but they have to stay the same in all lanes.
static bool canAdvance(const MachineInstr &MI, Register Reg) {
  const TargetRegisterClass *RC = getRegClass(MI, Reg);
  return ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC) ||
         ZGPURegisterInfo::isConstRegisterClass(RC);
}

static const TargetRegisterInfo &getRegisterInfo(const MachineInstr &MI) {
  return *MI.getMF()->getSubtarget().getRegisterInfo();
}

/// Does one of the first Runs results overlap Reg?
static bool writes(const MachineInstr &Head, unsigned Runs, Register Reg) {
  // Results lie one behind the other from operand 0, so two runs from r4 test r4 and r5. Testing
  // for overlap rather than equality also catches a half that shares bits with a full register.
  for (unsigned Run = 0; Run != Runs; ++Run)
    if (getRegisterInfo(Head).regsOverlap(Head.getOperand(0).getReg() + Run, Reg))
      return true;
  return false;
}

/// The coordinates of an interpolation are two registers, of which it may only name the first.
static bool overwritesCoordinates(const MachineInstr &MI, unsigned Runs) {
  if (MI.getOpcode() != ZGPU::BARYi || !MI.getOperand(2).isReg())
    return false;
  const Register Coordinates = MI.getOperand(2).getReg();
  return writes(MI, Runs, Coordinates) || writes(MI, Runs, Coordinates + 1);
}

bool ZGPUVectorize::canVectorizeALU(const MachineInstr &Head, const MachineInstr &Next,
                                    unsigned Distance, Increments &Advances, uint64_t IgnoredMods,
                                    bool WantsOldValues) {
  // The modifier word is the last operand.
  if (Next.getOpcode() != Head.getOpcode() || Next.getNumOperands() != Head.getNumOperands() ||
      !isRepeatable(Next) ||
      !isBehind(Next, Head.getOperand(0).getReg(), Next.getOperand(0).getReg(), Distance))
    return false;
  const bool IsInterpolation = ZGPUInstrInfo::isInterpolationInstr(Head);
  const unsigned NumSources = countSources(Head);
  for (unsigned I = 1, E = Head.getNumOperands(); I != E; ++I) {
    const MachineOperand &A = Head.getOperand(I), &B = Next.getOperand(I);
    // With slot 3 in Head, the lane at Distance 2 must name slot 5.
    if (IsInterpolation && I == 1) { // the slot always advances
      if (!A.isImm() || !B.isImm() || B.getImm() != A.getImm() + Distance)
        return false;
      continue;
    }
    // Only Head may carry the ignored bits. If Head has 0x11 and 0x10 is ignored, Next must have
    // exactly 0x01; a Next with 0x11 is refused.
    if (I + 1 == E) {
      if (!A.isImm() || !B.isImm() || B.getImm() != int64_t(A.getImm() & ~IgnoredMods))
        return false;
      continue;
    }
    if (!A.isReg() || !B.isReg()) {
      if (!A.isIdenticalTo(B))
        return false;
      continue;
    }
    const Register Old = A.getReg(), New = B.getReg();
    // If Head writes r0 and Next reads r0, a repeat would fetch r0 before Head's result is in it.
    if (New && !WantsOldValues && writes(Head, Distance, New))
      return false;
    const bool IsSource = I <= NumSources && !IsInterpolation;
    // Only register sources are recorded, so the caller has to start with zeros. After a refusal
    // at Distance 1 the array may be partly filled and means nothing.
    if (Distance == 1 && IsSource)
      Advances[I - 1] = Old != New;
    // An advancing source has to go on by one register per lane: after r4 and r5 the third lane
    // must read r6. A source that stood still between the first two lanes must stay so, which
    // refuses r8, r8, r9. Operands behind the sources never advance.
    if (IsSource && Advances[I - 1] ? !canAdvance(Next, Old) || !isBehind(Next, Old, New, Distance)
                                    : Old != New)
      return false;
  }
  // The joining lane's own result is counted too, so at Distance 1 two results are held against
  // the coordinates.
  return !overwritesCoordinates(Head, Distance + 1);
}

/// Result, address, offset, count, modifiers.
static unsigned getLoadOffsetIndex(const MachineInstr &Load) {
  // A 64-bit address takes two operands and moves the offset from index 2 to 3.
  return LDSTInstrInfo::has64BitAddress(Load) ? 3 : 2;
}

bool ZGPUVectorize::canVectorizeLoad(const MachineInstr &Head, const MachineInstr &Next,
                                     unsigned Distance) {
  if (!ZGPUInstrInfo::isMemoryReadInstruction(Head) ||
      !ZGPUInstrInfo::getVectorLoadOpcode(Head.getOpcode()))
    return false;
  // Offset, count and modifiers end the list, which makes five operands, or six with a 64-bit
  // address.
  const unsigned Offset = getLoadOffsetIndex(Head), NumOperands = Offset + 3;
  const unsigned Step = getMemTypeSizeInBytes(LDSTInstrInfo::getDataType(Head));
  // Offsets grow by the size of one component: with 4 bytes and Head at 8, the lane at Distance 2
  // must read at 16. Only the two loads are compared, so what stands between them is the caller's
  // concern. Distance 0 with Head as Next tests Head itself, including its memory ordering.
  if (ZGPUInstrInfo::getNumDefs(Head) != 1 || Next.getOpcode() != Head.getOpcode() ||
      Next.getParent() != Head.getParent() || Next.hasOrderedMemoryRef() ||
      Head.getNumOperands() != NumOperands || Next.getNumOperands() != NumOperands ||
      !isBehind(Next, Head.getOperand(0).getReg(), Next.getOperand(0).getReg(), Distance) ||
      !Head.getOperand(Offset).isImm() || !Next.getOperand(Offset).isImm() ||
      Next.getOperand(Offset).getImm() !=
          Head.getOperand(Offset).getImm() + int64_t(Distance * Step) ||
      Next.getOperand(Offset + 1).getImm() != 1 ||
      (LDSTInstrInfo::isPrivateOrGenericRead(Head) &&
       getTargetMachine(*Head.getMF())
               .Functions.getFunctionAttribute(&Head.getMF()->getFunction(), FuncPrivateLayout) !=
           PrivatePerFiber))
    return false;
  // Address, count and modifiers must match. An address register that an earlier lane overwrites
  // is refused as well, because the merged load would use its old value for all lanes.
  for (unsigned I = 1; I != NumOperands; ++I) {
    const MachineOperand &Op = Next.getOperand(I);
    if (I != Offset && (!Op.isIdenticalTo(Head.getOperand(I)) ||
                        (Op.isReg() && Distance && writes(Head, Distance, Op.getReg()))))
      return false;
  }
  return true;
}

// Loads must be in lane order, with one to VECTOR_LIMIT entries; the first one supplies the
// address, offset and modifiers.
void ZGPUVectorize::makeVectorLoad(ArrayRef<MachineInstr *> Loads, MachineInstr &Place) {
  const MachineInstr &Head = *Loads.front();
  MachineFunction &MF = *Place.getMF();
  auto New = BuildMI(
      *Place.getParent(), Place, Place.getDebugLoc(),
      MF.getSubtarget().getInstrInfo()->get(ZGPUInstrInfo::getVectorLoadOpcode(Head.getOpcode())));
  // The vector form has a fixed number of results. Three loads give three real ones, a dead
  // HW_NULL0 and a count of 3.
  for (unsigned I = 0; I != VECTOR_LIMIT; ++I)
    if (I < Loads.size())
      New.addDef(Loads[I]->getOperand(0).getReg());
    else
      New.addDef(ZGPU::HW_NULL0, RegState::Dead);
  // Place may lie elsewhere than the old loads, so a kill flag on an address register could now
  // end its life too early. Virtual registers lose the flag at all their uses, and the new load
  // loses it for hardware registers too.
  for (unsigned I = 1; I <= getLoadOffsetIndex(Head); ++I) {
    New.add(Head.getOperand(I));
    if (Head.getOperand(I).isReg() && Head.getOperand(I).getReg().isVirtual())
      MF.getRegInfo().clearKillFlags(Head.getOperand(I).getReg());
  }
  New.addImm(Loads.size()).addImm(ZGPUInstrInfo::getInstrModifiers(Head));
  SmallVector<const MachineInstr *, VECTOR_LIMIT> Old(Loads.begin(), Loads.end());
  New->cloneMergedMemRefs(MF, Old);
  for (MachineOperand &Op : New->uses())
    if (Op.isReg())
      Op.setIsKill(false);
  // Erasing comes last because Head, the memory operands and possibly Place still refer to these
  // loads.
  for (MachineInstr *Load : Loads)
    Load->eraseFromParent();
}

void ZGPUVectorize::makeRepeat(MachineInstr &Head, ArrayRef<MachineInstr *> Others,
                               const Increments &Advances) {
  MachineInstrBuilder Builder(*Head.getMF(), Head);
  const unsigned NumOperands = Head.getNumOperands();
  for (MachineInstr *Other : Others) {
    for (unsigned I = 0; I != NumOperands; ++I) {
      const MachineOperand &Op = Other->getOperand(I);
      if (!Op.isReg() || !Op.getReg())
        continue;
      // Merging r1 = r5 + r8 into r0 = r4 + r8 adds an implicit definition of r1 and an implicit
      // use of r5. The unmoving r8 gets no new operand; its kill flag is copied to Head for each
      // lane, so that of the last lane stands.
      if (Op.isDef())
        Builder.addReg(Op.getReg(), RegState::ImplicitDefine | getDeadRegState(Op.isDead()));
      else if (I <= std::size(Advances) && Advances[I - 1])
        Builder.addReg(Op.getReg(), RegState::Implicit | getKillRegState(Op.isKill()) |
                                        getUndefRegState(Op.isUndef()));
      else
        Head.getOperand(I).setIsKill(Op.isKill());
    }
    Other->eraseFromParent();
  }
  // The field counts the runs after the first: two others make three runs.
  ZGPUInstrInfo::setRepeat(Head, Advances, Others.size());
}

bool ZGPUVectorize::isFasterRepeated(const MachineInstr &MI) {
  return getTargetFeatureFlag(ChipFlag::ZF_PACKS_HALF_REPEATS) &&
         ZGPUInstrInfo::isHalfPrecisionDst(MI);
}

bool ZGPUVectorize::hasKnownPace(const MachineInstr &MI) {
  // Source 0 alone decides whether the halves come from halves.
  return !isFasterRepeated(MI) || ZGPUInstrInfo::isHalfPrecisionSrc(MI, 0);
}

/// Most neighbours have nothing in common: the opcode and the next register for the result.
static bool mayContinue(const MachineInstr &Head, const MachineInstr &Next) {
  // A cheap test for the lane at Distance 1 that spares most pairs the full checks. It ignores
  // register classes and sources, which canVectorizeALU examines later.
  if (Next.getOpcode() != Head.getOpcode() || !Head.getNumOperands())
    return false;
  const MachineOperand &A = Head.getOperand(0), &B = Next.getOperand(0);
  return A.isReg() && B.isReg() && B.getReg() == A.getReg() + 1;
}

bool ZGPUVectorize::mergeNeighbours(MachineFunction &MF,
                                    function_ref<bool(const MachineInstr &)> IsWanted,
                                    uint64_t IgnoredMods) {
  SmallPtrSet<const MachineBasicBlock *, 8> Preamble; // the scalar ALU repeats nothing
  // Walking the predecessors backwards from the end of the preamble collects that block and all
  // blocks that can lead to it.
  if (MachineBasicBlock *End = getPreamble(MF))
    Preamble.insert(idf_begin(End), idf_end(End));
  RepeatHazards Hazards(MF);
  bool Changed = false;
  for (MachineBasicBlock &MBB : MF) {
    if (Preamble.count(&MBB))
      continue;
    Hazards.enterBlock();
    for (MachineInstr &Head : MBB) {
      // Hazards must see every Head before the test below, even those that are skipped, or a later
      // instruction would be judged by an outdated a0.
      Hazards.pass(Head);
      auto Next = std::next(Head.getIterator());
      if (Next == MBB.end() || !mayContinue(Head, *Next) || !isRepeatable(Head) ||
          !IsWanted(Head) || isRepeatRestricted(Head, Hazards))
        continue;
      SmallVector<MachineInstr *, VECTOR_LIMIT - 1> Others;
      Increments Advances = {};
      // The size plus one is the Distance of the next lane, from 1 to 3. Of five matching
      // instructions four become one repeat, and the fifth is then tried as a new Head. Next moves
      // on before makeRepeat erases anything.
      while (Others.size() + 1 != VECTOR_LIMIT && Next != MBB.end() &&
             canVectorizeALU(Head, *Next, Others.size() + 1, Advances, IgnoredMods))
        Others.push_back(&*Next++);
      if (Others.empty())
        continue;
      makeRepeat(Head, Others, Advances);
      Changed = true;
    }
  }
  return Changed;
}

//===----------------------------------------------------------------------===//
// What chips don't repeat
//===----------------------------------------------------------------------===//

RepeatHazards::RepeatHazards(const MachineFunction &MF) {
  const unsigned Type = getShaderLangFirstElement(MF.getFunction().getParent());
  HalvesAtRisk = (Type == ShaderType::Compute || Type == ShaderType::Fragment) &&
                 getTargetFeatures().getWorkarounds().has(Workaround::RepeatHazardWorkaround);
  ConstantsAtRisk = !getTargetFeatureFlag(ChipFlag::ZF_REPEATS_AFTER_ADDRESS_MOVE);
}

void RepeatHazards::pass(const MachineInstr &MI) {
  // A killed fiber is remembered to the end of the function, whereas a uniform move to a0 clears
  // AddressMoved only until another move or the next block.
  if (MI.getOpcode() == ZGPU::KILLFIBER)
    FiberKilled = true;
  else if (ZGPUInstrInfo::isMoveToAddrReg(MI))
    AddressMoved = !Mod::isUniform(ZGPUInstrInfo::getInstrModifiers(MI));
}

bool ZGPUVectorize::isRepeatRestricted(const MachineInstr &MI, const RepeatHazards &Hazards) {
  if (ZGPUInstrInfo::isMAD32x16Form(MI) && ZGPUInstrInfo::allSourcesAreRegisters(MI))
    return true;
  // With neither risk present, hasRepeatHazard could only answer no, so its operand lookups are
  // saved.
  return (Hazards.HalvesAtRisk || Hazards.AddressMoved) && hasRepeatHazard(MI, Hazards);
}

/// Sources that are read through a0 while it may differ between fibers; and on chips with that
/// fault halves at even places, when all their registers are such ones.
bool ZGPUVectorize::hasRepeatHazard(const MachineInstr &MI, const RepeatHazards &Hazards) {
  if (!countSources(MI))
    return false;
  const bool HalvesAtRisk = Hazards.HalvesAtRisk;
  ZGPUOprndInfo Operand;
  if (HalvesAtRisk) {
    // Block 0 is passed over until a KILLFIBER has been seen.
    if (!Hazards.FiberKilled && MI.getParent()->getNumber() == 0)
      return false;
    // The fault with halves needs a half result with an even encoding: 4 goes on to the sources, 5
    // ends here.
    ZGPUInstrInfo::getDstOprndInfo(Operand, MI, 0, true, true);
    if (Operand.kind != ZGPUOprndInfo::Register ||
        !ZGPURegisterInfo::isHalfPrecisionRegisterClass(Operand.trc) || Operand.HWEncoding & 1)
      return false;
  }
  bool HasRegister = false;
  for (unsigned I = 0, E = ZGPUInstrInfo::getNumISASrcOpds(MI.getOpcode()); I != E; ++I) {
    ZGPUInstrInfo::getSrcOprndInfo(Operand, MI, I, true, true);
    if (Operand.kind != ZGPUOprndInfo::Register)
      continue;
    HasRegister = true;
    const bool IsRelative = Operand.RelativeBase != ZGPUOprndInfo::NoRegister;
    const bool IsConstant = ZGPURegisterInfo::isConstRegisterClass(Operand.trc);
    // Constants read through a0 count only on chips with ConstantsAtRisk; general registers count
    // whenever a0 may differ.
    if (IsRelative && Hazards.AddressMoved && (!IsConstant || Hazards.ConstantsAtRisk))
      return true;
    // A constant neither confirms nor rules out the fault with halves, but it has already set
    // HasRegister.
    if (IsConstant || !HalvesAtRisk)
      continue;
    if (!ZGPURegisterInfo::isHalfPrecisionRegisterClass(Operand.trc) || Operand.HWEncoding & 1)
      return false;
  }
  // Half sources at 2 and 6 arrive here and give yes, while 2 and 7 have left above. Without any
  // register source the answer is no.
  return HalvesAtRisk && HasRegister;
}

} // namespace zgpu
