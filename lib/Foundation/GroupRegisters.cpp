#include "Foundation/GroupRegisters.h"
#include "Foundation/Chips.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// Chips without a value have 0 or -1 there; such a quotient counts as 0.
static unsigned divide(unsigned A, unsigned B) { return B ? A / B : 0; }
static unsigned divideUp(unsigned A, unsigned B) { return B ? (A + B - 1) / B : 0; }

bool hasLowRegisterBudget(unsigned Items) {
  constexpr unsigned AlwaysFits = 256, EnoughRegisters = 12;
  if (Items <= AlwaysFits)
    return false;
  const unsigned Units = getChipValue(ChipValue::ProcessorCount);
  const unsigned DoubleWave = 2 * getChipValue(ChipValue::FibersPerWave);
  const unsigned FibersPerUnit = divideUp(divideUp(Items, DoubleWave), Units) * DoubleWave;
  const unsigned Registers = divide(getChipValue(ChipValue::ZV_REGISTER_FILE_SIZE), Units);
  return divide(Registers, FibersPerUnit) < EnoughRegisters;
}

unsigned getRegistersPerItem(unsigned Items, bool CanLend) {
  constexpr unsigned MaxRegisters = 48;
  const unsigned Units = getChipValue(ChipValue::ProcessorCount);
  const unsigned Registers = divide(getChipValue(ChipValue::ZV_REGISTER_FILE_SIZE), Units);
  const unsigned Single = getChipValue(ChipValue::FibersPerWave), Double = 2 * Single;
  const bool FitsSingleWaves = getChipValue(ChipValue::MaxWaves) * Single >= Items;

  if (CanLend && hasLowRegisterBudget(Items)) {
    const unsigned WavesPerUnit = Units < 2 ? 4 : 2;
    return std::min(divide(Registers, (FitsSingleWaves ? Single : Double) * WavesPerUnit),
                    MaxRegisters);
  }
  auto BudgetIn = [&](unsigned WaveSize) {
    return divide(Registers, divideUp(divideUp(Items, WaveSize), Units) * WaveSize);
  };
  unsigned Budget = BudgetIn(Double);
  if (FitsSingleWaves)
    Budget = std::max(Budget, BudgetIn(Single));
  return std::min(Budget, MaxRegisters);
}

unsigned getRegistersPerItem(const Module &Shader) {
  const Function *Barrier = Shader.getFunction("llvm.tessaly.barrier");
  const Function *Size = Shader.getFunction("llvm.opencl.reqd.work.group.size");
  if (!Barrier || Barrier->use_empty() || !Size || Size->use_empty())
    return 0;
  unsigned Items = 1;
  for (const Value *Dimension : cast<CallInst>(*Size->user_begin())->args()) {
    auto *Count = dyn_cast<ConstantInt>(Dimension);
    Items *= Count ? Count->getZExtValue() : 0;
  }
  return Items ? getRegistersPerItem(Items, /*CanLend=*/true) : 0;
}

} // namespace zgpu
