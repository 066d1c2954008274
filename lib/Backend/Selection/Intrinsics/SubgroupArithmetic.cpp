//===- SubgroupArithmetic.cpp - Reductions, scans, shuffles ---------------===//
//
// A reduction combines a value of all fibers of a wave, a scan that of all fibers up to
// each one. Later passes turn them into loops over the fibers; here they are one
// instruction. The identity value, which changes nothing, waits in a uniform register.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/Architecture.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Reductions and scans
//===----------------------------------------------------------------------===//

static unsigned getArithMode(const CallInst &Call) {
  // The number goes into the instruction as its mode. ZGPUHandleSubgroupArith compares it with its
  // own constant for clusters, so the 3 has to agree in both places. An intrinsic that isn't
  // listed counts as clustered.
  switch (getIntrinsicID(&Call)) {
  case Intrinsic::zgpu_subgroup_reduce_float:
  case Intrinsic::zgpu_subgroup_reduce_int:
    return 0;
  case Intrinsic::zgpu_subgroup_inclusive_float:
  case Intrinsic::zgpu_subgroup_inclusive_int:
    return 1;
  case Intrinsic::zgpu_subgroup_exclusive_float:
  case Intrinsic::zgpu_subgroup_exclusive_int:
    return 2;
  default: // clustered
    return 3;
  }
}

// The identity has to be a constant, since it is written as an immediate. Where halves have
// uniform registers, it is moved there in its own type.
static Register getIdentity(ZGPUFastISel &S, const Value *Identity) {
  const bool IsHalf = Identity->getType()->getScalarSizeInBits() == 16;
  const bool HasHalves = hasHalfUniformRegisters();
  auto *FP = dyn_cast<ConstantFP>(Identity);
  if (IsHalf && !HasHalves) {
    // The bits of the half are kept as they are, not converted to a float of 32 bits: a half 1.0
    // is 0x3C00, and the full register gets 0x00003C00.
    const APInt Bits =
        FP ? FP->getValueAPF().bitcastToAPInt() : cast<ConstantInt>(Identity)->getValue();
    return S.emitInst_r(ZGPU::IMOVri, &ZGPU::UGPRCRegClass, Source::imm(Bits.getZExtValue()), 0);
  }
  Register Reg = S.MRI.createVirtualRegister(IsHalf ? &ZGPU::HUGPRCRegClass : &ZGPU::UGPRCRegClass);
  if (FP)
    S.emit(IsHalf ? ZGPU::HFMOVri : ZGPU::FMOVri, Reg).addFPImm(FP).addImm(0);
  else
    S.buildInstr_r(IsHalf ? ZGPU::HIMOVri : ZGPU::IMOVri, Reg,
                   Source::imm(cast<ConstantInt>(Identity)->getSExtValue()), 0);
  return Reg;
}

/// A number of 64 bits, also as a vector of two words.
static Register getLongIdentity(ZGPUFastISel &S, const Value *Identity) {
  const unsigned bits = Identity->getType()->getPrimitiveSizeInBits();
  assert(bits == 64 && "Unexpected bit size");
  // The words have to sit side by side, low word first, because the instruction takes them as one
  // operand of two registers.
  Register Pair = S.createResultRegs(&ZGPU::UGPRCRegClass, 2, ZGPURI::RegMustVec);
  for (unsigned I = 0; I != 2; ++I) {
    uint64_t Word = 0;
    // An i64 of 0x100000002 gives the words 2 and 1. A vector of zeros isn't a ConstantDataVector
    // in LLVM but a ConstantAggregateZero; it matches neither branch and Word keeps its 0.
    if (auto *Words = dyn_cast<ConstantDataVector>(Identity))
      Word = Words->getElementAsInteger(I);
    else if (auto *Number = dyn_cast<ConstantInt>(Identity))
      Word = uint32_t(Number->getZExtValue() >> 32 * I);
    else if (!isa<ConstantAggregateZero>(Identity))
      assert(0 && "i64emu should split this value to vector. we should never see this case.");
    S.buildInstr_r(ZGPU::IMOVri, Pair + I, Source::imm(Word), 0);
  }
  return Pair;
}

/// Operands: the operation, its identity, the value, the size of the clusters if there are any.
bool ZGPUHandleSubgroupArith(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned Clustered = 3;
  const Value *Identity = Call.getArgOperand(1), *X = Call.getArgOperand(2);
  // The operation is an immediate of the instruction, so the cast insists on a constant.
  const uint32_t Operation = cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue();
  const unsigned Mode = getArithMode(Call);
  // Only clustered calls have an operand for the size; for the rest the field is 0.
  const uint32_t ClusterSize = Mode == Clustered ? getClusterSize(Call) : 0;
  Type *Ty = X->getType();
  // This holds for i64 and for two i32, which are handled alike as a pair of words. A double fails
  // the integer test, and four i16 fail the test of the scalar size.
  const bool isLongType = Ty->isIntOrIntVectorTy() && Ty->getPrimitiveSizeInBits() == 64 &&
                          Ty->getScalarSizeInBits() >= 32;
  assert((isLongType || !Ty->isVectorTy()) && "isLongType");

  const Register Dst = S.getRegForValue(&Call);
  const Register Unit = isLongType ? getLongIdentity(S, Identity) : getIdentity(S, Identity);
  Register Src = S.getRegForValue(X);
  S.moveToGPR(Src, S.getLegalVT(Ty), /*Force=*/isLongType);
  const bool IsHalf = Ty->getScalarSizeInBits() == 16, IsFloat = Ty->isFloatingPointTy();
  const unsigned Size = isLongType ? 2 : 1;
  // The two result registers must be neighbours, like those of the identity and of the source.
  if (isLongType)
    S.setVectorRegHints(Dst, ZGPURI::RegMustVec, 2, 0);

  InstrBuilder MIB =
      S.emit(isLongType ? ZGPU::LPSEUDO_SUBG_ARITH
             : IsFloat  ? (IsHalf ? ZGPU::HFPSEUDO_SUBG_ARITH : ZGPU::FPSEUDO_SUBG_ARITH)
                        : (IsHalf ? ZGPU::HIPSEUDO_SUBG_ARITH : ZGPU::IPSEUDO_SUBG_ARITH));
  // The order of operands is fixed: results, identity, value, then mode, operation and cluster
  // size. The identity stands before the value although nothing but its position tells the two
  // apart.
  addResults(MIB, Dst, Size, Size);
  addSources(MIB, Unit, Size, Size);
  addSources(MIB, Src, Size, Size);
  MIB.addImm(Mode).addImm(Operation).addImm(ClusterSize).addImm(0);
  return true;
}

//===----------------------------------------------------------------------===//
// The active fibers
//===----------------------------------------------------------------------===//

bool ZGPUHandleSubgroupActiveMask(ZGPUFastISel &S, const CallInst &Call) {
  // The mask is a vector of words with one bit for each fiber, so four words cover 128 fibers. It
  // is read into neighbouring uniform registers first and copied to the result from there.
  auto *Ty = dyn_cast<FixedVectorType>(Call.getType());
  if (!Ty)
    assert(0 && "Unexpected type for mask");
  assert(Ty->getScalarSizeInBits() == 32 && "unexpected vector type for mask. expect i32 * n");
  const unsigned regs = Ty->getNumElements();
  assert(regs > 0 && regs <= 4 && "unexpected #regs for movmsk");
  const Register Mask = S.createResultRegs(&ZGPU::UGPRCRegClass, regs, ZGPURI::RegMustVec);
  InstrBuilder MIB = S.emit(ZGPU::MOVMSK);
  addResults(MIB, Mask, regs);
  MIB.addImm(Mod::ComponentX);
  // Nobody may merge the block with one in which other fibers are active.
  S.FuncInfo.MBB->setHasAddressTaken();
  const Register Dst = S.getRegForValue(&Call);
  for (unsigned I = 0; I != regs; ++I)
    S.emitCopy(Dst + I, Mask + I);
  return true;
}

//===----------------------------------------------------------------------===//
// Shuffles
//===----------------------------------------------------------------------===//

namespace {

/// An operand that can be a register or an immediate.
struct ShuffleOperand {
  // If Reg is valid it counts and Number is ignored; otherwise Number must be set. The two
  // functions that build operands fill in exactly one of them.
  Register Reg;
  const Constant *Number = nullptr;

  // Adds exactly one operand in each case, so those that follow keep their positions even when the
  // constant is undefined.
  void addTo(InstrBuilder &MIB) const {
    if (Reg)
      MIB.addReg(Reg);
    else if (auto *FP = dyn_cast<ConstantFP>(Number))
      MIB.addFPImm(FP);
    else if (auto *Int = dyn_cast<ConstantInt>(Number))
      MIB.addImm(Int->getSExtValue());
    else
      MIB.addImm(0); // undefined
  }
};

} // namespace

/// The distance to the other fiber, or its number. The instruction has 8 bits for it.
static ShuffleOperand getShuffleOffset(ZGPUFastISel &S, const Value *Offset) {
  auto *Number = dyn_cast<ConstantInt>(Offset);
  // Both readings of 8 bits are accepted, which makes -128 to 255 immediates: -5 fits as a signed
  // number and 200 as an unsigned one, while 300 goes through a register.
  if (Number && (isInt<8>(Number->getSExtValue()) || isUInt<8>(Number->getSExtValue())))
    return {Register(), Number};
  // If the offset is itself a read of a register, the operand of that read is used directly.
  const Value *From = getIntrinsicID(Offset) == Intrinsic::zgpu_iread_temp_regs
                          ? cast<CallInst>(Offset)->getArgOperand(0)
                          : Offset;
  Register Src1Reg = S.getRegForValue(From);
  assert(Src1Reg && "Shuffle offset is not present");
  // The two cases want opposite things: normally the offset goes to a general register, but with
  // the workaround it must be in a uniform one. An offset that is already there is used without a
  // copy.
  if (!getTargetFeatures().getWorkarounds().has(Workaround::ShuffleOffsetNeedsUGPR))
    S.moveToGPR(Src1Reg, MVT::i32);
  else if (S.getRegClass(Src1Reg) != &ZGPU::UGPRCRegClass)
    Src1Reg = S.emitInst_r(ZGPU::IMOVrr, &ZGPU::UGPRCRegClass, Src1Reg, 0);
  return {Src1Reg, nullptr};
}

/// What a fiber gets whose partner doesn't exist.
static ShuffleOperand getShuffleDefault(ZGPUFastISel &S, const Value *Default) {
  // ConstantData takes in undefined values as well as numbers, so those become immediates too and
  // need no register.
  if (isa<ConstantData>(Default))
    return {Register(), cast<Constant>(Default)};
  Register Src3Reg = S.getRegForValue(Default);
  assert(Src3Reg && "Shuffle default value is not present");
  return {Src3Reg, nullptr};
}

// Both the mode and the width must be constants. The mode picks a table entry and the width fills
// the two lowest bits, which are clear in each entry: mode 1 with width 2 gives 0x30 | 2 = 0x32.
static unsigned getShuffleControl(const CallInst &Call) {
  static constexpr unsigned Modes[] = {0x20, 0x30, 0x60, 0x70, 0x10, 0x00};
  auto *Mode = dyn_cast<ConstantInt>(Call.getArgOperand(4));
  assert(Mode && "Shuffle mode is not present");
  if (Mode->getValue().uge(array_lengthof(Modes)))
    assert(0 && "Unknown shuffle mode");
  // The last entry of the table; this mode needs an architecture from Oriole on.
  constexpr unsigned ByLaneNumber = 5;
  assert((!Mode->equalsInt(ByLaneNumber) || getArchitecture(getTargetFeatures()) >= Oriole) &&
         "The chip has no shuffle by the number of a lane");
  auto *Width = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  assert(Width && "Shuffle width is not present");
  const uint64_t WidthAttr = Width->getZExtValue();
  assert((WidthAttr < 4) && "Invalid shuffle width");
  return Modes[Mode->getZExtValue()] | WidthAttr;
}

bool ZGPUHandleShuffle(ZGPUFastISel &S, const CallInst &Call) {
  // Indexed by width, then by whether the offset is a register, then by whether the default is. A
  // 32-bit shuffle with a constant offset and a default in a register takes Opcodes[1][0][1],
  // which is USHFL32ir.
  static constexpr unsigned Opcodes[2][2][2] = {
      {{ZGPU::USHFL16ii, ZGPU::USHFL16ir}, {ZGPU::USHFL16ri, ZGPU::USHFL16rr}},
      {{ZGPU::USHFL32ii, ZGPU::USHFL32ir}, {ZGPU::USHFL32ri, ZGPU::USHFL32rr}}};
  const Value *Src0 = Call.getArgOperand(0);
  const Register Dst = S.getRegForValue(&Call);
  if (!Dst)
    return false;
  Register Src = S.getRegForValue(Src0);
  S.moveToGPR(Src, S.getLegalVT(Src0->getType()));
  const ShuffleOperand Offset = getShuffleOffset(S, Call.getArgOperand(1));
  const ShuffleOperand Default = getShuffleDefault(S, Call.getArgOperand(3));
  const unsigned Control = getShuffleControl(Call);

  const bool Is32 = Call.getType()->getScalarSizeInBits() >= 32;
  InstrBuilder MIB =
      S.emit(Opcodes[Is32][Offset.Reg.isValid()][Default.Reg.isValid()], Dst).addReg(Src);
  // The control bits stand between the offset and the default, so the order of these calls has to
  // stay.
  Offset.addTo(MIB);
  MIB.addImm(Control);
  Default.addTo(MIB);
  // For an undefined default, addTo has put in a 0 to fill the place; the flag tells that it isn't
  // a real value.
  MIB.addImm(S.getWriteMaskForVT(S.getLegalVT(Call.getType())) |
             (isa<UndefValue>(Call.getArgOperand(3)) ? Mod::NoDefault : 0));

  // Other fibers read the sources late: the result may not take their place.
  if (Offset.Reg)
    S.emit(ZGPU::EXTENDREGUSE2).addReg(Src).addReg(Offset.Reg).addImm(0);
  else
    S.emit(ZGPU::EXTENDREGUSE).addReg(Src).addImm(0);
  return true;
}

} // namespace zgpu
