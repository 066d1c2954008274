//===- ZGPUFastISelExit.cpp - Returns and the end of a function -----------===//
//
// A shader ends in END, a function in RETn. What has to wait until all blocks are
// selected happens in finishFunction: only then is it known which arguments, inputs
// and outputs are in use.
//
// Registers of the interface need a definition and a use that no pass may remove:
//
//   start of the function   IFAKEMOV     an input holds a value from now on
//   before END              FAKESTORE    an output must still be in its register
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUISelLowering.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Messages.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/Recovery.h"
#include "llvm/CodeGen/CallingConvLower.h"
#include "llvm/CodeGen/MachineSSAUpdater.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Support/raw_ostream.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Returns
//===----------------------------------------------------------------------===//

bool ZGPUFastISel::selectRet(const Instruction &I) {
  const Function &F = *I.getFunction();
  ReturnSeen = true;

  SmallVector<Register, 4> LiveOut;
  if (const Value *V = cast<ReturnInst>(I).getReturnValue()) {
    Register Reg = getRegForValue(V);
    if (!Reg)
      return false;
    EVT VT = getLegalVT(V->getType());
    unsigned Count = getNumRegComponents(VT);
    SmallVector<CCValAssign, 4> Locations;
    CCState State(F.getCallingConv(), F.isVarArg(), *MF, Locations, Context);
    State.AnalyzeCallResult(getRegComponentVT(VT).getSimpleVT(),
                            ZGPUTargetLowering::CCAssignFnForReturn(ZTM));
    Register First = Locations.front().getLocReg();

    MF->getInfo<ZGPUMachineFunctionInfo>()->beginYieldArgInfo(Count);
    for (unsigned C = 0; C != Count; ++C) {
      ZGPUKernelArgInfo Record;
      Record.kind = 1;
      Record.reg = First + C;
      Record.regCount = Count;
      MF->getInfo<ZGPUMachineFunctionInfo>()->addYieldArgInfo(Record);
      copyRegister(*FuncInfo.MBB, FuncInfo.InsertPt, First + C, Reg + C);
      LiveOut.push_back(First + C);
    }
  }

  StringRef Name = F.getName();
  if (Name == ModuleName::InternalYieldRestore) {
    emit(ZGPU::NOP).addImm(0).addImm(Mod::ComponentX | Mod::LongSync);
  } else if (LastBBInfo.IsBeforeReturn) {
    // The shader has its end.
  } else if (Name == ModuleName::Main || Name == ModuleName::InternalYieldSave || isKernel(F)) {
    assert(!LastBBInfo.EndInsertPt && "a shader returns in one place only");
    LastBBInfo.EndInsertPt = emit(ZGPU::END).addImm(0);
  } else {
    InstrBuilder Return = emit(ZGPU::RETn).addImm(0);
    for (Register Reg : LiveOut)
      Return.addReg(Reg, RegState::Implicit);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// The end of a function
//===----------------------------------------------------------------------===//

void ZGPUFastISel::finishFunction() {
  const Function &F = *FuncInfo.Fn;
  for (auto [Reg, Wanted] : DeferredRegHints)
    ZGPURI::addRegAllocationHint(*MF, Reg, Wanted);
  if (ZTM.Functions.isLocalMemoryInGlobal(F))
    emitScratchLMBase();
  if ((ShaderKindFlags & OpenCLModule) && !KernelArgLoads.empty()) {
    applyRegisterFixups(FuncInfo);
    for (const KernelArgLoad &Load : KernelArgLoads)
      emitKernelArgLoads(Load);
    KernelArgLoads.clear();
  }
  finishSymbolRegs();

  if (!ReturnSeen)
    jumpToRecoveryPoint(("No exit point found in function: " + F.getName() +
                         " (Infinite loop is not allowed in user code)")
                            .str()
                            .c_str());
  assert((LastBBInfo.EndInsertPt ||
          (LastBBInfo.PendingFakeStores.empty() && RawFakeStoreRegs.empty())) &&
         "End of shader not found. Cannot add FAKESTOREs");
  for (AllocRegInfo *Info : LastBBInfo.PendingFakeStores)
    emitFakeStores(*Info);
  LastBBInfo.PendingFakeStores.clear();
  emitRawFakeStores();
  if (LastBBInfo.IsBeforeReturn)
    describeInnerEnd();

  decideWaveSize();
  ZTM.Waves.WSizeModePerFiberMode = ZTM.Waves.getWaveMode();
  if (ZTM.Functions.getFunctionAttribute(&F, FuncPrivateLayout) != PrivatePerFiber)
    ZTM.Waves.setWaveMode(Wavesize_Double);
}

/// What the end is followed by, in its block or in others, runs too.
void ZGPUFastISel::describeInnerEnd() {
  MachineInstr &End = *LastBBInfo.EndInsertPt;
  const MachineBasicBlock &MBB = *End.getParent();
  if (&End != &MBB.back() || !MBB.succ_empty())
    End.setDesc(TII.getInnerEnd());
}

void ZGPUFastISel::checkResults() {
  for (unsigned Index = 0; Index != MRI.getNumVirtRegs(); ++Index) {
    const Register Reg = Register::index2VirtReg(Index);
    if (MRI.reg_nodbg_empty(Reg) || !MRI.def_empty(Reg))
      continue;
    for (const Instruction &I : instructions(*FuncInfo.Fn)) {
      const Register First = lookUpRecord(I).Reg;
      if (First.isVirtual() && Reg >= First && Reg < First + getNumRegsForValue(&I))
        reportUnsupported(I);
    }
    assert(false && "a register is read that nobody writes");
  }
}

/// The base of the function's local memory in global memory: each processor has a slice of its own.
void ZGPUFastISel::emitScratchLMBase() {
  constexpr unsigned SliceBytes = 36864;
  ZGPUSymbolRegInfo Symbol;
  const GlobalVariable *G = FuncInfo.Fn->getParent()->getGlobalVariable("_CL_scratch_LM_reg");
  if (!G || !ZTM.Symbols.getSymbolRegByValue(G, Symbol))
    return;

  FuncInfo.MBB = &MF->front();
  FuncInfo.InsertPt = FuncInfo.MBB->getFirstNonPHI();
  const RegClass *Full = &ZGPU::FullRCRegClass;
  Register Start = ZGPU::fromStableReg(Symbol.hwReg);
  Register Processor = emitInst_r(ZGPU::GETSPID, Full, Source::imm(0), 0);
  Register Size = emitInst_r(ZGPU::IMOVri, Full, Source::imm(SliceBytes), 0);
  Register Offset = emitInst_rr(ZGPU::IMUL24rr, Full, Size, Processor, 0);
  buildInstr(ZGPU::IADDrr, ScratchLMBaseReg, Start, Offset, 0);
  if (DL.getPointerSize(AddressSpace::Global) >= 8) {
    Register Carry = emitInst_rrr(ZGPU::UCMP32rr, Full, ScratchLMBaseReg, Start, Source::imm(0), 0);
    buildInstr(ZGPU::IADDrr, ScratchLMBaseReg + 1, Register(Start + 1), Carry, 0);
  }
}

//===----------------------------------------------------------------------===//
// Inputs and outputs
//===----------------------------------------------------------------------===//

void ZGPUFastISel::finishSymbolRegs() {
  MachineBasicBlock &Entry = MF->front();
  for (AllocRegInfo *Info : SymbolRegRecords) {
    ZGPUSymbolRegInfo Symbol;
    if (!ZTM.Symbols.getSymbolRegByVReg(Info->VirtualReg, Symbol))
      assert(false && "No GV found");
    MachineBasicBlock::iterator Start = Entry.getFirstNonPHI();
    emitSymbolFakeMoves(Entry, Start, *Info, Symbol);

    // Registers that nobody reads, or only the interpolator, must keep their place.
    SmallVector<Register, 4> Regs;
    for (unsigned C = 0; C != Symbol.numComponents; ++C) {
      Register Reg = Info->VirtualReg + C;
      auto IsInterpolation = [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::BARYi; };
      if (!TRI.isConstRegisterClass(getRegClass(Reg)) &&
          (MRI.use_nodbg_empty(Reg) || any_of(MRI.use_nodbg_instructions(Reg), IsInterpolation)))
        Regs.push_back(Reg);
    }
    emitExtendRegUses(Entry, Start, Regs);
  }
}

void ZGPUFastISel::emitExtendRegUses(MachineBasicBlock &MBB, MachineBasicBlock::iterator Position,
                                     ArrayRef<Register> Regs) {
  static constexpr unsigned Opcodes[] = {ZGPU::EXTENDREGUSE, ZGPU::EXTENDREGUSE2,
                                         ZGPU::EXTENDREGUSE3, ZGPU::EXTENDREGUSE4};
  for (; !Regs.empty(); Regs = Regs.drop_front(std::min<size_t>(4, Regs.size()))) {
    ArrayRef<Register> Group = Regs.take_front(4);
    InstrBuilder MIB = emitAt(MBB, Position, Opcodes[Group.size() - 1]);
    for (Register Reg : Group)
      MIB.addReg(Reg);
    MIB.addImm(0);
  }
}

/// The register is about to be defined at the start of the function. A load of the same constant,
/// in the preamble, writes the hardware's register instead.
void ZGPUFastISel::releaseConstLoad(Register Reg) {
  MachineInstr *Load = MRI.getVRegDef(Reg);
  if (!Load)
    return;
  assert(getHintType(Reg) == ZGPURI::RegConst && TII.isLDCKWithDef(*Load) &&
         "only loads of constants define a symbol's register");
  Load->getOperand(Load->findRegisterDefOperandIdx(Reg))
      .setReg(ZGPU::fromStableReg(getHintWord(Reg)));
}

/// Defines the components that no instruction has written.
void ZGPUFastISel::emitSymbolFakeMoves(MachineBasicBlock &MBB, MachineBasicBlock::iterator Position,
                                       AllocRegInfo &Info, ZGPUSymbolRegInfo &Symbol) {
  static constexpr unsigned Opcodes[] = {ZGPU::IFAKEMOVri, ZGPU::IFAKEMOV2ri, ZGPU::IFAKEMOV3ri,
                                         ZGPU::IFAKEMOV4ri};
  for (unsigned Begin = 0, End; Begin < Symbol.numComponents; Begin = End) {
    End = Begin + 1;
    if (Info.DefinedComponents.test(Begin))
      continue;
    while (End < Symbol.numComponents && End - Begin < 4 && !Info.DefinedComponents.test(End))
      ++End;
    InstrBuilder MIB = emitAt(MBB, Position, Opcodes[End - Begin - 1]);
    for (unsigned C = Begin; C != End; ++C) {
      releaseConstLoad(Info.VirtualReg + C);
      MIB.addDef(Info.VirtualReg + C);
    }
    MIB.addImm(Info.VirtualReg.id())
        .addGlobalAddress(cast<GlobalValue>(Symbol.value))
        .addImm(uint64_t(Info.getUniformity()) << 33);
    Info.DefinedComponents.set(Begin, End);
  }
}

/// Defines what the shader leaves open of an output. An index may reach any register of the group,
/// so that it must exist from the start.
void ZGPUFastISel::defineUnwrittenComponents(AllocRegInfo &Info, ZGPUSymbolRegInfo &Symbol) {
  if (Info.Flags & AllocRegInfo::Indexed) {
    emitSymbolFakeMoves(MF->front(), MF->front().getFirstNonPHI(), Info, Symbol);
    return;
  }
  for (unsigned C = 0; C != Symbol.numComponents; ++C)
    if (!Info.DefinedComponents.test(C))
      emitAt(*LastBBInfo.EndInsertPt->getParent(), LastBBInfo.EndInsertPt,
             TargetOpcode::IMPLICIT_DEF)
          .addDef(Info.VirtualReg + C);
}

/// A killed fiber reaches the end without outputs. There a PHI defines the symbol's registers, and
/// what has defined them writes others that prefer their place.
void ZGPUFastISel::joinAtEnd(Register First, unsigned Count) {
  MachineBasicBlock *Exit = LastBBInfo.EndInsertPt->getParent();
  for (unsigned C = 0; C != Count; ++C) {
    const Register Output = First + C;
    MachineInstr *Def = MRI.getVRegDef(Output);
    if (!Def || Def->getParent() == Exit)
      continue;
    MachineSSAUpdater Ways(*MF);
    Ways.Initialize(Output);
    Ways.AddAvailableValue(Def->getParent(), Output);
    const Register Joined = Ways.GetValueInMiddleOfBlock(Exit);
    if (Joined == Output)
      continue;
    const Register Written = MRI.createVirtualRegister(getRegClass(Output));
    MRI.replaceRegWith(Output, Written);
    MRI.replaceRegWith(Joined, Output);
    setRegAllocationHint(Written, ZGPURI::RegPref, Output);
  }
}

/// Keeps a written symbol in its registers until the shader ends.
void ZGPUFastISel::emitFakeStores(AllocRegInfo &Info) {
  ZGPUSymbolRegInfo Symbol;
  if (!ZTM.Symbols.getSymbolRegByVReg(Info.VirtualReg, Symbol))
    assert(false && "No GV found");
  assert(Symbol.vreg == Info.VirtualReg && "the record belongs to other registers");
  unsigned Count = Symbol.numComponents;
  defineUnwrittenComponents(Info, Symbol);
  joinAtEnd(Info.VirtualReg, Count);

  // When the registers only pass on a copy, its source is stored.
  Register First = Info.VirtualReg;
  const Register Alias = ZGPURI::getRegAliasHint(*MF, First);
  MachineInstr *Def = MRI.getVRegDef(First);
  if (Alias && MRI.use_nodbg_empty(First) && Def && Def->isCopy() &&
      Def->getOperand(1).getReg() == Alias) {
    First = Alias;
    Def->eraseFromParent();
  }
  if (First == Info.VirtualReg && getHintType(First) == ZGPURI::RegMustVec) {
    clearRegAllocationHintRange(First, Count);
    setVectorRegHints(First, ZGPURI::RegOpMustVec, Count, 0);
  }

  static constexpr unsigned Opcodes[] = {ZGPU::FAKESTOREv1, ZGPU::FAKESTOREv2, ZGPU::FAKESTOREv3,
                                         ZGPU::FAKESTOREv4};
  for (unsigned Offset = 0; Offset < Count; Offset += 4) {
    unsigned Size = std::min(4u, Count - Offset);
    InstrBuilder MIB =
        emitAt(*LastBBInfo.EndInsertPt->getParent(), LastBBInfo.EndInsertPt, Opcodes[Size - 1]);
    for (unsigned C = 0; C != Size; ++C)
      MIB.addReg(First + Offset + C);
    MIB.addGlobalAddress(cast<GlobalValue>(Symbol.value)).addImm(Offset).addImm(Mod::ComponentX);
  }
}

/// The same without a symbol: four registers at a time, the last one again where they run out.
void ZGPUFastISel::emitRawFakeStores() {
  for (ArrayRef<Register> Left = RawFakeStoreRegs; !Left.empty();) {
    unsigned Size = Left.size() > 2 ? 4 : 2;
    InstrBuilder MIB = emitAt(*LastBBInfo.EndInsertPt->getParent(), LastBBInfo.EndInsertPt,
                              Size == 4 ? ZGPU::FAKESTORE4 : ZGPU::FAKESTORE);
    for (unsigned I = 0; I != Size; ++I)
      MIB.addReg(I < Left.size() ? Left[I] : RawFakeStoreRegs.back());
    MIB.addImm(0);
    Left = Left.drop_front(std::min<size_t>(Size, Left.size()));
  }
  RawFakeStoreRegs.clear();
}

//===----------------------------------------------------------------------===//
// Wave size
//===----------------------------------------------------------------------===//

void ZGPUFastISel::decideWaveSize() {
  if (ShaderKindFlags & OpenCLModule)
    return;
  CompileOptions &Opts = ZTM.getCompileOptions();
  unsigned Hint = Opts.WaveSizeHint;
  if (Hint > 4)
    assert(false && "Unexpected wavesize hint");
  const GpuCapabilities &Chip = getTargetFeatures();
  bool WantsWideWaves = StageCode == ShaderType::Fragment || StageCode == ShaderType::Compute;

  if (ShaderKindFlags & (LegacyGraphics | ForeignModule)) {
    ZTM.Waves.setWaveMode(!WantsWideWaves ? Wavesize_Single : Hint ? Hint : Wavesize_Double);
    if (!Opts.MinRegisterFootprint) {
      unsigned Registers = Chip.getUnsignedValue(ChipValue::ZV_REGISTER_CAPACITY);
      Opts.MinRegisterFootprint = std::min(48u, WantsWideWaves ? Registers / 2 : Registers);
    }
    return;
  }

  // Waves of a work group that wait for each other must all be there at once.
  const Function &F = *FuncInfo.Fn;
  unsigned Items = ZTM.Functions.getFunctionAttribute(&F, FuncWorkGroupItems);
  if (StageCode == ShaderType::Compute && ZTM.Functions.getFunctionAttribute(&F, FuncHasBarrier) &&
      Items > Chip.getUnsignedValue(ChipValue::MaxWaves) * getWaveSize(Wavesize_Single)) {
    ZTM.Waves.setWaveMode(Wavesize_Double);
    if (Hint)
      messages()
          << "[Warning] double wavesize mode is used since HW limitation, FE hint is ignored.\n";
    return;
  }
  unsigned Mode =
      Hint ? Hint
           : getForcedWaveSize(StageCode, 0, Items, ZTM.Facts.HasBarrier, ZTM.Waves.ShareMode);
  if (Mode != Wavesize_Unknown)
    ZTM.Waves.setWaveMode(Mode);
}

} // namespace zgpu
