//===- BitCasts.cpp - Bit casts -------------------------------------------===//
//
// A register holds one element of a vector, or a word of a 64-bit integer. So a cast
// that changes the width of the elements takes registers apart or puts them together:
//
//   bitcast i32 %x to <2 x i16>   =>   CVTr %a, %x
//                                      ISHRri %t, %x, 16
//                                      CVTr %b, %t
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

/// Takes each of Count registers of SrcBits apart into registers of DstBits.
static void splitRegisters(ZGPUFastISel &S, Register Dst, Register Src, unsigned Count,
                           unsigned DstBits, unsigned SrcBits) {
  if (DstBits != 16 && DstBits != 8)
    assert(false && "Invalid dst type size!");
  const bool FromFull = SrcBits == 32;
  const TargetRegisterClass *RC = FromFull ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass;
  for (unsigned E = 0; E != Count; ++E, Src = Src + 1)
    for (unsigned Shift = 0; Shift != SrcBits; Shift += DstBits, Dst = Dst + 1) {
      Register Piece = Src;
      if (Shift)
        Piece = S.emitInst_rr(FromFull ? ZGPU::ISHRri : ZGPU::HISHRri, RC, Src, Source::imm(Shift));
      if (FromFull)
        S.buildInstr(ZGPU::CVTr, Dst, Piece,
                     Source::imm(DstBits == 16 ? conversion(ZGPU::U32, ZGPU::U16) : IntToShort));
      else
        S.buildInstr_r(ZGPU::HIMOVrr, Dst, Piece);
    }
}

/// Puts registers of SrcBits together to Count registers of DstBits.
static void joinRegisters(ZGPUFastISel &S, Register Dst, Register Src, unsigned Count,
                          unsigned DstBits, unsigned SrcBits) {
  const bool IntoFull = DstBits == 32;
  if (!(IntoFull && SrcBits <= 16) && !(DstBits == 16 && SrcBits == 8))
    assert(false && "Invalid register size!");
  const TargetRegisterClass *RC = IntoFull ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass;
  const unsigned ShiftLeft = IntoFull ? ZGPU::ISHLri : ZGPU::HISHLri,
                 ShiftRight = IntoFull ? ZGPU::ISHRri : ZGPU::HISHRri,
                 Or = IntoFull ? ZGPU::ORrr : ZGPU::HORrr;
  for (unsigned E = 0; E != Count; ++E, Dst = Dst + 1) {
    Register Sum;
    for (unsigned Place = 0; Place != DstBits; Place += SrcBits, Src = Src + 1) {
      Register Piece = IntoFull ? S.emitInst_rr(ZGPU::CVTr, RC, Src, Source::imm(ZeroExtendShort))
                                : S.emitInst_r(ZGPU::HIMOVrr, RC, Src);
      // Through the top, where everything above a byte is lost.
      const unsigned Up = SrcBits == 8 ? DstBits - SrcBits : Place, Down = Up - Place;
      if (Up)
        Piece = S.emitInst_rr(ShiftLeft, RC, Piece, Source::imm(Up));
      if (Down)
        Piece = S.emitInst_rr(ShiftRight, RC, Piece, Source::imm(Down));
      if (Place + SrcBits == DstBits)
        S.buildInstr(Or, Dst, Sum, Piece);
      else
        Sum = Sum ? S.emitInst_rr(Or, RC, Sum, Piece) : Piece;
    }
  }
}

bool selectBitCast(ZGPUFastISel &S, const User &I) {
  const Value *Operand = I.getOperand(0);
  const EVT DstVT = S.getLegalVT(I.getType()), SrcVT = S.getLegalVT(Operand->getType());
  const Register Src = S.getRegForValue(Operand);
  if (!Src)
    return false;
  // Two words are two words.
  if ((SrcVT == MVT::v2i32 || SrcVT == MVT::i64) && DstVT == MVT::v2i32 && Src.isVirtual() &&
      S.getRegClass(Src) == &ZGPU::FullRCRegClass) {
    S.UpdateValueMap(&I, Src, 2);
    return true;
  }
  const Register Dst = S.getRegForValue(&I, nullptr, Register(), /*ExprAsValue=*/true);
  if (!Dst)
    return false;
  assert(DstVT.getSizeInBits() == SrcVT.getSizeInBits() && "Bitcast between different size types");

  if (!DstVT.isVector() && !SrcVT.isVector()) {
    const unsigned ID = getIntrinsicID(Operand);
    if ((ID == Intrinsic::zgpu_fload_component || ID == Intrinsic::zgpu_iload_component) &&
        ZGPURI::isMustVecHint(S.getHintType(Src)) && S.getHintType(Dst) == ZGPURI::RegNone) {
      S.UpdateValueMap(&I, Src, 1);
      return true;
    }
  }
  const EVT DstWord = getRegComponentVT(DstVT), SrcWord = getRegComponentVT(SrcVT);
  const unsigned DstBits = DstWord.getSizeInBits(), SrcBits = SrcWord.getSizeInBits();
  const unsigned DstCount = S.getNumRegsForValue(&I), SrcCount = S.getNumRegsForValue(Operand);
  if (DstBits < SrcBits) {
    splitRegisters(S, Dst, Src, SrcCount, DstBits, SrcBits);
  } else if (DstBits > SrcBits) {
    joinRegisters(S, Dst, Src, DstCount, DstBits, SrcBits);
  } else {
    const bool SameClass = S.getRegClass(Dst) == S.getRegClass(Src);
    const unsigned Move = S.TII.getMoveOpcodeForVT(DstWord);
    for (unsigned C = 0; C != std::min(DstCount, SrcCount); ++C)
      if (SameClass)
        S.emitCopy(Dst + C, Src + C, true, true);
      else
        S.buildInstr_r(Move, Dst + C, Register(Src + C));
  }
  return true;
}

} // namespace zgpu
