//===- FirstInstructions.cpp - Interpolations that start before a shader --===//
//
// The pass, and interpolations; see FirstInstructions.h.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/FirstInstructions.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/Sequence.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

// Gives fragment shaders instructions that run ahead of their main code: interpolations in the
// main block become IBARYs in the front block, and a shader that only copies a constant vector to
// its output gets an ICONST. The helpers share Main, the block whose interpolations are gathered;
// Coordinates, the one definition that all early interpolations must read; and
// TM->Initial.ITexCount, which is held against HardLimit. The order of the steps counts: fetches
// go before interpolations, pairs are joined once the count is known, the constant bypass needs a
// count of zero, and the coordinates are pinned after everything that can set them.
static cl::opt<unsigned> ITexCountLimit("itex-count", cl::desc("ITex count"), cl::Hidden,
                                        cl::init(4));

// HardLimit bounds the number of IBARYs, not of inputs. With the default of 4, and when nothing
// else has raised ITexCount, four pairs or eight inputs can start early.
ZGPUPixelInterpolatorOptimizer::ZGPUPixelInterpolatorOptimizer()
    : MachineFunctionPass(ID), HardLimit(ITexCountLimit) {}

// Tells which instructions stay ahead of a new early one. The fake moves are among them, so that a
// value they define in the front block is there before an IBARY reads it.
static bool isLeading(const MachineInstr &MI) {
  using namespace ZGPU::Family;
  return ZGPUInstrInfo::isInitialInstruction(MI.getOpcode()) ||
         ZGPUInstrInfo::isExtendRegUseInstruction(MI) ||
         isFamily(MI, IFAKEMOV, IFAKEMOV2, IFAKEMOV3, IFAKEMOV4);
}

// The pass object serves one function after another, so all the state that the helpers read is set
// again here before any of them runs.
bool ZGPUPixelInterpolatorOptimizer::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  TM = &getTargetMachine(*MF);
  TII = TM->getInstrInfo();
  Options = &TM->getCompileOptions();
  const Module *M = MF->getFunction().getParent();
  if (getShaderLangFirstElement(M) != ShaderType::Fragment)
    return false;
  Main = getFirstBlockAfterPreamble(*MF);
  const auto &FakePreamble = MF->getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs;
  // Goes on to the first block that isn't part of the fake preamble, but stops at the last block
  // of the function even if that one is in the set.
  while (FakePreamble.count(Main) && Main->getNextNode())
    Main = Main->getNextNode();
  Coordinates = nullptr;
  FetchedSlots.clear();

  const bool CanStart = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS);
  if (CanStart && Options->EnableInitialTexture) {
    startFetches();
    dropUnreadBases();
  }
  // Ends at the first fetch that multiplyFetch accepts, so at most one is changed, and the walk
  // doesn't go on over a block that has just been altered.
  if (CanStart && Options->EnableConstMulTexture && canMultiply())
    for (MachineInstr &MI : MF->front())
      if (MI.getOpcode() == ZGPU::ITEX && multiplyFetch(MI))
        break;
  // EnableInitialBary takes precedence. With EnableFastColorBypass alone, interpolations start
  // early only if canBypass accepts the whole shader.
  const bool IsBypass = Options->EnableFastColorBypass && !Options->EnableInitialBary;
  if (CanStart && (IsBypass || Options->EnableInitialBary))
    startInterpolations(IsBypass);
  if (TM->Initial.ITexCount == 2)
    joinPairs();
  // Must come after the interpolations, because it gives up as soon as ITexCount isn't zero. The
  // result is stored either way, so a value from before doesn't survive.
  TM->Initial.ConstColorBypass = bypassWithConstant();
  if (Coordinates)
    pinCoordinates();
  // pinCoordinates may have set InitialIJWriteDis just before, so this can't move ahead of it.
  if (TM->Initial.InitialIJWriteDis && isForeignModule(M))
    keepForSamples();
  return Coordinates || TM->Initial.ConstColorBypass;
}

//===----------------------------------------------------------------------===//
// What may start early, and where
//===----------------------------------------------------------------------===//

MachineInstrBuilder ZGPUPixelInterpolatorOptimizer::buildFirst(unsigned Opcode,
                                                               const DebugLoc &Loc) {
  // Inserts behind the run of leading instructions at the top of the front block, or at the end of
  // the block if it holds nothing else.
  return BuildMI(MF->front(), find_if_not(MF->front(), isLeading), Loc, TII->get(Opcode));
}

/// The hardware interpolates in the middle of the pixel, with perspective.
MachineInstr *
ZGPUPixelInterpolatorOptimizer::findCoordinates(const MachineInstr &Interpolation) const {
  constexpr StringLiteral Center = "__tessaly_BARY_Coordinate_center";
  constexpr uint64_t Changes = Mod::Saturate | Mod::SwapPrecision | Mod::Output.mask() |
                               Mod::source(0).mask() | Mod::source(1).mask();
  const Register I = Interpolation.getOperand(2).getReg(), J = Interpolation.getOperand(3).getReg();
  MachineInstr *Definition = getDefinition(I);
  if (ZGPUInstrInfo::getInstrModifiers(Interpolation) & Changes || !Definition ||
      Definition->getOpcode() != ZGPU::IFAKEMOV2ri || Definition->getOperand(0).getReg() != I ||
      Definition->getOperand(1).getReg() != J || (Coordinates && Coordinates != Definition))
    return nullptr;
  const MachineOperand &Symbol = Definition->getOperand(3);
  return Symbol.isGlobal() && Symbol.getGlobal()->getName() == Center ? Definition : nullptr;
}

// Accepts a constant register only if it has definitions and all of them are fake moves. One that
// real code writes as well would hold something else by the time the shader runs.
bool ZGPUPixelInterpolatorOptimizer::isFilledAtStart(Register Constant) const {
  using namespace ZGPU::Family;
  // A half constant without a definition of its own is looked up as the full one at the same
  // distance from the start of its range: CONST_HALF0 + 5 becomes constFull(5).
  if (ZGPU::isConstHalf(Constant) && MRI->def_empty(Constant)) // the same one as a half
    Constant = ZGPU::constFull(Constant - ZGPU::CONST_HALF0);
  return ZGPU::isConstReg(Constant) && !MRI->def_empty(Constant) &&
         all_of(MRI->def_instructions(Constant), [](const MachineInstr &Definition) {
           return isFamily(Definition, IFAKEMOV, IFAKEMOV2, IFAKEMOV3, IFAKEMOV4);
         });
}

// True if the allocation hint is absent or no more than a wish. Such a register can be replaced by
// another; with any other hint it has to keep its place, and startAt copies into it instead.
bool ZGPUPixelInterpolatorOptimizer::isMovable(Register Reg) const {
  const unsigned Type = ZGPURI::getRegAllocationHint(*MF, Reg).first;
  return Type == ZGPURI::RegNone || Type == ZGPURI::RegPref || Type == ZGPURI::RegMayVec;
}

/// COMBINEVECs only say where registers lie, so they don't count.
void ZGPUPixelInterpolatorOptimizer::eraseUnread(MachineInstr &Interpolation) {
  // A set, because one COMBINEVEC may read the register in several operands but is to be rebuilt
  // once. Nothing is changed until all readers have been seen, so the early return leaves the code
  // as it was.
  SmallSetVector<MachineInstr *, 4> Combines;
  for (MachineInstr &User : MRI->use_nodbg_instructions(Interpolation.getOperand(0).getReg())) {
    if (!ZGPUInstrInfo::isCombineInstruction(User))
      return;
    Combines.insert(&User);
  }
  Interpolation.eraseFromParent();
  for (MachineInstr *Combine : Combines)
    TII->rebuildCombineWithoutUndef(*Combine);
}

//===----------------------------------------------------------------------===//
// Interpolations
//===----------------------------------------------------------------------===//

/// Its only reader is a copy to the output, so that the hardware can leave out the shader.
bool ZGPUPixelInterpolatorOptimizer::canBypass(
    const std::map<unsigned, MachineInstr *> &BySlot) const {
  // Four different slots whose first and last are 3 apart must follow one another: 4, 5, 6, 7
  // pass, while 4, 5, 6, 8 have a distance of 4 and fail.
  if (MF->size() != 1 || BySlot.size() != 4 || BySlot.rbegin()->first - BySlot.begin()->first != 3)
    return false;
  const TargetRegisterClass *RC = nullptr;
  for (auto [Slot, Interpolation] : BySlot) {
    const TargetRegisterClass *Own = MRI->getRegClass(Interpolation->getOperand(0).getReg());
    if (RC && RC != Own)
      return false;
    RC = Own;
  }
  return all_of(*Main, [](const MachineInstr &MI) {
    return MI.getOpcode() == ZGPU::BARYi || MI.getOpcode() == ZGPU::END ||
           ZGPUInstrInfo::isPseudoInstruction(MI) || ZGPUInstrInfo::isMovInstruction(MI);
  });
}

/// Pairs of inputs that follow one another, from the first input on.
void ZGPUPixelInterpolatorOptimizer::startInterpolations(bool IsBypass) {
  // The map sorts by slot, so that neighbouring inputs meet whatever their order in the code. If
  // two interpolations read the same slot, the later one is taken and the other stays a BARYi.
  std::map<unsigned, MachineInstr *> BySlot;
  for (MachineInstr &MI : *Main) {
    // Interpolations behind a KILLFIBER are not gathered and stay where they are.
    if (MI.getOpcode() == ZGPU::KILLFIBER)
      break;
    if (MI.getOpcode() == ZGPU::BARYi && !MRI->use_nodbg_empty(MI.getOperand(0).getReg()))
      BySlot[getSlot(MI)] = &MI;
  }
  if (IsBypass && !canBypass(BySlot))
    return;
  // Slots 0, 1, 2, 4 give the pair 0 and 1, then 2 and 4 alone, which makes three IBARYs. An input
  // that can't start returns 0 and is stepped over by the max; one that refuses its neighbour
  // returns 1, and the neighbour is tried next as a first one. The map keeps its entries when the
  // instructions are erased, so the iterator stays valid.
  for (auto It = BySlot.begin(); It != BySlot.end() && TM->Initial.ITexCount < HardLimit;) {
    auto Next = std::next(It);
    const bool HasNext = Next != BySlot.end() && Next->first == It->first + 1;
    std::advance(It, std::max(1u, startPair(*It->second, HasNext ? Next->second : nullptr)));
  }
}

/// Can they write two registers in a row?
bool ZGPUPixelInterpolatorOptimizer::canShareStart(const MachineInstr &First,
                                                   const MachineInstr &Second) const {
  // startPair has already found coordinates for First, so two null results can't pass for equal
  // ones here.
  const Register A = First.getOperand(0).getReg(), B = Second.getOperand(0).getReg();
  if (MRI->getRegClass(A) != MRI->getRegClass(B) ||
      findCoordinates(First) != findCoordinates(Second))
    return false;
  if (isMovable(A) && isMovable(B))
    return true;
  // Registers that can't be replaced must already be neighbours in one group: consecutive numbers,
  // both RegMustVec, and the first one step further from the tail. Tail distances 3 and 2 pass, 3
  // and 1 don't. A movable register beside a bound one fails as well, as their hint types differ.
  const auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, A);
  const auto [OtherType, OtherWord] = ZGPURI::getRegAllocationHint(*MF, B);
  return B == A + 1 && Type == OtherType && Type == ZGPURI::RegMustVec &&
         ZGPURI::VecRegHint{Word}.VecTailDistance() ==
             ZGPURI::VecRegHint{OtherWord}.VecTailDistance() + 1;
}

/// Returns how many interpolations start early now.
unsigned ZGPUPixelInterpolatorOptimizer::startPair(MachineInstr &First, MachineInstr *Second) {
  MachineInstr *Definition = findCoordinates(First);
  if (!Definition)
    return 0;
  if (Second && !canShareStart(First, *Second))
    Second = nullptr;
  // From here on findCoordinates accepts this definition only, and pinCoordinates will run at the
  // end.
  Coordinates = Definition;

  // A group that textures or outputs need stays as it is, if the pair fits into it.
  const Register Old = First.getOperand(0).getReg();
  const TargetRegisterClass *RC = MRI->getRegClass(Old);
  Register Result = Old;
  // The second register is created right behind the first because Result + 1 is used as its number
  // below. If the old group is kept instead, canShareStart has made sure that the second result is
  // already Old + 1.
  if (ZGPURI::getRegAllocationHint(*MF, Old).first != ZGPURI::RegMustVec) {
    Result = MRI->createVirtualRegister(RC);
    if (Second)
      MRI->createVirtualRegister(RC);
    ZGPURI::setVectorRegHints(*MF, Result, ZGPURI::RegIpMustVec, Second ? 2 : 1);
  }
  constexpr uint64_t TwoComponents = Mod::RepeatCount.put(1) | Mod::Components.put(0b11);
  // A lone interpolation writes its second result to HW_NULL1, which is how joinPairs tells it
  // from a pair.
  buildFirst(ZGPU::IBARY, First.getDebugLoc())
      .addDef(Result)
      .addDef(Second ? Register(Result + 1) : Register(ZGPU::HW_NULL1))
      .addReg(First.getOperand(2).getReg())
      .addReg(First.getOperand(3).getReg())
      .addImm(getSlot(First))
      .addImm(ZGPURegisterInfo::isFullPrecisionRegisterClass(RC))
      .addImm(ZGPUInstrInfo::getInstrModifiers(First))
      .addImm(Second ? ZGPUInstrInfo::getInstrModifiers(*Second) : 0)
      .addImm(Second ? TwoComponents : Mod::ComponentX);
  ++TM->Initial.ITexCount;
  // The old interpolations may go only now, since the new instruction took its operands, slot and
  // modifiers from them.
  startAt(First, Result);
  if (Second)
    startAt(*Second, Result + 1);
  return Second ? 2 : 1;
}

/// The interpolation's result is in another register now.
void ZGPUPixelInterpolatorOptimizer::startAt(MachineInstr &Interpolation, Register Result) {
  // There are three cases. If the register stays the same, the IBARY defines it and the old
  // instruction just goes. A movable one is replaced by Result everywhere. A bound one is filled
  // by a COPY at the old place, so that its hint still holds.
  const Register Old = Interpolation.getOperand(0).getReg();
  if (Old != Result && !isMovable(Old))
    BuildMI(*Interpolation.getParent(), Interpolation, Interpolation.getDebugLoc(),
            TII->get(TargetOpcode::COPY), Old)
        .addReg(Result);
  // Erased before the registers are replaced, or this instruction would become a second definition
  // of Result.
  Interpolation.eraseFromParent();
  if (Old != Result && isMovable(Old))
    MRI->replaceRegWith(Old, Result);
  MRI->clearKillFlags(Result);
}

/// When two pairs are all that starts early, and together they are the output, they lie in a row:
/// then the hardware can take them as one.
void ZGPUPixelInterpolatorOptimizer::joinPairs() {
  SmallVector<MachineInstr *, 2> Pairs;
  for (MachineInstr &MI : MF->front())
    if (MI.getOpcode() == ZGPU::IBARY)
      Pairs.push_back(&MI);
  // ITexCount alone doesn't prove that there are two IBARYs, so they are counted here, and both
  // must write two results.
  if (Pairs.size() != 2 || Pairs[0]->getOperand(1).getReg() == ZGPU::HW_NULL1 ||
      Pairs[1]->getOperand(1).getReg() == ZGPU::HW_NULL1)
    return;
  const Register Old[] = {Pairs[0]->getOperand(0).getReg(), Pairs[0]->getOperand(1).getReg(),
                          Pairs[1]->getOperand(0).getReg(), Pairs[1]->getOperand(1).getReg()};
  // A MULTICOPY4rr has four results and then four sources, so operands 4 to 7 must be the two
  // pairs in the order in which they stand in the block.
  const auto IsOutput = [&](const MachineInstr &User) {
    return User.getOpcode() == ZGPU::MULTICOPY4rr && all_of(seq(0u, 4u), [&](unsigned I) {
             return User.getOperand(4 + I).getReg() == Old[I];
           });
  };
  const TargetRegisterClass *RC = MRI->getRegClass(Old[0]);
  // Only registers with the hint that startPair gives to new ones are regrouped. A pair that was
  // left in its old RegMustVec group stays there.
  if (none_of(MRI->use_nodbg_instructions(Old[0]), IsOutput) || any_of(Old, [&](Register Reg) {
        return MRI->getRegClass(Reg) != RC ||
               ZGPURI::getRegAllocationHint(*MF, Reg).first != ZGPURI::RegIpMustVec;
      }))
    return;
  Register First;
  // The four are created in a row so that their numbers follow one another from First on.
  // replaceRegWith changes the IBARYs' results along with the readers.
  for (unsigned I = 0; I != 4; ++I) {
    const Register New = MRI->createVirtualRegister(RC);
    First = First ? First : New;
    MRI->replaceRegWith(Old[I], New);
  }
  ZGPURI::setVectorRegHints(*MF, First, ZGPURI::RegIpMustVec, 4);
}

//===----------------------------------------------------------------------===//
// Constant colours
//===----------------------------------------------------------------------===//

/// A shader that only copies a constant vector to its output: the hardware writes the colour by
/// itself.
///
///   %0, %1, %2, %3 = MULTICOPY4rr $c4_x, $c4_y, $c4_z, $c4_w
///   FAKESTOREv4 %0, %1, %2, %3, @colour
bool ZGPUPixelInterpolatorOptimizer::bypassWithConstant() {
  const bool IsAllowed = Options->EnableConstColorBypass &&
                         getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_INITIAL_INSTRUCTIONS);
  if (TM->Initial.ITexCount ||
      !(IsAllowed || getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_OUTPUTS)))
    return false;
  constexpr unsigned Output = 5, LaterOutput = 20;
  unsigned Outputs = 0;
  // At most one symbol of these two categories may exist, and both fields read from it must be
  // zero.
  for (const ZGPUSymbolRegInfo &Symbol :
       make_range(TM->Symbols.symbolRegs_begin(), TM->Symbols.symbolRegs_end()))
    if (Symbol.category == Output || Symbol.category == LaterOutput) {
      if (++Outputs > 1 || Symbol.Slot.get(Symbol.location) ||
          Symbol.SymbolID.get(Symbol.componentMask))
        return false;
    }

  MachineInstr *Copy = nullptr;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      // Any real work rules the shader out. So does a move that converts, because the constant
      // would no longer reach the output unchanged.
      if (!ZGPUInstrInfo::isPseudoInstruction(MI) && MI.getOpcode() != ZGPU::END &&
          (!ZGPUInstrInfo::isMovInstruction(MI) || ZGPUInstrInfo::isConvertInstruction(MI)))
        return false;
      if (!Copy && isFamily(MI, ZGPU::Family::MULTICOPY2, ZGPU::Family::MULTICOPY3,
                            ZGPU::Family::MULTICOPY4))
        Copy = &MI;
    }
  if (!Copy)
    return false;

  // Through moves, where there are any.
  const unsigned Count = Copy->getNumExplicitDefs();
  SmallVector<MachineInstr *, 4> Moves;
  Register First;
  // Each component must be read by output instructions alone and lead back, through plain copies,
  // to a constant filled at the start. The constants must lie in a row: component 2 has to come
  // from First + 2. Moves are only noted here, since a later component may still fail.
  for (unsigned I = 0; I != Count; ++I) {
    for (const MachineInstr &User : MRI->use_nodbg_instructions(Copy->getOperand(I).getReg()))
      if (!isOutputInstruction(User.getOpcode()))
        return false;
    Register Source = Copy->getOperand(Count + I).getReg();
    while (MachineInstr *Move = getDefinition(Source)) {
      if (!isPlainCopy(*Move) || !Move->getOperand(1).isReg())
        return false;
      Moves.push_back(Move);
      Source = Move->getOperand(1).getReg();
    }
    First = First ? First : Source;
    if (!isFilledAtStart(Source) || Source != First + I)
      return false;
  }
  // Without the initial instructions the code is left as it is and false is returned, so
  // ConstColorBypass stays off even though the pattern was found.
  if (!IsAllowed) {
    if (Options->EnableAliasRT && Options->EnableEarlyPreamble)
      TM->Initial.requestPreamble(); // the pre-emit pass writes the output there
    return false;
  }
  // An encoding of 16 passes; 17 would start at the second of four and is refused.
  if (ZGPURegisterInfo::getHWEncoding(First) % 4) // the hardware reads from the first one of four
    return false;

  const uint32_t Slot = ZGPU::toStableReg(First);
  // Takes over the results of the copy, filled up to four with HW_NULL0: a MULTICOPY2 gives two
  // real results and two null ones. The copy must then go, or they would be defined twice.
  auto New = BuildMI(*Copy->getParent(), Copy, Copy->getDebugLoc(), TII->get(ZGPU::ICONST));
  for (unsigned I = 0; I != 4; ++I)
    New.addDef(I < Count ? Copy->getOperand(I).getReg() : Register(ZGPU::HW_NULL0));
  New.addImm(Slot).addImm(0);
  TM->Initial.setConstSlotID(Slot);
  Copy->eraseFromParent();
  // Each chain was noted from the copy backwards, so erasing a move leaves the one before it
  // unread in turn. No move is listed twice, because two components with a common move would end
  // at the same constant and fail the check above.
  for (MachineInstr *Move : Moves)
    if (MRI->use_nodbg_empty(Move->getOperand(0).getReg()))
      Move->eraseFromParent();
  return true;
}

//===----------------------------------------------------------------------===//
// The registers with the coordinates
//===----------------------------------------------------------------------===//

/// What starts early finds them in the first two registers.
void ZGPUPixelInterpolatorOptimizer::pinCoordinates() {
  // Stays true only if every reader of both coordinates, debug instructions aside, is an initial
  // instruction or one that merely extends a register's use. One ordinary reader, such as a BARYi
  // left in the shader, makes it false.
  bool IsAllInitial = true;
  const Register Places[] = {ZGPU::R0_a, ZGPU::R0_b};
  for (unsigned I = 0; I != 2; ++I) {
    const Register Reg = Coordinates->getOperand(I).getReg();
    ZGPURI::setRegAllocationHint(*MF, Reg, ZGPURI::RegConst, ZGPU::toStableReg(Places[I]),
                                 /*Force=*/true);
    for (const MachineInstr &User : MRI->use_nodbg_instructions(Reg))
      IsAllInitial &= ZGPUInstrInfo::isInitialInstruction(User.getOpcode()) ||
                      ZGPUInstrInfo::isExtendRegUseInstruction(User);
  }
  // Only ever turns the flag on; a value set earlier is kept.
  TM->Initial.InitialIJWriteDis |= IsAllInitial;
}

/// The coordinates of a sample in a branch are read again for its neighbours, so they stay until
/// the branch.
void ZGPUPixelInterpolatorOptimizer::keepForSamples() {
  MachineDominatorTree Dominators(*MF);
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      // A block dominates itself, so samples in Main are skipped along with those in blocks that
      // dominate it. The entry block is among these, hence a reachable block that gets past here
      // has an immediate dominator.
      if (!TEXInstrInfo::isSampleInst(MI) || Dominators.dominates(&MBB, Main))
        continue;
      MachineBasicBlock &Before = *Dominators.getNode(&MBB)->getIDom()->getBlock();
      for (const MachineOperand &Source : MI.uses()) {
        Register Reg = Source.isReg() ? Source.getReg() : Register();
        MachineInstr *Definition = getDefinition(Reg);
        // Copies are followed back to the interpolation itself. Reg ends as the register that it
        // writes, which for an IBARY may be the second result, and that one is kept.
        for (; Definition && Definition->isCopy(); Definition = getDefinition(Reg))
          Reg = Definition->getOperand(1).getReg();
        // The definition must dominate the block before the branch, or the value might not exist
        // where its use is extended.
        if (Definition &&
            (Definition->getOpcode() == ZGPU::BARYi || Definition->getOpcode() == ZGPU::IBARY) &&
            Dominators.dominates(Definition->getParent(), &Before))
          BuildMI(Before, Before.getFirstTerminator(), MI.getDebugLoc(),
                  TII->get(ZGPU::EXTENDREGUSE))
              .addReg(Reg)
              .addImm(0);
      }
    }
}

char ZGPUPixelInterpolatorOptimizer::ID = 0;

static PassEntry<ZGPUPixelInterpolatorOptimizer> Entry("zgpu-first-instructions",
                                                       "ZGPU Pixel Interpolator Optimizer Pass");

FunctionPass *createZGPUPixelInterpolatorOptimizer() { return new ZGPUPixelInterpolatorOptimizer; }

} // namespace zgpu
