//===- ZGPUConstRegAlloc.cpp - Places of values in constant registers -----===//
//
// The driver loads some values into constant registers before the shader starts, and
// earlier passes decided which. Up to here they are virtual registers of the classes
// FullCC and HalfCC. Now each symbol gets its components, once for the module:
//
//   | in use | symbols with a register of their own | full ones, packed | half ones | padding |
//
// Then every operand that names such a register, or any other with a fixed place,
// gets the physical one.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/StableConstants.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

static bool isConstant(uint32_t Reg) { return Reg >= ZGPU::FirstStableFull && Reg < 0x40000000; }

/// Two half components lie in a full one.
static uint32_t getComponent(uint32_t Reg) {
  return Reg >= ZGPU::FirstStableHalf ? (Reg - ZGPU::FirstStableHalf) / 2
                                      : Reg - ZGPU::FirstStableFull;
}

static unsigned getInteger(const MDNode &Node, unsigned Operand) {
  return mdconst::extract<ConstantInt>(Node.getOperand(Operand))->getZExtValue();
}

namespace {

class ZGPUConstRegAlloc : public MachineFunctionPass {
public:
  static char ID;
  ZGPUConstRegAlloc() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Const Register Allocation for ZGPU "; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &Function) override {
    MF = &Function;
    MRI = &MF->getRegInfo();
    TM = &getTargetMachine(*MF);
    const Module &M = *MF->getFunction().getParent();
    IsKernelModule = isKernelModule(&M);
    reserveComponents(M);

    if (!TM->Constants.isConstRegAllocDone()) {
      allocateSymbols();
      if (getShaderLangFirstElement(&M) != ShaderType::RayTracing &&
          !M.getModuleFlag(ModuleName::UseLibCalls))
        TM->Constants.setConstRegAllocDone();
    } else if (!IsKernelModule) {
      return false;
    }
    rewriteOperands();
    recordSymbolUses();
    return true;
  }

private:
  //===--- Which components are taken -------------------------------------===//

  void reserve(unsigned First, unsigned Count) {
    if (First + Count > Reserved.size())
      Reserved.resize(First + Count);
    Reserved.set(First, First + Count);
  }

  void reserveComponents(const Module &M) {
    Reserved.clear();
    // The last node sums up the others.
    if (const NamedMDNode *Buffers = M.getNamedMetadata(ModuleName::CbScs))
      for (unsigned I = 0; I + 1 < Buffers->getNumOperands(); ++I)
        reserve(getInteger(*Buffers->getOperand(I), 0), 4 * getInteger(*Buffers->getOperand(I), 3));
    if (const NamedMDNode *Data = M.getNamedMetadata(ModuleName::ConstantDcbData))
      for (unsigned I = 1; I < Data->getNumOperands(); ++I)
        reserve(getInteger(*Data->getOperand(I), 0), 1);
  }

  //===--- Symbols --------------------------------------------------------===//

  using RegClass = TargetRegisterClass;

  /// The registers of symbols that still wait for a place, in the order of the target machine's
  /// map.
  SmallVector<std::pair<Register, ZGPUSymbolRegInfo>, 32>
  getWaiting(std::initializer_list<const RegClass *> Classes, bool OwnVec4) const {
    SmallVector<std::pair<Register, ZGPUSymbolRegInfo>, 32> Waiting;
    for (auto It = TM->Symbols.symbolRegsByVReg_begin(), E = TM->Symbols.symbolRegsByVReg_end();
         It != E; ++It) {
      const ZGPUSymbolRegInfo &Symbol = It->second;
      if (!(Symbol.flags & ZGPUSymbolRegInfo::Assigned) && Symbol.hwReg == 0 &&
          is_contained(Classes, MRI->getRegClass(Symbol.vreg)) &&
          bool(Symbol.flags & ZGPUSymbolRegInfo::OwnVec4) == OwnVec4)
        Waiting.push_back({It->first, Symbol});
    }
    return Waiting;
  }

  void place(Register Key, const ZGPUSymbolRegInfo &Symbol, unsigned Count, uint32_t Reg) {
    for (unsigned I = 0; I < Count; ++I)
      ZGPURI::setRegAllocationHint(*MF, Symbol.vreg + I, ZGPURI::RegConst, Reg + I, /*Force=*/true);
    TM->Symbols.setHwRegIfUnsetByVReg(Key, Reg);
  }

  void allocateOwnVec4() {
    uint32_t Next = IsKernelModule ? TM->Arguments.KernelSymbolConstStart
                                   : getComponent(TM->Constants.getMaxConstRegUsed() + 1);
    for (auto &[Key, Symbol] : getWaiting({&ZGPU::FullCCRegClass, &ZGPU::HalfCCRegClass}, true)) {
      Next = alignTo(Next, 4);
      bool IsFull = MRI->getRegClass(Symbol.vreg) == &ZGPU::FullCCRegClass;
      place(Key, Symbol, 1,
            IsFull ? ZGPU::FirstStableFull + Next : ZGPU::FirstStableHalf + 2 * Next);
      TM->Constants.recordConstRegUse(ZGPU::FirstStableFull + Next);
      ++Next;
    }
  }

  void allocateSymbols() {
    allocateOwnVec4();

    // Only symbols of category 0 count: the driver fills their registers from a buffer.
    constexpr unsigned Uniform = 0, Other = 1;
    uint32_t Next = IsKernelModule ? TM->Arguments.KernelArgConstEnd
                                   : getComponent(TM->Constants.getMaxConstRegUsed() + 1);
    bool IsAligned = false;
    unsigned Count = TM->Constants.getConstRegCount(), Halves = 0;
    for (auto &[Key, Symbol] : getWaiting({&ZGPU::FullCCRegClass}, false)) {
      if (Symbol.category != Uniform && Symbol.category != Other)
        continue;
      if (Symbol.category == Uniform && !IsAligned) {
        Count += alignTo(Next, 4) - Next;
        Next = alignTo(Next, 4);
        IsAligned = true;
      }
      place(Key, Symbol, Symbol.numComponents, ZGPU::FirstStableFull + Next);
      Next += Symbol.numComponents;
      Count += Symbol.category == Uniform ? Symbol.numComponents : 0;
    }
    uint32_t NextHalf = 2 * Next;
    for (auto &[Key, Symbol] : getWaiting({&ZGPU::HalfCCRegClass}, false)) {
      if (Symbol.category != Uniform && Symbol.category != Other)
        continue;
      if (Symbol.category == Uniform && !IsAligned) {
        Halves += alignTo(NextHalf, 8) - NextHalf;
        NextHalf = alignTo(NextHalf, 8);
        IsAligned = true;
      }
      place(Key, Symbol, Symbol.numComponents, ZGPU::FirstStableHalf + NextHalf);
      NextHalf += Symbol.numComponents;
      Halves += Symbol.category == Uniform ? Symbol.numComponents : 0;
    }

    Count += (Halves + 1) / 2;
    uint32_t End = (NextHalf + 1) / 2;
    TM->Constants.ConstPadding = alignTo(Count, 4) - Count;
    if (TM->Constants.ConstPadding)
      TM->Constants.ConstPaddingEncoding = TM->getRegisterInfo()->getHWEncoding(
          ZGPU::constFull(End + TM->Constants.ConstPadding - 1));
    TM->Constants.setConstRegCount(Count + TM->Constants.ConstPadding);
    if (End + TM->Constants.ConstPadding > 0)
      TM->Constants.recordConstRegUse(ZGPU::FirstStableFull + End + TM->Constants.ConstPadding - 1);
  }

  /// The driver fills the registers of these symbols whether the shader reads them or not.
  void recordSymbolUses() {
    constexpr uint32_t FilledCategories[] = {0, 7, 10, 18, 29};
    for (auto It = TM->Symbols.symbolRegs_begin(), E = TM->Symbols.symbolRegs_end(); It != E;
         ++It) {
      bool IsFilled = is_contained(FilledCategories, It->category);
      if (IsFilled && isConstant(It->hwReg) && It->numComponents)
        TM->Constants.recordConstRegUse(It->hwReg + It->numComponents - 1);
    }
  }

  //===--- Operands -------------------------------------------------------===//

  /// Few registers have a place that they must have, so their operands are looked up from there.
  void rewriteOperands() {
    const bool IsPreallocated = MF->getName() == ModuleName::PreallocRegisterFunc;
    SmallVector<std::pair<MachineInstr *, unsigned>, 8> Operands;
    for (unsigned I = 0, E = MRI->getNumVirtRegs(); I != E; ++I) {
      const Register Reg = Register::index2VirtReg(I);
      const auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Reg);
      if (Type != ZGPURI::RegConst || !Word || Register::isVirtualRegister(Word) ||
          !(isConstant(Word) || IsPreallocated))
        continue;
      Operands.clear();
      for (MachineOperand &MO : MRI->reg_operands(Reg)) // a new register takes it off this list
        Operands.push_back({MO.getParent(), MO.getParent()->getOperandNo(&MO)});
      for (auto [MI, OpNum] : Operands)
        if (isConstant(Word))
          rewriteConstant(*MI, OpNum, Word);
        else
          MI->getOperand(OpNum).setReg(Word);
    }
  }

  void rewriteConstant(MachineInstr &MI, unsigned OpNum, uint32_t Reg) {
    MachineOperand &MO = MI.getOperand(OpNum);
    unsigned Component = getComponent(Reg);
    // A fake move only says where the driver has put a value.
    const unsigned Opcode = MI.getOpcode();
    const bool IsFilledByDriver = Opcode == ZGPU::IFAKEMOVri || Opcode == ZGPU::IFAKEMOV2ri ||
                                  Opcode == ZGPU::IFAKEMOV3ri || Opcode == ZGPU::IFAKEMOV4ri;
    if (MO.isDef())
      assert(!(!IsFilledByDriver && Component < Reserved.size() && Reserved.test(Component)) &&
             "Re-defining a register that is previously assigned!");
    else
      TM->Constants.recordConstRegUse(Reg);

    MO.setReg(ZGPU::fromStableReg(Reg));
    if (MO.isUse())
      MO.setIsKill(false); // a constant stays
    if (MI.isPHI())        // reads the register at the end of the block that the operand names
      addLiveIn(*MI.getOperand(OpNum + 1).getMBB(), MO.getReg());
    // An insertion indexes its result, not the sources.
    if (MO.isUse() && ZGPUInstrInfo::isIndexedOperand(MI, OpNum) && !ZGPUInstrInfo::isInsert(MI))
      limitRelativeRead(MI, OpNum, Reg);
  }

  static void addLiveIn(MachineBasicBlock &MBB, Register Reg) {
    if (!MBB.isLiveIn(Reg))
      MBB.addLiveIn(Reg);
  }

  /// The instruction word has room for the sum of base and offset up to a limit. What exceeds it
  /// goes into the index, and the old index comes back behind the read.
  void limitRelativeRead(MachineInstr &MI, unsigned OpNum, uint32_t Reg) {
    bool IsHalf = Reg >= ZGPU::FirstStableHalf;
    unsigned Base = Reg - (IsHalf ? ZGPU::FirstStableHalf : ZGPU::FirstStableFull);
    int Sum = Base + MI.getOperand(OpNum + 2).getImm(), Most = getMaxConstOffset();
    if (Sum <= Most)
      return;
    MachineInstr *SetIndex = nullptr;
    for (MachineInstr *Before = MI.getPrevNode(); Before && !SetIndex;
         Before = Before->getPrevNode())
      if (Before->definesRegister(ZGPU::HW_A0))
        SetIndex = Before;
    assert(SetIndex && SetIndex->getOperand(1).isReg() &&
           "the index of a relative read is set in its block");

    const ZGPUInstrInfo &TII = *TM->getInstrInfo();
    MachineBasicBlock &MBB = *MI.getParent();
    Register Index = SetIndex->getOperand(1).getReg();
    MRI->clearKillFlags(Index);
    Register Larger = MRI->createVirtualRegister(MRI->getRegClass(Index));
    DebugLoc Loc = MI.getDebugLoc();
    unsigned Excess = alignTo(unsigned(Sum - Most), 4);
    BuildMI(MBB, MI, Loc, TII.get(ZGPU::HIADDri), Larger).addReg(Index).addImm(Excess).addImm(0);
    BuildMI(MBB, MI, Loc, SetIndex->getDesc(), ZGPU::HW_A0).addReg(Larger).addImm(Mod::ComponentX);
    BuildMI(MBB, std::next(MI.getIterator()), Loc, SetIndex->getDesc(), ZGPU::HW_A0)
        .addReg(Index)
        .addImm(Mod::ComponentX);
    // The base moves down as far as it can, the offset takes the rest.
    unsigned Moved = std::min(Base, Excess);
    MI.getOperand(OpNum).setReg(IsHalf ? ZGPU::constHalf(Base - Moved)
                                       : ZGPU::constFull(Base - Moved));
    MI.getOperand(OpNum + 2).setImm(MI.getOperand(OpNum + 2).getImm() - (Excess - Moved));
  }

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  const ZGPUTargetMachine *TM = nullptr;
  bool IsKernelModule = false;
  BitVector Reserved;
};

} // namespace

char ZGPUConstRegAlloc::ID = 0;

static PassEntry<ZGPUConstRegAlloc> Entry("ZGPUConstRegAlloc",
                                          "Const Register Allocation for ZGPU ");

FunctionPass *createZGPUConstRegAlloc() { return new ZGPUConstRegAlloc; }

} // namespace zgpu
