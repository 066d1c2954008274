//===- PackedSamples.cpp - Two samples in one -----------------------------===//
//
// The coordinates of two samples, four full registers, go into one instruction.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Intrinsics/TextureOperands.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/ValueTypes.h"

using namespace llvm;

namespace zgpu {

// Emits one sample instruction that reads four coordinate registers and a second group of sources.
// The call's arguments choose the opcode: argument 4 decides on derivatives, and the texture
// information tells whether the IDs are in registers. Registers are fetched, moved and hinted
// before the instruction is built, and its operands are then appended in a fixed order: results,
// coordinates, second sources, IDs, attributes, bases with mode, component mask.
bool ZGPUHandlePackedSample(ZGPUFastISel &S, const CallInst &Call) {
  constexpr unsigned NumCoordinates = 4;
  constexpr uint64_t WithDerivatives = 2;
  static constexpr unsigned Opcodes[2][2] = {{ZGPU::FSAMLDP2i, ZGPU::FSAMLDP2r},
                                             {ZGPU::FSAMDP2i, ZGPU::FSAMDP2r}};
  assert(Call.arg_size() > 6 && "Op4 && Op5 && Op6");
  const Value *Coordinate = Call.getArgOperand(5), *Extra = Call.getArgOperand(6);
  // A sample whose components are all unused needs no instruction and is reported as handled.
  const unsigned Mask = getUsedComponentMask(&Call);
  if (!Mask)
    return true;

  const uint32_t Descriptor = getIntrinsicDescriptorWord(Call);
  TexSrc2Info Info = getTexSrc2Info(S, Call, Descriptor & DescriptorBits::Bindless);
  const bool HasDerivatives =
      cast<ConstantInt>(Call.getArgOperand(4))->getZExtValue() == WithDerivatives;
  assert(Coordinate->getType()->getScalarSizeInBits() == 32 &&
         getNumRegComponents(S.getLegalVT(Coordinate->getType())) == NumCoordinates &&
         "Packed Sample must use full register as coordinate.");
  Register First = S.getRegForValue(Coordinate), Source1 = S.getRegForValue(Extra);
  EVT ExtraVT = S.getLegalVT(Extra->getType());
  S.moveToGPR(First, S.getLegalVT(Coordinate->getType()));
  S.moveToGPR(Source1, ExtraVT);
  // The instruction takes each group as a vector, so the hints ask for consecutive registers.
  S.setVectorRegHints(First, ZGPURI::RegMustVec, NumCoordinates, 0);
  S.setVectorRegHints(Source1, ZGPURI::RegMustVec, getNumRegComponents(ExtraVT), 0);

  // The row depends on derivatives, the column on the IDs: with derivatives and IDs in registers,
  // [1][1] gives FSAMDP2r.
  const unsigned Opcode = Opcodes[HasDerivatives][Info.IDsInRegs];
  assert(getNumRegComponents(ExtraVT) == ZGPUInstrInfo::getSrcOprndByOpcode(Opcode, 1).size() &&
         "as many weights as the instruction reads");
  InstrBuilder MIB = S.emit(Opcode);
  addSampleResults(S, MIB, Call, Mask);
  for (unsigned I = 0; I != NumCoordinates; ++I)
    MIB.addReg(First + I);
  for (unsigned I = 0; I != getNumRegComponents(ExtraVT); ++I)
    MIB.addReg(Source1 + I);
  Info.addIDs(MIB);
  MIB.addImm(getSampleAttributes(Descriptor));
  Info.addBasesAndMode(MIB);
  MIB.addImm(Mod::Components.with(S.getUniformityOperandFlags(Call), Mask));
  Info.keepA1Alive(S);
  return true;
}

} // namespace zgpu
