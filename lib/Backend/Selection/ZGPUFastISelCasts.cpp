//===- ZGPUFastISelCasts.cpp - Casts between numbers ----------------------===//
//
// Vectors are cast element by element. A cast between the floating precisions can also
// go into the instruction that computes its operand, which then writes its result in
// the other precision.
//
// Booleans are 0 or 1 in half registers. Above the lowest byte, a byte register may hold
// anything.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Context.h"
#include "Foundation/Intrinsics.h"
#include "llvm/CodeGen/ISDOpcodes.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

extern cl::opt<bool> NoDCvtFolding;

/// Bits 25 and 26 hold one of the context's rounding modes 0 to 2, plus 1. Without it the hardware
/// rounds toward zero.
static constexpr unsigned NumRoundingModifiers = 3;

//===----------------------------------------------------------------------===//
// Conversions by the instruction in front
//===----------------------------------------------------------------------===//

bool ZGPUFastISel::canFoldDestConversion(const Instruction &Def, const Instruction &Cast) {
  switch (Def.getOpcode()) {
  case Instruction::FAdd:
  case Instruction::FSub:
  case Instruction::FMul:
  case Instruction::FDiv:
    return true;
  case Instruction::Call:
    break;
  default:
    return false;
  }
  switch (getIntrinsicID(&Def)) {
  case Intrinsic::zgpu_mad:
  case Intrinsic::zgpu_imad:
  case Intrinsic::zgpu_umad:
    return true;
  case Intrinsic::zgpu_interp:
  case Intrinsic::zgpu_interpolate: {
    auto *First = dyn_cast<Constant>(Def.getOperand(0));
    return First && !First->isNullValue();
  }
  case Intrinsic::cos:
  case Intrinsic::sin:
  case Intrinsic::exp2:
  case Intrinsic::log2:
  case Intrinsic::sqrt:
  case Intrinsic::zgpu_rcp:
  case Intrinsic::zgpu_rsq:
    return isa<FPTruncInst>(Cast);
  default:
    return false;
  }
}

bool ZGPUFastISel::foldDestConversion(const Instruction &Cast) {
  if (NoDCvtFolding || ((ShaderKindFlags & OpenCLModule) &&
                        getContextFPRoundingMode(Context) < NumRoundingModifiers))
    return false;
  auto *Operand = dyn_cast<Instruction>(Cast.getOperand(0));
  if (!Operand || !(isa<FPTruncInst>(Cast) || isa<FPExtInst>(Cast)) ||
      count_if(Operand->users(), [](const User *U) { return !isCombineCall(U); }) != 1)
    return false;

  // A clamp may itself be folded into the instruction in front of it.
  const Instruction *Def = Operand;
  if (getIntrinsicID(Operand) == Intrinsic::zgpu_clamp)
    if (auto *Clamped = dyn_cast<Instruction>(Operand->getOperand(0)))
      if (canFoldResultModifier(*Clamped) && Clamped->hasOneUse())
        Def = Clamped;
  if (lookUpRecord(*Def).Flags & SelectionRecord::Converted)
    return true;
  if (Def->getParent() != Cast.getParent() && isMixedMultiplyAdd(*Def)) // it's selected already
    return false;
  const unsigned From = Def->getType()->getScalarSizeInBits(),
                 To = Cast.getType()->getScalarSizeInBits();
  if (!canFoldDestConversion(*Def, Cast) || std::min(From, To) != 16 || std::max(From, To) != 32)
    return false;
  UpdateValueMap(Operand, getRegForValue(&Cast), 1);
  getRecord(*Def).Flags |= SelectionRecord::Converted;
  return true;
}

//===----------------------------------------------------------------------===//
// Integers
//===----------------------------------------------------------------------===//

static bool isFullClass(const ZGPUFastISel &S, Register Reg) {
  return ZGPURegisterInfo::isFullPrecisionRegisterClass(S.getRegClass(Reg));
}

bool ZGPUFastISel::emitZeroExtend(const User &I, EVT VT, EVT SrcVT, const RegClass *, Register Dst,
                                  Register Src) {
  constexpr unsigned MAX_SRC_VT_BITS = 32;
  const bool IsFull = isFullClass(*this, Src);
  if (SrcVT == MVT::i8) {
    moveToGPR(Src, SrcVT);
    Src = emitInst_rr(ZGPU::HANDri, &ZGPU::HalfRCRegClass, Src, Source::imm(255));
  }
  assert(SrcVT.getSizeInBits() <= MAX_SRC_VT_BITS && "Unsupported src type in ZERO/ANY_EXTENED");
  if (VT == MVT::i8) {
    buildInstr_r(ZGPU::HIMOVrr, Dst, Src);
  } else if (VT == MVT::i16) {
    if (IsFull)
      buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(IntToShort));
    else
      emit(TargetOpcode::COPY, Dst).addReg(Src);
  } else if (VT == MVT::i32 || VT == MVT::i64) {
    if (IsFull)
      buildInstr_r(ZGPU::IMOVrr, Dst, Src);
    else
      buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(ZeroExtendShort));
    if (VT == MVT::i64)
      buildInstr_r(ZGPU::IMOVri, Dst + 1, Source::imm(0));
  } else {
    assert(false && "Unsupported zero extend \n");
  }
  return true;
}

/// All ones for true.
static void extendBool(ZGPUFastISel &S, EVT VT, Register Dst, Register Src) {
  using Source = ZGPUFastISel::Source;
  const bool IsFull = isFullClass(S, Src);
  const TargetRegisterClass *RC = IsFull ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass;
  const unsigned Move = IsFull ? ZGPU::IMOVri : ZGPU::HIMOVri;
  Register Zero = S.emitInst_r(Move, RC, Source::imm(0));
  Register Ones = S.emitInst_r(Move, RC, Source::imm(IsFull ? -1 : 65535));
  const bool Fits = IsFull == (VT == MVT::i32);
  Register Result = Fits ? Dst : S.MRI.createVirtualRegister(RC);
  S.moveToGPR(Src, IsFull ? MVT::i32 : MVT::i16);
  S.buildInstr_rrr(IsFull ? ZGPU::BSELECTrrr : ZGPU::HBSELECTrrr, Result, Ones, Src, Zero);
  if (!Fits)
    S.buildInstr(ZGPU::CVTr, Dst, Result, Source::imm(IsFull ? IntToShort : SignExtendShort));
}

bool ZGPUFastISel::emitSignExtend(const User &I, EVT VT, EVT SrcVT, const RegClass *RC,
                                  Register Dst, Register Src) {
  if (VT == MVT::i64) {
    if (SrcVT == MVT::i32)
      buildInstr_r(ZGPU::IMOVrr, Dst, Src);
    else
      emitSignExtend(I, MVT::i32, SrcVT, RC, Dst, Src);
    buildInstr(ZGPU::ASHRri, Dst + 1, Dst, Source::imm(31));
  } else if (SrcVT == MVT::i1 && (VT == MVT::i8 || VT == MVT::i16 || VT == MVT::i32)) {
    extendBool(*this, VT, Dst, Src);
  } else if (SrcVT == MVT::i8 && VT == MVT::i16) {
    buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(SignExtendByte));
  } else if (SrcVT == MVT::i8 && VT == MVT::i32) {
    Register Short =
        emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Src, Source::imm(SignExtendByte));
    buildInstr(ZGPU::CVTr, Dst, Short, Source::imm(SignExtendShort));
  } else if (SrcVT == MVT::i16 && VT == MVT::i32) {
    buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(SignExtendShort));
  } else {
    assert(false && "Unsupported sign extend \n");
  }
  return true;
}

bool ZGPUFastISel::emitTruncate(const User &I, EVT VT, EVT SrcVT, const RegClass *RC, Register Dst,
                                Register Src, unsigned Bits) {
  const uint64_t Mods = getUniformityOperandFlags(I);
  const uint64_t ResultMods =
      Mods | (getRegClass(Dst) == &ZGPU::PredRCRegClass ? Mod::PredicateResult : 0);
  auto MaskInto = [&](Register Reg) {
    buildInstr(ZGPU::HANDri, Dst, Reg, Source::imm((1u << Bits) - 1), ResultMods);
    return true;
  };
  if (SrcVT == MVT::i64 && VT == MVT::i32) {
    buildInstr_r(ZGPU::IMOVrr, Dst, Src, Mods);
    return true;
  }
  if (!isFullClass(*this, Src)) {
    if (VT == MVT::i16) {
      buildInstr_r(ZGPU::HIMOVrr, Dst, Src, Mods);
      return true;
    }
    moveToGPR(Src, SrcVT == MVT::i8 ? EVT(MVT::i8) : EVT(MVT::i16));
    return MaskInto(Src);
  }

  if (VT == MVT::i1 && !(ShaderKindFlags & OpenCLModule) && isa<Instruction>(I) &&
      getPreambleBool(&I)) {
    // The preamble has left 0 or 1.
    if (getRegClass(Dst) == &ZGPU::HalfRCRegClass) {
      buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(IntToShort), Mods);
      return true;
    }
  }
  if (VT == MVT::i16) {
    buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(IntToShort), Mods);
    return true;
  }
  return MaskInto(emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Src, Source::imm(IntToShort)));
}

//===----------------------------------------------------------------------===//
// Floats
//===----------------------------------------------------------------------===//

bool ZGPUFastISel::emitFPRound(const User &I, EVT VT, EVT SrcVT, const RegClass *RC, Register Dst,
                               Register Src) {
  if (VT != MVT::f16 || SrcVT != MVT::f32)
    return false;
  uint64_t Mods = addUniformityFlags(I, getWriteMaskForVT(VT));
  const Value *Operand = I.getOperand(0);
  if (getIntrinsicID(Operand) == Intrinsic::zgpu_absneg && TRI.isConstRegisterClass(RC)) {
    // Constants are read in either precision; only the sign is left to do.
    static constexpr SourceModifier Modifiers[] = {Absolute, Negate, NegatedAbsolute};
    auto *Call = cast<CallInst>(Operand);
    const uint64_t Which = cast<ConstantInt>(Call->getArgOperand(1))->getZExtValue();
    assert(Which < array_lengthof(Modifiers) && "no such change of the sign");
    buildInstr_r(ZGPU::HFABSNEGr, Dst, getRegForValue(Call->getArgOperand(0)),
                 Mod::source(0).with(Mods, Modifiers[Which]));
    return true;
  }
  const unsigned Mode = getContextFPRoundingMode(Context);
  if ((ShaderKindFlags & OpenCLModule) && Mode < NumRoundingModifiers)
    Mods = Mod::Output.with(Mods, Mode + 1);
  buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(FloatToHalf), Mods);
  return true;
}

//===----------------------------------------------------------------------===//
// All casts that change a width
//===----------------------------------------------------------------------===//

bool ZGPUFastISel::selectCast(const User &I, unsigned ISDOpcode) {
  if (auto *Cast = dyn_cast<Instruction>(&I))
    if (foldDestConversion(*Cast))
      return true;
  const Value *Operand = I.getOperand(0);
  const EVT VT = getLegalVT(I.getType()->getScalarType()),
            SrcVT = getLegalVT(Operand->getType()->getScalarType());
  Register Dst = getRegForValue(&I, nullptr, Register(), /*ExprAsValue=*/true),
           Src = getRegForValue(Operand);
  if (!Dst || !Src)
    return false;

  auto *Vector = dyn_cast<FixedVectorType>(I.getType());
  const unsigned Count = Vector ? Vector->getNumElements() : 1;
  const unsigned Bits = I.getType()->getScalarSizeInBits();
  bool Done = true;
  for (unsigned E = 0; E != Count;
       ++E, Dst = Dst + getNumRegComponents(VT), Src = Src + getNumRegComponents(SrcVT)) {
    const RegClass *SrcRC = getRegClass(Src);
    if (VT == SrcVT) {
      for (unsigned C = 0; C != getNumRegComponents(VT); ++C)
        emitCopy(Dst + C, Src + C, true, true);
      continue;
    }
    switch (ISDOpcode) {
    case ISD::ZERO_EXTEND:
    case ISD::ANY_EXTEND:
      emitZeroExtend(I, VT, SrcVT, SrcRC, Dst, Src);
      break;
    case ISD::SIGN_EXTEND:
      emitSignExtend(I, VT, SrcVT, SrcRC, Dst, Src);
      break;
    case ISD::TRUNCATE:
      emitTruncate(I, VT, SrcVT, SrcRC, Dst, Src, VT == MVT::i1 ? 1 : Bits);
      break;
    case ISD::FP_EXTEND:
      Done &= emitFPExtend(I, VT, SrcVT, SrcRC, Dst, Src);
      break;
    default:
      Done &= emitFPRound(I, VT, SrcVT, SrcRC, Dst, Src);
    }
  }
  return Done;
}

//===----------------------------------------------------------------------===//
// Between integers and floats
//===----------------------------------------------------------------------===//

/// The integer type in which a boolean arrives: that of the compare that makes it.
static EVT getBoolVT(ZGPUFastISel &S, const Value *V) {
  auto *Compare = dyn_cast<CmpInst>(V);
  if (!Compare || !Compare->hasOneUse() || isa<PHINode>(Compare->user_back()))
    return MVT::i16;
  const EVT VT = S.getLegalVT(Compare->getOperand(0)->getType());
  return VT == MVT::i8 ? VT : VT == MVT::i32 || VT == MVT::f32 ? EVT(MVT::i32) : EVT(MVT::i16);
}

bool ZGPUFastISel::selectIntToFP(const Instruction &I) {
  const Value *Operand = I.getOperand(0);
  const EVT VT = getLegalVT(I.getType()), SrcVT = getLegalVT(Operand->getType());
  const bool IsSigned = isa<SIToFPInst>(I);
  if ((VT != MVT::f32 && VT != MVT::f16) || SrcVT.isVector() || SrcVT.getSizeInBits() > 32)
    return false;
  EVT WorkVT = SrcVT == MVT::i1 ? getBoolVT(*this, Operand) : SrcVT;
  const Register Dst = getRegForValue(&I);
  Register Src = getRegForValue(Operand, getRegClassForScalarVT(WorkVT));
  if (!Dst || !Src)
    return false;
  if (isFullClass(*this, Src))
    WorkVT = MVT::i32;
  else if (SrcVT != MVT::i8)
    WorkVT = MVT::i16;

  const uint64_t NearestEven = Mod::Output.with(getUniformityOperandFlags(I), OutputEven);
  uint64_t Mods = NearestEven;
  if (SrcVT == MVT::i1 && IsSigned) {
    Register Extended = MRI.createVirtualRegister(getRegClassForScalarVT(WorkVT));
    extendBool(*this, WorkVT, Extended, Src);
    Src = Extended;
  } else if (WorkVT == MVT::i8) {
    moveToGPR(Src, WorkVT);
    Src = IsSigned ? emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Src,
                                 Source::imm(SignExtendByte), Mods)
                   : emitInst_rr(ZGPU::HANDri, &ZGPU::HalfRCRegClass, Src, Source::imm(255));
  }
  const bool IsWide = WorkVT == MVT::i32;
  if (IsWide && VT == MVT::f16 && !(ShaderKindFlags & OpenCLModule))
    Mods = getUniformityOperandFlags(I);
  const unsigned From =
      IsWide ? (IsSigned ? ZGPU::S32 : ZGPU::U32) : (IsSigned ? ZGPU::S16 : ZGPU::U16);
  buildInstr(ZGPU::CVTr, Dst, Src,
             Source::imm(conversion(From, VT == MVT::f32 ? ZGPU::F32 : ZGPU::F16)), Mods);
  return true;
}

bool ZGPUFastISel::selectFPToInt(const Instruction &I) {
  EVT VT = getLegalVT(I.getType());
  const EVT SrcVT = getLegalVT(I.getOperand(0)->getType());
  if (VT == MVT::i1 || VT == MVT::i8)
    VT = MVT::i16;
  if ((SrcVT != MVT::f32 && SrcVT != MVT::f16) || (VT != MVT::i16 && VT != MVT::i32))
    return false;
  const Register Src = getRegForValue(I.getOperand(0)), Dst = getRegForValue(&I);
  if (!Dst)
    return false;
  const bool IsSigned = isa<FPToSIInst>(I), IsWide = VT == MVT::i32;
  const unsigned To =
      IsWide ? (IsSigned ? ZGPU::S32 : ZGPU::U32) : (IsSigned ? ZGPU::S16 : ZGPU::U16);
  buildInstr(ZGPU::CVTr, Dst, Src,
             Source::imm(conversion(SrcVT == MVT::f32 ? ZGPU::F32 : ZGPU::F16, To)),
             getUniformityOperandFlags(I));
  return true;
}

} // namespace zgpu
