//===- ZGPUInstrInfoLatency.cpp - Size and latency ------------------------===//

#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Size
//===----------------------------------------------------------------------===//

/// The statements of inline assembly: one a line or between semicolons, empty ones not counted. A
/// newline ends a statement only when a tab follows.
static unsigned countStatements(StringRef Text) {
  unsigned Count = 0;
  while (!Text.empty()) {
    const size_t End = std::min({Text.find("\n\t"), Text.find(';'), Text.size()});
    Count += !Text.take_front(End).trim(" \t\n").empty();
    Text = Text.drop_front(std::min(End + 1, Text.size()));
  }
  return Count;
}

unsigned ZGPUInstrInfo::getNumISAInstrs(const MachineInstr &MI) {
  if (MI.isInlineAsm())
    return countStatements(MI.getOperand(InlineAsm::MIOp_AsmString).getSymbolName());
  if (!isPseudoInstruction(MI))
    return 1;
  // A pseudo instruction becomes a NOP when it has to carry a wait or a jump mark.
  return (getInstrModifiers(MI) & (Mod::LongSync | Mod::ShortSync | Mod::Jump)) != 0;
}

//===----------------------------------------------------------------------===//
// Latency
//===----------------------------------------------------------------------===//

unsigned ZGPUInstrInfo::getLatencyInstrClass(const MachineInstr &MI) {
  if (isClass(MI, ZGPU::ZIC_ALU3))
    return 2;
  if (MI.getOpcode() == ZGPU::ITEX || MI.getOpcode() == ZGPU::ITEXMUL)
    return 5;
  return getTSFlags(MI) >> 6 & 15;
}

/// Cycles from a class that writes to one that reads.
static unsigned getClassLatency(const MachineInstr &Writer, const MachineInstr &Reader) {
  static constexpr uint8_t Cycles[][9] = {
      // FLOW MOV ALU2 ALU3 EFU TEX LDST SYNC FAKE
      {1, 1, 1, 1, 1, 1, 1, 1, 1},                   // FLOW
      {7, 4, 4, 4, 7, 7, 7, 7, 7},                   // MOV
      {7, 4, 4, 4, 7, 7, 7, 7, 7},                   // ALU2
      {0, 4, 4, 4, 7, 7, 7, 7, 7},                   // ALU3
      {10, 10, 10, 10, 10, 10, 10, 10, 10},          // EFU
      {47, 47, 47, 47, 47, 47, 47, 47, 47},          // TEX
      {23, 23, 23, 23, 23, 23, 23, 23, 23},          // LDST
      {100, 100, 100, 100, 100, 100, 100, 100, 100}, // SYNC
      {0, 0, 0, 0, 0, 0, 0, 0, 0},                   // FAKE
  };
  const unsigned From = ZGPUInstrInfo::getInstrClass(Writer),
                 To = ZGPUInstrInfo::getInstrClass(Reader);
  return From < 9 && To < 9 ? Cycles[From][To] : 0;
}

/// A multiply-add reads its addend later than its factors.
static bool readsOnlyAsAddend(const MachineInstr &MAD, Register Reg) {
  if (!Mod::RepeatCount.get(ZGPUInstrInfo::getInstrModifiers(MAD))) {
    auto IsReg = [&](unsigned I) {
      return MAD.getOperand(I).isReg() && MAD.getOperand(I).getReg() == Reg;
    };
    return IsReg(3) && !IsReg(1) && !IsReg(2);
  }
  ZGPUOpdSet Source;
  for (unsigned I = 0; I != 3; ++I) {
    ZGPUInstrInfo::getSrcOpdSet(Source, MAD, I);
    if (Source.containsRegister(Reg))
      return I == 2;
  }
  return false;
}

/// Does the instruction read local memory, or wait for it?
static bool waitsForLocalMemory(const MachineInstr &MI) {
  return ZGPUInstrInfo::getAddressSpace(MI) == LocalAddress;
}

unsigned ZGPUInstrInfo::getOperandLatency(const MachineInstr *Writer, const MachineInstr *Reader,
                                          Register Reg) {
  if (!Writer || !Reader)
    return 0;
  unsigned Cycles = getClassLatency(*Writer, *Reader);
  if (!Reg)
    return Cycles;

  const bool IsArithmetic = isMovOrALUInstruction(*Writer);
  if (isLoadStoreInstruction(*Writer)) {
    if (waitsForLocalMemory(*Reader))
      Cycles = 13;
  } else if (IsArithmetic && isMADInstruction(*Reader) &&
             getTargetFeatureFlag(ChipFlag::ZF_MAD_THIRD_SOURCE_NEEDS_2) &&
             readsOnlyAsAddend(*Reader, Reg)) {
    Cycles = 2;
  }
  if (isMovInstruction(*Writer) && Reg == ZGPU::HW_A0)
    Cycles = 7;

  const auto &TM = getTargetMachine(*Reader->getMF());
  if (IsArithmetic && (Cycles == 7 || Cycles == 4) && TM.getCompileOptions().IsRayTracingKernel &&
      getTargetFeatureFlag(ChipFlag::ZF_ADJUSTS_LATENCY))
    --Cycles;
  return Cycles;
}

} // namespace zgpu
