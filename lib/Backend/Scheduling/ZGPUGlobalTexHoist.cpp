//===- ZGPUGlobalTexHoist.cpp - Textures are read before a branch ---------===//
//
//   a:  if (c) goto t;                a:  x = sample p; if (c) goto t;
//   f:  ...                     =>    f:  ...
//   t:  ...                           t:  ...
//   j:  x = sample p; ... x ...       j:  ... x ...
//
// A sample that is read in any case can be on its way while the shader does something else, and
// textures that start together are waited for once. So a sample moves up, with the arithmetic that
// makes its coordinates, into a block
//
// - that always leads to it, in the same loop and not far away,
// - that ends in a conditional branch, and knows all other inputs,
// - in which it meets other textures, or from which it would take long to the next one, for example
//   through a loop (or it only asks for the size of the texture, which fetches nothing), and
// - where, and on the way from which, the longer life of the result costs no wave.
//
// The textures of a block go all, or none.
//
// With do-ctrl-ineq-hoist they also rise out of one side of a branch. There they are read for those
// fibers only that take this side:
//
//   a:  if (c) goto t;           =>   a:  if (c) x = sample p; if (c) goto t;
//   t:  x = sample p; ... x ...       t:  ... x ...
//
// These instructions stand for short branches that PredicatedSamples.cpp makes.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/ZGPUMIRInterface.h"
#include "Backend/Scheduling/ExpectedWaves.h"
#include "Backend/Scheduling/Passes.h"
#include "Backend/Scheduling/Speculation.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachinePostDominators.h"
#include "llvm/Support/CommandLine.h"

#define DEBUG_TYPE "zgpu-global-tex-hoist"

using namespace llvm;

namespace zgpu {

STATISTIC(NumHoisted, "Number of global tex hoist performed.");

static cl::opt<bool> GlobalTexHoist("global-tex-hoist",
                                    cl::desc("Perform global scheduling for texture instructions"),
                                    cl::init(true));
static cl::opt<bool> DoCtrlIneqHoist(
    "do-ctrl-ineq-hoist",
    cl::desc("Perform global scheduling for control inequivalent texture instructions"),
    cl::init(false));
static cl::opt<unsigned> DomSetMBBThreshold("dom-set-mbb-threshold",
                                            cl::desc("Maximum number of MBBs to consider."),
                                            cl::init(4), cl::Hidden);
static cl::opt<unsigned> MaxHoists("max-hoists", cl::desc("Maximum number of Tex hoists."),
                                   cl::init(~0u), cl::Hidden);

namespace {

using ChainSet = SmallSetVector<MachineInstr *, 16>;

/// A texture instruction that can move, with what goes along.
struct Packet {
  MachineInstr *Texture;
  ChainSet Chain;        ///< the texture, and what computes its operands in its block
  ChainSet ExtChain;     ///< what keeps the registers of these alive
  int RegDelta;          ///< registers that live longer
  unsigned Guard = None; ///< for blocks that don't always lead to the texture

  static constexpr unsigned None = ~0u;
};

/// The branch that decides whether some textures are read.
struct PacketGuard {
  MachineInstr *Branch;
  bool IsIfFalse;                            ///< they are read where the predicate is false
  ChainSet Chain;                            ///< what computes the predicate in the branch's block
  SmallVector<MachineBasicBlock *, 4> Above; ///< where the predicate can be known
};

class ZGPUGlobalTexHoist : public MachineFunctionPass {
public:
  static char ID;
  ZGPUGlobalTexHoist() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "PreRA ZGPU Global Tex Scheduling"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<MachineLoopInfo>();
    AU.addRequired<MachineDominatorTree>();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool doInitialization(Module &) override {
    Hoists = 0;
    return false;
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  using BlockSet = SmallPtrSet<const MachineBasicBlock *, 8>;

  bool isCandidate(const MachineInstr &MI) const;
  void collectPackets(MachineBasicBlock &MBB);
  SmallVector<MachineBasicBlock *, 4> findTargets(MachineBasicBlock &MBB) const;
  Optional<PacketGuard> findGuard(const MachineBasicBlock &Top) const;
  bool collectChain(Packet &P, BlockSet &Inputs) const;
  bool isKnownIn(const BlockSet &Inputs, const MachineBasicBlock &Target) const;
  bool addExtensions(MachineInstr &MI, const SmallDenseSet<unsigned> &TextureRegs, Packet &P) const;
  int getRegDelta(const ChainSet &Chain) const;

  bool isProfitable(MachineBasicBlock &Target, ArrayRef<unsigned> Candidates) const;
  bool isAboveLoop(const MachineBasicBlock &Target, const MachineBasicBlock &Source) const;
  bool isFarFromNextAccess(MachineBasicBlock &Target, const MachineBasicBlock &Source) const;
  bool keepsWaves(MachineBasicBlock &Target, ArrayRef<unsigned> Candidates);
  void hoist(MachineBasicBlock &Target, ArrayRef<unsigned> Candidates);
  bool alwaysReads(const MachineBasicBlock &Target, const Packet &P) const {
    return PostDomTree->dominates(P.Texture->getParent(), const_cast<MachineBasicBlock *>(&Target));
  }
  bool canMoveTo(MachineBasicBlock &Target, const ChainSet &Chain, MachineBasicBlock &Home) const;
  void move(MachineBasicBlock &Target, MachineBasicBlock::iterator Place, MachineBasicBlock &Home,
            const ChainSet &Chain, const ChainSet &ExtChain);
  void predicate(MachineInstr &Texture, const PacketGuard &Guard);

  MachineFunction *MF = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  const MachineLoopInfo *Loops = nullptr;
  MachineDominatorTree *DomTree = nullptr;
  std::unique_ptr<MachinePostDominatorTree> PostDomTree;

  std::vector<Packet> Packets;
  std::vector<PacketGuard> Guards;
  MapVector<MachineBasicBlock *, SmallVector<unsigned, 4>> Targets; ///< packets by target
  struct TextureCount {
    unsigned Present = 0, Hoistable = 0;
  };
  DenseMap<const MachineBasicBlock *, TextureCount> Textures;
  std::vector<bool> IsHoisted; ///< by packet
  BlockSet Preamble;
  SmallVector<MachineBasicBlock *, 4> KillMBBs;
  LivenessMap Liveness; ///< empty when it isn't valid
  unsigned MaxPressure = 0;
  unsigned Hoists = 0; ///< in all functions of the module
};

} // namespace

//===----------------------------------------------------------------------===//
// What can move
//===----------------------------------------------------------------------===//

/// The size of a texture takes as long as a sample, but needs no coordinates.
static bool isQuery(const MachineInstr &MI) { return isFamily(MI, ZGPU::Family::GETSIZE); }

bool ZGPUGlobalTexHoist::isCandidate(const MachineInstr &MI) const {
  if (isQuery(MI))
    return true;
  return TEXInstrInfo::isTexture(MI) && hasISAOpcode(MI, 0, 1, 3, 5) &&
         !ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode()) &&
         (!MI.mayLoad() || MI.isDereferenceableInvariantLoad(nullptr)); // no image
}

/// The blocks that always lead to MBB, the nearest one first.
SmallVector<MachineBasicBlock *, 4> ZGPUGlobalTexHoist::findTargets(MachineBasicBlock &MBB) const {
  SmallVector<MachineBasicBlock *, 4> Result;
  MachineDomTreeNode *Node = DomTree->getNode(&MBB);
  for (unsigned Step = 0; Node && Step != DomSetMBBThreshold; ++Step) {
    Node = Node->getIDom();
    MachineBasicBlock *Target = Node ? Node->getBlock() : nullptr;
    if (!Target || Loops->getLoopFor(Target) != Loops->getLoopFor(&MBB) || Preamble.count(Target) ||
        !PostDomTree->dominates(&MBB, Target))
      break;
    Result.push_back(Target);
  }
  return Result;
}

/// The branch in front of Top, when Top is one of its sides and is reached in no other way.
Optional<PacketGuard> ZGPUGlobalTexHoist::findGuard(const MachineBasicBlock &Top) const {
  MachineBasicBlock *From = Top.pred_size() == 1 ? *Top.pred_begin() : nullptr;
  MachineInstr *Branch = From && From->succ_size() == 2 ? findConditionalBranch(*From) : nullptr;
  if (!Branch || Branch->getOpcode() != ZGPU::BRANCH || Preamble.count(From) ||
      Loops->getLoopFor(From) != Loops->getLoopFor(&Top))
    return None;
  const Register Predicate = Branch->getOperand(0).getReg();
  if (!Predicate.isVirtual() || !ZGPURegisterInfo::isPredRegisterClass(MRI->getRegClass(Predicate)))
    return None;
  const bool IsTarget = FLOWInstrInfo::getBranchTargetMBB(*Branch) == &Top;
  const bool IsInverted = ZGPUInstrInfo::getSrcModifier(*Branch, 0) == Negate;
  PacketGuard Guard = {Branch, IsTarget == IsInverted, {}, {From}};
  // Further up the predicate must be computed there, too.
  Packet Compare = {MRI->getVRegDef(Predicate), {}, {}, 0};
  BlockSet Inputs;
  if (!Compare.Texture)
    return None;
  if (Compare.Texture->getParent() != From)
    Inputs.insert(Compare.Texture->getParent());
  else if (!collectChain(Compare, Inputs))
    return Guard;
  Guard.Chain = std::move(Compare.Chain);
  for (MachineBasicBlock *Target : findTargets(*From))
    if (isKnownIn(Inputs, *Target))
      Guard.Above.push_back(Target);
  return Guard;
}

bool ZGPUGlobalTexHoist::isKnownIn(const BlockSet &Inputs, const MachineBasicBlock &Target) const {
  return all_of(Inputs, [&](const MachineBasicBlock *Input) {
    return DomTree->dominates(const_cast<MachineBasicBlock *>(Input),
                              const_cast<MachineBasicBlock *>(&Target));
  });
}

/// What follows MI to keep registers alive goes along, when all of these belong to the texture.
bool ZGPUGlobalTexHoist::addExtensions(MachineInstr &MI, const SmallDenseSet<unsigned> &TextureRegs,
                                       Packet &P) const {
  for (MachineInstr *Next = MI.getNextNode();
       Next && ZGPUInstrInfo::isExtendRegUseInstruction(*Next); Next = Next->getNextNode()) {
    for (unsigned I = 0; I + 1 < Next->getNumExplicitOperands(); ++I)
      if (!Next->getOperand(I).isReg() || !TextureRegs.count(Next->getOperand(I).getReg()))
        return false;
    P.ExtChain.insert(Next);
  }
  return true;
}

/// Fails when something that the texture needs must stay in its block. Inputs: the other blocks
/// that it reads from.
bool ZGPUGlobalTexHoist::collectChain(Packet &P, BlockSet &Inputs) const {
  SmallDenseSet<unsigned> TextureRegs;
  SmallVector<MachineInstr *, 4> Combines;
  const MachineBasicBlock *Home = P.Texture->getParent();
  P.Chain.insert(P.Texture);
  for (unsigned Next = 0; Next != P.Chain.size(); ++Next) {
    MachineInstr &MI = *P.Chain[Next];
    if (MI.getOpcode() == ZGPU::IMOVA1i)
      continue;
    if (&MI != P.Texture && !ZGPUInstrInfo::isMovInstruction(MI) &&
        !ZGPUInstrInfo::isALU2OrVector(MI) && !ZGPUInstrInfo::isALU3OrVector(MI) &&
        !ZGPUInstrInfo::isCombineInstruction(MI) && !isClass(MI, ZGPU::ZIC_EFU))
      return false;
    if (ZGPUInstrInfo::isRelativeAddressing(MI) || ZGPUInstrInfo::isInterpolationInstr(MI) ||
        ZGPUInstrInfo::hasLocalMemoryOperand(MI) || (&MI != P.Texture && MI.mayLoadOrStore()))
      return false;
    // A block in between may write to the register.
    if (MI.getOpcode() == ZGPU::READ_REG)
      return false;
    if (ZGPUInstrInfo::usesA1Register(MI)) {
      MachineInstr *Before = MI.getPrevNode();
      if (!Before || Before->getOpcode() != ZGPU::IMOVA1i)
        return false;
      TextureRegs.insert(Before->getOperand(0).getReg());
      P.Chain.insert(Before);
    }
    for (const MachineOperand &Op : MI.uses()) {
      if (!Op.isReg() || !Op.getReg())
        continue;
      const Register Reg = Op.getReg();
      if (Reg.isPhysical()) {
        if (!ZGPURegisterInfo::isNullRegister(Reg) && !ZGPU::isConstReg(Reg) && Reg != ZGPU::HW_A1)
          return false;
        continue;
      }
      if (&MI == P.Texture)
        TextureRegs.insert(Reg);
      MachineInstr *Source = MRI->getVRegDef(Reg);
      if (!Source || ZGPUInstrInfo::blockEndsWithGetOneOrLast(*Source->getParent()))
        return false;
      if (Source->getParent() != Home) {
        if (!ZGPUInstrInfo::blockEndsWithPreambleMarker(*Source->getParent()))
          Inputs.insert(Source->getParent());
        continue;
      }
      P.Chain.insert(Source);
      for (MachineInstr &User : MRI->use_instructions(Reg))
        if (ZGPUInstrInfo::isCombineInstruction(User))
          Combines.push_back(&User);
    }
    if (!addExtensions(MI, TextureRegs, P))
      return false;
  }
  for (MachineInstr *Combine : Combines) {
    for (const MachineOperand &Op : Combine->uses())
      if (Op.isReg() && Op.getReg().isVirtual() && !P.Chain.count(MRI->getVRegDef(Op.getReg())))
        return false;
    P.Chain.insert(Combine);
  }
  return true;
}

int ZGPUGlobalTexHoist::getRegDelta(const ChainSet &Chain) const {
  int Delta = 0;
  for (const MachineInstr *MI : Chain)
    for (const MachineOperand &Op : MI->operands())
      if (Op.isReg() && Op.getReg().isVirtual())
        Delta += Op.isDef() ? 1 : -int(MRI->hasOneUse(Op.getReg()));
  return Delta;
}

void ZGPUGlobalTexHoist::collectPackets(MachineBasicBlock &MBB) {
  Optional<SmallVector<MachineBasicBlock *, 4>> Above;
  unsigned Guard = Packet::None;
  for (MachineInstr &MI : MBB) {
    if (ZGPUInstrInfo::isKill(MI) && (KillMBBs.empty() || KillMBBs.back() != &MBB))
      KillMBBs.push_back(&MBB);
    if (!isCandidate(MI))
      continue;
    ++Textures[&MBB].Present;
    if (!Above) {
      Above = findTargets(MBB);
      if (DoCtrlIneqHoist)
        if (Optional<PacketGuard> Found = findGuard(Above->empty() ? MBB : *Above->back())) {
          Guard = Guards.size();
          Guards.push_back(std::move(*Found));
        }
    }
    Packet P = {&MI, {}, {}, 0};
    if (TEXInstrInfo::supportPredication(MI))
      P.Guard = Guard;
    if (Above->empty() && P.Guard == Packet::None)
      continue;
    BlockSet Inputs;
    if (!collectChain(P, Inputs))
      continue;
    P.RegDelta = getRegDelta(P.Chain);
    bool HasTarget = false;
    auto AddTargets = [&](ArrayRef<MachineBasicBlock *> Blocks) {
      for (MachineBasicBlock *Target : Blocks)
        if (!Target->empty() && isKnownIn(Inputs, *Target)) {
          Targets[Target].push_back(Packets.size());
          HasTarget = true;
        }
    };
    AddTargets(*Above);
    if (P.Guard != Packet::None)
      AddTargets(Guards[P.Guard].Above);
    if (HasTarget) {
      ++Textures[&MBB].Hoistable;
      Packets.push_back(std::move(P));
    }
  }
}

//===----------------------------------------------------------------------===//
// What pays
//===----------------------------------------------------------------------===//

/// Is there enough to do from here to the next access to hide this one?
bool ZGPUGlobalTexHoist::isFarFromNextAccess(MachineBasicBlock &Target,
                                             const MachineBasicBlock &Source) const {
  constexpr unsigned FarAway = 160;
  MapVector<MachineBasicBlock *, unsigned> Distances;
  Distances.insert({&Target, 0});
  for (unsigned Next = 0; Next != Distances.size(); ++Next) {
    auto [MBB, Distance] = *(Distances.begin() + Next);
    for (const MachineInstr &MI : *MBB) {
      if (ZGPUInstrInfo::isNonLocalMemoryAccess(&MI))
        return Distance >= FarAway;
      ++Distance;
    }
    for (MachineBasicBlock *Successor : MBB->successors())
      if (Successor != &Source)
        Distances.insert({Successor, Distance});
  }
  return false;
}

/// Is there a loop on the way from Target to Source?
bool ZGPUGlobalTexHoist::isAboveLoop(const MachineBasicBlock &Target,
                                     const MachineBasicBlock &Source) const {
  SmallSetVector<const MachineBasicBlock *, 8> Way;
  Way.insert(&Source);
  for (unsigned Next = 0; Next != Way.size(); ++Next)
    for (const MachineBasicBlock *Predecessor : Way[Next]->predecessors()) {
      if (Loops->getLoopDepth(Predecessor) > Loops->getLoopDepth(&Target))
        return true;
      if (Predecessor != &Target)
        Way.insert(Predecessor);
    }
  return false;
}

bool ZGPUGlobalTexHoist::isProfitable(MachineBasicBlock &Target,
                                      ArrayRef<unsigned> Candidates) const {
  // A killed pixel needs no textures.
  for (MachineBasicBlock *Kill : KillMBBs)
    if (DomTree->dominates(&Target, Kill) || PostDomTree->dominates(Kill, &Target))
      return false;
  const MachineBasicBlock &First = *Packets[Candidates.front()].Texture->getParent();
  if (isAboveLoop(Target, First) ||
      all_of(Candidates, [this](unsigned Number) { return isQuery(*Packets[Number].Texture); }))
    return true;
  if (Candidates.size() > 1)
    return any_of(Candidates,
                  [&](unsigned Number) { return Packets[Number].Texture->getParent() != &First; });
  return Textures.lookup(&Target).Present ||
         (alwaysReads(Target, Packets[Candidates.front()]) && isFarFromNextAccess(Target, First));
}

/// The results live from the target on. Nowhere on their way may that cost a wave.
bool ZGPUGlobalTexHoist::keepsWaves(MachineBasicBlock &Target, ArrayRef<unsigned> Candidates) {
  if (any_of(Target, [](const MachineInstr &MI) { return ZGPUInstrInfo::isMoveToAddrReg(MI); }))
    return false;
  if (Liveness.empty())
    ZGPUMIRInterface::computeLiveness(*MF, Liveness, MaxPressure);
  auto GetPeak = [&](const MachineBasicBlock &MBB) -> int {
    const LivenessSummary &Block = Liveness[MBB.getNumber()];
    return ZGPUMIRInterface::getPressure(Block.PeakFull.count(), Block.PeakHalf.count());
  };
  DenseMap<const MachineBasicBlock *, int> Expected;
  Expected[&Target] = GetPeak(Target);
  for (unsigned Number : Candidates) {
    const Packet &P = Packets[Number];
    Expected[&Target] += P.RegDelta;
    SmallSetVector<MachineBasicBlock *, 8> Way;
    Way.insert(P.Texture->getParent());
    for (unsigned Next = 0; Next != Way.size(); ++Next) {
      MachineBasicBlock *MBB = Way[Next];
      Expected.try_emplace(MBB, GetPeak(*MBB)).first->second += P.RegDelta;
      for (MachineBasicBlock *Predecessor : MBB->predecessors())
        if (Predecessor != &Target)
          Way.insert(Predecessor);
    }
  }
  auto GetWaves = [&](unsigned Pressure) { return getUsefulWaves(*MF, *Loops, Pressure); };
  const unsigned Waves = GetWaves(MaxPressure);
  return all_of(Expected,
                [&](const auto &Block) { return GetWaves(std::max(Block.second, 0)) >= Waves; });
}

//===----------------------------------------------------------------------===//
// The move
//===----------------------------------------------------------------------===//

/// What an earlier texture took along must have gone far enough.
bool ZGPUGlobalTexHoist::canMoveTo(MachineBasicBlock &Target, const ChainSet &Chain,
                                   MachineBasicBlock &Home) const {
  return all_of(Chain, [&](MachineInstr *MI) {
    return MI->getParent() == &Home || DomTree->dominates(MI->getParent(), &Target);
  });
}

void ZGPUGlobalTexHoist::move(MachineBasicBlock &Target, MachineBasicBlock::iterator Place,
                              MachineBasicBlock &Home, const ChainSet &Chain,
                              const ChainSet &ExtChain) {
  for (MachineInstr &MI : make_early_inc_range(Home)) {
    if (!Chain.count(&MI) && !ExtChain.count(&MI))
      continue;
    for (const MachineOperand &Op : MI.uses())
      if (Op.isReg() && Op.getReg().isVirtual())
        MRI->clearKillFlags(Op.getReg());
    Target.splice(Place, &Home, MI.getIterator());
  }
}

void ZGPUGlobalTexHoist::predicate(MachineInstr &Texture, const PacketGuard &Guard) {
  const MachineOperand &Predicate = Guard.Branch->getOperand(0);
  MRI->clearKillFlags(Predicate.getReg());
  MachineInstr *New =
      TM->getInstrInfo()->buildPredicatedInstr(*MF, Texture, Predicate, Guard.IsIfFalse);
  New->setMemRefs(*MF, Texture.memoperands());
  Texture.getParent()->insert(Texture.getIterator(), New);
  Texture.eraseFromParent();
}

void ZGPUGlobalTexHoist::hoist(MachineBasicBlock &Target, ArrayRef<unsigned> Candidates) {
  constexpr unsigned MostPredicates = 4;
  MachineInstr *Branch = findConditionalBranch(Target);
  if (!Branch)
    return;
  SmallSetVector<Register, MostPredicates> Predicates;
  if (Branch->getOpcode() == ZGPU::BRANCH)
    Predicates.insert(Branch->getOperand(0).getReg());
  for (unsigned Number : Candidates) {
    Packet &P = Packets[Number];
    MachineBasicBlock &Home = *P.Texture->getParent();
    TextureCount &Here = Textures[&Home];
    if (Here.Hoistable != Here.Present || Hoists >= MaxHoists || !canMoveTo(Target, P.Chain, Home))
      continue;
    const PacketGuard *Guard = alwaysReads(Target, P) ? nullptr : &Guards[P.Guard];
    if (Guard) {
      MachineBasicBlock &From = *Guard->Branch->getParent();
      const Register Predicate = Guard->Branch->getOperand(0).getReg();
      if ((Predicates.size() == MostPredicates && !Predicates.count(Predicate)) ||
          !canMoveTo(Target, Guard->Chain, From))
        continue;
      Predicates.insert(Predicate);
      if (&From != &Target)
        move(Target, *Branch, From, Guard->Chain, {});
    }
    move(Target, *Branch, Home, P.Chain, P.ExtChain);
    if (Guard)
      predicate(*P.Texture, *Guard);
    IsHoisted[Number] = true;
    --Here.Present;
    --Here.Hoistable;
    ++Textures[&Target].Present;
    ++Hoists;
    ++NumHoisted;
    Liveness.clear();
  }
}

bool ZGPUGlobalTexHoist::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  TM = &getTargetMachine(*MF);
  if (!GlobalTexHoist || MF->size() < 3 || MF->getName() == ModuleName::PreallocRegisterFunc ||
      TM->getCompileOptions().DisableOptForLargeShader)
    return false;
  if (none_of(*MF, [&](const MachineBasicBlock &MBB) {
        return any_of(MBB, [&](const MachineInstr &MI) { return isCandidate(MI); });
      }))
    return false;
  MRI = &MF->getRegInfo();
  Loops = &getAnalysis<MachineLoopInfo>();
  DomTree = &getAnalysis<MachineDominatorTree>();
  PostDomTree = std::make_unique<MachinePostDominatorTree>();
  PostDomTree->runOnMachineFunction(*MF);
  const auto &Fake = MF->getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs;
  Preamble.insert(Fake.begin(), Fake.end());
  if (MachineBasicBlock *End = getPreamble(*MF))
    Preamble.insert(idf_begin(End), idf_end(End));

  for (MachineBasicBlock &MBB : *MF)
    if (!Preamble.count(&MBB))
      collectPackets(MBB);
  IsHoisted.assign(Packets.size(), false);
  for (MachineBasicBlock &Target : *MF) {
    SmallVector<unsigned, 4> Left;
    for (unsigned Number : Targets.lookup(&Target))
      if (!IsHoisted[Number])
        Left.push_back(Number);
    if (!Left.empty() && isProfitable(Target, Left) && keepsWaves(Target, Left))
      hoist(Target, Left);
  }

  const bool Changed = is_contained(IsHoisted, true);
  Packets.clear();
  Guards.clear();
  Targets.clear();
  Textures.clear();
  KillMBBs.clear();
  Preamble.clear();
  Liveness.clear();
  PostDomTree.reset();
  return Changed;
}

char ZGPUGlobalTexHoist::ID = 0;

static PassEntry<ZGPUGlobalTexHoist> Entry("zgpu-global-tex-hoist",
                                           "PreRA ZGPU Global Tex Scheduling");

FunctionPass *createZGPUGlobalTexHoistPass() { return new ZGPUGlobalTexHoist; }

} // namespace zgpu
