#include "Backend/Latency/ZGPULatencyHandler.h"
#include "Backend/Latency/Passes.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Messages.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include <set>

using namespace llvm;

namespace zgpu {

using Requirements = LatencyDepRequirements;

void ZGPULatencyHandler::getAnalysisUsage(AnalysisUsage &AU) const {
  preserveCFG(AU);
  AU.addRequired<MachineDominatorTree>();
  AU.addRequired<MachineLoopInfo>();
  MachineFunctionPass::getAnalysisUsage(AU);
}

bool ZGPULatencyHandler::runOnMachineFunction(MachineFunction &Function) {
  setUp(Function);
  findPreamble();
  findRunOnceBlocks();
  processBlocks();
  for (MachineBasicBlock &MBB : *MF)
    applyDeps(MBB, BlockDeps[MBB.getNumber()]);
  TM->Initial.InitialInstrsOutOfStream &= hasOnlyInitialInstructions(*MF);
  return true;
}

void ZGPULatencyHandler::setUp(MachineFunction &Function) {
  MF = &Function;
  MF->RenumberBlocks();
  TM = &getTargetMachine(*MF);
  TII = TM->getInstrInfo();

  const llvm::Function &F = MF->getFunction();
  const unsigned Type = getShaderLangFirstElement(F.getParent());
  isSpecialMain = F.getName() == ModuleName::Main &&
                  (Type == ShaderType::Geometry || Type == ShaderType::TessellationControl ||
                   (Type == 4 && getShaderKind(F.getParent()) == 12));
  isKernel = zgpu::isKernel(F);
  isEntryFunction = isKernel || F.getName() == ModuleName::Main;

  BlockDeps.assign(MF->size(), {});
  CyclesAtEnd.assign(MF->size(), 0);
}

//===----------------------------------------------------------------------===//
// The order of the blocks
//===----------------------------------------------------------------------===//

void ZGPULatencyHandler::findPreamble() {
  PreambleBlocks.clear();
  PreambleBlocks.resize(MF->size());
  const CompileOptions &Opts = TM->getCompileOptions();
  if (!Opts.EnableEarlyPreamble && !Opts.EnablePreamble)
    return;
  if (MachineBasicBlock *End = getPreamble(*MF))
    for (const MachineBasicBlock *MBB : inverse_depth_first(End))
      PreambleBlocks.set(MBB->getNumber());
}

/// Numbers the blocks in reverse post-order. The shallowest successors are visited first, so a
/// loop's body gets its numbers before the blocks behind the loop.
static std::vector<MachineBasicBlock *> getBlockOrder(MachineFunction &MF,
                                                      const MachineLoopInfo &Loops) {
  using Pending = std::pair<MachineBasicBlock *, SmallVector<MachineBasicBlock *, 4>>;
  std::vector<MachineBasicBlock *> PostOrder;
  BitVector Seen(MF.size());
  std::vector<Pending> Stack;
  auto Push = [&](MachineBasicBlock *MBB) {
    Seen.set(MBB->getNumber());
    SmallVector<MachineBasicBlock *, 4> Successors(MBB->successors());
    llvm::stable_sort(Successors, [&](const MachineBasicBlock *A, const MachineBasicBlock *B) {
      return Loops.getLoopDepth(A) > Loops.getLoopDepth(B);
    });
    Stack.emplace_back(MBB, std::move(Successors));
  };

  Push(&MF.front());
  while (!Stack.empty()) {
    auto &[MBB, Successors] = Stack.back();
    if (Successors.empty()) {
      PostOrder.push_back(MBB);
      Stack.pop_back();
      continue;
    }
    MachineBasicBlock *Next = Successors.pop_back_val();
    if (!Seen[Next->getNumber()])
      Push(Next);
  }
  return std::vector<MachineBasicBlock *>(PostOrder.rbegin(), PostOrder.rend());
}

/// Marks the places in an order of the blocks that lie between a jump back and its target.
static BitVector findLoopRanges(const MachineFunction &MF,
                                function_ref<unsigned(const MachineBasicBlock &)> GetPlace) {
  const unsigned NumBlocks = MF.size(); // counts them
  std::vector<int> Changes(NumBlocks + 1);
  for (const MachineBasicBlock &MBB : MF)
    for (const MachineBasicBlock *Target : MBB.successors())
      if (GetPlace(MBB) < NumBlocks && GetPlace(*Target) <= GetPlace(MBB)) {
        ++Changes[GetPlace(*Target)];
        --Changes[GetPlace(MBB) + 1];
      }
  BitVector InRange(Changes.size() - 1);
  int Open = 0;
  for (unsigned I = 0; I != InRange.size(); ++I)
    if ((Open += Changes[I]) > 0)
      InRange.set(I);
  return InRange;
}

void ZGPULatencyHandler::findRunOnceBlocks() {
  constexpr unsigned Unreached = ~0u;
  OrderNumbers.assign(MF->size(), Unreached);
  runOnceBlocks.clear();
  runOnceBlocks.resize(MF->size());
  if (MF->size() < 2) {
    Order = {&MF->front()};
    OrderNumbers[0] = 0;
    runOnceBlocks.set(0);
    return;
  }

  auto &Dominators = getAnalysis<MachineDominatorTree>();
  Dominators.getBase().updateDFSNumbers(); // many questions follow
  Order = getBlockOrder(*MF, getAnalysis<MachineLoopInfo>());
  for (unsigned I = 0; I != Order.size(); ++I)
    OrderNumbers[Order[I]->getNumber()] = I;

  // A cycle with a second way in: a jump back to a block that doesn't dominate it.
  const bool IsIrreducible = any_of(Order, [&](MachineBasicBlock *MBB) {
    return any_of(MBB->successors(), [&](MachineBasicBlock *Target) {
      return OrderNumbers[Target->getNumber()] <= OrderNumbers[MBB->getNumber()] &&
             !Dominators.dominates(Target, MBB);
    });
  });

  MachineBasicBlock *ExitDominator = nullptr;
  for (MachineBasicBlock *MBB : Order)
    if (MBB->succ_empty())
      ExitDominator =
          ExitDominator ? Dominators.findNearestCommonDominator(ExitDominator, MBB) : MBB;

  const BitVector LoopRanges =
      findLoopRanges(*MF, [](const MachineBasicBlock &MBB) { return MBB.getNumber(); });
  for (MachineBasicBlock *MBB : Order) {
    const unsigned Number = MBB->getNumber();
    if (PreambleBlocks[Number] || (!LoopRanges[Number] && !IsIrreducible &&
                                   (!ExitDominator || Dominators.dominates(MBB, ExitDominator))))
      runOnceBlocks.set(Number);
  }
}

//===----------------------------------------------------------------------===//
// Walking the blocks
//===----------------------------------------------------------------------===//

void ZGPULatencyHandler::processBlocks() {
  // An empty first block gets an instruction that can wait for the start.
  MachineBasicBlock &Entry = MF->front();
  if (!getEntryRequirements().isEmpty() && all_of(Entry, [](const MachineInstr &MI) {
        return ZGPUInstrInfo::isInitialInstruction(MI.getOpcode());
      }))
    BuildMI(Entry, Entry.end(), DebugLoc(), TII->get(ZGPU::NOP)).addImm(0).addImm(Mod::ComponentX);

  // Outside kernels of one language half and full constants don't overlap.
  LatencyState State(TII->getRegisterInfo(), !isKernelModule(MF->getFunction().getParent()));
  std::vector<BlockExitState> EntryStates(MF->size());
  ExitStateList ExitStates(MF->size());
  std::vector<unsigned> Visits(MF->size());
  std::set<unsigned> Worklist{0}; // order numbers: nothing is walked before what leads to it
  auto GetPlace = [&](const MachineBasicBlock &MBB) { return OrderNumbers[MBB.getNumber()]; };
  const BitVector MayComeAgain = findLoopRanges(*MF, GetPlace);

  while (!Worklist.empty()) {
    MachineBasicBlock &MBB = *Order[*Worklist.begin()];
    Worklist.erase(Worklist.begin());
    const unsigned Number = MBB.getNumber();

    constexpr unsigned MaxVisits = 100000;
    if (++Visits[Number] == MaxVisits) {
      messages() << "Probable infinite loop in ZGPULatencyHandler at BB#" << Number << '\n';
      assert(false);
    }

    if (Visits[Number] == 1 && any_of(MBB.predecessors(), [&](const MachineBasicBlock *Pred) {
          return GetPlace(*Pred) >= GetPlace(MBB);
        }))
      waitBeforeLoop(MBB, State, ExitStates);
    State.resetForBlock(/*Reentrant=*/!runOnceBlocks[Number]);
    for (const MachineBasicBlock *Pred : MBB.predecessors())
      if (const auto &Exit = ExitStates[Pred->getNumber()])
        mergeExitState(EntryStates[Number], *Exit);
    State.loadEntryState(EntryStates[Number]);
    processBlock(BlockDeps[Number], State, MBB);

    if (!MBB.succ_empty()) {
      BlockExitState Exit = State.takeExitState();
      if (!ExitStates[Number] || !exitStatesEqual(*ExitStates[Number], Exit))
        for (const MachineBasicBlock *Successor : MBB.successors())
          Worklist.insert(OrderNumbers[Successor->getNumber()]);
      ExitStates[Number] = std::move(Exit);
    }

    const unsigned Place = GetPlace(MBB);
    if (MayComeAgain[Place])
      continue;
    // Nobody asks again what led here.
    EntryStates[Number] = {};
    for (const MachineBasicBlock *Pred : MBB.predecessors())
      if (all_of(Pred->successors(),
                 [&](const MachineBasicBlock *Next) { return GetPlace(*Next) <= Place; }))
        ExitStates[Pred->getNumber()].reset();
  }
}

Requirements ZGPULatencyHandler::getEntryRequirements() const {
  constexpr uint8_t StartCycles = 5;
  if (isSpecialMain || !isEntryFunction)
    return {StartCycles, Requirements::BothSyncs};
  if (isKernel)
    return {0, Requirements::LongSync};
  return {};
}

/// The cycles go in front of a jump, or behind the last instruction.
void ZGPULatencyHandler::addWaitAtEnd(const MachineBasicBlock &MBB, LatencyDeps &Deps) const {
  const uint32_t Last = 2 * MBB.size();
  Deps.push_back(
      {FLOWInstrInfo::isJump(MBB.back()) ? Last : Last + 1, {CyclesAtEnd[MBB.getNumber()], 0}});
}

void ZGPULatencyHandler::waitBeforeLoop(const MachineBasicBlock &Header, LatencyState &State,
                                        ExitStateList &Exits) {
  constexpr unsigned MaxWait = Requirements::MAX_CYCLE_LATENCY - 1;
  constexpr unsigned FirstInstrs = 8; // later ones come late enough
  SmallVector<const MachineBasicBlock *, 4> Ways;
  for (const MachineBasicBlock *Pred : Header.predecessors()) {
    if (OrderNumbers[Pred->getNumber()] >= OrderNumbers[Header.getNumber()])
      continue;
    if (Pred->succ_size() != 1 || Pred->empty() || !Exits[Pred->getNumber()] ||
        PreambleBlocks[Pred->getNumber()])
      return;
    Ways.push_back(Pred);
  }
  auto GetExit = [&](const MachineBasicBlock &Way, unsigned Wait) {
    BlockExitState Exit = *Exits[Way.getNumber()];
    for (auto &[Reg, Dep] : Exit.Accesses)
      Dep.cycle = std::max<int>(Dep.cycle - Wait, 0);
    return Exit;
  };
  auto CountNops = [&](unsigned Wait) {
    BlockExitState Entry;
    for (const MachineBasicBlock *Way : Ways)
      mergeExitState(Entry, GetExit(*Way, Wait));
    State.resetForBlock(/*Reentrant=*/true);
    State.loadEntryState(Entry);
    LatencyDeps Deps;
    processBlock(Deps, State, const_cast<MachineBasicBlock &>(Header), FirstInstrs);
    unsigned Nops = 0;
    for (const LatencyDep &Dep : Deps)
      Nops += Dep.reqs.nops;
    return Nops;
  };

  const unsigned InLoop = CountNops(0);
  const unsigned Rest = InLoop ? CountNops(MaxWait) : 0;
  if (InLoop <= Rest)
    return;
  unsigned Wait = InLoop - Rest; // a cycle in front saves no more than one behind
  while (Wait != MaxWait && CountNops(Wait) != Rest)
    ++Wait;
  for (const MachineBasicBlock *Way : Ways) {
    CyclesAtEnd[Way->getNumber()] = Wait;
    addWaitAtEnd(*Way, BlockDeps[Way->getNumber()]);
    Exits[Way->getNumber()] = GetExit(*Way, Wait);
  }
}

void ZGPULatencyHandler::processBlock(LatencyDeps &Deps, LatencyState &State,
                                      MachineBasicBlock &MBB, unsigned MaxInstrs) {
  Deps.clear();
  Requirements AtStart = &MBB == &MF->front() ? getEntryRequirements() : Requirements();
  const bool InEarlyPreamble =
      TM->getCompileOptions().EnableEarlyPreamble && PreambleBlocks[MBB.getNumber()];

  for (const MachineInstr &MI : MBB) {
    if (!MaxInstrs--)
      return;
    assert(State.currentSlot < 0xFFFFFFFE && "_index < 0xfffffffeu");
    State.currentSlot = (State.currentSlot & ~1u) + 2;
    // Initial instructions are over before the function starts.
    if (!AtStart.isEmpty() && !ZGPUInstrInfo::isInitialInstruction(MI.getOpcode())) {
      if (MI.getOpcode() == ZGPU::SHPS)
        AtStart.nops = 0;
      Deps.push_back({State.currentSlot, AtStart});
      AtStart = {};
    }
    processInstr(State, Deps, MI, InEarlyPreamble);
  }
  assert(AtStart.isEmpty() && "added && \"no real instr in first MBB\"");
  if (const unsigned Wait = CyclesAtEnd[MBB.getNumber()]) {
    addWaitAtEnd(MBB, Deps);
    State.advance(Wait);
  }
}

char ZGPULatencyHandler::ID = 0;

static PassEntry<ZGPULatencyHandler> Entry("ZGPULatencyHandler", "ZGPU Latency Handler");

FunctionPass *createZGPULatencyHandler() { return new ZGPULatencyHandler; }

} // namespace zgpu
