//===- LatencyStep.cpp - One instruction against what is pending ----------===//
//
// Compares each register that an instruction touches with the accesses that LatencyState remembers;
// then adds them to these.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/LatencyAccesses.h"
#include "Backend/Latency/ZGPULatencyHandler.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

using Requirements = LatencyDepRequirements;
using Type = LatencyDepType;

//===----------------------------------------------------------------------===//
// Accesses that aren't to a register
//===----------------------------------------------------------------------===//

using TypeList = SmallVector<Type, 4>;

/// Local memory and varyings, which later instructions may have to wait for.
static TypeList getMemoryEvents(const LatencyInstr &Instr) {
  TypeList Events;
  const auto *LDST = Instr.getAs<LatencyInstrLDST>();
  if (!LDST)
    return Events;
  if (LDST->readsLM)
    Events.push_back(Type::LM_READ);
  if (LDST->writesLM)
    Events.push_back(Type::LM_WRITE);
  if (LDST->blockLoadLM)
    Events.push_back(Type::LM_BLOCK_LOAD);
  if (LDSTInstrInfo::isLDLV(Instr.MI()))
    Events.push_back(Type::LDLV_WRITE);
  return Events;
}

/// Those that wait for others and that nobody waits for.
static TypeList getMemoryChecks(const LatencyInstr &Instr) {
  // Starts from the events, so that an access to memory is also compared with earlier ones. What
  // is added below is checked but not recorded.
  const MachineInstr &MI = Instr.MI();
  TypeList Checks = getMemoryEvents(Instr);
  if (MI.getOpcode() == ZGPU::ALIAS)
    Checks.push_back(Type::CONSTANT_RAM_LOCK);
  if ((MI.getOpcode() == ZGPU::FLATi || MI.getOpcode() == ZGPU::BARYi) &&
      ZGPUInstrInfo::getInstrModifiers(MI) & Mod::EndOfInput)
    Checks.push_back(Type::INTERP_VARYING);
  if (ZGPUInstrInfo::hasLocalMemoryOperand(MI))
    Checks.push_back(Type::LM_OPERAND);
  return Checks;
}

//===----------------------------------------------------------------------===//
// The step
//===----------------------------------------------------------------------===//

void ZGPULatencyHandler::checkRegister(LatencyState &State, LatencyDeps &Deps, LatencyReg Pred,
                                       LatencyReg Succ, unsigned Lanes, LatencyDepType T,
                                       unsigned Extra) {
  // Pred is the register whose pending accesses are looked at, Succ the one touched now; they
  // differ when a register that shares storage with Succ is checked. Extra is how many cycles
  // after its start the instruction touches Succ, and these count as already waited.
  const LatencyCalculator &Calculator = State.getLatencyCalculator();
  auto Require = [&](Requirements Reqs) {
    if (Reqs.isEmpty())
      return;
    Deps.push_back({State.currentSlot, Reqs});
    // Noted at once, so that the next pending access doesn't ask for the same sync again.
    State.markSyncs(Reqs.syncs);
  };

  if (ZGPURegisterInfo::isConstRegisterClass(Calculator.getRegClass(Succ))) {
    assert((LatencyCalculator::isReadDependency(T) || !State.isConstRamLocked()) &&
           "const reg writes are not allowed after CONSTANT_RAM_LOCK dep");
    // Constants have no cycles to wait for. Require clears the bits through markSyncs, so another
    // constant operand of this instruction doesn't ask for the same sync.
    Require({0, uint8_t(Succ.isSimpleReg() ? State.getConstRegSyncs(Succ.reg)
                                           : State.getAnyConstRegSyncs())});
    return;
  }
  if (T == Type::CONSTANT_RAM_LOCK && !State.isConstRamLocked()) {
    Require({0, Requirements::LongSync});
    State.constRamLocked = true;
  }

  assert(Pred.isSimpleReg() && "predReg.isSimpleReg()");
  assert(Succ.isSimpleReg() && "succReg.isSimpleReg()");
  SmallVector<std::pair<unsigned, Requirements>, 4> Met;
  const LatencyRegState &Pending = State.getState(Pred.reg);
  // Copied, because dropSatisfiedDep may change the list or move the entry that Pending refers to.
  // For the same reason nothing is dropped until the loop is over.
  const bool IsAliased = Pending.aliased;
  for (unsigned I = 0; I != Pending.deps.size(); ++I) {
    const LatencyHandlerRegDep &Dep = Pending.deps[I];
    // Skips the access when the part of interest has been overwritten: lanes 1 against overwritten
    // 1 leave 0, against overwritten 2 they leave 1.
    if (!(Lanes & ~Dep.getOverwrittenLanes()))
      continue;
    const Requirements Needed = Calculator.getRequirements(
        Dep.type, Pred, T, Succ, State.hasJumpSince(Dep) ? LatencyCalculator::JumpBetween : 0);
    // If 3 cycles are needed, 1 has elapsed and Extra is 1, then 1 is missing.
    const unsigned Available =
        std::min(State.getElapsed(Dep) + Extra, Requirements::MAX_CYCLE_LATENCY);
    Requirements Missing{uint8_t(Needed.nops > Available ? Needed.nops - Available : 0),
                         uint8_t(Needed.syncs & ~State.getSyncsSince(Dep))};
    // The choice stays open until joinRecords, which takes (ss) if this is still all that is asked
    // for.
    if (Missing.syncs == Requirements::ShortSync && Dep.flags & LatencyHandlerRegDep::IsAnswered)
      Missing.syncs = Requirements::EitherSync;
    if (Missing.isEmpty())
      continue;
    Require(Missing);
    Met.push_back({I, Missing});
  }
  // From the back, since erasing index 0 first would move the access at 2 to 1.
  for (auto [Index, Reqs] : reverse(Met))
    State.dropSatisfiedDep(Pred.reg, Index, Reqs);

  // The calls below have a Pred that differs from Succ, so they don't walk on to aliases of
  // aliases.
  if (Pred == Succ && IsAliased)
    for (const LatencyAlias &Alias : State.getAliases(Succ.reg))
      checkRegister(State, Deps, Alias.Reg, Succ, Alias.Lanes, T, Extra);
}

/// What an instruction needs whatever came before it.
Requirements ZGPULatencyHandler::getFixedRequirements(const LatencyInstr &Instr,
                                                      bool InEarlyPreamble) const {
  const MachineInstr &MI = Instr.MI();
  const Requirements Short{0, Requirements::ShortSync}, Both{0, Requirements::BothSyncs};
  switch (MI.getOpcode()) {
  case ZGPU::UNLOCK: // others now read what the fake preamble has computed for them
    return MI.getMF()->getInfo<ZGPUMachineFunctionInfo>()->FakePreambleMBBs.count(MI.getParent())
               ? Short
               : Requirements();
  case ZGPU::SHPE:
  case ZGPU::BAR:
  case ZGPU::BARg:
  case ZGPU::BARl:
    return Both;
  case ZGPU::NOP:
    return ZGPUInstrInfo::getInstrModifiers(MI) & Mod::EndOfSharedStores &&
                   TM->getCompileOptions().EnableEOSTSC
               ? Short
               : Requirements();
  case ZGPU::RETn:
    // Hidden cycles count towards the 6: with 2 of them, 4 are left. More than 6 would wrap around
    // in the cast.
    return {uint8_t(6 - Instr.hiddenCycles()), Requirements::BothSyncs};
  default:
    return InEarlyPreamble && Instr.getAs<LatencyInstrEFU>() &&
                   getTargetFeatures().getWorkarounds().has(Workaround::PreambleEfuShortSync)
               ? Short
               : Requirements();
  }
}

/// Inline assembly can say that it has its waits already.
bool ZGPULatencyHandler::isLeftToItsAuthor(const MachineInstr &MI) const {
  if (!MI.isInlineAsm())
    return false;
  const auto &Operands = MI.getMF()->getInfo<ZGPUMachineFunctionInfo>()->InlineAsmOperands;
  auto It = Operands.find(&MI);
  // One operand that says so is enough for the whole statement, which processInstr then neither
  // checks nor records.
  return It != Operands.end() &&
         any_of(It->second, [](const auto &Operand) { return Operand.second.DisableLatencyFill; });
}

/// Makes one record of all that the instruction at Slot needs.
static Requirements joinRecords(LatencyDeps &Deps, uint32_t Slot) {
  assert(Slot >= 2 && "_index >= 2u");
  Requirements Join;
  // For slot 6 this takes the records of 6 and of 5, where a (sy) behind the previous instruction
  // is put. One wait at 6 then serves both.
  while (!Deps.empty() && Deps.back().useSlot + 1 >= Slot) {
    Join = combineRequirements(Join, Deps.back().reqs);
    Deps.pop_back();
  }
  if (Join.syncs == Requirements::EitherSync)
    Join.syncs = Requirements::ShortSync;
  Join.syncs &= Requirements::BothSyncs;
  if (!Join.isEmpty())
    Deps.push_back({Slot, Join});
  return Join;
}

/// Will there be a NOP that MI doesn't need for its cycle, but only to carry a wait?
bool ZGPULatencyHandler::needsNopForSyncs(const MachineInstr &MI, Requirements Reqs) const {
  // Has to agree with insertNopsAndSyncs: a NOP before MI takes the syncs, otherwise a new one
  // costs a cycle that processInstr must count. The front is tested first because nothing comes
  // before it.
  return !Reqs.nops && Reqs.syncs & ~getPossibleSyncs(MI) &&
         (&MI == &MI.getParent()->front() || std::prev(MI.getIterator())->getOpcode() != ZGPU::NOP);
}

// Goes through the instruction in the order in which it acts: syncs that it already carries,
// checks, waiting, its own cycles, and last its accesses. Recording these before the checks would
// make it wait for itself. On entry, currentSlot must be the even slot before MI.
void ZGPULatencyHandler::processInstr(LatencyState &State, LatencyDeps &Deps,
                                      const MachineInstr &MI, bool InEarlyPreamble) {
  const LatencyInstr Instr(MI, InEarlyPreamble);
  const uint64_t Mods = MI.isInlineAsm() ? 0 : ZGPUInstrInfo::getInstrModifiers(MI);
  if (Mods & Mod::Jump)
    State.markJump();
  if (MI.isCall()) // every function waits for everything before it starts
    State.markSyncs(Requirements::BothSyncs);
  State.markSyncs((Mods & Mod::ShortSync ? Requirements::ShortSync : 0) |
                  (Mods & Mod::LongSync ? Requirements::LongSync : 0));
  if (isLeftToItsAuthor(MI))
    return;
  assert((!FLOWInstrInfo::isBranch(MI) || &MI.getParent()->back() == &MI ||
          (MI.getOpcode() == ZGPU::SHPS && MI.getParent() == &MF->front())) &&
         "latency cannot handle branches not at end of BB");

  const LatencyAccesses Accesses(Instr);
  const size_t NumRecords = Deps.size();
  if (Requirements Fixed = getFixedRequirements(Instr, InEarlyPreamble); !Fixed.isEmpty())
    Deps.push_back({State.currentSlot, Fixed});
  for (Type T : getMemoryChecks(Instr))
    checkRegister(State, Deps, 0u, 0u, LatencyAlias::AllLanes, T, 0);
  for (const auto *List : {&Accesses.Reads, &Accesses.Writes})
    for (const LatencyAccess &A : *List)
      checkRegister(State, Deps, A.Reg, A.Reg, LatencyAlias::AllLanes, A.Type, A.Cycle);
  assert((Deps.size() == NumRecords || !ZGPUInstrInfo::isInitialInstruction(MI.getOpcode())) &&
         "cannot attach nops/syncs to a pixel interpolator instr");

  const Requirements Join = joinRecords(Deps, State.currentSlot);
  State.advance(needsNopForSyncs(MI, Join) ? 1 : Join.nops);
  // checkRegister has marked its syncs already, but not those of getFixedRequirements or the
  // choice that joinRecords has made.
  State.markSyncs(Join.syncs);
  State.advance(Instr.hiddenCycles());

  // The clock now stands at the end of the instruction, so accesses are dated back from there:
  // with 3 hidden cycles, a register touched at cycle 1 was touched 2 cycles ago.
  const unsigned Cycles = std::max(Instr.hiddenCycles(), 1u);
  for (Type T : getMemoryEvents(Instr))
    State.addDep(0, T, Cycles);
  // Nobody waits for the sources of arithmetic.
  const bool IsAnswered =
      !Instr.getAs<LatencyInstrALU>() && any_of(Accesses.Writes, [&](const LatencyAccess &A) {
        // Only waiting for a result that needs (sy) shows that the sources have been read; one
        // that may need (ss) as well doesn't qualify.
        return State.getLatencyCalculator().getMaxRequirements(A.Type, A.Reg).syncs ==
               Requirements::LongSync;
      });
  for (const LatencyAccess &A : Accesses.Reads)
    State.recordRead(A.Reg, A.Type, Cycles - A.Cycle, IsAnswered);
  for (const LatencyAccess &A : Accesses.Writes)
    State.recordWrite(A.Reg, A.Type, Cycles - A.Cycle, A.IsRelative);

  assert(State.currentSlot < 0xFFFFFFFF && "_index < 0xffffffffu");
  ++State.currentSlot;
  // At the odd slot the (sy) is later than the accesses just recorded and so covers them. No time
  // is added here; when the next instruction joins its records, this one goes into them.
  if (Mods & Mod::LongSyncBehind) {
    State.markSyncs(Requirements::LongSync);
    Deps.push_back({State.currentSlot, {0, Requirements::LongSync}});
  }
}

} // namespace zgpu
