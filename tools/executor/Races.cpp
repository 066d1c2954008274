//===- Races.cpp - Do waves wait for one another? -------------------------===//
//
// The waves of a work-group run one after the other here, at the same time on the
// hardware. So a missing barrier would often stay unseen. But each byte remembers
// which waves have touched it since the last barrier: when one of them writes it
// and another one uses it, the result is a matter of luck. Unless both write the same,
// as when each says that it has found something.
//
// Waves may also wait at a lock. Who finds in one step what another wave has left in
// memory knows all that this wave did before. The compiler makes plain accesses of
// atomic reads and writes of shared memory, so these count as atomic where the
// word is used in that way: a read of what another wave has changed in one step, a
// write to what the wave itself has changed so. A wave that reads what it has changed
// itself, before others do, is reported: so looks a missing barrier behind a counter. So
// does `atomicAdd(x, 0)`, whose result is a matter of luck there as well.
//
//===----------------------------------------------------------------------===//

#include "Machine.h"

using namespace llvm;

namespace zgpu::execution {

/// The present wave knows what Other knows, and what it has done up to this step.
void Machine::learnFrom(const Wave *Other, uint64_t Step) {
  if (KnownSteps[{CurrentWave, Other}] >= Step)
    return;
  KnownSteps[{CurrentWave, Other}] = Step;
  std::vector<std::pair<const Wave *, uint64_t>> Handed;
  for (auto &[Pair, Known] : KnownSteps)
    if (Pair.first == Other && Pair.second != CurrentWave)
      Handed.push_back({Pair.second, Known});
  for (auto [Third, Known] : Handed) {
    uint64_t &Own = KnownSteps[{CurrentWave, Third}];
    Own = std::max(Own, Known);
  }
}

void Machine::noteShared(const void *Bytes, unsigned Size, bool IsStore) {
  if (!HasManyWaves)
    return;
  for (unsigned N = 0; N < Size; ++N) {
    const uint8_t &Now = static_cast<const uint8_t *>(Bytes)[N];
    SharedByte &Byte = SharedBytes[&Now];
    if (Byte.Period != Period)
      Byte = {Period, {}, {}, {}};
    const bool IsOwn = Byte.Write.Who == CurrentWave;
    const bool IsAtomic = IsAtomicAccess || (Byte.Write.IsAtomic && IsStore == IsOwn);
    if (IsAtomic && Byte.Write.Who && !IsOwn && Byte.Write.IsAtomic)
      learnFrom(Byte.Write.Who, Byte.Write.Step);
    const SharedByte::Access Own = {CurrentWave, CurrentWord, IsAtomic, Steps};
    auto Check = [&](const SharedByte::Access &Other, const char *Text) {
      if (Other.Who && Other.Who != CurrentWave && !(Other.IsAtomic && IsAtomic) &&
          Other.Step > KnownSteps[{CurrentWave, Other.Who}])
        fault(std::string(IsStore ? "writes" : "reads") + " memory that word " +
                  std::to_string(Other.Word) + " of another wave " + Text +
                  ", without a barrier in between",
              Other.Word);
    };
    if (!IsStore || Byte.Written != Now)
      Check(Byte.Write, "writes");
    if (IsStore) {
      Check(Byte.Read, "reads");
      Check(Byte.OtherRead, "reads");
      Byte.Write = Own;
      Byte.Written = Now;
    } else if (!Byte.Read.Who || Byte.Read.Who == CurrentWave) {
      Byte.Read = Own;
    } else {
      Byte.OtherRead = Own;
    }
  }
}

} // namespace zgpu::execution
