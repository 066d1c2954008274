//===- Exit.cpp - Returns and the end of a function -----------------------===//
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

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Registers.h"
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

bool selectRet(ZGPUFastISel &S, const Instruction &I) {
  const Function &F = *I.getFunction();
  S.ReturnSeen = true;

  SmallVector<Register, 4> LiveOut;
  if (const Value *V = cast<ReturnInst>(I).getReturnValue()) {
    Register Reg = S.getRegForValue(V);
    if (!Reg)
      return false;
    EVT VT = S.getLegalVT(V->getType());
    unsigned Count = getNumRegComponents(VT);
    SmallVector<CCValAssign, 4> Locations;
    CCState State(F.getCallingConv(), F.isVarArg(), *S.MF, Locations, S.Context);
    State.AnalyzeCallResult(getRegComponentVT(VT).getSimpleVT(),
                            ZGPUTargetLowering::CCAssignFnForReturn(S.ZTM));
    Register First = Locations.front().getLocReg();

    S.MF->getInfo<ZGPUMachineFunctionInfo>()->beginYieldArgInfo(Count);
    for (unsigned C = 0; C != Count; ++C) {
      ZGPUKernelArgInfo Record;
      Record.kind = 1;
      Record.reg = First + C;
      Record.regCount = Count;
      S.MF->getInfo<ZGPUMachineFunctionInfo>()->addYieldArgInfo(Record);
      S.copyRegister(*S.FuncInfo.MBB, S.FuncInfo.InsertPt, First + C, Reg + C);
      LiveOut.push_back(First + C);
    }
  }

  StringRef Name = F.getName();
  if (Name == ModuleName::InternalYieldRestore) {
    S.emit(ZGPU::NOP).addImm(0).addImm(Mod::ComponentX | Mod::LongSync);
  } else if (S.LastBBInfo.IsBeforeReturn) {
    // The shader has its end.
  } else if (Name == ModuleName::Main || Name == ModuleName::InternalYieldSave || isKernel(F)) {
    assert(!S.LastBBInfo.EndInsertPt && "a shader returns in one place only");
    S.LastBBInfo.EndInsertPt = S.emit(ZGPU::END).addImm(0);
  } else {
    InstrBuilder Return = S.emit(ZGPU::RETn).addImm(0);
    for (Register Reg : LiveOut)
      Return.addReg(Reg, RegState::Implicit);
  }
  return true;
}

//===----------------------------------------------------------------------===//
// Inputs and outputs
//===----------------------------------------------------------------------===//

void emitExtendRegUses(ZGPUFastISel &S, MachineBasicBlock &MBB,
                       MachineBasicBlock::iterator Position, ArrayRef<Register> Regs) {
  static constexpr unsigned Opcodes[] = {ZGPU::EXTENDREGUSE, ZGPU::EXTENDREGUSE2,
                                         ZGPU::EXTENDREGUSE3, ZGPU::EXTENDREGUSE4};
  for (; !Regs.empty(); Regs = Regs.drop_front(std::min<size_t>(4, Regs.size()))) {
    ArrayRef<Register> Group = Regs.take_front(4);
    InstrBuilder MIB = S.emitAt(MBB, Position, Opcodes[Group.size() - 1]);
    for (Register Reg : Group)
      MIB.addReg(Reg);
    MIB.addImm(0);
  }
}

/// What the end is followed by, in its block or in others, runs too.
static void describeInnerEnd(ZGPUFastISel &S) {
  MachineInstr &End = *S.LastBBInfo.EndInsertPt;
  const MachineBasicBlock &MBB = *End.getParent();
  if (&End != &MBB.back() || !MBB.succ_empty())
    End.setDesc(S.TII.getInnerEnd());
}

/// The base of the function's local memory in global memory: each processor has a slice of its own.
static void emitScratchLMBase(ZGPUFastISel &S) {
  constexpr unsigned SliceBytes = 36864;
  ZGPUSymbolRegInfo Symbol;
  const GlobalVariable *G = S.FuncInfo.Fn->getParent()->getGlobalVariable("_CL_scratch_LM_reg");
  if (!G || !S.ZTM.Symbols.getSymbolRegByValue(G, Symbol))
    return;

  S.FuncInfo.MBB = &S.MF->front();
  S.FuncInfo.InsertPt = S.FuncInfo.MBB->getFirstNonPHI();
  const TargetRegisterClass *Full = &ZGPU::FullRCRegClass;
  Register Start = ZGPU::fromStableReg(Symbol.hwReg);
  Register Processor = S.emitInst_r(ZGPU::GETSPID, Full, Source::imm(0), 0);
  Register Size = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(SliceBytes), 0);
  Register Offset = S.emitInst_rr(ZGPU::IMUL24rr, Full, Size, Processor, 0);
  S.buildInstr(ZGPU::IADDrr, S.ScratchLMBaseReg, Start, Offset, 0);
  if (S.DL.getPointerSize(AddressSpace::Global) >= 8) {
    Register Carry =
        S.emitInst_rrr(ZGPU::UCMP32rr, Full, S.ScratchLMBaseReg, Start, Source::imm(0), 0);
    S.buildInstr(ZGPU::IADDrr, S.ScratchLMBaseReg + 1, Register(Start + 1), Carry, 0);
  }
}

/// The register is about to be defined at the start of the function. A load of the same constant,
/// in the preamble, writes the hardware's register instead.
static void releaseConstLoad(ZGPUFastISel &S, Register Reg) {
  MachineInstr *Load = S.MRI.getVRegDef(Reg);
  if (!Load)
    return;
  assert(S.getHintType(Reg) == ZGPURI::RegConst && S.TII.isLDCKWithDef(*Load) &&
         "only loads of constants define a symbol's register");
  Load->getOperand(Load->findRegisterDefOperandIdx(Reg))
      .setReg(ZGPU::fromStableReg(S.getHintWord(Reg)));
}

/// Defines the components that no instruction has written.
static void emitSymbolFakeMoves(ZGPUFastISel &S, MachineBasicBlock &MBB,
                                MachineBasicBlock::iterator Position, AllocRegInfo &Info,
                                ZGPUSymbolRegInfo &Symbol) {
  static constexpr unsigned Opcodes[] = {ZGPU::IFAKEMOVri, ZGPU::IFAKEMOV2ri, ZGPU::IFAKEMOV3ri,
                                         ZGPU::IFAKEMOV4ri};
  for (unsigned Begin = 0, End; Begin < Symbol.numComponents; Begin = End) {
    End = Begin + 1;
    if (Info.DefinedComponents.test(Begin))
      continue;
    while (End < Symbol.numComponents && End - Begin < 4 && !Info.DefinedComponents.test(End))
      ++End;
    InstrBuilder MIB = S.emitAt(MBB, Position, Opcodes[End - Begin - 1]);
    for (unsigned C = Begin; C != End; ++C) {
      releaseConstLoad(S, Info.VirtualReg + C);
      MIB.addDef(Info.VirtualReg + C);
    }
    MIB.addImm(Info.VirtualReg.id())
        .addGlobalAddress(cast<GlobalValue>(Symbol.value))
        .addImm(uint64_t(Info.getUniformity()) << 33);
    Info.DefinedComponents.set(Begin, End);
  }
}

static void finishSymbolRegs(ZGPUFastISel &S) {
  MachineBasicBlock &Entry = S.MF->front();
  for (AllocRegInfo *Info : S.SymbolRegRecords) {
    ZGPUSymbolRegInfo Symbol;
    if (!S.ZTM.Symbols.getSymbolRegByVReg(Info->VirtualReg, Symbol))
      assert(false && "No GV found");
    MachineBasicBlock::iterator Start = Entry.getFirstNonPHI();
    emitSymbolFakeMoves(S, Entry, Start, *Info, Symbol);

    // Registers that nobody reads, or only the interpolator, must keep their place.
    SmallVector<Register, 4> Regs;
    for (unsigned C = 0; C != Symbol.numComponents; ++C) {
      Register Reg = Info->VirtualReg + C;
      auto IsInterpolation = [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::BARYi; };
      if (!S.TRI.isConstRegisterClass(S.getRegClass(Reg)) &&
          (S.MRI.use_nodbg_empty(Reg) ||
           any_of(S.MRI.use_nodbg_instructions(Reg), IsInterpolation)))
        Regs.push_back(Reg);
    }
    emitExtendRegUses(S, Entry, Start, Regs);
  }
}

/// Defines what the shader leaves open of an output. An index may reach any register of the group,
/// so that it must exist from the start.
static void defineUnwrittenComponents(ZGPUFastISel &S, AllocRegInfo &Info,
                                      ZGPUSymbolRegInfo &Symbol) {
  if (Info.Flags & AllocRegInfo::Indexed) {
    emitSymbolFakeMoves(S, S.MF->front(), S.MF->front().getFirstNonPHI(), Info, Symbol);
    return;
  }
  for (unsigned C = 0; C != Symbol.numComponents; ++C)
    if (!Info.DefinedComponents.test(C))
      S.emitAt(*S.LastBBInfo.EndInsertPt->getParent(), S.LastBBInfo.EndInsertPt,
               TargetOpcode::IMPLICIT_DEF)
          .addDef(Info.VirtualReg + C);
}

/// A killed fiber reaches the end without outputs. There a PHI defines the symbol's registers, and
/// what has defined them writes others that prefer their place.
static void joinAtEnd(ZGPUFastISel &S, Register First, unsigned Count) {
  MachineBasicBlock *Exit = S.LastBBInfo.EndInsertPt->getParent();
  for (unsigned C = 0; C != Count; ++C) {
    const Register Output = First + C;
    MachineInstr *Def = S.MRI.getVRegDef(Output);
    if (!Def || Def->getParent() == Exit)
      continue;
    MachineSSAUpdater Ways(*S.MF);
    Ways.Initialize(Output);
    Ways.AddAvailableValue(Def->getParent(), Output);
    const Register Joined = Ways.GetValueInMiddleOfBlock(Exit);
    if (Joined == Output)
      continue;
    const Register Written = S.MRI.createVirtualRegister(S.getRegClass(Output));
    S.MRI.replaceRegWith(Output, Written);
    S.MRI.replaceRegWith(Joined, Output);
    S.setRegAllocationHint(Written, ZGPURI::RegPref, Output);
  }
}

/// Keeps a written symbol in its registers until the shader ends.
static void emitFakeStores(ZGPUFastISel &S, AllocRegInfo &Info) {
  ZGPUSymbolRegInfo Symbol;
  if (!S.ZTM.Symbols.getSymbolRegByVReg(Info.VirtualReg, Symbol))
    assert(false && "No GV found");
  assert(Symbol.vreg == Info.VirtualReg && "the record belongs to other registers");
  unsigned Count = Symbol.numComponents;
  defineUnwrittenComponents(S, Info, Symbol);
  joinAtEnd(S, Info.VirtualReg, Count);

  // When the registers only pass on a copy, its source is stored.
  Register First = Info.VirtualReg;
  const Register Alias = ZGPURI::getRegAliasHint(*S.MF, First);
  MachineInstr *Def = S.MRI.getVRegDef(First);
  if (Alias && S.MRI.use_nodbg_empty(First) && Def && Def->isCopy() &&
      Def->getOperand(1).getReg() == Alias) {
    First = Alias;
    Def->eraseFromParent();
  }
  if (First == Info.VirtualReg && S.getHintType(First) == ZGPURI::RegMustVec) {
    S.clearRegAllocationHintRange(First, Count);
    S.setVectorRegHints(First, ZGPURI::RegOpMustVec, Count, 0);
  }

  static constexpr unsigned Opcodes[] = {ZGPU::FAKESTOREv1, ZGPU::FAKESTOREv2, ZGPU::FAKESTOREv3,
                                         ZGPU::FAKESTOREv4};
  for (unsigned Offset = 0; Offset < Count; Offset += 4) {
    unsigned Size = std::min(4u, Count - Offset);
    InstrBuilder MIB = S.emitAt(*S.LastBBInfo.EndInsertPt->getParent(), S.LastBBInfo.EndInsertPt,
                                Opcodes[Size - 1]);
    for (unsigned C = 0; C != Size; ++C)
      MIB.addReg(First + Offset + C);
    MIB.addGlobalAddress(cast<GlobalValue>(Symbol.value)).addImm(Offset).addImm(Mod::ComponentX);
  }
}

/// The same without a symbol: four registers at a time, the last one again where they run out.
static void emitRawFakeStores(ZGPUFastISel &S) {
  for (ArrayRef<Register> Left = S.RawFakeStoreRegs; !Left.empty();) {
    unsigned Size = Left.size() > 2 ? 4 : 2;
    InstrBuilder MIB = S.emitAt(*S.LastBBInfo.EndInsertPt->getParent(), S.LastBBInfo.EndInsertPt,
                                Size == 4 ? ZGPU::FAKESTORE4 : ZGPU::FAKESTORE);
    for (unsigned I = 0; I != Size; ++I)
      MIB.addReg(I < Left.size() ? Left[I] : S.RawFakeStoreRegs.back());
    MIB.addImm(0);
    Left = Left.drop_front(std::min<size_t>(Size, Left.size()));
  }
  S.RawFakeStoreRegs.clear();
}

//===----------------------------------------------------------------------===//
// Wave size
//===----------------------------------------------------------------------===//

static void decideWaveSize(ZGPUFastISel &S) {
  if (S.ShaderKindFlags & ZGPUFastISel::OpenCLModule)
    return;
  CompileOptions &Opts = S.ZTM.getCompileOptions();
  unsigned Hint = Opts.WaveSizeHint;
  if (Hint > 4)
    assert(false && "Unexpected wavesize hint");
  const GpuCapabilities &Chip = getTargetFeatures();
  bool WantsWideWaves = S.StageCode == ShaderType::Fragment || S.StageCode == ShaderType::Compute;

  if (S.ShaderKindFlags & (ZGPUFastISel::LegacyGraphics | ZGPUFastISel::ForeignModule)) {
    S.ZTM.Waves.setWaveMode(!WantsWideWaves ? Wavesize_Single : Hint ? Hint : Wavesize_Double);
    if (!Opts.MinRegisterFootprint) {
      unsigned Registers = Chip.getUnsignedValue(ChipValue::ZV_REGISTER_CAPACITY);
      Opts.MinRegisterFootprint = std::min(48u, WantsWideWaves ? Registers / 2 : Registers);
    }
    return;
  }

  // Waves of a work group that wait for each other must all be there at once.
  const Function &F = *S.FuncInfo.Fn;
  unsigned Items = S.ZTM.Functions.getFunctionAttribute(&F, FuncWorkGroupItems);
  if (S.StageCode == ShaderType::Compute &&
      S.ZTM.Functions.getFunctionAttribute(&F, FuncHasBarrier) &&
      Items > Chip.getUnsignedValue(ChipValue::MaxWaves) * getWaveSize(Wavesize_Single)) {
    S.ZTM.Waves.setWaveMode(Wavesize_Double);
    if (Hint)
      messages()
          << "[Warning] double wavesize mode is used since HW limitation, FE hint is ignored.\n";
    return;
  }
  unsigned Mode = Hint ? Hint
                       : getForcedWaveSize(S.StageCode, 0, Items, S.ZTM.Facts.HasBarrier,
                                           S.ZTM.Waves.ShareMode);
  if (Mode != Wavesize_Unknown)
    S.ZTM.Waves.setWaveMode(Mode);
}

//===----------------------------------------------------------------------===//
// The end of a function
//===----------------------------------------------------------------------===//

void ZGPUFastISel::finishFunction() {
  const Function &F = *FuncInfo.Fn;
  for (auto [Reg, Wanted] : DeferredRegHints)
    ZGPURI::addRegAllocationHint(*MF, Reg, Wanted);
  if (ZTM.Functions.isLocalMemoryInGlobal(F))
    emitScratchLMBase(*this);
  if ((ShaderKindFlags & OpenCLModule) && !KernelArgLoads.empty()) {
    applyRegisterFixups(FuncInfo);
    for (const KernelArgLoad &Load : KernelArgLoads)
      emitKernelArgLoads(*this, Load);
    KernelArgLoads.clear();
  }
  finishSymbolRegs(*this);

  if (!ReturnSeen)
    jumpToRecoveryPoint(("No exit point found in function: " + F.getName() +
                         " (Infinite loop is not allowed in user code)")
                            .str()
                            .c_str());
  assert((LastBBInfo.EndInsertPt ||
          (LastBBInfo.PendingFakeStores.empty() && RawFakeStoreRegs.empty())) &&
         "End of shader not found. Cannot add FAKESTOREs");
  for (AllocRegInfo *Info : LastBBInfo.PendingFakeStores)
    emitFakeStores(*this, *Info);
  LastBBInfo.PendingFakeStores.clear();
  emitRawFakeStores(*this);
  if (LastBBInfo.IsBeforeReturn)
    describeInnerEnd(*this);

  decideWaveSize(*this);
  ZTM.Waves.WSizeModePerFiberMode = ZTM.Waves.getWaveMode();
  if (ZTM.Functions.getFunctionAttribute(&F, FuncPrivateLayout) != PrivatePerFiber)
    ZTM.Waves.setWaveMode(Wavesize_Double);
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

} // namespace zgpu
