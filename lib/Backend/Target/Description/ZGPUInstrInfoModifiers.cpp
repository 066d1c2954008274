//===- ZGPUInstrInfoModifiers.cpp - The modifier word of an instruction ---===//

#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Its bits
//===----------------------------------------------------------------------===//

namespace {

/// Instructions that a row of ModifierBits.def is about.
enum InstructionGroup : unsigned {
  Moves = 1,
  Interpolations = 2,
  OtherArithmetic = 4,
  Arithmetic = Moves | Interpolations | OtherArithmetic,
  Nops = 8,
  Branches = 16,
  Samples = 32,
  Memory = 64,
  Predicated = Samples | Memory, ///< with a predicated form
  Aliases = 128,
  Fences = 256,
  All = ~0u
};

struct ModifierRow {
  uint64_t Bits;
  InstructionGroup Instructions;
};

constexpr ModifierRow Rows[] = {
#define FLAG(Bit, Instructions, Name) {Mod::Name, Instructions},
#define FIELD(First, Width, Instructions, Name) {Mod::Name.mask(), Instructions},
#include "Backend/Target/Description/ModifierBits.def"
};

constexpr bool hasOneMeaningPerBit() {
  for (const ModifierRow &A : Rows)
    for (const ModifierRow &B : Rows)
      if (&A != &B && A.Bits & B.Bits && A.Instructions & B.Instructions)
        return false;
  return true;
}
static_assert(hasOneMeaningPerBit(), "two modifiers of the same instructions share a bit");

} // namespace

//===----------------------------------------------------------------------===//
// The word of an instruction
//===----------------------------------------------------------------------===//

/// The modifier word, or null when the last explicit operand is none.
static MachineOperand *findWord(MachineInstr &MI) {
  if (!MI.getNumExplicitOperands())
    return nullptr;
  MachineOperand &Last = MI.getOperand(MI.getNumExplicitOperands() - 1);
  return Last.isImm() ? &Last : nullptr;
}

bool ZGPUInstrInfo::hasInstrModifiers(const MachineInstr &MI) {
  const unsigned Opcode = MI.getOpcode();
  if (getInstrClass(Opcode) == ZGPU::ZIC_FAKE ||
      (Opcode == ZGPU::CALL && !MI.getOperand(0).isReg()))
    return false;
  return findWord(const_cast<MachineInstr &>(MI));
}

void ZGPUInstrInfo::setInstrModifiers(MachineInstr &MI, uint64_t Word) {
  MI.getOperand(MI.getNumExplicitOperands() - 1).setImm(Word);
}

void ZGPUInstrInfo::setSrcModifier(MachineInstr &MI, unsigned Source, unsigned Value) {
  assert(Source < 3 && "bad src index");
  setInstrModifiers(MI, Mod::source(Source).with(getInstrModifiers(MI), Value));
}

void ZGPUInstrInfo::setModFlag20(MachineInstr &MI) {
  if (MachineOperand *Word = findWord(MI))
    Word->setImm(Word->getImm() | Mod::UnlockRegion);
}

void ZGPUInstrInfo::clearJumpFlag(MachineInstr &MI) {
  if (MachineOperand *Word = findWord(MI))
    Word->setImm(Word->getImm() & ~Mod::Jump);
}

/// Some instructions have no bit for the jump mark.
static bool needsNopForJumpFlag(const MachineInstr &MI) {
  switch (MI.getOpcode()) {
  case TargetOpcode::INLINEASM:
  case ZGPU::END:
  case ZGPU::RETn:
    return true;
  case ZGPU::PREDT:
  case ZGPU::PREDF:
    return getTargetMachine(*MI.getMF()).getCompileOptions().EnableEnhancedPrediction;
  default:
    return false;
  }
}

void ZGPUInstrInfo::setJumpFlag(MachineInstr &MI) {
  if (needsNopForJumpFlag(MI)) {
    const TargetInstrInfo &TII = *MI.getMF()->getSubtarget().getInstrInfo();
    BuildMI(*MI.getParent(), MI, MI.getDebugLoc(), TII.get(ZGPU::NOP)).addImm(0).addImm(Mod::Jump);
  } else if (MachineOperand *Word = findWord(MI)) {
    Word->setImm(Word->getImm() | Mod::Jump);
  }
}

void ZGPUInstrInfo::setRepeat(MachineInstr &MI, const unsigned (&Increments)[3], unsigned Count) {
  if (isMemoryReadInstruction(MI)) {
    setPenultimateOperandImm(MI, Count + 1);
    return;
  }
  MachineOperand *Operand = findWord(MI);
  if (!Operand || !Operand->getImm())
    return;
  uint64_t Word = Mod::RepeatCount.with(Operand->getImm() & ~Mod::RepeatBits.mask(), Count);
  for (unsigned I = 0; I != 3; ++I)
    if (Increments[I] == 1)
      Word |= Mod::Source0Increments << I;
  if (MI.getOpcode() == ZGPU::BARYi)
    Word |= Mod::Source1Increments;
  Operand->setImm(Word);
}

unsigned ZGPUInstrInfo::getNumDstRegs(const MachineInstr &MI) {
  unsigned Total = 0;
  for (unsigned I = 0, Count = getNumISADstOpds(MI.getOpcode()); I != Count; ++I)
    if (ZGPUTDOprnd Oprnd = getDstOprnd(MI, I); !Oprnd.isAbsent())
      Total += Oprnd.size();
  return Total == 1 ? Mod::RepeatCount.get(getInstrModifiers(MI)) + 1 : Total;
}

bool ZGPUInstrInfo::isAliasRt(const MachineInstr &MI) {
  return isAliasInstruction(MI) && getInstrModifiers(MI) & Mod::NamesOutput;
}

bool ZGPUInstrInfo::hasBranchModeFlags(const MachineInstr &MI) {
  if (MI.getOpcode() == ZGPU::KILLFIBER)
    return true;
  return FLOWInstrInfo::isConditionalBranch(MI) && Mod::BranchMode.get(getInstrModifiers(MI));
}

unsigned ZGPUInstrInfo::getPenultimateOperandImm(const MachineInstr &MI) {
  return MI.getOperand(MI.getNumExplicitOperands() - 2).getImm();
}

void ZGPUInstrInfo::setPenultimateOperandImm(MachineInstr &MI, int Value) {
  MachineOperand &Op = MI.getOperand(MI.getNumExplicitOperands() - 2);
  if (Op.isImm())
    Op.setImm(Value);
}

} // namespace zgpu
