//===- StockForms.cpp - What LLVM's own optimisers like to write ----------===//
//
// No front end makes these calls; LLVM recognises them in ordinary code, a rotation in
// two shifts and an `or`. Those that are one instruction here have rows in the tables
// of Arithmetic.cpp and Bits.cpp.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ConversionCodes.h"

using namespace llvm;

namespace zgpu {

static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

namespace {

/// The opcodes of integers with 16 or 32 bits.
struct IntegerOpcodes {
  const TargetRegisterClass *RC;
  unsigned Move, And, AndImm, Or, Xor, XorImm, ShiftLeft, ShiftLeftImm, ShiftRight, ShiftRightImm;
};

} // namespace

static const IntegerOpcodes Int16 = {
    &ZGPU::HalfRCRegClass, ZGPU::HIMOVri, ZGPU::HANDrr,  ZGPU::HANDri,  ZGPU::HORrr,  ZGPU::HXORrr,
    ZGPU::HXORri,          ZGPU::HISHLrr, ZGPU::HISHLri, ZGPU::HISHRrr, ZGPU::HISHRri};
static const IntegerOpcodes Int32 = {Full,         ZGPU::IMOVri, ZGPU::ANDrr, ZGPU::ANDri,
                                     ZGPU::ORrr,   ZGPU::XORrr,  ZGPU::XORri, ZGPU::ISHLrr,
                                     ZGPU::ISHLri, ZGPU::ISHRrr, ZGPU::ISHRri};

//===----------------------------------------------------------------------===//
// Bits
//===----------------------------------------------------------------------===//

/// Reversed as 32 bits, a shorter integer ends up at the top.
bool ZGPUHandleBitReverse(ZGPUFastISel &S, const CallInst &Call) {
  const unsigned Bits = Call.getType()->getIntegerBitWidth();
  Register Dst = S.getRegForValue(&Call), Src = S.getRegForValue(Call.getArgOperand(0));
  if (Bits == 32) {
    S.buildInstr_r(ZGPU::BFREVr, Dst, Src);
    return true;
  }
  if (Bits > 32)
    return false;
  Src = S.emitInst_rr(ZGPU::CVTr, Full, Src, Source::imm(ZeroExtendShort));
  Src = S.emitInst_r(ZGPU::BFREVr, Full, Src);
  Src = S.emitInst_rr(ZGPU::ISHRri, Full, Src, Source::imm(32 - Bits));
  S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(IntToShort));
  return true;
}

/// The magnitude of one float with the sign of another.
bool ZGPUHandleCopySign(ZGPUFastISel &S, const CallInst &Call) {
  const bool IsFull = Call.getType()->isFloatTy();
  const IntegerOpcodes &Op = IsFull ? Int32 : Int16;
  Register Dst = S.getRegForValue(&Call), Size = S.getRegForValue(Call.getArgOperand(0));
  Register Sign = S.getRegForValue(Call.getArgOperand(1));
  Size = S.emitInst_r(IsFull ? ZGPU::FABSNEGr : ZGPU::HFABSNEGr, Op.RC, Size,
                      Mod::source(0).with(Mod::ComponentX, Absolute));
  Register Mask = S.emitInst_r(Op.Move, Op.RC, Source::imm(IsFull ? 0x80000000 : 0x8000));
  Sign = S.emitInst_rr(Op.And, Op.RC, Sign, Mask);
  S.buildInstr(Op.Or, Dst, Size, Sign);
  return true;
}

/// Two integers, shifted as one. The result is the high one when they move left, else the low one.
/// A distance of the full width counts as 0, so one side moves in two steps.
bool ZGPUHandleFunnelShift(ZGPUFastISel &S, const CallInst &Call, bool Left) {
  const unsigned Bits = Call.getType()->getIntegerBitWidth();
  if (Bits != 16 && Bits != 32)
    return false;
  const IntegerOpcodes &Op = Bits == 32 ? Int32 : Int16;
  Register Dst = S.getRegForValue(&Call);
  Register High = S.getRegForValue(Call.getArgOperand(0));
  Register Low = S.getRegForValue(Call.getArgOperand(1));
  auto Emit = [&](unsigned Opcode, Register A, Source B) {
    return S.emitInst_rr(Opcode, Op.RC, A, B);
  };

  if (auto *Constant = dyn_cast<ConstantInt>(Call.getArgOperand(2))) {
    const unsigned Distance = Constant->getValue().urem(Bits);
    if (Distance == 0) {
      S.emit(TargetOpcode::COPY, Dst).addReg(Left ? High : Low);
      return true;
    }
    const unsigned Up = Left ? Distance : Bits - Distance;
    High = Emit(Op.ShiftLeftImm, High, Source::imm(Up));
    Low = Emit(Op.ShiftRightImm, Low, Source::imm(Bits - Up));
  } else {
    Register Distance = S.getRegForValue(Call.getArgOperand(2));
    S.moveToGPR(Distance, S.getLegalVT(Call.getType()));
    Distance = Emit(Op.AndImm, Distance, Source::imm(Bits - 1));
    Register Rest = Emit(Op.XorImm, Distance, Source::imm(Bits - 1));
    if (Left)
      Low = Emit(Op.ShiftRightImm, Low, Source::imm(1));
    else
      High = Emit(Op.ShiftLeftImm, High, Source::imm(1));
    High = Emit(Op.ShiftLeft, High, Left ? Distance : Rest);
    Low = Emit(Op.ShiftRight, Low, Left ? Rest : Distance);
  }
  S.buildInstr(Op.Or, Dst, High, Low);
  return true;
}

//===----------------------------------------------------------------------===//
// Overflow: the result and, in the next register, whether it is wrong
//===----------------------------------------------------------------------===//

/// It is when both summands have the other sign.
bool ZGPUHandleSAddWithOverflow(ZGPUFastISel &S, const CallInst &Call) {
  if (!Call.getArgOperand(0)->getType()->isIntegerTy(32))
    return false;
  Register Dst = S.getRegForValue(&Call), A = S.getRegForValue(Call.getArgOperand(0));
  Register B = S.getRegForValue(Call.getArgOperand(1));
  S.moveToGPR(B, MVT::i32);
  S.buildInstr(ZGPU::IADDrr, Dst, A, B);
  Register ChangesA = S.emitInst_rr(ZGPU::XORrr, Full, A, Dst);
  Register ChangesB = S.emitInst_rr(ZGPU::XORrr, Full, B, Dst);
  Register Both = S.emitInst_rr(ZGPU::ANDrr, Full, ChangesA, ChangesB);
  emitTruth(S, Dst + 1, Both, MachineOperand::CreateImm(0), Comparison::Less);
  return true;
}

/// It is when the high word of the product isn't 0.
bool ZGPUHandleUMulWithOverflow(ZGPUFastISel &S, const CallInst &Call) {
  if (!Call.getArgOperand(0)->getType()->isIntegerTy(32))
    return false;
  Register Dst = S.getRegForValue(&Call), A = S.getRegForValue(Call.getArgOperand(0));
  Register B = S.getRegForValue(Call.getArgOperand(1));
  S.moveToGPR(A, MVT::i32);
  S.moveToGPR(B, MVT::i32);
  Register Low = S.emitInst_rr(ZGPU::UMULLrr, Full, A, B);
  Register Sum = S.emitInst_rrr(ZGPU::IMADSH16rrr, Full, A, B, Low);
  S.buildInstr_rrr(ZGPU::IMADSH16rrr, Dst, B, A, Sum);
  Register High = S.MRI.createVirtualRegister(Full);
  ZGPUEmitUnsignedMulHi(S, High, A, B, Mod::ComponentX);
  emitTruth(S, Dst + 1, High, MachineOperand::CreateImm(0), Comparison::NotEqual);
  return true;
}

} // namespace zgpu
