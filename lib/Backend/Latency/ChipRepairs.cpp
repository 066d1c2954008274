//===- ChipRepairs.cpp - What single chips get wrong ----------------------===//
//
// Each function is about one fault and does nothing on a chip that doesn't have it.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/ZGPUPostLatencyPass.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/SymbolInfo.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

// STATISTIC below files its counter under this name, so the definition has to come first.
#define DEBUG_TYPE "zgpu-post-latency"

using namespace llvm;

namespace zgpu {

STATISTIC(NumDummySamples, "Number of workaround applied for errata Loonplus140.");

// True if at least one of the bits in Syncs is set. Passing both kinds of wait asks for either of
// them, not for both together.
static bool hasSyncs(const MachineInstr &MI, uint64_t Syncs) {
  return ZGPUInstrInfo::getInstrModifiers(MI) & Syncs;
}

/// The instruction that runs after MI when MI is no branch, or null.
static MachineInstr *getNextInstr(MachineInstr &MI) {
  MachineBasicBlock *MBB = MI.getParent();
  if (auto Next = std::next(MachineBasicBlock::iterator(MI)); Next != MBB->end())
    return &*Next;
  // MI is the last of its block, so control falls through to the next one in layout order. Empty
  // blocks are skipped, since nothing runs in them. Null means that nothing follows in the
  // function.
  while ((MBB = MBB->getNextNode()))
    if (!MBB->empty())
      return &MBB->front();
  return nullptr;
}

//===----------------------------------------------------------------------===//
// The end of a shader
//===----------------------------------------------------------------------===//

/// Waves that have given registers away around barriers must end together.
void ZGPUPostLatencyPass::insertShareModeEndBarrier() {
  if (!TM->Waves.ShareMode)
    return;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB)
      if (MI.getOpcode() == ZGPU::END) {
        // Both new instructions go directly in front of the END, so their order is nop, BAR, END:
        // the waits on the nop are over before the barrier is reached.
        insertNopBefore(MI, 6, Mod::LongSync | Mod::ShortSync);
        BuildMI(MBB, MI, MI.getDebugLoc(), TII->get(ZGPU::BAR)).addImm(0);
      }
}

/// A binning shader that stores must have stored before it ends.
void ZGPUPostLatencyPass::insertBinningStoreFence() {
  if (!TM->getCompileOptions().EnableCBUAVWriteSWA ||
      (!M->getNamedMetadata(ModuleName::Binning) &&
       !M->getNamedMetadata(ModuleName::RenderSameAsBinning)))
    return;
  auto IsStore = [](const MachineInstr &MI) {
    // Only filled in because the query wants somewhere to put its answer. The value isn't used.
    unsigned Kind;
    return LDSTInstrInfo::isSTIB(MI) || LDSTInstrInfo::isGlobalStore(MI) ||
           (ZGPUInstrInfo::isAtomicWithAddrSpace(MI, Kind) &&
            ZGPUInstrInfo::isBufferMemoryInstruction(MI));
  };
  // Once set, this stays set for the blocks that follow in layout order, whether or not control
  // can get from the store to them. An END may therefore get a fence that its own path doesn't
  // need, but no END laid out behind a store is left out.
  bool HasStored = false;
  for (MachineBasicBlock &MBB : *MF) {
    HasStored = HasStored || any_of(MBB, IsStore);
    if (!HasStored || MBB.empty() || MBB.back().getOpcode() != ZGPU::END)
      continue;
    MachineInstr &End = MBB.back();
    // The fence comes first and the nop after it, so that the LongSync on the nop waits for the
    // fence before END is reached.
    BuildMI(MBB, End, End.getDebugLoc(), TII->get(ZGPU::FENCEg)).addImm(Mod::ComponentX);
    insertNopBefore(End, 0, Mod::ComponentX | Mod::LongSync);
  }
}

/// Fills vertex shaders up behind their end.
void ZGPUPostLatencyPass::padShortShader() {
  constexpr unsigned MinInstrs = 64;
  if (!hasFault(Workaround::PadShortShaders) ||
      getShaderLangFirstElement(M) != ShaderType::Vertex ||
      M->getNamedMetadata(ModuleName::Binning))
    return;
  MachineInstr *endPos = nullptr, *mergedShaderPos = nullptr;
  unsigned Count = 0;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      // One machine instruction can stand for several in the final code, or for none, so
      // instructions are not simply counted by one.
      Count += ZGPUInstrInfo::getNumISAInstrs(MI);
      // The last END and the last CHSH in layout order win, since later ones overwrite the
      // earlier.
      if (MI.getOpcode() == ZGPU::END)
        endPos = &MI;
      if (MI.getOpcode() == ZGPU::CHSH)
        mergedShaderPos = &MI;
    }
  assert((endPos || mergedShaderPos) && "endPos || mergedShaderPos");
  // A shader of 60 instructions gets four nops, one of 64 or more none. They go behind the CHSH if
  // there is one and behind the END otherwise.
  for (; Count < MinInstrs; ++Count) {
    MachineInstr *Padding = insertNopAfter(mergedShaderPos ? *mergedShaderPos : *endPos, 0, 0);
    if (!mergedShaderPos) // only terminators stand behind an END
      Padding->setDesc(TII->twin(ZGPU::NOP, MCID::Terminator));
  }
}

/// Loads of varyings must be over before the shader ends: each needs an (ss) on the way.
void ZGPUPostLatencyPass::syncLocalVaryingLoads() {
  if (!hasFault(Workaround::LDLVShortSync) || MF->back().empty() ||
      MF->back().back().getOpcode() != ZGPU::END)
    return;
  using Position = std::pair<MachineBasicBlock *, unsigned>; // block, index in it
  SmallVector<Position, 8> Loads, Waits;
  for (MachineBasicBlock &MBB : *MF) {
    unsigned Index = 0;
    for (const MachineInstr &MI : MBB) {
      // The (ss) of such a load, or of an END, is not entered as a wait, so it can't spare the
      // shader the nop at the end.
      if (LDSTInstrInfo::isLDLV(MI))
        Loads.push_back({&MBB, Index});
      else if (MI.getOpcode() != ZGPU::END && hasSyncs(MI, Mod::ShortSync))
        Waits.push_back({&MBB, Index});
      ++Index;
    }
  }

  MachineDominatorTree Dominators(*MF);
  auto IsCovered = [&](Position Load) {
    return any_of(Waits, [&](Position Wait) {
      // In one block the index decides: a load at 2 is covered by a wait at 5, but not by one at
      // 1, which was over before the load started.
      return Load.first == Wait.first ? Load.second <= Wait.second
                                      : Dominators.dominates(Load.first, Wait.first);
    });
  };
  // One nop in front of the last END does for all the loads together. A shader without such loads
  // counts as covered and is left alone.
  if (!all_of(Loads, IsCovered))
    insertNopBefore(MF->back().back(), 0, Mod::ComponentX | Mod::ShortSync);
}

/// A shader of nothing but initial instructions gets one of its own.
void ZGPUPostLatencyPass::padTrivialShaderEnd() {
  if (!hasFault(Workaround::TrivialShaderEndNop) || TM->Initial.ITexCount != 1 ||
      !hasOnlyInitialInstructions(*MF))
    return;
  // A driver that bypasses such shaders never runs them, and knows them by their single
  // instruction.
  const NamedMDNode *Outputs =
      const_cast<Module *>(M)->getOrInsertNamedMetadata(ModuleName::SymbolsOutput);
  // The lookup creates an empty list where there was none. That has no operands, so the shader is
  // then padded like any other.
  if (Outputs->getNumOperands() == 1) {
    ZGPUSymbolInfo Output;
    ZGPUSymbolInfo::readFromMDNode(Outputs->getOperand(0), Output);
    if (Output.Var && Output.Var->hasName() && !Output.getId() &&
        TM->getCompileOptions().EnableFastColorBypass)
      return;
  }
  for (MachineBasicBlock &MBB : *MF)
    if (auto End = find_if(MBB, [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::END; });
        End != MBB.end()) {
      // Only the first END in layout order gets a nop. The break leaves the loop over the blocks,
      // not just the search in this one.
      insertNopBefore(*End, 0, Mod::ComponentX);
      break;
    }
  // The flag belongs to the target machine, so the change is seen outside this pass. The early
  // returns above leave it as it was.
  TM->Initial.InitialInstrsOutOfStream = false;
}

//===----------------------------------------------------------------------===//
// Address registers and predicates
//===----------------------------------------------------------------------===//

void ZGPUPostLatencyPass::padRelativeAluAfterMova() {
  if (!hasFault(Workaround::RelativeAluAfterMovaNop))
    return;
  bool IsBehindMova = false;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      if (IsBehindMova && isClass(MI, ZGPU::ZIC_ALU3) && ZGPUInstrInfo::isRelativeAddressing(MI) &&
          hasSyncs(MI, Mod::ShortSync))
        insertNopBefore(MI, 0, 0);
      // Set after the test above, so that the test speaks of the instruction before MI. Any other
      // instruction in between clears it, while the border between two blocks does not.
      IsBehindMova = MI.getOpcode() == ZGPU::HIMOVAr;
    }
}

void ZGPUPostLatencyPass::padAddrRegMoveBeforeBranch() {
  // What follows the move is looked up across block borders, so a branch that opens the next block
  // counts as well.
  if (!hasFault(Workaround::MovaBeforeBranchNop))
    return;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB)
      if (ZGPUInstrInfo::isMoveToAddrReg(MI))
        if (const MachineInstr *Next = getNextInstr(MI))
          if (ZGPUInstrInfo::hasBranchModeFlags(*Next))
            insertNopAfter(MI, 0, Mod::ComponentX);
}

/// The end of predicated code must not be followed at once by a wait that is also a jump's target,
/// or by a waiting branch forward.
void ZGPUPostLatencyPass::padPredicationEnd() {
  if (!hasFault(Workaround::PredicationEndSyncNop))
    return;
  // Holds the blocks reached so far, the current one included. A jump to one of them goes backward
  // or stays in its block, and so is no branch forward.
  SmallPtrSet<const MachineBasicBlock *, 16> Seen;
  for (MachineBasicBlock &MBB : *MF) {
    if (!MBB.empty())
      Seen.insert(&MBB);
    for (MachineInstr &MI : MBB) {
      const MachineInstr *Next = MI.getOpcode() == ZGPU::PREDE ? getNextInstr(MI) : nullptr;
      // Without a wait on the next instruction there is nothing to separate. Either kind of wait
      // is enough.
      if (!Next || !hasSyncs(*Next, Mod::LongSync | Mod::ShortSync))
        continue;
      const bool IsBranch =
          FLOWInstrInfo::isBranch(*Next) && Next->getOpcode() != ZGPU::SHPS &&
          !(FLOWInstrInfo::isJump(*Next) && Seen.count(FLOWInstrInfo::getBranchTargetMBB(*Next)));
      // The two cases are independent: a backward jump, or a SHPS, is no branch in the sense above
      // but still gets the nop if it is marked as a jump's target. The nop carries no flags, so it
      // is not a wait itself.
      if (IsBranch || ZGPUInstrInfo::getInstrModifiers(*Next) & Mod::Jump)
        insertNopAfter(MI, 0, 0);
    }
  }
}

//===----------------------------------------------------------------------===//
// Memory
//===----------------------------------------------------------------------===//

void ZGPUPostLatencyPass::limitOutstandingMemoryAccesses() {
  if (!hasFault(Workaround::LimitOutstandingMemoryAccesses))
    return;
  const unsigned Limit = getChipValue(ChipValue::MaxOutstandingMemoryAccesses);
  // Runs on from block to block in layout order and is not reset at their borders.
  unsigned Outstanding = 0;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB) {
      // With a limit of 4, the fourth access since the last wait gets a nop with a LongSync behind
      // it. The loop comes to that nop next and clears the count here, which is why no reset is
      // needed where it is inserted.
      if (hasSyncs(MI, Mod::LongSync))
        Outstanding = 0;
      else if (ZGPUInstrInfo::isNonLocalMemoryAccess(&MI) && ++Outstanding == Limit)
        insertNopAfter(MI, 0, Mod::LongSync);
    }
}

void ZGPUPostLatencyPass::syncAfterGenericStores() {
  // Each store gets its nop, even if the instruction behind it waits already. The loop then visits
  // the nop, which is no store, and goes on.
  if (!hasFault(Workaround::GenericStoreShortSync))
    return;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : MBB)
      if (LDSTInstrInfo::isGenericStore(MI))
        insertNopAfter(MI, 0, Mod::ShortSync);
}

void ZGPUPostLatencyPass::checkNoBack2BackAVGS() {
  // This only checks and changes nothing. Where assertions are compiled out, it has no effect at
  // all.
  if (!hasFault(Workaround::Back2BackAVGSCheck))
    return;
  for (const MachineBasicBlock &MBB : *MF)
    assert(std::adjacent_find(MBB.begin(), MBB.end(),
                              [](const MachineInstr &A, const MachineInstr &B) {
                                return A.getOpcode() == ZGPU::AVGS && B.getOpcode() == ZGPU::AVGS;
                              }) == MBB.end() &&
           "Back2Back AVGS exist");
}

//===----------------------------------------------------------------------===//
// Preamble
//===----------------------------------------------------------------------===//

/// The last store of each run of shared-constant stores is repeated with a single constant.
void ZGPUPostLatencyPass::repeatLastPreambleStoreSc() {
  if (!hasFault(Workaround::RepeatLastPreambleStoreSc))
    return;
  // The stores are collected first and copied afterwards. A copy made during the walk would itself
  // be met as a store and lengthen the run.
  SmallVector<MachineInstr *, 4> LastStores;
  MachineInstr *Store = nullptr;
  for (MachineBasicBlock &MBB : *MF) {
    if (!isInPreamble(MBB))
      break;
    for (MachineInstr &MI : MBB) {
      const bool IsStore = LDSTInstrInfo::isSTOREsc(MI);
      // A run is closed by the first other instruction behind it. For store, store, add, store,
      // end, the second and the third store are noted. Store is kept over block borders, so a run
      // may reach from one block into the next.
      if (Store && !IsStore)
        LastStores.push_back(Store);
      Store = IsStore ? &MI : nullptr;
    }
  }
  for (MachineInstr *Last : LastStores) {
    MachineInstr &Copy = TII->duplicate(*Last->getParent(), std::next(Iterator(Last)), *Last);
    const unsigned Count = ZGPUInstrInfo::getPenultimateOperandImm(Copy);
    ZGPUInstrInfo::setPenultimateOperandImm(Copy, 1);
    // With a count of 4, operands 1 to 3 become null registers and operand 0 keeps its own, which
    // matches the count of one set above.
    for (unsigned I = 1; I < Count; ++I)
      Copy.getOperand(I).setReg(ZGPU::HW_NULL0);
  }
}

void ZGPUPostLatencyPass::syncPreambleEndForLargeConstStore() {
  if (!hasFault(Workaround::LargeConstStorePreambleSync) ||
      !TM->getCompileOptions().EnableEarlyPreamble)
    return;
  // Without a record there may be any number.
  const NamedMDNode *Used = M->getNamedMetadata(ModuleName::ConstantStoreUsed);
  if (Used && Used->getNumOperands()) {
    constexpr uint32_t BytesPerConstant = 16, MaxBytes = 4096;
    auto *Constants = mdconst::extract<ConstantInt>(Used->getOperand(0)->getOperand(0));
    // 256 constants make 4096 bytes and need no wait, 257 make 4112 and do. An empty list is
    // treated like a missing one.
    if (uint32_t(Constants->getZExtValue()) * BytesPerConstant <= MaxBytes)
      return;
  }
  for (MachineBasicBlock &MBB : *MF) {
    // The preamble's blocks come first, so the first block outside it ends the search.
    if (!isInPreamble(MBB))
      return;
    if (!MBB.empty() && MBB.back().getOpcode() == ZGPU::SHPE) {
      insertNopBefore(MBB.back(), 0, Mod::ComponentX | Mod::LongSync);
      return;
    }
  }
}

/// Constants that a preamble loads into uniform registers must be there at its end. The wait goes
/// into the last instruction behind the load.
void ZGPUPostLatencyPass::syncLDCAUBeforeSHPE() {
  if (!hasFault(Workaround::LDCAUPreambleEndSync) || !TM->getCompileOptions().EnableEarlyPreamble)
    return;
  for (MachineBasicBlock &MBB : *MF) {
    if (!isInPreamble(MBB))
      return;
    if (MBB.empty() || MBB.back().getOpcode() != ZGPU::SHPE)
      continue;
    MachineInstr &End = MBB.back();
    MachineInstr *Target = nullptr;
    // Walks backward from the instruction in front of SHPE, so what has been seen already runs
    // later than MI.
    for (MachineInstr &MI : make_range(std::next(MBB.rbegin()), MBB.rend())) {
      const bool HasOperands = ZGPUInstrInfo::getNumExplicitOpsWithoutMods(MI);
      // This instruction waits behind every load that is still to be met, so nothing has to be
      // added. A wait on an instruction without operands, such as a nop, doesn't count.
      if (HasOperands && hasSyncs(MI, Mod::LongSync))
        return;
      if (isFamily(MI, ZGPU::Family::LDCAU) && MI.getOperand(0).getReg() != ZGPU::HW_R63) {
        // No instruction with operands stands between the load and the end, so a nop is made to
        // carry the wait.
        if (!Target)
          Target = insertNopBefore(End, 0, Mod::ComponentX);
        // The flags that the instruction has are kept and the wait is added to them.
        ZGPUInstrInfo::setInstrModifiers(*Target,
                                         ZGPUInstrInfo::getInstrModifiers(*Target) | Mod::LongSync);
        // The load nearest to the end is enough: a wait behind it is behind the earlier ones as
        // well.
        return;
      }
      // Set once, so it stays the instruction closest to the end. It comes after the test for a
      // load, because a load can't carry the wait for itself.
      if (HasOperands && !Target)
        Target = &MI;
    }
  }
}

/// When the first alias and the first texture are in different groups of 16 instructions, a sample
/// that is never reached stands behind the preamble.
void ZGPUPostLatencyPass::insertDummySampleAfterPreamble() {
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE) ||
      !hasFault(Workaround::DummySampleAfterPreamble))
    return;
  constexpr unsigned GroupSize = 16;
  std::optional<unsigned> FirstAlias, FirstTexture;
  unsigned Index = 0;
  for (const MachineBasicBlock &MBB : *MF)
    for (const MachineInstr &MI : MBB) {
      if (!FirstAlias && MI.getOpcode() == ZGPU::ALIAS)
        FirstAlias = Index;
      if (!FirstTexture && ZGPUInstrInfo::isTextureInstruction(MI))
        FirstTexture = Index;
      ++Index;
    }
  // An alias at 14 and a texture at 17 are in groups 0 and 1 and need the sample. At 14 and 15
  // they share group 0. A texture ahead of the first alias needs nothing either.
  if (!FirstAlias || !FirstTexture || *FirstTexture < *FirstAlias ||
      *FirstTexture / GroupSize == *FirstAlias / GroupSize)
    return;

  MachineBasicBlock *Shader = getFirstBlockAfterPreamble(*MF);
  MachineBasicBlock *Jump = MF->CreateMachineBasicBlock(), *Sample = MF->CreateMachineBasicBlock();
  for (MachineBasicBlock *New : {Jump, Sample}) {
    // Both go in front of Shader, which gives the order preamble, Jump, Sample, Shader. The jump
    // leads around the sample, and no block names Sample as its successor.
    MF->insert(Shader->getIterator(), New);
    New->addSuccessorWithoutProb(Shader);
  }
  // The jump now runs before the shader's first instruction, so it takes over that one's modifiers
  // and with them its waits.
  const uint64_t Mods = Shader->empty() ? 0 : ZGPUInstrInfo::getInstrModifiers(Shader->front());
  const DebugLoc Loc = Shader->empty() ? DebugLoc() : Shader->front().getDebugLoc();
  BuildMI(Jump, Loc, TII->get(ZGPU::JUMP)).addMBB(Shader).addImm(Mods);
  auto Fetch = BuildMI(Sample, Loc, TII->get(ZGPU::FSAMiA1), ZGPU::HW_R63);
  for (unsigned I = 0; I != 3; ++I)
    Fetch.addReg(ZGPU::HW_NULL0, RegState::Define);
  // The undef mark tells LLVM that the value doesn't matter, so these reads need no earlier
  // definition of the register.
  for (unsigned I = 0; I != 9; ++I)
    Fetch.addReg(ZGPU::UR0_a, RegState::Undef);
  for (unsigned I = 0; I != 6; ++I)
    Fetch.addImm(0);
  Fetch.addImm(-1).addImm(Mods);
  // All marks were set before there was this jump.
  MachineBasicBlock *Target = Shader;
  // The jump may lead to an empty block. The mark then goes on the first instruction behind it,
  // which is where control really arrives, or nowhere if there is none.
  while (Target && Target->empty())
    Target = Target->getNextNode();
  if (Target)
    ZGPUInstrInfo::setJumpFlag(Target->front());
  ++NumDummySamples;
}

} // namespace zgpu
