//===- ZGPUVectorHintSetting.cpp - Do the hints fit the instructions? -----===//
//
// Instruction selection tells the allocators by hints which registers must end up
// side by side. Stands right before them and checks, when it is switched on, that
// every instruction that needs consecutive registers has got consistent hints:
//
//   1. inputs and outputs of the shader have a hint that fixes their place
//   2. the registers of a vector operand are of one group, in order, or all the same
//   3. hints that no instruction needs are worth a warning
//
// The first error ends the compile. The function stays as it is.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/GlobalAllocatorOptions.h"
#include "Backend/Registers/Passes.h"
#include "Backend/Target/Description/OperandSets.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/ADT/SmallSet.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/Debug.h"

// Walks the virtual registers of a function and compares their allocation hints with the operands
// that name them. The registers of input and output instructions are collected first, since later
// checks treat them differently. Each remaining register then leads to the vector operands it is
// part of, whose members are checked together and marked as done; one that is in no such operand
// is only tested for a needless hint. Findings go to the debug stream and into the statistics, and
// the code is never changed.
#define DEBUG_TYPE "zgpu-regalloc"

using namespace llvm;

namespace zgpu {

STATISTIC(NumHintErrors, "Number of register hint errors");
STATISTIC(NumHintWarnings, "Number of register hint warnings");
STATISTIC(NumRedundantHints, "Number of operands with redundant vector hint");

namespace {

class ZGPUVectorHintSetting : public MachineFunctionPass {
public:
  static char ID;
  ZGPUVectorHintSetting() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Vector Hint Setting"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  using RegList = SmallVector<Register, 8>;

  void checkRegHints();
  void collectInputHintRegs();
  void collectOutputHintRegs();
  bool collectVectorOperandRegs(ZGPUTDOprnd Operand, RegList &Regs, const MachineInstr &MI) const;
  void checkVectorOperand(RegList VecVRegs, const MachineInstr &MI);
  void checkForRedundantHint(Register Reg);

  void reportRegHintError(const MachineInstr *MI, Register Reg, StringRef Message,
                          StringRef Extra = "");
  void reportRegHintWarning(const MachineInstr *MI, Register Reg, StringRef Message,
                            StringRef Extra = "");
  static void report(StringRef Kind, const MachineInstr *MI, Register Reg, StringRef Message,
                     StringRef Extra);

  // A hint is a pair of a type and a word. How the word is read depends on the type: as a plain
  // number for RegConst, as a packed VecRegHint for registers of a vector.
  unsigned hintType(Register Reg) const { return ZGPURI::getRegAllocationHint(*MF, Reg).first; }
  uint32_t hintWord(Register Reg) const { return ZGPURI::getRegAllocationHint(*MF, Reg).second; }
  bool hasAlias(Register Reg) const { return ZGPURI::hasRegAliasHint(*MF, Reg); }

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  // Inputs and Outputs must be filled before the main loop, because both the vector check and the
  // redundancy check make exceptions for their members. Visited keeps a register that was met as a
  // member of a vector from being taken up again.
  BitVector Visited, Inputs, Outputs; ///< by index of the virtual register
};

} // namespace

bool ZGPUVectorHintSetting::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  unsigned Kind = getShaderKind(MF->getFunction().getParent());
  // Both switches must be on, and the module must be of one of these kinds. Without virtual
  // registers there are no hints to compare.
  if (EnableHintChecker && CheckRegHint && (Kind == 7 || Kind == 14 || Kind == 15) &&
      MRI->getNumVirtRegs())
    checkRegHints();
  return false;
}

void ZGPUVectorHintSetting::checkRegHints() {
  for (BitVector *Set : {&Visited, &Inputs, &Outputs}) {
    // The pass object serves one function after another, and resize() alone would keep the bits of
    // the last one.
    Set->clear();
    Set->resize(MRI->getNumVirtRegs());
  }
  collectInputHintRegs();
  collectOutputHintRegs();

  for (unsigned Index = 0; Index < MRI->getNumVirtRegs(); ++Index) {
    Register Reg = Register::index2VirtReg(Index);
    if (Visited.test(Index) || MRI->reg_nodbg_empty(Reg))
      continue;
    Visited.set(Index);
    // Stays false when all operands are skipped below or hold a single register. So a register
    // with a vector hint that is named only by copies, for example, goes on to the redundancy
    // check.
    bool IsInVector = false;
    for (MachineOperand &MO : MRI->reg_nodbg_operands(Reg)) {
      const MachineInstr &MI = *MO.getParent();
      if (ZGPU::isGenericOpcode(MI.getOpcode()) || MO.isImplicit() ||
          !ZGPUInstrInfo::isNotCombineOrExtendRegUse(MI) ||
          isFamily(MI, ZGPU::Family::MULTICOPY2, ZGPU::Family::MULTICOPY3,
                   ZGPU::Family::MULTICOPY4))
        continue; // they name registers that may lie anywhere
      RegList Regs;
      if (!collectVectorOperandRegs(ZGPUInstrInfo::getTDOprndOfOperand(MI, MI.getOperandNo(&MO)),
                                    Regs, MI))
        continue;
      IsInVector = true;
      // A vector of four is thus entered once, from the member that the loop reaches first, and
      // the other three are neither checked again from their side nor reported as redundant.
      // Physical registers have no index in the set.
      for (Register Member : Regs)
        if (Member.isVirtual())
          Visited.set(Register::virtReg2Index(Member));
      checkVectorOperand(Regs, MI);
    }
    if (!IsInVector)
      checkForRedundantHint(Reg);
  }
}

/// Results of the instructions that bring in what the shader starts with.
void ZGPUVectorHintSetting::collectInputHintRegs() {
  // Only the entry block is searched.
  for (const MachineInstr &MI : MF->front()) {
    if (!isInitialOrSymbolMove(MI))
      continue;
    for (const MachineOperand &MO : MI.explicit_operands()) {
      // Results come first among the explicit operands, so the first operand that isn't one ends
      // the list.
      if (!MO.isReg() || !MO.isDef())
        break;
      if (!MO.getReg().isVirtual())
        continue;
      // An alias is enough here, whatever the type of the register it points to.
      if (!ZGPURI::isBindingHint(hintType(MO.getReg())) && !hasAlias(MO.getReg()))
        reportRegHintError(&MI, MO.getReg(), "Invalid hint on input instructions");
      Inputs.set(Register::virtReg2Index(MO.getReg()));
    }
  }
}

/// What output instructions read. Some shaders go on behind them.
void ZGPUVectorHintSetting::collectOutputHintRegs() {
  for (const MachineBasicBlock &MBB : *MF)
    for (const MachineInstr &MI : MBB) {
      if (!isOutputInstruction(MI.getOpcode()))
        continue;
      for (const MachineOperand &MO : MI.explicit_operands()) {
        if (!MO.isReg() || !MO.getReg().isVirtual())
          continue;
        Register Reg = MO.getReg();
        // For an alias the type of its target counts, followed for one step. The set below still
        // gets the register that the instruction names, not the target.
        unsigned Type = hintType(hasAlias(Reg) ? ZGPURI::getRegAliasHint(*MF, Reg) : Reg);
        if (Type != ZGPURI::RegAgg && Type != ZGPURI::RegOpMustVec && Type != ZGPURI::RegIpMustVec)
          reportRegHintError(&MI, Reg, "Invalid hint on output instructions");
        Outputs.set(Register::virtReg2Index(Reg));
      }
    }
}

/// Appends the registers of one hardware operand. Returns whether it takes several.
bool ZGPUVectorHintSetting::collectVectorOperandRegs(ZGPUTDOprnd Operand, RegList &Regs,
                                                     const MachineInstr &MI) const {
  if (Operand.isAbsent())
    return false;
  bool IsMemory = Operand.Type == MCOI::OPERAND_MEMORY;
  // A memory operand is let through whatever its size, because its registers are the base and
  // perhaps an index.
  if (!IsMemory && Operand.size() < 2)
    return false;
  ZGPUOpdSet Set;
  Set.init(MI, Operand);
  if (Set.getKind() == ZGPUOpdSet::Memory) {
    Regs.push_back(Set.getBase());
    if (Set.hasIndex())
      Regs.push_back(Set.getIndex());
  } else if (Set.isRegisters()) {
    // Null registers take no place in the list: four elements with one null among them give three
    // registers to check. With fewer than two left, the operand doesn't count as a vector.
    for (unsigned I = 0; I < Set.getNumElems(); ++I)
      if (!ZGPURegisterInfo::isNullRegister(Set.getRegister(I)))
        Regs.push_back(Set.getRegister(I));
  }
  return Regs.size() > 1;
}

// The list is passed by value because aliases are replaced in it by their targets.
void ZGPUVectorHintSetting::checkVectorOperand(RegList VecVRegs, const MachineInstr &MI) {
  assert(VecVRegs.size() > 1 && "Checking only vector registers");
  for (Register Reg : VecVRegs)
    if (!Reg.isVirtual())
      return; // it has its place already
  SmallSet<unsigned, 8> Distinct;
  for (Register Reg : VecVRegs)
    Distinct.insert(Reg);
  // One register in all places needs no neighbours. {%5, %5, %5} has one distinct member and
  // passes, while {%5, %5, %6} has two for three places and is an error.
  if (Distinct.size() == 1)
    return;
  if (Distinct.size() != VecVRegs.size())
    reportRegHintError(&MI, VecVRegs[0], "Invalid vector operand");

  // The first member decides for all: if it is an alias, the others must be too. The checks that
  // follow then look at the targets.
  if (hasAlias(VecVRegs[0])) {
    for (Register &Reg : VecVRegs) {
      if (!hasAlias(Reg))
        reportRegHintError(&MI, Reg, "Inconsistent hints on vector. Alias hint expected");
      Reg = ZGPURI::getRegAliasHint(*MF, Reg);
    }
  } else if (hintType(VecVRegs[0]) == ZGPURI::RegConst) {
    // Fixed registers must follow one another without a gap: when the first has the word 20, the
    // third must have 22.
    for (unsigned I = 1; I < VecVRegs.size(); ++I)
      if (hintType(VecVRegs[I]) != ZGPURI::RegConst ||
          hintWord(VecVRegs[I]) != hintWord(VecVRegs[0]) + I)
        reportRegHintError(&MI, VecVRegs[I], "Invalid register hardwire hint");
    return;
  }

  const Module *M = MF->getFunction().getParent();
  // Outside graphics modules these instructions need no hint for a temporary vector. Repeated
  // registers, mixed aliases and fixed registers have been checked by now all the same.
  if (ZGPUInstrInfo::isVectorR(MI) && !isGraphicsModule(M))
    return;
  unsigned Index = Register::virtReg2Index(VecVRegs[0]), Type = hintType(VecVRegs[0]);
  // Inputs and outputs may have hints of other types, but the loop below still wants one type and
  // one group for the whole operand.
  if (!Inputs.test(Index) && !Outputs.test(Index) && Type != ZGPURI::RegMustVec)
    reportRegHintError(&MI, VecVRegs[0], "missing temp vector hint");
  // The distance to the head leads each member back to the first register of its group: %40, %41
  // and %42 with distances 0, 1 and 2 all give %40.
  auto GroupOf = [this](Register Reg) {
    return Reg - ZGPURI::VecRegHint{hintWord(Reg)}.VecHeadDistance();
  };
  for (Register Reg : VecVRegs)
    if (hintType(Reg) != Type || GroupOf(Reg) != GroupOf(VecVRegs[0]))
      reportRegHintError(&MI, Reg, "Inconsistent hints on vector operand");
}

void ZGPUVectorHintSetting::checkForRedundantHint(Register Reg) {
  unsigned Type = hintType(Reg), Index = Register::virtReg2Index(Reg);
  if (!ZGPURI::isMustVecHint(Type) || Inputs.test(Index) || Outputs.test(Index))
    return;
  ZGPURI::VecRegHint Hint{hintWord(Reg)};
  std::string Message, Extra = "Use instrs:\n";
  raw_string_ostream(Message) << "Redundant vector hint, type: " << Type
                              << ", basereg: " << printReg(Reg - Hint.VecHeadDistance())
                              << " , size: " << Hint.getNumRegs();
  raw_string_ostream OS(Extra);
  // The statistic counts operands, not registers, so a register with three operands adds three. It
  // does so even when warnings are switched off, as that is only asked when the warning is
  // reported.
  for (const MachineOperand &MO : MRI->reg_nodbg_operands(Reg)) {
    OS << "    " << *MO.getParent();
    ++NumRedundantHints;
  }
  reportRegHintWarning(nullptr, Reg, Message, OS.str());
}

void ZGPUVectorHintSetting::report(StringRef Kind, const MachineInstr *MI, Register Reg,
                                   StringRef Message, StringRef Extra) {
  dbgs() << Kind << Message << ": \n";
  if (Reg)
    dbgs() << "  Register: " << printReg(Reg) << '\n';
  if (MI)
    dbgs() << "    " << *MI;
  if (!Extra.empty())
    dbgs() << "  " << Extra << '\n';
}

void ZGPUVectorHintSetting::reportRegHintError(const MachineInstr *MI, Register Reg,
                                               StringRef Message, StringRef Extra) {
  report("Register Error: ", MI, Reg, Message, Extra);
  ++NumHintErrors;
  // Comes last, so that the message is out before the compile stops. In a build without assertions
  // the call returns, and the callers go on with their remaining checks.
  assert(false && "Invalid hint detected");
}

void ZGPUVectorHintSetting::reportRegHintWarning(const MachineInstr *MI, Register Reg,
                                                 StringRef Message, StringRef Extra) {
  // A warning that is switched off isn't counted either.
  if (!EnableRegHintWarning)
    return;
  report("Register Warning: ", MI, Reg, Message, Extra);
  ++NumHintWarnings;
}

// LLVM knows a pass by the address of this variable; its value has no meaning.
char ZGPUVectorHintSetting::ID = 0;
static PassEntry<ZGPUVectorHintSetting> Entry("zgpu-vector-hint-setting",
                                              "ZGPU Vector Hint Setting");

MachineFunctionPass *createZGPUVectorHintSetting() { return new ZGPUVectorHintSetting(); }

} // namespace zgpu
