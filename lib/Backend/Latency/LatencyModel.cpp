/*
 * Decides how long a later access has to wait for an earlier one, from the types of the accesses
 * and the classes of their registers. One query knows only the earlier access, the other knows
 * both and switches on the earlier type, handing results of the vector ALU to a function of their
 * own. Types that stand for both ALUs are split into a vector and a scalar half, whose answers are
 * combined. Nothing is remembered between calls: the result follows from the arguments, the
 * register information and the features of the target.
 */
#include "Backend/Latency/LatencyModel.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

using Requirements = LatencyDepRequirements;
using Type = LatencyDepType;

// The first number is a count of cycles, the second a set of sync bits. A requirement with both,
// such as shortAnd(7), asks for 7 cycles and for (ss).
static constexpr Requirements Nothing, Short{0, Requirements::ShortSync},
    Long{0, Requirements::LongSync}, Both{0, Requirements::BothSyncs};
static constexpr Requirements cycles(uint8_t Count) { return {Count, 0}; }
static constexpr Requirements shortAnd(uint8_t Count) { return {Count, Requirements::ShortSync}; }

template <typename... Ts> static bool isOneOf(Type T, Ts... Types) { return ((T == Types) || ...); }

const TargetRegisterClass *LatencyReg::getRegClass(const MachineRegisterInfo *MRI,
                                                   const ZGPURegisterInfo &) const {
  switch (kind) {
  case SIMPLE_REG:
    // Register 0 gets a class too, so that the class tests work on accesses to local memory or
    // varyings without a special case.
    if (!reg)
      return &ZGPU::HWRCRegClass;
    if (Register::isVirtualRegister(reg)) {
      assert(MRI && "cannot handle virtual registers without MRI");
      return MRI->getRegClass(reg);
    }
    return ZGPURegisterInfo::getPhysRegClass(reg);
  // Callers have to ask hasKnownRegClass() first, as getMaxRequirements() does.
  case ANY_REG:
    llvm_unreachable("cannot get reg class of ANY_REG");
  case ANY_FULL_CONST_REG:
    return &ZGPU::FullCCRegClass;
  case ANY_HALF_CONST_REG:
    return &ZGPU::HalfCCRegClass;
  }
  llvm_unreachable("unknown LatencyReg type");
}

bool LatencyCalculator::isReadDependency(Type T) {
  enum Kind { Read, Write };
  // The enum is generated from the same list, so entry N belongs to enumerator N and the two can't
  // drift apart.
  static constexpr Kind Kinds[] = {
#define LATENCY_DEP(Name, Kind) Kind,
#include "Backend/Latency/LatencyDepTypes.def"
  };
  assert(unsigned(T) < std::size(Kinds) && "Bad LatencyDepType");
  return Kinds[unsigned(T)] == Read;
}

/// Does nobody ever have to wait for the access?
static bool isOverAtOnce(Type T) {
  // getRequirements() returns early for these as the earlier access, so its switch has no cases
  // for them. A type taken off this list needs a case there and in getMaxRequirements().
  return isOneOf(T, Type::NONE, Type::INTERP_VARYING, Type::LM_OPERAND, Type::CONSTANT_RAM_LOCK,
                 Type::INLINEASM_SRC, Type::ALU_SRC, Type::ALU_MAD_SRC2, Type::FLOW_SRC,
                 Type::ALIAS_SRC);
}

bool LatencyCalculator::isUGPR(LatencyReg Reg) const {
  return ZGPURegisterInfo::isUGPRRegisterClass(getRegClass(Reg));
}

bool LatencyCalculator::hasPrecisionMismatch(LatencyReg A, LatencyReg B) const {
  // True when exactly one of the two is of half precision. Equal registers skip the class lookup.
  return A != B && ZGPURegisterInfo::isHalfPrecisionRegisterClass(getRegClass(A)) !=
                       ZGPURegisterInfo::isHalfPrecisionRegisterClass(getRegClass(B));
}

/// Uniform registers that memory instructions read are held for long on some chips.
static bool areMemorySourcesHeldLong() {
  return getTargetFeatures().getWorkarounds().has(Workaround::UgprMemorySourceLongSync);
}

Requirements LatencyCalculator::getMaxRequirements(Type T, LatencyReg Reg) const {
  if (isOverAtOnce(T))
    return Nothing;
  // Null when nothing is known of the register. Several cases below then ask for what a uniform
  // and an ordinary register need together.
  const TargetRegisterClass *RC = Reg.hasKnownRegClass() ? getRegClass(Reg) : nullptr;
  if (isReadDependency(T) && RC && ZGPURegisterInfo::isConstRegisterClass(RC))
    return Nothing;
  const bool IsUGPR = RC && ZGPURegisterInfo::isUGPRRegisterClass(RC);

  switch (T) {
  case Type::ENTRY_DST:
    if (IsUGPR)
      return Short;
    // Uniform registers have returned above. Of the remaining known ones only a1 needs anything.
    return !RC || Reg == LatencyReg(ZGPU::HW_A1) ? shortAnd(6) : Nothing;
  case Type::LDLV_WRITE:
  case Type::LM_READ:
  case Type::LM_WRITE:
  case Type::SALU_SRC:
  case Type::EFU_DST:
  case Type::EFU_SRC:
  case Type::ITEX_SRC:
  case Type::TEX_SRC:
  case Type::LDST_LOCAL_DST:
  case Type::LDST_LOCAL_SRC:
  case Type::RTU_SRC0:
  case Type::TTU_SRC:
    return Short;
  case Type::TTU_DST:
    return Both;
  case Type::LM_BLOCK_LOAD:
  case Type::TEX_DST:
  case Type::TEX_INFO_DST:
  case Type::ITEX_DST:
  case Type::RTU_DST:
  case Type::RTU_SRC12:
    return Long;
  case Type::INLINEASM_DST:
    return !RC || IsUGPR ? shortAnd(7) : cycles(7);
  case Type::SALU_DST:
    return shortAnd(2);
  case Type::ALU_DST:
    // A uniform result needs (ss), another known one 7 cycles, and an unknown one both.
    return IsUGPR ? Short : RC ? cycles(7) : shortAnd(7);
  case Type::ALU_SALU_DST:
    // For a known register that isn't uniform, 7 cycles joined with 2 cycles and (ss) make 7
    // cycles and (ss).
    return combineRequirements(getMaxRequirements(Type::ALU_DST, Reg),
                               getMaxRequirements(Type::SALU_DST, Reg));
  case Type::ALU_SALU_SRC:
    return combineRequirements(getMaxRequirements(Type::ALU_SRC, Reg),
                               getMaxRequirements(Type::SALU_SRC, Reg));
  case Type::LDST_GENERIC_DST:
    return Both;
  case Type::LDST_GENERIC_SRC:
  case Type::LDST_GLOBAL_SRC:
    return IsUGPR && areMemorySourcesHeldLong() ? Both : Short;
  case Type::LDST_GLOBAL_DST:
    return !RC || IsUGPR ? Both : Long;
  default:
    break;
  }
  llvm_unreachable("Bad LatencyDepType");
}

Requirements LatencyCalculator::getRequirements(Type P, LatencyReg PredReg, Type S,
                                                LatencyReg SuccReg, unsigned Flags) const {
  // Accesses to an unknown register can't be compared here; getMaxRequirements() is the query that
  // accepts them.
  assert(PredReg.hasKnownRegClass() && "predReg.hasKnownRegClass()");
  assert(SuccReg.hasKnownRegClass() && "succReg.hasKnownRegClass()");

  if (isOverAtOnce(P))
    return Nothing;

  // What counts for both ALUs has to satisfy both.
  auto Join = [&](Type P1, Type S1, Type P2, Type S2) {
    return combineRequirements(getRequirements(P1, PredReg, S1, SuccReg, Flags),
                               getRequirements(P2, PredReg, S2, SuccReg, Flags));
  };
  // Each split removes one joint type before asking again, so the recursion ends, after at most
  // four plain queries when both accesses are joint.
  if (P == Type::ALU_SALU_SRC)
    return Join(Type::ALU_SRC, S, Type::SALU_SRC, S);
  if (P == Type::ALU_SALU_DST)
    return Join(Type::ALU_DST, S, Type::SALU_DST, S);
  if (S == Type::ALU_SALU_SRC)
    return Join(P, Type::ALU_SRC, P, Type::SALU_SRC);
  if (S == Type::ALU_SALU_DST)
    return Join(P, Type::ALU_DST, P, Type::SALU_DST);

  const bool IsRead = isReadDependency(S);
  // A unit that still reads the register only minds a write by another unit.
  auto WriteBut = [&](Requirements Needed, auto... Harmless) {
    // A read behind a read never conflicts. The harmless types are writes that may follow the
    // reading unit without a wait.
    return IsRead || isOneOf(S, Harmless...) ? Nothing : Needed;
  };

  switch (P) {
  case Type::ENTRY_DST:
    // A uniform register needs the wait for reads and writes alike, a1 only when it is written
    // again.
    return isUGPR(SuccReg) || (SuccReg == LatencyReg(ZGPU::HW_A1) && !IsRead) ? Short : Nothing;
  case Type::LDLV_WRITE:
    return S == Type::INTERP_VARYING ? Short : Nothing;
  case Type::LM_READ:
    return S == Type::LM_BLOCK_LOAD ? Short : Nothing;
  case Type::LM_WRITE:
    return S == Type::LM_OPERAND ? Short : Nothing;
  case Type::LM_BLOCK_LOAD:
    return isOneOf(S, Type::LM_READ, Type::LM_WRITE, Type::LM_OPERAND) ? Long : Nothing;
  case Type::INLINEASM_DST:
    // The later access makes no difference behind inline assembly.
    return getMaxRequirements(P, PredReg);
  case Type::SALU_DST: {
    if (S == Type::SALU_DST)
      return Nothing;
    const bool IsAddress = PredReg == LatencyReg(ZGPU::HW_A0) || PredReg == LatencyReg(ZGPU::HW_A1);
    // The scalar ALU can use its own result after 2 cycles. An address register, or reading a full
    // register through its half or the reverse, takes (ss) instead.
    if (S == Type::SALU_SRC && !IsAddress && !hasPrecisionMismatch(PredReg, SuccReg))
      return cycles(2);
    return Short;
  }
  case Type::SALU_SRC:
    // Overwriting a scalar source from the scalar ALU is free, except for a0 and a1, where the
    // write needs (ss).
    if (S == Type::SALU_DST && PredReg != LatencyReg(ZGPU::HW_A0) &&
        PredReg != LatencyReg(ZGPU::HW_A1))
      return Nothing;
    return IsRead ? Nothing : Short;
  case Type::ALU_DST:
    return getALURequirements(PredReg, S, SuccReg, Flags);
  case Type::EFU_DST:
  case Type::LDST_LOCAL_DST:
    return Short;
  case Type::TTU_DST: // a search reads memory, and its registers are also sources
    return Both;
  case Type::EFU_SRC:
    return WriteBut(Short, Type::EFU_DST);
  case Type::TEX_DST:
  case Type::TEX_INFO_DST:
  case Type::ITEX_DST:
    // Only a write of exactly the same type is free: TEX_DST behind TEX_INFO_DST still waits for
    // (sy).
    return S == P ? Nothing : Long;
  case Type::TEX_SRC:
    return WriteBut(Short, Type::TEX_DST, Type::TEX_INFO_DST);
  case Type::ITEX_SRC:
    return WriteBut(Short, Type::TEX_DST, Type::TEX_INFO_DST, Type::ITEX_DST);
  case Type::LDST_GENERIC_DST:
    // A later result from memory relaxes the wait to one of the two syncs; everything else needs
    // both.
    if (S == Type::LDST_GLOBAL_DST)
      return Short;
    return isOneOf(S, Type::LDST_GENERIC_DST, Type::LDST_LOCAL_DST) ? Long : Both;
  case Type::LDST_GENERIC_SRC:
  case Type::LDST_GLOBAL_SRC:
    // Holds for global sources only. A generic source still has to be waited for before a global
    // load overwrites it.
    if (P == Type::LDST_GLOBAL_SRC && S == Type::LDST_GLOBAL_DST)
      return Nothing;
    return WriteBut(isUGPR(PredReg) && areMemorySourcesHeldLong() ? Both : Short,
                    Type::LDST_GENERIC_DST);
  case Type::LDST_GLOBAL_DST:
    // Two global loads into the same ordinary register need no wait, but a uniform one needs (ss).
    if (S == Type::LDST_GLOBAL_DST)
      return isUGPR(PredReg) ? Short : Nothing;
    return isUGPR(PredReg) ? Both : Long;
  case Type::LDST_LOCAL_SRC:
    return WriteBut(Short, Type::LDST_GENERIC_DST, Type::LDST_LOCAL_DST);
  case Type::RTU_DST:
    return Long;
  case Type::RTU_SRC0:
    return WriteBut(Short, Type::RTU_DST);
  // Sources 1 and 2 are held until (sy), while (ss) is enough for source 0.
  case Type::RTU_SRC12:
    return WriteBut(Long, Type::RTU_DST);
  case Type::TTU_SRC:
    return WriteBut(Short, Type::TTU_DST);
  default:
    break;
  }
  llvm_unreachable("Bad LatencyDepType");
}

Requirements LatencyCalculator::getALURequirements(LatencyReg PredReg, Type S, LatencyReg SuccReg,
                                                   unsigned Flags) const {
  // Tested before the later type is looked at, so even a second ALU write to a uniform register
  // asks for (ss).
  if (isUGPR(PredReg))
    return Short;
  const bool IsSpecial = PredReg == LatencyReg(ZGPU::HW_PC) || PredReg == LatencyReg(ZGPU::HW_A0) ||
                         PredReg == LatencyReg(ZGPU::HW_A1) ||
                         ZGPURegisterInfo::isPredRegisterClass(getRegClass(PredReg));

  switch (S) {
  case Type::NONE:
  case Type::ENTRY_DST:
  case Type::ALU_DST:
    return Nothing;
  case Type::SALU_DST:
  case Type::SALU_SRC:
    // The scalar ALU has to synchronize with an ordinary vector result, but for the special
    // registers a count of cycles is enough.
    return IsSpecial ? cycles(7) : Short;
  case Type::ALU_SRC:
  case Type::ALU_MAD_SRC2: {
    if (IsSpecial || hasPrecisionMismatch(PredReg, SuccReg))
      return cycles(7);
    // Where both features are set, source 2 of a MAD is satisfied 2 cycles after the write in
    // straight code, but needs 4 when a jump may arrive between. With the first feature alone it
    // is 2 in either case.
    const bool IsNeededLate =
        S == Type::ALU_MAD_SRC2 && getTargetFeatureFlag(ChipFlag::ZF_MAD_THIRD_SOURCE_NEEDS_2) &&
        !(Flags & JumpBetween && getTargetFeatureFlag(ChipFlag::ZF_MAD_THIRD_SOURCE_NEEDS_4));
    return cycles(IsNeededLate ? 2 : 4);
  }
  // Units other than the ALUs need the full 7 cycles, whatever register they read or write.
  default:
    return cycles(7);
  }
}

} // namespace zgpu
