//===- Convolutions.cpp - Filters, blends and products of images ----------===//
//
// The instructions take short operands in pairs, two in each full register:
//
//   conv(%image, 7, %at, {ox, oy}, {a, b, c, d}, ...)
//     =>   %p0 = oy << 16 | ox   %p1 = b << 16 | a   %p2 = d << 16 | c
//          CONVr %r, %at, %p0, %p1, %p2, {texture, slot of sampler 7}
//
// A constant sampler gets a slot of the function, the same one for equal samplers.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/ResourceAccess.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;
static const TargetRegisterClass *const Half = &ZGPU::HalfRCRegClass;

static constexpr unsigned NumChannels = 4;

/// High << 16 | Low.
static void pack(ZGPUFastISel &S, Register Dst, Register Low, Register High) {
  // Low is widened with zeros because its upper half is ORed with High: copies of a sign bit there
  // would overwrite High with ones. Low 0x8003 and High 0x0002 give 0x00028003.
  constexpr uint64_t X = Mod::ComponentX;
  const Register Wide = S.emitInst_rr(ZGPU::CVTr, Full, High, Source::imm(ZeroExtendShort), X);
  const Register Shifted = S.emitInst_rr(ZGPU::ISHLri, Full, Wide, Source::imm(16), X);
  const Register Rest = S.emitInst_rr(ZGPU::CVTr, Full, Low, Source::imm(ZeroExtendShort), X);
  S.buildInstr(ZGPU::ORrr, Dst, Rest, Shifted, X);
}

//===----------------------------------------------------------------------===//
// Convolution
//===----------------------------------------------------------------------===//

static uint32_t getSamplerSlot(ZGPUFastISel &S, const ConstantInt &Sampler) {
  // Slots belong to the function, so the table is kept in its machine function info and outlives
  // this call.
  auto &Records = *S.MF->getInfo<ZGPUMachineFunctionInfo>();
  const uint32_t Value = Sampler.getZExtValue();
  uint32_t Slot = Records.getSamplerLiteralSlot(Value);
  if (Slot == Unset) {
    // A new literal goes behind the highest slot: if that is 2, it gets 3. Both notes are needed:
    // the first lets an equal sampler find the slot again, the second keeps the next different one
    // from taking it too.
    Slot = Records.getHighestSamplerSlot() + 1;
    Records.addSamplerLiteral(Slot, Value);
    Records.noteSamplerSlot(Slot);
  }
  return Slot;
}

/// The texture and the sampler, in half registers.
static Register getNumbers(ZGPUFastISel &S, Register TexID, const Value *Sampler) {
  constexpr uint64_t X = Mod::ComponentX;
  // CONVr reads both numbers as one group, so they must be neighbours: the texture first, the
  // sampler behind it.
  const Register Numbers = S.createResultRegs(Half, 2, ZGPURI::RegMustVec);
  if (auto *Constant = dyn_cast<ConstantInt>(Sampler)) {
    S.emit(ZGPU::HIMOVri, Numbers + 1).addImm(getSamplerSlot(S, *Constant)).addImm(X);
  } else {
    // The number of a sampler that isn't constant is in the upper half of its register: 0x00050000
    // stands for 5. It must be shifted down before the narrowing, which would otherwise keep the
    // lower half.
    const Register Number =
        S.emitInst_rr(ZGPU::ISHRri, Full, getValueGroup(S, Sampler), Source::imm(16), X);
    S.buildInstr(ZGPU::CVTr, Numbers + 1, Number, Source::imm(IntToShort), X);
  }
  S.buildInstr(ZGPU::CVTr, Numbers, TexID, Source::imm(IntToShort), X);
  return Numbers;
}

bool ZGPUHandleConv(ZGPUFastISel &S, const CallInst &Call) {
  assert((isa<Instruction>(Call.getArgOperand(0)) || isa<Argument>(Call.getArgOperand(0))) &&
         " Unexpected pattern while lowering image read\n");
  // The texture is identified by an argument of the function, so the image value is traced back to
  // it and the register of that argument is used.
  const Argument *Image = findImageIdArgument(Call.getArgOperand(0));
  assert((S.ShaderKindFlags & ZGPUFastISel::OpenCLModule) && "CONV only supported for CL");
  // Operand 6 says whether the mode in operand 5 counts. If so, its two low bits are used, 6
  // giving 2; if not, UINT32_MAX takes its place, and operand 5 needn't be a constant.
  const bool HasMode = !cast<ConstantInt>(Call.getArgOperand(6))->isZero();
  const int64_t Mode =
      HasMode ? cast<ConstantInt>(Call.getArgOperand(5))->getZExtValue() & 3 : int64_t(UINT32_MAX);

  const Register Dst = S.getRegForValue(&Call), TexID = S.getRegForValue(Image);
  const Register Coord = getValueGroup(S, Call.getArgOperand(2));
  const Register Offset = getValueGroup(S, Call.getArgOperand(3));
  const Register Weight = getValueGroup(S, Call.getArgOperand(4));
  assert(Dst && TexID && Coord && Offset && Weight &&
         "Args to conv except pixelid, mode must be in registers!");
  // Two offsets and four weights are six shorts and fill three full registers. They must be
  // consecutive, because the instruction takes them as one vector.
  const Register Packed = S.createResultRegs(Full, 3, ZGPURI::RegMustVec);
  pack(S, Packed, Offset, Offset + 1);
  pack(S, Packed + 1, Weight, Weight + 1);
  pack(S, Packed + 2, Weight + 2, Weight + 3);
  const Register Numbers = getNumbers(S, TexID, Call.getArgOperand(1));

  // The four results are named by their first register alone, so the hints must tie them together
  // as one vector.
  S.setVectorRegHints(Dst, ZGPURI::RegMustVec, NumChannels, 0);
  InstrBuilder MIB = S.emit(ZGPU::CONVr);
  addResults(MIB, Dst, NumChannels);
  addSources(MIB, Coord, 2, 2);
  addSources(MIB, Packed, 3, 3);
  addSources(MIB, Numbers, 2, 2);
  MIB.addImm(Mode).addImm(0).addImm(Mod::AllComponents);
  return true;
}

//===----------------------------------------------------------------------===//
// Blend of two blocks
//===----------------------------------------------------------------------===//

bool ZGPUHandleRBI(ZGPUFastISel &S, const CallInst &Call) {
  assert(Call.getType()->getScalarType()->isHalfTy() && "RBI only allows half destination");
  // If no channel of the result is read, the call counts as selected without an instruction.
  const unsigned Mask = getUsedComponentMask(&Call);
  if (!Mask)
    return true;
  const unsigned Image = getImageResourceId(S, Call.getArgOperand(0));
  const Register Low = getValueGroup(S, Call.getArgOperand(1));
  const Register High = getValueGroup(S, Call.getArgOperand(2));
  const Register Packed = S.createResultRegs(Full, NumChannels, ZGPURI::RegMustVec);
  // Channel C of both blocks shares a register, Low in the lower half and High in the upper, so
  // eight shorts need four registers.
  for (unsigned C = 0; C != NumChannels; ++C)
    pack(S, Packed + C, Low + C, High + C);

  const Register At = getValueGroup(S, Call.getArgOperand(3)), Dst = S.getRegForValue(&Call);
  // All four results stay in the vector whatever Mask says. ZGPUHandleAcclUtility trims them
  // instead.
  S.setVectorRegHints(Dst, ZGPURI::RegMustVec, NumChannels, 0);
  InstrBuilder MIB = S.emit(ZGPU::RBI);
  addResults(MIB, Dst, NumChannels);
  MIB.addReg(At);
  addSources(MIB, Packed, NumChannels, NumChannels);
  MIB.addImm(Image).addImm(0).addImm(Mask);
  return true;
}

//===----------------------------------------------------------------------===//
// Filters and products of two images
//===----------------------------------------------------------------------===//

bool ZGPUHandleAcclUtility(ZGPUFastISel &S, const CallInst &Call) {
  constexpr int64_t Attributes = 128;
  assert((S.ShaderKindFlags & ZGPUFastISel::OpenCLModule) &&
         "Only CL Module can use the utility routine");
  // Counted before the mask is looked at, so a call whose result nobody reads counts as well.
  ++S.ZTM.Facts.NumIMGInstructions;
  const unsigned Mask = getUsedComponentMask(&Call);
  if (!Mask)
    return true;
  const unsigned ID = getIntrinsicID(&Call);
  // Products and filters share this routine. For a product, operands 1 and 3 are two pairs of
  // numbers; for a filter, operand 1 is the coordinate and operand 3 has four registers.
  const bool IsProduct = ID == Intrinsic::zgpu_accl_mm_f || ID == Intrinsic::zgpu_accl_mm_h;
  const Register First = getValueGroup(S, Call.getArgOperand(1));
  Register Scales = getValueGroup(S, Call.getArgOperand(3));
  if (IsProduct) { // both pairs of numbers; there is no coordinate
    const Register Group = S.createResultRegs(Full, NumChannels, ZGPURI::RegMustVec);
    // Registers 0 and 1 of the group come from First, 2 and 3 from the first two of Scales: C = 3
    // copies Scales + 1. Afterwards both kinds have four numbers in Scales.
    for (unsigned C = 0; C != NumChannels; ++C)
      S.emitCopy(Group + C, C < 2 ? Register(First + C) : Register(Scales + C - 2));
    Scales = Group;
  }

  auto *Sampler = dyn_cast<ConstantInt>(Call.getArgOperand(4));
  assert(Sampler && "Sampler");
  // The order is that of the operands: first image, sampler, second image. The sampler must be a
  // constant and goes in as it is, without a slot as in ZGPUHandleConv.
  const int64_t Known[] = {getImageResourceId(S, Call.getArgOperand(0)), Sampler->getSExtValue(),
                           getImageResourceId(S, Call.getArgOperand(2))};
  const Register Numbers = S.createResultRegs(Half, array_lengthof(Known), ZGPURI::RegMustVec);
  for (unsigned I = 0; I != array_lengthof(Known); ++I)
    S.emit(ZGPU::HIMOVri, Numbers + I).addImm(Known[I]).addImm(0);

  const Register Dst = S.getRegForValue(&Call);
  InstrBuilder MIB = S.emit(IsProduct ? ZGPU::IMGmm : ZGPU::IMGconv);
  // This takes the place of addResults and therefore has to come before the sources: results are
  // the first operands of a machine instruction.
  trimVectorHintsToMask(S, MIB, Dst, NumChannels, Mask, /*KeepLow=*/false);
  // A product passes a count of 0, since its first pair is already in Scales. The instruction
  // keeps its two places for a coordinate either way.
  addSources(MIB, First, IsProduct ? 0 : 2, 2);
  addSources(MIB, Scales, NumChannels, NumChannels);
  addSources(MIB, Numbers, array_lengthof(Known), array_lengthof(Known));
  MIB.addImm(Attributes).addImm(Mask);
  return true;
}

} // namespace zgpu
