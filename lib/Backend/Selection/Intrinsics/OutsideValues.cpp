//===- OutsideValues.cpp - What a shader asks its surroundings ------------===//
//
//   get.cycle                  the clock of the shader processor
//   get.profile.buffer.base    where an instrumented shader counts
//   get.tensor.height          the height of an image argument, which follows it in the constants
//   rs.get, set.local.rand.seed  the random seed of a script, a global in registers
//   opencl.prefetch            memory that will be read soon
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUKernelArgInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/Support/Debug.h"

using namespace llvm;

namespace zgpu {

// Turns requests for the clock, the profile buffer, an image height, the random seed and
// prefetching into short instruction sequences. The handlers for the height and the seed return
// false when the argument's record or the seed's registers can't be found. The profile handler
// leaves its marker, the load behind the address and the component in S; ZGPUHandlePromotedLdc
// compares its call with that load and rewrites the marker's two registers. The marker must
// therefore exist before the load is handled.
bool ZGPUHandleGetCycle(ZGPUFastISel &S, const CallInst &Call) {
  const EVT VT = S.getLegalVT(Call.getType());
  if (VT != MVT::i32 && VT != MVT::v2i32) {
    dbgs() << Call << '\n';
    assert(false && "Unhandled getcycle return type");
  }
  const unsigned Count = getNumRegComponents(VT);
  const Register Dst = S.getRegForValue(&Call);
  // The clock instruction defines a group of its own, hinted to stay together, and moves then copy
  // it into the result's registers.
  const Register Clock = S.createResultRegs(&ZGPU::UGPRCRegClass, Count, ZGPURI::RegMustVec);
  InstrBuilder MIB = S.emit(Count == 1 ? ZGPU::GETCYCLE32 : ZGPU::GETCYCLE64);
  for (unsigned C = 0; C != Count; ++C)
    MIB.addReg(Clock + C, RegState::Define);
  MIB.addImm(Mod::ComponentX);
  for (unsigned C = 0; C != Count; ++C)
    S.buildInstr_r(ZGPU::IMOVrr, Dst + C, Register(Clock + C));
  return true;
}

/// When the address turns out to be in constant registers, the marker names those.
bool ZGPUHandleProfileBufferBase(ZGPUFastISel &S, const CallInst &Call) {
  const Value *Address = Call.getArgOperand(0);
  assert(S.getNumRegsForValue(Address) >= 2 && "the profile buffer has an address of 64 bits");
  // Reset for each marker, so that a call without metadata doesn't inherit the component of an
  // earlier one.
  S.ProfileBufferComponent = 0;
  if (const MDNode *Place = Call.getMetadata(ModuleName::ShaderProfilerBufferBaseLdc))
    S.ProfileBufferComponent = getIntOperand(Place, 0).value_or(0);
  const Register Reg = S.getRegForValue(Address) + S.ProfileBufferComponent;
  while (auto *Cast = dyn_cast<BitCastInst>(Address))
    Address = Cast->getOperand(0);
  // Null when the address is no instruction, and then no load can match it later.
  S.ProfileBufferBase = dyn_cast<Instruction>(Address);
  S.ProfileBufferMarker =
      S.emit(ZGPU::PROFILE_BUFFER_BASE_PTR).addReg(Reg).addReg(Reg + 1).addImm(0);
  return true;
}

bool ZGPUHandleTensorHeight(ZGPUFastISel &S, const CallInst &Call) {
  // The search for the argument behind the pointer is limited to six steps. A longer chain ends at
  // a value that is no Argument, which the assertion rejects.
  constexpr unsigned MaxLookup = 6;
  auto *defArg = dyn_cast<Argument>(getUnderlyingObject(Call.getArgOperand(0), MaxLookup));
  assert(defArg);
  ZGPUKernelArgInfo Info;
  if (!S.MF->getInfo<ZGPUMachineFunctionInfo>()->getKernelArgInfoByName(defArg->getName(), Info) ||
      Info.secondInfo == ZGPUKernelArgInfo().secondInfo)
    return false;
  const EVT VT = S.getLegalVT(Call.getType());
  S.buildInstr_r(S.TII.getMoveOpcodeForVT(VT), S.getRegForValue(&Call),
                 Register(ZGPU::constFull(Info.secondInfo)), 0);
  return true;
}

bool ZGPUHandleRandSeed(ZGPUFastISel &S, const CallInst &Call) {
  const GlobalVariable *Seed =
      Call.getModule()->getGlobalVariable("__tessaly_rs_local_rand_seed", /*AllowInternal=*/true);
  ZGPUSymbolRegInfo Symbol;
  if (!Seed || !S.ZTM.Symbols.getSymbolRegByValue(Seed, Symbol))
    return false;
  const bool IsRead = getIntrinsicID(&Call) == Intrinsic::rs_get_local_rand_seed;
  if (IsRead)
    S.emitCopy(S.getRegForValue(&Call), Symbol.vreg);
  else
    S.emitCopy(Symbol.vreg, S.getRegForValue(Call.getArgOperand(0)));
  return true;
}

/// How much is read must be known now.
bool ZGPUHandlePrefetch(ZGPUFastISel &S, const CallInst &Call, bool) {
  constexpr uint64_t MaxBytes = 128;
  const Value *Pointer = Call.getArgOperand(0);
  if (auto *Count = dyn_cast<ConstantInt>(Call.getArgOperand(1))) {
    Type *Element = cast<PointerType>(Pointer->getType())->getNonOpaquePointerElementType();
    // The count is limited to 128 before the product, the product again below. Four elements of 16
    // bytes give 64, a hundred give 1600 and are cut to 128, and a count of 0 still asks for 1
    // byte.
    const uint64_t Bytes =
        S.DL.getTypeAllocSize(Element).getFixedSize() * Count->getValue().getLimitedValue(MaxBytes);
    const Register Address = getValueGroup(S, Pointer);
    InstrBuilder MIB = S.emit(ZGPU::PREFETCH)
                           .addReg(Address)
                           .addImm(0)
                           .addImm(std::clamp<uint64_t>(Bytes, 1, MaxBytes))
                           .addImm(0);
    if (S.getNumRegsForValue(Pointer) > 1) // the instruction names only the low word
      MIB.addReg(Address + 1, RegState::Implicit);
  }
  // Emitted in either case, even when the count is no constant and the prefetch itself is left
  // out.
  emitStoreExclusiveWorkaroundFence(S);
  return true;
}

} // namespace zgpu
