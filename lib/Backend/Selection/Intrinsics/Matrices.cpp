//===- Matrices.cpp - Products of matrices --------------------------------===//
//
// A wave multiplies a matrix in its own constants by one in registers. wmm.mad adds the
// product to a third one, which the instruction overwrites; OverwrittenValues.cpp makes
// the copy that this takes:
//
//   wmm.mad(%constants, %l, %sum, sizes, kind)
//     =>   IMOVAi a0, rest of the place
//          FWMMaccu %r, pwc, a0, place, %l, sizes, %sum
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

namespace {

/// How large the matrices are: the constant one has M x K elements, the result M x N.
struct MatrixSizes {
  explicit MatrixSizes(uint64_t Src2Imm)
      : MatSizeM(64u << (Src2Imm & 3)), MatSizeK(4u << (Src2Imm >> 2 & 7)),
        MatSizeN(4u << (Src2Imm >> 5 & 7)) {
    assert(MatSizeM >= 64 && MatSizeM <= 128 && MatSizeK >= 4 && MatSizeK <= 32 && MatSizeN >= 4 &&
           MatSizeN <= 64 && (Src2Imm >> 8) == 0);
  }
  unsigned MatSizeM, MatSizeK, MatSizeN;
};

} // namespace

/// The instruction names this many registers of the result and of the matrix.
static constexpr unsigned MaxResults = 64, MaxSources = 32;

static bool isHalfMatrix(const Value *Kind) {
  constexpr unsigned HalfData = 55;
  return cast<ConstantInt>(Kind)->getZExtValue() == HalfData;
}

/// Sets a0 to what the instruction has no room for. Returns the rest of the place in the constants.
static unsigned emitConstantPlace(ZGPUFastISel &S, const Value *Src0, bool IsHalf) {
  const unsigned Start = getSubgroupConstantStart(S, Src0) >> (IsHalf ? 1 : 2);
  const unsigned Near = std::min<unsigned>(Start, getMaxConstOffset());
  const unsigned Src0A0Offset = Start - Near;
  assert(Src0A0Offset < (1U << 13) && "address too large");
  S.emit(ZGPU::IMOVAi, ZGPU::HW_A0).addImm(Src0A0Offset).addImm(Mod::ComponentX);
  return Near;
}

/// Count registers, then null ones.
static void addPadded(InstrBuilder &MIB, Register First, unsigned Count, unsigned Places,
                      unsigned Flags = 0) {
  for (unsigned I = 0; I != Places; ++I)
    if (I < Count)
      MIB.addReg(First + I, Flags);
    else
      MIB.addReg(ZGPU::HW_NULL0, Flags ? Flags | RegState::Dead : 0);
}

bool ZGPUHandleWMM(ZGPUFastISel &S, const CallInst &Call) {
  const TargetRegisterClass *Half = &ZGPU::HalfRCRegClass, *Full = &ZGPU::FullRCRegClass;
  const bool IsAccu = getIntrinsicID(&Call) == Intrinsic::zgpu_wmm_mad;
  const Value *LMatrix = Call.getArgOperand(1), *AccuDst = IsAccu ? Call.getArgOperand(2) : nullptr;
  auto *MatSizes = dyn_cast<ConstantInt>(Call.getArgOperand(2 + IsAccu));
  assert(MatSizes && "Bad matrix size!");
  const MatrixSizes Sizes(MatSizes->getZExtValue());
  const bool IsHalf = isHalfMatrix(Call.getArgOperand(3 + IsAccu));
  assert(Sizes.MatSizeK <= S.getNumRegsForValue(LMatrix) && "Bad matrix size!");
  assert((!IsAccu || Sizes.MatSizeN <= S.getNumRegsForValue(AccuDst)) && "Bad matrix size!");

  const TargetRegisterClass *DstRC = IsHalf ? Half : Full;
  Register Dst = S.getRegForValue(&Call);
  assert(S.getRegClass(Dst) == DstRC && "the result has the precision of the matrices");
  const unsigned NumResults =
      setVectorHintsForValue(S, Dst, Sizes.MatSizeN, DstRC, &Call, ZGPURI::RegMustVec);
  assert(NumResults <= MaxResults && "the result is larger than any product");

  Register Accumulator;
  if (IsAccu) {
    const Register Old = getValueGroup(S, AccuDst);
    assert(ZGPURegisterInfo::isHalfPrecisionRegisterClass(S.getRegClass(Old)) == IsHalf &&
           "the old sum has another precision");
    Accumulator = Old;
  }
  const Register Matrix = getValueGroup(S, LMatrix);
  const TargetRegisterClass *Src1RC = S.getRegClass(Matrix);
  assert((Src1RC == Half || Src1RC == Full) && !(IsHalf && Src1RC == Full) &&
         "the matrix has another precision than its product");

  const bool HasHalfSource = Src1RC == Half;
  const unsigned Place = emitConstantPlace(S, Call.getArgOperand(0), HasHalfSource);
  static constexpr unsigned Opcodes[2][2] = {{ZGPU::FWMM, ZGPU::FWMMaccu},
                                             {ZGPU::HFWMM, ZGPU::HFWMMaccu}};
  InstrBuilder MIB = S.emit(Opcodes[IsHalf][IsAccu]);
  addPadded(MIB, Dst, NumResults, MaxResults, RegState::Define);
  MIB.addReg(HasHalfSource ? ZGPU::HPWC0_a : ZGPU::PWC0_a).addReg(ZGPU::HW_A0).addImm(Place);
  addPadded(MIB, Matrix, Sizes.MatSizeK, MaxSources);
  MIB.addImm(MatSizes->getZExtValue());
  if (IsAccu)
    addPadded(MIB, Accumulator, Sizes.MatSizeN, MaxResults);
  MIB.addImm(Mod::RelativeRange.with(Mod::ComponentX, 1));
  S.ZTM.Functions.setFunctionAttribute(S.FuncInfo.Fn, FuncUsesWaveMatrix, 1);
  return true;
}

} // namespace zgpu
