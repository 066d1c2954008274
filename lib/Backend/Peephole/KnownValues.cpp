//===- KnownValues.cpp - What is known needn't be computed ----------------===//
//
//   foldKnownValue
//     %1:fullrc = IMOVri 0                   %2 is 0
//     %2:fullrc = UMINri %1, 7          =>
//
//     %4:fullrc = ICMP32rr %0, %3            %5 is %4
//     %5:fullrc = ANDri %4, 1           =>
//
// Optimised IR has little of that. It comes from addresses, joins and conversions, which are known
// only now.
//
//===----------------------------------------------------------------------===//

#include "Backend/Peephole/Peephole.h"
#include "Backend/Peephole/PeepholeOptions.h"
#include <atomic>

using namespace llvm;

namespace zgpu {

/// A predicate that is always the same: the complement of 0, or the complement of that.
static void buildPredicate(Peephole &P, MachineInstr &MI, bool Value) {
  P.buildBefore(MI, ZGPU::HNOTi, MI.getOperand(0).getReg())
      .addImm(0)
      .addImm(Mod::ComponentX | (Value ? 0 : uint64_t(Mod::Saturate)));
}

/// The register that the result is equal to; none when it isn't just a register.
static Register findSameRegister(Peephole &P, const MachineInstr &MI) {
  const int Source = P.Values.findSameSource(MI);
  if (Source < 0 || ZGPUInstrInfo::getSrcModifier(MI, Source))
    return Register();
  const ZGPUTDOprnd Place = ZGPUInstrInfo::getSrcOprnd(MI, Source);
  const MachineOperand &Op = MI.getOperand(Place.First);
  return Place.size() == 1 && Op.isReg() &&
                 ZGPURegisterInfo::haveSamePrecision(P.getClass(Op.getReg()),
                                                     P.getClass(MI.getOperand(0).getReg()))
             ? Op.getReg()
             : Register();
}

/// Counts what is folded in this process, when there is a limit. Who looks for a fault halves it.
static bool isWithinLimit() {
  static std::atomic<unsigned> NumFolds;
  return PeepholeOption::MaxSimpleFolderFolds == ~0u ||
         NumFolds++ < PeepholeOption::MaxSimpleFolderFolds;
}

bool foldKnownValue(Peephole &P, MachineInstr &MI) {
  if ((!isClass(MI, ZGPU::ZIC_ALU2) && !isClass(MI, ZGPU::ZIC_ALU3)) ||
      MI.getNumExplicitDefs() != 1 || !KnownValues::canCalculate(MI))
    return false;
  const Register Result = MI.getOperand(0).getReg();
  if (!Result.isVirtual() || !P.MRI.hasOneDef(Result) ||
      ZGPURegisterInfo::isUGPRRegisterClass(P.getClass(Result)))
    return false;
  const ValueBits Value = P.Values.get(Result);
  const bool IsPredicate = ZGPURegisterInfo::isPredRegisterClass(P.getClass(Result));
  const Register Same = Value.isConstant() || IsPredicate ? Register() : findSameRegister(P, MI);
  if ((!Value.isConstant() && !Same) || !isWithinLimit())
    return false;
  if (!Value.isConstant()) {
    P.forward(MI, Same);
    return true;
  }
  if (IsPredicate)
    buildPredicate(P, MI, Value.getConstant());
  else
    P.buildBefore(MI, Value.getWidth() == 32 ? ZGPU::IMOVri : ZGPU::HIMOVri, Result)
        .addImm(Value.getConstant())
        .addImm(Mod::ComponentX);
  P.erase(MI);
  return true;
}

} // namespace zgpu
