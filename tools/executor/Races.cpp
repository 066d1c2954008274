//===- Races.cpp - Do waves wait for one another? -------------------------===//
//
// The waves of a work-group run one after the other here, at the same time on the
// hardware. So a missing barrier would often stay unseen. But each byte remembers
// which waves have touched it since the last barrier: when one of them writes it
// and another one uses it, the result is a matter of luck. Unless both write the same,
// as when each says that it has found something.
//
//===----------------------------------------------------------------------===//

#include "Machine.h"

using namespace llvm;

namespace zgpu::execution {

void Machine::noteShared(const void *Bytes, unsigned Size, bool IsStore) {
  if (!HasManyWaves)
    return;
  const SharedByte::Access Own = {CurrentWave, CurrentWord, IsAtomicAccess};
  auto Check = [&](const SharedByte::Access &Other, const char *Text) {
    if (Other.Who && Other.Who != CurrentWave && !(Other.IsAtomic && IsAtomicAccess))
      fault(std::string(IsStore ? "writes" : "reads") + " memory that word " +
                std::to_string(Other.Word) + " of another wave " + Text +
                ", without a barrier in between",
            Other.Word);
  };
  for (unsigned N = 0; N < Size; ++N) {
    const uint8_t &Now = static_cast<const uint8_t *>(Bytes)[N];
    SharedByte &Byte = SharedBytes[&Now];
    if (Byte.Period != Period)
      Byte = {Period, {}, {}, {}};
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
