//===- PreRAVerifier.cpp - Checks of machine code in SSA form -------------===//

#include "Backend/Machine/PreRAVerifier.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Support/Debug.h"
#include <deque>

using namespace llvm;

namespace zgpu {

// Checks machine code in two walks over the blocks, with a mask that selects the checks. The first
// walk follows successors from the entry, records which virtual registers are defined at the start
// and end of each block it reaches, and looks for second definitions. The second takes the blocks
// in layout order and holds each instruction against these sets, its description and its parent.
// It has to come second, as a PHI may read what a later block defines.
bool VerifyMIR = false;
// The option writes straight into VerifyMIR, so callers can test a plain bool; verifyPreRAMIR
// itself doesn't look at it.
static cl::opt<bool, true> VerifyOption("mirverifier", cl::location(VerifyMIR),
                                        cl::desc("Turn on MIR verification."));

namespace {

class Verifier {
public:
  Verifier(const MachineFunction &MF, unsigned Checks)
      : MF(MF), Checks(Checks), NumRegs(MF.getRegInfo().getNumVirtRegs()),
        Blocks(MF.getNumBlockIDs()), DefinedAnywhere(NumRegs) {}

  void run() {
    findReachingDefinitions();
    for (const MachineBasicBlock &MBB : MF) {
      BitVector Defined = Blocks[MBB.getNumber()].AtStart;
      // A block that the entry doesn't reach still has a set of size 0 here, and setting a bit in
      // it would be out of range.
      Defined.resize(NumRegs);
      for (const MachineInstr &MI : MBB) {
        addDefinitions(MI, Defined);
        checkInstruction(MI, MBB, Defined);
      }
    }
  }

private:
  struct BlockDefinitions {
    BitVector AtStart, AtEnd; ///< by index of the virtual register
    bool IsQueued = false;
  };

  // Prints first, since the text of the assert doesn't tell which register it is about.
  [[noreturn]] static void fail(const Twine &Message) {
    dbgs() << Message << '\n';
    assert(false && "info_assert");
    llvm_unreachable("a failed check doesn't return");
  }
  static std::string name(Register Reg) {
    return "%vreg" + std::to_string(Register::virtReg2Index(Reg));
  }

  static void addDefinitions(const MachineInstr &MI, BitVector &Defined) {
    for (const MachineOperand &MO : MI.operands())
      if (MO.isReg() && MO.isDef() && MO.getReg().isVirtual())
        Defined.set(Register::virtReg2Index(MO.getReg()));
  }

  /// Each block is seen once, breadth first. A definition that dominates a block has been seen by
  /// then, and no other one may be read there.
  void findReachingDefinitions() {
    std::deque<const MachineBasicBlock *> Queue = {&MF.front()};
    Blocks[MF.front().getNumber()].IsQueued = true;
    for (; !Queue.empty(); Queue.pop_front()) {
      const MachineBasicBlock &MBB = *Queue.front();
      BitVector Defined(NumRegs);
      // A predecessor that hasn't been visited adds nothing. So a loop that defines %vreg5 doesn't
      // find its own definition coming in over the back edge and report it as a second one.
      for (const MachineBasicBlock *Pred : MBB.predecessors())
        Defined |= Blocks[Pred->getNumber()].AtEnd;
      BlockDefinitions &Block = Blocks[MBB.getNumber()];
      Block.AtStart = Defined;
      for (const MachineInstr &MI : MBB) {
        // Has to look before addDefinitions, or each definition would count as its own second one.
        if (Checks & NoSecondDefinition)
          checkForSecondDefinition(MI, Defined);
        addDefinitions(MI, Defined);
      }
      DefinedAnywhere |= Defined;
      Block.AtEnd = std::move(Defined);
      // Blocks are marked when they enter the queue, not when they leave it, so two predecessors
      // can't queue one twice and loops come to an end.
      for (const MachineBasicBlock *Next : MBB.successors())
        if (!std::exchange(Blocks[Next->getNumber()].IsQueued, true))
          Queue.push_back(Next);
    }
  }

  static void checkForSecondDefinition(const MachineInstr &MI, const BitVector &Defined) {
    for (const MachineOperand &MO : MI.operands())
      if (MO.isReg() && MO.isDef() && MO.getReg().isVirtual() &&
          Defined.test(Register::virtReg2Index(MO.getReg())))
        fail(name(MO.getReg()) + " has multiple definitions.");
  }

  void checkInstruction(const MachineInstr &MI, const MachineBasicBlock &MBB,
                        const BitVector &Defined) const {
    if (Checks & Parents)
      assert(MI.getParent() == &MBB && "Each instruction's parent must be the current basic block");
    if (Checks & OperandCounts) {
      const MCInstrDesc *MCID = &MI.getDesc();
      if (MCID->isVariadic()) // the description counts the operands that are always there
        assert(MI.getNumExplicitOperands() >= MCID->getNumOperands() &&
               "an instruction lacks operands");
      else
        assert(MI.getNumExplicitOperands() == MCID->getNumOperands());
    }
    for (const MachineOperand &MO : MI.operands()) {
      if (!MO.isReg() || !MO.getReg().isVirtual())
        continue;
      // readsReg() is false for undef operands, but true for a definition of a subregister, which
      // isDef() therefore sorts out.
      if (Checks & UsesAreDefined && MO.readsReg() && !MO.isDef() && !MI.isDebugInstr())
        checkUse(MI, MO, Defined);
      if (Checks & GroupMembersAreDefined)
        checkGroup(MO.getReg());
    }
  }

  void checkUse(const MachineInstr &MI, const MachineOperand &MO, const BitVector &Defined) const {
    unsigned Index = Register::virtReg2Index(MO.getReg());
    const BitVector *Reaching = &Defined;
    // A PHI reads its value at the end of the incoming block, named by the operand behind the
    // register: for operand 3 that is operand 4.
    if (MI.isPHI()) {
      unsigned Next = MI.getOperandNo(&MO) + 1;
      assert(Next < MI.getNumOperands() && MI.getOperand(Next).isMBB() &&
             "PHI opnd src regs must be following by MBB opnds.");
      Reaching = &Blocks[MI.getOperand(Next).getMBB()->getNumber()].AtEnd;
    }
    // The set of an incoming block that was never reached has size 0, so the size is compared
    // before the bit is tested.
    if (Index >= Reaching->size() || !Reaching->test(Index))
      fail(name(MO.getReg()) + " use has no definition.");
  }

  void checkGroup(Register Reg) const {
    auto [Type, Word] = ZGPURI::getRegAllocationHint(MF, Reg);
    if (!ZGPURI::isMustVecHint(Type))
      return;
    ZGPURI::VecRegHint Hint{Word};
    // With index 12, a head distance of 2 and four registers, members 10 to 13 are looked up.
    unsigned First = Register::virtReg2Index(Reg) - Hint.VecHeadDistance();
    for (unsigned Member = First; Member < First + Hint.getNumRegs(); ++Member)
      if (Member >= NumRegs || !DefinedAnywhere.test(Member))
        fail(name(Reg) + "'s vector's member " + name(Register::index2VirtReg(Member)) +
             " was not defined anywhere in the program.");
  }

  const MachineFunction &MF;
  // NumRegs must be declared before DefinedAnywhere, which is initialised from it.
  const unsigned Checks, NumRegs;
  std::vector<BlockDefinitions> Blocks; ///< by number
  BitVector DefinedAnywhere;
};

} // namespace

void verifyPreRAMIR(const MachineFunction &MF, unsigned Checks) {
  if (!MF.getRegInfo().isSSA())
    Checks &= ~NoSecondDefinition;
  if (getShaderKind(MF.getFunction().getParent()) != 1)
    Verifier(MF, Checks).run();
}

} // namespace zgpu
