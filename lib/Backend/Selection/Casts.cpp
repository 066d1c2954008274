//===- Casts.cpp - Casts between numbers ----------------------------------===//
//
// Vectors are cast element by element. A cast between the floating precisions can also
// go into the instruction that computes its operand, which then writes its result in
// the other precision.
//
// Booleans are 0 or 1 in half registers. Above the lowest byte, a byte register may hold
// anything.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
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

static bool canFoldDestConversion(const Instruction &Def, const Instruction &Cast) {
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

bool foldDestConversion(ZGPUFastISel &S, const Instruction &Cast) {
  if (NoDCvtFolding || ((S.ShaderKindFlags & ZGPUFastISel::OpenCLModule) &&
                        getContextFPRoundingMode(S.Context) < NumRoundingModifiers))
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
  if (S.lookUpRecord(*Def).Flags & SelectionRecord::Converted)
    return true;
  if (Def->getParent() != Cast.getParent() && isMixedMultiplyAdd(*Def)) // it's selected already
    return false;
  const unsigned From = Def->getType()->getScalarSizeInBits(),
                 To = Cast.getType()->getScalarSizeInBits();
  if (!canFoldDestConversion(*Def, Cast) || std::min(From, To) != 16 || std::max(From, To) != 32)
    return false;
  S.UpdateValueMap(Operand, S.getRegForValue(&Cast), 1);
  S.getRecord(*Def).Flags |= SelectionRecord::Converted;
  return true;
}

//===----------------------------------------------------------------------===//
// Integers
//===----------------------------------------------------------------------===//

static bool isFullClass(const ZGPUFastISel &S, Register Reg) {
  return ZGPURegisterInfo::isFullPrecisionRegisterClass(S.getRegClass(Reg));
}

static bool emitZeroExtend(ZGPUFastISel &S, const User &I, EVT VT, EVT SrcVT,
                           const TargetRegisterClass *, Register Dst, Register Src) {
  constexpr unsigned MAX_SRC_VT_BITS = 32;
  const bool IsFull = isFullClass(S, Src);
  if (SrcVT == MVT::i8) {
    S.moveToGPR(Src, SrcVT);
    Src = S.emitInst_rr(ZGPU::HANDri, &ZGPU::HalfRCRegClass, Src, Source::imm(255));
  }
  assert(SrcVT.getSizeInBits() <= MAX_SRC_VT_BITS && "Unsupported src type in ZERO/ANY_EXTENED");
  if (VT == MVT::i8) {
    S.buildInstr_r(ZGPU::HIMOVrr, Dst, Src);
  } else if (VT == MVT::i16) {
    if (IsFull)
      S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(IntToShort));
    else
      S.emit(TargetOpcode::COPY, Dst).addReg(Src);
  } else if (VT == MVT::i32 || VT == MVT::i64) {
    if (IsFull)
      S.buildInstr_r(ZGPU::IMOVrr, Dst, Src);
    else
      S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(ZeroExtendShort));
    if (VT == MVT::i64)
      S.buildInstr_r(ZGPU::IMOVri, Dst + 1, Source::imm(0));
  } else {
    assert(false && "Unsupported zero extend \n");
  }
  return true;
}

/// All ones for true.
static void extendBool(ZGPUFastISel &S, EVT VT, Register Dst, Register Src) {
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

static bool emitSignExtend(ZGPUFastISel &S, const User &I, EVT VT, EVT SrcVT,
                           const TargetRegisterClass *RC, Register Dst, Register Src) {
  if (VT == MVT::i64) {
    if (SrcVT == MVT::i32)
      S.buildInstr_r(ZGPU::IMOVrr, Dst, Src);
    else
      emitSignExtend(S, I, MVT::i32, SrcVT, RC, Dst, Src);
    S.buildInstr(ZGPU::ASHRri, Dst + 1, Dst, Source::imm(31));
  } else if (SrcVT == MVT::i1 && (VT == MVT::i8 || VT == MVT::i16 || VT == MVT::i32)) {
    extendBool(S, VT, Dst, Src);
  } else if (SrcVT == MVT::i8 && VT == MVT::i16) {
    S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(SignExtendByte));
  } else if (SrcVT == MVT::i8 && VT == MVT::i32) {
    Register Short =
        S.emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Src, Source::imm(SignExtendByte));
    S.buildInstr(ZGPU::CVTr, Dst, Short, Source::imm(SignExtendShort));
  } else if (SrcVT == MVT::i16 && VT == MVT::i32) {
    S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(SignExtendShort));
  } else {
    assert(false && "Unsupported sign extend \n");
  }
  return true;
}

static bool emitTruncate(ZGPUFastISel &S, const User &I, EVT VT, EVT SrcVT,
                         const TargetRegisterClass *RC, Register Dst, Register Src, unsigned Bits) {
  const uint64_t Mods = S.getUniformityOperandFlags(I);
  const uint64_t ResultMods =
      Mods | (S.getRegClass(Dst) == &ZGPU::PredRCRegClass ? Mod::PredicateResult : 0);
  auto MaskInto = [&](Register Reg) {
    S.buildInstr(ZGPU::HANDri, Dst, Reg, Source::imm((1u << Bits) - 1), ResultMods);
    return true;
  };
  if (SrcVT == MVT::i64 && VT == MVT::i32) {
    S.buildInstr_r(ZGPU::IMOVrr, Dst, Src, Mods);
    return true;
  }
  if (!isFullClass(S, Src)) {
    if (VT == MVT::i16) {
      S.buildInstr_r(ZGPU::HIMOVrr, Dst, Src, Mods);
      return true;
    }
    S.moveToGPR(Src, SrcVT == MVT::i8 ? EVT(MVT::i8) : EVT(MVT::i16));
    return MaskInto(Src);
  }

  if (VT == MVT::i1 && !(S.ShaderKindFlags & ZGPUFastISel::OpenCLModule) && isa<Instruction>(I) &&
      getPreambleBool(&I)) {
    // The preamble has left 0 or 1.
    if (S.getRegClass(Dst) == &ZGPU::HalfRCRegClass) {
      S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(IntToShort), Mods);
      return true;
    }
  }
  if (VT == MVT::i16) {
    S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(IntToShort), Mods);
    return true;
  }
  return MaskInto(S.emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Src, Source::imm(IntToShort)));
}

//===----------------------------------------------------------------------===//
// Floats
//===----------------------------------------------------------------------===//

static bool emitFPRound(ZGPUFastISel &S, const User &I, EVT VT, EVT SrcVT,
                        const TargetRegisterClass *RC, Register Dst, Register Src) {
  if (VT != MVT::f16 || SrcVT != MVT::f32)
    return false;
  uint64_t Mods = S.addUniformityFlags(I, S.getWriteMaskForVT(VT));
  const Value *Operand = I.getOperand(0);
  if (getIntrinsicID(Operand) == Intrinsic::zgpu_absneg && S.TRI.isConstRegisterClass(RC)) {
    // Constants are read in either precision; only the sign is left to do.
    static constexpr SourceModifier Modifiers[] = {Absolute, Negate, NegatedAbsolute};
    auto *Call = cast<CallInst>(Operand);
    const uint64_t Which = cast<ConstantInt>(Call->getArgOperand(1))->getZExtValue();
    assert(Which < array_lengthof(Modifiers) && "no such change of the sign");
    S.buildInstr_r(ZGPU::HFABSNEGr, Dst, S.getRegForValue(Call->getArgOperand(0)),
                   Mod::source(0).with(Mods, Modifiers[Which]));
    return true;
  }
  const unsigned Mode = getContextFPRoundingMode(S.Context);
  if ((S.ShaderKindFlags & ZGPUFastISel::OpenCLModule) && Mode < NumRoundingModifiers)
    Mods = Mod::Output.with(Mods, Mode + 1);
  S.buildInstr(ZGPU::CVTr, Dst, Src, Source::imm(FloatToHalf), Mods);
  return true;
}

//===----------------------------------------------------------------------===//
// All casts that change a width
//===----------------------------------------------------------------------===//

bool selectCast(ZGPUFastISel &S, const User &I, unsigned ISDOpcode) {
  if (auto *Cast = dyn_cast<Instruction>(&I))
    if (foldDestConversion(S, *Cast))
      return true;
  const Value *Operand = I.getOperand(0);
  const EVT VT = S.getLegalVT(I.getType()->getScalarType()),
            SrcVT = S.getLegalVT(Operand->getType()->getScalarType());
  Register Dst = S.getRegForValue(&I, nullptr, Register(), /*ExprAsValue=*/true),
           Src = S.getRegForValue(Operand);
  if (!Dst || !Src)
    return false;

  auto *Vector = dyn_cast<FixedVectorType>(I.getType());
  const unsigned Count = Vector ? Vector->getNumElements() : 1;
  const unsigned Bits = I.getType()->getScalarSizeInBits();
  bool Done = true;
  for (unsigned E = 0; E != Count;
       ++E, Dst = Dst + getNumRegComponents(VT), Src = Src + getNumRegComponents(SrcVT)) {
    const TargetRegisterClass *SrcRC = S.getRegClass(Src);
    if (VT == SrcVT) {
      for (unsigned C = 0; C != getNumRegComponents(VT); ++C)
        S.emitCopy(Dst + C, Src + C, true, true);
      continue;
    }
    switch (ISDOpcode) {
    case ISD::ZERO_EXTEND:
    case ISD::ANY_EXTEND:
      emitZeroExtend(S, I, VT, SrcVT, SrcRC, Dst, Src);
      break;
    case ISD::SIGN_EXTEND:
      emitSignExtend(S, I, VT, SrcVT, SrcRC, Dst, Src);
      break;
    case ISD::TRUNCATE:
      emitTruncate(S, I, VT, SrcVT, SrcRC, Dst, Src, VT == MVT::i1 ? 1 : Bits);
      break;
    case ISD::FP_EXTEND:
      Done &= emitFPExtend(S, I, VT, SrcVT, SrcRC, Dst, Src);
      break;
    default:
      Done &= emitFPRound(S, I, VT, SrcVT, SrcRC, Dst, Src);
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

bool selectIntToFP(ZGPUFastISel &S, const Instruction &I) {
  const Value *Operand = I.getOperand(0);
  const EVT VT = S.getLegalVT(I.getType()), SrcVT = S.getLegalVT(Operand->getType());
  const bool IsSigned = isa<SIToFPInst>(I);
  if ((VT != MVT::f32 && VT != MVT::f16) || SrcVT.isVector() || SrcVT.getSizeInBits() > 32)
    return false;
  EVT WorkVT = SrcVT == MVT::i1 ? getBoolVT(S, Operand) : SrcVT;
  const Register Dst = S.getRegForValue(&I);
  Register Src = S.getRegForValue(Operand, S.getRegClassForScalarVT(WorkVT));
  if (!Dst || !Src)
    return false;
  if (isFullClass(S, Src))
    WorkVT = MVT::i32;
  else if (SrcVT != MVT::i8)
    WorkVT = MVT::i16;

  const uint64_t NearestEven = Mod::Output.with(S.getUniformityOperandFlags(I), OutputEven);
  uint64_t Mods = NearestEven;
  if (SrcVT == MVT::i1 && IsSigned) {
    Register Extended = S.MRI.createVirtualRegister(S.getRegClassForScalarVT(WorkVT));
    extendBool(S, WorkVT, Extended, Src);
    Src = Extended;
  } else if (WorkVT == MVT::i8) {
    S.moveToGPR(Src, WorkVT);
    Src = IsSigned ? S.emitInst_rr(ZGPU::CVTr, &ZGPU::HalfRCRegClass, Src,
                                   Source::imm(SignExtendByte), Mods)
                   : S.emitInst_rr(ZGPU::HANDri, &ZGPU::HalfRCRegClass, Src, Source::imm(255));
  }
  const bool IsWide = WorkVT == MVT::i32;
  if (IsWide && VT == MVT::f16 && !(S.ShaderKindFlags & ZGPUFastISel::OpenCLModule))
    Mods = S.getUniformityOperandFlags(I);
  const unsigned From =
      IsWide ? (IsSigned ? ZGPU::S32 : ZGPU::U32) : (IsSigned ? ZGPU::S16 : ZGPU::U16);
  S.buildInstr(ZGPU::CVTr, Dst, Src,
               Source::imm(conversion(From, VT == MVT::f32 ? ZGPU::F32 : ZGPU::F16)), Mods);
  return true;
}

bool selectFPToInt(ZGPUFastISel &S, const Instruction &I) {
  EVT VT = S.getLegalVT(I.getType());
  const EVT SrcVT = S.getLegalVT(I.getOperand(0)->getType());
  if (VT == MVT::i1 || VT == MVT::i8)
    VT = MVT::i16;
  if ((SrcVT != MVT::f32 && SrcVT != MVT::f16) || (VT != MVT::i16 && VT != MVT::i32))
    return false;
  const Register Src = S.getRegForValue(I.getOperand(0)), Dst = S.getRegForValue(&I);
  if (!Dst)
    return false;
  const bool IsSigned = isa<FPToSIInst>(I), IsWide = VT == MVT::i32;
  const unsigned To =
      IsWide ? (IsSigned ? ZGPU::S32 : ZGPU::U32) : (IsSigned ? ZGPU::S16 : ZGPU::U16);
  S.buildInstr(ZGPU::CVTr, Dst, Src,
               Source::imm(conversion(SrcVT == MVT::f32 ? ZGPU::F32 : ZGPU::F16, To)),
               S.getUniformityOperandFlags(I));
  return true;
}

} // namespace zgpu
