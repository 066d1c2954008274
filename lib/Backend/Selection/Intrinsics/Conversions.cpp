//===- Conversions.cpp - Conversions with a rounding mode, rounding -------===//
//
// One instruction converts between all types of 16 and 32 bits. It is told both types,
// how to round, and whether what doesn't fit is clamped.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

namespace {

/// How a conversion rounds, as the intrinsics say it. The instruction knows the first four.
enum RoundingMode : unsigned { NoRounding, ToNearestEven, Up, Down, AwayFromZero };

// One intrinsic with the type it reads and the type it gives. ZGPUHandleConversion searches by ID
// and takes the first match, so a second row with the same ID would never be reached.
struct ConversionRow {
  unsigned ID;
  unsigned From, To; ///< ZGPU::DataType
};

/// A source may be an immediate or a register.
struct OpcodePair {
  unsigned Imm, Reg;
};

} // namespace

// Six rows for one source type, one per destination. The name is pasted together: f16 and the
// first row give tessaly_f162f16. No comma follows the last row, so uses of the macro are
// separated by commas like plain rows.
#define CONVERSIONS_FROM(Name, Type)                                                               \
  {Intrinsic::tessaly_##Name##2f16, Type, ZGPU::F16},                                              \
      {Intrinsic::tessaly_##Name##2f32, Type, ZGPU::F32},                                          \
      {Intrinsic::tessaly_##Name##2s16, Type, ZGPU::S16},                                          \
      {Intrinsic::tessaly_##Name##2s32, Type, ZGPU::S32},                                          \
      {Intrinsic::tessaly_##Name##2u16, Type, ZGPU::U16}, {                                        \
    Intrinsic::tessaly_##Name##2u32, Type, ZGPU::U32                                               \
  }

// Six sources times six destinations make 36 rows, those with equal types included. The latter
// convert nothing and get their opcodes from getSameTypeOpcodes.
static constexpr ConversionRow ConversionRows[] = {
    CONVERSIONS_FROM(f16, ZGPU::F16), CONVERSIONS_FROM(f32, ZGPU::F32),
    CONVERSIONS_FROM(s16, ZGPU::S16), CONVERSIONS_FROM(s32, ZGPU::S32),
    CONVERSIONS_FROM(u16, ZGPU::U16), CONVERSIONS_FROM(u32, ZGPU::U32),
};

// Indexed by RoundingMode, so the rows must keep the order of the enum: plain move, nearest even,
// ceiling for Up, floor for Down, away from zero.
static constexpr OpcodePair RoundHalf[] = {{ZGPU::HFMOVri, ZGPU::HFMOVrr},
                                           {ZGPU::HFRNDNEi, ZGPU::HFRNDNEr},
                                           {ZGPU::HFCEILi, ZGPU::HFCEILr},
                                           {ZGPU::HFLOORi, ZGPU::HFLOORr},
                                           {ZGPU::HFRNDAZi, ZGPU::HFRNDAZr}};
// Same order as RoundHalf. Both tables are indexed by the same code, so a new mode needs a row in
// each of them.
static constexpr OpcodePair RoundFloat[] = {{ZGPU::FMOVri, ZGPU::FMOVrr},
                                            {ZGPU::FRNDNEi, ZGPU::FRNDNEr},
                                            {ZGPU::FCEILi, ZGPU::FCEILr},
                                            {ZGPU::FLOORi, ZGPU::FLOORr},
                                            {ZGPU::FRNDAZi, ZGPU::FRNDAZr}};

/// Roundings have room for a few floats only, and for none with a sign.
static bool isRoundingImmediate(ZGPUFastISel &S, const Value *V, EVT VT) {
  // The sign bit decides, so -0.0 is refused just as -1.5 is. A value that isn't a constant float
  // gives a null FP and the answer false, which sends callers to the register form.
  auto *FP = dyn_cast<ConstantFP>(V);
  return FP && !FP->isNegative() && S.TLI.isFPImmLegal(FP->getValueAPF(), VT);
}

//===----------------------------------------------------------------------===//
// Conversions
//===----------------------------------------------------------------------===//

/// For the same type on both sides: a move, or a rounding of floats.
static const OpcodePair *getSameTypeOpcodes(unsigned Type, uint64_t Mode) {
  // Static, because the function returns the addresses of these two pairs.
  static constexpr OpcodePair MoveShort = {ZGPU::HIMOVri, ZGPU::HIMOVrr};
  static constexpr OpcodePair MoveInt = {ZGPU::IMOVri, ZGPU::IMOVrr};
  // Integers have nothing to round, so their mode is ignored, even one beyond the enum. Signed and
  // unsigned types of the same width share a move.
  if (Type != ZGPU::F16 && Type != ZGPU::F32)
    return Type == ZGPU::S16 || Type == ZGPU::U16 ? &MoveShort : &MoveInt;
  // The mode is a plain number from the call, and the tables end at AwayFromZero. A mode of 5
  // gives null instead of a read behind the table.
  if (Mode > AwayFromZero)
    return nullptr;
  // The condition picks the table and the index picks the row: F32 with mode 2, Up, gives FCEILi
  // and FCEILr.
  return &(Type == ZGPU::F16 ? RoundHalf : RoundFloat)[Mode];
}

// Operands of the call: the value, a flag for clamping and the rounding mode. The last two must be
// constants, or the casts below fail.
bool ZGPUHandleConversion(ZGPUFastISel &S, const CallInst &Call) {
  const ConversionRow *Row = find_if(
      ConversionRows, [&](const ConversionRow &R) { return R.ID == getIntrinsicID(&Call); });
  assert(Row != std::end(ConversionRows) && "Unsupported conversion intrinsic!");
  const Value *V = Call.getArgOperand(0);
  // Clamping needs both the flag and a pair of types that isValidTypePair accepts. For other pairs
  // the flag is dropped and the conversion is still selected.
  const bool Saturate = !cast<ConstantInt>(Call.getArgOperand(1))->isZero() &&
                        ZGPUInstrInfo::isValidTypePair(Row->From, Row->To);
  const uint64_t Mode = cast<ConstantInt>(Call.getArgOperand(2))->getZExtValue();
  // A rounding of a float constant is limited to what isRoundingImmediate allows; moves and
  // conversions take any scalar constant. So -1.5 from f32 to f32 is an immediate with NoRounding,
  // but goes through a register with Up.
  const bool IsRounding = isa<ConstantFP>(V) && Row->From == Row->To && Mode != NoRounding;
  const bool IsImm = IsRounding ? isRoundingImmediate(S, V, S.getLegalVT(V->getType()))
                                : isa<ConstantInt>(V) || isa<ConstantFP>(V);

  const OpcodePair Convert = {ZGPU::CVTi, ZGPU::CVTr};
  const OpcodePair *Opcodes = &Convert;
  // The assignment happens when the types are equal; otherwise Opcodes keeps pointing to Convert.
  // Null means an unknown mode, and nothing has been emitted by then.
  if (Row->From == Row->To && !(Opcodes = getSameTypeOpcodes(Row->From, Mode)))
    return false;
  Register Dst = S.getRegForValue(&Call);
  const Register Src = IsImm ? Register() : S.getRegForValue(V);
  // Nothing changes the bits here, so a COPY is enough, which the register allocator can remove.
  // The IR types are compared, not the types of the row: from s32 to u32 without clamping both are
  // i32.
  if (Mode == NoRounding && !Saturate && !IsImm && Call.getType() == V->getType()) {
    S.emit(TargetOpcode::COPY, Dst).addReg(Src);
    return true;
  }

  InstrBuilder MIB = S.emit(IsImm ? Opcodes->Imm : Opcodes->Reg, Dst);
  if (!IsImm)
    MIB.addReg(Src);
  else if (auto *FP = dyn_cast<ConstantFP>(V))
    MIB.addFPImm(FP);
  else
    MIB.addImm(cast<ConstantInt>(V)->getSExtValue());
  // Source type above bit 8, destination below: types numbered 3 and 5 would give 0x305. Moves and
  // roundings lack this operand, so the test must match the choice of opcodes above.
  if (Row->From != Row->To)
    MIB.addImm(Row->From << 8 | Row->To);
  // Two bits have room for the modes 0 to 3. When equal types are rounded away from zero, the
  // opcode itself, FRNDAZ or HFRNDAZ, says so.
  MIB.addImm(Mod::Output.with(Mod::ComponentX | (Saturate ? Mod::Saturate : 0), Mode & 3));
  return true;
}

//===----------------------------------------------------------------------===//
// Rounding
//===----------------------------------------------------------------------===//

static bool emitRounding(ZGPUFastISel &S, const CallInst &Call, RoundingMode Mode) {
  EVT VT = S.getLegalVT(Call.getType());
  const bool IsFull = VT == MVT::f32;
  const Value *V = Call.getArgOperand(0);
  Register Dst = S.getRegForValue(&Call);
  // Whatever isn't f32 has been taken for a half above. This check refuses a result that isn't in
  // a half register then, before any rounding is emitted.
  if (S.getRegClass(Dst) != (IsFull ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass))
    return false;
  const OpcodePair &Opcodes = (IsFull ? RoundFloat : RoundHalf)[Mode];
  // The constant isn't folded here; the instruction rounds it. A constant with a sign or without
  // an immediate form goes on to the register path below.
  if (isRoundingImmediate(S, V, VT)) {
    S.emit(Opcodes.Imm, Dst).addFPImm(cast<ConstantFP>(V)).addImm(Mod::ComponentX);
    return true;
  }
  Register Src = S.getRegForValue(V);
  // The operand may have another legal type than the result. It is brought to VT first, since the
  // opcode was chosen for VT.
  emitConvert(S, VT, Src, S.getLegalVT(V->getType()));
  S.buildInstr_r(Opcodes.Reg, Dst, Src);
  return true;
}

bool ZGPUHandleRoundAZ(ZGPUFastISel &S, const CallInst &Call) {
  return emitRounding(S, Call, AwayFromZero);
}

// Ties go to the even neighbour: 2.5 becomes 2 and 3.5 becomes 4.
bool ZGPUHandleRoundNE(ZGPUFastISel &S, const CallInst &Call) {
  return emitRounding(S, Call, ToNearestEven);
}

/// The same angle between -pi and pi: fract(x / 2pi + 0.5) * 2pi - pi
bool ZGPUHandlePiReduce(ZGPUFastISel &S, const CallInst &Call, bool Saturate) {
  // Worked through for x = 4.712, three quarters of a turn: times 1/2pi is 0.75, plus 0.5 is 1.25,
  // its fraction is 0.25, times 2pi is 1.571, minus pi is -1.571. That is the same angle, one turn
  // lower.
  constexpr float Pi = 3.1415927410125732f, TwoPi = 6.2831854820251465f;
  constexpr float OneByTwoPi = 0.15915493667125702f;
  EVT VT = S.getLegalVT(Call.getType());
  const TargetRegisterClass *RC = S.getRegClassForScalarVT(VT);
  const bool IsFull = RC == &ZGPU::FullRCRegClass;
  const uint64_t Mods = S.getWriteMaskForVT(VT) | (Saturate ? Mod::Saturate : 0);
  Type *Ty = IsFull ? Type::getFloatTy(S.Context) : Type::getHalfTy(S.Context);
  // ConstantFP::get rounds the number to Ty, so a half calculation uses the nearest halves of
  // these constants.
  auto GetConstant = [&](double Value) { return cast<ConstantFP>(ConstantFP::get(Ty, Value)); };
  // The factor is moved to a register of its own, as the multiplication used here reads two
  // registers. The addition below takes its constant directly.
  auto MultiplyBy = [&](Register Reg, double Factor) {
    Register K = S.MRI.createVirtualRegister(RC);
    S.emit(IsFull ? ZGPU::FMOVri : ZGPU::HFMOVri, K).addFPImm(GetConstant(Factor)).addImm(Mods);
    return S.emitInst_rr(IsFull ? ZGPU::FMULrr : ZGPU::HFMULrr, RC, Reg, K, Mods);
  };
  // The parameter Mods hides the outer one, so that the last step can add a negation that the
  // first addition must not have.
  auto Add = [&](Register Dst, Register Reg, double Addend, uint64_t Mods) {
    S.emit(IsFull ? ZGPU::FADDri : ZGPU::HFADDri, Dst)
        .addReg(Reg)
        .addFPImm(GetConstant(Addend))
        .addImm(Mods);
    return Dst;
  };

  Register Dst = S.getRegForValue(&Call);
  Register Turns = MultiplyBy(S.getRegForValue(Call.getArgOperand(0)), OneByTwoPi);
  Turns = Add(S.MRI.createVirtualRegister(RC), Turns, 0.5, Mods);
  Register Fraction = S.MRI.createVirtualRegister(RC);
  emitFract(S, VT, Fraction, Turns, Saturate);
  // The second source is negated, which makes this addition of pi a subtraction. A fraction from 0
  // up to 1 thus ends between -pi and pi.
  Add(Dst, MultiplyBy(Fraction, TwoPi), Pi, Mods | Mod::source(1).put(Negate));
  return Dst.isValid();
}

} // namespace zgpu
