//===- ConstantLoads.cpp - Loads from constant buffers --------------------===//
//
// A constant buffer is read in rows of four components. The instruction can skip the
// first and the last ones, so only what the shader uses is loaded:
//
//   %v = ldc(buffer 2, row 7); %v.z   =>   LDCAii %z, null x 3, 2, 7, 2, 1, ...
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

Register emitAddNumber(ZGPUFastISel &S, Register Reg, uint32_t Number) {
  if (ZGPUInstrInfo::isUnder1024(Number))
    return S.emitInst_rr(ZGPU::IADDri, Full, Reg, Source::imm(Number));
  Register Large = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(Number));
  return S.emitInst_rr(ZGPU::IADDrr, Full, Reg, Large);
}

//===----------------------------------------------------------------------===//
// Operands
//===----------------------------------------------------------------------===//

namespace {

/// The components that are loaded.
struct LoadedRange {
  Register Dst; ///< of the first one
  unsigned First = 0, Count = 1;
};

/// A row of the buffer.
struct Row {
  Register Reg; ///< 0: it is Number
  unsigned Number = 0;
};

} // namespace

/// Narrows the registers of the call to those that somebody reads. None: nobody does.
static Optional<LoadedRange> getLoadedRange(ZGPUFastISel &S, const CallInst &Call) {
  LoadedRange Range;
  if (!Call.getType()->isVectorTy()) {
    Range.Dst = S.getRegForValue(&Call);
    return Range;
  }
  const unsigned Mask = getUsedComponentMask(&Call);
  if (!Mask)
    return None;
  const unsigned End = Log2_32(Mask) + 1;
  Range.First = countTrailingZeros(Mask);
  Range.Count = End - Range.First;

  const Register Reg = S.getRegForValue(&Call);
  assert(Reg.isVirtual() && "Not a virtual register");
  const unsigned GroupSize = ZGPURI::VecRegHint{S.getHintWord(Reg)}.getNumRegs();
  if (Range.First || GroupSize != End)
    S.clearRegAllocationHintRange(Reg, GroupSize);
  Range.Dst = Reg + Range.First;
  if (Range.Count > 1 || !Range.First)
    S.setVectorRegHints(Range.Dst, ZGPURI::RegMustVec, Range.Count, 0);
  return Range;
}

/// Where programs say in which part of a heap's buffer a block begins, dynamic rows count from
/// there.
static Row getRow(ZGPUFastISel &S, const CallInst &Call, bool IsBindless) {
  constexpr unsigned NumImmediateRows = 256, RowBytesLog2 = 4;
  const Value *Index = Call.getArgOperand(3);
  auto GetNumber = [&](unsigned Argument) {
    return uint32_t(cast<ConstantInt>(Call.getArgOperand(Argument))->getZExtValue());
  };
  if (isa<ConstantInt>(Index)) {
    const bool WasDynamic = GetNumber(0) & RowsCountFromRange;
    const uint32_t Number = GetNumber(3) + (WasDynamic ? GetNumber(4) >> RowBytesLog2 : 0);
    if (Number < NumImmediateRows)
      return {Register(), Number};
    return {materializeInt(S, MVT::i32, Number), 0};
  }
  Register Reg = S.getRegForValue(Index);
  S.moveToGPR(Reg, S.getLegalVT(Index->getType()));
  if (IsBindless && S.ZTM.getCompileOptions().IsVulkan)
    if (const uint32_t FirstRow = GetNumber(4) >> RowBytesLog2)
      Reg = emitAddNumber(S, Reg, FirstRow);
  return {Reg, 0};
}

/// Uniform data go through uniform registers, except in the preamble: there all registers are.
static bool wantsUniformRegs(ZGPUFastISel &S, const CallInst &Call, Register Dst) {
  return Call.getMetadata(ModuleName::UniformLoad) &&
         (S.getRegClass(Dst) == &ZGPU::UGPRCRegClass ||
          !S.ZTM.getCompileOptions().EnableEarlyPreamble || S.FuncInfo.MBB != getPreamble(*S.MF));
}

//===----------------------------------------------------------------------===//
// The load
//===----------------------------------------------------------------------===//

bool ZGPUHandleLdc(ZGPUFastISel &S, const CallInst &Call) {
  // By where the row and the slot are.
  static constexpr unsigned General[2][2] = {{ZGPU::LDCAii, ZGPU::LDCAir},
                                             {ZGPU::LDCAri, ZGPU::LDCArr}};
  static constexpr unsigned Uniform[2][2] = {{ZGPU::LDCAUii, ZGPU::LDCAUir},
                                             {ZGPU::LDCAUri, ZGPU::LDCAUrr}};
  constexpr uint32_t NoHeap = ~0u;
  if (ZGPUHandlePromotedLdc(S, Call))
    return true;
  assert(getIntrinsicID(&Call) != Intrinsic::zgpu_scalar_ldc &&
         "Do not lower scalar ldc, expect LiteralLowering to convert to vector form");
  const Optional<LoadedRange> Range = getLoadedRange(S, Call);
  if (!Range)
    return true;

  const bool IsBindless =
      S.HasBindlessCB &&
      uint32_t(cast<ConstantInt>(Call.getArgOperand(1))->getZExtValue()) != NoHeap;
  ResourceAccess Buffer = getResourceAccess(S, Call, IsBindless);
  if (!IsBindless && !Buffer.isInRegister() &&
      uint64_t(Buffer.Number) >= getChipValue(ChipValue::ZV_MAX_CONST_BUFFER_SLOTS))
    Buffer.Reg = materializeInt(S, MVT::i32, Buffer.Number);
  const Row At = getRow(S, Call, IsBindless);
  const bool WantsUniform = wantsUniformRegs(S, Call, Range->Dst);
  Register Result = Range->Dst;
  if (WantsUniform && S.getRegClass(Result) != &ZGPU::UGPRCRegClass)
    Result = S.createResultRegs(&ZGPU::UGPRCRegClass, Range->Count, ZGPURI::RegMustVec);

  InstrBuilder MIB =
      S.emit((WantsUniform ? Uniform : General)[At.Reg.isValid()][Buffer.isInRegister()]);
  addResults(MIB, Result, Range->Count);
  MIB.addImm(Range->First);
  if (At.Reg)
    MIB.addReg(At.Reg);
  else
    MIB.addImm(At.Number);
  Buffer.addNumber(MIB);
  MIB.addImm(Range->Count);
  Buffer.addHeapAndMode(MIB);
  MIB.addImm(S.addUniformityFlags(Call, 0));
  for (unsigned I = 0; I != Range->Count && Result != Range->Dst; ++I)
    S.emitCopy(Range->Dst + I, Result + I);
  return true;
}

} // namespace zgpu
