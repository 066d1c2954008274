//===- AddressArithmetic.cpp - Address arithmetic, overflow ---------------===//
//
// Wide addresses are a pair of registers, so a sum has a carry:
//
//   calc.addr(%p, %offset)   =>   IADDrr %lo, %p.lo, %offset
//                                 UCMP32rr %carry, %lo, %p.lo   (is the sum smaller?)
//                                 IADDrr %hi, %carry, %p.hi
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zgpu {

static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

//===----------------------------------------------------------------------===//
// Addresses
//===----------------------------------------------------------------------===//

/// Distances are written as pointers. The number behind one takes a single register.
static const Value *getDistance(const CallInst &Call) {
  const Value *Offset = Call.getArgOperand(1);
  auto *Cast = dyn_cast<IntToPtrInst>(Offset);
  return Cast && Cast->getParent() == Call.getParent() && Cast->getSrcTy()->isIntegerTy(32)
             ? Cast->getOperand(0)
             : Offset;
}

/// Does the address move forwards? Then no sign counts against the high word.
static bool isForwards(const Value *Offset, const DataLayout &DL) {
  auto *Cast = dyn_cast<Operator>(Offset);
  return Cast && Cast->getOpcode() == Instruction::IntToPtr &&
         gpuKnownBits(Cast->getOperand(0), DL).isNonNegative();
}

/// The high word of a sum. Offsets of kernels have 32 bits and a sign.
static void emitHighSum(ZGPUFastISel &S, const CallInst &Call, Register Dst, Register Base,
                        Register Offset, Register Carry) {
  const Value *OffsetOp = Call.getArgOperand(1);
  if (OffsetOp->getType()->isIntegerTy(64)) {
    S.buildInstr_rrr(ZGPU::ISAD32rrr, Dst, Register(Base + 1), Register(Offset + 1), Carry);
  } else if (Call.getModule()->getNamedMetadata(ModuleName::NonnegativeOffsetEnable) ||
             !(S.ShaderKindFlags & ZGPUFastISel::OpenCLModule) || isForwards(OffsetOp, S.DL)) {
    S.buildInstr(ZGPU::IADDrr, Dst, Carry, Register(Base + 1), 0);
  } else {
    Register Sign = S.emitInst_rr(ZGPU::ISHRri, Full, Offset, Source::imm(31), 0);
    S.buildInstr_rrr(ZGPU::ISAD32rrr, Dst, Register(Base + 1), Sign, Carry,
                     Mod::source(1).with(Mod::ComponentX, Negate));
  }
}

bool ZGPUHandleAddressCalc(ZGPUFastISel &S, const CallInst &Call) {
  if (!isa<BitCastInst>(Call.getCalledOperand()) && !useCountDiffers(S, Call, /*CountAll=*/false))
    return true;
  const Register Dst = S.getRegForValue(&Call);
  const unsigned Size = S.getNumRegsForValue(&Call);

  // Loads of data that was moved know where it is.
  const bool IsNeeded = none_of(Call.users(), [](const User *U) {
    auto *I = dyn_cast<Instruction>(U);
    return I && I->getMetadata(ModuleName::PromoteToBuffer);
  });
  if (!IsNeeded) {
    for (unsigned I = 0; I != Size; ++I)
      S.buildInstr_r(ZGPU::IMOVri, Dst + I, Source::imm(0), 0);
    return true;
  }

  const Register Base = S.getRegForValue(Call.getArgOperand(0));
  auto *Constant = dyn_cast<llvm::Constant>(Call.getArgOperand(1));
  if (Constant && Constant->isNullValue()) {
    for (unsigned I = 0; I != Size; ++I)
      S.buildInstr_r(ZGPU::IMOVrr, Dst + I, Register(Base + I), 0);
    return true;
  }
  const Register Offset = S.getRegForValue(getDistance(Call));
  S.buildInstr(ZGPU::IADDrr, Dst, Base, Offset, 0);
  if (Size == 1)
    return true;
  Register Carry =
      S.emitInst_rrr(ZGPU::UCMP32rr, Full, Dst, Base, Source::imm(Comparison::Less), 0);
  emitHighSum(S, Call, Dst + 1, Base, Offset, Carry);
  return true;
}

//===----------------------------------------------------------------------===//
// Overflow: the result and, in the next register, whether it is wrong
//===----------------------------------------------------------------------===//

/// Has the operation registers of its own for the type? Longer integers were taken apart before.
static bool isSingleWord(const CallInst &Call, bool &IsHalf) {
  const Type *DstTy = Call.getType(), *Ty = Call.getArgOperand(0)->getType();
  assert(DstTy->isStructTy() && "Wrong Overflow Sub type");
  if (!Ty->isIntOrIntVectorTy())
    assert(false && "Unsupported type in Overflow Sub \n");
  IsHalf = Ty->isIntegerTy(16);
  return IsHalf || Ty->isIntegerTy(32);
}

/// The sum is smaller than a summand when it has wrapped.
bool ZGPUHandleUAddWithOverflow(ZGPUFastISel &S, const CallInst &Call, bool Saturate) {
  static constexpr BinaryOpcodes Add = ZGPU_BINARY_OPCODES(IADD);
  static constexpr BinaryOpcodes HalfAdd = ZGPU_BINARY_OPCODES(HIADD);
  bool IsHalf;
  if (!isSingleWord(Call, IsHalf))
    return false;
  uint64_t Mods = Mod::ComponentX | (Saturate ? Mod::Saturate : 0);
  const Register Dst = S.getRegForValue(&Call);
  if (!emitBinaryOp(S, Call, IsHalf ? HalfAdd : Add, Dst, Mods))
    return false;
  Register Summand = S.getRegForValue(Call.getArgOperand(1));
  S.moveToGPR(Summand, IsHalf ? MVT::i16 : MVT::i32);
  S.buildInstr_rrr(IsHalf ? ZGPU::UCMP16rr : ZGPU::UCMP32rr, Dst + 1, Dst, Summand,
                   Source::imm(Comparison::Less), Mods);
  return true;
}

bool ZGPUHandleUSubWithOverflow(ZGPUFastISel &S, const CallInst &Call, bool Saturate) {
  static constexpr BinaryOpcodes Sub = ZGPU_BINARY_OPCODES(ISUB);
  static constexpr BinaryOpcodes HalfSub = ZGPU_BINARY_OPCODES(HISUB);
  bool IsHalf;
  if (!isSingleWord(Call, IsHalf))
    return false;
  uint64_t Mods = Mod::ComponentX | (Saturate ? Mod::Saturate : 0);
  const Register Dst = S.getRegForValue(&Call);
  const Value *A = Call.getArgOperand(0), *B = Call.getArgOperand(1);
  return emitBinaryOp(S, Call, IsHalf ? HalfSub : Sub, Dst, Mods) &&
         emitCompare(S, Call, CmpInst::ICMP_ULT, Dst + 1, A, B, S.getLegalVT(A->getType()),
                     /*BoolResult=*/true);
}

} // namespace zgpu
