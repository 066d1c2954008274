//===- Peephole.h - What every peephole rule has at hand ------------------===//
//
// A rule is a function that looks at one instruction in SSA form and changes the code around it
// when that makes it better. It says so by returning true.
//
//   bool joinMasks(Peephole &P, MachineInstr &And);
//
// Rules.def says which rules there are, when each runs and in which order. A rule inserts
// instructions where it likes, but erases them with erase() only: then the walk goes on behind it,
// and no new instruction lies where somebody still expects the old one.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_PEEPHOLE_PEEPHOLE_H
#define ZGPU_BACKEND_PEEPHOLE_PEEPHOLE_H

#include "Backend/Machine/KillFlags.h"
#include "Backend/Machine/ValueBits.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

namespace zgpu {

/// Behind selection come the rules that make code smaller. The hoists across blocks leave new
/// copies, so sources are looked at again before the scheduler, which should see the final ones.
/// And some code would be harder to schedule if it had its last form before.
enum class PeepholeStage { BehindSelection, BeforeScheduling, AfterScheduling };

/// The kinds of instructions that rules begin with, one bit each: the instruction classes, and
/// arithmetic by what it computes with. Some arithmetic has a second bit.
enum PeepholeSubject : unsigned {
  Copies = 1 << llvm::ZGPU::ZIC_FLOW, ///< LLVM's own instructions have no class, which is this one
  Branches = Copies,
  Moves = 1 << llvm::ZGPU::ZIC_MOV,
  Integers = 1 << llvm::ZGPU::ZIC_ALU2 | 1 << llvm::ZGPU::ZIC_ALU3,
  Floats = Integers << 16,
  Arithmetic = Integers | Floats,
  Compares = 1 << 30,
  Unary = 1u << 31, ///< arithmetic with one source, also the opposite and the magnitude
  Elementary = 1 << llvm::ZGPU::ZIC_EFU,
  Textures = 1 << llvm::ZGPU::ZIC_TEX,
  Memory = 1 << llvm::ZGPU::ZIC_LDST,
  Fences = 1 << llvm::ZGPU::ZIC_SYNC,
  Pseudos = 1 << llvm::ZGPU::ZIC_FAKE,
};

class Peephole : llvm::MachineFunction::Delegate {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineOperand = llvm::MachineOperand;
  using Register = llvm::Register;

  explicit Peephole(llvm::MachineFunction &MF);
  ~Peephole();

  llvm::MachineFunction &MF;
  llvm::MachineRegisterInfo &MRI;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &ZII;
  const CompileOptions &Options;
  const bool IsKernel, IsForeign, IsGraphics, IsOwnGraphics; ///< see ModuleQueries.h
  const bool HasMatrices;                                    ///< that invocations share
  KnownValues Values;                                        ///< as they were when the rule began

  //===--- Registers ------------------------------------------------------===//

  /// Also of a physical register.
  const llvm::TargetRegisterClass *getClass(Register Reg) const {
    return Reg.isVirtual() ? MRI.getRegClass(Reg) : ZGPURegisterInfo::getPhysRegClass(Reg);
  }
  /// Do all fibers have the same register, a constant or a uniform one?
  bool isShared(Register Reg) const {
    const llvm::TargetRegisterClass *RC = getClass(Reg);
    return ZGPURegisterInfo::isUGPRRegisterClass(RC) || ZGPURegisterInfo::isConstRegisterClass(RC);
  }
  unsigned getHint(Register Reg) const { return ZGPURI::getRegAllocationHint(MF, Reg).first; }
  /// Has the virtual register no place that it wants or must have?
  bool isFree(Register Reg) const { return getHint(Reg) == ZGPURI::RegNone; }
  bool hasInlineAsm() const {
    return !MF.getInfo<ZGPUMachineFunctionInfo>()->InlineAsmOperands.empty();
  }
  /// Does an instruction define the register?
  bool isWritten(Register Reg) const { return !MRI.def_empty(Reg); }
  /// COMBINEVECs only say where registers lie, so they don't count.
  bool hasOneReader(Register Reg) const {
    return ZGPUInstrInfo::hasSingleCombineUse(Reg, MRI, /*CombineOnly=*/false);
  }

  //===--- Where a value comes from ---------------------------------------===//

  /// What computes a source; null when it is no virtual register, or is written in several places.
  MachineInstr *getDefinition(const MachineOperand &Source) const {
    return Source.isReg() ? getDefinition(Source.getReg()) : nullptr;
  }
  MachineInstr *getDefinition(Register Reg) const {
    MachineInstr *const Definition = Reg.isVirtual() ? MRI.getUniqueVRegDef(Reg) : nullptr;
    // WRITE_REG changes what these create, and doesn't count as a definition.
    const bool IsFirstOfSeveral =
        Definition && (Definition->getOpcode() == llvm::ZGPU::CREATE_REGi ||
                       Definition->getOpcode() == llvm::ZGPU::CREATE_REGr);
    return IsFirstOfSeveral ? nullptr : Definition;
  }
  /// The number that a register holds, also through one move.
  llvm::Optional<uint32_t> getIntConstOfReg(Register Reg) const;
  llvm::Optional<uint32_t> getFloatConstOfReg(Register Reg) const;
  /// The result of a move between integers, or of a mask for a byte, whose source somebody
  /// computes; no register for others.
  Register getChainMoveDst(const MachineInstr &Move) const;

  /// Does Reader find the same in a constant register as the copy before it? Kernels may load
  /// others while they run.
  bool isConstantSame(Register Constant, const MachineInstr &Copy,
                      const MachineInstr &Reader) const;

  /// Are there instructions of these kinds?
  bool has(unsigned Subjects) {
    if (!IsListed)
      listInstructions();
    return AllSubjects & Subjects;
  }

  /// Made when somebody asks for the first time. No rule changes the blocks.
  const llvm::MachineLoopInfo &getLoops();

  //===--- Changes --------------------------------------------------------===//

  /// Takes the instruction out of its block at once. COMBINEVECs may still read what it has
  /// computed: they lose that when the rule has seen the whole function.
  void erase(MachineInstr &MI);
  /// Erases the definition of a register that nobody reads, with all arithmetic that only it has
  /// read.
  void eraseUnread(Register Reg);
  /// All readers of Old read New. Old keeps its place in a group: then it becomes a copy of New.
  void replace(Register Old, Register New);
  /// Erases a move whose result nobody reads any more. Returns true.
  bool eraseWhenUnread(MachineInstr &Move) {
    const Register Result = Move.getOperand(0).getReg();
    if (Result.isVirtual() && MRI.use_nodbg_empty(Result))
      erase(Move);
    return true;
  }
  /// Lets Change look at each source that is Reg, and returns whether it has changed one. The
  /// sources are collected first, since changes move them around.
  bool changeReaders(Register Reg, llvm::function_ref<bool(MachineOperand &)> Change);
  /// Lets an operand read Reg.
  void setSource(MachineOperand &Source, Register Reg) {
    Source.setReg(Reg);
    Source.setIsKill(false);
    if (Reg.isVirtual())
      Kills.clear(Reg);
  }
  /// MI only computes what Source is. Its readers read that, or a copy when one of the two has a
  /// place of its own.
  void forward(MachineInstr &MI, Register Source);
  /// Where an instruction can stand that computes the same from Head's source: behind Head, and
  /// behind the loads that follow, which stay together.
  llvm::MachineInstrBuilder build(llvm::MachineBasicBlock &MBB,
                                  llvm::MachineBasicBlock::iterator Position,
                                  const llvm::DebugLoc &DL, unsigned Opcode) const {
    return BuildMI(MBB, Position, DL, ZII.get(Opcode));
  }
  llvm::MachineInstrBuilder buildBefore(MachineInstr &MI, unsigned Opcode, Register Result) const {
    return BuildMI(*MI.getParent(), MI, MI.getDebugLoc(), ZII.get(Opcode), Result);
  }

  //===--- For the driver -------------------------------------------------===//

  using Rule = bool (*)(Peephole &, MachineInstr &);
  /// Subjects: see PeepholeSubject.
  bool runOnAll(Rule R, unsigned Subjects);
  /// Between two rules: frees what has been erased. IsChanged: the last one has changed something.
  void finish(bool IsChanged);

private:
  void MF_HandleInsertion(MachineInstr &) override { IsListed = false; }
  void MF_HandleRemoval(MachineInstr &) override { IsListed = false; }
  void listInstructions();
  /// From Next on, which stands in First.
  bool runOnRest(llvm::MachineBasicBlock &First, Rule R, unsigned Subjects);

  llvm::Optional<uint32_t> getNumber(Register Reg, unsigned Move, unsigned MoveOfNumber,
                                     bool WantsFloat) const;

  KillFlagCleaner Kills; ///< for setSource, which changes the readers one by one
  std::unique_ptr<llvm::MachineDominatorTree> Dominators;
  std::unique_ptr<llvm::MachineLoopInfo> Loops;
  mutable llvm::Optional<bool> LoadsConstants; ///< outside of the preamble
  /// Most rules find nothing to change. They go through these lists, which are much shorter than
  /// the instructions themselves, until one does.
  std::vector<MachineInstr *> Listed;
  std::vector<unsigned> ListedSubjects;
  unsigned AllSubjects = 0;
  bool IsListed = false;
  llvm::MachineBasicBlock::iterator Next;
  llvm::SmallVector<MachineInstr *, 16> Erased;
  llvm::SmallVector<Register, 8> Undefined; ///< registers whose definitions are among these
};

/// The comparison that is true when the other is false. For floats, only 4 and 5 are: with a NaN
/// all others are false.
unsigned invertCmpMode(unsigned Mode);

/// Does a move hand over its source as it is?
bool hasNoModifiers(const llvm::MachineInstr &Move);

/// Does the chip let arithmetic read local memory in this function?
bool mayReadLocalInPlace(const Peephole &P);

#define LOWERING(Stage, Function, Condition) bool Function(Peephole &P);
#define STEP(Stage, Function, Condition) bool Function(Peephole &P);
#define RULE(Stage, Function, Subjects, Condition)                                                 \
  bool Function(Peephole &P, llvm::MachineInstr &MI);
#include "Backend/Peephole/Rules.def"

} // namespace zgpu

#endif
