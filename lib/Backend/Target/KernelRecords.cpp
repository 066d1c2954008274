/*
 * Fills and answers the records of one function: argument records in the order they come,
 * work-group sizes and a vector type hint that keep their first nonzero value, and a table of
 * sampler literals. initSamplerLiterals has to run before addSamplerLiteral, as it creates the
 * table that the other writes to. Lookups report a miss by false or Unset, and a failed argument
 * lookup leaves Out alone.
 */
#include "Backend/Target/KernelRecords.h"
#include "Backend/Target/ModuleFacts.h"
#include "Foundation/KernelResources.h"

using namespace llvm;

namespace zgpu {

void KernelRecords::beginKernelArgInfo(unsigned Count) {
  Args.clear();
  Args.reserve(Count);
}

// The counts are written into the caller's Record too, before the copy is stored. The order of the
// calls gives the N of getKernelArgInfo.
void KernelRecords::addKernelArgInfo(ZGPUKernelArgInfo &Record, unsigned RegCount,
                                     unsigned ExtraCount) {
  Record.regCount = RegCount;
  Record.extraCount = ExtraCount;
  Args.push_back(Record);
}

bool KernelRecords::getKernelArgInfo(unsigned N, ZGPUKernelArgInfo &Out) const {
  if (N >= Args.size())
    return false;
  Out = Args[N];
  return true;
}

bool KernelRecords::getKernelArgInfoByName(StringRef TypeName, ZGPUKernelArgInfo &Out) const {
  auto It = find_if(Args, [&](const ZGPUKernelArgInfo &Arg) { return Arg.typeName == TypeName; });
  if (It == Args.end())
    return false;
  Out = *It;
  return true;
}

void KernelRecords::beginYieldArgInfo(unsigned Count) {
  YieldArgs.clear();
  YieldArgs.reserve(Count);
}

void KernelRecords::setWorkGroupSize(unsigned X, unsigned Y, unsigned Z) {
  if (WorkGroupSize == Dimensions())
    WorkGroupSize = {X, Y, Z};
}

void KernelRecords::setWorkGroupSizeHint(unsigned X, unsigned Y, unsigned Z) {
  if (WorkGroupSizeHint == Dimensions())
    WorkGroupSizeHint = {X, Y, Z};
}

void KernelRecords::setVecTypeHint(unsigned Hint) {
  if (!VecTypeHint)
    VecTypeHint = Hint;
}

void KernelRecords::initSamplerLiterals(const Function &F) {
  constexpr unsigned NumSamplerSlots = 16;
  if (SamplerLiterals.empty()) {
    SamplerLiterals.assign(NumSamplerSlots, Unset);
    const SmallVector<uint32_t, 8> Given = getKernelSamplerLiterals(F);
    // Given holds pairs of slot and value: {2, 7} puts 7 into slot 2. A last number without a
    // partner is skipped.
    for (size_t I = 0; I + 1 < Given.size(); I += 2)
      addSamplerLiteral(Given[I], Given[I + 1]);
  }
  // New literals go behind those that the function already has.
  HighestSamplerSlot = -1;
  for (unsigned Slot = 0; Slot < NumSamplerSlots; ++Slot)
    if (SamplerLiterals[Slot] != Unset)
      HighestSamplerSlot = Slot;
}

void KernelRecords::addSamplerLiteral(unsigned Slot, uint32_t Value) {
  if (SamplerLiterals.empty())
    assert(0 && "No function found for this machine function, cannot add sampler literal");
  assert(Slot < SamplerLiterals.size() && "a function has more than 16 sampler literals");
  SamplerLiterals[Slot] = Value;
}

// A free slot holds Unset, so a search for Unset would find one; it is answered as a miss. Of
// equal literals the lowest slot wins.
uint32_t KernelRecords::getSamplerLiteralSlot(uint32_t Value) const {
  auto Slot = find(SamplerLiterals, Value);
  return Slot == SamplerLiterals.end() || Value == Unset ? Unset : Slot - SamplerLiterals.begin();
}

} // namespace zgpu
