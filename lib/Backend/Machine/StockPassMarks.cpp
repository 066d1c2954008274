//===- StockPassMarks.cpp - What LLVM's own passes must not do ------------===//
//
// Some of LLVM's machine passes don't know rules of the GPU. A pass in front of
// them gives single instructions a description with one more flag, which they
// respect; a pass behind them takes it away again.
//
// Merging of equal block ends: a texture or image instruction says how its resource
// is given. "The same register in all lanes" can be true at the end of each of two
// blocks and wrong behind the place where they meet, since the lanes come from both.
// And the end of a way into a loop may not be merged with that of a way back: only some
// fibers would come by the merged block, and the others wouldn't meet them there. Two nested
// loops would even become one, and nobody would wait behind the inner loop for the rest.
// A register that all lanes share holds at the join what the last block wrote, so each block
// reads its own. And what a block asks other lanes, it asks itself: at the join those of the other
// block would answer, too, and the distance to the lane that is asked could differ.
//
// Hoisting of equal block beginnings: it puts them before the comparison that a branch asks, unless
// one of the two writes what the other names. Through a0 instructions reach registers that they
// don't name.
//
// PHI elimination wants virtual registers, and our PHIs can name constant ones. And it copies old
// values that a loop hands on in any order, which keeps two registers busy for each.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Machine/WaysOut.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// Gives instructions that were marked as loads their own description again.
static void removeFlags(MachineFunction &MF) {
  const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : MBB)
      if (MI.mayLoad())
        MI.setDesc(TII.get(MI.getOpcode()));
}

namespace {

//===----------------------------------------------------------------------===//
// PHIs
//===----------------------------------------------------------------------===//

class VirtualPHIInputs : public MachineFunctionPass {
public:
  static char ID;
  VirtualPHIInputs() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Virtual registers for PHIs"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
    MachineRegisterInfo &MRI = MF.getRegInfo();
    Loops.reset();
    Dominators.reset();
    bool Changed = false;
    for (MachineBasicBlock &MBB : MF)
      for (MachineBasicBlock *From : findRoundEnds(MBB))
        Changed |= handOn(MBB, *From);
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr &PHI : MBB.phis())
        for (unsigned I = 1; I < PHI.getNumOperands(); I += 2) {
          MachineOperand &Input = PHI.getOperand(I);
          if (Input.getReg().isVirtual())
            continue;
          MachineBasicBlock &From = *PHI.getOperand(I + 1).getMBB();
          const Register Copy =
              MRI.createVirtualRegister(MRI.getRegClass(PHI.getOperand(0).getReg()));
          BuildMI(From, From.getFirstTerminator(), DebugLoc(), TII.get(TargetOpcode::COPY), Copy)
              .addReg(Input.getReg());
          Input.setReg(Copy);
          Changed = true;
        }
    return copySingleInputs(MF) || Changed;
  }

private:
  /// A PHI with one input would be replaced by that, also when its register is a member of a group
  /// and the input isn't. So it becomes a copy. Inputs from blocks that nobody enters don't count.
  static bool copySingleInputs(MachineFunction &MF) {
    const TargetInstrInfo &TII = *MF.getSubtarget().getInstrInfo();
    const df_iterator_default_set<MachineBasicBlock *> Reachable = [&] {
      df_iterator_default_set<MachineBasicBlock *> Seen;
      for (MachineBasicBlock *MBB : depth_first_ext(&MF, Seen))
        (void)MBB;
      return Seen;
    }();
    bool Changed = false;
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr *PHI : to_vector<8>(make_pointer_range(MBB.phis()))) {
        const Register Result = PHI->getOperand(0).getReg();
        SmallVector<Register, 2> Inputs;
        for (unsigned I = 1; I < PHI->getNumOperands(); I += 2)
          if (Reachable.count(PHI->getOperand(I + 1).getMBB()))
            Inputs.push_back(PHI->getOperand(I).getReg());
        if (Inputs.size() != 1 ||
            !ZGPURI::isBindingHint(ZGPURI::getRegAllocationHint(MF, Result).first))
          continue;
        BuildMI(MBB, MBB.getFirstNonPHI(), DebugLoc(), TII.get(TargetOpcode::COPY), Result)
            .addReg(Inputs.front());
        PHI->eraseFromParent();
        Changed = true;
      }
    return Changed;
  }

  /// Where PHIs of a loop get the old values of others.
  static SmallSetVector<MachineBasicBlock *, 2> findRoundEnds(MachineBasicBlock &Header) {
    SmallSetVector<MachineBasicBlock *, 2> Ends;
    const MachineRegisterInfo &MRI = Header.getParent()->getRegInfo();
    for (MachineInstr &PHI : Header.phis())
      for (unsigned I = 1; I < PHI.getNumOperands(); I += 2) {
        const Register Input = PHI.getOperand(I).getReg();
        const MachineInstr *Maker = Input.isVirtual() ? MRI.getVRegDef(Input) : nullptr;
        if (Maker && Maker != &PHI && Maker->isPHI() && Maker->getParent() == &Header)
          Ends.insert(PHI.getOperand(I + 1).getMBB());
      }
    return Ends;
  }

  static Register getInput(const MachineInstr &PHI, const MachineBasicBlock &From) {
    for (unsigned I = 1; I < PHI.getNumOperands(); I += 2)
      if (PHI.getOperand(I + 1).getMBB() == &From)
        return PHI.getOperand(I).getReg();
    return Register();
  }

  /// `d = c; c = b; b = a` at the end of a round: each value is read before it is overwritten. The
  /// copies get names of their own, for whoever wants the same values behind the loop, unless he
  /// reads them as a group.
  bool handOn(MachineBasicBlock &Header, MachineBasicBlock &From) {
    MachineRegisterInfo &MRI = Header.getParent()->getRegInfo();
    DenseSet<Register> Results;
    for (MachineInstr &PHI : Header.phis())
      if (ZGPURegisterInfo::isGeneralPurposeRegisterClass(
              MRI.getRegClass(PHI.getOperand(0).getReg())))
        Results.insert(PHI.getOperand(0).getReg());
    // Who gets a value, and how many of these have to hand on their own before.
    MapVector<Register, SmallVector<Register, 1>> Takers;
    for (MachineInstr &PHI : Header.phis()) {
      const Register Taker = PHI.getOperand(0).getReg(), Giver = getInput(PHI, From);
      if (Giver != Taker && Results.count(Giver) && Results.count(Taker))
        Takers[Giver].push_back(Taker);
    }
    if (Takers.empty())
      return false;
    DenseMap<Register, unsigned> NumWaiting;
    DenseMap<Register, Register> GiverOf;
    SetVector<Register> Order;
    for (auto &[Giver, Its] : Takers) {
      for (Register Taker : Its) {
        GiverOf[Taker] = Giver;
        NumWaiting[Giver] += Takers.count(Taker);
      }
      if (!NumWaiting[Giver])
        Order.insert(Giver);
    }
    auto Next = Takers.begin();
    for (unsigned I = 0; I != Takers.size(); ++I) {
      while (I == Order.size()) // all others stand in circles, and one has to begin
        Order.insert((Next++)->first);
      if (Register Giver = GiverOf.lookup(Order[I]); Giver && --NumWaiting[Giver] == 0)
        Order.insert(Giver);
    }

    if (!Dominators) {
      Dominators.emplace(*Header.getParent());
      Loops.emplace(*Dominators);
    }
    const MachineLoop *Loop = Loops->getLoopFor(&Header);
    const TargetInstrInfo &TII = *Header.getParent()->getSubtarget().getInstrInfo();
    for (Register Giver : Order) {
      const Register Copy = MRI.createVirtualRegister(MRI.getRegClass(Giver));
      const bool IsInGroup =
          ZGPURI::isBindingHint(ZGPURI::getRegAllocationHint(*Header.getParent(), Giver).first);
      for (MachineOperand &Use : make_early_inc_range(MRI.use_operands(Giver))) {
        const MachineInstr &User = *Use.getParent();
        const MachineBasicBlock *Place =
            User.isPHI() ? User.getOperand(User.getOperandNo(&Use) + 1).getMBB() : User.getParent();
        const bool IsBehindLoop =
            !IsInGroup && Loop && !Loop->contains(Place) && Dominators->dominates(&From, Place);
        if (IsBehindLoop || (User.isPHI() && Place == &From))
          Use.setReg(Copy);
      }
      BuildMI(From, From.getFirstTerminator(), DebugLoc(), TII.get(TargetOpcode::COPY), Copy)
          .addReg(Giver);
    }
    return true;
  }

  // Made for the first loop that hands on values.
  Optional<MachineDominatorTree> Dominators;
  Optional<MachineLoopInfo> Loops;
};

//===----------------------------------------------------------------------===//
// Equal block ends
//===----------------------------------------------------------------------===//

/// The merging pass unites the memory operands of the instructions that become one. So each gets an
/// operand of its own, and afterwards those with several are known.
constexpr auto ResourceMark = MachineMemOperand::MOTargetFlag3;

bool namesResource(const MachineInstr &MI) {
  return TEXInstrInfo::isSampleInst(MI) ||
         (ZGPUInstrInfo::isLoadStoreInstruction(MI) && ZGPUInstrInfo::usesResourceDescriptor(MI));
}

class TailMergeMarks : public MachineFunctionPass {
public:
  static char ID;
  TailMergeMarks() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Marks of texture and image instructions"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    const ZGPUInstrInfo &TII = *getTargetMachine(MF).getInstrInfo();
    int64_t Number = 0;
    const bool HasOtherEnds = MF.size() != 1;
    bool AsksOthers = false;
    DenseMap<Register, unsigned> NumSharedWrites;
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr &MI : MBB) {
        AsksOthers |= asksActiveFibers(MI);
        const bool NamesResource = namesResource(MI);
        // Nothing is hoisted across a load that may be ordered, nor is such a load.
        if (NamesResource || (HasOtherEnds && MI.readsRegister(ZGPU::HW_A0)))
          MI.setDesc(TII.twin(MI.getOpcode(), MCID::MayLoad));
        if (NamesResource)
          MI.addMemOperand(MF, MF.getMachineMemOperand(MachinePointerInfo(0u, Number++),
                                                       MachineMemOperand::MOLoad | ResourceMark, 1,
                                                       Align(1)));
        for (const MachineOperand &MO : MI.operands())
          if (isShared(MO) && MO.isDef())
            ++NumSharedWrites[MO.getReg()];
      }
    if (!HasOtherEnds)
      return true;
    NumMarks = 0;
    keepFirstBlocks(getAnalysis<MachineLoopInfo>());
    markWaysIntoLoops(getAnalysis<MachineLoopInfo>());
    if (AsksOthers || !NumSharedWrites.empty())
      markQuestions(MF, NumSharedWrites);
    markLargeJoins(MF);
    if (getTargetFeatures().getWorkarounds().PostSchedA0Workaround())
      markIndexReaders(MF);
    return true;
  }

private:
  /// Puts an instruction there that no other block has.
  void mark(MachineBasicBlock &MBB, MachineBasicBlock::iterator Before) {
    BuildMI(MBB, Before, DebugLoc(),
            MBB.getParent()->getSubtarget().getInstrInfo()->get(TargetOpcode::KILL))
        .addImm(NumMarks++);
  }

  static bool isShared(const MachineOperand &MO) {
    return MO.isReg() && MO.getReg().isPhysical() &&
           (ZGPU::UGPRCRegClass.contains(MO.getReg()) ||
            ZGPU::HUGPRCRegClass.contains(MO.getReg()));
  }

  /// Who is active counts: it depends on the way by which fibers came.
  static bool asksWave(const MachineInstr &MI) {
    return MI.getOpcode() == ZGPU::BRCSTACTIVE16 || MI.getOpcode() == ZGPU::BRCSTACTIVE32 ||
           any_of(MI.operands(),
                  [](const MachineOperand &MO) { return isShared(MO) && MO.isDef(); });
  }

  /// Behind the last question to other lanes or access to a shared register that is written in
  /// several places, and before the first question to the wave. That also counts behind a join:
  /// when nothing is left between a branch and the join, the block is one side of a branch further
  /// up.
  void markQuestions(MachineFunction &MF, const DenseMap<Register, unsigned> &NumWrites) {
    for (MachineBasicBlock &MBB : MF) {
      auto Last = find_if(reverse(MBB), [&](const MachineInstr &MI) {
        return asksActiveFibers(MI) || any_of(MI.operands(), [&](const MachineOperand &MO) {
                 return isShared(MO) && NumWrites.lookup(MO.getReg()) > 1;
               });
      });
      if (Last != MBB.rend())
        mark(MBB, Last->isTerminator() ? MBB.getFirstTerminator() : std::next(Last->getIterator()));
      auto First = find_if(MBB, asksWave);
      if (First != MBB.end())
        mark(MBB, First);
    }
  }

  /// On some chips nothing with an alias may stand between a write of a0 and its last reader, which
  /// only a look at both can tell. So they stay in one block, at least when a profile will count
  /// something at its end.
  void markIndexReaders(MachineFunction &MF) {
    const bool CountsBlocks = getTargetMachine(MF).getCompileOptions().ShaderProfileFlags;
    for (MachineBasicBlock &MBB : MF) {
      auto Write =
          find_if(MBB, [](const MachineInstr &MI) { return ZGPUInstrInfo::isMoveToAddrReg(MI); });
      if (CountsBlocks && Write != MBB.end())
        mark(MBB, Write);
      auto Last = find_if(reverse(MBB),
                          [](const MachineInstr &MI) { return MI.readsRegister(ZGPU::HW_A0); });
      if (Last != MBB.rend() && !Last->isTerminator())
        mark(MBB, std::next(Last->getIterator()));
    }
  }

  /// Merging looks at some of the blocks before a join, and then at the whole function again. At
  /// the end of a switch with thousands of cases that would take seconds, so only the first ones
  /// merge.
  void markLargeJoins(MachineFunction &MF) {
    constexpr unsigned MostMerged = 1000;
    for (MachineBasicBlock &MBB : MF)
      if (MBB.pred_size() > MostMerged)
        for (MachineBasicBlock *From : drop_begin(MBB.predecessors(), MostMerged))
          mark(*From, From->getFirstTerminator());
  }

  /// Also of a loop with one way in and one back: when these ends merge, those of the blocks before
  /// them are next, and then some fibers begin their rounds elsewhere.
  void markWaysIntoLoops(MachineLoopInfo &Loops) {
    for (const MachineLoop *Loop : Loops.getBase().getLoopsInPreorder())
      for (MachineBasicBlock *From : Loop->getHeader()->predecessors())
        if (!Loop->contains(From))
          mark(*From, From->getFirstTerminator());
  }

  int64_t NumMarks = 0;
};

/// Resources of merged instructions are given by registers that differ between lanes.
class MergedResources : public MachineFunctionPass {
public:
  static char ID;
  MergedResources() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Resources of merged instructions"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    removeFlags(MF);
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr &MI : make_early_inc_range(MBB)) {
        if (MI.isKill() && MI.getOperand(0).isImm())
          MI.eraseFromParent();
        else if (namesResource(MI))
          checkResource(MF, MI);
      }
    return true;
  }

private:
  static void checkResource(MachineFunction &MF, MachineInstr &MI) {
    // With too many of them, the merging pass has dropped all.
    SmallVector<MachineMemOperand *, 4> Others;
    unsigned NumMarks = 0;
    for (MachineMemOperand *MMO : MI.memoperands())
      MMO->getFlags() & ResourceMark ? void(++NumMarks) : Others.push_back(MMO);
    MI.setMemRefs(MF, Others);
    if (NumMarks != 1) {
      widen(MI);
      narrow(MI);
    }
  }

  /// How a sample's resource is given: by numbers, by registers with the same value in all lanes
  /// (1, 5), or by any registers (3, 4, 2).
  static void widen(MachineInstr &MI) {
    if (!TEXInstrInfo::isSampleInst(MI)) {
      auto &Type = const_cast<MachineOperand &>(LDSTInstrInfo::getResTypeOperand(MI));
      const ZGPUTDOprnd Index = ZGPUInstrInfo::getSrcOprnd(MI, 2);
      const bool IsConstant = !Index.isAbsent() && MI.getOperand(Index.First).isReg() &&
                              ZGPU::isConstReg(MI.getOperand(Index.First).getReg());
      if ((Type.getImm() == 1 || Type.getImm() == 5) && !IsConstant)
        Type.setImm(Type.getImm() + 1);
      return;
    }
    const unsigned Field = TEXInstrInfo::getTexTypeField(MI);
    if (Field != 0 && Field != 1 && Field != 5)
      return;
    const MachineOperand *pMOTexID = ZGPUInstrInfo::getTexIDOperand(MI);
    const MachineOperand *Sampler = ZGPUInstrInfo::getSamplerIDOperand(MI);
    assert(pMOTexID != NULL);
    const bool IsSameForAll =
        pMOTexID->isReg() && (ZGPU::isConstReg(pMOTexID->getReg()) ||
                              ZGPURegisterInfo::isNullRegister(pMOTexID->getReg()));
    if (Sampler && Sampler->isReg() && IsSameForAll)
      return;
    const bool HasNumbers = !pMOTexID->isReg() && (!Sampler || !Sampler->isReg());
    if (HasNumbers)
      return;
    TEXInstrInfo::setTexTypeField(MI, Field == 5 ? 2 : Field == 1 ? 3 : 4);
  }

  /// All lanes have the same resource after all when every way into the block ends with the same
  /// moves into its registers.
  static void narrow(MachineInstr &MI) {
    if (!TEXInstrInfo::isSampleInst(MI) || TEXInstrInfo::getTexTypeField(MI) != 3)
      return;
    std::optional<std::pair<Register, uint64_t>> Sources[2];
    const MachineOperand *IDs[] = {ZGPUInstrInfo::getTexIDOperand(MI),
                                   ZGPUInstrInfo::getSamplerIDOperand(MI)};
    for (unsigned I : {0, 1}) {
      if (!IDs[I] || !IDs[I]->isReg() || MI.getParent()->pred_empty())
        return;
      for (MachineBasicBlock *From : MI.getParent()->predecessors()) {
        const MachineInstr *Move = findLastMove(*From, IDs[I]->getReg());
        if (!Move)
          return;
        std::pair<Register, uint64_t> Source = {Move->getOperand(1).getReg(),
                                                ZGPUInstrInfo::getInstrModifiers(*Move)};
        if (Sources[I].value_or(Source) != Source)
          return;
        Sources[I] = Source;
      }
    }
    TEXInstrInfo::setTexTypeField(MI, 1);
  }

  /// The only move into Reg among the moves at the end of a block.
  static const MachineInstr *findLastMove(MachineBasicBlock &MBB, Register Reg) {
    const MachineInstr *Found = nullptr;
    for (auto I = MBB.getFirstTerminator(); I != MBB.begin();) {
      --I;
      if (I->getOpcode() != ZGPU::IMOVrr)
        break;
      if (I->getOperand(0).getReg() != Reg)
        continue;
      if (Found)
        return nullptr;
      Found = &*I;
    }
    return Found;
  }
};

} // namespace

char VirtualPHIInputs::ID = 0;
char TailMergeMarks::ID = 0;
char MergedResources::ID = 0;

static PassEntry<VirtualPHIInputs> PHIsEntry("zgpu-phi-inputs",
                                             "Inputs of PHIs as LLVM wants them");
static PassEntry<TailMergeMarks> MarksEntry("zgpu-tail-merge-marks",
                                            "Marks of texture and image instructions");
static PassEntry<MergedResources> ResourcesEntry("zgpu-merged-resources",
                                                 "Resources of merged instructions");

FunctionPass *createVirtualPHIInputs() { return new VirtualPHIInputs; }
FunctionPass *createTailMergeMarks() { return new TailMergeMarks; }
FunctionPass *createMergedResources() { return new MergedResources; }

} // namespace zgpu
