//===- ZGPUPreEmit.cpp - Brings finished code into the form that is written ===//
//
// The first of the last passes: registers are allocated and the order is final. What is left of the
// compiler's own instructions and registers goes, and the code gets the form that the latency
// passes and the encoder expect. The steps stand in runOnMachineFunction; those with more than a
// few lines have files of their own, see PreEmitSteps.h.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Machine/PhysRegLiveness.h"
#include "Backend/Machine/PreEmitSteps.h"
#include "Backend/Machine/WaysOut.h"
#include "Backend/Machine/ZGPUVectorize.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/Debug.h"

using namespace llvm;

namespace zgpu {

namespace {

// Runs a fixed chain of rewrites over one machine function: branches and source order first, then
// the removal of pseudo instructions, chip repairs and moves, the preamble, and last the merging
// of neighbours into repeated instructions. The helpers take no function argument. They work on
// MF, TM and TII, which runOnMachineFunction sets before it calls any of them. Two of the steps
// change the symbol table of the target machine instead of code: one splits large inputs, the
// other narrows the mask of the fragment position. Steps that may give a block new live-in
// registers report it apart from other changes, so that the lists are recomputed once behind them.
class ZGPUPreEmit : public MachineFunctionPass {
public:
  static char ID;
  ZGPUPreEmit() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU pre-emit pass"; }

  bool runOnMachineFunction(MachineFunction &Function) override {
    MF = &Function;
    TM = &getTargetMachine(*MF);
    TII = TM->getInstrInfo();
    const Module &M = *MF->getFunction().getParent();
    const CompileOptions &Opts = TM->getCompileOptions();

    if (getShaderLangFirstElement(&M) < ShaderType::Geometry && isForeignModule(&M))
      splitSymbolRegisters();
    bool Changed = removeJumpsToNextBlock(*MF);
    Changed |= joinBranches(*MF);
    Changed |= orderSources();
    if (getShaderLangFirstElement(&M) == ShaderType::Fragment)
      Changed |= aliasConstantOutputs(*MF);
    Changed |= removePseudos();
    // Only this step, mapFakeRegisters and branchAroundSamples count as sources of new live-ins.
    // removePseudos enters its registers into the lists itself.
    bool HasNewLiveIns = repairForChip(*MF);
    if (countDefinedFunctions(M) == 1)
      Changed |= foldStackPointer(*MF);
    // The operator |= doesn't short-circuit, so this step and the next run even when HasNewLiveIns
    // is already true. With || they would be skipped.
    HasNewLiveIns |= mapFakeRegisters(*MF);
    HasNewLiveIns |= branchAroundSamples(*MF);
    Changed |= HasNewLiveIns;
    Changed |= groupMoves(*MF);
    if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_SWIZZLE_MOVES))
      Changed |= swizzleMoves(*MF);
    if (Opts.EnableEarlyPreamble) {
      checkEarlyPreamble();
      if (Opts.EnableStateCacheWarmInPreamble)
        Changed |= warmCaches(*MF);
    }
    Changed |= moveConstantStoresUp();
    if ((HasNewLiveIns && MF->getRegInfo().tracksLiveness()) || Opts.EnableLastGPRUse)
      recomputeLiveIns(*MF);
    // The mask is drawn from the first block of this function alone, hence the condition that the
    // module defines no other function.
    if (getShaderLangFirstElement(&M) == ShaderType::Fragment && isGraphicsModule(&M) &&
        countDefinedFunctions(M) == 1)
      narrowFragmentPosition();
    if (!Opts.DisableRepeatMerging)
      Changed |= joinAccesses(*MF);
    if (!Opts.DisableRepeatMerging) // others come last, when all waits are known
      Changed |= ZGPUVectorize::mergeNeighbours(*MF, [](const MachineInstr &MI) {
        return ZGPUVectorize::isFasterRepeated(MI) && ZGPUVectorize::hasKnownPace(MI);
      });
    return Changed;
  }

private:
  void splitSymbolRegisters();
  bool orderSources();
  bool removePseudos();
  void lowerStackAdjust(MachineInstr &MI);
  void checkEarlyPreamble() const;
  bool isEarlyPreambleValid() const;
  bool moveConstantStoresUp();
  void narrowFragmentPosition();

  MachineFunction *MF = nullptr;
  // The pointer is to const, yet splitSymbolRegisters and narrowFragmentPosition change the
  // Symbols table through it. What they write there stays after this function is done.
  const ZGPUTargetMachine *TM = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
};

} // namespace

//===----------------------------------------------------------------------===//
// Symbols with more than four components
//===----------------------------------------------------------------------===//

/// The driver places inputs in units of four components, so a larger one becomes several.
void ZGPUPreEmit::splitSymbolRegisters() {
  constexpr unsigned GroupSize = 4, AllComponents = 15;
  // Holds copies, because the loop below removes and adds entries of the very table that the first
  // loop walks.
  SmallVector<ZGPUSymbolRegInfo, 4> Large;
  for (const ZGPUSymbolRegInfo &Symbol :
       make_range(TM->Symbols.symbolRegs_begin(), TM->Symbols.symbolRegs_end()))
    if (Symbol.category == LGT_INTERPOLATED_VARYING && Symbol.numComponents > GroupSize &&
        Symbol.value &&
        any_of(Symbol.value->users(), [](const User *U) { return isa<Instruction>(U); }))
      Large.push_back(Symbol);

  for (const ZGPUSymbolRegInfo &Old : Large) {
    auto *Global = cast<GlobalVariable>(Old.value);
    // This has to come before the parts are added: the first part has C = 0 and so the same vreg
    // as the old entry, and a later removal would hit it.
    TM->Symbols.removeSymbolReg(Old.vreg);
    // Ten components give three parts, at C = 0, 4 and 8, with 4, 4 and 2 components. Their masks
    // are 15, 15 and 15 >> 2 = 3, their slots and vregs lie C above the old ones, and their names
    // end in [0], [1] and [2].
    for (unsigned C = 0; C < Old.numComponents; C += GroupSize) {
      ZGPUSymbolRegInfo New = Old;
      New.numComponents = std::min(Old.numComponents - C, GroupSize);
      New.Slot.set(New.location, New.Slot.get(New.location) + C);
      New.ComponentMask.set(New.componentMask, AllComponents >> (GroupSize - New.numComponents));
      // NoRegister is a marker and not a number to count from. With C added it would pass for a
      // real register.
      for (uint32_t *Reg : {&New.hwReg, &New.hwReg2})
        if (*Reg != ZGPUSymbolRegInfo::NoRegister)
          *Reg += C;
      New.vreg = Old.vreg + C;
      // The constructor puts the variable into the module, which owns it from then on. Each part
      // keeps the value type of the whole symbol, and only numComponents and the mask tell its
      // real size.
      auto *Part =
          new GlobalVariable(*Global->getParent(), Global->getValueType(), /*isConstant=*/false,
                             GlobalValue::PrivateLinkage, UndefValue::get(Global->getValueType()),
                             Global->getName() + "[" + Twine(C / GroupSize) + "]");
      Part->copyAttributesFrom(Global);
      New.value = Part;
      TM->Symbols.addSymbolReg(New.vreg, New);
    }
  }
}

//===----------------------------------------------------------------------===//
// Order of sources
//===----------------------------------------------------------------------===//

/// Do the first two sources mean the same in either order?
static bool isOrderFree(const MachineInstr &MI) {
  // The list is read twice. The first reading makes cases of the opcodes that are free whatever
  // their operands, the second of the comparisons, which are free only under some conditions.
  switch (MI.getOpcode()) {
#define ORDERED_SOURCES(Opcode) case ZGPU::Opcode:
#define ORDERED_EQUALITY(Opcode)
#include "Backend/Machine/OrderedSources.def"
    return true;
#define ORDERED_SOURCES(Opcode)
#define ORDERED_EQUALITY(Opcode) case ZGPU::Opcode:
#include "Backend/Machine/OrderedSources.def"
    {
      // Swapping leaves the condition as it is, so only symmetric ones qualify: a == b equals b ==
      // a, but a < b isn't b < a.
      const int64_t Condition = MI.getOperand(3).getImm();
      return Condition == Comparison::Equal || Condition == Comparison::NotEqual;
    }
  default:
    return false;
  }
}

// Exchanges all that belongs to a source: the register, its kill flag, its field in the modifiers
// and its increment bit. A flag left behind would describe the wrong register.
static void swapSources(MachineInstr &MI) {
  MachineOperand &A = MI.getOperand(1), &B = MI.getOperand(2);
  const Register OldA = A.getReg();
  const bool WasKilled = A.isKill();
  A.setReg(B.getReg());
  A.setIsKill(B.isKill());
  B.setReg(OldA);
  B.setIsKill(WasKilled);

  const uint64_t Old = ZGPUInstrInfo::getInstrModifiers(MI);
  constexpr uint64_t Increments = Mod::Source0Increments | Mod::Source1Increments;
  // Both fields are read from Old, since New has already lost the first one here. The increment
  // bits are cleared and then set crosswise: if only Source0Increments was set, only
  // Source1Increments is set afterwards.
  uint64_t New = Mod::source(0).with(Old, Mod::source(1).get(Old));
  New = Mod::source(1).with(New, Mod::source(0).get(Old)) & ~Increments;
  New |= Old & Mod::Source0Increments ? Mod::Source1Increments : 0;
  New |= Old & Mod::Source1Increments ? Mod::Source0Increments : 0;
  ZGPUInstrInfo::setInstrModifiers(MI, New);
}

/// Puts the lower register first, so that like instructions look alike.
bool ZGPUPreEmit::orderSources() {
  bool Changed = false;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      // isOrderFree is asked first, so operands 1 and 2 are only touched on opcodes from the list.
      // An immediate in either place leaves the instruction alone.
      if (!isOrderFree(MI) || !MI.getOperand(1).isReg() || !MI.getOperand(2).isReg())
        continue;
      const Register A = MI.getOperand(1).getReg(), B = MI.getOperand(2).getReg();
      const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(A);
      // Equal registers need no swap. A pair is swapped only if both registers have the same
      // general purpose class.
      if (A <= B || RC != ZGPURegisterInfo::getPhysRegClass(B) ||
          !ZGPURegisterInfo::isGeneralPurposeRegisterClass(RC))
        continue;
      swapSources(MI);
      Changed = true;
    }
  return Changed;
}

//===----------------------------------------------------------------------===//
// Instructions of the compiler
//===----------------------------------------------------------------------===//

/// Pseudo instructions that the encoder knows.
static bool isWritten(const MachineInstr &MI) {
  return ZGPUInstrInfo::isInitialInstruction(MI.getOpcode()) || MI.isInlineAsm() ||
         MI.getOpcode() == ZGPU::PROFILE_BUFFER_BASE_PTR;
}

/// The driver fills Reg before the shader starts, and MBB reads it.
static void addInput(MachineBasicBlock &MBB, Register Reg) {
  SmallVector<MachineBasicBlock *, 4> Work = {&MBB};
  while (!Work.empty()) {
    MachineBasicBlock *Block = Work.pop_back_val();
    // A block that already lists Reg ends this way back. As each block is entered into the list
    // before its predecessors are queued, the walk also ends in loops.
    if (Block->isLiveIn(Reg))
      continue;
    Block->addLiveIn(Reg);
    Work.append(Block->pred_begin(), Block->pred_end());
  }
}

bool ZGPUPreEmit::removePseudos() {
  bool Changed = false;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      // This comes before the test for fake instructions, which erases what it finds, whereas the
      // adjustment of the stack pointer must survive as a real addition.
      if (MI.getOpcode() == ZGPU::STACKADJUST) {
        lowerStackAdjust(MI);
      } else if (ZGPUInstrInfo::isFakeInstruction(MI) || ZGPU::isGenericOpcode(MI.getOpcode())) {
        if (isWritten(MI))
          continue;
        // An identity copy leaves its register as it was, so it can go without a trace. Any other
        // pseudo was the definition of its results: once it is erased, a result that is still read
        // must come in from outside, and so it becomes a live-in up to the entry.
        assert((!MI.isCopy() || MI.isIdentityCopy()) && "a copy of registers is left");
        if (!MI.isCopy())
          for (const MachineOperand &MO : MI.defs())
            if (!MO.isDead() && !ZGPU::isConstReg(MO.getReg()))
              addInput(MBB, MO.getReg());
        MI.eraseFromParent();
        Changed = true;
      }
    }
  return Changed;
}

/// The frame is laid out by now, so its size is known.
void ZGPUPreEmit::lowerStackAdjust(MachineInstr &MI) {
  constexpr int64_t MinImm = -1024, MaxImm = 1023;
  const int64_t Size = MF->getFrameInfo().getStackSize();
  // The limits are those of a signed immediate of 11 bits. A frame of 1023 still fits, and the
  // pseudo becomes IADDri in place, its operand 2 changing from a placeholder to the size. A frame
  // of 1024 takes the way below, through a register.
  if (Size >= MinImm && Size <= MaxImm) {
    MI.setDesc(TII->get(ZGPU::IADDri));
    MI.getOperand(2).setImm(Size);
    return;
  }
  // Behind a barrier, where this stands, no register holds anything yet.
  const Register Temporary =
      ZGPURegisterInfo::getRegForRegFileMode(ZGPU::R1_a, *TM, /*AllowVGPR=*/false);
  MachineBasicBlock &MBB = *MI.getParent();
  BuildMI(MBB, MI, MI.getDebugLoc(), TII->get(ZGPU::IMOVri), Temporary).addImm(Size).addImm(0);
  BuildMI(MBB, MI, MI.getDebugLoc(), TII->get(ZGPU::IADDrr), ZGPU::HW_SP)
      .addReg(ZGPU::HW_SP)
      .addReg(Temporary)
      .addImm(0);
  // The caller's iterator has already moved on, so erasing MI is fine, and the two new
  // instructions before it aren't visited.
  MI.eraseFromParent();
}

//===----------------------------------------------------------------------===//
// Preamble
//===----------------------------------------------------------------------===//

/// Can the scalar pipe, which runs the early preamble, run MI?
static bool isEarlyPreambleInstr(const MachineInstr &MI) {
  auto IsUniform = [](const MachineOperand &Op) {
    const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Op.getReg());
    return ZGPURegisterInfo::isUGPRRegisterClass(RC) ||
           ZGPURegisterInfo::isConstRegisterClass(RC) || RC == &ZGPU::HWRCRegClass;
  };
  if (!ZGPUInstrInfo::isPreambleCandidateOp(MI))
    return false;
  const unsigned First = ZGPUInstrInfo::isAliasInstruction(MI); // it names an output
  // Immediates and empty register operands pass. A single register outside the uniform, constant
  // and HWRC classes rules the instruction out.
  for (unsigned I = First; I < MI.getNumOperands(); ++I)
    if (const MachineOperand &Op = MI.getOperand(I); Op.isReg() && Op.getReg() && !IsUniform(Op))
      return false;
  return true;
}

bool ZGPUPreEmit::isEarlyPreambleValid() const {
  if (getFirstBlockAfterPreamble(*MF) == &MF->front())
    return true;
  bool IsInside = false;
  for (const MachineBasicBlock &MBB : *MF)
    for (const MachineInstr &MI : MBB) {
      if (MI.getOpcode() == ZGPU::SHPE)
        return true;
      // The flag is set before the test, so SHPS itself is tested too, while SHPE returns above
      // without one. Whatever stands before SHPS is ignored.
      IsInside |= MI.getOpcode() == ZGPU::SHPS;
      if (IsInside && !isEarlyPreambleInstr(MI))
        return false;
    }
  return true;
}

void ZGPUPreEmit::checkEarlyPreamble() const {
  if (isEarlyPreambleValid())
    return;
  MF->print(dbgs());
  llvm_unreachable("invalid code for early preamble");
}

/// Brings the stores of shared constants to the start of the preamble's last block, in their order.
bool ZGPUPreEmit::moveConstantStoresUp() {
  MachineBasicBlock *End = getPreamble(*MF);
  if (!End)
    return false;
  bool Changed = false;
  // Front is where the next store goes. From A, x, B, y, C, with stores in capitals, A is in place
  // and Front moves on to x. B and then C are put before x, which gives A, B, C, x, y.
  auto Front = End->begin();
  for (MachineInstr &MI : make_early_inc_range(*End)) {
    if (!LDSTInstrInfo::isSTOREsc(MI))
      continue;
    if (MI.getIterator() == Front) {
      ++Front;
      continue;
    }
    End->splice(Front, End, MI);
    Changed = true;
  }
  return Changed;
}

/// The driver learns which components of the fragment's position the shader reads. It can leave out
/// the others.
void ZGPUPreEmit::narrowFragmentPosition() {
  constexpr unsigned FragmentPosition = 0x98;
  SmallVector<ZGPUSymbolRegInfo, 1> Positions;
  for (const ZGPUSymbolRegInfo &Symbol :
       make_range(TM->Symbols.symbolRegs_begin(), TM->Symbols.symbolRegs_end()))
    if (Symbol.SymbolID.get(Symbol.componentMask) == FragmentPosition && Symbol.hwReg &&
        Symbol.hwReg != ZGPUSymbolRegInfo::NoRegister)
      Positions.push_back(Symbol);
  if (Positions.empty())
    return;
  // Built only when there is a position to narrow, and once for all of them.
  const LiveInSets LiveIns(*MF);
  for (ZGPUSymbolRegInfo &Symbol : Positions) {
    uint64_t Mask = 0;
    // Bit C stands for the register hwReg + C. If only the first and the last of four are live
    // into the first block, the mask is 1 + 8 = 9.
    for (unsigned C = 0; C != Symbol.numComponents; ++C)
      if (LiveIns.isAnyLiveIn(MF->front(), ZGPU::fromStableReg(Symbol.hwReg + C)))
        Mask |= 1ull << C;
    Symbol.ComponentMask.set(Symbol.componentMask, Mask);
    // Symbol is a copy, so the new mask counts only once it is entered under its vreg again.
    TM->Symbols.addSymbolReg(Symbol.vreg, Symbol);
  }
}

// LLVM tells passes apart by the address of ID, so its value doesn't matter.
char ZGPUPreEmit::ID = 0;

static PassEntry<ZGPUPreEmit> Entry("ZGPUPreEmit", "ZGPU pre-emit pass");

FunctionPass *createZGPUPreEmit() { return new ZGPUPreEmit; }

} // namespace zgpu
