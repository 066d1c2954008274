//===- FiberQueries.cpp - Varyings in local memory, fibers and waves ------===//
//
// Short intrinsics that are one or two instructions each.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Varyings
//===----------------------------------------------------------------------===//

/// Loads a varying at the three corners of the triangle, or at the first one only.
static bool emitLocalVaryingLoad(ZGPUFastISel &S, const CallInst &Call, const Value *Offset) {
  constexpr uint64_t NumImmediates = 8192;
  constexpr unsigned NumCorners = 3;
  auto *Number = dyn_cast<ConstantInt>(Offset);
  // The offset is compared as an unsigned 32-bit number: 8191 still fits the immediate form, while
  // 8192 and a 32-bit -1 go through a register.
  const bool IsImmediate = Number && uint32_t(Number->getZExtValue()) < NumImmediates;
  Register OffsetReg = IsImmediate ? Register() : S.getRegForValue(Offset);
  if (OffsetReg)
    S.moveToGPR(OffsetReg, S.getLegalVT(Offset->getType()));
  const Register Dst = S.getRegForValue(&Call);
  const unsigned Size = S.getNumRegsForValue(&Call);
  // A mask of 0 or 1 means that nothing beyond the first component is used, so one corner is
  // enough. If just the second is used, the mask is 2 and all three corners are loaded.
  const unsigned Count = getUsedComponentMask(&Call) <= 1 ? 1 : NumCorners;
  // It always gives full registers, and all corners or one.
  const bool IsHalf = isHalfPrecisionReg(S, Dst);
  // A temporary is needed if the destination is half precision or has fewer registers than the
  // load writes. With two registers and a use of the second, three are loaded here and two copied
  // below.
  const Register Result = IsHalf || Size < Count
                              ? S.createResultRegs(&ZGPU::FullRCRegClass, Count, ZGPURI::RegMustVec)
                              : Dst;
  if (Count > 1)
    S.setVectorRegHints(Result, ZGPURI::RegMustVec, Count, 0);

  InstrBuilder MIB = S.emit(IsImmediate ? ZGPU::LDLVi : ZGPU::LDLVm);
  addResults(MIB, Result, Count, NumCorners);
  if (IsImmediate)
    MIB.addImm(Number->getZExtValue());
  else
    MIB.addReg(OffsetReg).addImm(0);
  MIB.addImm(Count).addImm(Mod::ComponentX);
  const unsigned Narrow = Call.getType()->isFPOrFPVectorTy() ? FloatToHalf : IntToShort;
  // Runs just when a temporary was used, and stops at the shorter of the two groups so that it
  // never writes past the destination.
  for (unsigned I = 0; I != std::min(Count, Size) && Result != Dst; ++I)
    if (IsHalf)
      S.buildInstr(ZGPU::CVTr, Dst + I, Register(Result + I), Source::imm(Narrow), 0);
    else
      S.emitCopy(Dst + I, Result + I);
  return true;
}

// This intrinsic has its offset in operand 1, the one below in operand 0; otherwise they are
// lowered alike.
bool ZGPUHandleLdlv(ZGPUFastISel &S, const CallInst &Call) {
  return emitLocalVaryingLoad(S, Call, Call.getArgOperand(1));
}

bool ZGPUHandleGlVkLdlv(ZGPUFastISel &S, const CallInst &Call) {
  return emitLocalVaryingLoad(S, Call, Call.getArgOperand(0));
}

//===----------------------------------------------------------------------===//
// Fibers and waves
//===----------------------------------------------------------------------===//

/// Registers of other fibers are addressed from the base of the wave's.
bool ZGPUHandleGetGprBase(ZGPUFastISel &S, const CallInst &Call) {
  assert(getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS) && "The chip has no GETGPRBASE");
  const TargetRegisterClass *Uniform = &ZGPU::UGPRCRegClass;
  const Value *Operand = Call.getArgOperand(0);
  const Register Dst = S.getRegForValue(&Call, Uniform);
  Register Base;
  if (auto *Number = dyn_cast<ConstantInt>(Operand)) {
    Base = S.emitInst_r(ZGPU::GETGPRBASEi, Uniform, Source::imm(Number->getZExtValue()));
  } else {
    // The operand may live in another register class, so it is copied into a uniform register
    // first. The result is likewise made in a uniform register and then copied to the call's own.
    Register Src = S.MRI.createVirtualRegister(Uniform);
    S.emitCopy(Src, S.getRegForValue(Operand));
    Base = S.emitInst_r(ZGPU::GETGPRBASEr, Uniform, Src);
  }
  S.emitCopy(Dst, Base);
  return true;
}

// The option cleared here belongs to the target machine and not to this instruction, so it stays
// off after the call has been selected.
bool ZGPUHandleGetWid(ZGPUFastISel &S, const CallInst &Call) {
  // Two waves that run at once would have the same number.
  S.ZTM.getCompileOptions().EnableSPMLMode = false;
  S.buildInstr_r(ZGPU::GETWID, S.getRegForValue(&Call), Source::imm(0));
  return true;
}

bool ZGPUHandleGetFiberId(ZGPUFastISel &S, const CallInst &Call) {
  // The width of the result picks the opcode: GETFIBERID for 32 bits, GETFIBERID16 for 16. Other
  // types are rejected by the assertion.
  const EVT VT = getRegComponentVT(S.getLegalVT(Call.getType()));
  if (VT != MVT::i32 && VT != MVT::i16)
    assert(0 && "Non-supported GetFiberID Type.");
  S.buildInstr_r(VT == MVT::i32 ? ZGPU::GETFIBERID : ZGPU::GETFIBERID16, S.getRegForValue(&Call),
                 Source::imm(0));
  return true;
}

// The call's operands are not read. A single NOP carries both sync flags, and that is the whole
// effect.
bool ZGPUHandleSubgroupSync(ZGPUFastISel &S, const CallInst &) {
  S.emit(ZGPU::NOP).addImm(0).addImm(Mod::ComponentX | Mod::LongSync | Mod::ShortSync);
  return true;
}

//===----------------------------------------------------------------------===//
// Conversion with a mode
//===----------------------------------------------------------------------===//

/// From float to half; the mode says how it rounds.
bool ZGPUHandleF2Hpd(ZGPUFastISel &S, const CallInst &Call) {
  const Value *V = Call.getArgOperand(0);
  const EVT DstVT = S.getLegalVT(Call.getType()), SrcVT = S.getLegalVT(V->getType());
  assert((DstVT == MVT::f16 && SrcVT == MVT::f32) && "Wrong data types in F2Hpd instructions");
  // The mode has to be a constant, because it becomes part of the instruction's output modifiers
  // instead of a register operand. The conversion code can be fixed, as the types were just
  // checked to be f32 and f16.
  const uint64_t Mode = cast<ConstantInt>(Call.getArgOperand(1))->getZExtValue();
  S.buildInstr(ZGPU::F2HPDr, S.getRegForValue(&Call), S.getRegForValue(V), Source::imm(FloatToHalf),
               Mod::Output.with(Mod::ComponentX, Mode));
  return true;
}

} // namespace zgpu
