//===- Bits.cpp - Operations on the bits of integers ----------------------===//
//
// What the GPU has no instruction for at some width is made of others: the comments
// say how. A 64-bit integer has two registers, the low word first.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

// Selects machine instructions for calls that swap, count, shift, split or join the bits of
// integers. A handler gets the registers of operands and result from S, emits instructions whose
// last one writes the result, and returns true; false means that it left the call undone, for its
// width, a variable distance or a missing register. Bytes live in 16-bit registers whose upper
// half may hold leftovers, so the small helpers clear or fill that half where it would change the
// answer. The end of a vertex shader is the exception: it has no result and changes the block
// information in S.
static const TargetRegisterClass *const Half = &ZGPU::HalfRCRegClass;

// The write mask comes from the legal type of the result. A void call has no such type to ask for,
// so isVoid stands in for it; the calls that emit nothing but modifiers need this.
static uint64_t getModifiers(ZGPUFastISel &S, const CallInst &Call, bool Saturate) {
  EVT VT = Call.getType()->isVoidTy() ? EVT(MVT::isVoid) : S.getLegalVT(Call.getType());
  return S.getWriteMaskForVT(VT) | (Saturate ? Mod::Saturate : 0);
}

//===----------------------------------------------------------------------===//
// Order of bytes
//===----------------------------------------------------------------------===//

bool ZGPUHandleByteSwap(ZGPUFastISel &S, const CallInst &Call, bool Saturate) {
  // Only 16 and 32 bits get this far. The type picks the register class and, through IsFull, the
  // opcodes for every step below.
  EVT VT = S.getLegalVT(Call.getType());
  assert((VT == MVT::i16 || VT == MVT::i32) && "Unsupported bswap data type");
  const bool IsFull = VT == MVT::i32;
  const TargetRegisterClass *RC = S.getRegClassForScalarVT(VT);
  const uint64_t Mods = S.addUniformityFlags(Call, getModifiers(S, Call, Saturate));
  Register Dst = S.getRegForValue(&Call), Src = S.getRegForValue(Call.getArgOperand(0));
  auto Shift = [&](unsigned Opcode, Register Reg, unsigned Bits) {
    return S.emitInst_rr(Opcode, RC, Reg, Source::imm(Bits), Mods);
  };
  // Both shifts must bring in zeros, as the halves are merged afterwards. At 16 bits they are
  // nearly the whole work: 0x1234 gives 0x3400 and 0x0012, and the OR makes 0x3412.
  Register Up = Shift(IsFull ? ZGPU::ISHLri : ZGPU::HISHLri, Src, 8);
  Register Down = Shift(IsFull ? ZGPU::ISHRri : ZGPU::HISHRri, Src, 8);
  if (!IsFull) {
    S.buildInstr(ZGPU::HORrr, Dst, Up, Down, Mods);
    return true;
  }
  // Bytes 3 2 1 0: Both is 2 3^1 2^0 1. Turned by 16 bits, and without its own outer bytes, it
  // loses what is too much: 2^0^2 1 2 3^1^1.
  constexpr unsigned OuterBytes = 0xFF0000FF;
  // With 0x11223344, Up is 0x22334400 and Down 0x00112233, so Both is 0x22226633.
  Register Both = S.emitInst_rr(ZGPU::XORrr, RC, Up, Down, Mods);
  // The two shifts and the OR are a rotation by 16 bits: 0x22226633 becomes 0x66332222.
  Register Turned = S.emitInst_rr(ZGPU::ORrr, RC, Shift(ZGPU::ISHLri, Both, 16),
                                  Shift(ZGPU::ISHRri, Both, 16), Mods);
  Register Mask = S.emitInst_r(ZGPU::IMOVri, RC, Source::imm(OuterBytes), Mods);
  // Outer is 0x22000033 in the example, and 0x66332222 ^ 0x22000033 is 0x44332211, the swapped
  // value. The inner bytes of Turned are right already, which is why the mask spares them.
  Register Outer = S.emitInst_rr(ZGPU::ANDrr, RC, Both, Mask, Mods);
  S.buildInstr(ZGPU::XORrr, Dst, Turned, Outer, Mods);
  return true;
}

/// The distance of this shift is a part of the instruction.
bool ZGPUHandleShb(ZGPUFastISel &S, const CallInst &Call) {
  // A variable distance is turned down before any register is asked for, so nothing has been
  // emitted when this returns false.
  auto *Shift = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  if (!Shift)
    return false;
  Register Dst = S.getRegForValue(&Call), A = S.getRegForValue(Call.getArgOperand(0));
  Register B = S.getRegForValue(Call.getArgOperand(1));
  assert(Dst && A && B && "failed to get regs for shb");
  S.buildInstr_rrr(ZGPU::ISHB, Dst, A, B, Source::imm(Shift->getZExtValue()), 0);
  return true;
}

//===----------------------------------------------------------------------===//
// Counting
//===----------------------------------------------------------------------===//

bool ZGPUHandlePopCount(ZGPUFastISel &S, const CallInst &Call, bool Saturate) {
  const uint64_t Mods = S.addUniformityFlags(Call, getModifiers(S, Call, Saturate));
  const EVT VT = S.getLegalVT(Call.getType());
  Register Dst = S.getRegForValue(&Call), Src = S.getRegForValue(Call.getArgOperand(0));
  // The source has to be in a general register before the width is looked at, because every case
  // below reads it there.
  S.moveToGPR(Src, VT);
  switch (VT.getSizeInBits()) {
  case 1:
  case 8:
    // The count takes in all 16 bits of the register, so what lies above the byte must be cleared
    // first.
    Src = S.emitInst_rr(ZGPU::HANDri, Half, Src, Source::imm(255), Mods);
    [[fallthrough]];
  case 16:
    S.buildInstr_r(ZGPU::CBITSr, Dst, Src, Mods);
    return true;
  case 32: {
    // The instruction counts 16 bits. Often the others are known to be zeros.
    const KnownBits Known = gpuKnownBits(Call.getArgOperand(0), S.DL);
    // The high half is left out only if at least 16 leading bits are proven zeros, as after a zero
    // extension from 16 bits.
    const bool HasHigh = Known.countMinLeadingZeros() < 16;
    SmallVector<Register, 2> Counts;
    // The low half is left out if it is proven zero, as after a shift left by 16. Testing !HasHigh
    // first keeps Counts from being empty: for a value known to be 0 both halves could go, and the
    // low one stays.
    if (!HasHigh || Known.countMinTrailingZeros() < 16)
      Counts.push_back(S.emitInst_rr(ZGPU::CVTr, Half, Src,
                                     Source::imm(conversion(ZGPU::U32, ZGPU::U16)), Mods));
    // The shift reads a 32-bit register and writes a 16-bit one, hence SwapPrecision; a shift by
    // 16 leaves just the high half.
    if (HasHigh)
      Counts.push_back(S.emitInst_rr(ZGPU::ISHRri, Half, Src, Source::imm(16),
                                     Mod::ComponentX | Mod::SwapPrecision));
    for (Register &Part : Counts)
      Part = S.emitInst_r(ZGPU::CBITSr, Half, Part, Mods);
    // The sum is 32 at most, so 16 bits hold it. For 0xFFFF0001 the halves count 1 and 16, which
    // makes 17. One half alone needs no addition.
    Register Sum = Counts.size() == 1
                       ? Counts[0]
                       : S.emitInst_rr(ZGPU::IADDrr, Half, Counts[0], Counts[1], Mods);
    // Counting was done in 16 bits while the result is a 32-bit register, so the sum is
    // zero-extended into it.
    S.buildInstr(ZGPU::CVTr, Dst, Sum, Source::imm(ZeroExtendShort), Mods);
    return true;
  }
  default:
    return false;
  }
}

/// Puts a byte where the bits behind it don't count: ones follow it.
static Register widenByte(ZGPUFastISel &S, Register Byte, bool Trailing) {
  // For trailing zeros the ones go above the byte and cover any leftovers there: 0 becomes 0xFF00,
  // whose count is 8. For leading zeros the byte moves to the top, which pushes leftovers out, and
  // ones fill the space below: 0x10 becomes 0x10FF with 3, and 0 becomes 0x00FF with 8.
  S.moveToGPR(Byte, MVT::i8);
  if (Trailing) {
    Register Ones = S.emitInst_r(ZGPU::HIMOVri, Half, Source::imm(0xFF00));
    return S.emitInst_rr(ZGPU::HORrr, Half, Byte, Ones);
  }
  Byte = S.emitInst_rr(ZGPU::HISHLri, Half, Byte, Source::imm(8));
  // The low eight bits are zeros after the shift, so adding 255 carries nothing and works like an
  // OR.
  return S.emitInst_rr(ZGPU::HIADDri, Half, Byte, Source::imm(255));
}

bool ZGPUHandleCountZeros(ZGPUFastISel &S, const CallInst &Call, bool Saturate) {
  const unsigned ID = getIntrinsicID(&Call);
  const bool Trailing = ID == Intrinsic::ctz || ID == Intrinsic::cttz || ID == Intrinsic::zgpu_ctz;
  // Anything narrower than a byte is counted as a byte. Wider than 32 bits is refused before any
  // code is emitted.
  const unsigned Bits = std::max<unsigned>(8, S.getLegalVT(Call.getType()).getSizeInBits());
  if (Bits > 32)
    return false;
  const uint64_t Mods = S.addUniformityFlags(Call, getModifiers(S, Call, Saturate));
  Register Dst = S.getRegForValue(&Call), Src = S.getRegForValue(Call.getArgOperand(0));
  if (Bits == 8)
    Src = widenByte(S, Src, Trailing);
  const unsigned Opcode =
      Bits == 32 ? (Trailing ? ZGPU::ICTZr : ZGPU::ICLZr) : (Trailing ? ZGPU::HCTZr : ZGPU::HCLZr);

  // For 0 the instruction gives -1. These promise the number of bits, unless they needn't.
  const bool IsLLVM = ID == Intrinsic::ctlz || ID == Intrinsic::cttz;
  // For the LLVM intrinsics the second argument says whether 0 may give an undefined result; only
  // if it is false must the count be right for 0.
  const bool NeedsLimit = ID == Intrinsic::clz || ID == Intrinsic::ctz ||
                          (IsLLVM && cast<ConstantInt>(Call.getArgOperand(1))->isZero());
  if (!NeedsLimit) {
    S.buildInstr_r(Opcode, Dst, Src, Mods);
    return true;
  }
  Register Count = S.emitInst_r(Opcode, S.getRegClass(Dst), Src, Mods);
  // As an unsigned number -1 is the largest, so the minimum turns it into the width: 32 for a
  // 32-bit zero. Counts of other values are below the width and pass unchanged. For bytes
  // widenByte has already stopped the count at 8.
  S.buildInstr(Bits == 32 ? ZGPU::UMINri : ZGPU::HUMINri, Dst, Count, Source::imm(Bits), 0);
  return true;
}

//===----------------------------------------------------------------------===//
// Shift, then mask or merge
//===----------------------------------------------------------------------===//

static unsigned getShiftFamily(unsigned ID, bool IsHalf) {
  // Whatever isn't named here gets the SHRM family, and the caller doesn't check the ID either. A
  // new intrinsic of this group needs a case of its own.
  switch (ID) {
  case Intrinsic::zgpu_andg:
    return IsHalf ? ZGPU::Family::ANDG16 : ZGPU::Family::ANDG32;
  case Intrinsic::zgpu_shlg:
    return IsHalf ? ZGPU::Family::SHLG16 : ZGPU::Family::SHLG32;
  case Intrinsic::zgpu_shlm:
    return IsHalf ? ZGPU::Family::SHLM16 : ZGPU::Family::SHLM32;
  case Intrinsic::zgpu_shrg:
    return IsHalf ? ZGPU::Family::SHRG16 : ZGPU::Family::SHRG32;
  default:
    return IsHalf ? ZGPU::Family::SHRM16 : ZGPU::Family::SHRM32;
  }
}

/// The first and the last source may be immediates.
static Source getShiftSource(ZGPUFastISel &S, const Value *V) {
  constexpr unsigned ImmBits = 10;
  auto *Int = dyn_cast<ConstantInt>(V);
  // Ten unsigned bits hold 0 to 1023. A constant of 1024, or a negative one, which is large when
  // read as unsigned, goes into a register instead.
  if (Int && fitsImmBits(Int->getValue(), ImmBits, /*Signed=*/false))
    return Source::imm(Int->getZExtValue());
  Register Reg = S.getRegForValue(V);
  // A missing register is passed on as it is; the caller's assertions look for it.
  if (Reg)
    S.moveToGPR(Reg, S.getLegalVT(V->getType()));
  return Reg;
}

bool ZGPUHandleShiftMaskMerge(ZGPUFastISel &S, const CallInst &Call) {
  Register Dst = S.getRegForValue(&Call);
  assert(Dst && "failed to get regs for shlm");
  // Immediates are possible for the outer operands only. The shifted value in the middle is a
  // register in each form, even when it is a constant.
  Source A = getShiftSource(S, Call.getArgOperand(0)), C = getShiftSource(S, Call.getArgOperand(2));
  assert((A.K == Source::Imm || A.Value) && "failed to get src0 reg for shift mask/merge");
  assert((C.K == Source::Imm || C.Value) && "failed to get src2 reg for shift mask/merge");
  const Value *Shifted = Call.getArgOperand(1);
  Register B = S.getRegForValue(Shifted);
  S.moveToGPR(B, S.getLegalVT(Shifted->getType()));

  const unsigned ID = getIntrinsicID(&Call);
  const bool IsHalf = isHalfPrecisionReg(S, B);
  const unsigned Bits = Shifted->getType()->getScalarSizeInBits();
  const bool MovesRight = ID == Intrinsic::zgpu_shrg || ID == Intrinsic::zgpu_shrm;
  // A shift to the right would bring leftovers above the byte down into the result, so they are
  // cleared: for 8 bits the mask is (1 << 8) - 1 = 255. A shift to the left moves them further up.
  if (MovesRight && Bits < 16) // nobody cares what a byte has above it
    B = S.emitInst_rr(ZGPU::HANDri, S.getRegClass(B), B, Source::imm((1u << Bits) - 1));

  // One letter per source picks the opcode within the family: a constant distance with two
  // registers is "rri" or "irr", depending on its side. The array has no terminating zero, so the
  // length 3 must be given.
  const char Form[] = {A.K == Source::Imm ? 'i' : 'r', 'r', C.K == Source::Imm ? 'i' : 'r'};
  unsigned Opcode = ZGPU::getOpcode(getShiftFamily(ID, IsHalf), StringRef(Form, 3));
  uint64_t Mods = Mod::ComponentX | (S.getRegClass(B) == &ZGPU::FullRCRegClass ? Mod::Saturate : 0);
  S.buildInstr_rrr(Opcode, Dst, A, B, C, Mods);
  return true;
}

//===----------------------------------------------------------------------===//
// One instruction each, and the end of a vertex shader
//===----------------------------------------------------------------------===//

/// What follows runs behind the shader proper. The end that stood at the return goes.
static void emitEndOfShader(ZGPUFastISel &S, uint64_t Mods) {
  // The old end is remembered before the field is overwritten, and erased only after the new one
  // stands. The insertion point is then computed anew, since it may have referred to the erased
  // instruction.
  MachineInstr *Last = S.LastBBInfo.EndInsertPt;
  S.LastBBInfo.EndInsertPt = S.emit(ZGPU::END).addImm(Mods);
  S.LastBBInfo.IsBeforeReturn = true;
  if (Last) {
    Last->eraseFromParent();
    S.recomputeInsertPt();
  }
}

/// A byte twice in 16 bits: whatever stands first in it does so there, too.
static Register repeatByte(ZGPUFastISel &S, Register Byte) {
  S.moveToGPR(Byte, MVT::i8);
  // The shift drops leftovers above the byte, and the AND removes them from the lower copy. So
  // 0x05 becomes 0x0505, with five zeros in front as in the byte itself.
  Register High = S.emitInst_rr(ZGPU::HISHLri, Half, Byte, Source::imm(8));
  return S.emitInst_rr(ZGPU::HORrr, Half, High,
                       S.emitInst_rr(ZGPU::HANDri, Half, Byte, Source::imm(255)));
}

bool ZGPUHandleDX11Intrinsic(ZGPUFastISel &S, const CallInst &Call, unsigned ID, bool Saturate) {
  // Each case emits its instruction directly, except that bytes need help: their bits are reversed
  // by another handler, and for zgpu_clzs they are doubled first. The cases without a destination
  // use no registers, only these modifiers.
  const uint64_t Mods = getModifiers(S, Call, Saturate);
  auto GetSource = [&](unsigned Operand) { return S.getRegForValue(Call.getArgOperand(Operand)); };
  const bool IsByte = Call.getType()->isIntegerTy(8);
  switch (ID) {
  case Intrinsic::zgpu_bfrev:
    if (IsByte)
      return ZGPUHandleBitReverse(S, Call);
    S.buildInstr_r(ZGPU::BFREVr, S.getRegForValue(&Call), GetSource(0), Mods);
    return true;
  case Intrinsic::zgpu_clzs:
    S.buildInstr_r(ZGPU::CLZSr, S.getRegForValue(&Call),
                   IsByte ? repeatByte(S, GetSource(0)) : GetSource(0), Mods);
    return true;
  case Intrinsic::zgpu_mgen:
    S.buildInstr(ZGPU::MGENrr, S.getRegForValue(&Call), GetSource(0), GetSource(1), Mods);
    return true;
  case Intrinsic::zgpu_chmask:
    S.emit(ZGPU::CHMASK).addImm(Mods);
    return true;
  case Intrinsic::zgpu_chsh:
    S.emit(ZGPU::CHSH).addImm(Mods);
    return true;
  case Intrinsic::zgpu_endvs:
    emitEndOfShader(S, Mods);
    return true;
  default:
    assert(false && "Above DX 11 intrinsic yet to support");
  }
}

//===----------------------------------------------------------------------===//
// Halves of 64-bit integers
//===----------------------------------------------------------------------===//

bool ZGPUHandleExtract(ZGPUFastISel &S, const CallInst &Call, bool High) {
  Register Dst = S.getRegForValue(&Call), Src = S.getRegForValue(Call.getArgOperand(0));
  if (!Dst || !Src)
    return false;
  // High counts as 0 or 1 here: the low word is in Src, the high word in the register behind it.
  S.emitCopy(Dst, Src + High);
  return true;
}

bool ZGPUHandleComposeI64(ZGPUFastISel &S, const CallInst &Call) {
  Register Low = S.getRegForValue(Call.getArgOperand(0));
  Register High = S.getRegForValue(Call.getArgOperand(1)), Dst = S.getRegForValue(&Call);
  if (!Low || !High || !Dst)
    return false;
  // The words already lie side by side in the result's own registers, so there is nothing to copy.
  if (High == Low + 1 && Dst == Low)
    return true;
  // The high word goes first: if it lies in Dst, copying the low word before it would overwrite
  // it.
  S.emitCopy(Dst + 1, High);
  S.emitCopy(Dst, Low);
  return true;
}

} // namespace zgpu
