//===- Arithmetic.cpp - Additions and multiplications ---------------------===//
//
// Instructions with two sources come in forms for registers and immediates.
// emitBinaryOp finds the form for the operands at hand; the handlers choose the opcode
// for the type. Integers are multiplied in halves of 16 bits:
//
//   a * b = lo(a) * lo(b) + (hi(a) * lo(b) << 16) + (hi(b) * lo(a) << 16)
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Negations.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

using Opcodes = BinaryOpcodes;
// Selects additions, subtractions, multiplications and short sequences built from them. A handler
// picks a table of opcodes by type and a word of modifiers, and emitBinaryOp chooses between the
// rr, ri and ir forms after it has folded negations and constants into both. The modifiers name
// sources by position, so they have to be swapped along with the operands. Multiplications of 32
// bits and emitMulAddImm chain three steps on 16-bit halves, each of which takes the sum of the
// one before.
static constexpr Opcodes FADD = ZGPU_BINARY_OPCODES(FADD), HFADD = ZGPU_BINARY_OPCODES(HFADD),
                         IADD = ZGPU_BINARY_OPCODES(IADD), HIADD = ZGPU_BINARY_OPCODES(HIADD),
                         ISUB = ZGPU_BINARY_OPCODES(ISUB), HISUB = ZGPU_BINARY_OPCODES(HISUB),
                         FMUL = ZGPU_BINARY_OPCODES(FMUL), HFMUL = ZGPU_BINARY_OPCODES(HFMUL),
                         IMUL16 = ZGPU_BINARY_OPCODES(IMUL16), UMULL = ZGPU_BINARY_OPCODES(UMULL);

// Negation bits are toggled with xor where signs are folded, so that two negations of the same
// source cancel.
static constexpr uint64_t NegateSource0 = Mod::source(0).put(Negate),
                          NegateSource1 = Mod::source(1).put(Negate);

static uint64_t getModifiers(bool Saturate, bool Converted) {
  return Mod::ComponentX | (Saturate ? Mod::Saturate : 0) | (Converted ? Mod::SwapPrecision : 0);
}

//===----------------------------------------------------------------------===//
// Two sources
//===----------------------------------------------------------------------===//

namespace {

/// A constant operand: an immediate, or a register when the instruction has no room for it.
struct ConstantSource {
  // A valid Reg goes before FP and Int in addTo, and emitBinaryOp takes the rr form because of it.
  Register Reg;
  const ConstantFP *FP = nullptr;
  int64_t Int = 0;

  void addTo(InstrBuilder &MIB) const {
    if (Reg)
      MIB.addReg(Reg);
    else if (FP)
      MIB.addFPImm(FP);
    else
      MIB.addImm(Int);
  }
};

} // namespace

/// Instructions take the magnitude of a float; its sign becomes a modifier.
static ConstantSource makeConstantSource(ZGPUFastISel &S, const Instruction &I, const Value *V,
                                         uint64_t NegateBit, uint64_t &Mods) {
  constexpr unsigned ImmBits = 10;
  ConstantSource Source;
  EVT VT = S.getLegalVT(V->getType());
  if (auto *Int = dyn_cast<ConstantInt>(V)) {
    Source.Int = Int->getSExtValue();
    // Whether the bits are read as signed depends on the instruction, so the same constant can fit
    // for one user and need a register for another.
    if (!fitsImmBits(Int->getValue(), ImmBits, isSignedImmUser(I)))
      Source.Reg = materializeInt(S, VT, Source.Int);
    return Source;
  }
  Source.FP = cast<ConstantFP>(V);
  if (Source.FP->isNegative()) {
    // x + -2.0 becomes x + 2.0 with the second source negated. If that source was negated already,
    // as in x - -2.0, the xor clears the bit and a plain addition remains.
    Source.FP = ConstantFP::get(S.Context, abs(Source.FP->getValueAPF()));
    Mods ^= NegateBit;
  }
  // Tests the magnitude, not the original constant. A register gets the magnitude too, so the
  // modifier is needed in either form.
  if (!S.TLI.isFPImmLegal(Source.FP->getValueAPF(), VT))
    Source.Reg = materializeFP(S, VT, Source.FP);
  return Source;
}

bool emitBinaryOp(ZGPUFastISel &S, const Instruction &I, const BinaryOpcodes &Table, Register Dst,
                  uint64_t &Mods) {
  auto IsNumber = [](const Value *V) { return isa<ConstantInt>(V) || isa<ConstantFP>(V); };
  const Value *A0 = I.getOperand(0), *A1 = I.getOperand(1);
  if (I.getType()->isFloatingPointTy()) {
    bool Negates0 = false, Negates1 = false;
    A0 = takeNegation(I, A0, Negates0);
    A1 = takeNegation(I, A1, Negates1);
    Mods ^= (Negates0 ? NegateSource0 : 0) | (Negates1 ? NegateSource1 : 0);
  }
  // Integer subtractions have opcodes of their own and depend on the order. A float subtraction
  // arrives as an addition with a negated source, so it may be swapped: 1.0 - x becomes -x + 1.0,
  // and the negation moves with x.
  const bool IsCommutative = Table.rr != ZGPU::ISUBrr && Table.rr != ZGPU::HISUBrr &&
                             Table.rr != ZGPU::USUBrr && Table.rr != ZGPU::HUSUBrr;
  if (IsNumber(A0) && !IsNumber(A1) && IsCommutative) {
    std::swap(A0, A1);
    Mods = Mod::swapSources(Mods);
  }
  // Unless the chip can combine a constant register with an immediate, the other source has to be
  // moved out of one.
  auto GetOtherSource = [&](const Value *V) {
    Register Reg = S.getRegForValue(V);
    if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE))
      S.moveToGPR(Reg, S.getLegalVT(V->getType()));
    return Reg;
  };

  // Two constants end up here as well: the first one gets a register and the second one is the
  // immediate.
  if (IsNumber(A1)) {
    Register R0 = GetOtherSource(A0);
    ConstantSource C = makeConstantSource(S, I, A1, NegateSource1, Mods);
    InstrBuilder MIB = S.emit(C.Reg ? Table.rr : Table.ri, Dst).addReg(R0);
    C.addTo(MIB);
    MIB.addImm(Mods);
    return true;
  }
  // Reached for integer subtractions such as 5 - x, as the swap above has moved the constant of
  // every other operation to the right.
  if (IsNumber(A0)) {
    Register R1 = GetOtherSource(A1);
    ConstantSource C = makeConstantSource(S, I, A0, NegateSource0, Mods);
    InstrBuilder MIB = S.emit(C.Reg ? Table.rr : Table.ir, Dst);
    C.addTo(MIB);
    MIB.addReg(R1).addImm(Mods);
    return true;
  }

  Register R0 = S.getRegForValue(A0), R1 = S.getRegForValue(A1);
  // Only one source may be a constant register.
  if (S.TRI.isConstRegisterClass(S.getRegClass(R0)) &&
      S.TRI.isConstRegisterClass(S.getRegClass(R1))) {
    EVT VT = S.getLegalVT(A1->getType()); // a product can be wider
    R1 = S.emitInst_r(S.TII.getMoveOpcodeForVT(getRegComponentVT(VT)), S.getRegClassForScalarVT(VT),
                      R1);
  }
  S.buildInstr(Table.rr, Dst, R0, R1, S.addUniformityFlags(I, Mods));
  return true;
}

//===----------------------------------------------------------------------===//
// Handlers
//===----------------------------------------------------------------------===//

/// The product of two halves that is widened for a sum of floats, which only that reads. The shader
/// doesn't mind that it isn't rounded in between.
static const Instruction *matchHalfProduct(const Instruction &Sum, const Value *V) {
  using namespace PatternMatch;
  // Both the product and its extension must have a single use. Otherwise the product would have to
  // be computed anyway, and folding it would save nothing.
  const Value *Product;
  if (!match(V, m_OneUse(m_FPExt(m_OneUse(m_Value(Product))))) || !Product->getType()->isHalfTy())
    return nullptr;
  auto *I = dyn_cast<Instruction>(Product);
  // Leaving out a rounding step needs the contract flag on both instructions. The factors must not
  // be constants, since the combined instruction is built from three registers.
  return I && I->getOpcode() == Instruction::FMul && I->hasAllowContract() &&
                 Sum.hasAllowContract() && I->getParent() == Sum.getParent() &&
                 !isa<Constant>(I->getOperand(0)) && !isa<Constant>(I->getOperand(1))
             ? I
             : nullptr;
}

/// Some chips add the product of two halves to a float at once. Which operand of Sum is the
/// product?
static Optional<unsigned> findHalfProduct(const Instruction &Sum) {
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_MIXED_MAD) || !Sum.getType()->isFloatTy())
    return None;
  // Operand 0 is tried first. If both operands are products, the second one is computed as usual
  // and serves as the addend.
  for (unsigned I : {0, 1})
    if (matchHalfProduct(Sum, Sum.getOperand(I)) && !isa<Constant>(Sum.getOperand(1 - I)))
      return I;
  return None;
}

// findHalfProduct looks at the type and operands but not at the opcode, so that is tested here.
// The Optional counts as true when it holds an index, even index 0.
bool isMixedMultiplyAdd(const Instruction &Sum) {
  return Sum.getOpcode() == Instruction::FAdd && findHalfProduct(Sum);
}

static bool selectMixedMultiplyAdd(ZGPUFastISel &S, const Instruction &Sum, uint64_t Mods) {
  const Optional<unsigned> I = findHalfProduct(Sum);
  if (!I)
    return false;
  // Reads the factors past the extension and the multiplication, so neither of them needs a
  // register. The match can't be null, because findHalfProduct has just made it for the same
  // operand.
  const Instruction &Product = *matchHalfProduct(Sum, Sum.getOperand(*I));
  Register A = S.getRegForValue(Product.getOperand(0)), B = S.getRegForValue(Product.getOperand(1)),
           C = S.getRegForValue(Sum.getOperand(1 - *I));
  S.moveToGPR(A, MVT::f16);
  S.moveToGPR(B, MVT::f16);
  S.moveToGPR(C, MVT::f32);
  S.buildInstr_rrr(ZGPU::MAD32F16rrr, S.getRegForValue(&Sum), A, B, C,
                   S.addUniformityFlags(Sum, Mods));
  return true;
}

bool selectAdd(ZGPUFastISel &S, const Instruction &I, bool Saturate, bool Converted) {
  EVT VT = S.getLegalVT(I.getType());
  // Tried first, because emitBinaryOp would ask for the register of the extended product. A
  // refusal emits nothing, and the ordinary addition follows.
  if (!Converted && selectMixedMultiplyAdd(S, I, getModifiers(Saturate, false)))
    return true;
  if (VT.isVector())
    assert(false && "Unsupported type in add \n");
  if (VT == MVT::i64)
    assert(0 && "IADD 64 is not supported.");
  uint64_t Mods = S.addUniformityFlags(I, getModifiers(Saturate, Converted));
  Register Dst = S.getRegForValue(&I);
  // Of the integers, i32 has its own table and narrower ones take HIADD; i64 must not get here.
  const Opcodes &Table = VT == MVT::f32         ? FADD
                         : VT.isFloatingPoint() ? HFADD
                         : VT == MVT::i32       ? IADD
                                                : HIADD;
  emitBinaryOp(S, I, Table, Dst, Mods);
  return Dst.isValid();
}

bool selectSub(ZGPUFastISel &S, const Instruction &I, bool Saturate) {
  EVT VT = S.getLegalVT(I.getType());
  assert(!VT.isVector() && "Unsupported type in sub");
  assert(VT != MVT::i64 && "ISUB 64 is not supported.");
  Register Dst = S.getRegForValue(&I);
  uint64_t Mods = getModifiers(Saturate, false);
  // a - b is emitted as a + -b for floats. If b is itself a negation that emitBinaryOp can take,
  // the bit is toggled back and a + b remains.
  if (VT.isFloatingPoint())
    Mods |= NegateSource1;
  const Opcodes &Table = VT == MVT::f32         ? FADD
                         : VT.isFloatingPoint() ? HFADD
                         : VT == MVT::i32       ? ISUB
                                                : HISUB;
  emitBinaryOp(S, I, Table, Dst, Mods);
  return Dst.isValid();
}

// Types other than i32 need one instruction. For i32 take a = 0x00030002 and b = 0x00050004: the
// low halves give 2 * 4 = 8, the next step adds 3 * 4 << 16 and the last one 5 * 2 << 16, which
// makes 0x00160008. The product of the high halves would start at bit 32 and is left out.
bool selectMul(ZGPUFastISel &S, const Instruction &I, bool Saturate, bool Converted) {
  EVT VT = S.getLegalVT(I.getType());
  assert(!VT.isVector() && "Unsupported type in mul");
  assert(VT != MVT::i64 && "IMUL 64 is not supported.");
  uint64_t Mods = getModifiers(Saturate, Converted);
  Register Dst = S.getRegForValue(&I);
  if (VT != MVT::i32) {
    emitBinaryOp(S, I, VT == MVT::f32 ? FMUL : VT.isFloatingPoint() ? HFMUL : IMUL16, Dst, Mods);
    return Dst.isValid();
  }
  Register A = S.getRegForValue(I.getOperand(0)), B = S.getRegForValue(I.getOperand(1));
  // The two later steps take registers. emitBinaryOp fetches the operands on its own and can still
  // use an immediate.
  S.moveToGPR(A, VT);
  S.moveToGPR(B, VT);
  Register Low = S.MRI.createVirtualRegister(&ZGPU::FullRCRegClass);
  // emitBinaryOp may swap the modifiers, and the steps below need them as they were.
  uint64_t LowMods = Mods;
  emitBinaryOp(S, I, UMULL, Low, LowMods);
  Register Sum = S.emitInst_rrr(ZGPU::IMADSH16rrr, &ZGPU::FullRCRegClass, A, B, Low, Mods);
  // The same instruction with A and B exchanged adds the other cross product.
  S.buildInstr_rrr(ZGPU::IMADSH16rrr, Dst, B, A, Sum, Mods);
  return Dst.isValid();
}

bool selectFNeg(ZGPUFastISel &S, const Instruction &I, bool Saturate, bool Converted) {
  const EVT VT = S.getLegalVT(I.getType());
  if (VT != MVT::f32 && VT != MVT::f16)
    return false;
  Register Dst = S.getRegForValue(&I), Src = S.getRegForValue(I.getOperand(0));
  // The negation is a modifier on the source, so the sign changes without arithmetic.
  S.buildInstr_r(VT == MVT::f32 ? ZGPU::FABSNEGr : ZGPU::HFABSNEGr, Dst, Src,
                 S.addUniformityFlags(I, getModifiers(Saturate, Converted) | NegateSource0));
  return Dst.isValid();
}

/// Whatever an undefined value is, its register keeps it.
bool selectFreeze(ZGPUFastISel &S, const Instruction &I) {
  const EVT VT = S.getLegalVT(I.getType());
  Register Dst = S.getRegForValue(&I), Src = S.getRegForValue(I.getOperand(0));
  const unsigned Move = S.TII.getMoveOpcodeForVT(getRegComponentVT(VT));
  // A value in two registers takes two moves, Src to Dst and Src + 1 to Dst + 1.
  for (unsigned C = 0, Count = S.getNumRegsForValue(&I); C != Count; ++C)
    S.buildInstr_r(Move, Dst + C, Register(Src + C));
  return Dst.isValid();
}

// Computes Addend + Index * Factor in 32 bits; a null Addend means that there is nothing to add.
// Factor 16 becomes a shift by 4, factor 1 needs no shift, and 12 is multiplied in halves. Factor
// 0 isn't a power of two, so it is multiplied too and leaves the addend.
void emitMulAddImm(ZGPUFastISel &S, Register Dst, Register Addend, Register Index,
                   uint64_t Factor) {
  constexpr uint64_t Mods = Mod::ComponentX | Mod::ComputesIndex;
  const TargetRegisterClass *Full = &ZGPU::FullRCRegClass;
  if (!isPowerOf2_64(Factor)) {
    Register K = materializeInt(S, MVT::i32, Factor);
    Register Low;
    if (Addend) {
      S.moveToGPR(Index, MVT::i32);
      // The addend enters with the product of the low halves, which saves an addition at the end.
      // With factor 12, index 5 and addend 100, Low is already 160, and the two steps that follow
      // add 0.
      Low = S.emitInst_rrr(ZGPU::UMAD16rrr, Full, K, Index, Addend, Mods);
    } else {
      Low = S.emitInst_rr(ZGPU::UMULLrr, Full, K, Index, Mods);
    }
    Register Sum = S.emitInst_rrr(ZGPU::UMADSH16rrr, Full, K, Index, Low, Mods);
    S.buildInstr_rrr(ZGPU::UMADSH16rrr, Dst, Index, K, Sum, Mods);
    return;
  }
  if (Factor != 1)
    Index = S.emitInst_rr(ZGPU::ISHLri, Full, Index, Source::imm(Log2_64(Factor)), Mods);
  if (Addend)
    S.buildInstr(ZGPU::UADDrr, Dst, Addend, Index, Mods);
  else
    S.emit(TargetOpcode::COPY, Dst).addReg(Index);
}

//===----------------------------------------------------------------------===//
// Floating remainder: a - trunc(a / b) * b
//===----------------------------------------------------------------------===//

static bool emitFRem(ZGPUFastISel &S, const Instruction &I, const TargetRegisterClass *RC,
                     unsigned Reciprocal, unsigned Multiply, unsigned Truncate,
                     unsigned MultiplyAdd) {
  // For a = 7 and b = 2 the inverse is 0.5, the quotient 3.5 and the whole part 3, so the result
  // is -3 * 2 + 7 = 1. Truncation goes towards zero, which gives the result the sign of a: -7 and
  // 2 make -1.
  Register A = S.getRegForValue(I.getOperand(0)), B = S.getRegForValue(I.getOperand(1));
  Register Dst = S.getRegForValue(&I);
  // Has to come before the reciprocal, which reads B.
  enforceEFUArgument(S, B);
  Register Inverse = S.emitInst_r(Reciprocal, RC, B, 0);
  Register Quotient = S.emitInst_rr(Multiply, RC, Inverse, A, 0);
  Register Whole = S.emitInst_r(Truncate, RC, Quotient, 0);
  S.buildInstr_rrr(MultiplyAdd, Dst, Whole, B, A, Mod::ComponentX | NegateSource0);
  return true;
}

bool emitFRem32(ZGPUFastISel &S, const Instruction &I) {
  return emitFRem(S, I, &ZGPU::FullRCRegClass, ZGPU::FRCPr, ZGPU::FMULrr, ZGPU::FTRUNCr,
                  ZGPU::FMAD32rrr);
}

bool emitFRem16(ZGPUFastISel &S, const Instruction &I) {
  return emitFRem(S, I, &ZGPU::HalfRCRegClass, ZGPU::HRCPr, ZGPU::HFMULrr, ZGPU::HFTRUNCr,
                  ZGPU::FMAD16rrr);
}

//===----------------------------------------------------------------------===//
// Short sequences
//===----------------------------------------------------------------------===//

void emitFract(ZGPUFastISel &S, EVT VT, Register Dst, Register Src, bool Saturate) {
  // Subtracts the floor, so negative numbers give a positive fraction: -1.25 has the floor -2 and
  // yields 0.75. VT may be a vector, whose components go into the write mask. For elements other
  // than half or float nothing is emitted and Dst isn't written.
  EVT ComponentVT = VT.getScalarType();
  if (ComponentVT != MVT::f16 && ComponentVT != MVT::f32)
    return;
  bool Full = ComponentVT == MVT::f32;
  uint64_t Mods = S.getWriteMaskForVT(VT) | (Saturate ? Mod::Saturate : 0);
  Register Floor = S.emitInst_r(Full ? ZGPU::FLOORr : ZGPU::HFLOORr,
                                S.getRegClassForScalarVT(ComponentVT), Src, Mods);
  S.buildInstr(Full ? ZGPU::FADDrr : ZGPU::HFADDrr, Dst, Src, Floor,
               Mods | Mod::source(1).put(Negate));
}

bool emitMul24(ZGPUFastISel &S, const Instruction &Call, bool Saturate, bool Signed) {
  static constexpr BinaryOpcodes SignedMul = ZGPU_BINARY_OPCODES(IMUL24);
  static constexpr BinaryOpcodes UnsignedMul = ZGPU_BINARY_OPCODES(UMUL24);
  // The arguments of a call are its first operands, so emitBinaryOp finds both factors in the same
  // places as in an ordinary multiplication and folds constants in the same way.
  uint64_t Mods = S.addUniformityFlags(Call, Mod::ComponentX | (Saturate ? Mod::Saturate : 0));
  return emitBinaryOp(S, Call, Signed ? SignedMul : UnsignedMul, S.getRegForValue(&Call), Mods);
}

} // namespace zgpu
