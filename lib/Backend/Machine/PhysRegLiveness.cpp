//===- PhysRegLiveness.cpp - Which physical registers are alive -----------===//
//
// A block comes behind those that it leads to. So one walk finds what it needs and
// sets its flags. Only the blocks of a loop need two: what each of them reads before
// it writes it, and what it writes, is found first. With these two sets their
// live-in lists follow without the instructions.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/PhysRegLiveness.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Target/Description/ReachedRegs.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/MadeOnce.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Module.h"
#include <array>
#include <deque>

using namespace llvm;

namespace zgpu {

namespace {

//===----------------------------------------------------------------------===//
// Registers
//===----------------------------------------------------------------------===//

/// Where a set keeps a register. Those that share storage are in one word, so that a single
/// operation reaches them all.
struct Place {
  uint64_t Self = 0, Overlaps = 0; ///< bits of the word; the second has the first, too
  uint16_t Word = 0;
  bool IsTracked = false, IsFull = false;

  /// The bits that are alive when the register is read.
  uint64_t read() const { return IsFull ? Overlaps : Self; }
};

class Places {
  static constexpr unsigned Bits = 64;

public:
  static constexpr unsigned NumWords = ZGPU::NUM_TABLE_REGS / Bits + 4; // no word is quite full

  explicit Places(const MCRegisterInfo &RI) {
    unsigned Next = 0;
    for (unsigned Reg = 1; Reg != ZGPU::NUM_TABLE_REGS; ++Reg) {
      if (Rows[Reg].Self)
        continue;
      SmallSetVector<unsigned, 8> Together;
      Together.insert(Reg);
      for (unsigned I = 0; I != Together.size(); ++I)
        for (MCRegAliasIterator A(Together[I], &RI, /*IncludeSelf=*/false); A.isValid(); ++A)
          Together.insert(*A);
      assert(Together.size() <= Bits && "too many registers share storage");
      if (Next % Bits + Together.size() > Bits)
        Next = alignTo(Next, Bits);
      assert(Next + Together.size() <= NumWords * Bits && "too many registers");
      for (unsigned Member : Together) {
        Rows[Member].Word = Next / Bits;
        Rows[Member].Self = 1ull << Next % Bits;
        Regs[Next / Bits][Next % Bits] = Member;
        ++Next;
      }
      for (unsigned Member : Together)
        fill(Member, RI);
    }
  }

  const Place &operator[](unsigned Reg) const { return Rows[Reg]; }
  unsigned getReg(unsigned Word, unsigned Bit) const { return Regs[Word][Bit]; }

  /// Constant registers and those without a place in the register file aren't.
  bool isTracked(unsigned Reg) const {
    return Reg < ZGPU::NUM_TABLE_REGS && Rows[Reg].IsTracked &&
           (Reg != ZGPU::HW_R63 || !ZGPURegisterInfo::isNullRegister(Reg));
  }

private:
  void fill(unsigned Reg, const MCRegisterInfo &RI) {
    Place &P = Rows[Reg];
    for (MCRegAliasIterator A(Reg, &RI, /*IncludeSelf=*/true); A.isValid(); ++A)
      P.Overlaps |= Rows[*A].Self;
    P.IsTracked = (Reg < ZGPU::HW_A0 || Reg > ZGPU::HW_WIID) && !ZGPU::isConstReg(Reg) &&
                  (Reg == ZGPU::HW_R63 || !ZGPURegisterInfo::isNullRegister(Reg));
    P.IsFull =
        ZGPURegisterInfo::isFullPrecisionRegisterClass(ZGPURegisterInfo::getPhysRegClass(Reg));
  }

  std::array<Place, ZGPU::NUM_TABLE_REGS> Rows;
  std::array<std::array<MCPhysReg, Bits>, NumWords> Regs{};
};

/// Live registers.
struct RegisterSet {
  std::array<uint64_t, Places::NumWords> Words{};

  bool isAnyLive(const Place &P) const { return Words[P.Word] & P.Overlaps; }
  void read(const Place &P) { Words[P.Word] |= P.read(); }
  void write(const Place &P) { Words[P.Word] &= ~P.Overlaps; }

  /// Adds what is in Other and not in Without. Returns whether anything is new.
  bool add(const RegisterSet &Other, const RegisterSet &Without) {
    uint64_t New = 0;
    for (unsigned I = 0; I != Words.size(); ++I) {
      const uint64_t Added = Other.Words[I] & ~Without.Words[I] & ~Words[I];
      New |= Added;
      Words[I] |= Added;
    }
    return New != 0;
  }
};

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

/// An operand with the registers that it stands for.
struct Access {
  MachineOperand &Operand;
  unsigned First, Last;
};

/// Has a repeat an operand for each register that it touches?
bool namesAllRuns(const MachineInstr &MI) {
  return any_of(MI.implicit_operands(), [&](const MachineOperand &MO) {
    return MO.isReg() && MO.isDef() && MO.getReg() == MI.getOperand(0).getReg() + 1;
  });
}

/// Does the source at an operand go on to the next register with each repetition?
bool advancesWithRepeat(const MachineInstr &MI, unsigned OpIdx) {
  for (unsigned Source = 0; Source < 3; ++Source) {
    ZGPUTDOprnd Operand = ZGPUInstrInfo::getSrcOprnd(MI, Source);
    if (!Operand.isAbsent() && Operand.First <= OpIdx && OpIdx < Operand.End)
      return ZGPUInstrInfo::getSrcRptFlag(MI, Source);
  }
  return false;
}

} // namespace

class PhysRegLiveness {
public:
  explicit PhysRegLiveness(MachineFunction &MF)
      : MF(MF), ZTM(getTargetMachine(MF)), Registers(getPlaces(*ZTM.getRegisterInfo())),
        Blocks(MF.getNumBlockIDs()) {
    auto IsEnd = [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::END; };
    auto Exit =
        find_if(reverse(MF), [&](MachineBasicBlock &MBB) { return any_of(reverse(MBB), IsEnd); });
    if (Exit != MF.rend())
      ExitBlock = &*Exit;
  }

  /// Order: the blocks that lead to one another, best those first that come last.
  void findLiveIns(ArrayRef<MachineBasicBlock *> Order);
  void findAll();
  bool isAnyLiveIn(const MachineBasicBlock &MBB, unsigned Reg) const {
    return Blocks[MBB.getNumber()].LiveIns.isAnyLive(Registers[Reg]);
  }

private:
  struct BlockState {
    RegisterSet LiveIns, Written;
    bool IsSummarized = false;
  };

  static const Places &getPlaces(const MCRegisterInfo &RI) {
    return madeOnce([&] { return Places(RI); });
  }

  void summarize(MachineBasicBlock &MBB, BlockState &State);
  /// Sets the flags of a block behind which Live is alive. Then Live is what it needs itself.
  void setFlags(MachineBasicBlock &MBB, RegisterSet &Live);
  void setLiveIns(MachineBasicBlock &MBB, const RegisterSet &Live) const;
  void markSymbolRegsLive(RegisterSet &Live, bool CHSHSeen) const;

  /// Goes through MBB from its end. An instruction's results come before its sources.
  template <typename Write, typename Read>
  void visitAccesses(MachineBasicBlock &MBB, RegisterSet &Live, Write OnWrite, Read OnRead);

  MachineFunction &MF;
  const ZGPUTargetMachine &ZTM;
  const Places &Registers;
  const MachineBasicBlock *ExitBlock = nullptr; ///< the last one with an END
  std::vector<BlockState> Blocks;               ///< by number
};

template <typename Write, typename Read>
void PhysRegLiveness::visitAccesses(MachineBasicBlock &MBB, RegisterSet &Live, Write OnWrite,
                                    Read OnRead) {
  bool CHSHSeen = false;
  for (MachineInstr &MI : reverse(MBB)) {
    if (MI.isDebugInstr())
      continue;
    if (&MBB == ExitBlock) {
      CHSHSeen |= MI.getOpcode() == ZGPU::CHSH;
      if (MI.getOpcode() == ZGPU::END) {
        markSymbolRegsLive(Live, CHSHSeen);
        continue;
      }
    }

    unsigned Repeats = ZGPUInstrInfo::getDestRptVal(MI);
    if (Repeats && (!ZGPUInstrInfo::isSingleDefALU(MI) || namesAllRuns(MI)))
      Repeats = 0;
    for (MachineOperand &MO : MI.operands()) {
      if (!MO.isReg())
        continue;
      const Register Reg = MO.getReg();
      assert((!Reg || Reg.isPhysical()) && "Found a virtual register");
      if (!MO.isDef() || !Registers.isTracked(Reg))
        continue;
      // A fetch writes the components in its mask only, and a write through a0 changes one register
      // of many.
      const unsigned Component = MI.getOperandNo(&MO);
      const bool IsMasked = Component < 4 &&
                            ZGPUInstrInfo::getLatencyInstrClass(MI) == ZGPU::ZIC_TEX &&
                            !(ZGPUInstrInfo::getInstrModifiers(MI) >> Component & 1);
      if (!IsMasked && !ZGPUInstrInfo::isIndexedOperand(MI, Component))
        OnWrite(Access{MO, Reg, Reg + Repeats});
    }
    for (MachineOperand &MO : MI.operands()) {
      if (!MO.isReg() || MO.isDef())
        continue;
      const Register Reg = MO.getReg();
      if (!Registers.isTracked(Reg)) {
        MO.setIsKill(false);
        continue;
      }
      if (MO.isUndef())
        continue;
      const unsigned OpIdx = MI.getOperandNo(&MO);
      unsigned Last = getLastReached(MI, OpIdx);
      if (Repeats && advancesWithRepeat(MI, OpIdx))
        Last += Repeats;
      OnRead(Access{MO, Reg, Last});
    }
  }
}

//===----------------------------------------------------------------------===//
// Live-in lists
//===----------------------------------------------------------------------===//

void PhysRegLiveness::summarize(MachineBasicBlock &MBB, BlockState &State) {
  visitAccesses(
      MBB, State.LiveIns,
      [&](Access A) {
        for (unsigned Reg = A.First; Reg <= A.Last; ++Reg) {
          State.LiveIns.write(Registers[Reg]);
          State.Written.Words[Registers[Reg].Word] |= Registers[Reg].Overlaps;
        }
      },
      [&](Access A) {
        for (unsigned Reg = A.First; Reg <= A.Last; ++Reg)
          State.LiveIns.read(Registers[Reg]);
      });
}

void PhysRegLiveness::findLiveIns(ArrayRef<MachineBasicBlock *> Order) {
  for (MachineBasicBlock *MBB : Order) {
    BlockState &State = Blocks[MBB->getNumber()];
    State.IsSummarized = true;
    summarize(*MBB, State);
  }
  std::deque<MachineBasicBlock *> Work(Order.begin(), Order.end());
  BitVector IsWaiting(MF.getNumBlockIDs(), true);
  while (!Work.empty()) {
    MachineBasicBlock *MBB = Work.front();
    Work.pop_front();
    const unsigned Number = MBB->getNumber();
    IsWaiting.reset(Number);
    bool IsNew = false;
    for (MachineBasicBlock *Succ : MBB->successors())
      IsNew |=
          Blocks[Number].LiveIns.add(Blocks[Succ->getNumber()].LiveIns, Blocks[Number].Written);
    if (!IsNew)
      continue;
    for (MachineBasicBlock *Pred : MBB->predecessors())
      if (Blocks[Pred->getNumber()].IsSummarized && !IsWaiting.test(Pred->getNumber())) {
        IsWaiting.set(Pred->getNumber());
        Work.push_back(Pred);
      }
  }
}

void PhysRegLiveness::setLiveIns(MachineBasicBlock &MBB, const RegisterSet &Live) const {
  for (unsigned I = 0; I != Live.Words.size(); ++I)
    for (uint64_t Word = Live.Words[I]; Word; Word &= Word - 1)
      MBB.addLiveIn(Registers.getReg(I, countTrailingZeros(Word)));
  MBB.sortUniqueLiveIns();
}

/// The outputs of the shader are read after its end.
void PhysRegLiveness::markSymbolRegsLive(RegisterSet &Live, bool CHSHSeen) const {
  Module &M = *MF.getFunction().getParent();
  M.getOrInsertNamedMetadata(ModuleName::SymbolsUnsigned);
  unsigned Type = getShaderLangFirstElement(&M);
  auto IsOutput = [&](unsigned Kind) {
    switch (Kind) {
    case 5:
    case 19:
    case 20:
      return true;
    case 3:
    case 9:
      return Type == ShaderType::Vertex || Type == ShaderType::Geometry ||
             (isOwnGraphicsModule(&M) && Type == ShaderType::TessellationEvaluation);
    case 4:
      return CHSHSeen && Type != ShaderType::Fragment;
    default:
      return false;
    }
  };
  for (const ZGPUSymbolRegInfo &Symbol :
       make_range(ZTM.Symbols.symbolRegs_begin(), ZTM.Symbols.symbolRegs_end()))
    if (IsOutput(Symbol.category) && Symbol.hwReg && Symbol.hwReg < ZGPU::NUM_TABLE_REGS)
      for (unsigned I = 0; I < Symbol.numComponents && Symbol.hwReg + I < ZGPU::NUM_TABLE_REGS; ++I)
        Live.Words[Registers[Symbol.hwReg + I].Word] |= Registers[Symbol.hwReg + I].Self;
}

//===----------------------------------------------------------------------===//
// Flags
//===----------------------------------------------------------------------===//

void PhysRegLiveness::setFlags(MachineBasicBlock &MBB, RegisterSet &Live) {
  visitAccesses(
      MBB, Live,
      [&](Access A) {
        bool IsRead = false;
        for (unsigned Reg = A.First; Reg <= A.Last; ++Reg)
          IsRead |= Live.isAnyLive(Registers[Reg]);
        for (unsigned Reg = A.First; Reg <= A.Last; ++Reg)
          Live.write(Registers[Reg]);
        A.Operand.setIsDead(!IsRead);
      },
      [&](Access A) {
        bool IsKill = true;
        for (unsigned Reg = A.First; Reg <= A.Last; ++Reg) {
          IsKill &= !Live.isAnyLive(Registers[Reg]);
          Live.read(Registers[Reg]);
        }
        A.Operand.setIsKill(IsKill);
      });
}

void PhysRegLiveness::findAll() {
  for (MachineBasicBlock &MBB : MF)
    MBB.clearLiveIns();
  for (auto Group = scc_begin(&MF); !Group.isAtEnd(); ++Group) {
    if (Group.hasCycle())
      findLiveIns(*Group);
    for (MachineBasicBlock *MBB : *Group) {
      RegisterSet Live;
      for (MachineBasicBlock *Succ : MBB->successors())
        Live.add(Blocks[Succ->getNumber()].LiveIns, /*Without=*/{});
      setFlags(*MBB, Live);
      setLiveIns(*MBB, Live);
      Blocks[MBB->getNumber()].LiveIns = Live;
    }
  }
}

LiveInSets::LiveInSets(MachineFunction &MF) : Liveness(std::make_unique<PhysRegLiveness>(MF)) {
  const SmallVector<MachineBasicBlock *, 32> Order(po_begin(&MF), po_end(&MF));
  Liveness->findLiveIns(Order);
}
LiveInSets::~LiveInSets() = default;
bool LiveInSets::isAnyLiveIn(const MachineBasicBlock &MBB, unsigned Reg) const {
  return Liveness->isAnyLiveIn(MBB, Reg);
}

void recomputeLiveIns(MachineFunction &MF) { PhysRegLiveness(MF).findAll(); }

} // namespace zgpu
