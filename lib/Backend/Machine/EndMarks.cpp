//===- EndMarks.cpp - What a wave needs no longer -------------------------===//
//
// A wave keeps its inputs, the helper lanes of its quads and its place in memory until it ends,
// unless the program says earlier that nobody needs them any more:
//
//   bary.f (ei) r0.x, 3, r0.x      the last read of the shader's input
//   nop (eq)                       helper lanes can go: nobody asks neighbours any more
//   nop (eolm), (eogm), (eostsc)   no accesses follow to local memory, to global memory, and in the
//                                  preamble no stores to shared constants
//
// A mark must run once, behind all instructions that it is about, and whichever way a fiber takes.
// So it stands in the first block outside loops that all ways from these instructions lead to, or
// nowhere if there is none. Blocks stand in an order in which joins follow all that leads to them
// (see JoinsLast.cpp), so no fiber is still on its way to such an instruction then.
//
// With dynamic wave sizes the last if and else also tells which of its sides is worth waiting for.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Machine/WaysOut.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"

using namespace llvm;

namespace zgpu {

namespace {

/// The last instruction of each block that needs something, in the order of the blocks.
using LastUsers = MapVector<MachineBasicBlock *, MachineInstr *>;

/// The order of blocks, and who leads to whom. It is only made when there is more than one block.
struct Blocks {
  explicit Blocks(MachineFunction &MF) : Dominators(MF), Loops(Dominators) {
    MF.RenumberBlocks();
    PostDominators.recalculate(MF);
    PostDominators.updateDFSNumbers();
    Dominators.getBase().updateDFSNumbers();
  }
  MachineDominatorTree Dominators;
  MachineLoopInfo Loops;
  PostDomTreeBase<MachineBasicBlock> PostDominators;
};

class ZGPUAttrInserter : public MachineFunctionPass {
public:
  static char ID;
  ZGPUAttrInserter() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "EI Insertion for last BARY"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addPreserved<MachineDominatorTree>();
    AU.addPreserved<MachineLoopInfo>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  void scan();
  void scan(MachineInstr &MI);
  bool needsHelperLanes(const MachineInstr &MI) const;

  void markEndOfInput();
  void markLast(const LastUsers &Users, uint64_t Flag);
  void markEndOfHelpers();
  MachineInstr *findLastCoordinate(MachineInstr &Last, bool &IsBetween) const;

  MachineBasicBlock *findEnd(const LastUsers &Users, bool IsAboutHelpers);
  SmallVector<MachineBasicBlock *, 16> collectWays(const LastUsers &Users, bool IsAboutHelpers,
                                                   int &LastNumber);
  void addForks(const LastUsers &Users, SmallVectorImpl<MachineBasicBlock *> &Ways);

  MachineInstr &insertDummyBary(MachineBasicBlock &MBB, MachineBasicBlock::iterator Where,
                                const DebugLoc &Loc, uint64_t Mods);
  void insertNops();
  void hintWaveSize();

  MachineFunction *MF;
  const ZGPUTargetMachine *TM;
  const ZGPUInstrInfo *TII;
  const TargetRegisterInfo *TRI;
  std::unique_ptr<Blocks> Graph; ///< null for a function of one block

  LastUsers Inputs, Helpers, LocalAccesses, GlobalAccesses, SharedStores;
  SmallPtrSet<MachineBasicBlock *, 8> Forks; ///< blocks that end with a branch
  MachineInstr *LastInitial = nullptr;       ///< reads input before the shader starts
  bool IsAllInitial, HasKill, HasLDLV, IsBetweenAverages;
  bool WaveOpsNeedHelpers;

  /// Flags of the NOPs before and behind an instruction.
  struct Nops {
    uint64_t Before = 0, Behind = 0;
  };
  MapVector<MachineInstr *, Nops> Marks;
};

} // namespace

//===----------------------------------------------------------------------===//
// Who needs what
//===----------------------------------------------------------------------===//

/// Runs before the shader's first instruction, or does nothing.
static bool isInitial(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case ZGPU::END:
  case ZGPU::IBARY:
  case ZGPU::ICONST:
  case ZGPU::IFAKEMOVri:
  case ZGPU::IFAKEMOV2ri:
  case ZGPU::IFAKEMOV3ri:
  case ZGPU::IFAKEMOV4ri:
  case ZGPU::ITEX:
  case ZGPU::ITEXMUL:
    return true;
  default:
    return isOutputInstruction(MI.getOpcode());
  }
}

static bool readsInput(unsigned InitialOpcode) {
  return InitialOpcode == ZGPU::IBARY || InitialOpcode == ZGPU::ICONST ||
         InitialOpcode == ZGPU::ITEX || InitialOpcode == ZGPU::ITEXMUL;
}

bool ZGPUAttrInserter::needsHelperLanes(const MachineInstr &MI) const {
  switch (MI.getOpcode()) {
  case ZGPU::AVGS:
  case ZGPU::UVGS:
  case ZGPU::BRCSTACTIVE16:
  case ZGPU::BRCSTACTIVE32:
  case ZGPU::QUADBRCST:
  case ZGPU::QUADSHFL:
    return true;
  case ZGPU::IMGsad:
  case ZGPU::IMGssd:
    return getTargetFeatureFlag(ChipFlag::ZF_IMG_DIFFERENCES_NEED_HELPER_LANES);
  case ZGPU::BANY:
    return WaveOpsNeedHelpers && !isWayOut(MI);
  case ZGPU::BALL:
  case ZGPU::GETONE:
  case ZGPU::IPSEUDO_SUBG_ARITH:
  case ZGPU::LPSEUDO_SUBG_ARITH:
  case ZGPU::MOVMSK:
  case ZGPU::PSEUDO_SUBGROUP_WAVESIZE:
    return WaveOpsNeedHelpers;
  default:
    return ZGPUInstrInfo::isUSHFL(MI) ||
           (ZGPUInstrInfo::IsDSPPGradient(&MI) &&
            !getTargetFeatureFlag(ChipFlag::ZF_GRADIENTS_NEED_NO_HELPER_LANES));
  }
}

void ZGPUAttrInserter::scan(MachineInstr &MI) {
  MachineBasicBlock *MBB = MI.getParent();
  if (!isInitial(MI))
    IsAllInitial = false;
  else if (readsInput(MI.getOpcode()))
    LastInitial = &MI;
  HasKill |= MI.getOpcode() == ZGPU::KILLFIBER;
  if (ZGPUInstrInfo::isInterpolationInstr(MI))
    Inputs[MBB] = &MI;
  HasLDLV |= LDSTInstrInfo::isLDLV(MI);

  if (isInPreamble(*MBB)) {
    if (LDSTInstrInfo::isSTOREsc(MI))
      SharedStores[MBB] = &MI;
    return;
  }
  if (FLOWInstrInfo::isBranch(MI))
    Forks.insert(MBB);
  const bool IsTexture = ZGPUInstrInfo::isTextureInstruction(MI);
  if (IsTexture)
    GlobalAccesses[MBB] = &MI;
  if ((IsTexture && TEXInstrInfo::usesDerivatives(MI)) || needsHelperLanes(MI)) {
    // What stands between two AVGS is one sample to the hardware, which ends with the second.
    const bool IsBracket = MI.getOpcode() == ZGPU::AVGS || MI.getOpcode() == ZGPU::UVGS;
    if (IsBracket)
      IsBetweenAverages = !IsBetweenAverages;
    if (!IsBetweenAverages)
      Helpers[MBB] = &MI;
  } else if (!IsTexture && LDSTInstrInfo::isLocalOrGenericAccess(MI)) {
    LocalAccesses[MBB] = &MI;
  } else if (!IsTexture && LDSTInstrInfo::isGlobalOrGenericAccess(MI)) {
    GlobalAccesses[MBB] = &MI;
  }
}

void ZGPUAttrInserter::scan() {
  for (LastUsers *Users : {&Inputs, &Helpers, &LocalAccesses, &GlobalAccesses, &SharedStores})
    Users->clear();
  Forks.clear();
  Marks.clear();
  LastInitial = nullptr;
  IsAllInitial = true;
  HasKill = HasLDLV = IsBetweenAverages = false;
  WaveOpsNeedHelpers =
      MF->getFunction().getParent()->getModuleFlag(ModuleName::IncludeHelperLaneInWaveops);
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB)
      scan(MI);
}

//===----------------------------------------------------------------------===//
// Where all ways meet
//===----------------------------------------------------------------------===//

/// A branch in front of a user keeps the helper lanes, unless all of its ways lead to the user:
/// fibers that go elsewhere still need their neighbours where these are.
void ZGPUAttrInserter::addForks(const LastUsers &Users,
                                SmallVectorImpl<MachineBasicBlock *> &Ways) {
  SmallPtrSet<MachineBasicBlock *, 16> Seen;
  for (const auto &[User, Last] : Users) {
    bool IsLeft = false; // if there is a way around the user, there is one for all that lead here
    for (MachineDomTreeNode *Node = Graph->Dominators.getNode(User); Node; Node = Node->getIDom()) {
      MachineBasicBlock *MBB = Node->getBlock();
      IsLeft |= !Graph->PostDominators.dominates(User, MBB);
      const bool IsKnown = MBB != User && Users.count(MBB);
      if (IsLeft && !Seen.insert(MBB).second)
        break;
      if (IsLeft && Forks.count(MBB))
        Ways.push_back(MBB);
      else if (!IsLeft && IsKnown) // nothing above is left by the way that is left here
        break;
    }
  }
}

/// The blocks behind which a mark must stand. LastNumber becomes the number of the last block from
/// which a fiber can still come to a user.
SmallVector<MachineBasicBlock *, 16>
ZGPUAttrInserter::collectWays(const LastUsers &Users, bool IsAboutHelpers, int &LastNumber) {
  SmallVector<MachineBasicBlock *, 16> Ways;
  SmallPtrSet<const MachineLoop *, 4> Known;
  SmallVector<const MachineLoop *, 4> Outermost;
  auto AddLoop = [&](MachineBasicBlock *MBB) {
    const MachineLoop *Loop = Graph->Loops.getLoopFor(MBB);
    while (Loop && Loop->getParentLoop())
      Loop = Loop->getParentLoop();
    if (Loop && Known.insert(Loop).second)
      Outermost.push_back(Loop);
  };
  for (const auto &[MBB, Last] : Users) {
    Ways.push_back(MBB);
    LastNumber = std::max(LastNumber, MBB->getNumber());
    AddLoop(MBB);
  }
  if (IsAboutHelpers)
    addForks(Users, Ways);
  for (unsigned I = 0; I != Outermost.size(); ++I) {
    SmallVector<MachineBasicBlock *, 4> Exits;
    Outermost[I]->getExitBlocks(Exits);
    for (MachineBasicBlock *Exit : Exits)
      AddLoop(Exit);
    Ways.append(Exits.begin(), Exits.end());
    for (const MachineBasicBlock *MBB : Outermost[I]->blocks())
      LastNumber = std::max(LastNumber, MBB->getNumber() + 1);
  }
  return Ways;
}

/// The first block outside loops that all ways from the users lead to; null when there is none.
MachineBasicBlock *ZGPUAttrInserter::findEnd(const LastUsers &Users, bool IsAboutHelpers) {
  if (!Graph)
    return &MF->front();
  int LastNumber = -1;
  const SmallVector<MachineBasicBlock *, 16> Ways = collectWays(Users, IsAboutHelpers, LastNumber);
  auto &Tree = Graph->PostDominators;
  auto *Node = Tree.getNode(Ways.front());
  for (MachineBasicBlock *Way : Ways)
    while (Node && Node->getBlock() && !Tree.dominates(Node, Tree.getNode(Way)))
      Node = Node->getIDom();
  // A loop would run the mark again, with nothing left to give back.
  while (Node && Node->getBlock() &&
         (Node->getBlock()->empty() || Node->getBlock()->getNumber() < LastNumber ||
          Graph->Loops.getLoopFor(Node->getBlock())))
    Node = Node->getIDom();
  return Node ? Node->getBlock() : nullptr;
}

//===----------------------------------------------------------------------===//
// Inputs
//===----------------------------------------------------------------------===//

/// An interpolation without effect, for a mark that has no other place.
MachineInstr &ZGPUAttrInserter::insertDummyBary(MachineBasicBlock &MBB,
                                                MachineBasicBlock::iterator Where,
                                                const DebugLoc &Loc, uint64_t Mods) {
  auto GetRegister = [&](Register Reg) {
    return ZGPURegisterInfo::getRegForRegFileMode(Reg, *TM, /*AllowVGPR=*/false);
  };
  return *BuildMI(MBB, Where, Loc, TII->get(ZGPU::BARYi), ZGPU::HW_R63)
              .addImm(0)
              .addReg(GetRegister(ZGPU::R0_a), RegState::Undef)
              .addReg(GetRegister(ZGPU::R0_b), RegState::Undef)
              .addImm(Mods);
}

void ZGPUAttrInserter::markEndOfInput() {
  MachineInstr *Last = nullptr;
  if (Inputs.empty()) {
    // What came before the shader started is held, too. A kill ends that by itself.
    if (HasKill || !LastInitial || IsAllInitial)
      return;
    MachineBasicBlock &First = TM->getCompileOptions().EnableEarlyPreamble
                                   ? *getFirstBlockAfterPreamble(*MF)
                                   : MF->front();
    Last = &insertDummyBary(First, First.begin(), LastInitial->getDebugLoc(), 0);
  } else {
    MachineBasicBlock *End = findEnd(Inputs, /*IsAboutHelpers=*/false);
    if (!End)
      return;
    Last = Inputs.lookup(End);
    if (!Last)
      Last = &insertDummyBary(*End, End->begin(), End->front().getDebugLoc(), 0);
    else if (LDSTInstrInfo::isLDLV(*Last) ||
             (ZGPUInstrInfo::isFLAT(*Last) &&
              getTargetFeatures().getWorkarounds().has(Workaround::FlatNeedsDummyBaryForEI)))
      Last = &insertDummyBary(*End, std::next(Last->getIterator()), Last->getDebugLoc(),
                              Mod::ShortSync | Mod::ComponentX);
  }
  assert(ZGPUInstrInfo::isInterpolationInstr(*Last) && "EI attached to non interp instr");
  uint64_t Mods = ZGPUInstrInfo::getInstrModifiers(*Last) | Mod::EndOfInput;
  if (HasLDLV)
    Mods = (Mods & ~Mod::LongSync) | Mod::ShortSync;
  ZGPUInstrInfo::setInstrModifiers(*Last, Mods);
}

//===----------------------------------------------------------------------===//
// Helper lanes and memory
//===----------------------------------------------------------------------===//

void ZGPUAttrInserter::markLast(const LastUsers &Users, uint64_t Flag) {
  if (Users.empty())
    return;
  MachineBasicBlock *End =
      Flag == Mod::EndOfSharedStores ? getPreamble(*MF) : findEnd(Users, /*IsAboutHelpers=*/false);
  if (!End || End->empty())
    return;
  MachineInstr *Last = Users.lookup(End);
  if (Last && Last->getOpcode() != ZGPU::END)
    Marks[Last].Behind |= Flag;
  else
    Marks[Last ? Last : &End->front()].Before |= Flag;
}

/// A sample needs its neighbours' coordinates, not the neighbours: these can go as soon as they
/// have computed them. Looks for the last instruction that does so; null when there is none in the
/// block.
MachineInstr *ZGPUAttrInserter::findLastCoordinate(MachineInstr &Last, bool &IsBetween) const {
  SmallSetVector<Register, 8> Coordinates;
  IsBetween = false;
  for (MachineInstr &MI :
       make_range(MachineBasicBlock::reverse_iterator(Last), Last.getParent()->rend())) {
    const bool MayWriteMore = ZGPUInstrInfo::hasInstrModifiers(MI) && !MI.isTerminator() &&
                              Mod::RepeatCount.get(ZGPUInstrInfo::getInstrModifiers(MI));
    for (const MachineOperand &Result : MI.defs())
      if (Result.getReg() && &MI != &Last &&
          (MayWriteMore || any_of(Coordinates, [&](Register Reg) {
             return TRI->regsOverlap(Reg, Result.getReg());
           })))
        return &MI;
    if (MI.getOpcode() == ZGPU::AVGS || MI.getOpcode() == ZGPU::UVGS)
      IsBetween = !IsBetween;
    if (!TEXInstrInfo::usesDerivatives(MI))
      continue;
    // Some of these are no coordinates. Then the mark comes a little later than it could.
    for (const MachineOperand &Source : MI.uses())
      if (Source.isReg() && Source.getReg()) {
        if (Source.getReg() >= ZGPU::HW_AL0 && Source.getReg() <= ZGPU::HW_AL7)
          return nullptr; // an alias, which is no register
        Coordinates.insert(Source.getReg());
      }
  }
  return nullptr;
}

void ZGPUAttrInserter::markEndOfHelpers() {
  if (Helpers.empty())
    return;
  MachineBasicBlock *End = findEnd(Helpers, /*IsAboutHelpers=*/true);
  if (!End)
    return;
  MachineInstr *Last = Helpers.lookup(End);
  if (!Last) {
    Marks[&End->front()].Before |= Mod::EndOfHelpers;
  } else if (needsHelperLanes(*Last)) {
    Marks[Last].Behind |= Mod::EndOfHelpers;
  } else {
    bool IsBetween;
    MachineInstr *Coordinate = findLastCoordinate(*Last, IsBetween);
    if (Coordinate && !IsBetween)
      Marks[Coordinate].Behind |= Mod::EndOfHelpers;
    else
      Marks[Last].Before |= Mod::EndOfHelpers;
  }
}

void ZGPUAttrInserter::insertNops() {
  for (const auto &Mark : Marks) {
    MachineInstr *MI = Mark.first;
    MachineBasicBlock &MBB = *MI->getParent();
    auto Insert = [&](MachineBasicBlock::iterator Where, uint64_t Word) {
      if (Word)
        BuildMI(MBB, Where, MI->getDebugLoc(), TII->get(ZGPU::NOP))
            .addImm(0)
            .addImm(Mod::ComponentX | Word);
    };
    Insert(MI, Mark.second.Before);
    Insert(std::next(MI->getIterator()), Mark.second.Behind);
  }
}

//===----------------------------------------------------------------------===//
// Wave sizes
//===----------------------------------------------------------------------===//

namespace {
struct PathCosts {
  uint64_t Arithmetic = 0, Accesses = 0, Textures = 0;

  void add(const MachineBasicBlock &MBB) {
    for (const MachineInstr &MI : MBB) {
      Arithmetic += ZGPUInstrInfo::isMovOrALUInstruction(MI);
      Accesses += LDSTInstrInfo::isLoadStore(MI);
      Textures += ZGPUInstrInfo::isTextureInstruction(MI);
    }
  }
  bool isShort() const { return !Accesses && !Textures; }
  /// A single access to memory outweighs all arithmetic.
  uint64_t getSize() const { return (Accesses << 32) + Arithmetic; }
};
} // namespace

/// A side that only computes isn't worth two waves when the other one waits for textures.
void ZGPUAttrInserter::hintWaveSize() {
  if (!Graph)
    return;
  MachineBasicBlock *Exit = nullptr;
  for (MachineBasicBlock &MBB : *MF)
    if (MBB.succ_empty()) {
      if (Exit)
        return;
      Exit = &MBB;
    }
  if (!Exit || !Graph->Dominators.getNode(Exit))
    return;
  const MachineDomTreeNode *Above = Graph->Dominators.getNode(Exit)->getIDom();
  if (!Above)
    return;
  MachineBasicBlock *Fork = Above->getBlock();
  const auto *Behind = Graph->PostDominators.getNode(Fork)->getIDom();
  MachineBasicBlock *Taken = nullptr, *Other = nullptr;
  SmallVector<MachineOperand, 4> Condition;
  if (!Behind || Behind->getBlock() != Exit || Fork->empty() ||
      !FLOWInstrInfo::isConditionalBranch(Fork->back()) ||
      TII->analyzeBranch(*Fork, Taken, Other, Condition) || !Taken || !Fork->getNextNode())
    return;

  auto Measure = [&](MachineBasicBlock *First) {
    PathCosts Costs;
    SmallPtrSet<MachineBasicBlock *, 16> Seen{Exit};
    SmallVector<MachineBasicBlock *, 16> Worklist{First};
    while (!Worklist.empty()) {
      MachineBasicBlock *MBB = Worklist.pop_back_val();
      if (!Seen.insert(MBB).second)
        continue;
      Costs.add(*MBB);
      Worklist.append(MBB->succ_begin(), MBB->succ_end());
    }
    return Costs;
  };
  constexpr unsigned MuchLonger = 10;
  auto IsMinor = [](const PathCosts &Short, const PathCosts &Long) {
    return Short.isShort() && Long.Textures &&
           (!Long.getSize() || Short.getSize() / Long.getSize() < MuchLonger);
  };
  constexpr unsigned TakenSide = 1, OtherSide = 2;
  const PathCosts OfTaken = Measure(Taken), OfOther = Measure(Fork->getNextNode());
  const unsigned Sides = IsMinor(OfTaken, OfOther)   ? OtherSide
                         : IsMinor(OfOther, OfTaken) ? TakenSide
                                                     : TakenSide | OtherSide;
  MachineInstr &Branch = Fork->back();
  ZGPUInstrInfo::setInstrModifiers(Branch, ZGPUInstrInfo::getInstrModifiers(Branch) |
                                               Mod::BranchMode.put(Sides));
}

//===----------------------------------------------------------------------===//

bool ZGPUAttrInserter::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  TM = &getTargetMachine(Function);
  const CompileOptions &Options = TM->getCompileOptions();
  const unsigned Stage = getShaderLangFirstElement(Function.getFunction().getParent());
  const bool IsFragment = Stage == ShaderType::Fragment;
  if (!IsFragment && !Options.EnableDynamicWaveSize)
    return false;
  TII = static_cast<const ZGPUInstrInfo *>(Function.getSubtarget().getInstrInfo());
  TRI = Function.getSubtarget().getRegisterInfo();

  scan();
  Graph = Function.size() > 1 ? std::make_unique<Blocks>(Function) : nullptr;
  if (IsFragment)
    markEndOfInput();
  if (!IsAllInitial) {
    markEndOfHelpers();
    if (Stage == ShaderType::Compute && Options.EnableEndOfLocalMem)
      markLast(LocalAccesses, Mod::EndOfLocalMemory);
    else if (Stage != ShaderType::Compute && Options.EnableEndOfGlobalMem)
      markLast(GlobalAccesses, Mod::EndOfGlobalMemory);
    if (Options.EnableEOSTSC && getPreamble(Function))
      markLast(SharedStores, Mod::EndOfSharedStores);
  }
  insertNops();
  if (Options.EnableDynamicWaveSize)
    hintWaveSize();
  Graph.reset();
  return true;
}

char ZGPUAttrInserter::ID = 0;

static PassEntry<ZGPUAttrInserter> Entry("zgpu-end-marks", "EI Insertion for last BARY");

FunctionPass *createZGPUAttrInserter() { return new ZGPUAttrInserter; }

} // namespace zgpu
