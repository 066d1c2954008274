//===- Interpolation.cpp - Varyings between vertices, derivatives ---------===//
//
// A varying has three values, one for each corner of the triangle. The barycentric
// pair (i, j) of a pixel says how they mix; the hardware does it in one instruction.
// A varying that is chosen at run time is read from local memory and mixed here:
//
//   value = v0 + v1 * i + v2 * j
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ValueTypes.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/Recovery.h"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Interpolation
//===----------------------------------------------------------------------===//

/// The mode of both intrinsics: the value of one corner, or a mixture.
static bool isFlat(const CallInst &Call) {
  auto *Mode = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  assert(Mode && "Constant expected as operand 1 for interpolate intrinsic");
  return Mode->isZero();
}

/// A varying has 32 bits, also where the shader reads it at half precision. Small integers come as
/// floats whose users look at their bits.
static bool isShortInteger(const CallInst &Call) {
  if (Call.getType()->isIntegerTy())
    return true;
  bool Used = false;
  for (const User *U : Call.users()) {
    if (isCombineCall(U))
      continue;
    if (!isa<BitCastInst>(U) || !U->getType()->isIntOrIntVectorTy())
      return false;
    Used = true;
  }
  return Used;
}

static bool emitFlat(ZGPUFastISel &S, const CallInst &Call, const Value *Location) {
  auto *Slot = dyn_cast<ConstantInt>(Location);
  assert(Slot && " Constant int expected as operand 1 for interpolate intrinsic");
  Register Dst = S.getRegForValue(&Call);
  if (!Dst)
    return false;
  const bool IsHalf = S.getRegClass(Dst) == &ZGPU::HalfRCRegClass;
  Register Value = IsHalf ? S.MRI.createVirtualRegister(&ZGPU::FullRCRegClass) : Dst;
  S.emit(ZGPU::FLATi, Value).addImm(Slot->getZExtValue()).addImm(Mod::ComponentX);
  if (IsHalf)
    S.buildInstr(ZGPU::CVTr, Dst, Value,
                 Source::imm(isShortInteger(Call) ? IntToShort : FloatToHalf), 0);
  return true;
}

static bool emitBarycentric(ZGPUFastISel &S, const CallInst &Call, uint64_t Slot,
                            const Value *Pair) {
  Register Dst = S.getRegForValue(&Call);
  if (!Dst)
    return false;
  Register IJ = S.getRegForValue(Pair);
  if (!IJ.isVirtual() || Register::virtReg2Index(IJ) + 1 >= S.MRI.getNumVirtRegs())
    jumpToRecoveryPoint(("the shader interpolates at '" + Pair->getName() +
                         "', which is no input of two components")
                            .str()
                            .c_str());
  S.emit(ZGPU::BARYi, Dst)
      .addImm(Slot)
      .addReg(IJ)
      .addReg(IJ + 1)
      .addImm(Mod::ComponentX | Mod::Source1Increments);
  return true;
}

bool ZGPUHandleInterp(ZGPUFastISel &S, const CallInst &Call) {
  const Value *Location = Call.getArgOperand(1);
  if (isFlat(Call))
    return emitFlat(S, Call, Location);
  if (!isa<ConstantInt>(Location) || Call.getMetadata(ModuleName::OriginFromInterpolateAt)) {
    Register IJ = S.getRegForValue(Call.getArgOperand(3));
    emitFromCorners(S, Call, Location, IJ, IJ + 1);
    return true;
  }
  return emitBarycentric(S, Call, cast<ConstantInt>(Location)->getZExtValue(),
                         Call.getArgOperand(3));
}

/// The varying is a symbol, and operand 1 reads one of its registers. The driver must learn where
/// the symbol lies.
static bool recordLocation(ZGPUFastISel &S, const CallInst &Call) {
  auto *Read = cast<Instruction>(Call.getArgOperand(1));
  Register Reg = S.getRegForValue(Read);
  if (!Reg)
    return false;
  auto *Component =
      Read->getNumOperands() > 1 ? dyn_cast<ConstantInt>(Read->getOperand(1)) : nullptr;
  uint64_t Offset = Component ? Component->getZExtValue() : 0;
  uint64_t Slot = cast<ConstantInt>(Call.getArgOperand(2))->getZExtValue();
  S.ZTM.Symbols.setHwReg2ByVReg(Reg - Offset, Slot - Offset);
  return true;
}

bool ZGPUHandleInterpolate(ZGPUFastISel &S, const CallInst &Call) {
  const Value *Location = Call.getArgOperand(2);
  if (isFlat(Call)) {
    assert(isa<ConstantInt>(Location) &&
           " Constant int expected as operand 1 for interpolate intrinsic");
    return recordLocation(S, Call) && emitFlat(S, Call, Location);
  }
  assert(isa<ConstantInt>(Location) && " Constant expected as operand 2 for interpolate intrinsic");
  return recordLocation(S, Call) &&
         emitBarycentric(S, Call, cast<ConstantInt>(Location)->getZExtValue(),
                         Call.getArgOperand(4));
}

//===----------------------------------------------------------------------===//
// Derivatives
//===----------------------------------------------------------------------===//

namespace {

struct DerivativeRow {
  unsigned ID;
  unsigned Full[3], Half[3]; ///< for one, two and three components
  bool IsPerPixel;           ///< of this pixel and its neighbour, not of the whole quad
};

} // namespace

static constexpr DerivativeRow DerivativeRows[] = {
    {Intrinsic::zgpu_dsx,
     {ZGPU::FDSX1D, ZGPU::FDSX2D, ZGPU::FDSX3D},
     {ZGPU::HFDSX1D, ZGPU::HFDSX2D, ZGPU::HFDSX3D},
     false},
    {Intrinsic::zgpu_dsy,
     {ZGPU::FDSY1D, ZGPU::FDSY2D, ZGPU::FDSY3D},
     {ZGPU::HFDSY1D, ZGPU::HFDSY2D, ZGPU::HFDSY3D},
     false},
    {Intrinsic::zgpu_dsxpp,
     {ZGPU::DSXPP1D, ZGPU::DSXPP2D, ZGPU::DSXPP3D},
     {ZGPU::DSXPP1D, ZGPU::DSXPP2D, ZGPU::DSXPP3D},
     true},
    {Intrinsic::zgpu_dsypp,
     {ZGPU::DSYPP1D, ZGPU::DSYPP2D, ZGPU::DSYPP3D},
     {ZGPU::DSYPP1D, ZGPU::DSYPP2D, ZGPU::DSYPP3D},
     true},
};

/// The instruction reads a pair also where there is only one component. Returns its first register;
/// the second one has no value yet.
static Register ZGPUPrepareDerivativeSource(ZGPUFastISel &S, Register Reg) {
  const TargetRegisterClass *RC = S.getRegClass(Reg);
  Register Next = S.MRI.createVirtualRegister(RC);
  if (S.getHintType(Reg) != ZGPURI::RegNone || Next != Reg + 1) {
    S.emitCopy(Next, Reg);
    Reg = Next;
    S.MRI.createVirtualRegister(RC);
  }
  S.setVectorRegHints(Reg, ZGPURI::RegMustVec, 2, 0);
  return Reg;
}

/// fwidth(x) looks both ways, and both read the same pair. Blocks are selected from their end: the
/// constant beside x stands below, and must be there earlier now.
static bool sharesPair(ZGPUFastISel &S, Register Reg) {
  if (!ZGPURI::isMustVecHint(S.getHintType(Reg)) ||
      !ZGPURI::VecRegHint{S.getHintWord(Reg)}.VecTailDistance())
    return false;
  MachineInstr *Constant = S.MRI.getUniqueVRegDef(Reg + 1);
  if (!Constant || Constant->getParent() != S.FuncInfo.MBB ||
      (Constant->getOpcode() != ZGPU::IMOVri && Constant->getOpcode() != ZGPU::HIMOVri))
    return false;
  if (S.FuncInfo.InsertPt == Constant->getIterator())
    ++S.FuncInfo.InsertPt;
  else
    S.FuncInfo.MBB->splice(S.FuncInfo.InsertPt, S.FuncInfo.MBB, Constant->getIterator());
  return true;
}

/// Derivatives of one to three components.
static void emitDerivative(ZGPUFastISel &S, const DerivativeRow &Row, Register Dst, Register Src,
                           unsigned Count, bool IsHalf, uint64_t Mods) {
  constexpr unsigned TwoCoordinates = 128, ThreeCoordinates = 64;
  if (Count == 1 && !sharesPair(S, Src)) {
    Src = ZGPUPrepareDerivativeSource(S, Src);
    S.buildInstr_r(IsHalf ? ZGPU::HIMOVri : ZGPU::IMOVri, Src + 1, Source::imm(0), 0);
  }
  const unsigned Sources = std::max(Count, 2u);
  InstrBuilder MIB = S.emit((IsHalf ? Row.Half : Row.Full)[Count - 1]);
  for (unsigned I = 0; I != Count; ++I)
    MIB.addDef(Dst + I);
  for (unsigned I = 0; I != Sources; ++I)
    MIB.addReg(Src + I);
  if (Row.IsPerPixel)
    MIB.addImm(0);
  MIB.addImm(Count == 3 ? ThreeCoordinates : TwoCoordinates).addImm(Mods);

  // Neighbours read the sources late: no result may take their place.
  for (unsigned I = 0; I != Sources; ++I)
    S.emit(ZGPU::EXTENDREGUSE2).addReg(Dst + std::min(I, Count - 1)).addReg(Src + I).addImm(0);
}

bool ZGPUHandleDerivative(ZGPUFastISel &S, const CallInst &Call, bool Saturate) {
  const DerivativeRow *Row = find_if(
      DerivativeRows, [&](const DerivativeRow &R) { return R.ID == getIntrinsicID(&Call); });
  if (Row == std::end(DerivativeRows))
    return false;
  EVT VT = S.getLegalVT(Call.getType());
  const unsigned Count = getNumRegComponents(VT);
  const bool IsHalf = VT.getScalarType() == MVT::f16;
  Register Dst = S.getRegForValue(&Call), Src = S.getRegForValue(Call.getArgOperand(0));
  if (!Dst)
    return false;
  S.moveToGPR(Src, VT);

  Register Result =
      IsHalf ? S.createResultRegs(&ZGPU::FullRCRegClass, Count, ZGPURI::RegMustVec) : Dst;
  for (unsigned First = 0, Size; First != Count; First += Size) {
    Size = std::min(3u, Count - First);
    uint64_t Mods = ((1u << Size) - 1) | (Saturate ? Mod::Saturate : 0);
    emitDerivative(S, *Row, Result + First, Src + First, Size, IsHalf, Mods);
  }
  if (IsHalf)
    for (unsigned I = 0; I != Count; ++I)
      S.buildInstr(ZGPU::CVTr, Dst + I, Register(Result + I), Source::imm(FloatToHalf), 0);
  return true;
}

} // namespace zgpu
