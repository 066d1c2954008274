//===- Flow.cpp - Which lanes run which word ------------------------------===//
//
// Every lane has its own program counter. Those with the lowest one run next,
// together, so lanes that went different ways meet again by themselves. A wave
// runs until all its lanes have ended or wait at a barrier; then the next one does.
//
//===----------------------------------------------------------------------===//

#include "Assembly/Disassembler/Decoder.h"
#include "Assembly/Disassembler/TextWriter.h"
#include "Cycles.h"
#include "Machine.h"
#include "llvm/ADT/STLExtras.h"

using namespace llvm;

namespace zgpu::execution {

Program::Program(const ShaderObject &Object) {
  for (uint64_t Word : Object.records<uint64_t>(SECT_SHADER_CODE))
    Code.push_back(decodeISAWord(Object.header.architecture, Word));
  for (const GpuCapabilities &Known : getAllChips())
    if (Known.getChipId() == Object.header.chipId)
      Chip = &Known;
  IsKernel = Object.header.mode == 2;
  IsGeometry = Object.header.shaderType == uint32_t(ObjectShaderType::Geometry);
  HasWideAddresses = Object.header.flags & 1;
  for (const ZGPUShaderInfo &Info : Object.records<ZGPUShaderInfo>(SECT_SHADER_INFO)) {
    Entry = Info.mainEntry;
    FullRegisters = Info.fullRegs;
    HalfRegisters = Info.halfRegs;
    ConstantComponents = IsKernel ? Info.constRegs : 4 * Info.constRegs;
    StackSize = Info.stackSize;
    MaxWaves = Info.maxWaves;
    PreambleEnd = Info.preambleEnd;
    HasPrivateRegisters = Info.privateRegs;
    HasMergedRegisters = Info.flags & ShaderHasSingleRegisterPool;
    ReadsLocalInPlace = Info.flags & ShaderBroadcastsLocalMemory;
    constexpr uint32_t DoubleWaves = 2;
    if (Info.waveSize & 0xFFFF)
      SingleWaveSize = Info.waveSize & 0xFFFF;
    WaveSize = SingleWaveSize * (Info.waveSize >> 16 == DoubleWaves ? 2 : 1);
  }
  for (const ComputeStageRecord &Stage : Object.records<ComputeStageRecord>(SECT_COMPUTE_STAGE))
    LendsRegisters = Stage.flags & ComputeSavesRegistersAtBarriers;
}

void Machine::fault(const std::string &Text, uint32_t Other) {
  const std::string Sentence = "word " + std::to_string(CurrentWord) + " " + Text;
  if (Faults.size() >= 20 || any_of(Faults, [&](const Fault &F) { return F.Text == Sentence; }))
    return;
  std::string Place;
  if (Other != ~0u && Other != CurrentWord)
    Place += "\n" + printWord(Other);
  Place += "\n" + printWord(CurrentWord);
  if (CurrentLane)
    Place += "\n       in invocation " + std::to_string(getInvocation(*CurrentLane)) + GroupName;
  Faults.push_back({Sentence, Place});
}

void Machine::cannotRun(const std::string &Why) {
  fault("can't be run" + (Why.empty() ? "" : ": " + Why));
  throw CannotRun();
}

void Machine::run(std::vector<Wave> &Group) {
  SharedBytes.clear();
  KnownSteps.clear();
  Steps = 0;
  Mem.ConstantWrites.clear(); // who made them has ended
  // The runs of a geometry shader for other vertices read along while the last one changes memory.
  HasManyWaves = Group.size() > 1 && !P.IsGeometry;
  if (Cycles)
    Cycles->begin(P, Group.size());
  try {
    for (;;) {
      for (Wave &W : Group)
        while (step(W))
          ;
      // All that is left waits for each other, so the barrier opens.
      bool IsWaiting = false;
      uint32_t Barrier = 0;
      for (Wave &W : Group)
        for (Lane &L : W.Lanes)
          if (L.State == Lane::AtBarrier) {
            if (IsWaiting && L.At != Barrier) {
              fault("and word " + std::to_string(std::min(Barrier, L.At) - 1) +
                        " are two barriers at which invocations wait for each other",
                    std::min(Barrier, L.At) - 1);
              throw CannotRun();
            }
            Barrier = L.At;
            IsWaiting = true;
            leaveBarrier(L);
          }
      if (!IsWaiting)
        return;
      ++Period;
    }
  } catch (const CannotRun &) {
  }
}

/// Where registers were lent, others have written to them meanwhile.
void Machine::leaveBarrier(Lane &L) {
  L.State = Lane::Running;
  if (!P.LendsRegisters)
    return;
  for (unsigned I = 0; I != Lane::NumHalves; ++I)
    L.IsSet.reset(I);
  for (unsigned I = 0; I != L.Predicates.size(); ++I)
    L.IsSet.reset(Lane::PredicateFile + I);
  L.Registers.fill(0xDEAD);
}

bool Machine::step(Wave &W) {
  LaneList Active;
  for (Lane &L : W.Lanes) {
    if (L.State != Lane::Running)
      continue;
    if (!Active.empty() && L.At > Active[0]->At)
      continue;
    if (!Active.empty() && L.At < Active[0]->At)
      Active.clear();
    Active.push_back(&L);
  }
  if (Active.empty())
    return false;

  CurrentWave = &W;
  CurrentWord = Active[0]->At;
  if (CurrentWord >= P.Code.size()) {
    --CurrentWord;
    fault("isn't the end of the program, but nothing stands behind it");
    throw CannotRun();
  }
  const ISAInstruction &I = P.Code[CurrentWord];
  Current = &I;
  CurrentLane = Active[0];
  constexpr unsigned NumLateSteps = 1000;
  if (++Steps + NumLateSteps > StepLimit) {
    LowestLate = std::min(LowestLate, CurrentWord);
    HighestLate = std::max(HighestLate, CurrentWord);
  }
  if (Steps > StepLimit) {
    fault("still runs after " + std::to_string(StepLimit) + " steps: the loop from word " +
              std::to_string(LowestLate) + " to " + std::to_string(HighestLate) + " doesn't end",
          HighestLate);
    throw CannotRun();
  }
  if (Trace) {
    *Trace << CurrentWord << " [" << Active.size() << " lanes] ";
    printISAInstruction({CurrentWord, {}}, *Trace, I);
    *Trace << '\n';
  }
  for (Lane *L : Active) {
    L->At = CurrentWord + 1;
    beginWord(*L, I);
  }

  // Masked lanes pass over everything but the markers.
  LaneList Working = Active;
  if (I.opcode != Opcode::PREDT && I.opcode != Opcode::PREDF && I.opcode != Opcode::PREDE)
    erase_if(Working, [](Lane *L) { return L->IsMasked; });
  if (!Working.empty())
    execute(I, W, Working);
  const uint64_t Before = Active[0]->Clock;
  for (Lane *L : Active)
    endWord(*L, I);
  if (Cycles) {
    const uint64_t Busy = Active[0]->Clock - Before;
    Cycles->add(W, I, CurrentWord, Busy, I.opcode == Opcode::NOP ? Busy : I.flags.nop);
  }
  return true;
}

/// A read whose result nobody gets only brings data into the caches.
static bool isOnlyForCaches(const ISAInstruction &I) {
  const unsigned Class = I.word >> 61;
  return (Class == 5 || I.opcode == Opcode::LDC || I.opcode == Opcode::RESINFO) &&
         !I.dsts.empty() && I.dsts[0].value.tag == ISAOperandValue::Register &&
         I.dsts[0].value.reg.file == ISARegisterFile::Dummy;
}

/// Derivatives, and samples that find their level by one.
static bool comparesNeighbours(Opcode Op) {
  switch (Op) {
  case Opcode::SAM:
  case Opcode::SAMB:
  case Opcode::SAMDP2:
  case Opcode::GETLOD:
  case Opcode::DSX:
  case Opcode::DSY:
  case Opcode::DSXPP:
  case Opcode::DSYPP:
    return true;
  default:
    return false;
  }
}

void Machine::execute(const ISAInstruction &I, Wave &W, LaneList &Active) {
  if (isOnlyForCaches(I))
    return;
  if (I.opcode == Opcode::UNKNOWN)
    cannotRun("this is no instruction");
  if (I.opcode == Opcode::BARY_F || I.opcode == Opcode::FLAT_B || I.opcode == Opcode::LDLV) {
    if (W.InputsGone)
      fault("reads an input, but these have been given back", *W.InputsGone);
    if (!I.dsts.empty() && I.dsts.front().ei) // another wave gets their place
      W.InputsGone = CurrentWord;
  }
  Together = &Active;
  NeedsNeighbours = comparesNeighbours(I.opcode);
  if (W.HelpersGone && I.opcode == Opcode::QUAD_SHUFFLE)
    fault("asks helper lanes, but these are gone", *W.HelpersGone);
  if (I.flags.eq) {
    W.HelpersGone = CurrentWord;
    for (Lane &L : W.Lanes)
      L.LastHelped = L.Order;
  }
  switch (I.word >> 61) {
  case 0:
    executeFlow(I, W, Active);
    break;
  case 1:
    executeMove(I, W, Active);
    break;
  case 2:
  case 3:
  case 4:
    for (Lane *L : Active)
      for (CurrentRepeat = 0; CurrentRepeat <= I.flags.rpt; ++CurrentRepeat) {
        beginLane(*L);
        I.word >> 61 == 4 ? executeElementary(I, *L, CurrentRepeat)
                          : executeAlu(I, *L, CurrentRepeat);
      }
    CurrentRepeat = 0;
    break;
  case 5:
    executeTexture(I, W, Active);
    break;
  case 6:
    executeMemory(I, W, Active);
    break;
  case 7:
    switch (I.opcode) {
    case Opcode::BAR:
      checkAllIsDone(Active, "is a barrier");
      for (Lane *L : Active)
        L->State = Lane::AtBarrier;
      break;
    case Opcode::ALIAS_TEX:
    case Opcode::ALIAS_MEM:
    case Opcode::ALIAS_RT:
      executeAlias(I, Active);
      return; // other words take the aliases away
    case Opcode::LOCK:
    case Opcode::UNLOCK:
    case Opcode::AVGS_S:
    case Opcode::AVGS_E:
    case Opcode::UVGS_S:
    case Opcode::UVGS_E:
    case Opcode::SPLIT:
    case Opcode::REJOIN:
    case Opcode::SETQ:
    case Opcode::SYNCQ:
    case Opcode::BAR_SET: // lanes only wait at the other half
    case Opcode::FENCE:
    case Opcode::SLEEP:
    case Opcode::ICINV:
    case Opcode::DCCLN:
    case Opcode::DCINV:
    case Opcode::CCINV:
    case Opcode::DCFLU:
    case Opcode::PRIORITYRESET:
      break;
    case Opcode::BAR_SYNC:
      for (Lane *L : Active)
        L->State = Lane::AtBarrier;
      break;
    default:
      cannotRun();
    }
  }
  commit();
  for (Lane *L : Active)
    L->Aliases.clear();
}

void Machine::executeAlias(const ISAInstruction &I, LaneList &Active) {
  const ISARegisterRef To = I.dsts[0].value.reg;
  const bool IsHalf = I.dsts[0].precision == ISAPrecision::Half;
  const unsigned Count = std::max<unsigned>(I.srcs.size(), I.flags.rpt + 1);
  for (Lane *L : Active)
    for (unsigned N = 0; N < Count; ++N) {
      const uint32_t Value = readRaw(*L, I.srcs[std::min<size_t>(N, I.srcs.size() - 1)]);
      if (I.opcode == Opcode::ALIAS_RT) {
        Mem.Targets[To.number + N] = Value;
        continue;
      }
      ISARegisterRef Reg = To;
      Reg.number += N;
      const unsigned Place = getPlace(Reg, IsHalf);
      L->Aliases[Place] = Value;
      if (!IsHalf)
        L->Aliases[Place + 1] = Value >> 16;
    }
}

/// Lanes that went different ways only go on together at a word with (jp): behind a jump back,
/// where those that leave the loop wait, and at the target of any other jump.
void Machine::checkMeetingPoint(uint32_t Target) {
  const uint32_t Meeting = Target <= CurrentWord ? CurrentWord + 1 : Target;
  if (Meeting < P.Code.size() && !P.Code[Meeting].flags.jp)
    fault("parts the invocations, but word " + std::to_string(Meeting) +
              ", where they meet, has no (jp)",
          Meeting);
}

Machine::LaneList Machine::getCounted(const LaneList &Active) {
  LaneList Counted;
  copy_if(Active, std::back_inserter(Counted), [](const Lane *L) { return !L->IsKilled; });
  return Counted;
}

Machine::LaneList Machine::getVoters(const LaneList &Active) {
  const LaneList Counted = getCounted(Active);
  return Counted.empty() ? Active : Counted;
}

void Machine::executeFlow(const ISAInstruction &I, Wave &W, LaneList &Active) {
  uint32_t Target = ~0u;
  SmallVector<const ISASrcOperand *, 2> Conditions;
  for (const ISASrcOperand &S : I.srcs) {
    if (S.value.tag == ISAOperandValue::BranchOffset)
      Target = CurrentWord + S.value.integer();
    else if (S.value.tag == ISAOperandValue::Register)
      Conditions.push_back(&S);
  }
  auto Holds = [&](Lane *L, unsigned N = 0) { return readPredicate(*L, *Conditions[N]); };
  auto JumpIf = [&](auto Condition) {
    for (Lane *L : Active)
      if (Condition(L))
        L->At = Target;
  };

  // The markers of predicated code only jump when no lane works, and then all lanes do.
  if (Target != ~0u && I.opcode != Opcode::CALL && I.opcode != Opcode::SHPS &&
      I.opcode != Opcode::PREDT && I.opcode != Opcode::PREDF)
    checkMeetingPoint(Target);
  switch (I.opcode) {
  case Opcode::NOP:
    return;
  case Opcode::END:
  case Opcode::CHMASK:
  case Opcode::CHSH:
    for (Lane *L : Active)
      L->State = Lane::Ended;
    return;
  case Opcode::JUMP:
    return JumpIf([](Lane *) { return true; });
  case Opcode::BR:
    return JumpIf([&](Lane *L) { return Holds(L); });
  case Opcode::BRAC:
    return JumpIf([&](Lane *) {
      return Mem.BranchConditions >> std::get<ISAFlowModifiers>(I.modifiers).index & 1;
    });
  case Opcode::BRAA:
    return JumpIf([&](Lane *L) { return Holds(L) && Holds(L, 1); });
  case Opcode::BRAO:
    return JumpIf([&](Lane *L) { return Holds(L) || Holds(L, 1); });
  case Opcode::BALL:
  case Opcode::BANY: {
    const bool IsTaken = I.opcode == Opcode::BALL
                             ? all_of(getVoters(Active), [&](Lane *L) { return Holds(L); })
                             : any_of(getVoters(Active), [&](Lane *L) { return Holds(L); });
    return JumpIf([&](Lane *) { return IsTaken; });
  }
  case Opcode::CALL:
    for (Lane *L : Active)
      L->Calls.push_back(CurrentWord + 1);
    return JumpIf([](Lane *) { return true; });
  case Opcode::RET:
    checkAllIsDone(Active, "returns");
    for (Lane *L : Active) {
      if (L->Calls.empty())
        cannotRun("nobody has called");
      L->At = L->Calls.back();
      L->Calls.pop_back();
    }
    return;
  case Opcode::GETONE: {
    const Lane *One = getVoters(Active)[0];
    return JumpIf([&](Lane *L) { return L != One; });
  }
  case Opcode::GETLAST:
  case Opcode::GETLAST_MULTI: {
    // The last lane of the lowest cluster that has any, and all later clusters, go straight on.
    const auto *M = std::get_if<ISAFlowModifiers>(&I.modifiers);
    const unsigned Size = M && M->w ? M->w : W.Lanes.size();
    auto Cluster = [&](Lane *L) { return (L - W.Lanes.data()) / Size; };
    const LaneList Counted = getCounted(Active);
    if (Counted.empty())
      return JumpIf([](Lane *) { return true; });
    const auto Lowest = Cluster(Counted[0]);
    Lane *Last = nullptr;
    for (Lane *L : Counted)
      if (Cluster(L) == Lowest)
        Last = L;
    return JumpIf([&](Lane *L) { return Cluster(L) <= Lowest && L != Last; });
  }
  case Opcode::KILL:
    for (Lane *L : Active)
      if (Holds(L))
        L->IsKilled = true;
    return;
  case Opcode::PREDT:
  case Opcode::PREDF:
    for (Lane *L : Active)
      L->IsMasked = readRegister(*L, {ISARegisterFile::Predicate, false, 0}, false) !=
                    (I.opcode == Opcode::PREDT);
    return;
  case Opcode::PREDE:
    for (Lane *L : Active)
      L->IsMasked = false;
    return;
  case Opcode::SHPS:
  case Opcode::SHPS_SP:
    return JumpIf([&](Lane *) { return Mem.IsPreambleDone; });
  case Opcode::SHPE:
  case Opcode::SHPE_SP:
    checkAllIsDone(Active, "ends the preamble");
    Mem.IsPreambleDone = true;
    return;
  default:
    cannotRun();
  }
}

} // namespace zgpu::execution
