//===- Barriers.cpp - Barriers, memory fences, sleep ----------------------===//
//
// A barrier lets the waves of a work group wait for one another. What they have
// written must be visible behind it, so fences stand before the barrier, one for each
// kind of memory that the shader names:
//
//   barrier(local | global)   =>   FENCEl   FENCEg   BAR
//
// Where the work group's local memory is too large for the chip, it lies in global
// memory, and its fences and barriers are global ones.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Which instruction
//===----------------------------------------------------------------------===//

namespace {

struct SyncOpcodes {
  unsigned Global, Local, Both;

  unsigned get(unsigned Flags, bool LocalIsGlobal) const {
    return Flags == GlobalFence || LocalIsGlobal ? Global : Flags == LocalFence ? Local : Both;
  }
};

} // namespace

static constexpr SyncOpcodes BarrierOpcodes = {ZGPU::BARg, ZGPU::BARl, ZGPU::BAR};
static constexpr SyncOpcodes FenceOpcodes = {ZGPU::FENCEg, ZGPU::FENCEl, ZGPU::FENCE};
static constexpr SyncOpcodes ReadFenceOpcodes = {ZGPU::FENCEgr, ZGPU::FENCElr, ZGPU::FENCEr};
static constexpr SyncOpcodes WriteFenceOpcodes = {ZGPU::FENCEgw, ZGPU::FENCElw, ZGPU::FENCEw};

static unsigned getSleepOpcode(unsigned Cycles) {
  constexpr unsigned MaxShort = 32, MaxLong = 512;
  assert(Cycles <= MaxLong && "Sleep cycles should be no greater than 512.");
  return Cycles <= MaxShort ? ZGPU::SLEEPs : ZGPU::SLEEPl;
}

//===----------------------------------------------------------------------===//
// What stands around a barrier
//===----------------------------------------------------------------------===//

/// In graphics pipelines the barrier itself takes care of what the scope doesn't ask for.
static void emitBarrierFences(ZGPUFastISel &S, unsigned Flags, MemoryScope Scope, bool IsCompute) {
  auto Emit = [&](unsigned Opcode) { S.emit(Opcode).addImm(Mod::ComponentX); };
  if ((Flags & LocalFence) && IsCompute)
    Emit(ZGPU::FENCEl);
  else if (Flags & LocalFence)
    S.emit(ZGPU::NOP).addImm(0).addImm(Mod::ComponentX | Mod::ShortSync);
  if ((Flags & GlobalFence) && IsCompute)
    Emit(ZGPU::FENCEg);
  else if ((Flags & GlobalFence) && Scope == MemoryScope::Device)
    Emit(ZGPU::FENCEggpu);
  if ((Flags & ImageFence) && IsCompute)
    Emit(ZGPU::FENCEg);
}

/// Other devices read global memory past our caches.
static void emitSystemScopeFlush(ZGPUFastISel &S, unsigned Flags, MemoryScope Scope) {
  if (Flags == GlobalFence && Scope == MemoryScope::AllSVMDevices)
    S.emit(ZGPU::DCFLUshr).addImm(Mod::ComponentX);
}

bool ZGPUHandleSyncIntrinsic(ZGPUFastISel &S, const CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  const Function *F = S.FuncInfo.Fn;
  const bool LocalIsGlobal = S.ZTM.Functions.isLocalMemoryInGlobal(*F);
  S.ZTM.getCompileOptions().SingleBlockShader = false;
  auto *Operand = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  assert(Operand && "Constant expected as operand for barrier intrinsic");
  const unsigned Flags = Operand->getZExtValue();
  auto *ScopeOperand = Call.arg_size() > 1 ? dyn_cast<ConstantInt>(Call.getArgOperand(1)) : nullptr;
  const MemoryScope Scope =
      ScopeOperand ? MemoryScope(ScopeOperand->getZExtValue()) : MemoryScope::SingleThread;

  unsigned Opcode = 0;
  bool IsBarrier = false;
  switch (ID) {
  case Intrinsic::zgpu_sleep:
    Opcode = getSleepOpcode(Flags);
    break;
  case Intrinsic::tessaly_mem_fence:
    Opcode = FenceOpcodes.get(Flags, LocalIsGlobal);
    break;
  case Intrinsic::tessaly_read_mem_fence:
    Opcode = ReadFenceOpcodes.get(Flags, LocalIsGlobal);
    break;
  case Intrinsic::tessaly_write_mem_fence:
    Opcode = WriteFenceOpcodes.get(Flags, LocalIsGlobal);
    break;
  case Intrinsic::zgpu_sub_group_barrier: // a wave is always together
    assert(ScopeOperand && "mem scope not costant in sub_group_barrier");
    if (!(Flags & LocalFence))
      emitOrder(S);
    break;
  case Intrinsic::zgpu_work_group_barrier:
    assert(ScopeOperand && "mem scope not costant in work_group_barrier");
    [[fallthrough]];
  case Intrinsic::tessaly_barrier:
    IsBarrier = true;
    Opcode = BarrierOpcodes.get(Flags, LocalIsGlobal);
    S.ZTM.Facts.HasBarrier = true;
    S.ZTM.Functions.setFunctionAttribute(F, FuncHasBarrier, 0);
    break;
  default:
    assert(false && "Unknown sync intrinsic");
  }

  const bool IsCompute = IsBarrier && S.StageCode == ShaderType::Compute;
  if (Flags == LocalFence && LocalIsGlobal)
    emitBarrierFences(S, GlobalFence, MemoryScope::Device, IsCompute);
  if (Scope != MemoryScope::SingleThread || IsCompute)
    emitBarrierFences(S, Flags, Scope, IsCompute);
  if (Opcode)
    emitFence(S, needsSyncForGlobalFence(Call), ID, Opcode,
              /*Split=*/!IsBarrier && ID != Intrinsic::zgpu_sleep, Flags);
  emitSystemScopeFlush(S, Flags, Scope);
  return true;
}

} // namespace zgpu
