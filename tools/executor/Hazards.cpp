//===- Hazards.cpp - Does a word wait long enough for its registers? ------===//
//
// The hardware doesn't wait by itself. Writer and reader must stand some cycles
// apart, or the reader carries a wait bit: (ss) for short operations, (sy) for long
// ones. Every lane has a clock of its own, because it sees only the words that it
// ran itself. A fault is reported and the right value taken all the same, so that
// one run shows all faults.
//
//===----------------------------------------------------------------------===//

#include "Machine.h"

using namespace llvm;

namespace zgpu::execution {

Unit getUnit(const ISAInstruction &I) {
  switch (I.word >> 61) {
  case 0:
    return Unit::Flow;
  case 1:
  case 2:
  case 3:
    return Unit::Alu;
  case 4:
    return Unit::Efu;
  case 5:
    return Unit::Tex;
  case 6:
    return Unit::Memory;
  }
  return Unit::None;
}

/// The scalar ALU runs preambles, and on some chips what has neither sources nor results that the
/// lanes don't share.
static bool isOnScalarAlu(const Program &P, const ISAInstruction &I, unsigned Word) {
  if (getUnit(I) != Unit::Alu)
    return false;
  if (Word >= P.Entry && Word < P.PreambleEnd) // functions stand before the entry
    return true;
  auto IsShared = [](const auto &Operand) {
    return Operand.value.tag != ISAOperandValue::Register ||
           Operand.value.reg.file == ISARegisterFile::Uniform ||
           Operand.value.reg.file == ISARegisterFile::UniformPredicate ||
           Operand.value.reg.file == ISARegisterFile::Constant;
  };
  return P.Chip && P.Chip->getFlag(ChipFlag::ZF_SUPPORTS_SCALAR_ALU) && all_of(I.dsts, IsShared) &&
         all_of(I.srcs, IsShared);
}

bool isShortMemoryAccess(const ISAInstruction &I) {
  auto *Modifiers = std::get_if<ISALdstModifiers>(&I.modifiers);
  switch (I.opcode) {
  case Opcode::LDL:
  case Opcode::LDL_T:
  case Opcode::LDLW:
  case Opcode::STC:
  case Opcode::STSC:
  case Opcode::SHFL_GEN:
  case Opcode::SHFL_XOR:
  case Opcode::SHFL_UP:
  case Opcode::SHFL_DOWN:
  case Opcode::SHFL_RUP:
  case Opcode::SHFL_RDOWN:
  case Opcode::LDLV:
  case Opcode::GETFIBERID:
  case Opcode::GETWID:
  case Opcode::GETSPID:
    return true;
  default:
    return Modifiers && Modifiers->space == ISASpace::L;
  }
}

static bool isOfRay(const ISAInstruction &I) { return I.opcode == Opcode::RAY_INTERSECTION; }

void Machine::beginWord(Lane &L, const ISAInstruction &I) {
  ++L.Order;
  if (I.flags.ss)
    L.LastShortWait = L.Order;
  if (I.flags.sy)
    L.LastLongWait = L.Order;
  if (I.flags.jp)
    L.LastJoin = L.Order;
}

void Machine::endWord(Lane &L, const ISAInstruction &I) {
  const unsigned Runs = 1 + I.flags.rpt;
  switch (getUnit(I)) {
  case Unit::Alu: {
    const bool IsHalf = !I.dsts.empty() && I.dsts[0].precision == ISAPrecision::Half;
    if (I.opcode == Opcode::SWZ)
      L.Clock += 2;
    else if (I.opcode == Opcode::GAT || I.opcode == Opcode::SCT)
      L.Clock += 4;
    else if (I.opcode == Opcode::MOVMSK) // a register for each 32 fibers
      L.Clock += std::max(1u, std::get<ISAMovModifiers>(I.modifiers).width / 32);
    else if (IsHalf && P.Chip && P.Chip->getFlag(ChipFlag::ZF_PACKS_HALF_REPEATS))
      L.Clock += (Runs + 1) / 2;
    else
      L.Clock += Runs;
    break;
  }
  case Unit::Flow:
    L.Clock += I.opcode == Opcode::CALL ? 7 : I.opcode == Opcode::NOP ? Runs : 1;
    break;
  default:
    break;
  }
  L.Clock += I.flags.nop;
}

/// Registers that the object doesn't claim belong to another wave.
void Machine::checkFootprint(unsigned Place, RegisterName Name) {
  const bool IsInHalfFile = Place >= Lane::HalfFile && Place < Lane::EfuFile;
  if (Place >= Lane::EfuFile || !P.FullRegisters + !P.HalfRegisters == 2)
    return;
  constexpr unsigned FirstVector = 8 * 32;
  if (P.HasPrivateRegisters && !IsInHalfFile && Place >= FirstVector &&
      Place < FirstVector + 8 * P.HalfRegisters)
    return;
  // Halves in the full registers are counted by themselves, too.
  const unsigned Claimed = IsInHalfFile ? 4 * P.HalfRegisters
                           : P.HasMergedRegisters
                               ? std::max(8 * P.FullRegisters, 4 * P.HalfRegisters)
                               : 8 * P.FullRegisters;
  if (Place - (IsInHalfFile ? Lane::HalfFile : 0) >= Claimed)
    fault("uses " + Name() + ", but the object claims " + std::to_string(P.FullRegisters) +
          " full and " + std::to_string(P.HalfRegisters) + " half registers");
}

static std::string getWriterName(uint32_t Word) {
  return Word == Hazard::BeforeShader ? "the fetch before the shader"
                                      : "word " + std::to_string(Word);
}

void Machine::noteConstantRead(Lane &L, unsigned Component, RegisterName Name) {
  constexpr unsigned FirstShared = 504 * 4; // all stages have the same ones there
  if (Component >= P.ConstantComponents && P.ConstantComponents && Component < FirstShared)
    fault("reads " + Name() + ", but the object claims " + std::to_string(P.ConstantComponents) +
          " components of constants");
  auto Found = Mem.ConstantWrites.find(Component);
  if (Found == Mem.ConstantWrites.end())
    return;
  const Memory::ConstantWrite &Write = Found->second;
  const uint64_t LastWait =
      Write.NeedsLongWait ? Write.Writer->LastLongWait : Write.Writer->LastShortWait;
  if (LastWait <= Write.Order)
    fault("reads " + Name() + (Write.NeedsLongWait ? " without (sy)" : " without (ss)") +
              " after word " + std::to_string(Write.Word) + " wrote it",
          Write.Word);
}

/// Operands in local memory are read without a queue, past the stores before them.
void Machine::noteLocalOperand(Lane &L) {
  if (!P.ReadsLocalInPlace)
    fault("reads local memory in place, for which the group is too large or the driver isn't told");
  if (L.LastLocalStore && L.LastShortWait <= L.LastLocalStore)
    fault("reads local memory without (ss) after word " + std::to_string(L.LocalStoreWord) +
              " stored there",
          L.LocalStoreWord);
}

/// The word itself waits for everything before it, or the one in front of it has done so.
void Machine::checkAllIsDone(const LaneList &Active, StringRef What) {
  for (const Lane *L : Active)
    if (std::min(L->LastShortWait, L->LastLongWait) + 1 < L->Order)
      fault((What + " without (ss) and (sy)").str());
}

void Machine::noteRead(Lane &L, unsigned Place, unsigned NumHalves, RegisterName Name) {
  CurrentLane = &L;
  const Unit Reader = getUnit(*Current);
  const bool IsScalar = isOnScalarAlu(P, *Current, CurrentWord);
  checkFootprint(Place + NumHalves - 1, Name);
  for (unsigned I = 0; I < NumHalves; ++I) {
    const unsigned At = Place + I;
    if (!L.IsSet[At] && IsCopy) {
      CopiesGap = true;
    } else if (!L.IsSet[At]) {
      fault("reads " + Name() + ", which nobody has set");
      L.IsSet.set(At);
    }
    RegisterState &State = L.Places[At];
    if (isWatched(L) && At < Origins.size() && Origins[At] >= 0 &&
        !is_contained(Sources, Origins[At]))
      Sources.push_back(Origins[At]);
    if (IsScalar || (Reader != Unit::Alu && Reader != Unit::Flow && Reader != Unit::None))
      State.LateRead = {Reader,  false,   true,  IsReadToTheEnd,   CurrentWord,
                        L.Clock, L.Order, false, isOfRay(*Current)};

    const Hazard &Write = State.Write;
    if (Write.Writer == Unit::None)
      continue;
    if (NeedsNeighbours && Write.Order > L.LastHelped)
      fault("compares " + Name() + " with helper lanes that were gone when word " +
                std::to_string(Write.Word) + " wrote it",
            *CurrentWave->HelpersGone);
    const bool IsBit = At >= Lane::AddressFile && At < Lane::UniformFile;
    // Both repeats count from the word's first cycle: the writer's cycle has its repeat in it.
    const uint64_t Distance = L.Clock + CurrentRepeat - Write.Cycle;
    if (Write.IsScalar && IsScalar && !IsBit && Write.IsHalf == (NumHalves == 1)) {
      constexpr unsigned NeededByScalar = 2;
      if (Distance < NeededByScalar)
        fault("reads " + Name() + " " + std::to_string(Distance) + " cycles after word " +
                  std::to_string(Write.Word) + " wrote it, needs " + std::to_string(NeededByScalar),
              Write.Word);
      continue;
    }
    if (Write.NeedsShortWait && L.LastShortWait <= Write.Order)
      fault("reads " + Name() + " without (ss) after " + getWriterName(Write.Word) + " wrote it",
            Write.Word);
    if (Write.NeedsLongWait && L.LastLongWait <= Write.Order)
      fault("reads " + Name() + " without (sy) after " + getWriterName(Write.Word) + " wrote it",
            Write.Word);
    if (Write.Writer != Unit::Alu || Write.NeedsShortWait)
      continue;

    // Halves and the full registers around them don't share the short way back.
    const bool IsOther = Write.IsHalf != (NumHalves == 1);
    unsigned Needed = Reader == Unit::Alu && !IsBit && !IsOther ? 4 : 7;
    if (Needed == 4 && IsThirdSource && P.Chip &&
        P.Chip->getFlag(ChipFlag::ZF_MAD_THIRD_SOURCE_NEEDS_2) &&
        !(P.Chip->getFlag(ChipFlag::ZF_MAD_THIRD_SOURCE_NEEDS_4) && L.LastJoin > Write.Order))
      Needed = 2;
    if (Distance < Needed)
      fault("reads " + Name() + " " + std::to_string(Distance) + " cycles after word " +
                std::to_string(Write.Word) + " wrote it, needs " + std::to_string(Needed),
            Write.Word);
  }
}

void Machine::noteWrite(Lane &L, unsigned Place, unsigned NumHalves, RegisterName Name) {
  const Unit Writer = getUnit(*Current);
  const bool IsUniform = Place >= Lane::UniformFile;
  const bool IsHalf = NumHalves == 1;
  checkFootprint(Place + NumHalves - 1, Name);
  Hazard New = {Writer, IsHalf, false, false, CurrentWord, L.Clock + CurrentRepeat, L.Order};
  New.IsScalar = isOnScalarAlu(P, *Current, CurrentWord);
  if (Writer == Unit::Efu || (Writer == Unit::Memory && isShortMemoryAccess(*Current)))
    New.NeedsShortWait = true;
  else if (Writer == Unit::Tex || Writer == Unit::Memory)
    New.NeedsLongWait = true;
  const bool IsAddress = Place >= Lane::AddressFile && Place < Lane::PredicateFile;
  const bool IsSharedPredicate = any_of(Current->dsts, [](const auto &Operand) {
    return Operand.value.tag == ISAOperandValue::Register &&
           Operand.value.reg.file == ISARegisterFile::UniformPredicate;
  });
  if (IsUniform || (IsAddress && New.IsScalar) || IsSharedPredicate)
    New.NeedsShortWait = true;

  for (unsigned I = 0; I < NumHalves; ++I) {
    RegisterState &State = L.Places[Place + I];
    const Hazard &Write = State.Write, &Read = State.LateRead;
    const bool IsOther = Read.Writer != Writer || Read.IsOfRay != isOfRay(*Current);
    if (Read.Writer != Unit::None && IsOther && L.LastLongWait <= Read.Order &&
        (Read.NeedsLongWait || L.LastShortWait <= Read.Order))
      fault("writes " + Name() + (Read.NeedsLongWait ? " without (sy)" : " without (ss)") +
                ", while word " + std::to_string(Read.Word) + " still reads it",
            Read.Word);
    if (Write.Writer != Unit::None && Write.Writer != Writer && Write.Order != L.Order) {
      // The ALU would still write its result behind that of a unit without cycles.
      constexpr unsigned NeededByOthers = 7;
      const uint64_t Distance = L.Clock + CurrentRepeat - Write.Cycle;
      if (Write.Writer == Unit::Alu && !Write.NeedsShortWait && Distance < NeededByOthers)
        fault("writes " + Name() + " " + std::to_string(Distance) + " cycles after word " +
                  std::to_string(Write.Word) + " wrote it, needs " + std::to_string(NeededByOthers),
              Write.Word);
      if (Write.NeedsShortWait && L.LastShortWait <= Write.Order)
        fault("writes " + Name() + " without (ss) after " + getWriterName(Write.Word) + " wrote it",
              Write.Word);
      if (Write.NeedsLongWait && L.LastLongWait <= Write.Order)
        fault("writes " + Name() + " without (sy) after " + getWriterName(Write.Word) + " wrote it",
              Write.Word);
    }
    State.Write = New;
    State.LateRead = {};
  }
}

} // namespace zgpu::execution
