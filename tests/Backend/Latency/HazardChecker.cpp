/*
 * Replays finished machine code along random ways and reports the first register access that comes
 * too early. Each walk gets a fresh Walker, which hands the instructions one by one to step. That
 * splits an instruction into accesses with getAccesses, asks getNeeds what must lie between them
 * and the earlier ones on the same register unit, then records them and moves the clock by
 * getDuration. Cycles are compared with the clock, while (ss) and (sy) are tracked by flags that
 * later instructions set on the recorded accesses.
 */
#include "HazardChecker.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/Support/raw_ostream.h"
#include <map>
#include <random>

using namespace llvm;

namespace zgpu {

namespace {

// The order counts: isMemory takes everything from Global on as memory, so the four memory units
// must stay together at the end.
enum class Unit {
  None,
  VectorALU,
  ScalarALU,
  Flow,
  EFU,
  Texture,
  Global,
  Local,
  Generic,
  Constant
};

/// One register that an instruction touches, or that one has touched.
struct Access {
  const MachineInstr *MI = nullptr;
  Unit By = Unit::None;
  Register Reg;
  // The clock value at which this register is touched, which for repeats and several results can
  // be later than the start of the instruction.
  unsigned Cycle = 0;
  bool IsWrite = false;
  bool IsThirdOfMAD = false;
  // What came since.
  bool SawShort = false, SawLong = false, SawJump = false;
};

// What must come between two accesses: at least so many cycles, an (ss), a (sy), or a mix of them.
// The defaults ask for nothing.
struct Needs {
  unsigned Cycles = 0;
  bool Short = false, Long = false;
};

} // namespace

static StringRef getName(const MachineInstr &MI) {
  return MI.getMF()->getSubtarget().getInstrInfo()->getName(MI.getOpcode());
}

static bool isHalf(Register Reg) {
  return ZGPU::HalfRCRegClass.contains(Reg) || ZGPU::DPHalfRCRegClass.contains(Reg) ||
         ZGPU::HUGPRCRegClass.contains(Reg);
}
// Half uniform registers count both here and in isHalf, so the rules on width and those on uniform
// registers can both apply to them.
static bool isUniform(Register Reg) {
  return ZGPU::UGPRCRegClass.contains(Reg) || ZGPU::HUGPRCRegClass.contains(Reg);
}
static bool isALU(Unit U) { return U == Unit::VectorALU || U == Unit::ScalarALU; }
static bool isMemory(Unit U) { return U >= Unit::Global; }

// The unit is read from the spelling of the opcode: ILOADgen is generic, ILOADl and ISTOREl are
// local, FSTOREc is constant. What matches none of these is global, such as ILOADg, and so is
// G2L32. A new memory opcode has to fit this scheme.
static Unit getMemoryUnit(StringRef Name) {
  if (Name.contains("gen"))
    return Unit::Generic;
  if (Name.endswith("l"))
    return Unit::Local;
  return Name.endswith("STOREc") ? Unit::Constant : Unit::Global;
}

static Unit getUnit(const MachineInstr &MI) {
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_FLOW:
    return Unit::Flow;
  case ZGPU::ZIC_EFU:
    return Unit::EFU;
  case ZGPU::ZIC_TEX:
    return Unit::Texture;
  case ZGPU::ZIC_LDST:
    return getMemoryUnit(getName(MI));
  case ZGPU::ZIC_SYNC:
    return Unit::None;
  default:
    break;
  }
  // What touches only uniform registers and constants runs beside the vector ALU.
  const bool IsScalar =
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SCALAR_ALU) &&
      all_of(MI.operands(), [](const MachineOperand &Op) {
        return !Op.isReg() || isUniform(Op.getReg()) || ZGPU::isConstReg(Op.getReg());
      });
  // Immediates don't count against the scalar ALU, but a single ordinary register does: FADDrr
  // with $ur5_a twice into $ur4_a is scalar, with $r5_a as a source it is vector work.
  return IsScalar ? Unit::ScalarALU : Unit::VectorALU;
}

/// Does a result come with (sy)? Then everything has been read by that time.
static bool isAnswered(const MachineInstr &MI) {
  const Unit U = getUnit(MI);
  // Results that go to null or uniform registers don't count, so an instruction with no others
  // keeps its reads pending until an (ss).
  return (U == Unit::Texture || U == Unit::Global) &&
         any_of(MI.defs(), [](const MachineOperand &Op) {
           return !ZGPURegisterInfo::isNullRegister(Op.getReg()) && !isUniform(Op.getReg());
         });
}

static unsigned getRepeats(const MachineInstr &MI) {
  const Unit U = getUnit(MI);
  // Bits 17 to 19 hold the number of extra runs. The word 393217 gives 3, so the instruction runs
  // four times. Other units count as running once.
  return isALU(U) || U == Unit::EFU ? ZGPUInstrInfo::getInstrModifiers(MI) >> 17 & 7 : 0;
}

/// Do two repeats share a cycle?
static bool isPacked(const MachineInstr &MI) {
  // The result is also used as a shift count that halves the repeats. A conversion like F2HPDr
  // writes a half register, but its name doesn't start with H, so it isn't packed.
  return getTargetFeatureFlag(ChipFlag::ZF_PACKS_HALF_REPEATS) && getRepeats(MI) &&
         isHalf(MI.getOperand(0).getReg()) && getName(MI).startswith("H");
}

static std::vector<Access> getAccesses(const MachineInstr &MI, unsigned Clock) {
  const uint64_t Word = ZGPUInstrInfo::getInstrModifiers(MI);
  const Unit U = getUnit(MI);
  const unsigned Repeats = getRepeats(MI), NumDefs = MI.getDesc().getNumDefs();
  std::vector<Access> Accesses;
  unsigned Source = 0;
  for (unsigned I = 0; I != MI.getNumExplicitOperands(); ++I) {
    const MachineOperand &Op = MI.getOperand(I);
    const bool IsWrite = Op.isReg() && Op.isDef();
    // Immediates and skipped registers take a place too, so that the place still fits the
    // operand's advance bit and the third source of a multiply-add has place 2.
    const unsigned Place = IsWrite ? 0 : Source++;
    if (!Op.isReg() || !Op.getReg() || ZGPU::isConstReg(Op.getReg()) ||
        ZGPURegisterInfo::isNullRegister(Op.getReg()))
      continue;
    // A repeated instruction with one result writes a further register on each run, but a source
    // moves on only if its bit, 14 plus its place, is set. With 409601, which is three repeats and
    // bit 14, a first source of $r0_a stands for $r0_a to $r0_d. This relies on neighbouring
    // components having neighbouring register numbers.
    unsigned Count = 1;
    if (IsWrite && NumDefs == 1 && isMemory(U)) // a load of several registers
      Count = MI.getOperand(MI.getNumExplicitOperands() - 2).getImm();
    else if (IsWrite ? NumDefs == 1 : Word >> (14 + Place) & 1)
      Count = Repeats + 1;
    for (unsigned K = 0; K != Count; ++K) {
      Access A{&MI, U, Op.getReg() + K, Clock, IsWrite, Place == 2 && getName(MI).contains("MAD")};
      // Only the vector ALU spreads its accesses over time. Several results come one cycle apart,
      // in operand order; repeats also take a cycle each, or half of one when packed.
      if (U == Unit::VectorALU)
        A.Cycle += IsWrite && NumDefs > 1 ? I : K >> isPacked(MI);
      Accesses.push_back(A);
    }
  }
  return Accesses;
}

static unsigned getDuration(const MachineInstr &MI) {
  switch (getUnit(MI)) {
  case Unit::Flow:
    // The operand counts the cycles beyond the first, so NOP 0 still takes one.
    return MI.getOpcode() == ZGPU::NOP ? MI.getOperand(0).getImm() + 1 : 1;
  case Unit::VectorALU:
  case Unit::ScalarALU: {
    const bool IsScalar = getUnit(MI) == Unit::ScalarALU;
    // Three repeats last 4 cycles, or (3 >> 1) + 1 = 2 when packed. Scalar work takes no time on
    // this clock, since it runs beside the vector ALU.
    if (unsigned Repeats = getRepeats(MI))
      return IsScalar ? 0 : (Repeats >> isPacked(MI)) + 1;
    // Bits 14 and 15 hold waiting cycles only in an instruction without repeats. With repeats the
    // same bits say which sources advance, which is why that case has returned above.
    const bool HasNops = ZGPUInstrInfo::getInstrClass(MI) != ZGPU::ZIC_MOV;
    return (IsScalar ? 0 : MI.getDesc().getNumDefs()) +
           (HasNops ? ZGPUInstrInfo::getInstrModifiers(MI) >> 14 & 3 : 0);
  }
  default:
    return 0;
  }
}

//===----------------------------------------------------------------------===//
// The rules
//===----------------------------------------------------------------------===//

static Needs getNeedsAfterALU(const Access &Old, const Access &New) {
  // A uniform register is ready only after an (ss), however many cycles pass, so this comes before
  // the rules that count cycles.
  if (isUniform(Old.Reg))
    return {0, true, false};
  if (New.IsWrite) // another unit's result must not come first
    return {isALU(New.By) ? 0u : 7u};
  const bool IsSpecial = ZGPU::PredRCRegClass.contains(Old.Reg) || Old.Reg == ZGPU::HW_A0;
  // Predicates, the address register, readers outside the ALUs and a change between half and full
  // width take the long way of 7 cycles. A reader right behind a one-cycle writer is 1 cycle away
  // and lacks 6.
  if (!isALU(New.By) || IsSpecial || isHalf(Old.Reg) != isHalf(New.Reg))
    return {7};
  if (New.IsThirdOfMAD && getTargetFeatureFlag(ChipFlag::ZF_MAD_THIRD_SOURCE_NEEDS_2) &&
      !(Old.SawJump && getTargetFeatureFlag(ChipFlag::ZF_MAD_THIRD_SOURCE_NEEDS_4)))
    return {2};
  return {4};
}

/// Units other than the vector ALU read their sources some time after they start.
static bool readsLate(Unit U) { return U != Unit::VectorALU && U != Unit::Flow && U != Unit::None; }

/// What has to lie between two accesses of one register.
static Needs getNeeds(const Access &Old, const Access &New) {
  if (!Old.IsWrite) {
    // A generic access waits for the rest of memory.
    const bool IsSameUnit = New.By == Old.By || (New.By == Unit::Generic && isMemory(Old.By)) ||
                            (New.By == Unit::Local && Old.By == Unit::Constant);
    // Two reads never conflict. A write has to wait for an earlier read only when another unit
    // does the reading, as that may still be going on.
    return {0, New.IsWrite && !IsSameUnit, false};
  }
  switch (Old.By) {
  case Unit::VectorALU:
    return getNeedsAfterALU(Old, New);
  case Unit::ScalarALU:
    if (New.By != Unit::ScalarALU || (!New.IsWrite && isHalf(Old.Reg) != isHalf(New.Reg)))
      return {0, true, false};
    // Scalar instructions don't move the clock by themselves, so a dependent scalar read directly
    // behind has distance 0 and needs one waiting cycle.
    return {New.IsWrite ? 0u : 1u};
  case Unit::EFU:
  case Unit::Local:
    return {0, true, false};
  case Unit::Texture:
  case Unit::Global:
    // A read needs (sy), and so does a write from another unit, which could otherwise be overtaken
    // by the late result. Uniform results need an (ss) as well.
    return {0, isUniform(Old.Reg), !New.IsWrite || New.By != Old.By};
  case Unit::Generic:
    if (New.IsWrite && New.By == Unit::Global)
      return {0, true, false};
    return {0, !New.IsWrite || (New.By != Unit::Generic && New.By != Unit::Local), true};
  default:
    return {};
  }
}

static std::string describe(const Access &Old, const Access &New, Needs N) {
  std::string Text;
  raw_string_ostream OS(Text);
  OS << New.Cycle - Old.Cycle << " cycles between two accesses of a register, needed: " << N.Cycles
     << (N.Short ? " (ss)" : "") << (N.Long ? " (sy)" : "") << "\n  ";
  Old.MI->print(OS);
  OS << "  ";
  New.MI->print(OS);
  return Text;
}

//===----------------------------------------------------------------------===//
// A way through the function
//===----------------------------------------------------------------------===//

namespace {

class Walker {
public:
  explicit Walker(const MachineFunction &MF) : MF(MF), TRI(*MF.getSubtarget().getRegisterInfo()) {}

  std::string walk(uint64_t Seed) {
    std::mt19937_64 Random(Seed);
    // Drawn once, so a walk takes the same side in all predicated regions. Other seeds cover the
    // other side.
    const bool Predicate = Random() % 2; // of predicated code
    bool IsActive = true;
    // A loop could go on for ever, so the walk stops after this many blocks.
    constexpr unsigned MaxBlocks = 30;
    const MachineBasicBlock *MBB = &MF.front();
    for (unsigned I = 0; I != MaxBlocks; ++I) {
      for (const MachineInstr &MI : *MBB) {
        const unsigned Opcode = MI.getOpcode();
        if (Opcode == ZGPU::PREDE)
          IsActive = true;
        // A fiber sees only what it runs itself.
        if (IsActive || Opcode == ZGPU::PREDT || Opcode == ZGPU::PREDF)
          if (std::string Text = step(MI); !Text.empty())
            return Text;
        // This comes after step, because the fiber runs the PREDT or PREDF itself whichever side
        // it is on. Instructions on the other side are skipped whole: neither their cycles nor
        // their waits count.
        if (Opcode == ZGPU::PREDT || Opcode == ZGPU::PREDF)
          IsActive = (Opcode == ZGPU::PREDT) == Predicate;
      }
      if (MBB->succ_empty())
        break;
      MBB = *std::next(MBB->succ_begin(), Random() % MBB->succ_size());
    }
    return "";
  }

private:
  std::string step(const MachineInstr &MI) {
    const uint64_t Word = ZGPUInstrInfo::getInstrModifiers(MI);
    const bool IsShort = Word >> 13 & 1, IsLong = Word >> 12 & 1, IsJump = Word >> 21 & 1;
    // The marks of an instruction act before its own accesses, so they are applied to the recorded
    // ones before anything is compared.
    if (IsShort || IsLong || IsJump)
      for (auto &[Place, Old] : Last) {
        if (IsShort)
          erase_if(Old, [](const Access &A) { return !A.IsWrite; });
        // Other reads stay: a store gives no answer, so a (sy) says nothing about its sources.
        if (IsLong)
          erase_if(Old, [](const Access &A) { return !A.IsWrite && isAnswered(*A.MI); });
        for (Access &A : Old) {
          A.SawShort |= IsShort;
          A.SawLong |= IsLong;
          A.SawJump |= IsJump;
        }
      }
    if (MI.getOpcode() == ZGPU::BAR && (Word >> 12 & 3) != 3)
      return "a barrier doesn't wait";

    const std::vector<Access> Accesses = getAccesses(MI, Clock);
    for (const Access &New : Accesses)
      for (MCRegUnitIterator Place(New.Reg, &TRI); Place.isValid(); ++Place)
        for (const Access &Old : Last[*Place])
          if (Needs N = getNeeds(Old, New); New.Cycle - Old.Cycle < N.Cycles ||
                                            (N.Short && !Old.SawShort) || (N.Long && !Old.SawLong))
            return describe(Old, New, N);
    // Recording is a loop of its own, after the comparison, so that an instruction which reads and
    // writes the same register isn't held against itself.
    for (const Access &New : Accesses)
      for (MCRegUnitIterator Place(New.Reg, &TRI); Place.isValid(); ++Place) {
        if (!New.IsWrite && !readsLate(New.By))
          continue;
        std::vector<Access> &Old = Last[*Place];
        // A new write takes the place of the old one, but pending reads remain, since later writes
        // may still have to wait for them.
        if (New.IsWrite)
          erase_if(Old, [](const Access &A) { return A.IsWrite; });
        Old.push_back(New);
      }
    Clock += getDuration(MI);
    return "";
  }

  const MachineFunction &MF;
  const TargetRegisterInfo &TRI;
  unsigned Clock = 0;
  /// The last write of each register, or half of one, and its reads.
  std::map<unsigned, std::vector<Access>> Last;
};

} // namespace

std::string findHazard(const MachineFunction &MF, unsigned Walks, uint64_t Seed) {
  // Every walk starts with an empty record and the clock at 0. Its seed is Seed + I, so a hazard
  // can be found again.
  for (unsigned I = 0; I != Walks; ++I)
    if (std::string Text = Walker(MF).walk(Seed + I); !Text.empty())
      return Text;
  return "";
}

} // namespace zgpu
