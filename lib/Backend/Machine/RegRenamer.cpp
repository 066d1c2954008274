//===- RegRenamer.cpp - Three sources from different lanes ----------------===//
//
// A component of the register file has one way out for each lane. An operation with three sources
// that all lie in one lane waits for them, so one of them is computed into another register:
//
//   r1.x = r2.x + r2.y                r1.z = r2.x + r2.y
//   r0.x = r3.x * r1.y + r1.x    =>   r0.x = r3.x * r1.y + r1.z
//
// The value can move when
//
//   1. it begins and ends in the block, and an ordinary operation computes it alone
//   2. only this operation reads it, and COMBINEVECs, which don't
//   3. another register is free for as long as it lives, below the highest one that the function
//      uses: no shader gets more registers
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/OpcodeFlags.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"
#include <atomic>
#include <bitset>

using namespace llvm;

namespace zgpu {

static cl::opt<int> MaxRegRename("max-reg-rename", cl::Hidden, cl::init(-1));
/// Of the whole process, to find the renaming that breaks a shader.
static std::atomic<unsigned> NumRenamed{0};

namespace {

constexpr unsigned NumGPRs = 192;

/// What a register holds for a while. Positions count instructions twice: they read at even ones
/// and write at odd ones.
struct Value {
  static constexpr unsigned AtEnd = ~0u; ///< lives on behind the block

  MCRegister Reg;
  MachineOperand *Definition = nullptr; ///< null when it comes from another block
  SmallVector<MachineOperand *, 4> Readers;
  SmallVector<MachineOperand *, 2> Names; ///< name the register without reading it
  unsigned First = 0, Last = AtEnd;

  bool meets(const Value &Other) const { return First <= Other.Last && Other.First <= Last; }
};

class ZGPURegRenamer : public MachineFunctionPass {
public:
  static char ID;
  ZGPURegRenamer() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Register Renamer"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  static constexpr unsigned None = ~0u;
  struct Conflict {
    MachineInstr *MI;
    std::array<unsigned, 3> Sources; ///< values
  };

  void measureFootprint();
  void findValues(MachineBasicBlock &MBB);
  void scan(MachineInstr &MI, unsigned Position);
  void noteConflict(MachineInstr &MI);
  void end(MCRegister Reg, unsigned Position);
  void checkFootprint(const MachineInstr &MI, MCRegister Reg) const;
  void keepForSuccessors(const MachineBasicBlock &MBB);
  /// From the beginning of the block on.
  void hold(MCRegister Reg) {
    Held[Reg] = Values.size();
    Values.emplace_back();
    Values.back().Reg = Reg;
  }

  bool isMovable(const Value &V, const MachineInstr &Reader) const;
  MCRegister findRegister(const Conflict &C, unsigned Moved) const;
  bool move(const Conflict &C, unsigned Moved);

  MachineFunction *MF;
  MachineRegisterInfo *MRI;
  const ZGPUTargetMachine *TM;
  const TargetRegisterInfo *TRI;
  BitVector Reserved;
  unsigned FullFootprint, HalfFootprint;

  std::vector<Value> Values;         ///< of the block
  DenseMap<unsigned, unsigned> Held; ///< register to value
  std::vector<Conflict> Conflicts;
  std::vector<std::pair<unsigned, const uint32_t *>> Calls; ///< position, what is kept
};

bool isHalf(MCRegister Reg) {
  return ZGPU::AnyHalfGPRRegClass.contains(Reg) || ZGPU::HVGPRRCRegClass.contains(Reg);
}
bool isRegularGPR(MCRegister Reg) {
  return ZGPU::AnyHalfGPRRegClass.contains(Reg) || ZGPU::AnyFullGPRRegClass.contains(Reg);
}
bool isGPR(MCRegister Reg) {
  return isRegularGPR(Reg) || ZGPU::FVGPRRCRegClass.contains(Reg) || isHalf(Reg);
}

/// A full register lies in two of the four.
unsigned getLaneMask(MCRegister Reg) {
  if (!isGPR(Reg))
    return 0;
  const unsigned Number = ZGPURegisterInfo::getTableEncoding(Reg);
  if (isHalf(Reg))
    return 1u << Number % 4;
  return Number % 2 ? 0b1100 : 0b0011;
}

} // namespace

//===----------------------------------------------------------------------===//
// Values of a block
//===----------------------------------------------------------------------===//

void ZGPURegRenamer::end(MCRegister Reg, unsigned Position) {
  for (MCRegAliasIterator R(Reg, TRI, /*IncludeSelf=*/true); R.isValid(); ++R)
    if (auto It = Held.find(*R); It != Held.end()) {
      Values[It->second].Last = Position;
      Held.erase(It);
    }
}

void ZGPURegRenamer::checkFootprint(const MachineInstr &MI, MCRegister Reg) const {
  if (!isRegularGPR(Reg) ||
      ZGPURegisterInfo::getTableEncoding(Reg) < (isHalf(Reg) ? HalfFootprint : FullFootprint))
    return;
  errs() << "MBB#" << MI.getParent()->getNumber() << ": " << MI << "  Reg " << TRI->getName(Reg)
         << " exceeds calculated footprint\n";
  assert(false && "reg exceeds calculated footprint");
}

void ZGPURegRenamer::noteConflict(MachineInstr &MI) {
  using namespace ZGPU;
  if (!isClass(MI, ZIC_ALU3) ||
      hasAnyFlag(MI, ALU3_Source0ThroughA0, ALU3_Source2ThroughA0, ALU3_Source0LocalAtA0,
                 ALU3_Source2LocalAtA0, ALU3_Source0LocalAtImm, ALU3_Source2LocalAtImm,
                 ALU3_Source0Imm, ALU3_Source2Imm) ||
      ZGPUInstrInfo::getDestRptVal(MI))
    return;
  Conflict C{&MI, {None, None, None}};
  unsigned Common = 0b1111;
  for (unsigned I = 0; I != 3; ++I) {
    const MachineOperand &Source = MI.getOperand(I + 1);
    if (!Source.isReg() || !Source.getReg())
      return;
    Common &= getLaneMask(Source.getReg());
    if (auto It = Held.find(Source.getReg()); It != Held.end())
      C.Sources[I] = It->second;
  }
  if (Common)
    Conflicts.push_back(C);
}

void ZGPURegRenamer::scan(MachineInstr &MI, unsigned Position) {
  noteConflict(MI);

  SmallVector<MCRegister, 8> Killed;
  for (MachineOperand &Op : MI.operands()) {
    if (Op.isRegMask())
      Calls.push_back({Position, Op.getRegMask()});
    if (!Op.isReg() || Op.isDef() || !isGPR(Op.getReg()))
      continue;
    const MCRegister Reg = Op.getReg();
    const auto Holder = Held.find(Reg);
    if (Op.isUndef() || Op.isDebug()) {
      if (Holder != Held.end())
        Values[Holder->second].Names.push_back(&Op);
      continue;
    }
    if (Holder == Held.end()) {
      errs() << "MBB#" << MI.getParent()->getNumber() << ": " << MI << "  Reg " << TRI->getName(Reg)
             << " used while dead\n";
      assert(false && "reg used while dead");
    }
    checkFootprint(MI, Reg);
    Values[Holder->second].Readers.push_back(&Op);
    if (Op.isKill())
      Killed.push_back(Reg);
  }
  for (MCRegister Reg : Killed)
    end(Reg, Position);

  SmallVector<MCRegister, 4> Unread;
  for (MachineOperand &Op : MI.operands()) {
    if (!Op.isReg() || !Op.isDef() || !isGPR(Op.getReg()))
      continue;
    const MCRegister Reg = Op.getReg();
    checkFootprint(MI, Reg);
    // A half that stays where it is leaves its register as it was.
    const bool StaysInPlace = MI.getOpcode() == ZGPU::EXTRACT_HALFREG && !Op.isImplicit() &&
                              TRI->isSubRegister(MI.getOperand(1).getReg(), Reg);
    if (!StaysInPlace) {
      end(Reg, Position);
    } else if (auto It = Held.find(Reg); It != Held.end()) {
      Values[It->second].Last = Position;
    }
    Held[Reg] = Values.size();
    Value New;
    New.Reg = Reg;
    New.Definition = &Op;
    New.First = Position + 1;
    Values.push_back(New);
    if (Op.isDead())
      Unread.push_back(Reg);
  }
  for (MCRegister Reg : Unread)
    if (auto It = Held.find(Reg); It != Held.end()) {
      Values[It->second].Last = Position + 1;
      Held.erase(It);
    }
}

/// A register that another block wants and that holds nothing here is undefined on this way. It
/// stays untouched, in case that only a list of live registers is short.
void ZGPURegRenamer::keepForSuccessors(const MachineBasicBlock &MBB) {
  for (const MachineBasicBlock *Next : MBB.successors())
    for (const auto &LiveIn : Next->liveins()) {
      bool IsHeld = !isGPR(LiveIn.PhysReg);
      for (MCRegAliasIterator R(LiveIn.PhysReg, TRI, true); R.isValid() && !IsHeld; ++R)
        IsHeld = Held.count(*R);
      if (!IsHeld)
        hold(LiveIn.PhysReg);
    }
}

void ZGPURegRenamer::findValues(MachineBasicBlock &MBB) {
  Values.clear();
  Held.clear();
  Conflicts.clear();
  Calls.clear();
  for (const auto &LiveIn : MBB.liveins())
    if (isGPR(LiveIn.PhysReg))
      hold(LiveIn.PhysReg);
  unsigned Position = 0;
  for (MachineInstr &MI : MBB)
    scan(MI, Position += 2);
  keepForSuccessors(MBB);
}

//===----------------------------------------------------------------------===//
// Moving one
//===----------------------------------------------------------------------===//

bool ZGPURegRenamer::isMovable(const Value &V, const MachineInstr &Reader) const {
  if (!V.Definition || V.Last == Value::AtEnd || !isRegularGPR(V.Reg) || Reserved.test(V.Reg))
    return false;
  const MachineInstr &MI = *V.Definition->getParent();
  const bool IsOrdinary = isClass(MI, ZGPU::ZIC_MOV) || isClass(MI, ZGPU::ZIC_ALU2) ||
                          isClass(MI, ZGPU::ZIC_ALU3) || isClass(MI, ZGPU::ZIC_EFU);
  // Several results lie in a row, and only the first one has its name in the word.
  if (!IsOrdinary || V.Definition != &MI.getOperand(0) || MI.getNumExplicitDefs() != 1 ||
      V.Definition->isTied() || ZGPUInstrInfo::getDestRptVal(MI))
    return false;
  return all_of(V.Readers, [&](const MachineOperand *Op) {
    const MachineInstr *User = Op->getParent();
    return !Op->isTied() && !Op->isImplicit() &&
           (User == &Reader || ZGPUInstrInfo::isCombineInstruction(*User));
  });
}

MCRegister ZGPURegRenamer::findRegister(const Conflict &C, unsigned Moved) const {
  const Value &V = Values[Moved];
  const bool WantsHalf = isHalf(V.Reg);
  const TargetRegisterClass &Class = *ZGPURegisterInfo::getPhysRegClass(V.Reg);
  std::bitset<NumGPRs> Blocked;
  for (const Value &Other : Values)
    if (&Other != &V && V.meets(Other))
      for (MCRegAliasIterator R(Other.Reg, TRI, true); R.isValid(); ++R)
        if (isGPR(*R) && isHalf(*R) == WantsHalf)
          Blocked.set(ZGPURegisterInfo::getTableEncoding(*R));

  unsigned Others = 0b1111;
  for (unsigned I = 0; I != 3; ++I)
    if (C.Sources[I] != Moved)
      Others &= getLaneMask(C.MI->getOperand(I + 1).getReg());

  const unsigned Footprint = WantsHalf ? HalfFootprint : FullFootprint;
  const unsigned Own = ZGPURegisterInfo::getTableEncoding(V.Reg);
  for (unsigned Step = 1; Step < Footprint; ++Step) {
    const unsigned Number = (Own + Step) % Footprint;
    if (Blocked.test(Number))
      continue;
    const MCRegister New = Class.getRegister(Number);
    const bool IsLost = any_of(Calls, [&](auto &Call) {
      return V.First < Call.first && Call.first < V.Last &&
             MachineOperand::clobbersPhysReg(Call.second, New);
    });
    if (!(getLaneMask(New) & Others) && !Reserved.test(New) && !IsLost)
      return New;
  }
  return {};
}

bool ZGPURegRenamer::move(const Conflict &C, unsigned Moved) {
  if (Moved == None || !isMovable(Values[Moved], *C.MI))
    return false;
  const MCRegister New = findRegister(C, Moved);
  if (!New)
    return false;
  Value &V = Values[Moved];
  V.Reg = New;
  V.Definition->setReg(New);
  for (MachineOperand *Op : V.Readers)
    Op->setReg(New);
  for (MachineOperand *Op : V.Names)
    Op->setReg(New);
  ++NumRenamed;
  return true;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

void ZGPURegRenamer::measureFootprint() {
  const auto [FullClass, HalfClass] = ZGPURegisterInfo::getRFModeSpecificGPRC(*TM);
  FullFootprint = ZGPURegisterInfo::getNumUsedRegsInClass(*MF, FullClass);
  HalfFootprint = ZGPURegisterInfo::getNumUsedRegsInClass(*MF, HalfClass);
  if (TM->Waves.getRegFileMode() != RegFile_Merged)
    return;
  HalfFootprint = std::max(std::min(2 * FullFootprint, HalfClass->getNumRegs()), HalfFootprint);
  FullFootprint = std::max(FullFootprint, (HalfFootprint + 1) / 2);
}

bool ZGPURegRenamer::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  TM = &getTargetMachine(*MF);
  TRI = MF->getSubtarget().getRegisterInfo();
  // A text of assembly names registers by itself.
  for (const MachineBasicBlock &MBB : *MF)
    if (any_of(MBB, [](const MachineInstr &MI) { return MI.isInlineAsm(); }))
      return false;

  Reserved = TRI->getReservedRegs(*MF);
  measureFootprint();
  for (MachineBasicBlock &MBB : *MF) {
    findValues(MBB);
    for (const Conflict &C : Conflicts) {
      const auto [A, B, D] = C.Sources;
      if ((A == B && B == D) || NumRenamed >= unsigned(MaxRegRename))
        continue;
      (void)(move(C, A) || move(C, B) || move(C, D));
    }
  }
  return true;
}

char ZGPURegRenamer::ID = 0;

static PassEntry<ZGPURegRenamer> Entry("zgpu-reg-renamer", "ZGPU Register Renamer");

FunctionPass *createZGPURegRenamer() { return new ZGPURegRenamer; }

} // namespace zgpu
