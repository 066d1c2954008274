//===- ZGPURegisterInfoReserved.cpp - Reserved and preserved registers ----===//
//
// Which registers a function may not allocate, and which ones keep their values across a call. The
// latter depend on how many registers the callee returns its result in.
//
//===----------------------------------------------------------------------===//

#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPURegisterInfo.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ValueTypes.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/MadeOnce.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/TargetLowering.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

static const ZGPUTargetMachine &getTM(const MachineFunction &MF) { return getTargetMachine(MF); }

//===----------------------------------------------------------------------===//
// Reserved registers
//===----------------------------------------------------------------------===//

BitVector ZGPURegisterInfo::computeReservedRegs(const MachineFunction &MF,
                                                bool SkipFunctionList) const {
  const ZGPUTargetMachine &TM = getTM(MF);
  BitVector Reserved(getNumRegs());
  auto Reserve = [&](Register First, unsigned Count = 1) {
    for (unsigned I = 0; I != Count; ++I) {
      const Register Reg = First + I;
      Reserved.set(TM.Waves.getRegFileMode() == RegFile_NotDecided
                       ? Reg
                       : getRegForRegFileMode(Reg, TM, false));
    }
  };

  if (!SkipFunctionList)
    for (uint32_t Reg : FunctionReservedRegs.lookup(&MF))
      Reserve(Reg);

  // With several functions, the work item's IDs stay where all of them look for them.
  const unsigned Stage = getShaderLangFirstElement(MF.getFunction().getParent());
  const bool IsCompute = Stage == ShaderType::Compute || Stage == ShaderType::RayTracing;
  const bool KeepsIDs =
      TM.Functions.CallGraphMultiFunc && (IsCompute || MF.getName() != ModuleName::Main);
  if (KeepsIDs)
    Reserve(ZGPU::R0_a, 3);
  if (TM.Facts.NeedsLocalLinearId && (KeepsIDs || IsCompute))
    Reserve(ZGPU::R1_a);
  if (IsCompute) {
    Reserve(ZGPU::UR0_a, 3);
    Reserve(ZGPU::UR3_a, 4);
    Reserve(ZGPU::UR4_a, 2);
  }
  if (TM.Functions.CallReturnReg && getEquivalentGPR(TM.Functions.CallReturnReg) == ZGPU::R0_d)
    Reserve(ZGPU::R0_d);
  if (TM.getCompileOptions().ShaderProfileFlags)
    Reserve(ZGPU::UR1_a, 3);
  return Reserved;
}

/// LLVM takes unread writes of other physical registers for dead, so the special registers and the
/// constant file are reserved as well.
BitVector ZGPURegisterInfo::getReservedRegs(const MachineFunction &MF) const {
  BitVector Listed = computeReservedRegs(MF, false), Reserved(getNumRegs());
  for (unsigned Reg : Listed.set_bits())
    for (MCRegAliasIterator Alias(Reg, this, /*IncludeSelf=*/true); Alias.isValid(); ++Alias)
      Reserved.set(*Alias);
  for (const RegClass *RC : {&ZGPU::HWRCRegClass, &ZGPU::FullPWCCRegClass, &ZGPU::HalfPWCCRegClass})
    for (MCPhysReg Reg : *RC)
      Reserved.set(Reg);
  for (unsigned Reg = ZGPU::C0_a; Reg <= ZGPU::C0_d; ++Reg)
    Reserved.set(Reg);
  for (unsigned Reg = ZGPU::HC0_a; Reg <= ZGPU::HC0_d; ++Reg)
    Reserved.set(Reg);
  Reserved.set(ZGPU::CONST_FULL0, ZGPU::NUM_TARGET_REGS);
  return Reserved;
}

//===----------------------------------------------------------------------===//
// Calls
//===----------------------------------------------------------------------===//

namespace {

constexpr unsigned MaxReturnElements = 32;

/// The registers that a call preserves, for each number of registers that the callee returns.
struct PreservedRegs {
  std::vector<MCPhysReg> Lists[MaxReturnElements + 1]; ///< ended by 0
  std::vector<uint32_t> Masks[MaxReturnElements + 1];

  explicit PreservedRegs(bool IsMerged) {
    for (unsigned N = 0; N <= MaxReturnElements; ++N) {
      Lists[N] = IsMerged ? listMerged(N) : listSeparate(N);
      // Masks of 22 and 23 returned registers are those of 24.
      const unsigned MaskN = IsMerged && (N == 22 || N == 23) ? 24 : N;
      Masks[N] = getMask(IsMerged ? listMerged(MaskN) : listSeparate(MaskN));
    }
  }

  /// The constant file behind the listed registers never changes.
  static std::vector<uint32_t> getMask(const std::vector<MCPhysReg> &List) {
    std::vector<uint32_t> Mask(MachineOperand::getRegMaskSize(ZGPU::NUM_TARGET_REGS));
    auto Set = [&](unsigned Reg) { Mask[Reg / 32] |= 1u << Reg % 32; };
    for (MCPhysReg Reg : makeArrayRef(List).drop_back())
      Set(Reg);
    for (unsigned Reg = ZGPU::NUM_TABLE_REGS; Reg != 32 * Mask.size(); ++Reg)
      Set(Reg);
    return Mask;
  }

private:
  /// Full registers from one component on, then half registers from another one on.
  static std::vector<MCPhysReg> listMerged(unsigned N) {
    const unsigned First = N < 8 ? 15 : N + 8;
    std::vector<MCPhysReg> List;
    for (unsigned Reg = ZGPU::R0_a + First; Reg <= ZGPU::R47_d; ++Reg)
      List.push_back(Reg);
    for (unsigned Reg = ZGPU::HR0_a + 2 * First; Reg <= ZGPU::HR47_d; ++Reg)
      List.push_back(Reg);
    List.push_back(0);
    return List;
  }

  /// Full and half registers alternate up to DP_HR3_d, then the rest follows.
  static std::vector<MCPhysReg> listSeparate(unsigned N) {
    unsigned Full = ZGPU::DP_R0_a + (N < 8 ? 12 : N + 5);
    unsigned Half = ZGPU::DP_HR0_a + (N < 9 ? 8 : std::min(N, 16u));
    std::vector<MCPhysReg> List;
    while (Half <= ZGPU::DP_HR3_d) {
      List.push_back(Full++);
      List.push_back(Half++);
    }
    while (Full <= ZGPU::DP_R47_d)
      List.push_back(Full++);
    while (Half <= ZGPU::DP_HR47_d)
      List.push_back(Half++);
    List.push_back(0);
    return List;
  }
};

} // namespace

static const PreservedRegs &getPreservedRegs(bool IsMerged) {
  return IsMerged ? madeOnce([] { return PreservedRegs(true); })
                  : madeOnce([] { return PreservedRegs(false); });
}

const MCPhysReg *ZGPURegisterInfo::getCalleeSavedRegs(const MachineFunction *MF) const {
  static const MCPhysReg None[] = {0};
  const ZGPUTargetMachine &TM = getTM(*MF);
  const Function &F = MF->getFunction();
  if (TM.getCompileOptions().EnableFunctionCallMode || isKernel(F) ||
      F.getName() == ModuleName::Main)
    return None;
  const bool IsMerged = TM.getRegAllocKind() == GlobalAllocator
                            ? decideRegFileModeForFunction(*MF)
                            : decideRegFileMode(TM, *F.getParent());
  const unsigned NumElements =
      F.hasInternalLinkage() ? getNumReturnElements(F, *MF->getSubtarget().getTargetLowering()) : 0;
  assert((NumElements <= MaxReturnElements) && "return value size should <= 32");
  return getPreservedRegs(IsMerged).Lists[NumElements].data();
}

const uint32_t *ZGPURegisterInfo::getReturnRegList(const Function &F,
                                                   const ZGPUTargetMachine &TM) const {
  if (TM.getCompileOptions().EnableFunctionCallMode) // only the constants
    return madeOnce([] { return PreservedRegs::getMask({0}); }).data();
  const unsigned NumElements =
      F.hasInternalLinkage() ? getNumReturnElements(F, *TM.getSubtarget().getTargetLowering()) : 0;
  assert(NumElements <= MaxReturnElements && "Incorrect number of return elements detected");
  return getPreservedRegs(decideRegFileMode(TM, *F.getParent())).Masks[NumElements].data();
}

/// How much a callee does, as far as it matters for its registers: instructions with a result, and
/// 50 for a call, which ends its block's count.
static unsigned weighBody(const Function &F) {
  unsigned Weight = 0;
  for (const BasicBlock &Block : F)
    for (const Instruction &I : Block) {
      if (isa<CallInst>(I)) {
        Weight += 50;
        break;
      }
      Weight += !I.getType()->isVoidTy();
    }
  return Weight;
}

unsigned ZGPURegisterInfo::getNumReturnElements(const Function &F,
                                                const TargetLowering &TLI) const {
  auto [Entry, IsNew] = NumReturnElements.insert({&F, 0});
  if (!IsNew)
    return Entry->second;
  unsigned Count = 1;
  if (!F.getReturnType()->isVoidTy())
    Count =
        getNumRegComponents(TLI.getValueType(F.getParent()->getDataLayout(), F.getReturnType()));
  // A large function may destroy more registers, so that it spills less.
  return Entry->second = Count <= 16 && weighBody(F) > 50 ? 16 : Count;
}

} // namespace zgpu
