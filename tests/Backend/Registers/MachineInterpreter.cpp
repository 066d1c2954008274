//===- MachineInterpreter.cpp - Runs machine code to see what it stores ---===//

#include "MachineInterpreter.h"
#include "Backend/Target/Description/FLOWInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"

using namespace llvm;

namespace zgpu {

// Executes a machine function on made-up values and collects a hash for each store and call, so
// that two runs can be compared. run walks the blocks from the first one and settles PHIs on the
// edges; step decides about jumps and hands other instructions to compute. That either carries out
// a move, spill or bit operation exactly, or derives the results from a digest of the inputs.
// Register values pass through read and write, which place a full register in the cells of its two
// halves. Registers, memory, events and the garbage sequence live in the object and are not reset
// by run.
static uint64_t mix(uint64_t Hash, uint64_t Value) {
  // The multiplier is odd and the shifted xor can be undone, so for one Hash two different Values
  // never give the same result.
  Hash = (Hash ^ Value) * 0x9E3779B97F4A7C15ull;
  return Hash ^ Hash >> 29;
}

MachineInterpreter::MachineInterpreter(const MachineFunction &MF)
    : MF(MF), TRI(*MF.getSubtarget().getRegisterInfo()) {}

/// The storage of a register without halves.
uint32_t &MachineInterpreter::cell(unsigned PhysReg) {
  auto [It, IsNew] = PhysRegs.try_emplace(PhysReg, 0);
  // The garbage is kept from the first access on, so reading an unwritten register twice gives the
  // same value.
  if (IsNew)
    It->second = garbage();
  return It->second;
}

uint32_t MachineInterpreter::read(Register Reg) {
  if (!Reg || (Reg >= ZGPU::HW_NULL0 && Reg <= ZGPU::HW_NULL3) || Reg == ZGPU::HW_SP)
    return 0;
  if (Reg.isVirtual()) {
    assert(VirtRegs.count(Reg) && "the random function reads a register that it hasn't written");
    return VirtRegs[Reg];
  }
  // A constant depends on its register number alone, so it is the same at any time and in any run.
  if (ZGPU::isConstReg(Reg))
    return mix(7, Reg) & (ZGPU::isConstHalf(Reg) ? 0xFFFF : ~0u);
  // The low half fills the lower 16 bits: 0x1234 in Lo and 0xABCD in the other half read as
  // 0xABCD1234.
  if (unsigned Lo = TRI.getSubReg(Reg, ZGPU::sub_half_lo))
    return (cell(Lo) & 0xFFFF) | cell(TRI.getSubReg(Reg, ZGPU::sub_half_hi)) << 16;
  return cell(Reg);
}

void MachineInterpreter::write(Register Reg, uint32_t Value) {
  if (Reg.isVirtual()) {
    // A virtual half loses its upper bits just as a physical one does below, so a value doesn't
    // change when its register is assigned.
    bool IsHalf = ZGPURegisterInfo::isHalfPrecisionRegisterClass(MF.getRegInfo().getRegClass(Reg));
    VirtRegs[Reg] = IsHalf ? Value & 0xFFFF : Value;
    return;
  }
  if (unsigned Lo = TRI.getSubReg(Reg, ZGPU::sub_half_lo)) {
    cell(Lo) = Value & 0xFFFF;
    cell(TRI.getSubReg(Reg, ZGPU::sub_half_hi)) = Value >> 16;
    return;
  }
  auto &ZRI = static_cast<const ZGPURegisterInfo &>(TRI);
  bool IsHalf =
      Reg == ZGPU::HW_TREG16 || ZRI.isHalfPrecisionRegisterClass(ZRI.getPhysRegClass(Reg));
  cell(Reg) = IsHalf ? Value & 0xFFFF : Value;
}

void MachineInterpreter::clobber(const uint32_t *Mask) {
  // Registers with halves are skipped, because their halves have their own bits in the mask and
  // their own cells.
  for (unsigned Reg = 1; Reg < ZGPU::NUM_TABLE_REGS; ++Reg)
    if (MachineOperand::clobbersPhysReg(Mask, Reg) && !TRI.getSubReg(Reg, ZGPU::sub_half_lo))
      cell(Reg) = garbage() & 0xFFFF;
}

/// The opcode and everything that MI reads.
uint64_t MachineInterpreter::digest(const MachineInstr &MI) {
  uint64_t Hash = MI.getOpcode();
  // Values count here, not register numbers, so renaming registers leaves the hash as it was.
  // Operands of other kinds, such as blocks and globals, are left out.
  for (const MachineOperand &MO : MI.operands())
    if (MO.isImm())
      Hash = mix(Hash, MO.getImm());
    else if (MO.isReg() && MO.isUse())
      Hash = mix(Hash, read(MO.getReg()));
  return Hash;
}

void MachineInterpreter::compute(const MachineInstr &MI) {
  auto Operand = [&MI](unsigned I) { return MI.getOperand(I).getReg(); };
  auto Immediate = [&MI](unsigned I) { return MI.getOperand(I).getImm(); };
  // Each kind of memory numbers its slots by itself, so frame index 0 and spilled object 0 don't
  // share a slot.
  enum { Frame, FullObjects, HalfObjects, LocalMemory };
  auto Load = [this](Slot S) {
    auto [It, IsNew] = Memory.try_emplace(S, 0);
    return IsNew ? It->second = garbage() : It->second;
  };
  auto LocalAddress = [&](unsigned Base) {
    const uint32_t Address = read(Operand(Base)) + Immediate(Base + 1);
    const unsigned Size = MI.getOpcode() == ZGPU::FSTOREl || MI.getOpcode() == ZGPU::FLOADl ? 4 : 2;
    assert(Address % Size == 0 && "an access isn't aligned");
    return Address;
  };

  // Cases that return never reach the digest at the end and so leave no event. That lets an
  // allocator add or drop moves and spills without changing the outcome.
  switch (MI.getOpcode()) {
  case TargetOpcode::COPY:
  case ZGPU::FMOVrr:
  case ZGPU::HFMOVrr:
  case ZGPU::IMOVrr:
  case ZGPU::HIMOVrr:
  case ZGPU::PREDMOVE:
    return write(Operand(0), read(Operand(1)));
  case ZGPU::FMOVri:
  case ZGPU::HFMOVri:
  case ZGPU::IMOVri:
  case ZGPU::HIMOVri:
    return write(Operand(0), Immediate(1));
  case ZGPU::CVTr: // between the forms of a half value
    return write(Operand(0), read(Operand(1)) & 0xFFFF);
  case ZGPU::EXTRACT_HALFREG:
    return write(Operand(0), read(Operand(1)) >> 16 * Immediate(2) & 0xFFFF);
  case ZGPU::FSTOREp:
  case ZGPU::HFSTOREp:
  case ZGPU::PREDSPILLSTORE:
    Memory[{Frame, MI.getOperand(0).getIndex()}] = read(Operand(2));
    return;
  case ZGPU::FLOADp:
  case ZGPU::HFLOADp:
  case ZGPU::PREDSPILLLOAD:
    return write(Operand(0), Load({Frame, MI.getOperand(1).getIndex()}));
  case ZGPU::ICMP32ri: // a predicate that was moved through a temporary register
  case ZGPU::ICMP16ri:
    // Only a comparison that reads a temporary register is carried out. Others go on to the digest
    // like ordinary arithmetic.
    if (Operand(1) != ZGPU::HW_TREG32 && Operand(1) != ZGPU::HW_TREG16)
      break;
    return write(Operand(0), read(Operand(1)) == Immediate(2));
  case ZGPU::ISHLri: // the place of a fiber in local memory
    if (Operand(0) != ZGPU::HW_TREG32)
      break;
    return write(Operand(0), read(Operand(1)) << Immediate(2));
  case ZGPU::GETBITri:
  case ZGPU::HGETBITri:
    return write(Operand(0), read(Operand(1)) >> Immediate(2) & 1);
  case ZGPU::ORri:
  case ZGPU::HORri:
    return write(Operand(0), read(Operand(1)) | Immediate(2));
  case ZGPU::ANDri:
  case ZGPU::HANDri:
    return write(Operand(0), read(Operand(1)) & Immediate(2));
  case ZGPU::ORrr:
  case ZGPU::HORrr:
    return write(Operand(0), read(Operand(1)) | read(Operand(2)));
  case ZGPU::ANDrr:
  case ZGPU::HANDrr:
    return write(Operand(0), read(Operand(1)) & read(Operand(2)));
  case ZGPU::ISHRri:
    return write(Operand(0), read(Operand(1)) >> Immediate(2));
  case ZGPU::ISWZrr:
  case ZGPU::FGATrr:
  case ZGPU::IGATrr: {
    unsigned Count = MI.getNumExplicitDefs();
    // The sources are all read before the first write, since a swap has the same registers on both
    // sides.
    std::vector<uint32_t> Values;
    for (unsigned I = 0; I < Count; ++I)
      Values.push_back(read(Operand(Count + I)));
    for (unsigned I = 0; I < Count; ++I)
      write(Operand(I), Values[I]);
    return;
  }
  case ZGPU::IMOVar:
    // The target is found by counting on from the first register: with index 2 and offset 1 it is
    // the third one after Operand(0). Members of an array must therefore have consecutive numbers.
    return write(Operand(0) + read(Operand(1)) + Immediate(2), read(Operand(3)));
  case ZGPU::IMOVAi:
    return write(Operand(0), Immediate(1));
  case ZGPU::IMOVra:
    return write(Operand(0), read(Operand(1) + read(ZGPU::HW_A0) + Immediate(3)));
  case ZGPU::IINSERT: { // the vector is written before the new member is read
    unsigned Count = ZGPUInstrInfo::getInsertLength(MI);
    std::vector<uint32_t> Members;
    for (unsigned I = 0; I < Count; ++I)
      Members.push_back(read(Operand(Count + I)));
    for (unsigned I = 0; I < Count; ++I)
      write(Operand(I), Members[I]);
    // With Count 3, the results are operands 0 to 2, the old vector 3 to 5, a0 6 and the new
    // member 7. If the member shares a register with the result, this reads what the loop has just
    // put there.
    return write(Operand(0) + read(ZGPU::HW_A0), read(Operand(2 * Count + 1)));
  }
  case ZGPU::FSTOREl:
  case ZGPU::HFSTOREl:
    Memory[{LocalMemory, LocalAddress(0)}] = read(Operand(2));
    return;
  case ZGPU::FLOADl:
  case ZGPU::HFLOADl:
    return write(Operand(0), Load({LocalMemory, LocalAddress(1)}));
  case ZGPU::SPILLBUFSTORE32:
  case ZGPU::SPILLBUFSTORE16:
    Memory[{MI.getOpcode() == ZGPU::SPILLBUFSTORE32 ? FullObjects : HalfObjects, Immediate(0)}] =
        read(Operand(1));
    return;
  case ZGPU::SPILLBUFLOAD32:
  case ZGPU::SPILLBUFLOAD16:
    return write(
        Operand(0),
        Load({MI.getOpcode() == ZGPU::SPILLBUFLOAD32 ? FullObjects : HalfObjects, Immediate(1)}));
  }

  // The inputs are hashed before anything is clobbered or written, because a result may sit in the
  // register of an input.
  uint64_t Hash = digest(MI);
  if (MI.mayStore() || MI.isCall() || MI.getOpcode() == ZGPU::FAKESTOREv4)
    Events.push_back(Hash);
  // Clobbering comes before the results, or a call would lose the value that it returns in a
  // register.
  for (const MachineOperand &MO : MI.operands())
    if (MO.isRegMask())
      clobber(MO.getRegMask());
  for (const MachineOperand &MO : MI.operands())
    if (MO.isReg() && MO.isDef()) {
      // Mixing again for each result gives the members of a group load different values.
      Hash = mix(Hash, 1);
      bool IsPredicate = MO.getReg().isVirtual()
                             ? MF.getRegInfo().getRegClass(MO.getReg()) == &ZGPU::PredRCRegClass
                             : ZGPU::PredRCRegClass.contains(MO.getReg());
      write(MO.getReg(), IsPredicate ? Hash >> 20 & 1 : Hash >> 16);
    }
}

/// Runs one instruction. Returns the block that it jumps to, or null.
const MachineBasicBlock *MachineInterpreter::step(const MachineInstr &MI) {
  constexpr int64_t InvertCondition = 0x10;
  switch (MI.getOpcode()) {
  case ZGPU::JUMP:
    return MI.getOperand(0).getMBB();
  case ZGPU::BRANCH:
    // Without the flag the jump is taken if the predicate isn't 0, with it if the predicate isn't
    // 1.
    return read(MI.getOperand(0).getReg()) != (MI.getOperand(2).getImm() & InvertCondition ? 1 : 0)
               ? MI.getOperand(1).getMBB()
               : nullptr;
  case ZGPU::GETONE: // we are the chosen lane, or not
    // The choice depends on how many came before it, not on any register, so two runs that take
    // the same path choose alike.
    return mix(3, LaneChoices++) >> 33 & 1 ? MI.getOperand(0).getMBB() : nullptr;
  }
  compute(MI);
  return nullptr;
}

void MachineInterpreter::passPHIs(const MachineBasicBlock &From, const MachineBasicBlock &To) {
  // PHIs of a block act at the same moment: one may read the old value of another's result. So all
  // inputs are collected before any result is written.
  std::vector<std::pair<Register, uint32_t>> Values;
  for (const MachineInstr &PHI : const_cast<MachineBasicBlock &>(To).phis())
    for (unsigned I = 1; I + 1 < PHI.getNumOperands(); I += 2)
      if (PHI.getOperand(I + 1).getMBB() == &From) {
        const MachineOperand &Input = PHI.getOperand(I);
        Values.push_back(
            {PHI.getOperand(0).getReg(), Input.isReg() ? read(Input.getReg()) : Input.getImm()});
        break;
      }
  for (auto [Reg, Value] : Values)
    write(Reg, Value);
}

std::vector<uint64_t> MachineInterpreter::run(unsigned MaxEvents) {
  constexpr unsigned MaxBlocks = 100000;
  const MachineBasicBlock *MBB = &MF.front();
  for (unsigned N = 0; N < MaxBlocks && Events.size() < MaxEvents; ++N) {
    const MachineBasicBlock *Next = nullptr;
    for (const MachineInstr &MI : *MBB) {
      if (MI.isPHI())
        continue;
      if (MI.getOpcode() == ZGPU::END)
        return Events;
      if ((Next = step(MI)))
        break;
    }
    if (!Next)
      Next = MBB->getNextNode();
    assert(Next && "control runs over the end of the function");
    passPHIs(*MBB, *Next);
    MBB = Next;
  }
  // Events are counted between blocks, so the last block can overshoot: with a limit of 10, 9
  // events and 3 more make 12, which are cut to 10.
  Events.resize(std::min<size_t>(Events.size(), MaxEvents));
  return Events;
}

} // namespace zgpu
