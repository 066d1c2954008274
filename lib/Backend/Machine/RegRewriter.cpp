#include "Backend/Machine/Passes.h"
#include "Backend/Machine/PhysRegLiveness.h"
#include "Backend/Machine/PreRAVerifier.h"
#include "Backend/Machine/ZGPURegRewriter.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

bool ZGPURegRewriter::runOnMachineFunction(MachineFunction &Function) {
  if (VerifyMIR)
    verifyPreRAMIR(Function, ChecksOfRewrittenCode);
  const KeptLoops Kept(*this, Function);
  start(Function);
  reserveTemporary();
  lowerRegisterNumbers();
  removeRedundantMoves(*MF);
  if (HasStackSlots && !(IsForeign && Opts->RegAllocKind == GlobalAllocator) &&
      TM->Waves.getRegFileMode() != RegFile_Merged)
    clusterPrivateAccesses(*MF);

  // Rewriting may cut a block in two; the second part comes next.
  const unsigned NumBlocks = MF->size();
  // What they become names registers that may hold nothing yet.
  const bool HasInserts =
      any_of(*MF, [](MachineBasicBlock &MBB) { return any_of(MBB, ZGPUInstrInfo::isInsert); });
  for (MachineBasicBlock &MBB : *MF)
    rewriteBlock(MBB);
  if (AddressLostReader)
    removeUnreadAddresses();
  for (MachineBasicBlock &MBB : *MF)
    if (MBB.isReturnBlock())
      ExitBlock = &MBB;

  if (!IsFixedMode)
    handleMovsToOregs();
  else if (!IsForeign)
    releaseFixedOutputs();
  endInfiniteLoop();
  if (TempUsed)
    initializeTemporary();

  if ((MF->size() != NumBlocks || TempUsed || HasInserts) && MRI->tracksLiveness())
    recomputeLiveIns(*MF);

  MRI->clearVirtRegs();
  Nodes.Reset();
  Scavenger.reset();
  Kept.update();
  return true;
}

void ZGPURegRewriter::start(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  TM = &getTargetMachine(*MF);
  TRI = TM->getRegisterInfo();
  TII = TM->getInstrInfo();
  Opts = &TM->getCompileOptions();
  std::tie(FGPRC, HGPRC) = ZGPURegisterInfo::getRFModeSpecificGPRC(*TM);
  SymbolStores.clear();
  OutputMoves.clear();
  PredSpillSlotMap.clear();
  ExitBlock = nullptr;
  ScavengedBlock = nullptr;
  ReservedTemp = Register();
  TempUsed = TempIsFull = AddressLostReader = false;
  NeedsHalfTemp = !MRI->reg_nodbg_empty(ZGPU::HW_TREG16);
  HasStackSlots = MF->getSubtarget().getFrameLowering()->needsFrameIndexResolution(*MF);
  IsFixedMode = Opts->GraphicsKindShader;
  IsForeign = isForeignModule(MF->getFunction().getParent());
}

/// Predicates that don't fit into their registers become bits of a register that nobody else needs.
/// A barrier or a call can lose that register, so functions with calls, or with registers that are
/// saved around barriers, have none.
void ZGPURegRewriter::reserveTemporary() {
  if ((!HasStackSlots && !Opts->DisableReserveHalfRegister) ||
      MF->getInfo<ZGPUMachineFunctionInfo>()->HasBarrierSaves ||
      any_of(*MF, [](const MachineBasicBlock &MBB) {
        return any_of(MBB, [](const MachineInstr &MI) { return MI.isCall(); });
      }))
    return;
  bool IsMerged = TM->Waves.getRegFileMode() == RegFile_Merged;
  unsigned Needed = 2; // one will be HW_TREG16 itself
  std::vector<uint32_t> Free;
  TRI->findFreeRegsWithinBudget(Free, *MF, HGPRC, Needed, IsMerged);
  if (Free.empty() && Opts->DisableReserveHalfRegister) {
    TempIsFull = true;
    TRI->findFreeRegsWithinBudget(Free, *MF, FGPRC, Needed = 1, IsMerged);
  }
  if (Free.size() >= Needed)
    ReservedTemp = Free.front();
}

/// Instructions that want the number of a register learn it now.
void ZGPURegRewriter::lowerRegisterNumbers() {
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      unsigned Opcode = MI.getOpcode();
      if (Opcode == ZGPU::CREATE_REGi || Opcode == ZGPU::CREATE_REGr) {
        const MachineOperand &Initial = MI.getOperand(1);
        Register Dst = MI.getOperand(0).getReg();
        if (!Initial.isReg() || Initial.getReg() != Dst)
          TII->buildHWRegMove(MBB, MI, Dst, Initial, MI.getOperand(2).getImm());
        MI.eraseFromParent();
      } else if (Opcode == ZGPU::PLACEHOLDER) {
        MI.eraseFromParent();
      } else if (LDSTInstrInfo::isLDIB_BLK_GPR(MI)) {
        Register First = MI.getOperand(MI.getNumExplicitOperands()).getReg();
        const RegClass *RC = TRI->getPhysRegClass(First);
        assert(RC == FGPRC || RC == HGPRC);
        build(MI, ZGPU::IMOVri, MI.getOperand(0).getReg())
            .addImm(First - RC->getRegister(0))
            .addImm(Mod::ComponentX);
      }
    }
}

/// The last reader of a0 unlocks it, so a write that nobody reads would leave it locked. The
/// readers of a write always stand behind it, and in front of the next one.
void ZGPURegRewriter::removeUnreadAddresses() {
  MachineInstr *Unread = nullptr;
  auto Remove = [&] {
    if (Unread)
      Unread->eraseFromParent();
    Unread = nullptr;
  };
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      if (MI.readsRegister(ZGPU::HW_A0))
        Unread = nullptr;
      if (!ZGPUInstrInfo::isMoveToAddrReg(MI))
        continue;
      Remove();
      Unread = &MI;
    }
  Remove();
}

/// The encoder wants an end, also behind a loop that never stops.
void ZGPURegRewriter::endInfiniteLoop() {
  MachineBasicBlock &Last = MF->back();
  if (!TM->Facts.HasInfiniteLoop || (!Last.empty() && Last.back().getOpcode() == ZGPU::END))
    return;
  // Nothing may stand behind a branch.
  MachineBasicBlock *End = &Last;
  if (Last.getFirstTerminator() != Last.end()) {
    End = MF->CreateMachineBasicBlock(Last.getBasicBlock());
    MF->push_back(End);
  }
  DebugLoc Loc = Last.empty() ? DebugLoc() : Last.back().getDebugLoc();
  BuildMI(End, Loc, TII->get(ZGPU::END)).addImm(0);
}

void ZGPURegRewriter::initializeTemporary() {
  auto Begin = getFirstBlockAfterPreamble(*MF)->getIterator();
  auto Entry =
      std::find_if(Begin, MF->end(), [](const MachineBasicBlock &B) { return !B.empty(); });
  assert(Entry != MF->end() && "MainShaderEntryBlock null in runOnMachineFunction");
  buildMoveImm(Entry->front(), ReservedTemp, 0);
  for (auto [Slot, Bit] : PredSpillSlotMap)
    MF->getFrameInfo().RemoveStackObject(Slot);
}

char ZGPURegRewriter::ID = 0;

static PassEntry<ZGPURegRewriter> Entry("zgpu-reg-rewriter", "Register Rewrite for ZGPU ");

FunctionPass *createZGPURegRewriterPass() { return new ZGPURegRewriter; }

} // namespace zgpu
