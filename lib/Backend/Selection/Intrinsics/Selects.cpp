//===- Selects.cpp - Selects, bit fields, and other short operations ------===//

#include "Backend/Selection/Addresses.h"
#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

// Turns calls for selects, bit field inserts, last uses, nops and stores of floats as halves into
// machine instructions, with one handler for each kind of call. A handler fetches registers for
// the operands, passes some of them through moveToGPR and writes a result, if there is one, to the
// register that belongs to the call itself. Selects take their opcode from getSelectOpcode, and
// the "greater than" forms go through compareWithZero first. The half store works out one address
// and then steps it from component to component. Only that store can return false, when its
// address or one of its stores can't be emitted.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

//===----------------------------------------------------------------------===//
// Selects
//===----------------------------------------------------------------------===//

/// What a select asks of its condition.
enum class SelectTest { Boolean, SignOfInteger, SignOfFloat };

// IsFull speaks of the two values to choose from, not of the condition, whose width is settled
// before this is called.
static unsigned getSelectOpcode(SelectTest Test, bool IsFull) {
  switch (Test) {
  case SelectTest::Boolean:
    return IsFull ? ZGPU::BSELECTrrr : ZGPU::HBSELECTrrr;
  case SelectTest::SignOfInteger:
    return IsFull ? ZGPU::ISELECTrrr : ZGPU::HISELECTrrr;
  case SelectTest::SignOfFloat:
    return IsFull ? ZGPU::FSELECTrrr : ZGPU::HFSELECTrrr;
  }
  llvm_unreachable("no such test");
}

/// Is the condition greater than zero? The instructions only know greater or equal.
static Register compareWithZero(ZGPUFastISel &S, Register Condition, EVT VT) {
  constexpr unsigned GreaterThan = 2;
  const bool IsFull = VT.getSizeInBits() == 32;
  // The truth value is as wide as the condition, not as the values selected.
  Register Result = S.MRI.createVirtualRegister(S.getRegClassForScalarVT(VT));
  unsigned Opcode = VT.isFloatingPoint() ? (IsFull ? ZGPU::FCMP32ri : ZGPU::FCMP16ri)
                                         : (IsFull ? ZGPU::ICMP32ri : ZGPU::ICMP16ri);
  InstrBuilder Compare = S.emit(Opcode, Result).addReg(Condition);
  // The zero of a float comparison has to be a constant of the condition's own type, so a half is
  // compared with a half 0.0. Integers take a plain immediate.
  if (VT.isFloatingPoint())
    Compare.addFPImm(cast<ConstantFP>(Constant::getNullValue(VT.getTypeForEVT(S.Context))));
  else
    Compare.addImm(0);
  Compare.addImm(GreaterThan).addImm(Mod::ComponentX);
  return Result;
}

// The condition is prepared in up to three steps: a move to a general register, a sign extension
// if it has 8 bits, and a comparison for the "greater than" forms. Each step replaces Condition,
// and Test and TestedVT follow along, so the order matters. The last instruction then reads
// whatever Condition has become.
bool ZGPUHandleSelect(ZGPUFastISel &S, const CallInst &Call) {
  const Value *Tested = Call.getArgOperand(0);
  // The two types are independent: VT decides between full and half opcodes, TestedVT decides how
  // the condition is prepared.
  EVT VT = S.getLegalVT(Call.getType()), TestedVT = S.getLegalVT(Tested->getType());
  assert(VT.getSizeInBits() <= 32 && "a select has one register");
  const bool IsFull = VT.getSizeInBits() == 32;
  Register Dst = S.getRegForValue(&Call), Condition = S.getRegForValue(Tested);
  S.moveToGPR(Condition, TestedVT);
  Register IfTrue = S.getRegForValue(Call.getArgOperand(1));
  Register IfFalse = S.getRegForValue(Call.getArgOperand(2));

  SelectTest Test =
      TestedVT.isFloatingPoint() ? SelectTest::SignOfFloat : SelectTest::SignOfInteger;
  uint64_t Mods = Mod::ComponentX;
  const unsigned ID = getIntrinsicID(&Call);
  // These two intrinsics carry a constant fourth operand. If it is 0, the condition is a truth
  // value rather than a number with a sign, and it then needs no extension from 8 bits either.
  if ((ID == Intrinsic::zgpu_fselx || ID == Intrinsic::zgpu_iselx) &&
      cast<ConstantInt>(Call.getArgOperand(3))->isZero()) {
    Test = SelectTest::Boolean;
  } else if (TestedVT == MVT::i8) { // the instructions look for the sign of 16 bits
    // Take an i8 of -128, which is 0x80. Read as 16 bits with an empty upper byte it would be 128
    // and pass as positive; extended it is 0xFF80 and keeps its sign. TestedVT changes with it, so
    // that a comparison below works on 16 bits.
    Condition =
        S.emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Condition, Source::imm(SignExtendByte), 0);
    TestedVT = MVT::i16;
  }
  switch (ID) {
  case Intrinsic::zgpu_selgt:
  case Intrinsic::zgpu_iselgt:
    // With a condition of 0, a test for greater or equal would pick IfTrue. The comparison 0 > 0
    // gives false, so IfFalse is picked. From here on the condition is a truth value, whatever
    // type it had.
    Condition = compareWithZero(S, Condition, TestedVT);
    Test = SelectTest::Boolean;
    Mods = 0;
    break;
  default:
    break;
  }
  // The condition is the middle source, between the two values, unlike in the call, where it comes
  // first.
  S.buildInstr_rrr(getSelectOpcode(Test, IsFull), Dst, IfTrue, Condition, IfFalse, Mods);
  return true;
}

//===----------------------------------------------------------------------===//
// Bit fields
//===----------------------------------------------------------------------===//

/// Replaces some bits of the base: (Insert << Offset) & Mask | Base & ~Mask
bool ZGPUHandleBFI(ZGPUFastISel &S, const CallInst &Call) {
  // On the second source of an AND this modifier gives the ~Mask of the formula, so one mask,
  // register or immediate, serves both halves of it.
  constexpr uint64_t InvertSource1 = Mod::source(1).with(Mod::ComponentX, Negate);
  // Masks below this go straight into the AND as an immediate. 8 bits at offset 0 give 255 and
  // fit; 8 bits at offset 8 give 65280 and need a register.
  constexpr unsigned ImmediateLimit = 1024;
  assert(Call.getType()->isIntegerTy(32) && "bit fields are inserted into 32 bits");
  auto *Width = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  auto *Offset = dyn_cast<ConstantInt>(Call.getArgOperand(1));
  Register Dst = S.getRegForValue(&Call), Insert = S.getRegForValue(Call.getArgOperand(2));
  Register Base = S.getRegForValue(Call.getArgOperand(3));

  Register MaskReg;
  uint32_t Mask = 0;
  // Both have to be constants for the mask to be known here. If only one is, the mask is made at
  // run time like any other.
  if (Width && Offset) {
    const unsigned Shift = Offset->getZExtValue() & 31;
    // Width and offset count with their low five bits. A width of 8 at offset 4 gives 255 << 4 =
    // 0xFF0, which is 4080 and goes into a register. A width of 0 gives an empty mask, and the
    // base comes through unchanged.
    Mask = ((1u << (Width->getZExtValue() & 31)) - 1) << Shift;
    if (Mask >= ImmediateLimit)
      MaskReg = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(Mask), 0);
    S.moveToGPR(Insert, MVT::i32);
    if (Shift)
      Insert = S.emitInst_rr(ZGPU::ISHLri, Full, Insert, Source::imm(Shift), 0);
  } else {
    Register Shift = S.getRegForValue(Call.getArgOperand(1));
    S.moveToGPR(Shift, MVT::i32);
    // The mask instruction gets the offset as it came. The shift of the inserted bits uses only
    // its low five bits, as the constant case does. MaskReg is set on this path, so the register
    // form of the AND follows.
    MaskReg = S.emitInst_rr(ZGPU::MGENrr, Full, S.getRegForValue(Call.getArgOperand(0)), Shift, 0);
    Shift = S.emitInst_rr(ZGPU::ANDri, Full, Shift, Source::imm(31), 0);
    Insert = S.emitInst_rr(ZGPU::ISHLrr, Full, Insert, Shift, 0);
  }

  // With an immediate mask, the base is the only register that its AND reads.
  if (!MaskReg)
    S.moveToGPR(Base, MVT::i32);
  Source Selected = MaskReg ? Source(MaskReg) : Source::imm(Mask);
  const unsigned And = MaskReg ? ZGPU::ANDrr : ZGPU::ANDri;
  // Width 8, offset 4, Insert 0xAB and Base 0xFFFFFFFF: the shifted 0xAB0 stays whole under the
  // mask 0xFF0, the base keeps 0xFFFFF00F, and the OR gives 0xFFFFFABF. The two parts never share
  // a bit, so the OR can't mix them.
  Register New = S.emitInst_rr(And, Full, Insert, Selected, 0);
  Register Kept = S.emitInst_rr(And, Full, Base, Selected, InvertSource1);
  S.buildInstr(ZGPU::ORrr, Dst, New, Kept, 0);
  return true;
}

//===----------------------------------------------------------------------===//
// Waits and last uses
//===----------------------------------------------------------------------===//

bool ZGPUHandleLastUse(ZGPUFastISel &S, const CallInst &Call) {
  static constexpr unsigned Opcodes[] = {ZGPU::EXTENDREGUSE, ZGPU::EXTENDREGUSE2,
                                         ZGPU::EXTENDREGUSE3, ZGPU::EXTENDREGUSE4};
  const Value *V = Call.getArgOperand(0);
  Register First = S.getRegForValue(V);
  unsigned Count = S.getNumRegsForValue(V);
  assert(Count >= 1 && Count <= 4 && "Unexpected number of regs");
  // The opcode has as many register operands as the value has registers: a value in three
  // registers takes Opcodes[2] with First, First + 1 and First + 2.
  InstrBuilder MIB = S.emit(Opcodes[Count - 1]);
  for (unsigned I = 0; I != Count; ++I)
    MIB.addReg(First + I);
  MIB.addImm(0);
  return true;
}

// Both operands become fields of the instruction, so they have to be constants when the call is
// selected.
bool ZGPUHandleNopWithSync(ZGPUFastISel &S, const CallInst &Call) {
  auto *Repeat = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  auto *SyncBits = dyn_cast<ConstantInt>(Call.getArgOperand(1));
  assert(Repeat && SyncBits && "both operands should be immediates");
  constexpr BitField Syncs{12, 2}; // Mod::LongSync, Mod::ShortSync
  S.emit(ZGPU::NOP)
      .addImm(Repeat->getZExtValue())
      .addImm(Syncs.put(SyncBits->getZExtValue()) | Mod::ComponentX);
  return true;
}

//===----------------------------------------------------------------------===//
// Stores of floats as halves
//===----------------------------------------------------------------------===//

/// Pointer + Index * Stride, in as many registers as the pointer has. The index has a sign.
static Register emitElementAddress(ZGPUFastISel &S, const Value *Pointer, const Value *Index,
                                   unsigned Stride) {
  // For a pointer of two registers this is a 64-bit addition by hand: the low word first, then its
  // carry and the upper part of the scaled index go into the high word.
  Register Start = S.getRegForValue(Pointer), Position = S.getRegForValue(Index);
  const bool IsPair = S.getNumRegsForValue(Pointer) == 2;
  Register Address = S.createResultRegs(Full, IsPair ? 2 : 1, ZGPURI::RegMustVec);
  emitMulAddImm(S, Address, Start, Position, Stride);
  if (IsPair) {
    // An unsigned sum smaller than one of its summands has wrapped, so this is 1 exactly when the
    // low word overflowed.
    Register Carry =
        S.emitInst_rrr(ZGPU::UCMP32rr, Full, Address, Start, Source::imm(Comparison::Less));
    S.moveToGPR(Position, MVT::i32);
    // The bits that the scaling pushes out of the low word, with the sign above them. With Stride
    // 4, Start 0x1000 and index -1, the low word is 0xFFC with a carry of 1. The shift by 30 gives
    // -1, the carry makes it 0, and the high word of the pointer stays as it is.
    Register High = S.emitInst_rr(ZGPU::ASHRri, Full, Position, Source::imm(32 - Log2_32(Stride)));
    High = S.emitInst_rr(ZGPU::IADDrr, Full, High, Carry);
    S.buildInstr(ZGPU::IADDrr, Address + 1, Register(Start + 1), High);
  }
  return Address;
}

// Each component is converted and stored on its own. A constant index costs no instruction, as it
// goes into the displacement: two floats at index 3 have a stride of 4, so their halves land 12
// and 14 bytes after the pointer.
bool ZGPUHandleVStoreHalf(ZGPUFastISel &S, const CallInst &Call) {
  const Value *Data = Call.getArgOperand(0), *Index = Call.getArgOperand(1);
  const Value *Pointer = Call.getArgOperand(2);
  EVT HalfVT =
      S.getLegalVT(cast<PointerType>(Pointer->getType())->getNonOpaquePointerElementType());
  const unsigned Count = getNumRegComponents(S.getLegalVT(Data->getType()));
  const unsigned Size = HalfVT.getStoreSize(), Stride = Count * Size;

  ZGPUAddressMode AM;
  if (auto *Number = dyn_cast<ConstantInt>(Index)) {
    if (!computeAddress(S, Pointer, AM))
      return false;
    AM.Disp += Stride * Number->getZExtValue();
  } else {
    AM.BaseType = ZGPUAddressMode::RegBase;
    AM.BaseReg = emitElementAddress(S, Pointer, Index, Stride);
    AM.AddressSpace = Pointer->getType()->getPointerAddressSpace();
  }

  const bool ClearHints = Count > 4 && Data->hasOneUse();
  Register First = emitUniformLoad(S, S.getLegalVT(Data->getType()), Data, AM);
  for (unsigned I = 0; I != Count; ++I, AM.Disp += Size) {
    Register Half = S.emitInst_rr(ZGPU::CVTr, S.getRegClassForScalarVT(HalfVT), Register(First + I),
                                  Source::imm(FloatToHalf), S.getWriteMaskForVT(HalfVT));
    // The store gets a copy, so whatever it does to its address can't shift the next component,
    // which is counted from AM.
    ZGPUAddressMode Place = AM;
    if (!emitStore(S, HalfVT, Half, Place, ClearHints))
      return false;
  }
  return true;
}

} // namespace zgpu
