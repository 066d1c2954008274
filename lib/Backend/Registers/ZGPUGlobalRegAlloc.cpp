//===- ZGPUGlobalRegAlloc.cpp - The global register allocator: driver -----===//

#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Machine/PhysRegLiveness.h"
#include "Backend/Machine/PreRAVerifier.h"
#include "Backend/Machine/ProfilingRegisters.h"
#include "Backend/Registers/GlobalAllocatorOptions.h"
#include "Backend/Registers/Passes.h"
#include "Backend/Registers/ZGPULMSpiller.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// With more PHIs in one block, or loops this deep, PHIs get hints instead of being coalesced:
/// merged intervals would become too long to place.
static constexpr unsigned MaxPHIsToCoalesce = 192;
static constexpr unsigned MaxLoopDepthToCoalesce = 3;

char ZGPUGlobalRegAlloc::ID = 0;

void ZGPUGlobalRegAlloc::getAnalysisUsage(AnalysisUsage &AU) const {
  AU.addRequired<MachineLoopInfo>();
  MachineFunctionPass::getAnalysisUsage(AU);
}

CompileOptions &ZGPUGlobalRegAlloc::options() const { return ZTM->getCompileOptions(); }

bool ZGPUGlobalRegAlloc::doInitialization(Module &M) {
  unsigned Kind = getShaderKind(&M);
  IsGraphics = isGraphicsModule(&M);
  IsForeign = isForeignModule(Kind);
  IsLegacyGraphics = isLegacyGraphicsModule(&M);
  IsKernel = isKernelModule(&M);
  return true;
}

bool ZGPUGlobalRegAlloc::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  ZTM = &getTargetMachine(*MF);
  chooseFunctionMode();
  if (VerifyMIR)
    verifyPreRAMIR(*MF, SSAChecks);
  if (ForceDisableReserveHalf)
    options().DisableReserveHalfRegister = true;
  initializeFunction();

  MRI->leaveSSA();
  moveInputsUp();
  separateLanes();
  splitCriticalEdges(*MF, /*DoSplit=*/!IsPreRASSAD);
  MF->RenumberBlocks(); // from here on a block's number is its place in the layout
  computeBlockOrder();
  computeRegisterBudget();
  prepareIntervals();
  checkRegisterBudget();

  allocateIntervals();
  RemapRegisterFile = tryRegisterFileRemap();

  resolveEdgeTransfers();
  rewriteOperands();
  if (SpillHalfToFull && LMSpiller && !IsPreRASSAD)
    spillHalfToFull();
  if (PartialIfConv)
    partialIfConvert();
  simplifyCFG(*MF);
  removeDeadSpillSlots();

  releaseFunctionState();
  options().EnableVGPR = RemapRegisterFile;
  if (RemapRegisterFile && !options().EnableBGPR)
    leaveRemappedFile();
  if (!IsPreRASSAD)
    foldSplitBlocks(*MF);
  clearSplitBlocks();

  MRI->clearVirtRegs();
  MF->getProperties().set(MachineFunctionProperties::Property::NoVRegs);
  MF->getProperties().set(MachineFunctionProperties::Property::NoPHIs);
  recomputeLiveIns(*MF);
  return true;
}

/// The simple pipeline leaves it to us whether a function is allocated in straight-line mode, which
/// serves short shaders without branches.
void ZGPUGlobalRegAlloc::chooseFunctionMode() {
  CompileOptions &Options = options();
  StraightLineMode = false;
  if (Options.RegAllocKind != GlobalAllocatorOfSimplePipeline)
    return;
  bool IsSingleBlock = MF->size() == 1;
  if (Options.SimplePipelineActive)
    StraightLineMode = !(IsForeign && Options.EnablePreamble && !IsSingleBlock);
  else
    StraightLineMode = (IsGraphics || IsLegacyGraphics) && IsSingleBlock;
  Options.RegAllocKind = StraightLineMode ? GlobalAllocatorOfSimplePipeline : GlobalAllocator;
}

void ZGPUGlobalRegAlloc::initializeFunction() {
  CompileOptions &Options = options();
  ZII = ZTM->getInstrInfo();
  ZRI = ZTM->getRegisterInfo();
  RematConstants = RematCI;
  LargestRegisterArray = 0;
  IsPreRASSAD = needsPreRASSADestruction(*MF);

  RegFileMode = decideRegFileModeForFunction(*MF) ? RegFile_Merged : RegFile_Separate;
  ZTM->Waves.setRegFileMode(RegFileMode);
  RemapRegisterFile = Options.EnableVGPR;
  Options.EnableVGPR = false;
  std::tie(FullGPRC, HalfGPRC) = ZGPURegisterInfo::getRFModeSpecificGPRC(*ZTM);
  ZRI->replaceRegInLiveIntervals(*MF, *ZTM, nullptr);

  unsigned Type = getShaderLangFirstElement(MF->getFunction().getParent());
  Mode2Output = (Type == ShaderType::Fragment || Type == ShaderType::Compute) &&
                RegFileMode == RegFile_Merged;
  if (!Unions)
    Unions = std::make_unique<GRARegUnions>(*ZRI);
  Unions->IsMode2 = RegFileMode == RegFile_Merged;
  LatencyGroupingMode = Options.GroupAllLatencyRegs ? 2 : 1;
  for (unsigned RC = 0; RC < NumRCs; ++RC) {
    SpillWeights[RC].assign(getAllocClass(RC)->getNumRegs(), 0);
  }

  NumFullSpecialRegs = NumHalfSpecialRegs = 0;
  NextFullSpecial = FullGPRC->getNumRegs() - 1;
  NextHalfSpecial = HalfGPRC->getNumRegs() - 1;
  if (RegFileMode == RegFile_Merged)
    reserveTopRegisters();
  for (unsigned Reg : getProfilingRegisters(*ZTM))
    Unions->reserve(Unions->decompose(ZRI->getRegForRegFileMode(Reg, *ZTM, /*AllowVGPR=*/false)));

  Usage = RegUsageRecord();
  SpillSlotCount = 0;
  LMSpiller = Options.EnableLMSpilling ? ZGPULMSpiller::get(*MF, /*Create=*/true) : nullptr;
  IsGenerousBudget = true;
  AllowPHICoalescing = true;
  SpillInputsAndOutputs = false;
  HasPieces = false;
  Loops = Options.SimplePipelineActive ? nullptr : &getAnalysis<MachineLoopInfo>();
}

/// The driver fills the registers of inputs before the shader starts, so nothing may be in them
/// until the shader has read them.
void ZGPUGlobalRegAlloc::moveInputsUp() {
  MachineBasicBlock &Entry = MF->front();
  MBBIter Top = Entry.begin();
  for (MachineInstr &MI : make_early_inc_range(Entry)) {
    if (!isSymbolMove(MI))
      continue;
    if (MI.getIterator() == Top)
      ++Top;
    else
      Entry.splice(Top, &Entry, MI);
  }
}

/// Takes the temporary registers of later passes from the top of what the budget allows.
void ZGPUGlobalRegAlloc::reserveTopRegisters() {
  const CompileOptions &Options = options();
  int Budget = Options.MinRegisterFootprint ? Options.MinRegisterFootprint * 4
               : Options.ReducedRegBudget   ? 96
                                            : 192;
  NextFullSpecial = std::min(NextFullSpecial, Budget - 1);
  if (NextFullSpecial < NextHalfSpecial / 2) {
    NextHalfSpecial = 0;
    for (MCSubRegIterator Half(FullGPRC->getRegister(NextFullSpecial), ZRI); Half.isValid(); ++Half)
      if (HalfGPRC->contains(*Half))
        NextHalfSpecial = std::max<int>(NextHalfSpecial, ZRI->getEncodingValue(*Half));
  }
  if (reserveSpecialReg(/*Half=*/false))
    reserveSpecialReg(/*Half=*/false);
  if (!Options.DisableReserveHalfRegister)
    reserveSpecialReg(/*Half=*/true);
}

/// Builds the intervals and joins those that can share a register.
void ZGPUGlobalRegAlloc::prepareIntervals() {
  HasHalfPHIs = false;
  unsigned MaxPHIs = getMaxPHIsPerBlock(HasHalfPHIs);
  HasPHIs = MaxPHIs != 0;
  if (MaxPHIs > RegisterBudget) {
    AllowPHICoalescing = false;
    demoteRegisterArrays();
    // Some of these PHIs will be on the stack, and copies between two slots of half registers need
    // a register in between.
    if (HasHalfPHIs) {
      options().DisableReserveHalfRegister = false;
      if (!Unions->isReserved({getAllocClassID(HalfGPRC), HalfGPRC->getNumRegs() - 1}))
        reserveSpecialReg(/*Half=*/true);
    }
  }
  buildIntervals();
  collectLatencyGroups();
  if (CoalescePHI && AllowPHICoalescing) {
    if (MaxPHIs > MaxPHIsToCoalesce || MaxLoopDepth > MaxLoopDepthToCoalesce)
      hintPHIOperands();
    else
      coalescePHIs();
  }
  setupHalfRegAliases();
  HasRematInfos = false;
}

void ZGPUGlobalRegAlloc::allocateIntervals() {
  for (GRALiveInterval *LI : FixedIntervals) {
    if (LI->Segments.empty())
      continue;
    if (LI->Reg.isVirtual() || LI->IsReadInOtherBlock)
      LI->addRange(LI->beginSlotIdx(), LI->endSlotIdx());
    // Several values may be fixed to one register. Then nobody else gets it.
    GRAPhysReg R = Unions->decompose(LI->location());
    if (Unions->get(R).isInterfering(*LI))
      Unions->reserve(R);
    else
      Unions->assign(*LI);
  }
  for (GRALiveInterval *LI : ClobberIntervals) {
    // The results of a call lie in registers that it destroys.
    if (const GRALiveInterval *Fixed = PhysRegIntervals.lookup(LI->AssignedPhyReg))
      for (GRASegment G : Fixed->Segments)
        LI->removeRange(G.Begin, G.End);
    GRAPhysReg R = Unions->decompose(LI->AssignedPhyReg);
    if (Unions->get(R).isInterfering(*LI))
      Unions->reserve(R);
    else if (!LI->Segments.empty())
      Unions->assign(*LI);
  }
  for (GRALiveInterval *LI : AllIntervals)
    enqueue(*LI, /*RelAddrBoost=*/true);
  for (GRALiveInterval *LI : AggIntervals)
    reserveAggregateGroup(*LI);
  preassignOutputPrefs();
  allocateUnhandled();
  assert(Unhandled.empty() && "unhandled set is not empty");
}

/// A slot whose value is always computed again costs no space in the frame.
void ZGPUGlobalRegAlloc::removeDeadSpillSlots() {
  MachineFrameInfo &Frame = MF->getFrameInfo();
  for (int Slot : SpillSlotSet)
    if (!ReferencedSpillSlotSet.count(Slot) && Frame.isSpillSlotObjectIndex(Slot))
      Frame.RemoveStackObject(Slot);
}

void ZGPUGlobalRegAlloc::releaseFunctionState() {
  Unions->clear();
  BlockOrder.clear();
  LoopInfos.clear();
  LoopInfoOfHeader.clear();
  Loop2BackEdges.clear();
  ForwardPredecessors.clear();
  BlockInfos.clear();
  InstrToSlot.clear();
  SlotIdxToInstr = decltype(SlotIdxToInstr)(); // the pass may stay, and these grow with the shader
  VRegToInterval = decltype(VRegToInterval)();
  AllIntervals = decltype(AllIntervals)();
  Calls.clear();
  HalfExtractions.clear();
  UniformPHIs.clear();
  UniformIntervals.clear();
  PhysRegIntervals.clear();
  for (IntervalList *List :
       {&AggIntervals, &FixedIntervals, &InputIntervals, &OutputIntervals, &AliasIntervals})
    List->clear();
  ExtendBlockMap.clear();
  LatencyWindowsOf.clear();
  LatencyWindowMap.clear();
  ClobberIntervals.clear();
  CallSlots.clear();
  HalfRegAliases.clear();
  Unhandled = {};
  HaveWaited.clear();
  PendingEvictions.clear();
  EvictionHistory.clear();
  PromisedRegs.fill(0);
  SpillSlotSet.clear();
  ReferencedSpillSlotSet.clear();
  RematInfos.clear();
  for (auto &Map : RematSlotMap)
    Map.clear();
  UGPRSpillMap.clear();
  GraphArena.Reset();
  Arena.DestroyAll();
}

MachineFunctionPass *createZGPUGlobalRegAlloc() { return new ZGPUGlobalRegAlloc(); }

static PassEntry<ZGPUGlobalRegAlloc> Entry("ZGPUGlobalRegAlloc", "Allocating registers");

} // namespace zgpu
