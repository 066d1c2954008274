#include "Backend/Target/Description/ArithmeticRules.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

static unsigned choose(bool First, unsigned A, unsigned B) { return First ? A : B; }

ALU2Rule getALU2Rule(unsigned ISAOpcode) {
  const bool Scalar = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SCALAR_ALU);
  const bool Loon = getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS);
  switch (ISAOpcode) {
#define ALU2_RULE(ISA, Sources, Result, ScalarResult, Source, ScalarSource, ModD, Mod0, Mod1,      \
                  LoonModD, LoonMod0, LoonMod1)                                                    \
  case ISA:                                                                                        \
    return {Sources,                                                                               \
            choose(Scalar, ScalarResult, Result),                                                  \
            choose(Scalar, ScalarSource, Source),                                                  \
            choose(Loon, LoonModD, ModD),                                                          \
            {choose(Loon, LoonMod0, Mod0), choose(Loon, LoonMod1, Mod1)}};
#include "Backend/Target/Description/ALU2Rules.def"
  }
  return {};
}

ALU3Rule getALU3Rule(unsigned ISAOpcode) {
  const bool Scalar = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SCALAR_ALU);
  switch (ISAOpcode) {
#define ALU3_RULE(ISA, Sources, Result, ScalarResult, Outer, ScalarOuter, Middle, ScalarMiddle,    \
                  ModD, Mod0, Mod1, Mod2)                                                          \
  case ISA:                                                                                        \
    return {Sources,                                                                               \
            choose(Scalar, ScalarResult, Result),                                                  \
            {choose(Scalar, ScalarOuter, Outer), choose(Scalar, ScalarMiddle, Middle)},            \
            ModD,                                                                                  \
            {Mod0, Mod1, Mod2}};
#include "Backend/Target/Description/ALU3Rules.def"
  }
  return {};
}

unsigned getAllowedALU2Mods(unsigned ISAOpcode, unsigned Source) {
  return Source < 2 ? getALU2Rule(ISAOpcode).SourceMods[Source] : 0;
}

unsigned getAllowedMods(const MachineInstr &MI, unsigned Source) {
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_ALU2:
    return getAllowedALU2Mods(ZGPUInstrInfo::getISAOpcode(MI), Source);
  case ZGPU::ZIC_ALU3:
    return Source < 3 ? getALU3Rule(ZGPUInstrInfo::getISAOpcode(MI)).SourceMods[Source] : 0;
  case ZGPU::ZIC_EFU:
    return Source == 0 ? MayNegate | MayTakeAbsolute : 0;
  default:
    llvm_unreachable("getAllowedMods: unsupported instr class");
  }
}

} // namespace zgpu
